/* Tessal: acoustic scores from an acoustic model, for hosts written in C or C++.
 *
 * A host opens a handle over a model, stores the feature vector of a frame under a key (frame kind
 * and frame index), has the frame scored and copies the scores out:
 *
 *     DistanceComputation* handle;
 *     distance_computation_create2("model.bin", featureBytes, 0, 0, NULL, 0, &handle);
 *     distance_computation_setfeature(handle, 1, frame, features);
 *     distance_computation_computescores(handle, 1, frame, 0, 0);
 *     for (s = 0; s < 32768; s++) scores[s] = 0x7FFF;           (what is to be filled in)
 *     distance_computation_fillscores(handle, scores, &status);
 *     distance_computation_close(handle);
 *
 * A score is an unsigned 16-bit value for one acoustic state; lower is better, 0 to 1020. The first
 * states of a model stand for groups of the others. Their scores may lie outside this range, also
 * below 0: read them as signed.
 *
 * Every function returns 0 for success, else one of the codes below or a larger one. A handle is
 * used by one thread at a time; several threads may use a handle each.
 */
#ifndef TESSAL_TESSAL_H_
#define TESSAL_TESSAL_H_

#include <stddef.h>
#include <stdint.h>

#if defined(_WIN32) && defined(TESSAL_BUILD)
#define TESSAL_API __declspec(dllexport)
#elif defined(TESSAL_BUILD)
#define TESSAL_API __attribute__((visibility("default")))
#else
#define TESSAL_API
#endif

#ifdef __cplusplus
extern "C" {
#endif

typedef struct DistanceComputation DistanceComputation;

/* The memory functions of a host. Each gets `user` as its first argument. Blocks are aligned as
 * those of the C library are, or to 8 bytes at least. malloc, calloc and realloc return NULL when
 * there is no memory; realloc then leaves the block as it was. free accepts NULL. */
typedef struct OOCAllocator {
  void* (*malloc)(void* user, size_t size);
  void* (*calloc)(void* user, size_t count, size_t size);
  void* (*realloc)(void* user, void* block, size_t size);
  void (*free)(void* user, void* block);
  void* user;
} OOCAllocator;

/* Codes of the create functions. */
#define DISTANCE_COMPUTATION_NO_FILE 1u    /* the model file can't be opened */
#define DISTANCE_COMPUTATION_NO_HEAP 1u    /* create2: no memory, or memSize is too small */
#define DISTANCE_COMPUTATION_NO_MODEL 2u   /* no model was named */
#define DISTANCE_COMPUTATION_BAD_MEMORY 3u /* create2: memBase without memSize, or the reverse */

/* Codes of setfeature and computescores. */
#define DISTANCE_COMPUTATION_NO_PLACE 0x7de650e0u    /* five vectors wait already */
#define DISTANCE_COMPUTATION_NO_FEATURES 0x7de650e2u /* no vector waits under this key */

/* Codes that tell the kind of a failure; others name the place in the engine. */
#define TESSAL_ERROR_ARG 0x10000u           /* what was passed does not fit, as featureBytes */
#define TESSAL_ERROR_CALLBACK 0x10001u      /* the model file can't be read */
#define TESSAL_ERROR_DATA 0x10002u          /* not a model, or a damaged one */
#define TESSAL_ERROR_INCONSISTENT 0x10003u  /* stored objects that don't belong together */
#define TESSAL_ERROR_INTERNAL 0x10004u      /* a fault of the engine */
#define TESSAL_ERROR_LIMIT 0x10005u         /* more than the engine can take */
#define TESSAL_ERROR_NOT_SUPPORTED 0x10006u /* a model that can't be scored */
#define TESSAL_ERROR_RESOURCE 0x10007u      /* out of memory */
#define TESSAL_ERROR_STATE 0x10008u         /* not possible while others use the model */
#define TESSAL_ERROR_VERSION 0x10009u       /* a model of another version */

/* Opens a handle whose memory all comes from `allocator`, which must outlive it.
 *
 * model: the path of a model file, as fopen() takes it. Components of the engine pass a record that
 *     shares a model; it is told by its first four bytes, DA CE FE CA. A host whose paths come from
 *     outside begins them with a folder, such as "./", so that none can be taken for a record.
 * featureBytes: the size of one feature vector, not less than the model needs. When the last byte
 *     of a vector is not 0, the engine must not adapt to the frame.
 * reserved: kept and never read.
 * firstState: scores of states below it are neither computed nor copied.
 * handle: written only on success. */
TESSAL_API uint32_t distance_computation_create1(const void* model, OOCAllocator* allocator,
                                                 uint64_t featureBytes, uint64_t reserved,
                                                 uint16_t firstState, DistanceComputation** handle);

/* As distance_computation_create1, on a private heap: inside the block memBase of memSize bytes,
 * which must outlive the handle, or, when they are NULL and 0, on memory of its own. A heap whose
 * block is full goes on with memory of the system. */
TESSAL_API uint32_t distance_computation_create2(const void* model, uint64_t featureBytes,
                                                 uint64_t reserved, uint16_t firstState,
                                                 void* memBase, uint64_t memSize,
                                                 DistanceComputation** handle);

/* Stores one feature vector of featureBytes bytes under (frameKind 0 to 2, frameIndex 0 to 1000);
 * other keys are ignored. Up to five vectors wait at a time.
 *
 * Only frames of kind 1 teach the engine something about the speaker. Frames that follow each other
 * should have indexes that do: some models score faster, and then a little differently, what
 * continues the frame before. */
TESSAL_API uint32_t distance_computation_setfeature(DistanceComputation* handle, uint32_t frameKind,
                                                    uint32_t frameIndex, const void* features);

/* Gives the factors (16384 = 1.0) by which features are multiplied before they are scored, in
 * place of those of the model's speaker profile. The first call needs a factor for each feature in
 * each of the profile's sets; later ones may replace only the first `count`. NULL: the profile's
 * again. */
TESSAL_API uint32_t distance_computation_setfeaturematrix(DistanceComputation* handle,
                                                          const uint16_t* values, uint32_t count);

/* Scores the vector stored under the key and gives its place free. The reserved arguments must be
 * 0: otherwise nothing is done. */
TESSAL_API uint32_t distance_computation_computescores(DistanceComputation* handle,
                                                       uint32_t frameKind, uint32_t frameIndex,
                                                       uint64_t reservedA, uint64_t reservedB);

/* Replaces every entry of `scores` (scores[s] for state s, from firstState on) that holds 0x7FFF by
 * the score of the frame computed last. *status becomes 0.
 *
 * There must be an entry for every state of the model, and nothing tells how many it has:
 * DISTANCE_COMPUTATION_MAX_STATES entries are enough for any model. */
#define DISTANCE_COMPUTATION_MAX_STATES 32768
TESSAL_API uint32_t distance_computation_fillscores(DistanceComputation* handle, uint16_t* scores,
                                                    uint32_t* status);

/* Ends the handle and gives all its memory back. The handle is gone, whatever is returned. */
TESSAL_API uint32_t distance_computation_close(DistanceComputation* handle);

#ifdef __cplusplus
}
#endif

#endif /* TESSAL_TESSAL_H_ */
