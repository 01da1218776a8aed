// The records are described in byte_code_packer.cc.
//
// There is one decoder, which the compiler makes four times: what differs between the byte codes is
// constant in each.
//
// Where an arc ends is known only after it was read, and which forms of arcs follow each other
// can't be foreseen. So the ordinary ones are read without branches, by what a table says of their
// first byte, and the few steps that lead to the next arc wait for nothing else. All fields of an
// arc are computed at once, in one vector of four numbers.
#include "tessal/fst/packed/byte_code_decoder.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <utility>
#include <vector>

#include "tessal/fst/packed/arc_form.h"
#include "tessal/fst/packed/byte_code.h"
#include "tessal/fst/packed/run_table.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/system.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace tessal::fst {
namespace {

using Weights = FSTPackedByteCode::Weights;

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

// The weight of a final state: sign and magnitude, a short one in one or two bytes, others as wide
// as the context says.
template <bool isShort>
Weight ReadFinalWeight(FieldReader& fields, const Context& context) {
  std::uint32_t value;
  std::uint32_t signBit;
  if (isShort) {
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

// The bytes at these places.
Lanes Gather(const std::uint8_t* from, const ArcForm& form) {
  std::array<std::uint8_t, 16> bytes;
  for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = from[form.places[i]];
  return std::bit_cast<Lanes>(bytes);
}
#if defined(__x86_64__)
// The same in one step.
[[gnu::target("sse4.1")]] inline Lanes GatherAtOnce(const std::uint8_t* from, const ArcForm& form) {
  return std::bit_cast<Lanes>(
      _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)),
                       _mm_load_si128(reinterpret_cast<const __m128i*>(form.places.data()))));
}
#else
inline Lanes GatherAtOnce(const std::uint8_t* from, const ArcForm& form) {
  return Gather(from, form);
}
#endif

// Reads the arcs of one state.
template <const FSTPackedByteCode& kCode, bool kHasShuffle>
class ArcReader {
 public:
  // The record begins at `id`, its arcs at `fields`.
  ArcReader(const Context& context, const ArcForm* forms, StateId id, RecordReader& reader,
            const FieldReader& fields) noexcept
      : context_(context), forms_(forms), id_(id), reader_(reader), fields_(fields) {}

  // Reads an arc, or a run of arcs, and returns where the next one belongs. REQUIRES: to < end.
  FSTArc* ReadNext(FSTArc* to, FSTArc* end) {
    reader_.LookAhead(fields_);
    const std::uint8_t first = fields_.U8();
    if ((first & 0x80) != 0) return ReadReference(first, to, end);
    ReadLabels(first, *to);
    return to + 1;
  }
  // The one arc of a state in a chain, with the first byte of the record.
  FSTArc ReadChainArc();
  // After the last arc.
  void Finish() { reader_.Accept(fields_); }

 private:
  void ReadLabels(std::uint8_t first, FSTArc& to);
  FSTArc* ReadReference(std::uint8_t first, FSTArc* to, FSTArc* end);
  void PutTuple(const FSTPackedTuple& tuple, Weight commonWeight, FSTArc& to);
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
  const ArcForm* const forms_;
  const StateId id_;
  RecordReader& reader_;
  FieldReader fields_;
  // What the next arc is relative to. But for GENERIC, the output is the last one that there was.
  Lanes before_ = {0, kCode.firstInput, kCode.firstOutput, 0};
};

template <const FSTPackedByteCode& kCode, bool kHasShuffle>
inline void ArcReader<kCode, kHasShuffle>::ReadLabels(std::uint8_t first, FSTArc& to) {
  const std::uint8_t* const fields = fields_.next();
  const ArcForm* form = &forms_[first & 0x1F];
  const std::uint32_t targetSize = first >> 5;
  std::uint32_t size = form->size;
  if (kCode.weights == Weights::Short) {
    // A branch for long weights would be taken at random, which costs as much as all the rest.
    const std::uint64_t word = LoadLe<std::uint64_t>(fields);
    const std::uint32_t isLong =
        static_cast<std::uint32_t>(word >> form->longWeightShift) & form->longWeightMask;
    size += isLong;
    form += kNbrArcForms * isLong;
  }
  fields_.Skip(size + targetSize + 1);

  const Lanes numbers = kHasShuffle ? GatherAtOnce(fields, *form) : Gather(fields, *form);
  const Lanes magnitudes = numbers & form->magnitude;
  const auto areNegative = Lanes((numbers & form->sign) != 0);
  const auto arePositive = Lanes(SignedLanes(magnitudes) > 0);
  Lanes arc = form->base + (form->baseIfPositive & arePositive) +
              ((magnitudes ^ areNegative) - areNegative);
  if (!kCode.IsWide()) {
    // Inputs of two bytes: the largest stand for -2 and -1.
    constexpr SignedLanes kLimits = {INT32_MAX, 0xFFFD, INT32_MAX, INT32_MAX};
    arc |= Lanes(SignedLanes(magnitudes) > kLimits) & 0xFFFF0000;
  }
  arc += before_ & form->kept;
  before_ = (before_ & form->skipped) | (arc & ~form->skipped);
  std::memcpy(&to, &arc, sizeof to);

  const std::uint32_t target = FieldReader(fields + size).PeekBigEndian();
  to.target = Resolve(target >> 30, (target & kPackedIdMask) >> (24 - 8 * targetSize));
}

