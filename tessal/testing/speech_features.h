// What a front end's graph has put out, as its owners take it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "tessal/fxnet/graph/front_end_graph.h"

namespace tessal::testing {

// Adds what the last pass has put out to the features of the utterance. All up to the withdrawal of
// an onset belong to it, and don't count: any noise may look like speech at first.
inline void TakeFeatures(FrontEndGraph& graph, std::vector<std::vector<std::byte>>& features) {
  while (const std::byte* const frame = graph.Pull(HostOutput::Features)) {
    features.emplace_back(frame, frame + graph.GetFeatureBytes());
  }
  const auto isWithdrawal = [](const FrontEndReport& report) {
    return report.kind == FrontEndReport::Kind::OnsetWithdrawn;
  };
  if (std::ranges::any_of(graph.reports(), isWithdrawal)) features.clear();
}

}  // namespace tessal::testing
