#pragma once

#include <fmt/format.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "core/base/Program.h"
#include "core/base/Result.h"

namespace kiv {

class ZoLogFileManager;

enum class LogLevel : int32_t { none = 0, error = 1, warn = 2, info = 3, detail = 4, debug = 5 };

// The program's log. Any thread may log. Until initializeWithLogsDir is called, lines go to standard error.
// Nothing secret goes into a line, at any level.
class ZoLog {
 public:
  enum Kind : uint32_t { kError = 1, kWarn = 2, kInfo = 4, kDetail = 8, kDebug = 16 };

  static ZoLog& shared();

  // Starts writing to rolling files in the directory and sets the level to info.
  Result<> initializeWithLogsDir(const std::string& directory, const Program& program, std::string_view systemVersion);

  void setZoLogLevel(int32_t level);
  int32_t zoLogLevel() const;
  static int32_t zoLogLevelForName(std::string_view name);
  static std::string_view nameForZoLogLevel(int32_t level);

  static bool isOn(Kind kind) { return mask_.load(std::memory_order_relaxed) & kind; }
  // Never fails: a full disk must not stop whoever logs.
  void write(Kind kind, const char* file, int line, std::string_view message);

 private:
  ZoLog();
  ~ZoLog();
  void writeLine(std::string_view text);

  static inline std::atomic<uint32_t> mask_{7};
  std::mutex mutex_;  // guards files_, and keeps lines in order
  std::unique_ptr<ZoLogFileManager> files_;
};

}  // namespace kiv

// A disabled line costs one test; its arguments are not evaluated.
#define KIV_LOG_(kind, ...)                                                                             \
  do {                                                                                                  \
    if (::kiv::ZoLog::isOn(::kiv::ZoLog::kind)) [[unlikely]]                                            \
      ::kiv::ZoLog::shared().write(::kiv::ZoLog::kind, __FILE__, __LINE__, ::fmt::format(__VA_ARGS__)); \
  } while (false)

#define LOG_ERROR(...) KIV_LOG_(kError, __VA_ARGS__)
#define LOG_WARN(...) KIV_LOG_(kWarn, __VA_ARGS__)
#define LOG_INFO(...) KIV_LOG_(kInfo, __VA_ARGS__)
#define LOG_DETAIL(...) KIV_LOG_(kDetail, __VA_ARGS__)
#define LOG_DEBUG(...) KIV_LOG_(kDebug, __VA_ARGS__)

// Lets LOG_ERROR("...: {}", error) say what went wrong.
template <>
struct fmt::formatter<kiv::Error> : fmt::formatter<std::string_view> {
  template <class Context>
  auto format(const kiv::Error& error, Context& context) const {
    return fmt::format_to(context.out(), "{} ({} {})", error.description(), error.domain(), error.code());
  }
};
