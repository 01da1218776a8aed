#include "tessal/recognizer/singlethread/single_thread_rec.h"

#include <gtest/gtest.h>

#include <boost/json/parse.hpp>

#include "tessal/audio/time_logger.h"
#include "tessal/authoring/in_parallel.h"
#include "tessal/context/fst_ctx_params.h"
#include "tessal/context/list/list_context.h"
#include "tessal/platform/error.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/phrase_task.h"
#include "tessal/testing/plugin_double.h"
#include "tessal/testing/result_recorder.h"
#include "tessal/testing/scripted_searches.h"

namespace tessal {
namespace {

// A host with a sound that it gives in blocks of any size. One of its functions may fail.
class Host {
 public:
  explicit Host(const testing::PhraseTask& task) : task_(task) {
    setup.services = &searches;
    setup.tables = task.tables;
    setup.user = this;
    setup.events.pfevent = [](void* user, std::uint32_t bits, std::uint32_t timeMs) {
      return Self(user).Count("pfevent") + Self(user).OnEvent(bits, timeMs);
    };
    setup.events.pfadvance = [](void* user, std::uint32_t* goesOn) {
      if (Self(user).nbrSteps != 0 && --Self(user).nbrSteps == 0) *goesOn = 0;
      return Self(user).Count("pfadvance");
    };
    audio.pfstart = [](void* user) {
      Self(user).at_ = 0;
      const std::uint32_t failure = Self(user).Count("pfstart");
      Self(user).nbrStarts += failure == 0 ? 1 : 0;
      return failure;
    };
    audio.pfstop = [](void* user) {
      ++Self(user).nbrStops;
      return Self(user).Count("pfstop");
    };
    audio.pfhasdata = [](void* user, std::uint32_t* hasData) {
      Host& self = Self(user);
      *hasData = self.isFast || self.nbrCalls % 3 != 0 ? 1 : 0;
      if (self.pollsPerBlock != 0) *hasData = ++self.nbrPolls % self.pollsPerBlock == 0 ? 1 : 0;
      return Self(user).Count("pfhasdata");
    };
    audio.pffetchdata = [](void* user, const void** block, std::uint64_t* size) {
      return Self(user).Fetch(block, size);
    };
    audio.pfreturndata = [](void* user, const void* block) {
      EXPECT_EQ(block, Self(user).fetched_);
      Self(user).fetched_ = nullptr;
      Self(user).copy_.reset();
      return Self(user).Count("pfreturndata");
    };
  }
  Host(const Host&) = delete;

  SearchFactory searches;
  SingleThreadRec::Setup setup;
  SingleThreadRecAudioCallbacks audio{};
  SingleThreadRec* recognizer = nullptr;
  std::string results;
  std::uint32_t events = 0;
  ICtx* candidate = nullptr;           // a grammar that could be added
  std::uint32_t nbrSteps = 0;          // after so many the host wants no more; 0: never
  bool isUneven = false;               // its blocks end within a sample
  bool isFast = false;                 // it always has audio
  std::uint32_t pollsPerBlock = 0;     // it has 25 ms once in so many polls; 0: any size, mostly
  bool wantsOne = false;               // result of an utterance
  bool saysItLate = false;             // with the next event
  std::vector<std::size_t> resultsAt;  // samples that had been fetched when each came
  std::function<void()> onEvent = [] {};
  bool isMarked = false;  // the last result tells all that is known
  // When the utterance ended, and the last event before that came.
  std::vector<std::uint32_t> ends;
  std::uint32_t lastMs = 0;

  int nbrStarts = 0, nbrStops = 0;
  std::uint32_t nbrCalls = 0, failsAtCall = 0xFFFFFFFF;
  std::string failed;  // the function that did

  bool HasBlock() const { return fetched_ != nullptr; }
  bool HasGivenAll() const { return at_ == 2 * task_.samples.size(); }
  std::string Take() {
    events = 0;
    return std::exchange(results, std::string());
  }

 private:
  static Host& Self(void* user) { return *static_cast<Host*>(user); }
  std::uint32_t Count(const char* function) {
    if (nbrCalls++ != failsAtCall) return 0;
    failed = function;
    return 1;
  }
  std::uint32_t OnEvent(std::uint32_t bits, std::uint32_t timeMs) {
    events |= bits;
    if ((bits & kEventUtteranceEnd) != 0) {
      ends.push_back(timeMs);
    } else {
      lastMs = std::max(lastMs, timeMs);
    }
    onEvent();
    EXPECT_TRUE(candidate == nullptr || recognizer->CheckCtx(*candidate));
    if ((bits & kEventGateOpened) != 0) {
      testing::ResultRecorder recorder;
      recorder.PushResult(recognizer->gate().FetchResult());
      results += "gate: " + recorder.Take();
    }
    if ((bits & kEventResultReady) != 0) {
      testing::ResultRecorder recorder;
      const Ref<IResult> result = recognizer->FetchResult();
      const auto* const nBest = result->As<NBestResult>();
      isMarked = nBest != nullptr && nBest->GetLoggedFlag();
      recorder.PushResult(result);
      results += recorder.Take();
      resultsAt.push_back(at_ / 2);
      if (wantsOne && !saysItLate) recognizer->SetUtteranceFlag();
      isSayingDue_ = saysItLate;
    } else if (saysItLate && std::exchange(isSayingDue_, false)) {
      recognizer->SetUtteranceFlag();
    }
    EXPECT_LT(timeMs, 100000u);
    return 0;
  }
  std::uint32_t Fetch(const void** block, std::uint64_t* size) {
    EXPECT_EQ(fetched_, nullptr);
    const std::span bytes = std::as_bytes(std::span(task_.samples));
    const std::size_t nbrSamples = pollsPerBlock != 0 ? 400 : 1 + nbrCalls * 37 % 2500;
    const std::size_t count = std::min(2 * nbrSamples + isUneven, bytes.size() - at_);
    const std::uint32_t failure = Count("pffetchdata");
    if (failure != 0 || count == 0) return failure;
    // A copy, so that sanitizers see who reads it too late.
    copy_ = std::make_unique<std::byte[]>(count);
    std::ranges::copy(bytes.subspan(at_, count), copy_.get());
    at_ += count;
    fetched_ = copy_.get();
    *block = fetched_;
    *size = count;
    return 0;
  }

