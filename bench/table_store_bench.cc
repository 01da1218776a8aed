// Tables of a million address rows: storing them, and reading what was stored.
//
// "StoreRows" is the store's share of compiling: texts, rows and indexers, all but the word index.
// Its baseline puts the same cells into one hash map. Texts are found in both directions beside a
// binary search in a sorted vector of strings.
//
// "CompileTable" is all of it, as a host sees it, and "CompileDescriptions" the same for long
// texts. Rows are then selected by two clauses, beside testing each row in two plain arrays, and
// words are looked up in the index.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <charconv>
#include <map>
#include <optional>
#include <stdexcept>
#include <unordered_map>

#include "address_rows.h"
#include "peak_memory.h"
#include "run_benchmarks.h"
#include "temporary_file.h"
#include "tessal/platform/block_stream.h"
#include "tessal/tablectx/compiler/fuzzy_match_ctx_cpl.h"
#include "tessal/tablectx/row_selection.h"
#include "tessal/tablectx/store/column_set.h"
#include "tessal/tablectx/store/column_set_builder.h"
#include "tessal/tablectx/store/table_data.h"
#include "tessal/tablectx/table_context.h"

namespace tessal {
namespace {

// Measures how long a million rows take to store, compile, load and search, beside plain
// containers that do the same work. Rows makes the rows once, and StoreTable and CompileTable turn
// them into bytes: the first drives the builders of the store directly, the second goes through
// the compiler. StoredTable and CompiledTable keep these bytes, and LoadedTable and
// LoadCompiledTable open them from a temporary file in a given loading mode. The benchmarks that
// read get their tables before their loops, except LoadTable, which measures the loading itself.
constexpr std::uint32_t kRows = 1'000'000;
// StoreTable writes the column set under this id, and LoadedTable and StoreRows look for it there.
constexpr SectionId kSetSection = 1;
// Takes memory from the ordinary heap, so what the tables hold shows in the figures of
// MegabytesInUse.
MemoryResource* const kMemory = std::pmr::new_delete_resource();
const auto kSecondsEach = benchmark::Counter::kIsRate | benchmark::Counter::kInvert;

// The same rows in the same order for all benchmarks, so that an index means the same row in a
// stored table and here.
const std::vector<AddressRow>& Rows() {
  static const std::vector<AddressRow> rows = MakeAddressRows(kRows);
  return rows;
}

std::string Hexadecimal(std::uint64_t value) {
  // Enough for 64 bits, at four bits to a digit. The end comes from to_chars, as nothing
  // terminates the text.
  char digits[16];
  // There are no leading zeros: 255 gives "ff". Keys are stored and looked up in this form, so
  // both sides have to use this function.
  return {digits, std::to_chars(digits, std::end(digits), value, 16).ptr};
}

// As the compiler does it for a host with these columns.
std::vector<std::byte> StoreTable(bool isPacked) {
  constexpr std::uint32_t kSpeakable = ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE;
  constexpr std::uint32_t kActivatable = ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE;
  // Speakable texts and the others are numbered apart. Whoever looks for a text later says by its
  // TextKind which of the two is meant.
  TableStringBuilder speakable;
  TableStringBuilder others;
  ColumnSetBuilder set("main", true, nullptr);
  // The second list belongs to the first, column by column: street and number get no indexer, town
  // and integer a list, and key a unique one. Columns are addressed by their position here, 0 to
  // 4.
  set.SetColumns({{"street", kSpeakable | ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY},
                  {"number", kSpeakable},
                  {"town", kActivatable},
                  {"integer", kActivatable | ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER},
                  {"key", kActivatable | ZR_FUZZYMATCHCTXCPL_COLUMN_INT64 |
                              ZR_FUZZYMATCHCTXCPL_COLUMN_UNIQUE}},
                 {0, 0, kListIndexer, kListIndexer, kUniqueIndexer | kCheckUnique});
  TableRow cells;
  for (const AddressRow& row : Rows()) {
    cells.Reset(5);
    // The street is an array with a value for each word. The other columns have one value in each
    // row.
    const std::span street = cells.Add(0, row.street.size());
    std::ranges::transform(row.street, street.begin(),
                           [&](const std::string& word) { return speakable.AddString(word).id; });
    cells.Add(1, 1)[0] = speakable.AddString(row.number).id;
    cells.Add(2, 1)[0] = others.AddString(row.town).id;
    // The number itself, where the other columns hold the id of a text.
    cells.Add(3, 1)[0] = row.integer;
    cells.Add(4, 1)[0] = others.AddString(Hexadecimal(row.key)).id;
    // Stops at once, because the figures are divided by kRows and would be wrong with fewer rows.
    if (!set.AddRow(cells)) throw std::runtime_error("A row was refused");
  }
  speakable.Finish();
  others.Finish();
  // Cells hold the ids that AddString gave, and these lists tell the set how the finished texts
  // are numbered. The speakable ones come first, as in WriteTableData.
  const std::span<const std::uint32_t> renumberings[] = {speakable.GetRenumbering(),
                                                         others.GetRenumbering()};
  set.CheckColumns(renumberings);

  MemoryOutputStream out(kMemory);
  BlockStreamWriter writer(out, kMemory, 1, 1);
  WriteTableData(speakable, &others, writer);
  // The set is a stream inside the stream. It is closed before its section ends, and the section
  // ends before the outer stream is closed.
  BlockStreamWriter setWriter(writer.BeginSubStream(kSetSection, 1), kMemory);
  set.Write(setWriter, isPacked);
  setWriter.Close();
  writer.EndSection();
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

const std::vector<std::byte>& StoredTable(bool isPacked) {
  // Made when first asked for, once packed and once not, because storing takes long and many
  // benchmarks read the same bytes.
  static std::map<bool, std::vector<std::byte>> tables;
  if (!tables.contains(isPacked)) tables[isPacked] = StoreTable(isPacked);
  return tables[isPacked];
}

double SectionSize(const BlockStreamReader& stream, SectionId id, std::uint32_t index) {
  // In bytes for each row: a section of 12 million bytes gives 12.
  return static_cast<double>(stream.OpenSection(id, index)->size()) / kRows;
}

void StoreRows(benchmark::State& state) {
  const bool isPacked = state.range(0) != 0;
  // Makes the rows beforehand, so that neither the time nor the peak includes making them.
  Rows();
  std::vector<std::byte> bytes;
  const PeakMemory peak;
  for (auto _ : state) bytes = StoreTable(isPacked);
  state.counters["peakMB"] = peak.Megabytes();
  // A plain rate isn't multiplied by the number of iterations, so this is right because the
  // benchmark is registered with exactly one.
  state.counters["rows/s"] = benchmark::Counter(kRows, benchmark::Counter::kIsRate);

  const BlockStreamReader stream(OpenMemoryReader(bytes, kMemory), kMemory);
  const BlockStreamReader set = stream.OpenSubStream(kSetSection, 0).value();
  // Section 0 has the speakable texts and section 1 the others, in the order in which StoreTable
  // wrote them.
  state.counters["B:speakable"] = SectionSize(stream, BINBLOCKTABLECONTEXT_SECTIONID_TABLE, 0);
  state.counters["B:others"] = SectionSize(stream, BINBLOCKTABLECONTEXT_SECTIONID_TABLE, 1);
  state.counters["B:rows"] = SectionSize(set, BINBLOCKCOLUMNSET_SECTIONID_COLUMNINDEX, 0);
  // Those of unique columns come first.
  const char* const kIndexers[] = {"B:index of key", "B:index of town", "B:index of integer"};
  for (std::uint32_t i = 0; i < std::size(kIndexers); ++i) {
    state.counters[kIndexers[i]] = SectionSize(set, BINBLOCKCOLUMNSET_SECTIONID_INDEXER, i);
  }
}
BENCHMARK(StoreRows)->ArgName("packed")->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kSecond);

// What the rows take as text, too.
void PutCellsIntoHashMap(benchmark::State& state) {
  std::size_t textSize = 0;
  for (auto _ : state) {
    std::unordered_map<std::string, std::uint32_t> ids;
    const auto add = [&](const std::string& text) {
      // The size is taken before the text goes in, so ids count up from 0. A text that is there
      // already keeps its id.
      ids.try_emplace(text, static_cast<std::uint32_t>(ids.size()));
      // Counted for each cell and not just for new texts, with one byte for an end: "ann" in ten
      // rows makes 40 bytes.
      textSize += text.size() + 1;
    };
    for (const AddressRow& row : Rows()) {
      for (const std::string& word : row.street) add(word);
      add(row.number);
      add(row.town);
      add(std::to_string(row.integer));
      add(Hexadecimal(row.key));
    }
    // Without this the compiler might drop work whose outcome nobody reads.
    benchmark::DoNotOptimize(ids);
  }
  state.counters["rows/s"] = benchmark::Counter(kRows, benchmark::Counter::kIsRate);
  state.counters["B:text"] = static_cast<double>(textSize) / kRows;
}
BENCHMARK(PutCellsIntoHashMap)->Iterations(1)->Unit(benchmark::kSecond);

// --- reading ---

double MegabytesInUse() {
  const auto info = mallinfo2();
  // Large blocks are mapped on their own and counted apart from the rest of the heap, so both
  // numbers are needed.
  return static_cast<double>(info.uordblks + info.hblkhd) / 1e6;
}

// The table in a file, of which as much is loaded as the mode says.
class LoadedTable {
 public:
  LoadedTable(bool isPacked, IndexLoading mode) {
    const Ref<RandomReader> file = OpenTemporaryFile(StoredTable(isPacked));
    // Taken when the stored bytes and the file exist already, so that the difference is what
    // loading adds.
    const double before = MegabytesInUse();
    const BlockStreamReader stream(file, kMemory);
    // Texts are loaded completely or not, so every mode but All leaves them in the file.
    strings.emplace(stream, mode == IndexLoading::All);
    // Comes after the texts, because the set needs to know where the numbers of the others start.
    set.emplace(*stream.OpenSubStream(kSetSection, 0), strings->GetOtherStart(), mode);
    megabytes = MegabytesInUse() - before;
  }

