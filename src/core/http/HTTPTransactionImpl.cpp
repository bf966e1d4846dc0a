#include "core/http/HTTPTransactionImpl.h"

#include <curl/curl.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "core/base/DateFormats.h"
#include "core/base/ZoLog.h"
#include "core/http/URL.h"
#include "core/io/Descriptor.h"

namespace kiv {
namespace {

using Clock = std::chrono::steady_clock;

struct CurlDeleter {
  void operator()(CURL* curl) const { curl_easy_cleanup(curl); }
  void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};

// The idle curl handles, which keep their connections open.
class URLSession {
 public:
  struct Handle {
    std::unique_ptr<CURL, CurlDeleter> curl;
    std::string authority;  // the host and port that its connection leads to
  };

  // One session per pair of permissions, so that a connection made with more permissions never serves a request with
  // fewer.
  static URLSession& shared(bool allowConstrained, bool allowExpensive) {
    static URLSession sessions[2][2];
    return sessions[allowConstrained][allowExpensive];
  }

  // Called before the first handle is made, so that at exit the handles go before the libraries that curl uses.
  URLSession() { curl_global_init(CURL_GLOBAL_DEFAULT); }

  Handle take(std::string_view authority) {
    const std::lock_guard lock(mutex_);
    // After a fork, two processes on one connection would mix up their replies. The child forgets the handles without
    // closing them, which would end the connections for its parent, too.
    if (owner_ != getpid()) {
      for (auto& handle : idle_) (void)handle.curl.release();
      idle_.clear();
      owner_ = getpid();
    }
    if (idle_.empty()) return {std::unique_ptr<CURL, CurlDeleter>(curl_easy_init()), std::string(authority)};
    const auto same = std::ranges::find(idle_.rbegin(), idle_.rend(), authority, &Handle::authority);
    const auto chosen = same == idle_.rend() ? idle_.begin() : std::prev(same.base());
    Handle handle = std::move(*chosen);
    idle_.erase(chosen);
    handle.authority = authority;
    return handle;
  }

  void giveBack(Handle handle) {
    curl_easy_reset(handle.curl.get());  // keeps connections
    const std::lock_guard lock(mutex_);
    idle_.push_back(std::move(handle));
  }

