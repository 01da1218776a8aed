// What searches are compared on: phrases that somebody says in noise, and grammars for them.
#pragma once

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <cstdint>
#include <map>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "examples/word_errors.h"
#include "plain_search.h"
#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/fst/fst_decoder.h"
#include "tessal/search/fst/fst_result_builder.h"
#include "tessal/testing/decoder_setup.h"
#include "tessal/testing/fst_workloads.h"
#include "tessal/testing/matrix_scores.h"

namespace tessal {

using testing::MatrixScores;

// Makes up noisy speech and the grammars to hear it with, and measures searches on both.
// MakeWorkload has MakeGrammar build the phrases and two grammars, then draws utterances from the
// phrases and lets Say turn them into tables of scores. WorkloadOf keeps the outcome under the
// name of the task, so benchmarks of one task hear the same sound. Search and Plain pass Measure a
// function that hears one utterance; Measure runs it over the utterances and makes the counters.
// The grammars of a kept workload are shared, and Search changes a setting of theirs before it
// measures.
constexpr std::uint32_t kFrameMs = 10;
// What a grammar has unless somebody changes it.
constexpr std::int32_t kBeam = 2500;
constexpr std::size_t kMaxActive = 10000;
constexpr std::uint32_t kUnitsPerPhone = 3;
// The 26 letters have the indices 0 to 25, and the pause behind them has 26.
constexpr std::uint16_t kNbrPhones = 27;
// Say takes a character minus 'a' as the phone, so this one gives 26, where "#" itself would give
// a negative number.
constexpr char kPause[] = {'z' + 1, 0};  // "#" comes behind the letters

// What is said, and how it sounds.
struct Utterance {
  // Without pauses, because errors are counted against these.
  std::vector<std::string> words;
  // A row for each frame and a column for each state. The lower a score, the better it fits.
  MatrixScores::Matrix scores;
};

struct Task {
  // Also the key in WorkloadOf: two tasks with one name would share the workload of the first.
  const char* name;
  std::uint32_t nbrPhrases;
  std::uint32_t nbrWords;  // of a phrase
  // The grammar then repeats its phrases, and an utterance is eight of them instead of one.
  bool isLoop;
  std::uint32_t noise;  // so strong that no search hears all words
  std::uint32_t nbrUtterances;
  bool hasPauses = false;  // round all words
};
constexpr Task kCommands{"commands", 50, 2, false, 600, 400};
constexpr Task kNames{"names", 20000, 2, false, 400, 20};
constexpr Task kLoop{"loop", 5000, 1, true, 260, 20};

struct Workload {
  Ref<AcMod> model;
  Ref<SimpleFstContext> grammar;
  Ref<SimpleFstContext> uncompiled;
  // Kept so that a search with another kind of grammar can build its own from the same phrases.
  authoring::GrammarSpec spec;
  std::vector<std::vector<std::string>> phrases;
  std::vector<Utterance> utterances;
  // Of all utterances together. It stays 0 if only MakeGrammar was called.
  std::uint32_t nbrFrames = 0;
};

// Letters are phones. Each has three units of its own for each of the first `nbrQuestions` bits of
// the letter before it.
inline Ref<AcMod> MakeModel(std::uint32_t nbrQuestions, const authoring::RandomMixtures& mixtures,
                            authoring::ModelSpec spec) {
  spec.phones.clear();
  for (char letter = 'a'; letter <= 'z'; ++letter) spec.phones.emplace_back(1, letter);
  spec.phones.emplace_back("#");
  spec.AddWakeUpSymbols();  // its phone sounds like a pause
  mixtures.FillIn(spec);

  std::vector<PhoneticTreeNode> nodes;
  // Units count from 1, in the order in which leaves are made. With no questions unit u of phone p
  // is therefore 1 + 3p + u, which Say relies on.
  std::uint16_t nbrUnits = 1;
  // Appends a full binary tree that asks the questions from `question` on, and has a new unit in
  // each leaf. With three questions that is 7 questions and 8 leaves.
  const auto addTree = [&](const auto& self, std::uint16_t question) -> void {
    if (question == nbrQuestions) {
      nodes.push_back({-128, 0, nbrUnits++, 1, 0});
      return;
    }
    // An index and not a reference, because the calls below make the vector grow and may move its
    // nodes.
    const std::size_t at = nodes.size();
    nodes.push_back({-1, 0, question, 1, 0});
    self(self, question + 1);
    // The subtree for "no" stands right behind its question and the one for "yes" behind that.
    // `yes` is the distance from the question: with three questions the first subtree has 7 nodes,
    // so it is 8 at the root.
    nodes[at].yes = static_cast<std::uint16_t>(nodes.size() - at);
    self(self, question + 1);
  };
  std::vector<std::uint32_t> roots;
  // The trees of a phone stand side by side, one for each of its units.
  for (std::uint32_t i = 0; i < kNbrPhones * kUnitsPerPhone; ++i) {
    roots.push_back(static_cast<std::uint32_t>(nodes.size()));
    addTree(addTree, 0);
  }
  // One phone more gets the trees of the pause. The vector grows with each step, so the same
  // expression moves on: from 81 roots it copies those at 78, 79 and 80.
  for (std::uint32_t i = 0; i < kUnitsPerPhone; ++i) {
    roots.push_back(roots[roots.size() - kUnitsPerPhone]);
  }
  const std::vector<std::uint8_t> trees(kNbrPhones + 1, kUnitsPerPhone);
  // A row for each phone and a column for each question. The two rows and two columns beyond those
  // filled below stay 0.
  std::vector<std::uint8_t> answers((kNbrPhones + 2) * (nbrQuestions + 2));
  for (std::uint32_t phone = 0; phone < kNbrPhones; ++phone) {
    for (std::uint32_t i = 0; i < nbrQuestions; ++i) {
      // Bit i of the phone answers question i: "f" is phone 5, binary 101, so it says yes to
      // questions 0 and 2 and no to 1.
      answers[phone * (nbrQuestions + 2) + i] = phone >> i & 1;
    }
  }
  PhoneticTree& tree = spec.tree.emplace();
  tree.nbrPhones = tree.pausePhone = kNbrPhones - 1;
  tree.anyPhone = kNbrPhones + 1;
  tree.nbrQuestions = static_cast<std::uint16_t>(nbrQuestions + 2);
  tree.nbrRootsPerPhone = kUnitsPerPhone;
  tree.treesPerPhone = trees;
  tree.answers = answers;
  tree.roots = roots;
  tree.nodes = nodes;
  return authoring::LoadModel(spec);
}

// For scores from tables, the mixtures don't matter.
inline Ref<AcMod> MakeModel() {
  authoring::ModelSpec spec;
  const authoring::RandomMixtures mixtures(1, kNbrPhones * kUnitsPerPhone, 1, spec.featureDim);
  // Without questions a unit doesn't depend on the letter before it, so Say can work out the state
  // from the letter alone.
  return MakeModel(0, mixtures, spec);
}

// Two to four frames to a unit, in noise.
inline MatrixScores::Matrix Say(const std::vector<std::string>& words, std::uint32_t nbrStates,
                                std::uint32_t noise, std::mt19937& random) {
  MatrixScores::Matrix scores;
  for (const std::string& word : words) {
    for (const char letter : word) {
      for (std::uint32_t unit = 0; unit < kUnitsPerPhone; ++unit) {
        // The middle unit of "c" is 1 + 2 * 3 + 1 = 8.
        const std::uint32_t said =
            1 + static_cast<std::uint32_t>(letter - 'a') * kUnitsPerPhone + unit;
        for (std::uint32_t frame = 2 + random() % 3; frame > 0; --frame) {
          std::vector<Score>& row = scores.emplace_back();
          // `noise` must not be 0, as it divides. With 260 two draws add up to 0 to 518, so the
          // 150 more for a wrong state are often drowned in a single frame, and only several
          // frames together tell.
          for (std::uint32_t state = 0; state < nbrStates; ++state) {
            // The sum of two has a peak in its middle.
            row.push_back(static_cast<Score>(random() % noise + random() % noise +
                                             (state == said ? 0 : 150)));
          }
        }
      }
    }
  }
  return scores;
}

// Phrases and a grammar for them, whose network is compiled.
inline Workload MakeGrammar(const Task& task, Ref<AcMod> model) {
  std::mt19937 random(1);
  // Phrases of several words share at most 4000 words, so with 20000 names each word begins five
  // of them. Phrases of one word ask for as many words as there are phrases.
  const std::vector<std::string> texts =
      fst::LexiconWords(task.nbrWords == 1 ? task.nbrPhrases : std::min(task.nbrPhrases, 4000u));
  Workload made;
  authoring::GrammarSpec& spec = made.spec;
  // A word is its own pronunciation, since letters are phones.
  for (const std::string& text : texts) spec.words.push_back({text, {text}});
  for (std::uint32_t i = 0; i < task.nbrPhrases; ++i) {
    std::vector<std::string>& phrase = made.phrases.emplace_back(1, texts[i % texts.size()]);
    while (phrase.size() < task.nbrWords) phrase.push_back(texts[random() % texts.size()]);
    std::string& text = spec.phrases.emplace_back();
    for (const std::string& word : phrase) text += (text.empty() ? "" : " ") + word;
  }
  spec.isLoop = task.isLoop;
  made.model = std::move(model);
  made.grammar = authoring::MakeGrammar(made.model, spec);
  // Built a second time from the same spec, because the network of the first is replaced below.
  made.uncompiled = authoring::MakeGrammar(made.model, spec);
  for (const auto& grammar : {made.grammar, made.uncompiled}) {
    grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
  }
  const Ref<fst::FSTFlat> network = fst::FSTFlat::FromFST(*made.grammar->FetchSearchFst());
  made.grammar->SetFst(network);
  return made;
}

inline Workload MakeWorkload(const Task& task) {
  Workload made = MakeGrammar(task, MakeModel());
  // The fixed seed gives the same utterances in each run, so figures can be compared.
  std::mt19937 random(1);
  for (std::uint32_t i = 0; i < task.nbrUtterances; ++i) {
    Utterance& utterance = made.utterances.emplace_back();
    for (std::uint32_t n = task.isLoop ? 8 : 1; n > 0; --n) {
      const std::vector<std::string>& phrase = made.phrases[random() % made.phrases.size()];
      utterance.words.insert(utterance.words.end(), phrase.begin(), phrase.end());
    }
    // What sounds is kept apart from what counts as a word, since pauses are heard but aren't
    // words.
    std::vector<std::string> said;
    for (const std::string& word : utterance.words)
      said.push_back(task.hasPauses ? kPause + word : word);
    // Each word brings the pause before it, so just the end lacks one: two words get three pauses.
    if (task.hasPauses) said.emplace_back(kPause);
    utterance.scores = Say(said, made.model->GetHeader().NbrStates(), task.noise, random);
    made.nbrFrames += static_cast<std::uint32_t>(utterance.scores.size());
  }
  return made;
}

inline const Workload& WorkloadOf(const Task& task) {
  // Adding to a map doesn't move its other elements, so references handed out earlier stay valid.
  static std::map<std::string, Workload> workloads;
  const auto found = workloads.find(task.name);
  if (found != workloads.end()) return found->second;
  return workloads.emplace(task.name, MakeWorkload(task)).first->second;
}

// `hear(utterance)` gives the words.
template <class Hear>
void Measure(benchmark::State& state, const Workload& workload, Hear hear) {
  std::size_t nbrWords = 0, nbrErrors = 0;
  for (auto _ : state) {
    // Counted anew in each iteration, so that the share is that of one pass.
    nbrWords = nbrErrors = 0;
    for (const Utterance& utterance : workload.utterances) {
      nbrErrors += CountWordErrors(utterance.words, hear(utterance));
      nbrWords += utterance.words.size();
    }
  }
  using benchmark::Counter;
  const double seconds = workload.nbrFrames * kFrameMs / 1000.0;
  // The inverted rate is time for a second of sound: if a pass over 60 seconds of sound takes 6,
  // it shows 0.1.
  state.counters["s/s"] = Counter(seconds, Counter::kIsIterationInvariantRate | Counter::kInvert);
  state.counters["wrong"] = static_cast<double>(nbrErrors) / static_cast<double>(nbrWords);
}

inline std::vector<std::string> WordsOf(IResult& result, SimpleFstContext& grammar) {
  std::vector<std::string> words;
  const auto* const nBest = result.As<NBestResult>();
  // Nothing heard means no words, and then the words that were said count as errors.
  if (nBest->GetNbrHypotheses() == 0) return words;
  for (const NBestItem& item : nBest->BorrowHypothesis(0).items) {
    // "?" can't equal a word that was said, since those consist of letters, so a label without
    // text counts as an error.
    words.push_back(grammar.FetchString(item.label).value_or("?"));
  }
  return words;
}

// What searches read, made before they are measured.
class SearchInputs {
 public:
  explicit SearchInputs(const Workload& workload) : workload_(workload) {
    scores_.reserve(workload.utterances.size());
    for (const Utterance& utterance : workload.utterances) {
      scores_.emplace_back(utterance.scores, 0);
    }
  }

