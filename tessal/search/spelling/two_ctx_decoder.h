// The second search of a word that was spelled: decides for each place where a letter may lie, on
// its own, which letter that is.
//
// Each place has a search of word pairs, which begins and ends with it. So many run at a time as
// places overlap. What the letters scored becomes costs, beside each other and beside silence.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "tessal/result/spelled_letters_result.h"
#include "tessal/search/decoder_base.h"
#include "tessal/search/spelling/two_ctx_context.h"
#include "tessal/search/wordpair/word_pair_decoder.h"

namespace tessal {

class TwoCtxDP final : public DecoderBase {
 public:
  // REQUIRES: a TwoCtxContext.
  explicit TwoCtxDP(const DecoderSetup& setup);

  // Also decides letters that last up to the end of the sound.
  void Finish() override;
  // Letters that aren't decided by then never are.
  void ReleaseSearchData() override { running_.clear(); }
  bool AcceptsBatches() const override { return true; }

  // Complete when the search is finished. The next one makes another.
  Ref<SpelledLettersResult> result() const noexcept { return result_; }

 private:
  // A place that is being searched.
  struct Running {
    std::size_t letter;
    LetterPlace place;
    std::unique_ptr<WordPairDP> search;
  };

  void OnStart() override;
  std::uint32_t Step(std::uint32_t frame) override;

  void BeginPlaces(std::uint32_t frame);
  void Decide(Running& running, std::uint32_t end);
  std::vector<SpelledLetter> FetchLetters(WordPairDP& search) const;

  const TwoCtxContext::Plan& plan_;
  DecoderSetup setup_;  // of the searches
  std::vector<Running> running_;
  std::vector<std::unique_ptr<WordPairDP>> idle_;
  Ref<SpelledLettersResult> result_;
};

// What each letter costs, by its score: of scores in ascending order, with that of silence in the
// same frames.
std::vector<std::uint32_t> LetterCosts(const std::vector<std::uint32_t>& scores,
                                       std::uint32_t silence);

class TwoCtxResultBuilder final : public IResultBuilder {
 public:
  // REQUIRES: a TwoCtxDP.
  Ref<IResult> Build(IDecoder& decoder, std::uint32_t, std::uint32_t) override {
    return dynamic_cast<TwoCtxDP&>(decoder).result();
  }
};

}  // namespace tessal
