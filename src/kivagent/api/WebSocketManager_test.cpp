/*
 * Tests the push channel over real loopback connections, with clients that sign their handshakes
 * as the test wishes. The fixture starts a request manager as well, because a handshake is refused
 * unless both ports are open. Messages are pushed through the delegate methods that the agent
 * itself uses, and arrive as JSON text. Where a test depends on the agent's view of its clients,
 * it polls the client count.
 */
#include "kivagent/api/WebSocketManager.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/websocket.hpp>

#include "kivagent/api/TestAPI.h"

namespace kiv {
namespace {

using namespace std::chrono_literals;
namespace websocket = boost::beast::websocket;

struct WebSocketManagerTest : testing::Test {
  // Port 0 lets the system choose a free port, which the tests then ask the manager for.
  WebSocketManagerTest() {
    requests.start(0);
    manager.start(0, host, requests);
  }

  // Keeps the error of its last operation instead of throwing, so that a test can examine a
  // refusal or a close. The context is declared before the socket, which is built on it and must
  // be destroyed first.
  struct Channel {
    Channel(int32_t port, const APIAuthenticator& key, int64_t clockError = 0)
        : socket(TestClient::connect(context, port)) {
      // The handshake request is made inside the stream, so the decorator is the place to add the
      // signed headers.
      socket.set_option(websocket::stream_base::decorator(
          [&](websocket::request_type& request) { TestClient::sign(request, key, {}, clockError); }));
      socket.handshake("127.0.0.1", "/", error);
    }
    std::string read() {
      boost::beast::flat_buffer buffer;
      socket.read(buffer, error);
      return boost::beast::buffers_to_string(buffer.data());
    }
    boost::asio::io_context context;
    websocket::stream<boost::asio::ip::tcp::socket> socket;
    boost::system::error_code error;
  };
  // Returns once the agent counts it.
  std::unique_ptr<Channel> open() {
    auto channel = std::make_unique<Channel>(manager.port(), *TestHost::keyOf(1));
    EXPECT_FALSE(channel->error) << channel->error.message();
    while (!manager.hasClients()) std::this_thread::sleep_for(1ms);
    return channel;
  }

  TestHost host;
  RequestManager requests{host};
  WebSocketManager manager;
};

TEST_F(WebSocketManagerTest, tells_all_clients_in_order) {
  manager.kivServerLogLevelDidChange(1);  // nobody hears this
  const auto a = open(), b = open();
  const auto file = std::string("\xff");  // a name that is not UTF-8
  for (int32_t level = 2; level < 5; ++level) manager.kivServerLogLevelDidChange(level);
  manager.kivServerCacheUsageReportSendDidFail(file);
  for (const auto& channel : {a.get(), b.get()}) {
    for (int32_t level = 2; level < 5; ++level)
      EXPECT_EQ(channel->read(), fmt::format(R"({{"command":"kivServerLogLevelDidChange","logLevel":{}}})", level));
    // The byte FF can't stand in a text message, which must be UTF-8. It arrives as the
    // replacement character U+FFFD, whose bytes are EF BF BD.
    EXPECT_THAT(channel->read(), testing::HasSubstr("\xEF\xBF\xBD"));
    EXPECT_TRUE(channel->socket.got_text());
  }
}

TEST_F(WebSocketManagerTest, refuses_strangers_and_old_handshakes) {
  // First a wrong key with the right time, then the right key with a date ten seconds back. That
  // date lies well within the five minutes, so it is refused only because the agent wasn't
  // listening yet.
  for (const auto& [key, clockError] : {std::pair(2, 0), std::pair(1, -10)}) {
    Channel channel(manager.port(), *TestHost::keyOf(key), clockError);
    EXPECT_EQ(channel.error, websocket::error::upgrade_declined);
  }
  // This one has neither a date nor a signature, and shows the plain HTTP status of a refusal.
  TestClient::Request plain(boost::beast::http::verb::get, "/", 11);
  EXPECT_EQ(TestClient{manager.port()}.send(plain).result_int(), 403);
  EXPECT_FALSE(manager.hasClients());

  // Somebody else may have the other port, and collect signatures there.
  RequestManager waiting(host);
  WebSocketManager other;
  // The request manager given here was never started, so even a correct key and date don't help.
  other.start(0, host, waiting);
  EXPECT_EQ(Channel(other.port(), *TestHost::keyOf(1)).error, websocket::error::upgrade_declined);
}

TEST_F(WebSocketManagerTest, says_why_it_closes) {
  const auto first = open();
  manager.disconnectAllWebSockets();
  // Reading takes in the close frame, after which the socket knows its code and reason.
  first->read();
  EXPECT_EQ(first->socket.reason().code, websocket::close_code::going_away);
  EXPECT_EQ(first->socket.reason().reason, "authentication required");
  while (manager.hasClients()) std::this_thread::sleep_for(1ms);

  const auto second = open();
  // Stops on another thread, because stop waits for the client, and the client answers the close
  // only while it reads below.
  auto stopping = std::async(std::launch::async, [&] { manager.stop(); });
  second->read();
  EXPECT_EQ(second->socket.reason().reason, "the agent is ending");
  EXPECT_EQ(stopping.wait_for(5s), std::future_status::ready);
}

TEST_F(WebSocketManagerTest, does_not_wait_for_a_client_that_does_not_read) {
  const auto asleep = open();
  const std::string text(1 << 20, 'x');
  auto awake = open();
  // Together 40 MiB, far beyond the 16 MiB that may wait for one client. The second client reads
  // each message before the next is pushed, so its own queue stays short.
  for (int i = 0; i < 40; ++i) {
    manager.kivServerCacheUsageReportSendDidFail(text);
    awake->read();
    ASSERT_FALSE(awake->error);
  }
  size_t count = 0;
  // Reads what had already got through until the connection fails. Fewer than 40 rounds prove that
  // the client was cut off on the way.
  for (; !asleep->error; ++count) asleep->read();
  EXPECT_LT(count, 40);

  // The end of the agent doesn't wait for such a client, either.
  awake = open();
  // About 10 MiB stay below the limit, so the client is still connected with messages waiting when
  // stop is called. Its close frame can't get past them, and only the limit of one second ends the
  // wait.
  for (int i = 0; i < 10; ++i) manager.kivServerCacheUsageReportSendDidFail(text);
  const auto start = std::chrono::steady_clock::now();
  manager.stop();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 3s);
}

}  // namespace
}  // namespace kiv
