// Parameters by which grammars on FSTs are searched and kept. Those that a stored grammar shows
// before it is loaded, and what words and weights cost, are in distance/model/ctx_stream_info.h.
#pragma once

#include "tessal/distance/model/ctx_stream_info.h"

namespace tessal {

// Each with its factory setting. "Private": hosts don't see it.

// Who follows whose language-model factor, ORed. 0; private.
inline constexpr ParamId kFollowLmFactor = 0xb16f78df;
inline constexpr ParamValue kMergedGuestsFollow = 1;  // those that are merged into this grammar
inline constexpr ParamValue kSlotGuestsFollow = 2;    // those in its slots
inline constexpr ParamValue kFollowsNoHost = 4;       // as a guest, this one doesn't

// --- the search ---

inline constexpr ParamId ZR_CTX_PRIVPARAM_SINGLEPASS = 0x2d4acb0b;  // 0; 1: no second pass. Private
// How much worse than the best way an arc of the lattice may be: 2500. Private.
inline constexpr ParamId ZR_FSTCTX_PRIVPARAM_LATTICEBEAM = 0x2ddc8df5;
// ZR_CTX_PARAM_BEAM of second passes, whose parent this is: 2500. Private.
inline constexpr ParamId ZR_FSTCTX_PRIVPARAM_GUESTBEAM = 0x2e465a2b;
// How paths are kept, also in second passes, whose parent this is. FSTSEARCH_DEFAULT, as which all
// unknown values count; private.
inline constexpr ParamId ZR_FSTCTX_PRIVPARAM_SEARCHSPACE = 0x4b6a4ab9;
inline constexpr ParamId ZR_FSTCTX_PRIVPARAM_GUESTSEARCHSPACE = 0x5f9b0791;
inline constexpr ParamValue FSTSEARCH_DEFAULT = 0x73cbb02d;
inline constexpr ParamValue FSTSEARCH_TWOFRAME = 0xab0ca475;
inline constexpr ParamValue FSTSEARCH_HASH = 0x819ab456;
// Silence behind which a search turns round: 300 ms. Private.
inline constexpr ParamId kBackwardStartMs = 0x411d2cbc;

// --- results ---

inline constexpr ParamId ZR_CTX_PRIVPARAM_RESULTTYPE = 0x24221021;  // a ResultType: NBest. Private
// 0; 1: results tell the unit of each frame, where the search space knows it. Private.
inline constexpr ParamId ZR_CTX_PRIVPARAM_ALIGNMENT = 0x1b6b660b;
// 1: speech between the words counts against them when confidences are computed. Private, and never
// stored.
inline constexpr ParamId kMarksSpeech = 0xa4d31e01;
// Matchers: 0: the result is that of the FST search; 1: spelled letters. Private.
inline constexpr ParamId kGivesSpelledLetters = 0x3c1724b0;

// --- what is kept of the network ---

inline constexpr ParamId kGuestCacheSize =
    0x28099a25;  // 0 states, when host grammars search it. Private
inline constexpr ParamId kCompilerCacheSize = 0xa5e6c2ec;  // 50 states. Private

// Whether a grammar may be saved by others than host grammars that have it as a guest. 0; private.
inline constexpr ParamId kIsArchivable = 0x4934d5dd;

// --- nothing here reads these ---

// Stored grammars have them, and hosts may look at the first one.
inline constexpr ParamId kUnreadPublic = 0x404d0c53;           // 0
inline constexpr ParamId kUnreadPrivate = 0x1806ade3;          // 2000
inline constexpr ParamId kUnreadPrivateReadOnly = 0x3c563203;  // 2
inline constexpr ParamId kUnreadInherited = 0x60c9a7e4;        // 1; as in the parent

// The sections of stored grammars.
inline constexpr SectionId BINBLOCKFSTCONTEXT_SECTIONID_HMMDICT = 0x14eeb047;
inline constexpr SectionId BINBLOCKFSTCONTEXT_SECTIONID_FST = 0x14eeb051;
inline constexpr SectionId BINBLOCKFSTCONTEXT_SECTIONID_TRANSCRIPTIONS = 0x3a974920;

// What a layered grammar says of itself: ICtx::GetState().
inline constexpr std::uint32_t kCtxStateReady = 0x352f0a03;
inline constexpr std::uint32_t kCtxStateUnbuilt = 0x73da13bf;  // its words are yet to come
inline constexpr std::uint32_t kCtxStateLoaded = 0x356c7516;   // on a recogniser
inline constexpr std::uint32_t kCtxStateUpdating = 0x356c7479;
inline constexpr std::uint32_t kCtxStateFieldsActive = 0x34b41d12;
inline constexpr std::uint32_t kCtxStateUpdatingFields = 0x37086d04;  // both of the last two

}  // namespace tessal
