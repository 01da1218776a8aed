#include "context/ctx_factory.h"

#include "context/context.h"
#include "platform/error.h"

namespace tessal {
namespace {

// Real grammars have two or three; damaged ones could go on until the stack is full.
constexpr std::uint32_t kMaxDepth = 16;

}  // namespace

Ref<ICtx> CtxFactory::Create(const BlockStreamReader& stream, const Ref<AcMod>& model,
                             const std::shared_ptr<IStringPool>& strings) const {
  try {
    return CreateAtDepth(stream, model, strings, 0);
  } catch (const StreamInterrupted&) {
    return nullptr;
  }
}

Ref<ICtx> CtxFactory::CreateAtDepth(const BlockStreamReader& stream, const Ref<AcMod>& model,
                                    const std::shared_ptr<IStringPool>& strings,
                                    std::uint32_t depth) const {
  const auto creator = creators_.find(stream.Type());
  if (creator == creators_.end() || depth > kMaxDepth) {
    throw DataError("Context type not supported");
  }
  const std::function<Ref<ICtx>(const BlockStreamReader&)> loadGuest =
      [&](const BlockStreamReader& guest) {
        // Guests may bring texts of their own along.
        const bool needsPool = WordStrings::NeedHostPool(guest);
        return CreateAtDepth(guest, model, needsPool ? strings : nullptr, depth + 1);
      };
  return creator->second({stream, model, strings, loadGuest});
}

}  // namespace tessal
