/*
 * Runs the life of a scoring handle: it is built in the host's memory or in a heap of its own,
 * loads a model or refers to a shared one, and attaches it to a proxy that computes scores.
 * Vectors wait in slots under a kind and an index. SetFeature fills a free slot, ComputeScores
 * passes its vector to the proxy and frees the slot, and FillScores reads the proxy's current row,
 * so the calls belong in this order. Vectors for network models go through a ring of frames on
 * their way.
 */
#include "tessal/distance/api/distance_computation.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "tessal/distance/api/model_file.h"
#include "tessal/distance/api/share_record.h"

using namespace tessal;

namespace {

constexpr std::uint32_t kLastFrameKind = 2;
constexpr std::uint32_t kLastFrameIndex = 1000;
constexpr std::uint32_t kRecordedFrameKind = 1;

constexpr std::uint32_t kNetworkFrames = 100;

// A path may be shorter than the magic number, so no byte is read behind one that differs.
bool IsShareRecord(const void* model) noexcept {
  if (model == nullptr) return false;
  const auto* const bytes = static_cast<const unsigned char*>(model);
  for (int i = 0; i < 4; ++i) {
    // Byte i is compared with bits 8i to 8i + 7, so the record begins with the lowest byte of the
    // magic number.
    if (bytes[i] != (ACMOD_SHARE_MAGIC >> (8 * i) & 0xFF)) return false;
  }
  return true;
}

Ref<AcMod> OpenModel(const void* model, MemoryResource* resource) {
  if (!IsShareRecord(model)) return LoadModelFile(static_cast<const char*>(model), resource);
  AcMod* const shared = static_cast<const AcModShareRecord*>(model)->model;
  if (shared == nullptr) throw ArgError("A share record without a model");
  return Ref<AcMod>(shared);
}

}  // namespace

DistanceComputation* DistanceComputation::Create(const Request& request,
                                                 const OOCAllocator* allocator) {
  HostMemory memory(allocator);
  void* const block = memory.allocate(sizeof(DistanceComputation), alignof(DistanceComputation));
  try {
    // When the constructor throws, the language destroys the members that were finished but leaves
    // the block, which the handler gives back.
    return new (block) DistanceComputation(request, allocator);
  } catch (...) {
    memory.deallocate(block, sizeof(DistanceComputation), alignof(DistanceComputation));
    throw;
  }
}

DistanceComputation* DistanceComputation::CreateOnHeap(const Request& request,
                                                       const PrivateHeapConfig& config) {
  OwnedHeap heap = DistComp_CreateHeap(config);
  void* const block = heap->Malloc(sizeof(OOCAllocator));
  if (block == nullptr) throw ResourceError();
  // The handle goes on using this allocator, so it lies in the heap and lives as long as the heap
  // does.
  const auto* const allocator = new (block) OOCAllocator(AllocatorOn(heap.get()));
  // If this throws, the local `heap` still owns everything, and its end takes the allocator record
  // along.
  DistanceComputation* const handle = Create(request, allocator);
  handle->heap_ = std::move(heap);
  return handle;
}

// Members are initialised in the order of their declaration, which matters here: the model is
// loaded with memory_, the size of a network frame comes from the model's header, and the proxy
// gets the address of networkFrames_.
DistanceComputation::DistanceComputation(const Request& request, const OOCAllocator* allocator)
    : memory_(allocator),
      featureBytes_(request.featureBytes),
      reserved_(request.reserved),
      firstState_(request.firstState),
      sharedModel_(IsShareRecord(request.model)),
      model_(OpenModel(request.model, &memory_)),
      networkFrames_(BytesOfFeatures(), &memory_),
      proxy_(false, IsNetworkModel() ? &networkFrames_ : nullptr, &memory_) {
  if (featureBytes_ < BytesOfFeatures()) throw ArgError("Feature vectors too short for the model");
  proxy_.SetParam(DISTCALCPROXY_PARAM_WINDOW, 1);  // one frame at a time
  proxy_.AttachAcMod(model_, model_->GetHeader().ModelType());
  // Hosts use a frame index again for other features: recorded scores would be those of the old.
  proxy_.SetScoreReplay(0);

  // Buffers are taken now, so that SetFeature only has to copy.
  for (FeatureSlot& slot : slots_) slot.features = Buffer(&memory_, featureBytes_);
  if (IsNetworkModel()) {
    while (networkFrames_.size() < kNetworkFrames) networkFrames_.Append();
  }
  // Close ends the use under the same condition. As the last step of the constructor, it can't be
  // left open by a later failure.
  if (!sharedModel_) proxy_.BeginUse();
}

bool DistanceComputation::IsNetworkModel() const noexcept {
  return model_->GetHeader().IsNetwork();
}

// Calculators read featureDim components from the start of a vector; its last byte is a flag, and
// there must be one. Network models may have larger components, and keep the flag apart from them.
std::uint32_t DistanceComputation::BytesOfFeatures() const noexcept {
  const AcModHeader& header = model_->GetHeader();
  if (IsNetworkModel()) return header.featureDim * header.nnElementSize + 1;
  // At least one byte, even for a dimension of 0, because ComputeScores reads the last byte of the
  // vector.
  return std::max(header.featureDim, 1u);
}

