#include "tessal/testing/phrases.h"

#include <algorithm>
#include <ostream>
#include <stdexcept>

#include "tessal/context/grammarinfo/ext_info_interfaces.h"
#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/platform/error.h"

namespace tessal::testing {
namespace {

class PhraseWalk {
 public:
  PhraseWalk(ICtx& ctx, std::size_t maxLength, std::size_t maxPhrases)
      : ctx_(ctx),
        grammar_(*ctx.QueryInterface<ICtxFst>()),
        fst_(grammar_.FetchSearchFst()),
        maxLength_(maxLength),
        maxPhrases_(maxPhrases) {}

  std::set<Phrase> Run() {
    const fst::StateId initial = fst_->GetInitialStateId();
    if (initial != fst::kNoState) Visit(initial, 0);
    return std::move(phrases_);
  }

 private:
  void Visit(fst::StateId id, std::size_t length) {
    const fst::FSTState state = fst_->FetchState(id, fst::kQueryAny);
    if (!state || length > maxLength_) return;
    if (state.IsFinal() && state.finalWeight() != fst::kWeightBlocked) {
      Phrase phrase = path_;
      phrase.weight += state.finalWeight();
      phrases_.insert(std::move(phrase));
      if (phrases_.size() > maxPhrases_) throw std::runtime_error("too many phrases");
    }
    for (const fst::FSTArc& arc : state.Arcs()) {
      const bool isPause = arc.input == 0 && arc.output == 0 && arc.target == id;
      if (isPause || arc.input == fst::kLabelNoInput || arc.weight == fst::kWeightBlocked) continue;
      const Phrase before = path_;
      if (!arc.IsEpsilon()) {
        const HMMDict& dictionary = *grammar_.BorrowHmmDict();
        if (arc.input >= dictionary.size()) throw DataError("unit without dictionary entry");
        const auto units = dictionary[arc.input].units();
        path_.units.insert(path_.units.end(), units.begin(), units.end());
      }
      if (fst::IsWordLabel(arc.output)) AddWord(arc.output);
      path_.weight += arc.weight;
      Visit(arc.target, length + 1);
      path_ = before;
    }
  }

  // The end of a tag tells which one was entered.
  void AddWord(fst::Label label) {
    const std::string name = label == fst::kLabelAnyTag ? kAnyTag : NameOf(label);
    if (name.starts_with('<')) std::ranges::replace(path_.words, kAnyTag, name);
    path_.words.push_back(name);
  }

  std::string NameOf(fst::Label label) {
    if ((label & fst::kLabelTagBit) == 0) {
      return ctx_.FetchString(label).value_or("-") + IdText(ctx_.GetUserId(label));
    }
    const IExtInfoLookup* const lookup = grammar_.BorrowExtInfoLookup();
    if (lookup == nullptr) return "<?>";
    const auto tag = lookup->LookupTag(std::nullopt, label);
    const auto name = tag.name ? tag.name : lookup->LookupRule(label).rule;
    return "<" + std::string(name.value_or("?")) + ">" + IdText(tag.userId);
  }
  static std::string IdText(const CtxUserId& id) {
    if (id == CtxUserId{}) return "";
    return "=" + std::to_string(id.high) + ":" + std::to_string(id.low);
  }

  const std::string kAnyTag = "<any>";

  ICtx& ctx_;
  ICtxFst& grammar_;
  SearchFst fst_;
  std::size_t maxLength_;
  std::size_t maxPhrases_;
  Phrase path_;
  std::set<Phrase> phrases_;
};

}  // namespace

std::set<Phrase> PhrasesOf(ICtx& ctx, std::size_t maxLength, std::size_t maxPhrases) {
  return PhraseWalk(ctx, maxLength, maxPhrases).Run();
}

std::ostream& operator<<(std::ostream& to, const Phrase& phrase) {
  for (const std::string& word : phrase.words) to << word << ' ';
  to << '(';
  for (const std::uint16_t unit : phrase.units) to << ' ' << unit;
  return to << " ) " << phrase.weight;
}

}  // namespace tessal::testing
