#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "core/base/DateFormats.h"
#include "core/crypto/Encoding.h"
#include "core/http/TestHTTPServer.h"
#include "storage/cloud/TestCloudStore.h"

// One server in the place of all cloud providers, which speaks as each of them does, breaks when told to, and can be
// asked what is left over.
//
//   TestCloud cloud;
//   auto& dropbox = cloud.add<TestDropbox>();
//   CloudServices services{clock, {}, cloud.url()};  // all requests go there, with the true host in "Host"
//   cloud.fail({.on = "/upload", .status = 503});
//   ...
//   EXPECT_THAT(dropbox.store.leftovers(), IsEmpty());
//
// To add a provider, derive a TestCloudService in the provider's own folder: which hosts it has, how it answers, how it
// refuses. storage/dropbox/TestDropbox.h is the smallest. Then name it in tests/testcloud/main.cpp, which is the same
// server as a program: whole agents and other clients reach it there.
namespace kiv {

// --- What services need to read requests and answer ---

inline std::string unescaped(std::string_view text, bool plusIsBlank = false) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '%' && i + 2 < text.size()) {
      result += static_cast<char>(hexStringToData(text.substr(i + 1, 2)).value_or(Bytes{'?'}).at(0));
      i += 2;
    } else {
      result += plusIsBlank && text[i] == '+' ? ' ' : text[i];
    }
  }
  return result;
}

// The fields of a query or a form body.
inline std::map<std::string, std::string> formFields(std::string_view text) {
  std::map<std::string, std::string> fields;
  while (!text.empty()) {
    const std::string_view field = text.substr(0, text.find('&'));
    text.remove_prefix(std::min(field.size() + 1, text.size()));
    const size_t equals = std::min(field.find('='), field.size());
    fields[unescaped(field.substr(0, equals), true)] =
        unescaped(field.substr(std::min(equals + 1, field.size())), true);
  }
  return fields;
}

inline std::string headerOf(const TestHTTPRequest& request, const std::string& name) {
  const auto found = request.headers.find(name);
  return found == request.headers.end() ? "" : found->second;
}

inline TestHTTPResponse jsonResponse(const Json& json, int status = 200) {
  return {.status = status, .body = json::write(json), .headers = {{"Content-Type", "application/json"}}};
}

// Gives the whole content, or the range that the request asks for.
inline TestHTTPResponse contentResponse(const TestHTTPRequest& request, const std::string& bytes) {
  TestHTTPResponse response{.body = bytes, .headers = {{"Content-Type", "application/octet-stream"}}};
  unsigned long long first = 0, last = 0;
  const int found = std::sscanf(headerOf(request, "Range").c_str(), "bytes=%llu-%llu", &first, &last);
  if (found < 1) return response;
  if (first >= bytes.size()) return {.status = 416};
  last = found == 2 ? std::min<unsigned long long>(last, bytes.size() - 1) : bytes.size() - 1;
  response.status = 206;
  response.body = bytes.substr(first, last - first + 1);
  response.headers["Content-Range"] = fmt::format("bytes {}-{}/{}", first, last, bytes.size());
  return response;
}

// A body of two parts: an object's bytes behind the JSON that describes it. Lines may end either way, as long as all
// do.
struct TestMultipartRelated {
  Json metadata;
  std::string bytes;
};
inline std::optional<TestMultipartRelated> multipartRelated(const std::string& contentType, std::string_view body) {
  const size_t mark = contentType.find("boundary=");
  if (!contentType.starts_with("multipart/related") || mark == contentType.npos) return {};
  std::string boundary = "--" + contentType.substr(mark + 9);
  std::erase(boundary, '"');
  if (!body.starts_with(boundary)) return {};
  const std::string lineEnd = body.substr(boundary.size()).starts_with("\r\n") ? "\r\n" : "\n";
  const size_t metadata = body.find(lineEnd + lineEnd) + 2 * lineEnd.size();
  const size_t second = body.find(lineEnd + boundary, metadata);
  const size_t content = body.find(lineEnd + lineEnd, second) + 2 * lineEnd.size();
  const size_t end = body.rfind(lineEnd + boundary + "--");
  if (second == body.npos || end == body.npos || content > end) return {};
  auto parsed = json::parse(body.substr(metadata, second - metadata));
  if (!parsed) return {};
  return TestMultipartRelated{*std::move(parsed), std::string(body.substr(content, end - content))};
}

