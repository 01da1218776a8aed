// All layers together, over a small grammar that has everything. It is searched as a stored network,
// in memory or on demand, and as one that is compiled on the way.
#include "tessal/context/layered_fst_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>
#include <functional>
#include <map>
#include <memory_resource>
#include <numeric>

#include "tessal/authoring/model_builder.h"
#include "tessal/context/layers/fields.h"
#include "tessal/context/layers/fst_cache.h"
#include "tessal/context/layers/fst_update.h"
#include "tessal/context/layers/guest_merge.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/context/layers/rules.h"
#include "tessal/context/layers/slot_archive.h"
#include "tessal/context/simple_fst_context.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/fst_workloads.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/line_log.h"
#include "tessal/testing/phrases.h"

namespace tessal {
namespace {

using namespace testing;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Readers, writers and string pools of these tests draw on this. It forwards to the global
// operator new and delete and owns nothing, so any object may outlive any other as far as memory
// is concerned.
MemoryResource* const kMemory = std::pmr::new_delete_resource();

Ref<RandomReader> OpenBytes(std::span<const std::byte> bytes) {
  return OpenMemoryReader(bytes, kMemory);
}

// "rome", behind a tag with a large label.
GrammarData GrammarWithOneWord() {
  // State 0 leads over the tag to state 2, and "rome" leads from there to the final state 1, which
  // reads as "<tag>=0:1 rome=0:7". "?" is added first and so takes number 0, which makes "rome"
  // number 1. SavedGrammarsKeepTheirIdMaps writes its tables by hand and relies on that.
  GrammarData data;
  data.AddWord("?");
  data.fst.AddState(1, fst::FSTFlagStateIsFinal);
  data.AddEpsilon(0, 2, 0x4FFFFFFF);
  data.AddWordArc(2, data.AddWord("rome", 7), 1);
  data.fst.SetInitialState(0);
  data.extInfo->AddTag(0x4FFFFFFF, "tag", {0, 1});
  return data;
}

class LayersTest : public ::testing::TestWithParam<Form> {
 protected:
  // The stored bytes are a temporary here, so this picks the overload below that keeps them.
  // Grammars made this way may be searched until the test ends.
  Ref<LayeredFstContext> Make(GrammarData data) {
    return LoadGrammar(StoreGrammar(std::move(data), GetParam(), "grammar"));
  }
  // Takes bytes that the caller owns and has to hold for as long as the grammar is used. A vector
  // that has a name ends up here, too, since it doesn't bind to the other overload.
  Ref<LayeredFstContext> LoadGrammar(std::span<const std::byte> stored) {
    return testing::LoadGrammar(stored);
  }
  // What is read on demand must stay.
  Ref<LayeredFstContext> LoadGrammar(std::vector<std::byte>&& stored) {
    // The vector is moved into the deque first and the grammar is opened on the stored copy, never
    // on the argument.
    return testing::LoadGrammar(kept_.emplace_back(std::move(stored)));
  }

