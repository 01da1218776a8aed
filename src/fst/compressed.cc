/*
 * Reads states straight from the compressed buffer that compressed_builder.cc writes. The
 * constructor locates the arc table, the chain inputs and the records; from then on a state id is
 * the position of its record, so that a lookup needs no index. FetchState decodes the first byte,
 * then either the one arc of a chain record or a run of arcs, each relative to the Registers left
 * by those before it. So the arcs of a state can only be decoded in order, from the first.
 */
#include "fst/compressed.h"

#include <utility>

#include "platform/bytes.h"
#include "platform/wrap.h"

namespace tessal::fst {
namespace {

constexpr std::size_t kArcSize = 12;  // of an entry of the arc table
constexpr std::size_t kMaxArcsAt = kFSTHeaderSize + 16;

// Extends the sign of a number of `size` bytes.
Weight SignExtend(std::uint32_t value, std::size_t size) {
  // For size 1 the value 0xFE moves up by 24 bits and back down with copies of its top bit, which
  // gives -2; for size 4 nothing moves.
  const auto unused = static_cast<std::uint32_t>(32 - 8 * size);
  return ShiftRightArithmetic(static_cast<std::int32_t>(ShiftLeft(value, unused)), unused);
}

// The last byte says in which form the weight follows; see compressed_builder.cc.
Weight ReadFinalWeight(RecordReader& reader) {
  const std::size_t form = reader.U8() & 7u;
  if (form == 5) return kWeightBlocked;
  if (form == 0 || form > 5) return 0;
  return SignExtend(reader.BigEndian(form), form);
}

// The first byte holds the two high bits of a long count: 05 02 means 1 << 8 | 2 = 258 arcs, and
// 1023 is the largest count.
std::uint32_t ReadCount(RecordReader& reader, std::uint8_t first) {
  const std::uint32_t count = first & 3u;
  return (first & 4) != 0 ? count << 8 | reader.U8() : count;
}

constexpr bool IsChainRecord(std::uint8_t first) { return (first & 0x80) != 0; }
// Bits 3 to 6 move to bits 28 to 31, the reverse of the shift in Builder::WriteRecord. A chain
// record uses these bits for its form, so it has no flags.
constexpr std::uint32_t FlagsOf(std::uint8_t first) {
  return IsChainRecord(first) ? 0 : std::uint32_t{first & 0x78u} << 25;
}

}  // namespace

// What the next arc of a state is stored relative to.
struct FSTCompressed::Registers {
  Label input = 0;
  Label output = 0;  // of the last arc that had one
  Weight weight = 0;
};

FSTCompressed::FSTCompressed(StoredFST source, Ref<FSTStatePool> pool)
    : FSTStored(std::move(source), std::move(pool)) {
  const std::uint32_t mode = stored().header().mode;
  const auto readWord = [this](std::uint64_t position) {
    return LoadLe<std::uint32_t>(stored().Load(position, 4).data());
  };
  CheckFSTBuffer(mode < 8);
  isCyclic_ = (mode & kCompressedCyclic) != 0;
  initial_ = readWord(kFSTHeaderSize);
  std::uint64_t next = kMaxArcsAt;
  if ((mode & kCompressedHasMaxArcs) != 0) {
    maxArcs_ = readWord(next);
    next += 4;
  }
  // The product is taken in 64 bits, so that a huge count can't wrap to a small size.
  arcTable_ = stored().Load(next + 4, std::uint64_t{readWord(next)} * kArcSize);
  next += 4 + arcTable_.size();
  chainInputs_ = stored().Load(next + 4, std::uint64_t{readWord(next)} * 4);
  records_ = next + 4 + chainInputs_.size();
  CheckFSTBuffer(HasRecord(initial_));
  properties().Set(kPropertyStored, true);
}

StateId FSTCompressed::GetMaxStateId() {
  // An upper bound, not the largest id in use: ids count from records_, which lies behind
  // kMaxArcsAt.
  return static_cast<StateId>(stored().size() - kMaxArcsAt);
}

std::uint32_t FSTCompressed::GetMaxBranchFactor() {
  const bool isStored = (stored().header().mode & kCompressedHasMaxArcs) != 0;
  return isStored ? maxArcs_ : FST::GetMaxBranchFactor();
}

std::vector<std::byte> FSTCompressed::FillBuffer() {
  std::vector<std::byte> buffer = FSTStored::FillBuffer();
  // Kind version and properties may have been set since.
  FillFSTHeader(HeaderOf(*this, stored().header().mode), std::span(buffer).first<kFSTHeaderSize>());
  return buffer;
}

FSTMemoryInfo FSTCompressed::GetMemoryInfo() {
  const FSTMemoryInfo tables{arcTable_.OwnBytes() + chainInputs_.OwnBytes(), 0};
  return FSTStored::GetMemoryInfo() + tables;
}

std::uint32_t FSTCompressed::GetStateFlags(StateId id) {
  if (!HasRecord(id)) return 0;
  return FlagsOf(RecordReader(stored(), records_ + id, stored().size()).U8());
}

Weight FSTCompressed::GetFinalStateWeight(StateId id) {
  if (!HasRecord(id)) return kWeightBlocked;
  RecordReader reader(stored(), records_ + id, stored().size());
  const std::uint8_t first = reader.U8();
  if ((FlagsOf(first) & FSTFlagStateIsFinal) == 0) return kWeightBlocked;
  // The count isn't needed, but its second byte, if there is one, stands before the weight.
  ReadCount(reader, first);
  return ReadFinalWeight(reader);
}

FSTState FSTCompressed::FetchState(StateId id, FSTQuery query) {
  if (!HasRecord(id)) return {};
  RecordReader reader(stored(), records_ + id, stored().size());
  const std::uint8_t first = reader.U8();
  const std::uint32_t flags = FlagsOf(first);
  if (!CheckQuery(flags, query)) return {};

  const std::uint32_t nbrArcs = IsChainRecord(first) ? 1 : ReadCount(reader, first);
  // Checked before the draft is made, so that a bad count can't ask for more than maxArcs_ arcs.
  CheckFSTBuffer(nbrArcs <= maxArcs_);
  FSTStateDraft draft(*statePool(), id, nbrArcs);
  draft.SetFlags(flags);
  draft.SetFinalWeight((flags & FSTFlagStateIsFinal) != 0 ? ReadFinalWeight(reader)
                                                          : kWeightBlocked);
  if (IsChainRecord(first)) {
    draft.AddArc(ReadChainArc(reader, first));
  } else {
    Registers previous;
    for (std::uint32_t i = 0; i < nbrArcs; ++i) draft.AddArc(ReadArc(reader, previous));
  }
  return std::move(draft).Finish(query);
}

FSTArc FSTCompressed::ReadChainArc(RecordReader& reader, std::uint8_t form) const {
  FSTArc arc{kNoState, 0, FST_LABEL_EPSILON, 0};
  if (form < 0xA0) {
    const std::size_t at = 4 * (form & 0x1Fu);
    CheckFSTBuffer(at < chainInputs_.size());
    arc.input = LoadLe<Label>(chainInputs_.data() + at);
  } else if (form < 0xB0) {
    // Bytes A1 05 give entry 0x105 = 261, at byte 3132 of the table. Only its input is used, as
    // chain arcs have neither output nor weight.
    const std::size_t at = kArcSize * ((form & 0xFu) << 8 | reader.U8());
    CheckFSTBuffer(at < arcTable_.size());
    arc.input = LoadLe<Label>(arcTable_.data() + at);
  } else {
    const std::size_t size = form & 3u;
    CheckFSTBuffer(form >= 0xE0 && size != 3);
    arc.input = reader.BigEndian(size);
  }
  // Most lead to the next record.
  arc.target = form < 0xF0 ? PositionOf(reader) : ReadTarget(reader, 1 + (form >> 2 & 3u));
  return arc;
}

FSTArc FSTCompressed::ReadArc(RecordReader& reader, Registers& previous) const {
  const std::uint8_t form = reader.U8();
  const FSTArc arc =
      (form & 0x80) != 0 ? ReadTableArc(reader, form) : ReadGeneralArc(reader, form, previous);
  // Must match Builder::WriteRecord step by step, also after table arcs. The output outlasts arcs
  // without one: for outputs 7, epsilon, 7 the third arc can be stored as "the same".
  previous.input = arc.input;
  previous.weight = arc.weight;
  if (arc.output != FST_LABEL_EPSILON) previous.output = arc.output;
  return arc;
}

FSTArc FSTCompressed::ReadTableArc(RecordReader& reader, std::uint8_t form) const {
  std::uint32_t index = form & 0xFu;
  if ((form & 0x10) != 0) index = index << 8 | reader.U8();
  const std::size_t at = kArcSize * index;
  CheckFSTBuffer(at < arcTable_.size());
  const std::uint8_t* const entry = arcTable_.data() + at;
  return {ReadTarget(reader, 1 + (form >> 5 & 3u)), LoadLe<Label>(entry), LoadLe<Label>(entry + 4),
          LoadLe<Weight>(entry + 8)};
}

StateId FSTCompressed::ReadTarget(RecordReader& reader, std::size_t size) const {
  // Taken before the field is read, since distances count back from its first byte: at 20, a
  // distance of 5 leads to 15.
  const StateId at = PositionOf(reader);
  const std::uint32_t value = reader.BigEndian(size);
  if (size == 4) return value;
  CheckFSTBuffer(value <= at);
  return at - value;
}

FSTArc FSTCompressed::ReadGeneralArc(RecordReader& reader, std::uint8_t form,
                                     const Registers& previous) const {
  FSTArc arc{kNoState, previous.input, previous.output, previous.weight};

  const StateId at = PositionOf(reader);
  const std::size_t size = 1 + (form >> 5 & 3u);
  // The top bit of the field, such as 0x80 for one byte, where 0x85 is distance 5. For four bytes
  // it is 0, so that the test below fails and the value stays a position.
  const std::uint32_t isDistance = size < 4 ? 1u << (8 * size - 1) : 0;
  arc.target = reader.BigEndian(size);
  if ((arc.target & isDistance) != 0) {
    CheckFSTBuffer(arc.target - isDistance <= at);
    arc.target = at - (arc.target - isDistance);
  }

  const std::uint32_t inputForm = form >> 3 & 3u;
  if (inputForm == 0) {
    arc.input = FST_LABEL_EPSILON;
  } else if (inputForm == 2) {
    arc.input += reader.U8();
  } else if (inputForm == 3) {
    arc.input = reader.BigEndian(2);
    if (arc.input == 0xFFFF) arc.input = kLabelNoInput;
  }

  const std::uint32_t outputForm = form >> 1 & 3u;
  if (outputForm == 0) {
    arc.output = FST_LABEL_EPSILON;
  } else if (outputForm == 2) {
    const std::uint32_t value = reader.BigEndian(3);
    const std::uint32_t magnitude = value & 0x7FFFFF;
    // 0x800003 differs from its magnitude 3, so 3 is subtracted, by unsigned wraparound.
    arc.output += value == magnitude ? magnitude : 0 - magnitude;
  } else if (outputForm == 3) {
    arc.output = reader.BigEndian(4);
  }

  if ((form & 1) != 0) {
    // One signed byte is enough without cycles because Builder::ClampWeights keeps those weights
    // within 0 to 127, so that two differ by at most 127.
    arc.weight = isCyclic_ ? SignExtend(reader.BigEndian(2), 2)
                           : WrapAdd(previous.weight, SignExtend(reader.U8(), 1));
  }
  return arc;
}

}  // namespace tessal::fst
