#include "storage/local/FolderLocations.h"

#include <fcntl.h>

#include <algorithm>
#include <filesystem>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/io/Descriptor.h"
#include "platform/MountTable.h"
#include "storage/StorageLocationFS.h"
#include "storage/local/LocalItemFS.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = StorageLocationFS::errorDomain;

// Stores the volume on which the folder really lies: a link in its path may lead to another one.
Result<> savePlace(ItemFSRequest& request, const std::string& folder) {
  const std::string mountPoint = TRY(mountPointOf(folder));
  const std::string inside = mountPoint == "/" ? folder : folder.substr(mountPoint.size());
  request.location.path = mountPoint + ":" + (inside.empty() ? "/" : inside);
  return request.saveLocation();
}

Result<> updatePath(ItemFSRequest& request) {
  const std::string path = request.location.path.value_or("");
  if (path.contains(':')) return {};
  const Descriptor used(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));  // automounts the disk, if necessary
  std::error_code error;
  const std::string folder = std::filesystem::canonical(path, error);
  if (error) return fail(kErrorDomain, -1, fmt::format("Storage location {} not found", path));
  if (!path.starts_with('/')) return fail(kErrorDomain, -1, "unexpected local-folder storage location path: " + path);
  return savePlace(request, folder);
}

Result<OpenedItemFS> openFolder(ItemFSRequest& request, VolumeLookup& volumes) {
  TRY(updatePath(request));
  const std::string path = request.location.path.value_or("");
  if (std::ranges::count(path, ':') != 1)
    return fail(kErrorDomain, -1, "unexpected local-folder storage location path: " + path);

  const size_t colon = path.find(':');
  std::string mountPoint = path.substr(0, colon);
  if (!mountPoint.starts_with('/'))
    if (const auto volume = volumes.volumeForDiskIdentifier(mountPoint)) mountPoint = volume->mountPoint;
  std::string folder = stringByAppendingPathComponent(mountPoint, path.substr(colon + 1));
  // The new LocalItemFS notices mounts and unmounts from now on. For the time before, the mount table is asked, because
  // a list of volumes may be old.
  auto itemFS = std::make_unique<LocalItemFS>(mountPoint, folder, request.options.tempRelativePath);
  if (TRY(mountPointOf(mountPoint)) != mountPoint) {
    const std::string name = request.location.name.value_or(request.location.displayDescription());
    LOG_ERROR("volume {} not found for storage location {}", path.substr(0, colon), name);
    return fail(kErrorDomain, -1, "volume not found for storage location " + name);
  }
  // The folder may lie on another disk now, one that was mounted there later or to which a link leads. The location is
  // moved to that disk, so that nothing is written elsewhere while it is unmounted.
  std::error_code error;
  const std::string place = std::filesystem::weakly_canonical(folder, error);
  if (const std::string above = error ? mountPoint : TRY(mountPointOf(place)); above != mountPoint) {
    // A disk that only hides the folder may soon be gone again.
    if (!std::filesystem::exists(place, error))
      return fail(kErrorDomain, code::kNotMounted,
                  fmt::format("{} is hidden by the disk at {}, which has no such folder", folder, above));
    TRY(savePlace(request, place));
    return openFolder(request, volumes);
  }
  return OpenedItemFS{
      .itemFS = std::move(itemFS), .pathPrefix = std::move(folder), .usesTempFiles = true, .cachesPacksLocally = false};
}

// In the stored form, a colon separates the volume from the folder. So a plain path can't contain one.
Result<> describeFolder(ItemFSRequest& request, const Json& params) {
  const auto text = [&](const char* key) { return json::text(params, key).value_or(""); };
  if (const std::string disk = text("diskIdentifier"); !disk.empty())
    request.location.path = disk + ":" + (text("relativePath").empty() ? "/" : text("relativePath"));
  const std::string path = request.location.path.value_or("");
  if (path.empty()) return fail(kErrorDomain, -1, "missing path");
  const size_t colon = path.find(':');
  if (!path.starts_with('/') || path.starts_with("//") || colon == path.npos) return {};
  const std::string mountPoint = path.substr(0, colon);
  if (path.substr(colon).starts_with(":/") && TRY(mountPointOf(mountPoint)) == mountPoint) return {};
  return fail(kErrorDomain, -1, "The path of a storage location can't contain a colon: " + path);
}

}  // namespace

std::optional<std::string> folderOnVolume(const StorageLocation& location, const Volume& volume) {
  if (!location.provider().isFolder) return std::nullopt;
  const std::string path = location.path.value_or("");
  for (const std::string& name : {volume.diskIdentifier, volume.mountPoint})
    if (path.starts_with(name + ":")) return path.substr(name.size() + 1);
  // A new path names its volume only once the location was opened.
  if (!path.contains(':') && isAtOrBelow(path, volume.mountPoint))
    return stringByAppendingPathComponent("/", path.substr(volume.mountPoint.size()));
  return std::nullopt;
}

void registerFolderLocations(ItemFSRegistry& registry, VolumeLookup& volumes) {
  registry.add(
      "folder", [&volumes](ItemFSRequest& request) { return openFolder(request, volumes); }, describeFolder);
}

}  // namespace kiv
