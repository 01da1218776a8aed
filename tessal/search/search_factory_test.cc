#include "tessal/search/search_factory.h"

#include <gtest/gtest.h>

#include "tessal/context/simple_fst_context.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

// Grammars can be loaded without their models, to look at them.
TEST(SearchFactoryTest, RefusesGrammarsWithoutAModel) {
  DecoderSetup setup;
  setup.context = NewRef<SimpleFstContext>(nullptr);
  EXPECT_THROW(SearchFactory().CreateDecoder(setup), StateError);
}

// Whoever asks for a result that a search doesn't have gets no builder.
TEST(SearchFactoryTest, BuildsTheResultsThatSearchesHave) {
  constexpr auto kWords = ResultType::NBest, kLetters = ResultType::SpelledLetters;
  const struct {
    std::uint32_t kind;
    bool hasWords, hasLetters;
  } kCases[] = {{CTXKIND_FST, true, true},       {CTXKIND_TREE, true, false},
                {CTXKIND_LEXTREE, false, false}, {CTXKIND_TWOCTX, false, true},
                {CTXKIND_PLUGIN, false, false},  {CTXKIND_FUZZYMATCHGUEST, true, false}};
  for (const auto& c : kCases) {
    EXPECT_EQ(SearchFactory().CreateResultBuilder(c.kind, kWords) != nullptr, c.hasWords) << c.kind;
    EXPECT_EQ(SearchFactory().CreateResultBuilder(c.kind, kLetters) != nullptr, c.hasLetters)
        << c.kind;
  }
}

}  // namespace
}  // namespace tessal
