#include "tessal/authoring/phone_trainer.h"

#include <algorithm>
#include <bit>
#include <boost/container/small_vector.hpp>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>

#include "tessal/authoring/in_parallel.h"

namespace tessal::authoring {
namespace {

// Front ends make features of about this variance.
constexpr float kVariance = 2000;
// New speakers lie outside of what a component has seen.
constexpr double kLeastVariance = 0.2 * kVariance;
constexpr double kFewestVectors = 12;  // that a component stands for
// Sums that grow side by side, in vector registers. A number for all machines: it says in which
// order values are added up, and so decides what the model is.
constexpr std::size_t kLanes = 8;
constexpr std::size_t InLanes(std::size_t nbr) { return (nbr + kLanes - 1) / kLanes * kLanes; }

constexpr std::uint16_t kDims = 39;  // 12 cepstra, how they change, how that changes; energies
constexpr std::size_t kEnergy = 36;  // before its changes
constexpr std::uint8_t kLoud = 100;  // energies of speech are above, those of pauses below

constexpr std::size_t kFewestStates = 3, kMostStates = 6;  // of a phone
constexpr std::size_t kPlainComponents = 8;                // of phones while words are fitted
// Of the pause in the end. With as few as phones have, a longer word that also fits the breath and
// the room wins over the right one: a fifth more errors, in noise and without.
constexpr std::size_t kPauseComponents = 64;
constexpr int kNbrRounds = 4;               // with as many components
constexpr std::size_t kFewestFrames = 160;  // of a phone between the same neighbours
constexpr std::size_t kMostModelStates = 32768;

std::span<const std::uint8_t> FeaturesOf(const std::vector<std::byte>& frame) {
  return {reinterpret_cast<const std::uint8_t*>(frame.data()), kDims};
}

}  // namespace

MixtureEstimator::MixtureEstimator(std::size_t nbrStates, std::size_t nbrDims)
    : mixtures_(nbrStates, Mixture(1)) {
  for (Mixture& mixture : mixtures_) {
    mixture[0].means.assign(InLanes(nbrDims), 128);
    mixture[0].precisions.assign(nbrDims, 0.5F / kVariance);
    mixture[0].precisions.resize(InLanes(nbrDims));
    mixture[0].sums.assign(nbrDims, 0);
    mixture[0].squares.assign(nbrDims, 0);
  }
}

MixtureEstimator::Match MixtureEstimator::Nearest(const Mixture& mixture,
                                                  std::span<const std::uint8_t> vector) {
  boost::container::small_vector<float, 64> features(vector.begin(), vector.end());
  features.resize(InLanes(vector.size()));
  const std::span<const float> x = features;
  Match best = {0, std::numeric_limits<float>::infinity()};
  for (std::size_t c = 0; c < mixture.size(); ++c) {
    const float* const means = mixture[c].means.data();
    const float* const precisions = mixture[c].precisions.data();
    float sums[kLanes] = {};
    for (std::size_t i = 0; i < x.size(); i += kLanes) {
      for (std::size_t lane = 0; lane < kLanes; ++lane) {
        const float difference = x[i + lane] - means[i + lane];
        sums[lane] += difference * difference * precisions[i + lane];
      }
    }
    const float cost = std::accumulate(std::begin(sums), std::end(sums), mixture[c].constant);
    if (cost < best.cost) best = {c, cost};
  }
  return best;
}

void MixtureEstimator::Add(std::size_t state, std::span<const std::uint8_t> vector) {
  Mixture& mixture = mixtures_[state];
  Component& component = mixture[mixture.size() == 1 ? 0 : Nearest(mixture, vector).component];
  ++component.count;
  for (std::size_t i = 0; i < vector.size(); ++i) {
    component.sums[i] += vector[i];
    component.squares[i] += vector[i] * vector[i];
  }
}

void MixtureEstimator::Update() {
  for (Mixture& mixture : mixtures_) {
    std::ranges::sort(mixture, std::ranges::greater(), &Component::count);
    while (mixture.size() > 1 && mixture.back().count < kFewestVectors) mixture.pop_back();
    double count = 0;
    for (const Component& component : mixture) count += component.count;
    if (count == 0) continue;  // nobody said it
    for (Component& component : mixture) {
      double logVariance = 0;
      for (std::size_t i = 0; i < component.sums.size(); ++i) {
        const double mean = component.sums[i] / component.count;
        const double variance =
            std::max(component.squares[i] / component.count - mean * mean, kLeastVariance);
        component.means[i] = static_cast<float>(mean);
        component.precisions[i] = static_cast<float>(0.5 / variance);
        logVariance += std::log(variance);
      }
      component.share = component.count / count;
      component.constant = static_cast<float>(logVariance / 2 - std::log(component.share));
      component.count = 0;
      std::ranges::fill(component.sums, 0);
      std::ranges::fill(component.squares, 0);
    }
  }
}

void MixtureEstimator::Split(std::size_t begin, std::size_t end) {
  for (Mixture& mixture : std::span(mixtures_).subspan(begin, end - begin)) {
    for (std::size_t c = 0, size = mixture.size(); c < size; ++c) {
      Component other = mixture[c];
      for (std::size_t i = 0; i < other.sums.size(); ++i) {
        const float step = 0.2F / std::sqrt(2 * other.precisions[i]);
        mixture[c].means[i] -= step;
        other.means[i] += step;
      }
      mixture.push_back(std::move(other));
    }
  }
}

void MixtureEstimator::FillIn(ModelSpec& spec) {
  for (const Mixture& mixture : mixtures_) {
    counts_.push_back(static_cast<std::uint8_t>(mixture.size()));
    for (const Component& component : mixture) {
      for (std::size_t i = 0; i < component.sums.size(); ++i) {
        means_.push_back(static_cast<std::uint8_t>(std::lround(component.means[i])));
        varianceCodes_.push_back(VarianceCode(0.5 / component.precisions[i]));
      }
      const double weight = -4 * std::log2(component.share);
      weights_.push_back(static_cast<std::uint8_t>(std::min(std::lround(weight), 255L)));
    }
  }
  spec.type = 1;
  spec.scoreShift = 1;
  spec.featureDim = static_cast<std::uint32_t>(means_.size() / weights_.size());
  spec.nbrDirectStates = static_cast<std::uint32_t>(mixtures_.size());
  spec.componentCounts = counts_;
  spec.means = means_;
  spec.varianceCodes = varianceCodes_;
  spec.weights = weights_;
}

ModelSpec MakeUntrainedModel(std::uint32_t samplingFrequency) {
  ModelSpec spec;
  spec.featureDim = kDims;
  spec.frontEnd.samplingFrequency = samplingFrequency;
  spec.frontEnd.frameShift = samplingFrequency * 12 / 1000;
  // The matrix passes on the values that the model uses.
  LdaSpec& matrix = spec.frontEnd.lda.emplace();
  matrix.nbrOutputs = kDims;
  matrix.weights.assign(kDims * (kDims + 1), 0);
  for (std::size_t i = 0; i < kDims; ++i) matrix.weights[i * (kDims + 1) + i] = 1;
  return spec;
}

void PhoneTrainer::Add(std::string name, Frames clean, Frames noisy,
                       const std::vector<Word>& words) {
  utterances_.push_back({std::move(name), std::move(clean), std::move(noisy), words, {}, {}});
}

void PhoneTrainer::MakeNodes(Utterance& utterance) const {
  std::vector<Node>& nodes = utterance.nodes;
  nodes = {{0, 0, 0, {}, {}}};
  std::vector<std::uint16_t> ends = {0};
  const auto add = [&](std::size_t position, std::vector<std::uint16_t> before, Sound sound) {
    const std::size_t state = plainStates_[sound.phone] + position;
    nodes.push_back({state, state, position, std::move(before), sound});
    return static_cast<std::uint16_t>(nodes.size() - 1);
  };
  for (const Word& word : utterance.words) {
    std::vector<std::uint16_t> wordEnds;
    for (const std::string& phones : word) {
      const auto at = [&](std::size_t i) {
        return static_cast<std::uint16_t>(i < phones.size() ? 1 + phones_.find(phones[i]) : 0);
      };
      std::vector<std::uint16_t> before = ends;
      for (std::size_t i = 0; i < phones.size(); ++i) {
        const Sound sound = {at(i), at(i - 1), at(i + 1)};
        for (std::size_t state = 0; state < CountStates(sound.phone); ++state) {
          before = {add(state, std::move(before), sound)};
        }
      }
      wordEnds.push_back(before.front());
    }
    ends = std::move(wordEnds);
    ends.push_back(add(0, ends, {}));
  }
}

// All that is loud belongs to the words, and each of their nodes has as much of it. When pauses had
// their share, too, half as many words again were wrong in the end.
void PhoneTrainer::Guess(Utterance& utterance) {
  std::vector<std::size_t> loud;
  for (std::size_t i = 0; i < utterance.clean.size(); ++i) {
    if (FeaturesOf(utterance.clean[i])[kEnergy] >= kLoud) loud.push_back(i);
  }
  utterance.path.assign(utterance.clean.size(), 0);
  const std::size_t nbrNodes = utterance.nodes.size() - 2;
  for (std::size_t i = 0; i < loud.size(); ++i) {
    utterance.path[loud[i]] = static_cast<std::uint16_t>(1 + i * nbrNodes / loud.size());
  }
}

// Finds the cheapest way from the first node to the last one.
void PhoneTrainer::Align(Utterance& utterance) const {
  const std::vector<Node>& nodes = utterance.nodes;
  constexpr float kNever = std::numeric_limits<float>::infinity();
  std::vector<float> costs(nodes.size(), kNever), next(nodes.size());
  costs[0] = 0;
  std::vector<std::vector<std::uint16_t>> from;  // for each frame, where each node was reached from
  std::vector<float> stateCosts(mixtures_.GetNbrStates());  // which several nodes may have
  for (const std::vector<std::byte>& frame : utterance.clean) {
    std::ranges::fill(stateCosts, kNever);
    from.emplace_back(nodes.size());
    for (std::size_t n = 0; n < nodes.size(); ++n) {
      auto best = static_cast<std::uint16_t>(n);
      for (const std::uint16_t before : nodes[n].before) {
        if (costs[before] < costs[best]) best = before;
      }
      from.back()[n] = best;
      next[n] = costs[best];
      if (next[n] == kNever) continue;
      float& cost = stateCosts[nodes[n].state];
      if (cost == kNever) cost = mixtures_.GetCost(nodes[n].state, FeaturesOf(frame));
      next[n] += cost;
    }
    costs.swap(next);
  }
  utterance.path.clear();
  if (costs.back() == kNever) return;
  utterance.path.resize(from.size());
  auto node = static_cast<std::uint16_t>(nodes.size() - 1);
  for (std::size_t i = from.size(); i-- > 0;) {
    utterance.path[i] = node;
    node = from[i][node];
  }
}

void PhoneTrainer::Estimate(bool withNoisy) {
  std::vector<std::vector<std::span<const std::uint8_t>>> vectors(mixtures_.GetNbrStates());
  const auto add = [&](const Utterance& utterance, const Frames& frames) {
    // Both end at the same time, but noise may seem to be speech long before the words.
    for (std::size_t i = 0; i < frames.size(); ++i) {
      const std::size_t at = i + utterance.path.size();
      const Node& node =
          utterance.nodes[at >= frames.size() ? utterance.path[at - frames.size()] : 0];
      vectors[node.state].push_back(FeaturesOf(frames[i]));
      if (node.ownState != node.state) vectors[node.ownState].push_back(FeaturesOf(frames[i]));
    }
  };
  for (const Utterance& utterance : utterances_) {
    if (utterance.path.empty()) continue;
    add(utterance, utterance.clean);
    if (withNoisy) add(utterance, utterance.noisy);
  }
  InParallel(vectors.size(), [&](std::size_t state) {
    for (const std::span<const std::uint8_t> vector : vectors[state]) mixtures_.Add(state, vector);
  });
  mixtures_.Update();
}

void PhoneTrainer::FitWords(std::size_t nbrComponents, const std::function<void()>& endStep) {
  mixtures_ = MixtureEstimator(plainStates_.back(), kDims);
  for (Utterance& utterance : utterances_) {
    MakeNodes(utterance);
    Guess(utterance);
  }
  Estimate(false);
  // Rooms have many sounds. If the pause had only one, the first and last phones would take them,
  // and a tenth more words be wrong.
  for (std::size_t n = 1; n < nbrComponents; n *= 2) {
    mixtures_.Split(0, 1);
    Estimate(false);
  }
  for (std::size_t n = 1; n <= nbrComponents; n *= 2) {
    if (n != 1) mixtures_.Split(1, plainStates_.back());
    for (int round = 0; round < kNbrRounds; ++round) {
      InParallel(utterances_.size(), [this](std::size_t i) { Align(utterances_[i]); });
      Estimate(false);
    }
    endStep();
  }
}

// Gives each phone a state for every frame that it lasts where people say it quickly. With three
// for all, nearly a third more words were wrong.
void PhoneTrainer::MeasurePhones() {
  std::vector<std::vector<std::size_t>> lengths(phones_.size() + 1, {kFewestStates});
  for (const Utterance& utterance : utterances_) {
    std::vector<std::size_t> frames(utterance.nodes.size());  // of each phone, at its first node
    for (const std::uint16_t node : utterance.path) ++frames[node - utterance.nodes[node].position];
    for (std::size_t i = 0; i < frames.size(); ++i) {
      if (frames[i] != 0) lengths[utterance.nodes[i].sound.phone].push_back(frames[i]);
    }
  }
  plainStates_ = {0, 1};
  for (std::size_t phone = 1; phone <= phones_.size(); ++phone) {
    const auto tenth = lengths[phone].begin() + std::ssize(lengths[phone]) / 10;
    std::ranges::nth_element(lengths[phone], tenth);
    plainStates_.push_back(plainStates_.back() + std::clamp(*tenth, kFewestStates, kMostStates));
  }
}

// Returns how many states there are now.
std::size_t PhoneTrainer::FindSounds() {
  std::map<Sound, std::size_t> counts;
  for (const Utterance& utterance : utterances_) {
    for (const std::uint16_t node : utterance.path) ++counts[utterance.nodes[node].sound];
  }
  counts.erase(Sound());  // pauses
  std::vector<std::pair<std::size_t, Sound>> frequent;
  for (const auto& [sound, count] : counts) {
    if (count >= kFewestFrames) frequent.emplace_back(count, sound);
  }
  std::ranges::sort(frequent, std::greater());
  std::size_t nbrStates = plainStates_.back();
  for (const auto& [count, sound] : frequent) {
    nbrStates += CountStates(sound.phone);
    if (kNbrGroupStates + nbrStates > kMostModelStates) break;
    firstStates_.emplace(sound, 0);
  }
  nbrStates = plainStates_.back();
  for (auto& [sound, firstState] : firstStates_) {
    firstState = nbrStates;
    nbrStates += CountStates(sound.phone);
  }
  for (Utterance& utterance : utterances_) {
    for (Node& node : utterance.nodes) {
      const auto own = firstStates_.find(node.sound);
      if (own != firstStates_.end()) node.ownState = own->second + node.position;
    }
  }
  return nbrStates;
}

void PhoneTrainer::Train(std::size_t nbrComponents, const std::function<void(double)>& tell) {
  const std::size_t most = std::max(nbrComponents, kPauseComponents);
  // One for each number of components that there are on the way. All take about as long.
  const std::size_t nbrSteps = 1 + std::bit_width(kPlainComponents) + std::bit_width(most);
  std::size_t step = 0;
  const auto endStep = [&] {
    if (tell) tell(static_cast<double>(++step) / static_cast<double>(nbrSteps));
  };
  for (const std::size_t n : {std::size_t{1}, kPlainComponents}) {
    MeasurePhones();  // at first nothing is known of them
    FitWords(n, endStep);
  }
  const std::size_t nbrStates = FindSounds();
  mixtures_ = MixtureEstimator(nbrStates, kDims);
  for (std::size_t n = 1; n <= most; n *= 2) {
    if (n != 1) mixtures_.Split(0, n <= nbrComponents ? nbrStates : 1);
    for (int round = 0; round < kNbrRounds; ++round) Estimate(true);
    endStep();
  }
}

std::vector<std::string> PhoneTrainer::ListRefused() const {
  std::vector<std::string> names;
  for (const Utterance& utterance : utterances_) {
    if (utterance.path.empty()) names.push_back(utterance.name);
  }
  return names;
}

// Every state of every phone has a tree, which knows the neighbours whose presence changes it:
//
//   left is a?  yes: right is b?  yes: the states of "a-phone-b"
//                                 no:  ...  the phone anywhere
//   no: left is c?  ...
//
// The other symbols have one unit each, whatever stands beside them.
PhoneticTree PhoneTrainer::MakeTree(std::size_t firstState, std::size_t anySpeech) {
  PhoneticTree tree;
  tree.nbrPhones = tree.pausePhone = static_cast<PhoneId>(phones_.size() + 1);
  tree.anyPhone = static_cast<PhoneId>(phones_.size() + 4);
  tree.nbrRootsPerPhone = kMostStates;
  // "Is it phone n?", then "does the word begin here?" and "does it end?".
  tree.nbrQuestions = static_cast<std::uint16_t>(phones_.size() + 2);
  answers_.assign((tree.anyPhone + std::size_t{1}) * tree.nbrQuestions, 0);
  for (std::size_t i = 0; i < phones_.size(); ++i) answers_[(i + 1) * tree.nbrQuestions + i] = 1;

  const auto addLeaf = [&](std::size_t state) {
    nodes_.push_back({-128, 0, static_cast<std::uint16_t>(state), 1, 0});
  };
  // "Yes" leads to the next node, "no" past that.
  const auto ask = [&](std::int8_t side, std::uint16_t neighbour) {
    const std::size_t question = neighbour != 0 ? neighbour - 1u : phones_.size() + (side > 0);
    nodes_.push_back(
        {neighbour != 0 ? side : std::int8_t{0}, 0, static_cast<std::uint16_t>(question), 2, 1});
  };
  const auto addSymbol = [&](std::size_t state) {
    treesPerPhone_.push_back(1);
    roots_.insert(roots_.end(), kMostStates, static_cast<std::uint32_t>(nodes_.size()));
    addLeaf(state);
  };
  addSymbol(firstState);
  for (std::uint16_t phone = 1; phone <= phones_.size(); ++phone) {
    treesPerPhone_.push_back(static_cast<std::uint8_t>(CountStates(phone)));
    for (std::size_t i = 0; i < CountStates(phone); ++i) {
      const std::size_t anywhere = firstState + plainStates_[phone] + i;
      roots_.push_back(static_cast<std::uint32_t>(nodes_.size()));
      const auto end = firstStates_.lower_bound({static_cast<std::uint16_t>(phone + 1), 0, 0});
      for (auto sound = firstStates_.lower_bound({phone, 0, 0}); sound != end;) {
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
    roots_.resize((phone + std::size_t{1}) * kMostStates);
  }
  addSymbol(firstState);
  addSymbol(anySpeech);  // "..."
  addSymbol(anySpeech);  // "#"
  tree.treesPerPhone = treesPerPhone_;
  tree.answers = answers_;
  tree.roots = roots_;
  tree.nodes = nodes_;
  return tree;
}

void PhoneTrainer::FillIn(ModelSpec& spec) {
  mixtures_.FillIn(spec);
  // How much worse than the best phones words may be that count as being in a grammar. Of commands
  // that were, 94 % do so with 11, and of others 4 %; with 14, 97 and 10 %. Pauses are allowed
  // nothing: a long one would speak for the word beside it.
  constexpr std::int16_t kMargin = 11;
  // Any speech stands beside words, and must be worse than a word that was said. But tables weigh
  // each of their words against it: the worse it is, the more often a longer or wrong word wins,
  // which takes the sound beside it. With 35, a fifth of the names were wrong that people say
  // without a pause before them; with less than 24, more sentences of unusual voices fit worse than
  // it, and are lost. It also takes the silence behind a word, which would else make the word longer,
  // or another one: so in a pause it is better than the pause, also in noise.
  constexpr std::int16_t kAnySpeechMargin = 24;
  constexpr std::int16_t kAnySpeechInPause = -10;
  const auto nbrStates = static_cast<std::uint16_t>(spec.nbrDirectStates);
  const std::uint16_t pauseState = kNbrGroupStates;
  // The states of phones anywhere stand for all others, which are too many to be scored each time.
  std::vector<std::uint16_t> speech(plainStates_.back() - 1);
  std::iota(speech.begin(), speech.end(), static_cast<std::uint16_t>(pauseState + 1));
  spec.groups = {{pauseState}, speech};
  spec.groupStates = {
      {{.group = 0}},
      {{.group = 0}, {.group = 1, .offset = kMargin}},
      {{.group = 0, .offset = kAnySpeechInPause}, {.group = 1, .offset = kAnySpeechMargin}}};
  spec.silenceState = spec.userWordBoundaryState = kPause;
  spec.referenceState = spec.garbageState = kReference;
  spec.anySpeechState = kAnySpeech;
  // The engine learns the speaker's voice, for each phone by itself. When it learnt the same for
  // all, a fifth more words were wrong.
  spec.adaptedStates = {0, nbrStates};
  spec.nbrTransformSets = static_cast<std::uint8_t>(phones_.size() + 1);
  const auto add = [&](std::size_t phone) {
    spec.transformSetOfState.resize(spec.transformSetOfState.size() + CountStates(phone),
                                    static_cast<std::uint8_t>(phone));
  };
  for (std::size_t phone = 0; phone <= phones_.size(); ++phone) add(phone);
  for (const auto& [sound, firstState] : firstStates_) add(sound.phone);
  // Words and spelled letters that hardly last would fit anywhere.
  spec.wordPenalty = spec.secondWordPenalty = 200;

  // Phone 0 stands where there is no phone.
  spec.phones = {"~"};
  for (const char phone : phones_) spec.phones.emplace_back(1, phone);
  spec.phones.emplace_back("_pause_");
  spec.AddWakeUpSymbols();
  // Wake-up grammars take this phone for whatever is said behind the phrase. Between the words of a
  // text "#" is a pause.
  spec.phones.emplace_back("#");
  spec.rules.push_back({" # ", " _pause_ "});
  spec.tree = MakeTree(kNbrGroupStates, kAnySpeech);

  spec.phoneLoop.boundaryState = pauseState;
  // Any phones fit better than the right word does. So that it counts as speech, each of them costs
  // something: 97 % of commands do so then, without it 83 %, and of other words 9 %.
  spec.phoneLoop.entryPenalty = 80;
  spec.phoneLoop.groups.emplace_back();
  for (PhoneId phone = 1; phone <= phones_.size(); ++phone) {
    spec.wordPhones.push_back(phone);
    spec.phoneLoop.groups[0].push_back({phone});
  }
}

}  // namespace tessal::authoring
