// The stored form is a stream with the sections
//
//     network      a stored FST
//     information  firstState:u32
//     map          (state:u32 replacedBy:u32)*, in ascending order
//
// and, as far as there are changes, the words of a CtxIdMap, an HMM dictionary, grammar and field
// information in their own forms, and an identity. A dependency names what it was made for.
#include "tessal/context/layers/fst_update.h"

#include <algorithm>
#include <memory_resource>
#include <utility>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/fst/depth_first.h"
#include "tessal/fst/flat.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

using fst::FSTPatched;
using fst::StateId;

constexpr StreamVersion kUpdateVersion = 0x10000;
constexpr SectionId kNetworkSection = 0x9430fb8c;
constexpr SectionId kUpdateInfoSection = 0x9430f9f4;
constexpr SectionId kMapSection = 0x9430fb1d;
constexpr StreamType kGrammarIdentity = kSmallLayeredFstCtxStream;

MemoryResource* Memory() { return std::pmr::new_delete_resource(); }

std::string TextOf(const Buffer& bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// The ids behind the last state of an update.
StateId EndOf(fst::FST& network, StateId firstState) {
  const StateId end = fst::FirstFreeStateId(network);
  if (end > fst::kNoState - firstState) throw DataError(fst::kWrongFSTBuffer);
  return firstState + end;
}

}  // namespace

std::unique_ptr<FstUpdate> FstUpdate::Open(Ref<RandomReader> update, std::string_view identity,
                                           const AcMod* model, Ref<fst::FSTStatePool> pool,
                                           bool onDemand, UpdateRefusal* refusal) {
  if (refusal != nullptr) *refusal = UpdateRefusal::None;
  const BlockStreamReader stream(std::move(update), Memory());
  if (stream.Type() != BINBLOCKFSTUPDATE_TYPE) {
    if (refusal == nullptr) throw DataError("the provided buffer is of incorrect type");
    *refusal = UpdateRefusal::WrongType;
    return nullptr;
  }
  if (!IsVersionAccepted(stream.Version(), kUpdateVersion)) {
    if (refusal == nullptr) throw VersionError(kUpdateVersion, stream.Version());
    *refusal = UpdateRefusal::WrongVersion;
    return nullptr;
  }
  std::unique_ptr<FstUpdate> opened(new FstUpdate(stream, model, std::move(pool), onDemand));
  // What has no identity can't be told from others.
  if (!identity.empty() && opened->madeFor_ == identity) return opened;
  if (refusal == nullptr) throw DataError("the provided patch cannot be merged");
  *refusal = UpdateRefusal::WrongGrammar;
  return nullptr;
}

FstUpdate::FstUpdate(const BlockStreamReader& stream, const AcMod* model,
                     Ref<fst::FSTStatePool> pool, bool onDemand)
    : model_(model) {
  constexpr char kNetwork[] = "BINBLOCKFSTUPDATE_SECTIONID_PSEUDOFST";
  if (onDemand) {
    stream.RequireOne(kNetworkSection, kNetwork);
    fst_ = fst::FSTCreateFromRandomReader(
        stream.OpenRandomReader(kNetworkSection, 0, kUpdateVersion), std::move(pool));
  } else {
    fst_ = fst::FSTCreateFromRandomReader(
        fst::MakeBufferReader(stream.FetchOnly(kNetworkSection, kUpdateVersion, kNetwork)),
        std::move(pool));
  }
  words_ = CtxIdMap::FromStream(stream, false);

  const Buffer info =
      stream.FetchOnly(kUpdateInfoSection, kUpdateVersion, "BINBLOCKFSTUPDATE_SECTIONID_INFO");
  firstState_ = ByteReader(info.bytes(), fst::kWrongFSTBuffer).U32();
  const Buffer map =
      stream.FetchOnly(kMapSection, kUpdateVersion, "BINBLOCKFSTUPDATE_SECTIONID_PATCHMAP");
  for (ByteReader in(map.bytes(), fst::kWrongFSTBuffer); in.remaining() >= 8;) {
    const StateId state = in.U32();
    map_.push_back({state, in.U32()});
  }

  extInfo_ = ExtInfo::CreateFromStream(stream);
  fieldInfo_ = FieldInfo::CreateFromStream(stream);
  if (const auto dictionary =
          stream.FetchSection(BINBLOCKFSTCONTEXT_SECTIONID_HMMDICT, 0, kUpdateVersion)) {
    hmmDict_ = std::make_shared<HMMDict>(dictionary->bytes(), model);
  }
  if (const auto identity = stream.FetchSection(kIdentitySection, 0, kUpdateVersion)) {
    identity_ = TextOf(*identity);
  }
  if (const auto madeFor = stream.FetchDependency(kGrammarIdentity)) madeFor_ = *madeFor;
}

