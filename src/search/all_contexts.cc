#include "search/all_contexts.h"

#include "context/layered_fst_context.h"
#include "context/list/list_context.h"
#include "search/matcher/cb_matcher_context.h"
#include "search/spelling/wrapped_lex_tree_context.h"
#include "tablectx/fuzzy_match_host_context.h"
#include "tablectx/table_context.h"
#include "treectx/lextree/lex_tree_context.h"
#include "treectx/words/tree_context.h"

namespace tessal {

CtxFactory MakeCtxFactory() {
  CtxFactory factory;
  AddLayeredFstContext(factory);
  AddListContext(factory);
  AddTreeContext(factory);
  AddLexTreeContext(factory);
  AddTableContext(factory);
  AddFuzzyMatchHostContext(factory);
  AddCbMatcherContext(factory);
  AddWrappedLexTreeContext(factory);
  return factory;
}

}  // namespace tessal
