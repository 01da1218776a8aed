/*
 * Runs a Viterbi search over one row of nodes: a boundary node, the units of all chains, and a
 * boundary node again. Start() opens only the first one. Then each frame moves scores along the
 * chains, adds its own scores and keeps the better boundary node as the result; what was taken off
 * the frames is added up apart and put back in GetLoopScore().
 */
#include "tessal/search/phone_loop.h"

#include <algorithm>
#include <memory_resource>

#include "tessal/platform/wrap.h"
#include "tessal/search/frame_scores.h"

namespace tessal {
namespace {

// As bad as a score can be, also where nobody has been yet.
constexpr std::int64_t kWorst = 0x7FFFF7FF;

}  // namespace

bool PhoneLoopDP::IsOfferedBy(const AcMod& model) {
  const AcModPhoneLoop& groups = model.BorrowPhoneLoop();
  return !groups.secondTable.empty() && groups.NbrChains() != 0;
}

PhoneLoopDP::PhoneLoopDP(const DecoderSetup& setup)
    : scores_(*setup.scores),
      frames_(*setup.frames),
      entryPenalty_(setup.model->BorrowPhoneLoop().EntryPenalty()),
      startScore_(setup.model->BorrowPhoneLoop().StartScore()) {
  const AcModPhoneLoop& groups = setup.model->BorrowPhoneLoop();
  const PhoneticTree& tree = setup.model->BorrowPhoneticTree();
  nodes_.push_back({kWorst, groups.BoundaryState()});
  for (std::uint32_t n = 0; n < groups.NbrChains(); ++n) {
    // The first special symbol stands round the phones.
    std::pmr::vector<UnitId> units;
    tree.MapPhonesToUnitsInContext(groups.Chain(n), tree.nbrPhones, tree.nbrPhones,
                                   kStartsWord | kEndsWord, units, nullptr);
    // A chain without units would lead from the start to the end within no frame, for the entry
    // penalty alone.
    if (units.empty()) continue;
    for (const UnitId unit : units) nodes_.push_back({kWorst, unit});
    chainEnds_.push_back(nodes_.size());
  }
  nodes_.push_back({kWorst, groups.BoundaryState()});
}

void PhoneLoopDP::Start(std::uint32_t firstFrame) {
  for (Node& node : nodes_) node.score = kWorst;
  nodes_.front().score = best_ = startScore_;
  frameValues_ = 0;
  nextFrame_ = firstFrame;
  isStopped_ = false;
}

void PhoneLoopDP::ProcessFrame() {
  if (nextFrame_ >= frames_.size()) return;
  frameValues_ += scores_.GetFrameValue();
  PassOn();
  FrameScores scores;
  scores.Fetch(scores_);
  // The cap keeps nodes that nobody has reached from growing, and the result within 32 bits.
  for (Node& node : nodes_) node.score = std::min(node.score + scores.Of(node.state), kWorst);
  // Only the boundary nodes count, so a chain that is still being said gives no result yet.
  best_ = std::min(nodes_.front().score, nodes_.back().score);
  ++nextFrame_;
}

// Each node takes what is best before the frame: its own score or that of the node before it.
void PhoneLoopDP::PassOn() noexcept {
  Node& start = nodes_.front();
  Node& end = nodes_.back();
  const std::int64_t endBefore = end.score;
  std::size_t at = 1;
  for (const std::size_t chainEnd : chainEnds_) {
    std::int64_t entering = start.score + entryPenalty_;
    for (; at < chainEnd; ++at) {
      const std::int64_t own = nodes_[at].score;
      // The old score is kept for the next node, so that nothing runs through two nodes in one
      // frame. With a start of 5, a penalty of 30 and nodes of 10 and 20, the nodes become 10 and
      // 10, and 20 goes to the end.
      nodes_[at].score = std::min(own, entering);
      entering = own;
    }
    end.score = std::min(end.score, entering);
  }
  // The old score of the end decides, but the new one is handed on. With a start of 50, an old end
  // of 40 and a chain that comes in with 35, the start gets 35; with an old end of 60 it stays at
  // 50 for this frame.
  if (endBefore < start.score) start.score = end.score;
}

std::uint32_t PhoneLoopDP::GetLoopScore() const {
  return ShiftLeft(static_cast<std::uint32_t>(best_) + frameValues_, scores_.GetScoreShift());
}

}  // namespace tessal
