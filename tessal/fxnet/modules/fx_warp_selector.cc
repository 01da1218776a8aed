/*
 * Follows the speaker by picking the class whose tables fit the cepstra best. For each speech
 * frame Process updates a running mean, quantises the cepstrum against a code book, adds a score
 * per class, where lower is better, and decides. During an utterance a class has to win clearly;
 * between utterances a smaller lead is enough. PrepareStart resets state that no longer fits the
 * tables, and Start applies the candidate and keeps a copy for Restore. LoadSection picks the
 * tables, and UpdateMasks derives from them which classes may win.
 */
#include "tessal/fxnet/modules/fx_warp_selector.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr std::uint32_t kTag = 0x57415250;
constexpr std::uint8_t kWarpSelectorModule = 27;
constexpr std::uint32_t kClass8 = 8;

// Leads in score: more than 100 makes a class the candidate, more than 400 also the decision, once
// ten frames have counted.
constexpr std::uint32_t kClearWin = 400, kWin = 100;
constexpr std::uint32_t kLongCap = 2000, kShortCap = 400;
constexpr std::uint32_t kLeastCounted = 10;

constexpr std::uint32_t kLowestSpeechState = 2;

std::uint32_t LowestOf(std::uint32_t classes) noexcept { return classes & (~classes + 1); }
bool IsClass(std::uint32_t value) noexcept { return value <= 8 && std::has_single_bit(value); }

}  // namespace

FxWarpSelector::FxWarpSelector(FxRate rate, Ref<const WarpSelectorSection> section)
    : FxModule(6, 1),
      ownSection_(std::move(section)),
      blocks_(settings_.longHistory / settings_.blockSize,
              {std::vector<std::int32_t>(settings_.dimension), 0}),
      mean_(settings_.dimension) {
  SetInputSize(0, 1);
  SetInputSize(1, 2);
  for (std::size_t i = 2; i < 6; ++i) SetInputSize(i, 2 * FactsOf(rate).nbrCepstra);
  SetOutputSize(0, 1);
  LoadSection();
  UpdateMasks();
  // Speakers are forgotten also when memory has run out. More changes than these are rare.
  changes_.reserve(4);
  // TakeChanges swaps the two lists, so both need the room.
  taken_.reserve(4);
  Reset();
  changes_.clear();
}

// Sections and masks.

void FxWarpSelector::LoadSection() {
  const auto hasClass8 = [](const WarpSelectorSection& section) {
    return std::ranges::find(section.classCodes, kClass8) != std::end(section.classCodes);
  };
  Ref<const WarpSelectorSection> chosen;
  if (FollowsSpeaker(mode_)) {
    // Tables of the model go before the selector's own if they have fine words and, for mode 14,
    // class 8. Without usable tables section_ becomes null, and UpdateMasks lets no class win.
    const bool isModels = modelSection_ && modelSection_->nbrFineWords != 0 &&
                          (mode_ != 14 || hasClass8(*modelSection_));
    chosen = isModels ? modelSection_ : ownSection_;
    if (chosen && chosen->nbrFineWords == 0) chosen = nullptr;
  }
  if (chosen) {
    // A single input needs code 1 because Process then scores layout 0, and Score looks for 1 <<
    // layout. This is checked before section_ and what is derived from it change.
    const bool isFitting =
        chosen->dimension == settings_.dimension && chosen->nbrInputs != 0 &&
        (chosen->nbrInputs > 1 || chosen->inputCodes[0] == 1) &&
        (chosen->initialMean.empty() || chosen->initialMean.size() == settings_.dimension);
    if (!isFitting) throw DataError("Unusable tables for the choice of bands");
  }
  section_ = std::move(chosen);
  sectionDefault_ = section_ ? section_->defaultClass & 0xffu : 0;
  available_ = 0;
  usesOneInput_ = false;
  if (!section_) return;
  usesOneInput_ = section_->nbrInputs == 1;
  for (std::size_t i = 0; i < section_->nbrClasses; ++i) available_ |= section_->classCodes[i];
  std::uint32_t nbrFrames = 0;
  for (const Block& block : blocks_) nbrFrames += block.nbrFrames;
  // With no more frames than a seed has, the mean holds little or nothing of a speaker, and that
  // of the new tables may replace it.
  if (!section_->initialMean.empty() && nbrFrames <= settings_.seedWeight)
    SeedMean(section_->initialMean);
}

