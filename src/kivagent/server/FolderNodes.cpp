#include "kivagent/server/FolderNodes.h"

#include <filesystem>

#include "core/base/Text.h"
#include "kivagent/source/KivReaderExecutor.h"
#include "storage/local/LocalItemFS.h"
#include "storage/shares/UNCItemFS.h"

namespace kiv {
namespace {

bool isOnShare(const std::string& path) {
  return path.starts_with("//");
}

Result<std::string> mountPointOf(KivServer& server, const Json& place) {
  const auto diskIdentifier = json::text(place, "diskIdentifier");
  if (!diskIdentifier) return json::text(place, "mountPoint").value_or("/");
  if (isOnShare(*diskIdentifier)) return *diskIdentifier;
  const Volume volume = TRY(server.volumes.volumeForDiskIdentifier(*diskIdentifier));
  return volume.mountPoint;
}

Result<std::string> pathOf(KivServer& server, const Json& place) {
  auto path = json::text(place, "path");
  if (!path) {
    const std::string mountPoint = TRY(mountPointOf(server, place));
    path = stringByAppendingPathComponent(mountPoint, json::text(place, "relativePath").value_or("/"));
  }
  if (!path->starts_with('/') || path->contains('\0')) return failure("not a path: " + *path);
  return stringByDeletingTrailingSlash(*path);
}

// A saved share counts as a volume, which its UNC path names.
Volume volumeOf(const NetworkVolume& share) {
  return {.diskIdentifier = share.uncPath, .volumeName = lastPathComponent(share.uncPath), .mountPoint = share.uncPath};
}

Result<Volume> volumeForPath(KivServer& server, const std::string& path) {
  if (!isOnShare(path)) return server.volumes.volumeForPath(path);
  return volumeOf(TRY(server.networkVolumes.existingForPath(path)));
}

// If the path lies on a share, the result keeps the share mounted.
Result<std::unique_ptr<ItemFS>> filesAt(KivServer& server, const std::string& path) {
  if (!isOnShare(path)) return std::make_unique<LocalItemFS>();
  const Volume volume = TRY(volumeForPath(server, path));
  auto share = TRY(server.networkVolumes.acquire(volume.mountPoint));
  return std::make_unique<UNCItemFS>(std::move(share));
}

Result<ItemsByName> itemsAt(KivServer& server, const std::string& path) {
  if (const auto volume = volumeForPath(server, path); volume && KivReaderExecutor::isNeededFor(*volume)) {
    KivReaderExecutor reader(volume->owner);
    ItemsByName items;
    for (const std::string& name : TRY(reader.contentsOfDirectoryAtPath(path)))
      if (const auto status = reader.lstat(slashed(path) + name)) items.emplace(name, itemWithStatus(name, *status));
    return items;
  }
  const auto files = TRY(filesAt(server, path));
  return files->itemsByNameInDirectory(path, false, &server.opDelegate());
}

// Every folder of a share counts as having children, since looking into each would take long.
bool hasChildren(const std::string& directory) {
  std::error_code unreadable;
  return isOnShare(directory) || (!std::filesystem::is_empty(directory, unreadable) && !unreadable);
}

Json nodeAt(const std::string& path, const Volume& volume, bool isDirectory) {
  const std::string relativePath = volume.mountPoint == "/" ? path : path.substr(volume.mountPoint.size());
  return {{"name", lastPathComponent(path)},
          {"path", path},
          {"diskIdentifier", volume.diskIdentifier},
          {"mountPoint", volume.mountPoint},
          {"relativePath", relativePath.empty() ? "/" : relativePath},
          {"isDirectory", isDirectory},
          {"hasChildren", isDirectory && (KivReaderExecutor::isNeededFor(volume) || hasChildren(path))}};
}

}  // namespace

Result<Json> rootFolderNodes(KivServer& server) {
  std::vector<Volume> volumes = server.volumes.mountedVolumes();
  const auto shares = TRY(server.networkVolumes.allExisting());
  for (const NetworkVolume& share : shares) volumes.push_back(volumeOf(share));
  Json nodes = Json::array();
  for (const Volume& volume : volumes) {
    if (volume.dontBrowse) continue;
    nodes.push_back(nodeAt(volume.mountPoint, volume, true));
    nodes.back()["name"] = volume.volumeName;
  }
  return nodes;
}

Result<Json> folderNodes(KivServer& server, const Json& place) {
  const std::string directory = TRY(pathOf(server, place));
  const ItemsByName items = TRY(itemsAt(server, directory));
  const Volume parent = TRY(volumeForPath(server, directory));
  Json nodes = Json::array();
  for (const auto& [name, item] : items) {
    const std::string path = stringByAppendingPathComponent(directory, name);
    // Another volume may be mounted there.
    const Volume volume = isOnShare(path) ? parent : server.volumes.volumeForPath(path).value_or(parent);
    nodes.push_back(nodeAt(path, volume, item.isDirectory));
  }
  return nodes;
}

Result<Json> folderNode(KivServer& server, const Json& place) {
  const std::string path = TRY(pathOf(server, place));
  const Volume volume = TRY(volumeForPath(server, path));
  if (KivReaderExecutor::isNeededFor(volume)) {
    const FileStatus status = TRY(KivReaderExecutor(volume.owner).lstat(path));
    return nodeAt(path, volume, status.isDirectory());
  }
  const auto files = TRY(filesAt(server, path));
  const Item item = TRY(files->itemAtPath(path, &server.opDelegate()));
  return nodeAt(path, volume, item.isDirectory);
}

Result<Json> itemsInDirectory(KivServer& server, const Json& place) {
  const std::string directory = TRY(pathOf(server, place));
  const ItemsByName items = TRY(itemsAt(server, directory));
  Json listing = Json::object();
  for (const auto& [name, item] : items) listing[name] = item.toJSON();
  return listing;
}

}  // namespace kiv
