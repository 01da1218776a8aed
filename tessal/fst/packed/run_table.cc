// The stored form, little-endian, for n runs:
//
//   u32 * (n + 1)   where the records of each run begin, and where the last ones end
//   records         of all runs, as in a label table
//
// Positions count from the start of the table, in units of 2 bytes (type 6) or 4 (types 7 and 8).
// The one run of the arcs (1, 2) and (3, 4), without weights, is stored in a table of type 6 as
//
//   04 00 00 00  0A 00 00 00   01 00 02 00 00 00   03 00 04 00 00 00
#include "tessal/fst/packed/run_table.h"

#include "tessal/fst/stored_reader.h"
#include "tessal/platform/bytes.h"

namespace tessal::fst {
namespace {

constexpr std::uint32_t UnitOf(std::uint32_t runType) { return runType == 6 ? 2 : 4; }

}  // namespace

std::uint64_t FSTPackedRunTable::Hash::operator()(Run run) const noexcept {
  std::uint64_t hash = HashWords();
  for (const FSTPackedTuple& tuple : run) {
    hash = MixWords(hash, tuple.input, tuple.output, tuple.weight);
  }
  return hash;
}

void FSTPackedRunTable::Write(FSTBufferBuilder& to) const {
  std::uint32_t count = runs_.size();
  while (count != 0 && runs_[count - 1].uses == 0) --count;
  RecordBytes offsets;
  RecordBytes records;
  for (std::uint32_t i = 0; i <= count; ++i) {
    offsets.LittleEndian((4 * (count + 1) + records.size()) / UnitOf(type_), 4);
    if (i == count) break;
    for (const FSTPackedTuple& tuple : runs_[i].Tuples()) {
      WritePackedTuple(tuple, tupleType_, records);
    }
  }
  to.WriteBytes(offsets.bytes());
  to.WriteBytes(records.bytes());
}

FSTPackedRuns::FSTPackedRuns(const StoredSection* section, std::uint32_t type,
                             std::uint32_t tupleType) noexcept
    : section_(section), unit_(UnitOf(type)), tupleSize_(PackedTupleSize(tupleType)) {}

FSTPackedRuns::Run FSTPackedRuns::operator[](std::uint32_t index) const {
  CheckFSTBuffer(section_ != nullptr && section_->size() / 4 >= std::uint64_t{index} + 2);
  const std::uint8_t* const offsets = section_->data() + 4 * std::size_t{index};
  const std::uint64_t begin = std::uint64_t{LoadLe<std::uint32_t>(offsets)} * unit_;
  const std::uint64_t end = std::uint64_t{LoadLe<std::uint32_t>(offsets + 4)} * unit_;
  CheckFSTBuffer(begin < end && end <= section_->size());
  return {section_->data() + begin, static_cast<std::uint32_t>((end - begin) / tupleSize_)};
}

}  // namespace tessal::fst
