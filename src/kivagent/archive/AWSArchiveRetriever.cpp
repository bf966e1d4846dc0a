#include "kivagent/archive/AWSArchiveRetriever.h"

#include <fcntl.h>
#include <sys/mman.h>

#include <algorithm>
#include <filesystem>

#include "core/base/KivAgentConstants.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"
#include "core/io/FDInputStream.h"
#include "core/io/FDOutputStream.h"
#include "core/io/FieldIO.h"
#include "core/io/Files.h"

namespace kiv {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::string_view kArchivePrefix = "glacier:";
constexpr int kDaysToCopy = 10;

std::string outputsParent() {
  return KivAgentConstants::shared().applicationSupportDir + "/cache.noindex/storageLocations";
}

// Reads an object in a pack of a vault, where two texts and a length stand before the data. The offset may be that of
// the texts or of the data, because both are found in sets that were taken over.
Result<> readPacked(const Descriptor& pack, uint64_t offset, ByteSpan into) {
  const auto streamAtOffset = [&] {
    return FDInputStream(Descriptor(::fcntl(pack.get(), F_DUPFD_CLOEXEC, 0)), "archive", {offset, INT64_MAX});
  };
  const auto skipHeader = [&](BufferedInputStream& from) -> Result<> {
    TRY(StringIO::read(from));
    TRY(StringIO::read(from));
    if (TRY(IntegerIO::readUInt64(from)) != into.size()) return fail("", -1, "another length");
    return {};
  };
  FDInputStream record = streamAtOffset(), data = streamAtOffset();
  SimpleBufferedInputStream fromRecord(record), fromData(data);
  return (skipHeader(fromRecord) ? fromRecord : fromData).readExactly(into);
}

// Limits tidying up, which must be done even after a stop, to some seconds.
struct ForSomeSeconds final : OpDelegate {
  Result<> opShouldContinue() override {
    if (Clock::now() > end) return fail(AWSArchiveRetriever::errorDomain, -1, "no time left");
    return {};
  }
  const Clock::time_point end = Clock::now() + std::chrono::seconds(20);
};

}  // namespace

std::unique_ptr<ArchiveRetriever> AWSArchiveRetriever::make(const ArchivedBackupSet& set, CloudServices& services) {
  if (!set.location.provider().isS3Compatible) return nullptr;
  return std::make_unique<AWSArchiveRetriever>(set, services);
}

AWSArchiveRetriever::AWSArchiveRetriever(const ArchivedBackupSet& set, CloudServices& services)
    : ArchiveRetriever(set.reader),
      set_(set),
      outputDirectory_(fmt::format("{}/{}/{}/glacierJobOutput/{}", outputsParent(), set.slfs.storageLocationId(),
                                   set.cacheDirectory, set.activityUUID)),
      s3_(set.location, set.slfs.password().value_or(""), services, {}) {
  const auto tier = json::text(set.destinationParams, "glacierRetrievalTier");
  if (tier == "Bulk") tier_ = S3Service::RetrievalTier::bulk;
  if (tier == "Expedited") tier_ = S3Service::RetrievalTier::expedited;
  if (!set.containsGlacierArchives || set.location.providerType != "s3") return;
  const std::string secret = set.slfs.password().value_or("");
  vaults_.emplace(SNS(set.location, secret, services), SQS(set.location, secret, services),
                  GlacierService(set.location, secret, services));
}

bool AWSArchiveRetriever::needsRequests(std::string_view storageClass) const {
  return storageClass == "GLACIER" || storageClass == "DEEP_ARCHIVE" || (vaults_ && storageClass == "GLACIER_VAULT");
}

Result<> AWSArchiveRetriever::prepare(OpDelegate* opDelegate) {
  if (!vaults_) return {};
  auto& [sns, sqs, glacier, topicArn, queueURL] = *vaults_;
  const std::string name = stringWithRandomUUID();
  topicArn = TRY(sns.createTopic(name + "_topic", opDelegate));
  queueURL = TRY(sqs.createQueue(name + "_queue", opDelegate));
  const std::string queueArn = TRY(sqs.queueArn(queueURL, opDelegate));
  TRY(sqs.setSendMessagePermission(queueURL, queueArn, topicArn, opDelegate));
  TRY(sns.subscribe(queueArn, topicArn, opDelegate));
  return {};
}

void AWSArchiveRetriever::finish() {
  ForSomeSeconds delegate;
  if (vaults_ && !vaults_->topicArn.empty()) {
    LOG_DETAIL("deleting SNS topic {}", vaults_->topicArn);
    if (const auto deleted = vaults_->sns.deleteTopic(vaults_->topicArn, &delegate); !deleted)
      LOG_ERROR("error deleting SNS topic {}: {}", vaults_->topicArn, deleted.error());
  }
  if (vaults_ && !vaults_->queueURL.empty()) {
    LOG_DETAIL("delete SQS queue {}", vaults_->queueURL);
    if (const auto deleted = vaults_->sqs.deleteQueue(vaults_->queueURL, &delegate); !deleted)
      LOG_ERROR("error deleting queue {}: {}", vaults_->queueURL, deleted.error());
  }
  std::error_code error;
  std::filesystem::remove_all(outputDirectory_, error);
  if (error) LOG_ERROR("error deleting Glacier job output dir {}: {}", outputDirectory_, error.message());
}

