/*
 * Turns a ModelSpec into the bytes of an acoustic model, a stream of sections, and can load a
 * model from them. Defaults that several sections depend on are worked out first, in Resolved;
 * ModelWriter then reads both the spec and the resolved values, so that the counts in the header
 * agree with the tables written after it. The sections made here pass through
 * ModelWriter::Section, which gives way to a raw section of the same id in the spec. The remaining
 * functions supply data for a spec, such as variance codes and random mixtures, or tell the audio
 * type that fits a loaded model.
 */
#include "tessal/authoring/model_builder.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/model/ac_mod_sections.h"
#include "tessal/distance/model/variance_codes.h"
#include "tessal/platform/bytes.h"

namespace tessal::authoring {
namespace {

namespace id = ac_mod_sections;

// A ModelSpec with its defaults filled in.
struct Resolved {
  std::vector<ParamSet> sets;
  std::vector<std::uint32_t> meanOffsets;
  std::vector<std::uint32_t> componentOffsets;
  std::vector<std::vector<std::uint16_t>> groups;
  std::vector<std::vector<GroupStateEntry>> groupStates;
  bool withGroups = false;

  explicit Resolved(const ModelSpec& spec) : sets(spec.paramSets) {
    // There must be at least one set before FindOffsets runs, since it takes remainders by their
    // number. The set added here serves only the reckoning: WriteMixtures looks at the spec's own
    // sets and writes none if that list is empty.
    if (sets.empty()) sets.emplace_back();
    FindOffsets(spec);
    // The filler group must have members, so a model without states has no groups either.
    withGroups = !spec.withoutGroups && (spec.nbrDirectStates != 0 || !spec.groups.empty());
    if (withGroups) FindGroups(spec);
  }

 private:
  // `componentCounts` has an entry for each set of the first state, then for each set of the next,
  // and so on; an offset is noted only at a state's first set. With sets starting at 0 and 2, 3
  // features and the counts 2 and 1, the first state takes 2 * 2 + 1 * 1 = 5 means and 3
  // components, so the second state starts at mean 5 and component 3.
  void FindOffsets(const ModelSpec& spec) {
    std::uint32_t mean = 0;
    std::uint32_t component = 0;
    for (std::size_t i = 0; i < spec.componentCounts.size(); i++) {
      const std::size_t set = i % sets.size();
      if (set == 0) {
        meanOffsets.push_back(mean);
        componentOffsets.push_back(component);
      }
      // A set ends where the next one starts, so the sets must be in ascending order of
      // `dimStart`.
      const std::uint32_t end = set + 1 < sets.size() ? sets[set + 1].dimStart : spec.featureDim;
      component += spec.componentCounts[i];
      mean += spec.componentCounts[i] * (end - sets[set].dimStart);
    }
    // Offsets from the spec replace the whole computed list; the two are not merged.
    if (!spec.meanOffsets.empty()) {
      meanOffsets.assign(spec.meanOffsets.begin(), spec.meanOffsets.end());
    }
    if (!spec.componentOffsets.empty()) {
      componentOffsets.assign(spec.componentOffsets.begin(), spec.componentOffsets.end());
    }
  }

