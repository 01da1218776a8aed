/*
 * Keeps a short list of paths for each waiting word, the cheapest first. The words in use fill the
 * front of words_, and places_ leads from a node to its word, so Add needn't search for it. Start
 * must come before Add, since it gives places_ its size.
 */
#include "tessal/search/lextree/waiting_words.h"

#include <algorithm>
#include <utility>

namespace tessal {

void WaitingWords::Start(std::uint32_t nbrNodes, std::uint32_t maxPaths) {
  places_.assign(nbrNodes, kNone);
  maxPaths_ = maxPaths;
  nbrWords_ = 0;
}

void WaitingWords::Add(NodeId word, const Path& path) {
  std::uint32_t& place = places_[word];
  if (place == kNone) {
    // It counts once it has its memory.
    if (nbrWords_ == words_.size()) words_.emplace_back();
    words_[nbrWords_].word = word;
    words_[nbrWords_].paths.assign(1, path);
    place = static_cast<std::uint32_t>(nbrWords_++);
    return;
  }
  std::vector<Path>& paths = words_[place].paths;
  // A path with a known word before replaces the old one only if it's cheaper; at equal cost the
  // first stays.
  const auto known = std::ranges::find(paths, path.before, &Path::before);
  if (known != paths.end()) {
    if (known->cost <= path.cost) return;
    paths.erase(known);
  } else if (paths.size() == maxPaths_) {
    if (paths.back().cost <= path.cost) return;
    paths.pop_back();
  }
  paths.insert(std::ranges::upper_bound(paths, path.cost, {}, &Path::cost), path);
}

void WaitingWords::AddCost(Cost cost) noexcept {
  for (std::size_t i = 0; i != nbrWords_; ++i) {
    for (Path& path : words_[i].paths) path.cost += cost;
  }
}

void WaitingWords::Cut(Cost threshold) noexcept {
  // Goes backwards, so the last word, which fills the gap, has been cut already. With three words,
  // if word 0 runs empty, word 2 moves to place 0.
  for (std::size_t i = nbrWords_; i-- != 0;) {
    Word& word = words_[i];
    while (!word.paths.empty() && word.paths.back().cost >= threshold) word.paths.pop_back();
    if (!word.paths.empty()) continue;
    places_[word.word] = kNone;
    std::swap(word, words_[--nbrWords_]);
    if (i != nbrWords_) places_[word.word] = static_cast<std::uint32_t>(i);
  }
}

std::size_t WaitingWords::CountPaths() const noexcept {
  std::size_t count = 0;
  for (const Word& word : words()) count += word.paths.size();
  return count;
}

void WaitingWords::AppendCosts(std::vector<Cost>& costs) const {
  for (const Word& word : words()) {
    for (const Path& path : word.paths) costs.push_back(path.cost);
  }
}

}  // namespace tessal
