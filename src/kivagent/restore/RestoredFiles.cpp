#include "kivagent/restore/RestoredFiles.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <algorithm>

#include "core/crypto/MD5Hash.h"

namespace kiv {

static RestoredFiles::Key keyFor(const Node& node, std::string text) {
  for (const BlobLoc& blobLoc : node.dataBlobLocs) text.append(blobLoc.blobIdentifier).append("|");
  RestoredFiles::Key key;
  std::ranges::copy(MD5Hash::digestOfData(bytesOf(text)), key.begin());
  return key;
}

RestoredFiles::Key RestoredFiles::keyForClone(const Node& node, Owner owner) {
  return keyFor(node, fmt::format("{} {} {} {} ", owner.uid, owner.gid, node.mac_st_mode,
                                  node.aclBlobLoc ? node.aclBlobLoc->blobIdentifier : ""));
}

RestoredFiles::Key RestoredFiles::keyForInode(const Node& node) {
  return keyFor(node,
                fmt::format("{} {} {} {} {} {} {} ", node.mac_st_dev, node.mac_st_ino, node.mac_st_uid, node.mac_st_gid,
                            node.mac_st_mode, node.modificationTime.seconds, node.modificationTime.nanoseconds));
}

Descriptor RestoredFiles::File::open() const {
  Descriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  const auto found = FileStatus::ofDescriptor(file.get());
  const bool isStill = found && found->dev == status.dev && found->ino == status.ino && found->size == status.size &&
                       found->modificationTime == status.modificationTime;
  return isStill ? std::move(file) : Descriptor();
}

std::optional<RestoredFiles::File> RestoredFiles::find(const Key& key) const {
  const std::lock_guard lock(mutex_);
  const auto found = files_.find(key);
  return found == files_.end() ? std::nullopt : std::optional(found->second);
}

std::optional<RestoredFiles::File> RestoredFiles::add(const Key& key, File file) {
  const std::lock_guard lock(mutex_);
  const auto [found, isFirst] = files_.try_emplace(key, std::move(file));
  return isFirst ? std::nullopt : std::optional(found->second);
}

void RestoredFiles::remove(const Key& key) {
  const std::lock_guard lock(mutex_);
  files_.erase(key);
}

}  // namespace kiv
