// Names the neighbours of units at word boundaries without new states.
//
// FSTContextExpand splits states where their context matters. Here they stay as they are: an arc at
// a word boundary becomes one arc for each unit before it and each unit behind it. That is smaller,
// and more is accepted than is right, since a path can choose one neighbour and go on with another.
//
// It takes two passes:
//
//   FSTUnitExpand expand(network, units, finalUnit, neutralUnit);
//   FSTCount(expand);                            // any walk through all states
//   expand.StartExpansion();
//
// The engine's own searches want the right neighbours, and take FSTContextExpand. This is for hosts
// that make networks for devices in which there is no room for its states.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/distance/phones/context_units.h"
#include "tessal/fst/arc_set.h"
#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

// Every unit can also be the last one.
inline constexpr std::uint32_t UNITEXPAND_MODE_FINALAFTEREACH = 1;
// What stands behind a word boundary, or in front of it, is not looked at.
inline constexpr std::uint32_t UNITEXPAND_MODE_NEUTRALRIGHT = 2;
inline constexpr std::uint32_t UNITEXPAND_MODE_NEUTRALLEFT = 4;
// Any of these bits means the second pass.
inline constexpr std::uint32_t UNITEXPAND_MODE_EXPAND = 0xF000;

class FSTUnitExpand final : public FSTUnaryOperator {
 public:
  // `units` must outlive the operator; it gets new entries in the second pass. `finalUnit` stands
  // behind the last unit of a path, `neutralUnit` for neighbours that aren't known.
  FSTUnitExpand(Ref<FST> source, ContextUnits& units, std::uint16_t finalUnit,
                std::uint16_t neutralUnit, std::uint32_t mode = 0);

  // Ends the first pass.
  void StartExpansion() noexcept { mode_ |= UNITEXPAND_MODE_EXPAND; }

  // In the first pass the source's state. In the second an arc at a word boundary vanishes when
  // nothing leads to its state or its target has no unit behind it.
  // REQUIRES in the second pass: the first one has seen this state and those that it leads to.
  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetMaxBranchFactor() override { return FST::GetMaxBranchFactor(); }
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  using Unit = std::uint16_t;
  struct UnitHash {
    std::uint64_t operator()(Unit unit) const noexcept { return HashWords(unit); }
  };
  using UnitSet = IndexedSet<Unit, UnitHash>;
  struct FSTUnitRecord {
    UnitSet leftUnits;
    UnitSet rightUnits;
    bool isAnalysed = false;
  };

  void Analyse(const FSTState& state);
  void AddLeftUnit(StateId target, Label label);
  void AddRightUnit(const FSTState& state, Label label);
  void AddRightUnitsBehind(const FSTState& state, StateId next);
  void AddUnit(UnitSet& to, Unit unit);

  void CarryLeftUnits();
  void ExpandArc(const FSTState& state, const FSTArc& arc, ArcSet& arcs);

  ContextUnits& units_;
  Unit finalUnit_;
  Unit neutralUnit_;
  std::uint32_t mode_;

  boost::unordered_flat_map<StateId, FSTUnitRecord, StateIdHash> unitRecords_;
  struct EpsilonArc {
    StateId from;
    StateId to;
  };
  // Those over which left units have yet to be carried.
  std::vector<EpsilonArc> epsilonArcs_;
};

}  // namespace tessal::fst
