/*
 * Reads states straight out of the compressed buffer. The constructor finds the tables and the
 * start of the records; from then on a state id is a byte offset from that start. FetchState
 * decodes the first byte, the arc count and the final weight, then hands its read position to an
 * ArcReader for the arcs. Fields have no markers between them, so they must be read in exactly the
 * order in which they are stored.
 */
#include "tessal/fst/compressed.h"

#include <algorithm>
#include <utility>

#include "tessal/platform/bytes.h"
#include "tessal/platform/wrap.h"

namespace tessal::fst {
namespace {

constexpr std::size_t kArcSize = 12;  // of an entry of the arc table
constexpr std::size_t kMaxArcsAt = kFSTHeaderSize + 16;

// Extends the sign of a number of 1 to 4 bytes.
Weight SignExtend(std::uint32_t value, std::size_t size) {
  // Sizes outside 1 to 4 would make the shift invalid. One byte 0x80 is shifted up by 24 bits and
  // back, which gives -128.
  const std::size_t unused = 32 - 8 * size;
  return static_cast<Weight>(value << unused) >> unused;
}

// The top bit tells the two kinds of record apart, so the first byte must be tested before its
// other bits mean anything.
constexpr bool IsChainRecord(std::uint8_t first) { return (first & 0x80) != 0; }

constexpr std::uint32_t FlagsOf(std::uint8_t first) {
  // Bits 3 to 6 of the byte become bits 28 to 31 of the flags: 0x40 turns into 0x80000000. A chain
  // record uses these bits for its form and has no flags.
  return IsChainRecord(first) ? 0 : std::uint32_t{first & 0x78u} << 25;
}

std::uint32_t ReadCount(FieldReader& fields, std::uint8_t first) {
  // Two bits hold up to 3 arcs. With bit 2 set they are the high bits of a longer count: the bytes
  // 4, 4 mean 4 arcs, and 7, 0xFF mean 1023.
  const std::uint32_t count = first & 3u;
  return (first & 4) != 0 ? count << 8 | fields.U8() : count;
}

// Of a final state; the others are no way out.
Weight ReadFinalWeight(FieldReader& fields, std::uint8_t first) {
  if ((FlagsOf(first) & FSTFlagStateIsFinal) == 0) return kWeightBlocked;
  // Forms 1 to 4 give the number of bytes that follow: 2, 0, 0x80 is a weight of 128. Form 5 is a
  // final state with a blocked weight, and the others stand for 0.
  const std::size_t form = fields.U8() & 7u;
  if (form == 5) return kWeightBlocked;
  return form == 0 || form > 5 ? 0 : SignExtend(fields.BigEndian(form), form);
}

const std::uint8_t* EntryOf(const StoredSection& table, std::size_t index, std::size_t size) {
  // Both tables are loaded as whole entries, so an entry that begins inside the table also ends
  // there. An empty table has no valid index.
  CheckFSTBuffer(index * size < table.size());
  return table.data() + index * size;
}

// Decodes the arcs of one state. Which forms follow each other can't be foreseen, so that the
// ordinary ones are read without branches.
class ArcReader {
 public:
  // The arcs begin at `fields`, the records at `records`.
  ArcReader(RecordReader& reader, const FieldReader& fields, std::uint64_t records, bool isCyclic,
            const StoredSection& arcTable) noexcept
      : reader_(reader),
        fields_(fields),
        records_(records),
        isCyclic_(isCyclic),
        arcTable_(arcTable) {}

  // Reads the single arc of a chain record, whose first byte also says where the input label is.
  // Output and weight are not stored: they are epsilon and 0.
  FSTArc ReadChainArc(std::uint8_t first, const StoredSection& chainInputs) {
    FSTArc arc{kNoState, 0, FST_LABEL_EPSILON, 0};
    if (first < 0xA0) {
      // The low five bits choose one of up to 32 chain inputs.
      arc.input = LoadLe<Label>(EntryOf(chainInputs, first & 0x1Fu, sizeof(Label)));
    } else if (first < 0xB0) {
      // Twelve bits of index into the arc table, of which only the input label is used here.
      const std::uint32_t index = (first & 0xFu) << 8 | fields_.U8();
      arc.input = LoadLe<Label>(EntryOf(arcTable_, index, kArcSize));
    } else {
      const std::size_t size = first & 3u;
      // The bytes from 0xB0 to 0xDF have no meaning, nor has a label of three bytes.
      CheckFSTBuffer(first >= 0xE0 && size != 3);
      arc.input = fields_.BigEndian(size);
    }
    // Most lead to the next record.
    arc.target = first < 0xF0 ? Position() : ReadNearTarget(1 + (first >> 2 & 3u));
    return arc;
  }

