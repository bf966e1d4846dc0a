/*
 * Tests the API from end to end: a client signs requests and sends them over HTTP to a
 * RequestManager, whose handlers ask a test server. The tests follow a backup and its restore,
 * look at folders and network volumes, change the password, and send malformed values to nearly
 * every route. The helpers call and answer turn a route and its parameters into a request and read
 * the reply; answer also fails the test when the request does.
 */
#include "kivagent/api/RequestHandlers.h"

#include <gmock/gmock.h>

#include <random>
#include <ranges>

#include "kivagent/api/RequestManager.h"
#include "kivagent/api/TestAPI.h"
#include "kivagent/server/TestServer.h"

namespace kiv {
namespace {

// No request leaves for a real provider.
const int kNoProviders = ::setenv("KIV_CLOUD_URL", "http://127.0.0.1:1", 1);

using testing::HasSubstr;
using namespace std::string_literals;

// The members are destroyed from the last to the first, so the manager waits for its running
// requests while the handlers, the sync and the pushes they use still exist.
struct RequestHandlersTest : TestServer {
  RequestHandlersTest() {
    // Port 0 lets the system choose a free one, so the client can learn it only after the start.
    manager.start(0);
    client.port = manager.port();
    client.key = server_->settings.apiAuthenticator().value();
  }

  // Reads the reply as the table of routes describes it. A route that should answer nothing gives
  // null, and if it does send text, that text is returned so that a test can notice.
  Result<Json> call(Route route, const Json& parameters = Json::object()) {
    const auto [method, uri, body] = APICall{route, parameters}.request();
    const std::string reply = TRY(client.call(method, uri, body));
    if (routeInfo(route).reply == RouteInfo::Reply::nothing) return reply.empty() ? Json() : Json(reply);
    return json::parse(reply);
  }

  // A failure is reported but doesn't end the test: the caller goes on with null.
  Json answer(Route route, const Json& parameters = Json::object()) {
    const auto reply = call(route, parameters);
    EXPECT_TRUE(reply) << reply.error().description();
    return reply.value_or(Json());
  }

