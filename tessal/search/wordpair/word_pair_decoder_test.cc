/*
 * Checks the word pair search, the control of its beam and the computed size of the search.
 * Grammars are made by hand or at random, scores come from matrices, and what the search finds is
 * compared with an exact search of the same grammar as a network, with sums worked out by hand, or
 * with another run under other conditions. Some tests drive WordPairDP directly and read its
 * paths; others go through SearchFactory and read the results that its builders make.
 */
#include "tessal/search/wordpair/word_pair_decoder.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "tessal/authoring/model_builder.h"
#include "tessal/context/fst_context.h"
#include "tessal/distance/utterance/confidence.h"
#include "tessal/distance/utterance/tag_result.h"
#include "tessal/platform/error.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/decoder_setup.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/reference_search.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using testing::MatrixScores;
using testing::ReferenceWord;
using testing::SetupFor;

constexpr std::uint32_t kEnds = WordPairContext::kEndsUtterance;
constexpr std::uint32_t kShown = WordPairContext::kIsShown;

class WordPairSearchTest : public ::testing::Test {
 protected:
  // Eight phones with one direct state each. Units of direct states come after the group states,
  // so that phone p is unit firstUnit_ + p. Must run before Say() and before a context is made, as
  // both use `model_`.
  void MakeModel(bool maySkipUnits, std::uint16_t scoreShift = 0) {
    authoring::ModelSpec spec;
    spec.scoreShift = scoreShift;
    spec.phones = {"a", "e", "k", "l", "n", "o", "s", "#"};
    spec.nbrDirectStates = 8;
    spec.maySkipUnits = maySkipUnits;
    mixtures_.FillIn(spec);
    model_ = authoring::LoadModel(spec);
    firstUnit_ = static_cast<UnitId>(model_->GetHeader().nbrGroupStates);
  }

  // Says each unit for one frame.
  MatrixScores::Matrix Say(const std::vector<UnitId>& units) const {
    // A path that says just these units costs 20 a frame; each frame spent in another unit adds
    // 280. Expected scores in the tests are sums of these.
    MatrixScores::Matrix matrix;
    for (const UnitId unit : units) {
      matrix.emplace_back(model_->GetHeader().NbrStates(), Score{300});
      matrix.back()[unit] = 20;
    }
    return matrix;
  }

  authoring::RandomMixtures mixtures_{1, 8, 1, 24};
  Ref<AcMod> model_;
  UnitId firstUnit_ = 0;
  SearchFactory factory_;
};

// All ways to say a pronunciation when single units may be left out, but not the first and the last
// one.
void AddVariants(std::span<const UnitId> units, bool maySkip, std::vector<UnitId> soFar,
                 std::vector<std::vector<UnitId>>& variants) {
  // For units a, b, c, d this gives abcd, abd and acd, but not ad, as two in a row can't be left
  // out. That is what WordPairDP::Advance() allows by looking back two slots at most.
  soFar.push_back(units[0]);
  if (units.size() == 1) {
    variants.push_back(std::move(soFar));
    return;
  }
  AddVariants(units.subspan(1), maySkip, soFar, variants);
  if (maySkip && units.size() > 2) AddVariants(units.subspan(2), maySkip, soFar, variants);
}

// The label of a pronunciation.
fst::Label LabelOf(std::uint32_t word, std::size_t pronunciation) {
  // Tells words and their pronunciations apart: word 2 in its second one gets 22. The 1 keeps 0
  // free, and there is room for ten pronunciations of a word.
  return static_cast<fst::Label>(10 * word + pronunciation + 1);
}

// The grammar as a network for the exact search. Its state w + 1 stands behind word w. The first
// unit of an utterance may last no frame.
Ref<fst::FSTFlat> ToNetwork(const WordPairContext& context, bool maySkip, HMMDict& dictionary) {
  fst::FSTFlatBuilder builder;
  const auto addArcs = [&](fst::StateId from, std::uint32_t word, fst::Weight weight) {
    const auto& pronunciations = context.words()[word].pronunciations;
    for (std::size_t n = 0; n < pronunciations.size(); ++n) {
      std::vector<std::vector<UnitId>> variants;
      AddVariants(pronunciations[n], maySkip, {}, variants);
      const auto addArc = [&](std::span<const UnitId> units) {
        // An empty sequence arises when a word of one unit begins the utterance and lasts no
        // frame; the arc then takes no sound.
        const fst::Label entry =
            units.empty() ? fst::FST_LABEL_EPSILON : dictionary.AddUnitSequence(units);
        builder.AddArc(from, {word + 1, entry, LabelOf(word, n), weight});
      };
      for (const std::vector<UnitId>& units : variants) {
        addArc(units);
        // Matches OnStart(), which gives first units cost 0 before a frame is heard.
        if (from == 0) addArc(std::span(units).subspan(1));
      }
    }
  };
  builder.AddState(0);
  builder.SetInitialState(0);
  // The first word costs no penalty when the utterance begins with it, but does when it follows
  // another word.
  addArcs(0, 0, 0);
  for (std::uint32_t word = 0; word < context.words().size(); ++word) {
    const bool isFinal = (context.words()[word].flags & kEnds) != 0;
    builder.AddState(word + 1, isFinal ? fst::FSTFlagStateIsFinal : 0);
    for (const std::uint32_t follower : context.words()[word].followers) {
      if (context.IsEnabled(follower)) {
        addArcs(word + 1, follower, context.words()[follower].penalty);
      }
    }
  }
  return builder.Finish();
}

