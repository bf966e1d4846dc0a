#include "storage/s3/S3Locations.h"

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/http/URL.h"
#include "model/S3Regions.h"
#include "storage/StorageLocationFS.h"
#include "storage/cloud/CloudLocations.h"
#include "storage/s3/GlacierService.h"
#include "storage/s3/S3ItemFS.h"

namespace kiv {
namespace {

S3Service serviceFor(const ItemFSRequest& request, CloudServices& services) {
  return S3Service(request.location, request.password.value_or(""), services, request.options);
}

// --- Opening ---

Result<OpenedItemFS> open(ItemFSRequest& request, CloudServices& services) {
  if (request.location.providerType == "s3") {
    if (request.location.username.value_or("").empty())
      return fail(StorageLocationFS::errorDomain, -1, "missing username");
    if (request.password.value_or("").empty()) return fail(StorageLocationFS::errorDomain, -1, "missing password");
  }
  S3Service service = serviceFor(request, services);
  const std::string bucket = S3Service::bucketOfPath(request.location.path.value_or(""));
  const bool isOn = TRY(isBucketVersioned(request, bucket, [&]() -> Result<bool> {
    if (request.location.providerType == "megas4") return false;
    return service.isVersioningEnabledForBucket(bucket, request.opDelegate);
  }));
  OpenedItemFS opened{.itemFS = std::make_unique<S3ItemFS>(std::move(service), isOn),
                      .pathPrefix = request.location.path.value_or("")};
  if (request.location.providerType == "s3")
    opened.deleteArchive = [glacier = GlacierService(request.location, *request.password, services)](
                               const std::string& archiveId, const std::string& vault, OpDelegate* opDelegate) {
      return glacier.deleteArchive(vault, archiveId, opDelegate);
    };
  return opened;
}

// --- New locations ---

// Takes "https://host:port" as people paste it: perhaps without the scheme or the port, and with blanks around it.
void setAddress(StorageLocation& location, std::string_view text) {
  constexpr std::string_view kBlanks = " \t\r\n";
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  text = text.substr(0, text.find_last_not_of(kBlanks) + 1);
  const URL url(text.contains("://") ? std::string(text) : fmt::format("https://{}", text));
  location.useSSL = !equalIgnoringCase(url.scheme, "http");
  location.hostname = url.host;
  location.port = url.port;
}

std::string hostname(std::string_view providerType, std::string_view regionName) {
  if (providerType == "s3") return AWSRegion{{regionName}}.s3Hostname();
  if (providerType == "wasabi") return WasabiRegion{{regionName}}.s3Hostname();
  if (providerType == "tencent") return TencentCloudStorageRegion{{regionName}}.s3Hostname();
  return std::string(Provider::ofType(providerType).host);
}

void describeAccount(StorageLocation& location, const Json& params) {
  const auto text = [&](const char* key) { return json::text(params, key).value_or(""); };
  location.username = text("accessKeyId");
  location.regionName = text("regionName").empty() ? "us-east-1" : text("regionName");
  const std::string url = text("url").empty() ? text("endpoint") : text("url");
  setAddress(location, url.empty() ? hostname(location.providerType, *location.regionName) : url);
}

void setRegion(StorageLocation& location, const std::string& regionName) {
  location.regionName = regionName;
  if (AWSRegion::regionWithHostname(location.hostname.value_or(""))) location.hostname = hostname("s3", regionName);
}

// A signature holds for one region. A service that refuses the region says which it wants, and that one is taken if the
// user has named none.
template <class Ask>
std::invoke_result_t<Ask> askInItsRegion(StorageLocation& location, const Json& params, Ask ask) {
  auto answer = ask();
  if (answer || !json::text(params, "regionName").value_or("").empty()) return answer;
  const auto region = answer.error().text(S3Service::kRegion);
  if (!region || region == location.regionName) return answer;
  setRegion(location, *region);
  return ask();
}

// Fails at once when the service can't be reached: somebody waits for the answer.
Result<> describe(ItemFSRequest& request, const Json& params, CloudServices& services) {
  StorageLocation& location = request.location;
  if (location.dbId) {
    location.s3BucketVersioningIsOn.reset();  // the service may not have told the old login
    return {};
  }
  describeAccount(location, params);
  request.password = json::text(params, "secretAccessKey");
  location.path = "/" + json::text(params, "bucketName").value_or("");
  const std::string bucket = S3Service::bucketOfPath(*location.path);
  if (bucket.empty()) return fail(S3Service::errorDomain, -1, "missing bucket name");
  if (!location.name) location.name = bucket;

  if (json::truth(params, "createBucket").value_or(false)) {
    const auto created =
        askInItsRegion(location, params, [&] { return serviceFor(request, services).createBucket(bucket, nullptr); });
    if (!created && created.error().text("AmazonCode") != "BucketAlreadyOwnedByYou") return created;
  } else if (location.providerType == "s3" && json::text(params, "regionName").value_or("").empty()) {
    const auto found = serviceFor(request, services).regionOfBucket(bucket, nullptr);
    if (found) setRegion(location, *found);
  }
  const auto listed = askInItsRegion(
      location, params, [&] { return serviceFor(request, services).itemsInDirectory(*location.path, nullptr); });
  if (listed) return {};
  if (listed.error().text("AmazonCode") != "AccessDenied") return fail(listed.error());
  return fail(listed.error().errorWithModifiedDescription(
      fmt::format("This access key may not list the bucket {}. Backups need that.", bucket)));
}

}  // namespace

void registerS3Locations(ItemFSRegistry& registry, CloudServices& services) {
  for (const Provider& provider : Provider::all())
    if (provider.isS3Compatible)
      registry.add(
          provider.type, [&services](ItemFSRequest& request) { return open(request, services); },
          [&services](ItemFSRequest& request, const Json& params) { return describe(request, params, services); });
}

Result<std::vector<std::string>> s3BucketNames(CloudServices& services, const Json& params) {
  StorageLocation location{.providerType = "s3"};
  describeAccount(location, params);
  return askInItsRegion(location, params, [&] {
    return S3Service(location, json::text(params, "secretAccessKey").value_or(""), services, {}).bucketNames(nullptr);
  });
}

}  // namespace kiv