  // Unit numbers run over the group states first and the direct states after them. So the group
  // states must be settled before the default group can name its members. With 5 direct states and
  // nothing else given, there is one group state, unit 0, which refers to group 0, and that group
  // has the members 1 to 5.
  void FindGroups(const ModelSpec& spec) {
    groups = spec.groups;
    groupStates = spec.groupStates;
    // The default group is added only further down, but its group state is made here, so an empty
    // list counts as one group.
    const std::size_t nbrGroups = std::max<std::size_t>(groups.size(), 1);
    if (groupStates.empty()) {
      groupStates.emplace_back();
      for (std::size_t g = 0; g < nbrGroups; g++) {
        groupStates[0].push_back({.group = static_cast<std::uint16_t>(g)});
      }
    }
    if (groups.empty()) {
      groups.emplace_back(spec.nbrDirectStates);
      std::iota(groups[0].begin(), groups[0].end(), static_cast<std::uint16_t>(groupStates.size()));
    }
  }
};

template <class Lists>
std::uint32_t TotalSize(const Lists& lists) {
  std::size_t total = 0;
  for (const auto& list : lists) total += list.size();
  return static_cast<std::uint32_t>(total);
}

// Writes one model to one stream. It keeps a reference to the spec, which must outlive it, and
// Write can be called only once because it closes the stream.
class ModelWriter {
 public:
  ModelWriter(const ModelSpec& spec, OutputStream& out)
      : spec_(spec),
        resolved_(spec),
        writer_(out, std::pmr::new_delete_resource(), BINBLOCKACMOD_STREAMTYPE, 0x10600) {}

  void Write() {
    WriteTexts();
    WriteFrontEnd();
    WriteSpaClasses();
    WritePhoneList(id::kWordPhones, spec_.wordPhones);
    WritePhoneList(id::kLetterPhones, spec_.letterPhones);
    WriteHeader();
    if (resolved_.withGroups) WriteGroups();
    WriteMixtures();
    WriteTree();
    WritePhonemeSet();
    WritePhoneLoop();
    if (spec_.networkInfo) WriteNetwork();
    if (!spec_.params.empty()) WriteParams();
    // Raw sections come after all others, even those that replace one. An entry without bytes
    // writes nothing here, yet Section still skips its id, so it serves to take a section out of
    // the model.
    for (const ModelSpec::RawSection& raw : spec_.rawSections) {
      if (raw.bytes) writer_.WriteSection(raw.id, raw.version, *raw.bytes);
    }
    writer_.Close();
  }

 private:
  // The one place where a raw section wins over a generated one. A writer that went round it could
  // put the same id into the stream twice.
  void Section(SectionId section, std::span<const std::byte> bytes,
               StreamVersion version = 0x10000) {
    const auto replaces = [section](const ModelSpec::RawSection& raw) { return raw.id == section; };
    if (std::ranges::any_of(spec_.rawSections, replaces)) return;
    writer_.WriteSection(section, version, bytes);
  }
  void Section(SectionId section, const ByteWriter& bytes, StreamVersion version = 0x10000) {
    Section(section, bytes.bytes(), version);
  }
  // An empty table makes no section at all, unlike the texts, whose sections are written even when
  // they are empty.
  template <class T>
  void Table(SectionId section, std::span<const T> values) {
    if (!values.empty()) Section(section, std::as_bytes(values));
  }

  // The terminating zero is written too; it alone separates one info string from the next.
  static void PutText(ByteWriter& out, const std::string& text) {
    out.Bytes(AsBytes(text.c_str(), text.size() + 1));
  }
  // The text must not be longer than `width`, or the subtraction wraps round to a huge count.
  static void PutPadded(ByteWriter& out, const std::string& text, std::size_t width) {
    out.Bytes(AsBytes(text.data(), text.size()));
    out.Fill(width - text.size());
  }

  void WriteTexts() {
    ByteWriter identity;
    PutText(identity, spec_.identity);
    Section(id::kIdentity, identity);
    Section(id::kPhonemeVersion, std::as_bytes(std::span(spec_.phonemeVersion)));
    ByteWriter info;
    for (const std::string& text : spec_.infoStrings) PutText(info, text);
    Section(id::kInfoStrings, info);
  }

  void WriteFrontEnd() {
    // The features, the byte that says whether to adapt to them, and what the model wants besides.
    FrontEndSpec frontEnd = spec_.frontEnd;
    // 24 features make 25 bytes, or 27 with an extra output. A size given by the spec is kept.
    if (frontEnd.featureFrameBytes == 0) {
      frontEnd.featureFrameBytes = spec_.featureDim + 1 + (frontEnd.extraOutput != 0 ? 2 : 0);
    }
    for (const BuiltSection& section : BuildFrontEndSections(frontEnd)) {
      Section(section.id, section.bytes, section.version);
    }
  }

