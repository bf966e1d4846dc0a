#include "kivagent/run/BackupRunnerFolder.h"

#include <fmt/format.h>

#include <algorithm>

#include "core/base/KivAgentConstants.h"
#include "core/base/Text.h"
#include "kivagent/run/RunControl.h"
#include "kivagent/source/APFSSnapshot.h"
#include "platform/MountTable.h"

namespace kiv {

static Result<FileStatus> firstStatus(Source& source) {
  // Opening the directory also mounts a volume that is only mounted on its first use.
  if (const auto directory = source.openDirectory("/")) return (*directory)->status();
  return source.statusOf("/");
}

BackupRunnerFolder::BackupRunnerFolder(BackupFolderPlan plan, Location location, std::unique_ptr<Source> source)
    : plan_(std::move(plan)),
      location_(std::move(location)),
      realLocalPath_(
          stringByDeletingTrailingSlash(stringByAppendingPathComponent(location_.mountPoint, location_.relativePath))),
      source_(std::move(source)),
      firstStatus_(firstStatus(*source_)) {
  mountPointInUse = std::make_shared<const std::string>(location_.mountPoint);
}

Result<std::unique_ptr<BackupRunnerFolder>> BackupRunnerFolder::create(BackupFolderPlan plan, Location location,
                                                                       std::unique_ptr<Source> source,
                                                                       const MountPoints& mountPoints) {
  std::unique_ptr<BackupRunnerFolder> folder(
      new BackupRunnerFolder(std::move(plan), std::move(location), std::move(source)));
  TRY(folder->addExclusions());
  folder->setMountPoints(mountPoints);
  return folder;
}

void BackupRunnerFolder::setMountPoints(const MountPoints& mountPoints) {
  const std::string start = slashed(realLocalPath_);
  const auto addTo = [&](std::vector<std::string>& relativePaths, const std::vector<std::string>& paths) {
    for (const std::string& path : paths)
      if (path != start && path.starts_with(start)) relativePaths.push_back(slashed(path.substr(start.size() - 1)));
  };
  addTo(slashedMountPoints_.pseudo, mountPoints.pseudo);
  addTo(slashedMountPoints_.volumes, mountPoints.volumes);
}

Result<> BackupRunnerFolder::addExclusions() {
  for (const auto& path : plan_.ignoredRelativePaths)
    if (!path.empty()) slashedIgnoredRelativePaths_.push_back(slashed(path.starts_with('/') ? path : "/" + path));

  // The agent's own data, wherever their volume is mounted, and files that macOS only pretends to have.
  for (const char* path :
       {"/dev", "/.nofollow", "/.noresolve", "Library/Application Support/KivAgent/cache.noindex",
        "Library/Application Support/KivAgentAPFS", "Library/Application Support/KivAgentAPFS.noindex",
        "Library/Application Support/KivAgentSMB", "Library/Application Support/KivProAgentUNC.noindex",
        "Library/Application Support/KivProAgent/cache.noindex", "Library/Application Support/KivProAgentAPFS.noindex"})
    excludeExpressions_.addWildcardString(path);
  const auto& constants = KivAgentConstants::shared();
  for (const std::string& path :
       {constants.applicationSupportDir + "/cache.noindex", constants.uncMountsDir, constants.apfsSnapshotMountsDir})
    excludeExpressions_.addWildcardString(path);
  excludeExpressions_.addWildcardString(std::string(APFSSnapshot::namePrefix) + "*");
  const auto isUsable = [&](const std::string& pattern, const ExcludeExpressions& alone) {
    if (!matchesAnyName(alone)) return true;
    unusableExclusions_.push_back(fmt::format("\"{}\" would exclude the whole folder", pattern));
    return false;
  };
  for (const auto& pattern : plan_.wildcardExcludes) {
    ExcludeExpressions alone;
    alone.addWildcardString(pattern);
    const bool isForDirectories = pattern.ends_with('/') && !pattern.starts_with('/');
    if (isUsable(pattern, alone))
      (isForDirectories ? directoryExpressions_ : excludeExpressions_).addWildcardString(pattern);
  }
  for (const auto& pattern : plan_.regexExcludes) {
    ExcludeExpressions alone;
    // One such as "^/home/anna/(?!Documents)" names what is wanted, and is meant to leave out the rest.
    const bool isMeant = pattern.contains('!');
    sparesNames_ |= isMeant;
    if (!isMeant && alone.addRegex(pattern) && !isUsable(pattern, alone)) continue;
    const auto added = excludeExpressions_.addRegex(pattern);
    if (!added && added.error().code() != ExcludeExpressions::kMatchesAll) return added;
    if (!added) unusableExclusions_.push_back(added.error().description());
  }
  if (plan_.skipTMExcludes)
    for (const char* name : {".Trash", ".Trashes"}) excludeExpressions_.addWildcardString(name);
  return {};
}

// Exclusions may leave out whole volumes. But one that matches all that can be in a smaller folder, such as "bin" in
// /home/robin, doesn't count there: whoever has chosen the folder wants its files.
bool BackupRunnerFolder::matchesAnyName(const ExcludeExpressions& exclusion) const {
  const auto isExcluded = [&](std::string_view name) { return exclusion.matches(realLocalPath_, name); };
  return location_.mountPoint != realLocalPath_ && isExcluded("") && isExcluded("a") && isExcluded(kUnheardOfName);
}

std::string BackupRunnerFolder::realLocalPath(const std::string& relativePath) const {
  if (relativePath == "/") return realLocalPath_;
  return realLocalPath_ == "/" ? relativePath : realLocalPath_ + relativePath;
}

Result<> BackupRunnerFolder::checkMounted(const Result<FileStatus>& root) const {
  // A share is mounted anew after each lost connection, and its source makes sure that it is mounted.
  const bool isOnShare = location_.mountPoint.starts_with("//");
  if (!root && (isOnShare || root.error().domain() == APFSSnapshot::errorDomain)) return fail(root.error());
  if (isOnShare) return {};
  // The folder may be gone, and its volume still there.
  const auto found = root ? root : FileStatus::ofPath(location_.mountPoint);
  if (found && firstStatus_ && found->isOnMountOf(*firstStatus_)) return {};
  // Each use of an automounted volume may mount it anew.
  if (found && firstStatus_ && found->dev == firstStatus_->dev && isAutomounted(location_.mountPoint)) return {};
  return fail(RunControl::errorDomain, location_.isOfOneUser ? -1 : code::kNotMounted, "Volume not mounted");
}

Result<> BackupRunnerFolder::checkSame() const {
  const auto root = source_->statusOf("/");
  TRY(checkMounted(root));
  // A file may be replaced as often as its owner likes: it was read as a whole.
  if (root && (!firstStatus_ || !firstStatus_->isDirectory() || root->isSameItemAs(*firstStatus_))) return {};
  return fail(RunControl::errorDomain, -1, "The folder was moved, replaced or deleted while it was backed up");
}

bool BackupRunnerFolder::itemIsExcluded(const std::string& directory, const std::string& name) const {
  if (!slashedIgnoredRelativePaths_.empty() || !slashedMountPoints_.pseudo.empty()) {
    const std::string item = slashed(directory) + name + "/";
    const auto isIn = [&](const std::string& path) { return item.starts_with(path); };
    if (std::ranges::any_of(slashedIgnoredRelativePaths_, isIn)) return true;
    for (const std::string& pseudo : slashedMountPoints_.pseudo)
      if (isIn(pseudo) && std::ranges::none_of(slashedMountPoints_.volumes, [&](const std::string& volume) {
            return volume.starts_with(pseudo) && (isIn(volume) || volume.starts_with(item));
          }))
        return true;
  }
  return excludeExpressions_.matches(realLocalPath(directory), name);
}

bool BackupRunnerFolder::volumeIsExcluded() const {
  if (std::ranges::count(slashedIgnoredRelativePaths_, "/")) return true;
  const std::string& path = location_.mountPoint;
  const std::string directory = stringByDeletingLastPathComponent(path), name = lastPathComponent(path);
  return path != "/" && path == realLocalPath_ &&
         (excludeExpressions_.matches(directory, name) || directoryExpressions_.matches(directory, name));
}

uint64_t BackupRunnerFolder::exclusionCount() const {
  return plan_.wildcardExcludes.size() + plan_.regexExcludes.size() + plan_.ignoredRelativePaths.size() +
         plan_.excludedDrives.size() + (plan_.skipTMExcludes ? 1 : 0);
}

void BackupRunnerFolder::addVanishedDir(const std::string& relativePath) {
  const std::lock_guard lock(mutex_);
  vanishedDirs_.addSubtreeRealPath(realLocalPath(relativePath));
}

ChangedDirSet BackupRunnerFolder::takeVanishedDirs() {
  const std::lock_guard lock(mutex_);
  return std::exchange(vanishedDirs_, {});
}

void BackupRunnerFolder::addBackupRecordError(BackupRecordError error) {
  const std::lock_guard lock(mutex_);
  backupRecordErrors_.push_back(std::move(error));
}

std::vector<BackupRecordError> BackupRunnerFolder::backupRecordErrors() const {
  const std::lock_guard lock(mutex_);
  return backupRecordErrors_;
}

}  // namespace kiv
