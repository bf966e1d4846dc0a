#pragma once

#include "storage/cloud/TestCloud.h"

namespace kiv {

// Google's server for access tokens, for tests of its services. A revoked refresh token gets none.
class TestGoogleTokens : public TestCloudService {
 public:
  int granted = 0;          // the tokens are "google-access-1", "google-access-2" ...
  Json lifetime = 3'599;    // "expires_in"
  static Json settings() {  // for CloudServices
    const Json client{{"clientId", "id"}, {"clientSecret", "secret"}};
    return {{"googleCloudStorage", client}, {"googleDrive", client}, {"googleDriveWebJuly2024", client}};
  }

  bool hasHost(std::string_view host) const override { return host == "oauth2.googleapis.com"; }
  std::string uploads() const override { return "/token"; }

  TestHTTPResponse refusal(int status) const override {
    // A 401 would mean that the permission is gone, so faults that pass have another status.
    return jsonResponse({{"error", "internal_failure"}}, status == 401 ? 503 : status);
  }

  TestHTTPResponse reply(const TestHTTPRequest& request) override {
    auto fields = formFields(request.body);
    if (request.method != "POST" || request.path != "/token" ||
        headerOf(request, "Content-Type") != "application/x-www-form-urlencoded")
      return jsonResponse({{"error", "invalid_request"}}, 400);
    if (fields["grant_type"] == "refresh_token") {
      if (fields["client_id"] != "id" || fields["client_secret"] != "secret")
        return jsonResponse({{"error", "unauthorized_client"}}, 401);
      if (fields["refresh_token"].empty() || revoked.contains(fields["refresh_token"]))
        return jsonResponse({{"error", "invalid_grant"}}, 400);
    } else if (!acceptsAssertion(fields["grant_type"], fields["assertion"])) {
      return jsonResponse({{"error", "invalid_grant"}, {"error_description", "Invalid JWT"}}, 400);
    }
    return jsonResponse({{"access_token", fmt::format("google-access-{}", ++granted)},
                         {"expires_in", lifetime},
                         {"token_type", "Bearer"}});
  }

  virtual bool acceptsAssertion(const std::string& /*grantType*/, const std::string& /*assertion*/) { return false; }
};

}  // namespace kiv
