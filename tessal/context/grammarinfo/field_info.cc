// The stored form is a stream inside that of the owner. All numbers are u32:
//
//     properties = count word*
//     names      = (text 0:u8)*                      one for each property word
//     lists      = count (field kind count value*)*  only those that have entries
//
// The kind says what an entry consists of: see ListLayout. The field "to", whose list is (5, 10,
// 11) and (9, 20, 21) of kind 3, has here, as record 1,
//
//     01 00 00 00   01 00 00 00  03 00 00 00  02 00 00 00
//     05 00 00 00  0A 00 00 00  0B 00 00 00   09 00 00 00  14 00 00 00  15 00 00 00
#include "tessal/context/grammarinfo/field_info.h"

#include <algorithm>
#include <array>
#include <memory_resource>
#include <ranges>
#include <utility>

#include "tessal/fst/indexed_set.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kVersion = 0x10000;
constexpr SectionId kProperties = 0x3506f7d7;
constexpr SectionId kFieldNames = 0x3506f7d8;
constexpr SectionId kLists = 0x3506f7d9;
constexpr char kCorrupted[] = "Corrupted field info section";

// Bits of the property word.
constexpr std::uint32_t kMayStart = 0x1;
constexpr std::uint32_t kMayStop = 0x2;
constexpr std::uint32_t kMayActivate = 0x4;
// Beside the last one: also itself, which the first field may anyway.
constexpr std::uint32_t kMayActivateItself = 0x8;
// Of the field behind that from which a recognition goes on: it may begin further on, namely behind
// the field that ends this run.
constexpr std::uint32_t kBeginsRun = 0x80;
constexpr std::uint32_t kEndsRun = 0x100;
// How far the end of the run is from the field from which the recognition goes on.
constexpr std::uint32_t RunLength(std::uint32_t properties) { return properties >> 24; }
// Start and stop must be of one group.
constexpr std::uint32_t Group(std::uint32_t properties) { return properties >> 16 & 0xFF; }

// An entry is: the low and high word of a user id, as far as there are, then the states.
struct ListLayout {
  std::uint32_t width;
  std::uint32_t idWords;
  std::uint32_t states;
};
constexpr ListLayout LayoutOf(std::uint32_t kind) {
  constexpr std::array<ListLayout, 6> kLayouts{
      {{3, 0, 0}, {2, 1, 1}, {1, 0, 1}, {3, 1, 2}, {3, 2, 1}, {4, 2, 2}}};
  return kLayouts[kind < kLayouts.size() ? kind : 0];
}

}  // namespace

std::unique_ptr<FieldInfo> FieldInfo::CreateFromStream(const BlockStreamReader& owner) {
  const auto stream = owner.OpenSubStream(BINBLOCKFIELDINFO_TYPE, 0);
  if (!stream) return nullptr;
  auto info = std::make_unique<FieldInfo>();
  info->Load(*stream);
  return info;
}

void FieldInfo::Load(const BlockStreamReader& stream) {
  stream.CheckType(BINBLOCKFIELDINFO_TYPE, kVersion, "Wrong Buffer Type");
  const auto fetch = [&](SectionId id, const char* missing) {
    auto section = stream.FetchSection(id, 0, kVersion);
    if (!section) throw DataError(missing);
    return std::move(*section);
  };
  const Buffer properties = fetch(kProperties, "FieldInfo properties section is missing!");
  const Buffer names = fetch(kFieldNames, "FieldInfo field names section is missing!");
  const Buffer lists = fetch(kLists, "FieldInfo lists section is missing!");

  ByteReader words(properties.bytes(), kCorrupted);
  const std::uint32_t count = words.U32();
  words.Require(count, sizeof(std::uint32_t));
  auto rest = names.bytes();
  for (std::uint32_t i = 0; i < count; ++i) {
    const auto end = std::ranges::find(rest, std::byte{0});
    words.Check(end != rest.end());
    const auto length = static_cast<std::size_t>(end - rest.begin());
    fields_.push_back({{reinterpret_cast<const char*>(rest.data()), length}, words.U32(), {}});
    rest = rest.subspan(length + 1);
  }

  ByteReader in(lists.bytes(), kCorrupted);
  for (std::uint32_t left = in.U32(); left != 0; --left) {
    const std::uint32_t field = in.U32();
    in.Check(field < count);
    FieldList& list = fields_[field].list;
    list.kind = in.U32();
    const std::uint64_t entries = in.U32();
    in.ReadArray<std::uint32_t>(entries * LayoutOf(list.kind).width, list.data);
  }
}

