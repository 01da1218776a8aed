// Grammars, searches and hosts together: what is said, what the host gets to know, what is heard.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/context/layers/guest_merge.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/context/word_transcription.h"
#include "tessal/platform/error.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/all_contexts.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/decoder_setup.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/hear.h"
#include "tessal/testing/matcher_host.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/phrases.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;
using testing::MatcherHost;
using testing::MatrixScores;
using testing::SetupFor;

// The same label stands on the grammar's arc and in its table of slots or rules, and ties the two
// together.
constexpr fst::Label kWhat = 0x40000001;
constexpr fst::Label kWho = 0x40000002;
constexpr fst::Label kDigit = 0x40000003;
// Scores are costs, so the smaller one wins. With 4 frames to a letter, a letter that fits costs
// 80 and one that doesn't costs 1200.
constexpr Score kGood = 20;
constexpr Score kBad = 300;

// "play [what] now" and "call [who]", with each letter a phone of its own. In a loop they may
// follow each other.
testing::GrammarData CommandGrammar(bool isLoop = false, testing::GrammarData data = {}) {
  constexpr std::uint32_t kInner = fst::FSTFlagStateIsTagged;
  constexpr std::uint32_t kEntry = kInner | fst::FSTFlagStateLabelsSlot;
  constexpr std::uint32_t kFinal = kInner | fst::FSTFlagStateIsFinal;
  // The paths are 0 -play-> 1 -[what]-> 2 -now-> 3 and 0 -call-> 4 -[who]-> 3. The states before
  // the slots, 1 and 4, carry the slot flag, and both commands end in state 3.
  data.fst.AddState(0, kInner);
  data.fst.AddState(1, kEntry);
  data.fst.AddState(2, kInner);
  data.fst.AddState(3, kFinal);
  data.fst.AddState(4, kEntry);
  data.fst.SetInitialState(0);
  // The empty word takes number 0, so that play, now and call become 1, 2 and 3.
  // HearsWordsBesideTheirNeighbours relies on that order when it sets their transcriptions by
  // number.
  data.AddWord("");
  data.AddWordArc(0, data.AddWord("play", 1), 1);
  data.AddWordArc(2, data.AddWord("now", 2), 3);
  data.AddWordArc(0, data.AddWord("call", 3), 4);
  const auto slot = [&](fst::Label label, const char* name, fst::StateId from, fst::StateId to) {
    // The arc has no input, so nothing goes this way until a guest fills the slot. The slot's
    // entry must name the same two states as the arc.
    data.fst.AddArc(from, {to, fst::kLabelNoInput, label, 0});
    data.extInfo->AddSlot(label, name, std::vector<ExtInfo::SlotEntry>{{from, to, 0}});
  };
  slot(kWhat, "what", 1, 2);
  slot(kWho, "who", 4, 3);
  // With this way back from the end, one utterance can hold several commands, and a sentence can
  // go through the same slot more than once.
  if (isLoop) data.AddEpsilon(3, 0);
  return data;
}

// Any letters; and the rule "digit", which nobody can say before a host refers to it.
testing::GrammarData LetterGrammar() {
  testing::GrammarData data;
  constexpr std::uint32_t kInner = fst::FSTFlagStateIsTagged;
  constexpr std::uint32_t kFinal = kInner | fst::FSTFlagStateIsFinal;
  data.fst.AddState(0, kInner);
  data.fst.AddState(1, kFinal);
  data.fst.AddState(2, kInner);
  data.fst.AddState(3, kFinal);
  data.fst.SetInitialState(0);
  data.AddWord("?");
  for (char letter = 'a'; letter <= 'z'; ++letter) {
    // So that nobody says a letter twice.
    data.AddWordArc(0, data.AddWord(std::string(1, letter)), 1, 30);
  }
  // The way back to state 0 makes any sequence of letters a sentence, so the first search can
  // offer the host a spelling for words that the grammar doesn't know.
  data.AddEpsilon(1, 0);
  data.AddWordArc(2, data.AddWord("1"), 3);
  data.AddWordArc(2, data.AddWord("2"), 3);
  // State 2 has no other way in than this arc, which takes no input. The digits therefore stay out
  // of the first search, while AddRule2 names state 2 as the place where the rule begins.
  data.fst.AddArc(0, {2, fst::kLabelNoInput, kDigit, 0});
  data.extInfo->AddRule2(kDigit, "digit", 2);
  return data;
}

// Recognise runs both searches: Prepare does the first one and has the second grammar built,
// Finish searches that grammar and writes down the best hypothesis. Tests that need to look at the
// second grammar, or to keep it, call the two themselves. The test framework makes a new fixture
// for each test, so what one test does to host_ doesn't reach the next.
class CbMatcherTest : public ::testing::Test {
 protected:
  // The grammar is stored and loaded again before the matcher is made of it, so the tests can run
  // on either stored form.
  static Ref<CbMatcherContext> LoadMatcher(testing::Form form = testing::Form::Words) {
    const auto grammar = testing::LoadGrammar(testing::StoreGrammar(LetterGrammar(), form));
    return testing::MakeMatcher(*grammar, testing::LetterModel());
  }

