#include "tessal/audio/frontend/output_features.h"

#include "tessal/platform/error.h"

namespace tessal {
namespace {

using Bit = FrontEndGraph::FeatureBit;
constexpr std::uint32_t kTransformed = Bit::Transformed | Bit::SpeechFlag;
constexpr std::uint32_t kForBackEnd = Bit::State | Bit::SpeechProb;
constexpr std::uint32_t kAllForBackEnd = kForBackEnd | Bit::Cepstrum | Bit::BandLayout;

// By the bit.
constexpr AudioComponentKind kKinds[FrontEndGraph::kNbrFeatures] = {
    kPitch,
    kTransformedFeatures,
    kPosteriorFeatures,
    kNormalisedFeatures,
    kSpeechFlag,
    kDeltaFeatures,
    kCepstrum,
    kCepstrumOfLayout0,
    kCepstrumOfLayout1,
    kCepstrumOfLayout2,
    kCepstrumOfLayout3,
    kFoundSpeechProb,
    kNoComponent,
    kBandChoice,
    kCleanBands,
    kBands,
    kDetectorState,
    kSamples,
    kBandLayout,
    kRelativePitch,
    kLatePitch,
    kLateRelativePitch,
    kNetworkFeatures,
    kNetworkTransformedFeatures,
    kNetworkPosteriorFeatures,
    kDetectorInput,
    kDetectorOutput,
};

AudioComponentKind KindOf(std::uint32_t bit, std::uint32_t featureKinds) noexcept {
  const AudioComponentKind kind = kKinds[bit];
  const bool isNormalised = kind == kNormalisedFeatures;
  if ((!isNormalised && kind != kTransformedFeatures) || featureKinds == kPlainFeatures)
    return kind;
  if (featureKinds != kRangedFeatures && featureKinds != kFixedFeatures) return kNoComponent;
  return isNormalised ? kRangedNormalisedFeatures : kRangedTransformedFeatures;
}

const char* FindProblem(const OutputWishes& wishes, const FxNNConfig& model) noexcept {
  constexpr const char* kNoLda =
      "The specified output features require the presence of a LDA matrix in the FxConfig.";
  constexpr const char* kNoFmmi =
      "The specified output features require the presence of a FMMI matrix in the FxConfig.";
  const auto has = [&wishes](std::uint32_t bits) { return (wishes.mask & bits) != 0; };
  // Frames without a feature, or with one that nobody makes, would never come out.
  if (!has((1 << FrontEndGraph::kNbrFeatures) - 1)) {
    return "The specified output features don't exist.";
  }
  const std::uint32_t layouts = (wishes.mask & Bit::Cepstra) >> FrontEndGraph::kFirstLayoutBit;
  if (has(Bit::BandChoice) && layouts != 0 && !FxWarpSelector::FollowsSpeaker(wishes.bandClass) &&
      (layouts & wishes.bandClass) == 0) {
    return "The specified output features don't have the bands of the specified class.";
  }
  const char* problem = nullptr;
  if (has(Bit::Transformed | Bit::Posteriors)) {
    if (!model.lda) {
      problem = kNoLda;
    } else if (model.network) {
      problem =
          "The specified output features are not possible if the FxConfig contains a NeuralNetwork "
          "section.";
    }
  }
  if (has(Bit::Posteriors) && !model.fmmi) problem = kNoFmmi;
  if (has(Bit::Network | Bit::NetworkTransformed | Bit::NetworkPosteriors) &&
      !(model.network && model.networkInput)) {
    problem =
        "The specified output features require the presence of a NeuralNetwork in the FxConfig.";
  }
  if (has(Bit::NetworkTransformed | Bit::NetworkPosteriors) && !model.lda) problem = kNoLda;
  if (has(Bit::NetworkPosteriors) && !model.fmmi) problem = kNoFmmi;
  return problem;
}

}  // namespace

OutputMask ComputeOutputMask(const FxNNConfig& model, const OutputWishes& wishes) {
  if (wishes.mask != 0) return {wishes.mask, FindProblem(wishes, model)};
  const std::uint32_t stage = wishes.stage & 0xffff;
  // The cepstra of all layouts in question; without any, that of the only one.
  const std::uint32_t early =
      FxWarpSelector::FollowsSpeaker(wishes.bandClass) && wishes.bandClassesInUse != 0
          ? kForBackEnd | Bit::BandChoice |
                (wishes.bandClassesInUse & 15) << FrontEndGraph::kFirstLayoutBit
          : kAllForBackEnd;
  const std::uint32_t extra = model.networkInput && model.featureKinds != kPlainFeatures
                                  ? model.networkInput->format
                                  : model.extraOutput;
  const auto withExtra = [&](std::uint32_t bits) {
    const bool isTransformed = bits == kTransformed;
    if ((extra & 1) != 0) bits |= isTransformed ? Bit::Pitch : Bit::LatePitch;
    if ((extra & 2) != 0) bits |= isTransformed ? Bit::RelativePitch : Bit::LateRelativePitch;
    return bits;
  };

  std::uint32_t bits = 0;
  switch (model.featureKinds) {
    case kPlainFeatures:
      bits = withExtra(stage == 1 || stage == 2 ? early
                       : model.lda              ? kTransformed
                                                : kAllForBackEnd);
      break;
    case kRangedFeatures: {
      const bool isReady = model.lda && !model.network && model.networkDiffers == 0;
      const bool isEarly = (stage == 1 && !model.network) || stage == 2;
      bits = withExtra(isEarly ? early : isReady ? kTransformed : kAllForBackEnd);
      break;
    }
    case kPlainFeatures | kRangedFeatures:
      bits = withExtra(stage == 1 || stage == 2 ? early : kAllForBackEnd);
      break;
    case kFixedFeatures:
      if (stage == 2) {
        bits = kAllForBackEnd | (extra == 2 ? Bit::LateRelativePitch : 0);
      } else {
        bits = Bit::Normalised | Bit::SpeechFlag | (extra == 2 ? Bit::RelativePitch : 0);
      }
      break;
    case kRangedFeatures | kFixedFeatures:
      bits = withExtra(early);
      break;
    default:
      throw InternalError(0xb74f6e8a, "Unknown kind of features");
  }
  if (wishes.keepsStates) bits |= Bit::State;
  if (wishes.keepsSamples) bits |= Bit::Samples;
  return {bits};
}

AudioType MakeFeatureType(const AudioType& input, const FxNNConfig& model, std::uint32_t mask,
                          std::span<const FrontEndGraph::Feature> features) {
  if (features.size() > kMaxAudioComponents) throw LimitError("Too many features");
  AudioTypeRecord record{};
  record.samplingFrequency = input.GetSamplingFrequency();
  record.upperBandLimit = input.GetUpperBandLimit();
  record.frameShift = model.frameShift;
  record.largerFrameShiftAccepted = model.largerFrameShiftAccepted;
  record.flags = input.record().flags;
  record.byteOrder = kNativeByteOrder;
  const auto has = [mask](std::uint32_t bits) { return (mask & bits) != 0; };
  if (model.lda &&
      has(Bit::Transformed | Bit::Posteriors | Bit::NetworkTransformed | Bit::NetworkPosteriors))
    record.ldaIdentity = model.ldaIdentity;
  if (model.fmmi && has(Bit::Posteriors | Bit::NetworkPosteriors))
    record.fmmiIdentity = model.fmmi->identity;
  if (model.network && has(Bit::Network | Bit::NetworkTransformed | Bit::NetworkPosteriors)) {
    record.networkIdentity = model.network->net.info().identity;
  }
  AudioComponent* component = record.components;
  for (const FrontEndGraph::Feature& feature : features) {
    const AudioComponentKind kind = KindOf(feature.bit, model.featureKinds);
    if (kind == kNoComponent) throw InternalError(0x7d100006, "No such feature");
    *component++ = {kind, feature.elementBytes, feature.count, 0};
  }
  AudioType type;
  type.SetRecord(record);
  return type;
}

}  // namespace tessal
