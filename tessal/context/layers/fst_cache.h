// Keeps the grammar behind a search network at hand, for searches over words.
#pragma once

#include <optional>

#include "tessal/context/layers/ctx_layer.h"

namespace tessal {

class ICtxSyntaxFstCache {
 public:
  static constexpr InterfaceId kInterfaceId = 0x828580ac;
  virtual ~ICtxSyntaxFstCache() = default;

  struct Syntax {
    std::shared_ptr<const ExtInfo> extInfo;  // which the FST reads; never null
    Ref<fst::FST> fst;                       // null: there is no grammar
  };
  // The grammar as the last search has found it; its arcs carry words. Fetch it anew for each one.
  virtual Syntax FetchFst() const = 0;
};

// The network itself is shown as it is.
class CtxLayerFstCache final : public CtxLayer, public ICtxSyntaxFstCache {
 public:
  // `keepsBoundaries`: word boundaries between states stay in the grammar, as epsilon arcs.
  CtxLayerFstCache(CtxLink& inner, bool keepsBoundaries)
      : CtxLayer(inner), keepsBoundaries_(keepsBoundaries) {}

  void* QueryInterface(InterfaceId id) override;
  Syntax FetchFst() const override;

 private:
  CtxChanges Rebuild(CtxChanges changes, CtxView&) override { return changes; }
  std::function<void()> MakeUndo(CtxChanges) override {
    return [] {};
  }

  bool keepsBoundaries_;
  // Until something changes, or gives states of the network other ids.
  mutable Syntax syntax_;
  mutable std::optional<std::uint64_t> fetchedEvent_;
};

}  // namespace tessal
