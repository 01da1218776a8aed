#include "tessal/search/tree/tree_second_pass.h"

#include "tessal/search/tree/tree_decoder.h"
#include "tessal/search/wordpair/sequence_context.h"

namespace tessal {

Ref<ICtx> TreeSecondPassBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                       std::uint32_t) {
  const auto& search = dynamic_cast<TreeDP&>(decoder);
  const ITreeCtx& grammar = search.grammar();
  WordSequences found;
  found.startWord = grammar.GetStartWord();
  found.endWord = grammar.GetEndWord();
  for (const TreeWordEnd& end : search.FetchLive()) {
    grammar.GetTree().FetchWords(end.value, found.sequences.emplace_back());
  }
  return MakeSequenceContext(Ref<ICtx>(search.BorrowContext()), grammar.GetPronunciations(), found,
                             nbrHypotheses);
}

}  // namespace tessal
