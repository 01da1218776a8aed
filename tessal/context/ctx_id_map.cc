// Section kCtxIdMapSection, little-endian:
//
//     map    = count:u32 nbrOffsets:u32 flags:u8 0:u8[3]  entry*
//     entry  = [id32:u32] [low:u32 high:u32]                               when nbrOffsets is 0
//     map    = count:u32 nbrOffsets:u32 flags:u8 0:u8[3]  offset:u32*  entry*
//     entry  = flags:u8 [id32:u32] [low:u32 high:u32] [text]               else
//
// The flags say what an entry has: 1 an id of 32 bits, 2 one of 64 bits, which wins, 4 a text.
// There is one more offset than entries; they count from behind the last offset. Two words, "a"
// with the id 7 and "b" without:
//
//     02 00 00 00  03 00 00 00  05 00 00 00   00 00 00 00  06 00 00 00  08 00 00 00
//     05 07 00 00 00 61  04 62
//
// Section kCtxStringMapSection holds texts alone: count:u32, one more offset:u32 than texts, which
// count from behind the last one, then the texts.
#include "tessal/context/ctx_id_map.h"

#include <algorithm>
#include <utility>

#include "tessal/context/word_strings.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kIdMapVersion = 0x10000;
constexpr std::size_t kIdMapHeaderSize = 12;
constexpr std::uint8_t kHasId32 = 1;
constexpr std::uint8_t kHasId64 = 2;
constexpr std::uint8_t kHasText = 4;
constexpr const char* kDamaged = "Damaged id map";

// The narrow form has its own value for none, which has to become the wide one: 0xFFFFFFFF gives
// all ones in both halves. Put into the low half alone, it would differ from CtxUserId() and pass
// for a real id. An id of 7 becomes high 0, low 7.
CtxUserId WideId(std::uint32_t id) noexcept {
  return id == 0xFFFFFFFF ? CtxUserId() : CtxUserId{0, id};
}

// Without offsets all entries have the same fields, so one size serves for each: flags 1 give 4
// bytes, 2 give 8 and 3 give 12.
std::size_t FixedSize(std::uint8_t flags) noexcept {
  return ((flags & kHasId32) != 0 ? 4 : 0) + ((flags & kHasId64) != 0 ? 8 : 0);
}

std::optional<LazyBytes> OpenSection(const BlockStreamReader& stream, SectionId id, bool onDemand) {
  if (!stream.HasSection(id)) return std::nullopt;
  if (onDemand) return LazyBytes(stream.OpenRandomReader(id, 0, kIdMapVersion));
  // HasSection has already sent an absent section back, so the result can be dereferenced. The
  // bytes are copied because the Buffer ends with this function.
  const std::optional<Buffer> section = stream.FetchSection(id, 0, kIdMapVersion);
  const std::span<const std::byte> bytes = section->bytes();
  return LazyBytes(std::vector<std::byte>(bytes.begin(), bytes.end()));
}

}  // namespace

std::span<const std::byte> LazyBytes::Read(std::uint64_t position, std::size_t size) {
  // The size is compared with what is left behind position instead of being added to it, so a huge
  // position can't wrap around and pass.
  if (position > this->size() || size > this->size() - position) throw DataError(kDamaged);
  if (!reader_) return std::span<const std::byte>(bytes_).subspan(position, size);
  // On demand bytes_ is a window, used again when a request lies wholly inside it: after Read(0,
  // 12), Read(4, 8) needs no ReadAt, but Read(8, 8) does. The new bytes go to their own vector
  // first, so that a ReadAt that throws leaves the window and position_ in step.
  if (position < position_ || position + size > position_ + bytes_.size()) {
    std::vector<std::byte> read(size);
    reader_->ReadAt(position, read);
    bytes_ = std::move(read);
    position_ = position;
  }
  return std::span<const std::byte>(bytes_).subspan(position - position_, size);
}

void LazyBytes::Archive(BlockStreamWriter& writer, SectionId id) {
  constexpr std::size_t kPiece = 4096;
  writer.BeginSection(id, kIdMapVersion);
  // Copies in pieces, so that a section on demand needn't be in memory as a whole: 10000 bytes go
  // as 4096, 4096 and 1808.
  for (std::uint64_t at = 0; at < size(); at += kPiece) {
    writer.Write(Read(at, static_cast<std::size_t>(std::min<std::uint64_t>(kPiece, size() - at))));
  }
  writer.EndSection();
}

