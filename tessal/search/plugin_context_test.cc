/*
 * Runs a plugin context against a scripted host and checks what comes out: the text and flag of
 * results, and the exceptions. The functions handed to the context lead, through the user pointer,
 * back to one Host, which counts the calls by name and can be told which of them fails. Each test
 * makes its Host before its context, so the host outlives the pointer that the context was given.
 */
#include "tessal/search/plugin_context.h"

#include <gtest/gtest.h>

#include <map>
#include <optional>
#include <string>

#include "tessal/context/fst_context.h"
#include "tessal/platform/error.h"
#include "tessal/result/json/json_result.h"

namespace tessal {
namespace {

// A recogniser of a host that has a text ready, unless the function that is asked fails.
struct Host {
  // Without a value the fetch still succeeds, but hands out a null text. Otherwise the context
  // gets a pointer into this string, which is good until the next assignment.
  std::optional<std::string> json;
  std::string failing;
  std::map<std::string, int> calls;
  std::uint32_t cancelReason = 0;

  // Counts before it decides on failure, so a call that fails is counted too. The tests expect the
  // 7 to come out of the context as a CallbackError.
  std::uint32_t Call(const char* function) {
    ++calls[function];
    return failing == function ? 7 : 0;
  }
};

Host& Of(void* user) { return *static_cast<Host*>(user); }

using Result = ZR_PLUGINCTX_INTERFACE::Result;

constexpr ZR_PLUGINCTX_INTERFACE kFunctions{
    .pfversion = [](void* user, std::uint32_t) { return Of(user).Call("pfversion"); },
    .pfbeginaudio = [](void* user, const char*) { return Of(user).Call("pfbeginaudio"); },
    .pfsendaudio = [](void* user, const void*,
                      std::size_t) { return Of(user).Call("pfsendaudio"); },
    .pfevent = [](void* user, std::uint32_t) { return Of(user).Call("pfevent"); },
    .pfendaudio = [](void* user) { return Of(user).Call("pfendaudio"); },
    .pfcancel =
        [](void* user, std::uint32_t reason) {
          Of(user).cancelReason = reason;
          return Of(user).Call("pfcancel");
        },
    .pfhasresult = [](void* user, std::uint32_t*) { return Of(user).Call("pfhasresult"); },
    .pffetchresult =
        [](void* user, Result* result) {
          *result = {Of(user).json ? Of(user).json->c_str() : nullptr, 3, 0};
          return Of(user).Call("pffetchresult");
        },
    .pfreturnresult = [](void* user, const Result*) { return Of(user).Call("pfreturnresult"); },
    .pfsleep = [](void* user) { return Of(user).Call("pfsleep"); }};

Ref<PluginContext> MakeContext(Host& host) { return NewRef<PluginContext>(kFunctions, &host); }

std::string TextOf(const Ref<IResult>& result) {
  return result->As<IJSONResult>()->BorrowJSONString();
}

// The type goes in right behind the opening brace, with a comma if members follow; inner objects
// stay as they are. Space around the object is kept, but a text that is nothing but space, or
// empty, counts as an object without members.
TEST(PluginContextTest, GivesTheTextOfTheHostItsType) {
  Host host;
  const auto context = MakeContext(host);
  for (const auto& [json, expected] : std::map<std::string, std::string>{
           {"{}", R"({"_resultType":"Plugin"})"},
           {"", R"({"_resultType":"Plugin"})"},
           {" \n", R"({"_resultType":"Plugin"})"},
           {" { }\n", " {\"_resultType\":\"Plugin\" }\n"},
           {R"({"a":[{}]})", R"({"_resultType":"Plugin","a":[{}]})"}}) {
    host.json = json;
    const Ref<IResult> result = context->FetchResult();
    EXPECT_EQ(TextOf(result), expected);
    EXPECT_EQ(result->GetFlag(), 3u);
  }
  // The host gets all back, also what is no object.
  for (const char* const json : {"[]", "{", "{} {}"}) {
    host.json = json;
    EXPECT_THROW(context->FetchResult(), DataError) << json;
  }
  // Five texts were accepted and three refused, and each of these eight fetches was followed by
  // one return.
  EXPECT_EQ(host.calls["pfreturnresult"], 8);
  // A null text is an error of the host, and there is nothing to give back: the count stays at 8.
  host.json.reset();
  EXPECT_THROW(context->FetchResult(), CallbackError);
  EXPECT_EQ(host.calls["pfreturnresult"], 8);
}

// The host's pfhasresult leaves its output untouched, so it is the context that reports a result
// after a cancel. It also makes the text itself, as pffetchresult is still at 0 in the end.
// Fetching uses the result up, which the first check of the second round shows.
TEST(PluginContextTest, HasAResultAfterACancel) {
  Host host;
  const auto context = MakeContext(host);
  for (const bool isTimeout : {true, false}) {
    EXPECT_FALSE(context->HasResult());
    context->Cancel(isTimeout);
    EXPECT_EQ(host.cancelReason, isTimeout ? 1u : 0u);
    EXPECT_TRUE(context->HasResult());
    EXPECT_EQ(TextOf(context->FetchResult()),
              isTimeout ? R"({"_resultType":"Plugin","_status":"error","_errorMessage":)"
                          R"("Speech timeout occurred"})"
                        : R"({"_resultType":"Plugin"})");
  }
  // If the host refuses the cancel, no result may be left behind.
  host.failing = "pfcancel";
  EXPECT_THROW(context->Cancel(true), CallbackError);
  EXPECT_FALSE(context->HasResult());
  EXPECT_EQ(host.calls["pffetchresult"], 0);
}

TEST(PluginContextTest, RefusesWhatItCantServe) {
  Host host;
  host.failing = "pfversion";
  // The constructor already calls pfversion, so the refusal comes before there is a context.
  EXPECT_THROW(MakeContext(host), CallbackError);
  host.failing.clear();
  // One null function is enough for an ArgError, even one that no test calls.
  ZR_PLUGINCTX_INTERFACE functions = kFunctions;
  functions.pfsleep = nullptr;
  EXPECT_THROW(NewRef<PluginContext>(functions, &host), ArgError);
  const auto context = MakeContext(host);
  context->LoadOnRecognizer();
  EXPECT_THROW(context->LoadOnRecognizer(), ArgError);
  IConfig& config = context->Config();
  EXPECT_FALSE(config.IsParamValueValid(ZR_CTX_PRIVPARAM_RESULTTYPE, 1));
  EXPECT_TRUE(config.IsParamValueValid(ZR_CTX_PRIVPARAM_RESULTTYPE,
                                       static_cast<ParamValue>(ResultType::NBest)));
  // 0 stands apart from the range, which runs from 100 to 5000 with both ends included. The first
  // pair fixes the element type, so braces do for the others.
  for (const auto& [ms, isValid] :
       {std::pair(0u, true), {99, false}, {100, true}, {5000, true}, {5001, false}}) {
    EXPECT_EQ(config.IsParamValueValid(ZR_CTX_PARAM_MAXDURATION, ms), isValid) << ms;
  }
}

}  // namespace
}  // namespace tessal
