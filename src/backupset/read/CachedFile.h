#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <type_traits>

#include "backupset/read/DBLStats.h"
#include "core/io/Descriptor.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// One file of a backup set, and the copy of it that this computer keeps:
//
//   {application support}/cache.noindex/backups/{storage location}/{backup set}/files{relative path}
//                                      /storageLocations/{storage location}/kiv5/packsets/...    a pack of version 5
//
// The copy may go or be damaged at any time, and on a full disk there is none: the storage location has the file.
// Any thread may use an object, and any number of objects may stand for one file. An object keeps the copy open once it
// was read, and must not outlive the storage location.
class CachedFile final {
 public:
  // Called after each download, on the thread that did it: with the length, and when it began.
  using DidFetch = std::function<void(uint64_t length, DBLStats::Start start)>;

  CachedFile(const StorageLocationFS& slfs, const std::string& backupSetUUID, std::string relativePath,
             DidFetch didFetch = {});

  const std::string& relativePath() const { return relativePath_; }

  // The bytes of the file, in the copy or in memory.
  class Content {
   public:
    uint64_t length() const { return length_; }
    Result<> readExactly(uint64_t offset, ByteSpan into) const;
    Result<Bytes> all() const;

   private:
    friend CachedFile;
    Descriptor copy_;
    Bytes bytes_;  // when there is no copy
    uint64_t length_ = 0;
    bool fetched_ = false;  // downloaded just now, not found on the disk
  };

  // Returns the result of use(const Content&), a Result. Downloads the file when there is no copy, and once more when
  // `use` fails with the copy: so everything that can reveal a useless copy belongs into `use`.
  template <class Use>
  std::invoke_result_t<Use, const Content&> read(OpDelegate* opDelegate, Use&& use) {
    const auto content = TRY(open(nullptr, opDelegate));
    auto result = use(*content);
    if (result.has_value() || content->fetched_) return result;
    logDamage(result.error());
    const auto fetched = TRY(open(content.get(), opDelegate));
    return use(*fetched);
  }

  // Downloads the file as the storage location has it now, and replaces the copy.
  Result<Bytes> fetch(OpDelegate* opDelegate);
  // Stores the file, and keeps a copy.
  Result<> writeData(ByteView data, std::optional<Date> lockUntil, OpDelegate* opDelegate);
  // Keeps a copy of a file that the caller has stored itself. If that fails, an older copy is removed, too.
  void keepCopy(ByteView data);
  // Copies of file data must not take the room that a restore needs for the files themselves. So on a nearly full disk,
  // this removes those of all packs in the set, and returns true.
  bool removePacksIfFull() const;
  void removeCachedFile();

  static std::string backupsCacheDirForStorageLocationDbId(int64_t storageLocationDbId);
  static std::string cacheDirForStorageLocationDbId(int64_t storageLocationDbId, std::string_view backupSetUUID);
  // These move the directory aside first, so that its place is free at once. A missing directory is no error. If there
  // is a `keptFile`, whose path in the directory begins with a slash, it stays where it is, and all else goes.
  static Result<> removeCacheDirForStorageLocationDbId(int64_t storageLocationDbId, std::string_view backupSetUUID);
  static Result<> removeBackupsCacheDirForStorageLocationDbId(int64_t storageLocationDbId);
  static Result<> removeCacheDirAtPath(const std::string& path, const std::string& keptFile = {});
  // The new path; absent if there was no directory.
  static Result<std::optional<std::string>> moveCacheDirAside(const std::string& path);

 private:
  // Gives the content of the file. `useless` is null, or content that failed and must not be given again.
  Result<std::shared_ptr<const Content>> open(const Content* useless, OpDelegate* opDelegate);
  std::shared_ptr<Content> openCopy() const;  // null when there is none
  bool takeEarlierCopy() const;
  void logDamage(const Error& error) const;

  const StorageLocationFS& slfs_;
  const std::string relativePath_;
  const DidFetch didFetch_;
  std::string copyPath_;         // empty for a path that would lead out of the cache
  std::string earlierCopyPath_;  // where the previous release kept it; perhaps empty

  std::mutex mutex_;  // guards content_, and is held during a download: whoever else wants the file waits for it
  std::shared_ptr<const Content> content_;
};

}  // namespace kiv
