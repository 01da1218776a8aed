// From features as a front end gives them to those that an acoustic model was trained with.
//
//   frame -> parts -> chosen cepstrum -> derivatives -> normaliser -+-> LDA -> FMMI ------------+
//              |                                                    |                           |
//              |                                                    +-> network -> LDA -> FMMI -+
//              v                                                                                |
//   frame <- choice <---------------------------------------------------------------------------+
//
// The parts of a frame say where to enter this way; what lies before has been done, what lies
// behind is done here. Other parts are passed on or tell the normaliser which frames count.
//
//   Configure  SetInput  Start  (Append  Run*)*  MarkEnded  Run*  Stop
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/fxnet/graph/back_end_wiring.h"
#include "tessal/fxnet/graph/fx_config_data.h"
#include "tessal/fxnet/modules/fx_byte_streams.h"
#include "tessal/fxnet/modules/fx_concat.h"
#include "tessal/fxnet/modules/fx_deltas.h"
#include "tessal/fxnet/modules/fx_demux.h"
#include "tessal/fxnet/modules/fx_linear_transform.h"
#include "tessal/fxnet/modules/fx_mean_var_normaliser.h"
#include "tessal/fxnet/modules/fx_neural_net.h"
#include "tessal/fxnet/modules/fx_posterior_offset_transform.h"
#include "tessal/fxnet/modules/fx_selector.h"

namespace tessal {

class BackEndGraph {
 public:
  // How far the features of the input have come on the way, as this model wants it.
  enum class Stage : std::uint8_t {
    Cepstra,  // for several layouts of the bands
    Cepstrum,
    Deltas,
    Normalised,
    Network,  // has seen them; only for models with one
    Transformed,
    Posteriors,  // all is done
  };
  // A part that the model wants beside the features, or its network inside them: from slot 19
  // or 20.
  enum class Extra : std::uint8_t { None, First, Second };
  struct Input {
    std::vector<FxComponent> components;  // of a frame, in order
    Stage stage = Stage::Deltas;
    Extra extra = Extra::None;
    bool isExtraPutOut = false;
  };
  // The parts of a frame that comes out, in order.
  enum class Part : std::uint8_t { Extra, Features, SpeechFlag, Samples };
  struct Output {
    Part part;
    std::uint16_t count;  // of elements
    std::uint16_t elementBytes;
    bool operator==(const Output&) const = default;
  };

  // DataError for tables that don't fit.
  BackEndGraph(FxRate rate, const FxConfigData& data);

  // What the model asks of features. DataError, and nothing changes, when it can't be done.
  // REQUIRES: the model has the rate of the graph; no utterance.
  void Configure(Ref<const FxNNDescriptor> model);
  void ReleaseModel();
  // ArgError, and nothing changes, for parts of the wrong sizes. REQUIRES: a model; no utterance.
  std::vector<Output> SetInput(const Input& input);
  std::uint32_t GetInputBytes() const noexcept { return demux_.GetInputSize(0); }
  std::uint32_t GetOutputBytes() const noexcept { return concat_.GetOutputSize(0); }

  void SetUsesLongMemory(bool isLong) { normaliser_.SetUsesLongMemory(isLong); }
  void SetNetworkOptions(const NetworkOptions& options) { network_.SetOptions(options); }

  // --- an utterance ---
  void Start();
  // Frames count from this number on, not from 0. Before the first one.
  void SetFrameOffset(std::uint32_t frame) noexcept { firstFrame_ = frame; }
  // Nothing comes out for this frame and those behind it.
  void EndBefore(std::uint32_t frame) noexcept;
  // The speech so far doesn't stand.
  void Withdraw();
  void Stop();

  // Whether the same utterance should be heard again: its beginning was normalised before enough
  // was known of the speaker.
  bool WantsSecondPass() const noexcept;
  // All frames come again. The normaliser learns nothing from them until EndSecondPass.
  void StartSecondPass();
  void EndSecondPass() noexcept { normaliser_.Unfreeze(); }
  // Another speaker.
  void ForgetSpeaker() { normaliser_.Forget(); }

  // Room for the next frame, to be written before Run.
  std::byte* Append() { return queues_[back_end::kInput].Append(); }
  void MarkEnded() { queues_[back_end::kInput].MarkEnded(); }
  // One pass. Returns whether it did anything. When memory runs out it throws, and then refuses to
  // run until Stop.
  bool Run();
  // The next frame; null: none. Good until the next call of anything.
  const std::byte* Pull();
  bool HasEnded() const { return queues_[back_end::kOutput].HasEnded(0); }

  // --- sessions ---
  void SaveState(ByteWriter& out) const;
  // DataError, and nothing changes, when it is damaged; VersionError for an unknown version.
  // Without data all is forgotten.
  void LoadState(std::span<const std::byte> data, StreamVersion version);
  static constexpr StreamVersion kStateVersion = 0x40200;

 private:
  using enum back_end::Module;
  using enum back_end::Queue;
  static constexpr std::size_t kNbrModules = kConcat + 1;

  void Apply(const FxNNDescriptor* model);
  void ApplyInput(const Input& input);
  void ChooseModules(const Input& input);
  bool Uses(std::uint8_t module) const noexcept;
  void AttachModules(const Input& input);
  void ChooseProducers(Extra extra) noexcept;
  void ChooseOutputs(const Input& input);
  std::uint8_t FeatureQueue() const noexcept;
  void Restart() noexcept;

  FxDemux demux_;
  FxSelector selector_;
  FxDeltas deltas_;
  FxMeanVarNormaliser normaliser_;
  FxLinearTransform transform_;
  FxPosteriorOffsetTransform posteriors_;
  FxFlag signFlag_;
  FxHysteresis hysteresis_;
  FxFlag nonZeroFlag_;
  FxDelayAlign delayAlign_;
  FxNeuralNet network_;
  FxLinearTransform networkTransform_;
  FxPosteriorOffsetTransform networkPosteriors_;
  FxConcat concat_;
  FxModule* modules_[kNbrModules];
  FxQueues queues_;

  Ref<const FxNNDescriptor> model_;
  Input input_;
  std::vector<std::uint8_t> active_;  // modules, in the order in which they run
  std::vector<Output> outputs_;
  std::uint32_t firstFrame_ = 0;
  bool isRunning_ = false;
  bool hasFailed_ = false;
};

}  // namespace tessal
