// Adding, removing and committing phrases.
#include <algorithm>
#include <boost/unordered/unordered_flat_set.hpp>
#include <memory_resource>
#include <ranges>
#include <unordered_set>
#include <utility>

#include "tessal/context/list/list_context.h"
#include "tessal/context/word_transcription.h"
#include "tessal/fst/depth_first.h"
#include "tessal/fst/field_syntax.h"
#include "tessal/fst/packed/packed_fst.h"
#include "tessal/fst/toolkit/minimize.h"
#include "tessal/fst/toolkit/normalize.h"
#include "tessal/fst/views/branch_penalty.h"
#include "tessal/fst/views/member_states.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

using fst::FSTLabels;

TranscriptionStatus Refuse(std::size_t entry, std::optional<std::size_t> item = std::nullopt) {
  return {false, entry, item};
}

// Tags come in pairs, and there is nothing but words and tags.
std::optional<TranscriptionStatus> FindBadTag(std::span<const ListCtxEntry> phrase) {
  std::optional<std::size_t> open;
  for (std::size_t i = 0; i < phrase.size(); ++i) {
    const ListCtxEntry& entry = phrase[i];
    if (entry.kind == ListCtxEntry::Word) continue;
    if (entry.kind != ListCtxEntry::Tag) return Refuse(i);
    if (!entry.items.empty()) return Refuse(i, 0);
    if (!open) {
      open = i;
      continue;
    }
    const ListCtxEntry& opening = phrase[*open];
    if (!entry.spelling || entry.spelling != opening.spelling || entry.userId != opening.userId) {
      return Refuse(i);
    }
    open.reset();
  }
  if (open) return Refuse(*open);
  return std::nullopt;
}

// The words on ways from the start to an end.
class WordWalk final : public fst::FSTDfsContext {
 public:
  using FSTDfsContext::FSTDfsContext;
  std::unordered_set<fst::Label> words;

 private:
  // All arcs of a state are seen before it is finished, and there are no cycles but pauses.
  void DiscoverState(const fst::FSTState& state) override {
    if (state.IsFinal()) leadsToEnd_.insert(state.id());
  }
  void ExploreTreeArc(fst::StateId from, const fst::FSTArc& arc) override {
    pending_[arc.target].push_back({from, arc.output});
  }
  void ExploreNonTreeArc(fst::StateId from, const fst::FSTArc& arc) override {
    if (leadsToEnd_.contains(arc.target)) Keep(from, arc.output);
  }
  void FinishState(fst::StateId state) override {
    const auto arcs = pending_.extract(state);
    if (arcs.empty() || !leadsToEnd_.contains(state)) return;
    for (const auto& [from, word] : arcs.mapped()) Keep(from, word);
  }
  void Keep(fst::StateId from, fst::Label word) {
    leadsToEnd_.insert(from);
    if (fst::IsWordLabel(word)) words.insert(word);
  }

  struct Entrance {
    fst::StateId from;
    fst::Label word;
  };
  std::unordered_set<fst::StateId> leadsToEnd_;
  std::unordered_map<fst::StateId, std::vector<Entrance>> pending_;
};

// The tags on all ways. Labels of words may look like them, so there may seem to be more.
class TagWalk final : public fst::FSTDfsContext {
 public:
  using FSTDfsContext::FSTDfsContext;
  boost::unordered_flat_set<fst::Label> tags;

 private:
  void ExploreTreeArc(fst::StateId, const fst::FSTArc& arc) override { Note(arc.output); }
  void ExploreNonTreeArc(fst::StateId, const fst::FSTArc& arc) override { Note(arc.output); }
  void Note(fst::Label label) {
    if ((label & fst::kLabelTagBit) != 0) tags.insert(label);
  }
};

// The phrases, each in its own tag, with the branch penalties that they have where their tags are
// joined: one of many names is chosen, whatever their tags are. A state is copied for each joined
// state that stands for it.
class JoinedPenalties final : public fst::FSTDfsContext {
 public:
  explicit JoinedPenalties(const Ref<fst::FSTJoinTags>& joined)
      : JoinedPenalties(joined, NewRef<fst::FSTBranchPenalty>(joined)) {}