CtxIdMap::Entries::Entries(LazyBytes section) : bytes(std::move(section)) {
  ByteReader in(bytes.Read(0, kIdMapHeaderSize), kDamaged);
  count = in.U32();
  nbrOffsets = in.U32();
  flags = in.U8();
  if (nbrOffsets != 0) {
    // This makes sure that the whole table of offsets fits, with one offset more than entries. The
    // offsets' values are checked only when Read uses them.
    in.Check(nbrOffsets == std::uint64_t{count} + 1 &&
             nbrOffsets <= (bytes.size() - kIdMapHeaderSize) / 4);
  } else {
    // Entries without bytes would cost a damaged map nothing.
    const std::uint64_t size = FixedSize(flags);
    in.Check(count == 0 || (size != 0 && count * size <= bytes.size() - kIdMapHeaderSize));
  }
}

const CtxIdMap::Entry& CtxIdMap::Entries::Get(std::uint32_t word) {
  // The first value of latestWord can't be taken for a real word, since callers ask for words
  // below count, which is 0xFFFFFFFF at most. It changes after Read has succeeded, so a damaged
  // entry isn't remembered as the latest.
  if (word != latestWord) {
    latest = Read(word);
    latestWord = word;
  }
  return latest;
}

CtxIdMap::Entry CtxIdMap::Entries::Read(std::uint32_t word) {
  std::uint8_t entryFlags = flags & (kHasId32 | kHasId64);
  std::span<const std::byte> data;
  if (nbrOffsets == 0) {
    const std::size_t size = FixedSize(flags);
    data = bytes.Read(kIdMapHeaderSize + std::uint64_t{word} * size, size);
  } else {
    // Both offsets are taken out before the next Read, which may replace the bytes they lie in. In
    // the example at the top, "b" has the offsets 6 and 8, so its entry starts at 12 + 3 * 4 + 6 =
    // 30 and has 2 bytes.
    ByteReader offsets(bytes.Read(kIdMapHeaderSize + std::uint64_t{word} * 4, 8), kDamaged);
    const std::uint32_t begin = offsets.U32();
    const std::uint32_t end = offsets.U32();
    // An entry has at least its byte of flags, and data[0] below relies on that.
    offsets.Check(begin < end);
    data = bytes.Read(kIdMapHeaderSize + std::uint64_t{nbrOffsets} * 4 + begin, end - begin);
    entryFlags = static_cast<std::uint8_t>(data[0]);
    data = data.subspan(1);
  }
  ByteReader in(data, kDamaged);
  Entry entry;
  if ((entryFlags & kHasId32) != 0) entry.userId = WideId(in.U32());
  if ((entryFlags & kHasId64) != 0) {
    entry.userId.low = in.U32();
    entry.userId.high = in.U32();
  }
  // A text has no length of its own: it is whatever the ids leave, so it must be read last.
  if ((entryFlags & kHasText) != 0) {
    const std::span<const std::byte> text = in.Bytes(in.remaining());
    entry.text.emplace(reinterpret_cast<const char*>(text.data()), text.size());
  }
  return entry;
}

CtxIdMap::Texts::Texts(LazyBytes section) : bytes(std::move(section)) {
  count = LoadLe<std::uint32_t>(bytes.Read(0, 4).data());
  // The count and its offsets take (count + 2) * 4 bytes, so two texts start at byte 16.
  if (std::uint64_t{count} + 2 > bytes.size() / 4) throw DataError(kDamaged);
}

std::string CtxIdMap::Texts::Get(std::uint32_t word) {
  ByteReader offsets(bytes.Read(4 + std::uint64_t{word} * 4, 8), kDamaged);
  const std::uint32_t begin = offsets.U32();
  const std::uint32_t end = offsets.U32();
  // Equal offsets are an empty text here, unlike in Entries::Read.
  offsets.Check(begin <= end);
  const auto text = bytes.Read((std::uint64_t{count} + 2) * 4 + begin, end - begin);
  return {reinterpret_cast<const char*>(text.data()), text.size()};
}

std::unique_ptr<CtxIdMap> CtxIdMap::FromStream(const BlockStreamReader& stream, bool onDemand) {
  std::unique_ptr<CtxIdMap> map(new CtxIdMap);
  if (auto texts = OpenSection(stream, kCtxStringMapSection, onDemand)) {
    map->texts_.emplace(std::move(*texts));
  }
  if (auto entries = OpenSection(stream, kCtxIdMapSection, onDemand)) {
    map->entries_.emplace(std::move(*entries));
  }
  if (!map->texts_ && !map->entries_) return nullptr;
  // The flags of the entries decide what else is taken from the stream: the flat list only when
  // neither section gives texts, the table of ids only when the entries have none.
  const std::uint8_t flags = map->entries_ ? map->entries_->flags : 0;
  if ((flags & kHasText) != 0 && map->texts_) {
    throw DataError("When section CTXIDMAP has strings, section CTXSTRINGMAP must not exist.");
  }
  if ((flags & kHasText) == 0 && !map->texts_) {
    if (const auto list = stream.FetchSection(BINBLOCKCTX_SECTIONID_FLATLIST, 0, kIdMapVersion)) {
      map->flatList_ = ReadFlatStringList(list->bytes());
    }
  }
  if ((flags & (kHasId32 | kHasId64)) == 0) {
    if (const auto ids = stream.FetchSection(BINBLOCKCTX_SECTIONID_IDTABLE, 0, kIdMapVersion)) {
      map->idTable_ = ReadIdArray(ids->bytes());
    }
  }
  map->Summarise();
  return map;
}

