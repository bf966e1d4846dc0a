/*
 * Gets the keys of a version-5 computer from whichever source exists. A key file left by a plan
 * goes first, then the dat files from the newest version down, and at last the password itself. At
 * each step only "not found" leads on to the next source; other errors are returned, so that a
 * file that can't be read now is never taken for an older form of encryption.
 */
#include "backupset/earlier/Kiv5KeySet.h"

#include "backupset/format/BackupSetPaths.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Decryptor.h"
#include "core/crypto/LockedKeys.h"

namespace kiv {

static constexpr std::string_view kDatFileErrorDomain = "EncryptionDatFileErrorDomain";

// Opens a dat file, which has the encryption key, the HMAC key and, since version 3, a salt for the names of objects,
// 32 bytes each. In version 1 it has the master key, a text.
static Result<SecretBytes> unlock(ByteView file, std::string_view password) {
  auto keys = unlockKeys(file, "ENCRYPTIONV2", password);  // the same header in all versions
  if (keys) return keys;
  const Error& error = keys.error();
  // The code stays as it is; only the text for a wrong password is replaced.
  const bool isWrong = error.code() == code::kWrongPassword;
  return fail(kDatFileErrorDomain, error.code(),
              isWrong ? "HMACSHA256 of encryption dat file does not match" : error.description());
}

Result<KeySet> kiv5KeySetWithPassword(const StorageLocationFS& slfs, const std::string& computerUUID,
                                      std::string_view encryptionPassword, OpDelegate* opDelegate) {
  const auto read = [&](std::string_view name) {
    return slfs.contentsOfFileAtRelativePath(fmt::format("/{}/{}", computerUUID, name), nullptr, opDelegate);
  };
  // Ends as the version of the file that was found, or as 0 when there is none. With only
  // encryptionv2.dat present, version 3 is not found, the count drops to 2, and the loop stops
  // there.
  int32_t version = 3;
  auto file = read("encryptionv3.dat");
  while (!file && file.error().isNotFound() && --version > 0) file = read(fmt::format("encryptionv{}.dat", version));
  if (!file && !file.error().isNotFound()) return fail(file.error());
  const SecretBytes keys = file ? TRY(unlock(*file, encryptionPassword)) : secretBytes(bytesOf(encryptionPassword));

  // Covers both version 1 and 0, where `keys` is the password itself. Both give a key set of
  // encryption version 1, without an HMAC key.
  if (version <= 1) {
    // Settings, and objects of the oldest backups, can be read without the salt. All other objects can't.
    const auto salt = read("salt");
    if (!salt && !salt.error().isNotFound()) return fail(salt.error());
    return KeySet(1, keys, {}, salt ? secretBytes(*salt) : SecretBytes(), {});
  }
  const size_t expected = 32 * static_cast<size_t>(version);
  // Version 3 needs 96 bytes and version 2 needs 64. The slices below rely on this and would
  // otherwise run past the end.
  if (keys.size() != expected)
    return fail(kDatFileErrorDomain, -1,
                fmt::format("unexpected master keys length {} (expected {})", keys.size(), expected));
  const auto begin = keys.begin();
  // Bytes 0 to 31 are the encryption key, 32 to 63 the HMAC key, and 64 to 95 the salt. Version 2
  // has no salt in its file, so the text of the computer's UUID serves as one.
  return KeySet(version, {begin, begin + 32}, {begin + 32, begin + 64},
                version == 3 ? SecretBytes(begin + 64, keys.end()) : secretBytes(bytesOf(computerUUID)), {});
}

Result<KeySet> openKiv5KeySet(const StorageLocationFS& slfs, const std::string& computerUUID,
                              std::optional<int64_t> planDbId, const SecretStore& secrets, OpDelegate* opDelegate,
                              const std::optional<std::string>& givenPassword) {
  // Checked before anything is read, because the UUID becomes part of the paths.
  if (!BackupSetPaths::isBackupSetUUID(computerUUID))
    return fail(kDatFileErrorDomain, -1, fmt::format("not the UUID of a computer: {:?}", computerUUID));
  auto keySet = openPlanKeySet(slfs, computerUUID, planDbId, secrets, opDelegate, givenPassword);
  if (keySet || !keySet.error().isNotFound()) return keySet;
  // No plan has taken the set over yet.
  if (givenPassword) return kiv5KeySetWithPassword(slfs, computerUUID, *givenPassword, opDelegate);
  std::string stored;
  if (planDbId) {
    auto password = secrets.load(Secret::encryptionPasswordForBackupPlanDbId(*planDbId));
    // A password that merely isn't stored is no error yet; failing to read the secret store is.
    if (!password && !password.error().isNotFound()) return fail(password.error());
    stored = std::move(password).value_or("");
  }
  return kiv5KeySetWithPassword(slfs, computerUUID, stored, opDelegate);
}

Error kiv5ObjectError(const Error& error) {
  static constexpr std::string_view kErrorDomain = "Kiv5ObjectEncryptorErrorDomain";
  // A failed HMAC check can't tell damage from a wrong key, so damage is reported as a wrong
  // password here. Errors of uncompressing come after a successful decryption and do mean a
  // damaged object.
  if (error.domain() == Decryptor::errorDomain)
    return error.code() == code::kDamaged
               ? Error(kErrorDomain, code::kWrongPassword, "HMACSHA256 of object does not match")
               : Error(kErrorDomain, error.code(), error.description());
  for (const std::string_view domain : {"LZ4ErrorDomain", "GunzipErrorDomain"})
    if (error.domain() == domain)
      return Error("Kiv5RepoErrorDomain", code::kDamaged,
                   fmt::format("unable to uncompress data: {}", error.description()));
  return error;
}

}  // namespace kiv
