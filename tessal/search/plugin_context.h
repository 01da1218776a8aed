// A context behind which a recogniser of the host stands: it gets the audio and gives a JSON text.
#pragma once

#include <cstddef>
#include <cstdint>

#include "tessal/context/ctx.h"
#include "tessal/platform/config.h"
#include "tessal/result/result.h"

namespace tessal {

// The recogniser of the host. Every function gets the user pointer first and returns 0 on success.
struct ZR_PLUGINCTX_INTERFACE {
  struct Result {
    const char* json;    // ended by a zero; empty: nothing was heard
    std::uint32_t flag;  // not 0: this is the last result of the utterance
    std::uint32_t unused;
  };
  std::uint32_t (*pfversion)(void* user, std::uint32_t version);  // 0 when it can serve 0x10000
  // The type is "audio/L16;rate=" and the sampling rate.
  std::uint32_t (*pfbeginaudio)(void* user, const char* type);
  std::uint32_t (*pfsendaudio)(void* user, const void* samples, std::size_t size);
  std::uint32_t (*pfevent)(void* user, std::uint32_t event);  // 0: the utterance begins
  std::uint32_t (*pfendaudio)(void* user);
  std::uint32_t (*pfcancel)(void* user, std::uint32_t reason);  // not 0: it took too long
  std::uint32_t (*pfhasresult)(void* user, std::uint32_t* hasResult);
  std::uint32_t (*pffetchresult)(void* user, Result* result);
  std::uint32_t (*pfreturnresult)(void* user, const Result* result);
  std::uint32_t (*pfsleep)(void* user);  // nobody else works: don't let the caller spin
};

// Failures of the host's functions are CallbackErrors with their names.
class IPluginCtx {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_PLUGIN;
  virtual ~IPluginCtx() = default;

  virtual void BeginAudio(const char* type) = 0;
  virtual void SendAudio(std::span<const std::byte> samples) = 0;
  virtual void EndAudio() = 0;
  virtual void Event(std::uint32_t event) = 0;
  virtual bool HasResult() = 0;
  // After a cancel it is a result that says so.
  virtual Ref<IResult> FetchResult() = 0;
  virtual void Cancel(bool isTimeout) = 0;
  virtual void Sleep() = 0;
  // Forgets a cancel.
  virtual void Reset() noexcept = 0;
};

class PluginContext final : public ICtx, public IPluginCtx, private ConfigObject {
 public:
  // CallbackError when the host can't serve this version of the interface, ArgError for a function
  // that is null.
  PluginContext(const ZR_PLUGINCTX_INTERFACE& functions, void* user);

  std::uint32_t GetKind() const override { return CTXKIND_PLUGIN; }
  AcMod* BorrowAcMod() const override { return nullptr; }
  ICtx* BorrowParentCtx() const override { return nullptr; }
  void SetParentCtx(Ref<ICtx>) override {}
  IFactoryConfig& Config() override { return *this; }
  std::uint32_t GetDecodingStrategy() const override { return 0; }
  bool HasStrings() const override { return false; }
  bool HasIdMap() const override { return false; }
  bool HasUserIds() const override { return false; }
  std::optional<std::string> FetchString(std::uint32_t) override { return std::nullopt; }
  CtxUserId GetUserId(std::uint32_t) override { return {}; }
  void LoadOnRecognizer() override;
  void UnloadFromRecognizer() override { isLoaded_ = false; }
  bool IsLoadedOnRecognizer() const override { return isLoaded_; }
  bool UsesKindNetwork() const override { return true; }

  void BeginAudio(const char* type) override;
  void SendAudio(std::span<const std::byte> samples) override;
  void EndAudio() override;
  void Event(std::uint32_t event) override;
  bool HasResult() override;
  Ref<IResult> FetchResult() override;
  void Cancel(bool isTimeout) override;
  void Sleep() override;
  void Reset() noexcept override { isCancelled_ = isTimeout_ = false; }

 private:
  // A plugin's settings are its host's: there are no others to go back to.
  void SetFactorySetting(ParamId id, ParamValue value) override { SetParam(id, value); }
  void* QueryInterfaceById(InterfaceId id) override {
    return id == IPluginCtx::kInterfaceId ? static_cast<IPluginCtx*>(this) : nullptr;
  }
  Ref<IResult> MakeResult(std::string json, std::uint32_t flag);

  ZR_PLUGINCTX_INTERFACE functions_;
  void* user_;
  bool isLoaded_ = false;
  bool isCancelled_ = false;
  bool isTimeout_ = false;
};

}  // namespace tessal
