// Users teach words by saying them once. All voices are synthetic; the model knows them from
// digits.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/fst_ctx_params.h"
#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"
#include "tessal/recognizer/recognizer.h"
#include "tessal/recognizer/singlethread/single_thread_rec.h"
#include "tessal/recognizer/user_word_confusion.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/matcher_host.h"
#include "tessal/testing/spoken_phones.h"
#include "tessal/testing/test_sound.h"
#include "tessal/testing/voices.h"
#include "tessal/treectx/user_word_context.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal {
namespace {

using testing::kDigits;
using testing::Utterance;
using testing::Voices;
constexpr std::uint32_t kHz = Voices::kHz;

// All tests of this suite share the voices and their one model, made before the first test and
// gone after the last. What a test changes in the model must be put back, or the later ones depend
// on their order.
class UserWordTest : public ::testing::Test {
 protected:
  static void SetUpTestSuite() { voices_ = std::make_unique<Voices>(); }
  static void TearDownTestSuite() { voices_.reset(); }

  // Says `text` in one voice to a recogniser of its own, frame by frame, and gives the last result
  // that was announced, or null without any. The context outlives the recogniser, so a list can be
  // searched again and again.
  static Ref<IResult> Recognise(const Ref<ICtx>& context, std::string_view text,
                                std::size_t voice) {
    const Utterance utterance = voices_->Listen(Voices::Find(text, voice));
    SearchFactory searches;
    Recognizer recognizer(searches);
    // The model outlives this recogniser; learning from one utterance could change what the next
    // ones give.
    recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
    recognizer.AddCtx(context);
    recognizer.Open();
    recognizer.SetAudioType(utterance.type);
    recognizer.Start();
    Ref<IResult> result;
    const auto push = [&](std::span<const std::byte> frame) {
      PushResult answer = recognizer.PushData(frame);
      // One push can lead to several events: as long as the answer says that there is more, empty
      // pushes ask for the next one. An answer that has ended stops the loop before its event is
      // looked at.
      while (!answer.ended) {
        if ((answer.event.bits & kEventResultReady) != 0) result = recognizer.FetchResult();
        if (!answer.more) return;
        answer = recognizer.PushData({});
      }
    };
    for (const std::vector<std::byte>& frame : utterance.frames) push(frame);
    recognizer.Notify(Notice::Ended, 0);
    push({});
    return result;
  }

  static Ref<UserWordResult> Learn(std::string_view text, std::size_t voice) {
    const auto context = NewRef<UserWordContext>(voices_->model);
    const Ref<IResult> result = Recognise(context, text, voice);
    return Ref<UserWordResult>(result->As<UserWordResult>());
  }

