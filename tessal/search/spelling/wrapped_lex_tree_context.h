// A grammar of letters, for words that are spelled.
//
// It wraps a lexical tree whose phrases are letters, or names of letters, that may follow each
// other. The first search hears them in the tree and finds out where each letter lies. What it was
// is decided once more, for each letter alone: for that the wrapper has a small grammar in which a
// single letter stands between two pauses.
//
// Letters shorter than 120 ms, with the pause behind them, aren't heard. An example is at the top
// of spell_tree_search.h.
//
// Whoever sets a parameter of the wrapper sets it in the tree. The letters are changed there, too.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "tessal/context/context.h"
#include "tessal/context/ctx_factory.h"
#include "tessal/search/wordpair/word_pair_context.h"
#include "tessal/treectx/lextree/lex_tree_context.h"

namespace tessal {

class WrappedLexTreeContext final : public Context, public IArchivable {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_WRAPPEDLEXTREE;

  // Takes the tree over, whose parameters become those of a spelling.
  explicit WrappedLexTreeContext(Ref<LexTreeContext> letters);
  // DataError for a damaged stream, VersionError for one that is too new.
  explicit WrappedLexTreeContext(const CtxFactory::Source& source);

  LexTreeContext& GetEmbeddedCtx() const noexcept { return *letters_; }
  // The words are nodes of the tree's network, as that is now: keep a lease of the tree with it.
  WordPairContext& GetWordPairCtx();

  // --- ICtx ---
  std::uint32_t GetKind() const override { return CTXKIND_WRAPPEDLEXTREE; }
  IFactoryConfig& Config() override { return letters_->Config(); }
  bool HasStrings() const override { return letters_->HasStrings(); }
  std::optional<std::string> FetchString(std::uint32_t word) override {
    return letters_->FetchString(word);
  }
  void LoadOnRecognizer() override;
  void UnloadFromRecognizer() override;

  // --- IArchivable ---
  void Archive(BlockStreamWriter& writer) override;
  bool IsReadyToArchive() const override { return !IsLoadedOnRecognizer(); }

 private:
  void Wrap();
  void SetLetterParams();
  void* QueryInterfaceById(InterfaceId id) override;

  Ref<LexTreeContext> letters_;
  Ref<WordPairContext> singleLetter_;
  std::uint64_t revision_ = 0;  // of the tree, from which that was made
};

// Makes `factory` know stored grammars of this kind.
void AddWrappedLexTreeContext(CtxFactory& factory);

}  // namespace tessal
