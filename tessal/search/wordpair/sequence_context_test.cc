/*
 * Checks the grammar that MakeSequenceContext() builds against an enumeration made without it.
 * Random word lists and sequences go in; ListSentences() then walks the resulting words along
 * their followers and writes each complete sentence as text. The test builds the same kind of text
 * by recursion over words, pronunciations and pauses, mapping phones with the neighbours of each
 * part. Both end up in multisets, so that a sentence that comes twice is noticed as much as one
 * that is lacking.
 */
#include "tessal/search/wordpair/sequence_context.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <set>
#include <string>

#include "tessal/search/wordpair/expanded_graph.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

constexpr std::int32_t kWordPenalty = 30;

std::string ToText(std::span<const UnitId> units) {
  std::string text;
  for (const UnitId unit : units) text += std::to_string(unit) + ",";
  return text;
}

// Words whose pronunciations are given as phones, or as units.
struct Words final : IWordPronunciations {
  struct Way {
    std::vector<std::uint16_t> symbols;
    TranscriptionType type = TranscriptionType::Phones;
  };
  std::vector<std::vector<Way>> words;

  std::uint32_t GetNbrWords() const override { return static_cast<std::uint32_t>(words.size()); }
  // Pronunciations are numbered through over all words, as a half-open range for each. With 2, 1
  // and 3 ways, word 2 gets {3, 6}; a word without ways gets an empty range.
  std::pair<std::uint32_t, std::uint32_t> GetRange(std::uint32_t word) const override {
    std::uint32_t begin = 0;
    for (std::uint32_t w = 0; w < word; ++w) begin += static_cast<std::uint32_t>(words[w].size());
    return {begin, begin + static_cast<std::uint32_t>(words[word].size())};
  }
  TranscriptionType Fetch(std::uint32_t pronunciation,
                          std::vector<std::uint16_t>& symbols) const override {
    // The reverse of GetRange(): each word that is passed takes its ways off the number. With 2, 1
    // and 3 ways, number 4 becomes 2, then 1, which is the second way of word 2.
    for (const auto& ways : words) {
      if (pronunciation < ways.size()) {
        symbols = ways[pronunciation].symbols;
        return ways[pronunciation].type;
      }
      pronunciation -= static_cast<std::uint32_t>(ways.size());
    }
    ADD_FAILURE();
    return {};
  }
};

// All that can be said from a word on: the numbers of the words and their units.
void ListSentences(const WordPairContext& context, std::uint32_t word, std::string soFar,
                   std::multiset<std::string>& sentences) {
  const WordPairContext::Word& at = context.words()[word];
  const bool isShown = (at.flags & WordPairContext::kIsShown) != 0;
  EXPECT_EQ(at.pronunciations.size(), 1u);
  EXPECT_EQ(at.penalty, isShown ? kWordPenalty : 0);
  soFar += (isShown ? std::to_string(at.id) : "-") + ":" + ToText(at.pronunciations[0]) + " ";
  if ((at.flags & WordPairContext::kEndsUtterance) != 0) sentences.insert(soFar);
  // Followers must not lead back to an earlier word, or this recursion would not end. `soFar` is a
  // copy, so branches don't see each other's text.
  for (const std::uint32_t follower : at.followers) {
    ListSentences(context, follower, soFar, sentences);
  }
}

