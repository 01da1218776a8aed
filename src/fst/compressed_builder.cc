// Writes the compressed flat format. Words are little-endian, but the fields of records big-endian.
//
//   header          its mode has the bits kCompressed...
//   u32             where the record of the initial state begins, counted from the first record
//   u32 * 3         0
//   u32             largest number of arcs of one state
//   u32 T           arc table, T entries (at most 4096): u32 input, u32 output, u32 weight
//   u32 K           chain inputs, K entries (at most 32): u32 input
//   records         to the end of the buffer
//
// A state whose one arc has neither output nor weight is a chain state. Where such states follow
// each other, most needn't say where they lead: to the next record. Bits of the first byte, then
// the fields; I is an input label of s bytes:
//
//   100i iiii                  input i of the chain inputs
//   1010 iiii  i               input of entry i of the arc table
//   1110 00ss  I
//   1111 ttss  I  target       a near target of t + 1 bytes
//
// Every other state:
//
//   0fff fcnn  (n)  (weight)  arcs
//     f       its flags, the final one first
//     n       number of arcs, with a second byte when c is set
//     weight  of final states: 0 (weighs nothing), 5 (blocked), or 1 to 4 and a signed number of so
//             many bytes
//
// The arcs are sorted by input label, epsilon arcs first. An arc is an entry of the arc table, or
// it is coded relative to the arc before it, the output to the last one that there was; all begin
// at 0:
//
//   1ttx iiii  (i)  target     entry i, with a second byte when x is set; a near target
//   0tti ioow  target  input  output  weight
//     t       the target has t + 1 bytes: its position or, with the top bit set, a distance; in
//     four
//             bytes always its position
//     i       0 epsilon, 1 the same, 2 one byte more, 3 two bytes (FFFF is kLabelNoInput)
//     o       0 none, 1 the same, 2 three bytes more (sign and magnitude), 3 four bytes
//     w       0 the same, 1 one signed byte more; in cyclic FSTs two bytes, the weight itself
//
// Targets are positions of records, distances count back from the target field. A near target is a
// distance, but in four bytes a position.
//
// Without cycles every record stands behind those that it leads to, so that most targets are short
// distances. With cycles there are no distances, and the size of a record depends on where later
// ones will stand. So all are written again and again, at first with the largest size for what
// isn't known yet. Then records only ever move forward; when a pass moves none, all targets are
// right.
//
// Example: a state with one arc (input 5, output 6, weight 1) to a final state of weight 3.
//
//   40 01 03                   the final state, at 0
//   01 15 00 05 00 00 06 01    the other one, at 3
#include <algorithm>
#include <functional>
#include <iterator>
#include <ranges>
#include <utility>
#include <vector>

#include "fst/compressed.h"
#include "fst/depth_first.h"
#include "fst/flat.h"
#include "fst/packed/label_table.h"
#include "fst/record_bytes.h"
#include "platform/error.h"
#include "platform/wrap.h"

namespace tessal::fst {
namespace {

constexpr std::uint32_t kMaxArcs = 1023;
constexpr std::uint32_t kMaxArcTable = 4096;
constexpr std::uint32_t kMinArcTableUses = 12;
constexpr std::uint32_t kMaxChainInputs = 32;

FSTPackedTuple TupleOf(const FSTArc& arc) { return {arc.input, arc.output, arc.weight}; }

// Tuples numbered by how often they occur, the most frequent one first.
using TupleTable = IndexedSet<FSTPackedTuple, FSTPackedTupleHash>;

class TupleCounter {
 public:
  void Count(const FSTArc& arc) { ++entries_[entries_.FindOrAdd(TupleOf(arc)).first].count; }
  std::uint32_t size() const noexcept { return entries_.size(); }