// Random grammars, with and without units that may be left out. The words aren't shown, so that
// the search lets the first one lose its first unit, as the network does.
TEST_F(WordPairSearchTest, FindsWhatAnExactSearchFinds) {
  int nbrAlternatives = 0;
  for (std::uint32_t seed = 0; seed < 300 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    const auto below = [&](std::uint32_t limit) {
      return static_cast<std::uint32_t>(random() % limit);
    };
    const bool maySkip = seed % 2 != 0;
    MakeModel(maySkip);
    const auto context = NewRef<WordPairContext>(model_, 10u);
    const std::uint32_t nbrWords = 2 + below(4);
    for (std::uint32_t w = 0; w < nbrWords; ++w) {
      WordPairContext::Word word{w,
                                 w + 1 == nbrWords ? kEnds : below(2) * kEnds,
                                 static_cast<std::int32_t>(below(50)),
                                 {},
                                 {}};
      for (std::uint32_t i = 0; i <= below(2); ++i) {
        std::vector<UnitId> units;
        for (std::uint32_t k = 0; k <= below(4); ++k) {
          units.push_back(static_cast<UnitId>(firstUnit_ + below(8)));
        }
        word.pronunciations.push_back(units);
      }
      for (std::uint32_t follower = 0; follower < nbrWords; ++follower) {
        if (follower == w + 1 || below(3) == 0) word.followers.push_back(follower);
      }
      context->AddWord(std::move(word));
    }
    // Word 1 or 2, so neither the first nor the last of at least four words.
    if (nbrWords > 3) context->SetEnabled(1 + below(2), false);
    MatrixScores::Matrix matrix(2 + below(10));
    for (auto& row : matrix) {
      for (std::uint32_t i = 0; i < model_->GetHeader().NbrStates(); ++i) {
        row.push_back(static_cast<Score>(below(200)));
      }
    }
    HMMDict dictionary(nullptr);
    const auto network = ToNetwork(*context, maySkip, dictionary);
    const std::int64_t best = testing::FindBestPath(*network, dictionary, matrix).cost;

    MatrixScores scores(matrix, 3);
    WordPairDP search(SetupFor(context, scores));
    // What was searched before must not matter.
    for (int round = 0; round < 2; ++round) testing::Decode(search, scores);
    const auto paths = search.FetchNBest().Fetch(10);
    ASSERT_EQ(paths.empty(), best == testing::kNoWay);
    if (paths.empty()) continue;
    EXPECT_EQ(paths[0].score, best);
    for (const HistoryPath& path : paths) {
      std::vector<ReferenceWord> words;
      for (const HistoryElement& element : path.elements) {
        words.push_back({LabelOf(element.place.word, element.place.pronunciation),
                         words.empty() ? 0 : words.back().end, element.frame});
      }
      // Not just the best path must be right: for each alternative, the network is searched again
      // with the words and their boundaries fixed, and must give the same cost.
      EXPECT_EQ(testing::FindCostOf(*network, dictionary, matrix, words), path.score);
    }
    nbrAlternatives += paths.size() > 1 ? 1 : 0;
    // The units between the words change nothing.
    std::vector<std::int64_t> costs;
    for (const HistoryPath& path : paths) costs.push_back(path.score);
    // Now the history gets a node for each change of unit too, which may alter neither the costs
    // nor their order.
    context->Config().SetParam(ZR_CTX_PRIVPARAM_ALIGNMENT, 1);
    testing::Decode(search, scores);
    std::vector<std::int64_t> costsWithUnits;
    for (const HistoryPath& path : search.FetchNBest().Fetch(10)) {
      costsWithUnits.push_back(path.score);
    }
    EXPECT_EQ(costsWithUnits, costs);
  }
  // Without this count, the test would also pass if lists had one path each.
  EXPECT_GT(nbrAlternatives, 100);
}