void FieldInfo::Archive(BlockStreamWriter& owner) const {
  ByteWriter properties;
  ByteWriter names;
  ByteWriter lists;
  std::uint32_t nbrLists = 0;
  properties.U32(size());
  lists.U32(0);
  for (std::uint32_t i = 0; i < size(); ++i) {
    const Field& field = fields_[i];
    properties.U32(field.properties);
    names.Bytes(AsBytes(field.name.c_str(), field.name.size() + 1));
    const FieldList& list = field.list;
    if (list.data.empty()) continue;
    ++nbrLists;
    lists.U32(i);
    lists.U32(list.kind);
    lists.U32(static_cast<std::uint32_t>(list.data.size() / LayoutOf(list.kind).width));
    lists.Array(std::span(list.data));
  }
  lists.Patch<std::uint32_t>(0, nbrLists);

  BlockStreamWriter stream(owner.BeginSubStream(BINBLOCKFIELDINFO_TYPE, kVersion),
                           std::pmr::new_delete_resource(), BINBLOCKFIELDINFO_TYPE, kVersion);
  stream.WriteSection(kProperties, kVersion, properties.bytes());
  stream.WriteSection(kFieldNames, kVersion, names.bytes());
  stream.WriteSection(kLists, kVersion, lists.bytes());
  stream.Close();
  owner.EndSection();
}

std::optional<std::uint32_t> FieldInfo::GetFieldIndex(std::string_view name) const noexcept {
  const auto found = std::ranges::find(fields_, name, &Field::name);
  if (found == fields_.end()) return std::nullopt;
  return static_cast<std::uint32_t>(found - fields_.begin());
}

std::vector<std::string_view> FieldInfo::FetchFieldNames(std::uint32_t mask) const {
  std::vector<std::string_view> names;
  for (const Field& field : fields_) {
    if ((field.properties & mask) != 0) names.push_back(field.name);
  }
  return names;
}

bool FieldInfo::IsValidRange(std::string_view start, Name stop) const noexcept {
  const auto first = GetFieldIndex(start);
  if (!first || (fields_[*first].properties & kMayStart) == 0) return false;
  if (!stop) return true;
  const auto last = GetFieldIndex(*stop);
  return last && *first <= *last && (fields_[*last].properties & kMayStop) != 0 &&
         Group(fields_[*first].properties) == Group(fields_[*last].properties);
}

bool FieldInfo::CanActivateFrom(std::string_view from, std::string_view start,
                                Name stop) const noexcept {
  if (!IsValidRange(start, stop)) return false;
  const std::uint32_t first = *GetFieldIndex(start);
  const auto source = GetFieldIndex(from);
  if (!source || first < *source) return false;
  const std::uint32_t properties = fields_[*source].properties;
  if ((properties & kMayActivate) == 0) return false;
  if (first == *source) return first == 0 || (properties & kMayActivateItself) != 0;
  if (Group(properties) != Group(fields_[first].properties)) return false;
  if ((fields_[*source + 1].properties & kBeginsRun) == 0) return first == *source + 1;
  const std::uint32_t before = fields_[first - 1].properties;
  return (before & kEndsRun) != 0 && *source + RunLength(before) == first - 1;
}

std::uint32_t FieldInfo::GetActivationField(std::string_view from, std::string_view start) const {
  const auto source = GetFieldIndex(from);
  const auto first = GetFieldIndex(start);
  if (!source) throw ArgError("szActivateFromField");
  if (!first) throw ArgError("szStartField");
  const bool isRun = *source < *first && (fields_[*source + 1].properties & kBeginsRun) != 0;
  return isRun ? *first - 1 : *source;
}

