/*
 * Learns, for each set of states and each feature dimension, a factor that moves a speaker's
 * features towards the means of the acoustic model. Update sends a result through LearnItems,
 * which picks frames of confident words, and LearnFrame, which sums them up in utterance_; Merge
 * adds these sums to data_, and Estimate turns them into factors. On the way LearnFrame can test
 * the present factors, and Update forgets the profile if they do harm. mutex_ guards this shared
 * state, while Archive and Load use their streams outside it.
 */
#include "tessal/distance/model/speaker_profile.h"

#include <algorithm>
#include <utility>

#include "tessal/distance/model/ac_mod_tables.h"
#include "tessal/distance/utterance/confidence.h"

namespace tessal {
namespace {

constexpr StreamVersion kProfileVersion = 0x10000;
constexpr SectionId kSumMeanSquaresSection = 0x17ac73c0;
constexpr SectionId kSumFeatureMeanSection = 0x17ee695b;
constexpr SectionId kTransformSection = 0x17ac7a74;
constexpr SectionId kFrameCountsSection = 0x17ac7ad5;

// A frame is looked at when its word is at least this sure, and learnt when it is surer.
constexpr std::uint32_t kCheckConfidence = 4000;
constexpr std::uint32_t kLearnConfidence = 5000;

constexpr std::uint32_t kFramesForCheck = 40;      // of a set, before its factors are checked
constexpr std::uint32_t kComparisonsToJudge = 40;  // before the factors are judged
constexpr std::int64_t kClearDifference = 50;      // of distances with and without the factors

constexpr std::uint32_t kFramesToEstimate = 150;  // of all sets, before factors are estimated
constexpr std::uint32_t kFramesOfSet = 10;        // with fewer a set gets the factors of all

constexpr std::uint32_t kMaxSum = 0x80000000;

}  // namespace

// The sums have one row per set and a last row, number sets_, for all sets together. frameCounts
// is laid out the other way round: entry 0 is the total and set s stands at s + 1.
SpeakerProfile::Data::Data(std::size_t sets, std::size_t dim, MemoryResource* resource)
    : sumMeanSquares((sets + 1) * dim, resource),
      sumFeatureMean((sets + 1) * dim, resource),
      transform((sets + 1) * dim, kUnitFactor, resource),
      frameCounts(sets + 1, resource) {}

SpeakerProfile::Utterance::Utterance(std::size_t sets, std::size_t dim, MemoryResource* resource)
    : sumMeanSquares(sets * dim, resource),
      sumFeatureMean(sets * dim, resource),
      frameCounts(sets, resource) {}

void SpeakerProfile::Utterance::Clear() noexcept {
  std::ranges::fill(sumMeanSquares, 0);
  std::ranges::fill(sumFeatureMean, 0);
  std::ranges::fill(frameCounts, 0);
}

// sets_ and dim_ are read from model_, because the parameter has been moved from by then. The
// buffers need both, so the members must be declared in this order.
SpeakerProfile::SpeakerProfile(SpeakerProfileModel model, MemoryResource* resource)
    : model_(std::move(model)),
      resource_(resource),
      sets_(model_.spaClasses->NbrSets()),
      dim_(model_.header->featureDim),
      data_(sets_, dim_, resource),
      utterance_(sets_, dim_, resource),
      nearest_(dim_, resource),
      adapted_(dim_, resource) {}

void SpeakerProfile::Reset() noexcept {
  const std::lock_guard lock(mutex_);
  Forget();
}

void SpeakerProfile::CopyTransform(std::span<std::uint32_t> to) const noexcept {
  const std::lock_guard lock(mutex_);
  // The length comes from the caller: `to` must not be longer than (sets_ + 1) * dim_.
  std::copy_n(data_.transform.begin(), to.size(), to.begin());
}

std::uint32_t SpeakerProfile::GetSize() const noexcept {
  const std::lock_guard lock(mutex_);
  return data_.frameCounts[0];
}

// Callers must hold mutex_, as this takes no lock itself.
void SpeakerProfile::Forget() noexcept {
  std::ranges::fill(data_.sumMeanSquares, 0);
  std::ranges::fill(data_.sumFeatureMean, 0);
  std::ranges::fill(data_.transform, kUnitFactor);
  std::ranges::fill(data_.frameCounts, 0);
  utterance_.Clear();
  comparisons_ = 0;
  balance_ = 0;
}

void SpeakerProfile::Update(const ITagResult* result, const FrameArray& frames, bool adapt) {
  if (result == nullptr || result->GetNbrHypotheses() == 0) return;
  if (frames.itemSize() < dim_)
    throw ArgError("frames : They have fewer features than the acoustic model");
  const std::lock_guard lock(mutex_);
  utterance_.Clear();
  LearnItems(*result, frames, adapt);

  // Comparisons add up over utterances, and more than 40 allow a verdict. Forget empties
  // utterance_ too, so after a bad verdict Merge adds nothing and Estimate isn't reached: this
  // utterance is dropped as well.
  if (adapt && comparisons_ > kComparisonsToJudge) {
    if (balance_ > 0) Forget();
    comparisons_ = 0;
    balance_ = 0;
  }
  Merge();
  if (data_.frameCounts[0] > kFramesToEstimate) Estimate();
}

// Walks hypothesis 0. A word's record is looked for from the current item onwards, as soon as an
// item ends behind the last word, so that its states know their confidence before the word itself
// is reached. Without such a record the confidence is 0 and the frames go unused.
void SpeakerProfile::LearnItems(const ITagResult& result, const FrameArray& frames, bool adapt) {
  const AcModHeader& header = *model_.header;
  const AcModSpaClasses& spa = *model_.spaClasses;
  const std::span<const TagRecord> items = result.BorrowHypothesis(0);
  const std::span<const std::uint32_t> totals = result.BorrowScoreTotals();

  // The confidence of the word in which an item stands.
  std::uint32_t confidence = 0;
  std::uint32_t wordEnd = 0;
  std::uint32_t wordScore = 0;
  std::uint32_t firstFrame = 0;
  for (std::size_t k = 1; k < items.size(); k++) {
    const TagRecord& item = items[k];
    if (item.endFrame > wordEnd) {
      const auto word = std::find_if(items.begin() + static_cast<std::ptrdiff_t>(k), items.end(),
                                     [](const TagRecord& r) { return r.type == TagType::Word; });
      confidence = 0;
      if (word != items.end()) {
        if (std::max(wordEnd, word->endFrame) < totals.size()) {
          // The word's own score is the difference to the score at the previous word, so wordEnd
          // and wordScore must still hold the old values here.
          confidence = Confidence_OfSegment(header.scoreShift, header.confidenceScale, totals,
                                            word->score - wordScore, wordEnd, word->endFrame);
        }
        wordEnd = word->endFrame;
        wordScore = word->score;
      }
    }
    if (item.type != TagType::State) continue;

    const std::uint64_t state = item.value - header.nbrGroupStates;  // huge for group states
    if (confidence > kCheckConfidence && state >= spa.firstAdapted && state < spa.endAdapted) {
      for (std::uint32_t f = firstFrame; f < item.endFrame && f < frames.size(); f++) {
        const auto* const features = reinterpret_cast<const std::uint8_t*>(frames.ItemN(f));
        LearnFrame({features, dim_}, static_cast<std::uint32_t>(item.value), spa.classes[state],
                   confidence, adapt);
      }
    }
    // Skipped states move this on too; otherwise the next state would be given their frames.
    firstFrame = item.endFrame;
  }
}

// Tests the present factors on a frame and, separately, learns from it. Both need a good fit: at a
// distance of 1000 to the state, the test wants a reference above 1600 and learning one above
// 1400, besides a confidence above 5000.
void SpeakerProfile::LearnFrame(std::span<const std::uint8_t> features, std::uint32_t stateId,
                                std::uint32_t set, std::uint32_t confidence, bool adapt) {
  const AcModHeader& header = *model_.header;
  // Only frames that fit the state clearly better than direct state 0 tell something.
  std::ranges::fill(nearest_, 0);  // stays so where the state has no components
  const std::int64_t near = model_.distance(features, stateId, nearest_);
  const std::int64_t reference = model_.distance(features, header.nbrGroupStates, {});

  const std::size_t row = std::size_t{set} * dim_;
  if (adapt && 5 * reference > 8 * near && data_.frameCounts[set + 1] > kFramesForCheck) {
    for (std::size_t d = 0; d < dim_; d++) {
      // The shift makes 16384 the neutral factor: a feature of 100 stays 100, and 20480 turns it
      // into 125. Higher results are capped at 255 to fit the byte.
      const std::uint64_t value = std::uint64_t{data_.transform[row + d]} * features[d] >> 14;
      adapted_[d] = static_cast<std::uint8_t>(std::min<std::uint64_t>(value, 255));
    }
    const std::int64_t gain = near - model_.distance(adapted_, stateId, {});
    // A positive gain means that the factors bring the frame closer, so a balance_ above 0 speaks
    // against them. Differences of up to 50 count as comparisons but not as votes.
    if (gain > kClearDifference) balance_--;
    if (gain < -kClearDifference) balance_++;
    comparisons_++;
  }

  if (5 * reference <= 7 * near || confidence <= kLearnConfidence) return;
  const std::uint32_t skip = model_.hasExtraOutput && header.nbrParamSets == 1 ? 2 : 0;
  for (std::uint32_t k = 0; k < header.nbrParamSets; k++) {
    // Without this table every parameter set is learnt from, otherwise just those marked 1.
    if (!header.paramSetArray4.empty() && header.paramSetArray4[k] != 1) continue;
    for (std::uint32_t d = header.SetBegin(k) + skip; d < header.SetEnd(k); d++) {
      const std::uint32_t mean = nearest_[d];
      utterance_.sumFeatureMean[row + d] += features[d] * mean;
      utterance_.sumMeanSquares[row + d] += mean * mean;
    }
  }
  utterance_.frameCounts[set]++;
}

// Adds the utterance to its sets and to the row of all sets. utterance_ isn't cleared here, so a
// second call would count it twice.
void SpeakerProfile::Merge() {
  // Halving both sums leaves their quotient, and lets newer speech count for more.
  const auto add = [this](std::size_t entry, std::uint64_t meanSquares, std::uint64_t featureMean) {
    meanSquares += data_.sumMeanSquares[entry];
    featureMean += data_.sumFeatureMean[entry];
    // An old 0x80000000 plus a new 0x10000000 gives 0x90000000, halved once to 0x48000000, which
    // fits 32 bits again. The larger sum decides for both.
    while (std::max(meanSquares, featureMean) > kMaxSum) {
      meanSquares /= 2;
      featureMean /= 2;
    }
    data_.sumMeanSquares[entry] = static_cast<std::uint32_t>(meanSquares);
    data_.sumFeatureMean[entry] = static_cast<std::uint32_t>(featureMean);
  };
  for (std::size_t set = 0; set < sets_; set++) {
    data_.frameCounts[0] += utterance_.frameCounts[set];
    data_.frameCounts[set + 1] += utterance_.frameCounts[set];
    for (std::size_t d = 0; d < dim_; d++) {
      const std::size_t entry = set * dim_ + d;
      const std::uint64_t meanSquares = utterance_.sumMeanSquares[entry];
      const std::uint64_t featureMean = utterance_.sumFeatureMean[entry];
      add(sets_ * std::size_t{dim_} + d, meanSquares, featureMean);
      add(entry, meanSquares, featureMean);
    }
  }
}

void SpeakerProfile::Estimate() {
  for (std::size_t set = 0; set < sets_; set++) {
    // Row sets_ holds the sums of all sets: a set with 9 frames borrows them, one with 10 uses its
    // own.
    const std::size_t source = data_.frameCounts[set + 1] < kFramesOfSet ? sets_ : set;
    for (std::size_t d = 0; d < dim_; d++) {
      std::uint32_t meanSquares = data_.sumMeanSquares[source * dim_ + d];
      std::uint32_t featureMean = data_.sumFeatureMean[source * dim_ + d];
      // With a unit of 2^14, as the shift in LearnFrame implies, the product below is at most 2^17
      // * 2^14 = 2^31 and fits 32 bits.
      while (meanSquares > 0x20000) {
        meanSquares /= 2;
        featureMean /= 2;
      }
      if (featureMean == 0) continue;  // nothing to go by: the factor stays
      // Features of 100 where the means are 120 give 14400 / 12000, so 1.2 units.
      const std::uint32_t quotient =
          std::clamp(meanSquares * kUnitFactor / featureMean, kUnitFactor / 2, kUnitFactor * 2);
      // Goes two fifths of the way from the unit to the quotient: 1.2 units become 1.08. With the
      // quotient held between 0.5 and 2, new factors lie between 0.8 and 1.4.
      data_.transform[set * dim_ + d] = (2 * quotient + 3 * kUnitFactor) / 5;
    }
  }
}

// Copies the data under the lock and writes the copy after releasing it, so a slow stream doesn't
// hold up Update.
void SpeakerProfile::Archive(OutputStream& out) const {
  Data stored(sets_, dim_, resource_);
  {
    const std::lock_guard lock(mutex_);
    stored = data_;
  }
  BlockStreamWriter writer(out, resource_, BINBLOCKSPEAKERPROFILE_STREAMTYPE, kProfileVersion);
  writer.WriteDependencies({&model_.dependency, 1});
  const auto write = [&writer](SectionId id, std::span<const std::uint32_t> values) {
    writer.WriteSection(id, kProfileVersion, std::as_bytes(values));
  };
  write(kSumMeanSquaresSection, stored.sumMeanSquares);
  write(kSumFeatureMeanSection, stored.sumFeatureMean);
  write(kTransformSection, stored.transform);
  write(kFrameCountsSection, stored.frameCounts);
  writer.Close();
}

// Everything is read and checked in `loaded` before the lock is taken, so a throw on the way
// leaves the present profile as it was.
void SpeakerProfile::Load(Ref<RandomReader> stream) {
  if (!stream) return Reset();
  const BlockStreamReader reader(std::move(stream), resource_);
  reader.CheckType(BINBLOCKSPEAKERPROFILE_STREAMTYPE, kProfileVersion,
                   "Expected speaker profile data!");
  reader.CheckDependency(model_.dependency.type, model_.dependency.identity);

  Data loaded(sets_, dim_, resource_);
  const auto read = [&reader](SectionId id, std::span<std::uint32_t> values) {
    const std::optional<Section> section = reader.OpenSection(id, 0);
    if (section && section->version() != kProfileVersion) {
      throw VersionError(kProfileVersion, section->version());
    }
    if (!section || section->size() > values.size_bytes()) {
      throw DataError("Speaker profile buffer is corrupt");
    }
    // A shorter section leaves the rest as it is in an empty profile.
    std::ranges::copy(section->bytes(), std::as_writable_bytes(values).begin());
  };
  read(kSumMeanSquaresSection, loaded.sumMeanSquares);
  read(kSumFeatureMeanSection, loaded.sumFeatureMean);
  read(kTransformSection, loaded.transform);
  read(kFrameCountsSection, loaded.frameCounts);

  const std::lock_guard lock(mutex_);
  // Views of the factors stay good, so the values move and not the vectors.
  std::ranges::copy(loaded.sumMeanSquares, data_.sumMeanSquares.begin());
  std::ranges::copy(loaded.sumFeatureMean, data_.sumFeatureMean.begin());
  std::ranges::copy(loaded.transform, data_.transform.begin());
  std::ranges::copy(loaded.frameCounts, data_.frameCounts.begin());
  // Votes collected so far were about the old factors, so counting starts again.
  comparisons_ = 0;
  balance_ = 0;
}

}  // namespace tessal
