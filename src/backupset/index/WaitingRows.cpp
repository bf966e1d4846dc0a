/*
 * Collects the rows of packs, blobs and trees in memory and writes many of them in one
 * transaction. A pack goes from addPack() through add() to packIsStored(), and its rows queue in
 * rows_ in that order. takeRows() moves them to rowsBeingWritten_, write() inserts them, and
 * wereWritten() drops them after success; after a failure they stay for the next transaction.
 * Meanwhile find() and resolve() answer from memory. mutex_ guards the shared lists and is
 * released before any work on the database.
 */
#include "backupset/index/WaitingRows.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>

#include "backupset/index/BlobIndex.h"
#include "backupset/index/Schema.h"
#include "backupset/index/TreeIndex.h"
#include "core/base/ThreadIfAllowed.h"
#include "core/base/ZoLog.h"
#include "core/io/Descriptor.h"
#include "core/io/Files.h"

namespace kiv {

namespace {

// Each reference counts as a row. More would take much memory, fewer would write the same pages of the file more often.
constexpr size_t kManyRows = 40'000;
// Also the pause after a failed write.
constexpr std::chrono::seconds kLongestWait{3};
constexpr int64_t kPackDbIdsAtOnce = 1000;

}  // namespace

struct WaitingRows::Pack {
  // addPack() fills the first four fields by position, so their order matters.
  const int64_t dbId;
  const std::string relativePath, storageClass;
  const bool isLarge;

  // By kind: where each object begins, and the number of the first object that was not forgotten by forgetPlaces().
  std::array<std::vector<uint32_t>, 2> offsets = {};
  std::array<size_t, 2> firstKnown = {};

  // By kind and number: the row id of each written object. Only for blocks of the database.
  std::array<std::vector<int64_t>, 2> rowDbIds = {};

