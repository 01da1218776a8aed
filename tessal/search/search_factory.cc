/*
 * Maps the kind of a context to the classes that search it and read its results. One constant
 * table holds a row of function pointers per kind, and the small templates above it turn a class
 * into such a pointer. The methods that go by kind look up the row and call its function; except
 * for the decoder, an unknown kind and a missing function both give null. The phone loop, the
 * prefetcher and the alignment context don't depend on the kind and bypass the table.
 */
#include "tessal/search/search_factory.h"

#include <algorithm>
#include <iterator>

#include "tessal/platform/error.h"
#include "tessal/search/empty_results.h"
#include "tessal/search/fst/fst_decoder.h"
#include "tessal/search/fst/fst_hyp_info.h"
#include "tessal/search/fst/fst_result_builder.h"
#include "tessal/search/fst/fst_second_pass.h"
#include "tessal/search/fuzzy/fuzzy_match_decoders.h"
#include "tessal/search/fuzzy/fuzzy_match_result_builder.h"
#include "tessal/search/fuzzy/fuzzy_match_second_pass.h"
#include "tessal/search/fuzzy/fuzzy_search_decoder.h"
#include "tessal/search/lextree/lex_tree_decoder.h"
#include "tessal/search/lextree/lex_tree_hyp_info.h"
#include "tessal/search/lextree/lex_tree_second_pass.h"
#include "tessal/search/matcher/cb_matcher_decoder.h"
#include "tessal/search/matcher/cb_matcher_result_builder.h"
#include "tessal/search/matcher/cb_matcher_second_pass.h"
#include "tessal/search/phone_loop.h"
#include "tessal/search/plugin_decoder.h"
#include "tessal/search/spelling/two_ctx_decoder.h"
#include "tessal/search/spelling/wrapped_lex_tree_decoder.h"
#include "tessal/search/spelling/wrapped_lex_tree_second_pass.h"
#include "tessal/search/state_prefetcher.h"
#include "tessal/search/tree/tree_decoder.h"
#include "tessal/search/tree/tree_hyp_info.h"
#include "tessal/search/tree/tree_result_builder.h"
#include "tessal/search/tree/tree_second_pass.h"
#include "tessal/search/userword/user_word_decoder.h"
#include "tessal/search/userword/user_word_result_builder.h"
#include "tessal/search/wordpair/alignment_context.h"
#include "tessal/search/wordpair/word_pair_decoder.h"
#include "tessal/search/wordpair/word_pair_result_builder.h"

