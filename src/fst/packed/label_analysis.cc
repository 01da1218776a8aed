#include "fst/packed/label_analysis.h"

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

// Counts the runs of arcs.
class RunCounter {
 public:
  explicit RunCounter(const FSTPackedArcCoder& coder) noexcept : coder_(coder) {}

  struct Run {
    std::uint64_t hash;
    std::uint32_t count = 0;
    std::uint32_t written = 0;  // bytes of the labels in all places, written out
    // The first of them.
    StateId state = kNoState;
    std::uint32_t firstArc = 0;
    std::uint32_t length = 0;
    explicit Run(std::uint64_t of) noexcept : hash(of) {}
  };

  // Cuts the arcs of a state into runs of each length. `written` are the bytes of each arc.
  void Count(StateId state, std::span<const FSTArc> arcs, std::span<const std::uint32_t> written) {
    const std::size_t longest = std::min<std::size_t>(FSTPackedRunTable::kMaxLength, arcs.size());
    for (std::uint32_t length = FSTPackedRunTable::kMinLength; length <= longest; ++length) {
      for (std::uint32_t first = 0; first + length <= arcs.size(); first += length) {
        const auto run = arcs.subspan(first, length);
        if (!std::ranges::all_of(run, [&](const FSTArc& arc) { return Fits(arc, arcs[0]); })) {
          continue;
        }
        const auto [index, isNew] = runs_.FindOrAdd(HashOf(run));
        Run& counted = runs_[index];
        ++counted.count;
        for (std::uint32_t i = first; i < first + length; ++i) counted.written += written[i];
        if (!isNew) continue;
        counted.state = state;
        counted.firstArc = first;
        counted.length = length;
      }
    }
  }

  // In the order in which they should enter the table. Leaves out what occurs only once, since an
  // entry takes more than the labels written out.
  std::vector<Run> Sorted() const {
    std::vector<Run> sorted;
    std::ranges::copy_if(runs_, std::back_inserter(sorted),
                         [](const Run& run) { return run.count > 1; });
    std::ranges::sort(sorted, std::greater<>(), [](const Run& run) {
      return std::tuple(run.count, run.length, run.state, run.firstArc);
    });
    return sorted;
  }

 private:
  // The weight of a run is either in its entry or, for all arcs alike, in the record.
  bool Fits(const FSTArc& arc, const FSTArc& firstOfState) const noexcept {
    return FitsPackedTable(coder_.TupleOf(arc), coder_.code().pairTable) &&
           (coder_.code().StoresWeights() || arc.weight == firstOfState.weight);
  }

  std::uint64_t HashOf(std::span<const FSTArc> run) const noexcept {
    std::uint32_t high = 1;
    std::uint32_t low = 2;
    for (const FSTArc& arc : run) {
      const FSTPackedTuple tuple = coder_.TupleOf(arc);
      high = HashWords(high, tuple.input, tuple.output, tuple.weight);
      low = HashWords(low, tuple.weight, tuple.output, tuple.input);
    }
    return std::uint64_t{high} << 32 | low;
  }

  struct Hash {
    std::uint32_t operator()(std::uint64_t hash) const noexcept {
      return static_cast<std::uint32_t>(hash);
    }
  };
  struct Same {
    bool operator()(const Run& run, std::uint64_t hash) const noexcept { return run.hash == hash; }
  };

  const FSTPackedArcCoder& coder_;
  // Told apart by a long hash: keeping the arcs of all would take more memory than the FST. Should
  // two runs have the same one, no more than their count is wrong.
  IndexedSet<Run, Hash, Same> runs_;
};

// Counts labels and label pairs.
class TupleCounter {
 public:
  explicit TupleCounter(const FSTPackedArcCoder& coder) noexcept : coder_(coder) {}

  struct Entry {
    FSTPackedTuple tuple;
    std::uint32_t count = 0;
    std::uint64_t written = 0;  // bytes of the labels in all places, written out
    explicit Entry(const FSTPackedTuple& of) noexcept : tuple(of) {}
  };

  void Count(std::span<const FSTArc> arcs, std::span<const std::uint32_t> written) {
    for (std::size_t i = 0; i < arcs.size(); ++i) {
      const FSTPackedTuple tuple = coder_.TupleOf(arcs[i]);
      if (!FitsPackedTable(tuple, coder_.code().pairTable)) continue;
      const std::uint32_t index = Add(tuple, written[i]);
      std::uint32_t& best = bestOfInput_.try_emplace(tuple.input, index).first->second;
      if (entries_[best].written < entries_[index].written) best = index;
    }
  }

  void CountChain(const FSTArc& arc) {
    const FSTPackedTuple tuple = coder_.TupleOf(arc);
    if (!FitsPackedTable(tuple, coder_.code().inputTable)) return;
    Add(tuple, coder_.ChainInputBytes(arc.input));
  }

  // In the order in which they should enter the tables.
  std::vector<Entry> Sorted() && {
    // Chains can take an input from a label pair, so the best pair with it counts for them, too.
    for (const auto& [input, best] : bestOfInput_) {
      const std::uint32_t inChains = entries_.Find(FSTPackedTuple{input, FST_LABEL_EPSILON, 0});
      if (inChains != entries_.kNone) entries_[best].written += entries_[inChains].written;
    }
    std::vector<Entry> sorted;
    // No entry takes less than two bytes.
    std::ranges::copy_if(entries_, std::back_inserter(sorted),
                         [](const Entry& entry) { return entry.written > 2; });
    std::ranges::sort(sorted, std::greater<>(), [](const Entry& entry) {
      return std::tuple(entry.written, entry.count, SignedLabel(entry.tuple.input),
                        SignedLabel(entry.tuple.output), entry.tuple.weight);
    });
    return sorted;
  }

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
  boost::unordered_flat_map<Label, std::uint32_t> bestOfInput_;
};

void FillLabelTables(const std::vector<TupleCounter::Entry>& sorted, const EntryCosts& costs,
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
  const bool hasRuns = (options & kPackedNoMultiArcs) == 0;
  FSTPackedArcOrder order(source);
  RunCounter runs(coder);
  TupleCounter tuples(coder);
  std::vector<std::uint32_t> written;
  for (const StateId id : writeOrder) {
    const FSTState state = source.FetchState(id, kQueryAny);
    if (chainHeads[id] != kNoState) {
      tuples.CountChain(state.Arcs()[0]);
      continue;
    }
    const std::span<const FSTArc> arcs = order.ArcsOf(state);
    written.clear();
    for (std::size_t i = 0; i < arcs.size(); ++i) {
      written.push_back(coder.FormOf(arcs[i], i != 0 ? &arcs[i - 1] : nullptr).Bytes());
    }
    tuples.Count(arcs, written);
    if (hasRuns) runs.Count(id, arcs, written);
  }

  const EntryCosts costs(options);
  const std::uint32_t arcSize = PackedTupleSize(tables.pairs.type());
  std::vector<FSTPackedTuple> run;
  for (const RunCounter::Run& found : runs.Sorted()) {
    const std::uint32_t size = arcSize * found.length + 4;
    if (!costs.PaysOff(tables.runs.size(), size, found.count, found.written)) continue;
    const FSTState state = source.FetchState(found.state, kQueryAny);
    run.clear();
    for (const FSTArc& arc : order.ArcsOf(state).subspan(found.firstArc, found.length)) {
      run.push_back(coder.TupleOf(arc));
    }
    tables.runs.Add(run);
  }
  FillLabelTables(std::move(tuples).Sorted(), costs, tables);
}

}  // namespace tessal::fst
