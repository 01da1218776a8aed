// What all kinds of contexts but the plugin context share: the acoustic model, the parent, the
// texts of the words and the parameters.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "tessal/context/ctx.h"
#include "tessal/context/word_strings.h"
#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/platform/block_stream.h"
#include "tessal/platform/config.h"
#include "tessal/platform/error.h"

namespace tessal {

// Which frame scores, and what else, the JSON form of a result has. They are never stored.
inline constexpr ParamId ZR_CTX_PRIVPARAM_FRAMESCORES = 0xaeb6548b;
inline constexpr ParamId ZR_CTX_PRIVPARAM_RESULTFLAGS = 0xb0681f8a;

// A reader throws this when its host wants to stop. It is no failure: nothing was created.
struct StreamInterrupted {};

// For contexts of which a part is nothing: the reading can't be stopped.
template <class Read>
auto ReadWhole(const Read& read) {
  try {
    return read();
  } catch (const StreamInterrupted&) {
    throw DataError("Stream can not be interrupted");
  }
}

class Context : public ICtx, protected ConfigObject {
 public:
  AcMod* BorrowAcMod() const override { return acMod_.get(); }
  std::optional<std::string_view> GetModelIdentity() const override {
    if (missingModel_) return *missingModel_;
    return ICtx::GetModelIdentity();
  }
  ICtx* BorrowParentCtx() const override { return parent_.get(); }
  void SetParentCtx(Ref<ICtx> parent) override { parent_ = std::move(parent); }
  IFactoryConfig& Config() override { return *this; }
  // Hosts see the public parameters only.
  std::pmr::vector<ParamId> ListAllParams() const override {
    throw NotSupportedError("Context does not support IConfig_FetchAllParams");
  }
  // Also for parameters that a host can't set.
  ParamDB& Params() noexcept { return params_; }

  std::uint32_t GetDecodingStrategy() const override { return 0; }
  bool HasStrings() const override { return words_.HasStrings(); }
  bool HasIdMap() const override { return HasUserIds(); }
  bool HasUserIds() const override { return false; }
  std::optional<std::string> FetchString(std::uint32_t word) override { return words_.Fetch(word); }
  CtxUserId GetUserId(std::uint32_t) override { return {}; }

  void LoadOnRecognizer() override;
  void UnloadFromRecognizer() override { isLoaded_ = false; }
  bool IsLoadedOnRecognizer() const override { return isLoaded_; }

 protected:
  // `model` may be null. Adds the parameters that every context has.
  Context(Ref<AcMod> model, WordStrings words);
  // With the texts of a stored grammar. `hostPool` may be null.
  Context(Ref<AcMod> model, const BlockStreamReader& stream,
          const std::shared_ptr<IStringPool>& hostPool,
          const TextRefusals& refusals = kTextRefusals);

  // Takes the stored parameters over, if there are any.
  void LoadParams(const BlockStreamReader& stream);
  void ArchiveParams(BlockStreamWriter& writer) const { ArchiveParams(writer, params_); }
  // For a stream with other settings.
  static void ArchiveParams(BlockStreamWriter& writer, const ParamDB& params);
  // Names the model and the string pool without which the stream means nothing. Comes last.
  void ArchiveDependencies(BlockStreamWriter& writer) const { ArchiveDependencies(writer, words_); }
  // For a stream with other texts.
  void ArchiveDependencies(BlockStreamWriter& writer, const WordStrings& words) const;

  WordStrings words_;

 private:
  void AddCommonParams();
  // The value of ZR_CTX_PARAM_MAXACTIVE, unless the host sets one.
  virtual ParamValue ComputeMaxActive() { return params_.GetFactoryParam(ZR_CTX_PARAM_MAXACTIVE); }

  Ref<AcMod> acMod_;
  // Of a grammar that was loaded without its model: the identity of that.
  std::optional<std::string> missingModel_;
  Ref<ICtx> parent_;
  bool isLoaded_ = false;
};

}  // namespace tessal
