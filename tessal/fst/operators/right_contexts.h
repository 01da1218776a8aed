// Which units can follow an arc of a search network.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "tessal/distance/phones/context_units.h"
#include "tessal/fst/fst.h"
#include "tessal/fst/indexed_set.h"

namespace tessal::fst {

// Two units that stand for no particular neighbour, as the acoustic model numbers them.
struct NeutralUnits {
  std::uint16_t pausePhone;  // also the edge of the utterance
  std::uint16_t anyPhone;    // unknown

  bool Has(std::uint16_t unit) const noexcept {
    return unit == pausePhone || unit == anyPhone || unit == ContextUnits::kNoPhone;
  }
};

// What happens to word boundaries; see FSTContextExpand.
inline constexpr std::uint32_t CTXEXPAND_MODE_BOUNDARYUNIT = 1;
inline constexpr std::uint32_t CTXEXPAND_MODE_NULLARCS = 2;

// How an arc goes on when the unit behind it is a given one. All but the last one become part of
// what a context state is.

// The context state has, instead of its source state's arcs, one null arc to its twin without this
// flag.
inline constexpr std::uint16_t CTXUNIT_PASSTHROUGH = 0x0001;
// Its null arcs become epsilon arcs; those back to itself vanish.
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
// It was reached without a unit, and has arcs without unit too.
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

// Thousands of words can end where thousands begin. So what follows a state is found out once, and
// kept until Reset.
class RightContexts {
 public:
  RightContexts(const ContextUnits& units, NeutralUnits neutral, std::uint32_t mode) noexcept
      : units_(units), neutral_(neutral), mode_(mode) {}

  // What can follow an arc with label `input` to `target`, through epsilon arcs too. `fromTagged`:
  // the arc leaves a word boundary. The span is good until the next call.
  std::span<const FSTContextUnit> Collect(FST& network, bool fromTagged, Label input,
                                          const FSTState& target);

  void Reset();

  std::size_t MemoryInUse() const noexcept {
    return known_.MemoryInUse() + list_.capacity() * sizeof(FSTContextUnit) +
           open_.capacity() * sizeof(StateId) + answers_.bucket_count() * sizeof(*answers_.begin());
  }

 private:
  std::uint16_t UnitOf(Label label) const;
  void Add(std::uint16_t unit, std::uint16_t flags);
  void AddAll(FST& network, bool fromTagged, Label input, const FSTState& target);
  void AddSilence();
  void AddBehindEpsilon(FST& network, bool crosses, const FSTState& target, StateId next);
  void AddBehindNullArc(FST& network, const FSTState& target, StateId next);
  void AddArc(FST& network, bool crosses, std::uint16_t flags, const FSTState& target,
              const FSTArc& arc);

  const ContextUnits& units_;
  NeutralUnits neutral_;
  std::uint32_t mode_;
  bool allNeutral_ = true;
  // Thousands of words that begin with the same unit are one entry.
  struct EntryHash {
    std::uint64_t operator()(std::uint32_t entry) const noexcept { return HashWords(entry); }
  };
  IndexedSet<std::uint32_t, EntryHash> known_;
  // All answers, one behind the other, and where each begins and ends.
  std::vector<FSTContextUnit> list_;
  boost::unordered_flat_map<std::uint64_t, std::pair<std::size_t, std::size_t>> answers_;
  std::vector<StateId> open_;
};

}  // namespace tessal::fst
