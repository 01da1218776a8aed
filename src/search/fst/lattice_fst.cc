// A search may end in several states. In the FST they are joined by one more, with epsilon arcs.
#include "search/fst/lattice_fst.h"

#include <algorithm>

namespace tessal {
namespace {

// Which states and arcs of a lattice make the FST, and how.
class Reader {
 public:
  // The joint state gets the number behind the last lattice state: with states 0 to 4 it is 5. The
  // lattice is held by reference and must not grow while a Reader is in use.
  Reader(const SearchLattice& lattice, bool isBackward)
      : lattice_(lattice), isBackward_(isBackward), joint_(lattice.nbrStates()) {}

  fst::StateId first() const noexcept { return isBackward_ ? joint_ : SearchLattice::kStart; }
  fst::StateId last() const noexcept { return isBackward_ ? SearchLattice::kStart : joint_; }
  fst::StateId joint() const noexcept { return joint_; }

  // The labels of slots stand behind their entry when the arcs are turned round.
  std::uint32_t FlagsOf(fst::StateId id) const {
    std::uint32_t flags = id == last() ? fst::FSTFlagStateIsFinal : 0u;
    if (IsBoundary(id)) flags |= fst::FSTFlagStateIsTagged;
    // The joint state doesn't exist in the lattice, so this return has to come before its state is
    // looked up.
    if (id == joint_) return flags;
    const SearchLattice::State& state = lattice_.state(id);
    if (!isBackward_ || !IsBoundary(id)) return flags | (state.flags & fst::FSTFlagStateLabelsSlot);
    for (std::uint32_t arc = state.firstArc; arc != SearchLattice::kNone;
         arc = lattice_.arc(arc).next) {
      const SearchLattice::Arc& into = lattice_.arc(arc);
      // Turned round, a boundary gets the slot flag from what leads into it: an arc without a real
      // entry (zero or a special label) but with an output, out of a state that labels a slot. The
      // state's own flag is dropped, as it speaks of the arcs that leave it in the lattice.
      if (fst::SignedLabel(into.input) <= 0 && fst::SignedLabel(into.output) > 0 &&
          (lattice_.state(into.from).flags & fst::FSTFlagStateLabelsSlot) != 0) {
        return flags | fst::FSTFlagStateLabelsSlot;
      }
    }
    return flags;
  }
  bool IsBoundary(fst::StateId id) const {
    return id == joint_ || id == SearchLattice::kStart ||
           (lattice_.state(id).flags & fst::FSTFlagStateIsTagged) != 0 ||
           std::ranges::find(lattice_.ends(), id) != lattice_.ends().end();
  }
  // From which state an arc leads to which one.
  std::pair<fst::StateId, fst::StateId> Turn(fst::StateId from, fst::StateId to) const noexcept {
    return isBackward_ ? std::pair(to, from) : std::pair(from, to);
  }

