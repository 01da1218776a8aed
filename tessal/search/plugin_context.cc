/*
 * Puts a host's table of functions behind the interface of a context. Audio, events and sleeps go
 * straight to the host, and a failure there becomes a CallbackError with the function's name.
 * Results come back as JSON text, which is checked and marked with its type. A cancel is
 * remembered here: HasResult() is then true and the next FetchResult() makes a result without
 * asking the host, after which the host is asked again.
 */
#include "tessal/search/plugin_context.h"

#include <boost/json/parse.hpp>

#include "tessal/context/fst_context.h"
#include "tessal/platform/error.h"
#include "tessal/result/json/basic_result.h"

namespace tessal {
namespace {

constexpr std::uint32_t kVersion = 0x10000;
constexpr ParamValue kPluginResultType = 0x7acd38db;
constexpr const char* kEmptyResult = R"({"_resultType":"Plugin"})";

constexpr bool IsZeroOr100To5000(ParamValue value) {
  return value == 0 || (value >= 100 && value <= 5000);
}
constexpr bool IsShort(ParamValue value) { return value <= 0x7FFF; }

void Check(std::uint32_t failure, const char* function) {
  if (failure != 0) throw CallbackError(function);
}

// Runs while the members are being set, so the table is known to be complete before the
// constructor calls its first function.
const ZR_PLUGINCTX_INTERFACE& CheckIsComplete(const ZR_PLUGINCTX_INTERFACE& host) {
  if (host.pfversion == nullptr || host.pfbeginaudio == nullptr || host.pfsendaudio == nullptr ||
      host.pfevent == nullptr || host.pfendaudio == nullptr || host.pfcancel == nullptr ||
      host.pfhasresult == nullptr || host.pffetchresult == nullptr ||
      host.pfreturnresult == nullptr || host.pfsleep == nullptr) {
    throw ArgError("A function of ZR_PLUGINCTX_INTERFACE is null");
  }
  return host;
}

// The host's object with its type as the first member. It has no other when the text is empty.
std::string WithResultType(const std::string& json) {
  if (json.find_first_not_of(" \t\r\n") == std::string::npos) return kEmptyResult;
  boost::system::error_code error;
  boost::json::parse_options options;
  options.max_depth = 1000;
  // The value is parsed only to check it; the text of the host is kept as it is, with its spacing
  // and order of members.
  const boost::json::value value = boost::json::parse(json, error, {}, options);
  if (error || !value.is_object()) throw DataError("wrong format");
  // In a valid object only white space can stand before the first brace. {"a":1} becomes
  // {"_resultType":"Plugin","a":1}, and an empty object gets no comma.
  const std::size_t begin = json.find('{') + 1;
  return json.substr(0, begin) + "\"_resultType\":\"Plugin\"" +
         (value.get_object().empty() ? "" : ",") + json.substr(begin);
}

}  // namespace

PluginContext::PluginContext(const ZR_PLUGINCTX_INTERFACE& functions, void* user)
    : ConfigObject(std::pmr::new_delete_resource()),
      functions_(CheckIsComplete(functions)),
      user_(user) {
  // Asked before anything else; a host that refuses leaves no context behind.
  Check(functions_.pfversion(user_, kVersion), "ZR_PLUGINCTX_INTERFACE::pfversion");
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_RESULTTYPE, kPluginResultType, IsResultType);
  params_.AddPublicParam(ZR_CTX_PARAM_MAXDURATION, 0, IsZeroOr100To5000);
  params_.AddPublicParam(ZR_CTX_PARAM_TSILENCE_FX, 0, IsZeroOr100To5000);
  params_.AddPublicParam(kMaxSearchMs, 0, IsShort);
}

void PluginContext::LoadOnRecognizer() {
  if (isLoaded_) throw ArgError("hCtx : Cannot load context on 2 recognizers");
  isLoaded_ = true;
}

void PluginContext::BeginAudio(const char* type) {
  Check(functions_.pfbeginaudio(user_, type), "ZR_PLUGINCTX_INTERFACE::pfbeginaudio");
}

void PluginContext::SendAudio(std::span<const std::byte> samples) {
  Check(functions_.pfsendaudio(user_, samples.data(), samples.size()),
        "ZR_PLUGINCTX_INTERFACE::pfsendaudio");
}

void PluginContext::EndAudio() {
  Check(functions_.pfendaudio(user_), "ZR_PLUGINCTX_INTERFACE::pfendaudio");
}

void PluginContext::Event(std::uint32_t event) {
  Check(functions_.pfevent(user_, event), "ZR_PLUGINCTX_INTERFACE::pfevent");
}

void PluginContext::Sleep() { Check(functions_.pfsleep(user_), "ZR_PLUGINCTX_INTERFACE::pfsleep"); }

bool PluginContext::HasResult() {
  // The cancel itself is the result that waits to be fetched.
  if (isCancelled_) return true;
  std::uint32_t hasResult = 0;
  Check(functions_.pfhasresult(user_, &hasResult), "ZR_PLUGINCTX_INTERFACE::pfhasresult");
  return hasResult != 0;
}

void PluginContext::Cancel(bool isTimeout) {
  isTimeout_ = isTimeout;
  Check(functions_.pfcancel(user_, isTimeout ? 1 : 0), "ZR_PLUGINCTX_INTERFACE::pfcancel");
  // Set only when the host has accepted the cancel. If it fails, results are still asked of the
  // host.
  isCancelled_ = true;
}

// The result holds a reference to this context, so the context lives at least as long.
Ref<IResult> PluginContext::MakeResult(std::string json, std::uint32_t flag) {
  return NewRef<PluginJSONResult>(std::move(json), IResult::Times{}, Ref<ICtx>(this), flag);
}

Ref<IResult> PluginContext::FetchResult() {
  if (isCancelled_) {
    Ref<IResult> result = MakeResult(
        isTimeout_ ? R"({"_resultType":"Plugin","_status":"error","_errorMessage":"Speech timeout )"
                     R"(occurred"})"
                   : kEmptyResult,
        1);
    // Forgotten only now, so that a failure to make the result leaves the cancel in place to be
    // fetched again.
    isCancelled_ = false;
    return result;
  }
  ZR_PLUGINCTX_INTERFACE::Result record{};
  const std::uint32_t failure = functions_.pffetchresult(user_, &record);
  if (failure != 0 || record.json == nullptr) {
    throw CallbackError("ZR_PLUGINCTX_INTERFACE::pffetchresult");
  }
  // The host gets its record back whatever it says.
  std::string json;
  try {
    json = record.json;
  } catch (...) {
    // What the host answers here is ignored, since the first failure is the one to report.
    functions_.pfreturnresult(user_, &record);
    throw;
  }
  // Read before the record goes back, because after that it is the host's again.
  const std::uint32_t flag = record.flag;
  Check(functions_.pfreturnresult(user_, &record), "ZR_PLUGINCTX_INTERFACE::pfreturnresult");
  // The text is checked last: if it is malformed, the DataError comes when the host already has
  // its record.
  return MakeResult(WithResultType(json), flag);
}

}  // namespace tessal
