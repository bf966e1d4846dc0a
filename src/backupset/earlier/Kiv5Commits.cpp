/*
 * Recovers commits by trying every object in the packs of trees as a commit. Packs are read in
 * parallel, each into a map of its own that needs no lock, and the maps are merged at the end.
 */
#include "backupset/earlier/Kiv5Commits.h"

#include "backupset/earlier/Kiv5Records.h"
#include "backupset/earlier/PackIndex.h"
#include "backupset/earlier/PackSetDB.h"
#include "core/base/InParallel.h"
#include "core/base/ZoLog.h"
#include "core/crypto/SHA1Hash.h"

namespace kiv {

using Commits = std::map<std::string, Kiv5Commit>;

static void addCommit(ByteView stored, const Decryptor& decryptor, Commits& commits) {
  const bool isOfVersion1 = decryptor.keySet().encryptionVersion() == 1;
  // Nothing outside the chain of commits says whether the key was stretched, so both ways are
  // tried. An object that gives a commit in neither way, such as a tree, is skipped without an
  // error.
  for (const bool stretch : {true, false}) {
    const auto object = decryptor.decrypt(stored, stretch);
    auto commit = object ? readKiv5Commit(*object) : fail(object.error());
    if (!commit) continue;
    // The name isn't in the pack and has to be computed: from the stored bytes in encryption
    // version 1, later from the salt and the decrypted content.
    const std::string name =
        isOfVersion1 ? SHA1Hash::hashData(stored) : SHA1Hash::hashData(decryptor.blobIdSalt(), *object);
    commits.emplace(name, *std::move(commit));
    return;
  }
}

Result<Commits> readAllKiv5Commits(const StorageLocationFS& slfs, const std::string& computerUUID,
                                   const std::string& bucketUUID, const Decryptor& decryptor, OpDelegate* opDelegate) {
  const PackSetId trees{slfs.storageLocationId(), computerUUID, bucketUUID, "trees"};
  const std::string directory = trees.packsDirectory();
  auto items = TRY(slfs.itemsByNameIfPresent(directory, opDelegate));
  std::erase_if(items, [](const auto& item) { return !item.first.ends_with(".pack"); });
  auto read = TRY(inParallel(items, [&](const auto& item) -> Result<Commits> {
    const Bytes pack = TRY(slfs.contentsOfFileAtRelativePath(directory + "/" + item.first, nullptr, opDelegate));
    Commits commits;
    const auto visited =
        visitObjectsOfPack(item.first, pack, [&](uint64_t, ByteView stored) { addCommit(stored, decryptor, commits); });
    if (!visited) LOG_ERROR("{}/{} is damaged: {}", directory, item.first, visited.error());
    return commits;
  }));
  Commits all;
  // When several packs have the same commit, the first one merged stays.
  for (Commits& commits : read) all.merge(commits);
  return all;
}

}  // namespace kiv
