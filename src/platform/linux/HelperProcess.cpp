#include "platform/HelperProcess.h"

#include <poll.h>
#include <pwd.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <csignal>
#include <mutex>
#include <thread>

#include "core/base/KivAgentConstants.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/io/FieldIO.h"
#include "core/io/SystemCall.h"
#include "platform/ExePath.h"
#include "platform/linux/Accounts.h"
#include "platform/linux/Launch.h"

namespace kiv {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Helpers that were killed, but wait for a file system that no longer answers. Each takes up room until it is waited
// for once more after its end.
std::mutex hangingMutex;  // guards hanging
std::vector<pid_t> hanging;

void forgetEndedHelpers() {
  const std::lock_guard lock(hangingMutex);
  std::erase_if(hanging, [](pid_t pid) { return ::waitpid(pid, nullptr, WNOHANG) != 0; });
}

std::string homeOf(uid_t uid) {
  passwd entry;
  std::vector<char> texts;
  return askAccounts(getpwuid_r, uid, entry, texts) == 0 ? entry.pw_dir : "";
}

}  // namespace

std::string HelperProcess::standardPath(std::string_view name) {
  return stringByAppendingPathComponent(stringByDeletingLastPathComponent(ExePath::pathOfExe().value_or("")), name);
}

Result<std::unique_ptr<HelperProcess>> HelperProcess::start(const std::string& path, uid_t uid) {
  forgetEndedHelpers();
  Pipe in, out;
  if (!in.open() || !out.open()) return fail(posixError(errno, "failed to launch " + path));
  Launch launch{.path = path};
  if (uid != ::geteuid()) launch.uid = uid;
  const pid_t pid = TRY(launch.start(in.readEnd.get(), out.writeEnd.get(), STDERR_FILENO));
  const std::string name = lastPathComponent(path);
  std::unique_ptr<HelperProcess> helper(new HelperProcess(pid, std::move(in.writeEnd), std::move(out.readEnd), name));

  Bytes header;
  StringIO::write(KivAgentConstants::shared().root + homeOf(uid) + "/Library/Logs/" + name, header);
  IntegerIO::writeUInt32(static_cast<uint32_t>(ZoLog::shared().zoLogLevel()), header);
  IntegerIO::writeUInt32(uid, header);
  TRY(helper->ask(header, milliseconds(0)));  // never waits: a new pipe has room for the header
  return helper;
}

Result<BufferedInputStream*> HelperProcess::ask(ByteView request, milliseconds longest, OpDelegate* opDelegate) {
  answers_.deadline = steady_clock::now() + longest;
  answers_.opDelegate = opDelegate;
  while (!request.empty()) {
    TRY(answers_.waitFor(input_.get(), POLLOUT));
    // A pipe that can be written to has room for PIPE_BUF bytes. More could block.
    const size_t count = TRY(requests_.write(request.first(std::min<size_t>(request.size(), PIPE_BUF))));
    request = request.subspan(count);
  }
  return &bufferedAnswers_;
}

Result<> HelperProcess::Answers::waitFor(int descriptor, short events) {
  constexpr int kBetweenQuestions = 500;  // milliseconds
  pollfd waited{.fd = descriptor, .events = events};
  while (TEMP_FAILURE_RETRY(::poll(&waited, 1, kBetweenQuestions)) == 0) {
    if (steady_clock::now() >= deadline) return fail(errorDomain, -1, program_ + " doesn't answer");
    TRY(shouldContinue(opDelegate));
  }
  return {};
}

Result<size_t> HelperProcess::Answers::read(ByteSpan into) {
  TRY(waitFor(descriptor_.get(), POLLIN));
  const ssize_t count = TEMP_FAILURE_RETRY(::read(descriptor_.get(), into.data(), into.size()));
  if (count < 0) return callFailed("read", description(), "failed to read from " + program_);
  return static_cast<size_t>(count);
}

std::optional<int> HelperProcess::finish(milliseconds longest) {
  input_.reset();
  return waitForEnd(longest);
}

std::optional<int> HelperProcess::waitForEnd(milliseconds longest) {
  const auto limit = steady_clock::now() + longest;
  int status = 0;
  while (::waitpid(pid_, &status, WNOHANG) == 0) {
    if (steady_clock::now() >= limit) return std::nullopt;
    std::this_thread::sleep_for(milliseconds(10));
  }
  hasEnded_ = true;
  return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

HelperProcess::~HelperProcess() {
  if (hasEnded_) return;
  ::kill(pid_, SIGKILL);
  if (waitForEnd(std::chrono::seconds(1))) return;
  LOG_WARN("process {} doesn't end", pid_);
  const std::lock_guard lock(hangingMutex);
  hanging.push_back(pid_);
}

}  // namespace kiv
