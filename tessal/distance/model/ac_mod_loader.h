// Reads the tables of an acoustic model from its stream and checks them once, so that whoever reads
// them later needs no checks.
//
// What holds for loaded tables, beside the sizes that ac_mod_header.h states:
//
// - There are at most 32768 states. Without group tables (groupTable is empty) there are no group
//   states to score, whatever the header's counts say.
// - Offsets of groups and group states ascend and stay inside; members of groups are direct states;
//   entries of group states are groups. The filler group state exists, and its first group has a
//   member. So do the states that decoders add up.
// - There are at most 4096 groups, each of which costs calculators 2 KB.
// - nbrMixtureStates <= nbrDirectStates. There are at most 32 parameter sets; they ascend and end
//   at featureDim at the latest.
// - If some state has components, the model has mean offsets, and each of `means`, `precisions` and
//   `packedMeans` that is not empty holds all components of all states; so does each of
//   `componentWeights` and `componentConstants`. At least one of `means` and `packedMeans` is
//   there.
// - The sets of adapted states are below the number of sets.
// - The phonetic tree is as PhoneticTree::Check demands.
// - The phone loop has the group that is looped through; all phones of its chains are phones of
//   the tree, and its boundary state is a state, unless the model has none.
// - With a network: its input is one feature vector; it has no more outputs than there are direct
//   states; nnMap has an entry for each direct state, nnLists one for each direct state that is no
//   output, of units that are outputs.
#pragma once

#include "tessal/distance/model/ac_mod_tables.h"
#include "tessal/platform/block_stream.h"

namespace tessal {

// Throws a DataError ("Invalid language file") for what is missing or damaged, a VersionError for
// sections of a later version.
AcModTables LoadAcModTables(const BlockStreamReader& stream, MemoryResource* resource);

}  // namespace tessal
