/*
 * Writes small streams to memory, has the factory describe them, and compares what the
 * descriptions say about versions, sections, texts and parameters. TestStream is the common way:
 * sections are added first, then Describe closes the writer and gives the factory a reader with
 * its own copy of the bytes. A description therefore outlives its TestStream, which is often a
 * temporary. The last test is about the component, whose services are replaced by small lambdas.
 */
#include "tessal/distance/model/asr_stream_info.h"

#include <gtest/gtest.h>

#include <string>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/distance/model/ac_mod_stream_info.h"
#include "tessal/distance/model/asr_component.h"
#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/distance/model/speaker_profile.h"
#include "tessal/distance/phones/transcription_converter.h"
#include "tessal/platform/bytes.h"

namespace tessal {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();

// Gives a view, not a copy. Texts with NULs inside need their length spelled out, or they would
// end at the first one.
std::span<const std::byte> Text(std::string_view text) { return AsBytes(text.data(), text.size()); }

// Reads bytes that it keeps alive.
class OwningReader final : public RandomReader {
 public:
  // Copies the bytes, because the stream they come from is usually gone before the description is
  // read.
  explicit OwningReader(std::span<const std::byte> bytes) : bytes_(bytes.begin(), bytes.end()) {}
  std::uint64_t Size() const noexcept override { return bytes_.size(); }
  void ReadAt(std::uint64_t position, std::span<std::byte> to) override {
    std::copy_n(bytes_.begin() + static_cast<std::ptrdiff_t>(position), to.size(), to.begin());
  }

 private:
  std::vector<std::byte> bytes_;
};

// A stream that can be described.
class TestStream {
 public:
  TestStream(StreamType type, StreamVersion version) : writer_(out_, kMemory, type, version) {}

  TestStream& Add(SectionId id, std::span<const std::byte> bytes = {}) {
    writer_.WriteSection(id, 0x10000, bytes);
    return *this;
  }
  TestStream& Add(SectionId id, const ParamDB& params) {
    return Add(id, params.WriteBinaryBuffer().bytes());
  }
  TestStream& AddNested(SectionId id, SectionId inner, const ParamDB& params) {
    // The nested stream is written straight into a section of the outer one, so it must be closed
    // before that section is ended.
    BlockStreamWriter nested(writer_.BeginSubStream(id, 0x10000), kMemory, id, 0x20000);
    nested.WriteSection(inner, 0x10000, params.WriteBinaryBuffer().bytes());
    nested.Close();
    writer_.EndSection();
    return *this;
  }
  BlockStreamWriter& writer() { return writer_; }

  Ref<StreamInfo> Describe() {
    // Ends the stream, so everything must have been added by now.
    writer_.Close();
    return AsrStreamInfoFactory(kMemory).CreateStreamInfo(
        BlockStreamReader(MakeRef<OwningReader>(kMemory, out_.bytes()), kMemory));
  }