// Only moves the outputs: the clean-up of the cache deletes directories with such names when it has time.
void AWSArchiveRetriever::discardEarlierOutputs() {
  const auto locations = contentsOfDirectory(outputsParent());
  if (!locations) return;
  for (const std::string& location : *locations)
    for (const char* const directory : {"kiv", "kiv5"})
      ::rename(fmt::format("{}/{}/{}/glacierJobOutput", outputsParent(), location, directory).c_str(),
               fmt::format("{}/glacierJobOutput{}", outputsParent(), stringWithRandomUUID()).c_str());
}

// --- Requests ---

std::optional<AWSArchiveRetriever::Archive> AWSArchiveRetriever::archiveAt(std::string_view relativePath) {
  if (!relativePath.starts_with(kArchivePrefix)) return {};
  relativePath.remove_prefix(kArchivePrefix.size());
  const size_t colon = std::min(relativePath.find(':'), relativePath.size());
  return Archive{std::string(relativePath.substr(0, colon)),
                 std::string(relativePath.substr(std::min(colon + 1, relativePath.size())))};
}

AWSArchiveRetriever::Requested* AWSArchiveRetriever::find(const std::string& key) {
  const auto found = requested_.find(key);
  return found == requested_.end() ? nullptr : &found->second;
}

bool AWSArchiveRetriever::request(const BlobLoc& blobLoc, OpDelegate* opDelegate) {
  const auto archive = archiveAt(*blobLoc.relativePath);
  const std::string& key = archive ? archive->id : *blobLoc.relativePath;
  Requested* requested = nullptr;
  {
    const std::lock_guard lock(mutex_);
    const auto [entry, isNew] = requested_.try_emplace(key);
    requested = &entry->second;
    if (!isNew && (!requested->finishedJobId.empty() || now() - requested->time < repeatsRequestsAfter)) return false;
    requested->time = now();
  }
  const auto asked = ask(blobLoc, archive, opDelegate);
  if (asked) return true;
  LOG_ERROR("failed to restore Glacier object {}: {}", *blobLoc.relativePath, asked.error());
  const std::lock_guard lock(mutex_);
  requested->refusal = Error(
      errorDomain, -1,
      fmt::format("Glacier restore request failed for {}: {}", *blobLoc.relativePath, asked.error().description()));
  return true;
}

Result<> AWSArchiveRetriever::ask(const BlobLoc& blobLoc, const std::optional<Archive>& archive,
                                  OpDelegate* opDelegate) {
  const std::string& path = *blobLoc.relativePath;
  if (!archive)
    return s3_.requestObjectAtPath(stringByAppendingPathComponent(set_.slfs.pathPrefix(), path), tier_, kDaysToCopy,
                                   opDelegate);
  const auto isNameCharacter = [](char c) { return isalnum(static_cast<uint8_t>(c)) || c == '-' || c == '_'; };
  if (archive->vaultName.empty() || archive->id.empty() || !std::ranges::all_of(archive->id, isNameCharacter))
    return fail(errorDomain, -1, "invalid Glacier archive path: " + path);
  if (!vaults_) return fail(errorDomain, -1, "the backup set is not known to have archives in vaults");
  const std::string jobId =
      TRY(vaults_->glacier.initiateRetrievalJob(archive->vaultName, archive->id, vaults_->topicArn, opDelegate));
  LOG_DETAIL("job {} retrieves archive {}", jobId, archive->id);
  return {};
}

// --- Notices ---

void AWSArchiveRetriever::receiveNotices(OpDelegate* opDelegate) {
  if (!vaults_) return;
  {
    const std::lock_guard lock(mutex_);
    if (Clock::now() < nextLook_) return;
    nextLook_ = Clock::now() + pause;
  }
  const auto& [sns, sqs, glacier, topicArn, queueURL] = *vaults_;
  for (;;) {
    const auto messages = sqs.receiveMessages(queueURL, 10, opDelegate);
    if (!messages) LOG_WARN("error receiving messages from queue {}: {}", queueURL, messages.error());
    if (!messages || messages->empty()) return;
    for (const SQSMessage& message : *messages) {
      if (const auto taken = take(message.body); !taken)
        LOG_ERROR("odd notice of a Glacier job: {}: {}", taken.error(), message.body);
      if (const auto deleted = sqs.deleteMessage(queueURL, message.receiptHandle, opDelegate); !deleted)
        LOG_ERROR("error deleting message {} from queue {}: {}", message.receiptHandle, queueURL, deleted.error());
    }
  }
}

