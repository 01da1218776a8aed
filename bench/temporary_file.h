// Streams that lie in a file, as those of hosts do.
#pragma once

#include <cstddef>
#include <cstdio>
#include <stdexcept>
#include <vector>

#include "file_callbacks.h"

namespace tessal {

inline Ref<RandomReader> OpenTemporaryFile(const std::vector<std::byte>& bytes) {
  std::FILE* const file = std::tmpfile();
  if (file == nullptr || std::fwrite(bytes.data(), 1, bytes.size(), file) != bytes.size()) {
    throw std::runtime_error("Can't write a temporary file");
  }
  return OpenCallbackReader(kFileCallbacks, file, std::pmr::new_delete_resource());
}

}  // namespace tessal
