#include "core/io/FDInputStream.h"

#include <poll.h>
#include <sys/stat.h>

#include <algorithm>

#include "core/io/SystemCall.h"

namespace kiv {

namespace {

bool isRegularFile(int descriptor) {
  struct stat status;
  return ::fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode);
}

}  // namespace

FDInputStream::FDInputStream(int descriptor, std::string label, Timeout timeout)
    : descriptor_(descriptor), label_(std::move(label)), timeout_(timeout), isFile_(isRegularFile(descriptor)) {}

FDInputStream::FDInputStream(Descriptor descriptor, std::string label, Timeout timeout)
    : FDInputStream(descriptor.get(), std::move(label), timeout) {
  owned_ = std::move(descriptor);
}

FDInputStream::FDInputStream(Descriptor descriptor, std::string label, Range range)
    : FDInputStream(std::move(descriptor), std::move(label)) {
  range_ = range;
}

std::string FDInputStream::description() const {
  const auto range = range_ ? fmt::format(" offset={} length={}", range_->offset, range_->length) : "";
  return fmt::format("<FDInputStream fd={}{} {}", descriptor_, range, label_);
}

Result<size_t> FDInputStream::read(ByteSpan into) {
  if (range_) into = into.first(std::min<uint64_t>(into.size(), range_->length));
  if (into.empty()) return 0;
  if (!isFile_) TRY(waitUntilReadable());
  const ssize_t count =
      TEMP_FAILURE_RETRY(range_ ? ::pread(descriptor_, into.data(), into.size(), static_cast<off_t>(range_->offset))
                                : ::read(descriptor_, into.data(), into.size()));
  if (count < 0) return callFailed("read", label_, "failed to read from " + label_);
  if (range_) *range_ = {range_->offset + count, range_->length - count};
  return static_cast<size_t>(count);
}

Result<> FDInputStream::waitUntilReadable() {
  pollfd waited{.fd = descriptor_, .events = POLLIN};
  const int milliseconds = timeout_ ? static_cast<int>(timeout_->count()) : -1;
  const int ready = static_cast<int>(TEMP_FAILURE_RETRY(::poll(&waited, 1, milliseconds)));
  if (ready < 0) return callFailed("poll", label_, "failed to wait for " + label_);
  if (ready == 0) return fail("InputStreamErrorDomain", code::kReadTimeout, "read timeout");
  return {};
}

}  // namespace kiv