  // A guest that says always the same.
  static Ref<LayeredFstContext> LoadNames() {
    // Its one word has user id 9, so "zoe/9" in a result shows that the word came from this guest
    // and not from a host.
    testing::GrammarData names;
    names.fst.AddState(0, fst::FSTFlagStateIsTagged);
    names.fst.AddState(1, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
    names.fst.SetInitialState(0);
    names.AddWord("?");
    names.AddWordArc(0, names.AddWord("zoe", 9), 1);
    return testing::LoadGrammar(testing::StoreGrammar(std::move(names), testing::Form::Words));
  }

  // "." is a pause.
  static MatrixScores::Matrix Say(const std::string& letters, std::uint32_t frames = 4) {
    // One row for each frame: ".ana." with 4 frames makes 20 rows, in which one unit costs kGood
    // and the others kBad.
    MatrixScores::Matrix matrix;
    for (const char letter : letters) {
      std::vector<Score> row(testing::LetterModel()->GetHeader().NbrStates(), kBad);
      row[testing::UnitOf(letter)] = kGood;
      matrix.insert(matrix.end(), frames, row);
    }
    return matrix;
  }

  // The grammar of the second search.
  Ref<ICtx> Prepare(ICtx& context, const std::string& said, std::uint32_t frames = 4) {
    MatrixScores scores(Say(said, frames));
    const auto first = factory_.CreateDecoder(SetupFor(Ref<ICtx>(&context), scores));
    testing::Decode(*first, scores);
    // Up to 5 hypotheses of the first search may go into the second grammar. The builder is chosen
    // by the kind of the context, so the same helper serves grammars with a matcher and without
    // one.
    Ref<ICtx> prepared =
        factory_.CreateSecondPassBuilder(context.GetKind())->Build(*first, 5, kNoFrame);
    // This has to come after Build, which still reads what the first search found.
    first->ReleaseSearchData();
    return prepared;
  }

  // Words with their user ids; empty: nothing.
  std::string Recognise(ICtx& context, const std::string& said) {
    // The grammar is null when there is nothing to search again, for instance when no host
    // answers. Finish returns an empty string too if its search has no hypothesis, so callers see
    // one and the same thing in both cases.
    const Ref<ICtx> prepared = Prepare(context, said);
    return prepared ? Finish(context, prepared, said) : "";
  }

  std::string Finish(ICtx& context, const Ref<ICtx>& prepared, const std::string& said) {
    // The second search hears the utterance anew with the default 4 frames to a letter, whatever
    // number Prepare was given.
    MatrixScores scores(Say(said));
    const auto second = factory_.CreateDecoder(SetupFor(prepared, scores));
    testing::Decode(*second, scores);
    const Ref<IResult> result =
        factory_.CreateResultBuilder(prepared->GetKind(), ResultType::NBest)
            ->Build(*second, 3, kNoFrame);
    auto& nBest = *result->As<NBestResult>();
    // The info comes from the grammar that was searched first, not from the prepared one, because
    // the first result stays there and words are completed from it.
    nBest.TransformHypotheses(*factory_.CreateHypInfo(context));
    std::string text;
    if (nBest.GetNbrHypotheses() == 0) return text;
    for (const NBestItem& item : nBest.BorrowHypothesis(0).items) {
      // A word that the host gave without an id shows 0. The grammar's words that were added
      // without one, such as the digits, show 4294967295, the largest 32-bit number.
      text += item.text.value_or("?") + '/' + std::to_string(item.userId.low) + ' ';
    }
    return text;
  }

  SearchFactory factory_;
  MatcherHost host_;
};

// The usual road: a host's words in the slot of another grammar.
TEST_F(CbMatcherTest, HearsWhatTheHostHasForASlot) {
  const auto commands =
      testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(), testing::Form::Words));
  const auto matcher = LoadMatcher();
  host_.Serve(*matcher);
  commands->QueryInterface<ICtxHostSlots>()->AddGuest("what", matcher, false);
  // A matcher in a slot changes the kind of the whole grammar. The factory picks its builders by
  // that kind, so without the change no host would be asked.
  ASSERT_EQ(commands->GetKind(), CTXKIND_CBMATCHER);
  // A match is a list of parts that are said one after the other: the second one here fills the
  // slot with two words, each with its own id.
  host_.matches = {{{"Anna", {"ana"}, 70}}, {{"Any", {"eni"}, 71}, {"One", {"wan"}, 72}}};
  EXPECT_EQ(Recognise(*commands, ".play.ana.now."), "play/1 Anna/70 now/2 ");
  EXPECT_EQ(Recognise(*commands, ".play.eni.wan.now."), "play/1 Any/71 One/72 now/2 ");
  // The host gets the whole sentence, with the part that went through its matcher in brackets.
  // That part consists of the letters that the first search found, not of the host's words.
  EXPECT_THAT(host_.heard, ElementsAre("play [a n a ]now ", "play [e n i w a n ]now "));
}

