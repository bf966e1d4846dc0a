#include "storage/pcloud/PCloud.h"

#include <algorithm>
#include <iterator>

#include "core/base/DateFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Digest.h"
#include "core/crypto/Encoding.h"
#include "storage/PassingTrouble.h"
#include "storage/cloud/FreeSpaceQuestion.h"

namespace kiv {
namespace {

constexpr int kMostDamagedUploads = 9;
// A file that shall replace another has this before its name until its contents were compared.
constexpr std::string_view kTemporary = ".kiv-temporary-";

std::optional<Error> errorOf(const CloudRequest& request, const CloudReply& reply) {
  if (!reply.isSuccess())
    return Error(PCloud::kErrorDomain, reply.status, fmt::format("{}: HTTP error {}", request.forLog(), reply.status));
  if (request.isDownload) return {};  // the reply is a file's bytes, not an answer in JSON
  const auto parsed = reply.json();
  if (!parsed) return parsed.error();
  const int64_t result = json::integer(*parsed, "result").value_or(0);
  if (result == 0) return {};
  if (result == 2094 || result == 2095)
    return Error(PCloud::kRequestErrorDomain, code::kLoginRevoked,
                 "Access to this pCloud account was revoked. Please renew the access token of the storage location.");
  if (result == 2008)
    return Error(PCloud::kRequestErrorDomain, result,
                 "This pCloud account is full. Please make room in it, or keep fewer backups. Removed backups may "
                 "still lie in its trash.");
  const bool isMissing = result == 2005 || result == 2009;  // a folder, a file
  return Error(PCloud::kRequestErrorDomain, isMissing ? code::kNotFound : result,
               json::text(*parsed, "error").value_or(fmt::format("pCloud error {}", result)));
}

constexpr CloudRules kRules{
    .errorDomain = PCloud::kRequestErrorDomain,
    .errorOf = errorOf,
    .isRepeatedUnasked =
        [](const Error& error, int) {
          return error.domain() == PCloud::kErrorDomain && (error.code() == 429 || error.code() == 500);
        },
    .isTransient = isPassingTrouble,
    .attempts = 22,
    .longestAnswer = 8 * WriteBuffer::kLongestAnswer,  // a listing has one page, however long
};

std::unexpected<Error> failure(std::string text, int64_t code = -1) {
  return fail(PCloud::kErrorDomain, code, std::move(text));
}

std::optional<Date> dateOf(const Json& entry, const char* key) {
  const auto date = RFC822DateParser::parseDateString(json::text(entry, key).value_or(""));
  return date ? std::optional(*date) : std::nullopt;
}

Item itemOf(const Json& entry) {
  Item item{.name = json::text(entry, "name").value_or(""),
            .isDirectory = json::truth(entry, "isfolder").value_or(false),
            .createdDate = dateOf(entry, "created")};
  if (const auto id = json::unsignedInteger(entry, item.isDirectory ? "folderid" : "fileid"))
    item.itemId = std::to_string(*id);
  if (item.isDirectory) return item;
  item.fileLastModified = dateOf(entry, "modified");
  item.fileSize = json::unsignedInteger(entry, "size").value_or(0);
  if (const auto hash = json::unsignedInteger(entry, "hash")) item.checksum = fmt::format("pcloud:{}", *hash);
  return item;
}

bool isTemporary(const Item& item) {
  return !item.isDirectory && item.name.starts_with(kTemporary);
}

const Json* firstOf(const Json& reply, std::string_view key) {
  const Json* const list = json::array(reply, key);
  return list && !list->empty() ? &list->front() : nullptr;
}

constexpr auto escaped = stringByEscapingURLCharacters;

}  // namespace

PCloud::PCloud(CloudServices& services, const StorageLocationOptions& options, const std::string& accessToken,
               std::string hostname)
    : hostname_(std::move(hostname)),
      client_(kRules, services, options, [login = "Bearer " + accessToken](CloudRequest& request, OpDelegate*) {
        request.headers["Authorization"] = login;
        return Result<>();
      }) {}

const IdDriveService::Traits& PCloud::traits() const {
  static constexpr Traits kTraits{.name = "PCloud",
                                  .errorDomain = kErrorDomain,
                                  .itemFSErrorDomain = "PCloudItemFSErrorDomain",
                                  .fillsShortBuffers = true};
  return kTraits;
}

std::optional<std::string> PCloud::fixedId(const std::string& path) const {
  return path == "/" ? std::optional<std::string>("0") : std::nullopt;
}

Result<Json> PCloud::call(const std::string& method, const std::string& function, OpDelegate* opDelegate, ByteView body,
                          DataTransferDelegate* dtd) const {
  const CloudRequest request{.method = method, .url = fmt::format("https://{}/{}", hostname_, function), .body = body};
  return TRY(client_.perform(request, dtd, opDelegate)).json();
}

Result<std::optional<std::string>> PCloud::accountEmailAddress(OpDelegate* opDelegate) const {
  return json::text(TRY(call("POST", "userinfo", opDelegate)), "email");
}

Result<uint64_t> PCloud::freeBytes(const std::string&) const {
  FreeSpaceQuestion question;
  const Json info = TRY(call("POST", "userinfo", &question));
  const uint64_t quota = json::unsignedInteger(info, "quota").value_or(0);
  return quota - std::min(quota, json::unsignedInteger(info, "usedquota").value_or(0));
}

Result<std::vector<Item>> PCloud::contentsOfFolder(const std::string& id, OpDelegate* opDelegate) const {
  const Json reply = TRY(call("GET", "listfolder?folderid=" + id, opDelegate));
  const Json* const metadata = json::object(reply, "metadata");
  const Json* const contents = metadata ? json::array(*metadata, "contents") : nullptr;
  std::vector<Item> items;
  if (contents) std::ranges::transform(*contents, std::back_inserter(items), itemOf);
  return items;
}

Result<IdDriveService::Listing> PCloud::itemsInFolder(const Folder& folder, OpDelegate* opDelegate) const {
  Listing listing;
  for (Item& item : TRY(contentsOfFolder(folder.id, opDelegate)))
    if (!isTemporary(item)) addListedItem(listing.items, std::move(item), folder.path);
  return listing;
}

Result<Item> PCloud::itemInFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const {
  const auto items = TRY(itemsInFolder(folder, opDelegate)).items;
  const auto found = items.find(name);
  if (found == items.end()) return failure(fmt::format("pCloud file {} not found", name), code::kNotFound);
  return found->second;
}

Result<CloudReply> PCloud::download(CloudRequest request, const std::string& itemId, const std::string& path,
                                    DataTransferDelegate* dtd, OpDelegate* opDelegate) const {
  request.method = "GET";
  request.isDownload = true;
  request.hasSecretQuery = true;
  request.name = path;
  const auto followNewLink = [&]() -> Result<CloudReply> {
    const Json link = TRY(call("GET", "getfilelink?fileid=" + itemId, opDelegate));
    const auto linkPath = json::text(link, "path");
    const Json* const host = firstOf(link, "hosts");
    if (!linkPath) return failure("missing path in pCloud getfilelink response");
    if (!host || !host->is_string()) return failure("missing hosts in pCloud getfilelink response");
    request.url = fmt::format("https://{}{}", host->get_ref<const std::string&>(), *linkPath);
    return client_.perform(request, dtd, opDelegate);
  };
  auto reply = followNewLink();
  // A link can end between two attempts, as when the computer has slept. The file is still there: it is missing only if
  // pCloud gives no link to it.
  const int64_t refusal = reply ? 0 : reply.error().code();
  if (refusal == 404 || refusal == 410) reply = followNewLink();
  if (reply && request.headers.contains("Range") && reply->length != request.into->size())
    return failure("pCloud returned the wrong length data");
  return reply;
}

Result<Item> PCloud::upload(ByteView contents, const std::string& sha1, const Folder& folder, const std::string& name,
                            const std::string& path, DataTransferDelegate* dtd, OpDelegate* opDelegate) const {
  const Json reply =
      TRY(call("PUT", fmt::format("uploadfile?folderid={}&nopartial=1&filename={}", folder.id, escaped(name)),
               opDelegate, contents, dtd));
  const Json* const fileId = firstOf(reply, "fileids");
  const Json* const metadata = firstOf(reply, "metadata");
  const auto missing = [&](std::string_view what) {
    return failure(fmt::format("uploading {}: missing {} in pCloud upload-file response", path, what));
  };
  if (!fileId || !fileId->is_number_integer()) return missing("fileid");
  if (!metadata) return missing("metadata");
  const auto size = json::unsignedInteger(*metadata, "size");
  if (!size) return failure(fmt::format("uploading {}: missing size in pCloud upload-file response metadata", path));
  const std::string id = fileId->dump();

  const auto damaged = [&](const std::string& text) {
    LOG_ERROR("{}; deleting bad upload", text);
    if (const auto removed = call("GET", "deletefile?fileid=" + id, opDelegate); !removed)
      LOG_ERROR("failed to delete pCloud file {} (fileid {}): {}", path, id, removed.error());
    return failure(text, code::kDamagedInUpload);
  };
  if (*size != contents.size())
    return damaged(fmt::format("pCloud size mismatch uploading {}: sent {} bytes but pCloud has {}", path,
                               contents.size(), *size));
  const auto stored = json::text(TRY(call("GET", "checksumfile?fileid=" + id, opDelegate)), "sha1");
  if (!stored) return failure("missing sha1 in pCloud checksumfile response for fileid " + id);
  if (!equalIgnoringCase(*stored, sha1))
    return damaged(
        fmt::format("pCloud sha1 mismatch uploading {}: sent sha1 {} but pCloud has {}", path, sha1, *stored));
  return Item{.name = name,
              .itemId = id,
              .fileSize = contents.size(),
              .fileLastModified = dateOf(*metadata, "modified"),
              .createdDate = dateOf(*metadata, "created")};
}

Result<Item> PCloud::createFile(ByteView contents, const Folder& folder, const std::string& name,
                                const std::string& existingId, DataTransferDelegate* dtd,
                                OpDelegate* opDelegate) const {
  const std::string path = stringByAppendingPathComponent(folder.path, name);
  if (contents.empty()) return failure("unable to write a 0-byte file to pCloud at " + path);
  const std::string sha1 = hexStringWithData(Digest::of(Digest::Kind::sha1, {contents}));
  const bool isReplaced = !existingId.empty();
  const std::string uploadName = isReplaced ? fmt::format("{}{}", kTemporary, name) : name;
  for (int attempt = 1;; ++attempt) {
    auto item = upload(contents, sha1, folder, uploadName, path, dtd, opDelegate);
    if (!item) {
      if (!item.error().isErrorWithDomain(kErrorDomain, code::kDamagedInUpload) || !opDelegate) return item;
      TRY(opDelegate->opShouldContinue());
      if (attempt < kMostDamagedUploads) continue;
      LOG_ERROR("tried {} times to overwrite {}", attempt, path);
      return item;
    }
    if (isReplaced)
      TRY(call("GET",
               fmt::format("renamefile?fileid={}&tofolderid={}&toname={}", item->itemId, folder.id, escaped(name)),
               opDelegate));
    item->name = name;
    return item;
  }
}

Result<Item> PCloud::createFolder(const Folder& folder, const std::string& name, OpDelegate* opDelegate) const {
  const auto reply = call("GET", fmt::format("createfolder?folderid={}&name={}", folder.id, escaped(name)), opDelegate);
  if (!reply && reply.error().isErrorWithDomain(kRequestErrorDomain, 2004)) {
    LOG_DEBUG("pCloud dir {}/{} already exists; not retrying", folder.path, name);
    return itemInFolder(folder, name, opDelegate);
  }
  TRY(reply);
  const Json* const metadata = json::object(*reply, "metadata");
  if (!metadata) return failure("missing metadata in pCloud createfolder response");
  return itemOf(*metadata);
}

Result<> PCloud::remove(const ItemIdCache::ItemId& item, const std::string&, OpDelegate* opDelegate) const {
  const auto removeNow = [&](const auto& item) -> Result<> {
    TRY(call("GET", (item.isDirectory ? "deletefolder?folderid=" : "deletefile?fileid=") + item.itemId, opDelegate));
    return {};
  };
  const auto removed = removeNow(item);
  constexpr int64_t kNotEmpty = 2006;
  if (removed || !removed.error().isErrorWithDomain(kRequestErrorDomain, kNotEmpty)) return removed;
  // An interrupted upload may have left temporary files, which no listing shows.
  const auto contents = TRY(contentsOfFolder(item.itemId, opDelegate));
  if (!std::ranges::all_of(contents, isTemporary)) return removed;
  for (const Item& file : contents) TRY(removeNow(file));
  return removeNow(item);
}

}  // namespace kiv