  // One byte for each direct state, and at least one in all, because the first holds the number of
  // transform sets instead of a class for state 0. With 4 states, the classes 9, 1, 2 and 3
  // transform sets, the bytes are 3, 1, 2, 0: a state without a given class gets 0.
  void WriteSpaClasses() {
    std::vector<std::uint8_t> classes(std::max(spec_.nbrDirectStates, 1u), 0);
    const std::size_t given = std::min(classes.size(), spec_.transformSetOfState.size());
    std::copy_n(spec_.transformSetOfState.begin(), given, classes.begin());
    classes[0] = spec_.nbrTransformSets;
    Section(id::kSpaClasses, std::as_bytes(std::span(classes)));
    if (!spec_.adaptedStates) return;
    const std::uint32_t range[2] = {spec_.adaptedStates->first, spec_.adaptedStates->second};
    Section(id::kAdaptedStates, std::as_bytes(std::span(range)));
  }

  void WritePhoneList(SectionId section, const std::vector<std::uint16_t>& phones) {
    if (phones.empty()) return;
    ByteWriter out;
    out.U16(static_cast<std::uint16_t>(phones.size()));
    out.Array(std::span(phones));
    Section(section, out);
  }

  // The fields carry no names, so their order and widths are the format, and the zeros hold places
  // between them. Without groups the resolved lists are empty, even if the spec has some, and the
  // four counts of groups, members, group states and entries are all 0.
  void WriteHeader() {
    ByteWriter out;
    out.U16(spec_.type);
    out.U16(spec_.maySkipUnits ? 1 : 0);
    out.U16(spec_.scoreOffset);
    out.U16(spec_.scoreShift);
    out.U32(0);
    out.U32(spec_.nbrDirectStates);
    out.U32(static_cast<std::uint32_t>(resolved_.groups.size()));
    out.U32(TotalSize(resolved_.groups));
    out.U32(NbrGroupStates());
    out.U32(TotalSize(resolved_.groupStates));
    out.U32(spec_.silenceState);
    out.U32(spec_.userWordBoundaryState);
    out.U32(spec_.referenceState);
    out.U32(spec_.garbageState);
    out.U32(spec_.anySpeechState);
    out.U32(0);
    out.U16(spec_.wordPenalty);
    out.U16(spec_.secondWordPenalty);
    out.U16(spec_.type == 1 ? static_cast<std::uint16_t>(spec_.nbrDirectStates) : 0);
    out.U16(spec_.modeWord);
    out.U32(0);
    out.U32(spec_.featureDim);
    out.U32(spec_.confidenceScale);
    out.U16(spec_.languageModelPercent);
    Section(id::kHeader, out, 0x10100);
  }

  // One table: the offset of every list and of the end, then the lists themselves.
  template <class Lists, class Value>
  static void PutLists(ByteWriter& out, const Lists& lists, Value value) {
    // Offsets count 16-bit words from the start of the table, so the first list begins behind one
    // offset per list and the end offset. The lists {5, 6} and {7} become 3, 5, 6, 5, 6, 7. A
    // list's length is the next offset less its own.
    std::size_t at = lists.size() + 1;
    for (const auto& list : lists) {
      out.U16(static_cast<std::uint16_t>(at));
      at += list.size();
    }
    out.U16(static_cast<std::uint16_t>(at));
    for (const auto& list : lists) {
      for (const auto& entry : list) out.U16(value(entry));
    }
  }