// The network has exactly the sentences that come from putting the host's matches in the place of
// the slot, with all pronunciations and all phrases of rules.
TEST_F(CbMatcherTest, BuildsWhatTheHostSaysAndNothingElse) {
  for (const testing::Form form : {testing::Form::Words, testing::Form::Compiled}) {
    const auto commands =
        testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(), testing::Form::Words));
    const auto matcher = LoadMatcher(form);
    host_.Serve(*matcher);
    commands->QueryInterface<ICtxHostSlots>()->AddGuest("what", matcher, false);
    // A rule part stands for all phrases of the rule, here "1" and "2". A group and its end say
    // nothing themselves; they enclose parts.
    const MatcherHost::Part digit{"digit", {}, 0, MatchRecord::Rule};
    const MatcherHost::Part songs{"songs", {}, 5, MatchRecord::Group};
    const MatcherHost::Part end{"", {}, 0, MatchRecord::EndOfGroup};
    // The fourth match repeats the second and must add no phrase. An empty match, a group without
    // parts, and words whose pronunciations are absent or empty add none either, while "half"
    // keeps its one usable pronunciation, "h".
    host_.matches = {{{"ab", {"ab", "abc"}}, {"x", {"x", "y"}}},
                     {{"ab", {"ab", "abc"}}, {"z", {"z"}}},
                     {{"ab", {"abc"}}, {"w", {"w"}}},  // another word, as it sounds otherwise
                     {{"ab", {"ab", "abc"}}, {"z", {"z"}}},
                     {{"track", {"t"}}, digit},
                     {{"track", {"t"}}, digit, {"b", {"b"}}},
                     {digit},
                     {songs, {"s", {"s"}}, end},
                     {songs, end},
                     {{"mute", {}}},
                     {{"hollow", {""}}},
                     {{"half", {"h", ""}}},
                     {}};
    // A multiset also notices a phrase that has two paths, which a set would hide. The first match
    // gives 2 x 2 = 4 phrases, and all matches together give the 15 listed here.
    std::multiset<std::string> expected;
    for (const char* const said : {"abx", "aby", "abcx", "abcy", "abz", "abcz", "abcw", "t1", "t2",
                                   "t1b", "t2b", "1", "2", "s", "h"}) {
      // Nothing begins with "call" here: the slot "who" has no guest, so the first search can't
      // get through it.
      expected.insert(std::string("play") + said + "now");
    }
    // Both are set before the first search, since Build is where the new grammar takes them over.
    commands->Config().SetParam(ZR_CTX_PARAM_BEAM, 2345);
    commands->Config().SetParam(ZR_CTX_PARAM_MAXACTIVE, 777);
    const Ref<ICtx> prepared = Prepare(*commands, ".play.abx.now.");
    // It is searched as the grammar was.
    prepared->Config().UpdateAllComputedParams();
    EXPECT_EQ(prepared->Config().GetParam(ZR_CTX_PARAM_BEAM), 2345u);
    EXPECT_EQ(prepared->Config().GetParam(ZR_CTX_PARAM_MAXACTIVE), 777u);
    // The grammar that was searched first still has its result after Build and after the search
    // data has been released.
    const auto heard = static_cast<FstContext&>(*commands).GetResult();
    const NBestHypothesis& sentence = dynamic_cast<NBestResult&>(*heard).BorrowHypothesis(0);
    // The weight of a sentence must be the sum of what its words carry. The letters cost 30 each,
    // so a sum of zero would mean that weights were lost on the way.
    std::uint32_t weight = 0;
    for (const NBestItem& item : sentence.items) weight += item.lmScore;
    EXPECT_EQ(sentence.lmScore, weight);
    EXPECT_GT(weight, 0u);
    const NBestItem& play = sentence.items.at(0);
    // The pause takes frames 0 to 3 and the four letters of "play" take 16 more, so the word ends
    // before frame 20: endFrame is the first frame after it.
    EXPECT_EQ(play.beginFrame, 4u);
    EXPECT_EQ(play.endFrame, 20u);
    EXPECT_EQ(play.userId.low, 1u);
    std::multiset<std::string> found;
    for (const testing::Phrase& phrase : testing::PhrasesOf(*prepared)) {
      std::string text;
      for (const std::uint16_t unit : phrase.units) {
        // Units are turned back into letters by trying all characters. The range from '0' to 'z'
        // also has punctuation and capitals, which the condition passes over. A unit that belongs
        // to no letter or digit adds nothing to the text.
        for (char letter = '0'; letter <= 'z'; ++letter) {
          if (std::isalnum(letter) && !std::isupper(letter) && testing::UnitOf(letter) == unit) {
            text += letter;
          }
        }
      }
      found.insert(text);
    }
    EXPECT_EQ(found, expected) << static_cast<int>(form);
    // "2" comes from the matcher's own rule and has no user id, while "track" has the host's
    // default of 0.
    EXPECT_EQ(Recognise(*commands, ".play.t2b.now."), "play/1 track/0 2/4294967295 b/0 now/2 ");
  }
}

