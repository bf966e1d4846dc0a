#include "storage/msgraph/MSGraphLocations.h"

#include "core/base/ZoLog.h"
#include "storage/cloud/CloudLocations.h"
#include "storage/msgraph/MSGraph.h"

namespace kiv {
namespace {

// Stores the newest refresh token as the location's secret, unless somebody has given the location another login
// meanwhile.
void keep(const SecretStore& secrets, int64_t storageLocationDbId, const std::string& before,
          const std::string& refreshToken) {
  const Secret secret = Secret::passwordForStorageLocationDbId(storageLocationDbId);
  if (secrets.load(secret) != before) return;
  if (const auto saved = secrets.save(secret, refreshToken); !saved)
    LOG_ERROR("failed to save the new refresh token of storage location {}: {}", storageLocationDbId, saved.error());
}

// The logins of saved locations. A location that is opened again goes on with the access token that it has.
class Logins {
 public:
  std::shared_ptr<MSGraphLogin> login(const ItemFSRequest& request) {
    const std::string refreshToken = request.password.value_or("");
    if (!request.location.dbId) return std::make_shared<MSGraphLogin>(refreshToken);
    const int64_t dbId = *request.location.dbId;
    const std::lock_guard lock(mutex_);
    auto& login = logins_[dbId];
    if (!login || login->refreshToken() != refreshToken)
      login = std::make_shared<MSGraphLogin>(
          refreshToken, std::to_string(dbId),
          [&secrets = request.services.secrets, dbId](const std::string& before, const std::string& refreshToken) {
            keep(secrets, dbId, before, refreshToken);
          });
    return login;
  }

 private:
  std::mutex mutex_;
  std::map<int64_t, std::shared_ptr<MSGraphLogin>> logins_;  // by the location's id
};

Result<std::string> accountEmailAddress(const MSGraph& client) {
  const auto name = json::text(TRY(client.about(nullptr)), "userPrincipalName").value_or("");
  return name.empty() ? "unknown" : name;
}

}  // namespace

void registerMSGraphLocations(ItemFSRegistry& registry, CloudServices& services) {
  const auto logins = std::make_shared<Logins>();
  for (const bool isSharePoint : {false, true}) {
    const auto client = [&services, logins, isSharePoint](const ItemFSRequest& request) {
      return std::make_unique<MSGraph>(services, request.options, isSharePoint, logins->login(request));
    };
    registry.add(
        isSharePoint ? "sharepoint" : "onedrive",
        [client](ItemFSRequest& request) -> Result<OpenedItemFS> {
          return OpenedItemFS{.itemFS = client(request), .pathPrefix = request.location.path.value_or("")};
        },
        [client](ItemFSRequest& request, const Json& params) {
          return describeDrive(request, params, [&] { return accountEmailAddress(*client(request)); });
        });
  }
}

}  // namespace kiv
