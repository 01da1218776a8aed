/*
 * Keeps a list of names as a sorted tree, stores it, reads it back and tells which names begin
 * with given letters. New names wait in `added_` as letter numbers of `alphabet_`, and GetNames()
 * moves them into the sorted `names_` when somebody looks. EndEdit() and BeginSearch() do that
 * before they close the tree, so that looking at a ready tree changes nothing. A stored tree is
 * read with its names last, because they can't be understood without the parameters and the
 * letters.
 */
#include "tessal/treectx/spelling/spell_tree.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <memory_resource>
#include <utility>

#include "tessal/distance/model/asr_stream_info.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kStreamVersion = 0x20000;
constexpr SectionId kNamesSection = 0x17acd46d;
constexpr SectionId kLettersSection = 0x17acd645;
constexpr StreamVersion kSectionVersion = 0x10000;

constexpr std::uint8_t kEnd = 255;  // depth and length behind the last record
// With more new names it takes less time to make the list anew.
constexpr std::size_t kMaxInserted = 50;
constexpr const char* kDamagedNames = "invalid spelling tree data";

Section OpenSection(const BlockStreamReader& stream, SectionId id, const char* missing) {
  std::optional<Section> section = stream.OpenSection(id, 0);
  if (!section) throw DataError(missing);
  if (!IsVersionAccepted(section->version(), kSectionVersion)) {
    throw VersionError(kSectionVersion, section->version());
  }
  return std::move(*section);
}

}  // namespace

SpellTree::SpellTree(std::uint32_t nbrIdBits) : ConfigObject(std::pmr::new_delete_resource()) {
  params_.AddPublicReadOnlyParam(SPELLTREE_PARAM_IDBITS, nbrIdBits);
}

// The 32 only adds the parameter; the stored parameters are loaded over it and decide how long the
// header of a record is. The tree begins in the editing state.
SpellTree::SpellTree(const BlockStreamReader& stream) : SpellTree(32) {
  stream.CheckType(BINBLOCKSPELLTREE_STREAMTYPE, kStreamVersion,
                   "Invalid type of spelltree buffer.");
  params_.LoadAllParamsFromBinaryBuffer(
      OpenSection(stream, kSpellTreeParamsSection,
                  "invalid spelling tree data, the parameter section is missing")
          .bytes());
  alphabet_ = SpellAlphabet(OpenSection(stream, kLettersSection, kDamagedNames).bytes());
  ReadNames(OpenSection(stream, kNamesSection, kDamagedNames).bytes());
}

void SpellTree::CheckIsEdited() const {
  if (!isReady_) return;
  throw StateError(GetState(), isSearched_ ? "A search has the names" : "The names aren't edited");
}

void SpellTree::BeginEdit() {
  if (isSearched_) throw StateError(GetState(), "A search has the names");
  if (!isReady_) throw StateError(GetState(), "The names are edited already");
  isReady_ = false;
}

void SpellTree::EndEdit() {
  CheckIsEdited();
  (void)GetNames();
  isReady_ = true;
}

// Works only from the editing state, as EndEdit() refuses a tree that is ready or that another
// search has. After a plain EndEdit(), BeginEdit() must come first.
void SpellTree::BeginSearch() {
  EndEdit();
  isSearched_ = true;
}

void SpellTree::EndSearch() noexcept { isReady_ = isSearched_ = false; }

// Bytes of a record before its letters: depth, length and three of skip make 5, and an id adds 4
// or 8. So 32 bits give 9, and 33 give 13.
std::size_t SpellTree::GetHeaderSize() const {
  const ParamValue nbrIdBits = GetParam(SPELLTREE_PARAM_IDBITS);
  return nbrIdBits == 0 ? 5 : nbrIdBits <= 32 ? 9 : 13;
}

CtxUserId SpellTree::CheckId(CtxUserId id) const {
  const std::size_t header = GetHeaderSize();
  const bool fits = id == CtxUserId() || header == 13 || (header == 9 && id.high == 0);
  if (!fits) throw LimitError("Some ID exceeds the set ID range.");
  // Also all ones in 32 bits mean that there is none.
  return header == 9 && id.low == 0xFFFFFFFF ? CtxUserId() : id;
}

void SpellTree::AddStrings(std::span<const std::string_view> names,
                           std::span<const CtxUserId> ids) {
  CheckIsEdited();
  if (!ids.empty() && ids.size() != names.size())
    throw ArgError("ids : There must be one for each name, or none");
  for (std::size_t i = 0; i < names.size(); ++i) {
    const CtxUserId id = CheckId(ids.empty() ? CtxUserId() : ids[i]);
    if (names[i].empty()) throw DataError("Input strings array contains empty string");
    // Counts characters, not bytes: in UTF-8 a byte 10xxxxxx goes on with a character, so
    // "\xC3\xA9" counts once. It comes before AddText(), so a name that is too long leaves no
    // letters in the alphabet.
    const auto beginsLetter = [](char byte) { return (byte & 0xC0) != 0x80; };
    if (std::ranges::count_if(names[i], beginsLetter) > std::ptrdiff_t{SpellNames::kMaxLength}) {
      throw LimitError("Name is too long");
    }
    added_.push_back({alphabet_.AddText(names[i]), id});
  }
}

