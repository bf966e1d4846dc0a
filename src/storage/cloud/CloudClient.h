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

// One request as a provider describes it. The body isn't copied, and must outlive the request.
struct CloudRequest {
  std::string method;
  std::string url;  // escaped: ASCII only
  HTTPHeaders headers;
  HTTPBody body;
  bool isDownload = false;       // the reply is an object, which may be longer than any answer
  std::optional<ByteSpan> into;  // where the body of the reply goes; a longer one is refused
  double timeoutSeconds = 180;
  bool followRedirects = true;
  bool hasSecretQuery = false;  // the link itself is the permission: no log may show it
  std::string name = {};        // for logs and errors, where the URL says too little or too much

  std::string forLog() const;  // "GET https://..."

  // For sending an account's secrets to a service, in a form, to get an access token. A redirect is an error, so that
  // nobody else gets the secrets.
  static CloudRequest forToken(std::string_view url, const std::string& form);
};

struct CloudReply {
  int status = 0;
  HTTPHeaders headers;
  Bytes body;                // empty if it went to CloudRequest::into
  uint64_t length = 0;       // of the body, wherever it is
  bool wasRepeated = false;  // the service may have carried out the request twice

  bool isSuccess() const { return status >= 200 && status < 300; }
  std::string header(const std::string& name) const;  // empty if there is none
  Result<Json> json() const;                          // an error unless the body is a JSON object
  bool isJSON() const { return header("Content-Type").starts_with("application/json"); }
};

// How one service fails, and what then helps. A provider has one constant of these.
struct CloudRules {
  using Seconds = CloudClock::Seconds;

  std::string_view errorDomain;
  // Called for every reply. Nothing means that the request has succeeded.
  std::optional<Error> (*errorOf)(const CloudRequest&, const CloudReply&);
  // Whether a new token may help, which is then tried at once. Null for services without tokens.
  bool (*isTokenRefused)(const Error&) = nullptr;
  // Whether to repeat the request even without an op delegate to ask. The first attempt is 1.
  bool (*isRepeatedUnasked)(const Error&, int attempt) = [](const Error&, int) { return false; };
  // Whether to repeat the request as long as the op delegate agrees.
  bool (*isTransient)(const Error&) = [](const Error& error) { return error.isTransientError(); };
  int attempts = 7;  // this many failures end the call. With a time limit, only the service's own refusals count.
  std::optional<Seconds> timeLimit;
  bool refusalsAreTimed = true;  // whether the time limit holds for the service's own refusals, too
  Seconds (*pause)(const Error&, int attempt) = [](const Error&, int attempt) { return doublingPause(attempt, 16); };
  uint64_t longestAnswer = WriteBuffer::kLongestAnswer;
  bool isCounted = false;          // see CloudServices::countedRequests
  std::string_view idHeader = {};  // carries a new UUID with each attempt, by which the service's support finds it

  // 1, 2, 4 ... `most` seconds, and up to one more, so that clients that failed together don't come back together.
  static Seconds doublingPause(int attempt, double most);
};

// Waits, and asks the op delegate twice a second whether to go on.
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
  // Adds the login to a request. Called for each attempt, with a copy of the request.
  using Authorise = std::function<Result<>(CloudRequest&, OpDelegate*)>;
  // Called when the service has refused the token that this request carried.
  using TokenRefused = std::function<void(const CloudRequest&)>;

  CloudClient(const CloudRules& rules, CloudServices& services, const StorageLocationOptions& options,
              Authorise authorise, TokenRefused tokenRefused = {})
      : rules_(rules),
        services_(services),
        allowConstrained_(options.allowConstrainedNetworkAccess),
        allowExpensive_(options.allowExpensiveNetworkAccess),
        authorise_(std::move(authorise)),
        tokenRefused_(std::move(tokenRefused)) {}
  // Sends an access token, which `grant` renews, as "Authorization: Bearer ...".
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

  // Call `transfer.begin()` before each attempt.
  Result<CloudReply> attempt(const CloudRequest& request, CloudTransfer& transfer);
  // Succeeds when it is time for another attempt. Otherwise fails with the error of the whole call.
  Result<> waitAfter(const Error& error);

 private:
  Result<> checkLimits(const Error& error, CloudClock::Seconds pause);

  const CloudClient& client_;
  OpDelegate* opDelegate_;
  const CloudClock::Seconds begin_;
  std::string description_;  // of the last request
  bool isFinal_ = false;     // the last failure came from a delegate or the login: no attempt follows
  bool hasRenewed_ = false;
  int attempt_ = 0;
  int failures_ = 0;  // those that count for CloudRules::attempts
  std::optional<CloudClock::Seconds> limitedSince_;
};

}  // namespace kiv
