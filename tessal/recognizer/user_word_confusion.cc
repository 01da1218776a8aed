/*
 * Measures how easily the entries of a context could be mistaken for a recorded user word. The
 * word's stored frames are recognized twice: against the given context, and against a one-entry
 * list made from the word's own transcription. The best score of the second run is the yardstick,
 * and the first run's hypotheses get their scores replaced by a confusion from 0 to 100 that falls
 * the further they lie above it. Both runs use one model, whose adaptation is put back after each
 * so that their scores stay comparable.
 */
#include "tessal/recognizer/user_word_confusion.h"

#include <algorithm>
#include <iterator>
#include <memory_resource>
#include <utility>
#include <vector>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"
#include "tessal/recognizer/recognizer.h"
#include "tessal/search/search_factory.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal {
namespace {

// Compares by content, so two separate objects for one model match. Null never matches, not even
// null with null, so the caller may use the model once this returns true.
bool IsSameModel(const AcMod* a, const AcMod* b) {
  if (a == nullptr || b == nullptr) return false;
  const AcModLanguageInfo& infoA = a->BorrowLanguageInfo();
  const AcModLanguageInfo& infoB = b->BorrowLanguageInfo();
  return infoA.infoStrings == infoB.infoStrings && infoA.identity == infoB.identity &&
         infoA.versionText == infoB.versionText;
}

// The word must have a transcription. `entry` points at the local `item`, which therefore has to
// live until AddStrings returns.
Ref<TreeContext> MakeListOf(const UserWordResult& word, Ref<AcMod> model) {
  const auto list = NewRef<TreeContext>(std::move(model));
  const TranscriptionItem item = *word.GetTranscription();
  const TreeCtxWord entry{.text = {}, .items = {&item, 1}};
  if (!list->AddStrings({&entry, 1}).complete) throw DataError("Invalid user word");
  return list;
}

// Settings that are changed for a while.
class ChangedSettings {
 public:
  explicit ChangedSettings(IConfig& config) : config_(config) {}

  // Does nothing when there is no such parameter.
  void Set(ParamId id, ParamValue value) {
    if (!config_.HasParam(id)) return;
    // Saved before the change, so that PutBack also covers a SetParam that throws. Set an id once
    // only: PutBack goes oldest first, so a second Set would end with the first changed value.
    old_.emplace_back(id, config_.GetParam(id));
    config_.SetParam(id, value);
  }
  // Has to be called explicitly, as no destructor does it. Each setting has its own Try, so one
  // that fails doesn't keep the others from being restored.
  void PutBack() {
    FirstFailure failure;
    for (const auto& [id, value] : old_) {
      failure.Try([&] {
        if (config_.GetParam(id) != value) config_.SetParam(id, value);
      });
    }
    failure.Throw();
  }

 private:
  IConfig& config_;
  std::vector<std::pair<ParamId, ParamValue>> old_;
};

// So that also what fits badly comes out, and all frames are searched.
void WidenSearch(ICtx& context, ChangedSettings& settings) {
  constexpr ParamValue kMoreActive = 100;
  constexpr ParamValue kNbrHypotheses = 20;
  constexpr ParamValue kBeam = 4000;
  IConfig& config = context.Config();
  if (config.HasParam(ZR_CTX_PARAM_MAXACTIVE)) {
    // Sets the value it already has, just to get it recorded: the wider value is known only after
    // the update below and goes straight to `config`, yet PutBack still undoes it.
    settings.Set(ZR_CTX_PARAM_MAXACTIVE, config.GetParam(ZR_CTX_PARAM_MAXACTIVE));
    if (config.IsComputedParam(ZR_CTX_PARAM_MAXACTIVE)) {
      config.UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
    }
    const ParamValue more = config.GetParam(ZR_CTX_PARAM_MAXACTIVE) + kMoreActive;
    // The largest searches can't grow.
    if (config.IsParamValueValid(ZR_CTX_PARAM_MAXACTIVE, more)) {
      config.SetParam(ZR_CTX_PARAM_MAXACTIVE, more);
    }
  }
  settings.Set(ZR_CTX_PARAM_MAXNBEST, kNbrHypotheses);
  settings.Set(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, kNbrHypotheses);
  settings.Set(ZR_CTX_PARAM_BEAM, kBeam);
  settings.Set(ZR_CTX_PARAM_MAXDURATION, 0);
  settings.Set(ZR_CTX_PARAM_TSILENCE_FX, 0);
}

// Knows which search had the last word. Those of word pairs tell their scores on a finer scale than
// all others: that of the model before its scores were shifted.
class Searches final : public SearchFactory {
 public:
  std::unique_ptr<IResultBuilder> CreateResultBuilder(std::uint32_t kind,
                                                      ResultType type) override {
    hasFineScores_ = kind == CTXKIND_WORDPAIR;
    return SearchFactory::CreateResultBuilder(kind, type);
  }
  bool hasFineScores() const noexcept { return hasFineScores_; }

 private:
  bool hasFineScores_ = false;
};

// Brings the scores of all searches to one scale.
class FineScores final : public IHypothesisTransform {
 public:
  explicit FineScores(std::uint32_t shift) : shift_(shift & 31u) {}
  void Transform(NBestHypothesis& hypothesis) override {
    // Widened before the shift so that no high bits get lost, then capped: with a shift of 3, 300
    // becomes 2400 and 0x20000000 becomes 0xFFFFFFFF.
    hypothesis.score = static_cast<std::uint32_t>(
        std::min<std::uint64_t>(std::uint64_t{hypothesis.score} << shift_, 0xFFFFFFFF));
  }

