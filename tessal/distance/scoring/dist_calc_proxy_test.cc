/*
 * Drives a DistCalcProxy through attaching, detaching and replacing models, and checks which
 * settings survive each of these. The proxy stores what SetParam gives it while no model is
 * attached, and applies it to the calculator that AttachAcMod builds. Reads that need a calculator
 * throw StateError until then. The tests share one fixture with a small random model and provoke
 * refusals, failed attaches and exhausted memory, after which the former state must still hold.
 */
#include "tessal/distance/scoring/dist_calc_proxy.h"

#include <gtest/gtest.h>

#include "tessal/authoring/model_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"

namespace tessal {
namespace {

using authoring::LoadModel;
using authoring::ModelSpec;
using authoring::RandomMixtures;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

class DistCalcProxyTest : public ::testing::Test {
 protected:
  DistCalcProxyTest() { mixtures_.FillIn(spec_); }

  RandomMixtures mixtures_{1, 4, 2, 24};
  ModelSpec spec_;
  DistCalcProxy proxy_{false, nullptr, kMemory};
};

TEST_F(DistCalcProxyTest, SettingsReachTheCalculatorAtAnyTime) {
  proxy_.SetParam(23, 100);
  proxy_.SetParam(28, 7);
  proxy_.SetParam(29, 3);  // not stored, and nobody there to take it
  EXPECT_THROW(proxy_.GetParam(22), StateError);
  EXPECT_THROW(proxy_.GetScoreCallbacks(), StateError);
  proxy_.AttachAcMod(LoadModel(spec_));
  // Settings are written under one number and read under another: 23 is read back as 22, and 25 as
  // 24. The 100 was set before any model came, so the attach has passed it on.
  EXPECT_EQ(proxy_.GetParam(22), 100u);
  EXPECT_EQ(proxy_.GetParam(24), 7000u);
  EXPECT_EQ(proxy_.GetParam(27), 1u);
  EXPECT_EQ(proxy_.GetScoreCallbacks().GetBatchSize(), 7u);

  proxy_.SetParam(25, 15000);
  proxy_.SetParam(23, 0);
  proxy_.SetSpeakerTransform(0);
  EXPECT_EQ(proxy_.GetParam(24), 15000u);
  EXPECT_EQ(proxy_.GetParam(22), 0u);
  EXPECT_EQ(proxy_.GetParam(27), 0u);

  // The stored settings stay, the switches begin anew.
  proxy_.DetachAcMod();
  // Detaching with nothing attached is allowed and has no effect.
  proxy_.DetachAcMod();
  proxy_.AttachAcMod(LoadModel(spec_));
  EXPECT_EQ(proxy_.GetParam(24), 15000u);
  EXPECT_EQ(proxy_.GetParam(27), 1u);
}

TEST_F(DistCalcProxyTest, ARefusedValueChangesNothing) {
  for (const bool attached : {false, true}) {
    if (attached) proxy_.AttachAcMod(LoadModel(spec_));
    EXPECT_THROW(proxy_.SetParam(23, 101), ArgError);
    EXPECT_THROW(proxy_.SetParam(25, 15001), ArgError);
    EXPECT_THROW(proxy_.SetParam(28, 0x80000000), ArgError);
    EXPECT_THROW(proxy_.SetParam(22, 1), NotSupportedError);
    EXPECT_THROW(proxy_.GetParam(23), NotSupportedError);
  }
  // The calculator has a limit of its own. What it refuses is not kept for the next one.
  proxy_.SetParam(28, 5);
  EXPECT_THROW(proxy_.SetParam(28, 25), LimitError);
  // Attaching again builds a new calculator from the stored settings, so a batch size of 5 here
  // shows that the refused 25 was not stored.
  proxy_.AttachAcMod(LoadModel(spec_));
  EXPECT_EQ(proxy_.GetScoreCallbacks().GetBatchSize(), 5u);
  EXPECT_EQ(proxy_.GetParam(22), 50u);
}

TEST_F(DistCalcProxyTest, AFailedAttachLeavesTheProxyAsItWas) {
  const Ref<AcMod> good = LoadModel(spec_);
  spec_.withoutGroups = true;
  const Ref<AcMod> bad = LoadModel(spec_);
  EXPECT_THROW(proxy_.AttachAcMod(bad), NotSupportedError);
  EXPECT_THROW(proxy_.BeginUse(), StateError);
  proxy_.AttachAcMod(good);
  const ScoreSource* const scores = &proxy_.GetScoreCallbacks();
  EXPECT_THROW(proxy_.AttachAcMod(bad), NotSupportedError);
  // The same address means that the old calculator is still in place, not one built again. A count
  // of 1 for the refused model leaves only the test's own reference.
  EXPECT_EQ(&proxy_.GetScoreCallbacks(), scores);
  EXPECT_EQ(bad->GetRefCount(), 1u);

  // A window that only network models take is kept until one comes.
  proxy_.DetachAcMod();
  proxy_.SetParam(28, 40);
  EXPECT_THROW(proxy_.AttachAcMod(good), LimitError);
  proxy_.SetParam(28, 4);
  EXPECT_NO_THROW(proxy_.AttachAcMod(good));
}

TEST_F(DistCalcProxyTest, RunningOutOfMemoryChangesNothing) {
  const Ref<AcMod> model = LoadModel(spec_);
  testing::CountingResource resource;
  DistCalcProxy proxy(false, nullptr, &resource);
  proxy.SetParam(28, 2);
  // Each allocation fails once: those of an attach, then those of a larger window.
  const auto failEachOnce = [&resource](auto action, auto check) {
    const std::size_t before = resource.bytesInUse();
    for (std::size_t count = 0;; count++) {
      // The first `count` allocations succeed and the next one throws, so the loop walks the
      // failure through the action until it gets by. Success at a count above 2 proves that at
      // least three allocations were put to the test.
      resource.FailAfter(count);
      try {
        action();
        EXPECT_GT(count, 2u);
        break;
      } catch (const std::bad_alloc&) {
        EXPECT_EQ(resource.bytesInUse(), before);
        check();
      }
    }
    resource.FailAfter(SIZE_MAX);
  };
  failEachOnce([&] { proxy.AttachAcMod(model); }, [&] { EXPECT_EQ(model->GetRefCount(), 1u); });
  failEachOnce([&] { proxy.SetParam(28, 20); },
               [&] { EXPECT_EQ(proxy.GetScoreCallbacks().GetBatchSize(), 2u); });
  EXPECT_EQ(proxy.GetScoreCallbacks().GetBatchSize(), 20u);
}

TEST_F(DistCalcProxyTest, TheStoredLimitHoldsAlsoWhereOneIsForced) {
  DistCalcProxy forced(true, nullptr, kMemory);
  forced.AttachAcMod(LoadModel(spec_));
  EXPECT_EQ(forced.GetParam(24), 7000u);
}

TEST_F(DistCalcProxyTest, TheTypeDecidesOnTheCalculator) {
  // Each call replaces the attached model, so a state size belongs to the calculator chosen for
  // that type.
  const auto stateSize = [this](std::uint32_t type) {
    proxy_.AttachAcMod(LoadModel(spec_), type);
    return proxy_.GetStateSize();
  };
  // Bit 15 is no part of the type; types from 3 on are mixtures like type 0.
  EXPECT_EQ(stateSize(kTypeOfHeader), stateSize(0x8000));
  spec_.type = 0x8005;
  EXPECT_EQ(stateSize(kTypeOfHeader), stateSize(0));
  spec_.type = 1;
  mixtures_.FillIn(spec_);
  spec_.type = 0x8001;
  proxy_.AttachAcMod(LoadModel(spec_));
  EXPECT_EQ(proxy_.GetScoreCallbacks().GetBatchSize(), 10u);  // as only type 1 has it
}

}  // namespace
}  // namespace tessal
