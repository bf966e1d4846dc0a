#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <chrono>
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "core/http/HTTPTransactionImpl.h"

namespace kiv {

struct TestHTTPRequest {
  std::string method;
  std::string path;   // as sent, still escaped
  std::string query;  // without "?"
  HTTPHeaders headers;
  std::string body;
  int connection = 0;  // counts from 1: equal numbers came over the same connection
};

struct TestHTTPResponse {
  int status = 200;
  std::string body;
  HTTPHeaders headers;
  std::chrono::milliseconds pause{0};  // before each byte of the body
  std::chrono::milliseconds delay{0};  // before the reply; others are served meanwhile
  size_t missing = 0;                  // the connection breaks this many bytes before the body's end
  bool disconnect = false;             // instead of a reply
};

// A real HTTP server on loopback, for the tests of this room and of every storage provider. A handler answers the
// requests, which are recorded. Calls of the handler never overlap, so it may use plain variables.
class TestHTTPServer final {
 public:
  using Handler = std::function<TestHTTPResponse(const TestHTTPRequest&)>;

  // A given port means that the server is for other programs. Then the requests are not recorded.
  explicit TestHTTPServer(Handler handler, uint16_t port = 0)
      : handler_(std::move(handler)),
        keepsRequests_(port == 0),
        listener_(context_, {boost::asio::ip::address_v4::loopback(), port}) {
    acceptor_ = std::thread([this] {
      boost::system::error_code error;
      for (int number = 1; !error; ++number) {
        Connection& connection = connections_.emplace_back(Socket(context_));
        listener_.accept(connection.socket, error);
        if (!error) connection.thread = std::thread([this, &connection, number] { serve(connection.socket, number); });
      }
    });
  }

  ~TestHTTPServer() {
    ::shutdown(listener_.native_handle(), SHUT_RDWR);
    acceptor_.join();
    for (auto& [socket, thread] : connections_) {
      if (!thread.joinable()) continue;
      {
        const std::lock_guard lock(mutex_);
        ::shutdown(socket.native_handle(), SHUT_RDWR);
      }
      thread.join();
    }
  }

  std::string url(const std::string& path = "/") const {
    return "http://127.0.0.1:" + std::to_string(listener_.local_endpoint().port()) + path;
  }

  std::vector<TestHTTPRequest> requests() const {
    const std::lock_guard lock(mutex_);
    return requests_;
  }

 private:
  using Socket = boost::asio::ip::tcp::socket;
  struct Connection {
    Socket socket;
    std::thread thread;
  };

  void serve(Socket& socket, int number) {
    namespace http = boost::beast::http;
    boost::beast::flat_buffer buffer;
    buffer.reserve(65536);  // requests are read in pieces of this size
    boost::system::error_code error;
    socket.set_option(boost::asio::ip::tcp::no_delay(true), error);
    for (;;) {
      http::request_parser<http::string_body> parser;
      parser.body_limit(boost::none);
      http::read(socket, buffer, parser, error);
      if (error) break;

      const std::string target = parser.get().target();
      const size_t mark = std::min(target.find('?'), target.size());
      TestHTTPRequest request{.method = parser.get().method_string(),
                              .path = target.substr(0, mark),
                              .query = target.substr(std::min(mark + 1, target.size())),
                              .headers = {},
                              .body = std::move(parser.get().body()),
                              .connection = number};
      for (const auto& field : parser.get()) request.headers[field.name_string()] = field.value();

      TestHTTPResponse response;
      {
        const std::lock_guard lock(handlerMutex_);
        response = handler_(request);
      }
      const bool withBody = request.method != "HEAD" && response.status != 204;
      if (keepsRequests_) {
        const std::lock_guard lock(mutex_);
        requests_.push_back(std::move(request));
      }
      std::this_thread::sleep_for(response.delay);
      if (response.disconnect) break;

      http::response<http::empty_body> head(static_cast<http::status>(response.status), 11);
      head.content_length(response.body.size());
      for (const auto& [name, value] : response.headers) head.set(name, value);
      http::response_serializer<http::empty_body> serializer(head);
      http::write_header(socket, serializer, error);
      const size_t length = response.body.size() - response.missing;
      const size_t piece = response.pause.count() ? 1 : length;
      for (size_t at = 0; withBody && !error && at < length; at += piece) {
        std::this_thread::sleep_for(response.pause);
        boost::asio::write(socket, boost::asio::buffer(response.body.data() + at, piece), error);
      }
      if (error || response.missing) break;
    }
    ::shutdown(socket.native_handle(), SHUT_RDWR);
    const std::lock_guard lock(mutex_);
    socket.close(error);  // tests that break each connection have more than the system lets one process keep open
  }

  Handler handler_;
  const bool keepsRequests_;
  std::mutex handlerMutex_;
  boost::asio::io_context context_;
  boost::asio::ip::tcp::acceptor listener_;
  std::list<Connection> connections_;  // only the acceptor's thread adds to them, and it ends first
  mutable std::mutex mutex_;           // guards the requests, and closing a connection
  std::vector<TestHTTPRequest> requests_;
  std::thread acceptor_;
};

}  // namespace kiv