Result<> AWSArchiveRetriever::take(const std::string& notice) {
  const Json message = TRY(json::parse(std::string_view(notice)));
  const auto text = json::text(message, "Message");
  const Json* const object = json::object(message, "Message");
  const Json job = text ? TRY(json::parse(std::string_view(*text))) : object ? *object : Json();
  const std::string archiveId = json::text(job, "ArchiveId").value_or("");
  const std::string jobId = json::text(job, "JobId").value_or("");
  if (jobId.empty()) return fail(errorDomain, -1, "no job id");

  const std::lock_guard lock(mutex_);
  Requested* const requested = find(archiveId);
  if (!requested) return fail(errorDomain, -1, "an archive that was not requested");
  if (json::text(job, "StatusCode") == "Failed") {
    requested->refusal = Error(errorDomain, -1,
                               fmt::format("Glacier restore request failed for archive: {}: {}", archiveId,
                                           json::text(job, "StatusMessage").value_or("")));
    return {};
  }
  LOG_DETAIL("archiveId {} is now available", archiveId);
  requested->finishedJobId = jobId;
  return {};
}

// --- Reading ---

Result<ByteView> AWSArchiveRetriever::read(const BlobLoc& blobLoc, BufferSet& buffers, DataTransferDelegate* dtd,
                                           OpDelegate* opDelegate) {
  if (const auto archive = archiveAt(*blobLoc.relativePath)) {
    const uint64_t length = TRY(readArchive(*archive, blobLoc, buffers.encryptedCompressedBuffer, dtd, opDelegate));
    return reader_.decodeBlob(blobLoc, length, buffers);
  }
  auto blob = ArchiveRetriever::read(blobLoc, buffers, dtd, opDelegate);
  if (blob || blob.error().code() != code::kArchived) return blob;
  const std::lock_guard lock(mutex_);
  const Requested* const requested = find(*blobLoc.relativePath);
  if (requested && requested->refusal) return fail(*requested->refusal);
  return blob;
}

Result<uint64_t> AWSArchiveRetriever::readArchive(const Archive& archive, const BlobLoc& blobLoc, Buffer& into,
                                                  DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  const auto isNotThereYet = fail(errorDomain, code::kArchived, "Glacier archive not available yet: " + archive.id);
  Requested* requested = nullptr;
  std::string jobId;
  for (bool hasLooked = false; jobId.empty(); hasLooked = true) {
    if (hasLooked) receiveNotices(opDelegate);
    const std::lock_guard lock(mutex_);
    requested = find(archive.id);
    if (!requested) return isNotThereYet;
    if (requested->refusal) return fail(*requested->refusal);
    jobId = requested->finishedJobId;
    if (jobId.empty() && hasLooked) return isNotThereYet;
  }

  const auto download = [&]() -> Result<uint64_t> {
    if (blobLoc.isPacked) {
      const Descriptor output = TRY(openOutput(*requested, archive, jobId, dtd, opDelegate));
      TRY(into.growToAtLeast(blobLoc.length));
      TRY(readPacked(output, blobLoc.offset, into.span().first(blobLoc.length)));
      return blobLoc.length;
    }
    const Bytes output = TRY(vaults_->glacier.outputOfJob(archive.vaultName, jobId, dtd, opDelegate));
    TRY(into.growToAtLeast(output.size()));
    std::ranges::copy(output, into.bytes());
    return output.size();
  };
  auto length = download();
  if (length || !length.error().isNotFound()) return length;
  LOG_INFO("the output of Glacier job {} is gone", jobId);
  const std::lock_guard lock(mutex_);
  if (requested->finishedJobId == jobId) requested->finishedJobId.clear();
  return isNotThereYet;
}

Result<Descriptor> AWSArchiveRetriever::openOutput(Requested& requested, const Archive& archive,
                                                   const std::string& jobId, DataTransferDelegate* dtd,
                                                   OpDelegate* opDelegate) {
  const std::string path = outputDirectory_ + "/" + archive.id;  // every job for an archive gives the same output
  const std::lock_guard lock(requested.downloading);
  Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (file) return file;

  const Bytes output = TRY(vaults_->glacier.outputOfJob(archive.vaultName, jobId, dtd, opDelegate));
  auto kept = ensureParentPathExists(path);
  if (kept) kept = writeCopyAtomically(path, output, 0600);
  if (kept) file = Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (file) return file;
  // A full disk here need not be the one that the files go to.
  LOG_WARN("failed to keep the output of a Glacier job: {}", kept ? path : kept.error().description());
  file = Descriptor(::memfd_create("archive", MFD_CLOEXEC));
  TRY(FDOutputStream(file.get()).writeFully(output));
  return file;
}

}  // namespace kiv
