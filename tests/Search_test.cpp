#include <fmt/format.h>
#include <gmock/gmock.h>

#include <fstream>

#include "TestRuns.h"
#include "kivagent/restore/SearchJob.h"

namespace kiv {
namespace {

SearchJob::Results resultsOf(SearchJob& job) {
  SearchJob::Results all{};
  while (!all.searchIsComplete) {
    auto [results, searchIsComplete] = job.popResults();
    EXPECT_LE(results.size(), 1000) << "one answer must not fill the memory";
    all.searchIsComplete = searchIsComplete;
    std::ranges::move(results, std::back_inserter(all.results));
    std::this_thread::yield();
  }
  return all;
}

TEST(Search, FindsFilesInEveryBackupOfEveryPlan) {
  TestRuns plain, encrypted("secret");
  for (TestRuns* runs : {&plain, &encrypted}) {
    std::filesystem::create_directories(runs->source() + "/Reports");
    std::ofstream(runs->source() + "/Reports/a report.txt") << "content";
    ASSERT_EQ(runs->run().errorCount, 0);
  }
  std::ofstream(plain.source() + "/new") << "content";
  ASSERT_EQ(plain.run().errorCount, 0);

  BackupPlan neverRan = plain.plan, withoutLocation = plain.plan, withoutIndex = plain.plan;
  neverRan.planUUID = withoutIndex.planUUID = "11234567-89AB-CDEF-0123-456789ABCDEF";
  withoutIndex.lastBackedUp = now();
  withoutLocation.storageLocationDbId = -1;
  const auto locationWithDbId = [&](int64_t dbId) -> Result<StorageLocation> {
    for (const TestRuns* runs : {&plain, &encrypted})
      if (runs->storageLocation.dbId == dbId) return runs->storageLocation;
    return fail("Test", -2, "no such location");
  };
  SearchJob job({plain.plan, encrypted.plan, neverRan, withoutIndex, withoutLocation}, "report", locationWithDbId,
                plain.storage());
  std::multiset<std::string> found;
  for (const SearchResult& result : resultsOf(job).results)
    found.insert(result.error ? result.error->description()
                              : fmt::format("{} {}", result.storageLocationDbId == plain.storageLocation.dbId ? 1 : 2,
                                            result.relativePath));
  EXPECT_THAT(found, testing::UnorderedElementsAre(testing::HasSubstr("after its next run"), "1 /Reports", "1 /Reports",
                                                   "1 /Reports/a report.txt", "1 /Reports/a report.txt", "2 /Reports",
                                                   "2 /Reports/a report.txt", "no such location"));

  std::filesystem::create_directory(plain.source() + "/many");
  for (int i = 0; i < 1500; ++i) std::ofstream(fmt::format("{}/many/page {}", plain.source(), i)) << i;
  ASSERT_EQ(plain.run().errorCount, 0);
  SearchJob pages({plain.plan}, "page", locationWithDbId, plain.storage());
  std::this_thread::sleep_for(std::chrono::milliseconds(300));  // so that most of the results wait
  EXPECT_EQ(resultsOf(pages).results.size(), 1500);

  SearchJob stopped(
      {plain.plan}, "report",
      [&](int64_t dbId) {
        stopped.cancel();
        return locationWithDbId(dbId);
      },
      plain.storage());
  const auto results = resultsOf(stopped).results;
  ASSERT_EQ(results.size(), 1);
  EXPECT_EQ(results[0].error->code(), -7);
}

}  // namespace
}  // namespace kiv
