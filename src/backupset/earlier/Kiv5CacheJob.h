#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <vector>

#include "backupset/earlier/PackSetDB.h"
#include "model/BlobKey.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// Copies the indexes of one pack set to this computer, as far as they are missing here. For a pack that has lost its
// index, makes a new one and stores it beside the pack. Kiv5CacheJobManager starts each job on a thread of its own.
class Kiv5CacheJob final : private Stoppable {
 public:
  static constexpr std::string_view errorDomain = "Kiv5CacheJobErrorDomain";

  // Only called when an index has to be made.
  using OpenKeySet = std::function<Result<KeySet>(const StorageLocationFS& slfs, OpDelegate* opDelegate)>;
  // For callers that have opened the key set already. The job gets a copy, since it may outlast the caller.
  static OpenKeySet opened(KeySet keySet) {
    return [keySet = std::move(keySet)](const StorageLocationFS&, OpDelegate*) -> Result<KeySet> { return keySet; };
  }

  // The job ends when the delegate says so, or after requestStop(). With `anew`, all indexes are copied again.
  Kiv5CacheJob(PackSetId id, StorageLocation location, const StorageServices& services, OpenKeySet openKeySet,
               OpDelegate& opDelegate, bool anew);

  const PackSetId& id() const { return id_; }
  void run();
  using Stoppable::requestStop, Stoppable::stopRequested;

  struct Status {
    std::string message = "Caching pack indexes";
    uint64_t processed = 0, total = 0;
    bool finished = false;
  };
  Status status() const;
  // For clients: the failures so far, if there are any.
  Result<Json> statusJSON() const;
  // Waits for the job's end. False if it still runs after this time.
  bool waitForEnd(std::chrono::milliseconds atMost) const;
  // After the job's end: why it failed as a whole, and errors of the packs whose objects are unknown.
  const std::optional<Error>& failure() const { return failure_; }
  const std::vector<Error>& packErrors() const { return packErrors_; }

 private:
  Result<> opShouldContinue() override;
  Result<> cacheIndexes();
  Result<std::set<std::string>> packsAtLocation(const StorageLocationFS& slfs);
  Result<> loadIndex(const StorageLocationFS& slfs, PackSetDB& database, const std::string& packSHA1);
  Result<> checkMadeIndex(const StorageLocationFS& slfs, const PackIndex& index);
  Result<> makeIndex(const StorageLocationFS& slfs, PackSetDB& database, const std::string& packSHA1);
  Result<std::shared_ptr<const Decryptor>> openDecryptor(const StorageLocationFS& slfs);

  const PackSetId id_;
  StorageLocation location_;
  const StorageServices& services_;
  const OpenKeySet openKeySet_;
  OpDelegate& opDelegate_;
  const bool anew_;

  std::mutex decryptorMutex_;  // guards decryptor_, and is held while it is made: the others wait
  std::optional<Result<std::shared_ptr<const Decryptor>>> decryptor_;

  mutable std::mutex mutex_;  // guards what follows
  mutable std::condition_variable ended_;
  Status status_;
  std::optional<Error> failure_;
  std::vector<Error> packErrors_;
};

}  // namespace kiv
