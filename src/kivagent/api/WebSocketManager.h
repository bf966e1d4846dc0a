#pragma once

#include <atomic>
#include <memory>
#include <set>

#include "kivagent/activity/KivServerDelegate.h"
#include "kivagent/api/RequestManager.h"

namespace kiv {

// The push channel of the local API: tells every connected client of every change, in order, as one JSON text message
// {"command": name, and what belongs to it}. A client that doesn't read is cut off; the others don't wait for it.
//
// The program makes one before the rest of the agent, whose changes it hears of, and starts it after the rest. Any
// thread.
class WebSocketManager final : public KivServerDelegate {
 public:
  ~WebSocketManager() override;

  // The signature of a handshake would also do for a GET request. So it must be from a time when the agent had both
  // ports.
  void start(int32_t port, APIHost& host, const RequestManager& requests, std::function<void()> isListening = {});
  int32_t port() const { return server_.port(); }
  void stop();  // takes a second at most

  // To be called when clients must log in with another key.
  void disconnectAllWebSockets();

  bool hasClients() const override { return clientCount_ > 0; }

 private:
  class Client;

  void push(std::string_view command, Json message) override;
  boost::asio::awaitable<void> serve(LoopbackServer::Socket socket, APIHost& host, const RequestManager& requests);
  void closeAll(const char* reason);

  std::atomic<size_t> clientCount_ = 0;
  std::set<std::shared_ptr<Client>> clients_;  // on the server's thread
  LoopbackServer server_;                      // declared last: its connections use the others
};

}  // namespace kiv
