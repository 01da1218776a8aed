/*
 * Builds an FST from a word list and a grammar of word pairs, and records which states a search or
 * a random walk would fetch. The recorded ids can be replayed with FetchFrontier, so choosing them
 * adds nothing to the time spent there. MapFrontier translates them for an encoded copy of the
 * same FST. The random choices start from fixed seeds, so equal arguments and an equal word list
 * give equal data.
 */
#include "tessal/testing/fst_workloads.h"

#include <algorithm>
#include <fstream>
#include <stdexcept>

#include "tessal/fst/arc_set.h"
#include "tessal/fst/indexed_set.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {

std::vector<std::string> LexiconWords(std::size_t count) {
  std::ifstream file("/usr/share/dict/american-english-huge");
  if (!file) throw std::runtime_error("needs Debian's package wamerican-huge");
  std::vector<std::string> words;
  for (std::string word; std::getline(file, word);) {
    const bool isPlain = std::ranges::all_of(word, [](char c) { return 'a' <= c && c <= 'z'; });
    if (isPlain && word.size() >= 5 && word.size() <= 12) words.push_back(word);
  }
  // unique removes only neighbours that are equal, so the sorting has to come first.
  std::ranges::sort(words);
  words.erase(std::unique(words.begin(), words.end()), words.end());
  TestRandom random(1);
  count = std::min(count, words.size());
  // A shuffle that stops after `count` places: place i gets a word from i to the end, so no word
  // is chosen twice. With 5 words and a count of 2, the draws are from 0 to 4 and from 1 to 4.
  for (std::size_t i = 0; i < count; ++i) {
    std::swap(words[i], words[i + random() % (words.size() - i)]);
  }
  words.resize(count);
  std::ranges::sort(words);
  return words;
}

namespace {

// Makes the states from the ends of the words on, each only once.
class LexiconBuilder {
 public:
  // REQUIRES: at least one word, since Add looks at the first.
  Ref<FSTFlat> Build(std::span<const std::string> words) {
    builder_.SetInitialState(Add(words, 0));
    return builder_.Finish();
  }

 private:
  // Targets are ids of nodes already merged, so comparing one level of arcs is enough to find
  // equal endings.
  struct Node {
    bool isFinal;
    std::vector<FSTArc> arcs;
    friend bool operator==(const Node&, const Node&) = default;
  };
  struct NodeHash {
    std::uint64_t operator()(const Node& node) const {
      std::uint64_t hash = HashWords(node.isFinal);
      // Outputs and weights are left out because they are the same on all arcs made here.
      for (const FSTArc& arc : node.arcs) hash = MixWords(hash, arc.input, arc.target);
      return hash;
    }
  };

  // The state behind the first `length` letters, which the words share.
  StateId Add(std::span<const std::string> words, std::size_t length) {
    // In sorted order a word comes before its extensions, "car" before "cart", so only the first
    // can end here. The rest are longer than `length`, which makes words[0][length] valid.
    Node node{words[0].size() == length, {}};
    if (node.isFinal) words = words.subspan(1);
    while (!words.empty()) {
      const char letter = words[0][length];
      std::size_t end = 1;
      while (end < words.size() && words[end][length] == letter) ++end;
      // The recursion comes before the lookup below, as a node can't be compared until its targets
      // have ids. For "bat" and "cat", the nodes behind b and c turn out equal, and the second
      // call returns the id of the first.
      node.arcs.push_back(
          {Add(words.first(end), length + 1), static_cast<Label>(letter), FST_LABEL_EPSILON, 0});
      words = words.subspan(end);
    }
    const auto [id, isNew] = nodes_.FindOrAdd(node);
    if (isNew) {
      builder_.AddState(id, node.isFinal ? FSTFlagStateIsFinal : 0);
      for (const FSTArc& arc : node.arcs) builder_.AddArc(id, arc);
    }
    return id;
  }

  IndexedSet<Node, NodeHash> nodes_;
  FSTFlatBuilder builder_;
};

}  // namespace

Ref<FSTFlat> MakeLexicon(std::span<const std::string> words) {
  return LexiconBuilder().Build(words);
}

