// A host grammar for tables: an FST, and nothing else.
#pragma once

#include <memory>
#include <utility>

#include "tessal/context/layers/fst_cache.h"
#include "tessal/testing/ctx_double.h"

namespace tessal::testing {

class HostDouble final : public CtxDouble, public ICtxSyntaxFstCache {
 public:
  explicit HostDouble(Ref<fst::FST> grammar) : grammar_(std::move(grammar)) {}
  Syntax FetchFst() const override { return {std::make_shared<const ExtInfo>(), grammar_}; }

 protected:
  void* QueryInterfaceById(InterfaceId id) override {
    return id == ICtxSyntaxFstCache::kInterfaceId ? static_cast<ICtxSyntaxFstCache*>(this)
                                                  : nullptr;
  }

 private:
  Ref<fst::FST> grammar_;
};

}  // namespace tessal::testing
