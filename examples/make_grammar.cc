// Writes a grammar: what may be said.
//
//     make_grammar GRAMMAR MODEL WORDS PHRASES
//
// PHRASES has one phrase a line. A line with "..." says that any number of phrases may follow each
// other. WORDS says how words are pronounced (recordings.h).
#include <cstdio>
#include <exception>
#include <fstream>
#include <stdexcept>

#include "examples/recordings.h"
#include "fst/stored_reader.h"
#include "testing/grammar_builder.h"

namespace {

void Make(const std::string& grammarPath, const std::string& modelPath,
          const std::string& wordsPath, const std::string& phrasesPath) {
  tessal::MemoryResource* const memory = std::pmr::new_delete_resource();
  const tessal::Ref<tessal::AcMod> model =
      tessal::AcMod::FromReader(tessal::fst::MakeBufferReader(ReadFile(modelPath)), memory);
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
  const tessal::Ref<tessal::SimpleFstContext> grammar = tessal::testing::MakeGrammar(model, spec);
  tessal::MemoryOutputStream out;
  tessal::BlockStreamWriter writer(out, memory);
  grammar->Archive(writer);
  writer.Close();
  WriteFile(grammarPath, {out.bytes().begin(), out.bytes().end()});
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 5) {
    std::fprintf(stderr, "usage: make_grammar GRAMMAR MODEL WORDS PHRASES\n");
    return 1;
  }
  try {
    Make(argv[1], argv[2], argv[3], argv[4]);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "make_grammar: %s\n", error.what());
    return 1;
  }
  return 0;
}
