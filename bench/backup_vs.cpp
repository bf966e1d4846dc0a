// The same folders backed up by restic and by a run of ours, in turn: a first backup, a second one that finds nothing
// changed, and a restore, whose files are compared with the folders. Takes the folders as arguments; both repositories
// and both restores lie in TEST_TMPDIR (or /tmp) meanwhile. With the URL of a server that speaks S3 before the folders,
// both repositories go there, into a new bucket each; AWS_ACCESS_KEY_ID and AWS_SECRET_ACCESS_KEY say with which key.

#include <fmt/format.h>
#include <malloc.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <fstream>
#include <thread>

#include "../tests/TestRuns.h"
#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/PlanKeySet.h"
#include "kivagent/activity/TestJobHost.h"
#include "kivagent/restore/RestoreJob.h"
#include "storage/s3/S3Locations.h"
#include "storage/s3/S3Service.h"

namespace kiv {
namespace {

// Each side's work is boiled down to a Cost: runProgram reads it from the usage of one child
// process, costOf from two readings of this process, and print sets the two beside each other.
// compare fills one TestRuns whose plan and storage location serve both our backups and
// restoreOurs, and tells restic its repository, cache and password through environment variables
// that the children inherit. The restore needs the record that our runs left in the repository, so
// it comes after them. A program or step that fails ends the process through quit, while errors
// listed by a run or a restore job are printed and the comparison goes on.
constexpr const char* kPassword = "password";  // of both repositories

// A megabyte is 1,000,000 bytes here. processorSeconds adds user and system time over all threads,
// so it can exceed seconds.
struct Cost {
  double seconds, processorSeconds, memoryMB, writtenMB;
};

double seconds(const timeval& time) {
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
}

// Linux counts ru_maxrss in units of 1024 bytes and ru_oublock in blocks of 512 bytes: 250,000 of
// the first are 256 MB, 1,000,000 of the second are 512 MB. The clock is read in here, so call
// this as soon as the work has ended.
Cost cost(const rusage& usage, std::chrono::steady_clock::time_point begin) {
  return {std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count(),
          seconds(usage.ru_utime) + seconds(usage.ru_stime), static_cast<double>(usage.ru_maxrss) * 1024 / 1e6,
          static_cast<double>(usage.ru_oublock) * 512 / 1e6};
}

// Because this never returns, code after "if (!result) quit(...)" may use the result's value.
// std::exit skips the destructors of the callers' locals.
[[noreturn]] void quit(const std::string& text) {
  fmt::print(stderr, "{}\n", text);
  std::exit(1);
}

// The command is taken by value because the spawn wants pointers to characters that aren't const.
// They point into the strings of this copy, which mustn't change before the spawn.
Cost runProgram(std::vector<std::string> command) {
  std::vector<char*> arguments;
  for (std::string& argument : command) arguments.push_back(argument.data());
  // The argument list has no length of its own; the null pointer ends it.
  arguments.push_back(nullptr);
  const auto begin = std::chrono::steady_clock::now();
  pid_t process = 0;
  // The program is searched for in PATH. Passing environ hands on the RESTIC_ variables that
  // compare has set by then.
  if (::posix_spawnp(&process, arguments[0], nullptr, nullptr, arguments.data(), environ) != 0)
    quit("can't start " + command[0]);
  int status = 0;
  // wait4 reports this child and the descendants it has waited for, whereas RUSAGE_CHILDREN would
  // add up all children so far.
  rusage usage{};
  ::wait4(process, &status, 0, &usage);
  // Both a nonzero exit code and death by a signal make the status nonzero. The message reads
  // command[1], so each command needs at least one argument.
  if (status != 0) quit(fmt::format("{} {} failed", command[0], command[1]));
  return cost(usage, begin);
}

// The counters of a process run from its start, so processor time and written blocks are the
// difference of two readings. A peak can't be subtracted that way, which is why it is reset before
// the work.
template <class Work>
Cost costOf(Work&& work) {
  // The stream is a temporary, closed at the end of this statement, so the reset has taken place
  // before the first reading.
  std::ofstream("/proc/self/clear_refs") << "5";  // peak memory counts from here
  rusage before{}, after{};
  ::getrusage(RUSAGE_SELF, &before);
  const auto begin = std::chrono::steady_clock::now();
  work();
  ::getrusage(RUSAGE_SELF, &after);
  Cost result = cost(after, begin);
  result.processorSeconds -= seconds(before.ru_utime) + seconds(before.ru_stime);
  result.writtenMB -= static_cast<double>(before.ru_oublock) * 512 / 1e6;
  return result;
}

Cost runOurs(TestRuns& runs) {
  // It lives outside the lambda because costOf hands back nothing but the cost.
  Activity activity;
  const Cost result = costOf([&] { activity = runs.run(); });
  if (activity.aborted) quit(activity.abortReason.value_or("aborted"));
  for (const ActivityError& error : runs.errors) fmt::print("{}\n", error.errorMessage.value_or("an error"));
  fmt::print("{} files, {} of them uploaded\n", activity.countOfFiles, activity.countOfFilesUploaded);
  return result;
}

// Restores each folder to its own path below the target, as restic does.
void restoreOurs(TestRuns& runs, const std::string& target) {
  TestJobHost host;
  RecordsInUse recordsInUse;
  const StorageServices storage = runs.storage();
  const auto slfs = StorageLocationFS::open(runs.storageLocation, storage, nullptr);
  if (!slfs) quit(slfs.error().description());
  auto keySet = openPlanKeySet(*slfs, runs.plan.planUUID, runs.plan.planDbId, storage.secrets, nullptr);
  if (!keySet) quit(keySet.error().description());
  const auto decryptor = Decryptor::create(std::make_shared<const KeySet>(*std::move(keySet))).value();
  // The reader gets a bare pointer to the decryptor, so the decryptor has to stay alive in this
  // function as long as the reader is used.
  const BackupRecordReader reader(*slfs, runs.plan.planUUID, decryptor.get());
  for (const auto& [uuid, folder] : runs.plan.backupFolderPlansByUUID) {
    // The latest record is the one of the second, unchanged run.
    auto record = reader.latestBackupRecordForBackupFolderUUID(uuid, nullptr);
    if (!record) quit(record.error().description());
    // The path is put together by plain appending: a target ending in "/restored" and the folder
    // "/usr/lib" give "/restored/usr/lib", which is where compare lets diff look.
    RestoreJob job({.activity = {.createdDate = now(), .uuid = uuid, .backupSetUUID = runs.plan.planUUID},
                    .storageLocation = runs.storageLocation,
                    .backupRecord = *std::move(record),
                    .planDbId = runs.plan.planDbId,
                    .selectedRelativePaths = {"/"},
                    .destinationParams = {{"path", target + *folder.localPath}},
                    .requestor = {::geteuid(), ::getegid()}},
                   {storage, recordsInUse}, host);
    job.run();
    for (const Error& error : job.errors()) fmt::print("{}\n", error.description());
  }
}

// The ratio is ours divided by restic's, so below 1 ours needed less: 4 s against 8 s prints 0.50.
// If restic's value is 0, the floating-point division prints inf or nan.
void print(const char* title, const Cost& theirs, const Cost& ours) {
  fmt::print("\n{:<16}{:>10}{:>10}{:>10}\n", title, "restic", "ours", "ratio");
  const auto line = [&](const char* name, double Cost::*value) {
    fmt::print("{:<16}{:>10.1f}{:>10.1f}{:>10.2f}\n", name, theirs.*value, ours.*value, ours.*value / theirs.*value);
  };
  line("seconds", &Cost::seconds);
  line("processor s", &Cost::processorSeconds);
  line("peak MB", &Cost::memoryMB);
  line("written MB", &Cost::writtenMB);
  std::fflush(stdout);  // deleting the files at the end may take longer than all the rest
}

// Puts both repositories on the server, and returns the address of restic's.
std::string moveToS3(TestRuns& runs, const std::string& url, CloudServices& services) {
  const auto variable = [](const char* name) { return stringWithEnvironmentValue(name).value_or(""); };
  // Starts in different seconds get different buckets.
  const std::string bucket = fmt::format("backup-vs-{}", wholeSecondsSince1970(now()));
  StorageLocation& location = runs.storageLocation;
  registerS3Locations(runs.registry, services);
  const StorageServices storage = runs.storage();
  const StorageLocationOptions options;
  StorageLocation added{.providerType = "s3compatible"};
  ItemFSRequest request{added, storage, options, nullptr};
  const auto described = storage.registry.provider(added.providerType)
                             ->describe(request, {{"url", url},
                                                  {"accessKeyId", variable("AWS_ACCESS_KEY_ID")},
                                                  {"secretAccessKey", variable("AWS_SECRET_ACCESS_KEY")},
                                                  {"bucketName", bucket},
                                                  {"createBucket", true}});
  if (!described) quit(described.error().description());
  // The new location takes over the id of the one it replaces, so that the password saved below is
  // filed under the id the location carries.
  added.dbId = location.dbId;
  added.hasPassword = true;
  location = added;
  storage.secrets.save(Secret::passwordForStorageLocationDbId(*location.dbId), *request.password).value();
  return fmt::format("s3:{}/{}-restic", url, bucket);
}

void compare(const std::string& url, const std::vector<std::string>& folders) {
  TestRuns runs(kPassword);
  CloudClock clock;
  CloudServices services{clock, {}};
  runs.plan.threadCount = std::thread::hardware_concurrency();
  // Only the folders from the command line are to be backed up, so the plans that TestRuns comes
  // with go first.
  runs.plan.backupFolderPlansByUUID.clear();
  for (size_t i = 0; i < folders.size(); ++i) {
    const std::string uuid = fmt::format("FOLDER{}", i);
    runs.plan.backupFolderPlansByUUID[uuid] = {
        .backupFolderUUID = uuid, .blobStorageClass = "STANDARD", .localPath = folders[i]};
  }

  const std::string directory = runs.source();  // not backed up
  const std::string repository = url.empty() ? directory + "/repository" : moveToS3(runs, url, services);
  ::setenv("RESTIC_REPOSITORY", repository.c_str(), 1);
  ::setenv("RESTIC_CACHE_DIR", (directory + "/cache").c_str(), 1);
  ::setenv("RESTIC_PASSWORD", kPassword, 1);
  std::vector<std::string> backup{"restic", "backup", "--quiet"};
  // The last "sh" becomes $0, so the folders appended below become "$@". The archive goes through
  // a pipe because GNU tar doesn't read file contents when it writes to /dev/null. The pipeline's
  // status is that of wc, so a file that tar can't read doesn't end the benchmark.
  std::vector<std::string> read{"sh", "-c", "tar --create \"$@\" 2>/dev/null | wc --bytes", "sh"};
  for (auto* command : {&backup, &read}) command->insert(command->end(), folders.begin(), folders.end());

  // The folders are read once before, so that neither program pays for being the first. restic goes first, because a
  // child inherits our peak memory.
  runProgram(read);
  runProgram({"restic", "init", "--quiet"});
  // Declarators are evaluated from left to right, so the first backup is finished before the
  // second starts.
  const Cost theirFirst = runProgram(backup), theirSecond = runProgram(backup);
  const Cost theirRestore = runProgram({"restic", "restore", "latest", "--quiet", "--target", directory + "/theirs"});
  const Cost ourFirst = runOurs(runs), ourSecond = runOurs(runs);
  print("first backup", theirFirst, ourFirst);
  print("unchanged", theirSecond, ourSecond);

  const std::string restored = directory + "/restored";
  const Cost ourRestore = costOf([&] { restoreOurs(runs, restored); });
  print("restore", theirRestore, ourRestore);
  // diff exits with 1 when it finds a difference, and runProgram then quits. Links are compared as
  // links, not by what they point to.
  for (const std::string& folder : folders)
    runProgram({"diff", "--recursive", "--no-dereference", "--brief", folder, restored + folder});
  double load = 0;
  ::getloadavg(&load, 1);
  fmt::print("\n{} cores, load {:.1f}\n", std::thread::hardware_concurrency(), load);
}

}  // namespace
}  // namespace kiv

int main(int argc, char** argv) {
  ::mallopt(M_ARENA_MAX, 4);  // as in the agent
  // Folders have to be absolute paths, since they are appended to the restore directory without a
  // slash between.
  std::vector<std::string> folders(argv + 1, argv + argc);
  std::string url;
  if (!folders.empty() && folders[0].starts_with("http")) {
    url = folders[0];
    folders.erase(folders.begin());
  }
  if (folders.empty()) folders = {"/usr/lib", "/usr/share"};
  kiv::compare(url, folders);
}
