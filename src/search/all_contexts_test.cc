#include "search/all_contexts.h"

#include <gtest/gtest.h>

#include <memory_resource>

#include "distance/model/asr_stream_info.h"
#include "distance/model/ctx_stream_info.h"
#include "platform/error.h"

namespace tessal {
namespace {

// Whether a stream can be read is said without loading it, and must be true.
TEST(AllContextsTest, DescriptionsAcceptTheVersionsThatCanBeLoaded) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const CtxFactory factory = MakeCtxFactory();
  for (const StreamType type :
       {kListCtxStream, kLayeredFstCtxStream, kSmallLayeredFstCtxStream, kCbMatcherCtxStream,
        BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE, kTreeCtxStream, kLexTreeCtxStream,
        kWrappedLexTreeCtxStream, BINBLOCKTABLECONTEXT_TYPE}) {
    std::uint32_t nbrAccepted = 0;
    for (StreamVersion version = 0x10000; version != 0x30000; version += 0x80) {
      MemoryOutputStream out;
      BlockStreamWriter(out, memory, type, version).Close();
      const BlockStreamReader stream(OpenMemoryReader(out.bytes(), memory), memory);
      bool isAccepted = true;
      try {
        factory.Create(stream, nullptr);
      } catch (const VersionError&) {
        isAccepted = false;
      } catch (const Error&) {  // there is nothing in it
      }
      const auto info = AsrStreamInfoFactory(memory).CreateStreamInfo(stream);
      EXPECT_EQ(info->GetVersion().accepted, isAccepted) << std::hex << type << " " << version;
      nbrAccepted += isAccepted;
    }
    EXPECT_GT(nbrAccepted, 0u);
  }
}

}  // namespace
}  // namespace tessal
