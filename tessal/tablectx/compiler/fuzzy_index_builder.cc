// The stored form is a stream with these sections, all in little-endian words of 32 bits but for
// what is said to be otherwise:
//
//   WORDLENGTH  = nbrWords  length:u8*  0:u8*     one length a word: 1, or 0 when it is nowhere
//   SUPERWORDS  = nbrWords  (count superWord*)*   in a plain index; its lists are always empty here
//   WORDINDEX   = nbrEntries nbrWords list*       in a plain index
//   list        = size group*                     size: of all its groups
//   group       = key count entry*                a list of rows, as in row_ranges.h
//
//   WORDINDEX   = nbrEntries nbrWords [nbrKinds] nbrKeys key* block*       in a packed index
//   block       = nbrGroups (keyNumber hasRanges entries [rangeStarts])*   in bits; whole bytes
//   WORDINDEXCOMPOFFSETS = size offset*                 of the blocks, and the end
//   PARAMS      = the parameters of the search
//
// In a block, nbrGroups has as many bits as nbrKinds needs, and keyNumber as many as nbrKeys needs.
// Entries, range starts and offsets are lists as in qzip.h; range starts tell by their indices
// which of the entries begin a range, and are there only when hasRanges is set. Words that stand
// nowhere have no block. nbrKinds stands there only in index version 2; else it is nbrKeys.
//
// With one domain, a row in which word 2 stands in the column named by word 1, and a second row in
// which it is the second of two words there, the plain WORDINDEX of index version 2 is
//
//   3  3            entries and words
//   0  0            words 0 and 1 stand nowhere
//   6               word 2:
//     00000001  1  1      alone, in entry 1, which is row 0 behind the one domain
//     11000001  1  2      the second of two words, in entry 2
#include "tessal/tablectx/compiler/fuzzy_index_builder.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <tuple>

#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/platform/bytes.h"
#include "tessal/tablectx/fuzzy_search_params.h"
#include "tessal/tablectx/qzip.h"
#include "tessal/tablectx/row_ranges.h"
#include "tessal/tablectx/word_index.h"

