/*
 * Speaks the JSON API of Google Cloud Storage for objects at paths such as
 * "/PROJECT/BUCKET/OBJECT". Plain requests go through call(), downloads through download() and
 * uploads straight to the client, and all share one set of rules that turns refusals into errors.
 * Directories exist only as common beginnings of object names, so listings have the service group
 * the names, and removing a directory does nothing. An object may have several generations; list()
 * joins their numbers from old to new in versionIds, and both removal and recovery depend on that
 * order.
 */
#include "storage/googlecloud/GoogleCloudStorage.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <ranges>

#include "core/base/DateFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/MD5Hash.h"
#include "storage/cloud/CloudRead.h"
#include "storage/cloud/GoogleTokens.h"
#include "storage/cloud/MultipartRelated.h"

namespace kiv {
namespace {

constexpr std::string_view kHost = "https://storage.googleapis.com", kBuckets = "/storage/v1/b";

std::string escaped(std::string_view text) {
  return stringByEscapingURLCharacters(text);
}

// The service's message is kept as it is: for a locked object, it says until when.
std::optional<Error> errorOf(const CloudRequest& request, const CloudReply& reply) {
  if (reply.isSuccess()) return {};
  // Answered without a look at the body. call() and download() recognise this code and put a text
  // with the object's path or the bucket's name in place of the request's.
  if (reply.status == 404)
    return Error(GoogleCloudStorage::kErrorDomain, code::kNotFound, request.forLog() + " not found");
  // A reply that isn't JSON counts as an empty object and one that can't be parsed is logged. Both
  // then end in the general error below, which has only the status to go by, such as "HTTP error
  // 502".
  const auto parsed = reply.isJSON() ? reply.json() : Json::object();
  if (!parsed) LOG_ERROR("failed to parse google cloud storage response json: {}", parsed.error());
  const Json* const error = parsed ? json::object(*parsed, "error") : nullptr;
  if (!error)
    return Error(GoogleCloudStorage::kErrorDomain, reply.status,
                 reply.status == 403 ? request.forLog() + ": Forbidden"
                                     : fmt::format("{}: HTTP error {}", request.forLog(), reply.status));
  // A 403 with an error object becomes kRefused, which lockFileAtPath() and
  // oauthTokenIsValidAtPath() look for. Otherwise the code in the body counts, such as the 409
  // that createBucket() waits for, and the HTTP status stands in when the body has none.
  const int64_t code = reply.status == 403 ? code::kRefused : json::integer(*error, "code").value_or(reply.status);
  ErrorInfo info{{"errorCode", code}};
  if (const auto message = json::text(*error, "message"))
    info["errorMessage"] = info[std::string(kDescriptionKey)] = *message;
  return Error(GoogleCloudStorage::kErrorDomain, code, std::move(info));
}

// The two tests below compare with codes that errorOf() sets, so a change there must be followed
// here: 401 is a refused token, 429 is too many requests.
constexpr CloudRules kRules{
    .errorDomain = GoogleCloudStorage::kErrorDomain,
    .errorOf = errorOf,
    .isTokenRefused = [](const Error& error) { return error.isErrorWithDomain(GoogleCloudStorage::kErrorDomain, 401); },
    .isRepeatedUnasked = [](const Error& error,
                            int) { return error.isErrorWithDomain(GoogleCloudStorage::kErrorDomain, 429); },
    .timeLimit = CloudRules::Seconds(600),
    .isCounted = true,
};

// Where an object is: "/123/backups/folder/object".
struct Address {
  std::string bucket;
  std::string name;  // without the slash before it

