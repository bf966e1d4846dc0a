#include "storage/sftp/SFTPServerImpl.h"

#include <gmock/gmock.h>

#include "core/base/KivAgentConstants.h"
#include "core/base/TestRoot.h"
#include "core/crypto/Random.h"
#include "core/http/SimpleDTD.h"
#include "platform/TestMounts.h"
#include "storage/sftp/TestSFTPServer.h"

// libssh2 1.10 loses a few bytes with each ECDSA key that it reads.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:CRYPTO_zalloc";
}

namespace kiv {
namespace {

using testing::AnyOf, testing::HasSubstr;

std::string outcome(const SFTPLogin& login) {
  const auto server = SFTPServerImpl::connect(login);
  return server ? "connected" : server.error().description();
}

TEST(SFTPServerImpl, LogsInWithKeys) {
  TestSFTPServer server;
  SFTPLogin login = server.login();
  for (const std::string type : {"ed25519", "ecdsa"}) {
    for (const std::string passphrase : {"", "secret"}) {
      login.privateKeyPath = server.makeKey(type, passphrase);
      login.passphrase = passphrase;
      EXPECT_EQ(outcome(login), "connected") << type << passphrase;
    }
    login.passphrase = "wrong";
    EXPECT_THAT(outcome(login), HasSubstr("userauth publickey: ")) << type;
  }
  login.passphrase = std::nullopt;
  login.privateKeyPath = server.makeKey("rsa");
  EXPECT_THAT(outcome(login), AnyOf("connected", HasSubstr("use an Ed25519 or ECDSA key"))) << "as libssh2 can";
  login.privateKeyPath = "";
  EXPECT_EQ(outcome(login), "SFTP: no password or private key path given");
}

TEST(SFTPServerImpl, LogsInWithAPassword) {
  TestSFTPServer server;
  if (!server.hasPasswordUser()) GTEST_SKIP() << "the server can't have a user of its own here";
  SFTPLogin wrong = server.passwordLogin();
  wrong.password = "wrong";
  EXPECT_THAT(outcome(wrong), HasSubstr("ssh userauth password: "));
  wrong.privateKeyPath = server.login().privateKeyPath;
  EXPECT_EQ(outcome(wrong), "connected") << "the key is tried last";
  server.set("PasswordAuthentication no");
  EXPECT_EQ(outcome(server.passwordLogin()), "connected") << "keyboard-interactive";
  server.set("PasswordAuthentication yes\nKbdInteractiveAuthentication no");
  EXPECT_EQ(outcome(server.passwordLogin()), "connected");
}

TEST(SFTPServerImpl, RefusesAChangedHostKeyUntilItIsAccepted) {
  TestSFTPServer server;
  const SFTPLogin login = server.login();
  EXPECT_EQ(outcome(login), "connected");
  const std::string path = KivAgentConstants::shared().applicationSupportDir + "/sftp_fingerprints/" + login.hostname;
  const Bytes first = contentsOfFile(path).value();
  EXPECT_EQ(first.size(), 20);
  EXPECT_EQ(outcome(login), "connected");

  server.makeHostKey("ecdsa");
  const auto refused = SFTPServerImpl::connect(login);
  EXPECT_EQ(refused.error().code(), -30);
  EXPECT_THAT(refused.error().description(),
              testing::MatchesRegex("Fingerprint for " + login.hostname +
                                    " has changed from [0-9a-f]+ to [0-9a-f]+.*acceptFingerprint.*"));
  EXPECT_EQ(contentsOfFile(path), first);
  EXPECT_TRUE(SFTPServerImpl::connect(login, true));
  EXPECT_EQ(outcome(login), "connected");

  server.makeHostKey("rsa");
  EXPECT_THAT(outcome(login), AnyOf(HasSubstr("has changed"), HasSubstr("give the server an Ed25519 or ECDSA key")));
}

TEST(SFTPServerImpl, SaysWhatTheServerMustAllow) {
  for (const auto& [option, advice] :
       {std::pair("Ciphers aes256-ctr\nMACs umac-128@openssh.com", "hmac-sha2-256"),
        std::pair("Ciphers aes256-gcm@openssh.com,chacha20-poly1305@openssh.com", "aes256-ctr")}) {
    TestSFTPServer server;
    server.set(option);
    const std::string outcome = kiv::outcome(server.login());
    if (LIBSSH2_VERSION_NUM >= 0x010b00 && outcome == "connected") continue;  // it knows all ciphers of OpenSSH
    EXPECT_THAT(outcome, testing::AllOf(HasSubstr(advice), testing::Not(HasSubstr("RSA"))));
  }
}

TEST(SFTPServerImpl, SaysWhyItCantConnect) {
  for (const std::string name : {"", ".", "..", "../../etc/x", "a/b"})
    EXPECT_THAT(outcome({.hostname = name}), HasSubstr("invalid host name")) << name;
  EXPECT_EQ(outcome({.hostname = "nowhere.invalid"}), "unable to resolve host nowhere.invalid");

  Descriptor listener(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  ASSERT_EQ(::bind(listener.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
  ::getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address), &size);
  const SFTPLogin login{.hostname = "127.0.0.1", .port = ntohs(address.sin_port)};
  const auto refused = SFTPServerImpl::connect(login);
  EXPECT_EQ(refused.error().code(), -37);
  EXPECT_TRUE(refused.error().isTransientError());

  ASSERT_EQ(::listen(listener.get(), 1), 0);
  std::jthread otherServer([&] {
    const Descriptor client(::accept(listener.get(), nullptr, nullptr));
    EXPECT_EQ(::write(client.get(), "\n", 1), 1);
  });
  const auto noSSH = SFTPServerImpl::connect(login);
  ASSERT_FALSE(noSSH);
  EXPECT_FALSE(noSSH.error().isNotFound()) << "nobody may conclude that an object is missing";
  EXPECT_TRUE(noSSH.error().isTransientError()) << noSSH.error().description();
}

TEST(SFTPServerImpl, TriesAllAddressesOfTheServer) {
  if (!keepMountsToOurselves()) GTEST_SKIP() << "can't mount here";
  TestSFTPServer server;
  SFTPLogin login = server.login();
  const std::string hosts = server.files() + "/hosts";
  std::ofstream(hosts) << "127.0.0.9 nas\n" << login.hostname << " nas\n";  // nothing listens at the first one
  ASSERT_EQ(::mount(hosts.c_str(), "/etc/hosts", nullptr, MS_BIND, nullptr), 0);
  login.hostname = "nas";
  EXPECT_TRUE(SFTPServerImpl::connect(login, true));  // the name may have had another server, with another key
  ::umount2("/etc/hosts", MNT_DETACH);
}

// Wherever the line breaks, trying again may help.
TEST(SFTPServerImpl, ALineThatBreaksDuringTheLoginIsNoRefusal) {
  for (const bool usesPassword : {false, true}) {
    TestSFTPServer server;
    if (usesPassword && !server.hasPasswordUser()) break;
    for (int pieces = 0;; ++pieces) {
      server.piecesUntilCut = pieces;
      const auto connected = SFTPServerImpl::connect(usesPassword ? server.passwordLogin() : server.login());
      if (connected) {
        EXPECT_GT(pieces, 5);
        break;
      }
      EXPECT_TRUE(connected.error().isTransientError()) << pieces << ": " << connected.error().description();
      ASSERT_LT(pieces, 100);
    }
  }
}

TEST(SFTPServerImpl, WritesThroughASmallWindow) {
  TestSFTPServer server;
  if (!server.hasPasswordUser()) GTEST_SKIP() << "the server can't have a user of its own here";
  server.useDropbear();
  const auto connection = SFTPServerImpl::connect(server.passwordLogin()).value();
  const Bytes object = dataWithRandomBytesOfLength(1'000'000);
  ASSERT_TRUE(connection->createFile(object, server.files() + "/object", nullptr));
  EXPECT_EQ(connection->contentsOfFileAtPath(server.files() + "/object"), object);
}

// As when it was killed for its memory: sshd, and so the connection, stays.
TEST(SFTPServerImpl, NoticesThatTheServersProgramHasEnded) {
  TestSFTPServer server;
  server.set("ForceCommand /usr/lib/openssh/sftp-server | stdbuf -o0 head -c 100000");
  const auto connection = SFTPServerImpl::connect(server.login()).value();
  const std::string path = server.files() + "/object";
  ASSERT_TRUE(connection->createFile(Bytes(1'000'000), path, nullptr));
  const auto contents = connection->contentsOfFileAtPath(path);
  ASSERT_FALSE(contents);
  EXPECT_TRUE(contents.error().isTransientError());
}

class ConnectedServer : public testing::Test {
 protected:
  std::string at(std::string_view name) const { return fmt::format("{}/{}", server_.files(), name); }
  TestSFTPServer server_;
  const std::unique_ptr<SFTPServerImpl> connection_ = SFTPServerImpl::connect(server_.login()).value();
};

TEST_F(ConnectedServer, ABrokenLineIsNoStop) {
  server_.cut();
  const auto item = connection_->itemAtPath(at("object"));
  ASSERT_FALSE(item);
  EXPECT_NE(item.error().code(), code::kStopped) << item.error().description();
  EXPECT_TRUE(item.error().isTransientError());
}

TEST_F(ConnectedServer, AMissingFolderHasNoPath) {
  EXPECT_EQ(connection_->realPathForPath(at("missing/folder")).error().code(), LIBSSH2_FX_NO_SUCH_FILE);
}

TEST_F(ConnectedServer, ListsWhatThereIs) {
  ASSERT_TRUE(connection_->createDirectory(at("a/directory")));
  ASSERT_TRUE(connection_->createFile(bytesOf("four"), at("a/file"), nullptr));
  std::filesystem::create_symlink("directory", at("a/link to directory"));
  std::filesystem::create_symlink("nothing", at("a/link"));
  std::ofstream(at("a/\xff")) << "a name that is not UTF-8";
  const ItemsByName items = connection_->itemsByNameInDirectory(at("a")).value();
  ASSERT_EQ(items.size(), 4);
  EXPECT_TRUE(items.at("directory").isDirectory);
  EXPECT_TRUE(items.at("link to directory").isDirectory);
  EXPECT_FALSE(items.at("link").isDirectory);
  EXPECT_EQ(items.at("file").fileSize, 4);
  EXPECT_LT(now() - items.at("file").fileLastModified.value(), std::chrono::minutes(1));

  EXPECT_EQ(connection_->realPathForPath(at("a/../a/link to directory/")), at("a/directory"));
  EXPECT_THAT(connection_->contentsOfFileAtPath(at("a")).error().description(), HasSubstr("because it's a directory"));
  EXPECT_THAT(connection_->createDirectory(at("a/file")).error().description(), HasSubstr("is not a directory"));
  EXPECT_FALSE(connection_->createDirectory(at("a/file/below")));
  EXPECT_TRUE(connection_->createDirectory(at("a/link to directory"))) << "there is one already";
  Bytes buffer(9);
  const auto beyond = connection_->readContentsOfRange(ByteRange{1, 9}, at("a/file"), buffer);
  EXPECT_EQ(beyond.error().description(), "requested bytes at 1 length 9 but got 3 bytes");
}

TEST_F(ConnectedServer, TellsUnreadableFromMissing) {
  if (server_.login().username == "root") GTEST_SKIP() << "root reads everything";
  ASSERT_TRUE(connection_->createDirectory(at("closed")));
  ASSERT_TRUE(connection_->createFile(bytesOf("x"), at("secret"), nullptr));
  for (const char* name : {"closed", "secret"}) std::filesystem::permissions(at(name), std::filesystem::perms::none);
  EXPECT_EQ(connection_->itemsByNameInDirectory(at("closed")).error().code(), LIBSSH2_FX_PERMISSION_DENIED);
  EXPECT_EQ(connection_->contentsOfFileAtPath(at("secret")).error().code(), LIBSSH2_FX_PERMISSION_DENIED);
  for (const char* name : {"closed/file", "closed/below/file"}) {
    EXPECT_EQ(connection_->itemsByNameInDirectory(at(name)).error().code(), LIBSSH2_FX_PERMISSION_DENIED) << name;
    EXPECT_EQ(connection_->itemAtPath(at(name)).error().code(), LIBSSH2_FX_PERMISSION_DENIED) << name;
  }
  EXPECT_TRUE(connection_->itemsByNameInDirectory(at("missing"))->empty());
  std::filesystem::permissions(at("closed"), std::filesystem::perms::owner_all);  // so that it can be removed
}

TEST_F(ConnectedServer, SleepsWhileTheLineIsSlow) {
  const auto processorTime = [] {
    timespec time{};
    ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
  };
  server_.bytesPerSecond = 2'000'000;
  const auto before = processorTime();
  ASSERT_TRUE(connection_->createFile(Bytes(4'000'000), at("file"), nullptr));
  EXPECT_LT(processorTime() - before, std::chrono::milliseconds(250));
}

TEST_F(ConnectedServer, ReadsLittleMoreThanIsWanted) {
  ASSERT_TRUE(connection_->createFile(dataWithRandomBytesOfLength(1'000'000), at("pack"), nullptr));
  for (const size_t length : {1, 20'001, 100'003}) {
    Bytes object(length);
    const uint64_t before = server_.bytesSent;
    ASSERT_TRUE(connection_->readContentsOfRange(ByteRange{300'000, length}, at("pack"), object));
    EXPECT_LT(server_.bytesSent - before, length * 5 / 4 + 2'000);
  }
}

TEST_F(ConnectedServer, KeepsTheTransferLimit) {
  for (const auto& [size, kbps, milliseconds] : {std::tuple(300'000, 500, 500), std::tuple(5'000, 10, 400)}) {
    SimpleDTD dtd(nullptr, HTTPThrottle{2, static_cast<uint64_t>(kbps)});
    const auto begin = std::chrono::steady_clock::now();
    ASSERT_TRUE(connection_->createFile(Bytes(static_cast<size_t>(size)), at("file"), &dtd));
    const auto spent = std::chrono::steady_clock::now() - begin;
    EXPECT_GE(spent, std::chrono::milliseconds(milliseconds));
    EXPECT_LT(spent, std::chrono::milliseconds(8 * milliseconds));
  }
}

}  // namespace
}  // namespace kiv
