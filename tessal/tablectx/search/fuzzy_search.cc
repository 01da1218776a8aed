/*
 * Searches the rows of a table that fit the words of an utterance. Start gathers the registered
 * first-pass results in a new Utterance; Run scores the words, collects and groups rows, aligns
 * them with the words and reduces the candidates to a sorted list. The getters read that list
 * until ReleaseSearchData or the next Start drops it. Results must therefore be registered before
 * Start, and Run does nothing without it.
 */
#include "tessal/tablectx/search/fuzzy_search.h"

#include <algorithm>
#include <memory_resource>
#include <utility>

#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/search/candidate_groups.h"
#include "tessal/tablectx/search/chain_alignment.h"
#include "tessal/tablectx/search/collection.h"
#include "tessal/tablectx/search/first_pass.h"
#include "tessal/tablectx/search/fuzzy_settings.h"
#include "tessal/tablectx/search/heard_words.h"
#include "tessal/tablectx/search/ranking.h"
#include "tessal/tablectx/search/row_parts.h"
#include "tessal/tablectx/search/row_scorer.h"
#include "tessal/tablectx/search/sentence_alignment.h"
#include "tessal/tablectx/search/word_fields.h"

namespace tessal {
namespace {

constexpr std::size_t kFirstRows = 1000;

std::unique_ptr<Aligner> MakeAligner(const HeardWords& words, IFuzzySearchCtx& table,
                                     const FuzzyCollection& collection, std::int32_t penalty,
                                     std::pmr::memory_resource* arena) {
  const Aligner::ItemList rowItems = collection.GetItems();
  const Aligner::Items extraItems = collection.GetExtraItems();
  // Within a host grammar, words of the table have to fit into its sentences; without one, a chain
  // of words is enough.
  if (table.BorrowFirstPass().BorrowFirstPassContext() != nullptr) {
    return std::make_unique<SentenceAligner>(words, table, rowItems, extraItems, penalty, arena);
  }
  return std::make_unique<ChainAligner>(words, table, rowItems, extraItems, penalty, arena);
}

}  // namespace

// All of it is in one arena, and goes with it.
struct FuzzySearch::Utterance {
  // Must stay the first member: words and candidates take their memory from it, and members are
  // destroyed in reverse order, so it goes last.
  std::pmr::monotonic_buffer_resource arena;
  FuzzySettings settings;
  HeardWords words{&arena};
  FuzzyCandidates candidates{&arena};
  std::int32_t bestBlockScore = IFuzzySearchCtx::kExcluded;
};

// REQUIRES: `context` offers IFuzzySearchCtx. The reference to the table is valid because context_
// holds the object behind it.
FuzzySearch::FuzzySearch(Ref<ICtx> context)
    : context_(std::move(context)), table_(*context_->QueryInterface<IFuzzySearchCtx>()) {}

// Defined here because Utterance is incomplete outside this file, and its deletion needs the whole
// type.
FuzzySearch::~FuzzySearch() = default;

void FuzzySearch::Start() {
  utterance_.reset();
  // Filled as a local object and handed over at the end, so that an exception leaves no utterance
  // at all instead of a part of one.
  auto utterance = std::make_unique<Utterance>();
  IConfig& config = context_->Config();
  FuzzySettings& settings = utterance->settings;
  // A negative setting counts as 0, which has a meaning of its own: Run then doesn't read the
  // cells of the rows.
  settings.penalty = std::max(static_cast<std::int32_t>(config.GetParam(kRowPenalty)), 0);
  settings.beam = config.GetParam(kFuzzyBeam);
  settings.maxNBest = context_->BorrowParentCtx()->Config().GetParam(ZR_CTX_PARAM_MAXNBEST);
  const bool hasBonus = config.HasParam(kFuzzyFrameBonus);
  const auto frameBonus =
      hasBonus ? static_cast<std::int32_t>(config.GetParam(kFuzzyFrameBonus)) : 0;
  // Words can point to their entry, so the entries must stay registered as long as this utterance
  // is used.
  for (const FirstPassEntry& entry : table_.BorrowFirstPass().BorrowFirstPassRecords()) {
    utterance->words.AddFirstPassResult(entry, table_, frameBonus);
  }
  utterance_ = std::move(utterance);
}

void FuzzySearch::Run() {
  if (!utterance_) return;
  HeardWords& words = utterance_->words;
  IConfig& config = context_->Config();
  FuzzySettings& settings = utterance_->settings;
  settings.maxCandidates = config.GetParam(kMaxFuzzyCandidates);
  words.ScoreWords(static_cast<std::int32_t>(config.GetParam(kFuzzyFrameBonus)));
  // Nothing was heard that could be looked for: the candidates stay empty and the best block score
  // stays kExcluded.
  if (words.rowWords.empty() && words.extraWords.empty()) return;

  std::pmr::memory_resource* const arena = &utterance_->arena;
  const bool readsCells = settings.penalty != 0;
  const WordFields fields(table_.BorrowFirstPass(), readsCells);
  FuzzyCollection collection(words, table_, fields, settings, partition_, arena);
  const auto blocks = collection.CollectCandidates();
  const std::unique_ptr<Aligner> aligner =
      MakeAligner(words, table_, collection, settings.penalty, arena);
  CandidateGrouper grouper(collection, blocks, *aligner, settings, arena);
  RowScorer scorer(table_, fields, settings, arena);
  FuzzyCandidates candidates(arena);
  // The best rows by themselves: mostly they show that the others needn't be looked at.
  for (std::size_t nbrRows = kFirstRows;; nbrRows = SIZE_MAX) {
    // The limits are fetched anew in each round, so the second one already has the scores of the
    // first 1000 rows to compare with. From then on the number of rows isn't limited, and the loop
    // ends when no group is left.
    const CandidateGroups groups =
        grouper.MakeNext(scorer.GetWorstScore(), scorer.GetBestScore(), nbrRows);
    if (groups.empty()) break;
    // With a penalty, rows are scored one by one, as gaps and disorder depend on their cells;
    // without one, the groups become candidates as they are.
    if (readsCells) {
      scorer.RescoreGroupsByRow(groups, partition_, candidates);
    } else {
      scorer.FlattenGroups(groups, partition_, candidates);
    }
  }
  SortCandidates(candidates);
  // Comes before merging and splitting, so that these have fewer candidates to handle. It follows
  // a sort, as do the split and the second merge, since the steps between may change the order.
  PruneByBeam(candidates, settings.beam);
  MergeCandidates(candidates, table_, arena);
  SortCandidates(candidates);
  // The split gets the scorer only if cells matter and the table has no packed keys; otherwise it
  // gets null.
  const bool readsAgain = readsCells && !table_.HasPackedKeys();
  SplitByDomainValue(candidates, settings.maxNBest, table_, readsAgain ? &scorer : nullptr, arena);
  SortCandidates(candidates);
  MergeCandidates(candidates, table_, arena);
  SortCandidates(candidates);
  SortCandidatesFinally(candidates, settings.maxCandidates);

  // Stored only after the last step, so an exception before leaves the former candidates and block
  // score. The candidates have the same arena as the utterance and may outlive this call.
  utterance_->candidates = std::move(candidates);
  utterance_->bestBlockScore = collection.GetBestBlockScore();
}

void FuzzySearch::ReleaseSearchData() {
  table_.BorrowFirstPass().ReleaseSearchRecords();
  // Spans that the getters returned point into the arena and are invalid from here on.
  utterance_.reset();
}

std::span<const FuzzySearchCandidate> FuzzySearch::GetCandidates() const noexcept {
  if (!utterance_) return {};
  return utterance_->candidates;
}

std::size_t FuzzySearch::GetNbrCandidateItems(std::size_t candidate) const noexcept {
  const auto candidates = GetCandidates();
  // A number that is too high gives 0 here, whereas GetCandidateRows throws InternalError for it.
  return candidate < candidates.size() ? candidates[candidate].items.size() : 0;
}

std::span<const std::uint32_t> FuzzySearch::GetCandidateRows(std::size_t candidate) const {
  const auto candidates = GetCandidates();
  if (candidate >= candidates.size()) throw InternalError(0xaefbfd01);
  return candidates[candidate].rows;
}

std::int32_t FuzzySearch::GetBestBlockScore() const noexcept {
  return utterance_ ? utterance_->bestBlockScore : IFuzzySearchCtx::kExcluded;
}

// REQUIRES: Start has run, and its data hasn't been released. Unlike the other getters, this one
// has no value for an absent utterance.
const HeardWords& FuzzySearch::GetWords() const noexcept { return utterance_->words; }

}  // namespace tessal
