/*
 * Builds and searches a sorted list of names stored by shared beginnings, where `skip` lets a walk
 * leave a branch at once. Append takes names in order and leaves the skips unset; Link computes
 * them, and Insert, Find and FetchLetters need them. Insert asks FindGap for the position and then
 * mends what the new record shifts. The record of depth -1 at the end stops the walks.
 */
#include "tessal/treectx/spelling/spell_names.h"

#include <algorithm>

namespace tessal {

void SpellNames::Append(std::span<const LetterNumber> letters, CtxUserId id) {
  const auto shared = std::ranges::mismatch(letters, last_).in1 - letters.begin();
  const auto label = letters.subspan(static_cast<std::size_t>(shared));
  // Before the first name `last_` is empty as well, so without the test of the size an empty first
  // name would pass for a repeat.
  const bool isSame = size() != 0 && label.empty() && letters.size() == last_.size();
  if (isSame && records_[size() - 1].id == id) return;
  // Overwrites the end record, and a new one goes behind it.
  records_.back() = {static_cast<std::int16_t>(shared), static_cast<std::uint16_t>(label.size()), 0,
                     static_cast<std::uint32_t>(letters_.size()), id};
  records_.emplace_back();
  letters_.insert(letters_.end(), label.begin(), label.end());
  last_.assign(letters.begin(), letters.end());
  maxLength_ = std::max(maxLength_, static_cast<std::uint32_t>(letters.size()));
}

void SpellNames::Link() noexcept {
  records_.back().skip = size();
  // Runs from the back because EndOfBranch follows the skips of later records.
  for (std::uint32_t i = size(); i-- > 0;) {
    records_[i].skip = EndOfBranch(i, records_[i].depth + 1);
  }
}

void SpellNames::Insert(const Name& name, const NameOrder& order) {
  const Gap gap = FindGap(name, order);
  if (gap.isTaken) return;
  const std::size_t length = name.letters.size();
  const auto label = static_cast<std::uint32_t>(letters_.size());
  letters_.insert(letters_.end(), name.letters.begin() + gap.sharedBefore, name.letters.end());
  const SpellRecord added{static_cast<std::int16_t>(gap.sharedBefore),
                          static_cast<std::uint16_t>(length - gap.sharedBefore), 0, label, name.id};
  records_.insert(records_.begin() + gap.next, added);
  for (SpellRecord& record : records_) {
    // A branch that ended here has the new name, too, when that shares more.
    record.skip +=
        record.skip > gap.next || (record.skip == gap.next && record.depth < gap.sharedBefore);
  }
  SpellRecord& next = records_[gap.next + 1];
  // The next record now follows the new name and may share more with it. When "acd" goes between
  // "ab" and "ace", the depth of "ace" grows from 1 to 2 and its label "ce" shrinks to "e".
  if (const int more = gap.sharedBehind - next.depth; more != 0) {
    next.depth = static_cast<std::int16_t>(next.depth + more);
    next.length = static_cast<std::uint16_t>(next.length - more);
    next.label += static_cast<std::uint32_t>(more);
    next.skip = EndOfBranch(gap.next + 1, next.depth + 1);
  }
  // Comes after the change above, since EndOfBranch reads the depth and skip of the next record.
  records_[gap.next].skip = EndOfBranch(gap.next, gap.sharedBefore + 1);
  maxLength_ = std::max(maxLength_, static_cast<std::uint32_t>(length));
}

SpellNames::Gap SpellNames::FindGap(const Name& name, const NameOrder& isBefore) const noexcept {
  const std::size_t length = name.letters.size();
  std::uint32_t next = 0;
  int shared = 0;  // with the name before
  while (records_[next].depth == shared) {
    const SpellRecord& record = records_[next];
    const auto letter = [&](int at) { return name.letters[static_cast<std::size_t>(at)]; };
    const auto recordLength = static_cast<std::size_t>(record.end());
    const int end = static_cast<int>(std::min(recordLength, length));
    int same = shared;
    while (same < end && GetLetter(record, same) == letter(same)) ++same;
    // The first different letter decides; without one, length and then id do. An equal entry stops
    // here, too, and is reported as taken.
    if (same < end ? !isBefore(GetLetter(record, same), letter(same))
                   : !isBefore(recordLength, record.id, length, name.id)) {
      const bool isTaken = same == end && recordLength == length && record.id == name.id;
      return {next, shared, same, isTaken};
    }
    // Records that share more than `same` letters with this one compare to the name as it does, so
    // they are passed together.
    next = EndOfBranch(next, same + 1);
    shared = same;
  }
  // This record shares fewer letters with the names before it than the new name does, so it
  // belongs behind the new name.
  return {next, shared, records_[next].depth, false};
}

std::optional<SpellNames::Place> SpellNames::Find(
    std::span<const LetterNumber> letters) const noexcept {
  if (size() == 0) return std::nullopt;
  std::uint32_t record = 0;
  for (int at = 0; at < static_cast<int>(letters.size());) {
    const SpellRecord& here = records_[record];
    // `at` is never below `here.depth`, as GetLetter requires: the first record has depth 0, and a
    // move must land on depth `at`.
    if (at < here.end() && GetLetter(here, at) == letters[static_cast<std::size_t>(at)]) {
      ++at;
      continue;
    }
    // The next name that shares all letters up to here, and no more.
    record = at == here.depth ? here.skip : EndOfBranch(record, at + 1);
    // A smaller depth means that an earlier letter differs already, or that the list has ended.
    if (records_[record].depth != at) return std::nullopt;
  }
  return Place{record, static_cast<std::uint32_t>(letters.size())};
}

LetterString SpellNames::FetchLetters(Place place) const {
  LetterString letters;
  for (std::uint32_t record = 0;; ++record) {
    // Names in branches that end before the place share nothing with it that isn't known.
    while (records_[record].skip <= place.record) record = records_[record].skip;
    const std::span<const LetterNumber> label = GetLabel(records_[record]);
    // For "ace" in the header's list, record 0 gives "ab", record 1 is skipped, and record 2 cuts
    // that to "a" and adds "ce".
    letters.resize(static_cast<std::size_t>(records_[record].depth));
    letters.insert(letters.end(), label.begin(), label.end());
    if (record == place.record) break;
  }
  letters.resize(place.nbrLetters);
  return letters;
}

}  // namespace tessal
