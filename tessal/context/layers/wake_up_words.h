// Makes a grammar of wake-up words from a few texts. Hosts make a LayeredFstContext, and give it to
// the gate of their recogniser (recognizer/gate_rec.h):
//
//   const auto grammar = NewRef<LayeredFstContext>(model, WuwType{WuwType::BeforePause},
//                                                  std::nullopt, std::nullopt);
//   const std::string_view texts[] = {"hel.o_dir_ro.bot"};  // in the phones of the model
//   const WuwPhrases phrases{texts, {}};
//   grammar->QueryInterface<ICtxWuw>()->AddWords(&phrases);
//   grammar->Config().SetParam(ZR_CTX_PARAM_MAXDURATION, 400);
//   grammar->Config().SetParam(GATE_CTXPARAM_WORDSCORE, 3500);  // of two words: 4300
//   grammar->Config().SetParam(GATE_CTXPARAM_TAGSCORE, 4400);
//   recognizer.SetParam(kFxEndSilenceMs, 500);
//   recognizer.gate().SetCtx(grammar);  // and before each run: recognizer.gate().Arm()
//
// What the settings bring, measured with people whom the model didn't know:
// - MAXDURATION, how long somebody may speak on behind the phrase until it counts: commands in the
//   same breath are heard 94 of 100 times, and not 86 as with the 800 that grammars begin with.
// - WORDSCORE, how sure each word of the phrase must be: where others talk half of the time, two
//   words open the gate by mistake once an hour, and not 10 times; it misses 3 % of the phrases,
//   and not 1 %.
// - TAGSCORE, how sure the phrase as a whole must be: beside music, three words open the gate 88 of
//   100 times, and not 79 as with the 4800 that grammars begin with. Others who talk open it by
//   mistake no more often.
// - kFxEndSilenceMs: the run must outlast the silence by which the grammar ends the phrase
//   (ZR_CTX_PARAM_TSILENCE_FX, 400). With 300, commands behind a pause are lost.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/context/ctx.h"
#include "tessal/context/fst_transcriptions.h"
#include "tessal/context/grammarinfo/ext_info.h"
#include "tessal/context/layers/ctx_layer.h"
#include "tessal/context/word_strings.h"
#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/fst/views/build.h"
#include "tessal/platform/host_text.h"
#include "tessal/platform/param_db.h"

namespace tessal {

// What kind of grammar it is to be.
struct WuwType {
  enum Kind : std::uint8_t {
    Alone = 1,         // the wake-up word and nothing else
    BeforePause = 2,   // behind it comes a pause, or it isn't heard
    BeforePhrase = 3,  // behind it comes what fills the slot "BASE#SLOT", of the names given
  };
  Kind kind = Alone;
  // Also phrases in which one part is replaced by any speech. Only for Alone.
  bool hasKeywords = false;
  // Words are called by spellings that come with the phrases.
  bool hasSpellings = false;

  // As one word, which is also kept as a parameter. ArgError "ctxType" for a word that says
  // nothing.
  static WuwType FromWord(std::uint32_t word);
  std::uint32_t ToWord() const noexcept;
};
inline constexpr ParamId kWuwType = 0x6ff1e649;

// Phrases are phonetic transcriptions: "_" stands between words, "." between the parts of a word,
// and a "#" means nothing.
//
// Take three words: beside people who talk, they open the gate by mistake once in ten hours. Two do
// so once an hour, and more often where nothing is asked of single words (GATE_CTXPARAM_WORDSCORE),
// since then one of them is enough.
struct WuwPhrases {
  std::span<const std::string_view> phrases;
  HostText spellings;  // of the words of each phrase, with blanks between them
};

class ICtxWuw {
 public:
  static constexpr InterfaceId kInterfaceId = 0x6e57c3e7;
  virtual ~ICtxWuw() = default;

  // Adds phrases: all or none. They empty the slot of BeforePhrase, so fill it afterwards. ArgError
  // when one has no words or can't be spoken. Without spellings one call completes the grammar;
  // with them, further ones may follow, and a call without phrases completes it. A grammar without
  // any can't be completed: that is an ArgError, too. StateError when it is complete, is searched
  // or stands in another one.
  virtual void AddWords(const WuwPhrases* phrases) = 0;
  // How badly the phrases are suited: 0, 5 or 10.
  virtual std::uint32_t RateWords(const WuwPhrases& phrases) const = 0;
};

// The grammar, for two phrases of two words and one:
//
//   0 --rule--> 1 --tag--> 2 --word--> 11 --word--> 3 --tag--> 4 (final)
//                            --word---------------> 3
//
// Behind state 4 comes what the kind says. Keywords have a rule of their own from 0 to 9, from
// where their words lead to 4.
class WakeUpWords final : public ICtxWuw {
 public:
  // The grammar that it writes. All of it must outlive this.
  struct Target {
    ICtxLayerOwner& owner;
    const AcMod& model;
    ParamDB& params;
    HMMDict& dictionary;
    ExtInfo& extInfo;
    WordStrings& words;
  };
  // `slot` names the slot of BeforePhrase; all names begin with `base`, if given. `onChange` is
  // called when there are more words, and with them another fst(); if it throws, all is as before.
  WakeUpWords(const Target& target, const WuwType& type, std::optional<std::string> slot,
              std::optional<std::string> base, std::function<void()> onChange);

  void AddWords(const WuwPhrases* phrases) override;
  std::uint32_t RateWords(const WuwPhrases& phrases) const override;

  bool IsComplete() const noexcept { return isComplete_; }
  const Ref<fst::FSTBuild>& fst() const noexcept { return fst_; }
  const Ref<FstTranscriptions>& transcriptions() const noexcept { return transcriptions_; }

 private:
  struct Word {
    std::string text;
    std::vector<HMMDict::EntryId> symbols;
  };

  void SetParams();
  void AddFrame(const std::string& base, const std::optional<std::string>& slot);
  // Nothing when it can't be spoken.
  std::optional<std::vector<HMMDict::EntryId>> Pronounce(const std::string& word) const;
  std::optional<std::vector<Word>> MakePath(const std::vector<std::string>& words,
                                            std::string_view name) const;
  void AddPath(fst::StateId from, const std::vector<Word>& words, fst::StateId to);
  void SetTranscription(fst::Label label, fst::Transcription symbols);

  Target target_;
  WuwType type_;
  std::function<void()> onChange_;
  PhoneId anyPhone_;
  fst::StateId lastState_ = 10;
  fst::Label nextLabel_ = 10;
  Ref<fst::FSTBuild> fst_;
  Ref<FstTranscriptions> transcriptions_;
  bool hasPhrases_ = false;
  bool isComplete_ = false;
};

}  // namespace tessal
