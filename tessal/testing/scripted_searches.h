// Searches that follow a script, for tests of what drives them.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "tessal/result/n_best_result.h"
#include "tessal/result/tag_result.h"
#include "tessal/search/search_services.h"

namespace tessal::testing {

// What the search of one context does, in every utterance.
struct SearchScript {
  // Counted in frames, not steps: with framesPerStep = 2 and finishesAt = 5, the third step brings
  // the count to 6 and the search is finished.
  std::uint32_t finishesAt = kNoFrame;  // after so many frames there is nothing more to do
  std::uint32_t stopsAt = kNoFrame;
  std::uint32_t failsAt = kNoFrame;  // the step throws
  bool exceedsLimit = false;
  std::uint32_t conf = 5000;
  std::uint32_t framesPerStep = 1;
  bool usesScores = true;
  std::vector<NBestItem> items{};  // of the result; none: one word, the name of the search
};

// Writes down the calls that searches get, such as "a.Start a.Frame a.Frame a.Finish", where the
// silence behind a result began, and from what the model learns.
class ScriptedSearches final : public ISearchServices {
 public:
  // Found by the address of the context, which the map doesn't keep alive. Each decoder copies its
  // script when it is created, so later changes reach only decoders created after them.
  std::map<ICtx*, std::pair<std::string, SearchScript>> scripts;
  bool hasSecondPass = false;  // whose results are aligned
  std::vector<std::string> log;
  // The call with this number throws, and no other one.
  std::uint32_t failsAtCall = kNoFrame;
  // Starts at 0, so failsAtCall = 2 hits the third counted call. TakeLog doesn't reset it.
  std::uint32_t nbrCalls = 0;
  // Runs within each counted call that doesn't throw by its number, before that call is logged. It
  // is called without a check, so it must not be empty.
  std::function<void()> onCall = [] {};

  // Folds a run of equal calls into one with a count: a.Start, a.Frame, a.Frame, a.Finish become
  // "a.Start a.Frame*2 a.Finish". It empties the log, so the next text begins where this one ends.
  std::string TakeLog() {
    std::string text;
    std::string last;
    std::size_t repeats = 0;
    const auto flush = [&] {
      if (last.empty()) return;
      text += (text.empty() ? "" : " ") + last + (repeats > 1 ? "*" + std::to_string(repeats) : "");
    };
    for (const std::string& call : log) {
      if (call == last) {
        ++repeats;
        continue;
      }
      flush();
      last = call;
      repeats = 1;
    }
    // The last run has no other call behind it that would write it out.
    flush();
    log.clear();
    return text;
  }

  std::unique_ptr<IDecoder> CreateDecoder(const DecoderSetup& setup) override {
    CountCall();
    const auto found = scripts.find(setup.context.get());
    // A context without a script, such as a new one from makeContext, gets the default script.
    if (found == scripts.end())
      return std::make_unique<Decoder>(*this, "2nd", SearchScript(), setup);
    return std::make_unique<Decoder>(*this, found->second.first, found->second.second, setup);
  }
  std::unique_ptr<ISecondPassBuilder> CreateSecondPassBuilder(std::uint32_t) override {
    CountCall();
    // The request has been counted even if there is no second pass.
    if (!hasSecondPass) return nullptr;
    return std::make_unique<SecondPass>(*this);
  }
  std::unique_ptr<IResultBuilder> CreateResultBuilder(std::uint32_t, ResultType) override {
    CountCall();
    return std::make_unique<ResultMaker>(*this);
  }
  std::unique_ptr<IHypothesisTransform> CreateHypInfo(ICtx&) override { return nullptr; }
  std::unique_ptr<IPhoneLoop> CreatePhoneLoop(const DecoderSetup& setup) override {
    return std::make_unique<PhoneLoop>(*this, setup);
  }
  std::unique_ptr<IStatePrefetcher> CreatePrefetcher(ScoreSource&) override { return nullptr; }
  Ref<ICtx> CreateAlignmentContext(Ref<AcMod>, const NBestHypothesis& hypothesis) override {
    CountCall();
    // Written as, say, "Learn(a,12)", from the text of the first item, which must exist, and the
    // end frame. A call that fails by its number leaves no entry, as it is counted first.
    log.push_back("Learn(" + *hypothesis.items[0].text + "," + std::to_string(hypothesis.endFrame) +
                  ")");
    return makeContext();
  }

  // For second passes and alignments. Null: the first search has found nothing.
  std::function<Ref<ICtx>()> makeContext;

 private:
  void CountCall() {
    // The number moves on even when the call throws, so the same call made again gets past this
    // test.
    if (nbrCalls++ == failsAtCall) throw DataError("scripted failure");
    onCall();
  }

