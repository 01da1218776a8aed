/*
 * Keeps a grammar as a network, either complete or made of words and compiled when first needed,
 * and hands it to searches and host grammars. On the way out it gets layers: scaled scores, a
 * guard against resets and, where wanted, a cache; guard and cache are made anew when the layer
 * below them is another object. Counts of uses, which the guard shares, decide what may change:
 * networks and dictionary can't be replaced during a search, while a change of parameters is noted
 * and announced again when the last search ends. Stored parameters must be loaded before the
 * networks and the id map, which ask them whether to read on demand.
 */
#include "tessal/context/fst_context.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "tessal/fst/stored_reader.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kFstContextVersion = 0x10000;

constexpr TextRefusals kFstTextRefusals = {
    "Cannot have both: flat list and string pool section.",
    "Unexpected internal string pool section exists in the buffer!",
    "Unexpected internal flat list string map exists in the buffer!"};

}  // namespace

// The first value that is set wins: the factor for the first of two passes, then the general one,
// then the model's percentage. The model is asked only when the mode of word scores is something
// other than 1, which is also what a missing parameter counts as. Otherwise the result is 100,
// which leaves scores as they are.
ParamValue GetLmFactor(const IConfig& config, const AcMod* model, bool isFirstOfTwo) {
  ParamValue percent = kLmFactorUnset;
  if (isFirstOfTwo) percent = ParamOr(config, kFirstPassLmFactor, kLmFactorUnset);
  if (percent == kLmFactorUnset) percent = ParamOr(config, kLmFactor, kLmFactorUnset);
  if (percent != kLmFactorUnset) return percent;
  const bool usesModel = ParamOr(config, ZR_FSTCTX_PARAM_WORDSCORE_MODE, 1) != 1;
  return usesModel && model != nullptr ? model->GetHeader().languageModelPercent : 100;
}

// Tells the context that a search is over.
class FstContext::Lease final : public RefCounted {
 public:
  // The use lasts exactly as long as this object: it is counted here and given back when the last
  // reference to the lease goes.
  explicit Lease(FstContext& context) : context_(&context) { context_->BeginUse(CtxUse::Search); }
  ~Lease() override { context_->EndUse(CtxUse::Search); }

 private:
  // Keeps the context alive until the destructor has called EndUse, even when the host has let go
  // of the grammar during the search.
  Ref<FstContext> context_;
};

// Shows the network as it is, but doesn't let it be reset, which numbers the states anew, while
// somebody searches it. Several recognisers and several grammars may share it.
class FstContext::Guard final : public fst::FSTUnaryOperator {
 public:
  // Holds the shared counts and not the context. The context holds the guard, so a reference back
  // would be a cycle that neither gets out of.
  Guard(Ref<fst::FST> network, Ref<UseCounts> uses)
      : FSTUnaryOperator(fst::FSTKIND_OPERATOR, std::move(network)), uses_(std::move(uses)) {
    properties() = source().properties();
  }
  fst::FSTState FetchState(fst::StateId id, fst::FSTQuery query) override {
    return source().FetchState(id, query);
  }
  std::uint32_t GetStateFlags(fst::StateId id) override { return source().GetStateFlags(id); }
  fst::StateId GetMappedStateId(fst::StateId state) override {
    return source().GetMappedStateId(state);
  }
  std::string FetchStateLabel(fst::StateId id) override { return source().FetchStateLabel(id); }
  void Reset() override {
    // A reset during a search is passed over without an error, because the searches hold state ids
    // that would then mean other states.
    if (uses_->counts[static_cast<std::size_t>(CtxUse::Search)] != 0) return;
    // What is no view of others keeps its ids.
    if (source().GetMaxNbrComponentFsts() != 0) ++uses_->nbrResets;
    source().Reset();
  }

 private:
  Ref<UseCounts> uses_;
};

FstContext::FstContext(Ref<AcMod> model, WordStrings words, std::uint32_t state)
    : Context(std::move(model), std::move(words)), state_(state) {
  // The networks come later, through SetFst or SetSyntaxFst; until then FetchSearchFst and
  // FetchGuestView throw a StateError.
  AddParams();
}

