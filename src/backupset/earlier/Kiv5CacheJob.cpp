#include "backupset/earlier/Kiv5CacheJob.h"

#include <algorithm>

#include "backupset/read/Kiv5PackRecord.h"
#include "core/base/InParallel.h"
#include "core/base/ZoLog.h"

namespace kiv {

Kiv5CacheJob::Kiv5CacheJob(PackSetId id, StorageLocation location, const StorageServices& services,
                           OpenKeySet openKeySet, OpDelegate& opDelegate, bool anew)
    : Stoppable(errorDomain),
      id_(std::move(id)),
      location_(std::move(location)),
      services_(services),
      openKeySet_(std::move(openKeySet)),
      opDelegate_(opDelegate),
      anew_(anew) {}

Result<> Kiv5CacheJob::opShouldContinue() {
  TRY(Stoppable::opShouldContinue());
  return opDelegate_.opShouldContinue();
}

// --- Status ---

Kiv5CacheJob::Status Kiv5CacheJob::status() const {
  const std::lock_guard lock(mutex_);
  return status_;
}

Result<Json> Kiv5CacheJob::statusJSON() const {
  const std::lock_guard lock(mutex_);
  std::string failures;
  if (failure_) failures = failure_->description() + "\n";
  for (const Error& error : packErrors_)
    if (error.code() != PackIndex::kUnusable) failures += error.description() + "\n";
  if (!failures.empty()) return fail(errorDomain, -1, failures);
  return Json{{"message", status_.message},
              {"processed", status_.processed},
              {"total", status_.total},
              {"finished", status_.finished}};
}

bool Kiv5CacheJob::waitForEnd(std::chrono::milliseconds atMost) const {
  std::unique_lock lock(mutex_);
  return ended_.wait_for(lock, atMost, [&] { return status_.finished; });
}

// --- Work ---

void Kiv5CacheJob::run() {
  const auto cached = cacheIndexes();
  if (!cached) LOG_ERROR("error caching pack indexes: {}", cached.error());
  const std::lock_guard lock(mutex_);
  if (!cached) failure_ = cached.error();
  status_.message = cached ? "finished" : "Error: " + cached.error().description();
  status_.processed = status_.total;
  status_.finished = true;
  ended_.notify_all();
}

Result<> Kiv5CacheJob::cacheIndexes() {
  const auto slfs = TRY(StorageLocationFS::open(location_, services_, this));
  const std::set<std::string> packs = TRY(packsAtLocation(slfs));
  const auto database = TRY(PackSetDB::open(id_));
  std::set<std::string> cached = TRY(database->packSHA1s());
  std::set<std::string> gone, missing;
  std::ranges::set_difference(cached, packs, std::inserter(gone, gone.end()));
  if (anew_ || !gone.empty()) {
    TRY(database->forget(gone));
    cached.clear();
  }
  std::ranges::set_difference(packs, cached, std::inserter(missing, missing.end()));

  {
    const std::lock_guard lock(mutex_);
    status_.total = missing.size();
  }
  constexpr size_t kAtOnce = 5;
  return inParallel(
      missing,
      [&](const std::string& pack) -> Result<> {
        {
          const std::lock_guard lock(mutex_);
          status_.message = fmt::format("Caching pack indexes ({} of {})", status_.processed, status_.total);
          ++status_.processed;
        }
        const auto loaded = loadIndex(slfs, *database, pack);
        TRY(opShouldContinue());
        if (loaded) return {};
        LOG_ERROR("error loading pack {}: {}", pack, loaded.error());
        const std::lock_guard lock(mutex_);
        packErrors_.push_back(loaded.error());
        return {};
      },
      kAtOnce);
}

Result<std::set<std::string>> Kiv5CacheJob::packsAtLocation(const StorageLocationFS& slfs) {
  constexpr size_t kDigits = 40;
  const auto items = TRY(slfs.itemsByNameIfPresent(id_.packsDirectory(), this));
  std::set<std::string> packs;
  for (const auto& [name, item] : items)
    if (name.find_first_not_of("0123456789abcdef") == kDigits &&
        name.substr(kDigits) == (id_.isInVault() ? ".index" : ".pack"))
      packs.insert(name.substr(0, kDigits));
  return packs;
}

Result<> Kiv5CacheJob::loadIndex(const StorageLocationFS& slfs, PackSetDB& database, const std::string& pack) {
  const std::string path = fmt::format("{}/{}", id_.indexesDirectory(), pack);
  for (const std::string_view ending : {".index2", ".index"}) {
    const auto file = slfs.contentsOfFileAtRelativePath(fmt::format("{}{}", path, ending), nullptr, this, false);
    if (!file && !file.error().isNotFound()) return fail(file.error());
    if (!file || (file->empty() && !id_.isInVault())) continue;  // an interrupted write left it empty
    auto index = PackIndex::parse(pack, *file, id_.isInVault());
    if (index && ending == ".index2")
      if (const auto checked = checkMadeIndex(slfs, *index); !checked && checked.error().code() == kNoPackRecord)
        index = fail(checked.error());
    if (index) return database.insert(*index);
    if (id_.isInVault()) return fail(index.error());
    LOG_WARN("{}; making a new one", index.error());
  }
  return makeIndex(slfs, database, pack);
}

// Checks that the pack has its last object where the index says: one mistake moves all objects that follow. An archived
// pack can't be checked.
Result<> Kiv5CacheJob::checkMadeIndex(const StorageLocationFS& slfs, const PackIndex& index) {
  if (index.entries.empty()) return {};
  const PackIndex::Entry& last = std::ranges::max(index.entries, {}, &PackIndex::Entry::offset);
  const std::string path = fmt::format("{}/{}.pack", id_.packsDirectory(), index.packSHA1);
  const auto read = [&](uint64_t offset, ByteSpan into) -> Result<> {
    if (TRY(slfs.readContentsOfRange(ByteRange{offset, into.size()}, path, into, nullptr, this)) == into.size())
      return {};
    return fail(errorDomain, kNoPackRecord, fmt::format("{} ends before {}", path, offset + into.size()));
  };
  TRY(dataOffsetOfPackRecord(last.offset, last.dataLength, read));
  return {};
}

Result<> Kiv5CacheJob::makeIndex(const StorageLocationFS& slfs, PackSetDB& database, const std::string& pack) {
  const std::string path = fmt::format("{}/{}.pack", id_.packsDirectory(), pack);
  const auto missing = [&] { return fail(errorDomain, PackIndex::kUnusable, "missing index for " + path); };
  if (id_.isInVault()) return missing();
  const auto content = slfs.contentsOfFileAtRelativePath(path, nullptr, this);
  if (!content && id_.storageType == BlobKey::kS3Glacier) return missing();  // the pack is archived
  if (!content) return fail(content.error());
  const auto decryptor = TRY(openDecryptor(slfs));
  const PackIndex index = TRY(PackIndex::ofPack(pack, *content, *decryptor));
  TRY(database.insert(index));
  if (!index.isComplete) return fail(errorDomain, PackIndex::kUnusable, fmt::format("{} is damaged", path));
  const std::string indexPath = fmt::format("{}/{}.index2", id_.indexesDirectory(), pack);
  const auto stored = slfs.createFile(index.file(), indexPath, {}, {}, nullptr, this);
  // A failure does no harm: this computer has the index now, and another one can make it again.
  if (!stored) LOG_WARN("failed to store the index of {}: {}", path, stored.error());
  return {};
}

Result<std::shared_ptr<const Decryptor>> Kiv5CacheJob::openDecryptor(const StorageLocationFS& slfs) {
  const std::lock_guard lock(decryptorMutex_);
  if (!decryptor_)
    decryptor_ = [&]() -> Result<std::shared_ptr<const Decryptor>> {
      auto keySet = TRY(openKeySet_(slfs, this));
      return TRY(Decryptor::create(std::make_shared<const KeySet>(std::move(keySet))));
    }();
  return *decryptor_;
}

}  // namespace kiv
