#include "kivagent/server/Kiv5Backups.h"

#include <algorithm>
#include <set>

#include "backupset/earlier/Kiv5KeySet.h"
#include "backupset/earlier/Kiv5Repo.h"
#include "core/base/ThreadIfAllowed.h"
#include "kivagent/server/BackupSets.h"

namespace kiv {

using Clock = std::chrono::steady_clock;

struct OpenedKiv5Bucket {
  Kiv5BucketRequest request;
  OpenedLocation location;
  std::unique_ptr<Kiv5Repo> repo;
  Clock::time_point lastUse;
};

static Result<KeySet> openKeySet(KivServer& server, const StorageLocationFS& slfs, const Kiv5BucketRequest& request) {
  const auto planDbId = TRY(activePlanDbId(server, request.storageLocationDbId, request.computerUUID));
  auto keySet = openKiv5KeySet(slfs, request.computerUUID, planDbId, server.secrets, &server.opDelegate(),
                               request.encryptionPassword);
  if (!keySet && !request.encryptionPassword && keySet.error().code() == code::kWrongPassword)
    return fail(KivServer::errorDomain, code::kWrongPassword, "no encryption password found");
  return keySet;
}

static PackSetId trees(const Kiv5BucketRequest& request) {
  return {request.storageLocationDbId, request.computerUUID, request.bucketUUID, "trees"};
}

static Kiv5CacheJob::OpenKeySet keySetOpener(KivServer& server, const Kiv5BucketRequest& request) {
  return [&server, request](const StorageLocationFS& slfs, OpDelegate*) { return openKeySet(server, slfs, request); };
}

// --- Open buckets ---

Result<std::shared_ptr<OpenedKiv5Bucket>> Kiv5Backups::open(const Kiv5BucketRequest& request) {
  {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(
        opened_, request, [](const auto& each) -> auto& { return each->request; });
    if (found != opened_.end()) {
      (*found)->lastUse = Clock::now();
      return *found;
    }
  }
  auto opened = std::make_shared<OpenedKiv5Bucket>(request, TRY(server_.openLocation(request.storageLocationDbId)));
  const StorageLocationFS& slfs = opened->location.slfs;
  KeySet keySet = TRY(openKeySet(server_, slfs, request));
  Kiv5Bucket bucket =
      TRY(Kiv5Bucket::read(slfs, request.computerUUID, request.bucketUUID, keySet, &server_.opDelegate()));
  opened->repo = TRY(Kiv5Repo::open(slfs, std::move(bucket), std::move(keySet)));
  opened->lastUse = Clock::now();

  const std::lock_guard lock(mutex_);
  opened_.push_back(opened);
  if (!closer_.joinable()) closer_ = threadIfAllowed([this](const std::stop_token& stop) { closeUnused(stop); });
  didOpen_.notify_one();
  return opened;
}

void Kiv5Backups::closeUnused(const std::stop_token& stop) {
  constexpr auto kPatience = std::chrono::minutes(3);
  std::unique_lock lock(mutex_);
  while (didOpen_.wait(lock, stop, [this] { return !opened_.empty(); }) && !stop.stop_requested()) {
    const auto due = std::ranges::min(opened_, {}, [](const auto& each) { return each->lastUse; })->lastUse + kPatience;
    didOpen_.wait_until(lock, stop, due, [] { return false; });
    std::list<std::shared_ptr<OpenedKiv5Bucket>> unused;
    for (auto each = opened_.begin(); each != opened_.end();) {
      const auto next = std::next(each);
      if ((*each)->lastUse + kPatience <= Clock::now()) unused.splice(unused.end(), opened_, each);
      each = next;
    }
    lock.unlock();
    unused.clear();
    lock.lock();
  }
}

// --- Looking into buckets ---

Result<Json> Kiv5Backups::buckets(const Kiv5BucketRequest& computer) {
  const auto location = TRY(server_.openLocation(computer.storageLocationDbId));
  const KeySet keySet = TRY(openKeySet(server_, location.slfs, computer));
  Json buckets = Json::array();
  for (Kiv5Bucket& bucket :
       TRY(Kiv5Bucket::readAll(location.slfs, computer.computerUUID, keySet, &server_.opDelegate())))
    buckets.push_back(std::move(bucket.jsonRepresentation));
  return buckets;
}

Result<Kiv5Bucket> Kiv5Backups::bucket(const Kiv5BucketRequest& request) {
  const auto opened = TRY(open(request));
  return opened->repo->bucket();
}

Result<Json> Kiv5Backups::commits(const Kiv5BucketRequest& request, const std::optional<std::string>& startCommitSHA1,
                                  std::optional<int64_t> limit) {
  const auto opened = TRY(open(request));
  // Version 5 may have backed up since.
  TRY(server_.kiv5Indexes.cacheIndex(opened->location.location, trees(request), keySetOpener(server_, request),
                                     &server_.opDelegate()));
  BufferSet buffers("commits");
  Json answer{{"commits", Json::array()}};
  Json& page = answer["commits"];
  bool hasStarted = !startCommitSHA1;
  std::set<std::string> seen;  // what is stored may lead round in circles
  for (auto key = TRY(opened->repo->headBlobKey(&server_.opDelegate())); key && seen.insert(key->sha1).second;) {
    hasStarted |= key->sha1 == startCommitSHA1;
    if (limit.value_or(0) > 0 && page.size() >= static_cast<uint64_t>(*limit)) {
      answer["nextCommitSHA1"] = key->sha1;
      break;
    }
    auto commit = opened->repo->commitWithBlobKey(*key, buffers, &server_.opDelegate());
    if (!commit) {
      answer["error"] = commit.error().toJSON();
      break;
    }
    if (hasStarted) {
      page.push_back(commit->toJSON());
      page.back()["blobKey"] = key->toJSON();
    }
    key = std::move(commit->parentCommitBlobKey);
  }
  return answer;
}

Result<Json> Kiv5Backups::tree(const Kiv5BucketRequest& request, const BlobKey& key) {
  const auto opened = TRY(open(request));
  BufferSet buffers("tree");
  const Kiv5Tree tree = TRY(opened->repo->treeWithBlobKey(key, buffers, &server_.opDelegate()));
  return tree.toJSON();
}

// --- Indexes of buckets ---

Result<> Kiv5Backups::startCachingTreeIndexes(const Kiv5BucketRequest& request) {
  const StorageLocation location = TRY(server_.locations.storageLocationWithDbId(request.storageLocationDbId));
  {
    // Somebody may have deleted index files that an open bucket uses.
    const std::lock_guard lock(mutex_);
    opened_.remove_if([&](const auto& each) { return each->request.bucketUUID == request.bucketUUID; });
  }
  return server_.kiv5Indexes.startJob(location, trees(request), keySetOpener(server_, request));
}

Result<Json> Kiv5Backups::treeIndexCachingStatus(const Kiv5BucketRequest& request) {
  return server_.kiv5Indexes.status(trees(request));
}

void Kiv5Backups::cancelTreeIndexCaching(const Kiv5BucketRequest& request) {
  server_.kiv5Indexes.cancelJob(trees(request));
}

}  // namespace kiv