// Whatever a host does: the next utterance is heard.
TEST_F(CbMatcherTest, SurvivesHostsThatFailOrGiveUp) {
  const auto commands =
      testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(), testing::Form::Words));
  const auto matcher = LoadMatcher();
  commands->QueryInterface<ICtxHostSlots>()->AddGuest("what", matcher, false);
  // Without a host the slot can't be filled, and that counts as hearing nothing, not as an error.
  EXPECT_EQ(Recognise(*commands, ".play.ana.now."), "") << "nobody to ask";
  host_.Serve(*matcher);
  host_.matches = {{{"Anna", {"ana"}, 70}}, {{"Bob", {"bob"}, 71}}};
  // Each of the host's functions fails once, and its name has to come through in the error.
  for (const char* const function : {"pfgiveresults", "pfadvance", "pfhasnextresult",
                                     "pfnextresult", "pfborrowmatcherresult", "pffinished"}) {
    host_.failing = function;
    const std::uint32_t nbrFinished = host_.nbrFinished;
    try {
      Recognise(*commands, ".play.ana.now.");
      // Reached only if no error came through.
      ADD_FAILURE() << function;
    } catch (const CallbackError& error) {
      EXPECT_STREQ(error.what(), function);
    }
    // When another function fails, the host isn't told that the question is over. pffinished
    // itself counts its call before it fails, hence the one.
    EXPECT_EQ(host_.nbrFinished - nbrFinished, host_.failing == "pffinished" ? 1u : 0u) << function;
    host_.failing.clear();
    // The same matcher and host are used again directly after the failure, so anything left over
    // from the broken question would show here.
    EXPECT_EQ(Recognise(*commands, ".play.ana.now."), "play/1 Anna/70 now/2 ") << function;
  }
  // A host that gives up isn't an error: nothing is heard, but the host is still told once that
  // the question is over.
  for (std::size_t patience = 0; patience < 3; ++patience) {
    host_.patience = patience;
    const std::uint32_t nbrFinished = host_.nbrFinished;
    EXPECT_EQ(Recognise(*commands, ".play.ana.now."), "") << patience;
    EXPECT_EQ(host_.nbrFinished, nbrFinished + 1);
  }
  host_.patience = 1000;
  // Of what the engine doesn't take the host hears.
  host_.matches.push_back({{"nowhere", {}, 0, MatchRecord::Rule}});
  const std::uint32_t nbrFinished = host_.nbrFinished;
  EXPECT_THROW(Recognise(*commands, ".play.ana.now."), CallbackError);
  // The rule "nowhere" doesn't exist in the matcher's grammar, so here the engine objects to the
  // answer. Other than after a failure of its own, the host is told that the question is over.
  EXPECT_EQ(host_.nbrFinished, nbrFinished + 1);
  host_.matches.pop_back();
  // Serve is refused while a question is open. The expectation catches the error within the
  // callback, so the question goes on and must still be answered as usual.
  host_.onQuestion = [&] { EXPECT_THROW(host_.Serve(*matcher), StateError); };
  EXPECT_EQ(Recognise(*commands, ".play.ana.now."), "play/1 Anna/70 now/2 ");
  EXPECT_NO_THROW(host_.Serve(*matcher)) << "between two questions";
}

