// Whole backups, from the folder of a plan to a record that another program can read.
#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/xattr.h>

#include <cstring>
#include <fstream>

#include "TestRuns.h"
#include "core/io/FieldIO.h"
#include "kivagent/source/LocalSource.h"
#include "kivevicter/KivEvicterProtocol.h"
#include "platform/ExePath.h"
#include "platform/TestMounts.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

void write(const fs::path& path, std::string_view text) {
  fs::create_directories(path.parent_path());
  std::ofstream(path) << text;
}

std::string noise(size_t length) {
  std::string text(length, '\0');
  uint32_t state = static_cast<uint32_t>(length);
  for (char& c : text) c = static_cast<char>((state = state * 1'664'525 + 1'013'904'223) >> 24);
  return text;
}

// Makes a bit of everything, and returns the number of files and links.
size_t makeTree(const std::string& source) {
  write(source + "/small", "contents");
  write(source + "/empty", "");
  write(source + "/again", "contents");
  write(source + "/packed", noise(300'000));
  write(source + "/chunked", noise(45'000'000));
  write(source + "/a/b/c/d/deep ä", "deep");
  write(source + "/line\nfeed", "odd name");
  fs::create_directories(source + "/a/empty");
  fs::create_symlink("no such file", source + "/a/link");
  ::mkfifo((source + "/a/pipe").c_str(), 0600);
  ::setxattr((source + "/small").c_str(), "user.test", "value", 5, 0);  // where the file system can
  fs::permissions(source + "/small", fs::perms::owner_read);
  write(source + "/sparse", "begin");
  fs::resize_file(source + "/sparse", 5'000'000);
  return 9;
}

void expectClean(const Activity& activity, const TestRuns& runs) {
  EXPECT_FALSE(activity.aborted) << activity.abortReason.value_or("");
  EXPECT_EQ(activity.message, "Idle");
  EXPECT_EQ(activity.errorCount, 0u);
  for (const ActivityError& error : runs.errors) ADD_FAILURE() << error.errorMessage.value_or("an error");
}

TEST(BackupRun, StoresATreeOnce) {
  TestRuns runs;
  const size_t files = makeTree(runs.source());
  const Activity first = runs.run();
  expectClean(first, runs);
  EXPECT_EQ(first.totalFiles, files + 1);  // the pipe too
  EXPECT_EQ(first.countOfFiles, files + 1);
  EXPECT_GT(first.countOfBytesUploaded, 45'300'000u);  // the noise

  // The pipe was never stored, so removing it changes only its directory.
  fs::remove(runs.source() + "/a/pipe");
  const Activity second = runs.run();
  expectClean(second, runs);
  EXPECT_EQ(second.countOfFilesUploaded, 0u);
  EXPECT_EQ(runs.check(), "");

  const auto records = runs.records();
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.records(), records);
}

TEST(BackupRun, FollowsChanges) {
  TestRuns runs;
  makeTree(runs.source());
  fs::remove(runs.source() + "/a/pipe");
  expectClean(runs.run(), runs);

  write(runs.source() + "/small2", "new");
  write(runs.source() + "/packed", noise(300'001));
  write(runs.source() + "/a/link2/file", "a directory");
  fs::remove(runs.source() + "/again");
  fs::remove(runs.source() + "/empty");
  fs::create_directory(runs.source() + "/again");
  fs::permissions(runs.source() + "/chunked", fs::perms::owner_all);  // no reason to read it again
  const Activity activity = runs.run();
  expectClean(activity, runs);
  EXPECT_EQ(activity.countOfFilesUploaded, 3u);
  EXPECT_EQ(runs.check(), "");

  // Another file of the same size and time takes the place of "small2".
  const auto time = fs::last_write_time(runs.source() + "/small2");
  write(runs.source() + "/new", "old");
  fs::last_write_time(runs.source() + "/new", time);
  fs::rename(runs.source() + "/new", runs.source() + "/small2");
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.check(), "");
}

TEST(BackupRun, SeesChangesWithoutANewModificationTime) {
  TestRuns runs;
  const std::string mapped = runs.source() + "/mapped", container = runs.source() + "/container";
  write(mapped, "first");
  write(container, "first");
  const Descriptor file(::open(mapped.c_str(), O_RDWR | O_CLOEXEC));
  char* const map = static_cast<char*>(::mmap(nullptr, 5, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0));
  std::memcpy(map, "dirty", 5);  // after this, the file's times stay as they are until the page is on the disk
  expectClean(runs.run(), runs);

  std::memcpy(map, "later", 5);
  const auto time = fs::last_write_time(container);
  write(container, "later");
  fs::last_write_time(container, time);
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.check(), "");
  ::munmap(map, 5);
}

TEST(BackupRun, IsEncrypted) {
  TestRuns runs("geheim");
  makeTree(runs.source());
  fs::remove(runs.source() + "/a/pipe");
  // Checkpoints come while the large file is being stored.
  const auto runner = runs.makeRun(RunRequest::kBackup, std::chrono::milliseconds(5));
  runner->start();
  expectClean(runs.waitForEnd(), runs);
  EXPECT_EQ(runs.check("geheim"), "");
  const auto records = runs.records();
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.records(), records);
}

TEST(BackupRun, ReportsWhatItCantStore) {
  TestRuns runs;
  write(runs.source() + "/file", "contents");
  write(runs.source() + "/\xff", "a name that is not UTF-8");
  write(runs.source() + "/directory/file", "contents");
  const Activity activity = runs.run();
  EXPECT_EQ(activity.errorCount, 1u);
  ASSERT_THAT(runs.errors, SizeIs(1));
  EXPECT_EQ(runs.errors[0].backupFolderUUID, "FOLDER");
  fs::remove(runs.source() + "/\xff");

  // The next run makes a clean record.
  runs.errors.clear();
  expectClean(runs.run(), runs);
  EXPECT_THAT(runs.records(), SizeIs(2));
  EXPECT_EQ(runs.check(), "");

  // A folder that is gone is no empty folder.
  fs::rename(runs.source(), runs.source() + "2");
  EXPECT_GT(runs.run().errorCount, 0u);
  EXPECT_THAT(runs.records(), SizeIs(2));
}

// While this exists, root has only an ordinary user's rights, and can't read every file.
class OrdinaryUser {
 public:
  explicit OrdinaryUser(std::initializer_list<fs::path> own) {
    if (!isRoot_) return;
    for (const fs::path& directory : own) {
      EXPECT_EQ(::chown(directory.c_str(), kNobody, kNobody), 0);
      for (const auto& entry : fs::recursive_directory_iterator(directory))
        EXPECT_EQ(::lchown(entry.path().c_str(), kNobody, kNobody), 0);
    }
    EXPECT_EQ(::seteuid(kNobody), 0);
  }
  ~OrdinaryUser() { EXPECT_TRUE(!isRoot_ || ::seteuid(0) == 0); }

 private:
  static constexpr uid_t kNobody = 65534;
  const bool isRoot_ = ::geteuid() == 0;
};

void makeSocket(const std::string& directory) {
  const int socket = ::socket(AF_UNIX, SOCK_STREAM, 0);
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = "socket"};
  const fs::path before = fs::current_path();  // the address has no room for a long path
  fs::current_path(directory);
  EXPECT_EQ(::bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
  fs::current_path(before);
  ::close(socket);
}

TEST(BackupRun, StoresRealTrees) {
  TestRuns runs;
  const std::string source = runs.source();
  size_t files = makeTree(source);
  for (const char* name : {" ", "~", "-rf", "*?[a]", "back\\slash", "\"", "tab\t\x01", "e\u0301", "\u00e9",
                           "\U0001F4BE", "CON", "a.", ".hidden", "con:colon"})
    write(source + "/names/" + name, name), ++files;
  write(source + "/names/" + std::string(255, 'n'), "long name"), ++files;
  for (int i = 0; i < 20'000; ++i) write(fmt::format("{}/wide/{}", source, i), std::to_string(i % 1'000)), ++files;
  fs::create_hard_link(source + "/small", source + "/hard link"), ++files;
  fs::create_directory_symlink("..", source + "/names/up"), ++files;
  makeSocket(source + "/a");

  std::string deep = source + "/deep";
  while (deep.size() < 3'900) {  // nearly as long as a path may be
    deep += "/directory";
    write(deep + "/again", "read after all that is deeper"), ++files;
  }
  write(deep + "/bottom", "deep"), ++files;

  write(source + "/unreadable/file", "secret");
  write(source + "/unreadable/directory/file", "secret");
  write(source + "/not UTF-8/\xff", "a name that is not UTF-8");
  fs::permissions(source + "/unreadable/file", fs::perms::none);
  fs::permissions(source + "/unreadable/directory", fs::perms::none);

  Activity activity;
  {
    const OrdinaryUser user{fs::path(source).parent_path(), kTestRoot.directory};
    activity = runs.run();
  }
  EXPECT_FALSE(activity.aborted) << activity.abortReason.value_or("");
  std::vector<std::string> reported;
  for (const ActivityError& error : runs.errors)
    reported.push_back(error.localPath.value_or(error.errorMessage.value_or("")).substr(source.size()));
  EXPECT_THAT(reported, testing::UnorderedElementsAre("/unreadable/file", "/unreadable/directory", "/not UTF-8/\xff"));
  EXPECT_EQ(activity.countOfFiles, files + 3);  // the pipe, the socket and the unreadable file too

  // All else is there.
  std::string missing;
  for (const char* name : {"not UTF-8/\\udcff", "unreadable/file", "unreadable/directory/file"})
    missing += fmt::format("{}/{}: only here\n", source, name);
  EXPECT_EQ(runs.check(), missing);
}

TEST(BackupRun, KeepsDeletedFiles) {
  TestRuns runs;
  runs.plan.keepDeletedFiles = true;
  write(runs.source() + "/directory/file", "contents");
  write(runs.source() + "/file", "contents");
  expectClean(runs.run(), runs);
  fs::remove_all(runs.source() + "/directory");
  std::shared_ptr<const Node> root;
  runs.recordWasCreated = [&](const BackupRecord& record) { root = record.node; };
  expectClean(runs.run(), runs);
  EXPECT_EQ(root->containedFilesCount, 2u);
  write(runs.source() + "/directory/file", "contents");
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.check(), "");
}

