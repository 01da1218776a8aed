// Lists of phrases are heard as an exact search hears each of their phrases alone, at every level,
// however they were edited.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory_resource>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "tessal/context/list/list_context.h"
#include "tessal/fst/views/branch_penalty.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/decoder_setup.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/reference_search.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using testing::GrammarData;
using testing::LetterModel;
using testing::MatrixScores;

constexpr fst::Weight kWordPenalty = 30;

// A word with its pronunciations, or without any a tag. An empty one needs not be said.
struct Element {
  std::string text;
  std::uint32_t id;
  std::vector<std::string> pronunciations;

  // No pronunciation at all makes a tag; one that is empty makes a word that can be skipped.
  bool IsTag() const { return pronunciations.empty(); }
  // This text stands for the element wherever phrases are compared or looked up: "p=0 " for a
  // word, "<who>=3 " for a tag. Pronunciations are not in it, so words with the same text and id
  // must have the same ones.
  std::string ToString() const {
    return (IsTag() ? "<" + text + ">" : text) + "=" + std::to_string(id) + " ";
  }
  friend bool operator<(const Element& a, const Element& b) { return a.ToString() < b.ToString(); }
};
using Phrase = std::vector<Element>;

std::string ToString(const Phrase& phrase) {
  std::string text;
  for (const Element& element : phrase) text += element.ToString();
  return text;
}

// The plain counterpart of the list: a set of phrases, each of which gets a grammar of its own and
// an exact search. Only the branch penalties look at the other phrases, since they depend on how
// many ways there are to go on.
class PlainList {
 public:
  explicit PlainList(bool hasBranchPenalties) : hasBranchPenalties_(hasBranchPenalties) {}

  // By their texts: what each phrase costs in this sound.
  std::map<std::string, std::int64_t> FindCosts(const MatrixScores::Matrix& sound) const {
    std::map<std::string, std::int64_t> costs;
    for (const Phrase& phrase : phrases) costs[ToString(phrase)] = CostOf(phrase, sound);
    return costs;
  }

  std::set<Phrase> phrases;

 private:
  std::int64_t CostOf(const Phrase& phrase, const MatrixScores::Matrix& sound) const {
    GrammarData data;
    // Every state between two elements, and the first and last one, gets a loop with the pause, so
    // silence may last there for any time without a penalty.
    const fst::Label pause = data.Spell("#")[0];
    const auto addState = [&](fst::StateId state, std::uint32_t flags) {
      data.fst.AddState(state, flags);
      data.fst.AddArc(state, {state, pause, 0, 0});
    };
    // Elements take the states from 0 up to the length of the phrase, so those within words begin
    // far above them.
    fst::StateId next = 1000;  // within words
    for (fst::StateId at = 0; at != phrase.size(); ++at) {
      addState(at, fst::FSTFlagStateIsTagged);
      // A tag is passed without a sound and without a penalty.
      if (phrase[at].IsTag()) data.AddEpsilon(at, at + 1);
      const fst::Weight choice = PenaltyBehind(phrase, at);
      for (const std::string& sounds : phrase[at].pronunciations) {
        if (sounds.empty()) {
          // Skipping a word costs the choice of it, but no word penalty.
          data.fst.AddArc(at, {at + 1, fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, choice});
          continue;
        }
        fst::StateId from = at;
        // With branch penalties the fixed word penalty is not charged: the number of choices takes
        // its place.
        fst::Weight weight = choice + (hasBranchPenalties_ ? 0 : kWordPenalty);
        const auto entries = data.Spell(sounds);
        for (std::size_t i = 0; i != entries.size(); ++i) {
          // The last sound leads to the state of the next element; those before it lead to new
          // states, which get no pause loop.
          const fst::StateId to = i + 1 == entries.size() ? at + 1 : next++;
          data.fst.AddArc(from, {to, entries[i], fst::FST_LABEL_EPSILON, weight});
          from = to;
          // The penalty stands on the first arc only, so that it counts once for a word, however
          // many sounds there are.
          weight = 0;
        }
      }
    }
    addState(static_cast<fst::StateId>(phrase.size()), fst::FSTFlagStateIsFinal);
    data.fst.SetInitialState(0);
    const std::int64_t cost = testing::FindBestPath(*data.fst.Finish(), *data.dict, sound).cost;
    // Ending is a choice too where other phrases go on from here, and its penalty is not in the
    // grammar.
    return cost + PenaltyBehind(phrase, phrase.size());
  }

