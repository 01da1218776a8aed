/*
 * Builds a small grammar of two words and checks it from outside: what its network says, how
 * settings change the arc weights, and which changes are refused while a search is open. Most
 * tests start from MakeGrammar with SmallModel and kSpec; those about lists and defaults need
 * neither model nor network. Sentences and the weight helper each fetch a search of their own and
 * let it go on return, so later setters aren't blocked by it. A SearchFst held in a local variable
 * does block some of them, and several tests depend on how long it lives.
 */
#include "tessal/context/simple_fst_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/fst/flat.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

// The penalty of 40 is the base of the weights expected below: with the sentence weights of kSpec
// it gives 40 - 5 = 35 and 40 + 3 = 43. Changing it here means working out those numbers again.
Ref<AcMod> SmallModel() {
  authoring::ModelSpec spec;
  spec.wordPenalty = 40;
  const authoring::RandomMixtures mixtures(1, 3, 1, spec.featureDim);
  mixtures.FillIn(spec);
  return authoring::LoadModel(spec);
}

// What the network says, with the phones by which it says it.
std::multiset<std::string> Sentences(FstContext& context) {
  // A multiset, so that a sentence reached by two equal paths is counted twice and the comparison
  // fails.
  std::multiset<std::string> sentences;
  const SearchFst network = context.FetchSearchFst();
  // Walks depth first and takes itself as `self`, since a lambda can't call itself by name. Each
  // call gets its own text, so branches don't disturb each other.
  const auto walk = [&](auto& self, fst::StateId id, const std::string& soFar, int depth) -> void {
    const fst::FSTState state = network->FetchState(id, fst::kQueryAny);
    if (state.IsFinal()) sentences.insert(soFar);
    // Ends the walk in networks with loops through several states. Epsilon arcs use up depth too,
    // so a sentence of more than 12 arcs would be missing from the result without any error.
    if (depth == 0) return;
    for (const fst::FSTArc& arc : state.Arcs()) {
      if (arc.target == id) continue;  // a pause
      std::string text = soFar;
      // The phone goes in before the word of the same arc. "0yes1" thus means that "yes" is put
      // out with its first phone, and "10no0yes1" that "no" comes with its second.
      if (!arc.IsEpsilon()) text += std::to_string((*context.BorrowHmmDict())[arc.input].centre());
      if (fst::IsWordLabel(arc.output)) text += *context.FetchString(arc.output);
      self(self, arc.target, text, depth - 1);
    }
  };
  walk(walk, network->GetInitialStateId(), "", 12);
  return sentences;
}

// "no" has two pronunciations, so the two sentences give three paths: one for "yes" and two for
// "no yes". The last pair holds the weights that are added to the word penalty.
const authoring::GrammarSpec kSpec = {
    {{"yes", {"ab"}, 7}, {"no", {"ba", "bb"}, 8}}, {"yes", "no yes"}, false, {-5, 3}};

TEST(SimpleFstContextTest, ShowsWhatItWasMadeOf) {
  const Ref<SimpleFstContext> context = authoring::MakeGrammar(SmallModel(), kSpec);
  EXPECT_EQ(Sentences(*context), (std::multiset<std::string>{"0yes1", "10no0yes1", "11no0yes1"}));
  EXPECT_EQ(context->FetchString(2), "no");
  EXPECT_EQ(context->FetchString(3), std::nullopt);
  EXPECT_EQ(context->GetUserId(2), (CtxUserId{0, 8}));
  EXPECT_EQ(context->QueryInterface<ICtxFst>(), context.get());
  EXPECT_EQ(context->GetDecodingStrategy(), 0u);

  SimpleFstContext& grammar = *context;
  // Without a network there is nothing to search, and that is reported when the search is fetched,
  // not when the context is made.
  EXPECT_THROW(NewRef<SimpleFstContext>(nullptr)->FetchSearchFst(), StateError);
  // Two searches at once see the same states; the grammar stays as it is meanwhile.
  SearchFst first = grammar.FetchSearchFst();
  // The id is learned from the first search and then asked of the second, which only works if both
  // number their states alike.
  const fst::StateId target =
      first->FetchState(first->GetInitialStateId(), fst::kQueryAny).Arcs()[0].target;
  const SearchFst second = grammar.FetchSearchFst();
  EXPECT_TRUE(second->FetchState(target, fst::kQueryAny));
  // Both searches are still alive here, and that is what makes the setters throw. The compile step
  // further down calls SetFst on the same kind of grammar with no search open.
  EXPECT_THROW(grammar.SetFst(nullptr), StateError);
  EXPECT_THROW(grammar.SetHmmDict(nullptr), StateError);
}

