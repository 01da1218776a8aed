// The texts of a table, which are known by their ids everywhere else.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tessal {

// Many tables keep what can be said apart from all other texts. A text that is both then has two
// ids, and which one is meant depends on the column in which it stands (columns.h).
enum class TextKind : std::uint8_t {
  Speakable,
  Other,  // also 64-bit integers, which are stored as text
};

// Texts have no NUL, and at most kMaxTextSize bytes; 0 is the id of none.
class ITableStrings {
 public:
  static constexpr std::size_t kMaxTextSize = 1023;

  virtual ~ITableStrings() = default;

  // No id is larger than this. Some of the ids below may name no text.
  virtual std::uint32_t GetNbrStrings() = 0;

  // Searches only the texts of `kind`, if these are kept apart.
  virtual std::optional<std::uint32_t> FindString(std::string_view text, TextKind kind) = 0;

  // Replaces `to`, whose memory is reused, by the text. False when `id` names none.
  virtual bool FetchString(std::uint32_t id, std::string& to) = 0;
};

}  // namespace tessal
