// The recogniser with the real searches, against an exact one.
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <functional>
#include <map>

#include "tessal/audio/passed_params.h"
#include "tessal/authoring/chain_recorder.h"
#include "tessal/authoring/fx_config_builder.h"
#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/fst_context.h"
#include "tessal/context/layered_fst_context.h"
#include "tessal/context/layers/wake_up_words.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/error.h"
#include "tessal/recognizer/gate_rec.h"
#include "tessal/recognizer/recognizer.h"
#include "tessal/result/spelled_letters_result.h"
#include "tessal/search/fst/fst_decoder.h"
#include "tessal/search/search_factory.h"
#include "tessal/search/spelling/wrapped_lex_tree_context.h"
#include "tessal/testing/event_names.h"
#include "tessal/testing/plugin_double.h"
#include "tessal/testing/reference_search.h"
#include "tessal/testing/result_recorder.h"
#include "tessal/testing/spoken_phones.h"

namespace tessal {
namespace {

constexpr std::uint32_t kDims = testing::SpokenPhones::kDims;

class RecognizerSearchTest : public ::testing::Test, protected testing::SpokenPhones {
 protected:
  Ref<SimpleFstContext> MakeTwoCatTall(const Ref<AcMod>& model) const {
    return authoring::MakeGrammar(model,
                                  {.words = {{"two", {"to"}}, {"cat", {"kat"}}, {"tall", {"tal"}}},
                                   .phrases = {"two", "cat", "tall"},
                                   .isLoop = true});
  }
  void Open(Recognizer& recognizer, const Ref<ICtx>& grammar) const {
    recognizer.AddCtx(grammar);
    recognizer.Open();
    recognizer.SetAudioType(type_);
  }
};

TEST_F(RecognizerSearchTest, FindsTheBestOfAllWays) {
  const auto grammar =
      authoring::MakeGrammar(model_, {.words = {{"one", {"on"}},
                                                {"two", {"to", "tos"}},
                                                {"as", {"as"}},
                                                {"cat", {"kat"}},
                                                {"tall", {"tal"}}},
                                      .phrases = {"one cat", "two cat", "as tall", "tall"},
                                      .isLoop = true});
  grammar->Config().SetParam(ZR_CTX_PARAM_BEAM, 10000);
  Recognizer recognizer(searches_);
  recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
  recognizer.AddCtx(grammar);
  recognizer.Open();
  recognizer.SetAudioType(type_);
  for (std::uint32_t seed = 0; seed < 20; ++seed) {
    SCOPED_TRACE(seed);
    // Where nothing in the grammar was said, the second search may drop what the first one found.
    const bool isSpoken = seed % 2 != 0;
    const Frames frames =
        MakeFrames(seed, isSpoken ? "#tokat#tal" : "", 12 + static_cast<int>(seed) * 2);
    ICtxFstView& view = *grammar->QueryInterface<ICtxFstView>();
    testing::ReferencePath best;
    {
      const SearchFst network = view.FetchSearchFst();
      best = testing::FindBestPath(*network, *view.BorrowHmmDict(), ScoresOf(frames));
    }
    std::vector<std::string> words;
    for (const testing::ReferenceWord& word : best.words) {
      words.push_back(grammar->FetchString(word.label).value_or("?"));
    }
    for (const ParamValue isSinglePass : {1u, 0u}) {
      if (!isSpoken && isSinglePass == 0) continue;
      grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
      for (const ParamValue batchSize : {1u, 4u, 24u}) {
        SCOPED_TRACE(std::to_string(batchSize) + (isSinglePass ? "" : ", two passes"));
        recognizer.Config().SetParam(DISTCALC_PARAM_BATCHSIZE, batchSize);
        recognizer.Config().SetParam(REC_PRIVPARAM_PREFETCH, batchSize == 4 ? 1 : 0);
        const Ref<NBestResult> result = Recognise(recognizer, frames);
        ASSERT_TRUE(result);
        ASSERT_NE(result->GetNbrHypotheses(), 0u);
        // Where none was said, several sentences may cost the same.
        if (isSpoken) {
          const std::vector<std::string_view> found = result->GetWords(0);
          EXPECT_EQ(std::vector<std::string>(found.begin(), found.end()), words);
        }
        if (isSinglePass != 0) {
          EXPECT_EQ(result->BorrowHypothesis(0).score, best.cost);
        }
      }
    }
  }
}

// Also when the host changes it in an utterance.
TEST_F(RecognizerSearchTest, IsAsSureAsTheHostWants) {
  AddAnySpeech();
  for (std::vector<authoring::GroupStateEntry>& entries : spec_.groupStates) {
    entries[0].addUnitOffsetA = true;
  }
  const auto hear = [&](ParamValue offset, bool isLate) {
    Recognizer recognizer(searches_);
    Open(recognizer, MakeTwoCatTall(authoring::LoadModel(spec_)));
    const auto set = [&] { recognizer.Config().SetParam(REC_PARAM_DISTCALC_UNITOFFSET, offset); };
    if (!isLate) set();
    return Recognise(
               recognizer, Say("##ttookkaatt##ttaall"), isLate ? std::function<void()>(set) : [] {})
        ->BorrowJSONString();
  };
  const std::string usual = hear(50, false);
  EXPECT_NE(hear(0, false), usual);
  EXPECT_EQ(hear(0, true), hear(0, false));
}

// Wherever they lie in a frame, and whatever lies beside them.
TEST_F(RecognizerSearchTest, FindsTheFeaturesInItsFrames) {
  std::string expected;
  for (const std::uint32_t extraOutput : {0u, 1u, 2u}) {
    spec_.frontEnd.extraOutput = extraOutput;
    spec_.frontEnd.featureFrameBytes = kDims + 1;
    model_ = authoring::LoadModel(spec_);
    const std::uint16_t nbrExtra = extraOutput != 0 ? 1 : 0;
    AudioTypeRecord record = authoring::FeatureTypeOf(*model_).record();
    const std::uint16_t kind = record.components[0].kind;
    const auto hear = [&](std::vector<AudioComponent> components) {
      std::size_t at = 0;
      std::ranges::fill(record.components, AudioComponent{});
      for (const AudioComponent& component : components) record.components[at++] = component;
      type_ = AudioType();
      type_.SetRecord(record);
      Frames frames;
      for (const std::vector<std::byte>& plain : Say("##ttoo##kkaatt##")) {
        std::vector<std::byte>& frame = frames.emplace_back();
        for (const AudioComponent& component : components) {
          const bool isPitch = component.kind == kPitch || component.kind == kRelativePitch;
          const bool isWanted = component.kind == kind ||
                                component.kind == (extraOutput == 1 ? kPitch : kRelativePitch);
          const auto first = plain.begin() + (isPitch ? 0 : nbrExtra);
          if (isWanted) {
            frame.insert(frame.end(), first, first + component.count);
          } else {
            const std::byte other{component.kind == kSpeechFlag ? std::uint8_t{0}
                                                                : std::uint8_t{99}};
            frame.resize(frame.size() + component.count * component.elementBytes, other);
          }
        }
      }
      Recognizer recognizer(searches_);
      Open(recognizer, MakeTwoCatTall(model_));
      return Recognise(recognizer, frames)->BorrowJSONString();
    };
    const AudioComponent features{kind, 1, static_cast<std::uint16_t>(kDims - nbrExtra), 0};
    const AudioComponent pitch{kPitch, 1, 1, 0}, relative{kRelativePitch, 1, 1, 0};
    const AudioComponent flag{kSpeechFlag, 1, 1, 0}, samples{kSamples, 2, 3, 0};
    if (expected.empty()) expected = hear({features, flag});
    EXPECT_NE(expected.find("two"), std::string::npos) << expected;
    EXPECT_EQ(hear({pitch, relative, features, flag}), expected);
    EXPECT_EQ(hear({samples, flag, relative, features, {kDetectorState, 1, 1, 0}, pitch}),
              expected);
  }
}

// A search that has its frames scored together is behind the audio: it stops at the end of speech.
// One that takes each at once has heard what comes behind it by the time that the end is told.
TEST_F(RecognizerSearchTest, EndsWhereSpeechDoes) {
  spec_.AddWakeUpSymbols();
  const Frames frames = Say("##ttoo##kkaatt##");
  const auto hear = [&](std::uint32_t nbrFrames, std::uint32_t end, ParamValue isPrompt) {
    Recognizer recognizer(searches_);
    recognizer.Config().SetParam(DISTCALC_PARAM_BATCHSIZE, 24);
    recognizer.Config().SetParam(REC_PRIVPARAM_BATCHSIZE_ONE, isPrompt);
    Open(recognizer, authoring::MakeLexTree(
                         authoring::LoadModel(spec_),
                         {.words = {{"two", {"to"}}, {"cat", {"kat"}}}, .phrases = {"two"}}));
    recognizer.Start();
    recognizer.SetFrameOffset(100);
    for (std::uint32_t i = 0; i < nbrFrames; ++i) recognizer.PushData(frames[i]);
    recognizer.Notify(Notice::EndOfSpeech, 100 + end);
    std::string heard;
    for (PushResult answer; !answer.ended; answer = recognizer.PushData({})) {
      if ((answer.event.bits & kEventResultReady) == 0) continue;
      heard = recognizer.FetchResult()->As<NBestResult>()->BorrowJSONString();
    }
    return heard;
  };
  const std::string shorter = hear(18, 18, 0);
  const std::string longer = hear(22, 22, 0);
  EXPECT_NE(shorter, longer);
  EXPECT_EQ(hear(22, 18, 0), shorter);
  EXPECT_EQ(hear(22, 18, 1), longer);
}

// A word list and the same phrases as a grammar cost the same, when there are pauses round all
// words.
TEST_F(RecognizerSearchTest, HearsPhrasesOfAWordList) {
  spec_.AddWakeUpSymbols();
  model_ = authoring::LoadModel(spec_);
  const authoring::GrammarSpec phrases{
      .words = {{"two", {"to"}, 11}, {"cat", {"kat", "ka"}, 12}, {"tall", {"tal"}, 13}},
      .phrases = {"two cat", "cat two", "tall", "tall cat two"}};
  const auto grammar = authoring::MakeGrammar(model_, phrases);
  const Ref<TreeContext> list = authoring::MakeWordList(model_, phrases);
  list->Config().SetParam(ZR_CTX_PARAM_BEAM, 10000);
  Recognizer recognizer(searches_);
  recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
  recognizer.AddCtx(list);
  recognizer.Open();
  recognizer.SetAudioType(type_);
  struct Case {
    const char* said;
    const char* words;
    std::uint32_t lastId;
  };
  for (const auto& [said, words, lastId] : {Case{"##ttoo##kkaatt##", "two cat", 12},
                                            {"##ttaall##", "tall", 13},
                                            {"##ttaall##kkaa##ttoo##", "tall cat two", 11}}) {
    const Frames frames = MakeFrames(1, said, 3 * static_cast<int>(std::strlen(said)));
    ICtxFstView& view = *grammar->QueryInterface<ICtxFstView>();
    const std::int64_t cost =
        testing::FindBestPath(*view.FetchSearchFst(), *view.BorrowHmmDict(), ScoresOf(frames)).cost;
    for (const ParamValue isSinglePass : {1u, 0u}) {
      list->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
      for (const ParamValue batchSize : {1u, 4u, 24u}) {
        SCOPED_TRACE(said + std::to_string(isSinglePass) + " " + std::to_string(batchSize));
        recognizer.Config().SetParam(DISTCALC_PARAM_BATCHSIZE, batchSize);
        recognizer.Config().SetParam(REC_PRIVPARAM_PREFETCH, batchSize == 4 ? 1 : 0);
        const Ref<NBestResult> result = Recognise(recognizer, frames);
        ASSERT_TRUE(result);
        ASSERT_NE(result->GetNbrHypotheses(), 0u);
        EXPECT_EQ(result->FetchHypothesisText(0), words);
        EXPECT_EQ(result->BorrowHypothesis(0).score, cost);
        EXPECT_EQ(result->GetWordUserIds(0).back(), (CtxUserId{0, lastId}));
      }
    }
  }
}

// The same phrases as a grammar, a word list and a lexical tree. What results say of the words is
// the same, whatever a word costs.
TEST_F(RecognizerSearchTest, ResultsDontDependOnTheKindOfGrammar) {
  spec_.wordPenalty = 200;
  // Silence, and twice any speech.
  spec_.groups = {{3}, {4, 5, 6, 7, 8, 9, 10, 11}};
  spec_.groupStates = {
      {{.group = 0, .offset = 0}}, {{.group = 1, .offset = 80}}, {{.group = 1, .offset = 80}}};
  spec_.referenceState = spec_.garbageState = 1;
  spec_.anySpeechState = 2;
  spec_.AddWakeUpSymbols();
  model_ = authoring::LoadModel(spec_);
  const authoring::GrammarSpec phrases{
      .words = {{"two", {"to"}, 11}, {"cat", {"kat", "ka"}, 12}, {"tall", {"tal"}, 13}},
      .phrases = {"two cat", "cat two", "tall", "tall cat two", "two tall", "tall two"}};
  const Ref<ICtx> grammars[] = {authoring::MakeGrammar(model_, phrases),
                                authoring::MakeWordList(model_, phrases),
                                authoring::MakeLexTree(model_, phrases)};
  using Words = std::vector<std::array<std::uint32_t, 5>>;
  std::size_t nbrCompared = 0;
  std::size_t nbrElsewhere = 0;
  for (const char* const said :
       {"##ttoo##kkaatt##", "##ttaall##", "##ttoottaall##", "##ttaall##kkaa##ttoo##"}) {
    const Frames frames = MakeFrames(1, said, 3 * static_cast<int>(std::strlen(said)));
    std::map<std::string, Words> expected;  // what the grammar says of each phrase
    for (const Ref<ICtx>& grammar : grammars) {
      grammar->Config().SetParam(ZR_CTX_PARAM_BEAM, 10000);
      grammar->Config().SetParam(ZR_CTX_PARAM_MAXNBEST, 5);
      Recognizer recognizer(searches_);
      recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
      recognizer.AddCtx(grammar);
      recognizer.Open();
      recognizer.SetAudioType(type_);
      const Ref<NBestResult> result = Recognise(recognizer, frames);
      ASSERT_TRUE(result);
      ASSERT_NE(result->GetNbrHypotheses(), 0u);
      std::uint32_t lastConf = 10000;
      for (std::size_t i = 0; i != result->GetNbrHypotheses(); ++i) {
        const NBestHypothesis& hypothesis = result->BorrowHypothesis(i);
        const std::string text = result->FetchHypothesisText(i).value_or("?");
        SCOPED_TRACE(std::string(said) + " " + text);
        EXPECT_LE(hypothesis.conf, lastConf);
        lastConf = hypothesis.conf;
        Words words;
        std::uint32_t score = 0;
        std::uint32_t end = 0;
        for (const NBestItem& item : hypothesis.items) {
          EXPECT_GE(item.beginFrame, end);
          EXPECT_GT(end = item.endFrame, item.beginFrame);
          score += item.score;
          words.push_back({item.beginFrame, item.endFrame, item.score, item.lmScore, item.conf});
        }
        EXPECT_EQ(hypothesis.beginFrame, hypothesis.items.front().beginFrame);
        EXPECT_LE(end, hypothesis.endFrame);
        EXPECT_LE(score, hypothesis.score);
        const auto [known, isNew] = expected.try_emplace(text, words);
        nbrCompared += isNew ? 0 : 1;
        const auto isSamePlace = [](const auto& a, const auto& b) {
          return a[0] == b[0] && a[1] == b[1];
        };
        if (std::ranges::equal(words, known->second, isSamePlace)) {
          EXPECT_EQ(words, known->second);
          continue;
        }
        ++nbrElsewhere;
        std::uint32_t knownScore = 0;
        for (const auto& word : known->second) knownScore += word[2];
        EXPECT_EQ(score, knownScore);
      }
    }
  }
  EXPECT_GE(nbrCompared, 8u);
  // A word may end in two places that cost the same. Then the grammar takes one, and both others the
  // other: once in thirty runs.
  EXPECT_LE(nbrElsewhere, 2u);
}

TEST_F(RecognizerSearchTest, HearsSpelledLetters) {
  spec_.AddWakeUpSymbols();
  model_ = authoring::LoadModel(spec_);
  const Ref<LexTreeContext> tree =
      authoring::MakeLexTree(model_, {.words = {{"O", {"o"}}, {"K", {"ka"}}, {"L", {"el"}}},
                                      .phrases = {"O", "K", "L"},
                                      .isLoop = true});
  const auto letters = NewRef<WrappedLexTreeContext>(tree);
  Recognizer recognizer(searches_);
  recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
  recognizer.AddCtx(letters);
  recognizer.Open();
  recognizer.SetAudioType(type_);
  for (const auto& [said, spelled] :
       {std::pair{"###ooooooo##kkkkaaaaa##eeeelll", "OKL"}, std::pair{"###############", ""},
        std::pair{"##eeeellllooooookkkkaaaa####", "LOK"}}) {
    const Frames frames = MakeFrames(1, said, 3 * static_cast<int>(std::strlen(said)));
    for (const ParamValue batchSize : {1u, 4u, 24u}) {
      SCOPED_TRACE(said + std::to_string(batchSize));
      recognizer.Config().SetParam(DISTCALC_PARAM_BATCHSIZE, batchSize);
      Recognise(recognizer, frames);
      // Now the letters can be changed.
      letters->GetEmbeddedCtx().ActivateAllRules();
      const auto* const result = result_->As<SpelledLettersResult>();
      ASSERT_NE(result, nullptr);
      std::string heard;
      std::uint32_t lastMs = 0;
      for (const LetterSegment& segment : result->BorrowSegments()) {
        heard += segment.letters.front().text;
        EXPECT_GE(segment.beginTimeMs, lastMs);
        EXPECT_GT(lastMs = segment.endTimeMs, segment.beginTimeMs);
      }
      EXPECT_EQ(heard, spelled);
    }
  }
}

TEST_F(RecognizerSearchTest, GivesTheResultsThatItHasWhateverTypeIsWanted) {
  spec_.AddWakeUpSymbols();
  model_ = authoring::LoadModel(spec_);
  const authoring::GrammarSpec names{.words = {{"K", {"ka"}}, {"L", {"el"}}},
                                     .phrases = {"K", "L"}};
  const Ref<ICtx> words = authoring::MakeWordList(model_, names);
  words->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
  const Ref<ICtx> letters = NewRef<WrappedLexTreeContext>(authoring::MakeLexTree(model_, names));
  for (const Ref<ICtx>& grammar : {words, letters}) {
    Recognizer recognizer(searches_);
    recognizer.AddCtx(grammar);
    recognizer.Open();
    recognizer.SetAudioType(type_);
    for (const ResultType wanted :
         {ResultType::NBest, ResultType::SpelledLetters, ResultType::Lattice}) {
      grammar->Config().SetParam(ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(wanted));
      result_ = nullptr;
      Recognise(recognizer, Say("##eell##"));
      ASSERT_TRUE(result_) << (grammar == words) << static_cast<ParamValue>(wanted);
      if (grammar == words) {
        ASSERT_NE(result_->As<NBestResult>(), nullptr);
        EXPECT_EQ(result_->As<NBestResult>()->FetchHypothesisText(0), "L");
      } else {
        ASSERT_NE(result_->As<SpelledLettersResult>(), nullptr);
        EXPECT_EQ(result_->As<SpelledLettersResult>()->BorrowSegments().size(), 1u);
      }
    }
  }
}

// Somebody keeps talking. The only moment to change the grammar is when a result has come.
TEST_F(RecognizerSearchTest, HearsPhrasesThatCameBetweenTwoUtterances) {
  spec_.AddWakeUpSymbols();
  model_ = authoring::LoadModel(spec_);
  const Ref<LexTreeContext> grammar = authoring::MakeLexTree(
      model_, {.words = {{"two", {"to"}, 11}, {"cat", {"kat"}, 12}}, .phrases = {"two cat"}});
  grammar->Config().SetParam(ZR_CTX_PARAM_MAXDURATION, 100);
  const TranscriptionItem item{TranscriptionType::Text, "tal", {}};
  const LexTreeWord tall{"tall", 13, {&item, 1}};
  bool isThere = false;
  const auto change = [&] {
    if (isThere) {
      EXPECT_EQ(grammar->RemoveWords({"grammar", "phrases"}, {&tall, 1}, false), 1u);
    } else {
      EXPECT_TRUE(grammar->AddWords({"grammar", "phrases"}, {&tall, 1}).complete);
    }
    isThere = !isThere;
  };
  Recognizer recognizer(searches_);
  recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
  recognizer.Config().SetParam(REC_PARAM_AUTORESTART, 1);
  recognizer.AddCtx(grammar);
  recognizer.Open();
  recognizer.SetAudioType(type_);
  const std::string said = "##ttoo##kkaatt########ttaall########ttoo##kkaatt##";
  std::string heard;
  bool isSearching = false;
  Recognise(
      recognizer, MakeFrames(1, said, 3 * static_cast<int>(said.size())),
      [&] {
        if (isSearching) {
          EXPECT_THROW(grammar->ClearRule({"grammar", "phrases"}), StateError);
        }
        isSearching = true;
      },
      [&](NBestResult& result) {
        isSearching = false;
        if (result.GetNbrHypotheses() == 0) return;
        heard += result.FetchHypothesisText(0).value_or("?") + " " +
                 std::to_string(result.GetWordUserIds(0).back().low) + ", ";
        change();
      });
  EXPECT_EQ(heard, "two cat 12, tall 13, two cat 12, ");

  // Nor does an utterance that is given up keep the grammar.
  recognizer.Start();
  for (const std::vector<std::byte>& frame : MakeFrames(1, said, 20)) recognizer.PushData(frame);
  EXPECT_THROW(change(), StateError);
  recognizer.Stop();
  change();
}

// A grammar that is searched from its end takes turns with one that is searched from its beginning,
// and both use the same calculator.
TEST_F(RecognizerSearchTest, SearchesInBothDirectionsAtOnce) {
  const auto make = [this](bool isBackward) {
    const auto grammar = authoring::MakeGrammar(
        model_, {.words = {{"two", {"to"}}, {"cat", {"kat"}}, {"tall", {"tal"}}},
                 .phrases = {"two", "cat", "tall"},
                 .isLoop = true});
    if (isBackward) authoring::TurnRound(*grammar);
    EXPECT_EQ(grammar->GetDecodingStrategy(), isBackward ? 1u : 0u);
    return grammar;
  };
  for (const ParamValue isSinglePass : {1u, 0u}) {
    for (const ParamValue batchSize : {1u, 4u}) {
      SCOPED_TRACE(std::to_string(isSinglePass) + " " + std::to_string(batchSize));
      Recognizer recognizer(searches_);
      recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
      recognizer.Config().SetParam(DISTCALC_PARAM_BATCHSIZE, batchSize);
      for (const bool isBackward : {true, false, true}) {
        const auto grammar = make(isBackward);
        grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
        recognizer.AddCtx(grammar);
      }
      recognizer.Open();
      recognizer.SetAudioType(type_);
      testing::ResultRecorder results;
      recognizer.SetResultConsumer(results);
      for (int utterance = 0; utterance < 2; ++utterance) {
        Recognise(recognizer, MakeFrames(1, "#tokat#tal", 30));
        const std::string log = results.Take();
        std::size_t nbrHeard = 0;
        for (std::size_t at = 0; (at = log.find("two cat tall", at)) != std::string::npos; ++at) {
          ++nbrHeard;
        }
        EXPECT_EQ(nbrHeard, 3u) << log;
      }
      recognizer.ReleaseResultConsumer();
    }
  }
}

// Whatever the others are: searched backward or twice, or ended by a shorter silence.
TEST_F(RecognizerSearchTest, GivesEachGrammarTheAnswerThatItGetsAlone) {
  AddAnySpeech();
  struct Kind {
    bool isBackward;
    ParamValue isSinglePass, silenceMs;
  };
  std::vector<Kind> kinds;
  for (const bool isBackward : {false, true}) {
    for (const ParamValue isSinglePass : {1u, 0u}) {
      for (const ParamValue silenceMs : {100u, 150u, 1000u}) {
        kinds.push_back({isBackward, isSinglePass, silenceMs});
      }
    }
  }
  const Frames frames = Say("##ttoo########kkaatt######");
  const auto hear = [&](const std::vector<Kind>& wanted, ParamValue batchSize, bool learns) {
    const Ref<AcMod> model = authoring::LoadModel(spec_);
    Recognizer recognizer(searches_);
    recognizer.Config().SetParam(DISTCALC_PARAM_BATCHSIZE, batchSize);
    recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
    if (!learns) recognizer.Config().SetParam(REC_PRIVPARAM_DISTCALC_MEANADAPTATION, 0);
    for (const Kind& kind : wanted) {
      const auto grammar = MakeTwoCatTall(model);
      if (kind.isBackward) authoring::TurnRound(*grammar);
      grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, kind.isSinglePass);
      grammar->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, kind.silenceMs);
      recognizer.AddCtx(grammar);
    }
    recognizer.Open();
    recognizer.SetAudioType(type_);
    std::vector<std::string> heard;
    // Who listens longer learns more for the next one.
    for (int utterance = 0; utterance < (learns ? 1 : 2); ++utterance) {
      recognizer.Start();
      PushResult answer;
      for (std::uint32_t frame = 0; !answer.ended; ++frame) {
        if (frame > 20 && frame < 42) {
          const std::uint32_t length = frame - 18;
          recognizer.ReportEvent(Observation::TrailingSilence, 18, length << 16 | length);
        }
        if (frame == frames.size()) recognizer.Notify(Notice::Ended, 0);
        answer =
            recognizer.PushData(frame < frames.size() ? std::span<const std::byte>(frames[frame])
                                                      : std::span<const std::byte>());
        for (; !answer.ended; answer = recognizer.PushData({})) {
          if ((answer.event.bits & kEventResultReady) != 0) {
            heard.push_back(std::to_string(utterance) +
                            recognizer.FetchResult()->As<NBestResult>()->BorrowJSONString());
          }
          if (!answer.more) break;
        }
      }
    }
    std::ranges::sort(heard);
    return heard;
  };
  std::mt19937 random(testing::Seed(1));
  for (int i = 0; i < 60; ++i) {
    const ParamValue batchSize = random() % 2 == 0 ? 1 : 4;
    const bool learns = random() % 2 == 0;  // then none is searched backward
    std::vector<Kind> together;
    std::vector<std::string> expected;
    std::string trace;
    for (int k = 0; k < 3; ++k) {
      together.push_back(kinds[random() % (learns ? kinds.size() / 2 : kinds.size())]);
      const Kind& kind = together.back();
      trace += std::to_string(kind.isBackward) + std::to_string(kind.isSinglePass) + " " +
               std::to_string(kind.silenceMs) + ", ";
      for (std::string& result : hear({kind}, batchSize, learns))
        expected.push_back(std::move(result));
    }
    std::ranges::sort(expected);
    ASSERT_EQ(hear(together, batchSize, learns), expected) << trace << batchSize << learns;
  }
}

