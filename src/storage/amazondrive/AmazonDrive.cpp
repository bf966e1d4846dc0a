/*
 * Reaches an Amazon Drive account over HTTP, with folders and files addressed by node id. Opening
 * first settles which two servers and which root folder belong to the account, from a saved file
 * or by asking, and the later calls build their URLs from that. Requests run through one
 * CloudClient, whose rules turn failed replies into errors and decide which of these are repeated.
 * The methods then read meaning into the errors that remain: a name conflict becomes an overwrite
 * or an existing folder, and a listing that changed underway is started again.
 */
#include "storage/amazondrive/AmazonDrive.h"

#include <random>

#include "core/base/DateFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Digest.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"
#include "storage/cloud/FreeSpaceQuestion.h"

namespace kiv {
namespace {

// errorOf compares the request's URL with this one to tell a failed login from other failures, so
// token requests must use exactly this text.
constexpr std::string_view kTokens = "https://api.amazon.com/auth/o2/token";
constexpr std::string_view kProfile = "https://api.amazon.com/user/profile";
constexpr std::string_view kEndpoint = "https://drive.amazonaws.com/drive/v1/account/endpoint";
// Shared by an expired page token and a listing whose total is wrong. Both mean that the pages
// fetched so far are worthless, and children() restarts on this code alone.
constexpr int64_t kListingExpired = -38;
// Ten restarts after the first try make at most eleven listings.
constexpr int kMostRestarts = 10;
constexpr const char* kIsOverwrite = "isOverwrite";  // a conflict is repeated only while replacing a file

constexpr auto escaped = stringByEscapingURLCharacters;

// The default code -1 serves replies that arrived properly but lack a value needed here.
std::unexpected<Error> failure(std::string text, int64_t code = -1) {
  return fail(AmazonDrive::kErrorDomain, code, std::move(text));
}

// Login replies name their problem in "error", not in "message" as the drive's replies do. A body
// that is not JSON counts as an empty object, so it ends in the error with the plain HTTP status.
Error tokenError(const CloudReply& reply) {
  const auto parsed = reply.isJSON() ? reply.json() : Json::object();
  if (parsed && json::text(*parsed, "error") == "invalid_grant")
    return Error(
        AmazonDrive::kErrorDomain, code::kLoginRevoked,
        "Kiv Access to this Amazon Drive account was revoked. Please renew the login of the storage location.");
  return Error(AmazonDrive::kErrorDomain, reply.status,
               fmt::format("Amazon Cloud Drive refresh_token HTTP error {}", reply.status));
}

// The error code of a reply with status 400, whose message may itself be the reply of a server behind the service.
int64_t codeOfBadRequest(const std::string& message) {
  // These two texts get codes of their own because the status 400 alone would not cause a new try:
  // the first restarts the listing, the second becomes 500, which kRules repeats.
  if (message == "Next token is expired") return kListingExpired;
  if (message == "Cannot read from request.") return 500;
  // A message such as {"statusCode": "404"} is JSON inside JSON and means that the node is gone.
  // Ordinary text does not parse and stays 400.
  const auto inner = json::parse(message);
  return inner && json::text(*inner, "statusCode") == "404" ? code::kNotFound : 400;
}

// Turns a reply into the error that kRules and the methods below judge; a successful reply gives
// none. Besides the code, the error carries whether a file was being overwritten and, if the
// service tells, its own "code" and "nodeId", which createFile and createFolder need to settle
// name conflicts.
std::optional<Error> errorOf(const CloudRequest& request, const CloudReply& reply) {
  if (reply.isSuccess()) return {};
  // Must come before the general parsing, which would not look at the "error" field and so would
  // miss a revoked login.
  if (request.url == kTokens) return tokenError(reply);
  const bool isReadable = reply.isJSON() || reply.header("Content-Type") == "application/vnd.error+json";
  const auto parsed = isReadable ? reply.json() : fail("JSONErrorDomain", -1, "not JSON");
  // PUT is used for replacing contents and for moving to the trash. Only the first may be repeated
  // after a 409, since for the trash a 409 means that the work is done.
  const bool isOverwrite = request.method == "PUT" && !request.url.contains("trash/");
  // With no readable body, the HTTP status is all there is to report. It is logged only if the
  // reply claimed to be JSON, as other bodies are not expected to parse.
  if (!parsed) {
    if (isReadable) LOG_ERROR("failed to parse Amazon Cloud Drive response json: {}", parsed.error());
    return Error(AmazonDrive::kErrorDomain, reply.status,
                 fmt::format("{}: HTTP error {}", request.forLog(), reply.status))
        .with(kIsOverwrite, int64_t{isOverwrite});
  }
  const std::string message = json::text(*parsed, "message").value_or(fmt::format("HTTP error {}", reply.status));
  int64_t code = reply.status;
  // Comes before the two translations below, and its results pass through them unchanged. For a
  // missing node the service's message is then replaced by one that names the request.
  if (code == 400) code = codeOfBadRequest(message);
  if (code == 403) code = code::kRefused;
  if (code == 404) code = code::kNotFound;
  Error error(AmazonDrive::kErrorDomain, code, code == code::kNotFound ? request.forLog() + " not found" : message);
  error = error.with(kIsOverwrite, int64_t{isOverwrite});
  if (const auto kind = json::text(*parsed, "code")) error = error.with("code", *kind);
  // For a name conflict this is the id of the node that already has the name.
  if (const Json* const info = json::object(*parsed, "info"))
    if (const auto nodeId = json::text(*info, "nodeId")) error = error.with("nodeId", *nodeId);
  return error;
}

// The upper bound doubles with each attempt: attempt 3 draws from 0 to 15 seconds, and from
// attempt 7 on the bound stays at 255. Draws of 0 and 1 are raised to 2, so no pause is shorter
// than that. The random part keeps clients that failed together from returning together; the
// generator is per thread, so it needs no lock.
CloudRules::Seconds randomPause(const Error&, int attempt) {
  thread_local std::minstd_rand random{std::random_device()()};
  const int most = (1 << std::min(attempt + 1, 8)) - 1;
  return CloudRules::Seconds(std::max(2, std::uniform_int_distribution(0, most)(random)));
}

// The lambdas capture nothing, so the rules can be a constant that both clients in clientFor
// share.
constexpr CloudRules kRules{
    .errorDomain = AmazonDrive::kErrorDomain,
    .errorOf = errorOf,
    .isTokenRefused =
        [](const Error& error) {
          // An expired token is reported in two ways, as 401 or as 400 with a certain text. The
          // text is searched in the description, so errorOf must keep the service's message for
          // status 400.
          return error.domain() == AmazonDrive::kErrorDomain &&
                 (error.code() == 401 || (error.code() == 400 && error.description().contains("Token has expired")));
        },
    .isRepeatedUnasked =
        [](const Error& error, int) {
          // These are repeated even when the caller passes no delegate. 500 includes the status
          // 400 that codeOfBadRequest translated.
          return error.domain() == AmazonDrive::kErrorDomain && (error.code() == 429 || error.code() == 500);
        },
    .isTransient =
        [](const Error& error) {
          // A 409 from creating a file or folder is not transient: it has to reach the caller at
          // once, which then uses the node that exists. While overwriting, the same status only
          // means that the node is busy.
          return (error.code() == 409 && error.integer(kIsOverwrite) == 1) || error.isTransientError();
        },
    .attempts = 21,
    .pause = randomPause,
};

// Makes a client that gets its access tokens with the refresh token. The grant holds a second
// client, made without a grant, because the request for a token cannot itself wait for one. It
// also keeps a reference to the services, which must therefore outlive the client.
CloudClient clientFor(CloudServices& services, const StorageLocationOptions& options, const std::string& refreshToken) {
  const auto grant = [&services, client = CloudClient(kRules, services, options, {}),
                      refreshToken](OpDelegate* opDelegate) -> Result<AccessToken> {
    const auto registered = TRY(services.settings.client("amazonDrive"));
    const std::string body = wwwFormURLEncodedString({{"client_id", registered.id},
                                                      {"client_secret", registered.secret},
                                                      {"grant_type", "refresh_token"},
                                                      {"refresh_token", refreshToken}});
    const Json reply = TRY(TRY(client.perform(CloudRequest::forToken(kTokens, body), nullptr, opDelegate)).json());
    const auto token = json::text(reply, "access_token");
    if (!token) return failure("Amazon's reply contains no access token");
    AccessToken granted{.text = *token};
    // The reply gives a duration, so it is added to the present time: 3600 means one hour from
    // now. Without the field no expiration date is set.
    if (const auto seconds = json::integer(reply, "expires_in"))
      granted.expirationDate = dateFromSeconds(secondsSince1970(now()) + static_cast<double>(*seconds));
    return granted;
  };
  return CloudClient::withTokens(kRules, services, options, refreshToken, grant);
}

Result<Json> get(const CloudClient& client, const std::string& url, OpDelegate* opDelegate) {
  return TRY(client.perform({.method = "GET", .url = url}, nullptr, opDelegate)).json();
}

// Takes two requests, the second at the metadata server that the first one named. The path is
// appended directly, so the URL has to end with a slash. An empty list of root nodes is an error,
// since nothing can be addressed without the root's id.
Result<AmazonDrive::Endpoint> findEndpoint(const CloudClient& client, OpDelegate* opDelegate) {
  const Json reply = TRY(get(client, std::string(kEndpoint), opDelegate));
  const auto contentURL = json::text(reply, "contentUrl"), metadataURL = json::text(reply, "metadataUrl");
  if (!contentURL) return failure("missing contentURL");
  if (!metadataURL) return failure("missing metadataURL");
  const Json nodes = TRY(get(client, *metadataURL + "nodes/?filters=isRoot:true", opDelegate));
  const Json* const found = json::array(nodes, "data");
  const auto rootId = found && !found->empty() ? json::text(found->front(), "id") : std::nullopt;
  if (!rootId) return failure("root folder not found", code::kNotFound);
  return AmazonDrive::Endpoint{*metadataURL, *contentURL, *rootId};
}

// Gives nothing if the file is missing, is not JSON or lacks one of the three values, and open()
// then asks the service again. The keys must match those that open() writes.
std::optional<AmazonDrive::Endpoint> readEndpoint(const std::string& path) {
  const auto bytes = contentsOfFile(path);
  const auto parsed = bytes ? json::parse(*bytes) : Json();
  if (!parsed) return {};
  const auto text = [&](const char* key) { return json::text(*parsed, key).value_or(""); };
  AmazonDrive::Endpoint endpoint{text("metadataURL"), text("contentURL"), text("rootFolderId")};
  if (endpoint.metadataURL.empty() || endpoint.contentURL.empty() || endpoint.rootFolderId.empty()) return {};
  return endpoint;
}

// Escapes a name for an expression that filters a listing.
std::string filterText(std::string_view name) {
  std::string result;
  for (const char c : name) {
    if (std::string_view(" +-&|!(){}[]^'\"~*?:\\").contains(c)) result += '\\';
    result += c;
  }
  return result;
}

std::string quotedFileName(std::string_view name) {
  // A quote would end the file name early and a line break would end the header, so these become
  // %22, %0D and %0A.
  std::string result;
  for (const char c : name) {
    if (c == '"' || c == '\r' || c == '\n')
      result += fmt::format("%{:02X}", c);
    else
      result += c;
  }
  return result;
}

// Converts a node of the service. Folders return early, without date, size or checksum. The
// checksum gets the prefix "md5:", which createFile expects when it compares.
Item itemOf(const Json& node) {
  Item item{.name = json::text(node, "name").value_or(""),
            .itemId = json::text(node, "id").value_or(""),
            .isDirectory = json::text(node, "kind") == "FOLDER"};
  if (item.isDirectory) return item;
  if (const auto date = json::text(node, "modifiedDate"))
    item.fileLastModified = RFC3339DateParser::parseDateString(*date);
  if (const Json* const properties = json::object(node, "contentProperties")) {
    item.fileSize = json::unsignedInteger(*properties, "size").value_or(0);
    if (const auto md5 = json::text(*properties, "md5")) item.checksum = "md5:" + *md5;
  }
  return item;
}

}  // namespace

Result<std::unique_ptr<AmazonDrive>> AmazonDrive::open(CloudServices& services, const StorageLocationOptions& options,
                                                       const std::string& refreshToken,
                                                       std::optional<int64_t> storageLocationDbId,
                                                       OpDelegate* opDelegate) {
  CloudClient client = clientFor(services, options, refreshToken);
  // The 0 for a missing id only completes the text: without an id the file is neither read nor
  // written.
  const std::string path =
      fmt::format("{}/cache.noindex/storageLocations/{}/amazonDriveEndpoint.json",
                  KivAgentConstants::shared().applicationSupportDir, storageLocationDbId.value_or(0));
  auto endpoint = storageLocationDbId ? readEndpoint(path) : std::nullopt;
  if (!endpoint) {
    endpoint = TRY(findEndpoint(client, opDelegate));
    const std::string text = json::writeIndented({{"metadataURL", endpoint->metadataURL},
                                                  {"contentURL", endpoint->contentURL},
                                                  {"rootFolderId", endpoint->rootFolderId}});
    // The mode 0600 keeps the file to its owner. Writing atomically means that a reader never
    // meets half a file.
    const auto save = [&]() -> Result<> {
      TRY(ensureParentPathExists(path));
      return writeAtomically(path, bytesOf(text), 0600);
    };
    // A failure to save is only logged, since the endpoint in memory is good for this session and
    // the next opening can ask again.
    if (storageLocationDbId)
      if (const auto saved = save(); !saved)
        LOG_ERROR("failed to save Amazon Drive endpoint data to file: {}", saved.error());
  }
  // The constructor is private, which rules out std::make_unique.
  return std::unique_ptr<AmazonDrive>(new AmazonDrive(services, std::move(client), *std::move(endpoint)));
}

Result<std::optional<std::string>> AmazonDrive::accountEmailAddress(CloudServices& services,
                                                                    const StorageLocationOptions& options,
                                                                    const std::string& refreshToken) {
  // Needs no endpoint, as the profile has a fixed address. A profile without an address for mail
  // is a success with an empty optional, not an error.
  return json::text(TRY(get(clientFor(services, options, refreshToken), std::string(kProfile), nullptr)), "email");
}

const IdDriveService::Traits& AmazonDrive::traits() const {
  static constexpr Traits kTraits{.name = "Amazon Drive",
                                  .errorDomain = kErrorDomain,
                                  .itemFSErrorDomain = "AmazonDriveItemFSErrorDomain",
                                  .fillsShortBuffers = true,
                                  .hasTokenTest = false};
  return kTraits;
}

// The root's id came with the endpoint, so it takes no request.
std::optional<std::string> AmazonDrive::fixedId(const std::string& path) const {
  return path == "/" ? std::optional(endpoint_.rootFolderId) : std::nullopt;
}

// --- Listing ---

Result<ItemsByName> AmazonDrive::childrenOnce(const Folder& folder, const std::string& name,
                                              OpDelegate* opDelegate) const {
  // Fetches one page after another until a page has no nextToken, then compares the number of
  // nodes with the total on that last page. 250 children arrive as 100, 100 and 50 and need a
  // count of 250. An incomplete listing is never returned, because missing files would look
  // deleted.
  ItemsByName items;
  uint64_t received = 0;
  for (std::string token;;) {
    std::string url = fmt::format("{}nodes/{}/children?", endpoint_.metadataURL, escaped(folder.id));
    if (!token.empty()) url += fmt::format("startToken={}&", escaped(token));
    url += "limit=100";
    if (!name.empty()) url += "&filters=name:" + escaped(filterText(name));
    const Json page = TRY(get(client_, url, opDelegate));
    if (const Json* const nodes = json::array(page, "data")) {
      // Counts nodes and not entries of the map, so two nodes with the same name do not upset the
      // comparison with the total.
      received += nodes->size();
      for (const Json& node : *nodes) {
        Item item = itemOf(node);
        if (items.contains(item.name)) LOG_WARN("duplicate item named {}", item.name);
        addListedItem(items, std::move(item), folder.path);
      }
    }
    token = json::text(page, "nextToken").value_or("");
    if (!token.empty()) continue;
    // A missing count is taken as 0, which only an empty folder can match.
    const uint64_t expected = json::unsignedInteger(page, "count").value_or(0);
    if (received == expected) return items;
    return failure(fmt::format("actual total {} is not equal to expected total {}", received, expected),
                   kListingExpired);
  }
}

Result<ItemsByName> AmazonDrive::children(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const {
  // Each restart begins at the first page with an empty map. Other errors are returned as they
  // are, as is the last one after ten restarts; an error from the pause also ends the loop.
  for (int restarts = 0;; ++restarts) {
    auto items = childrenOnce(folder, name, opDelegate);
    if (items || items.error().code() != kListingExpired || restarts == kMostRestarts) return items;
    TRY(pause(services_.clock, CloudClock::Seconds(5), opDelegate));
    LOG_WARN("restarting listing of folder due to transient error: {}", items.error());
  }
}

Result<IdDriveService::Listing> AmazonDrive::itemsInFolder(const Folder& folder, OpDelegate* opDelegate) const {
  return Listing{.items = TRY(children(folder, "", opDelegate))};
}

Result<Item> AmazonDrive::itemInFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const {
  // The filter only narrows what is sent. The exact lookup in the map decides, so a listed node
  // with another name does not count as found.
  const auto items = TRY(children(folder, name, opDelegate));
  const auto found = items.find(name);
  if (found == items.end()) return failure(fmt::format("{}/{} not found", folder.path, name), code::kNotFound);
  return found->second;
}

// --- Files and folders ---

Result<CloudReply> AmazonDrive::download(CloudRequest request, const std::string& itemId, const std::string&,
                                         DataTransferDelegate* dtd, OpDelegate* opDelegate) const {
  // The caller's request may already carry more, such as headers; only the method, the address and
  // the download flag are set here.
  request.method = "GET";
  request.isDownload = true;
  request.url = fmt::format("{}nodes/{}/content", endpoint_.contentURL, escaped(itemId));
  return client_.perform(request, dtd, opDelegate);
}

// Creates a node, or replaces the contents of one if existingId is given or the name turns out to
// be taken. Either way the answer is checked against what was sent before an item is returned.
Result<Item> AmazonDrive::createFile(ByteView contents, const Folder& folder, const std::string& name,
                                     const std::string& existingId, DataTransferDelegate* dtd,
                                     OpDelegate* opDelegate) const {
  const std::string boundary = stringWithRandomUUID();
  // The metadata part goes only with a new file. A node that is overwritten already has its name
  // and parents, so its body starts with the content part. All parts must use the boundary that
  // the Content-Type header announces.
  const std::string metadata =
      fmt::format("--{}\r\nContent-Disposition: form-data; name=\"metadata\"\r\n\r\n{}\r\n", boundary,
                  json::write({{"name", name}, {"kind", "FILE"}, {"parents", Json::array({folder.id})}}));
  const std::string head = fmt::format("--{}\r\nContent-Disposition: form-data; name=\"content\"; filename=\"{}\"\r\n"
                                       "Content-Type: application/octet-stream\r\n\r\n",
                                       boundary, quotedFileName(name));
  const std::string tail = fmt::format("\r\n--{}--\r\n", boundary);
  CloudRequest request{.headers = {{"Content-Type", "multipart/form-data; boundary=" + boundary}}};
  const auto overwrite = [&](const std::string& nodeId) {
    LOG_DETAIL("overwriting Amazon Cloud Drive node {} name {} ({} bytes)", nodeId, name, contents.size());
    request.method = "PUT";
    request.url = fmt::format("{}nodes/{}/content", endpoint_.contentURL, escaped(nodeId));
    request.body = HTTPBody(bytesOf(head), contents, bytesOf(tail));
    return client_.perform(request, dtd, opDelegate);
  };

  Result<CloudReply> reply;
  bool isNew = existingId.empty();
  if (isNew) {
    const std::string both = metadata + head;
    request.method = "POST";
    request.url = endpoint_.contentURL + "nodes?suppress=deduplication";
    request.body = HTTPBody(bytesOf(both), contents, bytesOf(tail));
    reply = client_.perform(request, dtd, opDelegate);
    // The name may be taken without the caller knowing, for example by another client. The error's
    // nodeId then leads to the node to overwrite, and without it the upload fails.
    if (!reply && reply.error().code() == 409 &&
        (reply.error().text("code") == "NAME_ALREADY_EXISTS" ||
         reply.error().description() == "The node has been concurrently modified")) {
      const auto nodeId = reply.error().text("nodeId");
      if (!nodeId) return failure(fmt::format("missing nodeId; can't overwrite {} in {}", name, folder.id));
      // From here on the node counts as someone's existing file, which turns off the check of its
      // parent and, more important, the removal after a bad checksum.
      isNew = false;
      reply = overwrite(*nodeId);
    }
  } else {
    reply = overwrite(existingId);
  }
  const Json node = TRY(TRY(reply).json());
  const Json* const parents = json::array(node, "parents");
  if (isNew && (!parents || parents->empty() || parents->back() != folder.id))
    return failure(fmt::format("parent id of newly-created item {} doesn't match expected parent id {}!",
                               parents ? json::write(*parents) : "", folder.id));
  Item item = itemOf(node);
  if (item.itemId.empty()) return failure("Missing item ID for just-created file " + name);
  // Compared only if the service reports an MD5. After a mismatch a new node is moved to the
  // trash, so that no damaged file stays under the name, while an overwritten one is left in
  // place. If the removal fails too, that is only logged and the caller still gets the checksum
  // error.
  if (item.checksum && *item.checksum != "md5:" + hexStringWithData(Digest::of(Digest::Kind::md5, {contents}))) {
    LOG_ERROR("incorrect received MD5 for just-uploaded file {}", name);
    if (isNew)
      if (const auto removed = remove({item.itemId, false}, name, opDelegate); !removed)
        LOG_ERROR("failed to remove just-uploaded file with incorrect MD5 {}: {}", name, removed.error());
    return failure("invalid received MD5 for just-uploaded file " + name, 500);
  }
  // The item describes what was written, with the requested name, the sent size and the local time
  // instead of the service's values.
  item.name = name;
  item.fileSize = contents.size();
  item.fileLastModified = now();
  return item;
}

Result<Item> AmazonDrive::createFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const {
  const std::string body = json::write({{"name", name}, {"kind", "FOLDER"}, {"parents", Json::array({folder.id})}});
  const CloudRequest request{.method = "POST",
                             .url = endpoint_.metadataURL + "nodes",
                             .headers = {{"Content-Type", "application/json"}},
                             .body = bytesOf(body)};
  const auto reply = client_.perform(request, nullptr, opDelegate);
  Item made{.name = name, .isDirectory = true, .createdDate = now()};
  // A folder that already exists is as good as a new one, so its id is taken from the error and
  // the call succeeds. This lets two clients create the same folder at once.
  if (!reply && reply.error().code() == 409 && reply.error().text("code") == "NAME_ALREADY_EXISTS")
    made.itemId = reply.error().text("nodeId").value_or("");
  else
    made.itemId = json::text(TRY(TRY(reply).json()), "id").value_or("");
  return made;
}

// Moves the node to the trash. A 409 counts as success, so removing something twice does no harm;
// other errors are passed on.
Result<> AmazonDrive::remove(const ItemIdCache::ItemId& item, const std::string& path, OpDelegate* opDelegate) const {
  const CloudRequest request{.method = "PUT",
                             .url = fmt::format("{}trash/{}", endpoint_.metadataURL, escaped(item.itemId))};
  const auto trashed = client_.perform(request, nullptr, opDelegate);
  if (!trashed && trashed.error().isErrorWithDomain(kErrorDomain, 409))
    LOG_DEBUG("{} was already trashed", path);
  else
    TRY(trashed);
  return {};
}

// The quota belongs to the whole account, so the path is ignored. A reply without the value is an
// error and not 0, which would look like a full account.
Result<uint64_t> AmazonDrive::freeBytes(const std::string&) const {
  FreeSpaceQuestion question;
  const Json quota = TRY(get(client_, endpoint_.metadataURL + "account/quota", &question));
  const auto available = json::unsignedInteger(quota, "available");
  if (!available) return failure("missing 'available' value in Amazon Drive response");
  return *available;
}

}  // namespace kiv
