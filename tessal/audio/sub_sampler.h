// Converts samples from the rate of the input to the one that a model needs.
//
// Between two input samples there are L - 1 zeros; a low-pass filter makes a smooth curve of that,
// and every M-th value of it is an output sample. Only the coefficients that meet a sample are
// multiplied: for each of L phases they stand together.
//
// 44.1 kHz is converted as 44 kHz, so that times grow by 0.23 %.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "tessal/audio/chain_block.h"
#include "tessal/audio/frame_layout.h"
#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/platform/config.h"

namespace tessal {

inline constexpr std::uint32_t kSubSamplerClosed = 0x33942750;
inline constexpr std::uint32_t kSubSamplerOpen = 0x3394276e;
inline constexpr std::uint32_t kSubSamplerClosedWithConsumer = 0x33942781;
inline constexpr std::uint32_t kSubSamplerReady = 0x339427a3;
inline constexpr std::uint32_t kSubSamplerRunning = 0x339427f3;

inline constexpr ParamId kUpsamplingEnabled = 0x629ac014;

struct ResamplingFilter {
  std::uint32_t up = 1;    // L
  std::uint32_t down = 1;  // M
  std::uint32_t shift = 0;
  std::vector<std::int16_t> coefficients;  // their sum is about L * 2^shift
};

// The same, ready for use: phase by phase, each filled up with zeros to whole vectors.
struct PolyphaseFilter {
  std::uint32_t up = 1, down = 1, shift = 0;
  std::size_t nbrTaps = 0, nbrTapsOfPhase = 0;
  std::vector<std::int16_t> phases{};
};

class SubSampler final : public ChainBlock, public ConfigObject {
 public:
  SubSampler();

  bool IsInputRateSupported(std::uint32_t hz) const;
  // Used for all rates; nothing: the built-in ones again. ArgError for a filter that can't work, or
  // whose sums may overflow.
  void SetFilter(std::optional<ResamplingFilter> filter);
  void SetOutputRate(std::uint32_t hz);
  void SetOutputRateFromModel(const FxNNSections& model) {
    SetOutputRate(model.GetSamplingFrequency());
  }

  // --- AudioConsumer ---
  void SetAudioType(const AudioType& type) override;
  void Start() override;
  void Stop() override;
  void SetFrameOffset(std::uint32_t frames) override;
  void Notify(Notice notice, std::uint32_t value) override;
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override;
  void PassParam(ParamId id, ParamValue value) override;

  std::uint32_t GetState() const noexcept override;
  IConfig& Config() noexcept { return *this; }

 private:
  enum class Problem { None, NoRate, NoInput };
  // What came beside the samples that make an output frame.
  struct SideValues {
    std::uint32_t count = 0;
    std::int32_t mostProb = INT32_MIN;
    std::array<std::uint32_t, 8> nbrBits{};
  };

  PushResult Push(std::span<const std::byte> frame) override;
  const AudioType* BorrowOutputType() const noexcept override { return &outputType_; }
  void CheckCanModifyParam(ParamId) const override { CheckNotRunning(); }

  const ResamplingFilter* PickFilter(std::uint32_t from, std::uint32_t to) const;
  void Configure();
  void ConvertType();
  void UseFilter(const ResamplingFilter& filter);
  void Convert(std::span<const std::byte> frame);
  std::span<const std::byte> TakeFrame();
  bool IsAllConverted() const noexcept;

  std::optional<ResamplingFilter> ownFilter_;
  std::uint32_t outputRate_ = 0;
  AudioType inputType_, outputType_;
  FrameLayout input_, output_;
  bool isIdentity_ = false;
  Problem problem_ = Problem::NoInput;
  std::string message_;

  PolyphaseFilter filter_;
  std::vector<std::int16_t> history_;  // input samples that are still needed, and some room
  std::size_t historySize_ = 0;
  std::uint64_t historyBegin_ = 0;   // of the first of them, in input samples
  std::uint64_t nextOutput_ = 0;     // in upsampled samples
  std::vector<std::int16_t> ready_;  // output samples
  std::vector<std::byte> frame_;
  SideValues side_[2];  // of the next output frame, and the one behind it
  std::uint64_t nbrFramesIn_ = 0, nbrFramesOut_ = 0;
  std::optional<std::pair<Notice, std::uint32_t>> heldNotice_;
  bool isConsumerCallWanted_ = false;
};

}  // namespace tessal
