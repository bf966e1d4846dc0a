#pragma once

#include "backupset/read/PlanKeySet.h"

// The keys of a version-5 computer, with which all its folders are encrypted:
//
//   /{computer}/encryptionv3.dat, encryptionv2.dat, encryptionv1.dat    locked with the password; the newest one counts
//   /{computer}/salt                                                    8 bytes, for encryption version 1
//
// Without a dat file, the password itself is the key, of encryption version 1. Then a wrong password only shows when an
// object can't be opened.
namespace kiv {

// Opens the key set for everybody who reads such a backup set. After a plan has taken the set over, the same keys are
// in a file of today's form, which openPlanKeySet opens with whatever this computer knows. The other parameters are
// those of that function.
Result<KeySet> openKiv5KeySet(const StorageLocationFS& slfs, const std::string& computerUUID,
                              std::optional<int64_t> planDbId, const SecretStore& secrets, OpDelegate* opDelegate,
                              const std::optional<std::string>& givenPassword = {});

// Uses only the dat files. The result has no key that protects its file: set one before storing it.
Result<KeySet> kiv5KeySetWithPassword(const StorageLocationFS& slfs, const std::string& computerUUID,
                                      std::string_view encryptionPassword, OpDelegate* opDelegate);

// Translates an error of opening an object into the codes of version 5: code::kWrongPassword for damage or a wrong
// password, code::kDamaged for an object that can't be uncompressed. Other errors stay.
Error kiv5ObjectError(const Error& error);

}  // namespace kiv
