/*
 * Takes tables column by column and row by row, and turns them into strings, rows, a word index
 * and, if wanted, a tree that hears the words. The calls are kept in order by state_: CreateTable,
 * AddColumn, a first AddRow that closes the columns, setters and AddRow for the rows, EndTable,
 * then Compile. Setters gather values in cells_; AddRow checks them there, and CommitRow then
 * turns them into ids for the rows, the tree and index_. The main table has to come first, because
 * rows of the second one must name a domain that is already in knownDomains_.
 */
#include "tessal/tablectx/compiler/fuzzy_match_ctx_cpl.h"

#include <algorithm>

#include "tessal/platform/utf8.h"
#include "tessal/tablectx/int64_text.h"
#include "tessal/tablectx/table_context.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal {
namespace {

constexpr std::uint32_t kSpeakable = ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE;
constexpr std::uint32_t kActivatable = ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE;
constexpr std::uint32_t kInteger = ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER;
constexpr std::uint32_t kArray = ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY;
constexpr std::uint32_t kInt64 = ZR_FUZZYMATCHCTXCPL_COLUMN_INT64;
constexpr std::uint32_t kUnique = ZR_FUZZYMATCHCTXCPL_COLUMN_UNIQUE;
// Bits outside these seven make AddColumn refuse a column: 0x80 & ~0x7F is not 0.
constexpr std::uint32_t kAllAttributes = 0x7F;

// Setup puts this text into strings_ like a word, and its id then stands in the word index for a
// cell without a value.
constexpr char kEmptyColumnText[] = "__EMPTY_COLUMN_DUMMY__";

constexpr char kMismatch[] =
    "The function called is not compatible with the column attributes. The row will be ignored.";

bool IsBufferVersion(ParamValue value) { return value >= kOneStringTable; }

// Texts of a table end at a NUL.
bool IsTableText(std::string_view text) { return IsUtf8(text) && text.find('\0') == text.npos; }

}  // namespace

FuzzyMatchCtxCpl::FuzzyMatchCtxCpl(Ref<AcMod> model, OutputStream* out)
    : ConfigObject(std::pmr::new_delete_resource()), model_(std::move(model)), out_(out) {
  AddTableParams(params_);
  // What tables can only tell is decided here.
  params_.RemoveParam(kLoadsStrings);
  params_.AddPublicParam(kLoadsStrings, 0, ParameterCheck_Boolean);
  params_.SetFactoryParam(kIsTablePacked, 1);
  // How many words the table hears in an utterance, right or wrong: rows may have many, and more
  // sound like them.
  params_.AddPublicParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, 100, IsBetween<1, 1000>);
  params_.AddPrivateParam(kEntryOffset, 0, ParameterCheck_NoCheck);
  params_.AddPrivateParam(kKnowsPositions, 1, ParameterCheck_NoCheck);
  params_.AddPrivateParam(ZR_FUZZYMATCHCTXCPL_PRIVPARAM_BUFFERVERSION, kFindsEmptyCells,
                          IsBufferVersion);
  params_.AddPublicParam(ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX, 1, ParameterCheck_Boolean);
  params_.AddPrivateParam(kChecksUniqueness, 1, ParameterCheck_NoCheck);
}

// Stands here because the header only declares TreeContext, which tree_ refers to; in this file
// the type is complete.
FuzzyMatchCtxCpl::~FuzzyMatchCtxCpl() = default;

// --- states, messages, parameters ---

void FuzzyMatchCtxCpl::CheckState(State expected) const {
  if (state_ == expected) return;
  const char* const when = expected == State::Created   ? "Only before the first table"
                           : expected == State::Columns ? "Only between CreateTable and AddRow"
                           : expected == State::Rows    ? "Only between AddRow and EndTable"
                                                        : "Only after EndTable";
  throw StateError(GetState(), when);
}

// Setup and CreateTable build the strings, the index and the tree according to the parameters, so
// a later change would not fit what is there already.
void FuzzyMatchCtxCpl::CheckCanModifyParam(ParamId) const { CheckState(State::Created); }

// A value that is set becomes the factory value of its parameter as well.
void FuzzyMatchCtxCpl::OnParamSet(ParamId id) { params_.SetFactoryParam(id, params_.GetParam(id)); }