FstContext::FstContext(Ref<AcMod> model, const BlockStreamReader& stream,
                       const std::shared_ptr<IStringPool>& hostPool, std::uint32_t state,
                       bool readsNetworks)
    : Context(std::move(model), stream, hostPool, kFstTextRefusals), state_(state) {
  // The parameters must exist before anything below asks for them or LoadParams fills them. They
  // in turn need the model, which the base class already has.
  AddParams();
  const auto dictionary =
      stream.FetchSection(BINBLOCKFSTCONTEXT_SECTIONID_HMMDICT, 0, kFstContextVersion);
  // Without a model nobody can search the grammar, and it needs no dictionary.
  if (BorrowAcMod() != nullptr) {
    stream.RequireOne(BINBLOCKFSTCONTEXT_SECTIONID_HMMDICT, "BINBLOCKFSTCONTEXT_SECTIONID_HMMDICT");
  }
  if (dictionary) hmmDict_ = std::make_shared<HMMDict>(dictionary->bytes(), BorrowAcMod());
  if (const auto ids = stream.FetchSection(BINBLOCKCTX_SECTIONID_IDTABLE, 0, kFstContextVersion)) {
    idTable_ = ReadIdArray(ids->bytes());
  }
  if (readsNetworks) {
    LoadParams(stream);
    // These two can no longer be changed once a grammar has been read from a stream. The value has
    // to be fetched before the removal, and after LoadParams, so that the stored one is kept.
    for (const ParamId id : {kUnreadPublic, ZR_FSTCTX_PARAM_WORDSCORE_MODE}) {
      const ParamValue value = params_.GetParam(id);
      params_.RemoveParam(id);
      params_.AddPublicReadOnlyParam(id, value);
    }
    LoadFsts(stream);
  }
  // Comes after LoadParams, which may have set kReadIdStringsOnDemand. When the networks aren't
  // read, the parameter still has its 0 from AddParams and the sections go into memory.
  idMap_ = CtxIdMap::FromStream(stream, params_.GetParam(kReadIdStringsOnDemand) != 0);
  // What the map took over has one owner.
  if (idMap_ && idMap_->HasFlatList()) words_ = WordStrings();
  // ArchiveGrammar writes both idTable_ and the map, so with two owners the table would be stored
  // twice. A table that the map left alone, because its entries have ids, stays here and wins in
  // GetUserId.
  if (idMap_ && idMap_->HasIdTable()) idTable_.reset();
}

FstContext::~FstContext() = default;

// Hosts and files list them in this order.
void FstContext::AddParams() {
  // The id must be in kFstCtxParams, because the result of the search is dereferenced without a
  // test.
  const auto addShared = [this](ParamId id) {
    const CtxParamDefault& param = *std::ranges::find(kFstCtxParams, id, &CtxParamDefault::id);
    params_.AddPublicParam(id, param.value, param.check);
  };
  const AcMod* const model = BorrowAcMod();
  params_.AddPrivateReadOnlyParam(ZR_LISTCTX_PARAM_WORDPENALTY,
                                  model != nullptr ? model->GetHeader().wordPenalty : 100);
  params_.AddPublicParam(kUnreadPublic, 0, ParameterCheck_NoCheck);
  addShared(kCountsBoundaryUnit);
  addShared(GATE_CTXPARAM_TAGSCORE);
  addShared(GATE_CTXPARAM_WORDSCORE);
  addShared(kMaxSearchMs);
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_ALIGNMENT, 0, ParameterCheck_Boolean);
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(ResultType::NBest),
                          IsResultType);
  params_.AddPrivateParam(kGuestCacheSize, 0, ParameterCheck_NoCheck);
  params_.AddPrivateParam(kUnreadPrivate, 2000, ParameterCheck_NoCheck);
  params_.AddPublicParam(kFstCacheSize, 2000, ParameterCheck_NoCheck);
  params_.AddPublicReadOnlyParam(kReadFstOnDemand, 0);
  addShared(kKeepSearchStates);
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 0, ParameterCheck_Boolean);
  params_.AddPrivateParam(kMarksSpeech, 1, ParameterCheck_Boolean);
  addShared(kLmFactor);
  // Unset lets GetLmFactor go on to kLmFactor, so a first pass has a factor of its own only when
  // somebody gives it one.
  params_.AddPrivateParam(kFirstPassLmFactor, kLmFactorUnset, IsPercentOrUnset);
  params_.AddPrivateParam(kLmFactorBase, kLmFactorUnset, IsPercentOrUnset);
  params_.AddPrivateParam(kFollowLmFactor, 0, ParameterCheck_NoCheck);
  params_.AddPrivateParam(ZR_FSTCTX_PRIVPARAM_LATTICEBEAM, 2500, ParameterCheck_NoCheck);
  params_.AddPrivateParam(ZR_FSTCTX_PRIVPARAM_GUESTBEAM, 2500, ParameterCheck_NoCheck);
  params_.AddPrivateReadOnlyParam(kUnreadPrivateReadOnly, 2);
  params_.AddPrivateParam(kBackwardStartMs, 300, ParameterCheck_NonNegative);
  params_.AddPrivateParam(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY, kWordPenaltyUnset,
                          ParameterCheck_NoCheck);
  params_.AddPublicReadOnlyParam(kReadIdStringsOnDemand, 0);
  addShared(ZR_FSTCTX_PARAM_WORDSCORE_MODE);
  params_.AddPrivateParam(kCompilerCacheSize, 50, ParameterCheck_NoCheck);
  params_.AddPrivateParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, FSTSEARCH_DEFAULT,
                          ParameterCheck_NoCheck);
  params_.AddPrivateParam(ZR_FSTCTX_PRIVPARAM_GUESTSEARCHSPACE, FSTSEARCH_DEFAULT,
                          ParameterCheck_NoCheck);
  params_.AddPrivateParam(kUnreadInherited, 1, ParameterCheck_NoCheck);
  params_.AddPrivateParam(kGivesSpelledLetters, 0, ParameterCheck_NoCheck);
  params_.AddPrivateParam(kIsArchivable, 0, ParameterCheck_Boolean);
}

