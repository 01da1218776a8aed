/*
 * Runs the search of the grammar and, if some matcher in it has letters, a second search for these
 * over the same frames. The constructor decides whether there is a second one; afterwards each
 * step goes to the grammar's search first and then to that of the letters.
 */
#include "tessal/search/matcher/cb_matcher_decoder.h"

#include <utility>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/context/layers/guest_merge.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/platform/error.h"
#include "tessal/search/fst/search_space.h"

namespace tessal {
namespace {

// The first one that has letters, at any depth; null: none.
ICtx* FindMatcher(ICtx& context) {
  if (auto* const matcher = context.QueryInterface<ICbMatcherCtx>()) {
    // A matcher without letters ends the search of this branch; its neighbours are still looked
    // at.
    return matcher->BorrowUnitList().empty() ? nullptr : &context;
  }
  const auto findAmong = [](const auto* host, std::uint32_t count) -> ICtx* {
    for (std::uint32_t i = 0; i < count; ++i) {
      ICtx* const guest = host->BorrowGuest(i);
      if (ICtx* const found = guest != nullptr ? FindMatcher(*guest) : nullptr) return found;
    }
    return nullptr;
  };
  const auto* const slots = context.QueryInterface<ICtxHostSlots>();
  // Slots come before joined grammars. Where the interface is missing the count is 0, so the null
  // host is never used.
  if (ICtx* const found = findAmong(slots, slots != nullptr ? slots->GetNbrSlots() : 0)) {
    return found;
  }
  const auto* const joined = context.QueryInterface<ICtxGuestMerge>();
  return findAmong(joined, joined != nullptr ? joined->GetNbrGuests() : 0);
}

}  // namespace

CbMatcherDP::CbMatcherDP(const DecoderSetup& setup)
    : fst_(setup, std::make_unique<FstSearchSpace<1>>()) {
  if (setup.context->GetDecodingStrategy() != 0) {
    throw NotSupportedError("Matchers need grammars that are searched forward.");
  }
  const IConfig& config = setup.context->Config();
  // Grammars without this parameter count as not asking for letters.
  givesSpelledLetters_ =
      config.HasParam(kGivesSpelledLetters) && config.GetParam(kGivesSpelledLetters) != 0;
  if (ICtx* const matcher = FindMatcher(*setup.context)) {
    DecoderSetup forLetters = setup;
    // Only the context differs: this search sees the matcher alone, even if that sits deep inside
    // the grammar.
    forLetters.context = Ref<ICtx>(matcher);
    letters_ = std::make_unique<SegmentScoreDP>(forLetters);
  }
}

void CbMatcherDP::Start(std::uint32_t firstFrame) {
  fst_.Start(firstFrame);
  if (letters_) letters_->Start(firstFrame);
}

void CbMatcherDP::ProcessFrame() {
  fst_.ProcessFrame();
  if (letters_) letters_->ProcessFrame();
}

void CbMatcherDP::Finish() {
  fst_.Finish();
  if (letters_) letters_->Finish();
}

void CbMatcherDP::ReleaseSearchData() {
  fst_.ReleaseSearchData();
  if (letters_) letters_->ReleaseSearchData();
}

bool CbMatcherDP::IsLimitExceeded() const {
  // One search over its limit is enough to report it for both.
  return fst_.IsLimitExceeded() || (letters_ && letters_->IsLimitExceeded());
}

void CbMatcherDP::Stop() noexcept {
  fst_.Stop();
  if (letters_) letters_->Stop();
}

}  // namespace tessal