// Sets the classes that may win and the one to fall back on. With allowed_ at 0 Process neither
// scores nor changes the class.
void FxWarpSelector::UpdateMasks() noexcept {
  allowed_ = 0;
  if (!FollowsSpeaker(mode_)) {
    default_ = mode_;
    return;
  }
  if (featureKinds_ == kFixedFeatures) {
    default_ = 1;
    return;
  }
  const std::uint32_t requested = isSwitching_ ? 15 : requested_;
  if (sectionDefault_ != 0 && requested != 0) {
    allowed_ = available_ & requested & (mode_ == 6 ? ~kClass8 : ~0u);
    default_ = sectionDefault_;
  }
  if ((requested & sectionDefault_) != 0) return;
  std::uint32_t served = 0;
  // The default wasn't requested, so another is needed, and what counts is which inputs have
  // scores. With 12 requested and none served, no class may win and the default is 4. allowed_
  // differs from 0 only with a section, so section_ can be read here.
  if (allowed_ != 0) {
    for (std::size_t i = 0; i < section_->nbrInputs; ++i) {
      if (!section_->scores[i][0].empty()) served |= section_->inputCodes[i];
    }
    served &= requested;
  }
  if (served == 0) allowed_ = 0;
  default_ = LowestOf(served != 0 ? served : requested);
}

void FxWarpSelector::SetMode(std::uint32_t mode, bool hasLongHistory) {
  hasLongHistory_ = hasLongHistory;
  if (mode == mode_) return;
  mode_ = mode;
  LoadSection();
  UpdateMasks();
}

void FxWarpSelector::SetModel(std::uint32_t featureKinds, Ref<const WarpSelectorSection> section) {
  featureKinds_ = featureKinds;
  modelSection_ = std::move(section);
  LoadSection();
}

void FxWarpSelector::SetActive(bool isActive) noexcept {
  isActive_ = isActive;
  // Detaches the cepstra as well. SetInputUsed has to attach those in use again afterwards, and
  // does so only while active.
  DetachInputs();
  SetInputAttached(0, isActive);
  SetInputAttached(1, isActive);
}

void FxWarpSelector::SetInputUsed(std::size_t input, bool isUsed) noexcept {
  if (isActive_ || !isUsed) SetInputAttached(input, isUsed);
}

void FxWarpSelector::ServeClass(std::size_t input, std::size_t index) noexcept {
  // An input serves one class at most, and 0 stands for none: Process then skips the frame.
  std::ranges::replace(inputOf_, input, std::size_t{0});
  inputOf_[index] = input;
}

void FxWarpSelector::SetSwitching(bool isSwitching, std::uint32_t classes) {
  isSwitching_ = isSwitching;
  requested_ = classes;
  UpdateMasks();
  if (currentIndex_ < kNbrClasses) changes_.push_back(currentIndex_);
}

std::span<const std::uint32_t> FxWarpSelector::TakeChanges() noexcept {
  // The span holds until the next call. Swapping keeps the memory of both lists, so nothing is
  // allocated here.
  taken_.clear();
  taken_.swap(changes_);
  return taken_;
}

// The mean.

void FxWarpSelector::UpdateMean() noexcept {
  const std::size_t used = std::min<std::size_t>(
      (hasLongHistory_ ? settings_.longHistory : settings_.shortHistory) / settings_.blockSize,
      blocks_.size());
  for (std::size_t d = 0; d < settings_.dimension; ++d) {
    std::int64_t sum = 0;
    std::int64_t nbrFrames = 0;
    for (std::size_t i = 0; i < used; ++i) {
      // Goes back from the newest block and around the ring: from block 1 of 4 it takes 1, 0, 3.
      const Block& block = blocks_[(block_ + blocks_.size() - i) % blocks_.size()];
      sum += block.sums[d];
      nbrFrames += block.nbrFrames;
    }
    mean_[d] = nbrFrames != 0 ? Saturate<std::int16_t>(sum / nbrFrames) : std::int16_t{0};
  }
}

