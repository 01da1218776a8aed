// Objects with parameters that hosts and the engine read and set by id.
#pragma once

#include "tessal/platform/param_db.h"

namespace tessal {

// What a holder of an object may do with its parameters. Failures are those of ParamDB; an object
// that can't be changed now refuses with a StateError.
class IConfig {
 public:
  virtual ~IConfig() = default;
  virtual ParamValue GetParam(ParamId id) const = 0;
  virtual ParamValue GetFactorySetting(ParamId id) const = 0;
  virtual bool HasParam(ParamId id) const = 0;
  virtual bool IsParamValueValid(ParamId id, ParamValue value) const = 0;
  virtual bool IsComputedParam(ParamId id) const = 0;
  virtual void SetParam(ParamId id, ParamValue value) = 0;
  virtual void ResetParamToFactorySetting(ParamId id) = 0;
  virtual void ResetAllParamsToFactorySetting() = 0;
  virtual void UpdateComputedParam(ParamId id) = 0;
  virtual void UpdateAllComputedParams() = 0;
  virtual std::pmr::vector<ParamId> ListSupportedParams() const = 0;  // the public ones
  virtual std::pmr::vector<ParamId> ListComputableParams() const = 0;
  virtual std::pmr::vector<ParamId> ListAllParams() const = 0;
};

// The same, for those who may also change what parameters are reset to.
class IFactoryConfig : public IConfig {
 public:
  // The current value stays. Read-only parameters, which aren't reset, are refused.
  virtual void SetFactorySetting(ParamId id, ParamValue value) = 0;
};

// For a parameter that not every object has.
inline ParamValue ParamOr(const IConfig& config, ParamId id, ParamValue otherwise) {
  return config.HasParam(id) ? config.GetParam(id) : otherwise;
}

// An IConfig over a database of its own. A derived class adds its parameters and may refuse changes
// or act on them.
class ConfigObject : public IFactoryConfig {
 public:
  ParamValue GetParam(ParamId id) const override { return params_.GetParam(id); }
  ParamValue GetFactorySetting(ParamId id) const override { return params_.GetFactoryParam(id); }
  void SetFactorySetting(ParamId id, ParamValue value) override {
    params_.SetFactorySetting(id, value);
  }
  bool HasParam(ParamId id) const override { return params_.HasParam(id); }
  bool IsParamValueValid(ParamId id, ParamValue value) const override {
    return params_.IsParamValueValid(id, value);
  }
  bool IsComputedParam(ParamId id) const override { return params_.IsComputedParam(id); }
  void SetParam(ParamId id, ParamValue value) override {
    CheckCanModifyParam(id);
    const ParamValue old = params_.GetParam(id);
    params_.SetParam(id, value);
    Announce(id, old);
  }
  void ResetParamToFactorySetting(ParamId id) override {
    CheckCanModifyParam(id);
    const ParamValue old = params_.GetParam(id);
    params_.ResetParamToFactorySetting(id);
    Announce(id, old);
  }
  void ResetAllParamsToFactorySetting() override {
    std::pmr::vector<ParamId> ids = params_.ListAllParams();
    // What has its factory setting need not be changeable now.
    std::erase_if(ids, [this](ParamId id) {
      return IsReadOnly(params_.GetAccess(id)) || GetParam(id) == GetFactorySetting(id);
    });
    std::pmr::vector<ParamValue> old(ids.get_allocator());
    old.reserve(ids.size());
    try {
      for (const ParamId id : ids) {
        old.push_back(GetParam(id));
        ResetParamToFactorySetting(id);
      }
    } catch (...) {
      // The last one was refused and has kept its value.
      for (std::size_t i = old.size() - 1; i-- > 0;) SetParam(ids[i], old[i]);
      throw;
    }
  }
  void UpdateComputedParam(ParamId id) override {
    CheckCanModifyParam(id);
    params_.UpdateComputedParam(id);
  }
  void UpdateAllComputedParams() override {
    for (const ParamId id : params_.ListComputableParams()) CheckCanModifyParam(id);
    params_.UpdateAllComputedParams();
  }
  std::pmr::vector<ParamId> ListSupportedParams() const override {
    return params_.ListPublicParams();
  }
  std::pmr::vector<ParamId> ListComputableParams() const override {
    return params_.ListComputableParams();
  }
  std::pmr::vector<ParamId> ListAllParams() const override { return params_.ListAllParams(); }

 protected:
  explicit ConfigObject(MemoryResource* resource) : params_(resource) {}

  // Throws when the parameter can't be changed now.
  virtual void CheckCanModifyParam(ParamId) const {}
  // Acts on a change that was made. When it throws, the parameter gets its old value back.
  virtual void OnParamSet(ParamId) {}

  ParamDB params_;

 private:
  void Announce(ParamId id, ParamValue old) {
    try {
      OnParamSet(id);
    } catch (...) {
      params_.SetParam(id, old);
      throw;
    }
  }
};

}  // namespace tessal
