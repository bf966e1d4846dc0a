#pragma once

#include <string>

#include "storage/s3/AWSService.h"

namespace kiv {

// Glacier's vaults, in which earlier versions kept backups. An archive is read by a job that takes hours; its output
// can then be downloaded for a day. Any number of threads.
class GlacierService final {
 public:
  static constexpr std::string_view errorDomain = "GlacierServiceErrorDomain";

  GlacierService(const StorageLocation& location, const std::string& secretAccessKey, CloudServices& services)
      : service_("glacier", location, secretAccessKey, services) {}

  // Returns the job's id. The topic is told when the job ends.
  Result<std::string> initiateRetrievalJob(const std::string& vaultName, const std::string& archiveId,
                                           const std::string& snsTopicArn, OpDelegate* opDelegate) const;
  // The whole archive; not found (-2) when the job's output is gone.
  Result<Bytes> outputOfJob(const std::string& vaultName, const std::string& jobId, DataTransferDelegate* dtd,
                            OpDelegate* opDelegate) const;
  Result<> deleteArchive(const std::string& vaultName, const std::string& archiveId, OpDelegate* opDelegate) const;

 private:
  const AWSService service_;
};

}  // namespace kiv
