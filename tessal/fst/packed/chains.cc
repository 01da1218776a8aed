#include "tessal/fst/packed/chains.h"

#include <algorithm>
#include <functional>

#include "tessal/fst/indexed_set.h"

namespace tessal::fst {

FSTPacked3StateStats::FSTPacked3StateStats(const FSTPacked3Dfs& walk, bool findClasses)
    : walk_(walk), heads_(walk.simpleArcs.size(), kNoState), lengths_(walk.simpleArcs.size()) {
  MeasureChains();
  TakeChains();
  if (findClasses) FindClasses();
}

// Counts for every simple state the simple states from it on. Each is visited once: a path ends
// where the count is known, or where it comes back to itself.
void FSTPacked3StateStats::MeasureChains() {
  constexpr std::uint32_t kOnPath = 0xFFFFFFFF;
  std::vector<StateId> path;
  for (const StateId start : walk_.finished) {
    StateId state = start;
    while (walk_.simpleArcs[state].target != kNoState && lengths_[state] == 0 &&
           path.size() < kMaxChain) {
      path.push_back(state);
      lengths_[state] = kOnPath;
      state = walk_.simpleArcs[state].target;
    }
    std::uint32_t length = lengths_[state] == kOnPath ? 0 : lengths_[state];
    if (path.size() + length > kMaxChain) length = 0;
    for (; !path.empty(); path.pop_back()) lengths_[path.back()] = ++length;
  }
}

// Where chains run into each other, the longest keeps the states that they share.
void FSTPacked3StateStats::TakeChains() {
  std::vector<std::uint64_t> longestFirst;
  for (const StateId state : walk_.finished) {
    if (lengths_[state] >= 2) longestFirst.push_back(std::uint64_t{lengths_[state]} << 32 | state);
  }
  std::ranges::sort(longestFirst, std::greater());
  for (const std::uint64_t entry : longestFirst) {
    const auto head = static_cast<StateId>(entry);
    const std::uint32_t limit = lengths_[head];
    std::uint32_t length = 0;
    StateId state = head;
    while (length < limit && heads_[state] == kNoState) {
      heads_[state] = head;
      state = walk_.simpleArcs[state].target;
      ++length;
    }
    if (length != 0) lengths_[head] = length;
  }
}

void FSTPacked3StateStats::FindClasses() {
  // Calls `visit` with the input labels of the chain, until it returns false.
  const auto forEachInput = [this](StateId state, std::uint32_t length, const auto& visit) {
    for (; length != 0; --length) {
      const FSTPacked3Dfs::SimpleArc& arc = walk_.simpleArcs[state];
      if (!visit(arc.input)) return;
      state = arc.target;
    }
  };
  // A chain is hashed once and compared only with one that has the same hash: however long and
  // alike chains are, the time grows with their states.
  const auto hash = [&](StateId head) {
    std::uint64_t sum = HashWords(Length(head));
    forEachInput(head, Length(head), [&sum](Label input) {
      sum = MixWords(sum, input);
      return true;
    });
    return sum;
  };
  const auto spellsTheSame = [&](StateId a, StateId b) {
    if (Length(a) != Length(b)) return false;
    bool isSame = true;
    forEachInput(a, Length(a), [&](Label input) {
      isSame = input == walk_.simpleArcs[b].input;
      b = walk_.simpleArcs[b].target;
      return isSame;
    });
    return isSame;
  };
  IndexedSet<StateId, decltype(hash), decltype(spellsTheSame)> spellings(hash, spellsTheSame);
  classes_.assign(heads_.size(), kNoClass);
  for (const StateId state : walk_.finished) {
    if (heads_[state] == state) classes_[state] = spellings.FindOrAdd(state).first;
  }
  nbrClasses_ = spellings.size();
}

std::vector<StateId> FSTPacked3StateStats::WriteOrder() const {
  std::vector<StateId> order;
  order.reserve(walk_.finished.size());
  std::vector<bool> isWritten(heads_.size());
  for (const StateId state : walk_.finished) {
    const StateId head = heads_[state];
    if (head == kNoState) {
      order.push_back(state);
    } else if (!isWritten[head]) {
      isWritten[head] = true;
      StateId member = head;
      for (std::uint32_t i = 0; i < Length(head); ++i) {
        order.push_back(member);
        member = walk_.simpleArcs[member].target;
      }
    }
  }
  return order;
}

}  // namespace tessal::fst
