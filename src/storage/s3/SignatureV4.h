#pragma once

#include <string>

#include "core/base/Date.h"
#include "storage/cloud/CloudClient.h"

namespace kiv {

// Signs requests to the services of AWS, and to others that speak S3. The URL is signed as it stands, and must have
// each component of the path escaped once, the query ordered by its keys, and "key=" for keys without a value.
struct SignatureV4 {
  static constexpr const char* kContentHash = "x-amz-content-sha256";

  std::string accessKeyId;
  std::string secretAccessKey;
  std::string regionName;
  std::string service = "s3";

  // Hashes the body, unless the request has kContentHash already. Set it in requests that are repeated, so that the
  // body is hashed only once.
  void sign(CloudRequest& request, Date date) const;
  static std::string contentHash(const HTTPBody& body);

  CloudClient::Authorise authorise() const;  // for a CloudClient
};

}  // namespace kiv
