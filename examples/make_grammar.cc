// Writes a grammar: what may be said.
//
//     make_grammar GRAMMAR MODEL WORDS PHRASES [lextree]
//
// PHRASES has one phrase a line. A line with "..." says that any number of phrases may follow each
// other. WORDS says how words are pronounced (recordings.h). The grammar is an FST or, with
// `lextree`, a lexical tree, whose phrases a host may change between two utterances.
#include <cstdio>
#include <exception>
#include <fstream>
#include <stdexcept>
#include <string>

#include "examples/recordings.h"
#include "fst/stored_reader.h"
#include "testing/grammar_builder.h"
#include "testing/lex_tree_builder.h"

namespace {

template <class Context>
void Write(const tessal::Ref<Context>& grammar, const std::string& path) {
  tessal::MemoryOutputStream out;
  tessal::BlockStreamWriter writer(out, std::pmr::new_delete_resource());
  grammar->Archive(writer);
  writer.Close();
  WriteFile(path, {out.bytes().begin(), out.bytes().end()});
}

void Make(const std::string& grammarPath, const std::string& modelPath,
          const std::string& wordsPath, const std::string& phrasesPath, const std::string& kind) {
  const tessal::Ref<tessal::AcMod> model = tessal::AcMod::FromReader(
      tessal::fst::MakeBufferReader(ReadFile(modelPath)), std::pmr::new_delete_resource());
  tessal::testing::GrammarSpec spec;
  for (const auto& [word, ways] : ReadPronunciations(wordsPath)) spec.words.push_back({word, ways});
  std::ifstream phrases(phrasesPath);
  for (std::string line; std::getline(phrases, line);) {
    if (line == "...") {
      spec.isLoop = true;
    } else if (!line.empty()) {
      spec.phrases.push_back(line);
    }
  }
  if (spec.phrases.empty()) throw std::runtime_error("no phrases in " + phrasesPath);
  if (kind.empty()) {
    Write(tessal::testing::MakeGrammar(model, spec), grammarPath);
  } else if (kind == "lextree") {
    Write(tessal::testing::MakeLexTree(model, spec), grammarPath);
  } else {
    throw std::runtime_error("no such kind of grammar: " + kind);
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 5 && argc != 6) {
    std::fprintf(stderr, "usage: make_grammar GRAMMAR MODEL WORDS PHRASES [lextree]\n");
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
