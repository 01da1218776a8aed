/*
 * Keeps the texts of words in one of two forms: as a flat list in texts_, or as keys into a pool,
 * where keys_ gives the key of a word unless hasKeyMap_ is false and the word is the key itself.
 * The constructor picks the form from the sections of a stream and checks the pool's signature.
 * Archive writes the sections back, but the caller must store GetPoolSignature() as a dependency,
 * or a pool is refused on reading. GetExtent and ShrinkTo take back words after a failure. Where
 * ownsPool_ is set, pool_ must be a StringPool, because several methods cast it.
 */
#include "tessal/context/word_strings.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kWordStringsVersion = 0x10000;
constexpr std::uint32_t kNoKey = 0xFFFFFFFF;

}  // namespace

// Reading stops at the count or at the end of the section, whichever comes first. A count of 2
// with the bytes of "a" and its zero gives "a" and none.
std::vector<std::optional<std::string>> ReadFlatStringList(std::span<const std::byte> section) {
  ByteReader in(section, "String data cannot be smaller than 4 bytes.");
  const std::uint32_t count = in.U32();
  std::vector<std::optional<std::string>> texts;
  const auto* at = reinterpret_cast<const char*>(section.data()) + in.position();
  const auto* const end = reinterpret_cast<const char*>(section.data()) + section.size();
  while (texts.size() < count && at != end) {
    const char* const zero = std::find(at, end, '\0');
    if (zero == end) throw DataError("String section contains too long word");
    texts.emplace_back(std::string(at, zero));
    at = zero + 1;
  }
  // An honest list announces little more than it has.
  if (count - texts.size() > section.size()) throw DataError("Damaged string section");
  // The check before this bounds what a false count can claim: at most one made-up entry for each
  // byte of the section.
  texts.resize(count);
  return texts;
}

std::vector<std::uint32_t> ReadIdArray(std::span<const std::byte> section) {
  ByteReader in(section, "size of initial buffer too small");
  // An empty section is an array without numbers; one to three bytes can't hold a number and are
  // refused.
  in.Check(section.empty() || section.size() >= 4);
  std::vector<std::uint32_t> values;
  in.ReadArray<std::uint32_t>(section.size() / 4, values);
  return values;
}

void WriteIdArray(BlockStreamWriter& writer, SectionId id, std::span<const std::uint32_t> values) {
  writer.WriteSection(id, kWordStringsVersion, std::as_bytes(values));
}

WordStrings WordStrings::FlatList() {
  WordStrings strings;
  strings.isFlatList_ = true;
  return strings;
}

WordStrings WordStrings::OwnPool() { return FromPool(std::make_shared<StringPool>(), {}); }

WordStrings WordStrings::FromPool(std::shared_ptr<IStringPool> pool,
                                  std::vector<std::uint32_t> keys) {
  WordStrings strings;
  strings.pool_ = std::move(pool);
  strings.ownsPool_ = true;
  strings.hasKeyMap_ = true;
  strings.keys_ = std::move(keys);
  return strings;
}

bool WordStrings::HasOwnTexts(const BlockStreamReader& stream) {
  return stream.HasSection(BINBLOCKCTX_SECTIONID_STRINGPOOL) ||
         stream.HasSection(BINBLOCKCTX_SECTIONID_FLATLIST);
}

WordStrings::WordStrings(const BlockStreamReader& stream,
                         const std::shared_ptr<IStringPool>& hostPool,
                         const TextRefusals& refusals) {
  const bool hasPool = stream.HasSection(BINBLOCKCTX_SECTIONID_STRINGPOOL);
  // With a host's pool the texts must come from there, so even an empty pool or list in the stream
  // is refused.
  if (hostPool && HasOwnTexts(stream)) {
    throw DataError(hasPool ? refusals.ownPool : refusals.ownList);
  }
  const std::optional<Buffer> flatList =
      stream.FetchSection(BINBLOCKCTX_SECTIONID_FLATLIST, 0, kWordStringsVersion);
  if (flatList) {
    if (hasPool) throw DataError(refusals.bothKinds);
    isFlatList_ = true;
    texts_ = ReadFlatStringList(flatList->bytes());
  } else if (hasPool) {
    pool_ =
        std::make_shared<StringPool>(*stream.OpenSubStream(BINBLOCKCTX_SECTIONID_STRINGPOOL, 0));
    ownsPool_ = true;
  } else if (stream.HasSection(BINBLOCKCTX_SECTIONID_STRINGKEYMAP) ||
             stream.FetchDependency(BINBLOCKCTX_SECTIONID_STRINGPOOL)) {
    // This may still be null. Without a key map that is allowed: only the signature is kept, so
    // that the grammar can be stored again.
    pool_ = hostPool;
  }
  if (const auto keys =
          stream.FetchSection(BINBLOCKCTX_SECTIONID_STRINGKEYMAP, 0, kWordStringsVersion)) {
    // A key map beside a flat list ends here too, since pool_ is null then.
    if (pool_ == nullptr) {
      throw DataError("Corrupted buffer, internal string pool section is missing!");
    }
    hasKeyMap_ = true;
    keys_ = ReadIdArray(keys->bytes());
  }
  if (pool_ != nullptr) {
    CheckSignature(stream);
  } else if (const auto signature = stream.FetchDependency(BINBLOCKCTX_SECTIONID_STRINGPOOL)) {
    storedSignature_ = *signature;  // the texts are in a pool that isn't here
  }
}

