/*
 * These tests build configuration streams by hand, section by section, load them into an
 * `FxNNSections` and check its descriptor, its merges and what it archives. A `Spec` says which
 * sections a configuration has and under which identities; `Store` turns it into sections,
 * `WriteStream` into a stream and `Load` into a holder. `Archived` goes the opposite way, so that
 * whole configurations can be compared as bytes. Such comparisons hold only while `Store` and
 * `WriteStream` produce the section order, versions and stream header that `Archive` writes. The
 * last test damages a full stream at random and accepts either an `Error` or sections that can be
 * used.
 */
#include "tessal/distance/frontend/fxnn_sections.h"

#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <random>
#include <string>

#include "tessal/platform/bytes.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();

using Words = std::vector<std::uint32_t>;
using Bytes = std::vector<std::byte>;

// Version and contents are free, so a test can store a section under a version that the loader
// refuses, or cut its bytes short.
struct StoredSection {
  SectionId id;
  StreamVersion version;
  Bytes bytes;
};

Bytes ToBytes(std::span<const std::byte> bytes) { return {bytes.begin(), bytes.end()}; }
Bytes ToBytes(const Words& words) { return ToBytes(std::as_bytes(std::span(words))); }

// Type and version of the stream must be those that `Archive` gives to a stream of its own, or the
// comparisons with `Archived` fail even for equal sections.
Bytes WriteStream(const std::vector<StoredSection>& sections) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, BINBLOCKFXNN_STREAMTYPE, 0x10500);
  for (const auto& section : sections) {
    writer.WriteSection(section.id, section.version, section.bytes);
  }
  writer.Close();
  return ToBytes(out.bytes());
}

// The reader ends with this call. The holder may outlive it because `FromStream` keeps nothing of
// the stream.
Ref<FxNNSections> Load(const Bytes& stream) {
  const BlockStreamReader reader(OpenMemoryReader(stream, kMemory), kMemory);
  return FxNNSections::FromStream(reader, kMemory);
}
Ref<FxNNSections> Load(const std::vector<StoredSection>& sections) {
  return Load(WriteStream(sections));
}

// The writer gets no stream type here, so `Archive` has to begin the stream itself.
Bytes Archived(const FxNNSections& sections) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  sections.Archive(writer);
  writer.Close();
  return ToBytes(out.bytes());
}

// One layer with 6 inputs and 2 outputs. The 6 match the network input that `Store` writes: 2
// values per frame, times one frame of left context, the frame itself and one of right context.
Bytes Network(std::uint32_t identity) {
  const std::vector<std::int16_t> weights(6 * 2, 3);
  const std::vector<std::int32_t> biases(2);
  const NNLayer layer{6, 2, NNActivation::Linear, 0, weights, biases};
  NNInfo info;
  info.identity = identity;
  return ToBytes(NeuralNet::Write(info, {&layer, 1}, kMemory).bytes());
}

// Counts 3, 2, 1, 1, 5, 3; the matrices hold two times ceil(4 * 3 * 1 * 3 / 8) bytes.
Bytes Fmmi(std::uint32_t identity, std::uint16_t e = 5) {
  // The 77 is the type code of the means, which stands among the counts; the later codes stand
  // before their arrays.
  ByteWriter out;
  for (const std::uint16_t value : {3, 2, 1, 1, int{e}, 3, 77, 0}) out.U16(value);
  std::uint8_t next = 1;
  // A negative `head` leaves out the type code, as for the means and the matrices. `next` numbers
  // the data bytes through all arrays and skips counts and padding, so the first element of an
  // array tells where it was read from. With 5 levels the arrays before the matrices take 6 + 6 +
  // 12 + 8 + 30 = 62 bytes, and the matrices begin with 63.
  const auto array = [&](std::uint32_t count, std::size_t size, int head) {
    if (head >= 0) {
      out.U16(static_cast<std::uint16_t>(head));
      out.U16(0);
    }
    out.U32(count);
    for (std::size_t i = 0; i < count * size; i++) out.U8(next++);
    out.AlignTo(4);
  };
  array(6, 1, -1);
  array(6, 1, 11);
  array(6, 2, 12);
  array(2, 4, 13);
  array(3u * e, 2, 14);
  // Two Gaussians of 36 bits, each rounded up to 5 bytes. Rows rounded one by one, as in
  // `MatrixRowBytes`, would need 2 bytes each and 12 in all, so this is a case where the matrices
  // are shorter than that.
  array(10, 1, -1);
  array(3, 2, 15);
  out.U32(identity);
  return ToBytes(out.bytes());
}

