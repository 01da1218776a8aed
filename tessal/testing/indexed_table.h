// A table of plain vectors, for tests of the search for rows. It makes the lists of words from the
// cells, as an index would.
#pragma once

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/search/first_pass.h"
#include "tessal/tablectx/search/fuzzy_settings.h"
#include "tessal/testing/ctx_double.h"

namespace tessal::testing {

class IndexedTable final : public CtxDouble, public IFuzzySearchCtx {
 public:
  struct Row {
    std::vector<std::vector<std::uint32_t>> cells;  // words, by column
    std::uint32_t domain = 0;                       // ascending from row to row
  };
  // A word that tells a domain, as others name it with `keyWord`.
  struct DomainWord {
    std::uint32_t word = 0, keyWord = 0, domain = 0;
  };
  struct Spec {
    std::uint32_t nbrWords = 0;
    std::vector<std::uint32_t> keyWords;  // the words that name the columns
    std::vector<Row> rows;
    std::uint32_t nbrDomains = 0;
    std::vector<DomainWord> domainWords{};  // by domain
    bool hasPlaces = true;                  // the index knows where in a cell a word stands
    std::map<std::uint32_t, std::vector<std::uint32_t>> superWords{};
    std::map<std::uint32_t, std::uint8_t> wordLengths{};  // others have 1
  };

  explicit IndexedTable(Spec spec) : CtxDouble(CTXKIND_FUZZYSEARCH), spec_(std::move(spec)) {
    params().AddPublicParam(kRowPenalty, 200, ParameterCheck_NoCheck);
    params().AddPublicParam(kFuzzyBeam, 1000, ParameterCheck_NoCheck);
    params().AddPublicParam(kMaxFuzzyCandidates, 1000, ParameterCheck_NoCheck);
    params().AddPublicParam(kFuzzyFrameBonus, 20, ParameterCheck_NoCheck);
    SetParentCtx(NewRef<CtxDouble>(CTXKIND_FUZZYMATCHGUEST));
    for (const DomainWord& word : spec_.domainWords) {
      AddEntry(word.word, {word.keyWord, 1, 0}, word.domain);
    }
    for (std::uint32_t row = 0; row != spec_.rows.size(); ++row) {
      for (std::uint32_t column = 0; column != spec_.keyWords.size(); ++column)
        IndexCell(row, column);
    }
    for (std::size_t word = 0; word != lists_.size(); ++word) {
      for (auto& [place, rows] : lists_[word]) {
        const auto [keyWord, length, position] = place;
        groups_[word].push_back({.key = keyWord | (length - 1u) << 24 | position << 28,
                                 .keyWord = keyWord,
                                 .length = static_cast<std::uint8_t>(length),
                                 .position = static_cast<std::uint8_t>(position),
                                 .entries = rows.words()});
      }
    }
  }

  const Spec& spec() const noexcept { return spec_; }
  FuzzyFirstPass firstPass;
  std::map<std::string, std::uint32_t> texts;  // ids of words

  // Activation.
  std::optional<RowRanges> restriction;
  std::vector<std::pair<std::int32_t, RowRanges>> weights;
  std::int32_t defaultScore = 0;

  std::size_t nbrCellsRead = 0;

  std::uint32_t GetNbrWords() const override { return spec_.nbrWords; }
  std::span<const WordGroup> GetWordGroups(std::uint32_t word) override {
    return word < groups_.size() ? std::span<const WordGroup>(groups_[word])
                                 : std::span<const WordGroup>();
  }
  std::span<const std::uint32_t> GetSuperWords(std::uint32_t word) const override {
    const auto found = spec_.superWords.find(word);
    return found != spec_.superWords.end() ? std::span(found->second)
                                           : std::span<const std::uint32_t>();
  }
  std::uint8_t GetWordLength(std::uint32_t word) const override {
    const auto found = spec_.wordLengths.find(word);
    return found != spec_.wordLengths.end() ? found->second : word < spec_.nbrWords ? 1 : 0;
  }
  bool HasPackedKeys() const override { return spec_.hasPlaces; }
  void ResetWordCache() override {}
  std::optional<std::uint32_t> FindWord(std::string_view text) const override {
    const auto found = texts.find(std::string(text));
    return found != texts.end() ? std::optional(found->second) : std::nullopt;
  }

