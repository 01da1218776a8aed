// The second search of tables: it looks at no sound, but for the rows in which the words of the
// first one stand. All of it is done at the first frame.
#pragma once

#include <utility>

#include "tessal/search/decoder.h"
#include "tessal/search/fuzzy/fuzzy_search_result_builder.h"
#include "tessal/tablectx/search/fuzzy_search.h"

namespace tessal {

class FuzzySearchDP final : public IDecoder, public IFuzzySearchDecoder {
 public:
  explicit FuzzySearchDP(const DecoderSetup& setup) : search_(setup.context) {}

  void Start(std::uint32_t) override {
    isDone_ = isStopped_ = false;
    search_.Start();
  }
  void ProcessFrame() override {
    if (!std::exchange(isDone_, true)) search_.Run();
  }
  void Finish() override {}
  void ReleaseSearchData() override { search_.ReleaseSearchData(); }

  ICtx* BorrowContext() const override { return &search_.BorrowContext(); }
  std::uint32_t GetNbrFramesPerStep() const override { return 1; }
  bool IsFinished() const override { return isDone_; }
  bool IsLimitExceeded() const override { return false; }
  void Stop() noexcept override { isStopped_ = true; }
  bool IsStopped() const noexcept override { return isStopped_; }
  bool AcceptsBatches() const override { return true; }
  bool UsesScores() const override { return false; }

  const FuzzySearch& BorrowSearch() const override { return search_; }

 private:
  FuzzySearch search_;
  bool isDone_ = false;
  bool isStopped_ = false;
};

}  // namespace tessal
