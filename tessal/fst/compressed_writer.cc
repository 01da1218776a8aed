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
#include "tessal/fst/compressed_writer.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <ranges>

#include "tessal/fst/compressed.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

constexpr std::uint32_t kMaxArcTable = 4096;
constexpr std::uint32_t kMinArcTableUses = 12;
constexpr std::uint32_t kMaxChainInputs = 32;

FSTPackedTuple TupleOf(const FSTArc& arc) { return {arc.input, arc.output, arc.weight}; }

}  // namespace

void FSTCompressedWriter::CountArc(const FSTArc& arc, bool isInChain) {
  const FSTPackedTuple tuple = TupleOf(arc);
  ++arcs_[arcs_.FindOrAdd(tuple).first].count;
  if (isInChain) ++chains_[chains_.FindOrAdd(tuple).first].count;
}

void FSTCompressedWriter::ChooseTables() {
  arcTable_ = MostFrequent(arcs_, kMaxArcTable, kMinArcTableUses);
  chainInputs_ = MostFrequent(chains_, kMaxChainInputs, chains_.size() < kMaxChainInputs ? 1 : 2);
}

// Leaves out tuples that occur less than `minCount` times.
FSTCompressedWriter::TupleTable FSTCompressedWriter::MostFrequent(const Counters& counters,
                                                                  std::size_t maxSize,
                                                                  std::uint32_t minCount) {
  std::vector<Counter> sorted;
  std::ranges::copy_if(counters, std::back_inserter(sorted),
                       [minCount](const Counter& counter) { return counter.count >= minCount; });
  std::ranges::stable_sort(sorted, std::greater<>(), &Counter::count);
  TupleTable table;
  for (const Counter& counter : sorted | std::views::take(maxSize)) table.FindOrAdd(counter.tuple);
  return table;
}

std::vector<std::byte> FSTCompressedWriter::MakeHead(FSTHeader header, StateId initial,
                                                     std::uint32_t maxArcs) const {
  header.kindId = FSTKIND_COMPRESSED;
  header.mode = kCompressedHasMaxArcs | (isCyclic_ ? kCompressedCyclic : kCompressedAcyclic);
  ByteWriter head;
  head.Fill(kFSTHeaderSize);
  FillFSTHeader(header, head.bytes().first<kFSTHeaderSize>());
  head.U32(initial);
  head.Fill(12);
  head.U32(maxArcs);
  head.U32(arcTable_.size());
  for (const FSTPackedTuple& tuple : arcTable_) {
    head.U32(tuple.input);
    head.U32(tuple.output);
    head.I32(tuple.weight);
  }
  head.U32(chainInputs_.size());
  for (const FSTPackedTuple& tuple : chainInputs_) head.U32(tuple.input);
  return {head.bytes().begin(), head.bytes().end()};
}

void FSTCompressedWriter::WriteChainRecord(const FSTArc& arc, bool isLast) {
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

void FSTCompressedWriter::WriteRecord(std::uint32_t flags, Weight finalWeight,
                                      std::span<const FSTArc> arcs) {
  const auto nbrArcs = static_cast<std::uint32_t>(arcs.size());
  if (nbrArcs < 4) {
    records_.U8(flags >> 25 | nbrArcs);
  } else {
    records_.BigEndian(flags >> 25 << 8 | 0x400 | nbrArcs, 2);
  }
  if ((flags & FSTFlagStateIsFinal) != 0) WriteFinalWeight(finalWeight);

  FSTArc previous{0, 0, 0, 0};
  for (const FSTArc& arc : arcs) {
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

void FSTCompressedWriter::WriteFinalWeight(Weight weight) {
  if (weight == 0 || weight == kWeightBlocked) {
    records_.U8(weight == 0 ? 0 : 5);
    return;
  }
  std::uint32_t size = 1;
  while (size < 4 && (weight >> (8 * size - 1)) != (weight < 0 ? -1 : 0)) ++size;
  records_.U8(size);
  records_.BigEndian(static_cast<std::uint32_t>(weight), size);
}

void FSTCompressedWriter::WriteTableArc(std::uint32_t index, StateId target) {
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
FSTCompressedWriter::Field FSTCompressedWriter::NearTargetField(StateId target,
                                                                std::uint32_t at) const {
  if (isCyclic_) return {target, 4};
  const std::uint32_t distance = at - target;
  for (std::uint32_t size = 1; size < 4; ++size) {
    if (distance >> (8 * size) == 0) return {distance, size};
  }
  return {target, 4};
}

// What is shorter, a position or a distance, which has the top bit set.
FSTCompressedWriter::Field FSTCompressedWriter::TargetField(StateId target,
                                                            std::uint32_t at) const {
  for (std::uint32_t size = 1; size < 4; ++size) {
    const std::uint32_t topBit = 1u << (8 * size - 1);
    if (target < topBit) return {target, size};
    if (!isCyclic_ && at - target < topBit) return {topBit | (at - target), size};
  }
  return {target, 4};
}

void FSTCompressedWriter::WriteGeneralArc(const FSTArc& arc, const FSTArc& previous) {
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

}  // namespace tessal::fst