TEST(SimpleFstContextTest, WeightsFollowTheLanguageModelFactor) {
  const Ref<SimpleFstContext> context = authoring::MakeGrammar(SmallModel(), kSpec);
  const auto weightsOf = [](SimpleFstContext& grammar) {
    std::multiset<fst::Weight> found;
    const SearchFst network = grammar.FetchSearchFst();
    const fst::FSTState initial = network->FetchState(network->GetInitialStateId(), fst::kQueryAny);
    for (const fst::FSTArc& arc : initial.Arcs()) {
      // Leaves out the pause, which loops on the initial state and carries no word, so that one
      // weight is left for each way to begin a sentence.
      if (arc.target != initial.id()) found.insert(arc.weight);
    }
    return found;
  };
  const auto weights = [&] { return weightsOf(*context); };
  IConfig& config = context->Config();
  for (int round = 0; round != 2; ++round) {  // before the first search, too
    EXPECT_FALSE(config.IsParamValueValid(kLmFactor, 200)) << "there is nothing it counts from";
    for (const ParamId factor : {kLmFactor, kFirstPassLmFactor}) {
      EXPECT_THROW(config.SetParam(factor, 200), NotSupportedError);
    }
    EXPECT_THROW(config.SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, 2), NotSupportedError);
    // The word penalty of the model is 40.
    EXPECT_EQ(weights(), (std::multiset<fst::Weight>{35, 43}));
  }
  // The second of two searches can count from the first.
  config.SetParam(kFirstPassLmFactor, 100);
  // The first pass factor of 100 now serves as the base, so the same 200 that was refused above is
  // taken.
  config.SetParam(kLmFactor, 200);
  // A single pass would have no first search to count from, as kLmFactorBase is still unset. Once
  // that is set, the same call succeeds below.
  EXPECT_THROW(config.SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1), NotSupportedError);
  config.SetParam(kLmFactor, kLmFactorUnset);
  config.SetParam(kFirstPassLmFactor, kLmFactorUnset);
  config.SetParam(kLmFactorBase, 100);
  config.SetParam(kLmFactor, 200);
  // 200 over a base of 100 doubles the weights: 35 becomes 70 and 43 becomes 86.
  EXPECT_EQ(weights(), (std::multiset<fst::Weight>{70, 86}));
  config.SetParam(kFirstPassLmFactor, 50);
  // The first pass factor takes precedence while there are two passes. Half of 35 and of 43 is
  // 17.5 and 21.5, cut to whole numbers.
  EXPECT_EQ(weights(), (std::multiset<fst::Weight>{17, 21}));
  config.SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
  // With a single pass the first pass factor of 50 no longer counts, though it is still set, and
  // kLmFactor applies again.
  EXPECT_EQ(weights(), (std::multiset<fst::Weight>{70, 86}));

  const Ref<SimpleFstContext> other = authoring::MakeGrammar(SmallModel(), kSpec);
  other->Config().SetParam(kLmFactorBase, 50);
  other->Config().SetParam(kLmFactor, 100);
  // Only the ratio matters: 100 over 50 gives the same weights as 200 over 100.
  EXPECT_EQ(weightsOf(*other), (std::multiset<fst::Weight>{70, 86}));

  // Words of 200 instead of 40, -5 and 3 added, and then a fifth of it.
  config.SetParam(kLmFactor, 100);
  config.SetParam(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY, 200);
  // The fifth is 40 / 200, held in 128ths and cut from 25.6 to 25. So 195 becomes 38 and 203
  // becomes 39, where an exact fifth would give 39 and 40.
  EXPECT_EQ(weights(), (std::multiset<fst::Weight>{195 * 25 / 128, 203 * 25 / 128}));
  // A stored grammar may have what no host could set.
  context->Params().RemoveParam(ZR_LISTCTX_PARAM_WORDPENALTY);
  context->Params().AddPrivateReadOnlyParam(ZR_LISTCTX_PARAM_WORDPENALTY, 0x7FFFFFFF);
  config.SetParam(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY, 1);
  context->Params().SetParam(kLmFactorBase, 1);
  config.SetParam(kLmFactor, 0x7FFFFFFF);
  // Base and penalty are as small as can be and the factor as large, so the product leaves the
  // range of 32 bits. A result that wrapped round to something small or negative would fail here.
  EXPECT_GT(*weights().rbegin(), 1000000);
}

