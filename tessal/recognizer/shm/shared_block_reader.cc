#include "tessal/recognizer/shm/shared_block_reader.h"

#include <cstring>
#include <iterator>
#include <span>

#include "tessal/platform/error.h"

namespace tessal {

using Word = SharedBlock::Word;
using Half = SharedBlock::Half;

// Looks.

SharedBlockReader::Look::Look(SharedBlockReader& reader) noexcept : block_(reader.block_) {
  block_.Set(Half::readerInside, 1);
  isAllowed_ = !reader.IsAbortPending();
}

SharedBlockReader::Look::~Look() { block_.Set(Half::readerInside, 0); }

SharedBlockReader::Hold::Hold(SharedBlockReader& reader) noexcept : block_(reader.block_) {
  block_.Set(Half::readerHoldUtterance, reader.current_);
}

SharedBlockReader::Hold::~Hold() { block_.Set(Half::readerHoldUtterance, 0); }

// The memory.

void SharedBlockReader::SetMemory(std::byte* data, std::uint64_t size) {
  SharedBlock block(data, size);
  if (block.Get(Word::readerMark) == MTHREADBUF_READER_MARK) {
    throw ArgError("pSharedMemory : Another reader has it");
  }
  block_ = block;
  block_.Set(Half::readerInside, 0);
  block_.Set(Word::readerMark, MTHREADBUF_READER_MARK);
}

void SharedBlockReader::RemoveMemory() noexcept {
  block_.SetByteOrder(kNativeByteOrder);
  block_.Set(Word::readerMark, 0);
  block_ = SharedBlock();
  frameSize_ = 0;
}

bool SharedBlockReader::FindWriter() noexcept {
  if (block_.Get(Word::writerMark) != MTHREADBUF_WRITER_MARK) return false;
  LearnByteOrder();
  return true;
}

void SharedBlockReader::LearnByteOrder() noexcept {
  block_.SetByteOrder(kNativeByteOrder);
  block_.SetByteOrder(block_.Get(Word::byteOrderMark));
}

// The versions before and behind the record are equal when nobody wrote it meanwhile.
std::optional<AudioTypeRecord> SharedBlockReader::ReadAudioType() {
  LearnByteOrder();
  std::uint32_t words[sizeof(AudioTypeRecord) / 4];
  constexpr int kMaxTries = 10;
  for (int i = 0;; ++i) {
    const std::uint32_t version = block_.Get(Word::audioTypeVersionCheck);
    for (std::uint32_t k = 0; k < std::size(words); ++k) words[k] = block_.GetAudioTypeWord(k);
    if (block_.Get(Word::audioTypeVersion) == version) break;
    if (i + 1 < kMaxTries) continue;
    // The writer may have been interrupted while it starts anew after a stop.
    if (IsAbortPending()) return std::nullopt;
    throw InternalError(0x7de65093, "The format of the audio can't be read");
  }
  // All but the byte order of frames, which tells by itself what it is.
  AudioTypeRecord record;
  std::memcpy(&record, words, sizeof record);
  const std::uint32_t byteOrder = record.byteOrder;
  const auto toNative = [this](auto& value) { value = block_.Convert(value); };
  for (std::uint32_t* const word :
       {&record.samplingFrequency, &record.frameShift, &record.ldaIdentity, &record.fmmiIdentity,
        &record.networkIdentity, &record.flags, &record.upperBandLimit,
        &record.largerFrameShiftAccepted, &record.nbrChannels}) {
    toNative(*word);
  }
  for (std::uint32_t& type : record.channelTypes) toNative(type);
  for (AudioComponent& component : record.components) {
    toNative(component.kind);
    toNative(component.elementBytes);
    toNative(component.count);
  }
  record.byteOrder = byteOrder;
  return record;
}

// Utterances.

bool SharedBlockReader::HasNewUtterance() const noexcept {
  return block_.Get(Half::writerUtterance) != block_.Get(Half::readerUtterance);
}

bool SharedBlockReader::HasLaterUtterance() const noexcept {
  return block_.Get(Half::writerUtterance) != current_;
}

// Whether the stopped utterance lies between those that are done and the writer's last one; the
// numbers go round.
bool SharedBlockReader::IsAbortPending() const noexcept {
  const std::uint16_t done = block_.Get(Half::readerUtterance);
  const std::uint16_t stopped = block_.Get(Half::abortUtterance);
  const std::uint16_t last = block_.Get(Half::writerUtterance);
  if (stopped == 0) return false;
  if (last >= done) return done < stopped && stopped <= last;
  return stopped > done || stopped <= last;
}

bool SharedBlockReader::BeginUtterance() {
  TakeUtterance();
  if (IsAbortPending()) return false;
  if (!HasRoomFor(frameSize_)) {
    throw DataError("pSharedMemory : It has no room for the frames");
  }
  return true;
}

void SharedBlockReader::SkipUtterance() {
  TakeUtterance();
  FinishUtterance();
}

void SharedBlockReader::FinishUtterance() {
  DiscardRest(current_);
  block_.Set(Half::readerUtterance, current_);
}

// Finds the place of the next one, and frees what is left of the one before.
void SharedBlockReader::TakeUtterance() {
  const std::uint16_t done = block_.Get(Half::readerUtterance);
  current_ = NextUtterance(done);
  if (block_.Get(Half::ringFirstUtterance) == current_) {
    framePos_ = eventIndex_ = forwardIndex_ = commandIndex_ = 0;
    for (const Word place : {Word::readerFramePos, Word::readerEventIndex, Word::readerForwardIndex,
                             Word::readerCommandIndex}) {
      block_.Set(place, 0);
    }
  } else {
    framePos_ = block_.Get(Word::readerFramePos);
    eventIndex_ = block_.Get(Word::readerEventIndex);
    forwardIndex_ = block_.Get(Word::readerForwardIndex);
    commandIndex_ = block_.Get(Word::readerCommandIndex);
  }
  nbrSlots_ = block_.Get(Word::nbrFrameSlots);
  const bool isSound = nbrSlots_ != 0 && HasRoomFor(0) && eventIndex_ < SharedBlock::kTableSize &&
                       forwardIndex_ < SharedBlock::kTableSize &&
                       commandIndex_ < SharedBlock::kTableSize;
  if (isSound) {
    DiscardRest(done);
  } else if (!IsAbortPending()) {  // else it is being written anew
    throw DataError("pSharedMemory : The places of the reader are damaged");
  }
}

bool SharedBlockReader::HasRoomFor(std::uint32_t frameSize) const noexcept {
  return MTHREADBUF_HEADER_SIZE + std::uint64_t{nbrSlots_} * (frameSize + 2) <= block_.size();
}

void SharedBlockReader::DiscardRest(std::uint16_t utterance) {
  while (TakeFrame(utterance, nullptr)) {
  }
  for (const SharedBlock::Table& table :
       {SharedBlock::kEvents, SharedBlock::kForwards, SharedBlock::kCommands}) {
    while (TakeEntry(table, utterance, std::nullopt)) {
    }
  }
}

// Frames.

bool SharedBlockReader::HasFrame(std::uint32_t position, std::uint16_t utterance) const noexcept {
  return block_.GetTag(position % nbrSlots_) == utterance;
}

bool SharedBlockReader::HasFrame() noexcept {
  const Look look(*this);
  return look && HasFrame(framePos_, current_);
}

bool SharedBlockReader::TakeFrame(std::uint16_t utterance, std::byte* to) {
  const Look look(*this);
  if (!look || !HasFrame(framePos_, utterance)) return false;
  const std::uint32_t slot = framePos_ % nbrSlots_;
  if (to != nullptr) std::memcpy(to, block_.Frame(slot, nbrSlots_, frameSize_), frameSize_);
  block_.SetTag(slot, 0);
  block_.Set(Word::readerFramePos, ++framePos_);
  return true;
}

bool SharedBlockReader::CopyFrame(std::uint32_t ahead, std::byte* to) {
  const std::uint32_t position = framePos_ + ahead;
  const Look look(*this);
  if (!look || ahead >= nbrSlots_ || !HasFrame(position, current_)) return false;
  std::memcpy(to, block_.Frame(position % nbrSlots_, nbrSlots_, frameSize_), frameSize_);
  return true;
}

// Entries.

bool SharedBlockReader::HasEntry(const SharedBlock::Table& table, std::uint32_t index,
                                 std::uint16_t utterance) const noexcept {
  return !block_.IsFree(table, index) && block_.GetUtterance(table, index) == utterance;
}

std::uint32_t& SharedBlockReader::IndexOf(const SharedBlock::Table& table) noexcept {
  if (table.place == SharedBlock::kEvents.place) return eventIndex_;
  return table.place == SharedBlock::kForwards.place ? forwardIndex_ : commandIndex_;
}

std::optional<SharedBlockReader::Entry> SharedBlockReader::TakeEntry(
    const SharedBlock::Table& table, std::uint16_t utterance, std::optional<std::uint32_t> frame) {
  std::uint32_t& index = IndexOf(table);
  // A look costs more than all the rest, and there is seldom anything.
  if (!HasEntry(table, index, utterance)) return std::nullopt;
  const Look look(*this);
  if (!look || !HasEntry(table, index, utterance)) return std::nullopt;
  Entry entry{};
  for (std::uint32_t i = 0; i < table.nbrValues; ++i) entry[i] = block_.GetValue(table, index, i);
  if (frame && entry[0] != *frame) return std::nullopt;
  block_.SetFree(table, index, true);
  index = (index + 1) % SharedBlock::kTableSize;
  const Word place = table.place == SharedBlock::kEvents.place     ? Word::readerEventIndex
                     : table.place == SharedBlock::kForwards.place ? Word::readerForwardIndex
                                                                   : Word::readerCommandIndex;
  block_.Set(place, index);
  return entry;
}

std::optional<SharedBlockReader::Entry> SharedBlockReader::FindEvent(Notice kind, bool isLast) {
  const SharedBlock::Table& table = SharedBlock::kEvents;
  std::optional<Entry> found;
  if (!HasEntry(table, eventIndex_, current_)) return found;
  const Look look(*this);
  if (!look) return found;
  for (std::uint32_t i = 0; i < SharedBlock::kTableSize; ++i) {
    const std::uint32_t index = (eventIndex_ + i) % SharedBlock::kTableSize;
    if (!HasEntry(table, index, current_)) break;
    if (block_.GetValue(table, index, 1) != static_cast<std::uint32_t>(kind)) continue;
    found = Entry{block_.GetValue(table, index, 0), block_.GetValue(table, index, 1),
                  block_.GetValue(table, index, 2)};
    if (!isLast) break;
  }
  return found;
}

bool SharedBlockReader::HasNothing() noexcept {
  const Look look(*this);
  return look && !HasFrame(framePos_, current_) &&
         !HasEntry(SharedBlock::kEvents, eventIndex_, current_) &&
         !HasEntry(SharedBlock::kForwards, forwardIndex_, current_);
}

void SharedBlockReader::BeginWaiting() noexcept {
  for (const Word marker : {Word::framesWaiting, Word::eventsWaiting, Word::forwardsWaiting}) {
    block_.Set(marker, SharedBlock::kWaiting);
  }
}

}  // namespace tessal
