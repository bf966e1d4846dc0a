#pragma once

#include <cstdint>
#include <string>

#include "backupset/format/Shared.h"
#include "core/base/Json.h"
#include "core/base/Result.h"

namespace kiv {

class TreeInput;

// Where one stored blob lies, and how to turn the stored form back into its bytes. Never changed once shared.
//
//   blobIdentifier        StringIO
//   isPacked              BooleanIO
//   isLargePack           BooleanIO    tree version 2 and later
//   relativePath          StringIO
//   offset, length        UInt64
//   stretchEncryptionKey  BooleanIO
//   compressionType       UInt32
struct BlobLoc {
  static constexpr int32_t kNone = 0, kGzip = 1, kLZ4 = 2;  // compressionType

  std::string blobIdentifier;  // lower-case hexadecimal
  bool isPacked = false;       // in a pack file together with others
  bool isLargePack = false;
  // The path of the file that holds the object, below the storage location. Thousands of locations name one pack: hand
  // the same Shared to all of them.
  Shared<std::string> relativePath;
  uint64_t offset = 0;
  uint64_t length = 0;  // of the stored form
  bool stretchEncryptionKey = true;
  int32_t compressionType = kLZ4;

  bool operator==(const BlobLoc&) const = default;
  std::string description() const;  // for logs

  static Result<BlobLoc> read(TreeInput& from);
  void write(Bytes& to) const;
  static Result<BlobLoc> fromJSON(const Json& json);
  Json toJSON() const;
};

}  // namespace kiv
