// Which features a front end makes: those that the model and the back end behind it need.
#pragma once

#include <cstdint>
#include <span>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/distance/utterance/audio_type.h"
#include "tessal/fxnet/graph/front_end_graph.h"

namespace tessal {

// Bits: see FrontEndGraph::SelectOutputs.
struct OutputMask {
  std::uint32_t bits = 0;
  const char* problem = nullptr;  // why they can't be made; null: they can
};

struct OutputWishes {
  std::uint32_t mask = 0;  // 0: derive it from the rest
  // Whether the back end may go over an utterance twice: 0 never, 1 unless the model has a network,
  // 2 always. For that, the front end stops at the cepstra.
  std::uint32_t stage = 0;
  std::uint32_t bandClass = 0;
  std::uint32_t bandClassesInUse = 0;
  bool keepsStates = false;  // of the speech detector
  bool keepsSamples = false;
};

OutputMask ComputeOutputMask(const FxNNConfig& model, const OutputWishes& wishes);

// The format of frames with these features. InternalError for a feature without a kind, LimitError
// for more than a frame can have.
AudioType MakeFeatureType(const AudioType& input, const FxNNConfig& model, std::uint32_t mask,
                          std::span<const FrontEndGraph::Feature> features);

}  // namespace tessal
