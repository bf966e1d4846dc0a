/*
 * Passes file operations on to the opened ItemFS, after checks of its own. open() collects the
 * stored secrets, picks a provider from the registry and keeps what that provider returns.
 * Operations on a relative path then go through fullPath(), which checks that there is an ItemFS,
 * checks the path and joins it to the prefix. Around the provider's calls, failed reads get a mark
 * that couldNotRead() finds, new contents are checked for leading zeros, and removals accept that
 * the target is missing.
 */
#include "storage/StorageLocationFS.h"

#include <algorithm>
#include <ranges>

#include "core/base/InParallel.h"
#include "core/base/Settings.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {

namespace {

// Only a password that isn't found becomes "none". Another failure, such as a secret that can't be
// decrypted, is passed on, so that opening stops instead of trying to log in without a password.
Result<std::optional<std::string>> storedPassword(const StorageLocation& location, const SecretStore& secrets) {
  if (!location.hasPassword) return std::nullopt;
  auto password = secrets.load(Secret::passwordForStorageLocationDbId(location.dbId.value_or(0)));
  if (!password && password.error().isErrorWithDomain(SecretStore::errorDomain, code::kNotFound)) return std::nullopt;
  return password;
}

Result<> checkBuffer(ByteView contents) {
  // A good buffer costs at most 100 comparisons, whatever its size. The count of all leading zeros
  // below is made only for a refused buffer, for the log.
  const ByteView start = contents.first(std::min<size_t>(contents.size(), 100));
  const auto isZero = [](uint8_t byte) { return byte == 0; };
  // all_of is true for an empty range, so without the first test an empty file would be refused.
  if (start.empty() || !std::ranges::all_of(start, isZero)) return {};
  const auto zeros = std::ranges::find_if_not(contents, isZero) - contents.begin();
  LOG_ERROR("found {} leading nulls in {}-byte buffer", zeros, contents.size());
  return fail(
      StorageLocationFS::errorDomain, code::kDamaged,
      "A critical error has occurred with your backup data. " +
          (settings::kSupportAddress.empty() ? std::string("Please contact support at once.")
                                             : fmt::format("Please e-mail {} at once.", settings::kSupportAddress)));
}

}  // namespace

Result<StorageLocationFS> StorageLocationFS::open(StorageLocation& location, const StorageServices& services,
                                                  OpDelegate* opDelegate, const StorageLocationOptions& options) {
  // The request refers to the caller's location, so what a provider changes there is visible to
  // the caller after opening.
  ItemFSRequest request{location, services, options, opDelegate};
  request.password = TRY(storedPassword(location, services.secrets));
  // Stricter than for the password: if the flag is set but no passphrase is stored, opening fails
  // with the store's "not found" error.
  if (location.hasPrivateKeyPassphrase)
    request.privateKeyPassphrase =
        TRY(services.secrets.load(Secret::privateKeyPassphraseForStorageLocationDbId(location.dbId.value_or(0))));
  return open(request);
}

Result<StorageLocationFS> StorageLocationFS::open(ItemFSRequest& request) {
  const StorageLocation& location = request.location;
  // Taken before the provider runs, because the provider may change the location.
  std::string description = location.displayDescription();
  // A folder location with a path such as "//server/share" is looked up as a network share, not
  // under its own type. If no provider is registered for shares, the folder provider doesn't step
  // in.
  const bool isShare = location.provider().isFolder && location.path.value_or("").starts_with("//");
  const auto* provider =
      request.services.registry.provider(isShare ? ItemFSRegistry::kNetworkShare : location.providerType);
  // Without a provider this stays empty and opening still succeeds. checkAvailable() then finds no
  // ItemFS and makes the operations fail with a text that names the location.
  OpenedItemFS opened;
  if (provider) opened = TRY(provider->open(request));
  StorageLocationFS slfs(std::move(opened), provider ? location.provider() : Provider(), location.dbId.value_or(0),
                         std::move(description));
  // The constructor takes no password, so an object made directly from an OpenedItemFS has none.
  slfs.password_ = request.password;
  return slfs;
}

