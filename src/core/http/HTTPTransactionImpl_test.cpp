#include "core/http/HTTPTransactionImpl.h"

#include <gmock/gmock.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include "core/base/ZoLog.h"
#include "core/http/SimpleDTD.h"
#include "core/http/TestHTTPServer.h"

namespace kiv {
namespace {

using std::chrono::milliseconds;
using Clock = std::chrono::steady_clock;

struct RecordingDelegate final : DataTransferDelegate {
  std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() override { return {}; }
  Result<> dataTransferShouldContinue() override { return shouldContinue; }
  Result<> dataTransferDidUploadBytes(uint64_t count) override {
    uploaded += count;
    if (uploaded > limit) return fail("TestErrorDomain", -7, "abort requested");
    return {};
  }
  void dataTransferDidRestart() override {
    ++restarts;
    uploaded = 0;
  }
  void dataTransferDidCompleteWithError(const Error* error) override {
    completions.push_back(error ? error->code() : 0);
  }

  Result<> shouldContinue;
  uint64_t limit = UINT64_MAX;
  uint64_t uploaded = 0;
  int restarts = 0;
  std::vector<int64_t> completions;
};

int64_t errorCode(const Result<>& result) {
  if (result) return 0;
  EXPECT_EQ(result.error().domain(), kURLErrorDomain) << result.error().description();
  return result.error().code();
}

TEST(HTTPTransactionImpl, EveryReplyIsASuccess) {
  TestHTTPServer server([](const TestHTTPRequest&) {
    return TestHTTPResponse{.status = 404, .body = "no such thing", .headers = {{"x-reason", "gone"}}};
  });
  WriteBuffer reply;
  HTTPTransactionImpl transaction(server.url("/a/../b%20c?key=value"), "GET", reply);
  transaction.setRequestHeader("old", "X-One");
  transaction.setRequestHeader("new", "x-one");
  transaction.setRequestHeader("", "X-Empty");
  transaction.setRequestHostHeader();
  for (int i = 0; i < 2; ++i) {  // the second reply replaces the first
    ASSERT_TRUE(transaction.executeTransaction());
    EXPECT_EQ(transaction.responseCode(), 404);
    EXPECT_EQ(transaction.responseHeaderForKey("X-Reason"), "gone");
    EXPECT_EQ(textOf(transaction.refusal()), "no such thing");
    EXPECT_EQ(reply.length(), 0);
  }
  const TestHTTPRequest request = server.requests().at(0);
  EXPECT_EQ(request.path, "/a/../b%20c");
  EXPECT_EQ(request.query, "key=value");
  EXPECT_EQ("http://" + request.headers.at("Host") + "/", server.url());
  EXPECT_EQ(request.headers.at("X-One"), "new");
  EXPECT_EQ(request.headers.at("X-Empty"), "");
}

TEST(HTTPTransactionImpl, ManyThreadsReuseTheirConnections) {
  TestHTTPServer server([](const TestHTTPRequest& request) { return TestHTTPResponse{.body = request.body}; });
  std::vector<std::thread> threads;
  for (int number = 0; number < 6; ++number)
    threads.emplace_back([&server, body = std::to_string(number)] {
      for (int i = 0; i < 20; ++i) {
        WriteBuffer reply;
        EXPECT_TRUE(HTTPTransactionImpl(server.url(), "POST", reply).executeTransaction(bytesOf(body)));
        EXPECT_EQ(textOf(reply.bytes()), body);
      }
    });
  for (auto& thread : threads) thread.join();
  const auto requests = server.requests();
  EXPECT_EQ(requests.size(), 120);
  for (const auto& request : requests) EXPECT_LE(request.connection, 6);
}

TEST(HTTPTransactionImpl, SendsBodies) {
  TestHTTPServer server([](const TestHTTPRequest&) { return TestHTTPResponse{}; });
  const std::string large(1'000'000, 'x');
  for (const std::string method : {"POST", "PUT", "PATCH", "DELETE"})
    for (const std::string& body : {large, std::string()}) {
      SCOPED_TRACE(method + " " + std::to_string(body.size()));
      WriteBuffer reply;
      RecordingDelegate delegate;
      HTTPTransactionImpl transaction(server.url(), method, reply);
      transaction.setRequestHeader("7", "content-length");
      ASSERT_TRUE(transaction.executeTransaction(bytesOf(body), &delegate));
      const TestHTTPRequest request = server.requests().back();
      EXPECT_EQ(request.method, method);
      EXPECT_EQ(request.body, body);
      EXPECT_FALSE(request.headers.contains("Content-Type"));
      EXPECT_FALSE(request.headers.contains("Transfer-Encoding"));
      EXPECT_EQ(delegate.uploaded, body.size());
      EXPECT_THAT(delegate.completions, testing::ElementsAre(0));
    }
  EXPECT_EQ(server.requests().back().connection, 1) << "all over one connection";
}

TEST(HTTPTransactionImpl, FollowsRedirects) {
  const std::string body(300'000, 'x');
  struct Case {
    int status;
    std::string method, methodAfter;
  };
  for (const auto& [status, method, methodAfter] : {Case{302, "GET", "GET"},
                                                    {303, "POST", "GET"},
                                                    {303, "PUT", "GET"},
                                                    {307, "POST", "POST"},
                                                    {308, "PUT", "PUT"}}) {
    SCOPED_TRACE(method + " " + std::to_string(status));
    TestHTTPServer server([&](const TestHTTPRequest& request) {
      if (request.path == "/new") return TestHTTPResponse{.body = "final"};
      return TestHTTPResponse{.status = status, .body = "moved", .headers = {{"Location", "/new"}}};
    });
    WriteBuffer reply;
    RecordingDelegate delegate;
    HTTPTransactionImpl transaction(server.url(), method, reply);
    ASSERT_TRUE(transaction.executeTransaction(method == "GET" ? ByteView() : bytesOf(body), &delegate));
    EXPECT_EQ(transaction.responseCode(), 200);
    EXPECT_FALSE(transaction.responseHeaderForKey("Location"));
    EXPECT_EQ(textOf(reply.bytes()), "final");
    const TestHTTPRequest last = server.requests().back();
    EXPECT_EQ(last.method, methodAfter);
    EXPECT_EQ(last.body, methodAfter == "GET" ? "" : body);
    if (methodAfter == "GET") continue;  // curl 7 and 8 count a dropped body in different ways
    EXPECT_EQ(delegate.uploaded, body.size());
    EXPECT_EQ(delegate.restarts, 1);
  }
}

TEST(HTTPTransactionImpl, FailuresBecomeURLLoadingCodes) {
  TestHTTPServer server([](const TestHTTPRequest& request) {
    if (request.path == "/loop") return TestHTTPResponse{.status = 302, .headers = {{"Location", "/loop"}}};
    if (request.path == "/file")
      return TestHTTPResponse{.status = 302, .headers = {{"Location", "file:///etc/passwd"}}};
    return TestHTTPResponse{.disconnect = true};
  });
  const std::string port = server.url().substr(17);
  std::string closed;
  {
    TestHTTPServer gone([](const TestHTTPRequest&) { return TestHTTPResponse{}; });
    closed = gone.url();
  }
  struct Case {
    std::string url;
    int64_t code;
  };
  for (const auto& [url, code] : {Case{closed, -1004},
                                  {"http://" + std::string(64, 'a') + ".invalid/", -1003},
                                  {server.url("/disconnect"), -1005},
                                  {server.url("/loop"), -1007},
                                  {server.url("/file"), -1017},
                                  {"https://127.0.0.1:" + port, -1200},
                                  {"no url", -1000}}) {
    SCOPED_TRACE(url);
    WriteBuffer reply;
    RecordingDelegate delegate;
    HTTPTransactionImpl transaction(url, "GET", reply);
    const auto result = transaction.executeTransaction({}, &delegate, 5);
    EXPECT_EQ(errorCode(result), code) << result.error().description();
    EXPECT_EQ(transaction.responseCode(), 0);
    EXPECT_THAT(delegate.completions, testing::ElementsAre(code));
    if (code == -1004) {
      EXPECT_EQ(result.error().description(), "Could not connect to the server: 127.0.0.1");
    }
  }
}

// Runs in a child process, in a network of its own that has no route at all.
int withoutNetwork() {
  if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return 2;
  for (const std::string url : {"http://192.0.2.1/", "http://missing.invalid/"}) {
    WriteBuffer reply;
    if (errorCode(HTTPTransactionImpl(url, "GET", reply).executeTransaction()) != -1009) return 1;
  }
  return 0;
}

TEST(HTTPTransactionImpl, TellsAMissingNetworkFromAMissingHost) {
  EXPECT_EXIT(
      _exit(withoutNetwork()), [](int status) { return status == 0 || WEXITSTATUS(status) == 2; }, "");
}

TEST(HTTPTransactionImpl, TimesOutOnlyWhenNothingMoves) {
  TestHTTPServer server([](const TestHTTPRequest& request) {
    return TestHTTPResponse{.body = "slow", .pause = milliseconds(request.path == "/silent" ? 2500 : 500)};
  });
  WriteBuffer reply;
  HTTPTransactionImpl slow(server.url("/slow"), "GET", reply);
  EXPECT_EQ(errorCode(slow.executeTransaction({}, nullptr, 1.2)), 0);
  EXPECT_EQ(textOf(reply.bytes()), "slow");
  HTTPTransactionImpl silent(server.url("/silent"), "GET", reply);
  const auto unanswered = silent.executeTransaction({}, nullptr, 1.2);
  EXPECT_EQ(errorCode(unanswered), -1001);
  EXPECT_FALSE(unanswered.error().integer(HTTPTransactionImpl::kWasNotSent));
}

TEST(HTTPTransactionImpl, TellsWhenALineIsCut) {
  using boost::asio::ip::tcp;
  boost::asio::io_context context;
  tcp::acceptor acceptor(context, tcp::v4());
  acceptor.bind({boost::asio::ip::address_v4::loopback(), 0});
  acceptor.listen(0);
  tcp::socket first(context);
  first.connect(acceptor.local_endpoint());  // fills the queue: the system drops what others send to this port
  WriteBuffer reply;
  HTTPTransactionImpl transaction(fmt::format("http://127.0.0.1:{}", acceptor.local_endpoint().port()), "GET", reply);
  const auto unsent = transaction.executeTransaction({}, nullptr, 1.2);
  EXPECT_EQ(errorCode(unsent), -1001);
  EXPECT_TRUE(unsent.error().integer(HTTPTransactionImpl::kWasNotSent));
}

TEST(HTTPTransactionImpl, ThrottlesUploads) {
  TestHTTPServer server([](const TestHTTPRequest&) { return TestHTTPResponse{}; });
  const std::string body(100'000, 'x');
  WriteBuffer reply;
  SimpleDTD delegate(nullptr, HTTPThrottle{.throttleType = 2, .throttleKBPS = 100});
  const auto start = Clock::now();
  HTTPTransactionImpl transaction(server.url(), "PUT", reply);
  ASSERT_TRUE(transaction.executeTransaction(bytesOf(body), &delegate));
  EXPECT_GE(Clock::now() - start, milliseconds(900));
  EXPECT_LT(Clock::now() - start, milliseconds(1700));
  EXPECT_EQ(server.requests().at(0).body, body);
}

TEST(HTTPTransactionImpl, DelegateCancelsUpload) {
  TestHTTPServer server([](const TestHTTPRequest&) { return TestHTTPResponse{}; });
  for (const size_t size : {size_t{10}, size_t{50'000'000}}) {
    WriteBuffer reply;
    RecordingDelegate delegate;
    delegate.limit = 5;
    HTTPTransactionImpl transaction(server.url(), "PUT", reply);
    EXPECT_EQ(errorCode(transaction.executeTransaction(Bytes(size), &delegate)), -999);
    EXPECT_LE(delegate.uploaded, 10'000'000);
    EXPECT_THAT(delegate.completions, testing::ElementsAre(-999));
  }
}

TEST(HTTPTransactionImpl, DelegateNeedNotWaitForAServer) {
  TestHTTPServer server([](const TestHTTPRequest& request) {
    if (request.path == "/silent") return TestHTTPResponse{.delay = milliseconds(4000)};
    return TestHTTPResponse{.body = std::string(40, 'x'), .pause = milliseconds(100)};
  });
  for (const char* path : {"/silent", "/slow"}) {
    WriteBuffer reply;
    RecordingDelegate delegate;
    delegate.shouldContinue = fail("TestErrorDomain", -7, "abort requested");
    const auto start = Clock::now();
    HTTPTransactionImpl transaction(server.url(path), "GET", reply);
    EXPECT_EQ(errorCode(transaction.executeTransaction({}, &delegate)), -999) << path;
    EXPECT_LE(Clock::now() - start, milliseconds(3000)) << path;
  }
}

TEST(HTTPTransactionImpl, ReplyLongerThanItsFixedBuffer) {
  int status = 200;
  TestHTTPServer server(
      [&](const TestHTTPRequest&) { return TestHTTPResponse{.status = status, .body = "0123456789"}; });
  std::string memory(12, '-');
  WriteBuffer reply(ByteSpan(reinterpret_cast<uint8_t*>(memory.data()), 9));
  HTTPTransactionImpl transaction(server.url(), "GET", reply);
  const auto result = transaction.executeTransaction();
  ASSERT_FALSE(result);
  EXPECT_EQ(result.error().code(), -49);
  // The text of an error is longer than the memory for the object.
  status = 404;
  ASSERT_TRUE(transaction.executeTransaction());
  EXPECT_EQ(textOf(transaction.refusal()), "0123456789");
  EXPECT_EQ(memory.substr(9), "---");
}

TEST(HTTPTransactionImpl, WaitsForNoEndOfTrailersOrOfARefusal) {
  std::string trailers = "0\r\n";
  while (trailers.size() < 2'000'000) trailers += "Name: " + std::string(1'000, 'x') + "\r\n";
  // Both replies are cut off, which would be -1005 if the transaction waited for their end.
  TestHTTPServer server([&](const TestHTTPRequest& request) {
    if (request.path == "/refusal") return TestHTTPResponse{.status = 500, .body = trailers, .missing = 1};
    return TestHTTPResponse{.body = trailers, .headers = {{"Transfer-Encoding", "chunked"}}, .missing = 1};
  });
  WriteBuffer reply;
  EXPECT_EQ(errorCode(HTTPTransactionImpl(server.url("/trailers"), "GET", reply).executeTransaction()), -1017);
  HTTPTransactionImpl refused(server.url("/refusal"), "GET", reply);
  EXPECT_EQ(errorCode(refused.executeTransaction()), 0);
  EXPECT_EQ(refused.responseCode(), 500);
}

TEST(HTTPTransactionImpl, PartsForSigning) {
  WriteBuffer reply;
  struct Case {
    std::string url, path;
    std::optional<std::string> query, host;
  };
  for (const auto& [url, path, query, host] : {Case{"https://user:secret@example.com:443/a%2fb;c/%C3%A9+%4z/?x=%20&y#z",
                                                    "/a/b%3Bc/%C3%A9+%254z/", "x=%20&y", "example.com"},
                                               {"http://[::1]:9000", "", std::nullopt, "[::1]:9000"},
                                               {"http://example.com/", "/", std::nullopt, "example.com"},
                                               {"nothing", "", std::nullopt, std::nullopt}}) {
    SCOPED_TRACE(url);
    HTTPTransactionImpl transaction(url, "GET", reply);
    transaction.setRequestHostHeader();
    EXPECT_EQ(transaction.requestPathInfo(), path);
    EXPECT_EQ(transaction.requestQueryString(), query);
    EXPECT_EQ(transaction.requestHeaders().contains("Host"), host.has_value());
    if (host) {
      EXPECT_EQ(transaction.requestHeaders().at("Host"), *host);
    }
  }
}

TEST(HTTPTransactionImpl, LogsNoSecrets) {
  const int32_t level = ZoLog::shared().zoLogLevel();
  ZoLog::shared().setZoLogLevel(static_cast<int32_t>(LogLevel::debug));
  testing::internal::CaptureStderr();
  WriteBuffer reply;
  EXPECT_FALSE(HTTPTransactionImpl("http://me:secret@127.0.0.1:1/path?key=secret", "GET", reply).executeTransaction());
  const std::string log = testing::internal::GetCapturedStderr();
  ZoLog::shared().setZoLogLevel(level);
  EXPECT_THAT(log, testing::HasSubstr("GET http://127.0.0.1:1/path:"));
  EXPECT_THAT(log, testing::Not(testing::HasSubstr("secret")));
}

TEST(HTTPTransactionImpl, RefusesLineBreaksInHeaders) {
  WriteBuffer reply;
  HTTPTransactionImpl transaction("http://127.0.0.1/", "GET", reply);
  transaction.setRequestHeader("name\r\nX-Forged: yes", "X-File");
  const auto result = transaction.executeTransaction();
  ASSERT_FALSE(result);
  EXPECT_EQ(result.error().domain(), "HTTPTransactionErrorDomain");
}

}  // namespace
}  // namespace kiv