TEST(BackupRun, StoresAFolderThatIsAFile) {
  TestRuns runs;
  fs::remove(runs.source());
  write(runs.source(), "contents");
  expectClean(runs.run(), runs);
  const auto records = runs.records();
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.records(), records);
  EXPECT_EQ(runs.check(), "");

  fs::remove(runs.source());
  fs::create_directory_symlink("/", runs.source());
  EXPECT_EQ(runs.run().errorCount, 1u);
  EXPECT_EQ(runs.records(), records) << "the file has moved, and the record of a link would be the newest";

  TestRuns link;
  fs::remove(link.source());
  fs::create_directory_symlink("/", link.source());
  link.run();
  ASSERT_THAT(link.errors, SizeIs(1));
  EXPECT_THAT(link.errors[0].errorMessage.value(), testing::StartsWith("It is a link"));
  BackupFolderPlan other = link.plan.backupFolderPlansByUUID["FOLDER"];
  other.backupFolderUUID = "OTHER";
  other.localPath = link.source() + " that it leads to";
  write(*other.localPath + "/inner/file", "contents");
  link.plan.backupFolderPlansByUUID["OTHER"] = other;
  fs::remove(link.source());
  fs::create_directory_symlink(*other.localPath + "/inner", link.source());
  link.errors.clear();
  expectClean(link.run(), link);
}

