// Lets a recognition begin, end and go on at the fields of a grammar.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/context/layers/ctx_layer.h"
#include "tessal/fst/indexed_set.h"
#include "tessal/fst/views/partial.h"

namespace tessal {

// A field is one of a series, as in a form: "from", "to", "on". Normally everything is said from
// the first field to the last. To have one part of it said, activate the field at which the
// recognition begins, with the one at which it ends, the current field. What was said before can be
// given as user ids: only what can follow it is recognised then.
//
//   ActivateField("to", "on", FieldStatus::Open);       "to" up to "on", whatever "from" was
//
//   ActivateField("to", "on", FieldStatus::KnownIds);   the same, for what the host knows of "from"
//   ActivateFieldFrom("to", "from", userIds);
enum class FieldStatus : std::uint32_t {
  None = 0,
  Open = 1,      // a recognition may begin at the field
  KnownIds = 2,  // it may, but only behind user ids that are yet to come
};

// Failures: an ArgError that names the argument, for fields that don't exist, and for those that
// the grammar doesn't allow to begin, to end or to follow each other.
class ICtxFieldActivation {
 public:
  static constexpr InterfaceId kInterfaceId = 0x34cdff1d;
  virtual ~ICtxFieldActivation() = default;
  using Name = std::optional<std::string_view>;

  // From now on a recognition begins where the fields say so, and ends with `current`, if given.
  // Call ResetFields before: otherwise, what the last call chose still counts.
  virtual void ActivateField(std::string_view field, Name current, FieldStatus status) = 0;
  // REQUIRES: the status of `start` is KnownIds. Each call adds to those before.
  virtual void ActivateFieldFrom(std::string_view start, std::string_view from,
                                 std::span<const CtxUserId> userIds) = 0;
  // The position of the first user id that ActivateFieldFrom would refuse. A field that is open
  // refuses all.
  virtual std::optional<std::size_t> CheckUserIds(std::string_view start, std::string_view from,
                                                  std::span<const CtxUserId> userIds) const = 0;
  // One more field at which a recognition may begin. REQUIRES: it has no status yet.
  virtual void SetFieldStatus(std::string_view field, FieldStatus status) = 0;
  // Back to where everything is said from the first field to the last.
  virtual void ResetFields() = 0;

  virtual bool CanActivateFrom(std::string_view from, std::string_view start, Name stop) const = 0;
  virtual bool IsValidRange(std::string_view start, Name stop) const = 0;
  // Of the fields whose property word has a bit of `mask`.
  virtual std::vector<std::string> FetchFieldNames(std::uint32_t mask) const = 0;
};

// Another grammar, or other field information, begins without activation.
class CtxLayerFields final : public CtxLayer, public ICtxFieldActivation {
 public:
  CtxLayerFields(CtxLink& inner, ICtxLayerOwner& owner) : CtxLayer(inner), owner_(owner) {}

  void* QueryInterface(InterfaceId id) override;
  // While it is, the context says so in its state.
  bool IsActive() const noexcept { return isActive_; }
  // Whether kKeepSearchStates is off only for that time.
  bool DropsSearchStates() const noexcept { return dropsSearchStates_; }

  void ActivateField(std::string_view field, Name current, FieldStatus status) override;
  void ActivateFieldFrom(std::string_view start, std::string_view from,
                         std::span<const CtxUserId> userIds) override;
  std::optional<std::size_t> CheckUserIds(std::string_view start, std::string_view from,
                                          std::span<const CtxUserId> userIds) const override;
  void SetFieldStatus(std::string_view field, FieldStatus status) override;
  void ResetFields() override;
  bool CanActivateFrom(std::string_view from, std::string_view start, Name stop) const override;
  bool IsValidRange(std::string_view start, Name stop) const override;
  std::vector<std::string> FetchFieldNames(std::uint32_t mask) const override;

 private:
  struct Hash {
    std::uint32_t operator()(fst::StateId state) const noexcept { return fst::HashWords(state); }
  };

  CtxChanges Rebuild(CtxChanges changes, CtxView& view) override;
  std::function<void()> MakeUndo(CtxChanges changes) override;

  // Runs `change`, and takes back what it has done when it fails.
  template <class Change>
  void AllOrNothing(const Change& change);

  const FieldInfo& fields() const;
  // ArgError of `message` for a field that doesn't exist.
  std::uint32_t IndexOf(std::string_view field, const char* message) const;
  Name CurrentName() const;
  void CheckCanActivateFrom(std::string_view start, std::string_view from) const;

  void Block(std::span<const fst::StateId> states);
  void Open(std::span<const fst::StateId> states);
  // Paths may end there, and go no further.
  void EndAt(std::span<const fst::StateId> states);
  // Opens states of the field, unless the recognition is to end with it.
  void Admit(std::uint32_t field, std::span<const fst::StateId> states);
  void Enter(std::uint32_t field);
  void ContinueWithin(std::uint32_t field, const FieldInfo::States& known);
  // While fields are activated, states that were fetched don't outlive the utterance.
  void DropSearchStates();
  void KeepSearchStatesAgain();

  ICtxLayerOwner& owner_;
  Ref<fst::FSTPartial> partial_;  // null: there are no fields
  std::vector<FieldStatus> status_;
  std::optional<std::uint32_t> current_;
  bool isActive_ = false;
  bool dropsSearchStates_ = false;
  // The states behind which known user ids were chosen already: what is chosen later comes in
  // addition.
  fst::IndexedSet<fst::StateId, Hash> continued_;
  // The states behind known user ids. Later calls leave them open, though others may lead there.
  fst::IndexedSet<fst::StateId, Hash> admitted_;
};

}  // namespace tessal