// Files have them in this order, too.
TEST(SimpleFstContextTest, ListsItsParametersInTheirOrder) {
  const auto context = NewRef<SimpleFstContext>(nullptr);
  // ElementsAre compares the order as well, so a parameter that is added or moved must be placed
  // here accordingly.
  EXPECT_THAT(context->Config().ListSupportedParams(),
              ::testing::ElementsAre(
                  ZR_CTX_PARAM_MAXACTIVE, ZR_CTX_PARAM_MAXNBEST, ZR_CTX_PARAM_MAXNBEST_SECONDPASS,
                  ZR_CTX_PARAM_MAXDURATION, ZR_CTX_PARAM_TSILENCE_FX, ZR_CTX_PARAM_BEAM,
                  ZR_CTX_PARAM_INGRAMMAR_THRESHOLD, ZR_CTX_PARAM_LOWCONF_THRESHOLD, kUnreadPublic,
                  kCountsBoundaryUnit, GATE_CTXPARAM_TAGSCORE, GATE_CTXPARAM_WORDSCORE,
                  kMaxSearchMs, kFstCacheSize, kReadFstOnDemand, kKeepSearchStates, kLmFactor,
                  kReadIdStringsOnDemand, ZR_FSTCTX_PARAM_WORDSCORE_MODE));
}

// Those that aren't listed. Searches ask for them, and files have them.
TEST(SimpleFstContextTest, BeginsWithTheseSettings) {
  const std::pair<ParamId, ParamValue> kSettings[] = {
      {ZR_CTX_PRIVPARAM_FRAMESCORES, 0},
      {ZR_CTX_PRIVPARAM_RESULTFLAGS, 0},
      {ZR_LISTCTX_PARAM_WORDPENALTY, 100},
      {ZR_CTX_PRIVPARAM_ALIGNMENT, 0},
      {ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(ResultType::NBest)},
      {kGuestCacheSize, 0},
      {kUnreadPrivate, 2000},
      {ZR_CTX_PRIVPARAM_SINGLEPASS, 0},
      {kMarksSpeech, 1},
      {kFirstPassLmFactor, kLmFactorUnset},
      {kLmFactorBase, kLmFactorUnset},
      {kFollowLmFactor, 0},
      {ZR_FSTCTX_PRIVPARAM_LATTICEBEAM, 2500},
      {ZR_FSTCTX_PRIVPARAM_GUESTBEAM, 2500},
      {kUnreadPrivateReadOnly, 2},
      {kBackwardStartMs, 300},
      {ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY, kWordPenaltyUnset},
      {kCompilerCacheSize, 50},
      {ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, FSTSEARCH_DEFAULT},
      {ZR_FSTCTX_PRIVPARAM_GUESTSEARCHSPACE, FSTSEARCH_DEFAULT},
      {kUnreadInherited, 1},
      {kGivesSpelledLetters, 0},
      {kIsArchivable, 0}};
  const auto context = NewRef<SimpleFstContext>(nullptr);
  // These can be read by id although the list above doesn't name them. The id is printed because
  // the loop would otherwise hide which setting differs.
  for (const auto& [id, value] : kSettings) EXPECT_EQ(context->Config().GetParam(id), value) << id;
}