  void WriteGroups() {
    ByteWriter out;
    PutLists(out, resolved_.groups, [](std::uint16_t member) { return member; });
    PutLists(out, resolved_.groupStates, [](const GroupStateEntry& entry) { return entry.group; });
    // These words run in the same order as the entries of the table just written, so that the two
    // can be matched by position. The lowest two bits are flags and the offset has the 14 above:
    // an offset of 3 with `addUnitOffsetA` alone gives 3 * 4 + 2 = 14.
    for (const auto& entries : resolved_.groupStates) {
      for (const GroupStateEntry& entry : entries) {
        out.U16(static_cast<std::uint16_t>(entry.offset * 4 + (entry.addUnitOffsetA ? 2 : 0) +
                                           (entry.addUnitOffsetB ? 1 : 0)));
      }
    }
    Section(id::kGroups, out);
  }

  void WriteMixtures() {
    Table(id::kStateMeanOffsets, std::span<const std::uint32_t>(resolved_.meanOffsets));
    Table(id::kStateComponentOffsets, std::span<const std::uint32_t>(resolved_.componentOffsets));
    Table(id::kStateComponentCounts, spec_.componentCounts);
    Table(id::kComponentWeights, spec_.weights);
    // Variance codes decide the form of the means: with them, mean and code share a 16-bit word
    // and a mark section is added; without them, the means are written as they are. There must be
    // a code for each mean.
    if (spec_.varianceCodes.empty()) {
      Table(id::kMeans, spec_.means);
    } else {
      std::vector<std::uint16_t> packed(spec_.means.size());
      for (std::size_t i = 0; i < packed.size(); i++) {
        // The low byte is the mean negated modulo 256, bit 8 stays 0, and the code takes the seven
        // bits above, so it must be below 128. A mean of 200 with code 5 gives 5 * 512 + 56 =
        // 2616.
        packed[i] =
            static_cast<std::uint16_t>(spec_.varianceCodes[i] << 9 | (-spec_.means[i] & 0xFF));
      }
      Table(id::kPackedMeans, std::span<const std::uint16_t>(packed));
      ByteWriter mark;
      mark.U32(1);
      Section(id::kPackedMark, mark);
    }
    if (spec_.paramSets.empty()) return;
    ByteWriter out;
    out.U8(static_cast<std::uint8_t>(spec_.paramSets.size()));
    // The sets are written by field, not by set: all starts, then all modes, and so on. Two sets
    // take 1 + 2 * 4 = 9 bytes.
    for (const ParamSet& set : spec_.paramSets) out.U8(set.dimStart);
    for (const ParamSet& set : spec_.paramSets) out.U8(set.mode);
    for (const ParamSet& set : spec_.paramSets) out.U8(set.weight);
    for (const ParamSet& set : spec_.paramSets) out.U8(set.array4);
    Section(id::kParamSets, out);
  }

  void WriteTree() {
    if (spec_.tree) {
      WriteTree(*spec_.tree);
      return;
    }
    // Every phone has one tree, which is a leaf; a model without states has no trees. The phone
    // "..." has the state of any speech, if there is one.
    const auto nbrPhones = static_cast<std::uint16_t>(spec_.phones.size());
    const std::uint32_t nbrStates = NbrGroupStates() + spec_.nbrDirectStates;
    const std::vector<std::uint8_t> trees(nbrPhones, nbrStates == 0 ? 0 : 1);
    std::vector<std::uint32_t> roots(nbrPhones);
    // Phone n has its root at node n, which holds because the loop below adds one node per phone
    // in the same order.
    std::iota(roots.begin(), roots.end(), 0u);
    std::vector<PhoneticTreeNode> nodes;
    for (std::uint32_t phone = 0; nbrStates != 0 && phone < nbrPhones; phone++) {
      const bool isAnySpeech = spec_.phones[phone] == "..." && spec_.anySpeechState != 0;
      // Phones take the direct states in turn, and those left over share the last one. With 1
      // group state, 3 direct states and 5 phones the units are 1, 2, 3, 3, 3.
      const std::uint32_t unit =
          isAnySpeech ? spec_.anySpeechState : std::min(NbrGroupStates() + phone, nbrStates - 1);
      nodes.push_back({-128, 0, static_cast<std::uint16_t>(unit), 1, 0});
    }
    // Room for two answers for each phone and for `anyPhone`, which is numbered just past the last
    // phone.
    const std::vector<std::uint8_t> answers((nbrPhones + 1u) * 2u);
    PhoneticTree tree;
    // Counts only the phones before "#", or all of them if there is no "#". For a, b, #, ... this
    // is 2, which is also the number of "#" and so the default pause phone, while `anyPhone` is 4.
    tree.nbrPhones =
        static_cast<std::uint16_t>(std::ranges::find(spec_.phones, "#") - spec_.phones.begin());
    tree.nbrQuestions = 2;
    tree.nbrRootsPerPhone = 1;
    tree.anyPhone = nbrPhones;
    tree.pausePhone = spec_.pausePhone.value_or(tree.nbrPhones);
    // The tree only refers to these local vectors, so it must be written before the method
    // returns.
    tree.treesPerPhone = trees;
    tree.answers = answers;
    tree.roots = roots;
    tree.nodes = nodes;
    WriteTree(tree);
  }