// The network of words wins: the other one was made from it.
void FstContext::LoadFsts(const BlockStreamReader& stream) {
  const bool isOnDemand = params_.GetParam(kReadFstOnDemand) != 0;
  const Ref<fst::FSTStatePool> pool = fst::FSTStatePool::Create(50);
  // On demand only a reader is opened, otherwise the whole section is fetched. That result is
  // dereferenced unchecked, so callers first make sure that the section exists.
  const auto load = [&](SectionId id) {
    return fst::FSTCreateFromRandomReader(
        isOnDemand
            ? stream.OpenRandomReader(id, 0, kFstContextVersion)
            : fst::MakeBufferReader(std::move(*stream.FetchSection(id, 0, kFstContextVersion))),
        pool);
  };
  if (!stream.HasSection(BINBLOCKFSTCONTEXT_SECTIONID_FSTSYNTAX)) {
    stream.RequireOne(BINBLOCKFSTCONTEXT_SECTIONID_FST, "BINBLOCKFSTCONTEXT_SECTIONID_FST");
    fst_ = load(BINBLOCKFSTCONTEXT_SECTIONID_FST);
    return;
  }
  // HasSection was true, so any number but 1 means several.
  if (stream.NbrSections(BINBLOCKFSTCONTEXT_SECTIONID_FSTSYNTAX) != 1) {
    throw DataError("More than one section BINBLOCKFSTCONTEXT_SECTIONID_FSTSYNTAX found in buffer");
  }
  syntaxFst_ = load(BINBLOCKFSTCONTEXT_SECTIONID_FSTSYNTAX);
  // The network of words can't be compiled without the transcriptions, so they are required here
  // and not first missed at a search.
  const Buffer section =
      stream.FetchOnly(BINBLOCKFSTCONTEXT_SECTIONID_TRANSCRIPTIONS, kFstContextVersion,
                       "BINBLOCKFSTCONTEXT_SECTIONID_TRANSCRIPTIONS");
  transcriptions_ = NewRef<FstTranscriptions>(section.bytes());
}

std::uint32_t FstContext::GetDecodingStrategy() const {
  return hmmDict_ && (hmmDict_->GetTypeFlags() & HMMDICT_FLAG_REVERSED) != 0 ? 1 : 0;
}

bool FstContext::HasStrings() const {
  // Once there is a map, it alone answers for the texts, even when it has none. FetchString makes
  // the same choice.
  return idMap_ ? idMap_->HasStrings() : Context::HasStrings();
}

bool FstContext::HasIdMap() const { return idTable_ || (idMap_ && idMap_->HasUserIds()); }

std::uint32_t FstContext::GetNbrIds() const {
  if (idMap_) return idMap_->size();
  return idTable_ ? static_cast<std::uint32_t>(idTable_->size()) : 0;
}

std::optional<std::string> FstContext::FetchString(std::uint32_t word) {
  return idMap_ ? idMap_->FetchString(word) : Context::FetchString(word);
}