// However little tells sentences apart, there is room for all that a few of them may be in.
TEST_F(WordPairSearchTest, SearchesAllOfASmallGrammar) {
  constexpr std::uint32_t kNbrSentences = 5;
  constexpr std::uint32_t kNbrWords = 10;  // of a sentence
  MakeModel(false);
  for (std::uint32_t seed = 0; seed != 5; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    const auto context = NewRef<WordPairContext>(model_, kNbrSentences);
    // Word 0 is a pause that leads to the first word of each sentence; multiples of ten are last
    // words.
    context->AddWord({0, 1, 0, {{static_cast<UnitId>(firstUnit_ + 7)}}, {1, 11, 21, 31, 41}});
    for (std::uint32_t w = 1; w <= kNbrSentences * kNbrWords; ++w) {
      std::vector<UnitId> units(20);
      for (UnitId& unit : units) unit = static_cast<UnitId>(firstUnit_ + random() % 8);
      const bool isLast = w % kNbrWords == 0;
      const auto followers = isLast ? std::vector<std::uint32_t>() : std::vector{w + 1};
      context->AddWord({w, isLast ? kEnds : kShown, 0, {units}, followers});
    }
    // The target is computed from the grammar, so this comes after the last word. Here the units
    // decide: 1 of the pause and 50 * 20 of the words give 1001, more than 2 * (25 * 5 + 51) =
    // 352. That is a place for each slot there can be.
    context->Config().UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
    // A sentence has 10 * 20 = 200 units that last at least a frame each, so about 30 of the 230
    // frames are left to spread.
    MatrixScores::Matrix matrix(230);
    for (auto& row : matrix) {
      for (std::uint32_t i = 0; i < model_->GetHeader().NbrStates(); ++i) {
        row.push_back(static_cast<Score>(random() % 30));
      }
    }
    HMMDict dictionary(nullptr);
    const auto network = ToNetwork(*context, false, dictionary);
    MatrixScores scores(matrix, 3);
    WordPairDP search(SetupFor(context, scores));
    testing::Decode(search, scores);
    const auto paths = search.FetchNBest().Fetch(1);
    ASSERT_EQ(paths.size(), 1u);
    EXPECT_EQ(paths[0].score, testing::FindBestPath(*network, dictionary, matrix).cost);
  }
}

// The hypothesis has no pauses, but its words begin at frame 2, and two frames follow the last
// one; the records must show a pause at both ends. The tag lasts no frame, and its state must not
// turn up among the records.
TEST_F(WordPairSearchTest, TellsWhenEachStateWasSaid) {
  MakeModel(false);
  const auto unit = [&](int phone) { return static_cast<UnitId>(firstUnit_ + phone); };
  const UnitId pause = unit(7);
  NBestHypothesis hypothesis;
  const auto addItem = [&](ItemKind kind, std::uint32_t begin, std::uint32_t end,
                           std::vector<UnitId> states) {
    NBestItem& item = hypothesis.items.emplace_back();
    item.kind = kind;
    item.beginFrame = begin;
    item.endFrame = end;
    item.states = std::move(states);
  };
  addItem(ItemKind::Word, 2, 7, {unit(0), unit(1)});
  addItem(ItemKind::Tag, 7, 7, {unit(4)});
  addItem(ItemKind::Word, 7, 9, {unit(2)});
  const Ref<ICtx> context = factory_.CreateAlignmentContext(model_, hypothesis);

  const std::vector<UnitId> said = {pause,   pause,   unit(0), unit(0), unit(0), unit(1),
                                    unit(1), unit(2), unit(2), pause,   pause};
  MatrixScores scores(Say(said));
  const auto search = factory_.CreateDecoder(SetupFor(context, scores));
  testing::Decode(*search, scores);
  const Ref<IResult> result = factory_.CreateResultBuilder(context->GetKind(), ResultType::Tag)
                                  ->Build(*search, 1, kNoFrame);
  // The records are read after the search data are released, so the result must not depend on
  // them.
  search->ReleaseSearchData();
  const ITagResult* const tags = result->As<ITagResult>();
  ASSERT_NE(tags, nullptr);
  ASSERT_EQ(tags->GetNbrHypotheses(), 1u);
  std::string records;
  std::uint32_t frame = 0;
  for (const TagRecord& record : tags->BorrowHypothesis(0)) {
    records +=
        " " + std::to_string(static_cast<int>(record.type)) + ":" + std::to_string(record.endFrame);
    if (record.type != TagType::State) continue;
    for (; frame < record.endFrame; ++frame) EXPECT_EQ(record.value, said[frame]) << frame;
  }
  EXPECT_EQ(frame, said.size());
  // Here 3 is a state, and 1 comes where a word or pause ends, each with the frame behind it. The
  // word of frames 2 to 6 has states that end at 5 and 7, and its own end at 7.
  EXPECT_EQ(records, " 0:0 3:2 1:2 3:5 3:7 1:7 3:9 1:9 3:11 1:11");
  // States count from 0, so this number is one past the last and must be refused.
  hypothesis.items[0].states[0] = static_cast<std::uint16_t>(model_->GetHeader().NbrStates());
  EXPECT_THROW(factory_.CreateAlignmentContext(model_, hypothesis), ArgError);
  // Eleven frames at 20 make 220. The totals have one entry more than there are frames.
  EXPECT_EQ(tags->BorrowHypothesis(0).back().score, 20 * said.size());
  EXPECT_EQ(tags->BorrowScoreTotals().size(), said.size() + 1);
}

