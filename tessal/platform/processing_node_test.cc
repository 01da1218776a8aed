#include "tessal/platform/processing_node.h"

#include <gtest/gtest.h>

#include <boost/json/serialize.hpp>

namespace tessal {
namespace {

std::uint32_t Now(void* tick) { return *static_cast<std::uint32_t*>(tick); }

TEST(ProcessingNodeTest, SumsIntervalsOfTheAttachedClock) {
  std::uint32_t tick = 100;
  ProcessingNode node("AudioSource", nullptr);
  node.StartTimer();  // no clock yet
  tick = 200;
  node.StopTimer();
  EXPECT_EQ(node.GetElapsedMs(), 0u);

  node.AttachClock({Now, &tick, 2000});
  node.StopTimer();
  node.StartTimer();
  tick = 202;
  node.StartTimer();
  EXPECT_EQ(node.GetNowMs(), 101u);
  tick = 203;
  EXPECT_EQ(node.GetElapsedMs(), 0u) << "while timing";
  node.StopTimer();
  EXPECT_EQ(node.GetElapsedMs(), 2u) << "3 ticks at 2000 a second, rounded";
  tick = 300;
  node.StartTimer();
  tick = 310;
  node.StopTimer();
  EXPECT_EQ(node.GetElapsedMs(), 7u);

  node.Reset();
  node.AttachClock({Now, &tick, 1000});
  tick = 0xFFFFFFF0;
  node.StartTimer();
  tick = 0x10;
  node.StopTimer();
  EXPECT_EQ(node.GetElapsedMs(), 0x1Fu) << "over the end of the counter";
}

TEST(ProcessingNodeTest, ReportsTheGraphBelowIt) {
  std::uint32_t tick = 0;
  int owners[3] = {};
  ProcessingNode source("AudioSource", &owners[0]), splitter("Splitter", &owners[1]),
      recognizer("Recognizer", &owners[2]);
  splitter.AddLink(&recognizer, ProcessingNode::Link::Consumers);
  source.AttachClock({Now, &tick, 1000});
  source.AddLink(nullptr, ProcessingNode::Link::Consumers);
  source.AddLink(&splitter, ProcessingNode::Link::Consumers);  // brings the clock along
  recognizer.StartTimer();
  tick = 1500;
  recognizer.StopTimer();
  source.SetValue("utteranceTimeMs", 1);
  source.SetValue("utteranceTimeMs", 2000);

  boost::json::object json = source.ToJSON();
  const auto keys = [](const boost::json::object& object) {
    std::string text;
    for (const auto& member : object) text += std::string(member.key()) + " ";
    return text;
  };
  EXPECT_EQ(keys(json), "type id elapsedTimeMs utteranceTimeMs consumers ");
  EXPECT_EQ(json["utteranceTimeMs"], 2000);
  const boost::json::value& last = json["consumers"].at(0).at("consumers").at(0);
  EXPECT_EQ(last.at("elapsedTimeMs"), 1500);
  EXPECT_EQ(keys(last.as_object()), "type id elapsedTimeMs ");
  EXPECT_NE(json["id"], last.at("id"));

  source.Reset();
  EXPECT_FALSE(source.GetValue("utteranceTimeMs"));
  EXPECT_EQ(recognizer.GetElapsedMs(), 0u);
  source.RemoveLink(&splitter, ProcessingNode::Link::Consumers);
  EXPECT_EQ(keys(source.ToJSON()), "type id elapsedTimeMs ");
}

}  // namespace
}  // namespace tessal