// The exception still reaches the caller. Calls that look at HasFailed first then return quietly,
// those with a status giving DefinitionError. A change that calls FailDefinition doesn't throw,
// and keeps the state and status set there.
template <class Change>
void FuzzyMatchCtxCpl::AllOrFail(const Change& change) {
  try {
    change();
  } catch (...) {
    state_ = State::Failed;
    status_ = CompileStatus::DefinitionError;
    throw;
  }
}

// The cell may stay half filled. That does no harm, since AddRow doesn't commit an ignored row and
// BeginNextRow empties the cells.
template <class Change>
void FuzzyMatchCtxCpl::AllOrNoRow(const Change& change) {
  try {
    change();
  } catch (...) {
    isRowIgnored_ = true;
    throw;
  }
}

void FuzzyMatchCtxCpl::Say(const std::string& text) const {
  if (onMessage_) onMessage_(text);
}

// Unlike IgnoreRow this keeps the row: it is committed, and its AddRow returns Warning.
void FuzzyMatchCtxCpl::Warn(const std::string& text) {
  Say(text);
  status_ = CompileStatus::Warning;
}

// Returns normally, so a caller has to leave by itself. State and status are set before the
// message goes out, so a callback that throws or asks for the state finds the compiler failed.
void FuzzyMatchCtxCpl::FailDefinition(const char* text, CompileStatus status) {
  state_ = State::Failed;
  status_ = status;
  Say(text);
}

// The flag lasts until AddRow or EndTable. Meanwhile BeginCell and AddText do nothing, so just the
// first reason of a row is told.
void FuzzyMatchCtxCpl::IgnoreRow(const char* reason) {
  isRowIgnored_ = true;
  Say(reason);
}

void FuzzyMatchCtxCpl::SetMessageCallback(MessageCallback callback) {
  if (HasFailed()) return;
  CheckState(State::Created);
  onMessage_ = std::move(callback);
}

void FuzzyMatchCtxCpl::SetInputStream(std::uint32_t type, BlockStreamReader stream) {
  CheckState(State::Created);
  if (type != ZR_FUZZYMATCHCTXCPL_INPUTSTREAMTYPE_ASRCONTEXT) {
    throw NotSupportedError(
        "Only type \"ZR_FUZZYMATCHCTXCPL_INPUTSTREAMTYPE_ASRCONTEXT\" supported");
  }
  if (input_) throw ArgError("Input stream for asr context already present");
  if (stream.Type() != kLayeredFstCtxStream) {
    throw DataError("Only plain FST contexts supported as pre-built ASR context");
  }
  // With a stream here, Setup makes no tree, and Compile calls CheckAsrCtxWords instead.
  input_.emplace(std::move(stream));
}

void FuzzyMatchCtxCpl::SetStartRuleName(std::string name) {
  if (HasFailed()) return;
  // The name may still change between tables and rows, up to Compile.
  if (state_ == State::Compiled) throw StateError(GetState());
  startRuleName_ = std::move(name);
}

// --- tables and their columns ---

void FuzzyMatchCtxCpl::Setup() {
  const ParamValue version = params_.GetParam(ZR_FUZZYMATCHCTXCPL_PRIVPARAM_BUFFERVERSION);
  // An input stream wins over the parameter: with both there is no tree. Without a tree no model
  // is needed, rows may lack speakable values, and speakable columns take plain strings.
  const bool wantsTree = !input_ && params_.GetParam(ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX) != 0;
  // Thrown before anything has changed, and state_ is still Created. The host can set the
  // parameter to 0 and call CreateTable again.
  if (wantsTree && !model_) {
    throw InconsistentError(
        "ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX must either be set to 0 or an acoustic model must "
        "be provided to the compiler");
  }
  // The words are heard anywhere in a sentence.
  if (wantsTree) {
    tree_ = NewRef<TreeContext>(model_, TREECTX_OPT_PLACEHOLDER);
  }
  // At 20 others_ stays null and OtherStrings falls back to strings_; from 21 on there are two
  // tables of strings.
  if (version > kOneStringTable) others_ = std::make_unique<TableStringBuilder>();
  index_.SetCompressed(params_.GetParam(kIsTablePacked) != 0);
  index_.SetIndexVersion(params_.GetParam(kKnowsPositions) != 0 ? 2 : 1);
  // Both conditions are needed, as the index takes such a word in version 2 only. With the default
  // parameters, 1 and 26, they hold.
  if (index_.GetIndexVersion() == 2 && version >= kFindsEmptyCells) {
    emptyColumnWord_ = strings_.AddString(kEmptyColumnText).id;
    index_.SetEmptyColumnWord(*emptyColumnWord_);
  }
}

