#pragma once

#include <optional>
#include <string>

#include "storage/ItemFS.h"
#include "storage/cloud/CloudClient.h"

namespace kiv {

// The maker's own storage service. It manages the buckets; a path is "/BUCKET/name/with/slashes", and there are no
// directories. All requests go to one address, and a header says what they want. Any number of threads.
class KivPremiumStorage final {
 public:
  static constexpr std::string_view kErrorDomain = "KivPremiumStorageErrorDomain";
  static constexpr std::string_view kRequestErrorDomain = "VEZRequestErrorDomain";  // what the service refused

  // Who asks. The service wants both of them with each request.
  struct Account {
    std::string gcsCreds;        // the password of the storage location
    std::string computerSerial;  // see ComputerIdentity
  };

  // `url` is that of the account's region.
  KivPremiumStorage(CloudServices& services, const StorageLocationOptions& options, Account account, std::string url);

  static Result<std::string> urlForRegionName(const std::string& regionName, const ServiceSettings& settings);

  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, OpDelegate* opDelegate) const;
  Result<Item> itemAtPath(const std::string& path, OpDelegate* opDelegate) const;
  // As the service sent them. Without a range, the whole object.
  Result<Bytes> contentsOfRange(std::optional<ByteRange> range, const std::string& path, OpDelegate* opDelegate) const;
  Result<Item> createFile(ByteView contents, const std::string& path, DataTransferDelegate* dtd,
                          OpDelegate* opDelegate) const;
  Result<> removeFileAtPath(const std::string& path, OpDelegate* opDelegate) const;

 private:
  // `more` is what the command takes besides the object's place.
  Result<CloudReply> call(const char* command, const std::string& path, OpDelegate* opDelegate, Json more = {}) const;

  const Account account_;
  const std::string url_;
  const CloudClient client_;
};

}  // namespace kiv
