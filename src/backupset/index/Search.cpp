#include "backupset/index/Search.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <map>

namespace kiv {

namespace {

// The path from a tree down to a hit. The search extends it upwards, until it reaches the records.
struct SearchResultBuilder {
  int64_t topTreeId;
  std::string relativePath;
};

// The size of a page: enough for few statements, and few enough to keep in memory.
constexpr size_t kEnough = 1000;

// Entries of trees, in the order of what they refer to. Only the first blob of a file counts, so that it is found once.
constexpr std::string_view kEntries[] = {
    "SELECT referred_to_unpacked_blob_id, referring_tree_id, name_id FROM tree_unpacked_blob_refs "
    "WHERE referred_to_unpacked_blob_id > ? AND blob_index = 0 ORDER BY referred_to_unpacked_blob_id",
    "SELECT referred_to_packed_blob_id, referring_tree_id, name_id FROM tree_packed_blob_refs "
    "WHERE referred_to_packed_blob_id > ? AND blob_index = 0 ORDER BY referred_to_packed_blob_id",
    "SELECT referred_to_tree_id, referring_tree_id, name_id FROM tree_tree_refs "
    "WHERE referred_to_tree_id > ? ORDER BY referred_to_tree_id",
};

struct Page {
  std::vector<SearchResultBuilder> builders;
  int64_t lastReferredToId;
};

// The next page of entries that have one of the names. Entries that refer to the same object are all on one page.
// Looking up the name of every entry would take ten times as long.
Result<Page> matches(Connection& db, std::string_view entries, int64_t afterReferredToId,
                     const std::vector<int64_t>& nameDbIds) {
  Page page{.lastReferredToId = afterReferredToId};
  auto entry = TRY(db.query(entries, afterReferredToId));
  while (TRY(entry.next())) {
    if (!std::ranges::binary_search(nameDbIds, entry.integer(2))) continue;
    if (page.builders.size() >= kEnough && entry.integer(0) != page.lastReferredToId) break;
    page.lastReferredToId = entry.integer(0);
    auto name = TRY(db.query("SELECT name FROM names WHERE id = ?", entry.integer(2)));
    if (TRY(name.next())) page.builders.push_back({entry.integer(1), "/" + name.text(0)});
  }
  return page;
}

struct Hit {
  std::string backupRecordRelativePath;
  std::string relativePath;
};

// Follows the paths up to the records, each of which is a hit. There can be any number of hits where directories are in
// others more than once.
Result<std::vector<Hit>> nextHits(Connection& db, std::vector<SearchResultBuilder>& stack) {
  std::vector<Hit> hits;
  while (!stack.empty() && hits.size() < kEnough) {
    const auto builder = std::move(stack.back());
    stack.pop_back();
    auto parents = TRY(allRows(db.query("SELECT ttr.referring_tree_id, names.name FROM tree_tree_refs ttr, names "
                                        "WHERE ttr.referred_to_tree_id = ? AND names.id = ttr.name_id",
                                        builder.topTreeId),
                               [&](const Statement& row) {
                                 return SearchResultBuilder{row.integer(0), "/" + row.text(1) + builder.relativePath};
                               }));
    if (!parents.empty()) {
      std::ranges::move(parents, std::back_inserter(stack));
      continue;
    }
    auto record = TRY(db.query("SELECT br.relative_path FROM backup_records br, backup_record_tree_refs brtr "
                               "WHERE brtr.referred_to_tree_id = ? AND br.id = brtr.backup_record_id",
                               builder.topTreeId));
    while (TRY(record.next())) hits.push_back({record.text(0), builder.relativePath});
  }
  return hits;
}

}  // namespace

Result<> searchFor(BackupSetDB& index, const std::string& text, const RecordReader& recordReader,
                   int64_t storageLocationDbId, BackupSetDBSearchDelegate& delegate) {
  const auto nameDbIds = TRY(index.inDatabase([&](Connection& db) {
    return allRows(db.query("SELECT id FROM names WHERE name LIKE ? AND name NOT LIKE '%/acl' "
                            "AND name NOT LIKE '%/xattrs' ORDER BY id",
                            "%" + text + "%"),
                   [](const Statement& row) { return row.integer(0); });
  }));
  std::map<std::string, std::shared_ptr<const BackupRecord>> records;  // null: deleted since it was indexed
  const auto report = [&](Hit hit) -> Result<> {
    const auto [record, isNew] = records.try_emplace(hit.backupRecordRelativePath);
    if (isNew) {
      auto read = recordReader(record->first);
      if (!read && !read.error().isNotFound()) return fail(read.error());
      if (read) record->second = std::make_shared<const BackupRecord>(*std::move(read));
    }
    if (!record->second) return {};
    return delegate.backupSetDBSearchResultFound({.backupRecord = record->second,
                                                  .relativePath = std::move(hit.relativePath),
                                                  .storageLocationDbId = storageLocationDbId});
  };

  for (const auto entries : kEntries) {
    Page page{.lastReferredToId = std::numeric_limits<int64_t>::min()};
    size_t found = 0;
    do {
      page =
          TRY(index.inDatabase([&](Connection& db) { return matches(db, entries, page.lastReferredToId, nameDbIds); }));
      found = page.builders.size();
      std::ranges::reverse(page.builders);  // nextHits() begins with the last one
      while (!page.builders.empty())
        for (auto& hit : TRY(index.inDatabase([&](Connection& db) { return nextHits(db, page.builders); })))
          TRY(report(std::move(hit)));
    } while (found >= kEnough);
  }
  return {};
}

}  // namespace kiv
