// The stored sections, little-endian; `pad4` stands for zeros up to the next multiple of 4, counted
// from the start of the section. Codebook, warp selector and network: config_sections.cc.
//
//     configuration (0x10180410)  = samplingFrequency:u32 frameShift:u32 featureFrameBytes:u32
//         ldaIdentity:u32 extraOutput:u32 noiseMode:u32
//         featureKinds:u32                                         from version 0x10100 on
//         networkDiffers:u32 ldaDiffers:u32 fmmiDiffers:u32          from version 0x10300 on
//         0:u32                                                      from version 0x10400 on
//         largerFrameShiftAccepted:u32                               from version 0x10500 on
//     LDA matrix (0x10180300)     = rows:u16 columns:u16 firstShift:u16 secondShift:u16
//         value:i16*
//     FMMI data (0x4e6a7b18)      = valuesPerFrame:u16 nbrGaussians:u16 projections:u16
//         contextLength:u16 nbrLevels:u16 bitsPerElement:u16
//         type:u16 0:u16 n:u32 mean:u8[n] pad4     type:u16 0:u16 n:u32 precision:u8[n] pad4
//         type:u16 0:u16 n:u32 scale:u16[n] pad4   type:u16 0:u16 n:u32 constant:u32[n]
//         type:u16 0:u16 n:u32 level:i16[n] pad4   n:u32 matrices:u8[n] pad4
//         type:u16 0:u16 n:u32 timeWeight:i16[n] pad4    identity:u32
//     network input (0x531967ba)  = wideOutput:u32 valuesPerFrame:u32 leftContext:u32
//         rightContext:u32 nbrOutputs:u32 format:u32 scale:u32 n:u32 selection:u32[n]
//     network with input (0x204ab3d0), read but not written
//                                 = valuesPerFrame:u32 window:u32 nbrOutputs:u32 format:u32
//         scale:u32 wideOutput:u32 n:u32 selection:u32[n], then the network itself
//
// A configuration of 16 kHz, 160 samples, 39 bytes, feature type 1 and statistics type 1:
//
//     80 3e 00 00  a0 00 00 00  27 00 00 00  00 00 00 00  00 00 00 00  01 00 00 00
//     01 00 00 00  00 00 00 00  00 00 00 00  00 00 00 00  00 00 00 00  00 00 00 00
#include "tessal/distance/frontend/fxnn_sections.h"

#include <algorithm>

#include "tessal/platform/bytes.h"

