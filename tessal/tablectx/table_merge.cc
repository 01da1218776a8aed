// Tables that answer as one, on the side of the contexts. How they answer is in merged_tables.h.
#include <algorithm>
#include <optional>
#include <vector>

#include "tessal/tablectx/table_context.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal {
namespace {

constexpr std::size_t kMaxMerged = 255;

}  // namespace

// Tells the host why.
bool TableContext::Refuse(const char* reason) const {
  if (logger_ != nullptr) logger_->LogText(kMergeRefused, reason);
  return false;
}

bool TableContext::CheckMergeCompatible(ICtx& candidate) {
  auto* const other = dynamic_cast<TableContext*>(&candidate);
  if (other == nullptr) return false;
  if (other == this) return Refuse("Cannot merge the same context.");
  const auto isOther = [other](const Ref<TableContext>& merged) { return merged.get() == other; };
  if (std::ranges::any_of(merged_, isOther)) return Refuse("Context already in merge.");
  // Other grammars can't take words of another one.
  const auto isTree = [](const Ref<ICtx>& speech) { return speech->GetKind() == CTXKIND_TREE; };
  if ((speech_ != nullptr) != (other->speech_ != nullptr) ||
      (speech_ && !(isTree(speech_) && isTree(other->speech_)))) {
    return false;
  }
  if (BorrowAcMod() != other->BorrowAcMod()) {
    return Refuse("Wrong buffers, acmod versions do not match.");
  }
  if (GetState() != TABLECTX_STATE_READY || other->GetState() != TABLECTX_STATE_READY) return false;
  // A table that answers for others can't be one of them.
  if (!other->merged_.empty() || nbrHosts_ != 0 || merged_.size() == kMaxMerged) return false;

  Table& own = fuzzy_->BorrowTable();
  Table& others = other->fuzzy_->BorrowTable();
  MergedTableData strings;
  ActivationIndexer main(strings);
  main.AddPart(own.main(), 0);
  return main.IsCompatible(others.main(), ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE) &&
         own.words().HasNoSuperWords() && others.words().HasNoSuperWords() && !own.IsNlu() &&
         !others.IsNlu() && own.words().HasPackedKeys() == others.words().HasPackedKeys();
}

void TableContext::AddMergeCtx(Ref<ICtx> candidate) {
  const Ref<TableContext> other(dynamic_cast<TableContext*>(candidate.get()));
  if (!other || !CheckMergeCompatible(*other)) {
    const bool isInUse =
        GetState() != TABLECTX_STATE_READY || (other && other->GetState() != TABLECTX_STATE_READY);
    throw DataError(isInUse ? "Buffers are not merge compatible: a recogniser or a grammar has one"
                            : "Buffers are not merge compatible");
  }
  merged_.reserve(merged_.size() + 1);
  fuzzy_->AddTable(other->fuzzy_->GetTable());
  try {
    // A failure leaves the words as they were.
    if (speech_) MergeTree(*other);
  } catch (...) {
    fuzzy_->RemoveLastTable();
    throw;
  }
  merged_.push_back(other);
  ++other->nbrHosts_;
}

// Words know their texts by the ids in the merged tables, the last of which is that of `other`.
void TableContext::MergeTree(TableContext& other) {
  auto& own = dynamic_cast<TreeContext&>(*speech_);
  auto& others = dynamic_cast<TreeContext&>(*other.speech_);
  MergedTableData& strings = fuzzy_->BorrowMergedTables()->strings();
  const std::uint32_t part = strings.GetNbrParts() - 1;
  strings.IndexTexts();

  // A text that both have is said once, unless they say it differently.
  const std::span<const std::uint32_t> ownTexts = own.BorrowIdMap();
  const auto nbrWords = static_cast<std::uint32_t>(ownTexts.size());
  for (; nbrWordsKnown_ != nbrWords; ++nbrWordsKnown_) {
    wordOf_.emplace(ownTexts[nbrWordsKnown_], nbrWordsKnown_ + 1);
  }
  std::vector<std::uint32_t> wordMap;
  std::vector<std::optional<std::uint32_t>> texts;
  for (const std::uint32_t id : others.BorrowIdMap()) {
    texts.push_back(strings.MapToGlobal(part, id, TextKind::Speakable));
    const auto known = texts.back() ? wordOf_.find(*texts.back()) : wordOf_.end();
    wordMap.push_back(known == wordOf_.end() ? 0 : known->second);
  }
  own.MergeCtx(others, strings.GetPartStart(part), wordMap);
  // An earlier table may have the text, too.
  for (std::uint32_t word = 0; word < texts.size(); ++word) {
    if (texts[word]) own.SetUserId(nbrWords + word, *texts[word]);
  }
}

// Between its two passes, the table has the results of the first one.
bool TableContext::IsSearched() const noexcept {
  return lease_->GetRefCount() != 1 || !fuzzy_->BorrowFirstPass().BorrowFirstPassRecords().empty();
}

void TableContext::ClearMerge() {
  if (merged_.empty()) return;
  if (IsSearched()) throw StateError(GetState(), "The table is being searched");
  const Ref<ICtx> speech = speech_ ? LoadTreeAgain() : nullptr;
  if (loadedSpeech_) {
    speech->LoadOnRecognizer();
    loadedSpeech_->UnloadFromRecognizer();
    loadedSpeech_ = speech;
  }
  speech_ = speech;
  fuzzy_->RemoveAddedTables();
  for (const Ref<TableContext>& other : merged_) --other->nbrHosts_;
  merged_.clear();
  wordOf_.clear();
  nbrWordsKnown_ = 0;
}

// The word list as it was stored, with the settings that it has now.
Ref<ICtx> TableContext::LoadTreeAgain() const {
  const Ref<AcMod> model(BorrowAcMod());
  const std::shared_ptr<IStringPool> noStrings;
  const std::function<Ref<ICtx>(const BlockStreamReader&)> noGuests;
  auto tree = NewRef<TreeContext>(CtxFactory::Source{*treeStream_, model, noStrings, noGuests});
  const ParamDB& from = dynamic_cast<Context&>(*speech_).Params();
  ParamDB& to = tree->Params();
  for (const ParamId id : from.ListAllParams()) {
    if (!to.HasParam(id)) continue;
    to.SetFactoryParam(id, from.GetFactoryParam(id));
    if (!IsReadOnly(to.GetAccess(id))) to.SetParam(id, from.GetParam(id));
  }
  return tree;
}

}  // namespace tessal
