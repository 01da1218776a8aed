/*
 * Searches a free loop of units frame by frame and remembers only where stretches ended. Step
 * picks the cheapest way in and the cheapest way out, moves each live node on by a frame, and lets
 * units that aren't followed push out worse ones. GetBestPath then walks the records back from the
 * closing pause. Start must come before the first Step.
 */
#include "tessal/search/userword/unit_loop.h"

#include <algorithm>
#include <utility>

namespace tessal {
namespace {

constexpr std::int32_t kWorst = 32667;
constexpr std::int32_t kFromPause = 100;
constexpr std::int32_t kFromUnit = 30;
// What a frame of pause costs less than its score.
constexpr std::int32_t kPauseInSpeech = 10;
constexpr std::int32_t kPauseInSilence = 40;

}  // namespace

// nbrLive_ reads units_, which must therefore be declared before it. At least one node must be
// live, as Step takes the least of live_ without a check.
UnitLoop::UnitLoop(std::vector<UnitId> units, std::uint32_t pause, std::size_t maxLive)
    : units_(std::move(units)), pause_(pause), nbrLive_(std::min(units_.size(), maxLive)) {}

void UnitLoop::Start() {
  records_.assign(1, {0, 0, 0});
  live_.clear();
  // With all units at kWorst, the way in from start_ wins in the second frame as long as the first
  // pause scored below 32597: leaving a unit would cost 32667 + 30.
  for (std::size_t i = 0; i < nbrLive_; ++i) live_.push_back({units_[i], kWorst, 0});
  start_ = {pause_, 0, 0};
  end_ = {pause_, kWorst, 0};
  frame_ = 0;
}

std::uint32_t UnitLoop::Remember(const Node& node) {
  records_.push_back({node.record, node.unit, frame_});
  return static_cast<std::uint32_t>(records_.size() - 1);
}

void UnitLoop::Step(ScoreSource& scores, bool isSpeech) {
  const Score* const row = scores.FetchFrameScores().currentRow;
  if (frame_ == 0) {
    // Pauses are scored before anybody asks for them, as a rule; else this one is as bad as all.
    const Score score = row[StateIndex(pause_)];
    start_.score = std::min<std::int32_t>(static_cast<std::int16_t>(score), kWorst);
    ++frame_;
    return;
  }
  scores_.Fetch(scores);
  const Node best = *std::ranges::min_element(live_, {}, &Node::score);
  const std::int32_t normaliser = std::min({best.score, start_.score, end_.score});
  const std::int32_t leaving = best.score + kFromUnit;
  const Node* source = &start_;
  std::int32_t entry = start_.score + kFromPause;
  if (leaving <= entry) {
    source = &best;
    entry = leaving;
  }
  // With the best unit at 40, start_ at 0 and end_ at 200, the ways in cost 70, 100 and 300, so
  // entry is 70.
  if (end_.score + kFromPause < entry) {
    source = &end_;
    entry = end_.score + kFromPause;
  }
  // Both records are made before any node changes: `source` may point to end_, whose record is
  // replaced below.
  const std::uint32_t entered = Remember(*source);
  const std::uint32_t left = source == &best ? entered : Remember(best);

  const auto add = [normaliser](std::int32_t score, std::int32_t cost) {
    return std::min(score + cost - normaliser, kWorst);
  };
  for (Node& node : live_) {
    const std::int32_t cost = scores_.Of(node.unit | kStateFullKernel);
    if (node.score >= entry) {
      node.score = entry;
      node.record = entered;
    }
    node.score = add(node.score, cost);
  }
  const std::int32_t pauseCost =
      scores_.Of(pause_ | kStateFullKernel) - (isSpeech ? kPauseInSpeech : kPauseInSilence);
  start_.score = add(start_.score, pauseCost);
  if (end_.score > leaving) {
    end_.score = leaving;
    end_.record = left;
  }
  end_.score = add(end_.score, pauseCost);
  // The live nodes are already relative to the normaliser, so entry must be too before they are
  // compared.
  if (live_.size() < units_.size()) EnterUnseen(row, entry - normaliser, entered);
  ++frame_;
}

// Units that aren't followed take the places of those that fit worse. Nobody has asked for their
// scores yet.
void UnitLoop::EnterUnseen(const Score* row, std::int32_t entry, std::uint32_t record) {
  for (const UnitId unit : units_) {
    if (row[StateIndex(unit)] != SCORE_NOT_COMPUTED) continue;
    const std::int32_t score = std::min(entry + scores_.Of(unit | kStateFullKernel), kWorst);
    // Looked up anew for each unit, since the worst node may be one that has just entered. Equal
    // scores don't replace it.
    Node& worst = *std::ranges::max_element(live_, {}, &Node::score);
    if (score < worst.score) worst = {unit, score, record};
  }
}

std::vector<UnitStretch> UnitLoop::GetBestPath() const {
  std::vector<UnitStretch> path;
  // Record 0 ends at frame 0 and stops the walk. If no unit was ever left, end_ still points to it
  // and the path is empty.
  for (std::uint32_t i = end_.record; i != 0; i = records_[i].before) {
    path.push_back({records_[i].unit, records_[records_[i].before].end, records_[i].end});
  }
  std::ranges::reverse(path);
  return path;
}

}  // namespace tessal