// Also the first one, however little it sounds like the beginning of the utterance.
TEST_F(WordPairSearchTest, EachStateOfAWordLastsAFrame) {
  MakeModel(false);
  const auto unit = [&](int phone) { return static_cast<UnitId>(firstUnit_ + phone); };
  NBestHypothesis hypothesis;
  NBestItem& item = hypothesis.items.emplace_back();
  item.endFrame = 4;
  item.states = {unit(0), unit(1)};
  const Ref<ICtx> context = factory_.CreateAlignmentContext(model_, hypothesis);
  // unit(0) is never said, and leaving it out would save 280. Still it takes frame 0, unit(1) the
  // next two and the pause the last.
  MatrixScores scores(Say({unit(1), unit(1), unit(1), unit(7)}));
  const auto search = factory_.CreateDecoder(SetupFor(context, scores));
  testing::Decode(*search, scores);
  const Ref<IResult> result = factory_.CreateResultBuilder(context->GetKind(), ResultType::Tag)
                                  ->Build(*search, 1, kNoFrame);
  std::vector<std::uint32_t> ends;
  for (const TagRecord& record : result->As<ITagResult>()->BorrowHypothesis(0)) {
    if (record.type == TagType::State) ends.push_back(record.endFrame);
  }
  EXPECT_EQ(ends, (std::vector<std::uint32_t>{1, 3, 4}));
}

// Two pronunciations of a word and a pause that isn't shown make one sentence; other words another.
TEST_F(WordPairSearchTest, ListsEachSentenceOnce) {
  MakeModel(false);
  const auto unit = [&](int phone) { return static_cast<UnitId>(firstUnit_ + phone); };
  const auto parent = NewRef<WordPairContext>(model_, 1u);
  const auto context = NewRef<WordPairContext>(model_, 1u);
  context->SetParentCtx(parent);
  context->AddWord({0, 1, 0, {{unit(7)}}, {1, 2}});
  context->AddWord({11, kShown, 0, {{unit(0), unit(1)}, {unit(0), unit(2)}}, {3, 4}});
  context->AddWord({12, kShown, 0, {{unit(3), unit(1)}}, {3, 4}});
  context->AddWord({0, 0, 0, {{unit(7)}}, {4}});
  context->AddWord({13, kShown | kEnds, 0, {{unit(4)}}, {}});
  // The best way costs 7 * 20 = 140. With the other pronunciation of word 11 it would be 420,
  // still ahead of the second sentence, but that is the same sentence and isn't listed. Word 12
  // misses the two frames of unit(0): 5 * 20 + 2 * 300 = 700.
  MatrixScores scores(Say({unit(7), unit(0), unit(0), unit(1), unit(7), unit(4), unit(4)}));
  const auto search = factory_.CreateDecoder(SetupFor(context, scores));
  const auto recognise = [&] {
    testing::Decode(*search, scores);
    const Ref<IResult> result =
        factory_.CreateResultBuilder(context->GetKind(), ResultType::NBest)->Build(*search, 3, 6);
    std::string text;
    for (std::size_t n = 0; n < result->As<NBestResult>()->GetNbrHypotheses(); ++n) {
      const NBestHypothesis& hypothesis = result->As<NBestResult>()->BorrowHypothesis(n);
      text += n == 0 ? "" : " | ";
      for (const NBestItem& item : hypothesis.items) {
        text += std::to_string(item.label) + "[" + std::to_string(item.beginFrame) + "," +
                std::to_string(item.endFrame) + ") ";
      }
      text += std::to_string(hypothesis.score);
    }
    return text;
  };
  EXPECT_EQ(recognise(), "11[1,4) 13[5,7) 140 | 12[1,4) 13[5,7) 700");
  // Searches notice words that are switched off.
  context->SetEnabled(1, false);
  EXPECT_EQ(recognise(), "12[1,4) 13[5,7) 700");
  // Without the first word no path can begin, as the others are reached only from it.
  context->SetEnabled(0, false);
  EXPECT_EQ(recognise(), "");
}

// What a first search has heard counts, although it was said badly in between. The units in which a
// model scores don't matter.
TEST_F(WordPairSearchTest, KeepsWordsThatFallFarBehind) {
  for (const std::uint16_t shift : {0, 1, 2}) {
    MakeModel(false, shift);
    const auto unit = [&](int phone) { return static_cast<UnitId>(firstUnit_ + phone); };
    const auto context = NewRef<WordPairContext>(model_, 1u);
    context->AddWord({0, 1, 0, {{unit(7)}}, {1, 2}});
    context->AddWord({11, kShown, 0, {{unit(0), unit(1)}}, {3}});
    context->AddWord({12, kShown, 0, {{unit(0), unit(2)}}, {3}});
    context->AddWord({0, kEnds, 0, {{unit(7)}}, {}});
    // Frames 2 to 9 say unit(2) and frames 10 to 21 unit(1). After frame 9, word 11 is 8 * 280 =
    // 2240 behind word 12, just within a beam of 2500. At the end it is 4 * 280 = 1120 ahead, as
    // word 12 misses 12 frames.
    std::vector<UnitId> said(23, unit(1));
    std::fill_n(said.begin(), 10, unit(2));
    said[0] = unit(7);
    said[1] = unit(0);
    said.back() = unit(7);
    MatrixScores scores(Say(said));
    const auto search = factory_.CreateDecoder(SetupFor(context, scores));
    testing::Decode(*search, scores);
    const Ref<IResult> result = factory_.CreateResultBuilder(context->GetKind(), ResultType::NBest)
                                    ->Build(*search, 1, kNoFrame);
    EXPECT_EQ(result->As<NBestResult>()->BorrowHypothesis(0).items.at(0).label, 11u) << shift;
  }
}

