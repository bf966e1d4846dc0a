/*
 * Lets a service account ask a test server for tokens, with a fresh RSA key for each test. The
 * server splits the assertion, keeps its claims for the test to look at and verifies the signature
 * with OpenSSL, so the signing code is checked by a separate implementation.
 */
#include "storage/googlecloud/ServiceAccount.h"

#include <gmock/gmock.h>
#include <openssl/evp.h>
#include <openssl/pem.h>

#include "core/crypto/Encoding.h"
#include "storage/cloud/TestCloudClock.h"
#include "storage/cloud/TestGoogleTokens.h"

namespace kiv {
namespace {

const std::string kAccount = "backup@project.iam.gserviceaccount.com";

// Undoes the URL-safe alphabet and restores the padding that such texts leave out: 38 characters
// get two "=", and 36 get none.
Json decoded(std::string text) {
  for (char& c : text) c = c == '-' ? '+' : c == '_' ? '/' : c;
  return json::parse(decodeBase64(text + std::string((4 - text.size() % 4) % 4, '='))).value();
}

class ServiceAccountTest : public testing::Test {
 protected:
  // A server for access tokens that checks the signature, too.
  class Google final : public TestGoogleTokens {
   public:
    bool acceptsAssertion(const std::string& grantType, const std::string& assertion) override {
      const size_t dot = assertion.find('.'), lastDot = assertion.rfind('.');
      // Without two different dots there are no three parts. If there is no dot at all, both
      // positions are npos and equal as well.
      if (grantType != "urn:ietf:params:oauth:grant-type:jwt-bearer" || dot == lastDot) return false;
      EXPECT_EQ(decoded(assertion.substr(0, dot)), Json({{"alg", "RS256"}, {"typ", "JWT"}}));
      claims = decoded(assertion.substr(dot + 1, lastDot - dot - 1));
      std::string text = assertion.substr(lastDot + 1);
      for (char& c : text) c = c == '-' ? '+' : c == '_' ? '/' : c;
      // A 2048-bit key signs with 256 bytes, which are 342 characters without padding, so two "="
      // are right here.
      const Bytes signature = decodeBase64(text + "==");
      EVP_MD_CTX* const context = EVP_MD_CTX_new();
      // The signed text is everything before the last dot, still encoded.
      const bool isValid =
          EVP_DigestVerifyInit(context, nullptr, EVP_sha256(), nullptr, key) == 1 &&
          EVP_DigestVerify(context, signature.data(), signature.size(),
                           reinterpret_cast<const uint8_t*>(assertion.data()), lastDot) == 1;  // NOLINT
      EVP_MD_CTX_free(context);
      return isValid;
    }
    // Borrowed: whoever sets the key also frees it.
    EVP_PKEY* key = nullptr;
    Json claims;
  };

  ServiceAccountTest() { google_.key = key_; }
  ~ServiceAccountTest() override { EVP_PKEY_free(key_); }

  std::string pem() const {
    BIO* const text = BIO_new(BIO_s_mem());
    PEM_write_bio_PrivateKey(text, key_, nullptr, nullptr, 0, nullptr, nullptr);
    char* data = nullptr;
    const auto length = BIO_get_mem_data(text, &data);
    // data points into the BIO's own memory, so it has to be copied before BIO_free.
    std::string pem(data, static_cast<size_t>(length));
    BIO_free(text);
    return pem;
  }
  Result<AccessToken> grant(const std::string& privateKey) {
    return ServiceAccount::fromJSON({{"client_email", kAccount}, {"private_key", privateKey}})
        .grant(services_)(nullptr);
  }

  EVP_PKEY* const key_ = EVP_RSA_gen(2048);
  TestCloudClock clock_;
  TestCloud cloud_;
  Google& google_ = cloud_.add<Google>();
  CloudServices services_{clock_, {}, cloud_.url()};
};

TEST_F(ServiceAccountTest, SignsItsRequests) {
  const auto token = grant(pem());
  ASSERT_TRUE(token) << token.error().description();
  EXPECT_EQ(token->text, "google-access-1");
  EXPECT_EQ(google_.claims.at("iss"), kAccount);
  EXPECT_EQ(google_.claims.at("aud"), "https://oauth2.googleapis.com/token");
  EXPECT_EQ(google_.claims.at("exp").get<int64_t>() - google_.claims.at("iat").get<int64_t>(), 3'500);
  EXPECT_NEAR(google_.claims.at("iat").get<double>(), secondsSince1970(now()), 30);
}

TEST_F(ServiceAccountTest, AsksOnceAndOnlyWithAKey) {
  EXPECT_EQ(grant("no key").error().description(), "failed to create RSA from private key");
  // An unreadable key must fail before anything is sent.
  EXPECT_TRUE(cloud_.requests().empty());
  // A 503 is usually worth repeating, but a grant must give up after a single request.
  cloud_.fail({.on = "token", .every = 1, .status = 503});
  EXPECT_EQ(grant(pem()).error().code(), 503);
  EXPECT_EQ(cloud_.requests().size(), 1);
  cloud_.failNoMore();
  EVP_PKEY* const other = EVP_RSA_gen(2048);
  // The server now verifies with a key that doesn't belong to the account, as if the account's key
  // had been replaced.
  google_.key = other;
  EXPECT_EQ(grant(pem()).error().description(), "Invalid JWT");
  EVP_PKEY_free(other);
}

}  // namespace
}  // namespace kiv
