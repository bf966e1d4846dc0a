#include "storage/sftp/SFTPItemFS.h"

#include <sys/mount.h>

#include "core/base/TestRoot.h"
#include "storage/ItemFSContract.h"
#include "storage/sftp/TestSFTPServer.h"

// The writer that the contract kills is a forked process with threads of its own.
extern "C" const char* __tsan_default_options() {
  return "die_after_fork=0";
}

namespace kiv {
namespace {

using std::chrono::milliseconds;

class SFTPPlace final : public ItemFSPlace {
 public:
  std::unique_ptr<ItemFS> open() override {
    // Each ItemFS has its own connections: a forked process must not use those of its parent.
    return std::make_unique<SFTPItemFS>(pools_.emplace_back(), server_.login(), path() + "/temp");
  }
  std::string path() const override { return server_.files() + "/location"; }

 private:
  TestSFTPServer server_;
  std::list<SFTPServerFactory> pools_;
};

INSTANTIATE_TEST_SUITE_P(SFTPItemFS, ItemFSContract, testing::Values([] { return std::make_unique<SFTPPlace>(); }));

struct PatientDelegate final : OpDelegate {
  Result<> opShouldContinue() override { return {}; }
};

class SFTPItemFSTest : public testing::Test {
 protected:
  std::string at(std::string_view name) const { return fmt::format("{}/location/{}", server_.files(), name); }
  Result<Item> create(ByteView contents, const std::string& path, DataTransferDelegate* dtd = nullptr,
                      OpDelegate* opDelegate = nullptr) {
    return fs_.createFile(contents, path, {}, {}, dtd, opDelegate);
  }
  Result<Bytes> contents(const std::string& path) { return fs_.contentsOfFileAtPath(path, true, nullptr, nullptr); }