  // Splits at the second and third slash: "/123/backups/folder/object" gives the bucket "backups"
  // and the name "folder/object". The project number is dropped, because the URL of an object
  // doesn't need it. "/123" fails, while "/123/backups" succeeds with an empty name, which stands
  // for the top of the bucket.
  static Result<Address> of(std::string_view path) {
    if (!path.starts_with('/')) return fail(GoogleCloudStorage::kErrorDomain, -1, "path must start with /");
    const size_t project = path.find('/', 1);
    if (project == path.npos)
      return fail(GoogleCloudStorage::kErrorDomain, -1,
                  "path must contain project number plus bucket name plus object path");
    const std::string_view rest = path.substr(project + 1);
    // Without a third slash, find() returns npos and the end becomes the size of the rest. The
    // second min is needed because substr() throws beyond the end: for "backups", 7 + 1 is cut
    // back to 7 and the name is empty.
    const size_t end = std::min(rest.find('/'), rest.size());
    return Address{std::string(rest.substr(0, end)), std::string(rest.substr(std::min(end + 1, rest.size())))};
  }

  // The service expects the object's name as one segment of the URL, so the whole name is escaped,
  // with the slashes in it.
  std::string resource() const { return fmt::format("{}/{}/o/{}", kBuckets, escaped(bucket), escaped(name)); }
};

std::string bucketResource(const std::string& bucket) {
  return fmt::format("{}/{}", kBuckets, escaped(bucket));
}

// A lock in the mode "Locked" can be extended but neither shortened nor removed. The date is
// written in whole seconds, which lockFileAtPath() has to allow for when it compares.
Json retentionUntil(Date date) {
  return {{"mode", "Locked"}, {"retainUntilTime", textFromDate(date, "yyyy-MM-ddTHH:mm:ssZ")}};
}

// Empty when the object has no retention, and also when its date is missing or can't be read.
std::optional<Date> lockOf(const Json& object) {
  const Json* const retention = json::object(object, "retention");
  const auto text = retention ? json::text(*retention, "retainUntilTime") : std::nullopt;
  return text ? RFC3339DateParser::parseDateString(*text) : std::nullopt;
}

Item itemOf(const Json& object, std::string name) {
  Item item{.name = std::move(name), .fileSize = googleNumber(object, "size").value_or(0)};
  if (const auto updated = json::text(object, "updated"))
    item.fileLastModified = RFC3339DateParser::parseDateString(*updated);
  // The service sends the hash in base64, while checksums here are hexadecimal: for an empty
  // object, "1B2M2Y8AsgTpgAmY7PhCfg==" becomes "md5:d41d8cd98f00b204e9800998ecf8427e". An object
  // without this hash, such as a composite one, gets no checksum.
  if (const auto hash = json::text(object, "md5Hash")) item.checksum = "md5:" + hexStringWithData(decodeBase64(*hash));
  return item;
}

// The generations of each name by number, which is from old to new. Their dates don't tell the order, because they may
// change.
using Generations = std::map<std::string, std::map<uint64_t, Json>>;

}  // namespace

GoogleCloudStorage::GoogleCloudStorage(CloudServices& services, const StorageLocationOptions& options,
                                       const std::string& refreshToken, bool bucketIsVersioned)
    : GoogleCloudStorage(
          CloudClient::withTokens(
              kRules, services, options, refreshToken,
              googleGrant(services, options,
                          {.refreshToken = refreshToken,
                           .client = "googleCloudStorage",
                           .errorDomain = kErrorDomain,
                           .name = "Google",
                           .revoked = "Kiv Access to this Google Cloud Storage account was revoked. Please renew the "
                                      "login of the storage location."})),
          bucketIsVersioned) {}

// Only the source of the access tokens differs from the constructor above: the grant comes from
// the service account and its private key. Rules and requests are the same.
GoogleCloudStorage::GoogleCloudStorage(CloudServices& services, const StorageLocationOptions& options,
                                       const ServiceAccount& account, bool bucketIsVersioned)
    : GoogleCloudStorage(
          CloudClient::withTokens(kRules, services, options, account.privateKeyPEM, account.grant(services)),
          bucketIsVersioned) {}

Result<CloudReply> GoogleCloudStorage::call(std::string method, const std::string& resource, const std::string& what,
                                            OpDelegate* opDelegate, const Json& body) const {
  // A null body means none at all, and no content type either. An empty object is something else:
  // it is sent as "{}", which rewriteFileAtPath() uses.
  const std::string text = body.is_null() ? "" : json::write(body);
  CloudRequest request{.method = std::move(method), .url = fmt::format("{}{}", kHost, resource)};
  request.body = bytesOf(text);
  if (!text.empty()) request.headers["Content-Type"] = "application/json";
  auto reply = client_.perform(request, nullptr, opDelegate);
  // Only the text changes here, from the request's to the caller's "what"; the code stays, so that
  // callers can still test for it.
  if (!reply && reply.error().isErrorWithDomain(kErrorDomain, code::kNotFound))
    return fail(kErrorDomain, code::kNotFound, what + " not found");
  return reply;
}

// --- Buckets ---

Result<Json> GoogleCloudStorage::bucketsWithProjectNumber(const std::string& projectNumber,
                                                          OpDelegate* opDelegate) const {
  LOG_DETAIL("getting buckets: projectnumber={}", projectNumber);
  const auto reply = TRY(call("GET", fmt::format("{}?project={}", kBuckets, escaped(projectNumber)),
                              "project " + projectNumber, opDelegate));
  const Json found = TRY(reply.json());
  // The service leaves out "items" when a project has no buckets, so that is an empty list and not
  // a failure.
  const Json* const items = json::array(found, "items");
  return items ? *items : Json::array();
}

Result<> GoogleCloudStorage::createBucket(const std::string& name, const std::string& projectNumber,
                                          const std::string& storageClass, const std::string& location,
                                          OpDelegate* opDelegate) const {
  LOG_DETAIL("creating bucket: projectnumber={} name={} storageClass={}", projectNumber, name, storageClass);
  Json bucket{{"name", name}};
  if (!storageClass.empty()) bucket["storageClass"] = storageClass;
  if (!location.empty()) bucket["location"] = location;
  const auto created = call("POST", fmt::format("{}?project={}", kBuckets, escaped(projectNumber)),
                            "project " + projectNumber, opDelegate, bucket);
  if (created) return {};
  if (created.error().isErrorWithDomain(kErrorDomain, 409)) {
    // The bucket was made by an earlier request, whose reply may have been lost, or by somebody else.
    const auto existing = call("GET", bucketResource(name), name, opDelegate);
    const auto found = existing ? existing->json() : fail(existing.error());
    // Bucket names are shared by all customers of the service, so only the project number tells
    // whether the existing bucket is ours. In any other case, even if this second request fails,
    // the caller gets the error of the creation.
    if (found && json::text(*found, "projectNumber") == projectNumber) return {};
  }
  return fail(created.error());
}

Result<bool> GoogleCloudStorage::isObjectRetentionEnabledForBucket(const std::string& bucket,
                                                                   OpDelegate* opDelegate) const {
  const Json found = TRY(TRY(call("GET", bucketResource(bucket), "bucket " + bucket, opDelegate)).json());
  const Json* const retention = json::object(found, "objectRetention");
  const Json* const versioning = json::object(found, "versioning");
  // Both settings must be on: retention to lock an object, and versioning to keep the old
  // generations. A setting that the reply doesn't mention counts as off.
  return retention && json::text(*retention, "mode") == "Enabled" && versioning &&
         json::truth(*versioning, "enabled").value_or(false);
}

Result<> GoogleCloudStorage::insertBucketAccessControl(const std::string& entity, const std::string& role,
                                                       const std::string& bucket) const {
  LOG_DETAIL("inserting bucket acl: entity={}, role={}, bucket={}", entity, role, bucket);
  TRY(call("POST", bucketResource(bucket) + "/acl", "bucket " + bucket, nullptr, {{"entity", entity}, {"role", role}}));
  return {};
}

Result<> GoogleCloudStorage::deleteBucketAccessControl(const std::string& entity, const std::string& bucket) const {
  LOG_DETAIL("deleting bucket acl: entity={}, bucket={}", entity, bucket);
  // The entity is passed as the name for the error, so a missing entry is reported as "<entity>
  // not found" and not as a missing bucket.
  TRY(call("DELETE", fmt::format("{}/acl/{}", bucketResource(bucket), escaped(entity)), entity, nullptr));
  return {};
}

Result<Json> GoogleCloudStorage::bucketAccessControls(const std::string& bucket) const {
  return TRY(call("GET", bucketResource(bucket) + "/acl", "bucket " + bucket, nullptr)).json();
}

Result<> GoogleCloudStorage::insertDefaultObjectAccessControl(const std::string& entity, const std::string& role,
                                                              const std::string& bucket) const {
  LOG_DETAIL("inserting default object acl: entity={}, role={}, bucket={}", entity, role, bucket);
  // These entries apply to objects that are created later; those already in the bucket keep their
  // own.
  TRY(call("POST", bucketResource(bucket) + "/defaultObjectAcl", "bucket " + bucket, nullptr,
           {{"entity", entity}, {"role", role}}));
  return {};
}

// --- Listing ---

Result<ItemsByName> GoogleCloudStorage::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                               OpDelegate* opDelegate) {
  if (path == "/") return fail(kErrorDomain, -1, "invalid path '/' for Google Cloud Storage itemsByName");
  // A path with a project number only, such as "/123", lists the project's buckets as directories.
  if (path.starts_with('/') && path.find('/', 1) == path.npos) {
    const Json buckets = TRY(bucketsWithProjectNumber(path.substr(1), opDelegate));
    ItemsByName items;
    for (const Json& bucket : buckets)
      addListedItem(items, {.name = json::text(bucket, "name").value_or(""), .isDirectory = true}, path);
    return items;
  }
  // A versioned bucket is listed with its generations even if nobody asked for deleted items,
  // because only then does list() fill in versionIds. The deleted items that come along are taken
  // out below.
  ItemsByName items = TRY(list(path, "", bucketIsVersioned_ || includeDeletedItems, opDelegate));
  if (!includeDeletedItems) std::erase_if(items, [](const auto& entry) { return entry.second.isDeleted; });
  return items;
}

