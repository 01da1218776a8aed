// Devices that sleep until they hear their name, and then do what they are told.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/layered_fst_context.h"
#include "tessal/context/layers/wake_up_words.h"
#include "tessal/recognizer/singlethread/single_thread_rec.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/voices.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal {
namespace {

using testing::Voices;

// Drives a recogniser from audio samples to the text of a command, behind a gate that holds the
// phrase. Listen arms the gate and runs ProcessAudio until audio_ is used up: the audio callbacks
// take blocks from audio_, and the event callback appends texts to heard_. Both kinds of callback
// reach the Device through a void pointer to it. Speech puts the samples together from recorded
// words and pauses, and the first test compares the text with the command that was said. The
// second test uses the model alone and looks at the phones of a text with a pause mark.
class Device {
 public:
  Device() : recognizer_(MakeSetup()) {
    const auto phrase = NewRef<LayeredFstContext>(voices_.model, WuwType{WuwType::BeforePause},
                                                  std::nullopt, std::nullopt);
    const std::string_view texts[] = {"sIks_sevun_ziro"};
    const WuwPhrases phrases{texts, {}};
    phrase->QueryInterface<ICtxWuw>()->AddWords(&phrases);
    phrase->Config().SetParam(ZR_CTX_PARAM_MAXDURATION, 400);
    // A model that has learnt so few words is less sure than the 4800 that grammars begin with ask.
    phrase->Config().SetParam(GATE_CTXPARAM_TAGSCORE, 4000);
    recognizer_.gate().SetCtx(phrase);
    recognizer_.AddCtx(authoring::MakeWordList(
        voices_.model, {.words = {{"one", {"wun"}}, {"five", {"fAv"}}, {"eight", {"et"}}},
                        .phrases = {"one", "five", "eight"}}));
    recognizer_.SetParam(kFxEndpointing, 1);
    // The test ends its utterances with 1500 ms of pause, well above this, so that the end of a
    // command can be found while there is still audio to process.
    recognizer_.SetParam(kFxEndSilenceMs, 500);
    AudioType type;
    type.SetPCM16(Voices::kHz, Voices::kFrameMs);
    recognizer_.SetAudioType(type);
  }

  // What it takes for commands, each with a blank behind it.
  std::string Listen(std::span<const std::int16_t> samples) {
    constexpr SingleThreadRecAudioCallbacks kAudio = {
        .pfstart = [](void*) -> std::uint32_t { return 0; },
        .pfstop = [](void*) -> std::uint32_t { return 0; },
        // Microphones leave searches the time for what is there.
        .pfhasdata = [](void* user, std::uint32_t* hasData) -> std::uint32_t {
          *hasData = ++Self(user).nbrAsked_ % 40 == 0 || Self(user).audio_.empty() ? 1 : 0;
          return 0;
        },
        .pffetchdata = [](void* user, const void** block, std::uint64_t* size) -> std::uint32_t {
          std::span<const std::int16_t>& audio = Self(user).audio_;
          // A block has a fiftieth of kHz samples, or what is left if that is less. Its size
          // counts bytes, two for each sample. When nothing is left, the block is null and its
          // size 0.
          const std::size_t count = std::min<std::size_t>(audio.size(), Voices::kHz / 50);
          *block = count != 0 ? audio.data() : nullptr;
          *size = 2 * count;
          // Just the view moves on. Blocks point into the samples of the caller of Listen, so
          // there is nothing to free when they are returned, but the samples have to live until
          // Listen is done.
          audio = audio.subspan(count);
          return 0;
        },
        .pfreturndata = [](void*, const void*) -> std::uint32_t { return 0; },
    };
    heard_.clear();
    // ProcessAudio may come back with audio left. The next turn arms the gate again and goes on
    // from where audio_ stands.
    for (audio_ = samples; !audio_.empty();) {
      recognizer_.gate().Arm();
      recognizer_.ProcessAudio(kAudio, this);
    }
    return heard_;
  }

 private:
  static Device& Self(void* user) { return *static_cast<Device*>(user); }

