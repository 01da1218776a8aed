#include "tablectx/store/text_fst_builder.h"

#include <algorithm>

#include "platform/error.h"

namespace tessal {
namespace {

// Leaves room for the largest record and for the tables in front of the records.
constexpr std::uint32_t kMaxRecords = fst::FSTBufferBuilder::kMaxOffset - 0x20000;

}  // namespace

bool PrecedesInTable(std::string_view a, std::string_view b) noexcept {
  const auto [inA, inB] = std::ranges::mismatch(a, b);
  if (inA == a.end()) return false;
  return inB == b.end() || static_cast<std::uint8_t>(*inA) < static_cast<std::uint8_t>(*inB);
}

std::uint64_t TextFstBuilder::StateHash::operator()(const State& state) const noexcept {
  std::uint64_t hash = fst::HashWords(state.isFinal);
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

TextFstBuilder::TextFstBuilder() : states_(StateHash{&arcs_}, SameState{&arcs_}), path_(1) {}

void TextFstBuilder::Add(std::string_view text) {
  const auto shared = std::ranges::mismatch(text, text_).in1 - text.begin();
  CloseBehind(static_cast<std::size_t>(shared));
  text_ = text;
  if (path_.size() <= text.size()) path_.resize(text.size() + 1);
  path_[text.size()].isFinal = true;
}

void TextFstBuilder::CloseBehind(std::size_t depth) {
  for (std::size_t at = text_.size(); at > depth; --at) {
    const std::uint32_t target = FinishState(path_[at]);
    path_[at - 1].arcs.push_back({target, static_cast<std::uint8_t>(text_[at - 1])});
  }
  text_.resize(std::min(depth, text_.size()));
}

std::uint32_t TextFstBuilder::FinishState(OpenState& open) {
  State state{static_cast<std::uint32_t>(arcs_.size()), open.isFinal ? 1u : 0u,
              static_cast<std::uint16_t>(open.arcs.size()), open.isFinal};
  for (const Arc& arc : open.arcs) state.nbrTexts += states_[arc.target].nbrTexts;
  arcs_.insert(arcs_.end(), open.arcs.begin(), open.arcs.end());
  open.arcs.clear();
  open.isFinal = false;

  const auto [index, isNew] = states_.FindOrAdd(state);
  if (!isNew) arcs_.resize(state.firstArc);
  return index;
}

std::vector<std::byte> TextFstBuilder::Finish() {
  CloseBehind(0);
  FinishState(path_[0]);  // the initial state, which is always new

  fst::FSTCompressedWriter writer;
  std::vector<std::uint32_t> positions(states_.size());
  std::uint32_t maxArcs = 0;
  for (const State& state : states_) {
    maxArcs = std::max<std::uint32_t>(maxArcs, state.nbrArcs);
    for (const fst::FSTArc& arc : MakeArcs(state, positions)) {
      writer.CountArc(arc, IsChainState(state));
    }
  }
  writer.ChooseTables();

  for (std::uint32_t index = 0; index < states_.size();) {
    if (writer.size() > kMaxRecords) throw LimitError("Too many texts in a table");
    const State& state = states_[index];
    if (IsChainState(state)) {
      index = WriteChain(index, positions, writer);
    } else {
      positions[index] = writer.size();
      writer.WriteRecord(state.isFinal ? fst::FSTFlagStateIsFinal : 0, 0,
                         MakeArcs(state, positions));
      ++index;
    }
  }

  fst::FSTHeader header;
  header.properties.Set(fst::kPropertyArcsSorted, true);
  std::vector<std::byte> stored = writer.MakeHead(header, positions.back(), maxArcs);
  stored.insert(stored.end(), writer.records().begin(), writer.records().end());
  return stored;
}

std::span<const fst::FSTArc> TextFstBuilder::MakeArcs(const State& state,
                                                      std::span<const std::uint32_t> positions) {
  storedArcs_.clear();
  for (const Arc& arc : ArcsOf(state)) {
    const std::uint32_t nbrTexts = states_[arc.target].nbrTexts;
    storedArcs_.push_back(
        {positions[arc.target], arc.byte, nbrTexts == 1 ? fst::FST_LABEL_EPSILON : nbrTexts, 0});
  }
  return storedArcs_;
}

// The tail of a text was finished from its end to its beginning, but stands in the other order.
std::uint32_t TextFstBuilder::WriteChain(std::uint32_t first, std::span<std::uint32_t> positions,
                                         fst::FSTCompressedWriter& writer) {
  std::uint32_t end = first + 1;
  while (end < states_.size() && IsChainState(states_[end]) &&
         ArcsOf(states_[end])[0].target == end - 1) {
    ++end;
  }
  for (std::uint32_t index = end; index-- != first;) {
    positions[index] = writer.size();
    writer.WriteChainRecord(MakeArcs(states_[index], positions)[0], index == first);
  }
  return end;
}

}  // namespace tessal
