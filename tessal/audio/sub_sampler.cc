#include "tessal/audio/sub_sampler.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <numbers>

#include "tessal/platform/error.h"
#include "tessal/platform/vector_clones.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr std::size_t kVector = 16;

struct Row {
  std::uint32_t from, to;  // Hz
  std::uint32_t up, down;
  std::uint32_t nbrTaps;
  std::uint32_t shift;
  double edge;  // Hz, where half of the amplitude is left
};
constexpr Row kRows[] = {
    {11000, 8000, 8, 11, 301, 14, 3894},   {16000, 8000, 1, 2, 61, 15, 3876},
    {20000, 8000, 2, 5, 61, 14, 3590},     {22000, 8000, 4, 11, 301, 15, 3894},
    {24000, 8000, 1, 3, 81, 15, 3870},     {32000, 8000, 1, 4, 121, 15, 4000},
    {44000, 8000, 2, 11, 301, 15, 3894},   {48000, 8000, 1, 6, 121, 15, 3864},
    {16000, 11000, 11, 16, 301, 15, 5324}, {20000, 11000, 11, 20, 331, 14, 5390},
    {22000, 11000, 1, 2, 61, 15, 5330},    {24000, 11000, 11, 24, 451, 14, 5412},
    {32000, 11000, 11, 32, 641, 14, 5544}, {44000, 11000, 1, 4, 121, 15, 5500},
    {48000, 11000, 11, 48, 961, 14, 5544}, {8000, 11000, 11, 8, 221, 14, 3894},
    {20000, 16000, 4, 5, 101, 14, 7480},   {22000, 16000, 8, 11, 301, 14, 7788},
    {24000, 16000, 2, 3, 81, 14, 7512},    {32000, 16000, 1, 2, 61, 15, 7752},
    {44000, 16000, 4, 11, 301, 15, 7788},  {48000, 16000, 1, 3, 81, 15, 7740},
    {8000, 16000, 2, 1, 81, 14, 3880},     {11000, 16000, 16, 11, 321, 14, 5324},
};
constexpr double kStopBand = 0.56;  // of the lower rate

// The modified Bessel function of order 0.
double Bessel(double x) {
  double sum = 1, term = 1;
  for (int k = 1; term > 1e-12 * sum; ++k) {
    term *= x * x / (4.0 * k * k);
    sum += term;
  }
  return sum;
}

// A sinc under a Kaiser window that is as wide as the stop band allows.
ResamplingFilter Design(const Row& row) {
  ResamplingFilter filter{row.up, row.down, row.shift, {}};
  const double rate = static_cast<double>(row.from) * row.up;
  const double transition =
      2 * (kStopBand * std::min(row.from, row.to) - row.edge) / rate * 2 * std::numbers::pi;
  const double attenuation = 2.285 * (row.nbrTaps - 1) * transition + 8;
  const double beta =
      std::clamp(attenuation > 50 ? 0.1102 * (attenuation - 8.7)
                                  : 0.5842 * std::pow(std::max(attenuation - 21, 0.0), 0.4) +
                                        0.07886 * std::max(attenuation - 21, 0.0),
                 3.25, 7.0);
  const double centre = (row.nbrTaps - 1) / 2.0;
  std::vector<double> values;
  double sum = 0;
  for (std::uint32_t k = 0; k < row.nbrTaps; ++k) {
    const double t = k - centre;
    const double x = 2 * std::numbers::pi * row.edge / rate * t;
    const double window = Bessel(beta * std::sqrt(1 - t * t / (centre * centre))) / Bessel(beta);
    values.push_back((t == 0 ? 1 : std::sin(x) / x) * window);
    sum += values.back();
  }
  const double scale = std::ldexp(row.up, static_cast<int>(row.shift)) / sum;
  for (const double value : values) {
    filter.coefficients.push_back(Saturate<std::int16_t>(std::lround(value * scale)));
  }
  return filter;
}

