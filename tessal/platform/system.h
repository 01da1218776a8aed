// What differs between the systems on which the engine runs.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

namespace tessal {

// A new readable and writable region of `size` bytes, a multiple of the page size; null when there
// is none. Its bytes are 0.
void* SystemAllocate(std::size_t size) noexcept;

// Gives back [base, base + size), which one or several neighbouring calls of SystemAllocate
// returned. False when the system refuses.
bool SystemRelease(void* base, std::size_t size) noexcept;

// As fseek, for files of any size on every system.
int SeekFile(std::FILE* file, std::int64_t offset, int origin) noexcept;

// While it lives, a Windows console takes what the program prints for UTF-8. Others always do.
class Utf8Console {
 public:
  Utf8Console() noexcept;
  ~Utf8Console();
  Utf8Console(const Utf8Console&) = delete;
  Utf8Console& operator=(const Utf8Console&) = delete;

 private:
  [[maybe_unused]] std::uint32_t before_ = 0;  // its code page
};

// Bits of SimdSupport().
inline constexpr std::uint32_t kSimdSse = 0x2;   // 128-bit vectors, up to SSE4.1
inline constexpr std::uint32_t kSimdAvx2 = 0x4;  // 256-bit vectors and fused multiply-add
inline constexpr std::uint32_t kSimdVnni = 0x8;  // AVX-512 with BW, VL and VNNI

// The vector instructions that this machine has, asked once. Other processors than x86 have none of
// these.
std::uint32_t SimdSupport() noexcept;

}  // namespace tessal