// A pool out of the stream itself needs the dependency as much as a host's pool does.
void WordStrings::CheckSignature(const BlockStreamReader& stream) {
  const auto signature = stream.FetchDependency(BINBLOCKCTX_SECTIONID_STRINGPOOL);
  if (!signature) throw DataError("Buffer not compatible (stringpool dependency not found)");
  storedSignature_ = *signature;
  if (!pool_->VerifySignature(*storedSignature_)) {
    throw DataError("Buffer not compatible (invalid internal strigpool signature)");
  }
}

// Is 0 for a pool without a key map: there words are keys, and nobody counts them here.
std::uint32_t WordStrings::size() const noexcept {
  return static_cast<std::uint32_t>(hasKeyMap_ ? keys_.size() : texts_.size());
}

std::optional<std::string> WordStrings::Fetch(std::uint32_t word) const {
  if (isFlatList_) return word < texts_.size() ? texts_[word] : std::nullopt;
  if (pool_ == nullptr || (hasKeyMap_ && word >= keys_.size())) return std::nullopt;
  if (!hasKeyMap_ && word == kNoKey) return std::nullopt;
  return pool_->FetchString(hasKeyMap_ ? keys_[word] : word);
}

// The pool comes first: if it throws, keys_ is unchanged. With a key map a repeated text still
// gets a new word.
std::uint32_t WordStrings::Add(const std::string& text) {
  const std::uint32_t word = size();
  if (isFlatList_) {
    texts_.emplace_back(text);
    return word;
  }
  const std::uint32_t key = pool_->AddString(text);
  if (!hasKeyMap_) return key;
  keys_.push_back(key);
  return word;
}

// Gives the next word the number `nbrWords`.
void WordStrings::PadTo(std::uint32_t nbrWords) {
  // The number mustn't be below that of the words here, because resizing would cut off the rest.
  if (isFlatList_) {
    texts_.resize(nbrWords, "");
    return;
  }
  // So far each word was its own key, so the map starts with just that: with 101 words, word 100
  // keeps key 100.
  if (!hasKeyMap_) {
    keys_.resize(nbrWords);
    std::iota(keys_.begin(), keys_.end(), 0U);
    hasKeyMap_ = true;
  }
  // Comparing first spares the pool an empty text when no word is skipped.
  if (keys_.size() != nbrWords) keys_.resize(nbrWords, pool_->AddString(""));
}

// The flag belongs to the extent because PadTo may turn it on.
WordStrings::Extent WordStrings::GetExtent() const noexcept {
  const std::size_t nbrInOwnPool = ownsPool_ ? static_cast<const StringPool&>(*pool_).size() : 0;
  return {texts_.size(), keys_.size(), nbrInOwnPool, hasKeyMap_};
}

void WordStrings::ShrinkTo(const Extent& extent) noexcept {
  texts_.resize(extent.nbrTexts);
  keys_.resize(extent.nbrKeys);
  hasKeyMap_ = extent.hasKeyMap;
  if (ownsPool_) static_cast<StringPool&>(*pool_).Truncate(extent.nbrInOwnPool);
}

void WordStrings::UseKeysAsWords() noexcept {
  hasKeyMap_ = false;
  keys_.clear();
}

// A pool tells by throwing that it lacks a text. Other failures of a host's function look the same
// to the caller.
std::optional<std::uint32_t> WordStrings::FindKey(const std::string& text) const {
  if (pool_ == nullptr) return std::nullopt;
  try {
    return pool_->GetKey(text);
  } catch (const ArgError&) {
    return std::nullopt;
  } catch (const CallbackError&) {  // all that a host's pool can say
    return std::nullopt;
  }
}

