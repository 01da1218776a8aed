/*
 * Keeps an utterance's samples in one growing buffer and hands them out in two ways. Append() adds
 * at the end; FetchPCMAudio() gives the whole buffer and counts it in `fetched_` until
 * ReturnPCMAudio() was called as often, while BorrowBufferedPCM() gives what wasn't lent yet.
 * Where a change would touch samples that a host has fetched, the pool goes on with a new buffer,
 * and `fetched_` keeps the old one alive. A mode other than Off must be set before audio is asked
 * for, and a sampling frequency before times are worked out.
 */
#include "tessal/audio/frontend/pcm_buffer_pool.h"

#include <algorithm>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::size_t kStep = 80000;  // samples by which the buffer grows

std::shared_ptr<std::vector<std::int16_t>> MakeBuffer(std::size_t size) {
  auto buffer = std::make_shared<std::vector<std::int16_t>>();
  buffer->reserve(size);
  return buffer;
}

}  // namespace

void PCMBufferPool::SetMode(Mode mode) {
  if (mode == Mode::Off) {
    // Fetched buffers outlive this, as `fetched_` shares them, so hosts can still return them.
    buffer_ = nullptr;
    borrowable_ = lent_ = 0;
  } else if (!buffer_) {
    buffer_ = MakeBuffer(kStep);
  }
  mode_ = mode;
}

void PCMBufferPool::SetSamplingFrequency(std::uint32_t hz) noexcept {
  samplingFrequency_ = hz;
  bandLimit_ = hz / 2;
}

// Call it after SetSamplingFrequency(), which resets the limit. At 8000 Hz, 3400 stays and 8000
// becomes 4000.
void PCMBufferPool::SetBandLimit(std::uint32_t hz) noexcept {
  bandLimit_ = std::min(hz, samplingFrequency_ / 2);
}

bool PCMBufferPool::IsHeld() const noexcept {
  return std::ranges::find(fetched_, buffer_, &Fetched::buffer) != fetched_.end();
}

std::uint32_t PCMBufferPool::ToMs(std::uint64_t sample) const noexcept {
  // Rounds to the nearest ms: at 16000 Hz sample 7 gives 0, sample 8 gives 1. The frequency must
  // not be 0 here.
  return static_cast<std::uint32_t>((1000 * sample + samplingFrequency_ / 2) / samplingFrequency_);
}

void PCMBufferPool::Append(std::span<const std::int16_t> samples) {
  if (mode_ == Mode::Off) return;
  // Lent samples go only now, since the borrower may read them until this call. Fetch mode keeps
  // them, so that a fetch still gives the whole utterance.
  const bool dropsLent = lent_ != 0 && mode_ == Mode::Borrow;
  // Behind what a host holds there may be room: it sees only what there was.
  if (buffer_->size() + samples.size() > buffer_->capacity() || (dropsLent && IsHeld())) {
    Buffer larger = MakeBuffer(buffer_->size() + samples.size() + kStep);
    *larger = *buffer_;
    buffer_ = std::move(larger);
  }
  if (dropsLent) {
    buffer_->erase(buffer_->begin(), buffer_->begin() + static_cast<std::ptrdiff_t>(lent_));
    // The front was cut off, but times must go on counting from the same start.
    startSample_ += lent_;
  }
  lent_ = 0;
  buffer_->insert(buffer_->end(), samples.begin(), samples.end());
  borrowable_ += samples.size();
}

void PCMBufferPool::Clear() {
  borrowable_ = lent_ = 0;
  startSample_ = 0;
  if (!buffer_) return;
  if (IsHeld()) {
    buffer_ = MakeBuffer(kStep);
  } else {
    buffer_->clear();
  }
}

void PCMBufferPool::Reset() {
  Clear();
  wasRestarted_ = hasLent_ = false;
}

void PCMBufferPool::Restart() {
  Clear();
  // A second restart before the next borrowing must not lose the message of the first.
  wasRestarted_ = wasRestarted_ || hasLent_;
  hasLent_ = false;
}

PCMBufferPool::Audio PCMBufferPool::FetchPCMAudio() {
  if (mode_ == Mode::Off) throw InternalError(0x7de6508f, "No audio is kept");
  if (buffer_->empty()) {
    ++nbrNullFetches_;
    return {};
  }
  const auto found = std::ranges::find(fetched_, buffer_, &Fetched::buffer);
  if (found != fetched_.end()) {
    ++found->count;
  } else {
    fetched_.push_back({buffer_, 1});
  }
  return {*buffer_, ToMs(startSample_), buffer_};
}

void PCMBufferPool::ReturnPCMAudio(const std::int16_t* samples) {
  if (samples == nullptr) {
    if (nbrNullFetches_ == 0) {
      throw ArgError(
          "pAudioPCM: Returning a NULL buffer, but no NULL buffer was ever fetched or all have "
          "already been returned");
    }
    --nbrNullFetches_;
    return;
  }
  const auto found = std::ranges::find_if(
      fetched_, [samples](const Fetched& fetched) { return fetched.buffer->data() == samples; });
  if (found == fetched_.end()) {
    if (buffer_ && buffer_->data() == samples) {
      throw ArgError("pAudioPCM: The returned buffer pointer has already been returned");
    }
    throw ArgError(
        "pAudioPCM: The returned buffer pointer is not equal to a fetched buffer or it was already "
        "returned earlier");
  }
  if (--found->count == 0) fetched_.erase(found);
}

PCMBufferPool::Audio PCMBufferPool::BorrowBufferedPCM(bool& wasRestarted) {
  if (mode_ == Mode::Off) throw InternalError(0x7de6508e, "No audio is kept");
  wasRestarted = std::exchange(wasRestarted_, false);
  if (borrowable_ == 0) return {};
  const std::size_t begin = buffer_->size() - borrowable_;
  // Adds up, since several calls may come before the next Append() drops what they lent.
  lent_ += std::exchange(borrowable_, 0);
  hasLent_ = true;
  return {std::span(*buffer_).subspan(begin), ToMs(startSample_ + begin)};
}

}  // namespace tessal
