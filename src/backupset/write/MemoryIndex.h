/*
 * Keeps the rows of a backup set's index in ordered maps and answers lookups, insertions and
 * clean-up queries by walking them. A pack is opened first, takes blobs and trees, and is then
 * committed; a tree or record can be inserted only once the objects its nodes name have rows.
 * Trees and records hold the ids of those objects, and removal follows these ids: when a record is
 * deleted its trees can become free, then their blobs, then the packs left without rows. Lookups
 * by identifier skip rows marked invalid, which stay in the maps until they are deleted.
 */
#pragma once

#include <algorithm>
#include <map>
#include <mutex>
#include <ranges>
#include <set>

#include "backupset/write/BackupSetIndex.h"

namespace kiv {

// The index of a backup set in memory, for tests. It refuses what the real one refuses, and knows copies in packs that
// are not stored yet. Slow with many objects.
class MemoryIndex final : public BackupSetIndex {
 public:
  struct PackFile {
    std::string relativePath, storageClass;
    // Once this is set, checkOpenPack refuses further blobs and trees for the pack.
    bool committed = false;
    uint64_t size = 0;
    std::optional<Date> lockedUntil;
  };
  // A row for a blob or a tree inside a pack. The storage class is not kept here, so lookups take
  // it from the pack.
  struct PackedObject {
    BlobLoc blobLoc;
    int64_t packFileDbId = 0;
    std::set<int64_t> references;  // of a tree
    bool valid = true;
  };
  // An object with a path of its own. Insertion reuses the row that already has the path, so there
  // is one row per path.
  struct UnpackedBlob {
    UnpackedBlobEntry entry;
    std::string blobIdentifier, storageClass;
    std::optional<std::string> versionIds;
    bool valid = true;
  };
  struct Record {
    std::string backupFolderUUID;
    std::optional<Date> creationDate;
    std::set<int64_t> references;
  };
  // Tests may look and change. Row ids are unique among all of them.
  std::recursive_mutex mutex;  // guards all
  std::map<int64_t, PackFile> packFiles;
  std::map<int64_t, PackedObject> packedBlobs, trees;
  std::map<int64_t, UnpackedBlob> unpackedBlobs;
  std::map<std::string, Record> records;  // by relative path
  // No method here changes this; it stays 0 until a test sets it.
  uint64_t unreadableRecords = 0;

  // --- Looking up ---

  Result<std::optional<PackedBlobEntry>> blobLocForNewestValidPackedBlobWithBlobIdentifier(
      const std::string& blobIdentifier, const std::string& storageClass) override {
    const std::lock_guard lock(mutex);
    const auto found = newest(packedBlobs, [&](const PackedObject& blob) {
      return blob.valid && blob.blobLoc.blobIdentifier == blobIdentifier &&
             packFiles[blob.packFileDbId].storageClass == storageClass;
    });
    if (!found) return std::nullopt;
    const PackedObject& blob = packedBlobs[found];
    const PackFile& pack = packFiles[blob.packFileDbId];
    // A blob in a pack that is still open is found too, but with 0 in place of its row id.
    return PackedBlobEntry{blob.blobLoc, pack.committed ? found : 0, pack.committed, pack.lockedUntil};
  }
  Result<std::optional<UnpackedBlobEntry>> validUnpackedBlobWithBlobIdentifier(
      const std::string& blobIdentifier, const std::string& storageClass) override {
    const std::lock_guard lock(mutex);
    // This walks upwards, so among several valid copies the one with the lowest id is the answer,
    // unlike the lookups that use newest.
    for (const auto& [id, blob] : unpackedBlobs)
      if (blob.valid && blob.blobIdentifier == blobIdentifier && blob.storageClass == storageClass) return blob.entry;
    return std::nullopt;
  }
  Result<std::optional<BlobLoc>> blobLocForNewestValidTreeWithBlobIdentifier(
      const std::string& blobIdentifier) override {
    const std::lock_guard lock(mutex);
    const auto found = newest(
        trees, [&](const PackedObject& tree) { return tree.valid && tree.blobLoc.blobIdentifier == blobIdentifier; });
    return found ? std::optional(trees[found].blobLoc) : std::nullopt;
  }
  Result<std::vector<std::string>> reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
      const std::string& backupFolderUUID, bool) override {
    const std::lock_guard lock(mutex);
    std::vector<std::string> paths;
    for (const auto& [path, record] : records | std::views::reverse)  // paths are ordered like dates
      if (record.backupFolderUUID == backupFolderUUID) paths.push_back(path);
    return paths;
  }
  Result<uint64_t> totalStoredBytes() override {
    const std::lock_guard lock(mutex);
    uint64_t total = 0;
    // A pack adds 0 until it is committed, as its size is set only then.
    for (const auto& [id, pack] : packFiles) total += pack.size;
    for (const auto& [id, blob] : unpackedBlobs) total += blob.entry.length;
    return total;
  }
  Result<uint64_t> countOfUnreadableBackupRecords() override { return unreadableRecords; }

