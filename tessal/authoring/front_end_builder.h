// Writes what an acoustic model says to the front end: the sections of distance/frontend, from
// plain data. As in model_builder.h, whose ModelSpec holds these, nothing is checked.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "tessal/platform/block_stream.h"
#include "tessal/platform/neural_net.h"

namespace tessal::authoring {

struct LdaSpec {
  std::uint32_t identity = 1;
  std::uint16_t nbrOutputs = 0;
  std::uint16_t firstShift = 0, secondShift = 0;
  std::vector<std::int16_t> weights;  // for each output one for each input, and a bias
};

struct FmmiSpec {
  std::uint32_t identity = 1;
  std::uint16_t valuesPerFrame = 0;       // D
  std::uint16_t nbrGaussians = 0;         // G
  std::uint16_t projections = 1;          // P
  std::uint16_t contextLength = 17;       // L
  std::uint16_t nbrLevels = 2;            // 2 or 4
  std::vector<std::uint8_t> means;        // G * D, as the next two
  std::vector<std::uint8_t> precisions;   //
  std::vector<std::uint16_t> scales;      //
  std::vector<std::uint32_t> constants;   // G
  std::vector<std::int16_t> levels;       // D * nbrLevels
  std::vector<std::uint8_t> elements;     // G * D * P * (D + 1): numbers of levels, packed here
  std::vector<std::int16_t> timeWeights;  // L * D * P
};

struct FrontEndNetworkSpec {
  std::uint32_t valuesPerFrame = 0;
  std::uint32_t leftContext = 0, rightContext = 0;
  std::uint32_t nbrOutputs = 0;
  std::uint32_t format = 0;
  std::uint32_t scale = 1;
  std::uint32_t wideOutput = 0;
  std::vector<std::uint32_t> selection;
  NNInfo info;
  std::vector<NNLayer> layers;
};

struct CodebookSpec {
  std::uint32_t identity = 1;
  std::uint16_t rowSize = 0;
  std::uint16_t clusteredShift = 0, centreShift = 0, fullShift = 0;
  std::vector<std::int8_t> clusteredRows, centreRows, fullRows;
  std::vector<std::vector<std::uint16_t>> members;  // of each cluster
  std::uint8_t selectorThreshold = 0;
};

struct WarpSelectorSpec {
  std::uint16_t defaultClass = 0;
  std::uint16_t dimension = 0;
  std::vector<std::int16_t> fineWords, coarseWords;
  std::vector<std::vector<std::uint16_t>> candidates;  // of each coarse word
  struct Scores {
    std::uint16_t inputCode, classCode;
    std::vector<std::uint8_t> values;  // of the fine words, then of the coarse ones
  };
  std::vector<Scores> scores;  // input by input, with the same classes
  std::uint8_t minSpread = 50;
  std::uint8_t class8Bonus = 0;
  std::uint16_t class8Initial = 0;
  std::vector<std::int16_t> initialMean;
};

// A front end of 16 kHz and 10 ms that needs nothing else.
struct FrontEndSpec {
  std::uint32_t samplingFrequency = 16000;
  std::uint32_t frameShift = 160;
  bool acceptsLargerFrameShift = false;
  std::uint32_t featureFrameBytes = 0;  // 0: those of the samples
  std::uint32_t extraOutput = 0;
  std::uint32_t noiseMode = 1;
  std::uint32_t featureKinds = 1;
  std::optional<LdaSpec> lda;
  std::optional<WarpSelectorSpec> warpSelector;
  std::optional<FmmiSpec> fmmi;
  std::optional<CodebookSpec> codebook;
  std::optional<FrontEndNetworkSpec> network;
};

struct BuiltSection {
  SectionId id;
  StreamVersion version;
  std::vector<std::byte> bytes;
};
std::vector<BuiltSection> BuildFrontEndSections(const FrontEndSpec& spec);

}  // namespace tessal::authoring
