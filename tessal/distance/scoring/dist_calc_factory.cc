/*
 * Picks the calculator for an acoustic model from its type word and, for types other than 1 and 2,
 * from whether its header has parameter set data.
 */
#include "tessal/distance/scoring/dist_calc_factory.h"

#include <utility>

#include "tessal/distance/scoring/dist_calc_gen6.h"
#include "tessal/distance/scoring/dist_calc_mixtures.h"
#include "tessal/distance/scoring/dist_calc_nn.h"

namespace tessal {

Owned<DistCalc> DistCalcFactory_Create(Ref<AcMod> model, std::uint32_t type,
                                       const FrameArray* frames, MemoryResource* resource) {
  const AcModHeader& header = model->GetHeader();
  if (type == kTypeOfHeader) type = header.typeWord;
  // The mask drops bit 15 and above, so 0x8002 is type 2. Unless replaced above, kTypeOfHeader
  // would reach the default.
  switch (type & 0x7FFF) {
    case 1:
      return MakeOwned<DistCalcNN>(resource, model, resource);
    case 2:
      return MakeOwned<DistCalcGen6>(resource, model, frames, resource);
    default:
      if (header.hasParamSetData) return MakeOwned<DistCalcMultiSet>(resource, model, resource);
      return MakeOwned<DistCalcSingleSet>(resource, model, resource);
  }
}

}  // namespace tessal
