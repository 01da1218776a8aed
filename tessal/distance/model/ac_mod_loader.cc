/*
 * Turns the sections of a model stream into AcModTables and rejects a stream whose counts, offsets
 * or indices don't fit each other. Loader keeps each section's bytes in the tables' storage and
 * sets views into them, converting older or packed layouts on the way. Load() runs the steps in an
 * order that matters: the header's counts size the later tables, and checks wait until the tables
 * they compare are there. A failure leaves as an exception, so the caller gets complete tables or
 * none.
 */
#include "tessal/distance/model/ac_mod_loader.h"

#include <algorithm>
#include <utility>

#include "tessal/distance/model/ac_mod_sections.h"
#include "tessal/distance/model/mixture_unpacking.h"
#include "tessal/platform/bytes.h"

namespace tessal {
namespace {

namespace id = ac_mod_sections;

constexpr const char* kInvalid = "Invalid language file";
constexpr StreamVersion kVersion = 0x10000;
constexpr std::uint32_t kMaxStates = 32768;  // bits 15 and 16 of a state id are flags
// Factors of the speaker profile, for all transform sets together. Nothing else in a model file
// would tell a damaged number of sets from a true one, and each set costs memory.
constexpr std::uint32_t kMaxFactors = 1 << 18;
// Calculators remember something for each group, and for each state in each parameter set.
constexpr std::uint32_t kMaxGroups = 4096;
// The number of sets is stored in one byte, so without this limit a file could ask for up to 255.
constexpr std::size_t kMaxParamSets = 32;
// Of phone symbols and rewrite rules.
constexpr std::uint16_t kMaxTextWidth = 1024;
// States may share their means, so a small table can describe very many components, all of which
// are scored. So there is a limit to how many values may come on top of those that are stored: 8000
// states that share 200 components of 39 dimensions.
constexpr std::uint64_t kMaxSharedMeans = std::uint64_t{1} << 26;

// Throws with one text for whatever is wrong; code behind a call may rely on the condition.
void Check(bool condition) {
  if (!condition) throw DataError(kInvalid);
}

// offsets[i] .. offsets[i + 1] are lists in the same table, behind the offsets.
void CheckOffsets(std::span<const std::uint16_t> table, std::size_t nbrLists) {
  // The lowest offset allowed, as the entries start behind nbrLists + 1 offsets. With two lists,
  // {3, 5, 6, a, b, c} passes: list 0 is a, b and list 1 is c; the last offset may equal the
  // table's size.
  std::size_t last = nbrLists + 1;
  for (const std::uint16_t offset : table.first(nbrLists + 1)) {
    // Offsets may repeat, which makes an empty list, but not fall: readers subtract neighbours to
    // get a length, and a falling pair would wrap to a huge one.
    Check(offset >= last && offset <= table.size());
    last = offset;
  }
}

// Good for one Load(), which moves the tables out. The stream is held by reference and must
// outlive the loader.
class Loader {
 public:
  Loader(const BlockStreamReader& stream, MemoryResource* resource)
      : stream_(stream), resource_(resource), tables_(resource) {}

  AcModTables Load() {
    tables_.section541180c8 = Fetch<std::byte>(id::kData541180c8);
    LoadSpaClasses();
    tables_.wordPhones = LoadPhoneList(id::kWordPhones);
    tables_.letterPhones = LoadPhoneList(id::kLetterPhones);
    // The SPA classes are already read but can't be checked before this step, as their check needs
    // featureDim and nbrDirectStates.
    LoadHeader();
    CheckSpaClasses();
    LoadGroups();
    // Has to come before the mixtures: nbrParamSets gives the size of the component counts, and
    // the set boundaries give the number of values in a component.
    LoadParamSets();
    LoadMixtures();
    // Has to come before the phone loop, whose phones are checked against treesPerPhone.
    LoadTree();
    LoadPhonemeSet();
    LoadPhoneLoop();
    LoadNetwork();
    return std::move(tables_);
  }

 private:
  // Views of these bytes end up in the tables, so the bytes must stay where they are while more
  // buffers are added and when Load() moves the tables out.
  std::span<std::byte> Keep(Buffer section) {
    tables_.storage.push_back(std::move(section));
    return tables_.storage.back().bytes();
  }

