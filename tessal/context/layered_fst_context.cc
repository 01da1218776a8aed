#include "tessal/context/layered_fst_context.h"

#include "tessal/context/layers/fields.h"
#include "tessal/context/layers/guest_merge.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/context/layers/id_set.h"
#include "tessal/context/layers/patch.h"
#include "tessal/context/layers/rules.h"
#include "tessal/context/layers/score.h"
#include "tessal/context/layers/slot_archive.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kLayeredVersion = 0x20000;
constexpr StreamVersion kSmallVersion = 0x20100;

const BlockStreamReader& CheckType(const BlockStreamReader& stream) {
  const StreamType type = stream.Type();
  const bool isLarge = type == kLayeredFstCtxStream || type == BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE;
  if (!isLarge && type != kSmallLayeredFstCtxStream) throw DataError("Wrong Buffer Type");
  const StreamVersion accepted = isLarge ? kLayeredVersion : kSmallVersion;
  if (!IsVersionAccepted(stream.Version(), accepted)) {
    throw VersionError(accepted, stream.Version());
  }
  return stream;
}

// Word 0 is no word, word 1 is any speech.
WordStrings FirstWords() {
  WordStrings words = WordStrings::FlatList();
  words.Add("");
  words.Add("<...>");
  return words;
}

}  // namespace

// The innermost link: the grammar as it is.
class LayeredFstContext::Data final : public CtxLink {
 public:
  explicit Data(LayeredFstContext& context) : context_(context) { Refresh(); }

  // After the grammar has changed.
  void Refresh() {
    const LayeredFstContext& ctx = context_;
    CtxView former = std::exchange(view_, {});
    view_.fst = ctx.syntaxFst_ ? ctx.syntaxFst_ : ctx.fst_;
    view_.transcriptions = ctx.transcriptions_;
    view_.hmmDict = ctx.hmmDict_;
    view_.extInfo = ctx.extInfo_;
    view_.lookup = ctx.extInfo_;
    view_.fieldInfo = ctx.fieldInfo_;
    if (ctx.extInfo_) view_.ruleIdLimit = ctx.extInfo_->GetMaxId();
    view_.nbrIds = ctx.FstContext::GetNbrIds();
    view_.nbrStrings = ctx.FstContext::GetNbrStrings();
    try {
      TellOuter(kAllChanged);
    } catch (...) {
      view_ = std::move(former);
      throw;
    }
  }

  std::optional<std::string> FetchString(std::uint32_t word) override {
    return context_.FstContext::FetchString(word);
  }
  CtxUserId GetUserId(std::uint32_t word) override { return context_.FstContext::GetUserId(word); }
  void BeginUse(CtxUse use) override { context_.FstContext::BeginUse(use); }
  void EndUse(CtxUse use) noexcept override { context_.FstContext::EndUse(use); }
  bool Contains(const ICtx&) const override { return false; }
  void SetParam(ParamId id, ParamValue value) override { context_.FstContext::SetParam(id, value); }
  void RefreshGuests() override {}
  std::uint32_t GetSearchCacheSize() const override {
    return context_.FstContext::GetSearchCacheSize();
  }
  std::uint64_t CountChanges() const override { return context_.FstContext::CountChanges(); }
  std::uint64_t CountResets() const override { return context_.FstContext::CountResets(); }
  void ListFollowers(ParamId, std::vector<GuestParam>&) const override {}
  void* QueryInterface(InterfaceId id) override {
    if (id == ICtxWuw::kInterfaceId) return static_cast<ICtxWuw*>(context_.wakeUpWords_.get());
    if (id != IArchivable::kInterfaceId) return context_.FstContext::QueryInterfaceById(id);
    const bool isOffered = context_.params_.GetParam(kIsArchivable) != 0;
    return isOffered ? static_cast<IArchivable*>(&context_) : nullptr;
  }
  // From the outermost layer.
  void NotifyChange(CtxChanges) override { context_.NoteChange(); }

 private:
  LayeredFstContext& context_;
};

