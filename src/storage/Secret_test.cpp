/*
 * Runs SecretStore on a real temporary directory, with a LocalKeyCryptor opened on the same
 * directory. The tests save through the store, then look at the raw files below "secrets/" or load
 * the values again. GoogleTest builds a new fixture for each test, so no secret or key is carried
 * from one test to the next.
 */
#include "storage/Secret.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

#include "core/crypto/Random.h"
#include "core/io/Files.h"

namespace kiv {
namespace {

class SecretStoreTest : public testing::Test {
 protected:
  void TearDown() override { std::filesystem::remove_all(directory_); }
  // Members are initialized in the order of their declaration: the cryptor needs this directory,
  // and the store needs both.
  std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/kivXXXXXX").value();
  LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(directory_).value();
  SecretStore secrets_{cryptor_, directory_};
};

TEST_F(SecretStoreTest, KeepsEachKindInItsOwnFile) {
  // The same id 5 for several kinds shows that the directory name keeps them apart. In UNC paths,
  // slashes and backslashes both become underscores.
  const std::pair<Secret, std::string> kinds[] = {
      {Secret::passwordForStorageLocationDbId(5), "storagelocation/5"},
      {Secret::privateKeyPassphraseForStorageLocationDbId(5), "privatekey/5"},
      {Secret::smtpPasswordForBackupPlanDbId(5), "smtp/5"},
      {Secret::encryptionPasswordForBackupPlanDbId(5), "backupplan/5"},
      {Secret::keySetPasswordForBackupPlanDbId(5), "backupplankeyset/5"},
      {Secret::derivedEncryptionKeyForBackupPlanDbId(5), "backupplanderivedencryptionkey/5"},
      {Secret::proDerivedEncryptionKeyForBackupPlanDbId(5), "probackupplanderivedencryptionkey/5"},
      {Secret::passwordForUNCPath("//nas/backup"), "unc/__nas_backup"},
      {Secret::passwordForUNCPath("\\\\nas\\other"), "unc/__nas_other"},
      {Secret::proComputerPassword(), "proComputerPassword"},
  };
  // All kinds are saved before one is read, so a kind that overwrote another's file would show up
  // as a wrong value in the next loop.
  for (const auto& [secret, file] : kinds) ASSERT_TRUE(secrets_.save(secret, "geheim " + file)) << file;
  for (const auto& [secret, file] : kinds) {
    const std::string path = directory_ + "/secrets/" + file;
    struct stat status;
    ASSERT_EQ(::stat(path.c_str(), &status), 0) << path;
    // The mask keeps the set-id and sticky bits too, so the mode must be exactly read and write
    // for the owner.
    EXPECT_EQ(status.st_mode & 07777, 0600);
    EXPECT_FALSE(textOf(contentsOfFile(path).value()).contains("geheim"));
    EXPECT_EQ(secrets_.load(secret), "geheim " + file);
  }
}

TEST_F(SecretStoreTest, TellsMissingFromUnreadable) {
  const Secret secret = Secret::passwordForStorageLocationDbId(6);
  const auto missing = secrets_.load(secret).error();
  EXPECT_TRUE(missing.isErrorWithDomain("SecretErrorDomain", -2));
  EXPECT_EQ(missing.description(), "secret not found at " + directory_ + "/secrets/storagelocation/6");
  EXPECT_EQ(secrets_.loadKey(Secret::derivedEncryptionKeyForBackupPlanDbId(7)).error().description(),
            "derived encryption key not found for backup plan 7");

  ASSERT_TRUE(secrets_.save(secret, "x"));
  // Without the key file, a newly opened cryptor can't read what the old one wrote. That must not
  // look like a missing secret (-2).
  std::filesystem::remove(directory_ + "/localkeysv2.dat");
  const auto newCryptor = LocalKeyCryptor::open(directory_).value();
  const auto unreadable = SecretStore(newCryptor, directory_).load(secret);
  ASSERT_FALSE(unreadable);
  EXPECT_NE(unreadable.error().code(), -2);
  EXPECT_TRUE(unreadable.error().description().contains("localkeysv2.dat"));

  EXPECT_TRUE(secrets_.deleteExisting(secret));
  // The file is gone by now, and deleting it again must still succeed.
  EXPECT_TRUE(secrets_.deleteExisting(secret));
  EXPECT_EQ(secrets_.load(secret).error().code(), -2);
}

TEST_F(SecretStoreTest, KeepsKeysByteForByte) {
  // Random bytes may include zeros and invalid UTF-8, which handling them as text could lose.
  const Bytes key = dataWithRandomBytesOfLength(72);
  const Secret secret = Secret::derivedEncryptionKeyForBackupPlanDbId(1);
  ASSERT_TRUE(secrets_.saveKey(secret, key));
  EXPECT_EQ(secrets_.loadKey(secret), secretBytes(key));
}

}  // namespace
}  // namespace kiv
