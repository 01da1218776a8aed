// What can be asked about the labels with which a grammar marks its rules, slots and tags.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "tessal/context/ctx_user_id.h"
#include "tessal/fst/grammar_services.h"

namespace tessal {

// Kinds of names, for FetchNames.
inline constexpr std::uint32_t kRuleNames = 1;
inline constexpr std::uint32_t kActivatableNames = 2;
inline constexpr std::uint32_t kSlotNames = 4;

// The tables of a grammar, for layers that change it. Each table numbers its records from 0.
//
// REQUIRES, for everything by index: it is below the number of such records. Names and spans are
// good until the information changes, or until the next question to an object that renumbers them.
class IExtInfo : public fst::GrammarInfo {
 public:
  struct Tag {
    std::uint32_t index;
    fst::Label label;
    CtxUserId userId;
  };

  virtual std::uint32_t GetNbrSlots() const = 0;
  virtual std::uint32_t GetNbrTags() const = 0;
  virtual std::uint32_t GetNbrActivatables() const = 0;

  virtual Activatable GetActivatableByIndex(std::uint32_t index) const = 0;
  virtual Slot GetSlotByIndex(std::uint32_t index) const = 0;
  virtual Tag GetTagByIndex(std::uint32_t index) const = 0;
  virtual std::optional<Tag> FindTag(fst::Label label) const = 0;
  bool IsTag(fst::Label label) const final { return FindTag(label).has_value(); }

  // A name stands for the label that got it last, of whatever kind that is.
  virtual std::optional<Rule> FindRuleByName(std::string_view name) const = 0;
  virtual std::optional<Activatable> FindActivatableByName(std::string_view name) const = 0;
  virtual std::optional<Slot> FindSlotByName(std::string_view name) const = 0;

  virtual std::optional<std::string_view> GetNameById(fst::Label label) const = 0;
  // The names of all labels of the chosen kinds, ORed, in the order in which they were given.
  virtual std::vector<std::string_view> FetchNames(std::uint32_t kinds) const = 0;

  // Every state that the tables name, once.
  virtual std::vector<fst::StateId> FetchStateIds() const = 0;
};

// Turns the labels on a recognised path into names, for results.
class IExtInfoLookup {
 public:
  struct RuleNames {
    std::optional<std::string_view> grammar;  // none: the label is no rule
    std::optional<std::string_view> rule;
  };
  struct TagName {
    std::optional<std::string_view> name;
    CtxUserId userId;
    bool found = false;  // there is a name or a user id
  };

  virtual ~IExtInfoLookup() = default;
  virtual RuleNames LookupRule(fst::Label label) const = 0;
  // `grammar` chooses between grammars where there are several.
  virtual TagName LookupTag(std::optional<std::string_view> grammar, fst::Label label) const = 0;
  // Nothing for an index beyond the last rule.
  virtual std::optional<std::string_view> GetRuleName(std::uint32_t index) const = 0;
};

}  // namespace tessal
