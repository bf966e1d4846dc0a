#pragma once

#include <unistd.h>

#include <string>
#include <utility>

namespace kiv {

// A file descriptor that closes itself; -1 when there is none. Whoever must know that closing succeeded closes what
// release() gives.
class Descriptor final {
 public:
  explicit Descriptor(int number = -1) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(other.release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor() { reset(); }

  int get() const { return number_; }
  explicit operator bool() const { return number_ >= 0; }
  int release() { return std::exchange(number_, -1); }
  void reset() {
    if (number_ >= 0) close(release());
  }

 private:
  int number_;
};

// Leads to an open item, whatever is at its path now, for system calls that take no descriptors. They must follow it,
// but of a link that is held itself they don't follow the target.
inline std::string heldPath(int item) {
  return "/proc/self/fd/" + std::to_string(item);
}

}  // namespace kiv
