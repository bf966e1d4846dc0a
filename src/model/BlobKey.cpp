#include "model/BlobKey.h"

#include "core/base/ZoLog.h"
#include "core/crypto/Encoding.h"
#include "model/DocumentFields.h"

namespace kiv {

static void fields(auto& key, auto&& visit) {
  visit("storageType", key.storageType);
  visit("archiveId", key.archiveId);
  visit("archiveSize", key.archiveSize);
  visit("archiveUploadedDate", key.archiveUploadedDate);
  visit("stretchEncryptionKey", key.stretchEncryptionKey);
  visit("compressionType", key.compressionType);
}

Result<BlobKey> BlobKey::withSHA1(std::string_view sha1) {
  const Bytes bytes = TRY(hexStringToData(sha1));
  if (bytes.size() != 20)
    return fail("BlobKeyErrorDomain", -1, fmt::format("invalid sha1 '{}' for BlobKey (must be 20 bytes)", sha1));
  BlobKey key;
  key.sha1 = hexStringWithData(bytes);
  return key;
}

std::string BlobKey::description() const {
  const std::string type =
      storageType == kStandard ? "Standard"
      : storageType == kS3Glacier
          ? "S3Glacier"
          : fmt::format("Glacier,archiveId={},archiveSize={},archiveUploadedDate={}", archiveId.value_or("(null)"),
                        archiveSize, archiveUploadedDate ? wholeSecondsSince1970(*archiveUploadedDate) : 0);
  return fmt::format("<BlobKey sha1={},type={},stretchedkey={},compression={}>", sha1, type,
                     stretchEncryptionKey ? "YES" : "NO", compressionType);
}

BlobKey BlobKey::fromJSON(const Json& json) {
  const std::string sha1 = json::text(json, "sha1").value_or("");
  auto valid = withSHA1(sha1);
  if (!valid) LOG_ERROR("error parsing sha1 '{}'", sha1);
  BlobKey key = std::move(valid).value_or(BlobKey());
  fields(key, ReadDocument{json});
  return key;
}

Json BlobKey::toJSON() const {
  Json json = {{"sha1", sha1}};
  fields(*this, WriteDocument{json});
  return json;
}

}  // namespace kiv
