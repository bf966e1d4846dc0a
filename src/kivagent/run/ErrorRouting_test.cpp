#include "kivagent/run/ErrorRouting.h"

#include <gtest/gtest.h>

#include "core/sqlite/Database.h"

namespace kiv {
namespace {

using Treatment = ErrorTreatment;

TEST(ErrorRouting, TreatsEachErrorByWhatItIsAbout) {
  const auto posix = [](int64_t code) { return Error(kPosixErrorDomain, code, "text"); };
  const struct {
    std::string name;
    Error error;
    ErrorContext context;
    Treatment::Kind kind = Treatment::keep;
    std::optional<std::string> stopReason = {};
    bool indexIsCorrupt = false;
  } cases[] = {
      {"unreadable", posix(posix::kEACCES), {ErrorSubject::content}},
      {"vanished", posix(posix::kENOENT), {ErrorSubject::content, true}, Treatment::drop},
      {"the storage lacks something", Error("S3ErrorDomain", -2, "text"), {ErrorSubject::content}},
      {"attributes not supported", posix(posix::kENOTSUP), {ErrorSubject::metadata}, Treatment::log},
      {"data not supported", posix(posix::kENOTSUP), {ErrorSubject::content}},
      {"cloud file", posix(posix::kEDEADLK), {ErrorSubject::content}},
      {"ignored cloud file", posix(posix::kEDEADLK), {ErrorSubject::content, false, true}, Treatment::skippedDataless},
      {"cancelled", Error(kURLErrorDomain, -999, "text"), {.runIsStopping = true}, Treatment::drop},
      {"stopped", Error("AnyErrorDomain", -7, "text"), {.runIsStopping = true}, Treatment::stopped},
      {"cancelled by another", Error(kURLErrorDomain, -999, "text")},
      {"stopped by another", Error("AnyErrorDomain", -7, "text")},
      {"busy index", Error(kSQLiteErrorDomain, 5, "text"), {}, Treatment::keep, "Database error: text"},
      {"corrupt index", Error(kSQLiteErrorDomain, 11, "text"), {}, Treatment::keep, "Database error: text", true},
      {"the agent's own database", Error(kSQLiteErrorDomain, 11, "text"), {ErrorSubject::agent}},
      {"server away", Error(kURLErrorDomain, -1004, "text"), {.backupIsDue = true}, Treatment::keep, "text"},
      {"server away, but nothing is due", Error(kURLErrorDomain, -1004, "text")},
      {"away behind a proxy", Error(kURLErrorDomain, -1005, "text"), {.backupIsDue = true}, Treatment::keep, "text"},
      {"time-out", Error(kURLErrorDomain, -1001, "text"), {.backupIsDue = true}},
      {"line cut",
       Error(kURLErrorDomain, -1001, "text").with("requestWasNotSent", int64_t{1}),
       {.backupIsDue = true},
       Treatment::keep,
       "text"},
      {"mail server away",
       Error(kURLErrorDomain, -1004, "text"),
       {.subject = ErrorSubject::agent, .backupIsDue = true}},
      {"volume gone", Error("AnyErrorDomain", -35, "text"), {}, Treatment::keep, "Volume not mounted"},
      {"premium storage fails", Error("VEZRequestErrorDomain", 500, "text"), {}, Treatment::keep, "text"},
      {"corrupt memory", Error("StorageLocationFSErrorDomain", -47, "text"), {}, Treatment::keep, "text"},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.name);
    const auto treatment = treatmentOfError(expected.error, expected.context);
    EXPECT_EQ(treatment.kind, expected.kind);
    EXPECT_EQ(treatment.stopReason, expected.stopReason);
    EXPECT_EQ(treatment.indexIsCorrupt, expected.indexIsCorrupt);
  }
}

TEST(ErrorRouting, HoldsUpRemovalForWhatMayHaveAnOlderCopy) {
  const Error error(kPosixErrorDomain, posix::kEACCES, "text");
  EXPECT_TRUE(treatmentOfError(error, {ErrorSubject::content}).holdsUpRemoval);
  EXPECT_TRUE(treatmentOfError(error, {}).holdsUpRemoval);
  EXPECT_FALSE(treatmentOfError(error, {ErrorSubject::plan}).holdsUpRemoval);
  EXPECT_FALSE(treatmentOfError(error, {.itemHasTextName = false}).holdsUpRemoval);
  EXPECT_FALSE(treatmentOfError(error, {.itemIsClosedMount = true}).holdsUpRemoval);
}

TEST(ErrorRouting, TellsWhoseSubscriptionEnded) {
  const Error error("GoogleJWTErrorDomain", 400, "Invalid grant: account not found");
  const auto treatment = treatmentOfError(error, {.isPremiumStorage = true});
  EXPECT_TRUE(treatment.removedFromSubscription);
  EXPECT_EQ(treatment.stopReason, treatment.error.description());
  EXPECT_FALSE(treatmentOfError(error, {}).removedFromSubscription);
}

}  // namespace
}  // namespace kiv
