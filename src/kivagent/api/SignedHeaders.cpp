#include "kivagent/api/SignedHeaders.h"

#include <charconv>

#include "core/base/Date.h"

namespace kiv {

bool areSignedHeaders(const boost::beast::http::fields& headers, const APIAuthenticator& authenticator,
                      ByteView encryptedBody) {
  constexpr int64_t kLimit = 300;
  const std::string_view date = headers[apiheader::kDateSeconds], hmac = headers[apiheader::kHMAC];
  int64_t seconds = 0;
  const auto [end, error] = std::from_chars(date.data(), date.data() + date.size(), seconds);
  if (error != std::errc() || end != date.data() + date.size()) return false;
  const int64_t now = wholeSecondsSince1970(kiv::now());
  return seconds >= now - kLimit && seconds <= now + kLimit && authenticator.isValidHMAC(hmac, date, encryptedBody);
}

}  // namespace kiv
