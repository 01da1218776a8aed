// The seam between networks of phones in context and the dictionary that names them.
#pragma once

#include <cstdint>

namespace tessal {

// Where in its word a phone stands: bit 0 at the start, bit 1 at the end.
using PhonePosition = std::uint16_t;

// Names phones in their context by entry ids, which are the input labels of search networks.
class ContextUnits {
 public:
  // Not the phone of any entry.
  static constexpr std::uint16_t kNoPhone = 0xFFFF;

  virtual ~ContextUnits() = default;

  // The phone for which the entry was made; kNoPhone when it was made for none or doesn't exist.
  virtual std::uint16_t GetCentreUnit(std::uint32_t entry) const = 0;

  // The entry of phone `centre` between two others. It is added when it is new, so this can fail:
  // the number of entries is limited.
  virtual std::uint16_t GetContextUnitEntry(std::uint16_t left, std::uint16_t centre,
                                            std::uint16_t right, PhonePosition position) = 0;
};

}  // namespace tessal
