/*
 * Lets a host grammar take in other contexts as guests and present them as one grammar. A
 * candidate is checked by FindProblem, held in use through a GuestStay by Admit, and given its
 * ranges of words and labels by Place, behind those of the host and of earlier guests. The
 * dictionary, lookup and view are then put together from these ranges, and words are translated
 * back by subtracting the start of a range. Uses of the host are passed on to the guests, and
 * event counts include guests that have left, so that their sum doesn't fall.
 */
#include "tessal/context/layers/guest.h"

#include <algorithm>
#include <utility>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/context/grammarinfo/ext_info_lookup_chain.h"

namespace tessal {
namespace {

// Words must not reach the labels of tags, and these must not leave their own range.
constexpr std::uint32_t kMaxRange = fst::kLabelTagBit;

// The limit is the highest label, so the count is one more once the tag bit is masked out: a limit
// of 9 means 10 labels.
std::uint32_t NbrLabels(const CtxView& view) noexcept {
  return (view.ruleIdLimit & ~fst::kLabelTagBit) + 1;
}

}  // namespace

// REQUIRES: the context has an IGuestFstCtx interface, which FindProblem checks; the pointer is
// dereferenced here unseen.
GuestStay::GuestStay(Ref<ICtx> ctx)
    : ctx_(std::move(ctx)), guest_(*ctx_->QueryInterface<IGuestFstCtx>()) {
  BeginUse(CtxUse::Guest);
  // The destructor doesn't run when a constructor throws, so the use that has begun must be ended
  // here.
  try {
    view_ = guest_.FetchGuestView();
  } catch (...) {
    EndUse(CtxUse::Guest);
    throw;
  }
}

GuestStay::~GuestStay() {
  // The guest may come to rest only when nobody shows its network any more.
  view_ = {};
  for (std::size_t use = 0; use < kNbrCtxUses; ++use) {
    while (uses_[use] != 0) EndUse(static_cast<CtxUse>(use));
  }
}

void GuestStay::BeginUse(CtxUse use) {
  guest_.BeginUse(use);
  // Counted after the guest has accepted the use: if it throws, there is nothing to end later.
  ++uses_[static_cast<std::size_t>(use)];
}

void GuestStay::EndUse(CtxUse use) noexcept {
  std::uint32_t& count = uses_[static_cast<std::size_t>(use)];
  // A use that this stay hasn't begun is ignored, so the guest gets no more ends than begins from
  // here.
  if (count == 0) return;
  --count;
  guest_.EndUse(use);
}

std::optional<CtxLayerGuests::Problem> CtxLayerGuests::FindProblem(ICtx& guest,
                                                                   bool needsSameKind) const {
  using enum ErrorKind;
  // The interfaces come first because the later checks call through them.
  auto* const asGuest = guest.QueryInterface<IGuestFstCtx>();
  if (asGuest == nullptr) {
    return Problem{"Guest context doesn't have an iGuestFstCtx interface.", Arg,
                   "hGuestCtx, is not an Fst GuestCtx."};
  }
  if (guest.QueryInterface<ICtxFst>() == nullptr) {
    return Problem{"Guest context doesn't have an iCtxFst interface.", Arg,
                   "hGuestCtx, is not an Fst context."};
  }
  ICtx& self = owner_.AsCtx();
  // One that has this grammar inside would have itself inside.
  if (&guest == &self || asGuest->Contains(self)) {
    return Problem{"Guest context is the same as host context.", Arg, options_.selfRefused};
  }
  if (guest.GetDecodingStrategy() != self.GetDecodingStrategy()) {
    return Problem{"Guest context has different decoding strategy.", Data,
                   "hGuestCtx, has different decoding strategy!"};
  }
  if (needsSameKind && guest.GetKind() != self.GetKind()) {
    return Problem{"Guest context has different decoder.", Data,
                   "hGuestCtx, has different decoder!"};
  }
  // Whoever edits grammars need not have their models.
  if (guest.BorrowAcMod() != self.BorrowAcMod() ||
      guest.GetModelIdentity() != self.GetModelIdentity()) {
    return Problem{"Wrong buffers, acmod versions do not match.", Data,
                   "Wrong buffers, acmod versions do not match!"};
  }
  // Word numbers are shared between host and guests, so either both sides have words or neither
  // has. The inner view is asked, which is the host's grammar below this layer.
  if ((asGuest->GetNbrWords() == 0) != (NbrWords(inner().view()) == 0)) {
    return Problem{
        "When using no strings and no ids, it must be for both guests and host contexts.", Data,
        "When using no strings and no ids, it must be for both guests and host contexts!"};
  }
  return std::nullopt;
}

// True if there is no problem. With Log the result is false even if there is no logger; otherwise
// the problem is thrown as the error of its kind.
bool CtxLayerGuests::Report(const std::optional<Problem>& problem, OnProblem onProblem) const {
  if (!problem) return true;
  if (onProblem == OnProblem::Log) {
    if (EventLogger* const logger = owner_.logger())
      logger->LogText(options_.event, problem->logged);
    return false;
  }
  if (problem->kind == ErrorKind::Arg) throw ArgError(problem->raised);
  throw DataError(problem->raised);
}

Guest CtxLayerGuests::Admit(Ref<ICtx> ctx, std::uint32_t group) const {
  Guest guest;
  guest.stay = std::make_shared<GuestStay>(std::move(ctx));
  // The host will show a depth one above its deepest guest, so a guest already at the limit is
  // refused. Throwing destroys the stay, which ends its use of the guest.
  if (guest.stay->view().guestDepth >= kMaxGuestDepth) {
    throw LimitError("Too many guest contexts inside each other");
  }
  guest.group = group;
  // A guest that joins while recognizers have the host loaded catches up on their uses, so that
  // each later EndUse finds its counterpart.
  for (std::uint32_t i = 0; i < nbrLoads_; ++i) guest.stay->BeginUse(CtxUse::Recognizer);
  return guest;
}

// Ranges follow each other without gaps. With 100 host words, a first guest with 20 gets 100 to
// 119 and the next one starts at 120; labels work likewise. `last` is the guest placed just
// before, or null for the first, so guests must be placed in order.
void CtxLayerGuests::Place(Guest& guest, const Guest* last, const CtxView& hostGrammar) {
  const CtxView& view = guest.stay->view();
  const std::uint64_t nbrHostWords = NbrWords(hostGrammar);
  // The sums are made in 64 bits, so they can't wrap before they are compared with the limit.
  const std::uint64_t firstWord =
      last != nullptr ? std::uint64_t{last->firstWord} + last->nbrWords : nbrHostWords;
  const std::uint64_t firstLabel =
      last != nullptr ? std::uint64_t{last->firstLabel} + last->nbrLabels : NbrLabels(hostGrammar);
  const std::uint32_t nbrWords = nbrHostWords != 0 ? NbrWords(view) : 0;
  const std::uint32_t nbrLabels = NbrLabels(view);
  if (firstWord + nbrWords > kMaxRange || firstLabel + nbrLabels > kMaxRange) {
    throw LimitError("Too many words or labels in guest contexts");
  }
  guest.firstWord = static_cast<std::uint32_t>(firstWord);
  guest.nbrWords = nbrWords;
  guest.firstLabel = static_cast<std::uint32_t>(firstLabel);
  guest.nbrLabels = nbrLabels;
}

// Merges into a new dictionary built from the host's, with the host's reversed flag. What Merge
// returns for a guest is kept in its units; they are cleared first, so a guest without a
// dictionary keeps none from an earlier merge.
std::shared_ptr<HMMDict> CtxLayerGuests::MergeDictionaries(std::vector<Guest>& guests,
                                                           const CtxView& hostGrammar) {
  if (!hostGrammar.hmmDict) return nullptr;
  const std::uint32_t order = hostGrammar.hmmDict->GetTypeFlags() & HMMDICT_FLAG_REVERSED;
  auto merged = std::make_shared<HMMDict>(*hostGrammar.hmmDict, order);
  for (Guest& guest : guests) {
    guest.units.clear();
    if (!guest.stay->view().hmmDict) continue;
    const auto units = merged->Merge(*guest.stay->view().hmmDict);
    guest.units.assign(units.begin(), units.end());
  }
  return merged;
}

// REQUIRES: the guests have been placed, as their first labels tell the chain where each lookup
// begins.
std::shared_ptr<const IExtInfoLookup> CtxLayerGuests::MakeLookup(const std::vector<Guest>& guests,
                                                                 const CtxView& hostGrammar,
                                                                 bool namesRules) {
  std::vector<ExtInfoLookupChain::Entry> entries{{hostGrammar.lookup, 0}};
  for (const Guest& guest : guests) {
    entries.push_back({guest.stay->view().lookup, guest.firstLabel});
  }
  return std::make_shared<ExtInfoLookupChain>(std::move(entries), namesRules);
}

// REQUIRES: the guests are placed in ascending order, since the end of the last one gives the
// totals. One guest of the CBMATCHER kind gives the whole view that kind.
void CtxLayerGuests::ShowGuests(const std::vector<Guest>& guests, CtxView& view) {
  if (guests.empty()) return;
  const Guest& last = guests.back();
  if (NbrWords(view) != 0) view.nbrStrings = view.nbrIds = last.firstWord + last.nbrWords;
  bool hasLabels = view.HasLabels();
  for (const Guest& guest : guests) {
    const CtxView& shown = guest.stay->view();
    hasLabels |= shown.HasLabels();
    if (shown.kind == CTXKIND_CBMATCHER) view.kind = CTXKIND_CBMATCHER;
    view.guestDepth = std::max(view.guestDepth, shown.guestDepth + 1);
  }
  // The inverse of NbrLabels: 10 host labels and a guest with 5 give a limit of 14. The tag bit is
  // set if the host or a guest has it.
  view.ruleIdLimit = (hasLabels ? fst::kLabelTagBit : 0) | (last.firstLabel + last.nbrLabels - 1);
}

// Keeps the events of guests about to leave. One with 3 changes and 2 resets adds 5 here, so the
// sum of CountChanges and CountResets stays the same without it, and whoever compares that sum
// can't mistake a new state for an old one.
void CtxLayerGuests::CountGuestsOut() noexcept {
  for (const Guest& guest : guests_) {
    const IGuestFstCtx& ctx = guest.stay->guest();
    eventsOfFormerGuests_ += ctx.CountChanges() + ctx.CountResets();
  }
}

void CtxLayerGuests::LetGuestsGo() noexcept {
  CountGuestsOut();
  guests_.clear();
}

void CtxLayerGuests::ChangeGuests(std::vector<Guest> guests, CtxChanges changes) {
  CountGuestsOut();
  // The former guests stay alive in the parameter until the notification has succeeded, so they
  // can be put back if it fails.
  std::swap(guests_, guests);
  try {
    NotifyChange(changes);
  } catch (...) {
    std::swap(guests_, guests);
    ++eventsOfFormerGuests_;  // their states have other ids now
    throw;
  }
}

std::optional<std::string> CtxLayerGuests::FetchString(std::uint32_t word) {
  // Word 105 of a guest whose range starts at 100 is its own word 5. Words outside the guests'
  // ranges belong to the layers below.
  for (const Guest& guest : guests_) {
    if (guest.HasWord(word)) return guest.stay->ctx()->FetchString(word - guest.firstWord);
  }
  return CtxLayer::FetchString(word);
}

CtxUserId CtxLayerGuests::GetUserId(std::uint32_t word) {
  for (const Guest& guest : guests_) {
    if (guest.HasWord(word)) return guest.stay->ctx()->GetUserId(word - guest.firstWord);
  }
  return CtxLayer::GetUserId(word);
}

// Guests are in an update as long as they stand here: one of the host grammar's adds nothing to it.
// This grammar comes first: it may have to let the guests number their states anew, which none does
// once it is searched.
void CtxLayerGuests::BeginUse(CtxUse use) {
  CtxLayer::BeginUse(use);
  const bool reachesGuests = use == CtxUse::Recognizer || use == CtxUse::Search;
  std::size_t begun = 0;
  try {
    for (; reachesGuests && begun < guests_.size(); ++begun) guests_[begun].stay->BeginUse(use);
  } catch (...) {
    while (begun != 0) guests_[--begun].stay->EndUse(use);
    CtxLayer::EndUse(use);
    throw;
  }
  // Admit reads this count for guests that join later; it rises last, so a failed begin leaves it
  // unchanged.
  if (use == CtxUse::Recognizer) ++nbrLoads_;
}

void CtxLayerGuests::EndUse(CtxUse use) noexcept {
  if (use == CtxUse::Recognizer) --nbrLoads_;
  if (use == CtxUse::Recognizer || use == CtxUse::Search) {
    for (const Guest& guest : guests_) guest.stay->EndUse(use);
  }
  CtxLayer::EndUse(use);
}

// Looks into guests of guests too, which is how FindProblem notices a cycle at any depth.
bool CtxLayerGuests::Contains(const ICtx& ctx) const {
  const auto isIn = [&](const Guest& guest) {
    return guest.stay->ctx().get() == &ctx || guest.stay->guest().Contains(ctx);
  };
  return std::ranges::any_of(guests_, isIn) || CtxLayer::Contains(ctx);
}

// Collects the contexts that take over a language model factor of the host, with their present
// values. The host must have the bit for its kind of guest set; a guest that follows no host, or
// lacks the parameter, is passed over together with the guests inside it.
void CtxLayerGuests::ListFollowers(ParamId id, std::vector<GuestParam>& found) const {
  CtxLayer::ListFollowers(id, found);
  if (id != kLmFactor && id != kFirstPassLmFactor) return;
  const auto followers = [](const IConfig& config) { return ParamOr(config, kFollowLmFactor, 0); };
  if ((followers(owner_.AsCtx().Config()) & options_.followLmFactor) == 0) return;
  for (const Guest& guest : guests_) {
    const IConfig& config = guest.stay->ctx()->Config();
    if ((followers(config) & kFollowsNoHost) != 0 || !config.HasParam(id)) continue;
    found.push_back({guest.stay->ctx().get(), config.GetParam(id)});
    guest.stay->guest().ListFollowers(id, found);
  }
}

void CtxLayerGuests::RefreshGuests() {
  CtxLayer::RefreshGuests();
  for (const Guest& guest : guests_) guest.stay->guest().FetchGuestView();
}

std::uint64_t CtxLayerGuests::CountChanges() const {
  // Events of former guests, resets included, are added here and not in CountResets, or the sum
  // would hold them twice.
  std::uint64_t changes = CtxLayer::CountChanges() + eventsOfFormerGuests_;
  for (const Guest& guest : guests_) changes += guest.stay->guest().CountChanges();
  return changes;
}

std::uint64_t CtxLayerGuests::CountResets() const {
  std::uint64_t resets = CtxLayer::CountResets();
  for (const Guest& guest : guests_) resets += guest.stay->guest().CountResets();
  return resets;
}

// The largest size that the host or a guest asks for, not their sum.
std::uint32_t CtxLayerGuests::GetSearchCacheSize() const {
  std::uint32_t size = CtxLayer::GetSearchCacheSize();
  for (const Guest& guest : guests_) {
    size = std::max(size, guest.stay->guest().GetSearchCacheSize());
  }
  return size;
}

}  // namespace tessal
