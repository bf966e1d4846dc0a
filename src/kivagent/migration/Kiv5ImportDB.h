#pragma once

#include <memory>
#include <optional>
#include <string>

#include "backupset/format/Node.h"
#include "core/sqlite/Database.h"
#include "model/BlobKey.h"

namespace kiv {

// Remembers which directories of version 5 a job has converted: their nodes, by the names of their trees. Begins empty,
// and deletes its file at the end.
//
//   {application support}/cache.noindex/kiv5import/kiv5import{activity}.db
class Kiv5ImportDB final {
 public:
  static constexpr std::string_view errorDomain = "Kiv5ImportDBErrorDomain";

  static Result<std::unique_ptr<Kiv5ImportDB>> open(const std::string& activityUUID);
  // Deletes the files that killed agents have left. Call before the first job.
  static void deleteEarlierFiles();
  ~Kiv5ImportDB();

  Result<std::optional<Node>> nodeForKiv5TreeBlobKey(const BlobKey& key);
  // Call only once for each key.
  Result<> insertNode(const Node& node, const BlobKey& key);

 private:
  explicit Kiv5ImportDB(std::unique_ptr<Database> database) : database_(std::move(database)) {}

  std::unique_ptr<Database> database_;
};

}  // namespace kiv
