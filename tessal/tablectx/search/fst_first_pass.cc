/*
 * Divides the words of a searched grammar between the table and the grammar around it. For each
 * hypothesis, Splitter goes through the items once and fills two lists; a stack of open tags
 * decides whether values go into both. MatchFstResult turns the lists into two results with the
 * same frame scores and registers them with the first pass, the table's first. Without a host
 * grammar, tags are ignored and the other words stay with the context that was searched.
 */
#include "tessal/tablectx/search/fst_first_pass.h"

#include <memory_resource>
#include <utility>
#include <vector>

#include "tessal/context/grammarinfo/ext_info_interfaces.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/search/first_pass.h"

namespace tessal {
namespace {

constexpr std::string_view kSeparator = "\xEF\xBF\xBD";
constexpr std::uint32_t kIsValue = 1;  // high half of the user id of a value

class Splitter {
 public:
  Splitter(IFuzzySearchCtx& rows, const NBestResult& result)
      : rows_(rows),
        firstPass_(rows.BorrowFirstPass()),
        heard_(result.BorrowCtx()),
        host_(firstPass_.BorrowFirstPassContext()) {
    auto* const view = heard_ != nullptr ? heard_->QueryInterface<ICtxFstView>() : nullptr;
    // Stays null when the searched context is missing or gives no view of its grammar; AddMarker
    // then relies on the text of the item itself.
    lookup_ = view != nullptr ? view->BorrowExtInfoLookup() : nullptr;
  }

  void Split(const NBestHypothesis& hypothesis) {
    ofGrammar_.clear();
    ofTable_.clear();
    // A tag that was left open in one hypothesis must not enclose words of the next one.
    open_.clear();
    for (const NBestItem& item : hypothesis.items) {
      if (IsWord(item)) {
        AddWord(item);
      } else if (host_ != nullptr) {
        AddMarker(item);
      }
    }
  }

  std::vector<NBestItem>& ofGrammar() noexcept { return ofGrammar_; }
  std::vector<NBestItem>& ofTable() noexcept { return ofTable_; }

 private:
  using Tag = std::pair<std::string, CtxUserId>;

  void AddWord(NBestItem item) {
    // With a context, its user id replaces the one in the item.
    if (heard_ != nullptr) item.userId = heard_->GetUserId(item.label);
    CtxUserId value = item.userId;
    bool isValue = false;
    if (rows_.HasCompiledTree()) {
      // With a compiled tree, the high half alone decides: {1, 30} is a value, {0, 20} is none,
      // even if its text has the separator.
      isValue = value.high != 0 && value.high != 0xFFFFFFFF;
    } else {
      if (heard_ != nullptr) item.text = heard_->FetchString(item.label);
      const std::size_t end = item.text ? item.text->find(kSeparator) : std::string::npos;
      if (end != std::string::npos) {
        isValue = true;
        item.text->resize(end);
        // "rome", the separator and "city" become "rome", which is looked up without its tail. A
        // text that the table doesn't know is still a value, with 0xFFFFFFFF as its number.
        value = {kIsValue, rows_.FindWord(*item.text).value_or(0xFFFFFFFF)};
      }
    }
    if (isValue) {
      // Only the copy for the table gets the new user id; the grammar's copy keeps its own.
      ofTable_.push_back(item);
      ofTable_.back().userId = value;
    }
    // Between markers, the grammar knows the words of the table, too.
    if (!isValue || !open_.empty()) AddToGrammar(std::move(item));
  }

  // By the words of the host grammar with the same text; a text may stand there several times.
  void AddToGrammar(NBestItem item) {
    // Labels stay as they are when there is no host, as the result then belongs to the searched
    // context, and between markers.
    if (host_ == nullptr || !open_.empty()) {
      ofGrammar_.push_back(std::move(item));
      return;
    }
    std::optional<std::string> text =
        heard_ != nullptr ? heard_->FetchString(item.label) : std::nullopt;
    if (!text) text = item.text;
    if (!text) return;
    // One item for each word of the host with this text: if "to" stands there twice, two items
    // follow each other. A word that the host doesn't have disappears from its result.
    for (const std::uint32_t word : firstPass_.BorrowHostWords().Find(*host_, *text)) {
      item.label = word;
      ofGrammar_.push_back(item);
    }
  }