  const testing::PhraseTask& task_;
  std::unique_ptr<std::byte[]> copy_;
  const void* fetched_ = nullptr;
  std::size_t at_ = 0;
  bool isSayingDue_ = false;
  std::uint32_t nbrPolls = 0;
};

class SingleThreadRecTest : public ::testing::Test {
 protected:
  // A recogniser with a grammar for a fresh model.
  void Make(Host& host, bool hasTwoPasses = false) {
    model_ = task_.MakeModel();
    grammar_ = task_.MakeGrammar(model_, hasTwoPasses);
    recognizer_.emplace(host.setup);
    host.recognizer = &*recognizer_;
    recognizer_->AddCtx(grammar_);
    recognizer_->SetParam(kFxEndpointing, 1);
    recognizer_->SetAudioType(task_.type);
  }

  void ListenOn() {
    recognizer_->SetParam(kFxContinuous, 1);
    recognizer_->SetParam(kFxEndSilenceMs, 500);
  }
  // Returns where the phrases begin, in samples.
  std::vector<std::size_t> SayThreeTimes() {
    testing::TestSound sound(16000, 2);
    std::vector<std::size_t> begins;
    for (int i = 0; i < 3; ++i) {
      sound.Pause(1500);
      sound.Phrase(17);
      begins.push_back(sound.lastBegin());
    }
    sound.Pause(1500);
    task_.samples.assign(sound.samples().begin(), sound.samples().end());
    return begins;
  }

  testing::PhraseTask task_;
  Ref<AcMod> model_;
  Ref<SimpleFstContext> grammar_;
  std::optional<SingleThreadRec> recognizer_;
};

TEST_F(SingleThreadRecTest, HearsWhatAChainJoinedByHandHears) {
  for (const bool hasTwoPasses : {false, true}) {
    SCOPED_TRACE(hasTwoPasses);
    const Ref<AcMod> model = task_.MakeModel();
    SearchFactory searches;
    testing::ResultRecorder expected;
    RecPlusBackendFX byHand(searches, task_.tables);
    byHand.SetResultConsumer(expected);
    byHand.AddCtx(task_.MakeGrammar(model, hasTwoPasses));
    task_.Listen(byHand, 1, *model);

    Host host(task_);
    Make(host, hasTwoPasses);
    RecordedAudio recording;
    recognizer_->ProcessAudio(host.audio, &host, &recording);
    EXPECT_NE(host.events & kEventUtteranceEnd, 0u);
    const std::string live = host.Take();
    EXPECT_EQ("begin " + live + "end ", expected.Take());
    EXPECT_EQ(host.nbrStarts, 1);
    EXPECT_EQ(host.nbrStops, 1);
    EXPECT_EQ(recognizer_->GetState(), kStrHasAudioType | kStrHasContexts | kStrHasModelContexts);
    // Played to somebody who doesn't know the voice either, it sounds the same.
    Make(host, hasTwoPasses);
    recognizer_->ProcessRecording(recording);
    EXPECT_EQ(host.Take(), live);
    EXPECT_EQ(host.nbrStarts, 1);
  }
}

// It doesn't matter how much may wait between the two halves, where blocks end, nor who takes the
// results.
TEST_F(SingleThreadRecTest, HearsTheSameWithLittleRoom) {
  std::string expected;
  for (const std::uint32_t ms : {5000u, 100u, 0u}) {
    SCOPED_TRACE(ms);
    Host host(task_);
    host.setup.bufferMs = ms;
    host.isUneven = ms == 100;
    Make(host, true);
    testing::ResultRecorder results;
    recognizer_->SetResultConsumer(results);
    EXPECT_THROW(recognizer_->SetResultConsumer(results), InconsistentError);
    if (ms == 0) {  // the grammar may come later
      recognizer_->RemoveCtx(*grammar_);
      recognizer_->AddCtx(grammar_);
    }
    recognizer_->ProcessAudio(host.audio, &host);
    const std::string fetched = host.Take();
    if (expected.empty()) expected = fetched;
    EXPECT_EQ(fetched, expected);
    EXPECT_EQ(results.Take(), "begin begin " + expected + "end stop ");
    recognizer_->AnnounceUtterances();
    EXPECT_EQ(results.Take(), "begin end ");
    recognizer_->ReleaseResultConsumer();
  }
}

// Whichever call fails: the right error, nothing is kept, and the next run is as good as ever.
TEST_F(SingleThreadRecTest, RecoversFromFailuresOfTheHost) {
  std::string expected;
  std::uint32_t nbrCalls = 0;
  {
    Host host(task_);
    Make(host);
    recognizer_->ProcessAudio(host.audio, &host);
    expected = host.Take();
    nbrCalls = host.nbrCalls;
  }
  for (std::uint32_t call = 0; call < nbrCalls; call += call < 30 ? 1 : 97) {
    SCOPED_TRACE(call);
    Host host(task_);
    Make(host);
    host.failsAtCall = call;
    try {
      recognizer_->ProcessAudio(host.audio, &host);
      ADD_FAILURE();
    } catch (const CallbackError& error) {
      EXPECT_EQ(error.what(), host.failed);
    }
    EXPECT_EQ(host.nbrStarts, host.nbrStops);
    EXPECT_FALSE(host.HasBlock());
    host.failsAtCall = 0xFFFFFFFF;
    host.Take();
    recognizer_->ProcessAudio(host.audio, &host);
    EXPECT_NE(host.Take(), "");
    EXPECT_EQ(host.nbrStarts, host.nbrStops);
  }
}

// One call for a stream of several utterances, which begin and end by themselves. Also when a
// plugin ends the searches of each, which leaves the front end ahead of them.
TEST_F(SingleThreadRecTest, ListensOn) {
  SayThreeTimes();
  struct Case {
    bool hasPlugin;
    ParamValue firstResultAction;
    int nbrHeard;  // by the grammar, which may be dropped
  };
  for (const Case& c :
       {Case{false, kOthersGoOn, 3}, {true, kOthersStopThere, 3}, {true, kOthersAreDropped, 1}}) {
    SCOPED_TRACE(c.firstResultAction);
    Host host(task_);
    Make(host);
    testing::PluginDouble plugin{.nbrPollsNeeded = 1};
    if (c.hasPlugin) recognizer_->AddCtx(plugin.MakeContext());
    recognizer_->SetParam(REC_PARAM_FIRSTRESULT_ACTION, c.firstResultAction);
    ListenOn();
    host.nbrSteps = 100000;
    recognizer_->ProcessAudio(host.audio, &host);
    EXPECT_NE(host.nbrSteps, 0u);
    const std::string results = host.Take();
    EXPECT_GE(std::ranges::count(results, ':'), c.nbrHeard) << results;
    EXPECT_GE(std::ranges::count(results, 'r'), c.hasPlugin ? 3 : 0) << results;  // "other"
    EXPECT_EQ(host.nbrStarts, host.nbrStops);
  }
}

TEST_F(SingleThreadRecTest, AnswersBeforeTheNextUtteranceBegins) {
  const std::vector<std::size_t> begins = SayThreeTimes();
  Host host(task_);
  host.isFast = true;
  Make(host);
  ListenOn();
  recognizer_->ProcessAudio(host.audio, &host);
  ASSERT_GE(host.resultsAt.size(), 3u);
  EXPECT_LT(host.resultsAt[0], begins[1]);
  EXPECT_LT(host.resultsAt[1], begins[2]);
  // Also when the host wants one result of each, and there is another grammar.
  const std::string results = host.Take();
  Make(host);
  ListenOn();
  recognizer_->AddCtx(task_.MakeGrammar(model_, false));
  host.wantsOne = true;
  recognizer_->ProcessAudio(host.audio, &host);
  EXPECT_EQ(host.Take(), results);
  // When it says so too late, nothing is lost of the next utterance.
  host.saysItLate = true;
  Make(host);
  ListenOn();
  recognizer_->ProcessAudio(host.audio, &host);
  EXPECT_EQ(host.Take(), results);
}

// One has begun its second search when the other still hears the end of the speech.
TEST_F(SingleThreadRecTest, HearsAPhraseWithGrammarsThatEndItAtTheirOwnTimes) {
  testing::TestSound silence(16000, 1, 5);
  silence.Pause(3000);
  task_.samples.insert(task_.samples.end(), silence.samples().begin(), silence.samples().end());
  for (const std::uint32_t pollsPerBlock : {2u, 3u, 4u, 6u, 9u}) {
    SCOPED_TRACE(pollsPerBlock);
    Host host(task_);
    host.pollsPerBlock = pollsPerBlock;
    host.nbrSteps = 100000;
    Make(host, true);
    const auto other = task_.MakeGrammar(model_, true);
    grammar_->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, 250);
    other->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, 150);
    recognizer_->AddCtx(other);
    recognizer_->ProcessAudio(host.audio, &host);
    EXPECT_NE(host.nbrSteps, 0u);
    const std::string results = host.Take();
    EXPECT_EQ(std::ranges::count(results, ':'), 2) << results;
  }
}

