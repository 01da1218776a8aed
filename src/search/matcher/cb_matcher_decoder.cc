#include "search/matcher/cb_matcher_decoder.h"

#include "platform/error.h"
#include "search/fst/search_space.h"

namespace tessal {

CbMatcherDP::CbMatcherDP(const DecoderSetup& setup)
    : fst_(setup, std::make_unique<FstSearchSpace<1>>()) {
  if (setup.context->GetDecodingStrategy() != 0) {
    throw NotSupportedError("Matchers need grammars that are searched forward.");
  }
}

void CbMatcherDP::Start(std::uint32_t firstFrame) { fst_.Start(firstFrame); }
void CbMatcherDP::ProcessFrame() { fst_.ProcessFrame(); }
void CbMatcherDP::Finish() { fst_.Finish(); }
void CbMatcherDP::ReleaseSearchData() { fst_.ReleaseSearchData(); }
bool CbMatcherDP::IsLimitExceeded() const { return fst_.IsLimitExceeded(); }
void CbMatcherDP::Stop() noexcept { fst_.Stop(); }

}  // namespace tessal
