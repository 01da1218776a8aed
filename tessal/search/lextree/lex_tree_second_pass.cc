/*
 * Builds the grammar for a second pass from the sentences that the lexical-tree search found.
 * Build fetches them, collects the pronunciations of their words and hands both to
 * MakeSequenceContext. Words keep their node numbers, while pronunciations are numbered anew in
 * the order in which the words were added.
 */
#include "tessal/search/lextree/lex_tree_second_pass.h"

#include <map>
#include <utility>
#include <vector>

#include "tessal/search/lextree/lex_tree_decoder.h"
#include "tessal/search/wordpair/sequence_context.h"

namespace tessal {
namespace {

// Of the words that were found. They are numbered word by word.
class FoundPronunciations final : public IWordPronunciations {
 public:
  explicit FoundPronunciations(const ILexTreeCtx& grammar) : grammar_(grammar) {}

  void Add(std::uint32_t word) {
    // A word comes up in many sentences but is added once, so its pronunciations stay in one
    // piece. If the first word has two, it gets the range 0 to 2, and the next one starts at 2.
    if (word >= GetNbrWords() || ranges_.contains(word)) return;
    const auto begin = static_cast<std::uint32_t>(wordEnds_.size());
    const auto added = grammar_.GetNetwork().GetWordEnds(word);
    wordEnds_.insert(wordEnds_.end(), added.begin(), added.end());
    ranges_[word] = {begin, static_cast<std::uint32_t>(wordEnds_.size())};
  }

  std::uint32_t GetNbrWords() const override { return grammar_.GetNetwork().GetNodeLimit(); }
  std::pair<std::uint32_t, std::uint32_t> GetRange(std::uint32_t word) const override {
    const auto found = ranges_.find(word);
    // A word that wasn't added has an empty range.
    return found != ranges_.end() ? found->second : std::pair(0u, 0u);
  }
  TranscriptionType Fetch(std::uint32_t pronunciation,
                          std::vector<std::uint16_t>& symbols) const override {
    return grammar_.GetTree().FetchPronunciation(wordEnds_[pronunciation], grammar_.GetHmmDict(),
                                                 symbols);
  }

 private:
  const ILexTreeCtx& grammar_;
  std::map<std::uint32_t, std::pair<std::uint32_t, std::uint32_t>> ranges_;
  std::vector<LexicalTree::WordEndId> wordEnds_;
};

}  // namespace

Ref<ICtx> LexTreeSecondPassBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                          std::uint32_t) {
  // Throws std::bad_cast if the decoder is of another kind.
  auto& search = dynamic_cast<LexTreeDP&>(decoder);
  ILexTreeCtx& grammar = search.grammar();
  FoundPronunciations pronunciations(grammar);
  WordSequences found;
  found.startWord = grammar.GetNetwork().GetStartNode();
  found.endWord = grammar.GetNetwork().GetStopNode();
  for (const LexTreeSentence& sentence : search.FetchBest(nbrHypotheses)) {
    std::vector<std::uint32_t>& words = found.sequences.emplace_back();
    for (const LexTreeSentence::Word& word : sentence.words) {
      pronunciations.Add(word.node);
      // The start node is named in startWord and left out of the sequence, though its
      // pronunciations are collected.
      if (word.node != found.startWord) words.push_back(word.node);
    }
  }
  // The end word needs pronunciations even if no sentence contains it.
  pronunciations.Add(found.endWord);
  const Ref<WordPairContext> context =
      MakeSequenceContext(Ref<ICtx>(search.BorrowContext()), pronunciations, found, nbrHypotheses);
  // Without a context no lease is taken, and the caller gets null.
  if (context) context->SetLease(grammar.LeaseForSearch());
  return context;
}

}  // namespace tessal
