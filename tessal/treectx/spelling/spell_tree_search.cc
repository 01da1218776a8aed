/*
 * Searches a SpellTree for the names that best fit a row of heard letters, each given as
 * candidates with costs. SetSpellTree() takes the tree for this search alone and turns parameters
 * and penalties into tables. Positions then gather in `step_`; when it is full, EndStep() expands
 * the hypotheses in `start_` over it, and the outcome is the new `start_`. FetchResults() expands
 * a step that isn't full without using it up, so more letters can follow. Reset() begins a new
 * utterance with the same tree.
 */
#include "tessal/treectx/spelling/spell_tree_search.h"

#include <algorithm>
#include <map>
#include <memory_resource>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

// What it costs that a letter wasn't heard at all.
constexpr std::uint32_t kNotHeard = 3000;

// The first column for each letter of a name. So many letters may be missing that a name can begin
// with some that nobody said; then three of four must have been.
std::vector<std::uint32_t> MakeBand(std::uint32_t nbrLetters, std::uint32_t nbrFree) {
  // Letter 0 and `nbrFree` more may begin in column 0; of those behind, one in four is let off.
  // With `nbrFree` 1 the columns are 0, 0, 1, 2, 2, 3, 4, 5, 5.
  std::vector<std::uint32_t> band;
  for (std::uint32_t i = 0; i < nbrLetters; ++i) {
    const std::uint32_t further = i > nbrFree ? i - nbrFree : 0;
    band.push_back(further - (further + 1) / 4);
  }
  return band;
}

}  // namespace

SpellTreeSearch::SpellTreeSearch() : ConfigObject(std::pmr::new_delete_resource()) {
  params_.AddPublicParam(kSpellSearchSize, 10000, ParameterCheck_NonNegative);
  params_.AddPublicParam(kSpellInsertionPenalty, 2000, ParameterCheck_NonNegative);
  params_.AddPublicParam(kSpellDeletionPenalty, 2000, ParameterCheck_NonNegative);
}

SpellTreeSearch::~SpellTreeSearch() {
  if (tree_) tree_->EndSearch();
}

void SpellTreeSearch::CheckIsBound(bool isBound) const {
  if (isBound == static_cast<bool>(tree_)) return;
  throw StateError(state_, isBound ? "The search has no names" : "The search has names already");
}

void SpellTreeSearch::SetDeletionPenalties(std::string_view letters,
                                           std::span<const std::uint32_t> penalties) {
  CheckIsBound(false);
  deletionPenalties_ = LetterPenaltyMap(letters, penalties);
}

void SpellTreeSearch::SetInsertionPenalties(std::string_view letters,
                                            std::span<const std::uint32_t> penalties) {
  CheckIsBound(false);
  insertionPenalties_ = LetterPenaltyMap(letters, penalties);
}

void SpellTreeSearch::SetSpellTree(Ref<SpellTree> tree) {
  CheckIsBound(false);
  const SpellAlphabet& alphabet = tree->GetAlphabet();
  if (alphabet.empty()) throw ArgError("hSpellTree");
  const ParamValue size = GetParam(kSpellSearchSize);
  // A size of 10000 keeps 1000 places, 500 keeps 100 because of the lower limit, and 0 keeps
  // 10000.
  maxHypotheses_ = size != 0 ? std::max(size / 10, 100u) : 10000;
  beam_ = size != 0 ? 5000 : 65535;
  stepSize_ = size != 0 ? 4 : SpellStep::kMaxPositions;
  band_ = MakeBand(tree->GetNames().GetMaxLength(), size != 0 ? 1 : 4);
  const ParamValue penalty = GetParam(kSpellDeletionPenalty);
  deletions_.clear();
  for (std::size_t i = 0; i < alphabet.size(); ++i) {
    const char32_t letter = alphabet.GetLetter(static_cast<LetterNumber>(i));
    deletions_.push_back(deletionPenalties_.Find(letter, penalty));
  }
  step_.costs.resize(alphabet.size() * SpellStep::kMaxPositions);
  start_.reserve(1);  // Reset() can't fail then
  // Throws for a tree that another search has. It comes before `tree_` is set, so a refused tree
  // leaves this search unbound.
  tree->BeginSearch();
  tree_ = std::move(tree);
  Reset();
}

void SpellTreeSearch::ReleaseSpellTree() {
  CheckIsBound(true);
  tree_->EndSearch();
  tree_ = nullptr;
  state_ = SPELLTREESEARCH_STATE_UNBOUND;
}

