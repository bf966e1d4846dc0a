#pragma once

#include <strings.h>

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Date.h"
#include "core/http/DataTransferDelegate.h"
#include "core/io/WriteBuffer.h"

namespace kiv {

struct HeaderNameLess {
  bool operator()(const std::string& a, const std::string& b) const { return strcasecmp(a.c_str(), b.c_str()) < 0; }
};
using HTTPHeaders = std::map<std::string, std::string, HeaderNameLess>;

// The body of a request, in three parts, so that an object needn't be copied to put a frame around it.
struct HTTPBody {
  HTTPBody() = default;
  HTTPBody(ByteView content) : content(content) {}
  HTTPBody(const Bytes& content) : content(content) {}
  HTTPBody(ByteView head, ByteView content, ByteView tail) : head(head), content(content), tail(tail) {}

  uint64_t size() const { return head.size() + content.size() + tail.size(); }

  ByteView head, content, tail;
};

// One HTTP request and its reply. The calling thread does the work; any number of threads may run transactions, each
// its own. Connections stay open behind the scenes and serve later transactions to the same host.
class HTTPTransactionImpl final {
 public:
  // Set in the error of a request that has timed out before it could be sent, as when the line to the server is cut.
  static constexpr const char* kWasNotSent = "requestWasNotSent";

  // The reply's body goes into the buffer, which must outlive the transaction. The body of a refusal goes to refusal().
  HTTPTransactionImpl(std::string url, std::string method, WriteBuffer& responseBuffer);

  void setRequestHeader(std::string value, const std::string& forKey) { requestHeaders_[forKey] = std::move(value); }
  void setRequestHostHeader();  // for requests that sign this header; every request carries one anyway
  void setRFC2616DateRequestHeader(Date date);
  // Linux doesn't know which networks are constrained or expensive: the permissions only keep connections apart.
  void setAllowConstrainedNetworkAccess(bool allow) { allowConstrainedNetworkAccess_ = allow; }
  void setAllowExpensiveNetworkAccess(bool allow) { allowExpensiveNetworkAccess_ = allow; }

  void setFollowRedirects(bool follow) { followRedirects_ = follow; }  // a signature doesn't hold for another address
  // For requests to the computer itself: no proxy sees them, and no redirect leads them away.
  void setStayOnThisComputer(bool stay) { stayOnThisComputer_ = stay; }

  const std::string& url() const { return url_; }
  const std::string& requestMethod() const { return method_; }
  const HTTPHeaders& requestHeaders() const { return requestHeaders_; }
  std::string requestPathInfo() const;  // percent-encoded in one way, however the URL does it
  std::optional<std::string> requestQueryString() const;

  // Succeeds when a reply has arrived, whatever its status. Failures are URL-loading errors: url::kTimedOut when
  // nothing moved for the time-out, url::kCancelled when the delegate refused to go on. The exception is a reply that
  // is longer than a fixed response buffer: that is the buffer's own error, -49.
  Result<> executeTransaction(const HTTPBody& body = {}, DataTransferDelegate* delegate = nullptr,
                              double timeoutSeconds = 90);

  int responseCode() const { return responseCode_; }  // 0 without a reply
  const HTTPHeaders& responseHeaders() const { return responseHeaders_; }
  // Upper and lower case are the same in a key.
  std::optional<std::string> responseHeaderForKey(const std::string& key) const;
  std::optional<std::string> responseContentType() const { return responseHeaderForKey("Content-Type"); }
  // The body of a reply with a status of 400 or more. The caller's buffer is made for an object and may be too small.
  const Bytes& refusal() const { return refusal_; }

 private:
  Result<> run(const HTTPBody& body, DataTransferDelegate* delegate, double timeoutSeconds);

  std::string url_;
  std::string method_;
  WriteBuffer& responseBuffer_;
  bool allowConstrainedNetworkAccess_ = true;
  bool allowExpensiveNetworkAccess_ = true;
  bool followRedirects_ = true;
  bool stayOnThisComputer_ = false;
  HTTPHeaders requestHeaders_;
  HTTPHeaders responseHeaders_;
  Bytes refusal_;
  int responseCode_ = 0;
};

}  // namespace kiv