void FuzzyMatchCtxCpl::CreateTable(FuzzyMatchTable table) {
  if (HasFailed()) return;
  // The first table does the setup that both share. A further one may begin only when the one
  // before has been ended.
  if (state_ == State::Created) {
    Setup();
  } else {
    CheckState(State::TableDone);
  }
  const bool isMain = table == FuzzyMatchTable::Main;
  if (!isMain && table != FuzzyMatchTable::Second) {
    return FailDefinition("This tableID is not valid.");
  }
  table_ = isMain ? &main_ : &second_;
  // The pointer also marks a table as created. It outlives EndTable, so the same table can't be
  // made twice.
  if (table_->rows) return FailDefinition("This table has already been created.");
  table_->rows = std::make_unique<ColumnSetBuilder>(isMain ? "main" : "nlu",
                                                    params_.GetParam(kChecksUniqueness) != 0,
                                                    [this](const std::string& text) { Say(text); });
  columns_.clear();
  // The columns of the second table are laid down beforehand, undeclared, at 0, 1 and 2. CheckRow
  // and the index go by these positions, while AddColumn finds the columns by name, so the host
  // may declare them in whatever order it likes. Further columns follow from 3 on.
  if (!isMain) {
    const std::uint32_t notPlain = kSpeakable | kActivatable | kInteger | kArray | kInt64;
    Column expected;
    expected.isDeclared = false;
    expected.isMandatory = true;
    expected.isIndexed = true;
    expected.refusedAttributes = notPlain;
    expected.definition.name = "domain";
    columns_.push_back(expected);
    expected.definition.name = "category";
    expected.isKeyWord = true;
    columns_.push_back(expected);
    expected.definition.name = "orthography";
    expected.isKeyWord = false;
    // Differs from the two before: it must be speakable and may be an array, so one row can give
    // several hints.
    expected.neededAttributes = kSpeakable;
    expected.refusedAttributes = kActivatable | kInteger | kInt64;
    columns_.push_back(expected);
    second_.domainColumn = 0;
  }
  state_ = State::Columns;
}

// A refusal returns 0, which is also the number of the first column. The message and GetState tell
// them apart.
std::uint32_t FuzzyMatchCtxCpl::AddColumn(std::string_view name, std::uint32_t attributes) {
  if (HasFailed()) return 0;
  CheckState(State::Columns);
  const auto refuse = [this](const char* text) {
    FailDefinition(text);
    return 0u;
  };
  const auto has = [attributes](std::uint32_t bits) { return (attributes & bits) != 0; };
  if (!IsTableText(name)) return refuse("The column name is not a valid utf8 string.");
  if (name.empty() || name.size() > ITableStrings::kMaxTextSize) {
    return refuse("The column name should have 1 to 1023 bytes.");
  }
  // A column is spoken, 32-bit integer or 64-bit integer, and no two of these at once; kSpeakable
  // | kInteger is refused, for example.
  if ((has(kSpeakable) && has(kInteger | kInt64)) || (has(kInt64) && has(kInteger)) ||
      has(~kAllAttributes)) {
    return refuse("A column was set with incompatible attributes.");
  }
  if (has(kArray) && has(kUnique | kInt64)) {
    return refuse(
        "Some column attribute cannot be combined with ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY.");
  }
  // others_ exists only for a buffer version above 20, so it serves as the test for what these two
  // attributes need.
  if (has(kUnique | kInt64) && !others_) {
    return refuse("Invalid attribute for ZR_FUZZYMATCHCTXCPL_PRIVPARAM_BUFFERVERSION=20.");
  }

  const auto known = std::ranges::find(
      columns_, name, [](const Column& c) -> const std::string& { return c.definition.name; });
  // Taken as a number now, because push_back below may move the columns and make `known` invalid.
  // For a new name it is the old size, which is where the column will stand: 3 behind the three
  // expected ones.
  const auto index = static_cast<std::uint32_t>(known - columns_.begin());
  if (known == columns_.end()) {
    Column column;
    column.definition.name = name;
    if (table_ == &main_ && name == "entry_id") {
      column.neededAttributes = kInteger;
      column.refusedAttributes = kSpeakable | kArray | kInt64;
      column.isMandatory = true;
    } else if (table_ == &main_ && name == "domain") {
      // Not marked as mandatory, because CheckDomain looks for the missing value itself and has
      // its own message.
      column.refusedAttributes = kSpeakable | kInteger | kArray | kInt64;
      main_.domainColumn = index;
    }
    columns_.push_back(std::move(column));
  } else if (known->isDeclared) {
    return refuse("The column names should be unique");
  }
  DeclareColumn(columns_[index], attributes);
  return index;
}