LayeredFstContext::LayeredFstContext(const CtxFactory::Source& source)
    : FstContext(source.model, CheckType(source.stream), source.strings, kCtxStateReady),
      extInfo_(ExtInfo::CreateFromStream(source.stream)),
      fieldInfo_(FieldInfo::CreateFromStream(source.stream)) {
  data_ = std::make_unique<Data>(*this);
  top_ = data_.get();
  Add<CtxLayerScore>();
  if (syntaxFst_) Add<CtxLayerIdSet>();
  if (source.model) {
    std::string identity;
    if (const auto stored = source.stream.FetchSection(kIdentitySection, 0, 0x10000)) {
      identity.assign(reinterpret_cast<const char*>(stored->data()), stored->size());
    }
    Add<CtxLayerPatch>(std::move(identity), params_.GetParam(kReadFstOnDemand) != 0);
  }
  if (extInfo_) slots_ = Add<CtxLayerHostSlots>();
  if (fieldInfo_) fields_ = Add<CtxLayerFields>();
  if (extInfo_) AddLayer(std::make_unique<CtxLayerRules>(top()));
  merge_ = Add<CtxLayerGuestMerge>();

  const auto stored = SlotArchive::FromStream(source.stream, kSlotArchiveStream, source.loadGuest);
  for (const SlotArchive::Slot& slot : stored.slots) {
    if (!slot.guest) continue;
    if (slots_ == nullptr) throw DataError("szSlotName, no slots defined");
    slots_->AddGuest(slot.name, slot.guest, true);
  }
  const auto merged =
      SlotArchive::FromStream(source.stream, kMergedGuestsSection, source.loadGuest);
  merge_->AddStoredGuests(merged.guests);
}

LayeredFstContext::LayeredFstContext(Ref<AcMod> model, const WuwType& type,
                                     std::optional<std::string> slot,
                                     std::optional<std::string> base)
    : FstContext(std::move(model), FirstWords(), kCtxStateReady),
      extInfo_(std::make_shared<ExtInfo>()) {
  params_.SetFactoryParam(kIsArchivable, 1);
  params_.SetParam(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY,
                   params_.GetParam(ZR_LISTCTX_PARAM_WORDPENALTY));
  hmmDict_ = std::make_shared<HMMDict>(BorrowAcMod());
  wakeUpWords_ = std::make_unique<WakeUpWords>(
      WakeUpWords::Target{*this, *BorrowAcMod(), params_, *hmmDict_, *extInfo_, words_}, type,
      std::move(slot), std::move(base), [this] {
        const Ref<fst::FST> former = std::exchange(syntaxFst_, wakeUpWords_->fst());
        try {
          data_->Refresh();
        } catch (...) {
          syntaxFst_ = former;
          throw;
        }
      });
  syntaxFst_ = wakeUpWords_->fst();
  transcriptions_ = wakeUpWords_->transcriptions();
  data_ = std::make_unique<Data>(*this);
  top_ = data_.get();
  Add<CtxLayerScore>();
  Add<CtxLayerIdSet>();
  slots_ = Add<CtxLayerHostSlots>();
  merge_ = Add<CtxLayerGuestMerge>();
}

LayeredFstContext::~LayeredFstContext() {
  // A layer refers to the one below it.
  while (!layers_.empty()) layers_.pop_back();
}

void LayeredFstContext::AddLayer(std::unique_ptr<CtxLayer> layer) {
  try {
    layer->NotifyChange(kAllChanged);
    layers_.push_back(std::move(layer));
  } catch (...) {
    top_->SetOuter(data_.get());
    throw;
  }
  top_ = layers_.back().get();
  top_->SetOuter(data_.get());
  NoteChange();
}

template <class Layer, class... Args>
Layer* LayeredFstContext::Add(Args&&... args) {
  auto layer = std::make_unique<Layer>(top(), static_cast<ICtxLayerOwner&>(*this),
                                       std::forward<Args>(args)...);
  Layer* const added = layer.get();
  AddLayer(std::move(layer));
  return added;
}

// States.

std::uint32_t LayeredFstContext::GetState() const {
  if (IsUsed(CtxUse::Recognizer)) return kCtxStateLoaded;
  const bool hasActiveFields = fields_ != nullptr && fields_->IsActive();
  if (IsUsed(CtxUse::Update) || IsUsed(CtxUse::Guest)) {
    return hasActiveFields ? kCtxStateUpdatingFields : kCtxStateUpdating;
  }
  if (hasActiveFields) return kCtxStateFieldsActive;
  return IsWaitingForWords() ? kCtxStateUnbuilt : kCtxStateReady;
}

bool LayeredFstContext::IsClosable() const {
  const std::uint32_t state = GetState();
  return state == kCtxStateReady || state == kCtxStateFieldsActive || state == kCtxStateUnbuilt;
}

