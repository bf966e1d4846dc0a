#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <string>

#include "kivagent/run/Run.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// Whether the storage location has room for more. Any worker may ask, as often as it likes: the storage location is
// asked every two minutes, and when the run itself may have filled it. Once space has run out, the answer stays the
// same, and the run ends with what is stored by then.
class FreeSpace final {
 public:
  static constexpr uint64_t kLeast = 1'000'000'000;
  static const Error kNotEnough;

  FreeSpace(Run& run, const StorageLocationFS& slfs, const std::string& planUUID)
      : run_(run), slfs_(slfs), relativePath_("/" + planUUID) {}

  bool isEnough();
  bool hasRunOut() const { return hasRunOut_; }

 private:
  void check();

  static constexpr std::chrono::seconds kInterval{120};

  Run& run_;
  const StorageLocationFS& slfs_;
  const std::string relativePath_;
  std::atomic<bool> hasRunOut_ = false;
  std::mutex mutex_;  // held by the thread that asks; guards nextCheck_ and uploadedAtNextCheck_
  std::chrono::steady_clock::time_point nextCheck_;
  uint64_t uploadedAtNextCheck_ = 0;
};

}  // namespace kiv
