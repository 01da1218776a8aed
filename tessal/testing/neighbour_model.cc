#include "tessal/testing/neighbour_model.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include "tessal/authoring/model_builder.h"

namespace tessal::testing {
namespace {

constexpr std::uint16_t kNbrBits = 2;  // of the number of a neighbour, that is asked for
constexpr std::uint16_t kNbrQuestions = kNbrBits + 2;
constexpr UnitId kPause = 1;  // the states behind the one group state
constexpr UnitId kAnySpeech = 2;

class TreeWriter {
 public:
  std::vector<PhoneticTreeNode> nodes;

  void AddLeaf(UnitId unit) { nodes.push_back({-128, 0, unit, 1, 0}); }

  // Asks for the bits of the phone before, then for those of the phone behind.
  void AddQuestions(std::uint16_t question = 0) {
    if (question == 2 * kNbrBits) {
      AddLeaf(nextUnit_++);
      return;
    }
    const std::size_t at = nodes.size();
    const std::int8_t position = question < kNbrBits ? -1 : 1;
    nodes.push_back({position, 0, static_cast<std::uint16_t>(question % kNbrBits), 1, 0});
    AddQuestions(question + 1);
    nodes[at].yes = static_cast<std::uint16_t>(nodes.size() - at);
    AddQuestions(question + 1);
  }

 private:
  UnitId nextUnit_ = kAnySpeech + 1;
};

}  // namespace

Ref<AcMod> LoadNeighbourModel(std::string_view letters, std::uint16_t wordPenalty,
                              std::uint16_t scoreShift) {
  authoring::ModelSpec spec;
  spec.wordPenalty = spec.secondWordPenalty = wordPenalty;
  spec.scoreShift = scoreShift;
  spec.phones = {"."};
  for (const char letter : letters) spec.phones.emplace_back(1, letter);
  spec.phones.emplace_back("#");
  spec.AddWakeUpSymbols();
  const auto nbrPhones = static_cast<std::uint16_t>(spec.phones.size());

  TreeWriter trees;
  std::vector<std::uint32_t> roots;
  for (const std::string& phone : spec.phones) {
    roots.push_back(static_cast<std::uint32_t>(trees.nodes.size()));
    if (phone == "." || phone == "#") {
      trees.AddLeaf(kPause);
    } else if (phone == "...") {
      trees.AddLeaf(kAnySpeech);
    } else {
      trees.AddQuestions();
    }
  }
  std::vector<std::uint8_t> answers;
  for (std::uint16_t phone = 0; phone <= nbrPhones; ++phone) {
    for (std::uint16_t bit = 0; bit < kNbrBits; ++bit) answers.push_back(phone >> bit & 1);
    answers.insert(answers.end(), 2, 0);
  }
  const std::vector<std::uint8_t> treesPerPhone(nbrPhones, 1);
  PhoneticTree& tree = spec.tree.emplace();
  tree.nbrPhones = tree.pausePhone = static_cast<std::uint16_t>(letters.size() + 1);
  tree.nbrQuestions = kNbrQuestions;
  tree.nbrRootsPerPhone = 1;
  tree.anyPhone = nbrPhones;
  tree.treesPerPhone = treesPerPhone;
  tree.answers = answers;
  tree.roots = roots;
  tree.nodes = trees.nodes;

  const auto nbrUnits = static_cast<std::uint32_t>(2 + (letters.size() << 2 * kNbrBits));
  const authoring::RandomMixtures mixtures(1, nbrUnits, 1, spec.featureDim);
  mixtures.FillIn(spec);
  return authoring::LoadModel(spec);
}

void FillUp(HMMDict& dictionary, std::size_t nbrLeft) {
  for (std::uint32_t i = 0; dictionary.size() + nbrLeft < HMMDict::kMaxEntries; ++i) {
    std::vector<UnitId> units(16);  // a unit for each bit of the number
    for (std::uint32_t bit = 0; bit != units.size(); ++bit) units[bit] = 1 + (i >> bit & 1);
    dictionary.AddUnitSequence(units);
  }
}

}  // namespace tessal::testing
