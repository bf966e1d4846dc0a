#pragma once

#include <functional>
#include <vector>

#include "agentapi/AgentAPIConstants.h"
#include "agentapi/Routes.h"
#include "core/base/TestRoot.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/Random.h"
#include "core/http/TestHTTPServer.h"
#include "core/io/Files.h"

namespace kiv {

// An agent for the tests of its clients. It checks requests and signs replies as the real one does; the test says what
// it answers. Its key lies in the administrators' key file, below the directory of TestRoot.
class TestAgent final {
 public:
  using Answer = std::function<Result<std::string>(const APICall&)>;  // the plain reply

  explicit TestAgent(Answer answer) : answer_(std::move(answer)) {
    const std::string path = AgentAPIConstants().clientKeyPath;
    const std::string key = encodeBase64(authenticator.derivedAppPassword()) + "\n";
    if (!ensureParentPathExists(path) || !writeAtomically(path, bytesOf(key), 0600)) std::abort();
  }

  // What clients need to find this agent.
  AgentAPIConstants constants() const {
    return {.agentRequestPort = std::stoi(server_.url("").substr(std::string_view("http://127.0.0.1:").size()))};
  }

  // A change counts from the next request on.
  APIAuthenticator authenticator = *APIAuthenticator::withDerivedAppPassword(dataWithRandomBytesOfLength(64));
  std::vector<APICall> calls;  // that passed the checks

 private:
  TestHTTPResponse respond(const TestHTTPRequest& request) {
    const APIAuthenticator key = authenticator;
    auto reply = answer(request, key);
    if (!reply) return {.status = 500, .body = json::write(reply.error().toJSON()), .headers = {}};
    const std::string encrypted = key.encrypt(*std::move(reply));
    const std::string date = std::to_string(wholeSecondsSince1970(now()));
    return {.body = encrypted,
            .headers = {{apiheader::kDateSeconds, date}, {apiheader::kHMAC, key.base64HMAC(date, bytesOf(encrypted))}}};
  }

  Result<std::string> answer(const TestHTTPRequest& request, const APIAuthenticator& key) {
    const auto header = [&](const char* name) {
      const auto found = request.headers.find(name);
      return found == request.headers.end() ? "" : found->second;
    };
    if (header(apiheader::kSharedSecret) != settings::kApiSharedSecret)
      return fail(APICall::errorDomain, code::kRefused, "Access denied");
    if (!key.isValidHMAC(header(apiheader::kHMAC), header(apiheader::kDateSeconds), bytesOf(request.body)))
      return fail(APICall::errorDomain, code::kWrongPassword, "Authentication failed");
    const Bytes body = request.body.empty() ? Bytes() : TRY(key.decrypt(bytesOf(request.body)));
    calls.push_back(TRY(APICall::fromRequest(request.method, request.path + "?" + request.query, body)));
    return answer_(calls.back());
  }

  Answer answer_;
  TestHTTPServer server_{[this](const TestHTTPRequest& request) { return respond(request); }};
};

}  // namespace kiv
