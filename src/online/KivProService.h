#pragma once

#include <chrono>
#include <string>

#include "core/base/Json.h"
#include "core/base/OpDelegate.h"
#include "core/base/ServiceSettings.h"
#include "core/crypto/RSAKey.h"

namespace kiv {

// The client of the service that manages groups of computers. A deployment without it gets an error for each call, and
// nothing is sent. Every call waits for its answer; the delegate, if there is one, can end it at any time. Any thread.
class KivProService final {
 public:
  static constexpr std::string_view errorDomain = "KivProServiceErrorDomain";

  explicit KivProService(const ServiceSettings& settings, OpDelegate* opDelegate = nullptr,
                         std::chrono::duration<double> pause = std::chrono::seconds(1))
      : settings_(settings), opDelegate_(opDelegate), pause_(pause) {}

  // sync and saveBackupPlanStats try up to six times, while the error is a transient one.
  Result<Json> sync(const Json& params) const;  // answers an object
  Result<> saveBackupPlanStats(const Json& params) const;

  // A key that an administrator made at the service, for a group of computers.
  struct ScriptKey {
    static Result<ScriptKey> open(const std::string& id, std::string_view privateKeyPEM);
    std::string id;
    RSAKey key;
  };
  // Puts this computer into the group of the key. The service must know the computer's public key from a
  // synchronisation.
  Result<> setProGroup(const std::string& computerUUID, const RSAKey& computerKey, const ScriptKey& scriptKey) const;

 private:
  Result<Bytes> post(const std::string& path, const Json& body) const;
  // Every value that the service must be able to trust is part of what is signed.
  Result<Bytes> executeSignedScriptRequest(const std::string& method, const std::string& path, const std::string& query,
                                           const std::string& body, const ScriptKey& scriptKey) const;

  const ServiceSettings& settings_;
  OpDelegate* const opDelegate_;
  const std::chrono::duration<double> pause_;  // before a repetition
};

}  // namespace kiv
