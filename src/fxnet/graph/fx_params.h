// The numbers with which modules are set up at each sampling rate.
#pragma once

#include <cstdint>
#include <span>

namespace tessal {

enum class FxRate : std::uint8_t { Hz8000, Hz11000, Hz16000 };

constexpr std::uint32_t HzOf(FxRate rate) noexcept {
  return rate == FxRate::Hz8000 ? 8000 : rate == FxRate::Hz11000 ? 11000 : 16000;
}

// One number of a module, at all rates.
struct FxParam {
  std::uint8_t module;
  std::uint16_t key;
  std::int32_t values[3];  // by rate
};

// What one module finds of its own. Which key means what stands where the module reads it.
class FxParams {
 public:
  // `table` must outlive this.
  FxParams(std::span<const FxParam> table, std::uint8_t module, FxRate rate) noexcept
      : table_(table), module_(module), rate_(rate) {}

  FxRate rate() const noexcept { return rate_; }
  std::uint8_t module() const noexcept { return module_; }

  std::int32_t Get(std::uint16_t key, std::int32_t otherwise = 0) const noexcept {
    for (const FxParam& param : table_) {
      if (param.module == module_ && param.key == key) {
        return param.values[static_cast<std::size_t>(rate_)];
      }
    }
    return otherwise;
  }
  std::uint32_t GetUnsigned(std::uint16_t key, std::uint32_t otherwise = 0) const noexcept {
    return static_cast<std::uint32_t>(Get(key, static_cast<std::int32_t>(otherwise)));
  }

 private:
  std::span<const FxParam> table_;
  std::uint8_t module_;
  FxRate rate_;
};

}  // namespace tessal