// It may begin in any silence, in the hope that speech is over. When it isn't, that was in vain.
TEST_F(RecognizerSearchTest, HearsTheSameWhenItSearchesBackwardEarly) {
  const Frames frames = Say("##ttoo########kkaattttaall##############");
  const auto hear = [&](ParamValue earlyMs, ParamValue silenceMs) {
    const auto grammar = MakeTwoCatTall(model_);
    authoring::TurnRound(*grammar);
    grammar->Config().SetParam(kBackwardStartMs, earlyMs);
    grammar->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, silenceMs);
    Recognizer recognizer(searches_);
    recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
    recognizer.Config().SetParam(REC_PARAM_AUTORESTART, 1);
    Open(recognizer, grammar);
    testing::ResultRecorder heard;
    for (int utterance = 0; utterance < 2; ++utterance) {
      std::uint32_t frame = 0;
      const auto onFrame = [&] {
        // Speech lasts from frame 6 to 18, and from 42 to 78.
        ++frame;
        const std::uint32_t silence = frame < 42 ? 18 : 78;
        if (frame >= silence + 4 && frame < silence + 30 && frame != 42) {
          const std::uint32_t length = frame - silence;
          recognizer.ReportEvent(Observation::TrailingSilence, silence, length << 16 | length);
        }
        if (frame == 42) recognizer.ReportEvent(Observation::SpeechResumed, 42, 0);
      };
      Recognise(recognizer, frames, onFrame, [&](NBestResult& result) {
        heard.log += "at " + std::to_string(frame) + ": ";
        heard.PushResult(Ref<IResult>(&result));
      });
    }
    return heard.log;
  };
  for (const ParamValue silenceMs : {200u, 260u, 1000u}) {
    const std::string expected = hear(0, silenceMs);
    EXPECT_NE(expected.find("two"), std::string::npos);
    EXPECT_EQ(hear(50, silenceMs), expected) << silenceMs;
    EXPECT_EQ(hear(150, silenceMs), expected) << silenceMs;
  }
}

