// Parameters by which grammars on FSTs are searched and kept. Those that a stored grammar shows
// before it is loaded are in distance/model/ctx_stream_info.h.
#pragma once

#include "distance/model/ctx_stream_info.h"

namespace tessal {

// The language-model factor, in percent: how much the weights of the grammar count. The second one
// holds for grammars without parent that go through two passes.
inline constexpr ParamId kLmFactor = 0xb13a636c;
inline constexpr ParamId kFirstPassLmFactor = 0xb13a63ec;
inline constexpr ParamId ZR_CTX_PRIVPARAM_SINGLEPASS = 0x2d4acb0b;

// With kReadFstOnDemand: the states that a search has fetched outlive the utterance.
inline constexpr ParamId kKeepSearchStates = 0x59385170;

// Who follows whose language-model factor, ORed.
inline constexpr ParamId kFollowLmFactor = 0xb16f78df;
inline constexpr ParamValue kMergedGuestsFollow = 1;  // those that are merged into this grammar
inline constexpr ParamValue kSlotGuestsFollow = 2;    // those in its slots
inline constexpr ParamValue kFollowsNoHost = 4;       // as a guest, this one doesn't

// Whether a grammar may be saved by others than hosts that have it as a guest.
inline constexpr ParamId kIsArchivable = 0x4934d5dd;

// What a layered grammar says of itself: ICtx::GetState().
inline constexpr std::uint32_t kCtxStateReady = 0x352f0a03;
inline constexpr std::uint32_t kCtxStateUnbuilt = 0x73da13bf;  // its words are yet to come
inline constexpr std::uint32_t kCtxStateLoaded = 0x356c7516;   // on a recogniser
inline constexpr std::uint32_t kCtxStateUpdating = 0x356c7479;
inline constexpr std::uint32_t kCtxStateFieldsActive = 0x34b41d12;
inline constexpr std::uint32_t kCtxStateUpdatingFields = 0x37086d04;  // both of the last two

}  // namespace tessal