Result<ItemsByName> GoogleCloudStorage::list(const std::string& path, const std::string& prefix, bool withGenerations,
                                             OpDelegate* opDelegate) const {
  // The directory has to end with a slash, or be empty at the top of the bucket, because its
  // length is cut off the names below: with "folder/", the object "folder/a.txt" is listed as
  // "a.txt".
  const auto [bucket, directory] = TRY(Address::of(slashed(path)));
  // With the delimiter, the service doesn't list what lies deeper but returns each subdirectory
  // once, under "prefixes".
  std::string query = "delimiter=%2F&maxResults=2000";
  if (withGenerations) query += "&versions=true";
  // The prefix narrows the listing to names that begin with it, so removeFileAtPath() needn't read
  // a whole directory.
  if (const std::string start = directory + prefix; !start.empty()) query += "&prefix=" + escaped(start);

  ItemsByName items;
  // Filled over all pages before any file becomes an item, because the generations of one name may
  // be spread over two pages.
  Generations files;
  for (std::string nextPage;;) {
    const auto reply =
        TRY(call("GET", fmt::format("{}/o?{}{}", bucketResource(bucket), query, nextPage), path, opDelegate));
    const Json page = TRY(reply.json());
    if (const Json* const folders = json::array(page, "prefixes"))
      for (const Json& folder : *folders) {
        const std::string name = folder.is_string() ? folder.get<std::string>() : "";
        // For the directory "folder/", the prefix "folder/sub/" becomes "sub". The min keeps
        // substr() from throwing if a name is shorter than the directory's, or wasn't text and is
        // empty.
        addListedItem(items,
                      {.name = stringByDeletingTrailingSlash(name.substr(std::min(directory.size(), name.size()))),
                       .isDirectory = true},
                      path);
      }
    if (const Json* const objects = json::array(page, "items"))
      for (const Json& object : *objects) {
        const std::string name = json::text(object, "name").value_or("");
        if (name.size() <= directory.size()) continue;  // a placeholder for the directory itself
        files[name.substr(directory.size())][googleNumber(object, "generation").value_or(0)] = object;
      }
    const auto token = json::text(page, "nextPageToken").value_or("");
    if (token.empty()) break;
    // Replaces the token of the page before; the rest of the query has to stay the same for all
    // pages.
    nextPage = "&pageToken=" + escaped(token);
  }

  for (const auto& [name, generations] : files) {
    // The map is sorted by number, so its last entry is the newest. A name is entered only
    // together with a generation, so there is always one.
    const Json& newest = generations.rbegin()->second;
    Item item = itemOf(newest, name);
    if (withGenerations) {
      // If even the newest generation has a time of deletion, no live object is left. With the
      // generations 5 and 7, where 7 has such a time, the item is deleted and its versionIds are
      // "5 7".
      item.isDeleted = newest.contains("timeDeleted");
      item.versionIds = fmt::format("{}", fmt::join(std::views::keys(generations), " "));
    }
    addListedItem(items, std::move(item), path);
  }
  return items;
}