 private:
  // A deque, because adding to its end leaves references to earlier elements valid. A vector would
  // move its elements as it grows. As a member it also outlives the grammars that the test body
  // holds in local variables.
  std::deque<std::vector<std::byte>> kept_;
};
// The same tests run once for each stored form. The names have to differ from each other, as gtest
// refuses duplicates, and Packed shows up as "OnDemand".
INSTANTIATE_TEST_SUITE_P(, LayersTest, ::testing::Values(Form::Compiled, Form::Words, Form::Packed),
                         [](const auto& param) {
                           return param.param == Form::Words      ? "Words"
                                  : param.param == Form::Compiled ? "Compiled"
                                                                  : "OnDemand";
                         });

// Walks through all ranges of fields from start to stop and compares the host with a model that
// filters the same tuples. After the loops come the calls that are refused, and these must leave
// the form as it was.
TEST_P(LayersTest, FieldsCutAndFilterTheForm) {
  fst::TestRandom random(3);
  Expected all;
  all.tuples = RandomTuples(random);
  const auto host = Make(FullGrammar(all.tuples));
  auto& fields = *host->QueryInterface<ICtxFieldActivation>();
  const std::string names[] = {"F0", "F1", "F2", "F3"};
  // Without any active field the whole form has to be there. If this fails, none of the
  // comparisons below mean anything, so it ends the test.
  ASSERT_EQ(TextsOf(*host), all.Phrases());
  for (std::uint32_t start = 0; start < kFields; ++start) {
    for (std::uint32_t stop = start; stop < kFields; ++stop) {
      SCOPED_TRACE(names[start] + names[stop]);
      Expected expected = all;
      expected.start = start;
      expected.stop = stop;
      // Behind the first field the phrases begin in the middle of the form, without what leads up
      // to it.
      expected.startsInside = start > 0;
      fields.ActivateField(names[start], names[stop], FieldStatus::Open);
      EXPECT_EQ(TextsOf(*host), expected.Phrases());
      // The second search may be served from states that the first one left behind, and has to
      // find the same.
      EXPECT_EQ(TextsOf(*host), expected.Phrases());
      fields.ResetFields();

      // Behind the field before, or within the field itself, from what the host knows.
      for (const std::uint32_t from : {start - 1, start}) {
        // For start 0 the value start - 1 wraps around to 0xFFFFFFFF and is skipped here. So is
        // the last field as a source. Start 0 is thus tried from field 0 only, start 2 from fields
        // 1 and 2, and start 3 from field 2 only.
        if (from >= kFields - 1) continue;
        const auto pick = [&] {
          // The value comes from a tuple that exists, so at least one phrase is left after
          // filtering. Two picks may well give the same value, and then the same id is activated
          // twice.
          return (*std::next(all.tuples.begin(), random() % all.tuples.size()))[from];
        };
        const std::uint32_t value = pick();
        const std::uint32_t other = pick();
        // A user id is ten times the number of the field plus the value, so value 1 of field 2 has
        // id 21. No two fields share an id that way, as values stay below 10.
        const CtxUserId ids[] = {{0, 10 * from + value}, {0, 10 * from + other}};
        // Captures by copy, since the model keeps this function beyond the variables of this
        // round.
        expected.isKnown = [=](const Tuple& tuple) {
          return tuple[from] == value || tuple[from] == other;
        };
        fields.ActivateField(names[start], names[stop], FieldStatus::KnownIds);
        // No value means that all ids are fine. Otherwise the result is the index of the first one
        // that isn't, as further below.
        EXPECT_EQ(fields.CheckUserIds(names[start], names[from], ids), std::nullopt);
        // In two steps, as a host does that learns more.
        fields.ActivateFieldFrom(names[start], names[from], {ids, 1});
        // The second call adds to the first: tuples with either value are expected, not only those
        // with the last one.
        fields.ActivateFieldFrom(names[start], names[from], {ids + 1, 1});
        EXPECT_EQ(TextsOf(*host), expected.Phrases()) << from << value << other;
        EXPECT_EQ(TextsOf(*host), expected.Phrases());
        fields.ResetFields();
        // A host that knows no ids takes all of them.
        expected.isKnown = [](const Tuple&) { return true; };
        fields.ActivateField(names[start], names[stop], FieldStatus::KnownIds);
        fields.ActivateFieldFrom(names[start], names[from], {});
        EXPECT_EQ(TextsOf(*host), expected.Phrases()) << from;
        fields.ResetFields();
      }
      // A reset has to undo ranges and ids alike. Otherwise the next round would start from a form
      // that is already cut.
      ASSERT_EQ(TextsOf(*host), all.Phrases());
    }
  }
  // Half of these are known, in spite of the name: the first id is taken from a tuple, and only 99
  // belongs to no value. The check therefore answers 1, the index of 99.
  const CtxUserId unknown[] = {{0, 10 + (*all.tuples.begin())[1]}, {0, 99}};
  EXPECT_EQ(fields.CheckUserIds("F2", "F1", unknown), 1u);
  EXPECT_THROW(fields.CheckUserIds("F2", "F9", unknown), ArgError);
  EXPECT_TRUE(fields.CanActivateFrom("F1", "F2", "F3"));
  // Ids may come from the field right before the start or from the start itself. F0 lies two
  // before F2, so what stands in F1 would remain open.
  EXPECT_FALSE(fields.CanActivateFrom("F0", "F2", "F3"));
  EXPECT_TRUE(fields.IsValidRange("F2", "F3"));
  EXPECT_FALSE(fields.IsValidRange("F3", "F2"));
  EXPECT_THROW(fields.CanActivateFrom("F9", "F2", "F3"), ArgError);
  EXPECT_THROW(fields.CanActivateFrom("F1", "F2", "F9"), ArgError);
  EXPECT_THROW(fields.IsValidRange("F9", "F3"), ArgError);
  EXPECT_THROW(fields.IsValidRange("F2", "F9"), ArgError);
  EXPECT_THAT(fields.FetchFieldNames(1), ElementsAre("F0", "F1", "F2", "F3"));
  EXPECT_THROW(fields.ActivateField("F9", {}, FieldStatus::Open), ArgError);
  EXPECT_THROW(fields.ActivateField("F1", "F9", FieldStatus::Open), ArgError);
  // Ids count only for a range that was activated before, and after the resets above there is
  // none.
  EXPECT_THROW(fields.ActivateFieldFrom("F1", "F0", unknown), ArgError);  // no status
  EXPECT_EQ(TextsOf(*host), all.Phrases());
  // One that is open is said whatever came before.
  fields.ActivateField("F2", {}, FieldStatus::Open);
  EXPECT_FALSE(fields.CanActivateFrom("F1", "F2", "F3"));
  // This id was accepted as long as no field was active. Now that F2 is open it is refused, and
  // index 0 says so.
  EXPECT_EQ(fields.CheckUserIds("F2", "F1", {unknown, 1}), 0u);
  EXPECT_THROW(fields.SetFieldStatus("F2", FieldStatus::KnownIds), ArgError);
  fields.ResetFields();
  // The range is F2 alone, so F3 lies outside of it, and ids from F0 would skip F1.
  fields.ActivateField("F2", "F2", FieldStatus::KnownIds);
  EXPECT_THROW(fields.SetFieldStatus("F3", FieldStatus::Open), ArgError) << "behind the last one";
  EXPECT_THROW(fields.ActivateFieldFrom("F2", "F0", {unknown, 1}), ArgError) << "F1 is missing";
}

// The form may go on in one state behind values that follow different ones.
TEST_P(LayersTest, FieldsKeepWhatEarlierCallsHaveOpened) {
  // The ids of F1 are 10, 11 and 12 here, one for each tuple. Values 10 and 11 follow different
  // values of F0, and it is their states that are joined below.
  GrammarData data = FullGrammar({{0, 0, 0, 0}, {1, 1, 1, 1}, {1, 2, 2, 2}});
  const auto stateBehind = [&](std::uint32_t userId) {
    // The id must live until GetStates returns, as it is passed by address as a span of one.
    const CtxUserId id{0, userId};
    return data.fieldInfo->GetStates(1, {&id, 1}).first[0];
  };
  // The states are looked up while the data is still at hand, since Make takes it over in the next
  // step.
  data.fieldInfo->Merge({{stateBehind(11), stateBehind(10)}});
  const auto form = Make(std::move(data));
  auto& fields = *form->QueryInterface<ICtxFieldActivation>();
  // Id 11 is left out on purpose, although the form goes on behind it in the same state as behind
  // 10.
  const CtxUserId ids[] = {{0, 10}, {0, 12}};
  // An empty name as the stop leaves the range open up to the end of the form. With "F1" it ends
  // within the field where it starts.
  for (const FieldInfo::Name stop : {FieldInfo::Name(), FieldInfo::Name("F1")}) {
    fields.ActivateField("F1", stop, FieldStatus::KnownIds);
    fields.ActivateFieldFrom("F1", "F1", ids);
    const Texts atOnce = TextsOf(*form);
    fields.ResetFields();
    fields.ActivateField("F1", stop, FieldStatus::KnownIds);
    // One id at a time must open the same phrases as all of them in one call. If a later call
    // closed or doubled what an earlier one had opened, the two sets would differ.
    for (const CtxUserId& id : ids) fields.ActivateFieldFrom("F1", "F1", {&id, 1});
    EXPECT_EQ(TextsOf(*form), atOnce);
    fields.ResetFields();
  }
  // After an update it has to be said anew, and all of it counts.
  const fst::StateId greet = form->BorrowExtInfo()->FindActivatable(kGreet)->states[0];
  const auto activate = [&] {
    fields.ActivateField("F1", {}, FieldStatus::KnownIds);
    fields.ActivateFieldFrom("F1", "F1", ids);
    return TextsOf(*form);
  };
  // The activation is still in force when the update comes. The state afterwards is ready and no
  // longer one with active fields, which shows that the update has dropped it.
  const Texts before = activate();
  const auto update = OneMoreWord(*form, greet, form->GetNbrStrings(), 500);
  form->QueryInterface<IPatchable>()->ApplyUpdate(OpenBytes(update), nullptr);
  EXPECT_EQ(form->GetState(), kCtxStateReady);
  // The new word hangs on the state of the greeting, which phrases that begin at F1 don't pass. So
  // the same phrases as before are expected, not one more.
  EXPECT_EQ(activate(), before);
}

// Each step changes the host and a plain model of it, and then both are compared. The model knows
// phrases only, while loads and open updates are counted beside it, since these decide on the
// state that the host reports and on what it refuses.
TEST_P(LayersTest, EverythingInRandomOrder) {
  for (std::uint32_t seed = 1; seed <= 12; ++seed) {
    SCOPED_TRACE(seed);
    fst::TestRandom random(seed);
    Expected expected;
    expected.tuples = RandomTuples(random);
    const auto host = Make(FullGrammar(expected.tuples));
    const fst::StateId greet = host->BorrowExtInfo()->FindActivatable(kGreet)->states[0];
    // Taken before the first update and used for all of them. Every update so gives its new word
    // the same number, and the model keeps just the word of the latest one.
    const std::uint32_t nbrWords = host->GetNbrStrings();
    std::vector<Ref<LayeredFstContext>> guests;
    std::vector<Texts> texts;
    for (int i = 0; i < 4; ++i) {
      guests.push_back(LoadGrammar(StoreGrammar(ListGrammar(random, "tag" + std::to_string(i)),
                                                i % 2 == 0 ? Form::Words : Form::Compiled)));
      // What a guest says is recorded while it stands alone. The model puts these texts where the
      // guest is added, and at the end they show that the guests were left unchanged.
      texts.push_back(TextsOf(*guests.back()));
    }
    auto& slots = *host->QueryInterface<ICtxHostSlots>();
    auto& rules = *host->QueryInterface<ICtxRuleActivation>();
    auto& merge = *host->QueryInterface<ICtxGuestMerge>();
    auto& fields = *host->QueryInterface<ICtxFieldActivation>();
    // Has words, but no grammar.
    WordStrings word = WordStrings::FlatList();
    word.Add("?");
    const auto empty = NewRef<SimpleFstContext>(LetterModel(), std::move(word));
    // Loads and updates both nest: each one begun needs its own end. The two counters say how many
    // are still open.
    std::uint32_t loads = 0;
    std::uint32_t updates = 0;
    bool hasActiveField = false;
    // Resets only the model. Whether the host is told as well is up to the caller, because an
    // update drops the fields by itself.
    const auto resetFields = [&] {
      expected.start = 0;
      expected.startsInside = hasActiveField = false;
      expected.isKnown = [](const Tuple&) { return true; };
    };
    for (int step = 0; step < 60; ++step) {
      // The same guest may get into both slots and into several groups at once, which nothing here
      // prevents.
      const std::uint32_t guest = random() % 4;
      const std::string slot = random() % 2 == 0 ? "name" : "town";
      switch (random() % 15) {
        case 0:
        case 1:
        case 2:
          // With false the slot stays open for others, so a guest that stands there already is
          // simply replaced. The model does the same by assignment.
          slots.AddGuest(slot, guests[guest], false);
          expected.slots[slot] = texts[guest];
          break;
        case 3:
          // The slot may be empty, and then nothing happens, neither in the host nor in the model.
          slots.RemoveGuest(slot);
          expected.slots.erase(slot);
          break;
        case 4:
          if (random() % 2 == 0) {
            rules.ActivateRule("greet");
          } else {
            // This call and its counterpart below reach "greet" but not "bye", whose state in the
            // model stays as it is.
            rules.ActivateAllRules();
          }
          expected.greet = true;
          break;
        case 5:
          if (random() % 2 == 0) {
            rules.DeactivateRule("greet");
          } else {
            rules.DeactivateAllRules();
          }
          expected.greet = false;
          break;
        case 6:
          expected.bye = !expected.bye;
          if (expected.bye) {
            rules.ActivateRule("bye");
          } else {
            rules.DeactivateRule("bye");
          }
          break;
        case 7: {
          const std::uint32_t group = random() % 3;
          merge.AddGuest(guests[guest], group);
          // Appended rather than replaced: a group holds any number of guests, even the same one
          // twice, and is emptied only as a whole.
          expected.merged.emplace_back(group, texts[guest]);
          break;
        }
        case 8: {
          const std::uint32_t group = random() % 3;
          merge.RemoveGroup(group);
          std::erase_if(expected.merged, [&](const auto& entry) { return entry.first == group; });
          break;
        }
        case 9: {
          // After an update, too, there is nothing to reset.
          if (hasActiveField || step % 2 == 0) fields.ResetFields();
          resetFields();
          if (random.Percent(20)) break;
          hasActiveField = true;
          expected.start = random() % kFields;
          expected.startsInside = expected.start > 0;
          const std::string start = "F" + std::to_string(expected.start);
          if (random.Percent(50)) {
            fields.ActivateField(start, {}, FieldStatus::Open);
            break;
          }
          // Within the field itself, or else behind the one before.
          const bool isWithin = expected.start == 0 || (expected.start < 3 && random.Percent(50));
          const std::uint32_t from = isWithin ? expected.start : expected.start - 1;
          // Taken from the first tuple, so that at least one phrase passes the filter.
          const std::uint32_t value = (*expected.tuples.begin())[from];
          const CtxUserId id{0, 10 * from + value};
          fields.ActivateField(start, {}, FieldStatus::KnownIds);
          fields.ActivateFieldFrom(start, "F" + std::to_string(from), {&id, 1});
          expected.isKnown = [=](const Tuple& tuple) { return tuple[from] == value; };
          break;
        }
        case 10:
          host->LoadOnRecognizer();
          ++loads;
          break;
        case 11:
          // Ends all loads at once, so that later steps meet a host that isn't loaded. With no
          // load open the loop does nothing.
          for (; loads != 0; --loads) host->UnloadFromRecognizer();
          break;
        case 12: {
          // Everything but the merged guests begins anew.
          const auto update = OneMoreWord(*host, greet, nbrWords, 500 + step);
          host->QueryInterface<IPatchable>()->ApplyUpdate(OpenBytes(update), nullptr);
          expected.update = "h=0:" + std::to_string(500 + step);
          expected.slots.clear();
          // Rules that were switched off are on again, "bye" included. Merged guests stay in the
          // model, since nothing is erased there.
          expected.greet = expected.bye = true;
          resetFields();
          break;
        }
        case 13:
          if (loads != 0) {
            // A loaded host refuses to begin an update. The other way round works: one with an
            // open update may be loaded, and then reports that it is loaded.
            EXPECT_THROW(host->BeginUpdate(), StateError);
          } else {
            host->BeginUpdate();
            ++updates;
          }
          break;
        default:
          // What is refused changes nothing.
          EXPECT_THROW(slots.AddGuest("name", host, false), ArgError);
          EXPECT_THROW(merge.AddGuest(host, 0), ArgError);
          EXPECT_THROW(merge.AddGuest(guests[0], 3), ArgError);
          EXPECT_THROW(slots.AddGuest("nowhere", guests[0], false), ArgError);
          EXPECT_THROW(rules.DeactivateRule("polite"), ArgError);
          EXPECT_THROW(slots.AddGuest(slot, empty, false), StateError);
          EXPECT_THROW(merge.AddGuest(empty, 1), StateError);
          {
            // As long as somebody holds the network, guests can't come or go and updates can't be
            // applied. The block ends the search before the commits below.
            const SearchFst searching = host->FetchSearchFst();
            EXPECT_THROW(slots.AddGuest(slot, guests[guest], false), StateError);
            // Only slots that are filled and groups that have guests are tried, as there is
            // nothing to refuse about the others.
            for (const auto& [filled, unused] : expected.slots) {
              EXPECT_THROW(slots.RemoveGuest(filled), StateError);
            }
            for (const auto& [group, unused] : expected.merged) {
              EXPECT_THROW(merge.RemoveGroup(group), StateError);
            }
            const auto update = OneMoreWord(*host, greet, nbrWords, 500);
            EXPECT_THROW(
                host->QueryInterface<IPatchable>()->ApplyUpdate(OpenBytes(update), nullptr),
                StateError);
          }
          // Commits wait until nothing is loaded. The counter then goes down to zero in one go.
          for (; updates != 0 && loads == 0; --updates) host->CommitUpdate();
      }
      ASSERT_EQ(TextsOf(*host), expected.Phrases()) << step;
      for (const Ref<LayeredFstContext>& one : guests) {
        // Loading a host loads all that it contains, and a guest that leaves or joins in the
        // meantime has to change along with it.
        ASSERT_EQ(one->IsLoadedOnRecognizer(), loads != 0 && host->Contains(*one)) << step;
      }
      ASSERT_EQ(host->GetState(),
                loads != 0       ? kCtxStateLoaded
                : updates != 0   ? (hasActiveField ? kCtxStateUpdatingFields : kCtxStateUpdating)
                : hasActiveField ? kCtxStateFieldsActive
                                 : kCtxStateReady)
          << step;
    }
    // Loads may be left from the last steps. Only when these are gone, and the host has let go of
    // all guests, can the guests be back at ready.
    for (; loads != 0; --loads) host->UnloadFromRecognizer();
    slots.RemoveGuest("name");
    slots.RemoveGuest("town");
    for (const std::uint32_t group : {0u, 1u, 2u}) merge.RemoveGroup(group);
    for (int i = 0; i < 4; ++i) {
      EXPECT_EQ(guests[i]->GetState(), kCtxStateReady);
      EXPECT_EQ(TextsOf(*guests[i]), texts[i]);
    }
  }
}

TEST_P(LayersTest, SlotsSayWhatTheyRefuse) {
  fst::TestRandom random(5);
  const auto host = Make(FullGrammar({{0, 0, 0, 0}}));
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  auto& slots = *host->QueryInterface<ICtxHostSlots>();
  EXPECT_THAT(slots.FetchFreeSlots(), ElementsAre("name", "town"));
  // With true the guest is there to stay: the slot is no longer listed as free and can't be filled
  // by another. RemoveGuest still empties it, as is done further below.
  slots.AddGuest("name", guest, true);
  EXPECT_THAT(slots.FetchFreeSlots(), ElementsAre("town"));
  EXPECT_THROW(slots.AddGuest("name", guest, false), ArgError);
  EXPECT_EQ(slots.FindGuest(kName)->stay->ctx().get(), guest.get());
  EXPECT_EQ(slots.FindGuest(kTown), nullptr);
  EXPECT_EQ(host->FetchString(100000), "") << "as with all words that have no text";

  // A grammar that stands in another one can't grow, and can't have that one inside.
  auto& inner = *guest->QueryInterface<ICtxGuestMerge>();
  const auto third = LoadGrammar(StoreGrammar(ListGrammar(random, "third"), Form::Compiled));
  EXPECT_THROW(inner.AddGuest(third, 0), StateError);
  // The grammar is built twice, once for its words and once for its network, as each is moved out
  // of its own temporary. The context gets no dictionary, which is what keeps the host from being
  // saved.
  const auto simple = NewRef<SimpleFstContext>(LetterModel(), GrammarWithOneWord().words);
  simple->SetFst(GrammarWithOneWord().fst.Finish());
  slots.AddGuest("town", simple, false);
  // The network of a guest can't be exchanged while it stands in a slot. After RemoveGuest the
  // same call goes through.
  EXPECT_THROW(simple->SetFst(GrammarWithOneWord().fst.Finish()), StateError);
  EXPECT_THROW(SaveGrammar(*host), StateError) << "it has no dictionary of its own";
  slots.RemoveGuest("town");
  simple->SetFst(GrammarWithOneWord().fst.Finish());
  LineLog log;
  LineLog guestLog;
  host->SetLogger(&log);
  guest->SetLogger(&guestLog);
  // The message goes to the logger of the grammar that is asked, not to that of the candidate. The
  // host counts as the same one here because it has this grammar inside.
  EXPECT_FALSE(inner.CheckGuest(*host, OnProblem::Log));
  EXPECT_FALSE(slots.CheckGuest(*host, "town", OnProblem::Log));
  // A slot that is taken for good is reported in the same words as one that was never there, hence
  // the same line twice in the log.
  EXPECT_FALSE(slots.CheckGuest(*guest, "name", OnProblem::Log));
  EXPECT_FALSE(slots.CheckGuest(*guest, "nowhere", OnProblem::Log));
  EXPECT_TRUE(slots.CheckGuest(*guest, "town", OnProblem::Log));
  EXPECT_THAT(guestLog.lines, ElementsAre("Guest context is the same as host context."));
  EXPECT_THAT(log.lines, ElementsAre("Guest context is the same as host context.",
                                     "Slot does not exist.", "Slot does not exist."));

  // A guest may bring guests of its own.
  slots.RemoveGuest("name");
  // Both are searched before they are joined. Afterwards the guest would already say what the
  // third one says.
  const Texts thirdTexts = TextsOf(*third);
  const Texts guestTexts = TextsOf(*guest);
  // Works now because the guest stands nowhere at the moment. Inner guests have to be added first
  // and the outer slot filled after that.
  inner.AddGuest(third, 0);
  slots.AddGuest("town", guest, false);
  Expected expected;
  expected.tuples = {{0, 0, 0, 0}};
  expected.slots["town"] = guestTexts;
  expected.slots["town"].insert(thirdTexts.begin(), thirdTexts.end());
  EXPECT_EQ(TextsOf(*host), expected.Phrases());
  // The host has the guest inside and the guest has the third one, so the circle shows only to a
  // check that goes through all levels.
  EXPECT_THROW(third->QueryInterface<ICtxGuestMerge>()->AddGuest(host, 0), ArgError)
      << "it would have itself inside";
  EXPECT_THROW(
      slots.AddGuest("name", LoadGrammar(StoreGrammar(GrammarData(), Form::Compiled)), false),
      DataError);
}

// Guests come and go for as long as the host runs, and each may have labels up to any number.
TEST_P(LayersTest, SlotsCanAlwaysBeFilledAgain) {
  const auto host = Make(FullGrammar({{0, 0, 0, 0}}));
  const auto guest = LoadGrammar(StoreGrammar(GrammarWithOneWord(), Form::Words));
  Expected expected;
  expected.tuples = {{0, 0, 0, 0}};
  // If each guest took a new range of labels behind the ones before, twelve ranges of 0x50000000
  // would come to 0x3C0000000, which is more than 32 bits can hold. Labels have to be given back
  // or numbered anew.
  for (int i = 0; i < 12; ++i) {
    const std::string slot = i % 2 == 0 ? "name" : "town";
    host->QueryInterface<ICtxHostSlots>()->AddGuest(slot, guest, false);
    // From the second round on both slots are filled, and each further round replaces the older of
    // the two guests.
    expected.slots[slot] = {"<tag>=0:1 rome=0:7"};
    ASSERT_EQ(TextsOf(*host), expected.Phrases()) << i;
  }
}

// Then guests in slots and beside the grammar have only these, too.
TEST_P(LayersTest, WordsMayHaveOnlyTextsOrOnlyIds) {
  // Inside this test the name Texts means the kind of words and hides the type of the same name.
  // That is why the sets below are spelled out.
  enum Kind { Both, Texts, Ids };
  const auto wordsOf = [&](Kind kind) {
    const auto strip = [kind](GrammarData data) {
      // Host and guest are stripped alike before they are stored, so neither can lend the other
      // what it lacks.
      if (kind == Texts) data.ids.clear();
      if (kind == Ids) data.words = WordStrings();
      return data;
    };
    const auto host = Make(strip(FullGrammar({{0, 1, 2, 0}})));
    fst::TestRandom random(5);
    const auto guest = LoadGrammar(StoreGrammar(strip(ListGrammar(random, "tag")), Form::Words));
    for (const char* const slot : {"name", "town"}) {
      host->QueryInterface<ICtxHostSlots>()->AddGuest(slot, guest, false);
    }
    for (const std::uint32_t group : {0, 1}) {
      host->QueryInterface<ICtxGuestMerge>()->AddGuest(guest, group);
    }
    std::set<std::vector<std::string>> all;
    // Weights are left out, since only the words are compared between the kinds.
    for (const Phrase& phrase : PhrasesOf(*host)) all.insert(phrase.words);
    return all;
  };
  const auto all = wordsOf(Both);
  for (const Kind kind : {Texts, Ids}) {
    std::set<std::vector<std::string>> expected;
    for (std::vector<std::string> words : all) {
      for (std::string& word : words) {
        // Cuts at the equals sign: "rome=0:7" becomes "rome" with texts only and "-=0:7" with ids
        // only. A word without an id has its cut at the end, so it stays whole or turns into "-".
        // Tags begin with "<" and keep both parts.
        const std::size_t id = std::min(word.find('='), word.size());
        if (word[0] != '<') word = kind == Texts ? word.substr(0, id) : "-" + word.substr(id);
      }
      // Phrases that differ only in what was stripped fall together here, just as they do in the
      // set that is searched.
      expected.insert(words);
    }
    EXPECT_EQ(wordsOf(kind), expected);
  }
}

// Slots weigh 100, which the factor of the grammar scales too.
TEST_P(LayersTest, WeightsFollowTheFactor) {
  fst::TestRandom random(6);
  // Without tuples the form has no phrases, which leaves less to search. The way to the town is
  // all that is needed.
  const auto host = Make(FullGrammar({}));
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  host->QueryInterface<ICtxHostSlots>()->AddGuest("town", guest, false);
  const auto weight = [&] {
    for (const Phrase& phrase : PhrasesOf(*host)) {
      if (phrase.words[0] == "to") return phrase.weight;
    }
    // No phrase has this weight in the checks below, so a missing phrase fails them instead of
    // passing unnoticed.
    return std::int64_t{-1};
  };
  EXPECT_EQ(weight(), 100);
  // The factor is in percent: 50 makes 50 out of the weight of 100, and 200 makes 200 out of it.
  host->Config().SetParam(kLmFactor, 50);
  EXPECT_EQ(weight(), 50);
  EXPECT_EQ(guest->Config().GetParam(kLmFactor), kLmFactorUnset);
  // Nothing is handed on before this is set, so the guest still had no factor of its own above.
  // From here on a change of the host reaches the guest as well.
  host->Config().SetParam(kFollowLmFactor, kSlotGuestsFollow);
  host->Config().SetParam(kLmFactor, 200);
  EXPECT_EQ(weight(), 200);
  EXPECT_EQ(guest->Config().GetParam(kLmFactor), 200u);
  EXPECT_THROW(guest->Config().SetParam(kLmFactor, 300), StateError) << "that is for its host";
  // One that can't follow holds back all others.
  const auto loaded = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  host->QueryInterface<ICtxHostSlots>()->AddGuest("name", loaded, false);
  // Being loaded is what keeps it from following. The change is then refused as a whole: the
  // weight and the factor of the other guest stay at 200.
  loaded->LoadOnRecognizer();
  EXPECT_THROW(host->Config().SetParam(kLmFactor, 300), StateError);
  EXPECT_EQ(weight(), 200);
  EXPECT_EQ(guest->Config().GetParam(kLmFactor), 200u);
  // Even when it is no longer loaded it can't be given a factor of its own, because it stands in a
  // host that sets it.
  loaded->UnloadFromRecognizer();
  EXPECT_THROW(loaded->Config().SetParam(kLmFactor, 300), StateError) << "that is for its host";
  // Loaded once more before it leaves the slot, so that it can hold back the merged guests in the
  // next part.
  loaded->LoadOnRecognizer();
  host->QueryInterface<ICtxHostSlots>()->RemoveGuest("name");

  // Nor does anybody else lose the value that it had, wherever it stands.
  const auto inner = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  const auto outer = Make(FullGrammar({}));
  inner->Config().SetParam(kLmFactor, 150);
  outer->Config().SetParam(kLmFactor, 120);
  // Two levels with factors of their own, 150 inside and 120 around it. After a refused change
  // each must have its own value back and not that of its host.
  outer->QueryInterface<ICtxHostSlots>()->AddGuest("town", inner, false);
  outer->Config().SetParam(kFollowLmFactor, kSlotGuestsFollow);
  host->QueryInterface<ICtxHostSlots>()->AddGuest("name", outer, false);
  host->QueryInterface<ICtxGuestMerge>()->AddGuest(loaded, 0);
  host->Config().SetParam(kFollowLmFactor, kSlotGuestsFollow | kMergedGuestsFollow);
  // The merged guest is loaded and can't follow. Whoever was changed before that was found out has
  // to be put back, down to the innermost grammar.
  EXPECT_THROW(host->Config().SetParam(kLmFactor, 300), StateError);
  EXPECT_EQ(host->Config().GetParam(kLmFactor), 200u);
  EXPECT_EQ(outer->Config().GetParam(kLmFactor), 120u);
  EXPECT_EQ(inner->Config().GetParam(kLmFactor), 150u);
  host->QueryInterface<ICtxGuestMerge>()->RemoveGroup(0);
  host->QueryInterface<ICtxHostSlots>()->RemoveGuest("name");
  // The guest opts out by itself, so the host goes to 300 and the guest stays at 200. The weight
  // of 300 comes from the slot, which belongs to the host.
  guest->Config().SetParam(kFollowLmFactor, kFollowsNoHost);
  host->Config().SetParam(kLmFactor, 300);
  EXPECT_EQ(weight(), 300);
  EXPECT_EQ(guest->Config().GetParam(kLmFactor), 200u);
  // So it is with the factor of first passes.
  guest->Config().SetParam(kFollowLmFactor, 0);
  host->Config().SetParam(kFirstPassLmFactor, 130);
  EXPECT_EQ(guest->Config().GetParam(kFirstPassLmFactor), 130u);
  EXPECT_THROW(guest->Config().SetParam(kFirstPassLmFactor, 140), StateError);
}

TEST_P(LayersTest, TheMainRuleIsWhereTheGrammarBegins) {
  const auto host = Make(FullGrammar({{0, 0, 0, 0}}));
  auto& rules = *host->QueryInterface<ICtxRuleActivation>();
  const Texts all = TextsOf(*host);
  // Rules come in two kinds. "main" and "bye" are listed here, while "greet" is listed among the
  // active ones and leaves that list when it is switched off.
  EXPECT_THAT(rules.FetchRules(kRuleNames), ElementsAre("bye", "main"));
  EXPECT_THAT(rules.FetchRules(ICtxRuleActivation::kActiveRuleNames), ElementsAre("greet"));
  rules.DeactivateRule("main");
  rules.DeactivateRule("greet");
  EXPECT_THAT(rules.FetchRules(ICtxRuleActivation::kActiveRuleNames), IsEmpty());
  // "bye" is still on, but without the main rule nothing leads anywhere. It is searched twice
  // because the second search may use states kept from the first.
  EXPECT_THAT(TextsOf(*host), IsEmpty());
  EXPECT_THAT(TextsOf(*host), IsEmpty());
  // ActivateAllRules alone wouldn't do, so the main rule is switched on by name.
  rules.ActivateRule("main");
  rules.ActivateAllRules();
  EXPECT_EQ(TextsOf(*host), all);

  // Where that is changes with fields and slots.
  fst::TestRandom random(5);
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  auto& fields = *host->QueryInterface<ICtxFieldActivation>();
  for (const std::string_view field : {"F0", "F2"}) {
    fields.ActivateField(field, {}, FieldStatus::Open);
    // The rule is switched off while the form begins at a field. It has to stay off when the
    // beginning moves back, and also when a guest gets into a slot, so it can't be tied to one
    // state.
    rules.DeactivateRule("main");
    EXPECT_THAT(TextsOf(*host), IsEmpty());
    fields.ResetFields();
    EXPECT_THAT(TextsOf(*host), IsEmpty());
    host->QueryInterface<ICtxHostSlots>()->AddGuest("name", guest, false);
    EXPECT_THAT(TextsOf(*host), IsEmpty());
    rules.ActivateRule("main");
    // The guest brings more phrases than the empty slot had, so the count shows that both the rule
    // and the slot are in effect.
    EXPECT_GT(TextsOf(*host).size(), all.size());
    host->QueryInterface<ICtxHostSlots>()->RemoveGuest("name");
    EXPECT_EQ(TextsOf(*host), all);
  }
}

// Each step fails at each of its allocations before it succeeds.
TEST_P(LayersTest, ChangesThatFailChangeNothing) {
  const auto host = Make(FullGrammar({{0, 0, 0, 0}, {1, 1, 1, 1}}));
  // By now a grammar has been built, so a count of zero means that the counter isn't at work in
  // this build. Then no allocation could be made to fail either.
  if (GlobalAllocations() == 0) GTEST_SKIP() << "Allocations aren't counted here";
  fst::TestRandom random(4);
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), GetParam()));
  const auto other = LoadGrammar(StoreGrammar(FullGrammar({{2, 1, 0, 2}}), GetParam()));
  // This guest brings one of its own, which is also the one that stands in the host already.
  other->QueryInterface<ICtxHostSlots>()->AddGuest("town", guest, false);
  for (const auto& grammar : {host, other}) {
    // Makes a change of the factor run through all guests, so that it can also fail halfway
    // through them.
    grammar->Config().SetParam(kFollowLmFactor, kSlotGuestsFollow | kMergedGuestsFollow);
  }
  auto& slots = *host->QueryInterface<ICtxHostSlots>();
  auto& merge = *host->QueryInterface<ICtxGuestMerge>();
  auto& rules = *host->QueryInterface<ICtxRuleActivation>();
  auto& fields = *host->QueryInterface<ICtxFieldActivation>();
  const CtxUserId known[] = {{0, 0}};
  const fst::StateId greet = host->BorrowExtInfo()->FindActivatable(kGreet)->states[0];
  const auto update = OneMoreWord(*host, greet, host->GetNbrStrings(), 500);
  // The order matters, as each step starts from what the one before has left: ids need the range
  // of the step before, and what is removed was added earlier. Each step must also change phrases
  // or weights, which is checked at the end of the loop.
  const std::function<void()> steps[] = {
      [&] { slots.AddGuest("name", guest, false); },
      [&] { slots.AddGuest("town", guest, false); },
      [&] { slots.AddGuest("town", other, false); },
      [&] { host->Config().SetParam(kLmFactor, 150); },
      [&] { slots.RemoveGuest("name"); },
      [&] { merge.AddGuest(guest, 1); },
      [&] { host->Config().SetParam(kLmFactor, 50); },
      [&] { merge.RemoveGroup(1); },
      [&] { rules.DeactivateRule("greet"); },
      [&] { rules.ActivateAllRules(); },
      [&] { rules.DeactivateRule("main"); },
      [&] { rules.ActivateRule("main"); },
      [&] { fields.ActivateField("F1", "F2", FieldStatus::KnownIds); },
      [&] { fields.ActivateFieldFrom("F1", "F0", known); },
      [&] { fields.SetFieldStatus("F2", FieldStatus::Open); },
      [&] { fields.ResetFields(); },
      [&] { host->QueryInterface<IPatchable>()->ApplyUpdate(OpenBytes(update), nullptr); }};
  for (std::size_t i = 0; i != std::size(steps); ++i) {
    // Weights are compared too, since the steps that set a factor change nothing else.
    const std::set<Phrase> before = PhrasesOf(*host);
    const std::uint32_t state = host->GetState();
    std::size_t failsAfter = 0;
    // Allows no allocation at first, then one, then two, until the step gets through. Each failure
    // so hits one allocation later than the last, and the step starts again from the same grammar.
    for (bool hasFailed = true; hasFailed; ++failsAfter) {
      FailGlobalAfter(failsAfter);
      try {
        steps[i]();
        hasFailed = false;
      } catch (const std::bad_alloc&) {
      }
      // Has to come before the comparisons, which allocate memory themselves. It also comes before
      // the jump to the next round, so it is never left out.
      FailGlobalAfter(SIZE_MAX);
      if (!hasFailed) continue;
      ASSERT_EQ(PhrasesOf(*host), before) << i << ' ' << failsAfter;
      ASSERT_EQ(host->GetState(), state) << i << ' ' << failsAfter;
    }
    // The counter goes up once more after the success. A step that succeeds with two allocations
    // allowed ends at 3, so this asks that at least the first two attempts have failed.
    EXPECT_GT(failsAfter, 2u) << i;
    EXPECT_NE(PhrasesOf(*host), before) << i;
  }
}

