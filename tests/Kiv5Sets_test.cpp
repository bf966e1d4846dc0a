/*
 * Writes backup sets of version 5 in many variants and checks that they are read back as they were
 * written, also with damaged files, lost packs or changed passwords. Reading goes from the bucket
 * to the repo, its head commit, the trees and finally the blobs. Other tests turn such trees into
 * those of today, turn exclusions into regular expressions, and share the jobs that cache pack
 * indexes. The fixture keeps its key set and a cache on this computer between calls, so tests that
 * change stored files or keys by hand drop these first where the change has to show.
 */
#include <gmock/gmock.h>

#include <future>
#include <regex>

#include "TestKiv5Set.h"
#include "TestRuns.h"
#include "backupset/earlier/Kiv5Conversion.h"
#include "backupset/earlier/TestEarlierSet.h"
#include "kivagent/activity/TestJobHost.h"
#include "kivagent/restore/RestoreJob.h"

namespace kiv {
namespace {

// Each text makes a set, with a backup for each part between the bars.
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
  // A text such as "--keys 3|--piece 1000" gives two backups of one set. "small" reads "changed 0"
  // in the first and "changed 1" in the second, so their commits differ.
  for (const auto options : std::views::split(std::string_view(GetParam()), '|')) {
    write("small", content("changed " + std::to_string(expected.size())));
    made = backUp(std::string_view(options.begin(), options.end()));
    // The newest commit goes to the front, because commits() is expected to list them from the
    // newest to the oldest.
    expected.insert(expected.begin(), made["commits"][0]["sha1"]);
  }
  for (const bool cachesPacks : {false, true}) {
    // The flag is set before the location is opened anew. Both rounds read the same set and must
    // give the same result.
    cachesPacks_ = cachesPacks;
    slfs_ = StorageLocationFS(openLocation(), Provider::ofType("folder"), 7);
    const auto repo = open(made);
    EXPECT_EQ(repo->bucket().localPath, source_);
    EXPECT_EQ(commits(*repo), expected);
    EXPECT_EQ(files(*repo), sourceFiles());
  }
  const auto buckets = Kiv5Bucket::readAll(slfs_, computer_, keySet(), nullptr);
  ASSERT_TRUE(buckets) << buckets.error().description();
  // However many backups the parameter asks for, they belong to one source and so to one bucket.
  EXPECT_EQ(buckets->size(), 1);
}

TEST_F(Kiv5Set, ObjectsAreFoundWhenPacksAndIndexesAreGone) {
  const Json made = backUp("--packs twice");
  auto repo = open(made);
  // The local variable hides the method of the same name, hence the calls through this.
  const auto files = this->files(*repo);
  EXPECT_EQ(files, sourceFiles());

  // Each object is in another pack, too.
  const auto tree = repo->treeBlobLoc(repo->headBlobKey(nullptr).value().value()).value();
  EXPECT_TRUE(fs::remove(location_.string() + *tree.relativePath));
  // Opens the repo again after the removal. The place it gives now must be another one, or the
  // deleted pack would still be in use.
  repo = open(made);
  EXPECT_NE(repo->treeBlobLoc(repo->headBlobKey(nullptr).value().value())->relativePath, tree.relativePath);
  EXPECT_EQ(this->files(*repo), files);

  // An empty index file is still there but tells nothing. With the local cache gone as well, the
  // places of objects can come only from the packs.
  for (const auto& entry : fs::recursive_directory_iterator(location_ / computer_ / "packsets"))
    if (entry.path().extension() == ".index") fs::resize_file(entry.path(), 0);
  fs::remove_all(fs::path(KivAgentConstants::shared().applicationSupportDir) / "cache.noindex");
  EXPECT_EQ(this->files(*open(made)), files);
}

TEST_F(Kiv5Set, DamagedPackHidesOnlyWhatItLacks) {
  const Json made = backUp("--packs noindex");
  const fs::path packs = location_ / computer_ / "packsets" / (made["bucketUUID"].get<std::string>() + "-blobs");
  // Takes whichever pack the directory lists first, so the test can't know which blobs will be
  // hit.
  const fs::path pack = fs::directory_iterator(packs)->path();
  fs::resize_file(pack, fs::file_size(pack) - 1);
  const auto bucket = Kiv5Bucket::read(slfs_, computer_, made["bucketUUID"], keySet(), nullptr).value();
  // The second call must report the damaged pack as well: an error may not disappear because the
  // other indexes have been cached by then.
  for (int again = 0; again < 2; ++again) EXPECT_EQ(cacheIndexes(bucket)->packErrors.size(), 1);
  const auto repo = Kiv5Repo::open(slfs_, bucket, keySet()).value();
  const auto commit = repo->commitWithBlobKey(repo->headBlobKey(nullptr).value().value(), buffers_, nullptr).value();
  const auto tree = repo->treeWithBlobKey(commit.treeBlobKey, buffers_, nullptr).value();
  int found = 0, missing = 0;
  for (const char* name : {"small", "link"}) {
    const auto blob = repo->readBlob(tree.nodes.at(name).dataBlobKeys.at(0), buffers_, nullptr, nullptr);
    ++(blob ? found : missing);
    // A blob in the damaged pack must be reported as not found, and not with some other error that
    // would point to a wider problem.
    EXPECT_TRUE(blob || blob.error().isNotFound());
  }
  // Only a lower bound can be checked, since the order of the directory decides which blobs are
  // hit.
  EXPECT_GE(found, 1);
}

// Damage shows only when data is read: this encryption is not authenticated, and nothing here is compressed.
TEST_F(Kiv5Set, DamagedFilesCrashNoRestore) {
  const Json made = backUp("--keys 0 --compression 0 --packed 1000 --piece 50000");
  RecordsInUse recordsInUse;
  TestJobHost host;
  // The restores share one destination, so existing files have to be overwritten.
  RestoreRequest request{.activity = {.createdDate = now(), .uuid = "restore", .backupSetUUID = computer_},
                         .storageLocation = storageLocation_,
                         .encryptionPassword = "pässword",
                         .selectedRelativePaths = {"/"},
                         .destinationParams = {{"path", directory_ / "restored"}},
                         .overwriteExistingFiles = true,
                         .requestor = {::geteuid(), ::getegid()}};
  request.backupRecord.backupPlanUUID = computer_;
  request.backupRecord.backupFolderUUID = made["bucketUUID"];
  request.backupRecord.kiv5TreeBlobKey = made["commits"][0]["treeBlobKey"];
  const auto restore = [&] {
    // The cache is emptied before each restore. Otherwise data from an earlier round could hide
    // the damage.
    fs::remove_all(fs::path(KivAgentConstants::shared().applicationSupportDir) / "cache.noindex");
    const RestoreServices services{.storage = storage_, .recordsInUse = recordsInUse, .kiv5Indexes = &manager_};
    RestoreJob(request, services, host).run();
  };

  // The paths are collected before anything is changed, because the loop below rewrites the very
  // files that the iterator would visit.
  std::vector<fs::path> files;
  for (const auto& entry : fs::recursive_directory_iterator(location_))
    if (entry.is_regular_file()) files.push_back(entry.path());
  for (const fs::path& file : files) {
    const Bytes whole = contentsOfFile(file).value();
    // What a restore from a damaged copy brings back is not checked here, only that the process
    // survives it.
    damage(whole, 4, [&](ByteView copy) {
      std::ofstream(file) << textOf(copy);
      restore();
    });
    // Puts the whole file back before the next one is damaged, so that only one file is damaged at
    // a time.
    std::ofstream(file) << textOf(whole);
  }
  // The set is whole again, so this restore must succeed, also over what the earlier ones left at
  // the destination.
  restore();
  EXPECT_EQ(host.last.errorCount, 0);
  EXPECT_EQ(textOf(contentsOfFile(directory_ / "restored/small").value()), std::string(3000, 'x'));
}

TEST_F(Kiv5Set, BecomesTreesOfToday) {
  write("alone", content("alone"));
  auto repo = open(backUp("--packed 10 --change small uid=70000 --change text.gz st_ino=0 --change empty st_ino=0"));
  // Refers to the variable repo and not to one repo object: after repo is assigned again at the
  // end of the test, this gives the root of the new backup.
  const auto root = [&] {
    const auto commit = repo->commitWithBlobKey(repo->headBlobKey(nullptr).value().value(), buffers_, nullptr).value();
    return std::pair(repo->treeWithBlobKey(commit.treeBlobKey, buffers_, nullptr).value(), commit.treeBlobKey);
  };
  // Asks the repo for the exact place of a blob. treeFromKiv5Tree() below works without this
  // function, so its places may lack a length.
  const auto exact = [&](const BlobKey& key) { return repo->blobLoc(key, nullptr); };
  const auto [kiv5Tree, key] = root();
  // The tree of a directory is not that of a single file, so there is nothing to return.
  EXPECT_EQ(singleFileOfKiv5Tree(kiv5Tree), nullptr);
  const auto tree = treeFromKiv5Tree(kiv5Tree, *repo).value();
  const auto directory = nodeFromKiv5Directory(kiv5Tree, repo->treeBlobLoc(key).value(), tree, exact).value();
  struct stat status;
  ASSERT_EQ(::stat(source_.c_str(), &status), 0);
  EXPECT_EQ(directory.mac_st_mode, status.st_mode);
  EXPECT_EQ(directory.modificationTime, (Timespec{status.st_mtim.tv_sec, status.st_mtim.tv_nsec}));
  EXPECT_EQ(directory.containedFilesCount, 4);

  EXPECT_TRUE(tree.childNodeWithName("empty")->dataBlobLocs.empty()) << "there is no such object";
  const auto small = tree.childNodeWithName("small");
  // 70000 doesn't fit into 16 bits, so a user ID that was cut short on the way would show here.
  EXPECT_EQ(small->mac_st_uid, 70000);
  EXPECT_EQ(small->itemSize, 3000);
  // The blob is a file by itself: only the storage location knows its length.
  const BlobLoc likely = small->dataBlobLocs.at(0);
  // Although the length isn't known yet, the place must lead back to the right key and content.
  EXPECT_FALSE(likely.isPacked);
  EXPECT_EQ(textOf(repo->readBlob(blobKeyOfKiv5BlobLoc(likely), buffers_, nullptr, nullptr).value()),
            std::string(3000, 'x'));
  // Made with the exact lookup, the same node does know the length of its blob.
  EXPECT_GT(nodeFromKiv5File(kiv5Tree.nodes.at("small"), exact)->dataBlobLocs.at(0).length, 0);

  // Goes one level down: the place of the subdirectory's tree is turned back into a key, which the
  // repo can read.
  const auto below =
      repo->treeWithBlobKey(blobKeyOfKiv5BlobLoc(*tree.childNodeWithName("directory")->treeBlobLoc), buffers_, nullptr);
  const auto treeBelow = treeFromKiv5Tree(below.value(), *repo).value();
  EXPECT_NE(treeBelow.childNodeWithName("text.gz")->computerOSType, Node::kMacOS);

  // From here on the source is one file and no directory. Its tree must be recognized as such, and
  // 5 is the length of the text "alone".
  source_ /= "alone";
  repo = open(backUp(""));
  EXPECT_EQ(singleFileOfKiv5Tree(root().first)->uncompressedDataSize, 5);
}

TEST_F(Kiv5Set, OnlyTheRightPasswordOpensIt) {
  Json made = backUp("--keys 0");
  const auto wrong = openKeySet("wrong").value();  // nothing shows yet that it is wrong
  const auto repo = open(made);
  const auto head = repo->headBlobKey(nullptr).value().value();
  // With these keys a wrong password is noticed only when something is decrypted. Opening the repo
  // succeeds, and reading the first commit fails with -46.
  EXPECT_EQ(
      Kiv5Repo::open(slfs_, repo->bucket(), wrong).value()->commitWithBlobKey(head, buffers_, nullptr).error().code(),
      -46);

  // Removes the set, so that the next backup makes one with another kind of keys.
  fs::remove_all(location_ / computer_);
  made = backUp("--keys 2");
  // Here the key set itself shows that the password is wrong, before any object is read.
  EXPECT_EQ(openKeySet("wrong").error().code(), -46);
  // Drops the key set of the removed set. The new one has its own keys.
  keySet_.reset();
  EXPECT_EQ(files(*open(made)), sourceFiles());

  // A plan has taken the set over, and then got another password.
  backUp("--keys 2 --head none --migrated whole");
  const std::string path = location_ / computer_ / "encryptedkeyset.dat";
  // Only the password changes. The keys in the set stay the same, so the backup made before can be
  // read with "new".
  KeySet changed = KeySet::openWithPassword(contentsOfFile(path).value(), "pässword").value();
  changed.setDerivedEncryptionKeyUsingEncryptionPassword("new");
  const Bytes file = changed.encryptedRepresentation().value();
  // The file and its dated copy are written alike. If one of them kept the old state, the result
  // would depend on which is read.
  for (const auto& each : {path, location_.string() + BackupSetPaths(computer_).keySetCopy(now())})
    ASSERT_TRUE(writeAtomically(each, file, 0600));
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
    // Excludes of other types, and those without a text, have no expression to try out.
    if (type != Kiv5BucketExclude::kRegularExpression || !text) continue;
    const std::regex expression(*text);
    // The searched text has 11 characters, so the digit comes right after it: "excluded \(3" gives
    // 3, and the name to match is "excluded (3) [2] & more".
    const int match = (*text)[text->find("excluded \\(") + 11] - '0';
    const std::string name = fmt::format("excluded ({}) [2] & more", match);
    EXPECT_TRUE(std::regex_match(source_.string() + "/directory/" + name, expression)) << *text;
    // Two of the rules allow more text after the name, and two allow text before it. Rule 2 is in
    // both pairs, so it finds the name anywhere.
    EXPECT_EQ(std::regex_match(source_.string() + "/directory/" + name + " and more", expression),
              match == 2 || match == 6);
    EXPECT_EQ(std::regex_match(source_.string() + "/directory/not " + name, expression), match == 2 || match == 7);
    // The expressions include the path of the source: a file of the same name elsewhere must not
    // match.
    EXPECT_FALSE(std::regex_match("/elsewhere/" + name, expression));
  }
  EXPECT_EQ(types, (std::map<uint32_t, int>{{0, 6}, {1, 1}, {2, 1}, {3, 1}, {4, 1}, {5, 9}}));
}

