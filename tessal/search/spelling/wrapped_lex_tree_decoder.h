// The first search of a grammar of letters: that of the tree inside it, under the wrapper's name.
#pragma once

#include <cstdint>

#include "tessal/search/lextree/lex_tree_decoder.h"
#include "tessal/search/spelling/wrapped_lex_tree_context.h"

namespace tessal {

class WrappedLexTreeDP final : public IDecoder {
 public:
  // REQUIRES: a WrappedLexTreeContext.
  explicit WrappedLexTreeDP(const DecoderSetup& setup)
      : context_(setup.context), search_(SetupForTree(setup)) {}

  void Start(std::uint32_t firstFrame) override { search_.Start(firstFrame); }
  void ProcessFrame() override { search_.ProcessFrame(); }
  void Finish() override { search_.Finish(); }
  void ReleaseSearchData() override { search_.ReleaseSearchData(); }

  ICtx* BorrowContext() const override { return context_.get(); }
  std::uint32_t GetNbrFramesPerStep() const override { return search_.GetNbrFramesPerStep(); }

  bool IsFinished() const override { return search_.IsFinished(); }
  bool IsLimitExceeded() const override { return search_.IsLimitExceeded(); }
  void Stop() noexcept override { search_.Stop(); }
  bool IsStopped() const noexcept override { return search_.IsStopped(); }
  bool AcceptsBatches() const override { return search_.AcceptsBatches(); }

  // --- for builders ---
  LexTreeDP& search() noexcept { return search_; }

 private:
  static DecoderSetup SetupForTree(DecoderSetup setup) {
    setup.context =
        Ref<ICtx>(&setup.context->QueryInterface<WrappedLexTreeContext>()->GetEmbeddedCtx());
    return setup;
  }

  Ref<ICtx> context_;
  LexTreeDP search_;
};

}  // namespace tessal
