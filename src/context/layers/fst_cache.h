// Keeps the grammar behind a search network at hand, for searches over words.
#pragma once

#include "context/layers/ctx_layer.h"

namespace tessal {

class ICtxSyntaxFstCache {
 public:
  static constexpr InterfaceId kInterfaceId = 0x828580ac;
  virtual ~ICtxSyntaxFstCache() = default;

  struct Syntax {
    std::shared_ptr<const ExtInfo> extInfo;  // which the FST reads; never null
    Ref<fst::FST> fst;                       // null: there is no grammar
  };
  // Its arcs carry words. It stays good when the context changes, but then shows the former
  // grammar.
  virtual Syntax FetchFst() const = 0;
};

// The network itself is shown as it is.
class CtxLayerFstCache final : public CtxLayer, public ICtxSyntaxFstCache {
 public:
  // `keepsBoundaries`: word boundaries between states stay in the grammar, as epsilon arcs.
  CtxLayerFstCache(CtxLink& inner, bool keepsBoundaries)
      : CtxLayer(inner), keepsBoundaries_(keepsBoundaries) {}

  void* QueryInterface(InterfaceId id) override;
  Syntax FetchFst() const override { return syntax_; }

 private:
  CtxChanges Rebuild(CtxChanges changes, CtxView& view) override;
  std::function<void()> MakeUndo(CtxChanges) override { return Restoring(syntax_); }

  bool keepsBoundaries_;
  Syntax syntax_;
};

}  // namespace tessal
