// The section, behind its tag "MSTA". Numbers are little-endian but for those of continuations.
//
//    0  number of blocks: 0, or 1 when there are copies
//    4  of each block, 24 bytes:
//         0  offset of its data in the section
//         4  first id of the block
//         8  number of copies
//        12  u16 type, 2;  14  u16 length of what follows, 8
//        16  length of the index;  20  u8 group bits, 5;  21  u8 width of an index entry;  22  0
//       the data of each block: index, then records
//
// The ids of a block form groups of 32, and every copy begins a new group. The index has an entry
// for each group: the offset of its entry in the records. For the first group of a copy that is
//
//   u8 widths (bits 0-1 span, 2-3 representative, 4-5 next, each less 1; bit 6: `next` counts from
//   the block's first id), span, representative, next
//
// and for its k-th further group a continuation: k below 32 is the byte 0x80 + k, larger k have one
// or two more bytes, whose number is in bits 5-6 of the first.
//
// Two copies of a chain whose last record has the id 40 and whose first has the id 0, the first
// copy leading to the state 41 and the second to the first state of the first copy, have the ids 0
// to 40 and 64 to 104 from the block's first id on, and this data:
//
//   00 04 05 09   00 28 00 29   81   40 28 00 00   81
#include "tessal/fst/packed/chain_copies.h"

#include <algorithm>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

constexpr std::uint16_t kBlockType = 2;
constexpr std::uint8_t kGroupBits = 5;
constexpr std::uint32_t kDirectoryEntry = 24;
// Two bits and two bytes of a continuation.
constexpr std::uint32_t kMaxContinuations = 0x1FFFFF;

constexpr std::uint32_t WidthOf(std::uint32_t value) {
  return value < 0x100 ? 1 : value < 0x10000 ? 2 : value < 0x1000000 ? 3 : 4;
}

constexpr std::uint32_t ContinuationSize(std::uint32_t k) { return k < 32 ? 1 : k < 8192 ? 2 : 3; }

void WriteNumber(ByteWriter& to, std::uint32_t value, std::uint32_t width) {
  for (std::uint32_t i = 0; i < width; ++i) to.U8(static_cast<std::uint8_t>(value >> (8 * i)));
}

std::uint32_t ReadNumber(ByteReader& from, std::uint32_t width) {
  std::uint32_t value = 0;
  for (std::uint32_t i = 0; i < width; ++i) value |= std::uint32_t{from.U8()} << (8 * i);
  return value;
}

void WriteContinuation(ByteWriter& to, std::uint32_t k) {
  const std::uint32_t more = ContinuationSize(k) - 1;
  to.U8(static_cast<std::uint8_t>(0x80 | more << 5 | k >> (8 * more)));
  for (std::uint32_t i = more; i != 0; --i) to.U8(static_cast<std::uint8_t>(k >> (8 * (i - 1))));
}

}  // namespace

std::uint32_t FSTPacked3MstaBuilder::Cost(const Copy& copy) noexcept {
  const std::uint32_t nbrContinuations = copy.span >> kGroupBits;
  if (nbrContinuations > kMaxContinuations) return kTooLong;
  const bool isWritten = (copy.next & kPackedSourceIdBit) == 0;
  std::uint32_t cost = 4 + WidthOf(copy.representative) + WidthOf(copy.span) +
                       (isWritten ? WidthOf(copy.next & kPackedIdMask) : 4);
  for (std::uint32_t k = 1; k <= nbrContinuations; ++k) cost += ContinuationSize(k);
  return cost;
}

std::uint32_t FSTPacked3MstaBuilder::Add(const Copy& copy) {
  const std::uint32_t first = (nbrIds_ + (1u << kGroupBits) - 1) >> kGroupBits << kGroupBits;
  if (first >= kPackedIdMask - copy.span) throw LimitError("FST state ID too large");
  copies_.push_back(copy);
  nbrStates_ += copy.nbrStates;
  nbrIds_ = first + copy.span + 1;
  return first | kPackedCopyBit;
}

FSTPacked3MstaBuilder::Section FSTPacked3MstaBuilder::Encode(
    StateId firstCopyId, std::span<const std::uint32_t> stateMap) const {
  ByteWriter section;
  const std::uint32_t nbrBlocks = copies_.empty() ? 0 : 1;
  const std::uint32_t directoryLength = 4 + kDirectoryEntry * nbrBlocks;
  section.U32(nbrBlocks);
  if (nbrBlocks != 0) {
    std::vector<std::uint32_t> index;
    ByteWriter records;
    for (const Copy& copy : copies_) {
      index.push_back(static_cast<std::uint32_t>(records.size()));
      const std::uint32_t next =
          (copy.next & kPackedSourceIdBit) != 0 ? stateMap[copy.next & kPackedIdMask] : copy.next;
      const std::uint32_t target = next & kPackedIdMask;
      records.U8(static_cast<std::uint8_t>(
          (WidthOf(copy.span) - 1) | (WidthOf(copy.representative) - 1) << 2 |
          (WidthOf(target) - 1) << 4 | ((next & kPackedCopyBit) != 0 ? 0x40 : 0)));
      WriteNumber(records, copy.span, WidthOf(copy.span));
      WriteNumber(records, copy.representative, WidthOf(copy.representative));
      WriteNumber(records, target, WidthOf(target));
      for (std::uint32_t k = 1; k <= copy.span >> kGroupBits; ++k) {
        index.push_back(static_cast<std::uint32_t>(records.size()));
        WriteContinuation(records, k);
      }
    }
    const std::uint32_t width = WidthOf(index.back());
    section.U32(directoryLength);
    section.U32(firstCopyId);
    section.U32(static_cast<std::uint32_t>(copies_.size()));
    section.U16(kBlockType);
    section.U16(8);
    section.U32(width * static_cast<std::uint32_t>(index.size()));
    section.U8(kGroupBits);
    section.U8(static_cast<std::uint8_t>(width));
    section.U16(0);
    for (const std::uint32_t offset : index) WriteNumber(section, offset, width);
    section.Bytes(records.bytes());
  }
  return {{section.bytes().begin(), section.bytes().end()}, directoryLength};
}

