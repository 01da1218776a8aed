// The fields of a grammar: an ordered series of named parts, like those of a form, at which a
// recognition may begin and end.
//
// The states of a field are those where it ends: the next one begins there. They may go by the user
// id of what was said in the field, so that a recognition can go on behind something that the host
// knows already.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/context/ctx_user_id.h"
#include "tessal/context/grammarinfo/state_id_map.h"
#include "tessal/platform/block_stream.h"

namespace tessal {

// The type of the stored form, and the section under which its owner keeps it.
inline constexpr StreamType BINBLOCKFIELDINFO_TYPE = 0x3506f7d6;

// It always comes from a stream; afterwards only its states are renumbered. Of fields with the same
// name only the first is found.
//
// Failures: ArgError for a field that doesn't exist, of whatever name the argument has; where the
// question is yes or no, the answer is no.
class FieldInfo final {
 public:
  // Reads what `owner` holds in its section BINBLOCKFIELDINFO_TYPE; null when it has none.
  // DataError when it is damaged, VersionError when it is too new.
  static std::unique_ptr<FieldInfo> CreateFromStream(const BlockStreamReader& owner);
  // Writes that section.
  void Archive(BlockStreamWriter& owner) const;

  std::uint32_t size() const noexcept { return static_cast<std::uint32_t>(fields_.size()); }
  std::optional<std::uint32_t> GetFieldIndex(std::string_view name) const noexcept;
  bool HasField(std::string_view name) const noexcept { return GetFieldIndex(name).has_value(); }
  // REQUIRES: field < size().
  const std::string& GetFieldName(std::uint32_t field) const noexcept {
    return fields_[field].name;
  }
  // Of the fields whose property word has a bit of `mask`, in their order. Good as long as this.
  std::vector<std::string_view> FetchFieldNames(std::uint32_t mask) const;

  using Name = std::optional<std::string_view>;
  // Whether a recognition may begin at one field and, if `stop` is given, end with the other.
  bool IsValidRange(std::string_view start, Name stop) const noexcept;
  // Whether it may also go on from what was said in the field `from`.
  bool CanActivateFrom(std::string_view from, std::string_view start, Name stop) const noexcept;
  // The field whose states lead to `start` when a recognition goes on from `from`.
  std::uint32_t GetActivationField(std::string_view from, std::string_view start) const;

  struct States {
    std::vector<fst::StateId> first;
    // Beside each first state, where the field has pairs of them; else empty.
    std::vector<fst::StateId> second;
  };
  // All states, without second ones.
  std::vector<fst::StateId> GetStates(std::uint32_t field) const;
  // Those that belong to the user ids, in their order; without ids, all. ArgError "pUserIds" when one
  // has none.
  States GetStates(std::uint32_t field, std::span<const CtxUserId> userIds) const;
  // The first states beside which `second` stands.
  std::vector<fst::StateId> GetStatesLeadingTo(std::uint32_t field, fst::StateId second) const;
  // The position of the first user id that has no state; nothing when all have.
  std::optional<std::size_t> FindUnknownUserId(std::uint32_t field,
                                               std::span<const CtxUserId> userIds) const;

  // Every state that is named here, once.
  std::vector<fst::StateId> FetchStateIds() const;
  // Follows a renumbering of the FST's states.
  void Merge(const StateIdMap& map) noexcept;

 private:
  // A list as it is stored: entries of user id words and states.
  struct FieldList {
    std::uint32_t kind = 0;
    std::vector<std::uint32_t> data;
  };
  struct Field {
    std::string name;
    std::uint32_t properties = 0;
    FieldList list;
  };

  // Where the states of the field are. They stand in the record behind its own, and those of the
  // last field nowhere.
  const FieldList& ListOf(std::uint32_t field) const;
  // The entries [first, second) of a user id.
  static std::pair<std::size_t, std::size_t> FindEntries(const FieldList& list,
                                                         const CtxUserId& userId) noexcept;
  // Calls `visit` with a reference to each state.
  template <class Fields, class Visit>
  static void ForEachState(Fields& fields, const Visit& visit);

  void Load(const BlockStreamReader& stream);

  std::vector<Field> fields_;
};

}  // namespace tessal
