// Computes the scores that the grammars of a recogniser can ask for, in the order of the model's
// tables, before searches ask for them one by one.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/search/search_services.h"

namespace tessal {

class StatePrefetcher final : public IStatePrefetcher {
 public:
  explicit StatePrefetcher(ScoreSource& scores) : scores_(scores) {}

  // Contexts without a dictionary of units count for nothing.
  void AddContext(ICtx& context) override;
  void RemoveContext(ICtx& context) noexcept override;
  // Cheap when no grammar has changed.
  void Rebuild() override;
  // Scores come for a whole window of frames, so only its first frame has something to do.
  void Prefetch() override;

 private:
  struct Source {
    ICtx* context;
    // When it was read.
    const HMMDict* dictionary = nullptr;
    std::size_t nbrEntries = 0;
    std::uint64_t nbrChanges = 0;

    friend bool operator==(const Source&, const Source&) = default;
  };

  ScoreSource& scores_;
  std::vector<Source> sources_;
  std::vector<UnitId> states_;  // each once, ascending
  bool isOutdated_ = false;
};

}  // namespace tessal
