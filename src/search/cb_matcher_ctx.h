// What searches ask of a grammar whose words a host chooses when it knows what may have been said.
#pragma once

#include <span>

#include "context/ctx.h"
#include "distance/phones/transcription.h"

namespace tessal {

class ICbMatcherCtx {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_CBMATCHER;
  virtual ~ICbMatcherCtx() = default;

  // The phones that stand for letters, each with one of its own. Without the pause. Good as long as
  // the context.
  virtual std::span<const PhoneId> BorrowUnitList() const = 0;
};

}  // namespace tessal
