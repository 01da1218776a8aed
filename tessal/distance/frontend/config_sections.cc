// The stored layouts, little-endian. `pad4` stands for zeros up to the next multiple of 4, counted
// from the start of the section.
//
//     codebook  = R:u16 T:u16 L:u16 F:u16 clusteredShift:u16 centreShift:u16 fullShift:u16
//                 length:u16[L]  member:u16[sum of lengths]
//                 clustered:i8[T * R]  centres:i8[L * R]  full:i8[F * R]
//                 selectorThreshold:u8 pad4 identity:u32
//
//     warp      = defaultClass:u16 N:u16              with N = 0 the section may end here
//                 D:u16 fine:i16[N * D] M:u16 D:u16 coarse:i16[M * D]
//                 length:u16[M]  candidate:u16[sum of lengths]
//                 (inputCode:u16 classCode:u16 size:u16 score:u8[size])*  0:u16
//                 minSpread:u8 class8Bonus:u8 class8Initial:u16       from version 0x10100 on
//                 hasMean:u16 mean:i16[hasMean * D]                   from version 0x10100 on
//
//     prior     = n:u16 mean:i16[n] pad4 secondMoment:u32[n] (count:u16 dimension:u16[count])[3]
//
//     window    = value:i16*
//
// The score tables of a warp selector stand input by input, each input with the same classes in the
// same order; their size is N + M. Example: a codebook with one row of two differences in the
// clustered codebook, (1, -1), which is the one member of a cluster with the centre (2, 3), an
// empty full codebook, shifts 4, 5, 6, threshold 9 and identity 7:
//
//     02 00 01 00 01 00 00 00  04 00 05 00 06 00  01 00  00 00  01 ff  02 03  09 00  07 00 00 00
#include "tessal/distance/frontend/config_sections.h"

#include <algorithm>

#include "tessal/platform/bytes.h"

