// Shared ownership by a count inside the object.
//
// RefCounted is for objects that stay on one thread, SharedRefCounted for the few that threads
// share, such as the acoustic model. Objects are made with MakeRef, which takes their memory from
// an explicit resource, or with NewRef; the last Ref gives it back there.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "tessal/platform/memory.h"

namespace tessal {

template <class Count>
class BasicRefCounted {
 public:
  BasicRefCounted(const BasicRefCounted&) = delete;
  BasicRefCounted& operator=(const BasicRefCounted&) = delete;

  void IncRefCount() const noexcept { ++count_; }
  void DecRefCount() const noexcept {
    if (--count_ != 0) return;
    const ResourceDelete deleter = deleter_;
    deleter(this);
  }
  std::uint32_t GetRefCount() const noexcept { return count_; }

 protected:
  BasicRefCounted() = default;
  virtual ~BasicRefCounted() = default;

 private:
  template <class T, class... Args>
  friend auto MakeRef(MemoryResource* resource, Args&&... args);
  friend struct ResourceDelete;

  mutable Count count_ = 0;
  ResourceDelete deleter_;
};

using RefCounted = BasicRefCounted<std::uint32_t>;
using SharedRefCounted = BasicRefCounted<std::atomic<std::uint32_t>>;

// Holds one reference; an empty Ref holds none.
template <class T>
class Ref {
 public:
  Ref() = default;
  Ref(std::nullptr_t) {}
  // Adds a reference.
  explicit Ref(T* object) noexcept : object_(object) {
    if (object_ != nullptr) object_->IncRefCount();
  }
  Ref(const Ref& other) noexcept : Ref(other.object_) {}
  Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
    requires std::is_convertible_v<U*, T*>
  Ref(const Ref<U>& other) noexcept : Ref(static_cast<T*>(other.get())) {}
  template <class U>
    requires std::is_convertible_v<U*, T*>
  Ref(Ref<U>&& other) noexcept : object_(other.Release()) {}
  Ref& operator=(Ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Ref() {
    if (object_ != nullptr) object_->DecRefCount();
  }

  T* get() const noexcept { return object_; }
  T* operator->() const noexcept { return object_; }
  T& operator*() const noexcept { return *object_; }
  explicit operator bool() const noexcept { return object_ != nullptr; }
  friend bool operator==(const Ref& a, const Ref& b) noexcept { return a.object_ == b.object_; }
  friend bool operator==(const Ref& a, std::nullptr_t) noexcept { return a.object_ == nullptr; }

  // Gives the reference to the caller, who must drop it with DecRefCount.
  [[nodiscard]] T* Release() noexcept { return std::exchange(object_, nullptr); }

 private:
  T* object_ = nullptr;
};

template <class T, class... Args>
auto MakeRef(MemoryResource* resource, Args&&... args) {
  Owned<T> owned = MakeOwned<T>(resource, std::forward<Args>(args)...);
  owned->deleter_ = owned.get_deleter();
  return Ref<T>(owned.release());
}

// For what takes its memory from the ordinary heap.
template <class T, class... Args>
Ref<T> NewRef(Args&&... args) {
  return MakeRef<T>(std::pmr::new_delete_resource(), std::forward<Args>(args)...);
}

}  // namespace tessal