StorageLocationFS::StorageLocationFS(OpenedItemFS opened, const Provider& provider, int64_t storageLocationId,
                                     std::string description)
    : opened_(std::move(opened)),
      provider_(provider),
      storageLocationId_(storageLocationId),
      description_(std::move(description)) {}

// Must come before each use of opened_.itemFS, which is null if no provider was found. Operations
// with a relative path get this check from fullPath(); the others call it themselves.
Result<> StorageLocationFS::checkAvailable() const {
  if (opened_.itemFS) return {};
  return fail(errorDomain, -1, "storage locations of this kind are not supported: " + description_);
}

Result<> StorageLocationFS::checkRelativePath(const std::string& relativePath) {
  // A zero character would end the path early in functions that take C strings.
  bool isSafe = !relativePath.contains('\0');
  // Whole components are compared: "/a/.." splits into "", "a" and "..", and is refused, while
  // "/..a/.b/c." passes. Empty components, from leading or doubled slashes, are accepted.
  for (const auto part : std::views::split(relativePath, '/')) {
    const std::string_view component(part.begin(), part.end());
    if (component == "." || component == "..") isSafe = false;
  }
  // The format {:?} escapes special characters, so a zero character in the path can be seen in the
  // message.
  if (!isSafe) return fail(errorDomain, -1, fmt::format("invalid path in storage location: {:?}", relativePath));
  return {};
}

Result<std::string> StorageLocationFS::fullPath(const std::string& relativePath) const {
  TRY(checkAvailable());
  TRY(checkRelativePath(relativePath));
  return stringByAppendingPathComponent(opened_.pathPrefix, relativePath);
}

Result<ItemsByName> StorageLocationFS::itemsByNameInDirectoryWithRelativePath(const std::string& relativePath,
                                                                              OpDelegate* opDelegate,
                                                                              bool includeDeletedItems) const {
  const std::string path = TRY(fullPath(relativePath));
  return opened_.itemFS->itemsByNameInDirectory(path, includeDeletedItems, opDelegate);
}

Result<ItemsByName> StorageLocationFS::itemsByNameIfPresent(const std::string& relativePath,
                                                            OpDelegate* opDelegate) const {
  auto items = itemsByNameInDirectoryWithRelativePath(relativePath, opDelegate);
  // Only "not found" becomes an empty list. If a refused login did too, removeDirectoryTree()
  // would take a full directory for an empty one.
  if (!items && items.error().isNotFound()) return ItemsByName();
  return items;
}

Result<Item> StorageLocationFS::itemAtRelativePath(const std::string& relativePath, OpDelegate* opDelegate) const {
  const std::string path = TRY(fullPath(relativePath));
  return opened_.itemFS->itemAtPath(path, opDelegate);
}

Result<bool> StorageLocationFS::itemExistsAtRelativePath(const std::string& relativePath,
                                                         OpDelegate* opDelegate) const {
  const auto item = itemAtRelativePath(relativePath, opDelegate);
  // A failed lookup is no proof of absence, so it is returned as an error and not as false.
  if (!item && !item.error().isNotFound()) return fail(item.error());
  return item.has_value();
}

// The key under which marked() puts the path into an error; couldNotRead() looks for nothing else.
constexpr const char* kUnreadFile = "unreadFile";

// Marks only what the ItemFS itself reports. The callers run fullPath() first, so an unsupported
// location or an invalid path returns before this and isn't taken for an unreadable file.
template <class Content>
static Result<Content> marked(Result<Content> content, const std::string& path) {
  if (content || content.error().isNotFound()) return content;
  return fail(content.error().with(kUnreadFile, path));
}

bool StorageLocationFS::couldNotRead(const Error& error) {
  return error.text(kUnreadFile).has_value();
}

