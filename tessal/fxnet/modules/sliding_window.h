// The latest values of a stream, always in one piece.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <vector>

namespace tessal {

// A ring would have to be read in two pieces, and moving all values for every frame costs more than
// most of what is done with them. So the window slides through a buffer several times its size, and
// goes back to the start when it meets the end.
template <class T>
class SlidingWindow {
 public:
  SlidingWindow() = default;
  explicit SlidingWindow(std::size_t size) { Resize(size); }

  // All values are 0 then. Allocates unless the window has been as large before.
  void Resize(std::size_t size) {
    size_ = size;
    first_ = 0;
    buffer_.assign(kWindowsPerBuffer * size, T{});
  }
  void Clear() noexcept {
    first_ = 0;
    std::fill_n(buffer_.begin(), size_, T{});
  }

  std::size_t size() const noexcept { return size_; }
  // Oldest first; good until the next Advance.
  std::span<const T> values() const noexcept { return {buffer_.data() + first_, size_}; }
  std::span<T> values() noexcept { return {buffer_.data() + first_, size_}; }

  // Drops the `count` oldest values. As many new ones are to be written to what this returns.
  // REQUIRES: count <= size().
  std::span<T> Advance(std::size_t count) noexcept {
    if (first_ + count + size_ <= buffer_.size()) {
      first_ += count;
    } else {
      std::copy_n(buffer_.begin() + static_cast<std::ptrdiff_t>(first_ + count), size_ - count,
                  buffer_.begin());
      first_ = 0;
    }
    return values().last(count);
  }

 private:
  static constexpr std::size_t kWindowsPerBuffer = 4;

  std::size_t size_ = 0;
  std::size_t first_ = 0;
  std::vector<T> buffer_;
};

}  // namespace tessal
