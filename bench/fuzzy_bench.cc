// Looks up a million addresses by what was heard of them, beside an inverted index that counts how
// many of the heard words each row has. The table is one of plain vectors, then a stored one that
// was loaded or stays in its file. Then the same addresses within sentences of a host, and phone
// numbers, which all have the same few words. Last, what it costs that many tables answer as one.
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <random>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "address_rows.h"
#include "temporary_file.h"
#include "tessal/search/fuzzy/fuzzy_search_result_builder.h"
#include "tessal/tablectx/compiler/fuzzy_match_ctx_cpl.h"
#include "tessal/tablectx/table_context.h"
#include "tessal/testing/compiled_table.h"
#include "tessal/testing/host_double.h"
#include "tessal/testing/indexed_table.h"

namespace {

// What is in use, and the most that was since the last look.
std::size_t bytesInUse = 0;
// Allocation only raises it. A measurement starts by setting it back to bytesInUse, and the
// difference to that start is then the most memory that was needed at once. Both counters are
// plain numbers without a lock, so the figures hold for one thread.
std::size_t peakBytes = 0;

}  // namespace

// Not inlined, so that the compiler doesn't take malloc for the partner of delete.
[[gnu::noinline]] void* operator new(std::size_t size) {
  void* const block = std::malloc(size);
  if (block == nullptr) throw std::bad_alloc();
  // Counts what the allocator really gave, which can be more than `size`. Delete can ask the same
  // of the block, so the sums agree without the size being kept anywhere.
  bytesInUse += malloc_usable_size(block);
  peakBytes = std::max(peakBytes, bytesInUse);
  return block;
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
  // The size has to be asked before the block is freed.
  if (block != nullptr) bytesInUse -= malloc_usable_size(block);
  std::free(block);
}
void operator delete(void* block, std::size_t) noexcept { operator delete(block); }

