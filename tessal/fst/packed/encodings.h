// The encodings of packed states, by the number in the option word and in the stored form.
#pragma once

#include <cstdint>
#include <memory>

#include "tessal/fst/packed/packer.h"

namespace tessal::fst {

// The encoding that the option word names, or the best one for such an FST. Throws when there is
// none, or when the named one can't hold the FST.
FSTPackedFormat ChoosePackedFormat(std::uint32_t options, const FSTPacked3Stats& stats);

// `output` must live as long as the packer.
std::unique_ptr<FSTPacker> MakePacker(FSTPackedFormat format, FSTPackedOutput& output);

// `sections` must live as long as the decoder. Throws when the encoding is unknown, or when tables
// or parameters are missing that it needs.
std::unique_ptr<FSTPackedDecoder> MakePackedDecoder(std::uint32_t format,
                                                    const FSTPackedSections& sections);

}  // namespace tessal::fst
