// A compact FST of states that somebody computes one by one.
//
// It is for hosts whose memory has no room for an FST that grows. The engine's own FSTs of this
// kind are small, and made with an FSTFlatBuilder in one pass.
#pragma once

#include <cstddef>
#include <cstdint>

#include "tessal/fst/flat.h"

namespace tessal::fst {

// The states are added in two passes over the same walk: the first one counts them, so that the
// second one puts them down without ever making room again.
//
//   FSTCompact2 compact(pool);
//   for (std::uint32_t pass = 0; pass < 2; ++pass) {
//     for (...) compact.AddState(state, pass);
//   }
//   Ref<FSTFlat> fst = compact.AddStateFinish();
//
// States keep their ids. The first one is the initial state.
class FSTCompact2 {
 public:
  explicit FSTCompact2(Ref<FSTStatePool> pool) : builder_(std::move(pool)) {}

  // REQUIRES: pass is 0 or 1, and never goes back.
  void AddState(const FSTState& state, std::uint32_t pass);
  // InconsistentError when the passes added different numbers of states or arcs.
  Ref<FSTFlat> AddStateFinish();

 private:
  struct Count {
    std::uint32_t states = 0;
    std::size_t arcs = 0;
    friend bool operator==(const Count&, const Count&) = default;
  };

  FSTFlatBuilder builder_;
  Count counts_[2];
};

}  // namespace tessal::fst
