// A copy of an utterance's audio, for hosts that want to hear it.
//
// A host fetches all of it as one buffer, which it must return, or borrows what is new, again and
// again. Fetched buffers stay as they are, whatever happens meanwhile, also to the front end.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <span>
#include <vector>

namespace tessal {

class PCMBufferPool {
 public:
  enum class Mode { Off, Fetch, Borrow };
  struct Audio {
    std::span<const std::int16_t> samples;  // null: there is none
    std::uint32_t startMs = 0;              // since speech began; a front end: in the stream
    std::shared_ptr<const void> owner{};    // of fetched samples
  };

  void SetMode(Mode mode);
  // Of the samples that come.
  void SetSamplingFrequency(std::uint32_t hz) noexcept;
  void SetBandLimit(std::uint32_t hz) noexcept;
  std::uint32_t GetSamplingFrequency() const noexcept { return samplingFrequency_; }
  std::uint32_t GetBandLimit() const noexcept { return bandLimit_; }

  void Append(std::span<const std::int16_t> samples);
  // A new utterance.
  void Reset();
  // The speech so far was none.
  void Restart();

  // InternalError while no audio is kept.
  Audio FetchPCMAudio();
  // ArgError for what wasn't fetched or has been returned.
  void ReturnPCMAudio(const std::int16_t* samples);
  // What came since the last call; good until the next frame. `wasRestarted`: what was lent before
  // doesn't belong to this speech.
  Audio BorrowBufferedPCM(bool& wasRestarted);

 private:
  using Buffer = std::shared_ptr<std::vector<std::int16_t>>;
  struct Fetched {
    Buffer buffer;
    std::uint32_t count;
  };

  bool IsHeld() const noexcept;
  std::uint32_t ToMs(std::uint64_t sample) const noexcept;
  void Clear();

  Mode mode_ = Mode::Off;
  Buffer buffer_;  // null while off
  std::list<Fetched> fetched_;
  std::uint32_t nbrNullFetches_ = 0;
  std::size_t borrowable_ = 0;  // samples at the end that weren't lent yet
  std::size_t lent_ = 0;        // by the last calls; they go with the next frame
  std::uint64_t startSample_ = 0;
  std::uint32_t samplingFrequency_ = 0;
  std::uint32_t bandLimit_ = 0;
  bool wasRestarted_ = false;
  bool hasLent_ = false;  // since the last restart
};

}  // namespace tessal
