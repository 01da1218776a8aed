// The records are described in byte_code_packer.cc.
//
// There is one decoder, which the compiler makes four times: what differs between the byte codes is
// constant in each. Which forms of arcs follow each other can't be foreseen, so the ordinary ones
// are read without branches, by what a table says of their first byte.
#include "fst/packed/byte_code_decoder.h"

#include <algorithm>
#include <array>
#include <utility>

#include "fst/packed/byte_code.h"
#include "fst/packed/run_table.h"
#include "platform/bytes.h"
#include "platform/wrap.h"

namespace tessal::fst {
namespace {

using Weights = FSTPackedByteCode::Weights;

// What the first byte of an arc says that refers to no table. A label is made of parts:
// base + (isRelative ? the label before : 0) + field.
struct alignas(32) ArcForm {
  std::uint8_t inputSize = 0;
  std::uint8_t outputSize = 0;
  std::uint8_t isRelativeInput = 0;
  std::uint8_t isRelativeOutput = 0;
  std::uint8_t isAbsoluteOutput = 0;
  Label inputBase = 0;
  Label outputBase = 0;
  std::uint32_t outputSign = 0;  // the bit of it in the field
  bool hasWeight = false;
};

constexpr std::array<ArcForm, 32> MakeForms(const FSTPackedByteCode& code) {
  std::array<ArcForm, 32> forms;
  for (std::uint32_t first = 0; first < forms.size(); ++first) {
    ArcForm& form = forms[first];
    for (const FSTPackedField& input : code.inputs) {
      if (input.code != first >> code.inputShift) continue;
      form.inputSize = input.size;
      form.isRelativeInput = input.kind == FSTPackedField::Relative;
      form.inputBase = input.kind == FSTPackedField::None ? FST_LABEL_EPSILON : 0;
    }
    for (const FSTPackedField& output : code.outputs) {
      if (output.code != (first & code.outputMask)) continue;
      form.outputSize = output.size;
      form.isRelativeOutput = output.kind == FSTPackedField::Relative;
      form.isAbsoluteOutput = output.kind == FSTPackedField::Absolute;
      form.outputBase = output.kind == FSTPackedField::None ? FST_LABEL_EPSILON : 0;
      if (form.isRelativeOutput && output.size != 0) form.outputSign = 1u << (8 * output.size - 1);
    }
    form.hasWeight = (first & code.weightBit) != 0;
  }
  return forms;
}

// Reads the rest of a number that begins in the lowest `bits` bits of `first`.
template <std::uint32_t kBits, std::uint32_t kMaxBytes>
std::uint32_t ReadNumber(FieldReader& fields, std::uint8_t first) {
  std::uint32_t number = first & ((1u << kBits) - 1);
  if ((first >> kBits & 1) == 0) return number;
  for (std::uint32_t i = 1; i < kMaxBytes; ++i) {
    const std::uint8_t next = fields.U8();
    number = number << 7 | (next & 0x7Fu);
    if ((next & 0x80) == 0) return number;
  }
  return number << 8 | fields.U8();
}

// What the arcs of all states share.
struct Context {
  struct Table {
    const std::uint8_t* data = nullptr;
    std::uint32_t size = 0;  // in entries
  };
  Table inputs;
  Table pairs;
  Table targets;
  FSTPackedRuns runs;
  std::uint32_t outputBase = 0;
  Weight commonWeight = 0;
  std::uint32_t weightWidth = 0;
  StateId firstCopyId = 0;
};

// Sign and magnitude: short ones in one or two bytes, others as wide as the context says.
template <bool isShort>
Weight ReadWeight(FieldReader& fields, const Context& context) {
  std::uint32_t value;
  std::uint32_t signBit;
  if (isShort) {
    // A branch is best here: what follows needn't wait for this byte to learn where it stands.
    value = fields.U8();
    signBit = 0x40;
    if ((value & 0x80) != 0) {
      value = value << 8 | fields.U8();
      signBit = 0x4000;
    }
  } else {
    if (context.weightWidth == 0) return 0;
    value = fields.BigEndian(context.weightWidth);
    signBit = 1u << (8 * context.weightWidth - 1);
  }
  const auto magnitude = static_cast<Weight>(value & (signBit - 1));
  return (value & signBit) != 0 ? -magnitude : magnitude;
}

// Reads the arcs of one state.
template <const FSTPackedByteCode& kCode>
class ArcReader {
 public:
  // The record begins at `id`, its arcs at `fields`.
  ArcReader(const Context& context, StateId id, RecordReader& reader,
            const FieldReader& fields) noexcept
      : context_(context), id_(id), reader_(reader), fields_(fields) {}

