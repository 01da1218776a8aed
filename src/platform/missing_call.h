// The failure of a host that has forgotten a call, or makes one too early.
#pragma once

#include "platform/error.h"

namespace tessal {

// A StateError that says what is missing, since a host can't read the state of an object inside.
class MissingCallError final : public StateError {
 public:
  // `message` must live as long as the program.
  MissingCallError(std::uint32_t state, const char* message) noexcept
      : StateError(state), message_(message) {}
  const char* what() const noexcept override { return message_; }

 private:
  const char* message_;
};

}  // namespace tessal
