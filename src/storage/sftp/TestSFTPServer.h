#pragma once

#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <pwd.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <atomic>
#include <deque>
#include <filesystem>
#include <fstream>
#include <list>
#include <mutex>
#include <thread>

#include "core/io/Descriptor.h"
#include "core/io/Files.h"
#include "platform/Task.h"
#include "storage/sftp/SFTPServerImpl.h"

namespace kiv {

// OpenSSH's own server on a loopback address, behind a line that can be slow, stall and break. It runs one sshd for
// each connection, which ends with it.
//
// When root runs the tests, the server knows a user with a password. It has a view of /etc of its own for that, so that
// the machine's files stay as they are. Otherwise, tests log in with a key as the user who runs them.
class TestSFTPServer final {
 public:
  static constexpr const char* kPassword = "geheim";

  TestSFTPServer() {
    static const bool isLibraryReady = SFTPServerImpl::initializeLibrary().has_value();
    EXPECT_TRUE(isLibraryReady);
    static std::atomic<int> number = 0;
    hostname_ = "127.0.1." + std::to_string(++number);  // fingerprints are kept by name
    std::filesystem::create_directory(files());
    std::filesystem::permissions(directory_, std::filesystem::perms(0711));
    makeHostKey("ed25519");
    privateKeyPath_ = makeKey("ed25519");
    if (::geteuid() == 0) makeUser();
    write("sshd_config", fmt::format("HostKey {0}/host_key\nAuthorizedKeysFile {0}/authorized_keys\nStrictModes no\n"
                                     "PermitRootLogin yes\nUsePAM {1}\nKbdInteractiveAuthentication yes\n"
                                     "Subsystem sftp internal-sftp\nLogLevel ERROR\n",
                                     directory_, hasPasswordUser() ? "yes" : "no"));

    listener_ = Descriptor(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(0x7f000100 + static_cast<uint32_t>(number))}};
    socklen_t size = sizeof address;
    EXPECT_EQ(::bind(listener_.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
    // The loopback's own buffers are so large that a sender would not notice a slow line.
    const int segment = 1'460, window = 65'536;
    ::setsockopt(listener_.get(), IPPROTO_TCP, TCP_MAXSEG, &segment, sizeof segment);
    ::setsockopt(listener_.get(), SOL_SOCKET, SO_RCVBUF, &window, sizeof window);
    EXPECT_EQ(::listen(listener_.get(), 100), 0);
    ::getsockname(listener_.get(), reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    acceptor_ = std::thread([this] {
      for (;;) {
        Descriptor client(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!client) return;
        if (isAway) continue;
        const int on = 1;
        ::setsockopt(client.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        const std::lock_guard lock(mutex_);
        connections_.emplace_back(*this, std::move(client));
      }
    });
  }
  ~TestSFTPServer() {
    ::shutdown(listener_.get(), SHUT_RDWR);
    acceptor_.join();
    isStalled = false;
    cut();
    connections_.clear();
    std::filesystem::remove_all(directory_);
  }

  std::string files() const { return directory_ + "/files"; }  // the user's own
  bool hasPasswordUser() const { return username_ == kUser; }
  SFTPLogin login() const {
    return {.hostname = hostname_, .port = port_, .username = username_, .privateKeyPath = privateKeyPath_};
  }
  SFTPLogin loginAsSelf() const {  // as whoever runs the tests
    SFTPLogin self = login();
    self.username = ::getpwuid(::geteuid())->pw_name;
    return self;
  }
  SFTPLogin passwordLogin() const {
    return {.hostname = hostname_, .port = port_, .username = username_, .password = kPassword};
  }

  // Replaces the server's key.
  void makeHostKey(const std::string& type) { makeKeyFile("host_key", type, ""); }
  // A new key that lets the user in.
  std::string makeKey(const std::string& type, const std::string& passphrase = "",
                      const std::string& format = "RFC4716") {
    const std::string name = "key" + std::to_string(++keys_);
    makeKeyFile(name, type, passphrase, format);
    std::ofstream(directory_ + "/authorized_keys", std::ios::app)
        << std::ifstream(directory_ + "/" + name + ".pub").rdbuf();
    return directory_ + "/" + name;
  }
  void set(const std::string& option) {  // for later connections; the first value of an option counts
    std::stringstream rest;
    rest << std::ifstream(directory_ + "/sshd_config").rdbuf();
    write("sshd_config", option + "\n" + rest.str());
  }

  // For later connections with the password: the server of small devices, which takes only 24 kB at a time.
  void useDropbear() {
    Task makeKey("/usr/bin/dropbearkey", {"-t", "ed25519", "-f", directory_ + "/dropbear_key"});
    EXPECT_TRUE(makeKey.execute());
    command_ = "exec /usr/sbin/dropbear -i -r $0/dropbear_key";
  }

  std::atomic<std::chrono::microseconds> delay = std::chrono::microseconds(0);  // each way
  std::atomic<bool> isStalled = false;                                          // nothing gets through
  std::atomic<bool> isAway = false;                                             // new connections end at once
  std::atomic<size_t> bytesPerSecond = 0;                                       // towards the server; 0: no limit
  std::atomic<uint64_t> bytesSent = 0;                                          // by the server
  // How many more pieces reach the server before the line breaks, once. A request that nothing follows is one piece.
  std::atomic<int64_t> piecesUntilCut = std::numeric_limits<int64_t>::max();

  // For later connections: the server ends them when it is asked to sync a file.
  void breakOffAtSync() {
    write("relay.py", R"(import os, struct, subprocess, sys
server = subprocess.Popen(["/usr/lib/openssh/sftp-server"], stdin=subprocess.PIPE)
while length := sys.stdin.buffer.read(4):
    packet = sys.stdin.buffer.read(*struct.unpack(">I", length))
    if packet.startswith(b"\xc8") and b"fsync@" in packet[:20]:
        server.kill()
        os.kill(os.getppid(), 9)
    server.stdin.write(length + packet)
    server.stdin.flush()
)");
    set(fmt::format("ForceCommand exec /usr/bin/python3 {}/relay.py", directory_));
  }

  void cut() {
    const std::lock_guard lock(mutex_);
    for (auto& connection : connections_) connection.cut();
  }
  void killSessions() {
    const std::lock_guard lock(mutex_);
    for (auto& connection : connections_) ::kill(-connection.process, SIGKILL);
  }
  size_t connectionCount() {  // so far
    const std::lock_guard lock(mutex_);
    return connections_.size();
  }

 private:
  static constexpr const char* kUser = "kivtest";
  static constexpr uid_t kUserId = 54'321;

  struct Connection {
    Connection(TestSFTPServer& server, Descriptor accepted) : client(std::move(accepted)) {
      int ends[2];
      if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return;
      session = Descriptor(ends[0]);
      const Descriptor end(ends[1]);
      process = server.startSession(end.get());
      up = std::thread([&] { server.relay(client.get(), session.get(), true); });
      down = std::thread([&] { server.relay(session.get(), client.get(), false); });
    }
    ~Connection() {
      up.join();
      down.join();
      ::kill(-process, SIGKILL);
      ::waitpid(process, nullptr, 0);
    }
    void cut() const {
      ::shutdown(client.get(), SHUT_RDWR);
      ::shutdown(session.get(), SHUT_RDWR);
    }
    Descriptor client, session;
    pid_t process = 0;
    std::thread up, down;
  };

  void write(const std::string& name, const std::string& text) const { std::ofstream(directory_ + "/" + name) << text; }

  void makeKeyFile(const std::string& name, const std::string& type, const std::string& passphrase,
                   const std::string& format = "RFC4716") const {
    const std::string path = directory_ + "/" + name;
    std::filesystem::remove(path);
    Task keygen("/usr/bin/ssh-keygen", {"-q", "-t", type, "-N", passphrase, "-m", format, "-f", path});
    EXPECT_TRUE(keygen.execute());
    EXPECT_EQ(keygen.exitCode(), 0) << textOf(keygen.stderrData());
  }

  void makeUser() {
    std::filesystem::create_directories("/run/sshd");  // as the package's own service does
    Task unshare("/usr/bin/unshare", {"-m", "true"});
    if (!unshare.execute() || unshare.exitCode() != 0) return;
    username_ = kUser;
    EXPECT_EQ(::chown(files().c_str(), kUserId, kUserId), 0);
    std::stringstream passwd;
    passwd << std::ifstream("/etc/passwd").rdbuf() << fmt::format("{0}:x:{1}:{1}::/:/bin/sh\n", kUser, kUserId);
    write("passwd", passwd.str());
    write("shadow", fmt::format("{}:$6$kivkivkiv$c4WJLypKKZvZ/1PL.nCB3PbC07gk7JlVibf.p5JxhZOtoRDnQhQJQ1uU8.8DNpqb/"
                                "ZiWRoOuXE4xStKpQHwoJ.:19000::::::\nroot:*:19000::::::\n",
                                kUser));
    write("pam", "auth required pam_unix.so nodelay\naccount required pam_permit.so\nsession required pam_permit.so\n");
    // PAM looks the client up at each login, by this name. A name server that loses the question costs five seconds.
    write("hosts", "127.0.0.1 localhost UNKNOWN\n");
  }

  pid_t startSession(int socket) const {
    std::string script = command_;
    if (hasPasswordUser())
      script = "cd $0 && mount --bind passwd /etc/passwd && mount --bind shadow /etc/shadow && "
               "mount --bind pam /etc/pam.d/sshd && mount --bind hosts /etc/hosts && " +
               script;
    std::vector<std::string> command{"sh", "-c", script, directory_};
    if (hasPasswordUser()) command.insert(command.begin(), {"unshare", "-m"});
    std::vector<char*> arguments;
    for (auto& argument : command) arguments.push_back(argument.data());
    arguments.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawn_file_actions_adddup2(&actions, socket, 0);
    ::posix_spawn_file_actions_adddup2(&actions, socket, 1);
    ::posix_spawn_file_actions_addopen(&actions, 2, (directory_ + "/log").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0644);
    posix_spawnattr_t attributes;
    ::posix_spawnattr_init(&attributes);
    ::posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
    pid_t process = 0;
    EXPECT_EQ(::posix_spawnp(&process, arguments[0], &actions, &attributes, arguments.data(), environ), 0);
    ::posix_spawnattr_destroy(&attributes);
    ::posix_spawn_file_actions_destroy(&actions);
    return process;
  }

  void relay(int from, int to, bool isUp) {
    using Clock = std::chrono::steady_clock;
    std::deque<std::pair<Clock::time_point, Bytes>> onTheWay;
    for (bool ended = false; !ended || !onTheWay.empty();) {
      const bool isDue = !onTheWay.empty() && onTheWay.front().first <= Clock::now();
      pollfd ends[] = {{ended || onTheWay.size() > 2'000 ? -1 : from, POLLIN, 0}, {isDue ? to : -1, POLLOUT, 0}};
      timespec wait{1, 0};
      if (!onTheWay.empty() && !isDue)
        wait = {0, std::clamp<long>((onTheWay.front().first - Clock::now()).count(), 0, 999'999'999)};
      ::ppoll(ends, 2, &wait, nullptr);
      if (ends[0].revents) {
        if (isUp && --piecesUntilCut < 0) {
          piecesUntilCut = std::numeric_limits<int64_t>::max();
          ::shutdown(from, SHUT_RDWR);
          break;
        }
        Bytes bytes(32'768);
        const ssize_t count = ::read(from, bytes.data(), bytes.size());
        ended = count <= 0;
        bytes.resize(static_cast<size_t>(std::max<ssize_t>(count, 0)));
        if (!isUp) bytesSent += bytes.size();
        if (const size_t rate = isUp ? bytesPerSecond.load() : 0)
          std::this_thread::sleep_for(std::chrono::microseconds(bytes.size() * 1'000'000 / rate));
        if (!ended) onTheWay.emplace_back(Clock::now() + delay.load(), std::move(bytes));
      }
      if (ends[1].revents) {
        while (isStalled) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        Bytes& bytes = onTheWay.front().second;
        const ssize_t count = ::send(to, bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count < 0 && errno != EAGAIN) break;
        bytes.erase(bytes.begin(), bytes.begin() + std::max<ssize_t>(count, 0));
        if (bytes.empty()) onTheWay.pop_front();
      }
    }
    ::shutdown(to, SHUT_WR);
  }

  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "kivsftpXXXXXX").value();
  std::string hostname_, privateKeyPath_;
  std::string username_ = ::getpwuid(::geteuid())->pw_name;
  int32_t port_ = 0;
  int keys_ = 0;
  std::string command_ = "exec /usr/sbin/sshd -i -e -f $0/sshd_config";
  Descriptor listener_;
  std::mutex mutex_;  // guards connections_
  std::list<Connection> connections_;
  std::thread acceptor_;
};

}  // namespace kiv