void FuzzyMatchCtxCpl::DeclareColumn(Column& column, std::uint32_t attributes) {
  // Columns without expectations have 0 in both masks, so the two tests let them pass.
  if ((attributes & column.neededAttributes) != column.neededAttributes) {
    return FailDefinition("Some expected column attributes have not been set.");
  }
  if ((attributes & column.refusedAttributes) != 0) {
    return FailDefinition("Some unexpected column attributes have been set.");
  }
  column.isDeclared = true;
  column.definition.attributes = attributes;
  // Sets the flag but doesn't clear it: the domain and category of the second table are indexed
  // although they aren't speakable.
  if ((attributes & kSpeakable) != 0) column.isIndexed = true;
  const bool isUnique = (attributes & kUnique) != 0;
  // kActivatable alone gives kListIndexer, with kUnique it gives kUniqueIndexer, and kUnique alone
  // gives no indexer, just the check below.
  if ((attributes & kActivatable) != 0) {
    column.indexFlags = isUnique ? kUniqueIndexer : kListIndexer;
  }
  if (isUnique) column.indexFlags |= kCheckUnique;
  if (table_ != &main_) return;
  // Rows are always found by these.
  if (column.definition.name == "entry_id") column.indexFlags = kUniqueIndexer | kCheckUnique;
  // Many rows share a domain, so an indexer for unique values can't serve here. The list indexer
  // is set even if the column isn't activatable.
  if (column.definition.name == "domain") {
    column.indexFlags = (column.indexFlags & ~kUniqueIndexer) | kListIndexer;
  }
}

void FuzzyMatchCtxCpl::CloseColumns() {
  // Can fail for the second table only, since columns of the main one are declared as soon as they
  // are added.
  if (!std::ranges::all_of(columns_, &Column::isDeclared)) {
    return FailDefinition("Some expected columns have not been created.");
  }
  const bool isMain = table_ == &main_;
  std::vector<ColumnDefinition> definitions;
  std::vector<std::uint32_t> indexFlags;
  std::vector<std::uint32_t> keyWords;
  for (const Column& column : columns_) {
    definitions.push_back(column.definition);
    indexFlags.push_back(column.indexFlags);
    // keyWords has entries for indexed columns alone, so its places differ from column numbers.
    // With the columns entry_id, name, note and city, of which name and city are speakable, name
    // is 0 and city is 1. CommitRow counts in the same way.
    if (!column.isIndexed) continue;
    // Words of the main table are found under the names of their columns.
    keyWords.push_back(isMain ? strings_.AddString(column.definition.name).id : 0);
  }
  index_.AddTable(isMain ? FuzzyIndexBuilder::TableType::Main : FuzzyIndexBuilder::TableType::Extra,
                  keyWords);
  words_.resize(keyWords.size());
  // This and the count below must be read before the definitions are moved into the rows.
  if (isMain && main_.domainColumn) {
    domainAttributes_ = definitions[*main_.domainColumn].attributes;
  }
  table_->nbrColumns = definitions.size();
  table_->rows->SetColumns(std::move(definitions), std::move(indexFlags));
  cells_.resize(columns_.size());
  state_ = State::Rows;
}

// --- the row that is being made ---

