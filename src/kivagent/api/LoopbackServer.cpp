#include "kivagent/api/LoopbackServer.h"

#include <algorithm>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/post.hpp>

#include "core/base/Date.h"
#include "core/base/ZoLog.h"

namespace kiv {

namespace asio = boost::asio;
using asio::ip::tcp;

namespace {

constexpr size_t kStrangerLimit = 50;
constexpr uint64_t kStrangersBodyLimit = 64 << 20;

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

void LoopbackServer::start(int32_t port, std::function<void()> isListening, Serve serve) {
  isListening_ = std::move(isListening);
  serve_ = std::move(serve);
  port_ = port;
  auto ready = takePort();
  if (ready && port == 0) ready = listen();  // nobody can have signed anything for this port before
  if (!ready) {
    LOG_ERROR("{}; trying again until it succeeds", ready.error());
    std::fprintf(stderr, "%s; trying again until it succeeds\n", ready.error().description().c_str());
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
    logPause_.cancel();
    while (!strangers_.empty()) closeStranger(strangers_.begin());
    endConnections();
  });
  return end_.wait_for(limit) == std::future_status::ready;
}

// --- The port ---

// Binds the port: until listen(), no client can connect, and nobody else can listen there.
Result<> LoopbackServer::takePort() {
  const tcp::endpoint endpoint(asio::ip::address_v4::loopback(), static_cast<uint16_t>(port_));
  boost::system::error_code error;
  acceptor_.open(endpoint.protocol(), error);
  // With reuse_address, the remains of a killed agent's connections don't hold the port.
  if (!error) acceptor_.set_option(tcp::acceptor::reuse_address(true), error);
  if (!error) acceptor_.bind(endpoint, error);
  // Left on, reuse_address would let others take the port, too, as long as nobody listens.
  if (!error) acceptor_.set_option(tcp::acceptor::reuse_address(false), error);
  return closedOn(error);
}

Result<> LoopbackServer::listen() {
  boost::system::error_code error;
  acceptor_.set_option(tcp::acceptor::reuse_address(true), error);
  if (!error) acceptor_.listen(tcp::acceptor::max_listen_connections, error);
  TRY(closedOn(error));
  listeningSince_ = std::chrono::steady_clock::now() - now().time_since_epoch() % std::chrono::seconds(1);
  if (port_ == 0) port_ = acceptor_.local_endpoint().port();
  if (isListening_) isListening_();
  return {};
}

Result<> LoopbackServer::closedOn(const boost::system::error_code& error) {
  if (!error) return {};
  boost::system::error_code ignored;
  acceptor_.close(ignored);
  return fail(posixError(error.value(), fmt::format("could not listen on port {}", port_)));
}

int64_t LoopbackServer::listeningSince() const {
  const auto since = listeningSince_.load();
  if (since == since.max()) return INT64_MAX;
  // Rounded to the nearest second, because the two clocks don't run quite alike.
  return wholeSecondsSince1970(now() - (std::chrono::steady_clock::now() - since) + std::chrono::milliseconds(500));
}

asio::awaitable<void> LoopbackServer::waitFor(std::chrono::nanoseconds time) {
  pause_.expires_after(time);
  co_await pause_.async_wait(kResult);
}

asio::awaitable<void> LoopbackServer::acceptConnections() {
  constexpr std::chrono::nanoseconds kSecond = std::chrono::seconds(1);
  while (!isStopping_ && listeningSince() == INT64_MAX) {
    if (!acceptor_.is_open() && !takePort()) {
      co_await waitFor(2 * kSecond);
      continue;
    }
    // Requests are dated by the second. Those dated from the next second on can't have been signed for somebody else.
    co_await waitFor(kSecond - now().time_since_epoch() % kSecond);
    if (!isStopping_ && listen()) LOG_INFO("listening on port {}", port_);
  }
  while (!isStopping_) {
    auto [error, socket] = co_await acceptor_.async_accept(kResult);
    if (!error) {
      asio::co_spawn(context_, serve_(std::move(socket)), logException);
    } else if (!isStopping_) {
      // Most likely there are no descriptors left: without a pause it would fail again at once.
      LOG_WARN("could not accept a connection: {}", error.message());
      co_await waitFor(kSecond / 10);
    }
  }
}

// --- Strangers ---

LoopbackServer::Stranger::Stranger(LoopbackServer& server, boost::beast::tcp_stream& stream)
    : server_(server), stream_(stream) {
  auto& strangers = server.strangers_;
  if (strangers.size() >= kStrangerLimit) server.closeStranger(strangers.begin());
  strangers.push_back(this);
}

LoopbackServer::Stranger::~Stranger() {
  std::erase(server_.strangers_, this);
}

void LoopbackServer::Stranger::willSend(uint64_t bodyLength) {
  auto& strangers = server_.strangers_;
  uint64_t sum = bodyLength;
  for (const Stranger* stranger : strangers) sum += stranger->bodyLength_;
  while (sum > kStrangersBodyLimit) {
    const auto longest = std::ranges::max_element(strangers, {}, &Stranger::bodyLength_);
    sum -= (*longest)->bodyLength_;
    server_.closeStranger(longest);
  }
  bodyLength_ = bodyLength;
}

void LoopbackServer::Stranger::wasRefused(const Error& error) {
  LoopbackServer& server = server_;
  if (server.refusedCount_++ > 0 || server.isStopping_) return;
  server.logPause_.expires_after(std::chrono::minutes(1));
  server.logPause_.async_wait([&server, error](auto) {
    LOG_WARN("refused within a minute on port {}: {}, the first with: {}", server.port_,
             std::exchange(server.refusedCount_, 0), error);
  });
}

// The stranger's connection ends when the thread comes to it.
void LoopbackServer::closeStranger(std::vector<Stranger*>::iterator stranger) {
  (*stranger)->stream_.close();
  strangers_.erase(stranger);
}

}  // namespace kiv
