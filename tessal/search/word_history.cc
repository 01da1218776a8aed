/*
 * Keeps the words a search has heard as nodes linked backwards, with slots that are reused. Add
 * and AddWay take free slots first, and Collect finds new ones by following all ways back from the
 * live nodes. Kept nodes never move, so their ids stay valid.
 */
#include "tessal/search/word_history.h"

#include <algorithm>
#include <utility>

namespace tessal {
namespace {

template <class T>
std::uint32_t Store(std::vector<T>& items, std::vector<std::uint32_t>& free, const T& item) {
  if (free.empty()) {
    items.push_back(item);
    return static_cast<std::uint32_t>(items.size() - 1);
  }
  const std::uint32_t id = free.back();
  free.pop_back();
  items[id] = item;
  return id;
}

}  // namespace

WordHistory::NodeId WordHistory::Add(std::uint32_t frame, const Way& way) {
  return Store(nodes_, freeNodes_, Node{way, kNone, frame});
}

void WordHistory::AddWay(NodeId id, const Way& way) {
  Node& node = nodes_[id];
  Way other = way;
  // Lower scores are better. The way that loses goes to the front of the list of others.
  if (way.score < node.best.score) std::swap(node.best, other);
  node.others = Store(others_, freeOthers_, OtherWay{other, node.others});
}

void WordHistory::Collect(std::vector<NodeId> live) {
  std::vector<bool> isKept(nodes_.size());
  std::vector<bool> isKeptWay(others_.size());
  while (!live.empty()) {
    const NodeId id = live.back();
    live.pop_back();
    if (id == kNone || isKept[id]) continue;
    isKept[id] = true;
    live.push_back(nodes_[id].best.from);
    for (std::uint32_t way = nodes_[id].others; way != kNone; way = others_[way].next) {
      isKeptWay[way] = true;
      live.push_back(others_[way].way.from);
    }
  }
  const auto collect = [](const std::vector<bool>& kept, std::vector<std::uint32_t>& free) {
    free.clear();
    for (std::uint32_t id = 0; id < kept.size(); ++id) {
      if (!kept[id]) free.push_back(id);
    }
  };
  collect(isKept, freeNodes_);
  collect(isKeptWay, freeOthers_);
  // If 8000 nodes are left, the next collection is due at 16000; if 3000 are, at 10000.
  limit_ = std::max(kFirstLimit, 2 * (nodes_.size() - freeNodes_.size()));
}

}  // namespace tessal
