#include "kivagent/archive/AWSArchiveRetriever.h"

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <thread>

#include "core/io/FieldIO.h"
#include "kivagent/restore/TestRestore.h"
#include "storage/cloud/TestCloudClock.h"
#include "storage/s3/S3Locations.h"
#include "storage/s3/TestVaults.h"

namespace kiv {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class ArchiveTest : public TestRestore {
 protected:
  explicit ArchiveTest(std::string cloudURL) : cloud_{clock_, {}, std::move(cloudURL)} {
    services_.makeArchiveRetriever = [this](const ArchivedBackupSet& set) {
      auto retriever = AWSArchiveRetriever::make(set, cloud_);
      if (!retriever) return retriever;
      retriever->pause = pause_;
      static_cast<AWSArchiveRetriever&>(*retriever).repeatsRequestsAfter = repeatsRequestsAfter_;
      return retriever;
    };
    BackupConfig config;
    config.containsGlacierArchives = true;
    files_["/SET/backupconfig.json"] = bytes(json::write(config.toJSON()));
  }

  // A file whose only blob lies in a vault.
  Node archived(const std::string& content, const std::string& archiveId, std::optional<uint64_t> offset = {}) {
    Node node = file(content);
    BlobLoc& blob = node.dataBlobLocs.front();
    blob.relativePath = "glacier:photos:" + archiveId;
    blob.isPacked = offset.has_value();
    blob.offset = offset.value_or(0);
    return node;
  }
  RestoreRequest vaultRequest(std::map<std::string, Node> files) {
    RestoreRequest request = this->request(directory(std::move(files)));
    request.backupRecord.storageClass = "GLACIER_VAULT";
    return request;
  }
  static StorageLocation location() {
    return {.useSSL = true,
            .hasPassword = true,
            .dbId = 1,
            .name = "AWS",
            .providerType = "s3",
            .hostname = "s3.us-east-1.amazonaws.com",
            .username = "key",
            .s3BucketVersioningIsOn = false,
            .regionName = "us-east-1",
            .path = "/bucket/folder"};
  }
  static std::string outputs() {
    return KivAgentConstants::shared().applicationSupportDir + "/cache.noindex/storageLocations/1/kiv/glacierJobOutput";
  }

  TestCloudClock clock_;
  CloudServices cloud_;
  std::chrono::milliseconds pause_ = 20ms;
  std::chrono::nanoseconds repeatsRequestsAfter_ = 100ms;
};

// --- Vaults that do what is rare ---

struct VaultServer {
  TestCloud server;
  TestVaults& vaults = server.add<TestVaults>();
};

class VaultTest : private VaultServer, public ArchiveTest {
 protected:
  VaultTest() : ArchiveTest(server.url()) {}
  using VaultServer::server;
  using VaultServer::vaults;

