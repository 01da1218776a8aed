// Shows a search network as the grammar between its word boundaries.
//
// It is for tools that show people what a network accepts, also when nothing else is known of its
// grammar. Where weights have to be right, the engine takes FSTSearchToSyntax3.
#pragma once

#include "tessal/fst/grammar_services.h"
#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

// A state's arcs are replaced by one arc for each tagged or final state that is reached from it
// without passing another one, and each pair of labels on the way there. Its input label is the
// last word on the way, its weight that of the way that was found first.
//
// On the way, states with a single arc are passed over, and what that arc carries is left out: the
// arc in front of a chain speaks for the whole chain.
class FSTArcClosure final : public FSTUnaryOperator {
 public:
  // With `info`, slots and tags are told apart from words; it may be null, else it must outlive the
  // operator.
  explicit FSTArcClosure(Ref<FST> source, const GrammarInfo* info = nullptr);

  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetMaxBranchFactor() override { return FST::GetMaxBranchFactor(); }
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  const GrammarInfo* info_;
};

}  // namespace tessal::fst
