// Estimates acoustic models: from vectors of which the state is known, or from utterances and what
// was said in them.
#pragma once

#include <cstdint>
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
  // Makes two components of each one that stands for enough vectors.
  void Split();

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

  const std::size_t nbrDims_;
  std::vector<Mixture> mixtures_;
  std::vector<double> leastVariance_;
  std::vector<std::uint8_t> counts_, means_, varianceCodes_, weights_;
};

// Phones have three states each, the pause one. What was said is fitted to an utterance again and
// again, each time with what was learnt from all of them.
//
//   Add*  Train  FillIn
class PhoneTrainer {
 public:
  using Phones = std::vector<std::size_t>;   // by number
  using Word = std::vector<Phones>;          // every way to say it
  static constexpr std::size_t kStates = 3;  // of a phone

  PhoneTrainer(std::size_t nbrPhones, std::size_t nbrDims)
      : nbrDims_(nbrDims), mixtures_(1 + kStates * nbrPhones, nbrDims) {}

  // `vectors`: one after the other. Pauses may stand round the words.
  void Add(std::string name, std::vector<std::uint8_t> vectors, std::vector<Word> words);
  // Up to `nbrComponents` for each state, a power of 2.
  void Train(std::size_t nbrComponents);
  // Utterances that are too short for their words.
  const std::vector<std::string>& GetRefused() const noexcept { return refused_; }

  // Gives the model the mixtures, the phonetic tree, the states that stand for pauses and for any
  // speech, and symbols for both: the pause "~", which no word has, before the phones, "#" and
  // "..." behind them. REQUIRES: its phones are those of the trainer.
  void FillIn(ModelSpec& spec);

 private:
  struct Node {
    std::uint16_t state;
    std::vector<std::uint16_t> before;  // nodes; kBegin: the utterance may begin here
  };
  static constexpr std::uint16_t kBegin = 0xFFFF;
  struct Utterance {
    std::string name;
    std::vector<std::uint8_t> vectors;
    std::vector<Node> nodes;
    std::vector<std::uint16_t> lastNodes;
    std::vector<std::uint16_t> firstGuess;  // the states of the words, said in the first way
    std::vector<std::uint16_t> states;      // of all vectors
  };

  std::span<const std::uint8_t> VectorOf(const Utterance& utterance, std::size_t i) const {
    return std::span(utterance.vectors).subspan(i * nbrDims_, nbrDims_);
  }
  void Divide(Utterance& utterance) const;
  void Align(Utterance& utterance) const;
  void Estimate();

  const std::size_t nbrDims_;
  MixtureEstimator mixtures_;
  std::vector<Utterance> utterances_;
  std::vector<std::string> refused_;

  // What the tree of the model refers to.
  std::vector<std::uint8_t> treesPerPhone_, answers_;
  std::vector<std::uint32_t> roots_;
  std::vector<PhoneticTreeNode> leaves_;
};

}  // namespace tessal::testing