// A grammar that ends speech by itself: whether the audio behind it is read, too.
TEST_F(SingleThreadRecTest, EndsWithTheSearchUnlessThatIsIgnored) {
  testing::TestSound silence(16000, 1, 5);
  silence.Pause(5000);
  task_.samples.insert(task_.samples.end(), silence.samples().begin(), silence.samples().end());
  std::string results[2];
  for (const bool isIgnored : {false, true}) {
    Host host(task_);
    host.isFast = true;
    Make(host);
    grammar_->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, 250);
    recognizer_->SetParam(kFxIgnoresEndOfSearch, isIgnored);
    recognizer_->ProcessAudio(host.audio, &host);
    EXPECT_EQ(host.HasGivenAll(), isIgnored);
    results[isIgnored] = host.Take();
  }
  EXPECT_NE(results[0], "");
  EXPECT_EQ(results[0], results[1]);
}

// All utterances can be played, or one of them.
TEST_F(SingleThreadRecTest, RecordsWhatItHearsWhileItListensOn) {
  const std::vector<std::size_t> begins = SayThreeTimes();
  Host host(task_);
  const auto make = [&] {
    Make(host);
    // A recording ends where speech does, so the search must not hear more live.
    grammar_->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, 250);
  };
  make();
  ListenOn();
  RecordedAudio recording;
  recognizer_->ProcessAudio(host.audio, &host, &recording);
  const std::string live = host.Take();
  make();
  recognizer_->ProcessRecording(recording);
  EXPECT_EQ(host.Take() + "nothing ", live);  // silence at the end is recorded for nobody
  const auto msOf = [](std::size_t sample) { return static_cast<std::uint32_t>(sample / 16); };
  recording.SelectRangeMs(msOf(begins[1]) - 500, msOf(begins[2]) - 500);
  recognizer_->ProcessRecording(recording);
  EXPECT_EQ(std::ranges::count(host.Take(), ':'), 1);
}