TEST_P(LayersTest, SavedGrammarsKeepTheirGuests) {
  fst::TestRandom random(7);
  GrammarData data = FullGrammar(RandomTuples(random));
  data.extInfo->AddSlot(0x40000009, "unused", {});  // nothing leads there
  const auto host = Make(std::move(data));
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  const auto other = LoadGrammar(StoreGrammar(ListGrammar(random, "other"), Form::Compiled));
  // The other grammar stands inside the guest and also directly beside the host, and the guest
  // stands in three slots. Saving has to cope with grammars that are met several times and at
  // several depths.
  guest->QueryInterface<ICtxGuestMerge>()->AddGuest(other, ICtxGuestMerge::kStoredGuests);
  auto& slots = *host->QueryInterface<ICtxHostSlots>();
  for (const char* const slot : {"name", "town", "unused"}) slots.AddGuest(slot, guest, false);
  host->QueryInterface<ICtxGuestMerge>()->AddGuest(other, ICtxGuestMerge::kStoredGuests);
  host->Config().SetParam(ZR_CTX_PARAM_BEAM, 1234);

  const auto saved = SaveGrammar(*host);
  const auto loaded = LoadGrammar(saved);
  // Compares weights as well as words, so factors and slot weights must survive the way through
  // the file.
  EXPECT_EQ(PhrasesOf(*loaded), PhrasesOf(*host));
  EXPECT_EQ(loaded->Config().GetParam(ZR_CTX_PARAM_BEAM), 1234u);
  EXPECT_EQ(loaded->Config().GetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE), 1u);
  EXPECT_ANY_THROW(loaded->Config().SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, 2));
  EXPECT_EQ(loaded->QueryInterface<IArchivable>(), nullptr);
  // The interface is offered according to this parameter, so the same query gives another answer
  // after it is set.
  loaded->Config().SetParam(kIsArchivable, 1);
  EXPECT_NE(loaded->QueryInterface<IArchivable>(), nullptr);
  // One context for both slots, which can't be filled again.
  auto& loadedSlots = *loaded->QueryInterface<ICtxHostSlots>();
  // Slots that shared a guest share it again after loading. Were each slot given a copy, the
  // grammar would grow with every round of saving.
  EXPECT_EQ(loadedSlots.BorrowGuest(0), loadedSlots.BorrowGuest(1));
  EXPECT_THAT(loadedSlots.FetchFreeSlots(), IsEmpty());
  EXPECT_THROW(loadedSlots.AddGuest("name", other, false), ArgError);
  // Saves what was itself loaded, to see that nothing gets lost the second time.
  EXPECT_EQ(PhrasesOf(*LoadGrammar(SaveGrammar(*loaded))), PhrasesOf(*host));
  // Nobody is left with an open update.
  loadedSlots.RemoveGuest("name");
  EXPECT_THAT(loadedSlots.FetchFreeSlots(), ElementsAre("name"));

  // Merged guests need no names.
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  // The file is put together by hand: the grammar first, then a section with merged guests whose
  // list of names is empty.
  other->Archive(writer);
  SlotArchive{{}, {guest}}.Archive(writer, kMergedGuestsSection);
  writer.Close();
  Texts both = TextsOf(*other);
  both.merge(TextsOf(*guest));
  EXPECT_EQ(TextsOf(*LoadGrammar(out.bytes())), both);

  // Whatever is damaged, it is an error or a grammar that can be searched.
  int nbrLoaded = 0;
  for (int i = 0; i < 3000; ++i) {
    // A copy with a name, so it isn't kept until the end of the test. It is declared before the
    // grammar that reads it and so outlives it.
    auto bytes = saved;
    fst::Damage(bytes, random);
    try {
      const auto damaged = LoadGrammar(bytes);
      // A damaged network may have loops or far too many paths, so length and number of the
      // phrases are limited. Going over the limit shows as a runtime_error, and that grammar was
      // loaded all the same.
      PhrasesOf(*damaged, 12, 2000);
      ++nbrLoaded;
    } catch (const Error&) {
    } catch (const std::runtime_error&) {
      ++nbrLoaded;  // too many phrases
    }
  }
  // Were nearly every copy refused at loading, the search would hardly ever see damaged data and
  // the test would prove little.
  EXPECT_GT(nbrLoaded, 50);
}

