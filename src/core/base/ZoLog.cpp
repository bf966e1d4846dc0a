/*
 * Puts log lines together and writes them one at a time, to the program's files once these are
 * open and to standard error before. A line that passes the mask gets its kind and thread in write
 * and its time in writeLine, which holds the mutex until the line is out. The level is kept only
 * as that mask, with one low bit for each kind that is on.
 */
#include "core/base/ZoLog.h"

#include <unistd.h>

#include <array>
#include <bit>
#include <cerrno>
#include <filesystem>

#include "core/base/DateFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLogFileManager.h"

namespace kiv {

namespace {
constexpr std::array<std::string_view, 6> kLevelNames = {"None", "Error", "Warn", "Info", "Detail", "Debug"};
}

ZoLog::ZoLog() = default;
ZoLog::~ZoLog() = default;

ZoLog& ZoLog::shared() {
  static auto* log = new ZoLog;  // never destroyed: threads may log until the process ends
  return *log;
}

Result<> ZoLog::initializeWithLogsDir(const std::string& directory, const Program& program,
                                      std::string_view systemVersion) {
  auto files = TRY(ZoLogFileManager::open(directory, program.identifier, now()));
  {
    // The lock must end with this block: LOG_INFO below takes the same mutex again in writeLine.
    std::lock_guard lock(mutex_);
    files_ = std::move(files);
  }
  mask_ = kError | kWarn | kInfo;
  std::error_code error;
  LOG_INFO("{} version {} started from {}", program.name, program.version,
           std::filesystem::read_symlink("/proc/self/exe", error).string());
  LOG_INFO("operating-system version: {}", systemVersion);
  return {};
}

void ZoLog::setZoLogLevel(int32_t level) {
  if (level == zoLogLevel()) return;
  const bool known = level >= 0 && level < std::ssize(kLevelNames);
  // Level 3 gives (1 << 3) - 1 = 7, the bits of error, warn and info. Level 0 and unknown levels
  // give 0, and nothing is logged.
  mask_ = known ? (1u << level) - 1 : 0;
  // writeLine doesn't ask the mask, so open files record even that the log was turned off.
  writeLine(fmt::format("log level: {}", known ? kLevelNames[level] : std::to_string(level)));
}

int32_t ZoLog::zoLogLevel() const {
  return std::popcount(mask_.load());  // each level adds one kind
}

int32_t ZoLog::zoLogLevelForName(std::string_view name) {
  for (int32_t level = 1; level < std::ssize(kLevelNames); ++level) {
    if (equalIgnoringCase(name, kLevelNames[level])) return level;
  }
  return 0;
}

std::string_view ZoLog::nameForZoLogLevel(int32_t level) {
  // Level 0 gives "none" like an unknown level, not the "None" of the table.
  return level > 0 && level < std::ssize(kLevelNames) ? kLevelNames[level] : "none";
}

void ZoLog::write(Kind kind, const char* file, int line, std::string_view message) {
  // Indexed by the position of the kind's single bit: kInfo is 4, which has two zeros below it, so
  // index 2.
  constexpr std::array<std::string_view, 5> kKinds = {"ERROR", "WARN", "INFO", "DETAIL", "DEBUG"};
  const int savedErrno = errno;  // callers may log before they read errno
  auto text = fmt::format("{} [thread {:x}] ", kKinds[std::countr_zero<uint32_t>(kind)], ::gettid());
  // The format has room for the address of the object that logs, which isn't known here.
  if (kind == kDebug) text += fmt::format("0x0 {}:{} ", lastPathComponent(file), line);
  writeLine(text.append(message));
  errno = savedErrno;
}

void ZoLog::writeLine(std::string_view text) {
  std::lock_guard lock(mutex_);
  // Taken under the lock, so that a thread that waited can't write an earlier time below a later
  // one.
  const auto time = now();
  auto line = fmt::format("{}  {}\n", textFromDate(time, "yyyy/MM/dd HH:mm:ss:SSS"), text);
  if (files_) {
    files_->write(std::move(line), time);
  } else if (mask_) {  // a program that turned the log off has standard error to itself
    (void)!::write(STDERR_FILENO, line.data(), line.size());
  }
}

}  // namespace kiv
