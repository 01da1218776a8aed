/*
 * Runs the graph on features from a real front end and on made-up ones, and compares whole
 * sequences of output frames. The front end can also go all the way itself, which gives the
 * expected result for each point where the back end may take over. Other tests set a used graph
 * against a fresh one, or one input against another that must lead to the same choice. Between
 * such runs a graph is stopped and loaded with empty data, since what the normaliser has learnt
 * would otherwise change the next result.
 */
#include "tessal/fxnet/graph/back_end_graph.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "tessal/authoring/fx_config_builder.h"
#include "tessal/fxnet/graph/front_end_graph.h"
#include "tessal/platform/error.h"
#include "tessal/testing/model_sections.h"
#include "tessal/testing/seed.h"
#include "tessal/testing/speech_features.h"
#include "tessal/testing/test_sound.h"

namespace tessal {
namespace {

using Stage = BackEndGraph::Stage;
using Frames = std::vector<std::vector<std::byte>>;
constexpr FxRate kRate = FxRate::Hz16000;
constexpr std::uint32_t kShift = 216;  // 13.5 ms, which modules round up

enum class Network { None, Plain };
enum class Offsets { None, Fmmi };

// Features of 102 bytes become 12, with or without a network between.
struct Model {
  explicit Model(Network kind, Offsets offsets = Offsets::None) {
    std::mt19937 random(testing::Seed(1));
    spec.frameShift = kShift;
    std::uint16_t size = 102;
    if (kind != Network::None) {
      size = 20;
      // The window of 5 frames is the frame itself with 2 on each side, as set below. Of each
      // frame 39 values are used, so the layer has 5 * 39 = 195 inputs.
      constexpr std::uint32_t kWindow = 5, kUsed = 39;
      weights.resize(kWindow * kUsed * size);
      for (std::int16_t& weight : weights) weight = static_cast<std::int16_t>(random() % 201 - 100);
      biases.assign(size, 20000);
      NNLayer layer;
      layer.inputs = kWindow * kUsed;
      layer.outputs = size;
      layer.shift = 8;
      layer.weights = weights;
      layer.biases = biases;
      spec.network.emplace();
      spec.network->valuesPerFrame = kUsed;
      spec.network->leftContext = spec.network->rightContext = 2;
      spec.network->nbrOutputs = size;
      spec.network->info.batchSize = 3;
      spec.network->info.outputType = NNType::U8;
      spec.network->layers = {layer};
    }
    spec.lda.emplace();
    spec.lda->nbrOutputs = 12;
    spec.lda->firstShift = 8;
    // Each of the 12 rows has one weight more than the LDA has inputs: 103 without a network,
    // where it sees 102 values, and 21 behind one.
    for (int i = 0; i < 12 * (size + 1); ++i) {
      spec.lda->weights.push_back(static_cast<std::int16_t>(random() % 121 - 60));
    }
    if (offsets == Offsets::None) return;
    authoring::FmmiSpec& fmmi = spec.fmmi.emplace();
    // Must equal the number of outputs of the LDA, whose values these offsets are added to.
    fmmi.valuesPerFrame = 12;
    fmmi.nbrGaussians = 1;
    fmmi.means.assign(12, 100);
    fmmi.precisions.assign(12, 1);
    fmmi.scales.assign(12, 200);
    fmmi.constants = {0};
    for (int i = 0; i < 12 * 2; ++i) fmmi.levels.push_back(static_cast<std::int16_t>(4 * i - 40));
    for (int i = 0; i < 12 * 13; ++i) fmmi.elements.push_back(i % 3 == 0);
    for (int i = 0; i < 17 * 12; ++i) {
      fmmi.timeWeights.push_back(static_cast<std::int16_t>(random() % 8001 - 4000));
    }
  }
  std::vector<std::int16_t> weights;
  std::vector<std::int32_t> biases;
  authoring::FrontEndSpec spec;
};

Frames RunFrontEnd(const Model& model, std::uint32_t mask, std::span<const std::int16_t> samples) {
  FrontEndGraph graph(kRate, authoring::MakeFxConfigData({.rate = kRate}));
  graph.Configure(testing::ReadModelSections(model.spec));
  graph.SelectOutputs(mask, {});
  EndpointSettings settings;
  settings.isOn = true;
  graph.SetEndpointing(settings);
  graph.Start();
  Frames frames;
  for (bool isRunning = true; isRunning;) {
    if (samples.size() >= kShift) {
      std::memcpy(graph.Append(HostInput::Samples), samples.data(), 2 * kShift);
      samples = samples.subspan(kShift);
    } else {
      // A rest shorter than one shift is dropped. From here on each turn marks the end again,
      // until Run finds nothing more to do.
      samples = {};
      graph.MarkEnded();
    }
    // While samples are left the loop goes on even if a pass did nothing, as the modules may need
    // more sound first.
    isRunning = graph.Run() || !samples.empty();
    testing::TakeFeatures(graph, frames);
  }
  return frames;
}

Frames RunBackEnd(BackEndGraph& graph, const Frames& frames) {
  Frames result;
  const auto run = [&] {
    // One pass needn't bring a frame all the way, so passes are repeated until one does nothing.
    while (graph.Run()) {
    }
    while (const std::byte* const frame = graph.Pull()) {
      // Copied at once, because the next Pull may reuse the memory.
      result.emplace_back(frame, frame + graph.GetOutputBytes());
    }
  };
  for (const std::vector<std::byte>& frame : frames) {
    EXPECT_EQ(frame.size(), graph.GetInputBytes());
    std::ranges::copy(frame, graph.Append());
    run();
  }
  graph.MarkEnded();
  run();
  // Holds only when the end mark has come through to the output queue and the frames before it
  // have been pulled.
  EXPECT_TRUE(graph.HasEnded());
  return result;
}

// Which features of the front end carry on from each stage, and their slots.
struct Entry {
  // Where the back end takes over; `mask` picks the outputs of the front end for it, and
  // `components` tells the back end their slots and sizes in bytes.
  Stage stage;
  std::uint32_t mask;
  std::vector<FxComponent> components;
};
// The components follow the bits of the mask from low to high. In the first entry bits 6, 11, 16
// and 18 give slots 11, 2, 4 and 6, which makes frames of 68 + 1 + 2 + 1 = 72 bytes.
const Entry kEntries[] = {
    {Stage::Cepstrum, 1 << 6 | 1 << 11 | 1 << 16 | 1 << 18, {{11, 68}, {2, 1}, {4, 2}, {6, 1}}},
    {Stage::Deltas, 1 << 5 | 1 << 11 | 1 << 16 | 1 << 18, {{12, 210}, {2, 1}, {4, 2}, {6, 1}}},
    {Stage::Normalised, 1 << 3 | 1 << 11, {{13, 102}, {2, 1}}},
};

// Both have the same modules: wherever the way is cut, the end must be the same.
TEST(BackEndGraphTest, GoesOnWhereTheFrontEndStopped) {
  testing::TestSound sound(HzOf(kRate), 2);
  sound.Pause(500);
  sound.Phrase(17);
  sound.Pause(300);
  const std::pair<Network, Offsets> kKinds[] = {{Network::None, Offsets::None},
                                                {Network::Plain, Offsets::None},
                                                {Network::None, Offsets::Fmmi},
                                                {Network::Plain, Offsets::Fmmi}};
  for (const auto& [kind, offsets] : kKinds) {
    const Model model(kind, offsets);
    // With the flag, which both make of the probability of speech.
    const std::uint32_t last = (kind == Network::None ? 1u << 1 : 1u << 23)
                               << (offsets == Offsets::Fmmi ? 1 : 0);
    // Bit 4 is the flag. The features are bit 1 without a network and bit 23 with one, or the bit
    // above when there is FMMI.
    Frames expected = RunFrontEnd(model, last | 1 << 4, sound.samples());
    if (kind != Network::None) {
      // Bit 4 lies below 23, so with a network the flag comes first in the frame. The back end
      // puts it last, so that byte is moved to the end.
      for (auto& frame : expected) std::ranges::rotate(frame, frame.begin() + 1);
    }
    // Makes sure that there is something to compare: two empty results would be equal too.
    ASSERT_GT(expected.size(), 100u);
    BackEndGraph graph(kRate, authoring::MakeFxConfigData({.rate = kRate}));
    graph.Configure(testing::ReadModelSections(model.spec));
    for (const Entry& entry : kEntries) {
      SCOPED_TRACE(static_cast<int>(entry.stage));
      // The masks put parts in the order of their bits.
      const Frames frames = RunFrontEnd(model, entry.mask, sound.samples());
      const auto outputs = graph.SetInput({.components = entry.components, .stage = entry.stage});
      EXPECT_EQ(outputs,
                (std::vector<BackEndGraph::Output>{{BackEndGraph::Part::Features, 12, 1},
                                                   {BackEndGraph::Part::SpeechFlag, 1, 1}}));
      // The graph is used for several entries, but `expected` comes from a front end that knew
      // nothing of the speaker. What the entry before taught the normaliser has to go.
      graph.LoadState({}, 0);
      graph.Start();
      EXPECT_EQ(RunBackEnd(graph, frames), expected);
      graph.Stop();
    }
  }
}

// As a front end might give them: `mode` is what its speech detector says.
Frames MakeFrames(const BackEndGraph::Input& input, std::uint8_t mode, std::size_t count,
                  std::mt19937& random) {
  Frames frames(count);
  for (std::vector<std::byte>& frame : frames) {
    for (const FxComponent& component : input.components) {
      for (std::uint16_t i = 0; i < component.bytes; ++i) {
        // High bytes of words are small, so that no value is too large to be learnt from. The first
        // frame is silent: what fades there would have begun before.
        const bool isHigh = component.bytes > 2 && i % 2 != 0;
        // Words are stored low byte first, so with a high byte of at most 7 they stay within 7 *
        // 256 + 255 = 2047.
        const std::uint32_t byte = isHigh ? random() % 8 : random();
        frame.push_back(static_cast<std::byte>(&frame == &frames[0] ? 0 : byte));
      }
      // These lines overwrite the end of the part just added, in the silent first frame too:
      // silence concerns the features, not what is said about them.
      if (component.slot == 2) frame.back() = std::byte{250};  // speech
      // Slot 4 has two bytes: the mode, and then a number from 0 to 3 that varies from frame to
      // frame.
      if (component.slot == 4) frame.end()[-2] = static_cast<std::byte>(mode);
      if (component.slot == 4) frame.back() = static_cast<std::byte>(random() % 4);
      if (component.slot == 5) frame.back() = std::byte{0x41};  // the third layout
      if (component.slot == 6) frame.back() = std::byte{1};
    }
  }
  return frames;
}

// One input enters before the selector, one behind the derivatives, and one brings an extra part
// that is put out along with the features.
const BackEndGraph::Input kInputs[] = {
    {.components = {{7, 68}, {9, 68}, {5, 1}, {2, 1}, {4, 2}}, .stage = Stage::Cepstra},
    {.components = {{12, 210}, {2, 1}, {4, 2}, {6, 1}}, .stage = Stage::Deltas},
    {.components = {{12, 210}, {19, 2}, {2, 1}, {4, 2}},
     .stage = Stage::Deltas,
     .extra = BackEndGraph::Extra::First,
     .isExtraPutOut = true}};

// Calls `test` with a maker of graphs for each model and input.
void ForEachGraph(const auto& test) {
  for (const Network kind : {Network::None, Network::Plain}) {
    Model model(kind, Offsets::Fmmi);
    model.spec.featureKinds = 2;  // energies are compared with the loudest one
    for (const BackEndGraph::Input& input : kInputs) {
      SCOPED_TRACE(std::to_string(static_cast<int>(kind)) + ' ' + std::to_string(&input - kInputs));
      // The maker refers to the model of this turn, so a test may call it often but must not keep
      // it.
      test(input, [&] {
        auto graph =
            std::make_unique<BackEndGraph>(kRate, authoring::MakeFxConfigData({.rate = kRate}));
        graph->Configure(testing::ReadModelSections(model.spec));
        graph->SetInput(input);
        // Graphs are handed over started, so tests can append frames right away.
        graph->Start();
        return graph;
      });
    }
  }
}

// What was withdrawn or forgotten before.
TEST(BackEndGraphTest, BeginsAnewAsIfNothingHadBeen) {
  std::mt19937 random(testing::Seed(2));
  ForEachGraph([&random](const BackEndGraph::Input& input, const auto& makeGraph) {
    const auto graph = makeGraph();
    for (int trial = 0; trial < 6; ++trial) {
      constexpr std::uint8_t kOnset = 2, kSpeech = 4;
      // Even trials withdraw, odd ones stop. As every third trial also sets an end, trial 0 does
      // so before a withdrawal and trial 3 before a stop.
      const bool isWithdrawn = trial % 2 == 0;
      const Frames before =
          MakeFrames(input, isWithdrawn ? kOnset : kSpeech, 1 + random() % 40, random);
      for (const std::vector<std::byte>& frame : before) {
        std::ranges::copy(frame, graph->Append());
        // One pass for each frame and no Pull, so there may still be frames in the queues when the
        // utterance is dropped.
        graph->Run();
      }
      if (trial % 3 == 0) graph->EndBefore(random() % 20);
      if (isWithdrawn) {
        // No LoadState here: frames of mode 2 must leave nothing behind in the normaliser that a
        // withdrawal doesn't undo.
        graph->Withdraw();
      } else {
        graph->Stop();
        graph->LoadState({}, 0);
        graph->Start();
      }
      const Frames frames = MakeFrames(input, kSpeech, 30, random);
      // The yardstick: a graph that has seen neither the frames before nor an end.
      const auto fresh = makeGraph();
      EXPECT_EQ(RunBackEnd(*graph, frames), RunBackEnd(*fresh, frames)) << trial;
      EXPECT_EQ(graph->WantsSecondPass(), fresh->WantsSecondPass()) << trial;
      // Forgets this trial's speech as well, or the next one would be compared with a fresh graph
      // on unequal terms.
      graph->Stop();
      graph->LoadState({}, 0);
      graph->Start();
    }
  });
}

TEST(BackEndGraphTest, EndsWhereTheSpeechDid) {
  std::mt19937 random(testing::Seed(3));
  ForEachGraph([&random](const BackEndGraph::Input& input, const auto& makeGraph) {
    const auto graph = makeGraph();
    // Comes after the start inside makeGraph, which sets the offset to 0. Frame 125 is then the
    // 26th of the utterance, so 25 come out.
    graph->SetFrameOffset(100);
    graph->EndBefore(125);
    EXPECT_EQ(RunBackEnd(*graph, MakeFrames(input, 4, 60, random)).size(), 25u);
    // The next one is whole again.
    graph->Stop();
    // Both the offset and the end are gone after this, so all 60 frames come out.
    graph->Start();
    EXPECT_EQ(RunBackEnd(*graph, MakeFrames(input, 4, 60, random)).size(), 60u);
  });
}

TEST(BackEndGraphTest, ChoosesTheCepstrumThatFitsTheSpeaker) {
  const Model model(Network::None);
  BackEndGraph graph(kRate, authoring::MakeFxConfigData({.rate = kRate}));
  graph.Configure(testing::ReadModelSections(model.spec));
  std::mt19937 random(testing::Seed(1));
  std::normal_distribution<double> normal(0, 500);
  // `several` gets 137 bytes a frame: 68 zero bytes for slot 7, the 68 of `one` for slot 9, and
  // the choice.
  Frames one(60, std::vector<std::byte>(68)), several;
  for (auto& frame : one) {
    for (std::size_t i = 0; i < frame.size(); i += 2) {
      StoreLe<std::int16_t>(&frame[i], static_cast<std::int16_t>(normal(random)));
    }
    several.push_back(std::vector<std::byte>(68));  // the other one
    several.back().insert(several.back().end(), frame.begin(), frame.end());
    several.back().push_back(std::byte{0x41});  // the third layout fits, the first may fit better
  }
  // The same cepstrum is first given directly, past the selector, to learn what the right choice
  // must lead to.
  graph.SetInput({.components = {{11, 68}}, .stage = Stage::Cepstrum});
  graph.Start();
  const Frames expected = RunBackEnd(graph, one);
  EXPECT_FALSE(graph.WantsSecondPass() && one.empty());
  graph.Stop();
  // Both runs have to begin with a normaliser that has learnt nothing, or the results couldn't be
  // equal.
  graph.LoadState({}, 0);
  graph.SetInput({.components = {{7, 68}, {9, 68}, {5, 1}}, .stage = Stage::Cepstra});
  graph.Start();
  EXPECT_EQ(RunBackEnd(graph, several), expected);
  EXPECT_TRUE(graph.WantsSecondPass());
  graph.StartSecondPass();
  const Frames second = RunBackEnd(graph, several);
  EXPECT_EQ(second.size(), expected.size());
  // The second pass hears the zero bytes of slot 7 instead, so equal frames would mean that the
  // selector hadn't switched.
  EXPECT_NE(second, expected);
}

// A second pass takes the other cepstrum, and what was learnt by then: it learns nothing itself.
TEST(BackEndGraphTest, HearsTheOtherCepstrumAgain) {
  for (const Network kind : {Network::None, Network::Plain}) {
    const Model model(kind);
    std::mt19937 random(testing::Seed(1));
    std::normal_distribution<double> normal(0, 500);
    // `other` starts as a copy just to get its size; both are filled below.
    Frames chosen(60, std::vector<std::byte>(68)), other = chosen, both;
    for (std::size_t at = 0; at < chosen.size(); ++at) {
      for (std::size_t i = 0; i < 68; i += 2) {
        StoreLe<std::int16_t>(&chosen[at][i], static_cast<std::int16_t>(normal(random)));
        // Another mean and twice the spread, so that the two cepstra can't be mistaken for each
        // other in the results.
        StoreLe<std::int16_t>(&other[at][i], static_cast<std::int16_t>(300 + 2 * normal(random)));
      }
      // The other one goes first, into slot 7, and the chosen one into slot 9, as in the test
      // above.
      both.push_back(other[at]);
      both.back().insert(both.back().end(), chosen[at].begin(), chosen[at].end());
      both.back().push_back(std::byte{0x41});
    }
    BackEndGraph graph(kRate, authoring::MakeFxConfigData({.rate = kRate}));
    graph.Configure(testing::ReadModelSections(model.spec));
    graph.SetInput({.components = {{11, 68}}, .stage = Stage::Cepstrum});
    graph.Start();
    // Here the test itself switches cepstra between the passes. That gives the results which the
    // selector has to reach below.
    const Frames first = RunBackEnd(graph, chosen);
    graph.StartSecondPass();
    const Frames second = RunBackEnd(graph, other);
    EXPECT_EQ(second.size(), 60u);
    graph.StartSecondPass();
    // Had the normaliser learnt from the pass before, the same frames would now come out
    // differently.
    EXPECT_EQ(RunBackEnd(graph, other), second);
    graph.Stop();
    graph.LoadState({}, 0);
    graph.SetInput({.components = {{7, 68}, {9, 68}, {5, 1}}, .stage = Stage::Cepstra});
    graph.Start();
    EXPECT_EQ(RunBackEnd(graph, both), first);
    graph.StartSecondPass();
    // The frames are the same as in the first pass; the switch to the other cepstrum is left to
    // the selector.
    EXPECT_EQ(RunBackEnd(graph, both), second);
  }
}

TEST(BackEndGraphTest, RefusesWhatDoesNotFit) {
  const Model model(Network::None);
  BackEndGraph graph(kRate, authoring::MakeFxConfigData({.rate = kRate}));
  graph.Configure(testing::ReadModelSections(model.spec));
  const BackEndGraph::Input good{.components = {{12, 210}}, .stage = Stage::Deltas};
  graph.SetInput(good);
  const Frames frames(30, std::vector<std::byte>(210, std::byte{1}));
  graph.Start();
  // Taken before the refusals and compared again at the end, to show that they changed nothing.
  const Frames expected = RunBackEnd(graph, frames);
  EXPECT_EQ(expected.size(), frames.size());
  graph.Stop();
  graph.LoadState({}, 0);

  // Two bytes short of the 210 that the model's features take up.
  EXPECT_THROW(graph.SetInput({.components = {{12, 208}}, .stage = Stage::Deltas}), ArgError);
  // The features fit here, but slot 2 holds a single byte.
  EXPECT_THROW(graph.SetInput({.components = {{12, 210}, {2, 2}}, .stage = Stage::Deltas}),
               ArgError);
  // There is no part with this slot.
  EXPECT_THROW(graph.SetInput({.components = {{99, 210}}, .stage = Stage::Deltas}), ArgError);
  Model bad(Network::None);
  // The weights remain those for 12 outputs, 12 * 103 of them, and no longer match the one that is
  // claimed.
  bad.spec.lda->nbrOutputs = 1;
  EXPECT_THROW(graph.Configure(testing::ReadModelSections(bad.spec)), DataError);
  ByteWriter state;
  graph.SaveState(state);
  EXPECT_EQ(LoadLe<std::uint32_t>(&state.bytes()[20]), 4u) << "the normaliser's number";
  // Cut off after 100 bytes, so reading fails partway and what was already loaded has to be
  // undone.
  EXPECT_THROW(graph.LoadState(state.bytes().first(100), BackEndGraph::kStateVersion), DataError);
  // The data is whole this time; the version alone is the reason to refuse it.
  EXPECT_THROW(graph.LoadState(state.bytes(), 0x50000), VersionError);

  graph.Start();
  // The old model, the good input and the empty memory must all have survived for this to hold.
  EXPECT_EQ(RunBackEnd(graph, frames), expected);
}

}  // namespace
}  // namespace tessal