  // --- Changing ---

  Result<> updateUnpackedBlobWithDbId(int64_t unpackedBlobDbId, bool stretchEncryptionKey, int32_t compressionType,
                                      bool) override {
    return change(unpackedBlobs, unpackedBlobDbId, [&](UnpackedBlob& blob) {
      blob.entry.stretchEncryptionKey = stretchEncryptionKey;
      blob.entry.compressionType = compressionType;
    });
  }
  Result<> setValidForPackedBlobDbId(bool valid, int64_t packedBlobDbId) override {
    // The row stays, and so do references to it. Lookups by identifier pass over it, but objectAt
    // still finds it.
    return change(packedBlobs, packedBlobDbId, [&](PackedObject& blob) { blob.valid = valid; });
  }
  Result<> setValidForUnpackedBlobDbId(bool valid, int64_t unpackedBlobDbId) override {
    return change(unpackedBlobs, unpackedBlobDbId, [&](UnpackedBlob& blob) { blob.valid = valid; });
  }
  Result<> setValidForUnpackedBlobWithRelativePath(bool valid, const std::string& relativePath) override {
    const std::lock_guard lock(mutex);
    // The lock is already held here and change takes it again, which is why the mutex is
    // recursive. Finding the row and changing it are thus one step for other threads. Invalid rows
    // are found as well, so a blob can be made valid again by its path.
    return change(unpackedBlobs, unpackedBlobAt(relativePath), [&](UnpackedBlob& blob) { blob.valid = valid; });
  }
  Result<> setValidForTreeWithBlobLoc(bool valid, const BlobLoc& blobLoc) override {
    const std::lock_guard lock(mutex);
    return change(trees, objectAt(trees, blobLoc), [&](PackedObject& tree) { tree.valid = valid; });
  }
  Result<> updateLockedUntilForUnpackedBlobWithRelativePath(const std::string& relativePath, Date date) override {
    const std::lock_guard lock(mutex);
    // Only a valid row will do here. Without one the id is 0, and change fails because no row has
    // that id.
    const int64_t id = newest(
        unpackedBlobs, [&](const UnpackedBlob& blob) { return blob.valid && blob.entry.relativePath == relativePath; });
    return change(unpackedBlobs, id, [&](UnpackedBlob& blob) { blob.entry.lockedUntil = date; });
  }

  // --- Adding ---

