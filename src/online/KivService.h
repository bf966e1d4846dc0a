#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "core/base/Json.h"
#include "core/base/OpDelegate.h"
#include "core/base/ServiceSettings.h"

namespace kiv {

struct ServiceRequest;

// The maker's online service: accounts and statistics of premium storage, and what users send to support. Each call is
// one request, for which the calling thread waits; the delegate, if there is one, can end it at any time. Without a
// service in the settings it fails and sends nothing. Any thread.
//
// "gcsCreds" is the password of the premium storage location, "computerSerial" is ComputerIdentity::serial().
class KivService final {
 public:
  static constexpr std::string_view errorDomain = "KivServiceErrorDomain";

  explicit KivService(const ServiceSettings& settings, OpDelegate* opDelegate = nullptr,
                      std::chrono::duration<double> pause = std::chrono::seconds(5))
      : settings_(settings), opDelegate_(opDelegate), pause_(pause) {}

  // --- Accounts ---
  Result<Json> emailVerificationRequired(const std::string& forEmailAddress) const;  // the reply as it came
  Result<> setAccountPassword(const std::string& password, const std::string& forEmailAddress,
                              const std::string& verificationCode) const;
  Result<> verifyAccountPassword(const std::string& password,
                                 const std::optional<std::string>& twoFactorAuthenticationCode,
                                 const std::string& forEmailAddress) const;

  // --- Premium storage ---
  // The records are JSON documents without their errors. While the service has trouble, the request is repeated a few
  // times. Fails with 401 when the computer was removed from the subscription.
  Result<> uploadKivPremiumStats(const std::string& gcsCreds, const std::string& computerSerial,
                                 const std::string& planUUID, const std::string& planName, uint64_t totalStoredSize,
                                 Json backupRecords) const;
  Result<std::string> getKivPremiumRegionName(const std::string& gcsCreds, const std::string& computerSerial) const;
  Result<Json> getKivPremiumStoredSize(const std::string& gcsCreds, const std::string& computerSerial,
                                       const std::string& planUUID) const;
  Result<> deleteKivPremiumBackupPlan(const std::string& gcsCreds, const std::string& planUUID,
                                      const std::string& computerSerial) const;
  Result<> sendActivityEmail(const std::string& gcsCreds, const std::optional<std::string>& computerSerial,
                             const std::string& subject, const std::string& htmlBody,
                             const std::optional<std::string>& planUUID) const;
  // The status, such as "removed"; absent if the service gives none.
  Result<std::optional<std::string>> checkComputerStatus(const std::string& gcsCreds,
                                                         const std::string& computerSerial) const;

  // --- Support ---
  // The address is that of the user's account, if there is one.
  Result<> sendCrashReport(ByteView report, const std::optional<std::string>& emailAddress) const;
  Result<> sendAgentLog(Bytes logUpload) const;  // LogFileSender makes it
  Result<> sendCacheUsageReport(const Json& report, const std::optional<std::string>& emailAddress) const;
  Result<> sendImportActivityLog(ByteView log) const;

 private:
  Result<ServiceRequest> requestTo(const std::string& path, std::string_view secretName = {}) const;
  Result<Bytes> post(const Json& body, const std::string& path, std::string_view secretName = {}) const;
  Result<> sendToSupport(ServiceRequest request, const char* contentType, Bytes body) const;

  const ServiceSettings& settings_;
  OpDelegate* const opDelegate_;
  const std::chrono::duration<double> pause_;  // before a repetition
};

}  // namespace kiv
