#include "core/http/URL.h"

#include <curl/curl.h>
#include <fmt/format.h>

#include <charconv>
#include <memory>

namespace kiv {
namespace {

struct URLDeleter {
  void operator()(CURLU* url) const { curl_url_cleanup(url); }
  void operator()(char* text) const { curl_free(text); }
};

}  // namespace

std::string percentDecoded(std::string_view text) {
  const std::string whole(text);
  int length = 0;
  const std::unique_ptr<char, URLDeleter> decoded(curl_easy_unescape(nullptr, whole.c_str(), 0, &length));
  return {decoded.get(), static_cast<size_t>(length)};
}

URL::URL(std::string_view text) {
  std::string whole(text);
  const size_t colon = text.find("://");
  // After three slashes, curl would take the path's first part for the host, except in URLs of files.
  const bool hasHost = colon != text.npos && !text.substr(colon).starts_with(":///");
  if (!hasHost && colon != text.npos) whole.replace(0, colon, "file");
  const std::unique_ptr<CURLU, URLDeleter> url(curl_url());
  constexpr unsigned kAsItStands = CURLU_NON_SUPPORT_SCHEME | CURLU_PATH_AS_IS | CURLU_ALLOW_SPACE;
  if (curl_url_set(url.get(), CURLUPART_URL, whole.c_str(), kAsItStands) != CURLUE_OK) return;

  const auto part = [&](CURLUPart name, unsigned flags = 0) -> std::optional<std::string> {
    char* found = nullptr;
    if (curl_url_get(url.get(), name, &found, flags) != CURLUE_OK) return std::nullopt;
    return std::unique_ptr<char, URLDeleter>(found).get();
  };
  scheme = text.substr(0, colon);
  user = part(CURLUPART_USER, CURLU_URLDECODE);
  if (hasHost) host = part(CURLUPART_HOST);
  int64_t number = 0;
  const std::string digits = part(CURLUPART_PORT).value_or("");
  std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (number > 0) port = number;
  path = part(CURLUPART_PATH).value_or("");
  if (path == "/" && !text.substr(0, text.find_first_of("?#")).ends_with('/')) path.clear();  // curl added this slash
  query = part(CURLUPART_QUERY);
}

std::string URL::authority() const {
  const bool isUsual = !port || *port == (scheme == "https" ? 443 : 80);
  return host.value_or("") + (isUsual ? "" : fmt::format(":{}", *port));
}

std::string URL::target() const {
  return query ? fmt::format("{}?{}", path, *query) : path;
}

std::string URL::withoutQuery() const {
  return fmt::format("{}://{}{}", scheme, authority(), path);
}

}  // namespace kiv
