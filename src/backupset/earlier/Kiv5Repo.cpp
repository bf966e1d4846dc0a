/*
 * Finds and reads the commits, trees and blobs of one bucket by their SHA-1. Commits and trees are
 * looked up in the first pack set only. Blobs are looked up in the other pack sets, and when no
 * pack has them, as single files in directories that depend on the provider. readBlob, blobLoc and
 * likelyBlobLoc share these two steps and differ in what they do with the possible paths. Several
 * methods pick a pack set by its position, so the order that packSets gives must stay.
 */
#include "backupset/earlier/Kiv5Repo.h"

#include <algorithm>

#include "backupset/earlier/Kiv5KeySet.h"
#include "backupset/earlier/Kiv5Records.h"
#include "backupset/read/Kiv5PackRecord.h"

namespace kiv {
namespace {

// A directory where a provider's locations may have blobs that are files by themselves. Lists begin with the likeliest.
struct ObjectsDirectory {
  std::string_view name;
  int levels;  // of subdirectories, named after the first digits

  // Each level moves two digits from the file's name to a directory. With 2 levels, "abcdef..."
  // becomes /{computer}/objects/ab/cd/ef..., and with 0 it becomes /{computer}/objects/abcdef...
  std::string path(std::string_view computerUUID, std::string_view sha1) const {
    std::string path = fmt::format("/{}/{}", computerUUID, name);
    for (int level = 0; level < levels; ++level, sha1.remove_prefix(2)) path.append("/").append(sha1, 0, 2);
    return path.append("/").append(sha1);
  }
};
constexpr ObjectsDirectory kFlat{"objects", 0}, kOne{"objects", 1}, kTwo{"objects", 2}, kNewFlat{"objects2", 0},
    kNewOne{"objects2", 1};

// The order matters twice: firstOf tries the paths one after the other, and likelyBlobLoc takes
// the first without a look. An unknown provider gets an empty list, which firstOf turns into an
// error.
std::vector<ObjectsDirectory> objectsDirectories(const StorageLocationFS& slfs) {
  const std::string_view type = slfs.provider().type;
  for (const std::string_view flat :
       {"s3", "wasabi", "s3compatible", "googlecloudstorage", "filebase", "storj", "tencent"})
    if (type == flat) return {kFlat, kOne, kTwo, kNewOne};
  for (const std::string_view one : {"amazondrive", "b2", "sftp", "folder"})
    if (type == one) return {kOne, kFlat, kTwo, kNewOne};
  if (type == "dropbox") return {kNewOne, kTwo, kFlat, kOne};
  if (type == "onedrive" || type == "sharepoint") return {kNewOne, kOne, kFlat, kTwo};
  if (type != "googledrive") return {};
  if (slfs.pathPrefix().starts_with("/appDataFolder")) return {kOne, kNewOne, kFlat, kNewFlat, kTwo};
  return {kFlat, kNewOne, kOne, kNewFlat, kTwo};
}

// Fills in what the key alone tells. Path, length and offset are left to the callers. A
// compression type other than gzip and LZ4 becomes kNone.
BlobLoc locationOf(const BlobKey& key) {
  const bool isCompressed = key.compressionType == BlobLoc::kGzip || key.compressionType == BlobLoc::kLZ4;
  return {.blobIdentifier = key.sha1,
          .stretchEncryptionKey = key.stretchEncryptionKey,
          .compressionType = isCompressed ? key.compressionType : BlobLoc::kNone};
}

std::unexpected<Error> notFound(const BlobKey& key) {
  return fail(PackSetDB::errorDomain, code::kNotFound, fmt::format("packed object {} not found", key.sha1));
}

// Returns what `use` gives for the first path that exists.
template <class Use>
std::invoke_result_t<Use, const std::string&> firstOf(const std::vector<std::string>& paths, Use use) {
  for (const std::string& path : paths) {
    auto used = use(path);
    // Only "not found" leads to the next path. Another error, such as a lost connection, is
    // returned at once, or an object might be called missing that is there. The last path's result
    // is returned whatever it is, so the loop runs to its end only when the list is empty.
    if (used || !used.error().isNotFound() || &path == &paths.back()) return used;
  }
  return fail("Kiv5RepoConfigErrorDomain", -1, "no version-5 backup has its objects at such a storage location");
}

}  // namespace

std::vector<PackSetId> Kiv5Repo::packSets(const Kiv5Bucket& bucket, int64_t storageLocationDbId) {
  const bool isInVault = bucket.storageType == BlobKey::kGlacier;
  const bool isBelowGlacier = isInVault || bucket.storageType == BlobKey::kS3Glacier;
  const PackSetId trees{storageLocationDbId, bucket.computerUUID, bucket.bucketUUID, "trees", BlobKey::kStandard};
  // All sets begin as copies of the first, so they share the storage location, computer and
  // bucket. A bucket in a vault gets trees (kStandard), blobs (kS3Glacier) and glacierblobs
  // (kGlacier); one of type kS3Glacier gets only the first two.
  std::vector<PackSetId> sets(isInVault ? 3 : 2, trees);
  sets[1].suffix = "blobs";
  if (isBelowGlacier) sets[1].storageType = BlobKey::kS3Glacier;
  if (isInVault) {
    sets[2].suffix = "glacierblobs";
    sets[2].storageType = BlobKey::kGlacier;
  }
  return sets;
}

// The reader takes its arguments from the members, because the parameters have been moved from by
// then. This needs bucket_ and decryptor_ to be declared before reader_.
Kiv5Repo::Kiv5Repo(const StorageLocationFS& slfs, Kiv5Bucket bucket, std::unique_ptr<Decryptor> decryptor)
    : slfs_(slfs),
      bucket_(std::move(bucket)),
      decryptor_(std::move(decryptor)),
      reader_(slfs, bucket_.computerUUID, decryptor_.get()) {}

Result<std::unique_ptr<Kiv5Repo>> Kiv5Repo::open(const StorageLocationFS& slfs, Kiv5Bucket bucket, KeySet keySet) {
  auto decryptor = TRY(Decryptor::create(std::make_shared<const KeySet>(std::move(keySet))));
  std::unique_ptr<Kiv5Repo> repo(new Kiv5Repo(slfs, std::move(bucket), std::move(decryptor)));
  // Keeps the order of packSets(), on which the positions 0 and 2 used below depend. The bucket is
  // read from the repository, since the parameter was moved into it.
  for (PackSetId& id : packSets(repo->bucket_, slfs.storageLocationId()))
    repo->packSets_.push_back(TRY(PackSetDB::open(std::move(id))));
  return repo;
}

// --- Reading ---

Result<std::optional<BlobKey>> Kiv5Repo::headBlobKey(OpDelegate* opDelegate) const {
  const auto path = fmt::format("/{}/bucketdata/{}/refs/heads/master", bucket_.computerUUID, bucket_.bucketUUID);
  const auto content = slfs_.contentsOfFileAtRelativePath(path, nullptr, opDelegate);
  // Only a missing file means that there is no backup. Other errors are passed on, so that an
  // unreachable location doesn't look like an empty one.
  if (!content && content.error().isNotFound()) return std::nullopt;
  if (!content) return fail(content.error());
  const std::string_view text = textOf(*content);
  auto key = BlobKey::withSHA1(text.substr(0, 40));
  if (!key) return fail(errorDomain, -1, fmt::format("{} is damaged: {}", path, key.error().description()));
  // After exactly 40 digits the rest is empty and the flag false; a "Y" right behind them makes it
  // true. A shorter text must not get here, as substr throws when it starts beyond the end.
  key->stretchEncryptionKey = text.substr(40).starts_with('Y');
  return key;
}

Result<ByteView> Kiv5Repo::readTree(const BlobKey& key, BufferSet& buffers, OpDelegate* opDelegate) {
  const BlobLoc loc = TRY(treeBlobLoc(key));
  auto object = reader_.readBlob(loc, buffers, nullptr, opDelegate);
  if (!object) return fail(kiv5ObjectError(object.error()));
  return object;
}

Result<Kiv5Commit> Kiv5Repo::commitWithBlobKey(const BlobKey& key, BufferSet& buffers, OpDelegate* opDelegate) {
  // locationOf copies the compression type into the place that is read, so it is changed in a copy
  // of the key first.
  BlobKey uncompressed = key;
  uncompressed.compressionType = BlobLoc::kNone;  // as all commits are
  const ByteView object = TRY(readTree(uncompressed, buffers, opDelegate));
  return readKiv5Commit(object);
}

Result<Kiv5Tree> Kiv5Repo::treeWithBlobKey(const BlobKey& key, BufferSet& buffers, OpDelegate* opDelegate) {
  const ByteView object = TRY(readTree(key, buffers, opDelegate));
  return readKiv5Tree(object);
}

Result<ByteView> Kiv5Repo::readBlob(const BlobKey& key, BufferSet& buffers, DataTransferDelegate* dtd,
                                    OpDelegate* opDelegate) {
  // Both ways to an object are in one lambda, so that their errors pass through the same
  // kiv5ObjectError below.
  const auto read = [&]() -> Result<ByteView> {
    if (const auto loc = TRY(packedBlobLoc(key))) return reader_.readBlob(*loc, buffers, dtd, opDelegate);
    const Bytes object = TRY(firstOf(possibleObjectPaths(key), [&](const std::string& path) {
      return slfs_.contentsOfFileAtRelativePath(path, dtd, opDelegate, false);  // most are not at the first path
    }));
    // decodeBlob gets the stored bytes through this buffer, as it would after a read from a pack.
    // The length is passed along because the buffer may be larger than the object.
    TRY(buffers.encryptedCompressedBuffer.growToAtLeast(object.size()));
    std::ranges::copy(object, buffers.encryptedCompressedBuffer.bytes());
    return reader_.decodeBlob(locationOf(key), object.size(), buffers);
  };
  auto object = read();
  if (!object) return fail(kiv5ObjectError(object.error()));
  return object;
}

// --- Places ---

Result<std::optional<BlobLoc>> Kiv5Repo::locInPack(const BlobKey& key, PackSetDB& packs) {
  const auto place = TRY(packs.find(key.sha1));
  if (!place) return std::nullopt;
  BlobLoc loc = locationOf(key);
  loc.isPacked = true;
  loc.length = place->dataLength;
  // Only pack sets in a vault give an archive id. There the offset stays as the index has it.
  if (place->archiveId) {
    putInVault(loc, *place->archiveId);
    loc.offset = place->offset;
  } else {
    loc.relativePath = fmt::format("{}/{}.pack", packs.id().packsDirectory(), place->packSHA1);
    // The index tells where the object's record begins, which is before its two texts and its
    // length. Adding the header's length leads to the data, and loc.length counts the data alone.
    loc.offset = place->offset + kPackRecordHeaderLength;
  }
  return loc;
}

Result<BlobLoc> Kiv5Repo::treeBlobLoc(const BlobKey& key) {
  // Trees and commits are not looked for as single files, so one that this pack set lacks is an
  // error at once.
  auto loc = TRY(locInPack(key, *packSets_[0]));
  if (!loc) return notFound(key);
  return *std::move(loc);
}

// A key with an archive id already names its place and needs no lookup. Otherwise the pack sets
// are searched from the last down to 1: with three of them, 2 and then 1. Position 0 has the trees
// and is left out.
Result<std::optional<BlobLoc>> Kiv5Repo::packedBlobLoc(const BlobKey& key) {
  if (key.archiveId) {
    BlobLoc loc = locationOf(key);
    putInVault(loc, *key.archiveId);
    loc.length = key.archiveSize;
    return loc;
  }
  // Backwards, because the pack set in the vault is the last.
  for (size_t i = packSets_.size(); --i > 0;)
    if (auto loc = TRY(locInPack(key, *packSets_[i]))) return loc;
  return std::nullopt;
}

Result<BlobLoc> Kiv5Repo::blobLoc(const BlobKey& key, OpDelegate* opDelegate) {
  if (auto loc = TRY(packedBlobLoc(key))) return *std::move(loc);
  return firstOf(possibleObjectPaths(key), [&](const std::string& path) -> Result<BlobLoc> {
    // Asks for one path after the other until one exists, and takes the length from the item found
    // there.
    const Item item = TRY(slfs_.itemAtRelativePath(path, opDelegate));
    BlobLoc loc = locationOf(key);
    loc.relativePath = path;
    loc.length = item.fileSize;
    return loc;
  });
}

Result<BlobLoc> Kiv5Repo::likelyBlobLoc(const BlobKey& key) {
  if (auto loc = TRY(packedBlobLoc(key))) return *std::move(loc);
  // This never fails, so firstOf stops at the first path. It still gives its error for a provider
  // without any paths.
  return firstOf(possibleObjectPaths(key), [&](const std::string& path) -> Result<BlobLoc> {
    BlobLoc loc = locationOf(key);
    loc.relativePath = path;
    return loc;
  });
}

Result<uint64_t> Kiv5Repo::sizeOfGlacierPackWithArchiveId(const std::string& archiveId) {
  // Only a bucket in a vault has a third pack set, and only that one knows archives.
  if (packSets_.size() < 3) return 0;
  return packSets_[2]->sizeOfGlacierPackWithArchiveId(archiveId);
}

// Call this after locationOf, whose flag from the key it replaces.
void Kiv5Repo::putInVault(BlobLoc& loc, const std::string& archiveId) const {
  loc.relativePath = fmt::format("glacier:{}:{}", bucket_.vaultName.value_or(""), archiveId);
  loc.stretchEncryptionKey = true;  // as all objects there, whatever their keys say
}

std::vector<std::string> Kiv5Repo::possibleObjectPaths(const BlobKey& key) const {
  // Such blobs have one path whatever the provider is, so no list of directories is needed.
  if (key.storageType == BlobKey::kS3Glacier)
    return {fmt::format("/glacier/{}/objects/{}", bucket_.computerUUID, key.sha1)};
  std::vector<std::string> paths;
  for (const ObjectsDirectory& directory : objectsDirectories(slfs_))
    paths.push_back(directory.path(bucket_.computerUUID, key.sha1));
  return paths;
}

}  // namespace kiv