  // A table that may be missing, as whole values of T.
  template <class T>
  std::span<T> Fetch(SectionId section, StreamVersion accepted = kVersion) {
    // The result is empty for a missing section as well as for an empty one; where that matters,
    // callers ask HasSection(). It is writable because packed mixtures are converted in place.
    std::optional<Buffer> bytes = stream_.FetchSection(section, 0, accepted);
    if (!bytes) return {};
    Keep(std::move(*bytes));
    return tables_.storage.back().as<T>();
  }

  // A table that is missing or has at least `count` values, of which these are kept.
  template <class T>
  std::span<const T> FetchSized(SectionId section, std::size_t count) {
    // Missing is accepted even when count is above 0, so a caller that needs the table must test
    // for an empty span. A table that is there but too short is an error.
    if (!stream_.HasSection(section)) return {};
    const std::span<const T> table = Fetch<T>(section);
    Check(table.size() >= count);
    return table.first(count);
  }

  Section OpenRequired(SectionId section, StreamVersion accepted) const {
    std::optional<Section> found = stream_.OpenSection(section, 0);
    Check(found.has_value());
    // OpenSection() isn't told which versions are accepted, unlike FetchSection(), so the test is
    // made here. A missing section is a DataError, an unsuitable version a VersionError.
    if (!IsVersionAccepted(found->version(), accepted)) {
      throw VersionError(accepted, found->version());
    }
    return std::move(*found);
  }

  // Sections may be padded, so a rest smaller than one alignment unit passes. A longer rest means
  // that the layout isn't the one just read.
  static void CheckSectionEnd(const ByteReader& in) {
    in.Check(in.remaining() < kSectionAlignmentUnit);
  }

  void LoadSpaClasses() {
    AcModSpaClasses& spa = tables_.spaClasses;
    if (const auto range = stream_.FetchSection(id::kAdaptedStates, 0, kVersion)) {
      ByteReader in(range->bytes(), kInvalid);
      // State 0 stays outside the range: a stored 0 becomes 1, and CheckSpaClasses() starts at 1
      // too.
      spa.firstAdapted = std::max(in.U32(), 1u);
      spa.endAdapted = in.U32();
    }
    spa.classes = Fetch<std::uint8_t>(id::kSpaClasses);
    if (spa.classes.empty()) throw DataError("Invalid language file (no spa classes)");
  }

  void CheckSpaClasses() {
    AcModSpaClasses& spa = tables_.spaClasses;
    // With 39 dimensions, 6721 sets pass (262119 factors) and 6722 don't (262158).
    Check(spa.NbrSets() * tables_.header.featureDim <= kMaxFactors);
    // The stored end may lie beyond the model's states: 5000 becomes 3000 when there are 3000
    // direct states. Clipping comes first, so that classes are required just for states that
    // exist.
    spa.endAdapted = std::min(spa.endAdapted, tables_.header.nbrDirectStates);
    // Calculators transform the features of all states up to the end of the range.
    Check(spa.endAdapted <= spa.classes.size());
    for (std::uint32_t state = 1; state < spa.endAdapted; state++) {
      Check(spa.classes[state] < spa.NbrSets());
    }
  }

  std::span<const std::uint16_t> LoadPhoneList(SectionId section) {
    const std::optional<Buffer> bytes = stream_.FetchSection(section, 0, kVersion);
    if (!bytes) return {};
    ByteReader in(bytes->bytes(), kInvalid);
    const std::size_t count = in.U16();
    const auto values = in.Bytes(count * 2);
    // The count takes two bytes, so an even number of values ends off a four-byte boundary: 4
    // values make 10 bytes, padded to 12, which leaves 2.
    in.Check(in.remaining() <= 2);
    // Copied without the count, so that the kept buffer starts with the first value; the fetched
    // section is freed on return.
    Keep(Buffer::CopyOf(resource_, values));
    return tables_.storage.back().as<std::uint16_t>();
  }