// With a second pause there are more ways to say each sentence. They aren't listed, so the list
// stays as it is.
TEST_F(WordPairSearchTest, WhatIsNotListedLeavesNoTrace) {
  MakeModel(false);
  const auto unit = [&](int phone) { return static_cast<UnitId>(firstUnit_ + phone); };
  const auto parent = NewRef<WordPairContext>(model_, 1u);
  const auto context = NewRef<WordPairContext>(model_, 1u);
  context->SetParentCtx(parent);
  context->AddWord({0, 1, 0, {{unit(7)}}, {1, 2, 3}});
  // The second pause. It has no penalty and sounds like the first one, so that paths through both
  // cost the same as those through one, and only their number grows.
  context->AddWord({0, 0, 0, {{unit(7)}}, {2, 3}});
  context->AddWord({11, kShown, 0, {{unit(0)}}, {4}});
  context->AddWord({12, kShown, 0, {{unit(1)}}, {4}});
  context->AddWord({0, kEnds, 0, {{unit(7)}}, {}});
  for (std::uint32_t seed = 0; seed < 20; ++seed) {
    std::mt19937 random(testing::Seed(seed));
    MatrixScores::Matrix matrix(30);
    for (auto& row : matrix) {
      for (std::uint32_t i = 0; i < model_->GetHeader().NbrStates(); ++i) {
        row.push_back(static_cast<Score>(random() % 200));
      }
    }
    std::vector<NBestHypothesis> lists[2];
    for (const bool hasMore : {false, true}) {
      context->SetEnabled(1, hasMore);
      MatrixScores scores(matrix);
      const auto search = factory_.CreateDecoder(SetupFor(context, scores));
      testing::Decode(*search, scores);
      const Ref<IResult> result =
          factory_.CreateResultBuilder(context->GetKind(), ResultType::NBest)
              ->Build(*search, 3, kNoFrame);
      const auto* const nBest = result->As<NBestResult>();
      for (std::size_t n = 0; n < nBest->GetNbrHypotheses(); ++n) {
        lists[hasMore ? 1 : 0].push_back(nBest->BorrowHypothesis(n));
      }
    }
    // Words 11 and 12 make only two sentences, though three are asked for. Whole hypotheses are
    // compared, not just their words.
    EXPECT_EQ(lists[0].size(), 2u);
    EXPECT_TRUE(lists[0] == lists[1]) << seed;
  }
}

// A search may begin anywhere in the stream, and hear a row of scores more than once. Its own count
// of frames is all that results know.
TEST_F(WordPairSearchTest, CountsItsFramesItself) {
  constexpr std::uint32_t kEarlier = 25;
  MakeModel(false);
  const auto unit = [&](int phone) { return static_cast<UnitId>(firstUnit_ + phone); };
  const auto context = NewRef<WordPairContext>(model_, 1u);
  context->AddWord({0, 1, 0, {{unit(7)}}, {1, 2}});
  context->AddWord({11, kShown, 0, {{unit(0), unit(1)}}, {3}});
  context->AddWord({12, kShown, 0, {{unit(3), unit(1)}}, {3}});
  context->AddWord({0, kEnds, 0, {{unit(7)}}, {}});
  MatrixScores::Matrix rows =
      Say({unit(7), unit(7), unit(0), unit(0), unit(1), unit(1), unit(7), unit(7)});
  for (auto& row : rows) row[0] = 100;  // what words are compared with
  // Eight rows, each twice: 16 frames, with pauses in 0 to 3 and 12 to 15 and word 11 in 4 to 11.
  MatrixScores::Matrix frames;
  for (const auto& row : rows) frames.insert(frames.end(), 2, row);
  // frames[5] says unit(0), with which word 11 begins. If the 25 earlier rows were heard or
  // counted, the boundaries could move.
  MatrixScores::Matrix stream(kEarlier, frames[5]);
  stream.insert(stream.end(), frames.begin(), frames.end());

  // `first` is the frame of the stream at which the search starts; earlier ones pass without it.
  // `nbrTimes` lets it process the same row again.
  const auto hear = [&](const MatrixScores::Matrix& matrix, std::uint32_t first, int nbrTimes) {
    MatrixScores scores(matrix);
    DecoderSetup setup = SetupFor(context, scores);
    while (scores.frames().size() < stream.size()) *scores.frames().Append() = std::byte{0};
    WordPairDP search(setup);
    search.Start(first);
    testing::ForEachStep(scores, 1, false, [&](std::uint32_t frame) {
      for (int i = 0; frame >= first && i < nbrTimes; ++i) search.ProcessFrame();
    });
    const Ref<IResult> result =
        factory_.CreateResultBuilder(context->GetKind(), ResultType::NBest)->Build(search, 1, 9);
    return result->As<NBestResult>()->BorrowHypothesis(0);
  };
  const NBestHypothesis expected = hear(frames, 0, 1);
  EXPECT_EQ(expected.items.at(0).beginFrame, 4u);
  EXPECT_EQ(expected.items[0].endFrame, 12u);
  EXPECT_GT(expected.conf, 0u);
  EXPECT_EQ(hear(stream, kEarlier, 1), expected);
  EXPECT_EQ(hear(rows, 0, 2), expected);
}