// Searches that take two frames at a time have them scored for as many frames ahead as there is
// room for. An odd frame at the end doesn't matter.
TEST_F(RecognizerSearchTest, ScoresFramesAhead) {
  const auto grammar = authoring::MakeGrammar(
      model_, {.words = {{"two", {"to"}}, {"cat", {"kat"}}, {"tall", {"tal"}}},
               .phrases = {"two", "cat", "tall"},
               .isLoop = true});
  for (const ParamId id : {ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, ZR_FSTCTX_PRIVPARAM_GUESTSEARCHSPACE}) {
    grammar->Config().SetParam(id, FSTSEARCH_TWOFRAME);
  }
  Recognizer recognizer(searches_);
  recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
  recognizer.AddCtx(grammar);
  recognizer.Open();
  recognizer.SetAudioType(type_);
  for (const int nbrFrames : {60, 61}) {
    for (const ParamValue isSinglePass : {1u, 0u}) {
      grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
      std::string expected;
      for (const ParamValue batchSize : {0u, 1u, 2u, 3u, 4u, 24u}) {
        SCOPED_TRACE(std::to_string(nbrFrames) + " " + std::to_string(isSinglePass) + " " +
                     std::to_string(batchSize));
        recognizer.Config().SetParam(DISTCALC_PARAM_BATCHSIZE, batchSize);
        testing::ResultRecorder results;
        results.PushResult(Recognise(recognizer, MakeFrames(1, "##ttookkaatt##ttaall", nbrFrames)));
        if (expected.empty()) expected = results.log;
        EXPECT_EQ(results.log, expected);
        EXPECT_EQ(results.log.substr(0, 12), "two cat tall");
      }
      // The host may change its mind at any time.
      ParamValue batchSize = 0;
      testing::ResultRecorder results;
      results.PushResult(
          Recognise(recognizer, MakeFrames(1, "##ttookkaatt##ttaall", nbrFrames), [&] {
            batchSize = (batchSize + 5) % 24;
            recognizer.Config().SetParam(DISTCALC_PARAM_BATCHSIZE, batchSize);
          }));
      EXPECT_EQ(results.log, expected);
    }
  }
}

