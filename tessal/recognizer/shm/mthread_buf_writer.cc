/*
 * Puts the frames, events, forwarded observations and parameters of utterances into a shared
 * block, from which a reader in another thread takes them. Frames go into a ring of tagged slots,
 * the rest into three circular tables, and entries bear the number of their utterance. After
 * SetSharedMemory, Open and SetAudioType, in which the block may also come later, Start picks the
 * next number and PushData is called until its result has an end. Several utterances may wait in
 * the block as long as their format is the same; once nothing is unread, Start empties ring and
 * tables and may change the format.
 */
#include "tessal/recognizer/shm/mthread_buf_writer.h"

#include <cstring>
#include <thread>

#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"

namespace tessal {

using Word = SharedBlock::Word;
using Half = SharedBlock::Half;

MThreadBufWriter::MThreadBufWriter() : ConfigObject(std::pmr::new_delete_resource()) {
  params_.AddPublicParam(kContinuesAfterEnd, 0, ParameterCheck_Boolean);
}

MThreadBufWriter::~MThreadBufWriter() {
  FirstFailure ignored;
  // Stop has to come first, since RemoveSharedMemory refuses while an utterance is running.
  if (isRunning_) ignored.Try([&] { Stop(); });
  ignored.Try([&] { RemoveSharedMemory(); });
}

std::uint32_t MThreadBufWriter::GetState() const noexcept {
  if (isRunning_) return kWriterRunning;
  if (isOpen_) return block_ ? kWriterReady : kWriterOpen;
  return block_ ? kWriterClosedWithBlock : kWriterClosed;
}

void MThreadBufWriter::Require(bool holds, const char* message) const {
  if (!holds) throw StateError(GetState(), message);
}

void MThreadBufWriter::CheckReader() const {
  if (block_.Get(Word::readerMark) != MTHREADBUF_READER_MARK) {
    throw InconsistentError(
        "The shared memory has been removed from the MThreadBufReader object or has been modified "
        "somehow.");
  }
}

// The block.

void MThreadBufWriter::SetSharedMemory(std::byte* data, std::uint64_t size) {
  CheckNotRunning();
  Require(!block_, "Shared memory was set already");
  SharedBlock block(data, size);
  // Tested on a local copy, so that a refusal leaves this object without a block.
  if (block.Get(Word::writerMark) == MTHREADBUF_WRITER_MARK)
    throw DataError("pSharedMemory : Another writer has it");
  block_ = block;
  // A reader that is there may be in the middle of an utterance of the last writer. Numbers that
  // begin anew would give that one's number to the next, so they go on, and all until now is
  // stopped. What belongs to the reader stays as it is.
  if (block_.Get(Word::readerMark) == MTHREADBUF_READER_MARK &&
      block_.Get(Word::byteOrderMark) == kNativeByteOrder) {
    // With the two numbers equal nothing counts as unread, which lets UpdateAudioType below write
    // the new format at once. The version goes on from the old one, so a changed format gets a
    // number that differs from the last.
    block_.Set(Half::abortUtterance, block_.Get(Half::writerUtterance));
    version_ = block_.Get(Word::audioTypeVersion);
  } else {
    block_.Set(Word::byteOrderMark, kNativeByteOrder);
    block_.Set(Word::nbrFrameSlots, 0);
    // Three equal numbers mean that nothing is unread; the first Start goes on from 1.
    block_.Set(Half::writerUtterance, 1);
    block_.Set(Half::readerUtterance, 1);
    block_.Set(Half::abortUtterance, 1);
    block_.Set(Half::readerHoldUtterance, 0);
    block_.Set(Half::readerInside, 0);
    version_ = 0;
  }
  UpdateAudioType();
  // The mark goes in last, when the numbers and the format are in place.
  block_.Set(Word::writerMark, MTHREADBUF_WRITER_MARK);
}

void MThreadBufWriter::RemoveSharedMemory() {
  CheckNotRunning();
  if (!block_) return;
  // Only the mark is cleared. The numbers stay, so that the next writer can go on from them while
  // the reader keeps the block.
  block_.Set(Word::writerMark, 0);
  block_ = SharedBlock();
}

// A slot takes two bytes beyond its frame, and there is one slot more than the time needs: 100
// frames of 320 bytes take the header and 101 * 322 = 32522 bytes. Without a format the answer is
// 0. The call may also write a format into the block that had to wait until now.
std::uint64_t MThreadBufWriter::GetRequiredMemorySize(std::uint32_t ms) {
  if (frameSize_ == 0 || type_.GetFrameShift() == 0) return 0;
  const std::uint64_t nbrFrames = type_.Timing().MsToFrames(ms);
  UpdateAudioType();
  return MTHREADBUF_HEADER_SIZE + (nbrFrames + 1) * (frameSize_ + 2);
}

// Looking at the newest number is enough, as utterances are done in order: with writer 7 and
// reader 5 something is unread, with reader 7 or abort 7 nothing is. REQUIRES: a block.
bool MThreadBufWriter::HasUnreadUtterances() const noexcept {
  const std::uint16_t mine = block_.Get(Half::writerUtterance);
  return mine != block_.Get(Half::readerUtterance) && mine != block_.Get(Half::abortUtterance);
}

bool MThreadBufWriter::IsAudioTypeInBlock() const noexcept {
  std::uint32_t words[sizeof(AudioTypeRecord) / 4];
  std::memcpy(words, &type_.record(), sizeof words);
  for (std::uint32_t i = 0; i < std::size(words); ++i) {
    if (block_.GetAudioTypeWord(i) != words[i]) return false;
  }
  return true;
}

// Waits until unread utterances can't be mistaken for it. The reader tells by the two versions
// whether it has read a whole one.
void MThreadBufWriter::UpdateAudioType() {
  // A format that can't be written now stays in type_; SetSharedMemory or a later Start tries
  // again.
  if (!block_ || HasUnreadUtterances()) return;
  if (block_.Get(Word::audioTypeVersion) == version_ &&
      block_.Get(Word::audioTypeVersionCheck) == version_ && IsAudioTypeInBlock()) {
    return;
  }
  ++version_;
  // The order matters: first the version, then the words, the check last. In going from 4 to 5,
  // whoever finds 5 and 4 knows that the words are still changing.
  block_.Set(Word::audioTypeVersion, version_);
  std::uint32_t words[sizeof(AudioTypeRecord) / 4];
  std::memcpy(words, &type_.record(), sizeof words);
  for (std::uint32_t i = 0; i < std::size(words); ++i) block_.SetAudioTypeWord(i, words[i]);
  block_.Set(Word::audioTypeVersionCheck, version_);
}

// Called from Start, and only when nothing is unread, because it frees whatever the ring and the
// tables hold. A block without room for one slot is refused before anything in it changes.
void MThreadBufWriter::ResetRing(std::uint16_t utterance) {
  const std::uint32_t nbrSlots = block_.CountSlots(frameSize_);
  if (nbrSlots == 0) throw LimitError("Shared memory too small");
  // After a stop it may still take a frame, and free a slot with that. It takes no other one.
  while (block_.Get(Half::readerInside) != 0) std::this_thread::yield();
  nbrSlots_ = nbrSlots;
  block_.Set(Word::nbrFrameSlots, nbrSlots);
  block_.Set(Half::ringFirstUtterance, utterance);
  for (std::uint32_t slot = 0; slot < nbrSlots; ++slot) block_.SetTag(slot, 0);
  for (const SharedBlock::Table& table :
       {SharedBlock::kEvents, SharedBlock::kForwards, SharedBlock::kCommands}) {
    for (std::uint32_t i = 0; i < SharedBlock::kTableSize; ++i) block_.SetFree(table, i, true);
  }
  framePos_ = eventIndex_ = forwardIndex_ = commandIndex_ = 0;
  // With all three areas marked as waiting, the first thing that arrives in one of them makes the
  // writer ask for the reader.
  for (const Word marker : {Word::framesWaiting, Word::eventsWaiting, Word::forwardsWaiting}) {
    block_.Set(marker, SharedBlock::kWaiting);
  }
}

// Utterances.

void MThreadBufWriter::SetAudioType(const AudioType& type) {
  CheckNotRunning();
  Require(isOpen_, "It isn't open");
  type_ = type;
  frameSize_ = type.GetFrameSizeBytes();
  UpdateAudioType();
}

void MThreadBufWriter::Open() {
  Require(!isOpen_, "It is open already");
  isOpen_ = true;
}

void MThreadBufWriter::Close() {
  CheckNotRunning();
  Require(isOpen_, "It isn't open");
  // Must come before isOpen_ is cleared, since SetAudioType refuses a writer that isn't open.
  SetAudioType(AudioType());
  isOpen_ = false;
}

void MThreadBufWriter::Start() {
  CheckNotRunning();
  Require(isOpen_, "It isn't open");
  Require(static_cast<bool>(block_), "No shared memory was set");
  if (frameSize_ == 0) throw InternalError(0x7de6509c, "No format of audio");
  if (block_.Get(Word::readerMark) != MTHREADBUF_READER_MARK) {
    throw InconsistentError(
        "MThreadBufWriter_Start: Shared memory setup problem, is the shared memory already set on "
        "the reader?");
  }
  const std::uint16_t utterance = NextUtterance(block_.Get(Half::writerUtterance));
  // Old numbers must not be taken for new ones.
  for (const Half old : {Half::abortUtterance, Half::ringFirstUtterance}) {
    // Numbers have 16 bits and come round again. If 9 is next and abortUtterance still holds 9
    // from an earlier round, the new utterance would count as stopped from its beginning; so the
    // old mark moves to 10, and the Start of 10 moves it on again.
    if (block_.Get(old) == utterance) block_.Set(old, NextUtterance(utterance));
  }
  // When utterances are unread, the ring and the indices go on where they are and the new one
  // queues behind them. Its frames share the slots, hence the same format is needed.
  if (!HasUnreadUtterances()) {
    UpdateAudioType();
    ResetRing(utterance);
  } else if (!IsAudioTypeInBlock()) {
    throw InconsistentError(
        "MThreadBufWriter_Start: The shared memory contains unprocessed utterances. A new "
        "utterance is started, but the AudioType is different from the utterances still in the "
        "shared memory. This is not possible.");
  }
  isWakeUpPending_ = false;
  nbrFrames_ = 0;
  endCode_.reset();
  utteranceNumber_ = utterance;
  // The new number is shown only after the ring and the format are ready, as a waiting reader may
  // begin with it at once.
  block_.Set(Half::writerUtterance, utterance);
  phase_ = Phase::Started;
  isRunning_ = true;
  const ParamValue continues = params_.GetParam(kContinuesAfterEnd);
  continuesAfterEnd_ = continues != 0;
  try {
    // PassParam needs isRunning_, so it can't come earlier. If it fails, Stop marks the number as
    // aborted, or the reader would be left with an utterance that gets no frames.
    PassParam(kContinuesAfterEnd, continues);
  } catch (...) {
    Stop();
    throw;
  }
}

// After PushData has reported an end the writer isn't running any more, so a Stop then begins
// another utterance merely to abort it, and throws whatever Start throws. What a stopped utterance
// left in the ring is cleared by the next Start, for which it no longer counts as unread.
void MThreadBufWriter::Stop() {
  if (!isRunning_) Start();  // so that a reader that waits hears of it
  block_.Set(Half::abortUtterance, utteranceNumber_);
  isRunning_ = false;
  phase_ = Phase::None;
}

// Whoever waits for all three areas is woken by the first that gets something; the data are there
// by then.
void MThreadBufWriter::WakeFor(Word marker) {
  // Has to be found out before the marker is cleared below. The wish is only noted here, because
  // the callers have no event to return; the next PushData hands it on, even one with an empty
  // frame.
  const bool isWaiting = block_.Get(Word::framesWaiting) == SharedBlock::kWaiting &&
                         block_.Get(Word::eventsWaiting) == SharedBlock::kWaiting &&
                         block_.Get(Word::forwardsWaiting) == SharedBlock::kWaiting;
  if (isWaiting) isWakeUpPending_ = true;
  if (block_.Get(marker) == SharedBlock::kWaiting) block_.Set(marker, 0);
}

// False: the table is full.
bool MThreadBufWriter::Put(const SharedBlock::Table& table, std::uint32_t& index,
                           std::initializer_list<std::uint32_t> values) {
  // Fill gets no count, so the caller must give as many values as an entry of that table has:
  // three for events and forwards, two for commands.
  if (!block_.IsFree(table, index)) return false;
  block_.Fill(table, index, utteranceNumber_, values.begin());
  index = (index + 1) % SharedBlock::kTableSize;
  return true;
}

void MThreadBufWriter::PutEvent(std::uint32_t kind, std::uint32_t value) {
  // The position places the event between frames: after 12 stored frames framePos_ is 12, so it
  // comes before the frame with index 12. framePos_ counts on through queued utterances, unlike
  // nbrFrames_, which serves the time within one.
  if (!Put(SharedBlock::kEvents, eventIndex_, {framePos_, kind, value})) {
    throw InternalError(0x7de6509e, "Too many events wait for the reader");
  }
  WakeFor(Word::eventsWaiting);
}

void MThreadBufWriter::SetFrameOffset(std::uint32_t frames) {
  CheckRunning();
  if (phase_ != Phase::Started) throw InternalError(0x7de6509b, "Too late for a frame offset");
  PutEvent(SharedBlock::kFrameOffsetEvent, frames);
  // Times count from the offset: after 50 the first frame is reported at the time of 50 frames.
  nbrFrames_ = frames;
}

void MThreadBufWriter::PassParam(ParamId id, ParamValue value) {
  CheckRunning();
  // No WakeFor here: a parameter alone doesn't call the reader.
  if (!Put(SharedBlock::kCommands, commandIndex_, {id, value})) {
    throw InternalError(0x8de9effd, "Too many parameters wait for the reader");
  }
}

void MThreadBufWriter::ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) {
  CheckRunning();
  CheckReader();
  if (!Put(SharedBlock::kForwards, forwardIndex_,
           {static_cast<std::uint32_t>(observation), a, b})) {
    throw InternalError(0x949c4fb2, "Too many observations wait for the reader");
  }
  WakeFor(Word::forwardsWaiting);
}

