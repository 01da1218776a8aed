// A list of phrases that is edited while the engine runs.
//
// A phrase is a sequence of words, parts of which may stand between two tags. The phrases lie in
// the smallest FST that has them, FSTIncrementalMinimization, whose arcs say
//
//     input: the word's entry in the table of pronunciations     output: the word
//
// A commit makes of it what searches see: the same FST behind a compiler that expands the
// pronunciations (level 0), a smaller copy behind a compiler (level 1), or the whole network,
// packed (levels 2 and 3). Only at level 0 can the list be edited afterwards.
//
//     auto list = NewRef<ListContext>(model, ListIds::Spellings, 32);
//     const TranscriptionItem item{TranscriptionType::Text, "lIsn", {}};
//     list->AddEntries({{{.spelling = "listen", .userId = {}, .items = {&item, 1}}}});
//     list->Commit();
//     recognizer.AddCtx(list);
//
// To change it, take it off the recogniser, edit, commit, and give it back. One that stands in a slot
// of another grammar is taken out there (ICtxHostSlots::RemoveGuest), and put back behind the commit;
// the other grammar stays on the recogniser meanwhile.
//
// In a phone book, each name can stand in a tag with an id of its own, by which the host knows whom
// to call: 100,000 of them are heard as well as in one tag. People of the same name are hypotheses
// of their own.
//
// Take it for names that are said within a sentence, as in "call Ann": it can stand in a slot of
// another grammar, which a LexTreeContext can't.
#pragma once

#include <boost/container/small_vector.hpp>
#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tessal/context/ctx_factory.h"
#include "tessal/context/fst_context.h"
#include "tessal/context/fst_transcription_table.h"
#include "tessal/context/list/word_table.h"
#include "tessal/distance/lexicon/transcription_expansion.h"
#include "tessal/fst/toolkit/incremental_minimization.h"
#include "tessal/fst/views/join_tags.h"
#include "tessal/platform/host_text.h"

namespace tessal {

inline constexpr std::uint32_t LISTCTX_STATE_MODIFIED = 0x350747e5;  // since the last commit
inline constexpr std::uint32_t LISTCTX_STATE_EDITABLE = 0x3513b79c;
inline constexpr std::uint32_t LISTCTX_STATE_COMPACT = 0x35f2129b;  // no more editing
inline constexpr std::uint32_t LISTCTX_STATE_UPDATING = 0x3513cba9;
inline constexpr std::uint32_t LISTCTX_STATE_INUSE = 0x3513e3d8;  // on a recogniser

inline constexpr ParamId ZR_LISTCTX_PARAM_USERIDRANGE = 0x46bb7ad1;  // bits of the user ids
inline constexpr ParamValue ZR_FSTCTX_WORDSCORE_MODE_WORDPENALTY = 1;
// Words cost more where there are many to choose from.
inline constexpr ParamValue ZR_FSTCTX_WORDSCORE_MODE_BRANCHPENALTY = 2;

// What results can say of a word. Without either it is the low word of the user id.
enum class ListIds : std::uint8_t { None = 0, Spellings = 1, UserIds = 2, Both = 3 };

// One element of a phrase.
struct ListCtxEntry {
  enum Kind : std::uint32_t {
    Word = 0,
    Tag = 1,  // opens a tag or, with the same name and user id, closes it
  };
  std::optional<HostText> spelling;
  CtxUserId userId;
  std::span<const TranscriptionItem> items;  // how it is said; any of them will do
  std::uint32_t kind = Word;
};

class IListCtx {
 public:
  static constexpr InterfaceId kInterfaceId = 0x3561810d;
  virtual ~IListCtx() = default;

  // Adds a phrase. A status that isn't complete names the entry, and perhaps the item, because of
  // which nothing was changed. A word that is on a phrase already keeps its pronunciations.
  // StateError when the list can't be edited.
  virtual TranscriptionStatus AddEntries(std::span<const ListCtxEntry> phrase) = 0;
  // Removes the phrases that consist of these entries, or begin with them: without entries,
  // Match::Beginning removes every phrase. A word is known by both its spelling and its user id, so
  // give the id that it was added with; words without spelling stand for all with their user id.
  // Returns how many phrases there were: 0 is no failure.
  virtual std::uint64_t RemoveEntries(std::span<const ListCtxEntry> phrase,
                                      fst::FSTIncrementalMinimization::Match match) = 0;
  // Makes the network for searches, at the level of ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL.
  // NotSupportedError for a level below the last one, unless the phrases have changed.
  virtual void Commit() = 0;

  // Both know the words that are on a phrase.
  virtual bool HasUserId(const CtxUserId& userId) = 0;
  virtual std::vector<CtxUserId> FetchUserIds() = 0;
};

class ListContext final : public FstContext, public IListCtx, public IArchivable {
 public:
  // Without phrases. `userIdRange` is the number of bits of the user ids, 32 or 64: it says how
  // they are stored.
  ListContext(Ref<AcMod> model, ListIds ids, std::uint32_t userIdRange);
  explicit ListContext(const CtxFactory::Source& source);

  // --- ICtx ---
  std::uint32_t GetState() const override;
  bool IsClosable() const { return !IsInUse(); }
  bool HasStrings() const override { return hasStrings_; }
  bool HasIdMap() const override { return hasIdMap_; }
  bool HasUserIds() const override { return hasIdMap_ || !hasStrings_; }
  std::optional<std::string> FetchString(std::uint32_t word) override;
  CtxUserId GetUserId(std::uint32_t word) override;

  // --- ICtxFst ---
  const IExtInfo* BorrowExtInfo() const override { return tags_.get(); }
  const IExtInfoLookup* BorrowExtInfoLookup() const override { return tags_.get(); }

