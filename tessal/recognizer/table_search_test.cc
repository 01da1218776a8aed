// Tables heard from sound, in all the shapes that they take.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <iterator>
#include <list>
#include <memory>
#include <mutex>
#include <set>
#include <sstream>
#include <thread>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/fst_context.h"
#include "tessal/context/layers/guest_merge.h"
#include "tessal/context/layers/rules.h"
#include "tessal/context/list/list_context.h"
#include "tessal/platform/error.h"
#include "tessal/recognizer/recognizer.h"
#include "tessal/result/fm_sem_result.h"
#include "tessal/result/json/fm_sem_builder.h"
#include "tessal/search/all_contexts.h"
#include "tessal/tablectx/compiler/fuzzy_match_ctx_cpl.h"
#include "tessal/tablectx/fuzzy_match_host_context.h"
#include "tessal/tablectx/table_ctx.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/phrases.h"
#include "tessal/testing/spoken_phones.h"

namespace tessal {
namespace {

using Rows = std::vector<std::vector<std::string>>;

// Compiles small tables, alone or in the slots of a grammar, plays made-up speech to them and
// compares the rows that are found. MakeTable and Load turn rows into a context, Open puts it on a
// new recogniser, and Hear leaves its result in result_ and gives a short text of it. The larger
// tests compare a context with a long past against a fresh one that had the same changes. Others
// change slots, rules or merged tables during an utterance, from the callbacks of Recognise. A
// recogniser is reset before its context goes to another one.
std::vector<std::string> WordsOf(const std::string& text) {
  std::istringstream in(text);
  return {std::istream_iterator<std::string>(in), {}};
}

// The texts of the rows that fit best, and how many there are: "kala salona (1)".
std::string RowsOf(IResult& result) {
  const auto* const found = result.As<IFMSemResult>();
  // Tells a result of mere words from a table's result. The latter may still lack interpretations,
  // or have one with no rows, which gives "(0)".
  if (found == nullptr) return "words";
  if (found->GetNbrInterpretations() == 0) return "";
  const FMInterpretation& best = found->BorrowInterpretation(0);
  std::string text;
  for (const FMSlot& slot : best.slots) {
    // A slot holds a list of texts, a single text or something else. The last adds nothing here,
    // so such a slot can't be seen in the text.
    if (const auto* const words = std::get_if<std::vector<FMText>>(&slot.value)) {
      for (const FMText& word : *words) text += word.value_or("?") + " ";
    } else if (const auto* const word = std::get_if<FMText>(&slot.value)) {
      text += word->value_or("?") + " ";
    }
  }
  return text + "(" + std::to_string(best.nbrRows) + ")";
}

struct TableOptions {
  std::vector<std::byte> grammar{};  // hears the words; empty: a list that is made of them
  bool knowsPositions = true;
  Rows hints{};  // domain, category, and a word that hints at the domain
};

// Words are said as they are written, with pauses around them.
class TableSearchTest : public ::testing::Test, protected testing::SpokenPhones {
 protected:
  static constexpr const char* kSilence = "";

  TableSearchTest() { AddAnySpeech(); }

  // A type other than 0 overrides the one that is written in the stream. That way the same bytes
  // can be read as a plain grammar or as one that takes a table.
  Ref<ICtx> Load(std::vector<std::byte> bytes, StreamType type = 0) {
    MemoryResource* const memory = std::pmr::new_delete_resource();
    // The bytes move into a list, whose elements stay where they are when more are added. The
    // reader gets a reference to them, and they live as long as the fixture.
    const std::vector<std::byte>& kept = streams_.emplace_back(std::move(bytes));
    const BlockStreamReader stream(OpenMemoryReader(kept, memory), memory);
    return MakeCtxFactory().CreateAs(type != 0 ? type : stream.Type(), stream, model_);
  }

  Ref<ICtx> MakeTable(const std::vector<std::string>& columns, const Rows& rows,
                      const TableOptions& options = {}) {
    MemoryOutputStream out;
    FuzzyMatchCtxCpl compiler(model_, &out);
    if (!options.grammar.empty()) {
      MemoryResource* const memory = std::pmr::new_delete_resource();
      compiler.SetInputStream(ZR_FUZZYMATCHCTXCPL_INPUTSTREAMTYPE_ASRCONTEXT,
                              BlockStreamReader(OpenMemoryReader(options.grammar, memory), memory));
    }
    compiler.SetParam(kKnowsPositions, options.knowsPositions ? 1 : 0);
    AddRows(compiler, FuzzyMatchTable::Main, columns, rows);
    // The second table is made just for hints. Without them the compiler sees the main table
    // alone.
    if (!options.hints.empty()) {
      AddRows(compiler, FuzzyMatchTable::Second, {"domain", "category", "orthography"},
              options.hints);
    }
    compiler.Compile();
    return Load({out.bytes().begin(), out.bytes().end()});
  }
  // All but domains and categories is said.
  static void AddRows(FuzzyMatchCtxCpl& compiler, FuzzyMatchTable table,
                      const std::vector<std::string>& columns, const Rows& rows) {
    const auto isSaid = [](const std::string& column) {
      return column != "domain" && column != "category";
    };
    compiler.CreateTable(table);
    for (const std::string& column : columns) {
      constexpr std::uint32_t kSaid =
          ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE | ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY;
      const bool isMain = table == FuzzyMatchTable::Main;
      compiler.AddColumn(column, (isSaid(column) ? kSaid : 0) |
                                     (isMain ? ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE : 0));
    }
    // AddRow is called once ahead of the data and once behind each row, so two rows make three
    // calls.
    compiler.AddRow();
    for (const std::vector<std::string>& row : rows) {
      for (std::uint32_t column = 0; column < row.size(); ++column) {
        const std::vector<std::string> words = WordsOf(row[column]);
        const std::vector<std::string_view> texts(words.begin(), words.end());
        // The items below point into this vector and into words. It is therefore filled completely
        // before any address is taken, as a later push_back could move its elements, and both live
        // until the column is set.
        std::vector<TranscriptionItem> ways;
        for (const std::string& word : words) ways.push_back({TranscriptionType::Text, word, {}});
        std::vector<SpeakableData> said;
        for (std::size_t i = 0; i < words.size(); ++i) said.push_back({words[i], {&ways[i], 1}});
        // The columns are looked up by the place in the row, so a row mustn't have more cells than
        // there are columns.
        if (isSaid(columns[column])) {
          compiler.SetColumnSpeakableData(column, said);
        } else {
          compiler.SetColumnStrings(column, texts);
        }
      }
      compiler.AddRow();
    }
    compiler.EndTable();
  }

  // "lo <dish> no <town>", with a table in its slots.
  Ref<ICtx> MakeHost(const char* slots, const Ref<ICtx>& table) {
    const Ref<ICtx> host = MakeHost();
    host->QueryInterface<ICtxHostSlots>()->AddGuest(slots, table, false);
    return host;
  }
  Ref<ICtx> MakeHost() {
    return Load(testing::StoreGrammar(testing::SlotGrammar(model_, ".aeklnost", "lo", "no"),
                                      testing::Form::Compiled, "",
                                      BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE));
  }

