/*
 * Fetches a plan's snapshots from a storage location and picks among them for thinning. Reading
 * goes from the newest group directory to the oldest, in batches fetched in parallel, and each
 * file is decrypted, inflated and parsed in turn. The constructor sorts by date, newest first; the
 * lookups rely on this order, and removal keeps it. A failed fetch or a wrong password ends the
 * reading, while a damaged file is only noted under its path, as long as another one can be read.
 */
#include "backupset/earlier/SnapshotList.h"

#include <algorithm>
#include <ranges>

#include "core/base/InParallel.h"
#include "core/base/ZoLog.h"
#include "core/codec/LZ4Compressor.h"

namespace kiv {

namespace {

Result<Snapshot> snapshotWithData(ByteView stored, const Decryptor* decryptor) {
  // Owns the bytes that stored refers to after decryption, so it must live until they are
  // inflated.
  Bytes decrypted;
  // Without a decryptor, the magic at the start tells encrypted data from plain LZ4. The code is
  // kWrongPassword, because read gives up on that one but would take another for damage.
  if (decryptor)
    stored = decrypted = TRY(decryptor->decrypt(stored, true));
  else if (textOf(stored).starts_with(envelope::kMagic))
    return fail(SnapshotList::errorDomain, code::kWrongPassword, "no encryption password given");
  const Bytes text = TRY(LZ4Compressor::lz4Inflate(stored));
  const Json json = TRY(json::parse(text));
  return Snapshot::fromJSON(json);
}

}  // namespace

SnapshotList::SnapshotList(std::vector<Snapshot> snapshots, std::map<std::string, Error> damaged)
    : snapshots_(std::move(snapshots)), damaged_(std::move(damaged)) {
  // An empty date is less than any other, so snapshots without one come last. Those with equal
  // dates keep the order they were given in.
  std::ranges::stable_sort(snapshots_, std::greater(), &Snapshot::creationDate);
}

Result<SnapshotList> SnapshotList::read(const StorageLocationFS& slfs, const std::string& planUUID,
                                        const Decryptor* decryptor, size_t limit, OpDelegate* opDelegate) {
  using Read = std::optional<Result<Snapshot>>;  // the inner error is damage, which doesn't fail the whole
  std::vector<Snapshot> snapshots;
  std::map<std::string, Error> damaged;
  const std::string directory = fmt::format("/{}/snapshots", planUUID);
  const auto groups = TRY(slfs.itemsByNameIfPresent(directory, opDelegate));
  // Names are digits with leading zeros, so going backwards through them means newest first.
  for (const auto& [group, item] : groups | std::views::reverse) {
    if (!item.isDirectory || group == "@eaDir") continue;
    const auto files = TRY(slfs.itemsByNameIfPresent(directory + "/" + group, opDelegate));
    std::vector<std::string> paths;  // the newest one is last
    for (const auto& name : files | std::views::keys)
      if (name.ends_with(".snapshot")) paths.push_back(fmt::format("{}/{}/{}", directory, group, name));
    while (!paths.empty()) {
      if (limit > 0 && snapshots.size() == limit) return SnapshotList(std::move(snapshots), std::move(damaged));
      // Asks for just as many as are still wanted. Damaged ones don't count: with a limit of 3 and
      // one of the first three damaged, the next round fetches one older file. The check above
      // keeps the subtraction from reaching 0 or wrapping around.
      const size_t count = limit > 0 ? std::min(limit - snapshots.size(), paths.size()) : paths.size();
      // Takes the batch from the end, newest first; the resize then drops the same paths.
      const std::vector<std::string> next(paths.rbegin(), paths.rbegin() + static_cast<std::ptrdiff_t>(count));
      paths.resize(paths.size() - count);
      // Two layers of results: a file that can't be fetched is an outer error and ends everything
      // here, while one that can't be decoded is a value with an error inside.
      auto read = TRY(inParallel(next, [&](const std::string& path) -> Result<Read> {
        const Bytes stored = TRY(slfs.contentsOfFileAtRelativePath(path, nullptr, opDelegate));
        return Read(snapshotWithData(stored, decryptor));
      }));
      for (size_t i = 0; i < count; ++i) {
        if (*read[i]) {
          snapshots.push_back(**std::move(read[i]));
          continue;
        }
        const Error& error = read[i]->error();
        // The password is the same for all files, so this mustn't pass for damage to one of them.
        if (error.code() == code::kWrongPassword) return fail(error);
        LOG_ERROR("leaving out damaged snapshot {}: {}", next[i], error);
        damaged.emplace(next[i], error);
      }
    }
  }
  // The paths sort by time, so this is the error of the newest damaged file. A plan without any
  // snapshot files gives an empty list instead.
  if (snapshots.empty() && !damaged.empty()) return fail(damaged.rbegin()->second);
  return SnapshotList(std::move(snapshots), std::move(damaged));
}

Result<Snapshot> SnapshotList::snapshotAtRelativePath(const StorageLocationFS& slfs, const std::string& relativePath,
                                                      const Decryptor* decryptor, OpDelegate* opDelegate) {
  const Bytes stored = TRY(slfs.contentsOfFileAtRelativePath(relativePath, nullptr, opDelegate));
  return snapshotWithData(stored, decryptor);
}

// --- Thinning ---

std::optional<Date> SnapshotList::oldestSnapshotCreationDate() const {
  // Also empty when the last snapshot has no date.
  return snapshots_.empty() ? std::nullopt : snapshots_.back().creationDate;
}

size_t SnapshotList::nonArchivedCount() const {
  return static_cast<size_t>(std::ranges::count(snapshots_, false, &Snapshot::isArchived));
}

const Snapshot* SnapshotList::oldestNonArchivedSnapshot() const {
  const auto oldestFirst = snapshots_ | std::views::reverse;
  const auto found = std::ranges::find(oldestFirst, false, &Snapshot::isArchived);
  return found == oldestFirst.end() ? nullptr : &*found;
}

// Counts the snapshots that aren't archived by their version-5 bucket, those without a bucket
// forming a group of their own. The oldest one whose group has more than one is the answer, so
// archived snapshots neither count nor are chosen.
const Snapshot* SnapshotList::oldestAvailableSnapshotToDelete() const {
  std::map<std::optional<std::string>, size_t> counts;
  for (const Snapshot& snapshot : snapshots_) counts[snapshot.kiv5BucketUUID] += !snapshot.isArchived;
  for (const Snapshot& snapshot : snapshots_ | std::views::reverse)
    if (!snapshot.isArchived && counts[snapshot.kiv5BucketUUID] > 1) return &snapshot;
  return nullptr;
}

std::span<const Snapshot> SnapshotList::reverseChronoSnapshotsBetween(Date from, Date to) const {
  // Both ends are inclusive. The second search starts where the first ended, so a from later than
  // to gives an empty span. Snapshots without a date are less than from and never included.
  const auto first =
      std::ranges::find_if(snapshots_, [&](const Snapshot& snapshot) { return snapshot.creationDate <= to; });
  const auto end =
      std::find_if(first, snapshots_.end(), [&](const Snapshot& snapshot) { return snapshot.creationDate < from; });
  return {first, end};
}

const Snapshot* SnapshotList::newestSnapshotBetween(Date from, Date to) const {
  const auto found = reverseChronoSnapshotsBetween(from, to);
  return found.empty() ? nullptr : &found.front();
}

std::vector<Snapshot> SnapshotList::snapshotsNotInArray(std::span<const Snapshot> others) const {
  std::vector<Snapshot> result;
  std::ranges::copy_if(snapshots_, std::back_inserter(result), [&](const Snapshot& snapshot) {
    // Snapshots count as the same when their paths are equal, whatever else differs.
    return std::ranges::find(others, snapshot.relativePath, &Snapshot::relativePath) == others.end();
  });
  return result;
}

bool SnapshotList::removeSnapshotWithRelativePath(const std::string& relativePath) {
  const auto found = std::ranges::find(snapshots_, relativePath, &Snapshot::relativePath);
  if (found == snapshots_.end()) return false;
  snapshots_.erase(found);
  return true;
}

}  // namespace kiv