// When a run has read a file that was changing, the next run notices and reads it again.
TEST(BackupRun, ReadsFilesThatChange) {
  TestRuns runs;
  const auto change = [&](size_t i) {
    write(fmt::format("{}/{}", runs.source(), i % 40),
          std::string(i * 7'919 % 400'000, static_cast<char>('a' + i % 26)));
  };
  for (size_t i = 0; i < 40; ++i) change(i);
  {
    std::jthread changes([&](const std::stop_token& stop) {
      for (size_t i = 0; !stop.stop_requested(); ++i) change(i);
    });
    for (int i = 0; i < 5; ++i) runs.run();
  }
  runs.errors.clear();
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.check(), "");
}

// Lets a test change what a run sees of real files, and act at the moments when it reads them.
struct Script {
  std::function<void(const std::string& name, FileStatus&)> listed = [](auto&, auto&) {};
  std::function<void(const std::string& path)> open = [](auto&) {};  // before a file is opened
  std::function<void(const std::string& path)> read = [](auto&) {};  // before each read
  std::function<void(const std::string& path)> list = [](auto&) {};  // before a directory is opened
  std::string notFound = {};                                         // a name that is listed, but not found then
  std::string noStatus = {}, noEntries = {}, noContent = {};         // names at which the disk gives I/O errors
};