// The grammar's own words sound as they do beside each other, or beside a pause. There is no room for
// that in the dictionary of the grammar.
TEST_F(CbMatcherTest, HearsWordsBesideTheirNeighbours) {
  const std::string letters = "abcdefghijklmnopqrstuvwxy";
  const Ref<AcMod> model = testing::LoadNeighbourModel(letters);
  // The loop is needed so that "now" and "call" can follow each other in one utterance.
  testing::GrammarData data = CommandGrammar(true, testing::GrammarData(model, "." + letters));
  const PhoneId pause = model->BorrowPhoneticTree().pausePhone;
  std::uint32_t word = 0;
  for (const std::string text : {"play", "now", "call"}) {
    std::vector<PhoneId> phones;
    // The phones of the letters are counted from 1: 'a' is 1 and 'p' is 16.
    for (const char letter : text) phones.push_back(static_cast<PhoneId>(letter - 'a' + 1));
    data.transcriptions->Set(
        ++word, MakeWordTranscription({TranscriptionType::Phones, {}, phones}, pause, *data.dict));
  }
  testing::FillUp(*data.dict, 6);  // the phones of "ana" and "bob"
  const std::vector<std::byte> stored =
      testing::StoreGrammar(std::move(data), testing::Form::Compiled);
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const Ref<ICtx> commands =
      MakeCtxFactory().Create(BlockStreamReader(OpenMemoryReader(stored, memory), memory), model);
  const authoring::GrammarSpec spec{.words = {{"anna", {"ana"}}, {"bob", {"bob"}}},
                                    .phrases = {"anna", "bob"}};
  // Matcher and plain guest are made of the same two words. "what" needs an answer of the host,
  // "who" doesn't.
  const auto matcher = testing::MakeMatcher(*authoring::MakeGrammar(model, spec), model);
  host_.Serve(*matcher);
  host_.matches = {{{"Anna", {"ana"}}}, {{"Bob", {"bob"}}}};
  commands->QueryInterface<ICtxHostSlots>()->AddGuest("what", matcher, false);
  commands->QueryInterface<ICtxHostSlots>()->AddGuest("who", authoring::MakeGrammar(model, spec),
                                                      false);
  // In the first utterance "call" follows "now" directly, in the second after a pause, so the same
  // words need other units at their edges.
  for (const char* const said : {"#play#ana#now call#bob#", "#play#bob#now#call#ana#"}) {
    SCOPED_TRACE(said);
    MatrixScores::Matrix matrix = testing::Say(*model, said);
    for (std::vector<Score>& row : matrix) {
      // The phone sounds a little like itself beside others, too.
      constexpr std::ptrdiff_t kFirst = 3, kNbrUnits = 16;
      // Units from 3 on come in blocks of 16. For unit 40, (40 - 3) % 16 is 5, so units 35 to 50
      // get the cost 60, and unit 40 then gets its 20 back. Lower units are left as they are.
      const std::ptrdiff_t unit = std::ranges::find(row, kGood) - row.begin();
      if (unit < kFirst) continue;
      std::fill_n(row.begin() + unit - (unit - kFirst) % kNbrUnits, kNbrUnits, Score{60});
      row[static_cast<std::size_t>(unit)] = kGood;
    }
    MatrixScores scores(matrix);
    const auto first = factory_.CreateDecoder(SetupFor(commands, scores));
    testing::Decode(*first, scores);
    const Ref<ICtx> prepared =
        factory_.CreateSecondPassBuilder(commands->GetKind())->Build(*first, 5, kNoFrame);
    ASSERT_TRUE(prepared);
    const auto second = factory_.CreateDecoder(SetupFor(prepared, scores));
    testing::Decode(*second, scores);
    const Ref<IResult> result =
        factory_.CreateResultBuilder(prepared->GetKind(), ResultType::NBest)
            ->Build(*second, 1, kNoFrame);
    NBestResult& heard = *result->As<NBestResult>();
    ASSERT_EQ(heard.GetNbrHypotheses(), 1u);
    heard.TransformHypotheses(*factory_.CreateHypInfo(*commands));
    std::string exact;
    for (const NBestItem& item : heard.BorrowHypothesis(0).items) {
      // A word is exact if all its frames cost kGood: 10 frames must make 200. One frame on
      // another unit of the block would make it 240, and the word would be left out though it was
      // recognised.
      if (item.score == kGood * (item.endFrame - item.beginFrame)) exact += *item.text + ' ';
    }
    EXPECT_NE(exact.find("play "), std::string::npos) << exact;
    // Both words must be exact and directly follow each other in the text.
    EXPECT_NE(exact.find("now call "), std::string::npos) << exact;
  }
}

// Each utterance brings new words, of new units.
TEST_F(CbMatcherTest, KeepsNothingOfFormerUtterances) {
  const auto commands =
      testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(), testing::Form::Words));
  const auto matcher = LoadMatcher();
  host_.Serve(*matcher);
  commands->QueryInterface<ICtxHostSlots>()->AddGuest("who", matcher, false);
  // The sizes and the reference count are taken once the matcher is in its slot, as that may
  // change them itself.
  const std::size_t nbrEntries = commands->BorrowHmmDict()->size();
  const std::size_t nbrOwnEntries = matcher->BorrowHmmDict()->size();
  const std::uint32_t nbrRefs = matcher->GetRefCount();
  for (int i = 0; i < 10000; ++i) {
    // The names run from 10000 to 19999, so each round brings a word and a pronunciation that the
    // matcher hasn't had before.
    const std::string name = std::to_string(10000 + i);
    host_.matches = {{{name, {name}}}, {{"other" + name, {"ab"}}}};
    host_.heard.clear();
    // One frame to a letter keeps the 10000 searches short.
    const Ref<ICtx> prepared = Prepare(*commands, "callab", 1);
    ASSERT_TRUE(prepared);
    // The list was cleared in this round, so one entry means that one utterance led to one
    // question.
    ASSERT_EQ(host_.heard.size(), 1u);
  }
  EXPECT_EQ(commands->BorrowHmmDict()->size(), nbrEntries);
  EXPECT_EQ(matcher->BorrowHmmDict()->size(), nbrOwnEntries);
  // The last prepared grammar is gone by now. A reference that is still held, or a matcher that
  // still counts as searched, would show that a round left something behind.
  EXPECT_EQ(matcher->GetRefCount(), nbrRefs);
  EXPECT_FALSE(matcher->IsSearched());
  // The host still has the matches of the last round, where i was 9999. The second of them is said
  // as "ab" and has no id, hence the 0.
  EXPECT_EQ(Recognise(*commands, ".call.ab."), "call/3 other19999/0 ");
}

