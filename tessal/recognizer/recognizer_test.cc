/*
 * Drives a Recognizer over scripted searches instead of real models and compares the text traces
 * that come out with expected strings. Most tests build a Driver, Start an utterance, Push frames,
 * tell the recogniser what happened with Notify or ReportEvent, and drain the rest with Push(0).
 * Two records are compared side by side: the events and results that PushData hands out, and the
 * calls the searches wrote down, which TakeLog gives and clears. A consumer that logs its calls
 * and several small loggers show what the recogniser tells others. The later tests compare a used
 * recogniser with a fresh one, or break in at one call after another, to show that nothing is
 * carried from one utterance into the next.
 */
#include "tessal/recognizer/recognizer.h"

#include <gtest/gtest.h>

#include <boost/json/serialize.hpp>
#include <functional>
#include <map>
#include <memory>

#include "tessal/audio/passed_params.h"
#include "tessal/platform/error.h"
#include "tessal/platform/timing_events.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/event_names.h"
#include "tessal/testing/scripted_searches.h"

namespace tessal {
namespace {

using testing::ScriptedSearches;
using testing::SearchScript;

// The kind decides what AddCtx accepts: a second CTXKIND_USW is refused on the same recogniser,
// while several CTXKIND_FST go together, which makes that the useful default here.
Ref<CtxDouble> MakeCtx(std::uint32_t kind = CTXKIND_FST) { return NewRef<CtxDouble>(kind); }

// Writes down its calls.
class Consumer final : public IResultConsumer {
 public:
  // Words are separated by blanks, so a whole utterance reads "begin 500 a b end ". PollStatus and
  // IsPending leave no word, because how often they are called isn't what the tests compare.
  std::string log;
  bool isPending = false;
  // Handed out once: PollStatus puts Busy back, so a test that sets WantsEvent gets a single event
  // for it.
  Status status = Status::Busy;
  // Through these a test acts from inside the consumer. BeginResults has a hook of its own because
  // the recogniser refuses a change of its contexts there even after a Stop, but allows it then in
  // PushResult, EndResults and PollStatus.
  std::function<void()> onBegin = [] {}, onCall = [] {};
  // Goes up in Attach and down in Release, so 0 after ReleaseResultConsumer shows that the
  // recogniser has let go.
  int nbrProducers = 0;
  // The name is what turns up in the JSON report of the recogniser while this consumer is
  // attached.
  ProcessingNode node{"Consumer", this};

  void Attach() override { ++nbrProducers; }
  void Release() override { --nbrProducers; }
  ProcessingNode* BorrowProcessingNode() override { return &node; }
  // Receives what the host passed as kAudioBeganMs. It comes after BeginResults, so 500 is logged
  // as "begin 500 ".
  void SetUtteranceValue(std::uint32_t value) override { log += std::to_string(value) + " "; }
  void BeginResults() override {
    log += "begin ";
    onBegin();
  }
  void PushResult(Ref<IResult> result) override {
    const NBestResult& nBest = *result->As<NBestResult>();
    // A result without a first hypothesis is logged as "-". A timeout state other than 0 is
    // appended, as in "2nd/1" when nobody spoke.
    log += nBest.FetchHypothesisText(0).value_or("-");
    const auto timeout = static_cast<int>(nBest.GetTimeoutState());
    log += (timeout != 0 ? "/" + std::to_string(timeout) : "") + " ";
    onCall();
  }
  void EndResults() override {
    log += "end ";
    onCall();
  }
  void Stop() override { log += "stop "; }
  Status PollStatus() override {
    // The hook runs before the status is read, so it can still change what this very call answers.
    onCall();
    return std::exchange(status, Status::Busy);
  }
  bool IsPending() const override { return isPending; }
};

// A recogniser over contexts without a model, whose frames are 10 ms of sound.
class Driver {
 public:
  using Scripts = std::vector<std::pair<std::string, SearchScript>>;
  // Leaves the recogniser in RECSTATE_READY with one context per script, in the order of the
  // scripts. A script is found by the address of its context, so tests can change it there between
  // two utterances.
  explicit Driver(const Scripts& scripts) {
    // Supplies the contexts that the recogniser asks for itself, as for a second pass. They have
    // no script, and appear as "2nd" in traces and logs.
    searches.makeContext = [] { return Ref<ICtx>(MakeCtx()); };
    recognizer.emplace(searches);
    for (const auto& [name, script] : scripts) {
      contexts.push_back(MakeCtx());
      searches.scripts[contexts.back().get()] = {name, script};
      recognizer->AddCtx(contexts.back());
    }
    recognizer->Open();
    AudioType type;
    // 10 ms at 8000 samples a second are 80 samples of 2 bytes, hence the 160 of frameBytes.
    // Change the two together, as the row with frames of 20 ms does.
    type.SetPCM16(8000, 10);
    recognizer->SetAudioType(type);
  }
  // The recogniser is built on the searches member of this object, and the consumer's node points
  // back to its consumer, so a copy would still be tied to the first driver.
  Driver(const Driver&) = delete;

  // Pushes frames, or nothing, as a chain would, until it has no more to do or is ended. Writes
  // down events as "bits@ms", and the words of results as they are fetched.
  std::string Push(int nbrFrames) {
    std::string trace;
    const std::vector<std::byte> frame(frameBytes);
    // With 0 the condition lets the loop in, and the break at the end of the body lets it out
    // again after a single round with empty data.
    for (int i = 0; i < nbrFrames || nbrFrames == 0; ++i) {
      PushResult answer =
          recognizer->PushData(nbrFrames != 0 ? std::span(frame) : std::span<const std::byte>());
      // An answer holds one event at most, but a frame can cause several. Empty pushes fetch the
      // others until the answer says there are no more.
      for (int calls = 0;; ++calls) {
        // Written before the end is looked at, so that an event isn't lost if the same answer also
        // ends the utterance.
        if (answer.event) trace += Describe(answer.event) + " ";
        if (answer.ended && usesNames) return trace + "- " + testing::NameOf(*answer.ended);
        if (answer.ended) return trace + "ended " + std::to_string(static_cast<int>(*answer.ended));
        // Leaves the utterance unfinished, with the recogniser still in the wanted state, so the
        // caller can try something there and call Push again to go on.
        if (!answer.more || recognizer->GetState() == stopsIn) break;
        // Turns a recogniser that promises more for ever into a failed comparison instead of a
        // test that hangs.
        if (calls > 1000) return trace + "endless";
        answer = recognizer->PushData({});
      }
      if (nbrFrames == 0 || recognizer->GetState() == stopsIn) break;
    }
    return trace;
  }

  // Has a side effect: an event with kEventResultReady makes it fetch the result and pass it to
  // onResult before the text is read. Such an event becomes "8@1050 a", or with names "result@1050
  // a[1000,1050)", where the brackets hold the begin and the end in ms.
  std::string Describe(const AudioEvent& event) {
    char bits[20];
    std::snprintf(bits, sizeof bits, "%x", event.bits);
    const std::string text =
        (usesNames ? testing::NamesOf(event.bits) : bits) + "@" + std::to_string(event.timeMs);
    if ((event.bits & kEventResultReady) == 0) return text;
    const Ref<IResult> result = recognizer->FetchResult();
    NBestResult& nBest = *result->As<NBestResult>();
    onResult(nBest);
    std::string said = *nBest.FetchHypothesisText(0);
    if (usesNames) {
      const auto [beginMs, endMs] = nBest.GetTimesMs();
      said += "[" + std::to_string(beginMs) + "," + std::to_string(endMs) + ")";
      const auto timeout = static_cast<int>(nBest.GetTimeoutState());
      // State 0 is the ordinary case and isn't written. The others differ by cause: /1 follows
      // NoSpeech, /2 SourceTimeout and /3 LongestSpeech.
      if (timeout != 0) said += "/" + std::to_string(timeout);
    }
    return text + " " + said;
  }

