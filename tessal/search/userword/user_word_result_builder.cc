/*
 * Turns the path of a finished decoder into a word that can be stored. MakeUserWord goes through
 * the path twice: backwards to find speech between pauses and to mark what is too short, then
 * forwards to write the remaining units, each repeated according to its length. Build supplies the
 * model's pause states and the least length in frames, and wraps the word with the decoder's
 * frames and context.
 */
#include "tessal/search/userword/user_word_result_builder.h"

#include <algorithm>
#include <memory_resource>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/search/userword/user_word_decoder.h"

namespace tessal {
namespace {

constexpr std::uint32_t kNoFrameLength = 0x29a4b9bc;

constexpr std::uint32_t kMinFrames = 10;  // of pauses within a word, and of speech between pauses
constexpr std::uint32_t kMaxTimes = 6;    // that a unit stands in the word, however long it was
// Takes the place of a unit in the path, so it must not be the number of a real one.
constexpr std::uint32_t kDropped = 0xFFFF;

}  // namespace

UserWordResult::Word MakeUserWord(std::vector<UnitStretch> path, std::uint32_t pause,
                                  std::uint32_t silence, std::uint32_t minSpeechFrames) {
  UserWordResult::Word word;
  // From the last pause to the first one: between them lies speech.
  std::uint32_t speechFrames = 0;
  std::size_t speechEnd = path.size();
  word.beginFrame = kNoFrame;
  for (std::size_t i = path.size(); i-- > 0;) {
    if (path[i].unit != pause) continue;
    // The first stretch counts as a pause however short it is, so that speech has a beginning.
    if (i != 0 && path[i].end - path[i].begin < kMinFrames) continue;
    const std::uint32_t begin = path[i].end;
    const std::uint32_t end = speechEnd == 0 ? 0 : path[speechEnd - 1].end;
    word.beginFrame = std::min(word.beginFrame, begin);
    word.endFrame = std::max(word.endFrame, end);
    if (end - begin < kMinFrames) {
      // The pause in front goes too, starting at i. A pause that ends the path has 0 frames behind
      // it and is dropped in the same way.
      for (std::size_t j = i; j < speechEnd; ++j) path[j].unit = kDropped;
    } else {
      speechFrames += end - begin;
    }
    speechEnd = i;
  }
  if (word.beginFrame == kNoFrame) word.beginFrame = 0;

  for (const UnitStretch& stretch : path) {
    if (stretch.unit == kDropped) continue;
    const bool isPause = stretch.unit == pause;
    // Half the frames, rounded up: 1 frame gives 1, 9 give 5, and 12 or more give 6.
    const std::uint32_t times =
        isPause ? 1 : std::min(kMaxTimes, (stretch.end - stretch.begin + 1) / 2);
    const auto unit = static_cast<std::uint16_t>((isPause ? silence : stretch.unit) |
                                                 UserWordResult::kUnitOfUserWord);
    word.units.insert(word.units.end(), times, unit);
  }
  // The pause before the word doesn't belong to it, and it may end a little earlier than it did.
  if (!word.units.empty()) word.units.erase(word.units.begin());
  if (!word.units.empty()) word.units.pop_back();
  word.status = word.units.empty()               ? UserWordResult::Status::NoSpeech
                : speechFrames < minSpeechFrames ? UserWordResult::Status::TooShort
                                                 : UserWordResult::Status::Valid;
  return word;
}

Ref<IResult> UswResultBuilder::Build(IDecoder& decoder, std::uint32_t, std::uint32_t) {
  const auto& search = dynamic_cast<UswDP&>(decoder);
  // Checked before it divides the least length below.
  const std::uint32_t frameShiftMs = search.audioType().GetFrameShiftMs();
  if (frameShiftMs == 0) throw InternalError(kNoFrameLength, "Frames have no length");
  ICtx* const context = search.BorrowContext();
  const AcModHeader& header = context->BorrowAcMod()->GetHeader();
  return NewRef<UserWordResult>(
      MakeUserWord(search.path(), header.userWordBoundaryState, header.silenceState,
                   search.minSpeechMs() / frameShiftMs),
      search.frames(), search.audioType(), Ref<ICtx>(context));
}

}  // namespace tessal
