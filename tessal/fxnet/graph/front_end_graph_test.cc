/*
 * Feeds made-up sound to a front end graph and checks the reports, the features and the saved
 * sessions that come out. Listener plays the owner: it configures a graph, appends one frame of
 * samples, runs a pass and collects what that pass gave before the next pass replaces it. Many
 * tests set a graph with a past beside a fresh one, or beside one that has loaded its session, and
 * demand the same bytes from both for the same sound. Some look into saved sessions by the tags of
 * records and by fixed offsets, so they change with the format of sessions. What a Listener has
 * collected is wiped by its next Listen, so it has to be compared before that.
 */
#include "tessal/fxnet/graph/front_end_graph.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tessal/authoring/fx_config_builder.h"
#include "tessal/fxnet/graph/back_end_graph.h"
#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/model_sections.h"
#include "tessal/testing/seed.h"
#include "tessal/testing/speech_features.h"
#include "tessal/testing/test_sound.h"

namespace tessal {
namespace {

using testing::TestSound;
using Kind = FrontEndReport::Kind;

constexpr std::uint32_t kDefaultFeatures = 1u << 5;  // cepstra with their derivatives
constexpr FxRate kRates[] = {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000};

// In samples. 96 at 8000 Hz and 192 at 16000 Hz both last 12 ms, while 110 at the middle rate last
// about 10 ms. Frame numbers in the tests for 16000 Hz count on these 12 ms.
std::uint32_t FrameShiftOf(FxRate rate) {
  return rate == FxRate::Hz8000 ? 96 : rate == FxRate::Hz11000 ? 110 : 192;
}

// The smallest model that a graph accepts here: rate and shift are set, the rest keeps the
// defaults of the spec. Tests change single fields of the result.
authoring::FrontEndSpec ModelOf(FxRate rate) {
  authoring::FrontEndSpec model;
  model.samplingFrequency = HzOf(rate);
  model.frameShift = FrameShiftOf(rate);
  return model;
}

// With LDA and FMMI data, for features of that size.
authoring::FrontEndSpec TransformingModelOf(FxRate rate, std::size_t nbrInputs) {
  authoring::FrontEndSpec model = ModelOf(rate);
  std::mt19937 random(testing::Seed(1));
  model.lda.emplace();
  model.lda->nbrOutputs = 9;
  model.lda->firstShift = 8;
  // Each of the 9 outputs takes one weight more than there are inputs, so 39 inputs need 9 * 40 =
  // 360 weights.
  for (std::size_t i = 0; i < 9 * (nbrInputs + 1); ++i) {
    // The subtraction is unsigned and wraps below zero; the cast to 16 bits brings that back, so
    // weights lie from -40 to 59.
    model.lda->weights.push_back(static_cast<std::int16_t>(random() % 100 - 40));
  }
  authoring::FmmiSpec fmmi;
  // Equal to the outputs of the LDA matrix, since the FMMI data work on what the matrix puts out.
  // The sizes below follow from 9 values and one Gaussian. RefusesModelsThatCanNotBeServed breaks
  // this match on purpose.
  fmmi.valuesPerFrame = 9;
  fmmi.nbrGaussians = 1;
  fmmi.means.assign(9, 100);
  fmmi.precisions.assign(9, 1);
  fmmi.scales.assign(9, 1);
  fmmi.constants = {0};
  fmmi.levels.assign(18, 0);
  fmmi.elements.assign(90, 0);
  fmmi.timeWeights.assign(17 * 9, 0);
  model.fmmi = fmmi;
  return model;
}
authoring::FrontEndSpec TransformingModelOf(FxRate rate) {
  // Three values for each cepstral coefficient, as a frame of cepstra with their derivatives has
  // them.
  return TransformingModelOf(rate, 3 * FactsOf(rate).nbrCepstra);
}

// With a network before them, which sees the relative pitch, too.
struct NetworkModel {
  // The window is the frame itself with two on either side, as the contexts below say. The layer
  // thus has 5 * 41 = 205 inputs and 205 * 20 = 4100 weights.
  static constexpr std::uint32_t kWindow = 5, kUsed = 41, kOutputs = 20;

  // The LDA matrix works on what the network puts out, so it is made for 20 inputs and not for
  // cepstra. The arrays are declared before the spec and are ready when this body fills them; keep
  // them alive with it, as a layer may only refer to them.
  NetworkModel() : spec(TransformingModelOf(FxRate::Hz16000, kOutputs)) {
    std::mt19937 random(testing::Seed(2));
    for (std::int16_t& weight : weights) weight = static_cast<std::int16_t>(random() % 201 - 100);
    NNLayer layer;
    layer.inputs = kWindow * kUsed;
    layer.outputs = kOutputs;
    layer.shift = 8;
    layer.weights = weights;
    layer.biases = biases;
    spec.network.emplace();
    spec.network->valuesPerFrame = kUsed;
    spec.network->leftContext = spec.network->rightContext = 2;
    spec.network->nbrOutputs = kOutputs;
    spec.network->format = 2;
    spec.network->info.batchSize = 3;
    spec.network->info.outputType = NNType::U8;
    spec.network->layers = {layer};
  }
  std::vector<std::int16_t> weights = std::vector<std::int16_t>(kWindow * kUsed * kOutputs);
  std::vector<std::int32_t> biases = std::vector<std::int32_t>(kOutputs, 20000);
  authoring::FrontEndSpec spec;
};

// A graph with its owner, as tests need it. The constructor leaves it configured, with features
// selected and the detector of speech on; Listen then takes whole utterances, while Hear and Run
// are for tests that steer the graph themselves. Reports and features pile up over passes until
// HearAll clears them.
class Listener {
 public:
  FrontEndGraph graph;
  std::vector<FrontEndReport> reports;
  std::vector<std::vector<std::byte>> features;
  // HearAll doesn't reset this: after a sound without an end of speech it still has the count of
  // an earlier one. Compare it on a Listener that has heard one sound.
  std::size_t nbrUntilEnd = 0;  // features that had come when it was known where speech ended

  explicit Listener(FxRate rate) : Listener(rate, ModelOf(rate), kDefaultFeatures) {}
  Listener(FxRate rate, const authoring::FrontEndSpec& model, std::uint32_t mask)
      : Listener({.rate = rate}, model, mask, {}) {}
  Listener(const authoring::FxConfigSpec& tables, const authoring::FrontEndSpec& model,
           std::uint32_t mask, const FrontEndGraph::FeatureOptions& options)
      : graph(tables.rate, authoring::MakeFxConfigData(tables)), rate_(tables.rate) {
    // Before the features are selected, which requires a model.
    graph.Configure(testing::ReadModelSections(model));
    graph.SelectOutputs(mask, options);
    EndpointSettings settings;
    settings.isOn = true;
    // Less than the second of pause at the end of MakeSpeech, so the end of speech is decided
    // while there still are samples.
    settings.endSilenceMs = 500;
    graph.SetEndpointing(settings);
  }