void DistanceComputation::Close(DistanceComputation* handle) {
  // The owner calls Delete on return and also while an exception from EndUse passes through.
  const std::unique_ptr<DistanceComputation, decltype(&Delete)> owner(handle, Delete);
  if (!handle->sharedModel_) handle->proxy_.EndUse();
}

// The handle may lie in its own heap, which therefore goes last.
void DistanceComputation::Delete(DistanceComputation* handle) noexcept {
  // Moved out first, so that destroying the handle doesn't destroy the heap under it. Locals die
  // in reverse order: `memory` before `heap`.
  const OwnedHeap heap = std::move(handle->heap_);
  HostMemory memory = handle->memory_;
  handle->~DistanceComputation();
  memory.deallocate(handle, sizeof(DistanceComputation), alignof(DistanceComputation));
}

DistanceComputation::FeatureSlot* DistanceComputation::FindSlot(std::uint32_t frameKind,
                                                                std::uint32_t frameIndex) noexcept {
  // Serves two searches: a real key finds a waiting vector, kFree twice finds an empty place. The
  // frontmost match is taken.
  const auto found = std::find_if(slots_.begin(), slots_.end(), [&](const FeatureSlot& slot) {
    return slot.frameKind == frameKind && slot.frameIndex == frameIndex;
  });
  return found == slots_.end() ? nullptr : &*found;
}

void DistanceComputation::SetFeature(std::uint32_t frameKind, std::uint32_t frameIndex,
                                     const void* features) {
  if (frameKind > kLastFrameKind || frameIndex > kLastFrameIndex) return;
  FeatureSlot* const slot = FindSlot(kFree, kFree);
  if (slot == nullptr) throw InternalError(DISTANCE_COMPUTATION_NO_PLACE);
  slot->frameKind = frameKind;
  slot->frameIndex = frameIndex;
  // Copies as many bytes as were announced at creation, so the host must pass that many each time.
  std::memcpy(slot->features.data(), features, featureBytes_);
}

void DistanceComputation::SetFeatureMatrix(std::span<const std::uint16_t> factors) {
  proxy_.GetScoreCallbacks().SetFeatureMatrix(factors);
}

void DistanceComputation::ComputeScores(std::uint32_t frameKind, std::uint32_t frameIndex) {
  FeatureSlot* const slot = FindSlot(frameKind, frameIndex);
  // The key kFree would match an empty slot, so it is refused even when something was found.
  if (slot == nullptr || frameKind == kFree) throw InternalError(DISTANCE_COMPUTATION_NO_FEATURES);

  const std::span<const std::byte> features = slot->features.bytes();
  const auto* const vector = reinterpret_cast<const std::uint8_t*>(features.data());
  FrameFeatures frame;
  frame.vectors = {&vector, 1};
  frame.frameIndex = frameIndex;
  frame.flags = frameKind == kRecordedFrameKind ? kFrameRecording : 0;
  frame.noAdapt = features.back() != std::byte{0};
  if (IsNetworkModel()) frame = PassToNetwork(*slot, frame);

  ScoreSource& source = proxy_.GetScoreCallbacks();
  source.SetFrameFeatures(frame);
  // Freed only once the frame is set: if SetFrameFeatures throws, the vector keeps its place. Only
  // the key is cleared; the bytes stay until SetFeature uses the slot again.
  slot->frameKind = slot->frameIndex = kFree;
  nextNetworkFrame_ = (nextNetworkFrame_ + 1) % kNetworkFrames;

  const Score* const row = source.FetchFrameScores().currentRow;
  for (std::uint32_t state = firstState_; state < source.GetStateCount(); ++state) {
    if (row[state] == SCORE_NOT_COMPUTED) source.ComputeStateScore(state);
  }
}

// A network's calculator takes its input from a frame array and remembers scores by frame index. A
// host may use an index again, so frames are numbered here, in the order in which they are scored;
// at each new round the calculator forgets.
FrameFeatures DistanceComputation::PassToNetwork(const FeatureSlot& slot, FrameFeatures frame) {
  frame.frameIndex = nextNetworkFrame_;
  if (frame.frameIndex == 0) frame.flags = kFrameRecording | kFrameRestart;
  // Copies the size of a frame item, not featureBytes_, since the host's vectors may be longer
  // than the model needs.
  std::memcpy(networkFrames_.ItemN(frame.frameIndex), slot.features.data(),
              networkFrames_.itemSize());
  return frame;
}

void DistanceComputation::FillScores(Score* scores) const {
  const ScoreSource& source = proxy_.GetScoreCallbacks();
  const Score* const row = source.FetchFrameScores().currentRow;
  for (std::uint32_t state = firstState_; state < source.GetStateCount(); ++state) {
    // Scores that the host has already entered stay. The array is indexed by state from 0, even if
    // firstState_ is larger.
    if (scores[state] == SCORE_NOT_COMPUTED) scores[state] = row[state];
  }
}
