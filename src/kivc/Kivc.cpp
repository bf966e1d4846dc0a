#include "kivc/Kivc.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "core/base/DateFormats.h"
#include "core/base/Utf8.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"
#include "model/CacheUsageSummary.h"

namespace kiv {
namespace {

constexpr std::string_view kUsage = "usage: kivc <command> [options]\n"
                                    "\tkivc setAppPassword\n"
                                    "\tkivc listBackupPlans\n"
                                    "\tkivc stats\n"
                                    "\tkivc cacheUsage [--json] [--send=<emailAddress>]\n"
                                    "\tkivc latestBackupActivityLog <backupPlanUUID>\n"
                                    "\tkivc latestBackupActivityJSON <backupPlanUUID>\n"
                                    "\tkivc startBackupPlan  <backupPlanUUID>\n"
                                    "\tkivc stopBackupPlan  <backupPlanUUID>\n"
                                    "\tkivc pauseBackups <minutes>\n"
                                    "\tkivc resumeBackups\n"
                                    "\tkivc setGroup --credentials=<path-to-kivpro-script-key.json>\n";
constexpr std::string_view kHelp =
    "\nKIV_PASSWORD in the environment is the app password. While none is set, only administrators can use kivc.\n"
    "startBackupPlan returns at once, and does nothing while a backup of the plan runs. latestBackupActivityLog tells\n"
    "how that goes.\n";

std::unexpected<Error> failed(std::string description, int64_t code = -1) {
  return fail(Kivc::errorDomain, code, std::move(description));
}

Result<> write(std::string_view text, std::FILE* file) {
  if (std::fwrite(text.data(), 1, text.size(), file) == text.size() && std::fflush(file) == 0) return {};
  return fail(posixError(errno, "write error"));
}

std::string asLines(const Json& json) {
  return json::writeIndented(json) + '\n';
}

}  // namespace

Kivc::Kivc(std::vector<std::string> args, AgentAPIConstants constants, std::FILE* out, std::FILE* err)
    : args_(std::move(args)), constants_(std::move(constants)), out_(out), err_(err) {
  const char* password = std::getenv("KIV_PASSWORD");
  appPassword_ = password ? password : settings::kDefaultAppPassword;
}

int Kivc::run() {
  ZoLog::shared().setZoLogLevel(0);  // the user reads errors, not log lines
  const auto output = execute();
  const auto result = output ? write(*output, out_) : fail(output.error());
  if (result) return 0;
  note(result.error().description());
  if (args_.empty()) (void)write(kUsage, out_);
  return 1;
}

Result<std::string> Kivc::execute() {
  auto result = doExecute();
  if (result || result.error().code() != code::kWrongPassword) return result;
  if (appPassword_ == settings::kDefaultAppPassword && constants_.clientKeyExistsButIsUnreadable())
    return failed(
        "No app password is set in Kiv, so only administrators can use kivc. Run kivc as an administrator, or ask one "
        "to set an app password and then set the KIV_PASSWORD environment variable.",
        code::kWrongPassword);
  return failed("Invalid app password. Set KIV_PASSWORD environment variable.", code::kWrongPassword);
}

Result<std::string> Kivc::doExecute() {
  if (args_.empty()) return failed("no command given");
  if (args_[0] == "--help") return fmt::format("{}{}", kUsage, kHelp);
  if (!std::ranges::all_of(args_, isUTF8)) return failed("an argument is not valid UTF-8");
  static const std::pair<std::string_view, Result<std::string> (Kivc::*)()> commands[] = {
      {"setAppPassword", &Kivc::setAppPassword},
      {"listBackupPlans", &Kivc::listBackupPlans},
      {"stats", &Kivc::printStats},
      {"cacheUsage", &Kivc::printCacheUsage},
      {"latestBackupActivityLog", &Kivc::printBackupPlanActivityLog},
      {"latestBackupActivityJSON", &Kivc::printBackupPlanActivityJSON},
      {"startBackupPlan", &Kivc::startBackupPlan},
      {"stopBackupPlan", &Kivc::stopBackupPlan},
      {"pauseBackups", &Kivc::pauseBackups},
      {"resumeBackups", &Kivc::resumeBackups},
      {"setGroup", &Kivc::setGroup},
  };
  for (const auto& [name, command] : commands)
    if (name == args_[0]) return (this->*command)();
  return failed("unknown command: " + args_[0]);
}

// --- Commands ---

Result<std::string> Kivc::setAppPassword() {
  const char* newPassword = std::getenv("NEW_KIV_PASSWORD");
  if (!newPassword || !*newPassword || !isUTF8(newPassword))
    return failed("Provide new app password in NEW_KIV_PASSWORD environment variable.");
  TRY(TRY(api())->setAppPassword(newPassword));
  return "";
}

Result<std::string> Kivc::listBackupPlans() {
  ignoreExtraArguments();
  KivAgentAPI& api = *TRY(this->api());
  auto plans = TRY(api.allBackupPlans());
  const auto locations = TRY(api.allStorageLocations());
  std::erase_if(plans, [](const BackupPlan& plan) { return !plan.active; });

  std::string output;
  for (const BackupPlan& plan : plans) {
    const auto location = std::ranges::find(locations, plan.storageLocationDbId, &StorageLocation::dbId);
    output += fmt::format("UUID={}\tname=\"{}\"\tstorage location=\"{}\"\n", plan.planUUID, plan.name.value_or(""),
                          location == locations.end() ? "(not found)" : location->name.value_or(""));
  }
  return output + fmt::format("total backup plans: {}\n", plans.size());
}

Result<std::string> Kivc::printStats() {
  ignoreExtraArguments();
  return asLines(TRY(TRY(api())->executeJSON({Route::stats})));
}

Result<std::string> Kivc::printCacheUsage() {
  bool asJSON = false;
  std::optional<std::string> emailAddress;
  constexpr std::string_view kSend = "--send=";
  for (const std::string& argument : std::span(args_).subspan(1)) {
    if (argument == "--json")
      asJSON = true;
    else if (argument.starts_with(kSend))
      emailAddress = argument.substr(kSend.size());
    else
      note("ignoring argument " + argument);
  }

  KivAgentAPI& api = *TRY(this->api());
  TRY(api.execute({Route::startCacheUsageReport}));
  if (emailAddress) {
    const Json reply = TRY(api.executeJSON({Route::sendCacheUsageReport, {{"emailAddress", *emailAddress}}}));
    note("send to Kiv Support: " + json::text(reply, "result").value_or(""));
  }

  Json status = TRY(api.executeJSON({Route::cacheUsageReportStatus}));
  for (std::string shown; json::text(status, "state") == "running";) {
    const std::string progress = json::text(status, "progress").value_or("");
    if (!progress.empty() && progress != shown) note(shown = progress);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    status = TRY(api.executeJSON({Route::cacheUsageReportStatus}));
  }
  const std::string state = json::text(status, "state").value_or("");
  if (state == "cancelled") return failed("cache usage report was cancelled");
  if (state != "done") return failed("cache usage report failed: " + json::text(status, "error").value_or(""));
  const Json& report = status["report"];
  return asJSON ? asLines(report) : CacheUsageSummary::textForReport(report);
}

Result<std::string> Kivc::printBackupPlanActivityLog() {
  const std::string uuid = TRY(activity()).uuid;
  return TRY(TRY(api())->activityLogForUUID(uuid)) + '\n';
}

Result<std::string> Kivc::printBackupPlanActivityJSON() {
  return asLines(TRY(activity()).toJSON(Form::client));
}

Result<std::string> Kivc::startBackupPlan() {
  const int64_t planDbId = TRY(backupPlan());
  TRY(TRY(api())->startBackupPlan(planDbId));
  return "";
}

Result<std::string> Kivc::stopBackupPlan() {
  const int64_t planDbId = TRY(backupPlan());
  TRY(TRY(api())->stopBackupPlan(planDbId));
  return "";
}

Result<std::string> Kivc::pauseBackups() {
  const std::string text = TRY(argument("pause-minutes"));
  // What is no number counts as 0, and what is too large as the largest.
  const auto minutes = std::clamp<long>(std::strtol(text.c_str(), nullptr, 10), INT32_MIN, INT32_MAX);
  const Date resumeDate = dateFromSeconds(secondsSince1970(now()) + 60.0 * static_cast<double>(minutes));
  TRY(TRY(api())->pauseBackups(resumeDate));
  return fmt::format("backup activity paused until {} +0000\n", textFromDate(resumeDate, "yyyy-MM-dd HH:mm:ss"));
}

Result<std::string> Kivc::resumeBackups() {
  TRY(TRY(api())->resumeBackups());
  return "backup activity resumed\n";
}

Result<std::string> Kivc::setGroup() {
  std::string path = TRY(argument("--credentials=<path>"));
  if (constexpr std::string_view kOption = "--credentials="; path.starts_with(kOption)) path.erase(0, kOption.size());
  const Json credentials = TRY(json::parse(TRY(contentsOfFile(path))));
  const auto scriptKeyId = json::text(credentials, "scriptKeyId").value_or("");
  const auto privateKeyPEM = json::text(credentials, "privateKeyPEM").value_or("");
  if (scriptKeyId.empty() || privateKeyPEM.empty())
    return failed("credentials file is missing scriptKeyId or privateKeyPEM");
  TRY(TRY(api())->setProGroup(scriptKeyId, privateKeyPEM, json::text(credentials, "groupUUID")));
  return "computer assigned to group; it will take effect at the next sync\n";
}

// --- What the commands share ---

Result<KivAgentAPI*> Kivc::api() {
  if (!api_) api_ = TRY(KivAgentAPI::create(stringWithRandomUUID(), appPassword_, constants_));
  return &*api_;
}

Result<std::string> Kivc::argument(std::string_view name) const {
  if (args_.size() < 2) return failed(fmt::format("missing {} argument", name));
  return args_[1];
}

// A failure is ignored: there is nowhere left to report it.
void Kivc::note(const std::string& text) const {
  (void)write(text + '\n', err_);
}

void Kivc::ignoreExtraArguments() const {
  if (args_.size() > 1) note("ignoring extra arguments");
}

Result<int64_t> Kivc::backupPlan() {
  const std::string uuid = TRY(argument("backupPlanUUID"));
  for (const BackupPlan& plan : TRY(TRY(api())->allBackupPlans()))
    if (plan.active && plan.planUUID == uuid) return plan.planDbId.value_or(0);
  return failed("backup plan not found: " + uuid + "; kivc listBackupPlans shows the UUIDs", code::kNotFound);
}

Result<Activity> Kivc::activity() {
  const std::string uuid = TRY(argument("backupPlanUUID"));
  for (Activity& activity : TRY(TRY(api())->latestBackupActivities()))
    if (activity.backupSetUUID == uuid) return std::move(activity);
  return failed("no activity found for backup plan " + uuid);
}

}  // namespace kiv
