/*
 * Writes the front end's part of an acoustic model as versioned sections of bytes.
 * BuildFrontEndSections hands each spec that is present to a helper, which fills a ByteWriter
 * field by field; the order of those writes is the format and has to match what the reader
 * expects. Counts come from the sizes of the vectors, and some lengths are left to follow from
 * earlier fields.
 */
#include "tessal/authoring/front_end_builder.h"

#include <span>
#include <utility>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/platform/bytes.h"

namespace tessal::authoring {
namespace {

template <class T>
void Put(ByteWriter& out, const std::vector<T>& values) {
  out.Array(std::span<const T>(values));
}

// All lengths come before the first element: {{0, 1}, {2}} becomes 2 1 0 1 2. The number of lists
// is not written and has to follow from a count of rows before them.
void PutLists(ByteWriter& out, const std::vector<std::vector<std::uint16_t>>& lists) {
  for (const auto& list : lists) out.U16(static_cast<std::uint16_t>(list.size()));
  for (const auto& list : lists) Put(out, list);
}

// Drops a remainder, and gives 0 for a row size of 0 instead of dividing by it.
std::uint16_t NbrRows(std::size_t values, std::uint16_t rowSize) {
  return static_cast<std::uint16_t>(rowSize == 0 ? 0 : values / rowSize);
}

// Twelve words, whatever the spec holds. Unless given, the size of a feature frame is two bytes
// per sample, 320 for a shift of 160. The LDA's identity goes here, or 0 without one, since its
// own section has no field for it.
ByteWriter Config(const FrontEndSpec& spec) {
  ByteWriter out;
  for (const std::uint32_t word :
       {spec.samplingFrequency, spec.frameShift,
        spec.featureFrameBytes != 0 ? spec.featureFrameBytes : 2 * spec.frameShift,
        spec.lda ? spec.lda->identity : 0, spec.extraOutput, spec.noiseMode, spec.featureKinds, 0u,
        0u, 0u, 0u, std::uint32_t{spec.acceptsLargerFrameShift}}) {
    out.U32(word);
  }
  return out;
}

ByteWriter Lda(const LdaSpec& spec) {
  ByteWriter out;
  out.U16(spec.nbrOutputs);
  out.U16(NbrRows(spec.weights.size(), spec.nbrOutputs));
  out.U16(spec.firstShift);
  out.U16(spec.secondShift);
  Put(out, spec.weights);
  return out;
}

// Eight elements of a row share a byte, or two: the low bits of their levels, then the high bits.
std::vector<std::uint8_t> PackElements(const FmmiSpec& spec) {
  const std::size_t rowSize = spec.valuesPerFrame + std::size_t{1};
  const std::size_t bits = spec.nbrLevels == 4 ? 2 : 1;
  std::vector<std::uint8_t> packed;
  // REQUIRES: whole rows, as the inner loops read rowSize elements from each start. A row begins a
  // new byte, so the unused high bits of its last bytes stay 0.
  for (std::size_t row = 0; row < spec.elements.size(); row += rowSize) {
    for (std::size_t first = 0; first < rowSize; first += 8) {
      for (std::size_t bit = 0; bit < bits; bit++) {
        std::uint8_t byte = 0;
        for (std::size_t i = 0; i < 8 && first + i < rowSize; i++) {
          // The first of eight elements takes the lowest bit: levels 1 2 3 give 0b101 for the low
          // bits, then 0b110 for the high ones.
          byte |= static_cast<std::uint8_t>((spec.elements[row + first + i] >> bit & 1) << i);
        }
        packed.push_back(byte);
      }
    }
  }
  return packed;
}

ByteWriter Fmmi(const FmmiSpec& spec) {
  ByteWriter out;
  const int bits = spec.nbrLevels == 4 ? 2 : 1;
  for (const int value : {int{spec.valuesPerFrame}, int{spec.nbrGaussians}, int{spec.projections},
                          int{spec.contextLength}, int{spec.nbrLevels}, bits}) {
    out.U16(static_cast<std::uint16_t>(value));
  }
  // The count is in elements, without the padding, which puts the next 32-bit word on a boundary
  // of four bytes.
  const auto array = [&out](const auto& values) {
    out.U32(static_cast<std::uint32_t>(values.size()));
    Put(out, values);
    out.AlignTo(4);
  };
  out.U32(0);  // the element types of the arrays; the matrices have that of the levels
  array(spec.means);
  out.U32(10);
  array(spec.precisions);
  out.U32(10);
  array(spec.scales);
  out.U32(12);
  array(spec.constants);
  out.U32(9);
  array(spec.levels);
  array(PackElements(spec));
  out.U32(12);
  array(spec.timeWeights);
  out.U32(spec.identity);
  return out;
}

ByteWriter NetworkInput(const FrontEndNetworkSpec& spec) {
  ByteWriter out;
  for (const std::uint32_t word :
       {spec.wideOutput, spec.valuesPerFrame, spec.leftContext, spec.rightContext, spec.nbrOutputs,
        spec.format, spec.scale, static_cast<std::uint32_t>(spec.selection.size())}) {
    out.U32(word);
  }
  Put(out, spec.selection);
  return out;
}

ByteWriter Codebook(const CodebookSpec& spec) {
  ByteWriter out;
  out.U16(spec.rowSize);
  for (const auto* rows : {&spec.clusteredRows, &spec.centreRows, &spec.fullRows}) {
    out.U16(NbrRows(rows->size(), spec.rowSize));
  }
  for (const std::uint16_t shift : {spec.clusteredShift, spec.centreShift, spec.fullShift}) {
    out.U16(shift);
  }
  PutLists(out, spec.members);
  for (const auto* rows : {&spec.clusteredRows, &spec.centreRows, &spec.fullRows}) Put(out, *rows);
  out.U8(spec.selectorThreshold);
  out.AlignTo(4);
  out.U32(spec.identity);
  return out;
}

ByteWriter WarpSelector(const WarpSelectorSpec& spec) {
  ByteWriter out;
  out.U16(spec.defaultClass);
  out.U16(NbrRows(spec.fineWords.size(), spec.dimension));
  out.U16(spec.dimension);
  Put(out, spec.fineWords);
  out.U16(NbrRows(spec.coarseWords.size(), spec.dimension));
  out.U16(spec.dimension);
  Put(out, spec.coarseWords);
  PutLists(out, spec.candidates);
  for (const WarpSelectorSpec::Scores& scores : spec.scores) {
    out.U16(scores.inputCode);
    out.U16(scores.classCode);
    out.U16(static_cast<std::uint16_t>(scores.values.size()));
    Put(out, scores.values);
  }
  // The number of scores is not written; this zero stands where another input code would, so an
  // input code of 0 would look the same.
  out.U16(0);
  out.U8(spec.minSpread);
  out.U8(spec.class8Bonus);
  out.U16(spec.class8Initial);
  // Tells whether a mean follows, not how long it is.
  out.U16(spec.initialMean.empty() ? 0 : 1);
  Put(out, spec.initialMean);
  return out;
}

}  // namespace

std::vector<BuiltSection> BuildFrontEndSections(const FrontEndSpec& spec) {
  std::vector<BuiltSection> sections;
  // Copies the bytes, because the writers they come from are temporaries that end with the
  // statement of the call.
  const auto add = [&sections](SectionId id, StreamVersion version,
                               std::span<const std::byte> bytes) {
    sections.push_back({id, version, {bytes.begin(), bytes.end()}});
  };
  add(kFrontEndConfigSection, 0x10500, Config(spec).bytes());
  if (spec.lda) add(kLdaSection, 0x10000, Lda(*spec.lda).bytes());
  if (spec.warpSelector) {
    add(kWarpSelectorSection, 0x10100, WarpSelector(*spec.warpSelector).bytes());
  }
  if (spec.fmmi) add(kFmmiSection, 0x10100, Fmmi(*spec.fmmi).bytes());
  if (spec.codebook) add(kCodebookSection, 0x10000, Codebook(*spec.codebook).bytes());
  if (spec.network) {
    add(kNetworkInputSection, 0x10000, NetworkInput(*spec.network).bytes());
    add(kNeuralNetSection, 0x10000,
        NeuralNet::Write(spec.network->info, spec.network->layers, std::pmr::new_delete_resource())
            .bytes());
  }
  return sections;
}

}  // namespace tessal::authoring
