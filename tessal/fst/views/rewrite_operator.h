// The base of operators that change labels and weights of each state on its own.
#pragma once

#include <utility>

#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

// Fetches a state, makes it private and lets the subclass rewrite it. States that the subclass has
// nothing to do with are handed on as they are, without a copy.
//
// The subclass changes neither flags nor which arcs are epsilon arcs. So the answer to a query is
// the source's, and states that it refuses are never decoded.
class FSTRewriteOperator : public FSTUnaryOperator {
 public:
  FSTState FetchState(StateId id, FSTQuery query) final {
    FSTState state = source().FetchState(id, query);
    if (!state || !Concerns(state)) return state;
    FSTStateDraft draft(std::move(state));
    Rewrite(draft);
    return std::move(draft).Finish();
  }
  std::uint32_t GetStateFlags(StateId id) final { return source().GetStateFlags(id); }

 protected:
  using FSTUnaryOperator::FSTUnaryOperator;

  virtual bool Concerns(const FSTState& state) const = 0;
  virtual void Rewrite(FSTStateDraft& draft) const = 0;
};

}  // namespace tessal::fst
