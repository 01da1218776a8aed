// Moves features to where they can be told apart better (FMMI).
//
// The Gaussians near a frame say how: the difference from each of them, weighted by how probable it
// is, goes through a matrix of its own, and the result is spread over the frames around. An output
// is the input plus all such offsets that reach it, so it comes half the context later.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/modules/speech_detection.h"

namespace tessal {

// Input and output: u8 features.
class FxPosteriorOffsetTransform final : public FxModule {
 public:
  FxPosteriorOffsetTransform() : FxModule(1, 1) {}

  // For frames of `frameSize` values. DataError, and nothing changes, for tables that don't fit
  // them. Null: nothing comes out.
  void SetModel(Ref<const FmmiData> model, std::size_t frameSize);
  void Restart() noexcept;
  // No frame with this number or a higher one comes out.
  void EndBefore(std::uint32_t frame) noexcept { endFrame_ = frame; }

 private:
  static constexpr std::size_t kContext = 17;  // frames
  static constexpr std::size_t kMostGaussians = 18;

  struct Near {
    std::int64_t distance;
    std::size_t gaussian;
  };

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void SelectGaussians();
  std::int64_t DistanceTo(std::size_t gaussian, std::int64_t bound) const noexcept;
  void Project(std::size_t gaussian, std::int64_t posterior) noexcept;
  void ComputeSpread() noexcept;
  void AddSpread() noexcept;
  void AddInput() noexcept;
  void Advance() noexcept;

  Ref<const FmmiData> model_;
  std::size_t nbrValues_ = 0;
  std::size_t nbrGroups_ = 0;  // of eight differences, which share a byte of a matrix

  std::vector<std::uint8_t> input_;  // the last one
  std::vector<Near> nearest_;
  std::vector<std::int64_t> differences_;  // and a constant
  std::vector<std::int64_t> subsets_;      // sums of all subsets of each group
  std::vector<std::int64_t> projections_;  // of each value
  std::vector<std::int64_t> spread_;       // value by value, over the context

  // Sums for the frames around, the oldest at current_; a bit is set where a frame has come.
  std::vector<std::int64_t> ring_;
  std::size_t current_ = 0;
  std::uint32_t hasFrame_ = 0;

  bool isFirst_ = true;
  std::uint32_t nextFrame_ = 0;
  std::uint32_t endFrame_ = kNever;
};

}  // namespace tessal
