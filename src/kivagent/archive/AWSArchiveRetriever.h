#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "kivagent/archive/SNS.h"
#include "kivagent/archive/SQS.h"
#include "kivagent/restore/ArchiveRetriever.h"
#include "storage/s3/GlacierService.h"
#include "storage/s3/S3Service.h"

namespace kiv {

// Restores from S3, some of whose storage classes are archives, and from Glacier's vaults, where earlier versions kept
// files. What was requested can be downloaded hours later, and only for some time:
//
//   object of S3        a copy for 10 days; a read tells whether it is there
//   archive of a vault  a job's output for a day. When a job ends, its vault tells a topic (SNS), which feeds a queue
//                       (SQS). Both are made for one restore, and those who wait for archives look into the queue.
//
// Blobs that were packed into one archive share its output, which stays on this computer until the restore ends.
class AWSArchiveRetriever final : public ArchiveRetriever {
 public:
  static constexpr std::string_view errorDomain = "RestoreJobErrorDomain";

  // Null for storage locations without archives.
  static std::unique_ptr<ArchiveRetriever> make(const ArchivedBackupSet& set, CloudServices& services);
  // Discards the archives that killed agents have left on this computer. Call before the first restore.
  static void discardEarlierOutputs();

  AWSArchiveRetriever(const ArchivedBackupSet& set, CloudServices& services);

  bool needsRequests(std::string_view storageClass) const override;
  Result<> prepare(OpDelegate* opDelegate) override;
  bool request(const BlobLoc& blobLoc, OpDelegate* opDelegate) override;
  Result<ByteView> read(const BlobLoc& blobLoc, BufferSet& buffers, DataTransferDelegate* dtd,
                        OpDelegate* opDelegate) override;
  void finish() override;

  // After this time, an archive that is gone again, or was never announced, is requested once more.
  std::chrono::nanoseconds repeatsRequestsAfter = std::chrono::hours(20);

 private:
  // An object of S3 or an archive of a vault.
  struct Requested {
    Date time;
    std::optional<Error> refusal;
    std::string finishedJobId;  // of an archive that can be downloaded
    std::mutex downloading;     // whoever else needs the archive waits for its one download
  };
  struct Archive {
    std::string vaultName, id;
  };
  struct Vaults {
    SNS sns;
    SQS sqs;
    GlacierService glacier;
    std::string topicArn, queueURL;
  };

  static std::optional<Archive> archiveAt(std::string_view relativePath);
  Result<> ask(const BlobLoc& blobLoc, const std::optional<Archive>& archive, OpDelegate* opDelegate);

  Result<uint64_t> readArchive(const Archive& archive, const BlobLoc& blobLoc, Buffer& into, DataTransferDelegate* dtd,
                               OpDelegate* opDelegate);
  Result<Descriptor> openOutput(Requested& requested, const Archive& archive, const std::string& jobId,
                                DataTransferDelegate* dtd, OpDelegate* opDelegate);
  Requested* find(const std::string& key);
  void receiveNotices(OpDelegate* opDelegate);
  Result<> take(const std::string& notice);

  const ArchivedBackupSet set_;
  const std::string outputDirectory_;
  const S3Service s3_;
  S3Service::RetrievalTier tier_ = S3Service::RetrievalTier::standard;
  std::optional<Vaults> vaults_;  // not changed after prepare()

  std::mutex mutex_;                                // guards the two below, and all of Requested but `downloading`
  std::map<std::string, Requested> requested_;      // by the path of an object, or the id of an archive. Only grows
  std::chrono::steady_clock::time_point nextLook_;  // into the queue
};

}  // namespace kiv
