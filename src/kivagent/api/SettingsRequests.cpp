/*
 * Answers the API requests about the agent's settings, together with some agent-wide actions such
 * as uninstalling, Pro groups and the cache usage report. A single switch turns a route into a
 * call on the object that does the work, and shapes the result as JSON. Failures of those calls go
 * back to the caller as errors, through TRY or the reply helpers. Routes that belong to other
 * groups leave the switch and get an empty answer.
 */
#include <algorithm>
#include <csignal>

#include "kivagent/api/Replies.h"
#include "kivagent/api/RequestHandlers.h"
#include "kivagent/management/ProGroup.h"
#include "kivagent/server/ClientJSON.h"
#include "kivagent/server/OnlineService.h"
#include "kivagent/server/Uninstall.h"
#include "platform/FullDiskAccess.h"
#include "platform/NetworkState.h"

namespace kiv {

// Loads the configuration anew for the request and answers with one field of it; the pointer to
// member lets the same code serve fields of different types. If logLevel holds 3, the answer is
// {"logLevel":3}. When the load fails, TRY returns its error before any JSON is built.
template <class T>
static Result<Json> setting(const AgentSettings& settings, const char* key, T KivAgentConfig::*field) {
  const KivAgentConfig config = TRY(settings.load());
  return Json{{key, config.*field}};
}

Result<Json> RequestHandlers::carryOutSettings(Route route, const Json& parameters) {
  AgentSettings& settings = server_.settings;
  switch (route) {
    case Route::login:
      return Json();
    case Route::setAppPassword:
      // Clients of the push channel show their key only at the handshake, so without the
      // disconnect they would stay on with the old one. A failure leaves through TRY, and a false
      // result leaves the clients connected.
      if (TRY(settings.setAppPassword(text(parameters, "newPassword")))) pushes_.disconnectAllWebSockets();
      return Json();
    case Route::settings:
      return settings.document();
    case Route::logLevel:
      return setting(settings, "logLevel", &KivAgentConfig::logLevel);
    case Route::setLogLevel:
      // Clamped while still 64 bits wide, so that the cast can't wrap: 9 becomes 5, -3 becomes 0,
      // and 4294967297 becomes 5 where a bare cast would give 1.
      return reply(
          settings.setLogLevel(static_cast<int32_t>(std::clamp<int64_t>(integer(parameters, "logLevel"), 0, 5))));
    case Route::setThrottleDiskIO:
      return reply(settings.setThrottleDiskIO(truth(parameters, "throttleDiskIO")));
    case Route::hideMenubarIcon:
      return setting(settings, "hideMenubarIcon", &KivAgentConfig::hideMenubarIcon);
    case Route::setHideMenubarIcon:
      return reply(settings.setHideMenubarIcon(truth(parameters, "hideMenubarIcon")));
    case Route::animateMenubarIcon:
      return setting(settings, "animateMenubarIcon", &KivAgentConfig::animateMenubarIcon);
    case Route::setAnimateMenubarIcon:
      return reply(settings.setAnimateMenubarIcon(truth(parameters, "animateMenubarIcon")));
    case Route::suppressAllUserNotifications:
      return setting(settings, "suppressAllUserNotifications", &KivAgentConfig::suppressAllUserNotifications);
    case Route::setSendCrashReports:
      return reply(settings.setSendCrashReports(truth(parameters, "sendCrashReports")));
    case Route::setAutoUpdate:
      return reply(settings.setAutoUpdate(truth(parameters, "autoUpdate")));
    case Route::fullDiskAccessGranted:
      return replyWith("fullDiskAccessGranted", FullDiskAccess::granted());
    case Route::sendLogFile:
      return reply(sendLogFile(server_, json::text(parameters, "emailAddress")));
    // The callback raises the signal that main.cpp also waits for, so the agent ends in the usual
    // order: the main queue stops only after the requests have ended or the time is up.
    case Route::uninstall:
      // The program still answers the requests that it has.
      return reply(uninstall(server_, truth(parameters, "deleteConfigFiles"), [] { std::raise(SIGTERM); }));
    case Route::sendWiFiSSID:
      server_.servicesForRuns.setCachedWiFiSSID(json::text(parameters, "wiFiSSID"));
      return Json::object();
    case Route::combinedInfo: {
      Json info;
      // Each part comes from the same dispatcher as a request for that route alone, without
      // parameters. The first failure becomes the whole answer; there is no partial one.
      for (const auto& [key, route] : {std::pair("settings", Route::settings),
                                       {"backupPlans", Route::allBackupPlans},
                                       {"storageLocations", Route::allStorageLocations},
                                       {"latestBackupActivities", Route::latestBackupActivities}})
        info[key] = TRY(carryOut({.route = route}));
      return info;
    }
    case Route::stats:
      return statsJSON(server_);
    case Route::networkInterfaces: {
      // The view of the values only refers to the map, so the set needs a name that outlives the
      // call of toJSON.
      const auto set = TRY(NetworkState::networkInterfaceSet());
      return toJSON(std::views::values(set.networkInterfaces));
    }
    case Route::setProGroup:
      return reply(setProGroup(server_, sync_, text(parameters, "scriptKeyId"), text(parameters, "privateKeyPEM")));
    case Route::startCacheUsageReport:
      cacheUsage_.start();
      return Json();
    case Route::cancelCacheUsageReport:
      cacheUsage_.cancel();
      return Json();
    case Route::cacheUsageReportStatus:
      return cacheUsage_.status();
    case Route::sendCacheUsageReport:
      return cacheUsage_.send(json::text(parameters, "emailAddress"));
    case Route::checkForAppUpdate:
      return Json{{"updateAvailable", false}};
    case Route::skipAppUpdateVersion:
      return Json();
    case Route::installAppUpdate:
      return fail(APICall::errorDomain, -1, "This system does not update itself");

    // --- Other groups ---
    case Route::allBackupPlans... Route::verifyAccountPassword:
      // The range of cases above follows the order in which Route declares its members. A new
      // route declared between the two ends lands here, and the compiler can't warn that it is
      // unhandled.
      break;
  }
  return Json();
}

}  // namespace kiv
