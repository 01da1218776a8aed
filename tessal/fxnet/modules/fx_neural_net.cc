/*
 * Turns frames of features into network outputs, one for each frame that came in. Process copies
 * the selected values into a sliding history; once it holds enough for a batch of windows,
 * Evaluate runs the network and fills rows_, and Write gives each row out for repeat_ frames. A
 * coarse pass that finds changes leaves the windows in between to Refine, and Flush computes what
 * is missing when the input ends. SetModel, SetOptions and SetActive all lead to Configure, which
 * sizes the buffers and restarts.
 */
#include "tessal/fxnet/modules/fx_neural_net.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr std::uint32_t kExtraBytes = 2;
constexpr std::uint32_t kFormatWithExtra = 2;

struct Thresholds {
  // The second threshold is `first` plus `step`, which makes 375 and 25000.
  std::int32_t first, step;
};
constexpr Thresholds kWideThresholds{300, 75}, kNarrowThresholds{20000, 5000};

// The features that are used unless the model chooses: the beginnings of three blocks, and the
// three values behind them. Empty when they don't fit.
std::vector<std::uint32_t> MakeSelection(std::uint32_t nbrValues, std::uint32_t blockSize) {
  std::vector<std::uint32_t> selection;
  // Each block gives nbrValues / 3 - 1 values, and the three behind the blocks make up the rest.
  // 12 values from blocks of 10 are 0 to 2, 10 to 12, 20 to 22, and 30 to 32.
  if (nbrValues % 3 != 0 || nbrValues < 3 || nbrValues / 3 - 1 > blockSize) return selection;
  for (std::uint32_t block = 0; block < 3; ++block) {
    for (std::uint32_t i = 0; i + 1 < nbrValues / 3; ++i) {
      selection.push_back(block * blockSize + i);
    }
  }
  for (std::uint32_t i = 0; i < 3; ++i) selection.push_back(3 * blockSize + i);
  return selection;
}

// `scale` squared, as the measure of change takes it.
std::uint32_t DivisorOf(std::uint32_t scale) noexcept { return (scale * scale) & 0xffff; }

template <class T>
std::int64_t SquaredDistance(const std::byte* a, const std::byte* b, std::size_t size) noexcept {
  std::int64_t sum = 0;
  for (std::size_t i = 0; i < size; ++i) {
    // Widened before the subtraction, so that 3 - 5 is -2 for unsigned bytes too.
    const std::int64_t difference =
        std::int64_t{LoadLe<T>(a + i * sizeof(T))} - std::int64_t{LoadLe<T>(b + i * sizeof(T))};
    sum += difference * difference;
  }
  return sum;
}

// A network output as it comes out.
void Convert(const std::byte* from, NNType type, bool isWide, std::vector<std::byte>& to) {
  // Only I16 outputs that must fit into one byte are clamped: 257 becomes 255, and -154 becomes 0.
  if (type != NNType::I16 || isWide) {
    std::memcpy(to.data(), from, to.size());
    return;
  }
  for (std::size_t i = 0; i < to.size(); ++i) {
    to[i] = std::byte{Saturate<std::uint8_t>(LoadLe<std::int16_t>(from + 2 * i))};
  }
}

}  // namespace

FxNeuralNet::FxNeuralNet(FxRate rate)
    : FxModule(2, 1),
      inputBytes_(3 * FactsOf(rate).nbrCepstra),
      blockSize_(FactsOf(rate).nbrCepstra - 1) {
  SetInputSize(0, inputBytes_);
  SetInputSize(1, kExtraBytes);
}

