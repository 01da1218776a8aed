// What stands behind a handle of the C interface: an acoustic model, the calculator that fits it,
// and five places where feature vectors wait for their scores.
//
// The functions here throw; exports.cc turns that into codes. What they do for the host is
// described in tessal/tessal.h.
#pragma once

#include <array>
#include <cstdint>

#include "tessal/distance/api/handle_heap.h"
#include "tessal/distance/api/host_memory.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/scoring/dist_calc_proxy.h"
#include "tessal/distance/utterance/frame_array.h"
#include "tessal/platform/error.h"
#include "tessal/tessal.h"

// In the global namespace, since the host's header declares it.
struct DistanceComputation {
 public:
  // The arguments that both create functions share.
  struct Request {
    const void* model;  // an AcModShareRecord or a path
    std::uint64_t featureBytes;
    std::uint64_t reserved;
    std::uint16_t firstState;
  };

  // Failing leaves nothing behind.
  static DistanceComputation* Create(const Request& request, const OOCAllocator* allocator);
  static DistanceComputation* CreateOnHeap(const Request& request,
                                           const tessal::PrivateHeapConfig& config);
  // Releases everything, whatever happens; then throws what went wrong.
  static void Close(DistanceComputation* handle);

  void SetFeature(std::uint32_t frameKind, std::uint32_t frameIndex, const void* features);
  void SetFeatureMatrix(std::span<const std::uint16_t> factors);
  void ComputeScores(std::uint32_t frameKind, std::uint32_t frameIndex);
  void FillScores(tessal::Score* scores) const;

 private:
  struct FeatureSlot {
    std::uint32_t frameKind = kFree;
    std::uint32_t frameIndex = kFree;
    tessal::Buffer features;
  };
  static constexpr std::uint32_t kFree = 0xFFFFFFFF;

  DistanceComputation(const Request& request, const OOCAllocator* allocator);
  static void Delete(DistanceComputation* handle) noexcept;

  bool IsNetworkModel() const noexcept;
  // What the model needs of a vector.
  std::uint32_t BytesOfFeatures() const noexcept;
  FeatureSlot* FindSlot(std::uint32_t frameKind, std::uint32_t frameIndex) noexcept;
  tessal::FrameFeatures PassToNetwork(const FeatureSlot& slot, tessal::FrameFeatures frame);

  tessal::HostMemory memory_;
  tessal::OwnedHeap heap_;  // only when made by CreateOnHeap
  std::uint64_t featureBytes_;
  [[maybe_unused]] std::uint64_t reserved_;  // kept for the host, never read
  std::uint16_t firstState_;
  bool sharedModel_;
  tessal::Ref<tessal::AcMod> model_;

  // Calculators of network models read their input here.
  tessal::FrameArray networkFrames_;
  std::uint32_t nextNetworkFrame_ = 0;

  tessal::DistCalcProxy proxy_;
  std::array<FeatureSlot, 5> slots_;
};