void MThreadBufWriter::Notify(Notice notice, std::uint32_t value) {
  CheckRunning();
  CheckReader();
  const auto kind = static_cast<std::uint32_t>(notice);
  // The frame offset shares the table of events with the notices, so its kind is kept for
  // SetFrameOffset.
  if (kind == SharedBlock::kFrameOffsetEvent || notice > Notice::AllSearchesDone) {
    throw InternalError(0x7de6509d);
  }
  if (notice == Notice::Restarted) return;
  // What ends the utterance does so even when the reader can't be told.
  if (notice == Notice::Withdrawn) {
    // Back in Started, a frame offset is allowed again.
    phase_ = Phase::Started;
  } else if (IsEnd(notice)) {
    phase_ = Phase::Ended;
    endCode_ = EndCodeOf(notice);
  }
  PutEvent(kind, value);
}

void MThreadBufWriter::StoreFrame(std::span<const std::byte> frame, AudioEvent& event) {
  if (frame.size() != frameSize_) throw InternalError(0x7de6509a, "Not one frame");
  const std::uint32_t slot = framePos_ % nbrSlots_;
  // A tag other than 0 means that the reader hasn't freed the slot. With 10 slots, position 12
  // needs slot 2 to be free again. Nothing has been changed when this throws.
  if (block_.GetTag(slot) != 0) throw LimitError("Buffer overrun");
  std::memcpy(block_.Frame(slot, nbrSlots_, frameSize_), frame.data(), frame.size());
  // The tag comes after the bytes, since it is what shows the reader that the frame is there.
  block_.SetTag(slot, utteranceNumber_);
  event.bits |= kEventFrameStored;
  if (block_.Get(Word::framesWaiting) == SharedBlock::kWaiting) {
    block_.Set(Word::framesWaiting, 0);
    event.bits |= kEventReaderWanted;
  }
  ++framePos_;
  ++nbrFrames_;
}

