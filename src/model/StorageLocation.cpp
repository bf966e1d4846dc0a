/*
 * Converts storage locations to and from JSON and database rows, and builds the texts that show
 * them to people. Reading and writing share one list of fields, so keys and order cannot drift
 * apart. The form decides how much of that list is used. Whatever depends on the kind of storage
 * comes from the Provider row for providerType, or from the region tables.
 */
#include "model/StorageLocation.h"

#include <fmt/format.h>

#include <algorithm>

#include "core/base/KivAgentConstants.h"
#include "model/GCSRegion.h"
#include "model/S3Regions.h"

namespace kiv {

namespace {

// The visitor either fills the location from a document or writes it into one. syncNeeded is left
// out, as it belongs to the database row.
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
  // A client document ends here. When one is read, the fields below keep their defaults even if
  // the JSON has them.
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
    // Gives both dates a value after a read in the agent form. In the client form they stay
    // absent.
    if (!location.creationDate) location.creationDate = Date();
    if (!location.updatedDate) location.updatedDate = Date();
  }
  return location;
}

// The row's id replaces any "id" in the document. Text that is not valid JSON is returned as an
// error.
Result<StorageLocation> StorageLocation::fromRow(int64_t id, std::string_view json, bool syncNeeded) {
  auto location = fromJSON(TRY(json::parse(json)));
  location.dbId = id;
  location.syncNeeded = syncNeeded;
  return location;
}

Json StorageLocation::toJSON(Form form) const {
  Json json;
  fields(*this, form, WriteDocument{json});
  // Derived from other fields and never read back.
  if (form == Form::agent) json["displayDescription"] = displayDescription();
  return json;
}

const Provider& StorageLocation::provider() const {
  return Provider::ofType(providerType);
}

// A folder at "ROOT:/Backups" becomes "Folder:/Backups", and an smb path "share/a" becomes
// "SMB:share\a". Without a path, the text ends at the colon.
std::string StorageLocation::displayDescription() const {
  const Provider& provider = this->provider();
  if (provider.isPremium) return std::string(provider.displayName);
  std::string shown = path.value_or("");
  // Drops the five characters of "ROOT:". Such a path keeps its slashes, even for providers with
  // backslashes.
  if (shown.starts_with("ROOT:"))
    shown.erase(0, 5);
  else if (provider.hasBackslashes)
    std::ranges::replace(shown, '/', '\\');
  return fmt::format("{}:{}", provider.displayName, shown);
}

std::string StorageLocation::nameAndDescription() const {
  if (provider().isPremium) return name.value_or("");
  return fmt::format("{} ({})", name.value_or(""), displayDescription());
}

std::optional<std::string> StorageLocation::regionDescription() const {
  // Takes a row of any of the region tables. Null falls back to the stored name, which may itself
  // be absent.
  const auto described = [&](const auto* region) { return region ? std::string(region->displayName) : regionName; };
  const std::string name = regionName.value_or("");
  // Other servers that speak S3 have names of their own for their regions.
  if (providerType == "s3" && hostname && hostname->ends_with(AWSRegion::domainSuffix))
    return described(AWSRegion::regionWithName(name));
  // From here on the type alone picks the table, whatever the hostname is: "eu-west-1" is London
  // for wasabi.
  if (providerType == "wasabi") return described(WasabiRegion::regionWithName(name));
  if (providerType == "tencent") return described(TencentCloudStorageRegion::regionWithName(name));
  if (provider().isPremium || providerType == "googlecloudstorage") return described(GCSRegion::regionWithName(name));
  return regionName;
}

// The path depends on dbId, so the location should have been saved first. Without an id, the last
// part is 0.
std::string StorageLocation::generatedPrivateKeyPath() const {
  return fmt::format("{}/sftp_keys/{}", KivAgentConstants::shared().applicationSupportDir, dbId.value_or(0));
}

// The type "s3" covers both AWS and other servers, and the end of the hostname tells them apart.
// Without a hostname it counts as "S3-Compatible".
std::string_view StorageLocation::providerTypeDisplayName() const {
  if (providerType != "s3") return provider().displayName;
  return hostname.value_or("").ends_with(AWSRegion::domainSuffix) ? "AWS" : "S3-Compatible";
}

// True for locations that are reached over the internet, but not for servers of one's own.
bool StorageLocation::supportsConstrainedNetworks() const {
  // Number 0 rules out unknown types, smb and afp. The two flags rule out folder and sftp.
  const Provider& provider = this->provider();
  return provider.number && !provider.isFolder && !provider.hasFingerprint;
}

}  // namespace kiv