namespace tessal::bench {
namespace {

using testing::IndexedTable;

constexpr std::uint32_t kAddresses = 1000000;  // some come twice, and are one row
constexpr int kUtterances = 200;
// The least number of words that are spoken: Speak fills up shorter rows with others.
constexpr std::uint32_t kSpokenWords = 8;
constexpr std::uint32_t kHypotheses = 5;
constexpr std::uint32_t kFramesPerWord = 30;
// Bounds the scores of any speech in Search, which reach to frame 30 * 30 = 900. The longest input
// of SearchNumbers, 30 digits, ends exactly there, so longer utterances need a higher number here.
constexpr std::uint32_t kMaxWords = 30;  // of an utterance

// Words are numbered as they come; the first ones name the columns.
IndexedTable::Spec MakeTable(std::vector<std::string>& texts) {
  // The three column names take the numbers 0 to 2, so the first word of an address becomes 3.
  // `texts` has to grow in step with nbrWords, because StoreTable and Run look up a word's text by
  // its number.
  IndexedTable::Spec spec{.nbrWords = 3, .keyWords = {0, 1, 2}, .rows = {}};
  texts = {"street", "number", "town"};
  std::unordered_map<std::string, std::uint32_t> numbers;
  const auto numberOf = [&](const std::string& word) {
    // A known word keeps its number, since emplace then changes nothing. Otherwise the word gets
    // the present nbrWords, which is raised afterwards.
    const auto [known, isNew] = numbers.emplace(word, spec.nbrWords);
    if (isNew) {
      ++spec.nbrWords;
      texts.push_back(word);
    }
    return known->second;
  };
  std::set<std::vector<std::vector<std::uint32_t>>> known;
  for (const AddressRow& address : MakeAddressRows(kAddresses)) {
    std::vector<std::vector<std::uint32_t>> cells(3);
    for (const std::string& word : address.street) cells[0].push_back(numberOf(word));
    cells[1].push_back(numberOf(address.number));
    cells[2].push_back(numberOf(address.town));
    // The set takes a copy, so the cells can still be moved into the row. A repeated address adds
    // no row, and no words either, as they were all numbered the first time. The table can
    // therefore have fewer rows than kAddresses.
    if (known.insert(cells).second) spec.rows.push_back({std::move(cells), 0});
  }
  return spec;
}

// `row` is an index into the rows of the table's spec. `ofHost` stays empty where the table is
// searched alone, and Search then leaves out the pass for the grammar.
struct Utterance {
  std::uint32_t row;  // that was meant
  std::vector<NBestHypothesis> hypotheses;
  std::vector<NBestHypothesis> ofHost{};
};

// The words of a row in the usual order or with the town first, and others around them. Each
// hypothesis has some of them wrong, and leaves some out.
Utterance Speak(const IndexedTable::Spec& spec, std::mt19937& random) {
  const auto percent = [&](std::uint32_t share) { return random() % 100 < share; };
  // Words are taken for others of their kind: a number for a number, a town for a town.
  const auto anyWord = [&](std::size_t column) {
    // Draws a row first and then a word of its cell, so words that are frequent in the table are
    // also frequent among the mistakes. The cell must not be empty.
    const auto& cell = spec.rows[random() % spec.rows.size()].cells[column];
    return cell[random() % cell.size()];
  };
  // `soundsAlike` is drawn once for a place, so that several hypotheses can make the same mistake
  // there, as happens with words that are alike.
  struct Word {
    std::uint32_t said;
    std::size_t column;
    std::uint32_t soundsAlike;
  };
  Utterance spoken{static_cast<std::uint32_t>(random() % spec.rows.size()), {}};
  std::vector<Word> words;
  const auto order =
      percent(20) ? std::vector<std::size_t>{2, 0, 1} : std::vector<std::size_t>{0, 1, 2};
  for (const std::size_t column : order) {
    for (const std::uint32_t word : spec.rows[spoken.row].cells[column]) {
      // About one word in ten is dropped here, before the hypotheses are made, so none of them has
      // it at its place.
      if (!percent(10)) words.push_back({word, column, anyWord(column)});
    }
  }
  // Other words go before or behind those of the row, which stay together. A row that already
  // gives eight words or more gets none.
  while (words.size() < kSpokenWords) {
    const std::size_t column = random() % 3;
    words.insert(percent(50) ? words.begin() : words.end(),
                 {anyWord(column), column, anyWord(column)});
  }
  for (std::uint32_t i = 0; i != kHypotheses; ++i) {
    NBestHypothesis& hypothesis = spoken.hypotheses.emplace_back();
    for (std::uint32_t place = 0; place != words.size(); ++place) {
      // Frames are counted from `place`, not from the items so far, so a word that is left out
      // leaves a gap and the later ones keep their times.
      if (percent(5)) continue;
      // Later hypotheses are worse: the share of wrong words rises from 15 % in the first to 35 %
      // in the fifth.
      const bool isRight = !percent(15 + 5 * i);
      // Seven in ten wrong words are the one chosen for this place; the others are drawn anew and
      // so differ among the hypotheses.
      const std::uint32_t word = isRight       ? words[place].said
                                 : percent(70) ? words[place].soundsAlike
                                               : anyWord(words[place].column);
      NBestItem& item = hypothesis.items.emplace_back();
      item.label = word;
      item.userId = {0, word};
      item.beginFrame = place * kFramesPerWord;
      item.endFrame = item.beginFrame + kFramesPerWord;
      // Any speech costs 100 for each frame.
      item.score = kFramesPerWord * (isRight ? 95 + word % 7 : 102 + word % 11);
    }
    hypothesis.endFrame = kSpokenWords * kFramesPerWord;
  }
  return spoken;
}

// Gathers one entry for each utterance through Add. The printing methods sort `ms` in place, so
// its order no longer follows the utterances afterwards, and they need at least one entry.
struct Figures {
  int nbrFirst = 0, nbrAmongTen = 0;
  std::vector<double> ms;
  std::size_t peak = 0;

