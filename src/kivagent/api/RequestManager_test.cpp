/*
 * Tests RequestManager over real connections, with a host whose handler and key each test can set.
 * They cover what the handler receives and what the client gets back, which requests are refused
 * and with which code, how many connections and how much data strangers may hold, and how the
 * manager stops or waits for its port. Some tests use bare sockets where the client would be too
 * well behaved.
 */
#include "kivagent/api/RequestManager.h"

#include <gmock/gmock.h>

#include "kivagent/api/TestAPI.h"

namespace kiv {
namespace {

using namespace std::chrono_literals;

// The manager is declared after the host, so it is destroyed first and waits for requests that
// still use the host.
struct RequestManagerTest : testing::Test {
  RequestManagerTest() {
    manager.start(0);
    client.port = manager.port();
  }

  TestHost host;
  RequestManager manager{host};
  TestClient client;
};

// One route for each kind of reply: raw bytes, nothing and JSON. The byte 0xff isn't UTF-8 and
// must arrive unchanged, and the 7 of the query must reach the handler as a number.
TEST_F(RequestManagerTest, hands_over_what_was_asked_and_signs_the_answer) {
  host.handler = [](const APICall& call) -> Result<Json> {
    if (call.route == Route::activityLog) return Json("\xff" + json::text(call.parameters, "activityUUID").value());
    if (call.route == Route::setLogLevel) return Json();
    return Json{{"limit", call.parameters["limit"]}};
  };
  EXPECT_EQ(client.call("GET", "/api/v1/activities/all?limit=7"), R"({"limit":7})");
  EXPECT_EQ(client.call("GET", "/api/v1/activities/log/abc"), "\xff"
                                                              "abc");
  EXPECT_EQ(client.call("PUT", "/api/v1/logLevel", R"({"logLevel":5})"), "");
}

// Each case takes a good request and spoils one thing. A wrong shared secret gives -12, everything
// about the key, the date or the signature gives -46, and the handler is never reached.
TEST_F(RequestManagerTest, refuses_what_is_not_signed) {
  host.handler = [](const APICall&) -> Result<Json> {
    ADD_FAILURE() << "a refused request was carried out";
    return Json();
  };
  const auto good = client.request("POST", "/api/v1/login", "{}");
  // Knows the shared secret but signs with another key.
  const TestClient stranger{client.port, TestHost::keyOf(2)};
  const auto changed = [&](auto change) {
    auto request = good;
    change(request);
    return request;
  };
  // Signs again with a clock that is wrong by these seconds, so that only the date can be the
  // reason for the refusal. With -10 the request is older than this manager, and 310 lies too far
  // ahead.
  const auto dated = [&](int64_t clockError) {
    return changed([&](auto& request) { TestClient::sign(request, *client.key, request.body(), clockError); });
  };
  const struct {
    const char* what;
    TestClient::Request request;
    int64_t code;
  } cases[] = {
      {"no shared secret", changed([](auto& r) { r.erase(apiheader::kSharedSecret); }), -12},
      {"another shared secret", changed([](auto& r) { r.set(apiheader::kSharedSecret, std::string(64, '0')); }), -12},
      {"another key", stranger.request("POST", "/api/v1/login", "{}"), -46},
      {"no signature", changed([](auto& r) { r.erase(apiheader::kHMAC); }), -46},
      {"no date", changed([](auto& r) { r.erase(apiheader::kDateSeconds); }), -46},
      {"a date that is none", changed([](auto& r) { r.set(apiheader::kDateSeconds, "now"); }), -46},
      {"one signed before the agent had the port", dated(-10), -46},
      {"one from the future", dated(310), -46},
      {"another body", changed([](auto& r) { r.body().back() ^= 1; }), -46},
      {"no body", changed([](auto& r) { r.body().clear(); }), -46},
  };
  for (const auto& [what, request, code] : cases) {
    // Looks at the response itself, because errors are sent unsigned with status 500.
    const auto response = client.send(request);
    EXPECT_EQ(response.result_int(), 500) << what;
    EXPECT_EQ(TestClient::errorOf(response).domain(), "RequestManagerErrorDomain") << what;
    EXPECT_EQ(TestClient::errorOf(response).code(), code) << what;
  }
}

// The handler replaces the key while the request runs. The client can still read that answer, as
// it is signed with the old key, but its next request is refused.
TEST_F(RequestManagerTest, signs_with_the_key_that_verified_the_request) {
  host.handler = [&](const APICall&) {
    host.setKey(2);
    return Json();
  };
  EXPECT_EQ(client.call("POST", "/api/v1/settings/setAppPassword", R"({"newPassword":"x"})"), "");
  EXPECT_EQ(client.call("POST", "/api/v1/login").error().code(), -46);
}

// Domain and code of the host's error arrive as they were. Its text travels as JSON, where the
// invalid byte becomes the replacement character EF BF BD. An exception becomes an error as well,
// and doesn't end the program.
TEST_F(RequestManagerTest, hands_on_the_errors_of_the_agent_and_survives_exceptions) {
  host.handler = [](const APICall& call) -> Result<Json> {
    if (call.route == Route::login) throw std::runtime_error("oops");
    return fail("SomeErrorDomain", -2, "not found: \xff");
  };
  const auto error = client.call("GET", "/api/v1/stats").error();
  EXPECT_TRUE(error.isErrorWithDomain("SomeErrorDomain", -2));
  EXPECT_EQ(error.description(), "not found: \xEF\xBF\xBD");
  EXPECT_EQ(client.call("POST", "/api/v1/login").error().description(), "internal error: oops");
}

// A text of 2 MiB passes, while 33 MiB is more than the 32 MiB allowed.
TEST_F(RequestManagerTest, limits_bodies_before_it_looks_at_them) {
  const std::string text(2 << 20, 'x');
  EXPECT_TRUE(client.call("POST", "/api/v2/startSearch", R"({"searchText":")" + text + "\"}"));
  // Has neither the shared secret nor a signature, yet the error is about its length: that is
  // noticed before the headers are checked.
  TestClient::Request endless(boost::beast::http::verb::post, "/api/v1/login", 11);
  endless.body().resize(33 << 20);
  EXPECT_EQ(TestClient::errorOf(client.send(endless)).description(), "the request is too long");
}

TEST_F(RequestManagerTest, strangers_get_little) {
  boost::asio::io_context context;
  // Reads without waiting. An open connection on which nothing has come reports would_block;
  // another outcome means that the server has closed it or sent something.
  const auto isClosed = [](auto& socket) {
    boost::system::error_code error;
    char byte = 0;
    socket.non_blocking(true);
    socket.read_some(boost::asio::buffer(&byte, 1), error);
    return error != boost::asio::error::would_block;
  };
  std::vector<boost::asio::ip::tcp::socket> strangers;
  const auto closedCount = [&] { return std::ranges::count_if(strangers, isClosed); };

  for (int i = 0; i < 60; ++i) strangers.push_back(TestClient::connect(context, client.port));
  // Must succeed although silent connections have taken all the places.
  EXPECT_TRUE(client.call("POST", "/api/v1/login"));
  EXPECT_EQ(closedCount(), 11);  // ten are too many, and one gives way to the client
  // The first to connect is among those that had to go.
  EXPECT_TRUE(isClosed(strangers.front()));

  // Everybody knows all but the key, so strangers can send headers that pass.
  strangers.clear();
  auto request = TestClient{client.port, TestHost::keyOf(2)}.request("POST", "/api/v1/login", "{}");
  // Announces 30 MiB, which is below the limit for one body, but sends only the header. Five such
  // requests announce 150 MiB together, and closing three of them leaves 60.
  request.content_length(30 << 20);
  for (int i = 0; i < 5; ++i) {
    strangers.push_back(TestClient::connect(context, client.port));
    boost::beast::http::request_serializer<boost::beast::http::string_body> serializer(request);
    boost::beast::http::write_header(strangers.back(), serializer);
    // The client gets through after each new stranger, whatever they have announced.
    EXPECT_TRUE(client.call("POST", "/api/v1/login"));
  }
  while (closedCount() < 3) std::this_thread::sleep_for(1ms);
  // Looks again, so that a fourth one closed by now would be noticed.
  EXPECT_EQ(closedCount(), 3);

  // A request with wrong headers is refused before its body has come.
  request.set(apiheader::kSharedSecret, "x");
  // Only the header is written, so an answer can come only if the manager doesn't wait for the
  // body.
  boost::beast::http::request_serializer<boost::beast::http::string_body> serializer(request);
  auto socket = TestClient::connect(context, client.port);
  boost::beast::http::write_header(socket, serializer);
  boost::beast::flat_buffer buffer;
  TestClient::Response response;
  boost::beast::http::read(socket, buffer, response);
  EXPECT_EQ(TestClient::errorOf(response).code(), -12);
}

// Opens 30 connections in each of ten rounds and writes to all of them before reading from one, so
// that the requests overlap. The same signed request serves for all 300.
TEST_F(RequestManagerTest, answers_many_simple_requests_at_once) {
  const auto request = client.request("GET", "/api/v1/stats");
  for (int round = 0; round < 10; ++round) {
    boost::asio::io_context context;
    std::vector<boost::asio::ip::tcp::socket> sockets;
    for (int i = 0; i < 30; ++i) sockets.push_back(TestClient::connect(context, client.port));
    for (auto& socket : sockets) boost::beast::http::write(socket, request);
    for (auto& socket : sockets) {
      boost::beast::flat_buffer buffer;
      TestClient::Response response;
      // Throws if the connection is torn down before the whole answer has been read.
      ASSERT_NO_THROW(boost::beast::http::read(socket, buffer, response));
      ASSERT_EQ(response.result_int(), 200);
    }
  }
}

// A request that waits in the host must neither delay others nor be cut off by a stop.
TEST_F(RequestManagerTest, waiting_requests_hold_up_nobody) {
  std::promise<void> end;
  // The future is shared so that the handler can be copied, and each search waits for the same
  // end.
  host.handler = [&, ended = end.get_future().share()](const APICall& call) {
    if (call.route == Route::startSearch) ended.wait();
    return Json();
  };
  auto waiting = std::async(std::launch::async,
                            [&] { return client.call("POST", "/api/v2/startSearch", R"({"searchText":""})"); });
  EXPECT_TRUE(client.call("POST", "/api/v1/login"));
  // Still waiting after the login was answered, so the two ran side by side.
  EXPECT_EQ(waiting.wait_for(50ms), std::future_status::timeout);

  // Stopping waits for what the agent works on, but not for a client that says nothing.
  boost::asio::io_context context;
  const auto silent = TestClient::connect(context, client.port);
  // The search is still in the handler, so 50 ms can't be enough. From here on, the manager takes
  // no new requests.
  EXPECT_FALSE(manager.stop(50ms));
  end.set_value();
  // A request that had begun before the stop still gets its answer.
  EXPECT_TRUE(waiting.get());
  // Succeeds while the silent connection is still held open on the client's side.
  EXPECT_TRUE(manager.stop(10s));
  // Nobody listens any more, so the connection itself fails, which the client reports by throwing.
  EXPECT_ANY_THROW((void)client.call("POST", "/api/v1/login"));
}

// The second manager is started on the port of the first and must take it over once the first is
// gone.
TEST(RequestManager, waits_for_a_port_that_is_taken) {
  TestHost host;
  // On the heap, so that it can be destroyed in the middle of the test, which frees the port.
  auto first = std::make_unique<RequestManager>(host);
  first->start(0);
  RequestManager second(host);
  const TestClient client{first->port()};
  second.start(client.port);
  // Signed once and sent twice, to each manager in turn.
  const auto collected = client.request("POST", "/api/v1/login", "{}");
  EXPECT_EQ(client.send(collected).result_int(), 200);
  first.reset();
  const auto end = std::chrono::steady_clock::now() + 10s;
  bool answered = false;
  // Between the two managers nobody may be listening. Such failures to connect are exceptions, and
  // are tried again every 50 ms for up to ten seconds.
  while (!answered && std::chrono::steady_clock::now() < end) try {
      answered = client.call("POST", "/api/v1/login").has_value();
    } catch (const boost::system::system_error&) {
      std::this_thread::sleep_for(50ms);
    }
  EXPECT_TRUE(answered);
  EXPECT_EQ(TestClient::errorOf(client.send(collected)).code(), -46);  // it was signed for the first agent
}

}  // namespace
}  // namespace kiv
