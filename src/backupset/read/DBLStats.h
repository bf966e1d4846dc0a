#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace kiv {

// Where the time of one rebuild of a backup set's index goes. The loader makes it and hands it to whoever does the
// work; any thread may record.
class DBLStats {
 public:
  enum Bucket {
    kDirectoryListing,
    kBackupRecordRead,
    kKiv5CacheWait,
    kTransaction,
    kTreeRead,
    kPackDownload,
    kNameLookup,
    kTreeLookup,
    kPackFileLookup,
    kPackedBlobLookup,
    kUnpackedBlobLookup,
    kRelativeDirLookup,
    kBucketCount,
  };
  struct Start {
    uint64_t nanos = 0;     // of a clock that stands still while the machine sleeps
    uint64_t cpuNanos = 0;  // of this thread
  };
  static Start start();

  DBLStats() : started_(start()) {}

  // Call on the thread that took the start.
  void recordBucket(Bucket bucket, Start start, std::optional<bool> hit = {});
  void addBytes(uint64_t count, Bucket bucket);
  uint64_t bytesInBucket(Bucket bucket) const;

  void beginStage(std::string name, uint64_t itemsProcessed);
  void endStageWithItemsProcessed(uint64_t itemsProcessed);  // does nothing if no stage is open

  std::string summary() const;  // call it on the thread that made the object

  // Runs a look-up and records it as a hit when its result has a value. The statistics may be absent.
  template <class Block>
  static auto measure(DBLStats* stats, Bucket bucket, Block&& lookUp) {
    if (!stats) return lookUp();
    const auto start = DBLStats::start();
    auto result = lookUp();
    stats->recordBucket(bucket, start, result.has_value());
    return result;
  }

 private:
  struct Counters {
    uint64_t count = 0, nanos = 0, cpuNanos = 0, hits = 0, misses = 0, bytes = 0;
  };
  struct Stage {
    std::string name;
    uint64_t startNanos, startItems;
  };

  const Start started_;
  mutable std::mutex mutex_;  // guards all below
  std::array<Counters, kBucketCount> buckets_;
  std::vector<std::string> stageLines_;
  std::optional<Stage> stage_;
};

}  // namespace kiv
