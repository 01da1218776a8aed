// Streams that lie in a file, as those of hosts do.
#pragma once

#include <cstddef>
#include <cstdio>
#include <stdexcept>
#include <vector>

#include "platform/block_stream.h"

namespace tessal {

inline Ref<RandomReader> OpenTemporaryFile(const std::vector<std::byte>& bytes) {
  constexpr StreamCallbacks kCallbacks = {
      [](void* to, std::size_t size, std::size_t count, void* user) {
        return std::fread(to, size, count, static_cast<std::FILE*>(user));
      },
      [](void* user, std::int64_t offset, int origin) {
        return std::fseek(static_cast<std::FILE*>(user), static_cast<long>(offset), origin);
      },
      [](void* user) { return std::ferror(static_cast<std::FILE*>(user)); },
      [](void* user) { return std::fclose(static_cast<std::FILE*>(user)); }};
  std::FILE* const file = std::tmpfile();
  if (file == nullptr || std::fwrite(bytes.data(), 1, bytes.size(), file) != bytes.size()) {
    throw std::runtime_error("Can't write a temporary file");
  }
  return OpenCallbackReader(kCallbacks, file, std::pmr::new_delete_resource());
}

}  // namespace tessal
