#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <type_traits>

namespace kiv {

// Lets large objects go up one after the other over a slow line. When the line breaks, or the computer goes to sleep,
// unfinished uploads are lost: with several at once, a first backup in short sessions would never get anywhere. Where
// an upload takes only a moment, as to a disk or in a fast network, nobody waits. Any thread may use it.
class UploadTurns final {
 public:
  explicit UploadTurns(bool mayBeSlow) : isSlow_(mayBeSlow) {}

  template <class Upload>
  std::invoke_result_t<Upload> take(size_t length, Upload upload) {
    std::unique_lock turn(mutex_, std::defer_lock);
    if (isSlow_) turn.lock();
    const auto begin = std::chrono::steady_clock::now();
    auto stored = upload();
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
    if (stored && static_cast<double>(length) > kFastBytesPerSecond * time.count()) isSlow_ = false;
    return stored;
  }

 private:
  static constexpr double kFastBytesPerSecond = 8e6;  // a pack in five seconds
  std::atomic<bool> isSlow_;
  std::mutex mutex_;  // held by the one whose turn it is
};

}  // namespace kiv
