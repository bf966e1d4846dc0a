#pragma once

#include <memory>

#include "agentapi/APIAuthenticator.h"
#include "core/base/MainQueue.h"
#include "model/Activity.h"
#include "model/BackupPlan.h"
#include "model/StorageLocation.h"

namespace kiv {

class AgentSocketListener {
 public:
  virtual ~AgentSocketListener() = default;

  virtual void agentSocketDidConnect() = 0;
  // The error is code::kRefused when the agent refuses the key.
  virtual void agentSocketConnectDidFail(const Error& error) = 0;
  virtual void agentSocketDidDisconnect(bool authenticationRequired) = 0;

  // Messages of the agent. A listener overrides those that it needs.
  virtual void activityDidUpdate(const Activity&) {}
  virtual void backupPlanWasModified(const BackupPlan&) {}
  virtual void backupPlanWasAdded(const BackupPlan&) {}
  virtual void storageLocationWasModified(const StorageLocation&) {}
  virtual void storageLocationWasAdded(const StorageLocation&) {}
  virtual void kivAgentConfigDidChange(const Json&) {}
  virtual void noBackupsForDays(const BackupPlan&, uint64_t /*days*/) {}
  virtual void cacheUsageReportSendDidFail(const std::string& /*errorMessage*/) {}
  virtual void backupRecordWasDeleted(int64_t /*storageLocationDbId*/, const std::string& /*backupSetUUID*/,
                                      const std::string& /*backupFolderUUID*/, std::optional<Date> /*creationDate*/) {}
  virtual void backupRecordWasCreated(int64_t /*storageLocationDbId*/, const Json&) {}
  virtual void hideMenubarIconDidChange(bool) {}
  virtual void animateMenubarIconDidChange(bool) {}
  virtual void suppressAllUserNotificationsDidChange(bool) {}
  virtual void backupFolderWasDeleted(int64_t /*storageLocationDbId*/, const std::string& /*backupSetUUID*/,
                                      const std::string& /*backupFolderUUID*/) {}
  virtual void backupFolderWasCreated(int64_t /*storageLocationDbId*/, const std::string& /*backupSetUUID*/,
                                      const Json&) {}
  virtual void kiv7UpdateAvailable(const Json&, bool /*showImmediate*/) {}
  virtual void kivServerDidRequestWiFiSSID() {}
  virtual void computerRemovedFromSubscription(int64_t /*storageLocationDbId*/,
                                               const std::string& /*storageLocationName*/) {}
};

// A client's end of the push channel, over which the agent tells of every change. connect() tries once; trying again is
// up to the listener. Everything happens on the queue, destruction too.
class AgentSocket final {
 public:
  static constexpr std::string_view errorDomain = "AgentSocketErrorDomain";

  AgentSocket(MainQueue& queue, AgentSocketListener& listener);
  ~AgentSocket();

  void connect(const APIAuthenticator& authenticator, int32_t port);  // does nothing while there is a connection
  // After this, the listener hears nothing more of the connection.
  void disconnect();

  // One message of the agent: a JSON object. The log level is set here, the rest is for the listener.
  Result<> processWebSocketMessage(ByteView message);

 private:
  struct Connection;

  MainQueue& queue_;
  AgentSocketListener& listener_;
  const std::string clientUUID_;
  std::shared_ptr<Connection> connection_;
};

}  // namespace kiv
