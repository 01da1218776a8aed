// Finds the texts of one stored string table.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "tessal/fst/fst.h"
#include "tessal/platform/random_reader.h"

namespace tessal {

// The texts are the paths of an FST (text_fst_builder.h), numbered from 1 on in the order of
// PrecedesInTable. Both ways lead along the text: to find its number, add up the texts that are
// passed by; to find the text, go where its number must be.
class TableFstIndex {
 public:
  // Reads on demand, unless the table lies in memory. Throws a DataError when it is damaged; so may
  // the other operations.
  explicit TableFstIndex(Ref<RandomReader> stored);

  std::uint32_t GetNbrStrings() const noexcept { return nbrStrings_; }
  std::optional<std::uint32_t> FindString(std::string_view text);
  // Replaces `to` by the text; false when there is none of this number.
  bool FetchString(std::uint32_t id, std::string& to);

 private:
  Ref<fst::FST> fst_;
  fst::FSTState initial_;  // where every search begins
  std::uint32_t nbrStrings_;
};

}  // namespace tessal
