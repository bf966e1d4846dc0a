/*
 * Checks how googleGrant turns a token reply into an access token, and a refusal into an error,
 * against a local server in Google's place. The tests change the fake service, the settings or the
 * faults, call grant(), and then look at the token or error, the requests received and the time on
 * the test clock.
 */
#include "storage/cloud/GoogleTokens.h"

#include <gmock/gmock.h>

#include "storage/cloud/TestCloudClock.h"
#include "storage/cloud/TestGoogleTokens.h"

namespace kiv {
namespace {

class GoogleTokensTest : public testing::Test {
 protected:
  Result<AccessToken> grant(const std::string& refreshToken = "refresh") {
    return googleGrant(services_, {},
                       {.refreshToken = refreshToken,
                        .client = "googleDrive",
                        .errorDomain = "GoogleDriveErrorDomain",
                        .name = "Google Drive",
                        .revoked = "Please renew it."})(&patient_);
  }

  struct : OpDelegate {
    Result<> opShouldContinue() override { return {}; }
  } patient_;

  TestCloudClock clock_;
  TestCloud cloud_;
  TestGoogleTokens& google_ = cloud_.add<TestGoogleTokens>();
  // Built from the clock and the server's URL, so both must be declared above it.
  CloudServices services_{clock_, {}, cloud_.url(), ServiceSettings(TestGoogleTokens::settings())};
};

TEST_F(GoogleTokensTest, KnowsHowLongATokenHolds) {
  // A number may come as text. Zero, negative, unreadable and null lifetimes all count as 3600
  // seconds.
  for (const auto& [lifetime, seconds] :
       {std::pair(Json(600), 600), {"3599", 3'599}, {0, 3'600}, {-5, 3'600}, {"soon", 3'600}, {nullptr, 3'600}}) {
    google_.lifetime = lifetime;
    const auto token = grant();
    ASSERT_TRUE(token) << token.error().description();
    EXPECT_EQ(token->text, fmt::format("google-access-{}", google_.granted));
    EXPECT_NEAR(std::chrono::duration<double>(*token->expirationDate - now()).count(), seconds, 30) << lifetime;
  }
}

TEST_F(GoogleTokensTest, KnowsWhatARefusalMeans) {
  const auto expectError = [](const Result<AccessToken>& token, int64_t code, const std::string& text) {
    ASSERT_FALSE(token);
    EXPECT_EQ(token.error().domain(), "GoogleDriveErrorDomain");
    EXPECT_EQ(token.error().code(), code);
    EXPECT_EQ(token.error().description(), text);
  };
  google_.revoked = {"refresh"};
  expectError(grant(), -26, "Please renew it.");
  // "refresh" stays revoked, so the next call needs another token to get as far as the client
  // check.
  services_.settings = ServiceSettings(Json{{"googleDrive", {{"clientId", "another"}}}});
  expectError(grant("other"), 401, "Google Drive 401 error when requesting access token: unauthorized_client");
  // Neither refusal may lead to a wait before another try.
  EXPECT_EQ(clock_.now().count(), 0);

  cloud_.fail({.on = "token", .every = 1, .status = 500});
  const size_t before = cloud_.requests().size();
  expectError(grant("other"), 500, "Google Drive refresh_token HTTP error 500");
  // One request and six repeats, after waits of 1, 2, 4, 8, 16 and 16 seconds: at least 47 on the
  // test clock.
  EXPECT_EQ(cloud_.requests().size() - before, 7);
  EXPECT_GE(clock_.now().count(), 1 + 2 + 4 + 8 + 16 + 16);
}

TEST_F(GoogleTokensTest, AsksNobodyWithoutAClient) {
  services_.settings = {};
  EXPECT_EQ(grant().error().domain(), ServiceSettings::errorDomain);
  EXPECT_TRUE(cloud_.requests().empty());
}

}  // namespace
}  // namespace kiv
