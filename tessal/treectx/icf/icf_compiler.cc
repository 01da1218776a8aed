/*
 * Reads a stored grammar and hands it to the builder for the wanted kind of context. Reading comes
 * first, while `model` is still held, because the builder takes both over; so a stream that can't
 * be read is reported before an unknown kind.
 */
#include "tessal/treectx/icf/icf_compiler.h"

#include <memory_resource>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {

Ref<ICtx> CompileIcfStream(const BlockStreamReader& stream, Ref<AcMod> model,
                           const IcfTarget& target) {
  IcfGrammar grammar = IcfGrammar::Read(stream, *model);
  switch (target.kind) {
    case CTXKIND_FST:
      return CompileIcfToFst(std::move(grammar), std::move(model));
    case CTXKIND_LEXTREE:
      return CompileIcfToLexTree(std::move(grammar), std::move(model), target.mode);
    case CTXKIND_TREE:
      return CompileIcfToWordTree(std::move(grammar), std::move(model), target.mode,
                                  target.maxWords);
    default:
      throw NotSupportedError("Unexpected kind of context");
  }
}

}  // namespace tessal
