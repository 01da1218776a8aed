#include "tessal/tablectx/store/table_string_builder.h"

#include <algorithm>
#include <limits>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/store/text_fst_builder.h"

namespace tessal {
namespace {

// The first 8 bytes of a text as a number that sorts like the text. The end counts as larger than
// any byte but 0xFF, from which it can't be told here.
std::uint64_t SortKeyOf(std::string_view text) noexcept {
  std::uint64_t key = 0;
  for (std::size_t i = 0; i < sizeof key; ++i) {
    key = key << 8 | (i < text.size() ? static_cast<std::uint8_t>(text[i]) : 0xFFu);
  }
  return key;
}

}  // namespace

std::uint64_t TableStringBuilder::HashOf::operator()(const Text& text) const noexcept {
  std::string_view rest = TextOf(text, *bytes);
  std::uint64_t hash = fst::HashWords(text.size);
  for (; rest.size() >= 4; rest.remove_prefix(4)) {
    hash = fst::MixWords(hash, LoadLe<std::uint32_t>(rest.data()));
  }
  std::uint32_t last = 0;
  std::ranges::copy(rest, reinterpret_cast<char*>(&last));
  return fst::MixWords(hash, last);
}

TableStringBuilder::Added TableStringBuilder::AddString(std::string_view text) {
  // The text is put down first, since texts are compared where they lie.
  const std::size_t begin = bytes_.size();
  if (begin > std::numeric_limits<std::uint32_t>::max() - text.size()) {
    throw LimitError("Too many texts in a table");
  }
  bytes_.insert(bytes_.end(), text.begin(), text.end());
  const auto [id, isNew] = texts_.FindOrAdd(
      Text{static_cast<std::uint32_t>(begin), static_cast<std::uint32_t>(text.size())});
  if (!isNew) bytes_.resize(begin);
  return {id, isNew};
}

void TableStringBuilder::Finish() {
  if (!stored_.empty()) return;
  struct Entry {
    std::uint64_t key;
    std::uint32_t id;
  };
  std::vector<Entry> order;
  order.reserve(texts_.size());
  for (std::uint32_t id = 0; id < texts_.size(); ++id)
    order.push_back({SortKeyOf(GetString(id)), id});
  std::ranges::sort(order, [this](const Entry& a, const Entry& b) {
    return a.key != b.key ? a.key < b.key : PrecedesInTable(GetString(a.id), GetString(b.id));
  });

  TextFstBuilder builder;
  std::vector<std::uint32_t> finalIds(order.size());
  std::uint32_t rank = 0;
  for (const Entry& entry : order) {
    builder.Add(GetString(entry.id));
    finalIds[entry.id] = ++rank;
  }
  stored_ = builder.Finish();
  finalIds_ = std::move(finalIds);
}

}  // namespace tessal