void LayeredFstContext::BeginUse(CtxUse use) {
  const bool isFirstSearch = use == CtxUse::Search && !IsSearched();
  top().BeginUse(use);
  if (isFirstSearch) NoteEvents();
}

void LayeredFstContext::CheckCanChangeGrammar() const {
  if (IsSearched() || IsUsed(CtxUse::Guest)) {
    throw StateError(GetState(), "The grammar is in use");
  }
}

bool LayeredFstContext::CanModifyParam(ParamId id) const {
  const std::uint32_t state = GetState();
  const bool isUpdating = state == kCtxStateUpdating || state == kCtxStateUpdatingFields;
  if (id == kFstCacheSize || id == kGuestCacheSize || id == ZR_LISTCTX_PARAM_WORDPENALTY) {
    return state != kCtxStateLoaded && !isUpdating && FstContext::CanModifyParam(id);
  }
  if (id != kLmFactor && id != kFirstPassLmFactor) return FstContext::CanModifyParam(id);
  return state != kCtxStateLoaded && (!isUpdating || isSetByHostGrammar_);
}

// Guests that follow the grammar get it too: all or none.
void LayeredFstContext::SetParam(ParamId id, ParamValue value) {
  std::vector<GuestParam> followers;
  top().ListFollowers(id, followers);
  const auto setIn = [id](ICtx& guest, ParamValue wanted) {
    guest.QueryInterface<IGuestFstCtx>()->SetParamByHostGrammar(id, wanted);
  };
  try {
    for (const GuestParam& follower : followers) setIn(*follower.guest, value);
    top().SetParam(id, value);
  } catch (...) {
    for (const GuestParam& follower : followers) {
      if (follower.guest->Config().GetParam(id) == follower.value) continue;
      setIn(*follower.guest, follower.value);
    }
    throw;
  }
}

void LayeredFstContext::SetParamByHostGrammar(ParamId id, ParamValue value) {
  isSetByHostGrammar_ = true;
  try {
    top().SetParam(id, value);
  } catch (...) {
    isSetByHostGrammar_ = false;
    throw;
  }
  isSetByHostGrammar_ = false;
}

void* LayeredFstContext::QueryInterfaceById(InterfaceId id) { return top().QueryInterface(id); }

Ref<fst::FST> LayeredFstContext::BuildSearchFst() {
  if (IsWaitingForWords()) throw StateError(GetState(), "There are no wake-up words yet");
  // While they are searched, guests may show states from before a change: nobody may copy them.
  if (!IsSearched()) top().RefreshGuests();
  return top().view().fst;
}

// Saving.

void LayeredFstContext::Archive(BlockStreamWriter& writer) {
  if (!writer.IsTypeSet()) writer.SetStreamType(kLayeredFstCtxStream, kLayeredVersion);
  ArchiveGrammar(writer);
  if (fieldInfo_) fieldInfo_->Archive(writer);
  if (extInfo_) extInfo_->Archive(writer);

  SlotArchive filled;
  if (slots_ != nullptr && !wakeUpWords_) {
    for (const auto& [name, guest] : slots_->ListFilledSlots()) {
      // A slot that came with an update isn't saved, as the update isn't.
      if (extInfo_->FindSlotByName(name)) filled.slots.push_back({name, guest.stay->ctx()});
    }
  }
  if (!filled.slots.empty()) filled.Archive(writer, kSlotArchiveStream);
  SlotArchive merged;
  for (const Guest& guest : merge_->ListGroup(ICtxGuestMerge::kStoredGuests)) {
    merged.slots.push_back({"", guest.stay->ctx()});
  }
  if (!merged.slots.empty()) merged.Archive(writer, kMergedGuestsSection);

  // An active field switches this off for a while, and isn't saved.
  ParamDB params = params_;
  if (fields_ != nullptr && fields_->DropsSearchStates()) params.SetParam(kKeepSearchStates, 1);
  ArchiveParams(writer, params);
  ArchiveDependencies(writer);
}

void AddLayeredFstContext(CtxFactory& factory) {
  for (const StreamType type : {kLayeredFstCtxStream, kSmallLayeredFstCtxStream}) {
    factory.Add(type, [](const CtxFactory::Source& source) -> Ref<ICtx> {
      return NewRef<LayeredFstContext>(source);
    });
  }
}

}  // namespace tessal
