#include "storage/googledrive/GoogleDrive.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <map>

#include "core/base/DateFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Digest.h"
#include "core/crypto/Encoding.h"
#include "storage/cloud/FreeSpaceQuestion.h"
#include "storage/cloud/GoogleTokens.h"
#include "storage/cloud/MultipartRelated.h"

namespace kiv {
namespace {

constexpr std::string_view kAPI = "https://www.googleapis.com";
constexpr std::string_view kFolder = "application/vnd.google-apps.folder", kFile = "binary/octet-stream";
constexpr uint64_t kPiece = 8 << 20;
constexpr const char* kReason = "reason";  // in the service's errors and in ours

constexpr auto escaped = stringByEscapingURLCharacters;

std::optional<Error> errorOf(const CloudRequest& request, const CloudReply& reply) {
  if (reply.isSuccess() || (reply.status == 308 && request.headers.contains("Content-Range"))) return {};
  const std::string action = request.forLog();
  const auto parsed = reply.isJSON() ? reply.json() : fail("JSONErrorDomain", -1, "not JSON");
  if (!parsed) {
    if (reply.isJSON()) LOG_ERROR("failed to parse google drive response json: {}", parsed.error());
    return Error(GoogleDrive::kErrorDomain, reply.status, fmt::format("{}: HTTP error {}", action, reply.status));
  }
  const Json* const error = json::object(*parsed, "error");
  const std::string text = error ? json::text(*error, "message").value_or("") : std::string(textOf(reply.body));
  int64_t code = error ? json::integer(*error, "code").value_or(reply.status) : reply.status;
  if (reply.status == 403) code = code::kRefused;
  if (reply.status == 404) code = code::kNotFound;
  const Json* const details = error ? json::array(*error, "errors") : nullptr;
  const std::string reason =
      details && !details->empty() ? json::text(details->front(), kReason).value_or("") : std::string();
  return Error(GoogleDrive::kErrorDomain, code,
               reason == "storageQuotaExceeded"
                   ? "This Google Drive account is full. Please make room in it, or keep fewer backups."
                   : fmt::format("{}: {}", action, text))
      .with(kReason, reason);
}

bool isRateLimit(const Error& error) {
  const auto reason = error.text(kReason);
  return error.code() == 429 || reason == "rateLimitExceeded" || reason == "userRateLimitExceeded";
}

// Exceeded rate limits have the same status, 403, but are no refusals.
bool isForbidden(const Error& error) {
  return error.isErrorWithDomain(GoogleDrive::kErrorDomain, code::kRefused) && !isRateLimit(error);
}

constexpr CloudRules kRules{
    .errorDomain = GoogleDrive::kErrorDomain,
    .errorOf = errorOf,
    .isTokenRefused = [](const Error& error) { return error.isErrorWithDomain(GoogleDrive::kErrorDomain, 401); },
    .isRepeatedUnasked =
        [](const Error& error, int) {
          return error.domain() == GoogleDrive::kErrorDomain && (error.code() == 500 || isRateLimit(error));
        },
    .timeLimit = CloudRules::Seconds(600),
};

std::unexpected<Error> failure(std::string text) {
  return fail(GoogleDrive::kErrorDomain, -1, std::move(text));
}

std::string queryText(std::string_view text) {  // in a query expression
  std::string result = "'";
  for (const char c : text) {
    if (c == '\'' || c == '\\') result += '\\';
    result += c;
  }
  return result + "'";
}

std::optional<Date> dateOf(const Json& file, const char* key) {
  const std::string text = json::text(file, key).value_or("");
  const auto date = RFC3339DateParser::parseDateString(text);
  if (!date) LOG_WARN("failed to parse {} '{}' of Google Drive item", key, text);
  return date;
}

Item itemOf(const Json& file) {
  Item item{.name = json::text(file, "name").value_or(""),
            .itemId = json::text(file, "id").value_or(""),
            .isDirectory = json::text(file, "mimeType") == kFolder,
            .fileSize = googleNumber(file, "size").value_or(0),
            .fileLastModified = dateOf(file, "modifiedTime"),
            .createdDate = dateOf(file, "createdTime")};
  if (const auto md5 = json::text(file, "md5Checksum"); md5 && !item.isDirectory) item.checksum = "md5:" + *md5;
  return item;
}

std::string driveOf(const std::string& path) {
  return path.substr(1, path.find('/', 1) - 1);
}

// Whether listings may not yet show what somebody else has done with the item.
bool isNew(const Item& item) {
  const Date made = item.createdDate.value_or(Date());
  return std::max(made, item.fileLastModified.value_or(made)) > now() - ItemIdCache::kMostLateness;
}

// The item that stays of several with one name. An old file that was replaced under a new id must not come back.
const Item& survivor(const std::vector<Item>& twins) {
  const Item& oldest = *std::ranges::min_element(twins, {}, &Item::createdDate);
  if (oldest.isDirectory) return oldest;
  const auto rank = [](const Item& item) { return std::pair(!item.isDirectory, item.fileLastModified); };
  const Item& newest = *std::ranges::max_element(twins, {}, rank);
  const auto isOther = [&](const Item& item) {
    return &item != &newest && (item.isDirectory || !item.checksum || item.checksum != newest.checksum);
  };
  return *std::ranges::min_element(twins, {},
                                   [&](const Item& item) { return std::pair(isOther(item), item.createdDate); });
}

}  // namespace

GoogleDrive::GoogleDrive(CloudServices& services, const StorageLocationOptions& options, const Account& account,
                         std::string rootPath)
    : client_(CloudClient::withTokens(
          kRules, services, options, account.refreshToken,
          googleGrant(services, options,
                      {.refreshToken = account.refreshToken,
                       .client = account.oauthClientName == "WebJuly2024" ? "googleDriveWebJuly2024" : "googleDrive",
                       .errorDomain = kErrorDomain,
                       .name = "Google Drive",
                       .revoked = fmt::format("Kiv access to {} was revoked. Please renew the login of the storage "
                                              "location.",
                                              account.emailAddress.empty()
                                                  ? "this Google Drive account"
                                                  : fmt::format("Google Drive account '{}'", account.emailAddress))}))),
      rootPath_(stringByDeletingTrailingSlash(rootPath)) {}

const IdDriveService::Traits& GoogleDrive::traits() const {
  static constexpr Traits kTraits{
      .name = "Google Drive", .errorDomain = kErrorDomain, .itemFSErrorDomain = "GoogleDriveItemFSErrorDomain"};
  return kTraits;
}

std::optional<std::string> GoogleDrive::fixedId(const std::string& path) const {
  if (path == "/") return std::string(kDrives);
  if (path == "/me") return "root";
  if (path.find('/', 1) == path.npos) return path.substr(1);  // a shared drive
  return {};
}

Result<CloudReply> GoogleDrive::call(std::string method, const std::string& function, const std::string& path,
                                     OpDelegate* opDelegate, const Json& body) const {
  const std::string text = body.is_null() ? "" : json::write(body);
  CloudRequest request{.method = std::move(method),
                       .url = fmt::format("{}/drive/v3/{}", kAPI, function),
                       .body = bytesOf(text),
                       .name = path};
  if (!text.empty()) request.headers["Content-Type"] = "application/json; charset=UTF-8";
  return client_.perform(request, nullptr, opDelegate);
}

// --- Listing ---

Result<Json> GoogleDrive::sharedDrives(OpDelegate* opDelegate) const {
  Json drives = Json::array();
  for (std::string query;;) {
    const Json page = TRY(TRY(call("GET", "drives" + query, "drives", opDelegate)).json());
    const Json* const found = json::array(page, "drives");
    if (!found) return failure("missing 'drives' value in Google Drive response");
    drives.insert(drives.end(), found->begin(), found->end());
    const auto next = json::text(page, "nextPageToken");
    if (!next) return drives;
    query = "?pageToken=" + escaped(*next);
  }
}

Result<std::vector<Item>> GoogleDrive::children(const Folder& folder, const std::string& name,
                                                OpDelegate* opDelegate) const {
  std::string query = "files?pageSize=1000";
  const std::string drive = driveOf(folder.path);
  if (drive != "me")
    query += "&supportsAllDrives=true&corpora=drive&includeItemsFromAllDrives=true&driveId=" + escaped(drive);
  if (isAtOrBelow(folder.path, "/me/appDataFolder")) query += "&spaces=appDataFolder";
  std::string expression = fmt::format("trashed = false and {} in parents", queryText(folder.id));
  if (!name.empty()) expression += " and name = " + queryText(name);
  query += "&q=" + escaped(expression);
  const std::string fields = "&fields=" + escaped("nextPageToken,files/id,files/name,files/mimeType,files/size,"
                                                  "files/modifiedTime,files/createdTime,files/md5Checksum");

  std::vector<Item> items;
  for (std::string token;;) {
    const Json page = TRY(TRY(call("GET", query + token + fields, folder.path, opDelegate)).json());
    if (const Json* const files = json::array(page, "files"))
      for (const Json& file : *files)
        if (Item item = itemOf(file); name.empty() || item.name == name)  // the service ignores case
          items.push_back(std::move(item));
    const auto next = json::text(page, "nextPageToken");
    if (!next) break;
    LOG_DEBUG("{}: {} items so far", folder.path, items.size());
    token = "&pageToken=" + escaped(*next);
  }
  if (folder.path == "/me" && (name.empty() || name == "appDataFolder"))
    items.push_back({.name = "appDataFolder", .itemId = "appDataFolder", .isDirectory = true});
  LOG_DEBUG("{}: {} items total", folder.path, items.size());
  return items;
}

Result<IdDriveService::Listing> GoogleDrive::itemsInFolder(const Folder& folder, OpDelegate* opDelegate) const {
  if (folder.id != kDrives) {
    std::map<std::string, std::vector<Item>> byName;
    for (Item& item : TRY(children(folder, "", opDelegate))) byName[item.name].push_back(std::move(item));
    Listing listing;
    for (const auto& [name, twins] : byName) {
      const std::string path = stringByAppendingPathComponent(folder.path, name);
      const bool areOurs = !rootPath_.empty() && isAtOrBelow(path, rootPath_);
      const bool mayMerge = twins.size() > 1 && areOurs;
      addListedItem(listing.items, mayMerge ? TRY(merge(twins, path, listing, opDelegate)) : survivor(twins),
                    folder.path);
    }
    return listing;
  }
  Listing listing{.items = {{"me", {.name = "me", .itemId = "me", .isDirectory = true}}}};
  for (const Json& drive : TRY(sharedDrives(opDelegate))) {
    const std::string id = json::text(drive, "id").value_or("");
    addListedItem(listing.items, {.name = id, .itemId = id, .isDirectory = true}, folder.path);
  }
  return listing;
}

Result<bool> GoogleDrive::hasItem(const std::string& itemId, const std::string& path, OpDelegate* opDelegate) const {
  const auto file =
      call("GET", fmt::format("files/{}?supportsAllDrives=true&fields=trashed", itemId), path, opDelegate);
  if (!file && file.error().isNotFound()) return false;
  return !json::truth(TRY(TRY(file).json()), "trashed").value_or(false);
}

Result<Item> GoogleDrive::itemInFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const {
  if (folder.id == kDrives) {
    const auto drives = TRY(itemsInFolder(folder, opDelegate)).items;
    if (const auto drive = drives.find(name); drive != drives.end()) return drive->second;
    return fail(kErrorDomain, code::kNotFound, fmt::format("/{} not found", name));
  }
  const auto found = TRY(children(folder, name, opDelegate));
  if (found.empty()) return fail(kErrorDomain, code::kNotFound, fmt::format("{}/{} not found", folder.path, name));
  return survivor(found);
}

// --- Items of one name ---

Result<Item> GoogleDrive::merge(const std::vector<Item>& twins, const std::string& path, Listing& listing,
                                OpDelegate* opDelegate) const {
  if (std::ranges::any_of(twins, [](const Item& twin) { return !twin.createdDate; }))
    return failure(fmt::format("missing createdDate for duplicate items named {} in {}", lastPathComponent(path),
                               stringByDeletingLastPathComponent(path)));
  listing.isFinal = false;
  Item kept = survivor(twins);
  for (const Item& twin : twins) {
    if (twin.itemId == kept.itemId) continue;
    size_t moved = 0;
    if (twin.isDirectory && kept.isDirectory) {
      const auto done = moveItems(twin.itemId, kept.itemId, path, opDelegate);
      if (!done && !isForbidden(done.error())) return fail(done.error());
      if (!done) {
        LOG_INFO("can't merge the folders {}: {}", path, done.error());
        if (TRY(children({kept.itemId, path}, "", opDelegate)).empty()) kept = twin;
        continue;
      }
      moved = *done;
    }
    if (moved > 0 || isNew(twin)) continue;
    LOG_INFO("removing duplicate {} {}", twin.isDirectory ? "directory" : "file", path);
    if (const auto removed = moveItemIdToTrash(twin.itemId, path, opDelegate); !removed)
      LOG_INFO("failed to remove duplicate {}: {}", path, removed.error());
  }
  if (kept.isDirectory) listing.merged.push_back(kept.name);
  return kept;
}

Result<size_t> GoogleDrive::moveItems(const std::string& fromId, const std::string& toId, const std::string& path,
                                      OpDelegate* opDelegate) const {
  const auto items = TRY(children({fromId, path}, "", opDelegate));
  for (const Item& item : items)
    TRY(call("PATCH",
             fmt::format("files/{}?removeParents={}&addParents={}&supportsAllDrives=true&uploadType=multipart",
                         item.itemId, escaped(fromId), escaped(toId)),
             path, opDelegate, Json::object()));
  if (items.empty()) return 0;
  LOG_INFO("moved {} item(s) from duplicate folder to original folder {}", items.size(), path);
  // The folder may have more items that aren't listed yet. With this date, it is kept for as long as a new folder.
  TRY(call("PATCH", fmt::format("files/{}?supportsAllDrives=true", fromId), path, opDelegate,
           {{"modifiedTime", textFromDate(now(), "yyyy-MM-ddTHH:mm:ss.SSSZ")}}));
  return items.size();
}

Item GoogleDrive::keepOnlyOne(Item made, const Folder& folder, OpDelegate* opDelegate) const {
  auto twins = children(folder, made.name, opDelegate);
  if (!twins) return made;  // the next listing merges them
  std::erase_if(*twins, [&](const Item& twin) { return twin.isDirectory != made.isDirectory; });
  if (twins->size() < 2) return made;
  const Item kept = survivor(*twins);
  // Surplus files can go, because nobody else has heard of them. In a surplus folder, somebody may have put something
  // already.
  for (const Item& twin : *twins)
    if (!kept.isDirectory && twin.itemId != kept.itemId && twin.checksum == kept.checksum)
      if (const auto removed = moveItemIdToTrash(twin.itemId, folder.path, opDelegate); !removed)
        LOG_INFO("failed to remove duplicate of {} in {}: {}", made.name, folder.path, removed.error());
  return kept;
}

// --- Files and folders ---

Result<CloudReply> GoogleDrive::download(CloudRequest request, const std::string& itemId, const std::string& path,
                                         DataTransferDelegate* dtd, OpDelegate* opDelegate) const {
  request.method = "GET";
  request.isDownload = true;
  request.url = fmt::format("{}/drive/v3/files/{}?supportsAllDrives=true&alt=media", kAPI, itemId);
  request.name = path;
  CloudTransfer transfer(dtd, opDelegate);
  auto reply = client_.perform(request, &transfer, opDelegate);
  // The service sometimes takes encrypted objects for malware. Their owner may download them all the same.
  if (!reply && reply.error().text(kReason) == "cannotDownloadAbusiveFile") {
    request.url += "&acknowledgeAbuse=true";
    reply = client_.perform(request, &transfer, opDelegate);
  }
  return transfer.finish(std::move(reply));
}

Result<Item> GoogleDrive::createFile(ByteView contents, const Folder& folder, const std::string& name,
                                     const std::string& existingId, DataTransferDelegate* dtd,
                                     OpDelegate* opDelegate) const {
  const std::string path = stringByAppendingPathComponent(folder.path, name);
  const bool isLarge = contents.size() >= kPiece;
  LOG_DETAIL("putting file {} ({} bytes)", path, contents.size());
  Json metadata{{"name", name}, {"mimeType", kFile}, {"supportsAllDrives", true}};
  if (existingId.empty()) metadata["parents"] = Json::array({folder.id});
  CloudRequest request{
      .method = existingId.empty() ? "POST" : "PATCH",
      .url = fmt::format("{}/upload/drive/v3/files{}?uploadType={}&supportsAllDrives=true"
                         "&fields=id,md5Checksum,trashed",
                         kAPI, existingId.empty() ? "" : "/" + existingId, isLarge ? "resumable" : "multipart"),
      .name = path};
  Result<CloudReply> reply;
  if (isLarge) {
    const std::string text = json::write(metadata);
    request.headers = {{"Content-Type", "application/json; charset=UTF-8"},
                       {"X-Upload-Content-Type", std::string(kFile)},
                       {"X-Upload-Content-Length", std::to_string(contents.size())}};
    request.body = bytesOf(text);
    reply = uploadInPieces(contents, request, dtd, opDelegate);
  } else {
    const MultipartRelated upload(metadata);
    request.headers["Content-Type"] = upload.contentType();
    request.body = upload.around(contents);
    reply = client_.perform(request, dtd, opDelegate);
  }
  if (!reply && reply.error().isNotFound() && existingId.empty())
    return fail(reply.error().errorWithModifiedDescription(
        fmt::format("Failed to create file {} because parent directory was not found", path)));

  const Json stored = TRY(TRY(reply).json());
  Item item{.name = name,
            .itemId = json::text(stored, "id").value_or(""),
            .fileSize = contents.size(),
            .fileLastModified = now()};
  if (item.itemId.empty()) return failure("missing id in Google Drive response for " + path);
  // In the trash, the file would vanish after a month.
  if (json::truth(stored, "trashed").value_or(false))
    return fail(kErrorDomain, code::kNotFound, path + " is in the trash");
  if (const auto md5 = json::text(stored, "md5Checksum")) {
    if (*md5 != hexStringWithData(Digest::of(Digest::Kind::md5, {contents})))
      return failure("md5 of uploaded file does not match");
    item.checksum = "md5:" + *md5;
  }
  return existingId.empty() && reply->wasRepeated ? keepOnlyOne(std::move(item), folder, opDelegate) : item;
}

Result<CloudReply> GoogleDrive::uploadInPieces(ByteView contents, CloudRequest start, DataTransferDelegate* dtd,
                                               OpDelegate* opDelegate) const {
  const std::string path = start.name;
  const auto session = TRY(client_.perform(start, nullptr, opDelegate)).header("Location");
  if (session.empty())
    return failure(fmt::format("resumable upload session for {} did not return a Location header", path));
  if (!session.starts_with("https://"))
    return failure(fmt::format("invalid resumable session URI '{}' for {}", session, path));

  CloudTransfer transfer(dtd, opDelegate);
  std::optional<CloudCall> call;
  bool isAsking = false;  // the next request asks what has arrived, since a reply was lost
  for (uint64_t offset = 0;;) {
    if (!call) call.emplace(client_, opDelegate);
    const ByteView piece = isAsking ? ByteView() : contents.subspan(offset, std::min(kPiece, contents.size() - offset));
    const std::string range = isAsking ? "*" : fmt::format("{}-{}", offset, offset + piece.size() - 1);
    const CloudRequest request{.method = "PUT",
                               .url = session,
                               .headers = {{"Content-Range", fmt::format("bytes {}/{}", range, contents.size())}},
                               .body = piece,
                               .followRedirects = false,
                               .name = path};
    if (!isAsking) transfer.begin(offset, 0, piece.size());
    auto reply = call->attempt(request, transfer);
    if (!reply) {
      if (auto waited = call->waitAfter(reply.error()); !waited)
        return transfer.finish(Result<CloudReply>(fail(std::move(waited).error())));
      isAsking = true;
      continue;
    }
    if (reply->status != 308) {
      reply->wasRepeated = false;  // an upload session makes only one file
      return transfer.finish(std::move(reply));
    }
    uint64_t next = isAsking ? 0 : offset + piece.size();
    if (const std::string held = reply->header("Range"); !held.empty()) {
      uint64_t last = 0;
      const size_t begin = held.rfind('-') + 1;
      if (std::from_chars(&held[begin], held.data() + held.size(), last).ec == std::errc()) next = last + 1;
    }
    if (!isAsking && next <= offset)
      return transfer.finish(Result<CloudReply>(
          failure(fmt::format("resumable upload made no progress at offset {} for {}", offset, path))));
    if (next >= contents.size())
      return transfer.finish(
          Result<CloudReply>(failure(fmt::format("resumable upload for {} finished without a final response", path))));
    if (next > offset) call.reset();  // the next piece has attempts of its own
    offset = next;
    isAsking = false;
  }
}

Result<Item> GoogleDrive::createFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const {
  const Json body{{"name", name}, {"parents", Json::array({folder.id})}, {"mimeType", kFolder}};
  const std::string path = stringByAppendingPathComponent(folder.path, name);
  const auto reply = call("POST", "files?supportsAllDrives=true", path, opDelegate, body);
  if (!reply) {
    LOG_ERROR("failed to create directory {}: {}", path, reply.error());
    if (!reply.error().isNotFound()) return fail(reply.error());
    return fail(reply.error().errorWithModifiedDescription(
        fmt::format("Failed to create directory {} because parent directory was not found", path)));
  }
  const Json created = TRY(reply->json());
  Item made{.name = name, .itemId = json::text(created, "id").value_or(""), .isDirectory = true, .createdDate = now()};
  return reply->wasRepeated ? keepOnlyOne(std::move(made), folder, opDelegate) : made;
}

Result<> GoogleDrive::remove(const ItemIdCache::ItemId& item, const std::string& path, OpDelegate* opDelegate) const {
  const auto removed = call("DELETE", fmt::format("files/{}?supportsAllDrives=true", item.itemId), path, opDelegate);
  if (removed) return {};
  if (!isForbidden(removed.error())) return fail(removed.error());
  return moveItemIdToTrash(item.itemId, path, opDelegate);  // on a shared drive, only managers may delete
}

Result<> GoogleDrive::moveItemIdToTrash(const std::string& itemId, const std::string& path,
                                        OpDelegate* opDelegate) const {
  const auto moved =
      call("PATCH", fmt::format("files/{}?supportsAllDrives=true", itemId), path, opDelegate, {{"trashed", true}});
  if (!moved && !moved.error().isNotFound()) return fail(moved.error());
  return {};
}

Result<uint64_t> GoogleDrive::freeBytes(const std::string& path) const {
  // The quota is the user's own, not that of a shared drive.
  if (path != "/" && driveOf(path) != "me") return std::numeric_limits<int64_t>::max();
  FreeSpaceQuestion question;
  const Json about = TRY(TRY(call("GET", "about?fields=storageQuota/*", "about", &question)).json());
  const Json* const quota = json::object(about, "storageQuota");
  if (!quota) return failure("missing 'storageQuota' value in Google Drive response");
  const uint64_t usage = googleNumber(*quota, "usage").value_or(0);
  const uint64_t limit = googleNumber(*quota, "limit").value_or(std::numeric_limits<int64_t>::max());
  LOG_DEBUG("Google Drive usage: {} limit: {}", usage, limit);
  return limit - std::min(usage, limit);
}

}  // namespace kiv