// What a test configuration holds; 0 leaves a section out.
struct Spec {
  std::uint32_t frequency = 16000, frameShift = 160, extraOutput = 0, noiseMode = 1,
                featureKinds = 1;
  std::uint32_t lda = 0, warp = 0, fmmi = 0, codebook = 0, network = 0;
  std::uint32_t inputFormat = 0;
};

// The order of the sections is that in which `Archive` writes them. A new section has to go to the
// same place in both, or the round trips fail.
std::vector<StoredSection> Store(const Spec& spec) {
  std::vector<StoredSection> sections = {
      {0x10180410, 0x10500,
       ToBytes(Words{spec.frequency, spec.frameShift, 39, spec.lda, spec.extraOutput,
                     spec.noiseMode, spec.featureKinds, 0, 0, 0, 0, 0})}};
  // Two rows of one column.
  if (spec.lda != 0) sections.push_back({0x10180300, 0x10000, ToBytes(Words{0x10002, 5, 9})});
  if (spec.warp != 0) {
    ByteWriter out;
    for (int value : {8, 2, 1, 10, 20, 2, 1, 15, 25, 0, 0, 1, 1, 4}) {
      out.U16(static_cast<std::uint16_t>(value));
    }
    out.U32(spec.warp);
    for (int value : {0, 50, 0, 0}) out.U16(static_cast<std::uint16_t>(value));
    sections.push_back({0x10180b00, 0x10100, ToBytes(out.bytes())});
  }
  if (spec.fmmi != 0) sections.push_back({0x4e6a7b18, 0x10100, Fmmi(spec.fmmi)});
  if (spec.codebook != 0) {
    sections.push_back({0x6100fb3c, 0x10000, ToBytes(Words{1, 0, 0, 0, spec.codebook})});
  }
  if (spec.network != 0) {
    // The 2 before the last two words is the length of the selection, which is 0 and 1.
    sections.push_back(
        {0x531967ba, 0x10000, ToBytes(Words{1, 2, 1, 1, 2, spec.inputFormat, 9, 2, 0, 1})});
    sections.push_back({0x50143210, 0x10000, Network(spec.network)});
  }
  return sections;
}

// Each identity is different, so a section that lands in the wrong field is noticed.
const Spec kFull{
    .lda = 21, .warp = 22, .fmmi = 23, .codebook = 24, .network = 25, .inputFormat = 2};

