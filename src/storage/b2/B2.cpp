/*
 * Turns paths like "/bucket/name" into calls of the B2 web API. A request starts without a server;
 * client_ gets the token and the addresses from account() and completes it, while errorOf and
 * kRules decide what a failure means and whether it is tried again. Uploads go through a client of
 * their own, since they need an upload URL with its own token. Bucket ids and idle upload URLs are
 * kept between calls, shared by all threads under mutex_, which is not held while a request is
 * running.
 */
#include "storage/b2/B2.h"

#include <cstdlib>
#include <limits>
#include <ranges>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/SHA1Hash.h"
#include "storage/cloud/CloudRead.h"

namespace kiv {
namespace {

constexpr std::string_view kAuthorisation = "https://api.backblazeb2.com/b2api/v4/b2_authorize_account";
constexpr double kTimeout = 90;  // in seconds, for all requests but uploads

// For a JSON reply, the message comes from its "message", or else its "code", or else the status:
// a 503 with neither reads "B2 error: 503 error".
std::optional<Error> errorOf(const CloudRequest&, const CloudReply& reply) {
  if (reply.isSuccess()) return {};
  const auto parsed = reply.isJSON() ? json::parse(reply.body) : fail("JSONErrorDomain", -1, "not JSON");
  if (!parsed) {
    if (reply.isJSON()) LOG_ERROR("failed to parse b2 response json: {}", parsed.error());
    return Error(B2::kErrorDomain, reply.status, fmt::format("B2 error: HTTP {}", reply.status));
  }
  const auto b2Code = json::text(*parsed, "code");
  std::string message = json::text(*parsed, "message").value_or("");
  if (message.empty()) message = b2Code.value_or("");
  if (message.empty()) message = fmt::format("{} error", reply.status);

  ErrorInfo info{{"b2Message", message}, {std::string(kDescriptionKey), "B2 error: " + message}};
  if (const auto status = json::integer(*parsed, "status")) info["b2Status"] = *status;
  if (b2Code) info["b2Code"] = *b2Code;
  // strtoll gives 0 for a header that holds a date instead of seconds, and the pause in kRules
  // then falls back to doubling.
  if (const auto seconds = reply.header("Retry-After"); !seconds.empty())
    info["b2RetryAfter"] = int64_t{std::strtoll(seconds.c_str(), nullptr, 10)};
  int64_t code = reply.status;
  if (code == 404) code = code::kNotFound;
  if (code == 403) code = code::kRefused;
  if (b2Code == "storage_cap_exceeded") code = -39;
  return Error(B2::kErrorDomain, code, std::move(info));
}

constexpr CloudRules kRules{
    .errorDomain = B2::kErrorDomain,
    .errorOf = errorOf,
    .isTokenRefused = [](const Error& error) { return error.isB2AuthTokenError(); },
    .isRepeatedUnasked = [](const Error& error, int attempt) { return attempt < 3 && error.isTransientError(); },
    .attempts = std::numeric_limits<int>::max(),  // limited by time only
    .timeLimit = CloudRules::Seconds(600),
    .pause =
        [](const Error& error, int attempt) {
          const auto seconds = error.integer("b2RetryAfter").value_or(0);
          return seconds > 0 ? CloudRules::Seconds(seconds) : CloudRules::doublingPause(attempt, 16);
        },
};

// Escapes all but slashes: the service takes "+" for a blank.
std::string escaped(std::string_view path) {
  std::string result;
  for (const char& c : path) result += c == '/' ? "/" : stringByEscapingURLCharacters({&c, 1});
  return result;
}

// A path like "/bucket/name/with/slashes". For the bucket itself, the name is empty.
struct BucketPath {
  std::string bucket;
  std::string name;