  Result<> insertValidUnpackedBlobLoc(const BlobLoc& blobLoc, const std::string& storageClass,
                                      const std::optional<std::string>& itemChecksum, std::optional<Date> lockedUntil,
                                      const std::optional<std::string>& versionIds) override {
    const std::lock_guard lock(mutex);
    // A blob stored again at the same path replaces the old row but keeps its id, so trees and
    // records that refer to it still do. The new row is valid even if the old one was not. The
    // location must have a relative path.
    int64_t id = unpackedBlobAt(*blobLoc.relativePath);
    if (!id) id = ++lastId_;
    unpackedBlobs[id] = {{*blobLoc.relativePath, blobLoc.length, blobLoc.stretchEncryptionKey, blobLoc.compressionType,
                          itemChecksum, id, lockedUntil},
                         blobLoc.blobIdentifier,
                         storageClass,
                         versionIds};
    return {};
  }
  Result<int64_t> insertUncommittedPackFileWithRelativePath(const std::string& relativePath, bool,
                                                            const std::string& storageClass) override {
    const std::lock_guard lock(mutex);
    // The returned id is what later insertions and the commit must name. Two calls with the same
    // path make two rows.
    packFiles[++lastId_] = {relativePath, storageClass};
    return lastId_;
  }
  Result<> insertPackedBlobLoc(const BlobLoc& blobLoc, int64_t packFileDbId) override {
    const std::lock_guard lock(mutex);
    TRY(checkOpenPack(blobLoc, packFileDbId));
    // A blob that is already in another pack gets a further row; the lookup then prefers this one
    // as long as it is valid.
    packedBlobs[++lastId_] = {blobLoc, packFileDbId};
    return {};
  }
  Result<> insertTree(const Tree& tree, const BlobLoc& blobLoc, int64_t packFileDbId,
                      const std::string& storageClass) override {
    const std::lock_guard lock(mutex);
    TRY(checkOpenPack(blobLoc, packFileDbId));
    std::set<int64_t> references;
    // Blobs and subtrees must be inserted before the tree that names them. The ids are gathered in
    // a local set, so an unknown child makes the call fail with the index unchanged.
    for (const auto& child : tree.children()) TRY(addReferences(*child.node, storageClass, references));
    trees[++lastId_] = {blobLoc, packFileDbId, std::move(references)};
    return {};
  }
  Result<> commitPackFileWithDbId(int64_t packFileDbId, uint64_t size, const std::optional<std::string>&,
                                  std::optional<Date> lockedUntil) override {
    return change(packFiles, packFileDbId, [&](PackFile& pack) {
      pack.committed = true;
      pack.size = size;
      pack.lockedUntil = lockedUntil;
    });
  }
  Result<> insertBackupRecord(const BackupRecord& record, const std::optional<std::string>&) override {
    const std::lock_guard lock(mutex);
    if (!record.node) return fail(kErrorDomain, -1, "record without a node");
    std::set<int64_t> references;
    TRY(addReferences(*record.node, record.storageClass, references));
    // If there is already a record at this path, it stays as it is and the call still succeeds.
    records.try_emplace(record.relativePath(), record.backupFolderUUID, record.creationDate, std::move(references));
    return {};
  }

  // --- Removing ---

