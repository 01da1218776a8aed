// Listens for commands, and prints each that it hears: "anna", or "anna?" where a device should ask
// again. It says nothing about talk.
//
//     arecord -f S16_LE -r 16000 | listen MODEL WORDS ...
//
// It tells first which rate the model wants: some want 8000. MODEL and MODEL.fx come from
// train_model, WORDS has the commands: a word a line, and its phones. Each such file is a grammar of
// its own, as hosts have one for the names of people and one for songs.
//
// A recording that begins with speech needs some silence first, as adelay puts there:
//
//     ffmpeg -i some.wav -af adelay=200 -ac 1 -ar 16000 -f s16le - | listen MODEL WORDS ...
#include <poll.h>

#include <cctype>
#include <cstdio>
#include <exception>
#include <fstream>
#include <iterator>
#include <map>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "tessal/context/list/list_context.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/recognizer/singlethread/single_thread_rec.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/search_factory.h"

namespace {

// How sure the engine must be: below the first it was talk, below the second ask again (HOSTS.md).
constexpr std::uint32_t kTalkConf = 3500, kSureConf = 4600;

using tessal::Ref;
Ref<tessal::RandomReader> Open(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) throw std::runtime_error("can't read " + path);
  std::ostringstream bytes;
  bytes << file.rdbuf();
  const auto view = std::as_bytes(std::span(bytes.view()));
  const auto reader = tessal::fst::MakeBufferReader({view.begin(), view.end()});
  try {
    tessal::BlockStreamReader(reader, std::pmr::new_delete_resource());
  } catch (const tessal::Error& error) {
    throw std::runtime_error(path + ": " + error.what());
  }
  return reader;
}

// What the engine asks of us, and what it tells.
struct Host {
  std::int16_t block[160];  // 20 ms at most: what is left of it when an utterance ends is lost
  bool isOver = false;
  tessal::SingleThreadRec* recognizer = nullptr;
  std::vector<Ref<tessal::IResult>> results;  // of one utterance, from all grammars

  static std::uint32_t OnEvent(void* user, std::uint32_t bits, std::uint32_t) {
    Host& host = *static_cast<Host*>(user);
    if ((bits & tessal::kEventResultReady) != 0) {
      host.results.push_back(host.recognizer->FetchResult());
    }
    return 0;
  }
};

constexpr tessal::SingleThreadRecAudioCallbacks kAudio = {
    .pfstart = [](void*) -> std::uint32_t { return 0; },
    .pfstop = [](void*) -> std::uint32_t { return 0; },
    .pfhasdata = [](void*, std::uint32_t* hasData) -> std::uint32_t {
      pollfd input{.fd = 0, .events = POLLIN, .revents = 0};
      *hasData = poll(&input, 1, 0) != 0 ? 1 : 0;  // also at the end
      return 0;
    },
    .pffetchdata = [](void* user, const void** block, std::uint64_t* size) -> std::uint32_t {
      Host& host = *static_cast<Host*>(user);
      *size = std::fread(host.block, 2, std::size(host.block), stdin) * 2;
      *block = *size != 0 ? host.block : nullptr;
      host.isOver = *size == 0;
      return 0;
    },
    .pfreturndata = [](void*, const void*) -> std::uint32_t { return 0; },
};

// The words of a file. One that has several lines can be said in several ways.
Ref<tessal::ICtx> MakeGrammar(const Ref<tessal::AcMod>& model, const std::string& path) {
  std::ifstream file(path);
  if (file.peek() == 0xEF) file.ignore(3);  // a mark that some editors write
  std::map<std::string, std::vector<std::string>> words;
  for (std::string word; file >> word;) {
    std::string& phones = words[word].emplace_back();
    std::getline(file, phones);
    std::erase_if(phones, [](unsigned char c) { return std::isspace(c) != 0; });
  }
  if (words.empty()) throw std::runtime_error("can't read words from " + path);
  const auto grammar = tessal::NewRef<tessal::ListContext>(model, tessal::ListIds::Spellings, 32u);
  for (const auto& [word, ways] : words) {
    std::vector<tessal::TranscriptionItem> items;
    for (const std::string& way : ways) items.push_back({tessal::TranscriptionType::Text, way, {}});
    if (!grammar->AddEntries({{{.spelling = word, .userId = {}, .items = items}}}).complete) {
      throw std::runtime_error("the model doesn't know the phones of " + word);
    }
  }
  grammar->Commit();
  return grammar;
}

// Each grammar answers whatever was said, also what is in another one. The surest answer counts;
// null: there is none.
const tessal::NBestResult* FindBest(const std::vector<Ref<tessal::IResult>>& results) {
  const tessal::NBestResult* best = nullptr;
  for (const Ref<tessal::IResult>& result : results) {
    const auto* const sentences = result->As<tessal::NBestResult>();
    if (sentences == nullptr || sentences->GetNbrHypotheses() == 0) continue;
    if (best == nullptr || sentences->BorrowHypothesis(0).conf > best->BorrowHypothesis(0).conf) {
      best = sentences;
    }
  }
  return best;
}

void Listen(const std::string& modelPath, const std::vector<std::string>& wordsPaths) {
  const Ref<tessal::AcMod> model =
      tessal::AcMod::FromReader(Open(modelPath), std::pmr::new_delete_resource());
  const std::uint32_t hz = model->BorrowFeatureInfo().samplingFrequency;
  std::setvbuf(stdout, nullptr, _IOLBF, 0);  // a program that reads them gets each line at once
  std::printf("The model wants %u samples a second: arecord -f S16_LE -r %u\n", hz, hz);

  std::setvbuf(stdin, nullptr, _IONBF, 0);  // what lies in a buffer, poll() doesn't see
  Host host;
  tessal::SearchFactory searches;
  tessal::SingleThreadRec recognizer({.services = &searches,
                                      .tables = Open(modelPath + ".fx"),
                                      .events = {.pfevent = Host::OnEvent, .pfadvance = nullptr},
                                      .user = &host});
  host.recognizer = &recognizer;
  for (const std::string& path : wordsPaths) recognizer.AddCtx(MakeGrammar(model, path));
  tessal::AudioType type;
  type.SetPCM16(hz, model->BorrowFeatureInfo().frameShiftMs);
  recognizer.SetAudioType(type);
  recognizer.SetParam(tessal::kFxEndpointing, 1);
  recognizer.SetParam(tessal::kFxEndSilenceMs, 500);  // without it, utterances never end
  recognizer.SetParam(tessal::kFxSensitivity, 100);   // words said alone may be short and quick
  while (!host.isOver) {
    host.results.clear();
    recognizer.ProcessAudio(kAudio, &host);
    const tessal::NBestResult* const best = FindBest(host.results);
    const std::uint32_t conf = best != nullptr ? best->BorrowHypothesis(0).conf : 0;
    if (conf < kTalkConf) continue;
    std::printf("%s%s\n", best->FetchHypothesisText(0).value_or("").c_str(),
                conf < kSureConf ? "?" : "");
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 3) return std::fprintf(stderr, "usage: listen MODEL WORDS ...\n"), 1;
  try {
    return Listen(argv[1], {argv + 2, argv + argc}), 0;
  } catch (const std::exception& error) {
    return std::fprintf(stderr, "listen: %s\n", error.what()), 1;
  }
}
