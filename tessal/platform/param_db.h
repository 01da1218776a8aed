// The parameters of an object: numbers by id, each with a factory setting and a check.
#pragma once

#include <cstdint>
#include <functional>
#include <memory_resource>
#include <span>
#include <utility>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/platform/memory.h"

namespace tessal {

using ParamId = std::uint32_t;
using ParamValue = std::uint32_t;

// Tells whether a parameter may take a value.
using ParameterCheck = bool (*)(ParamValue value);

constexpr bool ParameterCheck_NoCheck(ParamValue) { return true; }
constexpr bool ParameterCheck_NonNegative(ParamValue value) { return value <= 0x7FFFFFFFu; }
constexpr bool ParameterCheck_Boolean(ParamValue value) { return value <= 1; }

enum class ParamAccess : std::uint8_t {
  Public,          // a host may read and set it
  PublicReadOnly,  // a host may read it
  Private,         // for the engine and for those who know its id
  PrivateReadOnly,
};

constexpr bool IsPublic(ParamAccess access) noexcept {
  return access == ParamAccess::Public || access == ParamAccess::PublicReadOnly;
}
constexpr bool IsReadOnly(ParamAccess access) noexcept {
  return access == ParamAccess::PublicReadOnly || access == ParamAccess::PrivateReadOnly;
}

// Parameters are kept and listed in the order in which they were added. A new parameter holds its
// factory setting.
//
// Failures: an id that the database doesn't hold, a refused value, setting or resetting a
// read-only parameter and adding an id twice throw an ArgError and change nothing.
class ParamDB {
 public:
  explicit ParamDB(MemoryResource* resource) : params_(resource) {}

  void AddPublicParam(ParamId id, ParamValue factory, ParameterCheck check) {
    Add(id, ParamAccess::Public, factory, check, nullptr);
  }
  void AddPrivateParam(ParamId id, ParamValue factory, ParameterCheck check) {
    Add(id, ParamAccess::Private, factory, check, nullptr);
  }
  void AddPublicReadOnlyParam(ParamId id, ParamValue value) {
    Add(id, ParamAccess::PublicReadOnly, value, ParameterCheck_NoCheck, nullptr);
  }
  void AddPrivateReadOnlyParam(ParamId id, ParamValue value) {
    Add(id, ParamAccess::PrivateReadOnly, value, ParameterCheck_NoCheck, nullptr);
  }
  // The parameter's value lives in `field`, which must outlive the database and is set at once.
  void AddPublicParamRef(ParamId id, ParamValue* field, ParamValue factory, ParameterCheck check) {
    Add(id, ParamAccess::Public, factory, check, field);
  }
  void AddPrivateParamRef(ParamId id, ParamValue* field, ParamValue factory, ParameterCheck check) {
    Add(id, ParamAccess::Private, factory, check, field);
  }
  // A parameter that the engine can compute itself as long as the host has not set it: `compute`
  // gives its value whenever UpdateComputedParam is called.
  void AddComputedParam(ParamId id, ParamValue factory, ParameterCheck check,
                        std::function<ParamValue()> compute);
  // Removing a parameter and adding it again replaces its access, factory setting and check.
  void RemoveParam(ParamId id);
  // Both leave the value as it is.
  void SetCheck(ParamId id, ParameterCheck check) { Get(id).check = check; }
  void MakeReadOnly(ParamId id) {
    ParamAccess& access = Get(id).access;
    access = IsPublic(access) ? ParamAccess::PublicReadOnly : ParamAccess::PrivateReadOnly;
  }

  bool HasParam(ParamId id) const noexcept { return Find(id) != nullptr; }
  ParamValue GetParam(ParamId id) const { return Get(id).value(); }
  // The value, or `otherwise` when there is no such parameter.
  ParamValue GetParamOr(ParamId id, ParamValue otherwise) const noexcept;
  ParamValue GetFactoryParam(ParamId id) const { return Get(id).factory; }
  ParamAccess GetAccess(ParamId id) const { return Get(id).access; }
  bool IsComputedParam(ParamId id) const { return static_cast<bool>(Get(id).compute); }
  bool IsParamValueValid(ParamId id, ParamValue value) const { return Get(id).check(value); }

  void SetParam(ParamId id, ParamValue value);
  // Also makes `value` the current one.
  void SetFactoryParam(ParamId id, ParamValue value);
  // Leaves the current one as it is.
  void SetFactorySetting(ParamId id, ParamValue value);
  void ResetParamToFactorySetting(ParamId id);
  // All but the read-only ones.
  void ResetAllParamsToFactorySetting();
  void UpdateComputedParam(ParamId id);
  void UpdateAllComputedParams();

  std::pmr::vector<ParamId> ListAllParams() const;
  std::pmr::vector<ParamId> ListPublicParams() const;
  std::pmr::vector<ParamId> ListComputableParams() const;

  // The binary form: u32 count, then for each parameter u32 id, u32 access, u32 factory setting,
  // u32 value. `include` chooses what is written; without it everything is.
  Buffer WriteBinaryBuffer(bool (*include)(ParamId id) = nullptr) const;

  // Takes over all parameters of a binary buffer: a known one gets the stored value and factory
  // setting, also when it is read-only; an unknown one is added with the stored access and without
  // a check. Throws and changes nothing when the buffer is damaged or one of the two refused.
  void LoadAllParamsFromBinaryBuffer(std::span<const std::byte> buffer);

 private:
  struct Param {
    ParamId id;
    ParamAccess access;
    ParamValue factory;
    ParameterCheck check;
    ParamValue own;     // the value, unless it is bound to a field
    ParamValue* field;  // or null
    std::function<ParamValue()> compute;

    ParamValue value() const noexcept { return field != nullptr ? *field : own; }
    void set(ParamValue value) noexcept { (field != nullptr ? *field : own) = value; }
  };

  void Add(ParamId id, ParamAccess access, ParamValue factory, ParameterCheck check,
           ParamValue* field);
  const Param* Find(ParamId id) const noexcept;
  const Param& Get(ParamId id) const;
  Param& Get(ParamId id) { return const_cast<Param&>(std::as_const(*this).Get(id)); }

  std::pmr::vector<Param> params_;
};

}  // namespace tessal
