// The field syntax: for grammars whose arcs seldom have outputs other than their inputs, and whose
// final states have no weights. Words are little-endian; H is the length of the common header
// (mode 1).
//
//   H       section table: tag table, state table, records; of each the offset from the start of
//           the buffer and the length
//   H + 24  records, padded
//           state table: a word for each state, the most frequent targets first
//             bits 0-28 offset of its record; 29 all its arcs lead to the first target in the last
//             record before that has targets; 30 FSTFlagStateLabelsSlot; 31 final
//           tag table: (tag, value) pairs, see FieldSyntaxTag
//
// A record holds a column for each field (see field_syntax_column.cc):
//
//   number of items in the first column: bits 0-3 of the first byte and as many more bytes as bits
//   6-7 say, big-endian; bit 5: there are outputs, bit 4: there are weights
//   inputs; targets unless bit 29 is set; outputs where they differ from the inputs; weights where
//   they aren't 0
//
// A state whose arcs are those of the state before, but with every word label one higher, has the
// same word in the table, and no record of its own. So three states that lead to state 0 with the
// words 5, 6 and 7 take one record, 01 28 00 00 00: one item, the input 5, the target 0.
#include "tessal/fst/field_syntax_builder.h"

#include <algorithm>
#include <span>
#include <tuple>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/field_syntax.h"
#include "tessal/fst/field_syntax_column.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

constexpr std::uint32_t kRecords = kFSTHeaderSize + 24;
// There are tables by the source's ids.
constexpr StateId kMaxSourceIds = 0x3FFFFFFF;

// Epsilon arcs last.
bool ComesFirst(const FSTArc& a, const FSTArc& b) {
  const auto key = [](const FSTArc& arc) {
    return std::tuple(arc.IsEpsilon(), SignedLabel(arc.input), arc.target, SignedLabel(arc.output),
                      arc.weight);
  };
  return key(a) < key(b);
}

// What the walk through the source finds, and the order of the states that follows from it.
class Layout : private FSTDfsContext {
 public:
  explicit Layout(FST& source) : FSTDfsContext(source) {
    Dfs();
    if (order.empty()) throw DataError("Cannot store FST without initial state");
    states_.resize(std::size_t{maxStateId} + 1);
    std::ranges::sort(order, [this](StateId a, StateId b) {
      const State& first = states_[a];
      const State& second = states_[b];
      if (first.nbrIncoming != second.nbrIncoming) return first.nbrIncoming > second.nbrIncoming;
      if (first.nbrIncoming == 1 && first.label != second.label) return first.label < second.label;
      return a > b;
    });
  }

  std::vector<StateId> order;
  StateId maxStateId = 0;
  std::uint32_t commonFlags = kStateFlags;
  std::uint32_t anyFlags = 0;
  std::uint64_t nbrArcs = 0;
  std::uint32_t maxBranchFactor = 0;
  bool hasFinalWeights = false;

 private:
  struct State {
    std::uint32_t nbrIncoming = 0;
    std::int32_t label = -1;
  };

  // The least word label, so that states with words that follow each other are neighbours.
  static std::int32_t FirstLabel(const FSTState& state) {
    if (state.Arcs().empty()) return -1;
    const FSTArc* first = &state.Arcs()[0];
    for (const FSTArc& arc : state.Arcs()) {
      const auto rank = [](const FSTArc& of) {
        return std::tuple(!HasFieldSyntaxRaise(of.input), of.IsEpsilon(), SignedLabel(of.input));
      };
      if (rank(arc) < rank(*first)) first = &arc;
    }
    return SignedLabel(first->input);
  }

  State& At(StateId id) {
    if (id >= kMaxSourceIds) throw LimitError("FST state ID too large");
    if (id >= states_.size()) states_.resize(std::size_t{id} + 1);
    return states_[id];
  }

  void DiscoverState(const FSTState& state) override {
    order.push_back(state.id());
    At(state.id()).label = FirstLabel(state);
    maxStateId = std::max(maxStateId, state.id());
    commonFlags &= state.flags();
    anyFlags |= state.flags();
    nbrArcs += state.Arcs().size();
    maxBranchFactor = std::max(maxBranchFactor, static_cast<std::uint32_t>(state.Arcs().size()));
    hasFinalWeights |= state.IsFinal() && state.finalWeight() != 0;
  }
  void ExploreTreeArc(StateId, const FSTArc& arc) override { ++At(arc.target).nbrIncoming; }
  void ExploreNonTreeArc(StateId, const FSTArc& arc) override {
    if (!IsReached(arc.target)) throw DataError("Cannot encode FST - arc to missing state");
    ++At(arc.target).nbrIncoming;
  }

  std::vector<State> states_;
};

// Whether a reader makes `label` from the label `before` of the state before.
bool IsRaised(Label before, Label label) {
  if (!HasFieldSyntaxRaise(before)) return label == before;
  return label == before + 1 && HasFieldSyntaxRaise(label);
}

struct SortedState {
  std::uint32_t flags = 0;
  std::vector<FSTArc> arcs;

  explicit SortedState(const FSTState& state)
      : flags(state.flags()), arcs(state.Arcs().begin(), state.Arcs().end()) {
    std::ranges::sort(arcs, ComesFirst);
  }
  SortedState() = default;

  bool SharesRecordOf(const SortedState& before) const {
    return flags == before.flags &&
           std::ranges::equal(before.arcs, arcs, [](const FSTArc& a, const FSTArc& b) {
             return a.target == b.target && a.weight == b.weight && IsRaised(a.input, b.input) &&
                    IsRaised(a.output, b.output);
           });
  }
};

}  // namespace

