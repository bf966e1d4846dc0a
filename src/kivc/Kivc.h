#pragma once

#include <cstdio>
#include <optional>
#include <string>
#include <vector>

#include "agentapi/KivAgentAPI.h"

namespace kiv {

// One command of `kivc`: it asks the agent, prints, and is done.
// KIV_PASSWORD in the environment is the app password; without it an administrator needs none.
class Kivc final {
 public:
  static constexpr std::string_view errorDomain = "KivcErrorDomain";

  // The arguments are those after the program's name.
  explicit Kivc(std::vector<std::string> args, AgentAPIConstants constants = {}, std::FILE* out = stdout,
                std::FILE* err = stderr);

  int run();  // the exit status

 private:
  // Each command returns its output.
  Result<std::string> execute();
  Result<std::string> doExecute();
  Result<std::string> setAppPassword();
  Result<std::string> listBackupPlans();
  Result<std::string> printStats();
  Result<std::string> printCacheUsage();
  Result<std::string> printBackupPlanActivityLog();
  Result<std::string> printBackupPlanActivityJSON();
  Result<std::string> startBackupPlan();
  Result<std::string> stopBackupPlan();
  Result<std::string> pauseBackups();
  Result<std::string> resumeBackups();
  Result<std::string> setGroup();

  Result<KivAgentAPI*> api();  // made when first needed
  Result<std::string> argument(std::string_view name) const;
  void note(const std::string& text) const;  // on standard error
  void ignoreExtraArguments() const;
  Result<int64_t> backupPlan();  // its id at the agent
  Result<Activity> activity();

  std::vector<std::string> args_;
  std::string appPassword_;
  AgentAPIConstants constants_;
  std::optional<KivAgentAPI> api_;
  std::FILE* out_;
  std::FILE* err_;
};

}  // namespace kiv
