#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <climits>
#include <filesystem>
#include <fstream>

#include "backupset/earlier/Kiv5CacheJobManager.h"
#include "backupset/earlier/Kiv5KeySet.h"
#include "backupset/earlier/Kiv5Repo.h"
#include "backupset/read/Kiv5PackRecord.h"
#include "core/base/KivAgentConstants.h"
#include "core/base/TestRoot.h"
#include "core/codec/GZip.h"
#include "core/codec/LZ4Compressor.h"
#include "core/io/Files.h"
#include "platform/Task.h"
#include "storage/local/LocalItemFS.h"

namespace kiv {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

using Files = std::map<std::string, std::string>;  // content by path

struct StopAfter final : OpDelegate {
  explicit StopAfter(int questions) : left(questions) {}
  Result<> opShouldContinue() override {
    if (left-- > 0) return {};
    return fail("Test", -7, "stopped");
  }
  std::atomic<int> left;
};

// Reads what tests/earliersets.py has written: another program, made from the formats alone.
class Kiv5Set : public testing::Test, private StorageLocationStore {
 protected:
  Kiv5Set() {
    registry_.add("folder", [this](ItemFSRequest& request) -> Result<OpenedItemFS> {
      while (isBusy_) {
        TRY(shouldContinue(request.opDelegate));
        std::this_thread::sleep_for(1ms);
      }
      return openLocation();
    });
    for (const fs::path& path : {source_, location_}) fs::create_directories(path);
    Bytes large(200'000);
    for (size_t i = 0; i < large.size(); ++i) large[i] = static_cast<uint8_t>(i * i >> 5);
    const Bytes text = content(std::string(3000, 'x'));
    write("small", text);
    write("empty", {});
    write("directory/large", large);
    write("directory/Zoë (1) [2]", content("small"));
    write("directory/text.gz", gzipDeflate(text).value());  // must not be taken for a compressed object
    fs::create_symlink("no such file", source_ / "link");
  }
  ~Kiv5Set() override {
    fs::remove_all(directory_);
    fs::remove_all(fs::path(KivAgentConstants::shared().applicationSupportDir) / "cache.noindex");
  }

  // --- What there is ---

  static Bytes content(std::string_view text) { return {text.begin(), text.end()}; }
  void write(std::string_view name, const Bytes& content) const {
    fs::create_directories((source_ / name).parent_path());
    std::ofstream(source_ / name) << textOf(content);
  }
  Files sourceFiles() const {
    Files files;
    for (const auto& entry : fs::recursive_directory_iterator(source_))
      if (entry.is_symlink())
        files[entry.path().lexically_relative(source_)] = fs::read_symlink(entry.path());
      else if (!entry.is_directory())
        files[entry.path().lexically_relative(source_)] = textOf(contentsOfFile(entry.path()).value());
    return files;
  }
  // Adds a backup. Returns the bucket with its new commits.
  Json backUp(std::string_view options) {
    std::vector<std::string> arguments{
        fs::path(__FILE__).parent_path() / "earliersets.py", "kiv5", location_, source_, "--password", "pässword"};
    for (const auto option : std::views::split(options, ' '))
      if (!option.empty()) arguments.emplace_back(option.begin(), option.end());
    Task task("/usr/bin/python3", arguments);
    EXPECT_TRUE(task.execute());
    EXPECT_EQ(task.exitCode(), 0) << textOf(task.stderrData());
    const Json made = json::parse(task.stdoutData()).value();
    computer_ = made["computerUUID"];
    return made["buckets"][0];
  }

  // --- Reading it ---

  OpenedItemFS openLocation() const {
    return {.itemFS = std::make_unique<LocalItemFS>("/", location_.string(), "/temp"),
            .pathPrefix = location_,
            .cachesPacksLocally = cachesPacks_};
  }
  Result<KeySet> openKeySet(const std::string& password) {
    return openKiv5KeySet(slfs_, computer_, {}, secrets_, nullptr, password);
  }
  KeySet keySet() {
    if (!keySet_) keySet_ = openKeySet("pässword").value();
    return *keySet_;
  }
  Result<Kiv5CacheJobManager::Outcome> cacheIndexes(const Kiv5Bucket& bucket, OpDelegate* opDelegate = nullptr) {
    return manager_.cacheIndexes(storageLocation_, bucket, withKeySet(), opDelegate);
  }
  Kiv5CacheJob::OpenKeySet withKeySet() {
    return [keySet = keySet()](const StorageLocationFS&, OpDelegate*) { return keySet; };
  }
  std::unique_ptr<Kiv5Repo> open(const Json& made) {
    auto bucket = Kiv5Bucket::read(slfs_, computer_, made["bucketUUID"], keySet(), nullptr).value();
    const auto cached = cacheIndexes(bucket);
    EXPECT_TRUE(cached) << cached.error().description();
    for (const Error& error : cached.value().packErrors) ADD_FAILURE() << error.description();
    return Kiv5Repo::open(slfs_, std::move(bucket), keySet()).value();
  }
  std::vector<std::string> commits(Kiv5Repo& repo) {
    std::vector<std::string> names;
    auto key = repo.headBlobKey(nullptr).value();
    while (key) {
      names.push_back(key->sha1);
      const auto commit = repo.commitWithBlobKey(*key, buffers_, nullptr);
      EXPECT_TRUE(commit) << commit.error().description();
      key = commit ? commit->parentCommitBlobKey : std::nullopt;
    }
    return names;
  }
  Files files(Kiv5Repo& repo) {
    const auto commit = repo.commitWithBlobKey(repo.headBlobKey(nullptr).value().value(), buffers_, nullptr).value();
    Files files;
    addFiles(repo, commit.treeBlobKey, "", files);
    return files;
  }
  void addFiles(Kiv5Repo& repo, const BlobKey& key, const std::string& path, Files& files) {
    const auto tree = repo.treeWithBlobKey(key, buffers_, nullptr);
    ASSERT_TRUE(tree) << path << ": " << tree.error().description();
    for (const auto& [name, node] : tree->nodes) {
      if (node.isTree) {
        addFiles(repo, node.dataBlobKeys.at(0), path + name + "/", files);
        continue;
      }
      std::string& content = files[path + name];
      for (const BlobKey& piece : node.dataBlobKeys) {
        keys_[path + name].push_back(piece);
        const auto loc = repo.blobLoc(piece, nullptr);
        ASSERT_TRUE(loc) << path << name << ": " << loc.error().description();
        if (loc->relativePath->starts_with("glacier:")) {
          content += archivedBlob(*loc);
          continue;
        }
        const auto blob = repo.readBlob(piece, buffers_, nullptr, nullptr);
        ASSERT_TRUE(blob) << path << name << ": " << blob.error().description();
        content += textOf(*blob);
        // A reader that has only the object's place gets the same content.
        const auto decryptor = Decryptor::create(std::make_shared<const KeySet>(keySet())).value();
        BufferSet others("others");
        EXPECT_EQ(
            textOf(BlobLocReader(slfs_, computer_, decryptor.get()).readBlob(*loc, others, nullptr, nullptr).value()),
            textOf(*blob));
      }
    }
  }
  // Reads a blob in a vault, as if its archive had been retrieved.
  std::string archivedBlob(const BlobLoc& loc) {
    std::string path = *loc.relativePath;
    path.replace(0, std::string_view("glacier:").size(), location_.string() + ".vaults/");
    std::ranges::replace(path, ':', '/');
    const Bytes archive = contentsOfFile(path).value();
    const auto read = [&](uint64_t offset, ByteSpan into) -> Result<> {
      std::ranges::copy(ByteView(archive).subspan(offset, into.size()), into.begin());
      return {};
    };
    const uint64_t offset = loc.isPacked ? dataOffsetOfPackRecord(loc.offset, loc.length, read).value() : 0;
    const auto decryptor = Decryptor::create(std::make_shared<const KeySet>(keySet())).value();
    const Bytes object =
        decryptor->decrypt(ByteView(archive).subspan(offset, loc.length), loc.stretchEncryptionKey).value();
    return std::string(textOf(LZ4Compressor::lz4Inflate(object).value()));
  }

  const fs::path directory_ = kTestRoot.directory + "/kiv5", location_ = directory_ / "location";
  fs::path source_ = directory_ / "Photos (old) [2]";
  std::string computer_;
  std::optional<KeySet> keySet_;
  bool cachesPacks_ = false;
  std::atomic<bool> isBusy_ = false;  // a job that opens the location waits as long as this is true
  StorageLocation storageLocation_{.dbId = 7, .providerType = "folder"};
  StorageLocationFS slfs_{openLocation(), Provider::ofType("folder"), 7};
  BufferSet buffers_{"test"};
  std::map<std::string, std::vector<BlobKey>> keys_;  // of all files read, by path

 private:
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override { return location; }

  ItemFSRegistry registry_;
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(kTestRoot.directory).value();

 protected:
  const SecretStore secrets_{cryptor_, kTestRoot.directory};
  const StorageServices storage_{registry_, secrets_, *this};
  StopAfter never_{INT_MAX};
  Kiv5CacheJobManager manager_{storage_, never_};
};

}  // namespace kiv
