/*
 * Checks stored contexts across their kinds, with the factory that knows them all. Descriptions
 * made without loading a stream must agree with what loading does, both on the versions accepted
 * and on the parameters set. Between these, grammars loaded without a model must still refuse to
 * be joined with those of another one.
 */
#include "tessal/search/all_contexts.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <memory_resource>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/context/layers/wake_up_words.h"
#include "tessal/context/list/list_context.h"
#include "tessal/distance/model/asr_stream_info.h"
#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/platform/error.h"
#include "tessal/testing/compiled_table.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/treectx/lextree/lex_tree_context.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal {
namespace {

// Whether a stream can be read is said without loading it, and must be true.
TEST(AllContextsTest, DescriptionsAcceptTheVersionsThatCanBeLoaded) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const CtxFactory factory = MakeCtxFactory();
  for (const StreamType type :
       {kListCtxStream, kLayeredFstCtxStream, kSmallLayeredFstCtxStream, kCbMatcherCtxStream,
        BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE, kTreeCtxStream, kLexTreeCtxStream,
        kWrappedLexTreeCtxStream, BINBLOCKTABLECONTEXT_TYPE}) {
    std::uint32_t nbrAccepted = 0;
    // Tries 1024 versions, from 0x10000 to 0x2ff80. The end is a whole number of steps away, which
    // the test with != needs.
    for (StreamVersion version = 0x10000; version != 0x30000; version += 0x80) {
      MemoryOutputStream out;
      // Closed at once, so the stream has a type and a version but no content.
      BlockStreamWriter(out, memory, type, version).Close();
      const BlockStreamReader stream(OpenMemoryReader(out.bytes(), memory), memory);
      bool isAccepted = true;
      try {
        factory.Create(stream, nullptr);
      } catch (const VersionError&) {
        isAccepted = false;
      } catch (const Error&) {  // there is nothing in it
      }
      const auto info = AsrStreamInfoFactory(memory).CreateStreamInfo(stream);
      EXPECT_EQ(info->GetVersion().accepted, isAccepted) << std::hex << type << " " << version;
      nbrAccepted += isAccepted;
    }
    // Without this the test would also pass if description and factory both refused every version
    // of a type.
    EXPECT_GT(nbrAccepted, 0u);
  }
}

// Whoever edits stored grammars need not have their models. But words of another one sound wrong.
TEST(AllContextsTest, GrammarsKeepToTheirModelsWithoutThem) {
  using authoring::ArchiveToBytes;
  MemoryResource* const memory = std::pmr::new_delete_resource();
  // Stores a grammar with a slot for a guest, a lexical tree and a word tree, all made with one
  // model. Models of different names differ in nothing but their identity here, so a refusal can
  // only come from comparing that.
  const auto store = [](const std::string& modelName, const std::string& name) {
    authoring::ModelSpec spec;
    spec.identity = modelName;
    spec.AddWakeUpSymbols();
    const authoring::RandomMixtures mixtures(1, static_cast<std::uint32_t>(spec.phones.size()), 1,
                                             spec.featureDim);
    mixtures.FillIn(spec);
    const Ref<AcMod> model = authoring::LoadModel(spec);
    return std::array{
        ArchiveToBytes(*authoring::MakeGrammar(model, {{{"word", {"a"}}}, {"word <more>"}})),
        ArchiveToBytes(*NewRef<LexTreeContext>(model, LexTreeSpec{.grammar = name, .rule = "r"})),
        ArchiveToBytes(*NewRef<TreeContext>(model))};
  };
  // The null model is the point of the test: what is needed to recognise the model must come from
  // the stream itself.
  const auto load = [&](const std::vector<std::byte>& stored) {
    return MakeCtxFactory().Create(BlockStreamReader(OpenMemoryReader(stored, memory), memory),
                                   nullptr);
  };
  const auto [grammar, tree, list] = store("model", "first");
  for (const bool isSame : {true, false}) {
    const auto [more, moreOfTree, moreOfList] = store(isSame ? "model" : "other model", "second");
    // Patches a freshly loaded context with the stored bytes of another one, again without a
    // model.
    const auto update = [&](const auto& own, const auto& others) {
      const Ref<ICtx> context = load(own);
      context->QueryInterface<IPatchable>()->ApplyUpdate(OpenMemoryReader(others, memory), nullptr);
    };
    // Four ways to bring words of one context into another: as a guest in a slot, as an update of
    // either tree, and by merging. Each loads its own host, so no join sees what an earlier one
    // left behind.
    const std::function<void()> joins[] = {
        [&] {
          const Ref<ICtx> host = load(grammar);
          host->QueryInterface<ICtxHostSlots>()->AddGuest("more", load(more), false);
        },
        [&] { update(tree, moreOfTree); }, [&] { update(list, moreOfList); },
        [&] {
          const Ref<ICtx> own = load(list);
          dynamic_cast<TreeContext&>(*own).MergeCtx(dynamic_cast<TreeContext&>(*load(moreOfList)),
                                                    0);
        }};
    for (const auto& join : joins) {
      // The joins with the same model must succeed, or the refusals below would prove nothing
      // about the model.
      if (isSame) {
        EXPECT_NO_THROW(join());
      } else {
        EXPECT_THROW(join(), Error);
      }
    }
  }
}

