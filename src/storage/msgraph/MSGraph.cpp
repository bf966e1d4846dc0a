/*
 * Stores objects in a drive of Microsoft Graph. For most calls itemPath() names the item,
 * graphURL() escapes that and client_ sends the request with the login. An upload goes from
 * createFile() to store(), which repeats storeOnce() with a new session each time; within a
 * session sendPieces() sends the contents in order and asks nextExpectedOffset() where to resume
 * after an error. mayStartOver() ties the two levels together: it tells sendPieces() that the
 * session is out of step, and store() that another one may help. Upload URLs are used through
 * links_, which has no login.
 */
#include "storage/msgraph/MSGraph.h"

#include <algorithm>
#include <charconv>

#include "core/base/DateFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Digest.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/QuickXorHash.h"
#include "storage/cloud/CloudRead.h"
#include "storage/cloud/FreeSpaceQuestion.h"

namespace kiv {
namespace {

constexpr std::string_view kGraph = "https://graph.microsoft.com/v1.0";
// Graph takes pieces in multiples of 327,680 bytes, and this is two of them. Only the last piece
// may have another length.
constexpr uint64_t kPieceLength = 655'360;
constexpr int64_t kInvalidRange = 416;  // the service already has the piece, but its reply was lost
// The colon is part of the prefix: storeOnce() cuts the hash off behind it, and leaves it out of
// its error message.
constexpr std::string_view kSHA1 = "sha1:", kQuickXorHash = "quickXorHash:";

// Slashes separate names, and colons separate a path of the drive from Graph's own words.
std::string graphURL(std::string_view path) {
  // A query must be appended to the result, not passed in, or its question mark would be escaped
  // as part of a name.
  std::string url(kGraph);
  for (const char c : path)
    url += c == '/' || c == ':' ? std::string(1, c) : stringByEscapingURLCharacters(std::string_view(&c, 1));
  return url;
}

// Reads entries of a listing, single items and the replies to uploads alike. A folder is told by
// its "folder" object and gets neither size, date nor checksum.
Item itemOf(const Json& object) {
  Item item{.name = json::text(object, "name").value_or(""), .isDirectory = json::object(object, "folder") != nullptr};
  if (item.isDirectory) return item;
  item.fileSize = json::unsignedInteger(object, "size").value_or(0);
  item.fileLastModified = RFC3339DateParser::parseDateString(json::text(object, "lastModifiedDateTime").value_or(""));
  const Json* const file = json::object(object, "file");
  const Json* const hashes = file ? json::object(*file, "hashes") : nullptr;
  if (!hashes) return item;
  // SHA-1 is preferred when both hashes are there. With neither of them the checksum stays unset,
  // and storeOnce() then has nothing to compare.
  if (const auto sha1 = json::text(*hashes, "sha1Hash"))
    item.checksum = fmt::format("{}{}", kSHA1, *sha1);
  else if (const auto quickXor = json::text(*hashes, "quickXorHash"))
    item.checksum = fmt::format("{}{}", kQuickXorHash, *quickXor);
  return item;
}

// Graph wants its own links to further pages without the access token.
std::string withoutAccessToken(std::string url) {
  for (const char* mark : {"?access_token=", "&access_token="}) {
    // The mark's first character stays, and the erased part includes the "&" behind the token:
    // "?access_token=abc&x=1" becomes "?x=1". For a token at the end of the URL, everything after
    // the mark's first character goes.
    const size_t begin = url.find(mark), end = url.find('&', begin + 1);
    if (begin != url.npos) url.erase(begin + 1, end == url.npos ? end : end - begin);
  }
  return url;
}

// Whether another upload session may succeed.
bool mayStartOver(const Error& error) {
  // Errors of other domains, such as a broken connection, say nothing about the session.
  if (error.domain() != kMSGraphErrorDomain) return false;
  // A 409 can have many causes. Only these two reasons mean that somebody else changed the same
  // item meanwhile, which another attempt can overcome.
  const auto reason = error.text("code");
  return error.isNotFound() || error.code() == 404 || error.code() == kInvalidRange ||
         error.code() == code::kDamagedInUpload ||
         (error.code() == 409 && (reason == "resourceModified" || reason == "nameAlreadyExists"));
}

}  // namespace

// An upload URL carries its own permission, so links_ is made without the login. The prefix leads
// to the drive of the user, or for SharePoint to that of the site.
MSGraph::MSGraph(CloudServices& services, const StorageLocationOptions& options, bool isSharePoint,
                 std::shared_ptr<MSGraphLogin> login)
    : clock_(services.clock),
      prefix_(isSharePoint ? "" : "/me"),
      client_(msGraphClient(services, options, std::move(login))),
      links_(msGraphClient(services, options, nullptr)) {}

Result<Json> MSGraph::get(std::string_view path, OpDelegate* opDelegate) const {
  const CloudRequest request{.method = "GET", .url = graphURL(path)};
  return TRY(client_.perform(request, nullptr, opDelegate)).json();
}

std::string MSGraph::itemPath(const std::string& path, std::string_view action) const {
  // With the prefix "/me", "/a/b" and "children" give "/me/drive/root:/a/b:/children", and without
  // an action "/me/drive/root:/a/b". The root has no path to put between colons, so it becomes
  // "/me/drive/root/children".
  const std::string root = prefix_ + "/drive/root";
  if (path == "/") return action.empty() ? root : fmt::format("{}/{}", root, action);
  return action.empty() ? fmt::format("{}:{}", root, path) : fmt::format("{}:{}:/{}", root, path, action);
}

Result<ItemsByName> MSGraph::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                    OpDelegate* opDelegate) {
  TRY(refuseDeletedItems(includeDeletedItems));
  ItemsByName items;
  std::string folderId;
  CloudRequest request{.method = "GET", .url = graphURL(itemPath(path, "children")) + "?$top=1000"};
  while (true) {
    const auto reply = client_.perform(request, nullptr, opDelegate);
    if (!reply && reply.error().isNotFound()) {
      // A folder that doesn't exist is listed as empty. Once a page has brought items, the same
      // error must fail, or the objects of the remaining pages would seem to be missing.
      if (items.empty()) return items;
      return fail(kMSGraphErrorDomain, -1, fmt::format("the listing of {} breaks off", path));
    }
    TRY(reply);
    const Json page = TRY(reply->json());
    if (const Json* const values = json::array(page, "value"))
      for (const Json& value : *values) {
        // Graph has been seen to send later pages of another folder.
        const Json* const parent = json::object(value, "parentReference");
        const std::string id = parent ? json::text(*parent, "id").value_or("") : "";
        // The first parent id seen is the measure for all later items, across pages. An item
        // without an id is let through.
        if (folderId.empty()) folderId = id;
        if (!id.empty() && !equalIgnoringCase(id, folderId))
          return fail(kMSGraphErrorDomain, -1, "Microsoft mixed up the listing of " + path);
        addListedItem(items, itemOf(value), path);
      }

    const auto next = json::text(page, "@odata.nextLink").value_or("");
    if (next.empty()) return items;
    // The link is requested through client_, which sends the login along, so it may lead nowhere
    // but to Graph.
    if (!next.starts_with(kGraph)) return fail(kMSGraphErrorDomain, -1, "invalid URL in odata.nextLink");
    // The link is complete, with its own query, and already escaped. It must not go through
    // graphURL() again.
    request.url = withoutAccessToken(next);
    request.hasSecretQuery = true;
  }
}

