// An FST in memory: the fastest to fetch from, and the form in which FSTs are built and changed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fst/arc_set.h"
#include "tessal/fst/fst.h"
#include "tessal/fst/indexed_set.h"
#include "tessal/fst/stored_reader.h"

namespace tessal::fst {

// Keeps 16 bytes a state and 16 an arc. Fetching a state copies nothing: it lends the arcs, which
// stay as they are for whoever holds them when the FST is changed or gone.
class FSTFlat final : public FST {
 public:
  // All states that can be reached from the initial one, under their own ids.
  static Ref<FSTFlat> FromFST(FST& source);
  // Reads what FillBuffer wrote, for this or any other FST.
  static Ref<FSTFlat> FromStored(const StoredFST& stored, Ref<FSTStatePool> pool);

  // Without states. Use FSTFlatBuilder or one of the above.
  explicit FSTFlat(Ref<FSTStatePool> pool);

  StateId GetInitialStateId() override { return initial_; }
  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetStateFlags(StateId id) override;
  Weight GetFinalStateWeight(StateId id) override;
  StateId GetMaxStateId() override { return maxStateId_; }
  std::uint32_t GetMaxBranchFactor() override { return maxBranchFactor_; }
  StateId GetMappedStateId(StateId source) override {
    return Find(source) != nullptr ? source : kNoState;
  }
  std::vector<std::byte> FillBuffer() override;
  // The same under the header of the FST from which this one was copied.
  std::vector<std::byte> FillBufferAs(const FSTHeader& header) const;
  static constexpr std::uint32_t kHeaderMode = 4;
  FSTMemoryInfo GetMemoryInfo() override;

  std::uint32_t NbrStates() const noexcept { return nbrStates_; }
  std::uint64_t NbrArcs() const noexcept { return nbrArcs_; }

  // Changing in place. States handed out before keep what they had.

  // The arcs of a state, epsilon arcs first; their labels may change as long as that stays so.
  // REQUIRES: the state exists. The span is good until a state is fetched.
  std::span<FSTArc> EditArcs(StateId id);
  // Sorts the arcs of all states by ArcOrder and declares them sorted.
  void SortArcs();

 private:
  friend class FSTFlatBuilder;

  struct Record {
    FSTStateHead head;
    std::uint32_t firstArc = kMissing;
  };
  static constexpr std::uint32_t kMissing = 0xFFFFFFFF;

  const Record* Find(StateId id) const noexcept {
    if (id >= nbrDenseIds_) return FindSparse(id);
    return records_[id].firstArc != kMissing ? &records_[id] : nullptr;
  }
  const Record* FindSparse(StateId id) const noexcept;
  FSTState FetchSparse(StateId id, FSTQuery query);
  FSTState HandOut(const Record& record, StateId id, FSTQuery query) noexcept {
    if (record.firstArc == kMissing || !CheckQuery(record.head.flags(), query)) return {};
    return FSTState(arcs_, arcs_.Arcs() + record.firstArc, record.head, id);
  }
  StateId IdAt(std::size_t index) const noexcept {
    return sparseIds_.empty() ? static_cast<StateId>(index)
                              : sparseIds_[static_cast<std::uint32_t>(index)];
  }
  // Makes sure that nobody else sees the arcs change.
  void MakePrivate();

  // Indexed by state id; by the position of the id in sparseIds_ when the ids are so far apart that
  // most records would be empty.
  std::vector<Record> records_;
  StateId nbrDenseIds_ = 0;  // records_.size(), or 0 when sparseIds_ is in use
  StateIdSet sparseIds_;
  FSTArcBlock arcs_;
  std::uint64_t nbrArcs_ = 0;
  std::uint32_t nbrStates_ = 0;
  StateId initial_ = kNoState;
  StateId maxStateId_ = kNoState;
  std::uint32_t maxBranchFactor_ = 0;
};

// Collects states and arcs, in any order.
class FSTFlatBuilder {
 public:
  explicit FSTFlatBuilder(Ref<FSTStatePool> pool = {}) : pool_(std::move(pool)) {}

  // A state that was added before gets the new flags and weight; its arcs stay.
  void AddState(StateId id, std::uint32_t flags = 0, Weight finalWeight = 0);
  // The state with all it has.
  void AddState(const FSTState& state);
  // The last call counts. REQUIRES: the state is added before Finish.
  void SetInitialState(StateId id) noexcept { initial_ = id; }
  // A source that isn't added as a state becomes one without flags. The target may be missing.
  void AddArc(StateId source, const FSTArc& arc);

  // Makes room, so that adding so much copies nothing that was added before.
  void Reserve(std::uint32_t nbrStates, std::size_t nbrArcs);

  // With the arcs of each state in the order in which they were added, but epsilon arcs first. The
  // builder is empty afterwards. `kindId` is written to the header of the stored form.
  Ref<FSTFlat> Finish(std::uint32_t kindId = FSTKIND_FLAT);

 private:
  struct State {
    StateId id;
    std::uint32_t flags = 0;
    Weight finalWeight = 0;
    std::uint32_t nbrArcs = 0;
    explicit State(StateId state) noexcept : id(state) {}
  };
  struct StateHash {
    std::uint64_t operator()(const State& state) const noexcept { return HashWords(state.id); }
    std::uint64_t operator()(StateId id) const noexcept { return HashWords(id); }
  };
  struct SameId {
    bool operator()(const State& a, StateId b) const noexcept { return a.id == b; }
  };
  using States = IndexedSet<State, StateHash, SameId>;

  Ref<FSTStatePool> pool_;
  States states_;
  std::vector<FSTArc> arcs_;
  std::vector<std::uint32_t> sources_;  // of each arc, as an index of states_
  StateId initial_ = kNoState;
};

}  // namespace tessal::fst
