/*
 * Computes analysis windows and prior statistics for a sampling rate and writes them, with
 * whatever tables a spec supplies, into one block stream that holds a front end part and a back
 * end part per spec. MakeFxConfigData writes such a stream for a single spec and reads it straight
 * back, so its data has passed through the stream reader. PriorEstimator builds its graph from
 * that data with wide priors, runs speech through it and adds up the features; Finish turns the
 * sums into priors that can go into the spec of a later stream.
 */
#include "tessal/authoring/fx_config_builder.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "tessal/platform/bytes.h"

namespace tessal::authoring {
namespace {

using FeatureBit = FrontEndGraph::FeatureBit;

ByteWriter HammingWindow(FxRate rate) {
  const std::uint32_t size = FactsOf(rate).windowSize;
  ByteWriter out;
  for (std::uint32_t i = 0; i < size; ++i) {
    // Dividing by size - 1 puts the first sample at angle 0 and the last at 2 pi, so both ends
    // become 32767 * 0.08, rounded to 2621. The size must be above 1.
    const double angle = 2 * std::numbers::pi * i / (size - 1);
    out.U16(static_cast<std::uint16_t>(std::lround(32767 * (0.54 - 0.46 * std::cos(angle)))));
  }
  return out;
}

// Which dimensions are values, their derivatives, and those of these. The energies stand at the
// end.
ByteWriter PriorStatistics(FxRate rate, const FxPriors& priors) {
  const auto n = static_cast<std::uint16_t>(FactsOf(rate).nbrCepstra);
  ByteWriter out;
  out.U16(static_cast<std::uint16_t>(3 * n));
  out.Array(std::span<const std::int16_t>(priors.means));
  // The values so far are 16 bits wide and may end halfway through a 32-bit word, where the second
  // moments can't start.
  out.AlignTo(4);
  out.Array(std::span<const std::uint32_t>(priors.secondMoments));
  // n counts the energy too. With n = 24, order 1 lists 1 * 23 + 0 = 23 up to 45, and then its
  // energy, 3 * 23 + 1 = 70.
  for (std::uint16_t order = 0; order < 3; ++order) {
    out.U16(n);
    for (std::uint16_t i = 0; i + 1 < n; ++i) {
      out.U16(static_cast<std::uint16_t>(order * (n - 1) + i));
    }
    out.U16(static_cast<std::uint16_t>(3 * (n - 1) + order));
  }
  return out;
}

}  // namespace

FxPriors MakeWidePriors(FxRate rate) {
  const std::size_t size = 3 * FactsOf(rate).nbrCepstra;
  // A mean of 0 with a second moment of 1000 * 1000 amounts to a standard deviation of 1000.
  return {std::vector<std::int16_t>(size), std::vector<std::uint32_t>(size, 1000 * 1000)};
}

std::vector<std::byte> BuildFxConfig(std::span<const FxConfigSpec> specs) {
  MemoryResource* const memory = std::pmr::get_default_resource();
  MemoryOutputStream out;
  BlockStreamWriter writer(out, memory, kFxConfigStream, kFxConfigVersion);
  const auto writeRate = [&](const FxConfigSpec& spec, FxGraphKind kind) {
    BlockStreamWriter part(
        writer.BeginSubStream(FxConfigData::RateSection(spec.rate, kind), kFxConfigVersion), memory,
        kFxConfigStream, kFxConfigVersion);
    const auto write = [&part](SectionId id, StreamVersion version,
                               std::span<const std::byte> bytes) {
      part.WriteSection(id, version, bytes);
    };
    write(
        FxConfigData::kPriors, PriorStatisticsSection::kVersion,
        PriorStatistics(spec.rate, spec.priors ? *spec.priors : MakeWidePriors(spec.rate)).bytes());
    // Back ends get the priors alone; the window and the optional tables go to the front end.
    if (kind == FxGraphKind::FrontEnd) {
      write(FxConfigData::kWindow, AnalysisWindowSection::kVersion,
            HammingWindow(spec.rate).bytes());
      FrontEndSpec tables;
      tables.codebook = spec.codebook;
      tables.warpSelector = spec.warpSelector;
      // Sections other than these two are passed over. The ids change to those of this stream,
      // while the versions stay as the builder gave them.
      for (const BuiltSection& section : BuildFrontEndSections(tables)) {
        if (section.id == kCodebookSection) {
          write(FxConfigData::kCodebook, section.version, section.bytes);
        } else if (section.id == kWarpSelectorSection) {
          write(FxConfigData::kWarpSelector, section.version, section.bytes);
        }
      }
      if (spec.detector) {
        write(FxConfigData::kDetector, NeuralNetSection::kVersion,
              NeuralNet::Write(spec.detector->info, spec.detector->layers, memory).bytes());
      }
    }
    // The inner stream has to be complete before the outer section around it ends.
    part.Close();
    writer.EndSection();
  };
  for (const FxConfigSpec& spec : specs) {
    writeRate(spec, FxGraphKind::FrontEnd);
    writeRate(spec, FxGraphKind::BackEnd);
  }
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

FxConfigData MakeFxConfigData(const FxConfigSpec& spec) {
  MemoryResource* const memory = std::pmr::get_default_resource();
  const std::vector<std::byte> bytes = BuildFxConfig({&spec, 1});
  const BlockStreamReader stream(OpenMemoryReader(bytes, memory), memory);
  // The rate was written just above, so there is a value; for a rate that the stream lacks the
  // result would be empty.
  return FxConfigData::FromStream(stream, spec.rate, memory).value();
}

PriorEstimator::PriorEstimator(FxRate rate, std::uint32_t frameShift)
    : frameShift_(frameShift != 0 ? frameShift : FactsOf(rate).frameShift),
      graph_(std::make_unique<FrontEndGraph>(rate, MakeFxConfigData({.rate = rate}))),
      sums_(3 * FactsOf(rate).nbrCepstra),
      squares_(sums_.size()) {
  FxNNConfig model;
  model.samplingFrequency = HzOf(rate);
  model.frameShift = frameShift_;
  model.noiseMode = model.featureKinds = 1;
  graph_->Configure(MakeRef<FxNNDescriptor>(std::pmr::get_default_resource(), model));
  graph_->SelectOutputs(FeatureBit::Deltas | FeatureBit::SpeechProb, {});
  EndpointSettings settings;
  settings.isOn = true;
  graph_->SetEndpointing(settings);
}

void PriorEstimator::Add(std::span<const std::int16_t> samples) {
  // An utterance has its own Start and Stop, while the sums go on from one call to the next.
  graph_->Start();
  bool isRunning = true;
  while (isRunning) {
    // With a shift of 96, 250 samples give two appended frames; the 58 left over are dropped, and
    // the next turn marks the end.
    if (samples.size() >= frameShift_) {
      std::memcpy(graph_->Append(HostInput::Samples), samples.data(), 2 * frameShift_);
      samples = samples.subspan(frameShift_);
    } else {
      graph_->MarkEnded();
    }
    isRunning = graph_->Run() || !samples.empty();
    if (samples.size() < frameShift_) samples = {};
    while (const std::byte* const frame = graph_->Pull(HostOutput::Features)) {
      // What may be a pause doesn't count, as in the normaliser.
      if (std::to_integer<std::uint32_t>(frame[2 * sums_.size()]) <=
          NormaliserSettings().usableAbove) {
        continue;
      }
      for (std::size_t i = 0; i < sums_.size(); ++i) {
        const double value = LoadLe<std::int16_t>(frame + 2 * i);
        sums_[i] += value;
        // A square is at most 2^30, so a double holds these sums exactly for 2^23 frames.
        squares_[i] += value * value;
      }
      ++nbrFrames_;
    }
  }
  graph_->Stop();
}

FxPriors PriorEstimator::Finish() const {
  FxPriors priors;
  for (std::size_t i = 0; i < sums_.size(); ++i) {
    // The floor below uses the rounded mean because that is the one stored. With a mean of 200 and
    // an average square of 40050, the second moment becomes 40100, which leaves a variance of 100.
    const double mean = std::round(sums_[i] / static_cast<double>(nbrFrames_));
    priors.means.push_back(static_cast<std::int16_t>(mean));
    // A dimension that hardly varies can't be normalised.
    priors.secondMoments.push_back(static_cast<std::uint32_t>(
        std::max(squares_[i] / static_cast<double>(nbrFrames_), mean * mean + 100)));
  }
  return priors;
}

}  // namespace tessal::authoring
