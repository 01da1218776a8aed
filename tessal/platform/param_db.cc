#include "tessal/platform/param_db.h"

#include <algorithm>

#include "tessal/platform/bytes.h"

namespace tessal {
namespace {

constexpr const char* kDamagedParams = "Invalid parameter buffer";
// Parameters are looked up one by one. That is quick for the few hundred that the engine knows, but
// a damaged file could announce so many that loading them takes hours.
constexpr std::uint32_t kMaxStoredParams = 4096;

struct StoredParam {
  ParamId id;
  ParamAccess access;
  ParamValue factory;
  ParamValue value;
};

std::pmr::vector<StoredParam> ReadStoredParams(std::span<const std::byte> buffer,
                                               MemoryResource* resource) {
  ByteReader in(buffer, kDamagedParams);
  const std::uint32_t count = in.U32();
  in.Check(count <= kMaxStoredParams);
  in.Require(count, 16);
  std::pmr::vector<StoredParam> params(count, resource);
  for (StoredParam& param : params) {
    param.id = in.U32();
    const std::uint32_t access = in.U32();
    in.Check(access <= static_cast<std::uint32_t>(ParamAccess::PrivateReadOnly));
    param.access = static_cast<ParamAccess>(access);
    param.factory = in.U32();
    param.value = in.U32();
  }
  in.Check(in.AtEnd());
  return params;
}

}  // namespace

void ParamDB::Add(ParamId id, ParamAccess access, ParamValue factory, ParameterCheck check,
                  ParamValue* field) {
  if (HasParam(id)) throw ArgError("Parameter exists already");
  params_.push_back(Param{id, access, factory, check, factory, field, nullptr});
  params_.back().set(factory);
}

void ParamDB::AddComputedParam(ParamId id, ParamValue factory, ParameterCheck check,
                               std::function<ParamValue()> compute) {
  Add(id, ParamAccess::Public, factory, check, nullptr);
  params_.back().compute = std::move(compute);
}

void ParamDB::RemoveParam(ParamId id) {
  params_.erase(params_.begin() + (&Get(id) - params_.data()));
}

const ParamDB::Param* ParamDB::Find(ParamId id) const noexcept {
  const auto found = std::find_if(params_.begin(), params_.end(),
                                  [id](const Param& param) { return param.id == id; });
  return found == params_.end() ? nullptr : &*found;
}

const ParamDB::Param& ParamDB::Get(ParamId id) const {
  const Param* param = Find(id);
  if (param == nullptr) throw ArgError("Unknown parameter");
  return *param;
}

ParamValue ParamDB::GetParamOr(ParamId id, ParamValue otherwise) const noexcept {
  const Param* param = Find(id);
  return param == nullptr ? otherwise : param->value();
}

void ParamDB::SetParam(ParamId id, ParamValue value) {
  Param& param = Get(id);
  if (IsReadOnly(param.access)) throw ArgError("Parameter is read-only");
  if (!param.check(value)) throw ArgError("Invalid parameter value");
  param.set(value);
}

void ParamDB::SetFactoryParam(ParamId id, ParamValue value) {
  Param& param = Get(id);
  if (!param.check(value)) throw ArgError("Invalid parameter value");
  param.factory = value;
  param.set(value);
}

void ParamDB::SetFactorySetting(ParamId id, ParamValue value) {
  Param& param = Get(id);
  if (IsReadOnly(param.access)) throw ArgError("Parameter is read-only");
  if (!param.check(value)) throw ArgError("Invalid parameter value");
  param.factory = value;
}

void ParamDB::ResetParamToFactorySetting(ParamId id) {
  Param& param = Get(id);
  if (IsReadOnly(param.access)) throw ArgError("Parameter is read-only");
  param.set(param.factory);
}

void ParamDB::ResetAllParamsToFactorySetting() {
  for (Param& param : params_) {
    if (!IsReadOnly(param.access)) param.set(param.factory);
  }
}

void ParamDB::UpdateComputedParam(ParamId id) {
  const Param& param = Get(id);
  if (!param.compute) throw ArgError("Not a computed parameter");
  SetParam(id, param.compute());
}

void ParamDB::UpdateAllComputedParams() {
  // All values are checked before the first one is set.
  std::pmr::vector<ParamValue> values(params_.get_allocator());
  for (const Param& param : params_) {
    if (!param.compute) continue;
    values.push_back(param.compute());
    if (!param.check(values.back())) throw ArgError("Invalid parameter value");
  }
  auto value = values.begin();
  for (Param& param : params_) {
    if (param.compute) param.set(*value++);
  }
}

std::pmr::vector<ParamId> ParamDB::ListAllParams() const {
  std::pmr::vector<ParamId> ids(params_.get_allocator());
  for (const Param& param : params_) ids.push_back(param.id);
  return ids;
}

std::pmr::vector<ParamId> ParamDB::ListPublicParams() const {
  std::pmr::vector<ParamId> ids(params_.get_allocator());
  for (const Param& param : params_) {
    if (IsPublic(param.access)) ids.push_back(param.id);
  }
  return ids;
}

std::pmr::vector<ParamId> ParamDB::ListComputableParams() const {
  std::pmr::vector<ParamId> ids(params_.get_allocator());
  for (const Param& param : params_) {
    if (param.compute) ids.push_back(param.id);
  }
  return ids;
}

Buffer ParamDB::WriteBinaryBuffer(bool (*include)(ParamId id)) const {
  MemoryResource* const resource = params_.get_allocator().resource();
  ByteWriter out(resource);
  std::uint32_t count = 0;
  out.U32(0);
  for (const Param& param : params_) {
    if (include != nullptr && !include(param.id)) continue;
    out.U32(param.id);
    out.U32(static_cast<std::uint32_t>(param.access));
    out.U32(param.factory);
    out.U32(param.value());
    count++;
  }
  out.Patch<std::uint32_t>(0, count);
  return Buffer::CopyOf(resource, out.bytes());
}

void ParamDB::LoadAllParamsFromBinaryBuffer(std::span<const std::byte> buffer) {
  const auto stored = ReadStoredParams(buffer, params_.get_allocator().resource());
  for (const StoredParam& param : stored) {
    const Param* known = Find(param.id);
    if (known == nullptr) continue;
    if (!known->check(param.value) || !known->check(param.factory)) throw DataError(kDamagedParams);
  }
  params_.reserve(params_.size() + stored.size());
  for (const StoredParam& param : stored) {
    if (!HasParam(param.id)) {
      Add(param.id, param.access, param.factory, ParameterCheck_NoCheck, nullptr);
    }
    Param& known = Get(param.id);
    known.factory = param.factory;
    known.set(param.value);
  }
}

}  // namespace tessal
