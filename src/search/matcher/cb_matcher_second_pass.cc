#include "search/matcher/cb_matcher_second_pass.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "context/layers/host_slots.h"
#include "context/simple_fst_context.h"
#include "fst/operators/context_expand.h"
#include "fst/toolkit/compact.h"
#include "fst/toolkit/normalize.h"
#include "fst/views/inject.h"
#include "platform/error.h"
#include "result/n_best_result.h"
#include "search/fst/lattice_paths.h"
#include "search/matcher/cb_matcher_context.h"
#include "search/matcher/cb_matcher_decoder.h"
#include "search/matcher/held_fst.h"
#include "search/matcher/match_network.h"
#include "search/spelling/spelled_letters_result_builder.h"

namespace tessal {
namespace {

// How many states of the grammar are worth keeping.
constexpr ParamValue kCacheSize = 3000;

bool IsWithin(fst::Label label, std::uint32_t first, std::uint32_t count) {
  return label >= first && label - first < count;
}

// Whether it was said in the place of a slot, by the guest there.
bool IsOf(const Guest& guest, const LatticeElement& element) {
  if ((element.label & fst::kLabelTagBit) == 0) return guest.HasWord(element.label);
  return IsWithin(element.label & ~fst::kLabelTagBit, guest.firstLabel, guest.nbrLabels);
}

// All paths of a first search, and what they are made into.
class MatchedGrammar {
 public:
  // `letters` may be null.
  MatchedGrammar(ICtx& first, HMMDict& dictionary, NBestResult& heard,
                 const std::vector<LatticePath>& paths, IResult* letters)
      : first_(first),
        model_(*first.BorrowAcMod()),
        dictionary_(dictionary),
        heard_(heard),
        paths_(paths),
        letters_(letters),
        network_(model_.GetHeader().wordPenalty) {}

  // Null: a host gave no answer.
  Ref<fst::FST> Build() {
    if (auto* const matcher = first_.QueryInterface<ICbMatcherCtx>()) {
      groups_.push_back(
          {&first_, matcher, nullptr, WholeOf(0), 0, MatchNetwork::kBegin, MatchNetwork::kEnd});
    } else {
      AddPaths(first_.QueryInterface<ICtxHostSlots>());
    }
    return groups_.empty() ? ExpandNetwork() : InjectGuests();
  }

 private:
  struct Group {
    ICtx* ctx;
    ICbMatcherCtx* matcher;  // null: a guest that says always the same
    const Guest* guest;      // null: it is the grammar that was searched
    MatchGroup part;
    std::uint32_t rank;  // of the path, among those with something for a matcher
    fst::StateId from, to;
  };

  MatchGroup WholeOf(std::uint32_t path) const {
    return {0, path, 0, static_cast<std::uint32_t>(paths_[path].elements.size())};
  }

  void AddPaths(const ICtxHostSlots* slots) {
    std::uint32_t nbrWithMatcher = 0;
    for (std::uint32_t i = 0; i < paths_.size(); ++i) {
      const std::vector<LatticeElement>& elements = paths_[i].elements;
      const bool hasMatcher =
          slots != nullptr && std::ranges::any_of(elements, [&](const LatticeElement& element) {
            const Guest* const guest = GuestAt(*slots, element);
            return guest != nullptr && guest->stay->ctx()->QueryInterface<ICbMatcherCtx>();
          });
      AddPath(i, hasMatcher ? slots : nullptr, hasMatcher ? nbrWithMatcher++ : 0);
    }
  }

  static const Guest* GuestAt(const ICtxHostSlots& slots, const LatticeElement& element) {
    return element.isWord ? nullptr : slots.FindGuest(element.label);
  }

  // Without `slots` the path is taken as it was heard.
  void AddPath(std::uint32_t path, const ICtxHostSlots* slots, std::uint32_t rank) {
    const std::vector<LatticeElement>& elements = paths_[path].elements;
    fst::StateId at = MatchNetwork::kBegin;
    for (std::size_t i = 0; i < elements.size();) {
      const Guest* const guest = slots != nullptr ? GuestAt(*slots, elements[i]) : nullptr;
      if (guest == nullptr) {
        at = AddElement(elements, i, at);
        ++i;
        continue;
      }
      std::size_t end = i + 1;
      while (end < elements.size() && IsOf(*guest, elements[end])) ++end;
      const auto number = static_cast<std::uint32_t>(groups_.size());
      const fst::StateId to = network_.AddGap(at, number, end == elements.size()).first;
      ICtx* const ctx = guest->stay->ctx().get();
      groups_.push_back({ctx, ctx->QueryInterface<ICbMatcherCtx>(), guest,
                         MatchGroup{number, path, static_cast<std::uint32_t>(i),
                                    static_cast<std::uint32_t>(end - i)},
                         rank, at, to});
      at = to;
      i = end;
    }
    if (elements.empty()) network_.AddMarker(at, fst::FST_LABEL_EPSILON, true);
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
      const PhoneId phone = dictionary_.GetCentreUnit(entry);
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
    std::erase_if(units, [&](HMMDict::EntryId entry) { return entry >= dictionary_.size(); });
    const MatchNetwork::Pronunciation heard = units;
    for (std::size_t i = 0; i < heard.size(); ++i) {
      // Units that aren't those of a phone stay what they are.
      if (dictionary_.GetCentreUnit(heard[i]) == ContextUnits::kNoPhone) continue;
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
      Ref<fst::FST> network = NetworkOf(group);
      if (network == nullptr) return nullptr;
      // The units of a match are entries of this dictionary already.
      fst::LabelMap labels = group.guest != nullptr ? group.guest->Labels() : fst::LabelMap();
      if (group.matcher != nullptr) labels.units.clear();
      const std::uint32_t number = group.part.number;
      inject->InitializeGroup(number, fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, 1);
      inject->InitializeGroupInstance(number, 0, group.from, group.to, 0);
      inject->SetGroupFst(number, std::move(network), fst::kNoState, std::move(labels));
    }
    return inject;
  }

  static bool IsAsked(const Group& group) {
    IConfig& config = group.ctx->Config();
    return group.part.path < config.GetParam(kNbrPathsToMatch) &&
           group.rank < config.GetParam(kNbrMatchedPaths);
  }

  Ref<fst::FST> NetworkOf(const Group& group) {
    if (group.matcher == nullptr) {
      auto* const view = group.ctx->QueryInterface<ICtxFst>();
      if (view == nullptr) throw ArgError("hGuestCtx");
      return NewRef<HeldFst>(view->FetchSearchFst());
    }
    std::span<const fst::Label> units;
    if (group.guest != nullptr) units = group.guest->units;
    return group.matcher->BuildFst(
        {heard_, letters_, paths_[group.part.path], group.part, dictionary_, units});
  }

  ICtx& first_;
  AcMod& model_;
  HMMDict& dictionary_;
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

  const auto dictionary = std::make_shared<HMMDict>(*FindHmmDict(first), 0);
  const Ref<NBestResult> heard = MakeResult(paths, *dictionary, first);
  first.SetResult(heard);
  Ref<IResult> letters;
  if (searches.letters() != nullptr) {
    letters =
        SpelledLettersResultBuilder().Build(*searches.letters(), nbrHypotheses, endOfSpeechFrame);
  }
  Ref<fst::FST> grammar = MatchedGrammar(first, *dictionary, *heard, paths, letters.get()).Build();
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
