// The plain encoding: whole words, whatever the labels and weights. Larger than all others, never
// chosen by itself, and simple enough to see by eye what the writer has done.
#pragma once

#include "tessal/fst/packed/label_table.h"
#include "tessal/fst/packed/packer.h"

namespace tessal::fst {

class FSTPackerDummy final : public FSTPacker {
 public:
  explicit FSTPackerDummy(FSTPackedOutput& output) noexcept : output_(output) {}

  void BeginStates() override { begin_ = output_.builder.offset() / 4; }
  std::uint32_t ChainCost(StateId, std::uint32_t length, StateId) override { return 12 * length; }
  std::uint32_t WriteState(const FSTState& state, bool) override { return WriteSingleState(state); }
  std::uint32_t WriteSingleState(const FSTState& state) override;
  void PatchTarget(const FSTPackedOutput::Fixup& fixup, std::uint32_t packedId) override;

  std::vector<std::uint32_t> GetTableTypes() const override { return {labels_.type()}; }
  void WriteTable(std::uint32_t, FSTBufferBuilder& to) const override { labels_.Write(to); }

 private:
  FSTPackedOutput& output_;
  FSTPackedLabelTable labels_{1};
  std::uint32_t begin_ = 0;  // of the state data, in words
};

class FSTPackedDummyDecoder final : public FSTPackedDecoder {
 public:
  // Throws unless there is exactly one table, of type 1.
  explicit FSTPackedDummyDecoder(const FSTPackedSections& sections);

  FSTState FetchState(StateId id, FSTQuery query, FSTStatePool& pool) override;
  std::uint32_t GetStateFlags(StateId id) override;
  Weight GetFinalStateWeight(StateId id) override;

 private:
  RecordReader RecordOf(StateId id) const {
    return {sections_.stored, sections_.statesBegin + 4 * std::uint64_t{id}, sections_.statesEnd};
  }

  const FSTPackedSections& sections_;
  const std::uint8_t* labels_;
  std::uint32_t nbrLabels_;
};

}  // namespace tessal::fst