// Where the filter is: the first sample that a coefficient meets, and the phase that meets it.
struct FilterPlace {
  std::size_t at;
  std::uint32_t phase;
};

// Writes as many samples as can be made of the history, and returns how many.
// REQUIRES: room for all; the history goes on for kVector samples behind its end.
TESSAL_VECTOR_CLONES
std::size_t RunFilter(const PolyphaseFilter& filter, std::span<const std::int16_t> history,
                      FilterPlace place, std::int16_t* out) noexcept {
  const std::size_t lastTap = (filter.nbrTaps - 1) / filter.up;
  const std::size_t nbrLongPhases = (filter.nbrTaps - 1) % filter.up + 1;
  const std::uint32_t step = filter.down / filter.up, rest = filter.down % filter.up;
  const std::int32_t half = filter.shift == 0 ? 0 : 1 << (filter.shift - 1);
  std::size_t count = 0;
  while (place.at + lastTap < history.size() + (place.phase < nbrLongPhases ? 0 : 1)) {
    const std::int16_t* const taps = &filter.phases[place.phase * filter.nbrTapsOfPhase];
    const std::int16_t* const samples = history.data() + place.at;
    std::int32_t sum = half;
    // Whole vectors, so that the compiler needs no other code.
    for (std::size_t i = 0; i < filter.nbrTapsOfPhase / kVector * kVector; ++i) {
      sum += taps[i] * samples[i];
    }
    out[count++] = Saturate<std::int16_t>(sum >> filter.shift);
    place.at += step;
    if (place.phase < rest) {
      place.phase += filter.up;
      ++place.at;
    }
    place.phase -= rest;
  }
  return count;
}

const ResamplingFilter& FilterOf(std::size_t row) {
  static const auto filters = [] {
    std::array<ResamplingFilter, std::size(kRows)> all;
    std::ranges::transform(kRows, all.begin(), Design);
    return all;
  }();
  return filters[row];
}

// Within half a percent of `expected`.
bool IsNear(std::uint32_t expected, std::uint32_t hz) noexcept {
  const std::uint32_t difference = expected > hz ? expected - hz : hz - expected;
  return difference <= std::uint64_t{expected} * 5 / 1000;
}

}  // namespace

SubSampler::SubSampler() : ChainBlock("SubSampler"), ConfigObject(std::pmr::new_delete_resource()) {
  params_.AddPublicParam(kUpsamplingEnabled, 0, ParameterCheck_NoCheck);
  Configure();
}

std::uint32_t SubSampler::GetState() const noexcept {
  if (isRunning_) return kSubSamplerRunning;
  if (isOpen_) return consumer_ != nullptr ? kSubSamplerReady : kSubSamplerOpen;
  return consumer_ != nullptr ? kSubSamplerClosedWithConsumer : kSubSamplerClosed;
}

// Configuration.

// Null: there is none.
const ResamplingFilter* SubSampler::PickFilter(std::uint32_t from, std::uint32_t to) const {
  if (ownFilter_) return &*ownFilter_;
  for (std::size_t i = 0; i < std::size(kRows); ++i) {
    if (IsNear(kRows[i].from, from) && IsNear(kRows[i].to, to)) return &FilterOf(i);
  }
  return nullptr;
}

bool SubSampler::IsInputRateSupported(std::uint32_t hz) const {
  if (ownFilter_ || IsNear(hz, outputRate_)) return true;
  if (hz < outputRate_ && params_.GetParam(kUpsamplingEnabled) == 0) return false;
  return PickFilter(hz, outputRate_) != nullptr;
}

