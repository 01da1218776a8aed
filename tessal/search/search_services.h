// What recognisers ask of the searches. Tests answer with searches that follow a script.
#pragma once

#include <cstdint>
#include <memory>

#include "tessal/result/hypothesis.h"
#include "tessal/search/decoder.h"

namespace tessal {

// Finds out how well the sound fits any sequence of phones: what fits the grammar much worse was no
// speech.
class IPhoneLoop : public IDecoder {
 public:
  virtual std::uint32_t GetLoopScore() const = 0;
};

// Has the scores computed that searches are going to need, all at once.
class IStatePrefetcher {
 public:
  virtual ~IStatePrefetcher() = default;
  virtual void AddContext(ICtx& context) = 0;
  virtual void RemoveContext(ICtx& context) noexcept = 0;
  // The grammars may have changed: begins an utterance.
  virtual void Rebuild() = 0;
  // For the frame that is set.
  virtual void Prefetch() = 0;
};

class ISearchServices {
 public:
  virtual ~ISearchServices() = default;

  // By the kind of the context; an InternalError for an unknown one. StateError when the search
  // needs an acoustic model, and the context has none.
  virtual std::unique_ptr<IDecoder> CreateDecoder(const DecoderSetup& setup) = 0;
  // Null: the kind needs none.
  virtual std::unique_ptr<ISecondPassBuilder> CreateSecondPassBuilder(std::uint32_t kind) = 0;
  virtual std::unique_ptr<IResultBuilder> CreateResultBuilder(std::uint32_t kind,
                                                              ResultType type) = 0;
  // Of a first search that has found nothing for a second one: of the kind that the second one
  // would have had. Null: there is none.
  virtual Ref<IResult> CreateEmptyResult(const IDecoder&) { return nullptr; }
  // Completes hypotheses from the grammar.
  virtual std::unique_ptr<IHypothesisTransform> CreateHypInfo(ICtx& context) = 0;

  // Null: the model offers none.
  virtual std::unique_ptr<IPhoneLoop> CreatePhoneLoop(const DecoderSetup& setup) = 0;
  // Null: prefetching isn't offered.
  virtual std::unique_ptr<IStatePrefetcher> CreatePrefetcher(ScoreSource& scores) = 0;
  // A grammar of nothing but the words of the hypothesis, as they were said. Null: there is none.
  virtual Ref<ICtx> CreateAlignmentContext(Ref<AcMod> model, const NBestHypothesis& hypothesis) = 0;
};

}  // namespace tessal
