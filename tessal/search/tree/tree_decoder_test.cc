#include "tessal/search/tree/tree_decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <span>
#include <string>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/utterance/confidence.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/decoder_setup.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using testing::MatrixScores;
using testing::SetupFor;
using Matrix = MatrixScores::Matrix;
using Units = std::vector<UnitId>;

// A list whose tree is made of any units, whatever phones would give them.
class ListDouble final : public CtxDouble, public ITreeCtx, private IWordPronunciations {
 public:
  explicit ListDouble(Ref<AcMod> model, const Units& root)
      : CtxDouble(CTXKIND_TREE, std::move(model)), tree_(dictionary_.AddUnitSequence(root)) {
    for (const auto& [id, value] :
         std::map<ParamId, ParamValue>{{kTreeKeepsRoot, 0},
                                       {kTreeCollectsWordEnds, 0},
                                       {kTreeAdaptiveShare, 95},
                                       {kTreeAdaptiveDivisor, 100000},
                                       {kTreeAdaptiveMinStep, static_cast<ParamValue>(-50)},
                                       {kTreeAdaptiveCeiling, 15000}}) {
      params().AddPrivateParam(id, value, ParameterCheck_NoCheck);
    }
  }

  // One way to say a word.
  void Add(std::uint32_t word, const std::vector<Units>& phones) {
    tree_.Add(word, phones, dictionary_);
  }

  const HMMDict& GetHmmDict() const override { return dictionary_; }
  const WordTree& GetTree() const override { return tree_; }
  const IWordPronunciations& GetPronunciations() const override { return *this; }
  std::uint32_t GetStartWord() const override { return 0; }
  std::uint32_t GetEndWord() const override { return 0; }

 private:
  struct Tree : WordTree {
    using WordTree::WordTree;
    void Add(std::uint32_t word, const std::vector<Units>& phones, HMMDict& dictionary) {
      NodeId node = PrefixTree::kRoot;
      for (const Units& units : phones) {
        const PrefixTree::EntryId entry = dictionary.AddUnitSequence(units);
        const NodeId known = nodes_.FindChild(node, entry);
        node = known != PrefixTree::kNoNode ? known : nodes_.AddChild(node, entry);
      }
      nodes_.AddChild(node, kLeafEntry, word);
    }
  };

  std::uint32_t GetNbrWords() const override { return 0; }
  std::pair<std::uint32_t, std::uint32_t> GetRange(std::uint32_t) const override { return {}; }
  TranscriptionType Fetch(std::uint32_t, std::vector<std::uint16_t>&) const override { return {}; }
  void* QueryInterfaceById(InterfaceId id) override {
    return id == ITreeCtx::kInterfaceId ? static_cast<ITreeCtx*>(this) : nullptr;
  }

  HMMDict dictionary_{nullptr};
  Tree tree_;
};

constexpr std::int64_t kNever = 1'000'000'000;

// What it costs at least to say the units one after the other in all of the frames, each in one
// frame or more. `mayLackFirst`: the first one may have none.
std::int64_t CostOf(const Units& units, std::span<const std::vector<Score>> frames,
                    bool mayLackFirst = false) {
  std::vector<std::int64_t> costs(units.size() + 1, kNever);  // by the number of units begun
  costs[mayLackFirst ? 1 : 0] = 0;
  for (const std::vector<Score>& frame : frames) {
    for (std::size_t k = units.size(); k > 0; --k) {
      costs[k] = std::min(costs[k], costs[k - 1]) + frame[units[k - 1]];
    }
    costs[0] = kNever;
  }
  return std::min(costs.back(), kNever);
}

class TreeSearchTest : public ::testing::Test {
 protected:
  static constexpr std::uint32_t kNbrStates = 12;

  void SetUp() override {
    spec_.nbrDirectStates = kNbrStates - 1;
    spec_.confidenceScale = 500;  // of other searches
    mixtures_.FillIn(spec_);
    model_ = authoring::LoadModel(spec_);
  }

  authoring::ModelSpec spec_;
  authoring::RandomMixtures mixtures_{1, kNbrStates - 1, 1, 24};
  Ref<AcMod> model_;
};