void FSTFieldSyntaxBuilder::WriteProvisional() {
  WriteHeader({FSTKIND_FIELDSYNTAX, kKindVersion, {kPropertyStored, kPropertyStored}, 1});
  for (const std::uint32_t word : {0u, 0u, 0u, 0u, kRecords, 0u}) WriteU32(word);
}

void FSTFieldSyntaxBuilder::Build(FST& source) {
  const Layout layout(source);
  if (layout.hasFinalWeights) {
    throw DataError(
        "Cannot encode FST as FSTFieldSyntax - format does not support final state weights");
  }
  if (((layout.anyFlags & ~layout.commonFlags) & FSTFlagStateIsTagged) != 0) {
    throw DataError(
        "Cannot encode FST as FSTFieldSyntax - flag FSTFlagStateIsTagged not stored per-state");
  }
  if (layout.maxBranchFactor > kMaxStoredArcs) {
    throw LimitError("Cannot create FSTFieldSyntax buffer: too many arcs in state");
  }
  const auto nbrStates = static_cast<std::uint32_t>(layout.order.size());
  stateMap_.assign(std::size_t{layout.maxStateId} + 1, kNoState);
  for (std::uint32_t id = 0; id < nbrStates; ++id) stateMap_[layout.order[id]] = id;

  const std::vector<std::uint32_t> states = WriteRecords(source, layout.order);
  const std::uint32_t recordsEnd = offset();
  Pad();
  const std::uint32_t stateTable = offset();
  WriteBytes(std::as_bytes(std::span(states)));
  const std::uint32_t tagTable = offset();
  const std::uint32_t tags[] = {
      FieldSyntaxTag::kInitialState,  stateMap_[source.GetInitialStateId()],
      FieldSyntaxTag::kNbrStates,     nbrStates,
      FieldSyntaxTag::kDefaultWeight, 0,
      FieldSyntaxTag::kCommonFlags,   layout.commonFlags,
      FieldSyntaxTag::kMaxArcs,       layout.maxBranchFactor};
  WriteBytes(std::as_bytes(std::span(tags)));

  const std::uint32_t end = offset();
  if (layout.nbrArcs > MaxFieldSyntaxArcs(end)) {
    throw LimitError("Cannot create FSTFieldSyntax buffer: too many arcs");
  }
  FSTProperties properties;
  properties.Inherit(source.properties(), kStoredProperties);
  properties.Set(kPropertyStored, true);
  WriteHeader({FSTKIND_FIELDSYNTAX, source.kindVersion(), properties, 1});
  for (const std::uint32_t word : {tagTable, end - tagTable, stateTable, tagTable - stateTable,
                                   kRecords, recordsEnd - kRecords}) {
    WriteU32(word);
  }
  Seek(end);
}

std::vector<std::uint32_t> FSTFieldSyntaxBuilder::WriteRecords(FST& source,
                                                               const std::vector<StateId>& order) {
  std::vector<std::uint32_t> table;
  table.reserve(order.size());
  SortedState before;
  StateId lastTarget = kNoState;  // the first in the last record
  for (const StateId id : order) {
    SortedState state(source.FetchState(id, kQueryAny));
    if (!table.empty() && state.SharesRecordOf(before)) {
      table.push_back(table.back());
    } else {
      const std::uint32_t record = offset() - kRecords;
      if (record >= kFieldSyntaxNoRecord) {
        throw LimitError("Cannot create FSTFieldSyntax buffer: state offset too large");
      }
      const bool hasImpliedTarget = !state.arcs.empty() && lastTarget != kNoState &&
                                    std::ranges::all_of(state.arcs, [&](const FSTArc& arc) {
                                      return arc.target == lastTarget;
                                    });
      const bool isFinal = (state.flags & FSTFlagStateIsFinal) != 0;
      const bool labelsSlot = (state.flags & FSTFlagStateLabelsSlot) != 0;
      table.push_back(record | (hasImpliedTarget ? kFieldSyntaxImpliedTarget : 0) |
                      (labelsSlot ? kFieldSyntaxLabelsSlot : 0) |
                      (isFinal ? kFieldSyntaxFinal : 0));
      lastTarget = state.arcs.empty() ? kNoState : state.arcs[0].target;
      WriteRecord(state.arcs, hasImpliedTarget);
    }
    before = std::move(state);
  }
  return table;
}

void FSTFieldSyntaxBuilder::WriteRecord(const std::vector<FSTArc>& arcs, bool hasImpliedTarget) {
  if (arcs.empty()) {
    WriteU8(0);
    return;
  }
  ByteWriter record;
  std::vector<std::uint32_t> column(arcs.size());
  const auto addColumn = [&](const auto& field) {
    std::ranges::transform(arcs, column.begin(), field);
    return EncodeFieldColumn(column, record);
  };
  const std::uint32_t nbrItems = addColumn(&FSTArc::input);
  if (!hasImpliedTarget) addColumn([this](const FSTArc& arc) { return stateMap_[arc.target]; });
  std::uint32_t columns = 0;
  if (std::ranges::any_of(arcs, [](const FSTArc& arc) { return arc.output != arc.input; })) {
    columns |= kFieldSyntaxOutputs;
    addColumn(&FSTArc::output);
  }
  if (std::ranges::any_of(arcs, [](const FSTArc& arc) { return arc.weight != 0; })) {
    columns |= kFieldSyntaxWeights;
    addColumn([](const FSTArc& arc) { return static_cast<std::uint32_t>(arc.weight); });
  }
  // The states' limit keeps the number of items below 28 bits.
  const std::uint32_t more = nbrItems < 0x10       ? 0
                             : nbrItems < 0x1000   ? 1
                             : nbrItems < 0x100000 ? 2
                                                   : 3;
  WriteBigEndian((more << 6 | columns) << (8 * more) | nbrItems, more + 1);
  WriteBytes(record.bytes());
}

}  // namespace tessal::fst
