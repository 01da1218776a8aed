/*
 * Checks, token by token, that a text is one complete JSON object, and picks up the string stored
 * under "_resultType" on the way. Parse() drives a fresh reader through the text, reports the
 * reader's first problem and then the general failure. On success it remembers the type and wraps
 * a copy of the unchanged text in a result; no tree is built.
 */
#include "tessal/result/json/basic_result.h"

namespace tessal {
namespace {

// Follows one text, up to the first problem.
class BasicReader final : public JSONHandler {
 public:
  void OnToken(const JSONToken& token) override {
    if (problem == nullptr) problem = Read(token);
  }
  bool IsComplete() const noexcept { return problem == nullptr && hasBegun_ && depth_ == 0; }

  const char* problem = nullptr;
  std::optional<std::string> resultType;

 private:
  const char* Read(const JSONToken& token) {
    using enum JSONToken::Kind;
    if (token.kind == Error) return "Type of received token is JSONPARSER_TOKEN_TYPE_ERROR";
    // Tested before the token is counted: in {..}{..} the second ObjectStart comes at depth 0 and
    // would otherwise open another object.
    if (IsComplete()) {
      return "Received token in JSONBASICRESULTBUILDER_PARSER_STATE_FINISHED state";
    }
    if (!hasBegun_ && token.kind != ObjectStart) {
      return "Type of token received in JSONBASICRESULTBUILDER_PARSER_STATE_CONSTRUCTED state "
             "differs from JSONPARSER_TOKEN_TYPE_OBJECT_START";
    }
    hasBegun_ = true;
    if (token.kind == ObjectStart) ++depth_;
    if (token.kind == ObjectEnd) --depth_;
    // A value of another type is passed over, so it doesn't displace a string found earlier.
    if (token.kind == Pair && token.key == "_resultType" && token.type == JSONToken::Type::String) {
      resultType = token.string;
    }
    return nullptr;
  }

  bool hasBegun_ = false;
  std::size_t depth_ = 0;  // objects that are open
};

}  // namespace

Ref<IResult> JSONBasicResultBuilder::Parse(std::string_view text) {
  // Cleared first, so that a failed parse doesn't leave the type of the text before.
  resultType_.reset();
  BasicReader reader;
  ParseJSON(text, reader);
  if (reader.problem != nullptr) ReportError(reader.problem);
  if (!reader.IsComplete()) {
    ReportError("Parsing failed", text);
    return nullptr;
  }
  if (!reader.resultType) {
    ReportError("No _resultType attribute present", text);
    return nullptr;
  }
  resultType_ = std::move(reader.resultType);
  return NewRef<JSONBasicResult>(std::string(text), IResult::Times{}, nullptr, 1u);
}

}  // namespace tessal
