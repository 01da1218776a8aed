#include "tessal/treectx/user_word_context.h"

#include "tessal/context/fst_ctx_params.h"
#include "tessal/context/result_type.h"
#include "tessal/platform/error.h"

namespace tessal {

UserWordContext::UserWordContext(Ref<AcMod> model)
    : ConfigObject(std::pmr::new_delete_resource()), acMod_(std::move(model)) {
  params_.AddPublicParam(kUserWordMinSpeechMs, 240, ParameterCheck_NonNegative);
  params_.AddPublicParam(ZR_CTX_PARAM_TSILENCE_FX, 0, [](ParamValue value) {
    return value == 0 || (value >= 100 && value <= 5000);
  });
  params_.AddPublicParam(ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(ResultType::UserWord),
                         IsResultType);
}

void UserWordContext::LoadOnRecognizer() {
  if (isLoaded_) throw ArgError("hCtx : Cannot load context on 2 recognizers");
  isLoaded_ = true;
}

void UserWordContext::UpdateComputedParam(ParamId) {
  throw NotSupportedError("Computable params are not supported for UswContext!");
}

std::pmr::vector<ParamId> UserWordContext::ListAllParams() const {
  throw NotSupportedError("UswContext does not support IConfig_FetchAllParams");
}

}  // namespace tessal