  // LimitError when names have so much in common that there would be far more copies than states.
  Ref<fst::FSTFlat> Make() {
    mostCopies_ = (1 << 17) + 32 * std::uint64_t{fst::FSTCount(phrases()).nbrStates};
    Dfs();
    if (!copies_.empty()) builder_.SetInitialState(0);
    return builder_.Finish();
  }

 private:
  using Pair = std::pair<std::uint32_t, std::uint32_t>;
  struct Hash {
    using is_avalanching = void;
    std::uint64_t operator()(const Pair& pair) const noexcept {
      return fst::HashWords(pair.first, pair.second);
    }
  };

  JoinedPenalties(const Ref<fst::FSTJoinTags>& joined, Ref<fst::FST> weighed)
      : FSTDfsContext(*weighed), joined_(joined), weighed_(std::move(weighed)) {}

  fst::FST& phrases() const { return *joined_->BorrowComponentFst(0); }
  fst::StateId IdOf(fst::StateId state, fst::StateId joined) {
    return copies_.FindOrAdd(Pair{state, joined}).first;
  }

  void DiscoverState(const fst::FSTState& joined) override {
    if (copies_.size() > mostCopies_) throw LimitError("The list has too many phrases");
    // By what they consume and where they lead in the phrases.
    boost::unordered_flat_map<Pair, const fst::FSTArc*, Hash> arcs;
    for (const fst::FSTArc& arc : joined.Arcs()) {
      for (const fst::StateId to : joined_->FetchMembers(arc.target)) {
        arcs.try_emplace({arc.input, to}, &arc);
      }
    }
    for (const fst::StateId id : joined_->FetchMembers(joined.id())) {
      const fst::FSTState state = phrases().FetchState(id, fst::kQueryAny);
      if (!state) continue;
      const fst::StateId copy = IdOf(id, joined.id());
      builder_.AddState(copy, state.flags(), joined.finalWeight());
      for (const fst::FSTArc& arc : state.Arcs()) {
        const auto found = arcs.find({arc.input, arc.target});
        if (found == arcs.end()) continue;
        const fst::FSTArc& weighed = *found->second;
        builder_.AddArc(copy,
                        {IdOf(arc.target, weighed.target), arc.input, arc.output, weighed.weight});
      }
    }
  }

  Ref<fst::FSTJoinTags> joined_;
  Ref<fst::FST> weighed_;
  std::uint64_t mostCopies_ = 0;
  fst::IndexedSet<Pair, Hash> copies_;  // states of the phrases, with the joined ones
  fst::FSTFlatBuilder builder_;
};

// What searches see of a list. How large it is, and what is stored of that, its own network tells.
class SearchedList final : public fst::FSTUnaryOperator {
 public:
  SearchedList(Ref<fst::FST> list, Ref<fst::FST> searched)
      : FSTUnaryOperator(fst::FSTKIND_OPERATOR, std::move(list)), searched_(std::move(searched)) {}

  fst::StateId GetInitialStateId() override { return searched_->GetInitialStateId(); }
  fst::FSTState FetchState(fst::StateId id, fst::FSTQuery query) override {
    return searched_->FetchState(id, query);
  }
  fst::Weight GetFinalStateWeight(fst::StateId id) override {
    return searched_->GetFinalStateWeight(id);
  }
  fst::StateId GetMaxStateId() override {
    return fst::MemberStates::AddStates(source().GetMaxStateId(),
                                        fst::FSTJoinTags::kMostJoinedStates);
  }
  void Reset() override {
    FSTUnaryOperator::Reset();
    searched_->Reset();
  }

 private:
  Ref<fst::FST> searched_;
};

}  // namespace

void ListContext::CheckEditable() const {
  const std::uint32_t state = GetState();
  const bool isEditable = state == LISTCTX_STATE_MODIFIED || state == LISTCTX_STATE_EDITABLE;
  if (!phrases_) throw StateError(state, "The list can't be edited any more");
  if (!isEditable || IsSearched()) throw StateError(state, "The list is in use");
}

