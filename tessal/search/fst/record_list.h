// A list of plain records, for inner loops. Room is made beforehand, so that adding one is a few
// instructions. One that turns out not to be wanted is overwritten by the next: that needs no
// branch, which a processor couldn't foresee.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

namespace tessal {

template <class T>
class RecordList {
 public:
  static_assert(std::is_trivially_copyable_v<T>);

  // For so many more.
  void MakeRoom(std::size_t count) {
    if (capacity_ - size_ < count) [[unlikely]]
      Grow(size_ + count);
  }
  // REQUIRES: there is room for it, even if it isn't wanted.
  void Add(const T& record, bool isWanted = true) noexcept {
    records_[size_] = record;
    size_ += isWanted;
  }
  // REQUIRES: there is room.
  void Resize(std::size_t size) noexcept { size_ = size; }
  void Clear() noexcept { size_ = 0; }

  std::size_t size() const noexcept { return size_; }
  T* data() noexcept { return records_.get(); }
  T* begin() noexcept { return records_.get(); }
  T* end() noexcept { return records_.get() + size_; }
  const T* begin() const noexcept { return records_.get(); }
  const T* end() const noexcept { return records_.get() + size_; }
  T& operator[](std::size_t i) noexcept { return records_[i]; }
  const T& operator[](std::size_t i) const noexcept { return records_[i]; }

 private:
  // Memory stays as it comes until a record is put there.
  struct Free {
    void operator()(T* records) const noexcept { ::operator delete(records); }
  };
  using Records = std::unique_ptr<T[], Free>;

  [[gnu::noinline]] void Grow(std::size_t atLeast) {
    const std::size_t capacity = std::max(atLeast, 2 * capacity_);
    Records records(static_cast<T*>(::operator new(capacity * sizeof(T))));
    std::copy_n(records_.get(), size_, records.get());
    records_ = std::move(records);
    capacity_ = capacity;
  }

  Records records_;
  std::size_t size_ = 0;
  std::size_t capacity_ = 0;
};

}  // namespace tessal
