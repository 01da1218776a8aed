/*
 * Converts the search network into a grammar over words when asked, and hands out the same one
 * until the sum of counted changes and resets differs.
 */
#include "tessal/context/layers/fst_cache.h"

#include <utility>

#include "tessal/fst/operators/search_to_syntax.h"
#include "tessal/fst/views/cache.h"

namespace tessal {
namespace {

constexpr std::uint32_t kCachedStates = 4096;

// An arc with 0 on both sides becomes an epsilon arc, except a loop back to its own state.
void KeepBoundary(fst::StateId state, fst::FSTArc& arc) {
  if (arc.input != 0 || arc.output != 0 || arc.target == state) return;
  arc.input = arc.output = fst::FST_LABEL_EPSILON;
}

}  // namespace

void* CtxLayerFstCache::QueryInterface(InterfaceId id) {
  if (id == ICtxSyntaxFstCache::kInterfaceId) return static_cast<ICtxSyntaxFstCache*>(this);
  return CtxLayer::QueryInterface(id);
}

ICtxSyntaxFstCache::Syntax CtxLayerFstCache::FetchFst() const {
  const std::uint64_t event = CountChanges() + CountResets();
  if (fetchedEvent_ == event) return syntax_;
  Syntax syntax;
  syntax.extInfo = view().extInfo ? view().extInfo : std::make_shared<const ExtInfo>();
  if (view().fst) {
    auto conversion = NewRef<fst::FSTSearchToSyntax3>(view().fst, *syntax.extInfo);
    if (keepsBoundaries_) conversion->arcFilter = KeepBoundary;
    syntax.fst = NewRef<fst::FSTCache>(std::move(conversion), kCachedStates);
  }
  // Stored once the conversion is set up, so a failure leaves the former syntax with its matching
  // event.
  syntax_ = std::move(syntax);
  fetchedEvent_ = event;
  return syntax_;
}

}  // namespace tessal