  // `place`: how many rows come before the right one.
  void Add(std::size_t place, std::chrono::steady_clock::time_point start, std::size_t before) {
    // The clock is read first, so that the bookkeeping below isn't timed. What the caller did
    // since `start` is, including the look for the right row.
    ms.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
                     .count());
    nbrFirst += place == 0;
    nbrAmongTen += place < 10;
    // peakBytes isn't set back between utterances, so this ends as the most memory since `before`,
    // whichever utterance needed it.
    peak = std::max(peak, peakBytes - before);
  }
  // For work that has no right row to find, such as building results. Of 200 sorted times it takes
  // number 100 as the median and number 198, the second slowest, for the 99 %.
  void PrintTimes(const char* name) {
    std::ranges::sort(ms);
    std::printf("%-22s median %7.2f ms  99 %% %7.2f ms\n", name, ms[ms.size() / 2],
                ms[ms.size() * 99 / 100]);
  }
  void Print(const char* name, std::size_t nbrRows) {
    std::ranges::sort(ms);
    std::printf(
        "%-22s first %5.1f %%  among ten %5.1f %%  median %7.2f ms  99 %% %7.2f ms  worst %7.2f ms"
        "  %5.1f bytes a row\n",
        name, 100.0 * nbrFirst / std::ssize(ms), 100.0 * nbrAmongTen / std::ssize(ms),
        ms[ms.size() / 2], ms[ms.size() * 99 / 100], ms.back(),
        static_cast<double>(peak) / static_cast<double>(nbrRows));
  }
};

// Counts for each row how many of the heard words it has.
class HitCounter {
 public:
  // The counters, two bytes for a row, are kept from one Find to the next, so that a search
  // doesn't pay for allocating them.
  explicit HitCounter(IndexedTable& table) : table_(table), hits_(table.GetNbrEntries()) {}

  // The best ten rows.
  std::vector<std::uint32_t> Find(const std::vector<NBestHypothesis>& hypotheses) {
    std::ranges::fill(hits_, 0);
    // A set, so that a word heard in several hypotheses counts once.
    std::unordered_set<std::uint32_t> words;
    for (const NBestHypothesis& hypothesis : hypotheses) {
      for (const NBestItem& item : hypothesis.items) words.insert(item.label);
    }
    for (const std::uint32_t word : words) {
      for (const WordGroup& group : table_.GetWordGroups(word)) {
        // The rows of a group come as ranges that include their last row: 5 to 7 raises the
        // counters of 5, 6 and 7. A row that is in several groups of a word gets a hit from each.
        for (const RowRange range : RowRangeView(group.entries)) {
          for (std::uint32_t row = range.first; row <= range.last; ++row) ++hits_[row];
        }
      }
    }
    std::vector<std::uint32_t> best;
    // Goes down from the highest count and looks through all rows for each count, until there are
    // ten. With counts of 1, 3, 0, 3 it gives rows 1, 3 and 0: equal ones in the order of the
    // table, and none without a hit. The table must have a row, or there is no highest count to
    // read.
    for (std::uint16_t hits = *std::ranges::max_element(hits_); hits != 0 && best.size() < 10;
         --hits) {
      for (auto row = std::ranges::find(hits_, hits); row != hits_.end() && best.size() < 10;
           row = std::find(row + 1, hits_.end(), hits)) {
        best.push_back(static_cast<std::uint32_t>(row - hits_.begin()));
      }
    }
    return best;
  }

