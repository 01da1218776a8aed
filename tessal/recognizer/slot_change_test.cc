// Hosts that fill the slots of a grammar while it is searched.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory_resource>
#include <string>
#include <vector>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/context/fst_context.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/platform/error.h"
#include "tessal/search/all_contexts.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/matcher_host.h"
#include "tessal/testing/spoken_phones.h"

namespace tessal {
namespace {

// Changes what stands in the slot of "lo <town>" at chosen moments of a recognition and checks the
// text that is heard. The constructor stores the grammar, loads it and leaves it on one
// recogniser, which the utterances of a test share. Hear passes the number of each call to a
// function of the test, which may call Fill right there, in the middle of a search. A change can
// thus act on the running utterance, on the next one, or be refused with a StateError.
class SlotChangeTest : public ::testing::Test, protected testing::SpokenPhones {
 protected:
  SlotChangeTest() {
    AddAnySpeech();
    stored_ = testing::StoreGrammar(MakeGrammar(), testing::Form::Compiled);
    grammar_ = MakeCtxFactory().Create(
        BlockStreamReader(OpenMemoryReader(stored_, kMemory), kMemory), model_);
    recognizer_.AddCtx(grammar_);
    recognizer_.Open();
    recognizer_.SetAudioType(type_);
  }

  // "lo <town>"
  testing::GrammarData MakeGrammar() const {
    constexpr std::uint32_t kInner = fst::FSTFlagStateIsTagged;
    constexpr fst::Label kTown = 0x40000001;
    testing::GrammarData data(model_, ".aeklnost");
    data.fst.AddState(0, kInner);
    data.fst.AddState(1, kInner | fst::FSTFlagStateLabelsSlot);
    data.fst.AddState(2, kInner | fst::FSTFlagStateIsFinal);
    data.fst.SetInitialState(0);
    data.AddWord("");
    data.AddWordArc(0, data.AddWord("lo"), 1);
    // The slot is this arc from state 1 to state 2. The entry below names the same two states and
    // the same label, so the three have to be changed together.
    data.fst.AddArc(1, {2, fst::kLabelNoInput, kTown, 0});
    data.extInfo->AddSlot(kTown, "town", std::vector<ExtInfo::SlotEntry>{{1, 2, 0}});
    return data;
  }
  Ref<SimpleFstContext> MakeWords(const std::vector<std::string>& words) const {
    authoring::GrammarSpec spec{.words = {}, .phrases = words};
    // Words are pronounced as they are spelled: the text serves as its own transcription.
    for (const std::string& word : words) spec.words.push_back({word, {word}});
    return authoring::MakeGrammar(model_, spec);
  }
  void Fill(const Ref<ICtx>& guest) {
    grammar_->QueryInterface<ICtxHostSlots>()->AddGuest("town", guest, false);
  }
  // What is heard of "lo kelo". `onCall` gets the number of each call.
  template <class OnCall>
  std::string Hear(OnCall onCall) {
    std::size_t call = 0;
    const Ref<NBestResult> result =
        Recognise(recognizer_, said_, [] {}, [](NBestResult&) {}, [&] { onCall(call++); });
    // A null result and one without hypotheses both count as "nothing"; a hypothesis that lacks
    // its text is told apart from them.
    const bool isHeard = result && result->GetNbrHypotheses() != 0;
    return isHeard ? result->FetchHypothesisText(0).value_or("no texts") : "nothing";
  }

  static inline MemoryResource* const kMemory = std::pmr::new_delete_resource();
  const Frames said_ = Say("##lloo##kkeelloo####");
  std::vector<std::byte> stored_;
  Ref<ICtx> grammar_;
  Recognizer recognizer_{searches_};
};

// Between the two searches of an utterance, too: only behind them the words get their texts.
TEST_F(SlotChangeTest, ResultsHaveTheWordsThatWereHeard) {
  const Ref<ICtx> towns = MakeWords({"kelo", "oslo"});
  const Ref<ICtx> others = MakeWords({"neta", "salat"});
  // A first guess, just large enough to let the loop begin. The calls that are counted below raise
  // it, so that the change is tried at the last frame and at every call behind it.
  std::size_t nbrCalls = said_.size() + 1;
  for (std::size_t changedAt = said_.size() - 1; changedAt < nbrCalls; ++changedAt) {
    Fill(towns);
    const std::string heard = Hear([&](std::size_t call) {
      nbrCalls = std::max(nbrCalls, call + 1);
      if (call != changedAt) return;
      try {
        // The grammar may take the change or refuse it. Either will do here, as long as the words
        // that were heard keep their texts.
        Fill(others);
      } catch (const StateError&) {
      }
    });
    ASSERT_EQ(heard, "lo kelo") << changedAt;
  }
  // If there were no calls in the second search, the loop would end early and the test would pass
  // without having tried anything there.
  EXPECT_GT(nbrCalls, 2 * said_.size()) << "a call for each frame of the second search";
  EXPECT_NO_THROW(Fill(others));
}

// How a grammar is searched is decided at the start. A matcher that comes later is heard as it is,
// and its host asked the next time.
TEST_F(SlotChangeTest, MatchersMayComeAndGo) {
  const Ref<ICtx> towns = MakeWords({"kelo", "oslo"});
  const Ref<ICtx> matcher = testing::MakeMatcher(*MakeWords({"kelo", "oslo"}), model_);
  testing::MatcherHost host;
  // The capital letter shows where a text comes from: "Kelo" is the host's answer, "kelo" the word
  // of the matcher or of the plain grammar.
  host.matches = {{{"Oslo", {"oslo"}}}, {{"Kelo", {"kelo"}}}};
  host.Serve(*matcher);
  for (const ParamValue isSinglePass : {0u, 1u}) {
    SCOPED_TRACE(isSinglePass);
    grammar_->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
    const auto fillAtFirst = [&](const Ref<ICtx>& guest) {
      return [&](std::size_t call) {
        if (call == 0) Fill(guest);
      };
    };
    Fill(towns);
    EXPECT_EQ(Hear(fillAtFirst(matcher)), "lo kelo");
    // The matcher has been in the slot since the last utterance, so this one starts with it. With
    // two searches the host gives the text, with a single one the matcher's own word stays.
    EXPECT_EQ(Hear([](std::size_t) {}), isSinglePass != 0 ? "lo kelo" : "lo Kelo");
    // The reverse change: the search starts with the matcher and finds plain towns in the slot
    // from the first call on.
    EXPECT_EQ(Hear(fillAtFirst(towns)), "lo kelo");
  }
}

}  // namespace
}  // namespace tessal
