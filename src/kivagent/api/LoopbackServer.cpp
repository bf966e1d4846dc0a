#include "kivagent/api/LoopbackServer.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/post.hpp>

#include "core/base/ZoLog.h"

namespace kiv {

namespace asio = boost::asio;
using asio::ip::tcp;

namespace {

void logException(const std::exception_ptr& exception) {
  if (!exception) return;
  try {
    std::rethrow_exception(exception);
  } catch (const std::exception& e) {
    LOG_ERROR("a connection ended: {}", e.what());
  }
}

}  // namespace

LoopbackServer::~LoopbackServer() {
  cutOff();
}

void LoopbackServer::cutOff() {
  context_.stop();
  if (thread_.joinable()) thread_.join();
}

void LoopbackServer::start(int32_t port, Serve serve) {
  serve_ = std::move(serve);
  port_ = port;
  if (const auto listening = listen(port); !listening) {
    LOG_ERROR("{}; trying again until it succeeds", listening.error());
    std::fprintf(stderr, "%s; trying again until it succeeds\n", listening.error().description().c_str());
  }
  asio::co_spawn(context_, acceptConnections(), logException);
  thread_ = std::jthread([this] {
    context_.run();
    ended_.set_value();
  });
}

bool LoopbackServer::stop(std::chrono::nanoseconds limit, std::function<void()> endConnections) {
  if (!thread_.joinable()) return true;
  asio::post(context_, [this, endConnections = std::move(endConnections)] {
    isStopping_ = true;
    boost::system::error_code ignored;
    acceptor_.close(ignored);
    pause_.cancel();
    endConnections();
  });
  return end_.wait_for(limit) == std::future_status::ready;
}

Result<> LoopbackServer::listen(int32_t port) {
  const tcp::endpoint endpoint(asio::ip::address_v4::loopback(), static_cast<uint16_t>(port));
  boost::system::error_code error;
  acceptor_.open(endpoint.protocol(), error);
  // What is left of the connections of an agent that was killed doesn't hold the port.
  if (!error) acceptor_.set_option(tcp::acceptor::reuse_address(true), error);
  if (!error) acceptor_.bind(endpoint, error);
  if (!error) acceptor_.listen(tcp::acceptor::max_listen_connections, error);
  if (error) {
    boost::system::error_code ignored;
    acceptor_.close(ignored);
    return fail(posixError(error.value(), fmt::format("could not listen on port {}", port)));
  }
  if (port == 0) port_ = acceptor_.local_endpoint().port();
  return {};
}

asio::awaitable<void> LoopbackServer::acceptConnections() {
  while (!isStopping_) {
    if (!acceptor_.is_open()) {
      pause_.expires_after(std::chrono::seconds(2));
      co_await pause_.async_wait(kResult);
      if (!isStopping_ && listen(port_)) LOG_INFO("listening on port {}", port_);
      continue;
    }
    auto [error, socket] = co_await acceptor_.async_accept(kResult);
    if (!error) {
      asio::co_spawn(context_, serve_(std::move(socket)), logException);
    } else if (!isStopping_) {
      // Out of descriptors, most likely: it would fail at once again.
      LOG_WARN("could not accept a connection: {}", error.message());
      pause_.expires_after(std::chrono::milliseconds(100));
      co_await pause_.async_wait(kResult);
    }
  }
}

}  // namespace kiv