TEST_F(WordPairSearchTest, StartsAgainAfterMemoryRanOut) {
  MakeModel(false);
  const auto context = NewRef<WordPairContext>(model_, 1u);
  std::vector<UnitId> said;
  // Every word can follow every other, so that visits and nodes are needed all along and an
  // allocation can fail at many places.
  for (std::uint32_t word = 0; word < 8; ++word) {
    said.push_back(static_cast<UnitId>(firstUnit_ + word));
    context->AddWord({word, kEnds, 0, {{said.back()}}, {0, 1, 2, 3, 4, 5, 6, 7}});
  }
  MatrixScores scores(Say(said));
  const DecoderSetup setup = SetupFor(context, scores);
  const std::size_t before = testing::GlobalAllocations();
  WordPairDP(setup).Start(0);
  if (testing::GlobalAllocations() == before) GTEST_SKIP() << "Allocations aren't counted here";
  bool hasFailed = true;
  // Allocations run out a little later each time, until a whole search gets through. `search` is
  // made before the failures begin and used again after them, so OnStart() must cope with whatever
  // was left half done.
  for (std::size_t i = 0; hasFailed; ++i) {
    SCOPED_TRACE(i);
    WordPairDP search(setup);
    testing::FailGlobalAfter(i);
    try {
      testing::Decode(search, scores);
      hasFailed = false;
    } catch (const std::bad_alloc&) {
    }
    testing::FailGlobalAfter(SIZE_MAX);
    testing::Decode(search, scores);
    const auto paths = search.FetchNBest().Fetch(1);
    ASSERT_EQ(paths.size(), 1u);
    ASSERT_EQ(paths[0].score, 20 * 8);
  }
}

// Far more ways are noted than a few sentences need, and most forgotten. With the units within the
// words there are so many, without them there aren't.
TEST_F(WordPairSearchTest, ForgetsNothingThatASentenceNeeds) {
  MakeModel(false);
  std::mt19937 random(testing::Seed(1));
  const auto context = NewRef<WordPairContext>(model_, 10u);
  // 12 * 12 pairs with two changes of unit each can add 288 nodes in a frame, against 12 word ends
  // when units aren't recorded.
  for (std::uint32_t word = 0; word != 12; ++word) {
    std::vector<UnitId> units(3);
    for (UnitId& unit : units) unit = static_cast<UnitId>(firstUnit_ + random() % 8);
    context->AddWord({word, kEnds, 0, {units}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}});
  }
  context->Config().UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
  MatrixScores::Matrix matrix(100);
  for (auto& row : matrix) {
    for (std::uint32_t i = 0; i < model_->GetHeader().NbrStates(); ++i) {
      row.push_back(static_cast<Score>(random() % 200));
    }
  }
  MatrixScores scores(matrix);
  WordPairDP search(SetupFor(context, scores));
  std::vector<std::int64_t> costs[2];
  for (const ParamValue recordsUnits : {0, 1}) {
    context->Config().SetParam(ZR_CTX_PRIVPARAM_ALIGNMENT, recordsUnits);
    testing::Decode(search, scores);
    for (const HistoryPath& path : search.FetchNBest().Fetch(HistoryNBest::kMaxPaths)) {
      costs[recordsUnits].push_back(path.score);
      // Only the first one may last no frame.
      for (std::size_t i = 1; i < path.elements.size(); ++i) {
        ASSERT_GT(path.elements[i].frame, path.elements[i - 1].frame);
      }
    }
  }
  // If a node that is still needed were lost, paths would be missing here or cost something else.
  EXPECT_EQ(costs[0].size(), HistoryNBest::kMaxPaths);
  EXPECT_EQ(costs[0], costs[1]);
}

