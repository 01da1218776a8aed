// Compiles tables.
//
//     FuzzyMatchCtxCpl compiler(model, &out);
//     compiler.CreateTable(FuzzyMatchTable::Main);
//     const std::uint32_t name = compiler.AddColumn("name", ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE);
//     compiler.AddRow();  // the columns are complete
//     for (...) {
//       compiler.SetColumnSpeakableData(name, ...);
//       compiler.AddRow();
//     }
//     compiler.EndTable();
//     compiler.Compile();
//
// Two names of columns mean something. Rows with the same "domain" stand together, and are ranked
// together. "entry_id" is an integer that names a row. A second table may follow, with words that
// hint at a domain.
//
// What is wrong with a table is told through the message callback and by a status, and is no
// failure: a row that can't be taken is left out, and a wrong definition ends the compiling. From
// then on the compiler takes everything and does nothing. Calls in a wrong order are StateErrors.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/phones/transcription.h"
#include "tessal/platform/block_stream.h"
#include "tessal/platform/config.h"
#include "tessal/tablectx/columns.h"
#include "tessal/tablectx/compiler/fuzzy_index_builder.h"
#include "tessal/tablectx/store/column_set_builder.h"
#include "tessal/tablectx/store/table_string_builder.h"

namespace tessal {

class TreeContext;  // treectx/words/tree_context.h

// Parameters of the compiler alone. It has those of tables, too (table_ctx.h).
inline constexpr ParamId ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX = 0xae8ddd6f;  // 0 or 1; 1
// How much the stored table knows; 26.
inline constexpr ParamId ZR_FUZZYMATCHCTXCPL_PRIVPARAM_BUFFERVERSION = 0x8813bff1;
inline constexpr ParamValue kOneStringTable = 20;   // above, texts that aren't said are kept apart
inline constexpr ParamValue kFindsEmptyCells = 26;  // from here on, empty cells can be found
inline constexpr ParamId kKnowsPositions = 0xb315e0be;    // of words in values, unless it is 0; 1
inline constexpr ParamId kChecksUniqueness = 0x976d32bf;  // unless it is 0; 1
// Hosts may set the number of the first row in the word index. The table counts by itself.
inline constexpr ParamId kEntryOffset = 0x79f9ef92;

// What an input stream is.
inline constexpr std::uint32_t ZR_FUZZYMATCHCTXCPL_INPUTSTREAMTYPE_ASRCONTEXT = 2;

enum class FuzzyMatchTable : std::uint32_t {
  Main = 0x79319ee7,
  Second = 0x79319eee,  // "nlu": columns "domain", "category" and "orthography"
};

enum class CompileStatus : std::uint32_t {
  Done = 0,
  Warning = 1,          // of a row: it was left out, or a word of it can't be heard
  DefinitionError = 2,  // the compiler has failed
  NoRows = 3,           // it has failed for want of rows; of a row: its domain comes too late
};

// A text that is said, and how.
struct SpeakableData {
  std::string_view text;
  std::span<const TranscriptionItem> items;
};

class FuzzyMatchCtxCpl final : public ConfigObject {
 public:
  using MessageCallback = std::function<void(const std::string& text)>;

  // The model is needed for a context that hears the words; else it may be null. `out` gets the
  // stream; null: nothing is written. It must outlive the compiler.
  FuzzyMatchCtxCpl(Ref<AcMod> model, OutputStream* out);
  ~FuzzyMatchCtxCpl() override;

  // --- before the first table ---
  void SetMessageCallback(MessageCallback callback);
  // A grammar that hears the words of the table, instead of one that is compiled from them.
  void SetInputStream(std::uint32_t type, BlockStreamReader stream);

  void SetStartRuleName(std::string name);
  void CreateTable(FuzzyMatchTable table);
  // Attributes as in columns.h. Returns the number by which rows know the column.
  std::uint32_t AddColumn(std::string_view name, std::uint32_t attributes);

  // --- the row that is being made ---
  void SetColumnInt(std::uint32_t column, std::span<const std::uint32_t> values);
  void SetColumnInt64(std::uint32_t column, std::span<const std::uint64_t> values);
  void SetColumnStrings(std::uint32_t column, std::span<const std::string_view> values);
  void SetColumnSpeakableData(std::uint32_t column, std::span<const SpeakableData> values);
  // The first one only says that there are no more columns.
  CompileStatus AddRow();

  CompileStatus EndTable();
  // Writes the table and completes the stream.
  CompileStatus Compile();
  // A word that tells what may be called now.
  std::uint32_t GetState() const noexcept { return static_cast<std::uint32_t>(state_); }