  // Reads the next arc and keeps its values, since the arc after it may be stored as a difference
  // from them. Arcs can therefore be read only in sequence. An epsilon output leaves output_ as it
  // was, while input_ and weight_ follow every arc.
  FSTArc ReadArc() {
    reader_.LookAhead(fields_);
    const std::uint8_t form = fields_.U8();
    const FSTArc arc = (form & 0x80) != 0 ? ReadTableArc(form) : ReadPlainArc(form);
    input_ = arc.input;
    weight_ = arc.weight;
    output_ = arc.output != FST_LABEL_EPSILON ? arc.output : output_;
    return arc;
  }

  // After the last arc.
  void Finish() { reader_.Accept(fields_); }

 private:
  StateId Position() const noexcept {
    return static_cast<StateId>(reader_.PositionOf(fields_) - records_);
  }

  // A distance, or a position in four bytes.
  StateId ReadNearTarget(std::size_t size) {
    const StateId at = Position();
    const std::uint32_t value = fields_.BigEndian(size);
    if (size == 4) return value;
    // A distance goes back from where its own field begins, and can't lead to before the first
    // record.
    CheckFSTBuffer(value <= at);
    return at - value;
  }

  // Takes labels and weight from the table, so that the arc itself holds an index and a target.
  // Bit 4 adds a byte to the four bits of index, bits 5 and 6 give the size of the target.
  FSTArc ReadTableArc(std::uint8_t form) {
    std::uint32_t index = form & 0xFu;
    if ((form & 0x10) != 0) index = index << 8 | fields_.U8();
    const std::uint8_t* const entry = EntryOf(arcTable_, index, kArcSize);
    return {ReadNearTarget(1 + (form >> 5 & 3u)), LoadLe<Label>(entry), LoadLe<Label>(entry + 4),
            LoadLe<Weight>(entry + 8)};
  }

  // The form byte says, from its high bits to its low ones, how target, input, output and weight
  // are stored, and they follow in that order.
  FSTArc ReadPlainArc(std::uint8_t form) {
    const StateId at = Position();
    const std::uint32_t targetForm = form >> 5 & 3u;
    const std::uint32_t target = fields_.BigEndian(1 + targetForm);
    // In fields of 1 to 3 bytes the top bit marks a distance: 0x83 at position 10 leads to 7,
    // while 0x03 leads to 3. Four bytes are always a position.
    static constexpr std::uint32_t kTopBits[] = {0x80, 0x8000, 0x800000, 0};
    const std::uint32_t topBit = kTopBits[targetForm];
    const std::uint32_t distance = target - topBit;
    const bool isDistance = (target & topBit) != 0;
    CheckFSTBuffer(!isDistance || distance <= at);

    static constexpr std::uint8_t kInputSizes[] = {0, 0, 1, 2};
    const std::uint32_t inputForm = form >> 3 & 3u;
    const std::uint32_t input = fields_.BigEndian(kInputSizes[inputForm]);

    static constexpr std::uint8_t kOutputSizes[] = {0, 0, 3, 4};
    const std::uint32_t outputForm = form >> 1 & 3u;
    const std::uint32_t output = fields_.BigEndian(kOutputSizes[outputForm]);
    // Three bytes hold a difference whose top bit means minus: after output 0x12345678, the field
    // 0x800008 gives 0x12345670.
    const std::uint32_t more = output < 0x800000 ? output : 0x800000 - output;

    // A factor, since the compiler would make a branch of a condition.
    FSTArc arc{isDistance ? at - distance : target, input_ * (inputForm != 3 ? 1u : 0u) + input,
               outputForm == 3 ? output : output_ + more, weight_};
    if (inputForm == 0) arc.input = FST_LABEL_EPSILON;
    // Two bytes can't hold this label itself, so their highest value stands for it.
    if (inputForm == 3 && input == 0xFFFF) arc.input = kLabelNoInput;
    if (outputForm == 0) arc.output = FST_LABEL_EPSILON;
    if ((form & 1) != 0) {
      // With cycles the weight is stored whole in two bytes; without, one signed byte is added to
      // the weight before. If the bit is unset, the weight repeats.
      arc.weight = isCyclic_ ? SignExtend(fields_.BigEndian(2), 2)
                             : WrapAdd(weight_, SignExtend(fields_.U8(), 1));
    }
    return arc;
  }

