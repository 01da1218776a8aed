// Loading acoustic models of 50 MB from a file, beside reading the same file into new memory and
// summing it up.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <filesystem>
#include <map>
#include <memory>
#include <numeric>
#include <stdexcept>

#include "file_callbacks.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/distance/model/ac_mod.h"

namespace tessal {
namespace {

// Each benchmark asks FileOf for the file of one model type, which is written on the first request
// and shared by later ones, outside the timed loop. LoadModel hands the open file to
// AcMod::FromStream in each iteration, while ReadAndSum only reads the bytes and adds them up, as
// a yardstick. Both release what they made within the iteration, so freeing memory counts too. The
// files last until the static map is destroyed at the end of the process.
constexpr std::size_t kFileSize = 50'000'000;
constexpr std::uint32_t kFeatureDim = 39;
constexpr std::uint32_t kComponents = 128;

// A temporary file with a model of one type.
class ModelFile {
 public:
  explicit ModelFile(std::uint16_t type)
      : path_(std::filesystem::temp_directory_path() /
              ("tessal_load_bench_" + std::to_string(type))) {
    const std::vector<std::byte> bytes = type == 2 ? Network() : Mixtures(type);
    // Closed, and with that flushed, at the end of the constructor, so that Open finds the file
    // complete.
    const File file(path_.string().c_str(), "wb");
    if (std::fwrite(bytes.data(), 1, bytes.size(), file.get()) != bytes.size()) {
      throw std::runtime_error("Can't write a temporary file");
    }
  }
  // A copy would remove the file on its destruction while the other object still names it.
  ModelFile(const ModelFile&) = delete;
  ModelFile& operator=(const ModelFile&) = delete;
  ~ModelFile() { std::filesystem::remove(path_); }

  std::FILE* Open() const { return std::fopen(path_.string().c_str(), "rb"); }
  std::size_t size() const { return std::filesystem::file_size(path_); }

 private:
  struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  struct File : std::unique_ptr<std::FILE, Close> {
    File(const char* path, const char* mode) : unique_ptr(std::fopen(path, mode)) {}
  };

  static std::vector<std::byte> Mixtures(std::uint16_t type) {
    // Type 1 counts two bytes for each value: 9984 bytes a state give 5008 states, 4992 bytes give
    // 10016, and both come to 49,999,872 bytes.
    const std::size_t bytesPerState = kComponents * kFeatureDim * (type == 1 ? 2 : 1);
    const auto states = static_cast<std::uint32_t>(kFileSize / bytesPerState);
    const authoring::RandomMixtures mixtures(1, states, kComponents, kFeatureDim);
    authoring::ModelSpec model;
    model.type = type;
    mixtures.FillIn(model);
    return authoring::BuildModel(model);
  }

  static std::vector<std::byte> Network() {
    constexpr std::uint32_t kInputs = 400, kOutputs = 4000;
    // Halved because a weight has two bytes: 25,000,000 / 4400 gives 5681 hidden units.
    const std::uint32_t hidden = kFileSize / 2 / (kInputs + kOutputs);
    // Sized for the larger layer; the smaller one borrows its beginning. The layers are given as
    // spans, so the vectors must live until BuildModel returns.
    const std::vector<std::int16_t> weights(std::size_t{hidden} * kOutputs, 77);
    const std::vector<std::int32_t> biases(std::max(hidden, kOutputs), 5);
    const std::span allWeights(weights);
    authoring::ModelSpec model;
    model.type = 2;
    model.featureDim = kInputs;
    model.nbrDirectStates = kOutputs;
    model.networkInfo = NNInfo{};
    model.networkLayers = {
        {kInputs, hidden, NNActivation::Relu, 8, allWeights.first(std::size_t{hidden} * kInputs),
         std::span(biases).first(hidden)},
        {hidden, kOutputs, NNActivation::Linear, 8, allWeights, std::span(biases).first(kOutputs)}};
    return authoring::BuildModel(model);
  }

  std::filesystem::path path_;
};

const ModelFile& FileOf(std::uint16_t type) {
  static std::map<std::uint16_t, ModelFile> files;
  // Builds the ModelFile inside the map, as it can't be copied, and builds nothing if the type is
  // there already.
  return files.try_emplace(type, type).first->second;
}

void LoadModel(benchmark::State& state) {
  const ModelFile& file = FileOf(static_cast<std::uint16_t>(state.range(0)));
  for (auto _ : state) {
    const Ref<AcMod> model =
        AcMod::FromStream(kFileCallbacks, file.Open(), std::pmr::new_delete_resource());
    benchmark::DoNotOptimize(model->GetHeader().nbrDirectStates);
  }
}

void ReadAndSum(benchmark::State& state) {
  const ModelFile& file = FileOf(static_cast<std::uint16_t>(state.range(0)));
  const std::size_t words = file.size() / sizeof(std::uint64_t);
  for (auto _ : state) {
    // Left uninitialised, so that no time goes into zeroing what fread fills anyway.
    const auto memory = std::make_unique_for_overwrite<std::uint64_t[]>(words);
    std::FILE* const open = file.Open();
    if (std::fread(memory.get(), sizeof(std::uint64_t), words, open) != words) {
      state.SkipWithError("Can't read the file");
    }
    std::fclose(open);
    benchmark::DoNotOptimize(std::accumulate(memory.get(), memory.get() + words, std::uint64_t{0}));
  }
}

void Types(benchmark::internal::Benchmark* benchmark) {
  // Wall time, so that waiting for the file counts too.
  benchmark->ArgName("type")->Unit(benchmark::kMillisecond)->UseRealTime();
}
BENCHMARK(LoadModel)->Apply(Types)->Arg(0);
BENCHMARK(ReadAndSum)->Apply(Types)->Arg(0);
BENCHMARK(LoadModel)->Apply(Types)->Arg(1);
BENCHMARK(ReadAndSum)->Apply(Types)->Arg(1);
BENCHMARK(LoadModel)->Apply(Types)->Arg(2);
BENCHMARK(ReadAndSum)->Apply(Types)->Arg(2);

}  // namespace
}  // namespace tessal

BENCHMARK_MAIN();
