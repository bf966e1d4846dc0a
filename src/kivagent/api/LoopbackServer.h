#pragma once

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <chrono>
#include <functional>
#include <future>
#include <thread>

#include "core/base/Result.h"

namespace kiv {

// For what a connection waits for: errors come as values, not as exceptions.
inline constexpr auto kResult = boost::asio::as_tuple(boost::asio::use_awaitable);

// Accepts connections on 127.0.0.1 and carries them, all on one thread of its own. A port that is taken is tried again
// every few seconds.
class LoopbackServer final {
 public:
  using Socket = boost::asio::ip::tcp::socket;
  using Serve = std::function<boost::asio::awaitable<void>(Socket)>;

  LoopbackServer() : acceptor_(context_), pause_(context_) {}
  ~LoopbackServer();

  void start(int32_t port, Serve serve);  // once. Port 0: any that is free
  int32_t port() const { return port_; }
  // Accepts no more, and waits for the end of all connections, which the function can hasten. Answers whether all have
  // ended.
  bool stop(std::chrono::nanoseconds limit, std::function<void()> endConnections);

  void cutOff();  // ends at once, with all connections that are still there

  boost::asio::io_context& context() { return context_; }
  bool isStopping() const { return isStopping_; }  // asked on the server's thread, where the functions run too

 private:
  Result<> listen(int32_t port);
  boost::asio::awaitable<void> acceptConnections();

  boost::asio::io_context context_{1};
  // On the server's thread:
  boost::asio::ip::tcp::acceptor acceptor_;
  boost::asio::steady_timer pause_;
  bool isStopping_ = false;

  int32_t port_ = 0;
  Serve serve_;
  std::promise<void> ended_;
  const std::future<void> end_ = ended_.get_future();
  std::jthread thread_;
};

}  // namespace kiv
