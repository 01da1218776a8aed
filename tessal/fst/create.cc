// Which class reads which kind of stored FST.
#include "tessal/fst/compressed.h"
#include "tessal/fst/field_syntax.h"
#include "tessal/fst/flat.h"
#include "tessal/fst/packed/packed_fst.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/fst/toolkit/incremental_minimization.h"

namespace tessal::fst {

Ref<FST> FSTCreateFromRandomReader(Ref<RandomReader> reader, Ref<FSTStatePool> pool) {
  StoredFST stored(std::move(reader));
  switch (stored.header().kindId) {
    // FSTs without a format of their own are stored state by state, whatever they were.
    case FSTKIND_FLAT:
    case FSTKIND_OPERATOR:
    case FSTKIND_COMPILER:
    case FSTKIND_CONTEXTEXPAND:
    case FSTKIND_BUILD:
    case FSTKIND_CACHE:
    case FSTKIND_COMPACT2:
    case FSTKIND_SCALEWEIGHTS:
      return FSTFlat::FromStored(stored, std::move(pool));
    case FSTKIND_PACKED3:
      return NewRef<FSTPacked3>(std::move(stored), std::move(pool));
    case FSTKIND_FIELDSYNTAX:
      return NewRef<FSTFieldSyntax>(std::move(stored), std::move(pool));
    case FSTKIND_COMPRESSED:
      return NewRef<FSTCompressed>(std::move(stored), std::move(pool));
    case FSTKIND_INCREMENTALMINIMIZATION:
    case kKindEarlyIncrementalMinimization:
      return FSTIncrementalMinimization::FromStored(stored, std::move(pool));
    default:
      ThrowWrongFSTBuffer();
  }
}

Ref<FST> FSTCreateFromBuffer(std::vector<std::byte> buffer, Ref<FSTStatePool> pool) {
  return FSTCreateFromRandomReader(MakeBufferReader(std::move(buffer)), std::move(pool));
}

}  // namespace tessal::fst