  // Looks for the slash that ends the bucket's name: in "/photos/a/b" it is at 7, giving "photos"
  // and "a/b". "/photos" has none, so the path's length, also 7, is used and the name is empty. An
  // end below 2 means that the bucket has no name, as in "/" or "//a".
  static Result<BucketPath> of(const std::string& path) {
    const size_t slash = std::min(path.find('/', 1), path.size());
    if (!path.starts_with('/') || slash < 2)
      return fail(B2::kErrorDomain, -1, "invalid path -- must be of the format /bucket or /bucket/path");
    return BucketPath{path.substr(1, slash - 1), path.substr(std::min(slash + 1, path.size()))};
  }
  static Result<BucketPath> ofFile(const std::string& path) {
    auto found = of(path);
    if (!found || found->name.empty())
      return fail(B2::kErrorDomain, -1, "invalid file path: must begin with bucket name");
    return found;
  }
};

// Makes an item of one listed entry. With the prefix "a/", the entry "a/x.txt" becomes the file
// "x.txt" and "a/b/" the directory "b".
Item itemOf(const Json& file, const std::string& prefix, const std::string& directoryId) {
  Item item{.name = json::text(file, "fileName").value_or("")};
  // Cuts by length alone, so the entries must come from a listing that asked for this very prefix.
  item.name.erase(0, prefix.size());
  if (item.name.ends_with('/')) {
    item.name.pop_back();
    // A directory is no file at the service and has no file id there, so its path serves as one.
    item.itemId = stringByAppendingPathComponent(directoryId, item.name);
    item.isDirectory = true;
    return item;
  }
  item.itemId = json::text(file, "fileId").value_or("");
  const auto length = json::unsignedInteger(file, "contentLength");
  item.fileSize = length ? *length : json::unsignedInteger(file, "size").value_or(0);  // in older replies
  if (const auto milliseconds = json::integer(file, "uploadTimestamp"))
    item.fileLastModified = dateFromTimespec({*milliseconds / 1000, 0});
  // The value is "none" for a file that was uploaded in parts, and has a prefix if the service never checked it.
  if (const auto sha1 = json::text(file, "contentSha1"); sha1 && sha1->size() == 40) item.checksum = "sha1:" + *sha1;
  return item;
}

// Copies the elements, so that the result can outlive a temporary object, which some callers pass.
// A missing array counts as empty.
std::vector<Json> elements(const Json& object, std::string_view key) {
  const Json* const array = json::array(object, key);
  return array ? std::vector<Json>(array->begin(), array->end()) : std::vector<Json>();
}

}  // namespace

// The client's callbacks keep this object's address, so it must stay where it was built; with
// mutex_ in it, it can't be copied or moved.
B2::B2(CloudServices& services, const StorageLocationOptions& options, const std::string& keyId,
       const std::string& applicationKey)
    : services_(services),
      options_(options),
      login_(fmt::format("{}:{}", keyId, applicationKey)),
      client_(
          kRules, services, options,
          [this](CloudRequest& request, OpDelegate* opDelegate) -> Result<> {
            AccessToken account = TRY(this->account(opDelegate));
            // Downloads have a server of their own and are told by the path that download()
            // builds. The paths from call() begin with "/b2api/" and go to apiUrl.
            const bool isDownload = request.url.starts_with("/file/");
            // value() can rely on both addresses: authoriseAccount() gives no token without them.
            request.url.insert(0, json::text(account.details, isDownload ? "downloadUrl" : "apiUrl").value());
            request.headers["Authorization"] = std::move(account.text);
            return {};
          },
          [this](const CloudRequest& request) {
            // The header holds the bare token, so it tells which one was refused. The key must be
            // the same as in account().
            services_.accessTokens.refuse("b2:" + login_, request.headers.at("Authorization"));
          }) {}

// --- Account ---

Result<AccessToken> B2::account(OpDelegate* opDelegate) {
  return services_.accessTokens.token(
      "b2:" + login_, [this](OpDelegate* opDelegate) { return authoriseAccount(opDelegate); }, opDelegate);
}

Result<AccessToken> B2::authoriseAccount(OpDelegate* opDelegate) {
  const CloudRequest request{.method = "GET",
                             .url = std::string(kAuthorisation),
                             .headers = {{"Authorization", "Basic " + encodeBase64(bytesOf(login_))}},
                             .timeoutSeconds = kTimeout};
  // A client without callbacks: client_ would first ask account() for the token that is just being
  // fetched here.
  const auto reply = CloudClient(kRules, services_, options_, {}).perform(request, nullptr, opDelegate);
  if (!reply && reply.error().isErrorWithDomain(kErrorDomain, 401))
    return fail(reply.error().errorWithModifiedDescription(
        fmt::format("{}. Please renew the application key of the storage location.", reply.error().description())));
  const Json account = TRY(TRY(reply).json());
  const Json* const apiInfo = json::object(account, "apiInfo");
  const Json* const storageApi = apiInfo ? json::object(*apiInfo, "storageApi") : nullptr;
  const auto apiUrl = storageApi ? json::text(*storageApi, "apiUrl") : std::nullopt;
  const auto downloadUrl = storageApi ? json::text(*storageApi, "downloadUrl") : std::nullopt;
  if (!apiUrl || !downloadUrl)
    return fail(kErrorDomain, -1, "b2_authorize_account response is missing apiInfo.storageApi.apiUrl or downloadUrl");
  const Json* const allowed = json::object(*storageApi, "allowed");
  return AccessToken{.text = json::text(account, "authorizationToken").value_or(""),
                     .details = {{"accountId", json::text(account, "accountId").value_or("")},
                                 {"apiUrl", *apiUrl},
                                 {"downloadUrl", *downloadUrl},
                                 {"buckets", allowed ? elements(*allowed, "buckets") : std::vector<Json>()}}};
}

// The URL stays relative here and gets its server in the constructor's callback. The parameters of
// a GET are part of the function's text, as for b2_list_buckets.
Result<Json> B2::call(std::string_view function, const Json& arguments, OpDelegate* opDelegate) {
  const std::string body = arguments.is_null() ? "" : json::write(arguments);
  CloudRequest request{.method = arguments.is_null() ? "GET" : "POST",
                       .url = fmt::format("/b2api/v1/{}", function),
                       .body = bytesOf(body),
                       .timeoutSeconds = kTimeout};
  if (!body.empty()) request.headers["Content-Type"] = "application/json";
  return TRY(client_.perform(request, nullptr, opDelegate)).json();
}

// --- Buckets ---

Result<std::vector<Json>> B2::buckets(OpDelegate* opDelegate) {
  const Json account = TRY(this->account(opDelegate)).details;
  const std::string accountId = json::text(account, "accountId").value();
  std::vector<Json> buckets;
  for (const Json& allowed : elements(account, "buckets"))
    if (const auto id = json::text(allowed, "id"), name = json::text(allowed, "name"); id && name)
      buckets.push_back({{"accountId", accountId}, {"bucketId", *id}, {"bucketName", *name}});
  // Looks at the key's list and not at the result: if its entries lack a name or an id, the answer
  // is empty, but the forbidden request is still not made.
  if (!elements(account, "buckets").empty()) return buckets;  // a key limited to some buckets may not ask for a list
  return elements(TRY(call("b2_list_buckets?accountId=" + stringByEscapingURLCharacters(accountId), {}, opDelegate)),
                  "buckets");
}

Result<std::string> B2::bucketId(const std::string& name, OpDelegate* opDelegate) {
  // Locks only while it looks. The mutex must be free again afterwards, as the requests below take
  // long and the loop locks it too, which a thread can't do twice.
  const auto known = [&]() -> std::optional<std::string> {
    const std::lock_guard lock(mutex_);
    const auto found = bucketIds_.find(name);
    return found == bucketIds_.end() ? std::nullopt : std::optional(found->second);
  };
  if (auto id = known()) return *std::move(id);
  const bool isLimited = !elements(TRY(account(opDelegate)).details, "buckets").empty();
  std::string names;
  // Remembers the ids of all listed buckets, so that later lookups of the others need no request.
  // A name that isn't found is not remembered, so a bucket that is created later can be found by
  // the next call.
  for (const Json& bucket : TRY(buckets(opDelegate))) {
    const std::string bucketName = json::text(bucket, "bucketName").value_or("");
    names += (names.empty() ? "" : ", ") + bucketName;
    const std::lock_guard lock(mutex_);
    bucketIds_[bucketName] = json::text(bucket, "bucketId").value_or("");
  }
  if (auto id = known()) return *std::move(id);
  // A limited key can't find out whether the bucket exists.
  return fail(kErrorDomain, isLimited ? -1 : code::kNotFound,
              isLimited
                  ? fmt::format("The B2 application key is restricted to bucket(s) {}; it does not have access to "
                                "bucket '{}'",
                                names, name)
                  : fmt::format("bucket '{}' not found", name));
}

Result<> B2::createBucket(const std::string& name, bool keepOnlyLastVersion, OpDelegate* opDelegate) {
  const Json account = TRY(this->account(opDelegate)).details;
  Json arguments{{"accountId", account["accountId"]}, {"bucketName", name}, {"bucketType", "allPrivate"}};
  // Has the service delete an older version one day after a newer one has taken its place; the
  // null keeps the current version from being hidden because of its age.
  if (keepOnlyLastVersion)
    arguments["lifecycleRules"] = Json::array(
        {{{"daysFromHidingToDeleting", 1}, {"daysFromUploadingToHiding", nullptr}, {"fileNamePrefix", ""}}});
  const auto created = call("b2_create_bucket", arguments, opDelegate);
  // Bucket names are unique across all accounts of the service, so a duplicate may belong to
  // someone else. It counts as ours only if bucketId() finds it; otherwise the error of the
  // creation is returned, not that of the search.
  if (created || (created.error().text("b2Code") == "duplicate_bucket_name" && bucketId(name, opDelegate))) return {};
  return fail(created.error());
}

// --- Files ---

Result<ItemsByName> B2::itemsByNameInDirectory(const std::string& path, OpDelegate* opDelegate) {
  ItemsByName items;
  if (path == "/") {
    for (const Json& bucket : TRY(buckets(opDelegate))) {
      const std::string name = json::text(bucket, "bucketName").value_or("");
      addListedItem(items, {.name = name, .itemId = "/" + name, .isDirectory = true}, path);
    }
    return items;
  }
  const auto [bucket, directory] = TRY(BucketPath::of(path));
  const std::string prefix = directory.empty() ? "" : slashed(directory);
  const std::string id = TRY(bucketId(bucket, opDelegate));
  Json arguments{{"bucketId", id}, {"delimiter", "/"}, {"maxFileCount", 1000}};
  const std::string directoryId =
      stringByAppendingPathComponent("/" + json::text(arguments, "bucketId").value(), directory);
  if (!prefix.empty()) arguments["prefix"] = prefix;
  while (true) {
    LOG_DEBUG("b2_list_file_names({}): {} items so far", path, items.size());
    const Json page = TRY(call("b2_list_file_names", arguments, opDelegate));
    for (const Json& file : elements(page, "files")) addListedItem(items, itemOf(file, prefix, directoryId), path);
    // A reply without "nextFileName" is the last page. A page that fails ends the whole call with
    // its error, so callers don't take part of a listing for all of it.
    const auto next = json::text(page, "nextFileName");
    if (!next) return items;
    arguments["startFileName"] = *next;
  }
}

Result<CloudReply> B2::download(CloudRequest request, const std::string& path, OpDelegate* opDelegate) {
  request.method = "GET";
  request.isDownload = true;
  // The path begins with a slash, so "/bucket/name" becomes "/file/bucket/name", with the "/file/"
  // that the constructor's callback looks for.
  request.url = "/file" + escaped(path);
  request.timeoutSeconds = kTimeout;
  auto reply = client_.perform(request, nullptr, opDelegate);
  if (!reply && reply.error().isNotFound()) return fail(kErrorDomain, code::kNotFound, path + " not found");
  return reply;
}

Result<Bytes> B2::contentsOfFileAtPath(const std::string& path, OpDelegate* opDelegate) {
  return TRY(download({}, path, opDelegate)).body;
}

Result<uint64_t> B2::readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                         OpDelegate* opDelegate) {
  return readInto(buffer, range, kErrorDomain,
                  [&](const CloudRequest& request) { return download(request, path, opDelegate); });
}

