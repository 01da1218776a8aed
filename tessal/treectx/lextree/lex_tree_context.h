// A grammar whose phrases a host keeps and changes between two utterances, made for thousands of
// them.
//
// It is changed as it stands: a phrase that is added costs about as much as its words, and the next
// search hears it. While a search holds a lease nothing changes; grammars are merged and archived
// only while no recogniser has them.
//
//     const auto grammar = NewRef<LexTreeContext>(model, LexTreeSpec{"music", "titles"});
//     const TranscriptionItem item{TranscriptionType::Text, "plE", {}};
//     const LexTreeWord word{.text = "play", .items = {&item, 1}};
//     grammar->AddWords({"music", "titles"}, {&word, 1});
//
// Take it for names or titles that are said alone or behind words of its own phrases; those that
// stand in a slot of another grammar belong into a ListContext.
//
// To store it, with any OutputStream:
//
//     BlockStreamWriter writer(out, std::pmr::new_delete_resource());
//     grammar->Archive(writer);
//     writer.Close();
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "tessal/context/context.h"
#include "tessal/context/ctx_factory.h"
#include "tessal/context/layers/fst_update.h"
#include "tessal/treectx/lextree/lex_tree_ctx.h"
#include "tessal/treectx/lextree/lex_tree_parts.h"

namespace tessal {

// A grammar with one rule and no phrases.
struct LexTreeSpec {
  std::string grammar;
  std::string rule;
  std::uint16_t treeType = 0;  // PhoneContexts::type
  bool isLoop = false;         // phrases may follow each other
  bool hasTexts = true;
  bool hasUserIds = false;
};

class LexTreeContext final : public Context,
                             public ILexTreeCtx,
                             public IRuleDef,
                             public IArchivable,
                             public IPatchable {
 public:
  LexTreeContext(Ref<AcMod> model, const LexTreeSpec& spec);
  // From parts that fit each other. `texts` has those of the nodes, by key.
  LexTreeContext(Ref<AcMod> model, WordStrings texts, LexTreeParts parts);
  // DataError for a damaged stream, VersionError for one that is too new.
  explicit LexTreeContext(const CtxFactory::Source& source);

  // --- ICtx; words are the keys of their texts ---
  std::uint32_t GetKind() const override { return CTXKIND_LEXTREE; }
  bool HasStrings() const override { return parts_.network.HasTexts(); }
  bool HasUserIds() const override { return parts_.network.HasUserIds(); }

  // --- ILexTreeCtx ---
  const HMMDict& GetHmmDict() const override { return *parts_.dictionary; }
  const LexicalTree& GetTree() const override { return parts_.tree; }
  const WordNetwork& GetNetwork() const override { return parts_.network; }
  const RuleNames& GetRuleNames() const override { return parts_.rules; }
  std::uint64_t GetRevision() const override { return revision_; }
  Ref<RefCounted> LeaseForSearch() override { return lease_; }
  std::uint32_t GetSearchSizeEstimate() const override;
  void ArchiveAsDependency(BlockStreamWriter& writer) override;

  // --- IRuleDef ---
  TranscriptionStatus AddWords(const RuleDef& ruleDef, std::span<const LexTreeWord> words) override;
  std::uint64_t RemoveWords(const RuleDef& ruleDef, std::span<const LexTreeWord> words,
                            bool anywhere) override;
  void ClearRule(const RuleDef& ruleDef) override;
  void ActivateRule(const RuleDef& ruleDef) override { SwitchRule(ruleDef, true); }
  void DeactivateRule(const RuleDef& ruleDef) override { SwitchRule(ruleDef, false); }
  void ActivateAllRules() override { SwitchAllRules(true); }
  void DeactivateAllRules() override { SwitchAllRules(false); }
  std::vector<RuleDef> FetchRuleDefs(std::uint32_t selection) const override {
    return parts_.rules.FetchRuleDefs(selection, parts_.network);
  }

  // --- IArchivable ---
  // StateError while a recogniser has the grammar. A rule that was switched off is on again in the
  // grammar that is loaded.
  void Archive(BlockStreamWriter& writer) override;
  bool IsReadyToArchive() const override { return !IsLoadedOnRecognizer() && !IsSearched(); }

  // --- IPatchable ---
  // Takes in the grammars of another stored context of this kind, behind the same start word.
  void ApplyUpdate(Ref<RandomReader> update, UpdateRefusal* refusal) override;

 private:
  // Somebody searches as long as there are other references on it.
  class Lease final : public RefCounted {};

  void AddLexTreeParams();
  bool IsSearched() const noexcept { return lease_->GetRefCount() != 1; }
  void CheckCanChange() const;
  const RuleNames::Rule& FindRule(const RuleDef& ruleDef) const;
  TranscriptionStatus AddExpanded(const RuleNames::Rule& rule, std::span<const LexTreeWord> words,
                                  const TranscriptionExpansion& expansion);
  void SwitchRule(const RuleDef& ruleDef, bool on);
  void SwitchAllRules(bool on);
  void WriteSections(BlockStreamWriter& writer);

  ParamValue ComputeMaxActive() override;
  void* QueryInterfaceById(InterfaceId id) override;

  LexTreeParts parts_;
  Ref<Lease> lease_;
  std::uint64_t revision_ = 1;
};

// Makes `factory` know stored grammars of this kind.
void AddLexTreeContext(CtxFactory& factory);

}  // namespace tessal
