#pragma once

#include <sys/types.h>

#include <string>

#include "core/io/Descriptor.h"

namespace kiv {

// Keeps an idle computer from going to sleep, from activate to deactivate or the end of this object or process. Where
// the system has no login manager, it does nothing. For one thread at a time.
class NoIdleSleep final {
 public:
  explicit NoIdleSleep(std::string inhibitor = "/usr/bin/systemd-inhibit") : inhibitor_(std::move(inhibitor)) {}
  ~NoIdleSleep() { deactivate(); }
  NoIdleSleep(const NoIdleSleep&) = delete;

  void activate();
  void deactivate();

 private:
  const std::string inhibitor_;
  Descriptor input_;  // of the process that holds the lock; closing this input ends it
  pid_t process_ = 0;
};

}  // namespace kiv