  // Optional, so that both parts can be made in the body of the constructor, between the two
  // measurements.
  std::optional<TableData> strings;
  std::optional<ColumnSet> set;
  double megabytes;
};

void AddForms(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"packed", "mode"});
  for (const int isPacked : {0, 1}) {
    // Six forms, of which the benchmark reads the packing as range(0) and the mode as range(1).
    for (const int mode : {0, 1, 2}) benchmark->Args({isPacked, mode});
  }
}

// Warm: the same hundred rows again and again. Cold: any.
void FetchRows(benchmark::State& state, std::uint32_t nbrRows) {
  LoadedTable table(state.range(0) != 0, static_cast<IndexLoading>(state.range(1)));
  TableRow row;
  std::uint32_t i = 0;
  for (auto _ : state) {
    // 7919 is a prime that divides neither a million nor a hundred, so every row has its turn
    // before one comes again, and neighbours in time lie apart in the table: of a hundred rows 19,
    // 38, 57 and so on.
    i = (i + 7919) % nbrRows;
    if (!table.set->FetchEntry(i, row)) state.SkipWithError("A row is missing");
  }
  state.counters["MB"] = table.megabytes;
}
BENCHMARK_CAPTURE(FetchRows, cold, kRows)->Apply(AddForms);
BENCHMARK_CAPTURE(FetchRows, warm, 100)->Apply(AddForms);

