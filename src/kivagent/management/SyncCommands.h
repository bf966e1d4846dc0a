#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>

#include "core/crypto/RSAKey.h"
#include "kivagent/server/KivServer.h"

namespace kiv {

// Runs the commands of the management service, and keeps the answers until the service has them. One thread.
//
// The service repeats a command until it hears of it, but a restore that runs twice overwrites what has changed
// meanwhile. So each command is noted in "proCommands.json" before it begins, and later with its answer: one that comes
// again gets the answer of the first time.
class SyncCommands final {
 public:
  explicit SyncCommands(KivServer& server);

  void run(const Json& commands, const RSAKey& groupKey, OpDelegate& opDelegate);

  Json responses() const;  // that the service doesn't have yet
  void responsesWereSent();

  // Deletes the secrets of restores that have ended. Each restore has a storage location of its own.
  void forgetEndedRestores();

 private:
  struct Entry {
    std::string commandUUID;  // empty: the service gave none
    Json response;            // null while it runs
    bool isSent = false;
    std::optional<int64_t> storageLocationDbId;  // of a restore, as long as it has secrets
  };

  Result<> run(const Json& props, const RSAKey& groupKey, OpDelegate& opDelegate, Entry& entry);
  Result<> startRestore(const Json& props, const RSAKey& groupKey, Entry& entry);
  Result<> save() const;
  void saveOrLog() const;

  KivServer& server_;
  const std::string path_;
  std::deque<Entry> entries_;                    // oldest first
  std::map<int64_t, std::string> restoreUUIDs_;  // the activities that this agent began, by storage location
};

}  // namespace kiv
