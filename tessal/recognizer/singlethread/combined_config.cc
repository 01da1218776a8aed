/*
 * Lets several configs act as one: a read goes to the first part that has the parameter, a write
 * to each part that has it, and lists are merged. The changing methods call CheckCanSetParam
 * first, so that a derived class can refuse before a part is touched.
 */
#include "tessal/recognizer/singlethread/combined_config.h"

#include <algorithm>

#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"

namespace tessal {

bool CombinedConfig::HasParam(ParamId id) const {
  return std::ranges::any_of(GetParts(), [id](IConfig* part) { return part->HasParam(id); });
}

IConfig& CombinedConfig::First(ParamId id) const {
  const std::vector<IConfig*> parts = GetParts();
  const auto found =
      std::ranges::find_if(parts, [id](IConfig* part) { return part->HasParam(id); });
  // Without an owner the first part has to answer, so GetParts must return at least one.
  return found != parts.end() ? **found : *parts.front();
}

void CombinedConfig::SetParam(ParamId id, ParamValue value) {
  CheckCanSetParam();
  if (!HasParam(id)) First(id).SetParam(id, value);
  const std::vector<IConfig*> parts = GetParts();
  std::vector<std::pair<IConfig*, ParamValue>> done;
  // Reserved before the first change, so that noting an old value can't run out of memory after
  // the part has changed.
  done.reserve(parts.size());
  try {
    for (IConfig* const part : parts) {
      if (!part->HasParam(id)) continue;
      const ParamValue old = part->GetParam(id);
      part->SetParam(id, value);
      done.emplace_back(part, old);
    }
    OnParamSet(id, value);
  } catch (...) {
    // If the third of three parts throws, the first two get their old values back; if OnParamSet
    // throws, all three do. One failed restoration doesn't stop the others, and the caller sees
    // the first exception.
    FirstFailure ignored;
    for (const auto& [part, old] : done) {
      ignored.Try([&, changed = part, before = old] { changed->SetParam(id, before); });
    }
    throw;
  }
}

void CombinedConfig::ResetAllParamsToFactorySetting() {
  CheckCanSetParam();
  for (IConfig* const part : GetParts()) part->ResetAllParamsToFactorySetting();
  // Only now do all parts have their final values, from which OnParamSet may derive others.
  for (const ParamId id : ListAllParams()) OnParamSet(id, GetParam(id));
}

void CombinedConfig::UpdateComputedParam(ParamId id) {
  CheckCanSetParam();
  bool isAnyone = false;
  for (IConfig* const part : GetParts()) {
    if (!part->HasParam(id) || !part->IsComputedParam(id)) continue;
    part->UpdateComputedParam(id);
    isAnyone = true;
  }
  if (!isAnyone) {
    throw NotSupportedError("Computable params are not supported for SingleThreadRec!");
  }
}

void CombinedConfig::UpdateAllComputedParams() {
  CheckCanSetParam();
  for (IConfig* const part : GetParts()) part->UpdateAllComputedParams();
}

std::pmr::vector<ParamId> CombinedConfig::List(
    const std::function<std::pmr::vector<ParamId>(const IConfig&)>& listOf) const {
  std::pmr::vector<ParamId> all;
  for (const IConfig* const part : GetParts()) {
    for (const ParamId id : listOf(*part)) {
      // The lists 1, 2 and 2, 3 become 1, 2, 3.
      if (std::ranges::find(all, id) == all.end()) all.push_back(id);
    }
  }
  return all;
}

}  // namespace tessal
