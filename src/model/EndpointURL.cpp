#include "model/EndpointURL.h"

#include <charconv>

#include "core/base/Text.h"

namespace kiv {

std::string percentDecoded(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); ++i) {
    uint8_t byte = 0;
    if (text[i] == '%' && i + 2 < text.size() &&
        std::from_chars(&text[i + 1], &text[i + 1] + 2, byte, 16).ptr == &text[i + 1] + 2) {
      decoded += static_cast<char>(byte);
      i += 2;
    } else {
      decoded += text[i];
    }
  }
  return decoded;
}

EndpointURL EndpointURL::parse(std::string_view text) {
  EndpointURL url;
  const size_t scheme = text.find("://");
  if (scheme == text.npos) return url;
  url.scheme = text.substr(0, scheme);
  text.remove_prefix(scheme + 3);
  text = text.substr(0, text.find_first_of("?#"));

  const size_t slash = std::min(text.find('/'), text.size());
  url.path = stringByDeletingTrailingSlash(percentDecoded(text.substr(slash)));
  text = text.substr(0, slash);
  if (const size_t at = text.rfind('@'); at != text.npos) {
    const std::string_view login = text.substr(0, at);
    if (const std::string name = percentDecoded(login.substr(0, login.find(':'))); !name.empty()) url.username = name;
    text.remove_prefix(at + 1);
  }
  // An address of IPv6 has colons of its own, in brackets.
  const size_t colon = text.find(':', text.starts_with('[') ? std::min(text.find(']'), text.size()) : 0);
  int64_t port = 0;
  if (colon != text.npos) std::from_chars(text.data() + colon + 1, text.data() + text.size(), port);
  if (port > 0) url.port = port;
  if (const std::string name = percentDecoded(text.substr(0, colon)); !name.empty()) url.hostname = name;
  return url;
}

}  // namespace kiv
