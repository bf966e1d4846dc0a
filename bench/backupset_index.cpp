// The index of a large backup set: how many blobs one thread records and looks up in a second when ten million are
// there already. Making the file takes about two minutes and 3 GB in the temporary directory.

#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>

#include "backupset/index/BackupSetDB.h"
#include "backupset/index/Upkeep.h"

namespace kiv {
namespace {

// All benchmarks work on one Index, which theIndex makes on first use and keeps until the process
// exits. Its constructor writes the first ten million blobs with plain SQL; later ones go through
// the methods of BackupSetDB. next_ numbers the blobs and only grows: numbers below it are
// recorded, and identifier turns any number into the same text again, so no list of identifiers is
// needed. record and recordDirectory advance it, so the index keeps growing from one benchmark to
// the next.
constexpr uint64_t kBlobsThere = 10'000'000;
constexpr uint64_t kBlobsInPack = 1'000;
// A full pack has 1,000 * 40,000 = 40,000,000 bytes. The constructor's INSERT INTO pack_files has
// that length as a literal, so change it together with these constants.
constexpr uint64_t kBlobLength = 40'000;

template <class T>
T must(Result<T> result) {
  if (result) return detail::take(std::move(result));
  std::cerr << result.error().description() << "\n";
  std::exit(1);
}

// An identifier as random as a digest.
std::string identifier(uint64_t number) {
  // Four parts of 16 hexadecimal digits make 64, as many as SHA-256 has. Each mixing step can be
  // undone modulo 2^64 and number * 4 + part differs for each pair, so different numbers give
  // different texts.
  std::string text;
  for (int part = 0; part < 4; ++part) {
    uint64_t x = (number * 4 + part) * 0x9E3779B97F4A7C15;
    x = (x ^ (x >> 30)) * 0xBF58476D1CE4E5B9;
    x = (x ^ (x >> 27)) * 0x94D049BB133111EB;
    text += fmt::format("{:016x}", x ^ (x >> 31));
  }
  return text;
}

// Pack 300 lies in directory "2c", as 300 % 256 is 44, and its file name ends in "12c.pack".
std::string packPath(uint64_t pack) {
  return fmt::format("/set/blobpacks/{:02x}/{:032x}.pack", pack % 256, pack);
}

class Index {
 public:
  // The name is fixed, so what an earlier process left is removed first, and two processes mustn't
  // run this at the same time.
  Index() : directory_(std::filesystem::temp_directory_path() / "kiv-bench-index") {
    std::filesystem::remove_all(directory_);
    db_ = must(BackupSetDB::open(directory_, "folder"));
    must(db_->inTransaction([&](Connection& db) -> Result<> {
      // Random identifiers would touch pages all over the index with each insert. Building it
      // once, after the rows are there, is much faster.
      TRY(db.execute("DROP INDEX packed_blobs_blob_identifier"));
      TRY(db.execute("INSERT INTO relative_dirs (id, path) VALUES (1, '/set/blobpacks/old')"));
      for (; next_ < kBlobsThere; ++next_) {
        // Ids start at 1: blob 2,500 goes into pack 3, at offset 500 * 40,000 = 20,000,000.
        const auto pack = next_ / kBlobsInPack + 1;
        if (next_ % kBlobsInPack == 0)
          TRY(db.execute("INSERT INTO pack_files (id, relative_dir_id, filename, storage_class, committed, length) "
                         "VALUES (?, 1, ?, 'STANDARD', 1, 40000000)",
                         pack, std::to_string(pack)));
        TRY(db.execute(
            "INSERT INTO packed_blobs (pack_file_id, blob_identifier, offset, length, "
            "stretch_encryption_key, compression_type, backup_folder_uuid) VALUES (?, ?, ?, ?, 1, 2, 'unused')",
            pack, identifier(next_), next_ % kBlobsInPack * kBlobLength, kBlobLength));
      }
      TRY(db.execute("CREATE INDEX packed_blobs_blob_identifier ON packed_blobs (blob_identifier)"));
      return {};
    }));
    // The old database is closed before it is opened again; assigning alone would open the second
    // while the first still exists. The benchmarks thus start with a new connection, not the one
    // that did the filling.
    db_.reset();
    db_ = must(BackupSetDB::open(directory_, "folder"));
  }
  // The database is closed before its files go. std::abort skips this destructor, and the next
  // process then clears the directory.
  ~Index() {
    db_.reset();
    std::filesystem::remove_all(directory_);
  }

  bool contains(const std::string& identifier) {
    return must(db_->blobLocForNewestValidPackedBlobWithBlobIdentifier(identifier, "STANDARD")).has_value();
  }

  void check() { must(checkIntegrity(*db_, {})); }

