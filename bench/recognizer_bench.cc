// What a recogniser costs beside the searches in it, and what handing frames from one thread to
// another costs beside copying them.
#include <benchmark/benchmark.h>

#include <atomic>
#include <cstring>
#include <random>
#include <thread>

#include "feature_search.h"
#include "run_benchmarks.h"
#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/recognizer/recognizer.h"
#include "tessal/recognizer/shm/mthread_buf_reader.h"
#include "tessal/recognizer/shm/mthread_buf_writer.h"
#include "tessal/recognizer/singlethread/single_thread_rec.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/fst_workloads.h"
#include "tessal/testing/phrase_task.h"

namespace tessal::testing {
namespace {

// Recogniser and SearchAlone run the same kind of Task, one through a whole Recognizer and the
// other through the search by itself, so that the gap between them shows what the recogniser adds.
// IdleGrammars leaves out the work of searching and counts allocations. BetweenThreads sends
// frames through shared memory to a reader on another thread, and CopyTwice moves a frame into a
// ring of slots and out again for comparison. WholeEngine drives SingleThreadRec through
// callbacks. The setup of each comes before its timed loop.
constexpr std::uint32_t kNbrFrames = 300;

// A grammar of words one after the other over a model of letters, and an utterance of such words:
// frames that no word resembles would keep all of them alive, and the search would take so long
// that nothing else could be seen.
struct Task {
  // The model comes first, since the grammar is made for it and the frames take their size from
  // its feature type. Each letter is a phone, so a word serves as its own pronunciation. The fixed
  // seed below draws the same sequence of random numbers each time.
  explicit Task(std::uint32_t nbrWords) {
    constexpr std::string_view kLetters = ".abcdefghijklmnopqrstuvwxyz#";
    authoring::ModelSpec letters;
    letters.phones.clear();
    for (const char letter : kLetters) letters.phones.emplace_back(1, letter);
    // With one component for each letter, the means of letter i start at i * featureDim, which the
    // frames below rely on.
    const authoring::RandomMixtures sounds(1, static_cast<std::uint32_t>(kLetters.size()), 1,
                                           letters.featureDim);
    sounds.FillIn(letters);
    const Ref<AcMod> model = authoring::LoadModel(letters);
    type = authoring::FeatureTypeOf(*model);

    const std::vector<std::string> words = fst::LexiconWords(nbrWords);
    authoring::GrammarSpec spec;
    spec.isLoop = true;
    for (const std::string& word : words) {
      spec.words.push_back({word, {word}});
      spec.phrases.push_back(word);
    }
    grammar = authoring::MakeGrammar(model, spec);
    grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);

