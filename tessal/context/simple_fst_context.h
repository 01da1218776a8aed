// A grammar that is put together from parts which exist already: the small grammar of a second
// search, or what a grammar compiler made.
#pragma once

#include <memory>
#include <vector>

#include "tessal/context/fst_context.h"
#include "tessal/context/grammarinfo/ext_info.h"

namespace tessal {

inline constexpr StreamType BINBLOCKFSTCONTEXT_TYPE = kLayeredFstCtxStream;

class SimpleFstContext final : public FstContext, public IArchivable {
 public:
  explicit SimpleFstContext(Ref<AcMod> model, WordStrings words = {})
      : FstContext(std::move(model), std::move(words), 0) {}

  using FstContext::ComputeScoreFactor;
  using FstContext::SetFst;
  using FstContext::SetHmmDict;
  using FstContext::SetSyntaxFst;
  void SetExtInfo(std::shared_ptr<const ExtInfo> extInfo) { extInfo_ = std::move(extInfo); }
  // A user id of 32 bits for each word.
  void SetIdTable(std::vector<std::uint32_t> ids) { idTable_ = std::move(ids); }
  // ZR_CTX_PARAM_MAXACTIVE is computed to this value; 0: as usual.
  void SetComputedParamOverride(ParamValue maxActive) noexcept { maxActiveOverride_ = maxActive; }

  // Whoever makes it fills it: it has no states, and needs no updates.
  bool IsLoadedOnRecognizer() const override { return false; }
  void BeginUpdate() override {}
  void CommitUpdate() override {}

  const IExtInfo* BorrowExtInfo() const override { return extInfo_.get(); }
  const IExtInfoLookup* BorrowExtInfoLookup() const override { return extInfo_.get(); }
  bool HasRules() const override { return extInfo_ && extInfo_->GetNbrRules() != 0; }

  bool IsReadyToArchive() const override { return hmmDict_ && (fst_ || syntaxFst_); }
  // Writes a stream that is read back as a layered context. StateError unless IsReadyToArchive().
  void Archive(BlockStreamWriter& writer) override;
  void ArchiveGuest(BlockStreamWriter& writer) override { Archive(writer); }

 private:
  CtxView DescribeGrammar() const override;
  void* QueryInterfaceById(InterfaceId id) override;

  std::shared_ptr<const ExtInfo> extInfo_;
};

}  // namespace tessal
