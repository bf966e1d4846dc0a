#include <filesystem>

#include "kivagent/api/Replies.h"
#include "kivagent/api/RequestHandlers.h"
#include "kivagent/server/FolderNodes.h"
#include "kivagent/server/Locations.h"

namespace kiv {

static NetworkShare networkShare(const Json& parameters) {
  return {.protocol = text(parameters, "protocol"),
          .uncPath = text(parameters, "uncPath"),
          .username = text(parameters, "username"),
          .password = text(parameters, "password")};
}

static Result<Volume> volumeForExistingPath(KivServer& server, const std::string& path) {
  std::error_code error;
  if (path.starts_with('/') && std::filesystem::exists(path, error)) return server.volumes.volumeForPath(path);
  return fail(VolumeManager::errorDomain, code::kNotFound, "volume not found for " + path);
}

Result<Json> RequestHandlers::carryOutFolders(Route route, const Json& parameters) {
  switch (route) {
    case Route::volumes:
      return toJSON(server_.volumes.mountedVolumes());
    case Route::volumeForPath:
      return reply(volumeForExistingPath(server_, text(parameters, "path")));
    case Route::volumeForDiskIdentifier:
      return reply(server_.volumes.volumeForDiskIdentifier(text(parameters, "diskIdentifier")));
    case Route::rootFolderNodes:
      return rootFolderNodes(server_);
    case Route::folderNodes:
      return folderNodes(server_, parameters);
    case Route::folderNode:
      return folderNode(server_, parameters);
    case Route::itemsInDirectory:
      return itemsInDirectory(server_, {{"path", parameters.at("directory")}});
    case Route::itemsInDirectoryWithDiskIdentifier:
      return itemsInDirectory(server_, parameters);
    case Route::networkVolumes:
      return reply(server_.networkVolumes.allExisting());
    case Route::testNetworkVolume:
      return reply(server_.networkVolumes.test(networkShare(parameters)));
    case Route::saveNetworkVolume:
      return reply(server_.networkVolumes.save(networkShare(parameters)));
    case Route::removeNetworkVolume:
      return reply(removeNetworkVolume(server_, text(parameters, "uncPath")));

    // --- Other groups ---
    case Route::login... Route::convertVumsuite:
    case Route::emailVerificationRequired... Route::verifyAccountPassword:
      break;
  }
  return Json();
}

}  // namespace kiv