// A recogniser of the host beside a grammar gets each frame at once, however many the grammar has
// scored ahead. When the grammar's result ends its work, the next utterance knows nothing of it.
TEST_F(RecognizerSearchTest, ServesPluginsBesideGrammars) {
  const auto grammar =
      authoring::MakeGrammar(model_, {.words = {{"two", {"to"}}}, .phrases = {"two"}});
  for (const ParamId id : {ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, ZR_FSTCTX_PRIVPARAM_GUESTSEARCHSPACE}) {
    grammar->Config().SetParam(id, FSTSEARCH_TWOFRAME);
  }
  grammar->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, 100);
  testing::PluginDouble plugin{.nbrPollsNeeded = 1 << 30};
  Recognizer recognizer(searches_);
  recognizer.Config().SetParam(REC_PARAM_AUTORESTART, 1);
  recognizer.Config().SetParam(REC_PARAM_FIRSTRESULT_ACTION, kOthersAreDropped);
  recognizer.Config().SetParam(DISTCALC_PARAM_BATCHSIZE, 8);
  recognizer.AddCtx(grammar);
  recognizer.AddCtx(plugin.MakeContext());
  recognizer.Open();
  AudioTypeRecord record = type_.record();
  record.components[2] = {kSamples, 2, 1, 0};
  AudioType type;
  type.SetRecord(record);
  recognizer.SetAudioType(type);
  testing::ResultRecorder results;
  recognizer.SetResultConsumer(results);
  recognizer.Start();
  std::uint32_t nbrFrames = 0;
  for (int utterance = 0; utterance < 3; ++utterance) {
    for (std::vector<std::byte>& frame : MakeFrames(1, "#to#", 24)) {
      frame.resize(type.GetFrameSizeBytes());
      PushResult answer = recognizer.PushData(frame);
      EXPECT_EQ(plugin.nbrBytes, 2 * ++nbrFrames);
      while (answer.more) answer = recognizer.PushData({});
    }
    // The next frames end the utterance.
    recognizer.ReportEvent(Observation::TrailingSilence, nbrFrames - 3, 100 | 100 << 16);
  }
  const std::string log = results.Take();
  EXPECT_NE(log.find("two"), std::string::npos) << log;
  EXPECT_EQ(log.find("other"), std::string::npos) << log;
  recognizer.Stop();
  recognizer.ReleaseResultConsumer();
}

