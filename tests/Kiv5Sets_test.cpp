#include <gmock/gmock.h>

#include <atomic>
#include <climits>
#include <filesystem>
#include <fstream>
#include <future>
#include <regex>

#include "backupset/earlier/Kiv5CacheJobManager.h"
#include "backupset/earlier/Kiv5KeySet.h"
#include "backupset/earlier/Kiv5Repo.h"
#include "backupset/read/PackRecord.h"
#include "core/base/KivAgentConstants.h"
#include "core/base/TestRoot.h"
#include "core/codec/Compression.h"
#include "core/codec/GZip.h"
#include "core/io/Files.h"
#include "platform/Task.h"
#include "storage/local/LocalItemFS.h"

namespace kiv {
namespace {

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
  // Adds a backup. Answers the bucket with its new commits.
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
        const auto loc = repo.blobLoc(piece, nullptr);
        ASSERT_TRUE(loc) << path << name << ": " << loc.error().description();
        if (loc->relativePath->starts_with("glacier:")) {
          content += archivedBlob(*loc);
          continue;
        }
        const auto blob = repo.readBlob(piece, buffers_, nullptr, nullptr);
        ASSERT_TRUE(blob) << path << name << ": " << blob.error().description();
        content += textOf(*blob);
        // Whoever has only the place reads the same.
        const auto decryptor = Decryptor::create(std::make_shared<const KeySet>(keySet())).value();
        BufferSet others("others");
        EXPECT_EQ(
            textOf(BlobLocReader(slfs_, computer_, decryptor.get()).readBlob(*loc, others, nullptr, nullptr).value()),
            textOf(*blob));
      }
    }
  }
  // As if the archive had been retrieved.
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
    const Bytes blob = uncompress(object, loc.compressionType).value();
    return std::string(textOf(blob));
  }

  const fs::path directory_ = kTestRoot.directory + "/kiv5", source_ = directory_ / "Photos (old) [2]",
                 location_ = directory_ / "location";
  std::string computer_;
  std::optional<KeySet> keySet_;
  bool cachesPacks_ = false;
  std::atomic<bool> isBusy_ = false;  // the location, when a job opens it
  StorageLocation storageLocation_{.dbId = 7, .providerType = "folder"};
  StorageLocationFS slfs_{openLocation(), Provider::ofType("folder"), 7};
  BufferSet buffers_{"test"};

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

// Each is a set, with a backup for each part between the bars.
class Kiv5Sets : public Kiv5Set, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(
    , Kiv5Sets,
    testing::Values("--keys 0 --commit 2 --tree 10 --head line|--commit 4 --tree 12 --compression 1",
                    "--keys 1 --commit 5 --tree 14 --packs noindex,count4 --settings encrypted|--commit 7 --tree 15",
                    "--keys 2 --tree 16 --commit 7 --compression 0 --packs noindex|--tree 17 --objects objects/2",
                    "--keys 2 --tree 18 --packs noindex,texts --objects objects2/1|--tree 19 --packs odd,twice",
                    "--keys 3 --settings binary --packs texts,twice,odd --stray|--piece 1000",
                    "--keys 3 --settings encrypted --type 2 --packs texts,twice,odd|--packs count4",
                    "--keys 1 --type 3 --packs noindex,odd|--packed 0"));

TEST_P(Kiv5Sets, AreReadAsWritten) {
  std::vector<std::string> expected;
  Json made;
  for (const auto options : std::views::split(std::string_view(GetParam()), '|')) {
    write("small", content("changed " + std::to_string(expected.size())));
    made = backUp(std::string_view(options.begin(), options.end()));
    expected.insert(expected.begin(), made["commits"][0]["sha1"]);
  }
  for (const bool cachesPacks : {false, true}) {
    cachesPacks_ = cachesPacks;
    slfs_ = StorageLocationFS(openLocation(), Provider::ofType("folder"), 7);
    const auto repo = open(made);
    EXPECT_EQ(repo->bucket().localPath, source_);
    EXPECT_EQ(commits(*repo), expected);
    EXPECT_EQ(files(*repo), sourceFiles());
  }
  const auto buckets = Kiv5Bucket::readAll(slfs_, computer_, keySet(), nullptr);
  ASSERT_TRUE(buckets) << buckets.error().description();
  EXPECT_EQ(buckets->size(), 1);
}

TEST_F(Kiv5Set, ObjectsAreFoundWhenPacksAndIndexesAreGone) {
  const Json made = backUp("--packs twice");
  auto repo = open(made);
  const auto files = this->files(*repo);
  EXPECT_EQ(files, sourceFiles());

  // Each object is in another pack, too.
  const auto tree = repo->treeBlobLoc(repo->headBlobKey(nullptr).value().value()).value();
  EXPECT_TRUE(fs::remove(location_.string() + *tree.relativePath));
  repo = open(made);
  EXPECT_NE(repo->treeBlobLoc(repo->headBlobKey(nullptr).value().value())->relativePath, tree.relativePath);
  EXPECT_EQ(this->files(*repo), files);

  for (const auto& entry : fs::recursive_directory_iterator(location_ / computer_ / "packsets"))
    if (entry.path().extension() == ".index") fs::resize_file(entry.path(), 0);
  fs::remove_all(fs::path(KivAgentConstants::shared().applicationSupportDir) / "cache.noindex");
  EXPECT_EQ(this->files(*open(made)), files);
}

