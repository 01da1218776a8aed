// Finds the units that fit an utterance best, in any order.
//
// All units stand side by side. Each may follow any other, and a pause may stand before them,
// behind them and between them:
//
//              +--> unit 1 --+
//   start -----+--> unit 2 --+---> end      start and end are pauses
//         ^    +--> ...    --+      |
//         +------ any of all -------+
//
// So in every frame there is one best way into the units, and one best way out: what must be
// remembered are at most two stretches for each frame, whatever the number of units.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "tessal/distance/phones/phonetic_tree.h"
#include "tessal/distance/scoring/score_source.h"
#include "tessal/search/frame_scores.h"

namespace tessal {

// A unit, and the boundaries of the frames in which it was heard.
struct UnitStretch {
  std::uint32_t unit;
  std::uint32_t begin, end;

  friend bool operator==(const UnitStretch&, const UnitStretch&) = default;
};

class UnitLoop {
 public:
  static constexpr std::size_t kMaxLive = 30000;

  // `units`: each once. Where they are more than `maxLive`, only the best ones are followed.
  UnitLoop(std::vector<UnitId> units, std::uint32_t pause, std::size_t maxLive = kMaxLive);

  void Start();
  // Searches the frame that is set. Pauses cost less where nobody speaks. The first frame belongs
  // to the pause before the word.
  void Step(ScoreSource& scores, bool isSpeech);

  // Of all frames up to the pause behind the word, which isn't in it. Pauses have the unit `pause`.
  std::vector<UnitStretch> GetBestPath() const;
  std::uint32_t pause() const noexcept { return pause_; }

 private:
  // A stretch that has ended, and the one before it.
  struct Record {
    std::uint32_t before;
    std::uint32_t unit;
    std::uint32_t end;
  };
  // The best path that ends in a unit. Scores count from the best one of the frame before.
  struct Node {
    std::uint32_t unit;
    std::int32_t score;
    std::uint32_t record;  // of the stretch before this one
  };

  std::uint32_t Remember(const Node& node);
  void EnterUnseen(const Score* row, std::int32_t entry, std::uint32_t record);

  const std::vector<UnitId> units_;
  const std::uint32_t pause_;
  const std::size_t nbrLive_;
  std::vector<Node> live_;
  Node start_{}, end_{};
  std::vector<Record> records_;  // the first one stands for the beginning
  std::uint32_t frame_ = 0;
  FrameScores scores_;
};

}  // namespace tessal