void FxNeuralNet::SetModel(Ref<const NeuralNetSection> network, Ref<const NetworkInputInfo> input) {
  if (!network || !input) {
    network_ = nullptr;
    input_ = nullptr;
    selection_.clear();
    frameBytes_ = windowLength_ = outputBytes_ = 0;
    hasExtra_ = isWide_ = false;
    SetOutputSize(0, 0);
    Configure();
    return;
  }
  const NeuralNet& net = network->net;
  const bool hasExtra = input->format == kFormatWithExtra;
  // All checks come before the first member is set, so a throw leaves the old model in place.
  const auto check = [](bool isFitting) {
    if (!isFitting) throw DataError("Neural network does not fit the features");
  };
  check((input->format == 0 || hasExtra) && input->valuesPerFrame <= 0xffff &&
        input->valuesPerFrame > (hasExtra ? kExtraBytes : 0) && DivisorOf(input->scale) != 0);
  const std::uint32_t nbrSelected = input->valuesPerFrame - (hasExtra ? kExtraBytes : 0);
  std::vector<std::uint32_t> selection =
      input->selection.empty()
          ? MakeSelection(nbrSelected, blockSize_)
          : std::vector<std::uint32_t>(input->selection.begin(), input->selection.end());
  // Process reads a frame at these places without checking them again.
  check(selection.size() == nbrSelected &&
        std::ranges::all_of(selection, [&](std::uint32_t i) { return i < inputBytes_; }));
  // Added in 64 bits: in 32, a left context of 0xffffffff with 3 frames on the right would wrap to
  // a window of 3.
  const std::uint64_t windowLength =
      std::uint64_t{input->leftContext} + 1 + std::uint64_t{input->rightContext};
  check(windowLength <= net.GetInputDim() &&
        windowLength * input->valuesPerFrame == net.GetInputDim() &&
        GetSizeOfNNType(net.GetInputType()) == 1 && net.GetOutputDim() == input->nbrOutputs &&
        net.GetOutputType() != NNType::I32);

  // Must be set before outputBytes_, since bytesPerOutput() reads it.
  isWide_ = net.GetOutputType() == NNType::I16 && input->wideOutput != 0;
  hasExtra_ = hasExtra;
  selection_ = std::move(selection);
  frameBytes_ = input->valuesPerFrame;
  windowLength_ = static_cast<std::size_t>(windowLength);
  outputBytes_ = std::size_t{input->nbrOutputs} * bytesPerOutput();
  network_ = std::move(network);
  input_ = std::move(input);
  SetOutputSize(0, static_cast<std::uint32_t>(outputBytes_));
  // Attaches input 1 or detaches it, as the new model needs, and restarts through Configure.
  SetActive(isActive_);
}

void FxNeuralNet::SetOptions(const NetworkOptions& options) {
  options_ = options;
  Configure();
}

void FxNeuralNet::SetActive(bool isActive) {
  isActive_ = isActive;
  SetInputAttached(0, isActive);
  SetInputAttached(1, isActive && hasExtra_);
  Configure();
}

void FxNeuralNet::Configure() {
  if (!network_ || !isActive_) {
    run_.reset();
    Restart();
    return;
  }
  const NeuralNet& net = network_->net;
  const auto setOf = [](std::size_t value, std::size_t most) {
    return std::clamp<std::size_t>(value, 1, most);
  };
  batchSize_ = options_.isBatched ? net.GetBatchSize() : 1;
  // More would leave frames out.
  step_ = net.HasFrameStep() ? setOf(options_.step, windowLength_) : 1;
  // HasChanged needs two outputs to compare, and windows 2 * step_ apart must leave no frame
  // between them unseen: a window of 8 allows a step of 4, but not 5.
  const bool isCoarse =
      options_.isCoarse && batchSize_ >= 2 && net.HasFrameStep() && 2 * step_ <= windowLength_;
  coarseStep_ = isCoarse ? 2 * step_ : step_;
  const Thresholds usual = input_->wideOutput != 0 ? kWideThresholds : kNarrowThresholds;
  firstThreshold_ = options_.threshold >= 0 ? options_.threshold : usual.first;
  secondThreshold_ = firstThreshold_ + usual.step;

  if (!run_ || &run_->net() != &net) run_.emplace(net, std::pmr::get_default_resource());
  items_.resize(batchSize_);
  outputs_.resize(batchSize_);
  // Refine fills up to 2 * batchSize_ - 1 rows, its own outputs and the coarse ones between them.
  rows_.assign(2 * batchSize_, std::vector<std::byte>(outputBytes_));
  coarseRows_.assign(batchSize_, std::vector<std::byte>(outputBytes_));
  lastFrame_.assign(frameBytes_, std::byte{0});
  constexpr std::size_t kBatchesPerBuffer = 4;
  // Room for several batches, so that Push rarely has to move frames. A batch of 4 with step 1 and
  // a window of 8 needs 11 frames, which makes 4 * (11 + 1) = 48.
  history_.assign(
      kBatchesPerBuffer * (NbrNeeded(batchSize_, coarseStep_) + coarseStep_) * frameBytes_,
      std::byte{0});
  Restart();
}

