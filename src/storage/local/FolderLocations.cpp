#include "storage/local/FolderLocations.h"

#include <algorithm>
#include <filesystem>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "storage/StorageLocationFS.h"
#include "storage/local/LocalItemFS.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = StorageLocationFS::errorDomain;

Result<> updatePath(ItemFSRequest& request, VolumeLookup& volumes) {
  const std::string path = request.location.path.value_or("");
  if (path.contains(':')) return {};
  // A link in the path may lead to another volume.
  std::error_code error;
  const std::string folder = std::filesystem::canonical(path, error);
  if (error) return fail(kErrorDomain, -1, fmt::format("Storage location {} not found", path));
  if (!path.starts_with('/')) return fail(kErrorDomain, -1, "unexpected local-folder storage location path: " + path);
  const std::string mountPoint = TRY(volumes.volumeForPath(folder)).mountPoint;
  const std::string inside = mountPoint == "/" ? folder : folder.substr(mountPoint.size());
  request.location.path = mountPoint + ":" + (inside.empty() ? "/" : inside);
  return request.saveLocation();
}

Result<OpenedItemFS> openFolder(ItemFSRequest& request, VolumeLookup& volumes) {
  TRY(updatePath(request, volumes));
  const std::string path = request.location.path.value_or("");
  if (std::ranges::count(path, ':') != 1)
    return fail(kErrorDomain, -1, "unexpected local-folder storage location path: " + path);

  const size_t colon = path.find(':');
  const std::string volumeName = path.substr(0, colon);
  const auto volume = volumeName.starts_with('/') ? volumes.volumeForMountPoint(volumeName)
                                                  : volumes.volumeForDiskIdentifier(volumeName);
  if (!volume) {
    const std::string name = request.location.name.value_or(request.location.displayDescription());
    LOG_ERROR("volume {} not found for storage location {}: {}", volumeName, name, volume.error());
    return fail(kErrorDomain, -1, "volume not found for storage location " + name);
  }

  std::string folder = stringByAppendingPathComponent(volume->mountPoint, path.substr(colon + 1));
  return OpenedItemFS{
      .itemFS = std::make_unique<LocalItemFS>(volume->mountPoint, folder, request.options.tempRelativePath),
      .pathPrefix = std::move(folder),
      .usesTempFiles = true,
      .cachesPacksLocally = false};
}

// The stored form names the volume before a colon. In a plain path one would be taken for that.
Result<> describeFolder(ItemFSRequest& request, const Json& params, VolumeLookup& volumes) {
  const auto text = [&](const char* key) { return json::text(params, key).value_or(""); };
  if (const std::string disk = text("diskIdentifier"); !disk.empty())
    request.location.path = disk + ":" + (text("relativePath").empty() ? "/" : text("relativePath"));
  const std::string path = request.location.path.value_or("");
  if (path.empty()) return fail(kErrorDomain, -1, "missing path");
  const size_t colon = path.find(':');
  if (!path.starts_with('/') || path.starts_with("//") || colon == path.npos) return {};
  if (path.substr(colon).starts_with(":/") && volumes.volumeForMountPoint(path.substr(0, colon))) return {};
  return fail(kErrorDomain, -1, "The path of a storage location can't contain a colon: " + path);
}

}  // namespace

std::optional<std::string> folderOnVolume(const StorageLocation& location, const Volume& volume) {
  if (!location.provider().isFolder) return std::nullopt;
  const std::string path = location.path.value_or("");
  for (const std::string& name : {volume.diskIdentifier, volume.mountPoint})
    if (path.starts_with(name + ":")) return path.substr(name.size() + 1);
  return std::nullopt;
}

void registerFolderLocations(ItemFSRegistry& registry, VolumeLookup& volumes) {
  registry.add(
      "folder", [&volumes](ItemFSRequest& request) { return openFolder(request, volumes); },
      [&volumes](ItemFSRequest& request, const Json& params) { return describeFolder(request, params, volumes); });
}

}  // namespace kiv