const SpellNames& SpellTree::GetNames() const {
  if (added_.empty()) return names_;
  const NameOrder isBefore(alphabet_);
  if (added_.size() <= kMaxInserted) {
    for (const SpellNames::Name& name : added_) names_.Insert(name, isBefore);
    added_.clear();
    return names_;
  }
  // Merges two sorted lists in one pass. Only new names that sort strictly before an old one go
  // ahead of it, so of equals the old one is first. `names_` is replaced when the new list is
  // complete and linked, not earlier.
  std::ranges::sort(added_, isBefore);
  SpellNames merged;
  auto next = added_.begin();
  names_.ForEach([&](std::span<const LetterNumber> letters, CtxUserId id) {
    for (; next != added_.end() && isBefore(next->letters, next->id, letters, id); ++next) {
      merged.Append(next->letters, next->id);
    }
    merged.Append(letters, id);
  });
  for (; next != added_.end(); ++next) merged.Append(next->letters, next->id);
  merged.Link();
  names_ = std::move(merged);
  added_ = {};
  return names_;
}

void SpellTree::ApplyUpdate(Ref<RandomReader> update, UpdateRefusal* refusal) {
  CheckIsEdited();
  const BlockStreamReader stream(std::move(update), std::pmr::new_delete_resource());
  if (refusal != nullptr) {
    *refusal = stream.Type() != BINBLOCKSPELLTREE_STREAMTYPE          ? UpdateRefusal::WrongType
               : !IsVersionAccepted(stream.Version(), kStreamVersion) ? UpdateRefusal::WrongVersion
                                                                      : UpdateRefusal::None;
    if (*refusal != UpdateRefusal::None) return;
  }
  const SpellTree other(stream);
  // Comes before the comparison, so an empty tree is accepted whatever its id size. The comparison
  // is of header sizes, not of bits: 16 and 32 go together.
  if (other.GetNames().size() == 0) return;
  if (other.GetHeaderSize() != GetHeaderSize()) {
    throw NotSupportedError("merging trees with different id sizes currently not supported");
  }
  // A letter can have different numbers in the two trees. Their letters, written as text and added
  // here, come back in the same order, so `numbers` leads from theirs to ours: if "b" is 0 there
  // and 3 here, numbers[0] is 3.
  const LetterString theirs = other.alphabet_.ListLetters();
  const LetterString ours = alphabet_.AddText(other.alphabet_.ToUtf8(theirs));
  std::array<LetterNumber, SpellAlphabet::kMaxUnits> numbers{};
  for (std::size_t i = 0; i < theirs.size(); ++i) numbers[theirs[i]] = ours[i];
  std::vector<SpellNames::Name> names;
  other.GetNames().ForEach([&](std::span<const LetterNumber> letters, CtxUserId id) {
    names.push_back({{letters.begin(), letters.end()}, id});
    for (LetterNumber& letter : names.back().letters) letter = numbers[letter];
  });
  added_.insert(added_.end(), std::move_iterator(names.begin()), std::move_iterator(names.end()));
}

// Builds each name from the stored one before it: `depth` letters are kept and the label is added.
// After "anna", depth 4 and "bel" make "annabel".
void SpellTree::ReadNames(std::span<const std::byte> stored) {
  ByteReader reader(stored, kDamagedNames);
  const std::size_t header = GetHeaderSize();
  std::array<bool, SpellAlphabet::kMaxUnits + 1> isLetter{};
  for (const LetterNumber letter : alphabet_.ListLetters()) isLetter[letter] = true;
  const NameOrder isBefore(alphabet_);
  LetterString name;
  SpellNames::Name last;
  while (true) {
    const std::uint8_t depth = reader.U8();
    const std::uint8_t length = reader.U8();
    reader.Skip(3);  // follows from the depths
    CtxUserId id;
    if (header > 5) id.low = reader.U32();
    if (header > 9) {
      id.high = reader.U32();
    } else if (id.low != 0xFFFFFFFF) {
      id.high = 0;
    }
    if (depth == kEnd && length == kEnd) break;
    const std::span<const std::byte> label = reader.Bytes(length);
    const std::size_t size = std::size_t{depth} + length;
    // Must come before resize(), which would make letters up for a depth beyond the last name.
    reader.Check(depth <= name.size() && size != 0 && size <= SpellNames::kMaxLength);
    name.resize(depth);
    for (const std::byte letter : label) {
      name.push_back(std::to_integer<LetterNumber>(letter));
      reader.Check(isLetter[name.back()]);
    }
    // Some sort by the number of a character, where those with four bytes come last.
    if (isBefore(name, id, last.letters, last.id)) {
      // Append() gets names in order, so this one waits until GetNames() sorts it in. `name` keeps
      // it all the same, because the next depth counts from the stored neighbour, while `last`
      // stays at the last name in order.
      added_.push_back({name, id});
    } else {
      names_.Append(name, id);
      last = {name, id};
    }
  }
  names_.Link();
}

