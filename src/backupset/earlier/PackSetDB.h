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
  // Compares everything but the place of the packs.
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
// Earlier releases use the same file. It may be deleted at any time. Any thread may use an object.
class PackSetDB final {
 public:
  static constexpr std::string_view errorDomain = "PackSetDBErrorDomain";

  // Opens the file, or begins a new one when it is damaged.
  static Result<std::unique_ptr<PackSetDB>> open(PackSetId id);

  const PackSetId& id() const { return id_; }

  struct Place {
    std::string packSHA1;
    std::optional<std::string> archiveId;  // of a pack in a vault
    uint64_t offset, dataLength;           // of the object's record in the pack; of its data
  };
  Result<std::optional<Place>> find(const std::string& objectSHA1);
  // The size of a pack up to the end of its last object; 0 when it isn't known.
  Result<uint64_t> sizeOfGlacierPackWithArchiveId(const std::string& archiveId);

  Result<std::set<std::string>> packSHA1s();
  // Enters an index, all or nothing. An object that is in another pack, too, keeps its first place. A pack whose index
  // has no objects, or not all, isn't known afterwards: the next job looks at it again.
  Result<> insert(const PackIndex& index);
  // Call for packs that are gone. Other packs may have the same objects, so all packs count as unknown afterwards.
  Result<> forget(const std::set<std::string>& packSHA1s);

 private:
  PackSetDB(PackSetId id, std::unique_ptr<Database> database) : id_(std::move(id)), database_(std::move(database)) {}

  const PackSetId id_;
  const std::unique_ptr<Database> database_;
};

}  // namespace kiv