  // Leaves out tuples that occur less than `minCount` times.
  TupleTable MostFrequent(std::size_t maxSize, std::uint32_t minCount) const {
    std::vector<Entry> sorted;
    std::ranges::copy_if(entries_, std::back_inserter(sorted),
                         [minCount](const Entry& entry) { return entry.count >= minCount; });
    std::ranges::stable_sort(sorted, std::greater<>(), &Entry::count);
    TupleTable table;
    for (const Entry& entry : sorted | std::views::take(maxSize)) table.FindOrAdd(entry.tuple);
    return table;
  }

 private:
  struct Entry {
    FSTPackedTuple tuple;
    std::uint32_t count = 0;
    explicit Entry(const FSTPackedTuple& from) noexcept : tuple(from) {}
  };
  struct Same {
    bool operator()(const Entry& entry, const FSTPackedTuple& tuple) const noexcept {
      return entry.tuple == tuple;
    }
  };
  IndexedSet<Entry, FSTPackedTupleHash, Same> entries_;
};

// Finds the chain states and puts them into groups, each of which is written in one piece.
class ChainGroups {
 public:
  // `states` are all states of `fst`, and no arc leads elsewhere.
  ChainGroups(FST& fst, const std::vector<StateId>& states) : links_(fst.GetMaxStateId() + 1) {
    std::vector<StateId> chainStates;
    for (const StateId state : states) {
      links_[state] = MakeLink(fst.FetchState(state, kQueryAny));
      if (links_[state].IsChain()) chainStates.push_back(state);
    }
    for (const StateId state : chainStates) Measure(state);
    // The longest chains first, so that no group begins in the middle of one.
    std::ranges::sort(chainStates, std::greater<>(),
                      [this](StateId state) { return std::pair(links_[state].length, state); });
    for (const StateId state : chainStates) {
      if (links_[state].length >= 2) MakeGroup(state);
    }
  }

  // The first state of the group, or kNoState for a state in none.
  StateId HeadOf(StateId state) const { return links_[state].head; }
  // REQUIRES for both: the state is in a group.
  StateId Next(StateId state) const { return links_[state].next; }
  bool IsLast(StateId state) const { return HeadOf(Next(state)) != HeadOf(state); }

 private:
  static constexpr std::uint32_t kUnknown = 0xFFFFFFFF;
  static constexpr std::uint32_t kOnWalk = 0xFFFFFFFE;
  struct Link {
    StateId next = kNoState;   // of a chain state
    std::uint32_t length = 0;  // how many chain states follow
    StateId head = kNoState;
    bool IsChain() const noexcept { return next != kNoState; }
  };

  static Link MakeLink(const FSTState& state) {
    if (state.flags() != 0 || state.Arcs().size() != 1) return {};
    const FSTArc& arc = state.Arcs()[0];
    const bool isPlain = arc.output == FST_LABEL_EPSILON && arc.weight == 0 && arc.input <= 0xFFFF;
    if (!isPlain || arc.target == state.id()) return {};
    return {.next = arc.target, .length = kUnknown};
  }

  void Measure(StateId state) {
    std::vector<StateId> walk;
    while (links_[state].length == kUnknown) {
      links_[state].length = kOnWalk;
      walk.push_back(state);
      state = links_[state].next;
    }
    // A cycle of chain states is cut where the walk meets itself.
    const Link& end = links_[state];
    std::uint32_t length = end.IsChain() && end.length != kOnWalk ? end.length + 1 : 0;
    for (const StateId met : walk | std::views::reverse) links_[met].length = length++;
  }

  void MakeGroup(StateId head) {
    StateId state = head;
    for (std::uint32_t left = links_[head].length; left != 0; --left) {
      if (links_[state].head != kNoState) return;
      links_[state].head = head;
      state = links_[state].next;
    }
  }

  std::vector<Link> links_;  // by state id
};

// A number and the bytes that it takes.
struct Field {
  std::uint32_t value;
  std::uint32_t size;
};

class Builder final : public FSTBufferBuilder {
 public:
  void Build(FST& source) override;
  std::vector<StateId> ReleaseStateMap() { return std::move(offsets_); }