  // Makes a recogniser for it, in place of the last one.
  void Open(const Ref<ICtx>& grammar) {
    // The assignment destroys the last recogniser before the grammar is added to the new one, so a
    // grammar that was loaded on the old one can be opened again.
    recognizer_ = std::make_unique<Recognizer>(searches_);
    // Tests compare answers of recognisers with different pasts, so what was learnt of a speaker
    // mustn't make a difference.
    recognizer_->Config().SetParam(ZR_REC_PARAM_SPEAKER_ADAPTATION, ZR_REC_SPEAKER_PROFILE_DISABLE);
    recognizer_->AddCtx(grammar);
    recognizer_->Open();
    recognizer_->SetAudioType(type_);
  }

  // Each letter becomes two phones, and two pause phones stand around the words: "lo no" gives
  // "##lloo##nnoo##".
  Frames SayWords(const std::string& text) {
    std::string phones = "##";
    for (const std::string& word : WordsOf(text)) {
      for (const char phone : word) phones.append(2, phone);
      phones += "##";
    }
    // Silence has no phones of its own, so it gets 16 more pause phones to be an utterance of some
    // length.
    if (text == kSilence) phones.append(16, '#');
    return Say(phones);
  }
  // Ends before there is a result.
  void BreakOff(const std::string& text) {
    // The answers of PushData are ignored and no result is fetched. This leaves the grammar as a
    // host would that gives up halfway.
    recognizer_->Start();
    for (const std::vector<std::byte>& frame : SayWords(text)) recognizer_->PushData(frame);
    recognizer_->Stop();
  }
  std::string Hear(const std::string& text) {
    // Recognise leaves its result in result_, where tests look for more than the short text that
    // is returned. The next call replaces it.
    Recognise(*recognizer_, SayWords(text));
    // Whatever rows are found, their JSON has to be readable by the builder. Results of mere words
    // skip this check.
    if (auto* const rows = result_->As<FMSemResult>()) {
      EXPECT_TRUE(JSONFMSemResultBuilder().Parse(rows->BorrowJSONString()))
          << rows->BorrowJSONString();
    }
    return RowsOf(*result_);
  }

  // Stands ahead of recognizer_ and is therefore destroyed after it, so the bytes outlive the
  // recogniser.
  std::list<std::vector<std::byte>> streams_;
  std::unique_ptr<Recognizer> recognizer_;
};

// Most words stand in several rows, alone and in pairs, and one pair in both orders with another.
// To find "tost kala" and not "tost" or "kala", a row has to account for all that was said.
const Rows kDishes = {{"tost"}, {"salat"}, {"tost kala"}, {"kala salat"}, {"salat tost"}, {"kala"}};
// All four pairs of two dishes and two towns. One word alone therefore fits two rows, and tests
// expect "tost (2)" until something decides between the towns.
const Rows kDishesInTowns = {
    {"tost", "salona"}, {"kala", "salona"}, {"tost", "kalat"}, {"kala", "kalat"}};

// A table is heard in two searches: the first one finds words, the second one the rows in which
// they stand.
TEST_F(TableSearchTest, FindsRows) {
  Open(MakeTable({"dish"}, kDishes));
  // The silence stands between two dishes, so that a row left over from the one before it would
  // show.
  for (const auto& [said, row] :
       {std::pair{"tost kala", "tost kala (1)"}, std::pair{"salat tost", "salat tost (1)"},
        std::pair{"kala", "kala (1)"}, std::pair{kSilence, ""}, std::pair{"tost", "tost (1)"}}) {
    EXPECT_EQ(Hear(said), row) << said;
  }
}

// Any speech fits the slots, the table hears its words, and only a row fits what was said in both.
// On networks, the grammar takes two frames at a time, and the table one.
TEST_F(TableSearchTest, FindsRowsInTheSlotsOfAGrammar) {
  for (const bool isNetwork : {false, true}) {
    SCOPED_TRACE(isNetwork ? "network" : "mixtures");
    // The fixture doesn't go back to mixtures, so these have to take the first turn.
    if (isNetwork) BecomeNetwork();
    // Pairs a slot of the grammar with a column of the table: the dish slot takes "food", the town
    // slot "city". One guest fills both slots, so that a row can be checked against both.
    Open(MakeHost("<dish>:<food>,<town>:<city>", MakeTable({"food", "city"}, kDishesInTowns)));
    for (const ParamValue batchSize : {1u, 4u, 24u}) {
      SCOPED_TRACE(batchSize);
      // Set between utterances on a recogniser that is already open; the rows mustn't depend on
      // it.
      recognizer_->Config().SetParam(DISTCALC_PARAM_BATCHSIZE, batchSize);
      for (const auto& [said, row] :
           {std::pair{"lo tost no kalat", "tost kalat (1)"},
            std::pair{"lo kala no salona", "kala salona (1)"}, std::pair{kSilence, ""},
            std::pair{"lo tost no salona", "tost salona (1)"}}) {
        EXPECT_EQ(Hear(said), row) << said;
      }
    }
  }
}

// A grammar that was stored like any other is read for what its slots get.
TEST_F(TableSearchTest, TheSameFileTakesATableOrGrammars) {
  BecomeNetwork();  // mixtures get used to the background
  authoring::GrammarSpec spec;
  for (const char* word : {"lo", "no", "tost", "kala", "salona", "kalat"}) {
    spec.words.push_back({word, {word}});
  }
  // Replaces the phrases but keeps the words, so the grammar and what goes into its slots are made
  // of the same six words.
  const auto store = [&](std::vector<std::string> phrases) {
    spec.phrases = std::move(phrases);
    return authoring::ArchiveToBytes(*authoring::MakeGrammar(model_, spec));
  };
  for (const bool isTable : {false, true}) {
    SCOPED_TRACE(isTable);
    const Ref<ICtx> grammar =
        Load(store({"lo <food> no <city>"}),
             isTable ? BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE : kLayeredFstCtxStream);
    auto& slots = *grammar->QueryInterface<ICtxHostSlots>();
    // A table is one guest for both slots, with columns named for them. Grammars are added one by
    // one, by the name of a slot.
    if (isTable) {
      slots.AddGuest("<food>:<food>,<city>:<city>", MakeTable({"food", "city"}, kDishesInTowns),
                     false);
    } else {
      slots.AddGuest("food", Load(store({"tost", "kala"})), false);
      slots.AddGuest("city", Load(store({"salona", "kalat"})), false);
    }
    Open(grammar);
    for (const auto& [said, row] : {std::pair{"lo tost no salona", "tost salona (1)"},
                                    std::pair{"lo kala no kalat", "kala kalat (1)"}}) {
      const std::string rows = Hear(said);
      const auto* const words = result_->As<NBestResult>();
      // With grammars in the slots the result is the sentence itself, with a table it is the row
      // without "lo" and "no".
      EXPECT_EQ(words != nullptr ? words->FetchHypothesisText(0) : rows, isTable ? row : said);
    }
  }
}

// A phone book beside a table, in a grammar that stays on the recogniser. The table needn't have heard
// anything in what is said to others.
TEST_F(TableSearchTest, HearsAPhoneBookThatIsEditedBesideATable) {
  BecomeNetwork();  // mixtures get used to the background
  const authoring::GrammarSpec spec{.words = {{"lo", {"lo"}}, {"no", {"no"}}},
                                    .phrases = {"lo <food> no <city>", "no <who>"}};
  const Ref<ICtx> grammar = Load(authoring::ArchiveToBytes(*authoring::MakeGrammar(model_, spec)),
                                 BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE);
  auto& slots = *grammar->QueryInterface<ICtxHostSlots>();
  slots.AddGuest("<food>:<food>,<city>:<city>", MakeTable({"food", "city"}, kDishesInTowns), false);
  Open(grammar);
  const auto people = NewRef<ListContext>(model_, ListIds::Spellings, 32u);
  for (const std::string name : {"tanes", "leta", "osan", "sanolo", "lankes"}) {
    // The list is taken out before it is edited and put back behind Commit. It keeps its entries,
    // so the third turn has three names. In the first turn there is nothing to take out yet.
    slots.RemoveGuest("who");
    const TranscriptionItem said{TranscriptionType::Text, name, {}};
    people->AddEntries({{{.spelling = name, .userId = {}, .items = {&said, 1}}}});
    people->Commit();
    slots.AddGuest("who", people, false);
    // The phrase "no <who>" needs no table. There is still an interpretation, but no row belongs
    // to it; the name is among the items of its first slot.
    EXPECT_EQ(Hear("no " + name), "(0)");
    const auto* const rows = result_->As<IFMSemResult>();
    ASSERT_TRUE(rows != nullptr && rows->GetNbrInterpretations() != 0) << name;
    EXPECT_EQ(rows->BorrowInterpretation(0).slots.at(0).items.back().text, name);
    // A sentence with the table follows each edit, to show that the table still works beside the
    // changed list.
    EXPECT_EQ(Hear("lo tost no kalat"), "tost kalat (1)");
  }
}

// Shows results in a thread of its own, which lets them go.
class Screen {
 public:
  void Show(Ref<IResult> result) {
    const std::lock_guard lock(mutex_);
    results_.push_back(std::move(result));
  }
  // What was shown of all of them.
  std::vector<std::string> Close() {
    // The flag is set first, then the thread is awaited. Once it has ended nobody else touches
    // shown_, so that needs no lock. Close has to be called, since a std::thread that is destroyed
    // before it was joined ends the program.
    isClosed_ = true;
    thread_.join();
    return shown_;
  }

