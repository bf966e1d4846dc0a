#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string_view>

#include "core/io/Buffer.h"
#include "core/io/BufferedInputStream.h"
#include "model/Provider.h"

namespace kiv {

// Cuts one file's contents into the blobs that are stored. Belongs to one worker. Reads exactly the file size it was
// made with; a file that ends before that fails with BufferedInputStream::kEndedEarly.
class Chunker {
 public:
  Chunker(InputStream& inputStream, uint64_t fileSize, uint64_t maxChunkSize)
      : stream_(inputStream), fileSize_(fileSize), maxChunkSize_(maxChunkSize) {}
  virtual ~Chunker() = default;

  virtual std::string_view chunkerName() const = 0;
  uint64_t longestChunk() const { return std::min(maxChunkSize_, fileSize_); }
  bool hasMoreChunks() const { return chunkedBytes_ < fileSize_; }
  // Puts the next chunk at the start of the buffer; the answer is its length.
  virtual Result<uint64_t> readChunkIntoBuffer(Buffer& buffer) = 0;

 protected:
  SimpleBufferedInputStream stream_;
  const uint64_t fileSize_;
  const uint64_t maxChunkSize_;
  uint64_t chunkedBytes_ = 0;
};

// Everybody who writes into a set must cut the same file in the same way, or its chunks are not found again.
struct ChunkerFactory {
  // The version is the backup set's, the provider that of its storage location.
  static std::unique_ptr<Chunker> chunkerForInputStream(InputStream& inputStream, int32_t chunkerVersion,
                                                        const Provider& provider, uint64_t fileSize);
};

}  // namespace kiv