// The texts of the outermost and of the innermost grammar stand in a pool outside, those of the one
// between them with it.
TEST_P(LayersTest, SavedGuestsFindTheirTexts) {
  GrammarData data;
  data.words = WordStrings::OwnPool();
  data.AddWord("?");
  data.fst.AddState(1, fst::FSTFlagStateIsFinal);
  data.AddWordArc(0, data.AddWord("oslo", 8), 1);
  data.fst.SetInitialState(0);
  // The complete grammar is stored once. Below it is split into its pool and a copy of all other
  // sections.
  const auto withPool = StoreGrammar(std::move(data), GetParam());
  const BlockStreamReader all(OpenBytes(withPool), kMemory);
  const auto pool =
      std::make_shared<StringPool>(*all.OpenSubStream(BINBLOCKCTX_SECTIONID_STRINGPOOL, 0));
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, all.Type(), all.Version());
  for (std::uint32_t i = 0; i < all.NbrSections(); ++i) {
    // Drops the pool alone. All other sections keep their ids, versions and order, and the writer
    // was given the type and version of the source.
    if (all.GetSectionId(i) == BINBLOCKCTX_SECTIONID_STRINGPOOL) continue;
    const Section section = all.OpenSectionAt(i);
    writer.WriteSection(all.GetSectionId(i), section.version(), section.bytes());
  }
  writer.Close();

  CtxFactory factory;
  AddLayeredFstContext(factory);
  const auto load = [&](std::span<const std::byte> bytes) {
    const BlockStreamReader stream(OpenBytes(bytes), kMemory);
    // The pool is handed to the factory from outside, as the bytes contain only references into
    // it.
    return factory.Create(stream, LetterModel(), pool);
  };
  const Ref<ICtx> outer = load(out.bytes());
  const Ref<ICtx> middle = LoadGrammar(StoreGrammar(GrammarWithOneWord(), GetParam()));
  const auto merge = [](ICtx& host, const Ref<ICtx>& guest) {
    host.QueryInterface<ICtxGuestMerge>()->AddGuest(guest, ICtxGuestMerge::kStoredGuests);
  };
  // The innermost goes in first, since a grammar that stands in another one takes no more guests.
  merge(*middle, load(out.bytes()));
  merge(*outer, middle);
  for (const Ref<ICtx>& grammar : {middle, outer}) {
    const Texts texts = TextsOf(*grammar);
    // The outermost and the innermost grammar both say "oslo", and as equal texts these count once
    // in the set.
    EXPECT_THAT(texts, ElementsAre("<tag>=0:1 rome=0:7", "oslo=0:8"));
    EXPECT_EQ(TextsOf(*load(SaveGrammar(static_cast<LayeredFstContext&>(*grammar)))), texts);
  }
  // Nobody needs the pool here.
  EXPECT_THROW(load(StoreGrammar(GrammarWithOneWord(), GetParam())), DataError);
}

