#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "core/base/Result.h"

namespace kiv {

// Names an object of a version-5 backup, and says how to turn its stored form back into its bytes.
struct BlobKey {
  // Storage types: an object or part of a pack; an archive of a vault; the same as 1 with S3's storage class GLACIER.
  static constexpr uint32_t kStandard = 1, kGlacier = 2, kS3Glacier = 3;

  std::string sha1;  // 40 lower-case hexadecimal digits
  uint32_t storageType = kStandard;
  std::optional<std::string> archiveId;  // this and the next two: only of an object that is an archive by itself
  uint64_t archiveSize = 0;
  std::optional<Date> archiveUploadedDate;
  bool stretchEncryptionKey = false;  // encryption version 1: encrypted with the salted key
  int32_t compressionType = 0;        // 0 none, 1 gzip, 2 LZ4; others count as none

  // A key with this name, and defaults for all else. Fails when the text isn't 20 bytes in hexadecimal.
  static Result<BlobKey> withSHA1(std::string_view sha1);

  bool operator==(const BlobKey&) const = default;
  // Whether both name the same object.
  bool isEqualToBlobKey(const BlobKey& other) const {
    return sha1 == other.sha1 && stretchEncryptionKey == other.stretchEncryptionKey;
  }
  std::string description() const;  // for logs

  // An invalid name is logged and becomes an empty one, which no object has.
  static BlobKey fromJSON(const Json& json);
  Json toJSON() const;
};

}  // namespace kiv