  // The first elements of a phrase. Whatever the id of a tag is, there are the same words to choose
  // from until it ends.
  static std::string BeginningOf(Phrase phrase, std::size_t length) {
    phrase.resize(length);
    const auto isTag = [](const Element& element) { return element.IsTag(); };
    // Exactly one tag means that it has begun and not ended. "<who>=3 p=0 " and "<who>=1 p=0 "
    // both become "<who>=0 p=0 " and share their choices; once the second tag is in, the ids keep
    // them apart.
    if (std::ranges::count_if(phrase, isTag) == 1) std::ranges::find_if(phrase, isTag)->id = 0;
    return ToString(phrase);
  }

  // To go on with a word, or to end.
  fst::Weight PenaltyBehind(const Phrase& phrase, std::size_t length) const {
    if (!hasBranchPenalties_) return 0;
    // Texts in a set, so that phrases which go on alike count once. With the phrases p, p q, p r
    // and p r s, there are three choices behind p: to end, q and r.
    std::set<std::string> choices;
    for (const Phrase& other : phrases) {
      if (other.size() < length || BeginningOf(other, length) != BeginningOf(phrase, length)) {
        continue;
      }
      if (other.size() == length)
        choices.insert("");
      else if (!other[length].IsTag())
        choices.insert(other[length].ToString());
    }
    // Nothing is left to choose where only tags follow.
    return choices.empty() ? 0
                           : static_cast<fst::Weight>(fst::FSTBranchPenalty::Penalty(
                                 static_cast<std::uint32_t>(choices.size())));
  }

  bool hasBranchPenalties_;
};

// Hands the phrase to `use` in the form that the list takes, while the transcriptions it is made
// from are still alive. Adding and removing both come through here, so they describe a phrase in
// the same way.
template <class Use>
void WithEntries(const Phrase& phrase, const Use& use) {
  std::vector<std::vector<TranscriptionItem>> items(phrase.size());
  std::vector<ListCtxEntry> entries;
  for (std::size_t i = 0; i != phrase.size(); ++i) {
    for (const std::string& sounds : phrase[i].pronunciations) {
      // An empty pronunciation goes in as an empty sequence of phones instead of a text.
      const auto type = sounds.empty() ? TranscriptionType::Phones : TranscriptionType::Text;
      items[i].push_back({type, sounds, {}});
    }
    entries.push_back({phrase[i].text,
                       {0, phrase[i].id},
                       items[i],
                       phrase[i].IsTag() ? ListCtxEntry::Tag : ListCtxEntry::Word});
  }
  use(entries);
}

// The phrase that is heard, and what it costs.
std::pair<std::string, std::int64_t> Hear(ListContext& list, const MatrixScores::Matrix& sound) {
  MatrixScores scores(sound);
  SearchFactory factory;
  const auto search =
      factory.CreateDecoder(testing::SetupFor(Ref<ICtx>(static_cast<ICtx*>(&list)), scores));
  testing::Decode(*search, scores);
  const Ref<IResult> result =
      factory.CreateResultBuilder(list.GetKind(), ResultType::NBest)->Build(*search, 1, kNoFrame);
  NBestResult& nBest = *result->As<NBestResult>();
  // The name fits no phrase, so the lookup of the caller fails if nothing was heard.
  if (nBest.GetNbrHypotheses() == 0) return {"nothing", 0};
  nBest.TransformHypotheses(*factory.CreateHypInfo(list));
  const NBestHypothesis& best = nBest.BorrowHypothesis(0);
  Phrase phrase;
  for (const NBestItem& item : best.items) {
    // Built in the form of the phrases that were put in, so that its text can be found among their
    // costs.
    phrase.push_back({item.text.value_or("?"), item.userId.low, {}});
    // Any pronunciation will do: it only keeps ToString() from writing the word as a tag.
    if (item.kind == ItemKind::Word) phrase.back().pronunciations.push_back("");
  }
  return {ToString(phrase), std::int64_t{best.score} + best.lmScore};
}

// Writes the list out, reads it into a new context and commits that one at the given level. The
// list itself keeps its level and can be edited further in later rounds.
Ref<ListContext> CopyAt(ListContext& list, ParamValue level) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  MemoryOutputStream out;
  BlockStreamWriter writer(out, memory);
  list.Archive(writer);
  writer.Close();
  CtxFactory factory;
  AddListContext(factory);
  const Ref<ICtx> copy = factory.Create(
      BlockStreamReader(OpenMemoryReader(out.bytes(), memory), memory), LetterModel());
  copy->Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, level);
  copy->QueryInterface<IListCtx>()->Commit();
  return Ref<ListContext>(static_cast<ListContext*>(copy.get()));
}

