/*
 * Holds the hypotheses of a recognition in the order in which they were added and answers
 * questions about them. The first one counts as the best: its score, confidence and times decide
 * the verdicts and the times of the whole result. Whether it was speech, whether it timed out and
 * the status are separate fields that several setters change. The JSON text is kept once made, and
 * adding a hypothesis drops it; after other changes ReleaseJSONString has to be called to see
 * them. Views handed out point into the items and are valid as long as these stay unchanged.
 */
#include "tessal/result/n_best_result.h"

#include <algorithm>
#include <utility>

#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/result/json/writer.h"
#include "tessal/result/n_best_json.h"
#include "tessal/result/tag_pairs.h"
#include "tessal/result/time_mapper.h"

namespace tessal {
namespace {

bool HasText(const NBestItem& item) noexcept {
  return item.kind == ItemKind::Word && item.text && !item.text->empty();
}

bool IsSet(CtxUserId id) noexcept { return id != CtxUserId(); }

// A tag is its name together with its user id, so markers with the same name but different ids
// belong to different tags.
NBestResult::Tag TagOf(const NBestItem& item) noexcept {
  return {item.text ? std::optional<std::string_view>(*item.text) : std::nullopt, item.userId};
}

// What stands between the first marker of the tag and the next, as `collect` says it of each item.
template <class Value, class Collect>
std::vector<Value> BetweenMarkers(const NBestHypothesis& hypothesis, const NBestResult::Tag& tag,
                                  const Collect& collect) {
  // Markers of other tags are passed to `collect` like words. For the items t a u b t c, where t
  // is the tag, it gets a, u and b. Without a second marker everything up to the end counts as
  // inside.
  std::vector<Value> values;
  bool isInside = false;
  for (const NBestItem& item : hypothesis.items) {
    if (item.kind == ItemKind::Tag && TagOf(item) == tag) {
      if (isInside) break;
      isInside = true;
    } else if (isInside) {
      collect(item, values);
    }
  }
  return values;
}

}  // namespace

NBestResult::NBestResult(std::size_t maxHypotheses, Ref<ICtx> context)
    : maxHypotheses_(maxHypotheses), context_(std::move(context)) {}

bool NBestResult::AddHypothesis(NBestHypothesis hypothesis) {
  // When the result is full, the new hypothesis is dropped, even if it is better than those
  // already there.
  if (hypotheses_.size() >= maxHypotheses_) return false;
  hypotheses_.push_back(std::move(hypothesis));
  ReleaseJSONString();
  return true;
}

void NBestResult::AddFrameScores(std::uint32_t listId, std::uint32_t startFrame,
                                 std::span<const std::uint32_t> scores) {
  // One list for each id. FindFrameScores returns the first match, so a second list would never be
  // found.
  if (FindFrameScores(listId) != nullptr)
    throw InternalError(0x7d10000d, "Frame scores added twice");
  frameScores_.push_back({listId, startFrame, {scores.begin(), scores.end()}});
}

// The pointer leads into the vector and may dangle after the next AddFrameScores.
const NBestResult::FrameScores* NBestResult::FindFrameScores(std::uint32_t listId) const noexcept {
  const auto found = std::ranges::find(frameScores_, listId, &FrameScores::listId);
  return found != frameScores_.end() ? &*found : nullptr;
}

void NBestResult::TransformHypotheses(IHypothesisTransform& transform) {
  for (NBestHypothesis& hypothesis : hypotheses_) transform.Transform(hypothesis);
}

void NBestResult::MapFrames(const IFrameMapper& mapper) {
  if (fxFrames_.endOfSpeech != kNoFrame) {
    // The time must be taken before the next line replaces the frame, because the mapper expects
    // the frame from before the mapping. ComputeLatencyMs uses this time later.
    fxEOSTimeMs_ = mapper.FrameToMs(fxFrames_.endOfSpeech);
    fxFrames_.endOfSpeech = mapper.MapFrame(fxFrames_.endOfSpeech);
  }
  if (fxFrames_.beginOfSpeech != kNoFrame) {
    fxFrames_.beginOfSpeech = mapper.MapFrame(fxFrames_.beginOfSpeech);
  }
  for (NBestHypothesis& hypothesis : hypotheses_) SetTimesFromFrames(hypothesis, mapper);
}

void NBestResult::UpdateIsSpeech(std::uint32_t threshold) noexcept {
  if (hypotheses_.empty()) return;
  // A higher score is a worse one. With a shift of 3, a threshold of 800 becomes 100, so a score
  // of 100 passes and 101 is rejected. The mask keeps the shift below 32, since shifting by the
  // full width is undefined.
  if (threshold >> (scoreShift_ & 31u) < hypotheses_[0].score) return RejectAsNotSpeech();
  isNotSpeech_ = false;
  // A stopped search stays stopped when its result passes as speech. A rejection, in contrast,
  // replaces any status.
  if (status_ != Status::Stopped) status_ = Status::Normal;
}

void NBestResult::RejectAsNotSpeech() noexcept {
  isNotSpeech_ = true;
  status_ = Status::NotSpeech;
}

void NBestResult::SetTimeoutState(TimeoutState state) noexcept {
  timeoutState_ = state;
  // Other timeout states leave the status alone, and setting one of them later doesn't take the
  // stop back.
  if (state == TimeoutState::Stopped) status_ = Status::Stopped;
}

void NBestResult::ComputeLatencyMs(std::uint32_t startTimeMs) noexcept {
  // 0 also stands for a latency that can't be told, for want of a start time, an end of speech or
  // a clock.
  latencyMs_ = 0;
  if (startTimeMs == kNoFrame || fxEOSTimeMs_ == kNoFrame || GetLogger() == nullptr) return;
  const std::optional<std::uint32_t> now = GetLogger()->GetTimeMs();
  // The differences are unsigned, so both comparisons have to come before the subtraction below.
  // With a start at 1000, speech ending 2000 ms after it and the clock at 3500, the latency is
  // 500.
  if (!now || *now < startTimeMs || *now - startTimeMs < fxEOSTimeMs_) return;
  latencyMs_ = *now - startTimeMs - fxEOSTimeMs_;
}

// The queries that take an `n` come through here, so a wrong index gives the same error in all of
// them.
const NBestHypothesis& NBestResult::BorrowHypothesis(std::size_t n) const {
  if (n >= hypotheses_.size()) throw ArgError("n");
  return hypotheses_[n];
}

NBestResult::IsSpeech NBestResult::GetIsSpeech() const noexcept {
  // Running out of time before any speech goes before a rejection by score.
  if (timeoutState_ == TimeoutState::NoSpeech) return IsSpeech::Timeout;
  return isNotSpeech_ ? IsSpeech::No : IsSpeech::Yes;
}

NBestResult::IsInGrammar NBestResult::GetIsInGrammar() const {
  // This includes a stopped search, whereas GetIsSpeech reports a timeout for NoSpeech alone.
  if (timeoutState_ != TimeoutState::None) return IsInGrammar::Timeout;
  if (hypotheses_.empty()) return IsInGrammar::No;
  std::uint32_t accept = 5000;  // as contexts have them at first
  std::uint32_t reject = 5000;
  if (context_) {
    accept = context_->Config().GetParam(ZR_CTX_PARAM_INGRAMMAR_THRESHOLD);
    reject = context_->Config().GetParam(ZR_CTX_PARAM_LOWCONF_THRESHOLD);
  }
  const std::uint32_t conf = hypotheses_[0].conf;
  // With 5000 to accept and 3000 to reject, 5000 is a yes, 3001 to 4999 are low confidence and
  // 3000 is a no. If both thresholds are equal, low confidence can't occur.
  if (conf >= accept) return IsInGrammar::Yes;
  return conf > reject ? IsInGrammar::LowConfidence : IsInGrammar::No;
}

std::optional<std::string> NBestResult::FetchHypothesisText(std::size_t n) const {
  return FetchHypothesisSubText(n, 0, SIZE_MAX);
}

std::optional<std::string> NBestResult::FetchHypothesisSubText(std::size_t n, std::size_t first,
                                                               std::size_t last) const {
  const std::vector<NBestItem>& items = BorrowHypothesis(n).items;
  std::optional<std::string> text;
  // `first` and `last` count items, tags included, and `last` is part of the range. The check
  // against the size ends the loop when `last` is SIZE_MAX. If the range holds no word with text,
  // the answer is nullopt and not an empty string.
  for (std::size_t i = first; i <= last && i < items.size(); ++i) {
    if (!HasText(items[i])) continue;
    if (text) text->push_back(' ');
    text = text ? text->append(*items[i].text) : *items[i].text;
  }
  return text;
}

// Words without text count too, so this can be more than GetWords returns.
std::size_t NBestResult::GetNbrWords(std::size_t n) const {
  return static_cast<std::size_t>(
      std::ranges::count(BorrowHypothesis(n).items, ItemKind::Word, &NBestItem::kind));
}

std::vector<std::string_view> NBestResult::GetWords(std::size_t n) const {
  std::vector<std::string_view> words;
  for (const NBestItem& item : BorrowHypothesis(n).items) {
    if (HasText(item)) words.push_back(*item.text);
  }
  return words;
}

std::vector<CtxUserId> NBestResult::GetWordUserIds(std::size_t n) const {
  std::vector<CtxUserId> ids;
  for (const NBestItem& item : BorrowHypothesis(n).items) {
    // Words without a user id are skipped, so positions here needn't match those in GetWords.
    if (item.kind == ItemKind::Word && IsSet(item.userId)) ids.push_back(item.userId);
  }
  return ids;
}

std::vector<NBestResult::Tag> NBestResult::GetTags(std::size_t n) const {
  const std::vector<NBestItem>& items = BorrowHypothesis(n).items;
  const std::vector<std::size_t> partners = PairTags(items);
  std::vector<Tag> tags;
  for (std::size_t i = 0; i < items.size(); ++i) {
    // The partner of a closing marker stands before it. Opening markers and those without a
    // partner are listed, so each tag appears once.
    const bool isClosing = partners[i] != kNoPartner && partners[i] < i;
    if (items[i].kind == ItemKind::Tag && !isClosing) tags.push_back(TagOf(items[i]));
  }
  return tags;
}

std::vector<std::string_view> NBestResult::FindTagWords(std::size_t n, const Tag& tag) const {
  return BetweenMarkers<std::string_view>(
      BorrowHypothesis(n), tag, [](const NBestItem& item, std::vector<std::string_view>& words) {
        if (HasText(item)) words.push_back(*item.text);
      });
}

std::vector<CtxUserId> NBestResult::FindTagUserIds(std::size_t n, const Tag& tag) const {
  return BetweenMarkers<CtxUserId>(BorrowHypothesis(n), tag,
                                   [](const NBestItem& item, std::vector<CtxUserId>& ids) {
                                     if (item.kind == ItemKind::Word && IsSet(item.userId))
                                       ids.push_back(item.userId);
                                   });
}

std::vector<std::string_view> NBestResult::FetchTagText(std::size_t n, const Tag& tag) const {
  std::vector<std::string_view> words;
  bool isInside = false;
  for (const NBestItem& item : BorrowHypothesis(n).items) {
    // Each marker of the tag switches between inside and outside, so all its occurrences count: t
    // a t b t c gives a and c, where FindTagWords stops after a.
    if (item.kind == ItemKind::Tag && TagOf(item) == tag) isInside = !isInside;
    if (isInside && HasText(item)) words.push_back(*item.text);
  }
  return words;
}

JSONObject NBestResult::MakeJSONTree() const { return MakeNBestTree(*this, isLogged_); }

void NBestResult::Archive(BlockStreamWriter& writer) {
  // Takes a tree of its own with internal keys instead of the kept text, which lacks them unless
  // the logged flag is set.
  JSONCursor cursor([this] { return MakeNBestTree(*this, true); });
  JSONWriter text;
  PushJSON(cursor, text);
  const std::string stored = std::move(text).Take();
  // A type that is already set stays, so the result can also be a section in a stream of another
  // type.
  if (!writer.IsTypeSet()) writer.SetStreamType(kNBestResultStream, kNBestResultVersion);
  writer.WriteSection(kNBestResultText, kNBestResultVersion, AsBytes(stored.data(), stored.size()));
}

IResult::Times NBestResult::GetTimesMs() const {
  if (hypotheses_.empty()) return {};
  const NBestHypothesis& best = hypotheses_[0];
  // Without items the times of the hypothesis itself serve. With items, they run from the first
  // word to the last, and tags around them don't count; if there are tags alone, the times are the
  // default ones.
  if (best.items.empty()) return {best.beginTimeMs, best.endTimeMs};
  const auto first = std::ranges::find(best.items, ItemKind::Word, &NBestItem::kind);
  if (first == best.items.end()) return {};
  // Needs no check for the end, since the search from the front has found a word.
  const auto last = std::find_if(best.items.rbegin(), best.items.rend(),
                                 [](const NBestItem& item) { return item.kind == ItemKind::Word; });
  return {first->beginTimeMs, last->endTimeMs};
}

Ref<NBestResult> MakeEmptyNBestResult(Ref<ICtx> context, bool limitExceeded, bool stopped) {
  // With a limit of 0, AddHypothesis refuses everything, so the result stays empty.
  const Ref<NBestResult> result = NewRef<NBestResult>(0u, std::move(context));
  if (limitExceeded) result->SetStatus(NBestResult::Status::LimitExceeded);
  // Comes second, so a search that was stopped and also went over its limit has the status
  // Stopped.
  if (stopped) result->SetTimeoutState(NBestResult::TimeoutState::Stopped);
  return result;
}

}  // namespace tessal
