// What grammars on FSTs offer to others that take them in.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "tessal/context/ctx.h"
#include "tessal/context/grammarinfo/ext_info.h"
#include "tessal/context/grammarinfo/field_info.h"
#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/fst/fst.h"
#include "tessal/fst/grammar_services.h"
#include "tessal/platform/block_stream.h"
#include "tessal/platform/error.h"
#include "tessal/platform/logger.h"

namespace tessal {

// So many grammars may stand inside each other in a grammar; real ones have two or three.
inline constexpr std::uint32_t kMaxGuestDepth = 16;

// A grammar, as somebody sees it. All of it is shared: it stays good when the grammar changes.
struct CtxView {
  Ref<fst::FST> fst;                              // null: there is no grammar
  Ref<const fst::Transcriptions> transcriptions;  // of the words of `fst`; null: it has units
  std::shared_ptr<HMMDict> hmmDict;               // what stands behind the units
  std::shared_ptr<const ExtInfo> extInfo;
  std::shared_ptr<const IExtInfoLookup> lookup;  // what results ask about labels
  std::shared_ptr<const FieldInfo> fieldInfo;
  // Only states below this one have the same ids in the next utterance.
  fst::StateId nbrKeptStates = fst::kNoState;
  std::uint32_t kind = CTXKIND_FST;
  std::uint32_t ruleIdLimit = 1;  // no label of a rule, a slot or a tag is larger
  std::uint32_t nbrIds = 0;
  std::uint32_t nbrStrings = 0;
  std::uint32_t guestDepth = 0;  // how many grammars stand inside each other in this one

  // Whether it has rules, slots or tags that results can name.
  bool HasLabels() const noexcept { return (ruleIdLimit & fst::kLabelTagBit) != 0; }
};

inline std::uint32_t NbrWords(const CtxView& view) noexcept {
  return std::max(view.nbrStrings, view.nbrIds);
}

// For what somebody holds on to a grammar. Uses are brackets, may be nested, and reach everything
// that takes part in the grammar.
enum class CtxUse : std::uint8_t {
  Update,      // it is being changed
  Recognizer,  // it is loaded on a recogniser
  Search,      // it is being searched: its states keep their ids
  Guest,       // it stands in another grammar: an update in which it can't grow
};
inline constexpr std::size_t kNbrCtxUses = 4;

// Texts that say why a guest may not come in.
inline constexpr EventId kMergeRefused = 0x4a2429d9;  // merged into its host grammar
inline constexpr EventId kSlotRefused = 0x40b7c36c;   // into a slot

// A guest, and the value that it has for a parameter.
struct GuestParam {
  ICtx* guest;
  ParamValue value;
};

// A grammar can stand in several others at once, and in several places of one.
class IGuestFstCtx {
 public:
  static constexpr InterfaceId kInterfaceId = 0x80e0db44;
  virtual ~IGuestFstCtx() = default;

  // What searches see of it. Throws a StateError when there is no grammar. The network stays the
  // same as long as the grammar is a guest, but what it has kept of its states is good for another
  // search only after this was called.
  virtual CtxView FetchGuestView() = 0;
  // The larger of the numbers of texts and of user ids; 0: words are their own ids.
  virtual std::uint32_t GetNbrWords() const = 0;
  // How many states a search should keep at hand; 0: it needn't.
  virtual std::uint32_t GetSearchCacheSize() const = 0;
  // Grows when the grammar or a guest in it changes, and again behind a search that saw it change.
  virtual std::uint64_t CountChanges() const = 0;
  // Grows whenever its states get other ids, which needs no change.
  virtual std::uint64_t CountResets() const = 0;

  // Throws a StateError when it can't be used so now.
  virtual void BeginUse(CtxUse use) = 0;
  virtual void EndUse(CtxUse use) noexcept = 0;
  // Whether `ctx` stands in this one, at any depth.
  virtual bool Contains(const ICtx& ctx) const = 0;

  // Sets a parameter that a guest follows, although nobody else can change it meanwhile. Not those
  // of its own guests. Needs no memory.
  virtual void SetParamByHostGrammar(ParamId id, ParamValue value) = 0;
  // Adds all grammars inside that get the parameter when it is set here. A guest comes before those
  // that stand in it.
  virtual void ListFollowers(ParamId, std::vector<GuestParam>&) const {}

  // Writes the whole grammar as a stream, whether it is otherwise offered for archiving or not.
  virtual void ArchiveGuest(BlockStreamWriter&) {
    throw NotSupportedError("Slot context is not archivable");
  }
};

}  // namespace tessal