// Rows by the value of a column: one row, and about ten.
void LookUpRows(benchmark::State& state, std::uint32_t column) {
  LoadedTable table(true, static_cast<IndexLoading>(state.range(0)));
  // Just the columns that StoreTable gave an indexer can be searched like this.
  IRowFinder& finder = *table.set->GetRowFinder(column);
  TableRow row;
  RowRanges found;
  std::vector<std::uint32_t> values;
  for (std::uint32_t i = 0; i < 1000; ++i) {
    // The last is row 999 * 997 = 996003, still inside the table. Values come from rows that
    // exist, so a lookup that finds nothing is an error.
    if (!table.set->FetchEntry(i * 997, row)) state.SkipWithError("A row is missing");
    values.push_back(row[column][0]);
  }
  std::size_t i = 0;
  for (auto _ : state) {
    finder.Lookup(values[++i % values.size()], found);
    if (found.empty()) state.SkipWithError("A value is missing");
  }
}
// The numbers are positions in StoreTable: 4 is key and 3 is integer.
BENCHMARK_CAPTURE(LookUpRows, key, 4)->ArgName("mode")->Arg(0)->Arg(2);
BENCHMARK_CAPTURE(LookUpRows, integer, 3)->ArgName("mode")->Arg(0)->Arg(2);