 private:
  // The lock is held just while the result leaves the list. Its texts are read without it, so Show
  // doesn't wait for them.
  Ref<IResult> Take() {
    const std::lock_guard lock(mutex_);
    if (results_.empty()) return nullptr;
    Ref<IResult> result = std::move(results_.front());
    results_.pop_front();
    return result;
  }
  void Run() {
    for (bool isLastTurn = false; !isLastTurn;) {
      // The flag is read before the list is emptied. A result that was added ahead of Close is
      // thus still taken in the last turn; reading the flag afterwards could miss one that came in
      // between.
      isLastTurn = isClosed_;
      while (const Ref<IResult> result = Take()) {
        const auto* const words = result->As<NBestResult>();
        // Holds the grammar for this turn, so that its last reference, like that of the result,
        // may be given up in this thread.
        const Ref<ICtx> grammar(result->BorrowCtx());
        shown_.push_back(words ? words->FetchHypothesisText(0).value_or("?") : RowsOf(*result));
      }
      std::this_thread::yield();
    }
  }

  std::mutex mutex_;
  std::list<Ref<IResult>> results_;
  std::vector<std::string> shown_;
  std::atomic<bool> isClosed_ = false;
  // Starts to run while the Screen is constructed. It stands last because Run uses all the members
  // above it.
  std::thread thread_{[this] { Run(); }};
};

// Meanwhile the first one listens on, edits its grammars, and ends.
TEST_F(TableSearchTest, ResultsMayGoToAnotherThread) {
  BecomeNetwork();  // mixtures get used to the background
  Screen screen;
  std::vector<std::string> expected;
  for (int run = 0; run < 3; ++run) {
    const authoring::GrammarSpec spec{.words = {{"lo", {"lo"}}, {"no", {"no"}}},
                                      .phrases = {"lo <food> no <city>", "no <who>"}};
    const auto stored = authoring::ArchiveToBytes(*authoring::MakeGrammar(model_, spec));
    const Ref<ICtx> rows = Load(stored, BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE);
    const Ref<ICtx> words = Load(stored);
    const Ref<ICtx> table = MakeTable({"food", "city"}, kDishesInTowns);
    rows->QueryInterface<ICtxHostSlots>()->AddGuest("<food>:<food>,<city>:<city>", table, false);
    // Three runs with three names and two grammars give 18 results, and their order has to be
    // kept.
    for (const std::string name : {"tanes", "leta", "osan"}) {
      const auto people = NewRef<ListContext>(model_, ListIds::Spellings, 32u);
      const TranscriptionItem said{TranscriptionType::Text, name, {}};
      people->AddEntries({{{.spelling = name, .userId = {}, .items = {&said, 1}}}});
      people->Commit();
      words->QueryInterface<ICtxHostSlots>()->AddGuest("who", people, false);
      for (const auto& [grammar, text, answer] :
           {std::tuple(words, "no " + name, "no " + name),
            std::tuple(rows, std::string("lo tost no kalat"), std::string("tost kalat (1)"))}) {
        Open(grammar);
        Recognise(*recognizer_, SayWords(text));
        // Leaves result_ null, so this thread keeps no reference and the screen can be the last to
        // let go.
        screen.Show(std::exchange(result_, nullptr));
        expected.push_back(answer);
      }
    }
    // The recogniser ends here, and the grammars with the end of the run, while the screen may
    // still hold results of theirs.
    recognizer_.reset();
  }
  EXPECT_EQ(screen.Close(), expected);
}

// "no" is also heard inside of names and towns, and people don't pause between words.
TEST_F(TableSearchTest, FindsRowsThatHaveTheWordsOfTheGrammarInside) {
  const Rows rows = {{"kala", "oslo"},
                     {"tanok", "oslo"},
                     {"kala", "tenosa"},
                     {"tanok", "tenosa"},
                     {"tanok", "alket"}};
  for (const bool isNetwork : {false, true}) {
    SCOPED_TRACE(isNetwork ? "network" : "mixtures");
    if (isNetwork) BecomeNetwork();
    Open(MakeHost("<dish>:<food>,<town>:<city>", MakeTable({"food", "city"}, rows)));
    // Unlike SayWords this puts no pauses between words: "lo", "tanok", "no" and "tenosa" become
    // one stretch of sound with three times "no" in it.
    const auto hear = [&](const std::string& said) {
      std::string phones = "##";
      for (const char phone : said) phones.append(2, phone);
      Recognise(*recognizer_, Say(phones + "##"));
      return RowsOf(*result_);
    };
    for (const std::vector<std::string>& row : rows) {
      EXPECT_EQ(hear("lo" + row[0] + "no" + row[1]), row[0] + " " + row[1] + " (1)");
    }
    // Here "no" is heard just once, inside "tanok". The row with "tanok" and "alket" would need
    // another one between its two words, so nothing may be found.
    EXPECT_EQ(hear("lotanokalket"), "");  // that inside of the name doesn't do for one of its own
  }
}

// The town's last word, said slowly, fits the "no" of the sentence better than that one itself does.
TEST_F(TableSearchTest, FindsRowsThatEndLikeAWordOfTheGrammar) {
  const Rows rows = {{"kala", "set no"}, {"tanes", "set no"}, {"kala", "set ela"}};
  Open(MakeHost("<dish>:<food>,<town>:<city>", MakeTable({"food", "city"}, rows)));
  for (const char* food : {"kala", "tanes"}) {
    std::string phones = "##lloo";
    for (const char phone : std::string(food)) phones.append(2, phone);
    // The "no" of the sentence gets one phone for each letter, the one that ends the town several.
    // The end of the town must not be taken for the word between the slots.
    Recognise(*recognizer_, Say(phones + "nosseettnnnnnnoooooo##"));
    EXPECT_EQ(RowsOf(*result_), food + std::string(" set no (1)"));
  }
}

// Each row has one of two words at each place. With a few words missing, others fit as well.
TEST_F(TableSearchTest, HearsAllWordsOfLongRows) {
  constexpr const char* kWords[][2] = {{"kala", "tost"}, {"nesa", "lok"},  {"oslo", "kent"},
                                       {"telo", "sna"},  {"alke", "noto"}, {"seko", "lant"},
                                       {"tano", "kelo"}, {"stal", "eno"}};
  Rows rows;
  for (unsigned i = 0; i != 256; ++i) {
    std::string text;
    // Bit k of the row's number chooses the word at place k. Row 85 has the bits 0, 2, 4 and 6,
    // which gives "tost nesa kent telo noto seko kelo stal".
    for (unsigned k = 0; k != 8; ++k)
      text += std::string(k == 0 ? "" : " ") + kWords[k][i >> k & 1];
    rows.push_back({text});
  }
  Open(MakeTable({"text"}, rows));
  // Row 0 takes the first word everywhere and 255 the second; 85 and 102 mix them, so both words
  // are tried at each place.
  for (const unsigned i : {0u, 85u, 102u, 255u}) EXPECT_EQ(Hear(rows[i][0]), rows[i][0] + " (1)");
}

// The words of the grammar around a table get their texts when the rows are known.
TEST_F(TableSearchTest, TheGrammarStaysUntilTheRowsAreFound) {
  BecomeNetwork();  // mixtures get used to the background
  const auto makeTowns = [this](const char* town) -> Ref<ICtx> {
    return authoring::MakeGrammar(model_, {.words = {{town, {town}}}, .phrases = {town}});
  };
  const Ref<ICtx> host = MakeHost("<dish>:<food>", MakeTable({"food"}, {{"tost"}, {"kala"}}));
  auto& slots = *host->QueryInterface<ICtxHostSlots>();
  const Ref<ICtx> towns = makeTowns("oslo");
  const Ref<ICtx> others = makeTowns("kelo");
  Open(host);
  const Frames said = SayWords("lo kala no oslo");
  std::string expected;
  std::size_t nbrCalls = 0;
  // The first time it isn't changed, then from the last frame on.
  for (std::size_t changedAt = 0; changedAt <= nbrCalls;
       changedAt = std::max(changedAt + 1, said.size())) {
    slots.AddGuest("town", towns, false);
    // Counted anew in each turn, and the loop goes by the last count. It ends when the change
    // would come behind the last call.
    nbrCalls = 0;
    const auto change = [&] {
      // The count is raised first and so starts at 1. With changedAt at 0 it never matches, which
      // leaves the first turn without a change.
      if (++nbrCalls != changedAt) return;
      try {
        slots.AddGuest("town", others, false);
      } catch (const StateError&) {
      }
    };
    Recognise(*recognizer_, said, [] {}, [](NBestResult&) {}, change);
    const std::string heard(result_->As<FMSemResult>()->BorrowJSONString());
    // The turn without a change gives the JSON that all later turns are compared with.
    if (expected.empty()) expected = heard;
    ASSERT_EQ(heard, expected) << changedAt;
  }
  // The word from the slot beside the table has to be in the JSON, or the comparisons above would
  // say nothing about its text.
  EXPECT_NE(expected.find("oslo"), std::string::npos) << expected;
}

// Copies the interpretations, because result_ is replaced by the next utterance while they are
// still to be compared. The result has to be one of a table, which isn't checked.
std::vector<FMInterpretation> AnswersOf(IResult& result) {
  std::vector<FMInterpretation> answers;
  const auto& found = *result.As<IFMSemResult>();
  for (std::size_t i = 0; i != found.GetNbrInterpretations(); ++i) {
    answers.push_back(found.BorrowInterpretation(i));
  }
  return answers;
}

// Rows of few words, which are also the names of the columns; utterances about them, and what a
// host activates in between.
struct RandomTask {
  struct Activation {
    std::optional<std::string> expression;
    std::uint32_t weight;
  };
  static constexpr std::array kWords = {"tost", "kala", "salat", "oslo", "kelo", "netta"};
  static constexpr std::ptrdiff_t kNbrRows = 12;