  std::uint32_t GetNbrEntries() const override {
    return static_cast<std::uint32_t>(spec_.rows.size());
  }
  std::uint32_t GetNbrDomains() const override { return spec_.nbrDomains; }
  std::optional<std::span<const std::uint32_t>> GetRestriction(std::uint32_t) override {
    return restriction ? std::optional(restriction->words()) : std::nullopt;
  }
  std::uint32_t GetNbrTables() const override { return 1; }
  std::uint32_t GetNbrActivationGroups() const override {
    return static_cast<std::uint32_t>(weights.size());
  }
  ActivationGroup GetActivationGroup(std::uint32_t group) override {
    return {weights[group].first, weights[group].second.words()};
  }
  std::int32_t GetDefaultScore() const override { return defaultScore; }

  RowRange GetDomainRows(std::uint32_t domain) const override {
    const auto found = std::ranges::equal_range(spec_.rows, domain, {}, &Row::domain);
    return {static_cast<std::uint32_t>(found.begin() - spec_.rows.begin()),
            static_cast<std::uint32_t>(found.end() - spec_.rows.begin()) - 1};
  }
  std::optional<std::uint32_t> GetDomainValue(std::uint32_t row) override {
    if (spec_.nbrDomains == 0) return std::nullopt;
    return spec_.rows[row].domain;
  }
  std::uint32_t GetNbrDomainValues() override { return spec_.nbrDomains; }
  std::span<const std::uint32_t> GetDomainValueRows(std::uint32_t value) override {
    const RowRange rows = GetDomainRows(value);
    domainRows_ = {rows.first | kRangeStart, rows.last};
    return domainRows_;
  }

  std::uint32_t GetNbrColumns() const override {
    return static_cast<std::uint32_t>(spec_.keyWords.size());
  }
  std::optional<std::uint32_t> FindColumn(std::uint32_t keyWord) const override {
    const auto found = std::ranges::find(spec_.keyWords, keyWord);
    if (found == spec_.keyWords.end()) return std::nullopt;
    return static_cast<std::uint32_t>(found - spec_.keyWords.begin());
  }
  std::span<const std::uint32_t> FetchCell(std::uint32_t row, std::uint32_t column) override {
    ++nbrCellsRead;
    return spec_.rows[row].cells[column];
  }

  FuzzyFirstPass& BorrowFirstPass() override { return firstPass; }
  bool HasCompiledTree() const override { return hasCompiledTree; }
  bool hasCompiledTree = true;

 protected:
  void* QueryInterfaceById(InterfaceId id) override {
    return id == IFuzzySearchCtx::kInterfaceId ? static_cast<IFuzzySearchCtx*>(this) : nullptr;
  }

 private:
  using Place =
      std::tuple<std::uint32_t, std::uint32_t, std::uint32_t>;  // key word, length, position

  void IndexCell(std::uint32_t row, std::uint32_t column) {
    const std::vector<std::uint32_t>& cell = spec_.rows[row].cells[column];
    const auto length = static_cast<std::uint32_t>(cell.size());
    for (std::uint32_t position = 0; position != length; ++position) {
      Place place(spec_.keyWords[column], length, position);
      if (!spec_.hasPlaces || length > 16) place = {spec_.keyWords[column], 15, 15};
      AddEntry(cell[position], place, spec_.nbrDomains + row);
    }
  }
  void AddEntry(std::uint32_t word, const Place& place, std::uint32_t entry) {
    if (word >= lists_.size()) {
      lists_.resize(word + 1);
      groups_.resize(word + 1);
    }
    lists_[word][place].Append(entry);
  }

  Spec spec_;
  std::vector<std::map<Place, RowRanges>> lists_;  // by word
  std::vector<std::vector<WordGroup>> groups_;
  std::vector<std::uint32_t> domainRows_;
};

}  // namespace tessal::testing
