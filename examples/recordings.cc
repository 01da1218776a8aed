#include "examples/recordings.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <limits>
#include <numeric>
#include <random>
#include <span>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "tessal/audio/sub_sampler.h"
#include "tessal/authoring/chain_recorder.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/system.h"
#include "tessal/platform/utf8.h"

namespace {

// The programs print names and words as they read them.
const tessal::Utf8Console console;

// The longer form of a format tells how many of the bits count, and only then what samples are.
bool HasOneChannelOf16Bits(std::span<const std::byte> format) {
  const auto at = [&](std::size_t i) {
    return i + 2 <= format.size() ? tessal::LoadLe<std::uint16_t>(&format[i]) : 0;
  };
  constexpr int kSamples = 1, kLongForm = 0xFFFE;
  const bool isLong = at(0) == kLongForm;
  return at(isLong ? 24 : 0) == kSamples && at(2) == 1 && at(14) == 16 && (!isLong || at(18) == 16);
}

void Write(const std::string& path, const std::vector<std::byte>& bytes) {
  std::ofstream file(PathOf(path), std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()),
             static_cast<std::streamsize>(bytes.size()));
  if (!file.flush()) throw std::runtime_error("can't write " + path);
}

}  // namespace

std::filesystem::path PathOf(const std::string& name) {
  try {
    return std::u8string(name.begin(), name.end());
  } catch (const std::filesystem::filesystem_error&) {
    throw std::runtime_error("no name in UTF-8: " + name);
  }
}

std::vector<std::byte> ReadFile(const std::string& path) {
  std::ifstream file(PathOf(path), std::ios::binary);
  std::error_code isPipe;  // which doesn't say how much will come
  const std::uintmax_t expected = std::filesystem::file_size(PathOf(path), isPipe);
  std::vector<std::byte> bytes(isPipe ? 0 : expected + 1);
  std::size_t size = 0;
  while (file) {
    if (size == bytes.size()) bytes.resize(2 * size + 65536);
    file.read(reinterpret_cast<char*>(&bytes[size]),
              static_cast<std::streamsize>(bytes.size() - size));
    size += static_cast<std::size_t>(file.gcount());
  }
  if (!file.eof()) throw std::runtime_error("can't read " + path);
  bytes.resize(size);
  return bytes;
}

NewFile::NewFile(const std::string& path) : path_(PathOf(path)), new_(PathOf(path + ".new")) {}

// Whatever was written goes when this fails, since the other constructor is done by then.
NewFile::NewFile(const std::string& path, const std::vector<std::byte>& bytes) : NewFile(path) {
  Write(path + ".new", bytes);
}

NewFile::~NewFile() {
  std::error_code isPlaced;
  std::filesystem::remove(new_, isPlaced);
}

void NewFile::Place() { std::filesystem::rename(new_, path_); }

void WriteFile(const std::string& path, const std::vector<std::byte>& bytes) {
  const auto old = std::filesystem::symlink_status(PathOf(path));
  if (exists(old) && !is_regular_file(old)) return Write(path, bytes);  // into a pipe, say
  NewFile(path, bytes).Place();
}

std::vector<std::string> ReadLines(const std::string& path) {
  const std::vector<std::byte> bytes = ReadFile(path);
  const std::string text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  if (text.find('\0') != text.npos) {
    throw std::runtime_error(path + " is neither a text in UTF-8 nor called *.wav");
  }
  std::vector<std::string> lines;
  std::istringstream in(text);
  for (std::string line; std::getline(in, line);) {
    if (lines.empty() && line.starts_with("\xEF\xBB\xBF")) line.erase(0, 3);
    if (line.ends_with('\r')) line.pop_back();
    lines.push_back(std::move(line));
    if (!tessal::IsUtf8(lines.back())) {
      throw std::runtime_error(path + ", line " + std::to_string(lines.size()) + ": no UTF-8");
    }
  }
  return lines;
}

std::vector<std::string> SplitIntoWords(const std::string& line) {
  constexpr const char* kBlanks = " \t\r\v\f";
  std::vector<std::string> words;
  for (std::size_t end = 0;;) {
    const std::size_t begin = line.find_first_not_of(kBlanks, end);
    if (begin == line.npos) return words;
    end = std::min(line.find_first_of(kBlanks, begin), line.size());
    words.push_back(line.substr(begin, end - begin));
  }
}

tessal::Ref<tessal::AcMod> LoadModel(const std::string& path) {
  const auto file = tessal::fst::MakeBufferReader(ReadFile(path));
  try {
    return tessal::AcMod::FromReader(file, std::pmr::new_delete_resource());
  } catch (const tessal::Error& error) {
    throw std::runtime_error(path + " can't be used as a model: " + error.what());
  }
}

