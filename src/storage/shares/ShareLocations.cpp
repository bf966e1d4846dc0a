#include "storage/shares/ShareLocations.h"

#include <algorithm>

#include "core/base/Text.h"
#include "storage/StorageLocationFS.h"
#include "storage/shares/UNCItemFS.h"

namespace kiv {

static Result<OpenedItemFS> openShare(const ItemFSRequest& request, NetworkVolumes& volumes) {
  const std::string path = request.location.path.value_or("");
  if (std::ranges::count(path, ':') != 1)
    return fail(StorageLocationFS::errorDomain, -1, "unexpected network-volume storage location path: " + path);
  const size_t colon = path.find(':');
  const std::string folder = stringByAppendingPathComponent("/", path.substr(colon + 1));
  auto volume = TRY(volumes.acquire(path.substr(0, colon)));
  std::string pathPrefix = stringByAppendingPathComponent(volume->uncPath(), folder);
  return OpenedItemFS{
      .itemFS = std::make_unique<UNCItemFS>(std::move(volume), folder, request.options.tempRelativePath),
      .pathPrefix = std::move(pathPrefix),
      .usesTempFiles = true};
}

void registerShareLocations(ItemFSRegistry& registry, NetworkVolumes& volumes) {
  registry.add(ItemFSRegistry::kNetworkShare,
               [&volumes](ItemFSRequest& request) { return openShare(request, volumes); });
}

}  // namespace kiv