// `seed` may be the mean itself, which changes last.
void FxWarpSelector::SeedMean(std::span<const std::int16_t> seed) noexcept {
  for (Block& block : blocks_) {
    std::ranges::fill(block.sums, 0);
    block.nbrFrames = 0;
  }
  block_ = 0;
  // Fills blocks as if the seed had been heard for seedWeight frames: a weight of 250 with blocks
  // of 100 would give 100, 100 and 50. block_ stays at the last one, where AddToMean goes on. An
  // empty seed leaves no frames and a mean of 0.
  for (std::uint32_t left = seed.empty() ? 0 : settings_.seedWeight; left != 0;) {
    Block& block = blocks_[block_];
    block.nbrFrames = std::min(left, settings_.blockSize);
    for (std::size_t d = 0; d < settings_.dimension; ++d) {
      block.sums[d] = seed[d] * static_cast<std::int32_t>(block.nbrFrames);
    }
    left -= block.nbrFrames;
    if (left != 0) block_ = (block_ + 1) % blocks_.size();
  }
  UpdateMean();
}

void FxWarpSelector::AddToMean(const std::int16_t* values) noexcept {
  // The next block is the oldest, and its frames drop out of the mean together.
  if (blocks_[block_].nbrFrames >= settings_.blockSize) {
    block_ = (block_ + 1) % blocks_.size();
    std::ranges::fill(blocks_[block_].sums, 0);
    blocks_[block_].nbrFrames = 0;
  }
  Block& block = blocks_[block_];
  for (std::size_t d = 0; d < settings_.dimension; ++d) block.sums[d] += values[d];
  ++block.nbrFrames;
  UpdateMean();
}

// Scores.

// The number of a fine word, or behind them of a coarse one.
std::size_t FxWarpSelector::Quantise(const std::int16_t* values) const noexcept {
  // Only the fine words listed for the nearest coarse word are tried, and one must be strictly
  // nearer than the coarse word to replace it. With 512 fine words, coarse word 3 is returned as
  // 515.
  const WarpSelectorSection& book = *section_;
  const bool hasMean = !book.initialMean.empty();
  const auto distanceTo = [&](std::span<const std::int16_t> rows, std::size_t row) {
    std::int64_t distance = 0;
    for (std::size_t d = 0; d < settings_.dimension; ++d) {
      const std::int64_t difference =
          std::int64_t{values[d]} - (hasMean ? mean_[d] : 0) - rows[row * settings_.dimension + d];
      distance += difference * difference;
    }
    return distance;
  };
  std::size_t coarse = 0;
  std::int64_t best = std::numeric_limits<std::int64_t>::max();
  for (std::size_t i = 0; i < book.nbrCoarseWords; ++i) {
    const std::int64_t distance = distanceTo(book.coarseWords, i);
    if (distance >= best) continue;
    best = distance;
    coarse = i;
  }
  std::size_t word = coarse + book.nbrFineWords;
  if (coarse >= book.candidates.size()) return word;
  for (const std::uint16_t fine : book.candidates[coarse]) {
    const std::int64_t distance = distanceTo(book.fineWords, fine);
    if (distance >= best) continue;
    best = distance;
    word = fine;
  }
  return word;
}

void FxWarpSelector::Score(std::size_t layout, std::size_t word) noexcept {
  const WarpSelectorSection& book = *section_;
  std::size_t row = 0;
  while (row < book.nbrInputs && book.inputCodes[row] != 1u << layout) ++row;
  if (row == book.nbrInputs) return;
  // Collected apart, as the frame is dropped as a whole if the allowed classes score too much
  // alike.
  Scores added{};
  std::uint32_t least = 255, most = 0;
  for (std::size_t i = 0; i < book.nbrClasses; ++i) {
    const std::uint32_t code = book.classCodes[i];
    if (!IsClass(code) || (considered_ & code) == 0 || word >= book.scores[row][i].size()) continue;
    const std::uint32_t score = book.scores[row][i][word];
    // Lower is better, so the bonus counts against class 8. The spread is taken without it.
    added[std::countr_zero(code)] = score + (code == kClass8 ? book.class8Bonus : 0u);
    if ((allowed_ & code) == 0) continue;
    least = std::min(least, score);
    most = std::max(most, score);
  }
  if (most < least || most - least <= book.minSpread) return;
  ++nbrCounted_;
  for (std::size_t i = 0; i < kNbrClasses; ++i) scores_[i] += added[i];
}

