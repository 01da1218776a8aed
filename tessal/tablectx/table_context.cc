#include "tessal/tablectx/table_context.h"

#include <algorithm>
#include <utility>

#include "tessal/context/fst_context.h"
#include "tessal/context/result_type.h"
#include "tessal/tablectx/int64_text.h"
#include "tessal/tablectx/row_selection.h"
#include "tessal/treectx/words/tree_ctx.h"

namespace tessal {
namespace {

constexpr StreamVersion kSectionVersion = 0x10000;
constexpr auto kRowResult = static_cast<ParamValue>(ResultType::FMSem);

// Parameters with which only the contexts inside do anything.
struct HandedOverParam {
  ParamId id;
  const char* name;
  bool isForRows;  // the search for rows wants it, too
};
constexpr HandedOverParam kHandedOver[] = {
    {ZR_CTX_PARAM_MAXNBEST, "ZR_CTX_PARAM_MAXNBEST", true},
    {ZR_CTX_PARAM_MAXNBEST_SECONDPASS, "ZR_CTX_PARAM_MAXNBEST_SECONDPASS", false},
    {ZR_CTX_PARAM_TSILENCE_FX, "ZR_CTX_PARAM_TSILENCE_FX", false},
};

IndexLoading ToIndexLoading(ParamValue value) {
  const bool isKnown = value <= static_cast<ParamValue>(IndexLoading::LeastMemory);
  return isKnown ? static_cast<IndexLoading>(value) : IndexLoading::All;
}

void SetInside(ICtx* target, const char* targetName, const HandedOverParam& param,
               ParamValue factory, ParamValue value) {
  auto* const context = dynamic_cast<Context*>(target);
  if (context == nullptr) return;
  if (!context->Params().HasParam(param.id)) {
    throw DataError(std::string("Embedded ") + targetName + " context should contain " +
                    param.name);
  }
  context->Params().SetFactoryParam(param.id, factory);
  context->Params().SetParam(param.id, value);
}

// What several tables say together: one that selects rows is enough, and one that selects none
// knows more than those which don't know the column or the value.
ActivationStatus CombineAnswers(std::span<const ActivationStatus> answers) {
  for (const ActivationStatus status : {ActivationStatus::Done, ActivationStatus::NoRow}) {
    if (std::ranges::find(answers, status) != answers.end()) return status;
  }
  return answers.front();
}

}  // namespace

void AddTableParams(ParamDB& params) {
  for (const auto& [id, value, check] : kTableParams) params.AddPublicParam(id, value, check);
  params.AddPublicReadOnlyParam(kLoadsStrings, 0);
  params.AddPrivateParam(kKeepsSomeSingleRows, 0, ParameterCheck_Boolean);
  params.AddPrivateParam(ZR_CTX_PRIVPARAM_RESULTTYPE, kRowResult, IsResultType);
  params.AddPrivateParam(kHasExtendedItems, 0, ParameterCheck_Boolean);
  params.AddPrivateParam(kIsTablePacked, 0, ParameterCheck_Boolean);
  params.AddPrivateParam(kTableLoading, 0, ParameterCheck_NoCheck);
}

TableContext::TableContext(const CtxFactory::Source& source)
    : Context(source.model, WordStrings()) {
  const BlockStreamReader& stream = source.stream;
  stream.CheckType(BINBLOCKTABLECONTEXT_TYPE, kTableStreamVersion, "Wrong Buffer Type");
  if (source.model) {
    // Only a table with words of its own depends on a model.
    const Dependency dependency = source.model->GetDependencyInfo();
    if (stream.FetchDependency(dependency.type)) {
      stream.CheckDependency(dependency.type, dependency.identity);
    }
  }
  AddTableParams(params_);
  params_.AddPrivateParam(ZR_TABLECTX_PRIVPARAM_64BITID_STRINGENCODING, 16, ParameterCheck_NoCheck);
  LoadParams(stream);
  if (params_.GetParam(ZR_TABLECTX_PRIVPARAM_64BITID_STRINGENCODING) != 16) {
    throw NotSupportedError("unexpected value for ZR_TABLECTX_PRIVPARAM_64BITID_STRINGENCODING");
  }
  const auto table = std::make_shared<Table>(stream, params_.GetParam(kLoadsStrings) != 0,
                                             ToIndexLoading(params_.GetParam(kTableLoading)));
  LoadSpeechContext(source);
  fuzzy_ = NewRef<FuzzySearchContext>(
      source.model, *stream.OpenSubStream(BINBLOCKTABLECONTEXT_SECTIONID_FUZZYSEARCH, 0), *this,
      table, stream.HasSection(BINBLOCKTABLECONTEXT_SECTIONID_TREECTX));
  HandOverParams();

  const auto name =
      stream.FetchSection(BINBLOCKTABLECONTEXT_SECTIONID_STARTRULE, 0, kSectionVersion);
  if (name) {
    const std::string_view text(reinterpret_cast<const char*>(name->data()), name->size());
    startRuleName_ = text.substr(0, text.find('\0'));
  } else {
    startRuleName_ = "__ROOT__";
  }
}

TableContext::~TableContext() {
  for (const Ref<TableContext>& other : merged_) --other->nbrHosts_;
  // Somebody may still hold it. It goes on to know its own table.
  fuzzy_->RemoveAddedTables();
  fuzzy_->SetParentCtx(nullptr);
}

void TableContext::LoadSpeechContext(const CtxFactory::Source& source) {
  const SectionId tree = BINBLOCKTABLECONTEXT_SECTIONID_TREECTX;
  const SectionId other = BINBLOCKTABLECONTEXT_SECTIONID_ASRCTX;
  const std::uint32_t nbrContexts =
      source.stream.NbrSections(tree) + source.stream.NbrSections(other);
  if (nbrContexts == 0) return;
  if (nbrContexts > 1) throw InternalError(0x863a89d6);
  const SectionId id = source.stream.HasSection(other) ? other : tree;
  std::optional<BlockStreamReader> stream = source.stream.OpenSubStream(id, 0);
  speech_ = source.loadGuest(*stream);
  if (speech_->GetKind() == CTXKIND_TREE) treeStream_ = std::move(stream);
}

void* TableContext::QueryInterfaceById(InterfaceId id) {
  switch (id) {
    case ITableCtx::kInterfaceId:
      return static_cast<ITableCtx*>(this);
    case ITableCtxData::kInterfaceId:
      return static_cast<ITableCtxData*>(this);
    case ITableCtxMerge::kInterfaceId:
      return static_cast<ITableCtxMerge*>(this);
    case ICtxUpdate::kInterfaceId:
      return static_cast<ICtxUpdate*>(this);
    default:
      return Context::QueryInterfaceById(id);
  }
}

// --- recognisers ---

std::uint32_t TableContext::GetState() const {
  if (IsLoadedOnRecognizer()) return TABLECTX_STATE_LOADED;
  return isInUpdate_ ? TABLECTX_STATE_UPDATE : TABLECTX_STATE_READY;
}

void TableContext::LoadOnRecognizer() {
  if (IsLoadedOnRecognizer()) throw StateError(GetState(), "A recogniser has the table");
  // A grammar that has taken the table is loaded by itself.
  const bool isGrammar = speech_.get() == fuzzy_->BorrowFirstPass().BorrowFirstPassContext();
  const Ref<ICtx> speech = isGrammar ? nullptr : speech_;
  if (speech) speech->LoadOnRecognizer();
  Context::LoadOnRecognizer();
  loadedSpeech_ = speech;
}

void TableContext::UnloadFromRecognizer() {
  if (!IsLoadedOnRecognizer()) throw StateError(GetState(), "No recogniser has the table");
  if (loadedSpeech_) loadedSpeech_->UnloadFromRecognizer();
  loadedSpeech_ = nullptr;
  // Of an utterance that was broken off. They hold this table.
  fuzzy_->BorrowFirstPass().ReleaseSearchRecords();
  Context::UnloadFromRecognizer();
}

void TableContext::BeginUpdate() {
  if (GetState() != TABLECTX_STATE_READY) throw StateError(GetState(), "The table is in use");
  isInUpdate_ = true;
}

void TableContext::CommitUpdate() {
  if (IsLoadedOnRecognizer()) throw StateError(GetState(), "A recogniser has the table");
  if (!isInUpdate_) throw StateError(GetState(), "No update was begun");
  ResetFirstPassContext();
  isInUpdate_ = false;
}

// --- the table ---

bool TableContext::TestColumnAttribute(std::string_view column) {
  const IColumnSet& main = fuzzy_->BorrowTable().main();
  const auto found = main.FindColumn(column);
  return found && (main.GetColumnAttributes(*found) & ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE) != 0;
}

void TableContext::SetFirstPassContext(ICtx& context,
                                       std::span<const FuzzyFirstPass::SlotAssignment> columns,
                                       std::span<const FuzzyFirstPass::SlotAssignment> superwords) {
  if (speech_ && speech_->GetKind() != CTXKIND_TREE && speech_->GetKind() != CTXKIND_FST) {
    throw InternalError(0x863a89d7);
  }
  FuzzyFirstPass::MarkerRange markers;
  if (const auto* const tree = speech_ ? speech_->QueryInterface<ITreeCtx>() : nullptr) {
    markers = {tree->GetStartWord(), tree->GetEndWord()};
  }
  fuzzy_->BorrowFirstPass().SetFirstPassContext(context, *fuzzy_, columns, superwords, markers);
}

void TableContext::ResetFirstPassContext() {
  fuzzy_->BorrowFirstPass().ResetFirstPassContext();
  // A grammar that goes can't commit its update while a recogniser has the table.
  if (IsLoadedOnRecognizer()) isInUpdate_ = false;
}

IColumnSet* TableContext::BorrowColumnSet(std::string_view name) {
  if (name == "main") return &fuzzy_->BorrowMain();
  return fuzzy_->BorrowTable().FindColumnSet(name);
}

std::optional<std::uint64_t> TableContext::GetEntryId64(std::uint32_t id) {
  const std::optional<std::string> text = FetchString(id);
  return text ? TextToInt64(*text) : std::nullopt;
}

std::vector<std::shared_ptr<Table>> TableContext::GetTables() const {
  std::vector<std::shared_ptr<Table>> tables = {fuzzy_->GetTable()};
  for (const Ref<TableContext>& other : merged_) tables.push_back(other->fuzzy_->GetTable());
  return tables;
}

ActivationStatus TableContext::Activate(std::optional<std::string_view> expression,
                                        std::uint32_t weight) {
  if (weight > ActivationGroups::kMaxWeight) return ActivationStatus::UnknownValue;
  const std::vector<std::shared_ptr<Table>> tables = GetTables();
  if (!expression) {
    for (const std::shared_ptr<Table>& table : tables) table->activation().Reset(weight);
    return ActivationStatus::Done;
  }

  // Each table knows its own ids, so it selects its own rows.
  std::vector<RowRanges> selected(tables.size());
  std::vector<ActivationStatus> answers;
  for (std::size_t i = 0; i < tables.size(); ++i) {
    Table& table = *tables[i];
    answers.push_back(SelectRows(*expression, table.main(), table.strings(),
                                 table.strings().GetNbrParts() > 1, selected[i]));
    if (answers.back() == ActivationStatus::SyntaxError) return answers.back();
  }
  const ActivationStatus status = CombineAnswers(answers);
  if (status != ActivationStatus::Done) return status;

  // Those without such rows take note of it, too: a restriction holds for all tables, and weights
  // count in the order in which they were given.
  std::vector<ActivationGroups::Addition> additions;
  for (std::size_t i = 0; i < tables.size(); ++i) {
    additions.push_back(tables[i]->activation().Prepare(weight, selected[i].words()));
  }
  for (std::size_t i = 0; i < tables.size(); ++i) {
    const ActivationStatus changed = tables[i]->activation().Commit(std::move(additions[i]));
    if (answers[i] == ActivationStatus::Done) answers[i] = changed;
  }
  return CombineAnswers(answers);
}

// --- parameters ---

void TableContext::HandOverParams() {
  for (const HandedOverParam& param : kHandedOver) {
    const ParamValue factory = params_.GetFactoryParam(param.id);
    const ParamValue value = params_.GetParam(param.id);
    SetInside(speech_.get(), "tree", param, factory, value);
    if (param.isForRows) SetInside(fuzzy_.get(), "fuzzy search", param, factory, value);
    params_.RemoveParam(param.id);
  }
}

IFactoryConfig* TableContext::FindHolder(ParamId id) const {
  if (speech_ && speech_->Config().HasParam(id)) return &speech_->Config();
  if (fuzzy_->Config().HasParam(id)) return &fuzzy_->Config();
  return nullptr;
}

IFactoryConfig* TableContext::FindParamOwner(ParamId id) const {
  if (id != ZR_CTX_PRIVPARAM_RESULTTYPE) return FindHolder(id);
  // Without a second search, what the first one finds is the result.
  const IConfig* const holder = FindHolder(ZR_CTX_PRIVPARAM_SINGLEPASS);
  const bool isFirstPassOnly =
      holder != nullptr && holder->GetParam(ZR_CTX_PRIVPARAM_SINGLEPASS) != 0;
  return isFirstPassOnly && speech_ ? &speech_->Config() : nullptr;
}

ParamValue TableContext::GetParam(ParamId id) const {
  const IConfig* const owner = FindParamOwner(id);
  return owner != nullptr ? owner->GetParam(id) : Context::GetParam(id);
}

ParamValue TableContext::GetFactorySetting(ParamId id) const {
  const IConfig* const owner = FindParamOwner(id);
  return owner != nullptr ? owner->GetFactorySetting(id) : Context::GetFactorySetting(id);
}

void TableContext::SetFactorySetting(ParamId id, ParamValue value) {
  IFactoryConfig* const owner = FindParamOwner(id);
  if (owner != nullptr) {
    owner->SetFactorySetting(id, value);
  } else {
    Context::SetFactorySetting(id, value);
  }
}

bool TableContext::HasParam(ParamId id) const {
  return FindHolder(id) != nullptr || Context::HasParam(id);
}

bool TableContext::IsParamValueValid(ParamId id, ParamValue value) const {
  if (id == ZR_CTX_PARAM_MAXDURATION && value != 0 && BorrowAcMod() != nullptr) return false;
  const IConfig* const holder = FindHolder(id);
  return holder != nullptr ? holder->IsParamValueValid(id, value)
                           : Context::IsParamValueValid(id, value);
}

bool TableContext::IsComputedParam(ParamId id) const {
  const auto isComputedIn = [id](const IConfig& config) {
    return config.HasParam(id) && config.IsComputedParam(id);
  };
  return (Context::HasParam(id) && Context::IsComputedParam(id)) ||
         (speech_ && isComputedIn(speech_->Config())) || isComputedIn(fuzzy_->Config());
}

void TableContext::SetParam(ParamId id, ParamValue value) {
  if (id == ZR_TABLECTX_PRIVPARAM_64BITID_STRINGENCODING) {
    throw NotSupportedError("ZR_TABLECTX_PRIVPARAM_64BITID_STRINGENCODING cannot be set");
  }
  IConfig* const owner = FindParamOwner(id);
  if (owner != nullptr) {
    owner->SetParam(id, value);
  } else {
    Context::SetParam(id, value);
  }
}

void TableContext::ResetParamToFactorySetting(ParamId id) {
  IConfig* const owner = FindParamOwner(id);
  if (owner != nullptr) {
    owner->ResetParamToFactorySetting(id);
  } else {
    Context::ResetParamToFactorySetting(id);
  }
}

void TableContext::UpdateComputedParam(ParamId id) {
  IConfig* const owner = FindParamOwner(id);
  if (owner != nullptr) {
    owner->UpdateComputedParam(id);
  } else {
    Context::UpdateComputedParam(id);
  }
}

void TableContext::ResetAllParamsToFactorySetting() {
  params_.ResetAllParamsToFactorySetting();
  if (speech_) speech_->Config().ResetAllParamsToFactorySetting();
  fuzzy_->Config().ResetAllParamsToFactorySetting();
}

void TableContext::UpdateAllComputedParams() {
  params_.UpdateAllComputedParams();
  if (speech_) speech_->Config().UpdateAllComputedParams();
  fuzzy_->Config().UpdateAllComputedParams();
}

namespace {

void AppendMissing(std::pmr::vector<ParamId>& to, const std::pmr::vector<ParamId>& ids) {
  for (const ParamId id : ids) {
    if (std::ranges::find(to, id) == to.end()) to.push_back(id);
  }
}

}  // namespace

std::pmr::vector<ParamId> TableContext::ListSupportedParams() const {
  std::pmr::vector<ParamId> ids;
  if (speech_) AppendMissing(ids, speech_->Config().ListSupportedParams());
  AppendMissing(ids, fuzzy_->Config().ListSupportedParams());
  AppendMissing(ids, Context::ListSupportedParams());
  return ids;
}

std::pmr::vector<ParamId> TableContext::ListComputableParams() const {
  std::pmr::vector<ParamId> ids;
  if (speech_) AppendMissing(ids, speech_->Config().ListComputableParams());
  AppendMissing(ids, fuzzy_->Config().ListComputableParams());
  AppendMissing(ids, Context::ListComputableParams());
  return ids;
}

void AddTableContext(CtxFactory& factory) {
  factory.Add(BINBLOCKTABLECONTEXT_TYPE, [](const CtxFactory::Source& source) -> Ref<ICtx> {
    return ReadWhole([&] { return NewRef<TableContext>(source); });
  });
}

}  // namespace tessal
