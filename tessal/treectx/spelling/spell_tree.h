// A list of names for those who spell: which names there are, and how they go on.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/context/ctx.h"
#include "tessal/context/layers/fst_update.h"
#include "tessal/platform/block_stream.h"
#include "tessal/platform/config.h"
#include "tessal/treectx/spelling/spell_names.h"

namespace tessal {

inline constexpr std::uint32_t SPELLTREE_STATE_EDITING = 0x3394c0c2;
inline constexpr std::uint32_t SPELLTREE_STATE_READY = 0x3394c0e3;

// How long the ids of names are: 0 (there are none), up to 32, or up to 64 bits. Read-only.
inline constexpr ParamId SPELLTREE_PARAM_IDBITS = 0x46bb7ad1;

struct SpellTreeMatch {
  std::optional<std::string> text;  // when it was asked for
  CtxUserId id;
  bool isCutShort = false;     // the text ends where its names go on differently
  std::uint32_t nbrNames = 1;  // that begin so
};

// Names are added while it is edited, and searched while it isn't: changes in the wrong state are
// refused with a StateError. DataError for a name that is empty or no UTF-8.
//
// The stored form: parameters; the letters as UTF-16 with a zero; and the records of SpellNames as
//
//     record = depth:u8 length:u8 skip:u24 id letter:u8*   skip in bytes; id: none, low:u32, or
//                                                          low:u32 high:u32
//     end    = 255:u8 255:u8 0:u24 0
class SpellTree final : public RefCounted,
                        public ConfigObject,
                        public IArchivable,
                        public IPatchable {
 public:
  explicit SpellTree(std::uint32_t nbrIdBits);
  explicit SpellTree(const BlockStreamReader& stream);

  std::uint32_t GetState() const noexcept {
    return isReady_ ? SPELLTREE_STATE_READY : SPELLTREE_STATE_EDITING;
  }
  void BeginEdit();
  void EndEdit();
  // The same for a search, which is the only one that can open the tree again.
  void BeginSearch();
  void EndSearch() noexcept;

  // Without `ids` no name has one. Names up to the first bad one are added. LimitError for too long
  // an id or name, and for too many letters. They get their places when somebody looks at the tree.
  void AddStrings(std::span<const std::string_view> names, std::span<const CtxUserId> ids);
  // Adds the names of a stored tree, whose ids must be as long.
  void ApplyUpdate(Ref<RandomReader> update, UpdateRefusal* refusal) override;
  // LimitError when the stored form can't hold it: 16 MB below one letter.
  void Archive(BlockStreamWriter& writer) override;

  enum class NameKind : std::uint32_t {
    Unknown = 0,
    Beginning = 1,  // of longer names
    Name = 2,
  };
  NameKind ClassifyName(std::string_view name) const;
  // The names that begin so. `inGroups`: those that go on with the same letter make one match,
  // which tells as much as they share; ArgError without texts.
  std::vector<SpellTreeMatch> FindPartialName(std::string_view beginning, bool inGroups,
                                              bool withText) const;

  const SpellAlphabet& GetAlphabet() const noexcept { return alphabet_; }
  const SpellNames& GetNames() const;

 private:
  std::size_t GetHeaderSize() const;
  void CheckIsEdited() const;
  // The id as the tree keeps it.
  CtxUserId CheckId(CtxUserId id) const;
  void ReadNames(std::span<const std::byte> stored);

  SpellAlphabet alphabet_;
  mutable SpellNames names_;
  // Not in names_ yet. None when the tree is ready, so that many may look at it then.
  mutable std::vector<SpellNames::Name> added_;
  bool isReady_ = false;
  bool isSearched_ = false;
};

}  // namespace tessal