    constexpr int kFramesPerLetter = 6;
    std::mt19937 random(1);
    // Adds whole words until there are enough; resize then cuts the surplus, so the last word may
    // break off. At six frames a letter, 300 frames hold 50 letters.
    while (frames.size() < kNbrFrames) {
      for (const char letter : words[random() % words.size()]) {
        const std::uint8_t* const mean = &sounds.means[kLetters.find(letter) * letters.featureDim];
        for (int i = 0; i < kFramesPerLetter; ++i) {
          std::vector<std::byte>& frame = frames.emplace_back(type.GetFrameSizeBytes());
          for (std::uint32_t k = 0; k < letters.featureDim; ++k) {
            // The remainder is 0 to 20, so a mean of 100 gives values from 90 to 110.
            frame[k] = static_cast<std::byte>(mean[k] + random() % 21 - 10);
          }
        }
      }
    }
    frames.resize(kNbrFrames);
  }
  AudioType type;
  Ref<SimpleFstContext> grammar;
  std::vector<std::vector<std::byte>> frames;
  SearchFactory searches;
};

// While an answer has `more` set, empty pushes follow, and a result that it announces is fetched
// before the next one. The empty push after the notice of the end goes through the same loop, so
// that results which come only then are fetched too.
void PushAll(Recognizer& recognizer, const std::vector<std::vector<std::byte>>& frames) {
  recognizer.Start();
  const auto push = [&](std::span<const std::byte> frame) {
    PushResult answer = recognizer.PushData(frame);
    while (answer.more && !answer.ended) {
      if ((answer.event.bits & kEventResultReady) != 0) {
        benchmark::DoNotOptimize(recognizer.FetchResult());
      }
      answer = recognizer.PushData({});
    }
  };
  for (const std::vector<std::byte>& frame : frames) push(frame);
  recognizer.Notify(Notice::Ended, 0);
  push({});
}

void Recogniser(benchmark::State& state) {
  // Declared before the recognizer, which uses its searches, and so destroyed after it.
  Task task(static_cast<std::uint32_t>(state.range(0)));
  Recognizer recognizer(task.searches);
  recognizer.Config().SetParam(ZR_REC_PARAM_EXTRAEVENT_ENABLE, 0);
  recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
  recognizer.AddCtx(task.grammar);
  recognizer.Open();
  recognizer.SetAudioType(task.type);
  for (auto _ : state) PushAll(recognizer, task.frames);
  state.SetItemsProcessed(state.iterations() * kNbrFrames);
}

void SearchAlone(benchmark::State& state) {
  Task task(static_cast<std::uint32_t>(state.range(0)));
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        SearchFeatures(task.searches, task.grammar, task.type, task.frames, false));
  }
  state.SetItemsProcessed(state.iterations() * kNbrFrames);
}

// Searches that do nothing.
class IdleSearches final : public ISearchServices {
 public:
  // Never finishes, stops or reports a limit, so nothing in its answers ends a run early. It holds
  // a Ref to the context because BorrowContext hands out a bare pointer.
  class Decoder final : public IDecoder {
   public:
    explicit Decoder(Ref<ICtx> context) : context_(std::move(context)) {}
    void Start(std::uint32_t) override {}
    void ProcessFrame() override {}
    void Finish() override {}
    void ReleaseSearchData() override {}
    ICtx* BorrowContext() const override { return context_.get(); }
    std::uint32_t GetNbrFramesPerStep() const override { return 1; }
    bool IsFinished() const override { return false; }
    bool IsLimitExceeded() const override { return false; }
    void Stop() noexcept override {}
    bool IsStopped() const noexcept override { return false; }
    bool AcceptsBatches() const override { return false; }

   private:
    Ref<ICtx> context_;
  };
  std::unique_ptr<IDecoder> CreateDecoder(const DecoderSetup& setup) override {
    return std::make_unique<Decoder>(setup.context);
  }
  // This and the makers below return null, so these services suit only runs that need no results
  // and no second pass.
  std::unique_ptr<ISecondPassBuilder> CreateSecondPassBuilder(std::uint32_t) override {
    return nullptr;
  }
  std::unique_ptr<IResultBuilder> CreateResultBuilder(std::uint32_t, ResultType) override {
    return nullptr;
  }
  std::unique_ptr<IHypothesisTransform> CreateHypInfo(ICtx&) override { return nullptr; }
  std::unique_ptr<IPhoneLoop> CreatePhoneLoop(const DecoderSetup&) override { return nullptr; }
  std::unique_ptr<IStatePrefetcher> CreatePrefetcher(ScoreSource&) override { return nullptr; }
  Ref<ICtx> CreateAlignmentContext(Ref<AcMod>, const NBestHypothesis&) override { return nullptr; }
};

