// Writes packed states in any of the byte codes.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "tessal/fst/packed/label_analysis.h"
#include "tessal/fst/record_bytes.h"

namespace tessal::fst {

class FSTByteCodePacker final : public FSTPacker {
 public:
  // Both must live as long as the packer.
  FSTByteCodePacker(const FSTPackedByteCode& code, FSTPackedOutput& output);

  void Analyze(std::span<const StateId> writeOrder, std::span<const StateId> chainHeads) override;
  void BeginStates() override { begin_ = output_.builder.offset(); }
  std::uint32_t ChainCost(StateId head, std::uint32_t length, StateId next) override;
  std::uint32_t WriteState(const FSTState& state, bool isLastOfChain) override;
  std::uint32_t WriteSingleState(const FSTState& state) override;
  void PatchTarget(const FSTPackedOutput::Fixup& fixup, std::uint32_t packedId) override;

  std::uint32_t GetTargetThreshold() const override { return 16383; }
  std::uint32_t GetTargetMinIncoming() const override { return 3; }
  std::uint32_t GetTargetMaxEntries() const override { return 0x3FFFFF; }

  std::vector<std::uint32_t> GetTableTypes() const override;
  void WriteTable(std::uint32_t type, FSTBufferBuilder& to) const override;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> GetParams() const override;

 private:
  // Where an arc leads, as it is written.
  struct Target {
    std::uint32_t mode;
    std::uint32_t value;
    StateId open = kNoState;  // a state that has no id yet: the field will be patched

    // Bytes behind the first one.
    std::uint32_t Size() const noexcept {
      std::uint32_t size = 0;
      while (size < 3 && value >> (8 * size + 6) != 0) ++size;
      return size;
    }
  };
  // `from` is the id of the record, `maxShort` the largest distance or table index.
  Target FindTarget(StateId target, std::uint32_t from, std::uint32_t maxShort) const;

  std::uint32_t BeginRecord(StateId state);
  void CheckArc(const FSTArc& arc) const;
  // These add to the record.
  void PutFinalWeight(Weight weight);
  void PutWeight(std::int64_t weight);
  void PutArcs(std::span<const FSTArc> arcs, std::uint32_t id);
  std::size_t PutRun(std::span<const FSTArc> arcs, std::span<const FSTPackedTuple> tuples,
                     std::uint32_t id);
  void PutArc(const FSTArc& arc, const FSTArc* previous, std::uint32_t id);
  void PutReference(std::uint32_t form, const Target& target, std::uint32_t index, Weight weight);
  void PutLabels(const FSTArc& arc, const FSTArc* previous, const FSTPackedArcForm& form,
                 std::uint32_t targetSize);
  void PutTarget(const Target& target, std::uint32_t fixupMode);

  const FSTPackedByteCode& code_;
  FSTPackedOutput& output_;
  FSTPackedArcCoder coder_;
  FSTPackedArcOrder order_;
  FSTPackedTables tables_;
  std::uint32_t begin_ = 0;  // of the state data
  RecordBytes record_;
  std::vector<FSTPackedTuple> tuples_;  // of the state that is being written
};

}  // namespace tessal::fst
