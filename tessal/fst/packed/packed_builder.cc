// The packed format. Behind the common header (mode 1, or 2 when ids reach 0x0FFFFFFF) stands the
// section table, then the sections, each behind a tag of four letters. All words are little-endian;
// offsets of sections count from the start of the buffer, those inside a section from its start.
//
//   section table, 13 words:
//     0 encoding (FSTPackedFormat)   1 its version, 1
//     2 PARM: offset  3 length       4 TBLS: offset  5 length   6 length of its directory
//     7 DSTA: offset  8 length  9 length of its directory
//    10 MSTA: offset 11 length 12 length of its directory
//   DSTA  the states: 1, 12, 0 (one segment, which begins 12 bytes on, with the id 0), then the
//         records of the encoding, padded
//   MSTA  chains stored as copies (see chain_copies.cc), padded
//   TBLS  number of tables; offset, type and length of each; the tables, each padded
//   PARM  number of parameters; id and value of each (see PackedParam)
//
// The two states 0 -> 1, of which 1 is final, joined by an arc with the labels 5 and 6 and weight
// 7, are stored by the plain encoding as
//
//   1 1  156 36  124 28 16  80 32 12  116 4 4           section table, from 24 on
//   "DSTA"  1 12 0  80000000 0  1 0 0                   states 0 (final) and 2 (one arc)
//   "MSTA"  0
//   "TBLS"  1  16 1 12  5 6 7
//   "PARM"  4  1 2  3 2  2 2  7 1
#include "tessal/fst/packed/packed_builder.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "tessal/fst/packed/encodings.h"
#include "tessal/fst/packed/state_writer.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal::fst {

void FSTPacked3Builder::WriteProvisional() {
  WriteHeader({FSTKIND_PACKED3, kKindVersion, {}, 1});
  WriteItem(std::as_bytes(std::span(sectionTable_)));
}

void FSTPacked3Builder::WriteTag(const char (&tag)[5]) { WriteItem(AsBytes(tag, 4)); }

void FSTPacked3Builder::Build(FST& source) {
  const FSTPacked3Dfs walk(source);
  const FSTPackedFormat format = ChoosePackedFormat(options_, walk.stats);
  const std::uint32_t flags = options_ & ~kPackedFormatMask;
  const FSTPacked3StateStats chains(walk, (flags & kPackedNoEquivChains) == 0);
  FSTPackedOutput output{source, *this, walk.stats, flags | static_cast<std::uint32_t>(format),
                         {},     {},    {},         {}};
  const std::unique_ptr<FSTPacker> packer = MakePacker(format, output);
  FSTPackedStateWriter states(walk, chains, output, *packer);
  sectionTable_[0] = static_cast<std::uint32_t>(format);

  WriteTag("DSTA");
  sectionTable_[7] = offset();
  for (const std::uint32_t word : {1, 12, 0}) WriteU32(word);
  sectionTable_[9] = offset() - sectionTable_[7];
  states.Write();
  Pad();
  sectionTable_[8] = offset() - sectionTable_[7];

  WriteTag("MSTA");
  const auto copies = states.copies().Encode(states.maxRecordId() + 1, output.stateMap);
  sectionTable_[10] = offset();
  sectionTable_[11] = static_cast<std::uint32_t>(copies.bytes.size());
  sectionTable_[12] = copies.directoryLength;
  WriteBytes(copies.bytes);
  Pad();

  const StateId maxStateId = states.maxRecordId() + states.copies().nbrIds();
  if (maxStateId >= kPackedIdMask) throw LimitError("FST state ID too large");
  WriteTables(*packer, states, output.targetUses);

  std::vector<std::pair<std::uint32_t, std::uint32_t>> params;
  if (flags != 0) params.emplace_back(PackedParam::kOptions, flags);
  for (const auto& param : packer->GetParams()) params.push_back(param);
  params.emplace_back(PackedParam::kInitialState, states.PackedIdOf(source.GetInitialStateId()));
  params.emplace_back(PackedParam::kMaxStateId, maxStateId);
  params.emplace_back(PackedParam::kNbrStates, states.nbrStates());
  params.emplace_back(PackedParam::kMaxArcs, walk.stats.maxBranchFactor);
  WriteParams(params);
  WriteEndHeader(source, maxStateId);

  for (const StateId state : walk.finished) output.stateMap[state] = states.PackedIdOf(state);
  stateMap_ = std::move(output.stateMap);
}

void FSTPacked3Builder::WriteTables(const FSTPacker& packer, const FSTPackedStateWriter& states,
                                    const std::vector<std::uint32_t>& targetUses) {
  std::vector<std::uint32_t> types = packer.GetTableTypes();
  // Up to the last one to which an arc refers.
  std::size_t nbrTargets = targetUses.size();
  while (nbrTargets != 0 && targetUses[nbrTargets - 1] == 0) --nbrTargets;
  if (nbrTargets != 0) types.push_back(kPackedTargetTable);

  WriteTag("TBLS");
  const std::uint32_t begin = offset();
  ByteWriter directory;
  directory.U32(static_cast<std::uint32_t>(types.size()));
  directory.Fill(12 * types.size());
  WriteBytes(directory.bytes());
  for (std::size_t i = 0; i < types.size(); ++i) {
    const std::uint32_t table = offset();
    if (types[i] == kPackedTargetTable) {
      for (std::size_t k = 0; k < nbrTargets; ++k) WriteU32(states.PackedIdOf(states.targets()[k]));
    } else {
      packer.WriteTable(types[i], *this);
    }
    directory.Patch<std::uint32_t>(4 + 12 * i, table - begin);
    directory.Patch<std::uint32_t>(8 + 12 * i, types[i]);
    directory.Patch<std::uint32_t>(12 + 12 * i, offset() - table);
    Pad();
  }
  const std::uint32_t end = offset();
  Seek(begin);
  WriteBytes(directory.bytes());
  Seek(end);
  sectionTable_[4] = begin;
  sectionTable_[5] = end - begin;
  sectionTable_[6] = static_cast<std::uint32_t>(directory.size());
}

void FSTPacked3Builder::WriteParams(
    const std::vector<std::pair<std::uint32_t, std::uint32_t>>& params) {
  WriteTag("PARM");
  sectionTable_[2] = offset();
  WriteU32(static_cast<std::uint32_t>(params.size()));
  for (const auto& [id, value] : params) {
    WriteU32(id);
    WriteU32(value);
  }
  sectionTable_[3] = offset() - sectionTable_[2];
}

void FSTPacked3Builder::WriteEndHeader(const FST& source, StateId maxStateId) {
  const std::uint32_t end = offset();
  WriteHeader({FSTKIND_PACKED3, source.kindVersion(), {}, maxStateId < 0x0FFFFFFF ? 1u : 2u});
  WriteItem(std::as_bytes(std::span(sectionTable_)));
  Seek(end);
}

}  // namespace tessal::fst