std::optional<B2::UploadURL> B2::takeIdleUploadURL(const std::string& bucketId) {
  const std::lock_guard lock(mutex_);
  auto& idle = idleUploadURLs_[bucketId];
  if (idle.empty()) return {};
  // Taken out of the list, so that no two uploads use it at once. The last in the list is the one
  // that came back most recently from a successful upload.
  auto taken = std::move(idle.back());
  idle.pop_back();
  return taken;
}

Result<B2::UploadURL> B2::newUploadURL(const std::string& bucketId, OpDelegate* opDelegate) {
  const Json reply = TRY(call("b2_get_upload_url", {{"bucketId", bucketId}}, opDelegate));
  return UploadURL{json::text(reply, "uploadUrl").value_or(""), json::text(reply, "authorizationToken").value_or("")};
}

Result<Item> B2::createFile(ByteView contents, const std::string& path, DataTransferDelegate* dtd,
                            OpDelegate* opDelegate) {
  const auto [bucket, name] = TRY(BucketPath::ofFile(path));
  // Up to 2147483647 bytes pass. This is checked before the hash is computed and anything is
  // requested.
  if (contents.size() >= uint64_t{1} << 31)
    return fail(kErrorDomain, -1, fmt::format("absurd buffer length in B2 create file: {}", contents.size()));
  const std::string bucketId = TRY(this->bucketId(bucket, opDelegate));
  const std::string sha1 = SHA1Hash::hashData(contents);

  // After a failure the service wants a new URL: an idle one may be just as old as the one that failed.
  std::optional<UploadURL> used;
  const CloudClient client(
      kRules, services_, options_,
      [&](CloudRequest& request, OpDelegate* opDelegate) -> Result<> {
        // On the first attempt, used is empty and an idle URL will do. Once one has been tried,
        // used is set and a new URL is requested, however many idle ones there are.
        auto idle = used ? std::nullopt : takeIdleUploadURL(bucketId);
        used = idle ? *std::move(idle) : TRY(newUploadURL(bucketId, opDelegate));
        request.url = used->url;
        request.headers["Authorization"] = used->token;
        return {};
      },
      [](const CloudRequest&) {});
  const CloudRequest request{.method = "POST",
                             .url = "upload of " + path,
                             .headers = {{"Content-Type", "application/octet-stream"},
                                         {"X-Bz-File-Name", escaped(name)},
                                         {"X-Bz-Content-Sha1", sha1}},
                             .body = contents};
  const Json file = TRY(TRY(client.perform(request, dtd, opDelegate)).json());
  Item item{.name = lastPathComponent(path),
            .itemId = json::text(file, "fileId").value_or(""),
            .fileSize = contents.size(),
            .fileLastModified = now()};
  if (const auto stored = json::text(file, "contentSha1")) {
    // Returning here, like a failure above, leaves the URL out of the idle list: only one that has
    // just worked is put back.
    if (*stored != sha1) return fail(kErrorDomain, -1, "sha1 of uploaded file does not match");
    item.checksum = "sha1:" + *stored;
  }
  const std::lock_guard lock(mutex_);
  idleUploadURLs_[bucketId].push_back(*std::move(used));
  return item;
}

