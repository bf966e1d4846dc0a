#include "kivagent/server/Locations.h"

#include <fmt/format.h>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"
#include "storage/sftp/SFTPServerImpl.h"

namespace kiv {
namespace {

// An empty text counts as absent.
std::optional<std::string> given(const Json& params, std::string_view key) {
  auto value = json::text(params, key);
  return value && !value->empty() ? value : std::nullopt;
}

// Nothing takes the secret away.
Result<> saveSecret(KivServer& server, const Secret& secret, const std::optional<std::string>& value) {
  return value ? server.secrets.save(secret, *value) : server.secrets.deleteExisting(secret);
}

Result<StorageLocation> saveNewLocation(KivServer& server, StorageLocation location,
                                        const std::optional<std::string>& password = {},
                                        const std::optional<std::string>& passphrase = {}) {
  location.active = true;
  location.uuid = stringWithRandomUUID();
  location.hasPassword = password.has_value();
  location.hasPrivateKeyPassphrase = passphrase.has_value();
  auto saved = TRY(server.locations.saveStorageLocation(location));
  auto stored = saveSecret(server, Secret::passwordForStorageLocationDbId(*saved.dbId), password);
  if (stored) stored = saveSecret(server, Secret::privateKeyPassphraseForStorageLocationDbId(*saved.dbId), passphrase);
  if (stored) return saved;
  saved.active = false;
  if (const auto removed = server.locations.saveStorageLocation(saved); !removed) LOG_ERROR("{}", removed.error());
  return fail(stored.error());
}

// The stored form names the volume before a colon. In a plain path one would be taken for that.
Result<> checkFolderPath(KivServer& server, const std::string& path) {
  const size_t colon = path.find(':');
  if (!path.starts_with('/') || colon == path.npos) return {};
  if (path.substr(colon).starts_with(":/") && server.volumes.volumeForMountPoint(path.substr(0, colon))) return {};
  return failure(fmt::format("The path of a storage location can't contain a colon: {}", path));
}

SFTPLogin loginOf(const StorageLocation& location) {
  return {.hostname = location.hostname.value_or(""),
          .port = static_cast<int32_t>(location.port.value_or(22)),
          .username = location.username.value_or(""),
          .privateKeyPath = location.privateKeyPath};
}

}  // namespace

Result<StorageLocation> addFolderStorageLocation(KivServer& server, const Json& params) {
  StorageLocation location{.name = given(params, "name"), .providerType = "folder"};
  if (const auto diskIdentifier = given(params, "diskIdentifier"))
    location.path = *diskIdentifier + ":" + given(params, "relativePath").value_or("/");
  else
    location.path = given(params, "path");
  if (!location.path) return failure("missing path");
  TRY(checkFolderPath(server, *location.path));

  OpDelegate* const opDelegate = &server.opDelegate();
  const auto slfs = TRY(StorageLocationFS::open(location, server.storage, opDelegate));  // completes the path
  TRY(slfs.itemsByNameInDirectoryWithRelativePath("/", opDelegate));
  return saveNewLocation(server, std::move(location));
}

Result<StorageLocation> addSFTPStorageLocation(KivServer& server, const Json& params) {
  StorageLocation location{.providerType = "sftp",
                           .hostname = given(params, "hostname"),
                           .port = json::integer(params, "port"),
                           .username = given(params, "username"),
                           .privateKeyPath = given(params, "privateKey")};
  const auto password = given(params, "password"), passphrase = given(params, "privateKeyPassphrase");
  SFTPLogin login = loginOf(location);
  login.password = password;
  login.passphrase = passphrase;
  const auto connection = TRY(SFTPServerImpl::connect(std::move(login), true));
  location.path = TRY(connection->realPathForPath(given(params, "path").value_or(".")));
  TRY(connection->itemsByNameInDirectory(*location.path));
  location.name = location.hostname;
  return saveNewLocation(server, std::move(location), password, passphrase);
}

Result<> acceptFingerprint(KivServer& server, int64_t storageLocationDbId) {
  const auto location = TRY(server.locations.storageLocationWithDbId(storageLocationDbId));
  if (location.providerType != "sftp") return failure("Only SFTP servers have a fingerprint.");
  SFTPLogin login = loginOf(location);
  if (location.hasPassword)
    login.password = TRY(server.secrets.load(Secret::passwordForStorageLocationDbId(storageLocationDbId)));
  if (location.hasPrivateKeyPassphrase)
    login.passphrase =
        TRY(server.secrets.load(Secret::privateKeyPassphraseForStorageLocationDbId(storageLocationDbId)));
  TRY(SFTPServerImpl::connect(std::move(login), true));
  return {};
}

Result<> updateStorageLocationCredentials(KivServer& server, const Json& params) {
  const int64_t dbId = json::integer(params, "storageLocationId").value_or(0);
  auto location = TRY(server.locations.storageLocationWithDbId(dbId));
  if (!location.active) return failure("The storage location has been deleted.");
  for (const auto& [key, field] : {std::pair("username", &StorageLocation::username),
                                   {"privateKeyPath", &StorageLocation::privateKeyPath},
                                   {"hostname", &StorageLocation::hostname},
                                   {"path", &StorageLocation::path}})
    if (params.contains(key)) location.*field = given(params, key);
  if (const auto port = json::integer(params, "port")) location.port = port;
  if (location.providerType == "folder") TRY(checkFolderPath(server, location.path.value_or("")));

  const bool changesPassword = params.contains("password"), changesPassphrase = params.contains("privateKeyPassphrase");
  const auto password = given(params, "password"), passphrase = given(params, "privateKeyPassphrase");
  if (changesPassword) location.hasPassword = password.has_value();
  if (changesPassphrase) location.hasPrivateKeyPassphrase = passphrase.has_value();
  TRY(server.locations.saveStorageLocation(location));
  if (changesPassword) TRY(saveSecret(server, Secret::passwordForStorageLocationDbId(dbId), password));
  if (changesPassphrase) TRY(saveSecret(server, Secret::privateKeyPassphraseForStorageLocationDbId(dbId), passphrase));
  return {};
}

Result<Json> itemsByNameAtStorageLocation(KivServer& server, int64_t storageLocationDbId,
                                          const std::string& relativePath) {
  const auto opened = TRY(server.openLocation(storageLocationDbId));
  const auto items = TRY(opened.slfs.itemsByNameInDirectoryWithRelativePath(relativePath, &server.opDelegate()));
  Json listing = Json::object();
  for (const auto& [name, item] : items) listing[name] = item.toJSON();
  return listing;
}

}  // namespace kiv
