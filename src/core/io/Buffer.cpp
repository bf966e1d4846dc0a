#include "core/io/Buffer.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>

#include "core/base/ZoLog.h"

namespace kiv {

namespace {

constexpr uint64_t kMaximum = 2'000'000'000;

// Getting fresh memory from the system in small pages takes longer than hashing and encrypting what is put there.
void useHugePages(void* bytes, uint64_t size) {
  ::madvise(bytes, size, MADV_HUGEPAGE);
}

}  // namespace

Buffer::Buffer(std::string description) : description_(std::move(description)), size_(kStep) {
  void* bytes = ::mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (bytes == MAP_FAILED) throw std::bad_alloc();
  bytes_ = static_cast<uint8_t*>(bytes);
  useHugePages(bytes_, size_);
}

Buffer::~Buffer() {
  ::munmap(bytes_, size_);
}

Result<> Buffer::grow() {
  const uint64_t size = size_ + kStep;
  if (size >= kMaximum) {
    LOG_ERROR("cannot grow the buffer size from {}", size_);
    return fail("BufferErrorDomain", -1, fmt::format("attempt to increase buffer beyond maximum size {}", kMaximum));
  }
  void* bytes = ::mremap(bytes_, size_, size, MREMAP_MAYMOVE);
  if (bytes == MAP_FAILED) return fail(posixError(errno, fmt::format("failed to grow buffer to {} bytes", size)));
  bytes_ = static_cast<uint8_t*>(bytes);
  size_ = size;
  useHugePages(bytes_, size_);
  LOG_INFO("BUFFER: GROW {} size={} '{}'", fmt::ptr(this), size_, description_);
  return {};
}

Result<> Buffer::growToAtLeast(uint64_t size) {
  while (size_ < size) TRY(grow());
  return {};
}

void Buffer::release(uint64_t keep) {
  if (keep >= size_) return;
  // Only whole pages can be given back; the rest of the last one kept is cleared by hand.
  const uint64_t page = static_cast<uint64_t>(::sysconf(_SC_PAGESIZE));
  const uint64_t firstPage = std::min((keep + page - 1) / page * page, size_);
  std::memset(bytes_ + keep, 0, firstPage - keep);
  if (firstPage < size_) ::madvise(bytes_ + firstPage, size_ - firstPage, MADV_DONTNEED);
}

BufferSet::BufferSet(const std::string& description)
    : plaintextBuffer(description + " plaintext"),
      compressedBuffer(description + " compressed"),
      encryptedCompressedBuffer(description + " encrypted+compressed") {}

void BufferSet::release(uint64_t keep) {
  for (Buffer* buffer : {&plaintextBuffer, &compressedBuffer, &encryptedCompressedBuffer}) buffer->release(keep);
  if (validationBufferSet) validationBufferSet->release(keep);
}

}  // namespace kiv