  RecordReader& reader_;
  FieldReader fields_;
  const std::uint64_t records_;
  const bool isCyclic_;
  const StoredSection& arcTable_;
  // What the next arc is stored relative to.
  Label input_ = 0;
  Label output_ = 0;  // of the last arc that had one
  Weight weight_ = 0;
};

}  // namespace

FSTCompressed::FSTCompressed(StoredFST source, Ref<FSTStatePool> pool)
    : FSTStored(std::move(source), std::move(pool)), arcCount_(stored().size()) {
  const std::uint32_t mode = stored().header().mode;
  const auto readWord = [this](std::uint64_t position) {
    return LoadLe<std::uint32_t>(stored().Load(position, 4).data());
  };
  // Three mode bits are known; a buffer with others is refused.
  CheckFSTBuffer(mode < 8);
  isCyclic_ = (mode & kCompressedCyclic) != 0;
  initial_ = readWord(kFSTHeaderSize);
  std::uint64_t next = kMaxArcsAt;
  if ((mode & kCompressedHasMaxArcs) != 0) {
    maxArcs_ = std::min(readWord(next), kMaxStoredArcs);
    next += 4;
  }
  // Widened before the multiplication, so that a large count can't wrap to a small size.
  arcTable_ = stored().Load(next + 4, std::uint64_t{readWord(next)} * kArcSize);
  next += 4 + arcTable_.size();
  chainInputs_ = stored().Load(next + 4, std::uint64_t{readWord(next)} * 4);
  records_ = next + 4 + chainInputs_.size();
  // Comes last, as HasRecord needs records_.
  CheckFSTBuffer(HasRecord(initial_));
  properties().Set(kPropertyStored, true);
}

StateId FSTCompressed::GetMaxStateId() {
  // A bound, not an exact id: the records begin behind the table counts, further on than
  // kMaxArcsAt.
  return static_cast<StateId>(stored().size() - kMaxArcsAt);
}

std::uint32_t FSTCompressed::GetMaxBranchFactor() {
  const bool isStored = (stored().header().mode & kCompressedHasMaxArcs) != 0;
  // Without a stored value maxArcs_ is merely the limit of the format, so the base class has to
  // answer.
  return isStored ? maxArcs_ : FST::GetMaxBranchFactor();
}

std::vector<std::byte> FSTCompressed::FillBuffer() {
  std::vector<std::byte> buffer = FSTStored::FillBuffer();
  // Kind version and properties may have been set since.
  FillFSTHeader(HeaderOf(*this, stored().header().mode), std::span(buffer).first<kFSTHeaderSize>());
  return buffer;
}

FSTMemoryInfo FSTCompressed::GetMemoryInfo() {
  const FSTMemoryInfo tables{arcTable_.OwnBytes() + chainInputs_.OwnBytes() + arcCount_.OwnBytes(),
                             0};
  return FSTStored::GetMemoryInfo() + tables;
}

std::uint32_t FSTCompressed::GetStateFlags(StateId id) {
  if (!HasRecord(id)) return 0;
  return FlagsOf(RecordReader(stored(), records_ + id, stored().size()).U8());
}

Weight FSTCompressed::GetFinalStateWeight(StateId id) {
  if (!HasRecord(id)) return kWeightBlocked;
  RecordReader reader(stored(), records_ + id, stored().size());
  FieldReader fields = reader.LookAhead();
  const std::uint8_t first = fields.U8();
  // Skips the count, which may take a second byte before the weight.
  if (!IsChainRecord(first)) ReadCount(fields, first);
  const Weight weight = ReadFinalWeight(fields, first);
  reader.Accept(fields);
  return weight;
}

FSTState FSTCompressed::FetchState(StateId id, FSTQuery query) {
  if (!HasRecord(id)) return {};
  RecordReader reader(stored(), records_ + id, stored().size());
  FieldReader fields = reader.LookAhead();
  const std::uint8_t first = fields.U8();
  // Asked before anything else is decoded, so that a state the query rules out costs one byte.
  if (!CheckQuery(FlagsOf(first), query)) return {};

  const std::uint32_t nbrArcs = IsChainRecord(first) ? 1 : ReadCount(fields, first);
  CheckFSTBuffer(nbrArcs <= maxArcs_);
  arcCount_.Add(id, nbrArcs);
  FSTStateDraft draft(*statePool(), id, nbrArcs);
  draft.SetFlags(FlagsOf(first));
  draft.SetFinalWeight(ReadFinalWeight(fields, first));
  // Copies the read position, so count and final weight must have been read by now.
  ArcReader arcs(reader, fields, records_, isCyclic_, arcTable_);
  if (IsChainRecord(first)) {
    draft.AddArc(arcs.ReadChainArc(first, chainInputs_));
  } else {
    for (FSTArc& arc : draft.AddArcs(nbrArcs)) arc = arcs.ReadArc();
  }
  arcs.Finish();
  return std::move(draft).Finish(query);
}

}  // namespace tessal::fst
