/*
 * Runs a word search over each place where a letter may lie and gathers the findings in one
 * SpelledLettersResult. For each frame, Step decides the places that end, begins new ones, and
 * then feeds all running searches, so places may overlap. Searches move between running_ and idle_
 * to be used again. FetchLetters reads the letters from a finished search, and LetterCosts weighs
 * them against each other and against silence. OnStart makes the result, so it must precede the
 * frames, and Finish closes what still runs.
 */
#include "tessal/search/spelling/two_ctx_decoder.h"

#include <algorithm>
#include <memory_resource>
#include <optional>
#include <string>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/wordpair/word_pair_result_builder.h"

namespace tessal {
namespace {

constexpr std::uint32_t kMaxLetters = 100;   // for a place
constexpr std::uint32_t kMaxDifferent = 20;  // scores that count

// 32768 e^(-8 (i + 1) / 1000)
constexpr std::uint16_t TWOCTX_WEIGHT_TABLE[128] = {
    32506, 32247, 31990, 31736, 31483, 31232, 30983, 30736, 30491, 30248, 30007, 29768, 29531,
    29296, 29062, 28831, 28601, 28373, 28147, 27923, 27700, 27479, 27260, 27043, 26828, 26614,
    26402, 26191, 25983, 25776, 25570, 25367, 25164, 24964, 24765, 24568, 24372, 24178, 23985,
    23794, 23604, 23416, 23230, 23045, 22861, 22679, 22498, 22319, 22141, 21965, 21790, 21616,
    21444, 21273, 21103, 20935, 20768, 20603, 20439, 20276, 20114, 19954, 19795, 19637, 19481,
    19326, 19172, 19019, 18867, 18717, 18568, 18420, 18273, 18127, 17983, 17840, 17698, 17556,
    17417, 17278, 17140, 17004, 16868, 16734, 16600, 16468, 16337, 16207, 16078, 15949, 15822,
    15696, 15571, 15447, 15324, 15202, 15081, 14961, 14841, 14723, 14606, 14489, 14374, 14259,
    14146, 14033, 13921, 13810, 13700, 13591, 13483, 13375, 13269, 13163, 13058, 12954, 12851,
    12748, 12647, 12546, 12446, 12347, 12249, 12151, 12054, 11958, 11863, 11768,
};

// How likely something is that scored so much worse than the best.
std::uint32_t WeightOf(std::uint32_t difference) noexcept {
  // An entry covers 8 points, so differences from 0 to 7 give 32506. At 1024 the index is back at
  // 0 and the weight is scaled once by the last entry: 32506 * 11768 >> 15 = 11673.
  std::uint32_t weight = TWOCTX_WEIGHT_TABLE[difference / 8 % 128];
  // Ten rounds bring even the largest entry down to 0, so a huge difference doesn't mean a long
  // loop.
  for (std::uint32_t n = difference / 1024; n != 0 && weight != 0; --n) {
    weight = weight * TWOCTX_WEIGHT_TABLE[127] >> 15;
  }
  return weight;
}

}  // namespace

// REQUIRES: scores in ascending order. The first is taken for the best, the differences are
// unsigned, and equal scores are noticed only side by side. For 100, 100, 1124 and a silence of
// 1124, the sum is 32506 + 2 * 11673 = 55852.
std::vector<std::uint32_t> LetterCosts(const std::vector<std::uint32_t>& scores,
                                       std::uint32_t silence) {
  if (scores.empty()) return {};
  const std::uint32_t best = std::min(scores.front(), silence);
  std::uint32_t sum = WeightOf(silence - best);
  std::uint32_t nbrDifferent = 0;
  for (std::size_t i = 0; i != scores.size() && nbrDifferent != kMaxDifferent; ++i) {
    // Letters that sound alike share what is likely.
    if (i != 0 && scores[i] == scores[i - 1]) continue;
    sum += WeightOf(scores[i] - best);
    ++nbrDifferent;
  }
  std::vector<std::uint32_t> costs;
  // Letters behind the first 20 different scores get a cost too, though they add nothing to the
  // sum. The best has a difference of 0, so the sum is at least 32506.
  for (const std::uint32_t score : scores) costs.push_back(LetterCost(WeightOf(score - best), sum));
  return costs;
}

TwoCtxDP::TwoCtxDP(const DecoderSetup& setup)
    : DecoderBase(setup),
      plan_(setup.context->QueryInterface<TwoCtxContext>()->plan()),
      setup_(setup) {
  // Only this copy changes: the searches made from it look for a single letter, while the decoder
  // itself keeps the context it was given.
  setup_.context = plan_.singleLetter;
}

void TwoCtxDP::OnStart() {
  running_.clear();
  result_ = NewRef<SpelledLettersResult>(plan_.places.size(), plan_.confidence, plan_.score,
                                         LetterScale::Cost,
                                         Ref<ICtx>(BorrowContext()->BorrowParentCtx()));
}

std::uint32_t TwoCtxDP::Step(std::uint32_t frame) {
  // A place doesn't include the frame at its end. With places 0 to 3 and 3 to 7, frame 3 closes
  // the first, and its search is free for the second.
  std::erase_if(running_, [&](Running& running) {
    if (running.place.end != frame) return false;
    Decide(running, frame);
    return true;
  });
  BeginPlaces(frame);
  for (Running& running : running_) running.search->ProcessFrame();
  return 0;
}

void TwoCtxDP::BeginPlaces(std::uint32_t frame) {
  for (std::size_t letter = 0; letter != plan_.places.size(); ++letter) {
    for (const LetterPlace& place : plan_.places[letter]) {
      // An empty place must be skipped: Step has already looked for ends at this frame, so it
      // would run until Finish.
      if (place.begin != frame || place.end <= frame) continue;
      if (idle_.empty()) idle_.push_back(std::make_unique<WordPairDP>(setup_));
      idle_.back()->Start(firstFrame() + frame);
      running_.emplace_back(letter, place, std::move(idle_.back()));
      idle_.pop_back();
    }
  }
}

void TwoCtxDP::Finish() {
  if (result_->IsFinalized()) return;
  // No Step comes for the frame behind the last one, so places that end with the utterance, or
  // would outlast it, are decided here.
  for (Running& running : running_) Decide(running, nbrFramesDone());
  running_.clear();
  result_->Finalize();
}

void TwoCtxDP::Decide(Running& running, std::uint32_t end) {
  running.search->Finish();
  result_->AddLetters(running.letter, FetchLetters(*running.search), running.place.begin, end);
  // Must follow FetchLetters, which still reads the totals of the search.
  running.search->ReleaseSearchData();
  idle_.push_back(std::move(running.search));
}

std::vector<SpelledLetter> TwoCtxDP::FetchLetters(WordPairDP& search) const {
  const Ref<IResult> found = WordPairResultBuilder().Build(search, kMaxLetters, 0);
  const NBestResult& nBest = *found->As<NBestResult>();
  const WordNetwork& network = plan_.letters->QueryInterface<ILexTreeCtx>()->GetNetwork();
  if (!network.HasTexts()) throw InternalError(0x7de65141, "Letters without texts");

  std::vector<SpelledLetter> letters;
  std::vector<std::uint32_t> scores;
  for (std::size_t n = 0; n != nBest.GetNbrHypotheses(); ++n) {
    const NBestHypothesis& hypothesis = nBest.BorrowHypothesis(n);
    // The words of the single-letter search are nodes of the lexical tree, so the label leads to
    // the text and the user's id there.
    const WordNetwork::NodeId node = hypothesis.items.front().label;
    const std::optional<std::string> text = plan_.letters->FetchString(network.GetText(node));
    letters.push_back({network.GetUserId(node), text.value_or(""), 0, hypothesis.score});
    scores.push_back(hypothesis.score);
  }
  // The scores of results are shifted, totals aren't.
  const std::uint64_t silence = std::uint64_t{search.totals().silence()[search.nbrFramesDone()]}
                                << (model().GetHeader().scoreShift & 31u);
  // Capped, because plain narrowing could turn a very high silence into a low one. The costs come
  // back in the order of the scores, so the index n fits both.
  const std::vector<std::uint32_t> costs =
      LetterCosts(scores, static_cast<std::uint32_t>(std::min<std::uint64_t>(silence, 0xFFFFFFFF)));
  for (std::size_t n = 0; n != letters.size(); ++n) letters[n].normalizedScore = costs[n];
  return letters;
}

}  // namespace tessal