// Each word is searched alone: all begins and ends are tried.
TEST_F(TreeSearchTest, EveryWordCostsWhatItCostsAlone) {
  for (std::uint32_t seed = 0; seed < 300 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    const auto below = [&](std::size_t limit) { return random() % limit; };
    const auto unitsOf = [&](std::size_t limit, std::size_t most) {
      Units units(1 + below(most));
      for (UnitId& unit : units) unit = static_cast<UnitId>(below(limit));
      return units;
    };
    const Units root = unitsOf(kNbrStates, 3);
    const auto list = NewRef<ListDouble>(model_, root);
    list->Config().SetParam(ZR_CTX_PARAM_BEAM, 10000);
    std::map<std::uint32_t, std::vector<Units>> words;  // all ways to say them
    for (std::uint32_t word = 0; word < 12; ++word) {
      for (std::size_t n = 1 + below(2); n > 0; --n) {
        std::vector<Units> phones(1 + below(4));
        Units all;
        for (Units& phone : phones) {
          phone = unitsOf(3, 3);  // many begin alike
          all.insert(all.end(), phone.begin(), phone.end());
        }
        list->Add(word, phones);
        words[word].push_back(all);
      }
    }
    Matrix matrix(6 + below(16));
    for (auto& row : matrix) {
      for (std::uint32_t i = 0; i < kNbrStates; ++i) row.push_back(static_cast<Score>(below(200)));
    }

    MatrixScores scores(matrix, 3);
    TreeDP search(SetupFor(list, scores));
    // What was searched before must not matter.
    for (int round = 0; round < 2; ++round) testing::Decode(search, scores);
    const std::vector<TreeWordEnd> heard = search.FetchLive();
    EXPECT_TRUE(std::ranges::is_sorted(heard, {}, &TreeWordEnd::score));

    const std::span frames(matrix);
    const auto partCost = [&](const Units& units, std::size_t begin, std::size_t end) {
      return CostOf(units, frames.subspan(begin, end - begin));
    };
    std::map<std::uint32_t, std::int64_t> exact;
    for (const auto& [word, ways] : words) {
      const auto found = std::ranges::find(heard, word, &TreeWordEnd::value);
      std::int64_t best = kNever;
      bool isAtItsTimes = false;
      for (std::size_t begin = 0; begin < frames.size(); ++begin) {
        const std::int64_t before = CostOf(root, frames.first(begin), true);
        for (std::size_t end = begin + 1; end < frames.size(); ++end) {
          const std::int64_t behind = partCost(root, end, frames.size());
          for (const Units& units : ways) {
            const std::int64_t cost = partCost(units, begin, end);
            best = std::min(best, before + cost + behind);
            isAtItsTimes |= found != heard.end() && found->begin == begin && found->end == end &&
                            found->cost == cost && found->score == before + cost + behind;
          }
        }
      }
      if (best == kNever) {
        EXPECT_EQ(found, heard.end());
        continue;
      }
      ASSERT_NE(found, heard.end()) << word;
      EXPECT_EQ(found->score, best) << word;
      EXPECT_TRUE(isAtItsTimes) << word << " [" << found->begin << ',' << found->end << ')';
      exact[word] = best;
    }
    EXPECT_EQ(heard.size(), exact.size());

    // A narrow search may lose words, and finds no better way.
    for (const auto& [beam, maxActive] : {std::pair{0u, 50000u}, {10000u, 5u}}) {
      list->Config().SetParam(ZR_CTX_PARAM_BEAM, beam);
      list->params().SetParam(ZR_CTX_PARAM_MAXACTIVE, maxActive);
      testing::Decode(search, scores);
      for (const TreeWordEnd& end : search.FetchLive()) EXPECT_GE(end.score, exact[end.value]);
    }
  }
}

