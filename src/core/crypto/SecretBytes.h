#pragma once

#include <string.h>

#include <memory>

#include "core/base/Bytes.h"

namespace kiv {

// Overwrites memory when it is given back, also when a vector moves because it grows.
template <class T>
struct WipingAllocator : std::allocator<T> {
  template <class U>
  struct rebind {
    using other = WipingAllocator<U>;
  };
  WipingAllocator() = default;
  template <class U>
  WipingAllocator(const WipingAllocator<U>&) {}
  void deallocate(T* memory, size_t count) {
    explicit_bzero(memory, count * sizeof(T));
    std::allocator<T>::deallocate(memory, count);
  }
};

// Keys, and what they are made of.
using SecretBytes = std::vector<uint8_t, WipingAllocator<uint8_t>>;

inline SecretBytes secretBytes(ByteView bytes) {
  return {bytes.begin(), bytes.end()};
}

}  // namespace kiv
