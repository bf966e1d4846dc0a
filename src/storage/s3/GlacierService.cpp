/*
 * Turns operations on Glacier's vaults into HTTP requests and sends them through AWSService, whose
 * errors are passed on. Reading an archive takes two calls: initiateRetrievalJob() returns an id,
 * and outputOfJob() takes it once the job has ended.
 */
#include "storage/s3/GlacierService.h"

#include <fmt/format.h>

#include "core/base/Text.h"

namespace kiv {

// The "-" stands for the account that signs the request. Only the vault's name is escaped here:
// the rest may contain slashes that must stay, so callers escape the ids within it.
static CloudRequest vaultRequest(std::string method, const std::string& vaultName, const std::string& rest) {
  return {.method = std::move(method),
          .url = fmt::format("/-/vaults/{}/{}", stringByEscapingURLCharacters(vaultName), rest),
          .headers = {{"x-amz-glacier-version", "2012-06-01"}}};
}

Result<std::string> GlacierService::initiateRetrievalJob(const std::string& vaultName, const std::string& archiveId,
                                                         const std::string& snsTopicArn, OpDelegate* opDelegate) const {
  const std::string job = json::write(
      {{"Type", "archive-retrieval"}, {"ArchiveId", archiveId}, {"SNSTopic", snsTopicArn}, {"Tier", "Standard"}});
  CloudRequest initiate = vaultRequest("POST", vaultName, "jobs");
  initiate.body = bytesOf(job);
  const CloudReply reply = TRY(service_.send(std::move(initiate), opDelegate));
  std::string jobId = reply.header("x-amz-job-id");
  // The id comes in a header only. Without it the output could never be fetched, so even a
  // successful reply counts as a failure.
  if (jobId.empty()) return fail(errorDomain, -1, "missing x-amz-job-id header in response");
  return jobId;
}

Result<Bytes> GlacierService::outputOfJob(const std::string& vaultName, const std::string& jobId,
                                          DataTransferDelegate* dtd, OpDelegate* opDelegate) const {
  const std::string output = fmt::format("jobs/{}/output", stringByEscapingURLCharacters(jobId));
  CloudRequest request = vaultRequest("GET", vaultName, output);
  request.isDownload = true;
  return TRY(service_.send(std::move(request), opDelegate, dtd)).body;
}

Result<> GlacierService::deleteArchive(const std::string& vaultName, const std::string& archiveId,
                                       OpDelegate* opDelegate) const {
  // The id is escaped by itself, which keeps the slash after "archives" a separator.
  const std::string archive = "archives/" + stringByEscapingURLCharacters(archiveId);
  TRY(service_.send(vaultRequest("DELETE", vaultName, archive), opDelegate));
  return {};
}

}  // namespace kiv