// Silence ends the search of the grammar. Whoever still waits for frames then, such as the search
// that tells speech from other sounds, must not hold up the end.
TEST_F(RecognizerSearchTest, EndsWhenAPluginAnsweredEarly) {
  spec_.phoneLoop = {.boundaryState = 1, .entryPenalty = 80, .groups = {{{1}, {2}, {3}, {4}}}};
  const Ref<AcMod> model = authoring::LoadModel(spec_);
  const auto grammar =
      authoring::MakeGrammar(model, {.words = {{"two", {"to"}}}, .phrases = {"two"}});
  grammar->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, 100);
  AudioTypeRecord record = type_.record();
  record.components[2] = {kSamples, 2, 1, 0};
  AudioType type;
  type.SetRecord(record);
  for (const auto adaptation : {ZR_REC_SPEAKER_PROFILE_AUTOMATIC, ZR_REC_SPEAKER_PROFILE_DISABLE}) {
    testing::PluginDouble plugin{.nbrBlocksNeeded = 5};
    Recognizer recognizer(searches_);
    recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, adaptation);
    recognizer.AddCtx(grammar);
    recognizer.AddCtx(plugin.MakeContext());
    recognizer.Open();
    recognizer.SetAudioType(type);
    recognizer.Start();
    recognizer.ReportEvent(Observation::TrailingSilence, 9, 20 | 20 << 16);
    PushResult answer;
    for (std::vector<std::byte>& frame : Say("#to####")) {
      frame.resize(type.GetFrameSizeBytes());
      answer = recognizer.PushData(frame);
      for (int i = 0; i < 1000 && answer.more; ++i) answer = recognizer.PushData({});
      if (answer.ended || answer.more) break;
    }
    EXPECT_TRUE(answer.ended) << adaptation;
  }
}

// To the chain, or to the splitter that asks on behalf of others.
TEST_F(RecognizerSearchTest, TellsWhenOnlyPluginsAreLeft) {
  AudioTypeRecord record = type_.record();
  record.components[2] = {kSamples, 2, 1, 0};
  type_ = AudioType();
  type_.SetRecord(record);
  Frames frames = Say("#to#");
  for (std::vector<std::byte>& frame : frames) frame.resize(type_.GetFrameSizeBytes());
  const auto listen = [&](bool isBehindSplitter) {
    testing::PluginDouble plugin{.nbrPollsNeeded = 40};
    Recognizer recognizer(searches_);
    recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
    recognizer.AddCtx(plugin.MakeContext());
    Open(recognizer, MakeTwoCatTall(model_));
    recognizer.Start();
    if (isBehindSplitter) recognizer.PassParam(kBehindSplitter, 0);
    for (const std::vector<std::byte>& frame : frames) recognizer.PushData(frame);
    recognizer.Notify(Notice::Ended, 0);
    std::string events;
    for (PushResult answer; !answer.ended;) {
      answer = recognizer.PushData({});
      if (answer.event) {
        events +=
            testing::NamesOf(answer.event.bits) + "@" + std::to_string(answer.event.timeMs) + " ";
      }
    }
    return events;
  };
  EXPECT_EQ(listen(false),
            "searched@120 searched@120 result@120 plugins@120 searched@120 result@120 ");
  EXPECT_EQ(listen(true),
            "searched@120 searched@120 result@120 done@120 plugins@120 searched@120 result@120 ");
}

