// A table that was compiled by a FuzzyMatchCtxCpl (compiler/fuzzy_match_ctx_cpl.h).
//
// As a stream it is made of these sections, each a stream of its own but for those with a star:
//
//   STARTRULE*            the name of the start rule and a NUL; may be missing
//   TREECTX or ASRCTX     the context that hears the words: one compiled from them, or any other
//                         grammar; or none
//   FUZZYSEARCH           where the words stand (compiler/fuzzy_index_builder.cc)
//   TABLEINFO*, TABLE*    the texts (store/table_data.h)
//   COLUMNSET             the rows (store/column_set.h); one for each column set, "main" first
//   PARAMS*               the parameters
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "tessal/context/context.h"
#include "tessal/context/ctx_factory.h"
#include "tessal/distance/model/asr_stream_info.h"
#include "tessal/platform/logger.h"
#include "tessal/tablectx/fuzzy_search_context.h"
#include "tessal/tablectx/table_ctx.h"

namespace tessal {

inline constexpr SectionId BINBLOCKTABLECONTEXT_SECTIONID_STARTRULE = 0x90a0fd77;
inline constexpr SectionId BINBLOCKTABLECONTEXT_SECTIONID_TREECTX = 0x64b36ccc;
inline constexpr SectionId BINBLOCKTABLECONTEXT_SECTIONID_ASRCTX = 0xb2eeb535;

inline constexpr std::uint32_t TABLECTX_STATE_READY = 0x82f032d6;
inline constexpr std::uint32_t TABLECTX_STATE_UPDATE = 0x82f03324;
inline constexpr std::uint32_t TABLECTX_STATE_LOADED = 0x82f03360;

class TableContext final : public Context,
                           public ITableCtx,
                           public ITableCtxData,
                           public ITableCtxMerge,
                           public ICtxUpdate {
 public:
  explicit TableContext(const CtxFactory::Source& source);
  ~TableContext() override;

  // Objects borrow it; null: nobody listens.
  void SetLogger(EventLogger* logger) noexcept { logger_ = logger; }

  // --- ICtx ---
  std::uint32_t GetKind() const override { return CTXKIND_FUZZYMATCHGUEST; }
  std::uint32_t GetState() const override;
  bool HasStrings() const override { return true; }
  std::optional<std::string> FetchString(std::uint32_t word) override {
    return fuzzy_->FetchString(word);
  }
  void LoadOnRecognizer() override;
  void UnloadFromRecognizer() override;

  // --- ITableCtx ---
  ICtx* BorrowSubCtx() override { return speech_.get(); }
  FuzzySearchContext& BorrowFuzzySearchCtx() override { return *fuzzy_; }
  bool TestColumnAttribute(std::string_view column) override;
  void SetFirstPassContext(ICtx& context, std::span<const FuzzyFirstPass::SlotAssignment> columns,
                           std::span<const FuzzyFirstPass::SlotAssignment> superwords) override;
  void ResetFirstPassContext() override;
  Ref<RefCounted> LeaseForSearch() override { return lease_; }

  // --- ITableCtxData ---
  IColumnSet* BorrowColumnSet(std::string_view name) override;
  ITableStrings& BorrowTableData() override { return fuzzy_->BorrowStrings(); }
  std::optional<std::uint64_t> GetEntryId64(std::uint32_t id) override;
  const std::string& GetStartRuleName() const override { return startRuleName_; }
  ActivationStatus Activate(std::optional<std::string_view> expression,
                            std::uint32_t weight) override;

  // --- ICtxUpdate ---
  void BeginUpdate() override;
  void CommitUpdate() override;
  std::uint32_t GetNbrIds() const override { return 0; }
  std::uint32_t GetNbrStrings() const override { return 0; }

  // --- ITableCtxMerge ---
  void AddMergeCtx(Ref<ICtx> other) override;
  bool CheckMergeCompatible(ICtx& other) override;
  void ClearMerge() override;
  std::uint32_t GetNbrMergedCtx() const override {
    return static_cast<std::uint32_t>(merged_.size());
  }
  ICtx* BorrowMergedCtx(std::uint32_t index) const override {
    return index < merged_.size() ? merged_[index].get() : nullptr;
  }

  // --- IConfig ---
  // The contexts inside have parameters of their own, and each parameter one owner.
  ParamValue GetParam(ParamId id) const override;
  ParamValue GetFactorySetting(ParamId id) const override;
  void SetFactorySetting(ParamId id, ParamValue value) override;
  bool HasParam(ParamId id) const override;
  bool IsParamValueValid(ParamId id, ParamValue value) const override;
  bool IsComputedParam(ParamId id) const override;
  void SetParam(ParamId id, ParamValue value) override;
  void ResetParamToFactorySetting(ParamId id) override;
  void ResetAllParamsToFactorySetting() override;
  void UpdateComputedParam(ParamId id) override;
  void UpdateAllComputedParams() override;
  std::pmr::vector<ParamId> ListSupportedParams() const override;
  std::pmr::vector<ParamId> ListComputableParams() const override;

 private:
  // Its first pass runs as long as there are other references on it.
  class Lease final : public RefCounted {};

  void* QueryInterfaceById(InterfaceId id) override;
  void LoadSpeechContext(const CtxFactory::Source& source);
  void HandOverParams();

  // The context inside that has the parameter; null: none, so it is the table's own.
  IFactoryConfig* FindHolder(ParamId id) const;
  // Who answers for a parameter; null: the table itself.
  IFactoryConfig* FindParamOwner(ParamId id) const;

  std::vector<std::shared_ptr<Table>> GetTables() const;
  bool Refuse(const char* reason) const;
  bool IsSearched() const noexcept;
  void MergeTree(TableContext& other);
  Ref<ICtx> LoadTreeAgain() const;

  EventLogger* logger_ = nullptr;
  std::string startRuleName_;
  bool isInUpdate_ = false;
  Ref<ICtx> speech_;
  std::optional<BlockStreamReader> treeStream_;  // of a word list: from which it was made
  Ref<ICtx> loadedSpeech_;                       // what was loaded on the recogniser with the table
  Ref<FuzzySearchContext> fuzzy_;

  Ref<Lease> lease_ = NewRef<Lease>();

  std::vector<Ref<TableContext>> merged_;
  std::unordered_map<std::uint32_t, std::uint32_t> wordOf_;  // of merged trees: by text, from 1
  std::uint32_t nbrWordsKnown_ = 0;                          // that are there
  std::uint32_t nbrHosts_ = 0;                               // into how many others it was merged
};

// Makes `factory` know the tables that are read here.
void AddTableContext(CtxFactory& factory);

}  // namespace tessal
