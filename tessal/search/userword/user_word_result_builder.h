// Makes a word of the units that were heard.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/result/user_word_result.h"
#include "tessal/search/decoder.h"
#include "tessal/search/userword/unit_loop.h"

namespace tessal {

class UswResultBuilder final : public IResultBuilder {
 public:
  // REQUIRES: a UswDP that has finished. InternalError when frames have no length.
  Ref<IResult> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                     std::uint32_t endOfSpeechFrame) override;
};

// Leaves out what was no speech: sounds of less than 10 frames between pauses. `pause` is the unit
// of pauses in the path; in the word they have the model's state `silence`.
UserWordResult::Word MakeUserWord(std::vector<UnitStretch> path, std::uint32_t pause,
                                  std::uint32_t silence, std::uint32_t minSpeechFrames);

}  // namespace tessal