// By the clock of the logger, from the end of speech to the result.
TEST_F(RecognizerSearchTest, TellsHowLongTheHostWaited) {
  struct Clock final : EventLogger {
    void Log(std::string_view) override {}
    std::optional<std::uint32_t> GetTimeMs() const override { return 5000; }
  } clock;
  Recognizer recognizer(searches_);
  recognizer.SetLogger(&clock);
  Open(recognizer, MakeTwoCatTall(model_));
  for (const bool isTold : {true, false}) {
    int nbrFrames = 0;
    const Ref<NBestResult> result = Recognise(recognizer, Say("##ttoo########"), [&] {
      if (nbrFrames == 0 && isTold) recognizer.PassParam(kAudioBeganMs, 1000);
      if (++nbrFrames == 30) {
        recognizer.ReportEvent(Observation::TrailingSilence, 18, 12 << 16 | 12);
      }
    });
    EXPECT_EQ(result->GetLatencyMs(), isTold ? 5000u - 1000 - 180 : 0);
  }
}

// Without samples a recogniser of the host can't know that anybody waits for its answer.
TEST_F(RecognizerSearchTest, CancelsPluginsThatHearNothing) {
  testing::PluginDouble plugin;
  Recognizer recognizer(searches_);
  recognizer.AddCtx(
      authoring::MakeGrammar(model_, {.words = {{"two", {"to"}}}, .phrases = {"two"}}));
  recognizer.AddCtx(plugin.MakeContext());
  recognizer.Open();
  recognizer.SetAudioType(type_);
  Recognise(recognizer, Say("#to#"));
  EXPECT_EQ(plugin.calls, "cancel ");
}

// What any phones explain much better than the grammar was something else. Who takes results as they
// come reads the same in them as who fetches them, and may do so first.
TEST_F(RecognizerSearchTest, TellsSpeechFromOtherSounds) {
  struct Reader final : IResultConsumer {
    std::string json;
    void BeginResults() override {}
    void PushResult(Ref<IResult> result) override {
      json = result->As<NBestResult>()->BorrowJSONString();
    }
    void EndResults() override {}
    Status PollStatus() override { return Status::Busy; }
  } reader;
  spec_.phoneLoop = {.boundaryState = 1,  // silence
                     .entryPenalty = 100,
                     .startScore = 1000,
                     .group = 0,
                     .groups = {{{1}, {2}, {3}, {4}, {5}, {6}, {7}, {8}}}};
  const Ref<AcMod> model = authoring::LoadModel(spec_);
  const auto grammar = authoring::MakeGrammar(
      model, {.words = {{"two", {"to"}}, {"cat", {"kat"}}}, .phrases = {"two cat", "cat"}});
  Recognizer recognizer(searches_);
  recognizer.AddCtx(grammar);
  recognizer.Open();
  recognizer.SetAudioType(type_);
  recognizer.SetResultConsumer(reader);
  for (const bool isOn : {true, false}) {
    recognizer.Config().SetParam(ZR_REC_PARAM_EXTRAEVENT_ENABLE, isOn ? 1 : 0);
    for (const auto& [said, isSpeech] : {std::pair("#tokat#", true), {"#nelson", false}}) {
      SCOPED_TRACE(said);
      const auto result = Recognise(recognizer, MakeFrames(1, said, 21, 5));
      ASSERT_TRUE(result);
      EXPECT_EQ(result->GetIsSpeech(),
                isSpeech || !isOn ? NBestResult::IsSpeech::Yes : NBestResult::IsSpeech::No);
      const char* const verdict =
          isSpeech || !isOn ? R"("_isSpeech":"yes")" : R"("_isSpeech":"no")";
      EXPECT_NE(reader.json.find(verdict), std::string::npos) << reader.json;
    }
  }
  // Switched on while an utterance runs, it counts from the next one on.
  const auto result = Recognise(recognizer, MakeFrames(1, "#tokat#", 21, 5), [&] {
    recognizer.Config().SetParam(ZR_REC_PARAM_EXTRAEVENT_ENABLE, 1);
  });
  EXPECT_EQ(result->GetIsSpeech(), NBestResult::IsSpeech::Yes);
  recognizer.ReleaseResultConsumer();
}

// However coarse the scores of the model are, and whichever search gives the result.
TEST_F(RecognizerSearchTest, TellsSpeechOnAnyScale) {
  spec_.AddWakeUpSymbols();
  const authoring::GrammarSpec phrases{.words = {{"two", {"to"}, 11}, {"cat", {"kat"}, 12}},
                                       .phrases = {"two cat", "cat"}};
  for (const std::uint16_t shift : {0, 3}) {
    spec_.scoreShift = shift;
    spec_.phoneLoop = {.boundaryState = 1,
                       .entryPenalty = 100u >> shift,
                       .startScore = 1000u >> shift,
                       .group = 0,
                       .groups = {{{1}, {2}, {3}, {4}, {5}, {6}, {7}, {8}}}};
    const Ref<AcMod> model = authoring::LoadModel(spec_);
    const Ref<ICtx> list = authoring::MakeWordList(model, phrases);
    list->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
    const Ref<ICtx> grammars[] = {authoring::MakeGrammar(model, phrases),
                                  authoring::MakeLexTree(model, phrases), list};
    for (const Ref<ICtx>& grammar : grammars) {
      Recognizer recognizer(searches_);
      recognizer.AddCtx(grammar);
      recognizer.Open();
      recognizer.SetAudioType(type_);
      for (const auto& [said, isSpeech] : {std::pair("#tokat#", true), {"#nelson", false}}) {
        const auto result = Recognise(recognizer, MakeFrames(1, said, 21, 5));
        ASSERT_TRUE(result);
        EXPECT_EQ(result->GetIsSpeech() == NBestResult::IsSpeech::Yes, isSpeech)
            << said << ", shift " << shift << ", kind " << std::hex << grammar->GetKind();
      }
    }
  }
}

// Where an utterance ends in the middle of what is scored together, nothing is heard of the rest.
TEST_F(RecognizerSearchTest, LearnsTheSameHoweverManyFramesAreScoredTogether) {
  std::vector<std::vector<std::uint8_t>> expected;
  for (const ParamValue batchSize : {1u, 4u, 24u}) {
    const Ref<AcMod> model = authoring::LoadModel(spec_);
    Recognizer recognizer(searches_);
    recognizer.Config().SetParam(DISTCALC_PARAM_BATCHSIZE, batchSize);
    recognizer.AddCtx(
        authoring::MakeGrammar(model, {.words = {{"two", {"to"}}}, .phrases = {"two"}}));
    recognizer.Open();
    recognizer.SetAudioType(type_);
    std::vector<std::vector<std::uint8_t>> learnt;
    for (const int nbrFrames : {24, 25, 31, 7}) {
      Recognise(recognizer, MakeFrames(1, "##ttoo##", nbrFrames));
      const auto mean = model->BorrowAdaptationVector();
      learnt.emplace_back(mean.begin(), mean.end());
    }
    if (expected.empty()) expected = learnt;
    EXPECT_EQ(learnt, expected) << batchSize;
  }
}

// The background is learnt from frames without the flag that others set in speech.
TEST_F(RecognizerSearchTest, LearnsTheBackgroundOnlyWhereItMay) {
  struct Case {
    bool isFlagged;
    ParamValue isOn;
    bool learns;
  };
  for (const Case& c : {Case{false, 1, true}, {true, 1, false}, {false, 0, false}}) {
    const Ref<AcMod> model = authoring::LoadModel(spec_);
    const auto learnt = [&] {
      const auto mean = model->BorrowAdaptationVector();
      return std::vector<std::uint8_t>(mean.begin(), mean.end());
    };
    const std::vector<std::uint8_t> before = learnt();
    Recognizer recognizer(searches_);
    recognizer.Config().SetParam(REC_PRIVPARAM_DISTCALC_MEANADAPTATION, c.isOn);
    Open(recognizer, MakeTwoCatTall(model));
    Frames frames = Say("##ttoo##kkaatt##");
    for (std::vector<std::byte>& frame : frames) frame[kDims] = std::byte{c.isFlagged};
    Recognise(recognizer, frames);
    EXPECT_EQ(learnt() != before, c.learns) << c.isFlagged << c.isOn;
    // Nobody uses the model any more, also after an utterance that was given up.
    recognizer.Start();
    EXPECT_EQ(model->GetState(), ACMOD_STATE_INUSE);
    recognizer.Stop();
    EXPECT_NE(model->GetState(), ACMOD_STATE_INUSE);
  }
}

