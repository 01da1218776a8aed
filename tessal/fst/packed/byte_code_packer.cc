// The records of the byte codes. A state's id is where its record begins in the state data. Numbers
// are big-endian, but input labels little-endian. Bits of the first byte, then the fields:
//
//   0fff cnnn  (n)  (weight)  arcs    any state
//     f       its flags: final, tagged, labels a slot
//     n       number of arcs; when c is set it goes on, with seven bits in each byte and a bit that
//             says whether another follows. The last byte that there can be has eight: the second
//             (GENERIC: the fourth).
//     weight  of final states, in SLM and GENERIC
//   100x iiii  (i)                    a state in a chain, input i of the input labels
//   101x iiii  (i)                    the same, input of label pair i
//   1110 ss00  input                  the same, an input of s bytes (GENERIC: s + 1)
//   1111 sskk  input  target          the last state of a chain
//
// States in chains have one arc, without output or weight, and but for the last it leads to the
// next record. When x is set, the index i goes on in a second byte.
//
// Arcs that refer to a table:
//
//   1kk1 cnnn  (n)  target            input n of the input labels, no output
//   1kk0 0cnn  (n)  target            label pair n
//   1kk0 1cnn  (n)  targets           a run of arcs
//
// where the number n goes on as above, with eight bits in the third byte. In VDE c says that the
// arc has the common weight, and n that n + 1 bytes with the index follow.
//
// All other arcs begin with 0kk and five bits, which stand for the form of their labels: input
// code, weight bit, output code (see byte_code.h). The fields are input, output, weight and target.
// Labels are relative to the arc before, or absolute; positive outputs are stored less a base.
//
// Targets have k + 1 bytes, the top two bits of which say what the number is:
//
//   0  the id                            2  an index of the target table
//   1  how far back the record stands    3  the id of a copied state, from the first one on
//
// Of the targets of a run, those in front of the last one have the mode, the number of bytes that
// follow in two bits, and four bits of the number; or 111 in place of the size, and four bytes.
//
// Example, in CNC: a state with two arcs to a final state, with the labels 200 and 201 and no
// output. No label occurs often enough to enter a table.
//
//   40                      the final state, at 0
//   02 10 C8 00 10 01 00    the other one, at 1
#include "tessal/fst/packed/byte_code_packer.h"

#include <algorithm>

#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

// Modes of targets, and of their fixups.
enum TargetMode : std::uint32_t { kId, kDistance, kTableIndex, kCopy };
enum FixupMode : std::uint32_t { kEndOfChain, kArc, kInnerOfRun };

constexpr std::uint32_t kMaxShortTarget = 0x3FFFFF;  // a distance or table index
constexpr std::uint32_t kMaxShortInnerTarget = 0xFFFFFF;
constexpr std::uint32_t kMaxChainIndex = 0xFFF;

// A number that begins in the lowest `bits` bits of `first`, the bit above which says whether it
// goes on. It does so for `minBytes` to `maxBytes` bytes.
void PutNumber(RecordBytes& to, std::uint32_t first, std::uint32_t bits, std::uint32_t minBytes,
               std::uint32_t maxBytes, std::uint32_t value) {
  const auto shift = [maxBytes](std::uint32_t bytes) {
    return 7 * bytes + (bytes == maxBytes ? 1 : 0);
  };
  std::uint32_t bytes = minBytes;
  while (bytes < maxBytes && std::uint64_t{value} >> (bits + shift(bytes)) != 0) ++bytes;
  to.U8(first | (bytes != 0 ? 1u << bits : 0) | value >> shift(bytes));
  for (std::uint32_t i = 1; i < bytes; ++i) {
    to.U8(0x80 | (value >> (shift(bytes) - 7 * i)));
  }
  if (bytes != 0) to.U8(bytes == maxBytes ? value : value & 0x7F);
}

std::uint32_t SignAndMagnitude(std::int64_t value, std::uint32_t signBit) {
  return static_cast<std::uint32_t>(value < 0 ? signBit - value : value);
}

}  // namespace

FSTByteCodePacker::FSTByteCodePacker(const FSTPackedByteCode& code, FSTPackedOutput& output)
    : code_(code),
      output_(output),
      coder_(code, output.stats),
      order_(output.source),
      tables_(code) {}

void FSTByteCodePacker::Analyze(std::span<const StateId> writeOrder,
                                std::span<const StateId> chainHeads) {
  FillPackedTables(output_.source, coder_, output_.options, writeOrder, chainHeads, tables_);
}

