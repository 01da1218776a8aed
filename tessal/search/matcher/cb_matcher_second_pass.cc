#include "tessal/search/matcher/cb_matcher_second_pass.h"

#include <algorithm>
#include <memory>
#include <numeric>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "tessal/context/layers/guest_merge.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/context/simple_fst_context.h"
#include "tessal/fst/operators/context_expand.h"
#include "tessal/fst/toolkit/compact.h"
#include "tessal/fst/toolkit/normalize.h"
#include "tessal/fst/views/inject.h"
#include "tessal/platform/error.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/fst/lattice_fst.h"
#include "tessal/search/fst/lattice_paths.h"
#include "tessal/search/matcher/cb_matcher_context.h"
#include "tessal/search/matcher/cb_matcher_decoder.h"
#include "tessal/search/matcher/held_fst.h"
#include "tessal/search/matcher/match_network.h"
#include "tessal/search/spelling/spelled_letters_result_builder.h"

namespace tessal {
namespace {

// How many states of the grammar are worth keeping.
constexpr ParamValue kCacheSize = 3000;

// A grammar that took part in the search: the one that was searched, or one inside it.
struct Member {
  ICtx* ctx;
  fst::LabelMap labels;  // under which the search knows its words, labels and units

  fst::Label LabelOf(const LatticeElement& element) const noexcept {
    return element.label - (element.isWord ? labels.wordOffset : labels.labelOffset);
  }
  Member Enter(const Guest& guest) const {
    Member inner{guest.stay->ctx().get(), guest.Labels()};
    inner.labels.wordOffset += labels.wordOffset;
    inner.labels.labelOffset += labels.labelOffset;
    for (fst::Label& unit : inner.labels.units) unit = labels.Input(unit);
    return inner;
  }
};

// The items of a sentence that a guest has said.
struct GuestPart {
  Member guest;
  ICbMatcherCtx* matcher;  // null: a guest that says always the same
  std::size_t begin, end;
};

// Finds the parts in the slots of a grammar, and in those of its guests. Of grammars that are
// joined a sentence goes through one: it is a part, too, if that is a matcher.
class PartFinder {
 public:
  explicit PartFinder(const std::vector<LatticeElement>& elements) : elements_(elements) {}

  std::vector<GuestPart> Find(ICtx& searched) {
    parts_.clear();
    FindIn({&searched, {}}, 0, elements_.size());
    return std::move(parts_);
  }

 private:
  void FindIn(const Member& grammar, std::size_t begin, std::size_t end) {
    if (begin == end) return;
    const auto* const joined = grammar.ctx->QueryInterface<ICtxGuestMerge>();
    const Guest* const member =
        joined != nullptr ? joined->FindGuest(grammar.LabelOf(elements_[begin])) : nullptr;
    if (member != nullptr) return Add(grammar.Enter(*member), begin, begin, end);

    const auto* const slots = grammar.ctx->QueryInterface<ICtxHostSlots>();
    for (std::size_t i = begin; slots != nullptr && i < end;) {
      const std::size_t slot = i++;
      const Guest* const guest =
          elements_[slot].isWord ? nullptr : slots->FindGuest(grammar.LabelOf(elements_[slot]));
      if (guest == nullptr) continue;
      while (i < end && guest->HasLabel(grammar.LabelOf(elements_[i]))) ++i;
      Add(grammar.Enter(*guest), slot, slot + 1, i);
    }
  }

  // `words`: where those of the guest begin.
  void Add(Member guest, std::size_t begin, std::size_t words, std::size_t end) {
    auto* const matcher = guest.ctx->QueryInterface<ICbMatcherCtx>();
    // A guest that has a matcher inside is of this kind, too.
    if (matcher == nullptr && guest.ctx->GetKind() == CTXKIND_CBMATCHER) {
      FindIn(guest, words, end);
    } else if (matcher != nullptr || begin != words) {
      parts_.push_back({std::move(guest), matcher, begin, end});
    }
  }