 private:
  // Declared before writer_, which writes into it: it has to be made first and destroyed last.
  MemoryOutputStream out_;
  BlockStreamWriter writer_;
};

ParamDB Params(std::initializer_list<CtxParamDefault> values) {
  ParamDB params(kMemory);
  for (const CtxParamDefault& param : values) {
    // All are stored as public and unchecked, so a refusal in a test comes from the description
    // and not from the stored parameters.
    params.AddPublicParam(param.id, param.value, ParameterCheck_NoCheck);
  }
  return params;
}

TEST(AsrStreamInfoTest, EveryTypeHasItsDescription) {
  const struct {
    StreamType type;
    StreamVersion accepted, refused;
    std::uint32_t nbrSections;
  } kCases[] = {
      {BINBLOCKACMOD_STREAMTYPE, 0x10600, 0x10700, 1},
      {0x13497d2e, 0x20000, 0x20100, 9},
      {0x15a9a6ef, 0x20000, 0x10000, 12},
      {0x18b34cf6, 0x20000, 0x10000, 2},
      {BINBLOCKSPEAKERPROFILE_STREAMTYPE, 0x10000, 0x10100, 5},
      {BINBLOCKSPELLTREE_STREAMTYPE, 0x20000, 0x20001, 3},
      {0x35cc4cdc, 0x10100, 0x20000, 10},
      {0x35d6283c, 0x20000, 0x20100, 9},
      {0x3506f4c8, 0x20000, 0x20200, 1},
      {0x3b9e822a, 0x20000, 0x10000, 9},
      {0x822c435e, 0x20000, 0x20200, 9},
      {BINBLOCKFXNN_STREAMTYPE, 0x10500, 0x10600, 1},
      {BINBLOCKTABLECONTEXT_TYPE, 0x20600, 0x20700, 1},
      {0xacbf9fa7, 0x10000, 0x20000, 1},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.type);
    EXPECT_TRUE(AsrStreamInfoFactory::IsSupportedType(c.type));
    // The section's id, 1, has no meaning for any of the types. Descriptions that count what is
    // there find one section, while others tell a fixed number, such as 5 for a speaker profile.
    const auto info = TestStream(c.type, c.accepted).Add(1).Describe();
    EXPECT_EQ(info->GetType(), c.type);
    EXPECT_EQ(info->GetVersion().version, c.accepted);
    EXPECT_TRUE(info->GetVersion().accepted);
    EXPECT_EQ(info->GetNbrSections(), c.nbrSections);
    // A version that is refused does not keep the stream from being described; the description
    // just says so.
    EXPECT_FALSE(TestStream(c.type, c.refused).Describe()->GetVersion().accepted);
  }
  EXPECT_FALSE(AsrStreamInfoFactory::IsSupportedType(0x12345678));
  EXPECT_THROW(TestStream(0x12345678, 0x10000).Describe(), ArgError);
  // A plain description counts the sections that are there, also two with the same id.
  EXPECT_EQ(TestStream(0, 0x10000).Add(1).Add(1).Describe()->GetNbrSections(), 2u);
}

TEST(AsrStreamInfoTest, FrontEndSectionsAreCounted) {
  TestStream full(BINBLOCKFXNN_STREAMTYPE, 0x10500);
  for (const SectionId id : {0x10180410u, 0x10180300u, 0x10180b00u, 0x4e6a7b18u, 0x6100fb3cu,
                             0x531967bau, 0x50143210u}) {
    full.Add(id);
  }
  // All six parts that are looked for are there, on top of the fixed 1.
  EXPECT_EQ(full.Describe()->GetNbrSections(), 7u);
  TestStream both(BINBLOCKFXNN_STREAMTYPE, 0x10500);
  // These two ids add just one to the fixed 1, so the result is 2 and not 3.
  EXPECT_EQ(both.Add(0x10180410).Add(0x204ab3d0).Describe()->GetNbrSections(), 2u);
}

TEST(AsrStreamInfoTest, ModelsTellAboutThemselves) {
  // Version 0x20000 is not accepted for a model, and yet its texts must be readable.
  const auto describe = [](std::vector<std::uint32_t> versions, std::string_view strings) {
    return TestStream(BINBLOCKACMOD_STREAMTYPE, 0x20000)
        .Add(0x10180001, Text({"model A\0rest", 12}))
        .Add(0x10180110, std::as_bytes(std::span(versions)))
        .Add(0x10180100, Text(strings))
        .Describe();
  };
  // As many strings are joined as there are numbers: with one number only "English" is left of
  // three strings. An empty string between two NULs stays, as in "a||c", and a text that ends too
  // early is taken as it is.
  const struct {
    std::vector<std::uint32_t> versions;
    std::string_view strings;
    std::string infoStrings, phonemeVersion;
  } kCases[] = {
      {{3, 10, 4294967295}, {"English\0US\0car", 15}, "English|US|car", "3.10.4294967295"},
      {{3}, {"English\0US\0car", 15}, "English", "3"},
      {{1, 2, 3}, {"a\0\0c", 5}, "a||c", "1.2.3"},
      {{1, 2, 3}, {"no end", 6}, "no end", "1.2.3"},
      {{1, 2, 3}, {"a\0", 2}, "a|", "1.2.3"},
      {{}, "", "", ""},
  };
  for (const auto& c : kCases) {
    const auto info = describe(c.versions, c.strings);
    // The cast holds because the factory makes an AcModStreamInfo for this type.
    const auto language = static_cast<AcModStreamInfo&>(*info).FetchLanguageInfo();
    EXPECT_EQ(language.identity, "model A");
    EXPECT_EQ(std::string_view(language.infoStrings), c.infoStrings);
    EXPECT_EQ(std::string_view(language.phonemeVersionText), c.phonemeVersion);
    EXPECT_TRUE(language.versionText.empty());
    EXPECT_FALSE(info->GetVersion().accepted);
    EXPECT_EQ(info->BorrowConfig()->GetParam(TRANSCONV_PARAM_CACHESIZE), 64000u);
    // The cache size can be set in a loaded model, but a description only shows it.
    EXPECT_THROW(info->BorrowConfig()->SetParam(TRANSCONV_PARAM_CACHESIZE, 1), ArgError);
  }

  const SectionId kSections[] = {0x10180001, 0x10180110, 0x10180100};
  for (const SectionId missing : kSections) {
    TestStream stream(BINBLOCKACMOD_STREAMTYPE, 0x10600);
    for (const SectionId id : kSections) {
      // The sections are added without contents: only their absence is an error, not their being
      // empty.
      if (id != missing) stream.Add(id);
    }
    const auto info = stream.Describe();
    // Written out because the message is checked too, which differs for the phoneme versions.
    try {
      static_cast<AcModStreamInfo&>(*info).FetchLanguageInfo();
      ADD_FAILURE();
    } catch (const DataError& error) {
      EXPECT_STREQ(error.what(), missing == 0x10180110
                                     ? "Invalid language file, no phoneme version info"
                                     : "Invalid language file");
    }
  }
}

