// The search of FST grammars.
#pragma once

#include <memory>

#include "tessal/search/decoder_base.h"
#include "tessal/search/fst/search_space.h"

namespace tessal {

// The context to which a context belongs in the end: the one that the host knows.
ICtx& RootOf(ICtx& context);
// The dictionary behind the network of a context: its own or its parent's. Null: none.
const HMMDict* FindHmmDict(ICtx& context);

class FSTDP final : public DecoderBase {
 public:
  // Without `space` the parameters of the context and its model choose one. REQUIRES: a context
  // with an ICtxFstView.
  explicit FSTDP(const DecoderSetup& setup, std::unique_ptr<IFstSearchSpace> space = nullptr);

  void Finish() override;
  void ReleaseSearchData() override;
  std::uint32_t GetNbrFramesPerStep() const override { return space_->framesPerStep(); }
  // The limit counts silence behind a complete sentence.
  bool IsFinished() const override { return space_->GetSilentFrames() >= frameLimit(); }
  bool IsLimitExceeded() const override { return space_->IsLimitExceeded(); }
  bool AcceptsBatches() const override { return space_->framesPerStep() == 1; }

  std::uint64_t GetNbrSlotsVisited() const noexcept { return space_->GetNbrSlotsVisited(); }

  // --- for builders ---
  // Whether the search found a complete sentence; then its lattice can be read.
  bool CloseLattice() { return space_->Close(); }
  const SearchLattice& lattice() const noexcept { return space_->lattice(); }
  // How many sentences a second pass should get.
  std::uint32_t GetNbrSentencesToKeep() const;

 private:
  void OnStart() override;
  std::uint32_t Step(std::uint32_t frame) override;
  void StartSpace(std::uint32_t step);

  std::unique_ptr<IFstSearchSpace> space_;
  bool hasBegun_ = false;
};

}  // namespace tessal
