/*
 * Checks which builder the hub picks for each text and in what order it calls a consumer. The
 * consumer notes its calls, and the whole list is compared at the end, so each step before that
 * must leave its mark there or leave none.
 */
#include "tessal/result/json/hub.h"

#include <gtest/gtest.h>

#include "tessal/result/json/n_best_builder.h"
#include "tessal/result/n_best_result.h"
#include "tessal/testing/line_log.h"

namespace tessal {
namespace {

using Calls = std::vector<std::string>;

// Writes down what it is called with. It is busy once and then wants an event twice.
struct Consumer final : IResultConsumer {
  void Attach() override { calls.push_back("attach"); }
  void Release() override { calls.push_back("release"); }
  void BeginResults() override { calls.push_back("begin"); }
  void PushResult(Ref<IResult> result) override {
    calls.push_back(result->As<NBestResult>() != nullptr ? "n-best" : "basic");
  }
  void EndResults() override { calls.push_back("end"); }
  Status PollStatus() override {
    constexpr Status kAnswers[] = {Status::Busy, Status::WantsEvent, Status::WantsEvent,
                                   Status::Finished};
    // Starts over after Finished, so another utterance would meet Busy first again.
    return kAnswers[nbrPolls++ % 4];
  }
  Calls calls;
  int nbrPolls = 0;
};

TEST(ResultConsumerHubTest, GivesEachTextToItsBuilder) {
  Consumer consumer;
  ResultConsumerHub hub([&] {
    consumer.calls.push_back("idle");
    EXPECT_THROW(hub.ReleaseResultConsumer(), StateError);
  });
  hub.AddBuilder(std::make_unique<JSONNBestResultBuilder>());
  hub.AddBuilder(nullptr);
  EXPECT_THROW(hub.AddBuilder(std::make_unique<JSONBasicResultBuilder>()), NotSupportedError);

  // The first has no builder of its own and stays basic. The last has a key that the n-best
  // builder refuses, so it gives nothing rather than a basic result.
  const std::string_view texts[] = {R"({"_resultType":"Table"})", "no JSON",
                                    R"({"_resultType":"NBest"})",
                                    R"({"_resultType":"NBest","x":1})"};
  EXPECT_EQ(hub.PushJSONResults(texts), std::vector<bool>(4)) << "without a consumer";

  hub.SetResultConsumer(consumer);
  EXPECT_THROW(hub.SetResultConsumer(consumer), InconsistentError);
  EXPECT_EQ(hub.PushJSONResults(texts), (std::vector<bool>{true, false, true, false}));
  // Without one result there is neither a begin nor an end among the calls.
  EXPECT_EQ(hub.PushJSONResults({texts + 1, 1}), std::vector<bool>{false});
  hub.ReleaseResultConsumer();
  // Does nothing the second time: "release" stands only once below.
  hub.ReleaseResultConsumer();
  EXPECT_FALSE(hub.HasResultConsumer());
  EXPECT_EQ(consumer.calls,
            (Calls{"attach", "begin", "basic", "n-best", "end", "idle", "idle", "release"}));
}

}  // namespace
}  // namespace tessal
