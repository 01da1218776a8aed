/*
 * Checks how letters that arrive in several calls are gathered by segment, and where segments end
 * once the result is finalised. The first test takes one result through its order of calls,
 * adding, finalising, then mapping frames, and compares the JSON along the way. The second one
 * looks at the border between two segments alone.
 */
#include "tessal/result/spelled_letters_result.h"

#include <gtest/gtest.h>

#include <memory_resource>
#include <tuple>

#include "tessal/result/time_mapper.h"

namespace tessal {
namespace {

Ref<SpelledLettersResult> MakeResult(std::size_t nbrSegments) {
  return NewRef<SpelledLettersResult>(nbrSegments, 1u, 2u, LetterScale::Cost, nullptr);
}

// Segment 1 gets its letters in two calls and spans frames 8 to 20. Its "b" ties at 150, so the
// first one stays, with score 3. Its "a" falls from 500 to 200 and takes score 2, but keeps the ID
// 8 under which it came first.
TEST(SpelledLettersResultTest, MergesSortsAndTellsLetters) {
  const auto result = MakeResult(4);
  EXPECT_EQ(result->BorrowJSONString().find("_letter\""), std::string::npos);
  result->AddLetters(1, std::vector<SpelledLetter>{{7, "b", 150, 3}, {8, "a", 500, 5}}, 10, 20);
  result->AddLetters(1, std::vector<SpelledLetter>{{9, "a", 200, 2}, {9, "b", 150, 1}}, 8, 15);
  // Calls without letters must leave the frames alone: otherwise segment 1 would span 0 to 90, and
  // segment 2 would not be dropped.
  for (const std::size_t segment : {1, 2}) result->AddLetters(segment, {}, 0, 90);
  result->AddLetters(3, std::vector<SpelledLetter>{{SpelledLetter::kNoId, "", 0, 0}}, 18, 40);
  EXPECT_FALSE(result->IsFinalized());
  const std::string unsorted = result->BorrowJSONString();
  EXPECT_NE(unsorted.find("_letter\""), std::string::npos);
  result->Finalize();
  EXPECT_NE(result->BorrowJSONString(), unsorted);
  EXPECT_TRUE(result->IsFinalized());
  ResultTimeMapper mapper;
  mapper.SetTiming({8000, 80});
  mapper.SetFrameOffset(100);
  result->MapFrames(mapper);
  // The first frame is 8, so (8 + 100) * 10 ms = 1080 ms; the last one is 40, which gives 1400 ms.
  EXPECT_EQ(result->GetTimesMs().beginMs, 1080u);
  EXPECT_EQ(result->GetTimesMs().endMs, 1400u);
  EXPECT_EQ(
      result->BorrowJSONString(),
      R"({"_resultType":"SpelledLetters","_segments":[)"
      R"({"_beginTimeMs":1080,"_endTimeMs":1200,"_letters":[)"
      R"({"_letter":"b","_normalizedScore":150,"_score":3,"_userID.hi32":0,"_userID.lo32":7},)"
      R"({"_letter":"a","_normalizedScore":200,"_score":2,"_userID.hi32":0,"_userID.lo32":8}]},)"
      R"({"_beginTimeMs":1200,"_endTimeMs":1400,"_letters":[)"
      R"({"_normalizedScore":0,"_score":0}]}]})");
  EXPECT_EQ(MakeResult(0)->BorrowJSONString(),
            R"({"_resultType":"SpelledLetters","_segments":[]})");
  EXPECT_EQ(MakeResult(0)->GetTimesMs().endMs, 0u);
}

// What two segments share goes to the one that has less of its own.
TEST(SpelledLettersResultTest, SegmentsEndWhereTheNextBegins) {
  using Frames = std::tuple<std::uint32_t, std::uint32_t>;
  const std::vector<SpelledLetter> letters = {{1, "a", 0, 0}};
  // In the first case the segments have 8 and 2 frames of their own, so the second one gets what
  // they share and the border is 8. With 5 each the second one gets it too. With 2 and 10 the
  // first one does. A gap stays as it is.
  for (const auto& [first, second, end, begin] : {std::tuple{Frames{0, 10}, Frames{8, 12}, 8u, 8u},
                                                  {Frames{0, 10}, Frames{5, 15}, 5u, 5u},
                                                  {Frames{0, 10}, Frames{2, 20}, 10u, 10u},
                                                  {Frames{0, 10}, Frames{12, 20}, 10u, 12u}}) {
    const auto result = MakeResult(2);
    result->AddLetters(0, letters, std::get<0>(first), std::get<1>(first));
    result->AddLetters(1, letters, std::get<0>(second), std::get<1>(second));
    result->Finalize();
    EXPECT_EQ(result->BorrowSegments()[0].end, end);
    EXPECT_EQ(result->BorrowSegments()[1].begin, begin);
  }
}

}  // namespace
}  // namespace tessal
