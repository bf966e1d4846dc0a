#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

namespace kiv {

// Remembers identifiers in 8 MB, whatever their number. An identifier that it doesn't know was never added. Some that
// were never added seem known: one in 100,000 when it holds a million identifiers, one in 25 when it holds ten million.
// Any thread may use it.
class NewIdentifiers final {
 public:
  void add(std::string_view identifier) {
    forEachBit(identifier, [&](size_t bit) {
      words_[bit / 64].fetch_or(uint64_t{1} << bit % 64, std::memory_order_relaxed);
      return true;
    });
  }
  bool mayHave(std::string_view identifier) const {
    return forEachBit(identifier, [&](size_t bit) {
      return (words_[bit / 64].load(std::memory_order_relaxed) >> bit % 64 & 1) != 0;
    });
  }

 private:
  static constexpr size_t kBits = size_t{1} << 26;

  static bool forEachBit(std::string_view identifier, auto&& use) {
    const uint64_t hash = std::hash<std::string_view>()(identifier);
    const uint64_t step = hash >> 32 | 1;
    for (uint64_t i = 0; i < 4; ++i)
      if (!use((hash + i * step) % kBits)) return false;
    return true;
  }

  std::vector<std::atomic<uint64_t>> words_ = std::vector<std::atomic<uint64_t>>(kBits / 64);
};

}  // namespace kiv