  void LoadHeader() {
    AcModHeader& header = tables_.header;
    const Section section = OpenRequired(id::kHeader, 0x10100);
    ByteReader in(section.bytes(), kInvalid);
    header.typeWord = in.U16();
    header.maySkipUnits = in.U16() != 0;
    header.scoreOffset = in.U16();
    header.scoreShift = in.U16();
    in.Skip(4);
    header.nbrDirectStates = in.U32();
    header.nbrGroups = in.U32();
    header.nbrGroupEntries = in.U32();
    header.nbrGroupStates = in.U32();
    header.nbrGroupStateEntries = in.U32();
    header.silenceState = in.U32();
    header.userWordBoundaryState = in.U32();
    header.referenceState = in.U32();
    header.garbageState = in.U32();
    header.anySpeechState = in.U32();
    in.Skip(4);
    header.wordPenalty = in.U16();
    header.secondWordPenalty = in.U16();
    header.nbrMixtureStates = in.U16();
    header.modeWord = in.U16();
    in.Skip(4);
    header.featureDim = in.U32();
    // Older headers end before these fields; confidenceScale then keeps its default of 1000 and
    // languageModelPercent its 400.
    if (section.version() >= 0x10100) {
      header.confidenceScale = in.U32();
      const std::uint16_t limit = in.U16();
      // 0xFFFF stands for no value of its own and leaves the default.
      if (limit != 0xFFFF) header.languageModelPercent = limit;
    }
    CheckSectionEnd(in);

    // Both counts are tested before their sum, which has 32 bits and could wrap: 0xFFFFFFFF and 2
    // would add up to 1 and pass.
    Check(header.nbrDirectStates <= kMaxStates && header.nbrGroupStates <= kMaxStates &&
          header.NbrStates() <= kMaxStates);
    Check(header.nbrMixtureStates <= header.nbrDirectStates);
    Check(header.featureDim <= 0xFFFF);
  }

  void LoadGroups() {
    AcModHeader& header = tables_.header;
    const std::span<const std::uint16_t> all = Fetch<std::uint16_t>(id::kGroups);
    if (all.empty()) return;
    Check(header.nbrGroups <= kMaxGroups);
    // One section holds the group table, the group-state table and the entry offsets, back to
    // back. Two groups with 3 entries take 2 + 1 + 3 = 6 values, one group state with 2 entries
    // takes 4, so the offsets start at value 10. The sums have 64 bits because the entry counts
    // are still unchecked.
    const std::uint64_t groupSize = std::uint64_t{header.nbrGroups} + 1 + header.nbrGroupEntries;
    const std::uint64_t stateSize =
        std::uint64_t{header.nbrGroupStates} + 1 + header.nbrGroupStateEntries;
    // The first comparison keeps the subtraction in the second from wrapping.
    Check(groupSize <= all.size() && stateSize <= all.size() - groupSize);
    header.groupTable = all.first(groupSize);
    header.groupStateTable = all.subspan(groupSize, stateSize);
    const auto offsets = all.subspan(groupSize + stateSize);
    header.groupStateOffsets = {reinterpret_cast<const std::int16_t*>(offsets.data()),
                                offsets.size()};

    // Must precede the loops below: GroupMembers() and GroupsOf() cut their lists by these offsets
    // without checks.
    CheckOffsets(header.groupTable, header.nbrGroups);
    CheckOffsets(header.groupStateTable, header.nbrGroupStates);
    for (std::uint32_t group = 0; group < header.nbrGroups; group++) {
      for (const std::uint16_t member : header.GroupMembers(group)) {
        // Members must be direct states. A group state therefore can't lead to another group
        // state, and scoring one ends after a single level.
        Check(member >= header.nbrGroupStates && member < header.NbrStates());
      }
    }
    for (std::uint32_t state = 0; state < header.nbrGroupStates; state++) {
      for (const std::uint16_t group : header.GroupsOf(state)) Check(group < header.nbrGroups);
    }
    // Asked for the state behind the last, FirstGroupStateEntry() gives the number of entries in
    // use. In a table {2, 4, a, b} for one state that is 4 - 2 = 2, so two offsets are needed.
    Check(header.groupStateOffsets.size() >= header.FirstGroupStateEntry(header.nbrGroupStates));

    // Silence must be a group state whose first group has a member; the four states below may be
    // of either kind.
    Check(header.silenceState < header.nbrGroupStates);
    const auto fillerGroups = header.GroupsOf(header.silenceState);
    Check(!fillerGroups.empty() && !header.GroupMembers(fillerGroups[0]).empty());
    for (const std::uint32_t state : {header.userWordBoundaryState, header.referenceState,
                                      header.garbageState, header.anySpeechState}) {
      Check(state < header.NbrStates());
    }
  }