fst::Label ListContext::OutputOf(std::uint32_t word) const noexcept {
  return hasStrings_ || hasIdMap_ ? word : table_[word].userId.low;
}

TranscriptionStatus ListContext::AddEntries(std::span<const ListCtxEntry> phrase) {
  CheckEditable();
  boost::container::small_vector<PronunciationRecord, 8> records;
  records.reserve(phrase.size());
  for (std::size_t i = 0; i < phrase.size(); ++i) {
    const ListCtxEntry& entry = phrase[i];
    const bool isWord = entry.kind == ListCtxEntry::Word;
    // Such an id would be no word's label. A tag may have none.
    const bool isNoLabel = !hasStrings_ && !hasIdMap_ && !fst::IsWordLabel(entry.userId.low) &&
                           (isWord || entry.userId.low != CtxUserId().low);
    if (isNoLabel || (hasStrings_ && !entry.spelling)) return Refuse(i);
    records.push_back({entry.items, !isWord});
  }
  if (BorrowAcMod() == nullptr) throw StateError(GetState(), "The list has no acoustic model");
  const TranscriptionExpansion expansion(records, *BorrowAcMod(), std::pmr::new_delete_resource());
  if (!expansion.status().complete) return expansion.status();
  if (const auto bad = FindBadTag(phrase)) return *bad;

  // All that can go wrong with a pronunciation does so before the first word is entered.
  const NewWords words = [&] {
    try {
      return PrepareWords(phrase, expansion);
    } catch (const LimitError&) {
      // Perhaps the dictionary is only full of what was removed.
      DropUnusedEntries();
      return PrepareWords(phrase, expansion);
    }
  }();
  boost::container::small_vector<FSTLabels, 8> labels;
  labels.reserve(phrase.size());
  const auto takeBack = [&] {
    for (const FSTLabels& arc : labels) {
      if (arc.input != fst::FST_LABEL_EPSILON) pronunciations_->Release(arc.input);
    }
  };
  try {
    auto word = words.begin();
    for (const ListCtxEntry& entry : phrase) {
      labels.push_back({fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, 0});
      if (entry.kind == ListCtxEntry::Tag) {
        labels.back().output = UseTag(entry);
      } else {
        UseWord(*word++, labels.back());
      }
    }
    // A phrase that is there already uses nothing twice.
    if (!phrases_->AddSequence(labels)) takeBack();
  } catch (...) {
    takeBack();
    hasRemovedPhrases_ = true;  // the table may have its words
    throw;
  }
  RestartCompiler();
  isModified_ = true;
  return expansion.status();
}

ListContext::NewWords ListContext::PrepareWords(std::span<const ListCtxEntry> phrase,
                                                const TranscriptionExpansion& expansion) {
  const PhoneId anyPhone = BorrowAcMod()->BorrowPhoneticTree().anyPhone;
  NewWords words;
  words.reserve(expansion.size());
  for (const ListCtxEntry& entry : phrase) {
    if (entry.kind != ListCtxEntry::Word) continue;
    const std::string_view spelling = entry.spelling.value_or("");
    NewWord word{table_.Find(spelling, entry.userId), spelling, entry.userId, {}};
    const auto present =
        word.known == ListWordTable::kNone ? std::nullopt : pronunciations_->Find(word.known);
    if (!present || pronunciations_->GetUseCount(*present) == 0) {
      for (const TranscriptionItem& item : expansion[words.size()]) {
        word.transcriptions.push_back(MakeWordTranscription(item, anyPhone, *hmmDict_));
      }
    }
    words.push_back(std::move(word));
  }
  return words;
}

std::vector<bool> ListContext::FindUsedEntries() const {
  std::vector<bool> isUsed(hmmDict_->size());
  if (!isUsed.empty()) isUsed[0] = true;  // the pause
  for (std::uint32_t word = 0; word != pronunciations_->size(); ++word) {
    for (const fst::Transcription transcription : pronunciations_->GetTranscriptions(word)) {
      for (const std::uint16_t symbol : transcription) {
        if (symbol < isUsed.size()) isUsed[symbol] = true;
      }
    }
  }
  return isUsed;
}

