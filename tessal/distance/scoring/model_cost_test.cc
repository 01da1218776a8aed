// Model files that say little and demand much. Each is refused as a damaged file is, or costs no
// more memory than a small multiple of its size, up to its first scored frame.
#include <gtest/gtest.h>

#include <functional>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/model/ac_mod_sections.h"
#include "tessal/distance/scoring/dist_calc_factory.h"
#include "tessal/platform/bytes.h"
#include "tessal/testing/allocation_counter.h"

namespace tessal {
namespace {

namespace id = ac_mod_sections;
using authoring::ModelSpec;

constexpr std::size_t kMegabyte = std::size_t{1} << 20;

// The tables of a model, as large as a case wants them.
struct Tables {
  ModelSpec spec;
  std::vector<std::uint8_t> counts, means, weights, codes;
  std::vector<std::uint32_t> offsets;

  // States with `components` components each, which all share the same means.
  void ShareMeans(std::uint32_t states, std::uint32_t components, std::uint32_t dims,
                  std::uint32_t sets = 1) {
    // A count is kept in one byte, so `components` may be 255 at most.
    counts.assign(std::size_t{states} * sets, static_cast<std::uint8_t>(components));
    // The means don't grow with `states`. For 30000 states of 255 components in 100 dimensions
    // they take 25,500 bytes, while a copy for each state would take 765,000,000.
    means.assign(std::size_t{components} * sets * dims, 100);
    weights.assign(std::size_t{components} * sets, 1);
    offsets.assign(states, 0);
    spec.featureDim = dims;
    spec.nbrDirectStates = states;
    spec.componentCounts = counts;
    spec.means = means;
    spec.weights = weights;
    spec.meanOffsets = spec.componentOffsets = offsets;
    // The type has to be set before this call, or the codes are left out.
    if (spec.type == 1) {
      codes.assign(means.size(), 30);
      spec.varianceCodes = codes;
    }
  }
};

// Loads the model and scores all states in one frame. False when it is refused.
bool ScoreOneFrame(const std::vector<std::byte>& file, testing::CountingResource& memory) {
  // Other exceptions, such as std::bad_alloc, are not caught here and fail the test: a model that
  // demands too much has to be refused as damaged.
  try {
    const Ref<AcMod> model = AcMod::FromReader(OpenMemoryReader(file, &memory), &memory);
    const Owned<DistCalc> calculator =
        DistCalcFactory_Create(model, kTypeOfHeader, nullptr, &memory);
    const std::vector<std::uint8_t> features(model->GetHeader().featureDim + 1);
    // All places of the batch point to the same zeros, so that one vector serves whatever batch
    // size the model has. Neither vector is counted in `memory`.
    const std::vector<const std::uint8_t*> vectors(calculator->GetBatchSize(), features.data());
    calculator->SetFrameFeatures({.vectors = vectors});
    return true;
  } catch (const DataError& error) {
    EXPECT_STREQ(error.what(), "Invalid language file");
    return false;
  }
}

TEST(ModelCostTest, SmallFilesCostLittle) {
  const struct {
    const char* what;
    bool refused;
    std::function<void(Tables&)> make;
  } kCases[] = {
      {"rewrite rules that feed each other", true,
       [](Tables& t) {
         // Each doubles the text, then they rewrite it again and again.
         t.spec.rules.push_back({"#", "AA"});
         // Applied in turn, the first rule makes 2 A of one #, and these twelve double that to 2 *
         // 4096 = 8192 M.
         for (char c = 'A'; c < 'M'; c++) {
           t.spec.rules.push_back({std::string(1, c), std::string(2, static_cast<char>(c + 1))});
         }
         // These 4000 rules keep the length, but each one has all 8192 letters to replace: over 32
         // million replacements for one #.
         for (int i = 0; i < 2000; i++) {
           t.spec.rules.push_back({"M", "N"});
           t.spec.rules.push_back({"N", "M"});
         }
       }},
      {"a tree that is one long chain", true,
       [](Tables& t) {
         // The tables are static because BuildModel() reads the spec after this function has
         // returned.
         static const std::vector<std::uint8_t> trees = {1}, answers = {0, 0};
         static const std::vector<std::uint32_t> roots = {0};
         static std::vector<PhoneticTreeNode> nodes(9000, {0, 0, 0, 1, 1});
         nodes.back() = {-128, 0, 0, 1, 0};
         t.spec.tree.emplace();
         t.spec.tree->nbrPhones = t.spec.tree->nbrQuestions = 1;
         t.spec.tree->nbrRootsPerPhone = 1;
         t.spec.tree->anyPhone = 1;
         t.spec.tree->treesPerPhone = trees;
         t.spec.tree->answers = answers;
         t.spec.tree->roots = roots;
         t.spec.tree->nodes = nodes;
       }},
      {"phones with very many units", true,
       [](Tables& t) {
         static const std::vector<std::uint8_t> trees(100, 1), answers = {0, 0};
         static const std::vector<std::uint32_t> roots(100, 0);
         // All 100 phones share this leaf, so a single node stands for 100 * 65535 = 6,553,500
         // units.
         static const PhoneticTreeNode leaf[] = {{-128, 0, 0, 0xFFFF, 0}};
         t.spec.modeWord = 6;
         t.spec.tree.emplace();
         t.spec.tree->nbrPhones = 100;
         t.spec.tree->nbrQuestions = t.spec.tree->nbrRootsPerPhone = 1;
         t.spec.tree->anyPhone = 1;
         t.spec.tree->treesPerPhone = trees;
         t.spec.tree->answers = answers;
         t.spec.tree->roots = roots;
         t.spec.tree->nodes = leaf;
         for (std::uint16_t phone = 0; phone < 100; phone++) t.spec.wordPhones.push_back(phone);
       }},
      {"parameter sets without dimensions", true,
       [](Tables& t) {
         t.ShareMeans(30000, 255, 16, 20);
         // Set 0 takes all 16 dimensions. The other 19 begin where the dimensions end and are
         // empty, yet each still has 30000 * 255 components.
         t.spec.paramSets.assign(20, {.dimStart = 16});
         t.spec.paramSets[0].dimStart = 0;
       }},
      {"more parameter sets than states could use", true,
       [](Tables& t) { t.spec.paramSets.assign(255, {}); }},
      {"means shared by very many states", true, [](Tables& t) { t.ShareMeans(30000, 255, 100); }},
      {"very many groups", true, [](Tables& t) { t.spec.groups.assign(30000, {1}); }},
      {"as many groups as there may be", false, [](Tables& t) { t.spec.groups.assign(4096, {1}); }},
      {"many tiny states", false,
       [](Tables& t) {
         // Set first, since ShareMeans() looks at it. The means take 500 bytes; written out for
         // each state they would be 6,000,000 values.
         t.spec.type = 1;
         t.ShareMeans(12000, 2, 250);
       }},
      {"transform sets for very many dimensions", false,
       [](Tables& t) {
         t.ShareMeans(1, 1, 65535);
         t.spec.nbrTransformSets = 4;
       }},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Tables tables;
    // A small model to start from. A case changes parts of it, or calls ShareMeans() again, which
    // replaces the tables.
    tables.ShareMeans(4, 4, 24);
    c.make(tables);
    const std::vector<std::byte> file = authoring::BuildModel(tables.spec);
    testing::CountingResource memory;
    EXPECT_EQ(ScoreOneFrame(file, memory), !c.refused);
    // The limit holds for refused files too: a refusal must come before the large allocation, not
    // after it. The peak also shows memory that has been released since.
    EXPECT_LT(memory.peakBytes(), 48 * kMegabyte + 10 * file.size());
  }
}

}  // namespace
}  // namespace tessal
