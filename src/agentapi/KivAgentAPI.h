#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "agentapi/AgentAPIConstants.h"
#include "agentapi/Routes.h"
#include "core/base/MainQueue.h"
#include "model/Activity.h"
#include "model/BackupPlan.h"
#include "model/Kiv5Tree.h"
#include "model/StorageLocation.h"

namespace kiv {

class KivAgentAPIDelegate {
 public:
  virtual ~KivAgentAPIDelegate() = default;
  // The agent refused the client's key: make a new client, with the present password.
  virtual void kivAgentAPIAuthenticationDidFail(const Error& error) = 0;
};

// A client of the agent. Each request is one signed and encrypted exchange on the calling thread; it may take hours
// unless there is a time-out, and nothing is tried again. Any number of threads may use a client, but not while it
// changes the app password.
class KivAgentAPI final {
 public:
  static constexpr std::string_view errorDomain = "KivServerAPIErrorDomain";

  // Derives the key, which takes a tenth of a second unless it is read from the administrators' key file. That file is
  // read again for every request: an agent that starts for the first time writes it.
  static Result<KivAgentAPI> create(std::string clientUUID, std::string_view appPassword,
                                    const AgentAPIConstants& constants = {});

  // The delegate is called on the main queue, while the request that failed waits. Both must outlive the client.
  void setDelegate(KivAgentAPIDelegate* delegate, MainQueue* mainQueue) {
    delegate_ = delegate;
    mainQueue_ = mainQueue;
  }

  void setTimeout(double seconds) { timeout_ = seconds; }

  // The present key: the one in the key file may have changed.
  APIAuthenticator authenticator() const;

  // Sends any request of the local API. The reply of a route that answers nothing is empty.
  Result<Bytes> execute(const APICall& call) const;
  Result<Json> executeJSON(const APICall& call) const;
  // The body is JSON text; a GET has none.
  Result<Bytes> executeRequest(const std::string& uri, std::string_view method, std::string_view body) const;

  // Fails if there is neither a password nor a readable key file, with code::kWrongPassword if an agent runs. What is
  // left then is a key that everybody knows: the agent refuses it, and no secret may be sent under it.
  Result<> requireSecretKey() const;

  // An empty password clears the one that is set. The client goes on with the new key.
  Result<> setAppPassword(const std::string& newPassword);
  Result<> setProGroup(const std::string& scriptKeyId, const std::string& privateKeyPEM,
                       const std::optional<std::string>& groupUUID) const;

  Result<std::vector<BackupPlan>> allBackupPlans() const;  // deleted ones too
  Result<std::vector<StorageLocation>> allStorageLocations() const;
  Result<std::vector<Activity>> latestBackupActivities() const;
  Result<std::string> activityLogForUUID(const std::string& activityUUID) const;
  Result<> startBackupPlan(int64_t planDbId) const;
  Result<> stopBackupPlan(int64_t planDbId) const;
  Result<> pauseBackups(Date until) const;
  Result<> resumeBackups() const;
  Result<std::optional<Date>> resumeDate() const;  // absent: backups are not paused
  // Absent: none is scheduled.
  Result<std::optional<Date>> nextBackupTimeForBackupPlan(const BackupPlan& plan) const;

  // A directory of a version-5 backup. If the agent lacks the index that finds the directory, it fetches the index
  // first, which may take hours.
  Result<Kiv5Tree> kiv5TreeForBlobKey(const BlobKey& blobKey, const std::string& planUUID,
                                      const std::string& bucketUUID, int64_t storageLocationId,
                                      const std::optional<std::string>& encryptionPassword,
                                      std::chrono::milliseconds betweenQuestions = std::chrono::seconds(5)) const;

  Result<int32_t> logLevel() const;
  Result<std::optional<bool>> hideMenubarIcon() const;
  Result<std::optional<bool>> animateMenubarIcon() const;
  Result<std::optional<bool>> suppressAllUserNotifications() const;
  Result<> sendWiFiSSID(const std::optional<std::string>& wiFiSSID) const;
  Result<> skipAppUpdateVersion(const std::string& updateVersion) const;
  Result<> installAppUpdate() const;

 private:
  KivAgentAPI(std::string clientUUID, const AgentAPIConstants& constants, APIAuthenticator authenticator)
      : clientUUID_(std::move(clientUUID)), constants_(constants), apiAuthenticator_(std::move(authenticator)) {}
  Error errorFromResponse(ByteView body) const;

  std::string clientUUID_;
  AgentAPIConstants constants_;
  APIAuthenticator apiAuthenticator_;
  bool usesKeyFile_ = false;  // with the default app password, the key is in the key file, if there is one
  bool passwordIsSecret_ = true;
  double timeout_ = 86'400;  // the agent answers when the work is done
  KivAgentAPIDelegate* delegate_ = nullptr;
  MainQueue* mainQueue_ = nullptr;
};

}  // namespace kiv
