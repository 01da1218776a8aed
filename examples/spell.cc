// Finds out what was said by spelling: each phone counts as a letter.
//
//     spell MODEL WORDS STRINGS RECORDINGS
//
// STRINGS has a phrase a line, of the words in WORDS. Tells for how many recordings of the list the
// phrase that was said is among the best three. The model was trained for words, not for letters.
#include <algorithm>
#include <cstdio>
#include <exception>
#include <memory>
#include <stdexcept>

#include "examples/engine.h"
#include "tessal/result/spelled_letters_result.h"
#include "tessal/search/matcher/cb_matcher_context.h"
#include "tessal/search/spelling/segment_score_dp.h"
#include "tessal/search/spelling/spelled_letters_result_builder.h"
#include "tessal/treectx/spelling/spell_tree_search.h"

namespace {

using tessal::Ref;

// Only letters are heard, and nothing else is known of them.
class LetterSearches final : public tessal::ISearchServices {
 public:
  std::unique_ptr<tessal::IDecoder> CreateDecoder(const tessal::DecoderSetup& setup) override {
    return std::make_unique<tessal::SegmentScoreDP>(setup);
  }
  std::unique_ptr<tessal::IResultBuilder> CreateResultBuilder(std::uint32_t,
                                                              tessal::ResultType) override {
    return std::make_unique<tessal::SpelledLettersResultBuilder>();
  }
  std::unique_ptr<tessal::ISecondPassBuilder> CreateSecondPassBuilder(std::uint32_t) override {
    return nullptr;
  }
  std::unique_ptr<tessal::IHypothesisTransform> CreateHypInfo(tessal::ICtx&) override {
    return nullptr;
  }
  std::unique_ptr<tessal::IPhoneLoop> CreatePhoneLoop(const tessal::DecoderSetup&) override {
    return nullptr;
  }
  std::unique_ptr<tessal::IStatePrefetcher> CreatePrefetcher(tessal::ScoreSource&) override {
    return nullptr;
  }
  Ref<tessal::ICtx> CreateAlignmentContext(Ref<tessal::AcMod>,
                                           const tessal::NBestHypothesis&) override {
    return nullptr;
  }
};

// How words are written in phones; the first way counts.
class Speller {
 public:
  explicit Speller(const std::string& path) : words_(ReadPronunciations(path)) {}

  std::string Spell(const std::vector<std::string>& words) const {
    std::string phones;
    for (const std::string& word : words) {
      const auto known = words_.find(word);
      if (known == words_.end()) throw std::runtime_error("unknown word: " + word);
      phones += known->second.front();
    }
    return phones;
  }
  // The phones of the model that stand in some word.
  std::vector<tessal::PhoneId> FindLetters(const tessal::AcMod& model) const {
    std::string used;
    for (const auto& [word, ways] : words_) {
      for (const std::string& way : ways) used += way;
    }
    const tessal::AcModPhonemeSet& phones = model.BorrowPhonemeSet();
    std::vector<tessal::PhoneId> letters;
    for (tessal::PhoneId phone = 1; phone < phones.nbrSymbols; ++phone) {
      const std::string_view name = phones.NameOf(phone);
      if (name.size() == 1 && used.find(name) != std::string::npos) letters.push_back(phone);
    }
    return letters;
  }

 private:
  Pronunciations words_;
};

Ref<tessal::SpellTree> MakeTree(const Speller& speller, const std::string& path) {
  std::vector<std::string> names;
  for (const std::string& line : ReadLines(path)) {
    names.push_back(speller.Spell(SplitIntoWords(line)));
  }
  const auto tree = tessal::NewRef<tessal::SpellTree>(0u);
  tree->AddStrings(std::vector<std::string_view>(names.begin(), names.end()), {});
  return tree;
}

void Run(char** argv) {
  const Speller speller(argv[2]);
  LetterSearches searches;
  Engine engine(argv[1], searches, [&](const Ref<tessal::AcMod>& model) {
    const auto letters =
        tessal::NewRef<tessal::CbMatcherContext>(model, speller.FindLetters(*model));
    letters->Config().SetParam(tessal::kLetterPenalty, 50);  // phones are shorter than letters
    return letters;
  });
  tessal::SpellTreeSearch names;
  names.SetSpellTree(MakeTree(speller, argv[3]));
  std::size_t nbrFound = 0;
  const auto count = [&](const Transcript& transcript, const Engine::Heard& heard) {
    const std::string said = speller.Spell(transcript.words);
    names.Reset();
    for (const Ref<tessal::IResult>& result : heard.results) {
      const auto* const letters = result->As<tessal::SpelledLettersResult>();
      names.AddSpelledLetters(letters->BorrowSegments(), letters->GetScale());
    }
    const auto best = names.FetchResults(false, true, 3);
    nbrFound += std::ranges::any_of(best, [&](const auto& name) { return name.text == said; });
  };
  const Engine::Total total = engine.RecogniseList(argv[4], count);
  std::printf("%zu recordings, %zu among the best three: %.2f %% right\n", total.nbrRecordings,
              nbrFound,
              100.0 * static_cast<double>(nbrFound) / static_cast<double>(total.nbrRecordings));
  std::printf("%.4f seconds of one core for each second of audio\n",
              total.cpuSeconds / total.seconds);
  if (!total.failures.empty()) throw std::runtime_error(total.failures);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 5) {
    std::fprintf(stderr, "usage: spell MODEL WORDS STRINGS RECORDINGS\n");
    return 1;
  }
  try {
    Run(argv);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "spell: %s\n", error.what());
    return 1;
  }
  return 0;
}
