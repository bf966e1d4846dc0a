/*
 * Keeps files at Dropbox through its HTTP API. Functions that answer in JSON go through call();
 * file contents go through a second host, with their arguments in a header. Both ways end in
 * client_, which takes from kRules what a failed reply means and whether it is worth repeating. So
 * errorOf sets the codes on which the methods further down branch, above all the one for a missing
 * item, which listings and removals don't treat as a failure.
 */
#include "storage/dropbox/Dropbox.h"

#include "core/base/DateFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/DropboxHash.h"
#include "storage/cloud/CloudRead.h"
#include "storage/cloud/FreeSpaceQuestion.h"

namespace kiv {
namespace {

constexpr std::string_view kAPI = "https://api.dropboxapi.com/2/", kContent = "https://content.dropboxapi.com/2/";

// "error": {".tag": "path", "path": {".tag": "not_found"}}
bool isNotFound(const Json& reply) {
  // The reason is nested under the argument that failed: files/delete looks its path up first and
  // reports "path_lookup", others report "path". An "error" that is missing or of another shape
  // counts as some other failure.
  const Json* const error = json::object(reply, "error");
  for (const char* where : {"path", "path_lookup"})
    if (const Json* const reason = error ? json::object(*error, where) : nullptr)
      if (json::text(*reason, ".tag") == "not_found") return true;
  return false;
}

// Turns a failed reply into the error that callers see. Where no case below matches, the HTTP
// status stays the code and Dropbox's summary the text.
std::optional<Error> errorOf(const CloudRequest& request, const CloudReply& reply) {
  if (reply.isSuccess()) return {};
  // Only a reply that says it is JSON is parsed. A 401 in plain text thus keeps the code 401, even
  // if its body is "{}", and isn't reported as a lost login.
  const auto parsed = reply.isJSON() ? json::parse(reply.body) : fail("JSONErrorDomain", -1, "not JSON");
  if (!parsed) {
    if (reply.isJSON()) LOG_ERROR("failed to parse dropbox response json: {}", parsed.error());
    return Error(Dropbox::kErrorDomain, reply.status, fmt::format("{}: HTTP error {}", request.forLog(), reply.status));
  }
  int64_t code = reply.status;
  // Without a summary the whole body serves as the text, so a reply of [1] is reported as "[1]".
  std::string text = json::text(*parsed, "error_summary").value_or(std::string(textOf(reply.body)));
  if (code == 401) {
    code = code::kLoginRevoked;
    // A token can be valid and still lack a permission. Dropbox then names the scope, and the user
    // needs other advice than for a token that no longer works.
    const Json* const error = json::object(*parsed, "error");
    const auto scope = error ? json::text(*error, "required_scope") : std::nullopt;
    text = scope ? fmt::format(
                       "This access token lacks the permission {}. Please grant it to the app at Dropbox, and then "
                       "make a new token for the storage location: the old one stays without it.",
                       *scope)
                 : "Kiv does not have access to this Dropbox account. Please renew the access token of the storage "
                   "location.";
  } else if (code == 403) {
    code = code::kRefused;
  } else if (code == 404 || (code == 409 && isNotFound(*parsed))) {
    // Dropbox answers 409 for most failures of a function, so the status alone doesn't show that
    // something is missing; the reason in the body has to.
    code = code::kNotFound;
  } else if (text.contains("too_many_write_operations")) {
    // The summary comes with a 409, which kRules doesn't repeat. As 429 it is repeated after a
    // pause.
    code = 429;  // several files at a time: only a pause helps
  } else if (text.contains("insufficient_space")) {
    // Only the text changes. The code stays as it was, so a full account isn't tried again and
    // again.
    text = "This Dropbox account is full. Please make room in it, or keep fewer backups.";
  }
  return Error(Dropbox::kErrorDomain, code, std::move(text));
}

constexpr CloudRules kRules{
    .errorDomain = Dropbox::kErrorDomain,
    .errorOf = errorOf,
    .isRepeatedUnasked =
        [](const Error& error, int) {
          // The domain is compared first, because the same number can mean something else in
          // another domain. The 429 may be Dropbox's own or the one that errorOf made from a 409.
          return error.domain() == Dropbox::kErrorDomain && (error.code() == 429 || error.code() == 500);
        },
    .attempts = 21,
};

// Makes an Item from an entry of a listing or from the metadata of one path. A missing size counts
// as 0, and a missing date or hash leaves its field unset, but a date that can't be read is a
// failure.
Result<Item> itemOf(const Json& entry) {
  Item item{.name = lastPathComponent(json::text(entry, "path_display").value_or("")),
            .isDirectory = json::text(entry, ".tag") == "folder",
            .fileSize = json::unsignedInteger(entry, "size").value_or(0)};
  // Folders have neither a date nor a hash at Dropbox.
  if (item.isDirectory) return item;
  if (const auto modified = json::text(entry, "client_modified")) {
    item.fileLastModified = dateFromText(*modified, "yyyy-MM-ddTHH:mm:ssZ");
    if (!item.fileLastModified)
      return fail(Dropbox::kErrorDomain, -1, "failed to parse client_modified Dropbox return value: " + *modified);
  }
  // The prefix says which kind of hash it is. createFile writes it the same way, so checksums from
  // a listing and from an upload can be compared.
  if (const auto hash = json::text(entry, "content_hash")) item.checksum = "dropbox:" + *hash;
  return item;
}

}  // namespace

// The callback owns its copy of the login and puts it into each request, so accessToken needn't
// outlive the constructor.
Dropbox::Dropbox(CloudServices& services, const StorageLocationOptions& options, const std::string& accessToken)
    : client_(kRules, services, options, [login = "Bearer " + accessToken](CloudRequest& request, OpDelegate*) {
        request.headers["Authorization"] = login;
        return Result<>();
      }) {}

Result<Json> Dropbox::call(std::string_view function, const Json& arguments, OpDelegate* opDelegate) const {
  CloudRequest request{.method = "POST", .url = fmt::format("{}{}", kAPI, function)};
  const std::string body = arguments.is_null() ? "" : json::write(arguments);
  request.body = bytesOf(body);
  // The type is left out along with the body, as empty text isn't valid JSON.
  if (!body.empty()) request.headers["Content-Type"] = "application/json";
  return TRY(client_.perform(request, nullptr, opDelegate)).json();
}

Result<std::optional<std::string>> Dropbox::accountEmailAddress(OpDelegate* opDelegate) const {
  return json::text(TRY(call("users/get_current_account", {}, opDelegate)), "email");
}

Result<ItemsByName> Dropbox::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                    OpDelegate* opDelegate) {
  TRY(refuseDeletedItems(includeDeletedItems));
  ItemsByName items;
  std::string function = "files/list_folder";
  // To Dropbox the root is "", and "/" would be refused.
  Json arguments{{"path", path == "/" ? "" : path},
                 {"recursive", false},
                 {"include_media_info", false},
                 {"include_deleted", false},
                 {"include_has_explicit_shared_members", false}};
  while (true) {
    const auto page = call(function, arguments, opDelegate);
    // A folder that doesn't exist is listed as empty; other errors are passed on.
    if (!page && page.error().isNotFound()) return ItemsByName();
    TRY(page);
    if (const Json* const entries = json::array(*page, "entries"))
      for (const Json& entry : *entries) addListedItem(items, TRY(itemOf(entry)), path);
    const auto cursor = json::text(*page, "cursor");
    // A missing "has_more" counts as the end, and without a cursor there is no way to ask for
    // more.
    if (!json::truth(*page, "has_more").value_or(false) || !cursor) return items;
    function = "files/list_folder/continue";
    // The cursor stands for the path and the options of the first call, so it replaces them all.
    arguments = {{"cursor", *cursor}};
  }
}

