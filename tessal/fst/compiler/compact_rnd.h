// The whole network of a grammar at once, for contexts that store it.
#pragma once

#include "tessal/fst/flat.h"
#include "tessal/fst/grammar_services.h"

namespace tessal::fst {

// Makes the network that FSTCompiler makes on demand. States of the source keep their ids; the
// others are numbered from above them. Without `tagArcs`, tagged states get no arc to themselves.
Ref<FSTFlat> FSTCompactRnd_CreateFromFST(Ref<FST> source, Ref<const Transcriptions> transcriptions,
                                         Weight wordPenalty, bool tagArcs = true);

}  // namespace tessal::fst
