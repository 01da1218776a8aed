/*
 * Checks that joining tags changes neither the paths nor the weights of a network, and that it
 * saves work. Phrases builds networks from tagged and untagged words, and PathsWithNamedTags makes
 * the paths of source and view comparable by replacing kLabelAnyTag with the label that follows
 * it. One test compares random networks, one looks at final weights, and one counts how often the
 * source is asked for states.
 */
#include "tessal/fst/views/join_tags.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <ranges>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/fst/toolkit/minimize.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

struct Word {
  Label label;
  std::string sound;
  Weight weight = 3;
};
// Some words in a tag, or in none.
struct Part {
  Label tag = 0;
  std::vector<Word> words;
};

// A network in which each phrase has states of its own, before it is made as small as it gets.
class Phrases {
 public:
  Phrases() { builder_.SetInitialState(0); }

  // Each phrase becomes a chain of new states from state 0. A word's label and weight stand on the
  // arc of its first sound, and its last state is tagged, which makes it a word boundary. The same
  // label opens and closes a tag.
  void Add(const std::vector<Part>& phrase) {
    StateId at = 0;
    builder_.AddState(0, FSTFlagStateIsTagged);
    for (const Part& part : phrase) {
      if (part.tag != 0) at = AddArc(at, FST_LABEL_EPSILON, part.tag, 0, FSTFlagStateIsTagged);
      for (const auto& [label, sound, weight] : part.words) {
        for (std::size_t i = 0; i < sound.size(); ++i) {
          at = AddArc(at, static_cast<Label>(sound[i]), i == 0 ? label : FST_LABEL_EPSILON,
                      i == 0 ? weight : 0, i + 1 == sound.size() ? FSTFlagStateIsTagged : 0);
        }
      }
      if (part.tag != 0) at = AddArc(at, FST_LABEL_EPSILON, part.tag, 0, FSTFlagStateIsTagged);
    }
    builder_.AddState(at, FSTFlagStateIsTagged | FSTFlagStateIsFinal);
  }
  Ref<FST> Finish() { return FSTMinimize(*builder_.Finish()); }

 private:
  StateId AddArc(StateId from, Label input, Label output, Weight weight, std::uint32_t flags) {
    builder_.AddState(++last_, flags);
    builder_.AddArc(from, {last_, input, output, weight});
    return last_;
  }

  FSTFlatBuilder builder_;
  StateId last_ = 0;
};

std::vector<FSTPath> PathsWithNamedTags(FST& fst) {
  std::vector<FSTPath> paths = ListPaths(fst, 100);
  const auto isTag = [](Label label) { return (label & kLabelTagBit) != 0; };
  // The filter passes references on, so labels are replaced within the path: any, 4 becomes 4, 4.
  // Sorting follows, since the view may list its arcs in another order.
  for (FSTPath& path : paths) NameJoinedTags(path.output | std::views::filter(isTag));
  std::ranges::sort(paths);
  return paths;
}

// Half of the tags have the same name.
std::optional<std::string_view> NameOf(Label label) {
  if ((label & kLabelTagBit) == 0) return std::nullopt;
  return label % 2 == 0 ? "who" : "where";
}

// Words sound alike, stand in several tags and outside of them, and some weigh more than others.
TEST(FSTJoinTagsTest, HasThePathsOfItsSource) {
  // Words 2 and 3 can only be told apart by label, and 4 and 7 also differ in weight, so their
  // first arcs can't be taken together. Several words are the beginning of others, so one may end
  // where another goes on.
  const std::vector<Word> words = {{1, "a"},    {2, "ab"},  {3, "ab"},     {4, "abc"},
                                   {5, "abca"}, {6, "cab"}, {7, "abc", 5}, {8, "cabab"}};
  for (std::uint32_t seed = 0; seed < 200; ++seed) {
    SCOPED_TRACE(seed);
    TestRandom random(seed);
    Phrases phrases;
    // There are at most 40 phrases with one path each, which stays below the 100 that ListPaths is
    // given.
    for (std::uint32_t i = 0; i <= seed % 40; ++i) {
      std::vector<Part> phrase(1 + random() % 3);
      for (Part& part : phrase) {
        if (random.Percent(70)) part.tag = kLabelTagBit | random() % 6;
        for (std::uint32_t n = 1 + random() % 2; n > 0; --n) {
          part.words.push_back(words[random() % words.size()]);
        }
      }
      phrases.Add(phrase);
    }
    const Ref<FST> source = phrases.Finish();
    FSTJoinTags joined(source, NameOf);
    const std::vector<FSTPath> expected = PathsWithNamedTags(*source);
    EXPECT_EQ(PathsWithNamedTags(joined), expected);
    // The second listing must come out the same from the states that the view has kept.
    joined.Reset();
    EXPECT_EQ(PathsWithNamedTags(joined), expected);
  }
}

TEST(FSTJoinTagsTest, KeepsTheWeightsOfEnds) {
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddState(0, FSTFlagStateIsFinal, 4);
  for (const StateId id : {1u, 2u}) {
    // Labels 2 and 4 are both even, so the tags have the same name and are entered together.
    builder.AddArc(0, {id, FST_LABEL_EPSILON, kLabelTagBit | 2 * id, 0});
    builder.AddState(id, FSTFlagStateIsFinal, 5);
    builder.AddArc(id, {id + 2, 1, id, 0});
    builder.AddState(id + 2, FSTFlagStateIsFinal, 6);
  }
  const Ref<FST> source = builder.Finish();
  FSTJoinTags joined(source, NameOf);
  const FSTState first = joined.FetchState(0, kQueryAny);
  ASSERT_EQ(first.Arcs().size(), 1u);
  const auto weights = [](FST& fst) {
    std::set<std::int64_t> all;
    for (const FSTPath& path : ListPaths(fst, 100)) all.insert(path.weight);
    return all;
  };
  // Compares sets, not lists: the two ends of weight 5 behind the tags become one in the view.
  // Both sides should give 4, 5 and 6.
  EXPECT_EQ(weights(joined), weights(*source));
}

// A thousand names begin with three sounds. What was found out about them stays.
TEST(FSTJoinTagsTest, EntersThousandsOfTagsAtOnce) {
  Phrases phrases;
  for (Label i = 0; i < 1000; ++i) {
    std::string sound;
    // Writes the number in base 3, lowest digit first. From 3000 to 3999 that takes eight digits,
    // so the sounds are distinct, equally long, and begin with a, b or c.
    for (Label rest = 3000 + i; rest != 0; rest /= 3) sound += "abc"[rest % 3];
    phrases.Add({{kLabelTagBit | 2 * i, {{1 + i, sound}}}});
  }
  const Ref<CountingFST> source = NewRef<CountingFST>(phrases.Finish());
  FSTJoinTags joined(source, NameOf);
  // The first round fetches the start and the 1000 states behind its tags, one for each name.
  // After Reset the view answers from what it has kept.
  for (const std::uint32_t nbrFetches : {1001u, 0u}) {
    source->fetches = 0;
    const FSTState first = joined.FetchState(joined.GetInitialStateId(), kQueryAny);
    ASSERT_EQ(first.Arcs().size(), 1u);
    EXPECT_EQ(first.Arcs()[0].output, kLabelAnyTag);
    const FSTState names = joined.FetchState(first.Arcs()[0].target, kQueryAny);
    EXPECT_EQ(names.Arcs().size(), 3u);
    EXPECT_EQ(source->fetches, nbrFetches);
    joined.Reset();
  }
}

}  // namespace
}  // namespace tessal::fst