// What the model has learnt of the speaker counts, and grows, as the host wants.
TEST_F(RecognizerSearchTest, UsesAndTeachesTheSpeakerProfile) {
  Frames frames = MakeFrames(1, "#tokat#tal#kat", 400, 5);
  for (std::vector<std::byte>& frame : frames) {
    for (std::uint32_t k = 0; k < kDims; ++k) {
      frame[k] = std::byte(std::to_integer<int>(frame[k]) * 9 / 10);
    }
  }
  const auto profile = [&] {
    MemoryOutputStream out;
    model_->ArchiveSpeakerProfile(out);
    return std::vector<std::byte>(out.bytes().begin(), out.bytes().end());
  };
  Recognizer recognizer(searches_);
  recognizer.Config().SetParam(REC_PRIVPARAM_DISTCALC_MEANADAPTATION, 0);
  Open(recognizer, MakeTwoCatTall(model_));
  const auto score = [&](ParamValue mode) {
    recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, mode);
    return Recognise(recognizer, frames)->BorrowHypothesis(0).score;
  };
  for (int i = 0; i < 20; ++i) score(ZR_REC_SPEAKER_PROFILE_AUTOMATIC);
  const std::vector<std::byte> known = profile();
  struct Case {
    SpeakerProfileMode mode;
    bool uses, learns;
  };
  const std::uint32_t without = score(ZR_REC_SPEAKER_PROFILE_DISABLE);
  for (const Case& c : {Case{ZR_REC_SPEAKER_PROFILE_AUTOMATIC, true, true},
                        {ZR_REC_SPEAKER_PROFILE_USE, true, false},
                        {ZR_REC_SPEAKER_PROFILE_LEARN, false, true},
                        {ZR_REC_SPEAKER_PROFILE_DISABLE, false, false},
                        {ZR_REC_SPEAKER_PROFILE_LEARN_AND_USE, true, true}}) {
    model_->LoadSpeakerProfile(fst::MakeBufferReader(known));
    EXPECT_EQ(score(c.mode) != without, c.uses) << c.mode;
    EXPECT_EQ(profile() != known, c.learns) << c.mode;
  }
}

// Networks have no speaker profile, and no search for sounds that aren't speech.
TEST_F(RecognizerSearchTest, RefusesWhatItsModelHasNot) {
  BecomeNetwork();
  Recognizer recognizer(searches_);
  Open(recognizer, MakeTwoCatTall(model_));
  const Frames frames = Say("##ttoo##");
  const auto neverLearns = [&] { EXPECT_NE(recognizer.GetState(), RECSTATE_ADAPTING); };
  EXPECT_TRUE(Recognise(recognizer, frames, [] {}, [](NBestResult&) {}, neverLearns));
  recognizer.Config().SetParam(ZR_REC_PARAM_EXTRAEVENT_ENABLE, 1);
  EXPECT_THROW(recognizer.Start(), NotSupportedError);
  recognizer.Config().SetParam(ZR_REC_PARAM_EXTRAEVENT_ENABLE, 0);
  for (const ParamValue mode : {ZR_REC_SPEAKER_PROFILE_USE, ZR_REC_SPEAKER_PROFILE_LEARN}) {
    recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, mode);
    EXPECT_THROW(recognizer.Start(), NotSupportedError);
  }
  recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
  EXPECT_TRUE(Recognise(recognizer, frames));
  // Nor can it work with other frames.
  AudioType samples;
  samples.SetPCM16(16000, 10);
  recognizer.SetAudioType(samples);
  EXPECT_THROW(recognizer.Start(), InconsistentError);
}

// The second search of one grammar goes through frames that were heard before, while the first
// search of another still hears new ones.
TEST_F(RecognizerSearchTest, LearnsNothingFromFramesThatItSearchesAgain) {
  const Frames frames = Say("##ttoo########kkaatt######");
  const auto listen = [&](std::initializer_list<bool> areEarly, ParamValue isSinglePass) {
    const Ref<AcMod> model = authoring::LoadModel(spec_);
    Recognizer recognizer(searches_);
    for (const bool isEarly : areEarly) {
      const auto grammar = authoring::MakeGrammar(
          model, {.words = {{"two", {"to"}}, {"cat", {"kat"}}}, .phrases = {"two", "two cat"}});
      grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
      if (isEarly) grammar->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, 100);
      recognizer.AddCtx(grammar);
    }
    recognizer.Open();
    recognizer.SetAudioType(type_);
    std::size_t nbrFrames = 0, nbrBeforeResult = 0;
    const auto onFrame = [&] {
      if (++nbrFrames == 25) {
        recognizer.ReportEvent(Observation::TrailingSilence, 18, 20 | 20 << 16);
      }
    };
    Recognise(recognizer, frames, onFrame, [&](NBestResult&) {
      if (nbrBeforeResult == 0) nbrBeforeResult = nbrFrames;
    });
    EXPECT_EQ(nbrBeforeResult < 40, areEarly.size() == 2);
    const auto mean = model->BorrowAdaptationVector();
    return std::vector<std::uint8_t>(mean.begin(), mean.end());
  };
  const std::vector<std::uint8_t> expected = listen({false}, 1);
  EXPECT_EQ(listen({true, false}, 1), expected);
  EXPECT_EQ(listen({true, false}, 0), expected);
}

// Made anew by a back end that knows the speaker by then, say. Nothing of the old ones counts.
TEST_F(RecognizerSearchTest, TheSecondSearchHearsTheFramesThatComeAgain) {
  AddAnySpeech();
  const auto grammar = authoring::MakeGrammar(
      model_, {.words = {{"two", {"to"}}, {"cat", {"kat"}}}, .phrases = {"two cat"}});
  Recognizer recognizer(searches_);
  recognizer.Config().SetParam(REC_PRIVPARAM_DISTCALC_MEANADAPTATION, 0);
  recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
  recognizer.AddCtx(grammar);
  recognizer.Open();
  recognizer.SetAudioType(type_);
  const std::string said = "##ttoo##kkaatt##";
  const int nbrFrames = 3 * static_cast<int>(said.size());
  const Frames anew = MakeFrames(2, said, nbrFrames, 5);
  const std::string expected = Recognise(recognizer, anew)->BorrowJSONString();

  recognizer.Start();
  for (const std::vector<std::byte>& frame : MakeFrames(1, said, nbrFrames)) {
    recognizer.PushData(frame);
  }
  recognizer.Notify(Notice::Ended, 0);
  std::string heard;
  std::size_t nbrRepeated = 0;
  bool isRepeating = false;
  for (PushResult answer; !answer.ended;) {
    const bool hasFrame = isRepeating && !answer.more && nbrRepeated != anew.size();
    answer = recognizer.PushData(hasFrame ? std::span<const std::byte>(anew[nbrRepeated++])
                                          : std::span<const std::byte>());
    if ((answer.event.bits & kEventResultReady) != 0) {
      heard = recognizer.FetchResult()->As<NBestResult>()->BorrowJSONString();
    }
    if (!isRepeating && recognizer.IsSecondPassPending()) {
      recognizer.StartReplay();
      isRepeating = true;
    }
  }
  EXPECT_EQ(nbrRepeated, anew.size());
  EXPECT_EQ(heard, expected);
}