  // An utterance; ends before the sound does when speech does.
  void Listen(std::span<const std::int16_t> samples) {
    graph.Start();
    HearAll(samples);
  }
  // It only begins behind some zeros.
  void ListenBehind(std::size_t nbrZeros, std::span<const std::int16_t> samples) {
    graph.Start();
    // What comes of the zeros is dropped twice: StartAnew makes the graph take them for nothing,
    // and HearAll clears what was collected here. With no zeros this passes straight to StartAnew.
    Hear(std::vector<std::int16_t>(nbrZeros));
    graph.StartAnew();
    HearAll(samples);
  }
  // The second half of an utterance, behind Start. It leaves the graph stopped, so that the caller
  // may configure it, select features or start it again.
  void HearAll(std::span<const std::int16_t> samples) {
    reports.clear();
    features.clear();
    Hear(samples);
    // Some features wait for frames behind their own. Only when the graph knows that none will
    // come can it give the last ones.
    graph.MarkEnded();
    // It also stops when a pass did nothing, so that it can't run forever should the features not
    // end.
    while (!graph.HasEnded(HostOutput::Features) && Run()) {
    }
    graph.Stop();
  }
  // Goes on until the sound or the speech ends. Returns how much of it was needed.
  std::size_t Hear(std::span<const std::int16_t> samples) {
    const std::uint32_t shift = FrameShiftOf(rate_);
    std::size_t at = 0;
    // Samples at the end that don't fill a frame are not heard: of 500 samples with a shift of
    // 192, 384 are used and returned. Callers that go on in the same sound must go on from there.
    for (; at + shift <= samples.size() && !graph.HasEnded(HostOutput::Features); at += shift) {
      // A frame is 16-bit samples, hence two bytes for each. It has to be written before Run,
      // which reads it.
      std::memcpy(graph.Append(HostInput::Samples), &samples[at], 2 * shift);
      // Asked before the pass, so that the frame with which speech begins can be told from those
      // after it. Just there one pass isn't enough: the look-back buffer replays many frames, and
      // passes are repeated until one does nothing.
      const bool wasInSpeech = graph.isInSpeech();
      Run();
      // What led to the speech comes all at once.
      while (!wasInSpeech && graph.isInSpeech() && Run()) {
      }
    }
    return at;
  }
  // One pass, with everything it gave. The reports are those of the last pass alone, so they are
  // copied before another one can replace them.
  bool Run() {
    const bool hasRun = graph.Run();
    reports.insert(reports.end(), graph.reports().begin(), graph.reports().end());
    testing::TakeFeatures(graph, features);
    const auto isEnd = [](const auto& report) { return report.kind == Kind::SpeechEnded; };
    // Counted after the features were taken, so those that came in the same pass as the report are
    // included.
    if (std::ranges::any_of(graph.reports(), isEnd)) nbrUntilEnd = features.size();
    return hasRun;
  }
  // What was reported since the last onset that was withdrawn, as any noise may be, but for how long
  // it was silent.
  std::vector<FrontEndReport> GetSpeechReports() const {
    const auto withdrawn = std::find_if(reports.rbegin(), reports.rend(), [](const auto& report) {
      return report.kind == Kind::OnsetWithdrawn;
    });
    // The base of a reverse iterator points behind the element found, so the withdrawn onset
    // itself is left out. Without one, it is the beginning, and all reports stay. Started,
    // Withdrawn, Started, Confirmed gives Started, Confirmed.
    std::vector<FrontEndReport> result(withdrawn.base(), reports.end());
    std::erase_if(result, [](const auto& report) { return report.kind == Kind::Silence; });
    return result;
  }

  double SecondsOf(std::uint32_t frame) const {
    // Frame 100 at 16000 Hz: 100 * 192 / 16000 = 1.2 seconds.
    return static_cast<double>(frame) * FrameShiftOf(rate_) / HzOf(rate_);
  }

