/*
 * Registers the private parameters of the search, each with its default and the check of its
 * values; without `addsAll` only four of the seven are added.
 */
#include "tessal/tablectx/fuzzy_search_params.h"

namespace tessal {
namespace {

// The upper bound keeps out values with bit 31 set, such as 0xFFFFFFFF.
constexpr bool IsPositive(ParamValue value) { return value != 0 && value <= 0x7FFFFFFF; }

}  // namespace

void AddFuzzySearchParams(ParamDB& params, bool addsAll) {
  params.AddPrivateParam(0x6474c231, 1000, IsPositive);  // nobody reads it
  params.AddPrivateParam(kMaxFuzzyCandidates, 1000, ParameterCheck_NonNegative);
  params.AddPrivateParam(kFuzzyFrameBonus, 20, ParameterCheck_NoCheck);
  if (addsAll) {
    params.AddPrivateParam(0x6624f25e, 0, ParameterCheck_Boolean);  // nobody reads it
    params.AddPrivateParam(kFuzzyBeam, 1000, ParameterCheck_NonNegative);
    params.AddPrivateParam(kRowPenalty, 200, ParameterCheck_NoCheck);
  }
  params.AddPrivateParam(kEmptyColumnWord, 0xFFFFFFFF, ParameterCheck_NoCheck);
}

}  // namespace tessal