 private:
  void CheckArcs(const std::vector<StateId>& states) const;
  void ClampWeights(const std::vector<StateId>& states);
  void ChooseOrder(const std::vector<StateId>& finished, const ChainGroups& groups);
  void ChooseTables(const ChainGroups& groups);

  bool WriteRecords(const ChainGroups& groups);
  void WriteChainRecord(const FSTArc& arc, bool isLast);
  void WriteRecord(const FSTState& state);
  void WriteFinalWeight(Weight weight);
  void WriteTableArc(std::uint32_t index, StateId target);
  void WriteGeneralArc(const FSTArc& arc, const FSTArc& previous);
  Field TargetField(StateId target, std::uint32_t at) const;
  Field NearTargetField(StateId target, std::uint32_t at) const;

  void WriteTables();

  Ref<FSTFlat> flat_;
  bool isCyclic_ = false;
  std::vector<StateId> order_;    // in which the states are written
  std::vector<StateId> offsets_;  // where their records begin, by state id
  TupleTable arcTable_;
  TupleTable chainInputs_;
  RecordBytes records_;
};

void Builder::Build(FST& source) {
  // All that follows goes through the states several times.
  flat_ = FSTFlat::FromFST(source);
  if (flat_->GetInitialStateId() == kNoState) {
    throw DataError("Cannot store FST without initial state");
  }
  const FSTTopoSort states = SortTopologically(*flat_);
  isCyclic_ = states.isCyclic;
  CheckArcs(states.finished);
  const ChainGroups groups(*flat_, states.finished);
  ChooseOrder(states.finished, groups);
  if (!isCyclic_) ClampWeights(states.finished);
  flat_->SortArcs();
  ChooseTables(groups);

  offsets_.assign(std::size_t{flat_->GetMaxStateId()} + 1, kNoState);
  while (WriteRecords(groups) && isCyclic_) {
  }

  FSTHeader header = HeaderOf(
      source, kCompressedHasMaxArcs | (isCyclic_ ? kCompressedCyclic : kCompressedAcyclic));
  header.kindId = FSTKIND_COMPRESSED;
  WriteHeader(header);
  WriteU32(offsets_[flat_->GetInitialStateId()]);
  for (int i = 0; i < 3; ++i) WriteU32(0);
  WriteU32(flat_->GetMaxBranchFactor());
  WriteTables();
  WriteBytes(records_.bytes());
}

void Builder::CheckArcs(const std::vector<StateId>& states) const {
  if (flat_->GetMaxBranchFactor() > kMaxArcs) {
    throw LimitError(
        "Can't construct compressed FST. Compression doesn't support more than 1024 arcs at a "
        "state.");
  }
  for (const StateId id : states) {
    for (const FSTArc& arc : flat_->FetchState(id, kQueryAny).Arcs()) {
      if (flat_->GetMappedStateId(arc.target) == kNoState) {
        throw DataError("Can't construct compressed FST. An arc leads to a missing state.");
      }
    }
  }
}

void Builder::ClampWeights(const std::vector<StateId>& states) {
  for (const StateId id : states) {
    for (FSTArc& arc : flat_->EditArcs(id)) arc.weight = std::clamp(arc.weight, 0, 127);
  }
}

void Builder::ChooseOrder(const std::vector<StateId>& finished, const ChainGroups& groups) {
  std::vector<bool> isPlaced(std::size_t{flat_->GetMaxStateId()} + 1);
  order_.reserve(finished.size());
  const auto place = [&](StateId state) {
    order_.push_back(state);
    isPlaced[state] = true;
  };
  for (const StateId state : finished) {
    if (isPlaced[state]) continue;
    StateId member = groups.HeadOf(state);
    if (member == kNoState) {
      place(state);
      continue;
    }
    for (; !groups.IsLast(member); member = groups.Next(member)) place(member);
    place(member);
  }
}

void Builder::ChooseTables(const ChainGroups& groups) {
  TupleCounter all;
  TupleCounter chains;
  for (const StateId id : order_) {
    const FSTState state = flat_->FetchState(id, kQueryAny);
    for (const FSTArc& arc : state.Arcs()) all.Count(arc);
    if (groups.HeadOf(id) != kNoState) chains.Count(state.Arcs()[0]);
  }
  arcTable_ = all.MostFrequent(kMaxArcTable, kMinArcTableUses);
  chainInputs_ = chains.MostFrequent(kMaxChainInputs, chains.size() < kMaxChainInputs ? 1 : 2);
}

void Builder::WriteTables() {
  WriteU32(arcTable_.size());
  for (const FSTPackedTuple& tuple : arcTable_) {
    WriteU32(tuple.input);
    WriteU32(tuple.output);
    WriteU32(static_cast<std::uint32_t>(tuple.weight));
  }
  WriteU32(chainInputs_.size());
  for (const FSTPackedTuple& tuple : chainInputs_) WriteU32(tuple.input);
}

// Whether a record stands elsewhere than in the pass before.
bool Builder::WriteRecords(const ChainGroups& groups) {
  bool hasMoved = false;
  records_.Clear();
  for (const StateId id : order_) {
    hasMoved |= offsets_[id] != records_.size();
    offsets_[id] = records_.size();
    const FSTState state = flat_->FetchState(id, kQueryAny);
    if (groups.HeadOf(id) != kNoState) {
      WriteChainRecord(state.Arcs()[0], groups.IsLast(id));
    } else {
      WriteRecord(state);
    }
  }
  return hasMoved;
}

void Builder::WriteChainRecord(const FSTArc& arc, bool isLast) {
  const std::uint32_t size = arc.input == 0 ? 0 : arc.input < 0x100 ? 1 : 2;
  if (isLast) {
    const Field target = NearTargetField(arc.target, records_.size() + 1 + size);
    records_.U8(0xF0 | (target.size - 1) << 2 | size);
    records_.BigEndian(arc.input, size);
    records_.BigEndian(target.value, target.size);
    return;
  }
  const std::uint32_t chainInput = chainInputs_.Find(TupleOf(arc));
  const std::uint32_t tuple = arcTable_.Find(TupleOf(arc));
  if (chainInput != TupleTable::kNone) {
    records_.U8(0x80 | chainInput);
  } else if (tuple != TupleTable::kNone) {
    records_.BigEndian(0xA000 | tuple, 2);
  } else {
    records_.U8(0xE0 | size);
    records_.BigEndian(arc.input, size);
  }
}

void Builder::WriteRecord(const FSTState& state) {
  const auto nbrArcs = static_cast<std::uint32_t>(state.Arcs().size());
  const std::uint32_t flags = state.flags() >> 25;
  if (nbrArcs < 4) {
    records_.U8(flags | nbrArcs);
  } else {
    records_.BigEndian(flags << 8 | 0x400 | nbrArcs, 2);
  }
  if (state.IsFinal()) WriteFinalWeight(state.finalWeight());

  FSTArc previous{0, 0, 0, 0};
  for (const FSTArc& arc : state.Arcs()) {
    const std::uint32_t tuple = arcTable_.Find(TupleOf(arc));
    if (tuple != TupleTable::kNone) {
      WriteTableArc(tuple, arc.target);
    } else {
      WriteGeneralArc(arc, previous);
    }
    previous.input = arc.input;
    previous.weight = arc.weight;
    if (arc.output != FST_LABEL_EPSILON) previous.output = arc.output;
  }
}

void Builder::WriteFinalWeight(Weight weight) {
  if (weight == 0 || weight == kWeightBlocked) {
    records_.U8(weight == 0 ? 0 : 5);
    return;
  }
  std::uint32_t size = 1;
  while (size < 4 && (weight >> (8 * size - 1)) != (weight < 0 ? -1 : 0)) ++size;
  records_.U8(size);
  records_.BigEndian(static_cast<std::uint32_t>(weight), size);
}

void Builder::WriteTableArc(std::uint32_t index, StateId target) {
  const std::uint32_t size = index < 16 ? 1 : 2;
  const Field field = NearTargetField(target, records_.size() + size);
  const std::uint32_t form = 0x80 | (field.size - 1) << 5;
  if (size == 1) {
    records_.U8(form | index);
  } else {
    records_.BigEndian((form | 0x10) << 8 | index, 2);
  }
  records_.BigEndian(field.value, field.size);
}

// A distance, or a position in four bytes.
Field Builder::NearTargetField(StateId target, std::uint32_t at) const {
  const StateId offset = offsets_[target];
  if (isCyclic_) return {offset, 4};
  const std::uint32_t distance = at - offset;
  for (std::uint32_t size = 1; size < 4; ++size) {
    if (distance >> (8 * size) == 0) return {distance, size};
  }
  return {offset, 4};
}

// What is shorter, a position or a distance, which has the top bit set.
Field Builder::TargetField(StateId target, std::uint32_t at) const {
  const StateId offset = offsets_[target];
  for (std::uint32_t size = 1; size < 4; ++size) {
    const std::uint32_t topBit = 1u << (8 * size - 1);
    if (offset < topBit) return {offset, size};
    if (!isCyclic_ && at - offset < topBit) return {topBit | (at - offset), size};
  }
  return {offset, 4};
}

void Builder::WriteGeneralArc(const FSTArc& arc, const FSTArc& previous) {
  const Field target = TargetField(arc.target, records_.size() + 1);

  std::uint32_t inputForm = 3;
  Field input{arc.input, 2};
  if (arc.IsEpsilon()) {
    inputForm = 0;
    input.size = 0;
  } else if (arc.input - previous.input < 0x100) {
    inputForm = arc.input == previous.input ? 1 : 2;
    input = {arc.input - previous.input, inputForm - 1};
  } else if (arc.input >= 0xFFFF && arc.input != kLabelNoInput) {
    throw DataError("Can't construct compressed FST. An input label is out of range.");
  }

  std::uint32_t outputForm = 3;
  Field output{arc.output, 4};
  const std::int32_t more = SignedLabel(arc.output - previous.output);
  if (arc.output == FST_LABEL_EPSILON) {
    outputForm = 0;
    output.size = 0;
  } else if (more == 0) {
    outputForm = 1;
    output.size = 0;
  } else if (-0x7FFFFF <= more && more <= 0x7FFFFF) {
    outputForm = 2;
    output = {more < 0 ? 0x800000u - more : more, 3};
  }

  const bool hasWeight = arc.weight != previous.weight;
  if (isCyclic_ && hasWeight && (arc.weight < -0x8000 || arc.weight > 0x7FFE)) {
    throw DataError("Can't construct compressed FST. A weight is out of range.");
  }

  records_.U8((target.size - 1) << 5 | inputForm << 3 | outputForm << 1 | (hasWeight ? 1u : 0u));
  records_.BigEndian(target.value, target.size);
  records_.BigEndian(input.value, input.size);
  records_.BigEndian(output.value, output.size);
  if (!hasWeight) return;
  if (isCyclic_) {
    records_.BigEndian(static_cast<std::uint32_t>(arc.weight), 2);
  } else {
    records_.U8(static_cast<std::uint32_t>(arc.weight - previous.weight));
  }
}

}  // namespace

Ref<FSTCompressed> FSTCompressed::FromFST(FST& source) {
  Builder builder;
  builder.Build(source);
  auto compressed = MakeFST<FSTCompressed>(StoredFST(MakeBufferReader(builder.ReleaseBuffer())),
                                           source.statePool());
  compressed->SetStateMap(builder.ReleaseStateMap());
  InheritStoredProperties(*compressed, source);
  return compressed;
}

}  // namespace tessal::fst