void ListContext::DropUnusedEntries() {
  const std::vector<bool> isUsed = FindUsedEntries();
  if (std::ranges::find(isUsed, false) == isUsed.end()) return;
  const std::vector<HMMDict::EntryId> newEntries = HMMDict::NumberKept(isUsed);
  // Whoever has seen the list keeps the former one.
  hmmDict_ = std::make_shared<HMMDict>(*hmmDict_, isUsed);
  pronunciations_->RenumberSymbols(newEntries);
  RestartCompiler();
  NoteChange();
}

void ListContext::UseWord(const NewWord& word, FSTLabels& arc) {
  const std::uint32_t index = word.known != ListWordTable::kNone
                                  ? word.known
                                  : table_.FindOrAdd(word.spelling, word.userId);
  arc.output = OutputOf(index);
  const auto present = pronunciations_->Find(index);
  // A new word may stand twice in its first phrase.
  if (present && pronunciations_->GetUseCount(*present) != 0) {
    pronunciations_->AddUse(*present);
    arc.input = *present;
    return;
  }
  for (const auto& transcription : word.transcriptions) {
    arc.input = pronunciations_->Add(index, transcription);
  }
}

fst::Label ListContext::UseTag(const ListCtxEntry& entry) {
  if (!tags_) tags_ = std::make_shared<ExtInfo>();
  const TagKey key = KeyOf(*entry.spelling, entry.userId);
  if (const auto known = tagLabels_.find(key); known != tagLabels_.end()) return known->second;
  hasTagsToJoin_ |= tags_->FindTagByName(*entry.spelling).has_value();
  // A list that was stored has places for others where tags were removed.
  while (tags_->LookupTag({}, fst::kLabelTagBit | nbrTagLabels_).found) ++nbrTagLabels_;
  // Nobody else gets it when this fails: it may have its name by then.
  const fst::Label label = fst::kLabelTagBit | nbrTagLabels_++;
  tags_->AddTag(label, *entry.spelling, entry.userId);
  tagLabels_.emplace(key, label);
  return label;
}

bool ListContext::AddAlternatives(const ListCtxEntry& entry, std::vector<FSTLabels>& alternatives) {
  if (entry.kind == ListCtxEntry::Tag) {
    if (!entry.spelling) return false;
    const auto tag = tagLabels_.find(KeyOf(*entry.spelling, entry.userId));
    if (tag == tagLabels_.end()) return false;
    alternatives.push_back({fst::FST_LABEL_EPSILON, tag->second, 0});
    return true;
  }
  if (entry.kind != ListCtxEntry::Word) return false;
  const std::size_t before = alternatives.size();
  const auto add = [&](std::uint32_t word) {
    const auto present = pronunciations_->Find(word);
    if (word != 0 && present && pronunciations_->GetUseCount(*present) != 0) {
      alternatives.push_back({*present, OutputOf(word), 0});
    }
    return false;  // there may be more
  };
  if (hasStrings_ && entry.spelling) {
    // An empty spelling is none, and isn't found.
    const std::uint32_t word =
        entry.spelling->empty() ? ListWordTable::kNone : table_.Find(*entry.spelling, entry.userId);
    if (word != ListWordTable::kNone) add(word);
  } else {
    table_.VisitWithId(entry.userId, add);
  }
  return alternatives.size() != before;
}

std::uint64_t ListContext::RemoveEntries(std::span<const ListCtxEntry> phrase,
                                         fst::FSTIncrementalMinimization::Match match) {
  CheckEditable();
  const std::uint64_t nbrRemoved = RemovePhrases(phrase, match);
  if (nbrRemoved != 0 || sharedTagIds_.empty()) return nbrRemoved;
  std::vector<ListCtxEntry> stored(phrase.begin(), phrase.end());
  for (ListCtxEntry& entry : stored) {
    if (entry.kind != ListCtxEntry::Tag || !entry.spelling) continue;
    const auto shared = sharedTagIds_.find(std::string(*entry.spelling));
    if (shared != sharedTagIds_.end()) entry.userId = shared->second;
  }
  return RemovePhrases(stored, match);
}