  WebSocketManager pushes;
  ProSync sync{*server_, [] {}};
  RequestHandlers handlers{*server_, sync, pushes};
  RequestManager manager{handlers};
  TestClient client;
};

// Follows one file from the source folder into a backup and back to another folder, using only
// requests of the API.
TEST_F(RequestHandlersTest, a_client_backs_up_and_restores) {
  write("source/a.txt", "hello");
  const Json location = answer(Route::addFolderStorageLocation, {{"path", at("location")}, {"name", "Here"}});
  Json document = newPlan("secret");
  document["storageLocationId"] = location["id"];
  const Json plan = answer(Route::saveBackupPlan, document);
  EXPECT_EQ(plan["planUUID"], document["planUUID"]);
  // The password was sent with the plan but must not come back in the answer.
  EXPECT_FALSE(plan.contains("encryptionPassword"));
  // With all three flags false, runMode reads each of them and chooses an ordinary backup.
  answer(
      Route::startBackupPlan,
      {{"backupPlanId", plan["id"]}, {"validate", false}, {"applyRetentionRulesOnly", false}, {"cleanupOnly", false}});
  const auto backup = waitForEnd([](const Activity& activity) { return activity.type == "backup"; });
  EXPECT_FALSE(backup.aborted) << backup.abortReason.value_or("");
  // Asks the client directly, because a log is plain text and call() would try to parse it as
  // JSON.
  const auto log = client.call("GET", "/api/v1/activities/log/" + backup.uuid);
  EXPECT_THAT(log.value(), HasSubstr("\n"));

  // The plan's folders are keyed by their UUIDs, so the first key is the UUID that the records are
  // asked for with.
  const std::string folderUUID = document["backupFolderPlansByUUID"].items().begin().key();
  const Json request{{"storageLocationId", location["id"]}, {"planUUID", plan["planUUID"]},
                     {"backupFolderUUID", folderUUID},      {"limit", 10},
                     {"encryptionPassword", "secret"},      {"includeErrors", false}};
  // One request serves both routes, which must name the same path for the only record.
  const Json records = answer(Route::backupRecords, request)["backupRecords"];
  ASSERT_EQ(records.size(), 1);
  EXPECT_EQ(answer(Route::backupRecord, request)["relativePath"], records[0]["relativePath"]);

  const Json restore =
      answer(Route::restore, {{"storageLocationId", location["id"]},
                              {"planUUID", plan["planUUID"]},
                              {"backupRecordRelativePath", records[0]["relativePath"]},
                              {"selectedRelativePaths", {"/"}},
                              {"encryptionPassword", "secret"},
                              {"destinationParams", {{"path", at("back")}, {"restoreOption", "folder"}}}});
  // The answer names the activity of the restore. The file can be looked at only when that has
  // ended.
  EXPECT_FALSE(waitForEnd(restore["uuid"].get<std::string>()).aborted);
  EXPECT_EQ(read(at("back/a.txt")), "hello");
}

TEST_F(RequestHandlersTest, shows_folders) {
  write("source/folder/file", "x");
  const Json nodes = answer(Route::folderNodes, {{"path", at("source")}});
  ASSERT_EQ(nodes.size(), 1);
  EXPECT_EQ(nodes[0]["name"], "folder");
  EXPECT_EQ(nodes[0]["isDirectory"], true);
  EXPECT_EQ(nodes[0]["hasChildren"], true);
  // The node names its place in each of the ways that a client can ask for it.
  for (const char* key : {"diskIdentifier", "mountPoint"})
    EXPECT_EQ(answer(Route::folderNodes, {{key, nodes[0][key]}, {"relativePath", nodes[0]["relativePath"]}})[0]["name"],
              "file");
  // The file holds the single letter x, hence the size of 1.
  EXPECT_EQ(answer(Route::itemsInDirectory, {{"directory", at("source/folder")}})["file"]["fileSize"], 1);
  EXPECT_EQ(call(Route::folderNode, {{"path", at("nothing")}}).error().code(), -2);
  EXPECT_FALSE(answer(Route::rootFolderNodes).empty());
  EXPECT_EQ(answer(Route::volumeForPath, {{"path", at("source")}})["mountPoint"], "/");
  // A path that doesn't exist, a relative one and an empty one all count as not found.
  for (const std::string& path : {at("nothing"), std::string("source"), std::string()})
    EXPECT_EQ(call(Route::volumeForPath, {{"path", path}}).error().code(), -2) << path;
}

// A share can't be removed while a storage location lies on it, and can be once that location is
// deleted.
TEST_F(RequestHandlersTest, keeps_a_network_volume_that_is_in_use) {
  const Json share{{"protocol", "smb"}, {"uncPath", "//server/share"}, {"username", "me"}, {"password", "secret"}};
  answer(Route::saveNetworkVolume, share);
  EXPECT_EQ(answer(Route::networkVolumes)[0]["hasPassword"], true);
  EXPECT_EQ(answer(Route::rootFolderNodes).back()["path"], "//server/share");

  // Goes straight to the store, not through a route. The part of the path before the last colon is
  // the share's uncPath, which ties the two together.
  const StorageLocation location{
      .active = true, .uuid = stringWithRandomUUID(), .providerType = "folder", .path = "//server/share:/Backups"};
  const auto saved = server_->locations.saveStorageLocation(location);
  ASSERT_TRUE(saved) << saved.error().description();
  EXPECT_FALSE(call(Route::removeNetworkVolume, share));
  answer(Route::deleteStorageLocation, {{"storageLocationId", saved->dbId.value()}});
  answer(Route::removeNetworkVolume, share);
  EXPECT_TRUE(answer(Route::networkVolumes).empty());
}

// The change itself succeeds for the client with the old key, since its answer is still signed
// with that key. The next request with it fails.
TEST_F(RequestHandlersTest, a_new_password_locks_out_the_old_key) {
  EXPECT_TRUE(call(Route::setAppPassword, {{"newPassword", "other"}}));
  EXPECT_EQ(call(Route::login).error().code(), -46);
  client.key = std::make_shared<APIAuthenticator>(APIAuthenticator::withAppPassword("other").value());
  EXPECT_TRUE(call(Route::login));
}

// Whatever a client sends, it gets an answer, and the agent lives on.
TEST_F(RequestHandlersTest, malformed_requests_of_every_route_get_an_error) {
  // A real plan, so that its ids and UUID can be mixed into the values and some requests get past
  // the first lookup.
  const Json plan = answer(Route::saveBackupPlan, newPlan());
  // Seeded by default, so the random choices start from the same sequence in every run.
  std::mt19937 random;
  const auto oneOf = [&](const std::vector<Json>& values) { return values[random() % values.size()]; };
  // The suffix s keeps the zero byte inside the text; a plain literal would end there.
  const std::vector<Json> texts = {"", "x", "..", "a\0b"s, at("source"), plan["planUUID"], std::string(5000, 'x')};
  // Known ids stand beside the limits of 64 bits and a number far too large for an integer.
  const std::vector<Json> numbers = {plan["id"], plan["storageLocationId"], 0, -1, INT64_MAX, INT64_MIN, 1e300};
  const std::vector<Json> others = {nullptr, true, Json::array({1}), {{"a", {{"b", 1}}}}, -0.5};
  const auto valueFor = [&](const RouteKey& key) -> Json {
    // Keeps requests that take a host name on this machine.
    if (key.name == "hostname") return "127.0.0.1";
    // About one value in five ignores the type the key asks for.
    if (random() % 5 == 0) return oneOf(others);
    if (key.type == RouteKey::Type::text) return oneOf(texts);
    if (key.type == RouteKey::Type::truth) return oneOf({true, false});
    if (key.type == RouteKey::Type::object) return oneOf({Json::object(), others[3]});
    return oneOf(numbers);
  };

  for (const RouteInfo& info : allRoutes() | std::views::reverse) {  // backwards, so that deletions come late
    APICall call{info.route};
    // Fills in each key so that a URI can be built; the values don't matter for the refusals
    // tested first.
    for (const RouteKey& key : info.keys) call.parameters[std::string(key.name)] = "1";
    const std::string uri = call.request().uri;
    SCOPED_TRACE(uri);
    auto stranger = client;
    // Without the right key, each route refuses before it looks at the parameters.
    stranger.key = TestHost::keyOf(9);
    EXPECT_EQ(stranger.call(info.method, uri).error().code(), -46);
    if (info.method != "GET") {
      // None of these is a JSON object: nothing, an array, a broken object, a string and a byte
      // that isn't UTF-8.
      for (const char* body : {"", "[]", "{\"a\":", "\"text\"", "\xff"})
        EXPECT_FALSE(client.call(info.method, uri, body));
    }

    // These would work, and end the test.
    if (info.route == Route::uninstall || info.route == Route::setAppPassword) continue;
    for (int round = 0; round < 10; ++round) {
      for (const RouteKey& key : info.keys) call.parameters[std::string(key.name)] = valueFor(key);
      // These get odd values even where the route doesn't list them, since plans and restores
      // carry nested data that the table may not describe.
      for (const char* key :
           {"id", "scheduleJSON", "backupFolderPlansByUUID", "destinationParams", "selectedRelativePaths"})
        if (random() % 2) call.parameters[key] = oneOf(random() % 2 ? others : numbers);
      const auto [method, target, body] = call.request();
      const auto answer = client.call(method, target, body);
      const std::string error = answer ? "" : answer.error().description();
      // Success and ordinary errors are both fine. Only this prefix counts, which RequestManager
      // gives to exceptions.
      EXPECT_FALSE(error.starts_with("internal error")) << error;
    }
  }
  // The agent still runs, and still knows the client's key.
  EXPECT_TRUE(this->call(Route::login));
}

}  // namespace
}  // namespace kiv
