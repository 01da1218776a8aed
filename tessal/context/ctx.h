// Grammars, as searches, results and recognisers see them.
//
// A context says what may be recognised, and by which acoustic model. There are many kinds; each
// has a search of its own, and all of them offer ICtx. Whoever needs more asks for the interface of
// the kind.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "tessal/context/ctx_user_id.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/fst/fst.h"
#include "tessal/platform/config.h"
#include "tessal/platform/ref.h"

namespace tessal {

class BlockStreamWriter;  // platform/block_stream.h
class HMMDict;            // distance/lexicon/hmm_dict.h
class IExtInfo;           // context/grammarinfo/ext_info_interfaces.h
class IExtInfoLookup;     // the same

using InterfaceId = std::uint32_t;

// Kinds of contexts. Each is also the id of the kind's own interface.
inline constexpr std::uint32_t CTXKIND_FST = 0x14ede3f4;
inline constexpr std::uint32_t CTXKIND_TREE = 0x1348a810;
inline constexpr std::uint32_t CTXKIND_LEXTREE = 0x15a9707f;
inline constexpr std::uint32_t CTXKIND_WRAPPEDLEXTREE = 0x18b29208;
inline constexpr std::uint32_t CTXKIND_PLUGIN = 0x7ab355ba;
inline constexpr std::uint32_t CTXKIND_FUZZYMATCHHOST = 0x7fc99f3a;
inline constexpr std::uint32_t CTXKIND_FUZZYMATCHGUEST = 0x65050be4;
inline constexpr std::uint32_t CTXKIND_WORDPAIR = 0x14342836;
inline constexpr std::uint32_t CTXKIND_TWOCTX = 0x18b1038f;
inline constexpr std::uint32_t CTXKIND_FUZZYSEARCH = 0x63f16b9c;
inline constexpr std::uint32_t CTXKIND_CBMATCHER = 0x3b9e8b53;
inline constexpr std::uint32_t CTXKIND_USW = 0x2cc94e3c;

class ICtx : public SharedRefCounted {
 public:
  virtual std::uint32_t GetKind() const = 0;

  // The model for which the context was made; null when it needs none, or was loaded without it.
  virtual AcMod* BorrowAcMod() const = 0;
  // The identity of that model, loaded or not; nothing when the context needs none, or doesn't know
  // it. Good as long as this.
  virtual std::optional<std::string_view> GetModelIdentity() const {
    const AcMod* const model = BorrowAcMod();
    if (model == nullptr) return std::nullopt;
    return model->GetDependencyInfo().identity;
  }
  // The context to which this one belongs: of a second pass, the first one's. Null: none.
  virtual ICtx* BorrowParentCtx() const = 0;
  virtual void SetParentCtx(Ref<ICtx> parent) = 0;

  virtual IFactoryConfig& Config() = 0;

  // 0: frames are searched from the first to the last; 1: backward.
  virtual std::uint32_t GetDecodingStrategy() const = 0;

  // --- words, by the labels that a search reports ---
  virtual bool HasStrings() const = 0;
  virtual bool HasIdMap() const = 0;
  virtual bool HasUserIds() const = 0;
  // No text and an empty one differ.
  virtual std::optional<std::string> FetchString(std::uint32_t word) = 0;
  // All ones: the word has none.
  virtual CtxUserId GetUserId(std::uint32_t word) = 0;

  // --- recognisers ---
  // A word that tells what can be done with the context now; 0 for kinds that have no states.
  virtual std::uint32_t GetState() const { return 0; }
  // Only recognisers call these two. ArgError when one more of them can't search the context.
  virtual void LoadOnRecognizer() = 0;
  virtual void UnloadFromRecognizer() = 0;
  // Whether a recogniser has it. Only grammars of the kind CTXKIND_FST may be loaded on several.
  virtual bool IsLoadedOnRecognizer() const = 0;
  // Whether a recogniser may take it now.
  virtual bool IsUsable() const { return true; }
  // Whether the kind brings its own search network.
  virtual bool UsesKindNetwork() const { return false; }

  // An interface that this context offers now; null: not, or not at present. Good until the context
  // changes. T names itself with `static constexpr InterfaceId kInterfaceId`.
  template <class T>
  T* QueryInterface() {
    return static_cast<T*>(QueryInterfaceById(T::kInterfaceId));
  }

 protected:
  // The answer must have been converted to the interface's type before it became void*.
  virtual void* QueryInterfaceById(InterfaceId) { return nullptr; }
};

// The network of a context while somebody searches it. As long as the handle lives, the context
// keeps the numbers of the states, and refuses changes to its grammar.
class SearchFst {
 public:
  SearchFst() = default;
  // `lease` tells the context, by its end, that the search is over; null: nobody needs to know.
  explicit SearchFst(Ref<fst::FST> network, Ref<RefCounted> lease = nullptr)
      : lease_(std::move(lease)), network_(std::move(network)) {}

  fst::FST& operator*() const noexcept { return *network_; }
  fst::FST* operator->() const noexcept { return network_.get(); }
  fst::FST* get() const noexcept { return network_.get(); }
  explicit operator bool() const noexcept { return network_ != nullptr; }

 private:
  // The lease ends last.
  Ref<RefCounted> lease_;
  Ref<fst::FST> network_;
};

// The network of a grammar with what stands behind it; also of grammars that have a search of their
// own.
class ICtxFstView {
 public:
  static constexpr InterfaceId kInterfaceId = 0xcd803977;
  virtual ~ICtxFstView() = default;

  // Hold it only while searching. Throws a StateError when the context has no grammar.
  virtual SearchFst FetchSearchFst() = 0;
  // Which units stand behind the network's input labels; entry 0 is the pause. Null: the parent's.
  virtual const HMMDict* BorrowHmmDict() const = 0;
  virtual const IExtInfo* BorrowExtInfo() const = 0;  // null: none
  // Knows the names of guests, too. Null: none.
  virtual const IExtInfoLookup* BorrowExtInfoLookup() const = 0;
  virtual bool HasRules() const = 0;
};

// The same; offered only by grammars that are searched, and can stand in others, like any other.
class ICtxFst : public ICtxFstView {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_FST;
};

// For hosts that change a grammar in several steps.
class ICtxUpdate {
 public:
  static constexpr InterfaceId kInterfaceId = 0x359833d0;
  virtual ~ICtxUpdate() = default;

  // May be nested. StateError when the context can't be changed now, or isn't being changed.
  virtual void BeginUpdate() = 0;
  virtual void CommitUpdate() = 0;
  virtual std::uint32_t GetNbrIds() const = 0;
  virtual std::uint32_t GetNbrStrings() const = 0;
};

// What can be saved.
class IArchivable {
 public:
  static constexpr InterfaceId kInterfaceId = 0x26f785cc;
  virtual ~IArchivable() = default;

  // Writes a stream, and sets its type unless that is set already.
  virtual void Archive(BlockStreamWriter& writer) = 0;
  virtual bool IsReadyToArchive() const { return true; }
};

}  // namespace tessal
