// Collects where the words of a table stand, and writes it as a word index (word_index.h).
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "tessal/platform/block_stream.h"
#include "tessal/platform/param_db.h"

namespace tessal {

class FuzzyIndexBuilder {
 public:
  FuzzyIndexBuilder();

  // --- options; StateError once there is a table ---
  // 1 or 2: whether words are known by their column only, or also by the length of the value and
  // their place in it.
  void SetIndexVersion(std::uint32_t version);
  std::uint32_t GetIndexVersion() const noexcept { return indexVersion_; }
  void SetCompressed(bool isCompressed) noexcept { isCompressed_ = isCompressed; }
  // The word that is indexed where a row has no value in a column. Index version 2 only.
  void SetEmptyColumnWord(std::uint32_t word);

  // --- the main table, then if wanted the extra one, each followed by its rows ---
  // `keyWords` are the words that name the columns.
  enum class TableType : std::uint8_t { Main = 1, Extra = 2 };
  void AddTable(TableType type, std::span<const std::uint32_t> keyWords);
  // The words of a row, by column. Rows come in ascending order. A row of the extra table says that
  // the words of its third column hint at a domain: its first column has the value of the domain,
  // the second the word that names the kind of hint.
  void AddRowTokens(std::uint32_t row, std::span<const std::vector<std::uint32_t>> values);
  bool HasWord(std::uint32_t word) const noexcept {
    return word < hasWord_.size() && hasWord_[word];
  }

  // Sorts all this. Each word w becomes remap[w], if that is given. `domainValues` are the domains
  // of the main table in the order of their rows.
  void Finish(std::span<const std::uint32_t> remap, std::span<const std::uint32_t> domainValues);

  // With which the rows will be searched (search/fuzzy_settings.h). They can be set at any time.
  ParamDB& Params() noexcept { return params_; }

  // Writes the stream of a fuzzy-search context, as often as wanted. REQUIRES: Finish was called.
  void Write(BlockStreamWriter& writer);

 private:
  // What names a group of places: a field, which is a column with the length of the value and the
  // position in it, or a kind of hint.
  struct Kind {
    std::uint32_t keyWord;
    std::uint32_t length;
    std::uint32_t position;
    bool isField;
    std::uint32_t key = 0;        // as it is stored
    std::uint32_t keyNumber = 0;  // its place among the keys
  };
  struct Place {
    std::uint32_t word;
    std::uint32_t kind;
    std::uint32_t entry;
    friend auto operator<=>(const Place&, const Place&) = default;
  };
  enum class State : std::uint32_t { Created, MainTable, ExtraTable, Finished };
  class ListWriter;

  void CheckState(State expected) const;
  void AddMainRow(std::uint32_t row, std::span<const std::vector<std::uint32_t>> values);
  void AddValue(std::uint32_t row, std::uint32_t column, std::span<const std::uint32_t> words);
  void AddExtraRow(std::span<const std::vector<std::uint32_t>> values);
  std::uint32_t GetField(std::uint32_t column, std::uint32_t length, std::uint32_t position);
  void NoteWord(std::uint32_t word);
  void SortKinds();
  void MakeKeys();
  void WriteWordLengths(BlockStreamWriter& writer) const;
  void WriteSuperWords(BlockStreamWriter& writer) const;
  void WriteWordIndex(BlockStreamWriter& writer);

  State state_ = State::Created;
  bool isCompressed_ = false;
  std::uint32_t indexVersion_ = 1;
  std::optional<std::uint32_t> emptyColumnWord_;
  std::vector<std::uint32_t> columnKeyWords_;

  std::vector<Kind> kinds_;
  std::unordered_map<std::uint64_t, std::uint32_t> fields_;  // to the index in kinds_
  std::unordered_map<std::uint32_t, std::uint32_t> groups_;  // the same for kinds of hints
  std::vector<Place> places_;                                // until Finish, `entry` is a row
  std::vector<Place> hints_;  // until Finish, `entry` is the value of a domain
  std::vector<bool> hasWord_;
  std::uint32_t nbrDomains_ = 0;
  std::uint32_t nbrEntries_ = 0;  // behind the last row that has words
  std::uint32_t nbrKeys_ = 0;
  ParamDB params_;
};

}  // namespace tessal
