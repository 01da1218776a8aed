/*
 * Implements a grammar whose slots take other grammars or one fuzzy match table as guests.
 * AddGuest checks a guest first; ordinary grammars then go to the slots of the layers below, while
 * a table gets this grammar as its first pass and may fill several slots at once. From AddTable to
 * RemoveTable or the destructor the table is in an update, and tableSlots_ has the labels it
 * fills. A recogniser loads the table before the grammar and unloads it after, and as long as the
 * grammar is loaded, the table can't be changed.
 */
#include "tessal/tablectx/fuzzy_match_host_context.h"

#include <algorithm>
#include <utility>

#include "tessal/context/layers/fst_cache.h"
#include "tessal/context/layers/unit_expansion.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/table_context.h"

namespace tessal {
namespace {

constexpr StreamVersion kHostStreamVersion = 0x20000;
// What SyncParams passes on from this grammar to its table.
constexpr ParamId kSyncedParams[] = {ZR_CTX_PARAM_TSILENCE_FX, ZR_CTX_PARAM_MAXNBEST,
                                     ZR_CTX_PRIVPARAM_SINGLEPASS};

// Puts the text in angle brackets: "Slot ", "city" and " already filled" become "Slot <city>
// already filled".
std::string With(std::string_view before, std::string_view text, std::string_view after) {
  return std::string(before) + "<" + std::string(text) + ">" + std::string(after);
}

std::vector<FuzzyFirstPass::SlotAssignment> ToLabels(
    const std::vector<SlotAssignments::Pair>& pairs, const IExtInfo& grammar) {
  std::vector<FuzzyFirstPass::SlotAssignment> labels;
  for (const SlotAssignments::Pair& pair : pairs) {
    // The slot is not checked again, so the pairs must come from a Parse of the same grammar that
    // was valid.
    labels.push_back({grammar.FindSlotByName(pair.slot)->label, pair.name});
  }
  return labels;
}

}  // namespace

FuzzyMatchHostContext::FuzzyMatchHostContext(const CtxFactory::Source& source)
    : LayeredFstContext(source) {
  params_.SetParam(ZR_CTX_PARAM_MAXDURATION, 0);
  // The factory value is changed as well, so that a reset doesn't bring back another duration.
  // IsParamValueValid refuses anything but 0 when there is a model.
  params_.SetFactoryParam(ZR_CTX_PARAM_MAXDURATION, 0);
  AddLayer(std::make_unique<CtxLayerFstCache>(top(), true));
  // Null when the layers offer no slots, which other methods have to test. The void pointer must
  // be cast to the very type that was asked for.
  slots_ = static_cast<ICtxHostSlots*>(top().QueryInterface(ICtxHostSlots::kInterfaceId));
}

FuzzyMatchHostContext::~FuzzyMatchHostContext() {
  if (!table_) return;
  // It doesn't hold this grammar, and must forget it whatever state it is in.
  auto& update = *table_->QueryInterface<ICtxUpdate>();
  // The reference to this grammar goes first, then the update that AddTable began is closed,
  // unless the table has already left it.
  table_->QueryInterface<ITableCtx>()->ResetFirstPassContext();
  if (table_->GetState() == TABLECTX_STATE_UPDATE) update.CommitUpdate();
}

void* FuzzyMatchHostContext::QueryInterfaceById(InterfaceId id) {
  switch (id) {
    case ICtxHostSlots::kInterfaceId:
      // The caller gets a void pointer and casts it to the interface, so each case has to convert
      // to exactly this type first.
      return static_cast<ICtxHostSlots*>(this);
    case IFuzzyMatchHostCtx::kInterfaceId:
      return static_cast<IFuzzyMatchHostCtx*>(this);
    case ICtxFst::kInterfaceId:
      return nullptr;  // it isn't searched like other grammars
    default:
      return LayeredFstContext::QueryInterfaceById(id);
  }
}

bool FuzzyMatchHostContext::IsParamValueValid(ParamId id, ParamValue value) const {
  // Without a model other durations are left to the base class.
  if (id == ZR_CTX_PARAM_MAXDURATION && value != 0 && BorrowAcMod() != nullptr) return false;
  return LayeredFstContext::IsParamValueValid(id, value);
}

// --- recognisers ---

// The table goes first: it may refuse, and only one recogniser can have it. So nobody searches the
// grammar while its network is made.
void FuzzyMatchHostContext::LoadOnRecognizer() {
  // Outside the try block: if the table refuses, it isn't loaded and must not be unloaded.
  if (table_) table_->LoadOnRecognizer();
  try {
    // Without a model there are no units, and no search.
    if (table_ && expansion_ == nullptr && BorrowAcMod() != nullptr) {
      // The layer is made once, at the first loading with a table, and then kept, even when the
      // table is removed.
      auto layer = std::make_unique<CtxLayerUnitExpansion>(top(), *BorrowAcMod());
      CtxLayerUnitExpansion* const added = layer.get();
      AddLayer(std::move(layer));
      // Set only after AddLayer has succeeded, so a failure leaves it null and the next loading
      // tries again.
      expansion_ = added;
    }
    // Repeated at each loading, since the table may have changed in between. Without a table the
    // set is empty.
    if (expansion_ != nullptr) expansion_->SetSlotIds({tableSlots_.begin(), tableSlots_.end()});
    top().RefreshGuests();
    LayeredFstContext::LoadOnRecognizer();
  } catch (...) {
    // Gives the table back when the grammar fails after it, or it would stay taken by a recogniser
    // that never got the grammar.
    if (table_) table_->UnloadFromRecognizer();
    throw;
  }
}

void FuzzyMatchHostContext::UnloadFromRecognizer() {
  // The reverse of loading: the grammar goes before the table it refers to.
  LayeredFstContext::UnloadFromRecognizer();
  if (table_) table_->UnloadFromRecognizer();
}

void FuzzyMatchHostContext::PrepareSearch() {
  // AddTable has copied the parameters once; this brings over what was changed since.
  if (table_) SyncParams(table_->Config());
  top().RefreshGuests();
}

void FuzzyMatchHostContext::SyncParams(IConfig& table) const {
  for (const ParamId id : kSyncedParams) {
    // Copies only what both sides know, so a parameter missing on either is skipped.
    if (HasParam(id) && table.HasParam(id)) table.SetParam(id, GetParam(id));
  }
}

// --- guests ---

SlotAssignments FuzzyMatchHostContext::Parse(std::string_view text, ITableCtx& table) const {
  const IExtInfo* const grammar = BorrowExtInfo();
  // The parser knows neither grammar nor table and asks through these two functions. Without
  // information about the grammar, no slot name is known.
  return ParseSlotAssignments(
      text,
      [&](std::string_view name) { return grammar != nullptr && grammar->FindSlotByName(name); },
      [&](std::string_view name) { return table.TestColumnAttribute(name); });
}

std::optional<FuzzyMatchHostContext::Problem> FuzzyMatchHostContext::FindSlotProblem(
    std::optional<std::string_view> name) const {
  // Without a name it is enough that there are slots at all.
  if (!name) {
    if (slots_ != nullptr) return std::nullopt;
    return Problem{"Host context doesn't have slots.", ErrorKind::Arg,
                   "szSlotName, no slots defined"};
  }
  const IExtInfo* const grammar = BorrowExtInfo();
  const auto slot = grammar != nullptr ? grammar->FindSlotByName(*name) : std::nullopt;
  if (!slot) {
    return Problem{With("szSlotAssignments ", *name, " contains unknown slot."), ErrorKind::Arg,
                   "szSlotAssignments contains unknown slot!"};
  }
  // Only a clash with the table is found here. Whether another grammar is in the slot is for
  // slots_->CheckGuest to say.
  if (!tableSlots_.contains(slot->label)) return std::nullopt;
  return Problem{With("Slot ", *name, " already filled with fuzzy match context."),
                 ErrorKind::NotSupported, "Slot already filled with fuzzy match context."};
}

std::optional<FuzzyMatchHostContext::Problem> FuzzyMatchHostContext::FindTableProblem(
    ICtx& guest, std::optional<std::string_view> text) const {
  using enum ErrorKind;
  if (guest.GetState() != TABLECTX_STATE_READY) {
    return Problem{"hGuestCtx is in wrong state.", Data, "hGuestCtx is in wrong state!"};
  }
  // Without assignments only the state and the model of the table are checked.
  if (text) {
    const SlotAssignments assigned = Parse(*text, *guest.QueryInterface<ITableCtx>());
    if (!assigned.IsValid()) {
      // Each finding is logged on its own, since the returned problem only says that the text is
      // invalid.
      for (const std::string& finding : assigned.findings) {
        if (logger() != nullptr) logger()->LogText(kSlotRefused, finding);
      }
      return Problem{With("szSlotAssignments ", *text, " is invalid."), Arg,
                     "szSlotAssignments is invalid!"};
    }
    for (const auto* const pairs : {&assigned.columns, &assigned.tags}) {
      for (const SlotAssignments::Pair& pair : *pairs) {
        const fst::Label label = BorrowExtInfo()->FindSlotByName(pair.slot)->label;
        // Only slots with ordinary grammars stand in the way. Those of the present table don't,
        // because AddTable replaces it.
        if (slots_ == nullptr || slots_->FindGuest(label) == nullptr) continue;
        return Problem{With("Slot ", pair.slot, " already filled with fst context."), NotSupported,
                       "Slot already filled with fst context."};
      }
    }
  }
  // Compares addresses: an equal model loaded a second time is refused, and two guests without any
  // model match.
  if (guest.BorrowAcMod() != BorrowAcMod()) {
    return Problem{
        "Cannot use objects together which do not use the same acoustic model object instance.",
        Data,
        "Cannot use objects together which do not use the same acoustic model object instance!"};
  }
  return std::nullopt;
}

// A guest with ITableCtx is a table, for which slot holds the text of assignments; for others it
// is the name of one slot. Findings are thrown, or else logged and answered with false.
bool FuzzyMatchHostContext::CheckGuest(ICtx& guest, std::optional<std::string_view> slot,
                                       OnProblem onProblem) const {
  const bool isTable = guest.QueryInterface<ITableCtx>() != nullptr;
  const std::optional<Problem> problem =
      isTable ? FindTableProblem(guest, slot) : FindSlotProblem(slot);
  // An ordinary grammar still has to pass the check of the layers below, a table is done here.
  if (!problem) return isTable || slots_->CheckGuest(guest, slot, onProblem);
  if (onProblem == OnProblem::Throw)
    throw Error(problem->kind, CodeOf(problem->kind), problem->raised);
  if (logger() != nullptr) logger()->LogText(kSlotRefused, problem->logged);
  return false;
}

void FuzzyMatchHostContext::AddGuest(std::string_view slot, Ref<ICtx> guest, bool isBlocked) {
  // With Throw a refused guest doesn't get past this line, so the result needs no test.
  CheckGuest(*guest, slot, OnProblem::Throw);
  if (guest->QueryInterface<ITableCtx>() != nullptr) {
    AddTable(slot, std::move(guest));
  } else {
    slots_->AddGuest(slot, std::move(guest), isBlocked);
  }
}

void FuzzyMatchHostContext::AddTable(std::string_view text, Ref<ICtx> guest) {
  if (IsLoadedOnRecognizer()) throw StateError(GetState(), "A recogniser has the grammar");
  ITableCtx& table = *guest->QueryInterface<ITableCtx>();
  // Parsed once more for the pairs; AddGuest has already made sure that the text is valid.
  const SlotAssignments assigned = Parse(text, table);
  const auto columns = ToLabels(assigned.columns, *BorrowExtInfo());
  const auto tags = ToLabels(assigned.tags, *BorrowExtInfo());
  // Columns and tags are put together, as a slot counts as filled in either case.
  std::set<fst::Label> slots;
  for (const auto* const labels : {&columns, &tags}) {
    for (const FuzzyFirstPass::SlotAssignment& assignment : *labels) slots.insert(assignment.slot);
  }

  ICtxUpdate& update = *guest->QueryInterface<ICtxUpdate>();
  update.BeginUpdate();
  try {
    table.SetFirstPassContext(*this, columns, tags);
    SyncParams(guest->Config());
    RemoveTable();  // last: when something fails, the former one stays
  } catch (...) {
    // Closes the update of the new table only. table_ and tableSlots_ are still those of the
    // former one.
    update.CommitUpdate();
    throw;
  }
  table_ = std::move(guest);
  tableSlots_ = std::move(slots);
}

void FuzzyMatchHostContext::RemoveTable() {
  if (!table_) return;
  if (IsLoadedOnRecognizer()) throw StateError(GetState(), "A recogniser has the grammar");
  // Ends the update that AddTable began. The slots are cleared with the table, so other grammars
  // can have them again.
  table_->QueryInterface<ICtxUpdate>()->CommitUpdate();
  table_ = nullptr;
  tableSlots_.clear();
}

void FuzzyMatchHostContext::RemoveGuest(std::optional<std::string_view> name) {
  const IExtInfo* const grammar = BorrowExtInfo();
  const auto slot = name && grammar != nullptr ? grammar->FindSlotByName(*name) : std::nullopt;
  const bool hasGrammars = slots_ != nullptr && slots_->GetNbrFilledSlots() != 0;
  // A known slot decides by its label. Without a name the table is meant, and a name that isn't
  // known goes to the other grammars if there are any, otherwise to the table.
  const bool isTable = slot ? tableSlots_.contains(slot->label) : !name || !hasGrammars;
  if (isTable) {
    RemoveTable();
  } else {
    slots_->RemoveGuest(name);
  }
}

std::vector<std::string> FuzzyMatchHostContext::FetchFreeSlots() const {
  return slots_ != nullptr ? slots_->FetchFreeSlots() : std::vector<std::string>();
}

std::uint32_t FuzzyMatchHostContext::GetNbrFilledSlots() const {
  // The table counts as one, however many slots it fills.
  return (slots_ != nullptr ? slots_->GetNbrFilledSlots() : 0) + (table_ ? 1 : 0);
}

std::uint32_t FuzzyMatchHostContext::GetNbrSlots() const {
  return slots_ != nullptr ? slots_->GetNbrSlots() : 0;
}

// --- saving ---

void FuzzyMatchHostContext::Archive(BlockStreamWriter& writer) {
  // A writer that has a type already belongs to some other stream, so this grammar can't be stored
  // inside one.
  if (writer.IsTypeSet()) throw NotSupportedError("Archiving not supported");
  writer.SetStreamType(BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE, kHostStreamVersion);
  LayeredFstContext::Archive(writer);
}

void AddFuzzyMatchHostContext(CtxFactory& factory) {
  factory.Add(
      BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE, [](const CtxFactory::Source& source) -> Ref<ICtx> {
        // Streams of plain layered grammars are accepted as well and become a host, too. Any other
        // type is refused before the constructor reads it.
        constexpr StreamType kGrammars[] = {BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE,
                                            kLayeredFstCtxStream, kSmallLayeredFstCtxStream};
        if (std::ranges::find(kGrammars, source.stream.Type()) == std::end(kGrammars)) {
          throw DataError("Wrong Buffer Type");
        }
        return NewRef<FuzzyMatchHostContext>(source);
      });
}

}  // namespace tessal
