// Guests that are stored with the grammar in which they stand.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "tessal/context/ctx.h"
#include "tessal/platform/block_stream.h"

namespace tessal {

// The stored form, and the section under which a grammar keeps the guests in its slots.
inline constexpr StreamType kSlotArchiveStream = 0x490d4b18;
// The section of those that are merged into it.
inline constexpr SectionId kMergedGuestsSection = 0x5f0abe34;

// Makes a context from its stream.
using CtxLoader = std::function<Ref<ICtx>(const BlockStreamReader& stream)>;

struct SlotArchive {
  struct Slot {
    std::string name;
    Ref<ICtx> guest;  // null: the slot is known, but empty
  };
  std::vector<Slot> slots;
  // All guests, each once. Archive() adds those of the slots itself.
  std::vector<Ref<ICtx>> guests;

  // Reads what `owner` holds in the section; no slots when it has none. A guest that stands in
  // several slots is made once. DataError when the archive is damaged, and all that `load` throws.
  static SlotArchive FromStream(const BlockStreamReader& owner, SectionId section,
                                const CtxLoader& load);
  // Writes that section. NotSupportedError when a guest can't be stored.
  void Archive(BlockStreamWriter& owner, SectionId section) const;
};

}  // namespace tessal
