#include "testing/phone_trainer.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <numeric>
#include <thread>

namespace tessal::testing {
namespace {

constexpr double kFewestVectors = 12;  // that a component stands for

}  // namespace

MixtureEstimator::MixtureEstimator(std::size_t nbrStates, std::size_t nbrDims)
    : nbrDims_(nbrDims), mixtures_(nbrStates), leastVariance_(nbrDims, 1) {
  for (Mixture& mixture : mixtures_) {
    Component& component = mixture.emplace_back();
    component.mean.assign(nbrDims, 0);
    component.precision.assign(nbrDims, 1);
    component.sums.assign(nbrDims, 0);
    component.squares.assign(nbrDims, 0);
  }
}

MixtureEstimator::Match MixtureEstimator::Nearest(const Mixture& mixture,
                                                  std::span<const std::uint8_t> vector) {
  Match best = {0, std::numeric_limits<float>::infinity()};
  for (std::size_t c = 0; c < mixture.size(); ++c) {
    const Component& component = mixture[c];
    // Several sums at once: the processor needn't wait for the last addition.
    float sums[4] = {component.constant, 0, 0, 0};
    for (std::size_t i = 0; i < vector.size(); ++i) {
      const float difference = static_cast<float>(vector[i]) - component.mean[i];
      sums[i % 4] += difference * difference * component.precision[i];
    }
    const float cost = (sums[0] + sums[1]) + (sums[2] + sums[3]);
    if (cost < best.cost) best = {c, cost};
  }
  return best;
}

void MixtureEstimator::Add(std::size_t state, std::span<const std::uint8_t> vector) {
  Mixture& mixture = mixtures_[state];
  Component& component = mixture[mixture.size() == 1 ? 0 : Nearest(mixture, vector).component];
  ++component.count;
  for (std::size_t i = 0; i < nbrDims_; ++i) {
    component.sums[i] += vector[i];
    component.squares[i] += vector[i] * vector[i];
  }
}

void MixtureEstimator::Describe(Component& component, const Component& vectors) const {
  double logVariance = 0;
  for (std::size_t i = 0; i < nbrDims_; ++i) {
    const double mean = vectors.sums[i] / vectors.count;
    const double variance =
        std::max(vectors.squares[i] / vectors.count - mean * mean, leastVariance_[i]);
    component.mean[i] = static_cast<float>(mean);
    component.precision[i] = static_cast<float>(0.5 / variance);
    logVariance += std::log(variance);
  }
  component.constant = static_cast<float>(logVariance / 2 - std::log(component.share));
}

void MixtureEstimator::Update() {
  Component all;
  all.sums.assign(nbrDims_, 0);
  all.squares.assign(nbrDims_, 0);
  for (const Mixture& mixture : mixtures_) {
    for (const Component& component : mixture) {
      all.count += component.count;
      for (std::size_t i = 0; i < nbrDims_; ++i) {
        all.sums[i] += component.sums[i];
        all.squares[i] += component.squares[i];
      }
    }
  }
  if (all.count == 0) return;
  for (std::size_t i = 0; i < nbrDims_; ++i) {
    const double mean = all.sums[i] / all.count;
    leastVariance_[i] = std::max(0.02 * (all.squares[i] / all.count - mean * mean), 4.0);
  }
  for (Mixture& mixture : mixtures_) {
    std::ranges::sort(mixture, std::ranges::greater(), &Component::count);
    while (mixture.size() > 1 && mixture.back().count < kFewestVectors) mixture.pop_back();
    double count = 0;
    for (const Component& component : mixture) count += component.count;
    for (Component& component : mixture) {
      component.share = count == 0 ? 1 : component.count / count;
      Describe(component, component.count < kFewestVectors ? all : component);
      component.count = 0;
      std::ranges::fill(component.sums, 0);
      std::ranges::fill(component.squares, 0);
    }
  }
}

void MixtureEstimator::Split() {
  for (Mixture& mixture : mixtures_) {
    const std::size_t size = mixture.size();
    for (std::size_t c = 0; c < size; ++c) {
      Component other = mixture[c];
      for (std::size_t i = 0; i < nbrDims_; ++i) {
        const float step = 0.2F / std::sqrt(2 * other.precision[i]);
        mixture[c].mean[i] -= step;
        other.mean[i] += step;
      }
      mixture.push_back(std::move(other));
    }
  }
}

void MixtureEstimator::FillIn(ModelSpec& spec) {
  counts_.clear();
  means_.clear();
  varianceCodes_.clear();
  weights_.clear();
  for (const Mixture& mixture : mixtures_) {
    counts_.push_back(static_cast<std::uint8_t>(mixture.size()));
    for (const Component& component : mixture) {
      for (std::size_t i = 0; i < nbrDims_; ++i) {
        means_.push_back(static_cast<std::uint8_t>(std::lround(component.mean[i])));
        varianceCodes_.push_back(VarianceCode(0.5 / component.precision[i]));
      }
      const double weight = -4 * std::log2(component.share);
      weights_.push_back(static_cast<std::uint8_t>(std::min(std::lround(weight), 255L)));
    }
  }
  spec.type = 1;
  spec.scoreShift = 1;
  spec.featureDim = static_cast<std::uint32_t>(nbrDims_);
  spec.nbrDirectStates = static_cast<std::uint32_t>(mixtures_.size());
  spec.componentCounts = counts_;
  spec.means = means_;
  spec.varianceCodes = varianceCodes_;
  spec.weights = weights_;
}

void PhoneTrainer::Add(std::string name, std::vector<std::uint8_t> vectors,
                       std::vector<Word> words) {
  Utterance utterance;
  utterance.name = std::move(name);
  utterance.vectors = std::move(vectors);
  std::vector<Node>& nodes = utterance.nodes;
  const auto add = [&nodes](std::size_t state, std::vector<std::uint16_t> before) {
    nodes.push_back({static_cast<std::uint16_t>(state), std::move(before)});
    return static_cast<std::uint16_t>(nodes.size() - 1);
  };
  std::vector<std::uint16_t> ends = {kBegin};
  const auto addPause = [&] { ends.push_back(add(0, ends)); };
  for (const Word& word : words) {
    addPause();
    std::vector<std::uint16_t> wordEnds;
    for (const Phones& phones : word) {
      std::vector<std::uint16_t> before = ends;
      for (const std::size_t phone : phones) {
        for (std::size_t i = 0; i < kStates; ++i) {
          const std::size_t state = 1 + kStates * phone + i;
          before = {add(state, std::move(before))};
          if (&phones == &word.front()) {
            utterance.firstGuess.push_back(static_cast<std::uint16_t>(state));
          }
        }
      }
      wordEnds.push_back(before.front());
    }
    ends = std::move(wordEnds);
  }
  addPause();
  utterance.lastNodes = std::move(ends);
  utterances_.push_back(std::move(utterance));
}

// Words fill the time between the first and the last loud vector evenly. The loudness is the third
// last value; the last two are its changes.
void PhoneTrainer::Divide(Utterance& utterance) const {
  const std::size_t size = utterance.vectors.size() / nbrDims_;
  const std::size_t energy = nbrDims_ - 3;
  std::vector<std::uint8_t> levels;
  for (std::size_t i = 0; i < size; ++i) levels.push_back(VectorOf(utterance, i)[energy]);
  utterance.states.assign(size, 0);
  if (size == 0) return;
  const auto [least, most] = std::ranges::minmax(levels);
  const auto isLoud = [middle = (least + most) / 2](std::uint8_t level) { return level >= middle; };
  const auto begin =
      static_cast<std::size_t>(std::ranges::find_if(levels, isLoud) - levels.begin());
  std::size_t end = size;
  while (!isLoud(levels[end - 1])) --end;
  for (std::size_t i = begin; i < end; ++i) {
    utterance.states[i] =
        utterance.firstGuess[(i - begin) * utterance.firstGuess.size() / (end - begin)];
  }
}

void PhoneTrainer::Align(Utterance& utterance) const {
  const std::vector<Node>& nodes = utterance.nodes;
  const std::size_t size = utterance.vectors.size() / nbrDims_;
  constexpr float kNever = std::numeric_limits<float>::infinity();
  std::vector<float> costs(nodes.size(), kNever), next(nodes.size());
  std::vector<std::uint16_t> from(size * nodes.size());
  std::vector<float> stateCosts;
  for (std::size_t i = 0; i < size; ++i) {
    stateCosts.assign(stateCosts.size(), -1);
    for (std::size_t n = 0; n < nodes.size(); ++n) {
      float best = costs[n];
      std::uint16_t before = static_cast<std::uint16_t>(n);
      for (const std::uint16_t other : nodes[n].before) {
        const float cost = other != kBegin ? costs[other] : i == 0 ? 0 : kNever;
        if (cost < best) {
          best = cost;
          before = other;
        }
      }
      from[i * nodes.size() + n] = before;
      const std::uint16_t state = nodes[n].state;
      if (stateCosts.size() <= state) stateCosts.resize(state + 1u, -1);
      if (best != kNever && stateCosts[state] < 0) {
        // Costs may be negative, so they are shifted.
        stateCosts[state] = 1000 + mixtures_.GetCost(state, VectorOf(utterance, i));
      }
      next[n] = best == kNever ? kNever : best + stateCosts[state];
    }
    costs.swap(next);
  }
  utterance.states.clear();
  std::uint16_t node = utterance.lastNodes.front();
  for (const std::uint16_t last : utterance.lastNodes) {
    if (costs[last] < costs[node]) node = last;
  }
  if (size == 0 || costs[node] == kNever) return;
  utterance.states.resize(size);
  for (std::size_t i = size; i-- > 0;) {
    utterance.states[i] = nodes[node].state;
    node = from[i * nodes.size() + node];
  }
}

void PhoneTrainer::Estimate() {
  for (const Utterance& utterance : utterances_) {
    for (std::size_t i = 0; i < utterance.states.size(); ++i) {
      mixtures_.Add(utterance.states[i], VectorOf(utterance, i));
    }
  }
  mixtures_.Update();
}

void PhoneTrainer::Train(std::size_t nbrComponents) {
  for (Utterance& utterance : utterances_) Divide(utterance);
  Estimate();
  for (std::size_t n = 1; n <= nbrComponents; n *= 2) {
    for (int round = 0; round < (n == 1 ? 6 : 3); ++round) {
      std::atomic<std::size_t> nextUtterance = 0;
      std::vector<std::jthread> threads;
      for (unsigned i = std::max(std::thread::hardware_concurrency(), 1u); i > 0; --i) {
        threads.emplace_back([&] {
          for (std::size_t at; (at = nextUtterance++) < utterances_.size();) Align(utterances_[at]);
        });
      }
      threads.clear();
      Estimate();
    }
    if (2 * n <= nbrComponents) mixtures_.Split();
  }
  refused_.clear();
  for (const Utterance& utterance : utterances_) {
    if (utterance.states.empty()) refused_.push_back(utterance.name);
  }
}

void PhoneTrainer::FillIn(ModelSpec& spec) {
  mixtures_.FillIn(spec);
  // Scores of their own: the pause, any speech, and the same as something to compare words with.
  enum : std::uint16_t { kPause, kReference, kGarbage, kAnySpeech, kNbrGroupStates };
  // How much worse than the best phones words may be that count as being in a grammar. Of commands
  // that were, 95 % do so with 9, and of others 6 %; with 16, all and 40 %.
  constexpr std::int16_t kMargin = 9;
  // Any speech stands beside words, and must be worse than a word that was said. It also takes the
  // silence behind a word, which would else make the word longer, or another one.
  constexpr std::int16_t kAnySpeechMargin = 35;
  const auto nbrStates = static_cast<std::uint16_t>(spec.nbrDirectStates);
  std::vector<std::uint16_t> all(nbrStates);
  std::iota(all.begin(), all.end(), std::uint16_t{kNbrGroupStates});
  const std::vector<std::uint16_t> speech(all.begin() + 1, all.end());
  spec.groups = {{all[0]}, all, speech};
  spec.groupStates = {{{.group = 0}},
                      {{.group = 1, .offset = kMargin}},
                      {{.group = 2, .offset = kMargin}},
                      {{.group = 0}, {.group = 2, .offset = kAnySpeechMargin}}};
  spec.silenceState = spec.userWordBoundaryState = kPause;
  spec.referenceState = kReference;
  spec.garbageState = kGarbage;
  spec.anySpeechState = kAnySpeech;
  spec.adaptedStates = {0, nbrStates};
  // Words and spelled letters that hardly last would fit anywhere.
  spec.wordPenalty = spec.secondWordPenalty = 200;

  // Phone 0 stands where there is no phone.
  const auto nbrPhones = static_cast<PhoneId>(spec.phones.size());
  spec.phones.insert(spec.phones.begin(), "~");
  spec.phones.emplace_back("#");
  spec.AddWakeUpSymbols();
  const auto pause = static_cast<PhoneId>(nbrPhones + 1);
  const auto nbrSymbols = static_cast<PhoneId>(spec.phones.size());

  // Every state of every phone is a unit of its own, whatever stands beside it. The other symbols
  // have one unit each.
  treesPerPhone_.assign(nbrSymbols, 1);
  std::fill_n(treesPerPhone_.begin() + 1, nbrPhones, std::uint8_t{kStates});
  answers_.assign((nbrSymbols + 1U) * 2, 0);
  roots_.clear();
  leaves_.clear();
  const auto addLeaf = [this](std::uint16_t unit) {
    leaves_.push_back({-128, 0, unit, 1, 0});
    return static_cast<std::uint32_t>(leaves_.size() - 1);
  };
  const auto addSymbol = [&](std::uint16_t unit) {
    roots_.insert(roots_.end(), kStates, addLeaf(unit));
  };
  addSymbol(all[0]);
  for (std::size_t i = 0; i < kStates * nbrPhones; ++i) roots_.push_back(addLeaf(all[1 + i]));
  addSymbol(all[0]);
  addSymbol(kAnySpeech);
  PhoneticTree tree;
  tree.nbrPhones = tree.pausePhone = pause;
  tree.nbrQuestions = 2;
  tree.nbrRootsPerPhone = kStates;
  tree.anyPhone = nbrSymbols;
  tree.treesPerPhone = treesPerPhone_;
  tree.answers = answers_;
  tree.roots = roots_;
  tree.nodes = leaves_;
  spec.tree = tree;

  spec.unitGroups.boundaryState = all[0];
  spec.unitGroups.groups.emplace_back();
  for (PhoneId phone = 1; phone < pause; ++phone) {
    spec.unitTable600.push_back(phone);
    spec.unitGroups.groups[0].push_back({phone});
  }
}

}  // namespace tessal::testing
