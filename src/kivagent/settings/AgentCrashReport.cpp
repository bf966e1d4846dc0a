#include "kivagent/settings/AgentCrashReport.h"

#include <unistd.h>

#include "core/base/DateFormats.h"
#include "core/base/ZoLog.h"
#include "core/io/Files.h"

namespace kiv {

std::string AgentCrashReport::newPath(const std::string& root) {
  return fmt::format("{}{}/{}{}{}", root, kDirectory, kPrefix, textFromDate(now(), "yyyy-MM-dd"), kSuffix);
}

Result<std::vector<AgentCrashReport>> AgentCrashReport::allCrashReports(const std::string& root) {
  const std::string directory = fmt::format("{}{}", root, kDirectory);
  const auto names = contentsOfDirectory(directory);
  std::vector<AgentCrashReport> reports;
  if (!names && names.error().isNotFound()) return reports;
  if (!names) return fail(names.error());
  for (const std::string& name : *names) {
    if (!name.starts_with(kPrefix) || !name.ends_with(kSuffix)) continue;
    reports.emplace_back(directory + "/" + name);
    LOG_DEBUG("found crash report: {}", reports.back().path());
  }
  return reports;
}

Result<> AgentCrashReport::sendToKivService(const std::function<Result<>(ByteView)>& sendCrashReport) const {
  const Bytes report = TRY(contentsOfFile(path_));
  LOG_DEBUG("sending crash report {}", path_);
  TRY(sendCrashReport(report));
  LOG_DEBUG("sent crash report {}", path_);
  if (::unlink(path_.c_str()) != 0) LOG_ERROR("{}", posixError(errno, "failed to delete " + path_));
  return {};
}

}  // namespace kiv
