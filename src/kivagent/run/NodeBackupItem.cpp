#include "kivagent/run/NodeBackupItem.h"

#include "kivagent/run/BackupItemWorker.h"
#include "kivagent/run/FileContent.h"

namespace kiv {
namespace {

constexpr uint64_t kLeastHoles = 65'536;   // fewer bytes are not worth a list
constexpr std::chrono::minutes kYoung{3};  // longer than a page of a file stays dirty, also on battery

// Some stored nodes have whole seconds.
bool isSameTime(Timespec stored, Timespec found) {
  return stored.seconds == found.seconds && (stored.nanoseconds == 0 || stored.nanoseconds == found.nanoseconds);
}

// The change time counts, too: programs can put back the modification time, but not the change time. After a command
// such as chown -R, two files may agree in all these, and one may then take the other's place. So the inode number
// counts as well. Only where that may be new does the time of creation tell that it is the same file.
bool isUnchanged(const Node& node, const NodeBackupItem& item) {
  return !node.isTree() && (node.mac_st_mode & S_IFMT) == (item.mode & S_IFMT) && node.itemSize == item.size &&
         isSameTime(node.modificationTime, item.modificationTime) && isSameTime(node.changeTime, item.changeTime) &&
         (node.mac_st_ino == item.ino || (isSameTime(node.creationTime, item.creationTime) &&
                                          !(item.directory && item.directory->keepsInodeNumbers())));
}

// Builds the new node of one file or link.
class Reader {
 public:
  Reader(BackupItemWorker& worker, const NodeBackupItem& item, std::string path)
      : worker_(worker),
        run_(worker.runState()),
        item_(item),
        folder_(*item.folder),
        source_(item.source()),
        path_(std::move(path)) {}

  Result<Node> read() {
    if (S_ISLNK(item_.mode)) return readLink();
    const RunProgress::Upload upload(run_.progress, folder_.realLocalPath(path_), item_.size);
    auto node = readFile();
    // The file became shorter while it was read. Its new size is the one to store.
    if (!node && node.error().isErrorWithDomain(BufferedInputStream::errorDomain, BufferedInputStream::kEndedEarly))
      node = readFile();
    if (node && item_.wasDataless) run_.evictor.enqueueLocalPath(folder_.realLocalPath(path_));
    if (node && wasUploaded_) {
      ++run_.progress.filesUploaded;
      if (run_.request.plan.includeFileListInActivityLog)
        run_.log.writeLine("Uploaded " + folder_.realLocalPath(path_));
    }
    return node;
  }

 private:
  Result<Node> readLink() {
    const Source::Link link = TRY(source_.readLink(item_.name()));
    Node node{.dataBlobLocs = {TRY(worker_.putBlob(bytesOf(link.target), path_, folder_)).blobLoc},
              .itemSize = link.status.size,
              .containedFilesCount = 1};
    return nodeWithStatus(std::move(node), link.status, link.attributes);
  }

  // The node gets the status that the file had before its first byte was read. So if the file changes meanwhile, the
  // next run sees another time or size, and reads it again.
  Result<Node> readFile() {
    const auto file = TRY(source_.openFile(item_.name()));
    FileStatus status = TRY(file->status());
    Node node{.itemSize = status.size, .containedFilesCount = 1};
    if (status.size >= kLeastHoles && status.blocks * 512 < status.size) setHoles(node, file->holes());
    node.dataBlobLocs = TRY(putContent(*file, status.size));
    const FileStatus after = TRY(file->status());
    if (after.size != status.size || after.modificationTime != status.modificationTime)
      run_.log.writeLine("Changed while it was being read: " + folder_.realLocalPath(path_));
    // A file that has changed just now may change once more without a new time: within one step of the file system's
    // clock, through a memory map, or in one long write. So a slightly different time is stored, and the next run reads
    // the file again.
    if (const Date changed = dateFromTimespec(status.changeTime); changed > std::min(run_.startDate, now()) - kYoung)
      status.changeTime = timespecOf(changed + std::chrono::nanoseconds(1));
    return nodeWithStatus(std::move(node), status, file->attributes());
  }

  Result<std::vector<BlobLoc>> putContent(Source::File& file, uint64_t size) {
    const PreparedRun& prepared = worker_.prepared();
    const auto content = std::make_shared<FileContent>(
        ChunkerFactory::chunkerForInputStream(file, prepared.config.chunkerVersion, prepared.slfs->provider(), size),
        folder_, path_);
    auto blobLocs = content->put(worker_);
    wasUploaded_ |= content->wasUploaded();
    return blobLocs;
  }

  static void setHoles(Node& node, std::vector<Hole> holes) {
    uint64_t length = 0;
    for (const Hole& hole : holes) length += hole.length;
    if (length < kLeastHoles) return;
    node.isSparse = true;
    node.sparseLogicalSize = node.itemSize;
    node.holes = std::move(holes);
  }

  Result<Node> nodeWithStatus(Node node, const FileStatus& status, const Source::Attributes& attributes) {
    worker_.describe(node, status, item_.directory ? item_.directory->nodeOfEntry(item_.index).get() : nullptr);
    if (item_.directory && item_.directory->volumeIsAway()) node.winAttrs = Node::kBehindMountPoint;
    TRY(worker_.putAttributes(node, status, attributes, folder_, path_));
    return node;
  }

  BackupItemWorker& worker_;
  Run& run_;
  const NodeBackupItem& item_;
  BackupRunnerFolder& folder_;
  Source& source_;
  const std::string path_;
  bool wasUploaded_ = false;
};

}  // namespace

Source& NodeBackupItem::source() const {
  return directory ? directory->directory() : folder->source();
}

const std::string& NodeBackupItem::name() const {
  return directory ? directory->nameOfEntry(index) : Source::kFolder;
}

void NodeBackupItem::process(BackupItemWorker& worker) const {
  Run& run = worker.runState();
  std::shared_ptr<const Node> node;
  if (directory)
    node = directory->nodeOfEntry(index);
  else if (folder->latestBackupRecord)
    node = folder->latestBackupRecord->node;

  // Other items, such as devices and pipes, are never read.
  const bool isReadable = S_ISREG(mode) || S_ISLNK(mode);
  if (isReadable &&
      (!node || !isUnchanged(*node, *this) || run.validates() || worker.prepared().writer->hasLostData(*node))) {
    const std::string path = directory ? directory->relativePathOfEntry(index) : "/";
    auto read = worker.retryingTimeouts(path, [&] { return Reader(worker, *this, path).read(); });
    if (read) {
      node = std::make_shared<const Node>(*std::move(read));
    } else {
      const bool isKept = node && directory && run.request.plan.keepDeletedFiles && !node->isTree();
      node = isKept ? std::make_shared<const Node>(node->copyWithDeleted(true)) : nullptr;
      Error error = read.error();
      if (directory && !error.isNotFound())
        if (auto last = directory->lastNodeOnVolume(worker, name()))  // the entry's own copy may be distrusted
          node = directory->nodeOfEntry(index) ? directory->nodeOfEntry(index) : std::move(last);
      if (wasDataless)
        error = error.errorWithModifiedDescription("Unable to materialize dataless file: " + error.description())
                    .with("NSUnderlyingError", std::make_shared<const Error>(error));
      const auto status = source().statusOf(name());
      if (directory && !status && status.error().isNotFound()) directory->entryHasVanished();
      run.errors.errorOccurred(error, *folder, path, status);
    }
  }
  run.progress.bytesScanned += size;
  ++run.progress.filesScanned;
  TreeBackupItem::finish(worker, *folder, directory, index, std::move(node));
}

}  // namespace kiv
