#pragma once

#include <array>
#include <condition_variable>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <unordered_map>
#include <vector>

#include "backupset/format/BlobLoc.h"
#include "core/sqlite/Database.h"

namespace kiv {

// The rows that the packs of a backup bring into the index: of the packs, and of the blobs and trees in them. With a
// transaction for each row, a first backup would spend most of its time waiting for the index. So the rows wait here,
// and a thread writes them all together: after a few seconds, or when there are many. Until then lookups find them
// here.
//
// The rows are written in the order in which they were added. Whenever the power goes, the file holds no tree without
// what it refers to, and no stored pack without its objects. The next run stores again what the file lacks. Only the
// row of a pack must be in the file before the pack is stored: clean-up would not find the pack otherwise.
//
// Belongs to one instance of BackupSetDB, and ends before its connection does. Any thread may call, unless a comment
// says otherwise.
class WaitingRows final {
 public:
  enum Kind { kBlob, kTree };

  explicit WaitingRows(Database& database) : database_(database) {}
  ~WaitingRows();  // writes what is left

  // --- Packs ---
  // The row id of the new pack.
  Result<int64_t> addPack(std::string relativePath, bool isLarge, std::string storageClass);
  // To be called before the pack's file is stored.
  Result<> packWillBeStored(int64_t packDbId);
  Result<> packIsStored(int64_t packDbId, uint64_t size, std::optional<std::string> itemChecksum,
                        std::optional<Date> lockedUntil);

  // --- Objects in packs ---
  // A reference from a tree, under a name: to a row that is in the file, or to an object in a pack of this backup,
  // whose row id may not be known yet.
  struct Pack;
  struct Reference {
    std::string name;
    uint64_t index = 0;
    Kind kind = kBlob;
    bool isPacked = true;
    std::shared_ptr<const Pack> pack;  // null: in the file
    int64_t place = 0;                 // the row id in the file, or the number among the pack's objects of that kind
  };
  // The objects of a pack are added in the order of their offsets. Only trees have references. After an error the
  // object was not added.
  Result<> add(Kind kind, const BlobLoc& blobLoc, int64_t packDbId, std::vector<Reference> references = {});
  // Finds an object whose row still waits. The storage class is that of a blob's pack; it doesn't matter for a tree.
  std::optional<BlobLoc> find(Kind kind, std::string_view identifier, std::string_view storageClass = {}) const;
  // Fills in pack and place, if the object is in a pack of this backup, whether its row is written or not.
  bool resolve(Reference& reference, const BlobLoc& blobLoc) const;
  // To be called when rows of blobs or trees are deleted.
  void forgetPlaces();

  // --- Writing, inside a block of the database ---
  bool isEmpty() const;
  // Makes all commits so far survive a power cut. Others can use the index meanwhile, which SQLite's own way of waiting
  // would not allow. After one failure it always fails: the operating system reports lost data only once.
  Result<> waitForDisk();
  // Runs the block in a transaction that first writes all waiting rows.
  template <class Block>
  auto inTransaction(Connection& db, Block&& block) -> std::invoke_result_t<Block> {
    takeRows();  // first, so that the packs of all these rows are written before them
    TRY(writePacks(db));
    auto result = db.savepoint([&]() -> std::invoke_result_t<Block> {
      TRY(write(db));
      return block();
    });
    if (result.has_value()) wereWritten();
    return result;
  }

 private:
  using Key = std::pair<std::string_view, std::string_view>;  // identifier and storage class
  struct KeyHash {
    size_t operator()(const Key& key) const { return std::hash<std::string_view>()(key.first); }
  };
  struct Row {
    std::shared_ptr<Pack> pack;
    bool isPackStored = false;  // the row marks the pack as stored, and is not one of its objects
    Kind kind = kBlob;
    BlobLoc blobLoc = {};
    std::vector<Reference> references = {};
    size_t place = 0;

    Key key() const;
  };

  void takeRows();
  Result<> writePacks(Connection& db);
  Result<> write(Connection& db);
  static Result<> write(Connection& db, const Row& row);
  void wereWritten();
  Result<> writeNow();
  void writeNowAndThen(const std::stop_token& stop);
  void enter(Row row);  // with the mutex held

  Database& database_;

  mutable std::mutex mutex_;  // guards all below; taken inside blocks of the database, never the other way round
  std::condition_variable_any rowsCame_;
  std::list<Row> rows_;
  std::list<Row> rowsBeingWritten_;  // read without the mutex by the block that writes them
  size_t waitingCount_ = 0;          // rows and references in both lists
  size_t beingWrittenCount_ = 0;     // rows and references in the second list
  std::array<std::unordered_map<Key, const BlobLoc*, KeyHash>, 2> byIdentifier_;  // objects in both lists, by kind

  int64_t nextPackDbId_ = 0, endOfReservedPackDbIds_ = 0;
  std::vector<std::shared_ptr<Pack>> packsToWrite_;
  std::map<int64_t, std::shared_ptr<Pack>> openPacks_;  // not stored yet
  std::unordered_map<std::string, std::shared_ptr<Pack>> packsByPath_;

  Result<> disk_;  // the first failure of waitForDisk(), if there was one

  std::jthread writer_;
};

}  // namespace kiv