namespace tessal {
namespace {

constexpr StreamVersion kStreamVersion = 0x10500;
constexpr StreamVersion kConfigVersion = 0x10500;
constexpr StreamVersion kFmmiVersion = 0x10100;
constexpr StreamVersion kOtherVersion = 0x10000;

constexpr const char* kDamaged = "Invalid language file";

// The bytes of a Gaussian's matrices at least, without padding between rows.
std::uint64_t BytesOfMatrices(const FmmiData& data) noexcept {
  return (std::uint64_t{data.valuesPerFrame + 1u} * data.bitsPerElement * data.projections *
              data.valuesPerFrame +
          7) /
         8;
}

// An array whose length is stored. It holds `count` times `size` values, or more.
template <class T>
std::span<const T> ReadWholeArray(ByteReader& in, std::uint64_t count, std::uint64_t size) {
  const std::uint32_t stored = in.U32();
  in.Check(count == 0 || size <= stored / count);
  const auto values = in.Array<T>(stored);
  in.AlignTo(4);
  return values;
}

// The same without what is too much.
template <class T>
std::span<const T> ReadSizedArray(ByteReader& in, std::uint64_t count, std::uint64_t size) {
  return ReadWholeArray<T>(in, count, size).first(static_cast<std::size_t>(count * size));
}

template <class T>
void WriteSizedArray(ByteWriter& out, std::span<const T> values) {
  out.U32(static_cast<std::uint32_t>(values.size()));
  out.Array(values);
  out.AlignTo(4);
}

std::uint16_t ReadHead(ByteReader& in) {
  const std::uint16_t head = in.U16();
  in.U16();
  return head;
}

void WriteHead(ByteWriter& out, std::uint16_t head) {
  out.U16(head);
  out.U16(0);
}

void WriteFmmi(const FmmiData& data, BlockStreamWriter& writer, MemoryResource* resource) {
  ByteWriter out(resource);
  for (const std::uint16_t value : {data.valuesPerFrame, data.nbrGaussians, data.projections,
                                    data.contextLength, data.nbrLevels, data.bitsPerElement}) {
    out.U16(value);
  }
  WriteHead(out, data.typeCodes[0]);
  WriteSizedArray(out, data.means);
  WriteHead(out, data.typeCodes[1]);
  WriteSizedArray(out, data.precisions);
  WriteHead(out, data.typeCodes[2]);
  WriteSizedArray(out, data.scales);
  WriteHead(out, data.typeCodes[3]);
  WriteSizedArray(out, data.constants);
  WriteHead(out, data.typeCodes[4]);
  WriteSizedArray(out, data.levels);
  WriteSizedArray(out, data.matrices);
  WriteHead(out, data.typeCodes[5]);
  WriteSizedArray(out, data.timeWeights);
  out.U32(data.identity);
  writer.WriteSection(kFmmiSection, kFmmiVersion, out.bytes());
}

void WriteLda(const LdaMatrix& lda, BlockStreamWriter& writer, MemoryResource* resource) {
  ByteWriter out(resource);
  for (const std::uint16_t value : {lda.rows, lda.columns, lda.firstShift, lda.secondShift})
    out.U16(value);
  out.Array(lda.values);
  writer.WriteSection(kLdaSection, kOtherVersion, out.bytes());
}

void WriteNetworkInput(const NetworkInputInfo& info, BlockStreamWriter& writer,
                       MemoryResource* resource) {
  ByteWriter out(resource);
  for (const std::uint32_t value :
       {info.wideOutput, info.valuesPerFrame, info.leftContext, info.rightContext, info.nbrOutputs,
        info.format, info.scale, static_cast<std::uint32_t>(info.selection.size())}) {
    out.U32(value);
  }
  out.Array(info.selection);
  writer.WriteSection(kNetworkInputSection, kOtherVersion, out.bytes());
}

void WriteConfig(const FxNNConfig& config, BlockStreamWriter& writer) {
  const std::uint32_t words[] = {config.samplingFrequency,
                                 config.frameShift,
                                 config.featureFrameBytes,
                                 config.ldaIdentity,
                                 config.extraOutput,
                                 config.noiseMode,
                                 config.featureKinds,
                                 config.networkDiffers,
                                 config.ldaDiffers,
                                 config.fmmiDiffers,
                                 0,
                                 config.largerFrameShiftAccepted};
  writer.WriteSection(kFrontEndConfigSection, kConfigVersion, std::as_bytes(std::span(words)));
}

// What tells two sections of a kind apart; 0 for a missing one.
template <class T>
std::uint32_t IdentityOf(const Ref<const T>& section) noexcept {
  return section ? section->identity : 0;
}
std::uint32_t IdentityOf(const Ref<const NeuralNetSection>& section) noexcept {
  return section ? section->net.info().identity : 0;
}

}  // namespace

LdaMatrix::LdaMatrix(Buffer section) : section_(std::move(section)) {
  ByteReader in(section_.bytes(), kDamaged);
  rows = in.U16();
  columns = in.U16();
  firstShift = in.U16();
  secondShift = in.U16();
  values = in.Array<std::int16_t>(std::uint64_t{rows} * columns);
}

FmmiData::FmmiData(Section section) : section_(std::move(section)) {
  const StreamVersion version = section_.version();
  if (version != 0x10000 && version != kFmmiVersion) throw VersionError(kFmmiVersion, version);
  ByteReader in(section_.bytes(), kDamaged);
  for (std::uint16_t* value : {&valuesPerFrame, &nbrGaussians, &projections, &contextLength,
                               &nbrLevels, &bitsPerElement}) {
    *value = in.U16();
  }
  // The older version knows no such data.
  if (version == 0x10000 && nbrLevels == 4) throw VersionError(kFmmiVersion, version);
  typeCodes[0] = ReadHead(in);
  means = ReadSizedArray<std::uint8_t>(in, valuesPerFrame, nbrGaussians);
  typeCodes[1] = ReadHead(in);
  precisions = ReadSizedArray<std::uint8_t>(in, valuesPerFrame, nbrGaussians);
  typeCodes[2] = ReadHead(in);
  scales = ReadSizedArray<std::uint16_t>(in, valuesPerFrame, nbrGaussians);
  typeCodes[3] = ReadHead(in);
  constants = ReadSizedArray<std::uint32_t>(in, 1, nbrGaussians);
  typeCodes[4] = ReadHead(in);
  levels = ReadSizedArray<std::int16_t>(in, valuesPerFrame, nbrLevels);
  matrices = ReadWholeArray<std::uint8_t>(in, nbrGaussians, BytesOfMatrices(*this));
  typeCodes[5] = ReadHead(in);
  timeWeights =
      ReadSizedArray<std::int16_t>(in, valuesPerFrame, std::uint64_t{projections} * contextLength);
  identity = in.U32();
}

// Reads the sections of a stream, in the order in which failures are reported.
class FxNNLoader {
 public:
  FxNNLoader(const BlockStreamReader& stream, MemoryResource* resource)
      : stream_(stream), source_(stream), resource_(resource) {}