// Keys change in place, one by one. If this throws midway, the first are already keys of this
// pool, so the caller must drop them all.
void WordStrings::ImportKeys(const BlockStreamReader& stream, std::span<std::uint32_t> keys) {
  const auto signature = stream.FetchDependency(BINBLOCKCTX_SECTIONID_STRINGPOOL);
  if (!signature) throw DataError("Stringpool dependency not found");
  // A damaged grammar may keep keys without a pool.
  if (pool_ == nullptr) throw DataError("Stringpool signature not valid");
  // Keys made under a signature that this pool accepts stay as they are, and the stream needn't
  // bring a pool.
  if (pool_->VerifySignature(std::string(*signature))) return;
  const auto theirPool = stream.OpenSubStream(BINBLOCKCTX_SECTIONID_STRINGPOOL, 0);
  if (!theirPool) throw DataError("Stringpool signature not valid");
  StringPool theirs(*theirPool);
  for (std::uint32_t& key : keys) {
    if (key == kNoKey) continue;
    const std::optional<std::string> text = theirs.FetchString(key);
    if (!text) throw DataError("Damaged string pool");
    key = pool_->AddString(*text);
  }
}

void WordStrings::Import(const BlockStreamReader& stream) {
  if (isFlatList_) {
    const WordStrings theirs(stream, nullptr);
    for (std::uint32_t word = 0; word < theirs.size(); ++word) texts_.push_back(theirs.Fetch(word));
    return;
  }
  std::vector<std::uint32_t> keys;
  const auto section =
      stream.FetchSection(BINBLOCKCTX_SECTIONID_STRINGKEYMAP, 0, kWordStringsVersion);
  if (section) keys = ReadIdArray(section->bytes());
  ImportKeys(stream, keys);
  // Comes last, so that a failed import adds no words.
  keys_.insert(keys_.end(), keys.begin(), keys.end());
}

// A key map suits both forms, as a list takes the texts behind the keys. A flat list suits only a
// list, since Import reads none for a pool.
bool WordStrings::CanImport(const BlockStreamReader& stream) const {
  return stream.HasSection(BINBLOCKCTX_SECTIONID_STRINGKEYMAP) ||
         (isFlatList_ && stream.HasSection(BINBLOCKCTX_SECTIONID_FLATLIST));
}

// Marks the texts in use, copies them in order to a new pool, then renumbers the caller's keys.
// With the texts a, b, c and the keys 2 and 0, a gets key 0 and c gets key 1, so the keys become 1
// and 0.
WordStrings WordStrings::KeepOnly(std::span<std::uint32_t> keys) const {
  if (!ownsPool_) return *this;
  auto& pool = static_cast<StringPool&>(*pool_);
  std::vector<bool> isKept(pool.size());
  for (const std::uint32_t key : keys) {
    // All ones lie beyond the pool and are passed over, here and when renumbering.
    if (key < isKept.size()) isKept[key] = true;
  }
  if (std::ranges::find(isKept, false) == isKept.end()) return *this;
  const auto kept = std::make_shared<StringPool>();
  std::vector<std::uint32_t> newKeys(pool.size());
  for (std::uint32_t key = 0; key != newKeys.size(); ++key) {
    if (isKept[key]) newKeys[key] = kept->AddString(*pool.FetchString(key));
  }
  for (std::uint32_t& key : keys) {
    if (key < newKeys.size()) key = newKeys[key];
  }
  WordStrings strings = *this;
  strings.pool_ = kept;
  return strings;
}

void WordStrings::Archive(BlockStreamWriter& writer) const {
  if (isFlatList_) {
    ByteWriter out;
    out.U32(size());
    for (const std::optional<std::string>& text : texts_) {
      // The list has no mark for a missing text: none is stored as an empty text and comes back as
      // one.
      const std::string stored = text.value_or("");
      out.Bytes(AsBytes(stored.c_str(), stored.size() + 1));
    }
    writer.WriteSection(BINBLOCKCTX_SECTIONID_FLATLIST, kWordStringsVersion, out.bytes());
    return;
  }
  if (ownsPool_) {
    OutputStream& out =
        writer.BeginSubStream(BINBLOCKCTX_SECTIONID_STRINGPOOL, kWordStringsVersion);
    BlockStreamWriter pool(out, std::pmr::new_delete_resource());
    static_cast<const StringPool&>(*pool_).Archive(pool);
    pool.Close();
    writer.EndSection();
  }
  if (hasKeyMap_ && !keys_.empty()) {
    WriteIdArray(writer, BINBLOCKCTX_SECTIONID_STRINGKEYMAP, keys_);
  }
}

// The pool's present signature goes first, as the pool may have grown since the stream was read.
std::optional<std::string> WordStrings::GetPoolSignature() const {
  const auto signature = pool_ != nullptr ? pool_->GetSignature() : std::nullopt;
  return signature ? signature : storedSignature_;
}

}  // namespace tessal
