#include "tessal/context/context.h"

#include <memory_resource>
#include <utility>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kParamsVersion = 0x10000;

constexpr ParamId kNeverStored[] = {ZR_CTX_PRIVPARAM_FRAMESCORES, ZR_CTX_PRIVPARAM_RESULTFLAGS,
                                    kMarksSpeech, kIsArchivable};

}  // namespace

Context::Context(Ref<AcMod> model, WordStrings words)
    : ConfigObject(std::pmr::new_delete_resource()),
      words_(std::move(words)),
      acMod_(std::move(model)) {
  AddCommonParams();
}

Context::Context(Ref<AcMod> model, const BlockStreamReader& stream,
                 const std::shared_ptr<IStringPool>& hostPool, const TextRefusals& refusals)
    : ConfigObject(std::pmr::new_delete_resource()), acMod_(std::move(model)) {
  AddCommonParams();
  if (acMod_) {
    const Dependency dependency = acMod_->GetDependencyInfo();
    stream.CheckDependency(dependency.type, dependency.identity);
  } else if (const auto identity = stream.FetchDependency(BINBLOCKACMOD_STREAMTYPE)) {
    missingModel_ = *identity;
  }
  words_ = WordStrings(stream, hostPool, refusals);
}

void Context::AddCommonParams() {
  for (const auto& [id, value, check] : kCommonCtxParams) {
    if (id == ZR_CTX_PARAM_MAXACTIVE) {
      params_.AddComputedParam(id, value, check, [this] { return ComputeMaxActive(); });
    } else {
      params_.AddPublicParam(id, value, check);
    }
  }
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_FRAMESCORES, 0, ParameterCheck_NoCheck);
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_RESULTFLAGS, 0, ParameterCheck_NoCheck);
}

void Context::LoadOnRecognizer() {
  if (isLoaded_) throw ArgError("hCtx : Cannot load context on 2 recognizers");
  isLoaded_ = true;
}

void Context::LoadParams(const BlockStreamReader& stream) {
  const auto section = stream.FetchSection(BINBLOCKCTX_SECTIONID_PARAMS, 0, kParamsVersion);
  if (section) params_.LoadAllParamsFromBinaryBuffer(section->bytes());
}

void Context::ArchiveParams(BlockStreamWriter& writer, const ParamDB& params) {
  const Buffer stored = params.WriteBinaryBuffer(
      [](ParamId id) { return std::ranges::find(kNeverStored, id) == std::end(kNeverStored); });
  writer.WriteSection(BINBLOCKCTX_SECTIONID_PARAMS, kParamsVersion, stored.bytes());
}

void Context::ArchiveDependencies(BlockStreamWriter& writer, const WordStrings& words) const {
  std::vector<Dependency> dependencies;
  if (const auto model = GetModelIdentity()) {
    dependencies.push_back({BINBLOCKACMOD_STREAMTYPE, *model});
  }
  const std::optional<std::string> signature = words.GetPoolSignature();
  if (signature) dependencies.push_back({BINBLOCKCTX_SECTIONID_STRINGPOOL, *signature});
  writer.WriteDependencies(dependencies);
}

}  // namespace tessal