const FieldInfo::FieldList& FieldInfo::ListOf(std::uint32_t field) const {
  static const FieldList kEmpty;
  if (field >= size()) throw ArgError("szField");
  return field + 1 < size() ? fields_[field + 1].list : kEmpty;
}

std::vector<fst::StateId> FieldInfo::GetStates(std::uint32_t field) const {
  return GetStates(field, {}).first;
}

std::pair<std::size_t, std::size_t> FieldInfo::FindEntries(const FieldList& list,
                                                           const CtxUserId& userId) noexcept {
  const ListLayout layout = LayoutOf(list.kind);
  // A short user id has no high word.
  if (layout.idWords == 0 || (layout.idWords == 1 && userId.high != 0)) return {0, 0};
  const std::uint64_t wanted = std::uint64_t{userId.low} << 32 | userId.high;
  // Entries are in the order of the low word, then of the high one.
  const auto idOf = [&](std::size_t entry) {
    const std::uint32_t* const words = &list.data[entry * layout.width];
    return std::uint64_t{words[0]} << 32 | (layout.idWords == 2 ? words[1] : 0);
  };
  const auto entries = std::views::iota(std::size_t{0}, list.data.size() / layout.width);
  const auto range = std::ranges::equal_range(entries, wanted, {}, idOf);
  return {static_cast<std::size_t>(range.begin() - entries.begin()),
          static_cast<std::size_t>(range.end() - entries.begin())};
}

FieldInfo::States FieldInfo::GetStates(std::uint32_t field,
                                       std::span<const CtxUserId> userIds) const {
  const FieldList& list = ListOf(field);
  const ListLayout layout = LayoutOf(list.kind);
  States states;
  const auto add = [&](std::size_t begin, std::size_t end) {
    for (std::size_t entry = begin; entry < end; ++entry) {
      const std::uint32_t* const found = &list.data[entry * layout.width + layout.idWords];
      states.first.push_back(found[0]);
      if (layout.states == 2) states.second.push_back(found[1]);
    }
  };
  if (userIds.empty() && layout.states != 0) add(0, list.data.size() / layout.width);
  for (const CtxUserId& userId : userIds) {
    const auto [begin, end] = FindEntries(list, userId);
    if (begin == end) throw ArgError("pUserIds");
    add(begin, end);
  }
  return states;
}

std::vector<fst::StateId> FieldInfo::GetStatesLeadingTo(std::uint32_t field,
                                                        fst::StateId second) const {
  const FieldList& list = ListOf(field);
  const ListLayout layout = LayoutOf(list.kind);
  std::vector<fst::StateId> states;
  if (layout.states != 2) return states;
  for (std::size_t at = layout.idWords; at < list.data.size(); at += layout.width) {
    if (list.data[at + 1] == second) states.push_back(list.data[at]);
  }
  return states;
}

std::optional<std::size_t> FieldInfo::FindUnknownUserId(std::uint32_t field,
                                                        std::span<const CtxUserId> userIds) const {
  const FieldList& list = ListOf(field);
  for (std::size_t i = 0; i < userIds.size(); ++i) {
    const auto [begin, end] = FindEntries(list, userIds[i]);
    if (begin == end) return i;
  }
  return std::nullopt;
}

template <class Fields, class Visit>
void FieldInfo::ForEachState(Fields& fields, const Visit& visit) {
  for (auto& field : fields) {
    const ListLayout layout = LayoutOf(field.list.kind);
    auto& data = field.list.data;
    for (std::size_t entry = 0; entry < data.size(); entry += layout.width) {
      for (std::uint32_t i = 0; i < layout.states; ++i) visit(data[entry + layout.idWords + i]);
    }
  }
}

std::vector<fst::StateId> FieldInfo::FetchStateIds() const {
  struct Hash {
    std::uint64_t operator()(fst::StateId state) const noexcept { return fst::HashWords(state); }
  };
  fst::IndexedSet<fst::StateId, Hash> states;
  ForEachState(fields_, [&](fst::StateId state) { states.FindOrAdd(state); });
  return {states.begin(), states.end()};
}

void FieldInfo::Merge(const StateIdMap& map) noexcept {
  ForEachState(fields_, [&](fst::StateId& state) { state = Renumber(map, state); });
}

}  // namespace tessal
