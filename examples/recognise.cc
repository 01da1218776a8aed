// Recognises recordings.
//
//     recognise MODEL GRAMMAR RECORDING.wav ...   prints the result of each, and its words in time
//     recognise MODEL GRAMMAR RECORDINGS          counts how many words of a list are right
//     recognise MODEL TABLE RECORDINGS            counts how many recordings lead to their row,
//                                                 which names them in a column "recording"
//
// MODEL and MODEL.fx come from train_model, GRAMMAR from make_grammar. The model stays loaded, and
// gets used to voices and noise (engine.h). Times in results count from the quiet that is put
// before a recording (recordings.h).
#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdio>
#include <exception>
#include <stdexcept>

#include "examples/engine.h"
#include "examples/recordings.h"
#include "examples/word_errors.h"
#include "result/fm_sem_result.h"
#include "result/n_best_result.h"
#include "result/spelled_letters_result.h"
#include "search/all_contexts.h"
#include "search/search_factory.h"
#include "tablectx/search/fuzzy_settings.h"
#include "tablectx/table_context.h"

namespace {

using tessal::NBestItem;
using tessal::NBestResult;
using tessal::Ref;

Ref<tessal::ICtx> LoadGrammar(const std::string& path, Ref<tessal::AcMod> model, bool& isTable) {
  const auto file = Engine::Open(path);
  try {
    const tessal::BlockStreamReader stream(file, std::pmr::new_delete_resource());
    isTable = stream.Type() == tessal::BINBLOCKTABLECONTEXT_TYPE;
    const Ref<tessal::ICtx> grammar = tessal::MakeCtxFactory().Create(stream, std::move(model));
    if (isTable) {
      // Rows may have the same words in another order, as numbers have.
      auto& rows = grammar->QueryInterface<tessal::ITableCtx>()->BorrowFuzzySearchCtx();
      rows.Config().SetParam(tessal::kRowPenalty, 500);
    }
    return grammar;
  } catch (const tessal::InconsistentError&) {
    throw std::runtime_error(path + " was made for another model: make it anew with " +
                             (isTable ? "make_table" : "make_grammar"));
  } catch (const tessal::Error& error) {
    throw std::runtime_error(path + " can't be used as a grammar: " + error.what());
  }
}

// The best ones; how sure the engine is of each follows from its cost.
void AddLetters(const tessal::SpelledLettersResult& result, std::vector<NBestItem>& words) {
  for (const tessal::LetterSegment& segment : result.BorrowSegments()) {
    const tessal::SpelledLetter& best = segment.letters.front();
    NBestItem& word = words.emplace_back();
    word.text = best.text;
    word.beginTimeMs = segment.beginTimeMs;
    word.endTimeMs = segment.endTimeMs;
    word.conf = static_cast<std::uint32_t>(10000 * std::exp(best.normalizedScore / -868.0));
  }
}

std::vector<NBestItem> WordsOf(const Engine::Heard& heard) {
  std::vector<NBestItem> words;
  for (const Ref<tessal::IResult>& result : heard.results) {
    const auto* const letters = result->As<tessal::SpelledLettersResult>();
    if (letters != nullptr) AddLetters(*letters, words);
    const auto* const nBest = result->As<NBestResult>();
    if (nBest == nullptr || nBest->GetNbrHypotheses() == 0) continue;
    for (const NBestItem& item : nBest->BorrowHypothesis(0).items) {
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

bool IsRecording(const std::string& path) {
  std::string end = path.substr(path.size() - std::min<std::size_t>(path.size(), 4));
  for (char& c : end) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
  return end == ".wav";
}

void Show(Engine& engine, const std::string& path) {
  const Engine::Heard heard = engine.Recognise(path);
  for (const Ref<tessal::IResult>& result : heard.results) {
    std::printf("%s\n", result->As<tessal::IJSONResult>()->BorrowJSONString().c_str());
  }
  const bool hasRows = std::ranges::any_of(heard.results, [](const auto& result) {
    return result->template As<tessal::IFMSemResult>();
  });
  if (hasRows) return;  // their words have no line of their own
  const std::vector<NBestItem> words = WordsOf(heard);
  if (words.empty()) std::printf("%s: no speech found\n", path.c_str());
  PrintTimeLine(words, heard.seconds);
}

// Whether a single row fits best, and the recording is named there.
bool LeadsTo(const Engine::Heard& heard, const std::string& recording) {
  for (const Ref<tessal::IResult>& result : heard.results) {
    const auto* const rows = result->As<tessal::IFMSemResult>();
    if (rows == nullptr || rows->GetNbrInterpretations() == 0) continue;
    const tessal::FMInterpretation& best = rows->BorrowInterpretation(0);
    if (best.nbrRows != 1) continue;
    for (const tessal::FMSlot& slot : best.slots) {
      const auto* const name = std::get_if<tessal::FMText>(&slot.value);
      if (slot.name == "recording" && name != nullptr && *name == recording) return true;
    }
  }
  return false;
}

void CountRightRows(Engine& engine, const std::string& listPath) {
  std::size_t nbrRight = 0;
  const auto count = [&](const Transcript& transcript, const Engine::Heard& heard) {
    const std::string name = transcript.path.substr(transcript.path.find_last_of('/') + 1);
    if (LeadsTo(heard, name)) ++nbrRight;
  };
  const Engine::Total total = engine.RecogniseList(listPath, count);
  std::printf("%zu recordings, %zu lead to their row alone\n", total.nbrRecordings, nbrRight);
  if (!total.failures.empty()) throw std::runtime_error(total.failures);
}

void CountRightWords(Engine& engine, const std::string& listPath) {
  std::size_t nbrWords = 0, nbrErrors = 0;
  const auto count = [&](const Transcript& transcript, const Engine::Heard& heard) {
    std::vector<std::string> words;
    for (const NBestItem& word : WordsOf(heard)) words.push_back(*word.text);
    const std::size_t errors = CountWordErrors(transcript.words, words);
    if (errors != 0) {
      std::printf("%s: said", transcript.path.c_str());
      for (const std::string& word : transcript.words) std::printf(" %s", word.c_str());
      std::printf(", heard");
      for (const std::string& word : words) std::printf(" %s", word.c_str());
      std::printf("\n");
    }
    nbrWords += transcript.words.size();
    nbrErrors += errors;
  };
  const Engine::Total total = engine.RecogniseList(listPath, count);
  if (nbrWords == 0) throw std::runtime_error(listPath + " doesn't say what is said");
  std::printf("%zu recordings, %zu words, %zu errors: %.2f %% right\n", total.nbrRecordings,
              nbrWords, nbrErrors,
              100 - 100.0 * static_cast<double>(nbrErrors) / static_cast<double>(nbrWords));
  std::printf("%.4f seconds of one core for each second of audio\n",
              total.cpuSeconds / total.seconds);
  if (!total.failures.empty()) throw std::runtime_error(total.failures);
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
    tessal::SearchFactory searches;
    bool isTable = false;
    Engine engine(argv[1], searches, [&](Ref<tessal::AcMod> model) {
      return LoadGrammar(argv[2], std::move(model), isTable);
    });
    for (int i = 3; i < argc; ++i) {
      const std::string path = argv[i];
      try {
        if (IsRecording(path)) {
          Show(engine, path);
        } else if (isTable) {
          CountRightRows(engine, path);
        } else {
          CountRightWords(engine, path);
        }
      } catch (const std::exception& error) {
        explain(error);  // and goes on with the next one
      }
    }
  } catch (const std::exception& error) {
    explain(error);
  }
  return isAllRight ? 0 : 1;
}