// A voice whose features are a little smaller than those of the model fits better and better.
TEST_F(RecognizerSearchTest, LearnsTheSpeakersVoice) {
  const auto grammar = authoring::MakeGrammar(
      model_, {.words = {{"two", {"to"}}, {"cat", {"kat"}}, {"tall", {"tal"}}},
               .phrases = {"two", "cat", "tall"},
               .isLoop = true});
  const auto scoresOf = [&](ParamValue mode) {
    const Ref<AcMod> model = model_;
    Recognizer recognizer(searches_);
    recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, mode);
    recognizer.AddCtx(grammar);
    recognizer.Open();
    recognizer.SetAudioType(type_);
    std::vector<std::uint32_t> scores;
    for (std::uint32_t i = 0; i < 30; ++i) {
      Frames frames = MakeFrames(1, "#tokat#tal#kat", 400, 5);
      for (std::vector<std::byte>& frame : frames) {
        for (std::uint32_t k = 0; k < kDims; ++k) {
          frame[k] = std::byte(std::to_integer<int>(frame[k]) * 9 / 10);
        }
      }
      const Ref<NBestResult> result = Recognise(recognizer, frames);
      EXPECT_TRUE(result && result->GetNbrHypotheses() != 0);
      scores.push_back(result->BorrowHypothesis(0).score);
    }
    return scores;
  };
  const std::vector<std::uint32_t> without = scoresOf(ZR_REC_SPEAKER_PROFILE_DISABLE);
  const std::vector<std::uint32_t> with = scoresOf(ZR_REC_SPEAKER_PROFILE_AUTOMATIC);
  EXPECT_EQ(without.front(), without.back());
  EXPECT_LT(with.back(), with.front());
}

// Unless the host knows better what was said.
TEST_F(RecognizerSearchTest, LearnsFromTheHypothesisOfTheHost) {
  spec_.AddWakeUpSymbols();
  std::vector<std::uint32_t> learnt;
  for (const std::size_t choice : {0u, 1u}) {
    model_ = authoring::LoadModel(spec_);
    const auto list = authoring::MakeWordList(
        model_, {.words = {{"tall", {"tal"}}, {"tell", {"tel"}}}, .phrases = {}});
    list->Config().SetParam(ZR_CTX_PARAM_BEAM, 10000);
    list->Config().SetParam(ZR_CTX_PARAM_MAXNBEST, 3);
    list->Config().SetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, 3);
    Recognizer recognizer(searches_);
    recognizer.AddCtx(list);
    recognizer.Open();
    recognizer.SetAudioType(type_);
    const auto choose = [&](NBestResult& result) {
      ASSERT_GT(result.GetNbrHypotheses(), choice);
      recognizer.ReturnResult(&result, choice);
    };
    Recognise(recognizer, Say("##ttalll##"), [] {}, choose);
    learnt.push_back(model_->GetSpeakerProfileDataSize());
  }
  EXPECT_GT(learnt[0], learnt[1]);
}

// A gate with a real grammar: "abc" and a pause. What the consumer is to hear comes in the next
// utterance, which may begin where the phrase ends. The penalty for words changes nothing.
class GateSearchTest : public ::testing::TestWithParam<std::uint16_t> {};

TEST_P(GateSearchTest, OpensBehindTheWakeUpWord) {
  authoring::ModelSpec spec;
  spec.wordPenalty = GetParam();
  spec.phones = {"#", "a", "b", "c", "d", "..."};
  spec.rules = {{" . ", " "}, {" # ... # ", " ... "}};
  const authoring::RandomMixtures mixtures(1, 6, 1, kDims);
  mixtures.FillIn(spec);
  spec.groups = {{1, 2, 3, 4, 5, 6}};
  spec.groupStates = {{{.group = 0, .offset = 80}}};
  const Ref<AcMod> model = authoring::LoadModel(spec);
  const auto grammar = NewRef<LayeredFstContext>(model, WuwType{WuwType::BeforePause, false, false},
                                                 std::nullopt, std::nullopt);
  SearchFactory searches;
  const authoring::FxConfigSpec specs[] = {{.rate = FxRate::Hz16000}};
  GateRec gate(searches, fst::MakeBufferReader(authoring::BuildFxConfig(specs)));
  authoring::ChainRecorder consumer;
  EXPECT_FALSE(gate.CheckCtx(*grammar));
  gate.SetCtx(grammar);
  gate.SetConsumer(consumer);
  gate.Open();
  gate.SetAudioType(authoring::FeatureTypeOf(*model));
  gate.Arm();
  EXPECT_THROW(gate.Start(), StateError);  // without phrases it would never open
  const std::string_view phrase = "a.b_c";
  const WuwPhrases phrases{{&phrase, 1}, {}};
  grammar->QueryInterface<ICtxWuw>()->AddWords(&phrases);
  constexpr std::uint32_t kSpoken = 16, kLong = 100, kShort = 2;
  const struct Case {
    std::string said;  // four frames of each
    bool isPhrase;
    std::uint32_t silenceBegins, silenceLasts;  // as the front end tells
    std::uint32_t speechResumes;
  } kCases[] = {
      {"#abc####", true, kSpoken, kLong, 0},
      {"#acb####", false, kSpoken, kLong, 0},
      // The last silence that was told of is the one between the words.
      {"#abc" + std::string(30, '#'), true, kSpoken - 4, kShort, 0},
      // A command sounds when the phrase is decided.
      {"#abc" + std::string(8, '#') + std::string(22, 'd'), true, kSpoken, kShort, 48},
  };
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.said);
    gate.Arm();
    gate.Start();
    std::uint32_t events = 0, endMs = 0;
    const auto push = [&](std::span<const std::byte> frame) {
      PushResult answer = gate.PushData(frame);
      for (; !answer.ended; answer = gate.PushData({})) {
        events |= answer.event.bits;
        if ((answer.event.bits & kEventAnotherFollows) != 0) endMs = answer.event.timeMs;
        if (!answer.more) break;
      }
    };
    for (std::uint32_t n = 0; n < 4 * c.said.size() && endMs == 0; ++n) {
      const std::size_t state = std::string("#abcd").find(c.said[n / 4]);
      std::vector<std::byte> frame(kDims + 1);
      for (std::uint32_t k = 0; k < kDims; ++k)
        frame[k] = std::byte(mixtures.means[state * kDims + k]);
      if (n == c.silenceBegins) {
        gate.ReportEvent(Observation::TrailingSilence, n, c.silenceLasts << 16 | c.silenceLasts);
      }
      if (n != 0 && n == c.speechResumes) gate.ReportEvent(Observation::SpeechResumed, n, 0);
      push(frame);
    }
    EXPECT_EQ((events & kEventGateOpened) != 0, c.isPhrase);
    EXPECT_EQ(endMs, kSpoken * model->BorrowFeatureInfo().frameShiftMs);
    EXPECT_TRUE(consumer.frames.empty());
    EXPECT_EQ(gate.GetState() & GATESTATE_RUNNING, 0u);
  }
  gate.Close();
  gate.ReleaseConsumer();
}
INSTANTIATE_TEST_SUITE_P(WordPenalties, GateSearchTest, ::testing::Values(0, 200));

}  // namespace
}  // namespace tessal
