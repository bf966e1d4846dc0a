#include "kivagent/restore/RestoreItemWorker.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include "core/base/Sleep.h"
#include "core/base/ZoLog.h"
#include "platform/FileACL.h"

namespace kiv {

constexpr uint64_t kLongestChunk = 50'000'000;  // of any chunker

RestoreItemWorker::RestoreItemWorker(RestorePass& pass, size_t id)
    : pass(pass), id(id), buffers(fmt::format("RestoreItemWorker {}", id)), dtd_(&pass) {}

void RestoreItemWorker::run() {
  while (const auto item = pass.stack.pop(pass.stopToken(), id)) item->process(*this);
}

Result<ByteView> RestoreItemWorker::readBlob(const BlobLoc& named, uint64_t fileSize) {
  ArchiveRetriever& archive = *pass.restore.archive;
  const auto isWaitedFor = [](const Result<ByteView>& blob) { return !blob && blob.error().code() == code::kArchived; };
  TRY(pass.opShouldContinue());
  const BlobLoc blobLoc = TRY(pass.restore.source->locate(named, &pass));
  const auto read = [&] {
    // The limit is not for trees, which are read with the same buffers and may be longer.
    const uint64_t before = std::exchange(buffers.longestPlaintext, std::max(fileSize, kLongestChunk));
    auto blob = archive.read(blobLoc, buffers, &dtd_, &pass);
    buffers.longestPlaintext = before;
    return blob;
  };
  auto blob = read();
  if (!isWaitedFor(blob)) return blob;

  ++pass.restore.waitingForArchive;
  while (isWaitedFor(blob) && !pass.stopForRequests()) {
    LOG_INFO("waiting for object: {}", *blobLoc.relativePath);
    archive.request(blobLoc, &pass);
    if (!sleepUntil(pass.stopToken(), std::chrono::steady_clock::now() + archive.pause)) break;
    blob = read();
  }
  --pass.restore.waitingForArchive;
  TRY(pass.opShouldContinue());
  return blob;
}

void RestoreItemWorker::requestArchivedObjects(const Node& node) {
  const auto request = [&](const BlobLoc& blobLoc) {
    if (!pass.stopRequested() && pass.restore.archive->request(blobLoc, &pass)) ++pass.restore.objectsRequested;
  };
  for (const BlobLoc& blobLoc : node.dataBlobLocs) request(blobLoc);
  for (const BlobLoc& blobLoc : node.xattrsBlobLocs) request(blobLoc);
  if (node.aclBlobLoc) request(*node.aclBlobLoc);
}

// --- Metadata: set through the open item, so that nothing can be put in the item's place ---

constexpr const char* kCapabilities = "security.capability";

static bool belongsToUser(std::string_view xattr) {
  return xattr.starts_with("user.") || xattr == kCapabilities;
}

bool RestoreItemWorker::lacksCapabilities(const RestoredItem& item) {
  // Only root can give them back.
  const bool mayLack = ::geteuid() == 0 && !item.node.xattrsBlobLocs.empty() && item.node.mac_st_mode & 0111;
  if (!mayLack || ::fgetxattr(item.descriptor, kCapabilities, nullptr, 0) >= 0 || errno != ENODATA) return false;
  const auto saved = savedXattrs(item.node);
  return saved && saved->valueForName(kCapabilities);
}

void RestoreItemWorker::applyMetadata(const RestoredItem& item) {
  const Node& node = item.node;
  const auto log = [&](std::string_view text) {
    const int number = errno;
    pass.restore.log(fmt::format("{} of {}: {}", text, item.path, ::strerrordesc_np(number)));
  };
  const bool isLink = !node.isTree() && S_ISLNK(node.mac_st_mode);
  const Owner owner = ownerOf(node);
  const bool ownerIsSet = ::fchownat(item.descriptor, "", owner.uid, owner.gid, AT_EMPTY_PATH) == 0;
  if (!ownerIsSet) log("Failed to set ownership");

  if (node.computerOSType == Node::kMacOS) {
    applyXattrs(item);
    applyACL(item);
  }

  // Changing the owner has cleared some bits. Set-user-id and set-group-id give the owner's rights away, so they are
  // only set again if the owner is the right one.
  mode_t mode = modeOf(node);
  if (!ownerIsSet) mode &= ~static_cast<mode_t>(S_ISUID | S_ISGID);
  if (!isLink && ::fchmod(item.descriptor, mode) != 0) log("Failed to set mode");

  const timespec time{.tv_sec = node.modificationTime.seconds, .tv_nsec = node.modificationTime.nanoseconds};
  const timespec times[] = {time, time};
  if (::utimensat(item.descriptor, "", times, AT_EMPTY_PATH) != 0) log("Failed to set modification time");
}

Owner RestoreItemWorker::ownerOf(const Node& node) {
  Restore& restore = pass.restore;
  if (node.computerOSType != Node::kMacOS || restore.isFromNetworkShare) return restore.requestor;
  // Names count before ids, which differ between computers.
  const auto uid = node.userName ? restore.names.uidForUserName(*node.userName) : std::nullopt;
  const auto gid = node.groupName ? restore.names.gidForGroupName(*node.groupName) : std::nullopt;
  if (node.userName && !uid) restore.ownerNotFound("user " + *node.userName);
  if (node.groupName && !gid) restore.ownerNotFound("group " + *node.groupName);
  return {uid.value_or(node.mac_st_uid), gid.value_or(node.mac_st_gid)};
}

mode_t RestoreItemWorker::modeOf(const Node& node) const {
  const mode_t mode = node.computerOSType == Node::kMacOS ? node.mac_st_mode & 07777 : node.isTree() ? 0755 : 0644;
  return pass.restore.isFromNetworkShare ? mode | 0700 : mode;
}

Result<XattrSet> RestoreItemWorker::savedXattrs(const Node& node) {
  Bytes bytes;
  for (const BlobLoc& blobLoc : node.xattrsBlobLocs) {
    const ByteView blob = TRY(readBlob(blobLoc));
    bytes.insert(bytes.end(), blob.begin(), blob.end());
  }
  return bytes.empty() ? XattrSet() : XattrSet::fromData(bytes);
}

void RestoreItemWorker::applyXattrs(const RestoredItem& item) {
  if (!item.wasThere && item.node.xattrsBlobLocs.empty()) return;
  const auto apply = [&]() -> Result<> {
    // The saved attributes are read first: if that fails, the item keeps those that it has.
    const XattrSet saved = TRY(savedXattrs(item.node));

    const std::string held = heldPath(item.descriptor);
    const auto check = [&](int result, const std::string& text) {
      if (result == 0) return;
      // Links can't have the attributes of users, which fails with EPERM in place of ENOTSUP.
      const int number = errno == EPERM && S_ISLNK(item.node.mac_st_mode) ? ENOTSUP : errno;
      pass.restore.metadataFailed(posixError(number, text), item.path);
    };
    if (item.wasThere) {
      const auto current = TRY(XattrSet::fromItem(item.descriptor, item.path));
      for (const std::string& name : current.names())
        if (belongsToUser(name))
          check(::removexattr(held.c_str(), name.c_str()),
                fmt::format("Failed to remove existing extended attribute {} of {}", name, item.path));
    }
    for (const std::string& name : saved.names()) {
      const Bytes& value = *saved.valueForName(name);
      const int result = ::setxattr(held.c_str(), XattrSet::linuxName(name).c_str(), value.data(), value.size(), 0);
      // Each file on NFS 4 has such a list, which mostly says the same as its mode.
      if (result != 0 && errno == ENOTSUP && name == "system.nfs4_acl") continue;
      check(result, fmt::format("Failed to set xattr '{}' on {}", name, item.path));
    }
    return {};
  };
  if (const auto applied = apply(); !applied) pass.restore.metadataFailed(applied.error(), item.path);
}

void RestoreItemWorker::applyACL(const RestoredItem& item) {
  if (!item.node.aclBlobLoc) {
    if (item.wasThere)
      for (const char* acl : {FileACL::kOwn, FileACL::kInherited})
        ::removexattr(heldPath(item.descriptor).c_str(), acl);
    return;
  }
  const auto apply = [&]() -> Result<> {
    const ByteView text = TRY(readBlob(*item.node.aclBlobLoc));
    return FileACL::writeACLText(std::string(textOf(text)), item.descriptor, item.path);
  };
  if (const auto applied = apply(); !applied) pass.restore.metadataFailed(applied.error(), item.path);
}

void RestoreItemWorker::applyFlags(const RestoredItem& item) {
  constexpr std::pair<uint32_t, int> kFlags[] = {{FileStatus::kNoDump, FS_NODUMP_FL},
                                                 {FileStatus::kImmutable, FS_IMMUTABLE_FL},
                                                 {FileStatus::kAppendOnly, FS_APPEND_FL}};
  if (item.node.computerOSType != Node::kMacOS) return;
  int wanted = 0, all = 0;
  for (const auto& [flag, ours] : kFlags) {
    all |= ours;
    if (item.node.mac_st_flags & flag) wanted |= ours;
  }
  if (wanted == 0 && !item.wasThere) return;
  int current = 0;
  int result = ::ioctl(item.descriptor, FS_IOC_GETFLAGS, &current);
  if (result != 0 && wanted == 0) return;  // a file system without flags
  int flags = (current & ~all) | wanted;
  if (result == 0 && flags != current) result = ::ioctl(item.descriptor, FS_IOC_SETFLAGS, &flags);
  if (result != 0) pass.restore.log(fmt::format("Failed to set flags of {}: {}", item.path, ::strerrordesc_np(errno)));
}

}  // namespace kiv
