// The four byte codes of packed FSTs. They differ only in the choices that stand here; the records
// themselves are explained in byte_code_packer.cc.
//
//   CNC      no weights                         inputs from -2 to 65533
//   VDE      one weight other than 0            inputs as in CNC
//   SLM      weights from -16383 to 16383       inputs as in CNC
//   GENERIC  anything
#pragma once

#include <cstdint>
#include <span>

#include "tessal/fst/packed/label_table.h"
#include "tessal/fst/packed/packer.h"

namespace tessal::fst {

// One way to store a label in an arc that refers to no table.
struct FSTPackedField {
  enum Kind : std::uint8_t {
    None,      // FST_LABEL_EPSILON
    Relative,  // the difference to the label of the arc before
    Absolute,  // the label
  };
  std::uint8_t code;  // in the first byte of the arc
  Kind kind;
  std::uint8_t size;  // bytes of the field
};

// Each list in the order of preference.
namespace PackedFields {
using F = FSTPackedField;
inline constexpr F kInputs[] = {
    {0, F::None, 0}, {1, F::Relative, 0}, {2, F::Relative, 1}, {3, F::Absolute, 2}};
inline constexpr F kShortInputs[] = {{0, F::Relative, 1}, {1, F::Absolute, 2}};
inline constexpr F kWideInputs[] = {
    {0, F::Relative, 1}, {1, F::Relative, 2}, {2, F::Relative, 3}, {3, F::Absolute, 4}};
inline constexpr F kOutputs[] = {{0, F::None, 0},     {1, F::Relative, 0}, {2, F::Relative, 1},
                                 {5, F::Absolute, 2}, {3, F::Relative, 2}, {6, F::Absolute, 3},
                                 {4, F::Relative, 3}, {7, F::Absolute, 4}};
inline constexpr F kWideOutputs[] = {
    {0, F::Relative, 1}, {1, F::Relative, 2}, {2, F::Relative, 3}, {3, F::Absolute, 4}};
}  // namespace PackedFields

struct FSTPackedByteCode {
  enum class Weights : std::uint8_t {
    None,
    Common,  // a bit says whether an arc has the one weight that there is
    Short,   // one or two bytes
    Wide,    // as many bytes as the largest weight needs
  };

  const char* inputOutOfRange;
  const char* weightOutOfRange;
  Weights weights;

  // Types of the tables of input labels, of label pairs and of runs of arcs.
  std::uint32_t inputTable, pairTable, runTable;

  // The first byte of an arc that refers to no table has an input code, a weight bit and an output
  // code.
  std::uint8_t inputShift, weightBit, outputMask;
  std::span<const FSTPackedField> inputs, outputs;
  // What the first arc of a state is relative to.
  Label firstInput, firstOutput;

  // How many bytes the number of arcs may take behind the first one of a record.
  std::uint8_t maxCountBytes;
  std::uint32_t maxArcs;
  // Bytes of an input label in a chain record with the code 0.
  std::uint8_t leastChainInput;

