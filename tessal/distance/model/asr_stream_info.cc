/*
 * Chooses the class that describes a stream by the stream's type. One constant table pairs types
 * with maker functions of a common signature, and both the creation and the check for support
 * search it, so they agree on the known types. Type 0 is dealt with before the search and gets a
 * plain description.
 */
#include "tessal/distance/model/asr_stream_info.h"

#include <algorithm>

#include "tessal/distance/frontend/config_sections.h"
#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/distance/model/ac_mod_stream_info.h"
#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/distance/model/speaker_profile.h"
#include "tessal/distance/utterance/audio_type.h"

namespace tessal {
namespace {

template <class Info>
Ref<StreamInfo> Make(BlockStreamReader stream, MemoryResource* resource) {
  // The first `resource` is where MakeRef puts the object, the second goes to its constructor.
  return MakeRef<Info>(resource, std::move(stream), resource);
}

struct KnownType {
  StreamType type;
  Ref<StreamInfo> (*make)(BlockStreamReader stream, MemoryResource* resource);
};
constexpr KnownType kKnownTypes[] = {
    {BINBLOCKACMOD_STREAMTYPE, Make<AcModStreamInfo>},
    {kTreeCtxStream, Make<TreeCtxStreamInfo>},
    {kLexTreeCtxStream, Make<LexTreeCtxStreamInfo>},
    {kWrappedLexTreeCtxStream, Make<LexTreeCtxStreamInfo>},
    {BINBLOCKSPEAKERPROFILE_STREAMTYPE, Make<SpeakerProfileStreamInfo>},
    {BINBLOCKSPELLTREE_STREAMTYPE, Make<SpellTreeStreamInfo>},
    {kListCtxStream, Make<FstCtxStreamInfo>},
    {kLayeredFstCtxStream, Make<FstCtxStreamInfo>},
    {kSmallLayeredFstCtxStream, Make<FstCtxStreamInfo>},
    {kCbMatcherCtxStream, Make<FstCtxStreamInfo>},
    {BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE, Make<FstCtxStreamInfo>},
    {BINBLOCKFXNN_STREAMTYPE, Make<FxNNStreamInfo>},
    {BINBLOCKTABLECONTEXT_TYPE, Make<TableStreamInfo>},
    {kAudioTypeStream, Make<AudioTypeStreamInfo>},
};

const KnownType* Find(StreamType type) noexcept {
  const auto found = std::ranges::find(kKnownTypes, type, &KnownType::type);
  // The iterators of an array are pointers, so the hit can be returned as it is.
  return found == std::end(kKnownTypes) ? nullptr : found;
}

}  // namespace

void SpellTreeStreamInfo::AddParams(ParamDB& params) const {
  // A spelling tree keeps its parameters in a section with an id of its own.
  LoadParams(stream(), kSpellTreeParamsSection, params);
}

std::uint32_t FxNNStreamInfo::GetNbrSections() const {
  const auto has = [this](SectionId id) { return std::uint32_t{stream().HasSection(id)}; };
  // Each section found adds one to a fixed 1, so the result is 1 to 7. The two network sections
  // are joined with |, so they add one even when both are there.
  return 1 + has(kLdaSection) + has(kWarpSelectorSection) + has(kFmmiSection) +
         has(kCodebookSection) + (has(kNetworkWithInputSection) | has(kNeuralNetSection)) +
         has(kNetworkInputSection);
}

Ref<StreamInfo> AsrStreamInfoFactory::CreateStreamInfo(BlockStreamReader stream) const {
  if (stream.Type() == 0) return Make<StreamInfo>(std::move(stream), resource_);
  // The type has to be read before the stream is moved into the description.
  const KnownType* known = Find(stream.Type());
  if (known == nullptr) throw ArgError("Unknown stream type for asr component.");
  return known->make(std::move(stream), resource_);
}

bool AsrStreamInfoFactory::IsSupportedType(StreamType type) noexcept {
  return Find(type) != nullptr;
}

}  // namespace tessal
