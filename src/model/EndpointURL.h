#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace kiv {

// Puts bytes in the place of "%2F" and the like.
std::string percentDecoded(std::string_view text);

// Where version 5 stored backups, in one line: "sftp://anna@example.com:22/backups". Its parts are decoded; an empty
// one is absent.
struct EndpointURL {
  std::string scheme;  // empty when the text is no URL
  std::optional<std::string> username, hostname;
  std::optional<int64_t> port;
  std::string path;  // without a slash at its end

  static EndpointURL parse(std::string_view text);
};

}  // namespace kiv
