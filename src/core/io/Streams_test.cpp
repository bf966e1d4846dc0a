#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <numeric>
#include <thread>

#include "core/io/BufferedInputStream.h"
#include "core/io/DataOutputStream.h"
#include "core/io/FDInputStream.h"
#include "core/io/FDOutputStream.h"
#include "core/io/FileInputStream.h"
#include "core/io/FileOutputStream.h"
#include "core/io/Files.h"
#include "core/io/WriteBuffer.h"

namespace kiv {
namespace {

using namespace std::chrono_literals;

Bytes counting(size_t length) {
  Bytes bytes(length);
  std::iota(bytes.begin(), bytes.end(), 0);
  return bytes;
}

// Gives and takes a few bytes at a time, as a pipe may.
class Trickle final : public InputStream, public OutputStream {
 public:
  explicit Trickle(Bytes bytes = {}, size_t step = 700) : bytes_(std::move(bytes)), step_(step) {}
  Result<size_t> read(ByteSpan into) override {
    largestRead = std::max(largestRead, into.size());
    const size_t count = std::min({into.size(), step_, bytes_.size() - position_});
    std::copy_n(bytes_.begin() + static_cast<ptrdiff_t>(position_), count, into.begin());
    position_ += count;
    return count;
  }
  Result<size_t> write(ByteView bytes) override {
    const size_t count = std::min(bytes.size(), step_);
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(count));
    return count;
  }
  Result<> close() override { return {}; }
  std::string description() const override { return "trickle"; }
  const Bytes& bytes() const { return bytes_; }
  size_t largestRead = 0;

