// The compressed flat format: one buffer of short state records, without any directory.
//
// The id of a state is the position of its record, so that a state is found without a search. Made
// for FSTs whose arcs weigh little or nothing, such as the contents of tables: unless the source
// has a cycle, arc weights are stored only from 0 to 127, and others become the nearest of these.
// See compressed_builder.cc for the format.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "tessal/fst/stored_reader.h"

namespace tessal::fst {

// Bits of the header's mode.
inline constexpr std::uint32_t kCompressedAcyclic = 1;
inline constexpr std::uint32_t kCompressedCyclic = 2;
inline constexpr std::uint32_t kCompressedHasMaxArcs = 4;

class FSTCompressed final : public FSTStored {
 public:
  // Encodes what can be reached from the initial state. Throws a DataError for labels and weights
  // that the format has no room for, and a LimitError for a state with more than 1023 arcs. The
  // arcs come back sorted by input label.
  static Ref<FSTCompressed> FromFST(FST& source);

  // Loads and checks the tables.
  FSTCompressed(StoredFST stored, Ref<FSTStatePool> pool);

  StateId GetInitialStateId() override { return initial_; }
  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetStateFlags(StateId id) override;
  Weight GetFinalStateWeight(StateId id) override;
  StateId GetMaxStateId() override;
  std::uint32_t GetMaxBranchFactor() override;
  // Forgets where the source's states are.
  void Reset() override { SetStateMap({}); }
  std::vector<std::byte> FillBuffer() override;
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  bool HasRecord(StateId id) const noexcept { return id < stored().size() - records_; }

  std::uint64_t records_;  // the position of the first record in the buffer
  StateId initial_;
  std::uint32_t maxArcs_ = kMaxStoredArcs;
  bool isCyclic_;
  StoredSection arcTable_;
  StoredSection chainInputs_;
  StoredArcCount arcCount_;
};

}  // namespace tessal::fst
