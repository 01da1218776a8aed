// Completes hypotheses from a lexical-tree grammar: texts and user ids of their words, the rule
// through which they began, and the rules that they enter and leave on their way.
#pragma once

#include <optional>
#include <string>

#include "tessal/context/ctx.h"
#include "tessal/result/hypothesis.h"
#include "tessal/treectx/lextree/lex_tree_ctx.h"

namespace tessal {

class LexTreeHypInfo final : public IHypothesisTransform {
 public:
  // REQUIRES: the kind of the context is CTXKIND_LEXTREE; it must outlive this.
  explicit LexTreeHypInfo(ICtx& context)
      : context_(context), grammar_(*context.QueryInterface<ILexTreeCtx>()) {}

  // The label of a word, a node of the grammar's network, becomes its user id. So each hypothesis
  // is completed once, and before the grammar changes. A marker stands where a word is reached
  // through the entry or the exit of a rule; it takes no time.
  void Transform(NBestHypothesis& hypothesis) override;

 private:
  std::optional<std::string> FetchText(WordNetwork::NodeId node);

  ICtx& context_;
  ILexTreeCtx& grammar_;
};

}  // namespace tessal
