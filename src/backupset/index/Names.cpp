#include "backupset/index/Names.h"

#include "core/base/Text.h"

namespace kiv {

namespace {

Result<int64_t> selectOrInsert(Connection& db, std::string_view select, std::string_view insert, std::string_view text,
                               DBLStats* stats, DBLStats::Bucket bucket) {
  const auto start = stats ? DBLStats::start() : DBLStats::Start();
  auto row = TRY(db.query(select, text));
  const bool found = TRY(row.next());
  if (!found) TRY(db.execute(insert, text));
  const int64_t dbId = found ? row.integer(0) : db.lastInsertRowId();
  if (stats) stats->recordBucket(bucket, start, found);
  return dbId;
}

}  // namespace

Result<int64_t> selectOrInsertDbIdForName(Connection& db, std::string_view name, DBLStats* stats) {
  return selectOrInsert(db, "SELECT id FROM names WHERE name = ?", "INSERT INTO names (name) VALUES (?)", name, stats,
                        DBLStats::kNameLookup);
}

Result<int64_t> selectOrInsertDbIdForRelativeDirWithPath(Connection& db, std::string_view path, DBLStats* stats) {
  return selectOrInsert(db, "SELECT id FROM relative_dirs WHERE path = ?",
                        "INSERT INTO relative_dirs (path) VALUES (?)", path, stats, DBLStats::kRelativeDirLookup);
}

std::string pathOf(const Statement& row) {
  return stringByAppendingPathComponent(row.textView(0), row.textView(1));
}

Result<std::vector<std::string>> paths(Result<Statement> query) {
  return allRows(std::move(query), pathOf);
}

}  // namespace kiv
