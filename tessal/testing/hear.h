// Hears sentences as a recogniser does it, in one pass or two, with scores from a table.
#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <ostream>
#include <string>
#include <string_view>

#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/decoder_setup.h"
#include "tessal/testing/matrix_scores.h"

namespace tessal::testing {

struct Heard {
  std::string text;
  std::uint32_t score = 0;
  friend bool operator==(const Heard&, const Heard&) = default;
  friend std::ostream& operator<<(std::ostream& out, const Heard& heard) {
    return out << heard.text << ' ' << heard.score;
  }
};

// As a recogniser does it.
inline Heard Hear(ICtx& context, MatrixScores& scores, bool hasTwoPasses) {
  DecoderSetup setup = SetupFor(Ref<ICtx>(&context), scores);
  SearchFactory factory;
  std::unique_ptr<IDecoder> search = factory.CreateDecoder(setup);
  Decode(*search, scores);
  if (hasTwoPasses) {
    setup.context = factory.CreateSecondPassBuilder(context.GetKind())->Build(*search, 5, kNoFrame);
    if (!setup.context) return {};
    setup.context->Config().UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
    search = factory.CreateDecoder(setup);
    Decode(*search, scores);
  }
  const Ref<IResult> result =
      factory.CreateResultBuilder(search->BorrowContext()->GetKind(), ResultType::NBest)
          ->Build(*search, 1, kNoFrame);
  NBestResult& nBest = *result->As<NBestResult>();
  if (nBest.GetNbrHypotheses() == 0) return {};
  nBest.TransformHypotheses(*factory.CreateHypInfo(context));
  return {nBest.FetchHypothesisText(0).value_or("?"), nBest.BorrowHypothesis(0).score};
}

constexpr Score kGood = 20;
constexpr Score kBad = 150;

// A phrase with or without pauses between its words: "#ab#c#" or "#ab c#". Each unit is that of the
// phone beside its neighbours, and is heard for three frames. The other units of the phone score
// `elsewhere`.
inline MatrixScores::Matrix Say(const AcMod& model, std::string_view text, Score elsewhere = kBad) {
  const PhoneticTree& tree = model.BorrowPhoneticTree();
  const auto phoneOf = [&](char letter) {
    return letter == '#' ? tree.pausePhone : static_cast<PhoneId>(letter - 'a' + 1);
  };
  std::string phones;
  for (const char letter : text) phones += letter == ' ' ? "" : std::string(1, letter);
  const auto unitOf = [&](PhoneId phone, PhoneId before, PhoneId behind) {
    std::pmr::vector<UnitId> units;
    tree.MapPhonesToUnitsInContext({&phone, 1}, before, behind, 0, units, nullptr);
    return units.at(0);
  };
  MatrixScores::Matrix matrix;
  for (std::size_t i = 0; i < phones.size(); ++i) {
    const PhoneId phone = phoneOf(phones[i]);
    std::vector<Score> row(model.GetHeader().NbrStates(), kBad);
    for (PhoneId before = 0; before <= tree.pausePhone; ++before) {
      for (PhoneId behind = 0; behind <= tree.pausePhone; ++behind) {
        row[unitOf(phone, before, behind)] = elsewhere;
      }
    }
    row[unitOf(phone, i == 0 ? 0 : phoneOf(phones[i - 1]),
               i + 1 == phones.size() ? 0 : phoneOf(phones[i + 1]))] = kGood;
    matrix.insert(matrix.end(), 3, row);
  }
  return matrix;
}

}  // namespace tessal::testing
