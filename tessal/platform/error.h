// Failures of the engine.
//
// A failure is an exception, thrown where the fault is found. It becomes a 32-bit code only where
// it leaves the engine: in the exported functions and at callbacks of the host. A "no" (not found,
// refused, not ready) is no failure and never comes as an exception.
#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <string>
#include <utility>

namespace tessal {

enum class ErrorKind : std::uint8_t {
  Arg,           // an argument that the operation can't take
  Callback,      // a callback of the host failed
  Data,          // stored data that is damaged or of another kind
  Inconsistent,  // two objects that don't belong together
  Internal,      // a broken promise between two parts of the engine
  Limit,         // more than the engine can take
  NotSupported,  // what this object doesn't offer
  Resource,      // memory or another resource has run out
  State,         // not now: the object's state forbids it
  Version,       // a stored version that this engine doesn't read
};

// The base of all failures. Copying one allocates nothing.
class Error : public std::exception {
 public:
  // `message` must live as long as the program.
  Error(ErrorKind kind, std::uint32_t code, const char* message) noexcept
      : kind_(kind), code_(code), message_(message) {}
  // For texts that tell what was found.
  Error(ErrorKind kind, std::uint32_t code, std::string message)
      : kind_(kind),
        code_(code),
        text_(std::make_shared<const std::string>(std::move(message))),
        message_(text_->c_str()) {}

  ErrorKind kind() const noexcept { return kind_; }

  // What the exported functions return: the id of the failing place where it has one, else a
  // constant for the kind. Always above 0xFFFF, so that it never equals a small code of theirs.
  std::uint32_t code() const noexcept { return code_; }

  const char* what() const noexcept override { return message_; }

 private:
  ErrorKind kind_;
  std::uint32_t code_;
  std::shared_ptr<const std::string> text_;  // null: the message is a literal
  const char* message_;
};

// The code of failures of `kind` that have no id of their own.
constexpr std::uint32_t CodeOf(ErrorKind kind) noexcept {
  return 0x00010000u + static_cast<std::uint32_t>(kind);
}

// One class for each kind, so that a caller can catch what it can handle.
template <ErrorKind Kind>
class ErrorOf : public Error {
 public:
  explicit ErrorOf(const char* message) noexcept : Error(Kind, CodeOf(Kind), message) {}
  explicit ErrorOf(std::string message) : Error(Kind, CodeOf(Kind), std::move(message)) {}
};

using ArgError = ErrorOf<ErrorKind::Arg>;
using CallbackError = ErrorOf<ErrorKind::Callback>;
using DataError = ErrorOf<ErrorKind::Data>;
using InconsistentError = ErrorOf<ErrorKind::Inconsistent>;
using LimitError = ErrorOf<ErrorKind::Limit>;
using NotSupportedError = ErrorOf<ErrorKind::NotSupported>;

// `site` names the place in the code; places share one only where they refuse the same thing. A new
// place takes the number after the last one that `grep -rho '0x7d10....' tessal | sort` lists.
class InternalError : public Error {
 public:
  explicit InternalError(std::uint32_t site, const char* message = "Internal error") noexcept
      : Error(ErrorKind::Internal, site, message) {}
};

class ResourceError : public Error {
 public:
  explicit ResourceError(const char* message = "Out of memory") noexcept
      : Error(ErrorKind::Resource, CodeOf(ErrorKind::Resource), message) {}
};

// `state` is the id of the state in which the object refused.
class StateError : public Error {
 public:
  // `message` says what is missing or too early, for hosts that can't read the state.
  explicit StateError(std::uint32_t state,
                      const char* message = "Not possible in this state") noexcept
      : Error(ErrorKind::State, CodeOf(ErrorKind::State), message), state_(state) {}
  std::uint32_t state() const noexcept { return state_; }

 private:
  std::uint32_t state_;
};

class VersionError : public Error {
 public:
  VersionError(std::uint32_t accepted, std::uint32_t found) noexcept
      : Error(ErrorKind::Version, CodeOf(ErrorKind::Version), "Unsupported version"),
        accepted_(accepted),
        found_(found) {}
  std::uint32_t accepted() const noexcept { return accepted_; }
  std::uint32_t found() const noexcept { return found_; }

 private:
  std::uint32_t accepted_;
  std::uint32_t found_;
};

// The code of the exception that is being handled; for use in a catch (...) at the border of the
// engine. std::bad_alloc and std::length_error count as Resource, what isn't ours as Internal.
std::uint32_t CodeOfCurrentException() noexcept;

}  // namespace tessal