void FxNeuralNet::RestartSame() noexcept {
  // The whole batches that the last run got through, taken before nbrOut_ is cleared: 30 outputs
  // with a batch of 4 and a coarse step of 2 are 3. Until they are used up, Process doesn't go
  // over to prompt outputs.
  Restart(static_cast<std::uint32_t>(nbrOut_ / batchSize_ / coarseStep_));
}

void FxNeuralNet::Restart(std::uint32_t nbrBatches) noexcept {
  nbrBatchesLeft_ = nbrBatches;
  first_ = nbrHeld_ = 0;
  nbrRows_ = row_ = nbrRepeated_ = 0;
  isRefining_ = false;
  nbrIn_ = nbrOut_ = 0;
  // This lifts the limit of EndBefore, which must therefore be set after a restart, also after one
  // that SetOptions or SetModel brings about.
  endFrame_ = kNever;
}

// Frames.

void FxNeuralNet::Push(const std::byte* frame) noexcept {
  // A window must lie in one piece, so the held frames move to the front when the buffer is full,
  // instead of wrapping around.
  if ((first_ + nbrHeld_ + 1) * frameBytes_ > history_.size()) {
    std::memmove(history_.data(), history_.data() + first_ * frameBytes_, nbrHeld_ * frameBytes_);
    first_ = 0;
  }
  std::memcpy(history_.data() + (first_ + nbrHeld_) * frameBytes_, frame, frameBytes_);
  ++nbrHeld_;
}

void FxNeuralNet::Drop(std::size_t nbrFrames) noexcept {
  // No more than nbrHeld_ may be dropped, or the count wraps. After a batch this holds because the
  // step is no longer than the window.
  first_ += nbrFrames;
  nbrHeld_ -= nbrFrames;
}

// Outputs.

void FxNeuralNet::Forward(std::size_t nbrItems, std::size_t spacing) {
  for (std::size_t i = 0; i < nbrItems; ++i) {
    items_[i] = history_.data() + (first_ + i * spacing) * frameBytes_;
  }
  run_->Forward({items_.data(), nbrItems}, {outputs_.data(), nbrItems});
}

// Whether neighbouring outputs differ: one pair by much, or half of them by less.
bool FxNeuralNet::HasChanged() const noexcept {
  const NeuralNet& net = network_->net;
  const std::int64_t divisor = DivisorOf(input_->scale);
  // Half the batch size, not half the pairs: in a batch of 4, two of the three pairs.
  std::size_t nbrAllowed = batchSize_ / 2;
  for (std::size_t i = 1; i < batchSize_; ++i) {
    const std::byte* const a = outputs_[i - 1];
    const std::byte* const b = outputs_[i];
    const std::size_t size = net.GetOutputDim();
    const std::int64_t sum =
        net.GetOutputType() == NNType::U8   ? SquaredDistance<std::uint8_t>(a, b, size)
        : net.GetOutputType() == NNType::I8 ? SquaredDistance<std::int8_t>(a, b, size)
                                            : SquaredDistance<std::int16_t>(a, b, size);
    // Rounded to the nearest: a sum of 13 with divisor 9 gives (4 + 13) / 9 = 1.
    const std::int64_t change = (divisor / 2 + sum) / divisor;
    if (change >= secondThreshold_) return true;
    if (change >= firstThreshold_ && --nbrAllowed == 0) return true;
  }
  return false;
}

void FxNeuralNet::Evaluate(std::size_t spacing) {
  const std::size_t nbrItems = items_.size();
  Forward(nbrItems, spacing);
  const NNType type = network_->net.GetOutputType();
  row_ = nbrRepeated_ = 0;
  // Only a coarse pass has another spacing than step_. With step 1 and a batch of 4 it has seen
  // windows 0, 2, 4 and 6. Row 0 can go out, the others wait in coarseRows_, and after one step is
  // dropped the history begins at window 1, as Refine needs it.
  if (spacing != step_ && HasChanged()) {
    // The first output can't be saved any work. The others wait for those between them.
    Convert(outputs_[0], type, isWide_, rows_[0]);
    for (std::size_t i = 1; i < nbrItems; ++i) {
      Convert(outputs_[i], type, isWide_, coarseRows_[i]);
    }
    nbrRows_ = 1;
    repeat_ = step_;
    Drop(step_);
    isRefining_ = true;
    return;
  }
  for (std::size_t i = 0; i < nbrItems; ++i) Convert(outputs_[i], type, isWide_, rows_[i]);
  nbrRows_ = nbrItems;
  repeat_ = spacing;
  Drop(spacing * nbrItems);
}