Recording ReadRecording(const std::string& path) {
  const std::vector<std::byte> bytes = ReadFile(path);
  const auto is = [&](std::size_t at, const char* name) {
    return std::memcmp(bytes.data() + at, name, 4) == 0;
  };
  Recording recording;
  recording.path = path;
  if (bytes.size() >= 12 && is(0, "RIFF") && is(8, "WAVE")) {
    for (std::size_t at = 12; at + 8 <= bytes.size();) {
      const std::byte* const data = bytes.data() + at + 8;
      const std::size_t room = bytes.size() - at - 8;
      // Whoever writes into a pipe doesn't know the size.
      const std::size_t size =
          std::min<std::size_t>(tessal::LoadLe<std::uint32_t>(bytes.data() + at + 4), room);
      if (is(at, "fmt ") && HasOneChannelOf16Bits({data, size})) {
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

  tessal::authoring::ChainRecorder recorder;
  tessal::SubSampler converter;
  converter.SetOutputRate(samplingFrequency);
  converter.SetConsumer(recorder);
  converter.Open();
  converter.SetAudioType(type);
  try {
    converter.Start();
  } catch (const tessal::Error&) {
    throw std::runtime_error(
        recording.path + " has " + std::to_string(recording.samplingFrequency) +
        " Hz, which can't be made the " + std::to_string(samplingFrequency) + " Hz of the model");
  }
  tessal::authoring::PushAll(converter, type, padded);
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

double MeasureLoudness(const std::vector<std::int16_t>& samples) {
  int peak = 0;
  for (const std::int16_t sample : samples) peak = std::max(peak, std::abs(sample));
  double power = 0, nbrLoud = 0;
  for (const std::int16_t sample : samples) {
    if (std::abs(sample) < peak / 10) continue;
    power += sample * sample;
    ++nbrLoud;
  }
  return std::sqrt(power / std::max(nbrLoud, 1.0));
}

void AddSound(std::vector<std::int16_t>& samples, double decibels,
              const std::function<double()>& next) {
  const double loudness = MeasureLoudness(samples) * std::pow(10, -decibels / 20);
  for (std::int16_t& sample : samples) {
    const double sum = std::clamp(sample + loudness * next(), -32768.0, 32767.0);
    sample = static_cast<std::int16_t>(std::lround(sum));
  }
}

void AddNoise(std::vector<std::int16_t>& samples, double decibels, double dullness,
              std::mt19937& random) {
  // The factor makes the root mean square of the noise 1.
  const double factor = std::sqrt(12 * (1 - dullness * dullness));
  double noise = 0;
  AddSound(samples, decibels, [&] {
    noise = dullness * noise + static_cast<double>(random()) / 4294967296.0 - 0.5;
    return factor * noise;
  });
}

std::vector<Transcript> ReadTranscripts(const std::string& path) {
  std::vector<Transcript> transcripts;
  std::filesystem::path folder;  // a list that comes through a pipe lies nowhere
  if (std::filesystem::is_regular_file(PathOf(path))) folder = PathOf(path).parent_path();
  for (const std::string& line : ReadLines(path)) {
    std::vector<std::string> words = SplitIntoWords(line);
    if (words.empty()) continue;
    const std::u8string recording = (folder / PathOf(words[0])).generic_u8string();
    words.erase(words.begin());
    transcripts.push_back({{recording.begin(), recording.end()}, std::move(words)});
  }
  if (transcripts.empty()) throw std::runtime_error("no recordings in " + path);
  return transcripts;
}

Pronunciations ReadPronunciations(const std::string& path, const std::string& refused) {
  Pronunciations words;
  std::size_t number = 0;
  for (const std::string& line : ReadLines(path)) {
    ++number;
    const std::vector<std::string> parts = SplitIntoWords(line);
    if (parts.empty()) continue;
    // Either all phones in one, or one after the other.
    std::string phones;
    for (const std::string& part : std::span(parts).subspan(1)) phones += part;
    const std::string place = path + ", line " + std::to_string(number) + ": ";
    const auto isAscii = [](char c) { return c > ' ' && c <= '~'; };
    if (phones.empty() || (parts.size() > 2 && phones.size() != parts.size() - 1) ||
        !std::ranges::all_of(phones, isAscii)) {
      throw std::runtime_error(place + "a word needs phones of one ASCII character each");
    }
    if (phones.find_first_of(refused) != phones.npos) {
      throw std::runtime_error(place + "none of these can be a phone: " + refused);
    }
    words[parts[0]].push_back(std::move(phones));
  }
  if (words.empty()) throw std::runtime_error("no words in " + path);
  return words;
}
