#include "storage/sftp/SFTPLocations.h"

#include "core/base/Text.h"
#include "storage/sftp/SFTPItemFS.h"

namespace kiv {

void registerSFTPLocations(ItemFSRegistry& registry, SFTPServerFactory& servers) {
  registry.add("sftp", [&servers](ItemFSRequest& request) -> Result<OpenedItemFS> {
    StorageLocation& location = request.location;
    SFTPLogin login{.hostname = location.hostname.value_or(""),
                    .port = static_cast<int32_t>(location.port.value_or(22)),
                    .username = location.username.value_or(""),
                    .password = request.password,
                    .privateKeyPath = location.privateKeyPath,
                    .passphrase = request.privateKeyPassphrase};
    if (request.options.acceptsFingerprint) {
      auto server = TRY(SFTPServerImpl::connect(login, true, SFTPServerImpl::kTimeout, request.opDelegate));
      if (!location.dbId) location.path = TRY(server->realPathForPath(location.path.value_or(".")));
      servers.releaseSFTPServer(std::move(server));
    }
    const std::string path = location.path.value_or("");
    return OpenedItemFS{
        .itemFS = std::make_unique<SFTPItemFS>(servers, std::move(login),
                                               stringByAppendingPathComponent(path, request.options.tempRelativePath)),
        .pathPrefix = path,
        .usesTempFiles = true};
  });
}

}  // namespace kiv