// Two recognisers may have a matcher: the second one doesn't take the words away from the first.
TEST_F(CbMatcherTest, KeepsWordsThatSomebodyStillSearches) {
  const auto matcher = LoadMatcher();
  host_.Serve(*matcher);
  host_.matches = {{{"Anna", {"ana"}}}};
  // The matcher is searched by itself here, not in a slot. This grammar with "Anna" stays alive
  // while the next utterance asks the host again.
  const Ref<ICtx> prepared = Prepare(*matcher, ".ana.");
  host_.matches = {{{"Bob", {"bob"}}}};
  EXPECT_EQ(Recognise(*matcher, ".bob."), "Bob/0 ");
  // The older grammar must still have its own word, although the matcher has taken "Bob" since.
  EXPECT_EQ(Finish(*matcher, prepared, ".ana."), "Anna/0 ");
}

// What the first search found second best may have a part for the host, too.
TEST_F(CbMatcherTest, AsksAboutAsManySentencesAsTheMatcherWants) {
  const auto commands =
      testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(), testing::Form::Words));
  const auto matcher = LoadMatcher();
  host_.Serve(*matcher);
  auto* const slots = commands->QueryInterface<ICtxHostSlots>();
  slots->AddGuest("who", LoadNames(), false);
  slots->AddGuest("what", matcher, false);
  host_.matches = {{{"Anna", {"ana"}, 70}}};
  // The grammar wants the names of its slots in results.
  EXPECT_EQ(Recognise(*commands, ".call.zoe."), "call/3 who/4294967295 zoe/9 ");
  // The best sentence goes through "who" and has nothing for the host. The question comes from a
  // lower hypothesis, which heard the same sounds as "play", letters and "now", and its answer
  // doesn't displace the better sentence.
  EXPECT_THAT(host_.heard, ElementsAre("play [a l z o e ]now "));
  matcher->Config().SetParam(kNbrPathsToMatch, 1);
  EXPECT_EQ(Recognise(*commands, ".call.zoe."), "call/3 who/4294967295 zoe/9 ");
  // With one path, just the best sentence is looked at. It doesn't go through the matcher, so no
  // question is added to the one from before.
  EXPECT_EQ(host_.heard.size(), 1u);
  EXPECT_EQ(Recognise(*commands, ".play.ana.now."), "play/1 Anna/70 now/2 ");
  EXPECT_EQ(host_.heard.back(), "play [a n a ]now ");
}

// As do grammars without a matcher, in both searches.
TEST_F(CbMatcherTest, TellsTheSlotsOfOtherGrammarsToo) {
  const auto commands =
      testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(), testing::Form::Words));
  commands->QueryInterface<ICtxHostSlots>()->AddGuest("who", LoadNames(), false);
  ASSERT_EQ(commands->GetKind(), CTXKIND_FST);
  EXPECT_EQ(Recognise(*commands, ".call.zoe."), "call/3 who/4294967295 zoe/9 ");
  // The grammar is passed as its own second one, so this shows the result of a plain search,
  // without a builder in between.
  EXPECT_EQ(Finish(*commands, commands, ".call.zoe."), "call/3 who/4294967295 zoe/9 ");
}

// Hosts get the letters of the utterance, too; and without a second search they can be the result.
TEST_F(CbMatcherTest, FindsLettersBesideTheWords) {
  const auto commands =
      testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(), testing::Form::Words));
  const auto words =
      testing::LoadGrammar(testing::StoreGrammar(LetterGrammar(), testing::Form::Words));
  std::vector<PhoneId> letters;
  for (PhoneId letter = 1; letter <= 26; ++letter) letters.push_back(letter);
  // Phones 1 to 26 are those of 'a' to 'z'. With this list the matcher also finds letters for the
  // whole utterance, not just for its slot.
  const auto matcher = testing::MakeMatcher(*words, testing::LetterModel(), letters);
  host_.Serve(*matcher);
  commands->QueryInterface<ICtxHostSlots>()->AddGuest("who", matcher, false);
  host_.matches = {{{"Bob", {"bob"}, 70}}};
  EXPECT_EQ(Recognise(*commands, ".call.bob."), "call/3 Bob/70 ");
  // "call" gives one 'l': two equal letters in a row are one long sound in the scores.
  EXPECT_EQ(host_.spelled, "calbob");

  // Three cases: words as usual, letters in the place of the words, and a result of letters alone,
  // which has no hypotheses and therefore no text.
  for (const auto& [givesLetters, type, text] : {std::tuple(0u, ResultType::NBest, "call b o b"),
                                                 {1u, ResultType::NBest, "c a l b o b"},
                                                 {1u, ResultType::SpelledLetters, nullptr}}) {
    commands->Config().SetParam(kGivesSpelledLetters, givesLetters);
    // The builder below is asked for NBest each time. It is the matcher's parameter that turns the
    // last case into another type of result.
    matcher->Config().SetParam(ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(type));
    MatrixScores scores(Say(".call.bob."));
    const auto search = factory_.CreateDecoder(SetupFor(commands, scores));
    testing::Decode(*search, scores);
    const Ref<IResult> result =
        factory_.CreateResultBuilder(commands->GetKind(), ResultType::NBest)
            ->Build(*search, 3, kNoFrame);
    auto* const nBest = result->As<NBestResult>();
    EXPECT_EQ(result->As<SpelledLettersResult>() != nullptr, text == nullptr);
    ASSERT_EQ(nBest != nullptr, text != nullptr);
    // A result of letters has nothing to transform or to compare.
    if (nBest == nullptr) continue;
    nBest->TransformHypotheses(*factory_.CreateHypInfo(*commands));
    EXPECT_EQ(nBest->FetchHypothesisText(0), text);
  }
}

