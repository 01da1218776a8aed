// The memory through which utterances go from one thread to another, with nothing else between the
// two. The host allocates the block and gives it to a MThreadBufWriter and a MThreadBufReader.
//
//   header                         marks, numbers of utterances, positions
//   tables                         100 events, 100 observations, 100 parameters
//   tags                           for each frame slot: whose frame it holds
//   slots                          a ring of frames
//
// Single words say who owns what. A tag of 0 gives a slot to the writer, the number of an
// utterance gives it to the reader; in the same way a table entry changes hands with its `isFree`.
// So each side touches only what is its own, and the words that pass it on are written last.
//
// Utterances have the numbers 1 to 65535, 1, ... The writer begins a new ring (from slot 0, all of
// it free) when the reader has nothing left to read. It may then still look at something, after a
// stop: see `readerInside`.
//
// Words lie in the byte order of the writer; a reader on another machine converts them.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "tessal/platform/error.h"

namespace tessal {

inline constexpr std::uint32_t MTHREADBUF_HEADER_SIZE = 4648;
inline constexpr std::uint32_t MTHREADBUF_READER_MARK = 0xb7b7b7b7;
inline constexpr std::uint32_t MTHREADBUF_WRITER_MARK = 0xabababab;

// An utterance goes on after an end was noticed.
inline constexpr std::uint32_t kContinuesAfterEnd = 0xcaab64d0;

class SharedBlock {
 public:
  // Of 32 bits, by their place.
  enum class Word : std::uint32_t {
    readerMark = 0,
    writerMark = 4,
    byteOrderMark = 8,
    audioTypeVersion = 12,
    audioTypeRecord = 16,  // 46 words
    audioTypeVersionCheck = 200,
    nbrFrameSlots = 204,
    readerFramePos = 208,  // frames count from the beginning of the ring
    readerEventIndex = 212,
    readerForwardIndex = 216,
    readerCommandIndex = 220,
    framesWaiting = 224,  // kWaiting: the reader has found nothing there
    eventsWaiting = 228,
    forwardsWaiting = 232,
  };
  // Of 16 bits.
  enum class Half : std::uint32_t {
    writerUtterance = 236,      // started last
    readerUtterance = 238,      // done last
    abortUtterance = 240,       // stopped last
    ringFirstUtterance = 242,   // with which this ring began
    readerHoldUtterance = 244,  // the producer is to wait: the reader decides how to go on
    readerInside = 246,         // 1 while the reader looks into ring or tables
  };
  static constexpr std::uint32_t kWaiting = 0xFFFFFFFF;
  static constexpr std::uint32_t kTableSize = 100;

  // An event has its frame and its kind first, an observation its kind, a parameter its id.
  struct Table {
    std::uint32_t place;
    std::uint32_t entrySize;
    std::uint32_t nbrValues;
  };
  static constexpr Table kEvents{248, 16, 3};
  static constexpr Table kForwards{1848, 16, 3};
  static constexpr Table kCommands{3448, 12, 2};
  static constexpr std::uint32_t kFrameOffsetEvent = 12;  // among the kinds of events

  SharedBlock() = default;
  // LimitError when it is too small or too large, ArgError when it doesn't lie at a multiple of 4.
  SharedBlock(std::byte* data, std::uint64_t size)
      : data_(data), size_(static_cast<std::uint32_t>(size)) {
    if (size < MTHREADBUF_HEADER_SIZE) throw LimitError("Shared memory too small");
    if (size > 0xFFFFFFFF) throw LimitError("Shared memory too large");
    if (reinterpret_cast<std::uintptr_t>(data) % 4 != 0) {
      throw ArgError("pSharedMemory : It doesn't begin at a multiple of 4");
    }
  }
  explicit operator bool() const noexcept { return data_ != nullptr; }
  std::uint32_t size() const noexcept { return size_; }

  // Words are read and written in the order that `mark` stands for, as the machine reads it.
  void SetByteOrder(std::uint32_t mark) noexcept { order_ = mark; }

  // From the byte order of the block, and back: each conversion undoes itself.
  std::uint32_t Convert(std::uint32_t x) const noexcept {
    if (order_ == kReversed || order_ == kHalvesSwapped) x = x >> 16 | x << 16;
    if (order_ == kReversed || order_ == kBytesInHalvesSwapped) {
      x = (x >> 8 & 0x00ff00ff) | (x & 0x00ff00ff) << 8;
    }
    return x;
  }
  std::uint16_t Convert(std::uint16_t x) const noexcept {
    if (order_ != kReversed && order_ != kBytesInHalvesSwapped) return x;
    return static_cast<std::uint16_t>(x >> 8 | x << 8);
  }