  static std::unique_ptr<Voices> voices_;
};
std::unique_ptr<Voices> UserWordTest::voices_;

constexpr std::string_view kNewWords[] = {"yes",
                                          "no",
                                          "call anna",
                                          "call peter at home",
                                          "play the next song",
                                          "turn the lights off",
                                          "what is the weather like tomorrow",
                                          "take me to the nearest station"};

TEST_F(UserWordTest, HearsAgainWhatWasSaidOnce) {
  const auto list = NewRef<TreeContext>(voices_->model, TREECTX_OPT_FLATLIST);
  for (const std::string_view text : kNewWords) {
    const Ref<UserWordResult> word = Learn(text, 0);
    ASSERT_TRUE(word);
    EXPECT_EQ(word->GetStatus(), UserWordResult::Status::Valid) << text;
    ASSERT_TRUE(word->GetTranscription());
    const TranscriptionItem item = *word->GetTranscription();
    const TreeCtxWord entry{.text = text, .items = {&item, 1}};
    ASSERT_TRUE(list->AddStrings({&entry, 1}).complete);
  }
  std::string wrong;
  std::size_t nbrWrong = 0;
  // Voice 0 taught the words, the other three didn't. That makes 8 words times 4 voices, 32
  // utterances, of which two may go wrong.
  for (std::size_t voice = 0; voice < 4; ++voice) {
    for (const std::string_view text : kNewWords) {
      const Ref<IResult> result = Recognise(list, text, voice);
      NBestResult* const nBest = result ? result->As<NBestResult>() : nullptr;
      const std::string heard = nBest != nullptr && nBest->GetNbrHypotheses() != 0
                                    ? nBest->FetchHypothesisText(0).value_or("?")
                                    : "nothing";
      if (heard == text) continue;
      // Only a misheard word gets here, so this fails just for voice 0; the others are counted and
      // judged at the end.
      EXPECT_NE(voice, 0u) << text;  // that taught it
      wrong += std::string(text) + " -> " + heard + "\n";
      ++nbrWrong;
    }
  }
  // A model that knows no more than digits can't always tell what another voice says.
  EXPECT_LE(nbrWrong, 2u) << wrong;
}

// How easily the word is taken for what the context hears in it; 0 when that is nothing.
std::uint32_t GetConfusion(const UserWordResult& word, const Ref<ICtx>& context) {
  const Ref<NBestResult> result = FetchConfusionResult(word, context);
  return result->GetNbrHypotheses() != 0 ? result->BorrowHypothesis(0).score : 0;
}

// The same for a grammar whose matches a host knows.
std::uint32_t GetConfusionWithHost(const UserWordResult& word, const Ref<AcMod>& model,
                                   const authoring::GrammarSpec& spec) {
  testing::MatcherHost host;
  for (const authoring::GrammarWord& match : spec.words) {
    host.matches.push_back({{match.text, match.pronunciations}});
  }
  const auto matcher = testing::MakeMatcher(*authoring::MakeGrammar(model, spec), model);
  host.Serve(*matcher);
  return GetConfusion(word, matcher);
}

// Each digit is taught by voice 1 and compared with two grammars: one that has only this digit,
// and one that has all the others. The first must score clearly higher. A word list must agree
// with the grammar within 5 points, and so must the matcher of the others.
TEST_F(UserWordTest, TellsWhichWordsSoundAlike) {
  for (const auto& [said, phones] : kDigits) {
    const Ref<UserWordResult> word = Learn(said, 1);
    ASSERT_TRUE(word);
    authoring::GrammarSpec same, others;
    for (const auto& [text, way] : kDigits) {
      authoring::GrammarSpec& spec = text == said ? same : others;
      spec.words.push_back({std::string(text), {std::string(way)}});
      spec.phrases.emplace_back(text);
    }
    const std::uint32_t ofSame = GetConfusion(*word, authoring::MakeGrammar(voices_->model, same));
    const std::uint32_t ofOthers =
        GetConfusion(*word, authoring::MakeGrammar(voices_->model, others));
    EXPECT_GT(ofSame, ofOthers + 30) << said;
    // Whatever searches them: the scores of some have another scale.
    EXPECT_NEAR(ofSame, GetConfusion(*word, authoring::MakeWordList(voices_->model, same)), 5);
    EXPECT_NEAR(ofOthers, GetConfusion(*word, authoring::MakeWordList(voices_->model, others)), 5);
    EXPECT_NEAR(ofOthers, GetConfusionWithHost(*word, voices_->model, others), 5);
  }
}

// They leave the grammar as the host has set it, however narrow its search.
TEST_F(UserWordTest, FindsWhatSoundsAlikeWhateverTheGrammarIsSetTo) {
  authoring::GrammarSpec digits;
  for (const auto& [text, way] : kDigits) {
    digits.words.push_back({std::string(text), {std::string(way)}});
    digits.phrases.emplace_back(text);
  }
  const Ref<UserWordResult> word = Learn(kDigits.begin()->first, 1);
  ASSERT_TRUE(word);
  const auto grammar = authoring::MakeGrammar(voices_->model, digits);
  IConfig& config = grammar->Config();
  // Copied into a string in the same statement, as the borrowed text belongs to a result that is
  // gone at its end. It is taken before anything is narrowed.
  const std::string expected = FetchConfusionResult(*word, grammar)->BorrowJSONString();
  const std::pair<ParamId, ParamValue> narrow[] = {
      {ZR_CTX_PARAM_MAXACTIVE, 2000},        {ZR_CTX_PARAM_MAXNBEST, 1},
      {ZR_CTX_PARAM_MAXNBEST_SECONDPASS, 1}, {ZR_CTX_PARAM_BEAM, 200},
      {ZR_CTX_PARAM_MAXDURATION, 200},       {ZR_CTX_PARAM_TSILENCE_FX, 100}};
  const auto settings = [&] {
    std::vector<ParamValue> values;
    for (const auto& [id, value] : narrow) values.push_back(config.GetParam(id));
    return values;
  };
  // Nothing is set back between the turns, so the limits add up: the first turn runs with one of
  // them, the sixth with all six.
  for (const auto& [id, value] : narrow) {
    SCOPED_TRACE(id);
    config.SetParam(id, value);
    const auto before = settings();
    EXPECT_EQ(FetchConfusionResult(*word, grammar)->BorrowJSONString(), expected);
    EXPECT_EQ(settings(), before);
  }
}

// All of the chain, as a host has it.
struct Host {
  std::span<const std::byte> audio;
  SingleThreadRec* recognizer = nullptr;
  Ref<IResult> result;
  ICtx* late = nullptr;  // a grammar that comes after 300 ms or more
  int nbrFetched = 0;

