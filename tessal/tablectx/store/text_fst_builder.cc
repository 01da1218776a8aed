/*
 * Builds a minimal FST from sorted texts, one at a time. Only the path of the latest text is open;
 * when the next one branches off, the states behind the fork are finished from the end backwards
 * and merged with equal ones. A finished state is either a record with its arcs or one byte in a
 * tail that follows a record. Finish() then goes over all states twice, first to count arcs for
 * the choice of tables, then to write them.
 */
#include "tessal/tablectx/store/text_fst_builder.h"

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

// Leaves room for the largest record and for the tables in front of the records.
constexpr std::uint32_t kMaxRecords = fst::FSTBufferBuilder::kMaxOffset - 0x20000;

// Where all texts end. It is finished before all others.
constexpr std::uint32_t kEnd = 0;

// A count of 1 is stored as no output at all, which the index reads back as 1.
fst::FSTArc MakeArc(std::uint8_t byte, std::uint32_t nbrTexts, std::uint32_t position) noexcept {
  return {position, byte, nbrTexts == 1 ? fst::FST_LABEL_EPSILON : nbrTexts, 0};
}

}  // namespace

// At the first difference the smaller byte wins, compared unsigned so that 0xFF is largest. A text
// that has run out comes last: ab precedes a. Equal texts give false, as sorting requires.
bool PrecedesInTable(std::string_view a, std::string_view b) noexcept {
  const auto [inA, inB] = std::ranges::mismatch(a, b);
  if (inA == a.end()) return false;
  return inB == b.end() || static_cast<std::uint8_t>(*inA) < static_cast<std::uint8_t>(*inB);
}

std::uint64_t TextFstBuilder::StateHash::operator()(const State& state) const noexcept {
  std::uint64_t hash = fst::HashWords(state.isFinal);
  // The counts are left out, since they follow from the targets.
  for (const Arc& arc : std::span(*arcs).subspan(state.firstArc, state.nbrArcs)) {
    hash = fst::MixWords(hash, arc.target, arc.byte);
  }
  return hash;
}

bool TextFstBuilder::SameState::operator()(const State& a, const State& b) const noexcept {
  const std::span all(*arcs);
  return a.isFinal == b.isFinal &&
         std::ranges::equal(all.subspan(a.firstArc, a.nbrArcs), all.subspan(b.firstArc, b.nbrArcs));
}

// The set reaches the arcs through a pointer to arcs_, so that vector must stay where it is,
// though it may grow. path_[0] is the initial state and exists even without texts.
TextFstBuilder::TextFstBuilder() : states_(StateHash{&arcs_}, SameState{&arcs_}), path_(1) {}

// Texts must come in the order of PrecedesInTable, because states behind the shared beginning are
// closed for good. After ab, the text a closes only the state behind b and marks the one behind a
// as final.
void TextFstBuilder::Add(std::string_view text) {
  const auto shared = std::ranges::mismatch(text, text_).in1 - text.begin();
  CloseBehind(static_cast<std::size_t>(shared));
  text_ = text;
  if (path_.size() <= text.size()) path_.resize(text.size() + 1);
  path_[text.size()].isFinal = true;
}

void TextFstBuilder::CloseBehind(std::size_t depth) {
  // Goes backwards because an arc needs the id of its target, and so a finished target.
  for (std::size_t at = text_.size(); at > depth; --at) {
    OpenState& state = path_[at];
    // After ab and a, the state behind a is final and has an arc with 1 text, so the arc that
    // leads to it gets 2.
    std::uint32_t nbrTexts = state.isFinal ? 1 : 0;
    for (const Arc& arc : state.arcs) nbrTexts += arc.nbrTexts;
    path_[at - 1].arcs.push_back(
        {FinishState(state), nbrTexts, static_cast<std::uint8_t>(text_[at - 1])});
    // The same place on the path serves the next texts, so nothing may be left in it.
    state.arcs.clear();
    state.isFinal = false;
  }
  text_.resize(std::min(depth, text_.size()));
}

// A chain state that leads to id 4 can be id 5 and needs only its byte, as its target is the id
// before. If 5 is taken, it is shared when the byte is the same; otherwise the state gets a
// record. States right in front of the common end always get records, so equal ones are found in
// the set.
std::uint32_t TextFstBuilder::FinishState(const OpenState& state) {
  if (IsChainState(state.arcs, state.isFinal) && state.arcs[0].target != kEnd) {
    const Arc& arc = state.arcs[0];
    const std::uint32_t next = arc.target + 1;
    // Nothing leads to the latest state yet.
    if (next == bytes_.size()) bytes_.push_back(arc.byte);
    // A state with a record has 0 here, which matches no arc, since texts have no NUL.
    if (bytes_[next] == arc.byte) return next;
  }
  return FinishWithRecord(state);
}