FuzzyMatchCtxCpl::Cell* FuzzyMatchCtxCpl::BeginCell(std::uint32_t column, std::size_t nbrValues,
                                                    std::uint32_t needed, std::uint32_t refused,
                                                    const char* mismatch) {
  // Null means that the setter has nothing to do: the compiler has failed, the row is already
  // ignored, or it has just become so.
  if (HasFailed()) return nullptr;
  CheckState(State::Rows);
  if (isRowIgnored_) return nullptr;
  const auto refuse = [this](const char* reason) {
    IgnoreRow(reason);
    return nullptr;
  };
  if (column >= columns_.size()) {
    return refuse("Invalid columnID specified. The row will be ignored.");
  }
  const std::uint32_t attributes = columns_[column].definition.attributes;
  if ((attributes & needed) != needed || (attributes & refused) != 0) return refuse(mismatch);
  // No values at all are fine for any column; the cell is then set and still empty.
  if (nbrValues > 1 && (attributes & kArray) == 0) {
    return refuse(
        "The function called is not compatible with the column attributes, array not expected . "
        "The row will be ignored.");
  }
  if (nbrValues > ColumnRowStore::kMaxValues) {
    return refuse("A column has more than 255 values. The row will be ignored.");
  }
  Cell& cell = cells_[column];
  // isSet rather than IsEmpty is asked, so a second call is refused even if the first one brought
  // no values.
  if (cell.isSet) {
    return refuse("The column has already been added for this row. The row will be ignored.");
  }
  cell.isSet = true;
  return &cell;
}

void FuzzyMatchCtxCpl::SetColumnInt(std::uint32_t column, std::span<const std::uint32_t> values) {
  Cell* const cell = BeginCell(
      column, values.size(), kInteger, kSpeakable,
      "The function called is not compatible with the column attributes, integers expected. The "
      "row will be ignored.");
  if (cell == nullptr) return;
  AllOrNoRow([&] { cell->integers.assign(values.begin(), values.end()); });
}

void FuzzyMatchCtxCpl::SetColumnInt64(std::uint32_t column, std::span<const std::uint64_t> values) {
  Cell* const cell = BeginCell(
      column, values.size(), kInt64, kSpeakable,
      "The function called is not compatible with the column attributes, 64-bit integers expected. "
      "The row will be ignored.");
  if (cell == nullptr) return;
  AllOrNoRow([&] {
    // Such values are kept as texts, so FetchIds gives them ids from a string table instead of
    // copying them like 32-bit integers.
    for (const std::uint64_t value : values) cell->texts.push_back({Int64ToText(value), {}});
  });
}

// Whether the text was added. An empty one is no value.
bool FuzzyMatchCtxCpl::AddText(Cell& cell, std::string_view text, const char* notUtf8) {
  // A cell that got nothing but empty texts stays empty, and CheckRow then treats the column as
  // not provided.
  if (isRowIgnored_ || text.empty()) return false;
  if (!IsTableText(text)) {
    IgnoreRow(notUtf8);
  } else if (text.size() > ITableStrings::kMaxTextSize) {
    IgnoreRow("A value has more than 1023 bytes. The row will be ignored.");
  } else {
    cell.texts.push_back({std::string(text), {}});
    return true;
  }
  return false;
}

void FuzzyMatchCtxCpl::SetColumnStrings(std::uint32_t column,
                                        std::span<const std::string_view> values) {
  // A tree needs to know how a text is said, so with one, speakable columns must be filled through
  // SetColumnSpeakableData.
  const std::uint32_t refused = kInteger | kInt64 | (tree_ ? kSpeakable : 0);
  Cell* const cell = BeginCell(column, values.size(), 0, refused, kMismatch);
  if (cell == nullptr) return;
  AllOrNoRow([&] {
    for (const std::string_view text : values) {
      AddText(*cell, text, "pszValues should contain utf-8 character. The row will be ignored.");
    }
  });
}

