/*
 * Checks the table and both directions of APICall. One test goes through the table and passes
 * sample values from request to fromRequest, so a new row is covered without a test of its own.
 * The others feed in requests written by hand, which pin down the format itself and the exact
 * error texts.
 */
#include "agentapi/Routes.h"

#include <gtest/gtest.h>

namespace kiv {
namespace {

Json sampleValue(RouteKey::Type type) {
  switch (type) {
    case RouteKey::Type::text:
      // Holds characters that separate the parts of a URL, a space, a plus sign and a non-ASCII
      // letter. The %41 shows whether text is escaped and decoded just once: decoded twice, it
      // would arrive as A.
      return "a+b /%41é?&=";
    case RouteKey::Type::integer:
      return -3;
    case RouteKey::Type::truth:
      return true;
    case RouteKey::Type::date:
      return 1'700'000'000;
    case RouteKey::Type::object:
      return {{"a", 1}};
  }
  return {};
}

Result<APICall> received(std::string_view method, std::string_view target, std::string_view body = "{}") {
  // A GET goes without a body here. The other methods need the default {}, since an empty body is
  // refused.
  return APICall::fromRequest(method, target, bytesOf(method == "GET" ? "" : body));
}

TEST(RoutesTest, EveryCallArrivesAsItWasSent) {
  for (size_t index = 0; const RouteInfo& info : allRoutes()) {
    SCOPED_TRACE(info.path);
    // routeInfo depends on this order, and request below picks its row through it.
    EXPECT_EQ(static_cast<size_t>(info.route), index++);

    APICall sent{.route = info.route};
    for (const RouteKey& key : info.keys) sent.parameters[std::string(key.name)] = sampleValue(key.type);
    const auto request = sent.request();
    const auto call = APICall::fromRequest(request.method, request.uri, bytesOf(request.body));
    ASSERT_TRUE(call) << call.error().description();
    EXPECT_EQ(call->route, sent.route);
    EXPECT_EQ(call->parameters, sent.parameters);

    for (const RouteKey& key : info.keys) {
      // Names found in the path are passed over: without a placeholder's value, request still
      // writes a component, so the refusal wouldn't be the "missing" one.
      if (key.isOptional || info.path.find(key.name) != std::string_view::npos) continue;
      APICall incomplete = sent;
      incomplete.parameters.erase(std::string(key.name));
      const auto refused = incomplete.request();
      const auto result = APICall::fromRequest(refused.method, refused.uri, bytesOf(refused.body));
      ASSERT_FALSE(result);
      EXPECT_EQ(result.error().description(), "missing " + std::string(key.name));
    }
  }
}

TEST(RoutesTest, ReadsWhatOtherClientsSend) {
  EXPECT_EQ(received("DELETE", "/api/v1/backupRecords/4/SET/FOLDER/1700000000")->parameters,
            Json({{"storageLocationId", 4},
                  {"backupSetUUID", "SET"},
                  {"backupFolderUUID", "FOLDER"},
                  {"creationDate", 1'700'000'000}}));
  EXPECT_EQ(received("GET", "/api/v1/activities/all?limit=-1")->parameters, Json({{"limit", -1}}));
  EXPECT_EQ(received("GET", "/api/v1/activities/all")->parameters, Json::object());
  EXPECT_EQ(received("GET", "/api/v1/accounts/emailVerificationRequired?emailAddress=a+b%2bc%40d.e")->parameters,
            Json({{"emailAddress", "a+b+c@d.e"}}));
  EXPECT_EQ(
      received("POST", "/api/v1/storageLocations/updateName", R"({"storageLocationDbId":7,"name":"n"})")->parameters,
      Json({{"storageLocationId", 7}, {"name", "n"}}));
  // Keys that the table doesn't list are passed on: here the whole body is a plan.
  EXPECT_EQ(received("PUT", "/api/v1/backups", R"({"name":"n","encryptionPassword":null})")->parameters,
            Json({{"name", "n"}}));
}

TEST(RoutesTest, RefusesWhatIsMalformed) {
  // In the cases below, /3/ ends before the second placeholder, /3// has an empty component there,
  // and secret=1 must not show in the message. An id of "3" in a body is refused, although 3 in a
  // path is turned into a number.
  const struct {
    std::string_view method, target, body, description;
  } cases[] = {
      {"GET", "/api/v1/login", "", "unknown request: GET /api/v1/login"},
      {"POST", "/api/v1/login/more?secret=1", "{}", "unknown request: POST /api/v1/login/more"},
      {"DELETE", "/api/v1/other_backups/3/", "{}", "unknown request: DELETE /api/v1/other_backups/3/"},
      {"DELETE", "/api/v1/other_backups/3//", "{}", "unknown request: DELETE /api/v1/other_backups/3//"},
      {"POST", "/api/v1/login", "", "the request's body is not a JSON object"},
      {"POST", "/api/v1/login", "[]", "the request's body is not a JSON object"},
      {"DELETE", "/api/v1/backups/3x", "{}", "invalid backupPlanId"},
      {"GET", "/api/v1/activities/all?limit=", "", "invalid limit"},
      {"POST", "/api/v1/backups/stop", R"({"backupPlanId":"3"})", "invalid backupPlanId"},
  };
  for (const auto& [method, target, body, description] : cases) {
    const auto result = received(method, target, body);
    ASSERT_FALSE(result) << target;
    EXPECT_EQ(result.error().description(), description);
    EXPECT_TRUE(result.error().isErrorWithDomain(APICall::errorDomain, -1));
  }
}

}  // namespace
}  // namespace kiv