  void WriteTree(const PhoneticTree& tree) {
    ByteWriter out;
    out.U16(tree.nbrPhones);
    out.U16(tree.treeWord2);
    out.U16(tree.nbrQuestions);
    out.U8(tree.nbrRootsPerPhone);
    out.U8(tree.treeByte7);
    out.U16(tree.anyPhone);
    out.U16(tree.pausePhone);
    Section(id::kTreeHeader, out, 0x10100);
    Section(id::kTreesPerPhone, std::as_bytes(tree.treesPerPhone));
    Section(id::kTreeAnswers, std::as_bytes(tree.answers));
    Section(id::kTreeRoots, std::as_bytes(tree.roots), 0x10100);
    Section(id::kTreeNodes, std::as_bytes(tree.nodes), 0x10100);
  }

  // Symbols and rules are stored at fixed widths, which the header must tell. Each width is the
  // longest text plus one, so at least one filler byte follows every text: "a" and "..." both take
  // 4 bytes. A pattern and its replacement share one width.
  void WritePhonemeSet() {
    std::size_t symbolWidth = 1;
    std::size_t ruleWidth = 1;
    for (const std::string& phone : spec_.phones) {
      symbolWidth = std::max(symbolWidth, phone.size() + 1);
    }
    for (const RewriteRule& rule : spec_.rules) {
      ruleWidth = std::max({ruleWidth, rule.pattern.size() + 1, rule.replacement.size() + 1});
    }
    ByteWriter header;
    header.U16(static_cast<std::uint16_t>(spec_.phones.size()));
    header.U16(static_cast<std::uint16_t>(spec_.rules.size()));
    header.U16(static_cast<std::uint16_t>(symbolWidth));
    header.U16(static_cast<std::uint16_t>(ruleWidth));
    Section(id::kPhonemeSetHeader, header);
    ByteWriter rules;
    for (const RewriteRule& rule : spec_.rules) {
      PutPadded(rules, rule.pattern, ruleWidth);
      PutPadded(rules, rule.replacement, ruleWidth);
    }
    Section(id::kRewriteRules, rules);
    ByteWriter symbols;
    for (const std::string& phone : spec_.phones) PutPadded(symbols, phone, symbolWidth);
    Section(id::kPhoneSymbols, symbols);
  }

