#pragma once

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "backupset/format/BackupConfig.h"
#include "core/base/TestRoot.h"
#include "core/crypto/SHA1Hash.h"
#include "core/io/Files.h"
#include "kivagent/restore/RestoreJob.h"
#include "storage/MemoryItemFS.h"

namespace kiv {

// Restores from a backup set that a test makes up, node by node, into a directory of its own.
class TestRestore : public testing::Test, public JobHost, private StorageLocationStore {
 protected:
  TestRestore() {
    registry_.add("s3", [this](ItemFSRequest&) -> Result<OpenedItemFS> {
      auto itemFS = std::make_unique<MemoryItemFS>();
      itemFS->files = files_;
      itemFS->beforeRead = beforeRead_;
      return OpenedItemFS{.itemFS = std::move(itemFS)};
    });
    files_["/SET/backupconfig.json"] = bytes(json::write(BackupConfig().toJSON()));
    std::filesystem::create_directories(directory_);
  }
  ~TestRestore() override { std::filesystem::remove_all(directory_); }

  // --- What was backed up ---

  static Bytes bytes(std::string_view text) { return {text.begin(), text.end()}; }
  BlobLoc blob(const Bytes& content) {
    const std::string name = SHA1Hash::hashData(content);
    files_["/SET/" + name] = content;
    return {.blobIdentifier = name,
            .relativePath = "/SET/" + name,
            .length = content.size(),
            .compressionType = BlobLoc::kNone};
  }
  Node item(mode_t mode) {
    return {.containedFilesCount = 1,
            .modificationTime = {1'600'000'000, 123'456'000},
            .mac_st_ino = ++lastInode_,
            .mac_st_mode = static_cast<uint16_t>(mode),
            .mac_st_nlink = 1,
            .mac_st_uid = ::geteuid(),
            .mac_st_gid = ::getegid()};
  }
  Node file(std::string_view content, mode_t mode = 0644) {
    Node node = item(S_IFREG | mode);
    if (!content.empty()) node.dataBlobLocs = {blob(bytes(content))};
    node.itemSize = content.size();
    return node;
  }
  Node link(std::string_view target) {
    Node node = file(target);
    node.mac_st_mode = S_IFLNK | 0777;
    return node;
  }
  Node directory(std::map<std::string, Node> children, mode_t mode = 0755) {
    std::vector<Tree::Child> entries;
    for (auto& [name, node] : children) entries.push_back({name, std::make_shared<const Node>(std::move(node))});
    const Tree tree(std::move(entries));
    Bytes data;
    EXPECT_TRUE(tree.writeToData(data));
    Node node = item(S_IFDIR | mode);
    node.treeBlobLoc = blob(data);
    node.itemSize = tree.itemSize();
    node.containedFilesCount = tree.containedFilesCount();
    return node;
  }

  // --- Restoring ---

  RestoreRequest request(Node root, std::vector<std::string> selected = {"/"}) {
    RestoreRequest request{
        .activity = {.createdDate = now(), .uuid = fmt::format("{}", ++lastActivity_), .backupSetUUID = "SET"},
        .storageLocation = {.dbId = 1, .name = "memory", .providerType = "s3"},
        .selectedRelativePaths = std::move(selected),
        .destinationParams = {{"path", destination_}},
        .overwriteExistingFiles = true,
        .requestor = {::geteuid(), ::getegid()}};
    request.backupRecord.backupPlanUUID = "SET";
    request.backupRecord.node = std::make_shared<const Node>(std::move(root));
    request.backupRecord.creationDate = now();
    return request;
  }
  std::unique_ptr<RestoreJob> job(RestoreRequest request) {
    return std::make_unique<RestoreJob>(std::move(request), services_, *this);
  }
  // Answers the activity at its end.
  Activity restore(RestoreRequest request) {
    job(std::move(request))->run();
    EXPECT_TRUE(last_.finishedDate);
    return last_;
  }
  Activity restore(Node root) { return restore(request(std::move(root))); }
  // Stops the restore when it has come to this file.
  void stopAt(const Node& file, RestoreRequest request) {
    const auto stopped = job(std::move(request));
    beforeRead_ = [&](std::string_view, const std::string& path) -> Result<> {
      if (path == *file.dataBlobLocs[0].relativePath) stopped->requestStop("enough");
      return {};
    };
    stopped->run();
    beforeRead_ = {};
  }
  std::string log() const { return read(*last_.activityLogPath); }

  // --- The destination ---

  std::string at(std::string_view name) const { return fmt::format("{}/{}", destination_, name); }
  static std::string read(const std::string& path) {
    const auto content = contentsOfFile(path);
    return content ? std::string(textOf(*content)) : content.error().description();
  }
  void write(std::string_view name, std::string_view content) const {
    std::filesystem::create_directories(std::filesystem::path(at(name)).parent_path());
    std::ofstream(at(name)) << content;
  }
  std::set<std::string> names(std::string_view directory = "") const {
    const auto names = contentsOfDirectory(at(directory));
    return names ? std::set<std::string>(names->begin(), names->end()) : std::set<std::string>();
  }

  void activityDidChange(const Activity& activity) override { last_ = activity; }
  Result<> insertActivityErrors(const std::vector<ActivityError>& errors, const std::string&) override {
    for (const ActivityError& error : errors) storedErrors_.push_back(error.errorMessage.value_or(""));
    return {};
  }

  std::map<std::string, Bytes> files_;
  std::function<Result<>(std::string_view, const std::string&)> beforeRead_;
  Activity last_;
  std::vector<std::string> storedErrors_;
  const std::string directory_ = kTestRoot.directory + "/restore", destination_ = directory_ + "/to";

 private:
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override { return location; }

  inline static int lastActivity_ = 0;
  uint64_t lastInode_ = 0;
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(kTestRoot.directory).value();

 protected:
  ItemFSRegistry registry_;
  const SecretStore secrets_{cryptor_, kTestRoot.directory};
  const StorageServices storage_{registry_, secrets_, *this};
  std::optional<RecordsInUse> recordsInUse_ =
      std::optional<RecordsInUse>(std::in_place);  // tests make it anew, as the next agent does
  RestoreServices services_{storage_, *recordsInUse_};
};

}  // namespace kiv
