// Parameters by which grammars on FSTs are searched and kept. Those that a stored grammar shows
// before it is loaded are in distance/model/ctx_stream_info.h.
#pragma once

#include "distance/model/ctx_stream_info.h"

namespace tessal {

// Each with its factory setting. "Private": hosts don't see it.

// --- what words and weights cost ---

// The language-model factor, in percent: how much the weights of the grammar count. Unset. The
// second one holds for grammars without parent that go through two passes; private. The second pass
// takes it back from all weights alike, so guests need the same one: see kFollowLmFactor.
inline constexpr ParamId kLmFactor = 0xb13a636c;
inline constexpr ParamId kFirstPassLmFactor = 0xb13a63ec;
// From where it counts, in percent. Unset: then the factor can't be set. Private.
inline constexpr ParamId kLmFactorBase = 0xab0be714;
inline constexpr ParamValue kLmFactorUnset = static_cast<ParamValue>(-100000);

// Who follows whose language-model factor, ORed. 0; private.
inline constexpr ParamId kFollowLmFactor = 0xb16f78df;
inline constexpr ParamValue kMergedGuestsFollow = 1;  // those that are merged into this grammar
inline constexpr ParamValue kSlotGuestsFollow = 2;    // those in its slots
inline constexpr ParamValue kFollowsNoHost = 4;       // as a guest, this one doesn't

// 1, in which words cost ZR_LISTCTX_PARAM_WORDPENALTY; 2 and 3 take the factor of the model, where
// none is set.
inline constexpr ParamId ZR_FSTCTX_PARAM_WORDSCORE_MODE = 0xb025a2f4;
// What a word costs in the compiled network. Unset: as much as the model says. Private.
inline constexpr ParamId ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY = 0x4115e79c;
inline constexpr ParamValue kWordPenaltyUnset = 0x0FFFFFFF;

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
// 0; 1: in a final state "#" counts as silence, not only the pause.
inline constexpr ParamId kCountsBoundaryUnit = 0xa013c1bb;
inline constexpr ParamId kMaxSearchMs = 0xade2f00f;  // a search ends after so much audio; 0: never
// Silence behind which a search turns round: 300 ms. Private.
inline constexpr ParamId kBackwardStartMs = 0x411d2cbc;

// --- results ---

inline constexpr ParamId ZR_CTX_PRIVPARAM_RESULTTYPE = 0x24221021;  // a ResultType: NBest. Private
// 0; 1: results tell the unit of each frame, where the search space knows it. Private.
inline constexpr ParamId ZR_CTX_PRIVPARAM_ALIGNMENT = 0x1b6b660b;
// 1: speech between the words counts against them when confidences are computed. Private, and never
// stored.
inline constexpr ParamId kMarksSpeech = 0xa4d31e01;
// What tag and words of a wake-up phrase must score to open a GateRec: confidences of 10,000. 5000
// and 0.
inline constexpr ParamId GATE_CTXPARAM_TAGSCORE = 0xa3caa6a7;
inline constexpr ParamId GATE_CTXPARAM_WORDSCORE = 0xa3caa6ff;
// Matchers: 0: the result is that of the FST search; 1: spelled letters. Private.
inline constexpr ParamId kGivesSpelledLetters = 0x3c1724b0;

// --- what is kept of the network ---

// With kReadFstOnDemand: the states that a search has fetched outlive the utterance. 0.
inline constexpr ParamId kKeepSearchStates = 0x59385170;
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
inline constexpr SectionId BINBLOCKFSTCONTEXT_SECTIONID_FSTSYNTAX = 0x35d763bb;
inline constexpr SectionId BINBLOCKFSTCONTEXT_SECTIONID_TRANSCRIPTIONS = 0x3a974920;

// What a layered grammar says of itself: ICtx::GetState().
inline constexpr std::uint32_t kCtxStateReady = 0x352f0a03;
inline constexpr std::uint32_t kCtxStateUnbuilt = 0x73da13bf;  // its words are yet to come
inline constexpr std::uint32_t kCtxStateLoaded = 0x356c7516;   // on a recogniser
inline constexpr std::uint32_t kCtxStateUpdating = 0x356c7479;
inline constexpr std::uint32_t kCtxStateFieldsActive = 0x34b41d12;
inline constexpr std::uint32_t kCtxStateUpdatingFields = 0x37086d04;  // both of the last two

}  // namespace tessal
