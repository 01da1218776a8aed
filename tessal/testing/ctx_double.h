// A context without a grammar, for tests of what only asks contexts for words and parameters.
#pragma once

#include <map>
#include <string>

#include "tessal/context/ctx.h"
#include "tessal/distance/model/ctx_stream_info.h"

namespace tessal {

// Tests fill `words`, and the calls for texts and user ids answer from it. HasStrings and
// HasUserIds turn true with the first word. A parent and a model are kept and handed back, but
// nothing else is done with them.
class CtxDouble : public ICtx {
 public:
  struct Word {
    // Left empty for a word that has a user id but no text.
    std::optional<std::string> text;
    CtxUserId userId;
  };

  explicit CtxDouble(std::uint32_t kind = CTXKIND_FST, Ref<AcMod> model = nullptr)
      : kind_(kind), model_(std::move(model)) {
    for (const CtxParamDefault& param : kCommonCtxParams) {
      // This one is computed by a callback that returns 10000; the others are public and hold
      // their defaults.
      if (param.id == ZR_CTX_PARAM_MAXACTIVE) {
        config_.params().AddComputedParam(param.id, param.value, ParameterCheck_NoCheck,
                                          [] { return 10000u; });
      } else {
        config_.params().AddPublicParam(param.id, param.value, ParameterCheck_NoCheck);
      }
    }
  }

  std::map<std::uint32_t, Word> words;
  ParamDB& params() noexcept { return config_.params(); }

  std::uint32_t GetKind() const override { return kind_; }
  AcMod* BorrowAcMod() const override { return model_.get(); }
  ICtx* BorrowParentCtx() const override { return parent_.get(); }
  void SetParentCtx(Ref<ICtx> parent) override { parent_ = std::move(parent); }
  IFactoryConfig& Config() override { return config_; }
  std::uint32_t GetDecodingStrategy() const override { return 0; }
  bool HasStrings() const override { return !words.empty(); }
  bool HasIdMap() const override { return false; }
  bool HasUserIds() const override { return !words.empty(); }
  std::optional<std::string> FetchString(std::uint32_t word) override {
    // Asks contains first, since operator[] would add an unknown word and so make HasStrings true.
    return words.contains(word) ? words[word].text : std::nullopt;
  }
  CtxUserId GetUserId(std::uint32_t word) override {
    return words.contains(word) ? words[word].userId : CtxUserId();
  }
  // Does nothing, so IsLoadedOnRecognizer stays false after it.
  void LoadOnRecognizer() override {}
  void UnloadFromRecognizer() override {}
  bool IsLoadedOnRecognizer() const override { return false; }

 private:
  // Makes the `params_` of its base reachable, which the constructor needs to fill in the
  // parameters.
  struct Params final : ConfigObject {
    Params() : ConfigObject(std::pmr::new_delete_resource()) {}
    ParamDB& params() noexcept { return params_; }
  };

  std::uint32_t kind_;
  Ref<AcMod> model_;
  Ref<ICtx> parent_;
  Params config_;
};

}  // namespace tessal
