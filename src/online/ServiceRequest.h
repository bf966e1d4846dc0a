#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "core/http/HTTPTransactionImpl.h"

namespace kiv {

// One request to one of the maker's services. They all answer 200 or an error of the same form. What a request carries
// is for its address alone, so it follows no redirect.
struct ServiceRequest {
  static constexpr int64_t kVerificationRequired = -41;  // the account's e-mail address isn't verified yet

  std::string_view errorDomain;
  std::string method;
  std::string url;
  HTTPHeaders headers;
  Bytes body;
  double timeoutSeconds = 90;

  // The reply's body. An error that the service answered has the domain above and the HTTP status as its code. The
  // delegate may end the request at any time, with its own error.
  Result<Bytes> perform(OpDelegate* opDelegate = nullptr) const;
  // Up to six times, while the error is one that may pass and no time-out. The delegate is asked twice a second in the
  // pauses, too.
  Result<Bytes> performPersistently(bool (*mayPass)(const Error&), std::chrono::duration<double> pause,
                                    OpDelegate* opDelegate) const;
};

}  // namespace kiv