  Result<> deleteBackupRecordWithRelativePath(const std::string& relativePath) override {
    const std::lock_guard lock(mutex);
    // Only the record goes. What it referred to stays until the calls below remove it.
    return records.erase(relativePath) ? Result<>() : missing("record " + relativePath);
  }
  Result<UnreferencedTrees> unreferencedTreeBlobLocsBelowTreeDbId(int64_t treeDbId, int limit) override {
    const std::lock_guard lock(mutex);
    UnreferencedTrees found{.highestTreeDbId = treeDbId};
    for (const auto& [id, tree] : trees | std::views::reverse) {
      // Trees come in descending order of id. The answer carries the highest id found, not the
      // lowest, so that the search can go on from there: if 8 and 5 are free and 8 refers to 6, a
      // call with 9 gives 8 and 5 and the id 8. After both are deleted, a call with 8 finds 6,
      // which one with 5 would miss. If nothing is found, the id is the one passed in.
      if (id >= treeDbId || isReferenced(id) || found.blobLocs.size() == static_cast<size_t>(limit)) continue;
      if (found.blobLocs.empty()) found.highestTreeDbId = id;
      found.blobLocs.push_back(tree.blobLoc);
    }
    return found;
  }
  Result<> deleteTreesWithBlobLocs(const std::vector<BlobLoc>& blobLocs) override {
    const std::lock_guard lock(mutex);
    for (const auto& blobLoc : blobLocs) {
      const int64_t id = objectAt(trees, blobLoc);
      // A parent must come before its subtrees in the list, since its references count until it is
      // erased. A failure ends the loop, and trees erased before it stay erased.
      if (!id || isReferenced(id)) return missing("unreferenced tree " + blobLoc.description());
      trees.erase(id);
    }
    return {};
  }
  Result<> deleteUnreferencedPackedBlobs() override {
    const std::lock_guard lock(mutex);
    // Neither validity nor the state of the pack matters. A blob whose tree is not inserted yet
    // counts as unreferenced, so running this in between would make insertTree fail with an
    // unknown object.
    std::erase_if(packedBlobs, [&](const auto& row) { return !isReferenced(row.first); });
    return {};
  }
  Result<std::vector<UnreferencedFile>> unreferencedPackFilesWithIncludeUnknown(bool) override {
    const std::lock_guard lock(mutex);
    std::vector<UnreferencedFile> files;
    for (const auto& [id, pack] : packFiles) {
      const auto isIn = [&](const auto& row) { return row.second.packFileDbId == id; };
      // Any row keeps its pack, even an unreferenced or invalid one, so deleteTreesWithBlobLocs
      // and deleteUnreferencedPackedBlobs must run first for a pack to become free.
      if (!std::ranges::any_of(packedBlobs, isIn) && !std::ranges::any_of(trees, isIn) && !isLocked(pack.lockedUntil))
        files.push_back({pack.relativePath, {}});
    }
    return files;
  }
  Result<> deletePackFileWithRelativePath(const std::string& relativePath) override {
    const std::lock_guard lock(mutex);
    // A path without a pack is no error here, unlike with unpacked blobs. Rows of blobs and trees
    // in the pack are not touched.
    std::erase_if(packFiles, [&](const auto& row) { return row.second.relativePath == relativePath; });
    return {};
  }
  Result<std::vector<UnreferencedFile>> unreferencedUnpackedBlobsWithIncludeUnknown(bool includeUnknown) override {
    const std::lock_guard lock(mutex);
    std::vector<UnreferencedFile> files;
    for (const auto& [id, blob] : unpackedBlobs)
      if (!isReferenced(id) && !isLocked(blob.entry.lockedUntil) && (includeUnknown || blob.entry.compressionType))
        files.push_back({blob.entry.relativePath, blob.versionIds});
    return files;
  }
  Result<> deleteUnpackedBlobWithRelativePath(const std::string& relativePath) override {
    const std::lock_guard lock(mutex);
    // If the path is unknown the id is 0, nothing is erased and the call fails. References are not
    // checked; callers get suitable paths from unreferencedUnpackedBlobsWithIncludeUnknown.
    return unpackedBlobs.erase(unpackedBlobAt(relativePath)) ? Result<>() : missing("blob " + relativePath);
  }

 private:
  static constexpr std::string_view kErrorDomain = "BackupSetDBErrorDomain";
  // Code -2 is for removals: the row is not there or, for a tree, is still referred to. Refused
  // insertions and changes use other codes.
  static std::unexpected<Error> missing(const std::string& what) { return fail(kErrorDomain, -2, what + " not found"); }
  // No date means not locked; a lock that ends exactly now still holds.
  static bool isLocked(std::optional<Date> until) { return until && *until >= now(); }

