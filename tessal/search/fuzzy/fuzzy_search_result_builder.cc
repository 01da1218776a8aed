#include "tessal/search/fuzzy/fuzzy_search_result_builder.h"

#include <algorithm>
#include <memory_resource>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/search/fuzzy/candidate_confidence.h"
#include "tessal/search/fuzzy/candidate_names.h"
#include "tessal/tablectx/search/heard_words.h"

namespace tessal {
namespace {

using enum FuzzyWordKind;

static_assert(kFMNumber == ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER);
static_assert(kFMList == ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY);
static_assert(kFMId64 == ZR_FUZZYMATCHCTXCPL_COLUMN_INT64);

// Where something that was said belongs.
struct SlotKey {
  bool isColumn = false;  // the column that the text `key` names
  std::uint32_t key = FuzzySearchItem::kNone;
  std::optional<std::string> name;
  CtxUserId userId;
};

struct PlacedItem {
  SlotKey slot;
  std::optional<FMItem> word;  // nothing: the slot was said, but has no words
};

// Finds the slot of each word of one candidate: a column of the table, or the innermost tag of the
// grammar around it.
class ItemPlacer {
 public:
  ItemPlacer(const CandidateNames& names, bool isExtended)
      : names_(names), isExtended_(isExtended) {}

  std::vector<PlacedItem> Place(std::span<const FuzzySearchItem> items);
  // The first rule whose marker was met.
  const std::optional<std::string>& startRule() const noexcept { return startRule_; }

 private:
  struct OpenSlot {
    SlotKey slot;
    bool isValue;  // it ends with the parts that follow; others have a second marker
  };

  void MeetMarker(std::uint32_t label, const FuzzySearchItem* next);
  SlotKey FindSlot(const FuzzySearchItem& item) const;
  FMItem MakeItem(const FuzzySearchItem& item) const;

  const CandidateNames& names_;
  const bool isExtended_;
  std::optional<std::string> startRule_;
  std::vector<OpenSlot> open_;
  std::vector<PlacedItem> placed_;
};

std::vector<PlacedItem> ItemPlacer::Place(std::span<const FuzzySearchItem> items) {
  open_.clear();
  placed_.clear();
  for (std::size_t i = 0; i != items.size(); ++i) {
    const FuzzySearchItem& item = items[i];
    if (item.kind != FUZZYWORD_PART && !open_.empty() && open_.back().isValue) open_.pop_back();
    if (item.kind == FUZZYWORD_RULE) {
      const FuzzySearchItem* const next = i + 1 != items.size() ? &items[i + 1] : nullptr;
      if (names_.HasMarkers()) MeetMarker(item.cellKey, next);
    } else if (item.word != nullptr) {
      placed_.push_back({FindSlot(item), MakeItem(item)});
    }
  }
  return std::move(placed_);
}

void ItemPlacer::MeetMarker(std::uint32_t label, const FuzzySearchItem* next) {
  const bool isValue = next != nullptr && next->kind == FUZZYWORD_PART;
  if (!isValue && !open_.empty() && open_.back().slot.key == label) {
    open_.pop_back();
    return;
  }
  CandidateNames::Marker marker = names_.FindMarker(label);
  if (marker.isRule && !startRule_) startRule_ = marker.name;
  open_.push_back(
      {{.key = label, .name = marker.name.value_or(""), .userId = marker.userId}, isValue});
  // A tag without words is told, too.
  if (next != nullptr && next->kind == FUZZYWORD_RULE && next->cellKey == label) {
    placed_.push_back({open_.back().slot, std::nullopt});
  }
}

SlotKey ItemPlacer::FindSlot(const FuzzySearchItem& item) const {
  constexpr std::uint32_t kWordOfKey = 0xFFFFFF;
  switch (item.kind) {
    case FUZZYWORD_ROW:
      return {.isColumn = true, .key = item.cellKey, .name = {}, .userId = {}};
    case FUZZYWORD_DOMAIN:  // the rest of the key says where in the field the word stands
      return {.key = item.cellKey & kWordOfKey, .name = {}, .userId = {}};
    case FUZZYWORD_TREE:
      return {.name = names_.FindFirstRule(), .userId = {}};
    default:
      if (!open_.empty()) return open_.back().slot;
      return {.name = names_.GetTableRule(), .userId = {}};
  }
}

FMItem ItemPlacer::MakeItem(const FuzzySearchItem& item) const {
  const FuzzySearchWord& word = *item.word;
  const bool isOfHost = item.kind == FUZZYWORD_HOST || item.kind == FUZZYWORD_PART;
  FMItem made;
  made.text = names_.FindText(word);
  made.score = static_cast<std::uint32_t>(word.wordScore);
  made.beginFrame = word.startFrame;
  made.endFrame = word.endFrame;
  if (isOfHost) made.userId = word.userId;
  if (!isExtended_) return made;
  made.fmScore = static_cast<std::uint32_t>(word.evidence < 0 ? ~word.evidence : word.evidence);
  made.wordId = isOfHost ? word.firstPassWordId : word.wordId;
  made.lexId = word.firstPassWordId;
  made.wordType = static_cast<std::uint32_t>(item.kind);
  return made;
}

// Makes the slots of an interpretation out of words and rows.
class SlotFiller {
 public:
  explicit SlotFiller(ITableCtxData& table) : main_(*table.BorrowColumnSet("main")) {
    for (std::uint32_t i = 0; i != main_.GetNbrColumns(); ++i) {
      columns_.push_back({main_.GetColumnName(i), main_.GetColumnAttributes(i)});
    }
    lookups_.findText = [&table](std::uint32_t id) {
      std::string text;
      return table.BorrowTableData().FetchString(id, text) ? std::optional(text) : std::nullopt;
    };
    lookups_.findId64 = [&table](std::uint32_t id) { return table.GetEntryId64(id); };
  }

