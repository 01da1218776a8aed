// Makes the tables with which front ends and back ends work (fxnet/graph/fx_config_data.h).
//
// Analysis windows follow from the rate, and statistics are measured on speech; the rest is given,
// as in front_end_builder.h. Without anything given there is enough to turn samples into features.
//
//   PriorEstimator estimator(FxRate::Hz16000);
//   for (...) estimator.Add(samples);       // hours, if there are
//   const std::vector<std::byte> data = BuildFxConfig({{{.rate = FxRate::Hz16000,
//                                                       .priors = estimator.Finish()}}});
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "tessal/authoring/front_end_builder.h"
#include "tessal/fxnet/graph/front_end_graph.h"

namespace tessal::authoring {

// Of features with their derivatives, in the order in which they are normalised.
struct FxPriors {
  std::vector<std::int16_t> means;
  std::vector<std::uint32_t> secondMoments;
};
// Good enough to make graphs with; features are hardly normalised by them.
FxPriors MakeWidePriors(FxRate rate);

struct FxConfigSpec {
  FxRate rate = FxRate::Hz16000;
  std::optional<FxPriors> priors{};  // none: wide ones
  std::optional<CodebookSpec> codebook{};
  std::optional<WarpSelectorSpec> warpSelector{};
  struct Network {
    NNInfo info;
    std::vector<NNLayer> layers;
  };
  std::optional<Network> detector{};
};

// One stream for all these rates.
std::vector<std::byte> BuildFxConfig(std::span<const FxConfigSpec> specs);
// What a graph takes, for one rate.
FxConfigData MakeFxConfigData(const FxConfigSpec& spec);

// Measures the statistics of speech by a front end of its own.
class PriorEstimator {
 public:
  // `frameShift` in samples; 0: 12 ms, or at 11000 Hz 10 ms.
  explicit PriorEstimator(FxRate rate, std::uint32_t frameShift = 0);

  // An utterance, with or without pauses: what is surely speech counts.
  void Add(std::span<const std::int16_t> samples);
  std::uint64_t nbrFrames() const noexcept { return nbrFrames_; }
  // REQUIRES: speech was added.
  FxPriors Finish() const;

 private:
  std::uint32_t frameShift_;
  std::unique_ptr<FrontEndGraph> graph_;
  std::vector<double> sums_, squares_;
  std::uint64_t nbrFrames_ = 0;
};

}  // namespace tessal::authoring
