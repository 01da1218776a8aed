#include "tessal/tablectx/word_index.h"

#include <algorithm>
#include <bit>
#include <optional>
#include <string>

#include "tessal/platform/bytes.h"
#include "tessal/tablectx/qzip.h"
#include "tessal/tablectx/row_ranges.h"

namespace tessal {
namespace {

constexpr StreamVersion kVersion = 0x10000;
constexpr char kCorrupted[] = "Corrupted BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEX section";

template <class T>
std::span<T> Allocate(std::pmr::memory_resource& storage, std::size_t count) {
  return {static_cast<T*>(storage.allocate(count * sizeof(T), alignof(T))), count};
}

}  // namespace

WordGroup MakeWordGroup(std::uint32_t key, bool hasPackedKeys,
                        std::span<const std::uint32_t> entries) noexcept {
  if (!hasPackedKeys) return {key, key, WordGroup::kUnknown, WordGroup::kUnknown, entries};
  return {key, key & GroupKey::kMaxKeyWord, static_cast<std::uint8_t>((key >> 24 & 15) + 1),
          static_cast<std::uint8_t>(key >> 28), entries};
}

WordIndex::WordIndex(const BlockStreamReader& stream, IndexLoading mode, std::uint32_t nbrEntries)
    : maxEntries_(nbrEntries) {
  LoadWordLengths(stream);
  LoadSuperWords(stream);
  const auto version = stream.GetSectionVersion(BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEX, 0);
  hasPackedKeys_ = version && !IsVersionAccepted(*version, WORDINDEX_VERSION_PLAIN);
  decodedAt_.resize(GetNbrWords());
  isPacked_ = stream.NbrSections(BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEXCOMPOFFSETS) == 1;
  if (isPacked_) {
    LoadPackedLists(stream, mode);
  } else {
    LoadPlainLists(stream);
  }
}

void WordIndex::LoadWordLengths(const BlockStreamReader& stream) {
  const Buffer section = stream.FetchOnly(BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDLENGTH, kVersion,
                                          "BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDLENGTH");
  ByteReader reader(section.bytes(), "section WORDLENGTH: WordCnt inconsistent");
  reader.ReadArray<std::uint8_t>(reader.U32(), wordLengths_);
}

void WordIndex::LoadSuperWords(const BlockStreamReader& stream) {
  constexpr SectionId kSuperWords = BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_SUPERWORDS;
  if (stream.NbrSections(kSuperWords) != 1) return;
  const auto section = stream.FetchSection(kSuperWords, 0, kVersion);
  ByteReader reader(section->bytes(), "section WORDINDEX/SUPERWORDS: WordCnt inconsistent");
  reader.Check(reader.U32() == GetNbrWords());
  std::vector<std::uint32_t> starts;
  starts.reserve(std::size_t{GetNbrWords()} + 1);
  for (std::uint32_t word = 0; word < GetNbrWords(); ++word) {
    starts.push_back(static_cast<std::uint32_t>(superWords_.size()));
    for (std::uint32_t left = reader.U32(); left != 0; --left) superWords_.push_back(reader.U32());
  }
  starts.push_back(static_cast<std::uint32_t>(superWords_.size()));
  if (!superWords_.empty()) superWordStarts_ = std::move(starts);
}

void WordIndex::CheckWordIndexHeader(std::uint32_t nbrEntries, std::uint32_t nbrWords) {
  if (nbrWords != GetNbrWords()) {
    throw DataError("section WORDINDEX/SUPERWORDS: WordCnt inconsistent");
  }
  if (nbrEntries > maxEntries_) throw DataError("section WORDINDEX: EntryCnt inconsistent");
  nbrEntries_ = nbrEntries;
}

void WordIndex::LoadPlainLists(const BlockStreamReader& stream) {
  stored_ =
      stream.FetchOnly(BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEX, WORDINDEX_VERSION_PACKED,
                       "BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEX");
  ByteReader reader(stored_.bytes(), kCorrupted);
  const std::uint32_t nbrEntries = reader.U32();
  CheckWordIndexHeader(nbrEntries, reader.U32());
  starts_.reserve(GetNbrWords());
  for (std::uint32_t word = 0; word < GetNbrWords(); ++word) {
    starts_.push_back(static_cast<std::uint32_t>(reader.position() / 4));
    reader.Skip(std::uint64_t{reader.U32()} * 4);
  }
}

void WordIndex::LoadPackedLists(const BlockStreamReader& stream, IndexLoading mode) {
  const Buffer offsets =
      stream.FetchOnly(BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEXCOMPOFFSETS, kVersion,
                       "BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEXCOMPOFFSETS");
  // In front stands how much memory all lists take when they are decoded. It comes as needed here.
  BitReader bits(offsets.bytes(), "section WORDINDEX/SUPERWORDS: WordCnt inconsistent");
  bits.Skip(32);
  bits.Check(qzip::GetNrCompressedElements(bits) == std::uint64_t{GetNbrWords()} + 1);
  starts_.resize(std::size_t{GetNbrWords()} + 1);
  qzip::Decompress(bits, starts_);

  const SectionId id = BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEX;
  std::uint64_t size;
  if (mode == IndexLoading::LeastMemory && stream.NbrSections(id) == 1) {
    onDemand_ = stream.OpenRandomReader(id, 0, WORDINDEX_VERSION_PACKED);
    size = onDemand_->Size();
  } else {
    stored_ = stream.FetchOnly(id, WORDINDEX_VERSION_PACKED,
                               "BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEX");
    size = stored_.size();
  }
  const auto readWords = [&](std::span<std::uint32_t> to) {
    const std::uint64_t bytes = to.size_bytes();
    if (blockOffset_ + bytes > size) throw DataError(kCorrupted);
    if (onDemand_) {
      onDemand_->ReadAt(blockOffset_, std::as_writable_bytes(to));
    } else {
      std::memcpy(to.data(), stored_.data() + blockOffset_, bytes);
    }
    blockOffset_ += bytes;
  };
  // The number of kinds stands only where it differs from the number of keys.
  std::uint32_t header[4];
  readWords(std::span(header).first(hasPackedKeys_ ? 4 : 3));
  CheckWordIndexHeader(header[0], header[1]);
  nbrKinds_ = header[2];
  const std::uint32_t nbrKeys = hasPackedKeys_ ? header[3] : header[2];
  if (nbrKeys > size / 4) throw DataError(kCorrupted);
  keys_.resize(nbrKeys);
  if (nbrKeys != 0) readWords(keys_);
  if (!std::ranges::is_sorted(starts_) || starts_.back() > size - blockOffset_) {
    throw DataError(kCorrupted);
  }

  if (mode != IndexLoading::All) return;
  for (std::uint32_t word = 0; word < GetNbrWords(); ++word) GetGroups(word);
  stored_ = {};
  starts_ = {};
  keepsAll_ = true;
}

std::span<const std::uint32_t> WordIndex::GetSuperWords(std::uint32_t word) const noexcept {
  if (superWords_.empty() || word >= GetNbrWords()) return {};
  return std::span(superWords_)
      .subspan(superWordStarts_[word], superWordStarts_[word + 1] - superWordStarts_[word]);
}

std::span<const WordGroup> WordIndex::GetGroups(std::uint32_t word) {
  if (word >= GetNbrWords()) return {};
  if (decodedAt_[word] == 0) {
    if (keepsAll_) return {};  // all that aren't empty are there
    // Only whole lists are remembered: a damaged one fails each time.
    const std::span<const WordGroup> groups = Decode(word);
    if (groups.empty()) return {};
    decoded_.push_back(groups);
    decodedAt_[word] = static_cast<std::uint32_t>(decoded_.size());
  }
  return decoded_[decodedAt_[word] - 1];
}

void WordIndex::ResetCache() noexcept {
  if (keepsAll_) return;
  std::ranges::fill(decodedAt_, 0u);
  decoded_.clear();
  storage_.release();
}

std::span<const WordGroup> WordIndex::Decode(std::uint32_t word) {
  return isPacked_ ? DecodePacked(ReadBlock(word)) : DecodePlain(word);
}

std::span<const std::byte> WordIndex::ReadBlock(std::uint32_t word) {
  const std::uint64_t offset = blockOffset_ + starts_[word];
  const std::size_t size = starts_[word + 1] - starts_[word];
  if (!onDemand_) return stored_.bytes().subspan(static_cast<std::size_t>(offset), size);
  block_.resize(size);
  if (size != 0) onDemand_->ReadAt(offset, block_);
  return block_;
}

std::span<const WordGroup> WordIndex::DecodePlain(std::uint32_t word) {
  const std::span<const std::uint32_t> words = stored_.as<std::uint32_t>();
  const auto list = words.subspan(starts_[word] + std::size_t{1}, words[starts_[word]]);
  // The entries stay where they are stored. The first walk counts and checks.
  std::size_t nbrGroups = 0;
  for (std::size_t i = 0; i < list.size(); i += 2 + std::size_t{list[i + 1]}) {
    if (list.size() - i < 2 || list[i + 1] > list.size() - i - 2) throw DataError(kCorrupted);
    CheckEntries(list.subspan(i + 2, list[i + 1]));
    ++nbrGroups;
  }
  if (nbrGroups == 0) return {};
  const std::span<WordGroup> groups = Allocate<WordGroup>(storage_, nbrGroups);
  std::size_t i = 0;
  for (WordGroup& group : groups) {
    group = MakeWordGroup(list[i], hasPackedKeys_, list.subspan(i + 2, list[i + 1]));
    i += 2 + std::size_t{list[i + 1]};
  }
  return groups;
}

std::span<const WordGroup> WordIndex::DecodePacked(std::span<const std::byte> block) {
  if (block.empty()) return {};
  BitReader bits(block, kCorrupted);
  const std::uint32_t nbrGroups = bits.Get(static_cast<unsigned>(std::bit_width(nbrKinds_)));
  bits.Check(nbrGroups <= bits.remaining() / 8);  // none takes less than a byte
  const std::span<WordGroup> groups = Allocate<WordGroup>(storage_, nbrGroups);
  std::vector<std::uint32_t> marks;
  for (WordGroup& group : groups) {
    const std::uint32_t key = bits.Get(static_cast<unsigned>(std::bit_width(keys_.size())));
    const bool hasRanges = bits.Get(1) != 0;
    bits.Check(key < keys_.size());
    const auto entries = Allocate<std::uint32_t>(storage_, qzip::GetNrCompressedElements(bits));
    qzip::Decompress(bits, entries);
    if (hasRanges) {
      marks.resize(qzip::GetNrCompressedElements(bits));
      qzip::Decompress(bits, marks);
      for (const std::uint32_t mark : marks) {
        bits.Check(mark < entries.size());
        entries[mark] |= kRangeStart;
      }
    }
    CheckEntries(entries);
    group = MakeWordGroup(keys_[key], hasPackedKeys_, entries);
  }
  return groups;
}

void WordIndex::CheckEntries(std::span<const std::uint32_t> entries) const {
  if (!AreRowRanges(entries, maxEntries_)) throw DataError(kCorrupted);
}

}  // namespace tessal