// Memory may run out anywhere in the engine.
TEST_F(SingleThreadRecTest, RecoversWhenMemoryRunsOut) {
  Host host(task_);
  Make(host, true);
  const std::size_t before = testing::GlobalAllocations();
  recognizer_->ProcessAudio(host.audio, &host);
  const std::size_t nbrAllocations = testing::GlobalAllocations() - before;
  if (nbrAllocations == 0) GTEST_SKIP() << "Allocations aren't counted here";
  host.Take();
  std::size_t nbrFailures = 0;
  for (std::size_t i = 0; i < nbrAllocations; i += 1 + i / 20) {
    SCOPED_TRACE(i);
    testing::FailGlobalAfter(i);
    try {
      recognizer_->ProcessAudio(host.audio, &host);
    } catch (const std::exception&) {
      ++nbrFailures;
    }
    testing::FailGlobalAfter(SIZE_MAX);
    EXPECT_FALSE(host.HasBlock());
    ASSERT_EQ(host.nbrStarts, host.nbrStops);
    // Else nobody would ever teach the model again how the room sounds.
    const AcMod::FrontEndState room = model_->FetchFrontEndState();
    ASSERT_TRUE(room.first);
    model_->StoreFrontEndState(room.data, room.version);
    host.Take();
    recognizer_->ProcessAudio(host.audio, &host);
    ASSERT_NE(host.Take(), "");
  }
  EXPECT_GT(nbrFailures, 0u);
}

TEST_F(SingleThreadRecTest, TakesAGrammarAtTheSecondTryWhenMemoryRanOut) {
  Host host(task_);
  Make(host);
  const std::size_t before = testing::GlobalAllocations();
  const auto other = task_.MakeGrammar(task_.MakeModel(), false);
  if (testing::GlobalAllocations() == before) GTEST_SKIP() << "Allocations aren't counted here";
  bool hasFailed = true;
  for (std::size_t i = 0; hasFailed; i += 1 + i / 20) {
    SCOPED_TRACE(i);
    testing::FailGlobalAfter(i);
    try {
      recognizer_->AddCtx(other);
      hasFailed = false;
    } catch (const std::bad_alloc&) {
    }
    testing::FailGlobalAfter(SIZE_MAX);
    if (hasFailed) recognizer_->AddCtx(other);
    recognizer_->ProcessAudio(host.audio, &host);
    ASSERT_EQ(std::ranges::count(host.Take(), ':'), 2);
    recognizer_->RemoveCtx(*other);
  }
}

// A change may fail, but then the recogniser is as good as before. Another one doesn't hide what is
// left of it.
TEST_F(SingleThreadRecTest, HearsTheSameAfterAChangeForWhichThereWasNoMemory) {
  Host host(task_);
  const std::size_t before = testing::GlobalAllocations();
  Ref<ICtx> other;
  const auto make = [&] {
    Make(host);
    recognizer_->SetParam(kFxFeatureStage, 0);
    other = task_.MakeGrammar(model_, false);
  };
  make();
  if (testing::GlobalAllocations() == before) GTEST_SKIP() << "Allocations aren't counted here";
  recognizer_->ProcessAudio(host.audio, &host);
  const std::string expected = host.Take();
  const auto sections = task_.MakeModel()->CreateFxNNSectionsCopy();
  const std::function<void()> changes[] = {
      [&] { recognizer_->SetAudioType(task_.type); },
      [&] { recognizer_->SetParam(kFxLevelFloor, 1000); },
      [&] { recognizer_->frontEnd().Config().ResetAllParamsToFactorySetting(); },
      [&] { recognizer_->AddCtx(other); }, [&] { recognizer_->SetFrontEndSections(sections); }};
  for (const std::function<void()>& change : changes) {
    std::size_t nbrFailures = 0;
    for (std::size_t i = 0; i == nbrFailures; ++i) {
      SCOPED_TRACE(std::to_string(&change - changes) + " " + std::to_string(i));
      make();
      const ParamValue floor = recognizer_->GetParam(kFxLevelFloor);
      testing::FailGlobalAfter(i);
      try {
        change();
      } catch (const std::bad_alloc&) {
        ++nbrFailures;
      }
      testing::FailGlobalAfter(SIZE_MAX);
      if (i == nbrFailures) break;
      ASSERT_EQ(recognizer_->GetParam(kFxLevelFloor), floor);
      if (i % 2 == 0) recognizer_->SetParam(kFxLongestSpeechMs, 0);
      recognizer_->ProcessAudio(host.audio, &host);
      ASSERT_EQ(host.Take(), expected);
    }
    EXPECT_GT(nbrFailures, 2u);
  }
}

TEST_F(SingleThreadRecTest, EndsWhenTheHostWantsNoMore) {
  Host host(task_);
  Make(host);
  for (const std::uint32_t nbrSteps : {1u, 2u, 50u, 200u, 500u}) {
    host.nbrSteps = nbrSteps;
    host.ends.clear();
    host.lastMs = 0;
    recognizer_->ProcessAudio(host.audio, &host);
    ASSERT_EQ(host.ends.size(), 1u);
    EXPECT_GE(host.ends[0], host.lastMs);
    EXPECT_FALSE(host.HasBlock());
    EXPECT_EQ(host.nbrStarts, host.nbrStops);
  }
  host.nbrSteps = 0;
  host.Take();
  RecordedAudio recording;
  recognizer_->ProcessAudio(host.audio, &host, &recording);
  EXPECT_NE(host.Take(), "");
  // Recordings need no format of live audio.
  recognizer_.emplace(host.setup);
  host.recognizer = &*recognizer_;
  recognizer_->AddCtx(grammar_);
  host.nbrSteps = 20;
  recognizer_->ProcessRecording(recording);
  EXPECT_EQ(host.Take(), "");
  recognizer_->ProcessRecording(recording);
  EXPECT_NE(host.Take(), "");
}

TEST_F(SingleThreadRecTest, KeepsARecogniserForEachModel) {
  Host host(task_);
  Make(host);
  const auto same = task_.MakeGrammar(model_, false);
  const auto other = task_.MakeGrammar(task_.MakeModel(), false);
  recognizer_->AddCtx(same);
  recognizer_->AddCtx(other);
  EXPECT_THROW(recognizer_->AddCtx(other), InconsistentError);
  EXPECT_EQ(recognizer_->GetNbrCtx(), 3u);
  recognizer_->ProcessAudio(host.audio, &host);
  // All three hear the same.
  const std::string results = host.Take();
  const std::string one = results.substr(0, results.size() / 3);
  EXPECT_EQ(results, one + one + one);
  recognizer_->SetParam(REC_PARAM_FIRSTRESULT_ACTION, kOthersStopThere);
  recognizer_->RemoveCtx(*grammar_);
  recognizer_->RemoveCtx(*same);
  EXPECT_THROW(recognizer_->RemoveCtx(*same), ArgError);
  host.candidate = same.get();
  recognizer_->ProcessAudio(host.audio, &host);
  EXPECT_NE(host.Take(), "");
  recognizer_->RemoveCtx(*other);
  EXPECT_EQ(recognizer_->GetState(), kStrHasAudioType);
  EXPECT_THROW(recognizer_->ProcessAudio(host.audio, &host), StateError);
}