  // These give the id of the newest row that fits; 0 is none.
  static int64_t newest(const auto& rows, auto&& fits) {
    // The maps are ordered by id and ids only grow, so the first fit from the end is the row
    // inserted last.
    for (const auto& [id, row] : rows | std::views::reverse)
      if (fits(row)) return id;
    return 0;
  }
  static int64_t objectAt(const std::map<int64_t, PackedObject>& rows, const BlobLoc& blobLoc) {
    // Compares whole locations with the equality of BlobLoc and does not ask whether the row is
    // valid.
    return newest(rows, [&](const PackedObject& object) { return object.blobLoc == blobLoc; });
  }
  int64_t unpackedBlobAt(const std::string& relativePath) const {
    return newest(unpackedBlobs, [&](const UnpackedBlob& blob) { return blob.entry.relativePath == relativePath; });
  }

  Result<> change(auto& rows, int64_t id, auto&& apply) {
    const std::lock_guard lock(mutex);
    const auto row = rows.find(id);
    if (row == rows.end()) return fail(kErrorDomain, -1, "must update exactly 1 row");
    apply(row->second);
    return {};
  }

  Result<> checkOpenPack(const BlobLoc& blobLoc, int64_t packFileDbId) const {
    const auto pack = packFiles.find(packFileDbId);
    // The path must match as well as the id, or the index would hold a location in one file under
    // the row of another.
    if (pack != packFiles.end() && !pack->second.committed && pack->second.relativePath == *blobLoc.relativePath)
      return {};
    return fail(kErrorDomain, -1, "pack is not open: " + blobLoc.description());
  }

  Result<> addReferences(const Node& node, const std::string& storageClass, std::set<int64_t>& references) const {
    const auto add = [&](int64_t id, const BlobLoc& blobLoc) -> Result<> {
      // An id of 0 from a search ends up here, with a code of its own that tells an unknown object
      // from other refusals.
      if (!id) return fail(kErrorDomain, kUnknownObject, "unknown object " + blobLoc.description());
      references.insert(id);
      return {};
    };
    const auto addBlob = [&](const BlobLoc& blobLoc) {
      // A packed blob must be known at exactly this location; there is no search for another copy.
      if (blobLoc.isPacked) return add(objectAt(packedBlobs, blobLoc), blobLoc);
      const auto isCopy = [&](const UnpackedBlob& blob) {
        return blob.valid && blob.blobIdentifier == blobLoc.blobIdentifier;
      };
      // The row at the blob's own path is preferred, whatever its storage class. If it is gone,
      // invalid or holds another blob, the newest valid copy in the given storage class takes its
      // place. The reference then keeps that copy, not the path the node names.
      const int64_t own = unpackedBlobAt(*blobLoc.relativePath);
      if (own && isCopy(unpackedBlobs.at(own))) return add(own, blobLoc);
      return add(newest(unpackedBlobs,
                        [&](const UnpackedBlob& blob) { return isCopy(blob) && blob.storageClass == storageClass; }),
                 blobLoc);
    };
    if (node.treeBlobLoc) TRY(add(objectAt(trees, *node.treeBlobLoc), *node.treeBlobLoc));
    for (const auto& blobLoc : node.dataBlobLocs) TRY(addBlob(blobLoc));
    for (const auto& blobLoc : node.xattrsBlobLocs) TRY(addBlob(blobLoc));
    if (node.aclBlobLoc) TRY(addBlob(*node.aclBlobLoc));
    return {};
  }

  bool isReferenced(int64_t id) const {
    // Ids of trees, packed and unpacked blobs share one set, which works only because no two rows
    // have the same id. Each call walks all trees and records.
    const auto refers = [&](const auto& row) { return row.second.references.contains(id); };
    return std::ranges::any_of(trees, refers) || std::ranges::any_of(records, refers);
  }

  // Raised before each use, so the first id is 1 and 0 stays free to mean none. Ids of deleted
  // rows are not given out again, so an old id can't reach a newer row.
  int64_t lastId_ = 0;
};

}  // namespace kiv
