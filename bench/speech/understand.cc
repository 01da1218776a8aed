// Counts what the engine understands when a host does as HOSTS.md says.
//
//     understand MODEL WORDS PHRASES RECORDINGS          commands, or a phone book
//     understand MODEL WORDS NAMES RECORDINGS letters    names that are spelled, as in "A N N"
//
// Prints what was misheard, and in the last line how many recordings were understood, how many of
// these a host would ask for again, and how many others it would take for a phrase.
#include <algorithm>
#include <cstdio>
#include <exception>
#include <memory>
#include <stdexcept>

#include "examples/engine.h"
#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/context/list/list_context.h"
#include "tessal/result/n_best_result.h"
#include "tessal/result/spelled_letters_result.h"
#include "tessal/search/search_factory.h"
#include "tessal/search/spelling/wrapped_lex_tree_context.h"
#include "tessal/treectx/spelling/spell_tree_search.h"

namespace {

using tessal::Ref;

// Recognises a list of recordings with a grammar made from phrases or names, and counts how often
// the answer is what the transcript says. Count chooses a Task; the engine calls its MakeGrammar
// with the model, and the results of each recording then go through Read of the same task, which
// makes an Answer of them. Answers have the form of the input lines, so comparing strings decides
// what is right. Phrases refers to words and lines that Count owns, so these have to live longer
// than the task.
struct Answer {
  std::string text;  // a line of the phrases or names; empty: none
  bool isSure = false;
};

// What may be said, and what results mean then.
class Task {
 public:
  // Count deletes tasks through a pointer to this class.
  virtual ~Task() = default;
  virtual Ref<tessal::ICtx> MakeGrammar(const Ref<tessal::AcMod>& model) = 0;
  virtual Answer Read(tessal::IResult& result) = 0;
};

class Phrases final : public Task {
 public:
  Phrases(const Pronunciations& words, const std::vector<std::string>& lines)
      : words_(words), lines_(lines) {}

  // Behind the first word a tag begins, whose id says which phrase it is.
  Ref<tessal::ICtx> MakeGrammar(const Ref<tessal::AcMod>& model) override {
    const auto list = tessal::NewRef<tessal::ListContext>(model, tessal::ListIds::Spellings, 32u);
    for (std::uint32_t id = 0; id < lines_.size(); ++id) {
      const std::vector<std::string> words = SplitIntoWords(lines_[id]);
      // The id is the index of the line, which Read gets back from the result: the third line has
      // 2.
      const tessal::ListCtxEntry tag{"meant", {0, id}, {}, tessal::ListCtxEntry::Tag};
      std::vector<std::vector<tessal::TranscriptionItem>> ways(words.size());
      std::vector<tessal::ListCtxEntry> phrase;
      for (std::size_t i = 0; i < words.size(); ++i) {
        for (const std::string& way : words_.at(words[i])) {
          ways[i].push_back({tessal::TranscriptionType::Text, way, {}});
        }
        phrase.push_back({words[i], {}, ways[i]});
        if (i == 0) phrase.push_back(tag);
      }
      // The same entry again ends the tag. "call anna now" becomes call, tag, anna, now, tag, so
      // the tag spans what follows the first word.
      phrase.push_back(tag);
      // Stops here, since a phrase that is only partly in the grammar would later look like one
      // that was misheard.
      if (!list->AddEntries(phrase).complete) {
        throw std::runtime_error("the model lacks phones of " + lines_[id]);
      }
    }
    list->Commit();
    return list;
  }

  Answer Read(tessal::IResult& result) override {
    const auto* const sentences = result.As<tessal::NBestResult>();
    // Another kind of result, or one without hypotheses, gives the empty answer, which isn't sure.
    if (sentences == nullptr || sentences->GetNbrHypotheses() == 0) return {};
    const tessal::NBestHypothesis& best = sentences->BorrowHypothesis(0);
    // The whole and each word must be good enough: a sentence with 5000 is still doubted if one of
    // its words has 1900. Items that aren't words, such as tags, don't count.
    const bool isSure = best.conf >= 4500 && std::ranges::all_of(best.items, [](const auto& item) {
                          return item.kind != tessal::ItemKind::Word || item.conf >= 2000;
                        });
    return {lines_.at(sentences->GetTags(0).at(0).userId.low), isSure};
  }

