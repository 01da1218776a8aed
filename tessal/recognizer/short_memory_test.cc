// Memory runs out while a grammar is searched: the call fails, and the recogniser goes on.
#include <gtest/gtest.h>

#include <map>
#include <new>
#include <string>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/fst_ctx_params.h"
#include "tessal/recognizer/recognizer.h"
#include "tessal/result/json/json_result.h"
#include "tessal/search/fst/fst_decoder.h"
#include "tessal/search/spelling/wrapped_lex_tree_context.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/matcher_host.h"
#include "tessal/testing/spoken_phones.h"

namespace tessal {
namespace {

// Holds what the test shares: one utterance, a grammar for each way of searching, and the steps
// Open and Hear that the undisturbed recogniser and the failing one both go through. The model,
// the searches, the audio type and the last result come from SpokenPhones.
class ShortMemoryTest : public ::testing::Test, protected testing::SpokenPhones {
 protected:
  ShortMemoryTest() {
    AddAnySpeech();
    BecomeNetwork();  // mixtures get used to the background
  }

  // Each is searched in another way.
  std::map<std::string, Ref<ICtx>> MakeGrammars() {
    // The utterance contains "to" and "kat", so "two cat" is there to be found, while "ka" and
    // "tal" give the search something to reject.
    const authoring::GrammarSpec words{
        .words = {{"two", {"to"}, 11}, {"cat", {"kat", "ka"}, 12}, {"tall", {"tal"}, 13}},
        .phrases = {"two", "cat", "tall"},
        .isLoop = true};
    const authoring::GrammarSpec phrases{.words = words.words,
                                         .phrases = {"two cat", "cat two", "tall cat two"}};
    const auto simple = authoring::MakeGrammar(model_, words);
    const auto singlePass = authoring::MakeGrammar(model_, words);
    singlePass->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
    const auto hash = authoring::MakeGrammar(model_, words);
    hash->Config().SetParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, FSTSEARCH_HASH);
    const auto backward = authoring::MakeGrammar(model_, words);
    authoring::TurnRound(*backward);
    const auto matcher = testing::MakeMatcher(*simple, model_);
    host_.Serve(*matcher);
    // The first match is the whole of what is said, the second only its last word.
    host_.matches = {{{"two", {"to"}}, {"cat", {"kat"}}}, {{"cat", {"kat"}}}};
    // A map goes through its names in alphabetical order, so "backward" is tried first, not
    // "grammar".
    return {
        {"grammar", simple},
        {"single pass", singlePass},
        {"hash", hash},
        {"backward", backward},
        {"matcher", matcher},
        {"list", authoring::MakeWordList(model_, phrases)},
        {"words in a sentence", authoring::MakeWordList(model_, phrases, TREECTX_OPT_PLACEHOLDER)},
        {"lexical tree", authoring::MakeLexTree(model_, words)},
        {"letters", NewRef<WrappedLexTreeContext>(authoring::MakeLexTree(model_, words))}};
  }
  void Open(Recognizer& recognizer, const Ref<ICtx>& grammar) {
    recognizer.AddCtx(grammar);
    recognizer.Open();
    recognizer.SetAudioType(type_);
  }
  std::string Hear(Recognizer& recognizer) {
    Recognise(recognizer, said_);
    // The string is borrowed from the result; returning std::string copies it, so it outlasts the
    // next recognition.
    return result_->As<IJSONResult>()->BorrowJSONString();
  }

  // Made before the constructor's body runs, so before AddAnySpeech and BecomeNetwork.
  const Frames said_ = Say("##ttoo##kkaatt####");
  testing::MatcherHost host_;
};

TEST_F(ShortMemoryTest, TheNextUtteranceIsHeardAsIfNothingHadHappened) {
  for (const auto& [name, grammar] : MakeGrammars()) {
    SCOPED_TRACE(name);
    std::string expected;
    {
      // The inner block ends this recogniser before the same grammar is added to the next one.
      Recognizer fresh(searches_);
      Open(fresh, grammar);
      expected = Hear(fresh);
    }
    Recognizer recognizer(searches_);
    Open(recognizer, grammar);
    bool hasFailed = true;
    // Each round lets one more allocation succeed: none, then 1, then 2, until a whole utterance
    // gets through. So each allocation on the way fails once.
    for (std::size_t nbrBlocks = 0; hasFailed; ++nbrBlocks) {
      testing::FailGlobalAfter(nbrBlocks);
      try {
        Recognise(recognizer, said_);
        hasFailed = false;
      } catch (const std::bad_alloc&) {
      }
      // The limit must go before Stop and Hear, which would otherwise run out of memory too.
      testing::FailGlobalAfter(SIZE_MAX);
      recognizer.Stop();
      ASSERT_EQ(Hear(recognizer), expected) << nbrBlocks;
    }
  }
}

}  // namespace
}  // namespace tessal