  class Decoder : public virtual IDecoder {
   public:
    Decoder(ScriptedSearches& owner, std::string name, const SearchScript& script,
            const DecoderSetup& setup)
        : owner_(owner), name_(std::move(name)), script_(script), context_(setup.context) {}
    void Start(std::uint32_t) override {
      Log("Start");
      nbrFrames_ = 0;
      isStopped_ = false;
    }
    void ProcessFrame() override {
      Log("Frame");
      // The step is logged before this test, so one that fails by the script shows in the log,
      // unlike one that fails by its number. A failed step adds no frames.
      if (nbrFrames_ >= script_.failsAt) throw DataError("scripted failure");
      nbrFrames_ += script_.framesPerStep;
    }
    void Finish() override { Log("Finish"); }
    void ReleaseSearchData() override { Log("Release"); }
    ICtx* BorrowContext() const override { return context_.get(); }
    std::uint32_t GetNbrFramesPerStep() const override { return script_.framesPerStep; }
    bool IsFinished() const override { return nbrFrames_ >= script_.finishesAt; }
    bool IsLimitExceeded() const override { return script_.exceedsLimit; }
    // Doesn't log, because Log may throw, and an exception that leaves a noexcept method ends the
    // program.
    void Stop() noexcept override { isStopped_ = true; }
    bool IsStopped() const noexcept override { return isStopped_ || nbrFrames_ >= script_.stopsAt; }
    bool AcceptsBatches() const override { return false; }
    bool UsesScores() const override { return script_.usesScores; }

    const std::vector<NBestItem>& items() const { return script_.items; }
    std::uint32_t conf() const { return script_.conf; }
    std::uint32_t nbrFrames() const { return nbrFrames_; }
    const std::string& name() const { return name_; }

   protected:
    void Log(const char* call) {
      owner_.CountCall();
      owner_.log.push_back(name_ + "." + call);
    }

   private:
    ScriptedSearches& owner_;
    std::string name_;
    SearchScript script_;
    Ref<ICtx> context_;
    std::uint32_t nbrFrames_ = 0;
    bool isStopped_ = false;
  };

  // Does nothing and is neither counted nor logged, so its steps don't shift the number that
  // failsAtCall refers to.
  class PhoneLoop final : public IPhoneLoop {
   public:
    PhoneLoop(ScriptedSearches&, const DecoderSetup&) {}
    void Start(std::uint32_t) override {}
    void ProcessFrame() override {}
    void Finish() override {}
    void ReleaseSearchData() override {}
    ICtx* BorrowContext() const override { return nullptr; }
    std::uint32_t GetNbrFramesPerStep() const override { return 1; }
    bool IsFinished() const override { return false; }
    bool IsLimitExceeded() const override { return false; }
    void Stop() noexcept override {}
    bool IsStopped() const noexcept override { return false; }
    bool AcceptsBatches() const override { return false; }
    std::uint32_t GetLoopScore() const override { return 0xFFFFFFFF; }
  };

  class SecondPass final : public ISecondPassBuilder {
   public:
    explicit SecondPass(ScriptedSearches& owner) : owner_(owner) {}
    Ref<ICtx> Build(IDecoder& first, std::uint32_t, std::uint32_t) override {
      owner_.CountCall();
      Ref<ICtx> context = owner_.makeContext();
      // ResultMaker looks for this parent: only words of a context that has one get states.
      if (context) context->SetParentCtx(Ref<ICtx>(first.BorrowContext()));
      return context;
    }

   private:
    ScriptedSearches& owner_;
  };

  // One word, the name of the search, over all frames that it has seen.
  class ResultMaker final : public IResultBuilder {
   public:
    explicit ResultMaker(ScriptedSearches& owner) : owner_(owner) {}
    Ref<IResult> Build(IDecoder& decoder, std::uint32_t, std::uint32_t silenceStart) override {
      owner_.CountCall();
      // IDecoder is a virtual base, from which static_cast can't lead down to Decoder. A decoder
      // of another class throws std::bad_cast.
      const auto& scripted = dynamic_cast<Decoder&>(decoder);
      if (silenceStart != kNoFrame) {
        owner_.log.push_back(scripted.name() + ".Silence" + std::to_string(silenceStart));
      }
      const auto result = NewRef<NBestResult>(1u, Ref<ICtx>(decoder.BorrowContext()));
      NBestHypothesis hypothesis;
      hypothesis.conf = scripted.conf();
      hypothesis.endFrame = scripted.nbrFrames();
      NBestItem word;
      word.text = scripted.name();
      word.endFrame = hypothesis.endFrame;
      // The context must not be null here. After 12 frames, states gets 12 zeros, one for each
      // frame.
      if (decoder.BorrowContext()->BorrowParentCtx() != nullptr) {
        word.states.assign(hypothesis.endFrame, 0);
      }
      // Scripted items keep their own frames, while conf and endFrame of the hypothesis still come
      // from the script and the frames counted.
      hypothesis.items = scripted.items();
      if (hypothesis.items.empty()) hypothesis.items.push_back(std::move(word));
      (void)result->AddHypothesis(std::move(hypothesis));
      // This holds also when stopsAt was reached without a call of Stop.
      if (decoder.IsStopped()) result->SetStatus(NBestResult::Status::Stopped);
      return result;
    }

   private:
    ScriptedSearches& owner_;
  };
};

}  // namespace tessal::testing
