// Which units can follow an arc of a search network.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "distance/context_units.h"
#include "fst/fst.h"
#include "fst/indexed_set.h"

namespace tessal::fst {

// Two units that stand for no particular neighbour, as the acoustic model numbers them.
struct NeutralUnits {
  std::uint16_t boundary;  // silence, the edge of the utterance
  std::uint16_t wildcard;  // unknown

  bool Has(std::uint16_t unit) const noexcept {
    return unit == boundary || unit == wildcard || unit == ContextUnits::kNoPhone;
  }
};

// What happens to word boundaries; see FSTContextExpand.
inline constexpr std::uint32_t CTXEXPAND_MODE_BOUNDARYUNIT = 1;
inline constexpr std::uint32_t CTXEXPAND_MODE_NULLARCS = 2;

// How an arc goes on when the unit behind it is a given one. The low byte becomes part of what a
// context state is.

// The context state has, instead of its source state's arcs, one null arc to its twin without this
// flag.
inline constexpr std::uint16_t CTXUNIT_PASSTHROUGH = 0x0001;
// Its null arcs become epsilon arcs.
inline constexpr std::uint16_t CTXUNIT_NULLTOEPSILON = 0x0002;
// It is a word boundary.
inline constexpr std::uint16_t CTXUNIT_TAGSTATE = 0x0004;
// No context state is needed.
inline constexpr std::uint16_t CTXUNIT_NOTUPLE = 0x0008;
// It has only the null arcs of its source state.
inline constexpr std::uint16_t CTXUNIT_NULLONLY = 0x0010;
// It has only the arcs without input.
inline constexpr std::uint16_t CTXUNIT_MINUSONEONLY = 0x0020;
// It has all arcs.
inline constexpr std::uint16_t CTXUNIT_SELFLOOP = 0x0040;
// An epsilon arc led there first.
inline constexpr std::uint16_t CTXUNIT_VIAEPSILON = 0x0100;
// Keeps its context state when all others don't need one.
inline constexpr std::uint16_t CTXUNIT_KEEPCONTEXT = 0x0200;

struct FSTContextUnit {
  std::uint16_t unit;
  std::uint16_t flags;
};

// An arc with input label 0 that carries no word.
constexpr bool IsSilentNullArc(const FSTArc& arc) noexcept {
  return arc.input == 0 && (arc.output == 0 || (arc.output & kLabelTagBit) != 0);
}

class RightContexts {
 public:
  RightContexts(const ContextUnits& units, NeutralUnits neutral, std::uint32_t mode) noexcept
      : units_(units), neutral_(neutral), mode_(mode) {}

  // What can follow an arc with label `input` to `target`, through epsilon arcs too; some of it
  // repeatedly. `fromTagged`: the arc leaves a word boundary. The span is good until the next call.
  std::span<const FSTContextUnit> Collect(FST& network, bool fromTagged, Label input,
                                          const FSTState& target);

  std::size_t MemoryInUse() const noexcept {
    return list_.capacity() * sizeof(FSTContextUnit) + open_.capacity() * sizeof(StateId);
  }

 private:
  struct IdHash {
    std::uint32_t operator()(StateId id) const noexcept { return HashWords(id); }
  };
  using VisitedStates = IndexedSet<StateId, IdHash>;

  std::uint16_t UnitOf(Label label) const;
  void Add(std::uint16_t unit, std::uint16_t flags) { list_.push_back({unit, flags}); }
  void AddSilence();
  void AddBehindEpsilon(FST& network, bool crosses, const FSTState& target, StateId next);
  void AddBehindNullArc(FST& network, const FSTState& target, StateId next);
  void AddArc(FST& network, bool crosses, std::uint16_t flags, const FSTState& target,
              const FSTArc& arc);

  const ContextUnits& units_;
  NeutralUnits neutral_;
  std::uint32_t mode_;
  bool allNeutral_ = true;
  std::vector<FSTContextUnit> list_;
  std::vector<StateId> open_;
};

}  // namespace tessal::fst