// Whoever edits grammars need not have their models.
TEST_P(LayersTest, SavedWithoutAModelTheyStillBelongToIt) {
  Expected expected;
  expected.tuples = {{0, 0, 0, 0}};
  CtxFactory factory;
  AddLayeredFstContext(factory);
  const auto load = [&](std::span<const std::byte> bytes, const Ref<AcMod>& model) {
    return factory.Create(BlockStreamReader(OpenBytes(bytes), kMemory), model);
  };
  const auto stored = StoreGrammar(FullGrammar(expected.tuples), GetParam());
  // Loaded with no model at all and saved in that condition. The file must still say which model
  // the grammar was made for.
  const Ref<ICtx> bare = load(stored, nullptr);
  const auto saved = SaveGrammar(static_cast<LayeredFstContext&>(*bare));
  EXPECT_EQ(TextsOf(*load(saved, LetterModel())), expected.Phrases());
  authoring::ModelSpec another;
  // Only the identity is set to something else here, and the mixtures are filled in so that the
  // model can be loaded.
  another.identity = "another model";
  const authoring::RandomMixtures mixtures(1, static_cast<std::uint32_t>(another.phones.size()), 1,
                                           another.featureDim);
  mixtures.FillIn(another);
  EXPECT_THROW(load(saved, authoring::LoadModel(another)), InconsistentError);
}

