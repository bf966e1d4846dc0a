#include "backupset/index/Search.h"

#include "backupset/index/TestIndex.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class SearchTest : public TestIndex, public BackupSetDBSearchDelegate {
 protected:
  // Records 1 and 2 have the root trees 1 and 2; both have the tree 3 as "Documents". The root tree of record 3 is 3,
  // too.
  SearchTest() {
    execute(R"(
      INSERT INTO names VALUES (1, 'Documents'), (2, 'a_doc.txt'), (3, 'a_doc.txt/acl'), (4, 'Music'), (5, 'abcdoc.txt');
      INSERT INTO tree_tree_refs VALUES (1, 1, 3), (2, 1, 3), (2, 4, 4);
      INSERT INTO tree_packed_blob_refs VALUES (3, 2, 0, 1), (3, 2, 1, 2), (3, 3, 0, 3);
      INSERT INTO tree_unpacked_blob_refs VALUES (4, 5, 0, 1);
      INSERT INTO backup_records (id, backup_folder_uuid, relative_path, date_created, is_complete) VALUES
        (1, 'f', 'r1', 1, 1), (2, 'f', 'r2', 2, 1), (3, 'g', 'r3', 3, 1);
      INSERT INTO backup_record_tree_refs VALUES (1, 1), (2, 2), (3, 3);)");
  }

  Result<> backupSetDBSearchResultFound(SearchResult result) override {
    if (++found_ == stopAt_) return fail("SearchJobErrorDomain", -7, "abort requested");
    EXPECT_EQ(result.storageLocationDbId, 5);
    hits_.push_back(*result.backupRecord->localPath + result.relativePath);
    return {};
  }

  Result<> search(const std::string& text) {
    hits_.clear();
    const auto read = [&](const std::string& path) -> Result<BackupRecord> {
      if (path == unreadable_) return fail("TestErrorDomain", unreadableCode_, "can't read " + path);
      // Others can use the index meanwhile.
      EXPECT_TRUE(db_->isInitialized().has_value());
      return BackupRecord{.localPath = path};
    };
    return searchFor(*db_, text, read, 5, *this);
  }

  std::vector<std::string> hits_;
  int found_ = 0, stopAt_ = -1;
  std::string unreadable_;
  int64_t unreadableCode_ = 0;
};

TEST_F(SearchTest, FindsEachEntryOnceInEachRecord) {
  ASSERT_TRUE(search("DOC"));
  EXPECT_THAT(hits_, UnorderedElementsAre("r1/Documents", "r2/Documents", "r1/Documents/a_doc.txt",
                                          "r2/Documents/a_doc.txt", "r2/Music/abcdoc.txt"));
  ASSERT_TRUE(search("a_cdoc"));
  EXPECT_THAT(hits_, ElementsAre("r2/Music/abcdoc.txt"));
  ASSERT_TRUE(search("acl"));
  EXPECT_THAT(hits_, IsEmpty());
  ASSERT_TRUE(search("'"));
  EXPECT_THAT(hits_, IsEmpty());
}

TEST_F(SearchTest, FindsManyEntries) {
  // More entries than one page holds, many of them with the same content.
  execute(R"(
    WITH RECURSIVE n(i) AS (SELECT 100 UNION ALL SELECT i + 1 FROM n WHERE i < 3599)
      INSERT INTO names SELECT i, 'many' || i FROM n;
    INSERT INTO tree_packed_blob_refs SELECT 3, id, 0, iif(id BETWEEN 1000 AND 2500, 1000, id) FROM names WHERE id >= 100;)");
  ASSERT_TRUE(search("many"));
  EXPECT_EQ(hits_.size(), 2 * 3500);
  EXPECT_EQ(std::set(hits_.begin(), hits_.end()).size(), hits_.size());
}

// Forty directories, each in the one before under two names.
TEST_F(SearchTest, TellsWhatItFindsWhileThereIsMore) {
  execute(R"(
    WITH RECURSIVE n(i) AS (SELECT 100 UNION ALL SELECT i + 1 FROM n WHERE i < 139)
      INSERT INTO tree_tree_refs SELECT i, name, i + 1 FROM n, (SELECT 1 AS name UNION SELECT 4);
    INSERT INTO names VALUES (9, 'deepest');
    INSERT INTO tree_packed_blob_refs VALUES (140, 9, 0, 9);
    INSERT INTO backup_record_tree_refs VALUES (1, 100);)");
  stopAt_ = 5000;
  EXPECT_EQ(search("deepest").error().code(), -7);
}

TEST_F(SearchTest, EndsWithTheFirstError) {
  stopAt_ = 2;
  EXPECT_EQ(search("doc").error().code(), -7);
  EXPECT_EQ(hits_.size(), 1);

  unreadable_ = "r1";
  unreadableCode_ = -1;
  EXPECT_EQ(search("Documents").error().code(), -1);
  // A record that is not found may have been deleted since the search began.
  unreadableCode_ = -2;
  EXPECT_TRUE(search("Documents"));
  EXPECT_THAT(hits_, ElementsAre("r2/Documents"));
}

}  // namespace
}  // namespace kiv
