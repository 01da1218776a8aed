// Makes the smallest FST of many texts, in which each text has a number.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/fst/arc.h"
#include "tessal/fst/compressed_writer.h"
#include "tessal/fst/indexed_set.h"

namespace tessal {

// The order of texts in a table: byte by byte, where the end of a text counts as larger than any
// byte. So "ab" comes before "a", and "a" before "b".
bool PrecedesInTable(std::string_view a, std::string_view b) noexcept;

// Takes the texts in their order and numbers them from 1 on. What they begin and end with alike is
// stored once.
//
// Since the texts are sorted, only the states along the latest one can still change. All others are
// finished: whenever a text leaves the path of the one before, the states that it leaves are looked
// up among the finished ones, the last one first, and those that are new are added there.
//
// Nearly all states of long texts stand in tails that no other text has. There, a new state leads
// to the one that was finished just before, and is kept as the byte between them. Only the others
// have records. For "cats" and "dots":
//
//   0  the end of both    a record
//   1  before "s"         a record, since tails begin here
//   2  before "ts"        t
//   3  before "ats"       a
//   4  before "ots"       a record: o leads to 2
//   5  the initial state  a record: c leads to 3, d to 4
//
// The FST's inputs are bytes. The output label of an arc is the number of texts that go through it,
// and no label stands for one. So the number of a text is a sum over the arcs that it passes by
// (table_fst_index.cc), and the tails of texts, which are most of all states, are stored in a byte
// each.
class TextFstBuilder {
 public:
  TextFstBuilder();

  // REQUIRES: all texts so far precede `text`, which isn't empty and has no NUL.
  void Add(std::string_view text);

  // The stored form (fst/compressed.h). Throws a LimitError when it would be too large. Nothing can
  // be added afterwards.
  std::vector<std::byte> Finish();

 private:
  struct Arc {
    std::uint32_t target;    // a finished state
    std::uint32_t nbrTexts;  // that go through it
    std::uint8_t byte;
    friend bool operator==(const Arc&, const Arc&) = default;
  };
  // A finished state with a record. What it leads to was finished before.
  struct State {
    std::uint32_t id;  // finished states are numbered from 0 on
    std::uint32_t firstArc;
    std::uint16_t nbrArcs;
    bool isFinal;
  };
  // A state on the path of the latest text.
  struct OpenState {
    std::vector<Arc> arcs;
    bool isFinal = false;
  };
  // States are compared by what follows them, which lies in `arcs`.
  struct StateHash {
    const std::vector<Arc>* arcs;
    std::uint64_t operator()(const State& state) const noexcept;
  };
  struct SameState {
    const std::vector<Arc>* arcs;
    bool operator()(const State& a, const State& b) const noexcept;
  };

  std::span<const Arc> ArcsOf(const State& state) const noexcept {
    return std::span(arcs_).subspan(state.firstArc, state.nbrArcs);
  }
  // Whether a state has a place in a chain: one arc, through which one text goes. Those that are
  // kept as bytes are such states, and follow one.
  static bool IsChainState(std::span<const Arc> arcs, bool isFinal) noexcept {
    return !isFinal && arcs.size() == 1 && arcs[0].nbrTexts == 1;
  }
  // Finishes the states behind the first `depth` bytes of the latest text.
  void CloseBehind(std::size_t depth);
  // These return the number of the finished state.
  std::uint32_t FinishState(const OpenState& state);
  std::uint32_t FinishWithRecord(const OpenState& state);

  // Behind the states that are kept as bytes after the record's own.
  std::uint32_t EndOfTail(std::uint32_t record) const noexcept {
    return record + 1 < states_.size() ? states_[record + 1].id
                                       : static_cast<std::uint32_t>(bytes_.size());
  }
  void CountArcs(fst::FSTCompressedWriter& writer) const;
  // Returns where the initial state stands.
  std::uint32_t WriteStates(fst::FSTCompressedWriter& writer) const;

  std::vector<std::uint8_t> bytes_;  // by state; 0 for those with records
  std::vector<Arc> arcs_;
  fst::IndexedSet<State, StateHash, SameState> states_;
  std::vector<OpenState> path_;  // those along text_ are in use, the others kept for their memory
  std::string text_;             // the latest
};

}  // namespace tessal