TEST(AsrStreamInfoTest, ContextsShowTheirStoredParameters) {
  const auto stored =
      Params({{ZR_CTX_PARAM_BEAM, 1234}, {ZR_LISTCTX_PARAM_WORDPENALTY, 77}, {0x99, 5}});
  const auto table =
      TestStream(BINBLOCKTABLECONTEXT_TYPE, 0x10000).Add(0x196c1739, stored).Describe();
  const IConfig& config = *table->BorrowConfig();
  EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_BEAM), 1234u);
  // Not among the stored parameters, so the description shows its default.
  EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_MAXACTIVE), 10000u);
  EXPECT_EQ(config.GetParam(0x99), 5u);
  EXPECT_EQ(config.ListSupportedParams().size(), 10u);
  // The beam is shown but cannot be set, while a table's word penalty can.
  EXPECT_THROW(table->BorrowConfig()->SetParam(ZR_CTX_PARAM_BEAM, 1), ArgError);
  table->BorrowConfig()->SetParam(ZR_LISTCTX_PARAM_WORDPENALTY, 78);

  // A lexical tree's penalty is fixed; a wrapped tree without parameters shows those of the inner.
  const auto tree = TestStream(0x15a9a6ef, 0x20000).Add(0x196c1739, stored).Describe();
  // The parameters stand only in the inner stream here, one level below the wrapping one.
  const auto wrapped =
      TestStream(0x18b34cf6, 0x20000).AddNested(0x15a9a6ef, 0x196c1739, stored).Describe();
  for (const auto& info : {tree, wrapped}) {
    EXPECT_EQ(info->BorrowConfig()->GetParam(ZR_LISTCTX_PARAM_WORDPENALTY), 77u);
    EXPECT_EQ(info->BorrowConfig()->GetParam(ZR_CTX_PARAM_BEAM), 1234u);
    EXPECT_THROW(info->BorrowConfig()->SetParam(ZR_LISTCTX_PARAM_WORDPENALTY, 78), ArgError);
  }

  const auto spelling =
      TestStream(BINBLOCKSPELLTREE_STREAMTYPE, 0x20000).Add(0x470d95c1, stored).Describe();
  // Just the three that were stored: a spelling tree's description adds none of its own.
  EXPECT_EQ(spelling->BorrowConfig()->ListAllParams().size(), 3u);
  // A speaker profile has no parameters, so there is no config to borrow.
  EXPECT_EQ(TestStream(BINBLOCKSPEAKERPROFILE_STREAMTYPE, 0x10000).Describe()->BorrowConfig(),
            nullptr);

  // Damaged parameters fail only when somebody wants them.
  const auto damaged = TestStream(0x13497d2e, 0x20000).Add(0x196c1739, Text("?")).Describe();
  // The parameters are not read until BorrowConfig is called, so the version can still be asked
  // for.
  EXPECT_TRUE(damaged->GetVersion().accepted);
  EXPECT_THROW(damaged->BorrowConfig(), DataError);
}