// The judge writes down every way to say every sequence, each with its neighbours.
TEST(SequenceContextTest, EveryWordIsHeardBesideItsNeighbours) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcdefg", kWordPenalty);
  const PhoneticTree& tree = model->BorrowPhoneticTree();
  const auto parent = NewRef<CtxDouble>(CTXKIND_TREE, model);
  for (std::uint32_t seed = 0; seed < 200 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    const auto below = [&](std::uint32_t limit) {
      return static_cast<std::uint32_t>(random() % limit);
    };
    Words words;
    // The loop below gives ways to the first five words. Word 5 stays without any, or gets just a
    // silent one from addMute().
    words.words.resize(6);
    for (std::uint32_t w = 0; w < 5; ++w) {  // the last one makes no sound
      words.words[w].resize(1 + below(2));
      for (Words::Way& way : words.words[w]) {
        if (below(8) == 0) way.type = TranscriptionType::Units;
        // The limit is drawn anew before each pass, which gives one to three symbols: i = 0 always
        // passes, i = 3 never.
        for (std::uint32_t i = 0; i <= below(3); ++i) {
          way.symbols.push_back(static_cast<std::uint16_t>(1 + below(7)));
        }
      }
    }
    // Lists that were compiled elsewhere have pronunciations without sound, beside others.
    const auto addMute = [&](std::uint32_t word) {
      words.words[word].push_back(
          {{}, below(2) == 0 ? TranscriptionType::Units : TranscriptionType::Phones});
    };
    addMute(below(3));
    if (below(2) == 0) addMute(5);
    WordSequences found;
    const std::vector<Words::Way> pause = {{{tree.pausePhone}}};
    const bool hasOwnPauses = seed % 4 == 0;
    if (hasOwnPauses) {
      found.startWord = 3;
      found.endWord = 4;
      words.words[3] = pause;
    }
    std::set<std::vector<std::uint32_t>> different;
    while (different.size() < 4) {
      std::vector<std::uint32_t> sequence(1 + below(3));
      for (std::uint32_t& word : sequence) word = below(hasOwnPauses ? 3 : 5);
      if (different.insert(sequence).second) found.sequences.push_back(sequence);
    }
    // The sequence that can't be said stands at one of the first four places and must use up none
    // of the three that are asked for. Of the four others, the last one is left out.
    found.sequences.insert(found.sequences.begin() + below(4), std::vector<std::uint32_t>{0, 5});
    const Ref<WordPairContext> context = MakeSequenceContext(parent, words, found, 3);
    ASSERT_TRUE(context);
    EXPECT_EQ(context->BorrowParentCtx(), parent.get());

    std::multiset<std::string> expected;
    std::uint32_t nbrTaken = 0;
    for (const std::vector<std::uint32_t>& sequence : found.sequences) {
      // The order of the two conditions matters: the sequence with word 5 doesn't touch the
      // counter. The others count 0, 1, 2 and are taken; at 3 the fourth is passed over.
      if (sequence.back() == 5 || nbrTaken++ == 3) continue;
      struct Part {
        std::string name;
        Words::Way way;
      };
      std::vector<Part> parts;
      const auto write = [&] {
        std::string text;
        for (std::size_t i = 0; i < parts.size(); ++i) {
          // Of the part before, the last phone counts, of the one behind, the first. For part 0, i
          // - 1 wraps to a huge number and gets 0 like the place behind the last part.
          const auto neighbour = [&](std::size_t n, bool isBefore) -> PhoneId {
            if (n >= parts.size()) return 0;  // also before the first one
            const Words::Way& way = parts[n].way;
            if (way.type == TranscriptionType::Units) return tree.anyPhone;
            return isBefore ? way.symbols.back() : way.symbols.front();
          };
          std::vector<UnitId> units = parts[i].way.symbols;
          if (parts[i].way.type == TranscriptionType::Units) {
            for (UnitId& unit : units) unit |= 0x8000;
          } else {
            std::pmr::vector<UnitId> mapped;
            tree.MapPhonesToUnitsInContext(parts[i].way.symbols, neighbour(i - 1, true),
                                           neighbour(i + 1, false), kStartsWord | kEndsWord, mapped,
                                           nullptr);
            units.assign(mapped.begin(), mapped.end());
          }
          text += parts[i].name + ":" + ToText(units) + " ";
        }
        expected.insert(text);
      };
      // After each word but the last, the next one follows directly and once more behind a pause.
      // Three words with one way each make 4 sentences for each way of the end.
      const std::function<void(std::size_t)> say = [&](std::size_t n) {
        if (n == sequence.size()) {
          for (const Words::Way& way : hasOwnPauses ? words.words[4] : pause) {
            parts.push_back({"-", way});
            write();
            parts.pop_back();
          }
          return;
        }
        for (const Words::Way& way : words.words[sequence[n]]) {
          if (way.symbols.empty()) continue;
          parts.push_back({std::to_string(sequence[n]), way});
          say(n + 1);
          if (n + 1 < sequence.size()) {
            parts.push_back({"-", pause[0]});
            say(n + 1);
            parts.pop_back();
          }
          parts.pop_back();
        }
      };
      // Utterances begin with the first word.
      parts.push_back({"-", pause[0]});
      say(0);
    }
    std::multiset<std::string> sentences;
    ListSentences(*context, 0, "", sentences);
    EXPECT_EQ(sentences, expected);
  }
}

// The list holds one word and no way to say it, so neither sequence can be said: word 0 has no
// sound and word 1 isn't in the list. Without sequences there is no grammar either.
TEST(SequenceContextTest, NeedsPronunciations) {
  const auto parent = NewRef<CtxDouble>(CTXKIND_TREE, testing::LoadNeighbourModel("ab"));
  Words words;
  words.words.resize(1);
  EXPECT_FALSE(MakeSequenceContext(parent, words, {{{0}, {1}}}, 5));
  EXPECT_FALSE(MakeSequenceContext(parent, words, {}, 5));
}

}  // namespace
}  // namespace tessal
