/*
 * Works out in advance, for each value of the low five bits of an arc's first byte, where its
 * numbers stand and how to put them together. MakeForm places input, output and weight in this
 * order, and each field begins at the size that the ones before have left, so the order of the
 * calls is that of the record.
 */
#include "tessal/fst/packed/arc_form.h"

#include <algorithm>
#include <span>

namespace tessal::fst {
namespace {

constexpr std::uint32_t kAllBits = 0xFFFFFFFF;

// REQUIRES: `fields` has an entry with this code.
const FSTPackedField& FindField(std::span<const FSTPackedField> fields, std::uint32_t code) {
  return *std::ranges::find(fields, code, &FSTPackedField::code);
}

// Adds the next field of the record.
void PlaceNumber(ArcForm& form, std::uint32_t lane, std::uint32_t bytes, bool isBigEndian,
                 std::uint32_t signBit) {
  for (std::uint32_t i = 0; i < bytes; ++i) {
    // Byte i counts from the low end of the lane. Two bytes at size 1 get the places 2, 1 when
    // big-endian and 1, 2 otherwise.
    const std::uint32_t place = form.size + (isBigEndian ? bytes - 1 - i : i);
    form.places[4 * lane + i] = static_cast<std::uint8_t>(place);
  }
  // In 64 bits, since four bytes mean a shift by 32. No bytes give a mask of 0.
  const std::uint64_t allBits = (std::uint64_t{1} << (8 * bytes)) - 1;
  form.magnitude[lane] = signBit != 0 ? signBit - 1 : static_cast<std::uint32_t>(allBits);
  form.sign[lane] = signBit;
  form.size = static_cast<std::uint8_t>(form.size + bytes);
}

void PlaceLabel(ArcForm& form, std::uint32_t lane, const FSTPackedField& field) {
  const bool isRelative = field.kind == FSTPackedField::Relative;
  // Inputs only grow from arc to arc; they are little-endian.
  const bool hasSign = lane == Lane::kOutput && isRelative && field.size != 0;
  PlaceNumber(form, lane, field.size, lane == Lane::kOutput,
              hasSign ? 1u << (8 * field.size - 1) : 0);
  if (isRelative) form.kept[lane] = kAllBits;
  if (field.kind == FSTPackedField::None) form.base[lane] = FST_LABEL_EPSILON;
}

void PlaceWeight(ArcForm& form, const FSTPackedByteCode& code, const ArcFormContext& context,
                 bool isLong) {
  if (code.weights == FSTPackedByteCode::Weights::Common) {
    form.base[Lane::kWeight] = static_cast<std::uint32_t>(context.commonWeight);
    return;
  }
  // The number is added to the weight of the arc before.
  form.kept[Lane::kWeight] = kAllBits;
  if (code.IsWide()) {
    const std::uint32_t width = context.weightWidth;
    PlaceNumber(form, Lane::kWeight, width, true, width != 0 ? 1u << (8 * width - 1) : 0);
    return;
  }
  // Must come before PlaceNumber, which moves the size on. After three bytes of labels this is bit
  // 31, the top bit of the weight's first byte.
  form.longWeightShift = static_cast<std::uint8_t>(8 * form.size + 7);
  form.longWeightMask = 1;
  // The top bit belongs neither to sign nor to magnitude: one byte has sign 0x40 and magnitude
  // 0x3F.
  PlaceNumber(form, Lane::kWeight, isLong ? 2 : 1, true, isLong ? 0x4000 : 0x40);
}

ArcForm MakeForm(const FSTPackedByteCode& code, const ArcFormContext& context, std::uint32_t first,
                 bool hasLongWeight) {
  ArcForm form;
  PlaceLabel(form, Lane::kInput, FindField(code.inputs, first >> code.inputShift));
  const FSTPackedField& output = FindField(code.outputs, first & code.outputMask);
  PlaceLabel(form, Lane::kOutput, output);
  if (output.kind == FSTPackedField::Absolute) {
    form.baseIfPositive[Lane::kOutput] = context.outputBase;
  }
  if (output.kind == FSTPackedField::None) form.skipped[Lane::kOutput] = kAllBits;
  // Without this bit the weight's lane stays 0 and takes no bytes.
  if ((first & code.weightBit) != 0) PlaceWeight(form, code, context, hasLongWeight);
  return form;
}

}  // namespace

std::vector<ArcForm> MakeArcForms(const FSTPackedByteCode& code, const ArcFormContext& context) {
  std::vector<ArcForm> forms;
  for (const bool hasLongWeight : {false, true}) {
    for (std::uint32_t first = 0; first < kNbrArcForms; ++first) {
      forms.push_back(MakeForm(code, context, first, hasLongWeight));
    }
    // With short weights there are 64 forms, and the two-byte form for `first` stands at 32 +
    // first.
    if (code.weights != FSTPackedByteCode::Weights::Short) break;
  }
  return forms;
}

}  // namespace tessal::fst
