// Tables of label tuples, to which the records of packed states refer by index.
#pragma once

#include <cstdint>

#include "tessal/fst/indexed_set.h"
#include "tessal/fst/record_bytes.h"
#include "tessal/fst/stored.h"
#include "tessal/platform/bytes.h"

namespace tessal::fst {

// What is stored of each tuple, by the type of the table, little-endian:
//
//   1  u32 input, u32 output, u32 weight
//   2  u32 input
//   3  i16 input, u32 output
//   4  i16 input
//   5  i16 input, i16 weight, u32 output
//
// What isn't stored is the same for all tuples: no output (FST_LABEL_EPSILON), weight 0.
struct FSTPackedTuple {
  Label input;
  Label output;
  Weight weight;

  friend bool operator==(const FSTPackedTuple&, const FSTPackedTuple&) = default;
};
struct FSTPackedTupleHash {
  std::uint64_t operator()(const FSTPackedTuple& tuple) const noexcept {
    return HashWords(tuple.input, tuple.output, tuple.weight);
  }
};

// Bytes of one record; 0 for a type that is no label table.
constexpr std::uint32_t PackedTupleSize(std::uint32_t type) noexcept {
  constexpr std::uint8_t kSizes[] = {0, 12, 4, 6, 2, 8};
  return type < std::size(kSizes) ? kSizes[type] : 0;
}

// Whether a table of this type can hold the tuple.
bool FitsPackedTable(const FSTPackedTuple& tuple, std::uint32_t type) noexcept;

// Appends a record. Throws when the type can't hold the tuple.
void WritePackedTuple(const FSTPackedTuple& tuple, std::uint32_t type, RecordBytes& to);

// The tuple in a record. REQUIRES: it lies inside the table.
inline FSTPackedTuple ReadPackedTuple(const std::uint8_t* record, std::uint32_t type) noexcept {
  const auto shortInput = [record] { return static_cast<Label>(LoadLe<std::int16_t>(record)); };
  switch (type) {
    case 1:
      return {LoadLe<Label>(record), LoadLe<Label>(record + 4), LoadLe<Weight>(record + 8)};
    case 2:
      return {LoadLe<Label>(record), FST_LABEL_EPSILON, 0};
    case 3:
      return {shortInput(), LoadLe<Label>(record + 2), 0};
    case 4:
      return {shortInput(), FST_LABEL_EPSILON, 0};
    default:
      return {shortInput(), LoadLe<Label>(record + 4), LoadLe<std::int16_t>(record + 2)};
  }
}
// The tuple of record `index` in a table.
inline FSTPackedTuple ReadPackedTuple(const std::uint8_t* table, std::uint32_t type,
                                      std::uint32_t index) noexcept {
  return ReadPackedTuple(table + std::size_t{index} * PackedTupleSize(type), type);
}

class FSTPackedLabelTable {
 public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  explicit FSTPackedLabelTable(std::uint32_t type) noexcept : type_(type) {}

  std::uint32_t type() const noexcept { return type_; }
  std::uint32_t size() const noexcept { return tuples_.size(); }
  std::uint32_t Find(const FSTPackedTuple& tuple) const { return tuples_.Find(tuple); }
  // The tuple's index, which stays. REQUIRES: FitsPackedTable.
  std::uint32_t Add(const FSTPackedTuple& tuple) { return tuples_.FindOrAdd(tuple).first; }
  // A record refers to the tuple.
  void CountUse(std::uint32_t index) noexcept { ++tuples_[index].uses; }

  // The tuples up to the last one in use.
  void Write(FSTBufferBuilder& to) const;

 private:
  struct Entry {
    FSTPackedTuple tuple;
    std::uint32_t uses = 0;
    explicit Entry(const FSTPackedTuple& from) noexcept : tuple(from) {}
  };
  struct Same {
    bool operator()(const Entry& entry, const FSTPackedTuple& tuple) const noexcept {
      return entry.tuple == tuple;
    }
  };

  std::uint32_t type_;
  IndexedSet<Entry, FSTPackedTupleHash, Same> tuples_;
};

}  // namespace tessal::fst