// A newcomer reads these texts, and then knows what to do.
// Each in a thread of its own. What one has learnt others use, while they listen.
TEST_F(SingleThreadRecTest, SharesItsModelWithOtherThreads) {
  model_ = task_.MakeModel();
  std::vector<Ref<ICtx>> grammars;
  for (int i = 0; i < 4; ++i) grammars.push_back(task_.MakeGrammar(model_, true));
  authoring::InParallel(grammars.size(), [&](std::size_t i) {
    Host host(task_);
    SingleThreadRec recognizer(host.setup);
    host.recognizer = &recognizer;
    recognizer.AddCtx(grammars[i]);
    recognizer.SetParam(kFxEndpointing, 1);
    recognizer.SetAudioType(task_.type);
    for (int utterance = 0; utterance < 10; ++utterance) {
      recognizer.ProcessAudio(host.audio, &host);
      EXPECT_NE(host.Take(), "");
    }
  });
}

TEST_F(SingleThreadRecTest, TellsWhichCallIsMissing) {
  Host host(task_);
  const auto explain = [](const auto& call) -> std::string {
    try {
      call();
    } catch (const Error& error) {
      return error.what();
    }
    return "";
  };
  SingleThreadRec recognizer(host.setup);
  host.recognizer = &recognizer;
  const auto process = [&] { recognizer.ProcessAudio(host.audio, &host); };
  EXPECT_EQ(explain(process), "No audio type was set");
  recognizer.SetAudioType(task_.type);
  EXPECT_EQ(explain(process), "No grammar was added");
  EXPECT_EQ(explain([&] { recognizer.FetchResult(); }), "No result is ready");
  EXPECT_EQ(explain([&] { recognizer.gate().Arm(); }), "The gate has no grammar");
  EXPECT_EQ(explain([&] { recognizer.frontEnd().GetNetInfo(); }), "No model was set");
  EXPECT_THROW(recognizer.AddCtx(nullptr), ArgError);
  EXPECT_THROW(recognizer.gate().SetCtx(nullptr), ArgError);
  EXPECT_THROW(SingleThreadRec(SingleThreadRec::Setup{}), ArgError);
  const auto list = NewRef<ListContext>(task_.MakeModel(), ListIds::Spellings, 32);
  EXPECT_EQ(explain([&] { recognizer.AddCtx(list); }), "The list has changes to be committed");
  recognizer.AddCtx(task_.MakeGrammar(task_.MakeModel(), false));
  RecordedAudio recording;
  EXPECT_EQ(explain([&] { recognizer.ProcessRecording(recording); }), "The recording has no audio");
  struct NoPhrases final : CtxDouble {
    using CtxDouble::CtxDouble;
    bool IsUsable() const override { return false; }
  };
  recognizer.gate().SetCtx(NewRef<NoPhrases>(CTXKIND_FST, task_.MakeModel()));
  recognizer.gate().Arm();
  EXPECT_EQ(explain(process), "The gate's grammar has no phrases");
  EXPECT_EQ(host.nbrStarts, host.nbrStops);
  EXPECT_EQ(explain(process), "");  // disarmed
  host.audio.pfreturndata = nullptr;
  EXPECT_EQ(explain(process), "A function of SingleThreadRecAudioCallbacks is null");
}

TEST_F(SingleThreadRecTest, TellsWhyItCantListen) {
  Host host(task_);
  Make(host);
  const auto explain = [](const auto& call) -> std::string {
    try {
      call();
    } catch (const Error& error) {
      return error.what();
    }
    return "";
  };
  SingleThreadRec& recognizer = *recognizer_;
  RecordedAudio recording;
  const auto listen = [&] { recognizer.ProcessNoCtx(host.audio, &host); };
  const auto poll = [&] { recognizer.ProcessPollCtx(host.audio, &host, {}, nullptr); };
  const auto play = [&] { recognizer.ProcessRecording(recording); };
  EXPECT_EQ(explain([&] { recognizer.SetAudioType(authoring::FeatureTypeOf(*model_)); }),
            "hAudioType needs to be of type 'Samples'!");
  EXPECT_EQ(explain(listen), "No sections were set");
  recognizer.SetFrontEndSections(model_->CreateFxNNSectionsCopy());
  EXPECT_EQ(explain(listen), "Grammars were added");
  EXPECT_EQ(explain(poll), "Grammars were added already");
  testing::PluginDouble plugin;
  const Ref<ICtx> other = plugin.MakeContext();
  recognizer.AddCtx(other);
  EXPECT_EQ(explain(play), "Plugins hear no recordings");
  recognizer.RemoveCtx(*other);
  // A gate that waits for a phrase. It can get another one.
  const std::uint32_t state = recognizer.GetState();
  for (int i = 0; i < 2; ++i) {
    recognizer.gate().SetCtx(NewRef<CtxDouble>(CTXKIND_FST, model_));
    EXPECT_EQ(explain([&] { recognizer.gate().SetCtx(grammar_); }), "The gate has a grammar");
    recognizer.gate().Arm();
    EXPECT_EQ(recognizer.GetState(), state | kStrHasGateContext | kStrIsArmed);
    EXPECT_EQ(explain(play), "The gate waits for its phrase");
    recognizer.gate().RemoveCtx();
    EXPECT_EQ(recognizer.GetState(), state);
  }
  recognizer.RemoveCtx(*grammar_);
  EXPECT_EQ(explain([&] { (void)recognizer.CheckCtxCompatibility(); }),
            "No grammar with a model was added");
  recognizer.gate().SetCtx(grammar_);
  EXPECT_TRUE(recognizer.CheckCtxCompatibility());
}

