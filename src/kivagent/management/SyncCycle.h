#pragma once

#include <functional>
#include <memory>
#include <string>

#include "kivagent/management/SyncCommands.h"
#include "kivagent/store/SyncMarks.h"

namespace kiv {

// One exchange with the management service after the other, and what must be kept between them. One thread.
//
// The service tells this computer the key of its group. Until then it hears only who asks; with the key, all that has
// changed here. What it wants changed comes with the reply.
class SyncCycle final {
 public:
  static constexpr std::string_view errorDomain = "ProSyncErrorDomain";

  SyncCycle(KivServer& server, std::function<void()> appPasswordDidChange)
      : server_(server), appPasswordDidChange_(std::move(appPasswordDidChange)), commands_(server) {}

  Result<> run(OpDelegate& opDelegate);
  double updateInterval() const { return updateInterval_; }  // seconds until the next one, as the service wishes

 private:
  // With the texts that it came from: opening it takes long, and the service sends it every time.
  struct Group {
    std::string encryptedKeyPEM, encryptedPassphrase;
    RSAKey key;
  };

  Result<Json> exchange(const RSAKey& keyPair, OpDelegate& opDelegate);
  Result<Json> paramsWithFacts(const RSAKey& keyPair, const std::vector<BackupPlan>& plans);
  Result<> openGroupKey(const std::string& encryptedKeyPEM, const std::string& encryptedPassphrase,
                        const RSAKey& keyPair);

  KivServer& server_;
  const std::function<void()> appPasswordDidChange_;
  SyncCommands commands_;
  std::unique_ptr<const Group> group_;  // null without one
  Json lastSyncTime_;                   // as the service gave it
  double updateInterval_ = 5;

  // What was marked when it was read, and did not reach the service. The next start marks everything, so this needn't
  // be on the disk.
  RecordsToSync unsent_;
  bool settingsAreUnsent_ = false;
};

}  // namespace kiv