TEST(FxNNSectionsTest, ConfigurationsOfAllVersionsAreRead) {
  // The longest layout; older versions store a beginning of it. The fields they lack get defaults:
  // with 6 words the feature kinds become 1, not the 4 of the seventh word, and a larger frame
  // shift is accepted only where the twelfth word is there. The 99 shows up in no field that is
  // checked.
  const Words kWords = {8000, 80, 39, 5, 1, 2, 4, 1, 0, 1, 99, 1};
  const struct {
    StreamVersion version;
    std::size_t words;
    std::uint32_t tooShort;
    Words expected;  // statistics type, the three "differs", larger frame shift accepted
  } kCases[] = {
      {0x10000, 6, 0x7de6511e, {1, 0, 0, 0, 0}},  {0x10100, 7, 0x7de6511f, {4, 0, 0, 0, 0}},
      {0x10200, 7, 0x7de6511f, {4, 0, 0, 0, 0}},  {0x10300, 10, 0x7de65120, {4, 1, 0, 1, 0}},
      {0x10400, 11, 0x7de65121, {4, 1, 0, 1, 0}}, {0x10500, 12, 0xb86f5325, {4, 1, 0, 1, 1}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.version);
    Words words(kWords.begin(), kWords.begin() + static_cast<std::ptrdiff_t>(c.words));
    const auto load = [&](const Bytes& bytes) { return Load({{0x10180410, c.version, bytes}}); };
    // The code of the error, or 0 when the section loads.
    const auto code = [&](const Bytes& bytes) {
      try {
        load(bytes);
      } catch (const Error& error) {
        return error.code();
      }
      return 0u;
    };
    const auto sections = load(ToBytes(words));
    const FxNNDescriptor& config = sections->BorrowDescriptor();
    // The LDA identity is 0 although the fourth word is 5, because the stream has no matrix.
    EXPECT_EQ((Words{config.samplingFrequency, config.frameShift, config.featureFrameBytes,
                     config.ldaIdentity, config.extraOutput, config.noiseMode}),
              (Words{8000, 80, 39, 0, 1, 2}));
    EXPECT_EQ((Words{config.featureKinds, config.networkDiffers, config.ldaDiffers,
                     config.fmmiDiffers, config.largerFrameShiftAccepted}),
              c.expected);

    Bytes shorter = ToBytes(words);
    shorter.pop_back();
    EXPECT_EQ(code(shorter), c.tooShort);
    EXPECT_EQ(code({}), 0x7de6511cu);
    // Up to version 0x10100 an extra output of 2 is refused already. Later the word is a set of
    // the bits 1 and 2, so 3 is accepted and 4 is the first value that is not.
    const bool isOld = c.version <= 0x10100;
    words[4] = isOld ? 2 : 3;
    EXPECT_EQ(code(ToBytes(words)), isOld ? 0x83c23480u : 0u);
    words[4] = 4;
    EXPECT_EQ(code(ToBytes(words)), isOld ? 0x83c23480u : 0x83c234ebu);
    // Valid again, so that the frequency of 0 is the only thing left to refuse.
    words[4] = 0;
    words[0] = 0;
    EXPECT_EQ(code(ToBytes(words)), CodeOf(ErrorKind::Data));
  }
  EXPECT_THROW(Load({{0x10180410, 0x10600, ToBytes(kWords)}}), VersionError);
  EXPECT_THROW(Load(std::vector<StoredSection>{}), DataError);
}

TEST(FxNNSectionsTest, ArchivedSectionsAreThoseThatWereLoaded) {
  for (const Spec& spec : {Spec{}, kFull}) {
    const Bytes stored = WriteStream(Store(spec));
    EXPECT_EQ(Archived(*Load(stored)), stored);
  }

  // A network that needs no such information.
  std::vector<StoredSection> alone = Store({.network = 25});
  // Index 1 is the network input, since this configuration has no other section between the first
  // one and the network. It stays in the stream with no bytes, and has to be archived like that,
  // not left out.
  alone[1].bytes.clear();
  EXPECT_EQ(Archived(*Load(alone)), WriteStream(alone));

  const auto sections = Load(Store(kFull));
  const FxNNDescriptor& config = sections->BorrowDescriptor();
  EXPECT_EQ(config.ldaIdentity, 21u);
  // The stored words 0x10002, 5 and 9 are read as halves: 2 rows, 1 column, shifts of 5 and 0,
  // then the values 9 and 0.
  EXPECT_EQ((Words{config.lda->rows, config.lda->columns, config.lda->firstShift,
                   static_cast<std::uint16_t>(config.lda->values[0])}),
            (Words{2, 1, 5, 9}));
  EXPECT_EQ(config.warpSelector->identity, 22u);
  EXPECT_EQ(config.codebook->identity, 24u);
  EXPECT_EQ(config.network->net.info().identity, 25u);
  EXPECT_EQ(config.network->net.GetInputDim(), 6u);

  const FmmiData& fmmi = *config.fmmi;
  EXPECT_EQ(fmmi.identity, 23u);
  EXPECT_EQ(Words(std::begin(fmmi.typeCodes), std::end(fmmi.typeCodes)),
            (Words{77, 11, 12, 13, 14, 15}));
  // Multi-byte elements show the running numbers with the lowest byte first: the scales begin with
  // bytes 13 and 14, hence 0x0e0d.
  EXPECT_EQ((Words{fmmi.means[0], fmmi.precisions[0], fmmi.scales[0], fmmi.constants[0],
                   fmmi.matrices[0]}),
            (Words{1, 7, 0x0e0d, 0x1c1b1a19, 63}));
  EXPECT_EQ(fmmi.levels[0], 0x2221);
  EXPECT_EQ(fmmi.timeWeights[0], 0x4a49);
  EXPECT_EQ(fmmi.matrices.size(), 10u);

  const NetworkInputInfo& input = *config.networkInput;
  EXPECT_EQ((Words{input.valuesPerFrame, input.leftContext, input.rightContext, input.nbrOutputs,
                   input.format, input.scale, input.wideOutput}),
            (Words{2, 1, 1, 2, 2, 9, 1}));
  EXPECT_EQ(input.selection.size(), 2u);
}