TEST(AsrStreamInfoTest, ArchivedDescriptionsKeepChangesAndAllElse) {
  // The stored 0 differs from the factory setting 1, so a reset can be told from a value that was
  // left alone.
  const auto stored = Params({{kReadFstOnDemand, 0}, {ZR_CTX_PARAM_BEAM, 1234}});
  // Without stored parameters, a change has to add a section that was not there.
  for (const bool hasParams : {true, false}) {
    TestStream stream(0x35d6283c, 0x20000);
    const Dependency kModel{BINBLOCKACMOD_STREAMTYPE, "model A"};
    stream.writer().WriteDependencies({&kModel, 1});
    stream.Add(5, Text("first"));
    if (hasParams) stream.Add(0x196c1739, stored);
    // Has the same id as the section before the parameters, so a copy that finds sections by id
    // alone would lose it.
    stream.Add(5, Text("second"));
    const auto info = stream.Describe();
    ASSERT_EQ(info->FetchDependencies().size(), 1u);
    EXPECT_EQ(info->FetchDependencies()[0].identity, "model A");

    MemoryOutputStream unchanged, changed;
    // Archived before anything is changed, as the copy that must equal the source.
    info->Archive(unchanged);
    // The grammar's own settings are not the host's to reset.
    EXPECT_THROW(info->BorrowConfig()->ResetParamToFactorySetting(ZR_CTX_PARAM_BEAM), ArgError);
    // Resetting all passes over the parameters that the host may not reset, instead of throwing as
    // above: the beam is still 1234 in the archive.
    info->BorrowConfig()->ResetAllParamsToFactorySetting();
    info->BorrowConfig()->SetParam(kReadFstOnDemand, 1);
    EXPECT_THROW(info->BorrowConfig()->SetParam(kReadFstOnDemand, 2), ArgError);
    // The factory setting is the description's own default, neither the stored 0 nor the value
    // just set.
    EXPECT_EQ(info->BorrowConfig()->GetFactorySetting(kReadFstOnDemand), 1u);
    info->BorrowConfig()->SetParam(kFstCacheSize, 50);
    EXPECT_EQ(info->BorrowConfig()->GetFactorySetting(kFstCacheSize), 2000u);
    info->Archive(changed);

    for (const auto* archive : {&unchanged, &changed}) {
      const BlockStreamReader reader(OpenMemoryReader(archive->bytes(), kMemory), kMemory);
      EXPECT_EQ(reader.Version(), 0x20000u);
      reader.CheckDependency(kModel.type, kModel.identity);
      // Asks for the second section with id 5. "second" has 6 bytes and "first" 5, so the size
      // also proves the order.
      EXPECT_EQ(reader.OpenSection(5, 1)->size(), 6u);
      const bool isChanged = archive == &changed;
      const auto params = reader.FetchSection(0x196c1739, 0, 0x10000);
      // An unchanged stream without parameters must not gain a section for them.
      ASSERT_EQ(params.has_value(), hasParams || isChanged);
      if (!params) continue;
      ParamDB loaded(kMemory);
      loaded.LoadAllParamsFromBinaryBuffer(params->bytes());
      EXPECT_EQ(loaded.GetParam(kReadFstOnDemand), isChanged ? 1u : 0u);
      // If nothing was stored, the section that the change added holds the default beam, 2500.
      EXPECT_EQ(loaded.GetParam(ZR_CTX_PARAM_BEAM), hasParams ? 1234u : 2500u);
    }
  }
}

TEST(AsrComponentTest, PassesOnWhatItWasGiven) {
  struct Logger final : EventLogger {
    void Log(std::string_view) override {}
  };
  // Counts the calls of the service that forgets the stored forms. It must run once, when the
  // component goes, which is why the component has a scope of its own.
  int deleted = 0;
  {
    const AsrComponent component(
        {[](const TimeLoggerSetup& setup, MemoryResource* resource) -> Owned<EventLogger> {
           // Shows that the host's setup reaches the service as it was given.
           EXPECT_EQ(setup.ticksPerSecond, 50u);
           return MakeOwned<Logger>(resource);
         },
         [&deleted] { deleted++; }},
        kMemory);
    TimeLoggerSetup setup;
    setup.ticksPerSecond = 50;
    EXPECT_NE(component.CreateTimeLogger(setup), nullptr);
    EXPECT_EQ(deleted, 0);
  }
  EXPECT_EQ(deleted, 1);
  // Without services the creation throws, and the destructor passes over the empty function
  // instead of calling it.
  EXPECT_THROW(AsrComponent({}, kMemory).CreateTimeLogger({}), NotSupportedError);
}

}  // namespace
}  // namespace tessal
