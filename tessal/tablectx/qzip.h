// Short codes for lists of numbers.
//
// Most lists ascend, and what matters is how far each number is from the one before. These
// differences are stored as Rice codes: the low bits as they are, the others counted in unary. With
// the right number of low bits, a row among n takes little more than log2(n) bits, here about 12
// for each row of a word in a large table. Any numbers in any order survive, only less briefly.
//
//   list   = count order:1 low:5 code*
//   count  = z zeros, a one, and z more bits: the number of elements, with its top bit taken away
//   order  = 0: the numbers ascend, and a code is a difference
//            1: they don't; a difference is taken modulo 2^32 and stored as 2 d, or as -2 d - 1
//               when it is negative
//   low    = how many low bits a code has
//   code   = q zeros, a one, and the low bits; or, where q would be 24 or more, 24 zeros and the
//            difference in 32 bits
//
// The first difference is taken from 0. So 3, 4, 9 is
//
//   0 1 1   0   1 0 0 0 0   0 1 1   1 1   0 0 1 1      (each field's lowest bit first)
//
// An empty list takes no bits: a reader must know from elsewhere that there is none.
#pragma once

#include <cstdint>
#include <span>

#include "tessal/tablectx/bits.h"

namespace tessal::qzip {

// No list of `count` elements takes more bytes.
constexpr std::uint64_t MaxSize(std::uint32_t count) noexcept {
  return 9 + 7 * std::uint64_t{count};
}

// Appends `values` to `to`.
void Compress(std::span<const std::uint32_t> values, BitWriter& to);

// How many elements the list has that begins where the reader stands: never 0, nor more than there
// are bits. Takes a copy of the reader, so that this one stays in front of the list.
std::uint32_t GetNrCompressedElements(BitReader from);

// Reads a list into `to` and stands behind it. REQUIRES: `to` has as many elements as the list.
void Decompress(BitReader& from, std::span<std::uint32_t> to);

}  // namespace tessal::qzip
