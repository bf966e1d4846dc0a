#pragma once

#include <functional>
#include <optional>
#include <string>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "core/base/Result.h"
#include "model/Activity.h"
#include "model/BackupPlan.h"
#include "model/StorageLocation.h"

namespace kiv {

// Sends e-mail as a plan's settings (emailReportJSON) say: the report of a backup, or a test. Sending takes up to a
// minute, on the caller's thread.
class ReportMailer final {
 public:
  static constexpr std::string_view errorDomain = "ReportMailerErrorDomain";

  // Hands a mail to the maker's online service, which knows whom to send it to.
  using SendThroughService = std::function<Result<>(const std::string& htmlBody, const std::string& subject)>;

  // The password is that of the SMTP server.
  ReportMailer(Json emailReportJSON, std::optional<std::string> password, SendThroughService sendThroughService)
      : settings_(std::move(emailReportJSON)),
        password_(std::move(password)),
        sendThroughService_(std::move(sendThroughService)) {}

  std::string smtpServerHostname() const;
  bool smtpServerIsReachable() const;

  // The activity is the run's last one; its log becomes part of the report.
  Result<> send(const BackupPlan& backupPlan, const StorageLocation& storageLocation, Date startDate, Date endDate,
                const Activity& activity) const;
  Result<> sendTestEmail() const;
  // "STARTTLS", "TLS" or "ssl" would mean no encryption, and the password would go out in the clear. Plans that have
  // such a word already still send their reports.
  Result<> checkSecurity() const;
  // A refusal has the server's number as its code, and the connection's protocol under "ConnectionLog".
  Result<> sendHTMLBody(const std::string& htmlBody, const std::string& subject) const;

 private:
  std::string setting(std::string_view key) const;  // empty when absent

  const Json settings_;
  const std::optional<std::string> password_;
  const SendThroughService sendThroughService_;
};

}  // namespace kiv
