/*
 * Turns a grammar into a context that searches a packed FST. The network of words first becomes an
 * FST whose state numbers are the node numbers; this is compiled with the transcriptions,
 * minimized and packed. The states of the rule nodes are followed through these steps, so that the
 * context can be told where each rule begins and ends. The steps share the list of rule names: the
 * position of a rule in it makes its label, on the arcs as well as in the ExtInfo.
 */
#include <algorithm>
#include <memory>
#include <memory_resource>
#include <span>
#include <utility>
#include <vector>

#include "tessal/context/word_transcription.h"
#include "tessal/fst/compiler/compact_rnd.h"
#include "tessal/fst/flat.h"
#include "tessal/fst/packed/packed_fst.h"
#include "tessal/fst/toolkit/minimize.h"
#include "tessal/platform/error.h"
#include "tessal/treectx/icf/icf_compiler.h"
#include "tessal/treectx/lextree/fst_ctx_bnf_info.h"

namespace tessal {
namespace {

using NodeId = IcfGrammar::NodeId;

Ref<FstTranscriptions> MakeTranscriptions(const IcfGrammar& grammar, PhoneId anyPhone,
                                          HMMDict& dictionary) {
  // The end of the last node's range is taken as the number of all pronunciations.
  // IcfGrammar::Read wants a start and an end that differ, so there are at least two nodes and the
  // subtraction can't wrap. Each transcription keeps the index p, which MakeSyntax uses as the
  // input label of its arcs.
  const std::uint32_t count = grammar.pronunciations.GetRange(grammar.GetNbrNodes() - 1).second;
  const auto transcriptions = NewRef<FstTranscriptions>(count);
  std::vector<std::uint16_t> symbols;
  for (std::uint32_t p = 0; p != count; ++p) {
    const TranscriptionType type = grammar.pronunciations.Fetch(p, symbols);
    transcriptions->Set(p, MakeWordTranscription({type, {}, symbols}, anyPhone, dictionary));
  }
  return transcriptions;
}

// The label by which results know a rule.
fst::Label LabelOf(const RuleDef& rule, std::span<const RuleDef> names) {
  // The rule has to be in `names`. The third one there gets the tag bit and 2.
  return fst::kLabelTagBit |
         static_cast<fst::Label>(std::ranges::find(names, rule) - names.begin());
}

// The label by which results know the start rule that begins at a node.
std::vector<fst::Label> LabelStartRules(const FstCtxBnfInfo& rules, std::span<const RuleDef> names,
                                        std::uint32_t nbrNodes) {
  std::vector<fst::Label> labels(nbrNodes, fst::FST_LABEL_EPSILON);
  for (const FstCtxBnfInfo::Grammar& grammar : rules.grammars()) {
    for (const FstCtxBnfInfo::Grammar::StartRule& rule : grammar.startRules) {
      const fst::Label label = LabelOf({grammar.name, rule.name}, names);
      for (const BnfNode& node : rule.nodes) {
        // Node numbers come from the rule block and may lie beyond the network, so they are
        // compared with its size before they serve as an index. Where two start rules begin at one
        // node, the first keeps it, as there is one label for each node.
        if (node.node < nbrNodes && labels[node.node] == fst::FST_LABEL_EPSILON) {
          labels[node.node] = label;
        }
      }
    }
  }
  return labels;
}

// A host may fill a rule that has no phrases. Until then an arc that nobody can take leads to what
// follows the rule, or it would be dropped with all that can't be reached.
void AddSlotArcs(const IcfGrammar& grammar, const FstCtxBnfInfo& rules,
                 std::span<const RuleDef> names, fst::FSTFlatBuilder& builder) {
  // The range comes first, since IsRule reads the flags without a check.
  const auto isRule = [&](NodeId node) {
    return node < grammar.GetNbrNodes() && grammar.IsRule(node);
  };
  for (const FstCtxBnfInfo::Grammar& named : rules.grammars()) {
    for (const FstCtxBnfInfo::Grammar::Rule& rule : named.rules) {
      const fst::Label label = LabelOf({named.name, rule.name}, names);
      for (const FstCtxBnfInfo::Grammar::Place& place : rule.places) {
        const NodeId entry = place.entry.node;
        const NodeId exit = place.exit.node;
        // An arc without input from a node to itself would look like the mark by which Minimize
        // finds a rule, and would be taken out there.
        if (entry == exit || !isRule(entry) || !isRule(exit)) continue;
        builder.AddArc(entry, {exit, fst::kLabelNoInput, label, 0});
      }
    }
  }
}

// The network of words: behind a node the search is in the state of the same number.
Ref<fst::FSTFlat> MakeSyntax(const IcfGrammar& grammar, const FstCtxBnfInfo& rules,
                             std::span<const RuleDef> names,
                             const FstTranscriptions& transcriptions) {
  const std::vector<fst::Label> labels = LabelStartRules(rules, names, grammar.GetNbrNodes());
  fst::FSTFlatBuilder builder;
  builder.SetInitialState(grammar.start);
  for (NodeId node = 0; node != grammar.GetNbrNodes(); ++node) {
    std::uint32_t flags = fst::FSTFlagStateIsTagged;
    for (const NodeId follower : grammar.followers[node]) {
      // No arc is added for the end; the node before it becomes final instead. In the sample of
      // icf_grammar.cc, with start 0, word 1 and end 2, state 0 gets an arc to 1 with input 1, the
      // pronunciation, and output 1, the node, and state 1 is final.
      if (follower == grammar.end) {
        flags |= fst::FSTFlagStateIsFinal;
      } else if (grammar.IsRule(follower)) {
        builder.AddArc(node, {follower, fst::FST_LABEL_EPSILON, labels[follower], 0});
      } else {
        // In results, word 0 is none.
        if (follower == 0 && grammar.start != 0) throw DataError(kDamagedIcf);
        const auto [begin, end] = grammar.pronunciations.GetRange(follower);
        for (std::uint32_t p = begin; p != end; ++p) {
          // What makes no sound can't be said.
          if (!transcriptions[p].empty()) builder.AddArc(node, {follower, p, follower, 0});
        }
      }
    }
    // FindNodePair answers for entries and exits alike, but the slot is flagged at its entry
    // alone.
    const auto* const place = grammar.IsRule(node) ? rules.FindNodePair(node) : nullptr;
    if (place != nullptr && place->entry.node == node) flags |= fst::FSTFlagStateLabelsSlot;
    builder.AddState(node, flags);
  }
  AddSlotArcs(grammar, rules, names, builder);
  return builder.Finish();
}

// Makes one state of those that can't be told apart, but not of rules, which a host switches and
// fills one by one: while states are compared, a rule has an arc that nobody else has. `states`
// gets the new state of each rule node, kNoState for those that nobody reaches.
Ref<fst::FSTFlat> Minimize(const IcfGrammar& grammar, fst::FSTFlat& network,
                           std::vector<fst::StateId>& states) {
  fst::FSTFlatBuilder marked;
  marked.SetInitialState(network.GetInitialStateId());
  for (fst::StateId id = 0; id <= network.GetMaxStateId(); ++id) {
    const fst::FSTState state = network.FetchState(id, fst::kQueryAny);
    if (!state) continue;
    marked.AddState(state);
    // This needs the states below the number of nodes to have kept their node numbers through the
    // compilation. States above it are no rules.
    if (id < grammar.GetNbrNodes() && grammar.IsRule(id)) {
      // The output holds the node number, so no two marks agree and no two rules become one state.
      // Rule 7 is marked with the tag bit and 7; if its state is 3 afterwards, the loop below
      // meets the mark there and sets states[7] to 3.
      marked.AddArc(id, {id, fst::kLabelNoInput, fst::kLabelTagBit | id, 0});
    }
  }
  const Ref<fst::FSTFlat> smallest = fst::FSTMinimize(*marked.Finish());

  states.assign(grammar.GetNbrNodes(), fst::kNoState);
  fst::FSTFlatBuilder builder;
  builder.SetInitialState(smallest->GetInitialStateId());
  for (fst::StateId id = 0; id != smallest->NbrStates(); ++id) {
    const fst::FSTState state = smallest->FetchState(id, fst::kQueryAny);
    builder.AddState(id, state.flags(), state.finalWeight());
    for (const fst::FSTArc& arc : state.Arcs()) {
      // The arc of an empty rule has no input either, but it leads to another rule node, which is
      // still a state of its own. So the target tells the two apart: marks go, slot arcs stay.
      if (arc.input == fst::kLabelNoInput && arc.target == id) {
        states[arc.output & ~fst::kLabelTagBit] = id;
      } else {
        builder.AddArc(id, arc);
      }
    }
  }
  return builder.Finish();
}

std::shared_ptr<const ExtInfo> MakeExtInfo(const IcfGrammar& grammar, FstCtxBnfInfo& rules,
                                           std::span<const RuleDef> names,
                                           std::span<const fst::StateId> states,
                                           fst::FST& network) {
  std::vector<BnfNodeRecord> records;
  for (NodeId node = 0; node != grammar.GetNbrNodes(); ++node) {
    // Words have no state in `states` either, so the records are those of the reached rule nodes
    // alone.
    if (states[node] == fst::kNoState) continue;
    // `states` has the numbers from before packing, while the context searches the packed FST.
    const fst::StateId state = network.GetMappedStateId(states[node]);
    // The followers are in ascending order, as a binary search needs. Flag 1 tells the rules right
    // behind the start from those further inside.
    const bool isFirst = std::ranges::binary_search(grammar.followers[grammar.start], node);
    records.push_back({node, state, state, 0, static_cast<std::uint16_t>(isFirst ? 1 : 0)});
  }
  // The block had bare node numbers, so the states must be filled in before BuildExtInfo reads
  // them.
  rules.ResolveNodes(records);
  auto info = std::make_shared<ExtInfo>();
  rules.BuildExtInfo(names, *info);
  return info;
}

}  // namespace

Ref<SimpleFstContext> CompileIcfToFst(IcfGrammar grammar, Ref<AcMod> model) {
  // Unlike for the trees, an id mapping alone is enough here, as it can stand in for the user ids
  // below.
  if (!grammar.HasNames() && !grammar.idMapping) {
    throw DataError("ID mapping is missing from ICF stream!");
  }
  if (!grammar.rules) {
    throw DataError(
        "Buffer is missing section BINBLOCKCTXICF_SECTIONID_BNFINFO or section occurs more than "
        "once");
  }
  FstCtxBnfInfo rules(*grammar.rules, false);
  // Their order decides the labels.
  const std::vector<RuleDef> names =
      rules.FetchRuleNames(RULEDEF_SELECT_RULES | RULEDEF_SELECT_STARTRULES);
  const PhoneticTree& phones = model->BorrowPhoneticTree();
  auto dictionary = std::make_shared<HMMDict>(model.get());
  // The pause is the first entry of every dictionary.
  dictionary->GetContextUnitEntry(phones.anyPhone, phones.pausePhone, phones.anyPhone,
                                  kStartsWord | kEndsWord);
  // MakeSyntax needs these to leave out the pronunciations without a sound.
  const auto transcriptions = MakeTranscriptions(grammar, phones.anyPhone, *dictionary);
  const Ref<fst::FSTFlat> compiled =
      fst::FSTCompactRnd_CreateFromFST(MakeSyntax(grammar, rules, names, *transcriptions),
                                       transcriptions, model->GetHeader().wordPenalty);
  std::vector<fst::StateId> states;
  const Ref<fst::FSTFlat> network = Minimize(grammar, *compiled, states);
  network->SortArcs();
  const Ref<fst::FST> packed = fst::FSTPacked3::FromFST(*network, fst::kPackedFast);
  auto info = MakeExtInfo(grammar, rules, names, states, *packed);

  // The model and the texts are moved away here, so whatever reads them has to stand above.
  const auto context = NewRef<SimpleFstContext>(std::move(model), std::move(grammar.texts));
  context->SetHmmDict(std::move(dictionary));
  context->SetFst(packed);
  context->SetExtInfo(std::move(info));
  // The mapping goes before the user ids. A grammar with texts may have neither, and then no table
  // is set.
  auto& ids = grammar.idMapping ? grammar.idMapping : grammar.userIds;
  if (ids) context->SetIdTable(std::move(*ids));
  return context;
}

}  // namespace tessal