bool MThreadBufWriter::IsNearlyFull() const noexcept {
  if (block_.GetTag(framePos_ % nbrSlots_) != 0) return true;
  // Utterances may end and begin without a frame between them, each with its parameters. What is
  // taken lies in one piece before the index.
  constexpr std::uint32_t kParamReserve = 40;
  // One look is enough for 40 entries: with commandIndex_ 10 in a table of more than 49, a free
  // entry 49 means that 10 to 49 are free, because taken ones end just before the index.
  const std::uint32_t last = (commandIndex_ + kParamReserve - 1) % SharedBlock::kTableSize;
  if (!block_.IsFree(SharedBlock::kCommands, last)) return true;
  constexpr std::uint32_t kReserve = 5;
  for (std::uint32_t i = 0; i < kReserve; ++i) {
    const auto isTaken = [&](const SharedBlock::Table& table, std::uint32_t index) {
      return !block_.IsFree(table, (index + i) % SharedBlock::kTableSize);
    };
    if (isTaken(SharedBlock::kEvents, eventIndex_)) return true;
    if (isTaken(SharedBlock::kForwards, forwardIndex_)) return true;
  }
  return false;
}

PushResult MThreadBufWriter::PushData(std::span<const std::byte> frame) {
  CheckRunning();
  PushResult result;
  AudioEvent& event = result.event;
  // Taken before the frame is counted, so an event bears the time at which this frame begins.
  const std::uint32_t timeMs = type_.Timing().FramesToMs(nbrFrames_);
  if (phase_ == Phase::Started && !frame.empty()) phase_ = Phase::Flowing;
  // The reader is done with this utterance, so a frame given now is dropped. An end that Notify
  // has recorded takes precedence over ByReader.
  if (block_.Get(Half::readerUtterance) == utteranceNumber_) {
    result.ended = endCode_.value_or(EndCode::ByReader);
    event.bits |= kEventUtteranceEnd;
  } else if (phase_ == Phase::Ended) {
    if (!frame.empty()) throw InternalError(0x7de65099, "The audio has ended");
    event.bits |= kEventUtteranceEnd;
    if (continuesAfterEnd_) {
      // The end is reported once without closing the utterance, and frames are taken again.
      // endCode_ stays, and becomes the result when the reader finishes.
      phase_ = Phase::Flowing;
    } else {
      result.ended = endCode_;
    }
  } else if (!frame.empty()) {
    StoreFrame(frame, event);
  }
  if (std::exchange(isWakeUpPending_, false)) event.bits |= kEventReaderWanted;
  if (!result.ended) {
    if (IsNearlyFull()) {
      event.bits |= kEventNearlyFull;
      result.more = true;
    }
    if (block_.Get(Half::readerHoldUtterance) == utteranceNumber_) result.more = true;
  } else {
    // The writer leaves the utterance by itself, and the next Start may follow at once.
    isRunning_ = false;
    phase_ = Phase::None;
  }
  if (event) {
    event.timeMs = timeMs;
    event.source = this;
  } else {
    event = {};
  }
  return result;
}

}  // namespace tessal
