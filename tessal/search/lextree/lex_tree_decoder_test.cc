/*
 * Runs the lexical-tree search on small grammars with made-up frame costs and checks what it
 * hears, how many paths it follows and what it keeps. The first two tests also write each random
 * grammar as an FST and let a separate reference search find the cheapest path, so the expected
 * costs don't come from the code under test. Grammars are built with MakeLexTree, settings go onto
 * the context, and the search is made from SetupFor with a score matrix. Then Decode runs a whole
 * utterance, or Start and ProcessFrame are called step by step, before FetchBest. Scores are
 * costs: lower is better.
 */
#include "tessal/search/lextree/lex_tree_decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <span>
#include <string>

#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/decoder_setup.h"
#include "tessal/testing/hear.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/reference_search.h"
#include "tessal/testing/seed.h"
#include "tessal/testing/spelled_letters.h"

namespace tessal {
namespace {

using authoring::GrammarSpec;
using testing::MatrixScores;
using testing::SetupFor;

// Six words named p to u get one or two pronunciations of one to three phones out of a, b and c,
// and one to eight phrases join one to three of them. Only 3 + 9 + 27 = 39 pronunciations are
// possible, so words that sound alike or begin alike are common, and repeated phrases can occur.
GrammarSpec MakeRandomGrammar(std::mt19937& random) {
  const auto below = [&](std::size_t limit) { return random() % limit; };
  GrammarSpec spec;
  for (int i = 0; i < 6; ++i) {
    authoring::GrammarWord word{std::string(1, static_cast<char>('p' + i)), {}};
    for (std::size_t n = 1 + below(2); n > 0; --n) {
      std::string& phones = word.pronunciations.emplace_back();
      for (std::size_t k = 1 + below(3); k > 0; --k) phones += static_cast<char>('a' + below(3));
    }
    spec.words.push_back(word);
  }
  for (std::size_t i = 1 + below(8); i > 0; --i) {
    std::string& phrase = spec.phrases.emplace_back();
    for (std::size_t k = 1 + below(3); k > 0; --k) {
      // The space follows each word, the last one too: a phrase of two words reads "p r ".
      phrase += spec.words[below(spec.words.size())].text + " ";
    }
  }
  spec.isLoop = below(2) == 0;
  return spec;
}

// The reference side counts nodes from one, so node 4 is passed as 5. The frames stay as they are,
// which lets FindCostOf price a sentence with the very word boundaries that the search reported.
std::vector<testing::ReferenceWord> WordsOf(const LexTreeSentence& sentence) {
  std::vector<testing::ReferenceWord> words;
  for (const LexTreeSentence::Word& word : sentence.words) {
    words.push_back({word.node + 1, word.begin, word.end});
  }
  return words;
}

// Everything is tried, and nothing beats what the search has found.
TEST(LexTreeSearchTest, FindsTheBestSentence) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abc");
  // The loop ends after the first seed that fails, and the trace then names that seed.
  for (std::uint32_t seed = 0; seed < 300 && !::testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    const auto ctx = authoring::MakeLexTree(model, MakeRandomGrammar(random),
                                            static_cast<std::uint16_t>(seed % 7));
    // There are at most 24 frames with costs up to 199, so the frame costs of two paths differ by
    // no more than 24 * 199 = 4776. That is well inside this beam.
    ctx->Config().SetParam(ZR_CTX_PARAM_BEAM, 10000);
    ctx->Params().SetParam(kLexTreeFixedQuota, 1);
    // Even seeds look ahead with depth 20, odd ones with 0, 1 or 2. The expected costs are the
    // same for all of them: the depth may change the work, but not the result.
    ctx->Params().SetParam(kLexTreeLookaheadDepth, seed % 2 == 0 ? 20 : random() % 3);
    MatrixScores::Matrix matrix(5 + random() % 20);
    for (auto& row : matrix) {
      for (std::uint32_t i = 0; i < model->GetHeader().NbrStates(); ++i) {
        row.push_back(static_cast<Score>(random() % 200));
      }
    }
    // The same penalty goes into the FST and into costOf below; otherwise the two costs couldn't
    // be compared.
    const fst::Weight penalty =
        static_cast<fst::Weight>(ctx->Config().GetParam(ZR_LISTCTX_PARAM_WORDPENALTY));
    const authoring::LexTreeFst fst = authoring::WriteAsFst(*ctx, *model, penalty);
    const testing::ReferencePath best =
        testing::FindBestPath(*fst.network, *fst.dictionary, matrix);
    MatrixScores scores(matrix, 3);
    LexTreeDP search(SetupFor(ctx, scores));
    // What was searched before must not matter.
    for (int round = 0; round < 2; ++round) {
      testing::Decode(search, scores);
      const std::vector<LexTreeSentence> heard = search.FetchBest(10);
      // A short matrix may leave no room for any phrase. Then the reference finds no way, and the
      // search has to return nothing rather than half a sentence.
      ASSERT_EQ(heard.empty(), best.cost == testing::kNoWay);
      if (heard.empty()) continue;
      // A score lacks the penalty for all words but one of the best sentence. If that has three
      // words and the penalty is 50, a score of 700 stands for a cost of 700 + 2 * 50 = 800. The
      // alternatives get the same amount added whatever their own length, so sorting by score also
      // sorts by cost.
      const auto costOf = [&](const LexTreeSentence& sentence) {
        return sentence.score + penalty * (std::int64_t(heard[0].words.size()) - 1);
      };
      EXPECT_EQ(costOf(heard[0]), best.cost);
      EXPECT_TRUE(std::ranges::is_sorted(heard, {}, &LexTreeSentence::score));
      for (const LexTreeSentence& sentence : heard) {
        // Alternatives must be priced correctly as well: each one is compared with the reference
        // cost of exactly its words and times.
        EXPECT_EQ(costOf(sentence),
                  testing::FindCostOf(*fst.network, *fst.dictionary, matrix, WordsOf(sentence)));
      }
    }

    // A narrow search may lose the best sentence, and finds no better one.
    ctx->Params().SetParam(kLexTreeFixedQuota, 0);
    // Each setting gets a random value, the extremes 0 and 0xFFFFFFFF among them. No value may
    // break the search or make it report a cost below the reference.
    for (const ParamId id : {kLexTreeEvenShare, kLexTreeOddShare, kLexTreeOddMinimum,
                             kLexTreeEvenMinimum, kLexTreeInstanceFloor, kLexTreeGroupShare}) {
      constexpr ParamValue kSettings[] = {0, 1, 50, 100, 101, 150, 200, 0xFFFFFFFF};
      ctx->Params().SetParam(id, kSettings[random() % std::size(kSettings)]);
    }
    for (const ParamValue beam : {0u, 10000u}) {
      ctx->Config().SetParam(ZR_CTX_PARAM_BEAM, beam);
      ctx->Config().SetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, 1);
      testing::Decode(search, scores);
      for (const LexTreeSentence& sentence : search.FetchBest(10)) {
        // Finding nothing is allowed here, and the loop then checks nothing. Here the penalty is
        // added by the length of the sentence itself, not by that of the first one.
        EXPECT_GE(sentence.score + penalty * (std::int64_t(sentence.words.size()) - 1), best.cost);
      }
    }
  }
}

