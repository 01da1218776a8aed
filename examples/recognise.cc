// Recognises recordings.
//
//     recognise MODEL GRAMMAR RECORDING.wav ...   prints the result of each, and its words in time
//     recognise MODEL GRAMMAR RECORDINGS          counts how many words of a list are right
//     recognise MODEL TABLE RECORDINGS            counts how many recordings lead to their row,
//                                                 which names them in a column "recording"
//
// What may be said in the slots of a grammar stands behind it: a table whose columns are named like
// the slots, or a grammar for each slot, or both:
//
//     recognise MODEL GRAMMAR TABLE SLOT=GRAMMAR ... RECORDINGS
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
#include "tessal/context/layers/host_slots.h"
#include "tessal/result/fm_sem_result.h"
#include "tessal/result/n_best_result.h"
#include "tessal/result/spelled_letters_result.h"
#include "tessal/search/all_contexts.h"
#include "tessal/search/search_factory.h"
#include "tessal/tablectx/search/fuzzy_settings.h"
#include "tessal/tablectx/table_context.h"

namespace {

using tessal::NBestItem;
using tessal::NBestResult;
using tessal::Ref;

Ref<tessal::ICtx> LoadGrammar(const std::string& path, const Ref<tessal::AcMod>& model,
                              bool getsTable = false) {
  const auto file = Engine::Open(path);
  bool isTable = false;
  try {
    const tessal::BlockStreamReader stream(file, std::pmr::new_delete_resource());
    isTable = stream.Type() == tessal::BINBLOCKTABLECONTEXT_TYPE;
    const bool hasSlots = getsTable && stream.Type() == tessal::kLayeredFstCtxStream;
    const Ref<tessal::ICtx> grammar = tessal::MakeCtxFactory().CreateAs(
        hasSlots ? tessal::BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE : stream.Type(), stream, model);
    if (auto* const table = grammar->QueryInterface<tessal::ITableCtx>()) {
      // Rows may have the same words in another order, as numbers have.
      table->BorrowFuzzySearchCtx().Config().SetParam(tessal::kRowPenalty, 500);
    }
    return grammar;
  } catch (const tessal::InconsistentError&) {
    throw std::runtime_error(path + " was made for another model: make it anew with " +
                             (isTable ? "make_table" : "make_grammar"));
  } catch (const tessal::Error& error) {
    throw std::runtime_error(path + " can't be used as a grammar: " + error.what());
  }
}

bool IsTable(const std::string& path) {
  // Pipes can be read only once, and whoever names one means a list of recordings.
  if (!std::filesystem::is_regular_file(PathOf(path))) return false;
  try {
    const tessal::BlockStreamReader stream(Engine::Open(path), std::pmr::new_delete_resource());
    return stream.Type() == tessal::BINBLOCKTABLECONTEXT_TYPE;
  } catch (const std::exception&) {
    return false;  // whoever reads it says why
  }
}

// What the command line puts into the slots of a grammar.
class Guests {
 public:
  // Whether the argument is one of them: "SLOT=GRAMMAR", or a table.
  bool Take(const std::string& argument) {
    const std::size_t equals = argument.find('=');
    if (equals != argument.npos && !std::filesystem::exists(PathOf(argument))) {
      grammars_.emplace_back(argument.substr(0, equals), argument.substr(equals + 1));
      return true;
    }
    if (!std::filesystem::exists(PathOf(argument))) {
      throw std::runtime_error("can't read " + argument);  // it may have been meant for a table
    }
    if (!IsTable(argument)) return false;
    if (!table_.empty()) throw std::runtime_error("one table at a time can fill slots");
    table_ = argument;
    return true;
  }

  bool HasTable() const { return !table_.empty(); }