std::uint32_t FSTByteCodePacker::ChainCost(StateId head, std::uint32_t length, StateId next) {
  std::uint32_t cost = 0;
  StateId state = head;
  for (std::uint32_t i = 0; i < length; ++i) {
    const FSTArc arc = output_.source.FetchState(state, kQueryAny).Arcs()[0];
    cost += coder_.ChainInputBytes(arc.input);
    state = arc.target;
  }
  const std::uint32_t end = output_.builder.offset() - begin_ + cost;
  const bool isOpen = output_.stateMap[next] == kPackedUnwritten;
  return cost + 1 + (isOpen ? 3 : FindTarget(next, end, kMaxShortTarget).Size());
}

std::uint32_t FSTByteCodePacker::BeginRecord(StateId state) {
  record_.Clear();
  return output_.stateMap[state] = output_.builder.offset() - begin_;
}

std::uint32_t FSTByteCodePacker::WriteState(const FSTState& state, bool isLastOfChain) {
  const std::uint32_t id = BeginRecord(state.id());
  const FSTArc& arc = state.Arcs()[0];
  const std::uint32_t inputBytes = coder_.ChainInputBytes(arc.input);
  const std::uint32_t inputCode = (inputBytes - code_.leastChainInput) << 2;
  const auto putIndex = [this](std::uint32_t form, std::uint32_t index) {
    if (index < 16) {
      record_.U8(form | index);
    } else {
      record_.BigEndian((form | 0x10) << 8 | index, 2);
    }
  };
  const std::uint32_t input = tables_.inputs.Find(coder_.TupleOf(arc));
  const auto pair = tables_.pairOfInput.find(arc.input);
  if (isLastOfChain) {
    const Target target = FindTarget(arc.target, id, kMaxShortTarget);
    record_.U8(0xF0 | inputCode | target.Size());
    record_.LittleEndian(arc.input, inputBytes);
    PutTarget(target, kEndOfChain);
  } else if (input <= kMaxChainIndex) {
    tables_.inputs.CountUse(input);
    putIndex(0x80, input);
  } else if (pair != tables_.pairOfInput.end() && pair->second <= kMaxChainIndex) {
    tables_.pairs.CountUse(pair->second);
    putIndex(0xA0, pair->second);
  } else {
    record_.U8(0xE0 | inputCode);
    record_.LittleEndian(arc.input, inputBytes);
  }
  output_.builder.WriteBytes(record_.bytes());
  return id;
}

std::uint32_t FSTByteCodePacker::WriteSingleState(const FSTState& state) {
  const std::span<const FSTArc> arcs = order_.ArcsOf(state);
  if (arcs.size() > code_.maxArcs) {
    throw DataError("Cannot encode FST in selected format: Too many arcs");
  }
  const std::uint32_t id = BeginRecord(state.id());
  const auto nbrArcs = static_cast<std::uint32_t>(arcs.size());
  // GENERIC wants the full length from a million arcs on.
  const std::uint32_t minBytes = code_.IsWide() && nbrArcs >= 0x100000 ? 4 : 0;
  PutNumber(record_, (state.flags() >> 25 & 0x60) | (state.flags() >> 24 & 0x10), 3, minBytes,
            code_.maxCountBytes, nbrArcs);
  if (state.IsFinal()) PutFinalWeight(state.finalWeight());
  PutArcs(arcs, id);
  output_.builder.WriteBytes(record_.bytes());
  return id;
}

void FSTByteCodePacker::PutFinalWeight(Weight weight) {
  if (!code_.StoresWeights()) {
    if (weight == 0) return;
    throw DataError("Cannot encode FST in selected format: No final state weights supported");
  }
  if (weight < -coder_.maxWeight() || weight > coder_.maxWeight()) {
    throw DataError("Cannot encode FST in selected format: Final state weight out of range");
  }
  PutWeight(weight);
}

void FSTByteCodePacker::PutWeight(std::int64_t weight) {
  const std::uint32_t size = coder_.WeightBytes(weight);
  if (code_.IsWide()) {
    if (size != 0) record_.BigEndian(SignAndMagnitude(weight, 1u << (8 * size - 1)), size);
  } else if (size == 1) {
    record_.U8(SignAndMagnitude(weight, 0x40));
  } else {
    record_.BigEndian(0x8000 | SignAndMagnitude(weight, 0x4000), 2);
  }
}

