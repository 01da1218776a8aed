// What the grammar compiler and the operators ask of the grammar that an FST belongs to. The
// grammar's own classes answer, beside all else that they do; tests answer with small tables.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "tessal/fst/arc.h"
#include "tessal/platform/ref.h"

namespace tessal::fst {

// The symbols of one pronunciation. Symbols are unsigned.
using Transcription = std::span<const std::uint16_t>;

// The pronunciations of the words of a grammar.
class Transcriptions : public SharedRefCounted {
 public:
  // All pronunciations of a word label that isn't negative as a signed number. None means that the
  // word can't be spoken: its arcs vanish. A grammar whose words stay in the network even without
  // pronunciation answers with one that consists of kSymbolNoInput.
  //
  // The spans are good until the transcriptions are edited. Costs a table look-up.
  virtual std::span<const Transcription> GetTranscriptions(Label word) const = 0;

  // Bytes in use.
  virtual std::uint64_t GetMemoryInUse() const = 0;
};

// As a symbol: the arc consumes nothing. It becomes kLabelNoInput; all other symbols become the
// label of the same value.
inline constexpr std::uint16_t kSymbolNoInput = 0xFFFF;
constexpr Label SymbolLabel(std::uint16_t symbol) noexcept {
  return symbol == kSymbolNoInput ? kLabelNoInput : Label{symbol};
}

// Which states of a grammar's FST its rules, slots and tags belong to. Every entry goes by the
// output label that marks it.
class GrammarInfo {
 public:
  struct Rule {
    std::uint32_t index;
    Label label;
    StateId state;
  };
  struct Activatable {
    std::uint32_t index;
    Label label;
    std::span<const StateId> states;
  };
  struct SlotEntry {
    StateId entry;
    StateId exit;
    std::uint32_t weight;

    friend bool operator==(const SlotEntry&, const SlotEntry&) = default;
  };
  struct Slot {
    std::uint32_t index;
    Label label;
    std::span<const SlotEntry> entries;
  };

  virtual ~GrammarInfo() = default;

  // REQUIRES: index < GetNbrRules() or GetNbrRules2(). The two tables are independent.
  virtual std::uint32_t GetNbrRules() const = 0;
  virtual Rule GetRuleByIndex(std::uint32_t index) const = 0;
  virtual std::uint32_t GetNbrRules2() const = 0;
  virtual Rule GetRule2ByIndex(std::uint32_t index) const = 0;

  // Nothing when the label marks no such entry. The spans are good until the information changes.
  virtual std::optional<Activatable> FindActivatable(Label label) const = 0;
  virtual std::optional<Slot> FindSlot(Label label) const = 0;
  virtual bool IsTag(Label label) const = 0;
};

}  // namespace tessal::fst