  void expectNothingLeft() {
    EXPECT_THAT(vaults.topics, IsEmpty());
    EXPECT_THAT(vaults.queues, IsEmpty());
    std::error_code ignored;
    EXPECT_TRUE(!std::filesystem::exists(outputs()) || std::filesystem::is_empty(outputs(), ignored));
  }
};

TEST_F(VaultTest, RestoresThroughAllThatGoesWrong) {
  Bytes pack = bytes("head");
  StringIO::write("text/plain", pack);
  StringIO::writeAbsent(pack);
  DataIO::write(bytes("in a record"), pack);
  const uint64_t end = pack.size();
  vaults.archives = {{"pack", std::string(textOf(pack)) + "bare"}, {"alone", "alone"}, {"bad", "bad"}};
  vaults.failing = {"bad"};
  vaults.notices = {"no notice", json::write({{"Message", "no notice"}}),
                    json::write({{"Message", {{"ArchiveId", "bad"}}}})};
  server.fail({.on = "POST sqs.us-east-1.amazonaws.com/", .first = 4, .status = 400});  // the first look into the queue
  server.fail(
      {.on = "GET glacier.us-east-1.amazonaws.com/-/vaults/photos/jobs/pack-1/output", .every = 1, .status = 404});

  std::map<std::string, Node> files{{"alone", archived("alone", "alone")},
                                    {"bad", archived("bad", "bad")},
                                    {"missing", archived("missing", "missing")},
                                    {"in S3", file("in S3")}};
  for (int i = 0; i < 10; ++i)
    files[std::to_string(i)] = archived(i % 2 ? "in a record" : "bare", "pack", i % 2 ? 4 : end);
  const auto activity = restore(vaultRequest(files));
  EXPECT_EQ(activity.errorCount, 2) << log();
  EXPECT_THAT(log(), HasSubstr("Glacier restore request failed for archive: bad"));
  EXPECT_THAT(log(), HasSubstr("Glacier restore request failed for glacier:photos:missing"));
  EXPECT_EQ(read(at("alone")), "alone");
  EXPECT_EQ(read(at("in S3")), "in S3");
  for (int i = 0; i < 10; ++i) EXPECT_EQ(read(at(std::to_string(i))), i % 2 ? "in a record" : "bare");
  EXPECT_EQ(vaults.jobs["pack"], 2);  // the output of the first was gone
  EXPECT_EQ(vaults.downloads["pack"], 1);
  EXPECT_THAT(vaults.notices, IsEmpty());
  expectNothingLeft();
}

TEST_F(VaultTest, AsksForAllWhenItMeetsAnArchiveAndEndsAtOnce) {
  vaults.archives = {{"slow", "slow"}};
  vaults.slow = {"slow"};
  pause_ = 30s;
  auto stopped = job(request(directory({{"slow", archived("slow", "slow")}})));  // of class "STANDARD"
  std::jthread restoring([&] { stopped->run(); });
  for (int i = 0; i < 500; ++i) {
    std::this_thread::sleep_for(10ms);
    const std::lock_guard lock(server.mutex);
    if (vaults.jobs["slow"]) break;
  }
  std::this_thread::sleep_for(200ms);  // now the job waits
  const auto start = std::chrono::steady_clock::now();
  stopped->requestStop("enough");
  restoring.join();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
  EXPECT_EQ(vaults.jobs["slow"], 1);
  EXPECT_TRUE(last_.aborted);
  EXPECT_EQ(last_.errorCount, 0) << log();
  expectNothingLeft();
}

TEST_F(VaultTest, EndsWhenItCannotHearOfJobs) {
  server.fail({.on = "POST sqs.", .every = 1, .status = 403});
  EXPECT_EQ(restore(vaultRequest({{"file", archived("file", "file")}})).errorCount, 1);
  EXPECT_THAT(vaults.topics, IsEmpty());
}

TEST_F(VaultTest, DiscardsWhatAKilledAgentLeft) {
  std::filesystem::create_directories(outputs() + "/activity");
  AWSArchiveRetriever::discardEarlierOutputs();
  EXPECT_FALSE(std::filesystem::exists(outputs()));
}

TEST_F(VaultTest, ReadsACopiedSetAsItIs) {
  RestoreRequest copied = vaultRequest({{"file", file("file")}});
  copied.storageLocation.providerType = "folder";
  registry_.add("folder", registry_.provider("s3")->open);
  EXPECT_EQ(restore(copied).errorCount, 0) << log();
  EXPECT_EQ(read(at("file")), "file");
  EXPECT_THAT(server.requests(), IsEmpty());
}

TEST_F(VaultTest, DeletesArchives) {
  registerS3Locations(registry_, cloud_);
  ASSERT_TRUE(secrets_.save(Secret::passwordForStorageLocationDbId(1), "secret"));
  StorageLocation aws = location();
  vaults.archives = {{"old", ""}, {"new", ""}};
  EXPECT_TRUE(
      StorageLocationFS::open(aws, storage_, nullptr)->removeFileAtRelativePath("glacier:photos:old", {}, nullptr));
  EXPECT_EQ(vaults.archives.size(), 1);
}

// --- AWS as others imitate it ---

struct MotoServer {
  MotoServer() {
    Descriptor listener(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    ::bind(listener.get(), reinterpret_cast<sockaddr*>(&address), size);
    ::getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address), &size);
    listener = Descriptor();  // which leaves the port to the server
    const std::string port = std::to_string(ntohs(address.sin_port));
    url = "http://127.0.0.1:" + port;
    const std::string log = kTestRoot.directory + "/moto.log";
    const std::string command =
        fmt::format("command -v moto_server >/dev/null && exec moto_server -p {} >{} 2>&1", port, log);
    const char* const arguments[] = {"sh", "-c", command.c_str(), nullptr};
    ::posix_spawn(&pid, "/bin/sh", nullptr, nullptr, const_cast<char**>(arguments), environ);
    for (int i = 0; i < 600 && !isRunning; ++i) {
      std::this_thread::sleep_for(50ms);
      if (::waitpid(pid, nullptr, WNOHANG) != 0) {
        pid = 0;
        return;
      }
      const Descriptor client(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
      isRunning = ::connect(client.get(), reinterpret_cast<sockaddr*>(&address), size) == 0;
    }
  }
  ~MotoServer() {
    if (!pid) return;
    ::kill(pid, SIGKILL);
    ::waitpid(pid, nullptr, 0);
  }
  std::string url;
  pid_t pid = 0;
  bool isRunning = false;
};

class MotoTest : private MotoServer, public ArchiveTest {
 protected:
  MotoTest() : ArchiveTest(url) {}
  void SetUp() override {
    if (!isRunning) GTEST_SKIP() << "no moto_server";
  }
  // Sends a request of a kind that the system itself never sends.
  std::string send(const std::string& host, CloudRequest request) {
    const auto reply = AWSService(host, location(), "secret", cloud_).send(std::move(request), nullptr);
    EXPECT_TRUE(reply) << reply.error().description();
    return reply ? std::string(textOf(reply->body)) : "";
  }
};

TEST_F(MotoTest, WaitsForObjectsInS3) {
  Node packed = file("packed");
  packed.dataBlobLocs.front().isPacked = true;
  const Node root = directory({{"file", file("file")}, {"packed", packed}, {"plain", file("plain")}});
  const S3Service s3(location(), "secret", cloud_, {});
  ASSERT_TRUE(s3.createBucket("bucket", nullptr));
  registerS3Locations(registry_, cloud_);
  ASSERT_TRUE(secrets_.save(Secret::passwordForStorageLocationDbId(1), "secret"));
  const std::string slow = R"({"model_name": "s3::keyrestore", "transition": {"progression": "manual", "times": 5}})";
  const CloudRequest delay{.method = "POST", .url = "/moto-api/state-manager/set-transition", .body = bytesOf(slow)};
  send("s3", delay);

  for (const std::string storageClass : {"DEEP_ARCHIVE", "STANDARD"}) {
    for (const auto& [path, content] : files_) {
      const std::string text(textOf(content));
      const bool isArchived = text == "file" || (storageClass == "DEEP_ARCHIVE" && text == "packed");
      ASSERT_TRUE(s3.putObject(content, "/bucket/folder" + path, isArchived ? "DEEP_ARCHIVE" : "STANDARD", {}, nullptr,
                               nullptr));
    }
    RestoreRequest request = this->request(root);
    request.storageLocation = location();
    request.backupRecord.storageClass = storageClass;
    EXPECT_EQ(restore(request).errorCount, 0) << log();
    EXPECT_THAT(log(), HasSubstr("Finished requesting Glacier objects."));
    EXPECT_EQ(read(at("file")) + read(at("packed")) + read(at("plain")), "filepackedplain");
    std::filesystem::remove_all(destination_);
  }
}

TEST_F(MotoTest, HearsOfJobs) {
  const std::string jobs = "/-/vaults/photos/jobs", content = "in a vault", id = MD5Hash::hashData(bytesOf(content));
  const auto form = [&](const std::string& body) {
    return CloudRequest{.method = "POST",
                        .url = "/",
                        .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                        .body = bytesOf(body)};
  };
  send("glacier", {.method = "PUT", .url = "/-/vaults/photos"});
  send("glacier", {.method = "POST", .url = "/-/vaults/photos/archives", .body = bytesOf(content)});

  auto waiting = job(vaultRequest({{"file", archived(content, id)}}));
  std::jthread restoring([&] { waiting->run(); });
  Json finished;
  for (int i = 0; i < 200 && json::text(finished, "StatusCode") != "Succeeded"; ++i) {
    std::this_thread::sleep_for(100ms);
    const Json list = json::parse(std::string_view(send("glacier", {.method = "GET", .url = jobs}))).value()["JobList"];
    if (!list.empty()) finished = list[0];
  }
  const std::string topics = send("sns", form("Action=ListTopics&Version=2010-03-31"));
  const size_t topic = topics.find("<TopicArn>") + 10;
  send("sns", form(wwwFormURLEncodedString({{"Action", "Publish"},
                                            {"Version", "2010-03-31"},
                                            {"TopicArn", topics.substr(topic, topics.find('<', topic) - topic)},
                                            {"Message", json::write(finished)}})));
  restoring.join();
  EXPECT_EQ(last_.errorCount, 0) << log();
  EXPECT_EQ(read(at("file")), content);
  EXPECT_THAT(send("sns", form("Action=ListTopics&Version=2010-03-31")), Not(HasSubstr("<TopicArn>")));
}

}  // namespace
}  // namespace kiv
