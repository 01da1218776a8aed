// The functions of a host that uses a SingleThreadRec. All get a pointer of the host's first and
// return 0 for success. Anything else ends the run: the Process function throws a CallbackError
// with the function's name, after the block in use was returned and pfstop called.
#pragma once

#include <cstdint>

#include "tessal/context/ctx.h"

namespace tessal {

struct SingleThreadRecAudioCallbacks {
  // The first and the last call for an utterance.
  std::uint32_t (*pfstart)(void* user);
  std::uint32_t (*pfstop)(void* user);
  // Whether pffetchdata would answer at once. While it wouldn't, the searches go on with what they
  // have. A host that always says 1 gives them no turn as long as somebody may still speak: what
  // waits for them grows to Setup::bufferMs first. So a grammar that ends speech by itself
  // (ZR_CTX_PARAM_TSILENCE_FX) answers two seconds late, and what is said until then is lost.
  std::uint32_t (*pfhasdata)(void* user, std::uint32_t* hasData);
  // A block of any size; both 0 at the end of the audio. It may wait for audio. Where the block ends
  // within a sample, as what comes through pipes may, the next one goes on with the rest of that.
  // Only the first block after pfstart must begin with a whole sample.
  std::uint32_t (*pffetchdata)(void* user, const void** block, std::uint64_t* size);
  // The block isn't needed any more. Where an utterance ends within it, the rest was not heard: a
  // host that goes on listening takes short blocks.
  std::uint32_t (*pfreturndata)(void* user, const void* block);
};

struct SingleThreadRecEventCallbacks {
  // What happens, as bits (AudioEventBits), and when: in milliseconds of audio since the run began,
  // all ones for no time. Results are fetched here. Ignore the bits that you don't wait for: many
  // are for the blocks of the engine, and new ones may come.
  std::uint32_t (*pfevent)(void* user, std::uint32_t bits, std::uint32_t timeMs);
  // Asked after each step; 0 in `goesOn`: the run is to end.
  std::uint32_t (*pfadvance)(void* user, std::uint32_t* goesOn);
};

struct SingleThreadRecPollCallbacks {
  // Grammars that are ready now. `isFinal`: nobody asks again.
  std::uint32_t (*pfpollctx)(void* user, std::uint32_t isFinal, ICtx* const** contexts,
                             std::uint32_t* count);
};

}  // namespace tessal