void FuzzyMatchCtxCpl::SetColumnSpeakableData(std::uint32_t column,
                                              std::span<const SpeakableData> values) {
  Cell* const cell = BeginCell(column, values.size(), kSpeakable, kInteger | kInt64, kMismatch);
  if (cell == nullptr) return;
  AllOrNoRow([&] {
    for (const SpeakableData& value : values) {
      if (!AddText(
              *cell, value.text,
              "SpeakableData szText should contain utf-8 character. The row will be ignored.")) {
        // The items of a text that was not added must be skipped, too: back() would be the text
        // before it, or nothing at all.
        continue;
      }
      for (const TranscriptionItem& item : value.items) {
        // Text and phones are copied, because the caller's memory is needed only during this call
        // and the row is committed later, in AddRow.
        cell->texts.back().items.push_back(
            {item.type, std::string(item.text), {item.phones.begin(), item.phones.end()}});
      }
    }
  });
}

CompileStatus FuzzyMatchCtxCpl::AddRow() {
  if (HasFailed()) return status_;
  // This call adds no row. It fixes the columns and makes the cells, without which the setters
  // can't work.
  if (state_ == State::Columns) {
    AllOrFail([this] { CloseColumns(); });
    return status_;
  }
  CheckState(State::Rows);
  // A failure of the check costs only this row, as nothing has been stored. A failure in CommitRow
  // ends the compiling, since strings, tree and rows may already hold a part of the row.
  try {
    if (!isRowIgnored_) CheckRow();
  } catch (...) {
    BeginNextRow();
    throw;
  }
  if (!isRowIgnored_) AllOrFail([this] { CommitRow(); });
  // A status that says more is kept, such as the NoRows of a domain that comes too late.
  if (isRowIgnored_ && status_ == CompileStatus::Done) status_ = CompileStatus::Warning;
  return BeginNextRow();
}

CompileStatus FuzzyMatchCtxCpl::BeginNextRow() noexcept {
  for (Cell& cell : cells_) {
    cell.isSet = false;
    cell.integers.clear();
    cell.texts.clear();
  }
  isRowIgnored_ = false;
  // The status belongs to one row. It is handed out and set back, so that the next row starts with
  // Done.
  return std::exchange(status_, CompileStatus::Done);
}

// Everything because of which a row is left out is found here, before it has changed anything.
void FuzzyMatchCtxCpl::CheckRow() {
  bool isSpeakable = false;
  for (std::size_t i = 0; i < columns_.size(); ++i) {
    if (columns_[i].isMandatory && cells_[i].IsEmpty()) {
      return IgnoreRow("The row is missing a mandatory column. The row will be ignored.");
    }
    if ((columns_[i].definition.attributes & kSpeakable) != 0 && !cells_[i].IsEmpty()) {
      isSpeakable = true;
    }
  }
  if (table_ == &main_ && main_.domainColumn) CheckDomain();
  if (isRowIgnored_) return;
  // Without something to say, the tree could not lead to this row.
  if (tree_ && !isSpeakable) {
    return IgnoreRow("The row has not speakable data. The row will be ignored.");
  }
  // The loop above has made sure that the mandatory cell 0 has a text. If there were no main table
  // before, no domain would be known and no row would get through.
  if (table_ == &second_ && !knownDomains_.contains(cells_[0].texts.front().text)) {
    IgnoreRow("The row contains unused domain. The row will be ignored.");
  }
}

void FuzzyMatchCtxCpl::CheckDomain() {
  const Cell& cell = cells_[*main_.domainColumn];
  if (cell.IsEmpty()) {
    return IgnoreRow("The domain column was not provided. The row will be ignored.");
  }
  const std::string& domain = cell.texts.front().text;
  // A known domain must be the latest one. After rows with A, A and B, another B is taken, but
  // another A is refused.
  if (knownDomains_.contains(domain) && domain != domains_.back()) {
    status_ = CompileStatus::NoRows;
    IgnoreRow("Interleaved domains is not supported. The row will be ignored.");
  }
}