// The same search hears a grammar whose phrases come and go, and whose rules are switched. Some
// utterances are given up half way.
TEST(LexTreeSearchTest, HearsWhatChangedSinceTheLastUtterance) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abc");
  const RuleDef rule{"grammar", "phrases"};
  // Counts the utterances in which something was heard, out of 50 * 12 = 600 at most. Without the
  // check at the end, the test would also pass if the grammars were empty nearly all the time.
  int nbrHeard = 0;
  for (std::uint32_t seed = 0; seed < 50 && !::testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    const auto ctx = authoring::MakeLexTree(model, MakeRandomGrammar(random));
    ctx->Config().SetParam(ZR_CTX_PARAM_BEAM, 10000);
    ctx->Params().SetParam(kLexTreeFixedQuota, 1);
    const auto penalty =
        static_cast<fst::Weight>(ctx->Config().GetParam(ZR_LISTCTX_PARAM_WORDPENALTY));
    // The search is tied to this object, so each utterance assigns its matrix to it instead of
    // making another one. The 30 rows only stand in until then; an utterance has 1 to 20.
    MatrixScores scores(MatrixScores::Matrix(30, {0}));
    LexTreeDP search(SetupFor(ctx, scores));
    for (int utterance = 0; utterance < 12; ++utterance) {
      // The elements in braces are evaluated from left to right, so the two random phones are
      // drawn in a fixed order.
      const std::string phones{static_cast<char>('a' + random() % 3),
                               static_cast<char>('a' + random() % 3)};
      const TranscriptionItem item{TranscriptionType::Text, phones, {}};
      // The phrase has no word, one word or the same word twice. It refers to item, which
      // therefore has to live until the grammar has been changed below.
      const std::vector<LexTreeWord> phrase(random() % 3, {"new", 1, {&item, 1}});
      // Four of the six numbers clear, remove, deactivate or activate; the other two both add, so
      // that the grammar doesn't run dry.
      switch (random() % 6) {
        case 0:
          ctx->ClearRule(rule);
          break;
        case 1:
          // The phrase may never have been added, as in the first utterance. Removing it must do
          // no harm then.
          ctx->RemoveWords(rule, phrase, true);
          break;
        case 2:
          ctx->DeactivateAllRules();
          break;
        case 3:
          ctx->ActivateAllRules();
          break;
        default:
          ctx->AddWords(rule, phrase);
      }
      MatrixScores::Matrix matrix(1 + random() % 20);
      for (auto& row : matrix) {
        for (std::uint32_t i = 0; i < model->GetHeader().NbrStates(); ++i) {
          row.push_back(static_cast<Score>(random() % 200));
        }
      }
      scores = MatrixScores(matrix);
      // About every fourth time, an utterance is started and left after one frame. Decode then
      // begins the next one without a release in between, and nothing of the abandoned frame may
      // show in the result.
      if (random() % 4 == 0) {
        search.Start(0);
        scores.SetFrameFeatures({});
        search.ProcessFrame();
      }
      testing::Decode(search, scores);
      // Written after the change, so that the reference searches the same phrases and active rules
      // as the search did.
      const authoring::LexTreeFst fst = authoring::WriteAsFst(*ctx, *model, penalty);
      const std::int64_t best = testing::FindBestPath(*fst.network, *fst.dictionary, matrix).cost;
      const std::vector<LexTreeSentence> heard = search.FetchBest(1);
      ASSERT_EQ(heard.empty(), best == testing::kNoWay) << utterance;
      // Until its data is released, the search holds the grammar, even though the utterance is
      // over and its result was fetched. Rules can't be switched in that time.
      EXPECT_THROW(ctx->ActivateAllRules(), StateError);
      // This comes before the check for an empty result. If it were skipped there, the next change
      // of the grammar would throw.
      search.ReleaseSearchData();
      if (heard.empty()) continue;
      ++nbrHeard;
      EXPECT_EQ(heard[0].score + penalty * (std::int64_t(heard[0].words.size()) - 1), best);
    }
  }
  EXPECT_GT(nbrHeard, 100);
}

