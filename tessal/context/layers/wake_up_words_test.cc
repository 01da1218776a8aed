/*
 * Tests grammars of wake-up words through LayeredFstContext, mostly by listing the phrases that
 * they accept. Make() and Add() build a grammar, and Spoken() writes each phrase as its sounds,
 * with the results in brackets, for the tests to compare. They share one small model, but for the
 * last test, which needs one without a unit for speech. The two tests at the end put
 * CtxLayerUnitExpansion on top of such a grammar.
 */
#include "tessal/context/layers/wake_up_words.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory_resource>
#include <new>
#include <set>

#include "tessal/authoring/model_builder.h"
#include "tessal/context/layered_fst_context.h"
#include "tessal/context/layers/fst_cache.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/context/layers/unit_expansion.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/phrases.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;
using ::testing::UnorderedElementsAre;

// The order counts: Spoken() finds the name of a unit by its distance from the first one, and
// BadPhrasesChangeNothing writes numbers with the first four.
const std::vector<std::string> kPhones = {"a", "b", "c", "d", "...", "#"};

// Made once and then shared. The rule for " # ... # " leaves a single unit for speech between
// pauses, without which CtxLayerUnitExpansion would throw.
const Ref<AcMod>& Model() {
  static const Ref<AcMod> model = [] {
    authoring::ModelSpec spec;
    spec.phones = kPhones;
    spec.rules = {{" . ", " "}, {" # ... # ", " ... "}};
    const authoring::RandomMixtures mixtures(1, static_cast<std::uint32_t>(kPhones.size()), 1,
                                             spec.featureDim);
    mixtures.FillIn(spec);
    return authoring::LoadModel(spec);
  }();
  return model;
}

// The sounds of each phrase, as phones, and in brackets what results hear of it.
std::set<std::string> Spoken(ICtx& ctx) {
  const UnitId first = Model()->BorrowPhoneticTree().LookupTreeUnit(0, 0);
  std::set<std::string> phrases;
  for (const testing::Phrase& phrase : testing::PhrasesOf(ctx)) {
    std::string text;
    for (const std::uint16_t unit : phrase.units) text += kPhones[unit - first];
    text += " (";
    for (const std::string& word : phrase.words) text += word + " ";
    // Each word brings a blank behind it; the last blank becomes the bracket.
    text.back() = ')';
    phrases.insert(text);
  }
  return phrases;
}

Ref<LayeredFstContext> Make(WuwType type, std::optional<std::string> slot = std::nullopt,
                            std::optional<std::string> base = std::nullopt) {
  return NewRef<LayeredFstContext>(Model(), type, slot, base);
}

// The list only points into the vector, which lives until the call is over. An empty list isn't
// the null pointer that completes a grammar with spellings.
void Add(ICtx& ctx, std::vector<std::string_view> phrases, std::string_view spellings = {}) {
  const WuwPhrases list{phrases, spellings};
  ctx.QueryInterface<ICtxWuw>()->AddWords(&list);
}

// In "#d#d##a" the first two marks vanish and "##" leaves one "#", so a single word "dd#a"
// remains. Without spellings the first call completes the grammar, so the second is refused.
TEST(WakeUpWordsTest, PhrasesAreSpokenBetweenTags) {
  const auto ctx = Make({});
  EXPECT_EQ(ctx->GetState(), kCtxStateUnbuilt);
  Add(*ctx, {"a.b_c", "#d#d##a"});  // of the two marks in a row the second one is said
  EXPECT_EQ(ctx->GetState(), kCtxStateReady);
  EXPECT_THAT(Spoken(*ctx), UnorderedElementsAre("abc (<wuw#wuw> <wuw#WUW> wuw_X wuw_X <wuw#WUW>)",
                                                 "dd#a (<wuw#wuw> <wuw#WUW> wuw_X <wuw#WUW>)"));
  EXPECT_THROW(Add(*ctx, {"a"}), StateError);
  EXPECT_EQ(ctx->Config().GetParam(ZR_CTX_PARAM_MAXACTIVE), 100u);
  EXPECT_EQ(ctx->Config().GetParam(GATE_CTXPARAM_TAGSCORE), 4500u);
  EXPECT_EQ(ctx->Config().GetParam(kWuwType), 0x101u);
}