  ScriptedSearches searches;
  std::vector<Ref<CtxDouble>> contexts;
  Consumer consumer;
  // Tests put 0 back to let Push run on to the end.
  std::uint32_t stopsIn = 0;  // Push returns in this state
  std::size_t frameBytes = 160;
  // Also adds times and timeout states to results and spells out the end. A grammar that finishes
  // at its third frame gives "4@30 4000@30 8@30 a 8000@30 ended 1" without names and "decoded@30
  // searched@30 result@30 a[0,30) over@30 - end of speech" with them.
  bool usesNames = false;  // for the bits of events
  std::function<void(NBestResult&)> onResult = [](NBestResult&) {};
  // Declared last so that it is destroyed first, while the searches, the contexts and the consumer
  // it works with still exist. It is optional because makeContext has to be set before it is
  // constructed.
  std::optional<Recognizer> recognizer;
};

TEST(RecognizerTest, GivesAResultWhenTheSpeechEnds) {
  Driver driver(Driver::Scripts{{"a", {}}});
  // The second round must give the same trace and log as the first, which shows that nothing of
  // the first utterance stays.
  for (int utterance = 0; utterance < 2; ++utterance) {
    driver.recognizer->Start();
    // Frame 100 begins at 1000 ms, so five frames of 10 ms end at 1050, the time of both events
    // below.
    driver.recognizer->SetFrameOffset(100);
    EXPECT_EQ(driver.Push(5), "");
    driver.recognizer->Notify(Notice::EndOfSpeech, 103);
    EXPECT_EQ(driver.Push(0), "4000@1050 8@1050 a ended 1");
    EXPECT_EQ(driver.searches.TakeLog(), "a.Start a.Frame*5 a.Finish a.Release");
    EXPECT_EQ(driver.recognizer->GetState(), RECSTATE_READY);
  }
}

// All operations in all states. A letter is the state that follows, x a refusal.
TEST(RecognizerTest, DoesInEachStateWhatItMay) {
  // The order matters twice: index i also selects the letter in kLetters and in each `expected`,
  // and the preparation below counts on the states from index 4 on being those of an utterance.
  constexpr std::uint32_t kStates[] = {
      RECSTATE_IDLE,    RECSTATE_OPEN,        RECSTATE_CTXLOADED, RECSTATE_READY,
      RECSTATE_RUNNING, RECSTATE_RESULTREADY, RECSTATE_ADAPTING,  RECSTATE_WAITCONSUMER};
  constexpr char kLetters[] = "IOLRUSAW";
  struct Case {
    const char* name;
    void (*call)(Driver& driver);
    // In "xxxxUAAW" for PushData, for example, the sixth letter says that a push in
    // RECSTATE_RESULTREADY leads to RECSTATE_ADAPTING.
    const char* expected;  // by the state
  };
  const Case cases[] = {
      {"Open", [](Driver& d) { d.recognizer->Open(); }, "OxRxxxxx"},
      {"Close", [](Driver& d) { d.recognizer->Close(); }, "xIxLxxxx"},
      {"AddCtx", [](Driver& d) { d.recognizer->AddCtx(MakeCtx()); }, "LRLRxxxx"},
      {"RemoveCtx", [](Driver& d) { d.recognizer->RemoveCtx(*d.contexts[0]); }, "xxIOxxxx"},
      {"CheckCtxCompatibility", [](Driver& d) { (void)d.recognizer->CheckCtxCompatibility(); },
       "xxLRxxxx"},
      {"SetAudioType", [](Driver& d) { d.recognizer->SetAudioType(AudioType()); }, "IOLRxxxW"},
      {"Start", [](Driver& d) { d.recognizer->Start(); }, "xxxUxxxx"},
      {"PushData", [](Driver& d) { d.recognizer->PushData({}); }, "xxxxUAAW"},
      {"Stop", [](Driver& d) { d.recognizer->Stop(); }, "xOxRRRRR"},
      {"SetFrameOffset", [](Driver& d) { d.recognizer->SetFrameOffset(1); }, "xxxxUxxx"},
      {"PassParam", [](Driver& d) { d.recognizer->PassParam(kAudioBeganMs, 1); }, "xxxxUxxx"},
      {"Notify", [](Driver& d) { d.recognizer->Notify(Notice::Ended, 0); }, "xxxxUSAW"},
      {"Withdraw", [](Driver& d) { d.recognizer->Notify(Notice::Withdrawn, 0); }, "xxxxUUUU"},
      {"ReportEvent",
       [](Driver& d) { d.recognizer->ReportEvent(Observation::SpeechResumed, 0, 0); }, "xxxxUSAW"},
      {"SetUtteranceFlag", [](Driver& d) { d.recognizer->SetUtteranceFlag(); }, "xxxxUSAW"},
      {"FetchResult", [](Driver& d) { (void)d.recognizer->FetchResult(); }, "xxxxxSxx"},
      {"ReturnResult", [](Driver& d) { d.recognizer->ReturnResult(nullptr, 0); }, "IOLRUSxW"},
      {"SetResultConsumer",
       [](Driver& d) {
         // Setting a second consumer would throw InconsistentError, which the loop doesn't catch.
         // In RECSTATE_WAITCONSUMER one is already there, so the refusal has to come from the
         // release.
         if (d.recognizer->HasResultConsumer()) d.recognizer->ReleaseResultConsumer();
         d.recognizer->SetResultConsumer(d.consumer);
       },
       "IOLRxxxx"},
  };
  for (const Case& c : cases) {
    for (int i = 0; i < 8; ++i) {
      SCOPED_TRACE(std::string(c.name) + " in " + kLetters[i]);
      Driver driver(Driver::Scripts{{"a", {}}});
      // Without a second pass the utterance wouldn't come through RECSTATE_ADAPTING, and the check
      // of the prepared state would fail.
      driver.searches.hasSecondPass = true;
      Recognizer& recognizer = *driver.recognizer;
      const std::uint32_t state = kStates[i];
      if (state == RECSTATE_IDLE || state == RECSTATE_OPEN) {
        // The driver starts out ready. Taking away its one context leads to RECSTATE_OPEN; the
        // Close below then makes RECSTATE_IDLE of that, or RECSTATE_CTXLOADED if the context is
        // still there.
        recognizer.RemoveCtx(*driver.contexts[0]);
      }
      if (state == RECSTATE_IDLE || state == RECSTATE_CTXLOADED) recognizer.Close();
      // A pending consumer holds the recogniser in this state once the results are out. Adaptation
      // is switched off so that this comes without learning in between.
      if (state == RECSTATE_WAITCONSUMER) {
        driver.consumer.isPending = true;
        recognizer.SetResultConsumer(driver.consumer);
        recognizer.Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION,
                                     ZR_REC_SPEAKER_PROFILE_DISABLE);
      }
      if (i >= 4) recognizer.Start();
      // The later states are reached by playing an utterance to its end and letting Push stop as
      // soon as the wanted state appears.
      if (i >= 5) {
        driver.Push(5);
        recognizer.Notify(Notice::Ended, 0);
        driver.stopsIn = state;
        driver.Push(0);
      }
      // Makes sure that the preparation got there; otherwise the letters below would be compared
      // for the wrong state.
      ASSERT_EQ(recognizer.GetState(), state);
      char result = 'x';
      try {
        c.call(driver);
        // For a state that isn't in the list the index is 8, the closing zero of kLetters, which
        // matches no expected letter.
        result = kLetters[std::ranges::find(kStates, recognizer.GetState()) - kStates];
      } catch (const StateError& error) {
        // A refusal has to name the state it was made in and leave the recogniser there. Other
        // kinds of exception aren't caught, so they fail the test.
        EXPECT_EQ(error.state(), state);
        EXPECT_EQ(recognizer.GetState(), state);
      }
      EXPECT_EQ(result, c.expected[i]);
    }
  }
}

TEST(RecognizerTest, RefusesGrammarsThatDontFit) {
  ScriptedSearches searches;
  Recognizer recognizer(searches);
  struct Logger final : EventLogger {
    std::string last;
    void Log(std::string_view line) override { last = line; }
  } logger;
  recognizer.SetLogger(&logger);
  const Ref<CtxDouble> grammar = MakeCtx();
  // Gives the message of the refusal, or an empty string if the context was accepted. The logger
  // must have heard the same text as its last line.
  const auto refusal = [&](const Ref<CtxDouble>& context) -> std::string {
    try {
      recognizer.AddCtx(context);
      return "";
    } catch (const InconsistentError& error) {
      EXPECT_EQ(logger.last, error.what());
      return error.what();
    }
  };
  EXPECT_EQ(refusal(grammar), "");
  EXPECT_EQ(refusal(grammar), "Context is already added to this recognizer.");
  EXPECT_EQ(refusal(MakeCtx(CTXKIND_USW)), "");
  EXPECT_EQ(refusal(MakeCtx(CTXKIND_USW)), "Only Usw context is allowed on the one recognizer.");
  EXPECT_THROW((void)recognizer.CheckCtx(*grammar), InconsistentError);
  // Of all kinds but one, a grammar serves one recogniser.
  struct Elsewhere : CtxDouble {
    using CtxDouble::CtxDouble;
    // Plays a grammar that another recogniser has loaded, without the need to build one.
    bool IsLoadedOnRecognizer() const override { return true; }
  };
  EXPECT_EQ(refusal(NewRef<Elsewhere>(CTXKIND_WORDPAIR)),
            "Only Fst contexts are allowed to be added on multiple recognizers.");
  const Ref<CtxDouble> shared = NewRef<Elsewhere>(CTXKIND_FST);
  EXPECT_EQ(refusal(shared), "");
  // Taken out again, so it doesn't count in the number of contexts checked at the end.
  recognizer.RemoveCtx(*shared);
  // One that lacks something can come in, but is "not yet" for whoever asks first.
  struct Unfinished : CtxDouble {
    bool IsUsable() const override { return false; }
  };
  const Ref<CtxDouble> unfinished = NewRef<Unfinished>();
  EXPECT_EQ(refusal(unfinished), "");
  EXPECT_EQ(refusal(unfinished), "Context is already added to this recognizer.");
  // False stands for "not yet", whereas a context that can't be accepted makes CheckCtx throw, as
  // it does for `grammar` above.
  EXPECT_FALSE(recognizer.CheckCtx(*unfinished));
  // These are `grammar`, the first CTXKIND_USW and `unfinished`. The refused ones left nothing
  // behind, and `shared` was removed.
  EXPECT_EQ(recognizer.GetNbrCtx(), 3u);
  EXPECT_THROW(recognizer.RemoveCtx(*MakeCtx()), ArgError);
}

TEST(RecognizerTest, MustKnowWhatComes) {
  Driver driver(Driver::Scripts{{"a", {}}});
  Recognizer& recognizer = *driver.recognizer;
  // frameShift counts samples: at 8000 a second, 80 of them are 10 ms and 3 are 0.375 ms.
  const auto typeOf = [](std::uint16_t frameShift, std::uint32_t byteOrder) {
    AudioTypeRecord record = AudioType().record();
    record.samplingFrequency = 8000;
    record.frameShift = frameShift;
    record.byteOrder = byteOrder;
    record.components[0] = {kSamples, 2, frameShift, 0};
    AudioType type;
    type.SetRecord(record);
    return type;
  };
  recognizer.SetAudioType(typeOf(3, kNativeByteOrder));  // less than half a millisecond
  // The frame that is too short passes SetAudioType and is refused here, while the foreign byte
  // order below is refused at once.
  EXPECT_THROW(recognizer.Start(), InternalError);
  EXPECT_THROW(recognizer.SetAudioType(typeOf(80, 0x01020304)), InternalError);
  recognizer.SetAudioType(typeOf(80, kNativeByteOrder));
  recognizer.Start();
  driver.Push(1);
  // Both calls are for the time between Start and the first frame. In the table of states they
  // succeed in RECSTATE_RUNNING because nothing has been pushed there yet.
  EXPECT_THROW(recognizer.SetFrameOffset(100), InternalError);
  EXPECT_THROW(recognizer.PassParam(kAudioBeganMs, 100), InternalError);
  recognizer.Stop();
  recognizer.Close();
  recognizer.Open();  // in another chain
  // Close and Open drop the audio type, so the one that worked above has to be set again before an
  // utterance can start.
  EXPECT_THROW(recognizer.Start(), InternalError);
}

// Each case is an utterance of two grammars. `a` is through at its third frame, `b` at its sixth.
TEST(RecognizerTest, SearchesSeveralGrammarsAtOnce) {
  // `trace` is what the host sees and `calls` what the searches did. With a second pass the words
  // read 2nd, as its results replace those of a and b.
  struct Case {
    ParamValue action;
    bool hasSecondPass;
    const char* trace;
    const char* calls;
  };
  // What to look for is the number of frames b gets. With kOthersGoOn it is 1 + 1 + 4 = 6, its
  // full length; with the other two it is 3, as many as a had. kOthersStopThere still delivers a
  // result of b from these three, kOthersAreDropped none. The second pass goes through the same
  // number of frames again: 3 and then 6 if the others go on, and 3 + 3 interleaved if both end
  // together.
  const Case cases[] = {
      {kOthersGoOn, false, "4@30 4000@30 8@30 a 4@60 4000@60 8@60 b 8000@60 ended 1",
       "a.Start a.Frame b.Start b.Frame a.Frame b.Frame a.Frame a.Finish a.Release b.Frame*4 "
       "b.Finish b.Release"},
      {kOthersStopThere, false, "4@30 4000@30 8@30 a 8000@30 4000@30 8@30 b ended 1",
       "a.Start a.Frame b.Start b.Frame a.Frame b.Frame a.Frame a.Finish a.Release b.Frame "
       "b.Finish b.Release"},
      {kOthersAreDropped, false, "4@30 4000@30 8@30 a 8000@30 ended 1",
       "a.Start a.Frame b.Start b.Frame a.Frame b.Frame a.Frame a.Finish a.Release b.Frame "
       "b.Release b.Finish"},
      {kOthersGoOn, true,
       "4@30 4000@30 4000@30 8@30 2nd 4@60 8000@60 4000@60 4000@60 8@60 2nd ended 1",
       "a.Start a.Frame b.Start b.Frame a.Frame b.Frame a.Frame a.Finish b.Frame a.Release "
       "2nd.Start 2nd.Frame*3 2nd.Finish 2nd.Release b.Frame*3 b.Finish b.Release "
       "2nd.Start 2nd.Frame*6 2nd.Finish 2nd.Release"},
      {kOthersStopThere, true,
       "4@30 8000@30 1000000@30 4000@30 4000@30 4000@30 4000@30 8@30 2nd 8@30 2nd ended 1",
       "a.Start a.Frame b.Start b.Frame a.Frame b.Frame a.Frame a.Finish b.Frame b.Finish "
       "a.Release b.Release 2nd.Start 2nd.Frame 2nd.Start 2nd.Frame*4 2nd.Finish 2nd.Release "
       "2nd.Frame 2nd.Finish 2nd.Release"},
      {kOthersAreDropped, true, "4@30 8000@30 4000@30 4000@30 8@30 2nd ended 1",
       "a.Start a.Frame b.Start b.Frame a.Frame b.Frame a.Frame a.Finish b.Frame b.Release "
       "b.Finish a.Release 2nd.Start 2nd.Frame*3 2nd.Finish 2nd.Release"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE("action " + std::to_string(c.action) + (c.hasSecondPass ? ", two passes" : ""));
    Driver driver(Driver::Scripts{{"a", {.finishesAt = 3}}, {"b", {.finishesAt = 6}}});
    driver.searches.hasSecondPass = c.hasSecondPass;
    driver.recognizer->Config().SetParam(REC_PARAM_FIRSTRESULT_ACTION, c.action);
    // Keeps the learning, and the pass it brings with it, out of the expected logs.
    driver.recognizer->Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION,
                                         ZR_REC_SPEAKER_PROFILE_DISABLE);
    driver.recognizer->Start();
    // Nine frames are offered, but Push returns with the end of the utterance, so those after the
    // sixth, or after the third, aren't used.
    EXPECT_EQ(driver.Push(9), c.trace);
    EXPECT_EQ(driver.searches.TakeLog(), c.calls);
  }
}

// The chain may end the utterance at any time, also when a second search or an alignment is about
// to begin: they go through all frames nevertheless.
TEST(RecognizerTest, IsNotCutShortByALateEnd) {
  // Each round sends the late end before a different call. Twelve rounds reach past the last call
  // of the utterance, so the undisturbed course is covered too.
  for (int lateCall = 0; lateCall < 12; ++lateCall) {
    SCOPED_TRACE(lateCall);
    Driver driver(Driver::Scripts{{"a", {.finishesAt = 3}}});
    driver.searches.hasSecondPass = true;
    driver.recognizer->Start();
    PushResult answer;
    const std::vector<std::byte> frame(160);
    // Pushed directly rather than with Driver::Push, which would drain the events and leave no
    // calls to interrupt.
    for (int i = 0; i < 3; ++i) answer = driver.recognizer->PushData(frame);
    int nbrCalls = 0;
    for (int call = 0; !answer.ended; ++call) {
      // Stops the test if the utterance never ends.
      ASSERT_LT(call, 20);
      nbrCalls = call + 1;
      if (call == lateCall) {
        // Odd rounds end the speech and even ones the audio, so both notices are tried at
        // neighbouring calls.
        driver.recognizer->Notify(lateCall % 2 != 0 ? Notice::EndOfSpeech : Notice::Ended, 2);
      }
      answer = driver.recognizer->PushData({});
    }
    // The end of the audio can decide the end code if it was sent before the utterance was over,
    // hence the comparison with nbrCalls. In the other rounds the code is that of the grammar,
    // which finished by itself.
    const bool isAudioOver = lateCall % 2 == 0 && lateCall < nbrCalls;
    EXPECT_EQ(answer.ended, isAudioOver ? EndCode::EndOfAudio : EndCode::EndOfSpeech);
    // The same in all rounds: three frames for the first search, three for the second, and three
    // more for the pass that follows Learn.
    EXPECT_EQ(driver.searches.TakeLog(),
              "a.Start a.Frame*3 a.Finish a.Release 2nd.Start 2nd.Frame*3 2nd.Finish 2nd.Release "
              "Learn(2nd,3) 2nd.Start 2nd.Frame*3 2nd.Finish 2nd.Release");
  }
}

TEST(RecognizerTest, BeginsTheNextUtteranceByItself) {
  Driver driver(Driver::Scripts{{"a", {.finishesAt = 3}}});
  driver.recognizer->Config().SetParam(REC_PARAM_AUTORESTART, 1);
  driver.recognizer->Start();
  driver.recognizer->SetFrameOffset(100);
  // The second utterance begins where the first one ended: 1030 ms plus three frames gives 1060.
  // The seventh frame already belongs to a third one.
  EXPECT_EQ(driver.Push(7),
            "4@1030 4000@1030 80000008@1030 a 40000000@1030 "
            "4@1060 4000@1060 80000008@1060 a 40000000@1060 ");
  // The end of the audio also ends the restarting. The third utterance gets its result at 1070,
  // with the plain 8 instead of 80000008, and Push returns an end code.
  driver.recognizer->Notify(Notice::Ended, 0);
  EXPECT_EQ(driver.Push(0), "4000@1070 8@1070 a ended 2");
}

// What a result consumer hears, also when an utterance doesn't end in the usual way.
TEST(RecognizerTest, HandsResultsToAConsumer) {
  Driver driver(Driver::Scripts{{"a", {.finishesAt = 3}}, {"b", {.finishesAt = 6}}});
  // Looks for the name of the consumer's node in the timing report, to see whether its time is
  // counted under that of the recogniser.
  const auto isTimedWithIt = [&] {
    const auto report = boost::json::serialize(driver.recognizer->BorrowProcessingNode()->ToJSON());
    return report.find("Consumer") != report.npos;
  };
  driver.recognizer->SetResultConsumer(driver.consumer);
  EXPECT_EQ(driver.consumer.nbrProducers, 1);
  EXPECT_TRUE(isTimedWithIt());
  // Refused although it is the same consumer, so Attach can't be called twice for one Release.
  EXPECT_THROW(driver.recognizer->SetResultConsumer(driver.consumer), InconsistentError);
  // Empties the log as it reads it, so each comparison covers one utterance.
  const auto hear = [&] { return std::exchange(driver.consumer.log, std::string()); };

  driver.recognizer->Start();
  driver.recognizer->PassParam(kAudioBeganMs, 500);
  driver.Push(9);
  EXPECT_EQ(hear(), "begin 500 a b end ");

  // The host has heard enough after the first result.
  driver.recognizer->Start();
  driver.recognizer->SetUtteranceFlag();
  // The utterance is over at 30 ms, right after the first result, though b would have needed
  // frames up to 60.
  EXPECT_EQ(driver.Push(9), "4@30 4000@30 8@30 a ended 1");
  EXPECT_EQ(hear(), "begin a end ");

  driver.recognizer->Start();
  driver.Push(1);
  driver.recognizer->Stop();
  // A stopped utterance closes with "stop" instead of "end", so a consumer can tell that no more
  // results come and the ones it has may not be complete.
  EXPECT_EQ(hear(), "begin stop ");

  driver.recognizer->ReleaseResultConsumer();
  EXPECT_EQ(driver.consumer.nbrProducers, 0);
  EXPECT_FALSE(isTimedWithIt());
  EXPECT_THROW(driver.recognizer->ReleaseResultConsumer(), InconsistentError);
}

// From inside one of its functions a consumer can't go: the recogniser still needs it.
TEST(RecognizerTest, KeepsItsConsumerWhileItCallsIt) {
  struct Leaver final : IResultConsumer {
    explicit Leaver(Recognizer& producer) : recognizer(producer) {}
    void BeginResults() override { TryToGo(); }
    void PushResult(Ref<IResult>) override { TryToGo(); }
    void EndResults() override { TryToGo(); }
    void Stop() override { TryToGo(); }
    // TryToGo returns nothing, so the comma is what lets it run ahead of the value.
    Status PollStatus() override { return TryToGo(), Status::Busy; }
    // The expectation sits inside the callback, so each call that the recogniser makes is checked,
    // however many there are.
    void TryToGo() { EXPECT_THROW(recognizer.ReleaseResultConsumer(), StateError); }
    Recognizer& recognizer;
  };
  Driver driver(Driver::Scripts{{"a", {.finishesAt = 3}}});
  // Declared after the driver and so destroyed before it, which is why it has to be released
  // before the test returns.
  Leaver consumer(*driver.recognizer);
  driver.recognizer->SetResultConsumer(consumer);
  driver.recognizer->Start();
  EXPECT_EQ(driver.Push(9), "4@30 4000@30 8@30 a 8000@30 ended 1");
  driver.recognizer->Start();
  driver.recognizer->Stop();
  // In the middle of an utterance it can.
  driver.recognizer->Start();
  driver.Push(1);
  driver.recognizer->ReleaseResultConsumer();
  // The one frame from before the release still counts: the grammar finishes with the second frame
  // pushed here, at 30 ms.
  EXPECT_EQ(driver.Push(9), "4@30 4000@30 8@30 a 8000@30 ended 1");
}

// An event of the consumer comes between two results of the same frame, and doesn't hold up the
// second one.
TEST(RecognizerTest, PassesOnEventsOfTheConsumer) {
  Driver driver(Driver::Scripts{
      {"a", {.finishesAt = 3}}, {"b", {.finishesAt = 3}}, {"c", {.finishesAt = 6}}});
  driver.recognizer->SetResultConsumer(driver.consumer);
  driver.recognizer->Start();
  driver.Push(2);
  // Set after two frames, so it is the third, in which both a and b finish, that meets it. c needs
  // six frames and keeps the utterance open.
  driver.consumer.status = IResultConsumer::Status::WantsEvent;
  // 200000 is the event the consumer asked for. It appears once, between the two results, because
  // PollStatus goes back to Busy.
  EXPECT_EQ(driver.Push(1), "4@30 4000@30 4@30 4000@30 8@30 a 200000@30 8@30 b ");
  driver.recognizer->Stop();
  driver.recognizer->ReleaseResultConsumer();
}

// Speech that is withdrawn, or never began, isn't an utterance of its own.
TEST(RecognizerTest, TellsTheLoggerOnceThatAnUtteranceIsOver) {
  class Logger final : public EventLogger {
   public:
    int nbrStarts = 0, nbrEnds = 0;
    void LogEvent(std::string_view, EventId channel, EventId event,
                  std::span<const std::uint64_t>) override {
      EXPECT_EQ(channel, 0x3e30bf92u);
      // A comparison counts as 0 or 1, so other events leave both numbers as they are.
      nbrStarts += event == RECEVENT_START;
      nbrEnds += event == RECEVENT_READY;
    }
    void Log(std::string_view) override {}
    bool IsEnabled(EventId) const override { return true; }
  } logger;
  Driver driver(Driver::Scripts{{"a", {}}});
  driver.recognizer->SetLogger(&logger);
  // In the first round the speech counts from the start, in the second it waits for a confirmation
  // that never comes. The logger must hear the same in both.
  for (const bool isConfirmed : {true, false}) {
    driver.recognizer->Start();
    driver.recognizer->PassParam(kWaitForConfirmedSpeech, isConfirmed ? 0 : 1);
    driver.Push(3);
    driver.recognizer->Notify(Notice::Withdrawn, 0);
    driver.Push(3);
    driver.recognizer->Notify(Notice::Ended, 0);
    // One utterance is open at this point: withdrawing its speech has neither ended it nor begun
    // another one. The end is reported while Push(0) drains.
    EXPECT_EQ(logger.nbrEnds + 1, logger.nbrStarts);
    driver.Push(0);
    EXPECT_EQ(logger.nbrEnds, logger.nbrStarts);
  }
  driver.recognizer->Start();
  driver.recognizer->Stop();
  // Two from the rounds above and one for the stopped utterance, which must be reported as over as
  // well.
  EXPECT_EQ(logger.nbrEnds, 3);
}

// So that reports can tell which grammar takes the time. One that lacks something isn't searched.
TEST(RecognizerTest, TellsTheLoggerWhoWorks) {
  struct Logger final : EventLogger {
    std::string log;
    void Log(std::string_view) override {}
    void LogEvent(std::string_view, EventId, EventId event,
                  std::span<const std::uint64_t> values) override {
      static const std::map<EventId, const char*> kNames = {{RECEVENT_START, "start"},
                                                            {RECEVENT_READY, "ready"},
                                                            {RECEVENT_RUNNING_ENTER, "("},
                                                            {RECEVENT_RUNNING_EXIT, ")"},
                                                            {RECEVENT_RUNNING2_ENTER, "2nd("},
                                                            {RECEVENT_RUNNING2_EXIT, ")2nd"},
                                                            {RECEVENT_RESULTREADY_ENTER, "result("},
                                                            {RECEVENT_RESULTREADY_EXIT, ")result"},
                                                            {RECEVENT_ADAPTING_ENTER, "learns("},
                                                            {RECEVENT_ADAPTING_EXIT, ")learns"},
                                                            {RECEVENT_WAITCONSUMER_ENTER, "waits("},
                                                            {RECEVENT_WAITCONSUMER_EXIT, ")waits"},
                                                            {RECEVENT_STEP1_BEGIN, "one"},
                                                            {RECEVENT_STEP1_END, "/one"},
                                                            {RECEVENT_STEP2_BEGIN, "two"},
                                                            {RECEVENT_STEP2_END, "/two"},
                                                            {RECEVENT_RESULTTIMES, "times"}};
      // at() throws for an event that isn't in the table, so an unexpected one fails the test
      // instead of going unseen.
      log += kNames.at(event);
      for (const std::uint64_t value : values) log += " " + std::to_string(value);
      log += ", ";
    }
  } logger;
  struct Unfinished : CtxDouble {
    bool IsUsable() const override { return false; }
  };
  Driver driver(Driver::Scripts{{"a", {.finishesAt = 1}}, {"b", {.finishesAt = 2}}});
  driver.searches.hasSecondPass = true;
  // Added third, yet the log begins with "start 2": the two usable contexts are counted, and no
  // step carries the number 2.
  driver.recognizer->AddCtx(NewRef<Unfinished>());
  driver.recognizer->SetResultConsumer(driver.consumer);
  driver.consumer.isPending = true;
  driver.recognizer->SetLogger(&logger);
  driver.recognizer->Start();
  driver.recognizer->SetFrameOffset(100);
  // The pending consumer holds the recogniser in this state after the last result. Push returns
  // there, and once the consumer is no longer pending Push(0) finishes the utterance.
  driver.stopsIn = RECSTATE_WAITCONSUMER;
  driver.Push(3);
  driver.consumer.isPending = false;
  driver.stopsIn = 0;
  driver.Push(0);
  // The numbers behind "one" and "two" are the positions of the grammars, 0 for a and 1 for b.
  // "times 0 1000 1010" says that a was heard from 1000 to 1010 ms, one frame from offset 100 on;
  // b took two and ends at 1020. Each bracket that opens has to be closed again before the next
  // one.
  EXPECT_EQ(logger.log,
            "start 2, (, one 0, /one 0, one 1, /one 1, ), (, one 1, /one 1, one 0, /one "
            "0, ), 2nd(, two 0, /two 0, times 0 1000 1010, )2nd, (, ), result(, one 1, "
            "/one 1, )result, (, one 1, /one 1, ), (, ), (, one 1, /one 1, ), 2nd(, two "
            "1, /two 1, )2nd, 2nd(, two 1, /two 1, times 1 1000 1020, )2nd, (, ), "
            "result(, )result, waits(, )waits, ready, ");
  driver.recognizer->ReleaseResultConsumer();
}

TEST(RecognizerTest, WaitsForConfirmedSpeech) {
  Driver driver(Driver::Scripts{{"a", {.finishesAt = 1}}});
  driver.recognizer->Start();
  driver.recognizer->PassParam(kWaitForConfirmedSpeech, 1);
  EXPECT_EQ(driver.Push(3), "");  // searched, but nothing counts yet
  // Three frames have been pushed, so the speech is confirmed to begin at frame 5, which is yet to
  // come.
  driver.recognizer->ReportEvent(Observation::SpeechConfirmed, 5, 3);
  EXPECT_EQ(driver.Push(2), "");
  // This is frame 5. The grammar needs one frame, counted from there and not from the start, so it
  // ends at (5 + 1) * 10 = 60 ms.
  EXPECT_EQ(driver.Push(1), "4@60 4000@60 8@60 a 8000@60 ended 1");
}

// The search stops once the silence is long enough, and says where speech ended. The result knows
// where the last silence began.
TEST(RecognizerTest, EndsInSilence) {
  struct Told {
    // Counts the frames of the utterance from 0 and is told just before that frame is pushed; with
    // the offset of 100, 18 is frame 118 of the stream.
    int atFrame;
    Observation what;
    // `a` is a frame of the stream. For silence, `length` is held against the limit, and `total`
    // says how far the silence reaches, which gives the time of its event: 108 + 25 = 133, so
    // silence@1330.
    std::uint32_t a, length, total;
  };
  constexpr auto kSilence = Observation::TrailingSilence;
  constexpr auto kSpeech = Observation::SpeechResumed;
  struct Case {
    const char* name;
    std::vector<Told> told;
    const char* expected;
    const char* calls;
  };
  // The limit is 200 ms, or 20 frames. A length of 19 isn't enough even with a total of 25, and a
  // silence from frame 99 on is ignored because the utterance begins at 100. If it is told ahead,
  // the search goes on into the silence: the one at 120 ends it at 1250. The number behind Silence
  // counts from the start of the utterance, so 108 becomes Silence8, and speech that resumes takes
  // it away again.
  const Case cases[] = {
      {"long enough",
       {{18, kSilence, 108, 10, 12}, {28, kSilence, 108, 20, 25}},
       "silence@1330 searched@1290 result@1290 a[1000,1290) over@1290 - end of speech",
       "a.Start a.Frame*29 a.Finish a.Silence8 a.Release"},
      {"nearly",
       {{18, kSilence, 108, 19, 25}},
       "searched@1400 result@1400 a[1000,1400) - end of audio",
       "a.Start a.Frame*40 a.Finish a.Silence8 a.Release"},
      {"since the beginning",
       {{25, kSilence, 100, 20, 20}},
       "silence@1200 searched@1260 result@1260 a[1000,1260) over@1260 - end of speech",
       "a.Start a.Frame*26 a.Finish a.Silence0 a.Release"},
      {"before the beginning",
       {{25, kSilence, 99, 20, 20}},
       "searched@1400 result@1400 a[1000,1400) - end of audio",
       "a.Start a.Frame*40 a.Finish a.Release"},
      {"told before it comes",
       {{5, kSilence, 120, 20, 20}},
       "silence@1400 searched@1250 result@1250 a[1000,1250) over@1250 - end of speech",
       "a.Start a.Frame*25 a.Finish a.Silence20 a.Release"},
      {"too short, then speech",
       {{18, kSilence, 108, 9, 10}, {20, kSpeech, 118, 0, 0}},
       "searched@1400 result@1400 a[1000,1400) - end of audio",
       "a.Start a.Frame*40 a.Finish a.Release"},
      {"both told before they come",
       {{5, kSilence, 110, 5, 7}, {6, kSpeech, 117, 0, 0}},
       "searched@1400 result@1400 a[1000,1400) - end of audio",
       "a.Start a.Frame*40 a.Finish a.Release"},
      {"another silence behind that",
       {{5, kSilence, 110, 5, 7}, {6, kSpeech, 117, 0, 0}, {7, kSilence, 120, 5, 6}},
       "searched@1400 result@1400 a[1000,1400) - end of audio",
       "a.Start a.Frame*40 a.Finish a.Silence20 a.Release"},
  };
  // One driver serves all cases, so a silence left over from one of them would show in the next.
  Driver driver(Driver::Scripts{{"a", {}}});
  driver.usesNames = true;
  // A parameter of the context, not of the recogniser.
  driver.contexts[0]->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, 200);
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    driver.recognizer->Start();
    driver.recognizer->SetFrameOffset(100);
    std::string trace;
    // Leaves early if the silence has ended the utterance, since a push in RECSTATE_READY would be
    // refused.
    for (int frame = 0; frame < 40 && driver.recognizer->GetState() != RECSTATE_READY; ++frame) {
      for (const Told& told : c.told) {
        if (told.atFrame != frame) continue;
        // Two numbers share one argument: the total in the upper 16 bits and the length in the
        // lower ones.
        driver.recognizer->ReportEvent(told.what, told.a, told.total << 16 | told.length);
      }
      trace += driver.Push(1);
    }
    // The silence wasn't long enough, so the utterance is still open after 40 frames and has to be
    // ended from outside.
    if (driver.recognizer->GetState() != RECSTATE_READY) {
      driver.recognizer->Notify(Notice::Ended, 0);
      trace += driver.Push(0);
    }
    EXPECT_EQ(trace, c.expected);
    EXPECT_EQ(driver.searches.TakeLog(), c.calls);
  }
}

