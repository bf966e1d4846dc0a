#include "kivagent/server/CacheUsage.h"

namespace kiv {

std::shared_ptr<CacheUsageJob> CacheUsage::job() const {
  const std::lock_guard lock(mutex_);
  return job_;
}

void CacheUsage::start() {
  const std::lock_guard lock(mutex_);
  if (!job_ || !job_->isRunning()) job_.reset(new CacheUsageJob(server_, server_.lasts, *this));
}

void CacheUsage::cancel() {
  if (const auto running = job()) running->cancel();
}

Json CacheUsage::status() const {
  const auto latest = job();
  return latest ? latest->statusJSON() : Json{{"state", "none"}, {"progress", ""}};
}

Result<Json> CacheUsage::send(const std::optional<std::string>& emailAddress) {
  TRY(server_.services.url("online"));  // an unfinished report would notice too late that there is no service
  const auto latest = job();
  if (!latest) return failure("There are no cache statistics to send");
  return latest->sendToSupportWithEmailAddress(emailAddress);
}

}  // namespace kiv
