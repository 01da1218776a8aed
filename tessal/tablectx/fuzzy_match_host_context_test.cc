#include "tessal/tablectx/fuzzy_match_host_context.h"

#include <gtest/gtest.h>

#include <functional>

#include "tessal/testing/compiled_table.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/line_log.h"

namespace tessal {
namespace {

using testing::kDish;
using testing::kTown;

// "ab <dish> cd <town>"
std::vector<std::byte> StoreHost() {
  return testing::StoreGrammar(testing::SlotGrammar(TableModel(), ".abcde", "ab", "cd"),
                               testing::Form::Compiled, "", BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE);
}

Ref<FuzzyMatchHostContext> LoadHost(std::span<const std::byte> bytes,
                                    const Ref<AcMod>& model = TableModel()) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  CtxFactory factory;
  AddFuzzyMatchHostContext(factory);
  AddLayeredFstContext(factory);
  const Ref<ICtx> host =
      factory.Create(BlockStreamReader(OpenMemoryReader(bytes, memory), memory), model);
  return Ref<FuzzyMatchHostContext>(dynamic_cast<FuzzyMatchHostContext*>(host.get()));
}

// Another section in the place of the one that may be there; an empty one: none.
std::vector<std::byte> ReplaceSection(std::span<const std::byte> stream, SectionId id,
                                      std::span<const std::byte> bytes) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const BlockStreamReader source(OpenMemoryReader(stream, memory), memory);
  MemoryOutputStream out;
  BlockStreamWriter writer(out, memory, source.Type(), source.Version());
  for (std::uint32_t i = 0; i != source.NbrSections(); ++i) {
    const Section section = source.OpenSectionAt(i);
    if (source.GetSectionId(i) == id) continue;
    writer.WriteSection(source.GetSectionId(i), section.version(), section.bytes());
  }
  if (!bytes.empty()) writer.WriteSection(id, 0x20000, bytes);
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

class FuzzyMatchHostContextTest : public ::testing::Test {
 protected:
  static std::vector<std::byte> StoreTable() {
    constexpr std::uint32_t kSaid =
        ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE | ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY;
    const PlainTable table{{{"food", kSaid}, {"city", kSaid}},
                           {{{"bread"}, {"rome"}}, {{"cheese"}, {"paris"}}}};
    return CompileTable(table, {.hasTree = true});
  }
  Ref<TableContext> MakeTable() const { return LoadTable(tableBytes_, TableModel()); }
  // A grammar that can stand in a slot.
  static Ref<ICtx> MakeGuest() {
    static const std::vector<std::byte> bytes = [] {
      testing::GrammarData data(TableModel(), ".abcde");
      data.fst.AddState(0, fst::FSTFlagStateIsTagged);
      data.fst.AddState(1, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
      data.fst.SetInitialState(0);
      data.AddWord("");
      data.AddWordArc(0, data.AddWord("ee", 7), 1);
      return testing::StoreGrammar(std::move(data), testing::Form::Compiled);
    }();
    MemoryResource* const memory = std::pmr::new_delete_resource();
    CtxFactory factory;
    AddLayeredFstContext(factory);
    return factory.Create(BlockStreamReader(OpenMemoryReader(bytes, memory), memory), TableModel());
  }

  const std::vector<std::byte> tableBytes_ = StoreTable();
  const std::vector<std::byte> hostBytes_ = StoreHost();
  const Ref<FuzzyMatchHostContext> host_ = LoadHost(hostBytes_);
  const Ref<TableContext> table_ = MakeTable();
};

constexpr const char* kBoth = "<dish>:<food>,<town>:<city>";

TEST_F(FuzzyMatchHostContextTest, TakesATableIntoItsSlots) {
  EXPECT_FALSE(host_->IsUsable());
  EXPECT_EQ(host_->QueryInterface<ICtxFst>(), nullptr);
  host_->AddGuest(kBoth, table_, false);
  EXPECT_TRUE(host_->IsUsable());
  EXPECT_EQ(host_->BorrowGuest(0), table_.get());
  EXPECT_EQ(host_->GetNbrFilledSlots(), 1u);
  EXPECT_EQ(table_->GetState(), TABLECTX_STATE_UPDATE);
  FuzzyFirstPass& firstPass = table_->BorrowFuzzySearchCtx().BorrowFirstPass();
  EXPECT_EQ(firstPass.BorrowFirstPassContext(), host_.get());
  const auto slotOf = [&](const char* column) {
    return firstPass.FindColumnSlot(*table_->BorrowFuzzySearchCtx().FindWord(column));
  };
  EXPECT_EQ(slotOf("food"), kDish);
  EXPECT_EQ(slotOf("city"), kTown);

  host_->Config().SetParam(ZR_CTX_PARAM_MAXNBEST, 7);
  host_->PrepareSearch();
  EXPECT_EQ(table_->Config().GetParam(ZR_CTX_PARAM_MAXNBEST), 7u);
  host_->Config().ResetAllParamsToFactorySetting();
  EXPECT_EQ(host_->Config().GetParam(ZR_CTX_PARAM_MAXDURATION), 0u);

  const Ref<TableContext> other = MakeTable();
  host_->AddGuest("<town>:<food>", other, false);
  EXPECT_EQ(table_->GetState(), TABLECTX_STATE_READY);
  EXPECT_EQ(firstPass.BorrowFirstPassContext(), nullptr);
  EXPECT_EQ(host_->BorrowGuest(0), other.get());
}

TEST_F(FuzzyMatchHostContextTest, TellsWhoseSlotItIs) {
  const auto checkFails = [&](ICtx& guest, const char* slot, const char* logged,
                              const char* raised) {
    LineLog log;
    host_->SetLogger(&log);
    EXPECT_FALSE(host_->CheckGuest(guest, slot, OnProblem::Log));
    EXPECT_EQ(log.lines.back(), logged);
    host_->SetLogger(nullptr);
    try {
      host_->AddGuest(slot, Ref<ICtx>(&guest), false);
      ADD_FAILURE() << raised;
    } catch (const Error& error) {
      EXPECT_STREQ(error.what(), raised);
    }
  };
  const Ref<ICtx> guest = MakeGuest();
  host_->AddGuest("<dish>:<food>", table_, false);
  checkFails(*guest, "dish", "Slot <dish> already filled with fuzzy match context.",
             "Slot already filled with fuzzy match context.");
  checkFails(*guest, "lane", "szSlotAssignments <lane> contains unknown slot.",
             "szSlotAssignments contains unknown slot!");
  checkFails(*table_, kBoth, "hGuestCtx is in wrong state.", "hGuestCtx is in wrong state!");
  host_->AddGuest("town", guest, false);
  const Ref<TableContext> other = MakeTable();
  checkFails(*other, kBoth, "Slot <town> already filled with fst context.",
             "Slot already filled with fst context.");
  checkFails(*other, "<dish>", "szSlotAssignments <<dish>> is invalid.",
             "szSlotAssignments is invalid!");
  // What is wrong with them is told first.
  LineLog log;
  host_->SetLogger(&log);
  EXPECT_FALSE(host_->CheckGuest(*other, "<dish>:<drink>", OnProblem::Log));
  host_->SetLogger(nullptr);
  ASSERT_EQ(log.lines.size(), 2u);
  EXPECT_EQ(log.lines[0], "szSlotAssignments: cannot find guest column 'drink'");
  constexpr char kWrongModel[] =
      "Cannot use objects together which do not use the same acoustic model object instance.";
  const Ref<TableContext> bare = LoadTable(tableBytes_, nullptr);
  checkFails(*bare, "<dish>:<food>", kWrongModel,
             "Cannot use objects together which do not use the same acoustic model object "
             "instance!");
  EXPECT_EQ(host_->BorrowGuest(0), table_.get()) << "refused guests change nothing";
  EXPECT_EQ(host_->GetNbrFilledSlots(), 2u);

  EXPECT_THROW(host_->RemoveGuest("twon"), ArgError);
  host_->RemoveGuest("dish");
  EXPECT_EQ(table_->GetState(), TABLECTX_STATE_READY);
  EXPECT_EQ(host_->GetNbrFilledSlots(), 1u);
  host_->AddGuest("<dish>:<food>", table_, false);
  for (int i = 0; i != 2; ++i) {
    host_->RemoveGuest("town");
    EXPECT_EQ(host_->BorrowGuest(0), table_.get()) << "it isn't its slot";
    EXPECT_EQ(host_->GetNbrFilledSlots(), 1u);
  }
  for (const std::optional<std::string_view> name :
       {std::optional<std::string_view>("dish"), std::optional<std::string_view>("<dish>:<food>"),
        std::optional<std::string_view>()}) {
    host_->RemoveGuest(name);
    EXPECT_EQ(host_->BorrowGuest(0), nullptr);
    EXPECT_EQ(table_->GetState(), TABLECTX_STATE_READY);
    EXPECT_TRUE(host_->CheckGuest(*guest, "dish", OnProblem::Log)) << "its slot is free";
    host_->AddGuest("<dish>:<food>", table_, false);
  }
}

TEST_F(FuzzyMatchHostContextTest, IsLoadedWithItsTableOrNotAtAll) {
  host_->AddGuest(kBoth, table_, false);
  host_->LoadOnRecognizer();
  EXPECT_TRUE(table_->IsLoadedOnRecognizer());
  for (const auto& change :
       std::vector<std::function<void()>>{[&] { host_->RemoveGuest(std::nullopt); },
                                          [&] { host_->AddGuest(kBoth, MakeTable(), false); }}) {
    try {
      change();
      ADD_FAILURE();
    } catch (const StateError& error) {
      EXPECT_STREQ(error.what(), "A recogniser has the grammar");
    }
  }
  host_->UnloadFromRecognizer();
  EXPECT_FALSE(table_->IsLoadedOnRecognizer());

  table_->LoadOnRecognizer();  // by another host
  EXPECT_THROW(host_->LoadOnRecognizer(), StateError);
  EXPECT_FALSE(host_->IsLoadedOnRecognizer());
  const Ref<TableContext> next = MakeTable();
  EXPECT_THROW(host_->AddGuest(kBoth, next, false), StateError) << "the former one can't go";
  EXPECT_EQ(next->GetState(), TABLECTX_STATE_READY);
  EXPECT_EQ(host_->BorrowGuest(0), table_.get());
  table_->UnloadFromRecognizer();
  host_->LoadOnRecognizer();
  host_->UnloadFromRecognizer();

  // Without a model, too, like any other grammar. It is a search that needs one.
  const auto bare = LoadHost(hostBytes_, nullptr);
  bare->AddGuest(kBoth, LoadTable(tableBytes_, nullptr), false);
  bare->LoadOnRecognizer();
  bare->UnloadFromRecognizer();
}

// A table whose words are heard by a grammar of this kind could come to stand in that very grammar.
TEST_F(FuzzyMatchHostContextTest, RefusesTablesWithAHostInside) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const std::vector<std::byte> bytes =
      ReplaceSection(CompileTable({{{"food", 1}}, {{{"bread"}}}}),
                     BINBLOCKTABLECONTEXT_SECTIONID_ASRCTX, hostBytes_);
  CtxFactory factory;
  AddTableContext(factory);
  AddFuzzyMatchHostContext(factory);
  const Ref<ICtx> table =
      factory.Create(BlockStreamReader(OpenMemoryReader(bytes, memory), memory), TableModel());
  ICtx& inside = *table->QueryInterface<ITableCtx>()->BorrowSubCtx();
  for (ICtx* const host : {&inside, static_cast<ICtx*>(host_.get())}) {
    auto& slots = *host->QueryInterface<ICtxHostSlots>();
    EXPECT_THROW(slots.AddGuest("<dish>:<food>", table, false), InternalError);
    EXPECT_EQ(slots.BorrowGuest(0), nullptr);
    EXPECT_EQ(table->GetState(), TABLECTX_STATE_READY);
  }
}

TEST_F(FuzzyMatchHostContextTest, TakesNobodyWithoutSlots) {
  const std::vector<std::byte> bytes = ReplaceSection(hostBytes_, BINBLOCKEXTINFO_TYPE, {});
  const Ref<FuzzyMatchHostContext> host = LoadHost(bytes);
  EXPECT_EQ(host->GetNbrSlots(), 0u);
  for (const std::optional<std::string_view> slot :
       {std::optional<std::string_view>(), std::optional<std::string_view>("dish")}) {
    EXPECT_FALSE(host->CheckGuest(*MakeGuest(), slot, OnProblem::Log));
    EXPECT_THROW(host->CheckGuest(*MakeGuest(), slot, OnProblem::Throw), Error);
    host->RemoveGuest(slot);
  }
  EXPECT_FALSE(host->CheckGuest(*table_, kBoth, OnProblem::Log));
}

// Nobody holds anybody for ever: the sanitizers would say so.
TEST_F(FuzzyMatchHostContextTest, LetsGoOfItsTableWhenItEnds) {
  for (const bool isLoaded : {false, true}) {  // by itself
    Ref<FuzzyMatchHostContext> host = LoadHost(hostBytes_);
    host->AddGuest(kBoth, table_, false);
    if (isLoaded) table_->LoadOnRecognizer();
    host = nullptr;
    if (isLoaded) table_->UnloadFromRecognizer();
    EXPECT_EQ(table_->GetState(), TABLECTX_STATE_READY) << isLoaded;
    EXPECT_EQ(table_->BorrowFuzzySearchCtx().BorrowFirstPass().BorrowFirstPassContext(), nullptr);
  }
}

TEST_F(FuzzyMatchHostContextTest, IsSavedWithoutItsTable) {
  host_->AddGuest("<dish>:<food>", table_, false);
  host_->AddGuest("town", MakeGuest(), false);
  const std::vector<std::byte> saved = testing::SaveGrammar(*host_);
  const Ref<FuzzyMatchHostContext> loaded = LoadHost(saved);
  EXPECT_EQ(loaded->GetNbrFilledSlots(), 1u);
  EXPECT_FALSE(loaded->CheckGuest(*MakeTable(), kBoth, OnProblem::Log));
  EXPECT_TRUE(loaded->CheckGuest(*MakeTable(), "<dish>:<food>", OnProblem::Log));

  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource(), 1, 0x10000);
  EXPECT_THROW(host_->Archive(writer), NotSupportedError);
}

}  // namespace
}  // namespace tessal
