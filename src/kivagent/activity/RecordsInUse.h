#pragma once

#include <cstdint>
#include <mutex>
#include <set>
#include <string>
#include <tuple>

#include "core/base/Date.h"

namespace kiv {

// The backup records that restores are reading. Whatever deletes a record, or its backup set, must ask here first. The
// agent has one of these; any thread may use it.
class RecordsInUse final {
 public:
  // Storage location, backup set, and the record's relative path.
  using Key = std::tuple<int64_t, std::string, std::string>;

  class Use {
   public:
    Use(RecordsInUse& records, Key key) : records_(records) {
      const std::lock_guard lock(records.mutex_);
      entry_ = records.keys_.insert(std::move(key));
    }
    ~Use() {
      const std::lock_guard lock(records_.mutex_);
      records_.keys_.erase(entry_);
    }
    Use(const Use&) = delete;

   private:
    RecordsInUse& records_;
    std::multiset<Key>::iterator entry_;
  };

  // Restores that began before this date have ended with the agent that ran them.
  const Date createdDate = now();

  bool contains(const Key& key) const {
    const std::lock_guard lock(mutex_);
    return keys_.contains(key);
  }
  bool containsAnyOf(int64_t storageLocationDbId, const std::string& backupSetUUID) const {
    const std::lock_guard lock(mutex_);
    const auto next = keys_.lower_bound({storageLocationDbId, backupSetUUID, ""});
    return next != keys_.end() && std::get<0>(*next) == storageLocationDbId && std::get<1>(*next) == backupSetUUID;
  }

 private:
  mutable std::mutex mutex_;  // guards keys_
  std::multiset<Key> keys_;   // two restores may read one record
};

}  // namespace kiv