// One part after the other is replaced by any speech, also inside words.
TEST(WakeUpWordsTest, KeywordsAreWhatIsNearlySaid) {
  const auto ctx = Make({WuwType::Alone, true, false}, std::nullopt, "my");
  // The parts are "a", "b_" and "c", so there are three keywords. They go from state 9 straight to
  // 4, past the tags, and therefore show no <my#WUW>.
  Add(*ctx, {"a.b_c"});
  EXPECT_THAT(Spoken(*ctx),
              UnorderedElementsAre("abc (<my#wuw> <my#WUW> wuw_X wuw_X <my#WUW>)",
                                   "...bc (<my#akw> akw_X akw_X)", "a...c (<my#akw> akw_X akw_X)",
                                   "ab... (<my#akw> akw_X akw_X)"));
  // Results call the grammar by its first rule.
  EXPECT_EQ(ctx->BorrowExtInfoLookup()->GetRuleName(0), "my#wuw");
}

// State 4 is final for BeforePause, so "a" is accepted with and without the boundary word. For
// BeforePhrase it isn't, so the host has no phrase at all until a guest fills the slot.
TEST(WakeUpWordsTest, SomethingMayFollow) {
  const auto before = Make({WuwType::BeforePause, false, false});
  Add(*before, {"a"});
  EXPECT_THAT(Spoken(*before),
              UnorderedElementsAre("a (<wuw#wuw> <wuw#WUW> wuw_X <wuw#WUW>)",
                                   "a# (<wuw#wuw> <wuw#WUW> wuw_X <wuw#WUW> <...>)"));

  EXPECT_THROW(Make({WuwType::BeforePhrase, false, false}), ArgError);
  const auto host = Make({WuwType::BeforePhrase, false, false}, "command");
  Add(*host, {"a"});
  EXPECT_THAT(Spoken(*host), ElementsAre());
  const auto command = Make({});
  Add(*command, {"b"});
  host->QueryInterface<ICtxHostSlots>()->AddGuest("wuw#command", command, false);
  EXPECT_THAT(Spoken(*host), ElementsAre("ab (<wuw#wuw> <wuw#GC> wuw_X <wuw#GC> <wuw#command> "
                                         "<wuw#wuw> <wuw#WUW> wuw_X <wuw#WUW>)"));
}

// Only the null pointer completes the grammar; the empty list before it adds nothing. "Ce" is one
// spelling for two words, so the second is still called "wuw_X".
TEST(WakeUpWordsTest, SpellingsComeInSeveralCalls) {
  const auto ctx = Make({WuwType::Alone, false, true});
  Add(*ctx, {"a_b"}, std::string_view("Ah Be\0 x", 8));  // the size of a buffer, not of the text
  EXPECT_EQ(ctx->GetState(), kCtxStateUnbuilt);
  Add(*ctx, {"c_d"}, "Ce");
  Add(*ctx, {});
  ctx->QueryInterface<ICtxWuw>()->AddWords(nullptr);
  EXPECT_EQ(ctx->GetState(), kCtxStateReady);
  EXPECT_THAT(Spoken(*ctx), UnorderedElementsAre("ab (<wuw#wuw> <wuw#WUW> Ah Be <wuw#WUW>)",
                                                 "cd (<wuw#wuw> <wuw#WUW> Ce wuw_X <wuw#WUW>)"));
}

// The words of a guest have numbers behind those of the host, which become more.
TEST(WakeUpWordsTest, GuestsKeepTheirNumbersWhileSpellingsCome) {
  const auto host = Make({WuwType::BeforePhrase, false, true}, "command");
  const auto command = Make({});
  Add(*command, {"b"});
  host->QueryInterface<ICtxHostSlots>()->AddGuest("wuw#command", command, false);
  // Each round adds the same phrase under a new name and reads the names of all rounds again: the
  // word of round n must stay at number 2 + n.
  for (std::uint32_t nbrWords = 0; nbrWords != 50; ++nbrWords) {
    Add(*host, {"a"}, "Word" + std::to_string(nbrWords));
    for (std::uint32_t i = 0; i <= nbrWords; ++i) {
      ASSERT_EQ(host->FetchString(2 + i), "Word" + std::to_string(i)) << nbrWords;
    }
  }
}

