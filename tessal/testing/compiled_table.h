// Compiles and loads plain tables, for tests.
#pragma once

#include <charconv>
#include <optional>
#include <string>
#include <vector>

#include "tessal/context/ctx_factory.h"
#include "tessal/context/layered_fst_context.h"
#include "tessal/context/list/list_context.h"
#include "tessal/tablectx/compiler/fuzzy_match_ctx_cpl.h"
#include "tessal/tablectx/table_context.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/plain_table.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal {

// The defaults compile a packed table with positions and without a tree. `hasTree` also decides
// whether the compiler gets TableModel.
struct CompileOptions {
  bool isPacked = true;
  bool knowsPositions = true;
  std::uint32_t bufferVersion = 26;
  IndexLoading loading = IndexLoading::All;
  bool hasTree = false;
  std::string startRule = "start";
};

// Knows the phones a to e.
inline const Ref<AcMod>& TableModel() {
  // Loaded at the first call and shared from then on.
  static const Ref<AcMod> model = testing::LoadNeighbourModel("abcde");
  return model;
}

// Every text can be said somehow.
inline std::string PronunciationOf(const std::string& text) {
  std::string phones;
  // The byte value modulo 5 picks the phone, which keeps to those of TableModel: 'a' is 97, 97 % 5
  // is 2, and that gives 'c'. The cast to unsigned keeps the remainder from going negative for
  // bytes above 127.
  for (const char c : text)
    phones.push_back(static_cast<char>('a' + static_cast<std::uint8_t>(c) % 5));
  return phones;
}

inline std::uint32_t NumberOf(const std::string& text, int base = 10) {
  std::uint32_t number = 0;
  // Reads up to the first character that isn't a digit, so "12ab" gives 12. Without digits, or on
  // overflow, from_chars leaves `number` at 0.
  std::from_chars(text.data(), text.data() + text.size(), number, base);
  return number;
}

// Sets the cells of a row.
inline void SetRow(FuzzyMatchCtxCpl& compiler, const PlainTable& table,
                   const PlainTable::Row& cells) {
  for (std::uint32_t column = 0; column < cells.size(); ++column) {
    const std::uint32_t attributes = table.columns[column].attributes;
    std::vector<std::uint32_t> integers;
    std::vector<std::uint64_t> ids;
    std::vector<std::string_view> texts(cells[column].begin(), cells[column].end());
    std::vector<std::string> ways;
    std::vector<TranscriptionItem> items;
    // Prepares numbers, hexadecimal ids and pronunciations alike; the attributes choose later
    // which of them are used. Texts that aren't numbers just become 0 here.
    for (const std::string& text : cells[column]) {
      integers.push_back(NumberOf(text));
      std::uint64_t id = 0;
      std::from_chars(text.data(), text.data() + text.size(), id, 16);
      ids.push_back(id);
      ways.push_back(PronunciationOf(text));
    }
    for (const std::string& way : ways) items.push_back({TranscriptionType::Text, way, {}});
    std::vector<SpeakableData> said;
    // Text i goes with item i as its one pronunciation. The spans point into `items`, which
    // therefore must not grow any more.
    for (std::size_t i = 0; i < texts.size(); ++i) {
      said.push_back({texts[i], std::span(items).subspan(i, 1)});
    }
    // An empty cell leaves the column unset for this row.
    if (texts.empty()) continue;
    // The first flag that matches wins, and a column with none of the three is set as strings.
    if ((attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER) != 0) {
      compiler.SetColumnInt(column, integers);
    } else if ((attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_INT64) != 0) {
      compiler.SetColumnInt64(column, ids);
    } else if ((attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE) != 0) {
      compiler.SetColumnSpeakableData(column, said);
    } else {
      compiler.SetColumnStrings(column, texts);
    }
  }
}

inline void SetOptions(FuzzyMatchCtxCpl& compiler, const CompileOptions& options) {
  compiler.SetParam(kIsTablePacked, options.isPacked ? 1 : 0);
  compiler.SetParam(kTableLoading, static_cast<ParamValue>(options.loading));
  compiler.SetParam(kKnowsPositions, options.knowsPositions ? 2 : 0);  // any but 0
  compiler.SetParam(ZR_FUZZYMATCHCTXCPL_PRIVPARAM_BUFFERVERSION, options.bufferVersion);
  compiler.SetParam(ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX, options.hasTree ? 1 : 0);
}

inline std::vector<std::byte> CompileTable(const PlainTable& table,
                                           const CompileOptions& options = {},
                                           std::vector<std::string>* messages = nullptr) {
  MemoryOutputStream out;
  // `out` is declared before the compiler, which is given a pointer to it, so it is destroyed
  // after the compiler.
  FuzzyMatchCtxCpl compiler(options.hasTree ? TableModel() : nullptr, &out);
  SetOptions(compiler, options);
  if (messages != nullptr) {
    compiler.SetMessageCallback([=](const std::string& text) { messages->push_back(text); });
  }
  compiler.SetStartRuleName(options.startRule);
  compiler.CreateTable(FuzzyMatchTable::Main);
  for (const PlainTable::Column& column : table.columns) {
    compiler.AddColumn(column.name, column.attributes);
  }
  // AddRow is called before the first row and after each one, so n rows take n + 1 calls and an
  // empty table one.
  compiler.AddRow();
  for (const PlainTable::Row& row : table.rows) {
    SetRow(compiler, table, row);
    compiler.AddRow();
  }
  compiler.EndTable();
  compiler.Compile();
  return {out.bytes().begin(), out.bytes().end()};
}

// `bytes` must outlive it.
inline Ref<TableContext> LoadTable(std::span<const std::byte> bytes,
                                   const Ref<AcMod>& model = nullptr) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  CtxFactory factory;
  AddTableContext(factory);
  AddTreeContext(factory);
  AddLayeredFstContext(factory);
  AddListContext(factory);
  const Ref<ICtx> context =
      factory.Create(BlockStreamReader(OpenMemoryReader(bytes, memory), memory), model);
  // The cast gives null when the factory made a context of another type. The new Ref is made while
  // `context` still holds its share.
  return Ref<TableContext>(dynamic_cast<TableContext*>(context.get()));
}

}  // namespace tessal