  // Records a blob in packs that fill up and are stored, as a backup does.
  BlobLoc record() {
    // The first call has to start a pack, as pack_ is still 0. It does, because 10,000,000 is a
    // multiple of 1,000; keep it so when changing the constants.
    if (next_ % kBlobsInPack == 0) {
      commitPack();
      // next_ is at least 10,000,000 here, so this path never meets packPath(0), which the trees
      // use.
      packPath_ = packPath(next_);
      pack_ = must(db_->insertUncommittedPackFileWithRelativePath(*packPath_, false, "STANDARD"));
    }
    const BlobLoc blobLoc{.blobIdentifier = identifier(next_),
                          .isPacked = true,
                          .relativePath = packPath_,
                          .offset = next_ % kBlobsInPack * kBlobLength,
                          .length = kBlobLength};
    must(db_->insertPackedBlobLoc(blobLoc, pack_));
    ++next_;
    return blobLoc;
  }
  // Zero means that no pack is open, so the first call from record does nothing.
  void commitPack() {
    if (pack_) must(db_->commitPackFileWithDbId(pack_, kBlobsInPack * kBlobLength, {}, {}));
    pack_ = 0;
  }

  // Records a directory of new files, each looked up first.
  void recordDirectory(int files) {
    if (!treePack_) {
      treePackPath_ = packPath(0);
      treePack_ = must(db_->insertUncommittedPackFileWithRelativePath(*treePackPath_, false, "STANDARD"));
    }
    std::vector<Tree::Child> children;
    for (int i = 0; i < files; ++i) {
      // Finding the blob would mean that its identifier is there already, and the benchmark would
      // measure something else.
      if (contains(identifier(next_))) std::abort();
      // Braces evaluate from left to right, so the name still uses the number that record() then
      // advances.
      children.push_back(
          {fmt::format("file {}.txt", next_ % 100'000), std::make_shared<Node>(Node{.dataBlobLocs = {record()}})});
    }
    // The "t" keeps the tree's identifier apart from that of the next blob, which is made from the
    // same number.
    const BlobLoc blobLoc{.blobIdentifier = "t" + identifier(next_),
                          .isPacked = true,
                          .relativePath = treePackPath_,
                          .offset = next_,
                          .length = 1};
    auto references = must(db_->referencesOfTree(Tree(std::move(children)), "STANDARD"));
    must(db_->insertTree(blobLoc, treePack_, std::move(references)));
  }

 private:
  const std::string directory_;
  std::unique_ptr<BackupSetDB> db_;
  uint64_t next_ = 0;
  Shared<std::string> packPath_, treePackPath_;
  int64_t pack_ = 0, treePack_ = 0;
};

Index& theIndex() {
  static Index index;
  return index;
}

void reportMemory(benchmark::State& state) {
  // The second number in statm is the resident pages; the first is read into the same variable and
  // overwritten.
  uint64_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages >> pages;
  state.counters["resident_MB"] = static_cast<double>(pages) * 4096 / 1e6;
}

void lookUp(benchmark::State& state) {
  auto& index = theIndex();
  uint64_t number = 0;
  for (auto _ : state) {
    // The step shares no factor with 10,000,000, so no blob comes twice before each has come once.
    // The first two are 7,654,321 and 5,308,642.
    number = (number + 7'654'321) % kBlobsThere;
    if (!index.contains(identifier(number))) std::abort();
  }
  state.SetItemsProcessed(state.iterations());
  reportMemory(state);
}
BENCHMARK(lookUp)->UseRealTime()->Iterations(500'000);

// Measures the check for which a run waits before it removes anything.
void check(benchmark::State& state) {
  auto& index = theIndex();
  for (auto _ : state) index.check();
  // This is registered before the benchmarks that record, so exactly kBlobsThere blobs are there
  // when it runs.
  state.SetItemsProcessed(state.iterations() * kBlobsThere);
}
BENCHMARK(check)->UseRealTime()->Iterations(3)->Unit(benchmark::kSecond);

void record(benchmark::State& state) {
  auto& index = theIndex();
  for (auto _ : state) index.record();
  state.SetItemsProcessed(state.iterations());
  reportMemory(state);
}
BENCHMARK(record)->UseRealTime()->Iterations(500'000);

void backUpDirectories(benchmark::State& state) {
  auto& index = theIndex();
  for (auto _ : state) index.recordDirectory(static_cast<int>(state.range()));
  state.SetItemsProcessed(state.iterations() * state.range());
  reportMemory(state);
}
BENCHMARK(backUpDirectories)->Arg(1)->Arg(10)->Arg(100)->UseRealTime()->MinTime(10);

}  // namespace
}  // namespace kiv

BENCHMARK_MAIN();