void SubSampler::SetFilter(std::optional<ResamplingFilter> filter) {
  CheckNotRunning();
  if (filter) {
    const std::size_t nbrTaps = filter->coefficients.size();
    bool isSound = filter->up != 0 && filter->up <= 1024 && filter->down != 0 &&
                   filter->down <= 1024 && filter->shift < 31 && nbrTaps != 0 && nbrTaps <= 65536;
    for (std::size_t phase = 0; isSound && phase < filter->up; ++phase) {
      std::uint64_t sum = 0;
      for (std::size_t k = phase; k < nbrTaps; k += filter->up) {
        sum += static_cast<std::uint64_t>(std::abs(int{filter->coefficients[k]}));
      }
      isSound = sum * 32768 + (1ull << filter->shift) < 1ull << 31;
    }
    if (!isSound) throw ArgError("The filter can't be used");
  }
  ownFilter_ = std::move(filter);
  Configure();
}

void SubSampler::SetOutputRate(std::uint32_t hz) {
  CheckNotRunning();
  outputRate_ = hz;
  Configure();
}

void SubSampler::SetAudioType(const AudioType& type) {
  CheckNotRunning();
  type.CheckByteOrder();
  const bool isUsable = type.IsMonoSampleStream();
  if (isUsable && (type.GetSamplingFrequency() == 0 || type.GetFrameShift() == 0)) {
    throw InternalError(0x7e90e2a0, "Samples without a rate");
  }
  inputType_ = isUsable ? type : AudioType();
  inputFrameBytes_ = inputType_.GetFrameSizeBytes();
  Configure();
}

void SubSampler::UseFilter(const ResamplingFilter& filter) {
  const std::size_t nbrTaps = filter.coefficients.size();
  const std::size_t nbrTapsOfPhase =
      ((nbrTaps + filter.up - 1) / filter.up + kVector - 1) / kVector * kVector;
  filter_ = {filter.up, filter.down, filter.shift, nbrTaps, nbrTapsOfPhase, {}};
  filter_.phases.resize(nbrTapsOfPhase * filter.up);
  for (std::size_t k = 0; k < nbrTaps; ++k) {
    filter_.phases[k % filter.up * nbrTapsOfPhase + k / filter.up] = filter.coefficients[k];
  }
}

// REQUIRES: a filter is in use. Throws when the frames get too long.
void SubSampler::ConvertType() {
  // Stands unless all goes well.
  problem_ = Problem::NoRate;
  message_ = "Frames of this length can't be converted";
  const auto convert = [this](std::uint32_t x) {
    return std::uint64_t{x} * filter_.up / filter_.down;
  };
  const auto shift = static_cast<std::uint16_t>(convert(inputType_.GetFrameShift()));
  if (shift == 0) return;
  AudioType type = inputType_;
  type.SetSamplingFrequency(static_cast<std::uint32_t>(convert(type.GetSamplingFrequency())));
  type.SetFrameShift(shift);
  type.SetUpperBandLimit(std::min(inputType_.GetUpperBandLimit(), type.GetSamplingFrequency() / 2));
  outputType_ = type;
  problem_ = Problem::None;
  message_.clear();
}

void SubSampler::Configure() {
  outputType_.Reset();
  problem_ = Problem::None;
  message_.clear();
  const std::uint32_t from = inputType_.GetSamplingFrequency();
  isIdentity_ = !ownFilter_ && IsNear(from, outputRate_);
  if (!inputType_.HasFormat()) {
    problem_ = Problem::NoInput;
    message_ =
        "Inconsistency in a subsampler object. No or an unsupported AudioType is used as input for "
        "the SubSampler object.";
  } else if (isIdentity_) {
    outputType_ = inputType_;
  } else if (const ResamplingFilter* const filter = PickFilter(from, outputRate_)) {
    UseFilter(*filter);
    ConvertType();
  } else {
    problem_ = Problem::NoRate;
    message_ = "Error in subsampler. Requesting to resample from " + std::to_string(from) +
               "Hz to " + std::to_string(outputRate_) + "Hz. This is not a supported pair.";
  }
  input_ = FrameLayout(inputType_);
  output_ = FrameLayout(outputType_);
  frame_.assign(outputType_.GetFrameSizeBytes(), std::byte{0});
  if (consumer_ != nullptr) consumer_->SetAudioType(outputType_);
}

