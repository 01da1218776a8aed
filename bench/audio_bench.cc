// What the blocks of an audio chain cost: the converter for each sample that comes out, beside
// other converters, and the front end for each frame, beside its bare graph.
#include <speex/speex_resampler.h>

#include <cmath>
#include <cstdio>
#include <cstring>
#include <memory>
#include <numbers>
#include <vector>

#include "interleaved.h"
#include "tessal/audio/frontend/fx.h"
#include "tessal/audio/sub_sampler.h"
#include "tessal/authoring/fx_config_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/vector_clones.h"
#include "tessal/recognizer/singlethread/single_thread_rec.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/test_sound.h"

namespace tessal::bench {
namespace {

using Samples = std::vector<std::int16_t>;

// Hands on all samples, frame by frame. The utterance goes on.
void Push(AudioConsumer& consumer, std::span<const std::int16_t> samples, std::size_t shift) {
  // Only whole frames go in; samples behind the last one are left out. 44,100 samples with a shift
  // of 441 give 100 frames and no rest.
  for (std::size_t at = 0; at + shift <= samples.size(); at += shift) {
    // As long as the result says `more`, empty pushes follow, so that the next frame goes in only
    // when this one is finished.
    PushResult result = consumer.PushData(std::as_bytes(samples.subspan(at, shift)));
    while (result.more) result = consumer.PushData({});
  }
}

// Keeps one stream running across all calls of Run, so that starting it doesn't count. The samples
// are only referred to and have to outlive the object.
class Converter {
 public:
  Converter(std::uint32_t from, std::uint32_t to, const Samples& samples)
      : samples_(samples), from_(from), to_(to) {
    sampler_.SetConsumer(consumer_);
    sampler_.Open();
    sampler_.SetOutputRate(to);
    AudioType type;
    type.SetPCM16(from, 10);
    sampler_.SetAudioType(type);
    sampler_.Start();
  }
  std::size_t Run() {
    // Frames of 10 ms, as the audio type says: 160 samples at 16,000 Hz, 441 at 44,100 Hz.
    Push(sampler_, samples_, from_ / 100);
    // Calculated, not counted: whole seconds of input times the output rate. The division comes
    // first, so a rest of less than a second adds nothing, and input shorter than a second would
    // give 0.
    return samples_.size() / from_ * to_;
  }

 private:
  const Samples& samples_;
  const std::uint32_t from_, to_;
  // Stands before the sampler, so that it is destroyed after the sampler that refers to it.
  EndConsumer consumer_;
  SubSampler sampler_;
};

// One after the other, as the formula says; the compiler may do with it what it can do with ours.
TESSAL_VECTOR_CLONES std::size_t ConvertPlainly(const Samples& samples, std::size_t down,
                                                std::size_t nbrTaps, const Samples& taps,
                                                Samples& out) {
  // Keeps the capacity, so that later runs needn't allocate.
  out.clear();
  // The whole filter has to lie within the samples: 16,000 samples, a step of 2 and 61 taps give
  // 7,970 results.
  for (std::size_t at = 0; at + nbrTaps <= samples.size(); at += down) {
    // 32 bits are enough for the input used here: 81 taps of 300 and samples up to 8,000 sum up to
    // 194,400,000 at most.
    std::int32_t sum = 0;
    for (std::size_t k = 0; k < nbrTaps; ++k) sum += taps[k] * samples[at + k];
    // The taps count as fractions of 32,768, so the shift brings the sum back to the scale of the
    // samples.
    out.push_back(static_cast<std::int16_t>(sum >> 15));
  }
  return out.size();
}

// The same input in the same blocks of 10 ms through speexdsp. Unlike the converter's, its result
// is the number of samples that the library reports.
class Speex {
 public:
  Speex(std::uint32_t from, std::uint32_t to, int quality, const Samples& samples)
      : samples_(samples),
        shift_(from / 100),
        out_(to / 100 + 10),
        state_(speex_resampler_init(1, from, to, quality, nullptr), speex_resampler_destroy) {}
  std::size_t Run() {
    std::size_t count = 0;
    for (std::size_t at = 0; at + shift_ <= samples_.size(); at += shift_) {
      // Both counts go in as the room there is and come back as what was read and written, so they
      // have to be set anew for each block.
      auto nbrIn = static_cast<spx_uint32_t>(shift_);
      auto nbrOut = static_cast<spx_uint32_t>(out_.size());
      speex_resampler_process_int(state_.get(), 0, &samples_[at], &nbrIn, out_.data(), &nbrOut);
      count += nbrOut;
    }
    return count;
  }

