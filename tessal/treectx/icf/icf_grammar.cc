// A stream has the texts of the nodes (string pool and keys), their ids (a word that isn't read,
// then the ids), the names of the rules, and the network. The last nodes may have neither text nor
// id. The network is stored as
//
//     network   = 6:u32  0:u8[148]  nbrPhones:u32 nbrNodes:u32 nbrPronunciations:u32 0:u32
//                 start:u32 end:u32 0:u8[8]  data  followers  tables  flags
//     followers = first:u32[nbrNodes + 1] node:u32*
//     flags     = nothing | flag:u16[nbrNodes] | flag:u8[nbrNodes] where phones are bytes
//
// `data` and `tables` are those of word_pronunciations.cc, where nothing stands between them. The
// positions `first` count from where they stand themselves. The second word of the network is its
// size. Everything may have the other byte order, which the first word tells. The silence, phone 5,
// before a word that is phone 6, and the end:
//
//     06 00 00 00  ...  02 00 00 00  03 00 00 00  02 00 00 00  ...  00 00 00 00  02 00 00 00  ...
//     03 05 06 00    04 00 00 00  05 00 00 00  06 00 00 00  06 00 00 00   01 00 00 00  02 00 00 00
//     04 00 00 00  05 00 00 00  06 00 00 00  06 00 00 00    01 00 00 00  02 00 00 00  03 00 00 00
#include "tessal/treectx/icf/icf_grammar.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "tessal/distance/model/ac_mod.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kSectionVersion = 0x10000;
constexpr std::uint32_t kFormat = 6;
constexpr std::size_t kHeaderWords = 46;
constexpr std::uint8_t kPhonesAreBytes = 3;
constexpr std::uint32_t kNoKey = 0xFFFFFFFF;  // nor id
constexpr const char* kDamagedKeys = "Error in WORDS section";
constexpr const char* kDamagedIds = "the word id section in the icf is invalid";

// Reads numbers of either byte order.
class NumberReader {
 public:
  explicit NumberReader(std::span<const std::byte> network)
      : in_(network, kDamagedIcf), isSwapped_(in_.U32() != kFormat) {
    in_.Seek(0);
    in_.Check(Fetch<std::uint32_t>(1)[0] == kFormat);
    in_.Seek(0);
  }

  template <class T>
  std::vector<T> Fetch(std::uint64_t count) {
    std::vector<T> values;
    in_.ReadArray<T>(count, values);
    if (isSwapped_ && sizeof(T) > 1) {
      for (T& value : values) {
        const auto bytes = std::as_writable_bytes(std::span(&value, 1));
        std::ranges::reverse(bytes);
      }
    }
    return values;
  }
  ByteReader& in() noexcept { return in_; }

 private:
  ByteReader in_;
  bool isSwapped_;
};

void ReadFollowers(NumberReader& reader, std::uint32_t nbrNodes, IcfGrammar& grammar) {
  const ByteReader& in = reader.in();
  const auto first = reader.Fetch<std::uint32_t>(nbrNodes + std::uint64_t{1});
  in.Check(first.front() == first.size() && std::ranges::is_sorted(first));
  const auto nodes = reader.Fetch<std::uint32_t>(first.back() - first.front());
  in.Check(std::ranges::all_of(nodes, [&](std::uint32_t node) { return node < nbrNodes; }));
  grammar.followers.resize(nbrNodes);
  for (std::uint32_t node = 0; node != nbrNodes; ++node) {
    std::vector<std::uint32_t>& followers = grammar.followers[node];
    followers.assign(nodes.begin() + (first[node] - first.front()),
                     nodes.begin() + (first[node + 1] - first.front()));
    std::ranges::sort(followers);
    followers.erase(std::unique(followers.begin(), followers.end()), followers.end());
  }
}

