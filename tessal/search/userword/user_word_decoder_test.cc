/*
 * Checks on a tiny model that the decoder finds the units a spoken word is made of, and that
 * results are built from them as they should be. The fixture gives each of four states a level of
 * its own, so a frame at such a level has one state that fits it best. Lists of levels become
 * frames, Hear feeds them to the decoder one at a time, and the path and the built word are
 * compared with what the levels ask for. The last three tests do without the fixture and look at
 * the cutting of words, the context and the audio of results.
 */
#include "tessal/search/userword/user_word_decoder.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/distance/model/speaker_profile.h"
#include "tessal/platform/error.h"
#include "tessal/result/tag_result.h"
#include "tessal/search/userword/user_word_result_builder.h"
#include "tessal/treectx/user_word_context.h"

namespace tessal {
namespace {

constexpr std::uint32_t kDims = 24;

// Two phones. "a" sounds a little different before "b".
class UserWordDecoderTest : public ::testing::Test {
 protected:
  // Unit n has the means of index n - 1: kPause lies at level 0, kA at 100, kABeforeB at 110 and
  // kB at 200.
  enum : UnitId { kPause = 1, kA, kABeforeB, kB };  // behind the one group state

  UserWordDecoderTest() {
    spec_.phones = {".", "a", "b", "#"};
    mixtures_.FillIn(spec_);
    for (std::size_t i = 0; i < mixtures_.means.size(); ++i) {
      mixtures_.means[i] = std::array<std::uint8_t, 4>{0, 100, 110, 200}[i / kDims];
    }
    PhoneticTree& tree = spec_.tree.emplace();
    tree.nbrPhones = tree.pausePhone = 3;
    tree.anyPhone = 4;
    tree.nbrQuestions = 3;
    tree.nbrRootsPerPhone = 1;
    tree.treesPerPhone = treesPerPhone_;
    tree.answers = answers_;
    tree.roots = roots_;
    tree.nodes = nodes_;
    spec_.userWordBoundaryState = kPause;
    spec_.wordPhones = {1, 2};
    spec_.adaptedStates = {0, 4};
  }

  // Now a neural network measures how far a frame is from the levels of the states.
  void BecomeNetwork() {
    // The squared distance of a level x from a mean m is x * x - 2 * x * m + m * m. The first term
    // is the same for all states, so a linear layer with the other two ranks them just as well.
    // Both are scaled by 1024 / 960, which turns mean 100 into a weight of -213. Weights and
    // biases are appended, so call this once per fixture.
    constexpr int kShift = 10;
    constexpr int kScale = 40 * kDims;
    for (std::size_t state = 0; state < 4; ++state) {
      const int mean = mixtures_.means[state * kDims];
      weights_.insert(weights_.end(), kDims,
                      static_cast<std::int16_t>(-2 * mean * (1 << kShift) / kScale));
      // For mean 200 the product reaches 983040000 before it is divided, which an int still holds.
      // With a shift of 12 it wouldn't.
      biases_.push_back(static_cast<int>(kDims) * mean * mean * (1 << kShift) / kScale);
    }
    spec_.type = 2;
    spec_.networkInfo = NNInfo{.batchSize = 4};
    spec_.networkLayers = {{kDims, 4, NNActivation::Linear, kShift, weights_, biases_}};
    // Without x * x the lowest value is that of level 200 at mean 200: 24 * -40000 / 960 = -1000.
    spec_.nnMap.assign(4, 1000);  // so that no score is negative
  }

  // `levels`: of all features, for ten frames each.
  static FrameArray MakeFrames(std::initializer_list<int> levels) {
    FrameArray frames(kDims + 1, std::pmr::new_delete_resource());
    for (const int level : levels) {
      for (int i = 0; i < 10; ++i) std::fill_n(frames.Append(), kDims + 1, std::byte(level));
    }
    return frames;
  }

  // The setup only points to the frames, so they must outlive a decoder that is made from it.
  static DecoderSetup SetupFor(const Ref<AcMod>& model, const FrameArray& frames) {
    DecoderSetup setup;
    setup.context = NewRef<UserWordContext>(model);
    setup.audioType = authoring::FeatureTypeOf(*model);
    setup.frames = &frames;
    return setup;
  }

  // Somebody has said "a" too low, so that his features are scored as higher ones.
  static void Teach(const AcMod& model) {
    // Level 70 is labelled as kA, whose mean is 100, so the profile has to learn a factor above 1.
    // ASSERT macros need a function that returns void, and they leave only this one, not the test
    // that calls it.
    constexpr std::uint32_t kNbrFrames = 200;
    FrameArray frames(kDims + 1, std::pmr::new_delete_resource());
    std::vector<std::uint32_t> totals = {0};
    while (frames.size() != kNbrFrames) {
      std::fill_n(frames.Append(), kDims + 1, std::byte{70});
      totals.push_back(totals.back() + 1000);
    }
    TagResult said(1, totals, nullptr);
    ASSERT_TRUE(said.AddHypothesis(
        {{}, {TagType::State, kNbrFrames, 0, kA}, {TagType::Word, kNbrFrames, 700 * kNbrFrames}}));
    model.BorrowSpeakerProfile()->Update(&said, frames, false);
    ASSERT_GT(model.BorrowSpeakerProfile()->FetchTransform()[0], kUnitFactor * 11 / 10);
  }

