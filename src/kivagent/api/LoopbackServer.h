#pragma once

#include <atomic>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <chrono>
#include <functional>
#include <future>
#include <thread>
#include <vector>

#include "core/base/Result.h"

namespace kiv {

// Makes co_await give errors as values, not as exceptions.
inline constexpr auto kResult = boost::asio::as_tuple(boost::asio::use_awaitable);

// Accepts connections on 127.0.0.1 and carries them, all on one thread of its own. A port that is taken is tried again
// every few seconds.
//
// Every user of the computer can connect. So a connection is a stranger's until it has proved that it knows the key,
// and strangers get little: a few descriptors, and some memory for all of them together.
class LoopbackServer final {
 public:
  // Stands for a connection until it has proved that it knows the key. On the server's thread.
  class Stranger {
   public:
    // Closes the oldest stranger when there are too many.
    Stranger(LoopbackServer& server, boost::beast::tcp_stream& stream);
    ~Stranger();
    Stranger(const Stranger&) = delete;
    Stranger& operator=(const Stranger&) = delete;

    // To be called before a body is read. When the bodies of all strangers together become too long, others are closed,
    // the longest body first.
    void willSend(uint64_t bodyLength);
    // Counts the refusal for the log, which gets one line a minute.
    void wasRefused(const Error& error);

   private:
    friend LoopbackServer;
    LoopbackServer& server_;
    boost::beast::tcp_stream& stream_;
    uint64_t bodyLength_ = 0;
  };

  using Socket = boost::asio::ip::tcp::socket;
  using Serve = std::function<boost::asio::awaitable<void>(Socket)>;

  LoopbackServer() : acceptor_(context_), pause_(context_), logPause_(context_) {}
  ~LoopbackServer();

  // To be called once. Port 0: any that is free. `isListening` is called when the first client can connect.
  void start(int32_t port, std::function<void()> isListening, Serve serve);
  int32_t port() const { return port_; }
  // When the server began to listen: in whole seconds since 1970, by the present clock. What a client signed earlier
  // was meant for whoever had the port then, and may have been collected there. Any thread.
  int64_t listeningSince() const;
  // Accepts no more connections, closes those of strangers, and waits for the end of the others, which `endConnections`
  // can hasten. Returns whether all have ended within the limit.
  bool stop(std::chrono::nanoseconds limit, std::function<void()> endConnections);

  void cutOff();  // ends at once, with all connections that are still there

  boost::asio::io_context& context() { return context_; }
  bool isStopping() const { return isStopping_; }  // on the server's thread only

 private:
  Result<> takePort();
  Result<> listen();
  Result<> closedOn(const boost::system::error_code& error);  // closes the acceptor after an error, and hands it on
  boost::asio::awaitable<void> waitFor(std::chrono::nanoseconds time);
  boost::asio::awaitable<void> acceptConnections();
  void closeStranger(std::vector<Stranger*>::iterator stranger);

  // Oldest first. On the server's thread. Declared before the context, because the last connections end with that.
  std::vector<Stranger*> strangers_;
  boost::asio::io_context context_{1};
  // On the server's thread:
  boost::asio::ip::tcp::acceptor acceptor_;
  boost::asio::steady_timer pause_, logPause_;
  size_t refusedCount_ = 0;  // since the last line in the log
  bool isStopping_ = false;

  int32_t port_ = 0;
  // The beginning of the second in which the server began to listen.
  std::atomic<std::chrono::steady_clock::time_point> listeningSince_ = std::chrono::steady_clock::time_point::max();
  Serve serve_;
  std::function<void()> isListening_;
  std::promise<void> ended_;
  const std::future<void> end_ = ended_.get_future();
  std::jthread thread_;
};

}  // namespace kiv
