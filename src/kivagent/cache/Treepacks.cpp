/*
 * Reads from a backup set's index which tree packs there are, and how much of each the next backup
 * will need. For the latter it starts at the trees of the newest records and follows the
 * references between trees downwards, step by step, adding up counts and bytes by pack.
 */
#include "kivagent/cache/Treepacks.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_set>

#include "backupset/format/BackupRecord.h"
#include "backupset/index/Names.h"

namespace kiv {

// Packs still being written are in the result too, with committed false.
Result<std::vector<Treepack>> treepacks(Database& index) {
  return index.inDatabase([](Connection& db) {
    return allRows(db.query("SELECT rd.path, pf.filename, pf.id, pf.committed, pf.length FROM pack_files pf, "
                            "relative_dirs rd WHERE rd.id = pf.relative_dir_id AND rd.path LIKE '%/treepacks/%'"),
                   [](const Statement& row) {
                     return Treepack{row.integer(2), row.integer(3) != 0, pathOf(row), row.unsignedInteger(4)};
                   });
  });
}

// Records that share the newest date all count, and UNION drops a record that is newest both ways.
// With complete records of 800 and 900, an incomplete one of 1000 and an unreadable one of 2000,
// the trees are those of 1000 and 900.
static Result<std::vector<int64_t>> latestTrees(Connection& db) {
  return allRows(
      db.query("WITH readable AS (SELECT * FROM backup_records WHERE unreadable = 0 AND date_created < ?) "
               "SELECT DISTINCT referred_to_tree_id FROM backup_record_tree_refs WHERE backup_record_id IN ("
               "SELECT id FROM readable WHERE (backup_folder_uuid, date_created) IN "
               "(SELECT backup_folder_uuid, MAX(date_created) FROM readable GROUP BY 1) "
               "UNION SELECT id FROM readable WHERE is_complete = 1 AND (backup_folder_uuid, date_created) IN "
               "(SELECT backup_folder_uuid, MAX(date_created) FROM readable WHERE is_complete = 1 GROUP BY 1))",
               BackupRecord::beginOfFuture()),
      [](const Statement& row) { return row.integer(0); });
}

Result<std::map<int64_t, TreesOfPack>> treesNeededByNextBackupByPackFile(Database& index) {
  constexpr size_t kTreesPerStep = 10'000;
  std::map<int64_t, TreesOfPack> packs;
  std::vector<int64_t> waiting = TRY(index.inDatabase(latestTrees));
  // Holds each tree ever put in waiting, so a tree with several parents is counted once and the
  // loop ends.
  std::unordered_set<int64_t> reached(waiting.begin(), waiting.end());
  while (!waiting.empty()) {
    const auto first = waiting.end() - static_cast<ptrdiff_t>(std::min(waiting.size(), kTreesPerStep));
    // One JSON array, such as [1,2], takes one SQL parameter for any number of ids.
    const auto ids = fmt::format("[{}]", fmt::join(first, waiting.end(), ","));
    waiting.erase(first, waiting.end());
    TRY(index.inDatabase([&](Connection& db) -> Result<> {
      auto pack = TRY(db.query("SELECT pack_file_id, COUNT(*), SUM(length) FROM trees "
                               "WHERE id IN (SELECT value FROM json_each(?)) GROUP BY pack_file_id",
                               ids));
      while (TRY(pack.next())) {
        // A pack can come up again in a later step, hence the sums.
        auto& trees = packs[pack.integer(0)];
        trees.count += pack.unsignedInteger(1);
        trees.bytes += pack.unsignedInteger(2);
      }
      auto child = TRY(db.query("SELECT referred_to_tree_id FROM tree_tree_refs "
                                "WHERE referring_tree_id IN (SELECT value FROM json_each(?))",
                                ids));
      while (TRY(child.next()))
        if (reached.insert(child.integer(0)).second) waiting.push_back(child.integer(0));
      return {};
    }));
  }
  return packs;
}

}  // namespace kiv