  // Values are collected from the first `nbrShown` rows; what one value says is true of all.
  std::vector<FMSlot> Fill(std::span<const std::uint32_t> rows, std::size_t nbrShown,
                           const std::vector<PlacedItem>& items) {
    FMSlotBuilder slots(columns_, lookups_);
    for (const std::uint32_t row : rows.first(nbrShown)) slots.AddRow(FetchCells(row));
    for (const std::uint32_t row : rows.subspan(nbrShown)) {
      if (!slots.CompareRow(FetchCells(row))) break;
    }
    for (const auto& [slot, word] : items) {
      const std::size_t index = slot.isColumn
                                    ? slots.FindColumnSlot(slot.key)
                                    : slots.FindOrAddSlot(slot.key, slot.name, slot.userId);
      if (word) slots.AddItem(index, *word);
    }
    return std::move(slots).Finish();
  }

 private:
  // Good until the next call.
  std::span<const std::span<const std::uint32_t>> FetchCells(std::uint32_t row) {
    if (!main_.FetchEntry(row, row_)) throw ArgError("row : The table has no such row");
    cells_.clear();
    for (std::uint32_t i = 0; i != main_.GetNbrColumns(); ++i) cells_.push_back(row_[i]);
    return cells_;
  }

  IColumnSet& main_;
  std::vector<FMColumn> columns_;
  FMLookups lookups_;
  TableRow row_;
  std::vector<std::span<const std::uint32_t>> cells_;
};

// How many rows an interpretation has, and how many of them get one of their own.
struct RowLimits {
  explicit RowLimits(IConfig& table)
      : together(table.GetParam(kMaxRowsOfInterpretation)),
        alone(table.GetParam(kMaxSingleRowInterpretations)),
        keepsSome(table.GetParam(kKeepsSomeSingleRows) != 0) {}

  std::size_t NbrAlone(std::size_t nbrRows) const noexcept {
    return nbrRows <= alone ? nbrRows : keepsSome ? alone : 0;
  }

  std::size_t together;
  std::size_t alone;
  bool keepsSome;
};

std::uint32_t FindLastFrame(const FuzzySearch& search, const FuzzySearchCandidate& candidate,
                            std::uint32_t endOfSpeechFrame) {
  std::uint32_t last = std::min(endOfSpeechFrame, search.GetWords().largestOwnEndFrame);
  for (const FuzzySearchItem& item : candidate.items) {
    if (item.word != nullptr) last = std::max(last, item.word->endFrame);
  }
  return last;
}

}  // namespace

Ref<IResult> FuzzySearchResultBuilder::Build(IDecoder& decoder, std::uint32_t nbrCandidates,
                                             std::uint32_t endOfSpeechFrame) {
  const FuzzySearch& search = dynamic_cast<IFuzzySearchDecoder&>(decoder).BorrowSearch();
  return FillSemResult(search, nbrCandidates, endOfSpeechFrame);
}

Ref<FMSemResult> FillSemResult(const FuzzySearch& search, std::uint32_t nbrCandidates,
                               std::uint32_t endOfSpeechFrame, std::uint32_t confidenceScale) {
  const CandidateNames names(search.BorrowContext());
  IConfig& config = names.BorrowTable().Config();
  const RowLimits limits(config);
  const bool isExtended =
      config.HasParam(kHasExtendedItems) && config.GetParam(kHasExtendedItems) != 0;
  ItemPlacer placer(names, isExtended);
  SlotFiller filler(names.BorrowTableData());
  CandidateConfidence confidence(search, endOfSpeechFrame,
                                 names.FindConfidenceScale(confidenceScale));

  auto result = NewRef<FMSemResult>(Ref<ICtx>(&names.BorrowHost()));
  const std::size_t nbrUsed = std::min<std::size_t>(search.GetCandidates().size(), nbrCandidates);
  for (std::size_t i = 0; i != nbrUsed; ++i) {
    const FuzzySearchCandidate& candidate = search.GetCandidates()[i];
    const CandidateConfidence::Assessment found = confidence.Assess(i);
    FMInterpretation interpretation;
    interpretation.score = found.score;
    interpretation.endFrame = FindLastFrame(search, candidate, endOfSpeechFrame);
    interpretation.speechCoverage = found.speechCoverage;
    interpretation.conf = found.conf;
    interpretation.lmScore = found.lmScore;

    const std::vector<PlacedItem> items = placer.Place(candidate.items);
    const std::size_t nbrShown = std::min(candidate.rows.size(), limits.together);
    const auto add = [&](std::span<const std::uint32_t> rows, std::size_t nbrRowsShown) {
      interpretation.nbrRows = static_cast<std::uint32_t>(rows.size());
      interpretation.slots = filler.Fill(rows, nbrRowsShown, items);
      result->AddInterpretation(interpretation);
    };
    add(candidate.rows, nbrShown);
    for (std::size_t row = 0; row != limits.NbrAlone(nbrShown); ++row) {
      add(candidate.rows.subspan(row, 1), 1);
    }
  }
  result->SetStartRule(placer.startRule().value_or(names.GetTableRule()));
  return result;
}

}  // namespace tessal