// Both searches have to know it.
TEST(RecognizerTest, TellsTheSecondSearchOfTheSilence) {
  Driver driver(Driver::Scripts{{"a", {}}});
  driver.searches.hasSecondPass = true;
  driver.recognizer->Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION,
                                       ZR_REC_SPEAKER_PROFILE_DISABLE);
  driver.recognizer->Start();
  driver.Push(9);
  // The shift binds more tightly than the bar, so length and total are both 4: silence from frame
  // 5 to the end of the nine frames.
  driver.recognizer->ReportEvent(Observation::TrailingSilence, 5, 4 | 4 << 16);
  driver.recognizer->Notify(Notice::Ended, 0);
  driver.Push(0);
  EXPECT_EQ(driver.searches.TakeLog(),
            "a.Start a.Frame*9 a.Finish a.Release 2nd.Start 2nd.Frame*9 2nd.Finish 2nd.Silence5 "
            "2nd.Release");
}

// The surest result, unless the host knows better.
TEST(RecognizerTest, LearnsFromTheResultThatIsRight) {
  Driver driver(Driver::Scripts{{"a", {.finishesAt = 3}}, {"b", {.finishesAt = 6}}});
  driver.searches.hasSecondPass = true;
  Recognizer& recognizer = *driver.recognizer;
  // Holds a reference beyond the end of the utterance, so that the last case can return a result
  // that is out of date.
  Ref<NBestResult> last;  // of the utterance before
  using OnResult = std::function<void(NBestResult&, bool isFirst)>;
  const OnResult nothing = [](NBestResult&, bool) {};
  const struct Case {
    const char* name;
    // The call as the searches log it, with the grammar and its number of frames: 3 for a and 6
    // for b. It is empty if nothing may be learnt.
    std::vector<std::uint32_t> confs;  // of a, and of b if that has heard anything
    OnResult onResult;
    const char* learnt;
  } kCases[] = {
      {"the first one", {6000, 5000}, nothing, "Learn(A,3)"},
      {"the second one", {5000, 6000}, nothing, "Learn(B,6)"},
      {"the host wants the first",
       {5000, 6000},
       [&](NBestResult& result, bool isFirst) {
         // The choice of the host goes before the confidence: A is learnt although B has 6000
         // against 5000.
         if (isFirst) recognizer.ReturnResult(&result, 0);
       },
       "Learn(A,3)"},
      {"none is right",
       {5000, 6000},
       [&](NBestResult&, bool isFirst) {
         // A null result means that none is right. It holds for the whole utterance, unless a
         // later call names a result, as in the next case.
         if (isFirst) recognizer.ReturnResult(nullptr, 0);
       },
       ""},
      {"the first one isn't",
       {6000, 5000},
       [&](NBestResult& result, bool isFirst) {
         recognizer.ReturnResult(isFirst ? nullptr : &result, 0);
       },
       "Learn(B,6)"},
      {"the host is wrong",
       {5000, 6000},
       [&](NBestResult& result, bool) {
         // The refused call must not count as a choice, so the surest result is still the one that
         // is learnt.
         EXPECT_THROW(recognizer.ReturnResult(&result, 1), ArgError);
       },
       "Learn(B,6)"},
      {"one search has found nothing", {9000}, nothing, ""},
      {"what that one had heard is over",
       {5000, 6000},
       [&](NBestResult&, bool) { recognizer.ReturnResult(last.get(), 0); },
       "Learn(B,6)"},
  };
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    std::size_t nbrMade = 0, nbrResults = 0;
    Ref<NBestResult> latest;
    // The first two contexts of an utterance are for the second passes of a and b and get the
    // names and confidences of the case. Later ones have no script.
    driver.searches.makeContext = [&]() -> Ref<ICtx> {
      const std::size_t i = nbrMade++;
      // Null stands for a search that has heard nothing. With one confidence that is b, so just
      // one result arrives.
      if (i < 2 && i >= c.confs.size()) return nullptr;
      const Ref<ICtx> context = MakeCtx();
      if (i < 2)
        driver.searches.scripts[context.get()] = {i == 0 ? "A" : "B", {.conf = c.confs[i]}};
      return context;
    };
    driver.onResult = [&](NBestResult& result) {
      // Takes a reference of its own, as the result handed to onResult is otherwise held just
      // while it is described.
      latest = Ref<NBestResult>(&result);
      c.onResult(result, nbrResults++ == 0);
    };
    recognizer.Start();
    // Nine frames are enough for both grammars, as b finishes at its sixth.
    driver.Push(9);
    EXPECT_EQ(nbrResults, c.confs.size());
    last = latest;
    const std::string calls = driver.searches.TakeLog();
    const std::size_t at = calls.find("Learn");
    // Cuts out the word that begins with Learn. If it is the last one, find gives npos and substr
    // stops at the end of the text.
    EXPECT_EQ(at != calls.npos ? calls.substr(at, calls.find(' ', at) - at) : "", c.learnt);
  }
}

