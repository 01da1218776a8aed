/*
 * Builds small acoustic models, stores them, loads them again and compares the loaded tables with
 * what went in. A ModelSpec describes a model, and LoadModel turns it into a loaded AcMod whose
 * header, tree, phone loop and phone lists the tests read back. For stored forms that the builder
 * does not produce itself, SectionOf fetches the bytes of a section, Patch and Resize change them,
 * and the result goes into spec.rawSections, which takes the place of the section the builder
 * would have written. Since those helpers build the spec as it stands, the other fields have to be
 * set first. Damaged tables must end in a DataError, later section versions in a VersionError.
 */
#include "tessal/distance/model/ac_mod_loader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/model/ac_mod_sections.h"
#include "tessal/platform/bytes.h"

namespace tessal {
namespace {

namespace id = ac_mod_sections;

using authoring::LoadModel;
using authoring::ModelSpec;
using authoring::RandomMixtures;
using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// Gives most fields a value of their own, so that two fields swapped by the builder or the loader
// show up as a difference. Some values are chosen for their width as well: 40000 does not fit a
// signed 16-bit number, and the letter phone 0x108 does not fit a byte.
TEST(AcModLoaderTest, EveryTableIsWhatTheBuilderGot) {
  ModelSpec spec;
  const RandomMixtures mixtures(1, 5, 3, 30);
  mixtures.FillIn(spec);
  spec.scoreOffset = 40000;
  spec.scoreShift = 2;
  spec.modeWord = 4;
  spec.confidenceScale = 900;
  spec.maySkipUnits = true;
  spec.wordPenalty = 77;
  spec.secondWordPenalty = 78;
  spec.languageModelPercent = 120;
  spec.referenceState = 3;
  spec.garbageState = 4;
  spec.anySpeechState = 5;
  spec.infoStrings = {"German", "16 kHz"};
  spec.phonemeVersion = {3, 1};
  // State ids begin with the group states. The next line makes three of them, ids 0 to 2, so the
  // five direct states have the ids 3 to 7, and members of groups must come from that range.
  spec.groups = {{3, 5}, {}, {4, 6, 7}};
  spec.groupStates = {{{2, -5, true, false}}, {}, {{0, 100, false, true}, {1, 0, true, true}}};
  // The filler state needs a first group with a member. Group state 2 begins with group 0, whose
  // members are 3 and 5; group state 1 has no groups and would be refused here.
  spec.silenceState = 2;
  spec.userWordBoundaryState = 1;
  spec.nbrTransformSets = 2;
  spec.transformSetOfState = {0, 1, 0, 1, 1};
  // A first state and an end, both counted in direct states. The end lies beyond the five there
  // are, on purpose: it is cut to 5 on loading rather than refused.
  spec.adaptedStates = {2, 9};
  spec.wordPhones = {9, 8, 7};
  spec.letterPhones = {7, 0x108};
  spec.rules = {{" a ", " b b "}};
  // What the engine only keeps.
  const auto bytes = [](std::initializer_list<std::uint8_t> values) {
    const auto span = std::as_bytes(std::span(values));
    return std::vector(span.begin(), span.end());
  };
  spec.rawSections = {{id::kMixtureData0708, 0x10000, bytes({1, 2})},
                      {id::kMixtureData0709, 0x10000, bytes({3})},
                      {id::kData541180c8, 0x10000, bytes({4, 5, 6})}};
  const Ref<AcMod> model = LoadModel(spec);

  const AcModHeader& header = model->GetHeader();
  EXPECT_THAT(header.section0708, ElementsAreArray(bytes({1, 2})));
  EXPECT_THAT(header.section0709, ElementsAreArray(bytes({3})));
  EXPECT_THAT(model->BorrowSection541180c8(), ElementsAreArray(bytes({4, 5, 6})));
  EXPECT_EQ(header.ModelType(), 0);
  EXPECT_EQ(header.scoreOffset, 40000);
  EXPECT_EQ(header.scoreShift, 2);
  EXPECT_EQ(header.modeWord, 4);
  EXPECT_EQ(header.confidenceScale, 900u);
  EXPECT_TRUE(header.maySkipUnits);
  EXPECT_EQ(header.wordPenalty, 77);
  EXPECT_EQ(header.secondWordPenalty, 78);
  EXPECT_EQ(header.languageModelPercent, 120);
  EXPECT_EQ(header.referenceState, 3u);
  EXPECT_EQ(header.garbageState, 4u);
  EXPECT_EQ(header.anySpeechState, 5u);
  EXPECT_EQ(header.featureDim, 30u);
  EXPECT_EQ(header.nnElementSize, 1u);
  // Three group states and five direct ones.
  EXPECT_EQ(header.NbrStates(), 8u);
  EXPECT_EQ(header.silenceState, 2u);
  EXPECT_EQ(header.userWordBoundaryState, 1u);

  // Three components of 30 one-byte means take 90 bytes per state, and three one-byte weights take
  // 3, which gives the steps of both offset tables.
  EXPECT_THAT(header.stateMeanOffsets, ElementsAre(0, 90, 180, 270, 360));
  EXPECT_THAT(header.stateComponentOffsets, ElementsAre(0, 3, 6, 9, 12));
  EXPECT_THAT(header.stateComponentCounts, ElementsAreArray(mixtures.counts));
  EXPECT_THAT(header.means, ElementsAreArray(mixtures.means));
  EXPECT_THAT(header.componentWeights, ElementsAreArray(mixtures.weights));
  EXPECT_THAT(header.precisions, IsEmpty());
  EXPECT_FALSE(header.hasParamSetData);

  EXPECT_THAT(header.GroupMembers(0), ElementsAre(3, 5));
  EXPECT_THAT(header.GroupMembers(1), IsEmpty());
  EXPECT_THAT(header.GroupMembers(2), ElementsAre(4, 6, 7));
  EXPECT_THAT(header.GroupsOf(0), ElementsAre(2));
  EXPECT_THAT(header.GroupsOf(1), IsEmpty());
  EXPECT_THAT(header.GroupsOf(2), ElementsAre(0, 1));
  // Entries are counted through all group states: state 0 has one and state 1 none, so those of
  // state 2 begin at entry 1.
  EXPECT_EQ(header.FirstGroupStateEntry(2), 1u);
  // An entry holds its offset times 4, plus 2 for the first flag and 1 for the second: -5 with
  // only the first flag is -18, and 100 with only the second is 401. An arithmetic shift right by
  // 2 gives the signed offset back, as -18 >> 2 is -5.
  EXPECT_THAT(header.groupStateOffsets, ElementsAre(-5 * 4 + 2, 100 * 4 + 1, 3));

  const AcModSpaClasses& spa = model->BorrowSpaClasses();
  // The first byte is the number of sets, not the set of state 0. State 0 has no entry of its own,
  // so the set of direct state i, from 1 on, stands at index i.
  EXPECT_THAT(spa.classes, ElementsAre(2, 1, 0, 1, 1));
  EXPECT_EQ(spa.firstAdapted, 2u);
  EXPECT_EQ(spa.endAdapted, 5u);  // there are no more states

  EXPECT_THAT(model->BorrowWordPhones(), ElementsAre(9, 8, 7));
  EXPECT_THAT(model->BorrowLetterPhones(), ElementsAre(7, 0x108));
  const AcModPhonemeSet& phonemes = model->BorrowPhonemeSet();
  EXPECT_EQ(phonemes.nbrSymbols, 3);
  EXPECT_EQ(phonemes.nbrRules, 1);
  // The length is given because the text contains NULs. Symbols are padded to a common width, here
  // one character and its NUL.
  EXPECT_EQ(std::string_view(phonemes.symbols.data(), phonemes.symbols.size()),
            std::string_view("a\0b\0#\0", 6));
  // Pattern and replacement share one width, that of the longest text with its NUL: " b b " needs
  // 6 bytes, so " a " is followed by three NULs.
  EXPECT_EQ(std::string_view(phonemes.rules.data(), phonemes.rules.size()),
            std::string_view(" a \0\0\0 b b \0", 12));
  EXPECT_EQ(model->BorrowPhoneLoop().NbrChains(), 0u);
  EXPECT_EQ(model->BorrowPhoneticTree().pausePhone, 2);  // "#"

  EXPECT_EQ(model->GetDependencyInfo().type, 0x10180010u);
  EXPECT_EQ(model->GetDependencyInfo().identity, "test model");
  EXPECT_EQ(model->BorrowInfoStrings(), "German|16 kHz");
  EXPECT_EQ(model->BorrowLanguageInfo().phonemeVersionText, "3.1");
  EXPECT_EQ(model->BorrowLanguageInfo().versionText, "3.0.0");
}

// In models of type 1, mean and variance code share a u16, and loading splits them: the code
// becomes a precision, and its log variances are added up with the component's weight into one
// constant. The packed means and the weights are then dropped, which the last two checks show.
TEST(AcModLoaderTest, PackedMixturesAreUnpacked) {
  // Two sets, of one and of two dimensions. State 0 has two components in the first and one in the
  // second, state 1 one in the second. Code 9 has precision 1335 and log variance -2; code 63 has 8
  // and 13; code 0 has 32767 and -17.
  const std::uint8_t counts[] = {2, 1, 0, 1}, weights[] = {20, 1, 7, 0};
  // The stored mean is negated within a byte, so the values at the edges matter: 0 stays 0, 255 is
  // stored as 1, and 1 as 255. The first mean, 0xCC with code 9, becomes (9 << 9) | 0x34 = 0x1234.
  const std::uint8_t means[] = {0xCC, 0, 255, 1, 2, 3}, codes[] = {9, 63, 63, 0, 0, 9};
  ModelSpec spec;
  spec.type = 1;
  spec.featureDim = 3;
  spec.paramSets = {{.dimStart = 0}, {.dimStart = 1}};
  spec.nbrDirectStates = 2;
  spec.componentCounts = counts;
  spec.weights = weights;
  spec.means = means;
  spec.varianceCodes = codes;
  const Ref<AcMod> model = LoadModel(spec);
  const AcModHeader& header = model->GetHeader();
  EXPECT_THAT(header.means, ElementsAreArray(means));
  EXPECT_THAT(header.precisions, ElementsAre(1335, 8, 8, 32767, 32767, 1335));
  // A component sums over the dimensions of its own set. The first two have one dimension, the
  // last two have two: the third has codes 63 and 0 and weight 7, which makes 7 + 13 - 17 = 3.
  EXPECT_THAT(header.componentConstants, ElementsAre(20 - 2, 1 + 13, 7 + 13 - 17, 0 - 17 - 2));
  EXPECT_THAT(header.packedMeans, IsEmpty());
  EXPECT_THAT(header.componentWeights, IsEmpty());
}

TEST(AcModLoaderTest, PackedStatesWithoutComponentsNeedNoOffsets) {
  const RandomMixtures mixtures(1, 4, 2, 24);
  const std::uint8_t counts[4] = {};
  ModelSpec spec;
  spec.type = 1;
  mixtures.FillIn(spec);
  spec.componentCounts = counts;
  // The nullopt takes the section out of the model, instead of storing an empty one.
  spec.rawSections = {{id::kStateComponentOffsets, 0x10000, std::nullopt}};
  // The eight stored components still get their constants, four states times two, although the
  // counts assign none of them to a state.
  EXPECT_THAT(LoadModel(spec)->GetHeader().componentConstants, SizeIs(mixtures.weights.size()));
}

// A network of one layer: five outputs from 26 features.
struct SmallNetwork {
  std::vector<std::int16_t> weights = std::vector<std::int16_t>(5 * 26, 3);
  std::vector<std::int32_t> biases = {1, 2, 3, 4, 5};