  // `utterance` is one of the workload.
  MatrixScores& ScoresOf(const Utterance& utterance) {
    // The distance from the first utterance is the index, because the scores were made in the same
    // order. A copy of an utterance would give a meaningless one.
    return scores_[static_cast<std::size_t>(&utterance - workload_.utterances.data())];
  }

 private:
  // Must outlive this object. Those from WorkloadOf last as long as the program.
  const Workload& workload_;
  std::vector<MatrixScores> scores_;
};

inline void Search(benchmark::State& state, const Task& task, std::uint32_t space,
                   bool isCompiled) {
  const Workload& workload = WorkloadOf(task);
  const Ref<SimpleFstContext>& grammar = isCompiled ? workload.grammar : workload.uncompiled;
  // Set in each run, because the grammar is shared and still has what the benchmark before it
  // chose.
  grammar->Config().SetParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, space);
  SearchInputs inputs(workload);
  std::uint64_t nbrSlots = 0;
  // Looks through all free memory: with small grammars that takes 4 % of the time of a search.
  const auto countBytes = [&] {
    state.PauseTiming();
    const auto bytes = static_cast<std::ptrdiff_t>(mallinfo2().uordblks);
    state.ResumeTiming();
    return bytes;
  };
  // The first search may free more than it takes: what was kept of the grammar before it changed.
  std::ptrdiff_t mostBytes = 0;
  Measure(state, workload, [&](const Utterance& utterance) {
    MatrixScores& source = inputs.ScoresOf(utterance);
    const DecoderSetup setup = testing::SetupFor(grammar, source);
    const std::ptrdiff_t before = countBytes();
    FSTDP search(setup);
    testing::Decode(search, source);
    // Taken while the search still exists and before a result is built, so the difference is what
    // the search itself holds.
    mostBytes = std::max(mostBytes, countBytes() - before);
    nbrSlots += search.GetNbrSlotsVisited();
    if (!search.CloseLattice()) return std::vector<std::string>();
    return WordsOf(*FstResultBuilder().Build(search, 1, kNoFrame), *grammar);
  });
  // The slots of all iterations were added up, so a plain rate is right here: 200 million slots in
  // 4 seconds show as 20 ns.
  state.counters["slot"] = benchmark::Counter(
      static_cast<double>(nbrSlots), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
  state.counters["MB"] = static_cast<double>(mostBytes) / 1e6;
}

inline void Plain(benchmark::State& state, const Task& task) {
  const Workload& workload = WorkloadOf(task);
  ICtxFstView& view = *workload.grammar->QueryInterface<ICtxFstView>();
  Measure(state, workload, [&](const Utterance& utterance) {
    const SearchFst network = view.FetchSearchFst();
    // Both limits are given here by hand, and have to stay those of the grammar if the searches
    // are to be compared fairly.
    PlainSearch search(*network, *view.BorrowHmmDict(), kBeam, kMaxActive);
    std::vector<std::string> words;
    for (const fst::Label label : search.Decode(utterance.scores)) {
      words.push_back(workload.grammar->FetchString(label).value_or("?"));
    }
    return words;
  });
}

}  // namespace tessal
