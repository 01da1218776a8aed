// The best sentences that the words of each block make.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>

#include "tablectx/search/alignment.h"
#include "tablectx/search/collection.h"
#include "tablectx/search/fuzzy_settings.h"

namespace tessal {

// Equally good chains of words for the rows of a block.
struct CandidateGroup {
  RowPartition::BlockId block = RowPartition::kOutside;  // kOutside: no row
  std::int32_t blockScore = 0;
  std::int32_t score = 0;  // of each chain
  ChainAligner::Chains chains;

  bool HasRows() const noexcept { return block != RowPartition::kOutside; }
};
using CandidateGroups = std::pmr::vector<CandidateGroup>;

// The best group first. Blocks must come in the order of their scores; once there are enough good
// chains, the rest isn't looked at.
CandidateGroups AlignCandidates(const FuzzyCollection& collection,
                                std::span<const CollectedBlock> blocks, ChainAligner& aligner,
                                const FuzzySettings& settings, std::pmr::memory_resource* arena);

}  // namespace tessal