// Runs the same utterance again and again, letting one more allocation succeed each time, until a
// run gets through. So each allocation in Start and ProcessFrame fails once, and after each
// failure the same search must still decode the utterance to the score of an undisturbed run.
TEST(LexTreeSearchTest, StartsAgainAfterMemoryRanOut) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abc");
  std::mt19937 random(testing::Seed(1));
  const auto ctx = authoring::MakeLexTree(model, MakeRandomGrammar(random));
  MatrixScores::Matrix matrix(30);
  for (auto& row : matrix) {
    for (std::uint32_t i = 0; i < model->GetHeader().NbrStates(); ++i) {
      row.push_back(static_cast<Score>(random() % 200));
    }
  }
  MatrixScores scores(matrix);
  const DecoderSetup setup = SetupFor(ctx, scores);
  const std::size_t before = testing::GlobalAllocations();
  LexTreeDP good(setup);
  testing::Decode(good, scores);
  // If a whole utterance doesn't move the counter, allocations can't be made to fail either, and
  // the loop below would prove nothing.
  if (testing::GlobalAllocations() == before) GTEST_SKIP() << "Allocations aren't counted here";
  const std::int64_t score = good.FetchBest(1).at(0).score;
  // Otherwise this search would still hold the grammar, and ActivateAllRules below would throw for
  // the wrong reason.
  good.ReleaseSearchData();
  std::size_t nbrFailures = 0;
  for (bool hasFailed = true; hasFailed; ++nbrFailures) {
    SCOPED_TRACE(nbrFailures);
    // Made before the failures are switched on, so that only Start and ProcessFrame run out of
    // memory, not the constructor.
    LexTreeDP search(setup);
    bool hasStarted = false;
    testing::FailGlobalAfter(nbrFailures);
    try {
      search.Start(0);
      hasStarted = true;
      testing::ForEachStep(scores, 1, false, [&](std::uint32_t) { search.ProcessFrame(); });
      hasFailed = false;
    } catch (const std::bad_alloc&) {
    }
    // Allocations have to work again before anything is checked, as the checks and Decode need
    // memory themselves.
    testing::FailGlobalAfter(SIZE_MAX);
    // Where it failed makes a difference. If Start failed, the grammar must be free, so changing
    // its rules is allowed. If a frame failed, the search is still in an utterance that it can't
    // continue, and it refuses further frames until it is started again.
    if (!hasStarted) {
      ctx->ActivateAllRules();  // nobody searches the grammar
    } else if (hasFailed) {
      EXPECT_THROW(search.ProcessFrame(), StateError);
    }
    testing::Decode(search, scores);
    ASSERT_EQ(search.FetchBest(1).at(0).score, score);
  }
  // The last run, which succeeded, is counted too, so this asks for at least ten failures.
  EXPECT_GT(nbrFailures, 10u);
}