Result<Item> Dropbox::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  const auto entry = call("files/get_metadata", {{"path", path}}, opDelegate);
  // Same code, but a text that names the path, which Dropbox's summary doesn't.
  if (!entry && entry.error().isNotFound()) return fail(kErrorDomain, code::kNotFound, path + " not found");
  return itemOf(TRY(entry));
}

// Adds method, address and arguments to a request that is empty for a whole file, or comes from
// readInto for a range. What it already holds is kept.
Result<CloudReply> Dropbox::download(CloudRequest request, const std::string& path, DataTransferDelegate* dtd,
                                     OpDelegate* opDelegate) const {
  request.method = "POST";
  request.isDownload = true;
  request.url = fmt::format("{}files/download", kContent);
  request.headers["Dropbox-API-Arg"] = json::writeASCII({{"path", path}});
  auto reply = client_.perform(request, dtd, opDelegate);
  if (!reply && reply.error().isNotFound()) return fail(kErrorDomain, code::kNotFound, path + " not found");
  return reply;
}

// The unnamed flag concerns a cache of item ids, which isn't needed where files are found by path.
Result<Bytes> Dropbox::contentsOfFileAtPath(const std::string& path, bool, DataTransferDelegate* dtd,
                                            OpDelegate* opDelegate) {
  return TRY(download({}, path, dtd, opDelegate)).body;
}