// A list with one word, stored after its optimisation level was set and the list committed. The
// entry only points to `said`, which therefore has to live until AddEntries returns.
std::vector<std::byte> StoreList(ParamValue level) {
  const auto list = NewRef<ListContext>(testing::LetterModel(), ListIds::Spellings, 32u);
  const TranscriptionItem said{TranscriptionType::Text, "a", {}};
  const ListCtxEntry word{"a", {}, {&said, 1}};
  list->AddEntries({&word, 1});
  list->Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, level);
  list->Commit();
  return authoring::ArchiveToBytes(*list);
}

// A grammar with one wake-up phrase and none of the second kind of phrases. `text` must outlive
// the call to AddWords, since the phrases refer to it.
std::vector<std::byte> StoreWakeUpWords() {
  const auto grammar =
      NewRef<LayeredFstContext>(testing::LetterModel(), WuwType{}, std::nullopt, std::nullopt);
  const std::string_view text = "a_b";
  const WuwPhrases phrases{{&text, 1}, {}};
  grammar->QueryInterface<ICtxWuw>()->AddWords(&phrases);
  return testing::SaveGrammar(*grammar);
}

// Descriptions and grammars agree about what hosts may set.
TEST(AllContextsTest, GrammarsHaveWhatTheirDescriptionsWereSetTo) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const CtxFactory factory = MakeCtxFactory();
  PlainTable table;
  table.columns = {{"town", 0}};
  table.rows = {{{"rome"}}};
  for (const std::vector<std::byte>& stored :
       {StoreList(0), StoreList(2), StoreWakeUpWords(), CompileTable(table),
        StoreGrammar(testing::FullGrammar({{}}), testing::Form::Words)}) {
    const BlockStreamReader stream(OpenMemoryReader(stored, memory), memory);
    // Makes a new description for each trial, so that a value set before can't influence the next
    // one.
    const auto describe = [&] { return AsrStreamInfoFactory(memory).CreateStreamInfo(stream); };
    // Every grammar takes a language-model factor that changes nothing.
    for (const ParamValue value : {ParamValue{100}, kLmFactorUnset}) {
      const Ref<StreamInfo> info = describe();
      // Streams whose descriptions don't have this parameter are passed over; only those that
      // offer it must take both values.
      if (!info->BorrowConfig()->HasParam(kLmFactor)) continue;
      EXPECT_NO_THROW(info->BorrowConfig()->SetParam(kLmFactor, value)) << stream.Type();
    }
    std::size_t nbrTaken = 0;
    for (const ParamId id : describe()->BorrowConfig()->ListSupportedParams()) {
      // Small values, one that suits a percentage, and large ones up to the highest of 32 bits.
      // Which of them a parameter takes is left to the description.
      for (const ParamValue value : {0u, 1u, 2u, 3u, 4u, 150u, 0x8000u, 0xFFFFFFFFu}) {
        SCOPED_TRACE(::testing::Message()
                     << std::hex << stream.Type() << ' ' << id << ' ' << value);
        const Ref<StreamInfo> info = describe();
        // Only SetParam stands in the try block. A refused value is no failure, but an ArgError
        // from archiving or loading would be one.
        try {
          info->BorrowConfig()->SetParam(id, value);
        } catch (const ArgError&) {
          continue;
        }
        ++nbrTaken;
        MemoryOutputStream changed;
        // Writes the stream again with the changed value. A grammar loaded from it must then
        // report the same value, so what the description accepts, the grammar must accept too.
        info->Archive(changed);
        Ref<ICtx> grammar;
        const BlockStreamReader reader(OpenMemoryReader(changed.bytes(), memory), memory);
        ASSERT_NO_THROW(grammar = factory.Create(reader, testing::LetterModel()));
        EXPECT_EQ(grammar->Config().GetParam(id), value);
      }
    }
    // Counted for each stream over all parameters and values, so that a description which refuses
    // nearly everything doesn't pass unnoticed.
    EXPECT_GT(nbrTaken, 5u);
  }
}

}  // namespace
}  // namespace tessal