  std::uint32_t Get(Word word) const noexcept { return Get32(static_cast<std::uint32_t>(word)); }
  void Set(Word word, std::uint32_t value) noexcept {
    Set32(static_cast<std::uint32_t>(word), value);
  }
  std::uint16_t Get(Half half) const noexcept { return Get16(static_cast<std::uint32_t>(half)); }
  void Set(Half half, std::uint16_t value) noexcept {
    Set16(static_cast<std::uint32_t>(half), value);
  }
  // As it lies there; i < 46.
  std::uint32_t GetAudioTypeWord(std::uint32_t i) const noexcept {
    return At<std::uint32_t>(16 + 4 * i).load(std::memory_order_acquire);
  }
  void SetAudioTypeWord(std::uint32_t i, std::uint32_t value) noexcept {
    At<std::uint32_t>(16 + 4 * i).store(value, std::memory_order_release);
  }

  // --- tables ---
  std::uint16_t GetUtterance(const Table& table, std::uint32_t index) const noexcept {
    return Get16(table.place + index * table.entrySize);
  }
  bool IsFree(const Table& table, std::uint32_t index) const noexcept {
    return Get16(table.place + index * table.entrySize + 2) != 0;
  }
  void SetFree(const Table& table, std::uint32_t index, bool isFree) noexcept {
    Set16(table.place + index * table.entrySize + 2, isFree ? 1 : 0);
  }
  std::uint32_t GetValue(const Table& table, std::uint32_t index, std::uint32_t i) const noexcept {
    return Get32(table.place + index * table.entrySize + 4 + 4 * i);
  }
  void Fill(const Table& table, std::uint32_t index, std::uint16_t utterance,
            const std::uint32_t* values) noexcept {
    const std::uint32_t place = table.place + index * table.entrySize;
    Set16(place, utterance);
    for (std::uint32_t i = 0; i < table.nbrValues; ++i) Set32(place + 4 + 4 * i, values[i]);
    SetFree(table, index, false);
  }

  // --- frames ---
  std::uint32_t CountSlots(std::uint32_t frameSize) const noexcept {
    return (size_ - MTHREADBUF_HEADER_SIZE) / (frameSize + 2);
  }
  std::uint16_t GetTag(std::uint32_t slot) const noexcept {
    return Get16(MTHREADBUF_HEADER_SIZE + 2 * slot);
  }
  void SetTag(std::uint32_t slot, std::uint16_t utterance) noexcept {
    Set16(MTHREADBUF_HEADER_SIZE + 2 * slot, utterance);
  }
  // May lie at any address.
  std::byte* Frame(std::uint32_t slot, std::uint32_t nbrSlots, std::uint32_t frameSize) noexcept {
    return data_ + MTHREADBUF_HEADER_SIZE + std::size_t{2} * nbrSlots +
           std::size_t{slot} * frameSize;
  }

 private:
  static constexpr std::uint32_t kReversed = 0x01020304, kHalvesSwapped = 0x02010403,
                                 kBytesInHalvesSwapped = 0x03040102;

  template <class T>
  std::atomic_ref<T> At(std::uint32_t place) const noexcept {
    return std::atomic_ref<T>(*reinterpret_cast<T*>(data_ + place));
  }
  // Both sides write one word and then read another that the other side writes: that needs the
  // strictest order.
  std::uint32_t Get32(std::uint32_t place) const noexcept {
    return Convert(At<std::uint32_t>(place).load());
  }
  void Set32(std::uint32_t place, std::uint32_t value) noexcept {
    At<std::uint32_t>(place).store(Convert(value));
  }
  std::uint16_t Get16(std::uint32_t place) const noexcept {
    return Convert(At<std::uint16_t>(place).load());
  }
  void Set16(std::uint32_t place, std::uint16_t value) noexcept {
    At<std::uint16_t>(place).store(Convert(value));
  }

  std::byte* data_ = nullptr;
  std::uint32_t size_ = 0;
  std::uint32_t order_ = 0x04030201;
};

// The number of the utterance that follows.
constexpr std::uint16_t NextUtterance(std::uint16_t utterance) noexcept {
  return utterance == 0xFFFF ? 1 : static_cast<std::uint16_t>(utterance + 1);
}

}  // namespace tessal
