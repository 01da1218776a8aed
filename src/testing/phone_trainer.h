// Estimates acoustic models: from vectors of which the state is known, or from utterances and what
// was said in them.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "testing/model_builder.h"

namespace tessal::testing {

// For each state some typical vectors, each with the spread of the vectors round it.
//
//   (Add*  Update  [Split])*  FillIn
class MixtureEstimator {
 public:
  MixtureEstimator(std::size_t nbrStates, std::size_t nbrDims);

  // Counts for the next Update.
  void Add(std::size_t state, std::span<const std::uint8_t> vector);
  // From now on the mixtures describe what was added since the last time.
  void Update();
  // Makes two components of each one, of all states or of one.
  void Split();
  void Split(std::size_t state);

  // The negative logarithm of the likelihood, but for a constant.
  float GetCost(std::size_t state, std::span<const std::uint8_t> vector) const {
    return Nearest(mixtures_[state], vector).cost;
  }

  // Sets the type of the model, and its tables to views of these.
  void FillIn(ModelSpec& spec);

 private:
  struct Component {
    std::vector<float> mean, precision;
    float constant = 0;
    double share = 1;  // of the state's vectors
    // Of the vectors that were added.
    double count = 0;
    std::vector<double> sums, squares;
  };
  using Mixture = std::vector<Component>;
  struct Match {
    std::size_t component;
    float cost;
  };

  static Match Nearest(const Mixture& mixture, std::span<const std::uint8_t> vector);
  void Describe(Component& component, const Component& vectors) const;

  std::size_t nbrDims_;
  std::vector<Mixture> mixtures_;
  std::vector<double> leastVariance_;
  std::vector<std::uint8_t> counts_, means_, varianceCodes_, weights_;
};

// Phones have three states each, the pause one. What was said is fitted to an utterance again and
// again, each time with what was learnt from all of them. Then phones that were heard often enough
// between the same two others get states of their own: there they sound different. All others, and
// words that nobody said, keep the states that stand for a phone anywhere.
//
//   (Add  AddNoisy*)*  Train  FillIn
class PhoneTrainer {
 public:
  using Phones = std::vector<std::size_t>;   // by number
  using Word = std::vector<Phones>;          // every way to say it
  static constexpr std::size_t kStates = 3;  // of a phone

  PhoneTrainer(std::size_t nbrPhones, std::size_t nbrDims)
      : nbrDims_(nbrDims),
        nbrPlainStates_(1 + kStates * nbrPhones),
        mixtures_(nbrPlainStates_, nbrDims) {}

  // `vectors`: one after the other. Pauses may stand round the words.
  void Add(std::string name, std::vector<std::uint8_t> vectors, std::vector<Word> words);
  // The last utterance once more, in noise. Where its words are is known from the clean one, so both
  // must end at the same time.
  void AddNoisy(std::vector<std::uint8_t> vectors);
  // Up to `nbrComponents` for each state, a power of 2.
  void Train(std::size_t nbrComponents);
  // Utterances that are too short for their words.
  const std::vector<std::string>& GetRefused() const noexcept { return refused_; }

  // Gives the model the mixtures, the phonetic tree, the states that stand for pauses and for any
  // speech, and symbols for both: the pause "~", which no word has, before the phones, "#" and
  // "..." behind them. REQUIRES: its phones are those of the trainer.
  void FillIn(ModelSpec& spec);

 private:
  // A phone between two others, by their numbers in the model; 0 where the word begins or ends.
  struct Sound {
    std::uint16_t phone = 0, left = 0, right = 0;
    auto operator<=>(const Sound&) const = default;
  };
  struct Node {
    std::uint16_t state;                // of the phone anywhere
    std::uint16_t ownState;             // of the phone between these neighbours; maybe the same
    std::vector<std::uint16_t> before;  // nodes; kBegin: the utterance may begin here
    Sound sound;
  };
  static constexpr std::uint16_t kBegin = 0xFFFF;
  struct Utterance {
    std::string name;
    std::vector<std::vector<std::uint8_t>> vectors;  // clean, then in noise
    std::vector<Node> nodes;                         // the first one is a pause
    std::vector<std::uint16_t> lastNodes;
    std::vector<std::uint16_t> firstGuess;  // the nodes of the words, said in the first way
    std::vector<std::uint16_t> path;        // the nodes of all clean vectors
  };

  std::span<const std::uint8_t> VectorOf(const Utterance& utterance, std::size_t i) const {
    return std::span(utterance.vectors[0]).subspan(i * nbrDims_, nbrDims_);
  }
  void Divide(Utterance& utterance) const;
  void Align(Utterance& utterance) const;
  void Estimate();
  void EstimateAll();
  void TrainPhones();
  void FindSounds();
  PhoneticTree MakeTree(std::uint16_t nbrPhones, std::uint16_t firstState, std::uint16_t anySpeech);

  const std::size_t nbrDims_;
  const std::size_t nbrPlainStates_;
  MixtureEstimator mixtures_;
  std::vector<Utterance> utterances_;
  std::map<Sound, std::uint16_t> firstStates_;  // of those that have their own
  std::vector<std::string> refused_;

  // What the tree of the model refers to.
  std::vector<std::uint8_t> treesPerPhone_, answers_;
  std::vector<std::uint32_t> roots_;
  std::vector<PhoneticTreeNode> nodes_;
};

}  // namespace tessal::testing
