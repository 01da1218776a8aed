// The reader's hand on a SharedBlock: takes frames and table entries out of it, one utterance after
// the other. What they mean is the business of the MThreadBufReader.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "tessal/audio/chain.h"
#include "tessal/recognizer/shm/shared_block.h"

namespace tessal {

// REQUIRES, of all but the first three: memory.
class SharedBlockReader {
 public:
  using Entry = std::array<std::uint32_t, 3>;

  // ArgError when another reader has the memory.
  void SetMemory(std::byte* data, std::uint64_t size);
  void RemoveMemory() noexcept;
  explicit operator bool() const noexcept { return static_cast<bool>(block_); }

  // Whether a writer has the memory, too.
  bool FindWriter() noexcept;
  // The format of its frames, all but them in native byte order. None: after a stop it begins anew.
  std::optional<AudioTypeRecord> ReadAudioType();
  // Of that format. REQUIRES: before frames are taken.
  void SetFrameSize(std::uint32_t bytes) noexcept { frameSize_ = bytes; }

  // --- utterances ---
  // Whether there is another one than those that are done, or than the current one.
  bool HasNewUtterance() const noexcept;
  bool HasLaterUtterance() const noexcept;
  // Whether the writer has stopped one that isn't done.
  bool IsAbortPending() const noexcept;
  // Makes the next one the current one. False: the writer has stopped it. DataError when it can't
  // lie where the writer says.
  bool BeginUtterance();
  // Nobody wants the next one.
  void SkipUtterance();
  // Frees what is left of it. Nothing of the block is touched between this and the next utterance:
  // the writer may begin a new ring at once.
  void FinishUtterance();

  // --- the current utterance ---
  // How many frames were taken since the ring began.
  std::uint32_t GetPosition() const noexcept { return framePos_; }
  bool HasFrame() noexcept;
  // Into `to`; null: nobody wants it. False: none is there.
  bool TakeFrame(std::byte* to) { return TakeFrame(current_, to); }
  // The one that is `ahead` frames behind the next one, which stays where it is.
  bool CopyFrame(std::uint32_t ahead, std::byte* to);
  std::optional<Entry> TakeEntry(const SharedBlock::Table& table) {
    return TakeEntry(table, current_, std::nullopt);
  }
  // Only one that came before the next frame.
  std::optional<Entry> TakeEvent() { return TakeEntry(SharedBlock::kEvents, current_, framePos_); }
  // The last event of the kind that waits, or the first one.
  std::optional<Entry> FindEvent(Notice kind, bool isLast);
  bool HasNothing() noexcept;
  // From now on the writer tells when there is something.
  void BeginWaiting() noexcept;

  // While it lives, the producer is held back.
  class Hold {
   public:
    explicit Hold(SharedBlockReader& reader) noexcept;
    ~Hold();
    Hold(const Hold&) = delete;

   private:
    SharedBlock& block_;
  };

 private:
  // Stands around each look at ring and tables. After a stop the writer may begin a new ring, but
  // waits for the look that has begun; and nothing may be looked at any more.
  class Look {
   public:
    explicit Look(SharedBlockReader& reader) noexcept;
    ~Look();
    Look(const Look&) = delete;
    explicit operator bool() const noexcept { return isAllowed_; }

   private:
    SharedBlock& block_;
    bool isAllowed_;
  };

  // REQUIRES: a look. In a new ring with frames of another size other bytes may stand there.
  bool HasFrame(std::uint32_t position, std::uint16_t utterance) const noexcept;
  bool HasEntry(const SharedBlock::Table& table, std::uint32_t index,
                std::uint16_t utterance) const noexcept;
  bool TakeFrame(std::uint16_t utterance, std::byte* to);
  std::optional<Entry> TakeEntry(const SharedBlock::Table& table, std::uint16_t utterance,
                                 std::optional<std::uint32_t> frame);
  std::uint32_t& IndexOf(const SharedBlock::Table& table) noexcept;
  void LearnByteOrder() noexcept;
  void TakeUtterance();
  bool HasRoomFor(std::uint32_t frameSize) const noexcept;
  void DiscardRest(std::uint16_t utterance);

  SharedBlock block_;
  std::uint32_t frameSize_ = 0;
  std::uint32_t nbrSlots_ = 0;
  std::uint32_t framePos_ = 0;
  std::uint32_t eventIndex_ = 0, forwardIndex_ = 0, commandIndex_ = 0;
  std::uint16_t current_ = 0;
};

}  // namespace tessal