  void LoadParamSets() {
    AcModHeader& header = tables_.header;
    const std::span<const std::uint8_t> all = Fetch<std::uint8_t>(id::kParamSets);
    // An empty span doesn't tell whether the section is missing. Missing means one set over all
    // dimensions, while present but empty is an error.
    if (!stream_.HasSection(id::kParamSets)) return;
    // One count byte and four arrays of that many bytes, with no padding allowed: 3 sets take
    // exactly 13 bytes.
    Check(!all.empty() && all[0] >= 1 && all.size() == 1 + 4u * all[0]);
    const std::size_t count = all[0];
    Check(count <= kMaxParamSets);
    header.nbrParamSets = all[0];
    // Set before the loop below, since SetBegin() returns 0 without it.
    header.hasParamSetData = true;
    header.paramSetDimStart = all.subspan(1, count);
    header.paramSetMode = all.subspan(1 + count, count);
    header.paramSetWeight = all.subspan(1 + 2 * count, count);
    header.paramSetArray4 = all.subspan(1 + 3 * count, count);
    for (std::uint32_t set = 0; set < count; set++) {
      // Starts may not fall, nor may the last one exceed featureDim; otherwise SetSize() would
      // wrap. Starts 0, 13 and 26 with featureDim 39 give three sets of 13; equal starts give a
      // set without dimensions.
      Check(header.SetBegin(set) <= header.SetEnd(set));
    }
  }

  void LoadMixtures() {
    AcModHeader& header = tables_.header;
    const std::size_t states = header.nbrDirectStates;
    header.stateMeanOffsets = FetchSized<std::uint32_t>(id::kStateMeanOffsets, states);
    header.stateComponentOffsets = FetchSized<std::uint32_t>(id::kStateComponentOffsets, states);
    header.stateComponentCounts =
        FetchSized<std::uint8_t>(id::kStateComponentCounts, states * header.nbrParamSets);
    // The mark's presence alone selects the packed form; of the section itself just the version is
    // looked at.
    if (const auto version = stream_.GetSectionVersion(id::kPackedMark, 0)) {
      if (!IsVersionAccepted(*version, kVersion)) throw VersionError(kVersion, *version);
      LoadPackedMixtures();
      return;
    }
    header.means = Fetch<std::uint8_t>(id::kMeans);
    header.section0708 = Fetch<std::byte>(id::kMixtureData0708);
    header.packedMeans = Fetch<std::uint16_t>(id::kPackedMeans);
    header.componentWeights = Fetch<std::uint8_t>(id::kComponentWeights);
    header.section0709 = Fetch<std::byte>(id::kMixtureData0709);
    CheckMixtures(header.means.size(), header.packedMeans.size(), header.componentWeights.size());
  }

  // Precisions take the place of the packed values; what else the stream has for the unpacked form
  // is not read.
  void LoadPackedMixtures() {
    AcModHeader& header = tables_.header;
    const std::span<std::uint16_t> packed = Fetch<std::uint16_t>(id::kPackedMeans);
    const std::optional<Buffer> weights = stream_.FetchSection(id::kComponentWeights, 0, kVersion);
    const std::size_t nbrComponents = weights ? weights->size() : 0;
    // Comes before unpacking, which works from the header's offsets and counts. There are no means
    // yet, so 0 is passed and the packed values set the limit; each of them yields one mean and
    // one precision.
    CheckMixtures(0, packed.size(), nbrComponents);

    Keep(Buffer(resource_, nbrComponents * sizeof(std::int16_t)));
    const std::span<std::int16_t> constants = tables_.storage.back().as<std::int16_t>();
    // Components that no state refers to get a defined value this way.
    std::ranges::fill(constants, std::int16_t{0});
    if (nbrComponents != 0) {
      // Needs the packed values, so it must run before UnpackMeans(), which leaves precisions in
      // their place.
      UnpackConstants(header, packed, weights->as<std::uint8_t>(), constants);
    }
    Keep(Buffer(resource_, packed.size()));
    const std::span<std::uint8_t> means = tables_.storage.back().as<std::uint8_t>();
    Check(UnpackMeans(packed, means));
    // The header's packedMeans and componentWeights stay empty in this form: the packed values are
    // gone, and the weights are freed on return.
    header.precisions = packed;
    header.means = means;
    header.componentConstants = constants;
  }