CtxUserId FstContext::GetUserId(std::uint32_t word) {
  // The context's own table comes first, then the map. With neither, a grammar that has texts
  // gives no ids, and in one without texts the number of a word is its id. With the table 7,
  // 0xFFFFFFFF, word 0 gets the id 7, word 1 has none, and neither has word 2, which is beyond the
  // end.
  if (!idTable_ && idMap_) return idMap_->GetUserId(word);
  if (!idTable_ && HasStrings()) return {};
  if (idTable_) word = word < idTable_->size() ? (*idTable_)[word] : 0xFFFFFFFF;
  return word == 0xFFFFFFFF ? CtxUserId() : CtxUserId{0, word};
}

void* FstContext::QueryInterfaceById(InterfaceId id) {
  // Each interface is a base of its own and may lie at another address within the object. The cast
  // must therefore be to the very type that is asked for, since void* forgets it. No reference is
  // added here.
  switch (id) {
    case ICtxFst::kInterfaceId:
      return static_cast<ICtxFst*>(this);
    case ICtxFstView::kInterfaceId:
      return static_cast<ICtxFstView*>(this);
    case ICtxUpdate::kInterfaceId:
      return static_cast<ICtxUpdate*>(this);
    case IGuestFstCtx::kInterfaceId:
      return static_cast<IGuestFstCtx*>(this);
    default:
      return nullptr;
  }
}

// Changing the grammar.

void FstContext::CheckNotSearched() const {
  // A guest counts as well as a search, because the host grammar has already taken in the network.
  if (IsSearched() || IsUsed(CtxUse::Guest)) {
    throw StateError(GetState(), "The grammar is in use");
  }
}

void FstContext::SetFst(Ref<fst::FST> fst) {
  CheckNotSearched();
  fst_ = std::move(fst);
  // While syntaxFst_ is set, fst_ counts as something compiled from it, so a network given
  // directly must clear it. Guard and cache may stay: FetchNetwork sees that they stand on another
  // network and replaces them.
  syntaxFst_ = nullptr;
  transcriptions_ = nullptr;
  scaled_ = nullptr;
  NoteChange();
}

void FstContext::SetSyntaxFst(Ref<fst::FST> syntaxFst,
                              Ref<const FstTranscriptions> transcriptions) {
  CheckNotSearched();
  syntaxFst_ = std::move(syntaxFst);
  transcriptions_ = std::move(transcriptions);
  // Left empty, so that BuildSearchFst compiles the new words when somebody needs them.
  fst_ = nullptr;
  scaled_ = nullptr;
  NoteChange();
}

void FstContext::SetHmmDict(std::shared_ptr<HMMDict> hmmDict) {
  CheckNotSearched();
  hmmDict_ = std::move(hmmDict);
  NoteChange();
}

// The network for searches.

Ref<fst::FSTCompiler> FstContext::CompileSyntaxFst(
    Ref<fst::FST> grammar, Ref<const fst::Transcriptions> transcriptions) const {
  // The word penalty goes into the compiler when it is made, which is why OnParamSet throws the
  // compiled network away when that penalty changes.
  Ref<fst::FSTCompiler> compiler = NewRef<fst::FSTCompiler>(
      std::move(grammar), std::move(transcriptions), GetCompiledWordPenalty());
  compiler->SetCacheSize(params_.GetParam(kCompilerCacheSize));
  return compiler;
}

fst::Weight FstContext::GetCompiledWordPenalty() const {
  // A penalty of 0 is a real setting and is used; only the unset value leads on to the model's, or
  // to 100 without a model.
  const ParamValue penalty = params_.GetParam(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY);
  if (penalty != kWordPenaltyUnset) return static_cast<fst::Weight>(penalty);
  return BorrowAcMod() != nullptr ? BorrowAcMod()->GetHeader().wordPenalty : 100;
}

