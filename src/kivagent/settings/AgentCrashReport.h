#pragma once

#include <functional>
#include <string>
#include <vector>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// A report about a crash of the agent, to be sent to the maker's service. One thread at a time.
class AgentCrashReport final {
 public:
  // Those waiting below "/Library/Logs/DiagnosticReports". Without that directory there are none.
  static Result<std::vector<AgentCrashReport>> allCrashReports(const std::string& root);

  explicit AgentCrashReport(std::string path) : path_(std::move(path)) {}
  const std::string& path() const { return path_; }

  // The function hands the report to the service. Once that has it, the file is deleted.
  Result<> sendToKivService(const std::function<Result<>(ByteView)>& sendCrashReport) const;

 private:
  std::string path_;
};

}  // namespace kiv
