// Listens for commands, and prints each that it hears.
//
//     arecord -f S16_LE -r 16000 | listen MODEL WORDS
//
// It tells first which rate the model wants: some want 8000. MODEL and MODEL.fx come from
// train_model, WORDS has the commands: a word a line, and its phones.
// Five can be said at a time; one that was heard leaves the list, and the next takes its place.
#include <poll.h>

#include <cctype>
#include <cstdio>
#include <exception>
#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <string>

#include "context/list/list_context.h"
#include "fst/stored_reader.h"
#include "recognizer/singlethread/single_thread_rec.h"
#include "result/n_best_result.h"
#include "search/search_factory.h"

namespace {

using tessal::Ref;
Ref<tessal::RandomReader> Open(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) throw std::runtime_error("can't read " + path);
  std::ostringstream bytes;
  bytes << file.rdbuf();
  const auto view = std::as_bytes(std::span(bytes.view()));
  return tessal::fst::MakeBufferReader({view.begin(), view.end()});
}

// What the engine asks of us, and what it tells.
struct Host {
  std::int16_t block[160];  // 20 ms at most: what is left of it when an utterance ends is lost
  bool isOver = false;
  tessal::SingleThreadRec* recognizer = nullptr;
  std::string heard;

  static std::uint32_t OnEvent(void* user, std::uint32_t bits, std::uint32_t) {
    Host& host = *static_cast<Host*>(user);
    if ((bits & tessal::kEventResultReady) == 0) return 0;
    const Ref<tessal::IResult> result = host.recognizer->FetchResult();
    const auto* const sentences = result->As<tessal::NBestResult>();
    if (sentences == nullptr || sentences->GetNbrHypotheses() == 0) return 0;
    for (const tessal::NBestItem& item : sentences->BorrowHypothesis(0).items) {
      if (item.kind == tessal::ItemKind::Word && item.text) host.heard = *item.text;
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

void Listen(const std::string& modelPath, const std::string& wordsPath) {
  const Ref<tessal::AcMod> model =
      tessal::AcMod::FromReader(Open(modelPath), std::pmr::new_delete_resource());
  const auto commands = tessal::NewRef<tessal::ListContext>(model, tessal::ListIds::Spellings, 32);
  std::ifstream words(wordsPath);
  if (!words) throw std::runtime_error("can't read " + wordsPath);
  if (words.peek() == 0xEF) words.ignore(3);  // a mark that some editors write
  std::string word, phones;
  const auto addNextWord = [&] {
    const std::string last = word;  // other ways to say it are left out here
    do {
      if (!(words >> word) || !std::getline(words, phones)) return;
    } while (word == last);
    std::erase_if(phones, [](unsigned char c) { return std::isspace(c) != 0; });
    const tessal::TranscriptionItem item{tessal::TranscriptionType::Text, phones, {}};
    if (!commands->AddEntries({{{.spelling = word, .userId = {}, .items = {&item, 1}}}}).complete) {
      throw std::runtime_error("the model doesn't know the phones of " + word);
    }
    std::printf("You can say %s.\n", word.c_str());
  };
  const std::uint32_t hz = model->BorrowFeatureInfo().samplingFrequency;
  std::printf("The model wants %u samples a second: arecord -f S16_LE -r %u\n", hz, hz);
  for (int i = 0; i != 5; ++i) addNextWord();
  commands->Commit();

  std::setvbuf(stdin, nullptr, _IONBF, 0);  // what lies in a buffer, poll() doesn't see
  Host host;
  tessal::SearchFactory searches;
  tessal::SingleThreadRec recognizer({.services = &searches,
                                      .tables = Open(modelPath + ".fx"),
                                      .events = {.pfevent = Host::OnEvent, .pfadvance = nullptr},
                                      .user = &host});
  host.recognizer = &recognizer;
  recognizer.AddCtx(commands);
  tessal::AudioType type;
  type.SetPCM16(hz, model->BorrowFeatureInfo().frameShiftMs);
  recognizer.SetAudioType(type);
  recognizer.SetParam(tessal::kFxEndpointing, 1);
  recognizer.SetParam(tessal::kFxEndSilenceMs, 500);  // without it, utterances never end
  recognizer.SetParam(tessal::kFxSensitivity, 100);   // words said alone may be short and quick
  while (!host.isOver) {
    host.heard.clear();
    recognizer.ProcessAudio(kAudio, &host);
    if (host.heard.empty()) continue;
    std::printf("%s\n", host.heard.c_str());
    // A list that a recogniser has can't be edited: take it off, edit, commit.
    recognizer.RemoveCtx(*commands);
    commands->RemoveEntries({{{.spelling = host.heard, .userId = {}, .items = {}}}},
                            tessal::fst::FSTIncrementalMinimization::Match::Whole);
    addNextWord();
    commands->Commit();
    recognizer.AddCtx(commands);
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) return std::fprintf(stderr, "usage: listen MODEL WORDS\n"), 1;
  try {
    return Listen(argv[1], argv[2]), 0;
  } catch (const std::exception& error) {
    return std::fprintf(stderr, "listen: %s\n", error.what()), 1;
  }
}
