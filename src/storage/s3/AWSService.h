#pragma once

#include <string>
#include <string_view>

#include "model/StorageLocation.h"
#include "storage/cloud/CloudClient.h"

namespace kiv {

// One of AWS's services other than S3, in the region and with the account of a storage location. Any number of threads.
class AWSService final {
 public:
  static constexpr std::string_view errorDomain = "AWSServiceErrorDomain";

  // The name is the one in the service's host: "sqs".
  AWSService(std::string_view name, const StorageLocation& location, const std::string& secretAccessKey,
             CloudServices& services);

  // The request's URL is only the path.
  Result<CloudReply> send(CloudRequest request, OpDelegate* opDelegate, DataTransferDelegate* dtd = nullptr) const;

 private:
  std::string url_;
  CloudClient client_;
};

}  // namespace kiv
