// Moves paths through the units of an arc, by one frame or by two that share their scores.
//
// The slots of an arc tell what the best path costs that is in each of its units, and where that
// path entered the arc (`back`; 0 where there is none). The first slot is for those who enter in
// this step; it has no unit. Four slots are computed together, without branches: no processor can
// foresee costs. They also stand together in memory, where most arcs have no more than these.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>

#include "tessal/search/frame_scores.h"

namespace tessal {

// Slots of an arc. Those behind its last unit are left idle.
struct FourSlots {
  static constexpr std::int32_t kIdle = 0x3FFFFFFF;  // no path is here

  std::int32_t costs[kNbrLanes] = {kIdle, kIdle, kIdle, kIdle};
  std::uint32_t backs[kNbrLanes] = {};
  UnitId units[kNbrLanes] = {};

  // For an arc of so many units.
  static constexpr std::uint32_t NbrFor(std::uint32_t nbrUnits) noexcept {
    return nbrUnits / kNbrLanes + 1;
  }
};

template <std::uint32_t FramesPerStep>
class SlotMover {
 public:
  using Cost = std::int32_t;
  static constexpr Cost kIdle = FourSlots::kIdle;

  // Paths above the threshold are dropped; those that live become cheaper by the normaliser.
  SlotMover(const FrameScores& scores, Cost threshold, Cost normaliser) noexcept
      : scores_(scores),
        normaliser_(normaliser),
        most_{{0, threshold, threshold, threshold},
              {0, kIdle - 1, threshold, threshold},
              {0, kIdle - 1, kNever, threshold}} {}

  struct State {
    bool isLive;  // somebody is in the arc
    Cost end;     // of the last unit
  };

  // A path that enters beats one that is there; one that comes from the unit before beats one that
  // stays. Where any lives, `costs` gets a copy of all costs, and is moved behind it. Inlined, so
  // that it uses the vectors for which the caller is compiled.
  [[gnu::always_inline]] State Move(FourSlots* slots, std::uint32_t nbrUnits, Cost*& costs) {
    const bool isEntered = slots->costs[0] != kIdle;
    const bool forgets = FramesPerStep == 2 && nbrUnits == 2 && isEntered;
    const Lanes most = most_[isEntered + forgets];
    Moved moved =
        MoveFour<1>(*slots, kIsUnit[std::min(nbrUnits, kNbrLanes - 1)], most, Moved(), costs);
    if (nbrUnits < kNbrLanes) [[likely]] {
      const bool isLive = IsAny(moved.isLive);
      costs += isLive * kNbrLanes;
      return {isLive, slots->costs[nbrUnits]};
    }
    Lanes isAnyLive = moved.isLive;
    for (std::uint32_t k = kNbrLanes; k <= nbrUnits; k += kNbrLanes) {
      const Lanes isUnit = kIsUnit[std::min(nbrUnits - k, kNbrLanes - 1)] | Lanes{-1, 0, 0, 0};
      moved = MoveFour<0>(*++slots, isUnit, Lanes{} + most_[0][1], moved, costs + k);
      isAnyLive |= moved.isLive;
    }
    const bool isLive = IsAny(isAnyLive);
    if (isLive) costs += FourSlots::NbrFor(nbrUnits) * kNbrLanes;
    return {isLive, slots->costs[nbrUnits % kNbrLanes]};
  }

  // Of all arcs that were moved.
  Cost GetBest() const noexcept {
    return std::min(std::min(best_[0], best_[1]), std::min(best_[2], best_[3]));
  }
  std::uint32_t GetNbrLive() const noexcept {
    return static_cast<std::uint32_t>(nbrLive_[0] + nbrLive_[1] + nbrLive_[2] + nbrLive_[3]);
  }

 private:
  static constexpr Cost kNever = std::numeric_limits<Cost>::min();
  // By the number of the last slot: which of four have a unit.
  static constexpr Lanes kIsUnit[] = {{0, 0, 0, 0}, {0, -1, 0, 0}, {0, -1, -1, 0}, {0, -1, -1, -1}};

  // What the next four need to know of these.
  struct Moved {
    Lanes isLive;
    Lanes cost, back;                  // as they were
    Lanes half, halfBack, isHalfLive;  // behind the first frame of two
  };

  template <class T>
  static Lanes Load(const T* from) noexcept {
    Lanes lanes;
    std::memcpy(&lanes, from, sizeof lanes);
    return lanes;
  }
  template <class T>
  static void Store(Lanes lanes, T* to) noexcept {
    std::memcpy(to, &lanes, sizeof lanes);
  }
  // Each one goes up by one; the first one comes from the four before.
  static Lanes Shift(Lanes before, Lanes lanes) noexcept {
    return __builtin_shufflevector(before, lanes, 3, 4, 5, 6);
  }

  template <int First>
  [[gnu::always_inline]] Moved MoveFour(FourSlots& slots, Lanes isUnit, Lanes most,
                                        const Moved& before, Cost* costs) {
    const Lanes idle = Lanes{} + kIdle;
    Moved moved = {};
    moved.cost = Load(slots.costs);
    moved.back = Load(slots.backs);
    const Lanes ahead = Shift(before.cost, moved.cost);
    const Lanes isAhead = ahead <= moved.cost;
    Lanes cost = isAhead ? ahead : moved.cost;
    Lanes back = isAhead ? Shift(before.back, moved.back) : moved.back;
    Lanes isLive = (cost <= most) & isUnit;
    if constexpr (FramesPerStep == 1) {
      cost = isLive ? cost + scores_.template Of<First>(slots.units, isLive) - normaliser_ : idle;
    } else {
      moved.isHalfLive = isLive;
      isLive = (moved.isHalfLive | Shift(before.isHalfLive, moved.isHalfLive)) & isUnit;
      const Lanes score = scores_.template Of<First>(slots.units, isLive);
      moved.half = moved.isHalfLive ? cost + score - normaliser_ : idle;
      moved.halfBack = back;
      const Lanes halfAhead = Shift(before.half, moved.half);
      const Lanes isHalfAhead = halfAhead <= moved.half;
      cost = isLive ? (isHalfAhead ? halfAhead : moved.half) + score : idle;
      back = isHalfAhead ? Shift(before.halfBack, back) : back;
    }
    Store(cost, slots.costs);
    Store(cost, costs);
    Store(isLive & back, slots.backs);
    best_ = cost < best_ ? cost : best_;
    nbrLive_ -= isLive;
    moved.isLive = isLive;
    return moved;
  }

  FrameScores scores_;
  Cost normaliser_;
  // What paths in the first slots may cost. Whoever enters is heard, however bad. With two frames a
  // step, an arc of two units that is entered forgets who was in the second one.
  Lanes most_[3];
  Lanes best_ = Lanes{} + kIdle;
  Lanes nbrLive_ = {};
};

}  // namespace tessal