  // Throws std::runtime_error when one of them has no place, or a slot stays empty.
  void MoveInto(tessal::ICtx& grammar, const std::string& path) const {
    auto* const slots = grammar.QueryInterface<tessal::ICtxHostSlots>();
    std::vector<std::string> empty;
    if (slots != nullptr) empty = slots->FetchFreeSlots();
    const Ref<tessal::AcMod> model(grammar.BorrowAcMod());
    for (const auto& [slot, guestPath] : grammars_) {
      if (std::erase(empty, slot) == 0) {
        throw std::runtime_error(path + " has no slot <" + slot + "> for " + guestPath);
      }
      const Ref<tessal::ICtx> guest = LoadGrammar(guestPath, model);
      if (guest->QueryInterface<tessal::ITableCtx>() != nullptr) {
        throw std::runtime_error(
            guestPath + " is a table, which finds its slots itself: leave out " + slot + "=");
      }
      if (!slots->CheckGuest(*guest, slot, tessal::OnProblem::Log)) {
        throw std::runtime_error(guestPath + " can't stand in <" + slot +
                                 ">: make it without lextree, letters or list");
      }
      slots->AddGuest(slot, guest, false);
    }
    if (!table_.empty()) {
      if (empty.empty()) throw std::runtime_error(path + " has no slot for " + table_);
      const Ref<tessal::ICtx> table = LoadGrammar(table_, model);
      std::string columns;  // "<name>:<name>,<town>:<town>"
      std::erase_if(empty, [&](const std::string& slot) {
        if (!table->QueryInterface<tessal::ITableCtx>()->TestColumnAttribute(slot)) return false;
        columns += (columns.empty() ? "<" : ",<") + slot + ">:<" + slot + ">";
        return true;
      });
      if (!columns.empty()) slots->AddGuest(columns, table, false);
    }
    if (empty.empty()) return;
    throw std::runtime_error("nobody says what stands in <" + empty[0] + "> of " + path + ": " +
                             (table_.empty()
                                  ? "add " + empty[0] + "=GRAMMAR, or a table with such a column"
                                  : table_ + " has no column \"" + empty[0] + ": say\""));
  }

 private:
  std::string table_;
  std::vector<std::pair<std::string, std::string>> grammars_;  // by slot
};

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

// The words of a sentence with a table in its slots. There, what the best row has counts, not what
// was heard of it.
void AddRow(const tessal::FMInterpretation& best, std::vector<NBestItem>& words) {
  const auto add = [&](const tessal::FMText& text, const tessal::FMItem& item) {
    if (!text) return;
    NBestItem& word = words.emplace_back();
    word.text = text;
    word.beginTimeMs = item.beginTimeMs;
  };
  for (const tessal::FMSlot& slot : best.slots) {
    if (slot.items.empty()) continue;  // it isn't said, such as a number that belongs to a name
    if (const auto* const texts = std::get_if<std::vector<tessal::FMText>>(&slot.value)) {
      for (const tessal::FMText& text : *texts) add(text, slot.items.front());
    } else {
      for (const tessal::FMItem& item : slot.items) add(item.text, item);
    }
  }
  std::ranges::stable_sort(words, {}, &NBestItem::beginTimeMs);
}

std::vector<NBestItem> WordsOf(const Engine::Heard& heard) {
  std::vector<NBestItem> words;
  for (const Ref<tessal::IResult>& result : heard.results) {
    const auto* const letters = result->As<tessal::SpelledLettersResult>();
    if (letters != nullptr) AddLetters(*letters, words);
    const auto* const rows = result->As<tessal::IFMSemResult>();
    if (rows != nullptr && rows->GetNbrInterpretations() != 0) {
      AddRow(rows->BorrowInterpretation(0), words);
    }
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
    std::fprintf(stderr,
                 "usage: recognise MODEL GRAMMAR [TABLE] [SLOT=GRAMMAR ...] RECORDING.wav ... | "
                 "RECORDINGS\n");
    return 1;
  }
  bool isAllRight = true;
  const auto explain = [&isAllRight](const std::exception& error) {
    std::fprintf(stderr, "recognise: %s\n", error.what());
    isAllRight = false;
  };
  try {
    Guests guests;
    std::vector<std::string> recordings;
    for (int i = 3; i < argc; ++i) {
      if (IsRecording(argv[i]) || !guests.Take(argv[i])) recordings.emplace_back(argv[i]);
    }
    if (recordings.empty()) throw std::runtime_error("there are no recordings");
    tessal::SearchFactory searches;
    bool isTable = false;
    Engine engine(argv[1], searches, [&](Ref<tessal::AcMod> model) {
      const Ref<tessal::ICtx> grammar = LoadGrammar(argv[2], model, guests.HasTable());
      isTable = grammar->QueryInterface<tessal::ITableCtx>() != nullptr;
      guests.MoveInto(*grammar, argv[2]);
      return grammar;
    });
    for (const std::string& path : recordings) {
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