  // Only those that are assigned to a slot matter.
  void AddMarker(NBestItem item) {
    if (lookup_ != nullptr) {
      const IExtInfoLookup::TagName tag = lookup_->LookupTag(std::nullopt, item.label);
      if (!tag.found || !tag.name) return;
      item.text = std::string(*tag.name);
      item.userId = tag.userId;
    }
    const auto slot = item.text ? firstPass_.FindSuperword(*item.text) : std::nullopt;
    if (!slot) return;
    item.label = *slot;
    item.kind = ItemKind::Tag;
    Tag tag(*item.text, item.userId);
    // The same tag both opens and closes: if it is the innermost open one, it ends, otherwise it
    // begins. So a tag can't stand directly within itself. Name and user id must both be equal.
    if (!open_.empty() && open_.back() == tag) {
      open_.pop_back();
    } else {
      open_.push_back(std::move(tag));
    }
    ofGrammar_.push_back(std::move(item));
  }

  IFuzzySearchCtx& rows_;
  FuzzyFirstPass& firstPass_;
  ICtx* const heard_;  // null: the items tell themselves what they are
  ICtx* const host_;   // null: the table stands in no grammar
  const IExtInfoLookup* lookup_;
  std::vector<NBestItem> ofGrammar_, ofTable_;
  std::vector<Tag> open_;
};

void AddItems(NBestResult& result, const NBestHypothesis& like, std::vector<NBestItem>& items) {
  // A hypothesis without words for one side is left out there, so the numbers of hypotheses in the
  // parts may differ from those in the source.
  if (items.empty()) return;
  NBestHypothesis hypothesis = like;
  hypothesis.items = std::move(items);
  if (!result.AddHypothesis(std::move(hypothesis)))
    throw InternalError(CodeOf(ErrorKind::Internal));
}

}  // namespace

void MatchFstResult(IFuzzySearchCtx& rows, const NBestResult& result, ICtx& table) {
  ICtx* const heard = result.BorrowCtx();
  // The user id is the only sign of a value here. This is checked first, so that nothing is
  // registered on failure.
  if (rows.HasCompiledTree() && (heard == nullptr || !heard->HasUserIds())) {
    throw InternalError(0xa1e39a66);
  }
  FuzzyFirstPass& firstPass = rows.BorrowFirstPass();
  ICtx* const host = firstPass.BorrowFirstPassContext();
  ICtx* const grammar = host != nullptr ? host : heard;
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const std::size_t count = result.GetNbrHypotheses();
  const auto ofGrammar = MakeRef<NBestResult>(memory, count, Ref<ICtx>(grammar));
  const auto ofTable = MakeRef<NBestResult>(memory, count, Ref<ICtx>(heard));

  Splitter splitter(rows, result);
  for (std::size_t i = 0; i != count; ++i) {
    const NBestHypothesis& hypothesis = result.BorrowHypothesis(i);
    splitter.Split(hypothesis);
    AddItems(*ofGrammar, hypothesis, splitter.ofGrammar());
    AddItems(*ofTable, hypothesis, splitter.ofTable());
  }
  for (const Ref<NBestResult>& part : {ofTable, ofGrammar}) {
    // Must come before MatchResult, which copies the frame totals out of the result.
    for (const NBestResult::FrameScores& list : result.GetFrameScores()) {
      part->AddFrameScores(list.listId, list.startFrame, list.scores);
    }
  }
  firstPass.MatchResult(ofTable, PassFlag::Table, CTXKIND_FST, &table);
  firstPass.MatchResult(ofGrammar, PassFlag::Grammar, CTXKIND_FST, grammar);
}

}  // namespace tessal
