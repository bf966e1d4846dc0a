#include "kivagent/restore/RestoreJob.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unicode/normlzr.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <span>

#include "backupset/earlier/Kiv5KeySet.h"
#include "backupset/format/BackupConfig.h"
#include "backupset/format/BackupSetPaths.h"
#include "backupset/read/Kiv5PackRecord.h"
#include "backupset/read/PlanKeySet.h"
#include "core/base/LocalFormats.h"
#include "core/base/Text.h"
#include "core/base/WithinMemory.h"
#include "core/base/ZoLog.h"
#include "kivagent/restore/Kiv5RestoreSource.h"
#include "kivagent/restore/TemporaryName.h"
#include "kivagent/restore/TreeRestoreItem.h"
#include "platform/NoIdleSleep.h"
#include "storage/shares/NetworkVolumes.h"

namespace kiv {

constexpr std::string_view kErrorDomain = RestorePass::errorDomain;

RestoreJob::RestoreJob(RestoreRequest request, const RestoreServices& services, JobHost& host)
    : request_(std::move(request)),
      services_(services),
      destination_(stringByDeletingTrailingSlash(json::text(request_.destinationParams, "path").value_or(""))),
      job_(ActivityLogger::kRestore, request_.activity, kErrorDomain, host, [this](Activity& now) { describe(now); }),
      restore_{.job = job_,
               .manner = Kiv5RestoreSource::isNeededFor(request_.backupRecord) ? kKiv5RestoreManner : kRestoreManner,
               .overwriteExistingFiles = request_.overwriteExistingFiles,
               .requestor = request_.requestor,
               .isFromNetworkShare = request_.backupRecord.localPath.value_or("").starts_with("//"),
               .agentStart = services_.recordsInUse.createdDate} {
  const BackupRecord& record = request_.backupRecord;
  recordInUse_.emplace(services_.recordsInUse, RecordsInUse::Key(request_.storageLocation.dbId.value_or(0),
                                                                 record.backupPlanUUID, record.relativePath()));
}

void RestoreJob::run() {
  NoIdleSleep noIdleSleep;
  noIdleSleep.activate();
  job_.begin("Restore");
  writeHeader();
  if (const auto restored = withinMemory([this] { return restore(); }); !restored)
    restore_.errorOccurred(restored.error());
  recordInUse_.reset();
  job_.log.writeLine("Kiv restore activity ended");
  if (request_.storageLocation.managed && restore_.manner.storesLog && slfs_) saveLog();
  job_.end();
}

void RestoreJob::writeHeader() {
  std::string selection;
  if (restore_.manner.namesSelection)
    selection = (request_.selectedRelativePaths.empty() ? "" : request_.selectedRelativePaths.front()) + " ";
  job_.log.writeLine("Restoring from " + request_.storageLocation.nameAndDescription());
  if (request_.backupRecord.creationDate)
    job_.log.writeLine("Restoring from backup record created " + logTextFromDate(*request_.backupRecord.creationDate));
  if (!request_.backupRecord.isComplete)
    job_.log.writeLine("This backup never finished; files may be missing from it");
  else if (request_.backupRecord.errorCount() > 0)
    job_.log.writeLine("This backup had errors; files that it lacks may be in an older one");
  job_.log.writeLine(fmt::format("Restoring {}to {}", selection, destination_));
}

void RestoreJob::describe(Activity& activity) const {
  activity.countOfBytes = activity.countOfBytesUploaded = restore_.bytesProcessed;
  activity.countOfFiles = activity.countOfFilesUploaded = restore_.filesProcessed;
  activity.totalBytes = totalBytes_;
  activity.totalFiles = totalFiles_;
  const uint64_t requested = restore_.objectsRequested;
  if (activity.finishedDate)
    activity.message = "Activity ended";
  else if (restore_.requestsArchivedObjects)
    activity.message =
        fmt::format("{} ({} object{} requested)", restore_.manner.requestingObjects, requested, plural(requested));
  else if (restore_.waitingForArchive > 0)
    activity.message = "Waiting for Glacier objects to become downloadable";
  else
    activity.message = "Restoring";
}

void RestoreJob::saveLog() {
  const auto saved = job_.log.saveToStorageLocationFS(*slfs_, {}, decryptor_.get(), encryptor_.get());
  job_.log.writeLine(saved ? "Saved activity log to storage location"
                           : "Failed to save activity log to storage location: " + saved.error().description());
}

// --- Opening the backup set ---

Result<> RestoreJob::restore() {
  const std::string mountPoint = json::text(request_.destinationParams, "mountPoint").value_or("");
  if (mountPoint.starts_with("//")) TRY(mountDestination(mountPoint));
  if (!destination_.starts_with("/") || destination_.starts_with("//"))
    return fail(kErrorDomain, -1, fmt::format("not an absolute path of this computer: {:?}", destination_));
  if (request_.selectedRelativePaths.empty()) return fail(kErrorDomain, -1, "no relative paths specified");

  StorageLocation location = request_.storageLocation;
  slfs_ = TRY(StorageLocationFS::open(location, services_.storage, &job_));
  const auto source = TRY(Kiv5RestoreSource::isNeededFor(request_.backupRecord) ? openKiv5() : openRecord());
  std::unique_ptr<ArchiveRetriever> archive;
  if (services_.makeArchiveRetriever)
    archive = services_.makeArchiveRetriever({location, *slfs_, source->reader, source->containsGlacierArchives,
                                              request_.destinationParams, request_.activity.uuid,
                                              restore_.manner.cacheDirectory});
  if (!archive) archive = std::make_unique<ArchiveRetriever>(source->reader);
  restore_.source = source.get();
  restore_.archive = archive.get();

  auto result = archive->prepare(&job_);
  if (result) result = runPasses();
  archive->finish();
  return result;
}

// For a share, only the last component of "path" counts: the directory to restore into. The rest is for messages.
Result<> RestoreJob::mountDestination(const std::string& uncPath) {
  const std::string relativePath = stringByAppendingPathComponent(
      json::text(request_.destinationParams, "relativePath").value_or(""), lastPathComponent(destination_));
  TRY(StorageLocationFS::checkRelativePath(relativePath));
  share_ = TRY(acquireNetworkVolume(services_.storage.networkVolumes, uncPath));
  restore_.givenPath = stringByDeletingLastPathComponent(destination_);
  destination_ = stringByAppendingPathComponent(share_->mountPoint(), relativePath);
  restore_.mountedPath = stringByDeletingLastPathComponent(destination_);
  return {};
}

// Without the configuration, or with a damaged one, files can still be restored.
static Result<BackupConfig> readConfig(const StorageLocationFS& slfs, const BackupSetPaths& paths, ActivityJob& job) {
  const auto data = slfs.contentsOfFileAtRelativePath(paths.backupConfig(), nullptr, &job);
  if (!data && !data.error().isNotFound()) return fail(data.error());
  const auto config = BackupConfig::fromData(data.value_or(Bytes()));
  if (config) return config;
  job.log.writeLine("Doing without backupconfig.json: " + (data ? config.error() : data.error()).description());
  return BackupConfig();
}

Result<std::unique_ptr<RestoreSource>> RestoreJob::openRecord() {
  const BackupRecord& record = request_.backupRecord;
  const std::string& backupSetUUID = record.backupPlanUUID;
  const BackupConfig config = TRY(readConfig(*slfs_, BackupSetPaths(backupSetUUID), job_));
  // The set is encrypted if it has keys. The configuration is not asked: anybody may have changed that plain file.
  auto keySet = openPlanKeySet(*slfs_, backupSetUUID, request_.planDbId, services_.storage.secrets, &job_,
                               request_.encryptionPassword);
  if (keySet || !keySet.error().isNotFound() || request_.encryptionPassword)
    std::tie(encryptor_, decryptor_) = TRY(cryptorsFor(std::move(keySet)));
  if (!record.node) return fail(kErrorDomain, -1, "/ not found in the backup record");
  return std::make_unique<BackupRecordSource>(record.node, *slfs_, backupSetUUID, decryptor_.get(),
                                              config.containsGlacierArchives);
}

Result<std::unique_ptr<RestoreSource>> RestoreJob::openKiv5() {
  if (!services_.kiv5Indexes) return fail(kErrorDomain, -1, "backups of version 5 can't be restored here");
  const BackupRecord& record = request_.backupRecord;
  KeySet keySet = TRY(openKiv5KeySet(*slfs_, record.backupPlanUUID, request_.planDbId, services_.storage.secrets, &job_,
                                     request_.encryptionPassword));
  decryptor_ = TRY(Decryptor::create(std::make_shared<const KeySet>(keySet)));
  Kiv5Bucket bucket = TRY(Kiv5Bucket::read(*slfs_, record.backupPlanUUID, record.backupFolderUUID, keySet, &job_));
  job_.log.writeLine("Refreshing pack-index cache");
  const auto open = [&](bool anew) -> Result<std::unique_ptr<RestoreSource>> {
    const auto cached = TRY(services_.kiv5Indexes->cacheIndexes(request_.storageLocation, bucket,
                                                                Kiv5CacheJob::opened(keySet), &job_, {}, anew));
    // The blobs of a skipped pack may be needed by nobody, or be in other packs, too.
    for (const Error& error : cached.packErrors) job_.log.writeLine("Skipping a pack: " + error.description());
    return Kiv5RestoreSource::open(*slfs_, bucket, keySet, *decryptor_, BlobKey::fromJSON(record.kiv5TreeBlobKey),
                                   &job_);
  };
  auto source = open(false);
  if (!source && source.error().code() == kNoPackRecord) return open(true);
  return source;
}

// --- Passes ---

Result<> RestoreJob::runPasses() {
  std::error_code ignored;
  destinationWasThere_ = std::filesystem::is_directory(destination_, ignored);
  bool needsRequests =
      restore_.source->needsRequests || restore_.archive->needsRequests(request_.backupRecord.storageClass);
  do {
    if (needsRequests) {
      job_.log.writeLine("Requesting Glacier objects be made downloadable");
      restore_.requestsArchivedObjects = true;
      const auto requested = runPass(true);
      restore_.requestsArchivedObjects = false;
      if (!requested.has_value()) return fail(requested.error());
      TRY(job_.opShouldContinue());
      job_.log.writeLine("Finished requesting Glacier objects. Waiting for objects to become downloadable.");
      restore_.requestedArchivedObjects = true;
    }
    needsRequests = TRY(runPass(false));  // true once at most
    TRY(job_.opShouldContinue());
  } while (needsRequests);
  return restore_.syncToDisk();
}

// Names from a Mac have "ü" as "u" and a mark, which nobody can type.
static std::string adviceOnName(const std::string& name, const Tree& tree) {
  const auto typed = icu::UnicodeString::fromUTF8(name);
  for (const Tree::Child& child : tree.children()) {
    UErrorCode status = U_ZERO_ERROR;
    if (icu::Normalizer::compare(typed, icu::UnicodeString::fromUTF8(child.name), 0, status) == 0 && U_SUCCESS(status))
      return ". Another only looks the same; copy its name from here: " + child.name;
  }
  return {};
}

Result<bool> RestoreJob::runPass(bool requestsArchivedObjects) {
  // While archived objects were awaited, the share may have gone, and left its mount point as a local directory.
  if (share_) TRY(share_->perform([this] { return share_->checkMounted(); }));
  const bool withFullPaths = json::text(request_.destinationParams, "restoreOption") == "original";
  const auto selections = RestoreSelection::forPaths(request_.selectedRelativePaths, withFullPaths);
  const auto nodes = TRY(selectedNodes(selections));
  totalBytes_ = totalFiles_ = 0;
  for (const auto& node : nodes) {
    totalBytes_ += node->itemSize;
    totalFiles_ += node->containedFilesCount;
  }
  std::vector<NodeRestoreItem> items = TRY(selectedItems(selections, nodes, !requestsArchivedObjects));
  RestorePass pass(restore_, requestsArchivedObjects);
  pass.run(std::move(items));
  return pass.wasStoppedForRequests();
}

Result<std::vector<std::shared_ptr<const Node>>> RestoreJob::selectedNodes(
    const std::vector<RestoreSelection>& selections) {
  BufferSet buffers("restore job");
  std::vector<std::shared_ptr<const Node>> nodes;
  std::vector<Tree> trees;  // above the last node; as paths are sorted, most are above the next node, too
  std::span<const std::string> previous;
  for (const RestoreSelection& selection : selections) {
    const std::span<const std::string> components = selection.components;
    const auto common = std::ranges::mismatch(previous, components).in1 - previous.begin();
    if (std::ssize(trees) > common + 1) trees.erase(trees.begin() + common + 1, trees.end());
    previous = components;

    std::shared_ptr<const Node> node = restore_.source->root();
    for (size_t i = 0; i < components.size(); ++i) {
      if (i == trees.size() && node->isTree())
        trees.push_back(TRY(restore_.source->directory(*node->treeBlobLoc, buffers, &job_)).tree);
      node = i < trees.size() ? trees[i].childNodeWithName(components[i]) : nullptr;
      if (!node)
        return fail(kErrorDomain, -1,
                    fmt::format("{} not found in the {}{}", components[i], restore_.manner.searched,
                                i < trees.size() ? adviceOnName(components[i], trees[i]) : ""));
    }
    nodes.push_back(std::move(node));
  }
  return nodes;
}

bool RestoreJob::destinationIsUnfinished(const Node& directory) const {
  const Descriptor destination(::open(destination_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  return TreeRestoreItem::isUnfinished(destination.get(), directory);
}

Result<std::vector<NodeRestoreItem>> RestoreJob::selectedItems(const std::vector<RestoreSelection>& selections,
                                                               const std::vector<std::shared_ptr<const Node>>& nodes,
                                                               bool makesDirectories) {
  std::string root = destination_;
  std::map<std::vector<std::string>, std::vector<Tree::Child>> childrenByDirectory;
  for (size_t i = 0; i < selections.size(); ++i) {
    std::vector<std::string> directory = selections[i].destination;
    std::string name;
    if (!directory.empty()) {
      name = std::move(directory.back());
      directory.pop_back();
    } else {
      // If the destination is a directory already, the selected item becomes an entry of it. But the whole backed-up
      // folder, or a directory with the destination's name, is restored into it directly, and a file with that name
      // replaces it. A directory that an interrupted restore has left is the selected one itself.
      const auto& components = selections[i].components;
      std::string oldPath = request_.backupRecord.localPath.value_or("");
      for (const std::string& component : components) oldPath = stringByAppendingPathComponent(oldPath, component);
      const std::string ownName = lastPathComponent(oldPath);
      restore_.isToOldPath = destination_ == oldPath;
      name = lastPathComponent(destination_);
      if (!destinationWasThere_ || (nodes[i]->isTree() ? destinationIsUnfinished(*nodes[i]) : name == ownName))
        root = stringByDeletingLastPathComponent(destination_);
      else
        name = nodes[i]->isTree() && (components.empty() || name == ownName) ? "." : ownName;
    }
    childrenByDirectory[directory].push_back({std::move(name), nodes[i]});
  }

  std::vector<NodeRestoreItem> items;
  for (auto& [components, children] : childrenByDirectory) {
    auto opened = openDirectory(root, makesDirectories ? std::optional(request_.requestor) : std::nullopt);
    if (!opened && (makesDirectories || !opened.error().isNotFound())) return fail(opened.error());
    Descriptor directory = opened ? *std::move(opened) : Descriptor();
    std::string path = root;
    for (const std::string& component : components) {  // no link is followed here
      path = slashed(path) + component;
      const bool isNew = makesDirectories && ::mkdirat(directory.get(), component.c_str(), 0755) == 0;
      if (makesDirectories && !isNew && errno != EEXIST)
        return fail(posixError(errno, "failed to make directory " + path));
      directory =
          Descriptor(::openat(directory.get(), component.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
      if (makesDirectories && !directory) return fail(posixError(errno, "failed to open directory " + path));
      if (isNew) ::fchown(directory.get(), request_.requestor.uid, request_.requestor.gid);
    }
    if (makesDirectories && !std::ranges::all_of(children, [](const auto& child) { return child.node->isTree(); }))
      TemporaryName::removeOld(directory.get(), restore_.agentStart);
    Tree selected(std::move(children));
    const size_t count = selected.children().size();
    const auto item = std::make_shared<TreeRestoreItem>(std::move(directory), std::move(path), std::move(selected));
    if (makesDirectories) item->renameWhatDiffersByCase(restore_);
    for (size_t index = 0; index < count; ++index) items.push_back({item, index});
  }
  return items;
}

}  // namespace kiv
