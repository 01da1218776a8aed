// Puts an FST of the compressed flat format together, record by record.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fst/arc.h"
#include "tessal/fst/packed/label_table.h"
#include "tessal/fst/record_bytes.h"
#include "tessal/fst/stored.h"

namespace tessal::fst {

// First every arc is counted, so that frequent ones get short codes; then ChooseTables, then the
// records, then the head. In the arcs of records the target is where its record stands: what
// size() was before that was written. See compressed_writer.cc for the format.
class FSTCompressedWriter {
 public:
  // Without cycles, records may only lead to records that have been written.
  explicit FSTCompressedWriter(bool isCyclic = false) noexcept : isCyclic_(isCyclic) {}

  // `isInChain`: the record of the arc's state will be written with WriteChainRecord.
  void CountArc(const FSTArc& arc, bool isInChain);
  void ChooseTables();

  std::uint32_t size() const noexcept { return records_.size(); }
  std::span<const std::byte> records() const noexcept { return records_.bytes(); }
  // Begins the records anew.
  void ClearRecords() noexcept { records_.Clear(); }

  // A state that is neither final nor flagged, with one arc without output or weight and with a
  // label up to 0xFFFF. Unless it is the last of its chain, the arc leads to the next record.
  void WriteChainRecord(const FSTArc& arc, bool isLast);
  // Any other state; its arcs sorted. Throws a DataError for what the format has no room for.
  void WriteRecord(std::uint32_t flags, Weight finalWeight, std::span<const FSTArc> arcs);

  // What stands in front of the records. The header's kind and mode are filled in here.
  std::vector<std::byte> MakeHead(FSTHeader header, StateId initial, std::uint32_t maxArcs) const;

 private:
  struct Counter {
    FSTPackedTuple tuple;
    std::uint32_t count = 0;
    explicit Counter(const FSTPackedTuple& from) noexcept : tuple(from) {}
  };
  struct Same {
    bool operator()(const Counter& counter, const FSTPackedTuple& tuple) const noexcept {
      return counter.tuple == tuple;
    }
  };
  using Counters = IndexedSet<Counter, FSTPackedTupleHash, Same>;
  // Tuples numbered by how often they occur, the most frequent one first.
  using TupleTable = IndexedSet<FSTPackedTuple, FSTPackedTupleHash>;
  // A number and the bytes that it takes.
  struct Field {
    std::uint32_t value;
    std::uint32_t size;
  };

  static TupleTable MostFrequent(const Counters& counters, std::size_t maxSize,
                                 std::uint32_t minCount);

  void WriteFinalWeight(Weight weight);
  void WriteTableArc(std::uint32_t index, StateId target);
  void WriteGeneralArc(const FSTArc& arc, const FSTArc& previous);
  Field TargetField(StateId target, std::uint32_t at) const;
  Field NearTargetField(StateId target, std::uint32_t at) const;

  const bool isCyclic_;
  Counters arcs_;
  Counters chains_;
  TupleTable arcTable_;
  TupleTable chainInputs_;
  RecordBytes records_;
};

}  // namespace tessal::fst