  FxNNConfig Load() {
    FxNNConfig config;
    LoadConfig(config);
    if (auto section = stream_.FetchSection(kLdaSection, 0, kOtherVersion)) {
      config.lda = MakeRef<LdaMatrix>(resource_, std::move(*section));
    } else {
      config.ldaIdentity = 0;
    }
    if (stream_.HasSection(kWarpSelectorSection)) {
      config.warpSelector =
          ReadSection<WarpSelectorSection>(source_, kWarpSelectorSection, 0, resource_);
    }
    if (stream_.HasSection(kFmmiSection)) {
      config.fmmi =
          MakeRef<FmmiData>(resource_, source_.FetchSection(kFmmiSection, 0, kFmmiVersion));
    }
    if (stream_.HasSection(kCodebookSection)) {
      config.codebook = ReadSection<CodebookSection>(source_, kCodebookSection, 0, resource_);
    }
    if (stream_.HasSection(kNetworkWithInputSection)) {
      LoadNetworkWithInput(config);
    } else if (stream_.HasSection(kNetworkInputSection)) {
      LoadNetworkInput(config);
      if (!stream_.HasSection(kNeuralNetSection)) throw InternalError(0x264c2e1a);
      config.network = ReadSection<NeuralNetSection>(source_, kNeuralNetSection, 0, resource_);
    }
    return config;
  }

 private:
  void LoadConfig(FxNNConfig& config) const {
    struct Layout {
      StreamVersion version;
      std::size_t size;
      std::uint32_t tooShort;  // the error's id
    };
    static constexpr Layout kLayouts[] = {{0x10000, 24, 0x7de6511e}, {0x10100, 28, 0x7de6511f},
                                          {0x10200, 28, 0x7de6511f}, {0x10300, 40, 0x7de65120},
                                          {0x10400, 44, 0x7de65121}, {0x10500, 48, 0xb86f5325}};
    const auto section = stream_.OpenSection(kFrontEndConfigSection, 0);
    if (!section) throw DataError(kDamaged);
    const StreamVersion version = section->version();
    const auto layout = std::ranges::find(kLayouts, version, &Layout::version);
    if (layout == std::end(kLayouts)) throw VersionError(kConfigVersion, version);
    if (section->size() == 0) throw InternalError(0x7de6511c);
    if (section->size() < layout->size) throw InternalError(layout->tooShort);

    ByteReader in(section->bytes(), kDamaged);
    config.samplingFrequency = in.U32();
    in.Check(config.samplingFrequency != 0);
    config.frameShift = in.U32();
    config.featureFrameBytes = in.U32();
    config.ldaIdentity = in.U32();
    config.extraOutput = in.U32();
    if (version <= 0x10100) {
      if (config.extraOutput >= 2) throw InternalError(0x83c23480);
    } else if (config.extraOutput > 3) {
      throw InternalError(0x83c234eb);
    }
    config.noiseMode = in.U32();
    config.featureKinds = version >= 0x10100 ? in.U32() : kPlainFeatures;
    if (version >= 0x10300) {
      config.networkDiffers = in.U32();
      config.ldaDiffers = in.U32();
      config.fmmiDiffers = in.U32();
    }
    if (version >= 0x10500) {
      in.U32();
      config.largerFrameShiftAccepted = in.U32();
    }
  }