  // The seed chooses the setting: odd ones use a host, and of each four the first two know
  // positions. The test merges tables in the first four of each eight, so 16 seeds try each of the
  // eight combinations twice.
  explicit RandomTask(std::uint32_t seed)
      : random(seed), isInHost(seed % 2 != 0), knowsPositions(seed % 4 < 2) {
    std::set<std::vector<std::string>> different;
    // The set drops rows that were drawn twice, so the loop goes on until there are twelve
    // different ones. Rows come out sorted, not in the order in which they were drawn.
    while (different.size() != kNbrRows) {
      different.insert({random.Percent(30) ? Word() + " " + Word() : Word(), Word()});
    }
    rows.assign(different.begin(), different.end());
  }

  std::string Word() { return kWords[random() % kWords.size()]; }
  Activation Activate() {
    constexpr std::uint32_t kWeights[] = {0, 10000, 4800, 5200, 6000};
    // Without an expression all rows are meant, and 5000 puts them back to where they began, as
    // FindsWhatIsActivated shows.
    if (random.Percent(30)) return {std::nullopt, 5000};
    return {(random.Percent(50) ? "tost=" : "kala=") + Word(), kWeights[random() % 5]};
  }
  std::string Speak() {
    const std::vector<std::string>& row = rows[random() % rows.size()];
    // A tenth of the utterances are silent, and some of the others have just the second column,
    // which may fit several rows. In a host that also leaves out the "lo" and "no" of its
    // sentence.
    if (random.Percent(10)) return "";
    if (random.Percent(30)) return row[1];
    return isInHost ? "lo " + row[0] + " no " + row[1] : row[0] + " " + row[1];
  }