// Texts and ids may stand in sections of their own.
TEST_P(LayersTest, SavedGrammarsKeepTheirIdMaps) {
  const auto stored = StoreGrammar(GrammarWithOneWord(), GetParam());
  const BlockStreamReader all(OpenBytes(stored), kMemory);
  ByteWriter texts;
  // Two words, then where they begin and end in the characters that follow: 0 to 1 is "?", and 1
  // to 5 is "rome".
  texts.Array<std::uint32_t>(std::vector<std::uint32_t>{2, 0, 1, 5});
  texts.Bytes(AsBytes("?rome", 5));
  ByteWriter ids;
  ids.Array<std::uint32_t>(std::vector<std::uint32_t>{2, 0, 1, 0xFFFFFFFF, 7});
  // The cases hold references to the two writers, which therefore have to stay in scope until the
  // loop is done.
  const struct {
    SectionId replaced, id;
    const ByteWriter& section;
  } kCases[] = {{BINBLOCKCTX_SECTIONID_FLATLIST, kCtxStringMapSection, texts},
                {BINBLOCKCTX_SECTIONID_IDTABLE, kCtxIdMapSection, ids}};
  for (const auto& c : kCases) {
    MemoryOutputStream out;
    BlockStreamWriter writer(out, kMemory, all.Type(), all.Version());
    for (std::uint32_t i = 0; i < all.NbrSections(); ++i) {
      const Section section = all.OpenSectionAt(i);
      // Leaves out the usual section, so that the one written after the loop is the only source of
      // the texts or of the ids.
      if (all.GetSectionId(i) == c.replaced) continue;
      writer.WriteSection(all.GetSectionId(i), section.version(), section.bytes());
    }
    writer.WriteSection(c.id, 0x10000, c.section.bytes());
    writer.Close();
    const auto grammar = LoadGrammar(out.bytes());
    // Once as loaded and once after being saved and loaded again. A map that was only read but not
    // written back would show in the second.
    for (const auto& any : {grammar, LoadGrammar(SaveGrammar(*grammar))}) {
      EXPECT_THAT(TextsOf(*any), ElementsAre("<tag>=0:1 rome=0:7"));
      EXPECT_TRUE(any->HasStrings() && any->HasIdMap());
    }
  }
}

// Whatever could be built can be loaded.
TEST(GuestDepthTest, IsLimitedWhereGuestsAreAdded) {
  fst::TestRandom random(2);
  const auto stored = StoreGrammar(ListGrammar(random, "tag"), Form::Words);
  Ref<LayeredFstContext> grammar = LoadGrammar(stored);
  // Each round puts a new grammar around the last, until as many levels are nested as are allowed.
  // One more has to be refused when it is added, not later when such a file is loaded.
  for (std::uint32_t depth = 0; depth < kMaxGuestDepth; ++depth) {
    const Ref<LayeredFstContext> outer = LoadGrammar(stored);
    outer->QueryInterface<ICtxGuestMerge>()->AddGuest(grammar, ICtxGuestMerge::kStoredGuests);
    grammar = outer;
  }
  EXPECT_EQ(TextsOf(*LoadGrammar(SaveGrammar(*grammar))), TextsOf(*grammar));
  const Ref<LayeredFstContext> outer = LoadGrammar(stored);
  EXPECT_THROW(outer->QueryInterface<ICtxGuestMerge>()->AddGuest(grammar, 0), LimitError);
  // The refused guest is free again and not left in an update that nobody ends.
  EXPECT_EQ(grammar->GetState(), kCtxStateReady);
}

// Twice as many take twice as much work, not four times.
TEST_P(LayersTest, ManyMergedGuestsAreLoadedInOneChange) {
  fst::TestRandom random(5);
  const auto guest = StoreGrammar(ListGrammar(random, "tag"), GetParam());
  // Builds a file with the given number of merged guests and counts the allocations of loading it.
  // The counter is read after the writing, which would otherwise be counted too.
  const auto countAllocations = [&](std::size_t nbrGuests) {
    SlotArchive merged;
    while (merged.guests.size() < nbrGuests) merged.guests.push_back(LoadGrammar(guest));
    MemoryOutputStream out;
    BlockStreamWriter writer(out, kMemory);
    LoadGrammar(guest)->Archive(writer);
    merged.Archive(writer, kMergedGuestsSection);
    writer.Close();
    const std::size_t before = GlobalAllocations();
    const auto loaded = LoadGrammar(out.bytes());
    EXPECT_EQ(loaded->QueryInterface<ICtxGuestMerge>()->GetNbrGuests(), nbrGuests);
    return GlobalAllocations() - before;
  };
  const std::size_t few = countAllocations(100);
  // The limit is two and a half times: 1000 allocations for 100 guests allow up to 2500 for 200.
  // Linear work needs about 2000, while rebuilding everything for each guest would need about
  // 4000.
  EXPECT_LE(countAllocations(200), 5 * few / 2);
}

// Whatever was done to the grammar, fetching a state again takes no new memory.
TEST_P(LayersTest, WarmStatesAllocateNothing) {
  fst::TestRandom random(11);
  const auto host = Make(FullGrammar(RandomTuples(random)));
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  // From here on each change brings another layer into play: factor, slot, rules, fields and
  // merged guests. A state that is fetched passes through all of them.
  host->Config().SetParam(kLmFactor, 150);
  host->QueryInterface<ICtxHostSlots>()->AddGuest("name", guest, false);
  host->QueryInterface<ICtxRuleActivation>()->DeactivateRule("bye");
  host->QueryInterface<ICtxFieldActivation>()->ActivateField("F0", "F1", FieldStatus::Open);
  host->QueryInterface<ICtxGuestMerge>()->AddGuest(guest, 0);
  const SearchFst network = host->FetchSearchFst();
  // Up to 1000 states are recorded first, so that the loop below fetches the same ones each time
  // and allocates nothing by itself.
  const std::vector<fst::StateId> states = fst::RecordFrontier(*network, 1000);
  const auto fetch = [&] {
    for (const fst::StateId state : states) network->FetchState(state, fst::kQueryAny);
  };
  // The first round may still take memory. Only the second is counted, within the same search.
  fetch();
  const std::size_t before = GlobalAllocations();
  fetch();
  EXPECT_EQ(GlobalAllocations(), before);
}

