// The JSON form of an n-best result. It is also how such results are stored, so keys, their order
// and how tags nest stay as they are:
//
//   root        _resultType "NBest", _isSpeech, _isInGrammar,
//               __FxBOSFrameIndx, __FxEOSFrameIndx, __contrastMapScale, _hypotheses [...],
//               and for each list of frame scores __...ScoresStartFrame and __...Scores [...]
//   hypothesis  _grammarName, _startRule, _conf, _score, _beginTimeMs, _endTimeMs, _lmScore,
//               __beginTimeFrames, __endTimeFrames, __minLongWordConf, _items [...]
//   word        _type "terminal", _orthography, _conf, _score, _beginTimeMs, _endTimeMs,
//               _userID.hi32, _userID.lo32, __beginTimeFrames, __endTimeFrames, __lmScore,
//               __states [...], __units [...]
//   tag         _type "tag", _name, _conf, _score, _beginTimeMs, _endTimeMs,
//               _userID.hi32, _userID.lo32, _items [...]
//
// Keys with two underscores are of use within the engine only. Those of the root are there when the
// context asks for them (ZR_CTX_PRIVPARAM_RESULTFLAGS, ZR_CTX_PRIVPARAM_FRAMESCORES), the others
// when the caller does.
#pragma once

#include "tessal/platform/param_db.h"
#include "tessal/result/json/number_field.h"
#include "tessal/result/json/tree.h"
#include "tessal/result/n_best_result.h"

namespace tessal {

// Of ZR_CTX_PRIVPARAM_FRAMESCORES, ORed.
inline constexpr ParamValue kShowSilenceScores = 1;
inline constexpr ParamValue kShowGarbageScores = 2;
inline constexpr ParamValue kShowAnySpeechScores = 4;
// Of ZR_CTX_PRIVPARAM_RESULTFLAGS, ORed.
inline constexpr ParamValue kShowFxFrames = 1;
inline constexpr ParamValue kShowContrastMapScale = 2;

// The keys of the frame scores, and the parameter value that shows them.
struct FrameScoresKeys {
  std::uint32_t listId;
  ParamValue flag;
  std::string_view scores;
  std::string_view startFrame;
};
inline constexpr FrameScoresKeys kFrameScoresKeys[] = {
    {RESULT_FRAMESCORES_SILENCE, kShowSilenceScores, "__silenceScores",
     "__silenceScoresStartFrame"},
    {RESULT_FRAMESCORES_ANYSPEECH, kShowAnySpeechScores, "__anySpeechScores",
     "__anySpeechScoresStartFrame"},
    {RESULT_FRAMESCORES_GARBAGE, kShowGarbageScores, "__garbageScores",
     "__garbageScoresStartFrame"},
};

// The numbers of hypotheses and items, in the order of the text.
inline constexpr NumberField<NBestHypothesis> kNBestHypothesisNumbers[] = {
    {"_conf", &NBestHypothesis::conf},
    {"_score", &NBestHypothesis::score},
    {"_beginTimeMs", &NBestHypothesis::beginTimeMs},
    {"_endTimeMs", &NBestHypothesis::endTimeMs},
    {"_lmScore", &NBestHypothesis::lmScore}};
inline constexpr NumberField<NBestHypothesis> kInternalNBestHypothesisNumbers[] = {
    {"__beginTimeFrames", &NBestHypothesis::beginFrame},
    {"__endTimeFrames", &NBestHypothesis::endFrame},
    {"__minLongWordConf", &NBestHypothesis::minLongWordConf}};

inline constexpr NumberField<NBestItem> kNBestItemNumbers[] = {
    {"_conf", &NBestItem::conf},
    {"_score", &NBestItem::score},
    {"_beginTimeMs", &NBestItem::beginTimeMs},
    {"_endTimeMs", &NBestItem::endTimeMs}};
inline constexpr NumberField<NBestItem> kInternalNBestItemNumbers[] = {
    {"__beginTimeFrames", &NBestItem::beginFrame},
    {"__endTimeFrames", &NBestItem::endFrame},
    {"__lmScore", &NBestItem::lmScore}};

// The tree points into the result, and tells what that says while it is read.
JSONObject MakeNBestTree(const NBestResult& result, bool withInternalKeys);

}  // namespace tessal
