// Opens acoustic models that the host names by path.
#pragma once

#include "tessal/distance/model/ac_mod.h"

namespace tessal {

// Loads the model file `path`. Throws an error with the code DISTANCE_COMPUTATION_NO_MODEL when
// `path` is null, DISTANCE_COMPUTATION_NO_FILE when the file can't be opened.
Ref<AcMod> LoadModelFile(const char* path, MemoryResource* resource);

}  // namespace tessal
