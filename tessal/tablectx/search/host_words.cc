#include "tessal/tablectx/search/host_words.h"

#include <algorithm>
#include <utility>

#include "tessal/context/guest_fst_ctx.h"

namespace tessal {

std::span<const std::uint32_t> HostWords::Find(ICtx& context, std::string_view text) {
  auto* const grammar = context.QueryInterface<IGuestFstCtx>();
  const std::uint32_t nbrWords = grammar != nullptr ? grammar->GetNbrWords() : 0;
  const std::uint64_t nbrChanges = grammar != nullptr ? grammar->CountChanges() : 0;
  if (context_ != &context || nbrWords_ != nbrWords || nbrChanges_ != nbrChanges) {
    context_ = nullptr;
    nbrWords_ = nbrWords;
    nbrChanges_ = nbrChanges;
    Read(context);
    context_ = &context;
  }
  const auto [first, last] = std::equal_range(texts_.begin(), texts_.end(), text);
  return std::span(ids_).subspan(static_cast<std::size_t>(first - texts_.begin()),
                                 static_cast<std::size_t>(last - first));
}

std::optional<std::uint32_t> HostWords::Find(ICtx& context, std::string_view text,
                                             CtxUserId userId) {
  for (const std::uint32_t word : Find(context, text)) {
    if (context.GetUserId(word) == userId) return word;
  }
  return std::nullopt;
}

void HostWords::Read(ICtx& context) {
  std::vector<std::pair<std::string, std::uint32_t>> words;
  for (std::uint32_t word = 1; word < nbrWords_; ++word) {  // 0 is the pause
    if (auto text = context.FetchString(word)) words.emplace_back(std::move(*text), word);
  }
  std::sort(words.begin(), words.end());
  texts_.clear();
  ids_.clear();
  for (auto& [text, word] : words) {
    texts_.push_back(std::move(text));
    ids_.push_back(word);
  }
}

}  // namespace tessal
