// The interface of all finite-state transducers.
//
// An FST hands out its states one at a time. Whether it holds them in memory, decodes them from a
// stored buffer or computes them from other FSTs is its own business; views are stacked on views.
// An FST is used by one thread at a time.
//
// A "no" is no failure: an id that the FST doesn't have, or a state that the query refuses, gives
// an empty FSTState. Fetching throws only when stored data is damaged or a limit is reached.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <string>
#include <utility>
#include <vector>

#include "tessal/fst/arc.h"
#include "tessal/fst/state.h"
#include "tessal/platform/ref.h"

namespace tessal::fst {

struct FSTStreamCallbacks;

// What is known of an FST as a whole. A bit of `bits` says something only when `mask` has it too.
struct FSTProperties {
  std::uint32_t bits = 0;
  std::uint32_t mask = 0;

  bool Has(std::uint32_t property) const noexcept { return (bits & mask & property) == property; }
  void Set(std::uint32_t properties, bool value) noexcept {
    bits = value ? bits | properties : bits & ~properties;
    mask |= properties;
  }
  void Forget(std::uint32_t properties) noexcept {
    bits &= ~properties;
    mask &= ~properties;
  }
  // Takes the given properties over from `source`, known or not.
  void Inherit(const FSTProperties& source, std::uint32_t properties) noexcept {
    Forget(properties);
    bits |= source.bits & source.mask & properties;
    mask |= source.mask & properties;
  }
  friend bool operator==(const FSTProperties&, const FSTProperties&) = default;
};
// Held in a stored format.
inline constexpr std::uint32_t kPropertyStored = 0x00000100;
// The arcs of every state are in ArcOrder.
inline constexpr std::uint32_t kPropertyArcsSorted = 0x00020000;
// These pass between an FST and its stored form; the others belong to the object.
inline constexpr std::uint32_t kStoredProperties = 0x0003FFFF;

struct FSTMemoryInfo {
  std::uint64_t own = 0;     // bytes that go when this FST goes
  std::uint64_t shared = 0;  // bytes of what it uses together with others

  friend FSTMemoryInfo operator+(FSTMemoryInfo a, FSTMemoryInfo b) noexcept {
    return {a.own + b.own, a.shared + b.shared};
  }
  friend bool operator==(const FSTMemoryInfo&, const FSTMemoryInfo&) = default;
};

// Every ordinary FST has this kind version.
inline constexpr std::uint32_t kKindVersion = 2;

class FST : public SharedRefCounted {
 public:
  // kNoState when the FST has no states.
  virtual StateId GetInitialStateId() = 0;

  // The state, when the FST has it and `query` admits it.
  virtual FSTState FetchState(StateId id, FSTQuery query) = 0;

  // As the fetched state has them; 0 for a state that doesn't exist. Cheaper than fetching where
  // the FST can tell without decoding the arcs.
  virtual std::uint32_t GetStateFlags(StateId id);
  // Look at the final flag first: what a state weighs that isn't final is up to the FST.
  virtual Weight GetFinalStateWeight(StateId id);

  // No state has a larger id; kNoState when the FST doesn't know. See also FSTCount.
  virtual StateId GetMaxStateId() { return kNoState; }
  // No state has more arcs. Walks the whole FST unless the FST knows.
  virtual std::uint32_t GetMaxBranchFactor();

  // For an FST that was made from another one: where the state `source` of that one is found
  // here; kNoState when it isn't, or when the FST keeps no record of it.
  virtual StateId GetMappedStateId(StateId source);

  // Called at the start of every utterance, and passed on to the FSTs below. Drops what was
  // computed for the last one, such as cached states; keeps what was set up, such as groups,
  // activations and patches. Ids handed out before are no longer good where the FST numbers its
  // states as they are fetched.
  virtual void Reset() {}

  // The FSTs of which this one is a view, if any.
  virtual std::uint32_t GetMaxNbrComponentFsts() { return 0; }
  virtual FST* BorrowComponentFst(std::uint32_t index);

  // A text that tells a reader of traces which state this is.
  virtual std::string FetchStateLabel(StateId id);

  virtual FSTMemoryInfo GetMemoryInfo();

  // The stored form. FSTs without a format of their own are stored state by state.
  virtual std::vector<std::byte> FillBuffer();
  // Writes the stored form through the callbacks.
  void WriteBuffer(const FSTStreamCallbacks& callbacks);

  // From where fetched states take their memory. Views share the pool of the FST below them.
  virtual void SetStatePool(Ref<FSTStatePool> pool) { pool_ = std::move(pool); }
  const Ref<FSTStatePool>& statePool() const noexcept { return pool_; }

  // Written to the header of the stored form; the kind chooses the reader.
  std::uint32_t kindId() const noexcept { return kindId_; }
  std::uint32_t kindVersion() const noexcept { return kindVersion_; }
  void SetKindVersion(std::uint32_t version) noexcept { kindVersion_ = version; }

  const FSTProperties& properties() const noexcept { return properties_; }
  FSTProperties& properties() noexcept { return properties_; }

 protected:
  // `kindId` is one of FSTKIND_...; without a pool the FST makes one.
  FST(std::uint32_t kindId, Ref<FSTStatePool> pool);

  void SetKindId(std::uint32_t kind) noexcept { kindId_ = kind; }

 private:
  Ref<FSTStatePool> pool_;
  std::uint32_t kindId_;
  std::uint32_t kindVersion_ = kKindVersion;
  FSTProperties properties_;
};

}  // namespace tessal::fst