// Somebody says a sentence in which some words are of the list, one of them twice in a row:
//
//   frames   0    36       52       68    100      116      132   150
//                 | ab     | ac     |     | ab     | ab     |
TEST_F(TreeSearchTest, HearsWordsWithinASentence) {
  constexpr UnitId kGarbage = 0, kA = 1, kB = 2, kC = 3, kAnySpeech = 11;
  const auto list = NewRef<ListDouble>(model_, Units{kAnySpeech});
  list->Add(7, {{kA}, {kB}});
  list->Add(8, {{kA}, {kC}});
  list->Add(9, {{kB}, {kC}});
  Matrix matrix(150, std::vector<Score>(kNbrStates, 1500));
  for (auto& row : matrix) row[kAnySpeech] = 100, row[kGarbage] = 60;
  const auto say = [&](std::size_t begin, UnitId first, UnitId second) {
    for (std::size_t i = 0; i < 8; ++i)
      matrix[begin + i][first] = matrix[begin + 8 + i][second] = 20;
  };
  say(36, kA, kB);
  say(52, kA, kC);
  say(100, kA, kB);
  say(116, kA, kB);
  MatrixScores scores(matrix);
  SearchFactory factory;
  const auto search = factory.CreateDecoder(SetupFor(list, scores));
  const auto hear = [&](std::uint32_t count) {
    testing::Decode(*search, scores);
    std::string text;
    // A result may be asked for again.
    for (int i = 0; i < 2; ++i) {
      const Ref<IResult> result =
          factory.CreateResultBuilder(CTXKIND_TREE, ResultType::NBest)->Build(*search, count, 120);
      const auto& nBest = *result->As<NBestResult>();
      text.clear();
      for (std::size_t n = 0; n < nBest.GetNbrHypotheses(); ++n) {
        const NBestHypothesis& hypothesis = nBest.BorrowHypothesis(n);
        const NBestItem& item = hypothesis.items.at(0);
        text += std::to_string(item.label) + "[" + std::to_string(item.beginFrame) + "," +
                std::to_string(item.endFrame) + ")" + std::to_string(item.score) + "/" +
                std::to_string(hypothesis.score) + " ";
        EXPECT_EQ(hypothesis.endFrame, 120u);
        // Better than garbage by 40 in each frame.
        EXPECT_EQ(item.conf, Confidence_FromScoreDiff(-40 * 16));
        EXPECT_EQ(hypothesis.conf, item.conf);
      }
    }
    return text;
  };
  list->Config().SetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, 10);
  EXPECT_EQ(hear(1), "7[36,52)320/13720 ") << "one entry of the list";

  list->Config().SetParam(kTreeCollectsWordEnds, 1);
  EXPECT_EQ(hear(10),
            "7[36,52)320/13720 8[52,68)320/13720 7[100,116)320/13720 7[116,132)320/13720 ");
  EXPECT_EQ(hear(2), "7[36,52)320/13720 7[100,116)320/13720 ") << "one of each stretch";
}

// Words so short that none of them is far better than the speech round them.
TEST_F(TreeSearchTest, HearsAShortWordEachTime) {
  constexpr UnitId kA = 1, kB = 2, kC = 3, kAnySpeech = 11;
  const auto list = NewRef<ListDouble>(model_, Units{kAnySpeech});
  list->Add(7, {{kA}, {kB}});
  list->Add(8, {{kC}});
  list->Config().SetParam(kTreeCollectsWordEnds, 1);
  for (std::size_t pause = 0; pause != 30; ++pause) {
    Matrix matrix(100, std::vector<Score>(kNbrStates, 300));
    for (auto& row : matrix) row[kAnySpeech] = 100;
    const std::size_t begins[] = {15, 23 + pause};
    for (const std::size_t begin : begins) {
      for (std::size_t i = 0; i != 8; ++i) matrix[begin + i][i < 4 ? kA : kB] = 40;
    }
    MatrixScores scores(matrix);
    TreeDP search(SetupFor(list, scores));
    testing::Decode(search, scores);
    const std::vector<TreeWordEnd> heard = search.FetchBest(5);
    ASSERT_GE(heard.size(), 2u) << pause;
    for (std::size_t i = 0; i != 2; ++i) {
      EXPECT_EQ(heard[i].value, 7u) << pause;
      EXPECT_EQ(heard[i].begin, begins[i]) << pause;
      EXPECT_EQ(heard[i].end, begins[i] + 8) << pause;
    }
    // Perhaps the other word was meant, but this one is there already.
    for (std::size_t i = 2; i != heard.size(); ++i) EXPECT_EQ(heard[i].value, 8u) << pause;
  }
}