  TestSFTPServer server_;
  SFTPServerFactory pool_;
  SFTPItemFS fs_{pool_, server_.login(), at("temp"), milliseconds(10)};
  PatientDelegate patient_;
};

TEST_F(SFTPItemFSTest, KeepsConnectionsForAWhile) {
  SFTPServerFactory pool(SFTPServerImpl::kTimeout, milliseconds(300));
  const auto connectAndRelease = [&](const SFTPLogin& login) {
    pool.releaseSFTPServer(pool.acquireSFTPServer(login).value());
    return server_.connectionCount();
  };
  SFTPLogin login = server_.login();
  EXPECT_EQ(connectAndRelease(login), 1);
  EXPECT_EQ(connectAndRelease(login), 1);
  login.passphrase = "";
  EXPECT_EQ(connectAndRelease(login), 2) << "another login";
  std::this_thread::sleep_for(milliseconds(600));
  EXPECT_EQ(connectAndRelease(login), 3) << "idle for too long";
}

TEST_F(SFTPItemFSTest, SurvivesKilledSessionsAndCutLines) {
  const Bytes large = dataWithRandomBytesOfLength(3'000'000);
  ASSERT_TRUE(create(large, at("object")));
  auto idle = pool_.acquireSFTPServer(server_.login()).value();
  server_.killSessions();
  while (idle->isOpen()) std::this_thread::sleep_for(milliseconds(1));
  pool_.releaseSFTPServer(std::move(idle));
  EXPECT_TRUE(contents(at("object")) == large) << "a connection that ended while idle is not used";

  RefusingDelegate counter;
  counter.refusal = {};
  server_.piecesUntilCut = 30;
  EXPECT_TRUE(create(large, at("object"), &counter, &patient_));
  EXPECT_EQ(counter.uploaded, large.size());
  EXPECT_EQ(server_.connectionCount(), 3);
  EXPECT_TRUE(contents(at("object")) == large);

  server_.bytesPerSecond = 10'000'000;  // so that the line is full when it breaks
  server_.piecesUntilCut = 30;
  const auto failed = create(large, at("other"));
  ASSERT_FALSE(failed) << "nobody said that it may be tried again";
  EXPECT_TRUE(failed.error().isTransientError());
  EXPECT_NE(failed.error().code(), LIBSSH2_ERROR_TIMEOUT) << "it waited for a server that had hung up";
  EXPECT_EQ(fs_.itemAtPath(at("other"), nullptr).error().code(), -2);
}

TEST_F(SFTPItemFSTest, WaitsForAServerThatIsAwayUnlessSomebodyWaitsForTheAnswer) {
  struct : OpDelegate {
    Result<> opShouldContinue() override { return {}; }
    bool isAwaited() const override { return true; }
  } client;
  server_.isAway = true;
  EXPECT_FALSE(create(bytesOf("x"), at("object"), nullptr, &client));
  const std::jthread restart([&] {
    std::this_thread::sleep_for(milliseconds(500));
    server_.isAway = false;
  });
  EXPECT_TRUE(create(bytesOf("x"), at("object"), nullptr, &patient_));
}

TEST_F(SFTPItemFSTest, DoesWithoutSyncWhereThatEndsTheConnection) {
  server_.breakOffAtSync();
  for (const std::string name : {"first", "second"})
    EXPECT_TRUE(create(bytesOf(name), at(name), nullptr, name == "first" ? &patient_ : nullptr)) << name;
  EXPECT_EQ(textOf(contents(at("first")).value()), "first");
  EXPECT_EQ(server_.connectionCount(), 2);
}

TEST_F(SFTPItemFSTest, DoesWithoutSyncWhereThatIsDenied) {
  server_.set("ForceCommand /usr/lib/openssh/sftp-server -P fsync");
  EXPECT_TRUE(create(bytesOf("x"), at("object")));
}

TEST_F(SFTPItemFSTest, GivesUpOnAStalledLine) {
  SFTPServerFactory pool(std::chrono::seconds(4));
  SFTPItemFS fs(pool, server_.login(), at("temp"));
  ASSERT_TRUE(fs.createFile(bytesOf("x"), at("object"), {}, {}, nullptr, nullptr));
  server_.isStalled = true;
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(fs.itemAtPath(at("object"), nullptr).error().code(), LIBSSH2_ERROR_TIMEOUT);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(7)) << "it waited more than once";
  server_.isStalled = false;
  EXPECT_TRUE(fs.itemAtPath(at("object"), nullptr)) << "over a new connection";
}

TEST_F(SFTPItemFSTest, StopsWhileTheServerIsSilent) {
  struct : OpDelegate {
    Result<> opShouldContinue() override {
      if (++questions > 2) return fail("Test", 77, "stopped");
      return {};
    }
    int questions = 0;
  } impatient;
  for (const bool isConnected : {false, true}) {
    if (isConnected) (void)create(bytesOf("x"), at("object"));
    server_.isStalled = true;
    impatient.questions = 0;
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(fs_.itemAtPath(at("object"), &impatient).error().code(), 77);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(3));
    server_.isStalled = false;
  }
  EXPECT_TRUE(fs_.itemAtPath(at("object"), nullptr)) << "over a new connection";
}

TEST_F(SFTPItemFSTest, HasTheOldFileOrTheNewWhereverReplacingStops) {
  bool wasMissing = false, wasReplaced = false;
  for (int pieces = 0; !wasReplaced; ++pieces) {
    SCOPED_TRACE(pieces);
    ASSERT_LT(pieces, 30);
    ASSERT_TRUE(create(bytesOf("old"), at("packs/object")));
    server_.piecesUntilCut = pieces;
    wasReplaced = create(bytesOf("newer"), at("packs/object")).has_value();
    server_.piecesUntilCut = std::numeric_limits<int64_t>::max();

    wasMissing |= !std::filesystem::exists(at("packs/object"));
    const auto listed = fs_.itemsByNameInDirectory(at("packs"), false, nullptr).value();
    EXPECT_EQ(listed.size(), 1);
    EXPECT_TRUE(listed.contains("object"));
    const Bytes found = contents(at("packs/object")).value();
    EXPECT_TRUE(textOf(found) == "newer" || (!wasReplaced && textOf(found) == "old")) << textOf(found);
    ASSERT_TRUE(fs_.removeFileAtPath(at("packs/object"), {}, nullptr));
    EXPECT_EQ(contents(at("packs/object")).error().code(), -2);
    ASSERT_TRUE(fs_.removeDirectoryAtPath(at("packs"), nullptr)) << "nothing is left";
  }
  EXPECT_TRUE(wasMissing) << "the moment that matters was not met";
}