std::int32_t FstContext::ComputeScoreFactor() const {
  // A grammar is in the first of two passes when it isn't set to a single pass and has no parent.
  const bool isFirstOfTwo =
      params_.GetParam(ZR_CTX_PRIVPARAM_SINGLEPASS) == 0 && BorrowParentCtx() == nullptr;
  const std::int32_t base = GetParamAsInt(kLmFactorBase);
  std::int64_t percent = static_cast<std::int32_t>(GetLmFactor(*this, BorrowAcMod(), isFirstOfTwo));
  // The base is the percentage already contained in the network, so only the rest is applied: 150
  // wanted on a base of 120 gives 150 * 100 / 120 = 125. Without a base nothing but 100 can be
  // applied.
  if (base >= 1) {
    percent = percent * 100 / base;
  } else if (percent != 100) {
    throw NotSupportedError("Setting LMFACTOR not supported for this context.");
  }

  // Stored parameters may be of any size.
  __int128 factor = percent * fst::FSTScaleWeights::kOne / 100;
  const std::int32_t compiled = GetParamAsInt(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY);
  const std::int32_t wanted = GetParamAsInt(ZR_LISTCTX_PARAM_WORDPENALTY);
  constexpr auto kNoPenalty = static_cast<std::int32_t>(kWordPenaltyUnset);
  // Word penalties are changed by scaling too. With 100 compiled in, 80 wanted and 125 percent,
  // the factor is 0.8 * 1.25, exactly kOne. A compiled penalty of 0 can't be scaled to another and
  // would divide by zero. Multiplying before dividing keeps the fraction, and needs the 128 bits.
  if (compiled != kNoPenalty && compiled != 0 && wanted != kNoPenalty) {
    factor = __int128{wanted} * percent * fst::FSTScaleWeights::kOne / 100 / compiled;
  }
  // Values out of range stop at the limits, where a plain cast would wrap and could turn the sign.
  return static_cast<std::int32_t>(std::clamp<__int128>(
      factor, std::numeric_limits<std::int32_t>::min(), std::numeric_limits<std::int32_t>::max()));
}

Ref<fst::FST> FstContext::BuildSearchFst() {
  // Compiled once and kept beside syntaxFst_, so later calls find it.
  if (fst_ == nullptr && syntaxFst_ != nullptr) {
    fst_ = CompileSyntaxFst(syntaxFst_, transcriptions_);
  }
  if (fst_ == nullptr) return nullptr;
  // Computed first because it may throw, before a scaled network is made or changed. Later calls
  // put a new factor into the same object, so the guard and the cache above it remain valid.
  const std::int32_t factor = ComputeScoreFactor();
  if (scaled_ == nullptr) scaled_ = NewRef<fst::FSTScaleWeights>(MakeSearchedFst());
  if (scaled_->factor != factor) NoteChange();
  scaled_->factor = factor;
  return scaled_;
}

Ref<fst::FST> FstContext::FetchNetwork(bool forHostGrammar) {
  const Ref<fst::FST> network = BuildSearchFst();
  if (network == nullptr) return nullptr;
  // The guard keeps its old network alive, so a new one can't turn up at the same address and be
  // taken for it.
  if (guard_ == nullptr || guard_->BorrowComponentFst(0) != network.get()) {
    guard_ = NewRef<Guard>(network, uses_);
  }
  // States that are read from a file are worth keeping, those of networks in memory aren't. But a
  // cache that a host grammar has got stays where it is.
  const std::uint32_t size = std::max(GetSearchCacheSize(), GetWantedCacheSize());
  if (size == 0 && cache_ == nullptr) return guard_;
  // A cache over an older guard would go on showing the old network.
  if (cache_ == nullptr || cache_->BorrowComponentFst(0) != guard_.get()) {
    cache_ = NewRef<fst::FSTCache>(guard_, size);
  }
  if (!IsSearched() && cache_->size() != size) cache_->Resize(size);
  RefreshCache();
  // A host grammar gets the cache only when states are to be kept between searches; otherwise it
  // reads through the guard.
  return forHostGrammar && !KeepsSearchStates() ? guard_ : cache_;
}

void FstContext::RefreshCache() {
  // States that a running search is using must not be touched. Afterwards, if something has
  // happened since the last refresh, keeping is switched off before it is set again.
  if (cache_ == nullptr || IsSearched()) return;
  if (cachedEvents_ != CountEvents()) cache_->SetKeepsStates(false);
  cache_->SetKeepsStates(KeepsSearchStates());
  NoteEvents();
}

void FstContext::BeginUse(CtxUse use) {
  // A guest that stands here and elsewhere in the same host grammar may just have been reset from
  // there.
  if (use == CtxUse::Search) RefreshCache();
  // Only the first of several overlapping searches notes the number of changes. The use must be
  // counted after this and after RefreshCache, as both look at whether a search is already
  // running.
  if (use == CtxUse::Search && !IsSearched()) changesBeforeSearch_ = nbrChanges_;
  ++Uses(use);
}

