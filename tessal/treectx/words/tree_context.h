// A list of words and phrases, each with its pronunciations.
//
// Words are numbered from 0 in the order in which they were added, those of phrases included. A
// list is changed only while no recogniser has it; a change that fails leaves it as it was, but for
// entries of the dictionary that nothing uses.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "tessal/context/context.h"
#include "tessal/context/ctx_factory.h"
#include "tessal/context/layers/fst_update.h"
#include "tessal/distance/lexicon/transcription_expansion.h"
#include "tessal/platform/host_text.h"
#include "tessal/treectx/words/tree_context_parts.h"
#include "tessal/treectx/words/tree_ctx.h"

namespace tessal {

// Options of an empty list, ORed.
//
// Single words are heard within a sentence: the root is any speech, and words end all along. A
// second pass leaves about one of them; for all, set ZR_CTX_PRIVPARAM_SINGLEPASS, and
// ZR_CTX_PARAM_MAXNBEST to 100: each hypothesis is a word then.
inline constexpr std::uint32_t TREECTX_OPT_PLACEHOLDER = 1;
inline constexpr std::uint32_t TREECTX_OPT_FLATLIST = 2;  // words have texts
// Leave out the run of equal units with which words begin or end.
inline constexpr std::uint32_t TREECTX_OPT_TRIMSTART = 4;
inline constexpr std::uint32_t TREECTX_OPT_TRIMEND = 8;

// What an empty list consists of; see the first constructor of TreeContext.
TreeContextParts MakeEmptyTreeParts(const AcMod& model, std::uint32_t options,
                                    std::uint32_t treeType, std::uint32_t maxWords);

struct TreeCtxWord {
  HostText text;
  std::uint32_t userId = 0xFFFFFFFF;         // all ones: none
  std::span<const TranscriptionItem> items;  // how it is said; any of them will do
};

// For lists that grow.
class ITreeCtxAddStrings {
 public:
  static constexpr InterfaceId kInterfaceId = 0x1f8cc6af;
  virtual ~ITreeCtxAddStrings() = default;

  // Adds a word, or several as a phrase. A status that isn't complete names the word, and perhaps
  // the item, because of which nothing was added. LimitError when the list is full.
  virtual TranscriptionStatus AddStrings(std::span<const TreeCtxWord> words) = 0;
  // Gives every word the user id map[id] instead of its id; an empty map changes nothing.
  // InternalError for an id that the map doesn't have.
  virtual void RemapUserIds(std::span<const std::uint32_t> map) = 0;
};

class TreeContext final : public Context,
                          public ITreeCtx,
                          public ITreeCtxAddStrings,
                          public IPatchable,
                          public IArchivable {
 public:
  // An empty list with user ids. `treeType` is 0 for phones in full context, 1 for those that know
  // only the right neighbour of the first one, 2 for none; other types are a NotSupportedError.
  // DataError when the model has no phone for any speech.
  TreeContext(Ref<AcMod> model, std::uint32_t options = 0, std::uint32_t treeType = 0,
              std::uint32_t maxWords = 1);
  // From parts that fit each other. Words without a user id or pronunciations may be missing there.
  TreeContext(Ref<AcMod> model, WordStrings texts, TreeContextParts parts);
  explicit TreeContext(const CtxFactory::Source& source);

  // Takes in the words of another list; both must have user ids, and the other one no phrases.
  // `idOffset` is added to the ids that it has. Where wordMap[w] isn't 0, its word w is the word
  // wordMap[w] - 1 here, and gets no leaf beside that one's.
  void MergeCtx(TreeContext& other, std::uint32_t idOffset,
                std::span<const std::uint32_t> wordMap = {});

  // The words in use.
  std::uint32_t GetNbrWords() const noexcept { return parts_.pronunciations.GetNbrWords(); }
  // The user ids by word; empty when they have none.
  std::span<const std::uint32_t> BorrowIdMap() const noexcept;
  // REQUIRES: the list has user ids, and this word.
  void SetUserId(std::uint32_t word, std::uint32_t id) noexcept { (*parts_.userIds)[word] = id; }

  // --- ICtx ---
  std::uint32_t GetKind() const override { return CTXKIND_TREE; }
  bool HasUserIds() const override { return parts_.userIds.has_value(); }
  CtxUserId GetUserId(std::uint32_t word) override;

  // --- ITreeCtx ---
  const HMMDict& GetHmmDict() const override { return *parts_.dictionary; }
  const WordTree& GetTree() const override { return parts_.tree; }
  const IWordPronunciations& GetPronunciations() const override { return parts_.pronunciations; }
  std::uint32_t GetStartWord() const override { return parts_.startWord; }
  std::uint32_t GetEndWord() const override { return parts_.endWord; }

  // --- ITreeCtxAddStrings ---
  TranscriptionStatus AddStrings(std::span<const TreeCtxWord> words) override;
  void RemapUserIds(std::span<const std::uint32_t> map) override;

  // --- IPatchable ---
  // Takes in the words and phrases of a stored list. LimitError when there is no room for them: a
  // list to which words were added stays one that can be stored. Others may become larger, only to
  // be searched.
  void ApplyUpdate(Ref<RandomReader> update, UpdateRefusal* refusal) override;

  // --- IArchivable ---
  void Archive(BlockStreamWriter& writer) override;
  bool IsReadyToArchive() const override { return !IsLoadedOnRecognizer(); }

 private:
  void AddTreeParams(ParamValue isForTables);
  void CheckCanChange() const;
  void CheckMode(const WordTree& other) const;
  void MergeStream(const BlockStreamReader& stream);
  // Runs `change`, which only adds, and takes back what it has done when it fails.
  template <class Change>
  void AllOrNothing(const Change& change);
  void Append(const TreeContextParts& other, std::uint32_t idOffset,
              std::span<const std::uint32_t> wordMap);

  ParamValue ComputeMaxActive() override;
  void* QueryInterfaceById(InterfaceId id) override;

  TreeContextParts parts_;
  bool isTaught_ = false;  // AddStrings has added words, which may be in no file
  // An estimate looks at the whole tree, and every search begins with one.
  std::optional<std::uint32_t> searchSize_;
};

// Makes `factory` know stored word lists.
void AddTreeContext(CtxFactory& factory);

}  // namespace tessal
