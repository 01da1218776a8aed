#include "tessal/fst/packed/label_analysis.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <tuple>

namespace tessal::fst {
namespace {

// What entries of tables cost: their own bytes and the longer indexes in the records.
class EntryCosts {
 public:
  explicit EntryCosts(std::uint32_t options) noexcept
      : maxEntries_((options & kPackedNonChainLimit) != 0 ? 0x1000 : 0xFFFFFF) {}

  // Whether an entry of `size` bytes, the one with this index, costs less than `written` bytes.
  bool PaysOff(std::uint32_t index, std::uint32_t size, std::uint32_t uses,
               std::uint64_t written) const noexcept {
    const std::uint32_t indexBytes = index < 4 ? 0 : index < 0x200 ? 1 : index < 0x10000 ? 2 : 3;
    return index < maxEntries_ && size + std::uint64_t{uses} * indexBytes < written;
  }

 private:
  std::uint32_t maxEntries_;
};

// Counts labels and label pairs, and keeps in few bytes which arcs there are.
class LabelCounter {
 public:
  explicit LabelCounter(const FSTPackedArcCoder& coder) noexcept : coder_(coder) {}

  struct Entry {
    FSTPackedTuple tuple;
    std::uint32_t count = 0;
    std::uint64_t written = 0;  // bytes of the labels in all places, written out
    explicit Entry(const FSTPackedTuple& of) noexcept : tuple(of) {}
  };
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  struct Arc {
    std::uint32_t entry;  // kNone when no run can have the arc
    std::uint32_t written;
  };
  struct State {
    StateId id;
    std::uint32_t end;  // of its arcs
  };

  void CountState(StateId id, std::span<const FSTArc> arcs) {
    // Large tables are mostly waited for: the waits for all arcs of a state overlap.
    tuples_.clear();
    for (const FSTArc& arc : arcs) entries_.Prefetch(tuples_.emplace_back(coder_.TupleOf(arc)));
    for (std::size_t i = 0; i < arcs.size(); ++i) {
      const FSTArc& arc = arcs[i];
      const std::uint32_t written = coder_.FormOf(arc, i != 0 ? &arcs[i - 1] : nullptr).Bytes();
      const FSTPackedTuple& tuple = tuples_[i];
      arcs_.push_back({kNone, written});
      if (!FitsPackedTable(tuple, coder_.code().pairTable)) continue;
      const std::uint32_t index = Add(tuple, written);
      const Best candidate{index, entries_[index].written};
      Best& best = bestOfInput_.try_emplace(tuple.input, candidate).first->second;
      if (best.entry == index || best.written < candidate.written) best = candidate;
      // The weight of a run is either in its entry or, for all arcs alike, in the record.
      if (coder_.code().StoresWeights() || arc.weight == arcs[0].weight) arcs_.back().entry = index;
    }
    states_.push_back({id, static_cast<std::uint32_t>(arcs_.size())});
  }

  void CountChainState(const FSTArc& arc) {
    const FSTPackedTuple tuple = coder_.TupleOf(arc);
    if (!FitsPackedTable(tuple, coder_.code().inputTable)) return;
    const std::uint32_t index = Add(tuple, coder_.ChainInputBytes(arc.input));
    const auto best = bestOfInput_.find(tuple.input);
    if (best != bestOfInput_.end() && best->second.entry == index) {
      best->second.written = entries_[index].written;
    }
  }

  const std::vector<Arc>& arcs() const noexcept { return arcs_; }
  const std::vector<State>& states() const noexcept { return states_; }
  const auto& entries() const noexcept { return entries_; }

  // In the order in which they should enter the tables, but for those that never pay off.
  std::vector<Entry> Sorted() &&;

 private:
  std::uint32_t Add(const FSTPackedTuple& tuple, std::uint32_t written) {
    const std::uint32_t index = entries_.FindOrAdd(tuple).first;
    ++entries_[index].count;
    entries_[index].written += written;
    return index;
  }

