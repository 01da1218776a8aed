// Between two steps: paths go on along the epsilon arcs of the states that they have reached, also
// in the lattice. All search spaces do this alike.
//
// A Node is such a state, with these fields:
//   cost                   of the best path that reached it, relative to `total`
//   bestFrom               the node whose epsilon arc brought this cost; null: a word did
//   epsilons, nbrEpsilons  its epsilon arcs: target, output and weight
//   order, nbrWaiting      used here; `order` ends up as its place
//   flags, lattice         the flags of the state, and its state in the lattice
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "tessal/search/fst/lattice.h"

namespace tessal {

// Far more than any path costs that lives. What a network asks is cut there, so that sums of a few
// such weights and costs fit into 32 bits.
inline constexpr std::int32_t kMostWeight = 1 << 26;
constexpr std::int32_t LimitWeight(fst::Weight weight) noexcept {
  return std::clamp(weight, -kMostWeight, kMostWeight);
}

// Whether the best way to `node` leads through `other`, along epsilon arcs.
template <class Node>
bool ComesThrough(const Node* node, const Node* other) noexcept {
  while (node != nullptr && node != other) node = node->bestFrom;
  return node != nullptr;
}

// Passes costs on until none gets better, in at most as many rounds as there are states.
// `improve(state, cost, from)` enters a state from a node, and returns its node when that made it
// better; it may add nodes. It must refuse a node through which `from` ComesThrough: that is a
// circle that pays, and would never end.
template <class Node, class Improve>
void SettleEpsilons(std::vector<Node*>& entered, std::int32_t threshold, Improve improve) {
  bool isBetter = true;
  for (std::size_t round = 0; isBetter && round <= entered.size(); ++round) {
    isBetter = false;
    for (std::size_t i = 0; i < entered.size(); ++i) {
      Node* const node = entered[i];
      for (std::uint32_t k = 0; k < node->nbrEpsilons; ++k) {
        const std::int32_t cost = std::max(node->cost + node->epsilons[k].weight, -4 * kMostWeight);
        if (cost > threshold) continue;
        Node* const target = improve(node->epsilons[k].target, cost, node);
        if (target == nullptr) continue;
        target->bestFrom = node;
        isBetter = true;
      }
    }
  }
}

// Brings the states into an order in which epsilon arcs lead forward. Where they form a circle, the
// best way to each state still does. `targetOf(node, epsilon)` is null for arcs that no good path
// takes.
template <class Node, class TargetOf>
void SortByEpsilons(std::vector<Node*>& entered, std::vector<Node*>& sorted, TargetOf targetOf) {
  constexpr std::uint32_t kUnplaced = 0xFFFFFFFF;
  const auto forEachTarget = [&](const Node* node, const auto& visit) {
    for (std::uint32_t k = 0; k < node->nbrEpsilons; ++k) {
      Node* const target = targetOf(*node, node->epsilons[k]);
      if (target != nullptr && target != node) visit(target);
    }
  };
  for (Node* const node : entered) {
    node->nbrWaiting = 0;
    node->order = kUnplaced;
  }
  for (const Node* const node : entered) {
    forEachTarget(node, [](Node* target) { ++target->nbrWaiting; });
  }
  sorted.clear();
  std::size_t done = 0;
  std::size_t firstWaiting = 0;
  const auto place = [&](Node* node) {
    node->order = static_cast<std::uint32_t>(sorted.size());
    sorted.push_back(node);
  };
  for (Node* const node : entered) {
    if (node->nbrWaiting == 0) place(node);
  }
  while (sorted.size() < entered.size() || done < sorted.size()) {
    if (done == sorted.size()) {
      while (entered[firstWaiting]->order != kUnplaced) ++firstWaiting;
      Node* next = entered[firstWaiting];
      for (std::size_t i = 0; i < entered.size(); ++i) {
        if (next->bestFrom == nullptr || next->bestFrom->order != kUnplaced) break;
        next = next->bestFrom;
      }
      place(next);
    }
    forEachTarget(sorted[done++], [&](Node* target) {
      if (target->order == kUnplaced && --target->nbrWaiting == 0) place(target);
    });
  }
  entered.swap(sorted);
}

// The state where all paths begin must be the first one of the lattice. Nothing good leads back to
// it without a unit.
template <class Node>
void PutFirst(std::vector<Node*>& entered, Node* start) {
  const auto place = entered.begin() + start->order;
  std::rotate(entered.begin(), place, place + 1);
  for (std::size_t i = 0; i < entered.size(); ++i) {
    entered[i]->order = static_cast<std::uint32_t>(i);
  }
}

// Behind the arcs of words. `wants(node, cost)` tells whether an arc into the node that costs so
// much is good enough.
template <class Node, class TargetOf, class Wants>
void AddEpsilonArcs(SearchLattice& lattice, const std::vector<Node*>& entered, std::int64_t total,
                    TargetOf targetOf, Wants wants) {
  for (const Node* const node : entered) {
    for (std::uint32_t k = 0; k < node->nbrEpsilons; ++k) {
      const auto& epsilon = node->epsilons[k];
      const Node* const target = targetOf(*node, epsilon);
      // Leading back, it would close a circle.
      if (target == nullptr || target->order <= node->order) continue;
      const std::int64_t cost = std::int64_t{node->cost} + epsilon.weight;
      if (!wants(*target, cost)) continue;
      lattice.AddArc(target->lattice, node->lattice, fst::FST_LABEL_EPSILON, epsilon.output,
                     epsilon.weight, total + cost);
    }
  }
}

// Ends the lattice: paths may end in those of these nodes that are final. False when none is.
template <class Nodes>
[[nodiscard]] bool CloseLattice(SearchLattice& lattice, const Nodes& entered) {
  lattice.BeginSweep(true);
  for (const auto* const node : entered) {
    if ((node->flags & fst::FSTFlagStateIsFinal) != 0) lattice.Keep(node->lattice);
  }
  if (!lattice.Close()) return false;
  lattice.Sweep();
  return true;
}

}  // namespace tessal
