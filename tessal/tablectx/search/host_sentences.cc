#include "tessal/tablectx/search/host_sentences.h"

#include <algorithm>
#include <utility>

#include "tessal/tablectx/search/overlap_cost.h"

namespace tessal {

HostSentences::HostSentences(GrammarSteps& grammar, std::vector<Word> heard,
                             std::span<const fst::Label> slotLabels, const ChainCosts& costs)
    : words(std::move(heard)), leastCost(costs.GetLeast()) {
  FindStates(grammar, slotLabels);
  FindCosts(costs);
  FindSteps();
  FindPlaces();
}

std::uint32_t HostSentences::FindNext(StateIndex state, std::uint32_t word) const {
  const auto first = next.begin() + states[state].firstNext;
  const auto end = next.begin() + states[state].endNext;
  return static_cast<std::uint32_t>(std::ranges::lower_bound(first, end, word, {}, &Next::word) -
                                    next.begin());
}

std::uint32_t HostSentences::FindWordBehind(std::int64_t frame) const {
  const auto startOf = [](const Word& word) { return std::int64_t{word.item->word->startFrame}; };
  return static_cast<std::uint32_t>(
      std::ranges::upper_bound(words.begin() + 1, words.end(), frame, {}, startOf) - words.begin());
}

// The states in which the grammar may be before some word. Where a slot is, any row may fill it at
// any time.
void HostSentences::FindStates(GrammarSteps& grammar, std::span<const fst::Label> slotLabels) {
  const auto reach = [&](fst::StateId id, std::uint32_t firstWord) {
    const auto [known, isNew] = indexes_.emplace(id, static_cast<StateIndex>(states.size()));
    if (isNew) states.push_back({&grammar.Get(id), firstWord});
    return known->second;
  };
  std::uint32_t nbrFilled = 0;
  const auto fillSlots = [&] {
    for (; nbrFilled != states.size(); ++nbrFilled) {
      for (const fst::Label label : slotLabels) {
        const auto found = states[nbrFilled].grammar->FindSteps(label);
        if (found.empty()) continue;
        Slot& slot = slots[label];
        Slot::Entrance& entrance = slot.entrances.emplace_back(nbrFilled);
        states[nbrFilled].hasSlot = true;
        for (const GrammarSteps::Step& step : found) {
          const StateIndex target = reach(step.target, states[nbrFilled].firstWord);
          entrance.steps.push_back({target, step.cost, step.markers});
          if (std::ranges::count(slot.targets, target) == 0) slot.targets.push_back(target);
        }
      }
    }
  };
  reach(grammar.GetInitialState(), 1);
  fillSlots();
  for (std::uint32_t word = 1; word != words.size(); ++word) {
    for (StateIndex i = 0; i != states.size() && states[i].firstWord <= word; ++i) {
      for (const GrammarSteps::Step& step : states[i].grammar->FindSteps(words[word].label)) {
        reach(step.target, word + 1);
      }
    }
    fillSlots();
  }
  for (State& state : states) {
    if (!state.grammar->ends.empty()) state.end = -state.grammar->ends.front().cost;
  }
}

void HostSentences::FindCosts(const ChainCosts& costs) {
  for (std::uint32_t i = 0; i != words.size(); ++i) {
    Word& word = words[i];
    word.costToEnd = costs.Between(*word.item, costs.end());
    word.firstFree = std::max(i + 1, FindWordBehind(costs.FindLastFrame(*word.item)));
    word.firstCost = static_cast<std::uint32_t>(costsBetween.size());
    for (std::uint32_t k = i + 1; k != word.firstFree; ++k) {
      costsBetween.push_back(costs.Between(*word.item, *words[k].item));
    }
  }
}

void HostSentences::FindSteps() {
  taken.push_back({0, 0});
  for (State& state : states) {
    state.firstNext = static_cast<std::uint32_t>(next.size());
    for (std::uint32_t word = state.firstWord; word != words.size(); ++word) {
      const auto found = state.grammar->FindSteps(words[word].label);
      if (found.empty()) continue;
      const auto firstStep = static_cast<std::uint32_t>(steps.size());
      for (const GrammarSteps::Step& step : found) {
        const StateIndex target = indexes_.find(step.target)->second;
        steps.push_back({target, step.cost, step.markers});
        taken.push_back({word, target});
      }
      next.push_back({word, firstStep, static_cast<std::uint32_t>(steps.size())});
    }
    state.endNext = static_cast<std::uint32_t>(next.size());
    next.push_back({kNoWord});
  }
  std::ranges::sort(taken);
  taken.erase(std::unique(taken.begin(), taken.end()), taken.end());
}

void HostSentences::FindPlaces() {
  for (std::uint32_t i = 0; i != taken.size(); ++i) {
    words[taken[i].word].endTaken = i + 1;
  }
  for (std::uint32_t i = 1; i < words.size(); ++i) {
    words[i].firstTaken = words[i - 1].endTaken;
    words[i].endTaken = std::max(words[i].firstTaken, words[i].endTaken);
  }
  std::vector<std::pair<std::uint32_t, std::uint32_t>> byWord;
  for (std::uint32_t i = 0; i != next.size(); ++i) {
    if (next[i].word == kNoWord) continue;
    byWord.emplace_back(next[i].word, i);
    for (std::uint32_t k = next[i].firstStep; k != next[i].endStep; ++k) {
      const Word& word = words[next[i].word];
      steps[k].taken = static_cast<std::uint32_t>(
          std::ranges::lower_bound(taken.begin() + word.firstTaken, taken.begin() + word.endTaken,
                                   steps[k].target, {}, &Taken::state) -
          taken.begin());
    }
  }
  std::ranges::sort(byWord);
  for (const auto& [word, place] : byWord) {
    if (words[word].endPlace == 0)
      words[word].firstPlace = static_cast<std::uint32_t>(places.size());
    places.push_back(place);
    words[word].endPlace = static_cast<std::uint32_t>(places.size());
  }
  for (Taken& each : taken) {
    each.firstNext = FindNext(each.state, each.word + 1);
    each.firstFree = FindNext(each.state, words[each.word].firstFree);
  }
}

}  // namespace tessal
