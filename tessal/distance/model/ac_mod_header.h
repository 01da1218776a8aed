// The header and the tables of an acoustic model, as everything that scores with it reads them.
//
// All spans point into memory of the model and are good as long as a reference to it is held. They
// are empty when the model has no such table. The loader has checked every offset, count and index
// in them (ac_mod_loader.h says what holds), so no reader needs checks of its own.
#pragma once

#include <cstdint>
#include <span>

#include "tessal/platform/neural_net.h"

namespace tessal {

// State ids: below nbrGroupStates are group states, whose score is the best of groups of other
// states; the rest are direct states, which have mixtures or network outputs of their own. Direct
// state j has the state id nbrGroupStates + j.
struct AcModHeader {
  // --- as stored ---
  // Bits 0 to 14: the model type; bit 15 follows the parameter ACMOD_PRIVPARAM_TYPEFLAG.
  std::uint16_t typeWord = 0;
  bool maySkipUnits = false;      // a search over pairs of words may leave out units
  std::uint16_t scoreOffset = 0;  // added to raw distances before they are scaled
  std::uint16_t scoreShift = 0;   // calculators shift by scoreShift + 14
  std::uint32_t nbrDirectStates = 0;
  std::uint32_t nbrGroups = 0;
  std::uint32_t nbrGroupEntries = 0;
  std::uint32_t nbrGroupStates = 0;
  std::uint32_t nbrGroupStateEntries = 0;
  // State ids. Searches add up the scores of silence and of the last three over an utterance: what
  // was recognised is compared with them to tell how sure it is.
  std::uint32_t silenceState = 0;
  std::uint32_t userWordBoundaryState = 0;  // the boundary of words that users speak in
  std::uint32_t referenceState = 0;
  std::uint32_t garbageState = 0;
  std::uint32_t anySpeechState = 0;
  std::uint16_t wordPenalty = 0;        // the factory setting of grammars
  std::uint16_t secondWordPenalty = 0;  // of the tree inside a wrapped lexical tree
  std::uint16_t nbrMixtureStates = 0;
  std::uint16_t modeWord = 0;  // low 4 bits: scoring mode
  std::uint32_t featureDim = 0;
  std::uint32_t confidenceScale = 1000;
  std::uint16_t languageModelPercent = 400;  // the factory setting of language-model factors

  // Bytes of one element of the network's input; 1 without a network.
  std::uint32_t nnElementSize = 1;

  // --- per direct state ---
  std::span<const std::uint32_t> stateMeanOffsets;       // the state's first mean
  std::span<const std::uint32_t> stateComponentOffsets;  // the state's first component
  std::span<const std::uint8_t> stateComponentCounts;    // nbrParamSets counts for each state

  // --- per component ---
  // A state's components follow each other, set by set, each with one value per dimension.
  std::span<const std::uint8_t> means;
  std::span<const std::uint8_t> componentWeights;
  std::span<const std::uint16_t> precisions;         // one for each mean
  std::span<const std::int16_t> componentConstants;  // one for each component
  std::span<const std::uint16_t> packedMeans;        // a model that was not unpacked
  std::span<const std::byte> section0708;
  std::span<const std::byte> section0709;

  // --- groups ---
  // Offsets, then entries, in one table: group g's members are groupTable[groupTable[g]] up to
  // groupTable[groupTable[g + 1]].
  std::span<const std::uint16_t> groupTable;
  std::span<const std::uint16_t> groupStateTable;
  std::span<const std::int16_t>
      groupStateOffsets;  // one for each entry; two flag bits at the bottom

  // --- parameter sets: parts of the feature vector with mixtures of their own ---
  std::uint8_t nbrParamSets = 1;
  bool hasParamSetData = false;  // false: one set over all dimensions, and the spans are empty
  std::span<const std::uint8_t> paramSetDimStart;
  std::span<const std::uint8_t> paramSetMode;
  std::span<const std::uint8_t> paramSetWeight;
  std::span<const std::uint8_t> paramSetArray4;

  // --- network models ---
  const NeuralNet* network = nullptr;
  std::span<const std::uint16_t> nnMap;                     // one offset for each direct state
  std::span<const std::span<const std::uint16_t>> nnLists;  // output units of the later states

  std::uint16_t ModelType() const noexcept { return typeWord & 0x7FFF; }
  // Whether a network scores its states.
  bool IsNetwork() const noexcept { return ModelType() == 2; }
  // Whether searches treat it as one, too: they go in larger steps, and don't get used to the
  // speaker. Bit 15 takes that back; its states are scored by the network all the same. Messages
  // to hosts call such a model "generation 6".
  bool IsSearchedAsNetwork() const noexcept { return typeWord == 2; }
  std::uint32_t NbrStates() const noexcept { return nbrGroupStates + nbrDirectStates; }

  std::uint32_t SetBegin(std::uint32_t set) const noexcept {
    return hasParamSetData ? paramSetDimStart[set] : 0;
  }
  // The last set ends at featureDim.
  std::uint32_t SetEnd(std::uint32_t set) const noexcept {
    return set + 1u < nbrParamSets ? paramSetDimStart[set + 1] : featureDim;
  }
  std::uint32_t SetSize(std::uint32_t set) const noexcept { return SetEnd(set) - SetBegin(set); }

  std::uint8_t ComponentCount(std::uint32_t directState, std::uint32_t set) const noexcept {
    return stateComponentCounts[std::size_t{directState} * nbrParamSets + set];
  }

  std::span<const std::uint16_t> GroupMembers(std::uint32_t group) const noexcept {
    return groupTable.subspan(groupTable[group], groupTable[group + 1] - groupTable[group]);
  }
  // The group numbers of a group state; their offsets stand in groupStateOffsets from
  // FirstGroupStateEntry(state) on.
  std::span<const std::uint16_t> GroupsOf(std::uint32_t groupState) const noexcept {
    return groupStateTable.subspan(groupStateTable[groupState],
                                   groupStateTable[groupState + 1] - groupStateTable[groupState]);
  }
  std::uint32_t FirstGroupStateEntry(std::uint32_t groupState) const noexcept {
    return groupStateTable[groupState] - groupStateTable[0];
  }
};

}  // namespace tessal