// While nobody speaks, only the beginnings of words are searched, unless a word was begun: there are
// pauses in words, too. What was before the utterance doesn't count.
TEST_F(TreeSearchTest, IsNarrowInPauses) {
  const auto list = NewRef<ListDouble>(model_, Units{0});
  std::mt19937 random(testing::Seed(1));
  for (std::uint32_t word = 0; word < 500; ++word) {
    std::vector<Units> phones;
    for (int i = 0; i < 6; ++i) phones.push_back({static_cast<UnitId>(1 + random() % 9)});
    list->Add(word, phones);
  }
  MatrixScores scores(Matrix(1, {0}));
  DecoderSetup setup = SetupFor(list, scores);
  for (const auto& [isSpeech, isInWord] :
       {std::pair(std::byte{0}, false), {std::byte{1}, false}, {std::byte{0}, true}}) {
    constexpr std::uint32_t kFirst = 8;
    Matrix matrix(kFirst + 8, std::vector<Score>(kNbrStates, 100));
    for (auto& row : matrix) row[0] = isInWord ? 200 : 10;
    scores = MatrixScores(matrix);
    // Behind the features stands whether somebody speaks.
    const std::uint32_t flag = model_->GetHeader().featureDim * model_->GetHeader().nnElementSize;
    FrameArray frames(flag + 1, std::pmr::new_delete_resource());
    for (std::uint32_t i = 0; i < scores.nbrFrames(); ++i) {
      frames.Append()[flag] = i < kFirst ? isSpeech ^ std::byte{1} : isSpeech;
    }
    setup.frames = &frames;
    TreeDP search(setup);
    search.Start(kFirst);
    testing::ForEachStep(scores, 1, false, [&](std::uint32_t frame) {
      if (frame >= kFirst) search.ProcessFrame();
    });
    const std::size_t nbrBeginnings = 1 + 9 + 81;
    if (isSpeech == std::byte{0} && !isInWord) {
      EXPECT_LE(search.GetNbrLive(), nbrBeginnings + 10);
    } else {
      EXPECT_GT(search.GetNbrLive(), 1000u);
    }
  }
}

// In sound that fits nothing, all paths cost the same. The search neither follows them all nor
// forgets that a word may still come.
TEST_F(TreeSearchTest, WaitsForTheWordInNoise) {
  const auto list = NewRef<ListDouble>(model_, Units{0});
  std::mt19937 random(testing::Seed(1));
  std::vector<std::vector<Units>> words(3000);
  for (std::uint32_t word = 0; word < words.size(); ++word) {
    // None follows itself: "112" would sound like "122".
    UnitId unit = 1;
    for (int i = 0; i < 6; ++i) {
      unit = static_cast<UnitId>(1 + (unit + random() % 8) % 9);
      words[word].push_back({unit});
    }
    list->Add(word, words[word]);
  }
  constexpr std::uint32_t kLimit = 500;
  list->params().SetParam(ZR_CTX_PARAM_MAXACTIVE, kLimit);
  for (const std::uint32_t spread : {1, 800}) {  // of the loudness
    SCOPED_TRACE(spread);
    Matrix matrix;
    while (matrix.size() != 30) {
      matrix.emplace_back(kNbrStates, static_cast<Score>(1000 + random() % spread));
    }
    const auto say = [&](UnitId unit) {
      for (int i = 0; i < 3; ++i) matrix.emplace_back(kNbrStates, Score{300})[unit] = 10;
    };
    say(0);
    for (const Units& units : words[1234]) say(units[0]);
    say(0);
    MatrixScores scores(matrix);
    TreeDP search(SetupFor(list, scores));
    search.Start(0);
    testing::ForEachStep(scores, 1, false, [&](std::uint32_t frame) {
      search.ProcessFrame();
      EXPECT_LE(search.GetNbrLive(), 2 * kLimit) << frame;
    });
    ASSERT_FALSE(search.FetchBest(1).empty());
    // Others may sound the same.
    EXPECT_EQ(words[search.FetchBest(1)[0].value], words[1234]);
  }
}

TEST_F(TreeSearchTest, HearsOneOfTooManyWordsThatSoundAlike) {
  const auto list = NewRef<ListDouble>(model_, Units{0});
  for (std::uint32_t word = 0; word < 3000; ++word) list->Add(word, {{1}, {2}, {3}});
  list->params().SetParam(ZR_CTX_PARAM_MAXACTIVE, 500);
  std::mt19937 random(testing::Seed(1));
  Matrix matrix;
  for (const UnitId unit : {0, 0, 1, 1, 2, 2, 3, 3, 0, 0, 0, 0}) {
    for (int i = 0; i < 3; ++i) {
      const auto noise = static_cast<Score>(random() % 400);
      matrix.emplace_back(kNbrStates, static_cast<Score>(noise + 100))[unit] = noise;
    }
  }
  MatrixScores scores(matrix);
  TreeDP search(SetupFor(list, scores));
  testing::Decode(search, scores);
  EXPECT_FALSE(search.FetchBest(1).empty());
}