TEST(FxNNSectionsTest, NetworkMayComeWithItsInputInOneSection) {
  auto sections = Store({});
  // A window of 4 frames: of an even number, the frame too many is left out.
  Bytes both = ToBytes(Words{2, 4, 2, 2, 9, 1, 2, 0, 1});
  // The network takes 6 values, thus 3 frames of 2. That leaves one frame of context on either
  // side, and the archive holds the two separate sections that `Store` writes for it.
  const Bytes network = Network(25);
  both.insert(both.end(), network.begin(), network.end());
  sections.push_back({0x204ab3d0, 0x10000, both});
  EXPECT_EQ(Archived(*Load(sections)), WriteStream(Store({.network = 25, .inputFormat = 2})));
}

TEST(FxNNSectionsTest, WhatDoesNotFitIsRefused) {
  auto sections = Store({.network = 25});
  // Takes away the network and leaves its input description behind.
  sections.pop_back();
  try {
    Load(sections);
    ADD_FAILURE();
  } catch (const InternalError& error) {
    EXPECT_EQ(error.code(), 0x264c2e1au);
  }

  sections = Store({});
  sections.push_back({0x4e6a7b18, 0x10000, Fmmi(1, 4)});
  EXPECT_THROW(Load(sections), VersionError);
  // The bytes stay the same in all three loads; the version alone decides.
  sections.back().version = 0x10100;
  EXPECT_EQ(Load(sections)->BorrowDescriptor().fmmi->nbrLevels, 4);
  sections.back().version = 0x10200;
  EXPECT_THROW(Load(sections), VersionError);
}

TEST(FxNNSectionsTest, RatesAreRoundedToMilliseconds) {
  const auto sections = Load(Store({}));
  EXPECT_EQ(sections->GetFrameShiftMs(), 10u);
  const auto client = sections->FetchDescriptor();
  sections->SetRate(11025, 110);
  // 110 samples at 11025 Hz are 9.98 ms, which cutting off would turn into 9.
  EXPECT_EQ(sections->GetFrameShiftMs(), 10u);
  EXPECT_EQ(sections->GetSamplingFrequency(), 11025u);
  // The client fetched its descriptor before `SetRate` and still sees the new size, 2 bytes for
  // each of 110 samples, because the rate is written in place.
  EXPECT_EQ(client->featureFrameBytes, 220u);
  EXPECT_THROW(sections->SetRate(0, 110), ArgError);
  EXPECT_EQ(sections->GetSamplingFrequency(), 11025u);
}

