#include "online/ServiceRequest.h"

#include <algorithm>
#include <thread>

#include "core/base/Json.h"
#include "core/base/Utf8.h"
#include "core/base/ZoLog.h"
#include "core/http/SimpleDTD.h"

namespace kiv {
namespace {

using Seconds = std::chrono::duration<double>;

constexpr int kAttempts = 6;

Error errorOf(std::string_view domain, int status, const std::string& contentType, ByteView body) {
  if (contentType.starts_with("application/json")) {
    const auto reply = json::parse(body);
    if (!reply) LOG_ERROR("unreadable error reply: {}", reply.error());
    const auto text = reply ? json::text(*reply, "error") : std::nullopt;
    if (reply && json::text(*reply, "errorCode") == "VerificationRequired")
      return Error(domain, code::kAddressUnverified, text.value_or("Verification required"));
    if (text) return Error(domain, status, *text);
  }
  const std::string_view text = textOf(body);
  return Error(domain, status, text.empty() || !isUTF8(text) ? "Unknown error" : std::string(text));
}

Result<> wait(Seconds duration, OpDelegate* opDelegate) {
  for (Seconds left = duration; left.count() > 0; left -= Seconds(0.5)) {
    std::this_thread::sleep_for(std::min(left, Seconds(0.5)));
    TRY(shouldContinue(opDelegate));
  }
  return {};
}

}  // namespace

Result<Bytes> ServiceRequest::perform(OpDelegate* opDelegate) const {
  WriteBuffer reply;
  HTTPTransactionImpl transaction(url, method, reply);
  transaction.setFollowRedirects(false);
  for (const auto& [name, value] : headers) transaction.setRequestHeader(value, name);
  SimpleDTD delegate(opDelegate);
  if (auto answered = transaction.executeTransaction(body, &delegate, timeoutSeconds); !answered) {
    TRY(shouldContinue(opDelegate));  // if the delegate ended the request, its error says why
    return fail(std::move(answered).error());
  }
  const int status = transaction.responseCode();
  if (status == 200) return reply.takeGrown();
  const Error error = errorOf(errorDomain, status, transaction.responseContentType().value_or(""),
                              status >= 400 ? ByteView(transaction.refusal()) : reply.bytes());
  LOG_DEBUG("HTTP {}: {}", status, error);
  return fail(error);
}

Result<Bytes> ServiceRequest::performPersistently(bool (*mayPass)(const Error&), Seconds pause,
                                                  OpDelegate* opDelegate) const {
  for (int attempt = 1;; ++attempt) {
    TRY(shouldContinue(opDelegate));
    auto reply = perform(opDelegate);
    // A time-out is not tried again: it was long enough.
    if (reply || attempt == kAttempts || !mayPass(reply.error()) ||
        reply.error().isErrorWithDomain(kURLErrorDomain, url::kTimedOut))
      return reply;
    LOG_DEBUG("transient error; retrying: {}", reply.error());
    TRY(wait(pause, opDelegate));
  }
}

}  // namespace kiv
