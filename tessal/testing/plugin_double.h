// A recogniser of a host. Whatever was said, it answers {"text":"x"}.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "tessal/search/plugin_context.h"

namespace tessal::testing {

struct PluginDouble {
  // It answers after so many blocks of audio, or when it is asked so often behind the end.
  int nbrBlocksNeeded = 1 << 30;
  int nbrPollsNeeded = 6;

  std::string calls{};  // but for those that bring audio or ask for an answer
  std::size_t nbrBytes = 0;
  int nbrAnswers = 0;
  int nbrEvents = 0;
  int nbrBlocks = 0;  // of this utterance, as all below
  int nbrPolls = 0;
  bool hasEnded = false;

  // The context must not be used any more when this is gone.
  Ref<ICtx> MakeContext() {
    using Result = ZR_PLUGINCTX_INTERFACE::Result;
    static constexpr auto self = [](void* user) -> PluginDouble& {
      return *static_cast<PluginDouble*>(user);
    };
    const ZR_PLUGINCTX_INTERFACE functions{
        .pfversion = [](void*, std::uint32_t) -> std::uint32_t { return 0; },
        .pfbeginaudio = [](void* user, const char* type) -> std::uint32_t {
          self(user).calls += std::string(type) + " ";
          return self(user).Forget();
        },
        .pfsendaudio = [](void* user, const void*, std::size_t size) -> std::uint32_t {
          self(user).nbrBytes += size;
          ++self(user).nbrBlocks;
          return 0;
        },
        .pfevent = [](void* user, std::uint32_t) -> std::uint32_t {
          ++self(user).nbrEvents;
          return 0;
        },
        .pfendaudio = [](void* user) -> std::uint32_t {
          self(user).calls += "end ";
          self(user).hasEnded = true;
          return 0;
        },
        .pfcancel = [](void* user, std::uint32_t) -> std::uint32_t {
          self(user).calls += "cancel ";
          return self(user).Forget();
        },
        .pfhasresult = [](void* user, std::uint32_t* hasResult) -> std::uint32_t {
          PluginDouble& plugin = self(user);
          *hasResult = plugin.nbrBlocks >= plugin.nbrBlocksNeeded ||
                       (plugin.hasEnded && ++plugin.nbrPolls >= plugin.nbrPollsNeeded);
          return 0;
        },
        .pffetchresult = [](void* user, Result* result) -> std::uint32_t {
          *result = {R"({"text":"x"})", 1, 0};
          ++self(user).nbrAnswers;
          return self(user).Forget();
        },
        .pfreturnresult = [](void*, const Result*) -> std::uint32_t { return 0; },
        .pfsleep = [](void*) -> std::uint32_t { return 0; }};
    return NewRef<PluginContext>(functions, this);
  }

 private:
  std::uint32_t Forget() {
    nbrBlocks = nbrPolls = 0;
    hasEnded = false;
    return 0;
  }
};

}  // namespace tessal::testing
