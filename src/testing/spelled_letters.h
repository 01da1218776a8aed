// Grammars of letters for tests, and the sound of somebody who spells.
#pragma once

#include <cstdint>
#include <map>
#include <memory_resource>
#include <string>
#include <vector>

#include "search/all_contexts.h"
#include "search/spelling/wrapped_lex_tree_context.h"
#include "testing/lex_tree_builder.h"
#include "testing/matrix_scores.h"

namespace tessal::testing {

// The phrases of a grammar may follow each other: those are the letters.
inline std::vector<std::byte> WrapLexTree(LexTreeContext& letters) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource(), kWrappedLexTreeCtxStream, 0x20000);
  const Dependency model = letters.BorrowAcMod()->GetDependencyInfo();
  writer.WriteDependencies({&model, 1});
  letters.ArchiveAsDependency(writer);
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

inline Ref<WrappedLexTreeContext> LoadWrappedLexTree(std::vector<std::byte> stored,
                                                     const Ref<AcMod>& model) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const BlockStreamReader stream(OpenMemoryReader(stored, memory), memory);
  const Ref<ICtx> context = MakeCtxFactory().Create(stream, model);
  return Ref<WrappedLexTreeContext>(context->QueryInterface<WrappedLexTreeContext>());
}

// What is heard for some frames: how well each phone fits, said on its own. "." is a pause. All
// others score 150.
struct Sound {
  std::uint32_t nbrFrames;
  std::map<char, Score> scores;
};
inline MatrixScores::Matrix ToScores(const AcMod& model, const std::vector<Sound>& sounds) {
  const PhoneticTree& tree = model.BorrowPhoneticTree();
  MatrixScores::Matrix matrix;
  for (const Sound& sound : sounds) {
    std::vector<Score> row(model.GetHeader().NbrStates(), Score{150});
    for (const auto& [letter, score] : sound.scores) {
      const PhoneId phone =
          letter == '.' ? tree.pausePhone : static_cast<PhoneId>(letter - 'a' + 1);
      std::pmr::vector<UnitId> units;
      tree.MapPhonesToUnitsInContext({&phone, 1}, tree.anyPhone, tree.anyPhone,
                                     kStartsWord | kEndsWord, units, nullptr);
      for (const UnitId unit : units) row[unit] = score;
      if (letter == '.') row[model.GetHeader().silenceState] = score;
    }
    matrix.insert(matrix.end(), sound.nbrFrames, row);
  }
  return matrix;
}

}  // namespace tessal::testing
