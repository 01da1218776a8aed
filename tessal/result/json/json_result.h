// Results that can be read as JSON.
#pragma once

#include <optional>
#include <string>

#include "tessal/result/json/cursor.h"
#include "tessal/result/json/push_parser.h"
#include "tessal/result/result.h"

namespace tessal {

class IJSONResult {
 public:
  virtual ~IJSONResult() = default;

  // The text is made at the first call and kept: it tells what the result said then. Good until it
  // is released, at the latest as long as the result.
  virtual const std::string& BorrowJSONString() = 0;
  // The next call makes a new text.
  virtual void ReleaseJSONString() noexcept {}

  // Handed to every cursor that is made from then on.
  void SetErrorCallback(const JSONErrorCallback& callback) noexcept { errorCallback_ = callback; }
  const JSONErrorCallback& GetErrorCallback() const noexcept { return errorCallback_; }

 private:
  JSONErrorCallback errorCallback_;
};

// A result with a tree (tree.h), which is all that a class has to tell.
class JSONTreeResult : public IResult, public IJSONResult {
 public:
  const std::string& BorrowJSONString() override;
  void ReleaseJSONString() noexcept override { text_.reset(); }

  // The cursor holds a reference on this result. Whoever changes the result must reset it.
  JSONCursor CreateJSONCursor();
  // Tells the handler all of the JSON form.
  void ParseJSON(JSONHandler& handler);

 protected:
  // Its texts may point into this result.
  virtual JSONObject MakeJSONTree() const = 0;

 private:
  std::optional<std::string> text_;
};

}  // namespace tessal