void SpellTreeSearch::Reset() {
  CheckIsBound(true);
  nbrDone_ = step_.nbrPositions = 0;
  baseCost_ = 0;
  // `found_` may still hold the last utterance; this flag makes FetchResults() expand anew.
  hasLetters_ = false;
  start_.clear();
  // Without names there is no place to start from, and nothing is found.
  if (tree_->GetNames().size() != 0) start_.emplace_back();
  state_ = SPELLTREESEARCH_STATE_READY;
}

bool SpellTreeSearch::StartFromPrefix(std::string_view prefix) {
  CheckIsBound(true);
  if (state_ != SPELLTREESEARCH_STATE_READY) {
    throw StateError(state_, "The search has begun: reset it first");
  }
  const std::optional<LetterString> letters = tree_->GetAlphabet().Find(prefix);
  if (!letters) throw DataError("Name contains unknown symbols");
  // Set even when no name begins so. `start_` then stays as Reset() left it, but another prefix
  // needs a Reset() first.
  state_ = SPELLTREESEARCH_STATE_SEARCHING;
  const std::optional<SpellNames::Place> place = tree_->GetNames().Find(*letters);
  if (!place) return false;
  start_.assign(1, {0, *place});
  // The letters of the prefix count as positions that were said at no cost, in the expansion and
  // also in the normalized score.
  nbrDone_ = place->nbrLetters;
  return true;
}

void SpellTreeSearch::AddLetterHypotheses(std::span<const Position> positions) {
  CheckIsBound(true);
  state_ = SPELLTREESEARCH_STATE_SEARCHING;
  for (const Position& position : positions) {
    const std::uint64_t costBefore = baseCost_;
    AddPosition(position);
    try {
      if (step_.nbrPositions == stepSize_) EndStep();
    } catch (...) {
      // EndStep() empties the step only at its end, so after a failure the positions are still
      // there. Taking back the last one and its share of `baseCost_` lets the caller add the same
      // position again.
      --step_.nbrPositions;
      baseCost_ = costBefore;
      throw;
    }
    hasLetters_ = true;
  }
}

void SpellTreeSearch::EndStep() {
  std::vector<SpellHypothesis> found = Expand();
  start_ = found;
  found_ = std::move(found);
  nbrDone_ += std::exchange(step_.nbrPositions, 0);
}

void SpellTreeSearch::AddPosition(std::span<const Candidate> candidates) {
  const SpellAlphabet& alphabet = tree_->GetAlphabet();
  std::vector<std::uint32_t> costs(alphabet.size(), kNotHeard);
  std::uint32_t lowest = 0xFFFFFFFF;
  char32_t best = alphabet.GetLetter(0);
  for (const Candidate& candidate : candidates) {
    std::string_view text = candidate.letter;
    const char32_t letter =
        TakeLetter(text, "spell letter", static_cast<std::size_t>(&candidate - candidates.data()));
    const std::optional<LetterNumber> number = alphabet.FindLetter(letter);
    // A letter that the tree lacks has no row for its cost, but it can still be the best one,
    // which decides the insertion penalty and `lowest`. A letter that costs more than kNotHeard
    // stays at kNotHeard.
    if (number && candidate.cost < kNotHeard) costs[*number] = candidate.cost;
    if (candidate.cost >= lowest) continue;
    lowest = candidate.cost;
    best = letter;
  }
  const std::uint32_t at = step_.nbrPositions++;
  for (std::size_t i = 0; i < costs.size(); ++i) {
    // One row for each letter, kMaxPositions wide even when `stepSize_` is smaller.
    step_.costs[i * SpellStep::kMaxPositions + at] = costs[i];
  }
  step_.insertions[at] = insertionPenalties_.Find(best, GetParam(kSpellInsertionPenalty));
  // With a best cost of 100 and a penalty of 2000, 100 is added. Without candidates `lowest` is
  // still at its maximum, so the penalty counts.
  baseCost_ += std::min(step_.insertions[at], lowest);
}

void SpellTreeSearch::AddSpelledLetters(std::span<const LetterSegment> segments,
                                        LetterScale scale) {
  std::vector<Position> positions;
  for (const LetterSegment& segment : segments) {
    Position& position = positions.emplace_back();
    for (const SpelledLetter& letter : segment.letters) {
      const std::uint32_t score = letter.normalizedScore;
      // Scores that aren't costs are parts of 10000: 5000 costs about 600, and 10000 next to
      // nothing.
      position.push_back(
          {scale == LetterScale::Cost ? score : LetterCost(score, 10000), letter.text});
    }
  }
  AddLetterHypotheses(positions);
}

