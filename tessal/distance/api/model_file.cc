/*
 * Opens a file by path and hands it to the model loader as a stream of four callbacks over the C
 * library's file functions. The open file is the user pointer that the callbacks cast back.
 */
#include "tessal/distance/api/model_file.h"

#include <cstdio>

#include "tessal/platform/error.h"
#include "tessal/platform/system.h"
#include "tessal/tessal.h"

namespace tessal {
namespace {

std::FILE* File(void* user) noexcept { return static_cast<std::FILE*>(user); }

// The result counts whole items, not bytes; fewer than asked for means the end of the file or an
// error.
std::size_t DistComp_FileRead(void* buffer, std::size_t itemSize, std::size_t itemCount,
                              void* user) {
  return std::fread(buffer, itemSize, itemCount, File(user));
}

int DistComp_FileSeek(void* user, std::int64_t offset, int origin) {
  // Origins 0, 1 and 2 index this table, since the C standard leaves the values of the constants
  // open.
  constexpr int kOrigins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
  if (origin < 0 || origin > 2) return -1;
  return SeekFile(File(user), offset, kOrigins[origin]);
}

int DistComp_FileError(void* user) { return std::ferror(File(user)); }
int DistComp_FileClose(void* user) { return std::fclose(File(user)); }

}  // namespace

Ref<AcMod> LoadModelFile(const char* path, MemoryResource* resource) {
  if (path == nullptr) {
    throw Error(ErrorKind::Arg, DISTANCE_COMPUTATION_NO_MODEL, "No model was named");
  }
  std::FILE* const file = std::fopen(path, "rb");
  if (file == nullptr) {
    throw Error(ErrorKind::Resource, DISTANCE_COMPUTATION_NO_FILE, "Can't open the model file");
  }
  // From here on the model's stream owns the file, also when it fails.
  return AcMod::FromStream(
      {DistComp_FileRead, DistComp_FileSeek, DistComp_FileError, DistComp_FileClose}, file,
      resource);
}

}  // namespace tessal
