// The common base of all grammars whose search network is an FST.
//
// The grammar is a network of units already, or one of words (a syntax FST), which is compiled with
// the pronunciations of the words when somebody searches it. How much its weights count follows
// from the language-model factor. Decoders get the result from FetchSearchFst.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "tessal/context/context.h"
#include "tessal/context/ctx_id_map.h"
#include "tessal/context/fst_ctx_params.h"
#include "tessal/context/fst_transcriptions.h"
#include "tessal/context/guest_fst_ctx.h"
#include "tessal/context/result_type.h"
#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/fst/compiler/compiler.h"
#include "tessal/fst/views/cache.h"
#include "tessal/fst/views/scale_weights.h"

namespace tessal {

// The language-model factor of a grammar in the first of two searches, or in the only one.
ParamValue GetLmFactor(const IConfig& config, const AcMod* model, bool isFirstOfTwo);

class FstContext : public Context, public ICtxFst, public ICtxUpdate, public IGuestFstCtx {
 public:
  ~FstContext() override;

  // --- ICtx ---
  std::uint32_t GetKind() const override { return CTXKIND_FST; }
  std::uint32_t GetDecodingStrategy() const override;
  bool HasStrings() const override;
  bool HasIdMap() const override;
  // Without texts the words themselves are their ids.
  bool HasUserIds() const override { return !HasStrings() || HasIdMap(); }
  std::optional<std::string> FetchString(std::uint32_t word) override;
  CtxUserId GetUserId(std::uint32_t word) override;
  std::uint32_t GetState() const override { return state_; }
  // Any number of recognisers may search it.
  void LoadOnRecognizer() override { BeginUse(CtxUse::Recognizer); }
  void UnloadFromRecognizer() override;
  bool IsLoadedOnRecognizer() const override { return IsUsed(CtxUse::Recognizer); }

  // --- ICtxFst ---
  // The first search begins with a reset network; others at the same time leave it as it is.
  SearchFst FetchSearchFst() override;
  const HMMDict* BorrowHmmDict() const override { return hmmDict_.get(); }
  const IExtInfo* BorrowExtInfo() const override { return nullptr; }
  const IExtInfoLookup* BorrowExtInfoLookup() const override { return nullptr; }
  bool HasRules() const override { return false; }

  // --- ICtxUpdate ---
  // Not while a recogniser has it.
  void BeginUpdate() override;
  void CommitUpdate() override;
  std::uint32_t GetNbrIds() const override;
  std::uint32_t GetNbrStrings() const override { return idMap_ ? idMap_->size() : words_.size(); }

  // --- IGuestFstCtx ---
  CtxView FetchGuestView() override;
  std::uint32_t GetNbrWords() const override { return std::max(GetNbrIds(), GetNbrStrings()); }
  std::uint32_t GetSearchCacheSize() const override;
  std::uint64_t CountChanges() const override { return nbrChanges_; }
  std::uint64_t CountResets() const override { return uses_->nbrResets; }
  void BeginUse(CtxUse use) override;
  void EndUse(CtxUse use) noexcept override;
  bool Contains(const ICtx&) const override { return false; }
  void SetParamByHostGrammar(ParamId id, ParamValue value) override { SetParam(id, value); }

  bool IsSearched() const noexcept { return IsUsed(CtxUse::Search); }

  // A result that belongs to the grammar. It must not hold a reference on this context.
  void SetResult(Ref<SharedRefCounted> result) noexcept { result_ = std::move(result); }
  Ref<SharedRefCounted> GetResult() const noexcept { return result_; }

  bool IsParamValueValid(ParamId id, ParamValue value) const override;

 protected:
  FstContext(Ref<AcMod> model, WordStrings words, std::uint32_t state);
  // Reads texts, dictionary and ids of a stored context, and with them its parameters and networks
  // unless a derived class does that in a way of its own.
  FstContext(Ref<AcMod> model, const BlockStreamReader& stream,
             const std::shared_ptr<IStringPool>& hostPool, std::uint32_t state,
             bool readsNetworks = true);

