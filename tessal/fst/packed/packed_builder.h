// Writes FSTs in the packed format.
#pragma once

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/fst/packed/packer.h"
#include "tessal/fst/stored.h"

namespace tessal::fst {

class FSTPackedStateWriter;

class FSTPacked3Builder final : public FSTBufferBuilder {
 public:
  // `options`: an FSTPackedFormat ORed with flags, or kPackedOdl or kPackedFast.
  explicit FSTPacked3Builder(std::uint32_t options = 0) : options_(options) { WriteProvisional(); }
  FSTPacked3Builder(const FSTStreamCallbacks& callbacks, std::uint32_t options)
      : FSTBufferBuilder(callbacks), options_(options) {
    WriteProvisional();
  }

  // Throws, among others, when the encoding named by the options can't hold the FST.
  void Build(FST& source) override;

  // The packed ids of the source's states, by their ids there.
  std::vector<StateId> ReleaseStateMap() noexcept { return std::exchange(stateMap_, {}); }

 private:
  void WriteProvisional();
  void WriteTag(const char (&tag)[5]);
  void WriteTables(const FSTPacker& packer, const FSTPackedStateWriter& states,
                   const std::vector<std::uint32_t>& targetUses);
  void WriteParams(const std::vector<std::pair<std::uint32_t, std::uint32_t>>& params);
  void WriteEndHeader(const FST& source, StateId maxStateId);

  std::uint32_t options_;
  std::array<std::uint32_t, 13> sectionTable_ = {0, 1};  // the encoding's version is always 1
  std::vector<StateId> stateMap_;
};

}  // namespace tessal::fst
