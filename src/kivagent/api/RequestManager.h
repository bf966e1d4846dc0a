#pragma once

#include <boost/beast/http/message.hpp>
#include <boost/beast/http/string_body.hpp>
#include <boost/beast/http/vector_body.hpp>

#include "kivagent/api/APIHost.h"
#include "kivagent/api/LoopbackServer.h"

namespace kiv {

// The local HTTP API: checks that requests are signed, hands them to the host, each on a thread of its own, and signs
// the answers. A connection carries one request. The program makes one of these, after all that its host needs.
//
// Every failure is answered with status 500 and the error in plain JSON.
class RequestManager final {
 public:
  explicit RequestManager(APIHost& host) : host_(host) {}
  ~RequestManager();  // waits for the requests that run

  void start(int32_t port, std::function<void()> isListening = {}) {
    server_.start(port, std::move(isListening),
                  [this](LoopbackServer::Socket socket) { return serve(std::move(socket)); });
  }
  int32_t port() const { return server_.port(); }
  int64_t listeningSince() const { return server_.listeningSince(); }

  // Takes no more requests, and gives those that run time to end. Returns whether they have. If not, the program must
  // leave without destroying anything: they still use the host.
  bool stop(std::chrono::nanoseconds limit);

 private:
  using Body = boost::beast::http::vector_body<uint8_t>;
  using Request = boost::beast::http::request<Body>;
  using Response = boost::beast::http::response<boost::beast::http::string_body>;

  boost::asio::awaitable<void> serve(LoopbackServer::Socket socket);
  // What can be checked before the body is read.
  Result<> checkHeaders(const Request& request) const;
  // Returns the key that verified the request. The answer is signed with the same one, because the request may change
  // it.
  Result<std::shared_ptr<const APIAuthenticator>> verify(const Request& request);
  static Response failure(const Error& error);
  Response respond(const Request& request, const APIAuthenticator& authenticator);
  Result<std::string> answer(const Request& request, const APIAuthenticator& authenticator);

  APIHost& host_;
  LoopbackServer server_;  // declared last: its connections use the host
};

}  // namespace kiv