void FxNeuralNet::Refine() {
  Forward(batchSize_, coarseStep_);
  row_ = nbrRepeated_ = nbrRows_ = 0;
  for (std::size_t i = 0; i < batchSize_; ++i) {
    // Puts the rows in order: with windows 1, 3, 5 and 7 just computed, they become 1 to 7. The
    // swap spares a copy, as both buffers have the same size.
    if (i > 0) std::swap(rows_[nbrRows_++], coarseRows_[i]);
    Convert(outputs_[i], network_->net.GetOutputType(), isWide_, rows_[nbrRows_++]);
  }
  repeat_ = step_;
  // With the step that Evaluate has dropped, this makes up the whole coarse batch.
  Drop(coarseStep_ * batchSize_ - step_);
  isRefining_ = false;
}

// Writes what is known of the frames that have come.
void FxNeuralNet::Write() {
  // A row can hold for frames that have not come yet, so it may have to wait for them here.
  while (row_ < nbrRows_ && nbrOut_ < nbrIn_ && nbrOut_ < endFrame_) {
    if (auto* const out = Append<std::byte>(0)) std::ranges::copy(rows_[row_], out);
    ++nbrOut_;
    if (++nbrRepeated_ < repeat_) continue;
    nbrRepeated_ = 0;
    ++row_;
  }
}

// The last frame stands in for those that would follow.
void FxNeuralNet::Flush() {
  for (std::uint32_t i = 0; i < input_->rightContext; ++i) Push(lastFrame_.data());
  // Coarse outputs that still wait are given up; their windows are computed again below, one at a
  // time.
  isRefining_ = false;
  while (nbrOut_ < nbrIn_ && nbrOut_ < endFrame_) {
    Forward(1, step_);
    Convert(outputs_[0], network_->net.GetOutputType(), isWide_, rows_[0]);
    row_ = nbrRepeated_ = 0;
    nbrRows_ = 1;
    repeat_ = step_;
    Write();
    Drop(std::min(step_, nbrHeld_));
  }
}

void FxNeuralNet::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (run_ && nbrOut_ < endFrame_) {
    if (inputs.Has(0)) {
      const auto* const in = inputs.As<std::byte>(0);
      // lastFrame_ outlives the push because Flush repeats it. `to` ends behind the selected
      // values, where the extra bytes belong.
      auto to = std::ranges::transform(selection_, lastFrame_.begin(), [in](std::uint32_t i) {
                  return in[i];
                }).out;
      if (hasExtra_) {
        if (inputs.Has(1)) {
          std::copy_n(inputs.As<std::byte>(1), kExtraBytes, to);
        } else {
          std::fill_n(to, kExtraBytes, std::byte{0});
        }
      }
      // The first frame also stands in for the left context. With a context of 4 it goes in five
      // times, so a batch that needs 14 frames is ready after 10.
      const std::uint32_t nbrCopies = nbrIn_ == 0 ? input_->leftContext + 1 : 1;
      for (std::uint32_t i = 0; i < nbrCopies; ++i) Push(lastFrame_.data());
      ++nbrIn_;
      Write();
      if (row_ == nbrRows_) {
        const bool isPrompt = options_.isAlwaysPrompt && nbrBatchesLeft_ == 0 && !isRefining_;
        // Evaluate takes the number of windows from the size of items_.
        items_.resize(isPrompt ? 1 : batchSize_);
        const std::size_t spacing = isPrompt ? step_ : coarseStep_;
        if (nbrHeld_ >= NbrNeeded(items_.size(), spacing)) {
          if (isRefining_) {
            Refine();
          } else {
            Evaluate(spacing);
          }
          // A batch that needs refining counts only when Refine is through.
          if (nbrBatchesLeft_ != 0 && !isRefining_) --nbrBatchesLeft_;
          Write();
        }
      }
    } else if (hasEnded && nbrOut_ < nbrIn_) {
      Write();
      if (nbrOut_ < nbrIn_) Flush();
    }
  }
  // Without a network both counts stay 0, so the end of the input is passed on at once.
  if (nbrOut_ >= endFrame_ || (hasEnded && nbrOut_ == nbrIn_)) MarkOutputsEnded();
}

}  // namespace tessal