  static Host& Self(void* user) { return *static_cast<Host*>(user); }
  // Gives no grammar until three blocks have been fetched, 4800 bytes or 2400 samples if all were
  // full, and then offers `late` at each poll.
  static std::uint32_t Poll(void* user, std::uint32_t, ICtx* const** contexts,
                            std::uint32_t* count) {
    *contexts = &Self(user).late;
    *count = Self(user).nbrFetched >= 3 ? 1 : 0;
    return 0;
  }
  // Hands out the sound in blocks of at most 1600 bytes, and a null block of size 0 when it is
  // used up: 4000 bytes come as 1600, 1600 and 800. The blocks point into the test's own samples,
  // so there is nothing to free when they are given back.
  static std::uint32_t Fetch(void* user, const void** block, std::uint64_t* size) {
    std::span<const std::byte>& audio = Self(user).audio;
    const std::size_t count = std::min<std::size_t>(audio.size(), 1600);
    *block = count != 0 ? audio.data() : nullptr;
    *size = count;
    audio = audio.subspan(count);
    ++Self(user).nbrFetched;
    return 0;
  }
  static std::uint32_t OnEvent(void* user, std::uint32_t bits, std::uint32_t) {
    if ((bits & kEventResultReady) != 0) {
      // The result is fetched inside the event, so `recognizer` must be set before any audio is
      // processed.
      Self(user).result = Self(user).recognizer->FetchResult();
    }
    return 0;
  }
};

// Also when it was said before they knew that a word was to be learnt.
TEST_F(UserWordTest, HostsGetTheSoundOfEachWord) {
  // One recogniser hears 16 utterances. In even turns the context is there from the start; in odd
  // ones it is taken away and comes back by Poll while the sound is running. Either way the audio
  // of the word must be the exact piece of the sound between its times.
  Host host;
  SearchFactory searches;
  SingleThreadRec::Setup setup;
  setup.services = &searches;
  setup.tables = voices_->tables;
  setup.user = &host;
  setup.events.pfevent = Host::OnEvent;
  setup.events.pfadvance = [](void*, std::uint32_t*) -> std::uint32_t { return 0; };
  SingleThreadRecAudioCallbacks audio{};
  audio.pfstart = audio.pfstop = [](void*) -> std::uint32_t { return 0; };
  audio.pfhasdata = [](void*, std::uint32_t* hasData) -> std::uint32_t {
    *hasData = 1;
    return 0;
  };
  audio.pffetchdata = Host::Fetch;
  audio.pfreturndata = [](void*, const void*) -> std::uint32_t { return 0; };

  SingleThreadRec recognizer(setup);
  host.recognizer = &recognizer;
  const auto grammar = NewRef<UserWordContext>(voices_->model);
  recognizer.AddCtx(grammar);
  recognizer.SetFrontEndSections(voices_->model->CreateFxNNSectionsCopy());
  recognizer.SetParam(kFxEndpointing, 1);
  AudioType type;
  type.SetPCM16(kHz, Voices::kFrameMs);
  recognizer.SetAudioType(type);

  // A word keeps its voice and its way in when it comes again 8 turns later, as 8 is a multiple of
  // both 4 and 2. Silence takes turns 2, 5, 8, 11 and 14, that is words 2, 5, 0, 3 and 6, so each
  // word is said aloud at least once.
  for (std::size_t i = 0; i < 2 * std::size(kNewWords); ++i) {
    const std::string_view text = kNewWords[i % std::size(kNewWords)];
    SCOPED_TRACE(text);
    const bool isSilent = i % 3 == 2;
    const testing::TestSound sound =
        isSilent ? Voices::SayNothing() : Voices::Say(Voices::Find(text, i % 4));
    const std::span samples = std::as_bytes(sound.samples());
    host.audio = samples;
    host.result = nullptr;
    // Poll counts from here; without this, the blocks of earlier turns would count too, and the
    // grammar would no longer be late.
    host.nbrFetched = 0;
    if (i % 2 == 0) {
      recognizer.ProcessAudio(audio, &host);
    } else {
      // Poll brings the context back during the sound, and it then stays for the even turn that
      // follows.
      recognizer.RemoveCtx(*grammar);
      host.late = grammar.get();
      recognizer.ProcessPollCtx(audio, &host, {Host::Poll}, &host);
    }

    ASSERT_TRUE(host.result);
    auto* const word = host.result->As<UserWordResult>();
    ASSERT_NE(word, nullptr);
    ASSERT_EQ(word->HasAudio(), !isSilent);
    if (isSilent) {
      EXPECT_EQ(word->GetStatus(), UserWordResult::Status::NoSpeech);
      continue;
    }
    EXPECT_EQ(word->GetStatus(), UserWordResult::Status::Valid);
    const std::span<const std::byte> part = word->BorrowAudio().samples;
    const auto [beginMs, endMs] = word->GetTimesMs();
    // Speech is louder than the noise under it.
    const auto isLoud = [](std::int16_t sample) { return std::abs(sample) > 500; };
    const std::span all = sound.samples();
    const auto first = std::ranges::find_if(all, isLoud) - all.begin();
    // base() of the reverse iterator lies one behind the last loud sample, so `last` is an
    // exclusive end: 800 when sample 799 is the last loud one.
    const auto last = std::find_if(all.rbegin(), all.rend(), isLoud).base() - all.begin();
    EXPECT_NEAR(beginMs, first * 1000 / kHz, 100);
    EXPECT_LE(endMs, last * 1000 / kHz + 200);
    EXPECT_GE(endMs + 300, last * 1000 / kHz);  // the "m" of "home" may be too soft
    // A sample has two bytes. At 8000 samples per second that would be 16 for a millisecond, and a
    // word from 300 to 900 ms would be 9600 bytes from byte 4800 on.
    constexpr std::size_t kBytesPerMs = 2 * kHz / 1000;
    EXPECT_TRUE(std::ranges::equal(
        part, samples.subspan(beginMs * kBytesPerMs, (endMs - beginMs) * kBytesPerMs)));
  }
}

// Words are heard the same whether they are all that is said, or part of a sentence. Behind them is
// silence, which is no part of them.
TEST_F(UserWordTest, WordsOfASentenceEndBeforeTheSilence) {
  authoring::GrammarSpec digits;
  for (const auto& [text, phones] : kDigits) {
    digits.words.push_back({std::string(text), {std::string(phones)}});
  }
  std::size_t nbrShorter = 0, nbrWrong = 0;
  for (const auto& [text, phones] : kDigits) {
    for (std::size_t voice = 0; voice < 4; ++voice) {
      SCOPED_TRACE(text);
      NBestItem heard[2];
      for (const std::uint32_t option : {0u, TREECTX_OPT_PLACEHOLDER}) {
        const Ref<TreeContext> list = authoring::MakeWordList(voices_->model, digits, option);
        list->Params().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
        const Ref<IResult> result = Recognise(list, text, voice);
        ASSERT_TRUE(result);
        auto* const nBest = result->As<NBestResult>();
        ASSERT_NE(nBest->GetNbrHypotheses(), 0u);
        // Index 0 keeps what the plain list hears, index 1 what is heard when a placeholder lets
        // other speech stand beside the word.
        heard[option != 0] = nBest->BorrowHypothesis(0).items.at(0);
      }
      EXPECT_EQ(heard[0].text, text);
      nbrWrong += heard[1].text == text ? 0 : 1;
      EXPECT_LE(heard[1].endFrame, heard[0].endFrame + 5);
      // More than 5 frames earlier counts as shorter: against an end at 100, an end at 94 counts
      // and one at 95 doesn't.
      nbrShorter += heard[1].endFrame + 5 < heard[0].endFrame ? 1 : 0;
    }
  }
  // Any speech beside a word may take its soft end, such as an "n", or once so much that another
  // word is left.
  EXPECT_LE(nbrShorter, 8u);
  EXPECT_LE(nbrWrong, 1u);
}

TEST_F(UserWordTest, LeavesSettingsAndTheLearntVoiceAsTheyWere) {
  const Ref<UserWordResult> word = Learn("one", 1);
  ASSERT_TRUE(word);
  AcMod& model = *voices_->model;
  const authoring::GrammarSpec digits{.words = {{"one", {"wun"}}, {"nine", {"nAn"}}},
                                      .phrases = {"one", "nine"}};
  // A snapshot to compare before and after: what the model has learnt, the speaker's profile and
  // each parameter that the context supports. The bytes are copied, as the streams end with the
  // call.
  const auto state = [&model](ICtx& context) {
    MemoryOutputStream learnt, profile;
    model.ArchiveAdaptation(learnt);
    model.ArchiveSpeakerProfile(profile);
    std::vector<ParamValue> values;
    for (const ParamId id : context.Config().ListSupportedParams()) {
      values.push_back(context.Config().GetParam(id));
    }
    const auto bytes = [](const MemoryOutputStream& out) {
      return std::vector<std::byte>(out.bytes().begin(), out.bytes().end());
    };
    return std::tuple(bytes(learnt), bytes(profile), values);
  };
  const Ref<ICtx> list = authoring::MakeWordList(voices_->model, digits);
  for (const Ref<ICtx>& context :
       {Ref<ICtx>(authoring::MakeGrammar(voices_->model, digits)), list}) {
    // Values of the test's own, so a comparison that put back defaults rather than the former
    // settings would be noticed.
    context->Config().SetParam(ZR_CTX_PARAM_MAXACTIVE, 1234);
    context->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, 700);
    const auto before = state(*context);
    EXPECT_NE(GetConfusion(*word, context), 0u);
    EXPECT_EQ(state(*context), before);
  }
  // The settings have been made when this is found out.
  const auto before = state(*list);
  // A list that counts as loaded can't be taken by the recogniser of the comparison. It is
  // unloaded before the state is read, and so that the next check fails for its own reason.
  list->LoadOnRecognizer();
  EXPECT_THROW(FetchConfusionResult(*word, list), InconsistentError);
  list->UnloadFromRecognizer();
  EXPECT_EQ(state(*list), before);