Result<Bytes> StorageLocationFS::contentsOfFileAtRelativePath(const std::string& relativePath,
                                                              DataTransferDelegate* dtd, OpDelegate* opDelegate,
                                                              bool refreshItemIdCacheIfNotFound) const {
  const std::string path = TRY(fullPath(relativePath));
  return marked(opened_.itemFS->contentsOfFileAtPath(path, refreshItemIdCacheIfNotFound, dtd, opDelegate), path);
}

Result<uint64_t> StorageLocationFS::readContentsOfRange(std::optional<ByteRange> range, const std::string& relativePath,
                                                        ByteSpan buffer, DataTransferDelegate* dtd,
                                                        OpDelegate* opDelegate) const {
  const std::string path = TRY(fullPath(relativePath));
  return marked(opened_.itemFS->readContentsOfRange(range, path, buffer, dtd, opDelegate), path);
}

Result<Item> StorageLocationFS::createFile(ByteView contents, const std::string& relativePath,
                                           const std::optional<std::string>& storageClass,
                                           std::optional<Date> lockUntil, DataTransferDelegate* dtd,
                                           OpDelegate* opDelegate) const {
  const std::string path = TRY(fullPath(relativePath));
  LOG_DEBUG("creating file {} ({} bytes)", path, contents.size());
  // Checked before the provider is called, so refused contents never reach the storage location.
  if (const auto checked = checkBuffer(contents); !checked) {
    LOG_ERROR("failed to write {} bytes to {}: {}", contents.size(), path, checked.error());
    return fail(checked.error());
  }
  return opened_.itemFS->createFile(contents, path, storageClass, lockUntil, dtd, opDelegate);
}

// Makes removal repeatable: after an interrupted run, the same files can be removed again without
// an error for those already gone.
static Result<> unlessGone(Result<> removed) {
  if (!removed && removed.error().isNotFound()) return {};
  return removed;
}

Result<> StorageLocationFS::removeFileAtRelativePath(const std::string& relativePath,
                                                     const std::optional<std::string>& versionIds,
                                                     OpDelegate* opDelegate) const {
  // Must come before fullPath(): an archive name isn't a path below the prefix, and an archive ID
  // such as "a/../b" would be refused there. Version IDs play no part for archives.
  if (relativePath.starts_with("glacier:")) return removeArchive(relativePath, opDelegate);
  const std::string path = TRY(fullPath(relativePath));
  LOG_INFO("deleting file {}", path);
  return unlessGone(opened_.itemFS->removeFileAtPath(path, versionIds, opDelegate));
}

Result<> StorageLocationFS::removeArchive(const std::string& relativePath, OpDelegate* opDelegate) const {
  if (!opened_.deleteArchive) return fail(errorDomain, -1, "missing Glacier service");
  // For "glacier:photos:a/../b" the vault starts at 8 and the second colon is at 14. That gives
  // the vault "photos", 6 characters long, and the archive ID "a/../b" from 15 on.
  const size_t vaultStart = relativePath.find(':') + 1;
  const size_t vaultEnd = relativePath.find(':', vaultStart);
  // The test for npos must come first, since npos + 1 wraps around to 0 and the search would start
  // at the beginning. A third colon is refused too, because the parts would be ambiguous.
  if (vaultEnd == relativePath.npos || relativePath.find(':', vaultEnd + 1) != relativePath.npos)
    return fail(errorDomain, -1, "invalid Glacier archive path: " + relativePath);
  const std::string vault = relativePath.substr(vaultStart, vaultEnd - vaultStart);
  const std::string archiveId = relativePath.substr(vaultEnd + 1);
  LOG_INFO("deleting Glacier archive {} in vault {}", archiveId, vault);
  return unlessGone(opened_.deleteArchive(archiveId, vault, opDelegate));
}

Result<> StorageLocationFS::removeDirectoryAtRelativePath(const std::string& relativePath,
                                                          OpDelegate* opDelegate) const {
  const std::string path = TRY(fullPath(relativePath));
  LOG_INFO("deleting directory {}", relativePath);
  return unlessGone(opened_.itemFS->removeDirectoryAtPath(path, opDelegate));
}