Result<Item> MSGraph::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  return itemOf(TRY(get(itemPath(path), opDelegate)));
}

// Overwrites method and URL, but keeps the rest of the request, such as what readInto() has put in
// to ask for a range.
Result<CloudReply> MSGraph::download(CloudRequest request, const std::string& path, OpDelegate* opDelegate) const {
  request.method = "GET";
  request.isDownload = true;
  request.url = graphURL(itemPath(path, "content"));
  return client_.perform(request, nullptr, opDelegate);
}

Result<Bytes> MSGraph::contentsOfFileAtPath(const std::string& path, bool, DataTransferDelegate*,
                                            OpDelegate* opDelegate) {
  return TRY(download({}, path, opDelegate)).body;
}

Result<uint64_t> MSGraph::readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                              DataTransferDelegate*, OpDelegate* opDelegate) {
  return readInto(buffer, range, kMSGraphErrorDomain,
                  [&](const CloudRequest& request) { return download(request, path, opDelegate); });
}

// --- Uploads ---

Result<Item> MSGraph::createFile(ByteView contents, const std::string& path, const std::optional<std::string>&,
                                 std::optional<Date>, DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  // One transfer spans all attempts of store(), and finish() gets only the final result.
  CloudTransfer transfer(dtd, opDelegate);
  return transfer.finish(store(contents, path, transfer, opDelegate));
}