namespace tessal {
namespace {

using Lists = std::pmr::vector<std::span<const std::uint16_t>>;

// `count` lengths, then the lists back to back, whose values must lie below `end`.
void ReadLists(ByteReader& in, std::size_t count, std::size_t end, Lists& lists) {
  const auto lengths = in.Array<std::uint16_t>(count);
  lists.reserve(count);
  for (const std::uint16_t length : lengths) {
    lists.push_back(in.Array<std::uint16_t>(length));
    in.Check(std::ranges::all_of(lists.back(), [end](std::uint16_t value) { return value < end; }));
  }
}

void WriteLists(ByteWriter& out, const Lists& lists) {
  for (const auto& list : lists) out.U16(static_cast<std::uint16_t>(list.size()));
  for (const auto& list : lists) out.Array(list);
}

std::uint16_t NbrRows(std::span<const std::int8_t> rows, std::uint16_t rowSize) {
  return rowSize == 0 ? 0 : static_cast<std::uint16_t>(rows.size() / rowSize);
}

}  // namespace

Section StreamSectionSource::FetchSection(SectionId id, std::uint32_t key,
                                          StreamVersion accepted) const {
  std::optional<Buffer> bytes = stream_.FetchSection(id, key, accepted);
  if (!bytes) throw DataError("A configuration section is missing");
  return Section(std::move(*bytes), *stream_.GetSectionVersion(id, key));
}

CodebookSection::CodebookSection(Section stored, MemoryResource* resource)
    : ConfigSection(std::move(stored)), members(resource) {
  ByteReader in(section().bytes(), "Invalid codebook");
  rowSize = in.U16();
  const std::size_t nbrClusteredRows = in.U16();
  const std::size_t nbrClusters = in.U16();
  const std::size_t nbrFullRows = in.U16();
  in.Check(rowSize != 0 || nbrClusteredRows + nbrClusters + nbrFullRows == 0);
  clusteredShift = in.U16();
  centreShift = in.U16();
  fullShift = in.U16();
  // The rows are for bands of 16 bits.
  in.Check(std::max({clusteredShift, centreShift, fullShift}) < 16);
  ReadLists(in, nbrClusters, nbrClusteredRows, members);
  clusteredRows = in.Array<std::int8_t>(nbrClusteredRows * rowSize);
  centreRows = in.Array<std::int8_t>(nbrClusters * rowSize);
  fullRows = in.Array<std::int8_t>(nbrFullRows * rowSize);
  selectorThreshold = in.U8();
  in.AlignTo(4);
  identity = in.U32();
}

void CodebookSection::WriteSection(BlockStreamWriter& writer, MemoryResource* resource) const {
  ByteWriter out(resource);
  out.U16(rowSize);
  out.U16(NbrRows(clusteredRows, rowSize));
  out.U16(NbrRows(centreRows, rowSize));
  out.U16(NbrRows(fullRows, rowSize));
  out.U16(clusteredShift);
  out.U16(centreShift);
  out.U16(fullShift);
  WriteLists(out, members);
  out.Array(clusteredRows);
  out.Array(centreRows);
  out.Array(fullRows);
  out.U8(selectorThreshold);
  out.AlignTo(4);
  out.U32(identity);
  writer.WriteSection(kCodebookSection, kVersion, out.bytes());
}

WarpSelectorSection::WarpSelectorSection(Section stored, MemoryResource* resource)
    : ConfigSection(std::move(stored)), candidates(resource), initialMean(resource) {
  ByteReader in(section().bytes(), "Invalid warp selector");
  defaultClass = in.U16();
  nbrFineWords = in.U16();
  if (nbrFineWords == 0) return;
  dimension = in.U16();
  fineWords = in.Array<std::int16_t>(std::uint64_t{nbrFineWords} * dimension);
  nbrCoarseWords = in.U16();
  in.U16();  // the dimension again
  coarseWords = in.Array<std::int16_t>(std::uint64_t{nbrCoarseWords} * dimension);
  ReadLists(in, nbrCoarseWords, nbrFineWords, candidates);

  std::size_t nbrClassesHere = 0;  // of the current input
  while (const std::uint16_t input = in.U16()) {
    if (nbrInputs == 0 || input != inputCodes[nbrInputs - 1]) {
      in.Check(nbrInputs < kMaxInputs && nbrClassesHere == nbrClasses);
      inputCodes[nbrInputs++] = input;
      nbrClassesHere = 0;
    }
    const std::uint16_t classCode = in.U16();
    if (nbrInputs == 1) {
      in.Check(nbrClasses < kMaxClasses);
      classCodes[nbrClasses++] = classCode;
    }
    in.Check(nbrClassesHere < nbrClasses && classCode == classCodes[nbrClassesHere] &&
             in.U16() == nbrFineWords + nbrCoarseWords);
    scores[nbrInputs - 1][nbrClassesHere++] =
        in.Array<std::uint8_t>(std::size_t{nbrFineWords} + nbrCoarseWords);
  }
  in.Check(nbrClassesHere == nbrClasses);
  if (nbrInputs != 0) {
    const auto first = scores[0][0];
    std::memcpy(&identity, first.data(), std::min(first.size(), sizeof identity));
  }

  if (section().version() <= 0x10000) return;
  minSpread = in.U8();
  class8Bonus = in.U8();
  class8Initial = in.U16();
  if (in.U16() == 1) in.ReadArray<std::int16_t>(dimension, initialMean);
}

void WarpSelectorSection::WriteSection(BlockStreamWriter& writer, MemoryResource* resource) const {
  ByteWriter out(resource);
  out.U16(defaultClass);
  out.U16(nbrFineWords);
  out.U16(dimension);
  out.Array(fineWords);
  out.U16(nbrCoarseWords);
  out.U16(dimension);
  out.Array(coarseWords);
  WriteLists(out, candidates);
  for (std::size_t i = 0; i < nbrInputs; i++) {
    for (std::size_t c = 0; c < nbrClasses; c++) {
      out.U16(inputCodes[i]);
      out.U16(classCodes[c]);
      out.U16(static_cast<std::uint16_t>(scores[i][c].size()));
      out.Array(scores[i][c]);
    }
  }
  out.U16(0);
  out.U8(minSpread);
  out.U8(class8Bonus);
  out.U16(class8Initial);
  out.U16(initialMean.empty() ? 0 : 1);
  out.Array(std::span(initialMean));
  writer.WriteSection(kWarpSelectorSection, kVersion, out.bytes());
}

PriorStatisticsSection::PriorStatisticsSection(Section stored, MemoryResource*)
    : ConfigSection(std::move(stored)) {
  ByteReader in(section().bytes(), "Invalid prior statistics");
  const std::uint16_t nbrDimensions = in.U16();
  means = in.Array<std::int16_t>(nbrDimensions);
  in.AlignTo(4);
  secondMoments = in.Array<std::uint32_t>(nbrDimensions);
  for (auto* list : {&staticDimensions, &firstDerivatives, &secondDerivatives}) {
    *list = in.Array<std::uint16_t>(in.U16());
    in.Check(std::ranges::all_of(*list, [=](std::uint16_t i) { return i < nbrDimensions; }));
  }
}

AnalysisWindowSection::AnalysisWindowSection(Section stored, MemoryResource*)
    : ConfigSection(std::move(stored)) {
  ByteReader in(section().bytes(), "Invalid analysis window");
  values = in.Array<std::int16_t>(in.remaining() / sizeof(std::int16_t));
}

NeuralNetSection::NeuralNetSection(Section stored, MemoryResource* resource)
    : ConfigSection(std::move(stored)), net(section().bytes(), resource) {}

void NeuralNetSection::WriteSection(BlockStreamWriter& writer) const {
  writer.WriteSection(kNeuralNetSection, kVersion, net.section());
}

Ref<const ConfigSection> ReadSectionOfType(SectionReaderType type, const SectionSource& source,
                                           SectionId id, std::uint32_t key,
                                           MemoryResource* resource) {
  switch (type) {
    case SectionReaderType::AnalysisWindow:
      return ReadSection<AnalysisWindowSection>(source, id, key, resource);
    case SectionReaderType::NeuralNet:
      return ReadSection<NeuralNetSection>(source, id, key, resource);
    case SectionReaderType::WarpSelector:
      return ReadSection<WarpSelectorSection>(source, id, key, resource);
    case SectionReaderType::Codebook:
      return ReadSection<CodebookSection>(source, id, key, resource);
    case SectionReaderType::PriorStatistics:
      return ReadSection<PriorStatisticsSection>(source, id, key, resource);
  }
  throw InternalError(0xbf997be4, "Unknown kind of configuration section");
}

}  // namespace tessal
