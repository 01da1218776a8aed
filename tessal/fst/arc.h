// What FSTs are made of: state ids, labels, weights, flags and arcs.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <tuple>

namespace tessal::fst {

// States have ids that need not be dense: in stored FSTs they are positions in the buffer. Arrays
// by id are sized by the largest id, never by the number of states.
using StateId = std::uint32_t;
inline constexpr StateId kNoState = 0xFFFFFFFF;

// Labels are stored as unsigned numbers and ordered as signed ones: see SignedLabel.
using Label = std::uint32_t;
inline constexpr Label FST_LABEL_EPSILON = 0xFFFFFFFE;
// As input label: the arc consumes nothing and only carries a tag, its output label.
inline constexpr Label kLabelNoInput = 0xFFFFFFFF;
// Set in output labels that name a rule, a slot or a tag instead of a word.
inline constexpr Label kLabelTagBit = 0x40000000;
// As output label of an epsilon arc: enters one of several tags. The next tag on the path, which is
// the end of that one, tells which. See FSTJoinTags.
inline constexpr Label kLabelAnyTag = 0xC0000000;

constexpr std::int32_t SignedLabel(Label label) noexcept {
  return static_cast<std::int32_t>(label);
}

// 0 as output label means "no word", as FST_LABEL_EPSILON does.
constexpr bool IsWordLabel(Label output) noexcept {
  return output != 0 && output != FST_LABEL_EPSILON && output != kLabelNoInput;
}

// Moves a label into another range; the special labels stay what they are.
constexpr Label ShiftLabel(Label label, std::uint32_t offset) noexcept {
  return IsWordLabel(label) && label != kLabelAnyTag ? label + offset : label;
}

// Costs: lower is better.
using Weight = std::int32_t;
// No way: a path with such an arc can't be taken, whatever its other arcs weigh.
inline constexpr Weight kWeightBlocked = std::numeric_limits<Weight>::max();

// The weight of two arcs in a row. A sum that goes too far stops short of kWeightBlocked.
constexpr Weight AddWeights(Weight a, Weight b) noexcept {
  if (a == kWeightBlocked || b == kWeightBlocked) return kWeightBlocked;
  const std::int64_t sum = std::int64_t{a} + b;
  return static_cast<Weight>(
      std::clamp<std::int64_t>(sum, std::numeric_limits<Weight>::min(), kWeightBlocked - 1));
}

// State flags: the top four bits of a 32-bit word.
inline constexpr std::uint32_t FSTFlagStateIsFinal = 0x80000000;
// In search networks the mark of a word boundary.
inline constexpr std::uint32_t FSTFlagStateIsTagged = 0x40000000;
// Always derived from the arcs, never set by hand.
inline constexpr std::uint32_t FSTFlagStateHasEpsilonArcs = 0x20000000;
// At the entry of a slot: what is put there is announced with the slot's label.
inline constexpr std::uint32_t FSTFlagStateLabelsSlot = 0x10000000;
inline constexpr std::uint32_t kStateFlags = 0xF0000000;

// Chooses states, never arcs: a state that is handed out has all its arcs. ORed, each bit admits
// more states.
using FSTQuery = std::uint32_t;
inline constexpr FSTQuery kQueryHasEpsilonArcs = 1;
inline constexpr FSTQuery kQueryNoEpsilonArcs = 2;
inline constexpr FSTQuery kQueryFinal = 4;
inline constexpr FSTQuery kQueryAny = 8;

// Whether a state with `flags` is handed out for `query`.
constexpr bool CheckQuery(std::uint32_t flags, FSTQuery query) noexcept {
  const FSTQuery answers =
      kQueryAny |
      ((flags & FSTFlagStateHasEpsilonArcs) != 0 ? kQueryHasEpsilonArcs : kQueryNoEpsilonArcs) |
      ((flags & FSTFlagStateIsFinal) != 0 ? kQueryFinal : 0);
  return (answers & query) != 0;
}

struct FSTArc {
  StateId target;
  Label input;
  Label output;
  Weight weight;

  bool IsEpsilon() const noexcept { return input == FST_LABEL_EPSILON; }
  friend bool operator==(const FSTArc&, const FSTArc&) = default;
};

// The order of arcs in FSTs that declare them sorted (kPropertyArcsSorted). It holds within the
// epsilon arcs and within the other arcs of a state.
struct ArcOrder {
  bool operator()(const FSTArc& a, const FSTArc& b) const noexcept {
    const auto key = [](const FSTArc& arc) {
      return std::tuple(SignedLabel(arc.input), arc.weight, SignedLabel(arc.output), arc.target);
    };
    return key(a) < key(b);
  }
};

}  // namespace tessal::fst
