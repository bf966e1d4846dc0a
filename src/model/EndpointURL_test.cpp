#include "model/EndpointURL.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace kiv {

TEST(EndpointURL, HasTheDecodedPartsOfItsText) {
  const std::pair<const char*, const char*> kCases[] = {
      {"sftp://anna@example.com:2222/home/anna/my%20backups/", "sftp|anna|example.com|2222|/home/anna/my backups"},
      {"googledrive://anna%40example.com@www.googleapis.com/Kiv%3",
       "googledrive|anna@example.com|www.googleapis.com|0|/Kiv%3"},
      {"https://AKIA:secret@s3.amazonaws.com/bucket?x=/", "https|AKIA|s3.amazonaws.com|0|/bucket"},
      {"http://[::1]:9000", "http||[::1]|9000|"},
      {"file:///", "file|||0|/"},
      {"sftp://host:port", "sftp||host|0|"},
      {"no address", "|||0|"},
  };
  for (const auto& [text, parts] : kCases) {
    const auto url = EndpointURL::parse(text);
    EXPECT_EQ(fmt::format("{}|{}|{}|{}|{}", url.scheme, url.username.value_or(""), url.hostname.value_or(""),
                          url.port.value_or(0), url.path),
              parts);
  }
}

}  // namespace kiv
