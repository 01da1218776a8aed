/*
 * Decides from the statistics of a walk which encoding can hold an FST, and creates the packer or
 * decoder for an encoding by its number. The choice comes first when packing, since a packer needs
 * a definite encoding, while a decoder takes the number from the stored form. The byte codes share
 * one packer class and are told apart by the description handed to it; the plain encoding has
 * classes of its own.
 */
#include "tessal/fst/packed/encodings.h"

#include <algorithm>

#include "tessal/fst/packed/byte_code_decoder.h"
#include "tessal/fst/packed/byte_code_packer.h"
#include "tessal/fst/packed/dummy.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

// Without arcs, or without final states, the largest is below the smallest and isn't 0.
bool AreZero(Weight least, Weight most) { return least == 0 && most == 0; }

// These are 65536 values, just as many as 16 bits tell apart: 65534 would have the same low bits
// as -2. Every byte code but GENERIC needs this.
bool HasShortInputs(const FSTPacked3Stats& stats) {
  return stats.kindVersion == kKindVersion && stats.minInput >= -2 && stats.maxInput <= 65533;
}

bool AcceptsCnc(const FSTPacked3Stats& stats) {
  return HasShortInputs(stats) && AreZero(stats.minWeight, stats.maxWeight) &&
         AreZero(stats.minFinalWeight, stats.maxFinalWeight);
}

bool AcceptsVde(const FSTPacked3Stats& stats) {
  return HasShortInputs(stats) && stats.hasOneWeight &&
         AreZero(stats.minFinalWeight, stats.maxFinalWeight);
}

bool AcceptsSlm(const FSTPacked3Stats& stats) {
  constexpr Weight kLimit = 16383;
  return HasShortInputs(stats) && std::min(stats.minWeight, stats.minFinalWeight) >= -kLimit &&
         std::max(stats.maxWeight, stats.maxFinalWeight) <= kLimit;
}

// An SLM record stores a weight as its difference from the one before, or refers to a table that
// holds inputs up to 32767. So a difference that is too large needs such an input.
bool HoldsAllSlmArcs(const FSTPacked3Stats& stats) {
  // Zero is always part of the range: weights 5 to 7 give a step of 7, not 2. From -16383 to 16383
  // it is 32766, too much unless the inputs end at 32767. The 64 bits keep the subtraction from
  // overflowing.
  const std::int64_t largestStep =
      std::int64_t{std::max(stats.maxWeight, 0)} - std::min(stats.minWeight, 0);
  return stats.maxInput <= 32767 || largestStep <= 16383;
}

FSTPackedFormat ChooseAutomatically(const FSTPacked3Stats& stats) {
  // Only GENERIC records count further.
  if (stats.maxBranchFactor < 0x3FFFF) {
    // The order matters, since the conditions overlap: an FST whose weights are all 0 passes the
    // test for SLM as well, and the first match wins.
    if (AcceptsCnc(stats)) return FSTPackedFormat::Cnc;
    if (AcceptsVde(stats)) return FSTPackedFormat::Vde;
    if (AcceptsSlm(stats) && HoldsAllSlmArcs(stats)) return FSTPackedFormat::Slm;
  }
  if (stats.kindVersion == kKindVersion) return FSTPackedFormat::Generic;
  throw DataError("Cannot encode FST - no matching format found");
}

}  // namespace

// A named encoding is never swapped for another: it is taken, or DataError is thrown. The branch
// factor and the steps between weights count only in the automatic choice.
FSTPackedFormat ChoosePackedFormat(std::uint32_t options, const FSTPacked3Stats& stats) {
  const auto format = static_cast<FSTPackedFormat>(options & kPackedFormatMask);
  const auto require = [](bool condition, const char* message) {
    if (!condition) throw DataError(message);
  };
  switch (format) {
    case FSTPackedFormat::Automatic:
      return ChooseAutomatically(stats);
    case FSTPackedFormat::Dummy:
      return format;
    case FSTPackedFormat::Cnc:
      require(AcceptsCnc(stats), "Cannot encode FST in format CNC");
      return format;
    case FSTPackedFormat::Slm:
      require(AcceptsSlm(stats), "Cannot encode FST in format SLM");
      return format;
    case FSTPackedFormat::Generic:
      require(stats.kindVersion == kKindVersion, "Cannot encode FST in format GENERIC");
      return format;
    case FSTPackedFormat::Vde:
      require(AcceptsVde(stats), "Cannot encode FST in format VDE");
      return format;
  }
  // Reached only by a number that no case names, as the switch has no default.
  throw InternalError(0x7DE65117);
}

std::unique_ptr<FSTPacker> MakePacker(FSTPackedFormat format, FSTPackedOutput& output) {
  switch (format) {
    case FSTPackedFormat::Dummy:
      return std::make_unique<FSTPackerDummy>(output);
    case FSTPackedFormat::Cnc:
      return std::make_unique<FSTByteCodePacker>(kPackedCnc, output);
    case FSTPackedFormat::Slm:
      return std::make_unique<FSTByteCodePacker>(kPackedSlm, output);
    case FSTPackedFormat::Generic:
      return std::make_unique<FSTByteCodePacker>(kPackedGeneric, output);
    case FSTPackedFormat::Vde:
      return std::make_unique<FSTByteCodePacker>(kPackedVde, output);
    default:
      // Automatic ends here, too, so ChoosePackedFormat must have replaced it by a definite
      // encoding before.
      throw InternalError(0x7DE65118);
  }
}

std::unique_ptr<FSTPackedDecoder> MakePackedDecoder(std::uint32_t format,
                                                    const FSTPackedSections& sections) {
  switch (static_cast<FSTPackedFormat>(format)) {
    case FSTPackedFormat::Dummy:
      return std::make_unique<FSTPackedDummyDecoder>(sections);
    default:
      // All other numbers go there, even Automatic, so turning away the unknown ones is left to
      // that function.
      return MakeByteCodeDecoder(static_cast<FSTPackedFormat>(format), sections);
  }
}

}  // namespace tessal::fst