// Repeats storeOnce() until it succeeds or the error is final. Transient errors are limited by
// time alone, refusals by number as well: the ninth is returned. When somebody waits for the
// answer, a transient error is returned at once and refusals are retried without a pause.
Result<Item> MSGraph::store(ByteView contents, const std::string& path, CloudTransfer& transfer,
                            OpDelegate* opDelegate) const {
  constexpr int kMostRefusals = 9;
  constexpr CloudClock::Seconds kTimeLimit{600};
  std::optional<CloudClock::Seconds> failingSince;
  for (int refusals = 0;;) {
    auto stored = storeOnce(contents, path, transfer, opDelegate);
    if (stored) return stored;
    const Error& error = stored.error();
    if (error.isTransientError()) {
      if (isAwaited(opDelegate)) return stored;
      TRY(shouldContinue(opDelegate));
    } else {
      // The first refusal has already led to a look for the folder. If the item still isn't found,
      // somebody who waits gets the error instead of more attempts.
      if (!mayStartOver(error) || (refusals > 0 && error.isNotFound() && isAwaited(opDelegate))) return stored;
      if (++refusals == kMostRefusals) {
        LOG_ERROR("tried {} times to overwrite {}", refusals, path);
        return stored;
      }
      // An upload to a folder that doesn't exist isn't found. Making the folder only now saves a
      // request for each upload into one that is there.
      if (refusals == 1 && error.isNotFound()) TRY(makeFolder(stringByDeletingLastPathComponent(path), opDelegate));
      if (!isAwaited(opDelegate)) TRY(pause(clock_, CloudRules::doublingPause(refusals, 16), opDelegate));
    }
    if (!error.isErrorWithDomain(kURLErrorDomain, url::kOffline)) {  // time without a network doesn't count
      // Set once, at the first failure that counts, and kept over all later attempts. The limit is
      // looked at only after a failure, so an attempt under way is never cut short by it.
      if (!failingSince) failingSince = clock_.now();
      if (const auto duration = clock_.now() - *failingSince; duration > kTimeLimit) {
        LOG_ERROR("retried for {:.0f} seconds; giving up overwriting {}: {}", duration.count(), path, error);
        return stored;
      }
    }
    LOG_INFO("starting the upload of {} over: {}", path, error);
  }
}

// Works its way up until something exists, then makes the folders on the way back. For "/a/b" in
// an empty drive it looks for "/a/b", "/a" and "/", then makes "a" and after it "b". A missing
// root can't be made and ends the recursion with the error.
Result<> MSGraph::makeFolder(const std::string& path, OpDelegate* opDelegate) const {
  const auto present = get(itemPath(path), opDelegate);
  if (present) return {};
  if (!present.error().isNotFound() || path == "/") return fail(present.error());
  const std::string parent = stringByDeletingLastPathComponent(path);
  TRY(makeFolder(parent, opDelegate));
  // With "fail", a folder made by somebody else in the meantime gives an error that can be
  // recognized below, and no second folder under another name.
  const std::string body = json::write(
      {{"name", lastPathComponent(path)}, {"folder", Json::object()}, {"@microsoft.graph.conflictBehavior", "fail"}});
  const CloudRequest request{.method = "POST",
                             .url = graphURL(itemPath(parent, "children")),
                             .headers = {{"Content-Type", "application/json"}},
                             .body = bytesOf(body)};
  const auto made = client_.perform(request, nullptr, opDelegate);
  if (made || made.error().text("code") == "nameAlreadyExists") return {};  // another worker has made it
  return fail(made.error());
}

