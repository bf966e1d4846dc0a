#include "storage/s3/S3Service.h"

#include <algorithm>
#include <charconv>
#include <pugixml.hpp>
#include <ranges>

#include "core/base/DateFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/MD5Hash.h"
#include "core/http/URL.h"
#include "storage/PassingTrouble.h"

namespace kiv {
namespace {

constexpr std::string_view kDefaultRegion = "us-east-1";
constexpr const char* kMinimumObjectSize = "x-amz-transition-default-minimum-object-size";
constexpr std::string_view kStandard = "STANDARD";

// "/bucket/a%20name"
std::string escapedPath(std::string_view path) {
  std::string escaped;
  for (const auto part : std::views::split(path, '/'))
    escaped += (escaped.empty() ? "" : "/") + stringByEscapingURLCharacters(std::string_view(part.begin(), part.end()));
  return path.starts_with('/') ? "/" + escaped : escaped;
}

std::string objectOf(const CloudRequest& request) {
  const URL url(request.url);
  return url.path == "/" ? url.authority() : percentDecoded(url.path);
}

// A network that wants a login first may answer plain HTTP with a web page of its own, or lead there. Objects always
// have an ETag.
bool isLoginPage(const CloudRequest& request, const CloudReply& reply) {
  if (reply.status == 302) return request.url.starts_with("http:");
  return reply.isSuccess() && reply.header("Content-Type").starts_with("text/html") && reply.header("ETag").empty() &&
         (request.method == "HEAD" || reply.length > 0);
}

std::optional<Error> errorOf(const CloudRequest& request, const CloudReply& reply) {
  if (isLoginPage(request, reply))
    return Error(kURLErrorDomain, url::kCannotConnect,
                 "A web page came in place of the service's answer. Does the network want a login?");
  if (reply.isSuccess()) return {};
  pugi::xml_document document;
  document.load_buffer(reply.body.data(), reply.body.size());
  const pugi::xml_node body = document.child("Error");
  const std::string code = body.child_value("Code"), message = body.child_value("Message");
  const auto failure = [&](int64_t number, std::string description) {
    Error error = Error(S3Service::errorDomain, number, std::move(description))
                      .with("HTTPStatusCode", int64_t{reply.status})
                      .with("AmazonCode", code);
    std::string region = reply.header("x-amz-bucket-region");
    if (region.empty()) region = body.child_value("Region");
    // "The authorization header is malformed; the region is wrong; expecting 'home-1'."
    constexpr std::string_view kExpecting = "expecting '";
    if (const size_t found = message.find(kExpecting); region.empty() && found != message.npos)
      region = message.substr(found + kExpecting.size(),
                              message.find('\'', found + kExpecting.size()) - found - kExpecting.size());
    return region.empty() ? error : error.with(S3Service::kRegion, region);
  };
  if (reply.status == 404) return failure(code::kNotFound, fmt::format("{} not found", objectOf(request)));
  if (reply.status == 403 && code == "InvalidObjectState" && request.method == "GET")
    return failure(code::kArchived, fmt::format("{} not downloadable", objectOf(request)));
  const std::string status = fmt::format("{}{}{}", reply.status, code.empty() ? "" : " ", code);
  const Error error = failure(
      s3::kHTTPError,
      message.empty() ? fmt::format("{}: the service answered with status {}", objectOf(request), status) : message);
  if (reply.status == 301)
    return error.errorWithModifiedDescription(
        fmt::format("The bucket is in another region: {}", error.text(S3Service::kRegion).value_or("unknown")));
  if (reply.status == 307) return error.with("Location", reply.header("Location"));
  return error;
}

constexpr CloudRules kRules{
    .errorDomain = S3Service::errorDomain,
    .errorOf = errorOf,
    .isTransient = isPassingTrouble,
    .timeLimit = CloudRules::Seconds(600),
};

int64_t statusOf(const Error& error) {
  return error.integer("HTTPStatusCode").value_or(0);
}

// Whether the reply begins with the range. Some servers send the whole object instead, which only does for a range at
// its beginning.
bool isRange(const CloudReply& reply, const ByteRange& range) {
  return reply.status == 206 || (reply.status == 200 && range.location == 0);
}

// The ETag of an object stored in one piece is its MD5, unless the service encrypts with a key of its own. Others
// mostly have a "-".
std::optional<std::string> checksum(std::string_view etag) {
  const size_t begin = etag.starts_with('"');
  etag = etag.substr(begin, etag.find('"', begin) - begin);
  const bool isMD5 = etag.size() == 32 && std::ranges::all_of(etag, [](char c) { return isxdigit(c); });
  return isMD5 ? std::optional("md5:" + lowercase(etag)) : std::nullopt;
}

Item fileItem(const pugi::xml_node& entry, const std::string& name) {
  const std::string storageClass = entry.child_value("StorageClass");
  return {.name = name,
          .fileSize = entry.child("Size").text().as_ullong(),
          .fileLastModified = RFC3339DateParser::parseDateString(entry.child_value("LastModified")),
          .storageClass = storageClass.empty() ? std::nullopt : std::optional(storageClass),
          .checksum = checksum(entry.child_value("ETag"))};
}

std::string lockDate(Date date) {
  return textFromDate(date, "yyyy-MM-ddTHH:mm:ssZ");
}

}  // namespace

S3Service::S3Service(const StorageLocation& location, const std::string& secretAccessKey, CloudServices& services,
                     const StorageLocationOptions& options)
    : url_(fmt::format("{}://{}{}", location.useSSL ? "https" : "http", location.hostname.value_or(""),
                       location.port.value_or(0) ? fmt::format(":{}", *location.port) : "")),
      isBucketInHost_(location.hostname.value_or("").ends_with(".myqcloud.com") ||
                      location.hostname.value_or("").ends_with(".aliyuncs.com")),
      regionName_(location.regionName.value_or(std::string(kDefaultRegion))),
      client_(kRules, services, options,
              SignatureV4{location.username.value_or(""), secretAccessKey, regionName_}.authorise()) {}

std::string S3Service::bucketOfPath(std::string_view path) {
  path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
  return std::string(path.substr(0, path.find('/')));
}

// --- Requests ---

CloudRequest S3Service::request(std::string method, std::string_view path, const Query& query) const {
  const std::string parameters = wwwFormURLEncodedString(query), bucket = isBucketInHost_ ? bucketOfPath(path) : "";
  std::string url = url_;
  if (!bucket.empty()) {
    url.insert(url.find("//") + 2, bucket + ".");
    path.remove_prefix(1 + bucket.size());
    if (path.empty()) path = "/";
  }
  return {.method = std::move(method),
          .url = fmt::format("{}{}{}{}", url, escapedPath(path), parameters.empty() ? "" : "?", parameters),
          .followRedirects = false};  // a signature holds for one host
}

Result<CloudReply> S3Service::send(CloudRequest request, OpDelegate* opDelegate, DataTransferDelegate* dtd) const {
  if (!request.headers.contains(SignatureV4::kContentHash))
    request.headers[SignatureV4::kContentHash] = SignatureV4::contentHash(request.body);
  CloudTransfer transfer(dtd, opDelegate);
  const auto perform = [&] {
    transfer.begin(0, 0, request.body.size());
    return client_.perform(request, &transfer, opDelegate);
  };
  auto reply = perform();
  const URL sent(request.url), moved(reply ? "" : reply.error().text("Location").value_or(""));
  if (moved.scheme == "https" || (moved.scheme == "http" && sent.scheme == "http")) {
    request.url = moved.withoutQuery() + (sent.query ? "?" + *sent.query : "");
    reply = perform();
  }
  // An attempt without an answer may have stored a version of its own. So the id doesn't stand for all that was stored.
  if (reply && (reply->wasRepeated || transfer.hasRestarted())) reply->headers.erase("x-amz-version-id");
  return transfer.finish(std::move(reply));
}

Result<CloudReply> S3Service::sendDocument(CloudRequest request, std::string_view document,
                                           OpDelegate* opDelegate) const {
  request.body = bytesOf(document);
  request.headers["Content-MD5"] = MD5Hash::hashDataBase64Encode(bytesOf(document));
  return send(std::move(request), opDelegate);
}

// --- Listings ---

Result<ItemsByName> S3Service::list(const std::string& path, Query query,
                                    const std::function<void(const pugi::xml_node&, const std::string& name)>& visit,
                                    OpDelegate* opDelegate) const {
  const bool withVersions = query.contains("versions");
  const std::string bucket = bucketOfPath(path);
  std::string prefix = stringByAppendingPathComponent("/", path).substr(bucket.size() + 1);
  prefix = prefix.size() > 1 ? slashed(prefix.substr(1)) : "";
  query.insert({{"prefix", prefix}, {"delimiter", "/"}, {"max-keys", "1000"}, {"encoding-type", "url"}});

  ItemsByName directories;
  for (;;) {
    const CloudReply reply = TRY(send(request("GET", "/" + bucket, query), opDelegate));
    pugi::xml_document document;
    const auto parsed = document.load_buffer(reply.body.data(), reply.body.size());
    const pugi::xml_node page = document.child(withVersions ? "ListVersionsResult" : "ListBucketResult");
    if (!parsed || !page) return fail(errorDomain, -1, fmt::format("the listing of {} can't be read", path));

    const bool isEscaped = std::string_view(page.child_value("EncodingType")) == "url";
    const auto key = [&](const pugi::xml_node& node, const char* child) {
      std::string text = node.child_value(child);
      if (!isEscaped) return text;
      std::ranges::replace(text, '+', ' ');
      return percentDecoded(text);
    };
    std::string last;
    for (const pugi::xml_node& entry : page.children()) {
      const std::string_view kind = entry.name();
      const bool isDirectory = kind == "CommonPrefixes";
      if (!isDirectory && kind != "Contents" && kind != "Version" && kind != "DeleteMarker") continue;
      const std::string found = key(entry, isDirectory ? "Prefix" : "Key");
      if (!found.starts_with(prefix))
        return fail(errorDomain, -1, fmt::format("the listing of {} has {}", path, found));
      last = std::max(last, found);
      const std::string name = found.substr(prefix.size(), found.size() - prefix.size() - isDirectory);
      if (name.empty()) continue;  // stands for the directory itself
      if (isDirectory)
        addListedItem(directories, {.name = name, .isDirectory = true}, path);
      else
        visit(entry, name);
    }
    if (std::string_view(page.child_value("IsTruncated")) != "true") return directories;

    Query next = query;
    if (withVersions) {
      next["key-marker"] = key(page, "NextKeyMarker");
      next["version-id-marker"] = page.child_value("NextVersionIdMarker");
      // A page that ends at a directory names no version, and an empty one is refused.
      if (next["version-id-marker"].empty()) next.erase("version-id-marker");
    } else if (const std::string token = page.child_value("NextContinuationToken"); !token.empty()) {
      next["continuation-token"] = token;
    } else {  // a server that knows only the first kind of listing
      const std::string marker = key(page, "NextMarker");
      next["marker"] = marker.empty() ? last : marker;
    }
    if (next == query) return fail(errorDomain, -1, fmt::format("the listing of {} breaks off", path));
    query = std::move(next);
  }
}

Result<ItemsByName> S3Service::itemsInDirectory(const std::string& path, OpDelegate* opDelegate) const {
  ItemsByName items;
  items.merge(TRY(list(
      path, {{"list-type", "2"}},
      [&](const pugi::xml_node& entry, const std::string& name) { addListedItem(items, fileItem(entry, name), path); },
      opDelegate)));
  return items;
}

Result<ItemsByName> S3Service::itemsWithVersionsInDirectory(const std::string& path, OpDelegate* opDelegate) const {
  struct File {
    std::optional<Item> newest;  // the newest version that holds data
    std::string versionIds;
    bool isDeleted = false;
  };
  std::map<std::string, File> files;
  const auto visit = [&](const pugi::xml_node& entry, const std::string& name) {  // the newest version first
    File& file = files[name];
    const bool isMarker = std::string_view(entry.name()) == "DeleteMarker";
    if (entry.child("IsLatest").text().as_bool()) file.isDeleted = isMarker;
    if (!isMarker && !file.newest) file.newest = fileItem(entry, name);
    file.versionIds = entry.child_value("VersionId") + (file.versionIds.empty() ? "" : " " + file.versionIds);
  };
  ItemsByName items = TRY(list(path, {{"versions", ""}}, visit, opDelegate));
  for (auto& [name, file] : files) {
    if (!file.newest) continue;
    file.newest->isDeleted = file.isDeleted;
    file.newest->versionIds = std::move(file.versionIds);
    addListedItem(items, *std::move(file.newest), path);
  }
  return items;
}

// --- Objects ---

Result<Item> S3Service::itemAtPath(const std::string& path, const std::string& versionId,
                                   OpDelegate* opDelegate) const {
  const CloudReply reply =
      TRY(send(request("HEAD", path, versionId.empty() ? Query() : Query{{"versionId", versionId}}), opDelegate));
  const std::string length = reply.header("Content-Length"), storageClass = reply.header("x-amz-storage-class");
  Item item{.name = lastPathComponent(path),
            .storageClass = storageClass.empty() ? std::string(kStandard) : storageClass,
            .checksum = checksum(reply.header("ETag"))};
  std::from_chars(length.data(), length.data() + length.size(), item.fileSize);
  if (const auto date = RFC822DateParser::parseDateString(reply.header("Last-Modified"))) item.fileLastModified = *date;
  return item;
}

Result<Bytes> S3Service::contentsOfObjectAtPath(const std::string& path, DataTransferDelegate* dtd,
                                                OpDelegate* opDelegate) const {
  CloudRequest request = this->request("GET", path);
  request.isDownload = true;
  return TRY(send(std::move(request), opDelegate, dtd)).body;
}

Result<uint64_t> S3Service::readObjectAtPath(const std::string& path, std::optional<ByteRange> range, ByteSpan into,
                                             DataTransferDelegate* dtd, OpDelegate* opDelegate) const {
  CloudRequest request = this->request("GET", path);
  request.into = into;
  if (range) {
    if (range->length == 0) return 0;
    request.headers["Range"] = fmt::format("bytes={}-{}", range->location, range->location + range->length - 1);
  }
  const CloudReply reply = TRY(send(request, opDelegate, dtd));
  if (range && !isRange(reply, *range))
    return fail(errorDomain, -1, fmt::format("{}: the service sent other bytes than those asked for", path));
  return reply.length;
}

Result<Item> S3Service::putObject(ByteView contents, const std::string& path, const std::string& storageClass,
                                  std::optional<Date> lockUntil, DataTransferDelegate* dtd,
                                  OpDelegate* opDelegate) const {
  const Bytes md5 = MD5Hash::digestOfData(contents);
  CloudRequest request = this->request("PUT", path);
  request.body = contents;
  request.headers["Content-MD5"] = encodeBase64(md5);
  if (!storageClass.empty() && storageClass != kStandard) request.headers["x-amz-storage-class"] = storageClass;
  if (lockUntil) {
    request.headers["x-amz-object-lock-mode"] = "COMPLIANCE";
    request.headers["x-amz-object-lock-retain-until-date"] = lockDate(*lockUntil);
  }
  const CloudReply reply = TRY(send(request, opDelegate, dtd));
  const std::string own = "md5:" + hexStringWithData(md5), versionId = reply.header("x-amz-version-id");
  return Item{.name = lastPathComponent(path),
              .fileSize = contents.size(),
              .fileLastModified = now(),
              .storageClass = storageClass.empty() ? std::string(kStandard) : storageClass,
              .checksum = checksum(reply.header("ETag")) == own ? std::optional(own) : std::nullopt,
              .versionIds = versionId.empty() ? std::nullopt : std::optional(versionId)};
}

Result<> S3Service::deleteObjectAtPath(const std::string& path, const std::string& versionId,
                                       OpDelegate* opDelegate) const {
  TRY(send(request("DELETE", path, versionId.empty() ? Query() : Query{{"versionId", versionId}}), opDelegate));
  return {};
}

Result<> S3Service::lockObjectAtPath(const std::string& path, Date until, OpDelegate* opDelegate) const {
  const CloudRequest retention = request("PUT", path, {{"retention", ""}});
  const auto locked =
      sendDocument(retention,
                   fmt::format("<Retention xmlns=\"http://s3.amazonaws.com/doc/2006-03-01/\"><Mode>COMPLIANCE</Mode>"
                               "<RetainUntilDate>{}</RetainUntilDate></Retention>",
                               lockDate(until)),
                   opDelegate);
  if (locked) return {};
  if (statusOf(locked.error()) != 403) return fail(locked.error());

  // Locks can't be shortened. If the object has one that lasts long enough, that will do.
  const auto present = send(request("GET", path, {{"retention", ""}}), opDelegate);
  if (!present) return fail(locked.error());
  pugi::xml_document document;
  document.load_buffer(present->body.data(), present->body.size());
  const auto end = RFC3339DateParser::parseDateString(document.child("Retention").child_value("RetainUntilDate"));
  if (!end || wholeSecondsSince1970(*end) < wholeSecondsSince1970(until)) return fail(locked.error());
  return {};
}

Result<> S3Service::requestObjectAtPath(const std::string& path, RetrievalTier tier, int days,
                                        OpDelegate* opDelegate) const {
  static constexpr std::string_view kTiers[] = {"Bulk", "Standard", "Expedited"};
  const auto requested =
      sendDocument(request("POST", path, {{"restore", ""}}),
                   fmt::format("<RestoreRequest xmlns=\"http://s3.amazonaws.com/doc/2006-03-01/\"><Days>{}</Days>"
                               "<GlacierJobParameters><Tier>{}</Tier></GlacierJobParameters></RestoreRequest>",
                               days, kTiers[static_cast<int>(tier)]),
                   opDelegate);
  if (requested || statusOf(requested.error()) == 409) return {};
  if (statusOf(requested.error()) == 403 && requested.error().text("AmazonCode") == "InvalidObjectState") return {};
  return fail(requested.error());
}

// --- Buckets ---

Result<std::vector<std::string>> S3Service::bucketNames(OpDelegate* opDelegate) const {
  const CloudReply reply = TRY(send(request("GET", "/"), opDelegate));
  pugi::xml_document document;
  document.load_buffer(reply.body.data(), reply.body.size());
  const pugi::xml_node buckets = document.child("ListAllMyBucketsResult").child("Buckets");
  if (!buckets) return fail(errorDomain, -1, "the list of buckets can't be read");
  std::vector<std::string> names;
  for (const pugi::xml_node& bucket : buckets.children("Bucket")) names.emplace_back(bucket.child_value("Name"));
  return names;
}

Result<std::string> S3Service::regionOfBucket(const std::string& bucket, OpDelegate* opDelegate) const {
  const CloudReply reply = TRY(send(request("GET", "/" + bucket, {{"location", ""}}), opDelegate));
  pugi::xml_document document;
  document.load_buffer(reply.body.data(), reply.body.size());
  const std::string region = document.child_value("LocationConstraint");
  return region.empty() ? std::string(kDefaultRegion) : region == "EU" ? "eu-west-1" : region;
}

Result<> S3Service::createBucket(const std::string& bucket, OpDelegate* opDelegate) const {
  TRY(sendDocument(request("PUT", "/" + bucket),
                   regionName_ == kDefaultRegion
                       ? ""
                       : fmt::format("<CreateBucketConfiguration xmlns=\"http://s3.amazonaws.com/doc/2006-03-01/\">"
                                     "<LocationConstraint>{}</LocationConstraint></CreateBucketConfiguration>",
                                     regionName_),
                   opDelegate));
  return {};
}

Result<bool> S3Service::isVersioningEnabledForBucket(const std::string& bucket, OpDelegate* opDelegate) const {
  const CloudReply reply = TRY(send(request("GET", "/" + bucket, {{"versioning", ""}}), opDelegate));
  return textOf(reply.body).contains("<Status>Enabled</Status>");
}

Result<bool> S3Service::isObjectLockEnabledForBucket(const std::string& bucket, OpDelegate* opDelegate) const {
  const auto reply = send(request("GET", "/" + bucket, {{"object-lock", ""}}), opDelegate);
  if (!reply && reply.error().isNotFound()) return false;
  return textOf(TRY(reply).body).contains("<ObjectLockEnabled>Enabled<");
}

Result<LifecycleConfiguration> S3Service::lifecycleOfBucket(const std::string& bucket, OpDelegate* opDelegate) const {
  const auto reply = send(request("GET", "/" + bucket, {{"lifecycle", ""}}), opDelegate);
  if (!reply && reply.error().text("AmazonCode") == "NoSuchLifecycleConfiguration") return LifecycleConfiguration();
  TRY(reply);
  return LifecycleConfiguration{std::string(textOf(reply->body)), reply->header(kMinimumObjectSize)};
}

Result<> S3Service::setLifecycle(const LifecycleConfiguration& configuration, const std::string& bucket,
                                 OpDelegate* opDelegate) const {
  CloudRequest request =
      this->request(configuration.document.empty() ? "DELETE" : "PUT", "/" + bucket, {{"lifecycle", ""}});
  if (!configuration.minimumObjectSize.empty()) request.headers[kMinimumObjectSize] = configuration.minimumObjectSize;
  TRY(sendDocument(std::move(request), configuration.document, opDelegate));
  return {};
}

}  // namespace kiv