// Guests number their states behind those of the grammar. How many it has is found out once, and
// not in the middle of each search.
TEST_P(LayersTest, TheWayIntoASlotIsAsShortInLargeGrammars) {
  fst::TestRandom random(12);
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  const auto countAllocations = [&](const std::set<Tuple>& tuples) {
    const auto host = Make(FullGrammar(tuples));
    host->QueryInterface<ICtxHostSlots>()->AddGuest("name", guest, false);
    std::size_t before = 0;
    // Both rounds set the counter anew, so only the second one is returned. What is found out once
    // for the grammar falls into the first.
    for (int utterance = 0; utterance != 2; ++utterance) {
      const SearchFst network = host->FetchSearchFst();
      // Read after the network is fetched, so it is the walk alone that counts.
      before = GlobalAllocations();
      fst::StateId state = network->GetInitialStateId();
      // "hello", and its slot.
      for (int step = 0; step != 8; ++step) {
        // Follows the first arc eight times, which leads through the greeting into the slot.
        state = network->FetchState(state, fst::kQueryAny).Arcs().front().target;
      }
    }
    return GlobalAllocations() - before;
  };
  const std::size_t few = countAllocations({{0, 0, 0, 0}});
  std::set<Tuple> all;
  // All 81 combinations of three values in four fields: 5 gives 2, 1, 0, 0 and 80 gives 2, 2, 2,
  // 2.
  for (std::uint32_t i = 0; i != 81; ++i) all.insert({i % 3, i / 3 % 3, i / 9 % 3, i / 27});
  // The form is many times as large, yet the walk may need only ten allocations more. A count of
  // all states during the search would go far beyond that.
  EXPECT_LE(countAllocations(all), few + 10);
}

// Two searches in turns through one guest see what each sees alone.
TEST_P(LayersTest, SearchesDontDisturbEachOther) {
  fst::TestRandom random(8);
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  std::vector<Ref<LayeredFstContext>> hosts;
  for (int i = 0; i < 2; ++i) {
    hosts.push_back(Make(FullGrammar(RandomTuples(random))));
    hosts.back()->QueryInterface<ICtxHostSlots>()->AddGuest("name", guest, false);
    hosts.back()->QueryInterface<ICtxHostSlots>()->AddGuest("town", guest, false);
  }
  // Recorded before any search is left open, as the measure for all that follow.
  const std::vector<std::set<Phrase>> alone{PhrasesOf(*hosts[0]), PhrasesOf(*hosts[1])};
  const SearchFst first = hosts[0]->FetchSearchFst();
  std::vector<fst::FSTState> frontier{
      first->FetchState(first->GetInitialStateId(), fst::kQueryAny)};
  std::vector<std::string> seen;
  // The frontier grows while the loop runs, and at most 60 of its states are followed.
  for (std::size_t i = 0; i < frontier.size() && i < 60; ++i) {
    // Others come and go between the steps.
    EXPECT_EQ(PhrasesOf(*hosts[i % 2]), alone[i % 2]);
    for (const fst::FSTArc& arc : frontier[i].Arcs()) {
      // Arcs without an input don't lead to a state to be searched, and one that leads back to its
      // own state would only add that state again.
      if (arc.input == fst::kLabelNoInput || arc.target == frontier[i].id()) continue;
      frontier.push_back(first->FetchState(arc.target, fst::kQueryAny));
      ASSERT_TRUE(frontier.back());
    }
  }
  for (const fst::FSTState& state : frontier) {
    // States met early on must still be what they were, under the same number, after all the other
    // searches.
    const fst::FSTState again = first->FetchState(state.id(), fst::kQueryAny);
    EXPECT_TRUE(std::ranges::equal(again.Arcs(), state.Arcs()));
  }
}

// A search reads the dictionary as long as it lasts.
TEST_P(LayersTest, RulesCanBeSwitchedDuringASearch) {
  fst::TestRandom random(9);
  const auto host = Make(FullGrammar({{0, 0, 0, 0}}));
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  host->QueryInterface<ICtxGuestMerge>()->AddGuest(guest, 0);
  Expected expected;
  expected.tuples = {{0, 0, 0, 0}};
  expected.merged = {{0, TextsOf(*guest)}};
  {
    const HMMDict* const dictionary = host->BorrowHmmDict();
    const SearchFst searching = host->FetchSearchFst();
    // Unlike guests and updates, rules may be changed while somebody searches. The dictionary must
    // not be exchanged in doing so, as the open search still reads from it.
    host->QueryInterface<ICtxRuleActivation>()->DeactivateRule("greet");
    EXPECT_EQ(host->BorrowHmmDict(), dictionary);
  }
  // Only checked once the search is over. What the open one sees of the change is left open here.
  expected.greet = false;
  EXPECT_EQ(TextsOf(*host), expected.Phrases());
}

// States that were read from the file outlive the utterance, but not a change.
TEST(OnDemandTest, KeptStatesFollowChanges) {
  Expected expected;
  expected.tuples = {{0, 0, 0, 0}, {0, 1, 2, 1}};
  const auto stored = StoreGrammar(FullGrammar(expected.tuples), Form::Packed);
  // Counts the bytes that are read, which tells states that were kept from those fetched again
  // from the file.
  const auto reader = MakeRef<fst::CountingReader>(kMemory, stored);
  const auto grammar = LoadGrammar(Ref<RandomReader>(reader));
  const auto loaded = reader->bytesRead;
  EXPECT_EQ(TextsOf(*grammar), expected.Phrases());
  EXPECT_GT(reader->bytesRead, loaded);
  const auto searched = reader->bytesRead;
  EXPECT_EQ(TextsOf(*grammar), expected.Phrases());
  // The second search reads nothing at all, so its states must have been kept from the first.
  EXPECT_EQ(reader->bytesRead, searched);

  fst::TestRandom random(3);
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  expected.slots["name"] = TextsOf(*guest);
  grammar->QueryInterface<ICtxHostSlots>()->AddGuest("name", guest, false);
  // States kept from before would still have the empty slot. The same holds for the rule and the
  // factor below: each change has to drop what was kept.
  EXPECT_EQ(TextsOf(*grammar), expected.Phrases());
  grammar->QueryInterface<ICtxRuleActivation>()->DeactivateRule("greet");
  expected.greet = false;
  EXPECT_EQ(TextsOf(*grammar), expected.Phrases());
  // Texts wouldn't show a change of the factor, hence the phrases with their weights.
  const auto weights = PhrasesOf(*grammar);
  grammar->Config().SetParam(kLmFactor, 200);
  EXPECT_NE(PhrasesOf(*grammar), weights);

  // Some guests can be changed where they stand.
  GrammarData data;
  data.AddWord("?");
  data.fst.AddState(1, fst::FSTFlagStateIsFinal);
  // The arc has a weight of 50, so that a factor has something to scale.
  data.AddWordArc(0, data.AddWord("oslo", 8), 1, 50);
  data.fst.SetInitialState(0);
  const auto simple = NewRef<SimpleFstContext>(LetterModel(), std::move(data.words));
  simple->SetSyntaxFst(data.fst.Finish(), data.transcriptions);
  simple->SetHmmDict(data.dict);
  simple->Config().SetParam(kLmFactorBase, 100);
  grammar->QueryInterface<ICtxHostSlots>()->AddGuest("town", simple, false);
  expected.slots["town"] = TextsOf(*simple);
  const auto weightsOfGuest = PhrasesOf(*grammar);
  // The guest itself is changed, without a call to the grammar around it. The grammar must notice
  // that its kept states are out of date. The guest may have its own factor, as this host wasn't
  // told to hand on any.
  simple->Config().SetParam(kLmFactor, 200);
  const auto twice = PhrasesOf(*grammar);
  EXPECT_NE(twice, weightsOfGuest);
  simple->Config().SetParam(kFirstPassLmFactor, 300);
  EXPECT_NE(PhrasesOf(*grammar), twice);
  simple->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
  // With a single pass the factor of first passes no longer counts, and the weights go back to
  // what they were without it.
  EXPECT_EQ(PhrasesOf(*grammar), twice);

  auto& fields = *grammar->QueryInterface<ICtxFieldActivation>();
  fields.ActivateField("F1", {}, FieldStatus::Open);
  expected.start = 1;
  expected.startsInside = true;
  // Active fields switch this off for the time being. A saved copy has no active fields and
  // therefore gets the value that was set before.
  EXPECT_EQ(grammar->Config().GetParam(kKeepSearchStates), 0u);
  EXPECT_EQ(LoadGrammar(SaveGrammar(*grammar))->Config().GetParam(kKeepSearchStates), 1u);
  EXPECT_EQ(TextsOf(*grammar), expected.Phrases());
  EXPECT_EQ(grammar->GetState(), kCtxStateFieldsActive);
  fields.ResetFields();
  EXPECT_EQ(grammar->Config().GetParam(kKeepSearchStates), 1u);
  // It is switched on again only where it was on.
  grammar->Config().SetParam(kKeepSearchStates, 0);
  fields.ActivateField("F1", {}, FieldStatus::Open);
  fields.ResetFields();
  // It was switched off by hand before the fields were activated, and the reset must not mistake
  // that for its own doing.
  EXPECT_EQ(grammar->Config().GetParam(kKeepSearchStates), 0u);
}

// One that doesn't keep its states may stand in several that do.
TEST(OnDemandTest, KeepsStatesAroundASharedGuest) {
  const auto stored = StoreGrammar(FullGrammar({{0, 0, 0, 0}}), Form::Packed);
  const auto outer = LoadGrammar(stored);
  const auto inner = LoadGrammar(stored);
  fst::TestRandom random(3);
  const auto shared = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  // The shared guest stands at two depths: in the slot of the inner grammar and directly in the
  // outer one.
  inner->QueryInterface<ICtxHostSlots>()->AddGuest("town", shared, false);
  outer->QueryInterface<ICtxHostSlots>()->AddGuest("name", inner, false);
  outer->QueryInterface<ICtxHostSlots>()->AddGuest("town", shared, false);
  const Texts phrases = TextsOf(*outer);
  const std::uint64_t resets = outer->CountResets();
  EXPECT_EQ(TextsOf(*outer), phrases);
  // The same number of resets means that the second search has used the kept states. Meeting the
  // guest at two places must not look like a change of it.
  EXPECT_EQ(outer->CountResets(), resets);
}