  bool IsUsed(CtxUse use) const noexcept {
    return uses_->counts[static_cast<std::size_t>(use)] != 0;
  }
  // StateError while it is searched, or stands in another grammar, which would go on showing it as
  // it was.
  void CheckNotSearched() const;
  // These replace the grammar; a syntax FST comes with the pronunciations of its words.
  void SetFst(Ref<fst::FST> fst);
  void SetSyntaxFst(Ref<fst::FST> syntaxFst, Ref<const FstTranscriptions> transcriptions);
  void SetHmmDict(std::shared_ptr<HMMDict> hmmDict);

  // The network that is searched, weights scaled; null without a grammar. Layers put theirs on top.
  virtual Ref<fst::FST> BuildSearchFst();
  // The network before its weights are scaled. Asked once after each SetFst.
  virtual Ref<fst::FST> MakeSearchedFst() { return fst_; }
  // What host grammars see of this one beside the network.
  virtual CtxView DescribeGrammar() const;
  // How much the weights of the grammar count; 128: as they are. NotSupportedError when there is a
  // factor but nothing from which it counts.
  std::int32_t ComputeScoreFactor() const;
  // What a word costs in the compiled network.
  virtual fst::Weight GetCompiledWordPenalty() const;
  Ref<fst::FSTCompiler> CompileSyntaxFst(Ref<fst::FST> grammar,
                                         Ref<const fst::Transcriptions> transcriptions) const;
  // Call it when the network or its weights have changed: what searches have cached goes.
  void NoteChange() noexcept { ++nbrChanges_; }
  // Call it when the first search has begun, in all guests too. Some may have numbered their states
  // anew for it, but did so before any of them was cached here.
  void NoteEvents() { cachedEvents_ = CountEvents(); }

  // Whether the state of the context allows it.
  virtual bool CanModifyParam(ParamId id) const;
  void CheckCanModifyParam(ParamId id) const final;
  void OnParamSet(ParamId id) override;
  void* QueryInterfaceById(InterfaceId id) override;

  void ArchiveHmmDict(BlockStreamWriter& writer) const;
  void ArchiveFst(BlockStreamWriter& writer);      // with the pronunciations of its words
  void ArchiveGrammar(BlockStreamWriter& writer);  // all of this, texts and ids

  std::uint32_t state_;
  std::shared_ptr<HMMDict> hmmDict_;
  Ref<fst::FST> fst_;  // of a syntax FST: what was compiled from it
  Ref<fst::FST> syntaxFst_;
  Ref<const FstTranscriptions> transcriptions_;
  std::optional<std::vector<std::uint32_t>> idTable_;
  std::unique_ptr<CtxIdMap> idMap_;
  ParamValue maxActiveOverride_ = 0;  // 0: computed

 private:
  class Lease;
  class Guard;
  // Outlives the context as long as somebody holds its network. Another thread may let go of a
  // grammar in which this one stands, with the last result of that.
  struct UseCounts : SharedRefCounted {
    std::array<std::atomic<std::uint32_t>, kNbrCtxUses> counts{};
    std::uint64_t nbrResets = 0;
  };
  std::atomic<std::uint32_t>& Uses(CtxUse use) noexcept {
    return uses_->counts[static_cast<std::size_t>(use)];
  }
  std::uint32_t GetWantedCacheSize() const;
  bool KeepsSearchStates() const { return params_.GetParam(kKeepSearchStates) != 0; }
  // The network with its guard and, where it is worth it, its cache. Null without a grammar.
  Ref<fst::FST> FetchNetwork(bool forHostGrammar);
  std::uint64_t CountEvents() const { return CountChanges() + CountResets(); }
  // Drops the states that were kept if the network has changed since, or given them other ids.
  void RefreshCache();

  void AddParams();
  void LoadFsts(const BlockStreamReader& stream);
  ParamValue ComputeMaxActive() override;
  std::int32_t GetParamAsInt(ParamId id) const {
    return static_cast<std::int32_t>(params_.GetParam(id));
  }

  Ref<fst::FSTScaleWeights> scaled_;
  Ref<fst::FST> guard_;
  Ref<fst::FSTCache> cache_;
  std::uint64_t nbrChanges_ = 0;
  std::uint64_t changesBeforeSearch_ = 0;
  std::uint64_t cachedEvents_ = 0;  // changes and resets before the cache began to keep its states
  Ref<UseCounts> uses_ = NewRef<UseCounts>();
  Ref<SharedRefCounted> result_;
};

}  // namespace tessal
