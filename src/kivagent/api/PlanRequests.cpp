/*
 * Answers the requests about backup plans, pauses, activities and mail settings. A single switch
 * takes the route, reads the parameters it needs, and asks the server's stores or one function of
 * the agent; the outcome then becomes JSON. Errors of those calls go back to the caller unchanged,
 * through TRY or reply. What touches the agent object itself goes through the server's queue: a
 * change of the pause is only posted, while reading the resume date waits for its turn.
 */
#include "kivagent/api/Replies.h"
#include "kivagent/api/RequestHandlers.h"
#include "kivagent/server/BackupSetJobs.h"
#include "kivagent/server/ClientJSON.h"
#include "kivagent/server/Plans.h"

namespace kiv {

// The first flag that is set wins: validate and cleanupOnly together give kValidate, and three
// false flags give an ordinary backup. A flag is read only when those before it are false, and
// then it must be there, because truth() takes the value without asking.
static RunRequest::Mode runMode(const Json& parameters) {
  if (truth(parameters, "validate")) return RunRequest::kValidate;
  if (truth(parameters, "applyRetentionRulesOnly")) return RunRequest::kRetentionOnly;
  return truth(parameters, "cleanupOnly") ? RunRequest::kCleanupOnly : RunRequest::kBackup;
}

Result<Json> RequestHandlers::carryOutPlans(Route route, const Json& parameters) {
  Agent& agent = server_.agent;
  switch (route) {
    case Route::allBackupPlans: {
      const auto plans = TRY(server_.plans.allBackupPlans());
      Json array = Json::array();
      for (const BackupPlan& plan : plans) array.push_back(backupPlanJSONWithStoredSize(server_, plan));
      return array;
    }
    case Route::saveBackupPlan: {
      const BackupPlan saved = TRY(saveBackupPlan(server_, parameters));
      return backupPlanJSONWithStoredSize(server_, saved);
    }
    case Route::deleteBackupPlan:
      return reply(deleteBackupPlan(server_, integer(parameters, "backupPlanId")));
    case Route::startBackupPlan:
      return reply(startBackupPlan(server_, integer(parameters, "backupPlanId"), runMode(parameters)));
    case Route::stopBackupPlan:
      return reply(stopBackupPlan(server_, integer(parameters, "backupPlanId")));
    case Route::pauseBackups:
      // The date is read here and not in the task, because the parameters may be gone when the
      // task runs. The client gets its answer without waiting for the pause to take hold.
      server_.queue.post([&agent, date = json::date(parameters, "resumeDate")] { agent.pauseAllBackupsUntil(date); });
      return Json();
    case Route::resumeBackups:
      server_.queue.post([&agent] { agent.pauseAllBackupsUntil({}); });
      return Json();
    case Route::resumeDate: {
      Json object = Json::object();
      // Waits, unlike the two cases above: the answer needs the date, and the task writes into a
      // local object.
      server_.queue.runAndWait([&] { json::setDate(object, "resumeDate", agent.resumeDate()); });
      return object;
    }
    case Route::clearCacheForBackupPlan:
      return reply(clearCache(server_, integer(parameters, "backupPlanId")));
    case Route::giveUpLostFiles:
      return reply(giveUpLostFiles(server_, integer(parameters, "backupPlanId")));
    case Route::createTestBackupRecords:
      return reply(createTestBackupRecords(server_, integer(parameters, "backupPlanId")));
    case Route::thinBackupRecords:
      return reply(thinBackupRecords(server_, integer(parameters, "backupPlanId"), integer(parameters, "days")));
    case Route::changeEncryptionPassword:
      return reply(
          setEncryptionPassword(server_, integer(parameters, "backupPlanId"), text(parameters, "encryptionPassword")));
    case Route::backupTimesForBackupPlan:
      // The plan is built from the parameters and not looked up, so its times can be asked for
      // before it is saved.
      return nextBackupTimeJSON(server_, BackupPlan::fromJSON(parameters));
    case Route::storedSizeForBackupPlan: {
      const BackupPlan plan = TRY(server_.plans.backupPlanWithDbId(integer(parameters, "planDbId")));
      return storedSizeJSONForBackupPlan(server_, plan);
    }
    case Route::latestBackupActivities:
      return reply(server_.activities.latestBackupActivities());
    case Route::allActivities:
      return reply(server_.activities.allActivities(limit(parameters)));
    case Route::activityLog: {
      const auto log = TRY(activityLog(server_, text(parameters, "activityUUID")));
      // Must be a JSON string: RequestManager sends the bytes of a log as they are, without
      // writing JSON around them.
      return Json(textOf(log));
    }
    case Route::activityErrors: {
      const auto errors = TRY(server_.activities.activityErrors(text(parameters, "activityUUID")));
      return Json{{"activityErrors", toJSON(errors)}};
    }
    case Route::smtpPassword:
      // A password that isn't stored gives an empty object; other failures to load it are errors.
      return replyWith("smtpPassword",
                       server_.secrets.load(Secret::smtpPasswordForBackupPlanDbId(integer(parameters, "planDbId"))));
    case Route::testEmailSettings:
      return reply(sendTestEmail(server_, parameters));

    // --- Other groups ---
    case Route::login... Route::installAppUpdate:
    // Routes that carryOut sends elsewhere. They are listed, with no default, and would get the
    // empty answer below.
    case Route::allStorageLocations... Route::verifyAccountPassword:
      break;
  }
  return Json();
}

}  // namespace kiv
