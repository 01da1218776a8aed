#include "recognizer/recognizer.h"

#include <gtest/gtest.h>

#include "platform/error.h"
#include "testing/ctx_double.h"
#include "testing/scripted_searches.h"

namespace tessal {
namespace {

using testing::ScriptedSearches;
using testing::SearchScript;

// A recogniser over contexts without a model, whose frames are 10 ms of sound.
class Driver {
 public:
  using Scripts = std::vector<std::pair<std::string, SearchScript>>;
  explicit Driver(const Scripts& scripts) {
    searches.makeContext = [] {
      return Ref<ICtx>(MakeRef<CtxDouble>(std::pmr::new_delete_resource()));
    };
    recognizer.emplace(searches);
    for (const auto& [name, script] : scripts) {
      contexts.push_back(MakeRef<CtxDouble>(std::pmr::new_delete_resource()));
      searches.scripts[contexts.back().get()] = {name, script};
      recognizer->AddCtx(contexts.back());
    }
    recognizer->Open();
    AudioType type;
    type.SetPCM16(8000, 10);
    recognizer->SetAudioType(type);
  }

  // Pushes frames, or nothing, as a chain would, until it has no more to do or is ended. Writes
  // down events as "bits@ms", and the words of results as they are fetched.
  std::string Push(int nbrFrames) {
    std::string trace;
    const std::vector<std::byte> frame(160);
    for (int i = 0; i < nbrFrames || nbrFrames == 0; ++i) {
      PushResult answer =
          recognizer->PushData(nbrFrames != 0 ? std::span(frame) : std::span<const std::byte>());
      for (int calls = 0;; ++calls) {
        if (answer.event) {
          char text[40];
          std::snprintf(text, sizeof text, "%x@%u ", answer.event.bits, answer.event.timeMs);
          trace += text;
          if ((answer.event.bits & kEventResultReady) != 0) {
            trace += *recognizer->FetchResult()->As<NBestResult>()->FetchHypothesisText(0) + " ";
          }
        }
        if (answer.ended != 0) return trace + "ended " + std::to_string(answer.ended);
        if (!answer.more) break;
        if (calls > 1000) return trace + "endless";
        answer = recognizer->PushData({});
      }
      if (nbrFrames == 0) break;
    }
    return trace;
  }

  ScriptedSearches searches;
  std::vector<Ref<CtxDouble>> contexts;
  std::optional<Recognizer> recognizer;

  Driver(const Driver&) = delete;
};

TEST(RecognizerTest, GivesAResultWhenTheSpeechEnds) {
  Driver driver(Driver::Scripts{{"a", {}}});
  for (int utterance = 0; utterance < 2; ++utterance) {
    driver.recognizer->Start();
    driver.recognizer->SetFrameOffset(100);
    EXPECT_EQ(driver.Push(5), "");
    driver.recognizer->Notify(Notice::EndOfSpeech, 103);
    EXPECT_EQ(driver.Push(0), "4000@1050 8@1050 a ended 1");
    EXPECT_EQ(driver.searches.TakeLog(), "a.Start a.Frame*5 a.Finish a.Release");
    EXPECT_EQ(driver.recognizer->GetState(), RECSTATE_READY);
  }
}

}  // namespace
}  // namespace tessal
