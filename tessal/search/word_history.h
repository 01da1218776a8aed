// Which ways led to the words that a search has heard.
//
// A node stands for a word, or a unit of one, that ended at a frame. It knows what was said before
// it on the best way there, and on all others. What no live path comes from any more is collected
// from time to time.
#pragma once

#include <cstdint>
#include <vector>

namespace tessal {

class WordHistory {
 public:
  using NodeId = std::uint32_t;
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;  // as a node: the beginning of the utterance

  // A unit of a grammar.
  struct Place {
    std::uint32_t word = 0;
    std::uint16_t pronunciation = 0;
    std::uint16_t unit = 0;

    friend bool operator==(const Place&, const Place&) = default;
  };
  // A way to a node.
  struct Way {
    std::int64_t score = 0;  // of the whole path up to the node
    NodeId from = kNone;
    Place place;
  };
  struct Node {
    Way best;
    std::uint32_t others = kNone;  // the first of the other ways
    std::uint32_t frame = 0;       // a boundary between frames
  };
  struct OtherWay {
    Way way;  // never better than the best one
    std::uint32_t next = kNone;
  };

  void Reset() noexcept {
    nodes_.clear();
    others_.clear();
    freeNodes_.clear();
    freeOthers_.clear();
    limit_ = kFirstLimit;
  }

  NodeId Add(std::uint32_t frame, const Way& way);
  // One more way to a node. The best one comes first; of equal ones, the one that was there.
  void AddWay(NodeId node, const Way& way);

  const Node& node(NodeId id) const noexcept { return nodes_[id]; }
  const OtherWay& other(std::uint32_t id) const noexcept { return others_[id]; }

  // Whether so much was added that a collection pays.
  bool IsCollectionDue() const noexcept { return nodes_.size() - freeNodes_.size() >= limit_; }
  // Drops what can't be reached from `live` nodes, among which kNone may be.
  void Collect(std::vector<NodeId> live);

 private:
  static constexpr std::size_t kFirstLimit = 10000;

  std::vector<Node> nodes_;
  std::vector<OtherWay> others_;
  std::vector<NodeId> freeNodes_;
  std::vector<std::uint32_t> freeOthers_;
  std::size_t limit_ = kFirstLimit;
};

}  // namespace tessal
