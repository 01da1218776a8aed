// A host that answers first searches by a script, and grammars for it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/result/n_best_result.h"
#include "tessal/result/spelled_letters_result.h"
#include "tessal/search/matcher/cb_matcher_context.h"

namespace tessal::testing {

class MatcherHost {
 public:
  struct Part {
    std::string text;
    std::vector<std::string> pronunciations;
    std::uint32_t userId = 0;
    MatchRecord::Type type = MatchRecord::Word;
  };
  using Match = std::vector<Part>;

  // Must outlive the context.
  void Serve(ICtx& matcher);

  // --- the script ---
  std::vector<Match> matches;   // given for every question
  std::string failing;          // the function that fails
  std::size_t patience = 1000;  // then the host gives up
  std::function<void()> onQuestion = [] {};

  // --- what it saw ---
  // For each question the sentence, with the part in question in brackets.
  std::vector<std::string> heard;
  std::uint32_t nbrFinished = 0;
  std::string spelled;  // the letters that the last question brought along

 private:
  struct Functions;

  std::size_t next_ = 0;
  std::size_t nbrSteps_ = 0;
  std::vector<MatchRecord> records_;
  std::deque<std::vector<TranscriptionItem>> items_;
};

struct MatcherHost::Functions {
  static MatcherHost& Self(void* user) { return *static_cast<MatcherHost*>(user); }
  static std::uint32_t Answer(const MatcherHost& self, std::string_view function) {
    return self.failing == function ? 1 : 0;
  }

  static std::uint32_t GiveResults(void* user, NBestResult* result, IResult* letters,
                                   const LatticePath*, const MatchGroup* group) {
    MatcherHost& self = Self(user);
    self.spelled.clear();
    if (letters != nullptr) {
      for (const LetterSegment& segment : letters->As<SpelledLettersResult>()->BorrowSegments()) {
        self.spelled += std::ranges::max(segment.letters, {}, &SpelledLetter::score).text;
      }
    }
    self.next_ = self.nbrSteps_ = 0;
    std::string text;
    const NBestHypothesis& sentence = result->BorrowHypothesis(group->path);
    for (std::uint32_t i = 0; i < sentence.items.size(); ++i) {
      if (i == group->firstItem) text += '[';
      if (sentence.items[i].kind == ItemKind::Word) {
        text += sentence.items[i].text.value_or("?") + ' ';
      }
      if (i + 1 == group->firstItem + group->nbrItems) text += ']';
    }
    self.heard.push_back(text);
    self.onQuestion();
    return Answer(self, "pfgiveresults");
  }
  static std::uint32_t Advance(void* user, std::uint32_t* goesOn) {
    *goesOn = Self(user).nbrSteps_++ < Self(user).patience ? 1 : 0;
    return Answer(Self(user), "pfadvance");
  }
  static std::uint32_t HasNext(void* user, std::uint32_t* hasNext) {
    *hasNext = Self(user).next_ < Self(user).matches.size() ? 1 : 0;
    return Answer(Self(user), "pfhasnextresult");
  }
  static std::uint32_t Next(void* user) {
    MatcherHost& self = Self(user);
    self.records_.clear();
    self.items_.clear();
    for (const Part& part : self.matches[self.next_++]) {
      std::vector<TranscriptionItem>& items = self.items_.emplace_back();
      for (const std::string& text : part.pronunciations) {
        // No text: a list of no phones.
        items.push_back(
            {text.empty() ? TranscriptionType::Phones : TranscriptionType::Text, text, {}});
      }
      self.records_.push_back(
          {part.type, part.text.c_str(), part.userId, items.data(), items.size()});
    }
    return Answer(self, "pfnextresult");
  }
  static std::uint32_t Borrow(void* user, const MatchRecord** records, std::size_t* nbrRecords) {
    *records = Self(user).records_.data();
    *nbrRecords = Self(user).records_.size();
    return Answer(Self(user), "pfborrowmatcherresult");
  }
  static std::uint32_t Finish(void* user) {
    ++Self(user).nbrFinished;
    return Answer(Self(user), "pffinished");
  }
};

inline void MatcherHost::Serve(ICtx& matcher) {
  const CbMatcherCallbacks callbacks = {
      &Functions::GiveResults, &Functions::Borrow,  &Functions::Advance, &Functions::Finish,
      {nullptr, nullptr},      &Functions::HasNext, &Functions::Next};
  matcher.QueryInterface<ICbMatcherCallbacks>()->SetCallbacks(callbacks, this, nullptr);
}

// The grammar, stored and loaded again as one with a matcher. Without `letters` the model says what
// they are.
inline Ref<CbMatcherContext> MakeMatcher(IArchivable& grammar, const Ref<AcMod>& model,
                                         std::vector<PhoneId> letters = {}) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  MemoryOutputStream out;
  BlockStreamWriter writer(out, memory);
  writer.SetStreamType(kCbMatcherCtxStream, 0x20000);
  grammar.Archive(writer);
  if (!letters.empty()) {
    letters.insert(letters.begin(), static_cast<PhoneId>(letters.size()));
    writer.WriteSection(0x3e074ead, 0x10000, std::as_bytes(std::span(letters)));
  }
  writer.Close();
  CtxFactory factory;
  AddCbMatcherContext(factory);
  const Ref<ICtx> loaded =
      factory.Create(BlockStreamReader(OpenMemoryReader(out.bytes(), memory), memory), model);
  return Ref<CbMatcherContext>(static_cast<CbMatcherContext*>(loaded.get()));
}

}  // namespace tessal::testing