 private:
  const Pronunciations& words_;
  const std::vector<std::string>& lines_;
};

class SpelledNames final : public Task {
 public:
  SpelledNames(const Pronunciations& words, const std::vector<std::string>& lines) : words_(words) {
    std::vector<std::string> names = lines;
    // The tree holds names without blanks, "ANN" for the line "A N N". Read puts the blanks in
    // again.
    for (std::string& name : names) std::erase(name, ' ');
    const auto tree = tessal::NewRef<tessal::SpellTree>(0u);
    tree->AddStrings(std::vector<std::string_view>(names.begin(), names.end()), {});
    names_.SetSpellTree(tree);
  }

  Ref<tessal::ICtx> MakeGrammar(const Ref<tessal::AcMod>& model) override {
    // Any sequence of letters can be heard. Which names exist matters only in Read.
    tessal::authoring::GrammarSpec letters{.words = {}, .phrases = {}, .isLoop = true};
    for (char letter = 'A'; letter <= 'Z'; ++letter) {
      const std::string text(1, letter);
      letters.words.push_back({text, words_.at(text)});
      letters.phrases.push_back(text);
    }
    return tessal::NewRef<tessal::WrappedLexTreeContext>(
        tessal::authoring::MakeLexTree(model, letters));
  }

  Answer Read(tessal::IResult& result) override {
    const auto& letters = *result.As<tessal::SpelledLettersResult>();
    // One search serves all recordings, so the letters of the one before are dropped first.
    names_.Reset();
    names_.AddSpelledLetters(letters.BorrowSegments(), letters.GetScale());
    Answer answer;
    for (const auto& name : names_.FetchResults(false, true, 1)) {
      // Each letter brings a blank and the last blank is taken off, so that the text compares
      // equal to the words of the transcript joined by blanks.
      for (const char letter : *name.text) answer.text += {letter, ' '};
      answer.text.pop_back();
    }
    // `isSure` stays false, so with spelled names every right answer is also counted as doubted,
    // and none as taken.
    return answer;
  }

 private:
  const Pronunciations& words_;
  tessal::SpellTreeSearch names_;
};

void Count(const std::vector<std::string>& arguments) {
  const Pronunciations words = ReadPronunciations(arguments[1]);
  std::vector<std::string> lines = ReadLines(arguments[2]);
  std::unique_ptr<Task> task;
  // The program's name isn't among the arguments, so four mean phrases, and a fifth chooses
  // spelled names by being there.
  if (arguments.size() == 4) {
    task = std::make_unique<Phrases>(words, lines);
  } else {
    task = std::make_unique<SpelledNames>(words, lines);
  }
  tessal::SearchFactory searches;
  Engine engine(arguments[0], searches,
                [&](const auto& model) { return task->MakeGrammar(model); });
  int nbrRight = 0, nbrDoubted = 0, nbrTaken = 0;
  const auto count = [&](const Transcript& transcript, const Engine::Heard& heard) {
    std::string said;
    for (const std::string& word : transcript.words) said += (said.empty() ? "" : " ") + word;
    Answer answer;
    // If a recording has several results, the last decides. Without any the answer stays empty.
    for (const Ref<tessal::IResult>& result : heard.results) answer = task->Read(*result);
    const bool isRight = answer.text == said;
    nbrRight += isRight;
    nbrDoubted += isRight && !answer.isSure;
    // A wrong answer that isn't sure adds to none of the three numbers.
    nbrTaken += !isRight && answer.isSure;
    if (isRight) return;
    std::printf("%s: said %s, heard %s\n", transcript.path.c_str(), said.c_str(),
                answer.text.c_str());
  };
  const Engine::Total total = engine.RecogniseList(arguments[3], count);
  // Thrown before the totals are printed, so that there are none for a part of the recordings.
  if (!total.failures.empty()) throw std::runtime_error(total.failures);
  std::printf("%d %d %d\n", nbrRight, nbrDoubted, nbrTaken);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 5 && argc != 6) {
    std::fprintf(stderr, "usage: understand MODEL WORDS PHRASES RECORDINGS [letters]\n");
    return 1;
  }
  try {
    Count({argv + 1, argv + argc});
  } catch (const std::exception& error) {
    std::fprintf(stderr, "understand: %s\n", error.what());
    return 1;
  }
  return 0;
}