Result<> StorageLocationFS::removeDirectoryTree(const std::string& relativePath, const RemoveFile& removeFile,
                                                OpDelegate* opDelegate) const {
  // A missing directory gives no items, and its removal below counts as done, so the whole call
  // succeeds.
  ItemsByName items = TRY(itemsByNameIfPresent(relativePath, opDelegate));
  // Subdirectories go first, one after another on the calling thread. An error at any step returns
  // before the directory itself is removed, so a later call can find what is left and go on.
  for (const auto& [name, item] : items)
    if (item.isDirectory)
      TRY(removeDirectoryTree(stringByAppendingPathComponent(relativePath, name), removeFile, opDelegate));
  // Leaves just the files for the parallel part. As the recursion is over by then, calls of
  // inParallel() from this function are never nested.
  std::erase_if(items, [](const auto& item) { return item.second.isDirectory; });
  TRY(inParallel(items, [&](const auto& file) -> Result<> {
    // Asked before each file, so that a stop takes effect between two files and not only at the
    // end of the directory.
    TRY(shouldContinue(opDelegate));
    return removeFile(stringByAppendingPathComponent(relativePath, file.first), file.second);
  }));
  return removeDirectoryAtRelativePath(relativePath, opDelegate);
}

Result<uint64_t> StorageLocationFS::freeBytesAtRelativePath(const std::string& relativePath) const {
  const std::string path = TRY(fullPath(relativePath));
  return opened_.itemFS->freeBytesAtPath(path);
}

Result<> StorageLocationFS::clearItemIdCache() const {
  // There is no path here, so fullPath() can't make this check.
  TRY(checkAvailable());
  LOG_DEBUG("clearing item ID cache");
  return opened_.itemFS->clearItemIdCache();
}

Result<> StorageLocationFS::forgetListingsAtRelativePath(const std::string& relativePath) const {
  const std::string path = TRY(fullPath(relativePath));
  return opened_.itemFS->forgetListings(path);
}

Result<Bytes> StorageLocationFS::contentsOfFileAtRelativePathWithGeneration(const std::string& relativePath,
                                                                            const std::string& generation,
                                                                            DataTransferDelegate* dtd,
                                                                            OpDelegate* opDelegate) const {
  const std::string path = TRY(fullPath(relativePath));
  // This error doesn't go through marked(), unlike those of the two ordinary reads.
  return opened_.itemFS->contentsOfFileAtPathWithGeneration(path, generation, dtd, opDelegate);
}

Result<> StorageLocationFS::rewriteFileAtRelativePath(const std::string& relativePath,
                                                      const std::string& fromGeneration, std::optional<Date> lockUntil,
                                                      OpDelegate* opDelegate) const {
  const std::string path = TRY(fullPath(relativePath));
  return opened_.itemFS->rewriteFileAtPath(path, fromGeneration, lockUntil, opDelegate);
}

Result<> StorageLocationFS::recoverDeletedFileAtRelativePath(const std::string& relativePath,
                                                             const std::string& versionIds,
                                                             OpDelegate* opDelegate) const {
  const std::string path = TRY(fullPath(relativePath));
  return opened_.itemFS->recoverDeletedFileAtPath(path, versionIds, opDelegate);
}

Result<> StorageLocationFS::lockFileAtRelativePath(const std::string& relativePath, Date until,
                                                   OpDelegate* opDelegate) const {
  const std::string path = TRY(fullPath(relativePath));
  return opened_.itemFS->lockFileAtPath(path, until, opDelegate);
}

Result<bool> StorageLocationFS::isObjectLockEnabled() const {
  TRY(checkAvailable());
  // Asks about the prefix, since the answer concerns the location as a whole and not a single
  // file.
  return opened_.itemFS->isObjectLockEnabledForPath(opened_.pathPrefix);
}

Result<bool> StorageLocationFS::oauthTokenIsValidAtPath(const std::string& path, std::optional<Error>& refusal) const {
  TRY(checkAvailable());
  return opened_.itemFS->oauthTokenIsValidAtPath(path, refusal);
}

}  // namespace kiv
