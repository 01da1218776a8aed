/*
 * Tests how MatchFstResult divides words between table and grammar, with and without a host
 * grammar. Split registers a result, checks which context each part belongs to, writes both parts
 * as one text and releases them. The contexts are small doubles, except for the last test, which
 * loads a real host grammar from memory to have its words looked up by text.
 */
#include "tessal/tablectx/search/fst_first_pass.h"

#include <gtest/gtest.h>

#include "tessal/context/ctx_factory.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/fuzzy_match_host_context.h"
#include "tessal/tablectx/search/first_pass.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/indexed_table.h"

namespace tessal {
namespace {

// "to/10 rome/5 | ...": the words of each result that was registered, with their user ids.
std::string Split(testing::IndexedTable& table, const NBestResult& result) {
  MatchFstResult(table, result, table);
  const ICtx* const host = table.firstPass.BorrowFirstPassContext();
  std::string text;
  for (const FirstPassEntry& entry : table.firstPass.BorrowFirstPassRecords()) {
    const bool isOfTable = entry.passFlag == PassFlag::Table;
    // With a host, the labels in the grammar's part are those of the host, so the part must belong
    // to it; the table's part stays with the searched context.
    EXPECT_EQ(entry.resultCtx.get(), isOfTable || host == nullptr ? result.BorrowCtx() : host);
    text += isOfTable ? "table:" : " grammar:";
    for (std::size_t i = 0; i < entry.result->GetNbrHypotheses(); ++i) {
      for (const NBestItem& item : entry.result->BorrowHypothesis(i).items) {
        // Only the low half is shown: the number of the table's text for a value found by its
        // text, otherwise the user id of the context or of the item.
        text += " " + item.text.value_or("?") + "/" + std::to_string(item.userId.low);
      }
    }
  }
  // Without this, the next call would also print the entries of this one.
  table.firstPass.ReleaseSearchRecords();  // they hold the table
  return text;
}

TEST(FstFirstPassTest, TellsValuesOfTheTableFromWordsOfTheGrammar) {
  const auto grammar = NewRef<CtxDouble>();
  // The signs disagree on purpose in the second word: it has the separator, but the high half of
  // its user id is 0. So the two ways to know a value give different results.
  grammar->words = {{1, {"to", {0, 10}}},
                    {2,
                     {"rome\xEF\xBF\xBD"
                      "city",
                      {0, 20}}},
                    {3, {"oslo\xEF\xBF\xBD", {1, 30}}}};
  const auto table = NewRef<testing::IndexedTable>(
      testing::IndexedTable::Spec{.nbrWords = 10, .keyWords = {}, .rows = {}});
  table->texts = {{"rome", 5}};
  const auto result = NewRef<NBestResult>(1u, Ref<ICtx>(grammar));
  NBestHypothesis hypothesis;
  for (const std::uint32_t word : {1u, 2u, 3u}) {
    hypothesis.items.emplace_back().label = word;
    // Unlike the texts in the context, so that the output shows which one was taken.
    hypothesis.items.back().text = "w" + std::to_string(word);
  }
  ASSERT_TRUE(result->AddHypothesis(std::move(hypothesis)));

  // With a compiled tree the texts aren't fetched: "w3" is the value because its high half is 1.
  EXPECT_EQ(Split(*table, *result), "table: w3/30 grammar: w1/10 w2/20");
  table->hasCompiledTree = false;
  // Now the separator counts. "rome" is number 5 of the table; "oslo" isn't known there and gets
  // 0xFFFFFFFF, which is 4294967295.
  EXPECT_EQ(Split(*table, *result), "table: rome/5 oslo/4294967295 grammar: to/10");
  table->hasCompiledTree = true;
  // Without a context there are no user ids to tell values by.
  EXPECT_THROW(MatchFstResult(*table, *NewRef<NBestResult>(1u, nullptr), *table), InternalError);
}

// What stands between two markers belongs to both sides, and keeps its own user id in the grammar.
TEST(FstFirstPassTest, ShowsWordsInATagToTheGrammar) {
  struct Host final : CtxDouble, ICtxSyntaxFstCache {
    Syntax FetchFst() const override { return {}; }
    void* QueryInterfaceById(InterfaceId) override {
      // The cast has to come before the conversion to void*, as this interface isn't the first
      // base and has another address than the object.
      return static_cast<ICtxSyntaxFstCache*>(this);
    }
  };
  const auto host = NewRef<Host>();
  const auto table = NewRef<testing::IndexedTable>(
      testing::IndexedTable::Spec{.nbrWords = 10, .keyWords = {}, .rows = {}});
  table->texts = {{"rome", 5}};
  table->hasCompiledTree = false;
  const FuzzyFirstPass::SlotAssignment tags[] = {{7, "to#wn"}};
  table->firstPass.SetFirstPassContext(*host, *table, {}, tags, {});
  // No context: texts and user ids are taken from the items themselves.
  const auto result = NewRef<NBestResult>(1u, nullptr);
  NBestHypothesis hypothesis;
  // The first marker opens the tag and the equal one closes it, so the word between them goes to
  // both sides.
  for (const char* const text : {"to#wn", "rome\xEF\xBF\xBD", "to#wn"}) {
    NBestItem& item = hypothesis.items.emplace_back();
    item.text = text;
    item.userId = {0, 20};
    if (item.text == "to#wn") item.kind = ItemKind::Tag;
  }
  ASSERT_TRUE(result->AddHypothesis(std::move(hypothesis)));
  // The table's copy has its number 5, while the grammar's copy keeps user id 20. Both have lost
  // the separator.
  EXPECT_EQ(Split(*table, *result), "table: rome/5 grammar: to#wn/20 rome/20 to#wn/20");
  // The table has only a plain pointer to the host, so it must forget the host before that goes.
  table->firstPass.ResetFirstPassContext();
}

// A grammar that names one tag.
class TaggedGrammar final : public CtxDouble, public ICtxFstView {
 public:
  static constexpr fst::Label kTown = 0x40000003, kOther = 0x40000004;