  // --- ICtxUpdate ---
  std::uint32_t GetNbrIds() const override { return hasIdMap_ ? table_.size() : 0; }
  std::uint32_t GetNbrStrings() const override { return hasStrings_ ? table_.size() : 0; }

  // --- IGuestFstCtx ---
  // A list that was changed must be committed first.
  void BeginUse(CtxUse use) override;
  void ArchiveGuest(BlockStreamWriter& writer) override;

  // --- IArchivable ---
  void Archive(BlockStreamWriter& writer) override;
  bool IsReadyToArchive() const override;

  // --- IListCtx ---
  TranscriptionStatus AddEntries(std::span<const ListCtxEntry> phrase) override;
  std::uint64_t RemoveEntries(std::span<const ListCtxEntry> phrase,
                              fst::FSTIncrementalMinimization::Match match) override;
  void Commit() override;
  bool HasUserId(const CtxUserId& userId) override;
  std::vector<CtxUserId> FetchUserIds() override;

  // --- IConfig ---
  // What changes the network can be set only while phrases were changed.
  void SetParam(ParamId id, ParamValue value) override;
  void ResetParamToFactorySetting(ParamId id) override { SetParam(id, GetFactorySetting(id)); }
  bool IsParamValueValid(ParamId id, ParamValue value) const override;

 private:
  // A word of a phrase that is added: one that is there, or what it takes to make it.
  struct NewWord {
    std::uint32_t known;  // kNone: it isn't in the table yet
    std::string_view spelling;
    CtxUserId userId;
    // None: it has some already.
    boost::container::small_vector<std::vector<HMMDict::EntryId>, 1> transcriptions;
  };
  // Most phrases are short.
  using NewWords = boost::container::small_vector<NewWord, 4>;

  // The name and the user id of a tag.
  using TagKey = std::pair<std::string, std::uint64_t>;
  static TagKey KeyOf(std::string_view name, const CtxUserId& userId) {
    return {std::string(name), std::uint64_t{userId.high} << 32 | userId.low};
  }

  void AddListParams(ParamValue userIdRange);
  void ReadWords(const BlockStreamReader& stream);
  void ReadPhrases(const BlockStreamReader& stream);
  void ReadTags(const BlockStreamReader& stream);
  void WriteList(BlockStreamWriter& writer);

  bool IsInUse() const noexcept {
    return IsUsed(CtxUse::Recognizer) || IsUsed(CtxUse::Update) || IsUsed(CtxUse::Guest);
  }
  void CheckEditable() const;
  void CheckCommitted() const;
  void SetWordScoreMode(ParamValue mode);

  NewWords PrepareWords(std::span<const ListCtxEntry> phrase,
                        const TranscriptionExpansion& expansion);
  // The entries of the dictionary that words on phrases have.
  std::vector<bool> FindUsedEntries() const;
  // Makes the dictionary anew without the others. Its entries get other numbers.
  void DropUnusedEntries();
  // Gives the arc the word and the entry of its pronunciations, which gets one use more. When this
  // fails, that use has begun if the arc has the entry.
  void UseWord(const NewWord& word, fst::FSTLabels& arc);
  fst::Label UseTag(const ListCtxEntry& entry);
  fst::Label OutputOf(std::uint32_t word) const noexcept;
  bool AddAlternatives(const ListCtxEntry& entry, std::vector<fst::FSTLabels>& alternatives);

  std::uint64_t RemovePhrases(std::span<const ListCtxEntry> phrase,
                              fst::FSTIncrementalMinimization::Match match);

  Ref<fst::FST> Source() const;
  bool HasBranchPenalties() const {
    return params_.GetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE) ==
           ZR_FSTCTX_WORDSCORE_MODE_BRANCHPENALTY;
  }
  Ref<fst::FSTCompiler> MakeCompiler(Ref<fst::FST> source) const;
  Ref<fst::FSTJoinTags> JoinTags(Ref<fst::FST> source) const;
  // After the phrases or their pronunciations have changed.
  void RestartCompiler();
  Ref<fst::FST> MakeSearchedFst() override;
  fst::Weight GetCompiledWordPenalty() const override;
  bool IsPronounced(std::uint32_t word) const;
  bool IsOnPhrase(std::uint32_t word);
  std::vector<bool> FindWordsOnPhrases();
  // Null: there are none.
  std::shared_ptr<const ExtInfo> FindTagsOnPhrases();

  CtxView DescribeGrammar() const override;
  void* QueryInterfaceById(InterfaceId id) override;

  bool hasStrings_ = false;
  bool hasIdMap_ = false;
  ListWordTable table_;
  std::shared_ptr<ExtInfo> tags_;  // null: there are none
  bool hasTagsToJoin_ = false;     // some with the same name
  boost::unordered_flat_map<TagKey, fst::Label> tagLabels_;
  std::uint32_t nbrTagLabels_ = 0;  // all below are in use
  // By their names, the tags of which phrases may have other user ids. Once, all phrases were stored
  // in the first tag of a name, whatever their own ids, and hosts still remove them by these.
  boost::unordered_flat_map<std::string, CtxUserId> sharedTagIds_;

  Ref<fst::FSTIncrementalMinimization> phrases_;  // null: no more editing
  Ref<fst::FST> compactPhrases_;                  // of level 1
  Ref<FstTranscriptionTable> pronunciations_ = NewRef<FstTranscriptionTable>();
  Ref<fst::FSTCompiler> compiler_;  // over either; null: the network is packed

  ParamValue committedLevel_ = 0;
  bool isModified_ = true;
  bool isCompilerStale_ = true;
  bool hasRemovedPhrases_ = false;
  std::vector<bool> isInNetwork_;  // by word, of a packed list, once somebody has asked
};

// Makes `factory` know stored lists.
void AddListContext(CtxFactory& factory);

}  // namespace tessal
