#include "tessal/context/simple_fst_context.h"

#include "tessal/platform/error.h"

namespace tessal {

CtxView SimpleFstContext::DescribeGrammar() const {
  CtxView view = FstContext::DescribeGrammar();
  view.extInfo = extInfo_;
  view.lookup = extInfo_;
  if (extInfo_) view.ruleIdLimit = extInfo_->GetMaxId();
  return view;
}

void* SimpleFstContext::QueryInterfaceById(InterfaceId id) {
  if (id == IArchivable::kInterfaceId) return static_cast<IArchivable*>(this);
  return FstContext::QueryInterfaceById(id);
}

void SimpleFstContext::Archive(BlockStreamWriter& writer) {
  // Guests may be heard with the dictionary of their host grammar, but aren't stored with it.
  if (!IsReadyToArchive()) throw StateError(GetState(), "The grammar lacks network or dictionary");
  if (!writer.IsTypeSet()) writer.SetStreamType(BINBLOCKFSTCONTEXT_TYPE, 0x20000);
  ArchiveGrammar(writer);
  if (extInfo_) extInfo_->Archive(writer);
  ArchiveParams(writer);
  ArchiveDependencies(writer);
}

}  // namespace tessal