  TaggedGrammar() {
    info_.AddTag(kTown, "map#town", {0, 7});
    // No slot is assigned to this tag in the test below, so it must neither appear in the output
    // nor enclose anything.
    info_.AddTag(kOther, "other", {});
  }
  SearchFst FetchSearchFst() override { return {}; }
  const HMMDict* BorrowHmmDict() const override { return nullptr; }
  const IExtInfo* BorrowExtInfo() const override { return &info_; }
  const IExtInfoLookup* BorrowExtInfoLookup() const override { return &info_; }
  bool HasRules() const override { return false; }

 protected:
  void* QueryInterfaceById(InterfaceId id) override {
    // Splitter finds the names of tags through this interface; for other interfaces, the answer is
    // null.
    return id == ICtxFstView::kInterfaceId ? static_cast<ICtxFstView*>(this) : nullptr;
  }

 private:
  ExtInfo info_;
};

// The host grammar has the word "to" twice.
Ref<ICtx> LoadHost(std::vector<std::byte>& bytes) {
  testing::GrammarData data;
  data.fst.AddState(0);
  data.fst.AddState(1, fst::FSTFlagStateIsFinal);
  data.fst.SetInitialState(0);
  data.AddWord("");
  // Each word leads from the first state to the final one, so a sentence of this grammar is a
  // single word.
  for (const char* const word : {"to", "by", "to"}) data.AddWordArc(0, data.AddWord(word), 1);
  // The bytes are the caller's, who declares them before the context, so they outlive it.
  bytes = testing::StoreGrammar(std::move(data), testing::Form::Compiled, "",
                                BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE);
  MemoryResource* const memory = std::pmr::new_delete_resource();
  CtxFactory factory;
  AddFuzzyMatchHostContext(factory);
  return factory.Create(BlockStreamReader(OpenMemoryReader(bytes, memory), memory),
                        testing::LetterModel());
}

TEST(FstFirstPassTest, BothHaveWhatStandsInTheSlotOfAHost) {
  const auto grammar = NewRef<TaggedGrammar>();
  grammar->words = {{1, {"to", {0, 10}}},
                    {2, {"rome\xEF\xBF\xBD", {0, 20}}},
                    {3, {"old", {0, 30}}},
                    {4, {"please", {0, 40}}}};
  const auto table = NewRef<testing::IndexedTable>(
      testing::IndexedTable::Spec{.nbrWords = 10, .keyWords = {}, .rows = {}});
  table->texts = {{"rome", 5}};
  table->hasCompiledTree = false;
  std::vector<std::byte> bytes;
  const Ref<ICtx> host = LoadHost(bytes);
  const FuzzyFirstPass::SlotAssignment tags[] = {{9, "map#town"}};
  table->firstPass.SetFirstPassContext(*host, *table, {}, tags, {});

  constexpr fst::Label kTown = TaggedGrammar::kTown;
  const auto result = NewRef<NBestResult>(1u, Ref<ICtx>(grammar));
  NBestHypothesis hypothesis;
  // In words: to, tag, old, rome, tag, other tag, rome, please. One "rome" stands within the tag
  // and one behind it.
  for (const std::uint32_t label : {1u, kTown, 3u, 2u, kTown, TaggedGrammar::kOther, 2u, 4u}) {
    NBestItem& item = hypothesis.items.emplace_back();
    item.label = label;
    if (label > 4) item.kind = ItemKind::Tag;
  }
  ASSERT_TRUE(result->AddHypothesis(std::move(hypothesis)));
  // Both "rome" are values, but only the enclosed one is shown to the grammar, next to "old",
  // which is no value. "to" comes twice because the host has it twice, and "please" is missing
  // because the host doesn't have it. The markers bring user id 7 from the lookup.
  EXPECT_EQ(Split(*table, *result),
            "table: rome/5 rome/5 "
            "grammar: to/10 to/10 map#town/7 old/30 rome/20 map#town/7");
}

}  // namespace
}  // namespace tessal
