// Tells whether a word that a user has taught would be taken for another one.
#pragma once

#include <cstdint>

#include "tessal/context/ctx.h"
#include "tessal/result/n_best_result.h"
#include "tessal/result/user_word_result.h"

namespace tessal {

// What `context` hears in the sound of the word. The score of each hypothesis tells how easily the
// word is taken for it: from 0, not at all, to 100, always. Without hypotheses when nothing is
// heard, or not even the word itself.
//
// Two recognitions take place. The settings of the context and what the model has learnt of the
// speaker are the same afterwards, also after a failure. ArgError ("iCtx") for a context with
// another model; StateError while somebody searches with the model; else what a recogniser throws
// that can't take the context.
Ref<NBestResult> FetchConfusionResult(const UserWordResult& word, const Ref<ICtx>& context);

// From 0 to 100, by how much worse than the word itself something fits.
std::uint32_t ToConfusion(std::int64_t difference) noexcept;

}  // namespace tessal