Ref<FSTFlat> MakeBigramGrammar(std::uint32_t nbrWords, std::uint32_t nbrArcs) {
  TestRandom random(2);
  FSTFlatBuilder builder;
  for (StateId state = 0; state < nbrWords; ++state) {
    builder.AddState(state, FSTFlagStateIsFinal);
    for (std::uint32_t i = 0; i < nbrArcs; ++i) {
      // The product of two even numbers: some words are much more frequent than others. The first
      // arc makes every state reachable.
      const std::uint64_t product = std::uint64_t{random() % nbrWords} * (random() % nbrWords);
      // With 100 words, draws of 10 and 20 give word 2, and draws of 90 and 90 word 81. Both
      // factors are below `nbrWords`, so the quotient is as well.
      const StateId target =
          i == 0 ? (state + 1) % nbrWords : static_cast<StateId>(product / nbrWords);
      builder.AddArc(state, {target, target + 1, target + 1, random.Between(0, 600)});
    }
  }
  builder.SetInitialState(0);
  return builder.Finish();
}

std::vector<StateId> RecordFrontier(FST& fst, std::size_t nbrFetches, std::size_t beam) {
  TestRandom random(3);
  std::vector<StateId> fetched;
  std::vector<StateId> active;
  while (fetched.size() < nbrFetches) {
    // A search begins anew at every word.
    std::vector<StateId> next = {fst.GetInitialStateId()};
    // The first round fetches nothing, as `active` is still empty; it just puts the initial state
    // there.
    for (const StateId id : active) {
      fetched.push_back(id);
      const FSTState state = fst.FetchState(id, kQueryAny);
      if (random.Percent(60)) next.push_back(id);
      for (const FSTArc& arc : state.Arcs()) {
        if (random.Percent(40)) next.push_back(arc.target);
      }
    }
    // Which hypotheses survive has nothing to do with their ids, but each state is fetched once.
    for (std::size_t i = 0; i < std::min(beam, next.size()); ++i) {
      std::swap(next[i], next[i + random() % (next.size() - i)]);
    }
    // Duplicates are dropped after this cut, so fewer than `beam` states may stay active.
    next.resize(std::min(beam, next.size()));
    active.clear();
    StateIdSet seen;
    for (const StateId id : next) {
      if (seen.FindOrAdd(id).second) active.push_back(id);
    }
  }
  fetched.resize(nbrFetches);
  return fetched;
}

std::vector<StateId> RecordWalks(FST& fst, std::size_t nbrFetches, std::size_t maxPath) {
  TestRandom random(4);
  std::vector<StateId> fetched;
  while (fetched.size() < nbrFetches) {
    StateId id = fst.GetInitialStateId();
    // A path of `maxPath` arcs has one state more, hence <=.
    for (std::size_t length = 0; length <= maxPath; ++length) {
      fetched.push_back(id);
      const FSTState state = fst.FetchState(id, kQueryAny);
      if (state.Arcs().empty()) break;
      id = state.Arcs()[random() % state.Arcs().size()].target;
    }
  }
  fetched.resize(nbrFetches);
  return fetched;
}

std::vector<StateId> MapFrontier(std::span<const StateId> frontier, FST& encoded) {
  std::vector<StateId> mapped;
  mapped.reserve(frontier.size());
  for (const StateId id : frontier) mapped.push_back(encoded.GetMappedStateId(id));
  return mapped;
}

std::uint64_t FetchFrontier(FST& fst, std::span<const StateId> frontier) {
  std::uint64_t nbrArcs = 0;
  std::uint32_t seen = 0;
  for (const StateId id : frontier) {
    const FSTState state = fst.FetchState(id, kQueryAny);
    for (const FSTArc& arc : state.Arcs()) {
      seen ^= arc.target + arc.input + arc.output + static_cast<std::uint32_t>(arc.weight);
    }
    nbrArcs += state.Arcs().size();
  }
  // Keeps the compiler from leaving out the loop.
  return nbrArcs + (seen == 0x12345678 ? 1 : 0);
}

}  // namespace tessal::fst
