#pragma once

#include <atomic>
#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/websocket.hpp>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "core/base/Json.h"

namespace kiv {

// The agent's end of the push channel, beside TestAgent. It takes every client, unless told to refuse.
class TestPushServer final {
 public:
  using Request = boost::beast::http::request<boost::beast::http::empty_body>;

  ~TestPushServer() {
    ending_ = true;
    Socket(context_).connect(acceptor_.local_endpoint());  // wakes the acceptor
  }

  int32_t port() const { return port_; }
  std::atomic<bool> refuses = false;

  std::vector<Request> handshakes() const {
    const std::lock_guard lock(mutex_);
    return handshakes_;
  }
  // Sends a message to the client that came last. There must be one.
  void push(const Json& message, bool asText = true) {
    const std::lock_guard lock(mutex_);
    client_->text(asText);
    client_->write(boost::asio::buffer(json::write(message)));
  }
  // Waits for the client's answer.
  void close(const char* reason) {
    const std::lock_guard lock(mutex_);
    boost::system::error_code ignored;
    client_->close({boost::beast::websocket::close_code::going_away, reason}, ignored);
  }

 private:
  using Socket = boost::asio::ip::tcp::socket;

  void run() {
    for (boost::system::error_code error;;) {
      auto client = std::make_unique<boost::beast::websocket::stream<Socket>>(acceptor_.accept());
      if (ending_) return;
      boost::beast::flat_buffer buffer;
      Request request;
      boost::beast::http::read(client->next_layer(), buffer, request, error);
      if (error) continue;
      const std::lock_guard lock(mutex_);
      handshakes_.push_back(request);
      if (refuses) {
        boost::beast::http::response<boost::beast::http::empty_body> refusal(boost::beast::http::status::forbidden, 11);
        refusal.prepare_payload();
        boost::beast::http::write(client->next_layer(), refusal, error);
      } else {
        client->accept(request, error);
        client_ = std::move(client);
      }
    }
  }

  boost::asio::io_context context_;
  boost::asio::ip::tcp::acceptor acceptor_{context_, {boost::asio::ip::address_v4::loopback(), 0}};
  const int32_t port_ = acceptor_.local_endpoint().port();
  std::atomic<bool> ending_ = false;
  mutable std::mutex mutex_;  // guards handshakes_ and client_
  std::vector<Request> handshakes_;
  std::unique_ptr<boost::beast::websocket::stream<Socket>> client_;
  std::jthread thread_{[this] { run(); }};
};

}  // namespace kiv