std::vector<SpellHypothesis> SpellTreeSearch::Expand() const {
  SpellHypotheses found(maxHypotheses_, beam_);
  SpellExpansion(tree_->GetNames(), step_, deletions_, band_, nbrDone_).Run(start_, found);
  return found.Take();
}

std::vector<SpellTreeSearchResult> SpellTreeSearch::FetchResults(bool isPartial, bool withText,
                                                                 std::size_t maxResults) {
  CheckIsBound(true);
  if (isPartial && !withText) throw ArgError("bPartial");
  if (maxResults == 0) return {};
  // With an empty step, `found_` is what EndStep() left and needs no second expansion.
  if (step_.nbrPositions != 0 || !hasLetters_) found_ = Expand();
  std::vector<Found> found = isPartial ? CollectPartialNames() : CollectNames();
  // Equal scores are put in the order of the tree, so that the order of results is settled.
  std::ranges::sort(
      found, {}, [](const Found& one) { return std::pair(one.best.score, one.best.place.record); });
  std::vector<SpellTreeSearchResult> results;
  for (std::size_t i = 0; i < std::min(found.size(), maxResults); ++i) {
    results.push_back(MakeResult(found[i], isPartial, withText));
  }
  return results;
}

std::vector<SpellTreeSearch::Found> SpellTreeSearch::CollectNames() const {
  std::vector<Found> names;
  for (const SpellHypothesis& one : found_) {
    const int end = tree_->GetNames()[one.place.record].end();
    // A place inside a record is only the beginning of a name.
    if (static_cast<int>(one.place.nbrLetters) != end) continue;
    names.push_back({one, one.place.nbrLetters});
  }
  return names;
}

// Each place stands for the text up to where names go on differently. Of places with the same text
// the best one counts.
std::vector<SpellTreeSearch::Found> SpellTreeSearch::CollectPartialNames() const {
  const SpellNames& names = tree_->GetNames();
  std::map<std::pair<std::uint32_t, int>, SpellHypothesis> best;
  for (const SpellHypothesis& one : found_) {
    const auto [record, nbrLetters] = one.place;
    if (nbrLetters == 0) continue;
    // Goes from branch to branch by `skip`, as records further inside a branch share more letters
    // and can't shorten the text. With "annabel" and "annalise" (depth 4), the places "an" and
    // "anna" both end at 4 and so share one entry in `best`.
    int end = names[record].end();
    for (std::uint32_t next = record + 1; names[next].depth >= static_cast<int>(nbrLetters);
         next = names[next].skip) {
      end = std::min<int>(end, names[next].depth);
    }
    const auto [known, isNew] = best.try_emplace({record, end}, one);
    if (!isNew && one.score < known->second.score) known->second = one;
  }
  std::vector<Found> found;
  for (const auto& [text, one] : best) {
    found.push_back({one, static_cast<std::uint32_t>(text.second)});
  }
  return found;
}

SpellTreeSearchResult SpellTreeSearch::MakeResult(const Found& found, bool isPartial,
                                                  bool withText) const {
  const SpellNames& names = tree_->GetNames();
  const auto [record, nbrLetters] = found.best.place;
  const int length = static_cast<int>(found.textLength);
  SpellTreeSearchResult result{.text = std::nullopt, .id = names[record].id};
  if (withText) {
    result.text = tree_->GetAlphabet().ToUtf8(names.FetchLetters({record, found.textLength}));
  }
  if (isPartial) {
    result.isCutShort = length != names[record].end();
    result.nbrNames = names.EndOfBranch(record, length) - record;
    if (result.isCutShort) result.id = {};
  }
  const std::int64_t nbrSaid = std::int64_t{nbrDone_} + step_.nbrPositions;
  const std::int64_t loss = std::int64_t{found.best.score} - static_cast<std::int64_t>(baseCost_);
  // The loss beyond `baseCost_` for each position: a score of 1300, 100 lost anyway and 4
  // positions give 300. With nothing said there is nothing to divide by, and the largest value
  // stands for that.
  result.normalizedScore = static_cast<std::int16_t>(
      nbrSaid == 0 ? 0x7FFF : std::clamp<std::int64_t>(loss / nbrSaid, -0x8000, 0x7FFF));
  result.score = found.best.score;
  result.nbrLetters = nbrLetters;
  return result;
}

}  // namespace tessal