void FstUpdate::Archive(BlockStreamWriter& writer) {
  if (!writer.IsTypeSet()) writer.SetStreamType(BINBLOCKFSTUPDATE_TYPE, kUpdateVersion);
  writer.WriteSection(kNetworkSection, kUpdateVersion, fst_->FillBuffer());
  ByteWriter info;
  info.U32(firstState_);
  writer.WriteSection(kUpdateInfoSection, kUpdateVersion, info.bytes());
  ByteWriter map;
  for (const auto& [state, replaced] : map_) {
    map.U32(state);
    map.U32(replaced);
  }
  writer.WriteSection(kMapSection, kUpdateVersion, map.bytes());
  if (words_) words_->Archive(writer);
  if (hmmDict_) {
    ByteWriter dictionary;
    hmmDict_->WriteBuffer(dictionary);
    writer.WriteSection(BINBLOCKFSTCONTEXT_SECTIONID_HMMDICT, kUpdateVersion, dictionary.bytes());
  }
  if (extInfo_) extInfo_->Archive(writer);
  if (fieldInfo_) fieldInfo_->Archive(writer);
  if (madeFor_) {
    const Dependency dependency{kGrammarIdentity, *madeFor_};
    writer.WriteDependencies({&dependency, 1});
  }
  if (!identity_.empty()) {
    writer.WriteSection(kIdentitySection, kUpdateVersion,
                        AsBytes(identity_.data(), identity_.size()));
  }
}

// Three ranges of ids meet here: below `first_` are the states of the grammar, then come those of
// the former update and from `firstFurther_` on those of the further one, which may also replace
// some of the former. The merged network has what can be reached, numbered as it is met.
class FstUpdate::Merger {
 public:
  Merger(const FstUpdate& former, const FstUpdate& further)
      : former_(former),
        further_(further),
        first_(former.firstState_),
        firstFurther_(further.firstState_) {}

  void Run() {
    for (const auto& [state, replaced] : further_.map_) {
      if (state < first_) map_.push_back({state, Put(FetchReplacement(state, replaced))});
    }
    for (const auto& [state, replaced] : former_.map_) {
      if (Find(further_.map_, state) != nullptr) continue;
      map_.push_back({state, Put(former_.fst_->FetchState(replaced, fst::kQueryAny))});
    }
    std::ranges::sort(map_, {}, &FSTPatched::Replacement::state);
    FollowArcs();
  }
  // The merged id of a state of either update, which becomes part of the network.
  StateId IdOf(StateId state) {
    if (state < first_ || state == fst::kNoState) return state;
    const auto [found, isNew] = ids_.try_emplace(state, fst::kNoState);
    if (!isNew) return found->second;
    const StateId id = first_ + static_cast<StateId>(states_.size());
    found->second = id;
    Put(Fetch(state));
    return id;
  }
  // After IdOf was called for states that are named elsewhere.
  void FollowArcs() {
    for (; nbrFollowed_ < states_.size(); ++nbrFollowed_) {
      fst::FSTStateDraft draft(std::move(states_[nbrFollowed_]));
      for (fst::FSTArc& arc : draft.Arcs()) arc.target = IdOf(arc.target);
      states_[nbrFollowed_] = std::move(draft).Finish();
    }
  }