 private:
  IndexedTable& table_;
  std::vector<std::uint16_t> hits_;
};

// The same rows and words.
std::vector<std::byte> StoreTable(const IndexedTable::Spec& spec,
                                  const std::vector<std::string>& texts, IndexLoading loading) {
  MemoryOutputStream out;
  FuzzyMatchCtxCpl compiler(nullptr, &out);
  compiler.SetParam(ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX, 0);
  compiler.SetParam(kIsTablePacked, 1);
  compiler.SetParam(kTableLoading, static_cast<ParamValue>(loading));
  compiler.SetStartRuleName("address");
  compiler.CreateTable(FuzzyMatchTable::Main);
  // Columns are added in the order of the spec, since the cells below are set by the same column
  // numbers.
  for (const std::uint32_t name : spec.keyWords) {
    compiler.AddColumn(texts[name],
                       ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE | ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY);
  }
  // AddRow is called once before the first cells and again after the cells of each row.
  compiler.AddRow();
  // Kept outside the loops to use its storage again. It holds views into `texts`, which has to
  // stay unchanged while the table is compiled.
  std::vector<std::string_view> cell;
  for (const IndexedTable::Row& row : spec.rows) {
    for (std::uint32_t column = 0; column != row.cells.size(); ++column) {
      cell.clear();
      for (const std::uint32_t word : row.cells[column]) cell.push_back(texts[word]);
      compiler.SetColumnStrings(column, cell);
    }
    // Utterances name their row by number, and a missing row would shift those behind it and spoil
    // the figures, so the benchmark stops.
    if (compiler.AddRow() != CompileStatus::Done) std::abort();
  }
  compiler.EndTable();
  compiler.Compile();
  return {out.bytes().begin(), out.bytes().end()};
}

Ref<TableContext> LoadTable(const std::vector<std::byte>& stored) {
  CtxFactory factory;
  AddTableContext(factory);
  // The bytes go through a real file, so that a table stored with LeastMemory has one to stay in.
  const BlockStreamReader stream(OpenTemporaryFile(stored), std::pmr::new_delete_resource());
  // The Ref that Create returns lives until the end of this statement, so the object is still held
  // when the new Ref takes it over.
  return Ref<TableContext>(dynamic_cast<TableContext*>(factory.Create(stream, nullptr).get()));
}

// `wordIds`: what the context calls the words; empty: the same.
Figures Search(const Ref<ICtx>& context, const std::vector<Utterance>& utterances,
               const std::vector<std::uint32_t>& wordIds = {}, Figures* results = nullptr) {
  std::vector<std::uint32_t> anySpeech;
  // Sums from the start, 0 to 90,000 for frames 0 to 900. The cost of a stretch is the difference
  // of two of them: frames 30 to 60 cost 6000 - 3000 = 3000.
  for (std::uint32_t i = 0; i <= kMaxWords * kFramesPerWord; ++i) anySpeech.push_back(i * 100);
  auto& table = *context->QueryInterface<IFuzzySearchCtx>();
  Figures searched;
  // Set before the FuzzySearch is made, so that what it allocates counts as memory of the search.
  const std::size_t before = peakBytes = bytesInUse;
  FuzzySearch search(context);
  const auto makeResult = [&](const std::vector<NBestHypothesis>& hypotheses) {
    const auto heard = NewRef<NBestResult>(hypotheses.size(), nullptr);
    // Copied on purpose: the ids are changed and the hypothesis is moved away, while the
    // utterances are used again for other tables.
    for (NBestHypothesis hypothesis : hypotheses) {
      for (NBestItem& item : hypothesis.items) {
        // A stored table has its own word ids. The label remains the benchmark's number and serves
        // as the index into `wordIds`.
        if (!wordIds.empty()) item.userId.low = wordIds[item.label];
      }
      if (!heard->AddHypothesis(std::move(hypothesis))) std::abort();
    }
    heard->AddFrameScores(RESULT_FRAMESCORES_ANYSPEECH, 0, anySpeech);
    return heard;
  };
  for (const Utterance& spoken : utterances) {
    // Both results are made before the clock starts, so only matching and searching are timed.
    const Ref<NBestResult> heard = makeResult(spoken.hypotheses);
    const Ref<NBestResult> ofHost = makeResult(spoken.ofHost);
    auto start = std::chrono::steady_clock::now();
    // What was heard must be matched before the search starts: first the words of the table, then,
    // if there is a host, those of its grammar.
    table.BorrowFirstPass().MatchResult(heard, PassFlag::Table, CTXKIND_FST, nullptr);
    if (!spoken.ofHost.empty()) {
      table.BorrowFirstPass().MatchResult(ofHost, PassFlag::Grammar, CTXKIND_FST, nullptr);
    }
    search.Start();
    search.Run();
    // Counts the rows before the right one over all candidates, each of which can stand for many
    // rows. With candidates {3, 8} and {1, 5, 9} and row 5 meant, the first adds 1 and 1, the
    // second adds 1, and the place is 3.
    std::size_t place = 0;
    bool isFound = false;
    for (const FuzzySearchCandidate& candidate : search.GetCandidates()) {
      // A binary search, so the rows of a candidate must be in ascending order. If the row isn't
      // there, its distance from the front and the rest below add up to the candidate's size.
      const auto row = std::ranges::lower_bound(candidate.rows, spoken.row);
      isFound = row != candidate.rows.end() && *row == spoken.row;
      place += static_cast<std::size_t>(row - candidate.rows.begin());
      if (isFound) break;
      place += static_cast<std::size_t>(candidate.rows.end() - row);
    }
    // A row that wasn't found gets the number of rows as its place, which is behind any that was
    // found.
    searched.Add(isFound ? place : table.GetNbrEntries(), start, before);
    if (results != nullptr) {
      // The clock starts anew, so that building the results is timed apart from the search. It has
      // to come before ReleaseSearchData, as it reads what the search found.
      start = std::chrono::steady_clock::now();
      const auto result = FillSemResult(search, 10, kNoFrame);
      // The place means nothing here; of these figures only the times are printed.
      results->Add(0, start, before);
    }
    search.ReleaseSearchData();
  }
  return searched;
}

// Addresses in the sentences of a host. Its words are as many as those of the table, so that its
// slots can bear the numbers of columns, above them.
class HostSentences {
 public:
  // `isFixed`: the grammar is one long sentence; else any of its words and slots may come anywhere.
  HostSentences(IndexedTable& table, bool isFixed)
      : table_(table), firstSlot_(table.GetNbrWords()), firstWord_(firstSlot_ + 3) {
    fst::FSTFlatBuilder grammar;
    std::vector<int> parts(std::begin(kSentence), std::end(kSentence));
    if (!isFixed) {
      // unique drops only neighbours that are equal, so the parts are sorted first. The 16 parts
      // of the sentence become 13: ten words and three slots.
      std::ranges::sort(parts);
      parts.erase(std::unique(parts.begin(), parts.end()), parts.end());
    }
    const auto nbrArcs = static_cast<fst::StateId>(parts.size());
    // The fixed grammar is a chain of 17 states with an arc for each part. The free one has a
    // single state, both start and end, to which all 13 arcs return.
    const fst::StateId end = isFixed ? nbrArcs : 0;
    for (fst::StateId i = 0; i <= end; ++i) {
      grammar.AddState(i, i == end ? fst::FSTFlagStateIsFinal : 0);
    }
    grammar.SetInitialState(0);
    for (fst::StateId i = 0; i != nbrArcs; ++i) {
      const fst::Label label = LabelOf(parts[i]);
      grammar.AddArc(isFixed ? i : 0, {isFixed ? i + 1 : 0, label, label, 10});
    }
    host_ = NewRef<testing::HostDouble>(std::move(grammar).Finish());
    const FuzzyFirstPass::SlotAssignment columns[] = {
        {firstSlot_, "street"}, {firstSlot_ + 1, "number"}, {firstSlot_ + 2, "town"}};
    // The columns are assigned to slots by name, so the table gets the texts of its key words 0 to
    // 2 before the first pass is set up.
    table_.texts = {{"street", 0}, {"number", 1}, {"town", 2}};
    table_.firstPass.SetFirstPassContext(*host_, table_, columns, {}, {});
  }
  // The table outlives this object. The destructor's body runs before the members go, so the first
  // pass is reset while the host still exists.
  ~HostSentences() { table_.firstPass.ResetFirstPassContext(); }