  void FillIn(ModelSpec& spec) const {
    spec.type = 2;
    spec.featureDim = 26;
    spec.nbrDirectStates = 7;
    spec.networkInfo = NNInfo{};
    spec.networkLayers = {{26, 5, NNActivation::Linear, 4, weights, biases}};
    // One entry for each of the seven direct states. The network has five outputs, so the two
    // direct states beyond them need a list each in nnLists, and the units in these lists must be
    // outputs, 0 to 4.
    spec.nnMap = {10, 20, 30, 40, 50, 60, 70};
    spec.nnLists = {{0, 4}, {3}};
  }
};

TEST(AcModLoaderTest, NetworkModelKeepsItsMaps) {
  const SmallNetwork network;
  ModelSpec spec;
  network.FillIn(spec);
  const Ref<AcMod> model = LoadModel(spec);
  const AcModHeader& header = model->GetHeader();
  ASSERT_NE(header.network, nullptr);
  EXPECT_EQ(header.network->GetOutputDim(), 5u);
  EXPECT_THAT(header.network->layers()[0].biases, ElementsAreArray(network.biases));
  EXPECT_EQ(header.nnElementSize, 1u);
  EXPECT_THAT(header.nnMap, ElementsAreArray(spec.nnMap));
  ASSERT_THAT(header.nnLists, SizeIs(2));
  EXPECT_THAT(header.nnLists[0], ElementsAre(0, 4));
  EXPECT_THAT(header.nnLists[1], ElementsAre(3));
}

std::vector<std::byte> BytesOf(const ByteWriter& out) {
  return {out.bytes().begin(), out.bytes().end()};
}

// The bytes of a section as the builder writes it.
std::vector<std::byte> SectionOf(const ModelSpec& spec, SectionId section) {
  const std::vector<std::byte> model = authoring::BuildModel(spec);
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const BlockStreamReader stream(OpenMemoryReader(model, memory), memory);
  const auto bytes = stream.OpenSection(section, 0)->bytes();
  return {bytes.begin(), bytes.end()};
}

// Overwrites a value of the section that the builder writes.
template <class T>
void Patch(ModelSpec& spec, SectionId section, std::size_t at, std::type_identity_t<T> value,
           StreamVersion version = 0x10000) {
  std::vector<std::byte> bytes = SectionOf(spec, section);
  StoreLe<T>(bytes.data() + at, value);
  spec.rawSections.push_back({section, version, std::move(bytes)});
}

void Resize(ModelSpec& spec, SectionId section, int difference, StreamVersion version = 0x10000) {
  std::vector<std::byte> bytes = SectionOf(spec, section);
  // A negative difference wraps around when converted, and the unsigned sum wraps back: 10 and -1
  // give 9. Bytes added at the end are zero.
  bytes.resize(bytes.size() + static_cast<std::size_t>(difference));
  spec.rawSections.push_back({section, version, std::move(bytes)});
}

TEST(AcModLoaderTest, OldHeaderHasDefaults) {
  ModelSpec spec;
  std::vector<std::byte> header = SectionOf(spec, id::kHeader);
  // Cuts the header to its older length; it is then stored with the version 0x10000.
  header.resize(72);
  spec.rawSections = {{id::kHeader, 0x10000, header}};
  const Ref<AcMod> model = LoadModel(spec);
  EXPECT_EQ(model->GetHeader().featureDim, 24u);
  EXPECT_EQ(model->GetHeader().confidenceScale, 1000u);
  EXPECT_EQ(model->GetHeader().languageModelPercent, 400);
  EXPECT_EQ(LoadModel({})->GetHeader().languageModelPercent, 400) << "a newer one may leave it out";
}

// Version 0x10000 stores the roots as i16 and nodes of 6 bytes, and loading turns both into the
// wider form. Signed and unsigned values must be widened differently: root 0xFFFE means -2 and
// becomes 0xFFFFFFFE, and the tag byte 0xFF becomes -1, while the child 255 must stay 255.
TEST(AcModLoaderTest, OldTreeIsWidened) {
  ModelSpec spec;
  spec.nbrDirectStates = 4;
  ByteWriter header, roots, nodes;
  for (const std::uint16_t value : {1, 0, 1}) header.U16(value);
  for (const std::uint8_t value : {2, 0, 200, 9}) header.U8(value);
  for (const std::uint16_t value : {0, 0xFFFE}) roots.U16(value);
  // Tag in byte 0, question as u16 in bytes 2 and 3, then the children for no and yes in one byte
  // each.
  const std::uint8_t kNodes[3][6] = {
      {0xFF, 0, 0, 0, 1, 2}, {0x80, 0, 3, 0, 255, 0}, {0x80, 0, 4, 0, 1, 0}};
  nodes.Bytes(AsBytes(kNodes, sizeof kNodes));
  spec.rawSections = {{id::kTreeHeader, 0x10000, BytesOf(header)},
                      {id::kTreesPerPhone, 0x10000, std::vector(1, std::byte{1})},
                      {id::kTreeAnswers, 0x10000, std::vector(201, std::byte{0})},
                      {id::kTreeRoots, 0x10000, BytesOf(roots)},
                      {id::kTreeNodes, 0x10000, BytesOf(nodes)}};
  const Ref<AcMod> model = LoadModel(spec);
  const PhoneticTree& tree = model->BorrowPhoneticTree();
  EXPECT_EQ(tree.anyPhone, 200);
  EXPECT_EQ(tree.pausePhone, 9);
  EXPECT_THAT(tree.roots, ElementsAre(0, 0xFFFFFFFE));
  ASSERT_THAT(tree.nodes, SizeIs(3));
  EXPECT_EQ(tree.nodes[0].tag, -1);
  EXPECT_EQ(tree.nodes[0].no, 1);
  EXPECT_EQ(tree.nodes[0].yes, 2);
  EXPECT_EQ(tree.nodes[1].question, 3);
  EXPECT_EQ(tree.nodes[1].no, 255);
}

// Two groups: nothing, and the chains (1 0) and (2).
std::vector<std::byte> StoredPhoneLoop() {
  ByteWriter out;
  // The values v0 to v11. Those that matter are v6, the boundary state 2; v7, three phones; v8,
  // two chains; v9 and v10, the entry penalty and the start score; and v11, the group that is
  // looped through, 1.
  for (const std::uint32_t value : {100, 101, 102, 103, 104, 105, 2, 3, 2, 109, 110, 1}) {
    out.U32(value);
  }
  // The phones 1, 0 and 2; the last 0 pads them to a multiple of 4 bytes.
  for (const std::uint16_t phone : {1, 0, 2, 0}) out.U16(phone);
  // The first four values are indexes into this same array, and the array of chain starts begins
  // at index 4. Group 0 runs from 4 to 4 and is empty, group 1 from 4 to 6 and has two chains,
  // group 2 is empty again. From index 4 on stand the phones: chain 0 is phones 0 to 2, chain 1
  // phones 2 to 3.
  for (const std::uint32_t offset : {4, 4, 6, 6, 0, 2, 3}) out.U32(offset);
  return BytesOf(out);
}

TEST(AcModLoaderTest, PhoneLoopHasChainsOfPhones) {
  ModelSpec spec;
  spec.nbrDirectStates = 4;
  spec.rawSections = {{id::kPhoneLoop, 0x10000, StoredPhoneLoop()}};
  const Ref<AcMod> model = LoadModel(spec);
  const AcModPhoneLoop& groups = model->BorrowPhoneLoop();
  EXPECT_EQ(groups.values[5], 105u);
  EXPECT_EQ(groups.BoundaryState(), 2u);
  EXPECT_EQ(groups.EntryPenalty(), 109u);
  EXPECT_EQ(groups.StartScore(), 110u);
  ASSERT_EQ(groups.NbrChains(), 2u);
  EXPECT_THAT(groups.Chain(0), ElementsAre(1, 0));
  EXPECT_THAT(groups.Chain(1), ElementsAre(2));

  // The other direction: the builder must write the same bytes from the groups themselves. It is
  // given two groups and has to add the empty third one that the stored form demands.
  ModelSpec same;
  same.nbrDirectStates = 4;
  same.phoneLoop = {.boundaryState = 2,
                    .entryPenalty = 109,
                    .startScore = 110,
                    .group = 1,
                    .groups = {{}, {{1, 0}, {2}}}};
  std::vector<std::byte> expected = StoredPhoneLoop();
  std::fill_n(expected.begin(), 24, std::byte{0});  // values that nobody reads
  EXPECT_EQ(SectionOf(same, id::kPhoneLoop), expected);
}

TEST(AcModLoaderTest, PhoneLoopIsChecked) {
  // Byte positions in StoredPhoneLoop: 12 u32 come first, then four u16 with the padding.
  constexpr std::size_t kPhones = 12 * 4, kOffsets = kPhones + 8;
  const struct {
    const char* what;
    std::size_t at;
    std::uint32_t value;
  } kCases[] = {{"boundary state", 6 * 4, 5},         {"group", 11 * 4, 6},
                {"huge group", 11 * 4, 0xFFFFFFFF},   {"phone", kPhones, 3},
                {"chains descend", kOffsets + 4, 7},  {"chains outside", kOffsets + 8, 7},
                {"phones descend", kOffsets + 16, 3}, {"phones outside", kOffsets + 24, 4}};
  for (const auto& c : kCases) {
    ModelSpec spec;
    spec.nbrDirectStates = 4;
    std::vector<std::byte> stored = StoredPhoneLoop();
    StoreLe<std::uint32_t>(stored.data() + c.at, c.value);
    spec.rawSections = {{id::kPhoneLoop, 0x10000, std::move(stored)}};
    EXPECT_THROW(LoadModel(spec), DataError) << c.what;
  }
}

TEST(AcModLoaderTest, SecondNeuralNetworkIsTheModels) {
  const SmallNetwork network;
  ModelSpec spec;
  network.FillIn(spec);
  // Fetched before the next line takes the section out of the spec.
  const std::vector<std::byte> stored = SectionOf(spec, id::kDistNetwork);
  // Without kDistNetwork, the model's network is the second kNeuralNetSection; the first belongs
  // to the front end. With just one there is none left for the model, and that is an
  // InternalError, not a DataError.
  spec.rawSections = {{id::kDistNetwork, 0x10000, {}}, {kNeuralNetSection, 0x10000, stored}};
  try {
    LoadModel(spec);
    FAIL() << "One network is the front end's";
  } catch (const InternalError& error) {
    EXPECT_EQ(error.code(), 0xc108a4d7u);
  }
  spec.rawSections.push_back({kNeuralNetSection, 0x10000, stored});
  EXPECT_EQ(LoadModel(spec)->GetHeader().network->GetOutputDim(), 5u);
}

// Four states with two components of 24 dimensions each.
ModelSpec SmallSpec() {
  // Static, so that arrays which the returned spec may refer to outlive the call.
  static const RandomMixtures mixtures(1, 4, 2, 24);
  ModelSpec spec;
  mixtures.FillIn(spec);
  return spec;
}

TEST(AcModLoaderTest, AFewBytesAtTheEndDoNotHurt) {
  for (const auto& [section, version] : {std::pair{id::kHeader, 0x10100u},
                                         {id::kTreeHeader, 0x10100u},
                                         {id::kPhonemeSetHeader, 0x10000u},
                                         {id::kPhoneLoop, 0x10000u}}) {
    // A missing byte is refused, up to three more pass as padding, and a whole u32 more is
    // refused.
    for (const int extra : {-1, 3, 4}) {
      ModelSpec spec = SmallSpec();
      Resize(spec, section, extra, version);
      if (extra == 3) {
        EXPECT_NO_THROW(LoadModel(spec)) << std::hex << section;
      } else {
        EXPECT_THROW(LoadModel(spec), DataError) << std::hex << section << ' ' << extra;
      }
    }
  }
  // The count and two phones take 6 bytes. Two more fill them up to a multiple of 4 and are
  // accepted; a third is not.
  for (const int extra : {-1, 2, 3}) {
    ModelSpec spec = SmallSpec();
    spec.wordPhones = {5, 6};
    Resize(spec, id::kWordPhones, extra);
    if (extra == 2) {
      EXPECT_THAT(LoadModel(spec)->BorrowWordPhones(), ElementsAre(5, 6));
    } else {
      EXPECT_THROW(LoadModel(spec), DataError) << extra;
    }
  }
}

TEST(AcModLoaderTest, TablesThatDoNotFitAreRefused) {
  // Static, because the cases are lambdas without captures, kept as plain function pointers, and
  // such lambdas can use no automatic variables of the test. SmallSpec has 8 components, but these
  // counts add up to 9. Code 64 fits the 7 bits of the packed form, yet the codes end at 63.
  static const std::uint8_t kManyComponents[] = {2, 2, 2, 3}, kCodes[24 * 8] = {64};
  // Both tables go wrong at the last state alone. Its two components take 48 means from 145 on, to
  // 193 of 192, and two weights from 7 on, to 9 of 8. That states share means, as states 0 and 2
  // do, is no error.
  static const std::uint32_t kOffsets[] = {0, 1, 0, 24 * 6 + 1}, kComponents[] = {0, 0, 0, 7};
  static const SmallNetwork kNetwork;
  const std::pair<const char*, void (*)(ModelSpec&)> kCases[] = {
      {"too many states",
       [](ModelSpec& spec) {
         spec = {};
         // The limit of 32768 counts all states, and the group state comes on top of these.
         spec.nbrDirectStates = 32768;
       }},
      {"mixture states",
       [](ModelSpec& s) { Patch<std::uint16_t>(s, id::kHeader, 60, 5, 0x10100); }},
      {"feature dimension",
       [](ModelSpec& s) {
         s = {};
         s.featureDim = 0x10000;
       }},
      {"transform factors",
       [](ModelSpec& s) {
         s = {};
         s.featureDim = 0xFFFF;
         s.nbrTransformSets = 255;
       }},
      {"filler state", [](ModelSpec& spec) { spec.silenceState = 1; }},
      {"scored state", [](ModelSpec& s) { Patch<std::uint32_t>(s, id::kHeader, 40, 5, 0x10100); }},
      {"empty filler group", [](ModelSpec& spec) { spec.groups = {{}, {1}}; }},
      {"no filler group", [](ModelSpec& spec) { spec.groupStates = {{}}; }},
      {"member is a group state", [](ModelSpec& spec) { spec.groups = {{1, 0}}; }},
      {"member is no state", [](ModelSpec& spec) { spec.groups = {{1, 5}}; }},
      {"no such group", [](ModelSpec& spec) { spec.groupStates = {{{0}, {1}}}; }},
      {"group offsets descend", [](ModelSpec& s) { Patch<std::uint16_t>(s, id::kGroups, 2, 1); }},
      {"a later group offset descends",
       [](ModelSpec& spec) {
         spec.groups = {{1}, {2}};  // offsets 3, 4, 5
         // Turns 3, 4, 5 into 3, 4, 3: the first group is still in order, so a check of the first
         // pair would not be enough.
         Patch<std::uint16_t>(spec, id::kGroups, 4, 3);
       }},
      {"group offset outside", [](ModelSpec& s) { Patch<std::uint16_t>(s, id::kGroups, 2, 7); }},
      {"groups cut", [](ModelSpec& spec) { Resize(spec, id::kGroups, -2); }},
      {"too many components", [](ModelSpec& spec) { spec.componentCounts = kManyComponents; }},
      {"means outside", [](ModelSpec& spec) { spec.meanOffsets = kOffsets; }},
      {"weights outside", [](ModelSpec& spec) { spec.componentOffsets = kComponents; }},
      {"no means", [](ModelSpec& spec) { spec.means = {}; }},
      {"counts cut", [](ModelSpec& spec) { Resize(spec, id::kStateComponentCounts, -1); }},
      {"offsets cut", [](ModelSpec& spec) { Resize(spec, id::kStateMeanOffsets, -4); }},
      {"variance code",
       [](ModelSpec& spec) {
         spec.type = 1;
         spec.varianceCodes = kCodes;
       }},
      {"means shared too often",
       [](ModelSpec& spec) {
         static const RandomMixtures shared(1, 1, 255, 100);
         static const std::vector<std::uint8_t> counts(3000, 255);
         static const std::vector<std::uint32_t> offsets(3000, 0);
         spec = {};
         spec.type = 1;
         shared.FillIn(spec);
         // Every range is inside its table, but 3000 states that each use the same 25500 means
         // refer to 76.5 million values. These lines must follow FillIn, which sets the sizes for
         // one state.
         spec.nbrDirectStates = 3000;
         spec.componentCounts = counts;
         spec.meanOffsets = spec.componentOffsets = offsets;
       }},
      // Without components, so that nothing else is wrong.
      {"sets descend",
       [](ModelSpec& spec) {
         spec = {};
         spec.paramSets = {{.dimStart = 4}, {}};
       }},
      {"set outside",
       [](ModelSpec& spec) {
         spec = {};
         spec.paramSets = {{.dimStart = 25}};
       }},
      {"sets cut",
       [](ModelSpec& spec) {
         spec.paramSets = {{}};
         Resize(spec, id::kParamSets, -1);
       }},
      {"no sets",
       [](ModelSpec& spec) {
         spec.rawSections = {{id::kParamSets, 0x10000, std::vector(1, std::byte{0})}};
       }},
      {"no transform set",
       [](ModelSpec& spec) {
         // State 2 names a set that does not exist. It has to lie in the adapted range below, 1 up
         // to but not including 3, as the rule on sets concerns adapted states.
         spec.transformSetOfState = {0, 0, 1, 0};
         spec.adaptedStates = {1, 3};
       }},
      {"transform sets cut",
       [](ModelSpec& spec) {
         spec.adaptedStates = {1, 4};
         Resize(spec, id::kSpaClasses, -1);
       }},
      {"adapted states cut",
       [](ModelSpec& spec) {
         spec.adaptedStates = {1, 4};
         Resize(spec, id::kAdaptedStates, -1);
       }},
      {"no transform sets",
       [](ModelSpec& spec) { spec.rawSections = {{id::kSpaClasses, 0x10000, {}}}; }},
      {"leaf", [](ModelSpec& s) { Patch<std::uint16_t>(s, id::kTreeNodes, 2, 5, 0x10100); }},
      {"rules cut",
       [](ModelSpec& spec) {
         spec.rules = {{" a ", " b "}};
         Resize(spec, id::kRewriteRules, -1);
       }},
      {"symbols cut", [](ModelSpec& spec) { Resize(spec, id::kPhoneSymbols, -1); }},
      {"no tree", [](ModelSpec& spec) { spec.rawSections = {{id::kTreeHeader, 0x10100, {}}}; }},
      {"phone loop", [](ModelSpec& s) { Patch<std::uint32_t>(s, id::kPhoneLoop, 32, 0xFFFFFFFF); }},
      {"network maps cut",
       [](ModelSpec& spec) {
         // The assignment clears the mixtures of SmallSpec and yields the spec itself, so FillIn
         // starts from an empty one.
         kNetwork.FillIn(spec = {});
         Resize(spec, id::kNetworkMaps, -2);
       }},
      {"map too short",
       [](ModelSpec& spec) {
         kNetwork.FillIn(spec = {});
         spec.nnMap.pop_back();
       }},
      {"missing list",
       [](ModelSpec& spec) {
         kNetwork.FillIn(spec = {});
         spec.nnLists.pop_back();
       }},
      {"unit is no output",
       [](ModelSpec& spec) {
         kNetwork.FillIn(spec = {});
         spec.nnLists[1] = {5};
       }},
      {"network for other features",
       [](ModelSpec& spec) {
         kNetwork.FillIn(spec = {});
         spec.featureDim = 27;
       }},
  };
  // The undamaged spec must load, or the errors below would say nothing about the damage.
  EXPECT_NO_THROW(LoadModel(SmallSpec()));
  for (const auto& [name, damage] : kCases) {
    ModelSpec spec = SmallSpec();
    damage(spec);
    try {
      LoadModel(spec);
      // Does not end the test, so the remaining cases still run. An exception that is no DataError
      // is not caught here and fails the test as well.
      ADD_FAILURE() << name << ": loaded";
    } catch (const DataError& error) {
      EXPECT_THAT(error.what(), ::testing::StartsWith("Invalid language file")) << name;
    }
  }
}

TEST(AcModLoaderTest, LaterVersionsAreRefused) {
  for (const SectionId section :
       {id::kHeader, id::kGroups, id::kMeans, id::kTreeNodes, id::kPhonemeSetHeader}) {
    ModelSpec spec = SmallSpec();
    // The bytes are the builder's own and just the version is raised, so nothing but the version
    // can be the reason for the error.
    spec.rawSections = {{section, 0x10200, SectionOf(spec, section)}};
    EXPECT_THROW(LoadModel(spec), VersionError) << std::hex << section;
  }
}

}  // namespace
}  // namespace tessal