 private:
  Bytes bytes_;
  size_t position_ = 0, step_;
};

TEST(BufferedInputStream, SmallAndLargeReadsGiveTheSameBytes) {
  const Bytes content = counting(3'000'000);
  Trickle source(content, 100'000);
  SimpleBufferedInputStream stream(source);
  Bytes all;
  for (size_t length : {1, 4, 5000, 4096, 1'500'000, 3, 0}) {
    const Bytes part = stream.readExactly(length).value();
    ASSERT_EQ(part.size(), length);
    all.insert(all.end(), part.begin(), part.end());
    ASSERT_EQ(stream.bytesReceived(), all.size());
  }
  all.push_back(stream.readByte().value());
  const Bytes rest = stream.slurp().value();
  all.insert(all.end(), rest.begin(), rest.end());
  EXPECT_EQ(all, content);
  EXPECT_EQ(stream.bytesReceived(), content.size());
  EXPECT_GT(source.largestRead, 1'000'000) << "large reads go past the buffer";
  EXPECT_TRUE(stream.readExactly(0));
}

TEST(BufferedInputStream, NamesTheStreamThatEndedEarly) {
  Trickle source(counting(6));
  SimpleBufferedInputStream stream(source);
  const auto error = stream.readExactly(10).error();
  EXPECT_TRUE(error.isErrorWithDomain("SimpleBufferedInputStreamErrorDomain", -4));
  EXPECT_EQ(error.description(), "<SimpleBufferedInputStream trickle> EOF after 6 of 10 bytes received");
  EXPECT_EQ(stream.readByte().error().code(), -4);
  EXPECT_EQ(stream.readExactly((uint64_t{1} << 31) + 1).error().code(), -1);
}

TEST(BufferedInputStream, ReadsLines) {
  std::string text = std::string(5000, 'x') + "\n\na\r\n\xFF\nb";
  Trickle source(Bytes(text.begin(), text.end()));
  SimpleBufferedInputStream stream(source);
  EXPECT_EQ(stream.readLine(), std::string(5000, 'x'));
  EXPECT_EQ(stream.readLine(), "");
  EXPECT_EQ(stream.readLine(), "a\r");
  EXPECT_FALSE(stream.readLine()) << "not UTF-8";
  EXPECT_EQ(stream.readLine().error().code(), -4) << "no line feed";
}

TEST(DataInputStream, Rewinds) {
  const Bytes content = counting(10);
  DataInputStream stream(content, "ten");
  EXPECT_EQ(stream.readExactly(4).value(), counting(4));
  EXPECT_EQ(stream.rest().size(), 6);
  EXPECT_EQ(stream.slurp().value().size(), 6);
  stream.rewindStream();
  EXPECT_EQ(stream.slurp(), content);
  EXPECT_EQ(stream.readByte().error().description(), "<DataInputStream: 10 bytes: ten> EOF");
  EXPECT_EQ(DataInputStream({}).slurp(), Bytes());
}

TEST(InputStream, FixedMemoryNeedsOneByteMore) {
  const Bytes content = counting(10);
  Bytes memory(11);
  EXPECT_EQ(DataInputStream(content).slurpIntoBuffer(memory), 10);
  EXPECT_EQ(DataInputStream(content).slurpIntoBuffer(ByteSpan(memory).first(10)).error().code(), -49);
}

TEST(BufferedOutputStream, WritesEverythingInOrder) {
  const Bytes content = counting(20'000);
  Trickle target;
  BufferedOutputStream stream(target);
  ByteView rest = content;
  for (size_t length : {1, 4095, 1, 5000, 10, 4096, 6797}) {
    ASSERT_TRUE(stream.writeFully(rest.first(length)));
    rest = rest.subspan(length);
  }
  ASSERT_TRUE(stream.flush());
  EXPECT_EQ(target.bytes(), content);
  EXPECT_EQ(stream.bytesWritten(), content.size());

  Trickle stuck({}, 0);
  BufferedOutputStream failing(stuck);
  ASSERT_TRUE(failing.writeFully(counting(3)));
  EXPECT_TRUE(failing.flush().error().isErrorWithDomain("BufferedOutputStreamErrorDomain", -4));
}

TEST(WriteBuffer, NeverWritesPastFixedMemory) {
  Bytes memory(12, 0xEE);
  WriteBuffer buffer(ByteSpan(memory).first(10));
  ASSERT_TRUE(buffer.appendBytes(counting(7)));
  EXPECT_EQ(buffer.appendBytes(counting(4)).error().code(), -49);
  EXPECT_EQ(buffer.length(), 10);
  EXPECT_EQ(memory[9], 2);
  EXPECT_EQ(memory[10], 0xEE);
  buffer.reset();
  EXPECT_EQ(buffer.length(), 0);

  WriteBuffer growing(300);
  ASSERT_TRUE(growing.appendBytes(counting(300)));
  EXPECT_EQ(growing.appendBytes(counting(1)).error().code(), -49);
  EXPECT_EQ(growing.toData(), counting(300));
}

class FileStreams : public testing::Test {
 protected:
  void SetUp() override { directory_ = createUniqueTempDirectory(testing::TempDir() + "/kivXXXXXX").value(); }
  void TearDown() override { std::filesystem::remove_all(directory_); }
  std::string path(const std::string& name) { return directory_ + "/" + name; }
  std::string directory_;
};

TEST_F(FileStreams, ReadAPart) {
  ASSERT_TRUE(writeAtomically(path("a"), counting(120), 0600));
  FileInputStream stream(path("a"), 100, 50);
  const Bytes part = stream.slurp().value();
  EXPECT_EQ(part.size(), 20);
  EXPECT_EQ(part[0], 100);
  EXPECT_EQ(FileInputStream(path("a"), 5, 10).slurp().value().size(), 10);

  ASSERT_EQ(::symlink("a", path("link").c_str()), 0);
  EXPECT_EQ(FileInputStream(path("link"), 0, 1).slurp().error().code(), posix::kELOOP);
  EXPECT_TRUE(FileInputStream(path("none"), 0, 1).slurp().error().isNotFound());
}

TEST_F(FileStreams, WriteOpensAtTheFirstByte) {
  ASSERT_TRUE(writeAtomically(path("a"), counting(3), 0600));
  { FileOutputStream untouched(path("a")); }
  EXPECT_EQ(contentsOfFile(path("a")).value().size(), 3);
  for (auto [append, length] : {std::pair(true, 5), {false, 2}}) {
    FileOutputStream stream(path("a"), append);
    ASSERT_TRUE(stream.writeFully(counting(2)));
    ASSERT_TRUE(stream.syncToDisk());
    ASSERT_TRUE(stream.close());
    EXPECT_EQ(contentsOfFile(path("a")).value().size(), length);
  }
  FileOutputStream full("/dev/full");
  EXPECT_EQ(full.writeFully(counting(1)).error().code(), posix::kENOSPC);
}

TEST(FDStreams, ThroughAPipe) {
  int ends[2];
  ASSERT_EQ(::pipe2(ends, O_CLOEXEC), 0);
  Descriptor writer(ends[1]);
  FDInputStream stream(Descriptor(ends[0]), "pipe", 50ms);
  const auto begin = std::chrono::steady_clock::now();
  const auto error = stream.slurp().error();
  EXPECT_GE(std::chrono::steady_clock::now() - begin, 50ms);
  EXPECT_EQ(error.code(), -11);
  EXPECT_TRUE(error.isTransientError());

  std::jthread other([&] {
    FDOutputStream to(writer.get());
    EXPECT_TRUE(to.writeFully(counting(200'000)));
    EXPECT_FALSE(to.close());
    writer.reset();
  });
  EXPECT_EQ(stream.slurp(), counting(200'000));
}

}  // namespace
}  // namespace kiv