// Utterances.

void SubSampler::Start() {
  CheckReady();
  if (problem_ == Problem::NoInput) throw InconsistentError(message_);
  if (problem_ == Problem::NoRate) throw NotSupportedError(message_);
  const std::uint32_t from = inputType_.GetSamplingFrequency();
  if (!isIdentity_ && !ownFilter_ && from < outputRate_ &&
      params_.GetParam(kUpsamplingEnabled) == 0) {
    throw InconsistentError("Error in subsampler. Requesting to resample from " +
                            std::to_string(from) + "Hz to " + std::to_string(outputRate_) +
                            "Hz. This is not a supported pair. Check whether upsampling is "
                            "enabled.");
  }
  StartWith(*consumer_);
  // The filter begins in the middle, so that nothing is delayed: before the first sample are zeros.
  historySize_ = isIdentity_ ? 0 : (filter_.nbrTaps - 1) / 2 / filter_.up;
  history_.assign(historySize_, 0);
  historyBegin_ = 0;
  nextOutput_ = 0;
  ready_.clear();
  side_[0] = side_[1] = SideValues();
  nbrFramesIn_ = nbrFramesOut_ = 0;
  heldNotice_.reset();
  isConsumerCallWanted_ = false;
}

void SubSampler::Stop() {
  CheckRunning();
  EndRunning();
  consumer_->Stop();
}

void SubSampler::SetFrameOffset(std::uint32_t frames) {
  CheckRunning();
  if (isIdentity_) {
    consumer_->SetFrameOffset(frames);
    return;
  }
  const std::uint64_t samples =
      (std::uint64_t{frames} * inputType_.GetFrameShift() * filter_.up + filter_.down / 2) /
      filter_.down;
  consumer_->SetFrameOffset(static_cast<std::uint32_t>(samples / outputType_.GetFrameShift()));
}

void SubSampler::ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) {
  CheckRunning();
  consumer_->ReportEvent(observation, a, b);
}

void SubSampler::PassParam(ParamId id, ParamValue value) {
  CheckRunning();
  consumer_->PassParam(id, value);
}

// An end waits until the last samples have left the filter.
void SubSampler::Notify(Notice notice, std::uint32_t value) {
  CheckRunning();
  // The end of speech has a frame of its own: whoever hears of it needs no more samples.
  const bool waits = IsEnd(notice) && notice != Notice::EndOfSpeech;
  if (waits && !IsAllConverted()) {
    heldNotice_ = {notice, value};
  } else {
    consumer_->Notify(notice, value);
  }
}

bool SubSampler::IsAllConverted() const noexcept {
  return nbrFramesIn_ * inputType_.GetFrameShift() <=
         nbrFramesOut_ * outputType_.GetFrameShift() * filter_.down / filter_.up;
}

