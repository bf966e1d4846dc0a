#pragma once

#include <unistd.h>

#include <atomic>

#include "storage/cloud/IdDrive.h"

namespace kiv {

// Opens the account as another computer would: each time with a new cache.
inline std::unique_ptr<ItemFS> openIdDrive(std::unique_ptr<IdDriveService> service, CloudClock& clock) {
  static std::atomic<int64_t> count = 0;
  ItemIdCacheFactory caches;
  return IdDrive::open(std::move(service), clock, caches, ++count + int64_t{::getpid()} * 1'000, {}).value();
}

}  // namespace kiv