void FxWarpSelector::Decide() noexcept {
  std::uint32_t best = 0;
  std::uint32_t lowest = ~0u, second = ~0u, highest = 0;
  for (std::size_t i = 0; i < kNbrClasses; ++i) {
    if ((allowed_ & 1u << i) == 0) continue;
    const std::uint32_t score = scores_[i];
    highest = std::max(highest, score);
    if (score < lowest) {
      second = std::exchange(lowest, score);
      best = 1u << i;
    } else {
      second = std::min(second, score);
    }
  }
  decided_ = current_;
  // No winner, also when a single class is allowed, since it is lowest and highest at once.
  if (best == 0 || lowest == highest) {
    candidate_ = default_;
    return;
  }
  // To replace the usual class, one must be better than all others, else only than the one there.
  const std::uint32_t reference = current_ > 1 ? scores_[std::countr_zero(current_)] : second;
  // With class 1 in use and scores of 900, 300 and 600 for classes 1, 2 and 4, class 2 leads the
  // second by 300: enough to be the candidate, not to be decided. The sum takes 64 bits so that it
  // can't wrap.
  if (std::uint64_t{lowest} + kWin >= reference) {
    candidate_ = current_;
    return;
  }
  candidate_ = best;
  if (std::uint64_t{lowest} + kClearWin < reference && nbrCounted_ >= kLeastCounted)
    decided_ = best;
}

void FxWarpSelector::Apply(std::uint32_t newClass) {
  // A value that is no class, such as a fixed mode may be, leaves the index and so the input as
  // they were.
  if (IsClass(newClass)) {
    const auto index = static_cast<std::uint32_t>(std::countr_zero(newClass));
    if (index != currentIndex_) changes_.push_back(index);
    currentIndex_ = index;
  }
  current_ = newClass;
}

void FxWarpSelector::ApplyCandidate() {
  Decide();
  // The smaller lead is enough here: the candidate is taken even when Decide kept the current
  // class.
  if (candidate_ != 0) {
    decided_ = candidate_;
    Apply(candidate_);
  }
  // Classes that can't win stay at 0, and don't count.
  std::uint32_t least = ~0u;
  for (std::size_t i = 0; i < kNbrClasses; ++i) {
    if ((allowed_ & 1u << i) != 0) least = std::min(least, scores_[i]);
  }
  if (allowed_ == 0) return;
  // Just the differences matter, so the best allowed class goes to 0: 900, 300 and 600 become 600,
  // 0 and 300. The inner minimum stops lower scores of other classes from wrapping.
  for (std::uint32_t& score : scores_) score -= std::min(score, least);
}

