#include "core/crypto/SHA1Hash.h"

#include <filesystem>

#include "core/base/ZoLog.h"
#include "core/crypto/Digest.h"
#include "core/crypto/Encoding.h"
#include "core/io/FieldIO.h"
#include "core/io/FileInputStream.h"

namespace kiv {

static constexpr auto kSHA1 = Digest::Kind::sha1;

std::string SHA1Hash::hashData(ByteView data) {
  return hexStringWithData(Digest::of(kSHA1, {data}));
}
std::string SHA1Hash::hashData(ByteView salt, ByteView data) {
  return hexStringWithData(Digest::of(kSHA1, {salt, data}));
}

Result<std::string> SHA1Hash::hashStream(InputStream& stream) {
  Digest digest(kSHA1);
  TRY(digest.update(stream));
  return hexStringWithData(digest.finish());
}

Result<std::string> SHA1Hash::hashStream(InputStream& stream, uint64_t length) {
  Digest digest(kSHA1);
  const uint64_t count = TRY(digest.update(stream, length));
  if (count < length)
    return fail(errorDomain, -4,
                fmt::format("unexpected EOF in {} after {} of {} bytes", stream.description(), count, length));
  return hexStringWithData(digest.finish());
}

Result<std::string> SHA1Hash::hashFile(const std::string& path) {
  FileInputStream stream(path, 0, INT64_MAX);
  return hashStream(stream);
}

// Hashes what follows the header of a JPEG file's scan segment, without the end marker.
static Result<std::string> hashImageData(const std::string& path) {
  constexpr int kStartOfImage = 0xFFD8, kStartOfScan = 0xFFDA;
  const auto notAnImage = fail(SHA1Hash::errorDomain, -1, path + " is not a JPEG image");

  std::error_code error;
  const uint64_t fileLength = std::filesystem::file_size(path, error);
  if (error) return notAnImage;
  FileInputStream file(path, 0, fileLength);
  SimpleBufferedInputStream stream(file);
  auto read16 = [&]() -> Result<int> {
    uint8_t bytes[2];
    TRY(stream.readExactly(ByteSpan(bytes)));
    return bytes[0] << 8 | bytes[1];
  };

  int marker = TRY(read16());
  if (marker != kStartOfImage) return notAnImage;
  while (true) {
    marker = TRY(read16());
    const int segmentLength = TRY(read16());  // counts itself
    if (marker == kStartOfScan) break;
    if (segmentLength <= 2) return notAnImage;
    TRY(stream.readExactly(segmentLength - 2));
  }
  if (stream.bytesReceived() + 2 > fileLength) return notAnImage;
  return SHA1Hash::hashStream(stream, fileLength - 2 - stream.bytesReceived());
}

Result<std::string> SHA1Hash::hashPhoto(const std::string& path) {
  auto hash = hashImageData(path);
  return hash ? hash : hashFile(path);
}

}  // namespace kiv