// --- Reading ---

Result<Json> GoogleCloudStorage::metadataOfObjectAtPath(const std::string& path, OpDelegate* opDelegate) const {
  LOG_DETAIL("getting metadata at {}", path);
  return TRY(call("GET", TRY(Address::of(path)).resource(), path, opDelegate)).json();
}

Result<std::string> GoogleCloudStorage::ownerEntityForObjectAtPath(const std::string& path,
                                                                   OpDelegate* opDelegate) const {
  const Json metadata = TRY(metadataOfObjectAtPath(path, opDelegate));
  const Json* const owner = json::object(metadata, "owner");
  if (const auto entity = owner ? json::text(*owner, "entity") : std::nullopt) return *entity;
  // The service names the owner only to those who may see it, so a missing owner is an error here
  // and not an empty text.
  return fail(kErrorDomain, -1, "owner entity not found for " + path);
}

Result<Item> GoogleCloudStorage::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  return itemOf(TRY(metadataOfObjectAtPath(path, opDelegate)), lastPathComponent(path));
}

Result<CloudReply> GoogleCloudStorage::download(CloudRequest request, const std::string& path,
                                                const std::string& generation, OpDelegate* opDelegate) const {
  // The request may come with headers from the caller, as in readContentsOfRange(). Only method,
  // URL and the download flag are set here, so they are kept.
  request.method = "GET";
  request.isDownload = true;
  // Without "alt=media", the service would send the object's metadata instead of its contents.
  request.url = fmt::format("{}{}?alt=media", kHost, TRY(Address::of(path)).resource());
  // Without a number, the service sends the live generation. An older or deleted one can be
  // reached only by its number.
  if (!generation.empty()) request.url += "&generation=" + escaped(generation);
  auto reply = client_.perform(request, nullptr, opDelegate);
  if (reply || !reply.error().isErrorWithDomain(kErrorDomain, code::kNotFound)) return reply;
  return fail(kErrorDomain, code::kNotFound,
              generation.empty() ? path + " not found" : fmt::format("{} generation {} not found", path, generation));
}

