/*
 * Checks the authentication headers of a request in two steps: the date and the presence of a
 * signature need no key, so they can be checked first, and the HMAC comes after that.
 */
#include "kivagent/api/SignedHeaders.h"

#include <algorithm>
#include <charconv>

#include "core/base/Date.h"

namespace kiv {

bool areFreshHeaders(const boost::beast::http::fields& headers, int64_t oldest) {
  constexpr int64_t kLimit = 300;
  const std::string_view date = headers[apiheader::kDateSeconds];
  int64_t seconds = 0;
  // The number must fill the whole header: a missing date, "12x" or a trailing space is refused.
  const auto [end, error] = std::from_chars(date.data(), date.data() + date.size(), seconds);
  if (error != std::errc() || end != date.data() + date.size()) return false;
  const int64_t now = wholeSecondsSince1970(kiv::now());
  // With now at 1000 and oldest at 800, the dates 800 to 1300 pass; with oldest at 500, the five
  // minutes decide and 700 is the first. A repeated signature header is refused like a missing
  // one.
  return seconds >= std::max(oldest, now - kLimit) && seconds <= now + kLimit && headers.count(apiheader::kHMAC) == 1;
}

bool areSignedHeaders(const boost::beast::http::fields& headers, const APIAuthenticator& authenticator,
                      ByteView encryptedBody) {
  return authenticator.isValidHMAC(headers[apiheader::kHMAC], headers[apiheader::kDateSeconds], encryptedBody);
}

}  // namespace kiv