  fst::TestRandom random;
  bool isInHost, knowsPositions;
  Rows rows;
};

// A table that was searched, activated and broken off before finds what a fresh one does, and so do
// merged tables that have its rows.
TEST_F(TableSearchTest, AlwaysAnswersLikeAFreshTable) {
  BecomeNetwork();  // mixtures get used to the background
  std::size_t nbrFound = 0;
  for (std::uint32_t seed = 0; seed != 16; ++seed) {
    SCOPED_TRACE(seed);
    RandomTask task(seed);
    const auto open = [&](bool isMerged) {
      const auto make = [&](std::ptrdiff_t first, std::ptrdiff_t end) {
        const Rows rows(task.rows.begin() + first, task.rows.begin() + end);
        return MakeTable({"tost", "kala"}, rows, {.knowsPositions = task.knowsPositions});
      };
      // Merged tables get the same twelve rows in parts of three, five and four. The first one is
      // what is opened and activated.
      const Ref<ICtx> table = make(0, isMerged ? 3 : task.kNbrRows);
      if (isMerged) {
        table->QueryInterface<ITableCtxMerge>()->AddMergeCtx(make(3, 8));
        table->QueryInterface<ITableCtxMerge>()->AddMergeCtx(make(8, task.kNbrRows));
      }
      Open(task.isInHost ? MakeHost("<dish>:<tost>,<town>:<kala>", table) : table);
      return table;
    };
    const auto activate = [](ICtx& table, const RandomTask::Activation& activation) {
      table.QueryInterface<ITableCtxData>()->Activate(activation.expression, activation.weight);
    };

    const Ref<ICtx> used = open(seed % 8 < 4);
    std::vector<RandomTask::Activation> activations;
    for (int utterance = 0; utterance != 8; ++utterance) {
      // Every activation is noted as it is made, because those from earlier utterances still count
      // and the fresh table needs all of them.
      if (task.random.Percent(50)) activate(*used, activations.emplace_back(task.Activate()));
      if (task.random.Percent(20)) BreakOff("salat");
      const std::string said = task.Speak();
      Hear(said);
      const std::vector<FMInterpretation> answers = AnswersOf(*result_);
      nbrFound += answers.size();

      // Put aside because open replaces recognizer_. Otherwise the used recogniser would end here,
      // and with it the past that the test is about.
      std::unique_ptr<Recognizer> recognizer = std::move(recognizer_);
      // Whether the fresh table is merged is drawn independently of the used one, so merged and
      // whole tables are also compared with each other.
      const Ref<ICtx> fresh = open(task.random.Percent(50));
      // Applied in the order in which they were made, as a later activation may undo an earlier
      // one.
      for (const RandomTask::Activation& activation : activations) activate(*fresh, activation);
      Hear(said);
      EXPECT_EQ(AnswersOf(*result_), answers) << utterance << ": " << said;
      recognizer_ = std::move(recognizer);
    }
  }
  // Two empty answers are equal as well, so enough rows have to be found for the comparison to
  // mean something.
  EXPECT_GT(nbrFound, 100u);
}

// "ta" or "lo", a dish of the table, "no" and a town. One way to begin is a rule that can be
// switched off, and so is one of the two towns that each grammar of towns has.
class TableBetweenTownsTest : public TableSearchTest {
 protected:
  // The first town of each pair is behind the rule, the second can be said whether the rule is on
  // or off.
  static constexpr const char* kTowns[][2] = {
      {"oslo", "kelo"}, {"netta", "salona"}, {"kalat", "salat"}};
  struct Grammars {
    std::array<Ref<ICtx>, 3> towns;  // the third one stands in the second, too
    Ref<ICtx> host;
  };

