#pragma once

#include <unistd.h>

#include <string>
#include <utility>

namespace kiv {

// A file descriptor that closes itself; -1 when there is none. Where it matters that closing succeeds, close what
// release() gives, and check the result.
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

// A path that leads to an open item even when something else has taken its place, for system calls that take no
// descriptors. The call must follow symbolic links. If the open item is itself a link, the call gets the link, not its
// target.
inline std::string heldPath(int item) {
  return "/proc/self/fd/" + std::to_string(item);
}

}  // namespace kiv
