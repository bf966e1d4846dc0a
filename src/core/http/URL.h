#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace kiv {

// Replaces "%2F" and the like by the bytes that they stand for.
std::string percentDecoded(std::string_view text);

// The parts of "scheme://user@host:port/path?query#fragment". A text that is no URL has none of them.
struct URL {
  explicit URL(std::string_view text);

  std::string scheme;
  std::optional<std::string> user, host;  // an address of IPv6 is in brackets
  std::optional<int64_t> port;
  std::string path;  // path and query stay escaped: signatures cover them as they stand
  std::optional<std::string> query;

  std::string authority() const;     // "example.com:8080", as requests name it to the server
  std::string target() const;        // path and query, as requests name them
  std::string withoutQuery() const;  // for logs: also without the user
};

}  // namespace kiv