  FSTArc ReadArc() {
    reader_.LookAhead(fields_);
    const FSTArc arc = ReadNext();
    input_ = arc.input;
    weight_ = arc.weight;
    if (kCode.IsWide() || arc.output != FST_LABEL_EPSILON) output_ = arc.output;
    return arc;
  }
  // The one arc of a state in a chain, with the first byte of the record.
  FSTArc ReadChainArc();
  // After the last arc.
  void Finish() {
    CheckFSTBuffer(runLeft_ == 0);
    reader_.Accept(fields_);
  }

 private:
  static constexpr std::array<ArcForm, 32> kForms = MakeForms(kCode);

  FSTArc ReadNext() {
    if (runLeft_ != 0) return ReadArcOfRun();
    const std::uint8_t first = fields_.U8();
    return (first & 0x80) != 0 ? ReadReference(first) : ReadLabels(first);
  }
  FSTArc ReadLabels(std::uint8_t first);
  FSTArc ReadReference(std::uint8_t first);
  FSTArc ReadArcOfRun();
  std::uint32_t ReadIndex(std::uint8_t first);
  StateId ReadTarget(std::uint32_t size);
  StateId ReadInnerTarget();
  StateId Resolve(std::uint32_t mode, std::uint32_t value) const;

  static FSTPackedTuple TupleAt(const Context::Table& table, std::uint32_t type,
                                std::uint32_t index) {
    CheckFSTBuffer(index < table.size);
    return ReadPackedTuple(table.data, type, index);
  }

