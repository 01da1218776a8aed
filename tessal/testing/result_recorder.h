// A result consumer that writes everything down.
#pragma once

#include <functional>
#include <string>
#include <utility>

#include "tessal/result/n_best_result.h"

namespace tessal::testing {

// "begin one cat[120,640]:4711 end ": what was recognised, from when to when in milliseconds, and
// how it scored.
class ResultRecorder final : public IResultConsumer {
 public:
  std::string log;
  bool isPending = false;
  std::function<void()> onResult = [] {}, onStop = [] {};

  void BeginResults() override { log += "begin "; }
  void PushResult(Ref<IResult> result) override {
    NBestResult* const nBest = result->As<NBestResult>();
    if (nBest == nullptr) {
      log += "other ";
    } else if (nBest->GetNbrHypotheses() == 0) {
      log += "nothing ";
    } else {
      const NBestHypothesis& best = nBest->BorrowHypothesis(0);
      log += nBest->FetchHypothesisText(0).value_or("-") + "[" + std::to_string(best.beginTimeMs) +
             "," + std::to_string(best.endTimeMs) + "]:" + std::to_string(best.score) + " ";
    }
    onResult();
  }
  void EndResults() override { log += "end "; }
  void Stop() override {
    log += "stop ";
    onStop();
  }
  Status PollStatus() override { return Status::Busy; }
  bool IsPending() const override { return isPending; }

  std::string Take() { return std::exchange(log, std::string()); }
};

}  // namespace tessal::testing
