// Trains an acoustic model from recordings.
//
//     train_model MODEL WORDS RECORDINGS
//
// WORDS says how words are pronounced, RECORDINGS what is said in which file (recordings.h), one
// speaker after the other. Writes MODEL, and MODEL.fx with the tables of the front end.
//
// Devices hear people whom nobody recorded, in rooms where nobody did. So each recording is heard
// as from five speakers, in silence and in noise, beside music and others who talk.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <exception>
#include <functional>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <stdexcept>
#include <string_view>

#include "examples/recordings.h"
#include "tessal/authoring/ear.h"
#include "tessal/authoring/fx_config_builder.h"
#include "tessal/authoring/in_parallel.h"
#include "tessal/authoring/phone_trainer.h"

namespace {

using tessal::authoring::ModelSpec;
using tessal::authoring::PhoneTrainer;
using Samples = std::vector<std::int16_t>;

// Played slower, a voice is that of a larger speaker. Front ends get used to voice and room, and
// after so many recordings there is a new one. At one speed each recording has its own: devices
// must also understand the first word that they hear. That halves its errors.
struct Hearing {
  double speed;
  std::size_t nbrRecordings;
};
constexpr Hearing kHearings[] = {{1, 80}, {0.86, 80}, {1.16, 80}, {0.93, 1}, {1.08, 80}};
// How much weaker than the speech the noise of rooms and music are.
constexpr double kLeastDecibels = 8, kMostDecibels = 35;
// The noise of a fan is about as dull as this.
constexpr double kMostDullness = 0.95;
// How much weaker somebody else talks: a television, or the device itself.
constexpr double kTalkDecibels = 25;
constexpr std::size_t kNbrComponents = 16;  // of each state
// In pronunciations, grammars take these for a pause, for stress, and for what separates words and
// syllables. A model may not learn them as sounds.
constexpr const char* kMarks = "~ ' # _ .";

// A line that grows while a step goes on: "Learning from them: 10 20 30 ... 100 %".
class Progress {
 public:
  explicit Progress(const std::string& step) { Print(step + ":"); }

  // Threads may call it.
  void Tell(double share) {
    const std::scoped_lock lock(mutex_);
    for (; tenths_ < 10 && tenths_ + 1 <= share * 10; ++tenths_) {
      Print(tenths_ < 9 ? " " + std::to_string(10 * (tenths_ + 1)) : " 100 %\n");
    }
  }

 private:
  static void Print(const std::string& text) {
    std::fputs(text.c_str(), stdout);
    std::fflush(stdout);
  }

  std::mutex mutex_;
  int tenths_ = 0;
};

// All that can't be used is told at once: long lists have many such recordings, or none.
class Refusals {
 public:
  void Add(const std::string& reason) { reasons_ += "\n  " + reason; }
  template <class Action>
  void Try(const Action& use) {
    try {
      use();
    } catch (const std::runtime_error& error) {
      Add(error.what());
    }
  }
  void ThrowIfAny() const {
    if (!reasons_.empty()) throw std::runtime_error("can't use these recordings:" + reasons_);
  }

