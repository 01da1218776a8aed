// A state's id is the number of its first word in the state data, and its record is
//
//   header: number of arcs (bits 0-27), flags (bits 28-31)
//   final weight, only when the state is final
//   of each arc: index of its labels and weight in the table of type 1, id of its target
//
// In a stored target, bit 31 says that the rest counts from the first id of the chain copies; this
// encoder never sets it.
//
// A final state 0 with weight 0, and a state 2 with one arc to it, whose labels and weight are the
// first in the table, are stored as the words 80000000 00000000, 00000001 00000000 00000000.
#include "tessal/fst/packed/dummy.h"

#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

constexpr std::uint32_t kNbrArcsMask = 0x0FFFFFFF;
constexpr std::uint32_t kTupleType = 1;

}  // namespace

std::uint32_t FSTPackerDummy::WriteSingleState(const FSTState& state) {
  FSTBufferBuilder& builder = output_.builder;
  const std::size_t nbrArcs = state.Arcs().size();
  // The record could hold more, but no reader takes them.
  if (nbrArcs > kMaxStoredArcs) {
    throw LimitError("Cannot create FSTPacked3/dummy buffer: too many arcs in state");
  }
  const std::uint32_t id = builder.offset() / 4 - begin_;
  output_.stateMap[state.id()] = id;
  builder.WriteU32(state.flags() | static_cast<std::uint32_t>(nbrArcs));
  if (state.IsFinal()) builder.WriteU32(static_cast<std::uint32_t>(state.finalWeight()));
  for (const FSTArc& arc : state.Arcs()) {
    const std::uint32_t labels = labels_.Add({arc.input, arc.output, arc.weight});
    labels_.CountUse(labels);
    builder.WriteU32(labels);
    const std::uint32_t target = output_.stateMap[arc.target];
    // That is so for kPackedUnwritten, too.
    const bool isOpen = (target & kPackedCopyBit) != 0;
    if (isOpen) output_.fixups.push_back({builder.offset(), arc.target, 0});
    builder.WriteU32(isOpen ? kPackedUnwritten : target);
  }
  return id;
}

void FSTPackerDummy::PatchTarget(const FSTPackedOutput::Fixup& fixup, std::uint32_t packedId) {
  output_.builder.Seek(fixup.offset);
  output_.builder.WriteU32(packedId);
}

FSTPackedDummyDecoder::FSTPackedDummyDecoder(const FSTPackedSections& sections)
    : FSTPackedDecoder(sections), sections_(sections) {
  CheckFSTBuffer(sections.tables.size() == 1 && sections.tables[0].type == kTupleType);
  const StoredSection& table = sections.tables[0].section;
  labels_ = table.data();
  nbrLabels_ = static_cast<std::uint32_t>(table.size() / PackedTupleSize(kTupleType));
}

FSTState FSTPackedDummyDecoder::FetchState(StateId id, FSTQuery query, FSTStatePool& pool) {
  RecordReader record = RecordOf(id);
  const std::uint32_t header = record.LittleEndian(4);
  if (!CheckQuery(header & kStateFlags, query)) return {};
  const bool isFinal = (header & FSTFlagStateIsFinal) != 0;
  const Weight finalWeight = isFinal ? static_cast<Weight>(record.LittleEndian(4)) : 0;
  const std::uint32_t nbrArcs = header & kNbrArcsMask;
  CheckFSTBuffer(nbrArcs <= sections_.maxArcs &&
                 nbrArcs <= (sections_.statesEnd - record.position()) / 8);
  arcCount_.Add(id, nbrArcs);

  FSTStateDraft draft(pool, id, nbrArcs);
  draft.SetFlags(header);
  draft.SetFinalWeight(finalWeight);
  for (std::uint32_t i = 0; i < nbrArcs; ++i) {
    const std::uint32_t index = record.LittleEndian(4);
    const std::uint32_t target = record.LittleEndian(4);
    CheckFSTBuffer(index < nbrLabels_);
    const FSTPackedTuple labels = ReadPackedTuple(labels_, kTupleType, index);
    const StateId base = (target & kPackedCopyBit) != 0 ? sections_.firstCopyId : 0;
    draft.AddArc({base + (target & kPackedIdMask), labels.input, labels.output, labels.weight});
  }
  return std::move(draft).Finish(query);
}

std::uint32_t FSTPackedDummyDecoder::GetStateFlags(StateId id) {
  return RecordOf(id).LittleEndian(4) & kStateFlags;
}

Weight FSTPackedDummyDecoder::GetFinalStateWeight(StateId id) {
  RecordReader record = RecordOf(id);
  const bool isFinal = (record.LittleEndian(4) & FSTFlagStateIsFinal) != 0;
  return isFinal ? static_cast<Weight>(record.LittleEndian(4)) : 0;
}

}  // namespace tessal::fst
