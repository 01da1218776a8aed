// A grammar whose words a host chooses after the first search of an utterance.
//
// It is loaded like other FST grammars. Its network is what the first search hears in the place of
// the host's words, and has rules that these may refer to by name. When that search is over, the
// host gets its result and answers with matches, one after the other: what may have been said. They
// become the network of a second search, in which nothing else can be heard:
//
//   pfgiveresults  (pfadvance  pfhasnextresult  pfnextresult  pfborrowmatcherresult)*  pffinished
//
// A match with a word that can't be said is left out, and the logger told. Without matches nothing
// is heard.
//
// A function that returns anything but 0 has failed. That ends the search at once: no other
// function is called, not even pffinished, and the recogniser throws a CallbackError with the
// function's name. Everything else that ends the questions is told to the host by pffinished.
//
// Usually it stands in a slot of another grammar, and may stand in several. Its host is asked only
// if that grammar names its slots in results (FSTFlagStateLabelsSlot), and from the next Start of
// the recogniser on. Otherwise the matcher's own grammar is heard as it is.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "tessal/context/ctx_factory.h"
#include "tessal/context/fst_context.h"
#include "tessal/platform/timing_events.h"
#include "tessal/search/cb_matcher_ctx.h"
#include "tessal/search/matcher/match_network.h"
#include "tessal/search/matcher/match_words.h"

namespace tessal {

// A part of a match, as the host has it. Texts end with a zero.
struct MatchRecord {
  enum Type : std::uint32_t {
    Word = 0,
    EndOfGroup = 1,  // these two stand between words, and say nothing
    Group = 2,       // a word that isn't spoken; it names the words up to the next other record
    Marker = 3,
    Rule = 4,  // any phrase of a rule of the grammar
  };
  std::uint32_t type;
  const char* text;  // the word; null: none. Or the name of the rule
  std::uint32_t userId;
  const TranscriptionItem* items;  // how the word is pronounced: any of them
  std::size_t nbrItems;
};

// The host. Every function gets the user pointer first and returns 0 on success.
struct CbMatcherCallbacks {
  // All of it is good until pffinished. The matches replace the group's items of the path.
  // `letters` tells what was spelled in the utterance, if anything; null: the matcher has no
  // letters.
  std::uint32_t (*pfgiveresults)(void* user, NBestResult* result, IResult* letters,
                                 const LatticePath* path, const MatchGroup* group);
  // The current match; its records are good until another function of the host is called.
  std::uint32_t (*pfborrowmatcherresult)(void* user, const MatchRecord** records,
                                         std::size_t* nbrRecords);
  std::uint32_t (*pfadvance)(void* user, std::uint32_t* goesOn);  // 0: the host gives up
  std::uint32_t (*pffinished)(void* user);
  void (*pfunused[2])();
  std::uint32_t (*pfhasnextresult)(void* user, std::uint32_t* hasNext);
  std::uint32_t (*pfnextresult)(void* user);  // makes the next match the current one
};

class ICbMatcherCallbacks {
 public:
  static constexpr InterfaceId kInterfaceId = 0x3ca26182;
  virtual ~ICbMatcherCallbacks() = default;

