// A grammar with a table in its slots, as in "drive to <street> in <town>".
//
// Grammars can stand in the slots, too, as in any other grammar. The table is different: it is one
// guest for several slots, so that the words that are heard in all of them lead to the same row.
// Whoever adds it says which column serves which slot (slot_assignments.h).
//
//     const Ref<ICtx> grammar =  // whatever type the stream has
//         MakeCtxFactory().CreateAs(BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE, stream, model);
//     ICtxHostSlots& slots = *grammar->QueryInterface<ICtxHostSlots>();
//     slots.AddGuest("<street>:<road>,<town>:<city>", table, false);
//     recognizer.AddCtx(grammar);  // its results are IFMSemResults
//
// Both are loaded with the same model object. An error of AddGuest says only that the text is
// invalid; what is wrong with it, CheckGuest tells the grammar's logger. A table stands in one
// grammar at a time: load it once for each.
//
// First any speech is heard in the slots of the table, and beside the grammar the table hears its
// words. Then the search for rows puts both together.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "tessal/context/layered_fst_context.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/tablectx/slot_assignments.h"
#include "tessal/tablectx/table_ctx.h"

namespace tessal {

class CtxLayerUnitExpansion;  // context/layers/unit_expansion.h

class IFuzzyMatchHostCtx {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_FUZZYMATCHHOST;
  virtual ~IFuzzyMatchHostCtx() = default;

  // Call it before a search. The table gets what the grammar has been told about ends, results and
  // second searches, and the grammar copies its network if that has changed.
  virtual void PrepareSearch() = 0;
};

class FuzzyMatchHostContext final : public LayeredFstContext,
                                    public ICtxHostSlots,
                                    public IFuzzyMatchHostCtx {
 public:
  explicit FuzzyMatchHostContext(const CtxFactory::Source& source);
  ~FuzzyMatchHostContext() override;

  // --- ICtx ---
  std::uint32_t GetKind() const override { return CTXKIND_FUZZYMATCHHOST; }
  // The grammar and its table, or neither.
  void LoadOnRecognizer() override;
  void UnloadFromRecognizer() override;
  // Without a table there is nothing to search for.
  bool IsUsable() const override { return table_ != nullptr; }
  bool IsParamValueValid(ParamId id, ParamValue value) const override;

  // --- ICtxHostSlots ---
  // For a table, `slot` is the text that assigns its columns. A table replaces the former one.
  void AddGuest(std::string_view slot, Ref<ICtx> guest, bool isBlocked) override;
  bool CheckGuest(ICtx& guest, std::optional<std::string_view> slot,
                  OnProblem onProblem) const override;
  // The guest of that slot. The table goes when the slot is one of its own, and without a name. A
  // text that names no slot, such as the one with which the table came, stands for the table as
  // long as there are no grammars in other slots; once there are, it is an ArgError.
  void RemoveGuest(std::optional<std::string_view> slot) override;
  std::vector<std::string> FetchFreeSlots() const override;
  const Guest* FindGuest(fst::Label) const override { return nullptr; }
  // Only the table, which is guest 0.
  ICtx* BorrowGuest(std::uint32_t index) const override {
    return index == 0 ? table_.get() : nullptr;
  }
  std::uint32_t GetNbrFilledSlots() const override;
  std::uint32_t GetNbrSlots() const override;

  // --- IFuzzyMatchHostCtx ---
  void PrepareSearch() override;

  // --- IArchivable ---
  // NotSupportedError when the stream has a type already. The table isn't saved.
  void Archive(BlockStreamWriter& writer) override;

 private:
  struct Problem {
    std::string logged;
    ErrorKind kind;
    const char* raised;
  };

  void* QueryInterfaceById(InterfaceId id) override;
  SlotAssignments Parse(std::string_view text, ITableCtx& table) const;
  std::optional<Problem> FindSlotProblem(std::optional<std::string_view> slot) const;
  std::optional<Problem> FindTableProblem(ICtx& guest, std::optional<std::string_view> text) const;
  void SyncParams(IConfig& table) const;
  void AddTable(std::string_view text, Ref<ICtx> guest);
  void RemoveTable();

  ICtxHostSlots* slots_ = nullptr;              // of the grammars; null: there are no slots
  CtxLayerUnitExpansion* expansion_ = nullptr;  // null until a table is loaded
  Ref<ICtx> table_;
  std::set<fst::Label> tableSlots_;
};

// Makes `factory` know the grammars that are read here.
void AddFuzzyMatchHostContext(CtxFactory& factory);

}  // namespace tessal