// All parts of the engine have settings. They stand while it listens, and for what comes later.
TEST_F(SingleThreadRecTest, HasTheSettingsOfItsParts) {
  Host host(task_);
  Make(host);
  SingleThreadRec& recognizer = *recognizer_;
  auto ids = recognizer.ListAllParams();
  std::ranges::sort(ids);
  EXPECT_EQ(std::ranges::adjacent_find(ids), ids.end());
  for (const ParamId id : recognizer.ListComputableParams()) recognizer.UpdateComputedParam(id);
  EXPECT_THROW(recognizer.UpdateComputedParam(kFxContinuous), NotSupportedError);
  recognizer.SetParam(kFxContinuous, 1);
  EXPECT_EQ(recognizer.GetParam(kReaderKeepsHistory), 1u);
  recognizer.SetParam(kFxContinuous, 0);
  EXPECT_EQ(recognizer.GetParam(kReaderKeepsHistory), 0u);

  recognizer.SetParam(REC_PRIVPARAM_MARKRESULTS, 1);
  recognizer.RemoveCtx(*grammar_);
  recognizer.AddCtx(grammar_);
  host.onEvent = [&] {
    EXPECT_THROW(recognizer.SetParam(REC_PRIVPARAM_MARKRESULTS, 0), StateError);
    EXPECT_THROW(recognizer.ResetAllParamsToFactorySetting(), StateError);
  };
  recognizer.ProcessAudio(host.audio, &host);
  EXPECT_TRUE(host.isMarked);
}

TEST_F(SingleThreadRecTest, RefusesGrammarsThatNeedOtherFeatures) {
  Host host(task_);
  Make(host);
  authoring::ModelSpec spec;
  authoring::RandomMixtures mixtures(2, 9, 2, 24);
  mixtures.FillIn(spec);
  spec.frontEnd.noiseMode = 2;
  const auto stranger = NewRef<CtxDouble>(CTXKIND_FST, authoring::LoadModel(spec));
  EXPECT_FALSE(recognizer_->CheckCtx(*stranger));
  const std::uint32_t state = recognizer_->GetState();
  const auto expectRefusal = [](auto call) {
    try {
      call();
      ADD_FAILURE();
    } catch (const InconsistentError& error) {
      EXPECT_STREQ(error.what(), "Contexts are not compatible.");
    }
  };
  expectRefusal([&] { recognizer_->AddCtx(stranger); });
  EXPECT_EQ(recognizer_->GetState(), state);
  EXPECT_EQ(recognizer_->GetNbrCtx(), 1u);
  // Whoever says which features to make has taken care of it, as long as that stands.
  recognizer_->SetFrontEndSections(model_->CreateFxNNSectionsCopy());
  recognizer_->AddCtx(stranger);
  expectRefusal([&] { recognizer_->SetFrontEndSections(nullptr); });
  EXPECT_EQ(recognizer_->GetState(), state | kStrHasHostSections);
  EXPECT_EQ(recognizer_->frontEnd().GetState(), kFxReady);
  recognizer_->RemoveCtx(*stranger);
  recognizer_->ProcessAudio(host.audio, &host);
  EXPECT_NE(host.Take(), "");
  recognizer_->SetFrontEndSections(nullptr);
  recognizer_->ProcessAudio(host.audio, &host);
  EXPECT_NE(host.Take(), "");
}

// Once the host asks for features that no search can use. That passes.
TEST_F(SingleThreadRecTest, HearsAgainWhenItsFeaturesAreUsable) {
  Host host(task_);
  Make(host);
  recognizer_->ProcessAudio(host.audio, &host);
  EXPECT_NE(host.Take(), "");
  recognizer_->SetParam(kFxOutputMask, 1 << 25);
  EXPECT_THROW(recognizer_->ProcessAudio(host.audio, &host), Error);
  recognizer_->ResetParamToFactorySetting(kFxOutputMask);
  host.Take();
  recognizer_->ProcessAudio(host.audio, &host);
  EXPECT_NE(host.Take(), "");
}

// The host only wants to know when speech begins and ends.
TEST_F(SingleThreadRecTest, WorksWithoutGrammars) {
  Host host(task_);
  Make(host);
  recognizer_->RemoveCtx(*grammar_);
  EXPECT_THROW(recognizer_->ProcessNoCtx(host.audio, &host), StateError);
  recognizer_->SetFrontEndSections(model_->CreateFxNNSectionsCopy());
  recognizer_->ProcessNoCtx(host.audio, &host);
  EXPECT_NE(host.events & kEventSpeechStart, 0u);
  EXPECT_NE(host.events & kEventUtteranceEnd, 0u);
  EXPECT_EQ(host.events & kEventResultReady, 0u);
}

