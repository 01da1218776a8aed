#include "tessal/result/spelled_letters_result.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/result/json/number_field.h"

namespace tessal {
namespace {

// By bytes; a text stands before its own beginning.
bool IsBefore(std::string_view a, std::string_view b) noexcept {
  if (a.starts_with(b)) return a.size() > b.size();
  return !b.starts_with(a) && a < b;
}

void Merge(std::vector<SpelledLetter>& letters, const SpelledLetter& letter) {
  const auto at = std::ranges::lower_bound(letters, letter.text, IsBefore, &SpelledLetter::text);
  if (at == letters.end() || at->text != letter.text) {
    letters.insert(at, letter);
  } else if (letter.normalizedScore < at->normalizedScore) {
    at->normalizedScore = letter.normalizedScore;
    at->score = letter.score;
  }
}

// What both claim goes to the one that has less of its own.
void Separate(LetterSegment& segment, LetterSegment& next) noexcept {
  if (segment.end <= next.begin) return;
  const std::int64_t begins = std::int64_t{next.begin} - segment.begin;
  const std::int64_t ends = std::int64_t{next.end} - segment.end;
  if (begins < ends) {
    next.begin = segment.end;
  } else {
    segment.end = next.begin;
  }
}

JSONObject MakeLetter(const SpelledLetter& letter) {
  JSONObject object{
      .strings = {},
      .numbers = {{"_normalizedScore", letter.normalizedScore}, {"_score", letter.score}},
      .arrays = {}};
  if (!letter.text.empty()) object.strings.push_back({"_letter", letter.text});
  if (letter.id != SpelledLetter::kNoId) AddUserId(object, {.high = 0, .low = letter.id});
  return object;
}

JSONObject MakeSegment(const LetterSegment& segment) {
  const std::vector<SpelledLetter>& letters = segment.letters;
  JSONObject object{
      .strings = {},
      .numbers = {{"_beginTimeMs", segment.beginTimeMs}, {"_endTimeMs", segment.endTimeMs}},
      .arrays = {}};
  object.arrays.push_back({"_letters", JSONItems{letters.size(), [&letters](std::size_t n) {
                                                   return MakeLetter(letters[n]);
                                                 }}});
  return object;
}

}  // namespace

SpelledLettersResult::SpelledLettersResult(std::size_t nbrSegments, std::uint32_t info,
                                           std::uint32_t score, LetterScale scale,
                                           Ref<ICtx> context)
    : segments_(nbrSegments),
      info_(info),
      score_(score),
      scale_(scale),
      context_(std::move(context)) {}

void SpelledLettersResult::AddLetters(std::size_t segment, std::span<const SpelledLetter> letters,
                                      std::uint32_t begin, std::uint32_t end) {
  if (letters.empty()) return;
  LetterSegment& into = segments_[segment];
  for (const SpelledLetter& letter : letters) Merge(into.letters, letter);
  into.begin = std::min(into.begin, begin);
  into.end = std::max(into.end, end);
  ReleaseJSONString();
}

void SpelledLettersResult::Finalize() {
  std::erase_if(segments_, [](const LetterSegment& segment) { return segment.letters.empty(); });
  for (LetterSegment& segment : segments_) {
    std::ranges::stable_sort(segment.letters, {}, &SpelledLetter::normalizedScore);
  }
  for (std::size_t i = 1; i < segments_.size(); ++i) Separate(segments_[i - 1], segments_[i]);
  isFinalized_ = true;
  ReleaseJSONString();
}

void SpelledLettersResult::MapFrames(const IFrameMapper& mapper) {
  for (LetterSegment& segment : segments_) {
    if (segment.letters.empty()) continue;
    segment.beginTimeMs = mapper.FrameToMs(segment.begin);
    segment.endTimeMs = mapper.FrameToMs(segment.end);
  }
  ReleaseJSONString();
}

IResult::Times SpelledLettersResult::GetTimesMs() const {
  if (segments_.empty()) return {};
  return {segments_.front().beginTimeMs, segments_.back().endTimeMs};
}

IResult::FxFrames SpelledLettersResult::GetFxFrameIndices() const {
  throw NotSupportedError("This functionality is not supported for SpelledLettersResult");
}

JSONObject SpelledLettersResult::MakeJSONTree() const {
  JSONObject root{.strings = {{"_resultType", "SpelledLetters"}}, .numbers = {}, .arrays = {}};
  root.arrays.push_back({"_segments", JSONItems{segments_.size(), [this](std::size_t n) {
                                                  return MakeSegment(segments_[n]);
                                                }}});
  return root;
}

}  // namespace tessal