  const std::vector<LatticeElement>& elements_;
  std::vector<GuestPart> parts_;
};

// All paths of a first search, and what they are made into.
class MatchedGrammar {
 public:
  // `dictionary` gets what the grammar uses of that of the first search, which may be full.
  // `letters` may be null.
  MatchedGrammar(ICtx& first, const HMMDict& firstDictionary, HMMDict& dictionary,
                 NBestResult& heard, const std::vector<LatticePath>& paths, IResult* letters)
      : first_(first),
        model_(*first.BorrowAcMod()),
        firstDictionary_(firstDictionary),
        dictionary_(dictionary),
        taken_(firstDictionary.size()),
        heard_(heard),
        paths_(paths),
        letters_(letters),
        network_(model_.GetHeader().wordPenalty) {}

  // Null: a host gave no answer.
  Ref<fst::FST> Build() {
    if (auto* const matcher = first_.QueryInterface<ICbMatcherCtx>()) {
      AddGroup({{&first_, {}}, matcher, 0, paths_[0].elements.size()}, 0, 0, MatchNetwork::kBegin);
    } else {
      AddPaths();
    }
    return groups_.empty() ? ExpandNetwork() : InjectGuests();
  }

 private:
  // What is said anew, between two states of the network.
  struct Group {
    Member guest;
    ICbMatcherCtx* matcher;
    MatchGroup part;
    std::uint32_t rank;  // of the path, among those with something for a matcher
    fst::StateId from, to;
  };

  // A path without anything for a matcher is taken as it was heard.
  void AddPaths() {
    std::uint32_t nbrWithMatcher = 0;
    for (std::uint32_t i = 0; i < paths_.size(); ++i) {
      const std::vector<GuestPart> parts = PartFinder(paths_[i].elements).Find(first_);
      const auto isForMatcher = [](const GuestPart& part) { return part.matcher != nullptr; };
      if (std::ranges::any_of(parts, isForMatcher)) {
        AddPath(i, parts, nbrWithMatcher++);
      } else {
        AddPath(i, {}, 0);
      }
    }
  }

  void AddPath(std::uint32_t path, std::span<const GuestPart> parts, std::uint32_t rank) {
    const std::vector<LatticeElement>& elements = paths_[path].elements;
    fst::StateId at = MatchNetwork::kBegin;
    for (std::size_t i = 0; i < elements.size();) {
      if (parts.empty() || parts.front().begin != i) {
        at = AddElement(elements, i++, at);
        continue;
      }
      at = AddGroup(parts.front(), path, rank, at);
      i = parts.front().end;
      parts = parts.subspan(1);
    }
    if (elements.empty()) network_.AddMarker(at, fst::FST_LABEL_EPSILON, true);
  }

  fst::StateId AddGroup(const GuestPart& part, std::uint32_t path, std::uint32_t rank,
                        fst::StateId from) {
    const auto number = static_cast<std::uint32_t>(groups_.size());
    const bool isLast = part.end == paths_[path].elements.size();
    const fst::StateId to = network_.AddGap(from, number, isLast).first;
    const MatchGroup items{number, path, static_cast<std::uint32_t>(part.begin),
                           static_cast<std::uint32_t>(part.end - part.begin)};
    groups_.push_back({part.guest, part.matcher, items, rank, from, to});
    return to;
  }

  fst::StateId AddElement(const std::vector<LatticeElement>& elements, std::size_t index,
                          fst::StateId from) {
    const bool isLast = index + 1 == elements.size();
    const LatticeElement& element = elements[index];
    MatchNetwork::Pronunciation heard = InContext(elements, index);
    if (heard.empty()) return network_.AddMarker(from, element.label, isLast);
    return network_.AddWord(from, element.label, {std::move(heard)}, isLast);
  }

