// Recognises recordings.
//
//     recognise MODEL GRAMMAR RECORDING.wav ...   prints the result of each, and its words in time
//     recognise MODEL GRAMMAR RECORDINGS          counts how many words of a list are right
//
// MODEL and MODEL.fx come from train_model, GRAMMAR from make_grammar. Each recording has a speaker
// who was never heard before. Times in results count from the quiet that is put before a recording
// (recordings.h).
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <exception>
#include <stdexcept>

#include "distance/model/ctx_stream_info.h"
#include "examples/recordings.h"
#include "fst/stored_reader.h"
#include "recognizer/singlethread/single_thread_rec.h"
#include "result/n_best_result.h"
#include "search/all_contexts.h"
#include "search/search_factory.h"
#include "testing/word_errors.h"

namespace {

using tessal::NBestItem;
using tessal::NBestResult;
using tessal::Ref;

Ref<tessal::RandomReader> Open(const std::string& path) {
  return tessal::fst::MakeBufferReader(ReadFile(path));
}

// Time that this thread has used, in seconds.
double CpuSeconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

class Engine {
 public:
  Engine(const std::string& modelPath, const std::string& grammarPath)
      : model_(Open(modelPath)), tables_(Open(modelPath + ".fx")), grammar_(Open(grammarPath)) {}

  struct Heard {
    std::vector<Ref<NBestResult>> results;
    double seconds = 0;     // of audio
    double cpuSeconds = 0;  // that it took
  };

  Heard Recognise(const std::string& path) {
    tessal::MemoryResource* const memory = std::pmr::new_delete_resource();
    const Ref<tessal::AcMod> model = tessal::AcMod::FromReader(model_, memory);
    const std::uint32_t hz = model->BorrowFeatureInfo().samplingFrequency;
    const std::vector<std::int16_t> samples = AddQuiet(hz, ConvertTo(hz, ReadRecording(path)));
    Host host(samples);
    tessal::SingleThreadRec recognizer(host.MakeSetup(searches_, tables_));
    host.recognizer = &recognizer;
    const Ref<tessal::ICtx> grammar =
        tessal::MakeCtxFactory().Create(tessal::BlockStreamReader(grammar_, memory), model);
    grammar->Config().SetParam(tessal::ZR_CTX_PARAM_MAXNBEST, 1);
    recognizer.AddCtx(grammar);
    recognizer.SetParam(tessal::kFxEndpointing, 1);
    tessal::AudioType type;
    type.SetPCM16(hz, model->BorrowFeatureInfo().frameShiftMs);
    recognizer.SetAudioType(type);

    Heard heard;
    const double begin = CpuSeconds();
    recognizer.ProcessAudio(kAudio, &host);
    heard.cpuSeconds = CpuSeconds() - begin;
    heard.seconds = static_cast<double>(samples.size()) / hz - 2 * kQuietMs / 1000.0;
    heard.results = std::move(host.results);
    return heard;
  }

 private:
  // Gives the engine a recording, a little at a time, and takes the results.
  struct Host {
    explicit Host(std::span<const std::int16_t> samples) : audio(std::as_bytes(samples)) {}

    std::span<const std::byte> audio;
    tessal::SingleThreadRec* recognizer = nullptr;
    std::vector<Ref<NBestResult>> results;

    tessal::SingleThreadRec::Setup MakeSetup(tessal::SearchFactory& searches,
                                             const Ref<tessal::RandomReader>& tables) {
      tessal::SingleThreadRec::Setup setup;
      setup.services = &searches;
      setup.tables = tables;
      setup.user = this;
      setup.events.pfevent = [](void* user, std::uint32_t bits, std::uint32_t) -> std::uint32_t {
        Host& host = *static_cast<Host*>(user);
        if ((bits & tessal::kEventResultReady) != 0) {
          const Ref<tessal::IResult> result = host.recognizer->FetchResult();
          host.results.emplace_back(result->As<NBestResult>());
        }
        return 0;
      };
      setup.events.pfadvance = [](void*, std::uint32_t*) -> std::uint32_t { return 0; };
      return setup;
    }
  };

  static constexpr tessal::SingleThreadRecAudioCallbacks kAudio = {
      .pfstart = [](void*) -> std::uint32_t { return 0; },
      .pfstop = [](void*) -> std::uint32_t { return 0; },
      .pfhasdata = [](void*, std::uint32_t* hasData) -> std::uint32_t {
        *hasData = 1;
        return 0;
      },
      .pffetchdata = [](void* user, const void** block, std::uint64_t* size) -> std::uint32_t {
        std::span<const std::byte>& audio = static_cast<Host*>(user)->audio;
        const std::size_t count = std::min<std::size_t>(audio.size(), 1600);
        *block = count != 0 ? audio.data() : nullptr;
        *size = count;
        audio = audio.subspan(count);
        return 0;
      },
      .pfreturndata = [](void*, const void*) -> std::uint32_t { return 0; },
  };

