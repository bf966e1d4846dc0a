#pragma once

#include <cstring>

#include "core/io/InputStream.h"

namespace kiv {

// Exact reads from a window of bytes in memory. A concrete stream only provides the next window, so that field codecs
// need no virtual call per field.
class BufferedInputStream : public InputStream {
 public:
  static constexpr std::string_view errorDomain = "SimpleBufferedInputStreamErrorDomain";
  static constexpr int64_t kEndedEarly = -4;

  Result<size_t> read(ByteSpan into) final;

  // Fails with kEndedEarly when the stream ends first.
  Result<> readExactly(ByteSpan into) {
    if (into.size() <= available()) [[likely]] {
      if (!into.empty()) std::memcpy(into.data(), next_, into.size());
      next_ += into.size();
      return {};
    }
    return readExactlyAcrossWindows(into);
  }
  // At most 2^31 bytes. Memory grows as bytes arrive: the length may come from a damaged file.
  Result<Bytes> readExactly(uint64_t length);
  Result<uint8_t> readByte();
  // Up to a line feed, which is left out. A last line without one is an error.
  Result<std::string> readLine();
  // How many bytes callers have got so far.
  uint64_t bytesReceived() const { return windowsReceived_ - available(); }

 protected:
  size_t available() const { return static_cast<size_t>(end_ - next_); }
  // Gives the next bytes when the window is used up; none at the end.
  virtual Result<ByteView> nextWindow() = 0;
  // Reads when the window is used up: from the next window, unless a stream reads straight into the caller's memory.
  virtual Result<size_t> readDirect(ByteSpan into);
  void setWindow(ByteView window);

  const uint8_t* next_ = nullptr;
  const uint8_t* end_ = nullptr;
  uint64_t windowsReceived_ = 0;  // bytes of all windows so far, and those read past them

 private:
  size_t takeFromWindow(ByteSpan into);
  Result<size_t> readUntilFull(ByteSpan into);  // fewer bytes only at the end
  Result<> readExactlyAcrossWindows(ByteSpan into);
  std::unexpected<Error> endedAfter(uint64_t received, uint64_t wanted) const;
};

// Reads ahead 4,096 bytes; larger reads go past the buffer.
class SimpleBufferedInputStream final : public BufferedInputStream {
 public:
  explicit SimpleBufferedInputStream(InputStream& underlying);
  std::string description() const override;

 private:
  Result<ByteView> nextWindow() override;
  Result<size_t> readDirect(ByteSpan into) override;
  InputStream& underlying_;
  uint8_t buffer_[4096];
};

// Reads bytes in memory, in place. They must outlive the stream.
class DataInputStream final : public BufferedInputStream {
 public:
  explicit DataInputStream(ByteView data, std::string description = {});
  std::string description() const override;
  void rewindStream();
  ByteView rest() const { return {next_, end_}; }
  // The next bytes, without copying them.
  Result<ByteView> readInPlace(uint64_t length);

 private:
  Result<ByteView> nextWindow() override;
  ByteView data_;
  std::string description_;
};

}  // namespace kiv