  // Chains are joined into one list of phones and found again by two arrays of offsets. Chain
  // offsets count phones. Group offsets count 32-bit words from the start of the group offsets
  // themselves, and as these are 4 words long, the first chain offset is word 4. The groups {1,
  // 2}, {3} and {4} and an empty third one give the chain offsets 0, 2, 3, 4 and the group offsets
  // 4, 6, 7, 7.
  void WritePhoneLoop() {
    constexpr std::size_t kGroups = 3;
    const PhoneLoopSpec& spec = spec_.phoneLoop;
    std::vector<std::uint32_t> groupOffsets = {kGroups + 1};
    std::vector<std::uint32_t> chainOffsets = {0};
    std::vector<PhoneId> phones;
    for (std::size_t group = 0; group < kGroups; group++) {
      if (group < spec.groups.size()) {
        for (const std::vector<PhoneId>& chain : spec.groups[group]) {
          phones.insert(phones.end(), chain.begin(), chain.end());
          chainOffsets.push_back(static_cast<std::uint32_t>(phones.size()));
        }
      }
      // Word of the last chain offset so far, which both ends this group and starts the next. A
      // group that the spec lacks repeats the offset before it and is empty.
      groupOffsets.push_back(static_cast<std::uint32_t>(kGroups + chainOffsets.size()));
    }
    ByteWriter out;
    for (const std::uint32_t value :
         {0u, 0u, 0u, 0u, 0u, 0u, spec.boundaryState, static_cast<std::uint32_t>(phones.size()),
          static_cast<std::uint32_t>(chainOffsets.size() - 1), spec.entryPenalty, spec.startScore,
          spec.group}) {
      out.U32(value);
    }
    out.Array(std::span<const PhoneId>(phones));
    // The phones may end between two 32-bit words, and the offsets behind them must start on a
    // whole one.
    out.AlignTo(4);
    out.Array(std::span<const std::uint32_t>(groupOffsets));
    out.Array(std::span<const std::uint32_t>(chainOffsets));
    Section(id::kPhoneLoop, out);
  }

  void WriteNetwork() {
    std::vector<std::uint16_t> map = spec_.nnMap;
    // Without a map, each direct state gets the entry 0.
    if (map.empty()) map.resize(spec_.nbrDirectStates);
    ByteWriter out;
    out.U32(static_cast<std::uint32_t>(map.size()));
    out.Array(std::span<const std::uint16_t>(map));
    out.AlignTo(4);
    out.U32(static_cast<std::uint32_t>(spec_.nnLists.size()));
    // All sizes come before the first list, so a list is found by adding up the sizes of those
    // before it.
    for (const auto& list : spec_.nnLists) out.U16(static_cast<std::uint16_t>(list.size()));
    out.AlignTo(4);
    for (const auto& list : spec_.nnLists) out.Array(std::span(list));
    Section(id::kNetworkMaps, out);
    Section(id::kDistNetwork, NeuralNet::Write(*spec_.networkInfo, spec_.networkLayers,
                                               std::pmr::new_delete_resource())
                                  .bytes());
  }

  void WriteParams() {
    ParamDB params(std::pmr::new_delete_resource());
    for (const auto& [param, value] : spec_.params) {
      params.AddPrivateParam(param, value, ParameterCheck_NoCheck);
    }
    Section(id::kParams, params.WriteBinaryBuffer().bytes());
  }

  std::uint32_t NbrGroupStates() const {
    return static_cast<std::uint32_t>(resolved_.groupStates.size());
  }