// Lends its words to other searches, as the grammar around a table does.
class LendingGrammar final : public LayeredFstContext {
 public:
  explicit LendingGrammar(const CtxFactory::Source& source) : LayeredFstContext(source) {
    // Goes on top of the layers that the base class has built, and answers the query for
    // ICtxSyntaxFstCache that LentWordsOf makes.
    AddLayer(std::make_unique<CtxLayerFstCache>(top(), false));
  }
  static Ref<LayeredFstContext> Load(std::span<const std::byte> stored) {
    CtxFactory factory;
    // Registered for the usual stream type, so the same stored bytes give this class instead of
    // the plain one.
    factory.Add(kLayeredFstCtxStream, [](const CtxFactory::Source& source) -> Ref<ICtx> {
      return NewRef<LendingGrammar>(source);
    });
    const Ref<ICtx> grammar =
        factory.Create(BlockStreamReader(OpenBytes(stored), kMemory), LetterModel());
    // The factory knows only the creator above, so the cast always meets the right type.
    return Ref<LayeredFstContext>(static_cast<LayeredFstContext*>(grammar.get()));
  }
};

Texts LentWordsOf(LayeredFstContext& ctx) {
  // Held until all paths are listed.
  const auto syntax = ctx.QueryInterface<ICtxSyntaxFstCache>()->FetchFst();
  Texts texts;
  for (const fst::FSTPath& path : fst::ListPaths(*syntax.fst, 100)) {
    std::string text;
    bool passesSlot = false;  // without saying what stands there
    for (const fst::Label word : path.input) {
      // A slot shows up here as its bare label. The search only has phrases of what stands inside,
      // so such paths are left out of the comparison.
      passesSlot |= word == kName || word == kTown;
      // Labels with the tag bit have no text of their own and are passed over, as SearchedWordsOf
      // does with words that begin with "<".
      if ((word & fst::kLabelTagBit) == 0) text += *ctx.FetchString(word) + " ";
    }
    if (!passesSlot) texts.insert(text);
  }
  return texts;
}
Texts SearchedWordsOf(LayeredFstContext& ctx) {
  Texts texts;
  for (const Phrase& phrase : PhrasesOf(ctx)) {
    std::string text;
    for (const std::string& word : phrase.words) {
      // Brings the phrases into the shape of the lent words: "<tag>=0:1 rome=0:7" becomes "rome"
      // with a space behind it.
      if (word[0] != '<') text += word.substr(0, word.find('=')) + " ";
    }
    texts.insert(text);
  }
  return texts;
}

// Grammars that stand in each other, some of them in several places, some with states that outlive
// the utterance. Whatever happens to one of them shows in all that have it inside.
class SharedGuestsTest : public ::testing::Test {
 protected:
  struct Node {
    // Declared before the context, so that it is destroyed after it. A packed grammar reads from
    // these bytes while it lives.
    std::vector<std::byte> stored;
    Ref<LayeredFstContext> ctx;
    // What this grammar says without guests. Guests are kept beside it as positions in nodes_, so
    // that a change of one of them counts wherever it stands.
    Expected own;
    std::map<std::string, std::size_t> slots;
    std::vector<std::size_t> merged;
  };

  void AddGrammar(fst::TestRandom& random, bool lendsWords = false) {
    // The node is in place before it gets guests, because TakeGuests always works on the last one.
    Node& node = nodes_.emplace_back();
    for (int i = 0; i < 3; ++i)
      node.own.tuples.insert({random() % 3, random() % 3, random() % 3, random() % 3});
    constexpr Form kForms[] = {Form::Words, Form::Compiled, Form::Packed};
    node.stored = StoreGrammar(FullGrammar(node.own.tuples), kForms[random() % 3]);
    node.ctx = lendsWords ? LendingGrammar::Load(node.stored) : LoadGrammar(node.stored);
    TakeGuests(random);
  }
  // The last one gets new guests, of those that came before it.
  void TakeGuests(fst::TestRandom& random) {
    Node& node = nodes_.back();
    if (nodes_.size() == 1) return;
    // Only earlier grammars are picked, so none can get itself inside. As the last one stands in
    // no other, it is also always free to change its guests.
    const auto pick = [&] { return random() % (nodes_.size() - 1); };
    auto& slots = *node.ctx->QueryInterface<ICtxHostSlots>();
    for (const std::string slot : {"name", "town"}) {
      // Emptied in any case, so that in half of the cases the slot stays empty, whatever it had
      // before.
      slots.RemoveGuest(slot);
      node.slots.erase(slot);
      if (random.Percent(50)) continue;
      // Notes the guest in the model and hands it to the grammar in one go, so the two can't
      // differ.
      const std::size_t guest = node.slots[slot] = pick();
      slots.AddGuest(slot, nodes_[guest].ctx, false);
    }
    auto& merge = *node.ctx->QueryInterface<ICtxGuestMerge>();
    merge.RemoveGroup(0);
    node.merged.clear();
    if (random.Percent(60)) return;
    node.merged.push_back(pick());
    merge.AddGuest(nodes_[node.merged[0]].ctx, 0);
  }
  Texts PhrasesOfNode(const Node& node) const {
    Expected all = node.own;
    // Goes down into the guests each time instead of remembering their phrases. It ends because
    // guests come before their hosts.
    for (const auto& [slot, guest] : node.slots) all.slots[slot] = PhrasesOfNode(nodes_[guest]);
    for (const std::size_t guest : node.merged)
      all.merged.emplace_back(0, PhrasesOfNode(nodes_[guest]));
    return all.Phrases();
  }
  void ChangeSomething(Node& node, fst::TestRandom& random) {
    auto& fields = *node.ctx->QueryInterface<ICtxFieldActivation>();
    switch (random() % 5) {
      case 0:
        node.own.greet = !node.own.greet;
        if (node.own.greet) {
          node.ctx->QueryInterface<ICtxRuleActivation>()->ActivateRule("greet");
        } else {
          node.ctx->QueryInterface<ICtxRuleActivation>()->DeactivateRule("greet");
        }
        break;
      case 1:
        // Ranges don't add up, so the old one goes first. The field is then open, and the model
        // needs no filter.
        fields.ResetFields();
        node.own.start = random() % kFields;
        node.own.startsInside = node.own.start > 0;
        fields.ActivateField("F" + std::to_string(node.own.start), {}, FieldStatus::Open);
        break;
      case 2:
        // Decides only on whether states are kept. The phrases must not change, so the model isn't
        // told.
        node.ctx->Config().SetParam(kKeepSearchStates, random() % 2);
        break;
      case 3:
        // Changes the last grammar and not the one that was drawn, since only that one stands in
        // no other.
        TakeGuests(random);
        break;
      default:
        SearchAPart(node, random);
    }
  }
  // Meets states in an order of its own.
  void SearchAPart(Node& node, fst::TestRandom& random) {
    const SearchFst network = node.ctx->FetchSearchFst();
    // Any state met so far may be drawn again, so old and new ones are fetched in turns. That
    // makes grammars number their states in another order than a complete search would.
    std::vector<fst::StateId> met{network->GetInitialStateId()};
    for (int i = 0; i < 30; ++i) {
      const fst::FSTState state = network->FetchState(met[random() % met.size()], fst::kQueryAny);
      if (!state || state.Arcs().empty()) continue;
      const fst::FSTArc& arc = state.Arcs()[random() % state.Arcs().size()];
      if (arc.input != fst::kLabelNoInput) met.push_back(arc.target);
      // Somebody else begins meanwhile.
      if (i == 5 && random.Percent(30)) SearchAPart(nodes_[random() % nodes_.size()], random);
    }
  }

  // Neither adding nor removing at the end moves the others, so references to nodes stay valid.
  std::deque<Node> nodes_;
};

TEST_F(SharedGuestsTest, AreTheSameEverywhere) {
  std::vector<std::uint32_t> seeds(600);
  std::iota(seeds.begin(), seeds.end(), 1);
  // Here a guest of a guest numbers its states anew while the grammar around both keeps its own.
  seeds.push_back(2046235141u);
  for (const std::uint32_t seed : seeds) {
    SCOPED_TRACE(seed);
    fst::TestRandom random(seed);
    // Those with guests go first.
    while (!nodes_.empty()) nodes_.pop_back();
    // Only the last one lends its words, and it is the only one for which they are compared below.
    for (int i = 0; i < 5; ++i) AddGrammar(random, i == 4);
    for (int step = 0; step < 40; ++step) {
      ChangeSomething(nodes_[random() % nodes_.size()], random);
      // Drawn apart from the one that was changed. So a change is often seen through a host around
      // it, and several may pile up before a grammar is searched.
      const Node& node = nodes_[random() % nodes_.size()];
      ASSERT_EQ(TextsOf(*node.ctx), PhrasesOfNode(node)) << step;
      if (&node != &nodes_.back()) continue;
      const Texts searched = SearchedWordsOf(*node.ctx);
      // Words must be the same whether they are lent or searched, with all guests and at the
      // current state of fields and rules.
      ASSERT_EQ(LentWordsOf(*node.ctx), searched) << step;
    }
  }
}

}  // namespace
}  // namespace tessal
