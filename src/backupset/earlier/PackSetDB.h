#pragma once

#include <fmt/format.h>

#include <memory>
#include <optional>
#include <set>
#include <string>

#include "backupset/earlier/PackIndex.h"
#include "core/sqlite/Database.h"

namespace kiv {

// Names one pack set of a version-5 bucket. Its directory at the storage location is called {bucket}-{suffix}.
struct PackSetId {
  int64_t storageLocationDbId = 0;
  std::string computerUUID, bucketUUID;
  std::string suffix;        // "trees", "blobs" or "glacierblobs"
  uint32_t storageType = 1;  // where the packs are; trees have 1, whatever the bucket's type is

  bool operator==(const PackSetId&) const = default;
  // The same pack set, wherever its packs are.
  bool isSameExceptStorageType(PackSetId other) const {
    other.storageType = storageType;
    return other == *this;
  }
  std::string name() const { return bucketUUID + "-" + suffix; }
  bool isInVault() const { return storageType == 2; }
  std::string indexesDirectory() const { return fmt::format("/{}/packsets/{}", computerUUID, name()); }
  std::string packsDirectory() const { return (storageType == 3 ? "/glacier" : "") + indexesDirectory(); }
};

// The indexes of a pack set's packs, copied to this computer:
//
//   {application support}/cache.noindex/storageLocations/{storage location}/kiv5/packsets/{bucket}-{suffix}.db
//
// Earlier releases use the same file. It may go at any time. Any thread may use an object.
class PackSetDB final {
 public:
  static constexpr std::string_view errorDomain = "PackSetDBErrorDomain";

  // Begins a new one when it is damaged.
  static Result<std::unique_ptr<PackSetDB>> open(PackSetId id);

  const PackSetId& id() const { return id_; }

  struct Place {
    std::string packSHA1;
    std::optional<std::string> archiveId;  // of a pack in a vault
    uint64_t offset, dataLength;           // of its record in the pack; of its data
  };
  Result<std::optional<Place>> find(const std::string& objectSHA1);
  // The end of the last object in it.
  Result<uint64_t> sizeOfGlacierPackWithArchiveId(const std::string& archiveId);

  Result<std::set<std::string>> packSHA1s();
  // All or nothing. An object that is in another pack, too, keeps its first place. A pack whose index has no objects,
  // or not all, isn't known afterwards: the next job looks at it again.
  Result<> insert(const PackIndex& index);
  // For packs that are gone. As others may have objects that were entered for these, all packs count as unknown now.
  Result<> forget(const std::set<std::string>& packSHA1s);

 private:
  PackSetDB(PackSetId id, std::unique_ptr<Database> database) : id_(std::move(id)), database_(std::move(database)) {}

  const PackSetId id_;
  const std::unique_ptr<Database> database_;
};

}  // namespace kiv
