#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "core/sqlite/Database.h"

// What a backup set's index knows of its tree packs. Each function takes several short looks instead of a long one,
// during which the index's log would grow beside a running backup.
namespace kiv {

struct Treepack {
  int64_t id = 0;
  bool committed = false;
  std::string relativePath;
  uint64_t length = 0;
};
Result<std::vector<Treepack>> treepacks(Database& index);

// The trees that the next backup will read: those of each folder's newest readable record, and of its newest complete
// one. The map's keys are the ids of the packs that hold them.
struct TreesOfPack {
  uint64_t count = 0, bytes = 0;
};
Result<std::map<int64_t, TreesOfPack>> treesNeededByNextBackupByPackFile(Database& index);

}  // namespace kiv
