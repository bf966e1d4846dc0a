#pragma once

#include <map>
#include <span>
#include <string>
#include <vector>

#include "backupset/earlier/Snapshot.h"
#include "core/crypto/Decryptor.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// The version-6.0 backups of one plan, newest first. Pointers and spans from the list are valid until it changes.
//
//   /{plan}/snapshots/{5 digits}/{7 digits}.snapshot    seconds since 1970; JSON, LZ4-compressed, perhaps encrypted
class SnapshotList final {
 public:
  static constexpr std::string_view errorDomain = "SnapshotListErrorDomain";

  explicit SnapshotList(std::vector<Snapshot> snapshots, std::map<std::string, Error> damaged = {});

  // Reads the newest snapshots up to the limit, or all if it is 0. No decryptor for a backup set that is not encrypted.
  // Damaged snapshots are left out, unless all are; one that can't be fetched fails the whole.
  static Result<SnapshotList> read(const StorageLocationFS& slfs, const std::string& planUUID,
                                   const Decryptor* decryptor, size_t limit, OpDelegate* opDelegate);
  static Result<Snapshot> snapshotAtRelativePath(const StorageLocationFS& slfs, const std::string& relativePath,
                                                 const Decryptor* decryptor, OpDelegate* opDelegate);

  std::span<const Snapshot> reverseChronoSnapshots() const { return snapshots_; }
  const std::map<std::string, Error>& damaged() const { return damaged_; }  // those left out, by path
  // All functions that return a pointer give null when there is no such snapshot.
  const Snapshot* newestSnapshot() const { return snapshots_.empty() ? nullptr : &snapshots_.front(); }

  // --- Thinning ---

  std::optional<Date> oldestSnapshotCreationDate() const;
  size_t nonArchivedCount() const;
  const Snapshot* oldestNonArchivedSnapshot() const;
  // Never the last snapshot from the same folder of version 5, nor the last that isn't from version 5.
  const Snapshot* oldestAvailableSnapshotToDelete() const;
  // Created at these dates or between them.
  std::span<const Snapshot> reverseChronoSnapshotsBetween(Date from, Date to) const;
  const Snapshot* newestSnapshotBetween(Date from, Date to) const;
  std::vector<Snapshot> snapshotsNotInArray(std::span<const Snapshot> others) const;
  bool removeSnapshotWithRelativePath(const std::string& relativePath);  // false when there is none

 private:
  std::vector<Snapshot> snapshots_;
  std::map<std::string, Error> damaged_;
};

}  // namespace kiv