void FuzzyMatchCtxCpl::CommitRow() {
  row_.Reset(static_cast<std::uint32_t>(columns_.size()));
  std::size_t indexed = 0;
  for (std::uint32_t i = 0; i < columns_.size(); ++i) {
    const Column& column = columns_[i];
    const Cell& cell = cells_[i];
    // A cell has either integers or texts, because BeginCell checks the attributes; the sum is
    // therefore the size of the one that is used.
    const auto ids = row_.Add(i, cell.integers.size() + cell.texts.size());
    FetchIds(column, cell, ids);
    if (!column.isIndexed) continue;
    words_[indexed].assign(ids.begin(), ids.end());
    // The id from FetchIds may belong to others_, but the index names kinds of hints by words of
    // strings_. The column is mandatory, so there is a first value to replace.
    if (column.isKeyWord) words_[indexed].front() = strings_.AddString(cell.texts.front().text).id;
    ++indexed;
  }
  if (table_ == &main_ && main_.domainColumn) {
    const std::string& domain = cells_[*main_.domainColumn].texts.front().text;
    // Only the first row of a domain gets here, so domains_ and domainIds_ run in step, in the
    // order in which the domains appear.
    if (knownDomains_.insert(domain).second) {
      domains_.push_back(domain);
      domainIds_.push_back(row_[*main_.domainColumn].front());
    }
  }
  // Read before the row is added, since the count then moves on: the first row is 0 in the index.
  const std::uint32_t row = table_->rows->GetNbrRows();
  // Too late to ignore the row, as its texts are already in the strings and perhaps in the tree.
  // Through AllOrFail this ends the compiling.
  if (!table_->rows->AddRow(row_)) throw InternalError(0x79312601);
  index_.AddRowTokens(row, words_);
}

void FuzzyMatchCtxCpl::FetchIds(const Column& column, const Cell& cell,
                                std::span<std::uint32_t> ids) {
  if (!HoldsTexts(column.definition.attributes)) {
    std::ranges::copy(cell.integers, ids.begin());
    return;
  }
  const bool isSpeakable = TextKindOf(column.definition.attributes) == TextKind::Speakable;
  TableStringBuilder& strings = isSpeakable ? strings_ : OtherStrings();
  for (std::size_t i = 0; i < ids.size(); ++i) {
    ids[i] = strings.AddString(cell.texts[i].text).id;
    if (isSpeakable && tree_) AddToTree(cell.texts[i], ids[i]);
  }
}

// A text may be known and not be said yet: as the name of a column, or from a column that isn't
// spoken.
void FuzzyMatchCtxCpl::AddToTree(const Cell::Text& text, std::uint32_t id) {
  // Asks for the mark, not whether the id is new. Once a text is in the tree, transcriptions that
  // later rows give for it are not added.
  if (id < isInTree_.size() && isInTree_[id]) return;
  std::vector<TranscriptionItem> items;
  for (const Cell::Item& item : text.items) items.push_back({item.type, item.text, item.phones});
  const TreeCtxWord word{text.text, id, items};
  // The text stays unmarked, so the next row that has it tries again and may warn again.
  if (!tree_->AddStrings(std::span(&word, 1)).complete) {
    return Warn("Some transcriptions were not added.");
  }
  // Ids can run ahead, since texts that aren't said get them as well. For id 7 and size 5 the
  // vector grows to 8, with the new places false.
  if (id >= isInTree_.size()) isInTree_.resize(std::size_t{id} + 1);
  isInTree_[id] = true;
}

// --- the end ---

CompileStatus FuzzyMatchCtxCpl::EndTable() {
  if (HasFailed()) return status_;
  CheckState(State::Rows);
  // Counts rows that were stored, so a table whose rows were all ignored fails as well.
  if (table_->rows->GetNbrRows() == 0) {
    FailDefinition("The table did not receive any valid row.", CompileStatus::NoRows);
    return status_;
  }
  state_ = State::TableDone;
  // knownDomains_ and the strings are kept, because the second table builds on them.
  columns_.clear();
  cells_.clear();
  isRowIgnored_ = false;  // of a row that was begun, and never added
  return status_;
}

CompileStatus FuzzyMatchCtxCpl::Compile() {
  if (HasFailed()) return status_;
  CheckState(State::TableDone);
  // The steps work on the finished tables in place, so a failure in one of them can't be undone or
  // tried again. Without an output the tables are still finished, and errors there still show.
  AllOrFail([this] {
    if (input_) CheckAsrCtxWords();
    FinishTables();
    if (out_ != nullptr) WriteStream();
  });
  state_ = State::Compiled;
  return status_;
}

}  // namespace tessal
