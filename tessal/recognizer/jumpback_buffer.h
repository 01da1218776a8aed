// Holds the latest frames back until something shows that they are wanted, and hands them on then:
// so a consumer that starts late still hears what came just before.
//
// The trigger is confirmed speech or, if the buffer was made so, that it is full. When the audio
// ends before, nobody wants them.
//
// It is for hosts that join a chain themselves. In a SingleThreadRec nobody is late: its gate keeps
// the frames that it holds back.
#pragma once

#include <optional>
#include <utility>

#include "tessal/audio/chain_block.h"
#include "tessal/platform/config.h"
#include "tessal/recognizer/frame_ring.h"

namespace tessal {

inline constexpr std::uint32_t JBSTATE_IDLE = 0x336de77e;
inline constexpr std::uint32_t JBSTATE_CONSUMER = 0x336de7a3;
inline constexpr std::uint32_t JBSTATE_OPEN = 0x336de7ba;
inline constexpr std::uint32_t JBSTATE_READY = 0x336de7cd;
inline constexpr std::uint32_t JBSTATE_RUNNING = 0x336de7ef;

inline constexpr ParamId JB_PARAM_DURATION = 0x2b8bbec2;  // ms

class JumpbackBuffer final : public ChainBlock, public ConfigObject {
 public:
  // `replaysWhenFull`: a full buffer is a trigger, too.
  explicit JumpbackBuffer(bool replaysWhenFull = false);

  // --- AudioConsumer ---
  void SetAudioType(const AudioType& type) override;
  void Start() override;
  void Stop() override;
  void SetFrameOffset(std::uint32_t frames) override;
  void Notify(Notice notice, std::uint32_t value) override;
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override;
  void PassParam(ParamId id, ParamValue value) override;

  std::uint32_t GetState() const noexcept override;

 private:
  enum class Mode { Holding, Replaying, Passing };

  PushResult Push(std::span<const std::byte> frame) override;
  const AudioType* BorrowOutputType() const noexcept override {
    return type_.HasFormat() ? &type_ : nullptr;
  }
  void CheckCanModifyParam(ParamId) const override { CheckNotRunning(); }
  void OnParamSet(ParamId) override { Resize(); }

  void Resize();
  void BeginHolding() noexcept;
  void Hold(std::span<const std::byte> frame);
  void TellEnd();

  const bool replaysWhenFull_;
  AudioType type_;
  FrameRing ring_;  // by the numbers of the stream

  Mode mode_ = Mode::Holding;
  std::uint32_t nbrPushed_ = 0;
  bool isConfirmed_ = false;
  bool wantsMore_ = false;  // the consumer
  std::optional<std::pair<Notice, std::uint32_t>> end_;
};

}  // namespace tessal