Result<Bytes> GoogleCloudStorage::contentsOfFileAtPath(const std::string& path, bool, DataTransferDelegate*,
                                                       OpDelegate* opDelegate) {
  return TRY(download({}, path, "", opDelegate)).body;
}

Result<Bytes> GoogleCloudStorage::contentsOfFileAtPathWithGeneration(const std::string& path,
                                                                     const std::string& generation,
                                                                     DataTransferDelegate*, OpDelegate* opDelegate) {
  return TRY(download({}, path, generation, opDelegate)).body;
}

Result<uint64_t> GoogleCloudStorage::readContentsOfRange(std::optional<ByteRange> range, const std::string& path,
                                                         ByteSpan buffer, DataTransferDelegate*,
                                                         OpDelegate* opDelegate) {
  // readInto() prepares the request and download() adds the address, so a range is read from the
  // live generation.
  return readInto(buffer, range, kErrorDomain,
                  [&](const CloudRequest& request) { return download(request, path, "", opDelegate); });
}

Result<bool> GoogleCloudStorage::oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) {
  // errorOf() lets a 401 through under its own number but turns a 403 with an error object into
  // kRefused, so both have to be listed.
  return testTokenByListing(path, {code::kLoginRevoked, code::kRefused, 401}, refusal);
}

// --- Writing ---