// Hosts want their memory back.
TEST(RecognizerTest, KeepsNothingOfAGrammarThatIsGone) {
  for (const char* const end : {"heard", "stopped", "stopped with a result", "withdrawn"}) {
    SCOPED_TRACE(end);
    Driver driver(Driver::Scripts{{"a", {.finishesAt = 3}}, {"b", {}}});
    driver.searches.hasSecondPass = true;
    // Also true for "withdrawn", which goes on after the notice and is stopped as well.
    const bool isStopped = std::string_view(end) != "heard";
    // a finishes at its third frame, so the second Push returns with the result still in the
    // recogniser when Stop is called.
    if (std::string_view(end) == "stopped with a result") driver.stopsIn = RECSTATE_RESULTREADY;
    driver.recognizer->Start();
    driver.Push(isStopped ? 2 : 5);
    if (std::string_view(end) == "withdrawn") driver.recognizer->Notify(Notice::Withdrawn, 0);
    driver.Push(2);
    if (isStopped) {
      driver.recognizer->Stop();
    } else {
      driver.recognizer->Notify(Notice::Ended, 0);
      driver.Push(0);
    }
    for (const Ref<CtxDouble>& context : driver.contexts) {
      driver.recognizer->RemoveCtx(*context);
      // The one reference left is that in driver.contexts. More would mean that the recogniser
      // still holds on to the grammar.
      EXPECT_EQ(context->GetRefCount(), 1u);
    }
  }
}

