#include "audio/frontend/fx.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "fst/stored_reader.h"
#include "platform/error.h"
#include "testing/chain_recorder.h"
#include "testing/front_end_builder.h"
#include "testing/fx_config_builder.h"
#include "testing/model_builder.h"
#include "testing/test_sound.h"

namespace tessal {
namespace {

using testing::ChainRecorder;
using testing::TestSound;

class FxTest : public ::testing::Test {
 protected:
  FxTest() : fx_(fst::MakeBufferReader(testing::BuildFxConfig(kSpecs))) {
    testing::ModelSpec spec;
    spec.frontEnd.frameShift = 192;
    model_ = testing::LoadModel(spec);
    fx_.SetFxConfig(model_->BorrowFxNNSections());
    fx_.SetConsumer(consumer_);
    fx_.Open();
    type_.SetPCM16(16000, 12);
    fx_.SetAudioType(type_);
  }
  ~FxTest() override {
    fx_.Close();
    fx_.ReleaseConsumer();
  }

  void Listen(std::span<const std::int16_t> samples) {
    fx_.Start();
    testing::PushAll(fx_, type_, samples);
  }

  static inline const testing::FxConfigSpec kSpecs[] = {{.rate = FxRate::Hz16000}};
  Fx fx_;
  ChainRecorder consumer_;
  Ref<AcMod> model_;
  AudioType type_;
};

TEST_F(FxTest, WithoutEndpointingEveryFrameBecomesFeatures) {
  TestSound sound(16000, 1);
  sound.Vowel(1000, 120);
  Listen(sound.samples());
  EXPECT_EQ(consumer_.log, "Start Event1/0/0 Offset0 Notice3/0");
  EXPECT_EQ(consumer_.frames.size(), 83u);
}

}  // namespace
}  // namespace tessal