namespace tessal {
namespace {

constexpr StreamVersion kVersion = 0x10000;
constexpr std::size_t kMaxColumns = 65535;
constexpr std::size_t kMaxTokens = 65535;
constexpr std::size_t kWriteSize = 1 << 16;  // so many bytes are collected before they are written

std::uint32_t Remap(std::span<const std::uint32_t> remap, std::uint32_t word) {
  return word < remap.size() ? remap[word] : word;
}

}  // namespace

FuzzyIndexBuilder::FuzzyIndexBuilder() : params_(std::pmr::new_delete_resource()) {
  AddFuzzySearchParams(params_, false);
}

void FuzzyIndexBuilder::CheckState(State expected) const {
  if (state_ != expected) throw StateError(static_cast<std::uint32_t>(state_));
}

void FuzzyIndexBuilder::SetIndexVersion(std::uint32_t version) {
  CheckState(State::Created);
  if (version != 1 && version != 2) {
    throw NotSupportedError("requested index version not supported");
  }
  indexVersion_ = version;
}

void FuzzyIndexBuilder::SetEmptyColumnWord(std::uint32_t word) {
  if (state_ != State::Created || indexVersion_ != 2) throw InternalError(0xc0627ea1);
  emptyColumnWord_ = word;
}

void FuzzyIndexBuilder::AddTable(TableType type, std::span<const std::uint32_t> keyWords) {
  if (state_ > State::MainTable) throw StateError(static_cast<std::uint32_t>(state_));
  if (keyWords.size() > kMaxColumns) {
    throw LimitError("max number of columns per table restricted to 65535");
  }
  const bool isMain = type == TableType::Main;
  if (isMain != (state_ == State::Created)) {
    throw ArgError(
        "invalid type of table specified - main table has to be added before extra table");
  }
  if (isMain) {
    columnKeyWords_.assign(keyWords.begin(), keyWords.end());
  } else if (keyWords.size() < 3) {
    throw ArgError("extra table requires at least 3 columns");
  }
  state_ = isMain ? State::MainTable : State::ExtraTable;
}

void FuzzyIndexBuilder::AddRowTokens(std::uint32_t row,
                                     std::span<const std::vector<std::uint32_t>> values) {
  if (state_ == State::MainTable) {
    AddMainRow(row, values);
  } else {
    CheckState(State::ExtraTable);
    AddExtraRow(values);
  }
}

void FuzzyIndexBuilder::AddMainRow(std::uint32_t row,
                                   std::span<const std::vector<std::uint32_t>> values) {
  const auto isTooLong = [](const std::vector<std::uint32_t>& value) {
    return value.size() > kMaxTokens;
  };
  if (indexVersion_ == 2 && std::ranges::any_of(values, isTooLong)) {
    throw LimitError("max number of tokens per column value restricted to 65535");
  }
  for (std::uint32_t column = 0; column < values.size(); ++column) {
    if (values[column].empty() && emptyColumnWord_) {
      AddValue(row, column, std::span(&*emptyColumnWord_, 1));
    } else {
      AddValue(row, column, values[column]);
    }
  }
}

void FuzzyIndexBuilder::AddValue(std::uint32_t row, std::uint32_t column,
                                 std::span<const std::uint32_t> words) {
  const auto length = static_cast<std::uint32_t>(words.size());
  for (std::uint32_t position = 0; position < length; ++position) {
    const std::uint32_t word = words[position];
    std::uint32_t field;
    if (indexVersion_ == 1) {
      field = GetField(column, 1, 0);
    } else {
      // All places in a long value have the same key: one of them is enough.
      const auto before = words.first(position);
      if (length > GroupKey::kMaxLength && std::ranges::find(before, word) != before.end()) {
        continue;
      }
      field = GetField(column, length, position);
    }
    places_.push_back({word, field, row});
    NoteWord(word);
    nbrEntries_ = row + 1;
  }
}

void FuzzyIndexBuilder::AddExtraRow(std::span<const std::vector<std::uint32_t>> values) {
  const std::uint32_t domainValue = values[0].front();
  const std::uint32_t keyWord = values[1].front();
  const auto [group, isNew] =
      groups_.try_emplace(keyWord, static_cast<std::uint32_t>(kinds_.size()));
  if (isNew) kinds_.push_back({keyWord, 1, 0, false});
  for (const std::uint32_t word : values[2]) {
    hints_.push_back({word, group->second, domainValue});
    NoteWord(word);
  }
}

std::uint32_t FuzzyIndexBuilder::GetField(std::uint32_t column, std::uint32_t length,
                                          std::uint32_t position) {
  const std::uint64_t name = std::uint64_t{column} << 32 | length << 16 | position;
  const auto [field, isNew] = fields_.try_emplace(name, static_cast<std::uint32_t>(kinds_.size()));
  if (isNew) kinds_.push_back({columnKeyWords_[column], length, position, true});
  return field->second;
}

void FuzzyIndexBuilder::NoteWord(std::uint32_t word) {
  if (word >= hasWord_.size()) hasWord_.resize(std::size_t{word} + 1);
  hasWord_[word] = true;
}

void FuzzyIndexBuilder::Finish(std::span<const std::uint32_t> remap,
                               std::span<const std::uint32_t> domainValues) {
  if (state_ != State::ExtraTable) CheckState(State::MainTable);
  nbrDomains_ = static_cast<std::uint32_t>(domainValues.size());
  if (std::uint64_t{nbrDomains_} + nbrEntries_ > kMaxRow) throw LimitError("Too many rows");
  std::unordered_map<std::uint32_t, std::uint32_t> domains;
  for (std::uint32_t domain = 0; domain < nbrDomains_; ++domain) {
    domains.emplace(domainValues[domain], domain);
  }
  for (Place& hint : hints_) {
    if (nbrDomains_ == 0) break;
    const auto domain = domains.find(hint.entry);
    if (domain == domains.end()) throw InternalError(0x7de650d4);
    hint.entry = domain->second;
  }

  // The name of every column gets a key, also when no row has a word there.
  std::vector<bool> isUsed(columnKeyWords_.size());
  for (const auto& [name, field] : fields_) isUsed[name >> 32] = true;
  for (std::uint32_t column = 0; column < isUsed.size(); ++column) {
    if (!isUsed[column]) GetField(column, 1, 0);
  }
  for (Kind& kind : kinds_) kind.keyWord = Remap(remap, kind.keyWord);
  if (emptyColumnWord_) emptyColumnWord_ = Remap(remap, *emptyColumnWord_);
  std::vector<bool> hadWord;
  hadWord.swap(hasWord_);
  for (std::uint32_t word = 0; word < hadWord.size(); ++word) {
    if (hadWord[word]) NoteWord(Remap(remap, word));
  }

  for (Place& place : places_) place.entry += nbrDomains_;
  if (nbrEntries_ != 0) nbrEntries_ += nbrDomains_;
  if (nbrDomains_ != 0) places_.insert(places_.end(), hints_.begin(), hints_.end());
  for (Place& place : places_) place.word = Remap(remap, place.word);
  SortKinds();
  std::ranges::sort(places_);
  state_ = State::Finished;
}

// Kinds get the order in which a word's groups stand: hints come before a field with the same key.
void FuzzyIndexBuilder::SortKinds() {
  std::vector<std::uint32_t> order(kinds_.size());
  for (std::uint32_t i = 0; i < order.size(); ++i) order[i] = i;
  std::ranges::stable_sort(order, {}, [this](std::uint32_t i) {
    const Kind& kind = kinds_[i];
    return std::tuple(kind.keyWord, kind.length, kind.position, kind.isField);
  });
  std::vector<std::uint32_t> placeOf(kinds_.size());
  std::vector<Kind> sorted;
  for (const std::uint32_t i : order) {
    placeOf[i] = static_cast<std::uint32_t>(sorted.size());
    sorted.push_back(kinds_[i]);
  }
  kinds_ = std::move(sorted);
  for (Place& place : places_) place.kind = placeOf[place.kind];
}

void FuzzyIndexBuilder::MakeKeys() {
  const Kind* lastLong = nullptr;
  nbrKeys_ = 0;
  for (Kind& kind : kinds_) {
    const bool isLong = kind.isField && kind.length > GroupKey::kMaxLength;
    if (indexVersion_ == 1) {
      kind.key = kind.keyWord;
    } else if (kind.keyWord > GroupKey::kMaxKeyWord) {
      throw LimitError("number of tokens limited to 16M");
    } else {
      kind.key = GroupKey::Pack(kind.keyWord, kind.length, kind.position);
    }
    const bool hasNewKey = !isLong || lastLong == nullptr || lastLong->keyWord != kind.keyWord;
    kind.keyNumber = hasNewKey ? nbrKeys_++ : lastLong->keyNumber;
    if (isLong) lastLong = &kind;
  }
}

void FuzzyIndexBuilder::Write(BlockStreamWriter& writer) {
  CheckState(State::Finished);
  MakeKeys();
  if (!writer.IsTypeSet()) writer.SetStreamType(BINBLOCKFUZZYSEARCHCONTEXT_TYPE, kVersion);
  WriteWordLengths(writer);
  if (!isCompressed_) WriteSuperWords(writer);
  WriteWordIndex(writer);
  if (emptyColumnWord_) {
    params_.SetFactoryParam(kEmptyColumnWord, *emptyColumnWord_);
  } else if (params_.HasParam(kEmptyColumnWord)) {
    params_.RemoveParam(kEmptyColumnWord);
  }
  writer.WriteSection(BINBLOCKCTX_SECTIONID_PARAMS, kVersion, params_.WriteBinaryBuffer().bytes());
}

void FuzzyIndexBuilder::WriteWordLengths(BlockStreamWriter& writer) const {
  ByteWriter section;
  section.U32(static_cast<std::uint32_t>(hasWord_.size()));
  for (const bool hasWord : hasWord_) section.U8(hasWord ? 1 : 0);
  section.AlignTo(4);
  writer.WriteSection(BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDLENGTH, kVersion, section.bytes());
}

void FuzzyIndexBuilder::WriteSuperWords(BlockStreamWriter& writer) const {
  ByteWriter section;
  section.U32(static_cast<std::uint32_t>(hasWord_.size()));
  section.Fill(hasWord_.size() * 4);
  writer.WriteSection(BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_SUPERWORDS, kVersion, section.bytes());
}

// Writes the groups of one word after the other, in one of the two forms.
class FuzzyIndexBuilder::ListWriter {
 public:
  struct Group {
    const Kind* kind;
    RowRanges entries;
  };

