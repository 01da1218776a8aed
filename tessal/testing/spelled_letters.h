// The sound of somebody who spells.
#pragma once

#include <cstdint>
#include <map>
#include <memory_resource>
#include <string>
#include <vector>

#include "tessal/distance/model/ac_mod.h"
#include "tessal/testing/matrix_scores.h"

namespace tessal::testing {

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