 private:
  std::mutex mutex_;
  std::vector<Handle> idle_;  // the last used at the end
  pid_t owner_ = getpid();
};

// Connecting a datagram socket looks the route up and sends nothing.
bool hasDefaultRoute() {
  const auto connects = [](const auto& address, int family) {
    const Descriptor socket(::socket(family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    return connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  };
  // Addresses kept for documentation: nobody has a route of their own to them.
  const sockaddr_in v4{.sin_family = AF_INET, .sin_port = htons(443), .sin_addr = {htonl(0xC0000201)}};
  const sockaddr_in6 v6{.sin6_family = AF_INET6, .sin6_port = htons(443), .sin6_addr = {{{0x20, 0x01, 0x0d, 0xb8}}}};
  return connects(v4, AF_INET) || connects(v6, AF_INET6);
}

// These URL-loading codes decide about retries.
int64_t errorCode(CURLcode code, long systemError) {
  switch (code) {
    case CURLE_COULDNT_RESOLVE_PROXY:
    case CURLE_COULDNT_RESOLVE_HOST:
      return hasDefaultRoute() ? url::kHostNotFound : url::kOffline;
    case CURLE_COULDNT_CONNECT:
      return systemError == ENETUNREACH ? url::kOffline : url::kCannotConnect;
    case CURLE_OPERATION_TIMEDOUT:
      return url::kTimedOut;
    case CURLE_HTTP2:
    case CURLE_PARTIAL_FILE:
    case CURLE_GOT_NOTHING:
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:
    case CURLE_HTTP2_STREAM:
      return url::kConnectionLost;
    case CURLE_WEIRD_SERVER_REPLY:
    case CURLE_UNSUPPORTED_PROTOCOL:  // what curl makes of a reply without a status line
      return url::kBadReply;
    case CURLE_TOO_MANY_REDIRECTS:
      return url::kTooManyRedirects;
    case CURLE_PEER_FAILED_VERIFICATION:
      return url::kUntrustedServer;
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_SSL_CERTPROBLEM:
    case CURLE_SSL_CIPHER:
    case CURLE_SSL_ENGINE_INITFAILED:
    case CURLE_SSL_CACERT_BADFILE:
    case CURLE_SSL_ISSUER_ERROR:
    case CURLE_SSL_PINNEDPUBKEYNOTMATCH:
    case CURLE_SSL_INVALIDCERTSTATUS:
      return url::kTLSFailed;
    case CURLE_SSL_CLIENTCERT:
      return url::kClientCertificateRefused;
    case CURLE_URL_MALFORMAT:
      return url::kMalformed;
    default:
      return -1;
  }
}

constexpr size_t kMostOfRefusal = 1 << 20;
constexpr size_t kMostOfHeaders = 1 << 20;  // of all replies to one request, with their trailers

// One request while it runs. Everything happens on the thread that performs it.
class URLTask {
 public:
  URLTask(CURL* curl, const HTTPBody& body, WriteBuffer& responseBuffer, Bytes& refusal, DataTransferDelegate* delegate,
          double timeoutSeconds)
      : curl_(curl),
        body_(body),
        responseBuffer_(responseBuffer),
        refusal_(refusal),
        delegate_(delegate),
        timeout_(timeoutSeconds) {
    if (delegate)
      if (const auto throttle = delegate->dataTransferDelegateHTTPThrottle())
        bytesPerSecond_ = throttle->bytesPerSecond();

    curl_easy_setopt(curl, CURLOPT_HEADERDATA, this);
    curl_easy_setopt(
        curl, CURLOPT_HEADERFUNCTION, +[](char* line, size_t, size_t length, URLTask* task) {
          return task->didReceiveHeader({line, length}) ? length : CURL_WRITEFUNC_ERROR;
        });
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, this);
    curl_easy_setopt(
        curl, CURLOPT_WRITEFUNCTION, +[](char* data, size_t, size_t length, URLTask* task) {
          return task->didReceiveData(bytesOf({data, length})) ? length : CURL_WRITEFUNC_ERROR;
        });
    curl_easy_setopt(curl, CURLOPT_READDATA, this);
    curl_easy_setopt(
        curl, CURLOPT_READFUNCTION,
        +[](char* into, size_t, size_t maxLength, URLTask* task) { return task->readBody(into, maxLength); });
    curl_easy_setopt(curl, CURLOPT_SEEKDATA, this);
    curl_easy_setopt(
        curl, CURLOPT_SEEKFUNCTION, +[](URLTask* task, curl_off_t offset, int) {
          task->restartBody(static_cast<size_t>(offset));
          return CURL_SEEKFUNC_OK;
        });
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, this);
    curl_easy_setopt(
        curl, CURLOPT_XFERINFOFUNCTION,
        +[](URLTask* task, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
          return task->shouldContinue(received, sent) ? 0 : 1;
        });
  }

  Result<HTTPHeaders> perform() {
    char text[CURL_ERROR_SIZE] = {};
    curl_easy_setopt(curl_, CURLOPT_ERRORBUFFER, text);
    const CURLcode code = curl_easy_perform(curl_);
    if (code != CURLE_OK && !error_ && refusal_.size() < kMostOfRefusal) {
      long systemError = 0;
      curl_easy_getinfo(curl_, CURLINFO_OS_ERRNO, &systemError);
      error_ = Error(kURLErrorDomain, errorCode(code, systemError), *text ? text : curl_easy_strerror(code));
    }
    curl_off_t sent = 0;
    curl_easy_getinfo(curl_, CURLINFO_SIZE_UPLOAD_T, &sent);
    didSendBodyData(sent);
    if (!error_) return std::move(responseHeaders_);
    long requestSize = 0;
    curl_easy_getinfo(curl_, CURLINFO_REQUEST_SIZE, &requestSize);
    const bool wasNotSent = error_->code() == url::kTimedOut && requestSize == 0;
    return fail(wasNotSent ? error_->with(HTTPTransactionImpl::kWasNotSent, int64_t{1}) : *error_);
  }

 private:
  bool didReceiveHeader(std::string_view line) {
    if ((headerBytes_ += line.size()) > kMostOfHeaders) {
      error_ = Error(kURLErrorDomain, errorCode(CURLE_WEIRD_SERVER_REPLY, 0), "The headers of the reply have no end.");
      return false;
    }
    lastProgress_ = Clock::now();
    if (line.starts_with("HTTP/")) {  // a new reply, perhaps after a redirect
      responseHeaders_.clear();
      responseBuffer_.reset();
      refusal_.clear();
      return true;
    }
    const size_t colon = line.find(':');
    if (colon == line.npos) return true;
    std::string_view value = line.substr(colon + 1);
    value.remove_prefix(std::min(value.find_first_not_of(" \t"), value.size()));
    value = value.substr(0, value.find_last_not_of(" \t\r\n") + 1);
    auto& held = responseHeaders_[std::string(line.substr(0, colon))];
    held.append(held.empty() ? "" : ", ").append(value);
    return true;
  }

  bool didReceiveData(ByteView data) {
    long status = 0;
    curl_easy_getinfo(curl_, CURLINFO_RESPONSE_CODE, &status);
    if (status >= 400) {
      data = data.first(std::min(data.size(), kMostOfRefusal - refusal_.size()));
      refusal_.insert(refusal_.end(), data.begin(), data.end());
      return refusal_.size() < kMostOfRefusal;  // at the limit the transfer ends: the rest may have no end
    }
    const auto appended = responseBuffer_.appendBytes(data);
    if (!appended) error_ = appended.error();
    return appended.has_value();
  }

  size_t readBody(char* into, size_t maxLength) {
    if (bytesPerSecond_) maxLength = std::min<uint64_t>(maxLength, bytesPerSecond_ / 10);
    ByteView piece;
    size_t begin = 0;
    for (const ByteView part : {body_.head, body_.content, body_.tail}) {
      if (bodyOffset_ < begin + part.size()) {
        piece = part.subspan(bodyOffset_ - begin);
        break;
      }
      begin += part.size();
    }
    piece = piece.first(std::min(maxLength, piece.size()));
    std::ranges::copy(piece, into);
    bodyOffset_ += piece.size();
    return piece.size();
  }

  void restartBody(size_t offset) {
    bodyOffset_ = offset;
    reportedBytes_ = 0;
    if (delegate_) delegate_->dataTransferDidRestart();
  }

  bool didSendBodyData(curl_off_t sent) {
    if (!delegate_ || sent <= reportedBytes_) return true;
    const auto result = delegate_->dataTransferDidUploadBytes(static_cast<uint64_t>(sent - reportedBytes_));
    reportedBytes_ = sent;
    return goesOn(result);
  }

  bool goesOn(const Result<>& delegateAnswer) {
    lastQuestion_ = Clock::now();
    if (!delegateAnswer && !error_) {
      LOG_DEBUG("canceling HTTP task: {}", delegateAnswer.error());
      error_ = Error(kURLErrorDomain, url::kCancelled, "cancelled");
    }
    return delegateAnswer.has_value();
  }

  bool shouldContinue(curl_off_t received, curl_off_t sent) {
    if (received != received_ || sent != sent_) {
      received_ = received;
      sent_ = sent;
      if (!didSendBodyData(sent)) return false;
      lastProgress_ = Clock::now();  // after the delegate, which may have taken its time
    }
    if (delegate_ && Clock::now() - lastQuestion_ > std::chrono::milliseconds(500)) {
      // The delegate must be asked even while a server is silent, or sends without end. Its own time doesn't count as
      // silence.
      const auto before = Clock::now();
      if (!goesOn(delegate_->dataTransferShouldContinue())) return false;
      lastProgress_ += Clock::now() - before;
    }
    if (Clock::now() - lastProgress_ < timeout_) return true;
    error_ = Error(kURLErrorDomain, url::kTimedOut, "The request timed out.");
    return false;
  }

  CURL* curl_;
  const HTTPBody& body_;
  WriteBuffer& responseBuffer_;
  Bytes& refusal_;
  DataTransferDelegate* delegate_;
  std::chrono::duration<double> timeout_;  // without any progress
  uint64_t bytesPerSecond_ = 0;            // 0: no limit

  HTTPHeaders responseHeaders_;
  size_t headerBytes_ = 0;
  std::optional<Error> error_;  // why the request was broken off
  size_t bodyOffset_ = 0;
  Clock::time_point lastProgress_ = Clock::now(), lastQuestion_ = lastProgress_;  // when the delegate was last asked
  curl_off_t received_ = 0;
  curl_off_t sent_ = 0;
  curl_off_t reportedBytes_ = 0;
};

}  // namespace

HTTPTransactionImpl::HTTPTransactionImpl(std::string url, std::string method, WriteBuffer& responseBuffer)
    : url_(std::move(url)), method_(std::move(method)), responseBuffer_(responseBuffer) {}

void HTTPTransactionImpl::setRequestHostHeader() {
  const URL url(url_);
  if (url.host)
    setRequestHeader(url.authority(), "Host");
  else
    LOG_ERROR("url host is nil: {}", url.withoutQuery());
}

void HTTPTransactionImpl::setRFC2616DateRequestHeader(Date date) {
  setRequestHeader(RFC2616DateFormatter::rfc2616StringFromDate(date), "Date");
}

std::string HTTPTransactionImpl::requestPathInfo() const {
  std::string encoded;
  for (const char c : percentDecoded(URL(url_).path)) {
    if (isalnum(static_cast<unsigned char>(c)) || (c && strchr("!$&'()*+,-./:=@_~", c)))
      encoded += c;
    else
      encoded += fmt::format("%{:02X}", static_cast<unsigned char>(c));
  }
  return encoded;
}

std::optional<std::string> HTTPTransactionImpl::requestQueryString() const {
  return URL(url_).query;
}

std::optional<std::string> HTTPTransactionImpl::responseHeaderForKey(const std::string& key) const {
  const auto found = responseHeaders_.find(key);
  return found == responseHeaders_.end() ? std::nullopt : std::optional(found->second);
}

Result<> HTTPTransactionImpl::executeTransaction(const HTTPBody& body, DataTransferDelegate* delegate,
                                                 double timeoutSeconds) {
  responseCode_ = 0;
  responseHeaders_.clear();
  refusal_.clear();
  auto result = run(body, delegate, timeoutSeconds);
  if (!result) LOG_DEBUG("{} {}: {}", method_, URL(url_).withoutQuery(), result.error());
  if (delegate) delegate->dataTransferDidCompleteWithError(result ? nullptr : &result.error());
  return result;
}

Result<> HTTPTransactionImpl::run(const HTTPBody& body, DataTransferDelegate* delegate, double timeoutSeconds) {
  const URL parsed(url_);
  std::unique_ptr<curl_slist, CurlDeleter> headers;
  const auto addHeader = [&](const std::string& line) {
    headers.reset(curl_slist_append(headers.release(), line.c_str()));
  };
  addHeader("Expect:");  // waiting for "100 Continue" costs a second at servers that ignore it
  if (!requestHeaders_.contains("Content-Type")) addHeader("Content-Type:");
  for (const auto& [name, value] : requestHeaders_) {
    if ((name + value).find_first_of("\r\n") != std::string::npos)
      return fail("HTTPTransactionErrorDomain", -1, "line break in request header " + name);
    // Curl writes the length itself, because it knows when a redirect drops the body.
    if (strcasecmp(name.c_str(), "Content-Length") == 0) continue;
    addHeader(value.empty() ? name + ";" : name + ": " + value);
  }

  URLSession& session = URLSession::shared(allowConstrainedNetworkAccess_, allowExpensiveNetworkAccess_);
  auto handle = session.take(parsed.authority());
  CURL* curl = handle.curl.get();
  curl_easy_setopt(curl, CURLOPT_URL, url_.c_str());
  curl_easy_setopt(curl, CURLOPT_PATH_AS_IS, 1L);  // names of stored objects may contain "/../"
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers.get());
  curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, followRedirects_ && !stayOnThisComputer_ ? 1L : 0L);
  if (stayOnThisComputer_) curl_easy_setopt(curl, CURLOPT_PROXY, "");
  curl_easy_setopt(curl, CURLOPT_MAXREDIRS, 20L);
  curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
  // Curl alone would let child processes inherit its connections.
  curl_easy_setopt(
      curl, CURLOPT_OPENSOCKETFUNCTION, +[](void*, curlsocktype, curl_sockaddr* address) {
        return ::socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
      });
  // One request at a time has nothing to gain from HTTP/2 and its flow control.
  curl_easy_setopt(curl, CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
  curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(timeoutSeconds * 1000));

  std::string_view curlsMethod = "GET";
  if (method_ == "HEAD") {
    curl_easy_setopt(curl, CURLOPT_NOBODY, 1L);
    curlsMethod = "HEAD";
  } else if (method_ == "POST") {
    curl_easy_setopt(curl, CURLOPT_POST, 1L);
    curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
    curlsMethod = "POST";
  } else if (method_ == "PUT" || body.size()) {
    curl_easy_setopt(curl, CURLOPT_UPLOAD, 1L);
    curl_easy_setopt(curl, CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(body.size()));
    curlsMethod = "PUT";
  }
  // For other methods only: curl keeps a custom method through every redirect, even where it should go on with GET.
  if (method_ != curlsMethod) curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, method_.c_str());

  URLTask task(curl, body, responseBuffer_, refusal_, delegate, timeoutSeconds);
  auto result = task.perform();
  if (result) {
    long status = 0;
    const char* address = "";
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    curl_easy_getinfo(curl, CURLINFO_PRIMARY_IP, &address);
    LOG_DEBUG("remote address for host {} is {} (protocol http/1.1)", parsed.host.value_or(""), address);
    responseCode_ = static_cast<int>(status);
    responseHeaders_ = *std::move(result);
  }
  session.giveBack(std::move(handle));
  if (result) return {};
  if (result.error().isErrorWithDomain(kURLErrorDomain, url::kCannotConnect))
    return fail(result.error().errorWithModifiedDescription(
        fmt::format("Could not connect to the server: {}", parsed.host.value_or(""))));
  return fail(std::move(result).error());
}

}  // namespace kiv