  struct Same {
    bool operator()(const Entry& entry, const FSTPackedTuple& tuple) const noexcept {
      return entry.tuple == tuple;
    }
  };

  const FSTPackedArcCoder& coder_;
  IndexedSet<Entry, FSTPackedTupleHash, Same> entries_;
  // The entry that would save most, by input label.
  struct Best {
    std::uint32_t entry;
    std::uint64_t written;  // as in the entry
  };
  boost::unordered_flat_map<Label, Best> bestOfInput_;
  std::vector<Arc> arcs_;               // of all states outside chains
  std::vector<State> states_;           // the same states
  std::vector<FSTPackedTuple> tuples_;  // of one state's arcs
};

std::vector<LabelCounter::Entry> LabelCounter::Sorted() && {
  // Chains can take an input from a label pair, so the best pair with it counts for them, too.
  for (const auto& [input, best] : bestOfInput_) {
    const std::uint32_t inChains = entries_.Find(FSTPackedTuple{input, FST_LABEL_EPSILON, 0});
    if (inChains != entries_.kNone) entries_[best.entry].written += entries_[inChains].written;
  }
  std::vector<Entry> sorted;
  std::ranges::copy_if(entries_, std::back_inserter(sorted), [this](const Entry& entry) {
    const bool isPair = entry.tuple.output != FST_LABEL_EPSILON;
    const FSTPackedByteCode& code = coder_.code();
    return entry.written > PackedTupleSize(isPair ? code.pairTable : code.inputTable);
  });
  std::ranges::sort(sorted, std::greater<>(), [](const Entry& entry) {
    return std::tuple(entry.written, entry.count, SignedLabel(entry.tuple.input),
                      SignedLabel(entry.tuple.output), entry.tuple.weight);
  });
  return sorted;
}

// Finds the runs of arcs that occur more than once; an entry for one that doesn't takes more bytes
// than its labels written out.
class RunCounter {
 public:
  explicit RunCounter(const LabelCounter& labels)
      : labels_(labels), runs_(Hash{labels.arcs()}, Same{labels.arcs()}) {
    // Nearly all of what can't be part of such a run is left out by these bits, which are small
    // enough to stay at hand.
    for (const LabelCounter::Entry& entry : labels.entries())
      isRepeated_.push_back(entry.count > 1);
    std::uint32_t begin = 0;
    for (const LabelCounter::State& state : labels.states()) {
      CountState(state.id, begin, state.end);
      begin = state.end;
    }
  }

  struct Run {
    std::uint32_t begin;  // of its arcs, where it was met first
    std::uint32_t length;
    StateId state = kNoState;
    std::uint32_t count = 0;
    std::uint32_t written = 0;
    explicit Run(std::pair<std::uint32_t, std::uint32_t> of) : begin(of.first), length(of.second) {}
  };

  // In the order in which they should enter the table.
  std::vector<Run> Sorted() const {
    std::vector<Run> sorted;
    std::ranges::copy_if(runs_, std::back_inserter(sorted),
                         [](const Run& run) { return run.count > 1; });
    std::ranges::sort(sorted, std::greater<>(), [](const Run& run) {
      return std::tuple(run.count, run.length, run.state, run.begin);
    });
    return sorted;
  }

 private:
  // Cuts the arcs of a state into runs of each length.
  void CountState(StateId state, std::uint32_t begin, std::uint32_t end) {
    const std::uint32_t longest = std::min(FSTPackedRunTable::kMaxLength, end - begin);
    for (std::uint32_t length = FSTPackedRunTable::kMinLength; length <= longest; ++length) {
      for (std::uint32_t first = begin; first + length <= end; first += length) {
        const auto arcs = std::span(labels_.arcs()).subspan(first, length);
        const bool isPossible = std::ranges::all_of(arcs, [this](const LabelCounter::Arc& arc) {
          return arc.entry != LabelCounter::kNone && isRepeated_[arc.entry];
        });
        if (!isPossible) continue;
        const auto [index, isNew] = runs_.FindOrAdd(std::pair(first, length));
        Run& run = runs_[index];
        if (isNew) run.state = state;
        ++run.count;
        for (const LabelCounter::Arc& arc : arcs) run.written += arc.written;
      }
    }
  }

