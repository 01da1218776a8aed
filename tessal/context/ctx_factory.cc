#include "tessal/context/ctx_factory.h"

#include "tessal/context/context.h"
#include "tessal/context/guest_fst_ctx.h"
#include "tessal/context/layers/slot_archive.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

// A table may have a grammar with all the guests that it can have. Damaged streams could go on
// until the stack is full.
constexpr std::uint32_t kMaxDepth = kMaxGuestDepth + 1;

bool HasGuests(const BlockStreamReader& grammar) {
  return grammar.HasSection(kSlotArchiveStream) || grammar.HasSection(kMergedGuestsSection);
}

}  // namespace

Ref<ICtx> CtxFactory::CreateAs(StreamType type, const BlockStreamReader& stream,
                               const Ref<AcMod>& model,
                               const std::shared_ptr<IStringPool>& strings) const {
  try {
    return CreateAtDepth(type, stream, model, strings, 0);
  } catch (const StreamInterrupted&) {
    return nullptr;
  }
}

Ref<ICtx> CtxFactory::CreateAtDepth(StreamType type, const BlockStreamReader& stream,
                                    const Ref<AcMod>& model,
                                    const std::shared_ptr<IStringPool>& strings,
                                    std::uint32_t depth) const {
  const auto creator = creators_.find(type);
  if (creator == creators_.end() || depth > kMaxDepth) {
    throw DataError("Context type not supported");
  }
  const std::function<Ref<ICtx>(const BlockStreamReader&)> loadGuest =
      [&](const BlockStreamReader& guest) {
        return CreateAtDepth(guest.Type(), guest, model, strings, depth + 1);
      };
  // Guests may have texts of their own, and so may a grammar whose guests need the host's pool.
  const bool ignoresPool = WordStrings::HasOwnTexts(stream) && (depth != 0 || HasGuests(stream));
  const std::shared_ptr<IStringPool> none;
  return creator->second({stream, model, ignoresPool ? none : strings, loadGuest});
}

}  // namespace tessal