struct ScriptedFile final : Source::File {
  ScriptedFile(std::unique_ptr<Source::File> real, std::string path, const Script& script)
      : real(std::move(real)), path(std::move(path)), script(script) {}
  Result<size_t> read(ByteSpan into) override {
    script.read(path);
    return real->read(into);
  }
  std::string description() const override { return real->description(); }
  Result<FileStatus> status() override {
    auto status = real->status();
    if (status) script.listed(fs::path(path).filename(), *status);
    return status;
  }
  std::vector<Hole> holes() override { return real->holes(); }
  Source::Attributes attributes() override { return real->attributes(); }
  const std::unique_ptr<Source::File> real;
  const std::string path;
  const Script& script;
};

struct ScriptedDirectory final : Source::Directory {
  ScriptedDirectory(std::unique_ptr<Source::Directory> real, ScriptedDirectory* parent, const std::string& name,
                    const Script& script)
      : Source::Directory(parent, name), real(std::move(real)), script(script) {}
  FileStatus status() override { return real->status(); }
  Result<std::vector<std::string>> names() override { return real->names(); }
  Source::Attributes attributes() override { return real->attributes(); }
  Result<FileStatus> statusOf(const std::string& name) override {
    if (name == script.notFound) return fail(posixError(ENOENT, name));
    if (name == script.noStatus) return fail(posixError(EIO, name));
    auto status = real->statusOf(name);
    if (status) script.listed(name, *status);
    return status;
  }
  Result<std::unique_ptr<Source::Directory>> openDirectory(const std::string& name) override {
    script.list(pathOf(name));
    if (name == script.noEntries) return fail(posixError(EIO, name));
    return std::make_unique<ScriptedDirectory>(TRY(real->openDirectory(name)), this, name, script);
  }
  Result<std::unique_ptr<Source::File>> openFile(const std::string& name) override {
    script.open(pathOf(name));
    if (name == script.noContent) return fail(posixError(EIO, name));
    return std::make_unique<ScriptedFile>(TRY(real->openFile(name)), pathOf(name), script);
  }
  Result<Source::Link> readLink(const std::string& name) override { return real->readLink(name); }
  const std::unique_ptr<Source::Directory> real;
  const Script& script;
};

class ScriptedSource final : public Source {
 public:
  ScriptedSource(const std::string& folder, const Script& script) : files_(folder), script_(script) {}
  Result<FileStatus> statusOf(const std::string& name) override { return files_.statusOf(name); }
  Result<std::unique_ptr<Source::Directory>> openDirectory(const std::string& name) override {
    script_.list(name);
    return std::make_unique<ScriptedDirectory>(TRY(files_.openDirectory(name)), nullptr, name, script_);
  }
  Result<std::unique_ptr<Source::File>> openFile(const std::string& name) override { return files_.openFile(name); }
  Result<Link> readLink(const std::string& name) override { return files_.readLink(name); }

 private:
  LocalSource files_;
  const Script& script_;
};

TEST(BackupRun, HasAChoiceAboutFilesInTheCloud) {
  const Script script{.listed = [](auto& name, FileStatus& status) {
    if (name == "cloud") status.flags |= FileStatus::kDataless;
  }};
  for (const int32_t option : {0, 1, 2}) {  // report, ignore, read
    SCOPED_TRACE(option);
    TestRuns runs;
    runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
    runs.plan.datalessFilesOption = option;
    write(runs.source() + "/cloud", "contents");
    write(runs.source() + "/file", "other contents");
    const Activity activity = runs.run();
    EXPECT_EQ(activity.errorCount, option == 0);
    EXPECT_EQ(activity.countOfFilesUploaded, option == 2 ? 2u : 1u);
    const std::string missing = option == 2 ? "" : runs.source() + "/cloud: only here\n";
    EXPECT_EQ(runs.check(), missing);
  }
}

// The paths that a helper was asked to evict, from the input that it has noted.
std::vector<std::string> evictedPaths(const std::string& input) {
  std::ifstream file(input);
  const std::string text{std::istreambuf_iterator(file), {}};
  DataInputStream in(bytesOf(text));
  StringIO::read(in).value();
  IntegerIO::readUInt64(in).value();  // log level, user
  std::vector<std::string> paths;
  while (IntegerIO::readUInt32(in).value() == evicter::kEvictPath) paths.push_back(StringIO::read(in)->value());
  return paths;
}

