// Writes acoustic models: from a few mixtures in a test, or from the tables of a trained model.
//
// Everything comes in as plain data. What is left out gets a value with which the model loads and
// makes sense: one filler group state over all states, a tree that gives every phone its own unit,
// a front end of 16 kHz and 10 ms. The builder checks nothing, so that a test can also write models
// that must be refused.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "tessal/authoring/front_end_builder.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/phones/phonetic_tree.h"
#include "tessal/distance/utterance/audio_type.h"
#include "tessal/platform/block_stream.h"
#include "tessal/platform/neural_net.h"

namespace tessal::authoring {

struct GroupStateEntry {
  std::uint16_t group = 0;
  std::int16_t offset = 0;  // in score units
  bool addUnitOffsetA = false;
  bool addUnitOffsetB = false;
};

struct ParamSet {
  std::uint8_t dimStart = 0;
  std::uint8_t mode = 0;
  std::uint8_t weight = 10;
  std::uint8_t array4 = 1;
};

struct RewriteRule {
  std::string pattern;
  std::string replacement;
};

// Chains of phones for a loop that stands for any speech.
struct PhoneLoopSpec {
  std::uint32_t boundaryState = 0;
  std::uint32_t entryPenalty = 0;
  std::uint32_t startScore = 0;
  std::uint32_t group = 0;                                // the one that is looped through
  std::vector<std::vector<std::vector<PhoneId>>> groups;  // up to three, each a list of chains
};

struct ModelSpec {
  // --- header ---
  std::uint16_t type = 0;  // 1: mixtures with precisions, 2: network, others: plain mixtures
  std::uint16_t scoreOffset = 0;
  std::uint16_t scoreShift = 0;
  std::uint16_t modeWord = 0;
  std::uint32_t featureDim = 24;
  std::uint32_t confidenceScale = 1000;
  std::uint16_t wordPenalty = 0;
  std::uint16_t secondWordPenalty = 0;
  std::uint16_t languageModelPercent = 0xFFFF;  // 0xFFFF: what the engine takes, 400
  bool maySkipUnits = false;
  std::string identity = "test model";
  std::vector<std::string> infoStrings = {"Tessal test model"};
  std::vector<std::uint32_t> phonemeVersion = {1};

  // --- mixtures, as the model's tables (distance/ac_mod_header.h) ---
  // Tables may be views of memory that is too large to copy; it must outlive BuildModel.
  std::uint32_t nbrDirectStates = 0;
  std::span<const std::uint32_t> meanOffsets;       // empty: from the counts
  std::span<const std::uint32_t> componentOffsets;  // empty: from the counts
  std::span<const std::uint8_t> componentCounts;
  std::span<const std::uint8_t> means;
  std::span<const std::uint8_t> weights;
  std::span<const std::uint8_t> varianceCodes;  // type 1: one for each mean (see VarianceCode)
  std::vector<ParamSet> paramSets;              // empty: one set over all dimensions, not stored

  // --- groups; empty: one group over all direct states, one filler group state over it ---
  std::vector<std::vector<std::uint16_t>> groups;  // members: state ids
  std::vector<std::vector<GroupStateEntry>> groupStates;
  std::uint32_t silenceState = 0;
  std::uint32_t userWordBoundaryState = 0;
  std::uint32_t referenceState = 0;
  std::uint32_t garbageState = 0;
  std::uint32_t anySpeechState = 0;
  bool withoutGroups = false;  // leave the tables out

  // --- speaker profile ---
  std::uint8_t nbrTransformSets = 1;
  std::vector<std::uint8_t> transformSetOfState;                         // empty: 0 for all
  std::optional<std::pair<std::uint32_t, std::uint32_t>> adaptedStates;  // direct states [a, b)

  // --- phones ---
  std::vector<std::string> phones = {"a", "b", "#"};  // symbols; "#" stands between words
  std::optional<PhoneId> pausePhone;                  // empty: "#", too
  std::vector<RewriteRule> rules;
  // The decision tree. Empty: phone p gives unit nbrGroupStates + p, once.
  std::optional<PhoneticTree> tree;
  std::vector<std::uint16_t> wordPhones;
  std::vector<std::uint16_t> letterPhones;
  PhoneLoopSpec phoneLoop;
  // Adds what the texts of wake-up phrases use: the phone "..." for speech in the place of a word,
  // and "." between the parts of one.
  void AddWakeUpSymbols();

  // --- network (type 2) ---
  std::optional<NNInfo> networkInfo;
  std::vector<NNLayer> networkLayers;
  std::vector<std::uint16_t> nnMap;
  std::vector<std::vector<std::uint16_t>> nnLists;

  FrontEndSpec frontEnd;

  // Sections that replace those of the same id, or are added; an absent value leaves one out.
  struct RawSection {
    SectionId id;
    StreamVersion version;
    std::optional<std::vector<std::byte>> bytes;
  };
  std::vector<RawSection> rawSections;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> params;  // stored parameters: id, value
};

// The model stream.
std::vector<std::byte> BuildModel(const ModelSpec& spec);

// The same, loaded.
Ref<AcMod> LoadModel(const ModelSpec& spec,
                     MemoryResource* resource = std::pmr::new_delete_resource());

// The format of the features that the model wants.
AudioType FeatureTypeOf(AcMod& model);

// The code (0 to 63) whose precision fits a variance of 8-bit features best.
std::uint8_t VarianceCode(double variance);

// Tables with random content that a ModelSpec can refer to.
struct RandomMixtures {
  std::vector<std::uint8_t> counts;
  std::vector<std::uint8_t> means;
  std::vector<std::uint8_t> weights;
  std::vector<std::uint8_t> varianceCodes;

  RandomMixtures(std::uint32_t seed, std::uint32_t states, std::uint32_t components,
                 std::uint32_t featureDim);
  // Makes the tables of `spec` views of these and sets the sizes that go with them. Variance codes
  // are for a spec whose type is 1 already.
  void FillIn(ModelSpec& spec) const;

 private:
  std::uint32_t featureDim_;
};

}  // namespace tessal::authoring