  // The table hears words of its own everywhere, most of them wrong. No hypothesis has words at
  // quite the same frames as another.
  Utterance Speak(std::mt19937& random) const {
    constexpr int kNbrHypotheses = 20;
    const auto& rows = table_.spec().rows;
    Utterance spoken{static_cast<std::uint32_t>(random() % rows.size()), {}, {}};
    for (int i = 0; i != kNbrHypotheses; ++i) {
      // The two hypotheses of a pair share `place`, and so the same clock: one has what the table
      // heard, the other what the host heard.
      NBestHypothesis& ofTable = spoken.hypotheses.emplace_back();
      NBestHypothesis& ofHost = spoken.ofHost.emplace_back();
      std::uint32_t place = 0;
      const auto add = [&](NBestHypothesis& hypothesis, std::uint32_t word, bool isRight) {
        NBestItem& item = hypothesis.items.emplace_back();
        item.label = word;
        item.userId = {0, word};
        // Up to two frames are cut from either end, so a word is 26 to 30 frames long and doesn't
        // overlap its neighbours.
        item.beginFrame = place * kFramesPerWord + random() % 3;
        item.endFrame = (place + 1) * kFramesPerWord - random() % 3;
        // Right words cost 92 to 98 a frame, others 100 to 114, and up to 99 is added to the
        // whole. Word 7, if right and 28 frames long, costs 28 * 92 = 2576 and that addition,
        // against 2800 for any speech.
        const std::uint32_t perFrame = isRight ? 92 + word % 7 : 100 + random() % 15;
        item.score = (item.endFrame - item.beginFrame) * perFrame + random() % 100;
        hypothesis.endFrame = item.endFrame;
      };
      const auto addAny = [&](std::size_t column) {
        const auto& cell = rows[random() % rows.size()].cells[column];
        add(ofTable, cell[random() % cell.size()], false);
      };
      for (const int part : kSentence) {
        // A word of the host. In one case of four the table also hears something of its own at
        // that time, which competes with it.
        if (part >= 0) {
          add(ofHost, LabelOf(part), true);
          if (random() % 4 == 0) addAny(random() % 3);
          ++place;
          continue;
        }
        // Turns a slot back into its column: -2 gives 1, the number.
        const auto column = static_cast<std::size_t>(-1 - part);
        // Every word of the cell takes a place of its own, heard rightly in about half the cases.
        // The host's hypothesis has nothing there, so its gap is as long as the cell was spoken.
        for (const std::uint32_t word : rows[spoken.row].cells[column]) {
          if (random() % 2 == 0) {
            add(ofTable, word, true);
          } else {
            addAny(column);
          }
          ++place;
        }
      }
    }
    return spoken;
  }