  // Somebody searches.
  (void)model.AddUser();
  EXPECT_THROW(FetchConfusionResult(*word, list), StateError);
  // EXPECT_THROW goes on after a failure, so the user is taken off in any case; left there, it
  // would keep the shared model busy for later tests.
  model.RemoveUser();
  EXPECT_EQ(state(*list), before);

  authoring::ModelSpec another;
  another.identity = "another";
  const Ref<ICtx> foreign = NewRef<UserWordContext>(authoring::LoadModel(another));
  EXPECT_THROW(FetchConfusionResult(*word, foreign), ArgError);
}

// Each test gets a model of its own, built from `spec_`, so unlike above it may learn without
// touching the other tests.
class UserWordOfPhonesTest : public testing::SpokenPhones, public ::testing::Test {
 protected:
  // Silence has a score of its own, before those of the phones.
  static constexpr std::uint16_t kSilence = 2, kFirstPhone = 3;

  UserWordOfPhonesTest() {
    AddAnySpeech();
    // The states of the first group move up by one to leave number 2 to silence; the group added
    // next already counts from 3.
    for (std::uint16_t& state : spec_.groups[0]) ++state;
    spec_.groups.push_back({kFirstPhone});
    spec_.groupStates.push_back({{.group = 1}});
    spec_.userWordBoundaryState = spec_.silenceState = kSilence;
    spec_.wordPhones = {1, 2, 3, 4, 5, 6, 7, 8};
    model_ = authoring::LoadModel(spec_);
  }
};

