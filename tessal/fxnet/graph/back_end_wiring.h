// How the modules of the back end are joined; see back_end_graph.h.
#pragma once

#include "tessal/fxnet/graph/fx_wiring.h"

namespace tessal::back_end {

// Session records have these numbers, but no reader looks at them.
enum Module : std::uint8_t {
  kOwner,
  kDemux,
  kSelector,
  kDeltas,
  kNormaliser,
  kTransform,
  kPosteriors,
  kSignFlag,
  kHysteresis,
  kNonZeroFlag,
  kDelayAlign,
  kNetwork,
  kNetworkTransform,
  kNetworkPosteriors,
  kConcat,
};

// Named after what is in their frames.
enum Queue : std::uint8_t {
  kInput = kConcat + 1,
  kCepstrum,
  kCepstrum0,
  kCepstrum1,
  kCepstrum2,
  kCepstrum3,
  kBandChoice,
  kBandLayout,
  kSpeech,
  kDerivatives,
  kNormalisedValues,
  kLdaValues,
  kFmmiValues,
  kNetworkValues,
  kNetworkLdaValues,
  kNetworkFmmiValues,
  kSignedSpeech,
  kSpeechFlag,
  kExtra,
  kAlignedExtra,
  kDetectorState,
  kSamples,
  kOutput,
};

// Which output of which module fills a queue. Where there are two, one of them is off.
inline constexpr FxWire kProducers[] = {
    {kInput, kOwner, 0},
    {kCepstrum, kDemux, 0},
    {kCepstrum, kSelector, 0},
    {kCepstrum0, kDemux, 1},
    {kCepstrum1, kDemux, 2},
    {kCepstrum2, kDemux, 3},
    {kCepstrum3, kDemux, 4},
    {kBandChoice, kDemux, 5},
    {kBandLayout, kDemux, 6},
    {kBandLayout, kSelector, 1},
    {kSpeech, kDemux, 7},
    {kSpeech, kNonZeroFlag, 0},
    {kDerivatives, kDemux, 8},
    {kDerivatives, kDeltas, 0},
    {kNormalisedValues, kDemux, 9},
    {kNormalisedValues, kNormaliser, 0},
    {kLdaValues, kDemux, 10},
    {kLdaValues, kTransform, 0},
    {kFmmiValues, kDemux, 11},
    {kFmmiValues, kPosteriors, 0},
    {kNetworkValues, kDemux, 12},
    {kNetworkValues, kNetwork, 0},
    {kNetworkLdaValues, kDemux, 13},
    {kNetworkLdaValues, kNetworkTransform, 0},
    {kNetworkFmmiValues, kDemux, 14},
    {kNetworkFmmiValues, kNetworkPosteriors, 0},
    {kSignedSpeech, kDemux, 15},
    {kSpeechFlag, kDemux, 16},
    {kSpeechFlag, kHysteresis, 0},
    {kSpeechFlag, kSignFlag, 0},
    {kExtra, kDemux, 17},
    {kExtra, kDemux, 18},
    {kAlignedExtra, kDelayAlign, 0},
    {kDetectorState, kDemux, 19},
    {kSamples, kDemux, 20},
    {kOutput, kConcat, 0},
};

// Which input of which module reads it, in the order of the consumers.
inline constexpr FxWire kConsumers[] = {
    {kInput, kDemux, 0},
    {kCepstrum, kDeltas, 0},
    {kCepstrum0, kSelector, 0},
    {kCepstrum1, kSelector, 1},
    {kCepstrum2, kSelector, 2},
    {kCepstrum3, kSelector, 3},
    {kBandChoice, kSelector, 4},
    {kBandLayout, kNormaliser, 3},
    {kSpeech, kNormaliser, 1},
    {kSpeech, kHysteresis, 0},
    {kDerivatives, kNormaliser, 0},
    {kNormalisedValues, kTransform, 0},
    {kNormalisedValues, kNetwork, 0},
    {kLdaValues, kPosteriors, 0},
    {kLdaValues, kConcat, 0},
    {kFmmiValues, kConcat, 1},
    {kNetworkValues, kNetworkTransform, 0},
    {kNetworkValues, kConcat, 4},
    {kNetworkLdaValues, kNetworkPosteriors, 0},
    {kNetworkLdaValues, kConcat, 2},
    {kNetworkFmmiValues, kConcat, 3},
    {kSignedSpeech, kSignFlag, 0},
    {kSpeechFlag, kNonZeroFlag, 0},
    {kSpeechFlag, kConcat, 5},
    {kExtra, kDelayAlign, 0},
    {kAlignedExtra, kNetwork, 1},
    {kAlignedExtra, kConcat, 6},
    {kDetectorState, kNormaliser, 2},
    {kSamples, kConcat, 7},
    {kOutput, kOwner, 0},
};

inline constexpr FxWiring kWiring{kInput, kOutput, kProducers, kConsumers};

}  // namespace tessal::back_end
