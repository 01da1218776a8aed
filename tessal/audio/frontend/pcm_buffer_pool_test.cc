/*
 * Drives the pool with random calls and compares it with a plain list of all samples since the
 * last beginning. The fixture's Append(), Begin() and Borrow() each do the same to the pool and to
 * the list, and Borrow() checks that both agree. The tests choose the mode and mix these steps
 * with fetches and returns; one more test looks at the band limit.
 */
#include "tessal/audio/frontend/pcm_buffer_pool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <utility>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using Samples = std::vector<std::int16_t>;

// Compared with plain lists: all samples since speech began, and how many of them were lent.
class PCMBufferPoolTest : public ::testing::Test {
 protected:
  // 16 samples are one ms in the tests that compare times.
  PCMBufferPoolTest() { pool_.SetSamplingFrequency(16000); }

  void Append(std::size_t count) {
    Samples samples(count);
    for (std::int16_t& sample : samples) sample = static_cast<std::int16_t>(random_());
    pool_.Append(samples);
    all_.insert(all_.end(), samples.begin(), samples.end());
  }
  void Begin(bool isNewUtterance) {
    if (isNewUtterance) {
      pool_.Reset();
    } else {
      pool_.Restart();
    }
    // The pool tells of a restart only if something was lent before it. An untold one survives
    // further restarts, but not a new utterance.
    isRestartToTell_ = !isNewUtterance && (isRestartToTell_ || hasLent_);
    hasLent_ = false;
    all_.clear();
    nbrLent_ = 0;
  }
  void Borrow() {
    bool wasRestarted = false;
    const PCMBufferPool::Audio audio = pool_.BorrowBufferedPCM(wasRestarted);
    EXPECT_EQ(wasRestarted, std::exchange(isRestartToTell_, false));
    EXPECT_TRUE(std::ranges::equal(audio.samples, std::span(all_).subspan(nbrLent_)));
    // Without new samples the pool gives an empty result whose start time is just the default, so
    // there is no time to compare.
    if (nbrLent_ == all_.size()) return;
    // Rounded as the pool does it: 7 samples give 0 ms, 8 give 1.
    EXPECT_EQ(audio.startMs, (nbrLent_ + 8) / 16);
    nbrLent_ = all_.size();
    hasLent_ = true;
  }

  std::mt19937 random_{testing::Seed(1)};
  PCMBufferPool pool_;
  Samples all_;
  std::size_t nbrLent_ = 0;
  bool hasLent_ = false, isRestartToTell_ = false;
};

TEST_F(PCMBufferPoolTest, LendsEachSampleOnce) {
  pool_.SetMode(PCMBufferPool::Mode::Borrow);
  for (int step = 0; step < 3000; ++step) {
    const std::uint32_t kind = random_() % 20;
    if (kind == 0) {
      Begin(true);
    } else if (kind <= 2) {
      Begin(false);
    } else if (kind <= 10) {
      Borrow();
    } else {
      Append(random_() % 300);
    }
  }
}

// What a host has fetched stays as it was until it is given back as often as it was fetched.
TEST_F(PCMBufferPoolTest, KeepsWhatWasFetched) {
  pool_.SetMode(PCMBufferPool::Mode::Fetch);
  struct Fetched {
    PCMBufferPool::Audio audio;
    Samples expected;
  };
  std::vector<Fetched> fetched;
  for (int step = 0; step < 3000; ++step) {
    const std::uint32_t kind = random_() % 40;
    if (kind == 0) {
      // Drops the audio, but not what was fetched, which must still be readable and returnable.
      // The flags about lending stay as they are on both sides.
      pool_.SetMode(PCMBufferPool::Mode::Off);
      pool_.SetMode(PCMBufferPool::Mode::Fetch);
      all_.clear();
      nbrLent_ = 0;
    } else if (kind <= 2) {
      Begin(kind == 1);
    } else if (kind <= 4) {
      Borrow();  // hosts may do both
    } else if (kind <= 12) {
      fetched.push_back({pool_.FetchPCMAudio(), all_});
      // Gives up the test's own share, so that the samples live on only if the pool keeps them.
      fetched.back().audio.owner = nullptr;
      // While fetching, nothing is cut off at the front, also after borrowing, so the audio starts
      // at 0.
      EXPECT_EQ(fetched.back().audio.startMs, 0u);
    } else if (kind <= 21 && !fetched.empty()) {
      const std::size_t which = random_() % fetched.size();
      const auto& [audio, expected] = fetched[which];
      EXPECT_TRUE(std::ranges::equal(audio.samples, expected));
      // An empty fetch gives a null pointer. Such fetches are counted too, so null must be
      // returned as often as it was given.
      EXPECT_EQ(audio.samples.data() == nullptr, expected.empty());
      pool_.ReturnPCMAudio(audio.samples.data());
      fetched.erase(fetched.begin() + static_cast<std::ptrdiff_t>(which));
    } else {
      // 90000 samples are more than the 80000 by which the buffer grows, so even an empty one has
      // to be replaced.
      Append(kind == 39 ? 90000 : random_() % 3000);
    }
  }
  for (const Fetched& one : fetched) {
    EXPECT_TRUE(std::ranges::equal(one.audio.samples, one.expected));
    pool_.ReturnPCMAudio(one.audio.samples.data());
  }
  // By now all is returned, and the list's memory was never the pool's.
  EXPECT_THROW(pool_.ReturnPCMAudio(all_.data()), ArgError);
  EXPECT_THROW(pool_.ReturnPCMAudio(nullptr), ArgError);
}

TEST_F(PCMBufferPoolTest, KnowsTheBandOfItsSamples) {
  pool_.SetSamplingFrequency(8000);
  EXPECT_EQ(pool_.GetBandLimit(), 4000u);
  pool_.SetBandLimit(3400);
  EXPECT_EQ(pool_.GetBandLimit(), 3400u);
  pool_.SetBandLimit(8000);
  EXPECT_EQ(pool_.GetBandLimit(), 4000u);
  // No mode was set, so the pool is still off.
  EXPECT_THROW(pool_.FetchPCMAudio(), InternalError);
}

}  // namespace
}  // namespace tessal
