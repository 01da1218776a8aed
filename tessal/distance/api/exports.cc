// The border of the engine: behind it failures are exceptions, before it they are codes.
#include <utility>

#include "tessal/distance/api/distance_computation.h"
#include "tessal/platform/error.h"
#include "tessal/tessal.h"

namespace {

using tessal::CodeOf;
using tessal::ErrorKind;

// The host sees the codes of the public header, the engine throws by ErrorKind. These checks stop
// the build as soon as the two disagree.
static_assert(CodeOf(ErrorKind::Arg) == TESSAL_ERROR_ARG);
static_assert(CodeOf(ErrorKind::Callback) == TESSAL_ERROR_CALLBACK);
static_assert(CodeOf(ErrorKind::Data) == TESSAL_ERROR_DATA);
static_assert(CodeOf(ErrorKind::Inconsistent) == TESSAL_ERROR_INCONSISTENT);
static_assert(CodeOf(ErrorKind::Internal) == TESSAL_ERROR_INTERNAL);
static_assert(CodeOf(ErrorKind::Limit) == TESSAL_ERROR_LIMIT);
static_assert(CodeOf(ErrorKind::NotSupported) == TESSAL_ERROR_NOT_SUPPORTED);
static_assert(CodeOf(ErrorKind::Resource) == TESSAL_ERROR_RESOURCE);
static_assert(CodeOf(ErrorKind::State) == TESSAL_ERROR_STATE);
static_assert(CodeOf(ErrorKind::Version) == TESSAL_ERROR_VERSION);

// Gives 0 if the operation returns and otherwise the code of the exception being handled. As the
// function is noexcept, no exception can reach a host written in C.
template <class Operation>
std::uint32_t CodeFrom(Operation&& operation) noexcept {
  try {
    std::forward<Operation>(operation)();
    return 0;
  } catch (...) {
    return tessal::CodeOfCurrentException();
  }
}

}  // namespace

// The handle is assigned only after Create has returned, so on failure the host's variable keeps
// its old value.
std::uint32_t distance_computation_create1(const void* model, OOCAllocator* allocator,
                                           std::uint64_t featureBytes, std::uint64_t reserved,
                                           std::uint16_t firstState, DistanceComputation** handle) {
  return CodeFrom([&] {
    *handle = DistanceComputation::Create({model, featureBytes, reserved, firstState}, allocator);
  });
}

// Here the handle brings its own heap, which starts in the host's block if there is one. The
// callbacks for system memory stay null, as a host can't set them through this function.
std::uint32_t distance_computation_create2(const void* model, std::uint64_t featureBytes,
                                           std::uint64_t reserved, std::uint16_t firstState,
                                           void* memBase, std::uint64_t memSize,
                                           DistanceComputation** handle) {
  return CodeFrom([&] {
    *handle = DistanceComputation::CreateOnHeap({model, featureBytes, reserved, firstState},
                                                {memBase, memSize, nullptr, nullptr});
  });
}

std::uint32_t distance_computation_setfeature(DistanceComputation* handle, std::uint32_t frameKind,
                                              std::uint32_t frameIndex, const void* features) {
  return CodeFrom([&] { handle->SetFeature(frameKind, frameIndex, features); });
}

std::uint32_t distance_computation_setfeaturematrix(DistanceComputation* handle,
                                                    const std::uint16_t* values,
                                                    std::uint32_t count) {
  // Without values the count is ignored and an empty span is passed on.
  return CodeFrom([&] { handle->SetFeatureMatrix({values, values == nullptr ? 0 : count}); });
}

std::uint32_t distance_computation_computescores(DistanceComputation* handle,
                                                 std::uint32_t frameKind, std::uint32_t frameIndex,
                                                 std::uint64_t reservedA, std::uint64_t reservedB) {
  // Answers with success before touching the handle, so a waiting vector keeps its slot and can
  // still be scored later.
  if (reservedA != 0 || reservedB != 0) return 0;
  return CodeFrom([&] { handle->ComputeScores(frameKind, frameIndex); });
}

std::uint32_t distance_computation_fillscores(DistanceComputation* handle, std::uint16_t* scores,
                                              std::uint32_t* status) {
  // The status is written after the scores. If filling fails, it keeps its old value and only the
  // returned code tells.
  return CodeFrom([&] {
    handle->FillScores(scores);
    *status = 0;
  });
}

// The handle is gone afterwards even if the code isn't 0, so it must not be closed a second time.
std::uint32_t distance_computation_close(DistanceComputation* handle) {
  return CodeFrom([&] { DistanceComputation::Close(handle); });
}
