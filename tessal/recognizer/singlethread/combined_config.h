// The parameters of several objects behind one face.
#pragma once

#include <functional>
#include <utility>
#include <vector>

#include "tessal/platform/config.h"

namespace tessal {

// A parameter is read from the first object that has it, and set in all of them.
class CombinedConfig : public IConfig {
 public:
  ParamValue GetParam(ParamId id) const override { return First(id).GetParam(id); }
  ParamValue GetFactorySetting(ParamId id) const override {
    return First(id).GetFactorySetting(id);
  }
  bool HasParam(ParamId id) const override;
  bool IsParamValueValid(ParamId id, ParamValue value) const override {
    return First(id).IsParamValueValid(id, value);
  }
  bool IsComputedParam(ParamId id) const override { return First(id).IsComputedParam(id); }
  // All or nothing.
  void SetParam(ParamId id, ParamValue value) override;
  void ResetParamToFactorySetting(ParamId id) override { SetParam(id, GetFactorySetting(id)); }
  void ResetAllParamsToFactorySetting() override;
  void UpdateComputedParam(ParamId id) override;
  void UpdateAllComputedParams() override;
  std::pmr::vector<ParamId> ListSupportedParams() const override {
    return List([](const IConfig& part) { return part.ListSupportedParams(); });
  }
  std::pmr::vector<ParamId> ListComputableParams() const override {
    return List([](const IConfig& part) { return part.ListComputableParams(); });
  }
  std::pmr::vector<ParamId> ListAllParams() const override {
    return List([](const IConfig& part) { return part.ListAllParams(); });
  }

 protected:
  // In the order in which they are asked.
  virtual std::vector<IConfig*> GetParts() const = 0;
  virtual void CheckCanSetParam() const = 0;
  virtual void OnParamSet(ParamId, ParamValue) {}

 private:
  // Throws as a ParamDB does when nobody has the parameter.
  IConfig& First(ParamId id) const;
  std::pmr::vector<ParamId> List(
      const std::function<std::pmr::vector<ParamId>(const IConfig&)>& listOf) const;
};

}  // namespace tessal
