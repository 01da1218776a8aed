/*
 * Checks the wiring tables of both graphs, the refusal of ports that a module lacks, and
 * FrameQueue itself. The tables are examined as plain data, without modules. The queue is driven
 * by random steps and compared with simple lists that must predict what a consumer gets.
 */
#include "tessal/fxnet/graph/fx_wiring.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <set>

#include "tessal/fxnet/graph/back_end_wiring.h"
#include "tessal/fxnet/graph/front_end_wiring.h"
#include "tessal/fxnet/modules/fx_concat.h"
#include "tessal/platform/error.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

TEST(FxWiringTest, EveryQueueIsFilledAndRead) {
  for (const FxWiring& wiring : {front_end::kWiring, back_end::kWiring}) {
    std::set<std::uint32_t> filled, read;
    std::set<std::pair<int, int>> inputs, outputs;
    for (const FxWire& wire : wiring.producers) {
      filled.insert(wire.queue);
      // A port holds one queue, so a second wire to it would replace the first.
      EXPECT_TRUE(outputs.emplace(wire.module, wire.port).second) << int{wire.module};
    }
    for (const FxWire& wire : wiring.consumers) {
      read.insert(wire.queue);
      EXPECT_TRUE(inputs.emplace(wire.module, wire.port).second) << int{wire.module};
    }
    // Wires of module 0 count as well, so a queue that the owner fills or reads passes.
    EXPECT_EQ(filled, read);
    EXPECT_EQ(filled.size(), wiring.lastQueue - wiring.firstQueue + 1u);
    // Ports count from 0 without gaps.
    for (const auto& ports : {inputs, outputs}) {
      for (const auto& [module, port] : ports) {
        // Looking one port back is enough: port 2 needs port 1, which in turn needs port 0.
        EXPECT_TRUE(port == 0 || ports.contains({module, port - 1})) << module << '.' << port;
      }
    }
  }
}

TEST(FxWiringTest, WiresToPortsThatArentThereAreRefused) {
  FxConcat module(2);
  // The place in the array is the number in the table: 0 is the owner, so the module is 1 in the
  // wires below.
  FxModule* const modules[] = {nullptr, &module};
  // Input 2 and output 1 are the first ones past the end, next to the last that are accepted.
  const struct {
    std::uint8_t input, output;
    bool isRefused;
  } kCases[] = {{0, 0, false}, {1, 0, false}, {2, 0, true}, {0, 1, true}};
  for (const auto& c : kCases) {
    const FxWire producers[] = {{7, 1, c.output}}, consumers[] = {{7, 1, c.input}};
    const auto join = [&] { FxQueues({7, 7, producers, consumers}, modules); };
    if (c.isRefused) {
      EXPECT_THROW(join(), InternalError) << int{c.input} << int{c.output};
    } else {
      EXPECT_NO_THROW(join()) << int{c.input} << int{c.output};
    }
  }
}

// The oracle keeps a list for each consumer: no cursors and no shared frames.
TEST(FrameQueueTest, EveryConsumerReadsAllFramesInOrder) {
  std::mt19937 random(testing::Seed(1));
  std::uint32_t nbrAppended = 0;
  FrameQueue queue(3, &nbrAppended);
  // Room for one 32-bit number: a frame holds its own number, so that data and numbering can be
  // checked against the same list.
  queue.SetFrameSize(4);
  std::deque<std::uint32_t> expected[3];
  bool isAttached[3] = {true, true, true};
  std::uint32_t next = 0;
  for (int step = 0; step < 20000; ++step) {
    const std::uint32_t consumer = random() % 3;
    // Of nine values three append, three read and one each may detach, attach or reset. A given
    // consumer reads in about 1 of 9 steps while frames come in 3 of 9, so long backlogs build up.
    // Detaching happens in about 1 of 72 steps and a reset in 1 of 1800, some 11 times in the
    // whole run.
    switch (random() % 9) {
      case 0:
      case 1:
      case 2: {
        std::byte* const frame = queue.Append();
        const bool isRead = isAttached[0] || isAttached[1] || isAttached[2];
        ASSERT_EQ(frame != nullptr, isRead);
        // With nobody attached the frame isn't made and uses up no number, so `next` stays.
        if (!isRead) break;
        *reinterpret_cast<std::uint32_t*>(frame) = next;
        for (int i = 0; i < 3; ++i) {
          if (isAttached[i]) expected[i].push_back(next);
        }
        ++next;
        break;
      }
      case 3:
        if (random() % 8 == 0) {
          queue.Detach(consumer);
          // Detaching gives up the frames not yet read; they don't come back when the consumer
          // attaches again.
          expected[consumer].clear();
          isAttached[consumer] = false;
        }
        break;
      case 4:
        // Often the consumer is attached already. Its list is left alone, so attaching twice must
        // lose nothing.
        queue.Attach(consumer);
        isAttached[consumer] = true;
        break;
      case 5:
        if (random() % 200 != 0) break;
        queue.Reset();
        // A reset starts the numbers at 0 again but leaves consumers attached or detached as they
        // were.
        next = 0;
        for (auto& frames : expected) frames.clear();
        break;
      default: {
        ASSERT_EQ(queue.HasNext(consumer), !expected[consumer].empty()) << step;
        const FxFrame frame = queue.Read(consumer);
        ASSERT_EQ(bool(frame), !expected[consumer].empty()) << step;
        if (!frame) break;
        ASSERT_EQ(*reinterpret_cast<const std::uint32_t*>(frame.data), expected[consumer].front());
        ASSERT_EQ(frame.number, expected[consumer].front());
        expected[consumer].pop_front();
      }
    }
  }
  // The end shows only once the remaining frames are read, hence the loop. A detached consumer
  // doesn't see it at all, so in FxModule::Run a detached input can't end a module.
  queue.MarkEnded();
  for (std::uint32_t i = 0; i < 3; ++i) {
    while (queue.Read(i)) {
    }
    EXPECT_EQ(queue.HasEnded(i), isAttached[i]);
  }
}

}  // namespace
}  // namespace tessal