  ListWriter(BlockStreamWriter& to, bool isCompressed, std::size_t nbrKinds, std::uint32_t nbrKeys)
      : to_(to),
        isCompressed_(isCompressed),
        groupBits_(static_cast<unsigned>(std::bit_width(nbrKinds))),
        keyBits_(static_cast<unsigned>(std::bit_width(nbrKeys))) {}

  void Add(std::span<const Group> groups) {
    std::uint64_t size = 0;
    for (const Group& group : groups) size += 2 + group.entries.words().size();
    unpackedSize_ += size + 1;
    if (isCompressed_) {
      if (!groups.empty()) Pack(groups);
      bits_.AlignTo(1);
      if (written_ + bits_.bytes().size() > std::numeric_limits<std::uint32_t>::max()) {
        throw LimitError("word index limited to 4 GB");
      }
      offsets_.push_back(static_cast<std::uint32_t>(written_ + bits_.bytes().size()));
    } else {
      plain_.U32(static_cast<std::uint32_t>(size));
      for (const Group& group : groups) {
        plain_.U32(group.kind->key);
        plain_.U32(static_cast<std::uint32_t>(group.entries.words().size()));
        plain_.Array(group.entries.words());
      }
    }
    if (bits_.bytes().size() + plain_.size() > kWriteSize) Flush();
  }

