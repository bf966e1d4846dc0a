/*
 * Finds the function that answers a request. A call passes the check of the agent's start in
 * answer, then carryOut picks the group by the range its route lies in; only the group of accounts
 * is carried out here, by asking the online service.
 */
#include "kivagent/api/RequestHandlers.h"

#include "kivagent/api/Replies.h"
#include "online/KivService.h"

namespace kiv {

// An agent that failed to initialize answers with the first of its errors, except that it can
// still be uninstalled.
Result<Json> RequestHandlers::answer(const APICall& call) {
  const auto errors = server_.initializationErrors();
  if (!errors.empty() && call.route != Route::uninstall) return fail(errors.front());
  return carryOut(call);
}

// Every route has its case, here and in the file of its group: the compiler warns of a missing one.
Result<Json> RequestHandlers::carryOut(const APICall& call) {
  // The ranges follow the order of the enumerators, so a new route belongs to the group it is
  // placed in.
  const auto& [route, parameters, _] = call;
  switch (route) {
    case Route::login... Route::installAppUpdate:
      return carryOutSettings(route, parameters);
    case Route::allBackupPlans... Route::testEmailSettings:
      return carryOutPlans(route, parameters);
    case Route::allStorageLocations... Route::kivPremiumStoredSize:
      return carryOutLocations(route, parameters);
    case Route::backupSummaries... Route::cancelSearch:
      // Gets the whole call, because the client's UUID isn't among the parameters.
      return carryOutBackupSets(call);
    case Route::addKiv5Buckets... Route::convertVumsuite:
      return carryOutEarlier(route, parameters);
    case Route::volumes... Route::removeNetworkVolume:
      return carryOutFolders(route, parameters);
    case Route::emailVerificationRequired... Route::verifyAccountPassword:
      return carryOutAccounts(route, parameters);
  }
  return Json();
}

Result<Json> RequestHandlers::carryOutAccounts(Route route, const Json& parameters) {
  const KivService service(server_.services, &server_.opDelegate());
  const std::string emailAddress = text(parameters, "emailAddress");
  // Has to come before the password is read: text() throws when a key is missing, and this route
  // needs only the address.
  if (route == Route::emailVerificationRequired) return service.emailVerificationRequired(emailAddress);
  const std::string password = text(parameters, "password");
  if (route == Route::setAccountPassword)
    return reply(service.setAccountPassword(password, emailAddress, text(parameters, "verificationCode")));
  // The code is read with json::text, which lets it be missing.
  return reply(
      service.verifyAccountPassword(password, json::text(parameters, "twoFactorAuthenticationCode"), emailAddress));
}

}  // namespace kiv
