/*
 * Fills and queries the label tables of one grammar. The Add methods record an optional name first
 * and then the label's record in the table of its kind. Questions by name go from text to the
 * newest label with that text, then to an index in one table, and from there to the record. Names
 * live in three linked structures: the keys of newestByText_ own the texts, names_ points to them,
 * and nameByLabel_ holds indexes into names_.
 */
#include "tessal/context/grammarinfo/ext_info.h"

#include <algorithm>
#include <tuple>

namespace tessal {

// The tables can be copied as they are, but the records in names_ point to texts owned by `other`.
// They are rebuilt here on this object's own keys, which stay in place when the map grows. Adding
// them in the old order gives the old indexes, so the copied nameByLabel_ still fits, and the last
// record of a text ends up as its newest.
ExtInfo::ExtInfo(const ExtInfo& other)
    : IExtInfo(other),
      IExtInfoLookup(other),
      nameByLabel_(other.nameByLabel_),
      userIds_(other.userIds_),
      slots_(other.slots_),
      activatables_(other.activatables_),
      rules_(other.rules_),
      rules2_(other.rules2_),
      tags_(other.tags_) {
  for (const NameRecord& name : other.names_) {
    const auto group = newestByText_.try_emplace(*name.text, kNone).first;
    group->second = names_.FindOrAdd(NameRecord{name.label, &group->first}).first;
  }
}

void ExtInfo::AddName(fst::Label label, std::string_view name) { InsertName(label, name); }

// Adding 5 "a", 6 "a" and 5 "a" again makes two records, and the newest stays 6, because a
// repeated pair is not new. Adding kAnyLabel "a" after that reuses the record of 6. Loading relies
// on the result to refuse repeated records.
bool ExtInfo::InsertName(fst::Label label, std::string_view name) {
  const auto group = newestByText_.try_emplace(std::string(name), kNone).first;
  std::uint32_t index = group->second;
  bool isNew = false;
  // Any label is the same as the newest one, and where it came first it stays the only one.
  if (index == kNone || (label != kAnyLabel && names_[index].label != kAnyLabel)) {
    std::tie(index, isNew) = names_.FindOrAdd(NameRecord{label, &group->first});
    if (isNew) group->second = index;
  }
  // A label keeps its first name here: after 5 "a" and 5 "b", GetNameById(5) gives "a", though
  // FindLabel finds 5 under both.
  nameByLabel_.try_emplace(label, index);
  return isNew;
}

// The name is added even when the label has a rule already. After (5, "a", 1) and (5, "b", 2) the
// state is still 1, and both names lead to that rule.
void ExtInfo::AddRuleTo(RuleTable& table, fst::Label label, Name name, fst::StateId state) {
  if (name) AddName(label, *name);
  const auto [index, isNew] = table.FindOrAdd(label);
  if (isNew) table[index].value = state;
}

void ExtInfo::AddRule(fst::Label label, Name name, fst::StateId state) {
  AddRuleTo(rules_, label, name, state);
}

void ExtInfo::AddRule2(fst::Label label, Name name, fst::StateId state) {
  AddRuleTo(rules2_, label, name, state);
}

void ExtInfo::AddTag(fst::Label label, Name name, CtxUserId userId) {
  if (name) AddName(label, *name);
  const auto [index, isNew] = userIds_.FindOrAdd(label);
  // A default user id also takes the place for good; only a label without a record here can get
  // one later.
  if (isNew) userIds_[index].value = userId;
  AddTag(label);
}

void ExtInfo::AddActivatable(fst::Label label, Name name, std::span<const fst::StateId> states) {
  if (name) AddName(label, *name);
  auto& all = activatables_[activatables_.FindOrAdd(label).first].value;
  // Repeated states are kept. `states` must not point into this same list, because the insertion
  // may move it.
  all.insert(all.end(), states.begin(), states.end());
}

void ExtInfo::AddSlot(fst::Label label, Name name, std::span<const SlotEntry> entries) {
  if (name) AddName(label, *name);
  // The record is made even for an empty span, so a slot without entries can still be found.
  auto& all = slots_[slots_.FindOrAdd(label).first].value;
  all.insert(all.end(), entries.begin(), entries.end());
}

// Changes the values in place; labels, indexes and slot weights stay. Tags, user ids and names
// hold no states. The map must match the numbering in use now, since a second call would renumber
// the results of the first.
void ExtInfo::Merge(const StateIdMap& map) noexcept {
  const auto renumber = [&](fst::StateId& state) { state = Renumber(map, state); };
  for (std::uint32_t i = 0; i < slots_.size(); ++i) {
    for (SlotEntry& entry : slots_[i].value) {
      renumber(entry.entry);
      renumber(entry.exit);
    }
  }
  for (std::uint32_t i = 0; i < activatables_.size(); ++i) {
    for (fst::StateId& state : activatables_[i].value) renumber(state);
  }
  for (std::uint32_t i = 0; i < rules_.size(); ++i) renumber(rules_[i].value);
  for (std::uint32_t i = 0; i < rules2_.size(); ++i) renumber(rules2_[i].value);
}

ExtInfo::Rule ExtInfo::GetRuleByIndex(std::uint32_t index) const {
  return {index, rules_[index].label, rules_[index].value};
}

ExtInfo::Rule ExtInfo::GetRule2ByIndex(std::uint32_t index) const {
  return {index, rules2_[index].label, rules2_[index].value};
}

ExtInfo::Activatable ExtInfo::GetActivatableByIndex(std::uint32_t index) const {
  return {index, activatables_[index].label, activatables_[index].value};
}

ExtInfo::Slot ExtInfo::GetSlotByIndex(std::uint32_t index) const {
  return {index, slots_[index].label, slots_[index].value};
}

ExtInfo::Tag ExtInfo::GetTagByIndex(std::uint32_t index) const {
  const fst::Label label = tags_[index].label;
  // Tags and user ids are numbered separately, so the way from one to the other is the label, not
  // the index.
  const std::uint32_t userId = userIds_.Find(label);
  return {index, label, userId == kNone ? CtxUserId{} : userIds_[userId].value};
}

std::optional<ExtInfo::Activatable> ExtInfo::FindActivatable(fst::Label label) const {
  const std::uint32_t index = activatables_.Find(label);
  if (index == kNone) return std::nullopt;
  return GetActivatableByIndex(index);
}

std::optional<ExtInfo::Slot> ExtInfo::FindSlot(fst::Label label) const {
  const std::uint32_t index = slots_.Find(label);
  if (index == kNone) return std::nullopt;
  return GetSlotByIndex(index);
}

std::optional<ExtInfo::Tag> ExtInfo::FindTag(fst::Label label) const {
  const std::uint32_t index = tags_.Find(label);
  if (index == kNone) return std::nullopt;
  return GetTagByIndex(index);
}

fst::Label ExtInfo::GetMaxId() const noexcept {
  fst::Label largest = 0;
  const auto look = [&largest](const auto& records) {
    for (const auto& record : records) {
      // kAnyLabel is the largest possible value and would hide the real labels. The other tables
      // are searched too, because a label need not have a name.
      if (record.label != kAnyLabel) largest = std::max(largest, record.label);
    }
  };
  look(names_);
  look(userIds_);
  look(slots_);
  look(activatables_);
  look(rules_);
  look(rules2_);
  look(tags_);
  return largest;
}

std::optional<fst::Label> ExtInfo::FindLabel(std::string_view name) const {
  const auto group = newestByText_.find(name);
  if (group == newestByText_.end() || group->second == kNone) return std::nullopt;
  return names_[group->second].label;
}

// Only the newest label of the name is tried: if rule 5 and then slot 6 are called "a", no rule is
// found under "a".
std::optional<ExtInfo::Rule> ExtInfo::FindRuleByName(std::string_view name) const {
  const auto label = FindLabel(name);
  const std::uint32_t index = label ? rules_.Find(*label) : kNone;
  if (index == kNone) return std::nullopt;
  return GetRuleByIndex(index);
}

std::optional<ExtInfo::Rule> ExtInfo::FindRule2ByName(std::string_view name) const {
  const auto label = FindLabel(name);
  const std::uint32_t index = label ? rules2_.Find(*label) : kNone;
  if (index == kNone) return std::nullopt;
  return GetRule2ByIndex(index);
}

std::optional<ExtInfo::Activatable> ExtInfo::FindActivatableByName(std::string_view name) const {
  const auto label = FindLabel(name);
  return label ? FindActivatable(*label) : std::nullopt;
}

std::optional<ExtInfo::Slot> ExtInfo::FindSlotByName(std::string_view name) const {
  const auto label = FindLabel(name);
  return label ? FindSlot(*label) : std::nullopt;
}

std::optional<ExtInfo::Tag> ExtInfo::FindTagByName(std::string_view name) const {
  const auto label = FindLabel(name);
  return label ? FindTag(*label) : std::nullopt;
}

ExtInfo::Name ExtInfo::GetNameById(fst::Label label) const {
  const auto found = nameByLabel_.find(label);
  if (found == nameByLabel_.end()) return std::nullopt;
  return *names_[found->second].text;
}

std::vector<std::string_view> ExtInfo::FetchNames(std::uint32_t kinds) const {
  std::vector<std::string_view> names;
  for (const NameRecord& name : names_) {
    // A name is listed once even if its label is of several chosen kinds, but a text shared by two
    // such labels appears twice.
    if (((kinds & kSlotNames) != 0 && slots_.Find(name.label) != kNone) ||
        ((kinds & kActivatableNames) != 0 && activatables_.Find(name.label) != kNone) ||
        ((kinds & kRuleNames) != 0 && rules_.Find(name.label) != kNone)) {
      names.push_back(*name.text);
    }
  }
  return names;
}

std::vector<fst::StateId> ExtInfo::FetchStateIds() const {
  // The set drops repeats and keeps the order of first sight: a slot entry (3, 7) and a rule with
  // state 3 give 3, 7.
  fst::IndexedSet<fst::StateId, HashLabel> states;
  for (const auto& slot : slots_) {
    for (const SlotEntry& entry : slot.value) {
      states.FindOrAdd(entry.entry);
      states.FindOrAdd(entry.exit);
    }
  }
  for (const auto& activatable : activatables_) {
    for (const fst::StateId state : activatable.value) states.FindOrAdd(state);
  }
  for (const auto& rule : rules_) states.FindOrAdd(rule.value);
  for (const auto& rule : rules2_) states.FindOrAdd(rule.value);
  return {states.begin(), states.end()};
}

ExtInfo::RuleNames ExtInfo::LookupRule(fst::Label label) const {
  RuleNames names;
  names.rule = GetNameById(label);
  // One grammar needs no name.
  if (rules_.Find(label) != kNone || activatables_.Find(label) != kNone) names.grammar = "";
  return names;
}

ExtInfo::TagName ExtInfo::LookupTag(Name, fst::Label label) const {
  TagName tag;
  // The name of a label that is neither slot nor tag is held back. A tag with neither name nor
  // user id counts as not found, so a chain of lookups goes on to the next grammar.
  if (slots_.Find(label) != kNone || tags_.Find(label) != kNone) tag.name = GetNameById(label);
  const std::uint32_t userId = userIds_.Find(label);
  if (userId != kNone) tag.userId = userIds_[userId].value;
  tag.found = tag.name.has_value() || userId != kNone;
  return tag;
}

ExtInfo::Name ExtInfo::GetRuleName(std::uint32_t index) const {
  // Unlike GetRuleByIndex, this accepts an index past the end.
  if (index >= rules_.size()) return std::nullopt;
  return GetNameById(rules_[index].label);
}

}  // namespace tessal
