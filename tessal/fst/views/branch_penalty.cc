#include "tessal/fst/views/branch_penalty.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "tessal/fst/stored.h"

namespace tessal::fst {
namespace {

// The logarithm to base 2 of x / 2^k with k fractional bits. Squaring a number between 1 and 2
// doubles its logarithm; whether the square passes 2 is the next bit.
// REQUIRES: x >= 2^k, k <= 16.
std::uint32_t Log2Fixed(std::uint64_t x, std::uint32_t k) noexcept {
  const std::uint32_t one = 1u << k;
  const std::uint64_t two = std::uint64_t{2} << k;
  std::uint32_t result = 0;
  for (; x >= two; x /= 2) result += one;
  for (std::uint32_t bit = one / 2; bit != 0; bit /= 2) {
    x = (x * x) >> k;
    if (x < two) continue;
    x /= 2;
    result += bit;
  }
  return result;
}

// Entry k is 20 ln(2) with k fractional bits.
constexpr std::uint64_t kLogTable[17] = {13,    27,     55,     110,    221,   443,
                                         887,   1774,   3548,   7097,   14195, 28391,
                                         56782, 113565, 227130, 454260, 908521};

}  // namespace

FSTBranchPenalty::FSTBranchPenalty(Ref<FST> source, LabelSide side, std::uint32_t percent)
    : FSTRewriteOperator(FSTKIND_OPERATOR, std::move(source)), side_(side), percent_(percent) {
  // New weights can change the order of arcs.
  InheritProperties(0, 0, kPropertyArcsSorted, kStoredProperties);
}

std::uint32_t FSTBranchPenalty::Penalty(std::uint32_t choices) noexcept {
  // As many fractional bits as there is room for above the number.
  const auto k = static_cast<std::uint32_t>(std::min(std::countl_zero(choices), 16));
  const std::uint64_t log2 = Log2Fixed(std::uint64_t{choices} << k, k);
  return static_cast<std::uint32_t>((log2 * kLogTable[k]) >> k >> k);
}

bool FSTBranchPenalty::IsChoice(const FSTArc& arc) const noexcept {
  return !arc.IsEpsilon() && arc.weight != kWeightBlocked &&
         IsWordLabel(side_ == LabelSide::Input ? arc.input : arc.output);
}

void FSTBranchPenalty::Rewrite(FSTStateDraft& draft) const {
  const auto arcs = draft.Arcs();
  const bool canEnd =
      (draft.flags() & FSTFlagStateIsFinal) != 0 && draft.finalWeight() != kWeightBlocked;
  const auto nbrArcs =
      std::count_if(arcs.begin(), arcs.end(), [this](const FSTArc& arc) { return IsChoice(arc); });
  const std::uint32_t choices = static_cast<std::uint32_t>(nbrArcs) + (canEnd ? 1 : 0);
  if (choices == 0) return;
  const auto weight = static_cast<Weight>(std::min<std::uint64_t>(
      std::uint64_t{Penalty(choices)} * percent_ / 100, kWeightBlocked - 1));
  for (FSTArc& arc : arcs) {
    if (IsChoice(arc)) arc.weight = weight;
  }
  if (canEnd) draft.SetFinalWeight(weight);
}

FSTMemoryInfo FSTBranchPenalty::GetMemoryInfo() {
  return source().GetMemoryInfo() + FSTMemoryInfo{sizeof side_ + sizeof percent_, 0};
}

}  // namespace tessal::fst