// Behind each of many words another one might have begun in any frame. That is noted, and most of it
// forgotten again; all that was said before the last word stays. That may be a single word for all
// sentences, as behind a rule.
TEST(LexTreeSearchTest, ForgetsNothingThatASentenceNeeds) {
  constexpr std::size_t kNbrSentences = 120;
  const Ref<AcMod> model = testing::LoadNeighbourModel("abc");
  // Without sharing, phrases such as "7 last" are written out one by one. With sharing, the
  // phrases are single words, and all of them are led to one common node for "last".
  for (const bool isShared : {false, true}) {
    SCOPED_TRACE(isShared);
    GrammarSpec spec{.words = {{"last", {"c"}}}, .phrases = {}};
    // This phrase goes in before the others because its node is taken below as the first follower
    // of the start node.
    if (isShared) spec.phrases.push_back("last");
    for (std::size_t i = 0; i != kNbrSentences; ++i) {
      spec.words.push_back({std::to_string(i), {"a"}});
      spec.phrases.push_back(spec.words.back().text + (isShared ? "" : " last"));
    }
    const auto ctx = authoring::MakeLexTree(model, spec);
    if (isShared) {
      // The context gives out its network as const, but the links to the common node have to be
      // added to it directly. The first follower is left out of the loop, so "last" doesn't follow
      // itself.
      auto& network = const_cast<WordNetwork&>(ctx->GetNetwork());
      std::vector<WordNetwork::NodeId> words;
      NetworkWalk(network).FetchAllFollowers(network.GetStartNode(), words);
      ASSERT_EQ(words.size(), kNbrSentences + 1);
      for (const auto word : std::span(words).subspan(1)) network.AddFollower(word, words[0]);
    }
    ctx->Params().SetParam(kLexTreeFixedQuota, 1);
    ctx->Config().SetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, kNbrSentences);
    // These are 10 + 6 + 50 + 6 + 80 = 152 frames. Counted from 0, "last" is said in frames 66 to
    // 71, behind a long pause in which it might have begun at any time.
    MatrixScores scores(testing::ToScores(*model, {{10, {{'.', 20}}},
                                                   {6, {{'a', 20}}},
                                                   {50, {{'.', 20}}},
                                                   {6, {{'c', 20}}},
                                                   {80, {{'.', 20}}}}));
    LexTreeDP search(SetupFor(ctx, scores));
    search.Start(0);
    std::set<std::vector<std::uint32_t>> heard;  // the words of each sentence, and their beginnings
    testing::ForEachStep(scores, 1, false, [&](std::uint32_t frame) {
      search.ProcessFrame();
      // Frame 78 comes soon after the last word, and frame 150 just before the end. In between,
      // the search has had more than 70 frames in which it could forget something.
      if (frame != 78 && frame != 150) return;
      std::set<std::vector<std::uint32_t>> sentences;
      for (const LexTreeSentence& sentence : search.FetchBest(kNbrSentences)) {
        std::vector<std::uint32_t> words;
        for (const LexTreeSentence::Word& word : sentence.words) {
          // Node and beginning are put one after the other, so a sentence of two words becomes
          // four numbers, such as 5, 10, 9, 66. Sentences are then compared by words and times at
          // once.
          words.insert(words.end(), {word.node, word.begin});
        }
        sentences.insert(words);
      }
      // The set drops duplicates, so this number is reached only if all sentences differ.
      EXPECT_EQ(sentences.size(), kNbrSentences);
      EXPECT_TRUE(heard.empty() || sentences == heard);
      heard = std::move(sentences);
    });
  }
}

