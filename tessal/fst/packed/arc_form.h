// What the first byte of an arc that refers to no table says about its fields, as numbers to
// compute with: see byte_code_packer.cc for the records.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "tessal/fst/packed/byte_code.h"

namespace tessal::fst {

// The fields of an arc as one vector, in the order in which FSTArc has them.
using Lanes [[gnu::vector_size(16)]] = std::uint32_t;
using SignedLanes [[gnu::vector_size(16)]] = std::int32_t;
namespace Lane {
inline constexpr std::uint32_t kInput = 1;
inline constexpr std::uint32_t kOutput = 2;
inline constexpr std::uint32_t kWeight = 3;
}  // namespace Lane

// Each field but the target is
//
//   base + (the same field of the arc before & kept) + the number in the record
struct alignas(128) ArcForm {
  std::array<std::uint8_t, 16> places = {};  // where in the record each byte of the numbers stands
  Lanes magnitude = {};                      // the bits of the numbers that count,
  Lanes sign = {};                           // and those that say that one is negative
  Lanes kept = {};
  Lanes base = {};
  Lanes baseIfPositive = {};  // on top of `base`, for numbers above 0
  Lanes skipped = {};         // the next arc is relative to what stood there before this one
  std::uint8_t size = 0;      // of labels and weight; a short weight counts one byte
  // Which bit of the first eight bytes says that a short weight has a second byte. The mask is 0
  // when there is no such weight.
  std::uint8_t longWeightShift = 0;
  std::uint8_t longWeightMask = 0;
};

// By the lowest five bits of the first byte. Codes with short weights have as many again, for those
// of two bytes.
inline constexpr std::uint32_t kNbrArcForms = 32;

struct ArcFormContext {
  std::uint32_t outputBase;
  Weight commonWeight;
  std::uint32_t weightWidth;
};
std::vector<ArcForm> MakeArcForms(const FSTPackedByteCode& code, const ArcFormContext& context);

}  // namespace tessal::fst
