// The stored form of a StringPool: a block stream of type 0x260a66ba with one section, which holds
// the texts in the order of their keys, each ended by a zero.
#include "tessal/context/string_pool.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr SectionId kTextsSection = 1;
constexpr StreamVersion kPoolVersion = 0x10000;

// Turns a nonzero code from the host into an exception that names the function which returned it.
void Check(std::uint32_t failure, const char* function) {
  if (failure != 0) throw CallbackError(function);
}

}  // namespace

// The host gets `this` as the listener's user pointer, so the pool must stay at its address until
// the destructor takes the listener back.
HostStringPool::HostStringPool(const ZR_STRINGPOOL_INTERFACE& functions, void* user)
    : functions_(functions), user_(user) {
  const ZR_STRINGPOOL_INTERFACE::Listener listener{&OnSignatureChanged};
  Check(functions_.pfAddListener(user_, &listener, this), "pfAddListener");
}

// Names the listener by the same pointer with which it was added. The returned code is dropped,
// since a destructor must not throw.
HostStringPool::~HostStringPool() { functions_.pfRemoveListener(user_, this); }

// Called by the host, through whose functions no exception may pass. Running out of memory while
// copying the signature is therefore returned as a code.
std::uint32_t HostStringPool::OnSignatureChanged(void* self, const char* signature) {
  try {
    static_cast<HostStringPool*>(self)->signature_ = signature;
    return 0;
  } catch (const std::bad_alloc&) {
    return CodeOf(ErrorKind::Resource);
  }
}

bool HostStringPool::VerifySignature(const std::string& signature) {
  std::uint32_t valid = 0;
  Check(functions_.pfVerifySignature(user_, signature.c_str(), &valid), "pfVerifySignature");
  // A signature that doesn't fit is an ordinary answer and gives false; only a call that failed
  // throws.
  return valid != 0;
}

std::uint32_t HostStringPool::AddString(const std::string& text) {
  std::uint32_t key = 0;
  Check(functions_.pfAddString(user_, text.c_str(), &key), "pfAddString");
  return key;
}

std::optional<std::string> HostStringPool::FetchString(std::uint32_t key) {
  const char* text = nullptr;
  Check(functions_.FetchString(user_, key, &text), "FetchString");
  // Null means that there is no such text, and then nothing is given back.
  if (text == nullptr) return std::nullopt;
  std::string copy;
  // The text is borrowed from the host and must go back even if copying it fails. The code of that
  // call is ignored, so that the first exception is the one which is passed on.
  try {
    copy = text;
  } catch (...) {
    functions_.ReturnString(user_, text);
    throw;
  }
  Check(functions_.ReturnString(user_, text), "ReturnString");
  return copy;
}

std::uint32_t HostStringPool::GetKey(const std::string& text) {
  std::uint32_t key = 0;
  Check(functions_.pfGetKey(user_, text.c_str(), &key), "pfGetKey");
  return key;
}

StringPool::StringPool(const BlockStreamReader& stream) {
  stream.CheckType(BINBLOCKCTX_SECTIONID_STRINGPOOL, kPoolVersion, "No string pool");
  const std::optional<Buffer> section = stream.FetchSection(kTextsSection, 0, kPoolVersion);
  if (!section) throw DataError("Damaged string pool");
  ByteReader in(section->bytes(), "Damaged string pool");
  while (!in.AtEnd()) {
    const std::span<const std::byte> rest = section->bytes().subspan(in.position());
    const auto end = std::ranges::find(rest, std::byte{0});
    in.Check(end != rest.end());
    const auto length = static_cast<std::size_t>(end - rest.begin());
    const auto known = static_cast<std::uint32_t>(texts_.size());
    // A text's key is its position, so each one read must be new. With "a", "b", "a" the third
    // gets the known key 0 instead of 2, and the pool counts as damaged.
    in.Check(AddString({reinterpret_cast<const char*>(rest.data()), length}) == known);
    in.Skip(length + 1);
  }
}

void StringPool::Archive(BlockStreamWriter& stream) const {
  // A caller that has already set a type is storing the pool within a stream of its own, and keeps
  // that type.
  if (!stream.IsTypeSet()) stream.SetStreamType(BINBLOCKCTX_SECTIONID_STRINGPOOL, kPoolVersion);
  stream.BeginSection(kTextsSection, kPoolVersion);
  for (const std::string* const text : texts_)
    stream.Write(AsBytes(text->c_str(), text->size() + 1));
  stream.EndSection();
}

// "tsp", the number of texts and a hash of them.
std::string StringPool::SignatureOf(std::size_t nbrTexts) const {
  std::uint64_t hash = 0xcbf29ce484222325;
  for (std::size_t key = 0; key < nbrTexts; ++key) {
    // The zero is hashed as well, so that the texts "ab", "c" and "a", "bc" don't run together
    // into the same bytes.
    for (const char c : *texts_[key] + '\0') {
      // Without the cast, bytes from 0x80 up would be sign-extended where char is signed, and the
      // hash would differ between platforms. The product wraps modulo 2^64.
      hash = (hash ^ static_cast<unsigned char>(c)) * 0x100000001b3;
    }
  }
  return "tsp " + std::to_string(nbrTexts) + ' ' + std::to_string(hash);
}

// Accepts the signature of an earlier, shorter state too: with 5 texts in the pool, one that names
// 2 is compared with the hash of the first 2. The count is checked before SignatureOf, which uses
// it to index texts_. Comparing the whole string also refuses leading zeros and anything behind
// the hash.
bool StringPool::VerifySignature(const std::string& signature) {
  std::size_t nbrTexts = 0;
  if (!signature.starts_with("tsp ")) return false;
  const char* const end = signature.data() + signature.size();
  const auto [rest, error] = std::from_chars(signature.data() + 4, end, nbrTexts);
  return error == std::errc() && nbrTexts <= texts_.size() && SignatureOf(nbrTexts) == signature;
}

std::uint32_t StringPool::AddString(const std::string& text) {
  const auto [at, isNew] = keys_.try_emplace(text, static_cast<std::uint32_t>(texts_.size()));
  if (!isNew) return at->second;
  try {
    // texts_ points to the string inside keys_ and doesn't own a copy, so an entry must stay in
    // the map as long as its pointer is here.
    texts_.push_back(&at->first);
  } catch (...) {
    // An entry left without its text would hold a key that the next new text gets as well.
    keys_.erase(at);
    throw;
  }
  return at->second;
}

void StringPool::Truncate(std::size_t nbrTexts) noexcept {
  while (texts_.size() > nbrTexts) {
    // Erases by iterator, as the text that is looked up lies in the entry itself. Going from the
    // end keeps the remaining keys equal to their positions.
    keys_.erase(keys_.find(*texts_.back()));
    texts_.pop_back();
  }
}

std::optional<std::string> StringPool::FetchString(std::uint32_t key) {
  if (key >= texts_.size()) return std::nullopt;
  return *texts_[key];
}

std::uint32_t StringPool::GetKey(const std::string& text) {
  const auto found = keys_.find(text);
  // Unlike an unknown key in FetchString, which gives an empty result, an unknown text is an error
  // of the caller.
  if (found == keys_.end()) throw ArgError("text : The pool doesn't have it");
  return found->second;
}

}  // namespace tessal