// Nothing stands for a frame of zeros.
void SubSampler::Convert(std::span<const std::byte> frame) {
  const std::size_t count = inputType_.GetFrameShift();
  const std::size_t size = historySize_;
  historySize_ += count;
  history_.resize(std::max(history_.size(), historySize_ + kVector));
  std::int32_t prob = 0;
  std::uint8_t info = 0;
  if (frame.empty()) {
    std::fill_n(history_.begin() + static_cast<std::ptrdiff_t>(size), count, std::int16_t{0});
  } else {
    std::memcpy(history_.data() + size, frame.data() + input_.samples.offset, 2 * count);
    ++nbrFramesIn_;
    if (input_.speechProbKind == 1) {
      std::uint16_t value;
      std::memcpy(&value, frame.data() + input_.speechProb.offset, 2);
      prob = value;
    } else if (input_.speechProbKind != 0) {
      prob = static_cast<std::int8_t>(frame[input_.speechProb.offset]);
    }
    if (input_.frameInfoKind != 0) info = static_cast<std::uint8_t>(frame[input_.frameInfo.offset]);
  }

  // Samples stand at the multiples of L; the first one that a coefficient meets decides the phase.
  const std::uint32_t up = filter_.up;
  const std::uint64_t offset = (filter_.nbrTaps - 1) / 2 % up;
  const std::uint64_t first = (nextOutput_ + up - 1 - offset) / up;
  const FilterPlace place{static_cast<std::size_t>(first - historyBegin_),
                          static_cast<std::uint32_t>(first * up + offset - nextOutput_)};
  const std::size_t nbrReady = ready_.size();
  ready_.resize(nbrReady + (historySize_ + 1) * up / filter_.down + 1);
  const std::size_t nbrNew =
      RunFilter(filter_, {history_.data(), historySize_}, place, ready_.data() + nbrReady);
  ready_.resize(nbrReady + nbrNew);
  nextOutput_ += nbrNew * std::uint64_t{filter_.down};

  if (!frame.empty() && (input_.speechProbKind != 0 || input_.frameInfoKind != 0)) {
    const std::size_t outputShift = outputType_.GetFrameShift();
    for (std::size_t i = nbrReady; i < ready_.size(); ++i) {
      SideValues& side = side_[std::min<std::size_t>(i / outputShift, 1)];
      ++side.count;
      side.mostProb = std::max(side.mostProb, prob);
      for (int bit = 0; bit < 8; ++bit) side.nbrBits[bit] += info >> bit & 1;
    }
  }
  const auto needed = static_cast<std::size_t>(
      std::min<std::uint64_t>(nextOutput_ / filter_.up - historyBegin_, historySize_));
  historySize_ -= needed;
  std::memmove(history_.data(), history_.data() + needed, 2 * historySize_);
  historyBegin_ += needed;
}

// Empty: there isn't a whole one.
std::span<const std::byte> SubSampler::TakeFrame() {
  const std::size_t count = outputType_.GetFrameShift();
  if (ready_.size() < count) return {};
  std::memcpy(frame_.data() + output_.samples.offset, ready_.data(), 2 * count);
  ready_.erase(ready_.begin(), ready_.begin() + static_cast<std::ptrdiff_t>(count));
  const SideValues side = std::exchange(side_[0], std::exchange(side_[1], SideValues()));
  if (output_.speechProbKind != 0) {
    std::memcpy(frame_.data() + output_.speechProb.offset, &side.mostProb,
                output_.speechProb.Bytes());
  }
  if (output_.frameInfoKind != 0) {
    // What most frames say; as many count as most.
    int bits = 0;
    for (int bit = 0; bit < 8 && side.count != 0; ++bit) {
      bits |= (side.count / 2 + side.nbrBits[bit]) / side.count << bit;
    }
    frame_[output_.frameInfo.offset] = static_cast<std::byte>(bits);
  }
  ++nbrFramesOut_;
  return frame_;
}

PushResult SubSampler::Push(std::span<const std::byte> frame) {
  PushResult result;
  const std::size_t outputShift = outputType_.GetFrameShift();
  if (isIdentity_ || isConsumerCallWanted_) {
    result = consumer_->PushData(frame);
  } else {
    if (ready_.size() < outputShift && (!frame.empty() || heldNotice_)) Convert(frame);
    result = consumer_->PushData(TakeFrame());
    if (heldNotice_ && IsAllConverted()) {
      const auto [notice, value] = *std::exchange(heldNotice_, std::nullopt);
      if (!result.ended) consumer_->Notify(notice, value);
      result.more = true;
    }
  }
  if (result.ended) {
    EndRunning();
    return result;
  }
  isConsumerCallWanted_ = result.more;
  if (!isIdentity_ && (ready_.size() >= outputShift || heldNotice_)) result.more = true;
  return result;
}

}  // namespace tessal