Result<Item> GoogleCloudStorage::createFile(ByteView contents, const std::string& path,
                                            const std::optional<std::string>&, std::optional<Date> lockUntil,
                                            DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  const Address address = TRY(Address::of(path));
  const Bytes digest = MD5Hash::digestOfData(contents);
  // With the hash, the service refuses an upload that arrives damaged, and the old object stays.
  Json metadata{{"name", address.name}, {"md5Hash", encodeBase64(digest)}};
  // The lock is part of the upload itself, so there is no moment at which the new object exists
  // without it.
  if (lockUntil) metadata["retention"] = retentionUntil(*lockUntil);

  // Metadata and contents travel in one request, and the content type has to come from the same
  // object that wraps the contents, because it names the boundary between the parts.
  const MultipartRelated upload(metadata);
  const CloudRequest request{
      .method = "POST",
      .url = fmt::format("{}/upload{}/o?uploadType=multipart", kHost, bucketResource(address.bucket)),
      .headers = {{"Content-Type", upload.contentType()}},
      .body = upload.around(contents)};
  // Goes to the client directly, since call() sends only JSON and passes on no transfer delegate.
  const auto reply = TRY(client_.perform(request, dtd, opDelegate));

  // The date is taken from the local clock, so a later listing may show a slightly different one
  // from the service.
  Item item{.name = lastPathComponent(path), .fileSize = contents.size(), .fileLastModified = now()};
  // A reply without a hash is accepted, but the item then has no checksum, as nothing has
  // confirmed it.
  if (const auto hash = json::text(TRY(reply.json()), "md5Hash")) {
    if (decodeBase64(*hash) != digest) return fail(kErrorDomain, -1, "md5 of uploaded file does not match");
    item.checksum = "md5:" + hexStringWithData(digest);
  }
  return item;
}

Result<> GoogleCloudStorage::removeFileAtPath(const std::string& path, const std::optional<std::string>& versionIds,
                                              OpDelegate* opDelegate) {
  // With versionIds, just these generations go, in the order given. Without them, the whole file
  // goes with all its generations.
  if (versionIds && !versionIds->empty()) return removeGenerations(path, separateVersionIds(*versionIds), opDelegate);
  const std::string name = lastPathComponent(path);
  // Generations are asked for whatever bucketIsVersioned_ says: in a versioned bucket, a plain
  // DELETE would only retire the live generation and keep its data.
  const auto listed = list(stringByDeletingLastPathComponent(path), name, true, opDelegate);
  // The name serves as a prefix, so looking for "a.txt" also lists "a.txt.bak"; hence the search
  // for the exact name.
  if (listed && listed->contains(name) && listed->at(name).versionIds) {
    // The newest generation is removed first, so that never an older one takes its place.
    auto generations = separateVersionIds(*listed->at(name).versionIds);
    // list() joins the numbers from old to new, so "5 7" has to become 7, 5.
    std::ranges::reverse(generations);
    return removeGenerations(path, generations, opDelegate);
  }
  // Reached when the listing failed or doesn't contain the name. The plain request then brings the
  // service's own answer, such as not found.
  TRY(call("DELETE", TRY(Address::of(path)).resource(), path, opDelegate));
  return {};
}

Result<> GoogleCloudStorage::removeGenerations(const std::string& path, const std::vector<std::string>& generations,
                                               OpDelegate* opDelegate) const {
  const std::string resource = TRY(Address::of(path)).resource();
  for (const auto& generation : generations) {
    const auto removed =
        call("DELETE", fmt::format("{}?generation={}", resource, escaped(generation)), path, opDelegate);
    // A generation that is gone, perhaps by a request whose reply was lost, must not keep the others.
    if (!removed && !removed.error().isNotFound()) return fail(removed.error());
  }
  return {};
}