// The texts of a column in any order, each once.
std::vector<std::string> TextsOf(bool areKeys) {
  std::vector<std::string> texts;
  for (const AddressRow& row : Rows()) {
    // One text for each row, so a frequent first word of a street stands here as often as in the
    // rows and is looked up as often.
    texts.push_back(areKeys ? Hexadecimal(row.key) : row.street[0]);
  }
  return texts;
}

void TextToId(benchmark::State& state, bool areKeys, IndexLoading mode) {
  LoadedTable table(true, mode);
  const std::vector<std::string> texts = TextsOf(areKeys);
  // Keys went into the other texts and streets into the speakable ones.
  const TextKind kind = areKeys ? TextKind::Other : TextKind::Speakable;
  std::size_t i = 0;
  for (auto _ : state) {
    // Goes through the texts in large steps, so that successive lookups have little in common.
    i = (i + 7919) % texts.size();
    if (!table.strings->FindString(texts[i], kind)) state.SkipWithError("A text is missing");
  }
}
BENCHMARK_CAPTURE(TextToId, keys, true, IndexLoading::All);
BENCHMARK_CAPTURE(TextToId, keys_from_file, true, IndexLoading::LeastMemory);
BENCHMARK_CAPTURE(TextToId, streets, false, IndexLoading::All);

void IdToText(benchmark::State& state, bool areKeys, IndexLoading mode) {
  LoadedTable table(true, mode);
  const std::vector<std::string> texts = TextsOf(areKeys);
  const TextKind kind = areKeys ? TextKind::Other : TextKind::Speakable;
  std::vector<std::uint32_t> ids;
  for (std::size_t i = 0; i < 10000; ++i) {
    // Ids are found before the loop, so that it measures the way back alone. The largest index is
    // 9999 * 97 = 969903, below the number of rows.
    ids.push_back(*table.strings->FindString(texts[i * 97], kind));
  }
  std::size_t i = 0;
  // Kept from one iteration to the next, so that its memory can be used again.
  std::string text;
  for (auto _ : state) {
    if (!table.strings->FetchString(ids[++i % ids.size()], text)) {
      state.SkipWithError("A text is missing");
    }
  }
}
BENCHMARK_CAPTURE(IdToText, keys, true, IndexLoading::All);
BENCHMARK_CAPTURE(IdToText, keys_from_file, true, IndexLoading::LeastMemory);
BENCHMARK_CAPTURE(IdToText, streets, false, IndexLoading::All);

void BinarySearch(benchmark::State& state, bool areKeys) {
  const std::vector<std::string> texts = TextsOf(areKeys);
  // Searched in place of `texts`, which stays in the order of the rows and says what to look for.
  std::vector<std::string> sorted = texts;
  std::ranges::sort(sorted);
  // Repeated texts would make the vector longer than the set of texts that the store searches. A
  // million different keys take about 20 comparisons.
  sorted.erase(std::ranges::unique(sorted).begin(), sorted.end());
  std::size_t i = 0;
  for (auto _ : state) {
    i = (i + 7919) % texts.size();
    benchmark::DoNotOptimize(std::lower_bound(sorted.begin(), sorted.end(), texts[i]));
  }
}
BENCHMARK_CAPTURE(BinarySearch, keys, true);
BENCHMARK_CAPTURE(BinarySearch, streets, false);

// --- whole tables ---

