#include "kivagent/server/Uninstall.h"

#include <fcntl.h>
#include <pwd.h>
#include <unistd.h>

#include <filesystem>
#include <ranges>
#include <set>

#include "core/base/Text.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"
#include "core/io/SystemCall.h"
#include "kivagent/settings/AgentCrashReport.h"
#include "kivagent/source/APFSSnapshot.h"
#include "platform/ExePath.h"
#include "platform/Process.h"

namespace kiv {
namespace {

constexpr std::string_view kMonitorPropertyList = "com.pellworth.KivMonitor.plist";

// What `cmake --install` has put in place, and the links by which the services start.
constexpr std::string_view kInstalledFiles[] = {"/usr/local/bin/KivAgent",
                                                "/usr/local/bin/kivreader",
                                                "/usr/local/bin/kivevicter",
                                                "/usr/local/bin/kivc",
                                                "/usr/local/bin/kivapi",
                                                "/usr/local/bin/KivMonitor",
                                                "/etc/systemd/system/kivagent.service",
                                                "/etc/systemd/system/multi-user.target.wants/kivagent.service",
                                                "/etc/xdg/autostart/kivmonitor.desktop",
                                                "/etc/systemd/user/kivmonitor.service",
                                                "/etc/systemd/user/graphical-session.target.wants/kivmonitor.service"};

// Removes a file, or a directory with all that is in it. Links are removed, never followed.
Result<> remove(const std::string& path) {
  std::error_code error;
  std::filesystem::remove_all(path, error);
  if (!error) return {};
  auto failed = posixError(error.value(), "error removing " + path);
  LOG_ERROR("{}", failed);
  return fail(std::move(failed));
}

// Removes an item in a user's home, where the user can put a link in the place of any part of the path.
Result<> removeInHome(const std::string& home, std::string_view directory, std::string_view name) {
  Descriptor parent(::open(home.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  for (const auto part : std::views::split(directory, '/')) {
    if (!parent) return {};
    parent = Descriptor(::openat(parent.get(), std::string(part.begin(), part.end()).c_str(),
                                 O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  }
  return parent ? remove(fmt::format("{}/{}", heldPath(parent.get()), name)) : Result<>();
}

Result<> removeFromHomes(const std::string& root) {
  std::set<std::string> homes;
  ::setpwent();
  while (const passwd* user = ::getpwent()) homes.insert(root + user->pw_dir);
  ::endpwent();
  Result<> result;
  for (const auto& home : homes) {
    const std::pair<std::string_view, std::string_view> mine[] = {{"Library/LaunchAgents", kMonitorPropertyList},
                                                                  {"Library/Application Support", "Kiv"},
                                                                  {"Library/Logs", "KivMonitor"}};
    for (const auto& [directory, name] : mine) {
      const auto removed = removeInHome(home, directory, name);
      if (result) result = removed;
    }
  }
  return result;
}

// Removes only this system's reports: the directory is for those of all programs.
Result<> removeCrashReports(const std::string& root) {
  for (const auto& report : TRY(AgentCrashReport::allCrashReports(root))) TRY(remove(report.path()));
  ::rmdir(stringByDeletingLastPathComponent(AgentCrashReport::newPath(root)).c_str());  // if it is empty
  return {};
}

// A share that is still mounted stays, with the user's files in it.
void removeMountPoints(const std::string& directory) {
  const auto names = contentsOfDirectory(directory);
  if (!names && names.error().isNotFound()) return;
  if (!names) LOG_ERROR("error getting contents of {}: {}", directory, names.error());
  auto paths = names.value_or(std::vector<std::string>());
  for (auto& path : paths) path = directory + "/" + path;
  paths.push_back(directory);
  for (const auto& path : paths)
    if (::rmdir(path.c_str()) != 0) LOG_ERROR("{}", posixError(errno, "failed to remove " + path));
}

void stopJobs(KivServer& server, bool agentEnds) {
  server.queue.runAndWait([&] {
    server.agent.stopAllJobs("uninstalling");
    if (agentEnds) server.stop();
  });
  // Files that a job writes at its end would be left behind.
  const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(15);
  for (bool isIdle = false; !isIdle && std::chrono::steady_clock::now() < limit;) {
    server.queue.runAndWait([&] { isIdle = server.isIdle(); });
    if (!isIdle) std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
}

}  // namespace

Result<> uninstall(KivServer& server, bool deleteConfigFiles, const std::function<void()>& endAgent) {
  const KivAgentConstants& constants = server.constants;
  const std::string& root = constants.root;
  const bool agentEnds = deleteConfigFiles || root.empty();
  LOG_INFO("uninstalling");
  stopJobs(server, agentEnds);
  APFSSnapshot::deleteAllSnapshotsForMountedVolumes(server.volumes.mountedVolumes());
  removeMountPoints(constants.uncMountsDir);

  if (const auto exe = ExePath::pathOfExe(); exe && root.empty())
    for (const char* name : {"Kiv", "KivMonitor"})
      Process::killProcessesWithExecutablePath(stringByDeletingLastPathComponent(*exe) + "/" + name);

  std::vector<Result<>> removals;
  removals.push_back(remove(root + "/Applications/Kiv.app"));
  for (const auto file : kInstalledFiles) removals.push_back(remove(fmt::format("{}{}", root, file)));
  removals.push_back(removeFromHomes(root));
  if (deleteConfigFiles) {
    // The directory is renamed first, so that nobody ever finds only a part of it.
    const std::string removed = constants.applicationSupportDir + ".deleteme." + stringWithRandomUUID();
    if (::rename(constants.applicationSupportDir.c_str(), removed.c_str()) == 0)
      removals.push_back(remove(removed));
    else if (errno != ENOENT)
      removals.push_back(callFailed("rename", removed, "error removing " + constants.applicationSupportDir));
  }
  removals.push_back(remove(constants.agentLogsDir));
  removals.push_back(removeCrashReports(root));
  removals.push_back(remove(fmt::format("{}/Library/LaunchDaemons/{}.plist", root, constants.appBundleIdentifier)));
  removals.push_back(remove(fmt::format("{}/Library/LaunchAgents/{}", root, kMonitorPropertyList)));
  if (agentEnds) endAgent();
  for (auto& removal : removals) TRY(std::move(removal));
  return {};
}

}  // namespace kiv
