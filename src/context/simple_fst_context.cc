/*
 * Writes the parts of a context in a fixed order, after setting the stream's type if none is set.
 */
#include "context/simple_fst_context.h"

namespace tessal {

void SimpleFstContext::Archive(BlockStreamWriter& writer) {
  if (!writer.IsTypeSet()) writer.SetStreamType(BINBLOCKFSTCONTEXT_TYPE, 0x20000);
  ArchiveGrammar(writer);
  if (extInfo_) extInfo_->Archive(writer);
  ArchiveParams(writer);
  ArchiveDependencies(writer);
}

}  // namespace tessal