Result<uint64_t> Dropbox::readContentsOfRange(std::optional<ByteRange> range, const std::string& path, ByteSpan buffer,
                                              DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  return readInto(buffer, range, kErrorDomain,
                  [&](const CloudRequest& request) { return download(request, path, dtd, opDelegate); });
}

Result<Item> Dropbox::createFile(ByteView contents, const std::string& path, const std::optional<std::string>&,
                                 std::optional<Date>, DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  LOG_DEBUG("putting Dropbox file {} ({} bytes)", path, contents.size());
  // Overwriting without "autorename" keeps the file at exactly this path; otherwise Dropbox could
  // store it under a changed name. "mute" spares the user a notification for each file.
  const Json arguments{{"path", path}, {"mode", "overwrite"}, {"autorename", false}, {"mute", true}};
  const CloudRequest request{
      .method = "POST",
      .url = fmt::format("{}files/upload", kContent),
      .headers = {{"Dropbox-API-Arg", json::writeASCII(arguments)}, {"Content-Type", "application/octet-stream"}},
      .body = contents};
  const auto reply = TRY(client_.perform(request, dtd, opDelegate));
  // Name, size and date come from this side, not from the reply, so the date can differ a little
  // from the one that a later listing gives.
  Item item{.name = lastPathComponent(path), .fileSize = contents.size(), .fileLastModified = now()};
  if (const auto hash = json::text(TRY(reply.json()), "content_hash")) {
    // Dropbox hashes what it received, so a difference means that the bytes changed on the way.
    // The damaged file isn't removed here; writing the path again replaces it.
    if (*hash != DropboxHash::hashData(contents))
      return fail(kErrorDomain, -1, "content hash of uploaded file does not match");
    item.checksum = "dropbox:" + *hash;
  }
  return item;
}

// Looks the path up before deleting, since files/delete takes files and folders alike. A missing
// file counts as removed.
Result<> Dropbox::removeFileAtPath(const std::string& path, const std::optional<std::string>&, OpDelegate* opDelegate) {
  const auto item = itemAtPath(path, opDelegate);
  if (!item && item.error().isNotFound()) return {};
  if (TRY(item).isDirectory) return fail(kErrorDomain, -1, path + " is a directory");  // all in it would go, too
  return removeDirectoryAtPath(path, opDelegate);
}

Result<> Dropbox::removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) {
  if (path == "/") return fail(kErrorDomain, -1, "cannot delete root folder");
  const auto removed = call("files/delete", {{"path", path}}, opDelegate);
  // What is already gone counts as removed, so a removal can be repeated after an interruption.
  if (!removed && !removed.error().isNotFound()) return fail(removed.error());
  return {};
}

Result<uint64_t> Dropbox::freeBytesAtPath(const std::string& path) {
  FreeSpaceQuestion question;
  const Json usage = TRY(call("users/get_space_usage", {}, &question));
  const Json* const allocation = json::object(usage, "allocation");
  // A team's "allocation" has its own "used", and that one counts against the shared limit. With
  // 1,990,000,000 of 2,000,000,000 bytes used by the team, 10,000,000 are free, however little
  // this member uses.
  const bool isShared = allocation && allocation->contains("used");  // by all members of a team
  const auto used = json::unsignedInteger(isShared ? *allocation : usage, "used");
  const auto allocated = allocation ? json::unsignedInteger(*allocation, "allocated") : std::nullopt;
  if (!used || !allocated) return ItemFS::freeBytesAtPath(path);
  // An account can hold more than it is allowed. Capping the used bytes gives 0 then, where a
  // plain subtraction of unsigned numbers would wrap around to a huge one.
  const uint64_t free = *allocated - std::min(*used, *allocated);
  LOG_DETAIL("Dropbox usage: used={} allocated={}; free={}", *used, *allocated, free);
  return free;
}

Result<bool> Dropbox::oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) {
  // Both codes mean a refused token: errorOf gives the first for a 401 in JSON and leaves the
  // second for a 401 in any other form.
  return testTokenByListing(path, {code::kLoginRevoked, 401}, refusal);
}

}  // namespace kiv