TEST(RecognizerTest, EndsWhenTheTimeIsUp) {
  Driver driver(Driver::Scripts{{"a", {.stopsAt = 4}}});
  driver.recognizer->Start();
  driver.onResult = [](NBestResult& result) {
    // The script stops the search at its fourth frame, and the result has to say that it was
    // broken off.
    EXPECT_EQ(result.GetTimeoutState(), NBestResult::TimeoutState::Stopped);
  };
  EXPECT_EQ(driver.Push(9), "4000@40 10008@40 a 8000@40 ended 3");
  // The next results end for another reason, so the check must not stay in place.
  driver.onResult = [](NBestResult&) {};
  driver.recognizer->Start();
  driver.Push(2);
  driver.recognizer->Notify(Notice::NoSpeech, 0);
  // Ends with 3 as above, although here a notice ended it and not the search.
  EXPECT_EQ(driver.Push(0), "4000@20 8@20 a ended 3");
  EXPECT_EQ(driver.recognizer->GetState(), RECSTATE_READY);

  // Nobody has spoken. The result stays when another end follows at once.
  driver.recognizer->Start();
  driver.recognizer->PassParam(kWaitForConfirmedSpeech, 1);
  driver.Push(2);
  driver.recognizer->Notify(Notice::NoSpeech, 0);
  driver.stopsIn = RECSTATE_RESULTREADY;
  driver.Push(0);
  // Without the earlier notice this would end with code 2. The first end stays in force, with its
  // result and its code 3.
  driver.recognizer->Notify(Notice::Ended, 0);
  ASSERT_EQ(driver.recognizer->GetState(), RECSTATE_RESULTREADY);
  driver.recognizer->FetchResult();
  EXPECT_EQ(driver.Push(0), "ended 3");
}

