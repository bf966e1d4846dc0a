/*
 * Runs LocalKeyCryptor on a real temporary directory and checks when it makes a key file, when it
 * reuses one and when it must refuse.
 */
#include "core/crypto/LocalKeyCryptor.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

#include "core/io/Files.h"

namespace kiv {
namespace {

class LocalKeyCryptorTest : public testing::Test {
 protected:
  void TearDown() override { std::filesystem::remove_all(directory_); }
  // Declared before keyFile_, whose initial value is built from it.
  std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/kivXXXXXX").value();
  std::string keyFile_ = directory_ + "/localkeysv2.dat";
};

TEST_F(LocalKeyCryptorTest, KeepsItsKeysFromStartToStart) {
  const auto first = LocalKeyCryptor::open(directory_).value();
  struct stat status;
  ASSERT_EQ(::stat(keyFile_.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0600);

  const auto second = LocalKeyCryptor::open(directory_).value();
  for (const std::string text : {"", "geheim, ñ"}) {
    const std::string encrypted = first.encrypt(text).value();
    // Each object gets fresh random IVs, so the same text encrypts differently each time.
    EXPECT_NE(encrypted, first.encrypt(text).value());
    EXPECT_EQ(second.decrypt(encrypted).value(), text);
  }

  // With the file gone, open() succeeds with new keys, which cannot decrypt the older text.
  std::filesystem::remove(keyFile_);
  EXPECT_FALSE(LocalKeyCryptor::open(directory_).value().decrypt(first.encrypt("x").value()));
}

TEST_F(LocalKeyCryptorTest, NeverReplacesAKeyFileItCannotOpen) {
  ASSERT_TRUE(writeAtomically(keyFile_, bytesOf("damaged"), 0600));
  EXPECT_FALSE(LocalKeyCryptor::open(directory_));
  // Still the 7 bytes of "damaged", so the failed open wrote nothing.
  EXPECT_EQ(std::filesystem::file_size(keyFile_), 7u);
}

TEST_F(LocalKeyCryptorTest, RefusesKeysOfAnEarlierVersion) {
  // The content does not matter, since open() only looks whether this file exists.
  ASSERT_TRUE(writeAtomically(directory_ + "/localkeys.dat", bytesOf("keys"), 0600));
  EXPECT_EQ(LocalKeyCryptor::open(directory_).error().code(), -1);
  EXPECT_FALSE(std::filesystem::exists(keyFile_));
}

}  // namespace
}  // namespace kiv
