// Makes a context of the wanted kind from a grammar that was compiled elsewhere.
#pragma once

#include <cstdint>

#include "tessal/context/simple_fst_context.h"
#include "tessal/treectx/icf/icf_grammar.h"
#include "tessal/treectx/lextree/lex_tree_context.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal {

// DataErrors for a grammar that lacks what its kind needs, or has what it can't have; what the
// model says to pronunciations that it doesn't know; LimitError for one that is too large.

// A grammar of rules, which can be switched and filled when it is saved and loaded again.
Ref<SimpleFstContext> CompileIcfToFst(IcfGrammar grammar, Ref<AcMod> model);

// A grammar of rules whose phrases can be edited. `mode`, 0 to 4, chooses how much phones know of
// their neighbours: both; none, but the second phone both; none; the one before; that, but the
// second phone both.
Ref<LexTreeContext> CompileIcfToLexTree(IcfGrammar grammar, Ref<AcMod> model,
                                        std::uint32_t mode = 0);

// A list of all phrases, which must have no rules and at most `maxWords` words. `treeType` as for
// TreeContext.
Ref<TreeContext> CompileIcfToWordTree(IcfGrammar grammar, Ref<AcMod> model,
                                      std::uint32_t treeType = 0, std::uint32_t maxWords = 1);

// What to make of a stream.
struct IcfTarget {
  std::uint32_t kind = CTXKIND_FST;  // or CTXKIND_LEXTREE, CTXKIND_TREE; else a NotSupportedError
  std::uint32_t mode = 0;            // or tree type
  std::uint32_t maxWords = 1;
};
Ref<ICtx> CompileIcfStream(const BlockStreamReader& stream, Ref<AcMod> model,
                           const IcfTarget& target);

}  // namespace tessal