// Silence before the first word doesn't count, and between words it counts anew.
TEST(LexTreeSearchTest, EndsWhenEnoughSilenceFollowsAWord) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcd");
  const auto ctx = authoring::MakeLexTree(
      model, {.words = {{"one", {"a"}}, {"two", {"b"}}}, .phrases = {"one two"}});
  // The limit of 50 lets five frames of silence pass. The ten frames at the beginning are more
  // than that and the four between the words are fewer, and neither may end the utterance.
  ctx->Config().SetParam(ZR_CTX_PARAM_MAXDURATION, 50);
  MatrixScores scores(testing::ToScores(
      *model,
      {{10, {{'.', 20}}}, {6, {{'a', 20}}}, {4, {{'.', 20}}}, {6, {{'b', 20}}}, {9, {{'.', 20}}}}));
  LexTreeDP search(SetupFor(ctx, scores));
  // The second round shows that Start resets the count of silent frames.
  for (int utterance = 0; utterance != 2; ++utterance) {
    search.Start(0);
    std::uint32_t nbrFrames = 0;
    testing::ForEachStep(scores, 1, false, [&](std::uint32_t) {
      // ForEachStep goes through all 35 frames, so those after the end have to be skipped here.
      if (search.IsFinished()) return;
      search.ProcessFrame();
      ++nbrFrames;
    });
    // The second word ends after 10 + 6 + 4 + 6 = 26 frames, and five of the nine silent frames
    // behind it are still searched.
    EXPECT_EQ(nbrFrames, 26u + 5);
  }
}

// Damaged grammars load with any word penalty, of which 16 bits count.
TEST(LexTreeSearchTest, SurvivesAnyWordPenalty) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abc");
  std::mt19937 random(testing::Seed(1));
  GrammarSpec spec = MakeRandomGrammar(random);
  spec.isLoop = true;
  const auto ctx = authoring::MakeLexTree(model, spec);
  // All states cost the same in all frames, so the sounds favour no word.
  MatrixScores scores(
      MatrixScores::Matrix(30, std::vector<Score>(model->GetHeader().NbrStates(), 100)));
  for (const ParamValue penalty : {0xFFFFu, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFFu}) {
    // The parameter is replaced instead of set, in each round anew, as the one from the round
    // before is still there.
    ctx->Params().RemoveParam(ZR_LISTCTX_PARAM_WORDPENALTY);
    ctx->Params().AddPrivateReadOnlyParam(ZR_LISTCTX_PARAM_WORDPENALTY, penalty);
    LexTreeDP search(SetupFor(ctx, scores));
    testing::Decode(search, scores);
    // Of 0x80000000 the lower 16 bits are 0, and a sentence is found. The other values leave
    // 0xFFFF, and with that nothing is.
    EXPECT_EQ(search.FetchBest(10).empty(), penalty % 0x10000 != 0) << penalty;
  }
}

// A word as it stands in the tree, three frames for each unit.
void Say(const ILexTreeCtx& grammar, WordNetwork::NodeId word, std::mt19937& random,
         std::uint32_t nbrStates, MatrixScores::Matrix& scores) {
  // Only the first word end is used, so a word with several pronunciations is said in one of them.
  for (const HMMDict::EntryId entry :
       grammar.GetTree().FetchPath(grammar.GetNetwork().GetWordEnds(word)[0])) {
    for (const UnitId unit : grammar.GetHmmDict()[entry].units()) {
      for (int frame = 0; frame < 3; ++frame) {
        std::vector<Score>& row = scores.emplace_back();
        while (row.size() != nbrStates) row.push_back(static_cast<Score>(100 + random() % 100));
        // The other states cost 100 to 199. The unit that is said gets such a cost less 100, thus
        // 0 to 99, and is the cheapest in its frame whatever the random numbers are.
        row[unit] = static_cast<Score>(row[unit] - 100);
      }
    }
  }
}

