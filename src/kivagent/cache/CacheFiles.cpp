/*
 * Reads backup sets and storage locations off the names in the cache, and walks or deletes
 * directories. Both visiting files and deleting run on walk(), which wraps fts and hands its
 * entries to a callback. Callers lend the error count, so that one count can cover many calls. A
 * stop ends a walk without an error, so a caller that needs whole results must look at the token
 * afterwards.
 */
#include "kivagent/cache/CacheFiles.h"

#include <fts.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <memory>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/read/CachedFile.h"
#include "core/base/KivAgentConstants.h"
#include "core/base/ZoLog.h"
#include "core/io/Files.h"

namespace kiv {

std::string cacheRoot() {
  return KivAgentConstants::shared().applicationSupportDir + "/cache.noindex";
}

std::string CachedBackupSet::key() const {
  return fmt::format("{}/{}", storageLocationDbId, backupSetUUID);
}

std::string CachedBackupSet::cacheDir() const {
  return CachedFile::cacheDirForStorageLocationDbId(storageLocationDbId, backupSetUUID);
}

std::string CachedBackupSet::filesDir() const {
  return fmt::format("{}/files/{}", cacheDir(), backupSetUUID);
}

std::vector<CachedBackupSet> cachedBackupSets() {
  std::vector<CachedBackupSet> sets;
  uint64_t errorCount = 0;
  const auto backupsDir = cacheRoot() + "/backups";
  for (const auto& name : sortedNamesInDirectory(backupsDir, errorCount))
    if (const auto dbId = storageLocationDbIdFromDirName(name))
      for (auto& uuid : sortedNamesInDirectory(backupsDir + "/" + name, errorCount))
        if (BackupSetPaths::isBackupSetUUID(uuid)) sets.push_back({*dbId, std::move(uuid)});
  return sets;
}

// The whole name must be a number: "12" gives 12, while "", "12a", "-3" and a number too large for
// 64 bits give nothing.
std::optional<int64_t> storageLocationDbIdFromDirName(std::string_view name) {
  int64_t dbId = 0;
  const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), dbId);
  if (error != std::errc() || end != name.data() + name.size() || name.starts_with('-')) return {};
  return dbId;
}

bool isRenamedForDeletion(std::string_view name) {
  constexpr size_t kUUIDLength = 36;
  // A bare UUID is the name of a live directory, so something must stand before it.
  return name.size() > kUUIDLength && BackupSetPaths::isBackupSetUUID(name.substr(name.size() - kUUIDLength));
}

bool isDirectory(const std::string& path) {
  struct stat status;
  return ::stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

std::vector<std::string> sortedNamesInDirectory(const std::string& path, uint64_t& errorCount) {
  auto names = contentsOfDirectory(path);
  if (!names) {
    // A plain file may have a name that looks like a directory's, so this too counts as empty.
    if (names.error().isNotFound() || names.error().code() == posix::kENOTDIR) return {};
    LOG_ERROR("error listing {}: {}", path, names.error());
    ++errorCount;
    return {};
  }
  std::ranges::sort(*names);
  return *std::move(names);
}

// Directories come twice, before and after what is in them.
static void walk(const std::string& directory, const std::stop_token& stop, uint64_t& errorCount,
                 const std::function<void(const FTSENT&)>& visit) {
  char* const roots[] = {const_cast<char*>(directory.c_str()), nullptr};
  // FTS_NOCHDIR matters because the current directory belongs to the whole process, and other
  // threads run meanwhile.
  const std::unique_ptr<FTS, int (*)(FTS*)> tree(::fts_open(roots, FTS_PHYSICAL | FTS_NOCHDIR | FTS_XDEV, nullptr),
                                                 ::fts_close);
  while (tree) {
    const FTSENT* entry = ::fts_read(tree.get());  // even after a stop: a tree closed unread leaks
    if (!entry || stop.stop_requested()) return;
    const bool failed = entry->fts_info == FTS_DNR || entry->fts_info == FTS_ERR || entry->fts_info == FTS_NS;
    if (!failed) {
      visit(*entry);
    } else if (entry->fts_errno != ENOENT) {
      LOG_ERROR("{}", posixError(entry->fts_errno, fmt::format("error reading {}", entry->fts_path)));
      ++errorCount;
    }
  }
}

void forEachFileBelow(const std::string& directory, const std::stop_token& stop, uint64_t& errorCount,
                      const VisitFile& visit) {
  walk(directory, stop, errorCount, [&](const FTSENT& entry) {
    if (entry.fts_info != FTS_F) return;
    const std::string_view path(entry.fts_path, entry.fts_pathlen);
    // For "/c/3", "/c/3/a/b" becomes "a/b". If the root is a file, its path is as long as the
    // directory's, and the minimum keeps substr() in range.
    visit(path.substr(std::min(path.size(), directory.size() + 1)), *entry.fts_statp);
  });
}

void deleteDirectory(const std::string& path, const std::stop_token& stop, uint64_t& errorCount) {
  walk(path, stop, errorCount, [&](const FTSENT& entry) {
    // On the first visit (FTS_D) a directory still has its contents, so it is removed on the
    // second. A file that can't be deleted makes its parent directories fail as well, and each of
    // them is counted.
    if (entry.fts_info == FTS_D || ::remove(entry.fts_path) == 0 || errno == ENOENT) return;
    LOG_ERROR("{}", posixError(errno, fmt::format("failed to delete {}", entry.fts_path)));
    ++errorCount;
  });
}

}  // namespace kiv
