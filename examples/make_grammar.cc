// Writes a grammar: what may be said.
//
//     make_grammar GRAMMAR MODEL WORDS PHRASES [lextree | letters | list]
//
// PHRASES has one phrase a line. A line with "..." says that any number of phrases may follow each
// other. WORDS says how words are pronounced (recordings.h). The grammar is an FST; with `lextree`,
// a lexical tree, whose phrases a host may change between two utterances; with `letters`, the same
// for spelling, where each phrase is a letter that is decided on its own; with `list`, a word list,
// for many phrases of which one is said at a time.
//
// "find <name> in <town>" has two slots. What may be said there, `recognise` takes from a table or
// from other grammars. Only FSTs have slots.
#include <cstdio>
#include <exception>
#include <stdexcept>
#include <string>

#include "examples/recordings.h"
#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/search/spelling/wrapped_lex_tree_context.h"

namespace {

void Make(const std::string& grammarPath, const std::string& modelPath,
          const std::string& wordsPath, const std::string& phrasesPath, const std::string& kind) {
  const tessal::Ref<tessal::AcMod> model = LoadModel(modelPath);
  tessal::authoring::GrammarSpec spec;
  const Pronunciations words = ReadPronunciations(wordsPath);
  for (const auto& [word, ways] : words) spec.words.push_back({word, ways});
  std::size_t number = 0;
  for (const std::string& line : ReadLines(phrasesPath)) {
    ++number;
    const std::vector<std::string> phrase = SplitIntoWords(line);
    if (phrase.empty()) continue;
    if (phrase.size() == 1 && phrase[0] == "...") {
      spec.isLoop = true;
      continue;
    }
    for (const std::string& word : phrase) {
      if (words.contains(word)) continue;
      const bool isSlot = tessal::authoring::FindSlotName(word).has_value();
      if (isSlot && kind.empty()) continue;
      throw std::runtime_error(
          phrasesPath + ", line " + std::to_string(number) + ": " +
          (isSlot ? "no slots with " + kind + ", such as " : "nobody says how to pronounce ") +
          word);
    }
    spec.phrases.push_back(line);
  }
  if (spec.phrases.empty()) throw std::runtime_error("no phrases in " + phrasesPath);
  const auto write = [&](tessal::IArchivable& grammar) {
    WriteFile(grammarPath, tessal::authoring::ArchiveToBytes(grammar));
  };
  if (kind.empty()) {
    write(*tessal::authoring::MakeGrammar(model, spec));
  } else if (kind == "lextree") {
    write(*tessal::authoring::MakeLexTree(model, spec));
  } else if (kind == "letters") {
    write(*tessal::NewRef<tessal::WrappedLexTreeContext>(
        tessal::authoring::MakeLexTree(model, spec)));
  } else if (kind == "list") {
    if (spec.isLoop) throw std::runtime_error("a word list has no \"...\"");
    write(*tessal::authoring::MakeWordList(model, spec));
  } else {
    throw std::runtime_error("no such kind of grammar: " + kind);
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 5 && argc != 6) {
    std::fprintf(stderr,
                 "usage: make_grammar GRAMMAR MODEL WORDS PHRASES [lextree | letters | list]\n");
    return 1;
  }
  try {
    Make(argv[1], argv[2], argv[3], argv[4], argc == 6 ? argv[5] : "");
  } catch (const std::exception& error) {
    std::fprintf(stderr, "make_grammar: %s\n", error.what());
    return 1;
  }
  return 0;
}
