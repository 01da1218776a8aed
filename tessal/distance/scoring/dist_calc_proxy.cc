/*
 * Keeps three settings in a parameter database and replays them into each calculator that is made
 * for a model. Translate maps the proxy's ids and values to the calculator's, both when a model is
 * attached and when a parameter is set later. Reads of current values go to the attached
 * calculator, not to the database.
 */
#include "tessal/distance/scoring/dist_calc_proxy.h"

#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

// The calculator's parameter behind one of the proxy's, and the value that it gets.
struct CalculatorParam {
  ParamId id;
  ParamValue value;
};

// Only the unit offset changes its value on the way: 20 becomes 30, and the default of 50 becomes
// 0. An unknown id throws before anything has been changed.
CalculatorParam Translate(std::uint8_t id, ParamValue value) {
  switch (id) {
    case DISTCALCPROXY_PARAM_UNITOFFSET:
      return {DISTCALC_PARAM_UNITOFFSET_A, 50 - value};
    case DISTCALCPROXY_PARAM_LIMIT:
      return {DISTCALC_PARAM_LIMIT, value};
    case DISTCALCPROXY_PARAM_WINDOW:
      return {DISTCALC_PARAM_BATCHSIZE, value};
    case DISTCALCPROXY_PARAM_FRAMESTEP:
      return {DISTCALC_PARAM_FRAMESTEP, value};
    case DISTCALCPROXY_PARAM_REPEATFACTOR:
      return {DISTCALC_PARAM_REPEATFACTOR, value};
    case DISTCALCPROXY_PARAM_NETWORKBATCHING:
      return {DISTCALC_PARAM_NETWORKBATCHING, value};
    default:
      throw NotSupportedError("Invalid parameter.");
  }
}

}  // namespace

DistCalcProxy::DistCalcProxy(bool forceLimit, const FrameArray* frames, MemoryResource* resource)
    : resource_(resource), forceLimit_(forceLimit), frames_(frames), params_(resource) {
  params_.AddPublicParam(DISTCALCPROXY_PARAM_UNITOFFSET, 50, ParameterCheck_AtMost100);
  params_.AddPublicParam(DISTCALCPROXY_PARAM_LIMIT, 7000, ParameterCheck_AtMost15000);
  params_.AddPrivateParam(DISTCALCPROXY_PARAM_WINDOW, 0, ParameterCheck_NonNegative);
}

// Calls that need a model come through here, so they fail alike when none is attached.
DistCalc& DistCalcProxy::Calculator() const {
  if (calculator_ == nullptr) {
    throw StateError(DISTCALCPROXY_STATE_DETACHED, "No model is attached");
  }
  return *calculator_;
}

// The new calculator is set up completely in a local variable and moved into place last, so an
// exception on the way leaves the previous one attached.
void DistCalcProxy::AttachAcMod(Ref<AcMod> model, std::uint32_t type) {
  Owned<DistCalc> calculator = DistCalcFactory_Create(std::move(model), type, frames_, resource_);
  // The limit that is in effect afterwards is that of the parameter all the same.
  if (forceLimit_) calculator->SetParam(DISTCALC_PARAM_FORCELIMIT, 1);
  for (const std::uint8_t id :
       {DISTCALCPROXY_PARAM_UNITOFFSET, DISTCALCPROXY_PARAM_LIMIT, DISTCALCPROXY_PARAM_WINDOW}) {
    const CalculatorParam param = Translate(id, params_.GetParam(id));
    calculator->SetParam(param.id, param.value);
  }
  calculator_ = std::move(calculator);
}

void DistCalcProxy::SetParam(std::uint8_t id, ParamValue value) {
  const CalculatorParam param = Translate(id, value);
  // Ids that the database does not hold go only to the calculator; without one, their values are
  // dropped.
  const bool stored = params_.HasParam(id);
  if (stored && !params_.IsParamValueValid(id, value)) throw ArgError("Invalid parameter value");
  // The calculator may refuse what the database takes: it is asked first.
  if (calculator_ != nullptr) calculator_->SetParam(param.id, param.value);
  if (stored) params_.SetParam(id, value);
}

ParamValue DistCalcProxy::GetParam(std::uint8_t id) const {
  switch (id) {
    case DISTCALCPROXY_PARAM_CURRENTUNITOFFSET:
      // Undoes the mapping of Translate: a setting of 20 is held as 30 and read back as 50 - 30 =
      // 20.
      return 50 - Calculator().GetParam(DISTCALC_PARAM_UNITOFFSET_A);
    case DISTCALCPROXY_PARAM_CURRENTLIMIT:
      return Calculator().GetParam(DISTCALC_PARAM_LIMIT);
    case DISTCALCPROXY_PARAM_SPEAKERTRANSFORM:
      return Calculator().GetParam(DISTCALC_PARAM_SPEAKERTRANSFORM);
    default:
      throw NotSupportedError("Invalid parameter.");
  }
}

}  // namespace tessal
