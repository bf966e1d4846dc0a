#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>
#include <type_traits>

#include "platform/ShareMounter.h"

namespace kiv {

// One network share, at a mount point of its own. It belongs to the UNCVolumeFactory, which lends it out: whoever holds
// it may use the files below the mount point, through perform(). Any thread.
class UNCVolume final {
 public:
  static constexpr std::string_view errorDomain = ShareMounter::errorDomain;

  UNCVolume(std::string uncPath, std::string mountPoint, ShareMounter& mounter)
      : uncPath_(std::move(uncPath)), mountPoint_(std::move(mountPoint)), mounter_(mounter) {}
  ~UNCVolume();

  const std::string& uncPath() const { return uncPath_; }
  const std::string& mountPoint() const { return mountPoint_; }
  uint64_t mountGeneration() const { return mountGeneration_; }  // changes each time that the share is mounted

  // Without its share, the mount point is an empty directory of the local disk. Then this fails with code::kNotMounted.
  Result<> checkMounted() const;

  // Runs a step, a function () -> Result<T>. When the step finds the connection lost, the share is mounted again and
  // the step repeated, twice at most; after that the error is code::kConnectionLost.
  template <class Step>
  std::invoke_result_t<Step&> perform(Step step) {
    for (int attempt = 1;; ++attempt) {
      const uint64_t generation = mountGeneration_;
      auto result = step();
      if (result) return result;
      if (auto again = reconnectAfter(result.error(), attempt, generation); !again) return fail(again.error());
    }
  }

  // Only UNCVolumeFactory calls the next three functions. The login comes with each use, since it may have changed.
  Result<> beginUse(const NetworkShare& share);
  void endUse();
  void unmountIfIdleFor(std::chrono::nanoseconds time);

 private:
  using Clock = std::chrono::steady_clock;

  Result<> reconnectAfter(const Error& error, int attempt, uint64_t generation);
  bool isLostConnection(const Error& error) const;
  Result<> mount();
  void unmount(bool force);  // a failure is only logged: the next user finds the share mounted

  const std::string uncPath_, mountPoint_;
  ShareMounter& mounter_;
  std::atomic<uint64_t> mountGeneration_ = 0;
  std::atomic<int> userCount_ = 0;
  std::atomic<Clock::time_point> lastUse_ = Clock::now();

  std::mutex mutex_;    // held while the share is mounted or unmounted, since others must wait for that
  NetworkShare share_;  // guarded by mutex_
};

}  // namespace kiv
