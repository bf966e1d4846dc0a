#include "backupset/read/PlanKeySet.h"

#include "backupset/format/BackupRecord.h"
#include "backupset/read/TestLocation.h"
#include "core/codec/LZ4Compressor.h"
#include "core/crypto/Cryptors.h"

namespace kiv {
namespace {

class PlanKeySetTest : public TestLocation {
 protected:
  Result<KeySet> open(int64_t planDbId, const std::optional<std::string>& givenPassword = {}) {
    return openPlanKeySet(slfs_, uuid_, planDbId, secrets_, nullptr, givenPassword);
  }
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(kTestRoot.directory).value();
  const SecretStore secrets_{cryptor_, kTestRoot.directory};
};

TEST_F(PlanKeySetTest, OpensWithWhateverIsLeft) {
  EXPECT_EQ(open(1).error().code(), -2) << "no key set";
  const SecretBytes key = KeySet::deriveEncryptionKeyWithRandomSalt("password");
  const SecretBytes otherKey = KeySet::deriveEncryptionKeyWithRandomSalt("earlier password");
  const KeySet keySet = KeySet::withRandomKeys(key);
  fs_->files[at("encryptedkeyset.dat")] = keySet.encryptedRepresentation().value();

  const auto saveKey = [&](Secret secret) { ASSERT_TRUE(secrets_.saveKey(secret, key)); };
  const auto savePassword = [&](Secret secret) { ASSERT_TRUE(secrets_.save(secret, "password")); };
  // Each plan has one secret that opens the set. Some also have an outdated key as the plan's own.
  saveKey(Secret::derivedEncryptionKeyForBackupPlanDbId(1));
  saveKey(Secret::nextDerivedEncryptionKeyForBackupPlanDbId(2));
  saveKey(Secret::proDerivedEncryptionKeyForBackupPlanDbId(3));
  savePassword(Secret::keySetPasswordForBackupPlanDbId(4));
  savePassword(Secret::encryptionPasswordForBackupPlanDbId(5));
  for (int64_t plan : {2, 4})
    ASSERT_TRUE(secrets_.saveKey(Secret::derivedEncryptionKeyForBackupPlanDbId(plan), otherKey));
  for (int64_t plan = 1; plan <= 6; ++plan) {
    const auto opened = open(plan, plan == 6 ? std::optional("password") : std::nullopt);
    ASSERT_TRUE(opened) << plan;
    EXPECT_EQ(opened->encryptionKey(), keySet.encryptionKey());
    EXPECT_EQ(secrets_.loadKey(Secret::derivedEncryptionKeyForBackupPlanDbId(plan)), key) << plan;
  }

  EXPECT_TRUE(openPlanKeySet(slfs_, uuid_, {}, secrets_, nullptr, "password"));
  EXPECT_EQ(openPlanKeySet(slfs_, uuid_, {}, secrets_, nullptr).error().code(), -46);
  EXPECT_EQ(open(7, "wrong").error().description(), "incorrect password");
  ASSERT_TRUE(secrets_.saveKey(Secret::derivedEncryptionKeyForBackupPlanDbId(7), otherKey));
  EXPECT_TRUE(open(7, "wrong").error().description().starts_with("salt")) << "the first failure";
  EXPECT_EQ(secrets_.loadKey(Secret::derivedEncryptionKeyForBackupPlanDbId(7)), otherKey);

  // The newest copy takes the place of a damaged key-set file. Older copies may have a password that should open
  // nothing any more.
  Bytes& file = fs_->files[at("encryptedkeyset.dat")];
  fs_->files[at("keyset_history/encryptedkeyset_1700000001.dat")] = file;
  fs_->files[at("keyset_history/encryptedkeyset_1700000000.dat")] =
      KeySet::withRandomKeys(otherKey).encryptedRepresentation().value();
  file.back() ^= 1;
  const auto opened = open(8, "password");
  ASSERT_TRUE(opened);
  EXPECT_EQ(opened->encryptionKey(), keySet.encryptionKey());
  EXPECT_EQ(open(9, "earlier password").error().description(), "incorrect password");
  fs_->files.erase(at("encryptedkeyset.dat"));
  EXPECT_TRUE(open(10, "password"));
  EXPECT_EQ(open(11, "earlier password").error().description(), "incorrect password") << "it isn't unencrypted";

  fs_->files[at("encryptedkeyset.dat")] = keySet.encryptedRepresentation().value();
  EXPECT_TRUE(open(10));  // and keeps a copy
  BackupRecord record{.backupFolderUUID = "FOLDER",
                      .backupPlanUUID = uuid_,
                      .creationDate = dateFromSeconds(1'700'000'000),
                      .backupPlanJSON = {{"name", "plan"}}};
  const Bytes plain = LZ4Compressor::lz4Deflate(bytesOf(json::write(record.toJSON()))).value();
  const std::string copy = at("keyset_history/encryptedkeyset_1700000000.dat");
  fs_->files = {{record.relativePath(), cryptorsFor(keySet)->first->encrypt(plain, true).value()}, {copy, {}}};
  fs_->beforeRead = [&](std::string_view, const std::string& path) -> Result<> {
    if (path == copy) fs_->files.erase(path);  // it was only in an old listing
    return {};
  };
  EXPECT_TRUE(open(10));
  fs_->files.clear();
  EXPECT_EQ(open(10).error().code(), -2) << "the set is gone";
  record.creationDate = dateFromSeconds(1'700'000'001);
  fs_->files = {{record.relativePath(), plain}};
  EXPECT_EQ(open(10).error().code(), -2) << "a set that is not encrypted has its place";
}

}  // namespace
}  // namespace kiv