 private:
  // Words, and -1 less the number of a column. "Please show me the house with the number <number>
  // of <street> in the town of <town>"
  static constexpr int kSentence[] = {0, 1, 2, 3, 4, 5, 3, 6, -2, 7, -1, 8, 3, 9, 7, -3};

  // Part -3 gives the third slot, firstSlot_ + 2, and part 4 gives firstWord_ + 4. As firstWord_
  // is three above firstSlot_, slots and words can't meet.
  fst::Label LabelOf(int part) const {
    return part < 0 ? firstSlot_ + static_cast<fst::Label>(-1 - part)
                    : firstWord_ + static_cast<fst::Label>(part);
  }

  IndexedTable& table_;
  // firstSlot_ must stay before firstWord_, which is computed from it when the members are
  // initialised.
  fst::Label firstSlot_, firstWord_;
  Ref<testing::HostDouble> host_;
};

// Random numbers, of which the first digits are said as they stand in the table.
struct Numbers {
  std::uint32_t nbrRows;
  std::vector<std::uint32_t> lengths;  // of the columns
  // At most the sum of `lengths`, because the digits of the row are cut to this many.
  std::uint32_t nbrSaid = 10;
  std::uint32_t nbrDigits = 10;  // different ones
  int nbrUtterances = kUtterances;
};

void SearchNumbers(const char* name, const Numbers& numbers) {
  // Each call starts from the same seed. Tables with equally many rows and digits in a row thus
  // hold the same digits, however these are split into columns, so their figures can be compared.
  std::mt19937 random(5);
  const auto nbrColumns = static_cast<std::uint32_t>(numbers.lengths.size());
  // The columns' names come first and the digits after them: with three columns, digit 7 is word
  // 10.
  IndexedTable::Spec spec{.nbrWords = nbrColumns + numbers.nbrDigits, .keyWords = {}, .rows = {}};
  for (std::uint32_t i = 0; i != nbrColumns; ++i) spec.keyWords.push_back(i);
  for (std::uint32_t row = 0; row != numbers.nbrRows; ++row) {
    auto& cells = spec.rows.emplace_back().cells;
    for (const std::uint32_t length : numbers.lengths) {
      auto& cell = cells.emplace_back();
      while (cell.size() != length) cell.push_back(nbrColumns + random() % numbers.nbrDigits);
    }
  }
  const auto table = NewRef<IndexedTable>(std::move(spec));
  table->BorrowParentCtx()->Config().SetParam(ZR_CTX_PARAM_MAXNBEST, 10);
  std::vector<Utterance> utterances;
  for (int i = 0; i != numbers.nbrUtterances; ++i) {
    Utterance& spoken =
        utterances.emplace_back(random() % numbers.nbrRows, std::vector<NBestHypothesis>(1));
    NBestHypothesis& hypothesis = spoken.hypotheses.front();
    // The digits are spoken without a break from one column to the next.
    for (const auto& cell : table->spec().rows[spoken.row].cells) {
      for (const std::uint32_t digit : cell) {
        NBestItem& item = hypothesis.items.emplace_back();
        item.label = digit;
        item.userId = {0, digit};
        item.beginFrame = static_cast<std::uint32_t>(hypothesis.items.size() - 1) * kFramesPerWord;
        item.endFrame = item.beginFrame + kFramesPerWord;
        // At 90 to 92 a frame each digit costs less than any speech, so nothing is misheard. What
        // makes the search hard is that so many rows share the digits.
        item.score = kFramesPerWord * (90 + random() % 3);
      }
    }
    // Keeps the beginning: of ten digits with nbrSaid = 5, the first five remain and the speech
    // ends at frame 150.
    hypothesis.items.resize(numbers.nbrSaid);
    hypothesis.endFrame = hypothesis.items.back().endFrame;
  }
  Search(table, utterances).Print(name, numbers.nbrRows);
}

// Places of the world, with a table for each country.
void MergeTables() {
  constexpr int kCountries = 246;
  constexpr int kPlaces = 695;  // of a country
  std::mt19937 random(7);
  // All names are made at once, 246 * 695 = 170,970, and each country takes its own stretch:
  // country 2 begins at 1390.
  const std::vector<AddressRow> names = MakeAddressRows(kCountries * kPlaces);
  std::vector<std::vector<std::byte>> stored;
  std::vector<Ref<TableContext>> tables;
  for (int country = 0; country != kCountries; ++country) {
    PlainTable table{
        {{"name", ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE | ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY},
         {"country", ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE}},
        {}};
    for (int i = 0; i != kPlaces; ++i) {
      const AddressRow& name = names[static_cast<std::size_t>(country * kPlaces + i)];
      table.rows.push_back({{name.street.front(), name.town}, {"c" + std::to_string(country)}});
    }
    stored.push_back(CompileTable(table, {.hasTree = true}));
  }
  for (const std::vector<std::byte>& bytes : stored) {
    tables.push_back(tessal::LoadTable(bytes, TableModel()));
  }

  // Prints the mean of `count` calls. `work` gets the number of the turn, so that it can take
  // another table or country each time.
  const auto measure = [](const char* name, int count, const auto& work) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i != count; ++i) work(i);
    const std::chrono::duration<double, std::milli> spent =
        std::chrono::steady_clock::now() - start;
    std::printf("%-22s %9.3f ms\n", name, spent.count() / count);
  };
  TableContext& all = *tables.front();
  std::printf("%d merged tables\n", kCountries);
  // One fewer than there are tables, since the first takes in all the others. The measurements
  // below work on the merged whole, so this has to come first.
  measure("  merging each", kCountries - 1,
          [&](int i) { all.AddMergeCtx(tables[static_cast<std::size_t>(i + 1)]); });
  measure("  activating one", 1000, [&](int i) {
    all.Activate(std::nullopt, 10000);
    // The country changes with every turn, so no turn asks for the one that was just active.
    all.Activate("country=c" + std::to_string(i % kCountries), 10000);
  });
  IColumnSet& rows = *all.BorrowColumnSet("main");
  TableRow row;
  measure("  a row as texts", 10000, [&](int) {
    // Rows are picked at random from all the merged tables, and both columns are turned into
    // texts.
    if (!rows.FetchEntry(random() % rows.GetNbrEntries(), row)) std::abort();
    for (const std::uint32_t column : {0u, 1u}) {
      for (const std::uint32_t value : row[column]) all.FetchString(value);
    }
  });
}

