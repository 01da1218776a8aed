/*
 * Checks matcher contexts by what callers can see: how they are stored and read back, which
 * streams they refuse, the states they pass through and when the host's data is released. Store
 * writes a grammar, mostly that of OneWord, and an optional list of letters into a stream, and
 * Load makes a context of it through a factory. Tests of saving send a loaded context through
 * ArchiveToBytes and Load once more and compare what comes out.
 */
#include "tessal/search/matcher/cb_matcher_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/phrases.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

// Two states joined by a single arc, so "yes" is all that can be said.
testing::GrammarData OneWord() {
  testing::GrammarData data;
  data.fst.AddState(0, fst::FSTFlagStateIsTagged);
  data.fst.AddState(1, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
  data.fst.SetInitialState(0);
  data.AddWord("?");
  data.AddWordArc(0, data.AddWord("yes", 5), 1);
  data.extInfo->AddRule2(0x40000001, "answer", 0);
  return data;
}

// `letters`: what the section of the letters has; empty: there is none.
std::vector<std::byte> Store(IArchivable& grammar, std::vector<std::uint16_t> letters) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  writer.SetStreamType(kCbMatcherCtxStream, 0x20000);
  grammar.Archive(writer);
  // The first value counts the letters behind it: {3, 2, 7, 5} holds 2, 7 and 5. So {0} stores a
  // list without letters, which is not the same as having no section.
  if (!letters.empty()) writer.WriteSection(0x3e074ead, 0x10000, std::as_bytes(std::span(letters)));
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

// Stores the data as a grammar and loads that, which gives the IArchivable that the other overload
// writes.
std::vector<std::byte> Store(testing::GrammarData data, std::vector<std::uint16_t> letters) {
  const auto stored = testing::StoreGrammar(std::move(data), testing::Form::Words);
  return Store(*testing::LoadGrammar(stored), std::move(letters));
}

Ref<CbMatcherContext> Load(std::span<const std::byte> stored,
                           const Ref<AcMod>& model = testing::LetterModel()) {
  CtxFactory factory;
  AddCbMatcherContext(factory);
  const Ref<ICtx> loaded =
      factory.Create(BlockStreamReader(OpenMemoryReader(stored, kMemory), kMemory), model);
  // The downcast is unchecked and relies on AddCbMatcherContext being all that was registered with
  // this factory. The new reference is made while `loaded` still holds the context.
  return Ref<CbMatcherContext>(static_cast<CbMatcherContext*>(loaded.get()));
}

TEST(CbMatcherContext, ComesBackFromItsStream) {
  const auto matcher = Load(Store(OneWord(), {3, 2, 7, 5}));
  EXPECT_THAT(matcher->BorrowUnitList(), ElementsAre(2, 7, 5));
  // One parameter is changed and the other left alone, so the copy has to keep the 4 and still
  // give 5 for kNbrPathsToMatch.
  matcher->Config().SetParam(kNbrMatchedPaths, 4);
  const auto again = Load(authoring::ArchiveToBytes(*matcher));
  EXPECT_THAT(again->BorrowUnitList(), ElementsAre(2, 7, 5));
  EXPECT_EQ(again->Config().GetParam(kNbrMatchedPaths), 4u);
  EXPECT_EQ(again->Config().GetParam(kNbrPathsToMatch), 5u);
  EXPECT_EQ(testing::PhrasesOf(*again), testing::PhrasesOf(*matcher));
  again->Config().ResetAllParamsToFactorySetting();
  EXPECT_EQ(again->Config().GetParam(ZR_CTX_PRIVPARAM_RESULTTYPE),
            static_cast<ParamValue>(ResultType::SpelledLetters));
}

// Its file may name some, or none, or leave them to the model.
TEST(CbMatcherContext, HasTheSameLettersHoweverOftenItIsStored) {
  authoring::ModelSpec spec;
  // Phones are numbered by their place here: "#" is 0, so the letters 1, 2 and 3 are a, b and c.
  spec.phones = {"#", "a", "b", "c"};
  spec.letterPhones = {1, 2, 3};
  const authoring::RandomMixtures mixtures(1, 4, 1, spec.featureDim);
  mixtures.FillIn(spec);
  const Ref<AcMod> model = authoring::LoadModel(spec);
  const auto grammar =
      authoring::MakeGrammar(model, {.words = {{"word", {"ab"}}}, .phrases = {"word"}});
  // Each pair has the stored section and the letters expected from it. {2, 3, 1} is a count of
  // two, then 3 and 1, in that order; without a section all three letters of the model are
  // expected.
  const std::pair<std::vector<std::uint16_t>, std::vector<PhoneId>> cases[] = {
      {{2, 3, 1}, {3, 1}}, {{0}, {}}, {{}, {1, 2, 3}}};
  for (const auto& [section, letters] : cases) {
    const auto stored = Store(*grammar, section);
    // The context in between is loaded with the model and without one. Even without, saving must
    // not turn "left to the model" into an empty list, or the last load would give no letters
    // instead of 1, 2, 3.
    for (const Ref<AcMod>& meanwhile : {model, Ref<AcMod>()}) {
      const auto again = authoring::ArchiveToBytes(*Load(stored, meanwhile));
      EXPECT_THAT(Load(again, model)->BorrowUnitList(), ::testing::ElementsAreArray(letters));
    }
  }
}

TEST(CbMatcherContext, RefusesWhatItCantUse) {
  testing::GrammarData withSlot = OneWord();
  withSlot.extInfo->AddSlot(0x40000002, "slot", std::vector<ExtInfo::SlotEntry>{{0, 1, 0}});
  // In the first two rows the count disagrees with what follows: three announced but two there,
  // then one announced but two there.
  const struct {
    std::vector<std::byte> stored;
    const char* message;
  } cases[] = {
      {Store(OneWord(), {3, 2, 7}), "Invalid context file"},
      {Store(OneWord(), {1, 2, 7}), "Invalid context file"},
      {Store(OneWord(), {1, 5000}), "Invalid context file"},  // no such phone
      {Store(std::move(withSlot), {}), "Context should not contain slots"},
  };
  for (const auto& c : cases) {
    try {
      Load(c.stored);
      ADD_FAILURE() << c.message;
    } catch (const DataError& error) {
      // The text is compared as well as the type, so a stream refused for another reason fails the
      // test.
      EXPECT_STREQ(error.what(), c.message);
    }
  }
}

// Every cut stream is refused. One that is otherwise damaged is too, or gives a grammar that can be
// read, saved and loaded again.
TEST(CbMatcherContext, SurvivesDamage) {
  const std::vector<std::byte> stored = Store(OneWord(), {2, 2, 7});
  int nbrLoaded = 0;
  for (std::size_t i = 0; i < stored.size(); ++i) {
    // The prefixes run from no bytes at all to all but the last one; the whole stream is never
    // among them.
    EXPECT_THROW(Load(std::span(stored).first(i)), Error) << i;
    std::vector<std::byte> damaged = stored;
    // Flips two bits, so the byte always changes: 0x02 becomes 0x43.
    damaged[i] ^= std::byte{0x41};
    Ref<CbMatcherContext> matcher;
    try {
      matcher = Load(damaged);
    } catch (const Error&) {
      continue;
    }
    // Outside the try block on purpose: once a damaged stream has been accepted, a failure to save
    // or reload it is an error of the test.
    EXPECT_NO_THROW(Load(authoring::ArchiveToBytes(*matcher))) << i;
    ++nbrLoaded;
    try {
      // Damage may leave a grammar with very many phrases, hence the limits. These two kinds of
      // exception are accepted; another kind would fail the test.
      testing::PhrasesOf(*matcher, 20, 1000);
    } catch (const Error&) {
    } catch (const std::runtime_error&) {  // too many phrases
    }
  }
  // Without this the test would also pass if each damaged stream were refused and nothing after
  // the first try block ever ran.
  EXPECT_GT(nbrLoaded, 100);
}

// A context made directly from a model and letters has no grammar, so whatever needs one throws
// StateError.
TEST(CbMatcherContext, MayHaveLettersAlone) {
  const auto letters = NewRef<CbMatcherContext>(testing::LetterModel(), std::vector<PhoneId>{2, 7});
  EXPECT_THAT(letters->BorrowUnitList(), ElementsAre(2, 7));
  EXPECT_THROW(letters->FetchSearchFst(), StateError);
  EXPECT_THROW(authoring::ArchiveToBytes(*letters), StateError);
}

TEST(CbMatcherContext, TellsWhatCanBeDoneWithIt) {
  const auto matcher = Load(Store(OneWord(), {}));
  EXPECT_EQ(matcher->GetState(), CBMATCHER_STATE_READY);
  EXPECT_THROW(matcher->CommitUpdate(), StateError);
  EXPECT_THROW(matcher->UnloadFromRecognizer(), StateError);
  // Updates nest: after two begins and one commit one is still open, so the state stays UPDATE.
  // Loading is possible in that state, and unloading returns to it; the second commit then leads
  // to READY.
  matcher->BeginUpdate();
  matcher->BeginUpdate();
  matcher->CommitUpdate();
  EXPECT_EQ(matcher->GetState(), CBMATCHER_STATE_UPDATE);
  matcher->LoadOnRecognizer();
  EXPECT_EQ(matcher->GetState(), CBMATCHER_STATE_LOADED);
  EXPECT_THROW(matcher->LoadOnRecognizer(), StateError);
  EXPECT_THROW(matcher->BeginUpdate(), StateError);
  EXPECT_THROW(matcher->CommitUpdate(), StateError);
  matcher->UnloadFromRecognizer();
  EXPECT_EQ(matcher->GetState(), CBMATCHER_STATE_UPDATE);
  matcher->CommitUpdate();
  EXPECT_EQ(matcher->GetState(), CBMATCHER_STATE_READY);
}

// Does nothing and answers 0 everywhere. `pfunused` stays null, and SetCallbacks accepts that.
constexpr CbMatcherCallbacks kHost = {
    .pfgiveresults = [](void*, NBestResult*, IResult*, const LatticePath*,
                        const MatchGroup*) -> std::uint32_t { return 0; },
    .pfborrowmatcherresult = [](void*, const MatchRecord**, std::size_t*) -> std::uint32_t {
      return 0;
    },
    .pfadvance = [](void*, std::uint32_t*) -> std::uint32_t { return 0; },
    .pffinished = [](void*) -> std::uint32_t { return 0; },
    .pfunused = {},
    .pfhasnextresult = [](void*, std::uint32_t*) -> std::uint32_t { return 0; },
    .pfnextresult = [](void*) -> std::uint32_t { return 0; }};

TEST(CbMatcherContext, GivesTheHostsDataBack) {
  int nbrReleased = 0;
  const auto release = [](void* user) { ++*static_cast<int*>(user); };
  {
    const auto matcher = Load(Store(OneWord(), {}));
    matcher->SetCallbacks(kHost, &nbrReleased, release);
    EXPECT_EQ(nbrReleased, 0);
    // Replacing the callbacks releases the earlier data even though the pointer is the same; the
    // end of the matcher releases the second.
    matcher->SetCallbacks(kHost, &nbrReleased, release);
    EXPECT_EQ(nbrReleased, 1);
  }
  EXPECT_EQ(nbrReleased, 2);
}

TEST(CbMatcherContext, NeedsAllFunctionsOfTheHost) {
  const auto matcher = Load(Store(OneWord(), {}));
  // Six complete copies, each of which then loses a different function, so every refusal is due to
  // that one alone.
  CbMatcherCallbacks hosts[6] = {kHost, kHost, kHost, kHost, kHost, kHost};
  hosts[0].pfgiveresults = nullptr;
  hosts[1].pfborrowmatcherresult = nullptr;
  hosts[2].pfadvance = nullptr;
  hosts[3].pffinished = nullptr;
  hosts[4].pfhasnextresult = nullptr;
  hosts[5].pfnextresult = nullptr;
  int nbrReleased = 0;
  for (const CbMatcherCallbacks& host : hosts) {
    const auto release = [](void* user) { ++*static_cast<int*>(user); };
    EXPECT_THROW(matcher->SetCallbacks(host, &nbrReleased, release), ArgError) << &host - hosts;
  }
  EXPECT_EQ(nbrReleased, 0) << "still the host's";
}

}  // namespace
}  // namespace tessal