// Neither what words cost in the grammar counts, nor what stands for any speech between them.
TEST_F(WordPairSearchTest, JudgesWordsByTheirSoundAlone) {
  constexpr std::uint32_t kPenalty = 40, kScale = 900;
  authoring::ModelSpec spec;
  spec.phones = {"a", "e", "o", "..", "#"};
  spec.nbrDirectStates = 5;
  mixtures_ = authoring::RandomMixtures(1, 5, 1, 24);
  mixtures_.FillIn(spec);
  spec.groups.assign(3, {3});
  spec.groupStates = {{{0}}, {{1}}, {{2}}};
  spec.referenceState = 1;
  spec.garbageState = 2;
  // Three group states come first, so that the phones are units 3 to 7: "a", "e" and "o" are 3 to
  // 5, ".." is 6 and "#" is 7.
  spec.anySpeechState = 3 + 3;
  spec.wordPenalty = kPenalty;
  spec.confidenceScale = kScale;
  model_ = authoring::LoadModel(spec);
  const auto parent = NewRef<WordPairContext>(model_, 1u);
  const auto context = NewRef<WordPairContext>(model_, 1u);
  context->SetParentCtx(parent);
  context->AddWord({0, 1, 0, {{7}}, {1}});
  // Any speech, which isn't shown. Behind it come either words 11 and 12 or word 13 alone.
  context->AddWord({0, 0, 0, {{6}}, {2, 4}});
  context->AddWord({11, kShown, kPenalty, {{3}}, {3}});
  context->AddWord({12, kShown, kPenalty, {{4}}, {5}});
  context->AddWord({13, kShown, kPenalty, {{5}}, {5}});
  context->AddWord({0, kEnds, 0, {{7}}, {}});

  //                                 4 pauses    5 of any speech 3 "a"    4 "e"       3 pauses
  MatrixScores::Matrix matrix = Say({7, 7, 7, 7, 6, 6, 6, 6, 6, 3, 3, 3, 4, 4, 4, 4, 7, 7, 7});
  // Sums from the start: totals[i][n] covers the frames before n, so that the difference of two
  // entries gives the cost of the frames between them.
  std::vector<std::uint32_t> totals[3] = {{0}, {0}, {0}};  // silence, reference, garbage
  for (std::size_t frame = 0; frame != matrix.size(); ++frame) {
    for (std::size_t i = 0; i != 3; ++i) {
      matrix[frame][i] = static_cast<Score>(15 + 5 * i + frame * (i + 3) % 11);
      totals[i].push_back(totals[i].back() + matrix[frame][i]);
    }
  }
  MatrixScores scores(matrix);
  const auto search = factory_.CreateDecoder(SetupFor(context, scores));
  testing::Decode(*search, scores);
  const Ref<IResult> result =
      factory_.CreateResultBuilder(CTXKIND_WORDPAIR, ResultType::NBest)->Build(*search, 3, 17);
  const NBestResult& found = *result->As<NBestResult>();
  ASSERT_EQ(found.GetNbrHypotheses(), 2u);
  const NBestHypothesis& best = found.BorrowHypothesis(0);
  // All 19 frames fit. The penalties of both words are in lmScore and not in the score.
  EXPECT_EQ(best.score, 19u * 20);
  EXPECT_EQ(best.lmScore, 2 * kPenalty);
  EXPECT_EQ(best.beginFrame, 9u);
  EXPECT_EQ(best.endFrame, 19u);
  // The five frames of any speech, 4 to 8, are left out: 19 - 5 = 14 frames remain, and the same
  // stretch is taken off the garbage totals. Of the 14, 4 + 3 are pauses.
  const std::uint32_t conf =
      Confidence_OfWordInContext({.score = 14 * 20,
                                  .frames = 14,
                                  .garbage = totals[2][19] - (totals[2][9] - totals[2][4]),
                                  .before = 4,
                                  .after = 3,
                                  .outerScore = 7 * 20},
                                 0, kScale, totals[0], totals[2], 19);
  EXPECT_EQ(best.conf, conf);
  EXPECT_TRUE(0 < conf && conf < 10000) << conf;
  ASSERT_EQ(best.items.size(), 2u);
  const std::uint32_t boundaries[] = {9, 12, 16};
  for (std::size_t i = 0; i != 2; ++i) {
    const std::uint32_t begin = boundaries[i], end = boundaries[i + 1];
    EXPECT_EQ(best.items[i].beginFrame, begin);
    EXPECT_EQ(best.items[i].endFrame, end);
    EXPECT_EQ(best.items[i].score, 20 * (end - begin));
    EXPECT_EQ(best.items[i].lmScore, kPenalty);
    EXPECT_EQ(best.items[i].conf,
              Confidence_OfSegment(0, kScale, totals[1], 20 * (end - begin), begin, end));
  }
  // Sentences are compared without the penalties of the best one.
  const NBestHypothesis& other = found.BorrowHypothesis(1);
  // Word 13 misses the seven frames of "a" and "e": 240 + 2100 + its own 40, less the 80 of the
  // best sentence, makes 2300.
  EXPECT_EQ(other.score, 12u * 20 + 7 * 300 + kPenalty - 2 * kPenalty);
  EXPECT_EQ(other.lmScore, kPenalty);
  EXPECT_LE(other.conf, best.conf);
}