 private:
  const Samples& samples_;
  const std::size_t shift_;
  Samples out_;
  std::unique_ptr<SpeexResamplerState, void (*)(SpeexResamplerState*)> state_;
};

// 12 ms at 16,000 Hz. The model, the audio type and the loops that push frames all have to agree
// with it.
constexpr std::size_t kShift = 192;

class FrontEnd {
 public:
  FrontEnd(bool hasAll, const Samples& samples)
      : samples_(samples), fx_(fst::MakeBufferReader(authoring::BuildFxConfig({{{}}}))) {
    authoring::ModelSpec spec;
    spec.frontEnd.frameShift = kShift;
    const Ref<AcMod> model = authoring::LoadModel(spec);
    fx_.SetFxConfig(model->BorrowFxNNSections());
    if (hasAll) {
      // Without `hasAll` no mask is set, and the front end keeps its own default.
      fx_.SetParam(kFxOutputMask, kAll);
      fx_.SetParam(ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM, 1);
    }
    fx_.SetConsumer(consumer_);
    fx_.Open();
    AudioType type;
    type.SetPCM16(16000, 12);
    fx_.SetAudioType(type);
    fx_.Start();
  }
  std::size_t Run() {
    Push(fx_, samples_, kShift);
    bool wasRestarted = false;
    // Taking the buffered audio is part of the measured time, but only where the constructor has
    // switched it on.
    if (fx_.GetParam(ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM) != 0) {
      fx_.BorrowBufferedPCM(wasRestarted);
    }
    return samples_.size() / kShift;
  }
  // Not a superset of kDefault: bit 18 is only in that one.
  static constexpr std::uint32_t kAll = 1 << 3 | 1 << 4 | 1 << 5 | 1 << 6 | 1 << 11 | 1 << 16;
  // Only the bare graph is given this mask. It has to select what Fx puts out by default, or the
  // two rows compare different work.
  static constexpr std::uint32_t kDefault = 1 << 6 | 1 << 11 | 1 << 16 | 1 << 18;

 private:
  const Samples& samples_;
  EndConsumer consumer_;
  Fx fx_;
};

// Drives the graph by hand with the frame shift of FrontEnd, so that the difference between the
// two is the cost of what Fx does around its graph.
class Graph {
 public:
  Graph(bool hasAll, const Samples& samples)
      : samples_(samples), graph_(FxRate::Hz16000, authoring::MakeFxConfigData({})) {
    authoring::ModelSpec spec;
    spec.frontEnd.frameShift = kShift;
    graph_.Configure(authoring::LoadModel(spec)->BorrowFxNNSections().FetchDescriptor());
    graph_.SelectOutputs(hasAll ? FrontEnd::kAll : FrontEnd::kDefault, {});
    graph_.SetReadsSamples(hasAll);
    graph_.Start();
  }
  std::size_t Run() {
    for (std::size_t at = 0; at + kShift <= samples_.size(); at += kShift) {
      // Two bytes for each sample, 384 for a frame.
      std::memcpy(graph_.Append(HostInput::Samples), &samples_[at], 2 * kShift);
      graph_.Run();
      // The results are thrown away, but each output is drained before the next frame is appended.
      while (graph_.Pull(HostOutput::Features) != nullptr) {
      }
      while (graph_.Pull(HostOutput::Samples) != nullptr) {
      }
    }
    return samples_.size() / kShift;
  }

 private:
  const Samples& samples_;
  FrontEndGraph graph_;
};

void RunAll() {
  constexpr std::uint32_t kPairs[][2] = {{16000, 8000}, {48000, 16000}, {44100, 16000}};
  // Step and number of taps for the plain loop, in the order of kPairs. It can only step by whole
  // samples, so from 44,100 Hz it takes every third one.
  constexpr std::size_t kTaps[][2] = {{2, 61}, {3, 81}, {3, 76}};
  for (std::size_t i = 0; i < std::size(kPairs); ++i) {
    const auto& [from, to] = kPairs[i];
    // One second of sound, and more taps than any of the loops uses.
    Samples samples(from), taps(1000, 300), out;
    for (std::size_t k = 0; k < samples.size(); ++k) {
      samples[k] = static_cast<std::int16_t>(
          8000 * std::sin(2 * std::numbers::pi * 700 * static_cast<double>(k) / from));
    }
    Converter ours(from, to, samples);
    Speex quick(from, to, 1, samples), good(from, to, 5, samples);
    std::vector<Row> rows = {
        {"converter", [&] { return ours.Run(); }},
        {"plain loop",
         [&] { return ConvertPlainly(samples, kTaps[i][0], kTaps[i][1], taps, out); }},
        {"speexdsp, quality 1", [&] { return quick.Run(); }},
        {"speexdsp, quality 5", [&] { return good.Run(); }},
    };
    Measure(rows);
    std::printf("From %u to %u Hz, for each sample that comes out:\n", from, to);
    for (const Row& row : rows) std::printf("  %-34s %8.1f ns\n", row.name.c_str(), row.best);
  }

  testing::TestSound sound(16000, 1);
  for (const std::size_t phrase : {15u, 16u, 17u}) sound.Phrase(phrase);
  const Samples samples(sound.samples().begin(), sound.samples().end());
  for (const bool hasAll : {false, true}) {
    FrontEnd frontEnd(hasAll, samples);
    Graph graph(hasAll, samples);
    std::vector<Row> rows = {{"front end", [&] { return frontEnd.Run(); }},
                             {"its graph", [&] { return graph.Run(); }}};
    // A first run lets buffers grow, so that the count below shows the allocations of a stream
    // that is under way.
    frontEnd.Run();
    // The difference covers one pass over the whole sound, not a single frame.
    const std::size_t before = testing::GlobalAllocations();
    frontEnd.Run();
    const std::size_t nbrAllocations = testing::GlobalAllocations() - before;
    Measure(rows);
    std::printf("%s, for each frame of 12 ms: %.2f times the graph, %zu allocations\n",
                hasAll ? "More features and a copy of the audio" : "Default features",
                rows[0].best / rows[1].best, nbrAllocations);
    for (const Row& row : rows) {
      // A frame lasts 12e6 ns; one that takes 60,000 ns is done 200 times faster than real time.
      std::printf("  %-34s %8.0f ns   %6.0f times real time\n", row.name.c_str(), row.best,
                  12e6 / row.best);
    }
  }
}

}  // namespace
}  // namespace tessal::bench

int main() {
  tessal::bench::RunAll();
  return 0;
}
