// Reads packed states in any of the byte codes.
#pragma once

#include <memory>

#include "tessal/fst/packed/packer.h"
#include "tessal/platform/system.h"

namespace tessal::fst {

// `format` is one of the byte codes; `sections` must live as long as the decoder. Throws when a
// table or parameter is missing. `simd` has the vector instructions that it may use.
std::unique_ptr<FSTPackedDecoder> MakeByteCodeDecoder(FSTPackedFormat format,
                                                      const FSTPackedSections& sections,
                                                      std::uint32_t simd = SimdSupport());

}  // namespace tessal::fst