// With the settings that a grammar has unless somebody changes them. One phrase of a hundred is
// said.
TEST(LexTreeSearchTest, HearsEachOfManyPhrasesThatBeginAlike) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcdefgh");
  std::mt19937 random(testing::Seed(1));
  GrammarSpec spec{.words = {{"play", {"ha"}}}, .phrases = {}};
  while (spec.phrases.size() < 5000) {
    std::string song;
    for (int i = 0; i < 7; ++i) song += static_cast<char>('a' + random() % 8);
    spec.words.push_back({song, {song}});
    spec.phrases.push_back("play " + song);
  }
  const auto ctx = authoring::MakeLexTree(model, spec);
  const WordNetwork& network = ctx->GetNetwork();
  NetworkWalk walk(network);
  // Filled step by step: the start node, then "play" behind it, then the songs behind "play". That
  // makes 1 + 1 + 5000 nodes, and songs begin at index 2.
  std::vector<WordNetwork::NodeId> words = {network.GetStartNode()};
  for (int i = 0; i < 2; ++i) walk.FetchAllFollowers(words[i], words);
  ASSERT_EQ(words.size(), 2 + spec.phrases.size());
  const auto nbrStates = model->GetHeader().NbrStates();
  MatrixScores scores(MatrixScores::Matrix(50, std::vector<Score>(nbrStates)));
  LexTreeDP search(SetupFor(ctx, scores));
  // Takes the songs at 2, 102, 202 and so on up to 4902, which makes 50 utterances for one search.
  for (std::size_t song = 2; song < words.size(); song += 100) {
    MatrixScores::Matrix matrix;
    for (const auto word : {words[0], words[1], words[song]}) {
      Say(*ctx, word, random, nbrStates, matrix);
    }
    scores = MatrixScores(matrix);
    testing::Decode(search, scores);
    const std::vector<LexTreeSentence> heard = search.FetchBest(1);
    ASSERT_FALSE(heard.empty()) << song;
    // Word ends are compared, not nodes, so a different node with the same word end counts as
    // right too.
    EXPECT_EQ(network.GetWordEnds(heard[0].words.back().node)[0],
              network.GetWordEnds(words[song])[0]);
  }
}

// Behind that many words others begin at once, so that many sentences are found.
TEST(LexTreeSearchTest, KeepsAsManyAlternativesAsItsSettingsSay) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcd");
  GrammarSpec spec{.words = {{"last", {"cd"}}}, .phrases = {}};
  for (int i = 0; i != 100; ++i) {
    spec.words.push_back({std::to_string(i), {"a"}});
    spec.phrases.push_back(spec.words.back().text + " last");
  }
  // A limit other than 0 holds as it is, 7 or 20, unless the even or the odd minimum of 40 is
  // larger. With limit 0 the number of sentences counts: 5 still gives 30, while 50 gives 50.
  const struct {
    ParamValue nbrSentences, limit, even, odd;
    std::size_t expected;
  } kCases[] = {{5, 7, 0, 0, 7},   {5, 20, 0, 0, 20}, {5, 7, 40, 0, 40},
                {5, 7, 0, 40, 40}, {5, 0, 0, 0, 30},  {50, 0, 0, 0, 50}};
  for (const auto& c : kCases) {
    const auto ctx = authoring::MakeLexTree(model, spec);
    ctx->Config().SetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, c.nbrSentences);
    ctx->Params().SetParam(kLexTreeBucketLimit, c.limit);
    ctx->Params().SetParam(kLexTreeEvenMinimum, c.even);
    ctx->Params().SetParam(kLexTreeOddMinimum, c.odd);
    MatrixScores scores(testing::ToScores(*model, {{10, {{'.', 20}}},
                                                   {6, {{'a', 20}}},
                                                   {6, {{'c', 20}}},
                                                   {6, {{'d', 20}}},
                                                   {5, {{'.', 20}}}}));
    LexTreeDP search(SetupFor(ctx, scores));
    testing::Decode(search, scores);
    // There are 100 phrases and as many are asked for, so it is the settings that bound the number
    // found.
    EXPECT_EQ(search.FetchBest(100).size(), c.expected) << &c - kCases;
  }
}

// Within a word, what was said before it may cost a part of what the beam allows.
TEST(LexTreeSearchTest, DropsWhatIsWorseWithinAWord) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcd");
  const auto ctx =
      authoring::MakeLexTree(model, {.words = {{"one", {"a"}}, {"two", {"b"}}, {"last", {"c"}}},
                                     .phrases = {"one last", "two last"}});
  // Both first words are said at the same time, "two" at 30 instead of 20 a frame. Over six frames
  // it falls behind by 6 * 10 = 60.
  MatrixScores scores(testing::ToScores(
      *model,
      {{10, {{'.', 20}}}, {6, {{'a', 20}, {'b', 30}}}, {6, {{'c', 20}}}, {5, {{'.', 20}}}}));
  for (const ParamValue share : {100u, 50u, 0u}) {
    ctx->Params().SetParam(kLexTreeGroupShare, share);
    LexTreeDP search(SetupFor(ctx, scores));
    testing::Decode(search, scores);
    const std::vector<LexTreeSentence> heard = search.FetchBest(2);
    ASSERT_FALSE(heard.empty());
    EXPECT_EQ(heard[0].score, 27 * 20);
    // The best sentence costs 27 * 20 = 540 and the other one 600. With a share of 0 the second is
    // dropped within "last"; with 50 or 100 it is kept.
    EXPECT_EQ(heard.size() == 2 && heard[1].score == 27 * 20 + 6 * 10, share != 0) << share;
  }
}

