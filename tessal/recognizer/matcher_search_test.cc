// A spoken phrase, a recogniser, and a host that says what may have been meant.
#include <gtest/gtest.h>

#include <string>

#include "tessal/recognizer/rec_plus_backend_fx.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/matcher_host.h"
#include "tessal/testing/phrase_task.h"
#include "tessal/testing/result_recorder.h"

namespace tessal {
namespace {

// The first search hears any of the words, one after the other; the host knows the three phrases
// of an ordinary grammar. The second search must hear the same in both.
TEST(MatcherOnSound, HearsWhatAGrammarOfTheMatchesHears) {
  const testing::PhraseTask task;
  SearchFactory searches;
  testing::ResultRecorder results;
  const auto hear = [&](AcMod& model, const Ref<ICtx>& grammar) {
    RecPlusBackendFX recognizer(searches, task.tables);
    recognizer.SetResultConsumer(results);
    recognizer.AddCtx(grammar);
    task.Listen(recognizer, 0, model);
    recognizer.RemoveCtx(*grammar);
    recognizer.ReleaseResultConsumer();
    return results.Take();
  };
  const Ref<AcMod> model = task.MakeModel();
  const std::string expected = hear(*model, task.MakeGrammar(model, true));

  const auto words = authoring::MakeGrammar(
      model,
      {.words = {{"on", {"on"}}, {"kat", {"kat"}}}, .phrases = {"on", "kat"}, .isLoop = true});
  const auto matcher = testing::MakeMatcher(*words, model);
  testing::MatcherHost host;
  host.Serve(*matcher);
  const testing::MatcherHost::Part one{"one", {"on"}};
  const testing::MatcherHost::Part cat{"cat", {"kat"}};
  host.matches = {{one, cat}, {cat, one}, {one}};
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(hear(*model, matcher), expected);
    EXPECT_FALSE(matcher->IsSearched());
  }
  EXPECT_EQ(host.heard.size(), 3u);
}

}  // namespace
}  // namespace tessal