  std::vector<FSTPatched::Replacement> TakeMap() { return std::move(map_); }
  const StateIdMap& ids() const noexcept { return ids_; }
  Ref<fst::FST> Finish() {
    if (states_.empty()) Put({});  // a network without states can't be stored
    fst::FSTFlatBuilder builder(former_.fst_->statePool());
    for (const fst::FSTState& state : states_) builder.AddState(state);
    builder.SetInitialState(0);
    return builder.Finish(fst::FSTKIND_COMPACT2);
  }

 private:
  static const FSTPatched::Replacement* Find(const std::vector<FSTPatched::Replacement>& map,
                                             StateId state) {
    const auto found = std::ranges::lower_bound(map, state, {}, &FSTPatched::Replacement::state);
    return found != map.end() && found->state == state ? &*found : nullptr;
  }

  // Takes a state in and returns its place. One that isn't there leads nowhere.
  StateId Put(fst::FSTState state) {
    const auto place = static_cast<StateId>(states_.size());
    if (!state) state = fst::FSTStateDraft(*former_.fst_->statePool(), place).Finish();
    state.SetId(place);
    states_.push_back(std::move(state));
    return place;
  }
  fst::FSTState Fetch(StateId state) const {
    if (const auto* const entry = Find(further_.map_, state)) {
      return FetchReplacement(state, entry->replaced);
    }
    return state >= firstFurther_ ? further_.fst_->FetchState(state - firstFurther_, fst::kQueryAny)
                                  : former_.fst_->FetchState(state - first_, fst::kQueryAny);
  }
  // What the further update puts in the place of a state. If it only adds to it, the former one may
  // have a part in that.
  fst::FSTState FetchReplacement(StateId state, StateId replaced) const {
    fst::FSTState found = further_.fst_->FetchState(replaced, fst::kQueryAny);
    if (!found || !FSTPatched::HasDeltaArcs(found)) return found;
    fst::FSTState old;
    if (state >= first_) {
      old = former_.fst_->FetchState(state - first_, fst::kQueryAny);
    } else if (const auto* const entry = Find(former_.map_, state)) {
      old = former_.fst_->FetchState(entry->replaced, fst::kQueryAny);
    }
    return old ? FSTPatched::MergeStates(old, found) : found;
  }

  const FstUpdate& former_;
  const FstUpdate& further_;
  const StateId first_;
  const StateId firstFurther_;
  std::vector<FSTPatched::Replacement> map_;
  std::vector<fst::FSTState> states_;
  std::size_t nbrFollowed_ = 0;
  StateIdMap ids_;  // of states that arcs or the information name
};

void FstUpdate::ApplyUpdate(Ref<RandomReader> update, UpdateRefusal* refusal) {
  const auto further =
      Open(std::move(update), identity_, model_, fst_->statePool(), false, refusal);
  if (!further) return;
  // Its numbers must not hide states of this one.
  if (further->firstState_ < EndOf(*fst_, firstState_)) throw DataError(fst::kWrongFSTBuffer);

  Merger merger(*this, *further);
  merger.Run();
  // What the further update leaves out has stayed as it was.
  const auto newest = [&](const auto& now, const auto& before) {
    auto copy = now || before ? std::make_shared<std::decay_t<decltype(*now)>>(now ? *now : *before)
                              : nullptr;
    if (copy) {
      for (const StateId state : copy->FetchStateIds()) merger.IdOf(state);
    }
    return copy;
  };
  auto extInfo = newest(further->extInfo_, extInfo_);
  auto fieldInfo = newest(further->fieldInfo_, fieldInfo_);
  merger.FollowArcs();
  if (extInfo) extInfo->Merge(merger.ids());
  if (fieldInfo) fieldInfo->Merge(merger.ids());
  Ref<fst::FST> network = merger.Finish();
  if (further->words_) {
    if (words_) {
      words_->Merge(*further->words_);
    } else {
      words_ = std::move(further->words_);
    }
  }

  // From here on nothing fails.
  map_ = merger.TakeMap();
  fst_ = std::move(network);
  extInfo_ = std::move(extInfo);
  fieldInfo_ = std::move(fieldInfo);
  if (further->hmmDict_) hmmDict_ = std::move(further->hmmDict_);
  identity_ = std::move(further->identity_);
}

}  // namespace tessal