// Grammars come while audio is waiting already, here for as many models.
TEST_F(SingleThreadRecTest, AsksForGrammars) {
  Host host(task_);
  Make(host);
  recognizer_->ProcessAudio(host.audio, &host);
  const std::string expected = host.Take();
  Make(host);
  recognizer_->RemoveCtx(*grammar_);
  recognizer_->SetFrontEndSections(model_->CreateFxNNSectionsCopy());
  struct Poll {
    std::vector<ICtx*> contexts;
    int nbrPolls;
  } poll{{grammar_.get()}, 60};
  std::vector<Ref<ICtx>> others;
  std::string expectedOfAll = expected;
  for (int i = 0; i < 5; ++i) {
    others.push_back(task_.MakeGrammar(task_.MakeModel(), false));
    poll.contexts.push_back(others.back().get());
    expectedOfAll += expected;
  }
  const SingleThreadRecPollCallbacks functions{
      [](void* user, std::uint32_t, ICtx* const** contexts, std::uint32_t* count) -> std::uint32_t {
        Poll& asked = *static_cast<Poll*>(user);
        if (--asked.nbrPolls > 0) return 0;
        *contexts = asked.contexts.data();
        *count = static_cast<std::uint32_t>(asked.contexts.size());
        return 0;
      }};
  // An answer with one that is missing, or refused, leaves nothing behind.
  for (ICtx* const second : {static_cast<ICtx*>(nullptr), static_cast<ICtx*>(grammar_.get())}) {
    Poll wrong{{grammar_.get(), second}, 1};
    EXPECT_THROW(recognizer_->ProcessPollCtx(host.audio, &host, functions, &wrong), Error);
    EXPECT_EQ(recognizer_->GetNbrCtx(), 0u);
  }
  recognizer_->ProcessPollCtx(host.audio, &host, functions, &poll);
  EXPECT_EQ(host.Take(), expectedOfAll);
  // That the host had enough of an earlier utterance says nothing of this one.
  host.wantsOne = true;
  recognizer_->ProcessAudio(host.audio, &host);
  host.wantsOne = false;
  host.Take();
  for (ICtx* const context : poll.contexts) recognizer_->RemoveCtx(*context);
  poll.nbrPolls = 60;
  recognizer_->ProcessPollCtx(host.audio, &host, functions, &poll);
  EXPECT_NE(host.Take(), "");
}

// Each block times its work, from the audio source to the searches.
TEST_F(SingleThreadRecTest, TellsWhereTheTimeWent) {
  struct Report {
    std::uint32_t ticks = 0;
    std::vector<std::string> texts;
  } report;
  TimeLoggerSetup setup{};
  setup.ticksPerSecond = 1000;
  setup.clockUser = setup.user = &report;
  setup.clock = [](void* user) { return ++static_cast<Report*>(user)->ticks; };
  setup.pfwrite = [](const void* data, std::size_t size, std::size_t count, void* user) {
    static_cast<Report*>(user)->texts.emplace_back(static_cast<const char*>(data), size * count);
    return count;
  };
  TimeLogger logger(setup);
  logger.SetParam(kTimeLoggerScheme, 2);
  Host host(task_);
  Make(host);
  recognizer_->SetLogger(&logger);
  for (int i = 0; i < 2; ++i) recognizer_->ProcessAudio(host.audio, &host);
  recognizer_.reset();
  ASSERT_EQ(report.texts.size(), 2u);
  const std::string& text = report.texts[1];
  for (const char* const block :
       {"AudioSource", "Fx", "GateRec", "Splitter", "MThreadBufReader", "RecordPlaybackTap",
        "RecPlusBackendFX", "BackendFeatureExtractor", "Recognizer"}) {
    EXPECT_NE(text.find(block), std::string::npos) << block;
  }

  // The older scheme counts by itself. The front end is still at work when a plugin ends.
  logger.SetParam(kTimeLoggerScheme, 1);
  Make(host);
  recognizer_->SetLogger(&logger);
  testing::PluginDouble plugin;
  recognizer_->AddCtx(plugin.MakeContext());
  for (int i = 0; i < 4; ++i) {
    const std::uint32_t begin = report.ticks;
    recognizer_->ProcessAudio(host.audio, &host);
    const boost::json::value counted = boost::json::parse(report.texts.back());
    const boost::json::value& context = counted.at("_contexts").at(0);
    std::int64_t sum = context.at("_backEndPass1ContextsTimeMs").as_int64();
    for (const char* const work : {"_featureExtractionMs", "_backEndPass1SharedMs"}) {
      sum += counted.at(work).as_int64();
    }
    EXPECT_LT(sum, report.ticks - begin) << report.texts.back();
    EXPECT_LT(counted.at("_overshootMs").as_int64(), report.ticks - begin);
  }
  recognizer_.reset();
}

// The command behind the wake-up phrase is heard from the end of the phrase on.
TEST_F(SingleThreadRecTest, WaitsForItsPhrase) {
  Host host(task_);
  host.setup.bufferMs = 5000;  // a whole command may wait for the searches
  testing::ScriptedSearches searches;
  host.setup.services = &searches;
  model_ = task_.MakeModel();
  searches.makeContext = [this] { return Ref<ICtx>(NewRef<CtxDouble>(CTXKIND_FST, model_)); };
  const auto phrase = NewRef<CtxDouble>(CTXKIND_FST, model_);
  const auto command = NewRef<CtxDouble>(CTXKIND_FST, model_);
  std::vector<NBestItem> items(4);
  items[0].kind = items[2].kind = ItemKind::Tag;
  items[0].text = items[2].text = "hi#WUW";
  items[1].text = "hi";
  items[2].endFrame = 20;
  items[3].text = "<...>";
  phrase->params().AddPublicParam(GATE_CTXPARAM_WORDSCORE, 1, ParameterCheck_NoCheck);
  items[1].conf = 1;
  searches.scripts[phrase.get()] = {"phrase", {.finishesAt = 30, .items = items}};
  searches.scripts[command.get()] = {"command", {}};

  recognizer_.emplace(host.setup);
  host.recognizer = &*recognizer_;
  recognizer_->SetParam(kFxEndpointing, 1);
  recognizer_->SetAudioType(task_.type);
  recognizer_->gate().SetCtx(phrase);
  recognizer_->AddCtx(command);
  const auto nbrFrames = [&searches](const std::string& search) {
    return std::ranges::count(searches.log, search + ".Frame");
  };
  recognizer_->ProcessAudio(host.audio, &host);
  EXPECT_EQ(host.Take().substr(0, 8), "command[");
  searches.log.clear();  // only now does the front end know the noise
  recognizer_->ProcessAudio(host.audio, &host);
  host.Take();
  const auto nbrAll = nbrFrames("command");
  for (int utterance = 0; utterance < 2; ++utterance) {
    searches.log.clear();
    recognizer_->gate().Arm();
    recognizer_->ProcessAudio(host.audio, &host);
    const std::string results = host.Take();
    EXPECT_EQ(results.substr(0, 15), "gate: hi <...>[") << results;
    EXPECT_NE(results.find("command["), std::string::npos) << results;
    EXPECT_EQ(nbrFrames("phrase"), 30);
    EXPECT_EQ(nbrFrames("command"), nbrAll - 20);
    EXPECT_FALSE(recognizer_->GetState() & kStrIsArmed);
  }
  // Nobody says the phrase.
  searches.scripts[phrase.get()].second = {};
  searches.log.clear();
  recognizer_->gate().Arm();
  recognizer_->ProcessAudio(host.audio, &host);
  EXPECT_NE(host.events & kEventUtteranceEnd, 0u);
  EXPECT_EQ(host.Take(), "");
  EXPECT_EQ(nbrFrames("command"), 0);
  // A command of its own is answered once it is over.
  const std::vector<std::size_t> begins = SayThreeTimes();
  items.pop_back();
  searches.scripts[phrase.get()].second = {.items = items};
  ListenOn();
  host.isFast = true;
  host.resultsAt.clear();
  recognizer_->gate().Arm();
  recognizer_->ProcessAudio(host.audio, &host);
  ASSERT_FALSE(host.resultsAt.empty());
  EXPECT_GT(host.resultsAt[0], begins[1]);
  EXPECT_LT(host.resultsAt[0], begins[2]);
}