// The column `word` is checked against TAGSCORE and `keyword` against WORDSCORE, as SetParams()
// assigns them. All kinds are given a slot name, but only BeforePhrase uses it.
TEST(WakeUpWordsTest, EachKindHasItsThresholds) {
  const struct {
    WuwType type;
    ParamValue word, keyword, maxActive;
  } kCases[] = {{{WuwType::Alone, false, false}, 4500, 1000, 100},
                {{WuwType::Alone, true, false}, 4300, 500, 100},
                {{WuwType::BeforePause, false, false}, 4800, 0, 100},
                {{WuwType::BeforePhrase, false, false}, 4080, 0, 5000}};
  for (const auto& c : kCases) {
    const auto ctx = Make(c.type, "command");
    const IConfig& config = ctx->Config();
    EXPECT_EQ(config.GetParam(GATE_CTXPARAM_TAGSCORE), c.word);
    EXPECT_EQ(config.GetParam(GATE_CTXPARAM_WORDSCORE), c.keyword);
    EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_MAXACTIVE), c.maxActive);
    EXPECT_EQ(config.GetParam(kCountsBoundaryUnit), 1u);
  }
}

std::vector<std::byte> Save(ICtx& ctx) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource());
  ctx.QueryInterface<IArchivable>()->Archive(writer);
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

TEST(WakeUpWordsTest, SavedOnesComeBack) {
  const auto ctx = Make({WuwType::Alone, true, false});
  Add(*ctx, {"a.b_c", "d"});
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const auto saved = Save(*ctx);
  CtxFactory factory;
  AddLayeredFstContext(factory);
  const BlockStreamReader stream(OpenMemoryReader(saved, memory), memory);
  const Ref<ICtx> loaded = factory.Create(stream, Model());
  EXPECT_EQ(testing::PhrasesOf(*loaded), testing::PhrasesOf(*ctx));
  // Alone is 1 in the lowest byte, and keywords are 2 in the next: the type comes back as a
  // parameter.
  EXPECT_EQ(loaded->Config().GetParam(kWuwType), 0x201u);

  // A reset brings back what they were made with, and no more.
  for (ICtx* const grammar : {static_cast<ICtx*>(ctx.get()), loaded.get()}) {
    IConfig& config = grammar->Config();
    config.SetParam(ZR_CTX_PARAM_TSILENCE_FX, 1000);
    config.ResetAllParamsToFactorySetting();
    EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_TSILENCE_FX), 400u);
    EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_MAXDURATION), 800u);
  }
  EXPECT_NE(ctx->QueryInterface<IArchivable>(), nullptr);
}

TEST(WakeUpWordsTest, BadPhrasesChangeNothing) {
  const auto ctx = Make({});
  const std::uint32_t nbrWords = ctx->GetNbrStrings();
  // "a_x" has a word that the model can't speak, the others have no words. A good phrase stands
  // before each, so it is also tested that none is added when one fails.
  for (const std::string_view bad : {"a_x", "", "_", "#"}) {
    EXPECT_THROW(Add(*ctx, {"a", bad}), ArgError) << bad;
  }
  // Without spellings an empty list is refused at once. With them it is taken, but the null
  // pointer is then refused, since there is still no phrase.
  for (const bool hasSpellings : {false, true}) {
    const auto silent = Make({WuwType::Alone, false, hasSpellings});
    if (hasSpellings) {
      Add(*silent, {});
    } else {
      EXPECT_THROW(Add(*silent, {}), ArgError);
    }
    EXPECT_THROW(silent->QueryInterface<ICtxWuw>()->AddWords(nullptr), ArgError);
    EXPECT_FALSE(silent->IsUsable());
    EXPECT_THROW(silent->FetchSearchFst(), StateError);
  }
  EXPECT_EQ(ctx->GetState(), kCtxStateUnbuilt);
  // With it the grammar would have a factor, but nothing from which that counts.
  EXPECT_THROW(ctx->Config().SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, 2), NotSupportedError);
  // Far more words than any table that was made in advance.
  std::vector<std::string> texts;
  for (int i = 0; i < 6000; ++i) {
    std::string text;
    // Writes i in base 4, lowest digit first, with the letters a to d: 6 gives "cb", and the text
    // is "acb". The last digit is never 0, so all texts differ.
    for (int digit = i; digit != 0; digit /= 4) text += kPhones[digit % 4];
    texts.push_back("a" + text);
  }
  Add(*ctx, {texts.begin(), texts.end()});
  // Exactly 6000 more: the refused calls above have left no words behind, and each word counts,
  // though all are called "wuw_X".
  EXPECT_EQ(ctx->GetNbrStrings(), nbrWords + 6000);
  EXPECT_EQ(testing::PhrasesOf(*ctx).size(), 6000u);
  // In turn: kind 0 twice, kind 4, keywords before a pause, variant 3, and a highest byte that
  // isn't 0.
  for (const std::uint32_t word : {0x0u, 0x100u, 0x104u, 0x202u, 0x301u, 0x1000101u}) {
    EXPECT_THROW(WuwType::FromWord(word), ArgError) << word;
  }
}

