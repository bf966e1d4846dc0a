/*
 * Gives the API tests both ends of a connection. The host's key and answers can be replaced by the
 * test, and the client encrypts, signs, sends and checks as the protocol wants, in steps that a
 * test can also use singly to break a rule. Both ends begin with the same key, so they understand
 * each other until a test changes one of them. The client blocks, and opens a new connection for
 * every request it sends.
 */
#pragma once

#include <boost/asio/connect.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <functional>

#include "kivagent/api/APIHost.h"

// A host whose answers the test gives, and a client that can misbehave.
namespace kiv {

// The mutex guards the key, which a server's thread may fetch while the test replaces it. The
// handler has no such guard, so set it while no request is under way.
class TestHost final : public APIHost {
 public:
  Result<std::shared_ptr<const APIAuthenticator>> apiAuthenticator() override {
    const std::lock_guard lock(mutex_);
    return authenticator_;
  }
  Result<Json> answer(const APICall& call) override { return handler(call); }

  void setKey(uint8_t fill) {
    const std::lock_guard lock(mutex_);
    authenticator_ = keyOf(fill);
  }
  static std::shared_ptr<const APIAuthenticator> keyOf(uint8_t fill) {
    return std::make_shared<const APIAuthenticator>(APIAuthenticator::withDerivedAppPassword(Bytes(64, fill)).value());
  }

  std::function<Result<Json>(const APICall&)> handler = [](const APICall&) { return Json(); };

 private:
  std::mutex mutex_;
  std::shared_ptr<const APIAuthenticator> authenticator_ = keyOf(1);
};

struct TestClient {
  using Response = boost::beast::http::response<boost::beast::http::string_body>;
  using Request = boost::beast::http::request<boost::beast::http::string_body>;

  int32_t port = 0;
  std::shared_ptr<const APIAuthenticator> key = TestHost::keyOf(1);

  // The clock error goes into the date before the signature is made, so the HMAC still fits and
  // only the check of the date can refuse the request: at 1000, an error of -10 signs 990.
  static void sign(boost::beast::http::fields& headers, const APIAuthenticator& key, std::string_view body = {},
                   int64_t clockError = 0) {
    const std::string date = std::to_string(wholeSecondsSince1970(now()) + clockError);
    headers.set(apiheader::kDateSeconds, date);
    headers.set(apiheader::kHMAC, key.base64HMAC(date, bytesOf(body)));
  }

  static boost::asio::ip::tcp::socket connect(boost::asio::io_context& context, int32_t port) {
    boost::asio::ip::tcp::socket socket(context);
    socket.connect({boost::asio::ip::address_v4::loopback(), static_cast<uint16_t>(port)});
    return socket;
  }

  Request request(std::string_view method, std::string_view target, std::string_view body = {}) const {
    Request request;
    request.method_string(method);
    request.target(target);
    // Encrypted before it is signed, because the signature covers the body as it is sent. A GET
    // drops the given body, so its signature covers the date and an empty body, as that of a push
    // handshake does.
    if (method != "GET") request.body() = key->encrypt(std::string(body));
    request.set(apiheader::kSharedSecret, settings::kApiSharedSecret);
    sign(request, *key, request.body());
    return request;
  }

  // Works on its own copy, whose length headers are set only here. So a test can alter a signed
  // request and still send a well-formed message.
  Response send(Request request) const {
    boost::asio::io_context context;
    auto socket = connect(context, port);
    request.prepare_payload();
    boost::system::error_code ignored;  // the answer may come before the end of the request
    boost::beast::http::write(socket, request, ignored);
    boost::beast::flat_buffer buffer;
    boost::beast::http::response_parser<boost::beast::http::string_body> parser;
    // The parser's default limit would turn a very large answer into an error.
    parser.body_limit(boost::none);
    // Without an error code this throws, so a connection that ends without an answer fails the
    // test.
    boost::beast::http::read(socket, buffer, parser);
    return parser.release();
  }

  // The decrypted answer, or the error with which the request failed.
  Result<std::string> call(std::string_view method, std::string_view target, std::string_view body = "{}") const {
    const Response response = send(request(method, target, body));
    // An error comes as plain JSON, so it has to leave before the signature check and the
    // decryption.
    if (response.result_int() != 200) return fail(errorOf(response));
    const auto encrypted = bytesOf(response.body());
    if (!key->isValidHMAC(response[apiheader::kHMAC], response[apiheader::kDateSeconds], encrypted))
      return fail("TestClientErrorDomain", -1, "the answer is signed with another key");
    const Bytes plain = TRY(key->decrypt(encrypted));
    return std::string(textOf(plain));
  }

  // Also copes with a body that isn't JSON, or is JSON but no error: the body then becomes part of
  // a substitute error, where a failing test shows it.
  static Error errorOf(const Response& response) {
    const auto json = json::parse(response.body());
    const auto error = json ? Error::fromJSON(*json) : std::nullopt;
    return error.value_or(Error("TestClientErrorDomain", -1, "not an error: " + response.body()));
  }
};

}  // namespace kiv