// A sentence may go through several slots: each is filled again from where it got its words.
TEST_F(CbMatcherTest, FillsAllSlotsOfASentence) {
  const auto commands =
      testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(true), testing::Form::Words));
  const auto matcher = LoadMatcher();
  host_.Serve(*matcher);
  auto* const slots = commands->QueryInterface<ICtxHostSlots>();
  const auto names = LoadNames();
  slots->AddGuest("who", names, false);
  slots->AddGuest("what", matcher, false);
  // Each question has an answer of its own.
  host_.onQuestion = [&] {
    host_.matches = {{{"Anna", {"ana"}, 70}}};
    // The host notes a question before this runs, so the size is 1 at the first question and 2 at
    // the second.
    if (host_.heard.size() == 2) host_.matches = {{{"Bob", {"bob"}, 71}}};
  };
  const std::string said = ".play.ana.now.call.zoe.play.bob.now.";
  const Ref<ICtx> prepared = Prepare(*commands, said);
  // One sentence leads to two questions, one for each pass through "what". The brackets tell the
  // host which part it is to fill. "zoe" comes from a plain guest and is asked about by nobody.
  EXPECT_THAT(host_.heard, ElementsAre("play [a n a ]now call zoe play b o b now ",
                                       "play a n a now call zoe play [b o b ]now "));
  // The prepared grammar goes through the network of the guest itself, so the guest counts as
  // searched as long as that grammar lives.
  EXPECT_TRUE(names->IsSearched()) << "nobody may change what the second search goes through";
  EXPECT_EQ(Finish(*commands, prepared, said),
            "play/1 Anna/70 now/2 call/3 zoe/9 play/1 Bob/71 now/2 ");
}

// A matcher may stand in a guest, or beside the grammar: its host is asked all the same.
TEST_F(CbMatcherTest, AsksMatchersInsideOfGuests) {
  for (const testing::Form form : {testing::Form::Words, testing::Form::Compiled}) {
    const auto commands = testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(), form));
    const auto inner = testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(), form));
    const auto matcher = LoadMatcher(form);
    host_.Serve(*matcher);
    // The host serves both rounds, so the questions of the first one have to go.
    host_.heard.clear();
    inner->QueryInterface<ICtxHostSlots>()->AddGuest("who", matcher, false);
    inner->QueryInterface<ICtxHostSlots>()->AddGuest("what", LoadNames(), false);
    commands->QueryInterface<ICtxHostSlots>()->AddGuest("who", LoadNames(), false);
    commands->QueryInterface<ICtxHostSlots>()->AddGuest("what", inner, false);
    // The matcher is two levels down, and the outer grammar must still become one that asks hosts.
    ASSERT_EQ(commands->GetKind(), CTXKIND_CBMATCHER);
    host_.matches = {{{"Anna", {"ana"}, 70}, {"digit", {}, 0, MatchRecord::Rule}}};
    EXPECT_EQ(Recognise(*commands, ".play.call.ana.2.now."),
              "play/1 what/4294967295 call/3 Anna/70 2/4294967295 now/2 ");
    // The spoken "2" is missing from the question, since the first search has no digits. It is
    // found in the second one, where the host's match refers to the rule.
    EXPECT_THAT(host_.heard, ElementsAre("play call [a n a ]now "));
  }

  const auto commands =
      testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(), testing::Form::Words));
  const auto inSlot = LoadMatcher();
  const auto beside = LoadMatcher();
  // Two hosts, so that it shows which matcher was asked.
  MatcherHost other;
  host_.Serve(*inSlot);
  other.Serve(*beside);
  host_.matches = {{{"Anna", {"ana"}, 70}}};
  other.matches = {{{"Bob", {"bob"}, 71}}};
  commands->QueryInterface<ICtxHostSlots>()->AddGuest("who", inSlot, false);
  commands->QueryInterface<ICtxGuestMerge>()->AddGuest(beside, 0);
  // "bob" fits no command, so it can only come from the matcher beside the grammar, whose question
  // has no words around the brackets.
  EXPECT_EQ(Recognise(*commands, ".bob."), "Bob/71 ");
  EXPECT_THAT(other.heard, ElementsAre("[b o b ]"));
  EXPECT_EQ(Recognise(*commands, ".call.ana."), "call/3 Anna/70 ");
}

