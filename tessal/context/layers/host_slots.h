// Fills the slots of a grammar with other grammars.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/context/layers/guest.h"
#include "tessal/fst/views/inject.h"

namespace tessal {

// Slots go by name. A guest may stand in several slots, and in several host grammars.
//
// Failures of all changes: ArgError for a slot that doesn't exist, what CheckGuest finds, and a
// StateError while the host grammar is searched or stands in another one itself.
class ICtxHostSlots {
 public:
  static constexpr InterfaceId kInterfaceId = 0x35983baa;
  virtual ~ICtxHostSlots() = default;

  // Puts the guest in the place of the one that was there. A blocked slot is filled for good: it
  // can only be emptied.
  virtual void AddGuest(std::string_view slot, Ref<ICtx> guest, bool isBlocked) = 0;
  // Whether the guest could be added, to that slot if there is a name.
  virtual bool CheckGuest(ICtx& guest, std::optional<std::string_view> slot,
                          OnProblem onProblem) const = 0;
  // Nothing happens to an empty slot. Without a name, the guest goes that has several slots at
  // once, in host grammars that take such guests; in others this is an ArgError.
  virtual void RemoveGuest(std::optional<std::string_view> slot) = 0;

  // Those that can be filled, also again.
  virtual std::vector<std::string> FetchFreeSlots() const = 0;
  // By the slot's label, and by its index. Null: it is empty, or doesn't exist.
  virtual const Guest* FindGuest(fst::Label slot) const = 0;
  virtual ICtx* BorrowGuest(std::uint32_t slot) const = 0;
  virtual std::uint32_t GetNbrFilledSlots() const = 0;
  virtual std::uint32_t GetNbrSlots() const = 0;
};

// Words and labels of a guest follow those of the one that was added before it, so that a guest
// keeps its words as long as it stands here, whoever else leaves. Only when the numbers run out are
// all of them given anew. Its units may get other numbers at each change.
//
// Another grammar, or other grammar information, begins with empty slots.
class CtxLayerHostSlots final : public CtxLayerGuests, public ICtxHostSlots {
 public:
  CtxLayerHostSlots(CtxLink& inner, ICtxLayerOwner& owner);

  std::optional<std::string> FetchString(std::uint32_t word) override;
  void BeginUse(CtxUse use) override;
  void SetParam(ParamId id, ParamValue value) override;
  void* QueryInterface(InterfaceId id) override;

  void AddGuest(std::string_view slot, Ref<ICtx> guest, bool isBlocked) override;
  bool CheckGuest(ICtx& guest, std::optional<std::string_view> slot,
                  OnProblem onProblem) const override;
  void RemoveGuest(std::optional<std::string_view> slot) override;
  std::vector<std::string> FetchFreeSlots() const override;
  const Guest* FindGuest(fst::Label slot) const override;
  ICtx* BorrowGuest(std::uint32_t slot) const override;
  std::uint32_t GetNbrFilledSlots() const override {
    return static_cast<std::uint32_t>(guests().size());
  }
  std::uint32_t GetNbrSlots() const override;

  // The guest of each filled slot, with its name, for archives.
  std::vector<std::pair<std::string, Guest>> ListFilledSlots() const;

 private:
  CtxChanges Rebuild(CtxChanges changes, CtxView& view) override;
  std::function<void()> MakeUndo(CtxChanges changes) override;
  Ref<fst::FSTInject> MakeInject(const CtxView& view) const;
  void Fill();
  const Guest* GuestIn(std::uint32_t slot) const noexcept;

  Ref<fst::FSTInject> inject_;        // null: there are no slots
  std::shared_ptr<HMMDict> hmmDict_;  // with that of the guests; null: there are none
};

}  // namespace tessal
