/*
 * Narrows a network so that recognitions begin and end at chosen fields, by putting an FSTPartial
 * over it and switching single states. ActivateField or SetFieldStatus gives a field its status
 * first; for a field with known ids, ActivateFieldFrom then lets in the states that belong to the
 * given user ids. Initial states, closed states and the sets here add up from call to call until
 * ResetFields or a rebuild clears them. These changes run through AllOrNothing, which takes them
 * back if a step or an outer layer throws.
 */
#include "tessal/context/layers/fields.h"

#include <utility>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/platform/error.h"

namespace tessal {

void* CtxLayerFields::QueryInterface(InterfaceId id) {
  if (id == ICtxFieldActivation::kInterfaceId) return static_cast<ICtxFieldActivation*>(this);
  return CtxLayer::QueryInterface(id);
}

// A new network or new field info ends the activation, since stored state ids and field indices
// may no longer fit. With other changes the same partial is shown again and the activation goes
// on. Without fields partial_ is null, and the network of the link below shows through unchanged.
CtxChanges CtxLayerFields::Rebuild(CtxChanges changes, CtxView& view) {
  if ((changes & (kFstChanged | kFieldInfoChanged)) != 0) {
    const bool hasFields = view.fieldInfo && view.fst;
    auto partial = hasFields ? NewRef<fst::FSTPartial>(view.fst) : nullptr;
    std::vector<FieldStatus> status(hasFields ? view.fieldInfo->size() : 0);
    if (partial) partial->SetKeepsInitialState(true);
    partial_ = std::move(partial);
    status_ = std::move(status);
    current_.reset();
    continued_.Clear();
    admitted_.Clear();
    isActive_ = false;
    KeepSearchStatesAgain();
  }
  if (partial_) view.fst = partial_;
  return changes;
}

// dropsSearchStates_ isn't simply restored, because the parameter has to follow it: if the change
// switched keeping on again, it is switched off once more. A drop that began within the change is
// not taken back here.
std::function<void()> CtxLayerFields::MakeUndo(CtxChanges) {
  return [this, restore = Restoring(partial_, status_, current_, continued_, admitted_, isActive_),
          drops = dropsSearchStates_] {
    restore();
    if (drops && !std::exchange(dropsSearchStates_, true)) SetParam(kKeepSearchStates, 0);
  };
}

template <class Change>
void CtxLayerFields::AllOrNothing(const Change& change) {
  // Both undos are made before the change, so a failure in making them leaves nothing to take
  // back. Two are needed: restoring partial_ only brings back the reference, not the switches
  // inside the object.
  const std::function<void()> undoSwitches = partial_->MakeUndo();
  const std::function<void()> undoRest = MakeUndo(kStateChanged);
  try {
    change();
  } catch (...) {
    undoSwitches();
    undoRest();
    throw;
  }
}

const FieldInfo& CtxLayerFields::fields() const {
  if (!view().fieldInfo || !partial_) throw ArgError("szStartField");
  return *view().fieldInfo;
}

std::uint32_t CtxLayerFields::IndexOf(std::string_view field, const char* message) const {
  const auto index = fields().GetFieldIndex(field);
  if (!index) throw ArgError(message);
  return *index;
}

CtxLayerFields::Name CtxLayerFields::CurrentName() const {
  if (!current_) return std::nullopt;
  return fields().GetFieldName(*current_);
}

void CtxLayerFields::Block(std::span<const fst::StateId> states) {
  for (const auto state : states) partial_->ModifyState(state, fst::FSTFlagStateIsFinal, 0, true);
}
void CtxLayerFields::Open(std::span<const fst::StateId> states) {
  for (const auto state : states) partial_->ModifyState(state, 0, 0, false);
}
void CtxLayerFields::EndAt(std::span<const fst::StateId> states) {
  for (const auto state : states) partial_->ModifyState(state, 0, fst::FSTFlagStateIsFinal, true);
}

// At the field where recognition stops, the states become ends; elsewhere they are opened, so that
// the search goes on into the next field. Remembering them keeps ContinueWithin from blocking them
// later.
void CtxLayerFields::Admit(std::uint32_t field, std::span<const fst::StateId> states) {
  for (const fst::StateId state : states) admitted_.FindOrAdd(state);
  if (current_ == field) {
    EndAt(states);
  } else {
    Open(states);
  }
}

// Does nothing unless both parameters are set and nonzero, so KeepSearchStatesAgain doesn't switch
// on what was off before.
void CtxLayerFields::DropSearchStates() {
  const IConfig& config = owner_.AsCtx().Config();
  const auto isSet = [&](ParamId id) { return config.HasParam(id) && config.GetParam(id) != 0; };
  if (!isSet(kReadFstOnDemand) || !isSet(kKeepSearchStates)) return;
  SetParam(kKeepSearchStates, 0);
  dropsSearchStates_ = true;
}

void CtxLayerFields::KeepSearchStatesAgain() {
  if (std::exchange(dropsSearchStates_, false)) SetParam(kKeepSearchStates, 1);
}

// Reads status_, so that must be set first. A later field with known ids gets no initial states
// here; they come with ActivateFieldFrom. Field 0 has no field before it and begins at the
// network's own initial state; with known ids its ends stay blocked until they are admitted.
void CtxLayerFields::Enter(std::uint32_t field) {
  if (field > 0) {
    // A field begins where the one before it ends.
    if (status_[field] == FieldStatus::Open) {
      partial_->AddInitialStates(fields().GetStates(field - 1));
    }
    return;
  }
  partial_->SetKeepsInitialState(true);
  if (status_[0] == FieldStatus::KnownIds) Block(fields().GetStates(0));
}

void CtxLayerFields::ActivateField(std::string_view field, Name current, FieldStatus status) {
  const std::uint32_t index = IndexOf(field, "szStartField");
  std::optional<std::uint32_t> stop;
  if (current) stop = IndexOf(*current, "szStopField");

  AllOrNothing([&] {
    // Must come before Enter, which turns this on again for field 0.
    partial_->SetKeepsInitialState(false);
    current_ = stop;
    // Behind the last field everything ends anyway.
    if (stop && *stop + 1 < fields().size()) EndAt(fields().GetStates(*stop));
    status_[index] = status;
    Enter(index);
    isActive_ = true;
    TellOuter(kStateChanged);
    // Last, because the undo doesn't cover a drop made here.
    DropSearchStates();
  });
}

void CtxLayerFields::CheckCanActivateFrom(std::string_view start, std::string_view from) const {
  IndexOf(start, "szStartField");
  if (!fields().CanActivateFrom(from, start, CurrentName())) throw ArgError("szActivateFromField");
}

void CtxLayerFields::ActivateFieldFrom(std::string_view start, std::string_view from,
                                       std::span<const CtxUserId> userIds) {
  CheckCanActivateFrom(start, from);
  const std::uint32_t index = IndexOf(start, "szStartField");
  if (status_[index] != FieldStatus::KnownIds) throw ArgError("szStartField");

  // The source is the field whose states carry the user ids. For start 2 and source 1, field 2
  // begins at the states of field 1 that have these ids. For start and source 0, the beginning
  // stays and only the blocked ends are admitted.
  const std::uint32_t source = fields().GetActivationField(from, start);
  const FieldInfo::States known = fields().GetStates(source, userIds);
  AllOrNothing([&] {
    if (index == source + 1) {
      partial_->AddInitialStates(known.first);
      Admit(source, known.first);
    } else if (index == source && index > 0) {
      ContinueWithin(index, known);
    } else if (index == source) {
      Admit(source, known.first);
    }
    TellOuter(kStateChanged);
  });
}

// The field itself is said again, but only what has one of the known user ids: it begins at the
// second states and ends at the first ones.
void CtxLayerFields::ContinueWithin(std::uint32_t field, const FieldInfo::States& known) {
  if (known.second.size() != known.first.size()) throw ArgError("szActivateFromField");
  const auto is = [&](fst::StateId state, bool isClosed, bool isInitial) {
    return partial_->CheckFlagsOfModifiedState(state, 0, 0, isClosed, isInitial);
  };
  for (const fst::StateId begin : known.second) {
    // Skips a state that is already open and initial, or that an earlier call or a duplicate id
    // has handled. Blocking its ends is thus done once.
    if (is(begin, false, true) || !continued_.FindOrAdd(begin).second) continue;
    // A state that was opened is reached through the field before.
    const bool isReached = is(begin, false, false) && !is(begin, true, false);
    if (!isReached) partial_->AddInitialStates({&begin, 1});
    Open({&begin, 1});
    for (const fst::StateId end : fields().GetStatesLeadingTo(field, begin)) {
      // Say the ends listed for this beginning are 7, 8 and 9 and the known one is 8: all three
      // are blocked, then Admit opens 8 again, or makes it an end. A later call that admits 9
      // leaves 8 as it is.
      if (admitted_.Find(end) == admitted_.kNone) Block({&end, 1});
    }
  }
  Admit(field, known.first);
}

std::optional<std::size_t> CtxLayerFields::CheckUserIds(std::string_view start,
                                                        std::string_view from,
                                                        std::span<const CtxUserId> userIds) const {
  const std::uint32_t index = IndexOf(start, "szStartField");
  IndexOf(from, "szActivateFromField");
  // An open field takes no user ids, so the answer is index 0 even when the list is empty.
  if (status_[index] == FieldStatus::Open) return 0;
  CheckCanActivateFrom(start, from);
  return fields().FindUnknownUserId(fields().GetActivationField(from, start), userIds);
}

void CtxLayerFields::SetFieldStatus(std::string_view field, FieldStatus status) {
  const std::uint32_t index = IndexOf(field, "szStartField");
  // A field can get a status only once until the next reset, and must form a valid range with the
  // current stop field.
  if (!fields().IsValidRange(field, CurrentName()) || status_[index] != FieldStatus::None) {
    throw ArgError("szStartField");
  }
  AllOrNothing([&] {
    status_[index] = status;
    Enter(index);
    TellOuter(kStateChanged);
  });
}

void CtxLayerFields::ResetFields() {
  // Without fields there is nothing to reset, so this returns quietly where the other calls throw.
  if (!partial_) return;
  AllOrNothing([&] {
    partial_->ClearInitialStates();
    partial_->ClearModifiedStates();
    partial_->SetKeepsInitialState(true);
    status_.assign(status_.size(), FieldStatus::None);
    current_.reset();
    continued_.Clear();
    admitted_.Clear();
    isActive_ = false;
    TellOuter(kStateChanged);
    KeepSearchStatesAgain();
  });
}

bool CtxLayerFields::CanActivateFrom(std::string_view from, std::string_view start,
                                     Name stop) const {
  const std::uint32_t index = IndexOf(start, "szStartField");
  if (stop) IndexOf(*stop, "szStopField");
  IndexOf(from, "szField");
  return status_[index] != FieldStatus::Open && fields().CanActivateFrom(from, start, stop);
}

bool CtxLayerFields::IsValidRange(std::string_view start, Name stop) const {
  IndexOf(start, "szStartField");
  if (stop) IndexOf(*stop, "szStopField");
  return fields().IsValidRange(start, stop);
}

std::vector<std::string> CtxLayerFields::FetchFieldNames(std::uint32_t mask) const {
  const auto names = fields().FetchFieldNames(mask);
  return {names.begin(), names.end()};
}

}  // namespace tessal
