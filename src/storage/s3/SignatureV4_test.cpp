#include "storage/s3/SignatureV4.h"

#include <gtest/gtest.h>

#include "core/base/DateFormats.h"

namespace kiv {
namespace {

std::string signature(const SignatureV4& signer, std::string_view date, CloudRequest request) {
  signer.sign(request, *dateFromText(date, "yyyy-MM-dd HH:mm:ss"));
  const std::string& authorization = request.headers["Authorization"];
  return authorization.substr(authorization.rfind('=') + 1);
}

TEST(SignatureV4, EqualsPublishedExamples) {
  const SignatureV4 signer{"AKIAIOSFODNN7EXAMPLE", "wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY", "us-east-1"};
  const std::string bucket = "https://examplebucket.s3.amazonaws.com/";
  EXPECT_EQ(signature(signer, "2013-05-24 00:00:00", {.method = "GET", .url = bucket + "?lifecycle="}),
            "fea454ca298b7da1c68078a5d1bdbfbbe0d65c699e0f91ac7a200a0136783543");
  EXPECT_EQ(signature(signer, "2013-05-24 00:00:00", {.method = "GET", .url = bucket + "?max-keys=2&prefix=J"}),
            "34b48302e7b5fa45bde8084f4b7868a86f0a534bc59db6670ed5711ef69dc6f7");
}

// Made with python3-boto3.
TEST(SignatureV4, EqualsThatOfAnotherClient) {
  const SignatureV4 signer{"AKID", "secret/+=", "eu-west-1"};
  struct Case {
    std::string method, url, body, signature;
  };
  for (const Case& expected : {
           Case{"GET", "https://s3.eu-west-1.amazonaws.com/bucket/plain", "",
                "d7c52acc47111ea93ff81028ebdd7cded7966703ec8e330692db36c7b6a64dbc"},
           {"GET", "http://127.0.0.1:9000/bucket/a%20b%2Bc/%2541", "",
            "49ad35c8959bb6f6957f40e5e91fb6659d1dbe40e495174439fb4dc376a7068a"},
           {"PUT", "https://h/b/Zo%C3%AB/%E6%97%A5%E6%9C%AC", "body",
            "9fd7bd924d5f55bda9a80b241f1f15af0d8fda8fddf62f31823aaa79eb802e67"},
           {"GET", "https://h/b//double//", "", "5ae4459e2b98a8fd2f5f9e8f1b3b79cffb43836a0dc1ad9183ec43aaa4d9ed9f"},
           {"GET", "https://h/b/./../x", "", "f6431ec608a91609b94550be4810446dd1a7399de8a9af6a0479cf234cbcd2f5"},
           {"GET", "https://h/b/it%27s%28a%29%2A%21~-_.%3B%2C%3A%40%26%3D%24", "",
            "5d008c0a50bebd175f5fe79920546d60addb9638500bed017832d82417669e45"},
           {"GET", "https://h/b?delimiter=%2F&list-type=2&max-keys=1000&prefix=a%20b%2F%C3%A9%2B%25", "",
            "b9219b6e3d61deb81d6f9c68c166e3169c163d5789261bece71e4e8b51a4cf86"},
           {"GET", "https://h/b?key-marker=a%3Db%26c&version-id-marker=x~1%2F2&versions=", "",
            "6fb4405842861ec674ed7dd2eba6d99a3cda2d23abeffce21a8db2cc4c42db60"},
           {"DELETE", "https://h/b/o?versionId=null", "",
            "5dc308398f8b0d3ee403f7636b7c98d8a9ed85261e9a712ad484529851bc1f3b"},
           {"POST", "https://h:8443/b/o?restore=", "<x/>",
            "db27b5ee74e6cd6997d1d00002466b5712de8954d26be812088071d2b591e4ec"},
       })
    EXPECT_EQ(signature(signer, "2026-02-03 04:05:06",
                        {.method = expected.method, .url = expected.url, .body = bytesOf(expected.body)}),
              expected.signature)
        << expected.url;
}

}  // namespace
}  // namespace kiv
