// What hosts do from inside the functions that a chain calls, beside stopping it there (chain_test.cc).
#include "tessal/audio/consumer_slot.h"

#include <gtest/gtest.h>

#include "tessal/audio/source/audio_source.h"
#include "tessal/audio/splitter.h"
#include "tessal/authoring/chain_recorder.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

AudioType MakeType() {
  AudioType type;
  type.SetPCM16(16000, 10);
  return type;
}

// It hears of the stop behind its start, when the source still needs it.
TEST(ConsumerSlotTest, KeepsAConsumerThatIsStoppedWhileItStarts) {
  AudioSource source;
  authoring::ChainRecorder consumer;
  source.SetConsumer(consumer);
  source.SetAudioType(MakeType());
  // Stop arrives inside the consumer's own Start. ConsumerSlot::Stop then just sets its flag, and
  // Tell calls the consumer's Stop once Start has come back, hence the order in the log.
  consumer.onCall = [&] { source.Stop(); };
  // This hook runs while source.Start() is still on the stack, so a new start and the release of
  // the consumer are refused here; both work below.
  consumer.onStop = [&] {
    EXPECT_THROW(source.Start(), StateError);
    EXPECT_THROW(source.ReleaseConsumer(), StateError);
  };
  source.Start();
  EXPECT_EQ(consumer.TakeLog(), "Start Stop");
  consumer.onCall = consumer.onStop = [] {};
  source.Start();
  EXPECT_EQ(source.GetState(), AUDIOSRCSTATE_WAITINGFORDATA);
  source.Stop();
  source.ReleaseConsumer();
}

class StoppedSplitterTest : public ::testing::Test {
 protected:
  StoppedSplitterTest() {
    for (authoring::ChainRecorder& consumer : consumers_) splitter_.AddConsumer(consumer);
    splitter_.Open();
    splitter_.SetAudioType(MakeType());
    splitter_.Start();
  }
  void PushFrame() { splitter_.PushData(std::vector<std::byte>(MakeType().GetFrameSizeBytes())); }

  // Declared before the splitter and so destroyed after it, as the splitter is given references to
  // them.
  authoring::ChainRecorder consumers_[3];
  Splitter splitter_{3, Splitter::EndMode::GoOn};
};

TEST_F(StoppedSplitterTest, StopsEachOnceWhateverTheHostTakesOffOrAdds) {
  // The first leaves from inside its stop, the second leaves and comes back, the third stays. The
  // look at the log keeps a repeated stop from adding the second again.
  consumers_[0].onStop = [&] { splitter_.RemoveConsumer(consumers_[0]); };
  consumers_[1].onStop = [&] {
    splitter_.RemoveConsumer(consumers_[1]);
    if (consumers_[1].log == "Start Stop") splitter_.AddConsumer(consumers_[1]);
  };
  splitter_.Stop();
  for (authoring::ChainRecorder& consumer : consumers_) EXPECT_EQ(consumer.log, "Start Stop");
}

TEST_F(StoppedSplitterTest, ServesAllInTheUtteranceThatTheHostBegins) {
  for (const int i : {0, 2}) consumers_[i].Notify(Notice::Ended, 0);
  PushFrame();
  consumers_[1].onStop = [&] { splitter_.Start(); };
  splitter_.Stop();
  PushFrame();
  // One frame came before the stop and one after it. The second arrives because the hook starts
  // the splitter from inside Stop.
  for (authoring::ChainRecorder& consumer : consumers_) EXPECT_EQ(consumer.frames.size(), 2u);
}

}  // namespace
}  // namespace tessal