  // The units of a word, with the words around it as neighbours where there was no pause.
  MatchNetwork::Pronunciation InContext(const std::vector<LatticeElement>& elements,
                                        std::size_t index) {
    const LatticeElement& element = elements[index];
    const PhoneId pause = model_.BorrowPhoneticTree().pausePhone;
    const auto phoneOf = [&](HMMDict::EntryId entry) {
      const PhoneId phone = firstDictionary_.GetCentreUnit(entry);
      return phone != ContextUnits::kNoPhone ? phone : pause;
    };
    PhoneId before = pause;
    if (index > 0) {
      const LatticeElement& other = elements[index - 1];
      if (!other.entries.empty() && other.endFrame == element.beginFrame) {
        before = phoneOf(other.entries.back());
      }
    }
    PhoneId behind = pause;
    if (index + 1 < elements.size()) {
      const LatticeElement& other = elements[index + 1];
      if (!other.entries.empty() && other.beginFrame == element.endFrame) {
        behind = phoneOf(other.entries.front());
      }
    }
    MatchNetwork::Pronunciation units = element.entries;
    std::erase_if(units, [&](HMMDict::EntryId entry) { return entry >= firstDictionary_.size(); });
    const MatchNetwork::Pronunciation heard = units;
    for (std::size_t i = 0; i < heard.size(); ++i) {
      // Units that aren't those of a phone stay what they are.
      if (firstDictionary_.GetCentreUnit(heard[i]) == ContextUnits::kNoPhone) {
        units[i] = dictionary_.FindOrAdd(firstDictionary_[heard[i]]);
        continue;
      }
      const bool isFirst = i == 0;
      const bool isLast = i + 1 == heard.size();
      units[i] = dictionary_.GetContextUnitEntry(
          isFirst ? before : phoneOf(heard[i - 1]), phoneOf(heard[i]),
          isLast ? behind : phoneOf(heard[i + 1]),
          static_cast<PhonePosition>((isFirst ? kStartsWord : 0) | (isLast ? kEndsWord : 0)));
    }
    return units;
  }

  Ref<fst::FST> ExpandNetwork() {
    const PhoneticTree& tree = model_.BorrowPhoneticTree();
    const Ref<fst::FST> expanded = NewRef<fst::FSTContextExpand>(
        network_.Finish(), dictionary_, fst::NeutralUnits{tree.pausePhone, tree.anyPhone},
        fst::CTXEXPAND_MODE_BOUNDARYUNIT | fst::CTXEXPAND_MODE_NULLARCS);
    return fst::FSTCompact(*fst::FSTNormalize(*expanded));
  }

  Ref<fst::FST> InjectGuests() {
    const auto inject =
        NewRef<fst::FSTInject>(network_.Finish(), static_cast<std::uint32_t>(groups_.size()),
                               model_.BorrowPhoneticTree().pausePhone);
    std::vector<const ICbMatcherCtx*> asked;
    for (const Group& group : groups_) {
      if (group.matcher != nullptr && !IsAsked(group)) continue;
      if (group.matcher != nullptr && std::ranges::find(asked, group.matcher) == asked.end()) {
        group.matcher->ResetWords();
        asked.push_back(group.matcher);
      }
      fst::LabelMap labels = group.guest.labels;
      labels.units = TakeUnits(std::move(labels.units));
      Ref<fst::FST> network = NetworkOf(group, labels.units);
      if (network == nullptr) return nullptr;
      // The units of a match are entries of this dictionary already.
      if (group.matcher != nullptr) labels.units.clear();
      const std::uint32_t number = group.part.number;
      inject->InitializeGroup(number, fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, 1);
      inject->InitializeGroupInstance(number, 0, group.from, group.to, 0);
      inject->SetGroupFst(number, std::move(network), fst::kNoState, std::move(labels));
    }
    return inject;
  }

  static bool IsAsked(const Group& group) {
    IConfig& config = group.guest.ctx->Config();
    return group.part.path < config.GetParam(kNbrPathsToMatch) &&
           group.rank < config.GetParam(kNbrMatchedPaths);
  }

  // `units`: where a guest's entries are in the dictionary of the first search; empty: it has the
  // same ones. Returns where they are in this one.
  std::vector<fst::Label> TakeUnits(std::vector<fst::Label> units) {
    if (units.empty()) {
      units.resize(firstDictionary_.size());
      std::iota(units.begin(), units.end(), fst::Label{0});
    }
    for (fst::Label& unit : units) {
      std::optional<HMMDict::EntryId>& taken = taken_[unit];
      if (!taken) taken = dictionary_.FindOrAdd(firstDictionary_[unit]);
      unit = *taken;
    }
    return units;
  }

  Ref<fst::FST> NetworkOf(const Group& group, std::span<const fst::Label> units) {
    if (group.matcher == nullptr) {
      auto* const view = group.guest.ctx->QueryInterface<ICtxFst>();
      if (view == nullptr) throw ArgError("hGuestCtx");
      return NewRef<HeldFst>(view->FetchSearchFst());
    }
    return group.matcher->BuildFst(
        {heard_, letters_, paths_[group.part.path], group.part, dictionary_, units});
  }

