// The grammar as hosts load it: a stored network behind layers that change it while the engine
// runs.
//
// What can be done with a grammar depends on what it has. Ask for the interfaces:
//
//   IPatchable            it was loaded, for an acoustic model
//   ICtxHostSlots         its grammar information names slots
//   ICtxRuleActivation    ... and rules
//   ICtxFieldActivation   it has fields
//   ICtxGuestMerge        always
//   ICtxWuw               it was made for wake-up words
//   IArchivable           when kIsArchivable is set
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tessal/context/ctx_factory.h"
#include "tessal/context/fst_context.h"
#include "tessal/context/layers/ctx_layer.h"
#include "tessal/context/layers/wake_up_words.h"

namespace tessal {

class CtxLayerFields;      // layers/fields.h
class CtxLayerGuestMerge;  // layers/guest_merge.h
class CtxLayerHostSlots;   // layers/host_slots.h

class LayeredFstContext : public FstContext, public IArchivable, private ICtxLayerOwner {
 public:
  // Reads a stored grammar, with the guests that are stored in its slots and merged into it.
  explicit LayeredFstContext(const CtxFactory::Source& source);
  // A new grammar for wake-up words, which are yet to come. See WakeUpWords for the arguments.
  LayeredFstContext(Ref<AcMod> model, const WuwType& type, std::optional<std::string> slot,
                    std::optional<std::string> base);
  ~LayeredFstContext() override;

  // Objects borrow it; null: nobody listens.
  void SetLogger(EventLogger* logger) noexcept { logger_ = logger; }

  // --- ICtx ---
  std::uint32_t GetKind() const override { return top().view().kind; }
  std::uint32_t GetState() const override;
  // Whether the host may let go of it: nobody has it loaded or changes it.
  bool IsClosable() const;
  std::optional<std::string> FetchString(std::uint32_t word) override {
    return top().FetchString(word);
  }
  CtxUserId GetUserId(std::uint32_t word) override { return top().GetUserId(word); }
  bool IsUsable() const override { return !IsWaitingForWords(); }

  // --- ICtxFst ---
  const HMMDict* BorrowHmmDict() const override { return top().view().hmmDict.get(); }
  const IExtInfo* BorrowExtInfo() const override { return top().view().extInfo.get(); }
  const IExtInfoLookup* BorrowExtInfoLookup() const override { return top().view().lookup.get(); }
  bool HasRules() const override { return extInfo_ && extInfo_->GetNbrRules() != 0; }

  // --- ICtxUpdate ---
  std::uint32_t GetNbrIds() const override { return top().view().nbrIds; }
  std::uint32_t GetNbrStrings() const override { return top().view().nbrStrings; }

  // --- IGuestFstCtx ---
  std::uint32_t GetSearchCacheSize() const override { return top().GetSearchCacheSize(); }
  std::uint64_t CountChanges() const override { return top().CountChanges(); }
  std::uint64_t CountResets() const override { return top().CountResets(); }
  void BeginUse(CtxUse use) override;
  void EndUse(CtxUse use) noexcept override { top().EndUse(use); }
  bool Contains(const ICtx& ctx) const override { return top().Contains(ctx); }
  void ListFollowers(ParamId id, std::vector<GuestParam>& found) const override {
    top().ListFollowers(id, found);
  }
  void SetParamByHostGrammar(ParamId id, ParamValue value) override;
  void ArchiveGuest(BlockStreamWriter& writer) override { Archive(writer); }

  // --- IArchivable ---
  // Neither the patch nor the identity that patches ask for is saved. Guests are.
  void Archive(BlockStreamWriter& writer) override;

  // --- IConfig: changes go through the layers ---
  void SetParam(ParamId id, ParamValue value) override;
  void ResetParamToFactorySetting(ParamId id) override { SetParam(id, GetFactorySetting(id)); }

 protected:
  // The outermost link, which everybody sees.
  CtxLink& top() const noexcept { return *top_; }
  // Puts a layer on top. When that fails, the context stays as it was. REQUIRES: it was made over
  // top(), and nobody searches the context.
  void AddLayer(std::unique_ptr<CtxLayer> layer);

  void* QueryInterfaceById(InterfaceId id) override;
  EventLogger* logger() const override { return logger_; }

 private:
  class Data;
  template <class Layer, class... Args>
  Layer* Add(Args&&... args);

  bool IsWaitingForWords() const { return wakeUpWords_ && !wakeUpWords_->IsComplete(); }
  Ref<fst::FST> BuildSearchFst() override;
  CtxView DescribeGrammar() const override { return top().view(); }
  bool CanModifyParam(ParamId id) const override;

  ICtx& AsCtx() override { return *this; }
  std::int32_t ComputeScoreFactor() override { return FstContext::ComputeScoreFactor(); }
  void NoteChange() noexcept override { FstContext::NoteChange(); }
  Ref<fst::FSTCompiler> CompileSyntaxFst(Ref<fst::FST> grammar,
                                         Ref<const fst::Transcriptions> transcriptions) override {
    return FstContext::CompileSyntaxFst(std::move(grammar), std::move(transcriptions));
  }
  void CheckCanChangeGrammar() const override;

  std::shared_ptr<ExtInfo> extInfo_;
  std::shared_ptr<FieldInfo> fieldInfo_;
  std::unique_ptr<WakeUpWords> wakeUpWords_;
  EventLogger* logger_ = nullptr;
  bool isSetByHostGrammar_ = false;

  std::unique_ptr<Data> data_;
  std::vector<std::unique_ptr<CtxLayer>> layers_;  // the innermost first
  CtxLink* top_ = nullptr;
  CtxLayerFields* fields_ = nullptr;
  CtxLayerHostSlots* slots_ = nullptr;
  CtxLayerGuestMerge* merge_ = nullptr;
};

// Makes `factory` know the grammars that are read here.
void AddLayeredFstContext(CtxFactory& factory);

}  // namespace tessal