// --- A service ---

class TestCloudService {
 public:
  virtual ~TestCloudService() = default;
  virtual bool hasHost(std::string_view host) const = 0;
  // Calls never overlap. Requests with a token that no longer holds don't get here.
  virtual TestHTTPResponse reply(const TestHTTPRequest& request) = 0;
  // A refusal in the service's own words.
  virtual TestHTTPResponse refusal(int status) const = 0;
  // The value of TestCloudFault::on for requests that carry an object's bytes.
  virtual std::string uploads() const = 0;

  TestCloudStore store;
  size_t pageSize = 1'000;                // of listings
  std::set<std::string> revoked;          // "Bearer" tokens that no longer hold: 401
  std::chrono::milliseconds lateness{0};  // of listings, at services that have late ones
};

// A fault of the service or the connection.
struct TestCloudFault {
  enum class Kind {
    refuse,     // with `status`, and nothing is done
    cutBefore,  // the line breaks before anything is done
    cutAfter,   // everything is done, and the line breaks before the reply
    silent,     // everything is done, and no reply comes
    cutBody,    // the line breaks in the middle of the reply's body
    shorten,    // the reply's body lacks its last byte, and doesn't say so
    damage,     // one byte of the request's body arrives as another one
  };

  std::string on;  // concerns requests with this in "POST content.dropboxapi.com/2/files/upload?..." or in a header
  int first = 1;   // begins with the first such request, or a later one
  int every = 0;   // and comes back every so many requests; 0: only once
  Kind kind = Kind::refuse;
  int status = 503;
  HTTPHeaders headers;              // added to those of the refusal, or in their place
  std::optional<std::string> body;  // in place of the service's own words

  int seen = 0;  // requests that matched
};
NLOHMANN_JSON_SERIALIZE_ENUM(TestCloudFault::Kind, {{TestCloudFault::Kind::refuse, "refuse"},
                                                    {TestCloudFault::Kind::cutBefore, "cutBefore"},
                                                    {TestCloudFault::Kind::cutAfter, "cutAfter"},
                                                    {TestCloudFault::Kind::silent, "silent"},
                                                    {TestCloudFault::Kind::cutBody, "cutBody"},
                                                    {TestCloudFault::Kind::shorten, "shorten"},
                                                    {TestCloudFault::Kind::damage, "damage"}})

// --- The server ---

class TestCloud final {
 public:
  explicit TestCloud(uint16_t port = 0) : server_([this](const auto& request) { return reply(request); }, port) {}

  // The service lives as long as the server.
  template <class Service>
  Service& add() {
    const std::lock_guard lock(mutex);
    auto service = std::make_unique<Service>();
    Service& added = *service;
    services_.push_back(std::move(service));
    return added;
  }

  std::string url() const { return server_.url(""); }
  std::vector<TestHTTPRequest> requests() const { return server_.requests(); }
  void fail(TestCloudFault fault) {
    const std::lock_guard lock(mutex);
    faults_.push_back(std::move(fault));
  }
  void failNoMore() {
    const std::lock_guard lock(mutex);
    faults_.clear();
  }

  std::atomic<std::chrono::milliseconds> delay{std::chrono::milliseconds(0)};  // of each reply; they wait side by side
  std::mutex mutex;  // held during each reply. A test that looks into a store while requests run holds it, too.

 private:
  TestHTTPResponse reply(const TestHTTPRequest& request) {
    const std::lock_guard lock(mutex);
    const std::string host = headerOf(request, "Host");
    TestCloudService* service = nullptr;
    for (const auto& candidate : services_)
      if (candidate->hasHost(host)) service = candidate.get();
    if (!service) return control(request);
    ++count_;
    TestHTTPResponse response = replyWithFaults(*service, request, host);
    response.delay = std::max(response.delay, delay.load());
    return response;
  }

