// Makes the calculator that fits an acoustic model.
#pragma once

#include <cstdint>

#include "tessal/distance/scoring/dist_calc.h"
#include "tessal/distance/utterance/frame_array.h"
#include "tessal/platform/memory.h"

namespace tessal {

// The model type that stands for "as the model's header says".
inline constexpr std::uint32_t kTypeOfHeader = 0xFFFFFFFF;

// `frames` holds the input of network models; the others don't need it. Throws a NotSupportedError
// when the model can't be scored as this type.
Owned<DistCalc> DistCalcFactory_Create(Ref<AcMod> model, std::uint32_t type,
                                       const FrameArray* frames, MemoryResource* resource);

}  // namespace tessal