std::vector<std::byte> CompileTable(bool isPacked) {
  // The compiler writes its outcome here, and the bytes are copied out before the stream goes.
  MemoryOutputStream out(kMemory);
  FuzzyMatchCtxCpl compiler(nullptr, &out);
  compiler.SetParam(ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX, 0);
  compiler.SetParam(kIsTablePacked, isPacked ? 1 : 0);
  compiler.CreateTable(FuzzyMatchTable::Main);
  constexpr std::uint32_t kSpeakable = ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE;
  constexpr std::uint32_t kActivatable = ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE;
  compiler.AddColumn("street", kSpeakable | ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY);
  compiler.AddColumn("number", kSpeakable);
  compiler.AddColumn("town", kActivatable);
  compiler.AddColumn("integer", kActivatable | ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER);
  compiler.AddColumn(
      "key", kActivatable | ZR_FUZZYMATCHCTXCPL_COLUMN_INT64 | ZR_FUZZYMATCHCTXCPL_COLUMN_UNIQUE);
  // Opens the first row. Each later call ends the row that was just filled and opens the next, so
  // its status speaks of the row before it.
  compiler.AddRow();
  std::vector<std::string_view> texts;
  for (const AddressRow& row : Rows()) {
    // Views of the strings in Rows(), which last as long as the program, so no text is copied
    // here.
    texts.assign(row.street.begin(), row.street.end());
    compiler.SetColumnStrings(0, texts);
    texts.assign({row.number});
    compiler.SetColumnStrings(1, texts);
    texts.assign({row.town});
    compiler.SetColumnStrings(2, texts);
    // So that one row in a hundred has the same.
    const std::uint32_t integer = row.integer % 100;
    // StoreTable keeps the integer as it is. With the remainder about 10000 rows share a value,
    // which the clause "integer=17" of SelectByTwoClauses needs, and TestAllRows takes the same
    // remainder.
    compiler.SetColumnInt(3, std::span(&integer, 1));
    // Passed as a number, where StoreTable has to make the hexadecimal text itself.
    compiler.SetColumnInt64(4, std::span(&row.key, 1));
    if (compiler.AddRow() != CompileStatus::Done) throw std::runtime_error("A row was refused");
  }
  compiler.EndTable();
  compiler.Compile();
  return {out.bytes().begin(), out.bytes().end()};
}

// A description in each row: texts that share nothing but words, 72 bytes long on the average.
std::vector<std::string> MakeDescriptions() {
  const FrequentWords words(30000, 4);
  fst::TestRandom random(5);
  std::vector<std::string> texts(1'100'000);
  for (std::string& text : texts) {
    // Each word brings a blank behind it, and the line below takes off the last. That needs at
    // least one word, and there are never fewer than four.
    for (int i = random.Between(4, 16); i != 0; --i) text += words.Draw(random) + " ";
    text.pop_back();
  }
  return texts;
}

void CompileDescriptions(benchmark::State& state) {
  const std::vector<std::string> texts = MakeDescriptions();
  std::size_t size = 0;
  for (const std::string& text : texts) size += text.size();
  // Stands outside the loop, so its size is that of one table because there is one iteration.
  MemoryOutputStream out(kMemory);
  // Begins when the texts exist, so that they aren't part of what compiling adds.
  const PeakMemory peak;
  for (auto _ : state) {
    FuzzyMatchCtxCpl compiler(nullptr, &out);
    compiler.SetParam(ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX, 0);
    compiler.CreateTable(FuzzyMatchTable::Main);
    // Without flags, so the column is neither speakable nor activatable.
    compiler.AddColumn("description", 0);
    compiler.AddRow();
    for (const std::string_view text : texts) {
      compiler.SetColumnStrings(0, std::span(&text, 1));
      if (compiler.AddRow() != CompileStatus::Done) throw std::runtime_error("A row was refused");
    }
    compiler.EndTable();
    compiler.Compile();
  }
  state.counters["peakMB"] = peak.Megabytes();
  state.counters["MB:texts"] = static_cast<double>(size) / 1e6;
  state.counters["MB:all"] = static_cast<double>(out.bytes().size()) / 1e6;
}
BENCHMARK(CompileDescriptions)->Iterations(1)->Unit(benchmark::kSecond);

const std::vector<std::byte>& CompiledTable() {
  // Packed, and the same for every benchmark below that loads a table.
  static const std::vector<std::byte> table = CompileTable(true);
  return table;
}

void CompileTable(benchmark::State& state) {
  Rows();
  std::vector<std::byte> bytes;
  for (auto _ : state) bytes = CompileTable(state.range(0) != 0);
  state.counters["rows/s"] = benchmark::Counter(kRows, benchmark::Counter::kIsRate);
  state.counters["B:all"] = static_cast<double>(bytes.size()) / kRows;
  const BlockStreamReader stream(OpenMemoryReader(bytes, kMemory), kMemory);
  // The share of the word index, which StoreRows leaves out.
  state.counters["B:words"] = SectionSize(stream, BINBLOCKTABLECONTEXT_SECTIONID_FUZZYSEARCH, 0);
}
BENCHMARK(CompileTable)->ArgName("packed")->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kSecond);

std::unique_ptr<Table> LoadCompiledTable(IndexLoading mode) {
  // Each call opens a temporary file of its own, and in LoadTable that is part of the time.
  const BlockStreamReader stream(OpenTemporaryFile(CompiledTable()), kMemory);
  return std::make_unique<Table>(stream, mode == IndexLoading::All, mode);
}

