/*
 * Finds the cheapest way by dynamic programming over places: a frame boundary, a state and the
 * number of words said. Collect loads the states, Search goes through the boundaries in time order
 * and settles epsilon arcs before Say spreads the other arcs over later frames, and Best follows
 * the links back from the cheapest final place. framesPerStep must be above 0 and divide the
 * number of frames, or no way reaches the end.
 */
#include "tessal/testing/reference_search.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>

namespace tessal::testing {
namespace {

class Reference {
 public:
  Reference(fst::FST& network, const HMMDict& dictionary, const MatrixScores::Matrix& scores,
            std::uint32_t framesPerStep, const std::vector<ReferenceWord>* words)
      : dictionary_(dictionary), scores_(scores), framesPerStep_(framesPerStep), words_(words) {
    Collect(network, network.GetInitialStateId());
    Search(network.GetInitialStateId());
  }

  ReferencePath Best() const {
    const auto nbrFrames = static_cast<std::uint32_t>(scores_.size());
    ReferencePath best;
    const std::uint32_t allWords =
        words_ != nullptr ? static_cast<std::uint32_t>(words_->size()) : 0;
    const Place* at = nullptr;
    Place place{};
    for (const auto& [id, state] : states_) {
      if (!state.IsFinal()) continue;
      const auto found = places_.find({nbrFrames, id, allWords});
      if (found == places_.end()) continue;
      if (found->second.cost >= best.cost) continue;
      best.cost = found->second.cost;
      place = found->second;
      at = &place;
    }
    while (at != nullptr && at->arc != nullptr) {
      if (fst::IsWordLabel(at->arc->output)) {
        best.words.push_back({at->arc->output, std::get<0>(at->from), at->frame});
      }
      at = &places_.at(at->from);
    }
    std::ranges::reverse(best.words);
    return best;
  }

 private:
  // When, where, and how many words were said.
  using Key = std::tuple<std::uint32_t, fst::StateId, std::uint32_t>;
  // `from` and `arc` lead back to the start, whose arc is null.
  struct Place {
    std::int64_t cost = kNoWay;
    std::uint32_t frame = 0;
    Key from{};
    const fst::FSTArc* arc = nullptr;
  };

  // Must be done before Search, as places_ keeps pointers to arcs of these states. An id that is
  // there already ends the recursion, so cycles do no harm.
  void Collect(fst::FST& network, fst::StateId id) {
    if (states_.contains(id)) return;
    const fst::FSTState& state =
        states_.emplace(id, network.FetchState(id, fst::kQueryAny)).first->second;
    for (const fst::FSTArc& arc : state.Arcs()) Collect(network, arc.target);
  }

  // How many words were said with this one; nothing when it is the wrong one, or too late.
  std::optional<std::uint32_t> CountWord(fst::Label label, std::uint32_t begin, std::uint32_t end,
                                         std::uint32_t count) const {
    // Without a list everything is allowed and the count stays 0. An empty list is different: it
    // allows no word at all.
    if (words_ == nullptr || !fst::IsWordLabel(label)) return count;
    if (count >= words_->size()) return std::nullopt;
    const ReferenceWord& word = (*words_)[count];
    const bool isRight = word.label == label && (word.begin == kNoFrame || word.begin == begin) &&
                         (word.end == kNoFrame || word.end == end);
    return isRight ? std::optional(count + 1) : std::nullopt;
  }

  bool Improve(const Key& from, std::uint32_t frame, const fst::FSTArc& arc, std::int64_t cost) {
    const auto count = CountWord(arc.output, std::get<0>(from), frame, std::get<2>(from));
    if (!count) return false;
    Place& place = places_[{frame, arc.target, *count}];
    // Of equally cheap ways the first stays, so a loop that costs nothing can't go on forever or
    // link back to itself.
    if (cost >= place.cost) return false;
    place = {cost, frame, from, &arc};
    return true;
  }

  void Search(fst::StateId initial) {
    places_[{0, initial, 0}] = {0, 0, {}, nullptr};
    const auto nbrFrames = static_cast<std::uint32_t>(scores_.size());
    for (std::uint32_t frame = 0; frame <= nbrFrames; frame += framesPerStep_) {
      std::vector<Key> here;
      // Repeats until no epsilon arc improves anything, so that `here` ends with all places of
      // this frame at their final costs. A loop of epsilon arcs must not have a negative weight in
      // total, or this never settles.
      for (bool isBetter = true; isBetter;) {
        isBetter = false;
        here.clear();
        for (const auto& [key, place] : places_) {
          if (std::get<0>(key) == frame) here.push_back(key);
        }
        for (const Key& key : here) {
          for (const fst::FSTArc& arc : states_.at(std::get<1>(key)).EpsilonArcs()) {
            isBetter |= Improve(key, frame, arc, places_.at(key).cost + arc.weight);
          }
        }
      }
      for (const Key& key : here) {
        for (const fst::FSTArc& arc : states_.at(std::get<1>(key)).OtherArcs()) {
          Say(key, frame, arc);
        }
      }
    }
  }

  // All ways to say the units of an arc from a frame on.
  void Say(const Key& from, std::uint32_t begin, const fst::FSTArc& arc) {
    const auto units = dictionary_[arc.input].units();
    std::vector<std::int64_t> costs(units.size() + 1, kNoWay);  // by the number of units begun
    costs[0] = places_.at(from).cost + arc.weight;
    for (std::uint32_t frame = begin; frame < scores_.size(); ++frame) {
      // All frames of a step take the scores of its first one: with 3 frames per step, frames 3 to
      // 5 use row 3.
      const auto& row = scores_[frame - frame % framesPerStep_];
      // Goes downwards, so that costs[k - 1] is still that of the frame before and each unit takes
      // at least one frame. From cost 0, when units a and b score 5 and 1, then 2 and 3, the first
      // frame gives 5 for a; the second gives 7 for a alone and 5 + 3 = 8 for both.
      for (std::size_t k = units.size(); k > 0; --k) {
        const std::int64_t before = k > 1 || frame == begin ? costs[k - 1] : kNoWay;
        costs[k] = std::min(before, costs[k]);
        // Scores may be negative; added to kNoWay, they would make an impossible way look
        // possible.
        if (costs[k] < kNoWay) costs[k] += static_cast<std::int16_t>(row[units[k - 1]]);
      }
      if ((frame + 1) % framesPerStep_ == 0 && costs.back() < kNoWay) {
        Improve(from, frame + 1, arc, costs.back());
      }
    }
  }

  const HMMDict& dictionary_;
  const MatrixScores::Matrix& scores_;
  std::uint32_t framesPerStep_;
  const std::vector<ReferenceWord>* words_;
  std::map<fst::StateId, fst::FSTState> states_;
  std::map<Key, Place> places_;
};

}  // namespace

ReferencePath FindBestPath(fst::FST& network, const HMMDict& dictionary,
                           const MatrixScores::Matrix& scores, std::uint32_t framesPerStep) {
  return Reference(network, dictionary, scores, framesPerStep, nullptr).Best();
}

// Gives kNoWay when no way says exactly these words.
std::int64_t FindCostOf(fst::FST& network, const HMMDict& dictionary,
                        const MatrixScores::Matrix& scores, const std::vector<ReferenceWord>& words,
                        std::uint32_t framesPerStep) {
  return Reference(network, dictionary, scores, framesPerStep, &words).Best().cost;
}

}  // namespace tessal::testing
