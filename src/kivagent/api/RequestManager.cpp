/*
 * Carries one request from a connection to the host and its answer back. The coroutine serve reads
 * the header, checks it, reads the body and verifies the signature; only then does a thread of its
 * own decrypt the request, ask the host, and encrypt and sign the answer. Until it is verified, a
 * connection counts as a stranger, which the server may close. Refusals and errors of the host
 * alike are sent by failure, neither encrypted nor signed.
 */
#include "kivagent/api/RequestManager.h"

#include <boost/asio/post.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/read.hpp>
#include <boost/beast/http/write.hpp>

#include "core/base/ZoLog.h"
#include "core/crypto/HMAC.h"
#include "kivagent/api/SignedHeaders.h"

namespace kiv {

namespace asio = boost::asio;
namespace http = boost::beast::http;

namespace {

// 32 << 20 is 33554432 bytes, or 32 MiB.
constexpr uint64_t kBodyLimit = 32 << 20;
// Reading has one limit for header and body together, because the clock is set once before both.
constexpr std::chrono::seconds kReadLimit{60}, kWriteLimit{300}, kGoodbyeLimit{2};

// Stale headers and a wrong signature give the same error, so the client isn't told which it was.
std::unexpected<Error> authenticationFailed() {
  return fail(APICall::errorDomain, code::kWrongPassword, "Authentication failed");
}

}  // namespace

// A stop needs a limit, so it is repeated until the last request has ended: the host must not be
// destroyed under one.
RequestManager::~RequestManager() {
  while (!stop(std::chrono::hours(1))) {
  }
}

bool RequestManager::stop(std::chrono::nanoseconds limit) {
  return server_.stop(limit, [] {});
}

asio::awaitable<void> RequestManager::serve(LoopbackServer::Socket socket) {
  if (server_.isStopping()) co_return;
  boost::beast::tcp_stream stream(std::move(socket));
  boost::beast::flat_buffer buffer;
  buffer.reserve(65536);  // requests are read in pieces of this size
  http::request_parser<Body> parser;
  parser.body_limit(kBodyLimit);
  stream.expires_after(kReadLimit);
  // Optional, so that the connection can cease to be a stranger before the coroutine ends.
  std::optional<LoopbackServer::Stranger> stranger(std::in_place, server_, stream);
  auto [readError, _] = co_await http::async_read_header(stream, buffer, parser, kResult);
  Result<> checked;
  if (!readError) checked = checkHeaders(parser.get());
  if (!readError && checked) {
    // Tells the server how much the stranger may send. A chunked body doesn't say its length, so
    // it counts as the largest allowed.
    stranger->willSend(parser.chunked() ? kBodyLimit : parser.content_length().value_or(0));
    std::tie(readError, _) = co_await http::async_read(stream, buffer, parser, kResult);
  }
  // A body that is too long gets an answer. After other errors, such as a closed connection or the
  // time limit, there is nobody to answer.
  if (readError == http::error::body_limit)
    checked = fail(APICall::errorDomain, -1, "the request is too long");
  else if (readError)
    co_return;

  Response response;
  const auto authenticator = checked ? verify(parser.get()) : fail(checked.error());
  if (authenticator) {
    if (!stream.socket().is_open()) co_return;  // closed because there were too many strangers
    stranger.reset();
    // Never expires by itself: the thread cancels it to wake the coroutine, so other connections
    // are served while the host works.
    asio::steady_timer answered(server_.context(), asio::steady_timer::time_point::max());
    // Uses the coroutine's locals by reference. That holds because the thread is joined at the end
    // of this block, before they go.
    const std::jthread thread([&] {
      response = respond(parser.get(), **authenticator);
      asio::post(server_.context(), [&] { answered.cancel(); });  // runs when the wait below has begun
    });
    co_await answered.async_wait(kResult);
  } else {
    stranger->wasRefused(authenticator.error());
    response = failure(authenticator.error());
  }
  response.keep_alive(false);
  response.prepare_payload();
  // Starts the clock anew, since the limit for reading may have run out while the host worked.
  stream.expires_after(kWriteLimit);
  if (const auto [error, _] = co_await http::async_write(stream, response, kResult); error) co_return;

  // Waits until the client has read the answer: closing while bytes of the client are on the way would destroy the
  // answer.
  boost::system::error_code error;
  // Ends only the sending side, which tells the client that the answer is complete. The loop then
  // discards what still comes until the client closes or the two seconds for all of it are over;
  // both arrive as an error.
  stream.socket().shutdown(asio::socket_base::shutdown_send, error);
  stream.expires_after(kGoodbyeLimit);
  while (!error) {
    buffer.clear();
    std::tie(error, std::ignore) = co_await stream.async_read_some(buffer.prepare(65536), kResult);
  }
}

// The comparison takes the same time wherever the secrets differ, so timing doesn't tell how much
// of a guess was right.
Result<> RequestManager::checkHeaders(const Request& request) const {
  const std::string_view sharedSecret = request[apiheader::kSharedSecret];
  if (!equalInConstantTime(bytesOf(sharedSecret), bytesOf(settings::kApiSharedSecret)))
    return fail(APICall::errorDomain, code::kRefused, "Access denied");
  if (!areFreshHeaders(request, server_.listeningSince())) return authenticationFailed();
  return {};
}

Result<std::shared_ptr<const APIAuthenticator>> RequestManager::verify(const Request& request) {
  // Asked for at each request, so a new password holds from the next one on. Sharing the ownership
  // keeps this key alive if the request replaces it.
  auto authenticator = TRY(host_.apiAuthenticator());
  if (!areSignedHeaders(request, *authenticator, request.body())) return authenticationFailed();
  return authenticator;
}

RequestManager::Response RequestManager::failure(const Error& error) {
  Response response(http::status::internal_server_error, 11);
  response.body() = json::write(error.toJSON());
  return response;
}

RequestManager::Response RequestManager::respond(const Request& request, const APIAuthenticator& authenticator) {
  Result<std::string> body;
  try {
    body = answer(request, authenticator);
  } catch (const std::exception& e) {  // one request must not end the backups that run
    body = fail(APICall::errorDomain, -1, fmt::format("internal error: {}", e.what()));
  }

  if (!body) {
    const std::string_view target = request.target();
    // The query is cut off, which keeps parameters out of the log.
    LOG_INFO("{} {:.100} failed: {}", std::string_view(request.method_string()), target.substr(0, target.find('?')),
             body.error());
    return failure(body.error());
  }
  Response response;
  const std::string date = std::to_string(wholeSecondsSince1970(now()));
  // Encryption comes first, because the signature covers the encrypted bytes. The date is signed
  // too, and must be the same text as in the header.
  response.body() = authenticator.encrypt(*std::move(body));
  response.set(apiheader::kDateSeconds, date);
  response.set(apiheader::kHMAC, authenticator.base64HMAC(date, bytesOf(response.body())));
  return response;
}

Result<std::string> RequestManager::answer(const Request& request, const APIAuthenticator& authenticator) {
  const Bytes body = request.body().empty() ? Bytes() : TRY(authenticator.decrypt(request.body()));
  APICall call = TRY(APICall::fromRequest(request.method_string(), request.target(), body));
  call.clientUUID = request[apiheader::kClientUUID];
  Json reply = TRY(host_.answer(call));
  switch (routeInfo(call.route).reply) {
    case RouteInfo::Reply::nothing:
      return "";
    case RouteInfo::Reply::json:
      return json::write(reply);
    case RouteInfo::Reply::bytes:
      // The host must have given a JSON string here. With another type this throws, and respond
      // makes an internal error of it.
      return std::move(reply.get_ref<std::string&>());
  }
  return "";
}

}  // namespace kiv
