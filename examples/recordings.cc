#include "examples/recordings.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <limits>
#include <numeric>
#include <random>
#include <regex>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "audio/sub_sampler.h"
#include "platform/bytes.h"
#include "testing/chain_recorder.h"

std::vector<std::byte> ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  const std::string text((std::istreambuf_iterator<char>(file)), std::istreambuf_iterator<char>());
  if (!file) throw std::runtime_error("can't read " + path);
  const auto* const begin = reinterpret_cast<const std::byte*>(text.data());
  return {begin, begin + text.size()};
}

void WriteFile(const std::string& path, const std::vector<std::byte>& bytes) {
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()),
             static_cast<std::streamsize>(bytes.size()));
  if (!file.flush()) throw std::runtime_error("can't write " + path);
}

Recording ReadRecording(const std::string& path) {
  const std::vector<std::byte> bytes = ReadFile(path);
  const auto is = [&](std::size_t at, const char* name) {
    return std::memcmp(bytes.data() + at, name, 4) == 0;
  };
  Recording recording;
  if (bytes.size() >= 12 && is(0, "RIFF") && is(8, "WAVE")) {
    for (std::size_t at = 12; at + 8 <= bytes.size();) {
      const std::byte* const data = bytes.data() + at + 8;
      const std::size_t room = bytes.size() - at - 8;
      // Whoever writes into a pipe doesn't know the size.
      const std::size_t size =
          std::min<std::size_t>(tessal::LoadLe<std::uint32_t>(bytes.data() + at + 4), room);
      if (is(at, "fmt ") && size >= 16 && tessal::LoadLe<std::uint32_t>(data) == 0x00010001 &&
          tessal::LoadLe<std::uint16_t>(data + 14) == 16) {
        recording.samplingFrequency = tessal::LoadLe<std::uint32_t>(data + 4);
      } else if (is(at, "data") && recording.samplingFrequency != 0) {
        for (std::size_t i = 0; i + 2 <= size; i += 2) {
          recording.samples.push_back(tessal::LoadLe<std::int16_t>(data + i));
        }
        return recording;
      }
      at += 8 + size + size % 2;
    }
  }
  throw std::runtime_error(path + " isn't a recording with one channel of 16 bits");
}

void WriteRecording(const std::string& path, const Recording& recording) {
  const auto size = static_cast<std::uint32_t>(2 * recording.samples.size());
  tessal::ByteWriter out;
  const auto name = [&out](const char* text) { out.Bytes(tessal::AsBytes(text, 4)); };
  name("RIFF");
  out.U32(36 + size);
  name("WAVE");
  name("fmt ");
  out.U32(16);
  out.U32(0x00010001);
  out.U32(recording.samplingFrequency);
  out.U32(2 * recording.samplingFrequency);
  out.U32(0x00100002);
  name("data");
  out.U32(size);
  out.Array(std::span(recording.samples));
  WriteFile(path, {out.bytes().begin(), out.bytes().end()});
}

std::vector<std::int16_t> ConvertTo(std::uint32_t samplingFrequency, const Recording& recording) {
  if (recording.samplingFrequency == samplingFrequency) return recording.samples;
  tessal::AudioType type;
  type.SetPCM16(recording.samplingFrequency, 40);  // whole frames at all usual rates
  std::vector<std::int16_t> padded = recording.samples;
  const std::size_t frame = std::max<std::size_t>(type.GetFrameShift(), 1);
  padded.resize((padded.size() + frame - 1) / frame * frame);

  tessal::testing::ChainRecorder recorder;
  tessal::SubSampler converter;
  converter.SetOutputRate(samplingFrequency);
  converter.SetConsumer(recorder);
  converter.Open();
  converter.SetAudioType(type);
  converter.Start();  // tells when nobody converts from this rate
  tessal::testing::PushAll(converter, type, padded);
  std::vector<std::int16_t> samples;
  for (const std::vector<std::byte>& bytes : recorder.frames) {
    for (std::size_t i = 0; i < bytes.size(); i += 2) {
      samples.push_back(tessal::LoadLe<std::int16_t>(bytes.data() + i));
    }
  }
  return samples;
}

std::vector<std::int16_t> AddQuiet(std::uint32_t samplingFrequency,
                                   const std::vector<std::int16_t>& samples) {
  // The quietest 25 ms again and again. Where people cut tight, longer pieces have speech in them.
  const std::size_t size = samplingFrequency / 40;
  std::span<const std::int16_t> quietest;
  double least = std::numeric_limits<double>::infinity();
  for (std::size_t at = 0; at + size <= samples.size(); at += size / 2) {
    const auto piece = std::span(samples).subspan(at, size);
    const double power = std::inner_product(piece.begin(), piece.end(), piece.begin(), 0.0);
    if (power < least) {
      least = power;
      quietest = piece;
    }
  }
  std::vector<std::int16_t> quiet(samplingFrequency * kQuietMs / 1000);
  for (std::size_t i = 0; i < quiet.size() && !quietest.empty(); ++i) quiet[i] = quietest[i % size];
  std::vector<std::int16_t> padded = quiet;
  padded.insert(padded.end(), samples.begin(), samples.end());
  padded.insert(padded.end(), quiet.begin(), quiet.end());
  return padded;
}

void AddNoise(std::vector<std::int16_t>& samples, double decibels, double dullness,
              std::mt19937& random) {
  // Pauses don't count.
  int peak = 0;
  for (const std::int16_t sample : samples) peak = std::max(peak, std::abs(sample));
  double power = 0, nbrLoud = 0;
  for (const std::int16_t sample : samples) {
    if (std::abs(sample) < peak / 10) continue;
    power += sample * sample;
    ++nbrLoud;
  }
  // The factor makes the root mean square of the noise 1.
  const double amplitude = std::sqrt(power / std::max(nbrLoud, 1.0)) *
                           std::pow(10, -decibels / 20) * std::sqrt(12 * (1 - dullness * dullness));
  double noise = 0;
  for (std::int16_t& sample : samples) {
    noise = dullness * noise + static_cast<double>(random()) / 4294967296.0 - 0.5;
    const double sum = std::clamp(sample + amplitude * noise, -32768.0, 32767.0);
    sample = static_cast<std::int16_t>(std::lround(sum));
  }
}

std::vector<Transcript> ReadTranscripts(const std::string& path) {
  std::ifstream file(path);
  std::vector<Transcript> transcripts;
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line);
    Transcript transcript;
    if (!(words >> transcript.path)) continue;
    transcript.path =
        (std::filesystem::path(path).parent_path() / transcript.path).generic_string();
    for (std::string word; words >> word;) transcript.words.push_back(word);
    transcripts.push_back(std::move(transcript));
  }
  if (transcripts.empty()) throw std::runtime_error("no recordings in " + path);
  return transcripts;
}

Pronunciations ReadPronunciations(const std::string& path) {
  // Either all phones in one, or one after the other.
  const std::regex entry(R"(\s*(\S+)\s+(\S+|\S(\s+\S)+)\s*)");
  std::ifstream file(path);
  Pronunciations words;
  std::size_t number = 0;
  for (std::string line; std::getline(file, line);) {
    ++number;
    if (line.find_first_not_of(" \t\r") == std::string::npos) continue;
    std::smatch parts;
    if (!std::regex_match(line, parts, entry)) {
      throw std::runtime_error(path + ", line " + std::to_string(number) +
                               ": a word needs phones of one character each");
    }
    words[parts[1]].push_back(std::regex_replace(parts[2].str(), std::regex("\\s"), ""));
  }
  if (words.empty()) throw std::runtime_error("no words in " + path);
  return words;
}
