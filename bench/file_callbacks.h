// A std::FILE as the engine reads a host's file.
#pragma once

#include <cstdio>

#include "tessal/platform/block_stream.h"

namespace tessal {

// `user` must be an open std::FILE*. Reading returns the number of whole items, which may be short
// at the end; the other three return 0 on success. After closing, the pointer is dead.
inline constexpr StreamCallbacks kFileCallbacks = {
    [](void* to, std::size_t size, std::size_t count, void* user) {
      return std::fread(to, size, count, static_cast<std::FILE*>(user));
    },
    [](void* user, std::int64_t offset, int origin) {
      return std::fseek(static_cast<std::FILE*>(user), static_cast<long>(offset), origin);
    },
    [](void* user) { return std::ferror(static_cast<std::FILE*>(user)); },
    [](void* user) { return std::fclose(static_cast<std::FILE*>(user)); }};

}  // namespace tessal