void FSTByteCodePacker::CheckArc(const FSTArc& arc) const {
  if (!code_.IsWide() && arc.input + 2 > 65535) throw DataError(code_.inputOutOfRange);
  const bool isAllowed =
      code_.StoresWeights()
          ? -coder_.maxWeight() <= arc.weight && arc.weight <= coder_.maxWeight()
          : arc.weight == 0 || (code_.weightBit != 0 && arc.weight == output_.stats.firstWeight);
  if (!isAllowed) throw DataError(code_.weightOutOfRange);
}

void FSTByteCodePacker::PutArcs(std::span<const FSTArc> arcs, std::uint32_t id) {
  tuples_.clear();
  for (const FSTArc& arc : arcs) {
    CheckArc(arc);
    tuples_.push_back(coder_.TupleOf(arc));
  }
  const FSTArc* previous = nullptr;
  for (std::size_t i = 0; i < arcs.size();) {
    std::size_t length = PutRun(arcs.subspan(i), std::span(tuples_).subspan(i), id);
    if (length == 0) {
      PutArc(arcs[i], previous, id);
      length = 1;
    }
    i += length;
    previous = &arcs[i - 1];
  }
}

// The longest run that the arcs begin with; returns its length, or 0 when there is none.
std::size_t FSTByteCodePacker::PutRun(std::span<const FSTArc> arcs,
                                      std::span<const FSTPackedTuple> tuples, std::uint32_t id) {
  if (tables_.runs.size() == 0) return 0;
  std::size_t length = std::min<std::size_t>(FSTPackedRunTable::kMaxLength, arcs.size());
  if (!code_.StoresWeights()) {
    // One weight for all.
    const auto end = arcs.begin() + static_cast<std::ptrdiff_t>(length);
    length = static_cast<std::size_t>(
        std::find_if(arcs.begin(), end,
                     [&](const FSTArc& arc) { return arc.weight != arcs[0].weight; }) -
        arcs.begin());
  }
  for (; length >= FSTPackedRunTable::kMinLength; --length) {
    const std::uint32_t run = tables_.runs.Find(tuples.first(length));
    if (run == FSTPackedRunTable::kNone) continue;
    tables_.runs.CountUse(run);
    const Target last = FindTarget(arcs[length - 1].target, id, kMaxShortTarget);
    PutReference(0x88, last, run, arcs[0].weight);
    for (const FSTArc& arc : arcs.first(length - 1)) {
      PutTarget(FindTarget(arc.target, id, kMaxShortInnerTarget), kInnerOfRun);
    }
    PutTarget(last, kArc);
    return length;
  }
  return 0;
}

void FSTByteCodePacker::PutArc(const FSTArc& arc, const FSTArc* previous, std::uint32_t id) {
  const Target target = FindTarget(arc.target, id, kMaxShortTarget);
  const FSTPackedTuple tuple = coder_.TupleOf(arc);
  std::uint32_t pair = tables_.pairs.Find(tuple);
  const std::uint32_t input =
      pair == FSTPackedLabelTable::kNone ? tables_.inputs.Find(tuple) : FSTPackedLabelTable::kNone;
  if (pair == FSTPackedLabelTable::kNone && input == FSTPackedLabelTable::kNone) {
    const FSTPackedArcForm form = coder_.FormOf(arc, previous);
    if (form.fitsWeight) {
      PutLabels(arc, previous, form, target.Size());
    } else {
      // Only a table holds a weight so far from the one before.
      if (!FitsPackedTable(tuple, code_.pairTable)) throw DataError(code_.weightOutOfRange);
      pair = tables_.pairs.Add(tuple);
    }
  }
  if (pair != FSTPackedLabelTable::kNone) {
    tables_.pairs.CountUse(pair);
    PutReference(0x80, target, pair, arc.weight);
  } else if (input != FSTPackedLabelTable::kNone) {
    tables_.inputs.CountUse(input);
    PutReference(0x90, target, input, arc.weight);
  }
  PutTarget(target, kArc);
}

void FSTByteCodePacker::PutReference(std::uint32_t form, const Target& target, std::uint32_t index,
                                     Weight weight) {
  if (index > 0xFFFFFF) throw LimitError("Cannot encode FST in selected format: Too many labels");
  form |= target.Size() << 5;
  if (code_.weights != FSTPackedByteCode::Weights::Common) {
    PutNumber(record_, form, 2, 0, 3, index);
    return;
  }
  const std::uint32_t size = index < 0x100 ? 1 : index < 0x10000 ? 2 : 3;
  record_.U8(form | (weight != 0 ? 4 : 0) | (size - 1));
  record_.BigEndian(index, size);
}