  const Ref<tessal::RandomReader> model_, tables_, grammar_;
  tessal::SearchFactory searches_;
};

std::vector<NBestItem> WordsOf(const Engine::Heard& heard) {
  std::vector<NBestItem> words;
  for (const Ref<NBestResult>& result : heard.results) {
    if (result->GetNbrHypotheses() == 0) continue;
    for (const NBestItem& item : result->BorrowHypothesis(0).items) {
      if (item.kind == tessal::ItemKind::Word && item.text) words.push_back(item);
    }
  }
  return words;
}

// Words stand where they were said; below them, how sure the engine is, in percent.
void PrintTimeLine(const std::vector<NBestItem>& words, double seconds) {
  constexpr double kColumnsPerSecond = 20;
  std::string texts, confidences;
  std::string line(static_cast<std::size_t>(seconds * kColumnsPerSecond) + 1, '.');
  for (std::size_t i = 0; i < line.size(); i += static_cast<std::size_t>(kColumnsPerSecond)) {
    line[i] = '|';
  }
  for (const NBestItem& word : words) {
    const std::uint32_t beginMs = std::max(word.beginTimeMs, kQuietMs) - kQuietMs;
    auto at = static_cast<std::size_t>(beginMs * kColumnsPerSecond / 1000);
    if (!texts.empty()) at = std::max({at, texts.size() + 1, confidences.size() + 1});
    texts.resize(at, ' ');
    confidences.resize(at, ' ');
    texts += *word.text;
    confidences += std::to_string(word.conf / 100);
  }
  std::printf("%s  a second each\n%s\n%s\n\n", line.c_str(), texts.c_str(), confidences.c_str());
}

void Show(Engine& engine, const std::string& path) {
  const Engine::Heard heard = engine.Recognise(path);
  for (const Ref<NBestResult>& result : heard.results) {
    std::printf("%s\n", result->BorrowJSONString().c_str());
  }
  const std::vector<NBestItem> words = WordsOf(heard);
  if (words.empty()) std::printf("%s: no speech found\n", path.c_str());
  PrintTimeLine(words, heard.seconds);
}

void CountRightWords(Engine& engine, const std::string& listPath) {
  std::size_t nbrRecordings = 0, nbrWords = 0, nbrErrors = 0;
  double seconds = 0, cpuSeconds = 0;
  for (const Transcript& transcript : ReadTranscripts(listPath)) {
    const Engine::Heard heard = engine.Recognise(transcript.path);
    std::vector<std::string> words;
    for (const NBestItem& word : WordsOf(heard)) words.push_back(*word.text);
    const std::size_t errors = tessal::testing::CountWordErrors(transcript.words, words);
    if (errors != 0) {
      std::printf("%s: said", transcript.path.c_str());
      for (const std::string& word : transcript.words) std::printf(" %s", word.c_str());
      std::printf(", heard");
      for (const std::string& word : words) std::printf(" %s", word.c_str());
      std::printf("\n");
    }
    ++nbrRecordings;
    nbrWords += transcript.words.size();
    nbrErrors += errors;
    seconds += heard.seconds;
    cpuSeconds += heard.cpuSeconds;
  }
  std::printf("%zu recordings, %zu words, %zu errors: %.2f %% right\n", nbrRecordings, nbrWords,
              nbrErrors,
              100 - 100.0 * static_cast<double>(nbrErrors) / static_cast<double>(nbrWords));
  std::printf("%.4f seconds of one core for each second of audio\n", cpuSeconds / seconds);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 4) {
    std::fprintf(stderr, "usage: recognise MODEL GRAMMAR RECORDING.wav ... | RECORDINGS\n");
    return 1;
  }
  bool isAllRight = true;
  const auto explain = [&isAllRight](const std::exception& error) {
    std::fprintf(stderr, "recognise: %s\n", error.what());
    isAllRight = false;
  };
  try {
    Engine engine(argv[1], argv[2]);
    for (int i = 3; i < argc; ++i) {
      const std::string path = argv[i];
      try {
        path.ends_with(".wav") ? Show(engine, path) : CountRightWords(engine, path);
      } catch (const std::exception& error) {
        explain(error);  // and goes on with the next one
      }
    }
  } catch (const std::exception& error) {
    explain(error);
  }
  return isAllRight ? 0 : 1;
}
