// A context that tells which phones are letters, and nothing else.
#pragma once

#include <utility>
#include <vector>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/context/result_type.h"
#include "tessal/search/cb_matcher_ctx.h"
#include "tessal/testing/ctx_double.h"

namespace tessal {

class LetterDouble final : public CtxDouble, private ICbMatcherCtx {
 public:
  LetterDouble(Ref<AcMod> model, std::vector<PhoneId> letters,
               ResultType type = ResultType::SpelledLetters)
      : CtxDouble(CTXKIND_CBMATCHER, std::move(model)), letters_(std::move(letters)) {
    params().AddPrivateParam(ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(type),
                             ParameterCheck_NoCheck);
  }

 private:
  Ref<fst::FST> BuildFst(const MatchRequest&) override { return nullptr; }
  void ResetWords() override {}
  std::span<const PhoneId> BorrowUnitList() const override { return letters_; }
  void* QueryInterfaceById(InterfaceId id) override {
    return id == ICbMatcherCtx::kInterfaceId ? static_cast<ICbMatcherCtx*>(this) : nullptr;
  }

  std::vector<PhoneId> letters_;
};

}  // namespace tessal