  // The components of every state must lie inside the tables, of which a missing one has size 0.
  void CheckMixtures(std::size_t means, std::size_t packedMeans, std::size_t components) const {
    const AcModHeader& header = tables_.header;
    const std::span<const std::uint8_t> counts = header.stateComponentCounts;
    // Without components, as in a model scored by a network alone, the other mixture tables may be
    // missing. Missing counts end here too.
    if (std::ranges::all_of(counts, [](std::uint8_t count) { return count == 0; })) return;
    Check(!header.stateMeanOffsets.empty() && (means != 0 || packedMeans != 0));
    Check(components == 0 || !header.stateComponentOffsets.empty());
    // When both tables are there, the same offsets serve for both, so the shorter one sets the
    // limit.
    const std::uint64_t meansEnd = means == 0         ? packedMeans
                                   : packedMeans == 0 ? means
                                                      : std::min(means, packedMeans);
    std::uint64_t allValues = 0;
    for (std::uint32_t state = 0; state < header.nbrDirectStates; state++) {
      std::uint64_t nbrMeans = 0;
      std::uint64_t nbrComponents = 0;
      for (std::uint32_t set = 0; set < header.nbrParamSets; set++) {
        const std::uint64_t count = header.ComponentCount(state, set);
        nbrMeans += count * header.SetSize(set);
        nbrComponents += count;
        allValues += count * std::max(header.SetSize(set), 1u);  // a set may have no dimensions
      }
      // A state without components may have any offset, as nothing is read through it.
      if (nbrComponents == 0) continue;
      Check(header.stateMeanOffsets[state] + nbrMeans <= meansEnd);
      Check(components == 0 || header.stateComponentOffsets[state] + nbrComponents <= components);
    }
    // In the example given at the limit, 200 components of 39 values make 7800 for each state and
    // 62400000 for 8000 states, below the 67108864 allowed on top of the stored ones.
    Check(allValues <= meansEnd + kMaxSharedMeans);
  }

  void LoadTree() {
    PhoneticTree& tree = tables_.tree;
    const Section section = OpenRequired(id::kTreeHeader, 0x10100);
    // Before version 0x10100 the two phone numbers at the end took one byte each; now they take
    // two.
    const bool byteFields = section.version() < 0x10100;
    ByteReader in(section.bytes(), kInvalid);
    tree.nbrPhones = in.U16();
    tree.treeWord2 = in.U16();
    tree.nbrQuestions = in.U16();
    tree.nbrRootsPerPhone = in.U8();
    tree.treeByte7 = in.U8();
    tree.anyPhone = byteFields ? in.U8() : in.U16();
    tree.pausePhone = byteFields ? in.U8() : in.U16();
    CheckSectionEnd(in);

    tree.treesPerPhone = Fetch<std::uint8_t>(id::kTreesPerPhone);
    tree.answers = Fetch<std::uint8_t>(id::kTreeAnswers);
    tree.roots = LoadTreeRoots();
    tree.nodes = LoadTreeNodes();
    // Comes last because it needs the header's number of states and the tree's tables in place.
    tree.Check(tables_.header.NbrStates(), resource_);
  }

  // False for a missing section as well: the callers then go on to Fetch(), which returns an empty
  // span. When it is true the section exists, so they use the fetched buffer without a test.
  bool HasOldVersion(SectionId section) const noexcept {
    return stream_.GetSectionVersion(section, 0) == kVersion;
  }

