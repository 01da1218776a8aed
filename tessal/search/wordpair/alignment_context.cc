/*
 * Writes a recognized sentence as a grammar with a single path, so that a search over it can only
 * decide when each part was said. Words are added in order, each leading to the next, with pauses
 * in the gaps and a closing one that leads nowhere.
 */
#include "tessal/search/wordpair/alignment_context.h"

#include <memory_resource>
#include <utility>

#include "tessal/context/fst_context.h"
#include "tessal/distance/scoring/score_source.h"
#include "tessal/platform/error.h"
#include "tessal/result/result.h"

namespace tessal {

Ref<WordPairContext> MakeAlignmentContext(Ref<AcMod> model, const NBestHypothesis& hypothesis) {
  const PhoneticTree& tree = model->BorrowPhoneticTree();
  const PhoneId pause = tree.pausePhone;
  std::pmr::vector<UnitId> pauseUnits;
  tree.MapPhonesToUnitsInContext({&pause, 1}, tree.anyPhone, tree.anyPhone, kStartsWord | kEndsWord,
                                 pauseUnits, nullptr);
  const AcModHeader& header = model->GetHeader();
  // A pause needs some unit, even if the tree gives none.
  if (pauseUnits.empty()) pauseUnits.push_back(static_cast<UnitId>(header.silenceState));

  const auto context = NewRef<WordPairContext>(std::move(model), 1u);
  const auto add = [&](std::uint32_t id, std::uint32_t flags, std::vector<UnitId> units) {
    WordPairContext::Word word{id, flags, 0, {std::move(units)}, {}};
    if ((flags & WordPairContext::kEndsUtterance) == 0) {
      // This word will get the index size(), so its follower is the one added next. That is why
      // something must always come last: the closing pause.
      word.followers.push_back(static_cast<std::uint32_t>(context->words().size()) + 1);
    }
    context->AddWord(std::move(word));
  };
  const auto addPause = [&](std::uint32_t flags) {
    add(kNoLabel, flags, {pauseUnits.begin(), pauseUnits.end()});
  };
  std::uint32_t lastEnd = 0;
  for (const NBestItem& item : hypothesis.items) {
    // Skipped words leave lastEnd alone, so their time looks like a gap and can get a pause.
    if (item.kind != ItemKind::Word || item.states.empty()) continue;
    for (const std::uint16_t state : item.states) {
      if (StateIndex(state) >= header.NbrStates()) {
        throw ArgError("hypothesis : It has states that the acoustic model hasn't");
      }
    }
    if (item.beginFrame > lastEnd) {
      addPause(context->words().empty() ? WordPairContext::kBeginsUtterance : 0);
    }
    add(item.label, WordPairContext::kIsShown, item.states);
    lastEnd = item.endFrame;
  }
  addPause(WordPairContext::kEndsUtterance);
  context->Config().SetParam(ZR_CTX_PRIVPARAM_ALIGNMENT, 1);
  context->Config().SetParam(ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(ResultType::Tag));
  return context;
}

}  // namespace tessal