// A stream of utterances with all that hosts change between them. Each must sound as it does to a
// recogniser that is made for it and has heard nothing before.
TEST(RecognizerTest, HearsEachUtteranceAsIfItWereItsFirst) {
  const auto say = [](Driver& d, int nbrFrames) {
    d.recognizer->Start();
    return d.Push(nbrFrames);
  };
  struct Row {
    const char* name;
    std::function<void(Driver&)> change;  // stays for the rows that follow
    std::function<std::string(Driver&)> listen;
    const char* expected;
  };
  const auto nothing = [](Driver&) {};
  // Three frames and the end of speech. Used again after each special row, because its plain trace
  // would show what the row before has left behind.
  const auto plain = [say](Driver& d) {
    std::string trace = say(d, 3);
    d.recognizer->Notify(Notice::EndOfSpeech, 3);
    return trace + d.Push(0);
  };
  // Copies id and value into the function, which runs long after setParam has returned.
  const auto setParam = [](ParamId id, ParamValue value) {
    return [=](Driver& d) { d.recognizer->Config().SetParam(id, value); };
  };
  const Row rows[] = {
      {"two grammars", nothing, plain,
       "searched@30 searched@30 result@30 a[0,30) result@30 b[0,30) - end of speech"},
      {"later in the stream", nothing,
       [&](Driver& d) {
         d.recognizer->Start();
         // The same utterance as in the first row, with 1000 ms added to the times.
         d.recognizer->SetFrameOffset(100);
         std::string trace = d.Push(3);
         d.recognizer->Notify(Notice::EndOfSpeech, 102);
         return trace + d.Push(0);
       },
       "searched@1030 searched@1030 result@1030 a[1000,1030) result@1030 b[1000,1030) - end of "
       "speech"},
      {"one of them is gone", [](Driver& d) { d.recognizer->RemoveCtx(*d.contexts[1]); }, plain,
       "searched@30 result@30 a[0,30) - end of speech"},
      {"stopped while it waits for speech", nothing,
       [](Driver& d) {
         d.recognizer->Start();
         d.recognizer->PassParam(kWaitForConfirmedSpeech, 1);
         d.recognizer->PassParam(kBehindSplitter, 1);
         std::string trace = d.Push(2);
         d.recognizer->ReportEvent(Observation::SpeechConfirmed, 9, 9);
         // Leaves a confirmation and a silence behind that both lie ahead of the two frames
         // pushed. The next row waits for speech again and would trip over either.
         d.recognizer->ReportEvent(Observation::TrailingSilence, 2, 30 | 30 << 16);
         d.recognizer->Stop();
         return trace;
       },
       ""},
      {"waits in vain", nothing,
       [](Driver& d) {
         d.recognizer->Start();
         // Nothing confirms the speech, so the result is empty, from 120 to 120, although twelve
         // frames were searched.
         d.recognizer->PassParam(kWaitForConfirmedSpeech, 1);
         std::string trace = d.Push(12);
         d.recognizer->Notify(Notice::Ended, 0);
         return trace + d.Push(0);
       },
       "searched@120 result@120 a[120,120) - end of audio"},
      {"after that", nothing, plain, "searched@30 result@30 a[0,30) - end of speech"},
      {"nobody speaks", nothing,
       [&](Driver& d) {
         std::string trace = say(d, 2);
         d.recognizer->Notify(Notice::NoSpeech, 0);
         return trace + d.Push(0);
       },
       "searched@20 result@20 a[0,20)/1 - time is up"},
      {"somebody speaks for too long", nothing,
       [&](Driver& d) {
         std::string trace = say(d, 2);
         d.recognizer->Notify(Notice::LongestSpeech, 0);
         return trace + d.Push(0);
       },
       "searched@20 result@20 a[0,20)/3 - time is up"},
      {"somebody does", nothing, plain, "searched@30 result@30 a[0,30) - end of speech"},
      {"silence ends it",
       [](Driver& d) { d.contexts[0]->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, 100); },
       [&](Driver& d) {
         std::string trace = say(d, 5);
         // The limit is now 100 ms. Silence from frame 4 on with ten frames reaches to 140 ms, and
         // the search ends at 90 ms, long before the 20 frames of the push are used up.
         d.recognizer->ReportEvent(Observation::TrailingSilence, 4, 10 | 10 << 16);
         return trace + d.Push(20);
       },
       "silence@140 searched@90 result@90 a[0,90) over@90 - end of speech"},
      {"stopped before a silence that was announced", nothing,
       [&](Driver& d) {
         std::string trace = say(d, 2);
         // Stop comes after two frames, before frame 5 at which the silence would begin. The next
         // row goes through twelve frames and must not end early because of it.
         d.recognizer->ReportEvent(Observation::TrailingSilence, 5, 20 | 20 << 16);
         d.recognizer->Stop();
         return trace;
       },
       ""},
      {"it never came", nothing,
       [&](Driver& d) {
         std::string trace = say(d, 12);
         d.recognizer->Notify(Notice::Ended, 0);
         return trace + d.Push(0);
       },
       "searched@120 result@120 a[0,120) - end of audio"},
      {"silence between utterances", setParam(REC_PARAM_AUTORESTART, 1),
       [&](Driver& d) {
         std::string trace = say(d, 5);
         // Ends the first utterance at 90 ms, where the second begins. That one takes the other 16
         // of the 25 frames, up to 250, and the old silence doesn't end it.
         d.recognizer->ReportEvent(Observation::TrailingSilence, 4, 10 | 10 << 16);
         trace += d.Push(20);
         d.recognizer->Notify(Notice::Ended, 0);
         return trace + d.Push(0);
       },
       "silence@140 searched@90 result+restarting@90 a[0,90) again@90 searched@250 result@250 "
       "a[90,250) - end of audio"},
      {"no silence", setParam(REC_PARAM_AUTORESTART, 0), plain,
       "searched@30 result@30 a[0,30) - end of speech"},
      {"withdrawn speech", nothing,
       [&](Driver& d) {
         std::string trace = say(d, 4);
         // The four frames before are given up, so the result begins at 40 ms, not at 0.
         d.recognizer->Notify(Notice::Withdrawn, 0);
         trace += d.Push(2);
         d.recognizer->Notify(Notice::Ended, 0);
         return trace + d.Push(0);
       },
       "searched@60 result@60 a[40,60) - end of audio"},
      {"the grammar knows its end",
       [](Driver& d) { d.searches.scripts[d.contexts[0].get()].second.finishesAt = 3; },
       [&](Driver& d) { return say(d, 9); },
       "decoded@30 searched@30 result@30 a[0,30) over@30 - end of speech"},
      {"one utterance behind the other", setParam(REC_PARAM_AUTORESTART, 1),
       [&](Driver& d) {
         std::string trace = say(d, 7);
         d.recognizer->Notify(Notice::Ended, 0);
         return trace + d.Push(0);
       },
       "decoded@30 searched@30 result+restarting@30 a[0,30) again@30 decoded@60 searched@60 "
       "result+restarting@60 a[30,60) again@60 searched@70 result@70 a[60,70) - end of audio"},
      {"speech is withdrawn that had an answer", nothing,
       [&](Driver& d) {
         std::string trace = say(d, 5);
         d.recognizer->Notify(Notice::Withdrawn, 0);
         // Allowed here although frames have been pushed, because the withdrawal begins the speech
         // anew. Frame 50 begins at 500 ms, so the grammar is through at 530, and the fourth frame
         // lies behind that.
         d.recognizer->SetFrameOffset(50);  // other speech begins there
         trace += d.Push(4);
         d.recognizer->Notify(Notice::Ended, 0);
         return trace + d.Push(0);
       },
       "decoded@30 searched@30 result+restarting@30 a[0,30) again@30 decoded@530 searched@530 "
       "result+restarting@530 a[500,530) again@530 searched@540 result@540 a[530,540) - end of "
       "audio"},
      {"one is enough", setParam(REC_PARAM_AUTORESTART, 0), [&](Driver& d) { return say(d, 9); },
       "decoded@30 searched@30 result@30 a[0,30) over@30 - end of speech"},
      {"speech is withdrawn whose end wasn't told yet", nothing,
       [&](Driver& d) {
         std::string trace = say(d, 2);
         // A single push, not drained: the grammar has finished and the first event is out, but
         // the result isn't. After the withdrawal "searched@30" still follows, the result doesn't,
         // and the new speech begins at 30.
         trace += d.Describe(d.recognizer->PushData(std::vector<std::byte>(d.frameBytes)).event);
         d.recognizer->Notify(Notice::Withdrawn, 0);
         trace += " " + d.Push(0);
         trace += d.Push(2);
         d.recognizer->Notify(Notice::Ended, 0);
         return trace + d.Push(0);
       },
       "decoded@30 searched@30 searched@50 result@50 a[30,50) - end of audio"},
      {"longer frames",
       [](Driver& d) {
         AudioType type;
         // 20 ms at 8000 samples a second are 160 samples, or 320 bytes. The grammar still needs
         // three frames, which now end at 60 ms.
         type.SetPCM16(8000, 20);
         d.recognizer->SetAudioType(type);
         d.frameBytes = 320;
       },
       [&](Driver& d) { return say(d, 9); },
       "decoded@60 searched@60 result@60 a[0,60) over@60 - end of speech"},
      {"a second search, and the model learns", [](Driver& d) { d.searches.hasSecondPass = true; },
       [&](Driver& d) { return say(d, 9); },
       "decoded@60 over@60 plugins@60 searched@60 searched@60 result@60 2nd[0,60) searched@60 - "
       "end of speech"},
      {"the time is up for the source",
       [](Driver& d) { d.searches.scripts[d.contexts[0].get()].second.finishesAt = kNoFrame; },
       [&](Driver& d) {
         std::string trace = say(d, 2);
         // Gives /2 in the result. The row after it must not show that any more.
         d.recognizer->Notify(Notice::SourceTimeout, 0);
         return trace + d.Push(0);
       },
       "plugins@40 searched@40 searched@40 result@40 2nd[0,40)/2 searched@40 - time is up"},
      {"and not any more", nothing, plain,
       "plugins@60 searched@60 searched@60 result@60 2nd[0,60) searched@60 - end of speech"},
      {"somebody takes the results", [](Driver& d) { d.recognizer->SetResultConsumer(d.consumer); },
       [&](Driver& d) {
         const std::string trace = plain(d);
         // Puts the log of the consumer behind the trace and clears it, so that the next row
         // starts with an empty one.
         return trace + " | " + std::exchange(d.consumer.log, "");
       },
       "plugins@60 searched@60 searched@60 result@60 2nd[0,60) searched@60 - end of speech | begin "
       "2nd end "},
      {"and hears that nobody spoke", nothing,
       [&](Driver& d) {
         std::string trace = say(d, 2);
         d.recognizer->Notify(Notice::NoSpeech, 0);
         trace += d.Push(0);
         return trace + " | " + std::exchange(d.consumer.log, "");
       },
       "plugins@40 searched@40 searched@40 result@40 2nd[0,40)/1 searched@40 - time is up | begin "
       "2nd/1 end "},
      {"one of two grammars is enough",
       [](Driver& d) {
         d.recognizer->ReleaseResultConsumer();
         // Returns the grammar removed in an early row, now behind a. Its script ends at three
         // frames, while a has no end of its own, so b answers and a is dropped.
         d.recognizer->AddCtx(d.contexts[1]);
         d.recognizer->Config().SetParam(REC_PARAM_FIRSTRESULT_ACTION, kOthersAreDropped);
         d.searches.hasSecondPass = false;
         d.searches.scripts[d.contexts[1].get()].second.finishesAt = 3;
       },
       [&](Driver& d) { return say(d, 9); },
       "decoded@60 searched@60 result@60 b[0,60) over@60 - end of speech"},
      {"both count", setParam(REC_PARAM_FIRSTRESULT_ACTION, kOthersGoOn), plain,
       "decoded@60 searched@60 result@60 b[0,60) searched@60 result@60 a[0,60) - end of speech"},
  };
  const auto make = [] {
    auto driver = std::make_unique<Driver>(Driver::Scripts{{"a", {}}, {"b", {}}});
    driver->usesNames = true;
    return driver;
  };
  // This one lives through all rows, with whatever each has left in it.
  const auto stream = make();
  for (std::size_t i = 0; i < std::size(rows); ++i) {
    SCOPED_TRACE(rows[i].name);
    const auto fresh = make();
    // Repeats the changes up to this row but none of the listening, so `fresh` has the same
    // settings and has heard nothing.
    for (std::size_t k = 0; k <= i; ++k) rows[k].change(*fresh);
    rows[i].change(*stream);
    EXPECT_EQ(rows[i].listen(*stream), rows[i].expected);
    EXPECT_EQ(rows[i].listen(*fresh), rows[i].expected);
    // The calls to the searches must agree too. A difference there can lie hidden behind equal
    // traces.
    EXPECT_EQ(stream->searches.TakeLog(), fresh->searches.TakeLog());
  }
}

