/*
 * Keeps the index rows that tell where copies of blobs lie: pack files, the blobs inside them, and
 * standalone objects. The BackupSetDB methods open a database block themselves, while the free
 * functions take a Connection and run in the block of their caller. New packs and packed blobs
 * first go to waitingRows_, so the lookup of packed blobs searches there before it asks the
 * database; standalone blobs go straight into a transaction. Paths are stored as a directory row
 * in relative_dirs plus a file name, so each insert of a file first gets the id of its directory.
 */
#include "backupset/index/BlobIndex.h"

#include <fmt/format.h>

#include "backupset/index/Names.h"
#include "backupset/index/Schema.h"
#include "core/base/Text.h"

namespace kiv {

namespace {

// Takes the query's Result as it is, so a failed query ends here with its own error. Only the
// first row is read: where several can match, the ORDER BY of the query picks the winner. The
// message comes from a callable, so it is built only when there is no row.
template <class Missing>
Result<int64_t> firstId(Result<Statement> statement, Missing&& missing) {
  auto row = TRY(std::move(statement));
  if (TRY(row.next())) return row.integer(0);
  return fail(kBackupSetDBErrorDomain, code::kNotFound, missing());
}

// For statements that address one row. An id or path without a row changes 0 rows and would
// otherwise pass unnoticed. The code is -1, so callers can tell this from kNotFound of the
// lookups.
Result<> requireOneRow(int64_t changed, std::string_view text) {
  if (changed != 1) return fail(kBackupSetDBErrorDomain, -1, std::string(text));
  return {};
}

}  // namespace

// Takes the valid copy with the highest row id. The storage class compared is that of the pack, as
// packed blobs are matched through their pack file. Finding nothing is a normal answer here and
// gives nullopt, not an error as in the functions that give a row id.
Result<std::optional<PackedBlobEntry>> BackupSetDB::blobLocForNewestValidPackedBlobWithBlobIdentifier(
    const std::string& blobIdentifier, const std::string& storageClass) {
  // Spares the query for an identifier that can't have a row yet.
  if (isNew(blobIdentifier)) return std::nullopt;
  // The query below can't see rows that still wait in memory, so they are searched first. Such an
  // entry carries only the place of the blob: its row id, committed flag and lock date keep their
  // defaults and tell nothing about a row.
  if (auto waiting = waitingRows_.find(WaitingRows::kBlob, blobIdentifier, storageClass))
    return PackedBlobEntry{.blobLoc = *std::move(waiting)};
  return database_->inDatabase([&](Connection& db) -> Result<std::optional<PackedBlobEntry>> {
    auto row = TRY(
        db.query("SELECT pfrd.path, pf.filename, pb.offset, pb.length, pb.stretch_encryption_key, pb.compression_type, "
                 "pb.id, pf.committed, pf.locked_until, pf.is_large_pack "
                 "FROM pack_files pf, relative_dirs pfrd, packed_blobs pb "
                 "WHERE pb.valid = 1 AND pf.id = pb.pack_file_id AND pf.relative_dir_id = pfrd.id "
                 "AND pb.blob_identifier = ? AND pf.storage_class = ? ORDER BY pb.id DESC LIMIT 1",
                 blobIdentifier, storageClass));
    if (!TRY(row.next())) return std::nullopt;
    // The numbers are positions in the SELECT above, so a column put in between shifts all that
    // follow. pathOf gets no positions: each query whose row it reads has the directory first and
    // the file name second.
    return PackedBlobEntry{.blobLoc = {.blobIdentifier = blobIdentifier,
                                       .isPacked = true,
                                       .isLargePack = row.integer(9) != 0,
                                       .relativePath = pathOf(row),
                                       .offset = row.unsignedInteger(2),
                                       .length = row.unsignedInteger(3),
                                       .stretchEncryptionKey = row.integer(4) != 0,
                                       .compressionType = static_cast<int32_t>(row.integer(5))},
                           .packedBlobDbId = row.integer(6),
                           .packFileIsCommitted = row.integer(7) != 0,
                           .lockedUntil = row.date(8)};
  });
}

// The id given back is the one to pass to insertPackedBlobLoc for each blob of this pack, and
// later to commitPackFileWithDbId.
Result<int64_t> BackupSetDB::insertUncommittedPackFileWithRelativePath(const std::string& relativePath,
                                                                       bool isLargePack,
                                                                       const std::string& storageClass) {
  return waitingRows_.addPack(relativePath, isLargePack, storageClass);
}

Result<> BackupSetDB::insertPackedBlobLoc(const BlobLoc& blobLoc, int64_t packFileDbId) {
  // Comes before the row is added: lookups stop early for an identifier that still counts as new,
  // and would miss this copy.
  willAdd(blobLoc.blobIdentifier);
  return waitingRows_.add(WaitingRows::kBlob, blobLoc, packFileDbId);
}

// Standalone blobs are written at once, so there are no waiting rows to search or to write here.
Result<std::optional<UnpackedBlobEntry>> BackupSetDB::validUnpackedBlobWithBlobIdentifier(
    const std::string& blobIdentifier, const std::string& storageClass) {
  if (isNew(blobIdentifier)) return std::nullopt;
  // Rows come in ascending order and only the first is read, so this gives the oldest valid copy,
  // where the lookup for packed blobs gives the newest. With valid copies in rows 1 and 2 the
  // answer is row 1, until that one is made invalid.
  return database_->inDatabase([&](Connection& db) -> Result<std::optional<UnpackedBlobEntry>> {
    auto row = TRY(db.query("SELECT rd.path, ub.filename, ub.length, ub.stretch_encryption_key, ub.compression_type, "
                            "ub.item_checksum, ub.id, ub.locked_until FROM unpacked_blobs ub, relative_dirs rd "
                            "WHERE ub.valid = 1 AND ub.relative_dir_id = rd.id AND ub.blob_identifier = ? "
                            "AND ub.storage_class = ? ORDER BY ub.id",
                            blobIdentifier, storageClass));
    if (!TRY(row.next())) return std::nullopt;
    UnpackedBlobEntry entry{.relativePath = pathOf(row),
                            .length = row.unsignedInteger(2),
                            .itemChecksum = row.optionalText(5),
                            .unpackedBlobDbId = row.integer(6),
                            .lockedUntil = row.date(7)};
    // NULL means that a listing added the row and nobody has told these values yet. They stay
    // unset, so that unknown is not taken for "not stretched" or for compression type 0.
    if (!row.isNull(3)) entry.stretchEncryptionKey = row.integer(3) != 0;
    if (!row.isNull(4)) entry.compressionType = static_cast<int32_t>(row.integer(4));
    return entry;
  });
}

// Walks the valid copies from the highest id down and stops at the first that has both values. If
// rows 1 and 2 are both incomplete, the result is id 2 without a blobLoc; once row 1 is completed,
// the result is row 1 with its blobLoc, although row 2 is newer.
Result<FoundUnpackedBlob> selectDbIdForNewestValidUnpackedBlobWithBlobIdentifier(Connection& db,
                                                                                 const std::string& blobIdentifier,
                                                                                 const std::string& storageClass) {
  auto row =
      TRY(db.query("SELECT rd.path, ub.filename, ub.length, ub.stretch_encryption_key, ub.compression_type, ub.id "
                   "FROM unpacked_blobs ub, relative_dirs rd WHERE ub.valid = 1 AND ub.relative_dir_id = rd.id "
                   "AND ub.blob_identifier = ? AND ub.storage_class = ? ORDER BY ub.id DESC",
                   blobIdentifier, storageClass));
  // Remembers the first row seen, which has the highest id, in case no copy turns out to be
  // complete.
  std::optional<int64_t> newest;
  while (TRY(row.next())) {
    if (!newest) newest = row.integer(5);
    // One missing value is enough to pass over a copy, since a BlobLoc has to state both.
    if (row.isNull(3) || row.isNull(4)) continue;
    return FoundUnpackedBlob{row.integer(5), BlobLoc{.blobIdentifier = blobIdentifier,
                                                     .relativePath = pathOf(row),
                                                     .length = row.unsignedInteger(2),
                                                     .stretchEncryptionKey = row.integer(3) != 0,
                                                     .compressionType = static_cast<int32_t>(row.integer(4))}};
  }
  // Reached only when no copy was complete. The caller still gets a row to refer to, but has to
  // cope with the absent blobLoc.
  if (newest) return FoundUnpackedBlob{*newest, std::nullopt};
  return fail(kBackupSetDBErrorDomain, code::kNotFound,
              fmt::format("unpacked blob {} ({}) not in backup set db", blobIdentifier, storageClass));
}

// The path is split the way the inserts split it: "/p/1.pack" is searched as directory "/p" and
// file name "1.pack". The committed flag is not compared, so a pack that is not stored yet is
// found too.
Result<int64_t> selectDbIdForPackFileWithRelativePath(Connection& db, std::string_view relativePath, DBLStats* stats) {
  return DBLStats::measure(stats, DBLStats::kPackFileLookup, [&] {
    return firstId(db.query("SELECT pf.id FROM relative_dirs rd, pack_files pf "
                            "WHERE rd.path = ? AND pf.relative_dir_id = rd.id AND pf.filename = ?",
                            stringByDeletingLastPathComponent(relativePath), lastPathComponent(relativePath)),
                   [&] { return fmt::format("pack file {} not found in database", relativePath); });
  });
}

// Matches the exact place: identifier, pack path, offset and length must all agree, so another
// copy of the same blob does not count. blobLoc.relativePath must be set, since it is dereferenced
// without a check.
Result<int64_t> selectDbIdForNewestValidPackedBlobLoc(Connection& db, const BlobLoc& blobLoc, DBLStats* stats) {
  return DBLStats::measure(stats, DBLStats::kPackedBlobLookup, [&] {
    return firstId(
        db.query("SELECT pb.id FROM packed_blobs pb, pack_files pf, relative_dirs rd WHERE pb.pack_file_id = pf.id "
                 "AND pb.blob_identifier = ? AND pf.relative_dir_id = rd.id AND rd.path = ? AND pf.filename = ? "
                 "AND pb.offset = ? AND pb.length = ? AND pb.valid = 1 ORDER BY pb.id DESC",
                 blobLoc.blobIdentifier, stringByDeletingLastPathComponent(*blobLoc.relativePath),
                 lastPathComponent(*blobLoc.relativePath), blobLoc.offset, blobLoc.length),
        [&] { return fmt::format("valid packed blob {} not found", blobLoc.description()); });
  });
}

// Differs from the lookup above in leaving out the valid flag, so it still finds a row after
// setValidForPackedBlobDbId has cleared it. Here too relativePath must be set.
Result<int64_t> selectDbIdForNewestPackedBlobLoc(Connection& db, const BlobLoc& blobLoc) {
  return firstId(
      db.query("SELECT pb.id FROM packed_blobs pb, pack_files pf, relative_dirs rd WHERE pb.pack_file_id = pf.id "
               "AND pb.blob_identifier = ? AND pf.relative_dir_id = rd.id AND rd.path = ? AND pf.filename = ? "
               "AND pb.offset = ? AND pb.length = ? ORDER BY pb.id DESC LIMIT 1",
               blobLoc.blobIdentifier, stringByDeletingLastPathComponent(*blobLoc.relativePath),
               lastPathComponent(*blobLoc.relativePath), blobLoc.offset, blobLoc.length),
      [&] { return fmt::format("packed blob {} not found", blobLoc.description()); });
}

// Without a storage class the parameter is NULL, and ifnull then compares the column with itself,
// so any class matches. There is no ORDER BY because a path has at most one row: the upserts below
// need a unique key on directory and file name.
Result<int64_t> selectDbIdForNewestValidUnpackedBlobWithRelativePath(Connection& db, std::string_view relativePath,
                                                                     std::optional<std::string_view> storageClass) {
  return firstId(
      db.query("SELECT ub.id FROM unpacked_blobs ub, relative_dirs rd WHERE ub.relative_dir_id = rd.id "
               "AND ub.filename = ? AND rd.path = ? AND ub.storage_class = ifnull(?, ub.storage_class) "
               "AND ub.valid = 1",
               lastPathComponent(relativePath), stringByDeletingLastPathComponent(relativePath), storageClass),
      [&] { return fmt::format("unpacked blob {} not found", relativePath); });
}

// Tries the row at the blob's own path first, and only then any valid copy with the same
// identifier. relativePath must be set.
Result<int64_t> selectDbIdForReferencedUnpackedBlobLoc(Connection& db, const BlobLoc& blobLoc,
                                                       std::string_view storageClass) {
  // Matters only for the second query and its message, as the first one doesn't compare the class.
  // For such a path the class passed in by the caller is ignored.
  if (blobLoc.relativePath->starts_with("glacier:")) storageClass = "GLACIER_VAULT";
  // Nodes name the oldest copy, which deduplication gave them. A reference to another copy would let clean-up remove
  // the one in use. The storage class is not compared, since that of the folder may have changed. Nor need the copy be
  // valid: nodes of unchanged files still name it, and without it their directory could not be stored.
  auto own = TRY(
      db.query("SELECT ub.id FROM unpacked_blobs ub, relative_dirs rd WHERE rd.path = ? AND ub.relative_dir_id = rd.id "
               "AND ub.filename = ? AND ub.blob_identifier = ?",
               stringByDeletingLastPathComponent(*blobLoc.relativePath), lastPathComponent(*blobLoc.relativePath),
               blobLoc.blobIdentifier));
  if (TRY(own.next())) return own.integer(0);
  // The path has no row with this identifier, so another copy has to stand in. This one must be
  // valid and of the given class, and the highest id wins.
  return firstId(db.query("SELECT id FROM unpacked_blobs WHERE blob_identifier = ? AND storage_class = ? AND valid = 1 "
                          "ORDER BY id DESC",
                          blobLoc.blobIdentifier, storageClass),
                 [&] { return fmt::format("unpacked blob {} ({}) not found", blobLoc.blobIdentifier, storageClass); });
}

// Matches the directory itself, not those below it; one that has no row gives an empty map rather
// than an error. No flags are compared, so uncommitted packs and invalid blobs are listed as well.
Result<std::map<std::string, uint64_t>> lengthsOfFiles(Connection& db, const std::string& directory) {
  // A name found in both tables ends up as one entry, with the length from the row read last.
  std::map<std::string, uint64_t> lengths;
  auto row = TRY(db.query("WITH dir AS (SELECT id FROM relative_dirs WHERE path = ?) "
                          "SELECT filename, length FROM pack_files WHERE relative_dir_id IN dir "
                          "UNION ALL SELECT filename, length FROM unpacked_blobs WHERE relative_dir_id IN dir",
                          directory));
  while (TRY(row.next())) lengths[row.text(0)] = row.unsignedInteger(1);
  return lengths;
}

// The new ids start above the highest one known from the sequence or from any object. With a
// sequence of 7, a highest pack id of 9 in packed_blobs and no trees, the first id is 10; a count
// of 3 reserves 10 to 12 and the next call starts at 13. Each ifnull is needed, because max with
// several arguments gives NULL in SQLite as soon as one of them is NULL. Reading and raising the
// sequence must happen in one transaction, or two callers could get the same ids.
Result<int64_t> reservePackFileDbIds(Connection& db, int64_t count) {
  // Objects may have lost the row of their pack. Another pack must not get its row id, and with it these objects.
  auto row = TRY(db.query("SELECT 1 + max(ifnull((SELECT seq FROM sqlite_sequence WHERE name = 'pack_files'), 0), "
                          "ifnull((SELECT max(pack_file_id) FROM packed_blobs), 0), "
                          "ifnull((SELECT max(pack_file_id) FROM trees), 0))"));
  // A SELECT without FROM gives exactly one row, so only an error matters here.
  TRY(row.next());
  const int64_t first = row.integer(0), last = first + count - 1;
  // SQLite adds the sequence row of a table at its first insert, so in a new database the UPDATE
  // changes 0 rows and the row has to be added by hand. Rows inserted later without an id then get
  // numbers above the reserved ones.
  if (!TRY(db.execute("UPDATE sqlite_sequence SET seq = ? WHERE name = 'pack_files'", last)))
    TRY(db.execute("INSERT INTO sqlite_sequence (name, seq) VALUES ('pack_files', ?)", last));
  return first;
}

// The caller chooses the row id, normally one from reservePackFileDbIds, so blobs can name their
// pack before this row is written. There is no conflict clause: a path or id in use is an error
// and leaves the existing row as it was.
Result<> insertUncommittedPackFile(Connection& db, int64_t dbId, const std::string& relativePath, bool isLargePack,
                                   const std::string& storageClass) {
  const auto dirDbId =
      TRY(selectOrInsertDbIdForRelativeDirWithPath(db, stringByDeletingLastPathComponent(relativePath)));
  // Size, checksum and lock date are not known before the pack is stored; commitPackFileWithDbId
  // fills them in.
  TRY(db.execute("INSERT INTO pack_files (id, relative_dir_id, filename, is_large_pack, storage_class, committed) "
                 "VALUES (?, ?, ?, ?, ?, 0)",
                 dbId, dirDbId, lastPathComponent(relativePath), isLargePack, storageClass));
  return {};
}

// If the path has a row already, only its committed flag and length change. Storage class, pack
// kind, checksum, lock date and version ids of that row stay, whatever is passed here: a STANDARD
// row remains STANDARD when this is called with GLACIER.
Result<int64_t> insertCommittedPackFileWithRelativePath(Connection& db, const std::string& relativePath,
                                                        bool isLargePack, const std::string& storageClass,
                                                        uint64_t size, const std::optional<std::string>& itemChecksum,
                                                        std::optional<Date> lockedUntil,
                                                        const std::optional<std::string>& versionIds) {
  const auto dirDbId =
      TRY(selectOrInsertDbIdForRelativeDirWithPath(db, stringByDeletingLastPathComponent(relativePath)));
  // RETURNING gives the id for an added and for an updated row alike, which the last inserted row
  // id could not do.
  return firstId(
      db.query("INSERT INTO pack_files (relative_dir_id, filename, is_large_pack, storage_class, length, committed, "
               "item_checksum, locked_until, version_ids) VALUES (?, ?, ?, ?, ?, 1, ?, ?, ?) "
               "ON CONFLICT (relative_dir_id, filename) DO UPDATE SET committed = 1, "
               "length = excluded.length RETURNING id",
               dirDbId, lastPathComponent(relativePath), isLargePack, storageClass, size, itemChecksum, lockedUntil,
               versionIds),
      [] { return "pack_files row not found after update"; });
}

// Does not ask whether the pack was committed before, so a second call replaces size, checksum and
// lock date. A missing row is an error, since the blobs of that pack would otherwise point to
// nothing.
Result<> commitPackFileWithDbId(Connection& db, int64_t packFileDbId, uint64_t size,
                                const std::optional<std::string>& itemChecksum, std::optional<Date> lockedUntil) {
  return requireOneRow(
      TRY(db.execute(
          "UPDATE pack_files SET committed = 1, length = ?, item_checksum = ?, locked_until = ? WHERE id = ?", size,
          itemChecksum, lockedUntil, packFileDbId)),
      "must update exactly 1 row to committed in pack_files");
}

// Can be repeated: the same blob at the same place gives the id of the row that is there. Only a
// row that clashes but differs in some attribute makes it fail.
Result<int64_t> insertPackedBlobLoc(Connection& db, const BlobLoc& blobLoc, int64_t packFileDbId) {
  const auto inserted =
      TRY(db.execute("INSERT INTO packed_blobs (pack_file_id, blob_identifier, offset, length, stretch_encryption_key, "
                     "compression_type, backup_folder_uuid) VALUES (?, ?, ?, ?, ?, ?, 'unused') ON CONFLICT DO NOTHING",
                     packFileDbId, blobLoc.blobIdentifier, blobLoc.offset, blobLoc.length, blobLoc.stretchEncryptionKey,
                     blobLoc.compressionType));
  // The last inserted row id belongs to this blob only if a row was really added. After a conflict
  // it would be that of some earlier insert.
  if (inserted) return db.lastInsertRowId();
  // Compares every attribute a reader needs to get at the data. The valid flag is neither compared
  // nor changed, so an invalid row is given back as it is.
  auto existing =
      TRY(db.query("SELECT id FROM packed_blobs WHERE pack_file_id = ? AND blob_identifier = ? AND offset = ? "
                   "AND length = ? AND stretch_encryption_key = ? AND compression_type = ?",
                   packFileDbId, blobLoc.blobIdentifier, blobLoc.offset, blobLoc.length, blobLoc.stretchEncryptionKey,
                   blobLoc.compressionType));
  if (TRY(existing.next())) return existing.integer(0);
  return fail(kBackupSetDBErrorDomain, -1, "insert failed; packed blob already exists but with different attributes");
}

// The object at this path has just been replaced, so an existing row takes over all the new
// values, even another blob identifier. It keeps its row id, and becomes valid and not deleted
// again. relativePath must be set.
Result<int64_t> insertValidUnpackedBlobLoc(Connection& db, const BlobLoc& blobLoc, const std::string& storageClass,
                                           const std::optional<std::string>& itemChecksum,
                                           std::optional<Date> lockedUntil,
                                           const std::optional<std::string>& versionIds) {
  const auto dirDbId =
      TRY(selectOrInsertDbIdForRelativeDirWithPath(db, stringByDeletingLastPathComponent(*blobLoc.relativePath)));
  return firstId(
      db.query("INSERT INTO unpacked_blobs (relative_dir_id, filename, storage_class, blob_identifier, length, "
               "stretch_encryption_key, compression_type, item_checksum, locked_until, version_ids) "
               "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (relative_dir_id, filename) DO UPDATE SET "
               "storage_class = excluded.storage_class, blob_identifier = excluded.blob_identifier, "
               "length = excluded.length, stretch_encryption_key = excluded.stretch_encryption_key, "
               "compression_type = excluded.compression_type, item_checksum = excluded.item_checksum, "
               "locked_until = excluded.locked_until, version_ids = excluded.version_ids, valid = 1, is_deleted = 0 "
               "RETURNING id",
               dirDbId, lastPathComponent(*blobLoc.relativePath), storageClass, blobLoc.blobIdentifier, blobLoc.length,
               blobLoc.stretchEncryptionKey, blobLoc.compressionType, itemChecksum, lockedUntil, versionIds),
      [] { return "unpacked_blobs row not found after update"; });
}

// Leaves encryption and compression out, which marks a new row as incomplete for the lookups
// above. For a path that has a row, only the valid flag is set: values learned earlier from a node
// are worth more than what the listing tells.
Result<int64_t> insertValidUnpackedBlobWithBlobIdentifier(Connection& db, const std::string& blobIdentifier,
                                                          const std::string& relativePath,
                                                          const std::string& storageClass, uint64_t length,
                                                          const std::optional<std::string>& itemChecksum) {
  const auto dirDbId =
      TRY(selectOrInsertDbIdForRelativeDirWithPath(db, stringByDeletingLastPathComponent(relativePath)));
  // The update on conflict is also what makes RETURNING give the id; DO NOTHING would return no
  // row.
  return firstId(
      db.query("INSERT INTO unpacked_blobs (storage_class, relative_dir_id, filename, blob_identifier, length, "
               "item_checksum) VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (relative_dir_id, filename) "
               "DO UPDATE SET valid = 1 RETURNING id",
               storageClass, dirDbId, lastPathComponent(relativePath), blobIdentifier, length, itemChecksum),
      [] { return "unpacked_blobs row not found after update"; });
}

// Gives the id of the row at the blob's path whether or not anything had to be filled in. A path
// without a valid row fails as not found.
Result<int64_t> updateNewestValidUnpackedBlobWithBlobLoc(Connection& db, const BlobLoc& blobLoc, DBLStats* stats) {
  return DBLStats::measure(stats, DBLStats::kUnpackedBlobLookup, [&]() -> Result<int64_t> {
    const auto dbId = TRY(selectDbIdForNewestValidUnpackedBlobWithRelativePath(db, *blobLoc.relativePath));
    // The first node to tell the values wins: once both are set, the condition matches nothing and
    // a later node can't change them. Changing 0 rows is therefore normal, and the count is not
    // checked.
    TRY(db.execute("UPDATE unpacked_blobs SET stretch_encryption_key = ?, compression_type = ? "
                   "WHERE id = ? AND (stretch_encryption_key IS NULL OR compression_type IS NULL)",
                   blobLoc.stretchEncryptionKey, blobLoc.compressionType, dbId));
    return dbId;
  });
}

Result<> BackupSetDB::insertValidUnpackedBlobLoc(const BlobLoc& blobLoc, const std::string& storageClass,
                                                 const std::optional<std::string>& itemChecksum,
                                                 std::optional<Date> lockedUntil,
                                                 const std::optional<std::string>& versionIds) {
  willAdd(blobLoc.blobIdentifier);
  return database_->inTransaction([&](Connection& db) -> Result<> {
    // The kiv:: is needed, since inside this method the plain name means the method itself and
    // hides the free function. The row id is dropped; only a failure is passed on.
    TRY(kiv::insertValidUnpackedBlobLoc(db, blobLoc, storageClass, itemChecksum, lockedUntil, versionIds));
    return {};
  });
}

// Unlike updateNewestValidUnpackedBlobWithBlobLoc, this overwrites values that are already known,
// and it also clears the unknown flag. The row need not be valid, but it must exist.
Result<> BackupSetDB::updateUnpackedBlobWithDbId(int64_t unpackedBlobDbId, bool stretchEncryptionKey,
                                                 int32_t compressionType) {
  return inTransaction([&](Connection& db) -> Result<> {
    const auto changed = TRY(db.execute(
        "UPDATE unpacked_blobs SET stretch_encryption_key = ?, compression_type = ?, unknown = 0 WHERE id = ?",
        stretchEncryptionKey, compressionType, unpackedBlobDbId));
    return requireOneRow(changed, fmt::format("failed to update unpacked blob id {}", unpackedBlobDbId));
  });
}

// --- Valid flags ---

Result<> BackupSetDB::setValidForPackedBlobDbId(bool valid, int64_t packedBlobDbId) {
  // Clearing the flag hides the copy from deduplication, but the row stays and can still be found
  // by its place. SQLite counts matched rows as changed, so setting the value a row already has
  // succeeds too.
  return inTransaction([&](Connection& db) -> Result<> {
    return requireOneRow(TRY(db.execute("UPDATE packed_blobs SET valid = ? WHERE id = ?", valid, packedBlobDbId)),
                         "must update exactly 1 row in packed_blobs");
  });
}

// The object of an invalid standalone blob may be removed next: nothing may find it again after a power cut.
Result<> BackupSetDB::setValidForUnpackedBlobDbId(bool valid, int64_t unpackedBlobDbId) {
  return inTransaction(
      [&](Connection& db) -> Result<> {
        return requireOneRow(
            TRY(db.execute("UPDATE unpacked_blobs SET valid = ? WHERE id = ?", valid, unpackedBlobDbId)),
            "must update exactly 1 row in unpacked_blobs");
      },
      Durability::full);
}

// Same as above for callers that know only the path, with the same need for full durability.
Result<> BackupSetDB::setValidForUnpackedBlobWithRelativePath(bool valid, const std::string& relativePath) {
  return inTransaction(
      [&](Connection& db) -> Result<> {
        // An unknown directory makes the subquery NULL, which equals nothing, so 0 rows change and
        // the call fails. The directory is only looked up, never added.
        const auto changed =
            TRY(db.execute("UPDATE unpacked_blobs SET valid = ? "
                           "WHERE relative_dir_id = (SELECT id FROM relative_dirs WHERE path = ?) AND filename = ?",
                           valid, stringByDeletingLastPathComponent(relativePath), lastPathComponent(relativePath)));
        return requireOneRow(changed, fmt::format("unexpected update of {} rows in unpacked_blobs table", changed));
      },
      Durability::full);
}

}  // namespace kiv
