// Memory for many small objects that come and go.
#pragma once

#include <array>
#include <cstddef>
#include <memory_resource>

namespace tessal {

// Blocks that were given back are kept for others of about the same size; all go at once, at the
// end or by Release(). For one thread. Unlike the pool of the standard library, it can still be
// used after memory has run out.
class BlockPool final : public std::pmr::memory_resource {
 public:
  // No block can be aligned better than `alignment`: 16, 32 or 64.
  explicit BlockPool(std::pmr::memory_resource* upstream = std::pmr::new_delete_resource(),
                     std::size_t alignment = 16) noexcept
      : upstream_(upstream), alignment_(alignment) {}
  ~BlockPool() override;
  BlockPool(const BlockPool&) = delete;
  BlockPool& operator=(const BlockPool&) = delete;
  // Keeps no memory. REQUIRES: all blocks were given back.
  void Release() noexcept;

 private:
  struct Free {
    Free* next;
  };
  struct Chunk {
    Chunk* next;
    std::size_t size;
  };

  bool IsPooled(std::size_t size, std::size_t alignment) const noexcept;
  // Blocks are multiples of the alignment, so they all keep it.
  std::size_t RoundUp(std::size_t size) const noexcept {
    return (size + alignment_ - 1) & ~(alignment_ - 1);
  }
  void* do_allocate(std::size_t size, std::size_t alignment) override;
  void do_deallocate(void* block, std::size_t size, std::size_t alignment) override;
  bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override {
    return this == &other;
  }

  std::pmr::memory_resource* upstream_;
  std::size_t alignment_;
  std::array<Free*, 64> free_{};  // by size, see block_pool.cc
  Chunk* chunks_ = nullptr;
  std::byte* rest_ = nullptr;  // of the newest chunk
  std::size_t restSize_ = 0;
};

}  // namespace tessal
