#include "model/StorageLocation.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "core/base/KivAgentConstants.h"

namespace kiv {

namespace {

struct Provider {
  std::string_view type;
  std::string_view displayName;
  bool isS3Compatible = false;
};

constexpr Provider kUnknownProvider{"", "unknown storage location type"};
constexpr auto kProviders = std::to_array<Provider>({
    {"kivpremium", "Kiv Cloud Storage"},
    {"amazondrive", "Amazon Drive"},
    {"s3", "S3", true},
    {"b2", "B2"},
    {"dropbox", "Dropbox"},
    {"googledrive", "Google Drive"},
    {"googlecloudstorage", "Google Cloud Storage"},
    {"onedrive", "OneDrive"},
    {"sharepoint", "SharePoint"},
    {"pcloud", "pCloud"},
    {"wasabi", "Wasabi", true},
    {"tencent", "Tencent Cloud Storage", true},
    {"s3compatible", "S3-Compatible", true},
    {"sftp", "SFTP"},
    {"folder", "Folder"},
    {"smb", "SMB"},
    {"afp", "AFP"},
    {"filebase", "Filebase", true},
    {"megas4", "Mega S4", true},
    {"storj", "Storj", true},
});

const Provider& providerOfType(std::string_view type) {
  const auto found = std::ranges::find(kProviders, type, &Provider::type);
  return found == kProviders.end() ? kUnknownProvider : *found;
}

void fields(auto& location, Form form, auto&& visit) {
  visit("id", location.dbId);
  visit("active", location.active);
  visit("managed", location.managed);
  visit("name", location.name);
  visit("planType", location.planType);
  visit("providerType", location.providerType);
  visit("username", location.username);
  visit("hasPassword", location.hasPassword);
  visit("privateKeyPath", location.privateKeyPath);
  visit("hasPrivateKeyPassphrase", location.hasPrivateKeyPassphrase);
  visit("oauthClientName", location.oauthClientName);
  visit("hostname", location.hostname);
  visit("port", location.port);
  visit("useSSL", location.useSSL);
  visit("regionName", location.regionName);
  visit("path", location.path);
  if (form == Form::client) return;
  visit("creationTime", location.creationDate);
  visit("updateTime", location.updatedDate);
  visit("uuid", location.uuid);
  visit("proGroupUUID", location.proGroupUUID);
  visit("s3BucketVersioningIsOn", location.s3BucketVersioningIsOn);
}

}  // namespace

StorageLocation StorageLocation::fromJSON(const Json& json, Form form) {
  StorageLocation location;
  fields(location, form, ReadDocument{json});
  if (form == Form::agent) {
    if (!location.creationDate) location.creationDate = Date();
    if (!location.updatedDate) location.updatedDate = Date();
  }
  return location;
}

Result<StorageLocation> StorageLocation::fromRow(int64_t id, std::string_view json, bool syncNeeded) {
  auto location = fromJSON(TRY(json::parse(bytesOf(json))));
  location.dbId = id;
  location.syncNeeded = syncNeeded;
  return location;
}

Json StorageLocation::toJSON(Form form) const {
  Json json;
  fields(*this, form, WriteDocument{json});
  if (form == Form::agent) json["displayDescription"] = displayDescription();
  return json;
}

std::string StorageLocation::displayDescription() const {
  const auto name = providerOfType(providerType).displayName;
  if (providerType == "kivpremium") return std::string(name);
  std::string shown = path.value_or("");
  if (shown.starts_with("ROOT:")) {
    shown.erase(0, 5);
  } else if (providerType == "smb" || providerType == "afp") {
    std::ranges::replace(shown, '/', '\\');
  }
  return fmt::format("{}:{}", name, shown);
}

bool StorageLocation::isS3Compatible() const {
  return providerOfType(providerType).isS3Compatible;
}

std::string StorageLocation::generatedPrivateKeyPath() const {
  return fmt::format("{}/sftp_keys/{}", KivAgentConstants::shared().applicationSupportDir, dbId.value_or(0));
}

}  // namespace kiv
