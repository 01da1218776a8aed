// Runs the model's neural network over a sliding window of features, one output for each frame.
//
// That is the most expensive step of a front end, so it can be spared: the network sees every n-th
// frame only, and its output holds for n frames; and with the coarse step first every 2n-th, and
// those between only where the outputs differ. Several windows share one pass over the weights.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/modules/speech_detection.h"
#include "tessal/platform/neural_net.h"

namespace tessal {

struct NetworkOptions {
  std::uint32_t step = 1;  // frames for which an output holds; networks may refuse more than 1
  bool isBatched = true;
  bool isCoarse = false;
  std::int32_t threshold = -1;  // from which change on outputs differ; below 0: the usual
  bool isAlwaysPrompt = false;  // no waiting for a whole batch
  bool operator==(const NetworkOptions&) const = default;
};

// Inputs: 0 u8 features, 1 two bytes more, for networks that take them. Output: u8 for each output
// of the network, or i16.
class FxNeuralNet final : public FxModule {
 public:
  explicit FxNeuralNet(FxRate rate);

  // Null: nothing comes out. DataError, and nothing changes, for a network that doesn't fit.
  void SetModel(Ref<const NeuralNetSection> network, Ref<const NetworkInputInfo> input);
  // Restarts.
  void SetOptions(const NetworkOptions& options);
  const NetworkOptions& options() const noexcept { return options_; }
  // Attaches the inputs, or detaches them.
  void SetActive(bool isActive);

  void Restart() noexcept { Restart(0); }
  // The same audio again: prompt outputs, if wanted, begin only where the last run had got to.
  void RestartSame() noexcept;
  // No frame with this number or a higher one comes out.
  void EndBefore(std::uint32_t frame) noexcept { endFrame_ = frame; }

  std::uint32_t bytesPerOutput() const noexcept { return isWide_ ? 2 : 1; }

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void Restart(std::uint32_t nbrBatches) noexcept;
  void Configure();

  void Push(const std::byte* frame) noexcept;
  void Drop(std::size_t nbrFrames) noexcept;
  std::size_t NbrNeeded(std::size_t nbrItems, std::size_t spacing) const noexcept {
    return spacing * (nbrItems - 1) + windowLength_;
  }
  // Runs the network on windows that begin `spacing` frames apart.
  void Forward(std::size_t nbrItems, std::size_t spacing);
  void Evaluate(std::size_t spacing);
  void Refine();
  void Flush();
  bool HasChanged() const noexcept;
  void Write();

  const std::uint32_t inputBytes_, blockSize_;

  Ref<const NeuralNetSection> network_;
  Ref<const NetworkInputInfo> input_;
  NetworkOptions options_;
  bool isActive_ = false;
  std::vector<std::uint32_t> selection_;
  bool hasExtra_ = false;
  bool isWide_ = false;
  std::size_t frameBytes_ = 0;    // in the window
  std::size_t windowLength_ = 0;  // frames
  std::size_t outputBytes_ = 0;   // of a frame that comes out

  // Derived from the options and what the network allows.
  std::size_t batchSize_ = 1;
  std::size_t step_ = 1, coarseStep_ = 1;
  std::int64_t firstThreshold_ = 0, secondThreshold_ = 0;

  std::optional<NeuralNetRun> run_;
  std::vector<const std::byte*> items_, outputs_;

  // Frames from the window of the next output on; they slide through the buffer.
  std::vector<std::byte> history_;
  std::size_t first_ = 0, nbrHeld_ = 0;
  std::vector<std::byte> lastFrame_;

  // Outputs, each for as many frames as `repeat_` says.
  std::vector<std::vector<std::byte>> rows_, coarseRows_;
  std::size_t nbrRows_ = 0, row_ = 0;
  std::size_t repeat_ = 1, nbrRepeated_ = 0;

  bool isRefining_ = false;  // the windows between the last ones are due
  std::uint32_t nbrBatchesLeft_ = 0;
  std::uint32_t nbrIn_ = 0, nbrOut_ = 0;
  std::uint32_t endFrame_ = kNever;
};

}  // namespace tessal
