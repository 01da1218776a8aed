// Makes the nodes of a search network, and has what they share.
#pragma once

#include <memory>
#include <vector>

#include "tessal/recognizer/net/search_nodes.h"

namespace tessal {

class SearchNet {
 public:
  // All that `setup` names must outlive the network. `prefetches`: has scores computed ahead.
  SearchNet(const SearchNetSetup& setup, bool prefetches);
  SearchNet(const SearchNet&) = delete;
  SearchNet& operator=(const SearchNet&) = delete;

  // The first search of a grammar.
  Ref<DecoderNode> MakeContextNode(Ref<ICtx> context);
  // Null when the searches have none for the model.
  Ref<PhoneLoopNode> MakePhoneLoopNode(AcMod& model);
  Ref<SearchNode> MakeResultNode(const SecondPassWanted& wanted, std::uint32_t frame);
  Ref<SearchNode> MakeSecondPassNode(const SecondPassReady& ready, std::uint32_t endFrame);
  // Null when the hypothesis can't be aligned.
  Ref<SearchNode> MakeAdaptNode(Ref<AcMod> model, const NBestHypothesis& hypothesis, bool delivers,
                                bool adapts);

  NodeReports& reports() noexcept { return *setup_.reports; }

 private:
  DecoderSetup SetupFor(Ref<ICtx> context) const;
  template <class Node, class... Args>
  Ref<Node> Make(Args&&... args) {
    return NewRef<Node>(setup_, std::forward<Args>(args)...);
  }

  SearchNetSetup setup_;
  std::unique_ptr<IStatePrefetcher> prefetcher_;
};

}  // namespace tessal
