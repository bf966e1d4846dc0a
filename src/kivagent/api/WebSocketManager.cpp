/*
 * Runs the push channel: a coroutine per connection checks the handshake, enters the client in a
 * set and then reads until the connection ends. Pushes and disconnects may come from any thread;
 * they post their work to the server's context, where the set and the queues of unsent messages
 * are used without a lock. The atomic count mirrors the size of the set for other threads. A
 * client leaves the set when its connection ends, when too much waits for it, or when all are told
 * to go.
 */
#include "kivagent/api/WebSocketManager.h"

#include <boost/asio/post.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/http/empty_body.hpp>
#include <boost/beast/http/read.hpp>
#include <boost/beast/http/write.hpp>
#include <boost/beast/websocket.hpp>
#include <deque>

#include "core/base/ZoLog.h"
#include "kivagent/api/SignedHeaders.h"

namespace kiv {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
namespace websocket = beast::websocket;

namespace {

constexpr std::chrono::seconds kHandshakeLimit{10}, kCloseLimit{1};
// Counted per client, including the message being written. With messages of exactly 1 MiB, sixteen
// may wait and the seventeenth cuts the client off.
constexpr size_t kWaitingLimit = 16 << 20;  // bytes

}  // namespace

// One channel. On the server's thread.
class WebSocketManager::Client : public std::enable_shared_from_this<Client> {
 public:
  explicit Client(beast::tcp_stream stream) : socket(std::move(stream)) {}

  // Returns false, and cuts the client off, when the client doesn't read.
  bool send(const std::shared_ptr<const std::string>& message) {
    waitingLength_ += message->size();
    if (waitingLength_ > kWaitingLimit) {
      LOG_WARN("a client of the push channel doesn't read; closing its connection");
      // Closing makes the pending write and the read loop in serve fail, which releases their hold
      // on the client. The caller takes it out of the set.
      beast::get_lowest_layer(socket).close();
      return false;
    }
    waiting_.push_back(message);
    // A size of one means that no write is running, so this message must start one. Otherwise the
    // end of the running write goes on to it; the stream allows only one write at a time.
    if (waiting_.size() == 1) writeNext();
    return true;
  }

  void close(const char* reason) {
    // The time is limited, because the end can't overtake a message that doesn't get through.
    auto limit = std::make_shared<asio::steady_timer>(socket.get_executor(), kCloseLimit);
    // Both handlers keep the client alive, since closeAll drops it from the set right away.
    // Cancelling the timer runs its handler too, so the socket is closed either way, early or at
    // the limit.
    limit->async_wait([self = shared_from_this()](auto) { beast::get_lowest_layer(self->socket).close(); });
    socket.async_close({websocket::close_code::going_away, reason},
                       [self = shared_from_this(), limit](auto) { limit->cancel(); });
  }

  websocket::stream<beast::tcp_stream> socket;

 private:
  void writeNext() {
    // The buffer only points into the message, so the front is popped after the write and not
    // before. After an error the chain ends and the rest stays unsent.
    socket.async_write(asio::buffer(*waiting_.front()), [self = shared_from_this()](auto error, size_t) {
      if (error) return;
      self->waitingLength_ -= self->waiting_.front()->size();
      self->waiting_.pop_front();
      if (!self->waiting_.empty()) self->writeNext();
    });
  }

  std::deque<std::shared_ptr<const std::string>> waiting_;  // the first is being written
  size_t waitingLength_ = 0;
};

WebSocketManager::~WebSocketManager() {
  stop();
}

// The host and the requests are held by reference and used at each handshake, so stop must have
// run before either is destroyed.
void WebSocketManager::start(int32_t port, APIHost& host, const RequestManager& requests,
                             std::function<void()> isListening) {
  server_.start(port, std::move(isListening),
                [&, this](LoopbackServer::Socket socket) { return serve(std::move(socket), host, requests); });
}

void WebSocketManager::stop() {
  // The destructor comes here again after an explicit stop, so a second call must do no harm.
  if (!server_.stop(kCloseLimit, [this] { closeAll("the agent is ending"); })) server_.cutOff();
}

void WebSocketManager::disconnectAllWebSockets() {
  asio::post(server_.context(), [this] { closeAll("authentication required"); });
}

// Emptying the set at once keeps later messages from clients that are closing, and tells serve
// that their end is already being taken care of.
void WebSocketManager::closeAll(const char* reason) {
  for (const auto& client : clients_) client->close(reason);
  clients_.clear();
  clientCount_ = 0;
}

void WebSocketManager::push(std::string_view command, Json message) {
  if (!hasClients()) return;
  message["command"] = command;
  // The text is written once, on the caller's thread, and shared by all clients. Posting keeps the
  // messages of one thread in their order.
  asio::post(server_.context(), [this, text = std::make_shared<const std::string>(json::write(message))] {
    std::erase_if(clients_, [&](const auto& client) { return !client->send(text); });
    clientCount_ = clients_.size();
  });
}

asio::awaitable<void> WebSocketManager::serve(LoopbackServer::Socket socket, APIHost& host,
                                              const RequestManager& requests) {
  if (server_.isStopping()) co_return;
  beast::tcp_stream stream(std::move(socket));
  beast::flat_buffer buffer;
  http::request<http::empty_body> request;
  stream.expires_after(kHandshakeLimit);
  std::optional<LoopbackServer::Stranger> stranger(std::in_place, server_, stream);
  if (const auto [error, _] = co_await http::async_read(stream, buffer, request, kResult); error) co_return;

  const auto authenticator = host.apiAuthenticator();
  // The later of the two listening times counts: if one port opened at 1000 and the other at 1005,
  // a handshake dated 1004 is refused. The HMAC is computed only for headers that pass this.
  if (!authenticator || !areFreshHeaders(request, std::max(server_.listeningSince(), requests.listeningSince())) ||
      !areSignedHeaders(request, **authenticator)) {
    stranger->wasRefused(authenticator ? Error(APICall::errorDomain, code::kWrongPassword, "Authentication failed")
                                       : authenticator.error());
    http::response<http::empty_body> refusal(http::status::forbidden, request.version());
    refusal.keep_alive(false);
    refusal.prepare_payload();
    co_await http::async_write(stream, refusal, kResult);
    co_return;
  }

  stranger.reset();
  stream.expires_never();  // the channel has its own limits
  const auto client = std::make_shared<Client>(std::move(stream));
  // A silent client may stay as long as it likes. One that stops reading is caught by the limit on
  // waiting messages instead.
  client->socket.set_option(websocket::stream_base::timeout{
      .handshake_timeout = kHandshakeLimit, .idle_timeout = websocket::stream_base::none(), .keep_alive_pings = false});
  client->socket.read_message_max(65536);
  // Accepted without waiting, since a new connection always has room for the reply. So disconnectAllWebSockets can't
  // run between the check of the key and the entry in clients_.
  boost::system::error_code error;
  client->socket.accept(request, error);
  if (error) co_return;
  clients_.insert(client);
  clientCount_ = clients_.size();

  // Clients have nothing to say, but without a reader neither a ping nor the end would be noticed.
  for (; !error; buffer.clear()) std::tie(error, std::ignore) = co_await client->socket.async_read(buffer, kResult);
  // Nothing is erased if push or closeAll has already removed the client. Then the socket is left
  // alone, so that a close under way can still deliver its reason.
  if (clients_.erase(client)) beast::get_lowest_layer(client->socket).close();
  clientCount_ = clients_.size();
}

}  // namespace kiv
