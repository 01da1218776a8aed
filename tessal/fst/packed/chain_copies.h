// Chains that are stored as copies of other chains.
//
// A chain that spells the same as one written before takes a few bytes in the section "MSTA": where
// the records of that one, its representative, begin, how far they reach, and where its own last
// arc leads. The states of copies have ids above those of all records, at the same distances from
// each other as in the representative. So the n-th id of a copy stands for the state at the n-th id
// of the representative, with another target.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "tessal/fst/packed/packer.h"

namespace tessal::fst {

// In a copy: `next` is a source id, since the state behind the chain isn't written yet.
inline constexpr std::uint32_t kPackedSourceIdBit = 0x40000000;

class FSTPacked3MstaBuilder {
 public:
  struct Copy {
    std::uint32_t nbrStates;
    StateId representative;  // packed id of its first state
    std::uint32_t span;      // from there to its last state
    // The state behind the chain: a packed id, perhaps with kPackedCopyBit, or a source id with
    // kPackedSourceIdBit.
    std::uint32_t next;
  };
  static constexpr std::uint32_t kTooLong = 0xFFFFFFFF;

  // The bytes that a copy takes, or kTooLong.
  static std::uint32_t Cost(const Copy& copy) noexcept;

  // The id of the copy's first state, with kPackedCopyBit. Throws when there are too many.
  std::uint32_t Add(const Copy& copy);

  std::uint32_t nbrStates() const noexcept { return nbrStates_; }
  // What the copies add to the largest packed id.
  std::uint32_t nbrIds() const noexcept { return nbrIds_; }

  struct Section {
    std::vector<std::byte> bytes;
    std::uint32_t directoryLength;
  };
  // `stateMap` leads from source ids to packed ids.
  Section Encode(StateId firstCopyId, std::span<const std::uint32_t> stateMap) const;

 private:
  std::vector<Copy> copies_;
  std::uint32_t nbrStates_ = 0;
  std::uint32_t nbrIds_ = 0;
};

// The section as a reader sees it.
class FSTPackedCopies {
 public:
  // Ids from `first` to `last` stand for those from `representative` on; the last one's arc leads
  // to `next`.
  struct Copy {
    StateId first = kNoState;
    StateId last = 0;
    StateId representative = 0;
    StateId next = 0;

    bool Holds(StateId id) const noexcept { return first <= id && id <= last; }
  };

  // No copies.
  FSTPackedCopies() = default;
  // `directoryLength` is that of the section's count and directory. Throws unless all blocks lie
  // inside the section and have ids up to `maxStateId`.
  FSTPackedCopies(StoredSection section, std::uint32_t directoryLength, StateId maxStateId);

  // Above all ids when there is no copy.
  StateId firstId() const noexcept { return blocks_.empty() ? kNoState : blocks_[0].firstId; }

  // The copy to which the state belongs, if it belongs to any. REQUIRES: id >= firstId().
  std::optional<Copy> Find(StateId id) const;

  std::size_t OwnBytes() const noexcept { return section_.OwnBytes(); }

 private:
  struct Block {
    StateId firstId;
    std::span<const std::byte> index;  // where in `records` the entry of each group of ids stands
    std::span<const std::byte> records;
    std::uint8_t groupBits;
    std::uint8_t indexWidth;
  };
  // The group's entry on.
  std::span<const std::byte> EntryOf(const Block& block, std::uint32_t group) const;

  StoredSection section_;
  std::vector<Block> blocks_;
};

}  // namespace tessal::fst