 private:
  const FxRate rate_;
};

// Where something louder than a tenth of the loudest sample begins and ends, in seconds.
std::pair<double, double> FindSound(const TestSound& sound) {
  // As int, because the absolute value of -32768 doesn't fit 16 bits.
  const auto loudness = [](std::int16_t sample) { return std::abs(int{sample}); };
  // Needs at least one sample. Where all are zero nothing is louder than a tenth of zero, and the
  // result has its end, 0, before its beginning.
  const int most = loudness(std::ranges::max(sound.samples(), {}, loudness));
  const auto isLoud = [&](std::int16_t sample) { return loudness(sample) > most / 10; };
  const auto samples = sound.samples();
  const auto first = std::ranges::find_if(samples, isLoud) - samples.begin();
  // One behind the last loud sample: when that is number 6 of 10, the search from the back stops
  // after 3 steps, and 10 - 3 = 7.
  const auto last = samples.rend() - std::find_if(samples.rbegin(), samples.rend(), isLoud);
  const double hz = sound.samplingFrequency();
  return {static_cast<double>(first) / hz, static_cast<double>(last) / hz};
}

TEST(FrontEndGraphTest, FindsPhrasesAndMakesFeatures) {
  for (const FxRate rate : kRates) {
    // One listener for all phrases of a rate, so later ones are found with what was learnt from
    // those before.
    Listener listener(rate);
    for (std::size_t phrase = 0; phrase < testing::GetSpokenPhrases().size(); phrase += 5) {
      SCOPED_TRACE(std::to_string(HzOf(rate)) +
                   " Hz: " + std::string(testing::GetSpokenPhrases()[phrase].text));
      TestSound sound(HzOf(rate), 7);
      sound.Pause(700);
      sound.Phrase(phrase);
      sound.Pause(1500);
      listener.Listen(sound.samples());
      std::vector<FrontEndReport> reports = listener.GetSpeechReports();
      // How often speech pauses and resumes depends on the phrase, so these reports are left out
      // and four remain for every phrase.
      std::erase_if(reports, [](const auto& report) { return report.kind == Kind::SpeechResumed; });
      ASSERT_EQ(reports.size(), 4u);
      const auto [begin, end] = FindSound(sound);
      EXPECT_EQ(reports[0].kind, Kind::SpeechStarted);
      // Speech may begin from 0.2 s before the first loud sample to 0.04 s behind it: soft onsets
      // lie below the tenth that FindSound asks for.
      EXPECT_NEAR(listener.SecondsOf(reports[0].frame), begin - 0.08, 0.12);
      EXPECT_EQ(reports[1].kind, Kind::SpeechConfirmed);
      EXPECT_EQ(reports[2].kind, Kind::EndDecided);
      EXPECT_EQ(reports[3].kind, Kind::SpeechEnded);
      // From 0.1 s before the last loud sample to 0.3 s behind it.
      EXPECT_NEAR(listener.SecondsOf(reports[3].frame), end + 0.1, 0.2);
      // They begin where speech does, and go on until its end is noticed.
      EXPECT_GE(listener.features.size(), reports[3].frame - reports[0].frame);
    }
  }
}

TEST(FrontEndGraphTest, WarnsOfQuietSpeechWhenItEnds) {
  for (const FxRate rate : kRates) {
    Listener listener(rate);
    TestSound sound(HzOf(rate), 7, 5);
    sound.Pause(700);
    sound.Vowel(700, 120, 0, 200);
    sound.Pause(1500);
    listener.Listen(sound.samples());
    const auto end = std::ranges::find(listener.reports, Kind::EndDecided, &FrontEndReport::kind);
    // Also makes sure that there is a report before this one, which the next lines read.
    ASSERT_TRUE(end != listener.reports.end() && end != listener.reports.begin()) << HzOf(rate);
    // The warning has to come directly before the end is decided, so that an owner who reacts to
    // the end knows of it already.
    EXPECT_EQ((end - 1)->kind, Kind::SignalCondition) << HzOf(rate);
    EXPECT_EQ((end - 1)->value, static_cast<std::uint32_t>(SignalCondition::TooQuiet));
  }
}

// The number of the phrase serves as the seed, too, so two calls with the same arguments give the
// same samples. Tests rely on that when each listener gets a sound of its own.
TestSound MakeSpeech(FxRate rate, std::size_t phrase) {
  TestSound sound(HzOf(rate), static_cast<std::uint32_t>(phrase));
  sound.Pause(500);
  sound.Phrase(phrase);
  sound.Pause(1000);
  return sound;
}

// All that may be put out together.
constexpr std::uint32_t kAllFeatures = 0x3fefff & ~(1u << 20);

TEST(FrontEndGraphTest, GivesAllFeaturesOfEveryFrame) {
  for (const FxRate rate : kRates) {
    // The mask has bits 0 to 11, 13 to 19 and 21. No feature has bit 12, and those from 22 on need
    // a network that this model lacks.
    Listener listener(rate, TransformingModelOf(rate), kAllFeatures);
    std::size_t size = 0;
    // Selecting the same again gives the list that the constructor of Listener threw away. Its
    // sizes must add up to the bytes of a frame, or a reader that walks along the list would miss
    // its place.
    for (const FrontEndGraph::Feature& feature : listener.graph.SelectOutputs(kAllFeatures, {})) {
      size += std::size_t{feature.count} * feature.elementBytes;
      EXPECT_NE(feature.count, 0u) << feature.bit;
    }
    EXPECT_EQ(size, listener.graph.GetFeatureBytes());
    Listener simple(rate);
    for (const std::size_t phrase : {16u, 33u}) {
      const TestSound sound = MakeSpeech(rate, phrase);
      simple.Listen(sound.samples());
      listener.Listen(sound.samples());
      // What is put out must not change where speech is found, however many more modules run.
      EXPECT_EQ(listener.reports, simple.reports);
      // Some come later than others, but all come.
      const std::vector<FrontEndReport> reports = simple.GetSpeechReports();
      // Frames from the onset to the end of speech. There may be more features than that, since
      // they go on until the end is noticed.
      const std::uint32_t length = reports.back().frame - reports[0].frame;
      EXPECT_GE(listener.features.size(), length);
      EXPECT_GE(simple.features.size(), length);
    }
  }
}

// Whatever was switched on and off before, and whoever spoke.
TEST(FrontEndGraphTest, IsAsGoodAsNewAfterAReset) {
  std::mt19937 random(testing::Seed(1));
  for (const FxRate rate : kRates) {
    const TestSound sound = MakeSpeech(rate, 15);
    // Muted at first: a noise that is still known would be heard there.
    std::vector<std::int16_t> samples(5000);
    samples.insert(samples.end(), sound.samples().begin(), sound.samples().end());
    Listener fresh(rate);
    fresh.Listen(samples);
    Listener used(rate, TransformingModelOf(rate), kDefaultFeatures);
    for (int i = 0; i < 8; ++i) {
      // The cepstrum, 0x40, is in every draw, so that no frame is empty whatever the other bits
      // are. Changing masks switch modules on and off, and some keep state from long before.
      used.graph.SelectOutputs((static_cast<std::uint32_t>(random()) & kAllFeatures) | 0x40, {});
      used.Listen(MakeSpeech(rate, random() % 18).samples());
    }
    // The same model and features as the fresh one, and only then the reset, which must also reach
    // modules that are switched off by now.
    used.graph.Configure(testing::ReadModelSections(ModelOf(rate)));
    used.graph.SelectOutputs(kDefaultFeatures, {});
    used.graph.ResetState();
    used.Listen(samples);
    EXPECT_EQ(used.reports, fresh.reports) << HzOf(rate);
    EXPECT_EQ(used.features, fresh.features) << HzOf(rate);
  }
}

// Hosts set parameters between utterances, and each time the features are selected anew.
TEST(FrontEndGraphTest, KnowsTheSpeakerWhenTheSameFeaturesAreSelectedAgain) {
  constexpr std::uint32_t kFeatures = 1u << 3 | 1u << 19;  // normalised, and the relative pitch
  Listener untouched(FxRate::Hz16000, ModelOf(FxRate::Hz16000), kFeatures);
  Listener changed(FxRate::Hz16000, ModelOf(FxRate::Hz16000), kFeatures);
  for (const std::size_t phrase : {13u, 17u, 14u}) {
    const TestSound sound = MakeSpeech(FxRate::Hz16000, phrase);
    untouched.Listen(sound.samples());
    changed.Listen(sound.samples());
    EXPECT_EQ(changed.features, untouched.features) << phrase;
    // Behind the comparison, so the first phrase shows that both start out equal, and the later
    // ones that selecting the same features costs nothing that was learnt.
    changed.graph.SelectOutputs(kFeatures, {});
  }
}

// Where the records of a kind begin in a session.
std::vector<const std::byte*> FindRecords(std::span<const std::byte> state, std::uint32_t tag) {
  // Goes over whole words, as records begin at multiples of four bytes. A word of data that
  // happens to equal the tag is found, too. The results point into the bytes given, which must
  // outlive them unchanged.
  std::vector<const std::byte*> records;
  for (std::size_t at = 0; at + 4 <= state.size(); at += 4) {
    if (LoadLe<std::uint32_t>(&state[at]) == tag) records.push_back(&state[at]);
  }
  return records;
}

TEST(FrontEndGraphTest, GoesOnInTheNextSession) {
  constexpr std::uint32_t kFeatures = 1u << 3 | 1u << 19;  // normalised, and the relative pitch
  Listener first(FxRate::Hz16000, ModelOf(FxRate::Hz16000), kFeatures);
  Listener second(FxRate::Hz16000, ModelOf(FxRate::Hz16000), kFeatures);
  // Two utterances, so that the noise, the means and the usual pitch are no longer those of a new
  // graph.
  for (const std::size_t phrase : {13u, 17u}) {
    first.Listen(MakeSpeech(FxRate::Hz16000, phrase).samples());
  }
  ByteWriter state, before;
  first.graph.SaveState(state);
  std::vector<std::uint32_t> modules;
  for (const std::uint32_t tag : {0x53504543u, 0x434d5320u}) {  // noise estimators, the normaliser
    for (const std::byte* const record : FindRecords(state.bytes(), tag)) {
      // The word behind the tag is the number of the module that wrote the record.
      modules.push_back(LoadLe<std::uint32_t>(record + 4));
    }
  }
  // In the order of the search: the main noise estimator and the three for the other layouts, then
  // the normaliser. The numbers are stored in sessions, so a module that gets another number
  // breaks those that exist.
  EXPECT_EQ(modules, (std::vector{5u, 16u, 17u, 18u, 29u}));
  // What the second graph holds before any attempt, to compare with after each failure.
  second.graph.SaveState(before);
  // Cuts the session short at every size up to 9 bytes, then in steps that grow by a ninth, which
  // keeps the number of attempts small.
  for (std::size_t size = 0; size + 20 < state.size(); size += 1 + size / 9) {
    EXPECT_THROW(second.graph.LoadState(state.bytes().first(size), 0x90000), DataError) << size;
    ByteWriter after;
    second.graph.SaveState(after);
    // A load that fails must change nothing. It is compared byte for byte, as a module that was
    // read before the error would show here.
    ASSERT_TRUE(std::ranges::equal(after.bytes(), before.bytes())) << size;
  }
  second.graph.LoadState(state.bytes(), 0x90000);
  const TestSound sound = MakeSpeech(FxRate::Hz16000, 14);
  first.Listen(sound.samples());
  second.Listen(sound.samples());
  // Equal only if the session holds everything that the first graph has learnt and that counts for
  // the next utterance.
  EXPECT_EQ(second.features, first.features);
  EXPECT_EQ(second.reports, first.reports);
}

// Sessions are loaded before the model is known, so the noise that it asks for may be another.
TEST(FrontEndGraphTest, LoadsSessionsOfOtherModels) {
  authoring::FrontEndSpec noisy = ModelOf(FxRate::Hz16000);
  noisy.noiseMode = 3;
  Listener plain(FxRate::Hz16000), other(FxRate::Hz16000, noisy, kDefaultFeatures);
  for (Listener* const listener : {&plain, &other}) {
    listener->Listen(MakeSpeech(FxRate::Hz16000, 13).samples());
  }
  ByteWriter states[2];
  plain.graph.SaveState(states[0]);
  other.graph.SaveState(states[1]);
  // The mode of noise changes what a session holds: this one has 8 bytes more. Each graph then has
  // to read the form that it wouldn't write itself.
  EXPECT_EQ(states[0].size() + 8, states[1].size());
  plain.graph.LoadState(states[1].bytes(), 0x90000);
  other.graph.LoadState(states[0].bytes(), 0x90000);
  // Nor does every one of them put out the relative pitch.
  Listener withPitch(FxRate::Hz16000, ModelOf(FxRate::Hz16000), 1u << 19);
  // This session has no record of the relative pitch, though the graph has such a module in use.
  withPitch.graph.LoadState(states[0].bytes(), 0x90000);
  ByteWriter state;
  withPitch.graph.SaveState(state);
  EXPECT_GT(state.size(), states[0].size());
  // The other way round: a record for a module that this graph doesn't use must not be an error.
  plain.graph.LoadState(state.bytes(), 0x90000);
}

// A device may start without any grammar, and store what it has loaded.
TEST(FrontEndGraphTest, StoresSessionsAsTheyWereLoaded) {
  for (const std::uint32_t noiseMode : {1u, 2u, 3u}) {
    for (const std::uint32_t features : {kDefaultFeatures, kDefaultFeatures | 1u << 19}) {
      authoring::FrontEndSpec model = ModelOf(FxRate::Hz16000);
      model.noiseMode = noiseMode;
      Listener listener(FxRate::Hz16000, model, features);
      listener.Listen(MakeSpeech(FxRate::Hz16000, 13).samples());
      // Neither model nor features: it has to keep what it loads for modules that don't run, and
      // to write it back byte for byte.
      FrontEndGraph unused(FxRate::Hz16000, authoring::MakeFxConfigData({}));
      ByteWriter first, second;
      listener.graph.SaveState(first);
      unused.LoadState(first.bytes(), 0x90000);
      unused.SaveState(second);
      EXPECT_TRUE(std::ranges::equal(first.bytes(), second.bytes())) << noiseMode;
      // Only then the features are selected.
      unused.Configure(testing::ReadModelSections(model));
      // Now the modules are set up for the model. That must not wipe what was loaded before, so
      // the third copy still equals the first.
      unused.SelectOutputs(features, {});
      ByteWriter third;
      unused.SaveState(third);
      EXPECT_TRUE(std::ranges::equal(first.bytes(), third.bytes())) << noiseMode;
    }
  }
}

TEST(FrontEndGraphTest, KnowsTheLastUtteranceBehindALeadIn) {
  const FxRate rate = FxRate::Hz16000;
  for (const std::uint32_t noiseMode : {1u, 2u, 3u}) {
    for (const bool isOn : {true, false}) {
      authoring::FrontEndSpec model = ModelOf(rate);
      model.noiseMode = noiseMode;
      model.featureKinds = 2;  // energies are compared with the loudest one
      Listener plain(rate, model, 1u << 3), other(rate, model, 1u << 3);
      for (Listener* const listener : {&plain, &other}) {
        listener->graph.SetEndpointing({.isOn = isOn});
        // The second is ten times as loud, so that the loudest energy known from before matters
        // for the phrase that follows.
        for (const double level : {300., 3000.}) {
          TestSound sound(HzOf(rate), 1);
          sound.Phrase(13, level);
          listener->Listen(sound.samples());
        }
      }
      const TestSound sound = MakeSpeech(rate, 14);
      plain.Listen(sound.samples());
      // Noise that is added to zeros would be missing later: it is drawn from one sequence.
      other.ListenBehind(noiseMode == 1 ? 960 : 0, sound.samples());
      EXPECT_EQ(other.features, plain.features) << noiseMode << isOn;
    }
  }
}

TEST(FrontEndGraphTest, LoadsOldSessions) {
  const FxRate rate = FxRate::Hz16000;
  for (const StreamVersion version : {0x50000u, 0x60000u, 0x60100u, 0x70000u, 0x80000u}) {
    ByteWriter state;
    // Begins a record by hand: aligned to four bytes, then the tag, the number of the module, here
    // 0, and the version of the record. FindRecords and the readers count on this shape.
    const auto begin = [&state](std::uint32_t tag, std::uint32_t recordVersion) {
      state.AlignTo(4);
      for (const std::uint32_t word : {tag, 0u, recordVersion}) state.U32(word);
    };
    const auto fill = [&state](std::uint32_t word, int count) {
      for (int i = 0; i < count; ++i) state.U32(word);
    };
    // Where the form of a record hasn't changed, a new module writes it itself. The others are put
    // together by hand, each as its version had it.
    FxLevelTracker(rate).SaveState(state);
    for (int i = 0; i < (version < 0x70000 ? 5 : 4); ++i) {  // the last one was written twice
      FxNoiseEstimator(rate, FxNoiseEstimator::Role::Main).SaveState(state, 5);
    }
    // Sessions before 0x60100 have this record in an older form, with seven words behind its head.
    if (version < 0x60100) {
      begin(0x57415250, 2);
      fill(0, 7);
    } else {
      FxWarpSelector(rate, nullptr).SaveState(state);
    }
    FxSpectrum(rate).SaveState(state);
    FxAudioFrame(rate).SaveState(state);
    begin(0x434d5320, version < 0x70000 ? 4 : 5);
    constexpr std::uint32_t kWeight = 100, kDimensions = 39;
    // The body of the normaliser's record, value for value in the order in which it is read. One
    // word too many or too few would shift all that follows.
    state.U32(1);
    fill(0, kDimensions);        // sums of values
    fill(kWeight, kDimensions);  // and of squares: those of 65536
    fill(0, kDimensions);
    for (const std::uint16_t value : {26214, 0xfff8, 0}) {
      for (std::uint32_t i = 0; i < kDimensions; ++i) state.U16(value);
    }
    // The second of these is the weight and the third an energy. Together with the word that newer
    // versions add, they are the end of the record, which ForgetsASpeakerWithoutAnyMemory reads
    // backwards from the end of a session.
    for (const std::uint16_t word : {0, int{kWeight}, 300, 0}) state.U16(word);
    if (version >= 0x70000) state.U32(0);
    if (version == 0x50000) {
      begin(0x54524947, 1);
      fill(7, 22);
    }
    Listener listener(rate);
    EXPECT_NO_THROW(listener.graph.LoadState(state.bytes(), version)) << std::hex << version;
    listener.Listen(MakeSpeech(rate, 13).samples());
    // Old sessions need not give the same features as new ones, but the graph has to work after it
    // has read them.
    EXPECT_FALSE(listener.features.empty());
  }
}

TEST(FrontEndGraphTest, RefusesModelsThatCanNotBeServed) {
  const FxRate rate = FxRate::Hz8000;
  const TestSound sound = MakeSpeech(rate, 12);
  Listener fresh(rate), listener(rate);
  fresh.Listen(sound.samples());
  // Each case starts from a model that would do and changes one thing, so that the refusal can be
  // due to nothing else.
  const auto refuses = [&](auto change) {
    authoring::FrontEndSpec model = TransformingModelOf(rate);
    model.noiseMode = 2;
    change(model);
    EXPECT_THROW(listener.graph.Configure(testing::ReadModelSections(model)), Error);
  };
  // The shift that fits this rate is 96 samples. None at all, too few and too many are all
  // refused.
  refuses([](auto& m) { m.frameShift = 0; });
  refuses([](auto& m) { m.frameShift = 60; });
  refuses([](auto& m) { m.frameShift = 201; });
  // The FMMI data still expect 9 values for each frame.
  refuses([](auto& m) { m.lda->nbrOutputs = 1; });
  refuses([](auto& m) { m.fmmi->contextLength = 5; });
  refuses([](auto& m) {
    m.codebook.emplace();
    m.codebook->rowSize = 5;
  });
  // Bit 0 alone would be fine; bit 12 stands for no feature, and the whole mask is refused for it.
  EXPECT_THROW(listener.graph.SelectOutputs(1u << 12 | 1, {}), InternalError);
  // The tables of this graph have no detector network, so it can't be asked for.
  EXPECT_THROW(listener.graph.SelectOutputs(1, {.usesNetworkDetector = true}), NotSupportedError);
  listener.Listen(sound.samples());
  // After all these refusals the graph gives what an untouched one gives: nothing of a refused
  // model or mask has stuck.
  EXPECT_EQ(listener.features, fresh.features);
}

TEST(FrontEndGraphTest, HearsOnePhraseAfterTheOther) {
  const FxRate rate = FxRate::Hz16000;
  Listener listener(rate);
  TestSound sound(HzOf(rate), 3);
  std::vector<double> begins;
  for (const std::size_t phrase : {13u, 14u, 15u}) {
    sound.Pause(900);
    // Short noises between the phrases, which may look like an onset for a moment. Each has to be
    // withdrawn or not be noticed at all.
    sound.Noise(100, 2000);
    sound.Pause(500);
    sound.Phrase(phrase);
    begins.push_back(static_cast<double>(sound.lastBegin()) / HzOf(rate));
  }
  sound.Pause(900);
  std::span<const std::int16_t> samples = sound.samples();
  // Started once for the whole sound. Continue keeps counting frames, so their numbers can be
  // compared with places in all the samples.
  listener.graph.Start();
  std::vector<double> found;
  while (samples.size() >= FrameShiftOf(rate)) {
    // By hand, because Hear only adds to them; otherwise old onsets would be counted again.
    listener.reports.clear();
    // Hear stops where the features end, and the rest is for the next utterance. What is left in
    // the end is shorter than a frame, which ends the loop.
    samples = samples.subspan(listener.Hear(samples));
    for (const FrontEndReport& report : listener.reports) {
      if (report.kind == Kind::SpeechStarted) found.push_back(listener.SecondsOf(report.frame));
      // Takes back the onset that was reported last, so only those that lasted are compared with
      // the phrases.
      if (report.kind == Kind::OnsetWithdrawn) found.pop_back();
      if (report.kind != Kind::SpeechEnded) continue;
      // First the utterance ends where its speech did, then the next one begins in the same audio.
      listener.graph.EndAt(report.frame);
      listener.graph.Continue();
    }
  }
  ASSERT_EQ(found.size(), begins.size());
  for (std::size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], begins[i], 0.2) << i;
}

TEST(FrontEndGraphTest, GivesThePitchOfAVoice) {
  for (const FxRate rate : kRates) {
    for (const std::uint32_t feature :
         {0u, 19u}) {  // in units of 2 Hz, and in percent of the usual
      Listener listener(rate, ModelOf(rate), 1u << feature);
      TestSound sound(HzOf(rate), 1);
      sound.Pause(500);
      // What sounds the same for long is no speech.
      for (const double pitch : {100, 100, 150, 150}) {
        // Each vowel lasts 350 ms and is followed by 80 ms of pause. Behind the first 0.5 s they
        // begin at 0.5, 0.93, 1.36 and 1.79 s, so 1.12 s lies within the second, at 100 Hz, and
        // 1.98 s within the fourth, at 150 Hz.
        sound.Vowel(350, pitch);
        sound.Pause(80);
      }
      sound.Pause(800);
      listener.Listen(sound.samples());
      const std::uint32_t first = listener.GetSpeechReports().at(0).frame;
      const auto pitchAt = [&](double seconds) {
        const double shift = static_cast<double>(FrameShiftOf(rate)) / HzOf(rate);
        // Features begin with the speech, not with the sound, so the frame of the onset is
        // subtracted. At 16000 Hz, 1.12 s is frame 93 of the sound.
        const auto frame = static_cast<std::size_t>(seconds / shift) - first;
        // The pitch is the only feature selected, so it is the first byte. A place without
        // features throws here and fails the test.
        return std::to_integer<int>(listener.features.at(frame)[0]);
      };
      const double ratio = static_cast<double>(pitchAt(1.98)) / pitchAt(1.12);
      if (feature == 0) {
        // 100 Hz in units of 2 Hz is 50, and 150 Hz is 75, which gives the ratio of 1.5 below.
        EXPECT_NEAR(pitchAt(1.12), 50, 2) << HzOf(rate);
        EXPECT_NEAR(ratio, 1.5, 0.05) << HzOf(rate);
      } else {
        EXPECT_GT(ratio, 1.05) << HzOf(rate);  // the average follows
      }
    }
  }
}

// Its score is high where low bands are louder than high ones, as in voices but not in this noise.
authoring::FxConfigSpec WithDetector(std::vector<std::int16_t>& weights,
                                     std::vector<std::int32_t>& biases) {
  constexpr std::uint32_t kFeatures = 35, kWindow = 19;
  // Two rows, one for each output, of 19 * 35 = 665 weights. The caller owns both arrays and has
  // to keep them while the tables are in use, as the layer may only refer to them.
  weights.assign(2 * kWindow * kFeatures, 0);
  // The five frames in the middle of the window of 19, around number 9.
  for (std::size_t frame = 7; frame < 12; ++frame) {
    for (std::size_t band = 0; band < 30; ++band) {
      // Adding kWindow to the frame leads to the second row; the first stays zero. Bands 0 to 11
      // count +2, bands 18 to 29 count -2 and those between nothing, so equal bands cancel out: 12
      // * 2 - 12 * 2 = 0.
      weights[(kWindow + frame) * kFeatures + band] = band < 12 ? 2 : band < 18 ? 0 : -2;
    }
  }
  // Against this bias, the low bands must exceed the high ones by 700 / (5 * 12 * 2), nearly 6 on
  // average, before the second score passes the first, which stays at 0.
  biases = {0, -700};
  NNLayer layer;
  layer.inputs = kWindow * kFeatures;
  layer.outputs = 2;
  layer.weights = weights;
  layer.biases = biases;
  authoring::FxConfigSpec tables;
  tables.detector.emplace();
  tables.detector->info.inputType = NNType::I8;
  tables.detector->layers = {layer};
  return tables;
}

TEST(FrontEndGraphTest, FindsSpeechWithANetwork) {
  std::vector<std::int16_t> weights;
  std::vector<std::int32_t> biases;
  const authoring::FxConfigSpec tables = WithDetector(weights, biases);
  // Puts out what goes into the detector's network and what comes of it as well, so that those
  // paths run, too.
  Listener listener(tables, ModelOf(tables.rate), kDefaultFeatures | 1u << 25 | 1u << 26,
                    {.usesNetworkDetector = true});
  ASSERT_TRUE(listener.graph.HasNetworkDetector());
  TestSound sound(HzOf(tables.rate), 1);
  sound.Pause(800);
  sound.Vowel(700, 120);
  sound.Pause(1500);
  listener.Listen(sound.samples());
  const std::vector<FrontEndReport> reports = listener.GetSpeechReports();
  ASSERT_EQ(reports.size(), 4u);
  EXPECT_EQ(reports[0].kind, Kind::SpeechStarted);
  // The vowel lasts from 0.8 to 1.5 s. Speech has to begin between 0.63 and 0.87 s and to end
  // between 1.45 and 1.75 s.
  EXPECT_NEAR(listener.SecondsOf(reports[0].frame), 0.75, 0.12);
  EXPECT_EQ(reports[3].kind, Kind::SpeechEnded);
  EXPECT_NEAR(listener.SecondsOf(reports[3].frame), 1.6, 0.15);
  // 60 frames of 12 ms are 0.72 s, about the length of the vowel.
  EXPECT_GE(listener.features.size(), 60u);
}

// The host may know better than the graph: it says where speech may be.
TEST(FrontEndGraphTest, HeedsWhatTheHostKnowsOfSpeech) {
  const FxRate rate = FxRate::Hz16000;
  const TestSound sound = MakeSpeech(rate, 16);
  // The same sound twice; what the host says is the only difference, so the outcome can't come
  // from the samples.
  for (const int gate : {-100, 100}) {
    Listener listener({.rate = rate}, ModelOf(rate), kDefaultFeatures, {.hasSpeechProb = true});
    EndpointSettings settings;
    settings.isOn = true;
    settings.gateMode = 2;
    listener.graph.SetEndpointing(settings);
    listener.graph.Start();
    bool hasSpeech = false;
    for (std::size_t at = 0; at + 192 <= sound.samples().size(); at += 192) {
      std::memcpy(listener.graph.Append(HostInput::Samples), &sound.samples()[at], 2 * 192);
      const auto value = static_cast<std::int8_t>(gate);
      // Each input that is in use needs its frame before Run. Listener::Hear appends samples
      // alone, so this test feeds the graph itself.
      std::memcpy(listener.graph.Append(HostInput::SpeechProb), &value, 1);
      listener.graph.Run();
      hasSpeech = hasSpeech || listener.graph.isInSpeech();
    }
    EXPECT_EQ(hasSpeech, gate > 0);
  }
}

// Tables of which nobody knows whether they make sense. But every voice makes them change their
// mind: the class with which they begin never fits.
authoring::FxConfigSpec MakeAnyTables() {
  std::mt19937 random(testing::Seed(1));
  // Values from -spread to spread - 1: for 300, from -300 to 299.
  const auto fill = [&random](auto& values, std::size_t size, int spread) {
    for (std::size_t i = 0; i < size; ++i) {
      values.push_back(static_cast<typename std::decay_t<decltype(values)>::value_type>(
          static_cast<int>(random() % static_cast<unsigned>(2 * spread)) - spread));
    }
  };
  authoring::FxConfigSpec tables;
  tables.warpSelector.emplace();
  authoring::WarpSelectorSpec& warp = *tables.warpSelector;
  warp.defaultClass = 1;
  warp.dimension = 12;
  fill(warp.fineWords, 20 * 12, 300);
  fill(warp.coarseWords, 4 * 12, 300);
  // A list for each of the 4 coarse words. The numbers name fine words, of which there are 20, so
  // 19 is the last that exists. An empty list is among them on purpose, as tables may have one.
  warp.candidates = {{0, 1, 2, 3}, {4, 5, 6}, {}, {7, 8, 19}};
  for (const std::uint16_t input : {1, 2, 4, 8}) {
    for (const std::uint16_t kind : {1, 2, 4, 8}) {
      warp.scores.push_back({input, kind, {}});
      for (int i = 0; i < 24; ++i) {
        const auto score = static_cast<std::uint8_t>(random());
        // The score is drawn even where it isn't used, so the draws that follow don't depend on
        // which class is the default.
        warp.scores.back().values.push_back(kind == warp.defaultClass ? 255 : score);
      }
    }
  }
  tables.codebook.emplace();
  tables.codebook->rowSize = 33;
  fill(tables.codebook->fullRows, 33 * 10, 50);
  tables.codebook->centreRows = tables.codebook->fullRows;
  tables.codebook->clusteredRows = tables.codebook->fullRows;
  tables.codebook->fullShift = tables.codebook->clusteredShift = tables.codebook->centreShift = 3;
  for (std::uint16_t i = 0; i < 10; ++i) tables.codebook->members.push_back({i, 1});
  tables.codebook->selectorThreshold = 100;
  return tables;
}

TEST(FrontEndGraphTest, AdaptsToSpeakersWithAnyTables) {
  const authoring::FxConfigSpec tables = MakeAnyTables();
  const FrontEndGraph::FeatureOptions options{.choosesBands = true};
  // With the choice. Not with the relative pitch: sessions don't know that the last utterance had
  // another speaker, whose average begins with the next one.
  constexpr std::uint32_t kOne = 1u << 6 | 1u << 13, kSeveral = 0x780 | 1u << 13;
  for (const std::uint32_t mask : {kOne, kSeveral}) {
    Listener used(tables, ModelOf(tables.rate), mask, options);
    Listener fresh(tables, ModelOf(tables.rate), mask, options);
    for (Listener* const listener : {&used, &fresh}) {
      // Settings aren't taken from a session here: both graphs get them, and only what was learnt
      // is carried over.
      listener->graph.SetBandChoice(14, true);
      listener->graph.SetBandwidth(300, 3400);
    }
    std::set<std::byte> classes;
    for (std::size_t phrase = 0; phrase < 12; ++phrase) {
      used.Listen(MakeSpeech(tables.rate, phrase).samples());
      // The choice of bands is the highest bit in both masks, and features stand in the order of
      // their bits, so it is the last byte of a frame.
      for (const auto& frame : used.features) classes.insert(frame.back());
    }
    // If the class never changed, the comparison below would say nothing about how the choice is
    // carried over.
    EXPECT_GT(classes.size(), 1u);
    ByteWriter state;
    used.graph.SaveState(state);
    fresh.graph.LoadState(state.bytes(), 0x90000);
    const TestSound sound = MakeSpeech(tables.rate, 16);
    used.Listen(sound.samples());
    fresh.Listen(sound.samples());
    EXPECT_EQ(fresh.features, used.features);
  }
}

// When another speaker is noticed between two utterances, the usual pitch begins anew.
TEST(FrontEndGraphTest, SpeakersHaveTheirOwnPitchFromTheFirstFrameOn) {
  const authoring::FxConfigSpec tables = MakeAnyTables();
  Listener listener(tables, ModelOf(tables.rate), 1u << 6 | 1u << 19, {.choosesBands = true});
  FrontEndGraph& graph = listener.graph;
  graph.SetBandChoice(14, true);
  graph.SetBandwidth(300, 3400);
  std::set<std::uint32_t> speakers;
  for (std::size_t phrase = 0; phrase < 12; ++phrase) {
    const TestSound sound = MakeSpeech(tables.rate, phrase);
    std::span<const std::int16_t> samples = sound.samples();
    graph.Start();
    // Feeds the graph by hand up to the pass in which speech begins. Hear would replay the buffer
    // at once, but the state has to be seen before the first features of the utterance are made.
    while (!graph.isInSpeech()) {
      const std::size_t shift = FrameShiftOf(tables.rate);
      ASSERT_GE(samples.size(), shift);
      std::memcpy(graph.Append(HostInput::Samples), samples.data(), 2 * shift);
      graph.Run();
      samples = samples.subspan(shift);
    }
    ByteWriter state;
    graph.SaveState(state);
    const std::byte* const selector = FindRecords(state.bytes(), 0x57415250).at(0);
    const std::byte* const pitch = FindRecords(state.bytes(), 0x58235440).at(0);
    const auto speaker = LoadLe<std::uint32_t>(selector + 32);
    // The selector stores the class of the speaker as a bit, the pitch record as a number: number
    // 3 has to stand beside 8. Otherwise the first frames would be measured against the pitch of
    // somebody else.
    EXPECT_EQ(1u << LoadLe<std::uint16_t>(pitch + 18), speaker) << phrase;
    speakers.insert(speaker);
    // The replay that Hear would have done, made up for here before more samples come.
    while (listener.Run()) {  // what led to the speech
    }
    listener.Hear(samples);
    graph.Stop();
  }
  EXPECT_GT(speakers.size(), 1u);
}

TEST(FrontEndGraphTest, ForgetsASpeakerWithoutAnyMemory) {
  const authoring::FxConfigSpec tables = MakeAnyTables();
  std::vector<std::vector<std::byte>> expected;
  // The first round may take as much memory as it likes and gives what is expected. In the second,
  // the first allocation fails, so ForgetSpeaker has to do without any.
  for (const std::size_t nbrAllowed : {std::size_t{SIZE_MAX}, std::size_t{0}}) {
    Listener listener(tables, ModelOf(tables.rate), 0x780 | 1u << 13 | 1u << 3,
                      {.choosesBands = true});
    listener.graph.SetBandChoice(14, true);
    for (std::size_t phrase = 0; phrase < 4; ++phrase) {
      listener.Listen(MakeSpeech(tables.rate, phrase).samples());
    }
    testing::FailGlobalAfter(nbrAllowed);
    listener.graph.ForgetSpeaker();
    // Lifted before the session is written, since the checks themselves need memory.
    testing::FailGlobalAfter(SIZE_MAX);
    ByteWriter state;
    listener.graph.SaveState(state);
    for (const std::byte* const noise : FindRecords(state.bytes(), 0x53504543)) {
      EXPECT_EQ(LoadLe<std::uint32_t>(noise + 16), 0u) << "the level of speech is known";
    }
    const std::byte* const choice = FindRecords(state.bytes(), 0x57415250).at(0);
    for (std::size_t i = 0; i < 4; ++i) EXPECT_EQ(LoadLe<std::uint32_t>(choice + 12 + 4 * i), 0u);
    // The last words of a session are weights and energies of the normaliser.
    const std::byte* const end = state.bytes().data() + state.size();
    // Counted from the end as LoadsOldSessions writes the record: the weight 10 bytes before it,
    // the loudest energy 8. The means are kept with little weight, so that a new speaker soon
    // outweighs them, but the energy is forgotten.
    EXPECT_LE(LoadLe<std::uint16_t>(end - 10), 200u);
    EXPECT_EQ(LoadLe<std::uint16_t>(end - 8), 0u);
    listener.Listen(MakeSpeech(tables.rate, 16).samples());
    if (expected.empty()) expected = listener.features;
    EXPECT_EQ(listener.features, expected);
  }
}

// Whatever the utterances before were, and however they ended.
TEST(FrontEndGraphTest, KnowsOnlyWhatASessionHolds) {
  std::mt19937 random(testing::Seed(3));
  const NetworkModel network;
  std::vector<std::int16_t> weights;
  std::vector<std::int32_t> biases;
  struct Case {
    authoring::FxConfigSpec tables;
    authoring::FrontEndSpec model;
    std::uint32_t mask;
    FrontEndGraph::FeatureOptions options;
  };
  std::vector<Case> cases = {
      {{}, TransformingModelOf(FxRate::Hz16000), kAllFeatures, {}},
      {{}, network.spec, 7u << 22 | 1u << 4 | 1u << 17, {}},
      {MakeAnyTables(), ModelOf(FxRate::Hz16000), 0x780 | 1u << 13, {.choosesBands = true}},
      {MakeAnyTables(), ModelOf(FxRate::Hz16000), 1u << 3 | 1u << 18, {.choosesBands = true}},
      {WithDetector(weights, biases),
       ModelOf(FxRate::Hz16000),
       kDefaultFeatures | 1u << 25 | 1u << 26,
       {.usesNetworkDetector = true}}};
  for (std::size_t i = 0; i < cases.size(); ++i) {
    const auto& [tables, model, mask, options] = cases[i];
    Listener used(tables, model, mask, options);
    // The graph goes on from trial to trial, while a new one is made each time, so the history
    // grows that a session has to stand for.
    for (int trial = 0; trial < 4; ++trial) {
      SCOPED_TRACE(std::to_string(i) + ' ' + std::to_string(trial));
      const TestSound before = MakeSpeech(tables.rate, random() % 18);
      used.graph.SetEndpointing({.isOn = random() % 4 != 0});
      used.graph.Start();
      // One to four quarters of the sound. Stop then comes without MarkEnded, so an utterance may
      // break off before, within or after its speech.
      used.Hear(before.samples().first(before.samples().size() / 4 * (1 + random() % 4)));
      used.graph.Stop();

      ByteWriter state;
      used.graph.SaveState(state);
      Listener fresh(tables, model, mask, options);
      fresh.graph.LoadState(state.bytes(), 0x90000);
      // So loud that a warning is due, or in a noise that shows in the features.
      const bool isLoud = trial % 2 == 0;
      TestSound sound(HzOf(tables.rate), trial, isLoud ? 20 : 150);
      if (trial != 2) sound.Pause(400);
      sound.Vowel(200, 120, 0, isLoud ? 12000 : 1500);
      sound.Phrase(13 + random() % 5, isLoud ? 12000 : 1500);
      sound.Pause(800);
      // The same sound and settings for both. Level and signal to noise are compared along with
      // features and reports, as owners see them, too.
      for (Listener* const listener : {&used, &fresh}) {
        listener->graph.SetEndpointing({.isOn = trial < 2, .endSilenceMs = 400});
        listener->Listen(sound.samples());
      }
      EXPECT_GT(used.features.size(), 30u);
      EXPECT_EQ(used.features, fresh.features);
      EXPECT_EQ(used.reports, fresh.reports);
      EXPECT_EQ(used.graph.TakeLevel(), fresh.graph.TakeLevel());
      EXPECT_EQ(used.graph.GetSignalToNoise(), fresh.graph.GetSignalToNoise());
    }
  }
}

// Of the last room nothing is left, nor how loud somebody was there.
TEST(FrontEndGraphTest, HearsAnotherSpeakerInANewRoom) {
  const FxRate rate = FxRate::Hz16000;
  constexpr std::uint32_t kFeatures = 1u << 3 | 1u << 11 | 1u << 16;
  for (const bool isMutedFirst : {false, true}) {
    Listener used(rate, ModelOf(rate), kFeatures), fresh(rate, ModelOf(rate), kFeatures);
    // The first room has much noise and a voice of 12000, the second a voice of 300, forty times
    // quieter. Anything kept of the old levels would hide or shift the new speech.
    TestSound before(HzOf(rate), 1, 1000), sound(HzOf(rate), 2);
    before.Pause(500);
    before.Phrase(13, 12000);
    used.Listen(before.samples());
    used.graph.ForgetSpeaker();
    // What is known of the means of features goes slowly.
    ByteWriter known, unknown;
    used.graph.SaveState(known);
    fresh.graph.SaveState(unknown);
    const auto normaliserOf = [](const ByteWriter& state) {
      // The normaliser's record is the last in a session, so this offset splits one into
      // everything else and the normaliser.
      return FindRecords(state.bytes(), 0x434d5320).at(0) - state.bytes().data();
    };
    std::vector<std::byte> state(unknown.bytes().begin(),
                                 unknown.bytes().begin() + normaliserOf(unknown));
    // A session of two parts: all else from a graph that has heard nothing, the normaliser from
    // the one that has. So the means are equal in both graphs, and a difference in what follows
    // must come from something that ForgetSpeaker left behind.
    state.insert(state.end(), known.bytes().begin() + normaliserOf(known), known.bytes().end());
    fresh.graph.LoadState(state, 0x90000);

    std::vector<std::int16_t> samples(isMutedFirst ? 5000 : 0);
    sound.Pause(60);
    sound.Vowel(300, 120, 0, 300);
    sound.Phrase(14, 300);
    sound.Pause(1000);
    samples.insert(samples.end(), sound.samples().begin(), sound.samples().end());
    used.Listen(samples);
    fresh.Listen(samples);
    EXPECT_EQ(used.reports, fresh.reports) << isMutedFirst;
    EXPECT_EQ(used.features, fresh.features) << isMutedFirst;
  }
}

// At first it may seem to be speech.
TEST(FrontEndGraphTest, LearnsNothingOfTheSpeakerFromANoise) {
  authoring::FrontEndSpec model = ModelOf(FxRate::Hz16000);
  model.featureKinds = 2;  // energies are compared with the loudest one
  Listener listener(MakeAnyTables(), model, 0x780 | 1u << 13 | 1u << 3, {.choosesBands = true});
  listener.graph.SetBandChoice(14, true);
  listener.Listen(MakeSpeech(FxRate::Hz16000, 16).samples());
  std::vector<std::vector<std::byte>> learnt;
  for (const double level : {1000., 3000., 9000.}) {
    TestSound sound(HzOf(FxRate::Hz16000), 1);
    sound.Pause(500);
    sound.Noise(300, level);
    sound.Pause(1000);
    listener.Listen(sound.samples());
    const auto has = [&listener](Kind kind) {
      return std::ranges::count(listener.reports, kind, &FrontEndReport::kind) != 0;
    };
    // The noise must first pass for speech and then be withdrawn. If it weren't noticed at all,
    // there would be nothing to unlearn and the test would be empty.
    EXPECT_TRUE(has(Kind::OnsetWithdrawn) && !has(Kind::SpeechConfirmed)) << level;
    ByteWriter state;
    listener.graph.SaveState(state);
    const auto find = [&state](std::uint32_t tag, std::size_t number) {
      return FindRecords(state.bytes(), tag).at(number);
    };
    // The extra noise estimators, the choice of bands, and the normaliser.
    const std::byte* const end = state.bytes().data() + state.size();
    // From the second noise estimator on: the first is the main one, which also runs in silence
    // and may well follow the noise.
    learnt.emplace_back(find(0x53504543, 1), find(0x4646544d, 0));
    learnt.back().insert(learnt.back().end(), find(0x434d5320, 0), end);
  }
  // The state after the first noise isn't compared. From the second to the third, which is three
  // times as loud, not a byte may change.
  EXPECT_EQ(learnt[1], learnt[2]);
}

// One layout for everybody, or all of them, whoever speaks.
TEST(FrontEndGraphTest, BandsHaveTheLayoutThatTheHostWants) {
  const TestSound sound = MakeSpeech(FxRate::Hz16000, 16);
  constexpr std::uint32_t kLayout = 1u << 18;
  Listener one(MakeAnyTables(), ModelOf(FxRate::Hz16000), kLayout, {.choosesBands = true});
  // Lets the graph choose for itself first, so that the fixed layouts below have to prevail over a
  // choice that was already made.
  one.graph.SetBandChoice(14, true);
  one.Listen(sound.samples());
  // A single bit allows a single layout: with mode 8, each frame has to say 3, as 1 << 3 is 8.
  for (const std::uint32_t mode : {8u, 2u, 1u, 4u}) {
    one.graph.SetBandChoice(mode, true);
    one.Listen(sound.samples());
    // Without this, the loop below would also pass when there were no features at all.
    EXPECT_GT(one.features.size(), 30u);
    for (const auto& frame : one.features) {
      ASSERT_EQ(1u << std::to_integer<int>(frame[0]), mode);
    }
  }
  Listener all(MakeAnyTables(), ModelOf(FxRate::Hz16000), 0x780 | kLayout, {.choosesBands = true});
  Listener plain(FxRate::Hz16000, ModelOf(FxRate::Hz16000), 0x780 | kLayout);
  for (const std::size_t phrase : {3u, 16u}) {
    for (Listener* const listener : {&all, &plain}) {
      listener->graph.SetBandChoice(14, true);
      listener->Listen(MakeSpeech(FxRate::Hz16000, phrase).samples());
    }
    // With all four layouts put out there is nothing to choose, so tables for the choice must make
    // no difference.
    EXPECT_EQ(all.features, plain.features);
  }
}

TEST(FrontEndGraphTest, LetsGoOfWhatAModelBrought) {
  const NetworkModel network;
  authoring::FrontEndSpec plain = TransformingModelOf(FxRate::Hz16000);
  plain.codebook = MakeAnyTables().codebook;
  plain.warpSelector = MakeAnyTables().warpSelector;
  const FxConfigData data = authoring::MakeFxConfigData({.rate = FxRate::Hz16000});
  FrontEndGraph frontEnd(FxRate::Hz16000, data);
  BackEndGraph backEnd(FxRate::Hz16000, data);
  for (const authoring::FrontEndSpec* const spec : {&std::as_const(plain), &network.spec}) {
    const Ref<const FxNNDescriptor> model = testing::ReadModelSections(*spec);
    // The sum of the references to the model and its parts. The first model has a codebook and a
    // selector, the second a network, so the parts that may be null are checked.
    const auto countOwners = [&model] {
      std::uint32_t count = model->GetRefCount() + model->lda->GetRefCount();
      count += model->fmmi->GetRefCount();
      if (model->network) count += model->network->GetRefCount();
      if (model->codebook) count += model->codebook->GetRefCount();
      if (model->warpSelector) count += model->warpSelector->GetRefCount();
      return count;
    };
    const std::uint32_t before = countOwners();
    frontEnd.Configure(model);
    backEnd.Configure(model);
    // Shows that the graphs do hold on to the model; otherwise the last check would pass without
    // saying anything.
    EXPECT_GT(countOwners(), before);
    frontEnd.ReleaseModel();
    backEnd.ReleaseModel();
    // A reference that stays behind would keep the data of a model in memory after its owner has
    // let go of it.
    EXPECT_EQ(countOwners(), before);
  }
}

// The searches may end an utterance before its speech does.
TEST(FrontEndGraphTest, GoesOnInTheMiddleOfSpeech) {
  std::vector<std::int16_t> weights;
  std::vector<std::int32_t> biases;
  for (const bool usesNetworkDetector : {false, true}) {
    Listener listener(WithDetector(weights, biases), ModelOf(FxRate::Hz16000), kDefaultFeatures,
                      {.usesNetworkDetector = usesNetworkDetector});
    TestSound sound(HzOf(FxRate::Hz16000), 1);
    sound.Pause(600);
    sound.Vowel(1200, 120);
    // 100 frames of 12 ms are 1.2 s, and the vowel lasts from 0.6 to 1.8 s, so the cut falls in
    // its middle.
    constexpr std::uint32_t kEnd = 100;  // frames
    listener.graph.Start();
    listener.Hear(sound.samples().first(192 * kEnd));
    EXPECT_TRUE(listener.graph.isInSpeech());
    listener.graph.EndAt(kEnd);
    EXPECT_FALSE(listener.graph.isInSpeech());
    listener.graph.Continue();
    listener.reports.clear();
    // The samples go on exactly where the first part ended, so that there is no gap that could
    // pass for silence.
    listener.Hear(sound.samples().subspan(192 * kEnd, 192 * 20));
    // Up to 100 ms before.
    const std::vector<FrontEndReport> expected = {{Kind::SpeechStarted, kEnd - 8},
                                                  {Kind::SpeechConfirmed, kEnd - 8}};
    EXPECT_EQ(listener.reports, expected) << usesNetworkDetector;
  }
}

// Whatever delay the features have.
TEST(FrontEndGraphTest, GivesNothingOnceItIsKnownWhereSpeechEnded) {
  const TestSound sound = MakeSpeech(FxRate::Hz16000, 16);
  const NetworkModel network;
  const authoring::FrontEndSpec plain = TransformingModelOf(FxRate::Hz16000);
  for (std::uint32_t bit = 0; bit < FrontEndGraph::kNbrFeatures; ++bit) {
    // No feature has bit 12, and those from 25 on belong to the detector's network, for which this
    // graph has no tables.
    if (bit == 12 || bit >= 25) continue;
    // Bits 22 to 24 come from the network of a model, so they need the one that has it.
    Listener listener(FxRate::Hz16000, bit >= 22 ? network.spec : plain, 1u << bit);
    listener.Listen(sound.samples());
    EXPECT_GT(listener.nbrUntilEnd, 30u) << bit;
    // MarkEnded and the passes after it must add nothing, even for features that wait for later
    // frames.
    EXPECT_EQ(listener.features.size(), listener.nbrUntilEnd) << bit;
  }
}

TEST(FrontEndGraphTest, CountsTheLongestSpeechAnewWhenTold) {
  std::vector<std::int16_t> weights;
  std::vector<std::int32_t> biases;
  for (const bool usesNetworkDetector : {false, true}) {
    Listener listener(WithDetector(weights, biases), ModelOf(FxRate::Hz16000), kDefaultFeatures,
                      {.usesNetworkDetector = usesNetworkDetector});
    listener.graph.SetEndpointing({.longestSpeechMs = 600});  // 50 frames
    listener.graph.Start();
    TestSound sound(HzOf(FxRate::Hz16000), 1);
    sound.Vowel(2000, 120);
    // 40 frames, fewer than the 50 allowed. Without the restart the second 40 would make 80 and
    // bring the report; with it they count from 0, and only the third part exceeds 50.
    const std::span samples = sound.samples().first(192 * 40);
    listener.Hear(samples);
    listener.graph.RestartSpeechRun();
    listener.Hear(samples);
    const auto isLongest = [](const auto& report) { return report.kind == Kind::LongestSpeech; };
    EXPECT_TRUE(std::ranges::none_of(listener.reports, isLongest)) << usesNetworkDetector;
    listener.Hear(samples);
    EXPECT_EQ(std::ranges::count_if(listener.reports, isLongest), 1) << usesNetworkDetector;
  }
}

#if !defined(__SANITIZE_ADDRESS__)
TEST(FrontEndGraphTest, RecoversWhenMemoryRunsOut) {
  const FxRate rate = FxRate::Hz8000;
  const TestSound sound = MakeSpeech(rate, 1);
  const std::uint32_t shift = FrameShiftOf(rate);
  Listener fresh(rate, TransformingModelOf(rate), kAllFeatures);
  fresh.Listen(sound.samples());
  std::size_t nbrFailures = 0;
  // Lets memory run out at a later point each time: at each of the first allocations, then in
  // steps that grow by an eighth.
  for (std::size_t nbrAllowed = 0; nbrAllowed < 400; nbrAllowed += 1 + nbrAllowed / 8) {
    Listener listener(rate, TransformingModelOf(rate), kAllFeatures);
    FrontEndGraph& graph = listener.graph;
    graph.Start();
    testing::FailGlobalAfter(nbrAllowed);
    bool hasFailed = false;
    try {
      for (std::size_t at = 0; at + shift <= sound.samples().size(); at += shift) {
        std::memcpy(graph.Append(HostInput::Samples), &sound.samples()[at], 2 * shift);
        // Set for the length of Run alone. It stays true only when Run threw, which tells this
        // from a failure in another call, after which the graph need not refuse to run.
        hasFailed = true;
        graph.Run();
        hasFailed = false;
        while (graph.Pull(HostOutput::Features) != nullptr) {
        }
      }
    } catch (const std::bad_alloc&) {
    }
    // Lifted before the checks, which take memory themselves.
    testing::FailGlobalAfter(SIZE_MAX);
    if (hasFailed) {
      ++nbrFailures;
      // A pass that broke off leaves modules out of step, so the graph refuses to go on. Stop ends
      // that, and ResetState brings it back to the state in which the fresh graph began.
      EXPECT_THROW(graph.Run(), ResourceError) << nbrAllowed;
    }
    graph.Stop();
    graph.ResetState();
    listener.Listen(sound.samples());
    ASSERT_EQ(listener.features, fresh.features) << nbrAllowed;
  }
  // Makes sure that many of the limits did strike within Run, and not before it or not at all.
  EXPECT_GT(nbrFailures, 10u);
}
#endif

// Ten minutes, after the first of which no more memory is taken.
TEST(FrontEndGraphTest, RunsForAsLongAsItMust) {
  for (const FxRate rate : kRates) {
    Listener listener(rate, TransformingModelOf(rate), kAllFeatures);
    const std::uint32_t shift = FrameShiftOf(rate);
    const TestSound sound = MakeSpeech(rate, 16);
    FrontEndGraph& graph = listener.graph;
    EndpointSettings settings;  // all sound is speech
    graph.SetEndpointing(settings);
    graph.Start();
    std::uint32_t nbrFrames = 0, nbrFeatures = 0;
    // Plays the sound over and over for that long: 60 s at 16000 Hz are 60 * 16000 / 192 = 5000
    // frames. The count goes on between calls, so the second goes on in the sound where the first
    // stopped.
    const auto hear = [&](std::uint32_t seconds) {
      const std::size_t nbrInSound = sound.samples().size() / shift;
      for (const std::uint32_t end = nbrFrames + seconds * HzOf(rate) / shift; nbrFrames < end;
           ++nbrFrames) {
        // The remainder picks a frame of the sound; samples at its end that don't fill one are
        // left out.
        std::memcpy(graph.Append(HostInput::Samples),
                    &sound.samples()[nbrFrames % nbrInSound * shift], 2 * shift);
        graph.Run();
        while (graph.Pull(HostOutput::Features) != nullptr) ++nbrFeatures;
      }
    };
    // Within this minute the buffers may grow to their full size. From then on they have to be
    // used again, or a long dictation would take more and more memory.
    hear(60);
    const std::size_t before = testing::GlobalAllocations();
    hear(540);
    EXPECT_EQ(testing::GlobalAllocations(), before) << HzOf(rate);
    // Features may lag behind the samples, but by no more than 100 frames after ten minutes, so
    // none pile up or get lost.
    EXPECT_GE(nbrFeatures + 100, nbrFrames);
  }
}

}  // namespace
}  // namespace tessal
