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

  // What stands between "file://" and the slash at the end of the location: the computer's name. Else empty.
  std::string_view computer() const;

  static Kiv5Commit fromJSON(const Json& json);
  Json toJSON() const;  // has only the name and stretchEncryptionKey of the parent
};

}  // namespace kiv
