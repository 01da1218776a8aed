// The parameters of a front end.
#pragma once

#include "platform/param_db.h"

namespace tessal {

// --- the begin and the end of speech: see EndpointSettings ---
inline constexpr ParamId kFxEndpointing = 0x2b7cebf1;  // 0: speech begins with the first frame
inline constexpr ParamId kFxEndSilenceMs = 0x2b7d5131;
inline constexpr ParamId kFxPauseMs = 0x2b7d4f1a;
inline constexpr ParamId kFxLongestSpeechMs = 0x2b7d5004;
inline constexpr ParamId kFxSensitivity = 0x2b7cf34a;
inline constexpr ParamId kFxOnsetMs = 0x2b7cfd00;
inline constexpr ParamId kFxLevelFloor = 0x2b7cfbb1;
inline constexpr ParamId kFxUsesNetworkDetector = 0xba665d50;

// --- signal ---
inline constexpr ParamId kFxGain = 0x2b7d045f;  // 0: hosts aren't asked for another one
inline constexpr ParamId kFxGainIsLoose = 0x2b7cffc2;
inline constexpr ParamId kFxRisingBands = 0x2b7da2bd;
inline constexpr ParamId kFxSuppressesNoise = 0x44ec763e;
inline constexpr ParamId kFxLowestHz = 0x617686f3;
inline constexpr ParamId kFxHighestHz = 0x61770fcf;  // 0: that of the input
inline constexpr ParamId kFxKeepsLeadIn = 0x2b7d7ecf;

// --- features ---
inline constexpr ParamId kFxBandClass = 0x2b7d51f4;  // see FxWarpSelector
inline constexpr ParamId kFxLongMemory = 0x2b7d5638;
inline constexpr ParamId kFxOutputMask = 0x2b7d7e03;    // 0: what the model needs
inline constexpr ParamId kFxFeatureStage = 0x33acf7f6;  // 1, 2: the back end does more
inline constexpr ParamId kFxKeepsSamples = 0x761d1b39;  // in each frame of features
inline constexpr ParamId kFxFrameStep = 0x8dcee508;     // of the model's network; as the next three
inline constexpr ParamId kFxBatches = 0x8dcee661;
inline constexpr ParamId kFxAdaptiveStep = 0x8dcee743;
inline constexpr ParamId kFxStepThreshold = 0x8dcee822;

// --- utterances ---
inline constexpr ParamId kFxContinuous = 0x6e648860;  // listens on after an utterance
inline constexpr ParamId kFxConsumerDecides = 0x5c50cd9c;
inline constexpr ParamId kFxStage = 0x95bbd629;  // only passed on

inline constexpr ParamId ZR_FX_PARAM_ENABLEFETCHPCMAUDIO = 0x6b239240;
inline constexpr ParamId ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM = 0x4d965ff2;

}  // namespace tessal