TEST(BackupRun, GivesBackTheSpaceOfFilesFromTheCloud) {
  TestRuns runs;
  const std::string source = runs.source(), helper = fs::path(source).parent_path() / "helper";
  for (const char* path : {"/cloud/cloud/cloud", "/cloud/file", "/cloud file", "/a/b/cloud", "/a/file"})
    write(source + path, path);
  fs::create_symlink("no file", source + "/cloud lost");
  // The helper is slow: the run must not end before it has answered.
  write(helper, fmt::format("#!/bin/sh\ntee '{0}.input' | (sleep 0.3; '{1}/bin/kivevicter'; echo >'{0}.ended')", helper,
                            fs::path(*ExePath::pathOfExe()).parent_path().string()));
  fs::permissions(helper, fs::perms::owner_all);
  runs.evicterProgram = helper;

  const Script script{.listed = [&](auto& name, FileStatus& status) {
    if (name.starts_with("cloud")) status.flags |= FileStatus::kDataless;
    if (name == "cloud lost") status.mode = S_IFREG;  // a link that looks like a file, and can't be opened as one
  }};
  runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
  runs.plan.datalessFilesOption = 2;
  runs.run();
  EXPECT_TRUE(fs::exists(helper + ".ended"));
  EXPECT_THAT(evictedPaths(helper + ".input"),
              testing::UnorderedElementsAre(source + "/cloud", source + "/cloud file", source + "/a/b/cloud"));
  ASSERT_THAT(runs.errors, SizeIs(1));
  EXPECT_THAT(runs.errors[0].errorMessage.value(), testing::StartsWith("Unable to materialize dataless file: "));
}

