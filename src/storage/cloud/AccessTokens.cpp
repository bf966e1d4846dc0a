#include "storage/cloud/AccessTokens.h"

#include "core/base/ZoLog.h"
#include "core/http/PatientLock.h"

namespace kiv {
namespace {

constexpr auto kRenewedBefore = std::chrono::minutes(15);

bool isFresh(const std::optional<AccessToken>& token) {
  return token && (!token->expirationDate || *token->expirationDate >= now() + kRenewedBefore);
}

}  // namespace

AccessTokens::Entry& AccessTokens::entry(const std::string& key) {
  const std::lock_guard lock(mutex_);
  auto& entry = entries_[key];
  if (!entry) entry = std::make_unique<Entry>();
  return *entry;
}

Result<AccessToken> AccessTokens::token(const std::string& key, const Grant& grant, OpDelegate* opDelegate) {
  Entry& entry = this->entry(key);
  const auto known = [&] {
    const std::lock_guard lock(entry.mutex);
    return entry.token;
  };
  if (auto token = known(); isFresh(token)) return *std::move(token);

  const auto renewal = TRY(lockPatiently(entry.renewal, opDelegate));
  auto old = known();
  if (isFresh(old)) return *std::move(old);  // another thread has renewed it

  auto renewed = grant(opDelegate);
  if (!renewed) {
    if (!old || *old->expirationDate <= now()) return renewed;
    LOG_WARN("failed to refresh access token ({}); using the one of before", renewed.error());
    return *std::move(old);
  }
  const std::lock_guard lock(entry.mutex);
  entry.token = *renewed;
  return renewed;
}

void AccessTokens::refuse(const std::string& key, const std::string& text) {
  Entry& entry = this->entry(key);
  const std::lock_guard lock(entry.mutex);
  if (entry.token && entry.token->text == text) entry.token.reset();
}

}  // namespace kiv
