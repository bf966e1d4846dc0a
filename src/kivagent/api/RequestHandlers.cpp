#include "kivagent/api/RequestHandlers.h"

#include "kivagent/api/Replies.h"
#include "kivagent/server/VumsuiteImporter.h"

namespace kiv {

Result<Json> RequestHandlers::answer(const APICall& call) {
  const auto errors = server_.initializationErrors();
  if (!errors.empty() && call.route != Route::uninstall) return fail(errors.front());
  return carryOut(call.route, call.parameters);
}

// Every route has its case, here and in the file of its group: the compiler warns of a missing one.
Result<Json> RequestHandlers::carryOut(Route route, const Json& parameters) {
  switch (route) {
    case Route::login... Route::installAppUpdate:
      return carryOutSettings(route, parameters);
    case Route::allBackupPlans... Route::testEmailSettings:
      return carryOutPlans(route, parameters);
    case Route::allStorageLocations... Route::kivPremiumStoredSize:
      return carryOutLocations(route, parameters);
    case Route::backupSummaries... Route::cancelSearch:
      return carryOutBackupSets(route, parameters);
    case Route::convertVumsuite:
      return reply(convertVumsuite(server_));
    case Route::addKiv5Buckets... Route::loadKiv5Settings:
      return unavailable("Backup data of earlier formats is");
    case Route::volumes... Route::removeNetworkVolume:
      return carryOutFolders(route, parameters);
    case Route::emailVerificationRequired... Route::verifyAccountPassword:
      return unavailable("Accounts of the online service are");
  }
  return Json();
}

}  // namespace kiv
