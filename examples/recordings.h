// Reads and writes what the example programs share: recordings, lists of them and of words, models.
// What can't be read ends in a std::runtime_error that names the file. Names of files are UTF-8.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "tessal/distance/model/ac_mod.h"

// On Windows, a path that is made of a plain std::string would be another one.
std::filesystem::path PathOf(const std::string& name);
std::vector<std::byte> ReadFile(const std::string& path);
// What was there before stays until all is written.
void WriteFile(const std::string& path, const std::vector<std::byte>& bytes);
// The same for files that belong together: until Place() is called, the bytes stand beside `path`.
class NewFile {
 public:
  NewFile(const std::string& path, const std::vector<std::byte>& bytes);
  ~NewFile();
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;
  void Place();

 private:
  explicit NewFile(const std::string& path);

  std::filesystem::path path_, new_;
};
// The lines of a list, without the marks that other systems put at its start and behind each line.
std::vector<std::string> ReadLines(const std::string& path);
std::vector<std::string> SplitIntoWords(const std::string& line);
tessal::Ref<tessal::AcMod> LoadModel(const std::string& path);

struct Recording {
  std::string path;  // where it was read
  std::uint32_t samplingFrequency = 0;
  std::vector<std::int16_t> samples;
};
// WAV files with one channel of 16 bits.
Recording ReadRecording(const std::string& path);
void WriteRecording(const std::string& path, const Recording& recording);
// Samples of a recording at the rate of a model, which is lower or its own.
std::vector<std::int16_t> ConvertTo(std::uint32_t samplingFrequency, const Recording& recording);
// The same with some of its own silence before and behind: a front end learns from the first
// moments how silence sounds, and people cut recordings tight. Another silence would be heard as a
// sound.
inline constexpr std::uint32_t kQuietMs = 200;
std::vector<std::int16_t> AddQuiet(std::uint32_t samplingFrequency,
                                   const std::vector<std::int16_t>& samples);
// The root mean square of the speech. Pauses don't count.
double MeasureLoudness(const std::vector<std::int16_t>& samples);
// Adds a sound that is so many decibels weaker than the speech. `next` gives its samples, with a
// root mean square of 1.
void AddSound(std::vector<std::int16_t>& samples, double decibels,
              const std::function<double()>& next);
// The same for noise. `dullness`: from 0, where all frequencies are as strong, up to 1, where there
// are hardly any high ones.
void AddNoise(std::vector<std::int16_t>& samples, double decibels, double dullness,
              std::mt19937& random);

// With which front ends listen to words that are said alone: they may be short and quick.
inline constexpr std::uint32_t kSensitivity = 100;

// "FILE WORD WORD ..." a line: recordings and what is said in them. Files stand beside the list, or
// in the current folder when the list comes through a pipe.
struct Transcript {
  std::string path;
  std::vector<std::string> words;
};
std::vector<Transcript> ReadTranscripts(const std::string& path);

// "WORD PHONES" a line, each ASCII character a phone; blanks may stand between them. Words that can
// be said in several ways have several lines. None has a character of `refused`.
using Pronunciations = std::map<std::string, std::vector<std::string>>;
Pronunciations ReadPronunciations(const std::string& path, const std::string& refused = "");
