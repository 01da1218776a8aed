// What it takes to find a misspelt name among 100,000, beside a look at each of them.
//
// A thousand names have a letter that is wrong, missing or doubled, every other one has two. Times
// are of one name; `rightFirst` tells how many of the thousand come out as the best one, alone or
// with equals.
#include <algorithm>
#include <array>
#include <cstdint>
#include <memory_resource>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "run_benchmarks.h"
#include "tessal/testing/fst_workloads.h"
#include "tessal/treectx/spelling/spell_tree_search.h"

namespace tessal {
namespace {

constexpr std::uint32_t kNotHeard = 3000;
constexpr std::size_t kMaxLength = 16;

const std::vector<std::string>& Names() {
  static const std::vector<std::string> names = fst::LexiconWords();
  return names;
}

struct Spelling {
  std::string right, said;
};

void Misspell(std::string& said, std::mt19937& random) {
  const std::size_t at = random() % said.size();
  const std::uint_fast32_t kind = random() % 3;
  if (kind == 0) {
    said[at] = static_cast<char>('a' + (said[at] - 'a' + 1 + random() % 25) % 26);
  } else if (kind == 1) {
    said.erase(at, 1);
  } else {
    said.insert(at, 1, said[at]);
  }
}

const std::vector<Spelling>& Spellings() {
  static const std::vector<Spelling> spellings = [] {
    std::mt19937 random(1);
    std::vector<Spelling> all;
    for (std::uint32_t i = 0; i < 1000; ++i) {
      const std::string& name = Names()[random() % Names().size()];
      std::string said = name;
      Misspell(said, random);
      if (i % 2 == 0) Misspell(said, random);
      all.push_back({name, said});
    }
    return all;
  }();
  return spellings;
}

// The same distances in the same band, to one name after the other. Returns the lowest, and those
// names that have it.
std::uint32_t FindNearest(std::string_view said, std::uint32_t penalty,
                          std::vector<std::string_view>& nearest) {
  std::uint32_t lowest = 0xFFFFFFFF;
  std::array<std::uint32_t, kMaxLength> row;
  for (const std::string& name : Names()) {
    for (std::size_t j = 0; j <= said.size(); ++j) {
      row[j] = static_cast<std::uint32_t>(j) * penalty;
    }
    for (std::size_t i = 0; i < name.size(); ++i) {
      const std::size_t further = i > 1 ? i - 1 : 0;
      const std::size_t first = further - (further + 1) / 4;
      std::uint32_t diagonal = first > 0 && first <= said.size() ? row[first - 1] : row[0];
      if (first == 0) row[0] += penalty;
      if (first > 0 && first <= said.size() + 1) row[first - 1] = 1'000'000;
      for (std::size_t j = std::max<std::size_t>(first, 1); j <= said.size(); ++j) {
        const std::uint32_t match = diagonal + (said[j - 1] == name[i] ? 0 : kNotHeard);
        diagonal = row[j];
        row[j] = std::min({match, row[j] + penalty, row[j - 1] + penalty});
      }
      if (first > said.size()) row[said.size()] = 1'000'000;
    }
    const std::uint32_t cost = row[said.size()];
    if (cost < lowest) nearest.clear();
    if (cost <= lowest) nearest.push_back(name);
    lowest = std::min(lowest, cost);
  }
  return lowest;
}

void EachName(benchmark::State& state) {
  SpellTreeSearch defaults;
  const std::uint32_t penalty = defaults.GetParam(kSpellDeletionPenalty);
  std::vector<std::string_view> nearest;
  std::size_t next = 0, nbrRight = 0;
  for (auto _ : state) {
    const Spelling& spelling = Spellings()[next++ % Spellings().size()];
    FindNearest(spelling.said, penalty, nearest);
    nbrRight += std::ranges::count(nearest, spelling.right) != 0;
  }
  state.counters["rightFirst"] =
      1000.0 * static_cast<double>(nbrRight) / static_cast<double>(state.iterations());
}

void Tree(benchmark::State& state) {
  static const Ref<SpellTree> tree = [] {
    const auto made = NewRef<SpellTree>(32u);
    made->AddStrings(std::vector<std::string_view>(Names().begin(), Names().end()), {});
    return made;
  }();
  SpellTreeSearch search;
  search.SetParam(kSpellSearchSize, static_cast<ParamValue>(state.range(0)));
  search.SetSpellTree(tree);
  std::size_t next = 0, nbrRight = 0;
  for (auto _ : state) {
    const Spelling& spelling = Spellings()[next++ % Spellings().size()];
    std::vector<SpellTreeSearch::Position> positions;
    for (const char& letter : spelling.said) positions.push_back({{0, {&letter, 1}}});
    search.Reset();
    search.AddLetterHypotheses(positions);
    const auto results = search.FetchResults(false, true, 20);
    nbrRight += std::ranges::any_of(results, [&](const SpellTreeSearchResult& result) {
      return result.score == results.front().score && *result.text == spelling.right;
    });
  }
  state.counters["rightFirst"] =
      1000.0 * static_cast<double>(nbrRight) / static_cast<double>(state.iterations());
}

// Each spelling once.
BENCHMARK(EachName)->Name("Spelling::EachName")->Iterations(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(Tree)
    ->Name("Spelling::Tree/size")
    ->Arg(1000)
    ->Arg(10000)
    ->Arg(0)
    ->Iterations(1000)
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tessal

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
