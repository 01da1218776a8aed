// Grammars that were compiled elsewhere are heard like the same ones made here.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory_resource>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/list/list_context.h"
#include "tessal/platform/block_stream.h"
#include "tessal/testing/hear.h"
#include "tessal/testing/icf_writer.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/seed.h"
#include "tessal/treectx/icf/icf_compiler.h"

namespace tessal {
namespace {

using namespace authoring;
using namespace testing;

GrammarSpec MakeRandomGrammar(std::mt19937& random) {
  const auto below = [&](std::size_t limit) { return random() % limit; };
  GrammarSpec spec;
  for (std::uint32_t i = 0; i != 6; ++i) {
    GrammarWord word{std::string(1, static_cast<char>('p' + i)), {}, 100 + i};
    for (std::size_t n = 1 + below(2); n != 0; --n) {
      std::string& phones = word.pronunciations.emplace_back();
      for (std::size_t k = 2 + below(3); k != 0; --k) phones += static_cast<char>('a' + below(4));
    }
    spec.words.push_back(word);
  }
  for (std::size_t i = 1 + below(6); i != 0; --i) {
    std::string phrase = spec.words[below(6)].text;
    for (std::size_t k = below(3); k != 0; --k) phrase += " " + spec.words[below(6)].text;
    if (std::ranges::find(spec.phrases, phrase) == spec.phrases.end()) {
      spec.phrases.push_back(phrase);
    }
  }
  return spec;
}

// One of the phrases, with pauses between its words or without.
std::string SayOne(const GrammarSpec& spec, std::mt19937& random) {
  std::string said = "#";
  for (const char letter : spec.phrases[random() % spec.phrases.size()]) {
    if (letter == ' ') {
      if (random() % 2 == 0) said += '#';
      continue;
    }
    const auto word = std::ranges::find(spec.words, std::string(1, letter), &GrammarWord::text);
    said += word->pronunciations[random() % word->pronunciations.size()];
  }
  return said + '#';
}

// Each phrase once.
Ref<ICtx> MakeList(const Ref<AcMod>& model, const GrammarSpec& spec) {
  const Ref<ListContext> list = NewRef<ListContext>(model, ListIds::Both, 32);
  for (const std::string& phrase : spec.phrases) {
    std::vector<ListCtxEntry> entries;
    std::vector<std::vector<TranscriptionItem>> items;
    std::istringstream words(phrase);
    for (std::string text; words >> text;) {
      const auto word = std::ranges::find(spec.words, text, &GrammarWord::text);
      std::vector<TranscriptionItem>& ways = items.emplace_back();
      for (const std::string& way : word->pronunciations) {
        ways.push_back({TranscriptionType::Text, way, {}});
      }
      entries.push_back({word->text, {0, *word->userId}, ways});
    }
    EXPECT_TRUE(list->AddEntries(entries).complete);
  }
  list->Commit();
  return list;
}

Ref<ICtx> Compile(const Ref<AcMod>& model, const GrammarSpec& spec, const IcfTarget& target) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const bool hasRules = target.kind != CTXKIND_TREE;
  const std::vector<std::byte> stream = WriteIcf(*model, MakeIcf(*model, spec, hasRules));
  return CompileIcfStream(BlockStreamReader(OpenMemoryReader(stream, memory), memory), model,
                          target);
}

TEST(CompiledGrammarTest, IsHeardLikeOneMadeHere) {
  const Ref<AcMod> model = LoadNeighbourModel("abcd");
  std::uint32_t nbrHeard = 0;
  std::uint32_t nbrOthers = 0;
  for (std::uint32_t seed = 0; seed != 100 && !::testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    const GrammarSpec spec = MakeRandomGrammar(random);
    const std::string said = SayOne(spec, random);
    SCOPED_TRACE(said);
    // A phone sounds a little like itself beside others, so that the first search, which doesn't
    // know the neighbours of a word yet, can tell words apart.
    MatrixScores scores(Say(*model, said, 60));
    const struct {
      IcfTarget target;
      Ref<ICtx> madeHere;
    } cases[] = {{{CTXKIND_FST}, MakeList(model, spec)},
                 {{CTXKIND_LEXTREE}, MakeLexTree(model, spec)},
                 {{CTXKIND_TREE, 0, 3}, MakeWordList(model, spec)}};
    for (const auto& [target, madeHere] : cases) {
      const Ref<ICtx> compiled = Compile(model, spec, target);
      const Heard heard = Hear(*compiled, scores, true);
      const Heard expected = Hear(*madeHere, scores, true);
      if (!heard.text.empty()) ++nbrHeard;
      nbrOthers += heard != expected;
      if (target.kind != CTXKIND_FST) {
        EXPECT_EQ(heard.score, expected.score) << std::hex << target.kind;
        continue;
      }
      // Of pronunciations that cost the same in the first search, as "bc" and "bcc" may do, a list
      // takes only one to the second.
      EXPECT_EQ(Hear(*compiled, scores, false).score, Hear(*madeHere, scores, false).score);
    }
  }
  EXPECT_GT(nbrHeard, 290u);
  // Some words sound alike, and either may be heard: that happens once in 2000 times.
  EXPECT_LE(nbrOthers, 2u);
}

}  // namespace
}  // namespace tessal
