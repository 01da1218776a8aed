// The network of another grammar within a longer-lived one.
#pragma once

#include <string>
#include <utility>

#include "tessal/context/ctx.h"
#include "tessal/fst/unary_operator.h"

namespace tessal {

// As long as it lives, its grammar counts as searched, and stays as it is.
class HeldFst final : public fst::FSTUnaryOperator {
 public:
  explicit HeldFst(SearchFst network)
      : FSTUnaryOperator(fst::FSTKIND_OPERATOR, Ref<fst::FST>(network.get())),
        held_(std::move(network)) {
    properties() = source().properties();
  }

  fst::FSTState FetchState(fst::StateId id, fst::FSTQuery query) override {
    return source().FetchState(id, query);
  }
  std::uint32_t GetStateFlags(fst::StateId id) override { return source().GetStateFlags(id); }

 private:
  SearchFst held_;
};

}  // namespace tessal
