// Makes contexts from their streams.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>

#include "tessal/context/ctx.h"
#include "tessal/context/string_pool.h"
#include "tessal/platform/block_stream.h"

namespace tessal {

// A table from the type of a stream to what makes its context. It is passed along, since stored
// grammars may hold others, of whatever kind: whoever knows more kinds adds them.
class CtxFactory {
 public:
  // What a context is made from.
  struct Source {
    const BlockStreamReader& stream;
    const Ref<AcMod>& model;                      // null: none
    const std::shared_ptr<IStringPool>& strings;  // for texts that the stream hasn't; may be null
    // Makes the contexts that stand inside this one. Good as long as the call.
    const std::function<Ref<ICtx>(const BlockStreamReader&)>& loadGuest;
  };
  using Creator = std::function<Ref<ICtx>(const Source&)>;

  // Replaces a former one. REQUIRES: no context is being made.
  void Add(StreamType type, Creator creator) { creators_[type] = std::move(creator); }
  bool IsSupportedStreamType(StreamType type) const noexcept { return creators_.contains(type); }

  // Null when the host has interrupted the reading. DataError for a type that isn't in the table,
  // for contexts that stand inside each other too deep, and for one that has its texts with it
  // although there are `strings`, unless contexts inside it may need these.
  Ref<ICtx> Create(const BlockStreamReader& stream, const Ref<AcMod>& model,
                   const std::shared_ptr<IStringPool>& strings = nullptr) const {
    return CreateAs(stream.Type(), stream, model, strings);
  }
  // The same, as if the stream had that type (tablectx/fuzzy_match_host_context.h).
  Ref<ICtx> CreateAs(StreamType type, const BlockStreamReader& stream, const Ref<AcMod>& model,
                     const std::shared_ptr<IStringPool>& strings = nullptr) const;

 private:
  Ref<ICtx> CreateAtDepth(StreamType type, const BlockStreamReader& stream, const Ref<AcMod>& model,
                          const std::shared_ptr<IStringPool>& strings, std::uint32_t depth) const;

  std::map<StreamType, Creator> creators_;
};

}  // namespace tessal
