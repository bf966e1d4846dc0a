#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/KivAgentConstants.h"
#include "core/base/ServiceSettings.h"
#include "core/http/HTTPTransactionImpl.h"
#include "storage/ItemFSRegistry.h"
#include "storage/cloud/AccessTokens.h"
#include "storage/cloud/CloudClock.h"
#include "storage/cloud/CloudTransfer.h"

// The one way in which providers on the internet send requests, and send them again.
namespace kiv {

// One request as a provider describes it. The body is only seen, and must outlive it.
struct CloudRequest {
  std::string method;
  std::string url;  // escaped: ASCII only
  HTTPHeaders headers;
  HTTPBody body;
  bool isDownload = false;       // the reply is an object, which may be longer than any answer
  std::optional<ByteSpan> into;  // where it goes; more than fits is refused
  double timeoutSeconds = 180;
  bool followRedirects = true;
  bool hasSecretQuery = false;  // the link itself is the permission: no log may show it
  std::string name = {};        // for logs and errors, where the URL says too little or too much

  std::string forLog() const;  // "GET https://..."

  // Shows a service an account's secrets, in a form, and asks for an access token. They go to nobody else: a redirect
  // is an error.
  static CloudRequest forToken(std::string_view url, const std::string& form);
};

struct CloudReply {
  int status = 0;
  HTTPHeaders headers;
  Bytes body;                // empty if it went `into` somewhere
  uint64_t length = 0;       // of the body, wherever it is
  bool wasRepeated = false;  // the service may have done it twice

  bool isSuccess() const { return status >= 200 && status < 300; }
  std::string header(const std::string& name) const;  // empty if there is none
  Result<Json> json() const;                          // an object, or it is an error
  bool isJSON() const { return header("Content-Type").starts_with("application/json"); }
};

// How one service fails, and what then helps. A provider has one constant of these.
struct CloudRules {
  using Seconds = CloudClock::Seconds;

  std::string_view errorDomain;
  // Asked for every reply. Nothing: it is what was asked for.
  std::optional<Error> (*errorOf)(const CloudRequest&, const CloudReply&);
  // A new token may help, and is tried at once. Null: there are none.
  bool (*isTokenRefused)(const Error&) = nullptr;
  // Repeated also when there is no op delegate to ask. The first attempt is 1.
  bool (*isRepeatedUnasked)(const Error&, int attempt) = [](const Error&, int) { return false; };
  // Repeated while the op delegate agrees.
  bool (*isTransient)(const Error&) = [](const Error& error) { return error.isTransientError(); };
  int attempts = 7;  // this many failures end the call. With a time limit, only the service's own refusals count.
  std::optional<Seconds> timeLimit;
  Seconds (*pause)(const Error&, int attempt) = [](const Error&, int attempt) { return doublingPause(attempt, 16); };
  uint64_t longestAnswer = WriteBuffer::kLongestAnswer;
  bool isCounted = false;          // see CloudServices::countedRequests
  std::string_view idHeader = {};  // carries a new UUID with each attempt, by which the service's support finds it

  // 1, 2, 4 ... `most` seconds, and up to one more, so that those who failed together don't come back together.
  static Seconds doublingPause(int attempt, double most);
};

// Asks the op delegate twice a second.
Result<> pause(CloudClock& clock, CloudClock::Seconds duration, OpDelegate* opDelegate);

// What all providers share. The agent makes one and lends it.
struct CloudServices {
  CloudClock& clock;
  AccessTokens accessTokens;
  // For tests: one server for all requests, which finds the true host in "Host".
  std::string cloudURL = KivAgentConstants::shared().cloudURLString;
  ServiceSettings settings = {};
  std::atomic<uint64_t> countedRequests = 0;  // to services that charge for each
};

// One account at one service. Any number of threads.
class CloudClient final {
 public:
  // Shows the service who asks. Called for each attempt, whose request it may change as it likes.
  using Authorise = std::function<Result<>(CloudRequest&, OpDelegate*)>;
  // The service refused what this request carried.
  using TokenRefused = std::function<void(const CloudRequest&)>;

  CloudClient(const CloudRules& rules, CloudServices& services, const StorageLocationOptions& options,
              Authorise authorise, TokenRefused tokenRefused = {})
      : rules_(rules),
        services_(services),
        allowConstrained_(options.allowConstrainedNetworkAccess),
        allowExpensive_(options.allowExpensiveNetworkAccess),
        authorise_(std::move(authorise)),
        tokenRefused_(std::move(tokenRefused)) {}
  // With an access token that `grant` renews, as "Authorization: Bearer ...".
  static CloudClient withTokens(const CloudRules& rules, CloudServices& services, const StorageLocationOptions& options,
                                std::string key, AccessTokens::Grant grant);

  // Sends the request until it succeeds or nothing is left to try. The op delegate is asked before each attempt and
  // twice a second in every pause.
  Result<CloudReply> perform(const CloudRequest& request, DataTransferDelegate* dtd, OpDelegate* opDelegate) const;

  const CloudRules& rules() const { return rules_; }

 private:
  friend class CloudCall;
  Result<CloudReply> send(const CloudRequest& request, CloudTransfer& transfer) const;

  const CloudRules& rules_;
  CloudServices& services_;
  bool allowConstrained_;
  bool allowExpensive_;
  Authorise authorise_;
  TokenRefused tokenRefused_;
};

// One call with its attempts. For uploads in pieces, which ask the service between two attempts what it has; all
// others take CloudClient::perform().
//
//   for (CloudCall call(client, opDelegate);;) {
//     auto reply = call.attempt(request, transfer);
//     if (reply) return reply;
//     TRY(call.waitAfter(reply.error()));
//   }
class CloudCall final {
 public:
  CloudCall(const CloudClient& client, OpDelegate* opDelegate)
      : client_(client), opDelegate_(opDelegate), begin_(client.services_.clock.now()) {}

  // `transfer.begin()` was called for it.
  Result<CloudReply> attempt(const CloudRequest& request, CloudTransfer& transfer);
  // Succeeds when it is time for another attempt. Fails with what the call shall fail with.
  Result<> waitAfter(const Error& error);

 private:
  Result<> checkLimits(const Error& error, CloudClock::Seconds pause);

  const CloudClient& client_;
  OpDelegate* opDelegate_;
  const CloudClock::Seconds begin_;
  std::string description_;  // of the last request
  bool isFinal_ = false;     // the last failure: somebody refused, or has tried everything already
  bool hasRenewed_ = false;
  int attempt_ = 0;
  int failures_ = 0;  // those that count
  std::optional<CloudClock::Seconds> limitedSince_;
};

}  // namespace kiv
