// What a recogniser holds while a user teaches it a word: no grammar, but an acoustic model and how
// long the word must be.
//
// It is added to a recogniser like a grammar. The utterance's result, a UserWordResult, has the
// pronunciation with which the word goes on a list:
//
//     const TranscriptionItem item = *word.GetTranscription();  // good as long as the result
//     list->AddEntries({{{.spelling = "Anna", .userId = {}, .items = {&item, 1}}}});
//
// With kFxContinuous something must end each word: ZR_CTX_PARAM_TSILENCE_FX of this context, or
// kFxEndSilenceMs. Else all that is said until the audio ends is one word.
#pragma once

#include <memory_resource>
#include <utility>

#include "tessal/context/ctx.h"
#include "tessal/platform/config.h"

namespace tessal {

// Less speech than this makes no word: 240 ms.
inline constexpr ParamId kUserWordMinSpeechMs = 0x21576242;

class UserWordContext final : public ICtx, private ConfigObject {
 public:
  explicit UserWordContext(Ref<AcMod> model);

  std::uint32_t GetKind() const override { return CTXKIND_USW; }
  AcMod* BorrowAcMod() const override { return acMod_.get(); }
  ICtx* BorrowParentCtx() const override { return nullptr; }
  void SetParentCtx(Ref<ICtx>) override {}
  IFactoryConfig& Config() override { return *this; }
  std::uint32_t GetDecodingStrategy() const override { return 0; }
  bool HasStrings() const override { return false; }
  bool HasIdMap() const override { return false; }
  bool HasUserIds() const override { return false; }
  std::optional<std::string> FetchString(std::uint32_t) override { return std::nullopt; }
  CtxUserId GetUserId(std::uint32_t) override { return {0, 0}; }
  void LoadOnRecognizer() override;
  void UnloadFromRecognizer() override { isLoaded_ = false; }
  bool IsLoadedOnRecognizer() const override { return isLoaded_; }

 private:
  void UpdateComputedParam(ParamId id) override;
  // Hosts see the public parameters only.
  std::pmr::vector<ParamId> ListAllParams() const override;

  Ref<AcMod> acMod_;
  bool isLoaded_ = false;
};

}  // namespace tessal
