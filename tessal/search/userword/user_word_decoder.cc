/*
 * Runs the loop of units over the frames of an utterance, then scores the stretches of its path
 * again to pick closer units. The constructor collects the units and, for each, a range of
 * candidates. Start opens the use of the score calculator, ProcessFrame feeds one frame to the
 * loop, and Finish refines the path and closes the use. The calculator must stay in use until the
 * second scoring is done, and is released after failures too.
 */
#include "tessal/search/userword/user_word_decoder.h"

#include <algorithm>
#include <memory_resource>

#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"
#include "tessal/treectx/user_word_context.h"

namespace tessal {
namespace {

constexpr ParamValue kDetectorLimit = 3000;
constexpr std::size_t kMaxCandidates = 4000;  // of a unit

}  // namespace

// The order of the members matters: FindUnits runs while loop_ is set up, and by then needs
// context_, rangeOf_ and candidates_.
UswDP::UswDP(const DecoderSetup& setup)
    : context_(setup.context),
      header_(context_->BorrowAcMod()->GetHeader()),
      audioType_(setup.audioType),
      frames_(*setup.frames),
      proxy_(true, setup.frames, std::pmr::new_delete_resource()),
      rangeOf_(header_.NbrStates()),
      loop_(FindUnits(), header_.userWordBoundaryState) {
  proxy_.SetParam(DISTCALCPROXY_PARAM_LIMIT, kDetectorLimit);
  proxy_.AttachAcMod(Ref<AcMod>(context_->BorrowAcMod()));
  proxy_.SetParam(DISTCALCPROXY_PARAM_WINDOW, 1);
  proxy_.SetSpeakerTransform(0);
}

UswDP::~UswDP() {
  FirstFailure ignored;
  // A destructor must not throw, so a failure to end the use stops here.
  ignored.Try([this] { EndUse(); });
}

// The units through which the loop goes, and for each of them those that its phone can have there.
std::vector<UnitId> UswDP::FindUnits() {
  const AcMod& model = *context_->BorrowAcMod();
  const PhoneticTree& tree = model.BorrowPhoneticTree();
  std::vector<UnitId> all;
  std::pmr::vector<UnitId> ofPhone, ofPosition;
  for (const PhoneId phone : model.BorrowWordPhones()) {
    ofPhone.clear();
    // The first special symbol stands round phones that are spoken on their own.
    tree.MapPhonesToUnitsInContext({&phone, 1}, tree.nbrPhones, tree.nbrPhones, 0, ofPhone,
                                   nullptr);
    all.insert(all.end(), ofPhone.begin(), ofPhone.end());
    for (std::uint8_t position = 0; position < tree.treesPerPhone[phone]; ++position) {
      ofPosition.clear();
      tree.LookupTreeUnitEx(phone, position, ofPosition);
      const auto begin = static_cast<std::uint32_t>(candidates_.size());
      const std::size_t count = std::min(ofPosition.size(), kMaxCandidates);
      for (const UnitId unit : ofPhone) {
        if (std::ranges::find(ofPosition, unit) == ofPosition.end()) continue;
        // All units of the phone at this position share one range: with 3 candidates at the first
        // position and 5 at the next, the ranges are 0 to 3 and 3 to 8. A unit found at several
        // positions keeps the last range; one found at none keeps an empty range.
        rangeOf_[unit] = {begin, begin + static_cast<std::uint32_t>(count)};
      }
      candidates_.insert(candidates_.end(), ofPosition.begin(),
                         ofPosition.begin() + static_cast<std::ptrdiff_t>(count));
    }
  }
  // Phones may share units, but UnitLoop wants each once.
  std::ranges::sort(all);
  all.erase(std::ranges::unique(all).begin(), all.end());
  if (all.empty()) throw NotSupportedError("The acoustic model can't learn words of users");
  return all;
}

void UswDP::Start(std::uint32_t firstFrame) {
  // A search that was started but not finished gives up its use before the next one begins.
  EndUse();
  minSpeechMs_ = context_->Config().GetParam(kUserWordMinSpeechMs);
  loop_.Start();
  path_.clear();
  firstFrame_ = firstFrame;
  nbrFramesDone_ = 0;
  isStopped_ = false;
  // Last: nobody ends the use of a search that didn't begin.
  proxy_.BeginUse();
  isInUse_ = true;
}

void UswDP::SetFrame(std::uint32_t frame, std::uint32_t flags) {
  // Frames count from the beginning of the utterance, as in path_: with firstFrame_ at 100, frame
  // 3 is item 103.
  const auto* const vector =
      reinterpret_cast<const std::uint8_t*>(frames_.ItemN(firstFrame_ + frame));
  proxy_.GetScoreCallbacks().SetFrameFeatures({.vectors = {&vector, 1},
                                               .frameIndex = firstFrame_ + frame,
                                               .flags = flags,
                                               .noAdapt = true});
}

// The front end says so in the byte behind the features.
bool UswDP::IsSpeech(std::uint32_t frame) const noexcept {
  // With 40 features of 2 bytes the mark is byte 80, so an item needs at least 81 bytes. Without
  // the mark, every frame counts as silence, and pauses get the larger discount.
  const std::size_t place = std::size_t{header_.featureDim} * header_.nnElementSize;
  return place < frames_.itemSize() && frames_.ItemN(firstFrame_ + frame)[place] != std::byte{0};
}

void UswDP::ProcessFrame() {
  if (!isInUse_) throw StateError(0, "No search is running");
  // Asking for more frames than there are changes nothing.
  if (firstFrame_ + nbrFramesDone_ >= frames_.size()) return;
  FirstFailure failure;
  failure.Try([this] {
    SetFrame(nbrFramesDone_, kFrameRecording);
    loop_.Step(proxy_.GetScoreCallbacks(), IsSpeech(nbrFramesDone_));
    proxy_.GetScoreCallbacks().ResetFrame();
    ++nbrFramesDone_;
  });
  // A failed frame ends the search: until the next Start, ProcessFrame throws a StateError and
  // Finish leaves the path empty.
  if (failure) failure.Try([this] { EndUse(); });
  failure.Throw();
}

void UswDP::Finish() {
  if (!isInUse_) return;
  FirstFailure failure;
  failure.Try([this] {
    path_ = loop_.GetBestPath();
    for (UnitStretch& stretch : path_) {
      if (stretch.unit != loop_.pause()) ChooseUnit(stretch);
    }
  });
  // Comes after ChooseUnit, which still needs scores, and runs even if that failed.
  failure.Try([this] { EndUse(); });
  failure.Throw();
}

void UswDP::ChooseUnit(UnitStretch& stretch) {
  const auto [begin, end] = rangeOf_[stretch.unit];
  std::vector<std::int64_t> costs(end - begin);
  // With no candidate or just one there is nothing to choose, and the unit of the loop stays.
  if (costs.size() < 2) return;
  FrameScores scores;
  for (std::uint32_t frame = stretch.begin; frame < stretch.end; ++frame) {
    SetFrame(frame, 0);
    scores.Fetch(proxy_.GetScoreCallbacks());
    for (std::size_t i = 0; i < costs.size(); ++i) {
      costs[i] += scores.Of(candidates_[begin + i] | kStateFullKernel);
    }
    proxy_.GetScoreCallbacks().ResetFrame();
  }
  // For the range 3 to 8 and the costs 410, 380, 395, 380 and 500, the least is at 1, which gives
  // candidate 4; the first of equals wins.
  stretch.unit = candidates_[begin + static_cast<std::size_t>(std::ranges::min_element(costs) -
                                                              costs.begin())];
}

void UswDP::EndUse() {
  // The mark is cleared before the call, so a use whose end fails isn't ended twice.
  if (std::exchange(isInUse_, false)) proxy_.EndUse();
}

}  // namespace tessal