// While nobody speaks, only the beginnings of words are searched, unless a word was begun: there are
// pauses in words, too.
TEST(LexTreeSearchTest, IsNarrowInPauses) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcdefgh");
  std::mt19937 random(testing::Seed(1));
  GrammarSpec spec;
  while (spec.words.size() != 500) {
    std::string word;
    for (int i = 0; i != 6; ++i) word += static_cast<char>('a' + random() % 8);
    spec.words.push_back({word, {word}});
    spec.phrases.push_back(word);
  }
  const auto ctx = authoring::MakeLexTree(model, spec);
  // The speech flag is the byte right behind the features of a frame, so a frame here is one byte
  // longer than its features.
  const std::uint32_t flag = model->GetHeader().featureDim * model->GetHeader().nnElementSize;
  for (const auto& [isSpeech, isInWord] :
       {std::pair(std::byte{0}, false), {std::byte{1}, false}, {std::byte{0}, true}}) {
    // Whether a word was begun is brought about by the costs alone: silence costs 250 instead of
    // 60 a frame.
    MatrixScores scores(
        testing::ToScores(*model, {{12, {{'.', static_cast<Score>(isInWord ? 250 : 60)}}}}));
    FrameArray frames(flag + 1, std::pmr::new_delete_resource());
    // Only the flag is written. The costs come from the matrix, but there must be as many frames
    // as it has rows.
    for (std::uint32_t i = 0; i != scores.nbrFrames(); ++i) frames.Append()[flag] = isSpeech;
    DecoderSetup setup = SetupFor(ctx, scores);
    setup.frames = &frames;
    LexTreeDP search(setup);
    testing::Decode(search, scores);
    if (isSpeech == std::byte{0} && !isInWord) {
      EXPECT_LE(search.GetNbrLive(), CountNodesInPause(ctx->GetTree().nodes()) + 10);
    } else {
      // That is more than one live path for each of the 500 words.
      EXPECT_GT(search.GetNbrLive(), 500u);
    }
  }
}

// All paths cost the same there, and each word may follow each. The search neither follows them all
// nor forgets that a word may still come.
TEST(LexTreeSearchTest, WaitsForTheWordInSoundThatFitsNothing) {
  constexpr std::uint32_t kLimit = 500;
  constexpr std::size_t kNbrWords = 100;
  constexpr std::uint32_t kNbrNoise = 50;
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcdefgh");
  std::mt19937 random(testing::Seed(1));
  GrammarSpec spec{.words = {}, .phrases = {}, .isLoop = true};
  while (spec.words.size() < kNbrWords) {
    std::string word;
    for (int i = 0; i < 6; ++i) word += static_cast<char>('a' + random() % 8);
    spec.words.push_back({word, {word}});
    spec.phrases.push_back(word);
  }
  const auto ctx = authoring::MakeLexTree(model, spec);
  // The limit is far above the 100 words, but too small to follow all of them through all their
  // phones at once.
  ctx->Config().SetParam(ZR_CTX_PARAM_MAXACTIVE, kLimit);
  const WordNetwork& network = ctx->GetNetwork();
  std::vector<WordNetwork::NodeId> words;
  NetworkWalk(network).FetchAllFollowers(network.GetStartNode(), words);
  const std::uint32_t nbrStates = model->GetHeader().NbrStates();
  for (const bool isSteady : {true, false}) {
    SCOPED_TRACE(isSteady);
    MatrixScores::Matrix matrix(kNbrNoise, std::vector<Score>(nbrStates, 1000));
    for (std::vector<Score>& row : matrix) {
      if (isSteady) continue;
      // Now louder and now softer, and unlike silence.
      row.assign(nbrStates, static_cast<Score>(random() % 800));
      // Silence costs 100 more than the rest, so waiting in silence isn't the cheapest way through
      // the noise.
      row[model->GetHeader().silenceState] += 100;
    }
    // The word is appended to the noise and so begins in frame 50. From there on the bound below
    // changes from 500 + 5 * 100 = 1000 to 4 * 500 = 2000.
    Say(*ctx, words[70], random, nbrStates, matrix);
    MatrixScores scores(matrix);
    LexTreeDP search(SetupFor(ctx, scores));
    search.Start(0);
    testing::ForEachStep(scores, 1, false, [&](std::uint32_t frame) {
      // The loop can't be left from in here. Without this, one failure would be reported again in
      // each later frame.
      if (::testing::Test::HasFailure()) return;
      search.ProcessFrame();
      // Words that wait cost little. When one of them is said, others begin behind all of them, of
      // which half may stay for a frame.
      EXPECT_LE(search.GetNbrLive(), frame < kNbrNoise ? kLimit + 5 * kNbrWords : 4 * kLimit)
          << frame;
    });
    ASSERT_FALSE(search.FetchBest(1).empty());
    // Only the last word is checked, as other words may have been heard in the noise.
    EXPECT_EQ(search.FetchBest(1)[0].words.back().node, words[70]);
  }
}

