#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>

#include "core/base/Text.h"

namespace kiv {

// Lets only one job at a time change a backup set: else one would remove as unreferenced what another is storing. Jobs
// that only read take no lease. The agent has one of these; any thread may use it.
class BackupSetLocks final {
 public:
  using Key = std::pair<int64_t, std::string>;  // storage location and backup set

  // Gives the set back when it ends.
  class Lease {
   public:
    Lease(BackupSetLocks& locks, Key key) : locks_(locks), key_(std::move(key)) {}
    ~Lease() {
      const std::lock_guard lock(locks_.mutex_);
      locks_.leased_.erase(key_);
    }
    Lease(const Lease&) = delete;

   private:
    BackupSetLocks& locks_;
    const Key key_;
  };

  // Null while another job has the set.
  std::unique_ptr<Lease> tryLease(int64_t storageLocationDbId, const std::string& backupSetUUID) {
    Key key(storageLocationDbId, lowercase(backupSetUUID));  // some locations don't distinguish case
    const std::lock_guard lock(mutex_);
    if (!leased_.insert(key).second) return nullptr;
    return std::make_unique<Lease>(*this, std::move(key));
  }

 private:
  std::mutex mutex_;  // guards leased_
  std::set<Key> leased_;
};

}  // namespace kiv
