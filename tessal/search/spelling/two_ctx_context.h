// What is left to decide of a word that was spelled: where its letters may lie.
//
// It is made of a first search, and lives as long as the second one.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/context/context.h"
#include "tessal/search/wordpair/word_pair_context.h"
#include "tessal/treectx/lextree/lex_tree_ctx.h"

namespace tessal {

// A stretch of sound that may be a letter. Boundaries between frames.
struct LetterPlace {
  std::uint32_t begin = 0;
  std::uint32_t end = 0;

  friend bool operator==(const LetterPlace&, const LetterPlace&) = default;
};
// For each letter that was said, the places where it may lie.
using LetterPlaces = std::vector<std::vector<LetterPlace>>;

class TwoCtxContext final : public Context {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_TWOCTX;

  struct Plan {
    Ref<ICtx> letters;                  // a lexical tree, whose nodes are the words of...
    Ref<WordPairContext> singleLetter;  // ...what each place is searched with
    Ref<RefCounted> lease;              // of the lexical tree, whose nodes stay as they are
    LetterPlaces places;
    // Of the best sentence of the first search.
    std::uint32_t confidence = 0;
    std::uint32_t score = 0;
  };
  explicit TwoCtxContext(Plan plan) : Context(nullptr, WordStrings()), plan_(std::move(plan)) {}

  const Plan& plan() const noexcept { return plan_; }

  std::uint32_t GetKind() const override { return CTXKIND_TWOCTX; }
  AcMod* BorrowAcMod() const override { return plan_.letters->BorrowAcMod(); }

  // --- IConfig: there are no parameters ---
  ParamValue GetParam(ParamId) const override { RefuseParam(); }
  ParamValue GetFactorySetting(ParamId) const override { RefuseParam(); }
  void SetFactorySetting(ParamId, ParamValue) override { RefuseParam(); }
  void SetParam(ParamId, ParamValue) override { RefuseParam(); }
  bool HasParam(ParamId) const override { return false; }
  bool IsParamValueValid(ParamId, ParamValue) const override { return false; }
  bool IsComputedParam(ParamId) const override { return false; }
  void ResetParamToFactorySetting(ParamId) override { Refuse(); }
  void ResetAllParamsToFactorySetting() override { Refuse(); }
  void UpdateComputedParam(ParamId) override { Refuse(); }
  void UpdateAllComputedParams() override { Refuse(); }

 private:
  [[noreturn]] static void RefuseParam() {
    throw NotSupportedError("This type of context doesn't support Set/GetParam.");
  }
  [[noreturn]] static void Refuse() {
    throw NotSupportedError("This type of context doesn't support this function.");
  }
  void* QueryInterfaceById(InterfaceId id) override { return id == kInterfaceId ? this : nullptr; }

  Plan plan_;
};

}  // namespace tessal
