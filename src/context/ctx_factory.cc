#include "context/ctx_factory.h"

#include "context/context.h"
#include "context/guest_fst_ctx.h"
#include "platform/error.h"

namespace tessal {
namespace {

// A table may have a grammar with all the guests that it can have. Damaged streams could go on
// until the stack is full.
constexpr std::uint32_t kMaxDepth = kMaxGuestDepth + 1;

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
        return CreateAtDepth(guest, model, strings, depth + 1);
      };
  return creator->second({stream, model, strings, loadGuest});
}

}  // namespace tessal
