// Stands between a user of acoustic scores and the calculator that fits his model.
//
// It keeps the settings that a user may give before the model is known, makes the calculator when a
// model is attached, and passes calls on to it. Users then score through the ScoreSource.
#pragma once

#include <cstdint>
#include <span>

#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/scoring/dist_calc.h"
#include "tessal/distance/scoring/dist_calc_factory.h"
#include "tessal/distance/utterance/frame_array.h"
#include "tessal/platform/memory.h"
#include "tessal/platform/param_db.h"

namespace tessal {

// Parameters that are stored and can be set at any time.
inline constexpr std::uint8_t DISTCALCPROXY_PARAM_UNITOFFSET = 23;  // 0 to 100; sets 50 minus it
inline constexpr std::uint8_t DISTCALCPROXY_PARAM_LIMIT = 25;   // 0 to 15000: the change detector's
inline constexpr std::uint8_t DISTCALCPROXY_PARAM_WINDOW = 28;  // frames; 0: as many as fit
// Parameters that go to the attached calculator, if any, and are not stored.
inline constexpr std::uint8_t DISTCALCPROXY_PARAM_FRAMESTEP = 29;
inline constexpr std::uint8_t DISTCALCPROXY_PARAM_REPEATFACTOR = 30;
inline constexpr std::uint8_t DISTCALCPROXY_PARAM_NETWORKBATCHING = 31;
// Parameters that can be read from the attached calculator.
inline constexpr std::uint8_t DISTCALCPROXY_PARAM_CURRENTUNITOFFSET = 22;
inline constexpr std::uint8_t DISTCALCPROXY_PARAM_CURRENTLIMIT = 24;
inline constexpr std::uint8_t DISTCALCPROXY_PARAM_SPEAKERTRANSFORM = 27;

constexpr bool ParameterCheck_AtMost100(ParamValue value) { return value <= 100; }
constexpr bool ParameterCheck_AtMost15000(ParamValue value) { return value <= 15000; }

// The state in which a proxy without a model refuses what needs one (StateError).
inline constexpr std::uint32_t DISTCALCPROXY_STATE_DETACHED = 0;

class DistCalcProxy {
 public:
  // `forceLimit` asks for the detector's other limit, which DISTCALCPROXY_PARAM_LIMIT replaces at
  // once.
  // `frames`, if not null, holds the input frames of network models and must outlive the proxy.
  DistCalcProxy(bool forceLimit, const FrameArray* frames, MemoryResource* resource);

  // Makes the calculator for a model. When it fails, the proxy stays as it was; a model that was
  // attached before is replaced.
  void AttachAcMod(Ref<AcMod> model, std::uint32_t type = kTypeOfHeader);
  void DetachAcMod() noexcept { calculator_ = nullptr; }

  // A refused value changes neither the proxy nor the calculator.
  void SetParam(std::uint8_t id, ParamValue value);
  ParamValue GetParam(std::uint8_t id) const;

  // --- all below: a StateError without a model ---

  // Good until the model is detached or another one attached.
  ScoreSource& GetScoreCallbacks() const { return Calculator(); }

  void BeginUse() { Calculator().BeginUse(); }
  void EndUse() { Calculator().EndUse(); }

  void SetScoreReplay(ParamValue value) {
    Calculator().SetParam(DISTCALC_PARAM_SCOREREPLAY, value);
  }
  void SetMeanAdaptation(ParamValue value) {
    Calculator().SetParam(DISTCALC_PARAM_MEANADAPTATION, value);
  }
  void SetSpeakerTransform(ParamValue value) {
    Calculator().SetParam(DISTCALC_PARAM_SPEAKERTRANSFORM, value);
  }

  // The calculator's state as bytes that the user keeps.
  std::size_t GetStateSize() const { return Calculator().GetStateSize(); }
  void SaveState(std::span<std::byte> state) const { Calculator().SaveState(state); }
  void RestoreState(std::span<const std::byte> state) { Calculator().RestoreState(state); }

 private:
  DistCalc& Calculator() const;

  MemoryResource* resource_;
  bool forceLimit_;
  const FrameArray* frames_;
  ParamDB params_;
  Owned<DistCalc> calculator_;
};

}  // namespace tessal