TEST_F(WordPairSearchTest, EndsAfterEnoughSilence) {
  MakeModel(false);
  const auto unit = [&](int phone) { return static_cast<UnitId>(firstUnit_ + phone); };
  const auto context = NewRef<WordPairContext>(model_, 1u);
  context->AddWord({1, kShown, 0, {{unit(0)}}, {1}});
  context->AddWord({0, kEnds, 0, {{unit(7)}}, {0}});
  context->Config().SetParam(ZR_CTX_PARAM_MAXDURATION, 30);
  // Somebody goes on after the first pause.
  MatrixScores scores(Say(
      {unit(0), unit(7), unit(7), unit(0), unit(0), unit(7), unit(7), unit(7), unit(7), unit(7)}));
  WordPairDP search(SetupFor(context, scores));
  // The second round shows that a new start also resets the count of final frames.
  for (int utterance = 0; utterance != 2; ++utterance) {
    search.Start(0);
    std::string isFinished = search.IsFinished() ? "x" : ".";
    testing::ForEachStep(scores, 1, false, [&](std::uint32_t) {
      search.ProcessFrame();
      isFinished += search.IsFinished() ? "x" : ".";
    });
    // The first mark is from before the first frame. The pause of frames 1 and 2 is too short, and
    // speech in frame 3 sets the count back. From frame 5 on it goes 1, 2, 3, and in frame 8 it
    // gets to 4, more than the three frames that 30 makes here.
    EXPECT_EQ(isFinished, ".........xx");
  }
}

TEST(BeamControlTest, MovesTheBeamTowardsTheTarget) {
  BeamControl control;
  control.Start(2500, 1000);
  // Ten slots live for each unit of the beam.
  std::uint32_t nbrActive = 0;
  std::int32_t last = control.beam();
  for (std::uint32_t frame = 0; frame < 200; ++frame) {
    control.Adapt(nbrActive, frame);
    EXPECT_GE(control.beam(), last / 3);
    EXPECT_LE(control.beam(), 2500);
    last = control.beam();
    nbrActive = static_cast<std::uint32_t>(10 * last);
  }
  // With ten slots for each unit, the target is met at a beam of about 100.
  EXPECT_NEAR(nbrActive, 1000, 200);
  for (std::uint32_t frame = 0; frame < 200; ++frame) control.Adapt(5, 200 + frame);
  EXPECT_EQ(control.beam(), 2500);
  // The computed step is far larger, but Adapt() gives up no more than two thirds at once: 2500
  // becomes 833.
  control.Adapt(50000, 400);
  EXPECT_EQ(control.beam(), 2500 / 3) << "not less at once";

  // For each utterance it begins anew.
  BeamControl other;
  other.Start(2500, 100);
  control.Start(2500, 100);
  for (std::uint32_t frame = 0; frame < 30; ++frame) {
    // 20 is less than a quarter of the target, so nothing is recorded at first; from frame 5 on,
    // 500 starts the adapting. What `control` remembers from above must not show.
    const std::uint32_t nbrLive = frame < 5 ? 20 : 500;
    control.Adapt(nbrLive, frame);
    other.Adapt(nbrLive, frame);
    EXPECT_EQ(control.beam(), other.beam()) << frame;
  }
  // It waits a while, unless many live from the start.
  for (const std::uint32_t nbrLive : {25u, 500u}) {
    control.Start(2500, 100);
    // A quarter of the target is 25, and only more than that ends the waiting before frame 11.
    // With 500 the first call begins to record and the second one narrows the beam.
    for (std::uint32_t frame = 0; frame < 5; ++frame) control.Adapt(nbrLive, frame);
    EXPECT_EQ(control.beam() == 2500, nbrLive == 25);
  }
}

TEST(WordPairContextTest, ComputesTheSizeOfTheSearch) {
  // Makes one word for each count, with one unit and that many followers, each of which is word 0.
  // ComputeMaxActive() counts repeated followers as often as they occur.
  const auto maxActive = [](std::vector<std::size_t> nbrFollowers, ParamValue maxNBest) {
    const auto context = NewRef<WordPairContext>(nullptr, maxNBest);
    for (const std::size_t count : nbrFollowers) {
      context->AddWord({0, 0, 0, {{0}}, std::vector<std::uint32_t>(count)});
    }
    context->Config().UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
    return context->Config().GetParam(ZR_CTX_PARAM_MAXACTIVE);
  };
  // Nothing exceeds the least value: 3 units, 6 * 1, 50 * 2 / 3 = 33 and 2 * (25 + 3) = 56.
  EXPECT_EQ(maxActive({1, 1, 0}, 1), 100u);
  // Without words: 50 * 5, more than 150.
  EXPECT_EQ(maxActive({}, 5), 250u);
  // The mean number of followers decides: 50 * 90 / 3, against 6 * 90 = 540.
  EXPECT_EQ(maxActive({90, 0, 0}, 1), 1500u);
  // The number of results decides: 2 * (25 * 10 + 2).
  EXPECT_EQ(maxActive({6, 0}, 10), 504u);
  // 6 * 3000 and 50 * 3000 are both cut off at the limit.
  EXPECT_EQ(maxActive({3000}, 1), 10000u);
}

}  // namespace
}  // namespace tessal
