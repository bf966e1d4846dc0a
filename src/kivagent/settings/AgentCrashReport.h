#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// A report about a crash of the agent, to be sent to the maker's service. One thread at a time.
class AgentCrashReport final {
 public:
  // The path for an agent that starts now. All reports of a day share one name, so that an agent that crashes again and
  // again doesn't fill the disk.
  static std::string newPath(const std::string& root);
  // The reports that wait below "/Library/Logs/DiagnosticReports". Without that directory there are none.
  static Result<std::vector<AgentCrashReport>> allCrashReports(const std::string& root);

  explicit AgentCrashReport(std::string path) : path_(std::move(path)) {}
  const std::string& path() const { return path_; }

  // The function hands the report to the service. Once that has it, the file is deleted.
  Result<> sendToKivService(const std::function<Result<>(ByteView)>& sendCrashReport) const;

 private:
  static constexpr std::string_view kDirectory = "/Library/Logs/DiagnosticReports", kPrefix = "KivAgent_",
                                    kSuffix = ".crash";

  std::string path_;
};

}  // namespace kiv
