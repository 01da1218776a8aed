// What goes into the tables of a byte code: the labels, label pairs and runs of arcs to which
// records refer because that is shorter than writing them out.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fst/packed/byte_code.h"
#include "tessal/fst/packed/run_table.h"

namespace tessal::fst {

struct FSTPackedTables {
  explicit FSTPackedTables(const FSTPackedByteCode& code) noexcept
      : inputs(code.inputTable), pairs(code.pairTable), runs(code.runTable, code.pairTable) {}

  FSTPackedLabelTable inputs;
  FSTPackedLabelTable pairs;
  FSTPackedRunTable runs;
  // The first label pair with each input. The arcs of chains have no output, but can take their
  // input from there.
  boost::unordered_flat_map<Label, std::uint32_t> pairOfInput;
};

// Gives the arcs of states in the order in which they are written: sorted, unless the source
// declares them sorted anyway, and the epsilon arcs always first.
class FSTPackedArcOrder {
 public:
  explicit FSTPackedArcOrder(const FST& source)
      : isSorted_(source.properties().Has(kPropertyArcsSorted)) {}

  // The span is good until the next call, and no longer than the state.
  std::span<const FSTArc> ArcsOf(const FSTState& state);

 private:
  bool isSorted_;
  std::vector<FSTArc> sorted_;
};

// Counts how often labels occur and what they would take when written out; then adds to the tables
// what takes less there, the most profitable first, since short indexes are few. `options` is the
// option word. The other arguments are those of FSTPacker::Analyze.
void FillPackedTables(FST& source, const FSTPackedArcCoder& coder, std::uint32_t options,
                      std::span<const StateId> writeOrder, std::span<const StateId> chainHeads,
                      FSTPackedTables& tables);

}  // namespace tessal::fst
