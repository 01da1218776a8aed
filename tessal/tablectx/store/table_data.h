// The texts of one stored table.
//
// In the stream of a table context they are these sections:
//
//   TABLEINFO   u32 n, n * u32 start    only when there are several string tables
//   TABLE       one for each string table: its FST (text_fst_builder.h)
//
// The first string table has what can be said, the others all other texts; where there is only one,
// it has all. Each counts its texts from 1, and their ids are shifted by the start of the table,
// which is 0 for the first one and one more than the last id before it for the others. So with 5
// and 3 texts the starts are 0 and 6, and the ids 1 to 5 and 7 to 9.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/platform/block_stream.h"
#include "tessal/tablectx/store/table_fst_index.h"
#include "tessal/tablectx/store/table_string_builder.h"
#include "tessal/tablectx/table_strings.h"

namespace tessal {

inline constexpr SectionId BINBLOCKTABLECONTEXT_SECTIONID_TABLEINFO = 0x8734d7cc;
inline constexpr SectionId BINBLOCKTABLECONTEXT_SECTIONID_TABLE = 0x74330f88;

class TableData final : public ITableStrings {
 public:
  // `isLoaded`: all is read into memory now, instead of piece by piece when it is needed.
  TableData(const BlockStreamReader& stream, bool isLoaded);

  std::uint32_t GetNbrParts() const noexcept { return static_cast<std::uint32_t>(parts_.size()); }
  // REQUIRES: part < GetNbrParts().
  std::uint32_t GetPartStart(std::uint32_t part) const noexcept { return parts_[part].start; }
  // What is added to the stored ids of texts that can't be said.
  std::uint32_t GetOtherStart() const noexcept { return GetNbrParts() > 1 ? GetPartStart(1) : 0; }

  std::uint32_t GetNbrStrings() override;
  std::optional<std::uint32_t> FindString(std::string_view text, TextKind kind) override;
  bool FetchString(std::uint32_t id, std::string& to) override;

 private:
  struct Part {
    TableFstIndex strings;
    std::uint32_t start;
  };
  std::vector<Part> parts_;
};

// Writes the sections. `others` is null when `first` has all texts.
// REQUIRES: both are finished.
void WriteTableData(const TableStringBuilder& first, const TableStringBuilder* others,
                    BlockStreamWriter& to);

}  // namespace tessal