void IdleGrammars(benchmark::State& state) {
  IdleSearches searches;
  Recognizer recognizer(searches);
  for (std::int64_t i = 0; i < state.range(0); ++i) {
    recognizer.AddCtx(NewRef<CtxDouble>());
  }
  recognizer.Open();
  AudioType type;
  type.SetPCM16(16000, 10);
  recognizer.SetAudioType(type);
  const std::vector<std::vector<std::byte>> frames(
      kNbrFrames, std::vector<std::byte>(type.GetFrameSizeBytes()));
  recognizer.Start();
  // A first round outside the loop, so that memory which grows only once isn't counted.
  for (const auto& frame : frames) benchmark::DoNotOptimize(recognizer.PushData(frame));
  recognizer.Notify(Notice::Withdrawn, 0);  // begins anew, and keeps its memory
  std::size_t nbrAllocations = 0;
  for (auto _ : state) {
    const std::size_t before = GlobalAllocations();
    for (const auto& frame : frames) benchmark::DoNotOptimize(recognizer.PushData(frame));
    nbrAllocations += GlobalAllocations() - before;
    state.PauseTiming();
    recognizer.Notify(Notice::Withdrawn, 0);
    state.ResumeTiming();
  }
  recognizer.Stop();
  // A total over all iterations, not a mean, so that even a single allocation shows.
  state.counters["allocations"] = static_cast<double>(nbrAllocations);
  // An item is one frame for one grammar: eight grammars make 2400 an iteration. Equal rates for 1
  // and 8 mean that the cost grows in step with their number.
  state.SetItemsProcessed(state.iterations() * kNbrFrames * state.range(0));
}

// Frames between threads.

class Counter final : public AudioConsumer {
 public:
  // Written on the reader's thread and read by the one that sends, hence atomic.
  std::atomic<std::uint64_t> nbrFrames{0};
  void SetAudioType(const AudioType&) override {}
  void Start() override { hasEnded_ = false; }
  PushResult PushData(std::span<const std::byte> frame) override {
    // Empty pushes carry no frame; counting them would upset the comparison with nbrSent.
    if (!frame.empty()) nbrFrames.fetch_add(1, std::memory_order_release);
    PushResult result;
    if (hasEnded_) result.ended = EndCode::EndOfAudio;
    return result;
  }
  void Stop() override {}
  void SetFrameOffset(std::uint32_t) override {}
  void Open() override {}
  void Close() override {}
  void Notify(Notice, std::uint32_t) override { hasEnded_ = true; }
  void ReportEvent(Observation, std::uint32_t, std::uint32_t) override {}
  void PassParam(ParamId, ParamValue) override {}

 private:
  // Not atomic, so Start, PushData and Notify must all be called on the same thread.
  bool hasEnded_ = false;
};

// `isPingPong`: each frame waits until the one before has arrived.
void BetweenThreads(benchmark::State& state, bool isPingPong) {
  AudioType type;
  type.SetPCM16(16000, 10);
  // Declared before the writer and the reader, so that it outlives them. It mustn't be resized
  // once they have its address.
  std::vector<std::uint32_t> memory;
  Counter counter;
  MThreadBufWriter writer;
  MThreadBufReader reader;
  writer.Open();
  writer.SetAudioType(type);
  // The + 1 makes up for what the division drops: 10 bytes give 3 words, not 2.
  memory.resize(writer.GetRequiredMemorySize(2000) / 4 + 1);
  const auto bytes = std::as_writable_bytes(std::span(memory));
  writer.SetSharedMemory(bytes.data(), bytes.size());
  reader.SetSharedMemory(bytes.data(), bytes.size());
  reader.SetConsumer(counter);
  writer.Start();
  std::thread reading([&] {
    reader.Start();
    while (!reader.Process().ended) {
    }
  });
  const std::vector<std::byte> frame(type.GetFrameSizeBytes());
  std::uint64_t nbrSent = 0;
  for (auto _ : state) {
    PushResult result = writer.PushData(frame);
    while (result.more) result = writer.PushData({});
    ++nbrSent;
    // With isPingPong, spins until the other thread has counted this frame, so that an iteration
    // covers the whole way there. Otherwise the next frame goes off at once.
    while (isPingPong && counter.nbrFrames.load(std::memory_order_acquire) != nbrSent) {
    }
  }
  // The notice must come before join, which waits for the reading loop to see the end. The join
  // must come before the counter, the reader and the memory are destroyed.
  writer.Notify(Notice::Ended, 0);
  reading.join();
  state.SetItemsProcessed(state.iterations());
}