// What the model has learnt can be stored all the same.
TEST_F(UserWordOfPhonesTest, LeavesTheModelFreeWhenMemoryRunsOut) {
  const std::size_t before = testing::GlobalAllocations();
  Recognizer recognizer(searches_);
  // Making the recogniser must have allocated something. If the count stands still, the loop below
  // couldn't make allocations fail and would prove nothing.
  if (testing::GlobalAllocations() == before) GTEST_SKIP() << "Allocations aren't counted here";
  recognizer.AddCtx(NewRef<UserWordContext>(model_));
  recognizer.Open();
  recognizer.SetAudioType(type_);
  const Frames frames = Say("####kala####");
  bool hasFailed = true;
  // Each turn lets one allocation more succeed than the one before, until a turn gets through. So
  // the lack of memory strikes at one allocation after the other: a run that needs 3 fails with 0,
  // 1 and 2 and succeeds with 3. The same recogniser is used all the time, so it must be able to
  // start again after each failure.
  for (std::size_t i = 0; hasFailed; ++i) {
    testing::FailGlobalAfter(i);
    try {
      Recognise(recognizer, frames);
      hasFailed = false;
    } catch (const std::bad_alloc&) {
      // Stop may find no memory either; its failure is caught here, so that the state of the model
      // can still be checked.
      FirstFailure ignored;
      ignored.Try([&] { recognizer.Stop(); });  // before there is memory again
    }
    testing::FailGlobalAfter(SIZE_MAX);
    ASSERT_NE(model_->GetState(), ACMOD_STATE_INUSE) << i;
  }
}

