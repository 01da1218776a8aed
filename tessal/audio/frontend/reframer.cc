/*
 * Collects 16-bit samples from frames of one length and gives them out in frames of another.
 * SetTypes() works out both layouts; then Push() adds each frame that comes, and Take() is called
 * for as long as HasFrame() holds. Speech probability and frame info are stored once per sample,
 * so that a new frame made of parts of several old ones weighs each by its share. Take() turns
 * them into one value per frame again.
 */
#include "tessal/audio/frontend/reframer.h"

#include <algorithm>
#include <cstring>

#include "tessal/platform/bytes.h"
#include "tessal/platform/wrap.h"

namespace tessal {

void Reframer::SetTypes(const AudioType& received, std::uint32_t frameShift) {
  input_ = FrameLayout(received);
  outputType_ = received;
  // Nothing is to be done if no length is asked for, the type has no format, or the frames already
  // have that length.
  isActive_ = frameShift != 0 && received.HasFormat() && input_.samples.count != frameShift;
  if (isActive_) outputType_.SetFrameShift(static_cast<std::uint16_t>(frameShift));
  output_ = FrameLayout(outputType_);
  outputShift_ = frameShift;
  frame_.assign(outputType_.GetFrameSizeBytes(), std::byte{0});
  // What still waits was read by the old layout.
  Clear();
}

void Reframer::Clear() noexcept {
  samples_.clear();
  speechProbs_.clear();
  frameInfos_.clear();
}

void Reframer::Push(std::span<const std::byte> frame) {
  const std::size_t count = input_.samples.count;
  const std::size_t size = samples_.size();
  samples_.resize(size + count);
  std::memcpy(samples_.data() + size, frame.data() + input_.samples.offset, 2 * count);
  if (input_.speechProbKind != 0) {
    const std::byte* const at = frame.data() + input_.speechProb.offset;
    const std::int32_t value =
        input_.speechProbKind == 1 ? LoadLe<std::uint16_t>(at) : LoadLe<std::int8_t>(at);
    // With 160 samples per frame, the value counts 160 times; so the lists stay as long as
    // `samples_`, and one index means one sample.
    speechProbs_.insert(speechProbs_.end(), count, value);
  }
  if (input_.frameInfoKind != 0) {
    frameInfos_.insert(frameInfos_.end(), count,
                       LoadLe<std::uint8_t>(frame.data() + input_.frameInfo.offset));
  }
}

std::span<const std::byte> Reframer::Take() {
  const std::size_t count = outputShift_;
  std::memcpy(frame_.data() + output_.samples.offset, samples_.data(), 2 * count);
  const auto drop = [count](auto& values) {
    values.erase(values.begin(), values.begin() + static_cast<std::ptrdiff_t>(count));
  };
  drop(samples_);
  if (output_.speechProbKind != 0) {
    std::int64_t sum = 0;
    // There is at least one value: an active reframer has a shift above 0, and HasFrame() must
    // hold.
    std::int32_t most = speechProbs_[0];
    for (std::size_t i = 0; i < count; ++i) {
      sum += speechProbs_[i];
      most = std::max(most, speechProbs_[i]);
    }
    std::byte* const at = frame_.data() + output_.speechProb.offset;
    const auto n = static_cast<std::int64_t>(count);
    if (output_.speechProbKind == 1) {
      StoreLe(at, Saturate<std::uint16_t>((sum + n / 2) / n));
    } else if (output_.speechProbKind == 2) {
      // Rounded from the lowest value on, so that halves go up.
      const std::int64_t mean = (sum + 128 * n + n / 2) / n;
      // Values -2, -2, -2, -1 have the mean -1.75: (-7 + 512 + 2) / 4 = 126, less 128 is -2.
      // Without the shift, the division would cut -1.25 to -1.
      StoreLe(at, static_cast<std::int8_t>(std::min<std::int64_t>(mean, 255) - 128));
    } else {
      // The remaining kind takes the highest value instead of the mean.
      StoreLe(at, static_cast<std::int8_t>(most));
    }
    drop(speechProbs_);
  }
  if (output_.frameInfoKind != 0) {
    std::uint8_t bits = 0;
    for (int bit = 0; bit < 8; ++bit) {
      const auto nbrSet = std::count_if(
          frameInfos_.begin(), frameInfos_.begin() + static_cast<std::ptrdiff_t>(count),
          [bit](std::uint8_t info) { return (info >> bit & 1) != 0; });
      // A bit is set if more than half of the samples have it: of 10 samples 6 are needed, of 5
      // samples 3.
      if (static_cast<std::size_t>(nbrSet) > count / 2) bits |= static_cast<std::uint8_t>(1 << bit);
    }
    StoreLe(frame_.data() + output_.frameInfo.offset, bits);
    drop(frameInfos_);
  }
  return frame_;
}

}  // namespace tessal