std::uint64_t ListContext::RemovePhrases(std::span<const ListCtxEntry> phrase,
                                         fst::FSTIncrementalMinimization::Match match) {
  std::vector<FSTLabels> alternatives;
  std::vector<std::uint32_t> ends;
  for (const ListCtxEntry& entry : phrase) {
    if (!AddAlternatives(entry, alternatives)) return 0;
    ends.push_back(static_cast<std::uint32_t>(alternatives.size()));
  }
  const auto removed = phrases_->RemoveSequences(alternatives, ends, match);
  if (removed.nbrSequences == 0) return 0;
  for (const fst::Label label : removed.labels) {
    if (fst::SignedLabel(label) >= 0) pronunciations_->Release(label);
  }
  RestartCompiler();
  isModified_ = true;
  hasRemovedPhrases_ = true;
  return removed.nbrSequences;
}

// Committing.

Ref<fst::FST> ListContext::Source() const {
  return phrases_ ? Ref<fst::FST>(phrases_) : compactPhrases_;
}

Ref<fst::FSTCompiler> ListContext::MakeCompiler(Ref<fst::FST> source) const {
  if (HasBranchPenalties()) {
    const Ref<fst::FST> weighed =
        hasTagsToJoin_ ? Ref<fst::FST>(JoinedPenalties(JoinTags(std::move(source))).Make())
                       : NewRef<fst::FSTBranchPenalty>(std::move(source));
    // Searches don't look at what it costs to end, so it has to stand on the arcs that lead there.
    source = fst::FSTNormalize(*weighed);
  }
  return CompileSyntaxFst(std::move(source), pronunciations_);
}

void ListContext::RestartCompiler() {
  if (!compiler_) return;
  compiler_->SetTranscriptions(pronunciations_);
  SetFst(fst_);
}

Ref<fst::FSTJoinTags> ListContext::JoinTags(Ref<fst::FST> source) const {
  return NewRef<fst::FSTJoinTags>(
      std::move(source), [tags = tags_](fst::Label label) { return tags->GetNameById(label); });
}

// Tags are joined in what searches see only: files have the list as it is.
Ref<fst::FST> ListContext::MakeSearchedFst() {
  if (!hasTagsToJoin_) return fst_;
  if (!compiler_) return JoinTags(fst_);
  const Ref<fst::FST> phrases(compiler_->BorrowComponentFst(0));
  return NewRef<SearchedList>(fst_, CompileSyntaxFst(JoinTags(phrases), pronunciations_));
}

void ListContext::Commit() {
  if (IsInUse() || IsSearched()) throw StateError(GetState(), "The list is in use");
  const ParamValue level = params_.GetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL);
  if (!isModified_) {
    if (level == committedLevel_) return;
    if (level < committedLevel_) {
      throw NotSupportedError(
          "Multiple commit calls with lower optimization levels are not supported!");
    }
  }
  // What belongs to nobody needs room in other grammars. It goes when it is more than half of the
  // dictionary, when that takes much of the room that there is, or when it will be bound to a packed
  // network.
  if (Source() && hmmDict_ &&
      (level >= 2 || (hasRemovedPhrases_ && hmmDict_->size() > HMMDict::kMaxEntries / 4) ||
       hmmDict_->size() > 2 * (pronunciations_->GetNbrSymbols() + 1))) {
    DropUnusedEntries();
  }
  // Everything is made before anything is given up.
  Ref<fst::FSTCompiler> compiler = compiler_;
  Ref<fst::FST> compactPhrases = compactPhrases_;
  if (level != 0 && phrases_) {
    phrases_->GarbageCollection();
    // It has numbered the states anew.
    if (compiler) compiler->SetTranscriptions(pronunciations_);
  }
  if (level == 1 && phrases_) {
    const Ref<fst::FSTFlat> smallest = fst::FSTMinimize(*phrases_);
    compactPhrases = fst::FSTFieldSyntax::FromFST(*fst::FSTNormalize(*smallest));
    compiler = MakeCompiler(compactPhrases);
  } else if (Source() && (isCompilerStale_ || !compiler || (isModified_ && HasBranchPenalties()))) {
    compiler = MakeCompiler(Source());
  }
  // One that is packed already lies beneath the scaled one that searches see.
  Ref<fst::FST> network = compiler ? Ref<fst::FST>(compiler) : fst_;
  if (level >= 2) {
    const Ref<fst::FST> source = compiler ? Ref<fst::FST>(fst::FSTMinimize(*compiler)) : fst_;
    network =
        fst::FSTPacked3::FromFST(*fst::FSTNormalize(*source), level == 2 ? fst::kPackedOdl : 0);
    compiler = nullptr;
    compactPhrases = nullptr;
  }

  SetFst(std::move(network));
  NoteChange();
  if (level != 0) phrases_ = nullptr;
  compactPhrases_ = std::move(compactPhrases);
  compiler_ = std::move(compiler);
  isCompilerStale_ = false;
  committedLevel_ = level;
  isModified_ = false;
}