  // In the place of the former ones. `release`, which may be null, gets the user pointer when the
  // context needs it no more. ArgError when a function is null, StateError when it is called from
  // one of them.
  virtual void SetCallbacks(const CbMatcherCallbacks& callbacks, void* user,
                            void (*release)(void* user)) = 0;
};

// How many sentences of a first search, from the best one on, a host may be asked about; and how
// many of those that have something for it. 5 and 1.
inline constexpr ParamId kNbrPathsToMatch = 0x593a55c5;
inline constexpr ParamId kNbrMatchedPaths = 0x593a55cc;

inline constexpr std::uint32_t CBMATCHER_STATE_READY = 0x3bb88f09;
inline constexpr std::uint32_t CBMATCHER_STATE_UPDATE = 0x3bb88fa5;
inline constexpr std::uint32_t CBMATCHER_STATE_LOADED = 0x3bb88fe9;

class CbMatcherContext final : public FstContext,
                               public ICbMatcherCtx,
                               public ICbMatcherCallbacks,
                               public IArchivable {
 public:
  explicit CbMatcherContext(const CtxFactory::Source& source);
  // Without a grammar, for searches that hear letters and nothing else
  // (spelling/segment_score_dp.h).
  CbMatcherContext(Ref<AcMod> model, std::vector<PhoneId> letters);

  // Objects borrow it; null: nobody listens.
  void SetLogger(EventLogger* logger) noexcept { logger_ = logger; }

  // --- ICtx ---
  std::uint32_t GetKind() const override { return CTXKIND_CBMATCHER; }
  std::uint32_t GetState() const override;
  // Words of the host come behind those of the grammar, which have no user ids.
  std::optional<std::string> FetchString(std::uint32_t word) override;
  CtxUserId GetUserId(std::uint32_t word) override;
  void LoadOnRecognizer() override;

  // --- ICtxFst ---
  const IExtInfo* BorrowExtInfo() const override { return extInfo_.get(); }
  const IExtInfoLookup* BorrowExtInfoLookup() const override { return extInfo_.get(); }
  bool HasRules() const override { return extInfo_ && extInfo_->GetNbrRules() != 0; }

  // --- ICtxUpdate ---
  // With room for the words of the host.
  std::uint32_t GetNbrIds() const override { return firstWord_ + MatchWords::kCapacity; }
  std::uint32_t GetNbrStrings() const override { return firstWord_ + MatchWords::kCapacity; }

  // --- ICbMatcherCtx ---
  Ref<fst::FST> BuildFst(const MatchRequest& request) override;
  void ResetWords() override;
  std::span<const PhoneId> BorrowUnitList() const override {
    return letters_ ? *letters_ : std::span<const PhoneId>();
  }

  void SetCallbacks(const CbMatcherCallbacks& callbacks, void* user,
                    void (*release)(void* user)) override;

  // --- IArchivable ---
  // Neither the host nor its words are saved.
  void Archive(BlockStreamWriter& writer) override;
  bool IsReadyToArchive() const override { return fst_ || syntaxFst_; }
  void ArchiveGuest(BlockStreamWriter& writer) override { Archive(writer); }

 private:
  // Whoever searches an answer holds it.
  struct Answer : RefCounted {};
  // A place where the host refers to a rule.
  struct RuleUse {
    fst::StateId from, to;
    fst::StateId rule;  // where it begins in the grammar
  };

  void AddParams();
  void LoadLetters(const BlockStreamReader& stream);
  void EnterRules();
  Ref<fst::FST> BuildSearchFst() override;
  CtxView DescribeGrammar() const override;
  void* QueryInterfaceById(InterfaceId id) override;

  bool AskHost(std::uint32_t (*function)(void*, std::uint32_t*), const char* name) const;
  std::span<const MatchRecord> BorrowMatch() const;
  // False: the host gives up.
  bool ReadMatches(HMMDict& dictionary, MatchNetwork& network, std::vector<RuleUse>& rules);
  void AddMatch(std::span<const MatchRecord> match, HMMDict& dictionary, MatchNetwork& network,
                std::vector<RuleUse>& rules);
  fst::Label LabelOf(const MatchRecord& record, std::span<const MatchRecord> group);
  Ref<fst::FST> InjectRules(Ref<fst::FST> network, const std::vector<RuleUse>& rules,
                            std::span<const fst::Label> units);
  void Log(EventId event) const {
    if (logger_ != nullptr) logger_->LogEvent("CbMatcherContext", RECEVENT_CHANNEL, event, {});
  }

  std::shared_ptr<const ExtInfo> extInfo_;       // null: no rules
  std::vector<fst::StateId> ruleStates_;         // where each rule begins in the network of units
  std::optional<std::vector<PhoneId>> letters_;  // none: left to the model, which is missing
  std::uint32_t firstWord_ = 0;                  // of the host
  MatchWords words_;
  Ref<Answer> answer_ = NewRef<Answer>();
  std::optional<CbMatcherCallbacks> callbacks_;
  std::uint32_t nbrQuestions_ = 0;  // that the host is answering
  std::unique_ptr<void, std::function<void(void*)>> user_;
  EventLogger* logger_ = nullptr;
};

// Makes `factory` know the grammars that are read here.
void AddCbMatcherContext(CtxFactory& factory);

}  // namespace tessal
