// The parameters of a front end, with their factory settings. What is yes or no is 0 or 1.
#pragma once

#include "tessal/platform/param_db.h"

namespace tessal {

// --- the beginning and the end of speech: see EndpointSettings ---
inline constexpr ParamId kFxEndpointing = 0x2b7cebf1;      // 0: speech begins with the first frame
inline constexpr ParamId kFxEndSilenceMs = 0x2b7d5131;     // 0: silence never ends speech
inline constexpr ParamId kFxPauseMs = 0x2b7d4f1a;          // 0; nothing reads it
inline constexpr ParamId kFxLongestSpeechMs = 0x2b7d5004;  // 0: no limit
inline constexpr ParamId kFxSensitivity = 0x2b7cf34a;      // 50, of 100
inline constexpr ParamId kFxOnsetMs = 0x2b7cfd00;          // 60: shorter sounds aren't speech
inline constexpr ParamId kFxLevelFloor = 0x2b7cfbb1;  // -6000 hundredths of a dB: below is silence
inline constexpr ParamId kFxUsesNetworkDetector = 0xba665d50;  // 0

// --- signal ---
inline constexpr ParamId kFxGain = 0x2b7d045f;             // 0: hosts aren't asked for another one
inline constexpr ParamId kFxGainIsLoose = 0x2b7cffc2;      // 1
inline constexpr ParamId kFxRisingBands = 0x2b7da2bd;      // 0
inline constexpr ParamId kFxSuppressesNoise = 0x44ec763e;  // 1
inline constexpr ParamId kFxLowestHz = 0x617686f3;         // 0
inline constexpr ParamId kFxHighestHz = 0x61770fcf;        // 0: that of the input
inline constexpr ParamId kFxKeepsLeadIn =
    0x2b7d7ecf;  // 0: constant samples at the beginning are left out

// --- features ---
inline constexpr ParamId kFxBandClass = 0x2b7d51f4;     // 1; see FxWarpSelector
inline constexpr ParamId kFxLongMemory = 0x2b7d5638;    // 1
inline constexpr ParamId kFxOutputMask = 0x2b7d7e03;    // 0: what the model needs
inline constexpr ParamId kFxFeatureStage = 0x33acf7f6;  // 1; see OutputWishes
inline constexpr ParamId kFxKeepsSamples = 0x761d1b39;  // 0; 1: in each frame of features

// --- the model's network: see NetworkOptions. Whoever runs it gets them passed ---
inline constexpr ParamId kFxFrameStep = 0x8dcee508;  // 2 frames
inline constexpr ParamId kFxBatches = 0x8dcee661;    // 1: scores several frames together
inline constexpr ParamId kFxAdaptiveStep =
    0x8dcee743;  // 1: only every second step while little changes
inline constexpr ParamId kFxStepThreshold = 0x8dcee822;  // from which change on; -1: the usual one

// --- utterances ---
inline constexpr ParamId kFxContinuous = 0x6e648860;  // 0; 1: listens on after an utterance
// 0; 1: an utterance goes on when the search in it has ended, until the front end or the audio ends
// it.
inline constexpr ParamId kFxIgnoresEndOfSearch = 0x5c50cd9c;

// 0 both. The first one lets hosts fetch the audio of an utterance, the second one borrow it.
inline constexpr ParamId ZR_FX_PARAM_ENABLEFETCHPCMAUDIO = 0x6b239240;
inline constexpr ParamId ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM = 0x4d965ff2;

}  // namespace tessal