TEST_F(SFTPItemFSTest, FolderThatWasMovedAwayIsNotMadeAnew) {
  ASSERT_TRUE(create(bytesOf("0"), at("packs/object")));
  const std::string folder = server_.files() + "/location";
  std::filesystem::rename(folder, folder + " moved");
  EXPECT_EQ(create(bytesOf("1"), at("packs/other")).error().code(), code::kNotMounted);
  EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST_F(SFTPItemFSTest, NothingCountsAsMissingOrRemovedWhileTheFolderIsAway) {
  ASSERT_TRUE(create(bytesOf("0"), at("packs/object")));
  const std::string folder = server_.files() + "/location", away = folder + " away";
  std::filesystem::rename(folder, away);  // as when the server has not mounted its disk yet
  Bytes buffer(1);
  const auto expectNotMounted = [](const auto& result) {
    EXPECT_EQ(result ? 0 : result.error().code(), code::kNotMounted);
  };
  expectNotMounted(fs_.itemAtPath(at("packs/object"), nullptr));
  expectNotMounted(contents(at("packs/object")));
  expectNotMounted(fs_.readContentsOfRange(ByteRange{0, 1}, at("packs/object"), buffer, nullptr, nullptr));
  expectNotMounted(fs_.itemsByNameInDirectory(at("packs"), false, nullptr));
  expectNotMounted(fs_.removeFileAtPath(at("packs/object"), {}, nullptr));
  expectNotMounted(fs_.removeDirectoryAtPath(at("packs"), nullptr));

  std::filesystem::rename(away, folder);
  ASSERT_TRUE(fs_.removeFileAtPath(at("packs/object"), {}, nullptr));
  // When the answer to a removal is lost, the removal is repeated.
  for (const std::string& directory : {at("packs"), at("packs"), at("temp"), folder, folder})
    EXPECT_TRUE(fs_.removeDirectoryAtPath(directory, nullptr)) << directory;
}

TEST_F(SFTPItemFSTest, ReplacesWhatAnotherJobReads) {
  ASSERT_TRUE(create(bytesOf("0"), at("object")));
  std::jthread job([&](const std::stop_token& stop) {
    SFTPItemFS others(pool_, server_.login(), at("temp"));
    while (!stop.stop_requested()) (void)others.contentsOfFileAtPath(at("object"), true, nullptr, nullptr);
  });
  for (int i = 1; i < 100; ++i) {
    const std::string text = std::to_string(i);
    const auto replaced = create(bytesOf(text), at("object"));
    ASSERT_TRUE(replaced) << replaced.error().description();
    EXPECT_EQ(textOf(contents(at("object")).value()), text);
  }
}

TEST_F(SFTPItemFSTest, FullDiskKeepsWhatWasThere) {
  const std::string disk = server_.files() + "/disk";
  std::filesystem::create_directory(disk);
  if (::mount("kivtest", disk.c_str(), "tmpfs", 0, "size=1m,mode=777") != 0) GTEST_SKIP() << "can't mount here";
  SFTPItemFS fs(pool_, server_.login(), disk + "/temp");
  const auto create = [&](size_t size, const char* name) {
    return fs.createFile(Bytes(size, 1), disk + "/packs/" + name, {}, {}, nullptr, &patient_);
  };
  EXPECT_TRUE(create(300'000, "a"));
  EXPECT_LT(fs.freeBytesAtPath(disk).value(), 1'000'000);
  EXPECT_EQ(fs.freeBytesAtPath(server_.files()).value(), std::numeric_limits<int64_t>::max());
  for (const char* name : {"a", "b"}) EXPECT_FALSE(create(900'000, name));
  EXPECT_EQ(fs.itemsByNameInDirectory(disk + "/packs", false, nullptr)->size(), 1);
  EXPECT_EQ(fs.contentsOfFileAtPath(disk + "/packs/a", true, nullptr, nullptr), Bytes(300'000, 1));
  EXPECT_TRUE(fs.itemsByNameInDirectory(disk + "/temp", false, nullptr)->empty());
  EXPECT_TRUE(create(300'000, "b")) << "there is room again";
  ::umount2(disk.c_str(), MNT_DETACH);
}

}  // namespace
}  // namespace kiv
