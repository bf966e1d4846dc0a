#pragma once

#include "kivagent/api/APIHost.h"
#include "kivagent/api/WebSocketManager.h"
#include "kivagent/management/ProSync.h"
#include "kivagent/server/CacheUsage.h"

namespace kiv {

// Carries out the requests of the local API, by asking the agent. Any thread but the main queue.
class RequestHandlers final : public APIHost {
 public:
  RequestHandlers(KivServer& server, ProSync& sync, WebSocketManager& pushes)
      : server_(server), sync_(sync), pushes_(pushes), cacheUsage_(server) {}

  Result<std::shared_ptr<const APIAuthenticator>> apiAuthenticator() override {
    return server_.settings.apiAuthenticator();
  }
  Result<Json> answer(const APICall& call) override;

 private:
  Result<Json> carryOut(const APICall& call);
  // One function for each group of routes, in a file of its own.
  Result<Json> carryOutSettings(Route route, const Json& parameters);
  Result<Json> carryOutPlans(Route route, const Json& parameters);
  Result<Json> carryOutLocations(Route route, const Json& parameters);
  Result<Json> carryOutBackupSets(const APICall& call);
  Result<Json> carryOutEarlier(Route route, const Json& parameters);  // earlier versions, and the other product
  Result<Json> carryOutFolders(Route route, const Json& parameters);
  Result<Json> carryOutAccounts(Route route, const Json& parameters);

  KivServer& server_;
  ProSync& sync_;
  WebSocketManager& pushes_;
  CacheUsage cacheUsage_;
};

}  // namespace kiv
