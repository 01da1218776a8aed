// For what must be done to the end, whatever fails on the way.
#pragma once

#include <exception>
#include <utility>

namespace tessal {

// Does steps one after the other and keeps the first failure, which Throw() throws.
class FirstFailure {
 public:
  template <class Step>
  void Try(const Step& step) noexcept {
    try {
      step();
    } catch (...) {
      if (!failure_) failure_ = std::current_exception();
    }
  }
  explicit operator bool() const noexcept { return failure_ != nullptr; }
  void Throw() {
    if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
  }

 private:
  std::exception_ptr failure_;
};

}  // namespace tessal