  const Context& context_;
  const StateId id_;
  RecordReader& reader_;
  FieldReader fields_;
  // What the next arc is relative to.
  Label input_ = kCode.firstInput;
  Label output_ = kCode.firstOutput;  // but for GENERIC, the last one that there was
  Weight weight_ = 0;
  // The run that is being read.
  const std::uint8_t* run_ = nullptr;
  std::uint32_t runLeft_ = 0;
  std::uint32_t runTargetSize_ = 0;  // of its last arc
  Weight runWeight_ = 0;
};

template <const FSTPackedByteCode& kCode>
inline FSTArc ArcReader<kCode>::ReadLabels(std::uint8_t first) {
  const ArcForm& form = kForms[first & 0x1F];
  const std::uint32_t input = fields_.LittleEndian(form.inputSize);
  const std::uint32_t output = fields_.BigEndian(form.outputSize);
  const std::uint32_t step = (output & form.outputSign) != 0 ? form.outputSign - output : output;
  const std::uint32_t isPositive = SignedLabel(output) > 0 ? form.isAbsoluteOutput : 0;
  FSTArc arc{
      kNoState, form.inputBase + form.isRelativeInput * input_ + input,
      form.outputBase + form.isRelativeOutput * output_ + step + isPositive * context_.outputBase,
      0};
  if (!kCode.IsWide() && form.inputSize == 2 && input >= 0xFFFE) arc.input = input | 0xFFFF0000;
  if (form.hasWeight) {
    arc.weight = kCode.weights == Weights::Common
                     ? context_.commonWeight
                     : WrapAdd(weight_, ReadWeight<!kCode.IsWide()>(fields_, context_));
  }
  arc.target = ReadTarget(first >> 5 & 3u);
  return arc;
}

template <const FSTPackedByteCode& kCode>
inline std::uint32_t ArcReader<kCode>::ReadIndex(std::uint8_t first) {
  if (kCode.weights == Weights::Common) return fields_.BigEndian(1 + (first & 3u));
  return ReadNumber<2, 3>(fields_, first);
}

template <const FSTPackedByteCode& kCode>
inline FSTArc ArcReader<kCode>::ReadReference(std::uint8_t first) {
  const std::uint32_t targetSize = first >> 5 & 3u;
  const std::uint32_t index = ReadIndex(first);
  const bool hasCommonWeight = kCode.weights == Weights::Common && (first & 4) != 0;
  const Weight weight = hasCommonWeight ? context_.commonWeight : 0;
  if ((first & 0x18) == 8) {
    const FSTPackedRuns::Run run = context_.runs[index];
    CheckFSTBuffer(run.length != 0);
    run_ = run.records;
    runLeft_ = run.length;
    runTargetSize_ = targetSize;
    runWeight_ = weight;
    return ReadArcOfRun();
  }
  const FSTPackedTuple tuple = (first & 0x10) != 0
                                   ? TupleAt(context_.inputs, kCode.inputTable, index)
                                   : TupleAt(context_.pairs, kCode.pairTable, index);
  return {ReadTarget(targetSize), tuple.input, tuple.output, tuple.weight + weight};
}

template <const FSTPackedByteCode& kCode>
FSTArc ArcReader<kCode>::ReadArcOfRun() {
  const FSTPackedTuple tuple = ReadPackedTuple(run_, kCode.pairTable);
  run_ += PackedTupleSize(kCode.pairTable);
  const StateId target = --runLeft_ == 0 ? ReadTarget(runTargetSize_) : ReadInnerTarget();
  return {target, tuple.input, tuple.output, tuple.weight + runWeight_};
}

template <const FSTPackedByteCode& kCode>
inline StateId ArcReader<kCode>::ReadTarget(std::uint32_t size) {
  const std::uint32_t word = fields_.PeekBigEndian();
  fields_.Skip(size + 1);
  return Resolve(word >> 30, (word & kPackedIdMask) >> (24 - 8 * size));
}

template <const FSTPackedByteCode& kCode>
inline StateId ArcReader<kCode>::ReadInnerTarget() {
  const std::uint8_t first = fields_.U8();
  if ((first & 0x38) == 0x38) return Resolve(first >> 6, fields_.BigEndian(4));
  const std::uint32_t size = first >> 4 & 3u;
  const std::uint32_t high = (first & 0xFu) << (8 * size);
  return Resolve(first >> 6, high | fields_.BigEndian(size));
}

// A damaged target may be any number: the FST has no state for most.
template <const FSTPackedByteCode& kCode>
inline StateId ArcReader<kCode>::Resolve(std::uint32_t mode, std::uint32_t value) const {
  if (mode == 2) {
    CheckFSTBuffer(value < context_.targets.size);
    return LoadLe<StateId>(context_.targets.data + 4 * std::size_t{value});
  }
  const StateId base = mode == 0 ? 0 : mode == 1 ? id_ : context_.firstCopyId;
  return mode == 1 ? base - value : base + value;
}

template <const FSTPackedByteCode& kCode>
FSTArc ArcReader<kCode>::ReadChainArc() {
  const std::uint8_t* const begin = fields_.next();
  const std::uint8_t first = fields_.U8();
  const std::uint32_t form = first >> 4;
  CheckFSTBuffer(form != 0xC && form != 0xD);
  Label input;
  if (form < 0xC) {
    std::uint32_t index = first & 0xFu;
    if ((form & 1) != 0) index = index << 8 | fields_.U8();
    input = form < 0xA ? TupleAt(context_.inputs, kCode.inputTable, index).input
                       : TupleAt(context_.pairs, kCode.pairTable, index).input;
  } else {
    const std::uint32_t size = kCode.leastChainInput + (first >> 2 & 3u);
    CheckFSTBuffer(kCode.IsWide() || size <= 2);
    input = fields_.LittleEndian(size);
    if (!kCode.IsWide() && input >= 0xFFFE) input |= 0xFFFF0000;
  }
  const StateId target =
      form == 0xF ? ReadTarget(first & 3u) : id_ + static_cast<StateId>(fields_.next() - begin);
  return {target, input, FST_LABEL_EPSILON, 0};
}

template <const FSTPackedByteCode& kCode>
class Decoder final : public FSTPackedDecoder {
 public:
  explicit Decoder(const FSTPackedSections& sections) : sections_(sections) {
    CheckFSTBuffer(sections.FindTable(kCode.inputTable) != nullptr &&
                   sections.FindTable(kCode.pairTable) != nullptr);
    context_.inputs = TableOf(kCode.inputTable, PackedTupleSize(kCode.inputTable));
    context_.pairs = TableOf(kCode.pairTable, PackedTupleSize(kCode.pairTable));
    context_.targets = TableOf(kPackedTargetTable, sizeof(StateId));
    context_.runs =
        FSTPackedRuns(sections.FindTable(kCode.runTable), kCode.runTable, kCode.pairTable);
    context_.outputBase = ParamOf(PackedParam::kOutputBase);
    context_.firstCopyId = sections.firstCopyId;
    if (kCode.weights == Weights::Common) {
      context_.commonWeight = static_cast<Weight>(ParamOf(PackedParam::kFirstWeight));
    } else if (kCode.IsWide()) {
      context_.weightWidth = ParamOf(PackedParam::kWeightWidth);
      CheckFSTBuffer(context_.weightWidth <= 4);
    }
  }