// The same phrases come again when there is memory, and nothing shows that they came before.
TEST(WakeUpWordsTest, NothingIsAddedWhenMemoryRunsOut) {
  // If making a grammar doesn't raise the count, allocations aren't watched, and the loop below
  // couldn't make them fail.
  const std::size_t before = testing::GlobalAllocations();
  const auto command = Make({});
  if (testing::GlobalAllocations() == before) GTEST_SKIP() << "Allocations aren't counted here";
  Add(*command, {"b"});
  for (const WuwType& type : {WuwType{WuwType::Alone, false, false},
                              {WuwType::Alone, true, false},
                              {WuwType::BeforePhrase, false, true}}) {
    SCOPED_TRACE(type.ToWord());
    const auto make = [&] {
      const auto ctx = Make(type, "command");
      if (!type.hasSpellings) return ctx;
      // With a first phrase and a guest there is something that a failure could damage.
      Add(*ctx, {"a_b"}, "Ah");
      ctx->QueryInterface<ICtxHostSlots>()->AddGuest("wuw#command", command, false);
      return ctx;
    };
    const auto complete = [&](ICtx& ctx) {
      if (type.hasSpellings) ctx.QueryInterface<ICtxWuw>()->AddWords(nullptr);
      return Spoken(ctx);
    };
    std::set<std::string> expected;
    std::vector<std::byte> expectedBytes;
    {
      const auto ctx = make();
      Add(*ctx, {"c.d_a", "d"}, "Ce");
      expected = complete(*ctx);
      expectedBytes = Save(*ctx);
    }
    const auto ctx = make();
    const std::uint32_t nbrStrings = ctx->GetNbrStrings();
    bool hasFailed = true;
    // Lets the call fail one allocation later each time, until it gets through. Before each try
    // the state, the number of strings and the guest must be as at the start. These checks come
    // before FailGlobalAfter(), since they may allocate, too.
    for (std::size_t i = 0; hasFailed; ++i) {
      ASSERT_EQ(ctx->GetState(), kCtxStateUnbuilt) << i;
      ASSERT_EQ(ctx->GetNbrStrings(), nbrStrings) << i;
      ASSERT_EQ(ctx->Contains(*command), type.hasSpellings) << i;
      testing::FailGlobalAfter(i);
      try {
        Add(*ctx, {"c.d_a", "d"}, "Ce");
        hasFailed = false;
      } catch (const std::bad_alloc&) {
      }
      // Lifts the limit after success and failure alike, before anything else allocates.
      testing::FailGlobalAfter(SIZE_MAX);
    }
    EXPECT_EQ(complete(*ctx), expected);
    // The bytes would also show leftovers that don't change what is spoken.
    EXPECT_EQ(Save(*ctx), expectedBytes);
  }
}

