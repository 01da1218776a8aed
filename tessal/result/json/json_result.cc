/*
 * Offers a result's tree as a cursor, as tokens for a handler, or as a text that is written once
 * and then kept.
 */
#include "tessal/result/json/json_result.h"

#include "tessal/result/json/writer.h"

namespace tessal {

JSONCursor JSONTreeResult::CreateJSONCursor() {
  return JSONCursor([self = Ref<JSONTreeResult>(this)] { return self->MakeJSONTree(); },
                    GetErrorCallback());
}

void JSONTreeResult::ParseJSON(JSONHandler& handler) {
  // Needs no reference of its own, since the cursor ends with this call.
  JSONCursor cursor([this] { return MakeJSONTree(); }, GetErrorCallback());
  PushJSON(cursor, handler);
}

const std::string& JSONTreeResult::BorrowJSONString() {
  if (!text_) {
    JSONWriter writer;
    ParseJSON(writer);
    text_ = std::move(writer).Take();
  }
  return *text_;
}

}  // namespace tessal
