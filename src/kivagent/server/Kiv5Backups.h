#pragma once

#include <chrono>
#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "backupset/earlier/Kiv5Bucket.h"
#include "core/base/Json.h"
#include "model/BlobKey.h"

namespace kiv {

class KivServer;
struct OpenedKiv5Bucket;

// A folder of a version-5 backup, as clients name it.
struct Kiv5BucketRequest {
  int64_t storageLocationDbId = 0;
  std::string computerUUID, bucketUUID;
  std::optional<std::string> encryptionPassword;  // absent: the password that this computer has for the set's plan

  bool operator==(const Kiv5BucketRequest&) const = default;
};

// Lets clients look into version-5 backups that no plan has taken over. Any thread but the main queue.
class Kiv5Backups final {
 public:
  explicit Kiv5Backups(KivServer& server) : server_(server) {}

  // The settings of all buckets.
  Result<Json> buckets(const Kiv5BucketRequest& computer);
  Result<Kiv5Bucket> bucket(const Kiv5BucketRequest& request);
  // {"commits": newest first, "nextCommitSHA1", "error"}. A page begins at that commit and ends at the limit, if any.
  // Brings the indexes of trees up to date first.
  Result<Json> commits(const Kiv5BucketRequest& request, const std::optional<std::string>& startCommitSHA1,
                       std::optional<int64_t> limit);
  // Fails with -2 while the indexes of trees are not on this computer: start caching them, and ask again.
  Result<Json> tree(const Kiv5BucketRequest& request, const BlobKey& key);

  Result<> startCachingTreeIndexes(const Kiv5BucketRequest& request);
  Result<Json> treeIndexCachingStatus(const Kiv5BucketRequest& request);
  void cancelTreeIndexCaching(const Kiv5BucketRequest& request);

 private:
  Result<std::shared_ptr<OpenedKiv5Bucket>> open(const Kiv5BucketRequest& request);
  void closeUnused(const std::stop_token& stop);

  KivServer& server_;

  // Opening a bucket takes up to a second, and a client asks for many trees in a row. So buckets stay open for minutes.
  std::mutex mutex_;  // guards what follows
  std::condition_variable_any didOpen_;
  std::list<std::shared_ptr<OpenedKiv5Bucket>> opened_;
  std::jthread closer_;
};

}  // namespace kiv
