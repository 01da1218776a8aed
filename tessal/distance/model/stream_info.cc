/*
 * Lists the dependency sections of a stored stream, writes the stream again with at most one
 * section exchanged, and loads parameters from a section. Archive asks FetchChangedSection, which
 * derived descriptions can override, for the new section and copies the others in their stored
 * order.
 */
#include "tessal/distance/model/stream_info.h"

#include "tessal/platform/bytes.h"

namespace tessal {

std::pmr::vector<StreamInfo::StoredDependency> StreamInfo::FetchDependencies() const {
  std::pmr::vector<StoredDependency> dependencies(resource_);
  // Ends at the first index that has no dependency section, so a stream without any gives an empty
  // vector.
  for (std::uint32_t i = 0; const auto section = stream_.OpenSection(kDependencySection, i); i++) {
    ByteReader in(section->bytes(), "Invalid dependency");
    const StreamType type = in.U32();
    const auto identity = in.Bytes(in.remaining());
    dependencies.push_back({type, std::pmr::string(reinterpret_cast<const char*>(identity.data()),
                                                   identity.size(), resource_)});
  }
  return dependencies;
}

void StreamInfo::Archive(OutputStream& out) {
  std::optional<ChangedSection> changed = FetchChangedSection();
  BlockStreamWriter writer(out, resource_, stream_.Type(), stream_.Version());
  const auto writeChanged = [&] {
    writer.WriteSection(changed->id, changed->version, changed->bytes.bytes());
    changed.reset();
  };
  for (std::uint32_t i = 0; i < stream_.NbrSections(); i++) {
    const SectionId id = stream_.GetSectionId(i);
    if (changed && changed->id == id) {
      writeChanged();
      continue;
    }
    const Section section = stream_.OpenSectionAt(i);
    writer.WriteSection(id, section.version(), section.bytes());
  }
  // Still set when no stored section had its id; it then becomes the last section.
  if (changed) writeChanged();
  writer.Close();
}

void ConfigStreamInfo::LoadParams(const BlockStreamReader& stream, SectionId id, ParamDB& params) {
  const auto section = stream.FetchSection(id, 0, 0x10000);
  if (section) params.LoadAllParamsFromBinaryBuffer(section->bytes());
}

}  // namespace tessal
