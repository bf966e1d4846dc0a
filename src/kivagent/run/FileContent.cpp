#include "kivagent/run/FileContent.h"

#include "core/base/WithinMemory.h"
#include "kivagent/run/BackupItemWorker.h"

namespace kiv {

Result<std::vector<BlobLoc>> FileContent::put(BackupItemWorker& worker) {
  while (putChunk(worker, false)) {
  }
  std::unique_lock lock(mutex_);
  chunkEnded_.wait(lock, [this] { return chunksInHand_ == 0; });
  TRY(std::move(result_));
  return std::move(blobLocs_);
}

bool FileContent::putChunk(BackupItemWorker& worker, bool isHelp) {
  const RunControl& control = worker.runState().control;
  Buffer& buffer = worker.buffers().plaintextBuffer;

  std::unique_lock lock(mutex_);
  if (!hasMoreChunks()) return false;
  std::optional<MemoryAllowance::Chunk> memory;
  if (chunker_->longestChunk() > MemoryAllowance::kSmallChunk)
    memory.emplace(worker.prepared().writer->memory(), worker.buffers(), chunker_->longestChunk(), control.stopToken());
  const auto length = chunker_->readChunkIntoBuffer(buffer);
  if (!length) {
    result_ = fail(length.error());
    return false;
  }
  const size_t number = blobLocs_.size();
  blobLocs_.emplace_back();
  ++chunksInHand_;
  // One offer at a time: then no more than one helper waits for memory while there may be other work.
  if (isHelp) isOnOffer_ = false;
  if (hasMoreChunks() && !std::exchange(isOnOffer_, true)) worker.pass().stack.pushLast(shared_from_this());
  lock.unlock();

  const auto store = [&]() -> Result<BackupSetWriter::PutBlob> {
    control.waitWhilePaused(control.stopToken());
    TRY(worker.runState().control.opShouldContinue());
    if (!worker.pass().freeSpace.isEnough()) return fail(FreeSpace::kNotEnough);
    return worker.putBlob(buffer.first(*length), path_, folder_, memory ? &*memory : nullptr);
  };
  auto put = withinMemory(store);  // no exception may escape, because others wait for the chunk's end
  memory.reset();                  // whoever reads the next chunk may wait for this memory, with the lock held

  lock.lock();
  if (put) {
    blobLocs_[number] = std::move(put->blobLoc);
    wasUploaded_ |= put->uploaded;
  } else if (result_) {
    result_ = fail(put.error());
  }
  if (--chunksInHand_ == 0) chunkEnded_.notify_all();
  return hasMoreChunks();
}

}  // namespace kiv