// All of a table; what it takes in memory, too.
void LoadTable(benchmark::State& state) {
  // Compiles before the loop if nobody has yet, which would otherwise count as loading.
  CompiledTable();
  double megabytes = 0;
  for (auto _ : state) {
    const double before = MegabytesInUse();
    const auto table = LoadCompiledTable(static_cast<IndexLoading>(state.range(0)));
    // Read while the table still exists. It goes at the end of the iteration, so the next one
    // starts without it.
    megabytes = MegabytesInUse() - before;
  }
  state.counters["MB"] = megabytes;
}
BENCHMARK(LoadTable)->ArgName("mode")->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

// Where a word of the street stands, which is mostly a frequent one. Cold: decoded each time.
void FindWord(benchmark::State& state, bool isCold) {
  const auto table = LoadCompiledTable(static_cast<IndexLoading>(state.range(0)));
  std::vector<std::uint32_t> words;
  for (std::uint32_t i = 0; i < 1000; ++i) {
    // Taken from the rows as they come, so a word that is frequent in streets is also looked up
    // often.
    words.push_back(*table->strings().FindString(Rows()[i].street[0], TextKind::Speakable));
  }
  std::size_t i = 0;
  for (auto _ : state) {
    // Inside the measured time, so a cold lookup includes emptying the cache.
    if (isCold) table->words().ResetCache();
    benchmark::DoNotOptimize(table->words().GetGroups(words[++i % words.size()]));
  }
}
BENCHMARK_CAPTURE(FindWord, warm, false)->ArgName("mode")->DenseRange(0, 2);
BENCHMARK_CAPTURE(FindWord, cold, true)
    ->ArgName("mode")
    ->DenseRange(1, 2)
    ->Unit(benchmark::kMicrosecond);

// Both clauses fit about one row in a hundred.
std::string FindMiddlingTown() {
  std::map<std::string, std::uint32_t> sizes;
  for (const AddressRow& row : Rows()) ++sizes[row.town];
  const auto distance = [](const auto& town) {
    // How far the town is from 10000 rows: one with 10500 is 500 away and wins over one with 9000,
    // which is 1000 away.
    return std::abs(static_cast<double>(town.second) - kRows / 100.0);
  };
  // Of equal ones the first by name is taken, so both benchmarks that call this select by the same
  // town.
  return std::ranges::min_element(sizes, {}, distance)->first;
}

void SelectByTwoClauses(benchmark::State& state) {
  const auto table = LoadCompiledTable(static_cast<IndexLoading>(state.range(0)));
  // With about 10000 rows in the town, and one in a hundred of these with 17, around 100 rows are
  // left.
  const std::string expression = "town=" + FindMiddlingTown() + " and integer=17";
  RowRanges rows;
  for (auto _ : state) {
    if (SelectRows(expression, table->main(), table->strings(), true, rows) !=
        ActivationStatus::Done) {
      state.SkipWithError("No row");
    }
  }
  // TestAllRows applies the same two tests and shows the same counter, so the two can be checked
  // against each other.
  state.counters["rows"] = static_cast<double>(rows.View().NbrRows());
}
BENCHMARK(SelectByTwoClauses)->ArgName("mode")->Arg(0)->Arg(2)->Unit(benchmark::kMicrosecond);

void TestAllRows(benchmark::State& state) {
  std::map<std::string, std::uint32_t> ids;
  std::vector<std::uint32_t> towns;
  std::vector<std::uint32_t> integers;
  for (const AddressRow& row : Rows()) {
    // A town gets the next number when it first comes, and its old one after that, so the loop
    // below compares integers and no strings.
    towns.push_back(ids.emplace(row.town, static_cast<std::uint32_t>(ids.size())).first->second);
    integers.push_back(row.integer % 100);
  }
  const std::uint32_t town = ids[FindMiddlingTown()];
  std::vector<std::uint32_t> rows;
  for (auto _ : state) {
    // Keeps its memory, so that later iterations needn't get any.
    rows.clear();
    for (std::uint32_t row = 0; row < kRows; ++row) {
      if (towns[row] == town && integers[row] == 17) rows.push_back(row);
    }
  }
  state.counters["rows"] = static_cast<double>(rows.size());
}
BENCHMARK(TestAllRows)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tessal

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
