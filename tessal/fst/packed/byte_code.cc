#include "tessal/fst/packed/byte_code.h"

#include <algorithm>

namespace tessal::fst {
namespace {

constexpr Weight kMaxShortWeight = 16383;
constexpr std::int64_t kMaxOutputStep = 0x7FFFFE;

constexpr std::int64_t Magnitude(std::int64_t value) { return value < 0 ? -value : value; }

// Bytes that hold the weight and a sign. The least of all weights has no magnitude in 32 bits and
// counts as 0: no arc that weighs so much can be stored.
std::uint32_t WeightWidth(Weight weight) {
  const std::int64_t magnitude = Magnitude(weight);
  if (magnitude == 0 || magnitude > kWeightBlocked) return 0;
  std::uint32_t width = 1;
  while (magnitude >> (8 * width - 1) != 0) ++width;
  return width;
}

}  // namespace

FSTPackedArcCoder::FSTPackedArcCoder(const FSTPackedByteCode& code, const FSTPacked3Stats& stats)
    : code_(code),
      outputBase_(static_cast<std::uint32_t>(stats.minPositiveOutput) - 1),
      maxWeight_(kMaxShortWeight) {
  if (!code.IsWide()) return;
  weightWidth_ = std::max({WeightWidth(stats.maxWeight), WeightWidth(stats.minWeight),
                           WeightWidth(stats.maxFinalWeight), WeightWidth(stats.minFinalWeight)});
  maxWeight_ =
      weightWidth_ == 0 ? 0 : static_cast<Weight>((std::uint32_t{1} << (8 * weightWidth_ - 1)) - 1);
}

std::uint32_t FSTPackedArcCoder::ChainInputBytes(Label input) const noexcept {
  std::uint32_t bytes = code_.leastChainInput;
  while (bytes < 4 && input >> (8 * bytes) != 0) ++bytes;
  return bytes;
}

FSTPackedArcForm FSTPackedArcCoder::FormOf(const FSTArc& arc, const FSTArc* previous) const {
  const FSTPackedField* input = code_.inputs.data();
  while (!FitsInput(*input, arc.input, previous)) ++input;
  const FSTPackedField* output = code_.outputs.data();
  while (!FitsOutput(*output, arc.output, previous)) ++output;
  const std::int64_t step = std::int64_t{arc.weight} - (previous != nullptr ? previous->weight : 0);
  const bool hasField = code_.StoresWeights() && arc.weight != 0;
  return {input, output, hasField ? WeightBytes(step) : 0,
          !hasField || Magnitude(step) <= maxWeight_};
}

bool FSTPackedArcCoder::FitsInput(const FSTPackedField& field, Label input,
                                  const FSTArc* previous) const noexcept {
  if (field.kind == FSTPackedField::None) return input == FST_LABEL_EPSILON;
  if (field.kind == FSTPackedField::Absolute) return true;
  const Label from = previous != nullptr ? previous->input : code_.firstInput;
  return (input - from) >> (8 * field.size) == 0;
}

bool FSTPackedArcCoder::FitsOutput(const FSTPackedField& field, Label output,
                                   const FSTArc* previous) const noexcept {
  if (field.kind == FSTPackedField::None) return output == FST_LABEL_EPSILON;
  if (field.kind == FSTPackedField::Absolute) {
    return field.size == 4 || AbsoluteOutput(output) >> (8 * field.size) == 0;
  }
  const Label from = previous != nullptr ? previous->output : code_.firstOutput;
  if (field.size == 0) return output == from;
  // GENERIC goes on from whatever was there, the others only from a real label.
  if (!code_.IsWide() && (previous == nullptr || from == FST_LABEL_EPSILON)) return false;
  const std::int64_t step = Magnitude(SignedLabel(output - from));
  return step <= kMaxOutputStep && step >> (8 * field.size - 1) == 0;
}

// REQUIRES: it fits.
std::uint32_t FSTPackedArcCoder::WeightBytes(std::int64_t weight) const noexcept {
  if (code_.IsWide()) return weightWidth_;
  return Magnitude(weight) < 64 ? 1 : 2;
}

}  // namespace tessal::fst
