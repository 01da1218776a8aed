/*
 * Turns segments of samples into cepstral coefficients, and takes noise out of log band energies,
 * all in float. The cepstrum's tables are worked out once in its constructor, so that a run only
 * windows, transforms, sums bands, takes logarithms and multiplies by a cosine matrix. The
 * suppressor carries its noise estimate, speech odds and last gains from frame to frame, so its
 * frames must come in order. Neither class calls the other.
 */
#include "float_front_end.h"

#include <fftw3.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace tessal::bench {

struct FloatCepstrum::Plan {
  // Relies on the members' order: both buffers must exist before the plan is made. FFTW_MEASURE
  // overwrites them while planning, so input is written only afterwards.
  Plan()
      : in(fftwf_alloc_real(kTransform)),
        out(fftwf_alloc_complex(kTransform / 2 + 1)),
        plan(fftwf_plan_dft_r2c_1d(kTransform, in, out, FFTW_MEASURE)) {}
  ~Plan() {
    fftwf_destroy_plan(plan);
    fftwf_free(in);
    fftwf_free(out);
  }
  float* in;
  fftwf_complex* out;
  fftwf_plan plan;
  // Holds 136 values, of which a run fills the first 128; the rest stay zero.
  alignas(32) std::array<float, kTransform / 2 + 8> powers{};
};

FloatCepstrum::FloatCepstrum(std::span<const std::int16_t> window, std::span<const Band> bands,
                             std::size_t nbrCoefficients)
    : energies_(bands.size()), result_(nbrCoefficients), plan_(std::make_unique<Plan>()) {
  for (const std::int16_t value : window) window_.push_back(value / 32768.f);
  for (const Band& band : bands) {
    // The weights of all bands lie end to end, so the size before appending is where this band's
    // begin.
    bands_.push_back({band.start, band.weights.size(), weights_.size()});
    for (const std::uint16_t weight : band.weights) {
      // The weight times 2^-shift: weight 3 with shift 2 becomes 0.75.
      weights_.push_back(std::ldexp(static_cast<float>(weight), -band.shift));
    }
  }
  for (std::size_t k = 0; k < nbrCoefficients; ++k) {
    for (std::size_t j = 0; j < bands.size(); ++j) {
      // Row k, column j of a cosine transform without scaling, stored row by row. Row 0 is all
      // ones, so coefficient 0 is the plain sum of the log energies.
      cosines_.push_back(std::cos(std::numbers::pi_v<float> * static_cast<float>(k * (2 * j + 1)) /
                                  static_cast<float>(2 * bands.size())));
    }
  }
}

FloatCepstrum::~FloatCepstrum() = default;

// The span returned views `result_`, which the next run overwrites.
std::span<const float> FloatCepstrum::Run(const std::int16_t* samples) {
  float* const in = plan_->in;
  const std::size_t size = window_.size();
  const std::size_t first = std::min(size, kTransform);
  for (std::size_t i = 0; i < first; ++i) in[i] = window_[i] * samples[i];
  for (std::size_t i = first; i < kTransform; ++i) in[i] = 0;
  // Samples beyond the transform are added onto its start: of a window of 400, sample 256 goes to
  // place 0 and 399 to place 143. This keeps the values at the 256 frequencies exact. A window may
  // have at most 512 samples, or the index leaves the buffer.
  for (std::size_t i = kTransform; i < size; ++i) in[i - kTransform] += window_[i] * samples[i];
  fftwf_execute(plan_->plan);
  for (std::size_t k = 0; k < kTransform / 2; ++k) {
    plan_->powers[k] = plan_->out[k][0] * plan_->out[k][0] + plan_->out[k][1] * plan_->out[k][1];
  }
  for (std::size_t c = 0; c < bands_.size(); ++c) {
    const FloatBand& band = bands_[c];
    // Starting at 1000 keeps the logarithm finite for silence, which gives about 6.9.
    float sum = 1000;
    for (std::size_t i = 0; i < band.size; ++i) {
      sum += weights_[band.firstWeight + i] * plan_->powers[band.start + i];
    }
    energies_[c] = sum;
  }
  for (float& energy : energies_) energy = std::log(energy);
  for (std::size_t k = 0; k < result_.size(); ++k) {
    float sum = 0;
    for (std::size_t j = 0; j < energies_.size(); ++j) {
      sum += cosines_[k * energies_.size() + j] * energies_[j];
    }
    result_[k] = sum;
  }
  return result_;
}

FloatSuppressor::FloatSuppressor(std::size_t nbrBands)
    : nbrBands_(nbrBands),
      energies_(nbrBands),
      noise_(nbrBands),
      before_(nbrBands, 1),
      gains_(nbrBands) {}

float FloatSuppressor::Run(const float* bands, float* clean) {
  const std::size_t n = nbrBands_;
  for (std::size_t c = 0; c < n; ++c) energies_[c] = std::exp(bands[c]);
  // The first five frames set the noise to their running mean, with shares 1, 1/2, 1/3, 1/4, 1/5.
  // The first replaces the zeros outright, so the divisions below have a noise level to work with.
  if (nbrFrames_++ < 5) {
    const float share = 1.f / static_cast<float>(nbrFrames_);
    for (std::size_t c = 0; c < n; ++c) noise_[c] += share * (energies_[c] - noise_[c]);
  }
  // How much the bands rise above the noise says how the odds of speech change.
  float rise = 0;
  for (std::size_t c = 0; c < n; ++c) rise += energies_[c] / noise_[c];
  const float ratio = rise / static_cast<float>(n);
  const float odds = std::exp(odds_);
  // `odds_` is a logarithm. The fraction moves the old odds one frame on, and stays between 0.25
  // and 9; the cap of 16 then bounds the sum, so that exp can't overflow. In the first frame the
  // ratio is 1: ln(1.1 / 0.9) - 2.4 + 1 is about -1.2, a speech probability of 0.23.
  odds_ = std::log((0.9f * odds + 0.2f) / (0.1f * odds + 0.8f)) - 2.4f + std::min(ratio, 16.f);
  const float speech = 1 / (1 + std::exp(-odds_));
  // The surer the speech, the slower the noise follows, at most a tenth of the way per frame.
  const float pace = 0.1f * (1 - speech);
  for (std::size_t c = 0; c < n; ++c) noise_[c] += pace * (energies_[c] - noise_[c]);
  for (std::size_t c = 0; c < n; ++c) {
    const float posterior = std::max(energies_[c] / noise_[c], 1.f);
    // `before_` still holds the previous frame's value here. As the posterior is at least 1, the
    // prior stays positive.
    const float prior = 0.67f * before_[c] + 0.33f * (posterior - 0.75f);
    const float share = prior / (1 + prior);
    // exp(E1(v) / 2), by its usual approximation.
    const float v = std::max(share * posterior, 1e-4f);
    const float integral = std::log(1 + 0.5615f / v) * std::exp(-v);
    const float gain = std::clamp(share * std::exp(0.5f * integral), 0.22f, 1.f);
    // Squared because the gain is for amplitudes and the bands are energies. The floor of 0.22
    // becomes 0.0484, so a band drops by at most about 3.03 in the log.
    gains_[c] = gain * gain;
    before_[c] = gains_[c] * posterior;
  }
  // Each band is read before its place is written, so `clean` may be the same array as `bands`.
  for (std::size_t c = 0; c < n; ++c) clean[c] = bands[c] + std::log(gains_[c]);
  return speech;
}

}  // namespace tessal::bench