// One attempt with a session of its own. Success means that the service has confirmed the contents
// with a matching hash, or has sent no hash at all.
Result<Item> MSGraph::storeOnce(ByteView contents, const std::string& path, CloudTransfer& transfer,
                                OpDelegate* opDelegate) const {
  LOG_DEBUG("creating/overwriting MSGraph item {}", path);
  CloudReply reply;
  if (contents.empty()) {  // upload sessions refuse empty files
    const CloudRequest request{.method = "PUT",
                               .url = graphURL(itemPath(path, "content")),
                               .headers = {{"Content-Type", "application/octet-stream"}}};
    reply = TRY(client_.perform(request, nullptr, opDelegate));
  } else {
    // An item of the same name is overwritten.
    const std::string body = json::write({{"item", {{"@microsoft.graph.conflictBehavior", "replace"}}}});
    const CloudRequest request{.method = "POST",
                               .url = graphURL(itemPath(path, "createUploadSession")),
                               .headers = {{"Content-Type", "application/json"}},
                               .body = bytesOf(body)};
    const auto session = TRY(client_.perform(request, nullptr, opDelegate));
    const auto uploadURL = json::text(TRY(session.json()), "uploadUrl").value_or("");
    // The contents go to this address, so it has to be encrypted. A reply without an address fails
    // here, too.
    if (!uploadURL.starts_with("https://")) return fail(kMSGraphErrorDomain, -1, "invalid uploadUrl for " + path);
    reply = TRY(sendPieces(contents, path, uploadURL, transfer, opDelegate));
  }

  // Name, size and time are our own, and only the checksum comes from the reply. The time is that
  // of this computer and can differ from what a later listing says.
  Item item{.name = lastPathComponent(path), .fileSize = contents.size(), .fileLastModified = now()};
  item.checksum = itemOf(TRY(reply.json())).checksum;
  if (!item.checksum) return item;
  const std::string_view kind = item.checksum->starts_with(kSHA1) ? kSHA1 : kQuickXorHash;
  const std::string expected =
      kind == kSHA1 ? hexStringWithData(Digest::of(Digest::Kind::sha1, {contents})) : QuickXorHash::hashData(contents);
  if (equalIgnoringCase(item.checksum->substr(kind.size()), expected)) return item;
  // mayStartOver() knows this code, so store() uploads the contents again.
  return fail(kMSGraphErrorDomain, code::kDamagedInUpload,
              fmt::format("{} of uploaded file does not match: {}", lowercase(kind.substr(0, kind.size() - 1)), path));
}

// Needs contents that aren't empty, as the end of the range would fall below zero. 1,500,000 bytes
// go in three pieces: 0-655359, 655360-1310719 and 1310720-1499999, the last one with 189,280
// bytes.
Result<CloudReply> MSGraph::sendPieces(ByteView contents, const std::string& path, const std::string& uploadURL,
                                       CloudTransfer& transfer, OpDelegate* opDelegate) const {
  constexpr int kMostStalls = 3;
  CloudRequest request{.method = "PUT", .url = uploadURL, .hasSecretQuery = true, .name = path};
  const uint64_t length = contents.size();
  std::optional<CloudCall> call;  // made anew, with all attempts, whenever the service has got more
  int stalls = 0;
  for (uint64_t offset = 0, next = 0;; offset = next) {
    if (!call) call.emplace(links_, opDelegate);
    const ByteView piece = contents.subspan(offset, std::min(kPieceLength, length - offset));
    // Assumes that the whole piece arrives. After an error the service's own answer takes its
    // place.
    next = offset + piece.size();
    request.body = piece;
    request.headers["Content-Range"] = fmt::format("bytes {}-{}/{}", offset, next - 1, length);
    transfer.begin(offset, 0, piece.size());
    auto reply = call->attempt(request, transfer);
    if (reply && next == length) {
      // A 202 to the last piece means that the service still waits for more. The 404 made from it
      // lets store() begin a new session.
      if (reply->status != 202) return reply;
      return fail(kMSGraphErrorDomain, 404, "the service lacks a part of " + path);
    }
    if (!reply) {
      const Error& error = reply.error();
      // The upload is out of step with the service, or its session has ended: then nextExpectedOffset() fails, too.
      const bool isOutOfStep = mayStartOver(error);
      // Waiting doesn't bring a session back into step, so in that case the service is asked at
      // once.
      if (!isOutOfStep) TRY(call->waitAfter(error));
      next = TRY(nextExpectedOffset(length, path, uploadURL, opDelegate));
      LOG_INFO("upload of {} interrupted at byte {} ({}); resuming from byte {}", path, offset, error, next);
      if (next == length) return reply;  // all has arrived, but the description of the new item was lost
      // A service that refuses is given time. A connection that breaks again and again may need another session.
      const bool isStall = next <= offset && (isOutOfStep || error.domain() != kMSGraphErrorDomain);
      // Only stalls in a row count. If the connection breaks three times at byte 655,360 and the
      // service still expects that byte, the error goes back to store(). Any progress in between
      // starts the count again.
      stalls = isStall ? stalls + 1 : 0;
      if (stalls == kMostStalls) return reply;
    }
    // Without progress the same call goes on, so that its attempts are used up and not renewed
    // forever. The service may also name an earlier byte, and then sending goes back to it.
    if (next > offset) call.reset();
  }
}

