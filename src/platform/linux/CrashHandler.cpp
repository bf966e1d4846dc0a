#include "platform/CrashHandler.h"

#include <execinfo.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <csignal>
#include <cstring>

#include "core/base/Text.h"

namespace kiv {
namespace {

constexpr std::array kSignals = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};

struct Report {
  std::string path, directory, program;
};
const Report* report = nullptr;  // never freed: the process can crash at its very end

void append(int file, const char* text) {
  [[maybe_unused]] const auto written = ::write(file, text, std::strlen(text));  // nobody is left to tell of an error
}

// Nothing here may allocate or take a lock: the crashed thread may be in the middle of either.
void handle(int signal) {
  static std::atomic_flag isCrashing;
  while (isCrashing.test_and_set()) ::pause();  // the first thread to crash ends the process
  ::alarm(10);                                  // ends the process even if this handler hangs
  ::mkdir(report->directory.c_str(), 0755);
  const int file = ::open(report->path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  if (file >= 0) {
    append(file, report->program.c_str());
    append(file, "\nSIG");
    append(file, ::sigabbrev_np(signal));
    append(file, "\n");
    std::array<void*, 100> stack;
    ::backtrace_symbols_fd(stack.data(), ::backtrace(stack.data(), stack.size()), file);
    ::close(file);
  }
  ::signal(signal, SIG_DFL);
  ::raise(signal);  // takes effect when this handler returns
}

}  // namespace

void CrashHandler::install(std::string reportPath, std::string program) {
  std::string directory = stringByDeletingLastPathComponent(reportPath);
  report = new Report{std::move(reportPath), std::move(directory), std::move(program)};
  void* frame;
  ::backtrace(&frame, 1);  // the first call loads a library, which a crashed thread can't

  static std::array<char, 65536> memory;  // the handler's stack, since an overflowed one has no room
  const stack_t stack{.ss_sp = memory.data(), .ss_flags = 0, .ss_size = memory.size()};
  ::sigaltstack(&stack, nullptr);
  struct sigaction action {};
  action.sa_handler = handle;
  action.sa_flags = SA_ONSTACK;
  for (const int signal : kSignals) ::sigaddset(&action.sa_mask, signal);  // a crash in the handler ends the process
  for (const int signal : kSignals) {
    struct sigaction present {};
    ::sigaction(signal, nullptr, &present);
    if (present.sa_handler == SIG_DFL) ::sigaction(signal, &action, nullptr);
  }
}

}  // namespace kiv