// A host may go on when its logger fails, say on a full disk. What was found before that comes with
// the next result of the utterance, or never.
TEST(RecognizerTest, LeavesNoResultForTheNextUtteranceWhenTheLoggerFails) {
  struct FailingLogger final : EventLogger {
    int nbrResults = 0;
    void Log(std::string_view) override {}
    void LogEvent(std::string_view, EventId, EventId id, std::span<const std::uint64_t>) override {
      // Fails at the second result of the third frame: a has been reported by then and b is being
      // reported. Later results pass, as the number is 2 just once.
      if (id == RECEVENT_RESULTTIMES && ++nbrResults == 2) throw DataError("disk full");
    }
  } logger;
  struct Case {
    ParamValue restarts;
    // At 3 all grammars finish in the frame that fails; at 5 c is still at work and gives the
    // utterance another result.
    std::uint32_t lastResultAt;
    const char* heard;
  };
  for (const Case& c : {Case{0, 3, ""}, {1, 3, ""}, {0, 5, "ac"}}) {
    Driver driver(Driver::Scripts{
        {"a", {.finishesAt = 3}}, {"b", {.finishesAt = 3}}, {"c", {.finishesAt = c.lastResultAt}}});
    driver.recognizer->Config().SetParam(REC_PARAM_AUTORESTART, c.restarts);
    driver.recognizer->SetLogger(&logger);
    std::string heard;
    driver.onResult = [&](NBestResult& result) { heard += *result.FetchHypothesisText(0); };
    // The logger is shared by the cases, so it has to be armed again for each.
    logger.nbrResults = 0;
    driver.recognizer->Start();
    EXPECT_THROW(driver.Push(3), DataError);
    // Goes on as if nothing had happened. With no search left there is nothing more to hear.
    driver.Push(0);
    // Two more frames make five, so c finishes. Its result brings along that of a, which was found
    // before the failure: "ac".
    if (c.lastResultAt != 3) driver.Push(2);
    EXPECT_EQ(std::exchange(heard, ""), c.heard);
    // With the automatic restart the next utterance has already begun by itself.
    if (c.restarts == 0) driver.recognizer->Start();
    driver.Push(static_cast<int>(c.lastResultAt));
    // A result kept from the utterance before would be heard here as an extra letter.
    EXPECT_EQ(heard, "abc");
  }
}