  SingleThreadRec::Setup MakeSetup() {
    SingleThreadRec::Setup setup{.services = &searches_, .tables = voices_.tables, .user = this};
    setup.events.pfevent = [](void* user, std::uint32_t bits, std::uint32_t) -> std::uint32_t {
      if ((bits & kEventResultReady) == 0) return 0;
      // The result is fetched before its kind is known. One that isn't an NBestResult, or has no
      // hypotheses, adds nothing to heard_.
      const Ref<IResult> result = Self(user).recognizer_.FetchResult();
      const auto* const commands = result->As<NBestResult>();
      if (commands != nullptr && commands->GetNbrHypotheses() != 0) {
        Self(user).heard_ += commands->FetchHypothesisText(0).value_or("?") + " ";
      }
      return 0;
    };
    return setup;
  }

  // The order of these members matters: MakeSetup reads voices_ and takes the address of searches_
  // while recognizer_ is being constructed, so both stand ahead of it. They are also destroyed
  // after it.
  const Voices voices_;
  SearchFactory searches_;
  SingleThreadRec recognizer_;
  std::span<const std::int16_t> audio_;
  // Counts on from one Listen to the next, as heard_ and audio_ are set anew there but this isn't.
  std::uint32_t nbrAsked_ = 0;
  std::string heard_;
};

// Words and pauses; in the recordings each word has a pause behind it, which is left out.
class Speech {
 public:
  explicit Speech(std::size_t voice) : voice_(voice) {}

  void Say(std::string_view word) {
    testing::TestSound sound(Voices::kHz, 1);
    sound.Phrase(Voices::Find(word, voice_));
    const std::span all = sound.samples();
    const auto isLoud = [](std::int16_t sample) { return std::abs(sample) > 500; };
    // Searches from the back for the last loud sample; base() is the place right behind it. Of 0,
    // 900, 20, 0 the first two stay. A sound with nothing loud adds no samples.
    const auto end = std::find_if(all.rbegin(), all.rend(), isLoud).base();
    samples_.insert(samples_.end(), all.begin(), end);
  }
  void Pause(std::uint32_t ms) {
    testing::TestSound sound(Voices::kHz, 1);
    sound.Pause(ms);
    samples_.insert(samples_.end(), sound.samples().begin(), sound.samples().end());
  }
  std::span<const std::int16_t> samples() const { return samples_; }

 private:
  const std::size_t voice_;
  std::vector<std::int16_t> samples_;
};

// Also in one breath, or after so short a pause that it began before the phrase was decided.
TEST(WakeUpTest, HearsTheCommandBehindThePhrase) {
  // One device hears all 16 utterances, so that whatever an earlier one leaves behind would show
  // in a later one.
  Device device;
  for (const std::uint32_t pauseMs : {0u, 200u, 400u, 1000u}) {
    for (std::size_t voice = 0; voice < 4; ++voice) {
      constexpr std::string_view kCommands[] = {"one", "five", "eight"};
      const std::string command(kCommands[voice % 3]);
      SCOPED_TRACE(command + " " + std::to_string(pauseMs) + " " + std::to_string(voice));
      Speech speech(voice);
      speech.Pause(500);
      for (const std::string_view word : {"six", "seven", "zero"}) speech.Say(word);
      speech.Pause(pauseMs);
      speech.Say(command);
      speech.Pause(1500);
      EXPECT_EQ(device.Listen(speech.samples()), command + " ");
    }
  }
}

// Where texts have "#" or "_" there may be a pause between words, and nothing else.
TEST(WakeUpTest, LeavesPausesBetweenWordsAlone) {
  const Voices voices;
  const PhoneId pause = voices.model->BorrowPhoneticTree().pausePhone;
  const TranscriptionUnits alone = voices.model->FetchTranscriptionUnits("tU");
  ASSERT_EQ(alone.size(), 1u);
  const TranscriptionUnits joined = voices.model->FetchTranscriptionUnits("tU#tU");
  ASSERT_EQ(joined.size(), 1u);
  std::vector<PhoneId> expected(alone[0].begin(), alone[0].end());
  expected.push_back(pause);
  expected.insert(expected.end(), alone[0].begin(), alone[0].end());
  EXPECT_TRUE(std::ranges::equal(joined[0], expected));
}

}  // namespace
}  // namespace tessal