void FSTByteCodePacker::PutLabels(const FSTArc& arc, const FSTArc* previous,
                                  const FSTPackedArcForm& form, std::uint32_t targetSize) {
  const auto isRelative = [](const FSTPackedField& field) {
    return field.kind == FSTPackedField::Relative;
  };
  const std::uint32_t weightBit = arc.weight != 0 ? code_.weightBit : 0;
  record_.U8(targetSize << 5 | form.input->code << code_.inputShift | weightBit |
             form.output->code);

  const Label previousInput = previous != nullptr ? previous->input : code_.firstInput;
  record_.LittleEndian(arc.input - (isRelative(*form.input) ? previousInput : 0), form.input->size);

  const std::uint32_t outputSize = form.output->size;
  if (!isRelative(*form.output)) {
    record_.BigEndian(coder_.AbsoluteOutput(arc.output), outputSize);
  } else if (outputSize != 0) {
    const Label previousOutput = previous != nullptr ? previous->output : code_.firstOutput;
    const std::int32_t step = SignedLabel(arc.output - previousOutput);
    record_.BigEndian(SignAndMagnitude(step, 1u << (8 * outputSize - 1)), outputSize);
  }

  if (form.weightBytes == 0) return;
  PutWeight(std::int64_t{arc.weight} - (previous != nullptr ? previous->weight : 0));
}

FSTByteCodePacker::Target FSTByteCodePacker::FindTarget(StateId target, std::uint32_t from,
                                                        std::uint32_t maxShort) const {
  const std::uint32_t id = output_.stateMap[target];
  const std::uint32_t index = output_.targetIndex[target];
  if (id == kPackedUnwritten) {
    if (index <= maxShort) return {kTableIndex, index};
    return {kId, kPackedIdMask, target};
  }
  if ((id & kPackedCopyBit) != 0) return {kCopy, id & kPackedIdMask};
  Target shortest{kId, id};
  const std::uint32_t distance = from - id;
  if (distance < shortest.value && distance <= maxShort) shortest = {kDistance, distance};
  if (index < shortest.value && index <= maxShort) shortest = {kTableIndex, index};
  return shortest;
}

void FSTByteCodePacker::PutTarget(const Target& target, std::uint32_t fixupMode) {
  if (target.open != kNoState) {
    output_.fixups.push_back({output_.builder.offset() + record_.size(), target.open, fixupMode});
  }
  if (target.mode == kTableIndex) ++output_.targetUses[target.value];
  if (fixupMode != kInnerOfRun) {
    const std::uint32_t size = target.Size();
    record_.BigEndian(target.mode << (8 * size + 6) | target.value, size + 1);
  } else if (target.value >= 1u << 27) {
    record_.U8(target.mode << 6 | 0x38);
    record_.BigEndian(target.value, 4);
  } else {
    std::uint32_t size = 0;
    while (size < 3 && target.value >> (8 * size + 4) != 0) ++size;
    record_.U8(target.mode << 6 | size << 4 | target.value >> (8 * size));
    record_.BigEndian(target.value, size);
  }
}

void FSTByteCodePacker::PatchTarget(const FSTPackedOutput::Fixup& fixup, std::uint32_t packedId) {
  if (packedId > kPackedIdMask) throw DataError("State ID too large");
  output_.builder.Seek(fixup.offset);
  if (fixup.mode == kInnerOfRun) output_.builder.WriteU8(0x38);
  output_.builder.WriteBigEndian(packedId, 4);
}

std::vector<std::uint32_t> FSTByteCodePacker::GetTableTypes() const {
  return {code_.inputTable, code_.pairTable, code_.runTable};
}

void FSTByteCodePacker::WriteTable(std::uint32_t type, FSTBufferBuilder& to) const {
  if (type == code_.runTable) {
    tables_.runs.Write(to);
  } else {
    (type == code_.inputTable ? tables_.inputs : tables_.pairs).Write(to);
  }
}

std::vector<std::pair<std::uint32_t, std::uint32_t>> FSTByteCodePacker::GetParams() const {
  std::vector<std::pair<std::uint32_t, std::uint32_t>> params = {
      {PackedParam::kOutputBase, coder_.outputBase()}};
  if (code_.IsWide()) {
    params.emplace_back(PackedParam::kWeightWidth, coder_.weightWidth());
  } else if (code_.weights != FSTPackedByteCode::Weights::None) {
    params.emplace_back(
        PackedParam::kFirstWeight,
        static_cast<std::uint32_t>(output_.stats.firstWeight.value_or(kWeightBlocked)));
  }
  return params;
}

}  // namespace tessal::fst