  // An epsilon arc with the label of the rule leads to a state of its own, and the word goes on
  // from there to state 1. Switching the rule off closes this way and leaves the others from state
  // 0 open.
  static void AddRule(testing::GrammarData& data, fst::StateId state, const char* said,
                      fst::Weight weight) {
    constexpr fst::Label kRule = 0x40000010;
    data.fst.AddState(state, fst::FSTFlagStateIsTagged);
    data.AddEpsilon(0, state, kRule);
    data.AddWordArc(state, data.AddWord(said), 1, weight);
    data.extInfo->AddActivatable(kRule, said, {&state, 1});
  }
  Grammars Make(testing::Form form) {
    Grammars made;
    for (std::size_t i = 0; i != made.towns.size(); ++i) {
      testing::GrammarData data(model_, ".aeklnost");
      data.fst.AddState(0, fst::FSTFlagStateIsTagged);
      data.fst.AddState(1, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
      data.fst.SetInitialState(0);
      data.AddWord("");
      AddRule(data, 2, kTowns[i][0], 40);
      data.AddWordArc(0, data.AddWord(kTowns[i][1]), 1, 60);
      made.towns[i] = Load(testing::StoreGrammar(std::move(data), form));
    }
    // Towns of the third grammar are thus also heard where the second one stands in a slot, and a
    // rule switched in the third has to show there.
    made.towns[1]->QueryInterface<ICtxGuestMerge>()->AddGuest(made.towns[2], 0);
    testing::GrammarData data = testing::SlotGrammar(model_, ".aeklnost", "lo", "no");
    AddRule(data, 5, "ta", 80);
    made.host =
        Load(testing::StoreGrammar(std::move(data), form, "", BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE));
    made.host->Config().SetParam(kFollowLmFactor, kSlotGuestsFollow);
    // Fills the dish slot alone. The town slot stays empty until a test or a change puts one of
    // the grammars in.
    made.host->QueryInterface<ICtxHostSlots>()->AddGuest(
        "<dish>:<food>", MakeTable({"food"}, {{"tost"}, {"kala"}}), false);
    return made;
  }

  using Change = std::function<void(Grammars&)>;
  // A change gets its grammars as an argument instead of holding them, so it can be applied to the
  // used ones and later again to fresh ones.
  Change ChooseChange(fst::TestRandom& random) {
    // Both numbers are drawn whether or not the chosen kind of change uses them, so that each
    // change takes the same three draws.
    const std::uint32_t which = random() % 4, value = random() % 4;
    switch (random() % 6) {
      case 0:
      case 1:
        return [=](Grammars& grammars) {
          // In one of four cases the slot is emptied; else one of the three grammars of towns goes
          // in, in place of what was there.
          auto& slots = *grammars.host->QueryInterface<ICtxHostSlots>();
          which < 3 ? slots.AddGuest("town", grammars.towns[which], false)
                    : slots.RemoveGuest("town");
        };
      case 2:
      case 3:
        return [=](Grammars& grammars) {
          // With 3 the host's own rule is meant, which is the "ta" at the beginning; smaller
          // numbers mean the rule of one grammar of towns.
          ICtx& changed = which < 3 ? *grammars.towns[which] : *grammars.host;
          auto& rules = *changed.QueryInterface<ICtxRuleActivation>();
          value < 2 ? rules.ActivateAllRules() : rules.DeactivateAllRules();
        };
      case 4:
        return [=](Grammars& grammars) {
          grammars.host->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, value == 0 ? 1 : 0);
        };
      default:
        return [=, this](Grammars& grammars) {
          // This setting is made while the host is on no recogniser. The test opens the host again
          // before it listens the next time. Fresh grammars aren't loaded yet when they get the
          // change.
          if (grammars.host->IsLoadedOnRecognizer()) recognizer_.reset();
          grammars.host->Config().SetParam(kLmFactor, 100 * value);
        };
    }
  }
  // Gives the whole JSON and not just the best row, so that any difference shows. After a single
  // search there are words instead of rows, and their JSON is used.
  std::string HearAll(const std::string& said) {
    Hear(said);
    if (auto* const rows = result_->As<FMSemResult>()) return rows->BorrowJSONString();
    return result_->As<NBestResult>()->BorrowJSONString();
  }
};

// What is heard between the changes of a host leaves no traces.
TEST_F(TableBetweenTownsTest, AnswersLikeOneThatWasChangedBeforeItWasHeard) {
  BecomeNetwork();  // mixtures get used to the background
  std::size_t nbrFound = 0;
  for (std::uint32_t seed = 0; seed != 24; ++seed) {
    SCOPED_TRACE(seed);
    fst::TestRandom random(seed);
    const testing::Form form = seed % 2 == 0 ? testing::Form::Compiled : testing::Form::Words;
    Grammars used = Make(form);
    std::vector<Change> changes;
    for (int step = 0; step != 24; ++step) {
      // Noted and applied in one step. The fresh grammars later get the whole list, including
      // changes behind which nothing was said.
      changes.push_back(ChooseChange(random));
      changes.back()(used);
      // Somebody else uses the towns.
      if (random.Percent(30)) testing::PhrasesOf(*used.towns[random() % 3]);
      // In about half of the steps nothing is said, so several changes may pile up before the used
      // grammars are heard again.
      if (random.Percent(50)) continue;
      const std::string said = std::string(random.Percent(30) ? "ta" : "lo") + " kala no " +
                               kTowns[random() % 3][random() % 2];
      if (!recognizer_) Open(used.host);
      const std::string heard = HearAll(said);

      // Keeps the used recogniser while the fresh grammars get one of their own. Moving it away
      // also leaves recognizer_ empty for the changes that are repeated below.
      std::unique_ptr<Recognizer> recognizer = std::move(recognizer_);
      Grammars fresh = Make(form);
      for (const Change& change : changes) change(fresh);
      Open(fresh.host);
      ASSERT_EQ(heard, HearAll(said)) << step << ": " << said;
      nbrFound += RowsOf(*result_) == "kala (1)";
      recognizer_ = std::move(recognizer);
    }
    // The next seed makes other grammars, and the empty pointer tells its first utterance to open
    // them.
    recognizer_.reset();
  }
  EXPECT_GT(nbrFound, 20u);  // of some 290: often the changes leave no town, or no way to begin
}

// Until the utterance ends, some towns go on showing states from before the change.
TEST_F(TableBetweenTownsTest, HearsTownsThatWereSwitchedOnWhileItListened) {
  BecomeNetwork();  // mixtures get used to the background
  for (const testing::Form form :
       {testing::Form::Compiled, testing::Form::Packed, testing::Form::Words}) {
    SCOPED_TRACE(static_cast<int>(form));
    const Grammars grammars = Make(form);
    grammars.host->QueryInterface<ICtxHostSlots>()->AddGuest("town", grammars.towns[0], false);
    auto& rules = *grammars.towns[0]->QueryInterface<ICtxRuleActivation>();
    Open(grammars.host);
    const std::string said = "lo kala no oslo";
    const std::string expected = HearAll(said);
    rules.DeactivateAllRules();
    // Makes sure that the rule matters for this sentence. If it didn't, the comparison at the end
    // would hold even if the rule had stayed off.
    EXPECT_NE(HearAll(said), expected);
    std::size_t nbrCalls = 0;
    Recognise(
        *recognizer_, SayWords(said), [] {}, [](NBestResult&) {},
        [&] {
          // Switches the rule on at the tenth call, in the midst of the utterance. The result of
          // that one isn't checked; the utterance behind it has to be as it was at first.
          if (++nbrCalls == 10) rules.ActivateAllRules();
        });
    EXPECT_EQ(HearAll(said), expected);
    recognizer_.reset();
  }
}

// The same when somebody else listened to them, in another grammar. The towns that are switched on
// may also stand in those that both grammars have.
TEST_F(TableBetweenTownsTest, HearsTownsThatWereSwitchedOnWhileAnotherGrammarListened) {
  BecomeNetwork();  // mixtures get used to the background
  // Both have the same towns; both have the second towns and the third, which stand inside, are
  // switched; or the host has these by way of the second and the other grammar has them directly.
  const struct {
    std::size_t inHost, inOther, switched;
  } kCases[] = {{0, 0, 0}, {1, 1, 2}, {1, 2, 2}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(::testing::Message() << c.inHost << ' ' << c.inOther << ' ' << c.switched);
    const Grammars grammars = Make(testing::Form::Packed);
    grammars.host->QueryInterface<ICtxHostSlots>()->AddGuest("town", grammars.towns[c.inHost],
                                                             false);
    const Ref<ICtx> other = Load(testing::StoreGrammar(
        testing::SlotGrammar(model_, ".aeklnost", "lo", "no"), testing::Form::Compiled));
    auto& slots = *other->QueryInterface<ICtxHostSlots>();
    // The towns go into the dish slot here, so "lo" and a town is all that has to be said to reach
    // them.
    slots.AddGuest("dish", grammars.towns[c.inOther], false);
    auto& rules = *grammars.towns[c.switched]->QueryInterface<ICtxRuleActivation>();
    const std::string town = kTowns[c.switched][0];
    const std::string said = "lo kala no " + town;

    Open(grammars.host);
    const std::string expected = HearAll(said);
    rules.DeactivateAllRules();
    EXPECT_NE(HearAll(said), expected);
    // Both recognisers have to live at once, as the host's one listens while the other is in the
    // middle of its utterance.
    std::unique_ptr<Recognizer> recognizer = std::move(recognizer_);
    Open(other);
    int nbrFrames = 0;
    Recognise(*recognizer_, SayWords("lo " + town), [&] {
      // At the tenth frame the rule is switched on, and the first recogniser hears a whole
      // sentence before the other one gets its next frame.
      if (++nbrFrames != 10) return;
      rules.ActivateAllRules();
      Recognise(*recognizer, SayWords(said));
    });
    // HearAll listens on recognizer_, so the host's recogniser has to come back for the last
    // comparison.
    std::swap(recognizer_, recognizer);
    EXPECT_EQ(HearAll(said), expected);
    recognizer_.reset();
  }
}

// The others may go between two utterances, but not within one.
TEST_F(TableSearchTest, LetsMergedTablesGoWhileItIsLoaded) {
  const Ref<ICtx> table = MakeTable({"food", "city"}, {{"tost", "salona"}, {"kala", "salona"}});
  auto& merge = *table->QueryInterface<ITableCtxMerge>();
  merge.AddMergeCtx(MakeTable({"food", "city"}, {{"salat", "oslo"}, {"tost", "oslo"}}));
  Open(table);
  std::size_t nbrRefused = 0;
  // Tries at each call of the utterance and counts the refusals, where an exception would
  // otherwise end the test.
  const auto tryToClear = [&] {
    try {
      merge.ClearMerge();
    } catch (const StateError&) {
      ++nbrRefused;
    }
  };
  Recognise(*recognizer_, SayWords("oslo tost"), [] {}, [](NBestResult&) {}, tryToClear);
  EXPECT_EQ(RowsOf(*result_), "tost oslo (1)");
  // More refusals than frames show that the tables are also held behind the first search, when the
  // rows are looked for.
  EXPECT_GT(nbrRefused, SayWords("oslo tost").size());
  merge.ClearMerge();
  // Without the merged table no row has "oslo", so "tost" alone decides and gives the row that was
  // in the first table all along.
  EXPECT_EQ(Hear("oslo tost"), "tost salona (1)");
  EXPECT_EQ(Hear("salona kala"), "kala salona (1)");
}

// A grammar inside the table hears whole sentences. Its words that stand in the table have texts
// that say so, and a slot of the host may take what a tag encloses: "lo <dish> no [nu#m: ...]".
TEST_F(TableSearchTest, FindsRowsByTheWordsOfAGrammarInside) {
  constexpr std::uint32_t kInner = fst::FSTFlagStateIsTagged;
  constexpr fst::Label kTag = 0x40000001;
  testing::GrammarData data(model_, ".aeklnost");
  for (const fst::StateId state : {0u, 1u, 2u, 3u, 4u, 5u}) data.fst.AddState(state, kInner);
  data.fst.AddState(6, kInner | fst::FSTFlagStateIsFinal);
  data.fst.SetInitialState(0);
  data.extInfo->AddTag(kTag, "nu#m", {});
  data.AddWord("");
  // The text may carry a mark that isn't spoken, while the sound is the word alone. Each word
  // leads to the next state, so words added from the same state are alternatives.
  const auto addWord = [&](fst::StateId from, const std::string& sound, const char* mark = "") {
    data.AddWordArc(from, data.AddWord(sound + mark, 0, sound), from + 1);
  };
  addWord(0, "lo");
  addWord(1, "tost", "\uFFFDd");
  addWord(1, "kala", "\uFFFDd");
  addWord(2, "no");
  // The same label stands on this arc and on the one from state 5 to state 6, and what is said
  // between the two is what the tag encloses.
  data.AddEpsilon(3, 4, kTag);
  addWord(4, "oslo");
  addWord(4, "kelo");
  data.AddEpsilon(5, 6, kTag);
  const Ref<ICtx> table =
      MakeTable({"food", "city"}, kDishesInTowns,
                {.grammar = testing::StoreGrammar(std::move(data), testing::Form::Compiled)});

  Open(table);
  // The town has no mark and isn't in the table, so the dish alone counts and fits the rows of
  // both cities.
  EXPECT_EQ(Hear("lo tost no oslo"), "tost (2)");
  EXPECT_EQ(Hear(kSilence), "");
  recognizer_.reset();
  Open(MakeHost("<dish>:<food>,<town>:<nu#m>", table));
  EXPECT_EQ(Hear("lo kala no kelo"), "kala (2)");
  const FMInterpretation found = AnswersOf(*result_).at(0);
  // The town is looked up by the name of the host's slot. It comes from the tag and not from a
  // row, so two rows still fit while the slot has just "kelo".
  const auto town = std::ranges::find(found.slots, "town", &FMSlot::name);
  ASSERT_NE(town, found.slots.end());
  ASSERT_EQ(town->items.size(), 1u);
  EXPECT_EQ(town->items[0].text, "kelo");
}

// Words outside the rows tell which domain is meant.
TEST_F(TableSearchTest, TakesHintsAtDomains) {
  for (const bool knowsPositions : {true, false}) {
    Open(MakeTable({"domain", "name"}, {{"songs", "tost"}, {"songs", "kala"}, {"food", "tost"}},
                   {.knowsPositions = knowsPositions,
                    .hints = {{"songs", "verb", "kelo"}, {"food", "verb", "netta"}}}));
    // The hint works ahead of the name and behind it. Without its word "tost" would fit a song and
    // a food alike.
    for (const auto& [said, row] :
         {std::pair{"kelo tost", "songs tost (1)"}, std::pair{"netta tost", "food tost (1)"},
          std::pair{kSilence, ""}, std::pair{"tost kelo", "songs tost (1)"}}) {
      EXPECT_EQ(Hear(said), row) << said;
    }
    // No hint this time, so both domains stay and each makes an interpretation of its own.
    Hear("tost");
    EXPECT_EQ(AnswersOf(*result_).size(), 2u);
  }
}

// Without a new start, too. The host may choose other rows when a result has come.
TEST_F(TableSearchTest, HearsOneUtteranceBehindTheOther) {
  const Ref<ICtx> table = MakeTable({"food", "city"}, kDishesInTowns);
  table->Config().SetParam(ZR_CTX_PARAM_TSILENCE_FX, 100);
  Open(table);
  recognizer_->Config().SetParam(REC_PARAM_AUTORESTART, 1);
  recognizer_->Start();
  std::string heard;
  std::uint32_t nbrFrames = 0;
  for (const char* const said : {"tost", "kala salona", "tost", kSilence}) {
    for (const std::vector<std::byte>& frame : SayWords(said)) {
      ++nbrFrames;
      PushResult answer = recognizer_->PushData(frame);
      // One frame may bring several events. Empty data asks for the next one until there are no
      // more, and a result is fetched as soon as it is announced.
      for (; answer.more; answer = recognizer_->PushData({})) {
        if ((answer.event.bits & kEventResultReady) == 0) continue;
        heard += RowsOf(*recognizer_->FetchResult()) + ", ";
        // Takes effect from the next utterance on. The first "tost" still fits two rows, the
        // second one, two utterances later, just that with "kalat".
        table->QueryInterface<ITableCtxData>()->Activate("city=kalat", 10000);
      }
    }
    // The frames are counted over all utterances, as the recogniser is started once and its stream
    // of sound goes on.
    recognizer_->ReportEvent(Observation::TrailingSilence, nbrFrames - 3, 100 | 100 << 16);
  }
  recognizer_->Stop();
  // The silence at the end adds nothing, not even a comma, so no result is announced for it.
  EXPECT_EQ(heard, "tost (2), kala kalat (1), tost kalat (1), ");
}

// Hosts say which rows may be meant, and change their mind from one utterance to the next.
TEST_F(TableSearchTest, FindsWhatIsActivated) {
  const Ref<ICtx> table = MakeTable({"food", "city"}, kDishesInTowns);
  auto& rows = *table->QueryInterface<ITableCtxData>();
  Open(table);
  EXPECT_EQ(Hear("tost"), "tost (2)");
  EXPECT_EQ(rows.Activate("city = kalat", 10000), ActivationStatus::Done);
  EXPECT_EQ(Hear("tost"), "tost kalat (1)");
  // With 10000 the other rows are out altogether: even when "salona" is said, the dish is found in
  // "kalat".
  EXPECT_EQ(Hear("kala salona"), "kala kalat (1)");
  // A weight of 0 takes rows away, on top of what was activated before. "tost" is gone now, and of
  // "kala" the row in "kalat" is left.
  EXPECT_EQ(rows.Activate("food = tost", 0), ActivationStatus::Done);
  EXPECT_EQ(Hear("tost"), "");
  EXPECT_EQ(Hear("kala"), "kala kalat (1)");
  EXPECT_EQ(rows.Activate(std::nullopt, 5000), ActivationStatus::Done);
  // Slightly above 5000 the rows are preferred but the others stay. "tost" alone gives "salona",
  // while "tost kalat" still finds its own row.
  EXPECT_EQ(rows.Activate("city = salona", 5500), ActivationStatus::Done);
  EXPECT_EQ(Hear("tost"), "tost salona (1)");
  EXPECT_EQ(Hear("tost kalat"), "tost kalat (1)");
  EXPECT_EQ(Hear(kSilence), "");
  EXPECT_EQ(rows.Activate(std::nullopt, 5000), ActivationStatus::Done);
  EXPECT_EQ(Hear("tost"), "tost (2)");
}

// Without a second search, the words are the result: those of the table, and of the grammar around
// it.
TEST_F(TableSearchTest, GivesTheWordsThatWereHeard) {
  const auto expectHeard = [&](const char* said, const std::set<std::string>& expected) {
    ASSERT_EQ(Hear(said), "words");
    const auto* const found = result_->As<NBestResult>();
    std::set<std::string> heard;
    for (std::size_t i = 0; i != found->GetNbrHypotheses(); ++i) {
      heard.insert(found->FetchHypothesisText(i).value_or("?"));
      if (i == 0) continue;
      EXPECT_LE(found->BorrowHypothesis(i - 1).score, found->BorrowHypothesis(i).score);
    }
    // Both are sets and therefore sorted, which std::ranges::includes relies on. More words than
    // the expected ones may be heard.
    EXPECT_TRUE(std::ranges::includes(heard, expected)) << said;
  };
  const Ref<ICtx> table = MakeTable({"food", "city"}, kDishesInTowns);
  table->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
  Open(table);
  expectHeard("tost kalat", {"kalat", "tost"});
  recognizer_.reset();

  const Ref<ICtx> host = MakeHost("<dish>:<food>,<town>:<city>", table);
  host->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
  Open(host);
  expectHeard("lo tost no kalat", {"kalat", "lo no", "tost"});
  // The table still has its own setting for a single search. In a slot that of the host decides,
  // and it can be changed while the host is loaded.
  host->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 0);
  EXPECT_EQ(Hear("lo tost no kalat"), "tost kalat (1)");
}

// Another table takes the place of the first one, which may then be heard by itself.
TEST_F(TableSearchTest, SwapsTheTableOfAGrammar) {
  const Ref<ICtx> host = MakeHost();
  auto& slots = *host->QueryInterface<ICtxHostSlots>();
  const Ref<ICtx> first = MakeTable({"food", "city"}, kDishesInTowns);
  // The columns stand the other way round than in the first table. Rows are given in the order of
  // the columns, so the town comes first in the answers below.
  const Ref<ICtx> second = MakeTable({"town", "dish"}, {{"oslo", "salat"}, {"salona", "tost"}});
  for (int i = 0; i != 2; ++i) {
    slots.AddGuest("<dish>:<food>,<town>:<city>", first, false);
    Open(host);
    EXPECT_EQ(Hear("lo tost no kalat"), "tost kalat (1)");
    // The recogniser goes before the table is swapped, and again before the first table is opened
    // by itself.
    recognizer_.reset();
    slots.AddGuest("<dish>:<dish>,<town>:<town>", second, false);
    Open(host);
    EXPECT_EQ(Hear("lo salat no oslo"), "oslo salat (1)");
    EXPECT_EQ(Hear("lo tost no salona"), "salona tost (1)");
    recognizer_.reset();
    Open(first);
    EXPECT_EQ(Hear("kala salona"), "kala salona (1)");
    recognizer_.reset();
  }
  // Without a name all slots are emptied. The host can't be used then, but the table that was in
  // it can.
  slots.RemoveGuest(std::nullopt);
  EXPECT_FALSE(host->IsUsable());
  Open(second);
  EXPECT_EQ(Hear("oslo"), "oslo salat (1)");
}

// A grammar whose table is missing may stand beside others, which are heard as if it weren't there.
TEST_F(TableSearchTest, LeavesOutAGrammarUntilItHasItsTable) {
  const Ref<ICtx> host = MakeHost();
  Open(host);
  recognizer_->AddCtx(MakeTable({"dish"}, kDishes));
  for (const auto& [said, row] : {std::pair{"tost kala", "tost kala (1)"}, {"kala", "kala (1)"}}) {
    EXPECT_EQ(Hear(said), row);
  }

  Open(host);
  // Beside the dishes the host was passed over, but here it is the only grammar, and there is
  // nothing to search.
  EXPECT_THROW(Hear("kala"), NotSupportedError);
  // The host is taken off the recogniser while it gets its table, and added again afterwards; the
  // recogniser itself stays the same.
  recognizer_->RemoveCtx(*host);
  host->QueryInterface<ICtxHostSlots>()->AddGuest(
      "<dish>:<food>,<town>:<city>", MakeTable({"food", "city"}, kDishesInTowns), false);
  recognizer_->AddCtx(host);
  EXPECT_EQ(Hear("lo tost no kalat"), "tost kalat (1)");
}

}  // namespace
}  // namespace tessal