// However soon a plugin answers, wherever it comes from, and whatever the first result means for
// others. It may be so soon because it has no connection. Clicks are no phrases.
TEST_F(SingleThreadRecTest, GetsOneAnswerOfAPluginToEachPhrase) {
  testing::TestSound sound(16000, 2);
  sound.Pause(700);
  sound.Pulses(10, 120);
  std::vector<std::size_t> begins;
  for (int i = 0; i < 2; ++i) {
    sound.Pause(1000);
    sound.Phrase(17);
    begins.push_back(sound.lastBegin());
  }
  sound.Pause(1000);
  task_.samples.assign(sound.samples().begin(), sound.samples().end());
  const SingleThreadRecPollCallbacks poll{
      [](void* user, std::uint32_t, ICtx* const** contexts, std::uint32_t* count) -> std::uint32_t {
        *contexts = static_cast<ICtx**>(user);
        *count = 1;
        return 0;
      }};
  for (const int nbrBlocksNeeded : {1, 20, 1 << 30}) {
    for (int way = 0; way < 8; ++way) {
      const bool isPolled = (way & 1) != 0, listensOn = (way & 2) != 0;
      SCOPED_TRACE(std::to_string(nbrBlocksNeeded) + " " + std::to_string(way));
      Host host(task_);
      Make(host);
      recognizer_->RemoveCtx(*grammar_);
      recognizer_->SetFrontEndSections(model_->CreateFxNNSectionsCopy());
      recognizer_->SetParam(REC_PARAM_FIRSTRESULT_ACTION,
                            (way & 4) != 0 ? kOthersAreDropped : kOthersGoOn);
      if (listensOn) ListenOn();
      host.nbrSteps = 100000;
      testing::PluginDouble plugin{.nbrBlocksNeeded = nbrBlocksNeeded, .nbrPollsNeeded = 50};
      const Ref<ICtx> context = plugin.MakeContext();
      if (isPolled) {
        ICtx* polled = context.get();
        recognizer_->ProcessPollCtx(host.audio, &host, poll, &polled);
      } else {
        recognizer_->AddCtx(context);
        recognizer_->ProcessAudio(host.audio, &host);
      }
      EXPECT_NE(host.nbrSteps, 0u);
      EXPECT_EQ(plugin.nbrAnswers, listensOn ? 2 : 1);
      ASSERT_FALSE(host.resultsAt.empty());
      EXPECT_GT(host.resultsAt[0], begins[0]);
      recognizer_.reset();
    }
  }
}

// A recogniser of the host gets the samples of the speech, and answers beside the grammars.
TEST_F(SingleThreadRecTest, HandsAudioToPlugins) {
  testing::PluginDouble plugin;
  Host host(task_);
  Make(host);
  recognizer_->ProcessAudio(host.audio, &host);
  const std::string alone = host.Take();
  const Ref<ICtx> context = plugin.MakeContext();
  recognizer_->AddCtx(context);
  for (int utterance = 0; utterance < 3; ++utterance) {
    plugin = {};
    if (utterance == 2) recognizer_->ResetAllParamsToFactorySetting();
    recognizer_->ProcessAudio(host.audio, &host);
    const std::string results = host.Take();
    EXPECT_NE(results.find("other "), std::string::npos) << results;
    EXPECT_NE(results.find("one"), std::string::npos) << results << alone;  // is in all phrases
    EXPECT_EQ(plugin.calls, "audio/L16;rate=16000 end ");
    EXPECT_EQ(plugin.nbrEvents, 1);
    EXPECT_EQ(plugin.nbrBytes % 384, 0u);
    EXPECT_GT(plugin.nbrBytes, 384u * 50);
  }
  // Also when it comes while the audio does.
  recognizer_->SetFrontEndSections(model_->CreateFxNNSectionsCopy());
  recognizer_->RemoveCtx(*grammar_);
  recognizer_->RemoveCtx(*context);
  plugin = {};
  ICtx* polled = context.get();
  const SingleThreadRecPollCallbacks poll{
      [](void* user, std::uint32_t, ICtx* const** contexts, std::uint32_t* count) -> std::uint32_t {
        *contexts = static_cast<ICtx**>(user);
        *count = 1;
        return 0;
      }};
  recognizer_->ProcessPollCtx(host.audio, &host, poll, &polled);
  EXPECT_EQ(recognizer_->GetState() & (kStrHasPlugins | kStrHasPolledPlugins),
            static_cast<std::uint32_t>(kStrHasPolledPlugins));
  EXPECT_THROW(recognizer_->AddCtx(plugin.MakeContext()), StateError);
  EXPECT_NE(host.Take().find("other "), std::string::npos);
  EXPECT_GT(plugin.nbrBytes, 384u * 50);
}

}  // namespace
}  // namespace tessal
