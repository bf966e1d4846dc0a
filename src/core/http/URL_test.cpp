#include "core/http/URL.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace kiv {

TEST(URL, HasThePartsOfItsText) {
  const std::pair<const char*, const char*> kCases[] = {
      {"sftp://anna@example.com:2222/home/anna/my%20backups/", "sftp|anna|example.com|2222|/home/anna/my%20backups/|"},
      {"googledrive://anna%40example.com@www.googleapis.com/Kiv%3",
       "googledrive|anna@example.com|www.googleapis.com|0|/Kiv%3|"},
      {"https://AKIA:secret@s3.amazonaws.com/a/../b%2f?x=/#y", "https|AKIA|s3.amazonaws.com|0|/a/../b%2f|x=/"},
      {"http://[::1]:9000", "http||[::1]|9000||"},
      {"file:///", "file|||0|/|"},
      {"dropbox:///my backups/a", "dropbox|||0|/my backups/a|"},
      {"sftp://host:port", "|||0||"},
      {"no address", "|||0||"},
  };
  for (const auto& [text, parts] : kCases) {
    const URL url(text);
    EXPECT_EQ(fmt::format("{}|{}|{}|{}|{}|{}", url.scheme, url.user.value_or(""), url.host.value_or(""),
                          url.port.value_or(0), url.path, url.query.value_or("")),
              parts);
  }
}

TEST(URL, IsDecodedWhereItIsEscaped) {
  for (const auto& [text, decoded] :
       {std::pair<const char*, std::string>{"", ""}, {"a+%4z%41%2f%", "a+%4zA/%"}, {"%00x", std::string("\0x", 2)}})
    EXPECT_EQ(percentDecoded(text), decoded);
}

}  // namespace kiv