  std::pmr::vector<ParamId> ListAllParams() const override {
    throw NotSupportedError("FuzzyMatchCtxCpl does not support IConfig_FetchAllParams");
  }

 private:
  enum class State : std::uint32_t {
    Created = 0x793125e9,
    Columns = 0x793125f1,
    Rows = 0x793125f5,
    TableDone = 0x793125eb,
    Compiled = 0x793125f9,
    Failed = 0x793125fb,
  };
  struct Column {
    ColumnDefinition definition;
    std::uint32_t indexFlags = 0;         // of column_set_builder.h
    std::uint32_t neededAttributes = 0;   // of the columns that every table of the kind has
    std::uint32_t refusedAttributes = 0;  // the same
    bool isDeclared = true;
    bool isMandatory = false;
    bool isIndexed = false;  // its texts are words of the word index
    bool isKeyWord = false;  // they name something there, so they are needed as if they were said
  };
  // Texts and integers of a column in the row that is being made.
  struct Cell {
    bool isSet = false;
    std::vector<std::uint32_t> integers;
    struct Item {
      TranscriptionType type;
      std::string text;
      std::vector<PhoneId> phones;
    };
    struct Text {
      std::string text;
      std::vector<Item> items;
    };
    std::vector<Text> texts;
    bool IsEmpty() const noexcept { return integers.empty() && texts.empty(); }
  };
  struct TableState {
    std::unique_ptr<ColumnSetBuilder> rows;
    std::optional<std::uint32_t> domainColumn;
    std::size_t nbrColumns = 0;
  };

  void CheckCanModifyParam(ParamId id) const override;
  void OnParamSet(ParamId id) override;
  void AddParams();
  bool HasFailed() const noexcept { return state_ == State::Failed; }
  void CheckState(State expected) const;
  // A change after which there is no way back: when it fails, the compiler has failed.
  template <class Change>
  void AllOrFail(const Change& change);
  // A change of the row that is being made: when it fails, the row is ignored.
  template <class Change>
  void AllOrNoRow(const Change& change);

  void Say(const std::string& text) const;
  void Warn(const std::string& text);
  void FailDefinition(const char* text, CompileStatus status = CompileStatus::DefinitionError);
  void IgnoreRow(const char* reason);

  void Setup();
  void DeclareColumn(Column& column, std::uint32_t attributes);
  void CloseColumns();
  // The cell that a call fills, if the row can take it.
  Cell* BeginCell(std::uint32_t column, std::size_t nbrValues, std::uint32_t needed,
                  std::uint32_t refused, const char* mismatch);
  bool AddText(Cell& cell, std::string_view text, const char* notUtf8);
  void CheckRow();
  void CheckDomain();
  void CommitRow();
  // Says what became of the last one.
  CompileStatus BeginNextRow() noexcept;
  void FetchIds(const Column& column, const Cell& cell, std::span<std::uint32_t> ids);
  void AddToTree(const Cell::Text& text, std::uint32_t id);

  TableStringBuilder& OtherStrings() noexcept { return others_ ? *others_ : strings_; }
  void FinishTables();
  void MakeDomainSet();
  void CheckAsrCtxWords();
  StreamVersion ChooseStreamVersion() const;
  void WriteStream();
  void WriteSpeechContext(BlockStreamWriter& writer);
  void WriteColumnSet(BlockStreamWriter& writer, const ColumnSetBuilder& set) const;
  void WriteParams(BlockStreamWriter& writer);

  const Ref<AcMod> model_;
  OutputStream* const out_;
  MessageCallback onMessage_;
  State state_ = State::Created;
  CompileStatus status_ = CompileStatus::Done;
  std::optional<std::string> startRuleName_;
  std::optional<BlockStreamReader> input_;
  Ref<TreeContext> tree_;
  std::vector<bool> isInTree_;  // by provisional id

  TableStringBuilder strings_;
  std::unique_ptr<TableStringBuilder> others_;  // texts that aren't said, if they are kept apart
  FuzzyIndexBuilder index_;
  std::optional<std::uint32_t> emptyColumnWord_;
  TableState main_;
  TableState second_;
  TableState* table_ = nullptr;  // the one that is being made

  std::vector<Column> columns_;
  std::vector<Cell> cells_;  // by column
  bool isRowIgnored_ = false;
  TableRow row_;                                   // kept for their memory
  std::vector<std::vector<std::uint32_t>> words_;  // the same: the indexed columns of a row

  std::vector<std::string> domains_;  // in the order of the rows
  std::unordered_set<std::string> knownDomains_;
  std::vector<std::uint32_t> domainIds_;
  std::uint32_t domainAttributes_ = 0;
  std::unique_ptr<ColumnSetBuilder> domainSet_;
};

}  // namespace tessal