Result<uint64_t> MSGraph::nextExpectedOffset(uint64_t length, const std::string& path, const std::string& uploadURL,
                                             OpDelegate* opDelegate) const {
  const CloudRequest request{.method = "GET",
                             .url = uploadURL,
                             .timeoutSeconds = 90,
                             .hasSecretQuery = true,
                             .name = "upload session status for " + path};
  const auto reply = TRY(links_.perform(request, nullptr, opDelegate));
  const Json status = TRY(reply.json());
  const Json* const ranges = json::array(status, "nextExpectedRanges");
  if (!ranges || ranges->empty()) return length;  // the service has everything
  // An entry that isn't text becomes empty, which from_chars() refuses, so it ends in the error
  // below.
  const std::string range = ranges->front().is_string() ? ranges->front().get<std::string>() : "";
  uint64_t offset = 0;
  // Reading stops at the first character that isn't a digit, so "655360-" and "655360-1310719"
  // both give 655360. Only the first range counts, as the pieces are sent in order.
  const auto [end, error] = std::from_chars(range.data(), range.data() + range.size(), offset);
  // An offset beyond the end would make sendPieces() cut a piece from outside the contents. One
  // equal to the length means that all has arrived.
  if (error == std::errc() && offset <= length) return offset;
  return fail(kMSGraphErrorDomain, -1,
              fmt::format("invalid nextExpectedRanges entry for {}: {}", path, json::write(ranges->front())));
}

// --- The rest ---

Result<> MSGraph::removeFileAtPath(const std::string& path, const std::optional<std::string>&, OpDelegate* opDelegate) {
  // Looks before it deletes, because the DELETE that follows takes a folder as readily as a file.
  // A file that is already gone counts as removed.
  const auto item = itemAtPath(path, opDelegate);
  if (!item && item.error().isNotFound()) return {};
  if (TRY(item).isDirectory)  // all in it would go, too
    return fail(kMSGraphErrorDomain, -1, path + " is a directory");
  return removeDirectoryAtPath(path, opDelegate);
}

// Deletes whatever is at the path, a folder with all its contents; removeFileAtPath() relies on it
// for files. An item that isn't found is a success, so a removal can be repeated.
Result<> MSGraph::removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) {
  LOG_DEBUG("removing MSGraph item {}", path);
  const CloudRequest request{.method = "DELETE", .url = graphURL(itemPath(path))};
  const auto removed = client_.perform(request, nullptr, opDelegate);
  if (!removed && !removed.error().isNotFound()) return fail(removed.error());
  return {};
}

Result<uint64_t> MSGraph::freeBytesAtPath(const std::string& path) {
  // The quota is the user's own, not that of a SharePoint site.
  if (prefix_.empty()) return ItemFS::freeBytesAtPath(path);
  FreeSpaceQuestion question;
  const Json drive = TRY(get("/me/drive", &question));
  const Json* const quota = json::object(drive, "quota");
  const auto remaining = quota ? json::integer(*quota, "remaining") : std::nullopt;
  // A business drive that reports exactly 0 is taken as not telling, and not as full. For other
  // drives 0 is believed.
  if (!remaining || (*remaining == 0 && json::text(drive, "driveType") == "business")) {
    LOG_WARN("Microsoft doesn't tell how much room this account has; ignoring");
    return ItemFS::freeBytesAtPath(path);
  }
  LOG_INFO("available bytes in MSGraph account: {}", *remaining);
  // An account over its quota can have a negative rest. Converted as it is, -1 would become
  // 18,446,744,073,709,551,615 free bytes.
  return static_cast<uint64_t>(std::max<int64_t>(*remaining, 0));
}

Result<bool> MSGraph::oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) {
  // The token is tried out by listing the path, with these two codes handed over as the signs of a
  // refused login.
  return testTokenByListing(path, {code::kLoginRevoked, 401}, refusal);
}

}  // namespace kiv
