// Every kind of stored context.
#pragma once

#include "context/ctx_factory.h"

namespace tessal {

// A factory for whoever doesn't care what kind of context a stream holds.
CtxFactory MakeCtxFactory();

}  // namespace tessal
