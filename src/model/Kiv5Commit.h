#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Date.h"
#include "model/BlobKey.h"

namespace kiv {

// A file that a version-5 backup could not store.
struct CommitFailedFile {
  std::optional<std::string> path;
  std::optional<std::string> errorMessage;

  bool operator==(const CommitFailedFile&) const = default;
  static CommitFailedFile fromJSON(const Json& json);
  Json toJSON() const;
};

// One version-5 backup of one folder. Never changed once shared.
struct Kiv5Commit {
  int32_t commitVersion = 0;  // not in JSON
  std::optional<std::string> author;
  std::optional<std::string> comment;
  std::optional<BlobKey> parentCommitBlobKey;  // the backup before this one
  BlobKey treeBlobKey;                         // the folder's root tree
  std::optional<std::string> location;         // a URL: file://COMPUTER/PATH
  std::optional<Date> creationDate;
  std::vector<CommitFailedFile> commitFailedFiles;
  bool hasMissingNodes = false;
  bool isComplete = true;
  std::string bucketXMLData;  // the folder's settings, a property list; empty when there are none
  std::optional<std::string> kivVersion;

  // From a location that names nothing else; otherwise empty.
  std::string_view computer() const;

  static Kiv5Commit fromJSON(const Json& json);
  Json toJSON() const;  // of the parent only the name and stretchEncryptionKey
};

}  // namespace kiv