  // A run is looked up by the place of its arcs.
  using Place = std::pair<std::uint32_t, std::uint32_t>;
  struct Hash {
    const std::vector<LabelCounter::Arc>& arcs;
    std::uint64_t operator()(const Place& run) const noexcept {
      std::uint64_t hash = HashWords();
      for (std::uint32_t i = 0; i < run.second; ++i) {
        hash = MixWords(hash, arcs[run.first + i].entry);
      }
      return hash;
    }
  };
  struct Same {
    const std::vector<LabelCounter::Arc>& arcs;
    bool operator()(const Run& run, const Place& other) const noexcept {
      if (run.length != other.second) return false;
      for (std::uint32_t i = 0; i < run.length; ++i) {
        if (arcs[run.begin + i].entry != arcs[other.first + i].entry) return false;
      }
      return true;
    }
  };

  const LabelCounter& labels_;
  std::vector<bool> isRepeated_;  // by entry
  IndexedSet<Run, Hash, Same> runs_;
};

void FillRunTable(const LabelCounter& labels, const EntryCosts& costs, FSTPackedRunTable& table,
                  std::uint32_t arcSize) {
  std::vector<FSTPackedTuple> tuples;
  for (const RunCounter::Run& run : RunCounter(labels).Sorted()) {
    if (!costs.PaysOff(table.size(), arcSize * run.length + 4, run.count, run.written)) continue;
    tuples.clear();
    for (std::uint32_t i = 0; i < run.length; ++i) {
      tuples.push_back(labels.entries()[labels.arcs()[run.begin + i].entry].tuple);
    }
    table.Add(tuples);
  }
}

void FillLabelTables(const std::vector<LabelCounter::Entry>& sorted, const EntryCosts& costs,
                     FSTPackedTables& tables) {
  for (const auto& [tuple, count, written] : sorted) {
    const bool isPair = tuple.output != FST_LABEL_EPSILON;
    FSTPackedLabelTable& table = isPair ? tables.pairs : tables.inputs;
    if (!costs.PaysOff(table.size(), PackedTupleSize(table.type()), count, written)) continue;
    if (isPair) {
      tables.pairOfInput.try_emplace(tuple.input, table.Add(tuple));
    } else {
      table.Add({tuple.input, FST_LABEL_EPSILON, 0});
    }
  }
}

}  // namespace

std::span<const FSTArc> FSTPackedArcOrder::ArcsOf(const FSTState& state) {
  if (isSorted_ || state.Arcs().size() < 2) return state.Arcs();
  sorted_.assign(state.Arcs().begin(), state.Arcs().end());
  const auto others = sorted_.begin() + static_cast<std::ptrdiff_t>(state.EpsilonArcs().size());
  std::sort(sorted_.begin(), others, ArcOrder());
  std::sort(others, sorted_.end(), ArcOrder());
  return sorted_;
}

void FillPackedTables(FST& source, const FSTPackedArcCoder& coder, std::uint32_t options,
                      std::span<const StateId> writeOrder, std::span<const StateId> chainHeads,
                      FSTPackedTables& tables) {
  FSTPackedArcOrder order(source);
  LabelCounter labels(coder);
  for (const StateId id : writeOrder) {
    const FSTState state = source.FetchState(id, kQueryAny);
    if (chainHeads[id] != kNoState) {
      labels.CountChainState(state.Arcs()[0]);
    } else {
      labels.CountState(id, order.ArcsOf(state));
    }
  }
  const EntryCosts costs(options);
  if ((options & kPackedNoMultiArcs) == 0) {
    FillRunTable(labels, costs, tables.runs, PackedTupleSize(tables.pairs.type()));
  }
  FillLabelTables(std::move(labels).Sorted(), costs, tables);
}

}  // namespace tessal::fst