// Any word may follow any there, so a single node has more phones than the search may follow.
TEST(LexTreeSearchTest, HearsEachOfManyWordsBehindSoundThatFitsNothing) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abc");
  GrammarSpec spec{.words = {}, .phrases = {}, .isLoop = true};
  // There are 27 ways to spell three phones, and each is used by four words: 5 and 32 are both
  // "cba". So 108 words follow each node, more than the 100 paths allowed below.
  for (int i = 0; i != 4 * 27; ++i) {
    spec.phrases.push_back(std::to_string(i));
    spec.words.push_back({spec.phrases[i], {{"abc"[i % 3], "abc"[i / 3 % 3], "abc"[i / 9 % 3]}}});
  }
  const auto ctx = authoring::MakeLexTree(model, spec);
  std::vector<WordNetwork::NodeId> words;
  NetworkWalk(ctx->GetNetwork()).FetchAllFollowers(ctx->GetNetwork().GetStartNode(), words);
  const std::uint32_t nbrStates = model->GetHeader().NbrStates();
  for (std::size_t i = 0; i != 27; ++i) {
    MatrixScores::Matrix matrix(20, std::vector<Score>(nbrStates, 500));
    for (const auto entry : ctx->GetTree().FetchPath(ctx->GetNetwork().GetWordEnds(words[i])[0])) {
      for (const UnitId unit : ctx->GetHmmDict()[entry].units()) {
        // No random costs here: the unit that is said costs 20 and all others 150, so the two
        // searches compared below hear the same.
        for (int frame = 0; frame != 3; ++frame)
          matrix.emplace_back(nbrStates, Score{150})[unit] = 20;
      }
    }
    const auto findBestScore = [&](ParamValue maxActive) {
      ctx->Config().SetParam(ZR_CTX_PARAM_MAXACTIVE, maxActive);
      MatrixScores scores(matrix);
      LexTreeDP search(SetupFor(ctx, scores));
      testing::Decode(search, scores);
      return search.FetchBest(1).at(0).score;
    };
    // The narrow search must find a sentence as cheap as the wide one does. Which of the four
    // words with the same sound it names is left open.
    EXPECT_EQ(findBestScore(100), findBestScore(30000)) << i;
  }
}

// A thousand words share one pronunciation while only 500 paths may live, so the search must drop
// some that are as good as the rest. It must not lose all of them.
TEST(LexTreeSearchTest, HearsOneOfTooManyPhrasesThatSoundAlike) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcd");
  GrammarSpec spec;
  for (int i = 0; i != 1000; ++i) {
    spec.words.push_back({std::to_string(i), {"abcd"}});
    spec.phrases.push_back(std::to_string(i));
  }
  const auto ctx = authoring::MakeLexTree(model, spec);
  ctx->Config().SetParam(ZR_CTX_PARAM_MAXACTIVE, 500);
  const WordNetwork& network = ctx->GetNetwork();
  std::vector<WordNetwork::NodeId> words = {network.GetStartNode()};
  NetworkWalk(network).FetchAllFollowers(words[0], words);
  std::mt19937 random(testing::Seed(1));
  MatrixScores::Matrix matrix;
  for (const auto word : {words[0], words[1], words[0]}) {
    Say(*ctx, word, random, model->GetHeader().NbrStates(), matrix);
  }
  for (std::vector<Score>& row : matrix) {
    // All states of a frame get the same extra cost. That shifts the level from frame to frame but
    // doesn't change which state fits best.
    const auto noise = static_cast<Score>(random() % 400);
    for (Score& score : row) score = static_cast<Score>(score + noise);
  }
  MatrixScores scores(matrix);
  LexTreeDP search(SetupFor(ctx, scores));
  testing::Decode(search, scores);
  // No word is named, since the sound can't tell them apart.
  EXPECT_FALSE(search.FetchBest(1).empty());
}

}  // namespace
}  // namespace tessal
