#include "storage/cloud/CloudClient.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "core/base/Settings.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"
#include "core/http/URL.h"
#include "storage/LongestObject.h"

namespace kiv {
namespace {

using Seconds = CloudClock::Seconds;

// Limits while somebody waits for the answer, in seconds: for the start of the last attempt, and for a silence within
// one.
constexpr Seconds kAwaitedEnd{15};
constexpr double kAwaitedSilence = 30;
// For ever, a proxy may take connections for a server that is down, or something on the way cut off a large upload.
constexpr Seconds kLongestLost{6 * 3600};
constexpr std::string_view kBearer = "Bearer ";

bool isLostConnection(const Error& error) {
  return error.isErrorWithDomain(kURLErrorDomain, url::kConnectionLost);
}

}  // namespace

std::string CloudRequest::forLog() const {
  if (!name.empty()) return fmt::format("{} {}", method, name);
  return fmt::format("{} {}", method, hasSecretQuery ? URL(url).withoutQuery() : url);
}

CloudRequest CloudRequest::forToken(std::string_view url, const std::string& form) {
  return {.method = "POST",
          .url = std::string(url),
          .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
          .body = bytesOf(form),
          .timeoutSeconds = 90,
          .followRedirects = false};
}

std::string CloudReply::header(const std::string& name) const {
  const auto found = headers.find(name);
  return found == headers.end() ? "" : found->second;
}

Result<Json> CloudReply::json() const {
  auto parsed = TRY(json::parse(body));
  if (!parsed.is_object()) return fail("JSONErrorDomain", -1, "the reply is not a JSON object");
  return parsed;
}

Seconds CloudRules::doublingPause(int attempt, double most) {
  thread_local std::minstd_rand random{std::random_device()()};
  return Seconds(std::min(most, std::exp2(attempt - 1)) + std::uniform_real_distribution(0.0, 1.0)(random));
}

Result<> pause(CloudClock& clock, Seconds duration, OpDelegate* opDelegate) {
  LOG_DEBUG("sleeping for {:.1f} seconds", duration.count());
  for (const Seconds end = clock.now() + duration; clock.now() < end;) {
    clock.sleep(std::min(end - clock.now(), Seconds(0.5)));
    TRY(shouldContinue(opDelegate));
  }
  return {};
}

CloudClient CloudClient::withTokens(const CloudRules& rules, CloudServices& services,
                                    const StorageLocationOptions& options, std::string key, AccessTokens::Grant grant) {
  return CloudClient(
      rules, services, options,
      [&services, key, grant = std::move(grant)](CloudRequest& request, OpDelegate* opDelegate) -> Result<> {
        const auto token = TRY(services.accessTokens.token(key, grant, opDelegate));
        request.headers["Authorization"] = fmt::format("{}{}", kBearer, token.text);
        return {};
      },
      [&services, key](const CloudRequest& request) {
        services.accessTokens.refuse(key, request.headers.at("Authorization").substr(kBearer.size()));
      });
}

Result<CloudReply> CloudClient::perform(const CloudRequest& request, DataTransferDelegate* dtd,
                                        OpDelegate* opDelegate) const {
  CloudTransfer transfer(dtd, opDelegate);
  for (CloudCall call(*this, opDelegate);;) {
    transfer.begin(0, request.body.head.size(), request.body.content.size());
    auto reply = call.attempt(request, transfer);
    if (reply) return transfer.finish(std::move(reply));
    if (auto waited = call.waitAfter(reply.error()); !waited)
      return transfer.finish(Result<CloudReply>(fail(std::move(waited).error())));
  }
}

Result<CloudReply> CloudClient::send(const CloudRequest& request, CloudTransfer& transfer) const {
  const URL url(request.url);
  const std::string address = services_.cloudURL.empty() ? request.url : services_.cloudURL + url.target();
  WriteBuffer buffer = request.into ? WriteBuffer(*request.into)
                                    : WriteBuffer(request.isDownload ? longestObject() : rules_.longestAnswer);
  HTTPTransactionImpl transaction(address, request.method, buffer);
  transaction.setAllowConstrainedNetworkAccess(allowConstrained_);
  transaction.setAllowExpensiveNetworkAccess(allowExpensive_);
  transaction.setFollowRedirects(request.followRedirects);
  transaction.setRequestHeader(url.authority(), "Host");
  transaction.setRequestHeader(fmt::format("Kiv/{}", settings::kVersion), "User-Agent");
  transaction.setRFC2616DateRequestHeader(now());
  for (const auto& [name, value] : request.headers) transaction.setRequestHeader(value, name);
  if (rules_.isCounted) ++services_.countedRequests;
  TRY(transaction.executeTransaction(request.body, &transfer, request.timeoutSeconds));

  CloudReply reply{.status = transaction.responseCode(), .headers = transaction.responseHeaders()};
  reply.length = buffer.length();
  reply.body = reply.status >= 400 ? transaction.refusal() : buffer.takeGrown();
  return reply;
}

Result<CloudReply> CloudCall::attempt(const CloudRequest& request, CloudTransfer& transfer) {
  ++attempt_;
  description_ = request.forLog();
  isFinal_ = true;
  TRY(shouldContinue(opDelegate_));
  CloudRequest authorised = request;
  if (isAwaited(opDelegate_)) authorised.timeoutSeconds = std::min(request.timeoutSeconds, kAwaitedSilence);
  if (client_.authorise_) TRY(client_.authorise_(authorised, opDelegate_));
  if (const std::string idHeader(client_.rules_.idHeader); !idHeader.empty()) {
    authorised.headers[idHeader] = lowercase(stringWithRandomUUID());
    LOG_DEBUG("{}: {} {}", description_, idHeader, authorised.headers[idHeader]);
  }
  auto reply = client_.send(authorised, transfer);
  if (transfer.refusal()) return fail(*transfer.refusal());

  isFinal_ = false;
  TRY(reply);
  reply->wasRepeated = attempt_ > 1 || transfer.hasRestarted();
  const auto error = client_.rules_.errorOf(authorised, *reply);
  if (!error) return reply;
  LOG_DEBUG("{}: HTTP {}: {}", description_, reply->status, *error);
  if (client_.tokenRefused_ && client_.rules_.isTokenRefused(*error)) client_.tokenRefused_(authorised);
  return fail(*error);
}

Result<> CloudCall::waitAfter(const Error& error) {
  const CloudRules& rules = client_.rules_;
  const bool isTokenRefused = client_.tokenRefused_ && rules.isTokenRefused(error);
  if (isFinal_ || error.isNotFound()) return fail(error);
  if (!isTokenRefused && !rules.isRepeatedUnasked(error, attempt_)) {
    const bool mayRepeat = isLostConnection(error) || (opDelegate_ && rules.isTransient(error));
    if (!mayRepeat) {
      LOG_DEBUG("request failed and no retry requested: {}: {}", description_, error);
      return fail(error);
    }
    TRY(shouldContinue(opDelegate_));
  }
  const bool isAtOnce = isTokenRefused && !std::exchange(hasRenewed_, true);
  const Seconds duration = isAtOnce ? Seconds(0) : rules.pause(error, attempt_);
  TRY(checkLimits(error, duration));
  TRY(pause(client_.services_.clock, duration, opDelegate_));
  LOG_DETAIL("retrying {}: {}", description_, error);
  return {};
}

Result<> CloudCall::checkLimits(const Error& error, Seconds pause) {
  const CloudRules& rules = client_.rules_;
  const Seconds now = client_.services_.clock.now();
  const auto giveUp = [&] {
    LOG_ERROR("tried {} times in {:.0f} seconds; giving up: {}: {}", attempt_, (now - begin_).count(), description_,
              error);
    return fail(error);
  };
  if (isAwaited(opDelegate_) && now + pause - begin_ > kAwaitedEnd) return giveUp();
  if (isLostConnection(error) && now - begin_ < kLongestLost) return {};

  const bool isRefusal = error.domain() == rules.errorDomain;
  if ((!rules.timeLimit || isRefusal) && ++failures_ >= rules.attempts) return giveUp();
  const bool isOffline = error.isErrorWithDomain(kURLErrorDomain, url::kOffline);
  if (!rules.timeLimit || isOffline || (isRefusal && !rules.refusalsAreTimed)) return {};
  if (!limitedSince_) limitedSince_ = now;
  return now - *limitedSince_ <= *rules.timeLimit ? Result<>() : giveUp();
}

}  // namespace kiv