  const ModelSpec& spec_;
  const Resolved resolved_;
  BlockStreamWriter writer_;
};

// Collects a stream; unlike MemoryOutputStream it gives its bytes away.
class VectorOutput final : public OutputStream {
 public:
  void Write(std::span<const std::byte> part) override {
    bytes.insert(bytes.end(), part.begin(), part.end());
  }
  std::vector<std::byte> bytes;
};

}  // namespace

// Adds to what the spec already has, so a second call would add everything twice. The default
// trees give the phone "..." the state of any speech, if that is set. The rules drop a lone dot
// and take away the "#" on both sides of "...".
void ModelSpec::AddWakeUpSymbols() {
  phones.push_back("...");
  rules.push_back({" . ", " "});
  rules.push_back({" # ... # ", " ... "});
}

std::vector<std::byte> BuildModel(const ModelSpec& spec) {
  VectorOutput out;
  // Write closes the stream before the bytes are taken. They are a member of `out`, so without the
  // move they would be copied on return.
  ModelWriter(spec, out).Write();
  return std::move(out.bytes);
}

Ref<AcMod> LoadModel(const ModelSpec& spec, MemoryResource* resource) {
  return AcMod::FromReader(OpenMemoryReader(BuildModel(spec), resource), resource);
}

AudioType FeatureTypeOf(AcMod& model) {
  const FxNNDescriptor& frontEnd = model.BorrowFxNNSections().BorrowDescriptor();
  // Starts from the record of a default AudioType, so that the fields not set here keep their
  // defaults.
  AudioTypeRecord record = AudioType().record();
  record.samplingFrequency = frontEnd.samplingFrequency;
  record.frameShift = frontEnd.frameShift;
  record.ldaIdentity = frontEnd.ldaIdentity;
  record.components[0] = {FeatureComponentOf(frontEnd), 1,
                          static_cast<std::uint16_t>(model.GetHeader().featureDim), 0};
  record.components[1] = {kSpeechFlag, 1, 1, 0};
  AudioType type;
  type.SetRecord(record);
  return type;
}

// Finds the code whose table entry is nearest to what the variance needs, in quarter bits: one nat
// is 4 / ln 2, about 5.77 of them. A variance of 400 asks for a precision of about 29.5 and a
// constant of about 9.3. Precisions are compared by the log of their ratio, so twice too much is
// as bad as half. If codes tie, the lowest wins. The variance must be above 0; at 0 all errors are
// infinite and the result is 0.
std::uint8_t VarianceCode(double variance) {
  constexpr double kUnitsPerNat = 4 / 0.6931471805599453;
  const double precision = 4096 * kUnitsPerNat / (2 * variance);
  const double constant = kUnitsPerNat * std::log(variance) / 2 - 8;
  std::uint8_t best = 0;
  double bestError = std::numeric_limits<double>::infinity();
  for (std::uint8_t code = 0; code < kVarianceCodes; code++) {
    // Some codes share a precision; their constants decide.
    const double error = std::abs(std::log(PRECISION_TABLE[code] / precision)) +
                         1e-6 * std::abs(LOGVAR_TABLE[code] - constant);
    if (error < bestError) {
      bestError = error;
      best = code;
    }
  }
  return best;
}

// The same arguments give the same mixtures. Sizes are multiplied as `std::size_t`, since a
// product of 32-bit numbers could wrap round. `varianceCodes` takes its size from `means`, so
// `means` must be declared before it in the class.
RandomMixtures::RandomMixtures(std::uint32_t seed, std::uint32_t states, std::uint32_t components,
                               std::uint32_t featureDim)
    : counts(states, static_cast<std::uint8_t>(components)),
      means(std::size_t{states} * components * featureDim),
      weights(std::size_t{states} * components),
      varianceCodes(means.size()),
      featureDim_(featureDim) {
  // The engine's raw output is the same everywhere, unlike that of the library's distributions.
  std::mt19937 random(seed);
  // All three loops draw from one engine, so changing their order or a size changes the values
  // drawn later. Means lie in 64 to 191, weights in 0 to 31 and codes in 20 to 59.
  for (std::uint8_t& mean : means) mean = static_cast<std::uint8_t>(64 + random() % 128);
  for (std::uint8_t& weight : weights) weight = static_cast<std::uint8_t>(random() % 32);
  for (std::uint8_t& code : varianceCodes) code = static_cast<std::uint8_t>(20 + random() % 40);
}

// The spec's type must be set before this call: only type 1 gets the variance codes, which make
// ModelWriter pack the means. For other types the codes already in the spec stay as they are.
void RandomMixtures::FillIn(ModelSpec& spec) const {
  spec.featureDim = featureDim_;
  spec.nbrDirectStates = static_cast<std::uint32_t>(counts.size());
  spec.componentCounts = counts;
  spec.means = means;
  spec.weights = weights;
  if (spec.type == 1) spec.varianceCodes = varianceCodes;
}

}  // namespace tessal::authoring
