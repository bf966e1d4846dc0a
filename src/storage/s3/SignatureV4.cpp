#include "storage/s3/SignatureV4.h"

#include <fmt/format.h>

#include "core/base/DateFormats.h"
#include "core/base/Text.h"
#include "core/crypto/Digest.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/HMAC.h"
#include "core/http/URL.h"

namespace kiv {
namespace {

std::string sha256(std::initializer_list<ByteView> message) {
  return hexStringWithData(Digest::of(Digest::Kind::sha256, message));
}

}  // namespace

std::string SignatureV4::contentHash(const HTTPBody& body) {
  return sha256({body.head, body.content, body.tail});
}

void SignatureV4::sign(CloudRequest& request, Date date) const {
  const std::string time = ISO8601Date::basicDateTimeStringFromDate(date);
  request.headers["x-amz-date"] = time;
  if (!request.headers.contains(kContentHash)) request.headers[kContentHash] = contentHash(request.body);

  const URL url(request.url);
  // Other headers are not signed, because whatever stands between here and the service may change them.
  std::map<std::string, std::string> headers{{"host", url.authority()}};
  for (const auto& [name, value] : request.headers)
    if (const std::string key = lowercase(name); key.starts_with("x-amz-") || key == "content-md5")
      headers[key] = value;
  std::string lines, names;
  for (const auto& [name, value] : headers) {
    lines += fmt::format("{}:{}\n", name, value);
    names += (names.empty() ? "" : ";") + name;
  }
  const std::string canonical = fmt::format("{}\n{}\n{}\n{}\n{}\n{}", request.method, url.path, url.query.value_or(""),
                                            lines, names, request.headers[kContentHash]);

  const std::string day = time.substr(0, 8);
  const std::string scope = fmt::format("{}/{}/{}/aws4_request", day, regionName, service);
  auto key = hmacSHA256(bytesOf("AWS4" + secretAccessKey), {bytesOf(day)});
  for (const std::string_view part : {std::string_view(regionName), std::string_view(service), {"aws4_request"}})
    key = hmacSHA256(key, {bytesOf(part)});
  const std::string toSign = fmt::format("AWS4-HMAC-SHA256\n{}\n{}\n{}", time, scope, sha256({bytesOf(canonical)}));
  request.headers["Authorization"] =
      fmt::format("AWS4-HMAC-SHA256 Credential={}/{},SignedHeaders={},Signature={}", accessKeyId, scope, names,
                  hexStringWithData(hmacSHA256(key, {bytesOf(toSign)})));
}

CloudClient::Authorise SignatureV4::authorise() const {
  return [signer = *this](CloudRequest& request, OpDelegate*) -> Result<> {
    signer.sign(request, now());
    return {};
  };
}

}  // namespace kiv