 private:
  std::string reasons_;
};

std::vector<Recording> ReadRecordings(const std::vector<Transcript>& transcripts,
                                      const Pronunciations& words) {
  std::vector<Recording> recordings;
  std::set<std::string> unknown;
  Refusals refusals;
  for (const Transcript& transcript : transcripts) {
    for (const std::string& word : transcript.words) {
      if (words.contains(word) || !unknown.insert(word).second) continue;
      refusals.Add(transcript.path + ": nobody says how to pronounce " + word);
    }
    refusals.Try([&] { recordings.push_back(ReadRecording(transcript.path)); });
  }
  refusals.ThrowIfAny();
  return recordings;
}

std::vector<Samples> ConvertAll(std::uint32_t hz, const std::vector<Recording>& recordings) {
  std::vector<Samples> converted;
  Refusals refusals;
  for (const Recording& recording : recordings) {
    refusals.Try([&] { converted.push_back(ConvertTo(hz, recording)); });
  }
  refusals.ThrowIfAny();
  return converted;
}

Samples ChangeSpeed(const Samples& samples, double speed) {
  Samples changed;
  for (double at = 0; at + 1 < static_cast<double>(samples.size()); at += speed) {
    const auto i = static_cast<std::size_t>(at);
    changed.push_back(static_cast<std::int16_t>(
        std::lround(std::lerp(samples[i], samples[i + 1], at - std::floor(at)))));
  }
  return changed;
}

// A few hundred recordings tell enough about the features of speech.
std::vector<std::byte> MeasureTables(std::uint32_t hz, const std::vector<Samples>& recordings) {
  const tessal::FxRate rate = hz == 16000 ? tessal::FxRate::Hz16000 : tessal::FxRate::Hz8000;
  tessal::authoring::PriorEstimator statistics(rate);
  for (std::size_t i = 0; i < recordings.size(); i += 1 + recordings.size() / 500) {
    statistics.Add(AddQuiet(hz, recordings[i]));
  }
  if (statistics.nbrFrames() == 0) throw std::runtime_error("the recordings have no speech");
  return tessal::authoring::BuildFxConfig({{{.rate = rate, .priors = statistics.Finish()}}});
}

// What a new front end makes of sounds. It gets used to them, as that of a device does.
std::vector<PhoneTrainer::Frames> Listen(const ModelSpec& model,
                                         const std::vector<std::byte>& tables,
                                         const std::vector<Samples>& sounds) {
  tessal::authoring::Ear ear(tessal::authoring::LoadModel(model),
                             tessal::OpenMemoryReader(tables, std::pmr::new_delete_resource()));
  ear.frontEnd().SetParam(tessal::kFxSensitivity, kSensitivity);
  std::vector<PhoneTrainer::Frames> heard;
  for (const Samples& sound : sounds) heard.push_back(ear.Listen(sound));
  return heard;
}

// Some recordings, heard in silence and then in a noisy room.
struct Run {
  double speed;
  std::vector<std::size_t> numbers;
  std::vector<PhoneTrainer::Frames> clean, noisy;
};

// Front ends get used to what they hear, and it makes a difference whether that is one word again
// and again, as in most lists, or many. A model should know both. In the second order speakers stay
// together, but each word is spread over the list evenly.
std::vector<Run> MakeRuns(const std::vector<Transcript>& transcripts) {
  std::map<std::vector<std::string>, double> all, seen;
  for (const Transcript& transcript : transcripts) ++all[transcript.words];
  std::vector<std::pair<double, std::size_t>> other, order;
  for (std::size_t i = 0; i < transcripts.size(); ++i) {
    const std::vector<std::string>& words = transcripts[i].words;
    other.emplace_back(++seen[words] / all[words], i);
    order.emplace_back(0, i);
  }
  std::ranges::sort(other);
  std::vector<Run> runs;
  for (const auto& [speed, nbrRecordings] : kHearings) {
    order.swap(other);
    for (std::size_t i = 0; i < order.size(); ++i) {
      if (i % nbrRecordings == 0) runs.push_back({speed, {}, {}, {}});
      runs.back().numbers.push_back(order[i].second);
    }
  }
  return runs;
}

// Chords and a drum, about as strong as AddSound() wants them. Each tone has all harmonics, as
// voices do. Nothing here differs between machines, as sines might.
class Music {
 public:
  Music(std::uint32_t hz, std::mt19937& random) : hz_(hz), random_(random) {}

  double Next() {
    if (left_ == 0) BeginChord();
    --left_;
    double tones = 0;
    for (Tone& tone : chord_) {
      tone.phase += tone.step;  // and begins again after 2^32
      tones += static_cast<std::int32_t>(tone.phase) / 2147483648.0;
    }
    dulled_ += brightness_ * (tones - dulled_);
    strength_ -= strength_ / length_;
    drum_ -= drum_ * 60 / hz_;
    return strength_ * dulled_ + drum_ * (static_cast<double>(random_()) / 4294967296.0 - 0.5);
  }

 private:
  struct Tone {
    std::uint32_t phase, step;
  };