template <const FSTPackedByteCode& kCode, bool kHasShuffle>
inline void ArcReader<kCode, kHasShuffle>::PutTuple(const FSTPackedTuple& tuple,
                                                    Weight commonWeight, FSTArc& to) {
  to.input = tuple.input;
  to.output = tuple.output;
  to.weight = tuple.weight + commonWeight;
  const bool isSkipped = !kCode.IsWide() && tuple.output == FST_LABEL_EPSILON;
  before_ = Lanes{0, tuple.input, isSkipped ? before_[Lane::kOutput] : tuple.output,
                  static_cast<std::uint32_t>(to.weight)};
}

template <const FSTPackedByteCode& kCode, bool kHasShuffle>
inline std::uint32_t ArcReader<kCode, kHasShuffle>::ReadIndex(std::uint8_t first) {
  if (kCode.weights == Weights::Common) return fields_.BigEndian(1 + (first & 3u));
  return ReadNumber<2, 3>(fields_, first);
}

template <const FSTPackedByteCode& kCode, bool kHasShuffle>
inline FSTArc* ArcReader<kCode, kHasShuffle>::ReadReference(std::uint8_t first, FSTArc* to,
                                                            FSTArc* end) {
  const std::uint32_t targetSize = first >> 5 & 3u;
  const std::uint32_t index = ReadIndex(first);
  const bool hasCommonWeight = kCode.weights == Weights::Common && (first & 4) != 0;
  const Weight weight = hasCommonWeight ? context_.commonWeight : 0;
  if ((first & 0x18) == 8) {
    const FSTPackedRuns::Run run = context_.runs[index];
    CheckFSTBuffer(run.length != 0 && run.length <= static_cast<std::size_t>(end - to));
    for (std::uint32_t i = 0; i < run.length; ++i, ++to) {
      PutTuple(ReadPackedTuple(run.records, kCode.pairTable, i), weight, *to);
      reader_.LookAhead(fields_);
      to->target = i + 1 == run.length ? ReadTarget(targetSize) : ReadInnerTarget();
    }
    return to;
  }
  PutTuple((first & 0x10) != 0 ? TupleAt(context_.inputs, kCode.inputTable, index)
                               : TupleAt(context_.pairs, kCode.pairTable, index),
           weight, *to);
  to->target = ReadTarget(targetSize);
  return to + 1;
}

template <const FSTPackedByteCode& kCode, bool kHasShuffle>
inline StateId ArcReader<kCode, kHasShuffle>::ReadTarget(std::uint32_t size) {
  const std::uint32_t word = fields_.PeekBigEndian();
  fields_.Skip(size + 1);
  return Resolve(word >> 30, (word & kPackedIdMask) >> (24 - 8 * size));
}

template <const FSTPackedByteCode& kCode, bool kHasShuffle>
inline StateId ArcReader<kCode, kHasShuffle>::ReadInnerTarget() {
  const std::uint8_t first = fields_.U8();
  if ((first & 0x38) == 0x38) return Resolve(first >> 6, fields_.BigEndian(4));
  const std::uint32_t size = first >> 4 & 3u;
  const std::uint32_t high = (first & 0xFu) << (8 * size);
  return Resolve(first >> 6, high | fields_.BigEndian(size));
}

// A damaged target may be any number: the FST has no state for most.
template <const FSTPackedByteCode& kCode, bool kHasShuffle>
inline StateId ArcReader<kCode, kHasShuffle>::Resolve(std::uint32_t mode,
                                                      std::uint32_t value) const {
  if (mode == 2) {
    CheckFSTBuffer(value < context_.targets.size);
    return LoadLe<StateId>(context_.targets.data + 4 * std::size_t{value});
  }
  const StateId base = mode == 0 ? 0 : mode == 1 ? id_ : context_.firstCopyId;
  return mode == 1 ? base - value : base + value;
}

