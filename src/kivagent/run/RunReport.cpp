#include "kivagent/run/RunReport.h"

#include "core/base/ZoLog.h"
#include "kivagent/activity/ReportMailer.h"

namespace kiv {

void sendReport(Run& run, const Activity& activity, Date startDate, Date endDate, bool hadErrors) {
  const Json& settings = run.request.plan.emailReportJSON;
  const auto when = json::text(settings, "when");
  if (!when || when == "never" || (when != "always" && !hadErrors)) return;

  std::optional<std::string> password;
  if (auto stored = run.environment.storage.secrets.load(Secret::smtpPasswordForBackupPlanDbId(run.planDbId())))
    password = *std::move(stored);
  else if (!stored.error().isNotFound())
    LOG_ERROR("failed to read the password for email: {}", stored.error());

  const bool goesThroughService = json::text(settings, "type") == BackupPlan::kEmailThroughService;
  const ReportMailer mailer(
      settings, std::move(password), [&](const std::string& htmlBody, const std::string& subject) {
        return run.environment.services.sendActivityEmail(htmlBody, subject, run.request.plan.planUUID);
      });
  if (!goesThroughService && !mailer.smtpServerIsReachable())
    return run.log.writeLine("Not sending email report because mail server is not reachable");
  const auto sent = mailer.send(run.request.plan, run.request.storageLocation, startDate, endDate, activity);
  if (sent) return run.log.writeLine("Sent email report");
  const std::string text = fmt::format(
      "Failed to send email{}: {}", goesThroughService ? " via Kiv Premium service" : "", sent.error().description());
  run.errors.errorOccurred(sent.error().errorWithModifiedDescription(text), ErrorSubject::agent);
}

}  // namespace kiv