  std::span<const std::uint32_t> LoadTreeRoots() {
    if (!HasOldVersion(id::kTreeRoots)) return Fetch<std::uint32_t>(id::kTreeRoots, 0x10100);
    const std::optional<Buffer> stored = stream_.FetchSection(id::kTreeRoots, 0, kVersion);
    const auto from = stored->as<std::int16_t>();
    Keep(Buffer(resource_, from.size() * sizeof(std::uint32_t)));
    const auto to = tables_.storage.back().as<std::uint32_t>();
    // The stored -2 becomes 0xFFFFFFFE; read without sign it would become 65534, an ordinary
    // number.
    std::ranges::copy(from, to.begin());  // with sign: -2 marks the same places in both forms
    return to;
  }

  std::span<const PhoneticTreeNode> LoadTreeNodes() {
    if (!HasOldVersion(id::kTreeNodes)) return Fetch<PhoneticTreeNode>(id::kTreeNodes, 0x10100);
    constexpr std::size_t kOldSize = 6;
    const std::optional<Buffer> stored = stream_.FetchSection(id::kTreeNodes, 0, kVersion);
    ByteReader in(stored->bytes(), kInvalid);
    // The division drops an incomplete node at the end: 20 bytes give 3 nodes, and 2 bytes are
    // ignored. The loop below thus can't read past the section.
    Keep(Buffer(resource_, stored->size() / kOldSize * sizeof(PhoneticTreeNode)));
    const auto to = tables_.storage.back().as<PhoneticTreeNode>();
    for (PhoneticTreeNode& node : to) {
      node.tag = in.Read<std::int8_t>();
      node.unused = in.U8();
      node.question = in.U16();
      node.no = in.U8();
      node.yes = in.U8();
    }
    return to;
  }

  void LoadPhonemeSet() {
    AcModPhonemeSet& phonemes = tables_.phonemeSet;
    const Section section = OpenRequired(id::kPhonemeSetHeader, kVersion);
    ByteReader in(section.bytes(), kInvalid);
    phonemes.nbrSymbols = in.U16();
    phonemes.nbrRules = in.U16();
    phonemes.symbolWidth = in.U16();
    phonemes.ruleWidth = in.U16();
    CheckSectionEnd(in);
    Check(phonemes.symbolWidth <= kMaxTextWidth && phonemes.ruleWidth <= kMaxTextWidth);

    // Kept apart from the spans, which are also empty when a table is there but its count or width
    // is 0.
    phonemes.hasRules = stream_.HasSection(id::kRewriteRules);
    phonemes.hasSymbols = stream_.HasSection(id::kPhoneSymbols);
    // A rule has two texts of ruleWidth characters: 10 rules of width 16 take 320.
    phonemes.rules = FetchSized<char>(id::kRewriteRules,
                                      std::size_t{phonemes.nbrRules} * 2 * phonemes.ruleWidth);
    phonemes.symbols = FetchSized<char>(id::kPhoneSymbols,
                                        std::size_t{phonemes.nbrSymbols} * phonemes.symbolWidth);
  }

  void LoadPhoneLoop() {
    AcModPhoneLoop& record = tables_.phoneLoop;
    const Section section = OpenRequired(id::kPhoneLoop, kVersion);
    ByteReader in(section.bytes(), kInvalid);
    for (std::uint32_t& value : record.values) value = in.U32();
    // Widened to 64 bits, so that neither the 5 added below nor the sizes in bytes can wrap,
    // whatever the file says.
    const std::uint64_t nbrFirst = record.values[7];
    const std::uint64_t nbrSecond = std::uint64_t{record.values[8]} + 5;
    // An odd first table is followed by one unused value, so that the 32-bit table starts on a
    // four-byte boundary. With 5 values it takes 12 bytes, and the second table begins at index 3
    // of the buffer seen as 32-bit values.
    const std::uint64_t firstSize = (nbrFirst + (nbrFirst & 1)) * sizeof(std::uint16_t);
    const auto tables = in.Bytes(firstSize + nbrSecond * sizeof(std::uint32_t));
    CheckSectionEnd(in);
    Keep(Buffer::CopyOf(resource_, tables));
    const Buffer& kept = tables_.storage.back();
    record.firstTable = kept.as<std::uint16_t>().first(nbrFirst);
    record.secondTable = kept.as<std::uint32_t>().subspan(firstSize / sizeof(std::uint32_t));
    CheckPhoneLoop(record);
  }