void ReadNetwork(std::span<const std::byte> network, IcfGrammar& grammar) {
  NumberReader reader(network);
  ByteReader& in = reader.in();
  std::vector<std::uint32_t> header = reader.Fetch<std::uint32_t>(kHeaderWords);
  const std::uint32_t nbrPhones = header[38];
  const std::uint32_t nbrNodes = header[39];
  const std::uint32_t nbrPronunciations = header[40];
  grammar.start = header[42];
  grammar.end = header[43];
  in.Check(grammar.end != grammar.start && std::max(grammar.start, grammar.end) < nbrNodes);

  // The pronunciations as they would stand alone.
  ByteWriter words;
  words.Array<std::uint32_t>(header);
  const std::uint64_t nbrValues = std::uint64_t{nbrPhones} + nbrPronunciations;
  in.Require(1);
  const bool isInBytes = nbrValues != 0 && network[in.position()] == std::byte{kPhonesAreBytes};
  if (isInBytes) {
    words.Bytes(in.Bytes(std::uint64_t{nbrPhones} + 1));
  } else {
    words.Array<std::uint16_t>(reader.Fetch<std::uint16_t>(nbrValues));
  }
  in.AlignTo(4);
  words.AlignTo(4);
  ReadFollowers(reader, nbrNodes, grammar);
  words.Array<std::uint32_t>(
      reader.Fetch<std::uint32_t>(std::uint64_t{nbrNodes} + nbrPronunciations + 2));
  std::uint32_t ignored = 0;
  grammar.pronunciations = WordPronunciations::Read(words.bytes(), ignored, ignored);

  if (in.AtEnd()) {
    grammar.flags.resize(nbrNodes);
  } else if (isInBytes) {
    const auto flags = reader.Fetch<std::uint8_t>(nbrNodes);
    grammar.flags.assign(flags.begin(), flags.end());
  } else {
    grammar.flags = reader.Fetch<std::uint16_t>(nbrNodes);
  }
}

// The only section of its id.
std::optional<Buffer> FetchOnly(const BlockStreamReader& stream, SectionId id) {
  return stream.NbrSections(id) == 1 ? stream.FetchSection(id, 0, kSectionVersion) : std::nullopt;
}

void ReadTexts(const BlockStreamReader& stream, IcfGrammar& grammar) {
  const auto keys = FetchOnly(stream, BINBLOCKCTX_SECTIONID_STRINGKEYMAP);
  const bool hasPool = stream.NbrSections(BINBLOCKCTX_SECTIONID_STRINGPOOL) == 1;
  if (keys.has_value() != hasPool) throw DataError("Missing string pool section!");
  if (!hasPool) return;
  const auto pool =
      std::make_shared<StringPool>(*stream.OpenSubStream(BINBLOCKCTX_SECTIONID_STRINGPOOL, 0));
  grammar.textKeys = ReadIdArray(keys->bytes());
  if (grammar.textKeys.empty()) throw DataError(kDamagedKeys);
  // What is never said needs no text.
  grammar.textKeys.resize(grammar.GetNbrNodes(), kNoKey);
  for (std::uint32_t& key : grammar.textKeys) {
    if (!pool->FetchString(key)) key = kNoKey;
  }
  grammar.texts = WordStrings::FromPool(pool, grammar.textKeys);
}

std::optional<std::vector<std::uint32_t>> ReadIds(const BlockStreamReader& stream, SectionId id,
                                                  std::uint32_t nbrNodes) {
  const auto section = FetchOnly(stream, id);
  if (!section) return std::nullopt;
  ByteReader in(section->bytes(), kDamagedIds);
  in.Skip(4);
  in.Require(1);
  std::vector<std::uint32_t> ids;
  in.ReadArray<std::uint32_t>((section->size() - 4) / 4, ids);
  ids.resize(nbrNodes, kNoKey);
  return ids;
}

}  // namespace

IcfGrammar IcfGrammar::Read(const BlockStreamReader& stream, const AcMod& model) {
  stream.CheckType(BINBLOCKCTXICF_TYPE, kIcfVersion, "Context is not in icf format");
  const Dependency dependency = model.GetDependencyInfo();
  stream.CheckDependency(dependency.type, dependency.identity);
  const auto network = FetchOnly(stream, BINBLOCKCTXICF_SECTIONID_CONTEXT);
  if (!network) {
    throw DataError("the icf context does not contain BINBLOCKCTXICF_SECTIONID_CONTEXT");
  }
  IcfGrammar grammar;
  ReadNetwork(network->bytes(), grammar);
  ReadTexts(stream, grammar);
  grammar.userIds = ReadIds(stream, kIcfWordIdSection, grammar.GetNbrNodes());
  grammar.idMapping = ReadIds(stream, kIcfIdMappingSection, grammar.GetNbrNodes());
  if (const auto rules = FetchOnly(stream, BINBLOCKCTXICF_SECTIONID_BNFINFO)) {
    grammar.rules.emplace(rules->bytes().begin(), rules->bytes().end());
  }
  return grammar;
}

}  // namespace tessal