TEST_F(Kiv5Set, DamagedPackHidesOnlyWhatItLacks) {
  const Json made = backUp("--packs noindex");
  const fs::path packs = location_ / computer_ / "packsets" / (made["bucketUUID"].get<std::string>() + "-blobs");
  const fs::path pack = fs::directory_iterator(packs)->path();
  fs::resize_file(pack, fs::file_size(pack) - 1);
  const auto bucket = Kiv5Bucket::read(slfs_, computer_, made["bucketUUID"], keySet(), nullptr).value();
  for (int again = 0; again < 2; ++again) EXPECT_EQ(cacheIndexes(bucket)->packErrors.size(), 1);
  const auto repo = Kiv5Repo::open(slfs_, bucket, keySet()).value();
  const auto commit = repo->commitWithBlobKey(repo->headBlobKey(nullptr).value().value(), buffers_, nullptr).value();
  const auto tree = repo->treeWithBlobKey(commit.treeBlobKey, buffers_, nullptr).value();
  int found = 0, missing = 0;
  for (const char* name : {"small", "link"}) {
    const auto blob = repo->readBlob(tree.nodes.at(name).dataBlobKeys.at(0), buffers_, nullptr, nullptr);
    ++(blob ? found : missing);
    EXPECT_TRUE(blob || blob.error().isNotFound());
  }
  EXPECT_GE(found, 1);
}

TEST_F(Kiv5Set, OnlyTheRightPasswordOpensIt) {
  Json made = backUp("--keys 0");
  const auto wrong = openKeySet("wrong").value();  // nothing tells it yet
  const auto repo = open(made);
  const auto head = repo->headBlobKey(nullptr).value().value();
  EXPECT_EQ(
      Kiv5Repo::open(slfs_, repo->bucket(), wrong).value()->commitWithBlobKey(head, buffers_, nullptr).error().code(),
      -46);

  fs::remove_all(location_ / computer_);
  made = backUp("--keys 2");
  EXPECT_EQ(openKeySet("wrong").error().code(), -46);
  keySet_.reset();
  EXPECT_EQ(files(*open(made)), sourceFiles());

  // A plan has taken it over, and then got another password.
  backUp("--keys 2 --head none --migrated whole");
  const std::string path = location_ / computer_ / "encryptedkeyset.dat";
  KeySet changed = KeySet::openWithPassword(contentsOfFile(path).value(), "pässword").value();
  changed.setDerivedEncryptionKeyUsingEncryptionPassword("new");
  ASSERT_TRUE(writeAtomically(path, changed.encryptedRepresentation().value(), 0600));
  EXPECT_EQ(openKeySet("pässword").error().code(), -46);
  keySet_ = openKeySet("new").value();
  EXPECT_EQ(files(*open(made)), sourceFiles());

  fs::remove(path);
  backUp("--keys 2 --head none --damaged-keys");
  EXPECT_FALSE(openKeySet("pässword")) << "the newest file counts";
}

TEST_F(Kiv5Set, ExclusionsBecomeExpressions) {
  const Json made = backUp("");
  const auto bucket = Kiv5Bucket::read(slfs_, computer_, made["bucketUUID"], keySet(), nullptr).value();
  EXPECT_EQ(bucket.ignoredRelativePaths, (std::vector<std::string>{"/ignored", "ignored too"}));
  std::map<uint32_t, int> types;
  for (const auto& [type, text] : bucket.bucketExcludes) {
    ++types[type];
    if (type != Kiv5BucketExclude::kRegularExpression || !text) continue;
    const std::regex expression(*text);
    const int match = (*text)[text->find("excluded \\(") + 11] - '0';
    const std::string name = fmt::format("excluded ({}) [2] & more", match);
    EXPECT_TRUE(std::regex_match(source_.string() + "/directory/" + name, expression)) << *text;
    EXPECT_EQ(std::regex_match(source_.string() + "/directory/" + name + " and more", expression),
              match == 2 || match == 6);
    EXPECT_EQ(std::regex_match(source_.string() + "/directory/not " + name, expression), match == 2 || match == 7);
    EXPECT_FALSE(std::regex_match("/elsewhere/" + name, expression));
  }
  EXPECT_EQ(types, (std::map<uint32_t, int>{{0, 5}, {1, 1}, {2, 1}, {3, 1}, {4, 1}, {5, 9}}));
}

TEST_F(Kiv5Set, JobsAreSharedAndEndedByTheirOwners) {
  const Json made = backUp("");
  const auto bucket = Kiv5Bucket::read(slfs_, computer_, made["bucketUUID"], keySet(), nullptr).value();
  const PackSetId trees = Kiv5Repo::packSets(bucket, 7)[0];
  EXPECT_EQ(manager_.status(trees).error().code(), -2);

  isBusy_ = true;
  EXPECT_TRUE(manager_.startJob(storageLocation_, trees, withKeySet()));
  EXPECT_EQ(manager_.startJob(storageLocation_, trees, withKeySet()).error().description(),
            "a matching job already exists");
  StopAfter soon(2);
  EXPECT_EQ(cacheIndexes(bucket, &soon).error().code(), -7);
  EXPECT_EQ(manager_.status(trees).value()["finished"], false);

  // A client ends its job while somebody else waits for the same indexes.
  auto waiting = std::async([&] { return cacheIndexes(bucket); });
  std::this_thread::sleep_for(10ms);
  manager_.cancelJob(trees);
  EXPECT_EQ(manager_.status(trees).error().description(), "abort requested\n");
  isBusy_ = false;
  const auto outcome = waiting.get();
  ASSERT_TRUE(outcome) << outcome.error().description();

  EXPECT_TRUE(manager_.startJob(storageLocation_, trees, withKeySet()));
  const auto isFinished = [&] { return manager_.status(trees).value()["finished"].get<bool>(); };
  while (!isFinished()) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(manager_.status(trees).error().code(), -2) << "its end is told once";
}

}  // namespace
}  // namespace kiv