Result<> GoogleCloudStorage::removeDirectoryAtPath(const std::string&, OpDelegate*) {
  return {};  // a directory vanishes with its last object
}

// --- Generations and locks ---

Result<> GoogleCloudStorage::rewriteFileAtPath(const std::string& path, const std::string& fromGeneration,
                                               std::optional<Date> lockUntil, OpDelegate* opDelegate) {
  // Source and target are the same object, so the service copies the chosen generation onto its
  // own name, where it becomes the newest one. The contents don't pass through this program.
  const Address address = TRY(Address::of(path));
  const std::string resource = fmt::format("{}/rewriteTo/b/{}/o/{}?sourceGeneration={}", address.resource(),
                                           escaped(address.bucket), escaped(address.name), escaped(fromGeneration));
  // Without a lock, the body is an empty object and not null, so call() still sends it as JSON.
  const Json body = lockUntil ? Json{{"retention", retentionUntil(*lockUntil)}} : Json::object();
  for (std::string next;;) {  // a large object takes several requests
    const Json progress = TRY(TRY(call("POST", resource + next, path, opDelegate, body)).json());
    if (json::truth(progress, "done").value_or(false)) return {};
    const auto token = json::text(progress, "rewriteToken");
    // Going on without a token would start the copy afresh each time, and the loop might never
    // end.
    if (!token) return fail(kErrorDomain, -1, "rewrite not done but no rewriteToken returned for " + path);
    // The token tells the service where to resume; the body and the rest of the URL are repeated
    // unchanged.
    next = "&rewriteToken=" + escaped(*token);
  }
}

Result<> GoogleCloudStorage::recoverDeletedFileAtPath(const std::string& path, const std::string& versionIds,
                                                      OpDelegate* opDelegate) {
  const auto generations = separateVersionIds(versionIds);
  // Without this check, back() would be called on an empty list.
  if (generations.empty()) return fail(kErrorDomain, -1, "no generation of " + path + " is left");
  // The last number is the newest: from "5 7", generation 7 is copied and becomes a live object
  // again, without a lock.
  return rewriteFileAtPath(path, generations.back(), {}, opDelegate);
}

Result<bool> GoogleCloudStorage::isObjectLockEnabledForPath(const std::string& path) {
  // Expects "/PROJECT/BUCKET": for a path inside the bucket, the last component would not be the
  // bucket's name.
  const std::string bucket = lastPathComponent(path);
  const auto isEnabled = isObjectRetentionEnabledForBucket(bucket, nullptr);
  if (!isEnabled.has_value())
    LOG_DETAIL("failed to check object retention for bucket {}: {}", bucket, isEnabled.error());
  // A failed request also counts as "not enabled", so the caller never sees an error from here,
  // only the log does.
  return isEnabled.value_or(false);
}

Result<> GoogleCloudStorage::lockFileAtPath(const std::string& path, Date until, OpDelegate* opDelegate) {
  // The parameter lets the service replace a lock in the mode "Unlocked". One that is "Locked" can
  // still only be extended.
  const auto locked = call("PATCH", TRY(Address::of(path)).resource() + "?overrideUnlockedRetention=true", path,
                           opDelegate, {{"retention", retentionUntil(until)}});
  if (locked) return {};
  // Only a refusal can mean that a longer lock is in place, so other errors are passed on at once.
  if (locked.error().code() != code::kRefused) return fail(locked.error());
  // Locks can't be shortened. If the object has one that lasts longer, that will do.
  const auto metadata = metadataOfObjectAtPath(path, opDelegate);
  const auto date = metadata ? lockOf(*metadata) : std::nullopt;
  // The date was sent in whole seconds. If 12:00:00.7 is wanted, the lock reads 12:00:00, and
  // without the rounding it would seem too short. If the metadata can't be read, the caller gets
  // the first refusal.
  if (!date || *date < std::chrono::floor<std::chrono::seconds>(until)) return fail(locked.error());
  LOG_DETAIL("object {} is already locked for long enough", path);
  return {};
}

}  // namespace kiv