// What is dropped can take other sections along. A different network also costs the LDA and FMMI
// data, a different LDA matrix also the FMMI data, and different FMMI data nothing else. Warp
// selector and codebook each go alone and set no "differs" word. Of two frame shifts the smaller
// one stays, while extra outputs and feature kinds are united: kinds 1 and 2 give 3.
TEST(FxNNSectionsTest, MergedConfigurationsKeepWhatTheyShare) {
  const auto with = [](auto change) {
    Spec spec = kFull;
    change(spec);
    return spec;
  };
  const Spec kPlain;
  // Each case: two configurations and what the first one becomes. `sections`: which are left, in
  // the order LDA, warp selector, FMMI, codebook, network. `differs`: network, LDA, FMMI.
  const struct {
    const char* name;
    Spec first, second;
    std::string sections, differs;
    std::uint32_t frameShift = 160, extraOutput = 0, featureKinds = 1, largerShift = 0;
  } kCases[] = {
      {"equal", kFull, kFull, "11111", "000"},
      {"plain", kPlain, kPlain, "00000", "000"},
      // The first has nothing to lose, but the network of the second one wants more.
      {"plain and full", kPlain, kFull, "00000", "111", 160, 2},
      {"full and plain", kFull, kPlain, "00000", "111", 160, 2},
      {"frame shift", kFull, with([](Spec& s) { s.frameShift = 80; }), "11111", "000", 80, 0, 1, 1},
      {"extra output", kFull, with([](Spec& s) { s.extraOutput = 1; }), "11111", "000", 160, 1},
      {"statistics", kFull, with([](Spec& s) { s.featureKinds = 2; }), "11111", "000", 160, 0, 3},
      {"codebook", kFull, with([](Spec& s) { s.codebook = 7; }), "11101", "000"},
      {"warp selector", kFull, with([](Spec& s) { s.warp = 7; }), "10111", "000"},
      {"FMMI", kFull, with([](Spec& s) { s.fmmi = 7; }), "11011", "001"},
      {"LDA", kFull, with([](Spec& s) { s.lda = 7; }), "01011", "011"},
      {"network", kFull, with([](Spec& s) { s.network = 7; }), "01010", "111", 160, 2},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    const auto first = Load(Store(c.first));
    const auto second = Load(Store(c.second));
    const auto copy = FxNNSections::Copy(*first, kMemory);
    // Fetched before the merge, to show that `Merge` puts a new descriptor in place and leaves the
    // old one as it was.
    const auto client = copy->FetchDescriptor();
    EXPECT_TRUE(copy->Merge(*second));

    const FxNNDescriptor& merged = copy->BorrowDescriptor();
    std::string sections;
    for (const bool isThere : {bool{merged.lda}, bool{merged.warpSelector}, bool{merged.fmmi},
                               bool{merged.codebook}, bool{merged.network}}) {
      sections += isThere ? '1' : '0';
    }
    EXPECT_EQ(sections, c.sections);
    // Neither the network input nor the LDA identity may stay behind without the section it
    // belongs to.
    EXPECT_EQ(bool{merged.network}, bool{merged.networkInput});
    EXPECT_EQ(merged.ldaIdentity != 0, bool{merged.lda});
    EXPECT_EQ(std::to_string(merged.networkDiffers) + std::to_string(merged.ldaDiffers) +
                  std::to_string(merged.fmmiDiffers),
              c.differs);
    EXPECT_EQ((Words{merged.frameShift, merged.extraOutput, merged.featureKinds,
                     merged.largerFrameShiftAccepted}),
              (Words{c.frameShift, c.extraOutput, c.featureKinds, c.largerShift}));

    // Whoever held the old configuration still has it, and so has the source of the copy.
    EXPECT_EQ(client->frameShift, c.first.frameShift);
    EXPECT_EQ(bool{client->network}, c.first.network != 0);
    EXPECT_EQ(Archived(*first), WriteStream(Store(c.first)));
  }
}

