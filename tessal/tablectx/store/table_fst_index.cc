/*
 * Turns texts into their ranks and back by walking an FST whose arcs carry the number of texts
 * that go through them. Both directions start from the initial state, which is fetched once and
 * kept, and skip the arcs in front of the wanted one by their counts. The constructor also adds up
 * the counts of the initial arcs to get the number of texts, which bounds the ids FetchString
 * accepts.
 */
#include "tessal/tablectx/store/table_fst_index.h"

#include <limits>

#include "tessal/fst/stored_reader.h"
#include "tessal/fst/views/cache.h"
#include "tessal/tablectx/table_strings.h"

namespace tessal {
namespace {

constexpr std::uint32_t kCachedStates = 1000;
constexpr std::uint32_t kPooledStates = 10;

// How many texts go through the arc.
std::uint32_t NbrTexts(const fst::FSTArc& arc) noexcept {
  return arc.output == fst::FST_LABEL_EPSILON ? 1 : arc.output;
}

}  // namespace

TableFstIndex::TableFstIndex(Ref<RandomReader> stored) {
  const bool isInMemory = !stored->InMemory().empty();
  fst_ =
      fst::FSTCreateFromRandomReader(std::move(stored), fst::FSTStatePool::Create(kPooledStates));
  // States of a table that is read on demand are kept, so that searches don't read the same ones
  // again.
  if (!isInMemory) fst_ = NewRef<fst::FSTCache>(std::move(fst_), kCachedStates);
  initial_ = fst_->FetchState(fst_->GetInitialStateId(), fst::kQueryAny);
  fst::CheckFSTBuffer(static_cast<bool>(initial_));

  // Added up in 64 bits, so that the counts of a damaged table can't wrap before they are checked.
  std::uint64_t nbrStrings = 0;
  for (const fst::FSTArc& arc : initial_.Arcs()) nbrStrings += NbrTexts(arc);
  fst::CheckFSTBuffer(nbrStrings < std::numeric_limits<std::uint32_t>::max());
  nbrStrings_ = static_cast<std::uint32_t>(nbrStrings);
}

std::optional<std::uint32_t> TableFstIndex::FindString(std::string_view text) {
  if (text.empty()) return std::nullopt;
  std::uint32_t before = 0;  // texts that precede this one
  std::uint32_t through = 0;
  fst::FSTState state = initial_;
  for (const char c : text) {
    const auto byte = static_cast<std::uint8_t>(c);
    const std::span<const fst::FSTArc> arcs = state.Arcs();
    auto arc = arcs.begin();
    // Relies on arcs sorted by byte: the search stops at the first one that isn't smaller.
    for (; arc != arcs.end() && arc->input < byte; ++arc) before += NbrTexts(*arc);
    if (arc == arcs.end() || arc->input != byte) return std::nullopt;
    through = NbrTexts(*arc);
    state = fst_->FetchState(arc->target, fst::kQueryAny);
    fst::CheckFSTBuffer(static_cast<bool>(state));
  }
  // With the texts ab, a and b, the arc for a carries 2. So a gets 0 + 2, ab gets 0 + 1 from its
  // last arc, and b gets 2 + 1.
  if (!state.IsFinal()) return std::nullopt;
  // The text that ends here comes after all that go on.
  return before + through;
}

bool TableFstIndex::FetchString(std::uint32_t id, std::string& to) {
  to.clear();
  if (id == 0 || id > nbrStrings_) return false;
  fst::FSTState state = initial_;
  for (std::uint32_t place = id; to.size() < ITableStrings::kMaxTextSize;) {
    const std::span<const fst::FSTArc> arcs = state.Arcs();
    auto arc = arcs.begin();
    // Afterwards place counts within the texts of this arc. With ab, a and b, id 3 passes the 2
    // texts of a and is text 1 of b.
    for (; arc != arcs.end() && NbrTexts(*arc) < place; ++arc) place -= NbrTexts(*arc);
    if (arc == arcs.end()) break;
    to.push_back(static_cast<char>(arc->input));
    // The last text through an arc is the one that ends behind it, if one does; otherwise the walk
    // goes on to the last text further down.
    const bool isLast = NbrTexts(*arc) == place;
    state = fst_->FetchState(arc->target, fst::kQueryAny);
    fst::CheckFSTBuffer(static_cast<bool>(state));
    if (isLast && state.IsFinal()) return true;
  }
  // Only damaged tables have numbers that lead nowhere, or in circles.
  fst::ThrowWrongFSTBuffer();
}

}  // namespace tessal