  void BeginChord() {
    left_ = hz_ / 8 * (1 + random_() % 4);
    length_ = left_;
    const double lowest = 80 + random_() % 200;
    const double melody = 2 + random_() % 8 / 4.0;
    const double intervals[] = {1, 1.25, 1.5, melody};
    for (std::size_t i = 0; i < std::size(chord_); ++i) {
      chord_[i].step = static_cast<std::uint32_t>(lowest * intervals[i] * 4294967296.0 / hz_);
    }
    brightness_ = 0.1 * (1 + random_() % 9);
    strength_ = 1;
    drum_ = random_() % 4;
  }

  std::uint32_t hz_;
  std::mt19937& random_;
  Tone chord_[4] = {};
  std::uint32_t left_ = 0;  // samples of the chord
  double length_ = 1, brightness_ = 1, dulled_ = 0, strength_ = 0, drum_ = 0;
};

// Lets another recording be heard behind it, from anywhere on and again and again.
void AddTalk(Samples& sound, const Samples& other, std::mt19937& random) {
  const double loudness = MeasureLoudness(other);
  if (loudness == 0) return;
  std::size_t at = random() % other.size();
  AddSound(sound, kTalkDecibels, [&] { return other[at = (at + 1) % other.size()] / loudness; });
}

void ListenTo(const ModelSpec& model, const std::vector<std::byte>& tables,
              const std::vector<Samples>& recordings, std::mt19937 random, Run& run) {
  std::vector<Samples> sounds;
  for (const std::size_t i : run.numbers) {
    Samples sound = ChangeSpeed(recordings[i], run.speed);
    if (random() % 3 == 0) AddTalk(sound, recordings[random() % recordings.size()], random);
    sounds.push_back(AddQuiet(model.frontEnd.samplingFrequency, sound));
  }
  run.clean = Listen(model, tables, sounds);
  std::uniform_real_distribution anyDecibels(kLeastDecibels, kMostDecibels);
  const double noiseDecibels = anyDecibels(random), musicDecibels = anyDecibels(random);
  const double dullness = std::uniform_real_distribution(0.0, kMostDullness)(random);
  const bool hasMusic = random() % 2 == 0;
  Music music(model.frontEnd.samplingFrequency, random);
  for (Samples& sound : sounds) {
    AddNoise(sound, noiseDecibels, dullness, random);
    if (hasMusic) AddSound(sound, musicDecibels, [&music] { return music.Next(); });
  }
  // It takes a front end a while to get used to noise, so it hears all of them before they count.
  const std::vector<Samples> again = sounds;
  sounds.insert(sounds.end(), again.begin(), again.end());
  run.noisy = Listen(model, tables, sounds);
  run.noisy.erase(run.noisy.begin(), run.noisy.end() - std::ssize(again));
}

// How the words of each recording are said.
std::vector<std::vector<PhoneTrainer::Word>> Pronounce(const std::vector<Transcript>& transcripts,
                                                       const Pronunciations& words,
                                                       std::set<char> unheard) {
  std::vector<std::vector<PhoneTrainer::Word>> all;
  for (const Transcript& transcript : transcripts) {
    std::vector<PhoneTrainer::Word>& said = all.emplace_back();
    for (const std::string& word : transcript.words) {
      said.push_back(words.at(word));
      for (const std::string& way : said.back()) {
        for (const char phone : way) unheard.erase(phone);
      }
    }
    if (said.empty()) std::printf("%s: the list has no words for it\n", transcript.path.c_str());
  }
  if (std::ranges::all_of(all, &std::vector<PhoneTrainer::Word>::empty)) {
    throw std::runtime_error("a list of recordings must say what is said in them");
  }
  for (const char phone : unheard) std::printf("No recording has the phone %c\n", phone);
  return all;
}

// Higher frequencies tell more, where all recordings have them.
std::uint32_t ChooseRate(const std::vector<Recording>& recordings) {
  const auto isNarrow = [](const Recording& recording) {
    return recording.samplingFrequency < 16000;
  };
  const auto nbrNarrow = static_cast<std::size_t>(std::ranges::count_if(recordings, isNarrow));
  if (nbrNarrow == 0) return 16000;
  if (nbrNarrow != recordings.size()) {
    const Recording& first = *std::ranges::find_if(recordings, isNarrow);
    std::printf("%s has only %u Hz, so the model is made for 8000.\n", first.path.c_str(),
                first.samplingFrequency);
    std::printf("Without such recordings (%zu of %zu) it would hear better.\n", nbrNarrow,
                recordings.size());
  }
  return 8000;
}

void Train(const std::string& modelPath, const std::string& wordsPath,
           const std::string& recordingsPath) {
  const Pronunciations words = ReadPronunciations(wordsPath, kMarks);
  std::set<char> phones;
  for (const auto& [word, ways] : words) {
    for (const std::string& way : ways) phones.insert(way.begin(), way.end());
  }
  const std::vector<Transcript> transcripts = ReadTranscripts(recordingsPath);
  const std::vector<Recording> originals = ReadRecordings(transcripts, words);
  const std::vector<std::vector<PhoneTrainer::Word>> said = Pronounce(transcripts, words, phones);
  const std::uint32_t hz = ChooseRate(originals);
  const std::vector<Samples> recordings = ConvertAll(hz, originals);
  double seconds = 0;
  for (const Samples& samples : recordings) seconds += static_cast<double>(samples.size()) / hz;

  ModelSpec model = tessal::authoring::MakeUntrainedModel(hz);
  const std::vector<std::byte> tables = MeasureTables(hz, recordings);
  // What was there before stays until all is done: the two files belong together.
  NewFile newTables(modelPath + ".fx", tables);
  PhoneTrainer trainer(phones);
  std::vector<Run> runs = MakeRuns(transcripts);
  std::atomic<std::size_t> nbrHeard = 0;
  const std::size_t nbrHearings = std::size(kHearings) * recordings.size();
  Progress listening("Listening to " + std::to_string(recordings.size()) + " recordings");
  tessal::authoring::InParallel(runs.size(), [&](std::size_t i) {
    ListenTo(model, tables, recordings, std::mt19937(static_cast<unsigned>(i)), runs[i]);
    nbrHeard += runs[i].numbers.size();
    listening.Tell(static_cast<double>(nbrHeard) / static_cast<double>(nbrHearings));
  });
  std::size_t nbrAdded = 0;
  for (Run& run : runs) {
    for (std::size_t i = 0; i < run.numbers.size(); ++i) {
      const std::size_t number = run.numbers[i];
      if (said[number].empty()) continue;
      ++nbrAdded;
      trainer.Add(transcripts[number].path, std::move(run.clean[i]), std::move(run.noisy[i]),
                  said[number]);
    }
  }
  Progress learning("Learning from them");
  trainer.Train(kNbrComponents, [&learning](double share) { learning.Tell(share); });
  const std::vector<std::string> refused = trainer.ListRefused();
  for (const std::string& path : std::set(refused.begin(), refused.end())) {
    std::printf("%s: too little speech for its words\n", path.c_str());
  }
  if (refused.size() == nbrAdded) throw std::runtime_error("no recording fits its words");
  trainer.FillIn(model);
  // Grammars name the model for which they were made, so each needs a name of its own.
  const std::string_view means(reinterpret_cast<const char*>(model.means.data()),
                               model.means.size());
  model.identity =
      "trained from recordings " + std::to_string(std::hash<std::string_view>()(means));
  NewFile newModel(modelPath, tessal::authoring::BuildModel(model));
  newTables.Place();
  newModel.Place();
  std::printf("Trained %zu phones from %zu recordings, %.1f minutes, at %u Hz.\n", phones.size(),
              recordings.size(), seconds / 60, hz);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4) {
    std::fprintf(stderr, "usage: train_model MODEL WORDS RECORDINGS\n");
    return 1;
  }
  try {
    Train(argv[1], argv[2], argv[3]);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "train_model: %s\n", error.what());
    return 1;
  }
  return 0;
}