  constexpr bool IsWide() const noexcept { return weights == Weights::Wide; }
  // Whether the tables keep the weights of arcs, and the records those of final states.
  constexpr bool StoresWeights() const noexcept { return weights >= Weights::Short; }
};

inline constexpr FSTPackedByteCode kPackedCnc = {
    .inputOutOfRange = "Cannot encode FST in format CNC (arc input out of range)",
    .weightOutOfRange = "Cannot encode FST in format CNC",
    .weights = FSTPackedByteCode::Weights::None,
    .inputTable = 4,
    .pairTable = 3,
    .runTable = 6,
    .inputShift = 3,
    .weightBit = 0,
    .outputMask = 7,
    .inputs = PackedFields::kInputs,
    .outputs = PackedFields::kOutputs,
    .firstInput = 0,
    .firstOutput = 0,
    .maxCountBytes = 2,
    .maxArcs = 0x3FFFE,
    .leastChainInput = 0};
inline constexpr FSTPackedByteCode kPackedVde = [] {
  FSTPackedByteCode code = kPackedCnc;
  code.inputOutOfRange = "Cannot encode FST in format VDE (arc input out of range)";
  code.weightOutOfRange = "Cannot encode FST in format VDE (arc weight neither 0 nor WTP)";
  code.weights = FSTPackedByteCode::Weights::Common;
  code.inputShift = 4;
  code.weightBit = 8;
  code.inputs = PackedFields::kShortInputs;
  return code;
}();
inline constexpr FSTPackedByteCode kPackedSlm = [] {
  FSTPackedByteCode code = kPackedVde;
  code.inputOutOfRange = "Cannot encode FST in format SLM (arc input out of range)";
  code.weightOutOfRange = "Cannot encode FST in format SLM (arc weight out of range)";
  code.weights = FSTPackedByteCode::Weights::Short;
  code.pairTable = 5;
  code.runTable = 7;
  code.firstInput = FST_LABEL_EPSILON;
  return code;
}();
inline constexpr FSTPackedByteCode kPackedGeneric = {
    .inputOutOfRange = "",  // there is none
    .weightOutOfRange = "Cannot encode FST in format GENERIC (arc weight out of range)",
    .weights = FSTPackedByteCode::Weights::Wide,
    .inputTable = 2,
    .pairTable = 1,
    .runTable = 8,
    .inputShift = 3,
    .weightBit = 4,
    .outputMask = 3,
    .inputs = PackedFields::kWideInputs,
    .outputs = PackedFields::kWideOutputs,
    .firstInput = FST_LABEL_EPSILON,
    .firstOutput = FST_LABEL_EPSILON,
    .maxCountBytes = 4,
    .maxArcs = kMaxStoredArcs,
    .leastChainInput = 1};

// How an arc is written that refers to no table.
struct FSTPackedArcForm {
  const FSTPackedField* input;
  const FSTPackedField* output;
  std::uint32_t weightBytes;
  bool fitsWeight;  // else only a table can hold the arc

  std::uint32_t Bytes() const noexcept { return input->size + output->size + weightBytes; }
};

// A byte code together with what it takes from the FST as a whole.
class FSTPackedArcCoder {
 public:
  FSTPackedArcCoder(const FSTPackedByteCode& code, const FSTPacked3Stats& stats);

  const FSTPackedByteCode& code() const noexcept { return code_; }
  // Positive output labels are stored less this.
  std::uint32_t outputBase() const noexcept { return outputBase_; }
  // Of the weights, when they are wide.
  std::uint32_t weightWidth() const noexcept { return weightWidth_; }
  // No arc or final state may weigh more, with either sign.
  Weight maxWeight() const noexcept { return maxWeight_; }

  // `previous` is the arc before it in the record, or null.
  FSTPackedArcForm FormOf(const FSTArc& arc, const FSTArc* previous) const;
  std::uint32_t AbsoluteOutput(Label output) const noexcept {
    return SignedLabel(output) > 0 ? output - outputBase_ : output;
  }
  // Bytes of a weight field: a final weight, or the difference to the arc before. There is none for
  // arcs that weigh nothing.
  std::uint32_t WeightBytes(std::int64_t weight) const noexcept;
  // Bytes of the input label in a chain record.
  std::uint32_t ChainInputBytes(Label input) const noexcept;
  // What the tables keep of an arc.
  FSTPackedTuple TupleOf(const FSTArc& arc) const noexcept {
    return {arc.input, arc.output, code_.StoresWeights() ? arc.weight : 0};
  }

 private:
  bool FitsInput(const FSTPackedField& field, Label input, const FSTArc* previous) const noexcept;
  bool FitsOutput(const FSTPackedField& field, Label output, const FSTArc* previous) const noexcept;

  const FSTPackedByteCode& code_;
  std::uint32_t outputBase_;
  std::uint32_t weightWidth_ = 0;
  Weight maxWeight_;
};

}  // namespace tessal::fst
