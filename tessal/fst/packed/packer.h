// The seam of the packed format: between what all packed FSTs share (sections, chains, copies of
// chains, the order of the states, target table) and the encodings of their states.
//
// The builder walks through the source, chooses an encoding and drives its FSTPacker: Analyze,
// BeginStates, then every state in write order, EndStates, PatchTarget for every fixup, and at last
// its tables and parameters. The reader loads the sections and asks the FSTPackedDecoder of the
// encoding for states.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "tessal/fst/fst.h"
#include "tessal/fst/stored.h"
#include "tessal/fst/stored_reader.h"

namespace tessal::fst {

// The option word. Its low byte chooses the encoding.
enum class FSTPackedFormat : std::uint32_t {
  Automatic = 0,
  Dummy = 1,
  Cnc = 2,
  Slm = 3,
  Generic = 4,
  Vde = 5,
};
inline constexpr std::uint32_t kPackedFormatMask = 0xFF;
inline constexpr std::uint32_t kPackedNoEquivChains = 0x100;  // no chain is stored as a copy
inline constexpr std::uint32_t kPackedNoTargetTable = 0x200;
inline constexpr std::uint32_t kPackedNoMultiArcs = 0x400;    // no runs of arcs in tables
inline constexpr std::uint32_t kPackedNonChainLimit = 0x800;  // small tables only
inline constexpr std::uint32_t kPackedOdl = 0xF00;
inline constexpr std::uint32_t kPackedFast = 0x500;

// What the walk through the source finds; decides the encoding. Labels are compared as signed.
struct FSTPacked3Stats {
  static constexpr std::int32_t kLeast = std::numeric_limits<std::int32_t>::min();
  static constexpr std::int32_t kMost = std::numeric_limits<std::int32_t>::max();

  StateId maxStateId = 0;
  std::uint32_t nbrStates = 0;
  std::uint32_t maxBranchFactor = 0;
  std::uint32_t kindVersion = kKindVersion;
  // Without arcs, or without final states, the largest stay below the smallest.
  std::int32_t maxInput = kLeast, minInput = kMost;
  std::int32_t minPositiveOutput = kMost;
  Weight maxWeight = kLeast, minWeight = kMost;
  Weight maxFinalWeight = kLeast, minFinalWeight = kMost;
  std::optional<Weight> firstWeight;  // that isn't 0
  bool hasOneWeight = true;           // all arcs weigh 0 or firstWeight, all final states 0
};

// Parameters of the stored form. The encodings have some of their own.
namespace PackedParam {
inline constexpr std::uint32_t kInitialState = 1;
inline constexpr std::uint32_t kNbrStates = 2;
inline constexpr std::uint32_t kMaxStateId = 3;
inline constexpr std::uint32_t kOutputBase = 4;   // the smallest output label above 0, less 1
inline constexpr std::uint32_t kFirstWeight = 5;  // the first that isn't 0; 0x7FFFFFFF without one
inline constexpr std::uint32_t kWeightWidth = 6;  // of GENERIC
inline constexpr std::uint32_t kMaxArcs = 7;      // of one state
inline constexpr std::uint32_t kOptions = 8;  // the flags of the option word, when there are any
}  // namespace PackedParam

// The type of the table with the packed ids of frequent targets. The other tables belong to the
// encodings.
inline constexpr std::uint32_t kPackedTargetTable = 16;

// The state-number map says where each source state was written.
inline constexpr std::uint32_t kPackedUnwritten = 0xFFFFFFFF;
// Set in the id of a copied state: the rest counts from the first id of the copies.
inline constexpr std::uint32_t kPackedCopyBit = 0x80000000;
inline constexpr std::uint32_t kPackedIdMask = 0x3FFFFFFF;

// What the writing loop and the encoder work on together.
struct FSTPackedOutput {
  // A placeholder for a target that wasn't written yet.
  struct Fixup {
    std::uint32_t offset;  // in the output
    StateId target;        // in the source
    std::uint32_t mode;    // for the encoder
  };

  FST& source;
  FSTBufferBuilder& builder;
  const FSTPacked3Stats& stats;
  std::uint32_t options;

