#include "tessal/platform/system.h"

#ifdef _WIN32
#include <windows.h>
#else
#include <sys/mman.h>
#endif

namespace tessal {

#ifdef _WIN32

void* SystemAllocate(std::size_t size) noexcept {
  return VirtualAlloc(nullptr, size, MEM_COMMIT | MEM_RESERVE, PAGE_READWRITE);
}

// Neighbouring regions may have been joined by the caller, but the system takes them back only one
// by one, each from its own start.
bool SystemRelease(void* base, std::size_t size) noexcept {
  auto* at = static_cast<char*>(base);
  char* const end = at + size;
  while (at < end) {
    MEMORY_BASIC_INFORMATION info;
    if (VirtualQuery(at, &info, sizeof info) == 0) return false;
    if (info.BaseAddress != at || info.AllocationBase != at || info.State != MEM_COMMIT ||
        info.RegionSize > static_cast<std::size_t>(end - at)) {
      return false;
    }
    if (VirtualFree(at, 0, MEM_RELEASE) == 0) return false;
    at += info.RegionSize;
  }
  return true;
}

int SeekFile(std::FILE* file, std::int64_t offset, int origin) noexcept {
  return _fseeki64(file, offset, origin);
}

Utf8Console::Utf8Console() noexcept : before_(GetConsoleOutputCP()) { SetConsoleOutputCP(CP_UTF8); }
Utf8Console::~Utf8Console() { SetConsoleOutputCP(before_); }

#else

void* SystemAllocate(std::size_t size) noexcept {
  void* const base =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return base == MAP_FAILED ? nullptr : base;
}

bool SystemRelease(void* base, std::size_t size) noexcept { return munmap(base, size) == 0; }

int SeekFile(std::FILE* file, std::int64_t offset, int origin) noexcept {
  static_assert(sizeof(off_t) == sizeof offset);
  return fseeko(file, offset, origin);
}

Utf8Console::Utf8Console() noexcept = default;
Utf8Console::~Utf8Console() = default;

#endif

std::uint32_t SimdSupport() noexcept {
  static const std::uint32_t support = [] {
    std::uint32_t bits = 0;
#if defined(__x86_64__)
    __builtin_cpu_init();
    if (__builtin_cpu_supports("sse4.1")) bits |= kSimdSse;
    if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma")) bits |= kSimdAvx2;
    if (__builtin_cpu_supports("avx512vnni") && __builtin_cpu_supports("avx512vl") &&
        __builtin_cpu_supports("avx512bw")) {
      bits |= kSimdVnni;
    }
#endif
    return bits;
  }();
  return support;
}

}  // namespace tessal