 private:
  std::uint32_t shift_;
};

// Null: no result with hypotheses.
Ref<NBestResult> Listen(const UserWordResult& word, const Ref<ICtx>& context) {
  Searches searches;
  Recognizer recognizer(searches);
  const bool isNetwork = context->BorrowAcMod()->GetHeader().IsSearchedAsNetwork();
  const SpeakerProfileMode profile =
      isNetwork ? ZR_REC_SPEAKER_PROFILE_DISABLE : ZR_REC_SPEAKER_PROFILE_USE;
  recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, profile);
  recognizer.AddCtx(context);
  recognizer.Open();
  recognizer.SetAudioType(word.audioType());
  recognizer.Start();

  Ref<NBestResult> result;
  // Pushes one frame, then empty data for as long as the recognizer has more to tell. Returns true
  // once it has ended; a later result replaces an earlier one.
  const auto push = [&](std::span<const std::byte> frame) {
    PushResult answer = recognizer.PushData(frame);
    while (true) {
      if ((answer.event.bits & kEventResultReady) != 0) {
        if (auto* const nBest = recognizer.FetchResult()->As<NBestResult>()) {
          result = Ref<NBestResult>(nBest);
        }
      }
      if (answer.ended || !answer.more) return answer.ended.has_value();
      answer = recognizer.PushData({});
    }
  };
  const FrameArray& frames = word.frames();
  bool hasEnded = false;
  for (std::uint32_t i = 0; i < frames.size() && !hasEnded; ++i) {
    hasEnded = push({frames.ItemN(i), frames.itemSize()});
  }
  if (!hasEnded) {
    recognizer.Notify(Notice::Ended, 0);
    while (!push({})) {
    }
  }
  if (!result || result->GetNbrHypotheses() == 0) return nullptr;
  // The two runs may end in different kinds of search, and their scores are subtracted later, so
  // coarse ones are shifted up here.
  if (!searches.hasFineScores()) {
    FineScores scores(context->BorrowAcMod()->GetHeader().scoreShift);
    result->TransformHypotheses(scores);
  }
  return result;
}

Ref<NBestResult> Recognise(const UserWordResult& word, const Ref<ICtx>& context) {
  AcMod& model = *context->BorrowAcMod();
  // Listening may adapt the model, which both runs share, so its state is kept here and loaded
  // again even if listening fails.
  MemoryOutputStream learnt;
  model.ArchiveAdaptation(learnt);
  ChangedSettings settings(context->Config());
  Ref<NBestResult> result;
  FirstFailure failure;
  failure.Try([&] {
    WidenSearch(*context, settings);
    result = Listen(word, context);
  });
  failure.Try([&] { settings.PutBack(); });
  failure.Try([&] {
    model.LoadAdaptation(OpenMemoryReader(learnt.bytes(), std::pmr::new_delete_resource()));
  });
  failure.Throw();
  return result;
}

class ConfusionScores final : public IHypothesisTransform {
 public:
  // `best` is what the word itself scores.
  explicit ConfusionScores(std::int64_t best) : best_(best) {}
  void Transform(NBestHypothesis& hypothesis) override {
    // The subtraction is signed and 64 bits wide: a score below `best_` gives a negative
    // difference, hence 100, instead of wrapping.
    hypothesis.score = ToConfusion(hypothesis.score - best_);
  }

 private:
  std::int64_t best_;
};

}  // namespace

std::uint32_t ToConfusion(std::int64_t difference) noexcept {
  // Straight lines, each up to a difference; values are sixteenths.
  struct Line {
    std::int32_t end, slope, offset;
  };
  static constexpr Line kLines[] = {
      {0, 0, 1600},         {334, -31352, 1600},  {676, -30721, 1597},  {1032, -29458, 1584},
      {1412, -27563, 1554}, {1831, -25034, 1499}, {2310, -21869, 1411}, {2891, -18063, 1277},
      {3662, -13600, 1080}, {4907, -8420, 790},   {10000, -2059, 314},  {32767, 0, 0},
  };
  // The upper limit equals the end of the last line, so the search below always finds one.
  const auto d = static_cast<std::int32_t>(std::clamp<std::int64_t>(difference, -32768, 32767));
  const Line& line = *std::ranges::find_if(kLines, [d](const Line& l) { return d <= l.end; });
  // For 1000 the fourth line applies: -29458 * 1000 >> 16 is -450, plus 1584 is 1134, and >> 4
  // gives 70. At 10000 the sum is -1, which the max turns into 0.
  return static_cast<std::uint32_t>(std::max(((line.slope * d >> 16) + line.offset) >> 4, 0));
}

// Gives an empty result, not null, if the word has no transcription or either run yields no
// hypotheses.
Ref<NBestResult> FetchConfusionResult(const UserWordResult& word, const Ref<ICtx>& context) {
  AcMod* const model = context->BorrowAcMod();
  if (!IsSameModel(model, word.BorrowCtx()->BorrowAcMod())) throw ArgError("iCtx");
  const Ref<NBestResult> nothing = MakeEmptyNBestResult(nullptr, false, false);
  if (!word.GetTranscription()) return nothing;
  const Ref<ICtx> list = MakeListOf(word, Ref<AcMod>(model));
  const Ref<NBestResult> others = Recognise(word, context);
  if (!others) return nothing;
  const Ref<NBestResult> itself = Recognise(word, list);
  if (!itself) return nothing;

  ConfusionScores scores(itself->BorrowHypothesis(0).score);
  others->TransformHypotheses(scores);
  return others;
}

}  // namespace tessal
