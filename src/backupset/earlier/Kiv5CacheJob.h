#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <vector>

#include "backupset/earlier/PackSetDB.h"
#include "model/BlobKey.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// Copies the indexes of one pack set to this computer: of the packs that the copy lacks. Where a pack has lost its
// index, makes a new one and stores it beside the pack. Kiv5CacheJobManager starts one, on a thread of its own.
class Kiv5CacheJob final : private Stoppable {
 public:
  static constexpr std::string_view errorDomain = "Kiv5CacheJobErrorDomain";

  // Only asked when an index has to be made.
  using OpenKeySet = std::function<Result<KeySet>(const StorageLocationFS& slfs, OpDelegate* opDelegate)>;
  // For who has opened it already. A copy, since the job may outlast whoever started it.
  static OpenKeySet opened(KeySet keySet) {
    return [keySet = std::move(keySet)](const StorageLocationFS&, OpDelegate*) -> Result<KeySet> { return keySet; };
  }

  // The delegate ends the job, as does requestStop(). One that works anew takes no index as copied yet.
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
  // Whether it has ended, after waiting at most so long.
  bool waitForEnd(std::chrono::milliseconds atMost) const;
  // Since its end: why it failed as a whole, and the packs whose objects are unknown.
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