  void LoadNetworkInput(FxNNConfig& config) const {
    auto section = stream_.FetchSection(kNetworkInputSection, 0, kOtherVersion);
    if (section->empty()) return;
    Ref<NetworkInputInfo> info = MakeRef<NetworkInputInfo>(resource_);
    info->storage = std::move(*section);
    ByteReader in(info->storage.bytes(), kDamaged);
    info->wideOutput = in.U32();
    info->valuesPerFrame = in.U32();
    info->leftContext = in.U32();
    info->rightContext = in.U32();
    info->nbrOutputs = in.U32();
    info->format = in.U32();
    info->scale = in.U32();
    info->selection = in.Array<std::uint32_t>(in.U32());
    config.networkInput = info;
  }

  void LoadNetworkWithInput(FxNNConfig& config) const {
    const Section section = source_.FetchSection(kNetworkWithInputSection, 0, kOtherVersion);
    ByteReader in(section.bytes(), kDamaged);
    Ref<NetworkInputInfo> info = MakeRef<NetworkInputInfo>(resource_);
    info->valuesPerFrame = in.U32();
    const std::uint32_t window = in.U32();
    in.Check(window != 0);
    info->leftContext = info->rightContext = (window - 1) / 2;
    info->nbrOutputs = in.U32();
    info->format = in.U32();
    info->scale = in.U32();
    info->wideOutput = in.U32();
    const auto selection = in.Array<std::uint32_t>(in.U32());
    info->storage = Buffer::CopyOf(resource_, std::as_bytes(selection));
    info->selection = info->storage.as<const std::uint32_t>();
    config.networkInput = info;
    config.network = MakeRef<NeuralNetSection>(
        resource_,
        Section(Buffer::CopyOf(resource_, in.Bytes(in.remaining())), NeuralNetSection::kVersion),
        resource_);
  }