  std::vector<std::uint32_t> stateMap;  // by source id: packed id, or kPackedUnwritten
  std::vector<Fixup> fixups;
  std::vector<std::uint32_t> targetIndex;  // by source id: its entry in the target table, or none
  std::vector<std::uint32_t> targetUses;   // by entry: the arcs that refer to it
};

// Encodes states one by one. Packed ids grow with the offset of the records.
class FSTPacker {
 public:
  virtual ~FSTPacker() = default;

  // Before anything is written. `chainHeads` has the first state of the chain of each source state,
  // or kNoState.
  virtual void Analyze(std::span<const StateId> /*writeOrder*/,
                       std::span<const StateId> /*chainHeads*/) {}
  // The builder's offset is the start of the state data.
  virtual void BeginStates() {}
  // About how many bytes the chain's records would take; `next` is the state behind the chain.
  virtual std::uint32_t ChainCost(StateId head, std::uint32_t length, StateId next) = 0;
  // These write a record, enter the state into the state-number map and return its packed id. The
  // states of a chain come one after the other.
  virtual std::uint32_t WriteState(const FSTState& state, bool isLastOfChain) = 0;
  virtual std::uint32_t WriteSingleState(const FSTState& state) = 0;
  virtual void EndStates() {}
  // May leave the builder anywhere in the state data.
  virtual void PatchTarget(const FSTPackedOutput::Fixup& fixup, std::uint32_t packedId) = 0;

  // The target table is built after the first record with a packed id above the threshold. It holds
  // unwritten states with more than MinIncoming incoming arcs.
  virtual std::uint32_t GetTargetThreshold() const { return 0xFFFFFFFF; }
  virtual std::uint32_t GetTargetMinIncoming() const { return 0xFFFFFFFF; }
  virtual std::uint32_t GetTargetMaxEntries() const { return 0; }

  // After all states are written.
  virtual std::vector<std::uint32_t> GetTableTypes() const = 0;
  virtual void WriteTable(std::uint32_t type, FSTBufferBuilder& to) const = 0;
  virtual std::vector<std::pair<std::uint32_t, std::uint32_t>> GetParams() const { return {}; }
};

// What a decoder finds in a packed buffer. Everything was checked to lie inside the buffer; what
// stands in the tables and records was not.
struct FSTPackedSections {
  struct Table {
    std::uint32_t type;
    StoredSection section;
  };
  struct Param {
    std::uint32_t id;
    std::uint32_t value;
  };

  // Null, or nothing, when there is none.
  const StoredSection* FindTable(std::uint32_t type) const noexcept {
    const StoredSection* found = nullptr;
    for (const Table& table : tables) {
      if (table.type == type) found = &table.section;  // the last one counts
    }
    return found;
  }
  std::optional<std::uint32_t> FindParam(std::uint32_t id) const noexcept {
    for (const Param& param : params) {
      if (param.id == id) return param.value;
    }
    return std::nullopt;
  }

  const StoredFST& stored;
  std::uint64_t statesBegin;  // the state data, as positions in the buffer
  std::uint64_t statesEnd;
  std::vector<Table> tables;
  std::vector<Param> params;
  StateId firstCopyId;  // ids from here on belong to copies of chains
  StateId maxStateId;
  std::uint32_t maxArcs;  // no state has more
};

// Decodes the states that have a record of their own. REQUIRES: ids are below firstCopyId.
class FSTPackedDecoder {
 public:
  virtual ~FSTPackedDecoder() = default;
  virtual FSTState FetchState(StateId id, FSTQuery query, FSTStatePool& pool) = 0;
  virtual std::uint32_t GetStateFlags(StateId id) = 0;
  virtual Weight GetFinalStateWeight(StateId id) = 0;

  std::size_t OwnBytes() const noexcept { return arcCount_.OwnBytes(); }

 protected:
  // Every arc takes a byte at least.
  explicit FSTPackedDecoder(const FSTPackedSections& sections) noexcept
      : arcCount_(sections.stored.size()) {}

  StoredArcCount arcCount_;
};

}  // namespace tessal::fst
