// The table of runs: arcs that often stand one after the other with the same labels. A record
// refers to a run by its index and adds only the targets.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "tessal/fst/packed/label_table.h"
#include "tessal/fst/stored_reader.h"

namespace tessal::fst {

class FSTPackedRunTable {
 public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  static constexpr std::uint32_t kMinLength = 2;
  static constexpr std::uint32_t kMaxLength = 5;
  using Run = std::span<const FSTPackedTuple>;

  // `tupleType` is the label table whose records a run consists of.
  FSTPackedRunTable(std::uint32_t type, std::uint32_t tupleType) noexcept
      : type_(type), tupleType_(tupleType) {}

  std::uint32_t type() const noexcept { return type_; }
  std::uint32_t size() const noexcept { return runs_.size(); }
  std::uint32_t Find(Run run) const { return runs_.Find(run); }
  // The run's index, which stays. REQUIRES: the length is in the limits.
  std::uint32_t Add(Run run) { return runs_.FindOrAdd(run).first; }
  void CountUse(std::uint32_t index) noexcept { ++runs_[index].uses; }

  // The runs up to the last one in use.
  void Write(FSTBufferBuilder& to) const;

 private:
  struct Entry {
    std::array<FSTPackedTuple, kMaxLength> tuples;
    std::uint32_t length;
    std::uint32_t uses = 0;
    explicit Entry(Run run) noexcept : length(static_cast<std::uint32_t>(run.size())) {
      std::ranges::copy(run, tuples.begin());
    }
    Run Tuples() const noexcept { return {tuples.data(), length}; }
  };
  struct Hash {
    std::uint64_t operator()(Run run) const noexcept;
  };
  struct Same {
    bool operator()(const Entry& entry, Run run) const noexcept {
      return std::ranges::equal(entry.Tuples(), run);
    }
  };

  std::uint32_t type_;
  std::uint32_t tupleType_;
  IndexedSet<Entry, Hash, Same> runs_;
};

// Reads the stored form.
class FSTPackedRuns {
 public:
  FSTPackedRuns() = default;
  // `section` must live as long as this, or be null when there is no such table.
  FSTPackedRuns(const StoredSection* section, std::uint32_t type, std::uint32_t tupleType) noexcept;

  // The records of a run, one after the other. Throws when there is no such run.
  struct Run {
    const std::uint8_t* records;
    std::uint32_t length;
  };
  Run operator[](std::uint32_t index) const;

 private:
  const StoredSection* section_ = nullptr;
  std::uint32_t unit_ = 0;
  std::uint32_t tupleSize_ = 0;
};

}  // namespace tessal::fst
