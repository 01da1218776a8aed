// The words of a grammar, found by their texts.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/context/ctx.h"

namespace tessal {

// Reads all words of a context when one is first looked for, and again only after the context has
// changed, so that results needn't.
class HostWords {
 public:
  // The words of `context` with this text, in ascending order. Good until the next call.
  std::span<const std::uint32_t> Find(ICtx& context, std::string_view text);
  // The first of them that has this user id.
  std::optional<std::uint32_t> Find(ICtx& context, std::string_view text, CtxUserId userId);
  // Forgets all words. For a context that ends: another one may come to lie in its place.
  void Clear() noexcept { context_ = nullptr; }

 private:
  void Read(ICtx& context);

  const ICtx* context_ = nullptr;
  std::uint64_t nbrChanges_ = 0;
  std::uint32_t nbrWords_ = 0;
  // Sorted by text; ids_[i] has texts_[i].
  std::vector<std::string> texts_;
  std::vector<std::uint32_t> ids_;
};

}  // namespace tessal