template <const FSTPackedByteCode& kCode, bool kHasShuffle>
FSTArc ArcReader<kCode, kHasShuffle>::ReadChainArc() {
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

template <const FSTPackedByteCode& kCode, bool kHasShuffle>
class Decoder : public FSTPackedDecoder {
 public:
  explicit Decoder(const FSTPackedSections& sections)
      : FSTPackedDecoder(sections), sections_(sections) {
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
    forms_ =
        MakeArcForms(kCode, {context_.outputBase, context_.commonWeight, context_.weightWidth});
  }

  std::uint32_t GetStateFlags(StateId id) override {
    RecordReader reader = RecordOf(id);
    FieldReader fields = reader.LookAhead();
    if (IsChain(fields)) return 0;
    const Head head = ReadHead(fields);
    arcCount_.Add(id, head.nbrArcs);
    Arcs arcs(context_, forms_.data(), id, reader, fields);
    // The epsilon arcs come first, or behind even smaller labels.
    std::array<FSTArc, FSTPackedRunTable::kMaxLength> next;
    for (std::uint32_t left = head.nbrArcs; left != 0;) {
      FSTArc* const begin = next.data();
      FSTArc* const end = arcs.ReadNext(begin, begin + std::min<std::size_t>(left, next.size()));
      for (const FSTArc& arc : std::span(begin, end)) {
        if (arc.IsEpsilon()) return head.flags | FSTFlagStateHasEpsilonArcs;
        if (SignedLabel(arc.input) > SignedLabel(FST_LABEL_EPSILON)) return head.flags;
      }
      left -= static_cast<std::uint32_t>(end - begin);
    }
    return head.flags;
  }

  Weight GetFinalStateWeight(StateId id) override {
    RecordReader reader = RecordOf(id);
    FieldReader fields = reader.LookAhead();
    return IsChain(fields) ? 0 : ReadHead(fields).finalWeight;
  }

 protected:
  FSTState Fetch(StateId id, FSTQuery query, FSTStatePool& pool) {
    // Mostly for the states with epsilon arcs, which few are.
    if ((query & kQueryAny) == 0 && !CheckQuery(GetStateFlags(id), query)) return {};
    RecordReader reader = RecordOf(id);
    FieldReader fields = reader.LookAhead();
    if (IsChain(fields)) {
      FSTStateDraft draft(pool, id, 1);
      Arcs arcs(context_, forms_.data(), id, reader, fields);
      draft.AddArc(arcs.ReadChainArc());
      arcs.Finish();
      return std::move(draft).Finish(query);
    }
    const Head head = ReadHead(fields);
    CheckFSTBuffer(head.nbrArcs <= sections_.maxArcs &&
                   head.nbrArcs <= sections_.statesEnd - reader.position());
    arcCount_.Add(id, head.nbrArcs);
    FSTStateDraft draft(pool, id, head.nbrArcs);
    draft.SetFlags(head.flags);
    draft.SetFinalWeight(head.finalWeight);
    Arcs arcs(context_, forms_.data(), id, reader, fields);
    const std::span<FSTArc> all = draft.AddArcs(head.nbrArcs);
    FSTArc* const end = all.data() + all.size();
    for (FSTArc* next = all.data(); next != end;) next = arcs.ReadNext(next, end);
    arcs.Finish();
    return std::move(draft).Finish(query);
  }

 private:
  using Arcs = ArcReader<kCode, kHasShuffle>;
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
      head.finalWeight = ReadFinalWeight<!kCode.IsWide()>(fields, context_);
    }
    return head;
  }

  const FSTPackedSections& sections_;
  Context context_;
  std::vector<ArcForm> forms_;
};

#if defined(__x86_64__)
#define TESSAL_SSE41 [[gnu::target("sse4.1")]]
#else
#define TESSAL_SSE41
#endif

// All that is called for an arc becomes part of the loop over the arcs, so that its variables stay
// in registers.
template <const FSTPackedByteCode& kCode>
class ShuffleDecoder final : public Decoder<kCode, true> {
 public:
  using Decoder<kCode, true>::Decoder;
  TESSAL_SSE41 [[gnu::flatten]] FSTState FetchState(StateId id, FSTQuery query,
                                                    FSTStatePool& pool) override {
    return this->Fetch(id, query, pool);
  }
};
// For machines without that instruction. Takes several times as long.
template <const FSTPackedByteCode& kCode>
class PlainDecoder final : public Decoder<kCode, false> {
 public:
  using Decoder<kCode, false>::Decoder;
  FSTState FetchState(StateId id, FSTQuery query, FSTStatePool& pool) override {
    return this->Fetch(id, query, pool);
  }
};

template <const FSTPackedByteCode& kCode>
std::unique_ptr<FSTPackedDecoder> Make(const FSTPackedSections& sections, std::uint32_t simd) {
  if ((simd & kSimdSse) != 0) return std::make_unique<ShuffleDecoder<kCode>>(sections);
  return std::make_unique<PlainDecoder<kCode>>(sections);
}

}  // namespace

std::unique_ptr<FSTPackedDecoder> MakeByteCodeDecoder(FSTPackedFormat format,
                                                      const FSTPackedSections& sections,
                                                      std::uint32_t simd) {
  switch (format) {
    case FSTPackedFormat::Cnc:
      return Make<kPackedCnc>(sections, simd);
    case FSTPackedFormat::Vde:
      return Make<kPackedVde>(sections, simd);
    case FSTPackedFormat::Slm:
      return Make<kPackedSlm>(sections, simd);
    case FSTPackedFormat::Generic:
      return Make<kPackedGeneric>(sections, simd);
    default:
      ThrowWrongFSTBuffer();
  }
}

}  // namespace tessal::fst
