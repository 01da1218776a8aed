// What modules remember from one session to the next.
//
// Every module that learns writes one record. A record begins at a multiple of 4 bytes:
//
//   u32 tag      says which kind of module wrote it
//   u32 module   its number; not looked at when it is read
//   u32 version
//   the module's own fields
#pragma once

#include <cstdint>

#include "tessal/platform/bytes.h"

namespace tessal {

struct ModuleStateKind {
  std::uint32_t tag;
  std::uint32_t version;
};

inline void WriteStateHeader(ByteWriter& out, ModuleStateKind kind, std::uint8_t module) {
  out.AlignTo(4);
  out.U32(kind.tag);
  out.U32(module);
  out.U32(kind.version);
}

// Returns the version, one for the module to judge. Fails for a record of another kind.
inline std::uint32_t ReadStateVersion(ByteReader& in, std::uint32_t tag) {
  in.AlignTo(4);
  in.Check(in.U32() == tag);
  in.Skip(sizeof(std::uint32_t));
  return in.U32();
}

// Fails also for another version.
inline void ReadStateHeader(ByteReader& in, ModuleStateKind kind) {
  in.Check(ReadStateVersion(in, kind.tag) == kind.version);
}

}  // namespace tessal
