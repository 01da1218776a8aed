// Writes FSTs in the field syntax.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/fst/stored.h"

namespace tessal::fst {

class FSTFieldSyntaxBuilder final : public FSTBufferBuilder {
 public:
  FSTFieldSyntaxBuilder() { WriteProvisional(); }
  explicit FSTFieldSyntaxBuilder(const FSTStreamCallbacks& callbacks)
      : FSTBufferBuilder(callbacks) {
    WriteProvisional();
  }

  // Throws when a final state has a weight, or when some states are tagged and others aren't.
  void Build(FST& source) override;

  // The stored ids of the source's states, by their ids there.
  std::vector<StateId> ReleaseStateMap() noexcept { return std::exchange(stateMap_, {}); }

 private:
  void WriteProvisional();
  // Writes the records and returns the state table.
  std::vector<std::uint32_t> WriteRecords(FST& source, const std::vector<StateId>& order);
  void WriteRecord(const std::vector<FSTArc>& arcs, bool hasImpliedTarget);

  std::vector<StateId> stateMap_;
};

}  // namespace tessal::fst
