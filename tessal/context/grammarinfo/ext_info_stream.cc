// The stored form of a grammar's information, a stream inside that of its owner. All numbers are
// u32; records stand in the order of their indexes.
//
//     names        = count record*      record = label text 0:u8 (0xAA:u8)*, up to a multiple of 4
//     user ids     = count (label high low)*
//     slots        = count total (label first)* (entry exit weight)*
//     tags         = count label*
//     activatables = count total (label first)* state*
//     rules        = count (label state)*, twice
//
// `first` is the number of values that belong to the records before, so the values of a record end
// where those of the next one begin. The slots 0x40000001, (3, 7, 50), and 0x40000002, (4, 8, 0)
// and (5, 9, 0), are
//
//     02 00 00 00  03 00 00 00
//     01 00 00 40  00 00 00 00   02 00 00 40  01 00 00 00
//     03 00 00 00  07 00 00 00  32 00 00 00
//     04 00 00 00  08 00 00 00  00 00 00 00   05 00 00 00  09 00 00 00  00 00 00 00
#include <memory_resource>

#include "tessal/context/grammarinfo/ext_info.h"

namespace tessal {
namespace {

constexpr StreamVersion kStreamVersion = 0x20000;

struct SectionFormat {
  SectionId id;
  StreamVersion version;
  const char* corrupted;  // what a damaged one is called
};
constexpr SectionFormat kNames{0x35796a53, 0x10000, "Corrupted rule string table section"};
constexpr SectionFormat kUserIds{0x52a129de, 0x10000, "Corrupted rule user ID table section"};
constexpr SectionFormat kSlots{0x35796a54, 0x20000, "Corrupted slot info section"};
constexpr SectionFormat kTags{0x52a12acb, 0x10000, "Corrupted tag info section"};
constexpr SectionFormat kActivatables{0x35796a55, 0x10000, "Corrupted activatable info section"};
constexpr SectionFormat kRules{0x35796a56, 0x10000, "Corrupted rule info section"};
constexpr SectionFormat kRules2{0x35796a57, 0x10000, "Corrupted rule info section"};

constexpr std::uint8_t kFill = 0xAA;

// Calls `read` with a reader for the section, unless it is missing or empty.
template <class Read>
void ReadSection(const BlockStreamReader& stream, const SectionFormat& format, const Read& read) {
  const auto section = stream.FetchSection(format.id, 0, format.version);
  if (!section || section->empty()) return;
  ByteReader in(section->bytes(), format.corrupted);
  read(in);
}

void WriteSection(BlockStreamWriter& stream, const SectionFormat& format, const ByteWriter& body) {
  stream.WriteSection(format.id, format.version, body.bytes());
}

// A table whose records have one value each, which `readValue` reads.
template <class Table, class ReadValue>
void ReadValues(ByteReader& in, Table& table, const ReadValue& readValue) {
  for (std::uint32_t left = in.U32(); left != 0; --left) {
    const auto [index, isNew] = table.FindOrAdd(fst::Label{in.U32()});
    in.Check(isNew);
    readValue(table[index].value);
  }
}

template <class Table, class WriteValue>
ByteWriter WriteValues(const Table& table, const WriteValue& writeValue) {
  ByteWriter out;
  out.U32(table.size());
  for (const auto& record : table) {
    out.U32(record.label);
    writeValue(out, record.value);
  }
  return out;
}

// A table whose records have lists.
template <class Table>
void ReadLists(ByteReader& in, Table& table) {
  using Value = typename decltype(table[0].value)::value_type;
  const std::uint32_t count = in.U32();
  if (count == 0) return;
  const std::uint32_t total = in.U32();
  std::vector<std::uint32_t> heads;
  in.ReadArray<std::uint32_t>(std::uint64_t{count} * 2, heads);
  in.Check(heads[1] == 0);
  for (std::uint32_t i = 0; i < count; ++i) {
    const std::uint32_t first = heads[2 * i + 1];
    const bool isLast = i + 1 == count;
    const std::uint32_t end = isLast ? total : heads[2 * i + 3];
    in.Check(isLast ? first <= end : first < end);
    const auto [index, isNew] = table.FindOrAdd(heads[2 * i]);
    in.Check(isNew);
    in.ReadArray<Value>(end - first, table[index].value);
  }
}

// Only the last record may have an empty list: a slot that stands nowhere, but can be filled.
// Readers take others for damage, so they are left out.
template <class Table>
ByteWriter WriteLists(const Table& table) {
  std::uint32_t count = 0;
  std::uint32_t total = 0;
  ByteWriter heads;
  ByteWriter values;
  for (const auto& record : table) {
    const bool isLast = &record == &table[table.size() - 1];
    if (record.value.empty() && !isLast) continue;
    heads.U32(record.label);
    heads.U32(total);
    values.Array(std::span(record.value));
    ++count;
    total += static_cast<std::uint32_t>(record.value.size());
  }
  ByteWriter out;
  out.U32(count);
  out.U32(total);
  out.Bytes(heads.bytes());
  out.Bytes(values.bytes());
  return out;
}

}  // namespace

std::unique_ptr<ExtInfo> ExtInfo::CreateFromStream(const BlockStreamReader& owner) {
  const auto stream = owner.OpenSubStream(BINBLOCKEXTINFO_TYPE, 0);
  if (!stream) return nullptr;
  auto info = std::make_unique<ExtInfo>();
  info->Load(*stream);
  return info;
}

void ExtInfo::Load(const BlockStreamReader& stream) {
  stream.CheckType(BINBLOCKEXTINFO_TYPE, kStreamVersion, "Wrong Buffer Type");
  const auto names = stream.FetchSection(kNames.id, 0, kNames.version);
  if (!names || names->empty()) {
    throw DataError("ExtInfo string table section not found in buffer");
  }
  ReadNames(names->bytes());
  ReadSection(stream, kUserIds, [&](ByteReader& in) {
    ReadValues(in, userIds_, [&](CtxUserId& userId) {
      userId.high = in.U32();
      userId.low = in.U32();
    });
  });
  ReadSection(stream, kSlots, [&](ByteReader& in) { ReadLists(in, slots_); });
  ReadSection(stream, kActivatables, [&](ByteReader& in) { ReadLists(in, activatables_); });
  const auto readRules = [&](RuleTable& table) {
    return [&](ByteReader& in) {
      ReadValues(in, table, [&](fst::StateId& state) { state = in.U32(); });
    };
  };
  ReadSection(stream, kRules, readRules(rules_));
  ReadSection(stream, kRules2, readRules(rules2_));
  ReadSection(stream, kTags, [&](ByteReader& in) { ReadValues(in, tags_, [](Nothing&) {}); });
}

void ExtInfo::ReadNames(std::span<const std::byte> bytes) {
  ByteReader in(bytes, kNames.corrupted);
  const std::uint32_t count = in.U32();
  for (std::uint32_t i = 0; i < count; ++i) {
    // Nothing need fill up the last one.
    in.AlignTo(4);
    const fst::Label label = in.U32();
    const auto rest = bytes.subspan(in.position());
    const auto end = std::ranges::find(rest, std::byte{0});
    in.Check(end != rest.end());
    const auto text = in.Bytes(static_cast<std::size_t>(end - rest.begin()));
    in.Skip(1);
    in.Check(InsertName(label, {reinterpret_cast<const char*>(text.data()), text.size()}));
  }
}

void ExtInfo::WriteNames(ByteWriter& out) const {
  out.U32(names_.size());
  for (const NameRecord& name : names_) {
    out.U32(name.label);
    out.Bytes(AsBytes(name.text->c_str(), name.text->size() + 1));
    out.AlignTo(4, kFill);
  }
}

void ExtInfo::Archive(BlockStreamWriter& owner) const {
  BlockStreamWriter stream(owner.BeginSubStream(BINBLOCKEXTINFO_TYPE, kStreamVersion),
                           std::pmr::new_delete_resource(), BINBLOCKEXTINFO_TYPE, kStreamVersion);
  ByteWriter names;
  WriteNames(names);
  WriteSection(stream, kNames, names);
  if (!userIds_.empty()) {
    const auto writeUserId = [](ByteWriter& out, const CtxUserId& userId) {
      out.U32(userId.high);
      out.U32(userId.low);
    };
    WriteSection(stream, kUserIds, WriteValues(userIds_, writeUserId));
  }
  WriteSection(stream, kSlots, WriteLists(slots_));
  if (!tags_.empty()) {
    WriteSection(stream, kTags, WriteValues(tags_, [](ByteWriter&, const Nothing&) {}));
  }
  WriteSection(stream, kActivatables, WriteLists(activatables_));
  const auto writeState = [](ByteWriter& out, fst::StateId state) { out.U32(state); };
  WriteSection(stream, kRules, WriteValues(rules_, writeState));
  WriteSection(stream, kRules2, WriteValues(rules2_, writeState));
  stream.Close();
  owner.EndSection();
}

}  // namespace tessal