TEST_F(UserWordOfPhonesTest, TeachesTheModelNothingByComparing) {
  Recognizer recognizer(searches_);
  recognizer.AddCtx(NewRef<UserWordContext>(model_));
  recognizer.Open();
  recognizer.SetAudioType(type_);
  Recognise(recognizer, Say("####kala####"));
  const Ref<UserWordResult> word(result_->As<UserWordResult>());
  ASSERT_TRUE(word);
  const auto learnt = [&] {
    // The span views the model's own vector, so it is copied; otherwise both sides of the
    // comparison would show the same bytes.
    const auto mean = model_->BorrowAdaptationVector();
    return std::vector<std::uint8_t>(mean.begin(), mean.end());
  };
  // Taken only now, as adaptation isn't switched off here and the recognition that taught the word
  // may have changed the vector.
  const std::vector<std::uint8_t> before = learnt();
  const authoring::GrammarSpec same{.words = {{"kala", {"k a l a"}}}, .phrases = {"kala"}};
  EXPECT_GT(GetConfusion(*word, authoring::MakeGrammar(model_, same)), 90u);
  EXPECT_EQ(learnt(), before);
}

// Here the grammar is searched two frames at a time, and the word list one by one.
TEST_F(UserWordOfPhonesTest, IsLearntAndComparedByANetwork) {
  BecomeNetwork();
  const authoring::GrammarSpec others{.words = {{"kala", {"k a l a"}}, {"salat", {"s a l a t"}}},
                                      .phrases = {"kala", "salat"}};
  for (const std::string said : {"tost", "oslo", "neta"}) {
    SCOPED_TRACE(said);
    Recognizer recognizer(searches_);
    recognizer.AddCtx(NewRef<UserWordContext>(model_));
    recognizer.Open();
    recognizer.SetAudioType(type_);
    Recognise(recognizer, Say("####" + said + "####"));
    const Ref<UserWordResult> word(result_->As<UserWordResult>());
    ASSERT_TRUE(word);

    // Three frames of a phone are its state twice; the very last one is left out.
    std::vector<std::uint16_t> expected;
    authoring::GrammarSpec same{.words = {{said, {""}}}, .phrases = {said}};
    for (const char letter : said) {
      const std::string phone(1, letter);
      // A phone at index 4 becomes (3 + 4) | 0x8000 = 0x8007, twice. The letter must be among the
      // phones, else the index would be that of the end.
      const auto number = std::ranges::find(spec_.phones, phone) - spec_.phones.begin();
      expected.insert(expected.end(), 2,
                      static_cast<std::uint16_t>((kFirstPhone + number) | 0x8000));
      same.words[0].pronunciations[0] += phone + " ";
    }
    // For "tost" this leaves 4 * 2 - 1 = 7 states.
    expected.pop_back();
    const std::optional<TranscriptionItem> heard = word->GetTranscription();
    ASSERT_TRUE(heard);
    EXPECT_TRUE(std::ranges::equal(heard->phones, expected));

    EXPECT_EQ(GetConfusion(*word, authoring::MakeGrammar(model_, same)), 100u);
    EXPECT_EQ(GetConfusion(*word, authoring::MakeWordList(model_, same)), 100u);
    const std::uint32_t ofOthers = GetConfusion(*word, authoring::MakeGrammar(model_, others));
    EXPECT_LT(ofOthers, 60u);
    EXPECT_NEAR(ofOthers, GetConfusion(*word, authoring::MakeWordList(model_, others)), 2);
  }
}

// A negative difference, when something fits better than the word itself, still gives 100. From
// there on the first ten points cost 334, the next 342 and then 356, so the steps grow slowly; a
// large difference ends at 0.
TEST(ToConfusionTest, FallsWithTheDifference) {
  for (const auto& [difference, confusion] : {std::pair(-100000, 100u),
                                              {0, 100u},
                                              {1, 99u},
                                              {334, 90u},
                                              {676, 80u},
                                              {1032, 70u},
                                              {10000, 0u},
                                              {100000, 0u}}) {
    EXPECT_EQ(ToConfusion(difference), confusion) << difference;
  }
}

}  // namespace
}  // namespace tessal
