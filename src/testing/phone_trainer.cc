#include "testing/phone_trainer.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "testing/in_parallel.h"

namespace tessal::testing {
namespace {

constexpr double kFewestVectors = 12;  // that a component stands for
// Of the variance of all vectors. New speakers lie outside of what a component has seen.
constexpr double kLeastVariance = 0.2;

constexpr std::size_t kPlainComponents = 8;  // of phones while words are fitted
constexpr std::size_t kNbrParts = 64;        // of the states, for threads
constexpr std::size_t kFewestTimes = 10;     // that a phone was heard between the same neighbours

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
    leastVariance_[i] = std::max(kLeastVariance * (all.squares[i] / all.count - mean * mean), 4.0);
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
  for (std::size_t state = 0; state < mixtures_.size(); ++state) Split(state);
}

void MixtureEstimator::Split(std::size_t state) {
  Mixture& mixture = mixtures_[state];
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
  utterance.vectors.push_back(std::move(vectors));
  std::vector<Node>& nodes = utterance.nodes;
  const auto add = [&nodes](std::size_t state, std::vector<std::uint16_t> before, Sound sound) {
    const auto number = static_cast<std::uint16_t>(state);
    nodes.push_back({number, number, std::move(before), sound});
    return static_cast<std::uint16_t>(nodes.size() - 1);
  };
  std::vector<std::uint16_t> ends = {kBegin};
  const auto addPause = [&] { ends.push_back(add(0, ends, {})); };
  for (const Word& word : words) {
    addPause();
    std::vector<std::uint16_t> wordEnds;
    for (const Phones& phones : word) {
      std::vector<std::uint16_t> before = ends;
      const auto at = [&phones](std::size_t i) {
        return static_cast<std::uint16_t>(i < phones.size() ? 1 + phones[i] : 0);
      };
      for (std::size_t i = 0; i < phones.size(); ++i) {
        for (std::size_t state = 0; state < kStates; ++state) {
          before = {add(1 + kStates * phones[i] + state, std::move(before),
                        {at(i), at(i - 1), at(i + 1)})};
          if (&phones == &word.front()) utterance.firstGuess.push_back(before.front());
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

void PhoneTrainer::AddNoisy(std::vector<std::uint8_t> vectors) {
  utterances_.back().vectors.push_back(std::move(vectors));
}

// Words fill the time between the first and the last loud vector evenly. The loudness is the third
// last value; the last two are its changes.
void PhoneTrainer::Divide(Utterance& utterance) const {
  const std::size_t size = utterance.vectors[0].size() / nbrDims_;
  const std::size_t energy = nbrDims_ - 3;
  std::vector<std::uint8_t> levels;
  for (std::size_t i = 0; i < size; ++i) levels.push_back(VectorOf(utterance, i)[energy]);
  utterance.path.assign(size, 0);
  if (size == 0) return;
  const auto [least, most] = std::ranges::minmax(levels);
  const auto isLoud = [middle = (least + most) / 2](std::uint8_t level) { return level >= middle; };
  const auto begin =
      static_cast<std::size_t>(std::ranges::find_if(levels, isLoud) - levels.begin());
  std::size_t end = size;
  while (!isLoud(levels[end - 1])) --end;
  for (std::size_t i = begin; i < end; ++i) {
    utterance.path[i] =
        utterance.firstGuess[(i - begin) * utterance.firstGuess.size() / (end - begin)];
  }
}

void PhoneTrainer::Align(Utterance& utterance) const {
  const std::vector<Node>& nodes = utterance.nodes;
  const std::size_t size = utterance.vectors[0].size() / nbrDims_;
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
  utterance.path.clear();
  std::uint16_t node = utterance.lastNodes.front();
  for (const std::uint16_t last : utterance.lastNodes) {
    if (costs[last] < costs[node]) node = last;
  }
  if (size == 0 || costs[node] == kNever) return;
  utterance.path.resize(size);
  for (std::size_t i = size; i-- > 0;) {
    utterance.path[i] = node;
    node = from[i * nodes.size() + node];
  }
}

// The states of phones anywhere, from clean vectors.
void PhoneTrainer::Estimate() {
  // Each thread has states of its own, so that nobody waits for another.
  InParallel(kNbrParts, [this](std::size_t part) {
    for (const Utterance& utterance : utterances_) {
      for (std::size_t i = 0; i < utterance.path.size(); ++i) {
        const std::uint16_t state = utterance.nodes[utterance.path[i]].state;
        if (state % kNbrParts == part) mixtures_.Add(state, VectorOf(utterance, i));
      }
    }
  });
  mixtures_.Update();
}

// All states, from all vectors.
void PhoneTrainer::EstimateAll() {
  InParallel(kNbrParts, [this](std::size_t part) {
    const auto add = [&](std::uint16_t state, std::span<const std::uint8_t> vector) {
      if (state % kNbrParts == part) mixtures_.Add(state, vector);
    };
    for (const Utterance& utterance : utterances_) {
      if (utterance.path.empty()) continue;
      for (std::span<const std::uint8_t> vectors : utterance.vectors) {
        // From the end, which is the same. Noise may seem to be speech long before the words.
        for (std::size_t left = utterance.path.size(); !vectors.empty(); left -= left != 0) {
          const Node& node = utterance.nodes[left != 0 ? utterance.path[left - 1] : 0];
          const auto vector = vectors.last(nbrDims_);
          add(node.state, vector);
          if (node.ownState != node.state) add(node.ownState, vector);
          vectors = vectors.first(vectors.size() - nbrDims_);
        }
      }
    }
  });
  mixtures_.Update();
}

void PhoneTrainer::TrainPhones() {
  for (Utterance& utterance : utterances_) Divide(utterance);
  Estimate();
  // Rooms have many sounds. If the pause had only one, the first and last phones would take them.
  for (std::size_t n = 1; n < kPlainComponents; n *= 2) {
    mixtures_.Split(0);
    for (int round = 0; round < 3; ++round) Estimate();
  }
  for (std::size_t n = 1; n <= kPlainComponents; n *= 2) {
    for (std::size_t state = 1; n != 1 && state < nbrPlainStates_; ++state) mixtures_.Split(state);
    for (int round = 0; round < (n == 1 ? 6 : 3); ++round) {
      InParallel(utterances_.size(), [this](std::size_t i) { Align(utterances_[i]); });
      Estimate();
    }
  }
}

void PhoneTrainer::FindSounds() {
  std::map<Sound, std::size_t> counts;
  for (const Utterance& utterance : utterances_) {
    std::uint16_t last = kBegin;
    for (const std::uint16_t number : utterance.path) {
      const Node& node = utterance.nodes[number];
      if (number != last && node.state % kStates == 1) ++counts[node.sound];
      last = number;
    }
  }
  std::size_t nbrStates = nbrPlainStates_;
  for (const auto& [sound, count] : counts) {
    if (count < kFewestTimes) continue;
    firstStates_[sound] = static_cast<std::uint16_t>(nbrStates);
    nbrStates += kStates;
  }
  for (Utterance& utterance : utterances_) {
    for (Node& node : utterance.nodes) {
      const auto own = firstStates_.find(node.sound);
      if (own == firstStates_.end()) continue;
      node.ownState = static_cast<std::uint16_t>(own->second + (node.state - 1) % kStates);
    }
  }
  mixtures_ = MixtureEstimator(nbrStates, nbrDims_);
}

void PhoneTrainer::Train(std::size_t nbrComponents) {
  TrainPhones();
  refused_.clear();
  for (const Utterance& utterance : utterances_) {
    if (utterance.path.empty()) refused_.push_back(utterance.name);
  }
  FindSounds();
  EstimateAll();
  for (std::size_t n = 2; n <= nbrComponents; n *= 2) {
    mixtures_.Split();
    for (int round = 0; round < 4; ++round) EstimateAll();
  }
}

// Every state of every phone has a tree, which knows the neighbours whose presence changes it:
//
//   left is a?  yes: right is b?  yes: the states of "a-phone-b"
//                                 no:  ...  the phone anywhere
//   no: left is c?  ...
//
// The other symbols have one unit each, whatever stands beside them.
PhoneticTree PhoneTrainer::MakeTree(std::uint16_t nbrPhones, std::uint16_t firstState,
                                    std::uint16_t anySpeech) {
  const auto pause = static_cast<PhoneId>(nbrPhones + 1);
  const auto nbrSymbols = static_cast<PhoneId>(nbrPhones + 3);
  // "Is it phone n?", then "does the word begin here?" and "does it end?".
  const auto nbrQuestions = static_cast<std::uint16_t>(nbrPhones + 2);
  treesPerPhone_.assign(nbrSymbols, 1);
  std::fill_n(treesPerPhone_.begin() + 1, nbrPhones, std::uint8_t{kStates});
  answers_.assign((nbrSymbols + std::size_t{1}) * nbrQuestions, 0);
  for (std::size_t i = 0; i < nbrPhones; ++i) answers_[(i + 1) * nbrQuestions + i] = 1;
  roots_.clear();
  nodes_.clear();
  const auto addLeaf = [&](std::size_t state) {
    nodes_.push_back({-128, 0, static_cast<std::uint16_t>(state), 1, 0});
  };
  // "Yes" leads to the next node, "no" past that.
  const auto ask = [&](std::int8_t side, std::uint16_t neighbour) {
    const int question = neighbour != 0 ? neighbour - 1 : nbrPhones + (side > 0);
    nodes_.push_back(
        {neighbour != 0 ? side : std::int8_t{0}, 0, static_cast<std::uint16_t>(question), 2, 1});
  };
  const auto addSymbol = [&](std::size_t state) {
    roots_.insert(roots_.end(), kStates, static_cast<std::uint32_t>(nodes_.size()));
    addLeaf(state);
  };
  addSymbol(firstState);
  for (std::uint16_t phone = 1; phone < pause; ++phone) {
    const auto begin = firstStates_.lower_bound({phone, 0, 0});
    const auto end = firstStates_.lower_bound({static_cast<std::uint16_t>(phone + 1), 0, 0});
    for (std::size_t i = 0; i < kStates; ++i) {
      const std::size_t anywhere = firstState + 1 + kStates * (phone - 1u) + i;
      roots_.push_back(static_cast<std::uint32_t>(nodes_.size()));
      for (auto sound = begin; sound != end;) {
        const std::uint16_t left = sound->first.left;
        const std::size_t question = nodes_.size();
        ask(-1, left);
        for (; sound != end && sound->first.left == left; ++sound) {
          ask(1, sound->first.right);
          addLeaf(firstState + sound->second + i);
        }
        addLeaf(anywhere);
        nodes_[question].no = static_cast<std::uint16_t>(nodes_.size() - question);
      }
      addLeaf(anywhere);
    }
  }
  addSymbol(firstState);
  addSymbol(anySpeech);
  PhoneticTree tree;
  tree.nbrPhones = tree.pausePhone = pause;
  tree.nbrQuestions = nbrQuestions;
  tree.nbrRootsPerPhone = kStates;
  tree.anyPhone = nbrSymbols;
  tree.treesPerPhone = treesPerPhone_;
  tree.answers = answers_;
  tree.roots = roots_;
  tree.nodes = nodes_;
  return tree;
}

void PhoneTrainer::FillIn(ModelSpec& spec) {
  mixtures_.FillIn(spec);
  // Scores of their own: the pause, something to compare words with, and any speech.
  enum : std::uint16_t { kPause, kReference, kAnySpeech, kNbrGroupStates };
  // How much worse than the best phones words may be that count as being in a grammar. Of commands
  // that were, 95 % do so with 10, and of others 6 %; with 16, all and 40 %. Pauses are allowed
  // nothing: a long one would speak for the word beside it.
  constexpr std::int16_t kMargin = 10;
  // Any speech stands beside words, and must be worse than a word that was said. It also takes the
  // silence behind a word, which would else make the word longer, or another one.
  constexpr std::int16_t kAnySpeechMargin = 35;
  const auto nbrStates = static_cast<std::uint16_t>(spec.nbrDirectStates);
  const std::uint16_t pauseState = kNbrGroupStates;
  // The states of phones anywhere stand for all others, which are too many to be scored each time.
  std::vector<std::uint16_t> speech(nbrPlainStates_ - 1);
  std::iota(speech.begin(), speech.end(), static_cast<std::uint16_t>(pauseState + 1));
  spec.groups = {{pauseState}, speech};
  spec.groupStates = {{{.group = 0}},
                      {{.group = 0}, {.group = 1, .offset = kMargin}},
                      {{.group = 0}, {.group = 1, .offset = kAnySpeechMargin}}};
  spec.silenceState = spec.userWordBoundaryState = kPause;
  spec.referenceState = spec.garbageState = kReference;
  spec.anySpeechState = kAnySpeech;
  spec.adaptedStates = {0, nbrStates};
  // Words and spelled letters that hardly last would fit anywhere.
  spec.wordPenalty = spec.secondWordPenalty = 200;

  // Phone 0 stands where there is no phone.
  const auto nbrPhones = static_cast<PhoneId>(spec.phones.size());
  spec.phones.insert(spec.phones.begin(), "~");
  spec.phones.emplace_back("#");
  spec.AddWakeUpSymbols();
  spec.tree = MakeTree(nbrPhones, kNbrGroupStates, kAnySpeech);

  spec.phoneLoop.boundaryState = pauseState;
  // Any phones fit better than the right word does. So that it counts as speech, each of them costs
  // something: 97 % of commands do so then, without it 84 %, and of other words 11 %.
  spec.phoneLoop.entryPenalty = 60;
  spec.phoneLoop.groups.emplace_back();
  for (PhoneId phone = 1; phone <= nbrPhones; ++phone) {
    spec.wordPhones.push_back(phone);
    spec.phoneLoop.groups[0].push_back({phone});
  }
}

}  // namespace tessal::testing
