// Estimates acoustic models: from vectors of which the state is known, or from utterances and what
// was said in them.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "tessal/authoring/model_builder.h"

namespace tessal::authoring {

// For each state some typical vectors, each with the spread of the vectors round it.
//
//   (Add*  Update  [Split])*  FillIn
class MixtureEstimator {
 public:
  MixtureEstimator(std::size_t nbrStates, std::size_t nbrDims);

  std::size_t GetNbrStates() const noexcept { return mixtures_.size(); }
  // Counts for the next Update.
  void Add(std::size_t state, std::span<const std::uint8_t> vector);
  // From now on the mixtures describe what was added since the last time.
  void Update();
  // Makes two components of each one that these states have.
  void Split(std::size_t begin, std::size_t end);

  // The negative logarithm of the likelihood, but for a constant.
  float GetCost(std::size_t state, std::span<const std::uint8_t> vector) const {
    return Nearest(mixtures_[state], vector).cost;
  }

  // Sets the type of the model, and its tables to views of these. Once only.
  void FillIn(ModelSpec& spec);

 private:
  struct Component {
    std::vector<float> means, precisions;  // some more of them, with a precision of 0
    double share = 1;                      // of the state's vectors
    float constant = 0;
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

  std::vector<Mixture> mixtures_;
  std::vector<std::uint8_t> counts_, means_, varianceCodes_, weights_;
};

// A model that can't tell anything yet, but says what features it wants. Front ends make them with
// it for the trainer.
ModelSpec MakeUntrainedModel(std::uint32_t samplingFrequency);

// Phones have three to six states each, long ones more than short ones; the pause has one. What was
// said is fitted to an utterance again and again, each time with what was learnt from all of them.
// Then phones that were heard often enough between the same two others get states of their own, for
// there they sound different: with them, a third as many words are wrong. If these are more than a
// model can have, the most frequent ones count. All others, and words that nobody said, keep the
// states that stand for a phone anywhere.
//
//   Add*  Train  FillIn
class PhoneTrainer {
 public:
  using Frames = std::vector<std::vector<std::byte>>;
  using Word = std::vector<std::string>;  // every way to say it; each character is a phone

  explicit PhoneTrainer(const std::set<char>& phones)
      : phones_(phones.begin(), phones.end()), mixtures_(0, 0) {}

  // Pauses stand round the words, and may stand between them. `noisy` is the same in noise, or
  // empty. Both must end at the same time: where the words are is known from the clean one. Found
  // in noise, a quarter more of noisy words were wrong.
  void Add(std::string name, Frames clean, Frames noisy, const std::vector<Word>& words);
  // Up to `nbrComponents` for each state, a power of 2. Takes minutes for hours of speech, and
  // calls tell(share), if given, whenever a further share of the work is done, from 0 to 1.
  void Train(std::size_t nbrComponents, const std::function<void(double)>& tell = nullptr);
  // Utterances that are too short for their words.
  std::vector<std::string> ListRefused() const;

  // Gives an untrained model all that was learnt: mixtures, phones and their tree, and states that
  // stand for pauses and for any speech. Symbols for both stand round the phones: the pause "~",
  // which no word has, before them; behind them a pause again, which texts call "#", and "..." and
  // the phone "#" for any speech. Once only.
  void FillIn(ModelSpec& spec);

 private:
  // States with scores of their own stand before the others: the pause, something to compare words
  // with, and any speech.
  enum : std::uint16_t { kPause, kReference, kAnySpeech, kNbrGroupStates };
  // A phone between two others, by their numbers in the model; 0 where the word begins or ends.
  struct Sound {
    std::uint16_t phone = 0, left = 0, right = 0;
    auto operator<=>(const Sound&) const = default;
  };
  struct Node {
    std::size_t state;                  // of the phone anywhere
    std::size_t ownState;               // of the phone between these neighbours; maybe the same
    std::size_t position;               // among the states of the phone
    std::vector<std::uint16_t> before;  // nodes
    Sound sound;
  };
  struct Utterance {
    std::string name;
    Frames clean, noisy;
    std::vector<Word> words;
    std::vector<Node> nodes;          // the first and the last one are pauses
    std::vector<std::uint16_t> path;  // the node of each clean frame
  };

  std::size_t CountStates(std::size_t phone) const {
    return plainStates_[phone + 1] - plainStates_[phone];
  }
  void MakeNodes(Utterance& utterance) const;
  static void Guess(Utterance& utterance);
  void Align(Utterance& utterance) const;
  void Estimate(bool withNoisy);
  void FitWords(std::size_t nbrComponents, const std::function<void()>& endStep);
  void MeasurePhones();
  std::size_t FindSounds();
  PhoneticTree MakeTree(std::size_t firstState, std::size_t anySpeech);

  const std::string phones_;
  MixtureEstimator mixtures_;
  std::vector<Utterance> utterances_;
  // Where the states of each phone anywhere begin, and the last ones end; the pause is phone 0.
  std::vector<std::size_t> plainStates_;
  std::map<Sound, std::size_t> firstStates_;  // of those that have their own

  // What the tree of the model refers to.
  std::vector<std::uint8_t> treesPerPhone_, answers_;
  std::vector<std::uint32_t> roots_;
  std::vector<PhoneticTreeNode> nodes_;
};

}  // namespace tessal::authoring