  // Set when the pack is stored.
  uint64_t size = 0;
  std::optional<std::string> itemChecksum = {};
  std::optional<Date> lockedUntil = {};
};

// The key only views strings of the row and its pack, so it is valid while the row stays where it
// is. Blobs are told apart by storage class, trees are not.
WaitingRows::Key WaitingRows::Row::key() const {
  return {blobLoc.blobIdentifier, kind == kBlob ? std::string_view(pack->storageClass) : std::string_view()};
}

WaitingRows::~WaitingRows() {
  // Stops and joins the thread, which uses the other members, before the last write.
  writer_ = {};
  if (const auto written = writeNow(); !written)
    LOG_ERROR("failed to write to {}: {}", database_.path(), written.error());
}

// --- Packs ---

Result<int64_t> WaitingRows::addPack(std::string relativePath, bool isLarge, std::string storageClass) {
  std::unique_lock lock(mutex_);
  if (nextPackDbId_ == endOfReservedPackDbIds_) {
    // Writing rows takes the mutex too, so it can't be held during a transaction. If two threads
    // reserve at once, the range set last replaces the other; the ids left over are skipped, and
    // none is given out twice.
    lock.unlock();
    const int64_t first =
        TRY(database_.inTransaction([](Connection& db) { return reservePackFileDbIds(db, kPackDbIdsAtOnce); }));
    lock.lock();
    nextPackDbId_ = first;
    endOfReservedPackDbIds_ = first + kPackDbIdsAtOnce;
  }
  const auto pack = std::make_shared<Pack>(nextPackDbId_++, std::move(relativePath), std::move(storageClass), isLarge);
  openPacks_[pack->dbId] = packsByPath_[pack->relativePath] = pack;
  packsToWrite_.push_back(pack);
  return pack->dbId;
}

Result<> WaitingRows::packWillBeStored(int64_t packDbId) {
  {
    const std::lock_guard lock(mutex_);
    // A pack that isn't in this list has its row already.
    if (std::ranges::none_of(packsToWrite_, [&](const auto& pack) { return pack->dbId == packDbId; })) return {};
  }
  return database_.inDatabase([&](Connection& db) { return writePacks(db); });
}

Result<> WaitingRows::packIsStored(int64_t packDbId, uint64_t size, std::optional<std::string> itemChecksum,
                                   std::optional<Date> lockedUntil) {
  const std::lock_guard lock(mutex_);
  const auto open = openPacks_.find(packDbId);
  if (open == openPacks_.end())
    return fail(kBackupSetDBErrorDomain, -1, fmt::format("pack file {} is not open", packDbId));
  open->second->size = size;
  open->second->itemChecksum = std::move(itemChecksum);
  open->second->lockedUntil = lockedUntil;
  // Queued behind the objects of the pack, so the pack is committed after they are inserted. From
  // here on add() refuses the pack.
  enter({.pack = std::move(open->second), .isPackStored = true});
  openPacks_.erase(open);
  return {};
}

// --- Objects in packs ---

Result<> WaitingRows::add(Kind kind, const BlobLoc& blobLoc, int64_t packDbId, std::vector<Reference> references) {
  std::unique_lock lock(mutex_);
  // From 120,000 rows on, the caller does the writing itself, which slows it down. If that fails,
  // the object is not added.
  if (waitingCount_ >= 3 * kManyRows) {
    // The writing thread can't keep up, or the disk is full.
    lock.unlock();
    TRY(writeNow());
    lock.lock();
  }
  const auto open = openPacks_.find(packDbId);
  if (open == openPacks_.end())
    return fail(kBackupSetDBErrorDomain, -1, fmt::format("pack file {} is not open for new objects", packDbId));
  // Objects of one kind must come with rising offsets, because resolve() does a binary search
  // here. The position in this list is the object's place and doesn't change.
  auto& offsets = open->second->offsets[kind];
  offsets.push_back(static_cast<uint32_t>(blobLoc.offset));
  enter({.pack = open->second,
         .kind = kind,
         .blobLoc = blobLoc,
         .references = std::move(references),
         .place = offsets.size() - 1});
  // The mutex is still held, so the last row is the one just entered.
  const Row& row = rows_.back();
  byIdentifier_[kind].erase(row.key());  // the old key points into an older row
  byIdentifier_[kind].emplace(row.key(), &row.blobLoc);
  return {};
}

void WaitingRows::enter(Row row) {
  // The caller holds the mutex. A tree with 5 references counts as 6.
  waitingCount_ += 1 + row.references.size();
  rows_.push_back(std::move(row));
  // The thread is woken for the first row and again from kManyRows on. In between, rows just
  // gather while its timed wait runs.
  if (rows_.size() != 1 && waitingCount_ < kManyRows) return;
  // If there can be no thread, the rows wait for whoever needs the index next.
  if (!writer_.joinable()) writer_ = threadIfAllowed([this](const std::stop_token& stop) { writeNowAndThen(stop); });
  rowsCame_.notify_all();
}

std::optional<BlobLoc> WaitingRows::find(Kind kind, std::string_view identifier, std::string_view storageClass) const {
  const std::lock_guard lock(mutex_);
  const auto found = byIdentifier_[kind].find({identifier, storageClass});
  if (found == byIdentifier_[kind].end()) return std::nullopt;
  // Copied under the mutex, since wereWritten() may free the row as soon as it is released.
  return *found->second;
}

bool WaitingRows::resolve(Reference& reference, const BlobLoc& blobLoc) const {
  const std::lock_guard lock(mutex_);
  const auto pack = packsByPath_.find(*blobLoc.relativePath);
  if (pack == packsByPath_.end()) return false;
  const auto& offsets = pack->second->offsets[reference.kind];
  // With offsets 0, 100 and 250, looking for 100 gives place 1. Looking for 150 stops at 250,
  // which is not equal, so the result is false.
  const auto found = std::ranges::lower_bound(offsets, blobLoc.offset);
  const size_t place = found - offsets.begin();
  if (found == offsets.end() || *found != blobLoc.offset || place < pack->second->firstKnown[reference.kind])
    return false;
  reference.pack = pack->second;
  reference.place = static_cast<int64_t>(place);
  return true;
}

void WaitingRows::forgetPlaces() {
  const std::lock_guard lock(mutex_);
  packsByPath_.clear();
  for (const auto& [dbId, pack] : openPacks_) {
    packsByPath_[pack->relativePath] = pack;
    // The offsets are kept, because their number gives the next object its place. After three
    // objects firstKnown is 3, so the next one, with place 3, can be resolved again.
    for (const Kind kind : {kBlob, kTree}) pack->firstKnown[kind] = pack->offsets[kind].size();
  }
}

// --- Writing ---

bool WaitingRows::isEmpty() const {
  const std::lock_guard lock(mutex_);
  return rows_.empty() && rowsBeingWritten_.empty() && packsToWrite_.empty();
}

Result<> WaitingRows::writePacks(Connection& db) {
  std::vector<std::shared_ptr<Pack>> packs;
  {
    const std::lock_guard lock(mutex_);
    packs = packsToWrite_;
  }
  if (packs.empty()) return {};
  TRY(db.savepoint([&]() -> Result<> {
    for (const auto& pack : packs)
      TRY(insertUncommittedPackFile(db, pack->dbId, pack->relativePath, pack->isLarge, pack->storageClass));
    return {};
  }));
  const std::lock_guard lock(mutex_);
  // addPack() may have appended packs since the copy was made, so only as many as were written are
  // dropped from the front.
  packsToWrite_.erase(packsToWrite_.begin(), packsToWrite_.begin() + static_cast<ptrdiff_t>(packs.size()));
  return {};
}

// Rows of a transaction that failed are still in rowsBeingWritten_, and go first.
void WaitingRows::takeRows() {
  const std::lock_guard lock(mutex_);
  // Splicing moves the list nodes without copying the rows, so the pointers and keys in
  // byIdentifier_ stay valid.
  rowsBeingWritten_.splice(rowsBeingWritten_.end(), rows_);
  // waitingCount_ still includes rows left from a failure: 100 of those and 50 new ones give 150.
  // If 30 more come during the write, wereWritten() leaves 30.
  beingWrittenCount_ = waitingCount_;
}

Result<> WaitingRows::write(Connection& db) {
  for (const Row& row : rowsBeingWritten_) TRY(write(db, row));
  return {};
}

Result<> WaitingRows::write(Connection& db, const Row& row) {
  Pack& pack = *row.pack;
  if (row.isPackStored) return commitPackFileWithDbId(db, pack.dbId, pack.size, pack.itemChecksum, pack.lockedUntil);

  References references;
  // Without a pack, place is the row id itself. With one, it is an index into rowDbIds, which is
  // filled because the object referred to was queued earlier.
  for (const auto& to : row.references)
    TRY(references.add(db, to, to.pack ? to.pack->rowDbIds[to.kind][to.place] : to.place));
  const int64_t dbId = row.kind == kTree
                           ? TRY(insertTreeWithBlobLoc(db, row.blobLoc, pack.dbId, kUnusedFolderUUID, references))
                           : TRY(insertPackedBlobLoc(db, row.blobLoc, pack.dbId));
  auto& dbIds = pack.rowDbIds[row.kind];
  // After a failed transaction the same place is written again, and the new id replaces the old
  // one.
  dbIds.resize(std::max(dbIds.size(), row.place + 1));
  dbIds[row.place] = dbId;
  return {};
}

void WaitingRows::wereWritten() {
  std::list<Row> written;  // freed without the mutex
  const std::lock_guard lock(mutex_);
  for (const Row& row : rowsBeingWritten_) {
    if (row.isPackStored) continue;
    auto& rows = byIdentifier_[row.kind];
    // The entry has to go before the row is freed, since its key and pointer lead into that row.
    const auto found = rows.find(row.key());
    // The same object may have come again.
    if (found != rows.end() && found->second == &row.blobLoc) rows.erase(found);
  }
  written.swap(rowsBeingWritten_);
  waitingCount_ -= std::exchange(beingWrittenCount_, 0);
}

Result<> WaitingRows::waitForDisk() {
  // Closing a descriptor drops all locks of this process on the file. SQLite has none on the log.
  const auto log = database_.path() + "-wal";
  const Descriptor descriptor(::open(log.c_str(), O_RDONLY | O_CLOEXEC));
  if (!descriptor) return fail(posixError(errno, "failed to open " + log));
  auto synced = syncToDisk(descriptor.get(), log);
  const std::lock_guard lock(mutex_);
  // The first failure is kept: a later sync that succeeds doesn't prove that the earlier data
  // reached the disk.
  if (disk_) disk_ = std::move(synced);
  return disk_;
}

Result<> WaitingRows::writeNow() {
  if (isEmpty()) return {};
  // The transaction has no statements of its own; it is there for the waiting rows.
  return database_.inDatabase([&](Connection& db) { return inTransaction(db, [] { return Result<>(); }); });
}

void WaitingRows::writeNowAndThen(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  // Waits for a first row without a limit, then at most three seconds for more to share its
  // transaction. Rows left at a stop are written by the destructor.
  while (rowsCame_.wait(lock, stop, [&] { return !rows_.empty(); }) && !stop.stop_requested()) {
    rowsCame_.wait_for(lock, stop, kLongestWait, [&] { return waitingCount_ >= kManyRows; });
    lock.unlock();
    // After an error the rows still wait. Whoever needs the index next will meet the error as well, and report it.
    auto written = writeNow();
    if (written) written = waitForDisk();
    if (!written) LOG_ERROR("failed to write to {}: {}", database_.path(), written.error());
    lock.lock();
    // The condition is never true, so new rows don't shorten this pause; a stop does.
    if (!written) rowsCame_.wait_for(lock, stop, kLongestWait, [] { return false; });
  }
}

}  // namespace kiv