void SpellTree::Archive(BlockStreamWriter& writer) {
  const std::size_t header = GetHeaderSize();
  const SpellNames& names = GetNames();
  std::vector<std::uint64_t> places;
  std::uint64_t size = 0;
  // One entry more than there are names, since a skip can lead behind the last record.
  for (std::uint32_t i = 0; i <= names.size(); ++i) {
    places.push_back(size);
    size += header + names[i].length;
  }
  ByteWriter records;
  for (std::uint32_t i = 0; i < names.size(); ++i) {
    const SpellRecord& record = names[i];
    // In memory a skip is a record number, in the stored form a distance in bytes. With 9-byte
    // headers "anna" takes 13 bytes and "annabel" 12 (only "bel" is its own), so a skip from
    // "anna" to "bert" is 25.
    const std::uint64_t skip = places[record.skip] - places[i];
    if (skip >= 1u << 24) throw LimitError("Too many names begin with the same letters");
    records.U8(static_cast<std::uint8_t>(record.depth));
    records.U8(static_cast<std::uint8_t>(record.length));
    records.U16(static_cast<std::uint16_t>(skip));
    records.U8(static_cast<std::uint8_t>(skip >> 16));
    if (header > 5) records.U32(record.id.low);
    if (header > 9) records.U32(record.id.high);
    records.Bytes(std::as_bytes(names.GetLabel(record)));
  }
  records.U8(kEnd);
  records.U8(kEnd);
  // The end record is as long as a header, because ReadNames() reads a whole header before it
  // tests for the end.
  for (std::size_t i = 2; i < header; ++i) records.U8(0);
  ByteWriter letters;
  alphabet_.Write(letters);

  if (!writer.IsTypeSet()) writer.SetStreamType(BINBLOCKSPELLTREE_STREAMTYPE, kStreamVersion);
  writer.WriteSection(kSpellTreeParamsSection, kSectionVersion,
                      params_.WriteBinaryBuffer().bytes());
  writer.WriteSection(kNamesSection, kSectionVersion, records.bytes());
  writer.WriteSection(kLettersSection, kSectionVersion, letters.bytes());
}

// A name counts as Name even when longer ones go on from it: with "anna" and "annabel", "anna" is
// a Name and "ann" a Beginning.
SpellTree::NameKind SpellTree::ClassifyName(std::string_view name) const {
  const std::optional<LetterString> letters = alphabet_.Find(name);
  const SpellNames& names = GetNames();
  const auto place = letters ? names.Find(*letters) : std::nullopt;
  if (!place) return NameKind::Unknown;
  const bool isEnd = names[place->record].end() == static_cast<int>(place->nbrLetters);
  return isEnd ? NameKind::Name : NameKind::Beginning;
}

std::vector<SpellTreeMatch> SpellTree::FindPartialName(std::string_view beginning, bool inGroups,
                                                       bool withText) const {
  if (inGroups && !withText) throw ArgError("partialName");
  const std::optional<LetterString> letters = alphabet_.Find(beginning);
  const SpellNames& names = GetNames();
  const auto place = letters ? names.Find(*letters) : std::nullopt;
  std::vector<SpellTreeMatch> matches;
  if (!place) return matches;

  const int given = static_cast<int>(place->nbrLetters);
  LetterString name =
      names.FetchLetters({place->record, static_cast<std::uint32_t>(names[place->record].depth)});
  // The given letters may end inside the first record, so its depth isn't tested; later ones
  // belong here while they share at least those letters. Nothing else stops the loop, so the
  // record behind the last needs a smaller depth.
  for (std::uint32_t i = place->record; i == place->record || names[i].depth >= given;) {
    const SpellRecord& record = names[i];
    const std::span<const LetterNumber> label = names.GetLabel(record);
    name.resize(static_cast<std::size_t>(record.depth));
    name.insert(name.end(), label.begin(), label.end());
    SpellTreeMatch match{.text = std::nullopt, .id = record.id};
    int end = record.end();
    // A record that shares more than `given` letters goes on with the same letter and joins the
    // group; one that shares just `given` opens the next. For "ann", the names "annabel" and
    // "annalise" (depth 4) make one match "anna", cut short and without an id, as 4 is less than
    // 7.
    for (++i; inGroups && names[i].depth > given; ++i) {
      ++match.nbrNames;
      if (names[i].depth >= end) continue;
      end = names[i].depth;
      match.isCutShort = true;
      match.id = {};
    }
    if (withText) {
      match.text = alphabet_.ToUtf8(std::span(name).first(static_cast<std::size_t>(end)));
    }
    matches.push_back(std::move(match));
  }
  return matches;
}

}  // namespace tessal