  void CheckPhoneLoop(const AcModPhoneLoop& record) const {
    const std::uint32_t nbrStates = tables_.header.NbrStates();
    // A model without states has no boundary state to check.
    Check(nbrStates == 0 || record.BoundaryState() < nbrStates);
    const std::span<const std::uint32_t> offsets = record.secondTable;
    // The second table has at least 5 values, so the subtraction can't wrap. The group needs an
    // entry behind its own, which is where it ends.
    Check(record.Group() < offsets.size() - 1);
    const std::uint32_t begin = offsets[record.Group()];
    const std::uint32_t end = offsets[record.Group() + 1];
    // The second table is used twice: a group's entries give a range of chains, and each chain's
    // entries in the same table give a range of phones. The end must be an index itself, since the
    // last chain reads offsets[end].
    Check(begin <= end && end < offsets.size());
    for (std::uint32_t chain = begin; chain < end; chain++) {
      Check(offsets[chain] <= offsets[chain + 1] && offsets[chain + 1] <= record.firstTable.size());
    }
    // Chain() may be called only now that its offsets are known to lie in the first table.
    for (std::uint32_t n = 0; n < record.NbrChains(); n++) {
      for (const PhoneId phone : record.Chain(n)) Check(phone < tables_.tree.treesPerPhone.size());
    }
  }

  void LoadNetwork() {
    AcModHeader& header = tables_.header;
    // Without maps the model has no network: header.network stays null and nnElementSize stays 1.
    if (!stream_.HasSection(id::kNetworkMaps)) return;
    // Fetch() keeps the section in the tables, so the map and the lists can point straight into
    // it.
    ByteReader in(Fetch<std::byte>(id::kNetworkMaps), kInvalid);
    const std::uint32_t mapCount = in.U32();
    header.nnMap = in.Array<std::uint16_t>(mapCount);
    in.AlignTo(4);
    const std::uint32_t listCount = in.U32();
    const auto lengths = in.Array<std::uint16_t>(listCount);
    in.AlignTo(4);
    // The lengths have been read by now, so a damaged listCount fails there and not by reserving
    // memory for it.
    tables_.nnLists.reserve(listCount);
    for (const std::uint16_t length : lengths) {
      tables_.nnLists.push_back(in.Array<std::uint16_t>(length));
    }
    // Taken after the last push_back(), which might have moved the elements.
    header.nnLists = tables_.nnLists;

    const StreamSectionSource source(stream_);
    if (stream_.HasSection(id::kDistNetwork)) {
      tables_.network = ReadSection<NeuralNetSection>(source, id::kDistNetwork, 0, resource_);
    } else {
      // The first of these belongs to the front end.
      if (stream_.NbrSections(kNeuralNetSection) < 2) throw InternalError(0xc108a4d7);
      tables_.network = ReadSection<NeuralNetSection>(source, kNeuralNetSection, 1, resource_);
    }
    // A plain pointer into the object that tables_.network holds; it is good as long as the tables
    // keep that.
    header.network = &tables_.network->net;
    header.nnElementSize = GetSizeOfNNType(header.network->GetInputType());
    CheckNetworkMaps();
  }

  void CheckNetworkMaps() const {
    const AcModHeader& header = tables_.header;
    const std::uint32_t outputs = header.network->GetOutputDim();
    Check(header.network->GetInputDim() == header.featureDim);
    // The first test guards the subtraction in the third. With 3000 direct states and 2500
    // outputs, the map needs 3000 entries and there must be at least 500 lists, for the states
    // beyond the outputs.
    Check(outputs <= header.nbrDirectStates && header.nnMap.size() >= header.nbrDirectStates &&
          header.nnLists.size() >= header.nbrDirectStates - outputs);
    for (const auto& list : header.nnLists) {
      for (const std::uint16_t unit : list) Check(unit < outputs);
    }
  }

  const BlockStreamReader& stream_;
  MemoryResource* resource_;
  AcModTables tables_;
};

}  // namespace

AcModTables LoadAcModTables(const BlockStreamReader& stream, MemoryResource* resource) {
  return Loader(stream, resource).Load();
}

}  // namespace tessal
