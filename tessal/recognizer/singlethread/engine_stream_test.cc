// Hosts keep an engine for days, and change things between utterances.
#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/platform/block_stream.h"
#include "tessal/recognizer/singlethread/single_thread_rec.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/event_names.h"
#include "tessal/testing/phrase_task.h"
#include "tessal/testing/result_recorder.h"

namespace tessal {
namespace {

// Plays the host of one recogniser: it feeds samples from memory, writes events and results into a
// log, and can stop after a number of steps. Hear runs one utterance and returns that log, so two
// engines can be compared as strings. The callbacks are static and find their engine through the
// user pointer.
class Engine {
 public:
  explicit Engine(const testing::PhraseTask& task)
      : model(task.MakeModel()), grammar(task.MakeGrammar(model, false)) {
    recognizer.emplace(SingleThreadRec::Setup{
        .services = &searches_,
        .tables = task.tables,
        .events = {.pfevent = OnEvent,
                   .pfadvance = [](void* user, std::uint32_t* goesOn) -> std::uint32_t {
                     // With 150 the 150th call ends the run. With 0 the first call makes it -1,
                     // and counting down from there doesn't meet zero, so the run goes on to the
                     // end of the audio.
                     if (--Self(user).nbrStepsLeft == 0) *goesOn = 0;
                     return 0;
                   }},
        .user = this});
    recognizer->AddCtx(grammar);
    recognizer->SetParam(kFxEndpointing, 1);
    recognizer->SetAudioType(task.type);
  }
  // The recogniser keeps the address of this object as its user pointer, which a copy would not
  // change.
  Engine(const Engine&) = delete;

  // What a host would store of the other one, and load into this one.
  void LearnFrom(Engine& other) {
    // Saves to memory and loads from the bytes, so what is learnt passes through its stored form
    // instead of being shared between the engines.
    const auto copy = [](const auto& save, const auto& load) {
      MemoryOutputStream out;
      save(out);
      load(fst::MakeBufferReader({out.bytes().begin(), out.bytes().end()}));
    };
    copy([&](OutputStream& out) { other.recognizer->frontEnd().SaveSession(out); },
         [&](Ref<RandomReader> in) { recognizer->frontEnd().LoadSession(in); });
    copy([&](OutputStream& out) { other.model->ArchiveAdaptation(out); },
         [&](Ref<RandomReader> in) { model->LoadAdaptation(in); });
    copy([&](OutputStream& out) { other.model->ArchiveSpeakerProfile(out); },
         [&](Ref<RandomReader> in) { model->LoadSpeakerProfile(in); });
  }

  // Returns the results and the names of the events.
  std::string Hear(const std::vector<std::int16_t>& samples, int nbrSteps = 0) {
    log_.clear();
    // Only a view: the samples must stay alive until ProcessAudio returns, which the caller's
    // reference ensures.
    left_ = samples;
    nbrStepsLeft = nbrSteps;
    recognizer->ProcessAudio(kAudio, this);
    return log_;
  }

  const Ref<AcMod> model;
  const Ref<SimpleFstContext> grammar;
  std::optional<SingleThreadRec> recognizer;
  int nbrStepsLeft = 0;

 private:
  SearchFactory searches_;
  std::span<const std::int16_t> left_;
  std::string log_;

