#include "tessal/testing/icf_writer.h"

#include <algorithm>
#include <numeric>
#include <sstream>
#include <stdexcept>

#include "tessal/treectx/icf/icf_grammar.h"
#include "tessal/treectx/lextree/rule_names.h"

namespace tessal::testing {
namespace {

constexpr StreamVersion kVersion = 0x10000;

// Writes numbers in either byte order.
class NumberWriter {
 public:
  explicit NumberWriter(bool isSwapped) : isSwapped_(isSwapped) {}

  void U16(std::uint32_t value) { Put(value, 2); }
  void U32(std::uint32_t value) { Put(value, 4); }
  ByteWriter out;

 private:
  void Put(std::uint32_t value, std::size_t size) {
    for (std::size_t i = 0; i != size; ++i) {
      out.U8(static_cast<std::uint8_t>(value >> 8 * (isSwapped_ ? size - 1 - i : i)));
    }
  }

  bool isSwapped_;
};

std::vector<std::byte> MakeRules(std::uint32_t nbrNodes) {
  RuleNames rules;
  rules.AddGrammar({"g", {{"<phrases>", {{2, 3}}}}, {{"<start>", {{1}}}}});
  std::vector<std::uint32_t> numbers(nbrNodes);
  std::iota(numbers.begin(), numbers.end(), 0U);
  ByteWriter out;
  rules.WriteBuffer(numbers, out);
  return {out.bytes().begin(), out.bytes().end()};
}

void WriteTexts(const IcfSpec& spec, BlockStreamWriter& writer) {
  StringPool pool;
  std::vector<std::uint32_t> keys;
  for (const IcfNode& node : spec.nodes) keys.push_back(pool.AddString(node.text));
  keys.resize(std::min(keys.size(), spec.nbrNamed));
  BlockStreamWriter inner(writer.BeginSubStream(BINBLOCKCTX_SECTIONID_STRINGPOOL, kVersion),
                          std::pmr::new_delete_resource());
  pool.Archive(inner);
  inner.Close();
  writer.EndSection();
  WriteIdArray(writer, BINBLOCKCTX_SECTIONID_STRINGKEYMAP, keys);
}

}  // namespace

IcfSpec MakeIcf(const AcMod& model, const authoring::GrammarSpec& spec, bool hasRules) {
  IcfSpec icf;
  icf.nodes.push_back({".START", 0xFFFFFFFF, {{model.BorrowPhoneticTree().pausePhone}}});
  std::uint32_t first = 0;
  if (hasRules) {
    for (const char* const name : {"<start>", "<phrases>", "<phrases>"}) {
      icf.nodes.push_back({name});
      icf.nodes.back().isRule = true;
    }
    icf.nodes[0].followers = {1};
    icf.nodes[1].followers = {2};
    if (spec.isLoop) icf.nodes[3].followers = {2};
    first = 2;
  }
  std::vector<std::uint32_t> lastWords;
  for (const std::string& phrase : spec.phrases) {
    std::uint32_t last = first;
    std::istringstream texts(phrase);
    for (std::string text; texts >> text;) {
      const auto word = std::ranges::find(spec.words, text, &authoring::GrammarWord::text);
      if (word == spec.words.end()) throw std::runtime_error("Unknown word: " + text);
      IcfNode node{text, word->userId.value_or(0xFFFFFFFF)};
      for (const std::string& way : word->pronunciations) {
        for (const auto& phones : model.FetchTranscriptionUnits(way)) {
          node.pronunciations.emplace_back(phones.begin(), phones.end());
        }
      }
      const auto number = static_cast<std::uint32_t>(icf.nodes.size());
      icf.nodes[last].followers.push_back(number);
      icf.nodes.push_back(std::move(node));
      last = number;
    }
    lastWords.push_back(last);
  }
  const auto end = static_cast<std::uint32_t>(icf.nodes.size());
  icf.nodes.push_back({".STOP"});
  for (const std::uint32_t last : lastWords) {
    icf.nodes[last].followers.push_back(hasRules ? 3 : end);
  }
  if (hasRules) {
    icf.nodes[3].followers.push_back(end);
    icf.rules = MakeRules(end + 1);
  }
  return icf;
}

std::vector<std::byte> WriteIcfNetwork(const IcfSpec& spec) {
  const auto nbrNodes = static_cast<std::uint32_t>(spec.nodes.size());
  std::vector<const std::vector<PhoneId>*> pronunciations;
  std::uint32_t nbrPhones = 0;
  for (const IcfNode& node : spec.nodes) {
    for (const std::vector<PhoneId>& phones : node.pronunciations) {
      pronunciations.push_back(&phones);
      nbrPhones += static_cast<std::uint32_t>(phones.size());
    }
  }
  const auto count = static_cast<std::uint32_t>(pronunciations.size());

  NumberWriter numbers(spec.isSwapped);
  ByteWriter& out = numbers.out;
  numbers.U32(6);
  out.Fill(148);
  for (const std::uint32_t word :
       {nbrPhones, nbrNodes, count, 0U, spec.start, nbrNodes - 1, 0U, 0U}) {
    numbers.U32(word);
  }
  if (spec.hasBytes) out.U8(3);
  for (const std::vector<PhoneId>* const phones : pronunciations) {
    if (!spec.hasBytes) numbers.U16(1);
    for (const PhoneId phone : *phones) {
      spec.hasBytes ? out.U8(static_cast<std::uint8_t>(phone)) : numbers.U16(phone);
    }
  }
  out.AlignTo(4);

  std::uint32_t position = nbrNodes + 1;
  for (const IcfNode& node : spec.nodes) {
    numbers.U32(position);
    position += static_cast<std::uint32_t>(node.followers.size());
  }
  numbers.U32(position);
  for (const IcfNode& node : spec.nodes) {
    for (const std::uint32_t follower : node.followers) numbers.U32(follower);
  }

  position = nbrNodes + 1;
  for (const IcfNode& node : spec.nodes) {
    numbers.U32(position);
    position += static_cast<std::uint32_t>(node.pronunciations.size());
  }
  numbers.U32(position);
  position = spec.hasBytes ? 1 : 0;
  for (const std::vector<PhoneId>* const phones : pronunciations) {
    numbers.U32(position);
    position += static_cast<std::uint32_t>(phones->size()) + (spec.hasBytes ? 0 : 1);
  }
  numbers.U32(position);
  if (!spec.rules.empty()) {
    for (const IcfNode& node : spec.nodes) {
      const std::uint16_t flags = node.isRule ? IcfGrammar::ICFNODE_RULE : 0;
      spec.hasBytes ? out.U8(static_cast<std::uint8_t>(flags)) : numbers.U16(flags);
    }
    out.AlignTo(4);
  }
  return {out.bytes().begin(), out.bytes().end()};
}

std::vector<std::byte> WriteIcf(const AcMod& model, const IcfSpec& spec) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource(), BINBLOCKCTXICF_TYPE, kIcfVersion);
  if (spec.hasTexts) WriteTexts(spec, writer);
  std::vector<std::uint32_t> ids = {0};
  for (const IcfNode& node : spec.nodes) ids.push_back(node.userId);
  ids.resize(std::min(ids.size(), spec.nbrNamed + 1));
  if (spec.hasUserIds) WriteIdArray(writer, kIcfWordIdSection, ids);
  if (spec.hasIdMapping) WriteIdArray(writer, kIcfIdMappingSection, ids);
  writer.WriteSection(BINBLOCKCTXICF_SECTIONID_CONTEXT, kVersion, WriteIcfNetwork(spec));
  if (!spec.rules.empty()) {
    writer.WriteSection(BINBLOCKCTXICF_SECTIONID_BNFINFO, kVersion, spec.rules);
  }
  const Dependency dependency = model.GetDependencyInfo();
  writer.WriteDependencies(std::span(&dependency, 1));
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

}  // namespace tessal::testing