void Run() {
  std::mt19937 random(1);
  std::vector<std::string> texts;
  const auto table = NewRef<IndexedTable>(MakeTable(texts));
  const std::size_t nbrRows = table->GetNbrEntries();
  table->BorrowParentCtx()->Config().SetParam(ZR_CTX_PARAM_MAXNBEST, 10);
  std::vector<Utterance> utterances;
  // The same utterances serve all the ways to search this table, so the printed lines can be
  // compared.
  for (int i = 0; i != kUtterances; ++i) utterances.push_back(Speak(table->spec(), random));

  Figures counted;
  {
    // Set before the counter is made, so that its array counts as memory. The block frees it again
    // before the search below is measured.
    const std::size_t before = peakBytes = bytesInUse;
    HitCounter counter(*table);
    for (const Utterance& spoken : utterances) {
      const auto start = std::chrono::steady_clock::now();
      const auto best = counter.Find(spoken.hypotheses);
      // If the row isn't among the best, `find` gives their number and 10 is added, so that it
      // can't pass for one among ten: with four rows found, the place is 14.
      counted.Add(static_cast<std::size_t>(std::ranges::find(best, spoken.row) - best.begin()) +
                      (std::ranges::count(best, spoken.row) == 0 ? 10 : 0),
                  start, before);
    }
  }
  counted.Print("count hits", nbrRows);
  Search(table, utterances).Print("search for rows", nbrRows);

  for (const IndexLoading loading : {IndexLoading::All, IndexLoading::LeastMemory}) {
    const std::vector<std::byte> stored = StoreTable(table->spec(), texts, loading);
    const Ref<TableContext> loaded = LoadTable(stored);
    loaded->Config().SetParam(ZR_CTX_PARAM_MAXNBEST, 10);
    std::vector<std::uint32_t> wordIds;
    for (const std::string& text : texts) {
      // The stored table numbers its words itself. The ids are put in the order of the benchmark's
      // numbers, with 0 for a text the table doesn't know.
      wordIds.push_back(loaded->BorrowFuzzySearchCtx().FindWord(text).value_or(0));
    }
    const bool isLoaded = loading == IndexLoading::All;
    Figures results;
    Search(Ref<ICtx>(&loaded->BorrowFuzzySearchCtx()), utterances, wordIds, &results)
        .Print(isLoaded ? "  in a loaded table" : "  in a file", nbrRows);
    results.PrintTimes("    and their results");
  }

  for (const bool isFixed : {true, false}) {
    // It changes the first pass of the shared table for as long as it lives. Made within the loop,
    // it is gone before the next one is set up, and the table is as before when the loop ends.
    const HostSentences host(*table, isFixed);
    std::vector<Utterance> sentences;
    for (int i = 0; i != 10; ++i) sentences.push_back(host.Speak(random));
    Search(table, sentences).Print(isFixed ? "in a long sentence" : "  in any words", nbrRows);
  }

  SearchNumbers("100,000 phone numbers", {.nbrRows = 100000, .lengths = {3, 4, 3}});
  SearchNumbers("a million", {.nbrRows = 1000000, .lengths = {3, 4, 3}});
  SearchNumbers("  in one column", {.nbrRows = 1000000, .lengths = {10}});
  // What takes longest: very many rows have what was said, or it fits them in very many ways.
  SearchNumbers("  half of one",
                {.nbrRows = 1000000, .lengths = {10}, .nbrSaid = 5, .nbrUtterances = 50});
  // Of 36 digits 30 are said, so the words end in the middle of the third column. With three
  // different digits, they fit a row in very many shifted ways.
  SearchNumbers("1,000 of three digits", {.nbrRows = 1000,
                                          .lengths = {12, 12, 12},
                                          .nbrSaid = 30,
                                          .nbrDigits = 3,
                                          .nbrUtterances = 5});
  MergeTables();
}

}  // namespace
}  // namespace tessal::bench

int main() { tessal::bench::Run(); }
