// Joins other grammars with a grammar: whatever one of them accepts is recognised.
#pragma once

#include <span>
#include <vector>

#include "tessal/context/layers/guest.h"

namespace tessal {

// Guests belong to groups, which are taken out as a whole.
//
// Failures of all changes: what CheckGuest finds, an ArgError for a group that doesn't exist, and a
// StateError while the host grammar is searched or stands in another one itself.
class ICtxGuestMerge {
 public:
  static constexpr InterfaceId kInterfaceId = 0x4a22ecb8;
  static constexpr std::uint32_t kNbrGroups = 3;
  // The group of those that are stored with the host grammar.
  static constexpr std::uint32_t kStoredGuests = 2;
  virtual ~ICtxGuestMerge() = default;

  virtual void AddGuest(Ref<ICtx> guest, std::uint32_t group) = 0;
  // Many at once, in one change: all or none.
  virtual void AddGuests(std::span<const Ref<ICtx>> guests, std::uint32_t group) = 0;
  virtual bool CheckGuest(ICtx& guest, OnProblem onProblem) const = 0;
  virtual void RemoveGroup(std::uint32_t group) = 0;
  // Null: there are not so many.
  virtual ICtx* BorrowGuest(std::uint32_t index) const = 0;
  virtual std::uint32_t GetNbrGuests() const = 0;
  // Whose label a search of the joined network reports. Null: that of the host grammar, or of
  // nobody.
  virtual const Guest* FindGuest(fst::Label label) const = 0;
};

// While there are guests, nobody outside sees grammar or field information: their states are not
// those of the joined network. Only results find out what labels mean.
//
// Words, labels and units of the guests follow those of the host grammar, in the order in which the
// guests were added. They are given anew at each change: keep none of them over it.
class CtxLayerGuestMerge final : public CtxLayerGuests, public ICtxGuestMerge {
 public:
  CtxLayerGuestMerge(CtxLink& inner, ICtxLayerOwner& owner);

  void* QueryInterface(InterfaceId id) override;

  void AddGuest(Ref<ICtx> guest, std::uint32_t group) override { AddGuests({&guest, 1}, group); }
  void AddGuests(std::span<const Ref<ICtx>> added, std::uint32_t group) override;
  bool CheckGuest(ICtx& guest, OnProblem onProblem) const override {
    return Report(FindProblem(guest, true), onProblem);
  }
  void RemoveGroup(std::uint32_t group) override;
  ICtx* BorrowGuest(std::uint32_t index) const override;
  std::uint32_t GetNbrGuests() const override {
    return static_cast<std::uint32_t>(guests().size());
  }
  const Guest* FindGuest(fst::Label label) const override;

  // Those that came with the host grammar. Their kind may differ from its own: matchers can have
  // come into its slots later, or have left them.
  void AddStoredGuests(std::span<const Ref<ICtx>> guests);
  // For archives.
  std::vector<Guest> ListGroup(std::uint32_t group) const;

 private:
  void TakeIn(std::span<const Ref<ICtx>> added, std::uint32_t group);
  CtxChanges Rebuild(CtxChanges changes, CtxView& view) override;
  std::function<void()> MakeUndo(CtxChanges) override { return Restoring(merged_, guests()); }

  // What is shown of host grammar and guests together.
  CtxView merged_;
};

}  // namespace tessal