Result<> B2::removeFileAtPath(const std::string& path, OpDelegate* opDelegate) {
  const auto [bucket, name] = TRY(BucketPath::ofFile(path));
  const std::string id = TRY(bucketId(bucket, opDelegate));
  // The prefix also matches longer names, such as "a.txt.bak" for "a.txt"; starting at the name
  // itself puts its own versions first.
  Json arguments{{"bucketId", id}, {"prefix", name}, {"startFileName", name}, {"maxFileCount", 1000}};
  while (true) {
    const Json page = TRY(call("b2_list_file_versions", arguments, opDelegate));
    // The newest version is listed first and removed last: if this is interrupted, readers still get the newest one.
    for (const Json& version : elements(page, "files") | std::views::reverse) {
      // Skips those longer names, and large files whose upload was started and not finished.
      if (json::text(version, "fileName") != name || json::text(version, "action") == "start") continue;
      const auto removed =
          call("b2_delete_file_version", {{"fileName", name}, {"fileId", json::text(version, "fileId").value_or("")}},
               opDelegate);
      // A version that is already gone, perhaps through another thread, counts as removed. Other
      // errors stop the work, with the remaining versions still stored.
      if (!removed && removed.error().text("b2Code") != "file_not_present") return fail(removed.error());
    }
    // Names are listed in order, so a next name that differs, or none, means that all versions
    // were seen; a file without versions ends here too, as a success. Otherwise the next page goes
    // on within the same name, from the version in startFileId.
    if (json::text(page, "nextFileName") != name) return {};
    arguments["startFileId"] = json::text(page, "nextFileId").value_or("");
  }
}

}  // namespace kiv