// Until then the network may have shown what was there before a change. Whoever has copied that
// must do it again.
void FstContext::EndUse(CtxUse use) noexcept {
  // Counted down first, so that IsSearched speaks of the others. With two searches nothing more
  // happens at the end of the first; the end of the second compares the changes with those noted
  // in BeginUse.
  --Uses(use);
  if (use != CtxUse::Search || IsSearched()) return;
  if (nbrChanges_ != changesBeforeSearch_) NoteChange();
}

void FstContext::UnloadFromRecognizer() {
  // Keeps the count from falling below zero when a host unloads more often than it has loaded.
  if (!IsUsed(CtxUse::Recognizer)) throw StateError(GetState(), "No recogniser has the grammar");
  EndUse(CtxUse::Recognizer);
}

void FstContext::BeginUpdate() {
  if (IsUsed(CtxUse::Recognizer)) throw StateError(GetState(), "A recogniser has the grammar");
  // Updates are counted, so each one begun needs its own CommitUpdate.
  BeginUse(CtxUse::Update);
}

// Host grammars keep their guests in an update of their own.
void FstContext::CommitUpdate() {
  if (IsUsed(CtxUse::Recognizer)) throw StateError(GetState(), "A recogniser has the grammar");
  if (!IsUsed(CtxUse::Update)) throw StateError(GetState(), "No update was begun");
  EndUse(CtxUse::Update);
}

SearchFst FstContext::FetchSearchFst() {
  Ref<fst::FST> network = FetchNetwork(false);
  if (network == nullptr) throw StateError(GetState(), "There is no grammar");
  // From the first search on its guard prevents that.
  network->Reset();
  // The lease must come after the reset: once it counts as a search, the guard ignores resets. The
  // result carries it, so the use ends with the last holder.
  return SearchFst(std::move(network), NewRef<Lease>(*this));
}

// What a host grammar takes in.

CtxView FstContext::DescribeGrammar() const {
  CtxView view;
  view.hmmDict = hmmDict_;
  view.kind = GetKind();
  view.nbrIds = GetNbrIds();
  view.nbrStrings = GetNbrStrings();
  return view;
}

CtxView FstContext::FetchGuestView() {
  CtxView view = DescribeGrammar();
  view.fst = FetchNetwork(true);
  if (view.fst == nullptr) throw StateError(GetState(), "There is no grammar");
  // The network handed out is already compiled, so the host grammar has no words left to
  // transcribe.
  view.transcriptions = nullptr;
  return view;
}

// A guest that keeps its states brings its own cache.
std::uint32_t FstContext::GetSearchCacheSize() const {
  return KeepsSearchStates() ? 0 : GetWantedCacheSize();
}

std::uint32_t FstContext::GetWantedCacheSize() const {
  // A network in memory needs no cache. For one in a file the larger of the two sizes counts; with
  // the defaults of 0 and 2000 that is 2000.
  if (params_.GetParam(kReadFstOnDemand) == 0) return 0;
  return std::max(params_.GetParam(kGuestCacheSize), params_.GetParam(kFstCacheSize));
}

// Parameters.

ParamValue FstContext::ComputeMaxActive() {
  if (maxActiveOverride_ != 0) return maxActiveOverride_;
  // What a network of words grows to is known only when all of it has been compiled.
  if (fst_ == nullptr || syntaxFst_ != nullptr) return 5000;
  // Under a parent, 50 per wanted result, but no more than the parent's own limit, and kept from
  // 250 to 5000: a limit of 3000 with 20 results gives 1000, with 2 results 250. The product is
  // taken in 64 bits, so a large parameter can't wrap.
  if (ICtx* const parent = BorrowParentCtx()) {
    const IConfig& config = parent->Config();
    const std::uint64_t wanted =
        std::min<std::uint64_t>(config.GetParam(ZR_CTX_PARAM_MAXACTIVE),
                                50ull * config.GetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS));
    return static_cast<ParamValue>(std::clamp<std::uint64_t>(wanted, 250, 5000));
  }
  // Grows with the widest branching and the dictionary: 105 arcs and 1000 entries give 100 * 10 +
  // 200 = 1200. Fewer than 5 arcs make the first part negative, hence the signed type and the
  // lower limit of 100.
  const std::int64_t nbrArcs = BuildSearchFst()->GetMaxBranchFactor();
  const HMMDict* const dictionary = BorrowHmmDict();
  const auto nbrEntries = static_cast<std::int64_t>(dictionary != nullptr ? dictionary->size() : 0);
  return static_cast<ParamValue>(
      std::clamp<std::int64_t>((nbrArcs - 5) * 10 + nbrEntries / 5, 100, 50000));
}

