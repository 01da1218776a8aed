// A stored change of a grammar: states that replace those of its network, and new words.
//
// The network of an update counts its states from 0. In the changed grammar the state k has the id
// firstState + k, above all ids of the grammar, and the arcs of the update lead to ids of the
// changed grammar. A map says which states of the grammar are replaced by which of the update;
// fst::FSTPatched shows the result.
//
// An update fits the one grammar whose identity it names. A further update, which was made for the
// grammar as this one has changed it, names the identity of this one, and can be merged into it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/context/ctx.h"
#include "tessal/context/ctx_id_map.h"
#include "tessal/context/grammarinfo/ext_info.h"
#include "tessal/context/grammarinfo/field_info.h"
#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/distance/model/ac_mod_sections.h"
#include "tessal/fst/views/patched.h"
#include "tessal/platform/block_stream.h"

namespace tessal {

inline constexpr StreamType BINBLOCKFSTUPDATE_TYPE = 0x943d7869;
// Under which a grammar or an update, as a model does, keeps what tells it from others.
inline constexpr SectionId kIdentitySection = ac_mod_sections::kIdentity;

// Why an update isn't taken.
enum class UpdateRefusal : std::uint32_t {
  None = 0,
  WrongType = 1,
  WrongVersion = 2,
  WrongGrammar = 4,  // it was made for another one
};

// What can be changed by updates. A refusal goes to `refusal`, if given, else it is thrown: a
// DataError or a VersionError. Other failures are thrown always. Either way nothing has changed.
class IPatchable {
 public:
  static constexpr InterfaceId kInterfaceId = 0x1f267872;
  virtual ~IPatchable() = default;
  virtual void ApplyUpdate(Ref<RandomReader> update, UpdateRefusal* refusal) = 0;
};

class FstUpdate final : public IArchivable, public IPatchable {
 public:
  // Opens an update made for what has this identity. Null when it is refused. `model` may be null
  // and must outlive the update. Its network stays in the file when it is to be read on demand.
  static std::unique_ptr<FstUpdate> Open(Ref<RandomReader> update, std::string_view identity,
                                         const AcMod* model, Ref<fst::FSTStatePool> pool,
                                         bool onDemand, UpdateRefusal* refusal);

  // Takes a further update into this one, which then does what both did one after the other.
  void ApplyUpdate(Ref<RandomReader> further, UpdateRefusal* refusal) override;
  void Archive(BlockStreamWriter& writer) override;

  // The states of the grammar that are replaced, in ascending order.
  const std::vector<fst::FSTPatched::Replacement>& map() const noexcept { return map_; }
  const Ref<fst::FST>& fst() const noexcept { return fst_; }
  fst::StateId firstState() const noexcept { return firstState_; }
  // Null: as in the grammar. What is there replaces the grammar's.
  const std::shared_ptr<HMMDict>& hmmDict() const noexcept { return hmmDict_; }
  const std::shared_ptr<ExtInfo>& extInfo() const noexcept { return extInfo_; }
  const std::shared_ptr<FieldInfo>& fieldInfo() const noexcept { return fieldInfo_; }
  // The words behind those of the grammar; null: there are none.
  CtxIdMap* words() const noexcept { return words_.get(); }

 private:
  FstUpdate(const BlockStreamReader& stream, const AcMod* model, Ref<fst::FSTStatePool> pool,
            bool onDemand);
  class Merger;

  const AcMod* model_;
  std::vector<fst::FSTPatched::Replacement> map_;
  Ref<fst::FST> fst_;
  fst::StateId firstState_ = 0;
  std::unique_ptr<CtxIdMap> words_;
  std::shared_ptr<HMMDict> hmmDict_;
  std::shared_ptr<ExtInfo> extInfo_;
  std::shared_ptr<FieldInfo> fieldInfo_;
  std::string identity_;
  std::optional<std::string> madeFor_;  // the identity of what it changes
};

}  // namespace tessal
