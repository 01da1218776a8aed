// The best sentences of a recognition, the best one first.
//
// A builder adds hypotheses and sets what holds for all; the recogniser converts frames to times
// and passes its verdicts on; then hosts read. What a query returns is good until a hypothesis is
// added or changed, at the latest as long as the result.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/platform/block_stream.h"
#include "tessal/result/hypothesis.h"
#include "tessal/result/json/json_result.h"

namespace tessal {

// Lists of scores, one for each frame, that a result may carry.
inline constexpr std::uint32_t RESULT_FRAMESCORES_SILENCE = 0x8db431c5;
inline constexpr std::uint32_t RESULT_FRAMESCORES_ANYSPEECH = 0x8db432fd;
inline constexpr std::uint32_t RESULT_FRAMESCORES_GARBAGE = 0xa5e952c2;

// Of a stored n-best result. Its one section holds the JSON form, internal keys included, as text.
inline constexpr StreamType kNBestResultStream = 0x5ae0233a;
inline constexpr SectionId kNBestResultText = 1;
inline constexpr StreamVersion kNBestResultVersion = 0x10000;

class NBestResult final : public JSONTreeResult, public IArchivable {
 public:
  enum class Status : std::uint32_t {
    Normal = 0,
    NotSpeech = 1,      // the best hypothesis scores worse than what says that this was no speech
    LimitExceeded = 2,  // the search grew too large
    Stopped = 3,        // the search was stopped before its end
  };
  enum class TimeoutState : std::uint32_t {
    None = 0,
    NoSpeech = 1,  // none was heard in time
    SourceTimeout = 2,
    Stopped = 3,  // speech went on for too long, or the search was stopped before its end
  };
  enum class IsSpeech : std::uint32_t { Yes = 1, No = 2, Timeout = 3 };
  enum class IsInGrammar : std::uint32_t { Yes = 1, LowConfidence = 2, No = 3, Timeout = 4 };

  // `context` may be null.
  NBestResult(std::size_t maxHypotheses, Ref<ICtx> context);

  // --- building ---
  // False when the result has as many hypotheses as it may.
  [[nodiscard]] bool AddHypothesis(NBestHypothesis hypothesis);
  void RemoveLastHypothesis() {
    hypotheses_.pop_back();
    ReleaseJSONString();
  }
  // InternalError when there is a list with this id.
  void AddFrameScores(std::uint32_t listId, std::uint32_t startFrame,
                      std::span<const std::uint32_t> scores);
  void SetStatus(Status status) noexcept { status_ = status; }
  void SetFxFrames(FxFrames frames) noexcept { fxFrames_ = frames; }
  void SetContrastMapScale(std::uint32_t scale) noexcept { contrastMapScale_ = scale; }
  // By so many bits the scores of hypotheses are coarser than the threshold of UpdateIsSpeech.
  void SetScoreShift(std::uint32_t shift) noexcept { scoreShift_ = shift; }
  // Applied to every hypothesis.
  void TransformHypotheses(IHypothesisTransform& transform);

  // --- what a recogniser adds ---
  // Sets all times from frames. It also moves the front end's frames, so it runs once.
  void MapFrames(const IFrameMapper& mapper);
  // A best hypothesis whose score is above `threshold` is no speech. Without hypotheses nothing
  // changes.
  void UpdateIsSpeech(std::uint32_t threshold) noexcept;
  void RejectAsNotSpeech() noexcept;
  void SetTimeoutState(TimeoutState state) noexcept;
  TimeoutState GetTimeoutState() const noexcept { return timeoutState_; }
  // From the clock of the logger and the start of the audio on it; all ones: unknown.
  void ComputeLatencyMs(std::uint32_t startTimeMs) noexcept;
  // Makes the JSON form say all that is known.
  void SetLoggedFlag(bool isLogged) noexcept { isLogged_ = isLogged; }
  bool GetLoggedFlag() const noexcept { return isLogged_; }

  // --- reading; an ArgError ("n") for a hypothesis that isn't there ---
  std::size_t GetNbrHypotheses() const noexcept { return hypotheses_.size(); }
  const NBestHypothesis& BorrowHypothesis(std::size_t n) const;
  Status GetStatus() const noexcept { return status_; }
  // Yes also where nothing was found: look at the number of hypotheses first.
  IsSpeech GetIsSpeech() const noexcept;
  // By the thresholds of the context.
  IsInGrammar GetIsInGrammar() const;
  std::uint32_t GetContrastMapScale() const noexcept { return contrastMapScale_; }

  // The words that have a text, joined by blanks; nothing without any.
  std::optional<std::string> FetchHypothesisText(std::size_t n) const;
  // Of the items `first` to `last`, both included.
  std::optional<std::string> FetchHypothesisSubText(std::size_t n, std::size_t first,
                                                    std::size_t last) const;
  std::size_t GetNbrWords(std::size_t n) const;
  std::vector<std::string_view> GetWords(std::size_t n) const;  // those with a text
  std::vector<CtxUserId> GetWordUserIds(std::size_t n) const;   // of the words that have one

  // Tags in the order in which they open.
  struct Tag {
    std::optional<std::string_view> name;
    CtxUserId userId;
    friend bool operator==(const Tag&, const Tag&) = default;
  };
  std::vector<Tag> GetTags(std::size_t n) const;
  // The words, or the user ids of words, between the first marker of a tag and the next.
  std::vector<std::string_view> FindTagWords(std::size_t n, const Tag& tag) const;
  std::vector<CtxUserId> FindTagUserIds(std::size_t n, const Tag& tag) const;
  // The words under every occurrence of the tag.
  std::vector<std::string_view> FetchTagText(std::size_t n, const Tag& tag) const;

  struct FrameScores {
    std::uint32_t listId;
    std::uint32_t startFrame;
    std::vector<std::uint32_t> scores;
  };
  const FrameScores* FindFrameScores(std::uint32_t listId) const noexcept;  // null: none
  std::span<const FrameScores> GetFrameScores() const noexcept { return frameScores_; }

  // Writes into a stream that may have begun; the stream isn't closed. JSONNBestResultBuilder reads
  // the text.
  void Archive(BlockStreamWriter& writer) override;

  // --- IResult ---
  ICtx* BorrowCtx() const override { return context_.get(); }
  // Of the first hypothesis: from its first word to its last one.
  Times GetTimesMs() const override;
  FxFrames GetFxFrameIndices() const override { return fxFrames_; }
  std::uint32_t GetFxEOSTimeMs() const override { return fxEOSTimeMs_; }
  std::uint32_t GetLatencyMs() const override { return latencyMs_; }

 protected:
  JSONObject MakeJSONTree() const override;

 private:
  std::size_t maxHypotheses_;
  Ref<ICtx> context_;
  std::vector<NBestHypothesis> hypotheses_;
  Status status_ = Status::Normal;
  TimeoutState timeoutState_ = TimeoutState::None;
  bool isNotSpeech_ = false;
  bool isLogged_ = false;
  std::vector<FrameScores> frameScores_;
  FxFrames fxFrames_{0, kNoFrame};
  std::uint32_t fxEOSTimeMs_ = kNoFrame;
  std::uint32_t latencyMs_ = 0;
  std::uint32_t contrastMapScale_ = 0;
  std::uint32_t scoreShift_ = 0;
};

// The result of a search that found no sentence. `context` may be null.
Ref<NBestResult> MakeEmptyNBestResult(Ref<ICtx> context, bool limitExceeded, bool stopped);

}  // namespace tessal