  const BlockStreamReader& stream_;
  StreamSectionSource source_;
  MemoryResource* resource_;
};

Ref<FxNNSections> FxNNSections::FromStream(const BlockStreamReader& stream,
                                           MemoryResource* resource) {
  const auto load = [&] {
    try {
      return FxNNLoader(stream, resource).Load();
    } catch (const DataError&) {  // of a section that other streams hold too
      throw DataError(kDamaged);
    }
  };
  return MakeRef<FxNNSections>(resource, MakeRef<FxNNDescriptor>(resource, load()), resource);
}

Ref<FxNNSections> FxNNSections::Copy(const FxNNSections& source, MemoryResource* resource) {
  FxNNConfig config = source.BorrowDescriptor();
  return MakeRef<FxNNSections>(resource, MakeRef<FxNNDescriptor>(resource, std::move(config)),
                               resource);
}

std::uint32_t FxNNSections::GetFrameShiftMs() const noexcept {
  const std::uint32_t frequency = descriptor_->samplingFrequency;
  return (descriptor_->frameShift * 1000 + frequency / 2) / frequency;
}

void FxNNSections::SetRate(std::uint32_t samplingFrequency, std::uint32_t frameShift) {
  if (samplingFrequency == 0) throw ArgError("The sampling frequency can't be 0");
  descriptor_->samplingFrequency = samplingFrequency;
  descriptor_->frameShift = frameShift;
  descriptor_->featureFrameBytes = 2 * frameShift;
}

bool FxNNSections::Merge(const FxNNSections& other) {
  const FxNNConfig& mine = *descriptor_;
  const FxNNConfig& theirs = *other.descriptor_;
  const std::uint32_t featureKinds = mine.featureKinds | theirs.featureKinds;
  const bool isKnownType = (featureKinds >= 1 && featureKinds <= 4) || featureKinds == 6;
  if (mine.samplingFrequency != theirs.samplingFrequency || mine.noiseMode != theirs.noiseMode ||
      !isKnownType) {
    return false;
  }

  const std::uint32_t frameShift = std::min(mine.frameShift, theirs.frameShift);
  const bool isLargerShiftAccepted = mine.frameShift != theirs.frameShift ||
                                     mine.largerFrameShiftAccepted != 0 ||
                                     theirs.largerFrameShiftAccepted != 0;
  const std::uint32_t warpSelector = IdentityOf(mine.warpSelector);
  const std::uint32_t fmmi = IdentityOf(mine.fmmi);
  const std::uint32_t codebook = IdentityOf(mine.codebook);
  const std::uint32_t network = IdentityOf(mine.network);
  const bool warpSelectorDiffers = warpSelector != IdentityOf(theirs.warpSelector);
  const bool fmmiDiffers = fmmi != IdentityOf(theirs.fmmi);
  const bool codebookDiffers = codebook != IdentityOf(theirs.codebook);
  const bool networkDiffers = network != IdentityOf(theirs.network);
  const bool ldaDiffers = mine.ldaIdentity != theirs.ldaIdentity;
  // Networks that differ are left to the back ends, which also need what goes into them.
  std::uint32_t extraOutput = mine.extraOutput | theirs.extraOutput;
  if (networkDiffers) {
    if (mine.networkInput) extraOutput |= mine.networkInput->format;
    if (theirs.networkInput) extraOutput |= theirs.networkInput->format;
  }

  const bool areSectionsEqual =
      !ldaDiffers && !warpSelectorDiffers && !fmmiDiffers && !codebookDiffers && !networkDiffers;
  const bool hasNothingToDrop = mine.frameShift == theirs.frameShift && mine.ldaIdentity == 0 &&
                                (warpSelector | fmmi | codebook | network) == 0;
  if (mine.extraOutput == extraOutput && mine.frameShift == frameShift &&
      mine.largerFrameShiftAccepted == std::uint32_t{isLargerShiftAccepted} &&
      mine.featureKinds == featureKinds && (areSectionsEqual || hasNothingToDrop)) {
    return true;
  }

  FxNNConfig merged = mine;
  merged.frameShift = frameShift;
  merged.largerFrameShiftAccepted = isLargerShiftAccepted;
  merged.extraOutput = extraOutput;
  merged.featureKinds = featureKinds;
  if (codebookDiffers) merged.codebook = nullptr;
  if (warpSelectorDiffers) merged.warpSelector = nullptr;

  // The network works on what the LDA and FMMI steps before it give, and FMMI on what LDA gives:
  // where one differs, what is made for it goes too.
  bool lostLda = false;
  bool lostFmmi = false;
  if (networkDiffers) {
    merged.network = nullptr;
    merged.networkInput = nullptr;
  }
  if (networkDiffers || ldaDiffers) {
    lostLda = (mine.ldaIdentity | theirs.ldaIdentity) != 0;
    merged.lda = nullptr;
    merged.ldaIdentity = 0;
  }
  if (networkDiffers || ldaDiffers || fmmiDiffers) {
    lostFmmi = (fmmi | IdentityOf(theirs.fmmi)) != 0;
    merged.fmmi = nullptr;
  }
  merged.networkDiffers = mine.networkDiffers != 0 || theirs.networkDiffers != 0 || networkDiffers;
  merged.ldaDiffers = mine.ldaDiffers != 0 || theirs.ldaDiffers != 0 || lostLda;
  merged.fmmiDiffers = mine.fmmiDiffers != 0 || theirs.fmmiDiffers != 0 || lostFmmi;

  // A new descriptor: clients may hold the old one.
  descriptor_ = MakeRef<FxNNDescriptor>(resource_, std::move(merged));
  return true;
}

void FxNNSections::Archive(BlockStreamWriter& writer) const {
  const FxNNConfig& config = *descriptor_;
  if (!writer.IsTypeSet()) writer.SetStreamType(BINBLOCKFXNN_STREAMTYPE, kStreamVersion);
  WriteConfig(config, writer);
  if (config.lda) WriteLda(*config.lda, writer, resource_);
  if (config.warpSelector) config.warpSelector->WriteSection(writer, resource_);
  if (config.fmmi) WriteFmmi(*config.fmmi, writer, resource_);
  if (config.codebook) config.codebook->WriteSection(writer, resource_);
  if (config.networkInput) {
    WriteNetworkInput(*config.networkInput, writer, resource_);
  } else if (config.network) {
    // A network is only read where there is such a section, be it an empty one.
    writer.WriteSection(kNetworkInputSection, kOtherVersion, {});
  }
  if (config.network) config.network->WriteSection(writer);
}

}  // namespace tessal