// A matcher may come into a slot, and leave it, when there are others beside the grammar.
TEST_F(CbMatcherTest, ComesBackWithGrammarsThatHaveOthersBesideThem) {
  const auto make = [] {
    return testing::LoadGrammar(testing::StoreGrammar(CommandGrammar(), testing::Form::Compiled));
  };
  const auto matcher = testing::MakeMatcher(*LoadNames(), testing::LetterModel());
  // Either a plain guest is beside the grammar when the matcher comes, or the matcher leaves the
  // slot again. In the second case it remains only through the other grammar beside this one,
  // which must be enough to keep the kind.
  for (const bool leaves : {false, true}) {
    const auto commands = make();
    auto& slots = *commands->QueryInterface<ICtxHostSlots>();
    auto& merge = *commands->QueryInterface<ICtxGuestMerge>();
    if (leaves) {
      const auto other = make();
      other->QueryInterface<ICtxHostSlots>()->AddGuest("who", matcher, false);
      slots.AddGuest("who", matcher, false);
      merge.AddGuest(other, ICtxGuestMerge::kStoredGuests);
      slots.RemoveGuest("who");
    } else {
      merge.AddGuest(LoadNames(), ICtxGuestMerge::kStoredGuests);
      slots.AddGuest("who", matcher, false);
    }
    const std::vector<std::byte> saved = testing::SaveGrammar(*commands);
    MemoryResource* const memory = std::pmr::new_delete_resource();
    const Ref<ICtx> loaded = MakeCtxFactory().Create(
        BlockStreamReader(OpenMemoryReader(saved, memory), memory), testing::LetterModel());
    EXPECT_EQ(loaded->GetKind(), CTXKIND_CBMATCHER);
    // Saving and loading must keep the phrases as well as the kind.
    EXPECT_EQ(testing::PhrasesOf(*loaded), testing::PhrasesOf(*commands));
    // Others must fit what is there.
    EXPECT_THROW(loaded->QueryInterface<ICtxGuestMerge>()->AddGuest(LoadNames(), 0), DataError);
  }
}

// The network is compiled anew then, and rules must still be found in it.
TEST_F(CbMatcherTest, KeepsItsRulesWhenWordsCostSomethingElse) {
  const auto matcher = LoadMatcher();
  host_.Serve(*matcher);
  host_.matches = {{{"digit", {}, 0, MatchRecord::Rule}}};
  const std::string before = Recognise(*matcher, ".2.");
  // The value is checked before it serves for comparison; otherwise two empty results would count
  // as equal.
  EXPECT_EQ(before, "2/4294967295 ");
  matcher->Config().SetParam(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY, 50);
  EXPECT_EQ(Recognise(*matcher, ".2."), before);
}

// A second search may know less of a word than the first one, whose result the grammar keeps.
TEST_F(CbMatcherTest, CompletesWordsFromTheFirstResult) {
  const auto matcher = LoadMatcher();
  const auto word = [](std::uint32_t label, std::vector<std::uint16_t> states,
                       std::vector<std::uint16_t> units) {
    NBestItem item;
    item.label = label;
    item.states = std::move(states);
    item.units = std::move(units);
    return item;
  };
  NBestHypothesis first;
  first.items = {word(7, {}, {}), word(1, {5, 5}, {2}), word(2, {}, {3})};
  // The second result has no tag, so words are compared without it: 7, 1, 2 in the first must
  // still match 1, 2.
  first.items[0].kind = ItemKind::Tag;
  const auto stored = NewRef<NBestResult>(1, Ref<ICtx>());
  ASSERT_TRUE(stored->AddHypothesis(first));
  matcher->SetResult(stored);
  // With 2 the words are those of the first result, and word 1 gets its two states and one unit
  // from there. With 3 the sentences differ, so nothing may be copied, not even for the word they
  // share.
  for (const std::uint32_t last : {2u, 3u}) {
    NBestHypothesis second;
    second.items = {word(1, {}, {}), word(last, {}, {4})};
    factory_.CreateHypInfo(*matcher)->Transform(second);
    const bool isSame = last == 2;
    EXPECT_EQ(second.items[0].states.size(), isSame ? 2u : 0u);
    EXPECT_EQ(second.items[0].units.size(), isSame ? 1u : 0u);
    // What the second search does know stays: the unit is 4, though the first result has 3.
    EXPECT_THAT(second.items[1].units, ElementsAre(4));
  }
}

}  // namespace
}  // namespace tessal