 private:
  const SearchLattice& lattice_;
  bool isBackward_;
  fst::StateId joint_;
};

}  // namespace

// Joins the arcs of the given paths in one grammar. Arcs used by several paths go in once, so the
// grammar also takes mixtures: paths that share a state may swap what comes before and behind it.
Ref<fst::FSTFlat> MakePathGrammar(const SearchLattice& lattice, std::span<const LatticePath> paths,
                                  bool isBackward) {
  const Reader reader(lattice, isBackward);
  fst::FSTFlatBuilder builder;
  const auto addState = [&](fst::StateId id) { builder.AddState(id, reader.FlagsOf(id)); };
  addState(reader.joint());
  addState(SearchLattice::kStart);

  // Arcs are kept with the state to which they lead.
  std::vector<bool> isNeeded;
  std::vector<fst::StateId> ends;
  for (const LatticePath& path : paths) {
    for (const SearchLattice::ArcId arc : path.arcs) {
      // The vector grows to the highest arc seen: arcs 3 and 7 make it 8 long. The loop below has
      // to check the length first, as later arcs of the lattice may lie beyond it.
      if (arc >= isNeeded.size()) isNeeded.resize(arc + 1);
      isNeeded[arc] = true;
    }
    if (std::ranges::find(ends, path.end) == ends.end()) ends.push_back(path.end);
  }
  for (fst::StateId id = 0; id < lattice.nbrStates(); ++id) {
    for (std::uint32_t arcId = lattice.state(id).firstArc; arcId != SearchLattice::kNone;
         arcId = lattice.arc(arcId).next) {
      if (arcId >= isNeeded.size() || !isNeeded[arcId]) continue;
      // Adding the target is enough. The source of an arc is either the start or the target of the
      // arc before it on the same path.
      addState(id);
      const SearchLattice::Arc& arc = lattice.arc(arcId);
      const auto [from, to] = reader.Turn(arc.from, id);
      fst::FSTArc added{to, arc.input, arc.output, arc.weight};
      // A pause between two words goes: the second search may put one there again.
      const bool isPause = arc.input == 0 && arc.output == 0 && arc.weight == 0;
      if (isPause && from != reader.first() && reader.IsBoundary(from) && reader.IsBoundary(to)) {
        added.input = added.output = fst::FST_LABEL_EPSILON;
      }
      builder.AddArc(from, added);
    }
  }
  // Just the ends of the given paths are joined here, whereas IsBoundary looks at the ends of the
  // whole lattice.
  for (const fst::StateId end : ends) {
    addState(end);
    const auto [from, to] = reader.Turn(end, reader.joint());
    builder.AddArc(from, {to, fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, 0});
  }
  // These loops cost nothing and let pauses of any length stand before the first word and behind
  // the last one.
  for (const fst::StateId id : {reader.first(), reader.last()}) builder.AddArc(id, {id, 0, 0, 0});
  builder.SetInitialState(reader.first());
  return builder.Finish();
}

SearchLatticeView::SearchLatticeView(const SearchLattice& lattice, bool isBackward) {
  fst::FSTFlatBuilder builder;
  // A lattice without ends gives an empty FST, with no frames and no arcs. Further down, the first
  // end can therefore be read without a check.
  if (lattice.ends().empty()) {
    fst_ = builder.Finish();
    return;
  }
  const Reader reader(lattice, isBackward);
  frames_.resize(reader.joint() + 1);
  arcs_.resize(reader.joint() + 1);
  const auto addArc = [&](fst::StateId begin, fst::StateId end, Arc arc) {
    const auto [from, to] = reader.Turn(begin, end);
    // The target is known only after turning, so callers pass 0 for it. The builder reads the arc
    // before it is moved away.
    arc.target = to;
    builder.AddArc(from, {to, arc.entry, arc.label, arc.weight});
    arcs_[from].push_back(std::move(arc));
  };
  for (fst::StateId id = 0; id < lattice.nbrStates(); ++id) {
    const SearchLattice::State& state = lattice.state(id);
    builder.AddState(id, reader.FlagsOf(id));
    frames_[id] = state.frame;
    for (std::uint32_t arcId = state.firstArc; arcId != SearchLattice::kNone;
         arcId = lattice.arc(arcId).next) {
      const SearchLattice::Arc& arc = lattice.arc(arcId);
      const std::span<const UnitId> units = lattice.AlignmentOf(arcId);
      std::vector<std::uint16_t> alignment(units.begin(), units.end());
      // The units were recorded in the order of the search, so a backward one needs them turned
      // like its arcs.
      if (isBackward) std::ranges::reverse(alignment);
      addArc(arc.from, id, {0, arc.input, arc.output, arc.cost, arc.weight, std::move(alignment)});
    }
  }
  builder.AddState(reader.joint(), reader.FlagsOf(reader.joint()));
  frames_[reader.joint()] = lattice.state(lattice.ends().front()).frame;
  for (const fst::StateId end : lattice.ends()) {
    addArc(end, reader.joint(), {0, fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, 0, 0, {}});
  }
  builder.SetInitialState(reader.first());
  fst_ = builder.Finish();
}

}  // namespace tessal