  static Engine& Self(void* user) { return *static_cast<Engine*>(user); }
  static std::uint32_t OnEvent(void* user, std::uint32_t bits, std::uint32_t timeMs) {
    Engine& engine = Self(user);
    const std::string names = testing::NamesOf(bits);
    // Events without a known name stay out of the log, but their bits are still looked at below
    // for a ready result.
    if (names != "?") engine.log_ += names + "@" + std::to_string(timeMs) + " ";
    if ((bits & kEventResultReady) == 0) return 0;
    testing::ResultRecorder recorder;
    // The result is fetched while its event is being handled, so it stands in the log right after
    // the event's name.
    recorder.PushResult(engine.recognizer->FetchResult());
    engine.log_ += recorder.Take();
    return 0;
  }
  static std::uint32_t FetchData(void* user, const void** block, std::uint64_t* size) {
    std::span<const std::int16_t>& left = Self(user).left_;
    // 1200 samples come as blocks of 500, 500 and 200, and then as a null block of size 0, which
    // ends the audio. Sizes are in bytes, two for each sample.
    const std::size_t count = std::min<std::size_t>(left.size(), 500);
    *block = count != 0 ? left.data() : nullptr;
    *size = 2 * count;
    left = left.subspan(count);
    return 0;
  }
  static constexpr auto kNothing = [](void*) -> std::uint32_t { return 0; };
  static constexpr SingleThreadRecAudioCallbacks kAudio = {
      .pfstart = kNothing,
      .pfstop = kNothing,
      .pfhasdata = [](void*, std::uint32_t* hasData) -> std::uint32_t {
        *hasData = 1;
        // All the audio is in memory already, so a block is always at hand. The blocks point into
        // the samples, and returning one has nothing to free.
        return 0;
      },
      .pffetchdata = FetchData,
      .pfreturndata = [](void*, const void*) -> std::uint32_t { return 0; }};
};

// Each utterance is heard as by a new engine that has got what this one has learnt.
TEST(EngineStreamTest, GoesOnLikeANewEngineThatKnowsTheSpeaker) {
  // Before each row a new engine is brought to the state of the long-lived one: it gets the same
  // settings and what that one has learnt. Then both hear the same samples, and their logs must be
  // equal. A difference means that something else was carried over from earlier utterances.
  const testing::PhraseTask task;
  const auto say = [](std::initializer_list<std::size_t> phrases, std::uint32_t seed) {
    testing::TestSound sound(16000, seed);
    sound.Pause(700);
    for (const std::size_t phrase : phrases) {
      sound.Phrase(phrase);
      sound.Pause(1200);
    }
    return std::vector<std::int16_t>(sound.samples().begin(), sound.samples().end());
  };
  struct Row {
    const char* name;
    std::function<void(Engine&)> change;  // stays for the rows that follow
    int nbrSteps = 0;                     // after which the host stops; 0: never
  };
  const auto nothing = [](Engine&) {};
  const auto set = [](ParamId id, ParamValue value) {
    // Captured by value, because the parameters are gone when the row calls this.
    return [=](Engine& e) { e.recognizer->SetParam(id, value); };
  };
  // Most settings that a row changes are put back by the next, so later rows start from the usual
  // ones. An exception is the end silence of 500, which stays.
  const Row rows[] = {
      {"an unknown voice, heard twice",
       [](Engine& e) { e.grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 0); }},
      {"the same again", nothing},
      {"its end ends the utterance", set(kFxEndSilenceMs, 500)},
      {"another speaker", [](Engine& e) { e.recognizer->frontEnd().RequestReset(); }},
      {"heard once",
       [](Engine& e) { e.grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1); }},
      {"stopped", nothing, 150},
      {"stopped later", nothing, 400},
      {"the chain listens on", set(kFxContinuous, 1)},
      {"and not any more", set(kFxContinuous, 0)},
      {"the voice isn't learnt",
       set(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE)},
      {"and is again", set(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_AUTOMATIC)},
      {"a short memory", set(kFxLongMemory, 0)},
      {"a long one", set(kFxLongMemory, 1)},
      {"noise stays", set(kFxSuppressesNoise, 0)},
      {"noise is taken out", set(kFxSuppressesNoise, 1)},
      {"frame by frame", set(REC_PRIVPARAM_BATCHSIZE_ONE, 1)},
      {"several frames together", set(REC_PRIVPARAM_BATCHSIZE_ONE, 0)},
      {"all is speech", set(kFxEndpointing, 0)},
      {"speech is found", set(kFxEndpointing, 1)},
      {"the grammar goes and comes",
       [](Engine& e) {
         e.recognizer->RemoveCtx(*e.grammar);
         e.recognizer->AddCtx(e.grammar);
       }},
      {"the last one", nothing},
  };
  Engine stream(task);
  for (std::size_t i = 0; i < std::size(rows); ++i) {
    SCOPED_TRACE(rows[i].name);
    Engine fresh(task);
    // The stream got these changes one row at a time; the new engine gets them all at once. For
    // row 3 these are the changes of rows 0, 1 and 2.
    for (std::size_t k = 0; k < i; ++k) rows[k].change(fresh);
    // This must come before the row's own change, or loading would undo a reset asked for by that
    // row. It must also come before the stream hears the new samples, from which it may learn
    // more.
    fresh.LearnFrom(stream);
    rows[i].change(fresh);
    rows[i].change(stream);
    // Row 7 says phrases 17 and 2. The row also seeds the sound, so the samples differ from row to
    // row but can be repeated.
    const std::vector<std::int16_t> samples = say({17, i % 5}, static_cast<std::uint32_t>(i));
    const std::string heard = stream.Hear(samples, rows[i].nbrSteps);
    EXPECT_EQ(heard, fresh.Hear(samples, rows[i].nbrSteps));
    // Two logs without results would be equal too, so a run that isn't stopped early must contain
    // one.
    EXPECT_TRUE(rows[i].nbrSteps != 0 || heard.find("result") != std::string::npos) << heard;
  }
}

}  // namespace
}  // namespace tessal
