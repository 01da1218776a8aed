// Listens for commands, and prints each that it hears.
//
//     arecord -f S16_LE -r 16000 | listen MODEL WORDS ...
//
// It tells first which rate the model wants: some want 8000. MODEL and MODEL.fx come from
// train_model, WORDS has the commands: a word a line, and its phones. Each such file is a grammar of
// its own, as hosts have one for the names of people and one for songs.
// Five of each can be said at a time; one that was heard leaves, and the next takes its place.
#include <poll.h>

#include <cctype>
#include <cstdio>
#include <exception>
#include <fstream>
#include <iterator>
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

// Some words of a file, as a grammar.
class Commands {
 public:
  Commands(const Ref<tessal::AcMod>& model, const std::string& path)
      : grammar_(tessal::NewRef<tessal::ListContext>(model, tessal::ListIds::Spellings, 32)),
        words_(path) {
    if (!words_) throw std::runtime_error("can't read " + path);
    if (words_.peek() == 0xEF) words_.ignore(3);  // a mark that some editors write
    for (int i = 0; i != 5; ++i) AddNextWord();
    grammar_->Commit();
  }

  const Ref<tessal::ListContext>& grammar() const { return grammar_; }

  // Not while a recogniser has the grammar.
  void Replace(const std::string& word) {
    grammar_->RemoveEntries({{{.spelling = word, .userId = {}, .items = {}}}},
                            tessal::fst::FSTIncrementalMinimization::Match::Whole);
    AddNextWord();
    grammar_->Commit();
  }

 private:
  void AddNextWord() {
    const std::string last = word_;  // other ways to say it are left out here
    std::string phones;
    do {
      if (!(words_ >> word_) || !std::getline(words_, phones)) return;
    } while (word_ == last);
    std::erase_if(phones, [](unsigned char c) { return std::isspace(c) != 0; });
    const tessal::TranscriptionItem item{tessal::TranscriptionType::Text, phones, {}};
    if (!grammar_->AddEntries({{{.spelling = word_, .userId = {}, .items = {&item, 1}}}})
             .complete) {
      throw std::runtime_error("the model doesn't know the phones of " + word_);
    }
    std::printf("You can say %s.\n", word_.c_str());
  }

  Ref<tessal::ListContext> grammar_;
  std::ifstream words_;
  std::string word_;
};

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
  std::vector<Commands> lists;
  for (const std::string& path : wordsPaths) lists.emplace_back(model, path);

  std::setvbuf(stdin, nullptr, _IONBF, 0);  // what lies in a buffer, poll() doesn't see
  Host host;
  tessal::SearchFactory searches;
  tessal::SingleThreadRec recognizer({.services = &searches,
                                      .tables = Open(modelPath + ".fx"),
                                      .events = {.pfevent = Host::OnEvent, .pfadvance = nullptr},
                                      .user = &host});
  host.recognizer = &recognizer;
  for (const Commands& list : lists) recognizer.AddCtx(list.grammar());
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
    if (best == nullptr) continue;
    const std::string heard = best->FetchHypothesisText(0).value_or("");
    std::printf("%s\n", heard.c_str());
    for (Commands& list : lists) {
      if (list.grammar().get() != best->BorrowCtx()) continue;
      recognizer.RemoveCtx(*list.grammar());
      list.Replace(heard);
      recognizer.AddCtx(list.grammar());
    }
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