  const std::vector<std::uint8_t> treesPerPhone_ = {1, 1, 1, 1};
  const std::vector<std::uint8_t> answers_ = {0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0};
  // Phone 1, "a", starts at node 1, behind which both kA and kABeforeB stand. Phone 2, "b", starts
  // at node 4 and has kB alone. Phones 0 and 3 share the pause at node 0.
  const std::vector<std::uint32_t> roots_ = {0, 1, 4, 0};
  const std::vector<PhoneticTreeNode> nodes_ = {{-128, 0, kPause, 1, 0},
                                                {1, 0, 0, 1, 2},
                                                {-128, 0, kA, 1, 0},
                                                {-128, 0, kABeforeB, 1, 0},
                                                {-128, 0, kB, 1, 0}};
  authoring::RandomMixtures mixtures_{1, 4, 1, kDims};
  std::vector<std::int16_t> weights_;
  std::vector<std::int32_t> biases_;
  authoring::ModelSpec spec_;
};

// Frames come one by one, as they are spoken. Before the word others were, which don't count.
void Hear(UswDP& decoder, const FrameArray& said, FrameArray& frames) {
  // These must be the frames the decoder was set up with, as they are refilled in place and each
  // one has to be there before ProcessFrame. The seven in front have the level of kB, so they
  // would show in the path if they were heard.
  frames.Clear();
  for (int i = 0; i != 7; ++i) std::fill_n(frames.Append(), said.itemSize(), std::byte{200});
  decoder.Start(7);
  EXPECT_FALSE(decoder.IsStopped());
  for (std::uint32_t frame = 0; frame < said.size(); ++frame) {
    std::copy_n(said.ItemN(frame), said.itemSize(), frames.Append());
    decoder.ProcessFrame();
  }
}

TEST_F(UserWordDecoderTest, TakesTheUnitsThatFitBest) {
  // A pause, "a" before "b", then "b", then "a" before a pause, and the pause itself. That is why
  // the first "a" has level 110 and the second one 100.
  const FrameArray said = MakeFrames({0, 0, 110, 200, 100, 0, 0});
  // Ten frames of a unit make (10 + 1) / 2 = 5 repetitions. The word loses its very last one, so
  // kA comes four times.
  std::vector<std::uint16_t> units(5, kABeforeB);
  units.insert(units.end(), 5, kB);
  units.insert(units.end(), 4, kA);
  for (std::uint16_t& unit : units) unit |= UserWordResult::kUnitOfUserWord;
  // The network has its turn last, because BecomeNetwork changes spec_ for good.
  for (const bool isNetwork : {false, true}) {
    if (isNetwork) BecomeNetwork();
    const Ref<AcMod> model = authoring::LoadModel(spec_);
    // A factor above 1.1 would lift level 100 past 110, where kABeforeB fits better than kA. The
    // path below therefore shows that the profile isn't applied.
    if (!isNetwork) Teach(*model);  // words are taken as they are said
    FrameArray frames(said.itemSize(), std::pmr::new_delete_resource());
    UswDP decoder(SetupFor(model, frames));
    // Another utterance leaves nothing behind, and whoever builds a result twice gets the same.
    for (int i = 0; i < 4; ++i) {
      if (i % 2 == 0) {
        Hear(decoder, said, frames);
        EXPECT_EQ(model->GetState(), ACMOD_STATE_INUSE);
        decoder.Stop();
        decoder.Finish();
        EXPECT_NE(model->GetState(), ACMOD_STATE_INUSE);
      }
      // Frames count from Start, not from the seven before it. The 20 pause frames at the end
      // aren't in the path.
      EXPECT_EQ(decoder.path(),
                (std::vector<UnitStretch>{
                    {kPause, 0, 20}, {kABeforeB, 20, 30}, {kB, 30, 40}, {kA, 40, 50}}));
      const Ref<IResult> result = UswResultBuilder().Build(decoder, 0, 0);
      const auto* const word = result->As<UserWordResult>();
      ASSERT_NE(word, nullptr);
      EXPECT_EQ(word->GetStatus(), UserWordResult::Status::Valid);
      ASSERT_TRUE(word->GetTranscription());
      EXPECT_TRUE(std::ranges::equal(word->GetTranscription()->phones, units));
      EXPECT_EQ(word->GetTimesMs().beginMs, 200u);
      EXPECT_EQ(word->GetTimesMs().endMs, 500u);
    }
    // The next word may have to be longer.
    decoder.BorrowContext()->Config().SetParam(kUserWordMinSpeechMs, 310);
    Hear(decoder, said, frames);
    decoder.Finish();
    const Ref<IResult> result = UswResultBuilder().Build(decoder, 0, 0);
    EXPECT_EQ(result->As<UserWordResult>()->GetStatus(), UserWordResult::Status::TooShort);
  }
}

TEST_F(UserWordDecoderTest, LetsGoOfTheModel) {
  const Ref<AcMod> model = authoring::LoadModel(spec_);
  const FrameArray frames = MakeFrames({0, 100});
  {
    UswDP decoder(SetupFor(model, frames));
    decoder.Start(0);
    // A second start without an end in between must not take the model twice: the one release
    // below has to free it.
    decoder.Start(0);
    decoder.ProcessFrame();
    decoder.ReleaseSearchData();
    EXPECT_NE(model->GetState(), ACMOD_STATE_INUSE);
    EXPECT_THROW(decoder.ProcessFrame(), StateError);
    // Started once more, so that the decoder is destroyed while it holds the model and its
    // destructor has to give it back.
    decoder.Start(0);
  }
  EXPECT_NE(model->GetState(), ACMOD_STATE_INUSE);
}

TEST_F(UserWordDecoderTest, NeedsPhonesThatHaveUnits) {
  // All counts are 0, so wordPhones still names two phones but neither has a tree to get units
  // from.
  const std::vector<std::uint8_t> noTrees(treesPerPhone_.size());
  const FrameArray frames = MakeFrames({0, 100});
  for (const bool namesPhones : {false, true}) {
    authoring::ModelSpec spec = spec_;
    if (namesPhones) {
      spec.tree->treesPerPhone = noTrees;
    } else {
      spec.wordPhones.clear();
    }
    EXPECT_THROW(UswDP(SetupFor(authoring::LoadModel(spec), frames)), NotSupportedError);
  }
}

// A noise behind the word doesn't belong to it, if there was a pause.
TEST(UserWordTest, LeavesShortSoundsOut) {
  constexpr std::uint32_t kPause = 1;
  // A pause of 9 frames is too short to divide the word, so unit 3 belongs to the speech from
  // frame 20 to 50. With 10 frames the pause counts, and the 9 frames of unit 3 behind it are too
  // few to be speech.
  for (const std::uint32_t nbrPauseFrames : {9u, 10u}) {
    const std::uint32_t noise = 32 + nbrPauseFrames;
    const UserWordResult::Word word = MakeUserWord(
        {{kPause, 0, 20}, {2, 20, 32}, {kPause, 32, noise}, {3, noise, noise + 9}}, kPause, 0, 0);
    EXPECT_EQ(std::ranges::count(word.units, 3 | UserWordResult::kUnitOfUserWord) != 0,
              nbrPauseFrames == 9);
  }
}

TEST(UserWordContextTest, HasParametersAndOneRecognizer) {
  UserWordContext context(authoring::LoadModel({}));
  IConfig& config = context.Config();
  EXPECT_EQ(config.GetParam(kUserWordMinSpeechMs), 240u);
  // Zero is accepted although other small values aren't.
  for (const auto& [value, isValid] :
       {std::pair(0u, true), {50, false}, {100, true}, {5001, false}}) {
    EXPECT_EQ(config.IsParamValueValid(ZR_CTX_PARAM_TSILENCE_FX, value), isValid) << value;
  }
  context.LoadOnRecognizer();
  EXPECT_THROW(context.LoadOnRecognizer(), ArgError);
  context.UnloadFromRecognizer();
  context.LoadOnRecognizer();
}

TEST(UserWordResultTest, KeepsTheAudioOfTheWord) {
  AudioType type;
  type.SetPCM16(8000, 10);  // 160 bytes a frame
  const FrameArray frames(4, std::pmr::new_delete_resource());
  // The word spans frames 2 to 5, and 3 to 6 after the shift. Audio must reach its end, 6 * 160 =
  // 960 bytes. One byte less is refused and leaves the result without any.
  UserWordResult result({UserWordResult::Status::Valid, 2, 5, {}}, frames, type, nullptr);
  EXPECT_THROW(result.BorrowAudio(), NotSupportedError);
  result.ShiftFrames(1);
  std::vector<std::byte> samples(6 * 160);
  // Each byte holds the number of its frame, so a cut at the wrong frame would be noticed.
  for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = std::byte(i / 160);
  EXPECT_THROW(result.SetAudio(std::span(samples).first(samples.size() - 1), 8000), InternalError);
  EXPECT_FALSE(result.HasAudio());
  result.SetAudio(samples, 8000);
  const UserWordResult::Audio audio = result.BorrowAudio();
  EXPECT_EQ(audio.samplingFrequency, 8000u);
  EXPECT_TRUE(std::ranges::equal(audio.samples, std::span(samples).subspan(3 * 160)));
  EXPECT_THROW(result.ShiftFrames(1), InternalError);
}

}  // namespace
}  // namespace tessal