// In turn: 2 parts are too few; 3 parts are just enough; 4 parts are best; four phrases are more
// than the 3 words of the longest; 8 parts are too many.
TEST(WakeUpWordsTest, RatesPhrasesByTheirParts) {
  const auto ctx = Make({});
  const struct {
    std::vector<std::string_view> phrases;
    std::uint32_t rating;
  } kCases[] = {{{"a_b"}, 10},
                {{"a_b_c", "a_b_d", "b_c_d"}, 5},
                {{"a.b_c.d"}, 0},
                {{"a_b_c", "a_b_c", "a_b_c", "a_b_c"}, 10},
                {{"a.b.c.d.a.b.c.d"}, 10}};
  for (const auto& c : kCases) {
    const WuwPhrases list{c.phrases, {}};
    EXPECT_EQ(ctx->QueryInterface<ICtxWuw>()->RateWords(list), c.rating) << c.phrases[0];
  }
}

// A context that has the two layers of grammars which are searched again, on top of all others.
class SearchedAgain final : public LayeredFstContext {
 public:
  // top() is asked again for the second layer, which so stands on the first. The pointer is taken
  // before the layer is moved into the context, which then owns it.
  SearchedAgain()
      : LayeredFstContext(Model(), {WuwType::BeforePhrase, false, false}, "command", std::nullopt) {
    AddLayer(std::make_unique<CtxLayerFstCache>(top(), true));
    auto expansion = std::make_unique<CtxLayerUnitExpansion>(top(), *Model());
    expansion_ = expansion.get();
    AddLayer(std::move(expansion));
  }
  CtxLayerUnitExpansion& expansion() { return *expansion_; }

 private:
  CtxLayerUnitExpansion* expansion_;
};

TEST(SearchedAgainTest, AnySpeechStandsInSlots) {
  const auto ctx = NewRef<SearchedAgain>();
  Add(*ctx, {"a_b"});
  EXPECT_THAT(Spoken(*ctx), ElementsAre());
  // 0x40000004 is the label that the grammar gives its slot. The other one stands nowhere in it,
  // and must do no harm.
  ctx->expansion().SetSlotIds({0x40000004, 0x40000009});
  // It may go on for as long as one likes.
  EXPECT_THAT(
      Spoken(*ctx),
      ::testing::AllOf(::testing::Contains("ab... (<wuw#wuw> <wuw#GC> wuw_X wuw_X <wuw#GC>)"),
                       ::testing::Each(::testing::StartsWith("ab..."))));

  // The grammar behind it says words.
  const auto syntax = ctx->QueryInterface<ICtxSyntaxFstCache>()->FetchFst();
  // The cache lies below the expansion and still has the words themselves: 2 and 3 are the numbers
  // of the two words of "a_b". Tags are left out by their bit.
  std::set<fst::Label> words;
  for (const fst::FSTPath& path : fst::ListPaths(*syntax.fst, 8)) {
    for (const fst::Label label : path.input) {
      if (fst::IsWordLabel(label) && (label & fst::kLabelTagBit) == 0) words.insert(label);
    }
  }
  EXPECT_THAT(words, ElementsAre(2, 3));
  // With no slots to replace, the slot counts as empty again, and nothing can be said.
  ctx->expansion().SetSlotIds({});
  EXPECT_THAT(Spoken(*ctx), ElementsAre());
}

// The model has no unit for speech.
class NeverSearchedAgain final : public LayeredFstContext {
 public:
  NeverSearchedAgain()
      : LayeredFstContext(testing::LetterModel(), {}, std::nullopt, std::nullopt) {}
  void Expand() {
    AddLayer(std::make_unique<CtxLayerUnitExpansion>(top(), *testing::LetterModel()));
  }
};

// The layer finds no unit for speech and throws while it is added. Afterwards the grammar must
// still take a phrase and offer just that one.
TEST(SearchedAgainTest, LayersThatFailLeaveNothingBehind) {
  const auto ctx = NewRef<NeverSearchedAgain>();
  EXPECT_THROW(ctx->Expand(), DataError);
  Add(*ctx, {"a"});
  EXPECT_EQ(testing::PhrasesOf(*ctx).size(), 1u);
}

}  // namespace
}  // namespace tessal
