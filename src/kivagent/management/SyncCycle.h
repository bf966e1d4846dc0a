#pragma once

#include <functional>
#include <memory>
#include <string>

#include "kivagent/management/SyncCommands.h"
#include "kivagent/store/SyncMarks.h"

namespace kiv {

// Exchanges what has changed with the management service, and keeps what the next exchange needs. One thread.
//
// The service tells this computer the key of its group. Until then, requests only say which computer asks; with the
// key, they hold all that has changed here. The reply says what the service wants changed.
class SyncCycle final {
 public:
  static constexpr std::string_view errorDomain = "ProSyncErrorDomain";

  SyncCycle(KivServer& server, std::function<void()> appPasswordDidChange)
      : server_(server), appPasswordDidChange_(std::move(appPasswordDidChange)), commands_(server) {}

  Result<> run(OpDelegate& opDelegate);
  double updateInterval() const { return updateInterval_; }  // seconds until the next one, as the service wishes

 private:
  // The group's key, with the texts that it was opened from: opening takes long, and the service sends them every time.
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

  // Changes that lost their mark when they were read, but did not reach the service. The next start marks everything,
  // so they needn't be on the disk.
  RecordsToSync unsent_;
  bool settingsAreUnsent_ = false;
};

}  // namespace kiv
