// Which search belongs to which kind of context: its decoder, and what reads its results.
#pragma once

#include "tessal/search/search_services.h"

namespace tessal {

class SearchFactory : public ISearchServices {
 public:
  std::unique_ptr<IDecoder> CreateDecoder(const DecoderSetup& setup) override;
  std::unique_ptr<ISecondPassBuilder> CreateSecondPassBuilder(std::uint32_t kind) override;
  std::unique_ptr<IResultBuilder> CreateResultBuilder(std::uint32_t kind, ResultType type) override;
  Ref<IResult> CreateEmptyResult(const IDecoder& search) override;
  std::unique_ptr<IHypothesisTransform> CreateHypInfo(ICtx& context) override;

  std::unique_ptr<IPhoneLoop> CreatePhoneLoop(const DecoderSetup& setup) override;
  std::unique_ptr<IStatePrefetcher> CreatePrefetcher(ScoreSource& scores) override;
  Ref<ICtx> CreateAlignmentContext(Ref<AcMod> model, const NBestHypothesis& hypothesis) override;
};

}  // namespace tessal
