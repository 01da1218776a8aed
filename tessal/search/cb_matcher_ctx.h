// What searches ask of a grammar whose words a host chooses when it knows what may have been said.
#pragma once

#include <cstdint>
#include <span>

#include "tessal/context/ctx.h"
#include "tessal/distance/phones/transcription.h"
#include "tessal/fst/fst.h"

namespace tessal {

class IResult;       // result/result.h
class NBestResult;   // result/n_best_result.h
struct LatticePath;  // search/fst/lattice_paths.h

// The part of a sentence for which the host is to say what it may have been.
struct MatchGroup {
  std::uint32_t number = 0;  // among those for which somebody is asked after a first search
  std::uint32_t path = 0;    // the sentence: a hypothesis of the result
  // Its items in this part. In a slot, the first one names that.
  std::uint32_t firstItem = 0;
  std::uint32_t nbrItems = 0;
};

struct MatchRequest {
  NBestResult& result;      // of the first search
  IResult* letters;         // that were found in the whole utterance; null: none were sought
  const LatticePath& path;  // the sentence
  const MatchGroup& group;
  HMMDict& dictionary;  // gets the units of what the host says
  // The dictionary's entries for those of the matcher's own.
  std::span<const fst::Label> units;
};

class ICbMatcherCtx {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_CBMATCHER;
  virtual ~ICbMatcherCtx() = default;

  // Asks the host, and makes a network of its answer. Its input labels are entries of the
  // dictionary in the request, its words are those of this context, good until ResetWords(). Null:
  // the host gave no answer. CallbackError with the name of the host's function that failed.
  virtual Ref<fst::FST> BuildFst(const MatchRequest& request) = 0;
  // Forgets the words of former answers.
  virtual void ResetWords() = 0;

  // The phones that stand for letters, each with one of its own. Without the pause. Good as long as
  // the context.
  virtual std::span<const PhoneId> BorrowUnitList() const = 0;
};

}  // namespace tessal
