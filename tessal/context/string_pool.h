// Where contexts keep the texts of their words when several share them.
//
// A pool gives every text a key. Keys are good for one pool only: its signature tells which, and a
// stored grammar names the signature under which its keys were made.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "tessal/platform/block_stream.h"

namespace tessal {

// The section of a grammar that holds its pool, and the type of the stream in it.
inline constexpr SectionId BINBLOCKCTX_SECTIONID_STRINGPOOL = 0x260a66ba;

// A pool of the host. Every function gets the user pointer first and returns 0 on success.
struct ZR_STRINGPOOL_INTERFACE {
  // Begins with the function that the pool calls when its signature has changed.
  struct Listener {
    std::uint32_t (*onSignatureChanged)(void* context, const char* signature);
  };
  std::uint32_t (*pfVerifySignature)(void* user, const char* signature, std::uint32_t* valid);
  // The listener's record is good only during the call.
  std::uint32_t (*pfAddListener)(void* user, const Listener* listener, void* context);
  std::uint32_t (*pfRemoveListener)(void* user, void* context);
  std::uint32_t (*pfAddString)(void* user, const char* text, std::uint32_t* key);
  std::uint32_t (*FetchString)(void* user, std::uint32_t key, const char** text);
  std::uint32_t (*ReturnString)(void* user, const char* text);
  std::uint32_t (*pfGetKey)(void* user, const char* text, std::uint32_t* key);
};

class IStringPool {
 public:
  virtual ~IStringPool() = default;

  // Whether keys that were made under the signature are good for this pool.
  virtual bool VerifySignature(const std::string& signature) = 0;
  // The signature under which keys are made now; nothing when the pool hasn't told it.
  virtual std::optional<std::string> GetSignature() const = 0;
  // Finds or adds a text.
  virtual std::uint32_t AddString(const std::string& text) = 0;
  // Nothing when the pool has no such text.
  virtual std::optional<std::string> FetchString(std::uint32_t key) = 0;
  virtual std::uint32_t GetKey(const std::string& text) = 0;
};

// A pool of the host, which must live as long as this. Failures of its functions are CallbackErrors
// with their names.
class HostStringPool final : public IStringPool {
 public:
  HostStringPool(const ZR_STRINGPOOL_INTERFACE& functions, void* user);
  HostStringPool(const HostStringPool&) = delete;
  HostStringPool& operator=(const HostStringPool&) = delete;
  ~HostStringPool() override;

  bool VerifySignature(const std::string& signature) override;
  std::optional<std::string> GetSignature() const override { return signature_; }
  std::uint32_t AddString(const std::string& text) override;
  std::optional<std::string> FetchString(std::uint32_t key) override;
  std::uint32_t GetKey(const std::string& text) override;

 private:
  static std::uint32_t OnSignatureChanged(void* self, const char* signature);

  ZR_STRINGPOOL_INTERFACE functions_;
  void* user_;
  std::optional<std::string> signature_;
};

// A pool that belongs to one grammar and is stored with it. Keys count from 0.
class StringPool final : public IStringPool {
 public:
  StringPool() = default;
  explicit StringPool(const BlockStreamReader& stream);
  void Archive(BlockStreamWriter& stream) const;

  // A pool that has got more texts since still accepts its old signatures.
  bool VerifySignature(const std::string& signature) override;
  std::optional<std::string> GetSignature() const override { return SignatureOf(texts_.size()); }
  std::uint32_t AddString(const std::string& text) override;
  std::optional<std::string> FetchString(std::uint32_t key) override;
  std::uint32_t GetKey(const std::string& text) override;

  std::size_t size() const noexcept { return texts_.size(); }
  // Forgets the texts whose keys are `nbrTexts` or more.
  void Truncate(std::size_t nbrTexts) noexcept;

 private:
  std::string SignatureOf(std::size_t nbrTexts) const;

  std::unordered_map<std::string, std::uint32_t> keys_;
  std::vector<const std::string*> texts_;  // in keys_
};

}  // namespace tessal
