// Recognises recordings. The model stays loaded, as in a device: it gets used to voices and to the
// noise of the room.
#pragma once

#include <algorithm>
#include <ctime>
#include <functional>
#include <span>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "examples/recordings.h"
#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/recognizer/singlethread/single_thread_rec.h"
#include "tessal/search/search_services.h"

class Engine {
 public:
  using MakeGrammar = std::function<tessal::Ref<tessal::ICtx>(tessal::Ref<tessal::AcMod>)>;

  // `searches` must outlive the engine.
  Engine(const std::string& modelPath, tessal::ISearchServices& searches,
         const MakeGrammar& makeGrammar)
      : model_(LoadModel(modelPath)),
        tables_(Open(modelPath + ".fx")),
        searches_(searches),
        grammar_(makeGrammar(model_)) {
    if (grammar_->Config().HasParam(tessal::ZR_CTX_PARAM_MAXNBEST)) {
      grammar_->Config().SetParam(tessal::ZR_CTX_PARAM_MAXNBEST, 1);
    }
  }

  // What another of these programs has written.
  static tessal::Ref<tessal::RandomReader> Open(const std::string& path) {
    const auto file = tessal::fst::MakeBufferReader(ReadFile(path));
    try {
      tessal::BlockStreamReader(file, std::pmr::new_delete_resource());
    } catch (const tessal::Error& error) {
      throw std::runtime_error(path + " can't be used: " + error.what());
    }
    return file;
  }

  struct Heard {
    std::vector<tessal::Ref<tessal::IResult>> results;
    double seconds = 0;     // of audio
    double cpuSeconds = 0;  // that it took
  };

  struct Total {
    std::size_t nbrRecordings = 0;
    double seconds = 0, cpuSeconds = 0;
    std::string failures;  // what to say at the end of those that couldn't be recognised
  };
  // Recognises a list, and calls take(transcript, heard) for each recording. Goes on where one
  // can't be recognised, and throws when none can.
  template <class Take>
  [[nodiscard]] Total RecogniseList(const std::string& listPath, const Take& take) {
    Total total;
    std::size_t nbrFailures = 0;
    for (const Transcript& transcript : ReadTranscripts(listPath)) {
      try {
        const Heard heard = Recognise(transcript.path);
        take(transcript, heard);
        ++total.nbrRecordings;
        total.seconds += heard.seconds;
        total.cpuSeconds += heard.cpuSeconds;
      } catch (const std::exception& error) {
        total.failures += std::string("\n  ") + error.what();
        ++nbrFailures;
      }
    }
    if (nbrFailures != 0) {
      total.failures = std::to_string(nbrFailures) + " recordings of " + listPath +
                       " don't count:" + total.failures;
    }
    if (total.nbrRecordings == 0) throw std::runtime_error(total.failures);
    return total;
  }

  Heard Recognise(const std::string& path) {
    const std::uint32_t hz = model_->BorrowFeatureInfo().samplingFrequency;
    const std::vector<std::int16_t> samples = AddQuiet(hz, ConvertTo(hz, ReadRecording(path)));
    Host host(samples);
    tessal::SingleThreadRec recognizer(host.MakeSetup(searches_, tables_));
    host.recognizer = &recognizer;
    recognizer.AddCtx(grammar_);
    recognizer.SetParam(tessal::kFxEndpointing, 1);
    recognizer.SetParam(tessal::kFxSensitivity, kSensitivity);
    tessal::AudioType type;
    type.SetPCM16(hz, model_->BorrowFeatureInfo().frameShiftMs);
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
    std::vector<tessal::Ref<tessal::IResult>> results;

    tessal::SingleThreadRec::Setup MakeSetup(tessal::ISearchServices& searches,
                                             const tessal::Ref<tessal::RandomReader>& tables) {
      tessal::SingleThreadRec::Setup setup;
      setup.services = &searches;
      setup.tables = tables;
      setup.user = this;
      setup.events.pfevent = [](void* user, std::uint32_t bits, std::uint32_t) -> std::uint32_t {
        Host& host = *static_cast<Host*>(user);
        if ((bits & tessal::kEventResultReady) != 0) {
          host.results.push_back(host.recognizer->FetchResult());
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

  // Time that this thread has used.
  static double CpuSeconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

  const tessal::Ref<tessal::AcMod> model_;
  const tessal::Ref<tessal::RandomReader> tables_;
  tessal::ISearchServices& searches_;
  const tessal::Ref<tessal::ICtx> grammar_;
};