  void Flush() {
    to_.Write(isCompressed_ ? bits_.bytes() : plain_.bytes());
    written_ += bits_.bytes().size();
    bits_.Clear();
    plain_.Clear();
  }

  void WriteOffsets() {
    BitWriter section;
    section.Put(static_cast<std::uint32_t>(unpackedSize_), 32);
    qzip::Compress(offsets_, section);
    section.AlignTo(1);
    to_.WriteSection(BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEXCOMPOFFSETS, kVersion,
                     section.bytes());
  }

 private:
  void Pack(std::span<const Group> groups) {
    bits_.Put(static_cast<std::uint32_t>(groups.size()), groupBits_);
    for (const Group& group : groups) {
      values_.clear();
      rangeStarts_.clear();
      for (const std::uint32_t word : group.entries.words()) {
        if ((word & kRangeStart) != 0) {
          rangeStarts_.push_back(static_cast<std::uint32_t>(values_.size()));
        }
        values_.push_back(word & kMaxRow);
      }
      bits_.Put(group.kind->keyNumber, keyBits_);
      bits_.Put(rangeStarts_.empty() ? 0 : 1, 1);
      qzip::Compress(values_, bits_);
      qzip::Compress(rangeStarts_, bits_);
    }
  }

  BlockStreamWriter& to_;
  const bool isCompressed_;
  const unsigned groupBits_;
  const unsigned keyBits_;
  BitWriter bits_;
  ByteWriter plain_;
  std::uint64_t written_ = 0;
  std::uint64_t unpackedSize_ = 0;
  std::vector<std::uint32_t> offsets_{0};
  std::vector<std::uint32_t> values_;
  std::vector<std::uint32_t> rangeStarts_;
};

void FuzzyIndexBuilder::WriteWordIndex(BlockStreamWriter& writer) {
  writer.BeginSection(BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEX,
                      indexVersion_ == 2 ? WORDINDEX_VERSION_PACKED : WORDINDEX_VERSION_PLAIN);
  ByteWriter header;
  header.U32(nbrEntries_);
  header.U32(static_cast<std::uint32_t>(hasWord_.size()));
  if (isCompressed_) {
    if (indexVersion_ == 2) header.U32(static_cast<std::uint32_t>(kinds_.size()));
    header.U32(nbrKeys_);
    std::uint32_t next = 0;
    for (const Kind& kind : kinds_) {
      if (kind.keyNumber != next) continue;  // a long value's that stands there already
      header.U32(kind.key);
      ++next;
    }
  }
  writer.Write(header.bytes());

  ListWriter lists(writer, isCompressed_, kinds_.size(), nbrKeys_);
  std::vector<ListWriter::Group> groups;  // those behind the first ones are kept for their memory
  auto place = places_.begin();
  for (std::uint32_t word = 0; word < hasWord_.size(); ++word) {
    std::size_t nbrGroups = 0;
    while (place != places_.end() && place->word == word) {
      if (nbrGroups == groups.size()) groups.emplace_back();
      auto& [kind, entries] = groups[nbrGroups++];
      kind = &kinds_[place->kind];
      entries.Clear();
      // Hints and a field may have the same name.
      const auto belongsHere = [&, kind = kind](const Place& other) {
        const Kind& otherKind = kinds_[other.kind];
        return other.word == word && otherKind.keyWord == kind->keyWord &&
               otherKind.length == kind->length && otherKind.position == kind->position;
      };
      for (; place != places_.end() && belongsHere(*place); ++place) entries.Append(place->entry);
      entries.SplitPairs(nbrDomains_);
    }
    lists.Add(std::span(groups).first(nbrGroups));
  }
  lists.Flush();
  writer.EndSection();
  if (isCompressed_) lists.WriteOffsets();
}

}  // namespace tessal