void CopyTwice(benchmark::State& state) {
  std::vector<std::byte> frame(320), slots(200 * 320), copy(320);
  std::size_t at = 0;
  for (auto _ : state) {
    std::memcpy(&slots[at], frame.data(), frame.size());
    benchmark::ClobberMemory();
    std::memcpy(copy.data(), &slots[at], copy.size());
    benchmark::ClobberMemory();
    // Goes 0, 320 and so on to 63680, then back to 0; the ring is a multiple of 320 long, so no
    // copy runs past its end.
    at = (at + 320) % slots.size();
  }
  state.SetItemsProcessed(state.iterations());
}

// From samples to results, with two passes; the share of real time that it takes.
void WholeEngine(benchmark::State& state) {
  const PhraseTask task;
  SearchFactory searches;
  struct Host {
    const PhraseTask& task;
    SingleThreadRec* recognizer = nullptr;
    bool isGiven = false;
  } host{task};
  // Static, since the callbacks become plain function pointers and can't capture anything; their
  // state comes through `user`.
  static const auto self = [](void* user) -> Host& { return *static_cast<Host*>(user); };
  SingleThreadRec::Setup setup;
  setup.services = &searches;
  setup.tables = task.tables;
  setup.user = &host;
  setup.events.pfevent = [](void* user, std::uint32_t bits, std::uint32_t) -> std::uint32_t {
    if ((bits & kEventResultReady) != 0) {
      benchmark::DoNotOptimize(self(user).recognizer->FetchResult());
    }
    return 0;
  };
  const SingleThreadRecAudioCallbacks audio{
      .pfstart = [](void* user) -> std::uint32_t {
        self(user).isGiven = false;
        return 0;
      },
      .pfstop = [](void*) -> std::uint32_t { return 0; },
      .pfhasdata = [](void*, std::uint32_t* hasData) -> std::uint32_t {
        *hasData = 1;
        return 0;
      },
      .pffetchdata = [](void* user, const void** block, std::uint64_t* size) -> std::uint32_t {
        // The whole recording goes out as one block, once in each run; later calls leave block and
        // size untouched. pfstart resets the flag for the next run.
        if (self(user).isGiven) return 0;
        self(user).isGiven = true;
        *block = self(user).task.samples.data();
        *size = self(user).task.samples.size() * 2;
        return 0;
      },
      .pfreturndata = [](void*, const void*) -> std::uint32_t { return 0; }};
  SingleThreadRec recognizer(setup);
  // Can be set only now, as the constructor takes the setup that refers to host. A result
  // announced earlier would be fetched through a null pointer.
  host.recognizer = &recognizer;
  recognizer.AddCtx(PhraseTask::MakeGrammar(task.MakeModel(), true));
  recognizer.SetParam(kFxEndpointing, 1);
  recognizer.SetAudioType(task.type);
  for (auto _ : state) recognizer.ProcessAudio(audio, &host);
  // Seconds of audio over measured time, inverted: 30 s of audio in 0.6 s are a rate of 50 and
  // show as 0.02.
  state.counters["ofRealTime"] = benchmark::Counter(
      static_cast<double>(task.samples.size()) / 16000 * static_cast<double>(state.iterations()),
      benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

BENCHMARK(WholeEngine)->Unit(benchmark::kMillisecond);
// The argument is the number of words; it must match the line below for the two to be compared.
BENCHMARK(Recogniser)->Arg(10)->Arg(10000)->Unit(benchmark::kMillisecond);
BENCHMARK(SearchAlone)->Arg(10)->Arg(10000)->Unit(benchmark::kMillisecond);
BENCHMARK(IdleGrammars)->Arg(1)->Arg(8);
// By default only the processor time of the main thread counts, and part of this work happens on
// another.
BENCHMARK_CAPTURE(BetweenThreads, Stream, false)->UseRealTime();
BENCHMARK_CAPTURE(BetweenThreads, ToDelivery, true)->UseRealTime();
BENCHMARK(CopyTwice);

}  // namespace
}  // namespace tessal::testing

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
