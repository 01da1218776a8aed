// The prefix tree of the pronunciations in a record.
//
// A node is a range of entries that share their first `level` symbols. From it leads, for every
// symbol that follows,
//
// - one arc for each entry that ends there, straight to the entry's target;
// - one arc for all entries that go on: to a node of the tree when they are several, and to a tail
//   of its own when it is a single one. There the path is decided, so there the word is said.
//
// Weights are pushed towards the root: an arc to a node carries what the cheapest entry below it
// costs, and the arcs from there on the rest, so that a search learns early what a word costs.
// Entries 10 and 4 that part after their first symbol give an arc of 4, then 6 and 0.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "tessal/fst/compiler/grammar_record.h"

namespace tessal::fst {

struct PronunciationNode {
  std::uint32_t begin = 0;  // entries of the record
  std::uint32_t end = 0;
  std::uint32_t level = 0;
  Weight pushed = 0;  // the weight on the way to this node
};

// Pushed weights lie in 16 bits.
inline constexpr Weight kMinPushed = -32768;
inline constexpr Weight kMaxPushed = 32767;

// What is left to pay of `weight`. A blocked path stays blocked.
constexpr Weight RestOfWeight(Weight weight, Weight pushed) noexcept {
  return weight == kWeightBlocked ? kWeightBlocked : AddWeights(weight, -pushed);
}

// What an entry costs that goes on alone: its word counts for no more than kMaxPushed, and the word
// penalty comes on top.
constexpr Weight WeightAlone(const PronunciationEntry& entry, Weight wordPenalty) noexcept {
  if (entry.weight == kWeightBlocked) return kWeightBlocked;
  return std::min(entry.weight, AddWeights(kMaxPushed, entry.SaysWord() ? wordPenalty : 0));
}

// The first entry from `begin` on that hasn't `symbol` at `level`. Groups can have 10,000 entries,
// so it takes ever larger steps, then halves the last one.
inline std::uint32_t EndOfGroup(std::span<const PronunciationEntry> entries, std::uint32_t begin,
                                std::uint32_t end, std::uint32_t level) noexcept {
  const std::uint16_t symbol = entries[begin].SymbolAt(level);
  std::uint32_t inside = begin;
  std::uint32_t step = 1;
  while (step < end - inside && entries[inside + step].SymbolAt(level) == symbol) {
    inside += step;
    step *= 2;
  }
  std::uint32_t outside = std::min(end, inside + step);
  while (outside - inside > 1) {
    const std::uint32_t middle = inside + (outside - inside) / 2;
    (entries[middle].SymbolAt(level) == symbol ? inside : outside) = middle;
  }
  return outside;
}

// Calls, for every arc that leaves the node, in the order of the entries:
//
//   visitor.OnEpsilon(entry, weight)             an entry without symbols, at level 0
//   visitor.OnEnd(entry, symbol, weight)         the entry ends with this symbol
//   visitor.OnTail(entry, symbol, weight)        one entry goes on alone
//   visitor.OnNode(node, symbol, weight)         several go on together
//
// An entry that ends exactly like the one before it, with the same target, output and weight, is
// left out.
template <class Visitor>
void VisitPronunciationArcs(const GrammarRecord& record, const PronunciationNode& node,
                            Visitor&& visitor) {
  const std::span<const PronunciationEntry> entries(record.entries);
  std::uint32_t at = node.begin;
  for (; at < node.end && entries[at].nbrSymbols == 0; at++) {
    visitor.OnEpsilon(entries[at], entries[at].weight);
  }
  const std::uint32_t next = node.level + 1;
  while (at < node.end) {
    const std::uint16_t symbol = entries[at].SymbolAt(node.level);
    const std::uint32_t groupEnd = EndOfGroup(entries, at, node.end, node.level);
    const PronunciationEntry* last = nullptr;
    for (; at < groupEnd && entries[at].nbrSymbols == next; at++) {
      const PronunciationEntry& entry = entries[at];
      if (last == nullptr || last->target != entry.target || last->output != entry.output ||
          last->weight != entry.weight) {
        visitor.OnEnd(entry, symbol, RestOfWeight(entry.weight, node.pushed));
      }
      last = &entry;
    }
    if (groupEnd - at == 1) {
      visitor.OnTail(entries[at], symbol,
                     RestOfWeight(WeightAlone(entries[at], record.wordPenalty), node.pushed));
    } else if (groupEnd > at) {
      const Weight least = std::clamp(record.LeastWeight(at, groupEnd), kMinPushed, kMaxPushed);
      visitor.OnNode(PronunciationNode{at, groupEnd, next, least}, symbol,
                     RestOfWeight(least, node.pushed));
    }
    at = groupEnd;
  }
}

}  // namespace tessal::fst