TEST_F(TreeSearchTest, EndsBehindAWord) {
  const auto list = NewRef<ListDouble>(model_, Units{0});
  list->Add(0, {{1}});
  list->Add(1, {{1}, {2}, {3}});
  list->Config().SetParam(ZR_CTX_PARAM_MAXDURATION, 30);
  MatrixScores scores(Matrix(1, {0}));
  TreeDP search(SetupFor(list, scores));
  // Unit 2 is nearly as silent as a pause, so the first word may go on.
  for (const auto& [said, nbrExpected] :
       {std::pair("0011000000", 4u + 3), {"00110033000000", 8u + 3}, {"0011000000", 4u + 3}}) {
    SCOPED_TRACE(said);
    Matrix matrix;
    for (const char* unit = said; *unit != 0; ++unit) {
      matrix.emplace_back(kNbrStates, Score{500})[static_cast<std::size_t>(*unit - '0')] = 10;
      if (*unit == '0') matrix.back()[2] = 12;
    }
    scores = MatrixScores(matrix);
    search.Start(0);
    std::uint32_t nbrFrames = 0;
    testing::ForEachStep(scores, 1, false, [&](std::uint32_t) {
      if (search.IsFinished()) return;
      search.ProcessFrame();
      ++nbrFrames;
    });
    EXPECT_EQ(nbrFrames, nbrExpected) << "30 ms of silence";
  }
}

// What says that nobody spoke is as fine as scores were before they were shifted.
TEST_F(TreeSearchTest, ComparesScoresWithFinerOnes) {
  spec_.scoreShift = 2;
  const auto list = NewRef<ListDouble>(authoring::LoadModel(spec_), Units{0});
  list->Add(0, {{1}});
  Matrix matrix(6, std::vector<Score>(kNbrStates, 500));
  for (std::size_t i = 0; i < matrix.size(); ++i) matrix[i][i / 2 == 1 ? 1 : 0] = 10;
  MatrixScores scores(matrix);
  TreeDP search(SetupFor(list, scores));
  testing::Decode(search, scores);
  const Ref<IResult> result = SearchFactory()
                                  .CreateResultBuilder(CTXKIND_TREE, ResultType::NBest)
                                  ->Build(search, 1, kNoFrame);
  auto& words = *result->As<NBestResult>();
  words.UpdateIsSpeech(4 * 60 - 1);
  EXPECT_EQ(words.GetStatus(), NBestResult::Status::NotSpeech);
  words.UpdateIsSpeech(4 * 60);
  EXPECT_EQ(words.GetStatus(), NBestResult::Status::Normal);
}

// A word that is worse than the root counts until one was clearly heard, each time.
TEST_F(TreeSearchTest, IsUnsureAgainInTheNextUtterance) {
  const auto list = NewRef<ListDouble>(model_, Units{0});
  list->Add(0, {{1}});
  list->Config().SetParam(kTreeCollectsWordEnds, 1);
  Matrix matrix(60, std::vector<Score>(kNbrStates, 300));
  for (std::size_t i = 0; i < matrix.size(); ++i) matrix[i][i < 30 ? 0 : 1] = 10;
  MatrixScores scores(matrix);
  TreeDP search(SetupFor(list, scores));
  for (const std::uint32_t nbrFrames : {20u, 60u, 20u}) {
    search.Start(0);
    testing::ForEachStep(scores, 1, false, [&](std::uint32_t frame) {
      if (frame < nbrFrames) search.ProcessFrame();
    });
    EXPECT_EQ(search.FetchBest(10).size(), 1u);
  }
}