  TestHTTPResponse replyWithFaults(TestCloudService& service, const TestHTTPRequest& request, const std::string& host) {
    using Kind = TestCloudFault::Kind;
    std::string line = fmt::format("{} {}{}?{}", request.method, host, request.path, request.query);
    if (!faults_.empty())
      for (const auto& [name, value] : request.headers) line += "\n" + value;
    const TestCloudFault* fault = nullptr;
    for (auto& candidate : faults_) {
      if (!line.contains(candidate.on)) continue;
      const int since = ++candidate.seen - candidate.first;
      if (since == 0 || (since > 0 && candidate.every && since % candidate.every == 0)) fault = &candidate;
    }
    if (!fault) return answer(service, request);
    if (fault->kind == Kind::cutBefore) return {.disconnect = true};
    if (fault->kind == Kind::refuse) {
      TestHTTPResponse response = service.refusal(fault->status);
      for (const auto& [name, value] : fault->headers) response.headers[name] = value;
      if (fault->body) response.body = *fault->body;
      return response;
    }
    if (fault->kind == Kind::damage) {
      TestHTTPRequest damaged = request;
      if (!damaged.body.empty()) damaged.body[damaged.body.size() / 2] ^= 1;
      return answer(service, damaged);
    }
    TestHTTPResponse response = answer(service, request);
    if (fault->kind == Kind::cutAfter) response.disconnect = true;
    if (fault->kind == Kind::silent) response.delay = std::chrono::minutes(10);
    if (fault->kind == Kind::cutBody) response.missing = (response.body.size() + 1) / 2;
    if (fault->kind == Kind::shorten && !response.body.empty()) response.body.pop_back();
    return response;
  }

  static TestHTTPResponse answer(TestCloudService& service, const TestHTTPRequest& request) {
    if (headerOf(request, "User-Agent").empty()) return service.refusal(429);  // SharePoint throttles nameless clients
    const std::string login = headerOf(request, "Authorization");
    if (login.starts_with("Bearer ") && service.revoked.contains(login.substr(7))) return service.refusal(401);
    return service.reply(request);
  }

  // For tests outside this process, which name no service's host:
  //   GET /count                      of requests to services so far
  //   GET /unmet                      how many of the faults nothing met
  //   GET /leftovers                  ["..."]
  //   PUT /faults [{"on", "first", "every", "kind", "status"}]    instead of those of before
  //   PUT /delay 50                   in milliseconds
  //   PUT /lateness 5000              of listings, in milliseconds
  //   PUT /revoked ["token"]
  TestHTTPResponse control(const TestHTTPRequest& request) {
    const auto body = json::parse(std::string_view(request.body)).value_or(Json());
    if (request.path == "/count") return jsonResponse(count_);
    if (request.path == "/unmet")
      return jsonResponse(std::ranges::count_if(faults_, [](const auto& fault) { return fault.seen < fault.first; }));
    if (request.path == "/leftovers") {
      Json all = Json::array();
      for (const auto& service : services_)
        for (const auto& leftover : service->store.leftovers()) all.push_back(leftover);
      return jsonResponse(all);
    }
    if (request.path == "/delay") {
      delay = std::chrono::milliseconds(body.get<int>());
    } else if (request.path == "/lateness") {
      for (const auto& service : services_) service->lateness = std::chrono::milliseconds(body.get<int>());
    } else if (request.path == "/revoked") {
      for (const auto& service : services_) service->revoked = body.get<std::set<std::string>>();
    } else if (request.path == "/faults") {
      faults_.clear();
      for (const auto& fault : body)
        faults_.push_back({.on = fault.value("on", ""),
                           .first = fault.value("first", 1),
                           .every = fault.value("every", 0),
                           .kind = fault.value("kind", TestCloudFault::Kind::refuse),
                           .status = fault.value("status", 503)});
    } else {
      return {.status = 404, .body = "no service has the host " + headerOf(request, "Host")};
    }
    return {};
  }

  std::vector<std::unique_ptr<TestCloudService>> services_;
  std::vector<TestCloudFault> faults_;
  size_t count_ = 0;
  TestHTTPServer server_;  // ends first
};

}  // namespace kiv
