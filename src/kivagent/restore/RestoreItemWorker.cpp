#include "kivagent/restore/RestoreItemWorker.h"

#include "core/base/Sleep.h"
#include "core/base/ZoLog.h"

namespace kiv {

constexpr uint64_t kLongestChunk = 50'000'000;  // of any chunker

RestoreItemWorker::RestoreItemWorker(RestorePass& pass, size_t id)
    : pass(pass), id(id), buffers(fmt::format("RestoreItemWorker {}", id)), dtd_(&pass) {}

void RestoreItemWorker::run() {
  while (const auto item = pass.stack.pop(pass.stopToken(), id)) item->process(*this);
}

Result<ByteView> RestoreItemWorker::readBlob(const BlobLoc& named, uint64_t fileSize) {
  ArchiveRetriever& archive = *pass.restore.archive;
  const auto isWaitedFor = [](const Result<ByteView>& blob) { return !blob && blob.error().code() == code::kArchived; };
  TRY(pass.opShouldContinue());
  const BlobLoc blobLoc = TRY(pass.restore.source->locate(named, &pass));
  const auto read = [&] {
    // The limit is not for trees, which are read with the same buffers and may be longer.
    const uint64_t before = std::exchange(buffers.longestPlaintext, std::max(fileSize, kLongestChunk));
    auto blob = archive.read(blobLoc, buffers, &dtd_, &pass);
    buffers.longestPlaintext = before;
    return blob;
  };
  auto blob = read();
  if (!isWaitedFor(blob)) return blob;

  ++pass.restore.waitingForArchive;
  while (isWaitedFor(blob) && !pass.stopForRequests()) {
    LOG_INFO("waiting for object: {}", *blobLoc.relativePath);
    archive.request(blobLoc, &pass);
    if (!sleepUntil(pass.stopToken(), std::chrono::steady_clock::now() + archive.pause)) break;
    blob = read();
  }
  --pass.restore.waitingForArchive;
  TRY(pass.opShouldContinue());
  return blob;
}

void RestoreItemWorker::requestArchivedObjects(const Node& node) {
  const auto request = [&](const BlobLoc& blobLoc) {
    if (!pass.stopRequested() && pass.restore.archive->request(blobLoc, &pass)) ++pass.restore.objectsRequested;
  };
  for (const BlobLoc& blobLoc : node.dataBlobLocs) request(blobLoc);
  for (const BlobLoc& blobLoc : node.xattrsBlobLocs) request(blobLoc);
  if (node.aclBlobLoc) request(*node.aclBlobLoc);
}

}  // namespace kiv