// Edits a random list and a PlainList in the same way, then compares what is heard with the
// cheapest of the plain phrases. All choices come from one generator, so a seed stands for one
// fixed course of edits and sounds.
void CheckList(std::uint32_t seed) {
  std::mt19937 random(testing::Seed(seed));
  const auto below = [&](std::size_t limit) { return random() % limit; };
  const bool hasBranchPenalties = below(2) == 0;
  PlainList plain(hasBranchPenalties);
  const auto list = NewRef<ListContext>(LetterModel(), ListIds::Both, 32u);
  IConfig& config = list->Config();
  config.SetParam(ZR_LISTCTX_PARAM_WORDPENALTY, kWordPenalty);
  if (hasBranchPenalties) {
    config.SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, ZR_FSTCTX_WORDSCORE_MODE_BRANCHPENALTY);
    config.SetParam(kLmFactor, 100);
  }

  std::vector<Element> words;
  // Words p to u with ids 0 to 5, each with one or two pronunciations of one or two letters from a
  // to d. The last three can also be skipped.
  for (std::uint32_t i = 0; i != 6; ++i) {
    Element& word = words.emplace_back(Element{std::string(1, static_cast<char>('p' + i)), i, {}});
    for (std::size_t n = 1 + below(2); n != 0; --n) {
      std::string& sounds = word.pronunciations.emplace_back();
      for (std::size_t k = 1 + below(2); k != 0; --k) sounds += static_cast<char>('a' + below(4));
    }
    if (i >= 3) word.pronunciations.push_back("");
  }
  for (int round = 0; round != 6; ++round) {
    for (int edit = 0; edit != 4; ++edit) {
      // Edits are mostly additions, and nothing is removed until there are more than three
      // phrases, so the list never runs empty.
      if (plain.phrases.size() > 3 && below(3) == 0) {
        const auto phrase = std::next(plain.phrases.begin(),
                                      static_cast<std::ptrdiff_t>(below(plain.phrases.size())));
        WithEntries(*phrase, [&](const auto& entries) {
          const auto kWhole = fst::FSTIncrementalMinimization::Match::Whole;
          // Exactly one must go: a phrase that was added twice counts once in the list, as it does
          // in the set.
          EXPECT_EQ(list->RemoveEntries(entries, kWhole), 1u);
        });
        plain.phrases.erase(phrase);
        continue;
      }
      Phrase phrase;
      for (std::size_t n = 1 + below(3); n != 0; --n) phrase.push_back(words[below(6)]);
      // One of the first three words, which can't be skipped, takes a random place.
      phrase[below(phrase.size())] = words[below(3)];  // silence is no phrase
      if (below(2) == 0) {
        const Element tag{
            below(3) == 0 ? "where" : "who", static_cast<std::uint32_t>(below(4)), {}};
        // The first tag goes in front of some word and the second behind the last, so there is at
        // least one word between them: p q may become p <who> q <who>.
        phrase.insert(phrase.begin() + static_cast<std::ptrdiff_t>(below(phrase.size())), tag);
        phrase.push_back(tag);
      }
      WithEntries(phrase,
                  [&](const auto& entries) { EXPECT_TRUE(list->AddEntries(entries).complete); });
      plain.phrases.insert(phrase);
    }
    list->Commit();

    MatrixScores::Matrix sound;
    for (std::size_t frame = 4 + below(8); frame != 0; --frame) {
      // Units that are no letters cost 300, more than any letter, whose scores stay below 200.
      auto& row = sound.emplace_back(LetterModel()->GetHeader().NbrStates(), Score{300});
      for (const char letter : std::string("#abcd")) {
        row[testing::UnitOf(letter)] = static_cast<Score>(below(200));
      }
    }
    const auto costs = plain.FindCosts(sound);
    std::int64_t best = testing::kNoWay;
    for (const auto& [text, cost] : costs) best = std::min(best, cost);
    for (ParamValue level = 0; level != 4; ++level) {
      // The list itself is heard at level 0, and copies of it at levels 1 to 3.
      const Ref<ListContext> judged = level == 0 ? list : CopyAt(*list, level);
      // Both kinds of search space must come to the same result.
      for (const std::uint32_t space : {FSTSEARCH_DEFAULT, FSTSEARCH_HASH}) {
        judged->Config().SetParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, space);
        const auto [text, cost] = Hear(*judged, sound);
        // Phrases may tie, so no fixed winner is asked for: the cost must be the lowest, and the
        // phrase that was heard must be in the list and have that cost when it is searched alone.
        EXPECT_EQ(cost, best) << level << ' ' << text;
        const auto heard = costs.find(text);
        // The next check reads through the iterator, so the test of this seed has to end here if
        // there is none.
        ASSERT_NE(heard, costs.end()) << level << ' ' << text;
        EXPECT_EQ(heard->second, best) << level << ' ' << text;
      }
    }
  }
}

TEST(PhraseListTest, IsHeardLikeItsPhrasesOneByOne) {
  // The first seed that fails ends the run, and the trace names it.
  for (std::uint32_t seed = 0; seed != 60 && !::testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    CheckList(seed);
  }
}

}  // namespace
}  // namespace tessal