TEST_F(TreeSearchTest, StartsAgainAfterMemoryRanOut) {
  const auto list = NewRef<ListDouble>(model_, Units{0});
  for (std::uint32_t word = 0; word < 9; ++word) {
    list->Add(word, {{static_cast<UnitId>(1 + word)}, {static_cast<UnitId>(9 - word)}});
  }
  list->Config().SetParam(kTreeCollectsWordEnds, 1);
  Matrix matrix(60, std::vector<Score>(kNbrStates, 300));
  for (std::size_t i = 0; i < matrix.size(); ++i) matrix[i][i % 20 < 10 ? 3 : 7] = 10;
  MatrixScores scores(matrix);
  const DecoderSetup setup = SetupFor(list, scores);
  const std::size_t before = testing::GlobalAllocations();
  TreeDP(setup).Start(0);
  if (testing::GlobalAllocations() == before) GTEST_SKIP() << "Allocations aren't counted here";
  std::size_t nbrFailures = 0;
  for (bool hasFailed = true; hasFailed; ++nbrFailures) {
    SCOPED_TRACE(nbrFailures);
    TreeDP search(setup);
    testing::FailGlobalAfter(nbrFailures);
    try {
      testing::Decode(search, scores);
      hasFailed = false;
    } catch (const std::bad_alloc&) {
    }
    testing::FailGlobalAfter(SIZE_MAX);
    testing::Decode(search, scores);
    ASSERT_EQ(search.FetchBest(10).size(), 5u);
  }
  EXPECT_GT(nbrFailures, 10u);
}

// The judge sorts all words anew for each decision.
TEST(TreeWordEndsTest, GivesEachStretchItsShare) {
  const auto cost = [](std::int64_t score) { return TreeWordEnd{0, 0, 0, 0, score}; };
  TreeWordEnds ends;  // for all utterances
  const auto keep = [&](std::uint32_t count, std::vector<std::vector<std::int64_t>> stretches) {
    ends.Start(count);
    std::uint32_t word = 0;
    for (const auto& stretch : stretches) {
      ends.BeginStretch();
      for (const std::int64_t score : stretch) {
        TreeWordEnd end = cost(score);
        end.value = word++;
        ends.Add(end);
      }
      ends.EndStretch();
    }
    std::string text;
    for (const TreeWordEnd& end : ends.Fetch(100, 1000)) text += std::to_string(end.score) + " ";
    return text;
  };
  EXPECT_EQ(keep(3, {{-9, -8, -7, -6}}), "991 992 993 ");
  EXPECT_EQ(keep(3, {{-9, -8, -7}, {}, {-1, -2}}), "991 998 992 ");
  // More stretches than words that may stay.
  EXPECT_EQ(keep(2, {{-1}, {-5}, {-3}, {-4}}), "995 996 ");
}

TEST(TreeWordEndsTest, KeepsTheBetterOfTwoEndsOfAWord) {
  TreeWordEnds ends;
  ends.Start(5);
  ends.BeginStretch();
  ends.Add({1, 10, 20, 0, -50});
  ends.Add({1, 11, 20, 0, -40});
  ends.EndStretch();
  ends.BeginStretch();
  ends.Add({1, 10, 25, 0, -60});
  ends.Add({1, 11, 25, 0, -30});
  ends.EndStretch();
  std::string text;
  for (const TreeWordEnd& end : ends.Fetch(5, 0)) {
    text += std::to_string(end.begin) + "-" + std::to_string(end.end) + " ";
  }
  EXPECT_EQ(text, "10-25 11-20 ");
}

// A better end brings its word into the latest stretch, and leaves its place to the next best one.
TEST(TreeWordEndsTest, MovesWordsToWhereTheyEndBest) {
  TreeWordEnds ends;
  ends.Start(5);
  const std::vector<TreeWordEnd> stretches[] = {
      {{4, 0, 5, 0, -10}},
      {{1, 10, 20, 0, -50}, {2, 10, 20, 0, -45}, {3, 10, 20, 0, -44}},
      {{1, 10, 30, 0, -60}}};
  for (const std::vector<TreeWordEnd>& stretch : stretches) {
    ends.BeginStretch();
    for (const TreeWordEnd& end : stretch) ends.Add(end);
    ends.EndStretch();
  }
  std::string text;
  for (const TreeWordEnd& end : ends.Fetch(5, 0)) text += std::to_string(end.value) + " ";
  EXPECT_EQ(text, "1 2 4 3 ");
}

}  // namespace
}  // namespace tessal