// User ids.

bool ListContext::HasUserId(const CtxUserId& userId) {
  return HasUserIds() &&
         table_.VisitWithId(userId, [this](std::uint32_t word) { return IsOnPhrase(word); });
}

std::vector<CtxUserId> ListContext::FetchUserIds() {
  std::vector<CtxUserId> userIds;
  if (!HasUserIds()) return userIds;
  const std::vector<bool> isOnPhrase = FindWordsOnPhrases();
  for (std::uint32_t word = 1; word < table_.size(); ++word) {
    if (isOnPhrase[word]) userIds.push_back(table_[word].userId);
  }
  return userIds;
}

bool ListContext::IsPronounced(std::uint32_t word) const {
  const auto entry = pronunciations_->Find(word);
  return entry && pronunciations_->GetUseCount(*entry) != 0;
}

bool ListContext::IsOnPhrase(std::uint32_t word) {
  if (word == 0 || !hasRemovedPhrases_) return true;
  // As long as there are pronunciations, they are counted.
  if (Source() || pronunciations_->GetNbrInUse() != 0) return IsPronounced(word);
  // A list that was stored packed has only its network, which stays as it is.
  if (isInNetwork_.empty()) {
    WordWalk walk(*fst_);
    walk.Dfs();
    for (std::uint32_t i = 0; i != table_.size(); ++i) {
      isInNetwork_.push_back(walk.words.contains(OutputOf(i)));
    }
  }
  return isInNetwork_[word];
}

std::vector<bool> ListContext::FindWordsOnPhrases() {
  std::vector<bool> isOnPhrase(table_.size());
  for (std::uint32_t word = 0; word != table_.size(); ++word) isOnPhrase[word] = IsOnPhrase(word);
  return isOnPhrase;
}

std::shared_ptr<const ExtInfo> ListContext::FindTagsOnPhrases() {
  if (!tags_ || tags_->GetNbrTags() == 0) return nullptr;
  if (!hasRemovedPhrases_) return tags_;
  const Ref<fst::FST> phrases = Source() ? Source() : fst_;
  TagWalk walk(*phrases);
  walk.Dfs();
  const auto found = std::make_shared<ExtInfo>();
  fst::Label last = fst::kLabelTagBit;
  for (std::uint32_t i = 0; i != tags_->GetNbrTags(); ++i) {
    const IExtInfo::Tag tag = tags_->GetTagByIndex(i);
    if (!walk.tags.contains(tag.label)) continue;
    found->AddTag(tag.label, tags_->GetNameById(tag.label), tag.userId);
    last = std::max(last, tag.label);
  }
  // Whoever adds a tag may number it by how many there are. So the others keep their places, or two
  // people would share one. A damaged list may have any labels.
  constexpr std::uint32_t kMostPlaces = 1 << 20;
  last = std::min(last, fst::kLabelTagBit + kMostPlaces);
  for (fst::Label label = fst::kLabelTagBit; label < last; ++label) found->AddTag(label);
  return found->GetNbrTags() != 0 ? found : nullptr;
}

}  // namespace tessal