  // All that is called for an arc becomes part of the loop, so that its variables stay in
  // registers.
  [[gnu::flatten]] FSTState FetchState(StateId id, FSTQuery query, FSTStatePool& pool) override {
    // Mostly for the states with epsilon arcs, which few are.
    if ((query & kQueryAny) == 0 && !CheckQuery(GetStateFlags(id), query)) return {};
    RecordReader reader = RecordOf(id);
    FieldReader fields = reader.LookAhead();
    if (IsChain(fields)) {
      FSTStateDraft draft(pool, id, 1);
      ArcReader<kCode> arcs(context_, id, reader, fields);
      draft.AddArc(arcs.ReadChainArc());
      arcs.Finish();
      return std::move(draft).Finish(query);
    }
    const Head head = ReadHead(fields);
    // Every arc takes a byte at least.
    CheckFSTBuffer(head.nbrArcs <= sections_.maxArcs &&
                   head.nbrArcs <= sections_.statesEnd - reader.position());
    FSTStateDraft draft(pool, id, head.nbrArcs);
    draft.SetFlags(head.flags);
    draft.SetFinalWeight(head.finalWeight);
    ArcReader<kCode> arcs(context_, id, reader, fields);
    for (FSTArc& arc : draft.AddArcs(head.nbrArcs)) arc = arcs.ReadArc();
    arcs.Finish();
    return std::move(draft).Finish(query);
  }

  std::uint32_t GetStateFlags(StateId id) override {
    RecordReader reader = RecordOf(id);
    FieldReader fields = reader.LookAhead();
    if (IsChain(fields)) return 0;
    const Head head = ReadHead(fields);
    ArcReader<kCode> arcs(context_, id, reader, fields);
    // The epsilon arcs come first, or behind even smaller labels.
    for (std::uint32_t i = 0; i < head.nbrArcs; ++i) {
      const Label input = arcs.ReadArc().input;
      if (input == FST_LABEL_EPSILON) return head.flags | FSTFlagStateHasEpsilonArcs;
      if (SignedLabel(input) > SignedLabel(FST_LABEL_EPSILON)) break;
    }
    return head.flags;
  }

  Weight GetFinalStateWeight(StateId id) override {
    RecordReader reader = RecordOf(id);
    FieldReader fields = reader.LookAhead();
    return IsChain(fields) ? 0 : ReadHead(fields).finalWeight;
  }

 private:
  struct Head {
    std::uint32_t flags;
    std::uint32_t nbrArcs;
    Weight finalWeight;
  };

  // Empty when there is none.
  Context::Table TableOf(std::uint32_t type, std::size_t entrySize) const {
    const StoredSection* const section = sections_.FindTable(type);
    if (section == nullptr) return {};
    return {section->data(), static_cast<std::uint32_t>(section->size() / entrySize)};
  }
  std::uint32_t ParamOf(std::uint32_t id) const {
    const auto value = sections_.FindParam(id);
    CheckFSTBuffer(value.has_value());
    return *value;
  }
  RecordReader RecordOf(StateId id) const {
    return {sections_.stored, sections_.statesBegin + id, sections_.statesEnd};
  }

  static bool IsChain(const FieldReader& fields) { return (*fields.next() & 0x80) != 0; }
  // Of a state that isn't in a chain.
  Head ReadHead(FieldReader& fields) const {
    const std::uint8_t first = fields.U8();
    Head head{(first & 0x60u) << 25 | (first & 0x10u) << 24,
              ReadNumber<3, kCode.maxCountBytes>(fields, first), 0};
    if (kCode.StoresWeights() && (head.flags & FSTFlagStateIsFinal) != 0) {
      head.finalWeight = ReadWeight<!kCode.IsWide()>(fields, context_);
    }
    return head;
  }

  const FSTPackedSections& sections_;
  Context context_;
};

}  // namespace

std::unique_ptr<FSTPackedDecoder> MakeByteCodeDecoder(FSTPackedFormat format,
                                                      const FSTPackedSections& sections) {
  switch (format) {
    case FSTPackedFormat::Cnc:
      return std::make_unique<Decoder<kPackedCnc>>(sections);
    case FSTPackedFormat::Vde:
      return std::make_unique<Decoder<kPackedVde>>(sections);
    case FSTPackedFormat::Slm:
      return std::make_unique<Decoder<kPackedSlm>>(sections);
    case FSTPackedFormat::Generic:
      return std::make_unique<Decoder<kPackedGeneric>>(sections);
    default:
      ThrowWrongFSTBuffer();
  }
}

}  // namespace tessal::fst