  ICtx& first_;
  AcMod& model_;
  const HMMDict& firstDictionary_;
  HMMDict& dictionary_;
  // Where entries of the first dictionary are in this one: each sentence asks for those of its
  // guests.
  std::vector<std::optional<HMMDict::EntryId>> taken_;
  NBestResult& heard_;
  const std::vector<LatticePath>& paths_;
  IResult* letters_;
  MatchNetwork network_;
  std::vector<Group> groups_;
};

// Its one way waits to be filled.
Ref<fst::FST> MakeSilentGrammar() {
  MatchNetwork network(0);
  network.AddGap(MatchNetwork::kBegin, 0, true);
  return network.Finish();
}

// Without a reference on the context, which keeps it.
Ref<NBestResult> MakeResult(const std::vector<LatticePath>& paths, const HMMDict& dictionary,
                            ICtx& context) {
  const auto result = NewRef<NBestResult>(paths.size(), Ref<ICtx>());
  for (const LatticePath& path : paths) {
    NBestHypothesis hypothesis;
    hypothesis.score = static_cast<std::uint32_t>(path.cost);
    hypothesis.lmScore = static_cast<std::uint32_t>(path.weight);
    for (const LatticeElement& element : path.elements) {
      NBestItem item;
      item.label = element.label;
      item.kind = element.isWord ? ItemKind::Word : ItemKind::Tag;
      if (element.isWord) {
        item.text = context.FetchString(element.label);
        item.userId = context.GetUserId(element.label);
      }
      item.score = static_cast<std::uint32_t>(element.cost());
      item.lmScore = static_cast<std::uint32_t>(element.weight());
      item.beginFrame = element.beginFrame;
      item.endFrame = element.endFrame;
      item.units = dictionary.FetchCentreUnits(element.entries);
      hypothesis.items.push_back(std::move(item));
    }
    if (!hypothesis.items.empty()) {
      hypothesis.beginFrame = hypothesis.items.front().beginFrame;
      hypothesis.endFrame = hypothesis.items.back().endFrame;
    }
    if (!result->AddHypothesis(std::move(hypothesis))) break;
  }
  return result;
}

}  // namespace

Ref<ICtx> CbMatcherSecondPassBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                            std::uint32_t endOfSpeechFrame) {
  auto& searches = dynamic_cast<CbMatcherDP&>(decoder);
  FSTDP& search = searches.fst();
  auto& first = dynamic_cast<FstContext&>(*search.BorrowContext());
  first.SetResult(nullptr);
  if (!search.CloseLattice()) return nullptr;
  const std::vector<LatticePath> paths =
      FindLatticePaths(search.lattice(), {.count = nbrHypotheses, .keepsWordless = true});
  if (paths.empty()) return nullptr;

  const HMMDict& firstDictionary = *FindHmmDict(first);
  const Ref<NBestResult> heard = MakeResult(paths, firstDictionary, first);
  first.SetResult(heard);
  Ref<IResult> letters;
  if (searches.letters() != nullptr) {
    letters =
        SpelledLettersResultBuilder().Build(*searches.letters(), nbrHypotheses, endOfSpeechFrame);
  }
  const auto dictionary = std::make_shared<HMMDict>(
      firstDictionary, FindUsedEntries(firstDictionary, search.lattice(), paths));
  Ref<fst::FST> grammar =
      MatchedGrammar(first, firstDictionary, *dictionary, *heard, paths, letters.get()).Build();
  const bool hasAnswer = grammar != nullptr;

  const auto context = NewRef<SimpleFstContext>(Ref<AcMod>(first.BorrowAcMod()));
  context->SetFst(hasAnswer ? std::move(grammar) : MakeSilentGrammar());
  context->SetHmmDict(dictionary);
  IConfig& from = first.Config();
  IConfig& to = context->Config();
  const ParamValue maxActive = from.GetParam(ZR_CTX_PARAM_MAXACTIVE);
  context->SetComputedParamOverride(maxActive);
  to.SetParam(ZR_CTX_PARAM_MAXACTIVE, maxActive);
  to.SetParam(ZR_CTX_PARAM_BEAM, from.GetParam(ZR_CTX_PARAM_BEAM));
  to.SetParam(kGuestCacheSize,
              hasAnswer ? std::max(from.GetParam(kGuestCacheSize), kCacheSize) : 0);
  context->SetParentCtx(Ref<ICtx>(&first));
  return context;
}

}  // namespace tessal