TEST_F(Kiv5Set, JobsAreSharedAndEndedByTheirOwners) {
  const Json made = backUp("");
  const auto bucket = Kiv5Bucket::read(slfs_, computer_, made["bucketUUID"], keySet(), nullptr).value();
  const PackSetId trees = Kiv5Repo::packSets(bucket, 7)[0];
  // Before a job is started, asking for its state is an error.
  EXPECT_EQ(manager_.status(trees).error().code(), -2);

  // Holds the job back, so that it is still unfinished in the steps below.
  isBusy_ = true;
  EXPECT_TRUE(manager_.startJob(storageLocation_, trees, withKeySet()));
  EXPECT_EQ(manager_.startJob(storageLocation_, trees, withKeySet()).error().description(),
            "a matching job already exists");
  // This caller gives up waiting and gets -7. The job goes on, because it was started by someone
  // else.
  StopAfter soon(2);
  EXPECT_EQ(cacheIndexes(bucket, &soon).error().code(), -7);
  EXPECT_EQ(manager_.status(trees).value()["finished"], false);

  // A client ends its job while another thread waits for the same indexes.
  auto waiting = std::async([&] { return cacheIndexes(bucket); });
  // Gives the other thread time to begin waiting before the job is cancelled.
  std::this_thread::sleep_for(10ms);
  manager_.cancelJob(trees);
  EXPECT_EQ(manager_.status(trees).error().description(), "abort requested\n");
  isBusy_ = false;
  // The waiting thread must get its indexes all the same: cancelling ends the client's job, and
  // not the work that others wait for.
  const auto outcome = waiting.get();
  ASSERT_TRUE(outcome) << outcome.error().description();

  EXPECT_TRUE(manager_.startJob(storageLocation_, trees, withKeySet()));
  // The loop has to stop at the first answer that says finished. The next call already returns an
  // error, and value() can't be used on that.
  const auto isFinished = [&] { return manager_.status(trees).value()["finished"].get<bool>(); };
  while (!isFinished()) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(manager_.status(trees).error().code(), -2) << "its end is told once";
}

}  // namespace
}  // namespace kiv