void CtxIdMap::Summarise() {
  const std::uint8_t flags = entries_ ? entries_->flags : 0;
  hasUserIds_ = idTable_ || (flags & (kHasId32 | kHasId64)) != 0;
  hasStrings_ = flatList_ || texts_ || (flags & kHasText) != 0;
  // One of the two is there, as FromStream gives up otherwise. When both are, the texts give the
  // count, and GetUserId still checks against that of the entries.
  count_ = texts_ ? texts_->count : entries_->count;
}

CtxUserId CtxIdMap::GetUserId(std::uint32_t word) {
  if (idTable_) return word < idTable_->size() ? WideId((*idTable_)[word]) : CtxUserId();
  return entries_ && word < entries_->count ? entries_->Get(word).userId : CtxUserId();
}

std::optional<std::string> CtxIdMap::FetchString(std::uint32_t word) {
  if (flatList_) return word < flatList_->size() ? (*flatList_)[word] : std::nullopt;
  if (texts_) return word < texts_->count ? std::optional(texts_->Get(word)) : std::nullopt;
  return entries_ && word < entries_->count ? entries_->Get(word).text : std::nullopt;
}

void CtxIdMap::Merge(CtxIdMap& other) {
  // Both maps are checked before anything is read or changed, so a refusal leaves them as they
  // were.
  for (const CtxIdMap* const map : {this, &other}) {
    if (map->entries_ && map->entries_->bytes.IsOnDemand()) {
      throw NotSupportedError("Merging not supported for on-demand-loading");
    }
    if (map->texts_) throw NotSupportedError("Merging not supported for compressed string format");
    if (map->idTable_) throw NotSupportedError("Merging not supported for specific ID format");
  }
  const std::uint32_t mine = count_;
  // All entries anew, each with what it has.
  ByteWriter offsets, data;
  const std::uint32_t count = mine + other.count_;
  std::uint8_t flags = 0;
  for (std::uint32_t word = 0; word < count; ++word) {
    CtxIdMap& map = word < mine ? *this : other;
    const std::uint32_t place = word < mine ? word : word - mine;
    const CtxUserId userId = map.GetUserId(place);
    const std::optional<std::string> text = map.FetchString(place);
    const bool hasId = userId != CtxUserId();
    // Ids are written in the wide form whatever they were before, and a word without id or text
    // still gets its byte of flags.
    const auto has = static_cast<std::uint8_t>((hasId ? kHasId64 : 0) | (text ? kHasText : 0));
    flags |= has;
    offsets.U32(static_cast<std::uint32_t>(data.size()));
    data.U8(has);
    if (hasId) {
      data.U32(userId.low);
      data.U32(userId.high);
    }
    if (text) data.Bytes(AsBytes(text->data(), text->size()));
  }
  offsets.U32(static_cast<std::uint32_t>(data.size()));
  ByteWriter section;
  section.U32(count);
  section.U32(count + 1);
  // As 32 bits in little-endian order this is the byte of flags with the three zeros behind it.
  section.U32(flags);
  section.Bytes(offsets.bytes());
  section.Bytes(data.bytes());
  Entries merged(LazyBytes({section.bytes().begin(), section.bytes().end()}));

  entries_.emplace(std::move(merged));
  // Its texts are in the entries now. Left here, it would still be asked first by FetchString and
  // would know nothing of the appended words.
  flatList_.reset();
  Summarise();
}

void CtxIdMap::Archive(BlockStreamWriter& writer) {
  if (flatList_) {
    WordStrings list = WordStrings::FlatList();
    // A missing text is written as an empty one, so that the words behind it keep their numbers.
    for (const std::optional<std::string>& text : *flatList_) list.Add(text.value_or(""));
    list.Archive(writer);
  }
  if (texts_) texts_->bytes.Archive(writer, kCtxStringMapSection);
  if (entries_) entries_->bytes.Archive(writer, kCtxIdMapSection);
  if (idTable_) WriteIdArray(writer, BINBLOCKCTX_SECTIONID_IDTABLE, *idTable_);
}

}  // namespace tessal