TEST(BackupRun, FollowsFilesThatChangeMeanwhile) {
  TestRuns runs;
  const std::string source = runs.source();
  for (const char* name : {"changed", "removed", "shrunk", "grown"}) write(source + "/" + name, noise(100'000));
  write(source + "/removed too", "contents");
  std::atomic<int> changes = 0;
  const Script script{.listed =
                          [&](auto& name, auto&) {
                            if (name == "removed too") fs::remove(source + "/removed too"), ++changes;
                          },
                      .read =
                          [&](const std::string& path) {
                            if (path == "/changed")
                              write(source + path, noise(100'000).replace(50'000, 1, "?")), ++changes;
                            if (path == "/shrunk" && fs::file_size(source + path) > 50'000)
                              fs::resize_file(source + path, 50'000), ++changes;
                            if (path == "/grown") fs::resize_file(source + path, 150'000), ++changes;
                            if (path == "/removed") fs::remove(source + path), ++changes;
                            if (path == "/grown") write(source + "/created", "contents");
                          }};
  runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
  expectClean(runs.run(), runs);
  EXPECT_GE(changes, 5);
  EXPECT_THAT(runs.check(), Not(testing::HasSubstr("shrunk: ")));

  runs.openSource = nullptr;
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.check(), "");
}

// Releases are often unpacked with the dates of their archive, and then given to another owner by one command.
TEST(BackupRun, TellsApartFilesThatAgreeInSizeAndTimes) {
  TestRuns runs;
  const std::string current = runs.source() + "/current", next = runs.source() + "/next";
  write(current + "/file", "1.0");
  write(next + "/file", "1.1");
  fs::last_write_time(next + "/file", fs::last_write_time(current + "/file"));
  const Script script{.listed = [](auto&, FileStatus& status) {
    status.changeTime = status.creationTime = {1'000'000'000, 1};  // both are made within one tick of the clock
  }};
  runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
  expectClean(runs.run(), runs);
  fs::rename(current, runs.source() + "/old");
  fs::rename(next, current);
  expectClean(runs.run(), runs);
  runs.openSource = nullptr;
  EXPECT_EQ(runs.check(), "");
}

TEST(BackupRun, TellsApartThePicturesOfABurstThatWereNumberedAnew) {
  TestRuns runs;
  const std::string card = runs.source() + "/card", image = runs.source() + "/image";
  fs::create_directory(card);
  std::ofstream(image).close();
  fs::resize_file(image, 16 << 20);
  if (!keepMountsToOurselves() || !succeeds({"mkfs.exfat", image}) ||
      !succeeds({"mount", "-t", "exfat-fuse", "-o", "loop", image, card}))
    GTEST_SKIP() << "no exFAT, or no right to mount disk images";
  for (const std::string name : {"1", "2", "3"}) write(card + "/" + name, name);
  constexpr timespec kTimes[] = {{1'600'000'000, 0}, {1'600'000'000, 0}};
  for (const auto& file : fs::directory_iterator(card)) ::utimensat(AT_FDCWD, file.path().c_str(), kTimes, 0);
  expectClean(runs.run(), runs);
  fs::rename(card + "/2", card + "/1");
  fs::rename(card + "/3", card + "/2");
  Script script{.noContent = "1"};  // for one run; its old picture must not stay for good
  runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
  EXPECT_EQ(runs.run().errorCount, 1u);
  script.noContent = "";
  runs.errors.clear();
  expectClean(runs.run(), runs);
  write(card + "/1", "4");  // in place, so the other one isn't read
  script.noContent = "2";
  expectClean(runs.run(), runs);
  EXPECT_EQ(runs.check(), "");
  EXPECT_TRUE(succeeds({"umount", card}));
}

TEST(BackupRun, KeepsTheNamesOfOwnersWhileNobodyKnowsThem) {
  TestRuns runs;
  std::vector<std::string> owners;
  runs.recordWasCreated = [&](const BackupRecord& record) { owners.push_back(*record.node->userName); };
  constexpr uid_t kDaemon = 1;
  if (!keepMountsToOurselves() || ::chown(runs.source().c_str(), kDaemon, kDaemon) != 0)
    GTEST_SKIP() << "no right to mount";
  expectClean(runs.run(), runs);
  write(runs.source() + "/new", "new");
  ASSERT_TRUE(succeeds({"mount", "--bind", "/dev/null", "/etc/passwd"}));
  expectClean(runs.run(), runs);
  EXPECT_TRUE(succeeds({"umount", "/etc/passwd"}));
  EXPECT_THAT(owners, testing::ElementsAre("daemon", "daemon"));
}

TEST(BackupRun, TakesNothingForDeletedThatIsStillListed) {
  TestRuns runs;
  write(runs.source() + "/??.txt", "contents");
  const Script script{.notFound = "??.txt"};
  runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
  EXPECT_EQ(runs.run().errorCount, 1u);
}

TEST(BackupRun, KeepsAFileThatIsDeletedJustBeforeItIsRead) {
  TestRuns runs;
  runs.plan.keepDeletedFiles = true;
  write(runs.source() + "/file", "first");
  expectClean(runs.run(), runs);
  write(runs.source() + "/file", "second");
  const Script script{.open = [&](const std::string& path) { fs::remove(runs.source() + path); }};
  runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
  uint64_t files = 0;
  runs.recordWasCreated = [&](const BackupRecord& record) { files = record.node->containedFilesCount; };
  expectClean(runs.run(), runs);
  EXPECT_EQ(files, 1u);
}

TEST(BackupRun, MakesCheckpointsBeforeItComesToALostTree) {
  TestRuns runs;
  write(runs.source() + "/lost/file", "contents");
  expectClean(runs.run(), runs);
  const fs::path packs = *fs::directory_iterator(runs.setDirectory() + "/treepacks");
  const fs::path pack = *fs::directory_iterator(packs);
  write(runs.source() + "/new", "puts the root into another pack");
  expectClean(runs.run(), runs);
  fs::remove(pack);
  fs::remove(runs.source() + "/new");  // else the checkpoint finds its root stored already

  // The first checkpoint comes when the root has been listed.
  const Script script{.listed = [](auto&, auto&) { std::this_thread::sleep_for(std::chrono::milliseconds(300)); }};
  runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
  const auto runner = runs.makeRun(RunRequest::kValidate, std::chrono::milliseconds(200));
  runner->start();
  expectClean(runs.waitForEnd(), runs);
}

TEST(BackupRun, IsNotLedElsewhereByOthers) {
  TestRuns runs;
  const std::string mine = runs.source() + "/mine";
  const std::string moved = runs.source() + "/../moved", others = runs.source() + "/../others";
  write(mine + "/program", "mine");
  write(others + "/program", "evil");
  const auto time = fs::last_write_time(runs.source());
  const Script script{.open = [&](auto&) {
    fs::rename(mine, moved);
    fs::create_directory_symlink(others, mine);
  }};
  runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
  expectClean(runs.run(), runs);
  fs::remove(mine);
  fs::rename(moved, mine);
  fs::last_write_time(runs.source(), time);
  EXPECT_EQ(runs.check(), "");
}

TEST(BackupRun, LeavesNothingOutForAnExclusionThatSaysNothing) {
  TestRuns runs;
  BackupFolderPlan& folder = runs.plan.backupFolderPlansByUUID["FOLDER"];
  folder.ignoredRelativePaths = {""};
  folder.wildcardExcludes = {"", "/", "/*", "file/"};
  folder.regexExcludes = {"", "\\.iso$|", "/source", "/source/(?!file|directory)"};
  for (const char* name : {"/file", "/directory/disk.iso"}) write(runs.source() + name, name);
  const Activity activity = runs.run();
  expectClean(activity, runs);
  EXPECT_EQ(runs.check(), "");
  EXPECT_THAT(std::string(textOf(contentsOfFile(activity.activityLogPath.value()).value())),
              testing::HasSubstr("Ignoring an exclusion: the regular expression \"\\.iso$|\""));
}

TEST(BackupRun, LeavesTheRestOutWhileWhatIsWantedIsAway) {
  TestRuns runs;
  runs.plan.backupFolderPlansByUUID["FOLDER"].regexExcludes = {"/source/(?!wanted)"};
  for (const char* name : {"/wanted/file", "/rest"}) write(runs.source() + name, name);
  expectClean(runs.run(), runs);
  const auto records = runs.records();
  const std::string away = runs.source() + "/../away";
  fs::rename(runs.source() + "/wanted", away);
  runs.run();
  ASSERT_THAT(runs.errors, SizeIs(1));
  EXPECT_THAT(runs.errors[0].errorMessage.value(), testing::StartsWith("All that is in it is excluded"));
  runs.errors.clear();
  EXPECT_EQ(runs.records(), records);
  fs::rename(away, runs.source() + "/wanted");
  expectClean(runs.run(), runs);
}

TEST(BackupRun, FindsDirectoriesUnderTheirNewNames) {
  for (const auto mode : {RunRequest::kBackup, RunRequest::kValidate}) {
    TestRuns runs;
    for (const char* name : {"/a/inner/file", "/b/file"}) write(runs.source() + name, name);
    const Script script{.open = [&](const std::string& path) {
      if (path == "/b/file") fs::rename(runs.source() + "/a", runs.source() + "/c");  // /b is read before /a
    }};
    runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
    runs.plan.threadCount = 1;
    expectClean(runs.run(mode), runs);
    EXPECT_EQ(runs.check(), "");
    EXPECT_THAT(runs.records(), SizeIs(1));
  }
}

TEST(BackupRun, TakesNoUnmountedVolumeForAnEmptyOne) {
  if (!keepMountsToOurselves()) GTEST_SKIP() << "no right to mount";
  for (const auto& [directory, look] : std::vector<std::pair<std::string, int>>{{"/", 1}, {"/", 2}, {"/a", 1}}) {
    SCOPED_TRACE(fmt::format("{} {}", directory, look));
    TestRuns runs;
    const std::string mountPoint = runs.source(), volume = mountPoint + "/../volume";
    for (const char* name : {"/a/file", "/file"}) write(volume + name, name);
    ASSERT_EQ(::mount(volume.c_str(), mountPoint.c_str(), nullptr, MS_BIND, nullptr), 0);
    runs.plan.backupFolderPlanMountPointsAreInitialized = true;
    runs.plan.backupFolderPlansByUUID["FOLDER"].localMountPoint = mountPoint;
    expectClean(runs.run(), runs);
    EXPECT_EQ(runs.check(), "");

    std::atomic<int> looks = 0;
    const Script script{.list = [&](const std::string& path) {
      if (path == directory && ++looks == look) {
        EXPECT_EQ(::umount2(mountPoint.c_str(), MNT_DETACH), 0);
      }
    }};
    runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
    runs.run();
    EXPECT_GE(looks, look);
    EXPECT_THAT(runs.records(), SizeIs(1));
  }
}

// A disk that was pulled out stays mounted for a while, and gives errors.
TEST(BackupRun, KeepsWhatWasOnAVolumeThatFailsBeforeItGoes) {
  if (!keepMountsToOurselves()) GTEST_SKIP() << "no right to mount";
  const Script scripts[] = {
      {.noStatus = "disk"}, {.noStatus = "a"}, {.noEntries = "disk"}, {.noEntries = "a"}, {.noContent = "b"}};
  for (const Script& script : scripts) {
    SCOPED_TRACE(fmt::format("{}, {}, {}", script.noStatus, script.noEntries, script.noContent));
    TestRuns runs;
    const std::string mountPoint = runs.source() + "/disk", volume = runs.source() + "/../volume";
    for (const char* name : {"/a/file", "/b"}) write(volume + name, name);
    fs::create_directory(mountPoint);
    ASSERT_EQ(::mount(volume.c_str(), mountPoint.c_str(), nullptr, MS_BIND, nullptr), 0);
    uint64_t files = 0;
    runs.recordWasCreated = [&](const BackupRecord& record) { files = record.node->containedFilesCount; };
    expectClean(runs.run(), runs);
    runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
    EXPECT_EQ(runs.run(RunRequest::kValidate).errorCount, 1u);
    runs.openSource = nullptr;
    runs.errors.clear();
    EXPECT_EQ(::umount2(mountPoint.c_str(), MNT_DETACH), 0);
    expectClean(runs.run(), runs);
    EXPECT_EQ(files, 2u);
  }
}

TEST(BackupRun, NeedsAVolumeNoLongerThanItReadsIt) {
  if (!keepMountsToOurselves()) GTEST_SKIP() << "no right to mount";
  TestRuns runs;
  const std::string share = fs::path(runs.source()).parent_path() / "share";
  for (const std::string& folder : {runs.source(), share}) write(folder + "/file", "contents");
  ASSERT_EQ(::mount(share.c_str(), share.c_str(), nullptr, MS_BIND, nullptr), 0);
  runs.plan.backupFolderPlansByUUID["SHARE"] = {
      .backupFolderUUID = "SHARE", .blobStorageClass = "STANDARD", .localPath = share};
  runs.plan.threadCount = 1;
  std::unique_ptr<BackupRunner> runner;
  const Script script{.open = [&](const std::string&) {
    if (runs.records().size() == 1) runner->volumeWillOrDidUnmount({.volumeName = "share", .mountPoint = share});
  }};
  runs.openSource = [&](const std::string& path) { return std::make_unique<ScriptedSource>(path, script); };
  runner = runs.makeRun();
  runner->start();
  expectClean(runs.waitForEnd(), runs);
  EXPECT_THAT(runs.records(), SizeIs(2));
  ::umount2(share.c_str(), MNT_DETACH);
}

TEST(BackupRun, FindsAVolumeThatMovedWithItsMountPoint) {
  const std::string directory = fs::canonical(createUniqueTempDirectory(testing::TempDir() + "/movedXXXXXX").value());
  const std::string image = directory + "/image", before = directory + "/before", after = directory + "/after";
  fs::create_directories(before + "/disk");
  if (!keepMountsToOurselves() || !succeeds({"mkfs.ext4", "-q", image, "8M"}) ||
      !succeeds({"mount", "-o", "loop", image, before + "/disk"}))
    GTEST_SKIP() << "a disk image can't be mounted";
  TestRuns runs;
  runs.plan.backupFolderPlansByUUID["FOLDER"].localPath = before + "/disk";
  expectClean(runs.run(), runs);

  runs.plan.backupFolderPlansByUUID["FOLDER"].useDiskIdentifier = true;
  fs::rename(before, after);
  write(after + "/disk/file", "new");
  expectClean(runs.run(), runs);
  EXPECT_THAT(runs.records(), SizeIs(2));
  EXPECT_TRUE(succeeds({"umount", after + "/disk"}));
  fs::remove_all(directory);
}

TEST(BackupRun, GoesOnAfterACheckpoint) {
  TestRuns runs;
  constexpr size_t kFiles = 3'000;
  for (size_t i = 0; i < kFiles; ++i)
    write(fmt::format("{}/{}/{}/{}", runs.source(), i % 7, i % 11, i), noise(1'000 + i));

  auto runner = runs.makeRun(RunRequest::kBackup, std::chrono::milliseconds(20));
  runs.recordWasCreated = [&](const BackupRecord& record) {
    if (!record.isComplete && runner->activity().countOfFilesUploaded > 0) runner->stop("enough");
  };
  runner->start();
  const Activity stopped = runs.waitForEnd();
  EXPECT_EQ(stopped.abortReason, "enough");
  EXPECT_GT(stopped.countOfFilesUploaded, 0u);
  EXPECT_LT(stopped.countOfFilesUploaded, kFiles);
  ASSERT_THAT(runs.records(), Not(IsEmpty()));  // of one checkpoint or more

  runs.recordWasCreated = nullptr;
  const Activity resumed = runs.run();
  expectClean(resumed, runs);
  EXPECT_EQ(stopped.countOfFilesUploaded + resumed.countOfFilesUploaded, kFiles);
  EXPECT_THAT(runs.records(), SizeIs(1));
  EXPECT_EQ(runs.check(), "");
}

}  // namespace
}  // namespace kiv
