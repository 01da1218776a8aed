// What a model says to the front end, read from sections that front_end_builder.h has written.
#pragma once

#include "tessal/authoring/front_end_builder.h"
#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/platform/block_stream.h"

namespace tessal::testing {

inline Ref<const FxNNDescriptor> ReadModelSections(const authoring::FrontEndSpec& spec) {
  MemoryResource* const memory = std::pmr::get_default_resource();
  MemoryOutputStream out;
  BlockStreamWriter writer(out, memory, BINBLOCKFXNN_STREAMTYPE, 0x10000);
  for (const authoring::BuiltSection& section : authoring::BuildFrontEndSections(spec)) {
    writer.WriteSection(section.id, section.version, section.bytes);
  }
  writer.Close();
  const BlockStreamReader stream(OpenMemoryReader(out.bytes(), memory), memory);
  return FxNNSections::FromStream(stream, memory)->FetchDescriptor();
}

}  // namespace tessal::testing