void FxWarpSelector::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (isActive_) {
    std::size_t input = 0;
    if (usesOneInput_) {
      input = inputOf_[0];
    } else if (isSwitching_) {
      input = 2;
    } else if (currentIndex_ < kNbrClasses) {
      input = inputOf_[currentIndex_];
    }
    if (input != 0 && inputs.Has(input)) {
      const std::int16_t* const cepstrum = inputs.As<std::int16_t>(input) + 1;
      const std::uint8_t speech = inputs.Has(0) ? *inputs.As<std::uint8_t>(0) : 255;
      const std::uint8_t state = inputs.Has(1) ? *inputs.As<std::uint8_t>(1) : 4;
      if (speech > settings_.speechAbove && state >= kLowestSpeechState) {
        // The mean takes in the frame first, so Quantise already subtracts a mean that includes
        // it.
        AddToMean(cepstrum);
        if (allowed_ != 0 && section_) {
          // Tables for one input have the code of the first layout, whichever input that is. With
          // one input for all layouts, its bands are those of the current one.
          const std::size_t layout = usesOneInput_ ? 0 : isSwitching_ ? currentIndex_ : input - 2;
          Score(layout, Quantise(cepstrum));
          Decide();
        }
      }
      // Takes effect on the input of the next frame. The byte written below already has the new
      // class: class 2 with candidate 4 gives 2 * 16 + 4 = 36.
      if (allowed_ != 0 && decided_ != current_) Apply(decided_);
      if (auto* const out = Append<std::uint8_t>(0)) {
        *out = static_cast<std::uint8_t>(decided_ * 16 + candidate_);
      }
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

// Utterances.

void FxWarpSelector::Forget() {
  // Comes first, as it needs the old scores. The mean then keeps its value but has no more weight
  // than a seed, so a new speaker can change it sooner.
  ApplyCandidate();
  scores_ = {0, 0, 0, section_ ? section_->class8Initial : 0u};
  SeedMean(mean_);
}

void FxWarpSelector::PrepareStart() {
  // Scores gathered for another set of classes can't be compared with those of the present tables.
  if (allowed_ == 0 || available_ != considered_) Reset();
  if (current_ == 0 || (current_ & allowed_) == 0) Apply(default_);
}

void FxWarpSelector::Start() {
  nbrCounted_ = 0;
  ApplyCandidate();
  for (std::uint32_t& score : scores_) {
    // Done after the best score went to 0, so this is the most by which an allowed class can
    // trail: 5000 becomes 2000 or 400.
    score = std::min(score, hasLongHistory_ ? kLongCap : kShortCap);
  }
  kept_.Clear();
  SaveState(kept_);
}

void FxWarpSelector::Restore() {
  if (kept_.size() == 0) return;
  ByteReader reader(kept_.bytes(), "Invalid session data");
  LoadState(reader, 3);
}

void FxWarpSelector::Reset() {
  scores_ = {0, 0, 0, section_ ? section_->class8Initial : 0u};
  current_ = candidate_ = default_;
  SeedMean(section_ ? std::span<const std::int16_t>(section_->initialMean)
                    : std::span<const std::int16_t>());
  considered_ = available_;
  // Needed although current_ is set above: Apply also moves the index and notes the change.
  if (default_ != 0) Apply(default_);
  kept_.Clear();
  SaveState(kept_);
}

void FxWarpSelector::SaveState(ByteWriter& out) const {
  WriteStateHeader(out, {kTag, 3}, kWarpSelectorModule);
  for (const std::uint32_t score : scores_) out.U32(score);
  // A mode that names no class is taken up again at each start.
  const std::size_t current = IsClass(current_) ? current_ : 0;
  for (const std::size_t value :
       {std::size_t{0}, current, std::size_t{considered_}, blocks_.size(), block_}) {
    out.U32(static_cast<std::uint32_t>(value));
  }
  for (const Block& block : blocks_) {
    for (const std::int32_t sum : block.sums) out.I32(sum);
  }
  for (const Block& block : blocks_) out.U16(static_cast<std::uint16_t>(block.nbrFrames));
}

void FxWarpSelector::LoadState(ByteReader& in, std::uint32_t version) {
  ReadStateHeader(in, {kTag, version});
  // Members change only after the last read and check; until then everything goes into locals.
  Scores scores;
  for (std::uint32_t& score : scores) {
    score = in.U32();
    in.Check(score <= 0x7FFFFFFF);
  }
  in.U32();
  const std::uint32_t current = in.U32();
  const std::uint32_t considered = in.U32();
  in.Check((current == 0 || IsClass(current)) && considered <= 15);
  if (version >= 3) {
    in.Check(in.U32() == blocks_.size());
    const std::uint32_t at = in.U32();
    in.Check(at < blocks_.size());
    std::vector<Block> blocks = blocks_;
    for (Block& block : blocks) {
      for (std::int32_t& sum : block.sums) sum = in.I32();
    }
    for (Block& block : blocks) block.nbrFrames = in.U16();
    blocks_ = std::move(blocks);
    block_ = at;
    UpdateMean();
  }
  scores_ = scores;
  considered_ = considered;
  current_ = current;
  // A class of 0 isn't applied: PrepareStart puts in the default later.
  if (current != 0) Apply(current);
}

}  // namespace tessal
