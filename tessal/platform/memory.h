// Memory from an explicit source.
//
// What stands behind an exported handle takes its memory from the host. So its classes get a
// std::pmr::memory_resource and pass it on; the global default resource is neither used nor
// changed there. The resource must outlive what was allocated from it.
#pragma once

#include <cstddef>
#include <cstring>
#include <memory>
#include <memory_resource>
#include <new>
#include <span>
#include <utility>

namespace tessal {

using MemoryResource = std::pmr::memory_resource;

// Destroys an object and gives its memory back to where it came from. It remembers the allocated
// address and size, so a pointer to a base class may own an object of a derived one.
struct ResourceDelete {
  MemoryResource* resource = nullptr;
  void* block = nullptr;
  std::size_t size = 0;
  std::size_t alignment = 0;

  template <class T>
  void operator()(T* object) const noexcept {
    object->~T();
    resource->deallocate(block, size, alignment);
  }
};

// Sole owner of an object that was made with MakeOwned.
template <class T>
class Owned : public std::unique_ptr<T, ResourceDelete> {
 public:
  using Base = std::unique_ptr<T, ResourceDelete>;
  Owned() = default;
  Owned(std::nullptr_t) {}
  Owned(T* object, ResourceDelete deleter) : Base(object, deleter) {}
  // REQUIRES: T has a virtual destructor, or U is T.
  template <class U>
    requires std::is_convertible_v<U*, T*>
  Owned(Owned<U>&& other) noexcept : Base(nullptr, other.get_deleter()) {
    this->reset(other.release());
  }
  template <class U>
    requires std::is_convertible_v<U*, T*>
  Owned& operator=(Owned<U>&& other) noexcept {
    this->reset();
    this->get_deleter() = other.get_deleter();
    Base::reset(other.release());
    return *this;
  }
};

template <class T, class... Args>
Owned<T> MakeOwned(MemoryResource* resource, Args&&... args) {
  void* block = resource->allocate(sizeof(T), alignof(T));
  try {
    T* object = new (block) T(std::forward<Args>(args)...);
    return Owned<T>(object, ResourceDelete{resource, block, sizeof(T), alignof(T)});
  } catch (...) {
    resource->deallocate(block, sizeof(T), alignof(T));
    throw;
  }
}

// A block of bytes, aligned for vector loads. Its content is not set: large sections are read
// straight into it.
class Buffer {
 public:
  static constexpr std::size_t kAlignment = 16;

  Buffer() = default;
  Buffer(MemoryResource* resource, std::size_t size)
      : resource_(resource),
        data_(size == 0 ? nullptr : static_cast<std::byte*>(resource->allocate(size, kAlignment))),
        size_(size) {}
  Buffer(Buffer&& other) noexcept
      : resource_(other.resource_),
        data_(std::exchange(other.data_, nullptr)),
        size_(std::exchange(other.size_, 0)) {}
  Buffer& operator=(Buffer&& other) noexcept {
    std::swap(resource_, other.resource_);
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    return *this;
  }
  ~Buffer() {
    if (data_ != nullptr) resource_->deallocate(data_, size_, kAlignment);
  }

  static Buffer CopyOf(MemoryResource* resource, std::span<const std::byte> bytes) {
    Buffer copy(resource, bytes.size());
    if (!bytes.empty()) std::memcpy(copy.data(), bytes.data(), bytes.size());
    return copy;
  }

  std::byte* data() noexcept { return data_; }
  const std::byte* data() const noexcept { return data_; }
  std::size_t size() const noexcept { return size_; }
  bool empty() const noexcept { return size_ == 0; }
  std::span<std::byte> bytes() noexcept { return {data_, size_}; }
  std::span<const std::byte> bytes() const noexcept { return {data_, size_}; }

  // The bytes as whole values of T; a rest that is no whole value is left out.
  template <class T>
    requires(std::is_trivially_copyable_v<T> && alignof(T) <= kAlignment)
  std::span<const T> as() const noexcept {
    return {reinterpret_cast<const T*>(data_), size_ / sizeof(T)};
  }
  template <class T>
    requires(std::is_trivially_copyable_v<T> && alignof(T) <= kAlignment)
  std::span<T> as() noexcept {
    return {reinterpret_cast<T*>(data_), size_ / sizeof(T)};
  }

 private:
  MemoryResource* resource_ = nullptr;
  std::byte* data_ = nullptr;
  std::size_t size_ = 0;
};

}  // namespace tessal