namespace tessal {
namespace {

// What a kind has none of is null.
struct SearchKind {
  // The key of the row. Find returns the first match, so a second row of the same kind would never
  // be reached.
  std::uint32_t kind;
  std::unique_ptr<IDecoder> (*makeDecoder)(const DecoderSetup&);
  // In the table this is set for just those kinds that also have makeEmptyResult. Keep the two
  // together, or a first search that finds nothing has no result to stand in for that of the
  // second pass.
  std::unique_ptr<ISecondPassBuilder> (*makeSecondPass)();
  Ref<IResult> (*makeEmptyResult)(const IDecoder&);  // when there is nothing for a second pass
  // Null if the kind has no results to build at all. A function that is set can still return null
  // for a type it doesn't serve, so callers have to check the builder in either case.
  std::unique_ptr<IResultBuilder> (*makeResultBuilder)(ResultType);
  std::unique_ptr<IHypothesisTransform> (*makeHypInfo)(ICtx&);
};

// A plain function for each class, since a constructor has no address. Its signature has to match
// the field of SearchKind exactly.
template <class T>
std::unique_ptr<IDecoder> Decoder(const DecoderSetup& setup) {
  return std::make_unique<T>(setup);
}
template <class T>
std::unique_ptr<ISecondPassBuilder> SecondPass() {
  return std::make_unique<T>();
}
// Ignores the type: the same builder is made whichever result is asked for, and the choice is left
// to that class.
template <class T>
std::unique_ptr<IResultBuilder> AnyResult(ResultType) {
  return std::make_unique<T>();
}
// Turns the wrong type into null rather than an error. For CTXKIND_TREE the row has a function,
// yet asking for SpelledLetters gives no builder.
template <class T>
std::unique_ptr<IResultBuilder> NBestOnly(ResultType type) {
  return type == ResultType::NBest ? std::make_unique<T>() : nullptr;
}
template <class T>
std::unique_ptr<IResultBuilder> LettersOnly(ResultType type) {
  return type == ResultType::SpelledLetters ? std::make_unique<T>() : nullptr;
}
template <class T>
std::unique_ptr<IHypothesisTransform> HypInfo(ICtx& context) {
  return std::make_unique<T>(context);
}

// The entries go by position: kind, decoder, second pass, empty result, result builder, hypothesis
// transform. A null has to keep its place, as the one before the last entry of CTXKIND_LEXTREE
// does. Kinds may share a class: CTXKIND_CBMATCHER takes its transform from the FST search, and
// both fuzzy match kinds build results alike.
constexpr SearchKind kSearchKinds[] = {
    {CTXKIND_FST, Decoder<FSTDP>, SecondPass<FstSecondPassBuilder>, MakeEmptyWords,
     AnyResult<FstResultBuilder>, HypInfo<FstHypInfo>},
    {CTXKIND_TREE, Decoder<TreeDP>, SecondPass<TreeSecondPassBuilder>, MakeEmptyWords,
     NBestOnly<TreeResultBuilder>, HypInfo<TreeHypInfo>},
    {CTXKIND_LEXTREE, Decoder<LexTreeDP>, SecondPass<LexTreeSecondPassBuilder>, MakeEmptyWords,
     nullptr, HypInfo<LexTreeHypInfo>},
    {CTXKIND_WRAPPEDLEXTREE, Decoder<WrappedLexTreeDP>, SecondPass<WrappedLexTreeSecondPassBuilder>,
     MakeEmptyLetters, nullptr, nullptr},
    {CTXKIND_TWOCTX, Decoder<TwoCtxDP>, nullptr, nullptr, LettersOnly<TwoCtxResultBuilder>,
     nullptr},
    {CTXKIND_WORDPAIR, Decoder<WordPairDP>, nullptr, nullptr, AnyResult<WordPairResultBuilder>,
     nullptr},
    {CTXKIND_CBMATCHER, Decoder<CbMatcherDP>, SecondPass<CbMatcherSecondPassBuilder>,
     MakeEmptyWords, AnyResult<CbMatcherResultBuilder>, HypInfo<FstHypInfo>},
    {CTXKIND_USW, Decoder<UswDP>, nullptr, nullptr, AnyResult<UswResultBuilder>, nullptr},
    {CTXKIND_PLUGIN, Decoder<PluginDP>, nullptr, nullptr, nullptr, nullptr},
    {CTXKIND_FUZZYMATCHGUEST, Decoder<FuzzyMatchGuestDP>,
     SecondPass<FuzzyMatchGuestSecondPassBuilder>, MakeEmptyRows,
     NBestOnly<FuzzyMatchResultBuilder>, nullptr},
    {CTXKIND_FUZZYMATCHHOST, Decoder<FuzzyMatchHostDP>, SecondPass<FuzzyMatchHostSecondPassBuilder>,
     MakeEmptyRows, NBestOnly<FuzzyMatchResultBuilder>, nullptr},
    {CTXKIND_FUZZYSEARCH, Decoder<FuzzySearchDP>, nullptr, nullptr,
     AnyResult<FuzzySearchResultBuilder>, nullptr},
};

// Goes through the rows one by one, which is enough for a dozen. The pointer leads into the
// constant table, so it stays valid and nobody has to free it.
const SearchKind* Find(std::uint32_t kind) {
  const auto* const found = std::ranges::find(kSearchKinds, kind, &SearchKind::kind);
  return found != std::end(kSearchKinds) ? found : nullptr;
}

}  // namespace

std::unique_ptr<IDecoder> SearchFactory::CreateDecoder(const DecoderSetup& setup) {
  // The kind is looked up before the model, so an unknown kind is an InternalError even if the
  // model is missing too.
  const SearchKind* const kind = Find(setup.context->GetKind());
  if (kind == nullptr) throw InternalError(0x7de65102, "No search for this kind of context");
  // Plugins search by themselves, and rows are found by words that were heard already.
  const bool needsModel = kind->kind != CTXKIND_PLUGIN && kind->kind != CTXKIND_FUZZYSEARCH;
  if (needsModel && setup.context->BorrowAcMod() == nullptr) {
    throw StateError(setup.context->GetState(), "The grammar has no acoustic model");
  }
  // Called without a check for null, unlike the other functions: every row has to name a decoder.
  return kind->makeDecoder(setup);
}

std::unique_ptr<ISecondPassBuilder> SearchFactory::CreateSecondPassBuilder(std::uint32_t kind) {
  const SearchKind* const found = Find(kind);
  return found != nullptr && found->makeSecondPass ? found->makeSecondPass() : nullptr;
}

std::unique_ptr<IResultBuilder> SearchFactory::CreateResultBuilder(std::uint32_t kind,
                                                                   ResultType type) {
  const SearchKind* const found = Find(kind);
  return found != nullptr && found->makeResultBuilder ? found->makeResultBuilder(type) : nullptr;
}

// Goes by the context that the search itself holds, so the search must still have one.
Ref<IResult> SearchFactory::CreateEmptyResult(const IDecoder& search) {
  const SearchKind* const found = Find(search.BorrowContext()->GetKind());
  return found != nullptr && found->makeEmptyResult ? found->makeEmptyResult(search) : nullptr;
}

std::unique_ptr<IHypothesisTransform> SearchFactory::CreateHypInfo(ICtx& context) {
  const SearchKind* const found = Find(context.GetKind());
  return found != nullptr && found->makeHypInfo ? found->makeHypInfo(context) : nullptr;
}

// Asks the model first, so setup.model has to be set here, while CreateDecoder gets the model from
// the context.
std::unique_ptr<IPhoneLoop> SearchFactory::CreatePhoneLoop(const DecoderSetup& setup) {
  return PhoneLoopDP::IsOfferedBy(*setup.model) ? std::make_unique<PhoneLoopDP>(setup) : nullptr;
}

std::unique_ptr<IStatePrefetcher> SearchFactory::CreatePrefetcher(ScoreSource& scores) {
  return std::make_unique<StatePrefetcher>(scores);
}

Ref<ICtx> SearchFactory::CreateAlignmentContext(Ref<AcMod> model,
                                                const NBestHypothesis& hypothesis) {
  return MakeAlignmentContext(std::move(model), hypothesis);
}

}  // namespace tessal
