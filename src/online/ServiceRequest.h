#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "core/http/HTTPTransactionImpl.h"

namespace kiv {

// One request to one of the maker's services, which all answer 200 or an error of the same form. Follows no redirect,
// because what the request carries is for its address alone.
struct ServiceRequest {
  std::string_view errorDomain;
  std::string method;
  std::string url;
  HTTPHeaders headers;
  Bytes body;
  double timeoutSeconds = 90;

  // The reply's body. An error that the service answered has `errorDomain` as its domain and the HTTP status as its
  // code. The delegate may end the request at any time, with its own error.
  Result<Bytes> perform(OpDelegate* opDelegate = nullptr) const;
  // Tries up to six times, as long as `mayPass` is true for the error and it is no time-out. The delegate is asked
  // twice a second in the pauses, too.
  Result<Bytes> performPersistently(bool (*mayPass)(const Error&), std::chrono::duration<double> pause,
                                    OpDelegate* opDelegate) const;
};

}  // namespace kiv
