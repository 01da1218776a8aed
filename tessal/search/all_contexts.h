// Every kind of stored context.
//
//     const BlockStreamReader stream(reader, std::pmr::new_delete_resource());
//     const Ref<ICtx> grammar = MakeCtxFactory().Create(stream, model);
#pragma once

#include "tessal/context/ctx_factory.h"

namespace tessal {

// A factory for whoever doesn't care what kind of context a stream holds. A new kind is also
// entered in distance/model/asr_stream_info.cc, which describes streams without loading them.
CtxFactory MakeCtxFactory();

}  // namespace tessal
