// What the labels of a grammar's rules, slots and tags mean: the extended information of an FST.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "tessal/context/grammarinfo/ext_info_interfaces.h"
#include "tessal/context/grammarinfo/state_id_map.h"
#include "tessal/fst/indexed_set.h"
#include "tessal/platform/block_stream.h"
#include "tessal/platform/bytes.h"

namespace tessal {

// The type of the stored form, and the section under which its owner keeps it.
inline constexpr StreamType BINBLOCKEXTINFO_TYPE = 0x357969fe;

// Everything goes by its label. A builder fills the tables; afterwards they are only read, and
// their states renumbered. Nothing is ever removed, so indexes never change.
//
// The same name may be given to several labels. A label keeps the first name, state and user id
// that it gets. Names stay where they are as long as this object.
class ExtInfo final : public IExtInfo, public IExtInfoLookup {
 public:
  // As label of a name: any label that has the same name.
  static constexpr fst::Label kAnyLabel = 0xFFFFFFFF;
  using Name = std::optional<std::string_view>;

  ExtInfo() = default;
  // With all indexes as they are.
  ExtInfo(const ExtInfo& other);
  ExtInfo& operator=(const ExtInfo&) = delete;

  // Reads what `owner` holds in its section BINBLOCKEXTINFO_TYPE; null when it has none. DataError
  // when it is damaged, VersionError when it is too new.
  static std::unique_ptr<ExtInfo> CreateFromStream(const BlockStreamReader& owner);
  // Writes that section.
  void Archive(BlockStreamWriter& owner) const;

  void AddName(fst::Label label, std::string_view name);
  void AddRule(fst::Label label, Name name, fst::StateId state);
  // The second rule table is independent of the first.
  void AddRule2(fst::Label label, Name name, fst::StateId state);
  void AddTag(fst::Label label, Name name, CtxUserId userId);
  // The same without name and user id, which it may get later.
  void AddTag(fst::Label label) { tags_.FindOrAdd(label); }
  // These add to the states and entries that the label has already.
  void AddActivatable(fst::Label label, Name name, std::span<const fst::StateId> states);
  void AddSlot(fst::Label label, Name name, std::span<const SlotEntry> entries);

  // Follows a renumbering of the FST's states.
  void Merge(const StateIdMap& map) noexcept;

  std::optional<Tag> FindTagByName(std::string_view name) const;
  std::optional<Rule> FindRule2ByName(std::string_view name) const;
  // The largest label that is in use, with a name or without; 0: there is none. Walks through all.
  fst::Label GetMaxId() const noexcept;
  std::uint32_t GetNbrUserIds() const noexcept { return userIds_.size(); }

  std::uint32_t GetNbrRules() const override { return rules_.size(); }
  std::uint32_t GetNbrRules2() const override { return rules2_.size(); }
  std::uint32_t GetNbrSlots() const override { return slots_.size(); }
  std::uint32_t GetNbrTags() const override { return tags_.size(); }
  std::uint32_t GetNbrActivatables() const override { return activatables_.size(); }

  Rule GetRuleByIndex(std::uint32_t index) const override;
  Rule GetRule2ByIndex(std::uint32_t index) const override;
  Activatable GetActivatableByIndex(std::uint32_t index) const override;
  Slot GetSlotByIndex(std::uint32_t index) const override;
  Tag GetTagByIndex(std::uint32_t index) const override;

  std::optional<Activatable> FindActivatable(fst::Label label) const override;
  std::optional<Slot> FindSlot(fst::Label label) const override;
  std::optional<Tag> FindTag(fst::Label label) const override;
  std::optional<Rule> FindRuleByName(std::string_view name) const override;
  std::optional<Activatable> FindActivatableByName(std::string_view name) const override;
  std::optional<Slot> FindSlotByName(std::string_view name) const override;

  Name GetNameById(fst::Label label) const override;
  std::vector<std::string_view> FetchNames(std::uint32_t kinds) const override;
  std::vector<fst::StateId> FetchStateIds() const override;

  RuleNames LookupRule(fst::Label label) const override;
  TagName LookupTag(Name grammar, fst::Label label) const override;
  Name GetRuleName(std::uint32_t index) const override;

 private:
  struct HashLabel {
    std::uint64_t operator()(fst::Label label) const noexcept { return fst::HashWords(label); }
  };
  struct HasLabel {
    template <class Record>
    bool operator()(const Record& record, fst::Label label) const noexcept {
      return record.label == label;
    }
  };
  template <class Value>
  struct Record {
    explicit Record(fst::Label ofLabel) : label(ofLabel) {}
    fst::Label label;
    Value value{};
  };
  struct Nothing {};
  // Records by label, numbered in the order in which they were added.
  template <class Value>
  using Table = fst::IndexedSet<Record<Value>, HashLabel, HasLabel>;
  using RuleTable = Table<fst::StateId>;

  struct HashText {
    using is_transparent = void;
    std::size_t operator()(std::string_view text) const noexcept {
      return std::hash<std::string_view>()(text);
    }
  };
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  struct NameRecord {
    fst::Label label;
    const std::string* text;

    friend bool operator==(const NameRecord&, const NameRecord&) = default;
  };
  struct HashName {
    std::uint64_t operator()(const NameRecord& name) const noexcept {
      return fst::HashWords(name.label, std::hash<const std::string*>()(name.text));
    }
  };

  // Whether there is a new record.
  bool InsertName(fst::Label label, std::string_view name);
  std::optional<fst::Label> FindLabel(std::string_view name) const;
  void AddRuleTo(RuleTable& table, fst::Label label, Name name, fst::StateId state);

  void Load(const BlockStreamReader& stream);
  void ReadNames(std::span<const std::byte> bytes);
  void WriteNames(ByteWriter& out) const;

  // Many labels may share a name: a record is found by both.
  // Names refer to the texts of their own object.
  fst::IndexedSet<NameRecord, HashName> names_;
  std::unordered_map<std::string, std::uint32_t, HashText, std::equal_to<>> newestByText_;
  std::unordered_map<fst::Label, std::uint32_t> nameByLabel_;

  Table<CtxUserId> userIds_;
  Table<std::vector<SlotEntry>> slots_;
  Table<std::vector<fst::StateId>> activatables_;
  RuleTable rules_;
  RuleTable rules2_;
  Table<Nothing> tags_;
};

}  // namespace tessal
