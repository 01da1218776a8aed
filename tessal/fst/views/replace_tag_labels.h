// Puts a unit in the place of tags.
#pragma once

#include <vector>

#include "tessal/fst/grammar_services.h"
#include "tessal/fst/views/rewrite_operator.h"

namespace tessal::fst {

// An arc that consumes nothing and carries one of the given tags becomes an arc that consumes the
// given symbol and carries nothing. All else stays.
class FSTReplaceTagLabels final : public FSTRewriteOperator {
 public:
  FSTReplaceTagLabels(Ref<FST> source, std::uint16_t newSymbol, std::vector<Label> tagLabels);

 private:
  bool IsReplaced(const FSTArc& arc) const noexcept;
  bool Concerns(const FSTState& state) const override;
  void Rewrite(FSTStateDraft& draft) const override;

  Label newLabel_;
  std::vector<Label> tagLabels_;  // sorted
};

}  // namespace tessal::fst
