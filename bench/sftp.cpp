// Our files over SFTP beside OpenSSH's own sftp: to and from the same server over the same line, in turn, login
// included. A ratio above 1 says that ours took less time.

#include <fmt/format.h>

#include "core/base/TestRoot.h"
#include "core/crypto/Random.h"
#include "storage/sftp/SFTPItemFS.h"
#include "storage/sftp/TestSFTPServer.h"

namespace kiv {
namespace {

// For each delay, main makes a Comparison with a test server of its own, and run sends the same
// random bytes up and down, first through the sftp program and then through SFTPItemFS. check ends
// the process with a message as soon as something fails, so a printed line stands for transfers
// that succeeded.
void check(bool succeeded, std::string_view text) {
  if (succeeded) return;
  fmt::print(stderr, "{}\n", text);
  std::exit(1);
}

double secondsOf(const std::function<void()>& work) {
  const auto begin = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

class Comparison final {
 public:
  explicit Comparison(std::chrono::milliseconds delay) { server_.delay = delay; }
  ~Comparison() { std::filesystem::remove_all(directory_); }

  void run(size_t files, size_t size) {
    const Bytes contents = dataWithRandomBytesOfLength(size);
    // Our files go into the directory "ours" below the server's files, theirs into "theirs", so
    // the two never mix.
    const std::string local = directory_ + "/local", theirs = server_.files() + "/theirs", ours = server_.files();
    std::filesystem::create_directory(local);
    for (size_t i = 0; i < files; ++i)
      check(writeCopyAtomically(fmt::format("{}/{}", local, i), contents, 0644).has_value(), "write");
    const auto path = [&](size_t i) { return fmt::format("{}/ours/{}", ours, i); };

    // Each round prints a line of its own and then removes what it made, so that the next one
    // creates its files anew.
    for (int round = 0; round < 2; ++round) {
      const double theirPut = secondsOf([&] { runSFTP(fmt::format("put -r {} {}", local, theirs)); });
      // The factory and the file system are made within the timed work because the sftp program
      // logs in anew for each command, too.
      const double ourPut = secondsOf([&] {
        SFTPServerFactory servers;
        SFTPItemFS fs(servers, server_.login(), ours + "/temp");
        for (size_t i = 0; i < files; ++i) {
          const auto created = fs.createFile(contents, path(i), {}, {}, nullptr, nullptr);
          // The arguments are evaluated before check is called, so error() may be asked for only
          // if there is one.
          check(created.has_value(), created ? "" : created.error().description());
        }
      });
      const double theirGet = secondsOf([&] { runSFTP(fmt::format("get -r {} {}/back", theirs, directory_)); });
      const double ourGet = secondsOf([&] {
        SFTPServerFactory servers;
        SFTPItemFS fs(servers, server_.login(), ours + "/temp");
        for (size_t i = 0; i < files; ++i)
          check(fs.contentsOfFileAtPath(path(i), true, nullptr, nullptr) == contents, "read");
      });
      // Dividing by 500 takes the delay as microseconds one way and gives milliseconds both ways:
      // 25 ms are 25,000 / 500 = 50 ms.
      fmt::print("{:3} files of {:7.1f} KB, {:3} ms round trip: write {:6.2f} s, sftp {:6.2f} s, ratio {:5.2f}; "
                 "read {:6.2f} s, sftp {:6.2f} s, ratio {:5.2f}\n",
                 files, static_cast<double>(size) / 1e3, server_.delay.load().count() / 500, ourPut, theirPut,
                 theirPut / ourPut, ourGet, theirGet, theirGet / ourGet);
      for (const std::string& made : {theirs, ours + "/ours", directory_ + "/back"}) std::filesystem::remove_all(made);
    }
    std::filesystem::remove_all(local);
  }

 private:
  void runSFTP(const std::string& command) {
    const SFTPLogin login = server_.login();
    const std::string batch = directory_ + "/batch";
    // The stream is a temporary, so the file is written and closed before sftp starts to read it.
    std::ofstream(batch) << command << "\n";
    // In batch mode, sftp asks for no password and exits with an error when a transfer fails. The
    // host key options keep it from asking about the test server's key and from recording it among
    // the user's known hosts.
    Task sftp("/usr/bin/sftp", {"-q", "-b", batch, "-i", *login.privateKeyPath, "-P", std::to_string(login.port), "-o",
                                "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null", "-o",
                                "LogLevel=ERROR", login.username + "@" + login.hostname});
    check(sftp.execute() && sftp.exitCode() == 0, textOf(sftp.stderrData()));
  }

  TestSFTPServer server_;
  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/kivbenchXXXXXX").value();
};

}  // namespace
}  // namespace kiv

int main() {
  // Lines appear as they are printed, even when the output goes to a pipe or a file.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  for (const int delay : {0, 25}) {
    // Without the extra parentheses, this would declare a function named comparison.
    kiv::Comparison comparison((std::chrono::milliseconds(delay)));
    // One file of 100 MB shows mainly the throughput; the 50 small ones show what each file costs
    // in round trips.
    comparison.run(1, 100'000'000);
    comparison.run(50, 100'000);
  }
}