// Grammars are added in any order.
TEST(FxNNSectionsTest, WhoeverComesLastGetsTheSameFeatures) {
  const Spec kSpecs[] = {{},
                         {.extraOutput = 1},
                         {.lda = 21},
                         {.lda = 7},
                         {.lda = 21, .fmmi = 23},
                         {.codebook = 24},
                         {.lda = 21, .network = 25, .inputFormat = 2},
                         {.frameShift = 80, .lda = 21, .network = 7},
                         {.featureKinds = 2, .network = 25, .inputFormat = 2}};
  std::vector<Ref<FxNNSections>> all;
  for (const Spec& spec : kSpecs) all.push_back(Load(Store(spec)));
  const auto merge = [&](std::initializer_list<std::size_t> order) {
    const auto merged = FxNNSections::Copy(*all[*order.begin()], kMemory);
    // The loop starts with the configuration that was just copied, so each run also merges one
    // with its equal, which must change nothing.
    for (const std::size_t next : order) EXPECT_TRUE(merged->Merge(*all[next]));
    const FxNNDescriptor& d = merged->BorrowDescriptor();
    // Sections count as present or absent here. The "differs" words are not compared, nor is the
    // warp selector, which none of these configurations has.
    return Words{d.frameShift,   d.largerFrameShiftAccepted,
                 d.extraOutput,  d.featureKinds,
                 bool{d.lda},    bool{d.fmmi},
                 d.ldaIdentity,  bool{d.codebook},
                 bool{d.network}};
  };
  for (std::size_t a = 0; a != all.size(); ++a) {
    for (std::size_t b = 0; b != all.size(); ++b) {
      // With 9 configurations this makes 9 * 36 = 324 triples. `a` may equal `b` or `c`, so
      // merging the same one twice is covered too.
      for (std::size_t c = 0; c != b; ++c) {
        EXPECT_EQ(merge({a, b, c}), merge({c, b, a})) << a << b << c;
        EXPECT_EQ(merge({a, b, c}), merge({b, a, c})) << a << b << c;
      }
    }
  }
}

TEST(FxNNSectionsTest, IncompatibleConfigurationsAreNotMerged) {
  // Missing sections alone would not prevent a merge with `kFull`, so the refusal comes from the
  // field that is set. Feature kinds of 5 are plain and fixed ones together; 0x10 is no
  // `FeatureKind` at all.
  const Spec kOthers[] = {
      {.frequency = 8000}, {.noiseMode = 2}, {.featureKinds = 5}, {.featureKinds = 0x10}};
  const auto sections = Load(Store(kFull));
  const Bytes before = Archived(*sections);
  // All four are tried on the same holder, which works because a refused merge changes nothing.
  for (const Spec& other : kOthers) {
    EXPECT_FALSE(sections->Merge(*Load(Store(other))));
    EXPECT_EQ(Archived(*sections), before);
  }
}

TEST(FxNNSectionsTest, CopiesOutliveTheirSource) {
  auto sections = Load(Store(kFull));
  const auto copy = FxNNSections::Copy(*sections, kMemory);
  const auto descriptor = copy->FetchDescriptor();
  // Frees the source holder; the sections must live on through the references of the copy.
  sections = nullptr;
  EXPECT_EQ(Archived(*copy), WriteStream(Store(kFull)));
  EXPECT_EQ(descriptor->network->net.GetInputDim(), 6u);
}

TEST(FxNNSectionsTest, DamagedStreamsEndInAnErrorOrInValidSections) {
  const Bytes good = WriteStream(Store(kFull));
  std::mt19937 random(testing::Seed(4));
  int loaded = 0;
  for (int i = 0; i < 10000; i++) {
    Bytes bad = good;
    // One to three flips, as the count starts at 0 to 2 and runs down through 0. The same bit may
    // be hit twice and be good again.
    for (int flips = random() % 3; flips >= 0; flips--) {
      bad[random() % bad.size()] ^= std::byte(1u << random() % 8);
    }
    try {
      const auto sections = Load(bad);
      // Sections that load must also be usable: archiving reads them again, and the frame shift in
      // milliseconds divides by the sampling frequency. Anything thrown that is not an `Error`
      // ends the test.
      Archived(*sections);
      sections->GetFrameShiftMs();
      loaded++;
    } catch (const Error&) {
    }
  }
  // Keeps the test from passing when nearly every damaged stream is refused and the code after
  // loading hardly runs.
  EXPECT_GT(loaded, 1000);
}

}  // namespace
}  // namespace tessal
