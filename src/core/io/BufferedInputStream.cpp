#include "core/io/BufferedInputStream.h"

#include <fmt/format.h>

#include <algorithm>

#include "core/base/Utf8.h"

namespace kiv {

namespace {

constexpr uint64_t kMaximumLength = uint64_t{1} << 31;

}  // namespace

Result<size_t> BufferedInputStream::read(ByteSpan into) {
  if (available() == 0 && !into.empty()) return readDirect(into);
  return takeFromWindow(into);
}

Result<size_t> BufferedInputStream::readDirect(ByteSpan into) {
  setWindow(TRY(nextWindow()));
  return takeFromWindow(into);
}

size_t BufferedInputStream::takeFromWindow(ByteSpan into) {
  const size_t count = std::min(into.size(), available());
  if (count > 0) std::memcpy(into.data(), next_, count);
  next_ += count;
  return count;
}

void BufferedInputStream::setWindow(ByteView window) {
  next_ = window.data();
  end_ = next_ + window.size();
  windowsReceived_ += window.size();
}

Result<size_t> BufferedInputStream::readUntilFull(ByteSpan into) {
  size_t received = 0;
  while (received < into.size()) {
    const size_t count = TRY(read(into.subspan(received)));
    if (count == 0) break;
    received += count;
  }
  return received;
}

std::unexpected<Error> BufferedInputStream::endedAfter(uint64_t received, uint64_t wanted) const {
  return fail(errorDomain, kEndedEarly,
              fmt::format("{} EOF after {} of {} bytes received", description(), received, wanted));
}

Result<> BufferedInputStream::readExactlyAcrossWindows(ByteSpan into) {
  const size_t received = TRY(readUntilFull(into));
  if (received < into.size()) return endedAfter(received, into.size());
  return {};
}

Result<Bytes> BufferedInputStream::readExactly(uint64_t length) {
  if (length > kMaximumLength)
    return fail("InputStreamErrorDomain", -1, fmt::format("absurd length {} requested", length));
  if (length <= available()) {
    Bytes bytes(next_, next_ + length);
    next_ += length;
    return bytes;
  }
  Bytes bytes;
  while (bytes.size() < length) {
    const size_t before = bytes.size();
    bytes.resize(std::min<uint64_t>(length, std::max<size_t>(2 * before, 1 << 20)));
    const size_t received = before + TRY(readUntilFull(ByteSpan(bytes).subspan(before)));
    if (received < bytes.size()) return endedAfter(received, length);
  }
  return bytes;
}

Result<uint8_t> BufferedInputStream::readByte() {
  if (available() == 0) setWindow(TRY(nextWindow()));
  if (available() == 0) return fail(errorDomain, kEndedEarly, description() + " EOF");
  return *next_++;
}

Result<std::string> BufferedInputStream::readLine() {
  std::string line;
  for (;;) {
    if (available() == 0) setWindow(TRY(nextWindow()));
    if (available() == 0) return endedAfter(0, 1);
    const uint8_t* lineFeed = std::find(next_, end_, '\n');
    line.append(next_, lineFeed);
    if (lineFeed == end_) {
      next_ = end_;
      continue;
    }
    next_ = lineFeed + 1;
    if (!isUTF8(line)) return fail(errorDomain, -1, description() + " line is not UTF-8");
    return line;
  }
}

SimpleBufferedInputStream::SimpleBufferedInputStream(InputStream& underlying) : underlying_(underlying) {}

std::string SimpleBufferedInputStream::description() const {
  return fmt::format("<SimpleBufferedInputStream {}>", underlying_.description());
}

Result<ByteView> SimpleBufferedInputStream::nextWindow() {
  const size_t count = TRY(underlying_.read(buffer_));
  return ByteView(buffer_, count);
}

Result<size_t> SimpleBufferedInputStream::readDirect(ByteSpan into) {
  if (into.size() <= sizeof buffer_) return BufferedInputStream::readDirect(into);
  const size_t count = TRY(underlying_.read(into));
  windowsReceived_ += count;
  return count;
}

DataInputStream::DataInputStream(ByteView data, std::string description)
    : data_(data), description_(std::move(description)) {
  rewindStream();
}

std::string DataInputStream::description() const {
  return fmt::format("<DataInputStream: {} bytes: {}>", data_.size(), description_);
}

void DataInputStream::rewindStream() {
  windowsReceived_ = 0;
  setWindow(data_);
}

Result<ByteView> DataInputStream::readInPlace(uint64_t length) {
  if (length > available()) return fail(readExactly(length).error());
  const ByteView bytes(next_, length);
  next_ += length;
  return bytes;
}

Result<ByteView> DataInputStream::nextWindow() {
  return ByteView(end_, size_t{0});
}

}  // namespace kiv