std::uint32_t TextFstBuilder::FinishWithRecord(const OpenState& open) {
  const State state{static_cast<std::uint32_t>(bytes_.size()),
                    static_cast<std::uint32_t>(arcs_.size()),
                    static_cast<std::uint16_t>(open.arcs.size()), open.isFinal};
  // The set compares arcs where they lie in arcs_, so they are put there before the search and
  // taken away again if the state is known.
  arcs_.insert(arcs_.end(), open.arcs.begin(), open.arcs.end());
  const auto [record, isNew] = states_.FindOrAdd(state);
  if (isNew) {
    bytes_.push_back(0);
  } else {
    arcs_.resize(state.firstArc);
  }
  return states_[record].id;
}

std::vector<std::byte> TextFstBuilder::Finish() {
  CloseBehind(0);
  FinishState(path_[0]);  // the initial state, which is always new

  fst::FSTCompressedWriter writer;
  CountArcs(writer);
  writer.ChooseTables();
  const std::uint32_t initial = WriteStates(writer);

  fst::FSTHeader header;
  // Holds because the texts came sorted, so each state got its arcs by rising byte.
  header.properties.Set(fst::kPropertyArcsSorted, true);
  const std::uint32_t maxArcs = std::ranges::max_element(states_, {}, &State::nbrArcs)->nbrArcs;
  std::vector<std::byte> stored = writer.MakeHead(header, initial, maxArcs);
  stored.insert(stored.end(), writer.records().begin(), writer.records().end());
  return stored;
}

// Must count the same arcs that WriteStates() writes, since the tables are chosen from these
// counts. The targets are 0 because positions aren't known yet.
void TextFstBuilder::CountArcs(fst::FSTCompressedWriter& writer) const {
  for (std::uint32_t record = 0; record < states_.size(); ++record) {
    const State& state = states_[record];
    const std::span arcs = ArcsOf(state);
    for (const Arc& arc : arcs) {
      writer.CountArc(MakeArc(arc.byte, arc.nbrTexts, 0), IsChainState(arcs, state.isFinal));
    }
    for (std::uint32_t id = state.id + 1; id < EndOfTail(record); ++id) {
      writer.CountArc(MakeArc(bytes_[id], 1, 0), true);
    }
  }
}

std::uint32_t TextFstBuilder::WriteStates(fst::FSTCompressedWriter& writer) const {
  // Few are needed, since the states of a chain follow each other.
  boost::unordered_flat_map<std::uint32_t, std::uint32_t> positions;
  std::vector<bool> needsPosition(bytes_.size());
  // Only arcs of records name their target; within a tail it is the state written next.
  for (const Arc& arc : arcs_) needsPosition[arc.target] = true;
  needsPosition.back() = true;  // the initial state
  const auto notePosition = [&](std::uint32_t id) {
    if (needsPosition[id]) positions[id] = writer.size();
  };

  std::vector<fst::FSTArc> arcs;
  for (std::uint32_t record = 0; record < states_.size(); ++record) {
    if (writer.size() > kMaxRecords) throw LimitError("Too many texts in a table");
    const State& state = states_[record];
    // The tail of a text was finished from its end to its beginning, but stands in the other order.
    for (std::uint32_t id = EndOfTail(record) - 1; id != state.id; --id) {
      notePosition(id);
      writer.WriteChainRecord(MakeArc(bytes_[id], 1, 0), false);
    }
    notePosition(state.id);
    arcs.clear();
    for (const Arc& arc : ArcsOf(state)) {
      // Targets have smaller ids and belong to earlier records, so their positions are known by
      // now.
      arcs.push_back(MakeArc(arc.byte, arc.nbrTexts, positions[arc.target]));
    }
    if (IsChainState(ArcsOf(state), state.isFinal)) {
      writer.WriteChainRecord(arcs[0], true);
    } else {
      writer.WriteRecord(state.isFinal ? fst::FSTFlagStateIsFinal : 0, 0, arcs);
    }
  }
  // The initial state was finished last and has the highest id.
  return positions[static_cast<std::uint32_t>(bytes_.size() - 1)];
}

}  // namespace tessal