TEST(RecognizerTest, TellsAllThatIsKnownWhenAskedOnceTheResultIsReady) {
  Driver driver(Driver::Scripts{{"a", {.finishesAt = 3}}});
  driver.stopsIn = RECSTATE_RESULTREADY;
  driver.recognizer->Start();
  driver.Push(3);
  // Set when the result is ready and Push has already fetched it once. The next fetch must still
  // heed it, so the flag can't be settled when the result is made.
  driver.recognizer->Config().SetParam(REC_PRIVPARAM_MARKRESULTS, 1);
  EXPECT_TRUE(driver.recognizer->FetchResult()->As<NBestResult>()->GetLoggedFlag());
}

// Outside RECSTATE_RESULTREADY FetchResult throws StateError, which counts as no result. Other
// exceptions pass through and fail the test.
bool GetsResult(Recognizer& recognizer) {
  try {
    return recognizer.FetchResult() != nullptr;
  } catch (const StateError&) {
    return false;
  }
}

// Whatever fails in a search, at whichever call: the next utterance knows nothing of it.
TEST(RecognizerTest, RecoversFromFailures) {
  const auto say = [](Driver& driver) {
    driver.recognizer->Start();
    std::string trace = driver.Push(4);
    driver.recognizer->Notify(Notice::Ended, 0);
    return trace + driver.Push(0) + " " + driver.searches.TakeLog();
  };
  std::string expected;
  // Ends when an utterance gets through without a failure, which means that the failing call lies
  // behind the last one it makes.
  for (std::uint32_t run = 0;; ++run) {
    // Each call fails in two runs, one for each way the host behaves afterwards.
    const std::uint32_t call = run / 2;
    Driver driver(Driver::Scripts{{"a", {.finishesAt = 3}}, {"b", {}}});
    driver.searches.hasSecondPass = true;
    // Taken from the same driver before it is told to fail, so the utterance that follows the
    // failure can be compared with an undisturbed one.
    if (call == 0) expected = say(driver);
    // The first utterance has used up numbers. Counting starts again so that failsAtCall refers to
    // the calls of the next one.
    driver.searches.nbrCalls = 0;
    driver.searches.failsAtCall = call;
    try {
      EXPECT_EQ(say(driver), expected);
      // Guards against a loop that ends too soon because hardly any calls were counted.
      EXPECT_GT(call, 20u);
      break;
    } catch (const DataError&) {
    }
    SCOPED_TRACE(call);
    // A host may look for a result, or go on as if nothing had happened.
    const bool hasResult = driver.recognizer->GetState() == RECSTATE_RESULTREADY;
    // State and FetchResult must agree after a failure: a result can be fetched exactly when the
    // state says so.
    EXPECT_EQ(hasResult, GetsResult(*driver.recognizer));
    const bool goesOn = run % 2 == 0 && driver.recognizer->GetState() == RECSTATE_RUNNING;
    if (goesOn) driver.recognizer->PushData({});
    driver.recognizer->Stop();
    EXPECT_EQ(driver.recognizer->GetState(), RECSTATE_READY);
    const std::string calls = driver.searches.TakeLog();
    // A name that doesn't occur gives -1, so a search that was never started passes the
    // comparisons below.
    const auto findLast = [&](const char* what) { return static_cast<int>(calls.rfind(what)); };
    // The last release has to come behind the last start, wherever the failure struck.
    EXPECT_GE(findLast("a.Release"), findLast("a.Start")) << "its grammar would stay locked";
    EXPECT_GE(findLast("b.Release"), findLast("b.Start"));
    ASSERT_EQ(say(driver), expected);
  }
}

// A host with one thread may call the recogniser from inside any function that this one calls. It
// can always stop it, and change it then, unless searches are at work. It may also leave from there
// with an exception.
TEST(RecognizerTest, ServesHostsFromInsideTheirFunctions) {
  const auto say = [](Driver& driver) {
    driver.recognizer->Start();
    std::string trace = driver.Push(4);
    // The recogniser was stopped from inside a call and is ready again, where Notify would be
    // refused with a StateError.
    if (!trace.ends_with("ended 4")) {
      driver.recognizer->Notify(Notice::Ended, 0);
      trace += driver.Push(0);
    }
    return trace + " " + std::exchange(driver.consumer.log, std::string());
  };
  struct Left {};
  int nbrCalls = 0, actsAt = 0;
  bool hasActed = true;
  // Each round acts one call later than the one before, until an utterance has no call with that
  // number.
  while (hasActed) {
    ++actsAt;
    // Three hosts: one that just tries what is forbidden, one that also stops the recogniser, and
    // one that stops it and leaves with an exception.
    for (const auto& [stops, leaves] : {std::pair(false, false), {true, false}, {true, true}}) {
      SCOPED_TRACE(std::to_string(actsAt) + (stops ? " stops" : "") + (leaves ? " leaves" : ""));
      Driver driver(Driver::Scripts{{"a", {.finishesAt = 3}}, {"b", {}}});
      Recognizer& recognizer = *driver.recognizer;
      driver.searches.hasSecondPass = true;
      recognizer.SetResultConsumer(driver.consumer);
      const std::string expected = say(driver);
      // Does its work in the call with the number actsAt and returns at once from the others.
      // canChange says whether contexts may be exchanged from there after a Stop.
      const auto act = [&](bool canChange) {
        if (++nbrCalls != actsAt) return;
        if (stops) recognizer.Stop();
        // A push inside a push is refused, whether or not the recogniser was stopped first.
        EXPECT_THROW(recognizer.PushData({}), StateError);
        if (stops && canChange) {
          recognizer.RemoveCtx(*driver.contexts[1]);
          recognizer.AddCtx(driver.contexts[1]);
        } else {
          // Also holds after a Stop if searches are at work or BeginResults is running: the change
          // has to wait until the call has returned.
          EXPECT_THROW(recognizer.RemoveCtx(*driver.contexts[1]), StateError);
          EXPECT_THROW(recognizer.Start(), StateError);
          EXPECT_THROW(recognizer.Close(), StateError);
        }
        if (leaves) throw Left();
      };
      // The hooks are set after the expected utterance was heard, so its calls don't count.
      nbrCalls = 0;
      driver.searches.onCall = driver.consumer.onBegin = [&] { act(false); };
      driver.consumer.onCall = [&] { act(true); };
      std::string heard;
      bool hasLeft = false;
      try {
        heard = say(driver);
      } catch (const Left&) {
        hasLeft = true;
      }
      // Tells whether the call was reached. Putting actsAt into the counter makes the next call
      // actsAt + 1, so the second utterance below runs undisturbed.
      hasActed = std::exchange(nbrCalls, actsAt) >= actsAt;
      if (hasLeft) {
        EXPECT_EQ(recognizer.GetState(), RECSTATE_READY) << "its model would stay in use";
        // The exception went past the place in `say` that empties the log, so the words of the
        // broken utterance would turn up in the next one.
        driver.consumer.log.clear();
      } else if (stops && hasActed) {
        // The trace ends with code 4, and the log of the consumer follows it, from "begin" to
        // "stop". Nothing may come after the stop.
        EXPECT_TRUE(heard.find("ended 4 begin") != heard.npos && heard.ends_with("stop ")) << heard;
      } else {
        EXPECT_EQ(heard, expected);
      }
      ASSERT_EQ(say(driver), expected);
      recognizer.ReleaseResultConsumer();
    }
  }
  // Makes sure that the hooks were really called, and often enough to cover the utterance.
  EXPECT_GT(actsAt, 50);
}

}  // namespace
}  // namespace tessal
