// A search may end in several states. In the FST they are joined by one more, with epsilon arcs.
#include "tessal/search/fst/lattice_fst.h"

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include <functional>
#include <utility>

namespace tessal {
namespace {

// Which states and arcs of a lattice make the FST, and how.
class Reader {
 public:
  Reader(const SearchLattice& lattice, bool isBackward)
      : lattice_(lattice), isBackward_(isBackward), joint_(lattice.nbrStates()) {}

  fst::StateId first() const noexcept { return isBackward_ ? joint_ : SearchLattice::kStart; }
  fst::StateId last() const noexcept { return isBackward_ ? SearchLattice::kStart : joint_; }
  fst::StateId joint() const noexcept { return joint_; }

  // The labels of slots stand behind their entry when the arcs are turned round.
  std::uint32_t FlagsOf(fst::StateId id) const {
    std::uint32_t flags = id == last() ? fst::FSTFlagStateIsFinal : 0u;
    if (IsBoundary(id)) flags |= fst::FSTFlagStateIsTagged;
    if (id == joint_) return flags;
    const SearchLattice::State& state = lattice_.state(id);
    if (!isBackward_ || !IsBoundary(id)) return flags | (state.flags & fst::FSTFlagStateLabelsSlot);
    for (std::uint32_t arc = state.firstArc; arc != SearchLattice::kNone;
         arc = lattice_.arc(arc).next) {
      const SearchLattice::Arc& into = lattice_.arc(arc);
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

bool IsTag(const SearchLattice::Arc& arc) noexcept {
  return arc.input == fst::FST_LABEL_EPSILON && fst::IsWordLabel(arc.output) &&
         (arc.output & fst::kLabelTagBit) != 0;
}
// Words without texts may have the same label.
bool IsAnyTag(const SearchLattice::Arc& arc) noexcept {
  return IsTag(arc) && arc.output == fst::kLabelAnyTag;
}

// The states of a lattice, and the joint one behind its ends, as hosts see them. Where the search
// has entered one of several tags, each state is shown once for every tag that is left from there:
// so the arc where the tag begins can say which one it is.
class TaggedStates {
 public:
  // `add(id, state)` is called for each state that is shown, before anybody gets its id.
  using Add = std::function<void(fst::StateId, fst::StateId)>;

  TaggedStates(const SearchLattice& lattice, Add add) : add_(std::move(add)) {
    for (fst::StateId id = 0; id <= lattice.nbrStates(); ++id) {
      isInTag_.push_back(id != lattice.nbrStates() && IsInTag(lattice, id));
      shown_.push_back({id, 0});
      if (!isInTag_.back()) add_(id, id);
    }
  }

  // `tag`: the next one that ends behind the state.
  fst::StateId IdOf(fst::StateId state, fst::Label tag) {
    if (!isInTag_[state]) return state;
    const auto id = static_cast<fst::StateId>(shown_.size());
    const auto [known, isNew] = copies_.try_emplace({state, tag}, id);
    if (isNew) {
      shown_.push_back({state, tag});
      add_(id, state);
    }
    return known->second;
  }
  // Calls `visit(id, state, tag)` for each, also for those that come in meanwhile.
  template <class Visit>
  void ForEach(const Visit& visit) {
    for (fst::StateId id = 0; id < shown_.size(); ++id) {
      const auto [state, tag] = shown_[id];
      if (id != state || !isInTag_[state]) visit(id, state, tag);
    }
  }

 private:
  bool IsInTag(const SearchLattice& lattice, fst::StateId id) const {
    for (std::uint32_t arcId = lattice.state(id).firstArc; arcId != SearchLattice::kNone;
         arcId = lattice.arc(arcId).next) {
      const SearchLattice::Arc& arc = lattice.arc(arcId);
      if (IsAnyTag(arc) || (!IsTag(arc) && isInTag_[arc.from])) return true;
    }
    return false;
  }

  Add add_;
  std::vector<bool> isInTag_;
  std::vector<std::pair<fst::StateId, fst::Label>> shown_;  // by id
  boost::unordered_flat_map<std::pair<fst::StateId, fst::Label>, fst::StateId> copies_;
};

}  // namespace

std::vector<bool> FindUsedEntries(const HMMDict& dictionary, const SearchLattice& lattice,
                                  std::span<const LatticePath> paths) {
  std::vector<bool> isUsed(dictionary.size());
  std::vector<bool> isSaid(ContextUnits::kNoPhone + 1);
  for (const LatticePath& path : paths) {
    for (const SearchLattice::ArcId arc : path.arcs) {
      const fst::Label entry = lattice.arc(arc).input;
      if (entry >= dictionary.size()) continue;
      isUsed[entry] = true;
      isSaid[dictionary[entry].centre()] = true;
    }
  }
  isUsed[0] = true;  // the pause
  isSaid[ContextUnits::kNoPhone] = false;
  for (std::size_t i = 0; i < dictionary.size(); ++i) {
    if (isSaid[dictionary[i].centre()]) isUsed[i] = true;
  }
  return isUsed;
}

Ref<fst::FSTFlat> MakePathGrammar(const SearchLattice& lattice, std::span<const LatticePath> paths,
                                  bool isBackward, std::span<const HMMDict::EntryId> entries) {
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
      if (arc >= isNeeded.size()) isNeeded.resize(arc + 1);
      isNeeded[arc] = true;
    }
    if (std::ranges::find(ends, path.end) == ends.end()) ends.push_back(path.end);
  }
  for (fst::StateId id = 0; id < lattice.nbrStates(); ++id) {
    for (std::uint32_t arcId = lattice.state(id).firstArc; arcId != SearchLattice::kNone;
         arcId = lattice.arc(arcId).next) {
      if (arcId >= isNeeded.size() || !isNeeded[arcId]) continue;
      addState(id);
      const SearchLattice::Arc& arc = lattice.arc(arcId);
      const auto [from, to] = reader.Turn(arc.from, id);
      const fst::Label input = arc.input < entries.size() ? entries[arc.input] : arc.input;
      fst::FSTArc added{to, input, arc.output, arc.weight};
      // A pause between two words goes: the second search may put one there again.
      const bool isPause = arc.input == 0 && arc.output == 0 && arc.weight == 0;
      if (isPause && from != reader.first() && reader.IsBoundary(from) && reader.IsBoundary(to)) {
        added.input = added.output = fst::FST_LABEL_EPSILON;
      }
      builder.AddArc(from, added);
    }
  }
  for (const fst::StateId end : ends) {
    addState(end);
    const auto [from, to] = reader.Turn(end, reader.joint());
    builder.AddArc(from, {to, fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, 0});
  }
  for (const fst::StateId id : {reader.first(), reader.last()}) builder.AddArc(id, {id, 0, 0, 0});
  builder.SetInitialState(reader.first());
  return builder.Finish();
}

SearchLatticeView::SearchLatticeView(const SearchLattice& lattice, bool isBackward) {
  fst::FSTFlatBuilder builder;
  if (lattice.ends().empty()) {
    fst_ = builder.Finish();
    return;
  }
  const Reader reader(lattice, isBackward);
  TaggedStates states(lattice, [&](fst::StateId id, fst::StateId shown) {
    builder.AddState(id, reader.FlagsOf(shown));
    frames_.resize(std::max<std::size_t>(frames_.size(), id + 1));
    arcs_.resize(frames_.size());
    frames_[id] = lattice.state(shown == reader.joint() ? lattice.ends().front() : shown).frame;
  });
  const auto addArc = [&](fst::StateId begin, fst::StateId end, Arc arc) {
    const auto [from, to] = reader.Turn(begin, end);
    arc.target = to;
    builder.AddArc(from, {to, arc.entry, arc.label, arc.weight});
    arcs_[from].push_back(std::move(arc));
  };
  states.ForEach([&](fst::StateId id, fst::StateId shown, fst::Label tag) {
    if (shown == reader.joint()) {
      for (const fst::StateId end : lattice.ends()) {
        addArc(states.IdOf(end, 0), id,
               {0, fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, 0, 0, {}});
      }
      return;
    }
    for (std::uint32_t arcId = lattice.state(shown).firstArc; arcId != SearchLattice::kNone;
         arcId = lattice.arc(arcId).next) {
      const SearchLattice::Arc& arc = lattice.arc(arcId);
      const std::span<const UnitId> units = lattice.AlignmentOf(arcId);
      std::vector<std::uint16_t> alignment(units.begin(), units.end());
      if (isBackward) std::ranges::reverse(alignment);
      const fst::Label label = IsAnyTag(arc) ? tag : arc.output;
      addArc(states.IdOf(arc.from, IsTag(arc) ? label : tag), id,
             {0, arc.input, label, arc.cost, arc.weight, std::move(alignment)});
    }
  });
  builder.SetInitialState(reader.first());
  fst_ = builder.Finish();
}

}  // namespace tessal
