// Grammars that stand in another one: in its slots, or merged into it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "tessal/context/layers/ctx_layer.h"
#include "tessal/fst/views/member_states.h"
#include "tessal/platform/error.h"

namespace tessal {

// The time that a grammar stands in another one. The end undoes all that the host grammar did with
// it, and nothing else.
class GuestStay {
 public:
  // REQUIRES: `ctx` offers IGuestFstCtx.
  explicit GuestStay(Ref<ICtx> ctx);
  ~GuestStay();
  GuestStay(const GuestStay&) = delete;
  GuestStay& operator=(const GuestStay&) = delete;

  const Ref<ICtx>& ctx() const noexcept { return ctx_; }
  IGuestFstCtx& guest() const noexcept { return guest_; }
  const CtxView& view() const noexcept { return view_; }

  void BeginUse(CtxUse use);
  // Nothing happens when it wasn't begun here.
  void EndUse(CtxUse use) noexcept;

 private:
  Ref<ICtx> ctx_;
  IGuestFstCtx& guest_;
  std::array<std::uint32_t, kNbrCtxUses> uses_{};
  CtxView view_;
};

// A guest with the place that it has in its host grammar: words, labels and units of each guest get
// ranges of their own there. Copies share the stay.
struct Guest {
  std::shared_ptr<GuestStay> stay;
  std::uint32_t group = 0;  // the slot, or the group with which it is taken out
  bool isBlocked = false;   // the slot can't be filled with another one
  std::uint32_t firstWord = 0;
  std::uint32_t nbrWords = 0;
  std::uint32_t firstLabel = 0;
  std::uint32_t nbrLabels = 0;
  std::vector<fst::Label> units;  // the host grammar's entry for each of the guest's HMM dictionary

  // Words without texts and ids are numbers of the host's choice, which may look like labels. Where
  // there are labels, too, nothing tells them apart.
  bool HasOnlyWords() const noexcept { return nbrWords == 0 && !stay->view().HasLabels(); }
  bool HasWord(std::uint32_t word) const noexcept {
    return word >= firstWord && word - firstWord < nbrWords;
  }
  // Whether a search of the host grammar that reports the label has been in the guest.
  bool HasLabel(fst::Label label) const noexcept {
    if ((label & fst::kLabelTagBit) == 0 || HasOnlyWords()) return HasWord(label);
    const std::uint32_t number = label & ~fst::kLabelTagBit;
    return number >= firstLabel && number - firstLabel < nbrLabels;
  }
  fst::LabelMap Labels() const { return {units, firstWord, HasOnlyWords() ? 0 : firstLabel}; }
};

// What to do when a guest doesn't fit.
enum class OnProblem : std::uint8_t { Log, Throw };

// The base of the layers that take guests in.
class CtxLayerGuests : public CtxLayer {
 public:
  std::optional<std::string> FetchString(std::uint32_t word) override;
  CtxUserId GetUserId(std::uint32_t word) override;
  void BeginUse(CtxUse use) override;
  void EndUse(CtxUse use) noexcept override;
  bool Contains(const ICtx& ctx) const override;
  void ListFollowers(ParamId id, std::vector<GuestParam>& found) const override;
  void RefreshGuests() override;
  std::uint32_t GetSearchCacheSize() const override;
  std::uint64_t CountChanges() const override;
  std::uint64_t CountResets() const override;

 protected:
  struct Problem {
    const char* logged;
    ErrorKind kind;  // Arg or Data
    const char* raised;
  };
  struct Options {
    EventId event;              // of the lines that say why a guest doesn't fit
    const char* selfRefused;    // what is said of a grammar as its own guest
    ParamValue followLmFactor;  // the bit that makes guests follow
  };

  CtxLayerGuests(CtxLink& inner, ICtxLayerOwner& owner, const Options& options)
      : CtxLayer(inner), owner_(owner), options_(options) {}

  // `needsSameKind`: of search.
  std::optional<Problem> FindProblem(ICtx& guest, bool needsSameKind) const;
  // Whether there is none. Otherwise says so, or throws.
  bool Report(const std::optional<Problem>& problem, OnProblem onProblem) const;

  // Takes in a guest. It shares the uses that are open here.
  Guest Admit(Ref<ICtx> ctx, std::uint32_t group) const;
  // Gives it the ranges behind those of `last`, or of the host grammar if null. LimitError when
  // they don't fit.
  static void Place(Guest& guest, const Guest* last, const CtxView& hostGrammar);
  // The host grammar's dictionary with what the guests have, who get their units in it. Null: the
  // host grammar has none. It is a copy, so that nothing stays of those who leave. LimitError when
  // there is too much.
  static std::shared_ptr<HMMDict> MergeDictionaries(std::vector<Guest>& guests,
                                                    const CtxView& hostGrammar);
  // Where results find what the labels of host grammar and guests mean.
  static std::shared_ptr<const IExtInfoLookup> MakeLookup(const std::vector<Guest>& guests,
                                                          const CtxView& hostGrammar,
                                                          bool namesRules);
  // Adds the guests' words, labels and kind to what the link below shows.
  static void ShowGuests(const std::vector<Guest>& guests, CtxView& view);

  // Puts others in the place of the guests, and tells everybody. When that fails, everything is as
  // it was.
  void ChangeGuests(std::vector<Guest> guests, CtxChanges changes);
  void LetGuestsGo() noexcept;

  ICtxLayerOwner& owner() const noexcept { return owner_; }
  // In the order of their ranges.
  std::vector<Guest>& guests() noexcept { return guests_; }
  const std::vector<Guest>& guests() const noexcept { return guests_; }

 private:
  // So that the counts never fall when somebody leaves.
  void CountGuestsOut() noexcept;

  ICtxLayerOwner& owner_;
  const Options options_;
  std::vector<Guest> guests_;
  std::uint32_t nbrLoads_ = 0;
  std::uint64_t eventsOfFormerGuests_ = 0;  // changes and resets
};

}  // namespace tessal
