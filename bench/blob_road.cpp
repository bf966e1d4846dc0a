// The road of one blob into an encrypted set: cut from a file, named by its hash, looked up, compressed, encrypted and
// authenticated, packed. The single steps are measured, too. For each megabyte, the road should take little longer than
// all its steps together and two copies of the bytes.
//
// bytes_per_second is that of all threads together; the file's bytes lie in memory, and the storage location forgets
// what it gets.

#include <benchmark/benchmark.h>

#include <filesystem>
#include <iostream>
#include <random>

#include "backupset/index/BackupSetDB.h"
#include "backupset/write/BackupSetWriter.h"
#include "backupset/write/Chunker.h"
#include "core/codec/LZ4Compressor.h"
#include "core/crypto/AES.h"

namespace kiv {
namespace {

// Measures how fast file contents pass through chunking and BackupSetWriter, and how fast hashing,
// encryption and compression are alone. blobRoad shares one Set, with the writer, the index and
// the keys, among all its threads, while each thread has its own buffers and file. ForgetfulItemFS
// takes the place of the storage, so no disk or network behind the storage location adds to the
// time. step runs a single operation on the same kind of bytes, which makes the figures
// comparable.
template <class T>
T must(Result<T> result) {
  if (result) return detail::take(std::move(result));
  std::cerr << result.error().description() << "\n";
  std::exit(1);
}

// Listings are empty and reads fail as unsupported, so this serves only work that writes.
// createFile keeps no bytes and answers with their count.
class ForgetfulItemFS final : public ItemFS {
 public:
  std::string errorDomain() const override { return "ForgetfulErrorDomain"; }
  Result<ItemsByName> itemsByNameInDirectory(const std::string&, bool, OpDelegate*) override { return ItemsByName(); }
  Result<Item> itemAtPath(const std::string&, OpDelegate*) override { return unsupported("item"); }
  Result<Bytes> contentsOfFileAtPath(const std::string&, bool, DataTransferDelegate*, OpDelegate*) override {
    return unsupported("read");
  }
  Result<uint64_t> readContentsOfRange(std::optional<ByteRange>, const std::string&, ByteSpan, DataTransferDelegate*,
                                       OpDelegate*) override {
    return unsupported("read");
  }
  Result<Item> createFile(ByteView contents, const std::string&, const std::optional<std::string>&, std::optional<Date>,
                          DataTransferDelegate*, OpDelegate*) override {
    return Item{.fileSize = contents.size()};
  }
  Result<> removeFileAtPath(const std::string&, const std::optional<std::string>&, OpDelegate*) override { return {}; }
  Result<> removeDirectoryAtPath(const std::string&, OpDelegate*) override { return {}; }
};

// The bytes compress to about two thirds, as mixed files do.
Bytes fileOfLength(size_t length) {
  // The seed is fixed, so each call and each process gets the same bytes.
  std::mt19937_64 random(1);
  Bytes bytes(length);
  // Of each three blocks of 64 bytes, the first is filled with i / 640 and the other two are
  // random: bytes 0 to 63 are 0, bytes 64 to 191 random, and bytes 192 to 255 are 0 again.
  for (size_t i = 0; i < length; ++i) bytes[i] = static_cast<uint8_t>(i / 64 % 3 ? random() : i / 640);
  return bytes;
}

// Only a view is held, so the bytes have to outlive the stream. At the end, read copies nothing
// and returns 0.
struct MemoryStream final : InputStream {
  explicit MemoryStream(ByteView bytes) : rest(bytes) {}
  Result<size_t> read(ByteSpan into) override {
    const size_t count = std::min(into.size(), rest.size());
    std::memcpy(into.data(), rest.data(), count);
    rest = rest.subspan(count);
    return count;
  }
  std::string description() const override { return "memory"; }
  ByteView rest;
};

// The members' initializers below run before the constructor's body, in the order of their
// declaration. The key set therefore has to stand above the encryptor and decryptor made from it.
struct Set {
  Set() {
    std::filesystem::remove_all(directory);
    index = must(BackupSetDB::open(directory, "folder"));
    BackupPlan plan{.planUUID = "SET"};
    plan.backupFolderPlansByUUID["FOLDER"] = {.backupFolderUUID = "FOLDER", .blobStorageClass = "STANDARD"};
    // The writer is given the index and bare pointers to the encryptor and decryptor, so it is
    // made last.
    writer.emplace(slfs, plan, encryptor.get(), decryptor.get(), 2, *index, false);
  }
  // This goes backwards: first the writer, which was given the index, then the index, and its
  // files only when it is closed.
  ~Set() {
    writer.reset();
    index.reset();
    std::filesystem::remove_all(directory);
  }
  const std::string directory = std::filesystem::temp_directory_path() / "kiv-bench-road";
  const StorageLocationFS slfs{{std::make_unique<ForgetfulItemFS>(), "", false, false}};
  const std::shared_ptr<const KeySet> keySet =
      std::make_shared<const KeySet>(KeySet::withRandomKeys(SecretBytes(72, 1)));
  const std::unique_ptr<Encryptor> encryptor = must(Encryptor::create(keySet));
  const std::unique_ptr<Decryptor> decryptor = must(Decryptor::create(keySet));
  std::unique_ptr<BackupSetDB> index;
  std::optional<BackupSetWriter> writer;
};

// The static Set is built once, by the first thread to get here, while the others wait. It stays
// for the later sizes and thread counts, so its index fills up during the process.
void blobRoad(benchmark::State& state) {
  static Set set;
  static std::atomic<uint64_t> files = 0;
  BufferSet buffers("bench");
  Bytes file = fileOfLength(state.range(0));
  const auto backUp = [&] {
    // The counter belongs to all threads and is never reset, so no two calls get the same number.
    // With equal contents, the lookup would find the blob and the rest of the road would be
    // skipped.
    const uint64_t number = ++files;  // makes the content new
    // The number overwrites the first 8 bytes, so a file has to be at least that long.
    std::memcpy(file.data(), &number, sizeof number);
    MemoryStream stream(file);
    const auto chunker = ChunkerFactory::chunkerForInputStream(stream, 3, Provider::ofType("folder"), file.size());
    while (chunker->hasMoreChunks()) {
      // The buffer may be longer than the chunk; only the first length bytes belong to it.
      const uint64_t length = must(chunker->readChunkIntoBuffer(buffers.plaintextBuffer));
      must(set.writer->putBlob(buffers.plaintextBuffer.first(length), "bench", "FOLDER", buffers, {}));
    }
  };
  backUp();  // a worker's buffers are fresh memory only once
  for (auto _ : state) backUp();
  state.SetBytesProcessed(state.iterations() * state.range(0));
}

// The buffer is made once and used again in each iteration, so that its memory doesn't have to be
// fetched anew each time.
template <class Step>
void step(benchmark::State& state, Step work) {
  const Bytes file = fileOfLength(state.range(0));
  Buffer into("bench");
  for (auto _ : state) work(file, into);
  state.SetBytesProcessed(state.iterations() * state.range(0));
}

void sha256(benchmark::State& state) {
  // Nobody uses the digest, so without DoNotOptimize the compiler could drop the work.
  step(state, [](ByteView file, Buffer&) { benchmark::DoNotOptimize(Digest::of(Digest::Kind::sha256, {file})); });
}
void aesCBC(benchmark::State& state) {
  step(state, [](ByteView file, Buffer& into) {
    aesEncrypt(SecretBytes(32, 1), Bytes(16, 2), file, into.span());
    // This makes the compiler treat the encrypted bytes as read, so it can't leave out writing
    // them.
    benchmark::ClobberMemory();
  });
}
void lz4(benchmark::State& state) {
  step(state, [](ByteView file, Buffer& into) { must(LZ4Compressor::lz4Deflate(file, into)); });
}

void sizes(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgName("bytes")->Arg(30'000)->Arg(2'000'000)->Arg(40'000'000);
}
BENCHMARK(sha256)->Apply(sizes);
// With several threads, the rate is taken from the time on the clock rather than from processor
// time.
BENCHMARK(sha256)->Apply(sizes)->Threads(8)->UseRealTime();
BENCHMARK(aesCBC)->Apply(sizes);
BENCHMARK(lz4)->Apply(sizes);
BENCHMARK(blobRoad)->Apply(sizes);
// The range doubles, so this runs with 2, 4 and 8 threads; the line above covers one.
BENCHMARK(blobRoad)->Apply(sizes)->ThreadRange(2, 8)->UseRealTime();

}  // namespace
}  // namespace kiv

BENCHMARK_MAIN();
