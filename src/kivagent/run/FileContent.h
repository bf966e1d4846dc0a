#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "backupset/write/Chunker.h"
#include "kivagent/run/BackupRunnerFolder.h"

namespace kiv {

class BackupItemWorker;

// The content of one file on its way into the backup set. The chunks are read one after the other, each by the worker
// that then stores it. While there are more, they are on offer in the pass's stack, so that one large file keeps all
// workers busy that have nothing else to do.
class FileContent final : public std::enable_shared_from_this<FileContent> {
 public:
  FileContent(std::unique_ptr<Chunker> chunker, BackupRunnerFolder& folder, std::string path)
      : chunker_(std::move(chunker)), folder_(folder), path_(std::move(path)) {}

  // Called once, by the worker that opened the file. On return nobody reads it any more, whatever the result.
  Result<std::vector<BlobLoc>> put(BackupItemWorker& worker);
  // Called by a worker that took this from the stack, maybe when put() has returned already. Stores one chunk. False
  // when none is left.
  bool help(BackupItemWorker& worker) { return putChunk(worker, true); }

  bool wasUploaded() const { return wasUploaded_; }  // after put()

 private:
  bool putChunk(BackupItemWorker& worker, bool isHelp);
  bool hasMoreChunks() const { return result_ && chunker_->hasMoreChunks(); }

  const std::unique_ptr<Chunker> chunker_;
  BackupRunnerFolder& folder_;
  const std::string path_;

  std::mutex mutex_;  // guards all below, and is held while a chunk is read
  std::condition_variable chunkEnded_;
  std::vector<BlobLoc> blobLocs_;  // in the file's order
  size_t chunksInHand_ = 0;
  bool isOnOffer_ = false;
  bool wasUploaded_ = false;
  Result<> result_;  // the first error
};

}  // namespace kiv