FSTPackedCopies::FSTPackedCopies(StoredSection section, std::uint32_t directoryLength,
                                 StateId maxStateId)
    : section_(std::move(section)) {
  const std::span<const std::byte> bytes = section_.bytes();
  if (directoryLength == 0) return;
  CheckFSTBuffer(directoryLength <= bytes.size());
  ByteReader directory(bytes.first(directoryLength), kWrongFSTBuffer);
  const std::uint32_t nbrBlocks = directory.U32();
  directory.Require(nbrBlocks, kDirectoryEntry - 2);
  std::uint64_t end = bytes.size();
  std::vector<std::uint32_t> offsets;
  for (std::uint32_t i = 0; i < nbrBlocks; ++i) {
    Block& block = blocks_.emplace_back();
    offsets.push_back(directory.U32());
    block.firstId = directory.U32();
    directory.Skip(4);  // the number of copies
    directory.Check(directory.U16() == kBlockType);
    ByteReader params(directory.Bytes(directory.U16()), kWrongFSTBuffer);
    const std::uint32_t indexLength = params.U32();
    block.groupBits = params.U8();
    block.indexWidth = params.U8();
    // Larger groups would let few bytes stand for many ids.
    directory.Check(block.groupBits <= kGroupBits && block.indexWidth >= 1 &&
                    block.indexWidth <= 4);
    directory.Check(offsets.back() <= end && indexLength <= end - offsets.back());
    block.index = bytes.subspan(offsets.back(), indexLength);
    directory.Check(block.firstId <= maxStateId &&
                    (i == 0 || blocks_[i - 1].firstId < block.firstId));
  }
  for (std::uint32_t i = nbrBlocks; i != 0; --i) {
    Block& block = blocks_[i - 1];
    const std::uint64_t begin = offsets[i - 1] + block.index.size();
    CheckFSTBuffer(begin <= end);
    block.records =
        bytes.subspan(static_cast<std::size_t>(begin), static_cast<std::size_t>(end - begin));
    end = offsets[i - 1];
    // Every group of ids has an entry, so that the largest id is never far above the data's size.
    const std::uint64_t nbrIds = std::uint64_t{block.index.size() / block.indexWidth}
                                 << block.groupBits;
    const StateId behind = i == nbrBlocks ? maxStateId + 1 : blocks_[i].firstId;
    CheckFSTBuffer(behind - block.firstId <= nbrIds);
  }
}

std::span<const std::byte> FSTPackedCopies::EntryOf(const Block& block, std::uint32_t group) const {
  ByteReader index(block.index, kWrongFSTBuffer);
  index.Seek(std::uint64_t{group} * block.indexWidth);
  const std::uint32_t offset = ReadNumber(index, block.indexWidth);
  CheckFSTBuffer(offset < block.records.size());
  return block.records.subspan(offset);
}

std::optional<FSTPackedCopies::Copy> FSTPackedCopies::Find(StateId id) const {
  const Block& block = *(std::ranges::upper_bound(blocks_, id, std::less(), &Block::firstId) - 1);
  std::uint32_t group = (id - block.firstId) >> block.groupBits;
  ByteReader entry(EntryOf(block, group), kWrongFSTBuffer);
  std::uint32_t head = entry.U8();
  if ((head & 0x80) != 0) {
    std::uint32_t k = head & 31;
    for (std::uint32_t more = head >> 5 & 3; more != 0; --more) k = k << 8 | entry.U8();
    entry.Check(k <= group);
    group -= k;
    entry = ByteReader(EntryOf(block, group), kWrongFSTBuffer);
    head = entry.U8();
    entry.Check((head & 0x80) == 0);
  }
  Copy copy;
  copy.first = block.firstId + (group << block.groupBits);
  const std::uint32_t span = ReadNumber(entry, (head & 3) + 1);
  copy.representative = ReadNumber(entry, (head >> 2 & 3) + 1);
  copy.next = ReadNumber(entry, (head >> 4 & 3) + 1);
  if ((head & 0x40) != 0) copy.next += block.firstId;
  // The representative is made of records, which have smaller ids than all copies.
  entry.Check(copy.representative < firstId() && span < firstId() - copy.representative);
  copy.last = copy.first + span;
  if (!copy.Holds(id)) return std::nullopt;
  return copy;
}

}  // namespace tessal::fst
