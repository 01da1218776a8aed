// The best scores of the groups in the first frames of an utterance.
//
// One pass over the frames records them; later passes over the same frames, also backward ones,
// replay them instead of scoring all members of all groups again.
#pragma once

#include <algorithm>
#include <bitset>
#include <cstdint>
#include <vector>

#include "tessal/distance/scoring/score_source.h"

namespace tessal {

class GroupHistory {
 public:
  GroupHistory(std::uint32_t nbrGroups, MemoryResource* resource)
      : nbrGroups_(nbrGroups), rows_(std::size_t{kFrames} * nbrGroups, resource) {}

  // A new pass begins to record.
  void Forget() noexcept { recorded_.reset(); }

  // Takes over the bests of n frames, from `frame` on in the direction of processing: a row of
  // nbrGroups for each. Frames late in an utterance are not kept.
  void Record(std::uint32_t frame, std::uint32_t n, bool backward, const Score* bests) noexcept {
    if (!Covers(frame, n, kFrames - 1)) return;
    for (std::uint32_t k = 0; k < Reach(frame, n, backward); k++) {
      const std::uint32_t row = backward ? frame - k : frame + k;
      std::copy_n(bests + std::size_t{k} * nbrGroups_, nbrGroups_, Row(row));
      recorded_.set(row);
    }
  }

  // Gives back what Record took, if it took all of these frames and they lie before `end`.
  [[nodiscard]] bool Replay(std::uint32_t frame, std::uint32_t n, bool backward, std::uint32_t end,
                            Score* bests) noexcept {
    if (!Covers(frame, n, std::min(end, kFrames - 1))) return false;
    const std::uint32_t reach = Reach(frame, n, backward);
    for (std::uint32_t k = 0; k < reach; k++) {
      if (!recorded_[backward ? frame - k : frame + k]) return false;
    }
    for (std::uint32_t k = 0; k < reach; k++) {
      std::copy_n(Row(backward ? frame - k : frame + k), nbrGroups_,
                  bests + std::size_t{k} * nbrGroups_);
    }
    return true;
  }

 private:
  static constexpr std::uint32_t kFrames = 1024;

  static bool Covers(std::uint32_t frame, std::uint32_t n, std::uint32_t end) noexcept {
    return frame < end && n <= end - frame;
  }
  // Backward there is nothing before frame 0.
  static std::uint32_t Reach(std::uint32_t frame, std::uint32_t n, bool backward) noexcept {
    return backward ? std::min(n, frame + 1) : n;
  }
  Score* Row(std::uint32_t frame) noexcept {
    return rows_.data() + std::size_t{frame} * nbrGroups_;
  }

  std::uint32_t nbrGroups_;
  std::pmr::vector<Score> rows_;
  std::bitset<kFrames> recorded_;
};

}  // namespace tessal
