// The ways on which lists and tables send their sequences to a stored form.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

#include "tessal/fst/compressed.h"
#include "tessal/fst/field_syntax.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/fst/toolkit/compact.h"
#include "tessal/fst/toolkit/incremental_minimization.h"
#include "tessal/fst/toolkit/minimize.h"
#include "tessal/fst/toolkit/normalize.h"
#include "tessal/fst/toolkit/number.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// The number of a text, or 0: the sum of what the arcs say that it passes over.
std::uint32_t FindText(FST& fst, const std::string& text) {
  // At each state, the arcs with smaller inputs stand for texts that come earlier, and their
  // outputs say how many. The output of the last arc taken counts the text itself and all that go
  // on from it, which come before it. With a and ab: ab gets 0 + 1 = 1, a gets 0 + 2 = 2.
  FSTState state = fst.FetchState(fst.GetInitialStateId(), kQueryAny);
  std::uint32_t passed = 0;
  std::uint32_t last = 0;
  for (const char c : text) {
    const FSTArc* next = nullptr;
    for (const FSTArc& arc : state.Arcs()) {
      if (arc.input < static_cast<std::uint8_t>(c)) passed += arc.output;
      if (arc.input == static_cast<std::uint8_t>(c)) next = &arc;
    }
    if (next == nullptr) return 0;
    last = next->output;
    state = fst.FetchState(next->target, kQueryAny);
  }
  return state.IsFinal() ? passed + last : 0;
}

TEST(FSTPipelineTest, NumbersTheTextsOfATable) {
  TestRandom random(1);
  std::vector<std::string> texts;
  auto list = NewRef<FSTIncrementalMinimization>();
  for (int i = 0; i < 3000; ++i) {
    std::string text;
    std::vector<FSTLabels> labels;
    for (std::uint32_t length = 1 + random() % 6; length > 0; --length) {
      // Five single bytes, two of them above 0x7F. Where char is signed these are negative, hence
      // the casts to uint8_t here and in FindText.
      text += "ab\xC3\xA4z"[random() % 5];
      labels.push_back({static_cast<std::uint8_t>(text.back()), 0, 0});
    }
    // So many short texts from five bytes repeat themselves, and one listed twice would shift the
    // numbers behind it.
    if (list->AddSequence(labels)) texts.push_back(text);
  }
  const Ref<FSTFlat> minimal = FSTMinimize(*FSTCompact(*list));
  // Numbers come last: they replace the output labels, and states merged or added afterwards would
  // make the counts wrong.
  const Ref<FST> numbered = FSTNumber(*FSTNormalize(*minimal));
  const Ref<FST> stored = FSTCreateFromBuffer(FSTCompressed::FromFST(*numbered)->FillBuffer(), {});

  // A text stands behind those that it begins.
  std::ranges::sort(texts, [](const std::string& a, const std::string& b) {
    // Of ab and a, ab comes first, as FindText counts it.
    if (a.starts_with(b) || b.starts_with(a)) return a.size() > b.size();
    return std::ranges::lexicographical_compare(a, b, [](char x, char y) {
      return static_cast<std::uint8_t>(x) < static_cast<std::uint8_t>(y);
    });
  });
  for (std::uint32_t i = 0; i < texts.size(); ++i) {
    // Numbers start with 1, since 0 means that a text was not found.
    ASSERT_EQ(FindText(*stored, texts[i]), i + 1) << texts[i];
  }
  // No text has an x, so the walk breaks off after ab at the latest.
  EXPECT_EQ(FindText(*stored, "abx"), 0u);
}

TEST(FSTPipelineTest, StoresPhrasesInFieldSyntax) {
  TestRandom random(2);
  auto list = NewRef<FSTIncrementalMinimization>();
  for (int size = 0; size < 300; ++size) {
    // Stored before the next phrase is added, so the first round tries the empty list.
    const Ref<FST> stored = FSTFieldSyntax::FromFST(*FSTNormalize(*FSTMinimize(*list)));
    ASSERT_EQ(ListPaths(*list, 10), ListPaths(*stored, 10)) << size;
    std::vector<FSTLabels> phrase;
    const Label tag = kLabelTagBit | random() % 3;
    const bool isTagged = random.Percent(30);
    // A tag stands at both ends of its phrase, which may have no words between them.
    if (isTagged) phrase.push_back({FST_LABEL_EPSILON, tag, 0});
    for (std::uint32_t length = random() % 4; length > 0; --length) {
      const Label word = 1 + random() % 20;
      phrase.push_back({word - 1, word, 0});
    }
    if (isTagged) phrase.push_back({FST_LABEL_EPSILON, tag, 0});
    list->AddSequence(phrase);
  }
}

}  // namespace
}  // namespace tessal::fst
