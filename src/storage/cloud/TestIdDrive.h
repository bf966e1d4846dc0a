#pragma once

#include <unistd.h>

#include <atomic>

#include "storage/cloud/IdDrive.h"

namespace kiv {

// As another computer would see the same account: each time with a cache of its own.
inline std::unique_ptr<ItemFS> openIdDrive(std::unique_ptr<IdDriveService> service, CloudClock& clock) {
  static std::atomic<int64_t> count = 0;
  ItemIdCacheFactory caches;
  return IdDrive::open(std::move(service), clock, caches, ++count + int64_t{::getpid()} * 1'000, {}).value();
}

}  // namespace kiv
