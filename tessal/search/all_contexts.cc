/*
 * Builds the factory that can load each kind of stored context entered here.
 */
#include "tessal/search/all_contexts.h"

#include "tessal/context/layered_fst_context.h"
#include "tessal/context/list/list_context.h"
#include "tessal/search/matcher/cb_matcher_context.h"
#include "tessal/search/spelling/wrapped_lex_tree_context.h"
#include "tessal/tablectx/fuzzy_match_host_context.h"
#include "tessal/tablectx/table_context.h"
#include "tessal/treectx/lextree/lex_tree_context.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal {

// Each call makes a new factory, which the caller owns. A kind that isn't entered here can't be
// created from its stream by this factory, even if its class is linked in.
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