bool FstContext::CanModifyParam(ParamId id) const {
  // FetchNetwork doesn't resize the cache during a search, and the word penalty is part of the
  // factor by which the scores are scaled.
  const bool isFixedWhileSearched =
      id == kFstCacheSize || id == kGuestCacheSize || id == ZR_LISTCTX_PARAM_WORDPENALTY;
  return !isFixedWhileSearched || !IsSearched();
}

void FstContext::CheckCanModifyParam(ParamId id) const {
  if (!CanModifyParam(id)) throw StateError(GetState(), "The grammar is in use");
}

bool FstContext::IsParamValueValid(ParamId id, ParamValue value) const {
  // The base can be set once and afterwards only be confirmed. Until it is set, the two factors
  // accept just the value they have, so a host must give the base first.
  if (id == kLmFactorBase) {
    const ParamValue current = params_.GetParam(id);
    if (current != kLmFactorUnset && current != value) return false;
  }
  if ((id == kLmFactor || id == kFirstPassLmFactor) &&
      params_.GetParam(kLmFactorBase) == kLmFactorUnset && params_.GetParam(id) != value) {
    return false;
  }
  return CanModifyParam(id) && Context::IsParamValueValid(id, value);
}

void FstContext::OnParamSet(ParamId id) {
  // What a word costs is compiled in.
  if (id == ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY && syntaxFst_ != nullptr) {
    // Only a network compiled from words can be dropped, since BuildSearchFst makes it again. One
    // that was given directly stays, and the change reaches it through ComputeScoreFactor.
    fst_ = nullptr;
    scaled_ = nullptr;
    NoteChange();
  }
  const bool isFactor = id == kLmFactor || id == kFirstPassLmFactor;
  if (isFactor || id == ZR_FSTCTX_PARAM_WORDSCORE_MODE || id == ZR_CTX_PRIVPARAM_SINGLEPASS) {
    // Also refuses what can't be used when there was no search yet: saved, it could not be loaded.
    const std::int32_t factor = ComputeScoreFactor();
    if (!isFactor) return;  // the next search follows
    // Goes into the very object through which running searches read, without waiting for the next
    // BuildSearchFst. EndUse then sees that there was a change during the search.
    if (scaled_ != nullptr) scaled_->factor = factor;
    NoteChange();
  }
}

void FstContext::ArchiveHmmDict(BlockStreamWriter& writer) const {
  // What is stored without a dictionary can be read again only without a model, as the constructor
  // asks for the section otherwise.
  if (!hmmDict_) return;
  ByteWriter out;
  hmmDict_->WriteBuffer(out);
  writer.WriteSection(BINBLOCKFSTCONTEXT_SECTIONID_HMMDICT, kFstContextVersion, out.bytes());
}

void FstContext::ArchiveFst(BlockStreamWriter& writer) {
  // Writes the form that LoadFsts will look for. A compiled network isn't stored, as it can be
  // made again from the words, and a complete one goes out without the scaling. One of the two
  // must have been set.
  if (syntaxFst_ == nullptr) {
    writer.WriteSection(BINBLOCKFSTCONTEXT_SECTIONID_FST, kFstContextVersion, fst_->FillBuffer());
    return;
  }
  writer.WriteSection(BINBLOCKFSTCONTEXT_SECTIONID_FSTSYNTAX, kFstContextVersion,
                      syntaxFst_->FillBuffer());
  ByteWriter out;
  transcriptions_->WriteBuffer(out);
  writer.WriteSection(BINBLOCKFSTCONTEXT_SECTIONID_TRANSCRIPTIONS, kFstContextVersion, out.bytes());
}

void FstContext::ArchiveGrammar(BlockStreamWriter& writer) {
  ArchiveHmmDict(writer);
  ArchiveFst(writer);
  // Empty when the map has taken over the flat list, which the map then writes itself.
  words_.Archive(writer);
  if (idTable_ && !idTable_->empty()) {
    WriteIdArray(writer, BINBLOCKCTX_SECTIONID_IDTABLE, *idTable_);
  }
  if (idMap_) idMap_->Archive(writer);
}

}  // namespace tessal