TEST(SimpleFstContextTest, ResetsAllParametersOrNone) {
  const Ref<SimpleFstContext> context = authoring::MakeGrammar(SmallModel(), kSpec);
  IConfig& config = context->Config();
  config.SetParam(ZR_CTX_PARAM_BEAM, 1234);
  config.SetParam(kFstCacheSize, 10);
  {
    const SearchFst search = context->FetchSearchFst();
    // The cache size would have to go from 10 back to its factory value, which an open search
    // forbids. The beam could be reset, but must keep 1234, since a reset that fails changes
    // nothing.
    EXPECT_THROW(config.ResetAllParamsToFactorySetting(), StateError);
    EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_BEAM), 1234u);
  }
  // Has to come after the block, when its search is gone. With the cache size at its factory
  // value, the reset below has nothing left to change that the new search forbids, and succeeds.
  config.SetParam(kFstCacheSize, config.GetFactorySetting(kFstCacheSize));
  const SearchFst search = context->FetchSearchFst();
  config.ResetAllParamsToFactorySetting();
  EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_BEAM), 2500u);
  EXPECT_THROW(config.ListAllParams(), NotSupportedError);
}

TEST(SimpleFstContextTest, ComputesTheSizeOfTheSearch) {
  const Ref<SimpleFstContext> context = authoring::MakeGrammar(SmallModel(), kSpec);
  IConfig& config = context->Config();
  EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_MAXACTIVE), 10000u);
  // Whether it has been searched or not.
  for (int round = 0; round < 2; ++round) {
    config.UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
    EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_MAXACTIVE), 5000u);
    Sentences(*context);
  }
  const auto compile = [](SimpleFstContext& grammar) {
    // The fetched search is a temporary that ends with this statement. If it were kept in a
    // variable, SetFst on the next line would throw.
    const Ref<fst::FSTFlat> network = fst::FSTFlat::FromFST(*grammar.FetchSearchFst());
    grammar.SetFst(network);
  };
  compile(*context);
  config.UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
  // The flat copy of so small a network gets the lower limit, where the grammar as it was built
  // got 5000.
  EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_MAXACTIVE), 100u) << "at least";

  const Ref<SimpleFstContext> second = authoring::MakeGrammar(SmallModel(), kSpec);
  compile(*second);
  // With a parent, the size follows the parent's settings: the loop sets the n-best number on
  // `config`, and reads the result from `second`.
  second->SetParentCtx(context);
  config.SetParam(ZR_CTX_PARAM_MAXACTIVE, 20000);
  // 10 results give 500, or 50 for each. At that rate 2 would give 100 and 900 would give 45000;
  // the expected 250 and 5000 show that both ends are limited.
  for (const auto& [nbest, expected] :
       std::map<ParamValue, ParamValue>{{2, 250}, {10, 500}, {900, 5000}}) {
    config.SetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, nbest);
    second->Config().UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
    EXPECT_EQ(second->Config().GetParam(ZR_CTX_PARAM_MAXACTIVE), expected);
  }
  // Each bad value lies outside the range that holds the good one. A duration of 0 is taken
  // although 5 is too short, so 0 stands apart from the range.
  const struct {
    ParamId id;
    ParamValue good, bad;
  } kCases[] = {{ZR_CTX_PARAM_MAXDURATION, 10, 5},
                {ZR_CTX_PARAM_MAXDURATION, 0, 10001},
                {ZR_CTX_PARAM_TSILENCE_FX, 5000, 50},
                {ZR_CTX_PARAM_BEAM, 10000, 10001}};
  for (const auto& c : kCases) {
    config.SetParam(c.id, c.good);
    EXPECT_THROW(config.SetParam(c.id, c.bad), ArgError);
  }
}

}  // namespace
}  // namespace tessal
