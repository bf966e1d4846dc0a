#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "core/base/Text.h"
#include "core/crypto/MD5Hash.h"
#include "core/crypto/Random.h"
#include "storage/s3/S3ItemFS.h"

namespace kiv {

// A new bucket at the real server that tests/s3server started beside the tests.
class TestS3Bucket final {
 public:
  enum class Kind { plain, versioned, locked, namedInHost };

  explicit TestS3Bucket(Kind kind = Kind::plain) : name("test-" + lowercase(stringWithRandomUUID())) {
    const auto server = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "s3server";
    std::ifstream(server / "url") >> url_;
    if (url_.empty()) return;
    location.providerType = "s3compatible";
    location.hostname = "127.0.0.1";
    location.port = std::stoi(url_.substr(url_.rfind(':') + 1));
    location.username = "test";
    location.path = "/" + name;
    location.s3BucketVersioningIsOn = kind == Kind::versioned || kind == Kind::locked;
    if (kind == Kind::namedInHost) {
      std::ifstream(server / "hosturl") >> services_.cloudURL;
      location.hostname = "cos.myqcloud.com";
      EXPECT_TRUE(service().createBucket(name, nullptr));
      return;
    }
    send("PUT", "", "",
         kind == Kind::locked ? HTTPHeaders{{"x-amz-bucket-object-lock-enabled", "true"}} : HTTPHeaders());
    if (kind == Kind::versioned)
      send("PUT", "?versioning=",
           "<VersioningConfiguration xmlns=\"http://s3.amazonaws.com/doc/2006-03-01/\"><Status>Enabled</Status>"
           "</VersioningConfiguration>");
  }

  explicit operator bool() const { return !url_.empty(); }
  S3Service service(const std::string& secret = "testsecret") { return {location, secret, services_, {}}; }
  std::unique_ptr<ItemFS> open() { return std::make_unique<S3ItemFS>(service(), *location.s3BucketVersioningIsOn); }

  // Sends a request of a kind that the system itself never sends. `target` comes behind the bucket's path.
  std::string send(const std::string& method, const std::string& target, std::string_view body = "",
                   HTTPHeaders headers = {}) {
    headers["Content-MD5"] = MD5Hash::hashDataBase64Encode(bytesOf(body));
    static constexpr CloudRules kRules{
        .errorDomain = "Test", .errorOf = [](const CloudRequest&, const CloudReply& reply) -> std::optional<Error> {
          if (reply.isSuccess()) return {};
          return Error("Test", reply.status, std::string(textOf(reply.body)));
        }};
    const CloudClient client(kRules, services_, {}, SignatureV4{"test", "testsecret", "us-east-1"}.authorise());
    const auto reply = client.perform(
        {.method = method, .url = url_ + "/" + name + target, .headers = std::move(headers), .body = bytesOf(body)},
        nullptr, nullptr);
    EXPECT_TRUE(reply) << reply.error().description();
    return reply ? std::string(textOf(reply->body)) : "";
  }

  const std::string name;
  StorageLocation location;

 private:
  std::string url_;
  CloudClock clock_;
  CloudServices services_{clock_, {}};
};

}  // namespace kiv
